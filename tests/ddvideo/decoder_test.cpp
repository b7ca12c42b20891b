// The board decodes films.
#include <random>

#include "driver/ddvideo/aggregate.h"
#include "tests/ddvideo/film_player.h"
#include "tests/session/session.h"

namespace {

class Decoder : public testing::Test {
 protected:
  void Start(uint32_t chip = 0x0001) {
    session = std::make_unique<Session>(host::PlainProfile(2, chip));
    ASSERT_TRUE(session->Load() && session->EnableHead(0));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
  }
  void Stop() {
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  // Every block has samples of its own.
  std::vector<Macroblock> Scene(int width, int height, bool hasFields = false) {
    std::vector<Macroblock> all;
    for (int i = 0; i < width / 16 * ((height + 15) / 16); ++i) {
      Macroblock macroblock;
      macroblock.address = i;
      if (hasFields && i % 3 == 0) macroblock.type |= kMacroblockFieldResidual;
      for (Block& block : macroblock.blocks) {
        const int start = Number(-100, 60), across = Number(-4, 4), down = Number(0, 4);
        for (int k = 0; k < 64; ++k) block[k] = start + k % 8 * across + k / 8 * down;
      }
      all.push_back(macroblock);
    }
    return all;
  }
  int Number(int least, int most) { return std::uniform_int_distribution<>(least, most)(random); }

  std::unique_ptr<Session> session;
  std::mt19937 random{7};
};

TEST_F(Decoder, ShowsPicturesThatPredictNothing) {
  for (uint32_t chip : {0x0001, 0x0401}) {
    Start(chip);
    {
      host::DirectDraw directDraw(*session->heads[0]);
      FilmPlayer player(directDraw, 352, 240);
      ASSERT_TRUE(player.IsReady());
      for (int calls : {1, 3}) {
        SCOPED_TRACE(testing::Message() << chip << " " << calls);
        const std::vector<Macroblock> scene = Scene(352, 240, calls == 3);
        Film expected(352, 240);
        for (const Macroblock& macroblock : scene) Foretell(expected, macroblock, nullptr, nullptr);
        EXPECT_EQ(player.Send(0, scene, -1, -1, calls), DD_OK);
        EXPECT_EQ(Distance(player.Read(0), expected), 0);
      }
    }
    Stop();
  }
}

}  // namespace

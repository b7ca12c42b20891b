// The board decodes films.
#include <random>

#include "driver/ddvideo/aggregate.h"
#include "tests/ddvideo/film_player.h"
#include "tests/session/session.h"

namespace {

constexpr int kWidth = 176, kHeight = 144;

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
  // Macroblocks of every kind. `unit`: of the vectors, in half samples; 4 keeps to whole samples of the colours, too.
  std::vector<Macroblock> Predicted(const FilmPlayer& player, bool hasBackward, int unit) {
    std::vector<Macroblock> all;
    const int columns = player.width / 16, rows = player.height / 16;
    for (int i = 0; i < columns * rows; i += 1 + all.back().skips) {
      Macroblock macroblock;
      macroblock.address = i;
      const int kind = Number(0, 9);
      if (kind < 8) {
        macroblock.type = hasBackward ? Number(1, 3) * kMacroblockForward : +kMacroblockForward;
        const bool isByField = Number(0, 2) == 0;
        macroblock.type |= isByField ? kMacroblockFieldMotion : kMacroblockFrameMotion;
        if (isByField) macroblock.type |= Number(0, 15) * kMacroblockFieldSelect;
        const int x = i % columns * 16, y = i / columns * 16;
        for (DXVA_MVvalue& vector : macroblock.vectors) {
          const int down = isByField ? 2 * unit : unit;
          vector.horz = Number(std::max(-x, -24) * 2 / unit, std::min(player.width - 16 - x, 24) * 2 / unit) * unit;
          vector.vert = Number(std::max(-y, -24) * 2 / down, std::min(player.height - 16 - y, 24) * 2 / down) * down;
        }
      }
      if (Number(0, 2) == 0) macroblock.type |= kMacroblockFieldResidual;
      const int largest = kind == 7 ? 250 : kind < 4 ? 0 : 40;
      for (Block& block : macroblock.blocks)
        if (Number(0, 2))
          for (int& value : block) value = Number(-largest, largest);
      if (kind == 0 && i % columns == 0) {
        macroblock.type = kMacroblockForward | kMacroblockFrameMotion;
        for (DXVA_MVvalue& vector : macroblock.vectors) vector = {};
        macroblock.skips = std::min(columns + 3, columns * rows - 1 - i);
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
      FilmPlayer player(directDraw, kWidth, kHeight);
      ASSERT_TRUE(player.IsReady());
      for (int calls : {1, 3}) {
        SCOPED_TRACE(testing::Message() << chip << " " << calls);
        const std::vector<Macroblock> scene = Scene(kWidth, kHeight, calls == 3);
        Film expected(kWidth, kHeight);
        for (const Macroblock& macroblock : scene) Foretell(expected, macroblock, nullptr, nullptr);
        EXPECT_EQ(player.Send(0, scene, -1, -1, calls), DD_OK);
        EXPECT_EQ(Distance(player.Read(0), expected), 0);
      }
    }
    Stop();
  }
}

// The film is looked at when it has ended: the board works late, and the player writes new buffers all the time.
TEST_F(Decoder, PredictsPictures) {
  for (uint32_t chip : {0x0001, 0x0401}) {
    SCOPED_TRACE(chip);
    Start(chip);
    {
      host::DirectDraw directDraw(*session->heads[0]);
      FilmPlayer player(directDraw, kWidth, kHeight);
      ASSERT_TRUE(player.IsReady());
      Film first(kWidth, kHeight), last = first, between = first;
      const std::vector<Macroblock> scene = Scene(kWidth, kHeight);
      for (const Macroblock& macroblock : scene) Foretell(first, macroblock, nullptr, nullptr);
      EXPECT_EQ(player.Send(0, scene), DD_OK);
      const std::vector<Macroblock> next = Predicted(player, false, 4);
      for (const Macroblock& macroblock : next) Foretell(last, macroblock, &first, nullptr);
      EXPECT_EQ(player.Send(1, next, 0, -1, 2), DD_OK);
      const std::vector<Macroblock> middle = Predicted(player, true, 4);
      for (const Macroblock& macroblock : middle) Foretell(between, macroblock, &first, &last);
      EXPECT_EQ(player.Send(2, middle, 0, 1, 3), DD_OK);
      EXPECT_EQ(Distance(player.Read(1), last), 0);
      EXPECT_LE(Distance(player.Read(2), between), 1);

      // Between samples, and between two pictures, the board rounds in its own way.
      const std::vector<Macroblock> fine = Predicted(player, true, 1);
      for (const Macroblock& macroblock : fine) Foretell(between, macroblock, &first, &last);
      EXPECT_EQ(player.Send(3, fine, 0, 1), DD_OK);
      EXPECT_LE(Distance(player.Read(3), between), 1);
    }
    Stop();
  }
}

}  // namespace

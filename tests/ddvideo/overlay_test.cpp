// Films over the desktop, as the outputs show them.
#include <random>

#include "host/engine/direct_draw.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 320, kHeight = 200;

class Overlays : public testing::Test {
 protected:
  void Start(DWORD bits = 32) {
    host::BoardProfile profile = host::PlainProfile(1);
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    session = std::make_unique<Session>(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, bits)));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
    directDraw = std::make_unique<host::DirectDraw>(*session->heads[0], process);
    screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
    ASSERT_TRUE(screen);
  }
  void TearDown() override {
    if (!session) return;
    screen.reset();
    directDraw.reset();
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
  uint32_t At(LONG x, LONG y) { return host::NarrowColour(session->board.Look(0).At(x, y)); }

  host::Process process;
  std::unique_ptr<Session> session;
  std::unique_ptr<host::DirectDraw> directDraw;
  std::shared_ptr<host::DrawSurface> screen;
};

}  // namespace

TEST_F(Overlays, ShowAFilmInAWindow) {
  Start();
  HRESULT why = DD_OK;
  auto film = directDraw->Create({.width = 64, .height = 48, .format = host::CodedFormat(FourCC("YUY2")), .caps = DDSCAPS_OVERLAY}, &why);
  ASSERT_TRUE(film) << std::hex << why;
  host::DrawSurface::Pixels pixels;
  ASSERT_EQ(film->Lock(pixels), DD_OK);
  for (LONG y = 0; y < 48; ++y)
    for (LONG x = 0; x < 64; x += 2) {
      uint8_t* at = pixels.data + y * pixels.pitch + x * 2;
      const bool isRed = x < 32;
      at[0] = at[2] = isRed ? 81 : 41;
      at[1] = isRed ? 90 : 240;
      at[3] = isRed ? 240 : 110;
    }
  film->Unlock();
  ASSERT_EQ(film->UpdateOverlay(*screen, {20, 10, 84, 58}, {0, 0, 64, 48}), DD_OK);
  session->board.Blank(0);
  const auto isNear = [](uint32_t a, uint32_t b) {
    for (uint32_t shift : {0, 8, 16})
      if (std::abs(int32_t(a >> shift & 0xFF) - int32_t(b >> shift & 0xFF)) > 5) return false;
    return true;
  };
  for (LONG y : {10, 57}) {
    EXPECT_TRUE(isNear(At(20, y), 0xFF0000) && isNear(At(83, y), 0x0000FF)) << y;
    EXPECT_EQ(At(19, y), 0u);
    EXPECT_EQ(At(84, y), 0u);
  }
  EXPECT_EQ(At(30, 9), 0u);
  EXPECT_EQ(At(30, 58), 0u);
  EXPECT_EQ(film->HideOverlay(*screen), DD_OK);
  EXPECT_EQ(At(30, 30), 0u);
}

// Films run on the second output, beside the desktop on which applications show them.
#include <algorithm>

#include "host/engine/direct_draw.h"
#include "host/engine/windows.h"
#include "tests/session/session.h"

namespace {

constexpr uint32_t kWidth = 320, kHeight = 200, kOutputWidth = 160, kOutputHeight = 120;

constexpr uint32_t kAspectMode = 43, kOfFilm = 2, kCutsToWindow = 44;

class Mirror : public testing::Test {
 protected:
  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.outputs = 2;
    profile.miniport.features = kFeatureMirror;
    profile.miniport.modes = {{kWidth, kHeight, 60}, {kOutputWidth, kOutputHeight, 60}, {200, 120, 60}};
    profile.miniport.parameters = {{kParameterDefaultWidth, kOutputWidth}, {kParameterDefaultHeight, kOutputHeight}, {kParameterDefaultBits, 32},
                                   {kParameterMirrorMayAttach, 1}, {kAspectMode, kOfFilm}, {kCutsToWindow, 1}};
    return profile;
  }
  void Start(const host::BoardProfile& profile = Profile()) {
    session = std::make_unique<Session>(profile);
    ASSERT_TRUE(session->Load() && Enable(kWidth, kHeight));
  }
  bool Enable(uint32_t width, uint32_t height) {
    return session->EnableHead(0, host::Mode(width, height, 32)) && Display().EnableSurface() && Display().EnableDirectDraw();
  }
  void TearDown() override {
    if (!session) return;
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
  host::Display& Display() { return *session->heads[0]; }
  std::array<uint32_t, 3> Ask(uint32_t code, std::initializer_list<uint32_t> fields = {}) {
    std::array<uint32_t, 3> reply = {};
    uint32_t request[32] = {code, sizeof request, sizeof reply};
    std::copy(fields.begin(), fields.end(), request + 3);
    constexpr ULONG kUtility = 0x800A;
    EXPECT_EQ(session->driver->DrvEscape(Display().Surface(), kUtility, sizeof request, request, sizeof reply, reply.data()), 1u);
    return reply;
  }
  // The films of a process appear on the second output, which has the given aspect.
  void Follow(const host::Process& process, float aspect, float outputAspect = 4.0f / 3) {
    EXPECT_EQ(Ask(0x4000F, {1, process.Id(), std::bit_cast<uint32_t>(aspect), std::bit_cast<uint32_t>(outputAspect)})[0], 1u);
  }
  host::Picture Second() {
    session->board.Run();
    session->board.Blank(1);
    session->board.Blank(1);
    return session->board.Look(1);
  }

  std::unique_ptr<Session> session;
};

TEST_F(Mirror, ShowsFilmsAsTheyAreBlitted) {
  Start();
  host::Process process;
  Follow(process, 16.0f / 9);
  host::DirectDraw player(Display(), process);
  auto screen = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  auto film = player.Create({.width = 64, .height = 36, .format = host::CodedFormat(FourCC("YUY2")), .caps = DDSCAPS_OFFSCREENPLAIN});
  ASSERT_TRUE(screen && film);
  for (uint32_t luma : {16u, 100u, 200u}) {
    ASSERT_TRUE(film->Write(std::vector<uint32_t>(64 * 36, 0x8000 | luma)));
    ASSERT_EQ(screen->Blt({10, 10, 138, 82}, *film, {0, 0, 64, 36}), DD_OK);
    const host::Picture shown = Second();
    ASSERT_EQ(shown.width, kOutputWidth);
    const int grey = (int(luma) - 16) * 255 / 219;
    for (uint32_t y = 0; y < kOutputHeight; ++y) {
      const int expected = y >= 15 && y < 105 ? grey : 0;
      for (uint32_t x = 0; x < kOutputWidth; ++x)
        ASSERT_NEAR(int(host::NarrowColour(shown.At(x, y)) & 0xFF), expected, 3) << x << ", " << y << " at " << luma;
    }
  }
  EXPECT_EQ(session->board.Look(0).width, kWidth);
}


// Left half 60, right half 180; or one grey.
bool Paint(host::DrawSurface& film, uint32_t left, uint32_t right) {
  host::DrawSurface::Pixels pixels;
  if (film.Lock(pixels) != DD_OK) return false;
  const SIZEL size = film.Size();
  for (LONG y = 0; y < size.cy; ++y)
    for (LONG x = 0; x < size.cx; ++x) {
      pixels.data[y * pixels.pitch + 2 * x] = x < size.cx / 2 ? left : right;
      pixels.data[y * pixels.pitch + 2 * x + 1] = 128;
    }
  return film.Unlock() == DD_OK;
}
int Grey(int luma) { return (luma - 16) * 255 / 219; }

// A film over the desktop is flipped, and later cut to what its window shows.
TEST_F(Mirror, ShowsFilmsOverTheDesktopAndFollowsTheirWindows) {
  Start();
  host::Process process;
  host::DirectDraw player(Display(), process);
  auto screen = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  auto film = player.Create({.width = 160, .height = 120, .format = host::CodedFormat(FourCC("YUY2")), .caps = DDSCAPS_OVERLAY, .backBuffers = 2});
  ASSERT_TRUE(screen && film);
  ASSERT_TRUE(Paint(*film, 60, 180));
  // The left half is seen.
  const RECTL place = {20, 10, 180, 130};
  host::Window window(*Display().Surface(), place);
  ASSERT_EQ(film->UpdateOverlay(*screen, place, {0, 0, 80, 120}), DD_OK);
  auto at = [](const host::Picture& picture, uint32_t x, uint32_t y) { return int(host::NarrowColour(picture.At(x, y)) & 0xFF); };
  host::Picture shown = Second();
  ASSERT_EQ(shown.width, kOutputWidth);
  EXPECT_EQ(session->board.Look(0).width, kWidth);
  EXPECT_NEAR(at(session->board.Look(0), 100, 60), Grey(60), 5);
  // Two thirds of the height, as the part is 2:3
  EXPECT_NEAR(at(shown, 80, 60), Grey(60), 3);
  EXPECT_EQ(at(shown, 30, 60), 0);
  for (int luma : {40, 90, 140, 190}) {
    ASSERT_TRUE(Paint(film->Back(), luma, luma));
    ASSERT_EQ(film->Flip(), DD_OK);
    EXPECT_NEAR(at(Second(), 80, 60), Grey(luma), 3);
  }

  // Utilities find the process, and name its windows.
  auto asked = Ask(0x10008, {1});
  EXPECT_EQ(asked[0], 1u);
  EXPECT_EQ(asked[1], process.Id());
  const auto handle = reinterpret_cast<uint32_t>(window.Handle());
  EXPECT_EQ(Ask(0x10008, {2, 0, 0, 0, 77, 0, 0, 320, 200, handle, 20, 10, 180, 130})[0], 1u);
  uint32_t setup[3] = {2, 0, 1}, reply = 0;
  EXPECT_EQ(host::Escape(*session->driver, *Display().Surface(), 0x1102, sizeof setup, setup, sizeof reply, &reply), 1u);
  EXPECT_EQ(reply, 1u);
  EXPECT_EQ(Ask(0x10008, {1})[0], 0u);
  shown = Second();
  EXPECT_NEAR(at(shown, 80, 60), Grey(190), 3);
  // The window grows to the right, and shows more of the film.
  ASSERT_TRUE(Paint(film->Back(), 60, 180));
  ASSERT_EQ(film->Flip(), DD_OK);
  window.Move({20, 10, 340, 130});
  shown = Second();
  EXPECT_NEAR(at(shown, 30, 60), Grey(60), 3);
  EXPECT_NEAR(at(shown, 130, 60), Grey(180), 3);
}

}  // namespace

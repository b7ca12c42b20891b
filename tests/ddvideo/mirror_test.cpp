// Films run on the second output, beside the desktop on which applications show them.
#include <algorithm>

#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "tests/session/session.h"

namespace {

constexpr uint32_t kWidth = 320, kHeight = 200, kOutputWidth = 160, kOutputHeight = 120;

class Mirror : public testing::Test {
 protected:
  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.outputs = 2;
    profile.miniport.features = kFeatureMirror;
    profile.miniport.modes = {{kWidth, kHeight, 60}, {kOutputWidth, kOutputHeight, 60}, {200, 120, 60}};
    profile.miniport.parameters = {{kParameterDefaultWidth, kOutputWidth}, {kParameterDefaultHeight, kOutputHeight}, {kParameterDefaultBits, 32}};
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
    uint32_t request[16] = {code, sizeof request, sizeof reply};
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

}  // namespace

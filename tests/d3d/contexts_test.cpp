// Programs draw by contexts on their surfaces.
#include "host/engine/direct3d.h"
#include "tests/d3d/one_program.h"

namespace {

using Contexts = OneProgram;

constexpr DWORD kTarget = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE | DDSCAPS_VIDEOMEMORY;

TEST_F(Contexts, ClearPartsOfASurface) {
  Start();
  host::Process process;
  {
    host::DirectDraw application(Display(), process);
    const auto target = application.Create({.width = 64, .height = 48, .caps = kTarget});
    ASSERT_TRUE(target);
    target->Fill({0, 0, 64, 48}, 0x123456);
    host::D3dContext context(application, *target);
    ASSERT_TRUE(context.IsOpen());
    const RECTL part = {10, 5, 30, 20};
    EXPECT_EQ(context.Send(host::D3dCommands().Scene(true).Clear(D3DCLEAR_TARGET, 0xFFFF0000, 1, 0, {&part, 1}).Scene(false)), DD_OK);
    const std::vector<uint32_t> pixels = target->Read();
    for (LONG y = 0; y < 48; ++y)
      for (LONG x = 0; x < 64; ++x) {
        const bool isIn = x >= part.left && x < part.right && y >= part.top && y < part.bottom;
        ASSERT_EQ(pixels[y * 64 + x] & 0xFFFFFF, isIn ? 0xFF0000u : 0x123456u) << x << ' ' << y;
      }
  }
}

}  // namespace

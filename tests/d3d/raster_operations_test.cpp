// Old programs mix the pixels of a draw with those of the target bit by bit, and write some of the bits only.
#include <random>

#include "tests/d3d/application.h"
#include "tests/random.h"

namespace {

using namespace drawn;

// Checks raster operations, the plane mask and the limits of viewport and scissor against pixels
// that the processor works out. Both tests set up a context, send a batch with one triangle larger
// than the target and read the target back. The first goes through the sixteen mixes for two chips
// and two formats, with random pixels, colours and masks; the second looks at which pixels are
// touched.
class Direct3dRasterOperations : public Direct3d {};

TEST_F(Direct3dRasterOperations, GoBitByBit) {
  constexpr LONG kSide = 16;
  constexpr RECTL kFirstRow[] = {{0, 0, kSide, 1}};
  std::mt19937 random(3 + Given("SEED"));
  for (const uint32_t chip : {0x0001, 0x0401})
    for (const bool is16 : {false, true}) {
      SCOPED_TRACE(testing::Message() << std::hex << "chip " << chip << ", 16 bits " << is16);
      Start({.profile = host::PlainProfile(1, chip)});
      {
        const Surface target = Target(kSide, kSide, is16 ? kR5G6B5 : kA8R8G8B8);
        ASSERT_TRUE(target);
        host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Seven);
        host::D3dCommands states = plain::InitialStates(host::Runtime::Seven);
        states.Viewport(0, 0, kSide, kSide).Render(D3DRS_CULLMODE, D3DCULL_NONE);
        states.Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE);
        states.Stage(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_ALPHAARG1, D3DTA_DIFFUSE);
        ASSERT_EQ(context.Send(states), DD_OK);
        for (uint32_t mix = R2_BLACK; mix <= R2_WHITE; ++mix) {
          SCOPED_TRACE(mix);
          // About half of the masks let all bits through; the others are random, cut to the bits
          // that a pixel has.
          const uint32_t all = is16 ? 0xFFFF : 0xFFFFFFFF, mask = random() % 2 ? all : random() & all;
          // Channels are empty or full here, so nothing is rounded on the way to 16 bits:
          // 0xFFFF00FF gives 31, 0, 31, which is 0xF81F.
          const uint32_t colour = is16 ? (random() % 2 ? 0xFFFF00FF : 0xFF00FFFF) : random();
          const uint32_t pen = !is16 ? colour : colour == 0xFFFF00FF ? 0xF81F : 0x07FF;
          std::vector<uint32_t> pixels(kSide * kSide);
          for (uint32_t& pixel : pixels) pixel = random() & all;
          ASSERT_TRUE(target->Write(pixels));
          struct { float x, y, z, w; DWORD colour, second; float u, v; } corners[3] = {};
          // The long side runs where x + y is 40, while the farthest pixel has about 31, so the
          // triangle covers the whole target.
          for (uint32_t i = 0; i < 3; ++i)
            corners[i] = {i == 1 ? 40.0f : 0, i == 2 ? 40.0f : 0, 0.5f, 1, colour, 0, 0, 0};
          // What has changed before a clear holds for the draw behind it.
          host::D3dCommands draw;
          draw.Render(D3DRENDERSTATE_ROP2, mix)
              .Render(D3DRENDERSTATE_PLANEMASK, mask)
              .Clear(D3DCLEAR_TARGET, 0, 1, 0, kFirstRow);
          // The clear keeps to the mask but not to the mix: in the first row the masked bits
          // become 0, whatever the mix is.
          for (LONG x = 0; x < kSide; ++x) pixels[x] &= ~mask;
          draw.Command(D3DDP2OP_TRIANGLELIST, 1, std::vector<uint16_t>{0});
          ASSERT_EQ(
              context.Send(draw, {.data = corners, .bytes = sizeof(corners), .count = 3, .format = D3DFVF_TLVERTEX}),
              DD_OK);
          // The table of a mix: bits of pen and pixel, of the pen alone, of the pixel alone, of neither.
          const uint32_t table = mix - 1;
          // R2_COPYPEN is 13, so its table is 12, or 8 + 4, and the result is the pen. In 16 bits
          // the complements set higher bits too; the mask, which has none of them, drops these.
          for (uint32_t& pixel : pixels) {
            const uint32_t mixed = (table & 8 ? pen & pixel : 0) | (table & 4 ? pen & ~pixel : 0) |
                                   (table & 2 ? ~pen & pixel : 0) | (table & 1 ? ~pen & ~pixel : 0);
            pixel = (mixed & mask) | (pixel & ~mask);
          }
          EXPECT_TRUE(target->Read() == pixels);
        }
      }
      End();
      if (HasFailure()) return;
    }
}

TEST_F(Direct3dRasterOperations, EndAtTheScissor) {
  Start();
  const Surface target = Target(16, 16);
  ASSERT_TRUE(target && target->Write(std::vector<uint32_t>(256, 0)));
  host::D3dContext context(*directDraw, *target);
  const float corners[3][4] = {{0, 0, 0.5f, 1}, {40, 0, 0.5f, 1}, {0, 40, 0.5f, 1}};
  host::D3dCommands draw = plain::InitialStates(host::Runtime::Nine);
  // The viewport takes columns 2 to 13, the scissor columns 0 to 8 and rows 3 to 6; what is left
  // is 2 to 8 by 3 to 6.
  draw.Viewport(2, 0, 12, 16)
      .Scissor({0, 3, 9, 7})
      .Render(D3DRS_SCISSORTESTENABLE, 1)
      .Render(D3DRS_CULLMODE, D3DCULL_NONE);
  draw.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZRHW});
  draw.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])});
  draw.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
  ASSERT_EQ(context.Send(draw, {.data = corners, .bytes = sizeof(corners), .count = 3}), DD_OK);
  const std::vector<uint32_t> pixels = target->Read();
  for (uint32_t y = 0; y < 16; ++y)
    for (uint32_t x = 0; x < 16; ++x)
      EXPECT_EQ(pixels[16 * y + x] != 0, x >= 2 && x < 9 && y >= 3 && y < 7) << x << ' ' << y;
}

}  // namespace

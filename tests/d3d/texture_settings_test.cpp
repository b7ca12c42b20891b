// Users of a board choose filters and levels for textures, whatever programs ask for.
#include <algorithm>

#include "tests/d3d/application.h"

namespace {

using namespace drawn;

class Direct3dTextureSettings : public Direct3d {};

TEST_F(Direct3dTextureSettings, HoldForAllPrograms) {
  constexpr uint32_t kSide = 32, kLinear = 0x020202, kOneLevel = 0x10, kBack = 0x80;
  // Each level up to the fourth has its own blue, so a pixel tells which level was read. The last
  // two share one, but no case reaches them.
  constexpr uint8_t kBlues[] = {0x00, 0x40, 0x80, 0xC0, 0xFF, 0xFF};
  struct Case {
    std::map<std::string, uint32_t> options;
    float size;  // of a texel of the first level, in pixels
    uint32_t blue;
    bool isSmooth;
  };
  // At size 0.25, four texels fall on a pixel, which asks for level log2(4) = 2, blue 0x80. One
  // level back gives 0x40, as does one level on from size 1. Only size 8 spreads texels wide
  // enough to show smoothing.
  const Case cases[] = {
      {{}, 1, kBlues[0], false},
      {{{"3D.TELodBias", kOneLevel}}, 1, kBlues[1], false},
      {{}, 0.25f, kBlues[2], false},
      {{{"3D.TELodBias", kBack | kOneLevel}}, 0.25f, kBlues[1], false},
      {{}, 8, kBlues[0], false},
      {{{"3D.TEFilteringOptions", kLinear}}, 8, kBlues[0], true},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    Start({.options = test.options});
    {
      // This scope ends before End(), so the context and its surfaces are gone by then.
      const Surface target = Target(kSide, kSide), texture = Texture({.width = kSide, .height = kSide, .format = kA8R8G8B8, .caps = DDSCAPS_LOCALVIDMEM, .levels = 6});
      ASSERT_TRUE(target && texture);
      for (uint32_t i = 0; i < 6; ++i) {
        std::vector<uint32_t> texels((kSide >> i) * (kSide >> i), 0xFF000000 | kBlues[i]);
        // Stripes of red, one texel wide.
        for (size_t k = 0; k < texels.size(); k += 2) texels[k] |= 0xFF0000;
        ASSERT_TRUE((i ? texture->Back(i - 1) : *texture).Write(texels));
      }
      host::D3dContext context(*directDraw, *target);
      host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
      commands.Render(D3DRS_CULLMODE, D3DCULL_NONE).Viewport(0, 0, kSide, kSide);
      commands.Stage(0, D3DTSS_TEXTUREMAP, texture->Local()->lpSurfMore->dwSurfaceHandle);
      commands.Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE).Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
      // The program asks for points throughout, so mixed colours can only come from the options.
      commands.Stage(0, D3DTSS_MAGFILTER, D3DTEXF_POINT).Stage(0, D3DTSS_MINFILTER, D3DTEXF_POINT).Stage(0, D3DTSS_MIPFILTER, D3DTEXF_POINT);
      constexpr DWORD kFormat = D3DFVF_XYZRHW | D3DFVF_TEX1;
      commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kFormat}).Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{0});
      // 64 pixels span 32 * 2 / size texels: 256 at size 0.25, four to a pixel, with the texture
      // repeating.
      const float end = 2 / test.size;
      const float corners[3][6] = {{0, 0, 0.5f, 1, 0, 0}, {2 * kSide, 0, 0.5f, 1, end, 0}, {0, 2 * kSide, 0.5f, 1, 0, end}};
      commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])});
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
      ASSERT_EQ(context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 3}), DD_OK);
      const std::vector<uint32_t> pixels = target->Read();
      EXPECT_NEAR(pixels[9 * kSide + 9] & 0xFF, test.blue, 1);
      // Counts reds from 0x10 to 0xEF. Smaller ones wrap around to huge unsigned numbers, and 0xFF
      // leaves 0xEF, so unmixed stripes count as none.
      const auto mixed = std::ranges::count_if(pixels, [](uint32_t pixel) { return (pixel >> 16 & 0xFF) - 0x10 < 0xE0; });
      EXPECT_EQ(mixed > 100, test.isSmooth) << mixed;
    }
    End();
  }
}

}  // namespace

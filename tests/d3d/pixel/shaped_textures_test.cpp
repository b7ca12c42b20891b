// Cubes, volumes and smaller levels, as the driver lays them out.
#include "tests/d3d/pixel/pixel_board.h"
#include "tests/d3d/pixel/shader_tokens.h"
#include "tests/session/surfaces.h"

namespace {

using namespace ps;

// Lets the driver lay out a texture, paints its parts in colours that tell them apart and draws
// single pixels from it. UseTexture has to come first: it also puts the texture on the board and
// sets up stage 0.
class ShapedTextures : public testing::TestWithParam<uint32_t> {
 protected:
  // Every face, level and slice has a colour of its own.
  static uint32_t ColourOf(uint32_t face, uint32_t level, uint32_t slice) {
    // The three numbers have bits of their own and start at 1. Face 5, level 0, slice 0 gives
    // 0xFF601010; face 0, level 3, slice 0 gives 0xFF104010.
    return 0xFF000000 | (face + 1) << 20 | (level + 1) << 12 | (slice + 1) << 4;
  }
  void UseTexture(uint32_t flags, uint32_t side, uint32_t depth, uint32_t levels) {
    CSurfaceRequest request = surfaces.Request(Format::A8R8G8B8, side, side, flags | kSurfaceLocal);
    request.depth = depth;
    request.levels = levels;
    texture.reset(SurfaceCreateTexture(surfaces.pdev, &request));
    ASSERT_TRUE(texture);
    for (auto& face : texture->surfaces) {
      for (CSurface* surface : face) {
        if (!surface) continue;
        uint8_t* pixels = SurfaceLock(surface, kLockWrite, nullptr);
        // Needed for the way from slice to slice, which is an equal share of the whole footprint;
        // rows are a pitch apart.
        const SurfaceLayout& layout = surface->layouts[kUsageMemory];
        for (uint32_t z = 0; z < surface->depth; ++z)
          for (uint32_t y = 0; y < surface->height; ++y)
            std::fill_n(reinterpret_cast<uint32_t*>(pixels + z * SurfaceFootprint(layout) / layout.Depth() +
                                                    y * SurfaceGetPitch(surface)),
                        surface->width, ColourOf(surface->face, surface->levelIndex, z));
        SurfaceUnlock(surface);
      }
    }
    // A test may call this several times, so the old views leave the table before handles 1 and 2
    // are given again.
    for (uint32_t k = 0; k < 4; ++k) HandleTableTake(&pixels.record->views[kViewSurface], k + 1);
    pixels.AddSurface(1, GetChainSurface(texture.get(), 0, 0), request.format);
    pixels.AddTexture(2, Format::A8R8G8B8, std::vector<uint32_t>(32, 0xFFFFFFFF));
    StageShadow& stage = pixels.state.stages[0];
    stage.texture.handle = 1;
    // Colour and alpha are both the texel's, so the pixel can be compared bit by bit.
    stage.colour = stage.alpha = {D3DTOP_SELECTARG1, {0, D3DTA_TEXTURE, 0}};
  }
  // Gives 0 if the state can't be selected. No part has that colour, since their alpha is 0xFF.
  uint32_t DrawAt(float x, float y, float z) {
    PixelBoard::Vertex vertex = {};
    vertex.coordinates[0] = {x, y, z, 1};
    return pixels.Select() ? pixels.Draw(vertex) : 0;
  }

  // The order counts: the board is built on the session's, and the texture, declared last, goes
  // first.
  SurfaceSession surfaces{host::PlainProfile(1, GetParam())};
  PixelBoard pixels{GetParam(), &surfaces.session.board};
  std::unique_ptr<CMipCubeTexture> texture;
};

INSTANTIATE_TEST_SUITE_P(OfChips, ShapedTextures, testing::Values(1, 0x401));

constexpr float kDirections[6][3] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};

}  // namespace

TEST_P(ShapedTextures, ShowTheirParts) {
  UseTexture(kSurfaceMipmapped, 64, 1, 7);
  pixels.state.stages[0].sampler.mip = D3DTEXF_POINT;
  for (uint32_t mip : {D3DTEXF_POINT, D3DTEXF_NONE}) {
    pixels.state.stages[0].sampler.mip = mip;
    for (uint32_t level = 0; level < 7; ++level) {
      // With either mip filter the level named here is the one to be seen.
      pixels.state.stages[0].firstLevel = level;
      EXPECT_EQ(DrawAt(0.4f, 0.6f, 0), ColourOf(0, level, 0)) << mip;
    }
  }
  // UseTexture leaves this alone, and the volume has no level but 0.
  pixels.state.stages[0].firstLevel = 0;

  UseTexture(kSurfaceVolume, 32, 8, 1);
  // Aims at the middle of a slice: slice 3 is at 3.5 / 8 = 0.4375.
  for (uint32_t slice = 0; slice < 8; ++slice) EXPECT_EQ(DrawAt(0.5f, 0.5f, (slice + 0.5f) / 8), ColourOf(0, 0, slice));

  UseTexture(kSurfaceCube, 32, 1, 6);
  // The mip filter is still D3DTEXF_NONE from the loop above, so level 0 shows although there are
  // five smaller ones.
  for (uint32_t face = 0; face < 6; ++face) {
    const auto& to = kDirections[face];
    EXPECT_EQ(DrawAt(to[0], to[1], to[2]), ColourOf(face, 0, 0));
  }
}

// By rows of a matrix: the direction itself, and where a normal sends the eye's.
TEST_P(ShapedTextures, AreReadByMatrices) {
  UseTexture(kSurfaceCube, 32, 1, 1);
  for (uint32_t opcode : {D3DSIO_TEXM3x3TEX, D3DSIO_TEXM3x3SPEC, D3DSIO_TEXM3x3VSPEC}) {
    SCOPED_TRACE(opcode);
    Shader shader;
    shader.Add(D3DSIO_TEX, To(t)).Add(D3DSIO_TEXM3x3PAD, To(t + 1), From(t)).Add(D3DSIO_TEXM3x3PAD, To(t + 2), From(t));
    shader.Add(opcode, To(t + 3), From(t));
    // Of the three instructions this one alone has the eye as a further operand. It must follow
    // its instruction directly, before the MOV is added.
    if (opcode == D3DSIO_TEXM3x3SPEC) shader.tokens.push_back(From(c + 3));
    shader.Add(D3DSIO_MOV, To(r), From(t + 3));
    const std::vector<uint32_t>& tokens = shader.End();
    ShaderMgrCreatePixelShader(&pixels.manager, 1, 4 * tokens.size(), tokens.data());
    pixels.state.shader = 1;
    pixels.state.stages[0].texture.handle = pixels.state.stages[3].texture.handle = 2;
    pixels.state.constants[3] = {0, 0, 3, 0};
    ASSERT_TRUE(pixels.Select());
    // The same shader finds a texture of another shape. Vertices hear of it.
    pixels.state.stages[3].texture.handle = 1;
    // Reports a new texture in stage 3 and no new shader; the summary has to change nevertheless.
    pixels.state.stages[3].dirty = pixels.state.stagesDirty = kStageTexture;
    pixels.state.dirty = kPixelStages;
    ASSERT_TRUE(pixels.Select(false));
    EXPECT_TRUE(pixels.summary.flags.cubeByRows);
    for (uint32_t face = 0; face < 6; ++face) {
      // The texel is white: a row's sum is its product.
      const auto& normal = kDirections[face];
      const float eye[] = {0, 0, 1};
      PixelBoard::Vertex vertex = {};
      // The first coordinate carries the normal, the last one the eye, which only TEXM3x3VSPEC
      // takes from there.
      for (uint32_t row = 0; row < 3; ++row) vertex.coordinates[row + 1] = {normal[row], 0, 0, eye[row]};
      ASSERT_TRUE(pixels.Select());
      EXPECT_EQ(pixels.summary.flags.eyeVector, opcode == D3DSIO_TEXM3x3SPEC);
      EXPECT_EQ(pixels.summary.flags.eyeVectorInRows, opcode == D3DSIO_TEXM3x3VSPEC);
      if (pixels.summary.flags.eyeVector) {
        // The constant (0, 0, 3) arrives with length 1.
        EXPECT_EQ(pixels.summary.eyeVector[2], 1);
      }
      // The reflection is 2(N·E)N - E with E = (0, 0, 1). A normal along x or y gives -E, which is
      // face 5; one along z, of either sign, gives E, which is face 4.
      const uint32_t seen = opcode == D3DSIO_TEXM3x3TEX ? face : normal[2] == 0 ? 5 : 4;
      EXPECT_EQ(pixels.Draw(vertex), ColourOf(seen, 0, 0)) << face;
    }
  }
}

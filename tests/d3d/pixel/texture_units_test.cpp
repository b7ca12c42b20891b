/*
 * Draws single pixels through textures that are looked up where another texture says, and compares
 * them with the same sums done in double. Stage 0 holds the texel with the offsets; the other
 * stages share a texture whose colour is its own coordinate, so a pixel tells where it was read.
 * Shader instructions for places, matrices, bumps, signed colours, pixel kills and depths are
 * tried this way, and bumps also without a shader.
 */
#include "driver/d3d/pixel/texture_units.h"

#include <gtest/gtest.h>

#include "tests/d3d/pixel/pixel_board.h"
#include "tests/d3d/pixel/published.h"
#include "tests/d3d/pixel/shader_tokens.h"

namespace {

using namespace ps;
using published::Colour;

constexpr uint32_t kOffsets = 1, kPlaces = 2, kMark = 3;

// Stage 0 has a texture of one texel, which tells the others where to look. Theirs show the place: u in red and blue, v
// in green and alpha.
class TextureUnits : public testing::TestWithParam<uint32_t> {
 protected:
  void SetUp() override {
    std::vector<uint32_t> places(256 * 256);
    // The low byte of the index is u, the next one v. Texel (3, 5) has index 0x503 and becomes
    // 0x05030503.
    for (uint32_t i = 0; i < places.size(); ++i) places[i] = (i & 0xFF) * 0x10001 | (i >> 8) * 0x1000100;
    board.AddTexture(kPlaces, Format::A8R8G8B8, places, 256);
    for (uint32_t k = 0; k < 4; ++k) {
      StageShadow& stage = board.state.stages[k];
      stage.texture.handle = k ? kPlaces : kOffsets;
      // Places beyond an edge show the edge, which matches the clamping in ExpectNear.
      stage.sampler.addressU = stage.sampler.addressV = D3DTADDRESS_CLAMP;
      // The matrix, then scale and offset of the luminance. MoveByOffsets repeats these numbers in
      // its sums, so they have to change together.
      stage.bump = {{0.25f, -0.125f, 0.5f, 0.375f}, 0.75f, 0.125f};
      vertex.coordinates[k] = {0.25f + 0.125f * k, 0.75f - 0.0625f * k, 0.3f, 1};
    }
    vertex.diffuse = {1, 1, 1, 1};
  }
  void SetOffsets(uint32_t format, uint32_t texel) {
    // Of 16-bit formats two lie in each word.
    const uint32_t pair = FormatLookup(format, kUsageMemory)->code < 0x30 ? texel | texel << 16 : texel;
    // The handle is freed first because SetUp's stage 0 keeps naming it, whatever texture is
    // behind it.
    HandleTableTake(&board.record->views[kViewSurface], kOffsets);
    board.AddTexture(kOffsets, format, std::vector<uint32_t>(32, pair));
  }
  // Takes a copy, as End() appends to the tokens. The shader stays selected under handle 5, so a
  // test may change the vertex and draw again.
  uint32_t DrawShader(Shader shader) {
    const std::vector<uint32_t>& tokens = shader.End();
    EXPECT_EQ(ShaderMgrCreatePixelShader(&board.manager, 5, 4 * tokens.size(), tokens.data()), DD_OK);
    board.state.shader = 5;
    return board.Select() ? board.Draw(vertex) : 0;
  }

  PixelBoard board{GetParam()};
  PixelBoard::Vertex vertex = {};
};

// Expected values outside of 0 to 1 are clamped as a pixel would be. The tolerance covers the step
// between 256 texels and a scale of 255: 0.25 finds texel 64, where 63.75 is expected.
void ExpectNear(uint32_t pixel, const Colour& colour, double allowed = 3) {
  constexpr uint32_t kShifts[] = {16, 8, 0, 24};
  for (uint32_t i = 0; i < 4; ++i)
    EXPECT_NEAR(pixel >> kShifts[i] & 0xFF, 255 * std::clamp(colour[i], 0.0, 1.0), allowed)
        << "channel " << i << " of " << std::hex << pixel;
}
Colour Place(double u, double v) { return {u, v, u, v}; }

INSTANTIATE_TEST_SUITE_P(OfChips, TextureUnits, testing::Values(1, 0x401));

}  // namespace

TEST_P(TextureUnits, LookWhereOthersSay) {
  SetOffsets(Format::A8R8G8B8, 0xC0A06040);
  const double r = 0xA0 / 255.0, g = 0x60 / 255.0, b = 0x40 / 255.0, a = 0xC0 / 255.0;
  // What a matrix row yields: the coordinates of stage k times the texel's colour. For stage 1
  // that is 0.375 * 0.627 + 0.6875 * 0.376 + 0.3 * 0.251 = 0.569, or -0.224 when the colour is
  // taken as signed, which ends at the edge.
  auto product = [&](uint32_t k, bool isSigned) {
    const auto& c = vertex.coordinates[k];
    auto x = [&](double value) { return isSigned ? 2 * value - 1 : value; };
    return c[0] * x(r) + c[1] * x(g) + c[2] * x(b);
  };
  const Shader start = Shader().Add(D3DSIO_TEX, To(t));
  auto one = [&](uint32_t opcode, uint32_t modifier = 0) {
    // The namespace is spelled out because the local r, the texel's red, hides the register.
    return Shader(start).Add(opcode, To(t + 1), From(t, modifier)).Add(D3DSIO_MOV, To(ps::r), From(t + 1));
  };
  ExpectNear(DrawShader(one(D3DSIO_TEXREG2AR)), Place(a, r));
  ExpectNear(DrawShader(one(D3DSIO_TEXREG2GB)), Place(g, b));
  ExpectNear(DrawShader(one(D3DSIO_TEXREG2RGB)), Place(r, g));
  ExpectNear(DrawShader(one(D3DSIO_TEXDP3TEX)), Place(product(1, false), 0));
  ExpectNear(DrawShader(one(D3DSIO_TEXDP3TEX, kPsSigned)), Place(product(1, true), 0));

  for (uint32_t modifier : {0, 4}) {
    // The modifier also serves as isSigned: 0 takes the colour as it is, 4 as signed. These sums
    // have to come before the Shader below, which takes over the name product.
    const double x = product(1, modifier), y = product(2, modifier), z = product(3, modifier);
    Shader two = Shader(start).Add(D3DSIO_TEXM3x2PAD, To(t + 1), From(t, modifier));
    two.Add(D3DSIO_TEXM3x2TEX, To(t + 2), From(t, modifier)).Add(D3DSIO_MOV, To(ps::r), From(t + 2));
    ExpectNear(DrawShader(two), Place(x, y));

    Shader three = Shader(start).Add(D3DSIO_TEXM3x3PAD, To(t + 1), From(t, modifier));
    three.Add(D3DSIO_TEXM3x3PAD, To(t + 2), From(t, modifier));
    Shader product = Shader(three).Add(D3DSIO_TEXM3x3, To(t + 3), From(t, modifier));
    // Here the three sums are the colour itself and no place, with an alpha of 1.
    ExpectNear(DrawShader(product.Add(D3DSIO_MOV, To(ps::r), From(t + 3))), {x, y, z, 1});
  }
}

TEST_P(TextureUnits, MoveByOffsets) {
  // The offsets are signed fields with u lowest. In V8U8 0xC040 holds u = 0x40 = 64 and v = 0xC0 =
  // -64; in L6V5U5 a v of 24 in five bits is 24 - 32 = -8. A format without luminance counts as 1.
  struct Case {
    uint32_t format, texel;
    double du, dv, luminance;
  } cases[] = {
      {Format::V8U8, 0xC040, 64 / 127.0, -64 / 127.0, 1},
      {Format::L6V5U5, 40 << 10 | 24 << 5 | 8, 8 / 15.0, -8 / 15.0, 40 / 63.0},
      {Format::X8L8V8U8, 0xA0E020, 32 / 127.0, -32 / 127.0, 0xA0 / 255.0},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.format);
    SetOffsets(test.format, test.texel);
    for (bool hasLuminance : {false, true}) {
      // The same as 0.75 * luminance + 0.125. A format without luminance is thus still dimmed, to
      // 7/8.
      const double light = hasLuminance ? (6 * test.luminance + 1) / 8 : 1;
      auto expected = [&](const std::array<float, 4>& at) {
        // For V8U8 at (0.375, 0.6875) this gives u = 0.375 + 0.126 - 0.252 = 0.249 and v = 0.6875
        // - 0.063 - 0.189 = 0.436.
        Colour colour = Place(at[0] + 0.25 * test.du + 0.5 * test.dv, at[1] - 0.125 * test.du + 0.375 * test.dv);
        // Alpha isn't dimmed and keeps showing v in full.
        for (uint32_t i : {0, 1, 2}) colour[i] *= light;
        return colour;
      };
      Shader shader;
      shader.Add(D3DSIO_TEX, To(t)).Add(hasLuminance ? D3DSIO_TEXBEML : D3DSIO_TEXBEM, To(t + 1), From(t));
      ExpectNear(DrawShader(shader.Add(D3DSIO_MOV, To(r), From(t + 1))), expected(vertex.coordinates[1]));

      // Without a shader the stages have to move the place just as far: stage 0 gives the offset,
      // stage 1 shows its texture.
      board.state.shader = 0;
      board.state.stages[0].colour = {uint32_t(hasLuminance ? D3DTOP_BUMPENVMAPLUMINANCE : D3DTOP_BUMPENVMAP),
                                      {0, D3DTA_TEXTURE, 0}};
      board.state.stages[1].colour = board.state.stages[1].alpha = {D3DTOP_SELECTARG1, {0, D3DTA_TEXTURE, 0}};
      ASSERT_TRUE(board.Select());
      ExpectNear(board.Draw(vertex), expected(vertex.coordinates[1]));
    }
  }
}

TEST_P(TextureUnits, GiveSignedColours) {
  SetOffsets(Format::V8U8, 0xC040);
  const double u = 64 / 127.0, v = -64 / 127.0;
  auto draw = [&](uint32_t modifier) {
    return DrawShader(Shader().Add(D3DSIO_TEX, To(t)).Add(D3DSIO_MOV, To(r), From(t, modifier)));
  };
  // Blue and alpha, which the format lacks, read as 1. The negative v shows as 0 here and comes
  // out as 0.504 once negated.
  ExpectNear(draw(kPsPlain), {u, v, 1, 1});
  ExpectNear(draw(kPsNegated), {-u, -v, -1, -1});
  ExpectNear(draw(kPsComplement), {1 - u, 1 - v, 0, 0});

  // One register, whose alpha isn't the texture's any more.
  Shader mixed;
  mixed.Add(D3DSIO_TEX, To(t)).Add(D3DSIO_MOV, To(t, kAlpha | Shift(-1)), From(ps::v));
  // t0 is (u, v, 1, 0.5) and the diffuse colour is all ones, so the sum is 1.5 / 4 = 0.375. If v
  // were cut off at 0, it would be about 0.5.
  const double sum = (u + v + 1 + 0.5) / 4;
  ExpectNear(DrawShader(mixed.Add(D3DSIO_DP4, To(r, kRgba | Shift(-2)), From(t), From(ps::v))), {sum, sum, sum, sum});
}

TEST_P(TextureUnits, LeaveOutPixels) {
  Shader shader;
  shader.Add(D3DSIO_TEXKILL, To(t + 1)).Add(D3DSIO_MOV, To(r), From(v));
  board.state.stages[1].sampler.addressU = D3DTADDRESS_CLAMP;  // has nothing to do with it
  EXPECT_EQ(DrawShader(shader), 0xFFFFFFFF);
  EXPECT_EQ(board.shadow->textures.stages[0].wrap & 0x1FF, 0u);
  // One coordinate just below zero is enough for TEXKILL to drop the pixel.
  vertex.coordinates[1][1] = -0.01f;
  EXPECT_EQ(board.Draw(vertex), 0u);
}

// The first row by the second.
TEST_P(TextureUnits, MoveDepths) {
  std::vector<uint32_t> depths(PixelBoard::kSide * PixelBoard::kSide);
  board.primitives.Set({{kPktSurface1, Primitives::AddressOf(depths.data()) | kMemoryBus},
                        {kPktSurface1 + 1, PixelBoard::kSide | 1u << 16 | 54u << 24},
                        {kPktDepthTest, 1 | 7 << 1},
                        {kPktDepthWrites, 0x1FF}});
  SetOffsets(Format::A8R8G8B8, 0xFFFFFFFF);
  vertex.coordinates[1] = {0.125f, 0.125f, 0, 1};
  // With a white texel the rows are plain sums: 0.125 + 0.125 = 0.25 and 0.5 + 0.5 = 1, so the
  // depth is 0.25 / 1.
  vertex.coordinates[2] = {0.5f, 0, 0.5f, 1};
  Shader shader;
  shader.Add(D3DSIO_TEX, To(t)).Add(D3DSIO_TEXM3x2PAD, To(t + 1), From(t));
  shader.Add(D3DSIO_TEXM3x2DEPTH, To(t + 2), From(t)).Add(D3DSIO_MOV, To(r), From(v));
  EXPECT_EQ(DrawShader(shader), 0xFFFFFFFF);
  // The depth is in the low 24 bits.
  EXPECT_NEAR((depths[0] & 0xFFFFFF) / double(0xFFFFFF), 0.25, 0.002);

  // They come from the last pipe, also when there are units behind theirs.
  Shader more;
  more.Add(D3DSIO_TEX, To(t)).Add(D3DSIO_TEXM3x2PAD, To(t + 1), From(t)).Add(D3DSIO_TEXM3x2DEPTH, To(t + 2), From(t));
  // Called for the state it leaves in the shadow; the pixel isn't looked at.
  DrawShader(more.Add(D3DSIO_TEXREG2AR, To(t + 3), From(t)).Add(D3DSIO_MOV, To(r), From(t + 3)));
  EXPECT_EQ(board.shadow->textures.stages[2].control & 15, 8u);
}

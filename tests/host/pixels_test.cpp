// What becomes of single pixels and values on their way through the board's 3D engine.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/host/primitives.h"

namespace {

using Vertex = Primitives::Vertex;
using Four = Primitives::Four;
using Picture = std::vector<uint32_t>;

constexpr uint32_t kSide = 32;
constexpr uint32_t kTexture = 0x40101, kVolume = 0x60101;  // control words of a unit for register 0

// Pixels land directly in `picture`, by the address that SetUp hands to the board, so the vector
// may be refilled but must not grow. Registers keep their values from draw to draw within a test.
class BoardPixels : public testing::Test {
 protected:
  void SetUp() override { primitives.DrawInto(picture, kSide); }
  static Vertex At(float x, float y, Four colour = {1, 1, 1, 1}) {
    return {.screen = {x, y, 0.5f, 1}, .diffuse = colour};
  }
  void Stage(uint32_t input, uint32_t output) { primitives.Set({{kPktStageInput, input}, {kPktStageOutput, output}}); }
  void TakeDiffuse() { Stage(16 << 5, 0x400400); }
  // A rectangle of the picture. Coordinates of the first unit run from its top left corner to the other one.
  void Fill(float left, float top, float right, float bottom, Four colour = {1, 1, 1, 1}, Four from = {0, 0, 0, 1},
            Four to = {1, 1, 0, 1}) {
    std::vector<Vertex> v = {At(left, top, colour), At(right, top, colour), At(left, bottom, colour),
                             At(right, bottom, colour)};
    // Bit 0 of the index picks right over left and bit 1 bottom over top, in the order of `v`. The
    // last two coordinates come from `from` at all four corners; what `to` has there is not read.
    for (int i = 0; i < 4; ++i)
      v[i].coordinates[0] = {i & 1 ? to[0] : from[0], i & 2 ? to[1] : from[1], from[2], from[3]};
    primitives.Draw(Primitives::kTriangleStrip, v);
  }
  uint32_t Pixel(uint32_t x, uint32_t y) const { return picture[y * kSide + x]; }
  // Counts pixels that aren't zero. One drawn as transparent black would be missed, so shapes
  // counted here need some colour or alpha.
  uint32_t Drawn() const { return picture.size() - std::count(picture.begin(), picture.end(), 0); }
  void Clear() { std::fill(picture.begin(), picture.end(), 0); }

  static Picture Texels(uint32_t rows) {
    Picture texture(kSide * rows);
    for (uint32_t i = 0; i < texture.size(); ++i) texture[i] = 0xFF000000 | (i * 2654435761u >> 8);
    return texture;
  }

  host::Board board{{}};
  Primitives primitives{board};
  Picture picture = Picture(kSide * kSide);
};

}  // namespace

TEST_F(BoardPixels, FiltersKeepTexturesThatAreDrawnInTheirSize) {
  const Picture texture = Texels(kSide);
  primitives.Texture(texture, kSide, kTexture);
  // This comes after Texture, which sets the filter to zero.
  primitives.Set({{kPktUnitFilter, 0x12}});
  // A third coordinate says nothing to a flat texture.
  const float half = 0.5f / kSide;
  Fill(0, 0, kSide, kSide, {}, {half, half, 0.7f, 1}, {1 + half, 1 + half, 0.7f, 1});
  EXPECT_EQ(picture == texture, true);
}

TEST_F(BoardPixels, ComeThroughTheAlphaTestAsBytes) {
  // The product of two ones is a little less than one.
  Stage(16 << 5 | 16 << 23, 0x400000);
  // Alpha passes from the reference upwards, after rounding to a byte: 0.5 * 255 = 127.5 counts as
  // 128, which passes at 128 and fails at 129, while 0.99 gives 252, short of 255.
  for (const auto& [reference, alpha, passes] :
       {std::tuple(255, 1.0f, true), {128, 0.5f, true}, {129, 0.5f, false}, {255, 0.99f, false}}) {
    Clear();
    primitives.Set({{kPktAlphaTest, 1 | 5 << 1 | uint32_t(reference) << 8}});
    // The stage multiplies the colour by itself, so the square root goes in and `alpha` comes out.
    Fill(0, 0, 1, 1, {1, 1, 1, std::sqrt(alpha)});
    EXPECT_EQ(Drawn(), passes) << reference << ", " << alpha;
  }
}

TEST_F(BoardPixels, GetAlphaOfItsOwn) {
  // Products of colours go to alpha, too, although its words name nothing.
  Stage(16 << 5 | 16 << 23, 0x401000);
  primitives.Set({{kPktStageAlphaInput, 0}, {kPktStageAlphaOutput, 0x401000}});
  // The three products are summed: 3 * 0.5 * 0.5 = 0.75, in the colours and in alpha, though the
  // vertex's own alpha is zero.
  Fill(0, 0, 1, 1, {0.5f, 0.5f, 0.5f, 0});
  EXPECT_NEAR(Pixel(0, 0) >> 24, 0.75 * 255, 2);
  EXPECT_EQ(Pixel(0, 0) >> 24, Pixel(0, 0) & 0xFF);
  // Both factors zero: none of either.
  TakeDiffuse();
  picture[0] = 0x40404040;
  // The colour factors are one and one, so blue adds up: 0x40 from the picture and 0x40 from 0.25
  // make 0x80. The fields for alpha are zero, which wipes out the old alpha and the new.
  primitives.Set({{kPktBlend, 1 | 1 << 1 | 1 << 5}});
  Fill(0, 0, 1, 1, {0.25f, 0.25f, 0.25f, 1});
  EXPECT_EQ(Pixel(0, 0) & 0xFF0000FF, 0x00000080u);
}

TEST_F(BoardPixels, AreLeftOutByCoordinatesThatNobodyReads) {
  TakeDiffuse();
  primitives.Set({{kPktUnitControl, 0x30001 | 3 << 19}, {kPktUnitKeyMask, 0}});
  // The coordinate goes from -1/2 to 1/2 in steps of 1/8. It is negative on pixels 0 to 3, which
  // are dropped, and not on 4 to 7, although the colour comes from the vertices alone.
  Fill(0, 0, 8, 1, {1, 1, 1, 1}, {-0.5f, 0, 0, 1}, {0.5f, 0, 0, 1});
  EXPECT_EQ(Drawn(), 4u);
  EXPECT_EQ(Pixel(3, 0), 0u);
  EXPECT_NE(Pixel(4, 0), 0u);
}

TEST_F(BoardPixels, HaveOneColourInFlatShapes) {
  TakeDiffuse();
  primitives.Set({{kPktRaster, 1 << 12}});
  const Four red = {1, 0, 0, 1}, green = {0, 1, 0, 1}, blue = {0, 0, 1, 1};
  const std::vector<Vertex> v = {At(0, 0, red), At(20, 0, green), At(20, 20, blue), At(0, 20, red)};
  // Flat triangles of a fan take the colour of their second corner: green for 0, 1, 2 and blue for
  // 0, 2, 3. Separate triangles take that of the first, red, and the fourth vertex makes no
  // triangle there.
  primitives.Draw(Primitives::kFan, v);
  EXPECT_EQ(Pixel(18, 2), 0xFF00FF00);
  EXPECT_EQ(Pixel(2, 18), 0xFF0000FF);
  primitives.Draw(Primitives::kTriangles, v);
  EXPECT_EQ(Pixel(18, 2), 0xFFFF0000);
}

TEST_F(BoardPixels, AreDrawnBesideACornerInTheEye) {
  Primitives inSpace(board, true);
  inSpace.DrawInto(picture, kSide);
  inSpace.Set({{kPktStageInput, 16 << 5}, {kPktControl, 0xC4 | kControlClip}, {kPktClipTopLeft, 0},
               {kPktClipBottomRight, kSide << 16 | kSide}});
  inSpace.Constants(352, {{kSide / 2, kSide / 2, 1, 1}, {kSide / 2, kSide / 2, 0, 0}});
  auto vertex = [](float x, float y, float w) {
    return Vertex{.screen = {(x / w + 1) * kSide / 2, (y / w + 1) * kSide / 2, 0, 1 / w}, .clip = {x, y, 0, w}};
  };
  // The third corner has w = 0, so dividing by it gives no place on the screen. It is a direction
  // along y, which makes the triangle an endless strip from x = -1 to 1 that starts at y = -1 and
  // covers the whole picture.
  inSpace.Draw(Primitives::kTriangles, {vertex(-1, -1, 1), vertex(1, -1, 1), vertex(0, 1, 0)});
  EXPECT_EQ(Drawn(), kSide * kSide);
}

TEST_F(BoardPixels, EnterFogAsTheyWouldBeDrawn) {
  Stage(16 << 5, 0x400400 | 2 << 17);  // four times the colour
  primitives.Set({{kPktFogControl, 1}});
  Vertex v = At(0, 0);
  // Four times white is cut to 1 before fog comes in. A quarter of that is left over black fog,
  // 255 / 4 = 64; without the cut, 4 * 0.25 would be full white.
  v.extras = {0, 0, 0, 0.25f};
  primitives.Set({{kPktControl, 0xCD}});
  primitives.Draw(Primitives::kPoints, {v});
  EXPECT_NEAR(Pixel(0, 0) & 0xFF, 64u, 1);
}

TEST_F(BoardPixels, GoRoundATextureTheShortWay) {
  Picture texture(kSide * 4);
  for (uint32_t i = 0; i < 4; ++i) std::fill_n(&texture[kSide * i], kSide, 0xFF000001 + i);
  primitives.Texture(texture, kSide, kTexture, 0 | 1 << 12);
  // From 0.75 to 0.2 is 0.55 down, but 0.45 up across the edge, to 1.2. Rows of the picture go up
  // by 0.056: five stay below 1 and read the texture's last row, and three start again at its
  // first. The way down would have shown 3 and 2.
  Fill(0, 0, 1, 8, {}, {0, 0.75f, 0, 1}, {0, 0.2f, 0, 1});
  std::string rows;
  for (uint32_t y = 0; y < 8; ++y) rows += char('0' + (Pixel(0, y) & 0xFF));
  EXPECT_EQ(rows, "44444111");
}

TEST_F(BoardPixels, ShowAPictureOnThePointsThatAskForIt) {
  const Picture texture = Texels(kSide);
  for (const bool isSprite : {true, false}) {
    primitives.Texture(texture, kSide, kTexture);
    primitives.Set({{kPktControl, 0xCC}, {kPktStageControl, isSprite ? 6 : 0xF06u}});
    Vertex v = At(0, 0);
    v.coordinates[0] = {0.5f, 0.5f, 0, 1};
    // The square is what the program puts into its ninth output.
    primitives.DrawSquare(v, {4, 6, 12, 14});
    EXPECT_EQ(Drawn(), 64u);
    // A sprite of 8 by 8 shows the texture of 32 once, so a pixel moves on by four texels; row 13
    // is 7 below the top at 6 and reads texel row 28. Without sprites the whole square has the
    // coordinate 0.5 and reads texel 16, 16.
    for (uint32_t i = 0; i < 8; ++i)
      EXPECT_EQ(Pixel(4 + i, 13), isSprite ? texture[28 * kSide + 4 * i] : texture[16 * kSide + 16]);
    Clear();
  }
}

TEST_F(BoardPixels, LieAtTheDepthThatTheirCornersShare) {
  TakeDiffuse();
  Picture depths(kSide * kSide);
  primitives.Set({{kPktSurface1, Primitives::AddressOf(depths.data()) | kMemoryBus},
                  {kPktSurface1 + 1, kSide | 1u << 16 | 0x36u << 24},
                  {kPktDepthWrites, 0x100}});
  for (const float z : {0.1f, 0.3333333f, 0.7654321f}) {
    std::vector<Vertex> v = {At(0.3f, 0.7f), At(31.1f, 3.3f), At(7.9f, 30.2f)};
    for (Vertex& each : v) each.screen[2] = z;
    // The first draw passes everywhere and writes its depth. Then the corners change places, and
    // pixels pass where the depth is equal. If the order of corners had an effect on rounding,
    // some pixels would be missing.
    primitives.Set({{kPktDepthTest, 1 | 7 << 1}});
    primitives.Draw(Primitives::kTriangles, v);
    const uint32_t all = Drawn();
    Clear();
    std::rotate(v.begin(), v.begin() + 1, v.end());
    primitives.Set({{kPktDepthTest, 1 | 1 << 1}});
    primitives.Draw(Primitives::kTriangles, v);
    EXPECT_EQ(Drawn(), all);
    // The triangle covers about 444 pixels. Without this, two empty pictures would agree as well.
    EXPECT_GT(all, 300u);
    Clear();
  }
}

// By the quotient of two products: a texel's with the coordinates of two units.
TEST_F(BoardPixels, GetTheirDepthFromTextures) {
  TakeDiffuse();
  const Picture map(kSide, 0xFFFF8080);  // 1, 0, 0 when signed: nearly
  Picture depths(kSide);
  primitives.Texture(map, kSide, 0x40001 | 6 << 8);
  // Registers of a unit go to the one whose control word was written last, so the key mask follows
  // its own control word.
  primitives.Set({{kPktUnitControl + 1, 0x40002 | 4 << 8 | 8 << 19 | 1 << 24}, {kPktUnitKeyMask, 0}});
  primitives.Set({{kPktUnitControl + 2, 0x40004 | 14 << 19 | 1 << 24}, {kPktUnitKeyMask, 0}});
  primitives.Set({{kPktSurface1, Primitives::AddressOf(depths.data()) | kMemoryBus},
                  {kPktSurface1 + 1, kSide | 1u << 16 | 0x36u << 24},
                  {kPktDepthWrites, 0x100},
                  {kPktDepthTest, 1 | 7 << 1},
                  {kPktControl, 0xCD}});
  // The products with the texel leave the first coordinate of units 1 and 2, and the depth is one
  // divided by the other: 3 / 4 = 0.75. Division by zero ends at the farthest depth, 1. The
  // vertex's own depth of 0.5 must not appear.
  for (const auto& [first, second, depth] : {std::tuple(0.25f, 1.0f, 0.25), {3.0f, 4.0f, 0.75}, {0.5f, 0.0f, 1.0}}) {
    Vertex v = At(3, 0);
    v.coordinates[1] = {first, 0, 0, 1};
    v.coordinates[2] = {second, 0, 0, 1};
    primitives.Draw(Primitives::kPoints, {v});
    EXPECT_NEAR(depths[3] / double(1 << 24), depth, 1e-5);
  }
}

TEST_F(BoardPixels, FillTrianglesOrTheirEdgesOrCorners) {
  TakeDiffuse();
  // Five rows of six pixels. Filled, the triangle lacks the pixels on its slanting edge, so row 0
  // ends at column 4; as lines or points it reaches the corner at column 5. The corner at 0, 5
  // lies just below what is compared.
  for (const auto& [fill, mode, drawn] : {std::tuple(0u, 0xC4u, "111110111100111000110000100000"),
                                          {1u, 0xC4u, "111111100010100100101000110000"},
                                          {3u, 0xC5u, "111111100010100100101000110000"},
                                          {2u, 0xCDu, "100001000000000000000000000000"}}) {
    Clear();
    primitives.Set({{kPktControl, mode}, {kPktRaster, fill << 10}});
    primitives.Draw(Primitives::kTriangles, {At(0, 0), At(5, 0), At(0, 5)});
    std::string pixels;
    for (uint32_t i = 0; i < 30; ++i) pixels += Pixel(i % 6, i / 6) ? '1' : '0';
    EXPECT_EQ(pixels, drawn) << fill;
  }
}

// The board clears depth surfaces in one go, but not to the end of large ones.
TEST(BoardDepths, AreClearedAsFarAsTheBoardReaches) {
  for (const auto& [chipWord, format, clearedRows] :
       {std::tuple(0x0401u, 0x36u, 960u), {0x0001u, 0x36u, 768u}, {0x0401u, 0x2Au, 1024u}}) {
    host::Board board{{.chipWord = chipWord}};
    constexpr uint32_t kWidth = 1024, kHeight = 1024, kBase = 0x100000;
    const host::ImageWords depths = {kBase, kWidth | 3u << 16 | format << 24};
    const uint32_t cleared = format == 0x36 ? 0x12345678 : 0x5678;
    // These are the rows on both sides of the expected border and the one just past the surface,
    // which must keep its 7s. When 1024 rows are cleared the last two are the same.
    for (uint32_t y : {0u, clearedRows - 1, clearedRows, kHeight})
      board.WritePixels(depths, 0, y, kWidth, std::vector<uint32_t>(kWidth, 7));
    board.SetDepthHeight(kBase, kHeight);
    board.Store(PacketRegister(kPktSurface1), kBase);
    board.Store(PacketRegister(kPktSurface1 + 1), depths.layout);
    // Pixels of 16 bits sit two to a word, so the value goes into both halves: 0x56785678.
    board.Store(PacketRegister(kPktDepthClear), format == 0x36 ? cleared : cleared * 0x10001);
    board.Store(PacketRegister(kPktControl), 0x108);
    EXPECT_EQ(board.ReadPixels(depths, 0, 0, 1, 1)[0], 7u);
    board.Store(PacketRegister(kPktControl), 0x208);
    for (uint32_t y : {0u, clearedRows - 1, clearedRows, kHeight})
      EXPECT_EQ(board.ReadPixels(depths, 0, y, kWidth, 1),
                std::vector<uint32_t>(kWidth, y < std::min(clearedRows, kHeight) ? cleared : 7)) << y;
  }
}

// Two ways to the same state.
TEST_F(BoardPixels, ComeFromAStateThatTestsCanCompare) {
  primitives.Constants(5, {{1, 2, 3, 4}});
  primitives.Set({{kPktUnitControl + 2, 0x40004}, {kPktUnitWrap, 0x49}});
  const host::BoardState state = board.State();
  EXPECT_EQ(state.constants[5], (Four{1, 2, 3, 4}));
  EXPECT_EQ(state.units[2][1], 0x49u);
  primitives.Constants(5, {{1, 2, 3, 5}});
  EXPECT_FALSE(board.State() == state);
  primitives.Constants(5, {{1, 2, 3, 4}});
  EXPECT_TRUE(board.State() == state);
}

// Edges are mixed when the fragments are put together, not before.
TEST(BoardFragments, MakeSmoothEdges) {
  constexpr uint32_t kFragments = 0x400000;
  host::Board board{{.smoothsEdges = true}};
  Primitives primitives(board);
  Picture picture(kSide * kSide), depths(kSide * kSide, 0xFFFFFF);
  primitives.DrawInto(picture, kSide);
  primitives.Set({{kPktStageInput, 16 << 5},
                  {kPktStageOutput, 0x400400},
                  {kPktSurface1, Primitives::AddressOf(depths.data()) | kMemoryBus},
                  {kPktSurface1 + 1, kSide | 1u << 16 | 0x36u << 24},
                  {kPktSurface2, kFragments},
                  {kPktDepthTest, 1 | 3 << 1 | 7 << 17},  // nearer or as near; seven bits of stencil
                  {kPktDepthWrites, 0x100},
                  {kPktFragmentMode, 3},
                  {kPktClipTopLeft, 0},
                  {kPktClipBottomRight, kSide << 16 | kSide},
                  {kPktControl, 0xC4 | kControlClip}});
  auto vertex = [](float x, float y, float grey, float z) {
    return Vertex{.screen = {x, y, z, 1}, .diffuse = {grey, grey, grey, 1}};
  };
  auto sum = [&] {
    double all = 0;
    for (uint32_t pixel : picture) all += (pixel & 0xFF) / 255.0;
    return all;
  };
  auto resolve = [&] { primitives.Set({{kPktControl, 9}, {kPktControl, 0xC4 | kControlClip}}); };
  const Vertex a = vertex(1.5f, 2.5f, 1, 0.5f), b = vertex(28.5f, 9.5f, 1, 0.5f), c = vertex(6.5f, 29.5f, 1, 0.5f);
  // Half the cross product of the edges from `a`, (27, 7) and (5, 27): (729 - 35) / 2 = 347
  // pixels.
  const double area = (27.0 * 27 - 7.0 * 5) / 2;
  primitives.Draw(Primitives::kTriangles, {a, b, c});
  EXPECT_LT(sum(), area - 20);
  resolve();
  EXPECT_NEAR(sum(), area, 2);
  const uint32_t greys = std::count_if(picture.begin(), picture.end(), [](uint32_t p) { return (p & 0xFF) % 255; });
  EXPECT_GT(greys, 30u);

  // What lies behind stays behind, and neighbours leave no seam.
  std::fill(picture.begin(), picture.end(), 0);
  std::fill(depths.begin(), depths.end(), 0xFFFFFF);
  const Vertex d = vertex(30.5f, 30.5f, 1, 0.5f);
  primitives.Draw(Primitives::kTriangles, {a, b, c, b, d, c});
  // A grey sheet behind both triangles. The diagonal that is checked, from 12 to 21, crosses their
  // common edge near 18.5, where a seam would let the grey through.
  primitives.Draw(Primitives::kTriangles,
                  {vertex(-2, -2, 0.5f, 0.7f), vertex(70, -2, 0.5f, 0.7f), vertex(-2, 70, 0.5f, 0.7f)});
  resolve();
  for (uint32_t i = 12; i < 22; ++i) EXPECT_EQ(picture[i * kSide + i] & 0xFF, 0xFFu) << i;
  EXPECT_EQ(picture[0] & 0xFF, 0x80u);

  // A clear of the depths' free bit forgets them.
  std::fill(picture.begin(), picture.end(), 0);
  std::fill(depths.begin(), depths.end(), 0xFFFFFF);
  primitives.Draw(Primitives::kTriangles, {a, b, c});
  std::fill(picture.begin(), picture.end(), 0);
  // The depths are wiped between drawing and putting together, so edges that wait in fragment
  // memory must not reach the picture.
  std::fill(depths.begin(), depths.end(), 0xFFFFFF);
  resolve();
  EXPECT_EQ(sum(), 0);
}

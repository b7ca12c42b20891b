/*
 * Draws triangles, lines and points through the board's vertex engine and compares the pixels with
 * results worked out in the test: squares filled by hand, strings of texels, Cramer's rule, or the
 * depth and fog rules written out again. The fixture's Primitives gives the board a known state,
 * and SetUp points it at `picture` in this program's memory. A draw is done when its call returns,
 * so tests set registers, draw and then read the vector. Registers keep their values until they
 * are written again, so a test that draws repeatedly sets what differs.
 */
#include "tests/host/primitives.h"
#include "tests/random.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <random>

namespace {

using Vertex = Primitives::Vertex;
using Picture = std::vector<uint32_t>;

constexpr uint32_t kSide = 64;

class BoardPrimitives : public testing::Test {
 protected:
  void SetUp() override { primitives.DrawInto(picture, kSide); }
  // The vertices' colour.
  void TakeDiffuse() { primitives.Set({{kPktStageInput, 16 << 5}, {kPktStageOutput, 0x400400}}); }
  // Adds up what is drawn.
  void Count() {
    TakeDiffuse();
    // Source and destination both count fully, for colour and for alpha. With the default colour
    // of 0x010101 a colour byte is the number of times the pixel was drawn, up to 255, while alpha
    // stays at 0xFF.
    primitives.Set({{kPktBlend, 1 | 1 << 1 | 1 << 5 | 1 << 9 | 1 << 13}});
  }
  static Vertex At(float x, float y, uint32_t colour = 0x010101, float z = 0.5f) {
    auto part = [colour](uint32_t shift) { return (colour >> shift & 0xFF) / 255.0f; };
    return {.screen = {x, y, z, 1}, .diffuse = {part(16), part(8), part(0), 1}};
  }

  host::Board board{{}};
  Primitives primitives{board};
  Picture picture = Picture(kSide * kSide);
};

}  // namespace

// However a surface is cut into triangles, each of its pixels is drawn once.
TEST_F(BoardPrimitives, MeetWithoutGapsAndOverlaps) {
  std::mt19937 random(1 + Given("SEED"));
  auto pick = [&](int limit) { return float(random() % limit) / 16; };
  Count();
  for (int round = 0; round < 30; ++round) {
    std::fill(picture.begin(), picture.end(), 0);
    constexpr int kCells = 4;
    Vertex grid[kCells + 1][kCells + 1];
    for (int i = 0; i <= kCells; ++i)
      for (int j = 0; j <= kCells; ++j) {
        // Inner corners move by -3 to 2.94 pixels in sixteenths, so they fall between pixels too,
        // yet in cells of 16 no triangle turns over. The grid's border stays on that of the
        // picture.
        const bool isInside = i % kCells && j % kCells;
        grid[i][j] = At(16 * j + (isInside ? pick(96) - 3 : 0), 16 * i + (isInside ? pick(96) - 3 : 0));
      }
    std::vector<Vertex> list;
    for (int i = 0; i < kCells; ++i)
      for (int j = 0; j < kCells; ++j) {
        const Vertex *a = &grid[i][j], *b = &grid[i + 1][j];
        if (round % 2)
          list.insert(list.end(), {a[0], a[1], b[1], a[0], b[1], b[0]});
        else
          list.insert(list.end(), {a[0], a[1], b[0], a[1], b[0], b[1]});
      }
    primitives.Draw(Primitives::kTriangles, list);
    // One layer everywhere: 0 would be a gap and 2 an overlap.
    ASSERT_EQ(picture, Picture(kSide * kSide, 0xFF010101)) << round;
  }
}

// All ways to name vertices, and all shapes that they make.
TEST_F(BoardPrimitives, CoverTheSamePixelsInEveryForm) {
  Count();
  const Vertex a = At(5, 3), b = At(50, 3), c = At(5, 40), d = At(50, 40);
  Picture square(kSide * kSide);
  // Left and upper borders belong to a shape, right and lower ones don't, which leaves columns 5
  // to 49 and rows 3 to 39. As layers add up, a shared diagonal that is drawn twice would show as
  // 2.
  for (uint32_t y = 3; y < 40; ++y) std::fill_n(&square[y * kSide + 5], 45, 0xFF010101);
  struct Case {
    Primitives::Kind kind;
    std::vector<Vertex> vertices;
  };
  const Case cases[] = {{Primitives::kTriangles, {a, b, c, b, d, c}},
                        {Primitives::kTriangleStrip, {a, b, c, d}},
                        {Primitives::kFan, {a, b, d, c}},
                        {Primitives::kQuads, {a, b, d, c}},
                        {Primitives::kQuadStrip, {a, b, c, d}}};
  for (const Case& test : cases) {
    SCOPED_TRACE(test.kind);
    const uint32_t count = test.vertices.size();
    auto draw = [&](const char* form, std::vector<uint32_t> frame) {
      std::fill(picture.begin(), picture.end(), 0);
      if (frame.empty())
        primitives.Draw(test.kind, test.vertices);
      else
        primitives.Run(test.kind, frame);
      EXPECT_EQ(picture == square, true) << form;
    };
    draw("data", {});
    // From the end backwards, behind one that isn't used.
    std::vector<Vertex> stream(test.vertices.rbegin(), test.vertices.rend());
    // For a strip the stream is now unused, d, c, b, a, and the indices 4, 3, 2, 1 name a to d
    // again. Counting that is off by one would pick up the empty vertex.
    stream.insert(stream.begin(), Vertex{});
    primitives.Set(
        {{kPktStream, Primitives::AddressOf(stream.data()) | kMemoryBus}, {kPktStreamStride, sizeof(Vertex)}});
    // The leading 0 is no index. It moves the ones in use two bytes on, to an address that isn't a
    // multiple of four.
    std::vector<uint16_t> narrow = {0};
    std::vector<uint32_t> wide;
    for (uint32_t i = count; i > 0; --i) narrow.push_back(i), wide.push_back(i);
    std::vector<uint32_t> inlined = {0x07000000 | (count - 1)};
    inlined.resize(1 + (count + 1) / 2);
    memcpy(&inlined[1], &narrow[1], 2 * count);
    draw("16 bits", inlined);
    std::vector<uint32_t> wideInlined = {0x0B000000 | (count - 1)};
    wideInlined.insert(wideInlined.end(), wide.begin(), wide.end());
    draw("32 bits", wideInlined);
    const uint32_t start = Primitives::AddressOf(&narrow[1]), end = start + 2 * count;
    // The counts here are even, so the end, like the start, is two bytes off a multiple of four.
    // It is then raised to the next one, and the lowest bit of the start address tells of it.
    const bool isOdd = end & 2;
    draw("16 bits in memory", {0x1B000001, start | isOdd, (end + 2 * isOdd) | kMemoryBus});
    draw("32 bits in memory",
         {0x1F000001, Primitives::AddressOf(wide.data()), Primitives::AddressOf(wide.data() + count) | kMemoryBus});
    // Reversed in place, as the board has the stream's address. The vertices now stand in their
    // order from index 1, and the range ends one past the last.
    std::reverse(stream.begin() + 1, stream.end());
    draw("a range", {0x0F000001, 1, count + 1});
  }
}

// Vertices that the processor has computed come as packets. What doesn't change is sent once.
TEST_F(BoardPrimitives, TakeCornersOneByOne) {
  Count();
  auto packet = [](std::vector<uint32_t>& frame, uint32_t header, const Primitives::Four& at) {
    frame.insert(frame.end(), {4, header});
    for (int i = 3; i >= 0; --i) frame.push_back(std::bit_cast<uint32_t>(at[i]));
  };
  const Primitives::Four places[] = {{5, 3, 0.5f, 1}, {50, 8, 0.5f, 1}, {20, 40, 0.5f, 1}},
                         colour = {2 / 255.f, 1 / 255.f, 1 / 255.f, 1};
  std::vector<Vertex> vertices;
  std::vector<uint32_t> frame;
  // The colour comes ahead of the three places and holds for them, so this triangle must equal the
  // one whose vertices carry the colour themselves.
  packet(frame, 0x615E5D58, colour);
  for (uint32_t i = 0; i < 3; ++i) {
    packet(frame, (i == 2 ? 0x605F5D58 : 0x605E5D58) + i, places[i]);
    vertices.push_back(At(places[i][0], places[i][1], 0x020101));
  }
  primitives.Draw(Primitives::kTriangles, vertices);
  const Picture expected = picture;
  std::fill(picture.begin(), picture.end(), 0);
  primitives.Run(Primitives::kTriangles, frame);
  EXPECT_EQ(picture == expected, true);

  // A square: one corner, then the opposite one.
  std::fill(picture.begin(), picture.end(), 0);
  primitives.Set({{kPktControl, 0xCC}});
  frame.clear();
  packet(frame, 0x615E5D5B, colour);
  packet(frame, 0x605E5D5B, {3, 4, 0, 1});
  packet(frame, 0x685F5D5B, {13, 9, 0, 0});
  primitives.Run(Primitives::kPoints, frame);
  // From 3, 4 to 13, 9 without the right and lower border: 10 * 5 = 50 pixels. The next line looks
  // at the first and the last of them.
  EXPECT_EQ(std::count(picture.begin(), picture.end(), 0xFF020101), 50);
  EXPECT_EQ(picture[4 * kSide + 3] & picture[8 * kSide + 12], 0xFF020101);
}

// A pixel for each step along a line, and none twice where lines go on.
TEST_F(BoardPrimitives, DrawLinesAndPoints) {
  Count();
  primitives.Set({{kPktControl, 0xC5}});
  // A line leaves out its end, where the next one begins, so the joints count once and the very
  // last point, 4, 1, stays empty. Pixel 4, 2 has a 2 because the first line passes it and the
  // fourth starts there.
  primitives.Draw(Primitives::kLineStrip, {At(3, 2), At(8, 2), At(8, 6), At(4, 2), At(4, 1)});
  primitives.Set({{kPktControl, 0xCD}});
  primitives.Draw(Primitives::kPoints, {At(0, 0), At(1, 5)});
  const char* expected[] = {"1000000000", "0000000000", "0001211110", "0000010010",
                            "0000001010", "0100000110", "0000000010"};
  for (uint32_t y = 0; y < std::size(expected); ++y)
    for (uint32_t x = 0; x < 10; ++x)
      EXPECT_EQ(picture[y * kSide + x] & 0xFF, uint32_t(expected[y][x] - '0')) << x << ", " << y;
}

// However a triangle leans, and whatever cuts it: a picture on it that is drawn as it is seen lands on its own pixels.
TEST_F(BoardPrimitives, KeepThePerspectiveWhenTheyAreCut) {
  using Four = Primitives::Four;
  Primitives inSpace(board, true);
  inSpace.DrawInto(picture, kSide);
  Picture texture(kSide * kSide);
  for (uint32_t i = 0; i < texture.size(); ++i) texture[i] = 0xFF000000 | (i + 1);
  inSpace.Texture(texture, kSide, 0x50101);
  inSpace.Set({{kPktClipControl, 1u << 16},
               {kPktControl, 0xC4 | kControlClip},
               {kPktClipTopLeft, 0},
               {kPktClipBottomRight, kSide << 16 | kSide}});
  // From -1 ... 1 to the picture; depth as it is; then the application's plane.
  const Four scale = {kSide / 2, -float(kSide) / 2, 1, 1}, offset = {kSide / 2, kSide / 2, 0, 0},
             plane = {1, 0.5f, 0, 0.4f};
  inSpace.Constants(352, {scale, offset});
  inSpace.Constants(364, {plane});

  std::mt19937 random(4 + Given("SEED"));
  auto pick = [&](float low, float high) { return low + (high - low) * float(random() % 1000) / 1000; };
  uint32_t drawn = 0;
  for (int round = 0; round < 60; ++round) {
    std::fill(picture.begin(), picture.end(), 0);
    std::vector<Vertex> corners(3);
    for (Vertex& v : corners) {
      // Corners lie up to twice as far out as the view reaches, and some lie behind the eye, with
      // w down to -0.5. In steps of 0.0045 w misses zero, so the divisions below hold.
      const float w = pick(-0.5f, 4), x = pick(-2, 2) * std::abs(w), y = pick(-2, 2) * std::abs(w);
      v.clip = {x, y, w - pick(0, 1), w};
      for (int i = 0; i < 3; ++i) v.screen[i] = v.clip[i] / w * scale[i] + offset[i];
      v.screen[3] = 1 / w;
      // Divided by w this is the corner's place in the picture, from 0 at the left and top to 1.
      // Drawn in perspective, pixel x, y must then show texel x, y.
      v.coordinates[0] = {(x + w) / 2, (w - y) / 2, 0, w};
    }
    inSpace.Draw(Primitives::kTriangles, corners);

    // The parts of the corners that meet a pixel's ray, by Cramer's rule.
    const Four &a = corners[0].clip, &b = corners[1].clip, &c = corners[2].clip;
    // The determinant of x, y and w. z takes no part, since the ray through a pixel passes through
    // all depths. Dividing by `whole` makes the parts positive inside the triangle, whichever way
    // it turns.
    auto volume = [](const Four& p, const Four& q, const Four& r) {
      return double(p[0]) * (double(q[1]) * r[3] - double(q[3]) * r[1]) -
             double(p[1]) * (double(q[0]) * r[3] - double(q[3]) * r[0]) +
             double(p[3]) * (double(q[0]) * r[1] - double(q[1]) * r[0]);
    };
    const double whole = volume(a, b, c);
    for (uint32_t y = 0; y < kSide; ++y)
      for (uint32_t x = 0; x < kSide; ++x) {
        // The sample lies 1/64 of a pixel right of and below the pixel's corner. y goes up in
        // space but down in the picture.
        const Four ray = {(x + 1 / 64.f) / (kSide / 2) - 1, 1 - (y + 1 / 64.f) / (kSide / 2), 0, 1};
        const double parts[] = {volume(ray, b, c) / whole, volume(a, ray, c) / whole, volume(a, b, ray) / whole};
        const double w = parts[0] * a[3] + parts[1] * b[3] + parts[2] * c[3],
                     z = parts[0] * a[2] + parts[1] * b[2] + parts[2] * c[2];
        // The pixel is drawn when the smallest of these is positive: it is within the edges, in
        // front of the eye, at a depth between 0 and w, and on the shown side of the application's
        // plane.
        const double least = std::min(
            {parts[0], parts[1], parts[2], w, z, w - z, double(ray[0] * plane[0] + ray[1] * plane[1] + plane[3])});
        // So close to a border, rounding may decide either way.
        if (std::abs(least) < 1e-3) continue;
        ASSERT_EQ(picture[y * kSide + x], least > 0 ? texture[y * kSide + x] : 0)
            << "round " << round << " at " << x << ", " << y;
        drawn += least > 0;
      }
  }
  EXPECT_GT(drawn, 5000u);
}

// Against the same rules, value by value.
TEST_F(BoardPrimitives, TestDepthAndStencil) {
  struct Format {
    uint32_t code, depthBits, stencilBits, stencilShift;
  };
  // The last two share one code. With four bits the stencil is the upper half of the top byte, and
  // the lower half must stay as it was.
  constexpr Format kFormats[] = {{0x2A, 16, 0, 0}, {0x2B, 15, 1, 0}, {0x36, 24, 8, 24}, {0x36, 24, 4, 28}};
  std::mt19937 random(8 + Given("SEED"));
  auto compares = [](uint32_t function, uint32_t a, uint32_t b) {
    const bool results[] = {false, a == b, a<b, a <= b, a> b, a >= b, a != b, true};
    return results[function];
  };
  TakeDiffuse();
  for (int round = 0; round < 400; ++round) {
    const Format& format = kFormats[round % 4];
    const uint32_t bytes = format.code == 0x36 ? 4 : 2, low = format.code == 0x2B;
    std::vector<uint32_t> depths(kSide);
    for (uint32_t& word : depths) word = random();
    // Bits of `word`, as they are read below: 0 switches the depth test on and 1 to 3 are its
    // function, 4 switches the stencil test on and 5 to 7 are its function, and 8, 11 and 14 start
    // the three operations.
    uint32_t word = random() & 0x1FFFF, masks = random() & 0xFFFF, writes = random() & 0x1FF;
    // In steps of 1/256 the depth is a whole number in 15, 16 and 24 bits, so no rounding enters
    // the comparison.
    const float z = float(random() % 256) / 256;
    for (uint32_t i = 0; i < 8; ++i) {  // some that are equal
      const uint32_t depth = z * (1u << format.depthBits);
      // Formats of two bytes hold two pixels to a word: 0.5 in 16 bits gives 0x80008000. In 0x2B
      // the depth sits above the stencil bit, which stays random.
      depths[i] = bytes == 4 ? (depths[i] & 0xFF000000) | depth : (depth << low | (random() & low)) * 0x10001;
    }
    const std::vector<uint32_t> before = depths;
    std::fill(picture.begin(), picture.end(), 0);
    primitives.Set({{kPktSurface1, Primitives::AddressOf(depths.data()) | kMemoryBus},
                    {kPktSurface1 + 1, kSide | 1u << 16 | format.code << 24},
                    {kPktDepthTest, word | format.stencilBits << 17},
                    {kPktStencil, masks},
                    {kPktDepthWrites, writes}});
    primitives.Draw(Primitives::kTriangleStrip, {At(0, 0, 7, z), At(32, 0, 7, z), At(0, 1, 7, z), At(32, 1, 7, z)});

    const uint32_t stencils = (1u << format.stencilBits) - 1, narrow = 8 - format.stencilBits;
    // Narrow stencils use the upper bits of the register's bytes: with four bits a reference of
    // 0xA7 counts as 0xA.
    const uint32_t reference = masks >> (8 + narrow) & stencils, mask = masks >> narrow & stencils,
                   written = writes >> narrow & stencils;
    const bool testsDepth = word & 1, testsStencil = word & 16 && format.stencilBits;
    for (uint32_t x = 0; x < 32; ++x) {
      uint32_t old = 0, now = 0;
      memcpy(&old, reinterpret_cast<const char*>(before.data()) + x * bytes, bytes);
      memcpy(&now, reinterpret_cast<const char*>(depths.data()) + x * bytes, bytes);
      uint32_t depth = old >> low & ((1u << format.depthBits) - 1), stencil = old >> format.stencilShift & stencils;
      const uint32_t drawn = z * (1u << format.depthBits);
      const bool holds = !testsStencil || compares(word >> 5 & 7, reference & mask, stencil & mask);
      const bool isNear = !testsDepth || compares(word >> 1 & 7, drawn, depth);
      if (testsStencil) {
        // Sums may leave the stencil's range; `written` cuts them back below, so 0xFF + 1 becomes
        // 0. The last two entries stop at the ends instead.
        const uint32_t results[] = {stencil,
                                    reference,
                                    ~stencil,
                                    0,
                                    stencil + 1,
                                    stencil - 1,
                                    std::min(stencil + 1, stencils),
                                    stencil ? stencil - 1 : 0};
        // A failed stencil test, a failed depth test and a pass have operations of their own, at
        // bits 8, 11 and 14. So the stencil can change even where nothing is drawn.
        stencil = (stencil & ~written) | (results[word >> (!holds ? 8 : isNear ? 14 : 11) & 7] & written);
      }
      if (holds && isNear && testsDepth && writes & 0x100) depth = drawn;
      uint32_t expected = (old & ~(stencils << format.stencilShift | ((1u << format.depthBits) - 1) << low)) |
                          depth << low | stencil << format.stencilShift;
      ASSERT_EQ(now, expected) << "round " << round << " at " << x << std::hex << ", word " << word << ", before "
                               << old;
      ASSERT_EQ(picture[x] != 0, holds && isNear);
    }
  }
}

TEST_F(BoardPrimitives, FadeIntoFog) {
  TakeDiffuse();
  constexpr uint32_t kFogColour = 0x40u << 24 | 0x80u << 15 | 0xC0u << 6;
  // Entries as drivers make them, for fog that is thinner by the cube.
  auto left = [](double at) { return 1 - at * at * at; };
  auto border = [](int i) {
    // Four steps to a halving: 1, 0.875, 0.75, 0.625, 0.5 and so on. From 60 on the rest is listed
    // so that border 64 is zero; 64 entries need 65 borders.
    const double rest[] = {0x1p-15, 0x3p-17, 0x1p-16, 0x1p-17, 0};
    return i < 60 ? std::ldexp(1 - i % 4 / 8.0, -(i / 4)) : rest[i - 60];
  };
  struct Case {
    const char* name;
    uint32_t control;
    std::function<std::pair<double, double>(int i)> span;
  };
  const Case cases[] = {
      {"vertices", 0, nullptr},
      {"by depth, dense at the end", 0x12, [&](int i) { return std::pair(1 - border(i), 1 - border(i + 1)); }},
      {"by depth, dense at the start", 0x02, [&](int i) { return std::pair(border(i + 1), border(i)); }},
      {"by distance", 0x04, [&](int i) { return std::pair(i / 64.0, (i + 1) / 64.0); }}};
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    primitives.Set({{kPktFogControl, kFogColour | test.control | 1}, {kPktFogNear, 0}, {kPktFogFar, 0xFFFFFF}});
    for (int i = 0; test.span && i < 64; ++i) {
      const auto [low, high] = test.span(i);
      // An entry is the share at its lower border and the change up to the upper one, which is
      // zero or less. The change fits nine bits with its sign, so the shift by 23 loses nothing:
      // the last entry by distance is 11 and -11.
      const int32_t from = left(low) * 255, change = (left(high) - left(low)) * 255;
      primitives.Set({{kPktFogTable, uint32_t(i) | from << 8 | uint32_t(change) << 23}});
    }
    for (const float at : {0.f, 0.1f, 0.3f, 0.55f, 0.8f, 0.95f, 1.f}) {
      Vertex v = At(3, 3, 0xFF20FF, at);
      // Without a table the vertex brings the finished share; with one it brings the distance, and
      // its depth is `at` as well.
      v.extras = {0, 0, 0, test.span ? at : float(left(at))};
      primitives.Set({{kPktControl, 0xCD}});
      primitives.Draw(Primitives::kPoints, {v});
      const uint32_t fog[] = {0xC0, 0x80, 0x40}, colour[] = {0xFF, 0x20, 0xFF};
      for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(picture[3 * kSide + 3] >> 8 * i & 0xFF, fog[i] + (double(colour[i]) - fog[i]) * left(at), 4)
            << at << ", byte " << i;
    }
  }
}

// What lies beyond the edges of four texels.
TEST_F(BoardPrimitives, WrapTheirTextures) {
  Picture texture(64);
  for (uint32_t i = 0; i < 4; ++i) texture[i] = 0xFF000001 + i;
  struct Case {
    uint32_t mode;
    const char* texels;
  };
  constexpr Case kCases[] = {
      {0, "123412341234"}, {1, "111112344444"}, {4, "432112344321"}, {5, "432112344444"}, {7, "999912349999"}};
  for (const Case& test : kCases) {
    primitives.Texture(texture, 4, 0x40101, test.mode | 1 << 3);
    primitives.Set({{kPktUnitBorder, 0xFF000009}});
    std::vector<Vertex> corners = {At(0, 0), At(12, 0), At(0, 1), At(12, 1)};
    for (Vertex& v : corners) v.coordinates[0] = {v.screen[0] / 4 - 1, 0, 0, 1};
    primitives.Draw(Primitives::kTriangleStrip, corners);
    std::string drawn;
    for (uint32_t x = 0; x < 12; ++x) drawn += char('0' + (picture[x] & 0xFF));
    EXPECT_EQ(drawn, test.texels) << "mode " << test.mode;
  }
}

// The smaller a texture is drawn, the smaller is the level that is read.
TEST_F(BoardPrimitives, ReadTheLevelThatFits) {
  constexpr uint32_t kTiles = 2u << 16 | 0x32u << 24, kBase = 0x10000;
  struct Level {
    uint32_t address, width, x, y, side;
  };
  constexpr Level kLevels[] = {{kBase, 64, 0, 0, 64},          {kBase + 0x4000, 32, 0, 0, 32},
                               {kBase + 0x5000, 32, 0, 0, 16}, {kBase + 0x5000, 32, 16, 0, 8},
                               {kBase + 0x5000, 32, 24, 0, 4}, {kBase + 0x5000, 32, 16, 8, 2},
                               {kBase + 0x5000, 32, 24, 8, 1}};
  for (uint32_t i = 0; i < std::size(kLevels); ++i) {
    const Level& level = kLevels[i];
    // Level i has 32 * i in its lowest byte, so a result of 80 tells of a mix half way between
    // levels 2 and 3.
    board.WritePixels({level.address, level.width | kTiles}, level.x, level.y, level.side,
                      Picture(level.side * level.side, 0xFF000000 | 32 * i));
  }
  struct Case {
    float size;
    uint32_t mip;
    double bias, level;
  };
  // The level is log2(64 / size) + bias, kept within 0 to 6. Filter 1 takes one level and 2 mixes
  // two: 12 pixels give log2(5.33) = 2.415. Filter 0 stays at level 0.
  const Case cases[] = {{64, 1, 0, 0}, {32, 1, 0, 1},      {16, 1, 0, 2},       {4, 1, 0, 4},
                        {1, 1, 0, 6},  {45, 2, 0, 0.508},  {12, 2, 0, 2.415},   {16, 0, 0, 0},
                        {32, 1, 1, 2}, {16, 2, -1.5, 0.5}, {64, 2, 0.25, 0.25}, {8, 1, 9, 6}};
  for (const Case& test : cases) {
    // The field counts sixteenths in nine bits, from four below: a bias of 0 is -64, stored as
    // 0x1C0.
    const uint32_t bias = uint32_t(int32_t((test.bias - 4) * 16)) & 0x1FF;
    primitives.Set({{kPktUnitControl, 0x40101},
                    {kPktUnitFilter, bias << 16 | test.mip << 6 | 0x12},
                    {kPktUnitWrap, 0xFF000049},
                    {kPktUnitKeyMask, 0},
                    {kPktUnitAddress, kBase},
                    {kPktUnitLayout, 64 | kTiles},
                    {kPktUnitHeight, 6u << 28 | 1u << 16 | 64}});
    std::vector<Vertex> corners = {At(0, 0), At(test.size, 0), At(0, test.size), At(test.size, test.size)};
    for (Vertex& v : corners) v.coordinates[0] = {v.screen[0] / test.size, v.screen[1] / test.size, 0, 1};
    primitives.Draw(Primitives::kTriangleStrip, corners);
    EXPECT_NEAR((picture[0] & 0xFF) / 32.0, test.level, 0.05)
        << "size " << test.size << ", filter " << test.mip << ", bias " << test.bias;
  }
}

// The picture is seen through another texel: moved by it, or at products with it.
TEST_F(BoardPrimitives, LookWhereOtherTexelsSay) {
  Picture map(64), texture(64 * 64);
  for (uint32_t i = 0; i < texture.size(); ++i) texture[i] = 0xFF000000 | (i + 1);
  map[0] = 0xFF00C0A0;  // blue, green and red: 0xA0, 0xC0, 0
  auto unit = [&](uint32_t k, uint32_t control, const Picture& from, uint32_t side, uint32_t m0 = 0, uint32_t m1 = 0) {
    // The control word comes first, as it picks the unit that the other registers belong to.
    primitives.Set({{uint8_t(kPktUnitControl + k), control},
                    {kPktUnitFilter, 0},
                    {kPktUnitWrap, 0x49},
                    {kPktUnitKeyMask, 0},
                    {kPktUnitCoordinates, m0},
                    {kPktUnitAuxiliary, m1},
                    {kPktUnitAddress, Primitives::AddressOf(from.data()) | kMemoryBus},
                    {kPktUnitLayout, side | 1u << 16 | 0x32u << 24},
                    {kPktUnitHeight, 1u << 16 | side}});
  };
  auto texelAt = [&](Primitives::Four first, Primitives::Four second) {
    Vertex v = At(3, 3);
    v.coordinates[1] = first;
    v.coordinates[2] = second;
    primitives.Set({{kPktControl, 0xCD}});
    primitives.Draw(Primitives::kPoints, {v});
    const uint32_t texel = (picture[3 * kSide + 3] & 0xFFFFFF) - 1;
    return std::pair(texel % 64, texel / 64);
  };
  constexpr uint32_t kSigned = 1u << 24;
  // Red and green, -1 and 1/2, through {1/4, 0, 0, 1/2}.
  primitives.Set({{kPktStageInput, 1 << 5}, {kPktStageOutput, 0x400400}});
  unit(0, 0x40001 | 2 << 8, map, 1);
  // The factors count in 1/2048. 0.5 - 1/4 = 0.25 is column 16, and 0.25 + 1/2 * 1/2 = 0.5 is row
  // 32.
  unit(1, 0x40102 | 4 << 19 | kSigned, texture, 64, 512, 1024u << 16);
  EXPECT_EQ(texelAt({0.5f, 0.25f, 0, 1}, {}), std::pair(16u, 32u));
  // Its product with {0, 1/2, 1/5}: (3/4 + 1/4) / 2.
  unit(1, 0x40102 | 5 << 19, texture, 64);
  EXPECT_EQ(texelAt({0, 0.5f, 0.2f, 1}, {}), std::pair(32u, 0u));
  // Two rows: products with {0, 1/3, 0} and {0, 0, 2/5}.
  primitives.Set({{kPktStageInput, 2 << 5}, {kPktStageOutput, 0x400400}});
  unit(0, 0x40001 | 6 << 8, map, 1);
  unit(1, 0x40002 | 4 << 8 | 8 << 19, texture, 64);
  unit(2, 0x40104 | 12 << 19, texture, 64);
  // 0.34 * 0.753 and 0.41 * 0.627 come to 0.256 and 0.257, some 16.4 texels, far enough into texel
  // 16 that rounding can't tip them over.
  EXPECT_EQ(texelAt({0, 0.34f, 0, 1}, {0, 0, 0.41f, 1}), std::pair(16u, 16u));
}

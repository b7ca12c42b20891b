#include "tests/host/primitives.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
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
    primitives.Set({{kPktBlend, 1 | 1 << 1 | 1 << 5}});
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
  std::mt19937 random(1);
  auto pick = [&](int limit) { return float(random() % limit) / 16; };
  Count();
  for (int round = 0; round < 30; ++round) {
    std::fill(picture.begin(), picture.end(), 0);
    constexpr int kCells = 4;
    Vertex grid[kCells + 1][kCells + 1];
    for (int i = 0; i <= kCells; ++i)
      for (int j = 0; j <= kCells; ++j) {
        const bool isInside = i % kCells && j % kCells;
        grid[i][j] = At(16 * j + (isInside ? pick(96) - 3 : 0), 16 * i + (isInside ? pick(96) - 3 : 0));
      }
    std::vector<Vertex> list;
    for (int i = 0; i < kCells; ++i)
      for (int j = 0; j < kCells; ++j) {
        const Vertex *a = &grid[i][j], *b = &grid[i + 1][j];
        if (round % 2) list.insert(list.end(), {a[0], a[1], b[1], a[0], b[1], b[0]});
        else list.insert(list.end(), {a[0], a[1], b[0], a[1], b[0], b[1]});
      }
    primitives.Draw(Primitives::kTriangles, list);
    ASSERT_EQ(picture, Picture(kSide * kSide, 0xFF010101)) << round;
  }
}

// All ways to name vertices, and all shapes that they make.
TEST_F(BoardPrimitives, CoverTheSamePixelsInEveryForm) {
  Count();
  const Vertex a = At(5, 3), b = At(50, 3), c = At(5, 40), d = At(50, 40);
  Picture square(kSide * kSide);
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
      if (frame.empty()) primitives.Draw(test.kind, test.vertices);
      else primitives.Run(test.kind, frame);
      EXPECT_EQ(picture == square, true) << form;
    };
    draw("data", {});
    // From the end backwards, behind one that isn't used.
    std::vector<Vertex> stream(test.vertices.rbegin(), test.vertices.rend());
    stream.insert(stream.begin(), Vertex{});
    primitives.Set({{kPktStream, Primitives::AddressOf(stream.data()) | kMemoryBus}, {kPktStreamStride, sizeof(Vertex)}});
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
    const bool isOdd = end & 2;
    draw("16 bits in memory", {0x1B000001, start | isOdd, (end + 2 * isOdd) | kMemoryBus});
    draw("32 bits in memory", {0x1F000001, Primitives::AddressOf(wide.data()), Primitives::AddressOf(wide.data() + count) | kMemoryBus});
    std::reverse(stream.begin() + 1, stream.end());
    draw("a range", {0x0F000001, 1, count + 1});
  }
}

// A pixel for each step along a line, and none twice where lines go on.
TEST_F(BoardPrimitives, DrawLinesAndPoints) {
  Count();
  primitives.Set({{kPktControl, 0xC5}});
  primitives.Draw(Primitives::kLineStrip, {At(3, 2), At(8, 2), At(8, 6), At(4, 2), At(4, 1)});
  primitives.Set({{kPktControl, 0xCD}});
  primitives.Draw(Primitives::kPoints, {At(0, 0), At(1, 5)});
  const char* expected[] = {"1000000000", "0000000000", "0001211110", "0000010010", "0000001010", "0100000110", "0000000010"};
  for (uint32_t y = 0; y < std::size(expected); ++y)
    for (uint32_t x = 0; x < 10; ++x)
      EXPECT_EQ(picture[y * kSide + x] & 0xFF, uint32_t(expected[y][x] - '0')) << x << ", " << y;
}

/*
 * Has the board draw one triangle from commands in memory and checks the positions and colours
 * that come out. The vertex program is handed over in two ways: word by word through registers,
 * then from memory. A ring of three words points to a range of commands, which sets a constant,
 * describes the vertices and draws. Storing the ring's end makes the commands available, and
 * TakeTriangles returns what was drawn.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "host/board/board.h"

namespace {

// o0 <- v0 + c20, o1 <- v5, and the end
constexpr uint32_t kProgram[] = {
    0x20083E00, 0x00424003, 0xB89A21A2, 0x0058021F, 0x00440200, 0xB01A21A2, 0x00000200, 0x00040000, 0x14C00000,
};

}  // namespace

// A late board reads everything when it draws: program, constants, vertices.
TEST(VertexStageTest, FetchesProgramsConstantsAndVertices) {
  // Rounding up to a multiple of 384 skips at most 383 bytes, and the program ends 120 bytes after
  // that, well within these 1024.
  std::vector<uint32_t> memory(256);
  // Where a start address can lead to.
  const uint32_t address = (reinterpret_cast<uintptr_t>(memory.data()) + 383) / 384 * 384;
  for (bool fromMemory : {false, true}) {
    host::Board board({});
    board.TakeTriangles();
    board.Store(kMmioProgramSource, fromMemory);
    // A start counts four for each instruction. In memory an instruction takes 12 bytes, so a
    // third of the byte address fits the same count: address / 3 + 28 stands for address + 84,
    // which is word 21, where the program is copied to.
    uint32_t start = 4 * 7;
    if (fromMemory) {
      start = (address / 3 + 4 * 7) | kMemoryBus;
    } else {
      board.Store(kMmioProgramIndex, 7);
      for (uint32_t word : kProgram) board.Store(kMmioProgramWord, word);
    }

    // Position and colour of three vertices.
    struct Vertex {
      float x, y, z;
      uint32_t colour;
    } vertices[3] = {{1, 2, 3, 0xFF336699}, {4, 5, 6, 0x80FF0000}, {7, 8, 9, 0x0000FF00}};
    const uint32_t first = reinterpret_cast<uintptr_t>(vertices);
    const float constant[4] = {10, 20, 30, 40};
    std::vector<uint32_t> range = {0x41000000 | 1 << 17 | 7,
                                   1,
                                   20,
                                   1,
                                   0,
                                   0,
                                   0,
                                   0,
                                   0,
                                   6,
                                   0x2E2D402C,
                                   0x305C,
                                   start,
                                   0,
                                   7u << 22 | 8u << 26,
                                   0x2121212E,
                                   1u << 31 | 1u << 22 | 5 << 16 | 6 << 12 | 3 << 4,
                                   0x17000001 | 3 << 17,
                                   first,
                                   first + static_cast<uint32_t>(sizeof(vertices))};
    // Copied as raw bits into the four zeros kept for it, because a plain assignment would convert
    // the floats to integers. The range must not grow after this, since its address goes into the
    // ring.
    memcpy(&range[5], constant, 16);
    const uint32_t rangeStart = reinterpret_cast<uintptr_t>(range.data());
    const uint32_t ring[] = {0x21212928, rangeStart | kRangeFramed,
                             (rangeStart + 4 * uint32_t(range.size())) | kMemoryBus};
    board.Store(kMmioRingPosition, reinterpret_cast<uintptr_t>(ring));
    board.Store(kMmioRingEnd, reinterpret_cast<uintptr_t>(ring + 3) | kMemoryBus);
    // The program gets to its place only after the ring's end is stored. It works because the
    // board reads it no sooner than it draws.
    if (fromMemory) memcpy(reinterpret_cast<uint32_t*>(address) + 3 * 7, kProgram, sizeof(kProgram));

    const auto triangles = board.TakeTriangles();
    ASSERT_EQ(triangles.size(), 1u);
    for (uint32_t i = 0; i < 3; ++i) {
      const Vertex& v = vertices[i];
      // The vertices have no w, so it counts as 1, and 1 + 40 makes 41. The first vertex comes out
      // at {11, 22, 33, 41}.
      EXPECT_EQ(triangles[0][i][0], (std::array<float, 4>{v.x + 10, v.y + 20, v.z + 30, 41}));
      // Alpha is in the top byte of a colour but comes last in the output. 0xFF336699 gives 0x33,
      // 0x66, 0x99 and 0xFF, each divided by 255.
      for (uint32_t c = 0; c < 4; ++c)
        EXPECT_FLOAT_EQ(triangles[0][i][1][c], (v.colour >> (c == 3 ? 24 : 16 - 8 * c) & 0xFF) / 255.0f);
    }
  }
}

// How images lie in memory, and how memory is divided among heads.
#include "driver/memory/surface_layout.h"

#include <algorithm>

#include "driver/memory/memory_plan.h"
#include "platform/board.h"
#include "tests/core/config_fixture.h"

namespace {

constexpr uint32_t kMB = 1u << 20;

// The revision goes to bit 8 and up of the chip word, so 3 makes 0x301 and 5 makes 0x501. It has a
// say in the alignments: the same 100 by 50 source image wants 4096 bytes on revision 3 and 2048
// on 4.
SurfaceLayout Image(Tiling kind, uint32_t format, uint32_t width, uint32_t height, uint32_t revision = 3,
                    AddressSpace space = AddressSpace::Local, uint32_t depth = 1) {
  SurfaceLayout layout;
  SurfaceLayoutInit(&layout);
  layout.SetSpace(space);
  LayoutSetWidthFormat(&layout, width, kind, format, 0);
  LayoutSetHeightDepth(&layout, height, depth);
  layout.chipWord = revision << 8 | 1;
  return layout;
}

}  // namespace

TEST(SurfaceLayout, SizesAndAlignments) {
  constexpr AddressSpace kLocal = AddressSpace::Local, kNonLocal = AddressSpace::NonLocal, kBus = AddressSpace::Bus;
  struct Case {
    SurfaceLayout layout;
    // whole and packed are the base alignment asked for with 1 and with 0, rows is the multiple
    // that the height is rounded up to, and size is the one asked for with 1.
    uint32_t whole, packed, rows, size;
  };
  // The 33 by 33 target has 256 bytes a row and its 33 rows become 64, which makes 16384. At 12000
  // by 12000, 48000 bytes by 12000 rows are 576000000, and the next multiple of 8192 is 576004096;
  // counted in bits, that image would already pass 32 bits. 2048 * 2048 * 4 * 257 bytes are more
  // than 4 GB, so this size has to stop at 0xFFFFFFFF.
  const Case cases[] = {
      {Image(Tiling::Source, 0x22, 100, 50), 4096, 2048, 32, 16384},
      {Image(Tiling::Source, 0x22, 100, 50, 4), 2048, 1024, 16, 16384},
      {Image(Tiling::Target, 0x36, 33, 33), 8192, 4096, 32, 16384},
      {Image(Tiling::Texture, 0x36, 32, 16), 8192, 2048, 16, 8192},
      {Image(Tiling::Texture, 0x36, 32, 17), 8192, 2048, 32, 8192},
      {Image(Tiling::Texture, 0x10, 64, 33), 4096, 1024, 64, 4096},
      {Image(Tiling::Texture, 0x10, 64, 33, 5), 2048, 512, 32, 4096},
      {Image(Tiling::Blocks, 0x08, 64, 20), 2048, 512, 32, 2048},
      {Image(Tiling::Linear, 0x36, 33, 3), 256, 256, 2, 1024},
      {Image(Tiling::Linear, 0x10, 1, 1, 4), 32, 32, 2, 64},
      {Image(Tiling::Texture, 0x22, 40, 17, 3, kNonLocal), 1024, 1024, 16, 4096},
      {Image(Tiling::Blocks, 0x08, 4, 4, 4, kBus), 256, 256, 16, 256},
      {Image(Tiling::Source, 0x36, 32, 32, 3, kLocal, 3), 8192, 4096, 32, 16384},
      // Sizes that 32 bits can't hold have to read as too large, not as small.
      {Image(Tiling::Source, 0x36, 12000, 12000), 8192, 4096, 32, 576004096},
      {Image(Tiling::Texture, 0x36, 2048, 2048, 3, kLocal, 257), 8192, 2048, 32, 0xFFFFFFFF},
  };
  for (const Case& test : cases) {
    // The cases have no names, so a failure tells its index in the table.
    SCOPED_TRACE(&test - cases);
    EXPECT_EQ(SurfaceBaseAlignment(test.layout, 1), test.whole);
    EXPECT_EQ(SurfaceBaseAlignment(test.layout, 0), test.packed);
    EXPECT_EQ(SurfaceHeightAlignment(test.layout), test.rows);
    EXPECT_EQ(SurfaceLayoutSize(test.layout, 1), test.size);
  }

  SurfaceLayout buffer = Image(Tiling::Buffer, 0, 1, 1);
  // One byte more than 512 makes each rounding go up: 1024 is 2 * 512, 576 is 9 * 64, and the
  // footprint of 544 is 17 * 32.
  buffer.linearBytes = 513;
  EXPECT_EQ(SurfaceLayoutSize(buffer, 1), 1024u);
  EXPECT_EQ(SurfaceLayoutSize(buffer, 0), 576u);
  EXPECT_EQ(SurfaceFootprint(buffer), 544);
}

TEST(SurfaceLayout, FoldsBuffers) {
  struct Case { uint32_t format, bytes, rows, rowTexels; };
  constexpr uint32_t kL8 = 29, kA8L8 = 32;
  // 512 rows of 2048 texels of 4 bytes hold exactly 4 MB. One byte more doubles the rows to 1024,
  // where 1024 texels would again hold just 4 MB, so the row grows by another 64 to 1088. The 5
  // bytes show the smallest result, 64 by 64.
  for (const Case& test : {Case{kL8, 4 * kMB, 512, 2048}, Case{kL8, 5, 64, 64}, Case{kL8, 4 * kMB + 1, 1024, 1088},
                           Case{kA8L8, 16 * kMB, 2048, 2048}, Case{kA8L8, 32 * kMB, 2048, 4096}}) {
    uint32_t rows, rowTexels;
    EXPECT_EQ(LinearBufferLayout(test.bytes, test.format, &rows, &rowTexels), test.rows * test.rowTexels * 4);
    EXPECT_EQ(rows, test.rows);
    EXPECT_EQ(rowTexels, test.rowTexels);
  }
  // Format 11 can't be folded and gets 0. Rows and row length aren't looked at then, so one
  // variable does for both.
  uint32_t unused;
  EXPECT_EQ(LinearBufferLayout(4096, 11, &unused, &unused), 0u);
}

TEST(SurfaceLayout, PitchesAndFootprints) {
  struct Case {
    SurfaceLayout layout;
    int32_t pitch, footprint;
  };
  // A footprint is the pitch times the rounded rows, and times the depth: 32 * 128 * 3 for the
  // texture of 65 rows. 65 texels of 4 bytes are 260 bytes, which a target rounds to 512 but a
  // linear image only to 384. A linear row of 10000 bytes is held at 8192, and a target of format
  // 0x23 gets 0 for both.
  const Case cases[] = {
      {Image(Tiling::Target, 0x36, 1, 1), 128, 128 * 32},
      {Image(Tiling::Target, 0x36, 33, 1), 256, 256 * 32},
      {Image(Tiling::Linear, 0x36, 33, 3), 256, 256 * 4},
      {Image(Tiling::Linear, 0x36, 65, 3), 384, 384 * 4},
      {Image(Tiling::Target, 0x36, 65, 40), 512, 512 * 64},
      {Image(Tiling::Linear, 0x10, 10000, 2), 8192, 8192 * 2},
      {Image(Tiling::Texture, 0x10, 32, 65, 4, AddressSpace::Local, 3), 32, 32 * 128 * 3},
      {Image(Tiling::Target, 0x23, 64, 64), 0, 0},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    EXPECT_EQ(SurfacePitch(test.layout), test.pitch);
    EXPECT_EQ(SurfaceFootprint(test.layout), test.footprint);
  }
}

TEST(SurfaceLayout, WordsKeepTheirForeignBits) {
  // With all bits set beforehand, a setter that clears too much or too little shows up at once.
  SurfaceLayout layout = {0, 0xFFFFFFFF, 0xFFFFFFFF, 0, 0};
  LayoutSetWidthFormat(&layout, 0, Tiling::Buffer, 0, 0);
  // Zeros went into every field, so what is left are the bits that the setter must not touch: 14,
  // 15, 21 to 23, 30 and 31.
  EXPECT_EQ(layout.widthFormat, 0xC0E0C000u);
  EXPECT_EQ(LayoutSetHeightDepth(&layout, 0x1234, 0xABC), &layout.heightDepth);
  // Height has the low 14 bits and depth 12 bits from bit 16. 0x1234 below the two kept bits reads
  // 0xD234, and 0xABC below the four kept ones reads 0xFABC.
  EXPECT_EQ(layout.heightDepth, 0xFABCD234u);
}

namespace {

// What a board reports about itself, with sizes in MB. The last two members have defaults so that
// a case names them only where they change the division.
struct PlanCase {
  uint32_t localMB, secondMB, revision, partitions;
  uint32_t parameter161 = 0;
  uint32_t boardCode = 0;
};

// Runs the real configuration and planning once for a made-up board and keeps the plan. The
// reports are all set before the modules start, since these work from them.
class PlannedDevice {
 public:
  explicit PlannedDevice(const PlanCase& test) : board(test.revision << 8 | 1) {
    board.miniport.Shared().localMemorySize = test.localMB * kMB;
    board.miniport.Shared().secondMemorySize = test.secondMB * kMB;
    board.miniport.Shared().boardCode = test.boardCode;
    board.miniport.SetParameter(161, test.parameter161);
    board.miniport.SetParameter(kParameterIsPartitioned, test.partitions > 1);
    board.miniport.SetParameter(kParameterPartitions, test.partitions);
    ConfigDevice device(board);
    // When either module refuses the board, the plan stays all zero, which reads as empty ranges
    // and no partitions.
    if (!ConfigModuleInit(device) || !MemoryPlanModuleInit(device)) return;
    // A copy, taken before the cleanup gives up the adapter's plan.
    plan = *device->adapter->memoryPlan;
    MemoryPlanModuleCleanup(device);
  }

  ConfigBoard board;
  CMemoryPlan plan = {};
};

}  // namespace

TEST(MemoryPlan, Ranges) {
  struct Case {
    PlanCase board;
    std::vector<MemoryRange> local;  // partitions, then the top reserve, by start and end in KB
    std::vector<MemoryRange> second;
  };
  constexpr uint32_t M = 1024;
  // The top reserve isn't always the top of the memory. With 64 + 64 MB in two partitions on
  // revision 0 it ends at 48 MB, where the second partition starts, and with 32 + 32 MB on
  // revision 3 it is the first 640 KB. Nor are the shares always equal: that board is split at 20
  // MB.
  const Case cases[] = {
      {{64, 0, 3, 1}, {{0, 63 * M}, {63 * M, 64 * M}}, {}},
      {{64, 64, 0, 1}, {{0, 64 * M - 640}, {64 * M - 640, 64 * M}}, {{2 * M, 64 * M - 512}, {64 * M - 512, 64 * M}}},
      {{32, 32, 4, 2},
       {{M, 16 * M}, {16 * M, 32 * M - 640}, {32 * M - 640, 32 * M}},
       {{0, 16 * M}, {16 * M, 32 * M - 512}, {32 * M - 512, 32 * M}}},
      {{32, 32, 3, 2},
       {{640, 20 * M}, {20 * M, 32 * M}, {0, 640}},
       {{2 * M, 20 * M}, {20 * M, 32 * M - 512}, {32 * M - 512, 32 * M}}},
      {{64, 64, 0, 2},
       {{0, 48 * M - 640}, {48 * M, 64 * M}, {48 * M - 640, 48 * M}},
       {{2 * M, 48 * M - 512}, {48 * M, 64 * M}, {48 * M - 512, 48 * M}}},
      {{128, 128, 0, 2, 1},
       {{0, 64 * M - 640}, {64 * M, 128 * M}, {64 * M - 640, 64 * M}},
       {{2 * M, 64 * M - 512}, {64 * M, 128 * M}, {64 * M - 512, 64 * M}}},
      {{128, 128, 0, 2, 0, 16},
       {{640, 64 * M}, {64 * M, 128 * M}, {0, 640}},
       {{2 * M, 64 * M}, {64 * M, 128 * M - 512}, {128 * M - 512, 128 * M}}},
      {{64, 0, 3, 2}, {{0, 32 * M}, {32 * M, 63 * M}, {63 * M, 64 * M}}, {}},
      {{64, 0, 3, 4},
       {{0, 16 * M}, {16 * M, 32 * M}, {32 * M, 48 * M}, {48 * M, 63 * M}, {63 * M, 64 * M}},
       {}},
      {{32, 32, 3, 4},
       {{640, 8 * M}, {8 * M, 16 * M}, {16 * M, 24 * M}, {24 * M, 32 * M}, {0, 640}},
       {{2 * M, 8 * M}, {8 * M, 16 * M}, {16 * M, 24 * M}, {24 * M, 32 * M - 512}, {32 * M - 512, 32 * M}}},
      {{128, 128, 0, 4, 0, 16},
       {{0, 32 * M}, {32 * M, 64 * M}, {64 * M, 96 * M}, {96 * M, 128 * M - 640}, {128 * M - 640, 128 * M}},
       {{2 * M, 32 * M}, {32 * M, 64 * M}, {64 * M, 96 * M}, {96 * M, 128 * M - 512}, {128 * M - 512, 128 * M}}},
      {{32, 0, 0, 2}, {{}, {}, {}}, {}},  // too little to be shared
      {{64, 64, 4, 4},
       {{M, 16 * M}, {16 * M, 32 * M}, {32 * M, 48 * M}, {48 * M, 64 * M - 640}, {64 * M - 640, 64 * M}},
       {{0, 16 * M}, {16 * M, 32 * M}, {32 * M, 48 * M}, {48 * M, 64 * M - 512}, {64 * M - 512, 64 * M}}},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    // The plan is copied out because the device is gone at the end of this statement.
    const CMemoryPlan plan = PlannedDevice(test.board).plan;
    const uint32_t n = test.board.partitions;
    ASSERT_EQ(plan.partitions, n);
    EXPECT_EQ(plan.totalMemory, (test.board.localMB + test.board.secondMB) * kMB);
    // In the tables the member size holds the end, so the size is the difference: {63 * M, 64 * M}
    // has to come out as base 63 MB and size 1 MB. Second memory is listed from 0 and gets its
    // base added here.
    auto expect = [](const MemoryRange& range, const MemoryRange& kilobytes, uint32_t base) {
      EXPECT_EQ(range.base, base + kilobytes.base * 1024);
      EXPECT_EQ(range.size, (kilobytes.size - kilobytes.base) * 1024);
    };
    for (uint32_t i = 0; i < n; ++i) {
      expect(plan.local[i], test.local[i], 0);
      if (!test.second.empty()) expect(plan.second[i], test.second[i], kSecondMemory);
      EXPECT_EQ(plan.hasSecond[i], !test.second.empty());
    }
    expect(plan.localTopReserve, test.local[n], 0);
    if (!test.second.empty()) expect(plan.secondTopReserve, test.second[n], kSecondMemory);
  }
}

// Whatever the board: no byte has two owners, and none lies outside of the memory.
TEST(MemoryPlan, RangesNeverMeet) {
  for (uint32_t localMB : {0, 1, 32, 64, 96, 128})
    for (uint32_t secondMB : {0u, localMB & ~1u})
      for (uint32_t revision : {0, 4})
        for (uint32_t partitions : {0, 1, 2, 3, 4})
          for (uint32_t boardCode : {0, 2}) {
            SCOPED_TRACE(testing::Message() << localMB << "+" << secondMB << " MB, revision " << revision << ", "
                                            << partitions << " partitions, board " << boardCode);
            const CMemoryPlan plan = PlannedDevice({localMB, secondMB, revision, partitions, 0, boardCode}).plan;
            std::vector<MemoryRange> ranges = {plan.localStartReserve, plan.secondStartReserve, plan.localTopReserve,
                                               plan.secondTopReserve};
            ranges.insert(ranges.end(), std::begin(plan.local), std::end(plan.local));
            ranges.insert(ranges.end(), std::begin(plan.second), std::end(plan.second));
            // Unused ranges may have any base and would only disturb the comparison of neighbours.
            std::erase_if(ranges, [](const MemoryRange& range) { return range.size == 0; });
            std::ranges::sort(ranges, {}, &MemoryRange::base);
            for (size_t i = 0; i < ranges.size(); ++i) {
              // In 64 bits, so that a range reaching past the end of the address space can't wrap
              // and look small.
              const uint64_t end = uint64_t{ranges[i].base} + ranges[i].size;
              // The base tells which memory a range is in, and so which size limits it.
              EXPECT_LE(end, ranges[i].base < kSecondMemory ? localMB * kMB : kSecondMemory + secondMB * kMB);
              if (i + 1 < ranges.size()) {
                // After sorting by base, comparing each range with the next one covers all pairs.
                EXPECT_LE(end, ranges[i + 1].base);
              }
            }
            // Commands have their reserve in the second memory before revision 4 and in local
            // memory from then on, so it exists just when that memory does.
            EXPECT_EQ(plan.CommandReserve().size != 0, revision < 4 ? secondMB != 0 : localMB != 0);
          }
}

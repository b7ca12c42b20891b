// What the engine is told to do for copies and fills, where the pixels don't show it.
#include <algorithm>

#include "driver/chip/write_list.h"
#include "tests/session/surfaces.h"

namespace {

// No set of directions has this value, as those use just two bits.
constexpr uint32_t kThroughAnother = 0xFFFFFFFF;
constexpr uint32_t kLeftward = kControlRightToLeft, kUpward = kControlBottomToTop;

// The directions of a copy within its surface, or kThroughAnother.
uint32_t DirectionsOf(const std::vector<host::RegisterWrite>& trace) {
  // The control word stays in force until the next write, so each draw is judged by the last one
  // before it.
  uint32_t control = 0, directions = 0;
  for (const host::RegisterWrite& write : trace) {
    if (write.index == kPktControl) control = write.value;
    if (write.index != kPktDraw) continue;
    // Anything but 0 in this field means that the draw's source isn't the surface it draws to.
    if (control >> kControlSourceShift & 3) return kThroughAnother;
    // A copy may take several draws. Their directions are joined, so one draw that goes another
    // way changes the result.
    directions |= control & (kLeftward | kUpward);
  }
  return directions;
}

}  // namespace

// The engine fetches ahead. Where it would read what it has just written, depends on the chip.
TEST(TransferWords, CopiesWithinASurfaceAvoidWhatTheEngineFetchesAhead) {
  // A chip, its DdFlags and the moves to try on it. Entries that aren't given are zero, and the
  // width of 0 ends the list.
  struct Board {
    uint32_t chipWord, options;
    struct { int32_t dx, dy, width; uint32_t directions; } copies[12];
  };
  // Moves down need the rows from the bottom up, or they would read rows already overwritten. Wide
  // copies need more distance: 11 rows aren't enough at width 64, but 13 are. Being apart isn't
  // enough either: 95 to the right of 64 columns leaves a gap of 31 and still goes leftward, while
  // 96 leaves 32 and needs no direction. Option 1 is stricter, and sends the move by 13 rows
  // through another surface.
  const Board boards[] = {
      {0x0001, 0,
       {{0, 1, 20, kThroughAnother}, {0, 2, 20, kUpward}, {0, -2, 20, 0}, {0, 11, 64, kThroughAnother},
        {0, 13, 64, kUpward}, {15, 3, 64, kThroughAnother}, {16, 3, 64, kUpward | kLeftward}, {-16, 1, 64, kUpward},
        {20, 0, 31, kThroughAnother}, {95, 0, 64, kLeftward}, {96, 0, 64, 0}, {0, 40, 64, 0}}},
      {0x0001, 1, {{16, 3, 64, kThroughAnother}, {0, 13, 64, kThroughAnother}, {16, 4, 64, kUpward | kLeftward}}},
      {0x0005, 0, {{20, 1, 64, kThroughAnother}, {20, 3, 64, kUpward | kLeftward}}},
      {0x0401, 0,
       {{0, 1, 20, kThroughAnother}, {0, 10, 64, kThroughAnother}, {8, 1, 64, kUpward | kLeftward},
        {23, 0, 64, kLeftward}, {24, 0, 64, kThroughAnother}, {-15, -1, 64, 0}, {-16, -1, 64, kThroughAnother}}},
      {0x0405, 0, {{8, 1, 64, kThroughAnother}}},
  };
  for (const Board& test : boards) {
    SurfaceSession board(host::PlainProfile(1, test.chipWord), {{"DirectX.DdFlags", test.options}});
    const auto surface = board.Create(Format::A8R8G8B8, 320, 160);
    for (const auto& copy : test.copies) {
      if (!copy.width) break;
      SCOPED_TRACE(testing::Message() << "chip " << test.chipWord << ", options " << test.options << ": " << copy.dx
                                      << ", " << copy.dy << ", width " << copy.width);
      SurfaceCopyRequest request;
      // All copies are 40 rows high, so a move by 40 rows no longer overlaps. The start at 64, 50
      // leaves room on all sides for the distances above.
      request.source = {64, 50, 64 + copy.width, 90};
      request.destination = {64 + copy.dx, 50 + copy.dy, 64 + copy.dx + copy.width, 90 + copy.dy};
      // The board works off what is left from before, so that the trace holds this copy alone. It
      // runs again before the trace is taken, as the copy may still be waiting.
      board.session.board.Run();
      board.session.board.StartTrace();
      EXPECT_TRUE(SurfaceCopy(surface.get(), surface.get(), &request));
      board.session.board.Run();
      EXPECT_EQ(DirectionsOf(board.session.board.TakeTrace()), copy.directions);
    }
  }
}

// Large copies within a surface slow the engine's clock down, and only they.
TEST(TransferWords, LargeCopiesGiveTheClockBack) {
  SurfaceSession board(host::PlainProfile());
  const auto surface = board.Create(Format::A8R8G8B8, 640, 480);
  SurfaceCopyRequest request;
  // Moves 640 x 440 pixels down by 40 rows, so source and destination overlap in all but 40 rows.
  request.source = {0, 0, 640, 440};
  request.destination = {0, 40, 640, 480};
  board.session.board.Run();
  board.session.board.StartTrace();
  EXPECT_TRUE(SurfaceCopy(surface.get(), surface.get(), &request));
  board.session.board.Run();
  std::vector<uint32_t> ratios;
  for (const host::RegisterWrite& write : board.session.board.TakeTrace())
    if (write.index == kPktClockRatio) ratios.push_back(write.value);
  constexpr uint32_t kSlow = 0x3FFF9084;
  // This must end the test if nothing was found, as back() below needs at least one value.
  ASSERT_NE(std::find(ratios.begin(), ratios.end(), kSlow), ratios.end());
  // The order of the writes is kept, so the last one tells at which ratio the clock is left.
  EXPECT_NE(ratios.back(), kSlow);
}

// The miniport repeats such a transfer, with other surfaces in the registers that the list names.
TEST(TransferWords, RecordedTransfersAreThoseThatTheEngineGot) {
  SurfaceSession board(host::PlainProfile());
  CSurfaceRequest request = board.Request(Format::A8R8G8B8, 64, 64, kSurfaceLocal | kSurfaceMipmapped);
  // 64, 32, 16, 8, 4, 2 and 1: the full chain. Level 3, used below, is 8 x 8.
  request.levels = 7;
  const std::unique_ptr<CMipCubeTexture> texture(SurfaceCreateTexture(board.pdev, &request));
  ASSERT_NE(texture, nullptr);
  // Small levels share their memory: the second of them doesn't begin at its corner.
  CSurface* small = GetChainSurface(texture.get(), 3, 0);
  const auto source = board.Create(Format::A8R8G8B8, 64, 64);
  RegWriteListSet lists;
  RegListSetInit(&lists);

  SurfaceCopyRequest copy;
  copy.flags = SurfaceCopyRequest::RecordList | SurfaceCopyRequest::ColourKey;
  copy.colourKey = 0x123456;
  // 5 x 3 pixels, like the destination, which fits into the level without touching its corner.
  copy.source = {33, 7, 38, 10};
  copy.destination = {1, 2, 6, 5};
  copy.lists = &lists;
  SurfaceFillRequest fill;
  fill.flags = SurfaceFillRequest::RecordList;
  fill.rectangle = {1, 2, 6, 5};
  fill.value = 0x89ABCDEF;
  fill.lists = &lists;
  // Finds the first write to a register in a list. All bits set means that the list has none.
  auto valueOf = [](const RegWriteList& list, uint32_t offset) {
    for (uint32_t i = 0; i < list.count; ++i)
      if (list.buffer[i].offset == offset) return list.buffer[i].value;
    return 0xFFFFFFFF;
  };
  // Compares a list with the registers as the engine has them now, so it must be called before the
  // next transfer changes them. Offsets are in bytes and registers are counted in words:
  // kMmioPackets + 8 is register 2.
  auto expectRecorded = [&](const RegWriteList& list, uint32_t count) {
    EXPECT_EQ(list.state, 1u);
    EXPECT_EQ(list.count, count);
    board.session.board.Run();
    for (uint32_t i = 0; i < list.count; ++i) {
      const auto [offset, value] = list.buffer[i];
      EXPECT_EQ(value, board.session.board.PacketRegister((offset - kMmioPackets) / 4)) << std::hex << offset;
    }
    // The second patch register is where the target's placement goes, for copies and fills alike.
    // It is looked up by the offset that the list itself names.
    EXPECT_EQ(valueOf(list, list.patchRegister2), small->layouts[kUsageEngine2d].placement);
  };

  EXPECT_TRUE(SurfaceCopy(small, source.get(), &copy));
  // The set hands out its lists in order: the copy gets the first, the fill the second. Only the
  // copy has a source, so only its first patch register is checked.
  expectRecorded(lists.lists[0], 11);
  EXPECT_EQ(valueOf(lists.lists[0], lists.lists[0].patchRegister1), source->layouts[kUsageEngine2d].placement);
  EXPECT_TRUE(SurfaceFill(small, &fill));
  expectRecorded(lists.lists[1], 7);

  // The pixels are copied, but nobody could repeat it.
  lists.used = 5;
  EXPECT_FALSE(SurfaceCopy(small, source.get(), &copy));
  EXPECT_FALSE(SurfaceFill(small, &fill));
  RegListReleaseAll(&lists, board.pdev);
}

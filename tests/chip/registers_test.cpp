/*
 * Tests what register writes leave behind in the miniport's shared data, the depth limits of
 * volume textures, and how packet streams run. The Stream tests write words into pages of their
 * own, point the ring registers at them and compare the trace of the quiet registers with what the
 * packets should write. They run twice, once with the board as the reader and once with the
 * driver, and both have to give the same.
 */
#include "driver/chip/registers.h"

#include "driver/core/board_memory.h"
#include "driver/core/buffer_registry.h"
#include "tests/ring/ring.h"

TEST(Registers, ControlModesAreRemembered) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  CAdapter* adapter = session.Pdev()->adapter;
  CDevLockGuard lock(adapter);
  const MiniportShared& shared = session.miniport.Shared();
  RegWrite(adapter, PacketRegister(kPktControl), 0x20A);
  // These three modes reach the board, but the shared record keeps 0x20A, the mode set before
  // them. Direct access below sets 0x707 itself and has to leave the record alone in the same way.
  for (uint32_t transient : {0x307u, 0x707u, 0x306u}) {
    RegWrite(adapter, PacketRegister(kPktControl), transient);
    EXPECT_EQ(session.board.PacketRegister(kPktControl), transient);
    EXPECT_EQ(shared.controlMode, 0x20Au);
  }
  DirectAccessEnter(session.Pdev()->commandRing);
  EXPECT_EQ(session.board.PacketRegister(kPktControl), 0x707u);
  EXPECT_EQ(shared.controlMode, 0x20Au);
  DirectAccessLeave(session.Pdev()->commandRing);
  RegWrite(adapter, kMmio8FC, 5);
  EXPECT_EQ(shared.register8FC, 5u);

  // A look at the engine after every 17th write to packet registers.
  EngineDrainWait(adapter);
  // The count starts at 0 after the wait. The 16 packet writes bring it to 16, the write to
  // kMmioBC0 adds nothing, and the 17th packet write makes it 0 again.
  for (uint32_t i = 1; i <= 16; ++i) RegWrite(adapter, PacketRegister(kQuiet), i);
  RegWrite(adapter, kMmioBC0, 0);
  EXPECT_EQ(shared.registerWrites, 16u);
  RegWrite(adapter, PacketRegister(kQuiet), 17);
  EXPECT_EQ(shared.registerWrites, 0u);
}

TEST(Registers, SlicesOfVolumeTextures) {
  struct Case { uint32_t width, height, bordered, extended, slices; };
  // The border counts towards the size: 255 x 255 with one gets 64 slices, while 256 x 256 without
  // gets 256.
  for (auto [width, height, bordered, extended, slices] :
       {Case{512, 256, 0, 1, 128}, {256, 512, 0, 0, 64}, {512, 512, 0, 1, 64}, {255, 255, 1, 0, 64},
        {256, 256, 0, 0, 256}, {513, 1, 0, 1, 16}, {2048, 2048, 0, 0, 4}, {2047, 1, 1, 0, 0}, {2049, 1, 0, 0, 0}}) {
    EXPECT_EQ(VolumeDepthLimit(width, height, bordered, extended), slices) << width << " x " << height;
  }
}

namespace {

// Streams written by hand, run by the board, or in register mode by the driver: both have to see the same in them.
class Stream : public testing::TestWithParam<uint32_t> {
 protected:
  // Set here, before SetUp() loads the driver.
  Stream() { session.miniport.SetOption("System.BmDebugFlags", GetParam()); }

  void SetUp() override {
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0));
    adapter = session.Pdev()->adapter;
    lock.emplace(adapter);
    void* memory;
    ASSERT_TRUE(AllocSysPages(adapter, 2, &memory, &device));
    words = static_cast<uint32_t*>(memory);
  }
  void TearDown() override {
    if (!words) return;
    // The ring registers still point into these pages, so the driver's ring has to be back before
    // they are freed.
    DmaProgramRing(session.Pdev()->commandRing);
    EXPECT_TRUE(FreeSysPages(adapter, words));
    lock.reset();
  }

  // Executes the first words up to `end`; the result is what the quiet registers got.
  std::vector<host::RegisterWrite> Run(uint32_t end) {
    // Both registers take bytes, so an end of 6 words is device + 24. The position comes first, as
    // the write to the end starts the run; the trace begins just before that, to hold this stream
    // alone.
    RegWrite(adapter, kMmioRingPosition, device);
    session.board.StartTrace();
    RegWrite(adapter, kMmioRingEnd, (device + 4 * end) | kMemoryBus);
    EngineDrainWait(adapter);
    return QuietWrites(session.board.TakeTrace());
  }

  Session session;
  CAdapter* adapter = nullptr;
  std::optional<CDevLockGuard> lock;
  uint32_t* words = nullptr;
  uint32_t device = 0;
};

constexpr uint8_t Q = kQuiet;

}  // namespace

INSTANTIATE_TEST_SUITE_P(, Stream, testing::Values(0, 4), [](const auto& info) {
  return info.param ? "ByTheDriver" : "ByTheBoard";
});

TEST_P(Stream, RunsEveryKindOfPacket) {
  // Streams start at word 0, the jump at the end goes to word 512, and ranges begin at 1024, so
  // that they don't overwrite each other.
  const uint32_t range = 1024, far = 512;  // words
  const uint32_t rangeAddress = device + 4 * range;
  const MiniportShared& shared = session.miniport.Shared();
  struct Case {
    const char* what;
    std::vector<uint32_t> ring;
    std::vector<uint32_t> range;
    std::vector<host::RegisterWrite> expected;
  };
  // The last case, traced: 1 opens a frame of two words, a header for three registers and its
  // first value. 3 << 24 | 5 passes over six words, and 3 << 24 | 1 << 26 | 4 over five 16-bit
  // indices, 10 bytes that fill three words. The next 1 opens a frame with 2 and 3, the packet's
  // other values. That makes 3 + 7 + 4 + 3 = 17 words, the 68 bytes of the range.
  const Case cases[] = {
      {"an empty header, and indexes behind the end of a header",
       {0x21212121, PacketHeader(Q, Q + 1, kPktPad, Q), 1, 2, PacketHeader(Q), 3},
       {},
       {{Q, 1}, {Q + 1, 2}, {Q, 3}}},
      {"a word that is ignored", {PacketHeader(kPktIgnore, Q), Q, 4}, {}, {{Q, 4}}},
      {"a repeated header",
       {PacketHeader(kPktRepeatHeader, kPktRepeat, Q), PacketHeader(Q, Q + 1), 2, 1, 2, 3, 4, PacketHeader(Q + 2), 5},
       {},
       {{Q, 1}, {Q + 1, 2}, {Q, 3}, {Q + 1, 4}, {Q + 2, 5}}},
      {"a range of bare packets; the rest of its header comes after it",
       {PacketHeader(kPktRangeStart, kPktRangeEnd, Q, Q), rangeAddress, (rangeAddress + 8) | kMemoryBus, 6, 7},
       {PacketHeader(Q + 1), 5},
       {{Q + 1, 5}, {Q, 6}, {Q, 7}}},
      {"an empty range",
       {PacketHeader(kPktRangeStart, kPktRangeEnd, Q), rangeAddress | kRangeFramed, rangeAddress | kMemoryBus, 8},
       {},
       {{Q, 8}}},
      {"frames: a packet in two of them, and between them six words and five 16-bit indices of the 3D engine",
       {PacketHeader(kPktRangeStart, kPktRangeEnd, Q),  //
        rangeAddress | kRangeFramed, (rangeAddress + 68) | kMemoryBus, 9},
       {1, PacketHeader(Q, Q + 1, Q + 2), 1,                                                          //
        3 << 24 | 5, PacketHeader(Q), PacketHeader(Q), PacketHeader(Q), PacketHeader(Q), 0, 0,        //
        3 << 24 | 1 << 26 | 4, PacketHeader(Q), 0, 0,                                                 //
        1, 2, 3},
       {{Q, 1}, {Q + 1, 2}, {Q + 2, 3}, {Q, 9}}},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.what);
    std::copy(test.ring.begin(), test.ring.end(), words);
    std::copy(test.range.begin(), test.range.end(), words + range);
    EXPECT_EQ(Run(test.ring.size()), test.expected);
  }

  // The end of a chunk: a serial is stored, then the ring goes on elsewhere.
  const uint32_t link[] = {PacketHeader(kPktRetireValue, kPktRetireAddress, kPktJump), 77, shared.retireWordAddress,
                           device + 4 * far};
  std::copy(std::begin(link), std::end(link), words);
  words[far] = PacketHeader(Q);
  words[far + 1] = 10;
  // The jump leaves out words 4 to 511, where older cases may have left packets, so a single write
  // of 10 is all that may show.
  EXPECT_EQ(Run(far + 2), (std::vector<host::RegisterWrite>{{Q, 10}}));
  EXPECT_EQ(shared.status.retired, 77u);
  EXPECT_EQ(RegRead(adapter, kMmioRingPosition), device + 4 * (far + 2));
  EXPECT_EQ(RegRead(adapter, kMmioRingEnd), (device + 4 * (far + 2)) | kMemoryBus);
}

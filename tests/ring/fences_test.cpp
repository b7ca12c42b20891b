/*
 * Drives the driver's command ring against a simulated board and compares what the engine wrote to
 * its registers with what PacketStream put in. The Ring tests repeat this for each board in
 * kRingCases, the Gate tests let a second thread run the board, and FenceRequests looks at the
 * records, serials and limits of queued requests. A test holds the device lock while it uses the
 * ring, waits in EngineDrainWait and only then takes the trace. Serials and queue counts live in
 * MiniportShared, which the tests read through a reference and so see change.
 */
#include "driver/ring/fences.h"

#include <atomic>
#include <thread>

#include "tests/random.h"
#include "tests/ring/ring.h"

namespace {

// A board on which the ring works in a way of its own.
struct RingCase {
  const char* name;
  uint32_t capabilities;
  // The chunk count and the memory kind are expectations too: SetUp stops the test if the driver
  // chose others.
  uint32_t chunks;
  uint32_t memory;
  uint32_t chipWord = 0x0001;
  std::map<std::string, uint32_t> options = {};
  bool atOnce = false;
  uint32_t processors = 1;
  uint32_t indirectChunks = 0;  // 0: as many as the ring
  bool hasEnginePages = false;
};

void PrintTo(const RingCase& test, std::ostream* out) { *out << test.name; }

constexpr uint32_t kBus = kCapManyChunks | kCapBusPages;  // two chunks
constexpr uint32_t kLocal = kCapLocalRings | kCapLocalRingsOnly;

// The entries are positional, so a new field belongs at the end of RingCase with a default, or the
// values here shift.
const RingCase kRingCases[] = {
    {"BusPages8", kBus | kCapManyChunks2 | kCapNoPadding, 8, kMemoryBus},
    {"BusPages8AtOnce", kBus | kCapManyChunks2 | kCapNoPadding, 8, kMemoryBus, 0x0001, {}, true},
    {"BusPages2", kBus | kCapNoPadding, 2, kMemoryBus},
    {"BusPages2Padded", kBus, 2, kMemoryBus},
    {"BusPages8PaddedApart", kBus | kCapManyChunks2 | kCapWidePadding, 8, kMemoryBus, 0x0001,
     {{"System.ForceNonLocalTempBit", 1}}},
    {"BusPages8TwoProcessors", kBus | kCapManyChunks2 | kCapNoPadding, 8, kMemoryBus, 0x0001, {}, false, 2},
    {"BusPages2Marked", kBus | kCapNoPadding, 2, kMemoryBus, 0x0001, {{"OGL.FastContextSwitching", 1}}},
    {"BusPages8FencedAndDrained", kBus | kCapManyChunks2, 8, kMemoryBus, 0x0001, {{"System.BmDebugFlags", 3}}},
    {"BusPages8ByTheDriver", kBus | kCapManyChunks2, 8, kMemoryBus, 0x0001, {{"System.BmDebugFlags", 4}}},
    {"BusPages2ByTheDriverTwoProcessors", kBus, 2, kMemoryBus, 0x0001, {{"System.BmDebugFlags", 4}}, false, 2},
    {"BusPages1", kBus | kCapNoPadding, 1, kMemoryBus, 0x0001, {}, false, 1, 2},
    {"BusPages1MarkedAndPadded", kBus, 1, kMemoryBus, 0x0001, {{"OGL.FastContextSwitching", 1}}, false, 1, 2},
    {"BusPages2Indirect1", kBus | kCapNoPadding, 2, kMemoryBus, 0x0001, {}, false, 1, 1},
    {"BusPages8Indirect1", kBus | kCapManyChunks2 | kCapNoPadding, 8, kMemoryBus, 0x0001, {}, false, 1, 1},
    {"BusPages1Fenced", kBus | kCapNoPadding, 1, kMemoryBus, 0x0001, {{"System.BmDebugFlags", 2}}, false, 1, 2},
    {"LocalMemory2", 0, 2, kMemoryVideo, 0x0401},
    {"LocalMemory2ByTheDriver", 0, 2, kMemoryVideo, 0x0401, {{"System.BmDebugFlags", 4}}},
    {"LocalMemory2AtOnce", kCapReadBackBeforeKick | kCapPciPostingFlush, 2, kMemoryVideo, 0x0401, {}, true},
    {"LocalMemory8", kLocal, 8, kMemoryVideo},
    {"LocalMemory8LateChip", kLocal, 8, kMemoryVideo, 0x2001},
    {"BusPages8EnginePages", kBus | kCapManyChunks2, 8, kMemoryBus, 0x2001, {}, false, 1, 0, true},
};

host::BoardProfile ProfileOf(const RingCase& test) {
  host::BoardProfile profile = host::PlainProfile(2);
  profile.board.chipWord = test.chipWord;
  profile.board.atOnce = test.atOnce;
  profile.miniport.capabilities = test.capabilities;
  profile.miniport.hasEnginePages = test.hasEnginePages;
  if (test.indirectChunks == 1) profile.board.secondBytes = 0;  // where it would find more
  // Both kinds of serial start anew on the way.
  profile.miniport.fenceSerial = 0xFFFFFF00;
  // Neither counter uses zero. Fence serials go up by eight, so 0xFFFFFF00 reaches 0xFFFFFFF8
  // after 31 steps and 8 with the next; the retire serial goes from 0xFFFFFFFE to 0xFFFFFFFF and
  // then to 1.
  profile.miniport.retireSerial = 0xFFFFFFFE;
  return profile;
}

class Ring : public testing::TestWithParam<RingCase> {
 protected:
  // The profile has to be complete when the session is constructed, while the processor count and
  // the options only have to be there before Load in SetUp.
  Ring() : session(ProfileOf(GetParam())) {
    host::machine.processors = GetParam().processors;
    for (const auto& [key, value] : GetParam().options) session.miniport.SetOption(key, value);
  }
  // The machine is global, so a case with two processors would otherwise pass them on to the next
  // test.
  ~Ring() override { host::machine = {}; }

  void SetUp() override {
    host::RefuseAllocation(1);  // without its pools the driver asks for the smallest object, and has to give it back
    ASSERT_TRUE(session.Load());
    const uint32_t chunks = GetParam().chunks;
    const uint32_t indirectChunks = GetParam().indirectChunks ? GetParam().indirectChunks : chunks;
    // The refusal counts page requests from here on, so it stands between Load and EnableHead.
    // Refusing the second leaves the ring with one chunk. With a single indirect chunk the ring's
    // own requests come first: for 2 chunks they are 1 and 2, the indirect buffer gets the third,
    // and the fourth is refused.
    if (chunks == 1) session.miniport.RefuseRequest(2, kRequestAllocSysPages);
    else if (indirectChunks == 1) session.miniport.RefuseRequest(chunks + 2, kRequestAllocSysPages);
    ASSERT_TRUE(session.EnableHead(0));
    pdev = session.Pdev();
    ring = pdev->commandRing;
    // A board that ended up with another layout would pass the tests without covering its case, so
    // the layout is checked before any of them runs.
    ASSERT_EQ(ring->chunksBuilt, chunks);
    ASSERT_EQ(pdev->indirectBuffer->chunksBuilt, indirectChunks);
    ASSERT_EQ(ring->current->placementKind, GetParam().memory);
  }
  void TearDown() override {
    // The lock guards in the test bodies are gone by now, so the driver is not unloaded under a
    // held lock.
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }

  Session session;
  // Both pointers belong to the driver and are valid from the end of SetUp until Unload.
  CPdev* pdev = nullptr;
  CPrimaryDmaBuffer* ring = nullptr;
};

INSTANTIATE_TEST_SUITE_P(, Ring, testing::ValuesIn(kRingCases),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace

// A serial above the last issued one can only come from before the wrap. With target 0xFFFFFFF0
// and 8 both completed and issued, the target is from before it and has passed. With target 8,
// completed 0xFFFFFFF8 and issued 8, the engine is still before the wrap, so the target has not
// passed although its number is smaller.
TEST(Serials, PassedTestGoesAroundTheEnd) {
  struct Case { uint32_t target, completed, issued; bool passed; };
  for (auto [target, completed, issued, passed] :
       {Case{8, 12, 16, true}, {8, 4, 16, false}, {8, 8, 8, true}, {0xFFFFFFF0, 0xFFFFFFF8, 8, true},
        {0xFFFFFFF0, 8, 8, true}, {0xFFFFFFF0, 0xFFFFFFE8, 8, false}, {8, 0xFFFFFFF8, 8, false}}) {
    EXPECT_EQ(SerialPassed(target, completed, issued), passed) << target << ' ' << completed << ' ' << issued;
  }
  MiniportShared shared = {};
  shared.fenceSerial = 0xFFFFFFF8;
  shared.retireSerial = 0xFFFFFFFF;
  // Adding the step would give zero for both counters, and both have to skip it.
  EXPECT_EQ(NextFenceSerial(&shared), 8u);
  EXPECT_EQ(NextRetireSerial(&shared), 1u);
}

// Every word arrives once and in order, whatever happens between: full chunks, kicks, fences, requests, ranges.
TEST_P(Ring, KeepsTheOrderOfALongStream) {
  CDevLockGuard lock(pdev);
  PacketStream writer(ring);
  std::mt19937 random(1 + Given("SEED"));
  const MiniportShared& shared = session.miniport.Shared();
  // This is a copy, unlike the reference above, so the end of the test can tell how far the serial
  // has moved.
  const uint32_t firstRetire = shared.retireSerial;
  session.board.StartTrace();
  for (uint32_t i = 0; i < 100000; ++i) {
    writer.Write();
    // Of 1000 values, 10 skip, 50 kick, 10 kick with a mark, 3 wait for a fence, 3 queue a request
    // and 14 send a frame; the other 910 only write. The three fence values differ in their low
    // bits: 70 restores with the flag 2, 71 doesn't restore and has the flag, 72 restores without
    // it.
    const uint32_t chance = random() % 1000;
    if (chance < 10) writer.Skip(1 + random() % 1500);
    else if (chance < 60) ring->Kick();
    else if (chance < 70) ring->MarkedKick();
    else if (chance < 73) FenceEmitWait(pdev, chance & 1 ? kNoRestore : 0x2010CC, chance & 2);
    else if (chance < 76) QueueMirrorRequest(pdev->adapter->fenceRequests, ring, {i});
    else if (chance < 90) {
      // The frame takes its serial here and is flushed at once, so no later serial can get to the
      // engine before it.
      writer.WriteFrame(pdev->indirectBuffer, random() % 1500);
      DmaFlush(pdev->indirectBuffer);
    }
    if (chance >= 70 && chance < 73) {
      // Equality can be asked for, not just a passed fence, because no serial was issued since the
      // wait returned.
      ASSERT_EQ(CompletedFence(&shared), shared.fenceSerial);
      // Only padding is left.
      ASSERT_LT(session.board.Progress().ringEnd - session.board.Progress().ringPosition, 128u);
    }
  }
  // The last packets may still lie in the ring without having been handed over. Without this kick
  // and the wait the trace would lack its tail.
  ring->Kick();
  EngineDrainWait(pdev->adapter);
  ExpectSame(QuietWrites(session.board.TakeTrace()), writer.expected);
  EXPECT_EQ(shared.pendingNotifications, 0u);
  EXPECT_EQ(shared.fenceRequests.count, 0u);
  EXPECT_EQ(shared.gateWord, 0u);
  // The serial started near the top of its range, so a value in the lower half shows that the run
  // has gone through the wrap.
  EXPECT_LT(shared.fenceSerial, 0x80000000u);
  // The unsigned difference holds across the wrap: from 0xFFFFFFFE to 3 it is 5.
  EXPECT_GE(shared.retireSerial - firstRetire, 5u);
}

// However many kicks come before the next word, the room behind the limit is enough for them.
TEST_P(Ring, KicksAtTheEndOfAChunkStayInIt) {
  CDevLockGuard lock(pdev);
  PacketStream writer(ring);
  session.board.StartTrace();
  // Three rounds bring a ring of two chunks back to the one it began with.
  for (uint32_t chunk = 0; chunk < 3; ++chunk) {
    writer.Write();
    // Fills exactly up to the limit, so whatever the kicks below add has to go into the room
    // behind it.
    writer.Skip(ring->limit - ring->write);
    const CCmdBufferChunk* full = ring->current;
    for (uint32_t i = 0; i < 40; ++i) ring->Kick();
    // A kick must not move on to another chunk by itself; that is left to the next words that need
    // room.
    ASSERT_EQ(ring->current, full);
    ASSERT_LE(reinterpret_cast<uint8_t*>(ring->write + 4), full->cpuBase + full->size);  // the link comes there
    // A frame and a packet follow the full chunk, so the stream also has to keep its order where
    // the ring moves on.
    writer.WriteFrame(pdev->indirectBuffer, 0);
    DmaFlush(pdev->indirectBuffer);
    writer.Write();
  }
  ring->Kick();
  EngineDrainWait(pdev->adapter);
  ExpectSame(QuietWrites(session.board.TakeTrace()), writer.expected);
}

// A frame has its serial before it is handed over. Whoever fences the ring meanwhile hands it over first, or the engine
// would fall back behind the fence.
TEST_P(Ring, SerialsReachTheEngineInTheirOrder) {
  CDevLockGuard lock(pdev);
  const MiniportShared& shared = session.miniport.Shared();
  PacketStream writer(ring);
  // Each round leaves a frame unflushed and then fences the ring by another of the three calls.
  for (uint32_t way = 0; way < 3; ++way) {
    writer.WriteFrame(pdev->indirectBuffer, 0);
    if (way == 0) FenceEmitWait(pdev, kNoRestore, 0);
    if (way == 1) EmitUseFence(ring);
    if (way == 2) QueueMirrorRequest(pdev->adapter->fenceRequests, ring, {0});
    // This serial is newer than the frame's. If the frame had 16 and the fence 24, a frame handed
    // over only by the flush below would leave the engine at 16, and the fence would no longer
    // count as passed.
    const uint32_t fence = shared.fenceSerial;
    DmaFlush(pdev->indirectBuffer);
    EngineDrainWait(pdev->adapter);
    EXPECT_TRUE(FencePassed(&shared, fence)) << way;
  }
}

namespace {

constexpr uint32_t kPlain = kBus | kCapManyChunks2 | kCapNoPadding;
// A class of its own keeps these tests away from the boards of Ring and gives them their own, each
// with two processors. SetUp and TearDown are inherited.
class Gate : public Ring {};
INSTANTIATE_TEST_SUITE_P(, Gate,
                         testing::Values(RingCase{"Late", kPlain, 8, kMemoryBus, 0x0001, {}, false, 2},
                                         RingCase{"AtOnce", kPlain, 8, kMemoryBus, 0x0001, {}, true, 2},
                                         RingCase{"LocalMemory", 0, 2, kMemoryVideo, 0x0401, {}, false, 2}),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace

// Another processor lets the board run, and so gets its interrupts, while the driver kicks.
TEST_P(Gate, IsSharedWithTheInterrupt) {
  CDevLockGuard lock(pdev);
  CFenceRequestOwner* requests = pdev->adapter->fenceRequests;
  PacketStream writer(ring);
  session.board.StartTrace();
  // Written by this thread and read by the other, hence atomic.
  std::atomic<bool> stop = false;
  // No ASSERT may stand between here and the join: it would return with the thread still joinable,
  // and the destructor of std::thread then ends the whole process.
  std::thread other([&] {
    while (!stop) session.board.Run();
  });
  // Only accepted requests count. A refused one means that the records are in use, so the loop
  // yields to let the board catch up and then goes on with new packets, which are expected in the
  // trace all the same.
  for (uint32_t taken = 0; taken < 1000;) {
    writer.Write();
    ring->Kick();
    writer.Write();
    if (QueueFlipRequest(requests, ring, {0, 1, 0})) ++taken;
    else std::this_thread::yield();
  }
  // The order matters: the other thread keeps the board running during the wait, and it is joined
  // before the trace is taken, so that nobody adds to it meanwhile.
  EngineDrainWait(pdev->adapter);
  stop = true;
  other.join();
  ExpectSame(QuietWrites(session.board.TakeTrace()), writer.expected);
  EXPECT_EQ(session.miniport.Shared().pendingNotifications, 0u);
  EXPECT_EQ(session.miniport.Shared().fenceRequests.count, 0u);
  EXPECT_EQ(session.miniport.Shared().gateWord, 0u);
}

namespace {

class FenceRequests : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0));
    // The device exists only after EnableHead, so the lock is made here and held to the end of the
    // test.
    lock.emplace(session.Pdev());
    // The tests count pending notifications exactly, so nothing from the start of the device may
    // still be outstanding.
    EngineDrainWait(session.Pdev()->adapter);
  }

  // Records of a kind that wait for the engine.
  template <class Records>
  static uint32_t Waiting(const Records& records) {
    uint32_t waiting = 0;
    for (const auto& record : records) waiting += !(record.flags & kFenceRequestFree);
    return waiting;
  }

  Session session;
  // Declared after the session and therefore destroyed before it, which releases the lock while
  // the device still exists.
  std::optional<CDevLockGuard> lock;
};

}  // namespace

// The board runs late: what it has not fetched yet is not carried out, and later kicks wait for the first notification.
TEST_F(FenceRequests, WaitForTheirFence) {
  CPrimaryDmaBuffer* ring = session.Pdev()->commandRing;
  CFenceRequestOwner* owner = session.Pdev()->adapter->fenceRequests;
  const MiniportShared& shared = session.miniport.Shared();
  PacketStream writer(ring);
  session.board.StartTrace();

  // Takes all 32 flip records, in the order of their index. The two last arguments become the two
  // low option bits, so i = 7 gives 1 and 2 and is stored as 3.
  for (uint32_t i = 0; i < 32; ++i) {
    writer.Write();
    ASSERT_TRUE(QueueFlipRequestEx(owner, ring, {1, 2, i & 1, i & 2}));
    const FlipRequest& record = shared.flipRequests[i];
    EXPECT_EQ(record.serial, shared.fenceSerial);
    writer.expected.push_back({kPktFenceTag, record.serial | kTagWriteBack});  // right behind its drawing
    EXPECT_EQ(record.options, i & 3);
    EXPECT_EQ(record.target, 1u);
    EXPECT_EQ(record.mask, 2u);
  }
  const uint32_t sent = session.board.Progress().ringEnd;
  // The 33rd finds no free record. Mirror requests have four records of their own and are still
  // accepted.
  EXPECT_FALSE(QueueFlipRequest(owner, ring, {1, 2, 0}));
  for (uint32_t i = 0; i < 4; ++i) {
    EXPECT_TRUE(QueueMirrorRequest(owner, ring, {0x1000 * i}));
    writer.expected.push_back({kPktFenceTag, shared.fenceSerial | kTagWriteBack});
  }
  EXPECT_FALSE(QueueMirrorRequest(owner, ring, {0}));
  writer.Write();
  ring->Kick();

  EXPECT_EQ(Waiting(shared.flipRequests), 32u);
  EXPECT_EQ(Waiting(shared.mirrorRequests), 4u);
  EXPECT_EQ(shared.pendingNotifications, 36u);
  // The board still has the old end, while the shared one has moved on with the kicks held back.
  // The two low bits of the shared end are no part of the position and are masked off.
  EXPECT_EQ(session.board.Progress().ringEnd, sent);
  EXPECT_NE(shared.ringEnd & ~3u, sent);

  EngineDrainWait(session.Pdev()->adapter);
  EXPECT_EQ(Waiting(shared.flipRequests) + Waiting(shared.mirrorRequests), 0u);
  EXPECT_EQ(session.board.Progress().ringPosition, shared.ringEnd & ~3u);
  std::vector<host::RegisterWrite> seen = session.board.TakeTrace();
  // Fence tags with the write-back bit stay in besides the quiet registers, because this test also
  // checks where each fence lies between the packets.
  std::erase_if(seen, [](const host::RegisterWrite& write) {
    const bool isFence = write.index == kPktFenceTag && (write.value & kTagWriteBack);
    return !isFence && QuietWrites({write}).empty();
  });
  ExpectSame(seen, writer.expected);

  // With nothing outstanding a kick is one store again, from the second one on.
  ring->Kick();
  // The kick before this line finds the queue empty and clears the flags. The counts are taken
  // after it, so that the next kick alone has to make do with one access, no request and no
  // allocation.
  EXPECT_EQ(ring->kickFlags, 0u);
  const uint64_t accesses = session.board.Progress().accesses;
  session.miniport.ForgetRequests();
  host::RefuseAllocation(0);
  writer.Write();
  ring->Kick();
  EXPECT_EQ(session.board.Progress().accesses, accesses + 1);
  EXPECT_EQ(session.miniport.Requests(), 0u);
  EXPECT_EQ(host::AllocationsAsked(), 0u);
}

TEST_F(FenceRequests, AreRefusedWhenTheQueueIsFull) {
  CPrimaryDmaBuffer* ring = session.Pdev()->commandRing;
  CFenceRequestOwner* owner = session.Pdev()->adapter->fenceRequests;
  const MiniportShared& shared = session.miniport.Shared();
  // These records belong to the test, so the queue gets its 64 entries while the driver's flip
  // records stay free. The queue keeps pointers to them: the vector must not grow, and has to
  // outlive the drain below.
  std::vector<FlipRequest> records(64, FlipRequest{});
  for (FlipRequest& record : records) ASSERT_TRUE(EmitFenceNotify(owner, &record, ring));
  // A refused request has to leave no trace: its record is free again and no fence was written
  // into the ring.
  const uint32_t* write = ring->write;
  EXPECT_FALSE(QueueFlipRequest(owner, ring, {1, 2, 0}));
  EXPECT_EQ(Waiting(shared.flipRequests), 0u);
  EXPECT_EQ(ring->write, write);

  ring->Kick();
  EXPECT_EQ(shared.pendingNotifications, 64u);
  EngineDrainWait(session.Pdev()->adapter);
  EXPECT_EQ(Waiting(records), 0u);
  EXPECT_TRUE(QueueFlipRequest(owner, ring, {1, 2, 0}));
  EngineDrainWait(session.Pdev()->adapter);
}

// A serial below the one before it waits until nobody can mix the two up.
TEST_F(FenceRequests, WaitForAnEmptyQueueWhenSerialsStartAnew) {
  CPrimaryDmaBuffer* ring = session.Pdev()->commandRing;
  CFenceRequestOwner* owner = session.Pdev()->adapter->fenceRequests;
  MiniportShared& shared = session.miniport.Shared();
  // Both are set together, so that the engine appears to have completed all that was issued. The
  // first request then gets 0xFFFFFFF8 and the second 8, and the count stays at 1 because the
  // second waited for the first to leave.
  shared.fenceSerial = 0xFFFFFFF0;
  shared.status.fenceTag = 0xFFFFFFF0;
  ASSERT_TRUE(QueueFlipRequest(owner, ring, {1, 2, 0}));
  EXPECT_EQ(shared.fenceRequests.count, 1u);
  ASSERT_TRUE(QueueFlipRequest(owner, ring, {1, 2, 0}));
  EXPECT_EQ(shared.fenceSerial, 8u);
  EXPECT_EQ(shared.fenceRequests.count, 1u);
  EngineDrainWait(session.Pdev()->adapter);
  EXPECT_EQ(Waiting(shared.flipRequests), 0u);
}

// A second device starts the ring anew; what the first one has written before is not lost.
TEST_F(FenceRequests, SurviveAnotherDevice) {
  CPrimaryDmaBuffer* ring = session.Pdev()->commandRing;
  CFenceRequestOwner* owner = session.Pdev()->adapter->fenceRequests;
  PacketStream writer(ring);
  session.board.StartTrace();
  for (uint32_t i = 0; i < 4; ++i) {
    writer.Write();
    ASSERT_TRUE(QueueFlipRequest(owner, ring, {1, 2, 0}));
  }
  // The requests above may still hold kicks back when the second device comes. The writer goes on
  // with the same ring pointer, so the ring object has to survive as well.
  ASSERT_TRUE(session.EnableHead(1));
  writer.Write();
  ring->Kick();
  EngineDrainWait(session.Pdev()->adapter);
  ExpectSame(QuietWrites(session.board.TakeTrace()), writer.expected);
}

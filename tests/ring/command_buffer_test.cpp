/*
 * Builds the driver's command memory on a simulated board and checks how it is sized, placed,
 * filled and reused. CommandDevice loads a session and holds the device lock, and on the way out
 * drains the engine and looks for leftovers. Packets go straight into the ring, or as frames into
 * an indirect buffer that DmaFlush hands over to the ring; the board then runs them, and its trace
 * of register writes shows what arrived and in which order. Chunks are the pieces of memory
 * underneath, and renamable buffers swap one for another while the engine still reads it.
 */
#include "driver/ring/command_buffer.h"

#include <algorithm>
#include <numeric>

#include "driver/core/device_lock.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/ring/fences.h"
#include "driver/ring/indirect_buffer.h"
#include "driver/ring/renamable_buffer.h"
#include "tests/session/session.h"

namespace {

constexpr MemoryKind kLocal = MemoryKind::Local, kNonLocal = MemoryKind::NonLocal, kBus = MemoryKind::Bus;

// A board with one device, under the device lock.
struct CommandDevice {
  // The debug flags are set before the session loads, so they are there when the rings are built.
  // pdev stays null if loading or enabling the head fails, which is why each test asserts it
  // first.
  explicit CommandDevice(const host::BoardProfile& profile = host::PlainProfile(), uint32_t debugFlags = 0)
      : session(profile) {
    session.miniport.SetOption("System.BmDebugFlags", debugFlags);
    if (session.Load() && session.EnableHead(0)) pdev = session.Pdev();
    if (pdev) lock.emplace(pdev);
  }
  // The engine is drained under the lock, and the lock is given back before the device it belongs
  // to is unloaded. What is left behind counts as a failure of the test, even one that ended
  // early.
  ~CommandDevice() {
    if (pdev) EngineDrainWait(pdev->adapter);
    lock.reset();
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }

  Session session;
  CPdev* pdev = nullptr;
  std::optional<CDevLockGuard> lock;
};

// Keeps the order of the trace, which is what the ordering test compares.
std::vector<uint32_t> ValuesOf(const std::vector<host::RegisterWrite>& trace, uint32_t index) {
  std::vector<uint32_t> values;
  for (const host::RegisterWrite& write : trace)
    if (write.index == index) values.push_back(write.value);
  return values;
}

}  // namespace

TEST(CommandBuffers, SizesFollowTheBoard) {
  struct Case {
    const char* what;
    host::BoardProfile profile;
    uint32_t capabilities;
    // The sizes are for one chunk: the first case has 8 chunks of 256 KB in the ring, 2 MB in all.
    uint32_t chunks, primaryBytes, indirectBytes, placementKind;
  };
  const host::BoardProfile plain = host::PlainProfile(), local = host::LocalRingsProfile();
  const uint32_t many = kCapManyChunks | kCapManyChunks2;
  const Case cases[] = {
      {"many chunks on the bus", plain, plain.miniport.capabilities, 8, 256 << 10, 128 << 10, 3},
      {"non-local memory", plain, many | kCapNonLocal, 8, 256 << 10, 128 << 10, 2},
      {"non-local memory that the engine sees on the bus", plain, kCapNonLocal | kCapNonLocalAsBus, 2, 1 << 20,
       512 << 10, 3},
      {"whole command heap", local, 0, 2, 256 << 10, 256 << 10, 0},
      {"local memory only", plain, many | kCapBusPages | kCapLocalRings | kCapLocalRingsOnly, 8, 128 << 10, 128 << 10,
       0},
  };
  // Taken by value, because the profile is changed and the table is constant.
  for (Case test : cases) {
    SCOPED_TRACE(test.what);
    test.profile.miniport.capabilities = test.capabilities;
    CommandDevice device(test.profile);
    ASSERT_TRUE(device.pdev);
    const CPrimaryDmaBuffer& primary = *device.pdev->commandRing;
    const CIndirectCmdBuffer& indirect = *device.pdev->indirectBuffer;
    EXPECT_EQ(primary.chunksBuilt, test.chunks);
    EXPECT_EQ(indirect.chunksBuilt, test.chunks);
    EXPECT_EQ(primary.totalBytes, test.chunks * test.primaryBytes);
    EXPECT_EQ(indirect.totalBytes, test.chunks * test.indirectBytes);
    // The kinds expected are 3 for the bus, 2 for non-local memory and 0 for local memory.
    // Non-local memory that the engine sees on the bus counts as 3.
    EXPECT_EQ(primary.current->placementKind, test.placementKind);
    EXPECT_EQ(indirect.current->placementKind, test.placementKind);
  }
}

// What the first chunk got, the others take too, unless each of them may try everything.
TEST(CommandBuffers, PlacementOfLaterChunks) {
  CommandDevice device;
  ASSERT_TRUE(device.pdev);
  for (uint32_t keepPlacement : {0u, 1u}) {
    SCOPED_TRACE(keepPlacement);
    CmdBufferParams params = {.chunkCount = 3, .keepPlacement = keepPlacement, .request = {}};
    // Tried in the order they are added: the bus first, local memory when the bus has nothing. The
    // sizes differ, so the total tells which one each chunk got.
    PlacementListAdd(&params.request.placements, kBus, 8192);
    PlacementListAdd(&params.request.placements, kLocal, 4096);
    CIndirectCmdBuffer buffer(device.pdev->commandRing, params);
    // The first chunk is refused on the bus and falls back to 4096 bytes of local memory. With
    // keepPlacement 0 the others follow it, for 12288 bytes; with 1 each goes through the list
    // again and gets the bus, for 20480.
    device.session.miniport.RefuseRequest(1, kRequestAllocSysPages);
    ASSERT_TRUE(buffer.CmdBufferAcquire());
    ASSERT_TRUE(buffer.CmdBufferAcquire());
    EXPECT_EQ(buffer.totalBytes, keepPlacement ? 4096u + 2 * 8192 : 3u * 4096);
    // Release returns how many acquires are left. The chunks stay until that is zero, and a
    // further release at zero does nothing.
    EXPECT_EQ(buffer.CmdBufferRelease(), 1u);
    EXPECT_EQ(buffer.chunksBuilt, 3u);
    EXPECT_EQ(buffer.CmdBufferRelease(), 0u);
    EXPECT_EQ(buffer.CmdBufferRelease(), 0u);
    EXPECT_EQ(buffer.chunksBuilt, 0u);
  }
}

// Frames and the packets between them arrive in the order in which they were written, over many turns of every ring.
TEST(IndirectBuffer, RunsFramesInOrder) {
  struct Case {
    const char* what;
    MemoryKind kind;
    // wanted is the number of chunks asked for and chunks the number expected, which is smaller
    // where local memory has room for just one.
    uint32_t wanted, bytes, chunks;
  };
  static constexpr Case kCases[] = {
      {"on the bus", kBus, 8, 8192, 8},
      {"in local memory", kLocal, 2, 4096, 2},
      {"memory for one chunk only", kLocal, 2, 1200 << 10, 1},
      {"one chunk on the bus", kBus, 1, 4096, 1},
  };
  host::BoardProfile profile = host::PlainProfile();
  // Both serials start shortly before 32 bits run out, 4 and 16 steps from zero, so that every run
  // compares serials across the wrap.
  profile.miniport.retireSerial = 0xFFFFFFFC;
  profile.miniport.fenceSerial = 0xFFFFFFF0;
  enum Mode { Late, AtOnce, Interpreted };
  for (Mode mode : {Late, AtOnce, Interpreted}) {
    profile.board.atOnce = mode == AtOnce;
    for (const Case& test : kCases) {
      if (mode == Interpreted && test.kind == kLocal) continue;  // only when the ring lies there too
      SCOPED_TRACE(test.what);
      SCOPED_TRACE(mode);
      CommandDevice device(profile, mode == Interpreted ? 4 : 0);
      ASSERT_TRUE(device.pdev);
      CPrimaryDmaBuffer* ring = device.pdev->commandRing;
      CmdBufferParams params = {.chunkCount = test.wanted, .keepPlacement = TRUE, .request = {}};
      PlacementListAdd(&params.request.placements, test.kind, test.bytes);
      CIndirectCmdBuffer buffer(ring, params);
      ASSERT_TRUE(buffer.CmdBufferAcquire());
      ASSERT_EQ(buffer.chunksBuilt, test.chunks);

      // Begun after the buffers are set up, so the trace holds the writes of this test alone.
      device.session.board.StartTrace();
      // A fifth of a chunk, in words, so five frames fill one and 30 frames for each chunk go
      // round about six times. 8192 bytes give 409 words, and five such frames take 2045 of the
      // 2048.
      const uint32_t largest = test.bytes / 4 / 5;
      const uint32_t frames = 5 * 6 * test.chunks;
      uint32_t next = 0;
      for (uint32_t i = 0; i < frames; ++i) {
        // The length varies by up to six words, so frames end at different places in the chunk
        // from one turn to the next.
        const uint32_t words = largest - i % 7;
        uint32_t* frame = buffer.Frame(words);
        // The frame is filled with padding first, so the engine can run through whatever the one
        // real packet at its start doesn't use.
        std::fill_n(frame, words, PacketHeader(kPktPad));
        frame[0] = PacketHeader(kPktWriteMask);
        frame[1] = next++;
        if (i % 3) continue;
        // The frames must be handed over before the packet goes into the ring, or the packet would
        // overtake them. The first frame writes 0 and the ring 1, the next three frames 2, 3 and
        // 4, and then the ring 5.
        DmaFlush(&buffer);
        ring->Emit<kPktWriteMask>(next++);
      }
      DmaFlush(&buffer);
      // The trace is complete only once the engine has run everything, including the frames since
      // the last flush.
      EngineDrainWait(ring->adapter);

      std::vector<uint32_t> expected(next);
      std::iota(expected.begin(), expected.end(), 0);
      EXPECT_EQ(ValuesOf(device.session.board.TakeTrace(), kPktWriteMask), expected);
      EXPECT_LT(device.session.miniport.Shared().retireSerial, 0x80000000u);  // has passed its wrap
      buffer.CmdBufferRelease();
    }
  }
}

TEST(IndirectBuffer, HandsOverOnlyWhatIsNew) {
  CommandDevice device;
  ASSERT_TRUE(device.pdev);
  CIndirectCmdBuffer* buffer = device.pdev->indirectBuffer;
  // Clears out what loading the session may have left, so the next flush has nothing to hand over.
  DmaFlush(buffer);
  const uint32_t* before = device.pdev->commandRing->write;
  DmaFlush(buffer);
  EXPECT_EQ(device.pdev->commandRing->write, before);
  *buffer->Frame(1) = PacketHeader(kPktPad);
  DmaFlush(buffer);
  // One hand-over costs five words in the ring, however short the frame.
  EXPECT_EQ(device.pdev->commandRing->write, before + 5);
}

// The ring itself lies elsewhere, so its kick doesn't look.
TEST(IndirectBuffer, FramesInLocalMemoryArriveBeforeTheyAreFetched) {
  CommandDevice device;
  ASSERT_TRUE(device.pdev);
  CmdBufferParams params = {.chunkCount = 2, .keepPlacement = TRUE, .request = {}};
  PlacementListAdd(&params.request.placements, kLocal, 4096);
  CIndirectCmdBuffer buffer(device.pdev->commandRing, params);
  ASSERT_TRUE(buffer.CmdBufferAcquire());
  // Starts with nothing under way, so what the check after the flush finds can only come from this
  // frame.
  WaitBusIdle(device.pdev->adapter);
  device.session.board.ExpectArrived(kMemoryVideo);
  *buffer.Frame(1) = PacketHeader(kPktPad);
  DmaFlush(&buffer);
  device.session.board.ExpectArrived(kMemoryVideo);
  // The engine may still be fetching the frame, so its memory is released after the drain.
  EngineDrainWait(device.pdev->adapter);
  buffer.CmdBufferRelease();
}

TEST(CommandBuffers, LetTheEngineFinishEachKickForWhoeverLooksForFaults) {
  // Debug flag 1 makes each kick wait for the engine, so a fault can be tied to the packets that
  // caused it.
  CommandDevice device(host::PlainProfile(), 1);
  ASSERT_TRUE(device.pdev);
  for (uint32_t i = 0; i < 20; ++i) device.pdev->commandRing->Emit<kPktWriteMask>(i);
  device.pdev->commandRing->Kick();
  // The board has nothing left to run once the kick has returned.
  EXPECT_FALSE(device.session.board.Run());
}

TEST(CommandChunk, IsMappedWhereTheCpuNeedsAWindow) {
  CommandDevice device;
  ASSERT_TRUE(device.pdev);
  ChunkRequest request;
  PlacementListAdd(&request.placements, kLocal, 5000);
  CCmdBufferChunk* chunk = CmdChunkCreate(device.pdev->adapter, 0, request);
  ASSERT_TRUE(chunk);
  // 5000 bytes are rounded up to whole pages of 4096.
  EXPECT_EQ(chunk->size, 8192u);
  // Any address will do here: a chunk that isn't mapped has no processor addresses to translate,
  // and the answer is 0. Unmapping it is harmless as well.
  EXPECT_EQ(CmdChunkBusAddress(chunk, device.pdev), 0u);
  EXPECT_EQ(CmdChunkUnmap(chunk), 0u);

  uint8_t* memory = CmdChunkMap(chunk, TRUE);
  ASSERT_TRUE(memory);
  // Maps are counted and share one address. Unmap returns the count that is left, and at zero the
  // window goes and cpuBase is cleared.
  EXPECT_EQ(CmdChunkMap(chunk, FALSE), memory);
  EXPECT_EQ(CmdChunkBusAddress(chunk, memory + 8), chunk->busBase + 8);
  EXPECT_EQ(CmdChunkUnmap(chunk), 1u);
  EXPECT_EQ(CmdChunkUnmap(chunk), 0u);
  EXPECT_EQ(chunk->cpuBase, nullptr);
  CmdChunkDelete(chunk);
}

namespace {

// As if the engine were still to read it.
void KeepBusy(CRenamableBuffer* buffer) {
  // Only the serial is set. No packet goes to the engine, so the copy stays busy without any work
  // behind it.
  CmdChunkSetRetireSerial(buffer->current, NextRetireSerial(buffer->adapter->shared));
}

}  // namespace

TEST(RenamableBuffer, TakesAnotherCopyWhileTheEngineReads) {
  CommandDevice device;
  ASSERT_TRUE(device.pdev);
  MiniportShared* shared = device.pdev->shared;
  const uint32_t passed = shared->retireSerial;
  for (uint32_t level : {0x500u, 0x501u}) {
    for (BOOL always : {FALSE, TRUE}) {
      SCOPED_TRACE(level * 10 + always);
      // Set before the buffer is created. On level 0x500 a buffer takes more copies only when
      // always asks for them; above it, every buffer may.
      shared->boardLevel = level;
      CRenamableBuffer* buffer = RenamableBufferCreate(6000, kBus, device.pdev->adapter, 0, always, nullptr);
      ASSERT_TRUE(buffer);
      const uint8_t* first = RenamableBufferLock(buffer, TRUE, TRUE);
      EXPECT_EQ(buffer->copies, 1u);
      KeepBusy(buffer);
      EXPECT_EQ(RenamableBufferLock(buffer, FALSE, TRUE), first);  // never while it is locked
      RenamableBufferUnlock(buffer);
      RenamableBufferUnlock(buffer);

      // More turns than a buffer may have copies. With one copy to begin with and one request
      // refused, ten busy locks could make ten, but the count stops at 8.
      for (int i = 0; i < 10; ++i) {
        KeepBusy(buffer);
        if (i == 1) device.session.miniport.RefuseRequest(1, kRequestAllocSysPages);  // the busy copy has to do
        EXPECT_TRUE(RenamableBufferLock(buffer, FALSE, TRUE));
        // Takes back a refusal that nobody used, as when no second copy is asked for, so that it
        // can't hit a later request.
        device.session.miniport.RefuseRequest(0);
        RenamableBufferUnlock(buffer);
      }
      EXPECT_EQ(buffer->copies, level > 0x500 || always ? 8u : 1u);
      // The serials taken by KeepBusy stand for no real work, so the value from the start is put
      // back before the buffer is deleted and the next case begins.
      shared->retireSerial = passed;
      delete buffer;
    }
  }
}

// Without another copy the lock waits.
TEST(RenamableBuffer, IsWrittenWhenTheEngineHasReadIt) {
  CommandDevice device;
  ASSERT_TRUE(device.pdev);
  for (MemoryKind kind : {kBus, kLocal}) {
    CRenamableBuffer* buffer = RenamableBufferCreate(6000, kind, device.pdev->adapter, 0, FALSE, nullptr);
    ASSERT_TRUE(buffer);
    // This time the retirement goes through the ring, so the engine really does pass it and a wait
    // can end.
    IndirectChunkRetire(buffer->current, device.pdev->commandRing);
    EXPECT_TRUE(GpuResourceRetirePending(buffer->current->resource));
    EXPECT_TRUE(RenamableBufferLock(buffer, TRUE, FALSE));
    EXPECT_FALSE(GpuResourceRetirePending(buffer->current->resource));
    RenamableBufferUnlock(buffer);

    // So does whoever asks for its memory otherwise.
    IndirectChunkRetire(buffer->current, device.pdev->commandRing);
    GpuResourceWaitIdle(buffer->current->resource);
    EXPECT_FALSE(GpuResourceRetirePending(buffer->current->resource));

    const CCmdBufferChunk* copy = buffer->current;
    IndirectChunkRetire(buffer->current, device.pdev->commandRing);
    // Writes just part of the buffer, so it may not move to a fresh copy, which would lack the
    // other bytes. It waits for the engine instead.
    EXPECT_TRUE(RenamableBufferCopyFrom(buffer, reinterpret_cast<const uint8_t*>("some"), {1, 2}, 3));
    EXPECT_EQ(buffer->current, copy);  // with the rest of its bytes
    EXPECT_FALSE(GpuResourceRetirePending(buffer->current->resource));
    delete buffer;
  }
}

TEST(RenamableBuffer, CopiesWhatFits) {
  CommandDevice device;
  ASSERT_TRUE(device.pdev);
  CRenamableBuffer* source = RenamableBufferCreate(8, kBus, device.pdev->adapter, 0, FALSE, nullptr);
  CRenamableBuffer* target = RenamableBufferCreate(6, kLocal, device.pdev->adapter, 0, FALSE, nullptr);
  ASSERT_TRUE(source && target);
  EXPECT_TRUE(RenamableBufferCopyFrom(source, reinterpret_cast<const uint8_t*>("0123456789"), {1, 9}, 0));
  // Cut to what both buffers hold: from byte 2 the source has six bytes left, but from byte 1 the
  // target has room for five, which are "34567".
  EXPECT_TRUE(RenamableBufferCopyBuffer(target, source, {2, 100}, 1));
  // The target offset lies far past the end, and adding 100 to it would wrap round to 84. It
  // counts as nothing to copy, not as a failure.
  EXPECT_TRUE(RenamableBufferCopyBuffer(target, source, {0, 100}, 0xFFFFFFF0));
  const uint8_t* memory = RenamableBufferLock(target, TRUE, FALSE);
  ASSERT_TRUE(memory);
  EXPECT_EQ(std::string(memory + 1, memory + 6), "34567");
  // The byte just behind the target's six, which neither copy may touch.
  EXPECT_EQ(memory[6], 0);
  delete source;
  delete target;  // gives back its locks too
}

// The surface outlives the buffer, with what was written.
TEST(RenamableBuffer, MayLieOnASurface) {
  CommandDevice device;
  ASSERT_TRUE(device.pdev);
  CAdapter* adapter = device.pdev->adapter;
  constexpr uint32_t kBytes = 8192;
  constexpr struct { MemoryKind kind; uint32_t memoryKind; } kCases[] = {
      {kLocal, kMemoryVideo}, {kNonLocal, kMemoryNonLocal}, {kBus, kMemoryBus}};
  for (const auto& [kind, memoryKind] : kCases) {
    SCOPED_TRACE(memoryKind);
    CGpuResource surface;
    surface.request.head = 0;
    surface.request.kind = kind;
    surface.request.column = kColumnMainMemory;
    // The buffer is to cover the surface exactly, so size and linearBytes are the same.
    surface.request.size = surface.request.layout.linearBytes = kBytes;
    surface.request.alignment = 4096;
    LayoutSetWidthFormat(&surface.request.layout, 1, Tiling::Buffer, 0x10, 0);
    LayoutSetHeightDepth(&surface.request.layout, 1, 1);
    surface.request.layout.chipWord = adapter->chipWord;
    EXPECT_FALSE(RenamableBufferCreate(kBytes, kind, adapter, 0, FALSE, &surface)) << "without memory";
    ASSERT_TRUE(PolicyAllocate(adapter->vidMem->layout, &surface));
    CRenamableBuffer* buffer = RenamableBufferCreate(kBytes, kind, adapter, 0, FALSE, &surface);
    ASSERT_TRUE(buffer);
    EXPECT_EQ(buffer->current->memoryKind, memoryKind);
    EXPECT_EQ(buffer->current->size, kBytes);
    // The chunk borrows the surface's block instead of allocating its own, so both have the same
    // bus address.
    EXPECT_EQ(buffer->current->busBase, surface.block->engineAddress);
    // Eleven bytes take in the closing zero, which the string comparison below relies on.
    EXPECT_TRUE(RenamableBufferCopyFrom(buffer, reinterpret_cast<const uint8_t*>("some bytes"), {0, 11}, 100));
    delete buffer;
    const uint8_t* memory = SurfaceGetAddress(&surface, nullptr, TRUE, kViewAccessRead);
    ASSERT_TRUE(memory);
    EXPECT_STREQ(reinterpret_cast<const char*>(memory + 100), "some bytes");
    DevSurfaceUnmap(&surface);
    // Deleting the buffer left the memory alone, so the surface gives it back here, after its
    // mapping is gone.
    GpuResourceReleaseMemory(&surface);
  }
}

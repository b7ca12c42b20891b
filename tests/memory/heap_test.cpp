/*
 * Takes blocks from the driver's heaps and gives them back, checking where they lie, what stays
 * free and what is refused. For the region heap, Ask fills a request, HeapAllocate serves it, and
 * ExpectSound walks the heap's two lists to see that they agree. The tests of page heaps and
 * engine addresses run on PageBoard, which starts a whole session, holds the device lock and
 * compares what is left behind. Heaps work through the board's adapter, so each test declares its
 * board first and it goes last.
 */
#include <algorithm>
#include <random>

#include "driver/core/device_lock.h"
#include "driver/memory/page_heaps.h"
#include "driver/ring/fences.h"
#include "host/engine/process.h"
#include "tests/core/config_fixture.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

constexpr uint32_t kMB = 1u << 20;

struct HeapBoard : ConfigBoard {
  using ConfigBoard::ConfigBoard;
  MiniportShared* shared = &miniport.Shared();
};

// A fixed request needs its fixedOffset, and one for a region its region; the caller sets them
// afterwards.
HeapRequest Ask(uint32_t size, uint32_t alignment = 1, uint32_t flags = 0) {
  HeapRequest request;
  request.size = size;
  request.alignment = alignment;
  request.flags = flags;
  return request;
}

// Every byte has one owner, sizes are in order, and neighbours aren't both free.
void ExpectSound(CRegionHeap& heap) {
  // Blocks have to follow each other without gap or overlap, so each offset must equal the sum of
  // the sizes before it.
  uint32_t at = 0, freeBytes = 0, freeBlocks = 0;
  bool wasFree = false;
  for (CRegionBlock* block = heap.first; block; block = block->next) {
    EXPECT_EQ(block->offset, at);
    at += block->size;
    const bool isFree = block->state == CVidMemBlock::Free;
    EXPECT_FALSE(isFree && wasFree);
    if (isFree) freeBytes += block->size, ++freeBlocks;
    else EXPECT_LE(block->start + block->usableSize, at);
    wasFree = isFree;
  }
  EXPECT_EQ(at, heap.size);
  EXPECT_EQ(freeBytes, heap.HeapFreeBytes());
  // The count of free blocks from the first walk runs down here. A block that is missing from the
  // size list leaves it above zero, and one too many makes it wrap, so both show up in the last
  // check.
  for (CRegionBlock* block = heap.largest; block; block = block->smaller, --freeBlocks) {
    if (block->smaller) {
      EXPECT_GE(block->size, block->smaller->size);
    }
  }
  EXPECT_EQ(freeBlocks, 0u);
}

}  // namespace

TEST(RegionHeap, AnyOrderOfRequestsKeepsItSound) {
  HeapBoard board;
  CRegionHeap heap(kHeapHasEngineRange, 3 * kMB, nullptr, 40 * kMB, 32, board.adapter);
  ASSERT_TRUE(heap.ready);
  CBankedHeapManager manager(&heap);
  // The split creates the regions. Without them the random choice of a region below would have
  // nothing to choose from.
  ASSERT_TRUE(VidMemSplitBanks(&manager));

  std::mt19937 random(7 + Given("SEED"));
  std::vector<CVidMemBlock*> blocks;
  uint32_t refused = 0;
  for (int step = 0; step < 20000; ++step) {
    // The odds change every 2000 steps: with 40 percent releases the heap fills up, with 60
    // percent it empties again. So both crowded and scattered states come up.
    if (!blocks.empty() && random() % 100 < (step / 2000 % 2 ? 60 : 40)) {
      // Swapping the chosen block to the end allows removing it without moving the others.
      std::swap(blocks[random() % blocks.size()], blocks.back());
      blocks.back()->Release();
      blocks.pop_back();
    } else {
      // Drawing the power of two first makes small sizes as frequent as large ones, up to 2 MB.
      // Alignments reach 8192, and the flags are even numbers up to 30.
      HeapRequest request = Ask(1 + random() % (1u << random() % 22), 1u << random() % 14, random() % 16 * 2);
      if (random() % 8 == 0) request.flags = HeapRequest::Fixed;
      request.fixedOffset = random() % heap.size;
      request.region = random() % heap.regionCount;
      request.spill = random() % 4;
      request.usageBits = 1u << random() % 3;
      CVidMemBlock* block = HeapAllocate(&heap, request);
      // A refusal is a proper answer of a crowded heap. It is counted so that the end of the test
      // can tell that such cases did occur.
      if (!block) {
        ++refused;
        continue;
      }
      EXPECT_EQ(block->engineAddress, 3 * kMB + block->start);
      EXPECT_EQ(block->usableSize, request.size);
      if (request.flags == HeapRequest::Fixed) {
        EXPECT_EQ(block->start, request.fixedOffset);
      } else {
        EXPECT_EQ(block->start % request.alignment, 0u);
      }
      blocks.push_back(block);
    }
    if (step % 50 == 0) ExpectSound(heap);
    // EXPECT doesn't leave the function, so without this a broken heap would be used for all the
    // steps that remain.
    if (testing::Test::HasFailure()) return;
  }
  EXPECT_GT(refused, 100u);
  for (CVidMemBlock* block : blocks) block->Release();
  ExpectSound(heap);
  // With everything given back, the neighbours must have merged into one block, and no region may
  // remember a use.
  EXPECT_EQ(heap.HeapLargestFree(), heap.size);
  for (const HeapRegion& region : heap.regions) EXPECT_EQ(region.usageMask, 0u);
}

TEST(RegionHeap, PlacesDataAtEitherEnd) {
  HeapBoard board;
  CRegionHeap heap(kHeapIsMapped, 0, reinterpret_cast<uint8_t*>(0x10000), 0x1000, 32, board.adapter);
  CVidMemBlock* low = HeapAllocate(&heap, Ask(0x7E0));
  EXPECT_EQ(low->cpuAddress, reinterpret_cast<uint8_t*>(0x10000));
  // The rest is too small to be split off, but the data have to be aligned all the same.
  CVidMemBlock* high = HeapAllocate(&heap, Ask(0x800, 0x800, HeapRequest::HighEnd));
  ASSERT_NE(high, nullptr);
  EXPECT_EQ(high->start, 0x800u);
  // The free part starts at 0x7E0, and the aligned data at 0x800. The 0x20 bytes between them stay
  // in this block, which therefore has 0x820 and leaves nothing free.
  EXPECT_EQ(high->size, 0x820u);
  EXPECT_EQ(heap.HeapFreeBytes(), 0u);
  low->Release();
  high->Release();

  // An alignment beyond the block's end must not wrap into a fit.
  CVidMemBlock* rest = HeapAllocate(&heap, Ask(0xFC0, 1, HeapRequest::HighEnd));
  // The high block leaves 0x40 bytes at the start. Offset 0 suits any alignment, so the first
  // request fits there. For the second, the next aligned place would be 0x2000, beyond the whole
  // heap.
  EXPECT_EQ(HeapAllocate(&heap, Ask(0x20, 0x2000)), heap.first);
  EXPECT_EQ(HeapAllocate(&heap, Ask(0x20, 0x2000)), nullptr);
  heap.first->Release();
  // One byte more than the 0x40 that are free. After it come an empty request and an alignment
  // that is no power of two, which are refused whatever is free.
  EXPECT_EQ(HeapAllocate(&heap, Ask(0x41)), nullptr);
  EXPECT_EQ(HeapAllocate(&heap, Ask(0)), nullptr);
  EXPECT_EQ(HeapAllocate(&heap, Ask(8, 3)), nullptr);
  rest->Release();
  ExpectSound(heap);
}

TEST(RegionHeap, IsUnchangedWhenABlockIsRefused) {
  HeapBoard board;
  CRegionHeap heap(kHeapHasEngineRange, 0, nullptr, kMB, 32, board.adapter);
  HeapRequest middle = Ask(4096, 1, HeapRequest::Fixed);
  middle.fixedOffset = 8192;
  for (uint32_t k : {1, 2}) {
    // A block in the middle leaves a free one on either side, so one block becomes three and two
    // new ones are needed. Whichever of the two is refused, the heap has to be a single free block
    // again.
    host::RefuseAllocation(k);
    EXPECT_EQ(HeapAllocate(&heap, middle), nullptr);
    EXPECT_EQ(heap.HeapLargestFree(), kMB);
    ExpectSound(heap);
  }
  host::RefuseAllocation(0);
  EXPECT_NE(HeapAllocate(&heap, middle), nullptr);
  host::RefuseAllocation(1);
  // The constructor needs an allocation too, and reports its failure through ready.
  EXPECT_FALSE(CRegionHeap(0, 0, nullptr, kMB, 32, board.adapter).ready);
  host::RefuseAllocation(0);
}

// Whoever gets the memory next has to learn of every use before.
TEST(RegionHeap, FreeMemoryKeepsItsLatestUse) {
  HeapBoard board;
  board.shared->fenceSerial = 16;  // wrapped a moment ago
  board.shared->retireSerial = 3;
  // Serials are compared by their distance from the current one. Seen from 16, the fence
  // 0xFFFFFFF0 is 32 back and 8 only 8 back, so 8 is the latest although it is smaller. In the
  // same way 2 is the latest retire serial, not 0xFFFFFFFF.
  const uint32_t fences[] = {0xFFFFFFF0, 8, 0}, retires[] = {0, 0xFFFFFFFF, 2};
  std::vector<uint32_t> order = {0, 1, 2};
  do {
    CRegionHeap heap(kHeapHasEngineRange, 0, nullptr, 96, 32, board.adapter);
    CVidMemBlock* blocks[3];
    for (uint32_t i = 0; i < 3; ++i) {
      blocks[i] = HeapAllocate(&heap, Ask(32, 1, HeapRequest::LowestBlock | HeapRequest::Fixed));
      if (!blocks[i]) {
        HeapRequest request = Ask(32, 1, HeapRequest::Fixed);
        request.fixedOffset = 32 * i;
        blocks[i] = HeapAllocate(&heap, request);
      }
      blocks[i]->lastUse = fences[i];
      blocks[i]->retireSerial = retires[i];
    }
    // The six orders make each block merge with a free neighbour before it, behind it, on both
    // sides or not at all.
    for (uint32_t i : order) blocks[i]->Release();
    ASSERT_EQ(heap.HeapLargestFree(), 96u);
    EXPECT_EQ(heap.first->lastUse, 8u);
    EXPECT_EQ(heap.first->retireSerial, 2u);

    // Takes 32 of the 96 bytes. The part and the rest both have to inherit the uses, since nobody
    // knows which bytes they touched.
    CVidMemBlock* part = HeapAllocate(&heap, Ask(1));
    EXPECT_EQ(part->lastUse, 8u);
    EXPECT_EQ(heap.largest->lastUse, 8u);
    EXPECT_EQ(heap.largest->retireSerial, 2u);
    // A use without a fence outranks any serial when blocks merge.
    part->lastUse = kUnfencedUse;
    part->Release();
    EXPECT_EQ(heap.first->lastUse, kUnfencedUse);
  } while (std::ranges::next_permutation(order).found);
}

// Where alignment leads out of a block, there is no room in it.
TEST(RegionHeap, AlignedPlacesLieInTheirBlock) {
  HeapBoard board;
  CRegionHeap heap(kHeapHasEngineRange, 0, nullptr, kMB, 32, board.adapter);
  CVidMemBlock *first = HeapAllocate(&heap, Ask(32, 32, HeapRequest::LowestBlock)), *rest = heap.first->next;
  ASSERT_TRUE(first && rest);
  constexpr uint32_t kEnd = 65536, kAlignment = 32768;
  const auto* free = static_cast<const CRegionBlock*>(rest);
  uint32_t low = 0, high = 0;
  // The free block starts at 32. The lowest aligned place is 32768, and 60000 bytes from there
  // would end beyond 65536. From the top, 65536 - 60000 = 5536 is rounded down to 0, which lies
  // before the block.
  EXPECT_FALSE(BlockWindowFitLow(free, 0, kEnd, 60000, kAlignment, &low));
  EXPECT_FALSE(BlockWindowFitHigh(free, 0, kEnd, 60000, kAlignment, &high));
  // Now 32768 + 20000 stays below the end. From the top, 65536 - 20000 = 45536 is rounded down to
  // 45056, a multiple of 4096.
  EXPECT_TRUE(BlockWindowFitLow(free, 0, kEnd, 20000, kAlignment, &low));
  EXPECT_TRUE(BlockWindowFitHigh(free, 0, kEnd, 20000, 4096, &high));
  EXPECT_EQ(low, kAlignment);
  EXPECT_EQ(high, 45056u);
  first->Release();
}

TEST(RegionHeap, RegionsKeepUsesApart) {
  HeapBoard board;
  CRegionHeap heap(kHeapHasEngineRange, 0, nullptr, 64 * kMB, 32, board.adapter);
  CBankedHeapManager manager(&heap);
  ASSERT_TRUE(VidMemSplitBanks(&manager));
  ASSERT_EQ(manager.banks[0].Size(), 2u);
  ASSERT_EQ(manager.banks[1].Size(), 2u);

  HeapRequest request = Ask(12 * kMB, 4096, HeapRequest::InRegion);
  request.region = manager.banks[1][0];
  request.usageBits = 1;
  // The mask names the uses that the request tolerates around it: ~6 accepts its own use 1, but
  // neither 2 nor 4.
  request.allowedMask = ~6u;
  CVidMemBlock* one = HeapAllocate(&heap, request);
  ASSERT_NE(one, nullptr);
  EXPECT_EQ(one->start, 16 * kMB);
  EXPECT_EQ(HeapRegionFreeBytes(&heap, request.region), 4 * kMB);

  // The other region of the bank counts as used too.
  request.usageBits = 2;
  request.allowedMask = ~5u;
  request.region = manager.banks[1][1];
  EXPECT_EQ(HeapAllocate(&heap, request), nullptr);
  // The banks alternate in steps of 16 MB, so this region starts at 32 MB and belongs to the bank
  // without use 1.
  request.region = manager.banks[0][1];
  CVidMemBlock* two = HeapAllocate(&heap, request);
  ASSERT_NE(two, nullptr);
  EXPECT_EQ(two->start, 32 * kMB);
  EXPECT_EQ(HeapRegionFreeBytes(&heap, request.region), 4 * kMB);

  // Only what may spill leaves the region, and not into one with other uses.
  request.spill = HeapRequest::Above | HeapRequest::Below;
  EXPECT_EQ(HeapAllocate(&heap, request), nullptr);
  one->Release();
  CVidMemBlock* spilled = HeapAllocate(&heap, request);
  ASSERT_NE(spilled, nullptr);
  // The block fills the last 4 MB of its region and runs 8 MB into the next one. That one belongs
  // to the other bank, which was closed to it until the first block was released.
  EXPECT_EQ(spilled->start, 44 * kMB);
  spilled->Release();
  request.spill = 0;
  EXPECT_EQ(HeapAllocate(&heap, request), nullptr);
  two->Release();

  while (heap.regionCount < 32) HeapAddRegion(&heap, 0, kMB, kHeapUnlimited);
  // There is room for 32 regions, and kHeapUnlimited as a result means that none was added.
  EXPECT_EQ(HeapAddRegion(&heap, 0, kMB, kHeapUnlimited), kHeapUnlimited);
}

namespace {

class Resident : public CGpuResource {
 public:
  explicit Resident(uint32_t willing, std::vector<Resident*>* evicted) : willing(willing), evicted(evicted) {}
  // Writes down the order of evictions. Zero is a refusal and leaves no trace in the list.
  uint32_t OnEvict() override {
    if (willing) evicted->push_back(this);
    return willing;
  }
  void OnRelease() override { ++releases; }

  uint32_t willing;
  std::vector<Resident*>* evicted;
  uint32_t releases = 0;
};

}  // namespace

TEST(HeapManager, EvictsNewestFirstUntilThereIsRoom) {
  HeapBoard board;
  CRegionHeap heap(kHeapHasEngineRange, 0, nullptr, 8 * kMB, 32, board.adapter);
  std::vector<Resident*> evicted, residents;
  {
    CVidMemManager manager(&heap);
    for (uint32_t i = 0; i < 8; ++i) {
      auto* resident = new Resident(i != 6, &evicted);
      resident->request.evictable = i != 4;
      resident->block = HeapAllocate(&heap, Ask(kMB));
      ASSERT_NE(resident->block, nullptr);
      HeapAddResident(&manager, resident);
      residents.push_back(resident);
    }
    // 7 alone isn't enough, 6 refuses, and 4 is pinned.
    EXPECT_TRUE(HeapEvictFor(&manager, 2 * kMB));
    // 7 and 5 leave holes of 1 MB that don't touch, because 6 stays between them. Only 3 and 2
    // together make the 2 MB.
    EXPECT_EQ(evicted, (std::vector<Resident*>{residents[7], residents[5], residents[3], residents[2]}));
    EXPECT_EQ(residents[7]->block, nullptr);
    EXPECT_EQ(heap.HeapLargestFree(), 2 * kMB);
    // No heap of 8 MB can satisfy this, but 1 and 0 are evicted in the attempt, which makes six.
    EXPECT_FALSE(HeapEvictFor(&manager, 0x7FFFFFFF));
    EXPECT_EQ(evicted.size(), 6u);
    // Only the unwilling and the pinned one are left, so the answer is no even though a single
    // byte would fit.
    EXPECT_FALSE(HeapEvictFor(&manager, 1));
    // The two that were never evicted still belong to the manager. Their blocks come back when it
    // ends, as the check after the scope shows.
    for (Resident* resident : evicted) delete resident;
  }
  EXPECT_EQ(heap.HeapLargestFree(), heap.size);
}

namespace {

struct PageBoard : Session {
  explicit PageBoard(uint32_t chipWord = 1) : Session(host::PlainProfile(1, chipWord)) {
    EXPECT_TRUE(Load() && EnableHead(0));
    adapter = Pdev()->adapter;
    lock.emplace(adapter);
    // Taken after loading, so that only what the test itself leaves behind counts.
    before = miniport.LeftBehind();
  }
  // The heaps of a test are gone by now, as they were declared after the board. The lock has to be
  // released before the driver is unloaded, which is why it is optional.
  ~PageBoard() {
    EXPECT_EQ(miniport.LeftBehind(), before);
    lock.reset();
    Unload();
    EXPECT_EQ(LeftBehind(), "");
  }
  CAdapter* adapter;
  std::optional<CDevLockGuard> lock;
  std::string before;
};

}  // namespace

TEST(PageHeaps, SystemPagesAndDriverMemory) {
  PageBoard board;
  for (PageSource source : {PageSource::System, PageSource::DriverMemory}) {
    CSysPageHeap heap(board.adapter, source);
    CVidMemBlock* block = heap.HeapAllocateSimple(5000, 256);
    ASSERT_NE(block, nullptr);
    EXPECT_EQ(reinterpret_cast<uint32_t>(block->cpuAddress) % 256, 0u);
    std::fill_n(block->cpuAddress, 5000, 0xAA);
    block->Release();
    // Size and alignment together exceed 32 bits. A sum that wraps to a small number must not pass
    // as a small request.
    EXPECT_EQ(heap.HeapAllocateSimple(0xFFFFFF00, 4096), nullptr);
    EXPECT_EQ(heap.HeapAllocateSimple(0, 16), nullptr);
    EXPECT_EQ(heap.HeapAllocateSimple(16, 24), nullptr);
  }
  board.miniport.RefuseRequest(1, kRequestAllocSysPages);
  CSysPageHeap heap(board.adapter, PageSource::System);
  EXPECT_EQ(heap.HeapAllocateSimple(1, 1), nullptr);
}

TEST(PageHeaps, BusPagesServeAgain) {
  PageBoard board;
  CBusPageHeap heap(board.adapter);
  board.miniport.ForgetRequests();
  CVidMemBlock* three = heap.HeapAllocateSimple(8193, 32);
  ASSERT_NE(three, nullptr);
  uint8_t* pages = three->cpuAddress;
  three->Release();
  // The three pages given back are free, but a request for two gets others instead of a piece of
  // them. The next one needs exactly three and gets them, so the system is asked only twice in
  // all.
  CVidMemBlock* two = heap.HeapAllocateSimple(8192, 32);
  EXPECT_NE(two->cpuAddress, pages);
  three = heap.HeapAllocateSimple(12288, 4096);
  EXPECT_EQ(three->cpuAddress, pages);
  EXPECT_EQ(board.miniport.Requests(kRequestAllocSysPages), 2u);

  CVidMemBlock* given = BusPageHeapAllocateGiven(&heap, 100, 0x5000, pages);
  EXPECT_EQ(given->engineAddress, 0x5000u);
  for (CVidMemBlock* block : {given, two, three}) block->Release();
  // Neither the heap's own pages nor those handed in by the caller go back to the system here.
  EXPECT_EQ(board.miniport.Requests(kRequestFreeSysPages), 0u);

  // A mesh that grows while it is edited.
  for (uint32_t size = 4096; size <= 300 * 4096; size += 4096) heap.HeapAllocateSimple(size, 32)->Release();
  const uint32_t taken = board.miniport.Requests(kRequestAllocSysPages);
  // Every size needs one page more than the last, so no kept pages fit the next request exactly.
  // The heap has to let most of them go rather than pile up 300 sets.
  EXPECT_LT(taken - board.miniport.Requests(kRequestFreeSysPages), 30u);
}

TEST(PageHeaps, WaitForTheEngineBeforePagesGoBack) {
  PageBoard board;
  MiniportShared* shared = board.adapter->shared;
  CSysPageHeap heap(board.adapter, PageSource::System);
  CVidMemBlock* commands = heap.HeapAllocateSimple(64, 64);
  auto* words = reinterpret_cast<uint32_t*>(commands->cpuAddress);
  CVidMemBlock* used = heap.HeapAllocateSimple(64, 64);
  used->lastUse = NextFenceSerial(shared);
  used->retireSerial = NextRetireSerial(shared);
  // Commands that make the board report both serials as reached: the fence by a tag that is
  // written back, the retire serial by a store to its address in memory.
  const uint32_t stream[] = {PacketHeader(kPktFenceTag), used->lastUse | kTagWriteBack,
                             PacketHeader(kPktRetireValue, kPktRetireAddress), used->retireSerial,
                             shared->retireWordAddress};
  std::ranges::copy(stream, words);
  board.board.Store(kMmioStatusAddress, shared->statusWriteBack);
  board.board.Store(kMmioRingPosition, commands->engineAddress);
  board.board.Store(kMmioRingEnd, (commands->engineAddress + sizeof(stream)) | kMemoryBus);
  EXPECT_FALSE(FencePassed(shared, used->lastUse));
  // Copied because the block may not be touched once it is released.
  const uint32_t fence = used->lastUse, retire = used->retireSerial;
  used->Release();
  // The fence was open just before, so Release itself must have waited until the board had run the
  // commands.
  EXPECT_TRUE(FencePassed(shared, fence));
  EXPECT_TRUE(RetirePassed(shared, retire));
  commands->Release();
}

TEST(PageHeaps, MemoryOfProcesses) {
  PageBoard board;
  CUserMemHeap heap;
  host::Process client, other;
  struct { uint32_t reserved[2]; void* memory; } record = {};
  const void* surface = &record;
  // The word is the address of a pointer to the record, so the client's memory is found in two
  // steps and only when it is needed. That lets the record be filled after the block exists.
  const auto userWord = reinterpret_cast<uint32_t>(&surface);
  const std::string held = board.books.Left();
  {
    host::InProcess in(client);
    CVidMemBlock* block = UserMemHeapAllocate(&heap, 100, 32, 0, 0);
    ASSERT_NE(block, nullptr);
    // The guard starts right behind the 100 bytes asked for, so the first byte written too far
    // changes it.
    EXPECT_TRUE(GuardCompare(block->cpuAddress + 100, kUserMemoryGuard));
    block->Release();
    EXPECT_TRUE(board.books.Left() == held);

    // The client's own memory comes later, and stays the client's.
    block = UserMemHeapAllocate(&heap, 100, 32, userWord, 1);
    EXPECT_EQ(block->state, CVidMemBlock::ClientMemory);
    record.memory = client.Allocate(116);
    EXPECT_EQ(ClientMemoryAddress(static_cast<CUserMemBlock*>(block)), record.memory);
    block->Release();
    client.Free(record.memory);
  }

  // Of a surface's memory it is known whose it is. Other memory goes in its own process only, where nobody has written
  // behind it.
  DD_SURFACE_LOCAL owned = {};
  host::SetSurfaceProcess(&owned, &client);
  for (const bool isSurfaces : {false, true})
    for (const bool isOverrun : {false, true})
      for (host::Process* deleter : {&client, &other}) {
        SCOPED_TRACE(testing::Message() << isSurfaces << isOverrun << (deleter == &other));
        CVidMemBlock* block;
        {
          host::InProcess in(client);
          block = UserMemHeapAllocate(&heap, 100, 32, isSurfaces ? reinterpret_cast<uint32_t>(&owned) : 0, 0);
          ASSERT_NE(block, nullptr);
          // Flips one bit of the guard's first byte if an overrun is to be played, and otherwise
          // changes nothing.
          block->cpuAddress[100] ^= isOverrun;
        }
        host::InProcess in(*deleter);
        block->Release();
        // Five of the eight cases free the memory: all four with a surface, and without one only
        // the intact block in its own process.
        EXPECT_EQ(board.books.Left() == held, isSurfaces || (!isOverrun && deleter == &client));
        // What was not released goes with the process, so each round starts from the same state.
        client.End();
        EXPECT_TRUE(board.books.Left() == held);
      }
  host::SetSurfaceProcess(&owned, nullptr);
}

TEST(EngineVirtualMemory, TakesItsShareOfTheMachine) {
  PageBoard board(0x2001);
  struct Case { uint64_t memory; uint32_t size; };
  // The sizes fit half of what the machine has beyond 64 MB, with 128 MB as the limit: (256 - 64)
  // / 2 = 96. Where that comes to nothing, 16 MB are expected.
  for (auto [memory, size] : {Case{0, 16 * kMB}, Case{64 * kMB + 1, 16 * kMB}, Case{65 * kMB, kMB / 2},
                              Case{256 * kMB, 96 * kMB}, Case{1024 * kMB, 128 * kMB}, Case{6ull << 30, 128 * kMB}}) {
    // The size is kept in two words. 6 GB would look like 2 GB if the upper one were left out.
    board.adapter->shared->systemMemorySize[0] = static_cast<uint32_t>(memory);
    board.adapter->shared->systemMemorySize[1] = memory >> 32;
    EXPECT_EQ(PageTableSize(board.adapter), size) << memory;
  }
}

TEST(EngineVirtualMemory, MapsPagesForEachBlock) {
  PageBoard board(0x2001);
  BOOL ok = FALSE;
  CEnginePageTable table(&ok, board.adapter);
  ASSERT_TRUE(ok);
  EXPECT_EQ(board.board.Load(kMmioPageTableBase), reinterpret_cast<uint32_t>(table.entries) | 1);
  CVirtualHeap heap(&table);
  ASSERT_TRUE(heap.ready);
  EXPECT_EQ(heap.HeapAllocateSimple(4096, 32), nullptr);  // no pages
  // The engine addresses set aside for the refused block have to be free again.
  EXPECT_EQ(heap.HeapFreeBytes(), heap.size);

  std::vector<uint32_t> frames = {0x12345, 0xFF00077, 3};
  board.miniport.AlterReply(kRequestAllocHeapPages, [&](host::Reply& reply) {
    const uint32_t bytes = *static_cast<const uint32_t*>(reply.input);
    // Up to three pages are granted, as many as there are frames to name.
    reply.succeeds = bytes <= frames.size() * 4096;
    *reinterpret_cast<HeapPagesReply*>(reply.bytes.data()) = {reinterpret_cast<uint32_t>(frames.data()), bytes, 77};
  });
  CVidMemBlock* first = heap.HeapAllocateSimple(100, 32);
  CVidMemBlock* second = VirtualHeapAllocate(&heap, 3 * 4096, 32, 5);
  ASSERT_NE(second, nullptr);
  // The first block has only 100 bytes but occupies a whole page, since pages are mapped for one
  // block at a time.
  EXPECT_EQ(second->engineAddress, 4096u);
  EXPECT_EQ(table.entries[1], 0x12345008u);
  // The frame's low 20 bits go to the top of the entry, and its upper 8 bits to bits 4 to 11. So
  // 0xFF00077 becomes 0x00077000 | 0xFF0 | 8.
  EXPECT_EQ(table.entries[2], 0x00077FF8u);
  // The second block covers entries 1 to 3. The one behind it still has the value that entries
  // return to on release.
  EXPECT_EQ(table.entries[4], 11u);
  first->Release();
  second->Release();
  EXPECT_EQ(table.entries[1], 11u);
  EXPECT_EQ(board.miniport.Requests(kRequestFreeHeapPages), 2u);
  EXPECT_EQ(heap.HeapLargestFree(), heap.size);
}

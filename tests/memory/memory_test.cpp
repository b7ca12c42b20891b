// The board's memory as a whole: who gets what, who has to make room, and that everything comes back.
#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <utility>

#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/driver_info.h"
#include "driver/memory/dd_heap.h"
#include "driver/memory/vidmem_layout.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

constexpr uint32_t kMB = 1u << 20, kPage = 4096;

struct Resource;

// Everything that is placed, in the order of its placement, with what must hold for all of it.
class Memory {
 public:
  explicit Memory(CVidMemLayout* layout) : layout(layout) {}
  ~Memory() { DeleteAll(); }

  // Null when refused.
  Resource* Place(MemoryKind kind, uint32_t column, uint32_t size, uint32_t alignment = 32, bool evictable = false,
                  uint32_t head = 0);
  void Delete(Resource* resource);
  void DeleteAll() {
    while (!placed.empty()) Delete(placed.back());
    // Evicted resources have lost their block already, so there is nothing to free but the object.
    for (Resource* resource : evicted) Forget(resource);
    evicted.clear();
  }

  CVidMemLayout* layout;
  std::vector<Resource*> placed, evicted;
  // True while an eviction is allowed: during a Place whose own resource can't be evicted, or
  // where a test sets it by hand.
  bool mayEvict = false;

 private:
  static void Forget(Resource* resource);
};

struct Resource : CGpuResource {
  explicit Resource(Memory* memory) : memory(memory) {}

  // Checks the driver's choice at the moment it is made: evicting must be allowed now, this
  // resource must be evictable, and it must be the newest evictable one in its heap.
  uint32_t OnEvict() override {
    EXPECT_TRUE(memory->mayEvict);
    EXPECT_TRUE(request.evictable);
    auto sameHeap = [this](const Resource* other) {
      return other->request.evictable && other->block->heap == block->heap;
    };
    // Searching from the back finds the newest. The search can't run off the end, because this
    // resource is itself still in the list.
    auto newest = std::find_if(memory->placed.rbegin(), memory->placed.rend(), sameHeap);
    EXPECT_EQ(*newest, this) << "an older one goes first";
    std::erase(memory->placed, this);
    memory->evicted.push_back(this);
    // Comes last, since the checks above need the block.
    return CGpuResource::OnEvict();
  }

  Memory* memory;
};

Resource* Memory::Place(MemoryKind kind, uint32_t column, uint32_t size, uint32_t alignment, bool evictable,
                        uint32_t head) {
  auto* resource = new Resource(this);
  resource->request.kind = kind;
  resource->request.column = column;
  resource->request.size = size;
  resource->request.alignment = alignment;
  resource->request.evictable = evictable;
  resource->request.head = head;
  // A request that is evictable itself must be content with free memory and may not push others
  // out.
  mayEvict = !evictable;
  const BOOL done = PolicyAllocate(layout, resource);
  mayEvict = false;
  // The answer and the block have to agree: no success without memory, and no block after a
  // refusal.
  EXPECT_EQ(done, resource->block != nullptr);
  if (!done) {
    delete resource;
    return nullptr;
  }
  // Added only after the allocation, so OnEvict sees just the older resources.
  placed.push_back(resource);
  return resource;
}

// By now the block must have been given back, whether by freeing or by eviction.
void Memory::Forget(Resource* resource) {
  EXPECT_EQ(resource->block, nullptr);
  delete resource;
}

void Memory::Delete(Resource* resource) {
  std::erase(placed, resource);
  VidMemFreeResource(resource);
  Forget(resource);
}

// Everything lies where it was wanted, and apart.
void ExpectSound(const Memory& memory) {
  enum Place { kMachine, kBoard, kEnginePages };
  // Sorted by place and then by start, so only neighbours have to be compared.
  std::map<std::pair<Place, uint64_t>, uint64_t> ranges;
  for (const Resource* resource : memory.placed) {
    const CVidMemBlock* block = resource->block;
    const MemoryKind kind = resource->placedKind;
    const bool onBoard = kind == MemoryKind::Local || kind == MemoryKind::LocalWindowed || kind == MemoryKind::Commands;
    // A block outside of the board's memory that has no processor address can only be told by its
    // engine address.
    const Place place = onBoard ? kBoard : block->cpuAddress ? kMachine : kEnginePages;
    // The cast needs pointers of 32 bits.
    const uint64_t start = place == kMachine ? reinterpret_cast<uint32_t>(block->cpuAddress) : block->engineAddress;
    EXPECT_EQ(start % resource->request.alignment, 0u);
    // Fails as well when two resources start at the same address, which the map would otherwise
    // swallow.
    EXPECT_TRUE(ranges.emplace(std::pair(place, start), start + resource->request.size).second);
  }
  for (auto range = ranges.begin(); range != ranges.end(); ++range) {
    const auto next = std::next(range);
    // The last range of one place has no neighbour, as the next entry belongs to another place.
    if (next != ranges.end() && next->first.first == range->first.first) {
      EXPECT_LE(range->second, next->first.second);
    }
  }
}

// The heap that DirectDraw has in the machine's memory, as long as it lives.
class DirectDrawHeap {
 public:
  static constexpr uint32_t kBytes = kMB, kIndex = 2;

  DirectDrawHeap(CPdev* pdev, uint32_t linear, uint32_t device)
      : pdev_(pdev), linear_(linear), device_(device), entry_{0, linear, linear + kBytes - 1, 0, 0, nullptr} {
    pdev->aggregate->nonLocalHeap = &entry_;
    pdev->aggregate->nonLocalHeapIndex = kIndex;
    pdev->enabled = 1;
  }
  ~DirectDrawHeap() {
    DdHeapRemove(pdev_);
    pdev_->enabled = 0;
  }
  // Goes through the driver's public entry, as DirectDraw does. The call succeeds for a foreign
  // index too; whether the heap was taken shows only when something is placed.
  void Announce(uint32_t index = kIndex) {
    DD_DIRECTDRAW_GLOBAL directDraw = {};
    directDraw.dhpdev = HandleOf(pdev_);
    DD_UPDATENONLOCALHEAPDATA heap = {&directDraw, index, linear_, device_, 0, 0};
    DD_GETDRIVERINFODATA data = {};
    data.dhpdev = HandleOf(pdev_);
    data.guidInfo = GUID_UpdateNonLocalHeap;
    data.dwExpectedSize = sizeof(heap);
    data.lpvData = &heap;
    EXPECT_EQ(DdGetDriverInfo(&data), DDHAL_DRIVER_HANDLED);
    EXPECT_EQ(data.ddRVal, DD_OK);
  }

 private:
  CPdev* pdev_;
  uint32_t linear_, device_;
  VIDEOMEMORY entry_;
  // Made from entry_ and therefore declared after it.
  host::VideoHeap runtimeHeap_{entry_};
};

struct BoardCase {
  const char* name;
  host::BoardProfile profile;
};

// One and two heads on each chip that lays its memory out in another way, and a board without second memory.
std::vector<BoardCase> Boards() {
  // The position in this list is the parameter of OnEveryBoard: 0 to 3 have one head, 4 to 7 two,
  // 8 has engine pages and 9 four partitions. A new board also needs a wider range where the suite
  // is instantiated.
  std::vector<BoardCase> boards;
  for (uint32_t heads : {1u, 2u}) {
    boards.push_back({"plain", host::PlainProfile(heads)});
    boards.push_back({"local rings", host::LocalRingsProfile(heads)});
    boards.push_back({"late chip", host::PlainProfile(heads)});
    // Revision 0x20, which is 32: the first for which the tests don't announce DirectDraw's heap.
    boards.back().profile.board.chipWord = 0x2001;
    boards.push_back({"one memory", host::PlainProfile(heads)});
    boards.back().profile.board.secondBytes = 0;
  }
  boards.push_back({"engine pages", host::EnginePagesProfile(2)});
  boards.push_back({"four parts", host::PlainProfile(2)});
  boards.back().profile.miniport.parameters[kParameterPartitions] = 4;
  return boards;
}

// Free bytes and the largest free piece of each heap.
std::vector<std::pair<uint32_t, uint32_t>> FreeMemory(CVidMemLayout* layout) {
  std::vector<std::pair<uint32_t, uint32_t>> heaps;
  for (uint32_t head = 0; head < layout->headCount; ++head)
    for (HeapList list : {kMainHeap, kSecondHeap, kMainTopHeap, kSecondTopHeap, kCommandHeap})
      if (const CVidMemManager* manager = layout->heads[head].managers[list])
        heaps.emplace_back(manager->heap->HeapFreeBytes(), manager->heap->HeapLargestFree());
  return heaps;
}

}  // namespace

// Runs each test on one entry of Boards with all of its heads enabled. The device lock is held
// throughout the test and let go before unloading.
class OnEveryBoard : public testing::TestWithParam<uint32_t> {
 protected:
  void SetUp() override {
    const BoardCase board = Boards()[GetParam()];
    session.emplace(board.profile);
    ASSERT_TRUE(session->Load());
    for (uint32_t head = 0; head < board.profile.miniport.heads; ++head) ASSERT_TRUE(session->EnableHead(head));
    layout = session->Pdev()->vidMem->layout;
    heads = layout->headCount;
    lock.emplace(session->Pdev()->adapter);
    // Taken after the heads are enabled, since enabling already uses memory.
    freeAtStart = FreeMemory(layout);
  }
  // Runs even when SetUp gave up half way; resetting an empty lock does nothing.
  void TearDown() override {
    lock.reset();
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  uint32_t heads = 1;
  // Optional because the profile is known only in SetUp. The lock comes after it and so would be
  // destroyed first.
  std::optional<Session> session;
  std::optional<CDevLockGuard> lock;
  CVidMemLayout* layout = nullptr;
  std::vector<std::pair<uint32_t, uint32_t>> freeAtStart;  // the command buffers have theirs already
};

TEST_P(OnEveryBoard, MemoryIsSharedOutUntilItIsFullAndComesBackWhole) {
  // Each board gets its own sequence, and the same seed gives the same one again.
  std::mt19937 random(GetParam() + 1 + Given("SEED"));
  // The limit must not be 0, so lists are checked for being empty before one of their members is
  // drawn.
  auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
  // Local memory takes 5 of the 11 entries, so it fills up while the other kinds still get their
  // turn.
  constexpr MemoryKind kKinds[] = {MemoryKind::Local,    MemoryKind::Local, MemoryKind::Local,
                                   MemoryKind::Local,    MemoryKind::Local, MemoryKind::LocalWindowed,
                                   MemoryKind::NonLocal, MemoryKind::Bus,   MemoryKind::DriverUser,
                                   MemoryKind::Commands, MemoryKind::DdNonLocal};
  // Twice the size leaves room for a whole heap that starts at a multiple of its size, wherever
  // the allocation lies.
  const std::unique_ptr<uint8_t[]> heapMemory(new uint8_t[2 * DirectDrawHeap::kBytes]);
  const uint32_t heapStart = AlignUp(reinterpret_cast<uint32_t>(heapMemory.get()), DirectDrawHeap::kBytes);
  DirectDrawHeap directDraw(session->Pdev(), heapStart, heapStart);
  std::set<MemoryKind> present(std::begin(kKinds), std::end(kKinds));
  // Late chips reach no memory of the machine but bus pages, unless they have a page table. Command rings may have all
  // the memory for commands.
  if (ChipRevision(session->Pdev()->chipWord) < 32) directDraw.Announce();
  else if (!layout->heads[0].managers[kVirtualHeap])
    for (MemoryKind kind : {MemoryKind::NonLocal, MemoryKind::DdNonLocal}) present.erase(kind);
  if (!layout->commandHeap || layout->commandHeap->HeapFreeBytes() < kPage) present.erase(MemoryKind::Commands);
  Memory memory(layout);
  std::vector<CGpuResource*> views;
  auto dropView = [&](CGpuResource* view) {
    // Detached before it is deleted, so that the parent doesn't keep a pointer to it.
    GpuResourceDetachFromParent(view);
    std::erase(views, view);
    delete view;
  };

  std::set<MemoryKind> served;
  uint32_t refused = 0, mostEvicted = 0;
  // Ends at the first failure, as later steps would only report its consequences.
  for (uint32_t step = 0; step < 4000 && !HasFailure(); ++step) {
    // Of 16 values, 0 to 9 place something, 10 to 12 attach a view, 13 drops one, and 14 and 15
    // delete. A 13 without views deletes too, and with nothing placed the step is idle.
    const uint32_t action = below(16);
    if (action < 10) {
      const MemoryKind kind = kKinds[below(std::size(kKinds))];
      const bool isLocal = kind == MemoryKind::Local;
      // The shift halves the limit up to 11 times, from 4 MB down to 2 KB, so small images are as
      // common as large ones. Other kinds stay within 64 KB.
      const uint32_t size = 1 + below(isLocal ? 4 * kMB >> below(12) : 64 << 10);
      // Up to 64 KB for local memory and up to 4 KB for the rest.
      const uint32_t alignment = 1u << below(isLocal ? 17 : 13);  // pages are as good as it gets elsewhere
      const bool isPlaced = memory.Place(kind, below(kPolicyColumns), size, alignment, below(2), below(heads));
      if (isPlaced) served.insert(kind);
      refused += !isPlaced;
      mostEvicted = std::max<uint32_t>(mostEvicted, memory.evicted.size());
    } else if (action < 13 && !memory.placed.empty()) {
      auto* view = new CGpuResource;
      // Views with and without a placement of their own must both follow the parent's block.
      view->ownPlacement = below(2);
      EXPECT_TRUE(GpuResourceAttachParent(view, memory.placed[below(memory.placed.size())]));
      EXPECT_NE(view->block, nullptr);
      views.push_back(view);
    } else if (action == 13 && !views.empty()) {
      dropView(views[below(views.size())]);
    } else if (!memory.placed.empty()) {
      // The resource may still have views; the check below expects them to lose the block with it.
      memory.Delete(memory.placed[below(memory.placed.size())]);
    }
    // Views never keep memory that their parent has lost.
    for (const CGpuResource* view : views) EXPECT_EQ(view->block, view->parent ? view->parent->block : nullptr);
    if (step % 64 == 0) ExpectSound(memory);
  }
  ExpectSound(memory);
  // Equality works both ways: each kind that the board has was served at least once, and no other
  // kind was.
  EXPECT_EQ(served, present);
  // Without enough refusals and evictions the memory never became full, and the run would have
  // proved little.
  EXPECT_GT(refused, 10u);
  EXPECT_GT(mostEvicted, 10u);

  // The one half of the views before their parents, the other after them.
  for (size_t left = views.size() / 2; views.size() > left;) dropView(views.back());
  memory.DeleteAll();
  while (!views.empty()) dropView(views.back());
  // Equal free bytes and equal largest pieces: nothing is lost and nothing stays split.
  EXPECT_EQ(FreeMemory(layout), freeAtStart);
}

// Images that are used together lie in different banks, however full the memory is.
TEST_P(OnEveryBoard, UsagesKeepToTheirBanks) {
  // The address bit that changes from one bank to the next: banks have 8 MB from revision 4 on and
  // 16 MB before.
  const uint32_t bankBit = ChipRevision(session->Pdev()->chipWord) >= 4 ? 8 * kMB : 16 * kMB;
  // Usages are single bits, so that several of them in one bank can be told from one. Columns 1,
  // 2, 6 and 7 share usage 1 and may lie together.
  constexpr struct { uint32_t column, usage; } kColumns[] = {{1, 1}, {2, 1}, {5, 2}, {6, 1}, {7, 1}, {8, 4}};
  std::mt19937 random(GetParam() + 1 + Given("SEED"));
  Memory memory(layout);
  // Everything here is evictable and can't push anything out, so the memory only fills; 50
  // refusals say that it is full.
  for (uint32_t refused = 0; refused < 50;) {
    const uint32_t column = kColumns[random() % std::size(kColumns)].column;
    refused += !memory.Place(MemoryKind::Local, column, kMB * (1 + random() % 3), kPage, true, random() % heads);
  }

  // Collects the usages for each heap and bank. First and last byte of an image are entered, so
  // one that crosses into the other bank counts for both; with at most 3 MB, no image can span a
  // whole bank between its ends.
  std::map<std::pair<const CVidMemHeap*, uint32_t>, uint32_t> usages;
  for (const Resource* resource : memory.placed)
    for (auto [column, usage] : kColumns)
      if (column == resource->request.column)
        for (uint32_t at :
             {resource->block->engineAddress, resource->block->engineAddress + resource->request.size - 1})
          usages[{resource->block->heap, at & bankBit}] |= usage;
  // A 3, for instance, would mean that usages 1 and 2 met in one bank.
  for (const auto& [bank, usage] : usages) EXPECT_TRUE(usage == 1 || usage == 2 || usage == 4) << usage;
}

// Nothing is placed by halves.
TEST_P(OnEveryBoard, RefusesWhatIsNotThere) {
  Memory memory(layout);
  // Takes the kind as a number, so that values which the enumeration doesn't have can be tried.
  auto place = [&](uint32_t kind, uint32_t column, uint32_t size, uint32_t alignment, uint32_t head) {
    return memory.Place(static_cast<MemoryKind>(kind), column, size, alignment, false, head);
  };
  EXPECT_EQ(place(9, 3, kPage, 32, 0), nullptr);
  EXPECT_EQ(place(10, 3, kPage, 32, 0), nullptr);
  EXPECT_EQ(place(0, kPolicyColumns, kPage, 32, 0), nullptr);
  EXPECT_EQ(place(0, 27, kPage, 32, 0), nullptr);
  // The first head that doesn't exist, and below it a number that would be -1 if it were taken as
  // signed.
  EXPECT_EQ(place(0, 3, kPage, 32, heads), nullptr);
  EXPECT_EQ(place(0, 3, kPage, 32, 0xFFFFFFFF), nullptr);
  EXPECT_EQ(place(0, 3, 0, 32, 0), nullptr);
  for (uint32_t kind : {0u, 2u, 3u, 4u, 6u}) {
    // Neither 33 nor 0 is a power of two.
    EXPECT_EQ(place(kind, 3, kPage, 33, 0), nullptr) << kind;
    EXPECT_EQ(place(kind, 3, kPage, 0, 0), nullptr) << kind;
  }
  // Rounding this size up to the alignment would wrap to 0, which must not pass for a small
  // request.
  EXPECT_EQ(place(0, 3, 0xFFFFFFFF, 32, 0), nullptr);
  for (uint32_t column = 0; column < 18; ++column) EXPECT_EQ(place(1, column, kPage, 32, 0), nullptr);
  // DirectDraw has announced no heap.
  const bool hasEnginePages = layout->heads[0].managers[kVirtualHeap] != nullptr;
  // On a board with engine pages nothing is placed here, as the first operand already decides.
  for (uint32_t kind : {7, 8}) EXPECT_TRUE(hasEnginePages || !place(kind, 3, kPage, 32, 0)) << kind;
  // None of the refusals may have kept a piece of memory.
  EXPECT_EQ(FreeMemory(layout), freeAtStart);

  EXPECT_FALSE(VidMemSetNonLocalHeap(layout, heads, nullptr));
  EXPECT_FALSE(VidMemEvictAllForHead(layout, heads));
  // A head that doesn't exist has no memory at all, neither total nor free.
  EXPECT_EQ(VidMemLocalTotal(layout, heads) + VidMemLocalFree(layout, heads, 0) + VidMemNonLocalTotal(layout, heads) +
                VidMemNonLocalFree(layout, heads),
            0u);
}

// Test names may hold only letters, digits and underscores, so "late chip two heads" becomes
// late_chip_two_heads. The head count keeps names apart that Boards uses twice.
INSTANTIATE_TEST_SUITE_P(Memory, OnEveryBoard, testing::Range(0u, 10u), [](const auto& board) {
  const BoardCase test = Boards()[board.param];
  std::string name = test.name + std::string(test.profile.miniport.heads == 1 ? " one head" : " two heads");
  std::replace(name.begin(), name.end(), ' ', '_');
  return name;
});

// ---- Single cases ---------------------------------------------------------------------------------------------------

class OneBoard : public testing::Test {
 protected:
  ~OneBoard() override {
    lock.reset();
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  void Start(uint32_t heads = 1) {
    ASSERT_TRUE(session.Load());
    for (uint32_t head = 0; head < heads; ++head) ASSERT_TRUE(session.EnableHead(head));
    pdev = session.Pdev();
    layout = pdev->vidMem->layout;
    lock.emplace(pdev->adapter);
  }

  Session session{host::PlainProfile()};
  CPdev* pdev = nullptr;
  CVidMemLayout* layout = nullptr;
  std::optional<CDevLockGuard> lock;
};

TEST_F(OneBoard, EvictsTheNewestUntilThereIsRoom) {
  constexpr uint32_t kMainColumn = 3;
  Start();
  Memory memory(layout);
  Resource* pinned = memory.Place(MemoryKind::Local, kMainColumn, 2 * kMB);
  // Marks the pinned resource, so that the counts below can tell it from the evictable ones.
  pinned->request.usageFlags = 1;
  // Fills up with 1 MB images; the first refusal ends the loop.
  while (memory.Place(MemoryKind::Local, kMainColumn, kMB, 32, true)) {}
  const std::vector<Resource*> before = memory.placed;
  const uint32_t total = VidMemLocalTotal(layout, 0), free = VidMemLocalFree(layout, 0, 1);
  // With 0 the evictable images count as free too. before holds n resources, of which one is
  // pinned, so that adds n - 1 MB.
  EXPECT_EQ(VidMemLocalFree(layout, 0, 0), free + (before.size() - 1) * kMB);
  EXPECT_EQ(VidMemLocalUsedMatching(layout, pdev, 1, 0, 0, 1), 2 * kMB);
  EXPECT_EQ(VidMemLocalUsedMatching(layout, pdev, 1, 0, 1, 0), (before.size() - 1) * kMB);
  // The pinned 2 MB and the n - 1 images of 1 MB make n + 1 MB in use.
  EXPECT_EQ(total, free + (before.size() + 1) * kMB);

  EXPECT_EQ(memory.Place(MemoryKind::Local, kMainColumn, 4 * kMB, 32, true), nullptr);
  EXPECT_EQ(memory.Place(MemoryKind::Local, kMainColumn, total, 32), nullptr);  // never fits
  // Hopeless requests must be recognised before anything is evicted for them, not after.
  EXPECT_EQ(memory.placed, before);
  ASSERT_NE(memory.Place(MemoryKind::Local, kMainColumn, 4 * kMB), nullptr);
  // Four images of 1 MB are the most that have to go for 4 MB, and fewer do if free memory lies
  // beside them.
  EXPECT_LE(memory.evicted.size(), 4u);
  EXPECT_EQ(memory.evicted.front(), before.back());

  // This eviction doesn't come from Place, so it is allowed by hand.
  memory.mayEvict = true;
  VidMemEvictAllForHead(layout, 0);
  // What is left are the pinned resource and the 4 MB one, neither of them evictable.
  EXPECT_EQ(memory.placed.size(), 2u);
}

// What the processor writes to memory that it always sees lies where the engine looks for it.
TEST_F(OneBoard, ProcessorSeesCommandsAndPrimaries) {
  Start();
  Memory memory(layout);
  for (MemoryKind kind : {MemoryKind::Commands, MemoryKind::Local}) {
    // Moves the next resource away from the start of the heap, so that a mapping without the right
    // offset is found out.
    memory.Place(kind, 0, 5 * kPage);
    const Resource* resource = memory.Place(kind, 0, kPage);
    ASSERT_NE(resource->cpuAddress, nullptr);
    std::memset(resource->cpuAddress, 0x5A, kPage);
    // The page as an image of bytes: 1024 a row and 4 rows make the 4096 that were written.
    const host::ImageWords bytes = {resource->placementWord, 1u << 16 | 0x10u << 24 | 1024};
    EXPECT_EQ(session.board.ReadPixels(bytes, 0, 0, 1024, 4), std::vector<uint32_t>(kPage, 0x5A));
  }
}

// With engine virtual memory, one heap on head 0 serves whatever isn't local.
TEST(VirtualMemory, ServesNonLocalKinds) {
  Session session(host::EnginePagesProfile(2));
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  CVidMemLayout* layout = session.Pdev()->vidMem->layout;
  CDevLockGuard lock(session.Pdev());
  Memory memory(layout);
  const CVidMemHeap* heap = layout->heads[0].managers[kVirtualHeap]->heap;
  // All that isn't local comes from this heap, so its size is the whole non-local total.
  EXPECT_EQ(VidMemNonLocalTotal(layout, 0), heap->size);
  // Bus memory is still to be had for head 1, unlike the kinds in the loop.
  EXPECT_NE(memory.Place(MemoryKind::Bus, 3, kPage, 32, false, 1), nullptr);
  uint32_t value = 0;
  for (MemoryKind kind : {MemoryKind::NonLocal, MemoryKind::DdNonLocal, MemoryKind::EngineVirtual}) {
    Resource* resource = memory.Place(kind, 3, 3 * kPage);
    ASSERT_NE(resource, nullptr);
    EXPECT_EQ(resource->block->heap, heap);
    EXPECT_EQ(memory.Place(kind, 3, kPage, 32, false, 1), nullptr);

    // The engine finds pages there, and new ones when the range is used again.
    const host::ImageWords bytes = {resource->block->engineAddress | kMemoryNonLocal, 1u << 16 | 0x10u << 24 | 1024};
    // Zeros are expected each time, though the range may have held the last kind's pages. The
    // value grows with each round, so old contents couldn't be mistaken for new ones.
    EXPECT_EQ(session.board.ReadPixels(bytes, 0, 0, 1024, 12), std::vector<uint32_t>(3 * kPage));
    session.board.WritePixels(bytes, 0, 0, 1024, std::vector<uint32_t>(3 * kPage, ++value));
    EXPECT_EQ(session.board.ReadPixels(bytes, 0, 0, 1024, 12), std::vector<uint32_t>(3 * kPage, value));

    // They go while it still has to draw there.
    CPrimaryDmaBuffer* ring = session.Pdev()->commandRing;
    ring->Emit<kPktSurface1, kPktSurface1 + 1, kPktColour, kPktWriteMask>(bytes.address, bytes.layout, 0u, 0xFFFFFFFFu);
    // A filled rectangle of 1024 by 12, the whole resource.
    ring->Emit<kPktControl, kPktDestination, kPktDraw>(
        0xC << kControlMixShift | 1 << kControlSourceShift | 1 << kControlTargetShift, 0u, 12u << 16 | 1024);
    ring->Kick();
    memory.Delete(resource);
    // Lets the board go through whatever is left in its ring now that the range has been given
    // back.
    session.board.Run();
  }
}

// Large modes give up the strict banks; with the next small mode everything is as before.
TEST_F(OneBoard, ModesMoveUsages) {
  constexpr uint32_t kDepthColumn = 8;
  Start();
  Memory memory(layout);
  const auto freeAtStart = FreeMemory(layout);
  // Changes the mode by hand and has the layout made anew. Nothing may be placed at that time,
  // since the free memory is compared with that of the start.
  auto switchTo = [&](int32_t width, int32_t height, uint32_t transforms) {
    pdev->width = width;
    pdev->height = height;
    pdev->transform.active = transforms != 0;
    pdev->transform.flags = transforms;
    VidMemRelayout(layout);
    EXPECT_EQ(FreeMemory(layout), freeAtStart);
  };
  pdev->enabled = 1;
  switchTo(1024, 768, 0);
  const HeadMemRecord small = layout->heads[0];
  // A bank has 16 MB.
  EXPECT_EQ(memory.Place(MemoryKind::Local, kDepthColumn, 20 * kMB), nullptr);

  for (uint32_t transforms : {0x400, 0x1}) {
    // 2560 by 1920 at 4 bytes are 18.75 MB, more than a bank, so a strict division can't hold.
    switchTo(2560, 1920, transforms);
    EXPECT_NE(memory.Place(MemoryKind::Local, kDepthColumn, 20 * kMB), nullptr);
    // Must come before the next switch, which expects all memory to be free.
    memory.DeleteAll();
    switchTo(1024, 768, 0);
    // Compared byte by byte, so the old policies have to return as the same objects, not just as
    // equal ones.
    EXPECT_EQ(std::memcmp(&small, &layout->heads[0], sizeof(small)), 0);
  }
  pdev->enabled = 0;
}

// First places of all usage classes on an empty board: main or second memory, and the bank.
TEST(MemoryTables, GiveEachUsageItsPlace) {
  struct Case {
    host::BoardProfile profile;
    uint32_t head;
    // Three characters for each column in order: m for main or s for second memory, then the bank,
    // or -- for a refusal.
    const char* places;
  };
  host::BoardProfile oneMemory = host::PlainProfile(1);
  oneMemory.board.secondBytes = 0;
  const Case cases[] = {
      {oneMemory, 0, "-- m0 m0 m0 m0 m1 m0 m0 -- m0 m0 -- m0 m0 m0 m0 m0 m0 m0 m0 m0 m0 m0 m0 -- m0 "},
      {host::PlainProfile(1), 0, "s0 m0 m0 m0 s0 s0 m0 m0 m1 m1 s1 s0 m0 s0 m0 s0 m0 s0 s0 s0 s0 m0 m0 m0 s0 s0 "},
      {host::PlainProfile(2), 1, "s1 m1 m1 m1 s1 s1 m1 m1 -- m1 s1 s1 m1 s1 m1 s1 m1 s1 s1 s1 s1 m1 m1 m1 s1 s1 "},
      {host::LocalRingsProfile(1), 0, "m0 m0 m0 s0 s0 s0 m0 m0 m1 m1 s1 s0 m0 s0 s0 m0 s0 s0 s0 s0 s0 m0 m0 m0 s0 s0 "},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    Session session(test.profile);
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0));
    CVidMemLayout* layout = session.Pdev()->vidMem->layout;
    CDevLockGuard lock(layout->adapter);
    Memory memory(layout);
    const uint32_t bankBit = ChipRevision(test.profile.board.chipWord) >= 4 ? 8 * kMB : 16 * kMB;
    std::string places;
    for (uint32_t column = 0; column < kPolicyColumns; ++column) {
      const Resource* resource = memory.Place(MemoryKind::Local, column, kPage, 32, false, test.head);
      const uint32_t at = resource ? resource->block->engineAddress : 0;
      places += !resource ? "-- " : std::string(at < kSecondMemory ? "m" : "s") + (at & bankBit ? "1 " : "0 ");
      // Emptied after each column, so each result is a first choice and not what others left over.
      memory.DeleteAll();
    }
    EXPECT_EQ(places, test.places);
  }
}

// A desktop's size, what becomes of its picture and who is there decide where each usage goes first.
TEST(MemoryTables, FollowTheDesktop) {
  // The columns that are tried; the places in the cases follow this order, so the fourth entry is
  // column 5 and the sixth column 8.
  constexpr uint32_t kNoProbe = 1, kUsages[] = {1, 2, 3, 5, 6, 8, 14, 15, 16, 17};
  using Options = std::map<std::string, uint32_t>;
  const Options probeless = {{"System.MmFlags", kNoProbe}}, intensity = {{"OGL.ForceWindowIntensityInCD", 1}},
                debug = {{"System.DebugPatches", 1}},
                laterIntensity = {{"System.MmFlags", kNoProbe}, {"OGL.ForceIntensityInCDLumbra", 1}};
  // Revision 4, with banks of 8 MB instead of 16.
  constexpr uint32_t kLater = 0x0401;
  struct Case {
    uint32_t chipWord;
    SIZEL desktop;
    uint32_t transforms;
    Options options;
    const char* places;  // main or second memory, and the bank
    uint32_t countedSurfaces = 0, bytesPerPixel = 4;
  };
  // Sizes matter against the bank: 2560 by 1920 takes 18.75 MB at 4 bytes but about 9.4 MB at 2,
  // and 2048 by 1536 takes 12 MB, more than a bank of the later chip. Between the first two cases
  // only the probing differs: column 5 goes from m1 to s0, column 6 from s0 to m0 and column 8
  // from s1 to m1.
  const Case cases[] = {
      // A depth image finds room beside the others, isn't looked for, or finds none.
      {1, {1024, 768}, 0, {}, "m0 m0 m0 m1 s0 s1 m0 s0 m0 s0 "},
      {1, {1024, 768}, 0, probeless, "m0 m0 m0 s0 m0 m1 m0 s0 m0 s0 "},
      {1, {2560, 1920}, 0, {}, "m0 m0 m0 s0 m0 m1 m0 s0 m0 s0 ", 0, 2},
      {1, {2560, 1920}, 0, intensity, "m0 m0 m0 m0 s0 m1 m0 s0 m0 s0 ", 0, 2},
      {1, {2560, 1920}, 0, {}, "m0 s0 m0 m0 s0 s1 m0 s0 m0 s0 "},  // there is hardly any room for others
      {1, {1024, 768}, 0, debug, "m0 m0 m0 s0 m0 s0 m0 m0 m0 s0 "},
      // Shown by way of another surface.
      {1, {1024, 768}, kTransformQuarter, {}, "m0 s0 m0 m1 s0 s1 m0 s0 m0 s0 "},
      {1, {1024, 768}, kTransformDeep, {}, "m0 s0 m0 m1 s0 s1 m0 s0 m0 s0 "},
      {1, {2560, 1920}, kTransformQuarter, {}, "m0 s0 m0 m0 s0 s1 m0 s0 m0 s0 "},
      {1, {2560, 1920}, kTransformDoubled, {}, "m0 s0 m0 s0 m0 m1 m0 s0 m0 s0 "},
      {kLater, {1024, 768}, 0, {}, "m0 m0 s0 m1 s0 s1 s0 m0 s0 s0 "},
      {kLater, {1024, 768}, 0, probeless, "m0 m0 s0 s0 m0 m1 s0 m0 s0 s0 "},
      {kLater, {1024, 768}, 0, laterIntensity, "m0 m0 s0 m0 s0 m1 s0 m0 s0 s0 "},
      {kLater, {1024, 768}, kTransformQuarter, {}, "m0 s0 s0 m1 s0 s1 s0 m0 s0 m0 "},
      {kLater, {1024, 768}, kTransformDeep, {}, "m0 s0 m0 m1 s0 s1 s0 m0 s0 m0 "},
      {kLater, {2048, 1536}, 0, {}, "m0 s0 s0 m0 s0 s1 s0 m0 s0 s0 "},
      {kLater, {2048, 1536}, kTransformQuarter, {}, "m0 s0 s0 m0 s0 s1 s0 m0 s0 s0 "},
      {kLater, {2048, 1536}, kTransformDoubled, {}, "m0 s0 s0 s0 m0 m1 s0 m0 s0 s0 "},
      // Films have the overlay's memory to themselves.
      {kLater, {1024, 768}, 0, {}, "m0 m0 s0 m1 s0 s1 m1 s0 m0 s0 ", 1},
      {kLater, {1024, 768}, kTransformQuarter, {}, "m0 s0 s0 m1 s0 s1 s0 m0 s0 m0 ", 1},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    Session session(host::PlainProfile(1, test.chipWord));
    // Options have to be there before the driver loads and reads them.
    for (const auto& [key, value] : test.options) session.miniport.SetOption(key, value);
    ASSERT_TRUE(session.Load() && session.EnableHead(0));
    session.miniport.Shared().boardFeatures |= kFeatureSecondOverlayLayout;
    CPdev* pdev = session.Pdev();
    CVidMemLayout* layout = pdev->vidMem->layout;
    CDevLockGuard lock(pdev->adapter);
    Memory memory(layout);
    // All that describes the desktop is set first; only the relayout below turns it into policies.
    pdev->width = test.desktop.cx;
    pdev->height = test.desktop.cy;
    pdev->bytesPerPixel = test.bytesPerPixel;
    pdev->transform.active = test.transforms != 0;
    pdev->transform.flags = test.transforms;
    pdev->ddMemory->countedSurfaces = test.countedSurfaces;
    pdev->enabled = 1;
    VidMemRelayout(layout);
    const uint32_t bankBit = test.chipWord == kLater ? 8 * kMB : 16 * kMB;
    std::string places;
    for (const uint32_t column : kUsages) {
      const Resource* resource = memory.Place(MemoryKind::Local, column, kPage);
      const uint32_t at = resource ? resource->block->engineAddress : 0;
      places += !resource ? "-- " : std::string(at < kSecondMemory ? "m" : "s") + (at & bankBit ? "1 " : "0 ");
      memory.DeleteAll();
    }
    EXPECT_EQ(places, test.places);
    // Deeper copies of the desktop keep apart from what only has to lie in the main memory.
    CAllocPolicy* const* policies = layout->heads[0].policies[static_cast<uint32_t>(MemoryKind::Local)];
    // Policies are compared by address, so equal means that both columns share one object. They
    // must be two on the later chip, and on the earlier one just with a deep transform.
    EXPECT_EQ(policies[3] != policies[kColumnMainMemory], test.chipWord == kLater || test.transforms & kTransformDeep);
    // Set back by hand, so that the session ends with the state that it had before.
    pdev->ddMemory->countedSurfaces = 0;
    pdev->enabled = 0;
  }
}

// ---- What the miniport says -----------------------------------------------------------------------------------------

TEST(MemoryReports, OfSizesThatCannotBeAreRefused) {
  // Each case spoils one of the two sizes or their relation: too large, not a whole number of MB,
  // or a second memory of 1 MB beside 64.
  constexpr uint32_t kGood = 64 * kMB;
  struct Case { uint32_t chipWord, local, second; };
  for (auto [chipWord, local, second] :
       {Case{1, 192 * kMB, kGood}, Case{1, kGood, 192 * kMB}, Case{1, 0xFFFFFFE0, 0}, Case{1, kGood + 1, kGood},
        Case{1, kGood, kMB}, Case{0x401, kMB / 2, 0}}) {
    SCOPED_TRACE(testing::Message() << local << " and " << second);
    host::BoardProfile profile = host::PlainProfile();
    profile.board.chipWord = chipWord;
    Session session(profile);
    ASSERT_TRUE(session.Load());
    MiniportShared& shared = session.miniport.Shared();
    // Changed after loading, because the sizes are taken up when the first head is enabled.
    shared.localMemorySize = local;
    shared.secondMemorySize = second;
    EXPECT_FALSE(session.EnableHead(0));
    // A refused layout must not stay behind half built.
    EXPECT_EQ(session.Adapter().vidMem, nullptr);
    // The same session works with good sizes, so the refusal has spoiled nothing for a second try.
    shared.localMemorySize = shared.secondMemorySize = kGood;
    EXPECT_TRUE(session.EnableHead(0));
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

// A board without memory of its own still has that of the machine.
TEST(MemoryReports, OfOddPartitionsAndNoMemoryLeaveTheRest) {
  // With none of these counts is the memory divided between the heads: both can be enabled, but
  // head 0 has all the local memory and head 1 is refused.
  for (uint32_t partitions : {0u, 1u, 3u, 5u, 0xFFFFFFFFu}) {
    SCOPED_TRACE(partitions);
    host::BoardProfile profile = host::PlainProfile(2);
    profile.miniport.parameters[kParameterPartitions] = partitions;
    Session session(profile);
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0));
    ASSERT_TRUE(session.EnableHead(1));
    CVidMemLayout* layout = session.Pdev()->vidMem->layout;
    CDevLockGuard lock(layout->adapter);
    Memory memory(layout);
    EXPECT_NE(memory.Place(MemoryKind::Local, 3, kPage, 32, false, 0), nullptr);
    EXPECT_EQ(memory.Place(MemoryKind::Local, 3, kPage, 32, false, 1), nullptr);
  }

  Session session(host::PlainProfile());
  ASSERT_TRUE(session.Load());
  // Enabling has to work without any local memory, and the heaps for it just have nothing to give.
  session.miniport.Shared().localMemorySize = session.miniport.Shared().secondMemorySize = 0;
  ASSERT_TRUE(session.EnableHead(0));
  CVidMemLayout* layout = session.Pdev()->vidMem->layout;
  CDevLockGuard lock(layout->adapter);
  Memory memory(layout);
  for (uint32_t column = 0; column < kPolicyColumns; ++column) {
    EXPECT_EQ(memory.Place(MemoryKind::Local, column, kPage), nullptr);
    EXPECT_EQ(memory.Place(MemoryKind::LocalWindowed, column, kPage), nullptr);
  }
  EXPECT_NE(memory.Place(MemoryKind::Bus, 3, kPage), nullptr);
}

// Pages go back to the system, or to the next owner. Nobody has put a fence behind the board's work on them.
TEST_F(OneBoard, PagesStayUntilTheBoardIsDoneWithThem) {
  constexpr uint32_t kQuiet = 0x10;
  Start();
  const std::unique_ptr<uint8_t[]> heapMemory(new uint8_t[2 * DirectDrawHeap::kBytes]);
  const uint32_t heapStart = AlignUp(reinterpret_cast<uint32_t>(heapMemory.get()), DirectDrawHeap::kBytes);
  DirectDrawHeap heap(pdev, heapStart, heapStart);
  heap.Announce();
  Memory memory(layout);
  for (const MemoryKind kind : {MemoryKind::NonLocal, MemoryKind::Bus, MemoryKind::DdNonLocal}) {
    Resource* resource = memory.Place(kind, 13, kPage);
    ASSERT_TRUE(resource);
    // Another value for each kind, so that what the last round left in the register can't pass for
    // this one.
    const uint32_t work = static_cast<uint32_t>(kind) + 100;
    pdev->commandRing->Emit<kQuiet>(work);
    pdev->commandRing->Kick();
    // Says that the block was used without a fence to wait for, so freeing it has to wait for the
    // board itself.
    resource->block->lastUse = kUnfencedUse;
    // If the board had done the work already, the check after Delete would prove nothing.
    ASSERT_NE(session.board.PacketRegister(kQuiet), work);
    memory.Delete(resource);
    // The value can be there only if Delete let the board finish first.
    EXPECT_EQ(session.board.PacketRegister(kQuiet), work);
  }
}

// ---- DirectDraw's heap ----------------------------------------------------------------------------------------------

TEST_F(OneBoard, DirectDrawsHeapServesTheDriverToo) {
  // Two different addresses, so that mixing up the processor's and the device's view shows.
  constexpr uint32_t kLinear = 0x20000000, kDevice = 0x30000000, kHeapIndex = DirectDrawHeap::kIndex;
  Start();
  DirectDrawHeap heap(pdev, kLinear, kDevice);
  Memory memory(layout);
  auto place = [&](uint32_t size, uint32_t alignment, bool evictable = false) {
    return memory.Place(MemoryKind::DdNonLocal, 13, size, alignment, evictable);
  };
  // The ranges of its heap that DirectDraw counts as lent to the driver.
  auto ranges = [&] { return session.books.Count(host::Lent::HeapRange); };

  heap.Announce(kHeapIndex + 1);
  // The heap was announced under another index than the aggregate has, so the driver must not use
  // it.
  EXPECT_EQ(place(kPage, 32), nullptr);
  heap.Announce(kHeapIndex);
  EXPECT_EQ(VidMemNonLocalTotal(layout, 0), kMB);
  EXPECT_EQ(VidMemNonLocalFree(layout, 0), 0u);  // nobody knows
  EXPECT_EQ(place(kPage, 48), nullptr);
  // The range is taken before it is mapped; when mapping fails, it has to go back, which the count
  // of 0 shows.
  session.miniport.RefuseRequest(1, kRequestMapNonLocalRange);
  EXPECT_EQ(place(kPage, 32), nullptr);
  EXPECT_EQ(ranges(), 0u);

  while (const Resource* resource = place(100000, 1024, true)) {
    EXPECT_EQ(resource->block->engineAddress % 1024, 0u);
    EXPECT_EQ(resource->block->engineAddress - kDevice, resource->block->offset);
  }
  const uint32_t placed = memory.placed.size();
  // At most ten fit, as 1 MB holds 10.4 times the 100352 bytes that 100000 become at this
  // alignment.
  EXPECT_GE(placed, 9u);
  EXPECT_NE(place(150000, 32), nullptr);
  // With ten of 100352 bytes end to end, dropping one leaves 1048576 - 903168 = 145408 bytes, too
  // few for 150000. The two newest lie side by side and are enough.
  EXPECT_EQ(memory.evicted.size(), 2u);

  // Surfaces outlive the heap that they were in.
  heap.Announce(kHeapIndex);
  EXPECT_EQ(ranges(), 0u);
  // They are still in placed: losing the heap takes their block without a call to OnEvict, which
  // would fail here.
  for (const Resource* resource : memory.placed) EXPECT_EQ(resource->block, nullptr);
  memory.DeleteAll();
  // The heap that was announced again starts out empty and serves at once.
  EXPECT_NE(place(kPage, 32), nullptr);
}

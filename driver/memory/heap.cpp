/*
 * Divides a range of memory into blocks, lends them out, and evicts resources when room is short.
 * The blocks cover the heap without gaps in a list by offset; the free ones are also in a list by
 * size. HeapAllocate picks a free block in one of three ways and CutOut turns part of it into the
 * result, while HeapFree joins a block with its free neighbours. Freeing doesn't wait for the
 * engine, so the serials of the last use stay with the memory. Both entry points expect the device
 * lock.
 */
#include "driver/memory/heap.h"

#include <initializer_list>

#include "driver/chip/serials.h"
#include "driver/core/device_lock.h"

namespace {

// Boards have locks of their own; the ids count for all of them.
constinit uint32_t LastHeapId = 0, LastBlockId = 0;

// Bytes up to the next multiple of a power of two: offset 0x1234 with alignment 0x100 gives 0xCC,
// which leads to 0x1300. Offsets count from the heap's start, so an engine address is only as
// aligned as the heap's base allows.
constexpr uint32_t PaddingAt(uint32_t offset, uint32_t alignment) { return -offset & (alignment - 1); }

uint32_t EndOf(const CVidMemBlock* block) { return block->offset + block->size; }

}  // namespace

// ---- Blocks ---------------------------------------------------------------------------------------------------------

CVidMemBlock::CVidMemBlock(CVidMemHeap* heap)
    : heap(heap), id(__atomic_add_fetch(&LastBlockId, 1, __ATOMIC_RELAXED)) {}

// `offset` and `size` say what a block takes from the heap, `start` and `usableSize` where its
// data lies. Both addresses follow from `start`, so it has to be set through here.
void BlockSetStart(CVidMemBlock* block, uint32_t padding) {
  const CVidMemHeap* heap = block->heap;
  block->start = block->offset + padding;
  block->cpuAddress = heap->capabilities & kHeapIsMapped ? heap->cpuBase + block->start : nullptr;
  block->engineAddress = heap->capabilities & kHeapHasEngineRange ? heap->engineBase + block->start : 0;
}

BOOL BlockFits(const CVidMemBlock* block, uint32_t size, uint32_t alignment) {
  const uint32_t padding = PaddingAt(block->offset, alignment);
  // The padding is compared first; otherwise the subtraction could wrap around.
  return padding <= block->size && size <= block->size - padding;
}

// Looks for the lowest aligned place in the part of the block that lies within [low, high). A
// block 0x1000 to 0x5000 and a window from 0x2400 to 0x8000 give 0x3000 for size and alignment
// 0x1000. `place` may be written even when the result is FALSE.
BOOL BlockWindowFitLow(const CVidMemBlock* block, uint32_t low, uint32_t high, uint32_t size, uint32_t alignment,
                       uint32_t* place) {
  const uint32_t begin = block->start > low ? block->start : low;
  const uint32_t blockEnd = block->start + block->usableSize, end = blockEnd < high ? blockEnd : high;
  if (begin >= end) return FALSE;
  const uint32_t padding = PaddingAt(begin, alignment);
  *place = begin + padding;
  return padding <= end - begin && size <= end - begin - padding;
}

// The highest aligned place; the example of BlockWindowFitLow gives 0x4000 here. Rounding down can
// leave the window, hence the check at the end.
BOOL BlockWindowFitHigh(const CVidMemBlock* block, uint32_t low, uint32_t high, uint32_t size, uint32_t alignment,
                        uint32_t* place) {
  const uint32_t begin = block->start > low ? block->start : low;
  const uint32_t blockEnd = block->start + block->usableSize, end = blockEnd < high ? blockEnd : high;
  if (begin >= end || size > end - begin) return FALSE;
  *place = (end - size) & ~(alignment - 1);
  return *place >= begin;
}

void BlockWaitIdle(const CVidMemBlock* block, const MiniportShared* shared) {
  while (!FencePassed(shared, block->lastUse)) KernelPause("the last use of a memory block");
  while (!RetirePassed(shared, block->retireSerial)) KernelPause("the commands in a memory block");
}

// ---- Heaps ----------------------------------------------------------------------------------------------------------

CVidMemHeap::CVidMemHeap(uint32_t capabilities, uint32_t engineBase, uint8_t* cpuBase, uint32_t size)
    : capabilities(capabilities), size(size), engineBase(engineBase), cpuBase(cpuBase),
      id(__atomic_add_fetch(&LastHeapId, 1, __ATOMIC_RELAXED)) {}
CVidMemBlock* CVidMemHeap::HeapAllocateSimple(uint32_t, uint32_t) { return nullptr; }
uint32_t CVidMemHeap::HeapFreeBytes() { return 0; }
uint32_t CVidMemHeap::HeapLargestFree() { return 0; }

// Leaves the heap without blocks: HeapInit has to run before the first allocation.
CRegionHeap::CRegionHeap(Later, uint32_t capabilities, uint32_t engineBase, uint8_t* cpuBase, uint32_t size,
                         uint32_t granularity, CAdapter* adapter)
    : CVidMemHeap(capabilities, engineBase, cpuBase, size), granularity(granularity), adapter(adapter) {}

CRegionHeap::CRegionHeap(uint32_t capabilities, uint32_t engineBase, uint8_t* cpuBase, uint32_t size,
                         uint32_t granularity, CAdapter* adapter)
    : CRegionHeap(Later(), capabilities, engineBase, cpuBase, size, granularity, adapter) {
  HeapInit(this);
}

CRegionHeap::~CRegionHeap() {
  // The list by offset holds allocated blocks too, so pointers to them are dead after this.
  for (CRegionBlock *block = first, *next; block; block = next) {
    next = block->next;
    delete block;
  }
}

CRegionBlock* CRegionHeap::NewBlock() { return new CRegionBlock(this); }

CVidMemBlock* CRegionHeap::HeapAllocateSimple(uint32_t size, uint32_t alignment) {
  HeapRequest request;
  request.size = size;
  request.alignment = alignment;
  return HeapAllocate(this, request);
}

namespace {

// Largest first; a block goes in front of others of its own size. Its size must not change while
// it is in this list, or the searches that stop at the first block too small would miss some.
void InsertBySize(CRegionHeap* heap, CRegionBlock* block) {
  CRegionBlock *larger = nullptr, *smaller = heap->largest;
  while (smaller && smaller->size > block->size) {
    larger = smaller;
    smaller = smaller->smaller;
  }
  block->larger = larger;
  block->smaller = smaller;
  (larger ? larger->smaller : heap->largest) = block;
  if (smaller) smaller->larger = block;
}

void RemoveBySize(CRegionHeap* heap, CRegionBlock* block) {
  (block->larger ? block->larger->smaller : heap->largest) = block->smaller;
  if (block->smaller) block->smaller->larger = block->larger;
  block->larger = block->smaller = nullptr;
}

void LinkBetween(CRegionHeap* heap, CRegionBlock* previous, CRegionBlock* block, CRegionBlock* next) {
  block->previous = previous;
  block->next = next;
  (previous ? previous->next : heap->first) = block;
  if (next) next->previous = block;
}

// Expects a block that is in the list by offset but not in that by size, and leaves freeBytes to
// the caller. With `start` at `offset` and all of it usable, the window fits see the whole free
// block.
void MakeFree(CRegionHeap* heap, CRegionBlock* block, uint32_t offset, uint32_t size) {
  block->state = CVidMemBlock::Free;
  block->offset = offset;
  block->size = block->usableSize = size;
  BlockSetStart(block, 0);
  InsertBySize(heap, block);
}

// Makes [from, to) of a free block an allocated one; the rest stays free. Nothing has changed when memory is refused.
CRegionBlock* CutOut(CRegionHeap* heap, CRegionBlock* block, uint32_t from, uint32_t to, uint32_t start,
                     uint32_t size) {
  // Both records are made before any list changes, which is what lets a refusal leave the heap as
  // it was.
  CRegionBlock *before = nullptr, *after = nullptr;
  if (from > block->offset && !(before = heap->NewBlock())) return nullptr;
  if (to < EndOf(block) && !(after = heap->NewBlock())) {
    delete before;
    return nullptr;
  }

  RemoveBySize(heap, block);
  for (CRegionBlock* rest : {before, after}) {
    if (!rest) continue;
    // The engine may still be using memory that was freed, so the rests keep the serials of the
    // block they come from.
    rest->lastUse = block->lastUse;
    rest->retireSerial = block->retireSerial;
  }
  // The rests are measured by the block's old offset and size, which therefore change only
  // afterwards. Cutting 0x4000 to 0x6000 out of 0 to 0x10000 leaves 0 to 0x4000 and 0x6000 to
  // 0x10000 free.
  if (before) {
    LinkBetween(heap, block->previous, before, block);
    MakeFree(heap, before, block->offset, from - block->offset);
  }
  if (after) {
    LinkBetween(heap, block, after, block->next);
    MakeFree(heap, after, to, EndOf(block) - to);
  }

  block->state = CVidMemBlock::Allocated;
  block->offset = from;
  block->size = to - from;
  block->usableSize = size;
  BlockSetStart(block, start - from);
  // Padding and rounding count as used: this is the whole cut, not the requested size.
  heap->freeBytes -= block->size;
  return block;
}

uint32_t GranuleBelow(const CRegionHeap* heap, uint32_t offset) { return offset & ~(heap->granularity - 1); }
uint32_t GranuleAbove(const CRegionHeap* heap, uint32_t offset) { return AlignUp(offset, heap->granularity); }

// Both flags put the data at the high end of the chosen block; only HighestBlock also prefers the
// block with the highest offset.
constexpr uint32_t kAtHighEnd = HeapRequest::HighEnd | HeapRequest::HighestBlock;

bool IsBetter(const CRegionBlock* block, const CRegionBlock* best, const HeapRequest& request) {
  if (!best) return true;
  return request.flags & HeapRequest::HighestBlock ? block->offset > best->offset : block->offset < best->offset;
}

// The list by size runs downwards, so the search ends at the first block that is too small.
// Without HighestBlock or LowestBlock the first fit is taken, which is the largest block that the
// alignment permits.
CRegionBlock* HeapAllocGeneral(CRegionHeap* heap, const HeapRequest& request) {
  CRegionBlock* best = nullptr;
  for (CRegionBlock* block = heap->largest; block && block->size >= request.size; block = block->smaller) {
    if (!BlockFits(block, request.size, request.alignment)) continue;
    if (IsBetter(block, best, request)) best = block;
    if (!(request.flags & (HeapRequest::HighestBlock | HeapRequest::LowestBlock))) break;
  }
  if (!best) return nullptr;

  // A rest of one granule isn't worth a block.
  const uint32_t begin = best->offset, end = EndOf(best);
  if (request.flags & kAtHighEnd) {
    // With granularity 0x1000, alignment 0x100 and size 0x1800, an end at 0x10000 gives start
    // 0xE000. If the free block begins at 0xD000, just one granule would remain, so the result
    // takes that as well.
    const uint32_t start = GranuleBelow(heap, (end - request.size) & ~(request.alignment - 1));
    return CutOut(heap, best, start - begin > heap->granularity ? start : begin, end, start, request.size);
  }
  // Padding in front of the data stays part of the block; only what lies behind can become a rest.
  const uint32_t start = begin + PaddingAt(begin, request.alignment);
  const uint32_t to = GranuleAbove(heap, start + request.size);
  return CutOut(heap, best, begin, end - to > heap->granularity ? to : end, start, request.size);
}

// The first block that ends behind the wanted offset is the one that contains it. An occupied
// place gives null, and the request's alignment isn't applied to the offset.
CRegionBlock* HeapAllocFixed(CRegionHeap* heap, const HeapRequest& request) {
  CRegionBlock* block = heap->first;
  while (block && EndOf(block) <= request.fixedOffset) block = block->next;
  if (!block || block->state != CVidMemBlock::Free || request.size > EndOf(block) - request.fixedOffset) return nullptr;
  // Rounding outwards stays inside the free block, because all cuts, and the heap's size, are
  // multiples of the granularity.
  return CutOut(heap, block, GranuleBelow(heap, request.fixedOffset),
                GranuleAbove(heap, request.fixedOffset + request.size), request.fixedOffset, request.size);
}

// ---- Regions

template <class Act>
void ForRegionsOf(CRegionHeap* heap, uint32_t start, uint32_t size, Act act) {
  // Ranges are half open, so a block that ends where a region starts doesn't touch it. Regions
  // with a common usage record call `act` on it once each. CountUsage and UncountUsage agree only
  // if no region is added while a block with usage bits is in use.
  for (uint32_t i = 0; i < heap->regionCount; ++i) {
    const HeapRegion& region = heap->regions[i];
    if (start < region.end && region.start < start + size) act(region.usage);
  }
}

// Every region that the range touches has a say: usages 0b0110 in one of them against an allowed
// mask of 0b0010 refuse the place.
bool MayHold(CRegionHeap* heap, uint32_t start, const HeapRequest& request) {
  uint32_t held = 0;
  ForRegionsOf(heap, start, request.size, [&](const HeapRegion* usage) { held |= usage->usageMask; });
  return !(held & ~request.allowedMask);
}

void CountUsage(CRegionHeap* heap, const CRegionBlock* block) {
  ForRegionsOf(heap, block->start, block->usableSize, [block](HeapRegion* usage) {
    usage->usageMask |= block->usageBits;
    // Clears the lowest set bit each round: bits 0b101 raise counts 0 and 2.
    for (uint32_t bits = block->usageBits; bits; bits &= bits - 1) ++usage->usageCounts[__builtin_ctz(bits)];
  });
}

void UncountUsage(CRegionHeap* heap, CRegionBlock* block) {
  ForRegionsOf(heap, block->start, block->usableSize, [block](HeapRegion* usage) {
    // A usage leaves the mask only with the last block that has it.
    for (uint32_t bits = block->usageBits; bits; bits &= bits - 1)
      if (--usage->usageCounts[__builtin_ctz(bits)] == 0) usage->usageMask &= ~(bits & -bits);
  });
  // The record may live on and next serve HeapAllocGeneral, which sets no usage bits; old ones
  // would then be uncounted a second time.
  block->usageBits = 0;
}

// Prefers a place wholly inside the region, then one that spills below, then one above, as far as
// `spill` allows. Spilling uses only free blocks that overlap the region; others aren't looked at.
CRegionBlock* HeapAllocRegion(CRegionHeap* heap, const HeapRequest& request) {
  if (request.region >= heap->regionCount) return nullptr;
  const HeapRegion& region = heap->regions[request.region];
  // A foreign usage in the region refuses the request altogether, spilling included.
  if (region.usage->usageMask & ~request.allowedMask) return nullptr;

  const uint32_t size = request.size, alignment = request.alignment;
  CRegionBlock *inside = nullptr, *below = nullptr, *above = nullptr;
  uint32_t place;
  // Records candidates as a side effect and returns true only for a fit inside. `place` is mere
  // scratch space here.
  const auto isInside = [&](CRegionBlock* free) {
    if (free->offset >= region.end || EndOf(free) <= region.start || !BlockFits(free, size, alignment)) return false;
    if (BlockWindowFitLow(free, region.start, region.end, size, alignment, &place)) {
      if (IsBetter(free, inside, request)) inside = free;
      return true;
    }
    // One at most reaches across each end of the region.
    if (BlockWindowFitLow(free, 0, region.end, size, alignment, &place)) below = free;
    if (BlockWindowFitLow(free, region.start, heap->size, size, alignment, &place)) above = free;
    return false;
  };
  // Thousands of blocks may be in use, or thousands free. So both lists are walked in step: the one that ends first has
  // shown every block that could serve.
  CRegionBlock *byOffset = heap->first, *bySize = heap->largest;
  while (byOffset && byOffset->offset < region.end && bySize && bySize->size >= size) {
    // In order of offset the first fit inside is also the lowest, so only HighestBlock has to go
    // on.
    if (byOffset->state == CVidMemBlock::Free && isInside(byOffset) && !(request.flags & HeapRequest::HighestBlock))
      break;
    // Called for what it records; a fit found by size says nothing about the blocks not yet seen.
    isInside(bySize);
    byOffset = byOffset->next;
    bySize = bySize->smaller;
  }

  CRegionBlock* block = inside;
  if (inside) {
    auto fit = request.flags & kAtHighEnd ? BlockWindowFitHigh : BlockWindowFitLow;
    // The search has overwritten `place` since, so it is computed again for the chosen block.
    fit(inside, region.start, region.end, size, alignment, &place);
  }
  // What spills lies as close to the region as it can. Images that are larger than that lie side by side, if they may:
  // gaps between them would have room for none of their size.
  const bool isLarger = size > region.end - region.start;
  // Sets `place` as it tests. The last call made is the one that succeeded, so the cut below uses
  // its value.
  const auto fitsBelow = [&](auto fit) {
    return fit(below, 0, region.end, size, alignment, &place) && MayHold(heap, place, request);
  };
  if (!block && below && (request.spill & HeapRequest::Below) &&
      ((isLarger && fitsBelow(BlockWindowFitLow)) || fitsBelow(BlockWindowFitHigh)))
    block = below;
  if (!block && above && (request.spill & HeapRequest::Above) &&
      BlockWindowFitLow(above, region.start, heap->size, size, alignment, &place) && MayHold(heap, place, request))
    block = above;
  if (!block) return nullptr;

  // A gap in front smaller than this stays with the block. With granularity 0x1000 and alignment
  // 0x4000, a free block at 0x1000 and data at 0x4000 leave 0x3000, which isn't split off; data at
  // 0x8000 leaves 0x7000, which is.
  const uint32_t step = alignment > heap->granularity ? alignment : heap->granularity;
  const uint32_t from = place - block->offset < step ? block->offset : GranuleBelow(heap, place);
  block = CutOut(heap, block, from, GranuleAbove(heap, place + size), place, size);
  if (!block) return nullptr;
  // Counting needs the final `start` and `usableSize`, which CutOut has just set.
  block->usageBits = request.usageBits;
  CountUsage(heap, block);
  return block;
}

// ---- Freeing

// The later one of two serials; 0 stands for no use at all.
uint32_t LaterSerial(uint32_t a, uint32_t b, uint32_t issued) {
  // If one is 0, a | b is the other one: 0 and 7 give 7.
  if (!a || !b) return a | b;
  return SerialPassed(a, b, issued) ? b : a;
}

// `next` lies right behind `block`; neither is in the list by size.
void Merge(CRegionHeap* heap, CRegionBlock* block, CRegionBlock* next) {
  const MiniportShared* shared = heap->adapter->shared;
  // kUnfencedUse is a mark and not a serial, so it wins over any serial instead of being compared.
  const bool isUnfenced = block->lastUse == kUnfencedUse || next->lastUse == kUnfencedUse;
  block->lastUse = isUnfenced ? kUnfencedUse : LaterSerial(block->lastUse, next->lastUse, shared->fenceSerial);
  block->retireSerial = LaterSerial(block->retireSerial, next->retireSerial, shared->retireSerial);
  block->size += next->size;
  block->next = next->next;
  if (next->next) next->next->previous = block;
  delete next;
}

}  // namespace

// Meant to run once for a heap, since it replaces the start of the block list. A size of zero
// succeeds without a block, and every allocation then finds nothing.
BOOL HeapInit(CRegionHeap* heap) {
  if (!IsPowerOfTwo(heap->granularity) || heap->size % heap->granularity) return FALSE;
  if (heap->size) {
    CRegionBlock* block = heap->NewBlock();
    if (!block) return FALSE;
    LinkBetween(heap, nullptr, block, nullptr);
    MakeFree(heap, block, 0, heap->size);
  }
  heap->freeBytes = heap->size;
  return heap->ready = TRUE;
}

CVidMemBlock* HeapAllocate(CRegionHeap* heap, const HeapRequest& request) {
  DevLockExpect(heap->adapter);
  // The masks used for rounding work only with a power of two.
  if (!request.size || !IsPowerOfTwo(request.alignment)) return nullptr;
  if (request.flags & HeapRequest::Fixed) return HeapAllocFixed(heap, request);
  if (request.flags & HeapRequest::InRegion) return HeapAllocRegion(heap, request);
  return HeapAllocGeneral(heap, request);
}

// The caller's pointer is dead afterwards, since the block may have been merged into the one
// before it.
void CRegionHeap::HeapFree(CRegionBlock* block) {
  DevLockExpect(adapter);
  if (block->state != CVidMemBlock::Allocated) return;
  UncountUsage(this, block);
  // Has to come before the merging: 0x2000 freed next to 0x6000 free bytes adds 0x2000, whereas
  // the merged size would count the neighbour twice.
  freeBytes += block->size;

  if (CRegionBlock* after = block->next; after && after->state == CVidMemBlock::Free) {
    // A neighbour leaves the list by size before Merge changes its size or deletes it.
    RemoveBySize(this, after);
    Merge(this, block, after);
  }
  if (CRegionBlock* before = block->previous; before && before->state == CVidMemBlock::Free) {
    RemoveBySize(this, before);
    Merge(this, before, block);
    block = before;
  }
  MakeFree(this, block, block->offset, block->size);
}

void CRegionBlock::Release() { static_cast<CRegionHeap*>(heap)->HeapFree(this); }

uint32_t HeapAddRegion(CRegionHeap* heap, uint32_t start, uint32_t size, uint32_t sharedWith) {
  if (heap->regionCount == CRegionHeap::kMaxRegions) return kHeapUnlimited;
  HeapRegion& region = heap->regions[heap->regionCount];
  region.start = start;
  region.end = start + size;
  // Copies the pointer of the other region, so a chain of shared regions ends at one record. An
  // index that isn't in use yet gives the region its own. The pointer leads into the heap itself,
  // which therefore must not be moved.
  region.usage = sharedWith < heap->regionCount ? heap->regions[sharedWith].usage : &region;
  return heap->regionCount++;
}

// Counts only the part of a free block inside the region: 0x6000 to 0xA000 adds 0x2000 to a region
// that starts at 0x8000. The sum may be scattered, so a request of that size can still fail.
uint32_t HeapRegionFreeBytes(const CRegionHeap* heap, uint32_t region) {
  if (region >= heap->regionCount) return 0;
  const uint32_t start = heap->regions[region].start, end = heap->regions[region].end;
  uint32_t bytes = 0;
  for (const CRegionBlock* block = heap->first; block && block->offset < end; block = block->next) {
    if (block->state != CVidMemBlock::Free || EndOf(block) <= start) continue;
    bytes += (EndOf(block) < end ? EndOf(block) : end) - (block->offset > start ? block->offset : start);
  }
  return bytes;
}

// ---- Managers -------------------------------------------------------------------------------------------------------

CVidMemManager::CVidMemManager(CVidMemHeap* heap) : heap(heap) {
  ResourceListInit(&evictable);
  ResourceListInit(&pinned);
}

CVidMemManager::~CVidMemManager() {
  for (CGpuResource* list : {&evictable, &pinned}) {
    // The head is a resource itself, and a list is empty when its head points to itself.
    while (list->next != list) {
      CGpuResource* resource = list->next;
      // Heaps of pages don't know their blocks: these have to go back now.
      VidMemFreeResource(resource);
      ResourceListUnlink(resource);
      delete resource;
    }
  }
}

void HeapAddResident(CVidMemManager* manager, CGpuResource* resource) {
  // HeapEvictFor walks only the evictable list, so what lands in the other one stays.
  CGpuResource* list = resource->request.evictable ? &manager->evictable : &manager->pinned;
  ResourceListInsert(list->next, resource);
}

// Evicts until one free block has `size` bytes. Alignment and regions aren't considered, so the
// allocation can still fail after TRUE; and if nobody agrees to go, the result is FALSE whatever
// is free.
BOOL HeapEvictFor(CVidMemManager* manager, uint32_t size) {
  BOOL evicted = FALSE;
  for (CGpuResource *resource = manager->evictable.next, *next; resource != &manager->evictable; resource = next) {
    if (evicted && manager->heap->HeapLargestFree() >= size) break;
    const bool agrees = resource->OnEvict();
    // Read after OnEvict, so that changes it makes to the list are seen, and before the resource
    // gives its memory back.
    next = resource->next;
    if (!agrees) continue;
    GpuResourceGiveBack(resource);
    evicted = TRUE;
  }
  return evicted && manager->heap->HeapLargestFree() >= size;
}

// Splits the heap into regions that alternate between two banks, where all regions of a bank share
// one usage record. The manager's heap must be a CRegionHeap. Regions added before a failure
// remain.
BOOL VidMemSplitBanks(CBankedHeapManager* manager) {
  auto* heap = static_cast<CRegionHeap*>(manager->heap);
  const uint32_t bankBytes = IsLaterChip(heap->adapter->chipWord) ? 8u << 20 : 16u << 20;
  uint32_t shared[2] = {kHeapUnlimited, kHeapUnlimited};
  for (uint32_t offset = 0; offset < heap->size;) {
    // The bank follows from the engine address, not the offset, so the first region may be
    // shorter. With banks of 8 MB, a base at 4 MB and a size of 20 MB, the regions are 4 MB in
    // bank 0, 8 MB in bank 1 and 8 MB in bank 0.
    const uint32_t address = heap->engineBase + offset, bank = address / bankBytes & 1;
    uint32_t bytes = bankBytes - address % bankBytes;
    if (bytes > heap->size - offset) bytes = heap->size - offset;
    const uint32_t region = HeapAddRegion(heap, offset, bytes, shared[bank]);
    if (region == kHeapUnlimited || !manager->banks[bank].Append(region)) return FALSE;
    if (shared[bank] == kHeapUnlimited) shared[bank] = region;
    offset += bytes;
  }
  return TRUE;
}

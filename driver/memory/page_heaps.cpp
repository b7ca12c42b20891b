/*
 * Provides blocks from system or driver memory, cached bus pages, process memory and the engine's
 * virtual range. An allocation makes a block that records where its memory came from, and Release
 * or HeapFree uses that record to return it the same way. Page blocks wait for the engine before
 * their memory is freed, cached or left to its owner. The virtual heap takes a range of offsets
 * first and then puts pages behind it; freeing goes in reverse.
 */
#include "driver/memory/page_heaps.h"

#include "driver/core/board_memory.h"
#include "driver/core/device_lock.h"
#include "driver/core/node_list.h"
#include "platform/sizes.h"

namespace {

// 0 when the size isn't one.
uint32_t PagesFor(uint64_t bytes) {
  // The upper limit keeps the rounding below from overflowing 32 bits. Callers take 0 as failure,
  // which also covers empty requests.
  return bytes == 0 || bytes > 0xFFFFFFFF - kPageBytes ? 0
                                                       : (static_cast<uint32_t>(bytes) + kPageBytes - 1) / kPageBytes;
}

}  // namespace

// ---- System pages ---------------------------------------------------------------------------------------------------

CVidMemBlock* CSysPageHeap::HeapAllocateSimple(uint32_t size, uint32_t alignment) {
  DevLockExpect(adapter);
  // The alignment - 1 spare bytes let the start move up to an aligned address. The sum is 64 bits
  // wide, and since PagesFor refuses large ones, the 32-bit sum for DevAlloc can't wrap.
  const uint32_t pages = IsPowerOfTwo(alignment) && size ? PagesFor(uint64_t{size} + alignment - 1) : 0;
  auto* block = pages ? new CSysPageBlock(this) : nullptr;
  if (!block) return nullptr;

  uint32_t busAddress = 0;
  if (source == PageSource::DriverMemory) block->memory = DevAlloc(size + alignment - 1);
  else if (!AllocSysPagesType34(adapter, pages, &block->memory, &busAddress)) block->memory = nullptr;
  if (!block->memory) {
    delete block;
    return nullptr;
  }

  const uint32_t address = reinterpret_cast<uint32_t>(block->memory);
  block->state = CVidMemBlock::Allocated;
  block->size = pages * kPageBytes;
  block->usableSize = size;
  // Here start is a CPU address, not an offset in a heap. Memory at 0x10008010 with alignment
  // 0x100 starts at 0x10008100, so the engine address moves by the same 0xF0.
  block->start = AlignUp(address, alignment);
  block->cpuAddress = reinterpret_cast<uint8_t*>(block->start);
  block->engineAddress = busAddress + block->start - address;
  return block;
}

void CSysPageBlock::Release() {
  auto* owner = static_cast<CSysPageHeap*>(heap);
  DevLockExpect(owner->adapter);
  BlockWaitIdle(this, owner->adapter->shared);
  if (owner->source == PageSource::DriverMemory) DevFree(memory);
  else FreeSysPagesType34(owner->adapter, memory);
  delete this;
}

// ---- Bus pages ------------------------------------------------------------------------------------------------------

namespace {

void TakeFromCache(CBusPageHeap* heap, CBusPageBlock* block) {
  Unlink(&heap->cached, block);
  heap->cachedBytes -= block->size;
}

void ShrinkCache(CBusPageHeap* heap, uint32_t bytes) {
  // cachedBytes must equal the sum of the listed sizes: it alone tells the loop that there is a
  // first block. The pages were idle before they were cached, so nothing waits here.
  while (heap->cachedBytes > bytes) {
    CBusPageBlock* oldest = heap->cached.first;
    TakeFromCache(heap, oldest);
    FreeSysPages(heap->adapter, oldest->cpuAddress);
    delete oldest;
  }
}

}  // namespace

CBusPageHeap::~CBusPageHeap() { ShrinkCache(this, 0); }

CVidMemBlock* CBusPageHeap::HeapAllocateSimple(uint32_t size, uint32_t alignment) {
  DevLockExpect(adapter);
  if (!IsPowerOfTwo(alignment)) return nullptr;
  // Rounds the size up to the alignment before counting pages: 5000 bytes at 4096 become 8192. A
  // size of 0 stays 0 and fails.
  const uint32_t pages = PagesFor((uint64_t{size} + alignment - 1) & ~uint64_t{alignment - 1});
  if (!pages) return nullptr;

  // Only an exact size in pages matches, newest first. A reused block keeps its addresses and
  // size, and its old contents aren't cleared.
  CBusPageBlock* block = cached.last;
  while (block && block->size != pages * kPageBytes) block = block->previous;
  if (block) {
    TakeFromCache(this, block);
  } else {
    block = new CBusPageBlock(this);
    if (!block) return nullptr;
    void* memory;
    if (!AllocSysPages(adapter, pages, &memory, &block->engineAddress)) {
      delete block;
      return nullptr;
    }
    block->cpuAddress = static_cast<uint8_t*>(memory);
    block->size = pages * kPageBytes;
  }
  block->state = CVidMemBlock::Allocated;
  block->usableSize = size;
  return block;
}

CVidMemBlock* BusPageHeapAllocateGiven(CBusPageHeap* heap, uint32_t size, uint32_t busAddress, uint8_t* cpuAddress) {
  const uint32_t pages = PagesFor(size);
  auto* block = pages ? new CBusPageBlock(heap) : nullptr;
  if (!block) return nullptr;
  block->state = CVidMemBlock::GivenMemory;
  block->size = pages * kPageBytes;
  block->usableSize = size;
  block->cpuAddress = cpuAddress;
  block->engineAddress = busAddress;
  return block;
}

void CBusPageBlock::Release() {
  auto* owner = static_cast<CBusPageHeap*>(heap);
  DevLockExpect(owner->adapter);
  // Given memory waits too, because its owner may free it once this returns.
  BlockWaitIdle(this, owner->adapter->shared);
  if (state == GivenMemory) {
    delete this;
    return;
  }
  state = Free;
  // The block joins as the newest, yet the shrinking below can delete it as well: with 4 MB cached
  // and a block of 20 MB, the total of 24 MB exceeds 16 MB, the old block goes, and then this one.
  // Nothing may touch the block after that.
  LinkLast(&owner->cached, this);
  owner->cachedBytes += size;
  // Programs whose buffers have another size each time would have all of the machine's memory in the end.
  ShrinkCache(owner, CBusPageHeap::kMostCached);
}

// ---- Memory of processes --------------------------------------------------------------------------------------------

namespace {

DD_SURFACE_LOCAL* SurfaceOf(uint32_t userWord) { return reinterpret_cast<DD_SURFACE_LOCAL*>(userWord); }

void FreeUserMemory(uint32_t userWord, void* memory) {
  if (userWord) EngFreePrivateUserMem(SurfaceOf(userWord), memory);
  else EngFreeUserMem(memory);
}

}  // namespace

CVidMemBlock* UserMemHeapAllocate(CUserMemHeap* heap, uint32_t size, uint32_t alignment, uint32_t userWord,
                                  uint32_t client) {
  if (!size || size > 0x7FFFFFFF || !IsPowerOfTwo(alignment) || (client && !userWord)) return nullptr;
  auto* block = new CUserMemBlock(heap);
  if (!block) return nullptr;
  block->size = block->usableSize = size;
  block->userWord = userWord;
  // Nothing is allocated: cpuAddress stays null and isOurs 0, so Release leaves the surface's
  // memory alone. ClientMemoryAddress finds it through userWord, which is why a client needs one.
  if (client) {
    block->state = CVidMemBlock::ClientMemory;
    return block;
  }

  const uint32_t bytes = size + kGuardBytes;
  void* memory = userWord ? EngAllocPrivateUserMem(SurfaceOf(userWord), bytes, kUserMemoryTag)
                          : EngAllocUserMem(bytes, kUserMemoryTag);
  block->cpuAddress = static_cast<uint8_t*>(memory);
  // The guard lies directly behind the requested bytes, where Release looks for it through
  // usableSize. A block without its guard couldn't be recognised later, so a failed copy undoes
  // the allocation.
  if (!memory || !KernelCopyToUser(block->cpuAddress + size, kUserMemoryGuard, kGuardBytes)) {
    if (memory) FreeUserMemory(userWord, memory);
    delete block;
    return nullptr;
  }
  block->state = CVidMemBlock::Allocated;
  block->isOurs = 1;
  return block;
}

uint8_t* ClientMemoryAddress(const CUserMemBlock* block) {
  struct SurfaceRecord {
    uint32_t reserved[2];
    uint8_t* memory;
  };
  return (*reinterpret_cast<const SurfaceRecord* const*>(block->userWord))->memory;
}

// If the guard is missing, the memory is left as it is and just the block goes.
void CUserMemBlock::Release() {
  // Without a surface nobody says whose memory it was. In another process something else may lie there, but no guard.
  if (isOurs && (userWord || GuardCompare(cpuAddress + usableSize, kUserMemoryGuard)))
    FreeUserMemory(userWord, cpuAddress);
  delete this;
}

// ---- Engine virtual memory ------------------------------------------------------------------------------------------

CVirtualHeap::CVirtualHeap(CEnginePageTable* table)
    : CRegionHeap(Later(), kHeapHasEngineRange, 0, nullptr, table->size, kPageBytes, table->adapter), table(table) {
  // NewBlock is virtual, and during the base constructor a call would reach CRegionHeap's version.
  // The casts to CVirtualBlock need blocks made by this class.
  HeapInit(this);
}

CRegionBlock* CVirtualHeap::NewBlock() { return new CVirtualBlock(this); }

CVidMemBlock* CVirtualHeap::HeapAllocateSimple(uint32_t size, uint32_t alignment) {
  return VirtualHeapAllocate(this, size, alignment, 0);
}

CVidMemBlock* VirtualHeapAllocate(CVirtualHeap* heap, uint32_t size, uint32_t alignment, uint32_t kind) {
  HeapRequest request;
  request.size = size;
  request.alignment = alignment;
  request.flags = HeapRequest::LowestBlock;
  auto* block = static_cast<CVirtualBlock*>(HeapAllocate(heap, request));
  if (!block) return nullptr;

  uint32_t allocated = 0;
  block->pageHandle = MiniportAllocHeapPages(heap->adapter, block->size, kind, &block->frameList, &allocated);
  if (block->pageHandle) {
    const auto* frames = reinterpret_cast<const uint32_t*>(block->frameList);
    // Too few pages count as failure, since the whole block gets mapped, including what rounding
    // added to the request.
    if (frames && allocated >= block->size && PageTableMap(heap->table, block->offset, block->size, frames, TRUE))
      return block;
    MiniportFreeHeapPages(heap->adapter, block->frameList, block->pageHandle);
    block->pageHandle = 0;
  }
  // The base version is called by name because this class's HeapFree would unmap the range and
  // free the pages a second time.
  heap->CRegionHeap::HeapFree(block);
  return nullptr;
}

void CVirtualHeap::HeapFree(CRegionBlock* block) {
  auto* own = static_cast<CVirtualBlock*>(block);
  // Unmapping comes first, so the table never points to pages that have been given back. The
  // offsets become available last, when nothing is mapped there any more.
  PageTableUnmap(table, own->offset, own->size);
  MiniportFreeHeapPages(adapter, own->frameList, own->pageHandle);
  own->pageHandle = 0;
  CRegionHeap::HeapFree(block);
}

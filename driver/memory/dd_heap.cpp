/*
 * Takes ranges for the driver from a heap that the graphics engine manages, and replaces the heap
 * object when the engine reports where that heap lies. A range passes through three steps: the
 * engine's allocator grants it, the miniport maps it for the CPU, and the registry learns of the
 * mapping. Releasing a block waits for the board and then undoes them. An update takes the
 * previous heap out of the memory layout before it offers the new one.
 */
#include "driver/memory/dd_heap.h"

#include "driver/core/buffer_registry.h"
#include "driver/core/device_lock.h"
#include "driver/core/requests.h"

#include "driver/memory/vidmem_layout.h"

namespace {

struct CDdBlock final : CVidMemBlock {
  explicit CDdBlock(CDdHeap* heap) : CVidMemBlock(heap) {}
  void Release() override;

  // VidMemFree wants the address in this form, so the block keeps it beside its offset.
  uint32_t runtimeAddress = 0;
};

void DdHeapFreeRange(CDdHeap* heap, uint32_t runtimeAddress, uint8_t* mapped, uint32_t size) {
  VidMemFree(heap->entry->lpHeap, runtimeAddress);
  if (!mapped) return;
  const uint32_t request[] = {reinterpret_cast<uint32_t>(mapped), size};
  MiniportRequest(heap->pdev->miniport, kRequestUnmapNonLocalRange, request, nullptr);
  UndeclareBuffer(heap->pdev->adapter->bufferRegistry, mapped);
}

CVidMemBlock* DdHeapAllocate(CDdHeap* heap, uint32_t size, uint32_t alignment) {
  DevLockExpect(heap->pdev->adapter);
  if (!IsPowerOfTwo(alignment)) return nullptr;
  auto* block = new CDdBlock(heap);
  if (!block) return nullptr;

  SURFACEALIGNMENT start = {alignment, 0, 0, 0};
  LONG pitch = 0;
  auto* entry = const_cast<VIDEOMEMORY*>(heap->entry);
  const uint32_t runtimeAddress = HeapVidMemAllocAligned(entry, size, 1, &start, &pitch);
  if (!runtimeAddress) {
    delete block;
    return nullptr;
  }
  // The offset carries over from one base to the other: with linearBase 0xE0000000 and deviceBase
  // 0xD0000000, 0xE0012000 gives offset 0x12000 and engine address 0xD0012000.
  const uint32_t offset = runtimeAddress - heap->linearBase;
  const uint32_t engineAddress = heap->deviceBase + offset;
  const uint32_t request[] = {engineAddress, 0, size, 0};
  uint8_t* mapped = nullptr;
  if (!MiniportRequest(heap->pdev->miniport, kRequestMapNonLocalRange, request, &mapped)) mapped = nullptr;
  if (!mapped ||
      !DeclareBuffer(heap->pdev->adapter->bufferRegistry, mapped, engineAddress, size, MemoryKind::Bus)) {
    // With `mapped` null only the range itself goes back.
    DdHeapFreeRange(heap, runtimeAddress, mapped, size);
    delete block;
    return nullptr;
  }

  block->runtimeAddress = runtimeAddress;
  block->offset = block->start = offset;
  block->size = block->usableSize = size;
  block->cpuAddress = mapped;
  block->engineAddress = engineAddress;
  block->state = CVidMemBlock::Allocated;
  return block;
}

void CDdBlock::Release() {
  auto* owner = static_cast<CDdHeap*>(heap);
  // Once freed, the range can be granted to somebody else, so the board has to be done with it
  // first.
  if (state == Allocated) {
    BlockWaitIdle(this, owner->pdev->shared);
    DdHeapFreeRange(owner, runtimeAddress, cpuAddress, size);
  }
  delete this;
}

}  // namespace

// fpEnd is the last byte of the heap, hence the + 1. The CPU base is null because each block gets
// a mapping of its own.
CDdHeap::CDdHeap(BOOL* ok, CPdev* pdev, const VIDEOMEMORY* entry, uint32_t linearBase, uint32_t deviceBase)
    : CVidMemHeap(kHeapHasEngineRange | kHeapIsMapped, deviceBase, nullptr, entry->fpEnd - entry->fpStart + 1),
      pdev(pdev), entry(entry), linearBase(linearBase), deviceBase(deviceBase) {
  *ok = ready = entry->lpHeap && entry->fpEnd > entry->fpStart;
}

CVidMemBlock* CDdHeap::HeapAllocateSimple(uint32_t size, uint32_t alignment) {
  return DdHeapAllocate(this, size, alignment);
}

void DdHeapRemove(CPdev* pdev) {
  CDdHeap* heap = pdev->ddHeap;
  if (!heap) return;
  pdev->ddHeap = nullptr;
  // A later device of the head may have its own heap there by now.
  CVidMemLayout* layout = pdev->vidMem->layout;
  HeadMemRecord* head = layout->Head(pdev->headIndex);
  if (head && head->managers[kDdHeap] && head->managers[kDdHeap]->heap == heap)
    VidMemSetNonLocalHeap(layout, pdev->headIndex, nullptr);
  delete heap;
}

DWORD DdUpdateNonLocalHeap(DD_UPDATENONLOCALHEAPDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  DdDeviceMemory* memory = pdev->ddMemory;
  if (!memory->nonLocalHeap || data->dwHeap != memory->nonLocalHeapIndex) return DDHAL_DRIVER_HANDLED;

  // The old heap goes even when the new one can't be set up; the device is then without one until
  // a later update succeeds.
  DdHeapRemove(pdev);
  BOOL ok = FALSE;
  auto* heap = new CDdHeap(&ok, pdev, memory->nonLocalHeap, data->fpGARTLin, data->fpGARTDev);
  if (heap && ok && VidMemSetNonLocalHeap(pdev->vidMem->layout, pdev->headIndex, heap)) pdev->ddHeap = heap;
  else delete heap;
  return DDHAL_DRIVER_HANDLED;
}

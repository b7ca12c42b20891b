// The CPU's way to the memory of a resource.
#include "driver/chip/registers.h"
#include "driver/chip/serials.h"
#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/memory/page_heaps.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"

namespace {

// What is rare stays out of the ordinary way.
__attribute__((noinline, cold)) ApertureView* SharedView(CGpuResource* resource) {
  return GpuResourceAperture(resource);
}
__attribute__((noinline, cold)) void WriteBack(ApertureView* view) { ApertureUnbind(view->slots, view); }

ApertureView* LockedView(CGpuResource* resource) { return resource->parent ? SharedView(resource) : resource->view; }

// Memory of a process ends in a guard, by which writes behind the data show up.
uint8_t* GuardedAddress(CVidMemBlock* block) {
  if (block->state == CVidMemBlock::ClientMemory) {
    uint8_t* memory = ClientMemoryAddress(static_cast<CUserMemBlock*>(block));
    if (!ProbeUserBuffer(memory, block->usableSize + kGuardBytes) ||
        !KernelCopyToUser(memory + block->usableSize, kUserMemoryGuard, kGuardBytes))
      return nullptr;
    block->cpuAddress = memory;
    block->state = CVidMemBlock::Allocated;
  }
  return GuardCompare(block->cpuAddress + block->usableSize, kUserMemoryGuard) ? block->cpuAddress : nullptr;
}

}  // namespace

AddressSpace MemoryKindClass(MemoryKind kind) {
  switch (kind) {
    case MemoryKind::NonLocal:
    case MemoryKind::DdNonLocal: return AddressSpace::NonLocal;
    case MemoryKind::Bus: return AddressSpace::Bus;
    default: return AddressSpace::Local;
  }
}

BOOL ApertureViewLock(ApertureView* view, uint32_t* apertureOffset, uint8_t** cpuAddress, uint32_t access) {
  // The copy of a staged view is written back at the end unless all of its locks only read.
  if (access != kViewAccessRead) view->flags &= ~kViewReadOnly;
  if (!view->region) {
    view->flags &= ~(kViewWriteOnly | kViewReadOnly);
    if (access == kViewAccessWrite) view->flags |= kViewWriteOnly;
    if (access == kViewAccessRead) view->flags |= kViewReadOnly;
    if (!ApertureBind(view->slots, view)) return FALSE;
  }
  view->unlocked = 0;
  ++view->lockCount;
  bool isStaged = view->slot == ApertureView::kStaged;
  if (apertureOffset) *apertureOffset = isStaged ? 0xFFFFFFFF : view->region->engineAddress + view->regionOffset;
  if (cpuAddress) *cpuAddress = view->region->cpuAddress + view->regionOffset;
  return TRUE;
}

void ApertureViewUnlock(ApertureView* view) {
  if (view->lockCount > 0) --view->lockCount;
  if (view->lockCount > 0) return;
  view->unlocked = 1;
  // Other views stay bound until somebody needs their place.
  if (view->slot == ApertureView::kStaged) WriteBack(view);
}

// Most calls find the engine idle and the view bound: that way is one piece of code.
__attribute__((flatten)) uint8_t* SurfaceGetAddress(CGpuResource* resource, uint32_t* offset, uint32_t wait,
                                                    uint32_t mode) {
  CVidMemBlock* block = resource->block;
  if (!block) return nullptr;
  CAdapter* adapter = resource->layoutManager->adapter;
  DevLockExpect(adapter);
  if (wait || SettingValue(adapter->settings, Setting::Constant0)) {
    GpuResourceWaitIdle(resource);
    RegWrite(adapter, kMmioWindowSync, 1);
  }

  if (resource->placedKind == MemoryKind::Local || resource->placedKind == MemoryKind::LocalWindowed) {
    if (ApertureView* view = LockedView(resource)) {
      uint8_t* address;
      if (!ApertureViewLock(view, offset, &address, mode)) return nullptr;
      ++resource->windowLocks;
      return address;
    }
    // Inside the frame-buffer window the CPU sees the block all the time.
    if (!resource->cpuAddress) return nullptr;
    if (offset) *offset = resource->cpuAddress - DescriptorHeapCpuBase(resource->slots);
    return resource->cpuAddress;
  }
  switch (resource->placedKind) {
    case MemoryKind::NonLocal:
    case MemoryKind::Bus:
    case MemoryKind::Commands:
    case MemoryKind::DdNonLocal:
    case MemoryKind::EngineVirtual:
      if (offset) *offset = block->engineAddress;
      return block->cpuAddress;
    case MemoryKind::DriverUser:
    case MemoryKind::ClientUser: return GuardedAddress(block);
    default: return nullptr;
  }
}

void DevSurfaceUnmap(CGpuResource* resource) {
  // A lock from before the memory was lost went with it.
  if (!resource->windowLocks) return;
  --resource->windowLocks;
  if (ApertureView* view = LockedView(resource)) ApertureViewUnlock(view);
}

void GpuResourceWaitFence(CGpuResource* resource) {
  for (;;) {
    uint32_t lastUse = kLastUse;
    if (!GpuResourceFencePending(resource, &lastUse)) return;
    KernelPause("the fence of a resource");
  }
}

void GpuResourceWaitIdle(CGpuResource* resource) {
  // Nearly always the engine has been done with it for long.
  const CVidMemBlock* block = resource->block;
  if (!block) return;
  if (block->lastUse != kUnfencedUse && FencePassed(resource->fenceSource, block->lastUse) &&
      RetirePassed(resource->fenceSource, block->retireSerial))
    return;
  while (GpuResourceRetirePending(resource)) KernelPause("the retirement of a resource");
  GpuResourceWaitFence(resource);
}

void GpuResourceReleaseMemory(CGpuResource* resource) {
  if (resource->parent) GpuResourceDetachFromParent(resource);
  else VidMemFreeResource(resource);
}

/*
 * Gives the CPU windows onto board memory. ApertureBind takes a region of the aperture for a view,
 * then a hardware slot for that region, and closes unlocked on-demand windows when either runs
 * out. A view that gets no window falls back to a staged copy, unless its place is fixed or its
 * mode is 0. The array of bound views stays sorted by window start, so a new window may push
 * others along. Groups open and close as one, on one shared region. Binding, unbinding and
 * rewriting the slots expect the device lock.
 */
#include "driver/memory/slots.h"

#include "driver/chip/registers.h"
#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/memory/page_heaps.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/memory/window_copy.h"

namespace {

constexpr uint32_t kRegionUnit = 256u << 10;
constexpr uint32_t kApertureBaseMask = 0x0E000000;

uint32_t WindowStart(const ApertureView* view) { return view->region->start + view->regionOffset; }

// One locked member keeps the whole group open, since ApertureUnbind on any member closes them
// all.
bool IsEvictable(const ApertureView* view) {
  if (!view || !view->unlocked || !view->onDemand) return false;
  // The windows of a group close together.
  const ApertureGroup* group = view->group;
  for (uint32_t i = 0; group && i < group->count; ++i)
    if (!group->views[i].view->unlocked) return false;
  return true;
}

// Zero in the first of a slot's four registers takes kSlotValid away, so the other three may keep
// old values.
void CloseSlot(CDescriptorSlots* slots, uint32_t slot) { RegWrite(slots->adapter, kMmioSlots + 16 * slot, 0); }

// Staged and unbound views have negative slots, so for them only the fields are reset. The region
// is left to the caller to release.
void DescriptorSlotClear(CDescriptorSlots* slots, ApertureView* view) {
  if (view->slot >= 0) {
    CloseSlot(slots, view->slot);
    slots->bound[view->slot] = nullptr;
  }
  view->slot = ApertureView::kUnbound;
  view->unlocked = 1;
}

// Moves the views between the free slot and the insertion point towards the free slot. The result is the slot that
// opens.
uint32_t DescriptorSlotsShift(CDescriptorSlots* slots, uint32_t free, uint32_t insertion) {
  // With slot 2 free and insertion point 5, views 3 and 4 move down and slot 4 opens. With slot 7
  // free, views 6 and 5 move up and slot 5 opens.
  int32_t step = free < insertion ? 1 : -1;
  uint32_t opened = free < insertion ? insertion - 1 : insertion;
  for (uint32_t to = free; to != opened; to += step) {
    uint32_t from = to + step;
    ApertureView* view = slots->bound[to] = slots->bound[from];
    slots->bound[from] = nullptr;
    // Evicting a group can empty several slots, so a gap may be carried along here too.
    if (!view) continue;
    // A locked window is in use all the time, so it opens in its new slot before the old one closes.
    view->slot = to;
    DescriptorSlotWrite(slots, to);
    CloseSlot(slots, from);
  }
  return opened;
}

// A slot for a window at this place of the aperture; -1 when there is none. Slots stay in the order of their windows.
int32_t DescriptorSlotFind(CDescriptorSlots* slots, uint32_t start) {
  // The insertion point is the first slot whose window starts behind the new one, or kSlotCount
  // when none does.
  ApertureView* const* bound = slots->bound;
  uint32_t insertion = 0;
  while (insertion < kSlotCount && !(bound[insertion] && WindowStart(bound[insertion]) > start)) ++insertion;

  // The number of views that DescriptorSlotsShift would move: for insertion point 5, slots 4 and 5
  // cost nothing and slot 2 costs two moves.
  auto distance = [&](uint32_t slot) { return slot < insertion ? insertion - 1 - slot : slot - insertion; };
  // Only the first run of free slots is measured, as runStart up to but not including runEnd.
  // Later free slots still compete for nearest.
  uint32_t nearest = kSlotCount, runStart = kSlotCount, runEnd = kSlotCount;
  for (uint32_t i = 0; i < kSlotCount; ++i) {
    if (bound[i]) continue;
    if (runStart == kSlotCount) runStart = runEnd = i;
    if (runEnd == i) runEnd = i + 1;
    if (nearest == kSlotCount || distance(i) < distance(nearest)) nearest = i;
  }

  if (nearest == kSlotCount) {
    // No slot is free: search outwards from the insertion point, the lower side first, for a view
    // that may be closed.
    for (uint32_t away = 0; away < kSlotCount && nearest == kSlotCount; ++away) {
      if (away < insertion && IsEvictable(bound[insertion - 1 - away])) nearest = insertion - 1 - away;
      else if (insertion + away < kSlotCount && IsEvictable(bound[insertion + away])) nearest = insertion + away;
    }
    if (nearest == kSlotCount) return -1;
    ApertureUnbind(slots, bound[nearest]);
  } else if (insertion == runEnd) {
    // Spread over a free run by address, so that later windows find a free slot at their place.
    uint32_t lower = runStart > 0 ? WindowStart(bound[runStart - 1]) : 0;
    // For free slots 4 to 7 between windows at 16 MB and 48 MB a share is 8 MB, so a window at 33
    // MB gets slot 4 + 2 = 6.
    uint32_t upper = runEnd < kSlotCount ? WindowStart(bound[runEnd]) : slots->apertureHeap->size;
    uint32_t count = runEnd - runStart;
    uint32_t share = (upper - lower) / count;
    uint32_t index = share ? (start - lower) / share : 0;
    // The share is rounded down, so a start just below the upper bound can give an index equal to
    // the count. It gets the last slot of the run.
    return runStart + (index < count ? index : count - 1);
  }
  return DescriptorSlotsShift(slots, nearest, insertion);
}

// A region is one contiguous piece, so the largest free one counts and not the sum. Views close
// from the lowest slot up; on FALSE those already closed stay closed.
BOOL ApertureEvictFor(CDescriptorSlots* slots, uint32_t size) {
  while (slots->apertureHeap->HeapLargestFree() < size) {
    uint32_t slot = 0;
    while (slot < kSlotCount && !IsEvictable(slots->bound[slot])) ++slot;
    if (slot == kSlotCount) return FALSE;
    ApertureUnbind(slots, slots->bound[slot]);
  }
  return TRUE;
}

CVidMemBlock* ApertureRegionAlloc(CDescriptorSlots* slots, const ApertureView& view) {
  HeapRequest request;
  // A footprint of exactly 512 KB asks for 768 KB below, while one of 500 KB stays as it is.
  request.size = view.flags & kViewExplicitSize ? view.explicitSize : SurfaceFootprint(view.layout);
  // A window reaches to the next one: what is written a little behind an image mustn't land in its neighbour.
  if (!(view.flags & (kViewFixedOffset | kViewExplicitSize)) && request.size % kRegionUnit == 0)
    request.size += kRegionUnit;
  if (view.flags & kViewFixedOffset) request.flags |= HeapRequest::Fixed;
  if (view.flags & kViewHighestBlock) request.flags |= HeapRequest::HighestBlock;
  if (view.flags & kViewLowestBlock) request.flags |= HeapRequest::LowestBlock;
  request.fixedOffset = view.fixedOffset;
  if (!ApertureEvictFor(slots, request.size)) return nullptr;
  return HeapAllocate(slots->apertureHeap, request);
}

void FillView(CDescriptorSlots* slots, ApertureView* view, CVidMemBlock* region, uint32_t offset, int32_t slot) {
  view->slots = slots;
  view->adapter = slots->adapter;
  view->lockCount = 0;
  view->unlocked = 1;
  view->region = region;
  view->regionOffset = offset;
  view->slot = slot;
  view->footprint = SurfaceFootprint(view->layout);
  view->pitch = SurfacePitch(view->layout);
  view->bytesPerPixel = SurfaceBitsPerPixel(view->layout) / 8;
  view->memory = slots->adapter->vidMem;
  if (slot < 0) return;
  // DescriptorSlotWrite reads the view from this array, so the entry comes first, with region and
  // offset already set.
  slots->bound[slot] = view;
  DescriptorSlotWrite(slots, slot);
}

// Also undoes a half-bound group: members without a slot only have their fields reset. The shared
// region is released once, after the last window on it has closed.
void ApertureUnbindGroup(CDescriptorSlots* slots, ApertureGroup* group) {
  for (uint32_t i = 0; i < group->count; ++i) {
    ApertureView* view = group->views[i].view;
    DescriptorSlotClear(slots, view);
    view->region = nullptr;
    view->regionOffset = 0;
  }
  if (group->region) group->region->Release();
  group->region = nullptr;
}

}  // namespace

// On failure the members made so far stay for the destructor. adapter->vidMem must be set before,
// because binding the default view copies it into that view.
CDescriptorSlots::CDescriptorSlots(BOOL* ok, uint32_t apertureEngineBase, uint8_t* apertureCpuBase,
                                   uint32_t apertureSize, CAdapter* adapter)
    : adapter(adapter), apertureBaseBits(adapter->shared->apertureBaseBits & kApertureBaseMask) {
  *ok = FALSE;
  apertureHeap = new CRegionHeap(kHeapHasEngineRange | kHeapIsMapped, apertureEngineBase, apertureCpuBase, apertureSize,
                                 kRegionUnit, adapter);
  stagingHeap = new CSysPageHeap(adapter, PageSource::DriverMemory);
  defaultView = new ApertureView;
  if (!apertureHeap || !apertureHeap->ready || !stagingHeap || !defaultView) return;
  defaultView->flags = kViewLowestBlock;
  defaultView->viewMode = 0;
  defaultView->layout = {0, 1, 0x10001, 1024, adapter->chipWord};
  *ok = ApertureBind(this, defaultView);
}

// The default view gives its region back to apertureHeap, so it goes before the heap. If it was
// never bound, ApertureUnbind does nothing.
CDescriptorSlots::~CDescriptorSlots() {
  if (defaultView) ApertureUnbind(this, defaultView);
  delete defaultView;
  delete stagingHeap;
  delete apertureHeap;
}

// Overwrites the fields without unbinding, so a view that still holds a region or slot mustn't
// come here.
void ApertureViewInit(ApertureView* view) { new (view) ApertureView; }

BOOL ApertureBind(CDescriptorSlots* slots, ApertureView* view) {
  DevLockExpect(slots->adapter);
  if (view->region) return TRUE;
  if (view->group) return ApertureBindGroup(slots, view->group);

  constexpr uint32_t kAlwaysStage = 1;  // of MmDebugFlags
  int32_t slot = -1;
  CVidMemBlock* region = nullptr;
  // A view of mode 0 can't be staged, so the debug flag doesn't count for it.
  if (view->viewMode == 0 || !(SettingValue(slots->adapter->settings, Setting::MmDebugFlags) & kAlwaysStage)) {
    region = ApertureRegionAlloc(slots, *view);
    // The slot depends on where the region lies, hence this order.
    if (region) slot = DescriptorSlotFind(slots, region->start);
    if (region && slot < 0) region->Release();
  }
  if (slot < 0) {
    if (view->flags & kViewFixedOffset || view->viewMode == 0) return FALSE;
    region = ApertureStageLinear(slots, view);
    if (!region) return FALSE;
    slot = ApertureView::kStaged;
  }
  FillView(slots, view, region, 0, slot);
  view->onDemand = view->viewMode;
  return TRUE;
}

BOOL ApertureBindGroup(CDescriptorSlots* slots, ApertureGroup* group) {
  DevLockExpect(slots->adapter);
  // Only carries the group's size to the allocator; it is never bound itself.
  ApertureView whole;
  whole.flags = kViewExplicitSize;
  whole.explicitSize = group->size;
  CVidMemBlock* region = ApertureRegionAlloc(slots, whole);
  if (!region) return FALSE;

  group->region = region;
  for (uint32_t i = 0; i < group->count; ++i) {
    ApertureView* view = group->views[i].view;
    int32_t slot = DescriptorSlotFind(slots, region->start + group->views[i].offset);
    if (slot < 0) {
      // A group is bound in full or not at all.
      ApertureUnbindGroup(slots, group);
      return FALSE;
    }
    FillView(slots, view, region, group->views[i].offset, slot);
    // Not before all have slots: the next one would take this one's, and the region with it.
    view->onDemand = 0;
  }
  for (uint32_t i = 0; i < group->count; ++i) group->views[i].view->onDemand = group->onDemand;
  return TRUE;
}

void ApertureLeaveGroup(CDescriptorSlots* slots, ApertureView* view) {
  ApertureGroup* group = view->group;
  if (!group) return;
  // Done while the view is still listed, so that its own slot is cleared too. The others keep
  // their offsets and can be bound again.
  if (group->region) ApertureUnbindGroup(slots, group);
  uint32_t i = 0;
  while (group->views[i].view != view) ++i;
  // The last entry fills the gap. Each carries its own offset, so their order is free.
  group->views[i] = group->views[--group->count];
  view->group = nullptr;
}

void ApertureUnbind(CDescriptorSlots* slots, ApertureView* view) {
  if (!view->region) return;
  DevLockExpect(slots->adapter);
  if (view->group) return ApertureUnbindGroup(slots, view->group);
  if (view->slot == ApertureView::kStaged) return ApertureUnstage(slots, view);
  DescriptorSlotClear(slots, view);
  view->region->Release();
  view->region = nullptr;
}

uint32_t DescriptorHeapSize(const CDescriptorSlots* slots) { return slots->apertureHeap->size; }
uint8_t* DescriptorHeapCpuBase(const CDescriptorSlots* slots) { return slots->apertureHeap->cpuBase; }

void DescriptorSlotsEnable(CDescriptorSlots* slots) {
  if (slots->enableCount++ == 0) DescriptorSlotsRewrite(slots);
}

void DescriptorSlotsDisable(CDescriptorSlots* slots) {
  // An unmatched disable is dropped; otherwise the count would wrap and the slots would stay
  // valid.
  if (slots->enableCount == 0) return;
  if (--slots->enableCount == 0) DescriptorSlotsRewrite(slots);
}

void DescriptorSlotWrite(CDescriptorSlots* slots, uint32_t slot) {
  const ApertureView* view = slots->bound[slot];
  const uint32_t words[] = {WindowStart(view) | slots->apertureBaseBits | kSlotValid, view->layout.placement,
                            view->layout.widthFormat, view->layout.heightDepth};
  for (uint32_t i = 0; i < 4; ++i) RegWrite(slots->adapter, kMmioSlots + 16 * slot + 4 * i, words[i]);
}

// At count 0 every slot is closed but the bound array is kept, so the next enable can restore the
// windows.
void DescriptorSlotsRewrite(CDescriptorSlots* slots) {
  DevLockExpect(slots->adapter);
  for (uint32_t i = 0; i < kSlotCount; ++i) {
    if (slots->enableCount && slots->bound[i]) DescriptorSlotWrite(slots, i);
    else CloseSlot(slots, i);
  }
}

// Compares the start of the region and not of the window, so for a group the lowest of its slots
// answers.
int32_t DescriptorSlotForAddress(const CDescriptorSlots* slots, uint32_t address) {
  for (uint32_t i = 0; i < kSlotCount; ++i)
    if (slots->bound[i] && slots->bound[i]->region->engineAddress == address) return i;
  return -1;
}

BOOL ApertureSlotUnlocked(const CDescriptorSlots* slots, uint32_t address) {
  int32_t slot = DescriptorSlotForAddress(slots, address);
  // An address without a window counts as unlocked.
  return slot < 0 || slots->bound[slot]->unlocked;
}

BOOL DescriptorSlotLock(CDescriptorSlots* slots, uint32_t address) {
  int32_t slot = DescriptorSlotForAddress(slots, address);
  return slot >= 0 && ApertureViewLock(slots->bound[slot], nullptr, nullptr, kViewAccessBoth);
}

BOOL DescriptorSlotUnlock(CDescriptorSlots* slots, uint32_t address) {
  int32_t slot = DescriptorSlotForAddress(slots, address);
  if (slot < 0) return FALSE;
  ApertureViewUnlock(slots->bound[slot]);
  return TRUE;
}

/*
 * Gathers several views into one ApertureGroup, so that they are bound together and the CPU sees
 * them at fixed offsets from one address. AttachListAdd fills the list, AttachListLock binds the
 * group if need be and locks its views, and PlanesLock does this for a surface with planes once
 * the engine is done with it.
 */
#include "driver/surface/attach_list.h"

#include "driver/chip/registers.h"
#include "driver/core/device_lock.h"
#include "driver/surface/surface.h"

CAttachList::CAttachList(CDescriptorSlots* slots, uint32_t bytes) : slots(slots) {
  group.size = bytes;
  group.onDemand = 1;
}

// Relies on ApertureLeaveGroup taking the view out of the group, so that the next one moves to
// place 0.
CAttachList::~CAttachList() {
  while (group.count) ApertureLeaveGroup(slots, group.views[0].view);
}

BOOL AttachListAdd(CAttachList* list, ApertureView* view, uint32_t offset) {
  ApertureGroup& group = list->group;
  if (group.count == kSlotCount) return FALSE;
  // A view bound by itself gives up that window first, because the group decides its place from
  // now on.
  if (view->region) ApertureUnbind(list->slots, view);
  group.views[group.count++] = {view, offset};
  view->group = &group;
  view->regionOffset = offset;
  return TRUE;
}

BOOL AttachListLock(CAttachList* list, uint8_t** address, uint32_t* apertureOffset) {
  ApertureGroup& group = list->group;
  DevLockExpect(list->slots->adapter);
  if (!group.count || (!group.region && !ApertureBindGroup(list->slots, &group))) return FALSE;
  for (uint32_t i = 0; i < group.count; ++i) ApertureViewLock(group.views[i].view, nullptr, nullptr, kViewAccessBoth);
  *address = group.region->cpuAddress;
  *apertureOffset = group.region->engineAddress;
  return TRUE;
}

void AttachListUnlock(CAttachList* list) {
  for (uint32_t i = 0; i < list->group.count; ++i) ApertureViewUnlock(list->group.views[i].view);
}

uint8_t* PlanesLock(CSurface* surface, uint32_t* apertureOffset) {
  const PlanarLayout& planar = surface->planar;
  if (!planar.backing) return nullptr;
  GpuResourceWaitIdle(surface);
  if (planar.chroma) GpuResourceWaitIdle(planar.chroma);
  RegWrite(surface->pdev->adapter, kMmioWindowSync, 1);
  uint8_t* address;
  uint32_t offset;
  if (!AttachListLock(planar.backing, &address, &offset)) return nullptr;
  if (apertureOffset) *apertureOffset = offset + planar.offset;
  return address + planar.offset;
}

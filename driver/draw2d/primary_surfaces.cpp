#include "driver/draw2d/primary_surfaces.h"

#include <new>

#include "driver/core/settings.h"
#include "driver/display/display_users.h"
#include "driver/display/head_luts.h"
#include "driver/display/mode_set.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/sw_cursor.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/surface/surface.h"

namespace {

constexpr uint32_t kMB = 1u << 20;

// Surfaces that are shown in place of the desktop's: turned, doubled, deeper and so on.
constexpr uint32_t kShownKinds[] = {5, 3, 4, 10, 13};

// Half of what the desktop and the other users of a memory of this size leave.
uint32_t LargestBitmap(uint32_t memoryBytes, const SurfaceLayout& desktop) {
  const uint32_t others = memoryBytes >= 256 * kMB ? 64 * kMB : memoryBytes >= 128 * kMB ? 12 * kMB : 0;
  const uint64_t used = uint64_t{desktop.Height()} * SurfacePitch(desktop) + others + 3 * kMB;
  const uint64_t half = used < memoryBytes ? (memoryBytes - used) / 2 : 0;
  return static_cast<uint32_t>(half < 64 * kMB ? half : 64 * kMB);
}

// NOT DONE: a desktop that is shown by way of another surface needs the 3D engine, which doesn't draw for it yet. Such a
// device is refused.
BOOL LayOut(CPdev* pdev, CDisplaySurfacePlan* plan) {
  if (!PrimaryPlanQuery(pdev, plan)) return FALSE;
  for (uint32_t kind : kShownKinds)
    if (DisplayPlanSlotByKind(plan, kind)) return FALSE;
  const CDisplaySurfaceSlot* slot = DisplayPlanPrimarySlot(plan);
  if (!slot) return FALSE;

  uint32_t height = pdev->height;
  if (SettingValue(pdev, Setting::Stereo) && SettingValue(pdev, Setting::StereoDisplayMode) == 1) ++height;
  CDevSurface& primary = pdev->draw2d->primary;
  SurfaceLayout& layout = primary.layout;
  LayoutSetWidthFormat(&layout, AlignUp(pdev->width, SurfaceAlignUnit()), Tiling::Target, pdev->layoutCode, 0);
  LayoutSetHeightDepth(&layout, height, 1);
  layout.SetSpace(AddressSpace::Local);
  layout.chipWord = pdev->chipWord;

  VidMemRequest& request = primary.request;
  request.column = slot->policyColumn;
  request.kind = MemoryKind::Local;
  request.head = pdev->headIndex;
  request.size = SurfaceLayoutSize(layout, 1);
  request.alignment = SurfaceBaseAlignment(layout, 1);
  request.layout = layout;
  pdev->draw2d->largestBitmap = LargestBitmap(DescriptorHeapSize(pdev->vidMem->slots), layout);
  return TRUE;
}

}  // namespace

BOOL PrimaryModuleInit(CPdev* pdev) {
  void* room = ArenaAlloc(pdev, sizeof(CDisplaySurfacePlan));
  if (!room) return FALSE;
  const BOOL isLaidOut = LayOut(pdev, new (room) CDisplaySurfacePlan);
  ArenaRelease(pdev, room);
  return isLaidOut && HeadLutSetAttach(pdev);
}

void PrimarySurfacesRelease(CPdev* pdev) {
  HeadLutSetDetach(pdev);
  Device2d* device = pdev->draw2d;
  if (device->hasPrimary) SurfReleaseResources(&device->primary);
  device->hasPrimary = 0;
  pdev->primaryPlacement = static_cast<uint32_t>(AddressSpace::Unplaced);
}

BOOL PrimarySurfacesCreate(CPdev* pdev) {
  Device2d* device = pdev->draw2d;
  device->hasPrimary = DevSurfaceAllocate(&device->primary, pdev, nullptr, TRUE);
  if (!device->hasPrimary) {
    PrimarySurfacesRelease(pdev);
    return FALSE;
  }
  pdev->primaryPlacement = device->primary.enginePlacement;
  return TRUE;
}

BOOL PrimarySurfacesSetResident(CPdev* pdev, BOOL on) {
  CDevSurface& primary = pdev->draw2d->primary;
  primary.SetResident(pdev, on);
  pdev->primaryPlacement =
      primary.allocated ? primary.enginePlacement : static_cast<uint32_t>(AddressSpace::Unplaced);
  return !on || primary.allocated;
}

void DisplayedSurfaceRefresh(CPdev* pdev) {
  C2dOperation operation(pdev);
  if (operation.IsDisabled()) return;
  CDevSurface* primary = &pdev->draw2d->primary;
  const RECTL all = {0, 0, pdev->width, pdev->height};
  if (operation.HasDuties()) SwCursorExclude(pdev, primary, &all);
  DrawContextBindSurface(pdev, primary, nullptr, nullptr, FALSE);
}

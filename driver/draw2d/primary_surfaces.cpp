/*
 * Plans, allocates and releases the desktop's primary surface and, where the picture is shown in
 * another form, the displayed surface that the heads read instead. PrimaryModuleInit only lays
 * them out; PrimarySurfacesCreate allocates them afterwards, and the second one only if the
 * transform is active. Drawing goes to the primary surface, and the end of an operation copies it
 * to the displayed one. DualSurfaceStart and DualSurfaceStop use the same displayed surface for a
 * plain copy in memory that the caller brings.
 */
#include "driver/draw2d/primary_surfaces.h"

#include <new>

#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/display/display_users.h"
#include "driver/display/head_luts.h"
#include "driver/display/mode_set.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/surface/surface.h"
#include "platform/sizes.h"

namespace {

// Surfaces that are shown in place of the desktop's, and what becomes of its picture there. The first one counts.
constexpr struct { uint32_t kind, flags; } kShownSurfaces[] = {
    {kSurfaceDeeperTurned, kTransformAskDepth | kTransformAskRotation},
    {kSurfaceDeeper, kTransformAskDepth},
    {kSurfaceTurned, kTransformAskRotation},
    {kSurfaceDoubled, kTransformDoubled},
    {kSurfaceMirrored, kTransformMirrored},
    {kSurfaceSecondOutput, 0}};

// Half of what the desktop and the other users of a memory of this size leave.
uint32_t LargestBitmap(uint32_t memoryBytes, const SurfaceLayout& desktop) {
  const uint32_t others = memoryBytes >= 256 * kMB ? 64 * kMB : memoryBytes >= 128 * kMB ? 12 * kMB : 0;
  // In 64 bits, so that the sum can't wrap. With 128 MB and a desktop of 8 MB, 23 MB are used and
  // the limit is 52.5 MB; with 256 MB it would be 90.5 MB, and the cap of 64 MB holds.
  const uint64_t used = uint64_t{desktop.Height()} * SurfacePitch(desktop) + others + 3 * kMB;
  const uint64_t half = used < memoryBytes ? (memoryBytes - used) / 2 : 0;
  return static_cast<uint32_t>(half < 64 * kMB ? half : 64 * kMB);
}

// The picture is also shown by another output, whose blanks come at other times.
BOOL HasSecondOutput(CPdev* pdev) {
  if (MiniportGetParam(pdev, kParameterSecondOutput) != 1) return FALSE;
  CArenaBlock<AdapterStatus> status(pdev);
  const uint32_t selector = 0;
  // No room in the arena or a failed query counts as no second output.
  return status && MiniportQueryInfo(&pdev->miniport, &selector, &*status) && status->dualHead;
}

void Request(CDevSurface* surface, const CPdev* pdev, const CDisplaySurfaceSlot& slot) {
  surface->layout.SetSpace(AddressSpace::Local);
  surface->layout.chipWord = pdev->chipWord;
  VidMemRequest& request = surface->request;
  request.column = slot.policyColumn;
  request.kind = MemoryKind::Local;
  request.head = pdev->headIndex;
  request.size = SurfaceLayoutSize(surface->layout, 1);
  request.alignment = SurfaceBaseAlignment(surface->layout, 1);
  request.layout = surface->layout;
}

BOOL LayOut(CPdev* pdev, CDisplaySurfacePlan* plan) {
  if (!PrimaryPlanQuery(pdev, plan)) return FALSE;
  const CDisplaySurfaceSlot *slot = DisplayPlanPrimarySlot(plan), *shown = nullptr;
  if (!slot) return FALSE;
  const BOOL hasSecondOutput = HasSecondOutput(pdev);
  uint32_t flags = hasSecondOutput ? uint32_t{kTransformSecondOutput} : 0;
  for (const auto& surface : kShownSurfaces) {
    // The slot for a second output counts only if there is one. The flag for that output is set
    // above in any case, even when another surface is chosen.
    if (surface.kind == kSurfaceSecondOutput && !hasSecondOutput) continue;
    if (!(shown = DisplayPlanSlotByKind(plan, surface.kind))) continue;
    flags |= surface.flags;
    break;
  }
  constexpr uint32_t kUpsideDown = 2;
  if (flags & kTransformMirrored && MiniportGetHeadParam(pdev, kParameterReflection, pdev->headIndex) == kUpsideDown)
    flags |= kTransformFlipY;

  SIZEL size = {pdev->width, pdev->height};
  if (SettingValue(pdev, Setting::Stereo) && SettingValue(pdev, Setting::StereoDisplayMode) == 1) ++size.cy;
  // The desktop is drawn at half the size and enlarged for display: 1024 x 768 gets a primary
  // surface of 512 x 384.
  if (shown && flags & kTransformDoubled) size = {size.cx / 2, size.cy / 2};
  CDevSurface &primary = pdev->draw2d->primary, &displayed = pdev->draw2d->displayed;
  LayoutSetWidthFormat(&primary.layout, AlignUp(size.cx, SurfaceAlignUnit()), Tiling::Target, pdev->layoutCode, 0);
  LayoutSetHeightDepth(&primary.layout, size.cy, 1);
  Request(&primary, pdev, *slot);
  // Needs the primary layout from above, whose height and pitch it reads.
  pdev->draw2d->largestBitmap = LargestBitmap(DescriptorHeapSize(pdev->vidMem->slots), primary.layout);
  // Without a surface to show instead, the heads read the primary one, and no transform is set up.
  if (!shown) return TRUE;

  displayed.layout = shown->layout;
  Request(&displayed, pdev, *shown);
  return DrawContextInit(pdev, &primary, {pdev->width, pdev->height}, &displayed, flags);
}

}  // namespace

// Those who set a mode look for them there.
static void TellPlacements(CPdev* pdev) {
  // A surface without memory is reported as unplaced, so that no old address is left behind.
  const auto placement = [](const CDevSurface& surface) {
    return surface.allocated ? surface.enginePlacement : static_cast<uint32_t>(AddressSpace::Unplaced);
  };
  pdev->primaryPlacement = placement(pdev->draw2d->primary);
  pdev->displayedPlacement = placement(pdev->draw2d->displayed);
}

BOOL PrimaryModuleInit(CPdev* pdev) {
  // The plan is needed only while the surfaces are laid out, so it is taken from the arena and
  // given back on success and on failure alike.
  void* room = ArenaAlloc(pdev, sizeof(CDisplaySurfacePlan));
  if (!room) return FALSE;
  const BOOL isLaidOut = LayOut(pdev, new (room) CDisplaySurfacePlan);
  ArenaRelease(pdev, room);
  return isLaidOut && HeadLutSetAttach(pdev);
}

// Also cleans up after PrimarySurfacesCreate when that stops halfway: the two flags tell which
// surfaces there are to release.
void PrimarySurfacesRelease(CPdev* pdev) {
  HeadLutSetDetach(pdev);
  Device2d* device = pdev->draw2d;
  // Comes before the release, so that the transform no longer counts as active when its surface
  // goes.
  pdev->transform.active = FALSE;
  if (device->hasPrimary) SurfReleaseResources(&device->primary);
  if (device->hasDisplayed) SurfReleaseResources(&device->displayed);
  device->hasPrimary = device->hasDisplayed = 0;
  TellPlacements(pdev);
}

BOOL PrimarySurfacesCreate(CPdev* pdev) {
  Device2d* device = pdev->draw2d;
  device->hasPrimary = DevSurfaceAllocate(&device->primary, pdev, nullptr, TRUE);
  BOOL isDone = device->hasPrimary;
  // The layout and the transform come from PrimaryModuleInit, which has to run first.
  if (isDone && pdev->transform.active) {
    isDone = device->hasDisplayed = DevSurfaceAllocate(&device->displayed, pdev, nullptr, TRUE);
    if (pdev->transform.flags & (kTransformDeep | kTransformGrey)) DevSurfaceSetDeep(&device->displayed);
    DrawContextCompare(&pdev->transform);
  }
  if (isDone) TellPlacements(pdev);
  else PrimarySurfacesRelease(pdev);
  return isDone;
}

BOOL PrimarySurfacesSetResident(CPdev* pdev, BOOL on) {
  Device2d* device = pdev->draw2d;
  // What wasn't copied yet is lost with the rest.
  if (!on) pdev->transform.pendingValid = pdev->transform.waitingValid = FALSE;
  // The displayed surface goes first and comes back last, so it is resident only while its source
  // is too.
  if (!on && device->hasDisplayed) device->displayed.SetResident(pdev, FALSE);
  device->primary.SetResident(pdev, on);
  if (on && device->hasDisplayed) device->displayed.SetResident(pdev, TRUE);
  TellPlacements(pdev);
  // Taking the surfaces away counts as done; bringing them back needs memory for each one in use.
  return !on || (device->primary.allocated && (!device->hasDisplayed || device->displayed.allocated));
}

void DisplayedSurfaceRefresh(CPdev* pdev) {
  C2dOperation operation(pdev);
  if (operation.IsDisabled()) return;
  CDevSurface* primary = &pdev->draw2d->primary;
  const RECTL all = {0, 0, pdev->width, pdev->height};
  // The whole desktop is about to be copied, so a drawn pointer is in the way wherever it is.
  if (operation.HasDuties()) SwCursorExclude(pdev, primary, &all);
  // As if everything had been drawn: the operation's end copies it to the picture.
  DrawContextBindSurface(pdev, primary, nullptr, nullptr, FALSE);
}

BOOL DualSurfaceStart(CPdev* pdev, CGpuResource* memory, const SurfaceLayout& layout) {
  DevLockExpect(pdev->adapter);
  // A second start replaces the copy that is already running.
  DualSurfaceStop(pdev);
  Device2d* device = pdev->draw2d;
  // What is still active after the stop is a transform of the mode, which needs the displayed
  // surface for itself. Only a mirrored desktop reports success then, without using the caller's
  // memory.
  if (pdev->transform.active) return (pdev->transform.flags & kTransformMirrored) != 0;
  if (!DevSurfaceAttachAllocation(&device->displayed, pdev, memory, layout, TRUE, FALSE)) return FALSE;
  // Set before the transform, because DualSurfaceStop does nothing without it.
  device->hasDisplayed = TRUE;
  if (!DrawContextInit(pdev, &device->primary, {pdev->width, pdev->height}, &device->displayed, kTransformCopy)) {
    DualSurfaceStop(pdev);
    return FALSE;
  }
  pdev->context2d.flags |= kDisplayedToo;
  pdev->context2d.operationFlags |= kDisplayedToo;
  DrawContextCompare(&pdev->transform);
  // Later drawing copies only what it changes, so the picture that is there already has to be
  // copied once.
  DisplayedSurfaceRefresh(pdev);
  return TRUE;
}

void DualSurfaceStop(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  Device2d* device = pdev->draw2d;
  // Surfaces that belong to the mode don't have the copy flag and stay, so a call without a
  // running copy does nothing.
  if (!(pdev->transform.flags & kTransformCopy) || !device->hasDisplayed) return;
  // The transform and the flags are cleared before the memory goes, so that no later drawing is
  // copied there.
  pdev->transform = {};
  pdev->context2d.flags &= ~kDisplayedToo;
  pdev->context2d.operationFlags &= ~kDisplayedToo;
  SurfReleaseResources(&device->displayed);
  device->hasDisplayed = FALSE;
}

#include "driver/ddvideo/flips.h"

#include "driver/core/device_lock.h"
#include "driver/core/profiles.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/deep_colour.h"
#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/ddvideo/scaler/back_end_scaler.h"
#include "driver/ddvideo/vertical_blank.h"

namespace {

ScreenFlip FlipTo(CSurface* target, DWORD flags) {
  ScreenFlip flip = {.surface = target};
  flip.interval = 1;
  if (flags & DDFLIP_NOVSYNC) flip.flags |= ScreenFlip::Immediate;
  // Intervals only count alone.
  if (flags == DDFLIP_INTERVAL2 || flags == DDFLIP_INTERVAL3 || flags == DDFLIP_INTERVAL4) {
    flip.flags |= ScreenFlip::HasInterval;
    flip.interval = flags >> 24;
  }
  return flip;
}

}  // namespace

[[gnu::always_inline]] static inline bool FitsScreen(const CPdev* pdev, const CSurface* surface) {
  return CanFlip(pdev) && surface->width == static_cast<uint32_t>(pdev->width) &&
         surface->height == static_cast<uint32_t>(pdev->height) && surface->bitsPerPixel == pdev->bitsPerPixel &&
         GpuResourceIsDisplayable(surface);
}

bool DdFitsScreen(const CPdev* pdev, const CSurface* surface) { return FitsScreen(pdev, surface); }

[[gnu::always_inline]] static inline BOOL Execute(CPdev* pdev, const ScreenFlip& flip) {
  DevLockExpect(pdev->adapter);
  CHwAccessGuard access(pdev->adapter);
  CFlipController* flips = HeadFlips(pdev);
  // Until the last flip is done, the screen may still show this surface, and everybody would see how it is drawn.
  if (FlipControllerIsPending(flips, nullptr, kFlipDesktop)) return FALSE;
  // The mode follows the caller's profile. After the last profile has gone, it is set once more.
  const AppProfileAccessor* profiles = pdev->adapter->profileAccessor;
  if (const bool hasProfiles = profiles->store->processes.Size(); hasProfiles | flips->followsProfiles) [[unlikely]] {
    flips->mode = static_cast<FlipMode>(AppProfileFlipOnVBlank(profiles, 0));
    flips->followsProfiles = hasProfiles;
  }
  if (flip.surface->boundContext || flip.surface->shadowPair.current) {
    CFpuGuard fpu(&pdev->aggregate->fpuArea);
    SurfaceFlushBoundContext(flip.surface);
    SurfaceShadowRestore(&flip.surface->shadowPair, nullptr);
  }
  if (HeadOverlayRecord* overlay = HeadOverlayOf(pdev); overlay && overlay->plane && overlay->plane->IsShown()) {
    const CFpuGuard fpu(&pdev->aggregate->fpuArea);
    return overlay->plane->ShowOver(flip.surface, flip.flags & ScreenFlip::Immediate);
  }
  VsyncIrqDisable(pdev);
  const CSurface* front = pdev->aggregate->frontSurface;
  // Outputs that are arranged anew show the desktop's pixels again.
  const bool hasSamePixels =
      !pdev->transform.ShowsOther() && front && front->format == flip.surface->format && !HasTenBits(*front->format);
  const BOOL isQueued = hasSamePixels ? FlipControllerRequest(flips, flip) : DdShowSurface(pdev, flip);
  if (isQueued) {
    pdev->aggregate->frontSurface = flip.surface;
    ScalerFollow(pdev, flip.surface);
  }
  VsyncIrqEnable(pdev);
  return isQueued;
}

BOOL PrimaryFlipExecute(CPdev* pdev, const ScreenFlip& flip) { return Execute(pdev, flip); }

void DdFinishFlips(CPdev* pdev, const CSurface* surface) {
  while (FlipControllerIsPending(HeadFlips(pdev), surface, kFlipDesktop))
    KernelPause("flips from or to a surface that comes or goes");
}

static DWORD FlipFilm(CPdev* pdev, DD_FLIPDATA* data, CSurface* current, CSurface* target, uint32_t looksLeft) {
  constexpr DWORD kFields = DDFLIP_EVEN | DDFLIP_ODD;
  DdOverlayFlipRequest request = {target};
  if (const DWORD field = data->dwFlags & kFields; field && field != kFields) request.field = field == DDFLIP_ODD;
  SurfaceOnDdWrite(current);
  SurfaceOnDdWrite(target);
  EventHubNotify4(&pdev->aggregate->events, pdev, &request);
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  const OverlayFlip result = DdOverlayFlip(pdev, request);
  // Players of single fields don't try again.
  if (result == OverlayFlip::Pending && looksLeft && request.field != DdOverlayFlipRequest::kBothFields &&
      SettingValue(pdev, Setting::WaitOnFieldFlip))
    return kDdNotYet;
  data->ddRVal = result == OverlayFlip::Done ? DD_OK : DDERR_WASSTILLDRAWING;
  return result == OverlayFlip::Failed ? DDHAL_DRIVER_NOTHANDLED : DDHAL_DRIVER_HANDLED;
}

static DWORD Flip(DD_FLIPDATA* data, uint32_t looksLeft) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  CSurface *current = DdSurfaceOf(data->lpSurfCurr), *target = DdSurfaceOf(data->lpSurfTarg);
  if (!pdev->enabled || !current || !target) return DDHAL_DRIVER_NOTHANDLED;
  if (target->surfaceFlags & kSurfaceOverlay) return FlipFilm(pdev, data, current, target, looksLeft);
  if (!FitsScreen(pdev, target)) return DDHAL_DRIVER_NOTHANDLED;
  SurfaceOnDdWrite(current);
  SurfaceOnDdWrite(target);
  const ScreenFlip flip = FlipTo(target, data->dwFlags);
  EventHubNotify5(&pdev->aggregate->events, pdev, &flip);
  data->ddRVal = Execute(pdev, flip) ? DD_OK : DDERR_WASSTILLDRAWING;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdFlip(DD_FLIPDATA* data) { return DdServeBetweenFlips<Flip>(data); }

DWORD DDICALL DdGetFlipStatus(DD_GETFLIPSTATUSDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  CSurface* surface = DdSurfaceOf(data->lpDDSurface);
  if (!pdev->enabled || !surface) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  BOOL isBusy = DdScreenHolds(pdev, surface);
  if (!isBusy && data->dwFlags & DDGFS_CANFLIP && surface->block) {
    if (surface->block->lastUse == kUnfencedUse) {
      GpuResourceWaitIdle(surface);
      surface->block->lastUse = pdev->shared->fenceSerial;
    } else {
      isBusy = GpuResourceBusy(surface);
    }
  }
  data->ddRVal = isBusy ? DDERR_WASSTILLDRAWING : DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

/*
 * Takes colour keys for surfaces. A key for an overlay surface goes to the head's overlay as a
 * range, and the call ends there. A source key for blits is stored on the surface, where later
 * blits find it, and the call is still reported as unhandled.
 */
#include "driver/core/device_lock.h"
#include "driver/d3dbackend/surface_view.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/overlay/head_overlay.h"

// The runtime keeps the key, too.
DWORD DDICALL DdSetColorKey(DD_SETCOLORKEYDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  CSurface* surface = DdSurfaceOf(data->lpDDSurface);
  if (pdev->enabled && surface && surface->surfaceFlags & kSurfaceOverlay &&
      data->dwFlags & (DDCKEY_DESTOVERLAY | DDCKEY_SRCOVERLAY)) {
    const CHwAccessGuard access(pdev->adapter);
    const CFpuGuard fpu(&pdev->aggregate->fpuArea);
    // If both overlay flags are set, the key counts as the destination's.
    const bool isDestinations = data->dwFlags & DDCKEY_DESTOVERLAY;
    if (HeadOverlayRecord* overlay = HeadOverlayOf(pdev); overlay && !HeadOverlayIsTaken(overlay, surface))
      HeadOverlaySetKey(overlay, isDestinations ? COverlayParams::DestinationKey : COverlayParams::SourceKey,
                        {data->ckNew.dwColorSpaceLowValue, data->ckNew.dwColorSpaceHighValue});
    data->ddRVal = DD_OK;
    return DDHAL_DRIVER_HANDLED;
  }
  if (pdev->enabled && surface && data->dwFlags & DDCKEY_SRCBLT) {
    // Only the low value is kept: keyed blits compare with a single colour, not a range.
    SurfaceSetSrcBltKey(surface, data->ckNew.dwColorSpaceLowValue);
    SurfaceViewSetColorKey(surface);
  }
  return DDHAL_DRIVER_NOTHANDLED;
}

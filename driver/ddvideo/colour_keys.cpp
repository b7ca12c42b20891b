#include "driver/core/device_lock.h"
#include "driver/d3dbackend/surface_view.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"

// The runtime keeps the key, too.
DWORD DDICALL DdSetColorKey(DD_SETCOLORKEYDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  CSurface* surface = DdSurfaceOf(data->lpDDSurface);
  if (pdev->enabled && surface && data->dwFlags & DDCKEY_SRCBLT) {
    SurfaceSetSrcBltKey(surface, data->ckNew.dwColorSpaceLowValue);
    SurfaceViewsSetColorKey(surface);
  }
  return DDHAL_DRIVER_NOTHANDLED;
}

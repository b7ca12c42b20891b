// The graphics engine draws on bitmaps of its own alone. A device surface borrows one of them: it is made to show the
// surface's pixels.
#include "driver/chip/registers.h"
#include "driver/core/device_lock.h"
#include "driver/draw2d/device2d.h"

class CGdiShadowSurface : public DevObject {
 public:
  explicit CGdiShadowSurface(const CPdev* pdev);
  ~CGdiShadowSurface();
  CGdiShadowSurface(const CGdiShadowSurface&) = delete;
  CGdiShadowSurface& operator=(const CGdiShadowSurface&) = delete;

  SURFOBJ* object = nullptr;  // null: the engine refused it
  CDevSurface* surface = nullptr;
  CGdiShadowSurface* next = nullptr;
  uint32_t mappings = 0;
  BOOL isCopy = FALSE;  // shows the CPU's copy

 private:
  HSURF handle_;
  SURFOBJ own_ = {};  // as the engine made it
};

CGdiShadowSurface::CGdiShadowSurface(const CPdev* pdev)
    : handle_(EngCreateBitmap({1, 1}, 0, pdev->bitmapFormat, BMF_TOPDOWN, nullptr)) {
  if (!handle_ || !EngAssociateSurface(handle_, pdev->hdev, 0)) return;
  object = EngLockSurface(handle_);
  if (object) own_ = *object;
}

CGdiShadowSurface::~CGdiShadowSurface() {
  if (object) {
    *object = own_;
    EngUnlockSurface(object);
  }
  if (handle_) EngDeleteSurface(handle_);
}

namespace {

// The one that shows the surface already, or one that shows nothing.
CGdiShadowSurface* ShadowFor(CDevSurface* surface) {
  Device2d* device = surface->pdev->draw2d;
  CGdiShadowSurface* free = nullptr;
  for (CGdiShadowSurface* shadow = device->shadows; shadow; shadow = shadow->next) {
    if (shadow->mappings == 0) free = shadow;
    else if (shadow->surface == surface) return shadow;
  }
  if (free) return free;
  auto* made = new CGdiShadowSurface(surface->pdev);
  if (!made || !made->object) {
    delete made;
    return nullptr;
  }
  made->next = device->shadows;
  return device->shadows = made;
}

BOOL ShadowSurfaceBind(CGdiShadowSurface* shadow, CDevSurface* surface, BOOL mayUseCopy) {
  shadow->isCopy = mayUseCopy && (surface->flags & kDevCpuCopy);
  uint8_t* pixels = surface->cpuCopy;
  if (!shadow->isCopy) {
    pixels = SurfaceGetAddress(surface, nullptr, TRUE, 0);
    if (!pixels) return FALSE;
    pixels += surface->windowCpuOffset;
    surface->flags &= ~kDevCpuCopy;
  }
  SURFOBJ* object = shadow->object;
  object->pvBits = object->pvScan0 = pixels;
  object->lDelta = static_cast<LONG>(surface->pitch);
  object->sizlBitmap = {static_cast<LONG>(surface->width), static_cast<LONG>(surface->height)};
  object->cjBits = surface->pitch * surface->height;
  shadow->surface = surface;
  return TRUE;
}

}  // namespace

SURFOBJ* DevSurfaceMapForEngine(CDevSurface* surface, BOOL mayUseCopy) {
  DevLockExpect(surface->pdev->adapter);
  if (surface->flags & kDevEvicted) return surface->evictedDib;
  CGdiShadowSurface* shadow = ShadowFor(surface);
  if (!shadow) return nullptr;
  if (shadow->mappings == 0) {
    if (!ShadowSurfaceBind(shadow, surface, mayUseCopy)) return nullptr;
  } else if (!shadow->isCopy) {
    GpuResourceWaitIdle(surface);
    RegWrite(surface->pdev->adapter, kMmioWindowSync, 1);
  }
  ++shadow->mappings;
  surface->flags &= ~kDevZero;
  return shadow->object;
}

void DevSurfaceUnmapForEngine(CDevSurface* surface) {
  if (surface->flags & kDevEvicted) return;
  for (CGdiShadowSurface* shadow = surface->pdev->draw2d->shadows; shadow; shadow = shadow->next) {
    if (shadow->mappings == 0 || shadow->surface != surface) continue;
    if (--shadow->mappings == 0 && !shadow->isCopy) DevSurfaceUnmap(surface);
    return;
  }
}

void ShadowSurfacesDelete(Device2d* device) {
  while (CGdiShadowSurface* shadow = device->shadows) {
    device->shadows = shadow->next;
    delete shadow;
  }
}

// The graphics engine draws on bitmaps of its own alone. A device surface borrows one of them: it is made to show the
// surface's pixels.
#include "driver/chip/registers.h"
#include "driver/core/device_lock.h"
#include "driver/draw2d/device2d.h"

// A bitmap that is lent to one surface at a time. The device keeps these in a list and takes one
// without mappings for the next surface; a new one is made only when all are in use.
class CGdiShadowSurface : public DevObject {
 public:
  explicit CGdiShadowSurface(const CPdev* pdev);
  ~CGdiShadowSurface();
  CGdiShadowSurface(const CGdiShadowSurface&) = delete;
  CGdiShadowSurface& operator=(const CGdiShadowSurface&) = delete;

  SURFOBJ* object = nullptr;  // null: the graphics engine refused it
  CGdiShadowSurface* next = nullptr;
  uint32_t mappings = 0;
  BOOL isCopy = FALSE;  // shows the CPU's copy

 private:
  HSURF handle_;
  SURFOBJ own_ = {};  // as the graphics engine made it
};

CGdiShadowSurface::CGdiShadowSurface(const CPdev* pdev)
    : handle_(EngCreateBitmap({1, 1}, 0, pdev->bitmapFormat, BMF_TOPDOWN, nullptr)) {
  // No hooks are asked for, so the graphics engine draws on the bitmap itself and doesn't call the
  // driver. The size of 1 by 1 doesn't matter, as binding replaces it along with the pixels.
  if (!handle_ || !EngAssociateSurface(handle_, pdev->hdev, 0)) return;
  object = EngLockSurface(handle_);
  if (object) own_ = *object;
}

CGdiShadowSurface::~CGdiShadowSurface() {
  // The object gets its own fields back before it is unlocked, or the graphics engine would be
  // left with a bitmap that points at a surface's pixels.
  if (object) {
    *object = own_;
    EngUnlockSurface(object);
  }
  if (handle_) EngDeleteSurface(handle_);
}

namespace {

__attribute__((noinline, cold)) CGdiShadowSurface* MakeShadow(const CPdev* pdev) {
  auto* made = new CGdiShadowSurface(pdev);
  if (!made || !made->object) {
    delete made;
    return nullptr;
  }
  made->next = pdev->draw2d->shadows;
  return pdev->draw2d->shadows = made;
}

CGdiShadowSurface* FreeShadow(const CPdev* pdev) {
  CGdiShadowSurface* shadow = pdev->draw2d->shadows;
  while (shadow && shadow->mappings) shadow = shadow->next;
  return shadow ? shadow : MakeShadow(pdev);
}

BOOL ShadowSurfaceBind(CGdiShadowSurface* shadow, CDevSurface* surface, BOOL mayUseCopy) {
  uint8_t* pixels;
  if (mayUseCopy && (surface->flags & kDevCpuCopy)) {
    pixels = surface->cpuCopy;
    shadow->isCopy = TRUE;
  } else {
    pixels = SurfaceGetAddress(surface, nullptr, TRUE, 0);
    // Fails before the shadow or the surface is changed, so the shadow stays free.
    if (!pixels) return FALSE;
    pixels += surface->windowCpuOffset;
    // What is drawn straight into the memory doesn't reach the CPU's copy, which no longer counts
    // from here on.
    surface->flags &= ~kDevCpuCopy;
    shadow->isCopy = FALSE;
  }
  const uint32_t width = surface->width, height = surface->height, pitch = surface->pitch;
  SURFOBJ* object = shadow->object;
  object->pvBits = object->pvScan0 = pixels;
  object->lDelta = static_cast<LONG>(pitch);
  object->sizlBitmap = {static_cast<LONG>(width), static_cast<LONG>(height)};
  object->cjBits = pitch * height;
  object->iBitmapFormat = surface->format;  // translucent pointers have 32 bits on every desktop
  surface->shadow = shadow;
  return TRUE;
}

}  // namespace

SURFOBJ* DevSurfaceMapForEngine(CDevSurface* surface, BOOL mayUseCopy) {
  DevLockExpect(surface->pdev->adapter);
  // An evicted surface has a bitmap of its own, and no mapping is counted.
  if (surface->flags & kDevEvicted) return surface->evictedDib;
  CGdiShadowSurface* shadow = surface->shadow;
  if (!shadow) {
    shadow = FreeShadow(surface->pdev);
    if (!shadow || !ShadowSurfaceBind(shadow, surface, mayUseCopy)) return nullptr;
  } else if (!shadow->isCopy) {
    // The memory is mapped already, but the engine may have drawn since, so the CPU waits again.
    GpuResourceWaitIdle(surface);
    RegWrite(surface->pdev->adapter, kMmioWindowSync, 1);
  }
  ++shadow->mappings;
  surface->flags &= ~kDevZero;
  return shadow->object;
}

void DevSurfaceUnmapForEngine(CDevSurface* surface) {
  CGdiShadowSurface* shadow = surface->shadow;  // none for an evicted surface
  // Only the last unmapping goes on. It frees the shadow for other surfaces, and unmaps the memory
  // unless the CPU's copy was shown, which was never mapped.
  if (!shadow || --shadow->mappings) return;
  surface->shadow = nullptr;
  if (!shadow->isCopy) DevSurfaceUnmap(surface);
}

void ShadowSurfacesDelete(Device2d* device) {
  // Mappings aren't looked at, so none may be open by now.
  while (CGdiShadowSurface* shadow = device->shadows) {
    device->shadows = shadow->next;
    delete shadow;
  }
}

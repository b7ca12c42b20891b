// Menus that are to vanish soon: what lies under them is kept, with its picture.
#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/draw2d/copy_engine.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_context.h"

namespace {

// The picture's share lies to the right of the desktop's.
struct SavedParts {
  // Both parts share one bitmap, side by side and as high as the higher one. A menu of 200 x 300
  // whose picture is 300 x 200 has the latter at x = 200 to 500, in a bitmap of 500 x 300.
  SavedParts(const C2dRenderContext& context, const RECTL& rect) : desktop(rect), picture(rect) {
    if (context.flags & kTransformMoves) Transform2dRect(context, &picture, nullptr, FALSE);
    inDesktop = {0, 0, rect.right - rect.left, rect.bottom - rect.top};
    inPicture = {inDesktop.right, 0, inDesktop.right + picture.right - picture.left, picture.bottom - picture.top};
    size = {inPicture.right, inDesktop.bottom > inPicture.bottom ? inDesktop.bottom : inPicture.bottom};
  }
  RECTL desktop, picture;      // on their surfaces
  RECTL inDesktop, inPicture;  // in the bitmap
  SIZEL size;
};

// Nothing is scaled: `rect` gives the size, and of `source` only the upper left corner counts.
BOOL CopyPart(SURFOBJ* to, const RECTL& rect, SURFOBJ* from, const RECTL& source) {
  RECTL target = rect;
  POINTL start = {source.left, source.top};
  return CopyBitsEngine(to, from, nullptr, nullptr, &target, &start);
}

void DeleteSaved(Device2d* device) {
  if (!device->savedScreen) return;
  EngDeleteSurface(reinterpret_cast<HSURF>(device->savedScreen));
  device->savedScreen = nullptr;
}

BOOL Save(CPdev* pdev, SURFOBJ* desktop, SURFOBJ* picture, const SavedParts& parts) {
  Device2d* device = pdev->draw2d;
  // One screen is kept at a time. Saving again drops the earlier one, whose identifier is then
  // refused.
  DeleteSaved(device);
  device->savedScreen = DrvCreateDeviceBitmap(HandleOf(pdev), parts.size, pdev->bitmapFormat);
  SURFOBJ* saved = device->savedScreen ? EngLockSurface(reinterpret_cast<HSURF>(device->savedScreen)) : nullptr;
  const BOOL isDone = saved && CopyPart(saved, parts.inDesktop, desktop, parts.desktop) &&
                      CopyPart(saved, parts.inPicture, picture, parts.picture);
  // Unlocked before a failed save deletes the bitmap: a surface that is still locked can't be
  // deleted.
  if (saved) EngUnlockSurface(saved);
  if (!isDone) DeleteSaved(device);
  return isDone;
}

BOOL Restore(CPdev* pdev, SURFOBJ* desktop, SURFOBJ* picture, const SavedParts& parts) {
  SURFOBJ* saved = EngLockSurface(reinterpret_cast<HSURF>(pdev->draw2d->savedScreen));
  BOOL isDone = saved != nullptr;
  if (saved) {
    // Held until the copies are enabled again, so that others who take the lock don't draw while
    // they are off.
    CDevLockGuard lock(pdev);
    // Each gets its own part: no copy from one to the other has to follow.
    pdev->transform.copiesEnabled = FALSE;
    isDone = CopyPart(desktop, parts.desktop, saved, parts.inDesktop);
    // Not joined by &&, so the picture is put back even when the desktop's part failed.
    isDone &= CopyPart(picture, parts.picture, saved, parts.inPicture);
    pdev->transform.copiesEnabled = TRUE;
    EngUnlockSurface(saved);
  }
  // A saved screen serves for one restore, and is gone after a failed one, too.
  DeleteSaved(pdev->draw2d);
  return isDone;
}

}  // namespace

void SavedScreenDelete(Device2d* device) { DeleteSaved(device); }

// The bitmap's handle serves as the identifier that SS_SAVE returns. 0 says that nothing was
// saved, and the graphics engine has to see to the area itself.
ULONG DDICALL DrvSaveScreenBits(SURFOBJ* pso, ULONG iMode, ULONG ident, RECTL* prcl) {
  CDevSurface* surface = DevSurfaceOf(pso);
  if (!surface || !(surface->flags & kDevDisplay)) return 0;
  CPdev* pdev = surface->pdev;
  const C2dRenderContext& context = pdev->transform;
  CDevSurface* displayed = context.displayedSurface;
  // Whatever is cheap to copy once more needn't be kept.
  if (!context.active || !(context.flags & (kTransformDeep | kTransformAskRotation)) || surface == displayed ||
      surface->bytesPerPixel != displayed->bytesPerPixel)
    return 0;

  const auto kept = reinterpret_cast<ULONG>(pdev->draw2d->savedScreen);
  // Restoring and freeing need the identifier of the very bitmap that is kept now.
  if (iMode != SS_SAVE && (!kept || ident != kept)) return 0;
  // Handled before the parts are laid out, since freeing needs no rectangle.
  if (iMode == SS_FREE) {
    DeleteSaved(pdev->draw2d);
    return TRUE;
  }
  const SavedParts parts(context, *prcl);
  SURFOBJ picture = ObjectOf(displayed);
  // Works on the displayed surface through a SURFOBJ made for this call, as the caller passes only
  // the desktop's.
  if (iMode == SS_RESTORE) return Restore(pdev, pso, &picture, parts);
  // A picture that waits for another output's blank is behind.
  return iMode == SS_SAVE && !context.waitsForBlank && Save(pdev, pso, &picture, parts)
             ? reinterpret_cast<ULONG>(pdev->draw2d->savedScreen)
             : 0;
}

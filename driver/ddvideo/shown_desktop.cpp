/*
 * Keeps a desktop and the picture of it that is on the screen in step. For transfers and locks a
 * pull first fetches what exists only on the picture, then the next handler does the work; after a
 * transfer or an unlock a push brings the changed area to the picture. New surfaces and views that
 * would flip are refused while the head can't. Pull and push expect the device lock.
 */
#include "driver/ddvideo/shown_desktop.h"

#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/deep_colour.h"
#include "driver/ddvideo/scaler/back_end_scaler.h"
#include "driver/display/flip_controller.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"

void DdPrimaryPull(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  if (!pdev->transform.active || !pdev->transform.pendingValid) return;
  C2dOperation operation(pdev);
  DrawContextBindSurface(pdev, nullptr, nullptr, nullptr, FALSE);
}

void DdPrimaryPush(CPdev* pdev, const RECTL* rect) {
  DevLockExpect(pdev->adapter);
  C2dRenderContext& context = pdev->transform;
  const CSurface* front = pdev->aggregate->frontSurface;
  const bool isPictureShown = !front || front == pdev->aggregate->primarySurface;
  // Outputs that were set anew show the desktop, too, and what was drawn there before.
  const bool isSetAnew = !isPictureShown && HeadFlips(pdev)->queue.state->lastAddress == kAnyAddress;
  if (!context.active || !(isPictureShown || isSetAnew)) return;  // DdLeaveFrontSurface makes up for it
  // For outputs set anew the caller's rectangle isn't enough: the whole picture has to be drawn
  // again.
  const RECTL changed = rect && !isSetAnew ? *rect : RECTL{0, 0, context.size.cx, context.size.cy};
  context.isTearFree = SettingValue(pdev, Setting::OGLTearingFree) == 1;
  {
    // The inner block makes this happen before isTearFree is cleared below.
    C2dOperation operation(pdev);  // its end copies
    if (!operation.IsDisabled()) {
      SwCursorExclude(pdev, context.drawingSurface, &changed);
      DrawContextBindSurface(pdev, context.drawingSurface, &changed, nullptr, FALSE);
    }
  }
  context.isTearFree = FALSE;
}

void DdLeaveFrontSurface(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  // The front surface changes first: DdPrimaryPush would otherwise still find the flipped one
  // there and could return without copying.
  CSurface* desktop = pdev->aggregate->frontSurface = pdev->aggregate->primarySurface;
  DdPrimaryPush(pdev, nullptr);
  if (desktop) ScalerFollow(pdev, desktop);
}

namespace {

bool ShowsDesktop(const CSurface* surface) { return surface && surface->surfaceFlags & kSurfaceShowsDesktop; }

}  // namespace

uint32_t ShownDesktopTransfer(CPdev* pdev, XferRequest* request, CTransferHandler* next) {
  const bool isTarget = ShowsDesktop(request->destination);
  // A mere target is pulled as well: a later pull would put older drawing over the new pixels.
  if (isTarget || ShowsDesktop(request->source)) DdPrimaryPull(pdev);
  RECTL *source, *destination;
  XferRequestRects(request, &source, &destination);
  // A copy, because the pointer leads to the request's rectangle, which the next handlers may
  // change.
  const RECTL changed = *destination;
  const uint32_t isDone = next->Execute(pdev, request);
  // Also after a failure: some of it may have been drawn.
  if (isTarget) DdPrimaryPush(pdev, &changed);
  return isDone;
}

CSurface* ShownDesktopCreateView(CPdev* pdev, DdViewRequest* request, CCreateViewHandler* next) {
  return request->caps & DDSCAPS_FLIP && !CanFlip(pdev) ? nullptr : next->Execute(pdev, request);
}

CSurface* ShownDesktopCreateSurface(CPdev* pdev, DdSurfaceRequest* request, CCreateSurfaceHandler* next) {
  return TakesTurnsOnScreen(pdev, *request->local) && !CanFlip(pdev) ? nullptr : next->Execute(pdev, request);
}

// While the application may write, what the desktop's own drawing changes on the picture has to be on the desktop at
// once: later it would overwrite the application's pixels.
BOOL ShownDesktopLock(CPdev* pdev, DdLockRequest* request, CLockHandler* next) {
  if (!ShowsDesktop(request->surface)) return next->Execute(pdev, request);
  DdPrimaryPull(pdev);
  const BOOL isLocked = next->Execute(pdev, request);
  // Only the first of overlapping locks saves the setting; a second one would save the FALSE that
  // is set here. Busy requests aren't counted.
  if (!request->isBusy && !pdev->aggregate->desktopLocks++) {
    pdev->aggregate->desktopDeferrable = pdev->transform.deferrable;
    pdev->transform.deferrable = FALSE;
  }
  return isLocked;
}

uint32_t ShownDesktopUnlock(CPdev* pdev, DdUnlockRequest* request, CUnlockHandler* next) {
  CSurface* surface = request->surface;
  const uint32_t result = next->Execute(pdev, request);
  if (!ShowsDesktop(surface)) return result;
  const RECTL& changed = surface->applicationLocks.changed;
  // An area whose right or bottom edge is 0 doesn't tell what changed, so all of the desktop is
  // copied.
  DdPrimaryPush(pdev, changed.right && changed.bottom ? &changed : nullptr);
  // With two overlapping locks the count goes from 2 to 1 to 0, and only the last step restores
  // the setting. The first test keeps an unlock without a counted lock from lowering the count
  // below 0.
  if (pdev->aggregate->desktopLocks && !--pdev->aggregate->desktopLocks)
    pdev->transform.deferrable = pdev->aggregate->desktopDeferrable;
  return result;
}

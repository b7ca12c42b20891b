/*
 * Takes an engine-drawn pointer off the desktop before something draws on it or reads it, and puts
 * it back afterwards. Excluding marks the running 2D operation with kPointerHidden; clearing that
 * mark makes the absence outlast the operation, and cursorHidden in the aggregate remembers it.
 * The restore sets the mark again in an operation of its own, whose end brings the pointer back.
 */
#include "driver/ddvideo/pointer_away.h"

#include "driver/core/geometry.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/pointer.h"
#include "driver/draw2d/pointer/sw_cursor.h"

BOOL DdExcludeSwCursor(CPdev* pdev, const CSurface* destination, const CSurface* source, const RECTL* destinationRect,
                       const RECTL* sourceRect) {
  DevLockExpect(pdev->adapter);
  if (!(pdev->context2d.flags & kPointerDrawn)) return FALSE;
  RECTL touched = {0, 0, 0, 0};
  BOOL touches = FALSE;
  const auto touch = [&](const CSurface* surface, const RECTL* rect) {
    if (!surface || !(surface->surfaceFlags & kSurfaceShowsDesktop)) return;
    const RECTL whole = WholeOf(surface);
    // Two desktop rectangles become one around both, so a pointer that lies between them may be
    // taken away too.
    if (touches) RectUnion(&touched, rect ? *rect : whole);
    else touched = rect ? *rect : whole;
    touches = TRUE;
  };
  touch(destination, destinationRect);
  touch(source, sourceRect);
  if (!touches) return FALSE;

  C2dOperation exclusion(pdev);
  SwCursorExclude(pdev, &pdev->draw2d->primary, &touched);
  uint32_t& operation = pdev->context2d.operationFlags;
  if (!(operation & kPointerHidden)) return FALSE;
  // The desktop may be drawn on before it comes back, and the end of that must not bring it.
  operation &= ~kPointerHidden;
  pdev->aggregate->cursorHidden = 1;
  return TRUE;
}

void DdRestoreSwCursor(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  if (!pdev->aggregate->cursorHidden) return;
  pdev->aggregate->cursorHidden = 0;
  if (pdev->draw2d->pointer->hidden) return;  // by the graphics engine, meanwhile
  C2dOperation restoring(pdev);
  pdev->context2d.operationFlags |= kPointerHidden;
}

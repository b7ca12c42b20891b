/*
 * Lets the graphics engine draw with the CPU on surfaces that live in video memory. A call without
 * device surfaces goes straight to its Draw. For others DdiCallExecute opens an operation, looks
 * again at where the pictures are now, fulfils what the operation demands, and maps the surfaces
 * around Draw. When two surfaces are too large to be mapped together, it tries to move one into
 * system memory for the length of the call.
 */
#include "driver/draw2d/ddi_call.h"

#include <algorithm>

#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"

namespace {

// Device surfaces are mapped as long as the graphics engine draws. Other objects are bitmaps of its own already.
BOOL DrawMapped(const CDdiCall& call, CDevSurface* target, CDevSurface* source, SURFOBJ* to, SURFOBJ* from) {
  if (target) to = DevSurfaceMapForEngine(target, FALSE);
  // A surface that is drawn onto itself is mapped and unmapped once, and Draw gets the same object
  // twice, as the caller gave it.
  if (call.psoSrc == call.psoDst) {
    source = nullptr;
    from = to;
  } else if (source) {
    from = DevSurfaceMapForEngine(source, TRUE);
  }
  // A null source is right only for calls that have none. After a failed mapping nothing is drawn,
  // but what did get mapped is still unmapped.
  const BOOL drawn = to && (from || !call.psoSrc) && call.Draw(to, from);
  if (source && from) DevSurfaceUnmapForEngine(source);
  if (target && to) DevSurfaceUnmapForEngine(target);
  return drawn;
}

__attribute__((noinline, cold)) BOOL DrawOneEvicted(const CDdiCall& call, CDevSurface* target, CDevSurface* source,
                                                    SURFOBJ* to, SURFOBJ* from) {
  // A shown surface can't be evicted, so the other one goes. If that fails too, both are mapped
  // together after all.
  CDevSurface* evicted = source->flags & kDevDisplay ? target : source;
  const BOOL isEvicted = DevBitmapEvictToDib(evicted) != nullptr;
  const BOOL drawn = DrawMapped(call, target, source, to, from);
  if (isEvicted) DevBitmapRestore(evicted);
  return drawn;
}

// Corners that have changed places mirror what is stretched.
RECTL InOrder(const RECTL& rect) {
  return {std::min(rect.left, rect.right), std::min(rect.top, rect.bottom), std::max(rect.left, rect.right),
          std::max(rect.top, rect.bottom)};
}

__attribute__((noinline, cold)) void FulfilDuties(const CDdiCall& call, CPdev* pdev, CDevSurface* target,
                                                  CDevSurface* source, const RECTL* drawn) {
  // Some calls don't say where they draw.
  const RECTL all = {0, 0, pdev->width, pdev->height};
  const RECTL* touched = drawn ? drawn : &all;
  SwCursorExcludeSrcDst(pdev, target, source, touched, call.prclSrc ? call.prclSrc : &all);
  DrawContextBindSurface(pdev, target, touched, call.pco, FALSE);
}

}  // namespace

BOOL DdiCallExecute(const CDdiCall& call) {
  SURFOBJ *to = call.psoDst, *from = call.psoSrc;
  CDevSurface *target = DevSurfaceOf(to), *source = DevSurfaceOf(from);
  if (!target && !source) return call.Draw(to, from);

  // Only now: until the operation has the device lock, somebody who needs memory may still evict a surface.
  CPdev* pdev = (source ? source : target)->pdev;
  // Left 50 and right 10 become 10 to 50. The pointer stays null when the call doesn't say where
  // it draws.
  const RECTL rect = call.prclTrg ? InOrder(*call.prclTrg) : RECTL{}, *drawn = call.prclTrg ? &rect : nullptr;
  C2dOperation operation(pdev, call.withBracket);
  TakeEvicted(&target, &to);
  TakeEvicted(&source, &from);
  if (!to || (call.psoSrc && !from)) return FALSE;  // there was no room for the picture
  if (!target && !source) return call.Draw(to, from);
  if (pdev->context2d.flags & (C2dOperation::kDuties | kCallsRefused)) [[unlikely]] {
    if (pdev->context2d.flags & kCallsRefused) return FALSE;
    if (call.withBracket && operation.IsDisabled()) return TRUE;
    if (call.withBracket) FulfilDuties(call, pdev, target, source, drawn);
  }
  operation.Drew(target, drawn);
  if (target && source && target != source &&
      SurfaceLayoutSize(target->layout, 1) + SurfaceLayoutSize(source->layout, 1) > kMappedTogether) [[unlikely]]
    return DrawOneEvicted(call, target, source, to, from);
  return DrawMapped(call, target, source, to, from);
}

BOOL DdiCallPlgBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMsk, CLIPOBJ* pco, XLATEOBJ* pxlo,
                   COLORADJUSTMENT* pca, POINTL* pptlBrushOrg, POINTFIX* pptfx, RECTL* prcl, POINTL* pptl,
                   ULONG iMode) {
  // The graphics engine gives three corners.
  const POINTFIX fourth = {pptfx[1].x + pptfx[2].x - pptfx[0].x, pptfx[1].y + pptfx[2].y - pptfx[0].y};
  // The three corners and B + C - A span the parallelogram: (0,0), (160,0) and (0,160) give
  // (160,160) as the fourth.
  RECTL bounds = {fourth.x, fourth.y, fourth.x, fourth.y};
  for (uint32_t i = 0; i < 3; ++i) {
    const POINTFIX& corner = pptfx[i];
    if (corner.x < bounds.left) bounds.left = corner.x;
    if (corner.y < bounds.top) bounds.top = corner.y;
    if (corner.x > bounds.right) bounds.right = corner.x;
    if (corner.y > bounds.bottom) bounds.bottom = corner.y;
  }
  // Corners are in sixteenths of a pixel. The shift rounds left and top down: 24, which is 1.5
  // pixels, becomes 1.
  bounds = {bounds.left >> 4, bounds.top >> 4, (bounds.right + 1) >> 4, (bounds.bottom + 1) >> 4};
  // The bounds only tell DdiCallExecute where drawing happens; the graphics engine gets the
  // corners themselves.
  return DdiCallExecute(CDdiCallOf(psoTrg, psoSrc, pco, &bounds, prcl, [=](SURFOBJ* to, SURFOBJ* from) {
    return EngPlgBlt(to, from, psoMsk, pco, pxlo, pca, pptlBrushOrg, pptfx, prcl, pptl, iMode);
  }));
}

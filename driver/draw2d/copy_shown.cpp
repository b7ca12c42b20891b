// Scrolls of a desktop that is shown by way of another surface.
#include "driver/core/geometry.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/draw_context.h"

namespace {

// TRUE: a copy within the picture gives the same pixels there as one within the desktop that is then brought over.
bool CanCopyPicture(const C2dRenderContext& context, const CDevSurface* surface, const RECTL& to, const RECTL& from,
                    const CopyState& state) {
  constexpr uint32_t kOtherColours = kTransformDeep | kTransformGrey;
  const CDevSurface* displayed = context.displayedSurface;
  const bool isPlain = state.rop4 == kSourceCopy && !state.isTransparent;
  // A ROP or a colour key works on the pixels it finds, and with kOtherColours the picture's
  // differ from the desktop's, so only plain copies pass then. Both rectangles have to lie wholly
  // inside of visibleRect, or part of the copy couldn't be made from the picture.
  return !context.waitsForBlank && !context.targetIsDisplayed && displayed->block &&
         !(context.flags & kTransformTables) && (isPlain || !(context.flags & kOtherColours)) &&
         !((surface->flags | displayed->flags) & kDevOversize) && RectContains(context.visibleRect, to) &&
         RectContains(context.visibleRect, from);
}

}  // namespace

BOOL ScreenCopyTransformed(CDevSurface* surface, const RECTL& to, POINTL from, CLIPOBJ* clip, ULONG order,
                           const CopyState& state) {
  CPdev* pdev = surface->pdev;
  C2dRenderContext& context = pdev->transform;
  if (!context.active || !context.copiesEnabled) return FALSE;
  DrawContextBindSurface(pdev, surface, &to, clip, TRUE);
  // Leads from a target pixel to its source: with to.left = 100 and from.x = 140, dx is 40.
  const LONG dx = from.x - to.left, dy = from.y - to.top;
  RECTL source = to;
  RectOffset(&source, dx, dy);
  if (!context.updateValid || !CanCopyPicture(context, surface, to, source, state)) {
    DrawContextBindSurface(pdev, surface, &to, clip, FALSE);
    return FALSE;
  }

  SURFOBJ picture = ObjectOf(context.displayedSurface);
  const auto copy = [&](RECTL part) {
    RECTL read = part;
    RectOffset(&read, dx, dy);
    // The shift holds in desktop coordinates, so it is added before both rectangles are
    // transformed.
    if (context.flags & kTransformMoves) {
      Transform2dRect(context, &part, nullptr, FALSE);
      Transform2dRect(context, &read, nullptr, FALSE);
    }
    return ScreenBlt(&picture, &picture, nullptr, part, {read.left, read.top}, state) != FALSE;
  };
  // Without a complex clip nothing is cut here: `to` has to lie within the clip's bounds already.
  if (IsComplex(clip)) ForClipRects(clip, to, copy, order);
  else copy(to);

  context.updateValid = FALSE;
  // FALSE doesn't mean here that nothing was copied: the picture has its new pixels, and the
  // caller still has to copy within the desktop.
  if (!context.deferrable) return FALSE;
  RECTL changed = to;
  if (context.flags & kTransformMoves) Transform2dRect(context, &changed, nullptr, FALSE);
  if (context.pendingValid) RectUnion(&context.pendingRect, changed);
  else context.pendingRect = changed;
  context.pendingValid = TRUE;
  return TRUE;
}

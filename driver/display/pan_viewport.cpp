/*
 * Moves a view in whole steps within its bounds as the pointer travels. PanSetMode derives the
 * inner zone from the view, and FollowPoint measures how far a point lies beyond that zone, cuts
 * the distance to the room left in the bounds, and shifts view and zone together. Resize,
 * SetBounds and Move end in PanSetMode so that the zone fits the view again. OnViewSet then lets a
 * derived class record where the view is.
 */
#include "driver/display/pan_viewport.h"

#include "driver/core/geometry.h"

namespace {

bool Fits(const RECTL& inner, const RECTL& outer) {
  return RectWidth(inner) <= RectWidth(outer) && RectHeight(inner) <= RectHeight(outer);
}

// Moves the corner toward zero onto whole steps.
void AlignToSteps(const CPanViewport& viewport, RECTL* r) {
  // With a step of 8, a left edge of 21 becomes 16. The size stays.
  RectMoveTo(r, r->left / viewport.stepX * viewport.stepX, r->top / viewport.stepY * viewport.stepY);
}

void PushInside(RECTL* r, const RECTL& bounds) {
  if (r->right > bounds.right) RectOffset(r, bounds.right - r->right, 0);
  if (r->bottom > bounds.bottom) RectOffset(r, 0, bounds.bottom - r->bottom);
  // Near edges come last, so a rectangle larger than the bounds ends up at their left and top.
  if (r->left < bounds.left) RectOffset(r, bounds.left - r->left, 0);
  if (r->top < bounds.top) RectOffset(r, 0, bounds.top - r->top);
}

// Whole steps that take the zone's near or far edge to the point or beyond.
int32_t StepsToPoint(int32_t point, int32_t low, int32_t high, int32_t step) {
  // Rounds up, so the edge reaches the point: point 1030, edge 1023 and step 8 give (7 + 7) / 8 *
  // 8 = 8.
  if (point > high) return (point - high + step - 1) / step * step;
  if (point < low) return -((low - point + step - 1) / step * step);
  return 0;
}

int32_t ClampToBounds(int32_t distance, int32_t low, int32_t high, int32_t boundsLow, int32_t boundsHigh,
                      int32_t step) {
  // Rounds down to what still fits: with 10 pixels left and a step of 8 the view moves 8, and with
  // fewer than 8 left it stays.
  if (low + distance < boundsLow) distance = (boundsLow - low) / step * step;
  if (high + distance > boundsHigh) distance = (boundsHigh - high) / step * step;
  return distance;
}

// A step that the miniport leaves at 0 counts as one pixel.
int32_t Step(uint32_t step) { return step && step <= 0x7FFFFFFF ? static_cast<int32_t>(step) : 1; }

}  // namespace

CPanViewport::CPanViewport(uint32_t stepX, uint32_t stepY, const RECTL& view, const RECTL& bounds)
    : view(view), bounds(bounds), stepX(Step(stepX)), stepY(Step(stepY)), innerZone(bounds) {}

void CPanViewport::PanSetMode(uint32_t newMode) {
  if (newMode == kPanCentred) {
    // A zone of one step in the middle: a view from 0 to 1024 with step 8 gives 508 to 516, which
    // the alignment below moves to 504 to 512.
    const int32_t left = view.left + RectWidth(view) / 2 - stepX / 2, top = view.top + RectHeight(view) / 2 - stepY / 2;
    innerZone = {left, top, left + stepX, top + stepY};
  } else if (newMode == kPanAtEdge || newMode == kPanReport) {
    innerZone = {view.left, view.top, view.right - 1, view.bottom - 1};  // up to the last pixel that is seen
  } else {
    innerZone = bounds;
  }
  // Zone and view are aligned by the same rule, so a zone that shares the view's corner keeps
  // sharing it.
  AlignToSteps(*this, &innerZone);
  AlignToSteps(*this, &view);
  mode = newMode;
  OnViewSet();
}

BOOL CPanViewport::FollowPoint(int32_t x, int32_t y) {
  if (mode == kPanOff || mode == kPanFixed) return FALSE;
  if (x < bounds.left || x > bounds.right || y < bounds.top || y > bounds.bottom) return FALSE;
  // With a step of 8, bounds up to 1600, a view of 0 to 1024 and its zone ending at 1023, x = 1030
  // moves both by 8.
  const int32_t dx = ClampToBounds(StepsToPoint(x, innerZone.left, innerZone.right, stepX), view.left, view.right,
                                   bounds.left, bounds.right, stepX);
  const int32_t dy = ClampToBounds(StepsToPoint(y, innerZone.top, innerZone.bottom, stepY), view.top, view.bottom,
                                   bounds.top, bounds.bottom, stepY);
  if (!dx && !dy) return FALSE;
  // In this mode TRUE means that the view would have to move; nothing is changed.
  if (mode != kPanReport) {
    RectOffset(&view, dx, dy);
    RectOffset(&innerZone, dx, dy);
    OnViewSet();
  }
  return TRUE;
}

BOOL CPanViewport::CentreOnPoint(int32_t x, int32_t y) {
  if (Fits(view, bounds)) {
    RectMoveTo(&view, x - RectWidth(view) / 2, y - RectHeight(view) / 2);
    AlignToSteps(*this, &view);
    // Pushing can leave the view between steps: 1024 pixels in bounds of 1366 go to 342, and the
    // second alignment brings them to 336.
    PushInside(&view, bounds);
    AlignToSteps(*this, &view);
  }
  // A zone larger than the view stays where it is, such as one that spans wider bounds.
  if (Fits(innerZone, view)) {
    RectMoveTo(&innerZone, view.left + (RectWidth(view) - RectWidth(innerZone)) / 2,
               view.top + (RectHeight(view) - RectHeight(innerZone)) / 2);
    AlignToSteps(*this, &innerZone);
  }
  OnViewSet();
  return TRUE;
}

BOOL CPanViewport::Resize(int32_t width, int32_t height) {
  if (width <= 0 || height <= 0 || width > RectWidth(bounds) || height > RectHeight(bounds)) return FALSE;
  view.right = view.left + width;
  view.bottom = view.top + height;
  // The size was checked above, so moving back from the far edges can't pass the near ones.
  if (view.right > bounds.right) RectOffset(&view, bounds.right - view.right, 0);
  if (view.bottom > bounds.bottom) RectOffset(&view, 0, bounds.bottom - view.bottom);
  PanSetMode(mode);
  return TRUE;
}

BOOL CPanViewport::SetBounds(int32_t right, int32_t bottom) {
  bounds.right = right;
  bounds.bottom = bottom;
  // In the modes where the zone is a copy of the bounds, this renews it.
  PanSetMode(mode);
  return TRUE;
}

BOOL CPanViewport::Move(int32_t left, int32_t top) {
  // A view of 1024 in bounds 1600 wide can begin at 0 to 576.
  if (left < 0 || top < 0 || left > RectWidth(bounds) - RectWidth(view) || top > RectHeight(bounds) - RectHeight(view))
    return FALSE;
  RectMoveTo(&view, left, top);
  PanSetMode(mode);
  return TRUE;
}

// The record is read once here and written on later changes, so it must outlive this object.
CPanViewportLinked::CPanViewportLinked(uint32_t stepX, uint32_t stepY, RECTL* record, const RECTL& bounds)
    : CPanViewport(stepX, stepY, *record, bounds), record_(record) {
  if (!RectIntersectWith(&view, bounds)) view = bounds;
  *record_ = view;
}

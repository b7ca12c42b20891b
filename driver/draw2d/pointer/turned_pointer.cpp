/*
 * Makes turned copies of a pointer's mask and colours and puts them into the shape, with its
 * rectangle and hot spot mapped to match. The constructor does all of this, or leaves the shape
 * alone if a copy fails; the destructor deletes the copies, so the shape mustn't be used after
 * that.
 */
#include "driver/draw2d/pointer/turned_pointer.h"

#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/dev_bitmap.h"

namespace {

// `down`: where the turned part begins in the copy.
BOOL CopyTurned(const CPdev* pdev, SURFOBJ* to, SURFOBJ* from, RECTL part, LONG down) {
  constexpr LONG kParts = 16;  // of a pixel
  const SIZEL size = {kParts * (part.right - part.left), kParts * (part.bottom - part.top)};
  POINTFIX corners[3];
  const POINTL plain[3] = {{0, 0}, {size.cx - 1, 0}, {0, size.cy - 1}};
  for (uint32_t i = 0; i < 3; ++i) {
    POINTL at = plain[i];
    DrawContextMapPoint(pdev->transform, &at, &size, FALSE);
    // Corners are in sixteenths of a pixel, as POINTFIX has them: a width of 32 ends at 511.
    corners[i] = {at.x, at.y + kParts * down};
  }
  return DdiCallPlgBlt(to, from, nullptr, nullptr, nullptr, nullptr, nullptr, corners, &part, nullptr, COLORONCOLOR);
}

SURFOBJ* PointerRotateMaskBitmap(const CPdev* pdev, SURFOBJ* mask) {
  const LONG width = mask->sizlBitmap.cx, height = mask->sizlBitmap.cy / 2;
  SIZEL turned = {width, height};
  DrawContextMapSize(pdev->transform, &turned);
  SURFOBJ* copy = DibCreate(pdev, {turned.cx, 2 * turned.cy}, mask->iBitmapFormat);
  // The AND and XOR halves are turned one by one. Turned as a whole, a quarter turn would put them
  // side by side instead of one above the other.
  if (copy && CopyTurned(pdev, copy, mask, {0, 0, width, height}, 0) &&
      CopyTurned(pdev, copy, mask, {0, height, width, 2 * height}, turned.cy))
    return copy;
  DibDelete(copy);
  return nullptr;
}

SURFOBJ* PointerRotateColorBitmap(const CPdev* pdev, SURFOBJ* colour) {
  SIZEL turned = colour->sizlBitmap;
  DrawContextMapSize(pdev->transform, &turned);
  SURFOBJ* copy = DibCreate(pdev, turned, colour->iBitmapFormat);
  if (copy && CopyTurned(pdev, copy, colour, {0, 0, colour->sizlBitmap.cx, colour->sizlBitmap.cy}, 0)) return copy;
  DibDelete(copy);
  return nullptr;
}

}  // namespace

CTurnedPointer::CTurnedPointer(CPdev* pdev, PointerShape* shape) {
  if (!TurnsPointer(pdev)) return;
  SIZEL size = {0, 0};
  if (shape->colour) size = shape->colour->sizlBitmap;
  if (shape->mask) size = {shape->mask->sizlBitmap.cx, shape->mask->sizlBitmap.cy / 2};
  if (shape->mask) done = (mask_ = PointerRotateMaskBitmap(pdev, shape->mask)) != nullptr;
  if (done && shape->colour) done = (colour_ = PointerRotateColorBitmap(pdev, shape->colour)) != nullptr;
  if (!done) return;
  shape->mask = mask_;
  shape->colour = colour_;
  // Uses the size before the turn, which for a mask is half its height.
  Transform2dRect(pdev->transform, &shape->rect, &size, FALSE);
  DrawContextMapPoint(pdev->transform, &shape->hot, &size, FALSE);
}

CTurnedPointer::~CTurnedPointer() {
  DibDelete(mask_);
  DibDelete(colour_);
}

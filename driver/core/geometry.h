// Rectangles with exclusive right and bottom edges, and rotated displays.
#pragma once

#include "platform/miniport.h"

// Rectangles may come unchecked: the difference of their sides wraps.
constexpr LONG RectWidth(const RECTL& r) {
  return static_cast<LONG>(static_cast<uint32_t>(r.right) - static_cast<uint32_t>(r.left));
}
constexpr LONG RectHeight(const RECTL& r) {
  return static_cast<LONG>(static_cast<uint32_t>(r.bottom) - static_cast<uint32_t>(r.top));
}

constexpr bool RectIsEmpty(const RECTL& r) { return r.left >= r.right || r.top >= r.bottom; }
constexpr bool RectContains(const RECTL& outer, const RECTL& inner) {
  return outer.left <= inner.left && outer.top <= inner.top && outer.right >= inner.right &&
         outer.bottom >= inner.bottom;
}

// Bounding rectangle of both, empty ones included.
BOOL RectUnion(RECTL* r, const RECTL& s);

// FALSE when they have no pixel in common; r is then unchanged.
inline BOOL RectIntersectWith(RECTL* r, const RECTL& s) {
  const LONG left = r->left > s.left ? r->left : s.left, right = r->right < s.right ? r->right : s.right;
  if (left >= right) return FALSE;
  const LONG top = r->top > s.top ? r->top : s.top, bottom = r->bottom < s.bottom ? r->bottom : s.bottom;
  if (top >= bottom) return FALSE;
  *r = {left, top, right, bottom};
  return TRUE;
}

// Corner and extent are scaled apart from each other and cut toward zero.
void RectScale(RECTL* r, float sx, float sy);

inline void RectOffset(RECTL* r, int32_t dx, int32_t dy) {
  r->left += dx;
  r->right += dx;
  r->top += dy;
  r->bottom += dy;
}

// For rectangles from programs: what would leave the numbers stays at their end.
inline void RectOffsetWithin(RECTL* r, int32_t dx, int32_t dy) {
  const auto move = [](LONG* edge, int32_t by) {
    if (LONG sum; !__builtin_add_overflow(*edge, by, &sum)) *edge = sum;
    else *edge = by < 0 ? -0x7FFFFFFF : 0x7FFFFFFF;
  };
  move(&r->left, dx);
  move(&r->right, dx);
  move(&r->top, dy);
  move(&r->bottom, dy);
}

inline void RectMoveTo(RECTL* r, int32_t x, int32_t y) { RectOffset(r, x - r->left, y - r->top); }

inline BOOL RectEqual(const RECTL& a, const RECTL& b) {
  return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}
inline BOOL RectNotEqual(const RECTL& a, const RECTL& b) { return !RectEqual(a, b); }

// Orientations count quarter turns: 0-3.
constexpr bool IsSideways(uint32_t orientation) { return orientation == 1 || orientation == 3; }
BOOL SwapExtentsForRotation(SIZEL* extent, uint32_t orientation);

// Finds the output table of a kind of mode. FALSE and the first table when the configuration doesn't offer the kind.
BOOL RotationTableLookup(ConfigBlock* block, uint32_t kind, OutputTable** table);

#pragma once

#include <algorithm>
#include <vector>

#include "platform/ddi.h"

namespace host {

inline bool IsEmpty(const RECTL& r) { return r.left >= r.right || r.top >= r.bottom; }
inline RECTL Intersect(const RECTL& a, const RECTL& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}
inline bool Contains(const RECTL& outer, const RECTL& r) {
  return r.left >= outer.left && r.top >= outer.top && r.right <= outer.right && r.bottom <= outer.bottom;
}
// The same corners from left to right and from top to bottom.
inline RECTL Ordered(const RECTL& r) {
  return {std::min(r.left, r.right), std::min(r.top, r.bottom), std::max(r.left, r.right), std::max(r.top, r.bottom)};
}
inline RECTL Bounds(const SURFOBJ& surface) { return {0, 0, surface.sizlBitmap.cx, surface.sizlBitmap.cy}; }
inline RECTL Move(const RECTL& r, LONG x, LONG y) { return {r.left + x, r.top + y, r.right + x, r.bottom + y}; }

// What any rectangles cover together, in bands from top to bottom and from left to right; none overlaps another.
std::vector<RECTL> Region(const std::vector<RECTL>& rectangles);

// The engine's own clip objects.
struct Clip : CLIPOBJ {
  Clip();
  // The part of a region that a drawing within `drawn` can reach.
  Clip(const std::vector<RECTL>& region, const RECTL& drawn);

  std::vector<RECTL> rectangles;  // when there are several
  std::vector<RECTL> enumerated;  // in the order that was asked for
  uint32_t next = 0;
};

// Calls draw(rectangle) for each part of `drawn` that a clip object leaves, and may be null. Like any drawing of the
// engine it ends an enumeration of the same object.
template <typename Draw>
void ForClip(CLIPOBJ* clip, const RECTL& drawn, Draw draw) {
  if (!clip || clip->iDComplexity == DC_TRIVIAL) {
    if (!IsEmpty(drawn)) draw(drawn);
    return;
  }
  RECTL bounds = Intersect(drawn, clip->rclBounds);
  if (IsEmpty(bounds)) return;
  if (clip->iDComplexity == DC_RECT) return draw(bounds);
  auto* own = static_cast<Clip*>(clip);
  own->next = own->enumerated.size();
  for (const RECTL& rectangle : own->rectangles) {
    RECTL part = Intersect(bounds, rectangle);
    if (!IsEmpty(part)) draw(part);
  }
}

}  // namespace host

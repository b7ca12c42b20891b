// The loop that all drawing of areas goes through: over the rows that a clip leaves of a rectangle.
#pragma once

#include <algorithm>
#include <utility>

#include "host/engine/brush.h"
#include "host/engine/clip.h"
#include "host/engine/pixels.h"
#include "host/engine/rop.h"

namespace host {

// paint(x, y, count, pixels) changes the target's pixels from (x, y) on.
template <typename Paint>
void PaintRows(const SURFOBJ& target, CLIPOBJ* clip, const RECTL& drawn, bool isUpward, Paint paint) {
  TargetRow row(target);
  ForClip(clip, drawn, [&](const RECTL& part) {
    uint32_t width = part.right - part.left;
    for (LONG i = 0; i < part.bottom - part.top; ++i) {
      LONG y = isUpward ? part.bottom - 1 - i : part.top + i;
      paint(part.left, y, width, row.Open(part.left, y, width));
      row.Close();
    }
  });
}

// source(x, y, count) gives the pixels that fall on the target's from (x, y) on. choose(x, y, count, run) calls
// run(isSet, first, count) for runs of pixels that take the first or the second operation.
template <typename Source, typename Choose>
void DrawRows(const SURFOBJ& target, CLIPOBJ* clip, const RECTL& drawn, bool isUpward, BRUSHOBJ* brush, POINTL* origin,
              ROP4 rop4, Source source, Choose choose) {
  if (IsEmpty(drawn)) return;
  const Rop3 fore(rop4 & 0xFF), back(rop4 >> 8 & 0xFF);
  const bool isSplit = (rop4 & 0xFF) != (rop4 >> 8 & 0xFF);
  const bool usesPattern = fore.UsesPattern() || back.UsesPattern();
  const uint32_t bytes = WorkBytes(target.iBitmapFormat);
  BrushRow pattern(brush, origin, target, usesPattern ? drawn.right - drawn.left : 0);
  PaintRows(target, clip, drawn, isUpward, [&](LONG x, LONG y, uint32_t width, uint8_t* t) {
    const uint8_t* s = source(x, y, width);
    const uint8_t* p = usesPattern ? pattern.Read(x, y, width) : nullptr;
    if (!isSplit) return fore.Apply(t, s, p, width * bytes);
    choose(x, y, width, [&](bool isSet, uint32_t first, uint32_t count) {
      uint32_t at = first * bytes;
      (isSet ? fore : back).Apply(t + at, s ? s + at : s, p ? p + at : p, count * bytes);
    });
  });
}

// Whether two rectangles of surfaces may lie in the same memory.
inline bool DoOverlap(const SURFOBJ& a, const RECTL& inA, const SURFOBJ& b, const RECTL& inB) {
  auto range = [](const SURFOBJ& surface, const RECTL& r) {
    uintptr_t first = reinterpret_cast<uintptr_t>(RowOf(surface, r.top));
    uintptr_t last = reinterpret_cast<uintptr_t>(RowOf(surface, r.bottom - 1));
    uintptr_t left = r.left * BitsPerPixel(surface.iBitmapFormat) / 8;
    uintptr_t right = (r.right * BitsPerPixel(surface.iBitmapFormat) + 7) / 8;
    return std::pair{std::min(first, last) + left, std::max(first, last) + right};
  };
  auto one = range(a, inA), other = range(b, inB);
  return one.first < other.second && other.first < one.second;
}

}  // namespace host

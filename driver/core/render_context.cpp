#include "driver/core/render_context.h"

namespace {

// `unit` steps make a pixel.
struct Map {
  Map(const C2dRenderContext& context, const SIZEL* given, BOOL inverse, int32_t unit)
      : flags(context.flags), size(given ? *given : context.size), inverse(inverse), unit(unit) {
    if (inverse) {
      if (flags & (kTransformQuarter | kTransformThreeQuarters)) {
        size = {size.cy, size.cx};
        flags ^= kTransformQuarter | kTransformThreeQuarters;
      }
      if (!given && (flags & kTransformDoubled)) size = {size.cx * 2, size.cy * 2};
    }
    before = inverse ? context.displayOrigin : context.gdiOrigin;
    after = inverse ? context.gdiOrigin : context.displayOrigin;
  }

  // `last` is the distance of a mirrored point from the mirrored edge: a pixel.
  POINTL Apply(POINTL p, int32_t last) const {
    p = {p.x + before.x * unit, p.y + before.y * unit};
    const int32_t right = size.cx * unit - last, bottom = size.cy * unit - last;
    if (flags & kTransformQuarter) p = {bottom - p.y, p.x};
    else if (flags & kTransformHalf) p = {right - p.x, bottom - p.y};
    else if (flags & kTransformThreeQuarters) p = {p.y, right - p.x};
    if (flags & kTransformFlipX) p.x = right - p.x;
    if (flags & kTransformFlipY) p.y = bottom - p.y;
    if (flags & kTransformDoubled) p = inverse ? POINTL{p.x / 2, p.y / 2} : POINTL{p.x * 2, p.y * 2};
    return {p.x - after.x * unit, p.y - after.y * unit};
  }

  uint32_t flags;
  SIZEL size;
  BOOL inverse;
  int32_t unit;
  POINTL before, after;
};

void Swap(LONG* one, LONG* other) {
  const LONG was = *one;
  *one = *other;
  *other = was;
}

}  // namespace

void DrawContextMapSize(const C2dRenderContext& context, SIZEL* size) {
  if (context.flags & (kTransformQuarter | kTransformThreeQuarters)) *size = {size->cy, size->cx};
  if (context.flags & kTransformDoubled) *size = {size->cx * 2, size->cy * 2};
}

void DrawContextMapPoint(const C2dRenderContext& context, POINTL* point, const SIZEL* size, BOOL inverse) {
  *point = Map(context, size, inverse, 1).Apply(*point, 1);
}

void DrawContextMapFixPoint(const C2dRenderContext& context, const POINTL& from, POINTL* to) {
  *to = Map(context, nullptr, FALSE, 16).Apply(from, 16);
}

void Transform2dRect(const C2dRenderContext& context, RECTL* rect, const SIZEL* size, BOOL inverse) {
  constexpr uint32_t kSideways = kTransformQuarter | kTransformThreeQuarters;
  uint32_t flags = context.flags;
  LONG width = size ? size->cx : context.size.cx, height = size ? size->cy : context.size.cy;
  const POINTL& before = inverse ? context.displayOrigin : context.gdiOrigin;
  const POINTL& after = inverse ? context.gdiOrigin : context.displayOrigin;
  if (inverse) {
    if (flags & kSideways) {
      Swap(&width, &height);
      flags ^= kSideways;
    }
    if (!size && (flags & kTransformDoubled)) {
      width *= 2;
      height *= 2;
    }
  }
  const RECTL moved = {rect->left + before.x, rect->top + before.y, rect->right + before.x, rect->bottom + before.y};
  RECTL to = TurnedRect(moved, flags, width, height);
  if (flags & kTransformDoubled)
    to = inverse ? RECTL{to.left / 2, to.top / 2, to.right / 2, to.bottom / 2}
                 : RECTL{to.left * 2, to.top * 2, to.right * 2, to.bottom * 2};
  *rect = {to.left - after.x, to.top - after.y, to.right - after.x, to.bottom - after.y};
}

#include "driver/core/render_context.h"

namespace {

struct Map {
  Map(const C2dRenderContext& context, const SIZEL* given, BOOL inverse)
      : flags(context.flags), size(given ? *given : context.size), inverse(inverse) {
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

  POINTL Apply(POINTL p) const {
    p = {p.x + before.x, p.y + before.y};
    const int32_t right = size.cx - 1, bottom = size.cy - 1;
    if (flags & kTransformQuarter) p = {bottom - p.y, p.x};
    else if (flags & kTransformHalf) p = {right - p.x, bottom - p.y};
    else if (flags & kTransformThreeQuarters) p = {p.y, right - p.x};
    if (flags & kTransformFlipX) p.x = right - p.x;
    if (flags & kTransformFlipY) p.y = bottom - p.y;
    if (flags & kTransformDoubled) p = inverse ? POINTL{p.x / 2, p.y / 2} : POINTL{p.x * 2, p.y * 2};
    return {p.x - after.x, p.y - after.y};
  }

  uint32_t flags;
  SIZEL size;
  BOOL inverse;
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
  *point = Map(context, size, inverse).Apply(*point);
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

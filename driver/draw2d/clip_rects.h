// What a clip object leaves of a drawing.
#pragma once

#include "platform/ddi.h"

// FALSE when the rectangles have no pixel in common.
inline bool RectlIntersect(const RECTL& a, const RECTL& b, RECTL* out) {
  out->left = a.left > b.left ? a.left : b.left;
  out->right = a.right < b.right ? a.right : b.right;
  if (out->left >= out->right) return false;
  out->top = a.top > b.top ? a.top : b.top;
  out->bottom = a.bottom < b.bottom ? a.bottom : b.bottom;
  return out->top < out->bottom;
}

inline constexpr uint32_t kClipBatch = 50;
struct ClipBatch { uint32_t count; RECTL rects[kClipBatch]; };
static_assert(sizeof(ClipBatch) == 804);

// Calls draw(part) for each rectangle of a complex clip that meets `rect`, until it answers false.
template <class Draw>
bool ForClipRects(CLIPOBJ* clip, const RECTL& rect, Draw draw, ULONG order = CD_ANY) {
  CLIPOBJ_cEnumStart(clip, FALSE, CT_RECTANGLES, order, 0);
  ClipBatch batch;
  BOOL hasMore;
  do {
    hasMore = CLIPOBJ_bEnum(clip, sizeof(batch), reinterpret_cast<ULONG*>(&batch));
    for (uint32_t i = 0; i < batch.count; ++i) {
      RECTL part;
      if (RectlIntersect(batch.rects[i], rect, &part) && !draw(part)) return false;
    }
  } while (hasMore);
  return true;
}

// What a clip object leaves of a drawing.
#pragma once

#include "driver/core/geometry.h"
#include "platform/ddi.h"

// `visible` gets the part of the rectangle that the surface and the clip leave. FALSE: nothing is left.
inline bool ClipRectTrivial(const CLIPOBJ* clip, const SURFOBJ* target, const RECTL& rect, RECTL* visible) {
  *visible = rect;
  return RectIntersectWith(visible, {0, 0, target->sizlBitmap.cx, target->sizlBitmap.cy}) &&
         (!clip || clip->iDComplexity == DC_TRIVIAL || RectIntersectWith(visible, clip->rclBounds));
}
// The rectangle can be drawn as it is: neither clip nor surface cut anything off. Most fills are like that.
inline bool IsVisible(const CLIPOBJ* clip, const SURFOBJ* target, const RECTL& rect) {
  const auto isWithin = [](LONG from, LONG to, LONG size) {
    return static_cast<ULONG>(from) < static_cast<ULONG>(to) && static_cast<ULONG>(to) <= static_cast<ULONG>(size);
  };
  return (!clip || clip->iDComplexity == DC_TRIVIAL) && isWithin(rect.left, rect.right, target->sizlBitmap.cx) &&
         isWithin(rect.top, rect.bottom, target->sizlBitmap.cy);
}
inline bool IsComplex(const CLIPOBJ* clip) {
  return clip && clip->iDComplexity != DC_TRIVIAL && clip->iDComplexity != DC_RECT;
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
      RECTL part = batch.rects[i];
      if (RectIntersectWith(&part, rect) && !draw(part)) return false;
    }
  } while (hasMore);
  return true;
}

// A clip of one rectangle, for calls of the graphics engine that would draw beyond the one they are given.
class CTileClip {
 public:
  CTileClip() : clip_(EngCreateClip()) {
    if (!clip_) return;
    clip_->iUniq = 0;
    clip_->iDComplexity = DC_RECT;
    clip_->iFComplexity = FC_RECT;
    clip_->iMode = TC_RECTANGLES;
    clip_->fjOptions = 0;
  }
  ~CTileClip() {
    if (clip_) EngDeleteClip(clip_);
  }
  CTileClip(const CTileClip&) = delete;
  CTileClip& operator=(const CTileClip&) = delete;

  explicit operator bool() const { return clip_ != nullptr; }
  CLIPOBJ* To(const RECTL& rect) const {
    clip_->rclBounds = rect;
    return clip_;
  }

 private:
  CLIPOBJ* const clip_;
};

// Keeps the surface that is shown in step with the desktop's, when CPdev::transform is active.
#pragma once

#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/dev_surface.h"

struct GammaRamp1024;

// Starts to keep the two in step. `flags`: TransformFlags, from the plan of the mode. FALSE: nothing of the desktop
// would be seen, or the head doesn't say how it is turned.
BOOL DrawContextInit(CPdev* pdev, CDevSurface* drawing, SIZEL size, CDevSurface* displayed, uint32_t flags);
// Once both surfaces have their formats: finds out whether plain copies will do.
void DrawContextCompare(C2dRenderContext* context);
// A head that is shown again may have been turned meanwhile.
void DrawContextTurn(CPdev* pdev);
// Another output shows the picture, too, and has blanks of its own.
void DrawContextSetMirror(CPdev* pdev, BOOL on);

// ---- Inside of a C2dOperation ---------------------------------------------------------------------------------------

// Before a drawing: notes what it will change; a null rectangle is everything. Changes that so far are only in the
// picture are copied back to the desktop first, unless `keepPending` is set. `surface` is null for bitmaps, which show
// nothing: but the drawing may read the desktop.
void DrawContextBindSurface(CPdev* pdev, CDevSurface* surface, const RECTL* rect, CLIPOBJ* clip, BOOL keepPending);
// Before a fill of the desktop: fills the picture in the same way. `colour` is as the engine takes it.
void DrawContextFill(CPdev* pdev, CDevSurface* surface, const RECTL& rect, CLIPOBJ* clip, uint32_t colour,
                     uint32_t mix);
// Copies to the picture what the drawing has changed.
void DrawContextFlushUpdate(CPdev* pdev, BOOL mayDefer);

// Repeats a drawing on the picture, which costs less than to copy the result there. Create it after the target is
// bound.
//
//   CPictureDrawing picture(pdev, target, mix);
//   if (picture) picture.ForParts(rect, clip, [&](const RECTL& part, const GammaRamp1024* ramps) {
//     ... picture.ColourFor(colour, ramps) ...
class CPictureDrawing {
 public:
  CPictureDrawing(CPdev* pdev, const CDevSurface* target, uint32_t mix);
  ~CPictureDrawing();
  CPictureDrawing(const CPictureDrawing&) = delete;
  CPictureDrawing& operator=(const CPictureDrawing&) = delete;

  // False: it can't be repeated, and the copy at the operation's end brings the picture up to date.
  explicit operator bool() const { return surface != nullptr; }

  // Calls draw(part, ramps) for each rectangle of the picture that gets something.
  template <class Draw>
  void ForParts(const RECTL& rect, CLIPOBJ* clip, Draw draw) const {
    RECTL visible = rect;
    if (!RectIntersectWith(&visible, visible_)) return;
    const auto drawPart = [&](const RECTL& part) {
      if (!hasRegions_) [[likely]] {
        draw(Mapped(part), static_cast<const GammaRamp1024*>(nullptr));
      } else {
        DrawRegions(part, &draw, [](void* to, const RECTL& mapped, const GammaRamp1024* ramps) {
          (*static_cast<Draw*>(to))(mapped, ramps);
        });
      }
      return true;
    };
    if (IsComplex(clip)) ForClipRects(clip, visible, drawPart);
    else if (!clip || clip->iDComplexity == DC_TRIVIAL || RectIntersectWith(&visible, clip->rclBounds))
      drawPart(visible);
  }

  // A part couldn't be repeated: the copy at the operation's end is needed after all.
  void LeaveToCopy() { isWhole_ = false; }

  // A colour of the drawing, as the picture has it there.
  uint32_t ColourFor(uint32_t colour, const GammaRamp1024* ramps) const {
    return isDeep_ ? Deepened(colour, ramps) : colour;
  }
  RECTL Mapped(RECTL part) const {
    if (pdev_->transform.flags & kTransformMoves) Transform2dRect(pdev_->transform, &part, nullptr, FALSE);
    return part;
  }

  CDevSurface* surface = nullptr;

 private:
  uint32_t Deepened(uint32_t colour, const GammaRamp1024* ramps) const;
  void DrawRegions(const RECTL& part, void* to,
                   void (*draw)(void* to, const RECTL& mapped, const GammaRamp1024* ramps)) const;

  CPdev* const pdev_;
  RECTL visible_;  // as the drawing sees its target
  bool hasWindow_ = false, hasRegions_ = false, isDeep_ = false, isWhole_ = true;
};

// ---- Twenty times in a second ---------------------------------------------------------------------------------------

// Copies to the picture what was put off for another output, when the miniport asks for it.
void DrawContextFlushDeferred(CPdev* pdev);

// ---- Copies, inside a C2dOperation: to the picture, or back from it with `targetIsDisplayed` ---------
// `rect` is of the source, less `offset`, which is added before the rectangle is mapped. `isFirst`: with a second
// output that shows the picture, this copy waits for its beam.
void DrawContextCopyRect(CPdev* pdev, CDevSurface* target, CDevSurface* source, const RECTL& rect, POINTL offset,
                         BOOL isFirst);
// From a source that is too large to be a texture.
void DrawContextCopyStaged(CPdev* pdev, CDevSurface* target, CDevSurface* source, const RECTL& rect);

// Keeps the surface that is shown in step with the desktop's, when CPdev::transform is active.
#pragma once

#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/dev_surface.h"

struct GammaRamp1024;

// Starts it, with the TransformFlags that the mode's plan gives. FALSE: nothing of the desktop would be seen, or the
// head doesn't say how it is turned.
BOOL DrawContextInit(CPdev* pdev, CDevSurface* drawing, SIZEL size, CDevSurface* displayed, uint32_t flags);
// When both surfaces have their formats.
void DrawContextCompare(C2dRenderContext* context);
// A head that is shown again may have been turned meanwhile.
void DrawContextTurn(CPdev* pdev);
// Another output shows the picture, too, and has blanks of its own.
void DrawContextSetMirror(CPdev* pdev, BOOL on);

// ---- Inside of a C2dOperation ---------------------------------------------------------------------------------------

// Before a drawing: what it is about to change. Null: everything. `keepPending`: changes that were made on the picture
// itself stay there for now. A null surface is a bitmap, on which nobody looks: but the desktop may be read.
void DrawContextBindSurface(CPdev* pdev, CDevSurface* surface, const RECTL* rect, CLIPOBJ* clip, BOOL keepPending);
// Before a fill: the picture gets the same, in the engine's colour.
void DrawContextFill(CPdev* pdev, CDevSurface* surface, const RECTL& rect, CLIPOBJ* clip, uint32_t colour,
                     uint32_t mix);
// Copies what has changed.
void DrawContextFlushUpdate(CPdev* pdev, BOOL mayDefer);

// A drawing that is made once more, on the picture: that costs less than a copy. It begins behind the bind of its
// target.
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

  // False: the copy at the operation's end has to bring it there.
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

  // Something couldn't be drawn there.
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

// Copies what was put off.
void DrawContextFlushDeferred(CPdev* pdev);

// ---- Copies, inside a C2dOperation: to the picture, or back from it with `targetIsDisplayed` ---------
// `rect` of the source, less `offset`, which is added before the rectangle is mapped. `isFirst`: in mirror mode this
// copy waits for the beam.
void DrawContextCopyRect(CPdev* pdev, CDevSurface* target, CDevSurface* source, const RECTL& rect, POINTL offset,
                         BOOL isFirst);
// From a source that is too large to be a texture.
void DrawContextCopyStaged(CPdev* pdev, CDevSurface* target, CDevSurface* source, const RECTL& rect);

// Desktops and bitmaps that the engine can't address as a whole are drawn in tiles. Each one is a window that the other
// entries take for a surface of its own.
#include <algorithm>

#include "driver/core/entries.h"
#include "driver/core/geometry.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/copy_engine.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/surface/dma_transfer.h"

namespace {

// Bitmaps without a device surface count as not oversize. CTiledSurface takes the flag away while
// it lives, so a surface that is being drawn in tiles isn't oversize either.
bool IsOversize(const SURFOBJ* object) {
  const CDevSurface* surface = DevSurfaceOf(object);
  return surface && surface->flags & kDevOversize;
}

// Rounds down to a multiple of kWindowStep, for negative numbers too: kWindowStep + 5 gives
// kWindowStep, and -1 gives -kWindowStep. The mask works only while the step is a power of two.
LONG TileStart(LONG at) { return at & -kWindowStep; }

// As long as it lives, the surface is as large as the tile.
class CTiledSurface {
 public:
  // Other surfaces and bitmaps are drawn on as they are.
  CTiledSurface(SURFOBJ* object, CDevSurface* surface)
      : object(object), surface_(surface && surface->flags & kDevOversize ? surface : nullptr) {
    if (!surface_) return;
    // The caller's SURFOBJ stays untouched. The copy gets the handle of surface_, which needn't be
    // the object's own: for a copy within one surface it is the second view.
    tile_ = *object;
    tile_.dhsurf = HandleOf(surface_);
    this->object = &tile_;
    width_ = surface_->width;
    height_ = surface_->height;
    // Without this change the entries would refuse the tile, as DrawClipped does with any surface
    // marked kDevOversize. The flags, the size and the window belong to the surface itself, so the
    // device lock has to be held until the destructor has put them back.
    surface_->flags = (surface_->flags & ~kDevOversize) | kDevInTiles;
  }
  ~CTiledSurface() {
    if (!surface_) return;
    DevSurfaceMoveWindow(surface_, {0, 0});
    surface_->width = width_;
    surface_->height = height_;
    surface_->flags = (surface_->flags & ~kDevInTiles) | kDevOversize;
  }
  // A copy would keep a pointer to the other object's tile_ and would restore the surface a second
  // time.
  CTiledSurface(const CTiledSurface&) = delete;
  CTiledSurface& operator=(const CTiledSurface&) = delete;

  bool IsTiled() const { return surface_ != nullptr; }
  // To the tile that has the pixel. The result is the tile's corner.
  POINTL MoveTo(POINTL pixel, const SIZEL& whole) {
    // With a corner of zero, the callers' shifts by the corner change nothing, so they needn't ask
    // whether this side is tiled.
    if (!surface_) return {0, 0};
    const POINTL corner = {TileStart(pixel.x), TileStart(pixel.y)};
    DevSurfaceMoveWindow(surface_, corner);
    // The last tile of a row or column is only as large as what is left. On a surface 2 *
    // kWindowStep + 100 wide, the pixel 2 * kWindowStep + 30 gives the corner 2 * kWindowStep and
    // a width of 100. The pixel has to lie on the surface, or no sensible size is left.
    surface_->width = std::min<LONG>(kWindowStep, static_cast<LONG>(width_) - corner.x);
    surface_->height = std::min<LONG>(kWindowStep, static_cast<LONG>(height_) - corner.y);
    tile_.sizlBitmap = {std::min(kWindowStep, whole.cx - corner.x), std::min(kWindowStep, whole.cy - corner.y)};
    return corner;
  }

  // What the entries are given: the caller's object, or tile_ when the surface is tiled.
  SURFOBJ* object;

 private:
  SURFOBJ tile_ = {};
  CDevSurface* const surface_;
  uint32_t width_ = 0, height_ = 0;
};

// A drawing, tile by tile. The surface that shows the desktop isn't told of each tile, but of the whole at the end.
class CTileOp {
 public:
  CTileOp(CDevSurface* target, const RECTL* rect, CLIPOBJ* clip, CPdev* pdev)
      : pdev_(pdev), target_(target), rect_(rect), operation_(pdev) {
    // operation_ has been constructed by now, so the flags are read under the device lock. If
    // copies are off already, somebody further out has charge of them, and they must not be
    // switched on at the end.
    if (!operation_.HasDuties() || operation_.IsDisabled() || !pdev->transform.copiesEnabled) return;
    DrawContextBindSurface(pdev, target, rect, clip, FALSE);
    pdev->transform.copiesEnabled = FALSE;
    holdsCopies_ = true;
  }
  // This body runs before operation_ is destroyed. So the end of the operation finds copiesEnabled
  // as it was before and knows the whole rectangle, not just the last tile. The target is null
  // when only the source is a device surface. The rectangle is kept as a pointer and has to
  // outlive this object.
  ~CTileOp() {
    C2dRenderContext& context = pdev_->transform;
    if (holdsCopies_) {
      context.copiesEnabled = TRUE;
      if (context.active && context.updateValid) SwCursorExclude(pdev_, target_, rect_);
    }
    operation_.Drew(target_, rect_);
  }
  CTileOp(const CTileOp&) = delete;
  CTileOp& operator=(const CTileOp&) = delete;

  bool IsDisabled() const { return operation_.IsDisabled(); }

 private:
  CPdev* const pdev_;
  CDevSurface* const target_;
  const RECTL* const rect_;
  C2dOperation operation_;
  bool holdsCopies_ = false;
};

// Under the device lock. Evicted surfaces are the graphics engine's, and two very large ones aren't mapped at the same
// time: it may have to draw some tiles itself.
bool CanBeTiled(const CDevSurface* target, const CDevSurface* source) {
  // A bitmap in system memory counts as nothing. The sum is formed in 64 bits so that two very
  // large surfaces can't wrap around to a small number.
  const auto bytes = [](const CDevSurface* surface) {
    return surface ? uint64_t{SurfaceLayoutSize(surface->layout, 1)} : 0;
  };
  if ((target && target->flags & kDevEvicted) || (source && source->flags & kDevEvicted)) return false;
  // A copy within one surface passes whatever the size, because there is no second allocation to
  // map.
  return !target || !source || target == source || bytes(target) + bytes(source) <= kMappedTogether;
}

// NotTaken promises that nothing was drawn, so the caller may hand the whole call to the graphics
// engine. Failed means that a tile was refused, perhaps after others were drawn, and the entries
// then return FALSE.
enum class Tiled { Done, Failed, NotTaken };

// ---- Without a source: draw(tile, part, corner) for each part that the clip leaves of a tile ------------------------

template <class Draw>
Tiled TiledOpRunBlt(SURFOBJ* pso, const RECTL& rect, CLIPOBJ* clip, Draw draw) {
  CDevSurface* surface = DevSurfaceOf(pso);
  RECTL visible;
  if (!ClipRectTrivial(clip, pso, rect, &visible)) return Tiled::Done;
  // Held from the check to the last tile: without the lock a surface could be evicted after
  // CanBeTiled has looked at it. The operations of the single tiles nest inside.
  CDevLockGuard lock(surface->pdev);
  if (!CanBeTiled(surface, nullptr)) return Tiled::NotTaken;
  CTileOp operation(surface, &visible, clip, surface->pdev);
  if (operation.IsDisabled()) return Tiled::Done;
  // Declared after the operation and so destroyed before it: when the operation ends, the surface
  // has its full size and its first window again.
  CTiledSurface target(pso, surface);
  Tiled result = Tiled::Done;
  for (LONG y = TileStart(visible.top); y < visible.bottom; y += kWindowStep) {
    for (LONG x = TileStart(visible.left); x < visible.right; x += kWindowStep) {
      const POINTL corner = target.MoveTo({x, y}, pso->sizlBitmap);
      // Parts arrive in coordinates of the whole surface and are moved into the tile here.
      // Returning true even after a failure keeps the enumeration going, so the remaining tiles
      // are still drawn.
      const auto drawPart = [&](RECTL part) {
        RectOffset(&part, -corner.x, -corner.y);
        if (!draw(target.object, part, corner)) result = Tiled::Failed;
        return true;
      };
      // The loops start at a tile's edge, which can lie before the visible part. If that reaches
      // from kWindowStep - 10 to kWindowStep + 10, two tiles are visited and each gets a part 10
      // wide.
      RECTL inTile = {x, y, x + kWindowStep, y + kWindowStep};
      if (!RectIntersectWith(&inTile, visible)) continue;
      if (IsComplex(clip)) ForClipRects(clip, inTile, drawPart);
      else drawPart(inTile);
    }
  }
  return result;
}

// ---- With one: strips that lie in one tile of both ------------------------------------------------------------------

// Cuts [start, end) where a tile of either begins; `distance`: from the target to the source. Calls strip(from, to).
template <class Strip>
void ForStrips(LONG start, LONG end, LONG distance, bool targetHasTiles, bool sourceHasTiles, bool isBackward,
               Strip strip) {
  // Were the step 16, the range [10, 40) with a distance of 5 and tiles on both sides would be cut
  // at 11, 16, 27 and 32: the source's tiles begin at 16 and 32, which is 11 and 27 in the target.
  // Going backward gives the same cuts from the other end. A strip has at least one pixel, since
  // the pixel it starts from lies in both tiles, so the loop comes to an end.
  while (start < end) {
    LONG first = start, last = end;
    const auto cut = [&](LONG offset) {
      if (isBackward) first = std::max(first, TileStart(end - 1 + offset) - offset);
      else last = std::min(last, TileStart(start + offset) + kWindowStep - offset);
    };
    if (targetHasTiles) cut(0);
    if (sourceHasTiles) cut(distance);
    strip(first, last);
    if (isBackward) end = first;
    else start = last;
  }
}

// draw(target, source, part, from)
template <class Draw>
Tiled TiledOpRunDst(SURFOBJ* psoDst, SURFOBJ* psoSrc, const RECTL& rect, POINTL from, CLIPOBJ* clip, Draw draw) {
  CDevSurface *target = DevSurfaceOf(psoDst), *source = DevSurfaceOf(psoSrc);
  // One of the two has to be a device surface. The entries see to that, as they come here only
  // when at least one side is oversize.
  CPdev* pdev = (target ? target : source)->pdev;
  RECTL visible = rect;
  // Cropping can move the start of the source along with the target, so the distances further down
  // are taken from the cropped values.
  if (!CropCopy(psoDst, psoSrc, clip, &visible, &from)) return Tiled::Done;
  CDevLockGuard lock(pdev);
  if (!CanBeTiled(target, source)) return Tiled::NotTaken;

  // A surface that is copied onto itself needs a window for each side.
  CDevSurface view;
  const bool isInside = target && target == source;
  // One surface has a single window, and moving it for the source would move it for the target
  // too. The view is a second surface on the same allocation. If it can't be had, nothing has been
  // drawn yet and the graphics engine can take the call.
  if (isInside && !DevSurfaceAttachAllocation(&view, pdev, target, target->layout, target->flags & kDevDisplay, FALSE))
    return Tiled::NotTaken;
  Tiled result = Tiled::Done;
  {
    CTileOp operation(target, &visible, clip, pdev);
    if (!operation.IsDisabled()) {
      CTiledSurface to(psoDst, target), read(psoSrc, isInside ? &view : source);
      const LONG dx = from.x - visible.left, dy = from.y - visible.top;
      // A source above the target means that the picture moves down, so the lowest strips go
      // first; otherwise rows would be overwritten before they are read. Moving down by 10 rows
      // gives dy = -10 and goes upward. The same holds for dx and the columns, and the clip's
      // rectangles are enumerated in the same direction as the strips.
      const bool isUpward = isInside && dy < 0, isLeftward = isInside && dx < 0;
      const ULONG order = !isInside  ? CD_ANY
                          : isUpward ? (isLeftward ? CD_LEFTUP : CD_RIGHTUP)
                                     : (isLeftward ? CD_LEFTDOWN : CD_RIGHTDOWN);
      ForStrips(visible.top, visible.bottom, dy, to.IsTiled(), read.IsTiled(), isUpward, [&](LONG top, LONG bottom) {
        ForStrips(visible.left, visible.right, dx, to.IsTiled(), read.IsTiled(), isLeftward,
                  [&](LONG left, LONG right) {
                    const POINTL corner = to.MoveTo({left, top}, psoDst->sizlBitmap);
                    const POINTL readCorner = read.MoveTo({left + dx, top + dy}, psoSrc->sizlBitmap);
                    // Inside of one tile the copy has to see that its sides overlap.
                    const bool isOneTile = isInside && corner.x == readCorner.x && corner.y == readCorner.y;
                    const auto drawPart = [&](RECTL part) {
                      // Worked out before the part is moved, because dx and dy join coordinates of
                      // the whole surfaces.
                      const POINTL start = {part.left + dx - readCorner.x, part.top + dy - readCorner.y};
                      RectOffset(&part, -corner.x, -corner.y);
                      if (!draw(to.object, isOneTile ? to.object : read.object, part, start, corner))
                        result = Tiled::Failed;
                      return true;
                    };
                    const RECTL strip = {left, top, right, bottom};
                    if (IsComplex(clip)) ForClipRects(clip, strip, drawPart, order);
                    else drawPart(strip);
                  });
      });
    }
  }
  // Only after the block: the destructor of `read` still moves the view's window and writes its
  // size.
  if (isInside) SurfReleaseResources(&view);
  return result;
}

// ---- What belongs to a call -----------------------------------------------------------------------------------------

// What the graphics engine gives is moved where it is, and back.
class CMovedString {
 public:
  explicit CMovedString(STROBJ* string) : string_(string) {}
  ~CMovedString() { MoveTo({0, 0}); }
  CMovedString(const CMovedString&) = delete;
  CMovedString& operator=(const CMovedString&) = delete;
  void MoveTo(POINTL corner) {
    // The coordinates always stand at their original values minus corner_, so a move needs only
    // the difference of the corners. From the corner 0 to kWindowStep it is -kWindowStep, and on
    // the way back the same amount is added again.
    const LONG dx = corner_.x - corner.x, dy = corner_.y - corner.y;
    if (!(dx | dy)) return;
    RectOffset(&string_->rclBkGround, dx, dy);
    for (ULONG i = 0; i < string_->cGlyphs; ++i) {
      string_->pgp[i].ptl.x += dx;
      string_->pgp[i].ptl.y += dy;
    }
    corner_ = corner;
  }

 private:
  STROBJ* const string_;
  POINTL corner_ = {0, 0};
};

class CMovedVertices {
 public:
  CMovedVertices(TRIVERTEX* vertices, ULONG count) : vertices_(vertices), count_(count) {}
  // The mesh refers to the vertices by index and needs no change. The array is the caller's, so it
  // has to leave with the numbers it came with.
  ~CMovedVertices() { MoveTo({0, 0}); }
  CMovedVertices(const CMovedVertices&) = delete;
  CMovedVertices& operator=(const CMovedVertices&) = delete;
  void MoveTo(POINTL corner) {
    for (ULONG i = 0; i < count_; ++i) {
      vertices_[i].x += corner_.x - corner.x;
      vertices_[i].y += corner_.y - corner.y;
    }
    corner_ = corner;
  }

 private:
  TRIVERTEX* const vertices_;
  const ULONG count_;
  POINTL corner_ = {0, 0};
};

class CPathCopy {
 public:
  CPathCopy(PATHOBJ* path, POINTL corner) : path_(PathTranslate(path, corner)) {}
  ~CPathCopy() {
    if (path_) EngDeletePath(path_);
  }
  CPathCopy(const CPathCopy&) = delete;
  CPathCopy& operator=(const CPathCopy&) = delete;
  PATHOBJ* Get() const { return path_; }

 private:
  // Null: refused.
  static PATHOBJ* PathTranslate(PATHOBJ* path, POINTL corner) {
    // A path that was filled only in part is deleted, so the caller gets either the complete copy
    // or null.
    PATHOBJ* moved = EngCreatePath();
    if (moved && Translate(path, corner, moved)) return moved;
    if (moved) EngDeletePath(moved);
    return nullptr;
  }
  static bool Translate(PATHOBJ* path, POINTL corner, PATHOBJ* moved) {
    // Kept across the runs, because a figure may be spread over several of them and its closing
    // line leads back to the first point of the first.
    POINTFIX start = {0, 0};
    PATHOBJ_vEnumStart(path);
    PATHDATA run;
    BOOL hasMore;
    do {
      hasMore = PATHOBJ_bEnum(path, &run);
      for (ULONG i = 0; i < run.count; ++i) {
        // Points have four fractional bits, so a pixel counts 16. With a corner at 64, x = 1640
        // (pixel 102.5) becomes 1640 - 1024 = 616 (pixel 38.5).
        POINTFIX point = {run.pptfx[i].x - 16 * corner.x, run.pptfx[i].y - 16 * corner.y};
        // A run that continues a figure has no start of its own: its first point is joined by a
        // line to the end of the run before.
        const bool isStart = i == 0 && run.flags & PD_BEGINSUBPATH;
        if (isStart) start = point;
        if (!(isStart ? PATHOBJ_bMoveTo(moved, point) : PATHOBJ_bPolyLineTo(moved, &point, 1))) return false;
      }
      if (run.flags & PD_CLOSEFIGURE && !PATHOBJ_bPolyLineTo(moved, &start, 1)) return false;
    } while (hasMore);
    return true;
  }

  PATHOBJ* const path_;
};

// Brush origins move with the tile, so a pattern goes on across the tiles' edges without a break.
// For a null origin the result is only a filler, and the callers pass null on.
POINTL Moved(const POINTL* origin, POINTL corner) {
  return origin ? POINTL{origin->x - corner.x, origin->y - corner.y} : POINTL{0, 0};
}

bool IsSameSize(const RECTL& a, const RECTL& b) {
  // Empty and mirrored rectangles are turned down as well. Since the sizes are equal, looking at
  // `a` is enough.
  return a.right - a.left == b.right - b.left && a.bottom - a.top == b.bottom - b.top && a.left < a.right &&
         a.top < a.bottom;
}

RECTL At(const RECTL& size, POINTL start) {
  return {start.x, start.y, start.x + size.right - size.left, start.y + size.bottom - size.top};
}

}  // namespace

// ---- Entries --------------------------------------------------------------------------------------------------------

BOOL DDICALL OversizeBitBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                            RECTL* prclTrg, POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush,
                            ROP4 rop4) {
  // Compares the entries of the raster operation's table for a source bit of 0 with those for 1;
  // if they are equal, the source has no influence. 0xCC (copy) gives 0xCC ^ 0x33 = 0xFF, and 0x33
  // remains. 0xF0 (pattern) gives 0xF0 ^ 0x3C = 0xCC, and nothing remains.
  const bool hasSource = psoSrc && pptlSrc && ((rop4 ^ rop4 >> 2) & 0x33) != 0;
  if (!IsOversize(psoTrg) && !(hasSource && IsOversize(psoSrc)))
    return DrvBitBlt(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush, rop4);
  Tiled done = Tiled::NotTaken;
  // When the operations for both values of the mask are the same, as in 0xCCCC, the mask has no
  // effect and the tiles are drawn without one. Something like 0xAACC really needs it and goes to
  // the graphics engine as a whole.
  if (((rop4 ^ rop4 >> 8) & 0xFF) == 0) {
    const auto blt = [&](SURFOBJ* to, SURFOBJ* from, RECTL part, POINTL start, POINTL corner) {
      POINTL origin = Moved(pptlBrush, corner);
      // No clip is passed, because the parts are already cut to it. This works since a block can
      // be cut anywhere, unlike text or lines.
      return DrvBitBlt(to, from, nullptr, nullptr, from ? pxlo : nullptr, &part, from ? &start : nullptr, nullptr, pbo,
                       pptlBrush ? &origin : nullptr, rop4);
    };
    if (hasSource) done = TiledOpRunDst(psoTrg, psoSrc, *prclTrg, *pptlSrc, pco, blt);
    else done = TiledOpRunBlt(psoTrg, *prclTrg, pco, [&](SURFOBJ* to, const RECTL& part, POINTL corner) {
      return blt(to, nullptr, part, {0, 0}, corner);
    });
  }
  if (done != Tiled::NotTaken) return done == Tiled::Done;
  return DdiCallExecute(
      DdiBitBlt(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush, rop4));
}

BOOL DDICALL OversizeCopyBits(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                              POINTL* pptlSrc) {
  if (!IsOversize(psoDest) && !IsOversize(psoSrc)) return DrvCopyBits(psoDest, psoSrc, pco, pxlo, prclDest, pptlSrc);
  const Tiled done = TiledOpRunDst(psoDest, psoSrc, *prclDest, *pptlSrc, pco,
                                   [&](SURFOBJ* to, SURFOBJ* from, RECTL part, POINTL start, POINTL) {
                                     return DrvCopyBits(to, from, nullptr, pxlo, &part, &start);
                                   });
  if (done != Tiled::NotTaken) return done == Tiled::Done;
  return DdiCallExecute(DdiCopyBits(psoDest, psoSrc, pco, pxlo, prclDest, pptlSrc));
}

BOOL DDICALL OversizeTransparentBlt(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst,
                                    RECTL* prclSrc, ULONG iTransColor, ULONG ulReserved) {
  if (!IsOversize(psoDst) && !IsOversize(psoSrc))
    return DrvTransparentBlt(psoDst, psoSrc, pco, pxlo, prclDst, prclSrc, iTransColor, ulReserved);
  Tiled done = Tiled::NotTaken;
  // The strips rely on a constant distance between source and target, which a stretched copy
  // doesn't have.
  if (IsSameSize(*prclDst, *prclSrc)) {
    done = TiledOpRunDst(psoDst, psoSrc, *prclDst, {prclSrc->left, prclSrc->top}, pco,
                         [&](SURFOBJ* to, SURFOBJ* from, RECTL part, POINTL start, POINTL) {
                           RECTL read = At(part, start);
                           return DrvTransparentBlt(to, from, nullptr, pxlo, &part, &read, iTransColor, ulReserved);
                         });
  }
  if (done != Tiled::NotTaken) return done == Tiled::Done;
  return DdiCallExecute(DdiTransparentBlt(psoDst, psoSrc, pco, pxlo, prclDst, prclSrc, iTransColor, ulReserved));
}

BOOL DDICALL OversizeAlphaBlend(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                                RECTL* prclSrc, BLENDOBJ* pBlendObj) {
  if (!IsOversize(psoDest) && !IsOversize(psoSrc))
    return DrvAlphaBlend(psoDest, psoSrc, pco, pxlo, prclDest, prclSrc, pBlendObj);
  Tiled done = Tiled::NotTaken;
  if (IsSameSize(*prclDest, *prclSrc)) {
    done = TiledOpRunDst(psoDest, psoSrc, *prclDest, {prclSrc->left, prclSrc->top}, pco,
                         [&](SURFOBJ* to, SURFOBJ* from, RECTL part, POINTL start, POINTL) {
                           RECTL read = At(part, start);
                           return DrvAlphaBlend(to, from, nullptr, pxlo, &part, &read, pBlendObj);
                         });
  }
  // A failure isn't passed on to the graphics engine: tiles that are finished would be blended
  // twice, and a source at half strength would count for three quarters.
  if (done != Tiled::NotTaken) return done == Tiled::Done;
  return DdiCallExecute(DdiAlphaBlend(psoDest, psoSrc, pco, pxlo, prclDest, prclSrc, pBlendObj));
}

BOOL DDICALL OversizeTextOut(SURFOBJ* pso, STROBJ* pstro, FONTOBJ* pfo, CLIPOBJ* pco, RECTL* prclExtra,
                             RECTL* prclOpaque, BRUSHOBJ* pboFore, BRUSHOBJ* pboOpaque, POINTL* pptlOrg, MIX mix) {
  if (!IsOversize(pso))
    return DrvTextOut(pso, pstro, pfo, pco, prclExtra, prclOpaque, pboFore, pboOpaque, pptlOrg, mix);
  Tiled done = Tiled::NotTaken;
  const CTileClip clip;
  // Glyphs without a position array can't be moved, and extra rectangles aren't shifted here, so
  // both cases are left to the graphics engine.
  if (clip && (pstro->pgp || !pstro->cGlyphs) && !prclExtra) {
    RECTL touched = pstro->rclBkGround;
    if (prclOpaque) RectUnion(&touched, *prclOpaque);
    // Made after `touched` has been read from the string in its original place. It ends with this
    // block, so the call further down gets the string back where it was.
    CMovedString string(pstro);
    done = TiledOpRunBlt(pso, touched, pco, [&](SURFOBJ* to, const RECTL& part, POINTL corner) {
      string.MoveTo(corner);
      RECTL ground = prclOpaque ? *prclOpaque : RECTL{0, 0, 0, 0};
      RectOffset(&ground, -corner.x, -corner.y);
      POINTL origin = Moved(pptlOrg, corner);
      // The string is drawn whole in each tile, and the clip made from the part keeps it inside.
      return DrvTextOut(to, pstro, pfo, clip.To(part), nullptr, prclOpaque ? &ground : nullptr, pboFore, pboOpaque,
                        pptlOrg ? &origin : nullptr, mix);
    });
  }
  if (done != Tiled::NotTaken) return done == Tiled::Done;
  return DdiCallExecute(DdiTextOut(pso, pstro, pfo, pco, prclExtra, prclOpaque, pboFore, pboOpaque, pptlOrg, mix));
}

BOOL DDICALL OversizeStrokePath(SURFOBJ* pso, PATHOBJ* ppo, CLIPOBJ* pco, XFORMOBJ* pxo, BRUSHOBJ* pbo,
                                POINTL* pptlBrushOrg, LINEATTRS* plineattrs, MIX mix) {
  if (!IsOversize(pso)) return DrvStrokePath(pso, ppo, pco, pxo, pbo, pptlBrushOrg, plineattrs, mix);
  constexpr ULONG kMostCurves = 7000;
  Tiled done = Tiled::NotTaken;
  const CTileClip clip;
  // Each tile walks through the whole path and may copy it, which is too slow for very long ones.
  // The bounds below also leave no room for a line's width, so only plain thin lines are taken.
  if (clip && !plineattrs->fl && !plineattrs->pstyle && ppo->cCurves <= kMostCurves) {
    RECTFX path;
    PATHOBJ_vGetBounds(ppo, &path);
    // The right and bottom edges are exclusive and leave room for rounding: 160 (pixel 10) gives
    // 190 >> 4 = 11, and 168 (pixel 10.5) gives 198 >> 4 = 12.
    const RECTL bounds = {path.xLeft >> 4, path.yTop >> 4, (path.xRight + 30) >> 4, (path.yBottom + 30) >> 4};
    done = TiledOpRunBlt(pso, bounds, pco, [&](SURFOBJ* to, const RECTL& part, POINTL corner) {
      POINTL origin = Moved(pptlBrushOrg, corner);
      const auto stroke = [&](PATHOBJ* moved) {
        return moved &&
               DrvStrokePath(to, moved, clip.To(part), pxo, pbo, pptlBrushOrg ? &origin : nullptr, plineattrs, mix);
      };
      // The temporary copy lives until the end of the full expression and so outlasts the stroke.
      // The tile at the corner 0, 0 needs no copy.
      return corner.x | corner.y ? stroke(CPathCopy(ppo, corner).Get()) : stroke(ppo);
    });
  }
  if (done != Tiled::NotTaken) return done == Tiled::Done;
  return DdiCallExecute(DdiStrokePath(pso, ppo, pco, pxo, pbo, pptlBrushOrg, plineattrs, mix));
}

BOOL DDICALL OversizeLineTo(SURFOBJ* pso, CLIPOBJ* pco, BRUSHOBJ* pbo, LONG x1, LONG y1, LONG x2, LONG y2,
                            RECTL* prclBounds, MIX mix) {
  if (!IsOversize(pso)) return DrvLineTo(pso, pco, pbo, x1, y1, x2, y2, prclBounds, mix);
  Tiled done = Tiled::NotTaken;
  if (const CTileClip clip; clip) {
    // One more on the right and at the bottom, as these edges are exclusive: a vertical line at x
    // = 5 reaches from 5 to 6 instead of being empty.
    const RECTL bounds = {std::min(x1, x2), std::min(y1, y2), std::max(x1, x2) + 1, std::max(y1, y2) + 1};
    done = TiledOpRunBlt(pso, bounds, pco, [&](SURFOBJ* to, const RECTL& part, POINTL corner) {
      RECTL moved = *prclBounds;
      RectOffset(&moved, -corner.x, -corner.y);
      // The line keeps both ends, even where they fall outside of the tile or below zero, and the
      // clip does the cutting. Shortened at the tile's edge, a slanted line could take other
      // pixels.
      return DrvLineTo(to, clip.To(part), pbo, x1 - corner.x, y1 - corner.y, x2 - corner.x, y2 - corner.y, &moved, mix);
    });
  }
  if (done != Tiled::NotTaken) return done == Tiled::Done;
  return DdiCallExecute(DdiLineTo(pso, pco, pbo, x1, y1, x2, y2, prclBounds, mix));
}

BOOL DDICALL OversizeGradientFill(SURFOBJ* psoDest, CLIPOBJ* pco, XLATEOBJ* pxlo, TRIVERTEX* pVertex, ULONG nVertex,
                                  PVOID pMesh, ULONG nMesh, RECTL* prclExtents, POINTL* pptlDitherOrg, ULONG ulMode) {
  if (!IsOversize(psoDest))
    return DrvGradientFill(psoDest, pco, pxlo, pVertex, nVertex, pMesh, nMesh, prclExtents, pptlDitherOrg, ulMode);
  Tiled done = Tiled::NotTaken;
  if (const CTileClip clip; clip) {
    // Has to be gone before the call at the end, which needs the vertices in their original place.
    CMovedVertices vertices(pVertex, nVertex);
    done = TiledOpRunBlt(psoDest, *prclExtents, pco, [&](SURFOBJ* to, const RECTL& part, POINTL corner) {
      vertices.MoveTo(corner);
      RECTL extents = *prclExtents;
      RectOffset(&extents, -corner.x, -corner.y);
      POINTL origin = Moved(pptlDitherOrg, corner);
      // All vertices are passed for each tile, so the colours run on smoothly from one to the
      // next.
      return DrvGradientFill(to, clip.To(part), pxlo, pVertex, nVertex, pMesh, nMesh, &extents,
                             pptlDitherOrg ? &origin : nullptr, ulMode);
    });
  }
  if (done != Tiled::NotTaken) return done == Tiled::Done;
  return DdiCallExecute(
      DdiGradientFill(psoDest, pco, pxlo, pVertex, nVertex, pMesh, nMesh, prclExtents, pptlDitherOrg, ulMode));
}

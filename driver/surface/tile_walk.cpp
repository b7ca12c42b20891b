#include "driver/surface/tile_walk.h"

#include "driver/core/geometry.h"
#include "driver/surface/dma_transfer.h"

namespace {

constexpr int32_t CornerOf(int32_t at) { return at / kWindowStep * kWindowStep; }

// The engine's view of the surface returns to its first pixel, however the walk ends.
class CMovedOrigin {
 public:
  explicit CMovedOrigin(CSurface* surface) : surface_(surface) {}
  ~CMovedOrigin() { SurfaceSetOriginOffset(surface_, 0, 0); }
  CMovedOrigin(const CMovedOrigin&) = delete;
  CMovedOrigin& operator=(const CMovedOrigin&) = delete;

 private:
  CSurface* surface_;
};

// A second view, so that one copy can see the surface from two corners.
class CSecondView {
 public:
  explicit CSecondView(CSurface* surface) {
    // Nobody else uses this view, so the memory doesn't count as shared by it.
    const uint32_t isShared = surface->memoryShared;
    view_ = SurfaceCreateView(surface, nullptr);
    surface->memoryShared = isShared;
  }
  ~CSecondView() { delete view_; }
  CSecondView(const CSecondView&) = delete;
  CSecondView& operator=(const CSecondView&) = delete;

  CSurface* Get() const { return view_; }

 private:
  CSurface* view_;
};

BOOL CopyPiece(CopyTileWalk* walk, CSurface* secondView, const AxisPiece& column, const AxisPiece& row) {
  walk->fromCorner = {CornerOf(column.source), CornerOf(row.source)};
  walk->toCorner = {CornerOf(column.destination), CornerOf(row.destination)};
  const bool isSameCorner = walk->fromCorner.x == walk->toCorner.x && walk->fromCorner.y == walk->toCorner.y;
  CSurface* destination = secondView && !isSameCorner ? secondView : walk->destination;
  SurfaceSetOriginOffset(destination, walk->toCorner.x, walk->toCorner.y);
  SurfaceSetOriginOffset(walk->source, walk->fromCorner.x, walk->fromCorner.y);

  SurfaceCopyRequest piece = *walk->request;
  piece.source = RectAt(column.source - walk->fromCorner.x, row.source - walk->fromCorner.y, column.length, row.length);
  piece.destination =
      RectAt(column.destination - walk->toCorner.x, row.destination - walk->toCorner.y, column.length, row.length);
  return SurfaceDmaCopy(destination, walk->source, &piece) != 0;
}

BOOL WalkPieces(CopyTileWalk* walk, bool isWithin, CSurface* secondView) {
  const RECTL &from = walk->from, &to = walk->to;
  CAxisWalk rows(from.top, to.top, RectHeight(to), kWindowStep, isWithin && to.top > from.top);
  for (AxisPiece row; rows.Next(&row);) {
    CAxisWalk columns(from.left, to.left, RectWidth(to), kWindowStep, isWithin && to.left > from.left);
    for (AxisPiece column; columns.Next(&column);)
      if (!CopyPiece(walk, secondView, column, row)) return FALSE;
  }
  return TRUE;
}

}  // namespace

BOOL DmaFillTileWalk(FillTileWalk* walk) {
  CSurface* surface = walk->surface;
  const RECTL& all = walk->rectangle;
  CWritingInPieces writing(surface);
  CMovedOrigin moved(surface);
  POINTL& corner = walk->corner;
  for (corner.y = CornerOf(all.top); corner.y < all.bottom; corner.y += kWindowStep)
    for (corner.x = CornerOf(all.left); corner.x < all.right; corner.x += kWindowStep) {
      SurfaceFillRequest piece = *walk->request;
      piece.rectangle = RectMoved(all, -corner.x, -corner.y);
      if (!RectIntersectWith(&piece.rectangle, {0, 0, kWindowStep, kWindowStep})) continue;
      SurfaceSetOriginOffset(surface, corner.x, corner.y);
      if (!SurfaceDmaFill(surface, &piece)) return FALSE;
    }
  return TRUE;
}

BOOL DmaCopyTileWalk(CopyTileWalk* walk) {
  // Not by the copies: then the source's origin would be moved already.
  SurfaceSync(walk->source);
  CWritingInPieces writing(walk->destination);
  const bool isWithin = SurfacesAreOne(walk->destination, walk->source);
  CMovedOrigin movedSource(walk->source), movedDestination(walk->destination);
  if (walk->destination != walk->source) return WalkPieces(walk, isWithin, nullptr);
  CSecondView second(walk->source);
  return second.Get() && WalkPieces(walk, isWithin, second.Get());
}

// Transfers beyond the engine's coordinates: it sees the surface from the corner of one tile after the other.
#pragma once

#include "driver/surface/transfer.h"

struct FillTileWalk {
  const SurfaceFillRequest* request;
  CSurface* surface;
  RECTL rectangle;
  POINTL corner;
};
// FALSE when a tile failed. Those before it are filled.
BOOL DmaFillTileWalk(FillTileWalk* walk);

struct CopyTileWalk {
  const SurfaceCopyRequest* request;
  CSurface* destination;
  CSurface* source;
  RECTL to, from;
  POINTL toCorner, fromCorner;
};
BOOL DmaCopyTileWalk(CopyTileWalk* walk);

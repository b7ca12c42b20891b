// Copies that the 3D engine draws: stretched, filtered, or into another format.
#pragma once

#include "driver/gpumem/surface.h"

struct RegWriteListSet;

struct Blt3dDesc {
  uint32_t flags = 0;
  RECTL source = {};
  RECTL drawn = {};  // part of `destination`
  uint32_t mask = 0xFFFFFFFF;
  RECTL destination = {};  // the source's counterpart
  uint32_t colourKey = 0;
  uint32_t filterMode = 0;  // 1 and 2: filtered
};

// FALSE: nothing was drawn.
inline BOOL SurfaceBlt3d(CSurface* /*destination*/, CSurface* /*source*/, const Blt3dDesc*) { return FALSE; }

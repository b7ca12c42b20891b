// Copies between device surfaces and bitmaps, whoever is quickest at them: the 2D engine, or the graphics engine.
#pragma once

#include "driver/draw2d/dev_surface.h"

// How the pixels arrive, where they don't simply replace what was there.
struct CopyState {
  ROP4 rop4 = 0xCCCC;            // without a pattern
  uint32_t isTransparent = FALSE;  // pixels of `key` are left out: the source's pixels, as it has them
  uint32_t key = 0;
};

// Takes the calls as DrvCopyBits does, and draws what lies inside of both. A surface may be copied onto itself. FALSE:
// the copy is up to the caller.
BOOL CopyBitsEngine(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst, POINTL* pptlSrc,
                    const CopyState& state = {});

// Copies between device surfaces and bitmaps, whoever is quickest at them: the 2D engine, or the graphics engine.
#pragma once

#include "driver/draw2d/dev_surface.h"

inline constexpr ROP4 kSourceCopy = 0xCCCC;

// What a copy does with the pixels. By default they replace what was there.
struct CopyState {
  ROP4 rop4 = kSourceCopy;         // without a pattern
  uint32_t isTransparent = FALSE;  // pixels that would arrive as `key` are left out
  uint32_t key = 0;                // widened, as the engine's registers take it
  // Some clients keep red and blue the other way round. Only between 32-bit surfaces and bitmaps, and never left to the
  // graphics engine, which can't exchange them.
  uint32_t swapsRedBlue = FALSE;
};
inline constexpr CopyState kPlainCopy;

// Takes the arguments of DrvCopyBits and copies what lies inside both surfaces, which may be the same one. FALSE: the
// caller has to copy by other means.
BOOL CopyBitsEngine(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst, POINTL* pptlSrc,
                    const CopyState& state = kPlainCopy);

// Cuts the rectangle to both surfaces and to the clip's bounds. FALSE: nothing is left.
bool CropCopy(const SURFOBJ* psoDst, const SURFOBJ* psoSrc, const CLIPOBJ* pco, RECTL* to, POINTL* from);

// Copies between device surfaces and bitmaps, whoever is quickest at them: the 2D engine, or the graphics engine.
#pragma once

#include "driver/draw2d/dev_surface.h"

inline constexpr ROP4 kSourceCopy = 0xCCCC;

// How the pixels arrive, where they don't simply replace what was there.
struct CopyState {
  ROP4 rop4 = kSourceCopy;         // without a pattern
  uint32_t isTransparent = FALSE;  // pixels that would arrive as `key` are left out
  uint32_t key = 0;                // widened, as the engine's registers take it
  // Between surfaces and bitmaps of 32 bits: some clients have the two colours the other way round. The graphics engine
  // doesn't know them, so it never copies in place of the 2D engine.
  uint32_t swapsRedBlue = FALSE;
};
inline constexpr CopyState kPlainCopy;

// Takes the calls as DrvCopyBits does, and draws what lies inside of both. A surface may be copied onto itself. FALSE:
// the copy is up to the caller.
BOOL CopyBitsEngine(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst, POINTL* pptlSrc,
                    const CopyState& state = kPlainCopy);

// The rectangle as far as both surfaces and the clip's bounds have it. FALSE: nothing is left.
bool CropCopy(const SURFOBJ* psoDst, const SURFOBJ* psoSrc, const CLIPOBJ* pco, RECTL* to, POINTL* from);

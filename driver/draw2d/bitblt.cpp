// Finds the cheapest way for a blit before anything is locked.
#include "driver/core/entries.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/fills.h"

namespace {

constexpr ULONG kNoSolidColour = 0xFFFFFFFF;

// What the clip and the surface leave of the target. FALSE: nothing.
bool ClipRectTrivial(const CLIPOBJ* clip, const SURFOBJ* target, const RECTL& rect, RECTL* visible) {
  const RECTL surface = {0, 0, target->sizlBitmap.cx, target->sizlBitmap.cy};
  return RectlIntersect(rect, surface, visible) &&
         (!clip || clip->iDComplexity == DC_TRIVIAL || RectlIntersect(*visible, clip->rclBounds, visible));
}
bool IsComplex(const CLIPOBJ* clip) { return clip && clip->iDComplexity != DC_TRIVIAL && clip->iDComplexity != DC_RECT; }

// ---- By what a ROP3 combines ------------------------------------------------------------------------------------------

using Blit = std::remove_pointer_t<PFN_DrvBitBlt>;

constexpr bool UsesSource(uint32_t rop3) { return ((rop3 ^ rop3 >> 2) & 0x33) != 0; }
// Of pattern and target.
constexpr uint32_t MixOf(uint32_t rop3) { return (rop3 & 3) | (rop3 >> 2 & 0xC); }

// Whatever no other way is for.
BOOL DDICALL BitBltGeneral(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                           RECTL* prclTrg, POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush,
                           ROP4 rop4) {
  return DdiCallExecute(
      DdiBitBlt(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush, rop4));
}

BOOL DDICALL RopPatDstBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                          RECTL* prclTrg, POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush,
                          ROP4 rop4) {
  CDevSurface* surface = DevSurfaceOf(psoTrg);
  if (surface && !(pbo && pbo->iSolidColor == kNoSolidColour)) {
    RECTL visible;
    if (!ClipRectTrivial(pco, psoTrg, *prclTrg, &visible)) return TRUE;
    const uint32_t mix = MixOf(rop4);
    if (IsComplex(pco) ? FillClipped(surface, visible, mix, pbo, pco) : FillRopTrivial(surface, visible, mix, pbo))
      return TRUE;
  }
  return BitBltGeneral(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush, rop4);
}

BOOL DDICALL RopConstBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                         RECTL* prclTrg, POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush,
                         ROP4 rop4) {
  if (CDevSurface* surface = DevSurfaceOf(psoTrg)) {
    RECTL visible;
    if (!ClipRectTrivial(pco, psoTrg, *prclTrg, &visible)) return TRUE;
    const uint32_t mix = MixOf(rop4);
    if (IsComplex(pco) ? FillClipped(surface, visible, mix, nullptr, pco) : FillConstTrivial(surface, visible, mix))
      return TRUE;
  }
  return BitBltGeneral(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush, rop4);
}

BOOL DDICALL RopNopBlt(SURFOBJ*, SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, POINTL*, POINTL*, BRUSHOBJ*, POINTL*,
                       ROP4) {
  return TRUE;
}

struct Handlers { Blit* of[256]; };
constexpr Handlers Rop3Table = [] {
  Handlers table;
  for (uint32_t rop3 = 0; rop3 < 256; ++rop3) table.of[rop3] = UsesSource(rop3) ? BitBltGeneral : RopPatDstBlt;
  table.of[0x00] = table.of[0x55] = table.of[0xFF] = RopConstBlt;
  table.of[0xAA] = RopNopBlt;
  return table;
}();

}  // namespace

BOOL DDICALL DrvBitBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclTrg,
                       POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush, ROP4 rop4) {
  const bool isMasked = ((rop4 ^ rop4 >> 8) & 0xFF) != 0;
  return (isMasked ? BitBltGeneral : Rop3Table.of[rop4 & 0xFF])(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc,
                                                                pptlMask, pbo, pptlBrush, rop4);
}

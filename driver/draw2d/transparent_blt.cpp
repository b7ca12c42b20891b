// Copies that leave out one colour of the source.
#include "driver/core/entries.h"
#include "driver/draw2d/copy_engine.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/fills.h"

namespace {

constexpr uint32_t kMostColours = 256;

// The engine compares pixels as they arrive, where other indexes may have the same colour. So one index gets a pixel
// that no other has.
class CKeyedColours {
 public:
  CKeyedColours(const XLATEOBJ* pxlo, ULONG index, ULONG targetFormat) : translation(*pxlo) {
    translation.iUniq = 0;  // nobody may take it for the caller's
    translation.cEntries = kMostColours;
    translation.pulXlate = colours_;
    bool isTaken[kMostColours + 2] = {};
    for (uint32_t i = 0; i < kMostColours; ++i) {
      colours_[i] = i < pxlo->cEntries ? pxlo->pulXlate[i] : 0;
      if (colours_[i] <= kMostColours) isTaken[colours_[i]] = true;
    }
    key = 1;
    while (isTaken[key]) ++key;
    // All pixels of 8 bits may have a colour. Then each has another one.
    if (key >= kMostColours && targetFormat == BMF_8BPP) key = isTaken[0] ? colours_[index] : 0;
    colours_[index] = key;
  }
  CKeyedColours(const CKeyedColours&) = delete;
  CKeyedColours& operator=(const CKeyedColours&) = delete;

  XLATEOBJ translation;
  ULONG key;

 private:
  ULONG colours_[kMostColours];
};

// FALSE: not by the engine.
BOOL CopyKeyed(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst, RECTL* prclSrc,
               ULONG key) {
  POINTL from = {prclSrc->left, prclSrc->top};
  const ULONG format = DevSurfaceOf(psoDst)->format;
  return CopyBitsEngine(psoDst, psoSrc, pco, pxlo, prclDst, &from, {kSourceCopy, TRUE, WidenPixel(format, key)});
}

}  // namespace

BOOL DDICALL DrvTransparentBlt(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst,
                               RECTL* prclSrc, ULONG iTransColor, ULONG ulReserved) {
  const LONG width = prclDst->right - prclDst->left, height = prclDst->bottom - prclDst->top;
  const bool isScaled = width != prclSrc->right - prclSrc->left || height != prclSrc->bottom - prclSrc->top;
  if (DevSurfaceOf(psoDst) && !isScaled && width > 0 && height > 0) {
    if (!pxlo || pxlo->flXlate & XO_TRIVIAL) {
      if (CopyKeyed(psoDst, psoSrc, pco, pxlo, prclDst, prclSrc, iTransColor)) return TRUE;
    } else if (pxlo->flXlate & XO_TABLE && pxlo->cEntries <= kMostColours && iTransColor < kMostColours) {
      CKeyedColours colours(pxlo, iTransColor, DevSurfaceOf(psoDst)->format);
      if (CopyKeyed(psoDst, psoSrc, pco, &colours.translation, prclDst, prclSrc, colours.key)) return TRUE;
    }
  }
  return DdiCallExecute(DdiTransparentBlt(psoDst, psoSrc, pco, pxlo, prclDst, prclSrc, iTransColor, ulReserved));
}

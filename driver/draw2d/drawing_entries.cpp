// The drawing entries, as far as the graphics engine carries them out itself.
#include "driver/core/entries.h"
#include "driver/draw2d/ddi_call.h"

// All arguments go on unchanged and in the same order. DdiStretchBlt's result is handed to
// DdiCallExecute, whose answer becomes the entry's own.
BOOL DDICALL DrvStretchBlt(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                           COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc, POINTL* pptlMask,
                           ULONG iMode) {
  return DdiCallExecute(
      DdiStretchBlt(psoDest, psoSrc, psoMask, pco, pxlo, pca, pptlHTOrg, prclDest, prclSrc, pptlMask, iMode));
}

// Takes the same way as DrvStretchBlt, with the brush and the raster operation as the last two
// arguments. Neither the pointers nor the rectangles are looked at here.
BOOL DDICALL DrvStretchBltROP(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                              COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc,
                              POINTL* pptlMask, ULONG iMode, BRUSHOBJ* pbo, ROP4 rop4) {
  return DdiCallExecute(DdiStretchBltROP(psoDest, psoSrc, psoMask, pco, pxlo, pca, pptlHTOrg, prclDest, prclSrc,
                                         pptlMask, iMode, pbo, rop4));
}

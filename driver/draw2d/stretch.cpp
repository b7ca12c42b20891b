// Pictures that are drawn larger or smaller. On a desktop that is shown doubled, pixels of the shown surface are twice
// as large already: what is enlarged from the desktop by two, or reduced onto it, is a plain copy there.
#include "driver/core/entries.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/surface/dma_transfer.h"

namespace {

bool IsTwice(const RECTL& large, const RECTL& small) {
  const LONG width = RectWidth(small), height = RectHeight(small);
  return width > 0 && height > 0 && RectWidth(large) == 2 * width && RectHeight(large) == 2 * height;
}

// FALSE: that's no such call, or it can't be drawn like that.
BOOL CopyDoubled(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, const RECTL& to, const RECTL& from,
                 ROP4 rop4) {
  CDevSurface *target = DevSurfaceOf(psoDest), *source = DevSurfaceOf(psoSrc);
  if (!target && !source) return FALSE;
  CPdev* pdev = (source ? source : target)->pdev;
  const C2dRenderContext& context = pdev->transform;
  // A surface that waits for another output's blank is behind.
  if (!context.active || !(context.flags & kTransformDoubled) || context.waitsForBlank) return FALSE;
  SURFOBJ shown = ObjectOf(context.displayedSurface);
  shown.dhpdev = HandleOf(pdev);
  shown.iType = STYPE_DEVICE;
  const CopyState state = {.rop4 = rop4};
  const bool isFromDesktop = source == context.drawingSurface, isToDesktop = target == context.drawingSurface;
  if (isFromDesktop && !isToDesktop && IsTwice(to, from)) {
    RECTL rect = to;
    POINTL start = {2 * from.left, 2 * from.top};
    return CopyBitsEngine(psoDest, &shown, pco, pxlo, &rect, &start, state);
  }
  if (!isToDesktop || isFromDesktop || !IsTwice(from, to)) return FALSE;

  RECTL visible;
  if (!ClipRectTrivial(pco, psoDest, to, &visible)) return TRUE;
  bool isBegun = false;
  const auto copy = [&](const RECTL& part) {
    RECTL rect = {2 * part.left, 2 * part.top, 2 * part.right, 2 * part.bottom};
    POINTL start = {from.left + 2 * (part.left - to.left), from.top + 2 * (part.top - to.top)};
    const BOOL isDone = CopyBitsEngine(&shown, psoSrc, nullptr, pxlo, &rect, &start, state);
    isBegun |= isDone != FALSE;
    return isDone ||
           (isBegun && rop4 != kSourceCopy);  // only a plain copy can be drawn once more over a part of itself
  };
  return IsComplex(pco) ? ForClipRects(pco, visible, copy) : copy(visible);
}

bool IsPlain(const SURFOBJ* psoMask, const COLORADJUSTMENT* pca, ULONG iMode) {
  return iMode == COLORONCOLOR && !psoMask && !pca;
}

}  // namespace

BOOL DDICALL DrvStretchBlt(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                           COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc, POINTL* pptlMask,
                           ULONG iMode) {
  if (IsPlain(psoMask, pca, iMode) && CopyDoubled(psoDest, psoSrc, pco, pxlo, *prclDest, *prclSrc, kSourceCopy))
    return TRUE;
  return DdiCallExecute(
      DdiStretchBlt(psoDest, psoSrc, psoMask, pco, pxlo, pca, pptlHTOrg, prclDest, prclSrc, pptlMask, iMode));
}

BOOL DDICALL DrvStretchBltROP(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                              COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc,
                              POINTL* pptlMask, ULONG iMode, BRUSHOBJ* pbo, ROP4 rop4) {
  // Neither a pattern nor a mask counts.
  const bool isOfSource = rop4 == (rop4 & 0xF) * 0x1111;
  if (isOfSource && IsPlain(psoMask, pca, iMode) && CopyDoubled(psoDest, psoSrc, pco, pxlo, *prclDest, *prclSrc, rop4))
    return TRUE;
  return DdiCallExecute(DdiStretchBltROP(psoDest, psoSrc, psoMask, pco, pxlo, pca, pptlHTOrg, prclDest, prclSrc,
                                         pptlMask, iMode, pbo, rop4));
}

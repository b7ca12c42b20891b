#include "driver/draw2d/ddi_call.h"

#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/sw_cursor.h"

namespace {

BOOL Draw(const CDdiCall& c, SURFOBJ* to, SURFOBJ* from) {
  switch (c.type) {
    case DdiCallType::TextOut:
      return EngTextOut(to, c.pstro, c.pfo, c.pco, c.prclExtra, c.prclOpaque, c.pbo, c.pboOpaque, c.pptlOrg, c.mix);
    case DdiCallType::BitBlt:
      return EngBitBlt(to, from, c.psoMask, c.pco, c.pxlo, c.prclTrg, c.pptlSrc, c.pptlMask, c.pbo, c.pptlOrg, c.rop4);
    case DdiCallType::CopyBits: return EngCopyBits(to, from, c.pco, c.pxlo, c.prclTrg, c.pptlSrc);
    case DdiCallType::TransparentBlt:
      return EngTransparentBlt(to, from, c.pco, c.pxlo, c.prclTrg, c.prclSrc, c.iTransColor, c.ulReserved);
    case DdiCallType::StrokePath:
      return EngStrokePath(to, c.ppo, c.pco, c.pxo, c.pbo, c.pptlOrg, c.plineattrs, c.mix);
    case DdiCallType::LineTo: return EngLineTo(to, c.pco, c.pbo, c.x1, c.y1, c.x2, c.y2, c.prclBounds, c.mix);
    case DdiCallType::StretchBlt:
      return EngStretchBlt(to, from, c.psoMask, c.pco, c.pxlo, c.pca, c.pptlHTOrg, c.prclDest, c.prclSrc, c.pptlMask,
                           c.iMode);
    case DdiCallType::AlphaBlend: return EngAlphaBlend(to, from, c.pco, c.pxlo, c.prclTrg, c.prclSrc, c.pBlendObj);
    case DdiCallType::GradientFill:
      return EngGradientFill(to, c.pco, c.pxlo, c.pVertex, c.nVertex, c.pMesh, c.nMesh, c.prclBounds, c.pptlDitherOrg,
                             c.iMode);
    case DdiCallType::PlgBlt:
      return EngPlgBlt(to, from, c.psoMask, c.pco, c.pxlo, c.pca, c.pptlOrg, c.pptfx, c.prclSrc, c.pptlMask, c.iMode);
    case DdiCallType::StretchBltROP:
      return EngStretchBltROP(to, from, c.psoMask, c.pco, c.pxlo, c.pca, c.pptlHTOrg, c.prclDest, c.prclSrc, c.pptlMask,
                              c.iMode, c.pbo, c.rop4);
  }
  return FALSE;
}

void ShowWindow(SURFOBJ* mapped, uint32_t offset, const SIZEL& size) {
  mapped->pvBits = static_cast<uint8_t*>(mapped->pvBits) - offset;
  mapped->pvScan0 = static_cast<uint8_t*>(mapped->pvScan0) - offset;
  mapped->sizlBitmap = size;
  mapped->cjBits = size.cy * mapped->lDelta;
}

// An evicted surface is an ordinary bitmap of the engine.
void TakeEvicted(CDevSurface** surface, SURFOBJ** object) {
  if (!*surface || !((*surface)->flags & kDevEvicted)) return;
  *object = (*surface)->evictedDib;
  *surface = nullptr;
}

BOOL DrawMapped(const CDdiCall& call, CDevSurface* target, CDevSurface* source, SURFOBJ* to, SURFOBJ* from) {
  const bool isSame = call.psoSrc == call.psoDst;
  if (target) to = DevSurfaceMapForEngine(target, FALSE);
  if (target && to && call.isSubSurface) ShowWindow(to, call.targetOffset, call.targetSize);
  if (isSame) {
    from = to;
  } else if (source) {
    from = DevSurfaceMapForEngine(source, TRUE);
    if (from && call.isSubSurface) ShowWindow(from, call.sourceOffset, call.sourceSize);
  }
  const BOOL drawn = to && (from || !call.psoSrc) && Draw(call, to, from);
  if (source && !isSame && from) DevSurfaceUnmapForEngine(source);
  if (target && to) DevSurfaceUnmapForEngine(target);
  return drawn;
}

}  // namespace

BOOL DdiCallExecute(CDdiCall& call) {
  SURFOBJ *to = call.psoDst, *from = call.psoSrc;
  CDevSurface *target = DevSurfaceOf(to), *source = DevSurfaceOf(from);
  if (!target && !source) return Draw(call, to, from);

  // Whoever allocates memory may evict a surface, but not while this lock is held.
  CPdev* pdev = (source ? source : target)->pdev;
  CDevLockGuard lock(pdev);
  TakeEvicted(&target, &to);
  TakeEvicted(&source, &from);
  if (!target && !source) return Draw(call, to, from);
  if (pdev->draw2d->refuseCalls) return FALSE;
  if (!call.withBracket) return DrawMapped(call, target, source, to, from);

  C2dOperation operation(pdev);
  if (operation.HasDuties()) {
    if (operation.IsDisabled()) return TRUE;
    // Some calls don't say where they draw.
    const RECTL all = {0, 0, pdev->width, pdev->height};
    const RECTL* touched = call.prclTrg ? call.prclTrg : &all;
    SwCursorExcludeSrcDst(pdev, target, source, touched, call.prclSrc ? call.prclSrc : &all);
    if (target) DrawContextBindSurface(pdev, target, touched, call.pco, FALSE);
  }
  operation.Drew(target, call.prclTrg);
  return DrawMapped(call, target, source, to, from);
}

void DdiCallSetSubSurface(CDdiCall* call, const CDevSurface* surface, const RECTL& window) {
  call->isSubSurface = TRUE;
  call->targetOffset = surface->pitch * window.top + surface->bytesPerPixel * window.left;
  call->targetSize = {window.right, window.bottom};
}

// ---- Records ----------------------------------------------------------------------------------------------------------

CDdiCall DdiTextOut(SURFOBJ* pso, STROBJ* pstro, FONTOBJ* pfo, CLIPOBJ* pco, RECTL* prclExtra, RECTL* prclOpaque,
                    BRUSHOBJ* pboFore, BRUSHOBJ* pboOpaque, POINTL* pptlOrg, MIX mix) {
  return {.type = DdiCallType::TextOut,
          .psoDst = pso,
          .pco = pco,
          .prclExtra = prclExtra,
          .prclOpaque = prclOpaque,
          .pptlOrg = pptlOrg,
          .pbo = pboFore,
          .pboOpaque = pboOpaque,
          .pstro = pstro,
          .pfo = pfo,
          .mix = mix};
}

CDdiCall DdiBitBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclTrg,
                   POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush, ROP4 rop4) {
  return {.type = DdiCallType::BitBlt,
          .psoDst = psoTrg,
          .psoSrc = psoSrc,
          .psoMask = psoMask,
          .pco = pco,
          .pxlo = pxlo,
          .prclTrg = prclTrg,
          .pptlSrc = pptlSrc,
          .pptlMask = pptlMask,
          .pptlOrg = pptlBrush,
          .pbo = pbo,
          .rop4 = rop4};
}

CDdiCall DdiCopyBits(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest, POINTL* pptlSrc) {
  return {.type = DdiCallType::CopyBits,
          .psoDst = psoDest,
          .psoSrc = psoSrc,
          .pco = pco,
          .pxlo = pxlo,
          .prclTrg = prclDest,
          .pptlSrc = pptlSrc};
}

CDdiCall DdiTransparentBlt(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst, RECTL* prclSrc,
                           ULONG iTransColor, ULONG ulReserved) {
  return {.type = DdiCallType::TransparentBlt,
          .psoDst = psoDst,
          .psoSrc = psoSrc,
          .pco = pco,
          .pxlo = pxlo,
          .prclTrg = prclDst,
          .prclSrc = prclSrc,
          .iTransColor = iTransColor,
          .ulReserved = ulReserved};
}

CDdiCall DdiStrokePath(SURFOBJ* pso, PATHOBJ* ppo, CLIPOBJ* pco, XFORMOBJ* pxo, BRUSHOBJ* pbo, POINTL* pptlBrushOrg,
                       LINEATTRS* plineattrs, MIX mix) {
  return {.type = DdiCallType::StrokePath,
          .psoDst = pso,
          .pco = pco,
          .pptlOrg = pptlBrushOrg,
          .pbo = pbo,
          .ppo = ppo,
          .pxo = pxo,
          .plineattrs = plineattrs,
          .mix = mix};
}

CDdiCall DdiLineTo(SURFOBJ* pso, CLIPOBJ* pco, BRUSHOBJ* pbo, LONG x1, LONG y1, LONG x2, LONG y2, RECTL* prclBounds,
                   MIX mix) {
  return {.type = DdiCallType::LineTo,
          .psoDst = pso,
          .pco = pco,
          .prclTrg = prclBounds,
          .prclBounds = prclBounds,
          .pbo = pbo,
          .mix = mix,
          .x1 = x1,
          .y1 = y1,
          .x2 = x2,
          .y2 = y2};
}

CDdiCall DdiStretchBlt(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                       COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc, POINTL* pptlMask,
                       ULONG iMode) {
  return {.type = DdiCallType::StretchBlt,
          .psoDst = psoDest,
          .psoSrc = psoSrc,
          .psoMask = psoMask,
          .pco = pco,
          .pxlo = pxlo,
          .prclTrg = prclDest,
          .prclSrc = prclSrc,
          .prclDest = prclDest,
          .pptlMask = pptlMask,
          .pptlHTOrg = pptlHTOrg,
          .pca = pca,
          .iMode = iMode};
}

CDdiCall DdiAlphaBlend(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest, RECTL* prclSrc,
                       BLENDOBJ* pBlendObj) {
  return {.type = DdiCallType::AlphaBlend,
          .psoDst = psoDest,
          .psoSrc = psoSrc,
          .pco = pco,
          .pxlo = pxlo,
          .prclTrg = prclDest,
          .prclSrc = prclSrc,
          .pBlendObj = pBlendObj};
}

CDdiCall DdiGradientFill(SURFOBJ* psoDest, CLIPOBJ* pco, XLATEOBJ* pxlo, TRIVERTEX* pVertex, ULONG nVertex, PVOID pMesh,
                         ULONG nMesh, RECTL* prclExtents, POINTL* pptlDitherOrg, ULONG ulMode) {
  return {.type = DdiCallType::GradientFill,
          .psoDst = psoDest,
          .pco = pco,
          .pxlo = pxlo,
          .prclTrg = prclExtents,
          .prclBounds = prclExtents,
          .pptlDitherOrg = pptlDitherOrg,
          .pVertex = pVertex,
          .pMesh = pMesh,
          .iMode = ulMode,
          .nVertex = nVertex,
          .nMesh = nMesh};
}

CDdiCall DdiPlgBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMsk, CLIPOBJ* pco, XLATEOBJ* pxlo, COLORADJUSTMENT* pca,
                   POINTL* pptlBrushOrg, POINTFIX* pptfx, RECTL* prcl, POINTL* pptl, ULONG iMode) {
  return {.type = DdiCallType::PlgBlt,
          .psoDst = psoTrg,
          .psoSrc = psoSrc,
          .psoMask = psoMsk,
          .pco = pco,
          .pxlo = pxlo,
          .prclSrc = prcl,
          .pptlMask = pptl,
          .pptlOrg = pptlBrushOrg,
          .pptfx = pptfx,
          .pca = pca,
          .iMode = iMode};
}

CDdiCall DdiStretchBltROP(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                          COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc, POINTL* pptlMask,
                          ULONG iMode, BRUSHOBJ* pbo, ROP4 rop4) {
  CDdiCall call = DdiStretchBlt(psoDest, psoSrc, psoMask, pco, pxlo, pca, pptlHTOrg, prclDest, prclSrc, pptlMask, iMode);
  call.type = DdiCallType::StretchBltROP;
  call.pbo = pbo;
  call.rop4 = rop4;
  return call;
}

// Hands a drawing call over to the graphics engine, which draws on the device's surfaces through the CPU.
//
//   return DdiCallExecute(DdiBitBlt(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush, rop4));
#pragma once

#include "driver/draw2d/dev_surface.h"

struct POINTFIX;

enum class DdiCallType : uint32_t {
  TextOut, BitBlt, CopyBits, TransparentBlt, StrokePath, LineTo, StretchBlt, AlphaBlend, GradientFill, PlgBlt,
  StretchBltROP
};

// The arguments have the names that the calls give them.
struct CDdiCall {
  DdiCallType type;
  SURFOBJ* psoDst = nullptr;
  SURFOBJ* psoSrc = nullptr;
  SURFOBJ* psoMask = nullptr;
  CLIPOBJ* pco = nullptr;
  XLATEOBJ* pxlo = nullptr;
  RECTL* prclTrg = nullptr;   // what is drawn on; in calls that have no such argument, what they may touch, or null
  RECTL* prclSrc = nullptr;   // what is read, or null
  RECTL* prclDest = nullptr;  // of both stretches
  RECTL* prclBounds = nullptr;  // of lines and gradients
  RECTL* prclExtra = nullptr;
  RECTL* prclOpaque = nullptr;
  POINTL* pptlSrc = nullptr;
  POINTL* pptlMask = nullptr;
  POINTL* pptlOrg = nullptr;  // of brush or text
  POINTL* pptlHTOrg = nullptr;
  POINTL* pptlDitherOrg = nullptr;
  POINTFIX* pptfx = nullptr;
  BRUSHOBJ* pbo = nullptr;
  BRUSHOBJ* pboOpaque = nullptr;
  STROBJ* pstro = nullptr;
  FONTOBJ* pfo = nullptr;
  PATHOBJ* ppo = nullptr;
  XFORMOBJ* pxo = nullptr;
  LINEATTRS* plineattrs = nullptr;
  COLORADJUSTMENT* pca = nullptr;
  BLENDOBJ* pBlendObj = nullptr;
  TRIVERTEX* pVertex = nullptr;
  PVOID pMesh = nullptr;
  MIX mix = 0;
  ROP4 rop4 = 0;
  ULONG iTransColor = 0, ulReserved = 0, iMode = 0, nVertex = 0, nMesh = 0;
  LONG x1 = 0, y1 = 0, x2 = 0, y2 = 0;

  BOOL withBracket = TRUE;  // FALSE: the caller is inside a C2dOperation
  // Set for one tile of a larger surface: where the window begins in it, in bytes, and where it ends.
  BOOL isSubSurface = FALSE;
  uint32_t sourceOffset = 0, targetOffset = 0;
  SIZEL sourceSize = {0, 0}, targetSize = {0, 0};
};

// The engine's answer. FALSE also when it has no way to a surface; TRUE on a disabled device, where nothing is drawn.
BOOL DdiCallExecute(CDdiCall& call);
inline BOOL DdiCallExecute(CDdiCall&& call) { return DdiCallExecute(call); }
// The target is a window of a larger surface.
void DdiCallSetSubSurface(CDdiCall* call, const CDevSurface* surface, const RECTL& window);

// ---- Records of the eleven calls, with their arguments in the engine's order ------------------------------------------

CDdiCall DdiTextOut(SURFOBJ* pso, STROBJ* pstro, FONTOBJ* pfo, CLIPOBJ* pco, RECTL* prclExtra, RECTL* prclOpaque,
                    BRUSHOBJ* pboFore, BRUSHOBJ* pboOpaque, POINTL* pptlOrg, MIX mix);
CDdiCall DdiBitBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclTrg,
                   POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush, ROP4 rop4);
CDdiCall DdiCopyBits(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest, POINTL* pptlSrc);
CDdiCall DdiTransparentBlt(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst, RECTL* prclSrc,
                           ULONG iTransColor, ULONG ulReserved);
CDdiCall DdiStrokePath(SURFOBJ* pso, PATHOBJ* ppo, CLIPOBJ* pco, XFORMOBJ* pxo, BRUSHOBJ* pbo, POINTL* pptlBrushOrg,
                       LINEATTRS* plineattrs, MIX mix);
CDdiCall DdiLineTo(SURFOBJ* pso, CLIPOBJ* pco, BRUSHOBJ* pbo, LONG x1, LONG y1, LONG x2, LONG y2, RECTL* prclBounds,
                   MIX mix);
CDdiCall DdiStretchBlt(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                       COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc, POINTL* pptlMask,
                       ULONG iMode);
CDdiCall DdiAlphaBlend(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest, RECTL* prclSrc,
                       BLENDOBJ* pBlendObj);
CDdiCall DdiGradientFill(SURFOBJ* psoDest, CLIPOBJ* pco, XLATEOBJ* pxlo, TRIVERTEX* pVertex, ULONG nVertex, PVOID pMesh,
                         ULONG nMesh, RECTL* prclExtents, POINTL* pptlDitherOrg, ULONG ulMode);
CDdiCall DdiPlgBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMsk, CLIPOBJ* pco, XLATEOBJ* pxlo, COLORADJUSTMENT* pca,
                   POINTL* pptlBrushOrg, POINTFIX* pptfx, RECTL* prcl, POINTL* pptl, ULONG iMode);
CDdiCall DdiStretchBltROP(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                          COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc, POINTL* pptlMask,
                          ULONG iMode, BRUSHOBJ* pbo, ROP4 rop4);

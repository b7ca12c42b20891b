// Hands a drawing call over to the graphics engine, which draws on the device's surfaces through the CPU.
//
//   return DdiCallExecute(DdiBitBlt(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush,
//                                   rop4));
#pragma once

#include "driver/draw2d/dev_surface.h"

// A call with all its arguments. It lives on the caller's stack.
class CDdiCall {
 public:
  CDdiCall(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, const RECTL* prclTrg, const RECTL* prclSrc)
      : psoDst(psoDst), psoSrc(psoSrc), pco(pco), prclTrg(prclTrg), prclSrc(prclSrc) {}
  CDdiCall(const CDdiCall&) = delete;
  CDdiCall& operator=(const CDdiCall&) = delete;

  // The graphics engine's own drawing, on bitmaps that it can draw on.
  virtual BOOL Draw(SURFOBJ* to, SURFOBJ* from) const = 0;

  SURFOBJ* psoDst;
  SURFOBJ* psoSrc;
  CLIPOBJ* pco;
  const RECTL* prclTrg;  // what may be drawn on, and what is read. Null: anything
  const RECTL* prclSrc;
  bool withBracket = true;  // false: the caller is inside a C2dOperation

 protected:
  ~CDdiCall() = default;
};

// The graphics engine's answer. FALSE also when it has no way to a surface; TRUE on a disabled device, where nothing is
// drawn.
BOOL DdiCallExecute(const CDdiCall& call);

// ---- The eleven calls, with their arguments in the graphics engine's order ------------------------------------------

template <class Engine>
class CDdiCallOf final : public CDdiCall {
 public:
  CDdiCallOf(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, const RECTL* prclTrg, const RECTL* prclSrc, Engine engine)
      : CDdiCall(psoDst, psoSrc, pco, prclTrg, prclSrc), engine_(engine) {}
  BOOL Draw(SURFOBJ* to, SURFOBJ* from) const override { return engine_(to, from); }

 private:
  Engine engine_;
};

inline auto DdiTextOut(SURFOBJ* pso, STROBJ* pstro, FONTOBJ* pfo, CLIPOBJ* pco, RECTL* prclExtra, RECTL* prclOpaque,
                       BRUSHOBJ* pboFore, BRUSHOBJ* pboOpaque, POINTL* pptlOrg, MIX mix) {
  return CDdiCallOf(pso, nullptr, pco, nullptr, nullptr, [=](SURFOBJ* to, SURFOBJ*) {
    return EngTextOut(to, pstro, pfo, pco, prclExtra, prclOpaque, pboFore, pboOpaque, pptlOrg, mix);
  });
}

inline auto DdiBitBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclTrg,
                      POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush, ROP4 rop4) {
  return CDdiCallOf(psoTrg, psoSrc, pco, prclTrg, nullptr, [=](SURFOBJ* to, SURFOBJ* from) {
    return EngBitBlt(to, from, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush, rop4);
  });
}

inline auto DdiCopyBits(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                        POINTL* pptlSrc) {
  return CDdiCallOf(psoDest, psoSrc, pco, prclDest, nullptr, [=](SURFOBJ* to, SURFOBJ* from) {
    return EngCopyBits(to, from, pco, pxlo, prclDest, pptlSrc);
  });
}

inline auto DdiTransparentBlt(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst,
                              RECTL* prclSrc, ULONG iTransColor, ULONG ulReserved) {
  return CDdiCallOf(psoDst, psoSrc, pco, prclDst, prclSrc, [=](SURFOBJ* to, SURFOBJ* from) {
    return EngTransparentBlt(to, from, pco, pxlo, prclDst, prclSrc, iTransColor, ulReserved);
  });
}

inline auto DdiStrokePath(SURFOBJ* pso, PATHOBJ* ppo, CLIPOBJ* pco, XFORMOBJ* pxo, BRUSHOBJ* pbo, POINTL* pptlBrushOrg,
                          LINEATTRS* plineattrs, MIX mix) {
  return CDdiCallOf(pso, nullptr, pco, nullptr, nullptr, [=](SURFOBJ* to, SURFOBJ*) {
    return EngStrokePath(to, ppo, pco, pxo, pbo, pptlBrushOrg, plineattrs, mix);
  });
}

inline auto DdiLineTo(SURFOBJ* pso, CLIPOBJ* pco, BRUSHOBJ* pbo, LONG x1, LONG y1, LONG x2, LONG y2, RECTL* prclBounds,
                      MIX mix) {
  return CDdiCallOf(pso, nullptr, pco, prclBounds, nullptr, [=](SURFOBJ* to, SURFOBJ*) {
    return EngLineTo(to, pco, pbo, x1, y1, x2, y2, prclBounds, mix);
  });
}

inline auto DdiStretchBlt(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                          COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc, POINTL* pptlMask,
                          ULONG iMode) {
  return CDdiCallOf(psoDest, psoSrc, pco, prclDest, prclSrc, [=](SURFOBJ* to, SURFOBJ* from) {
    return EngStretchBlt(to, from, psoMask, pco, pxlo, pca, pptlHTOrg, prclDest, prclSrc, pptlMask, iMode);
  });
}

inline auto DdiAlphaBlend(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                          RECTL* prclSrc, BLENDOBJ* pBlendObj) {
  return CDdiCallOf(psoDest, psoSrc, pco, prclDest, prclSrc, [=](SURFOBJ* to, SURFOBJ* from) {
    return EngAlphaBlend(to, from, pco, pxlo, prclDest, prclSrc, pBlendObj);
  });
}

inline auto DdiGradientFill(SURFOBJ* psoDest, CLIPOBJ* pco, XLATEOBJ* pxlo, TRIVERTEX* pVertex, ULONG nVertex,
                            PVOID pMesh, ULONG nMesh, RECTL* prclExtents, POINTL* pptlDitherOrg, ULONG ulMode) {
  return CDdiCallOf(psoDest, nullptr, pco, prclExtents, nullptr, [=](SURFOBJ* to, SURFOBJ*) {
    return EngGradientFill(to, pco, pxlo, pVertex, nVertex, pMesh, nMesh, prclExtents, pptlDitherOrg, ulMode);
  });
}

// Finds out where it draws from its corners, and is executed at once.
BOOL DdiCallPlgBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMsk, CLIPOBJ* pco, XLATEOBJ* pxlo,
                   COLORADJUSTMENT* pca, POINTL* pptlBrushOrg, POINTFIX* pptfx, RECTL* prcl, POINTL* pptl, ULONG iMode);

inline auto DdiStretchBltROP(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                             COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc,
                             POINTL* pptlMask, ULONG iMode, BRUSHOBJ* pbo, ROP4 rop4) {
  return CDdiCallOf(psoDest, psoSrc, pco, prclDest, prclSrc, [=](SURFOBJ* to, SURFOBJ* from) {
    return EngStretchBltROP(to, from, psoMask, pco, pxlo, pca, pptlHTOrg, prclDest, prclSrc, pptlMask, iMode, pbo,
                            rop4);
  });
}

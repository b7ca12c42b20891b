// The engine's drawing as drivers call it.
#include <atomic>

#include "host/engine/inside.h"
#include "host/engine/own.h"

namespace host {
namespace {

// One counter for each Service, in the order of the enum. Atomic, because drivers of different
// devices may call at the same time.
std::atomic<uint32_t> calls[kServices];

// A driver that hands in a surface of its own would make the engine call it back, which it can't.
template <typename... Surfaces>
void Note(Service service, const char* name, Surfaces*... surfaces) {
  // Counted before the check, so a call that stops the program is in the total too.
  ++calls[static_cast<uint32_t>(service)];
  for (const SURFOBJ* surface : {surfaces...}) {
    // Null is let through, since source and mask are optional. A surface without a scan start has
    // no pixels that the engine could reach by itself.
    if (surface && !surface->pvScan0) Stop(name, "is given a surface without memory");
  }
}

}  // namespace

// Counts what comes through the Eng entries below. Canvas calls the functions in `own` directly,
// so its drawing doesn't appear here unless a driver passes it back.
uint32_t Calls(Service service) { return calls[static_cast<uint32_t>(service)]; }

}  // namespace host

using namespace host;

extern "C" {

// Like the entries after it, this notes the call and leaves the work to `own`, whose answer the
// driver gets unchanged. No lock is taken here: a driver that Canvas called is already running
// under its device's lock.
BOOL DDICALL EngBitBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclTrg,
                       POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush, ROP4 rop4) {
  Note(Service::BitBlt, "EngBitBlt", psoTrg, psoSrc, psoMask);
  return own::BitBlt(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush, rop4);
}

// The usual way back for a driver that hooks copies but handles only some of them. Both surfaces
// must have memory by then, even if one stands for the screen.
BOOL DDICALL EngCopyBits(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                         POINTL* pptlSrc) {
  Note(Service::CopyBits, "EngCopyBits", psoDest, psoSrc);
  return own::CopyBits(psoDest, psoSrc, pco, pxlo, prclDest, pptlSrc);
}

// Only the target is checked, as the glyphs come from the string and font objects and not from a
// surface.
BOOL DDICALL EngTextOut(SURFOBJ* pso, STROBJ* pstro, FONTOBJ* pfo, CLIPOBJ* pco, RECTL* prclExtra, RECTL* prclOpaque,
                        BRUSHOBJ* pboFore, BRUSHOBJ* pboOpaque, POINTL* pptlOrg, MIX mix) {
  Note(Service::TextOut, "EngTextOut", pso);
  return own::TextOut(pso, pstro, pfo, pco, prclExtra, prclOpaque, pboFore, pboOpaque, pptlOrg, mix);
}

// The end points go on as they are; clipping is left to `own` and the clip object.
BOOL DDICALL EngLineTo(SURFOBJ* pso, CLIPOBJ* pco, BRUSHOBJ* pbo, LONG x1, LONG y1, LONG x2, LONG y2, RECTL* prclBounds,
                       MIX mix) {
  Note(Service::LineTo, "EngLineTo", pso);
  return own::LineTo(pso, pco, pbo, x1, y1, x2, y2, prclBounds, mix);
}

// A transform is passed on if the driver has one; Canvas itself gives none.
BOOL DDICALL EngStrokePath(SURFOBJ* pso, PATHOBJ* ppo, CLIPOBJ* pco, XFORMOBJ* pxo, BRUSHOBJ* pbo, POINTL* pptlBrushOrg,
                           LINEATTRS* plineattrs, MIX mix) {
  Note(Service::StrokePath, "EngStrokePath", pso);
  return own::StrokePath(pso, ppo, pco, pxo, pbo, pptlBrushOrg, plineattrs, mix);
}

// The mask is checked with the other two, since the engine reads its bits directly.
BOOL DDICALL EngStretchBlt(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                           COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc, POINTL* pptlMask,
                           ULONG iMode) {
  Note(Service::StretchBlt, "EngStretchBlt", psoDest, psoSrc, psoMask);
  return own::StretchBlt(psoDest, psoSrc, psoMask, pco, pxlo, pca, pptlHTOrg, prclDest, prclSrc, pptlMask, iMode);
}

// Counted apart from EngStretchBlt, so a test can tell which of the two a driver fell back on.
BOOL DDICALL EngStretchBltROP(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                              COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc,
                              POINTL* pptlMask, ULONG iMode, BRUSHOBJ* pbo, ROP4 rop4) {
  Note(Service::StretchBltROP, "EngStretchBltROP", psoDest, psoSrc, psoMask);
  return own::StretchBltROP(psoDest, psoSrc, psoMask, pco, pxlo, pca, pptlHTOrg, prclDest, prclSrc, pptlMask, iMode,
                            pbo, rop4);
}

// The reserved value is handed on without being looked at.
BOOL DDICALL EngTransparentBlt(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst,
                               RECTL* prclSrc, ULONG iTransColor, ULONG ulReserved) {
  Note(Service::TransparentBlt, "EngTransparentBlt", psoDst, psoSrc);
  return own::TransparentBlt(psoDst, psoSrc, pco, pxlo, prclDst, prclSrc, iTransColor, ulReserved);
}

// The target is read as well as written, so its memory has to hold the current pixels.
BOOL DDICALL EngAlphaBlend(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                           RECTL* prclSrc, BLENDOBJ* pBlendObj) {
  Note(Service::AlphaBlend, "EngAlphaBlend", psoDest, psoSrc);
  return own::AlphaBlend(psoDest, psoSrc, pco, pxlo, prclDest, prclSrc, pBlendObj);
}

// nMesh counts rectangles or triangles, depending on the mode, and not single indices.
BOOL DDICALL EngGradientFill(SURFOBJ* psoDest, CLIPOBJ* pco, XLATEOBJ* pxlo, TRIVERTEX* pVertex, ULONG nVertex,
                             PVOID pMesh, ULONG nMesh, RECTL* prclExtents, POINTL* pptlDitherOrg, ULONG ulMode) {
  Note(Service::GradientFill, "EngGradientFill", psoDest);
  return own::GradientFill(psoDest, pco, pxlo, pVertex, nVertex, pMesh, nMesh, prclExtents, pptlDitherOrg, ulMode);
}

// Canvas::Slant reaches own::PlgBlt without this entry, so the counter shows drivers' calls alone.
BOOL DDICALL EngPlgBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMsk, CLIPOBJ* pco, XLATEOBJ* pxlo,
                       COLORADJUSTMENT* pca, POINTL* pptlBrushOrg, POINTFIX* pptfx, RECTL* prcl, POINTL* pptl,
                       ULONG iMode) {
  Note(Service::PlgBlt, "EngPlgBlt", psoTrg, psoSrc, psoMsk);
  return own::PlgBlt(psoTrg, psoSrc, psoMsk, pco, pxlo, pca, pptlBrushOrg, pptfx, prcl, pptl, iMode);
}

}  // extern "C"

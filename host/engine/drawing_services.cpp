// The engine's drawing as drivers call it.
#include <atomic>

#include "host/engine/inside.h"
#include "host/engine/own.h"

namespace host {
namespace {

std::atomic<uint32_t> calls[kServices];

// A driver that hands in a surface of its own would make the engine call it back, which it can't.
template <typename... Surfaces>
void Note(Service service, const char* name, Surfaces*... surfaces) {
  ++calls[static_cast<uint32_t>(service)];
  for (const SURFOBJ* surface : {surfaces...}) {
    if (surface && !surface->pvScan0) Stop(name, "is given a surface without memory");
  }
}

}  // namespace

uint32_t Calls(Service service) { return calls[static_cast<uint32_t>(service)]; }

}  // namespace host

using namespace host;

extern "C" {

BOOL DDICALL EngBitBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclTrg,
                       POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush, ROP4 rop4) {
  Note(Service::BitBlt, "EngBitBlt", psoTrg, psoSrc, psoMask);
  return own::BitBlt(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush, rop4);
}

BOOL DDICALL EngCopyBits(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                         POINTL* pptlSrc) {
  Note(Service::CopyBits, "EngCopyBits", psoDest, psoSrc);
  return own::CopyBits(psoDest, psoSrc, pco, pxlo, prclDest, pptlSrc);
}

BOOL DDICALL EngLineTo(SURFOBJ* pso, CLIPOBJ* pco, BRUSHOBJ* pbo, LONG x1, LONG y1, LONG x2, LONG y2, RECTL* prclBounds,
                       MIX mix) {
  Note(Service::LineTo, "EngLineTo", pso);
  return own::LineTo(pso, pco, pbo, x1, y1, x2, y2, prclBounds, mix);
}

BOOL DDICALL EngStrokePath(SURFOBJ* pso, PATHOBJ* ppo, CLIPOBJ* pco, XFORMOBJ* pxo, BRUSHOBJ* pbo, POINTL* pptlBrushOrg,
                           LINEATTRS* plineattrs, MIX mix) {
  Note(Service::StrokePath, "EngStrokePath", pso);
  return own::StrokePath(pso, ppo, pco, pxo, pbo, pptlBrushOrg, plineattrs, mix);
}

}  // extern "C"

/*
 * Carries out the blits that the video component's commands ask for. ComponentBlitTake settles
 * surfaces and areas, ComponentBlitDraw turns a program and its textures into a 3D request, and
 * ComponentBlitRun dispatches a request and tells the followers. A ComponentBlit passes between
 * them: its areas must have been checked by the first before the others use it.
 */
#include "driver/ddvideo/commands/component_blits.h"

#include "driver/core/geometry.h"
#include "driver/ddvideo/blits.h"
#include "driver/ddvideo/commands/command_surfaces.h"
#include "driver/ddvideo/commands/component_surfaces.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/overlay/overlay.h"
#include "driver/ddvideo/pointer_away.h"

namespace {

bool IsWithin(const RECTL& r, const RECTL& bounds) { return !RectIsEmpty(r) && RectContains(bounds, r); }

// The blit's own surface, unless that is the one with the commands.
CSurface* OwnSurface(const DD_SURFACE_LOCAL* local) {
  CSurface* surface = DdSurfaceOf(local);
  return surface && !IsCommandSurface(surface) ? surface : nullptr;
}

bool IsReachable(const CSurface* surface) {
  return surface && surface->block && !SurfaceIsSystemMemory(surface) && surface->type != kSurfaceLinear;
}

}  // namespace

// A name of 0 stands for the surface of the blit call itself, which is null if that one carries
// the commands.
CSurface* ComponentBlitSurface(CPdev* pdev, const DD_SURFACE_LOCAL* own, uint32_t name) {
  return name ? ComponentSurfaceFind(pdev, name) : OwnSurface(own);
}

BOOL ComponentBlitTake(CPdev* pdev, const DD_BLTDATA& data, const ComponentSide& source, const ComponentSide& target,
                       ComponentBlit* blit) {
  // An area is chosen in this order: the command's rectangle if it isn't empty, the call's
  // rectangle if the surface is the call's own, or else the whole surface. The call's rectangle
  // means nothing on a surface found by name.
  const auto take = [pdev](const DD_SURFACE_LOCAL* local, const ComponentSide& side, const RECTL& own,
                           CSurface** surface, RECTL* area) {
    *surface = ComponentBlitSurface(pdev, local, side.name);
    if (!*surface) return false;
    *area = !RectIsEmpty(side.rectangle) ? side.rectangle : *surface == OwnSurface(local) ? own : WholeOf(*surface);
    return true;
  };
  // For a clipped call the original rectangles are used, which keeps the scale the same for each
  // piece. The piece itself comes in through rDest below.
  if (!take(data.lpDDSrcSurface, source, data.IsClipped ? data.rOrigSrc : data.rSrc, &blit->source, &blit->from) ||
      !take(data.lpDDDestSurface, target, data.IsClipped ? data.rOrigDest : data.rDest, &blit->target, &blit->to))
    return FALSE;
  // A window may lie beside the screen, but not anywhere.
  constexpr RECTL kSpace = {-32767, -32767, 32767, 32767};
  // The source must lie wholly on its surface, while the target may hang over the edge of its own.
  if (!IsWithin(blit->from, WholeOf(blit->source)) || !IsWithin(blit->to, kSpace)) return FALSE;
  // Only drawn is cut down, and to keeps the full size for scaling. On a 640 by 480 target, a to
  // of (-10, 0, 90, 100) gives a drawn of (0, 0, 90, 100). If nothing is left, the blit is
  // refused.
  blit->drawn = blit->to;
  if (blit->target == OwnSurface(data.lpDDDestSurface) && !RectIntersectWith(&blit->drawn, data.rDest)) return FALSE;
  return RectIntersectWith(&blit->drawn, WholeOf(blit->target));
}

HRESULT ComponentBlitRun(CPdev* pdev, const ComponentBlit& blit, XferRequest* request) {
  if (DdScreenHolds(pdev, blit.target)) return DDERR_WASSTILLDRAWING;
  request->destination = blit.target;
  request->source = blit.source;
  {
    // The block ends the pointer's absence before the followers are told.
    CPointerAway pointer(pdev, blit.target, blit.source, &blit.drawn, &blit.from);
    SurfaceOnDdWrite(blit.source);
    if (!DdBltDispatch(pdev, request)) return E_INVALIDARG;
  }
  DdFollowBlt(pdev, blit.target, blit.target->surfaceFlags & kSurfaceShowsDesktop, blit.drawn);
  return DD_OK;
}

HRESULT ComponentBlitDraw(CPdev* pdev, const ComponentBlit& blit, const ComponentDrawing& drawing) {
  // Where the 3D engine can't draw, the processor would copy plain pixels.
  const CSurface* target = blit.target;
  if (!IsReachable(target) || target->location == kLocationTexture || target->location == kLocationNonLocal)
    return E_INVALIDARG;
  // Units without a source are skipped, but one source out of reach refuses the whole drawing
  // before a request is made.
  for (uint32_t unit = 0; unit < kStages; ++unit)
    if (const CSurface* source = drawing.textures->SourceOf(unit); source && !IsReachable(source)) return E_INVALIDARG;
  XferRequest request;
  BlitDescInit(&request, XferRequest::Blit3d);
  Blt3dDesc& draw = request.blit3d;
  draw.flags = Blt3dDesc::OwnProgram | Blt3dDesc::OwnTextures | drawing.fieldMode << Blt3dDesc::kFieldModeShift;
  draw.textureWidth = static_cast<uint32_t>(RectWidth(blit.from));
  draw.textureHeight = static_cast<uint32_t>(RectHeight(blit.from));
  // The source is given relative to blit.from: an area 720 by 480 becomes (0, 0, 720, 480)
  // wherever it lies.
  draw.source = {0, 0, RectWidth(blit.from), RectHeight(blit.from)};
  draw.destination = blit.to;
  draw.drawn = blit.drawn;
  draw.mask = drawing.mask;
  draw.rotation = drawing.rotation;
  draw.program = drawing.program;
  draw.textures = drawing.textures;
  return ComponentBlitRun(pdev, blit, &request);
}

BOOL CVideoStageProgram::Build() {
  // The stages come ready-made, so building is just copying them after Start has been given their
  // count.
  Start(fixed_.count, 1);
  for (uint32_t k = 0; k < fixed_.count; ++k) stages[k] = fixed_.stages[k];
  return TRUE;
}

BOOL ComponentAddressOf(const CSurface* surface, uint32_t* address) {
  // The surface's flag decides which layout counts. The address is written in either case, but is
  // meant for use only when the result is TRUE: the surface has memory and its format has a record
  // for that usage.
  const uint32_t usage = surface->surfaceFlags & kSurfaceOfVideoPort ? kUsageVideo : kUsageEngine2d;
  *address = surface->layouts[usage].placement;
  return surface->block && surface->format->records[usage];
}

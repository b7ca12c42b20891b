// A program shows in its window what it has drawn.
#include "driver/core/geometry.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/windows.h"
#include "driver/ddvideo/blits.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/ddvideo/surface_operations.h"
#include "driver/draw2d/damage_notifier.h"

namespace {

// Nothing lies further away, and sums of two such numbers don't wrap.
LONG Near(LONG at) {
  constexpr LONG kFar = 1 << 20;
  return at < -kFar ? -kFar : at > kFar ? kFar : at;
}
RECTL AreaOf(const ClientBox& box) { return {Near(box.left), Near(box.top), Near(box.right), Near(box.bottom)}; }

// Shared surfaces show windows where they lie; a program's own begins with its window.
bool IsShared(const ClientResource* resource) { return resource->memory->special != kNotSpecial; }

BOOL CopyPart(CPdev* pdev, CSurface* to, CSurface* from, const RECTL& destination, const RECTL& source) {
  XferRequest request;
  request.destination = to;
  request.source = from;
  BlitDescInit(&request, XferRequest::Copy);
  request.copy.source = source;
  request.copy.destination = destination;
  if (to->format != from->format && (DdBltNeedsStretchPath(*to->format, *from->format) || DdBltNeedsConversion(*to->format, *from->format))) {
    const SurfaceCopyRequest copy = request.copy;
    BlitDescInit(&request, XferRequest::Blit3d);
    BltDescFromArgs(&request.blit3d, &copy);
  }
  return DdBltDispatch(pdev, &request) != 0;
}

void Copy(CPdev* pdev, const ClientResource* to, const ClientResource* from, const WindowClip& clip, const ClientPresent& request) {
  RECTL source = AreaOf(request.from), destination = AreaOf(request.to);
  if (IsShared(from)) RectOffset(&source, clip.bounds.left, clip.bounds.top);
  if (IsShared(to)) RectOffset(&destination, clip.bounds.left, clip.bounds.top);
  const LONG right = static_cast<LONG>(from->surface->width), bottom = static_cast<LONG>(from->surface->height);
  const CPointerAway pointer(pdev, to->surface, from->surface, &destination, &source);
  for (uint32_t i = 0; i < clip.count; ++i) {
    RECTL part = destination;
    if (!RectIntersectWith(&part, clip.rectangles[i])) continue;
    const LONG x = source.left - destination.left, y = source.top - destination.top;
    if (!RectIntersectWith(&part, {-x, -y, right - x, bottom - y})) continue;
    RECTL seen = part;
    RectOffset(&seen, x, y);
    CopyPart(pdev, to->surface, from->surface, part, seen);
    if (to->surface->surfaceFlags & kSurfaceShowsDesktop) DamageNotifyRect(pdev, part, nullptr);
  }
}

}  // namespace

// NOT DONE: presents of several windows at once, to pairs of surfaces, and from two sources.
uint32_t ClientServe(const ClientCall& call, const ClientPresent& request, ClientReply*) {
  const auto& resources = call.client->resources;
  if (!request.source && !request.destination) return kClientPresentsNothing;
  const ClientResource* source = ClientFind(resources, request.source);
  if (!source && (request.source || !(request.flags & kPresentFromDestination))) return kClientNoSource;
  if (source && !source->IsTarget()) return kClientSourceIsNoTarget;
  if (!request.destination) return kClientNoPair;
  const ClientResource* destination = ClientFind(resources, request.destination);
  if (!destination) return kClientNoDestination;
  if (!destination->IsTarget()) return kClientDestinationIsNoTarget;
  WindowClip clip;
  if (!WindowClipFor(call.pdev, request.window, destination->surface, &clip)) return kClientDone;
  CWindowRecord* window = WindowRegistryOf(call.pdev)->Find(request.window);
  if (request.flags & kPresentWindowChanged) window->hasChanged = FALSE;
  if (request.flags & kPresentPlain)
    Copy(call.pdev, destination, request.flags & kPresentFromDestination ? destination : source, clip, request);
  return kClientDone;
}

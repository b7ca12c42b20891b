// A program shows in its window what it has drawn.
#include "driver/chip/serials.h"
#include "driver/core/geometry.h"
#include "driver/core/profiles.h"
#include "driver/d3d/client/commands.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/windows.h"
#include "driver/ddvideo/blits.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/ddvideo/surface_operations.h"
#include "driver/ddvideo/vertical_blank.h"
#include "driver/draw2d/damage_notifier.h"
#include "driver/memory/heap.h"

namespace {

// Nothing lies further away, and sums of two such numbers don't wrap.
LONG Near(LONG at) {
  constexpr LONG kFar = 1 << 20;
  return at < -kFar ? -kFar : at > kFar ? kFar : at;
}
RECTL AreaOf(const ClientBox& box) { return {Near(box.left), Near(box.top), Near(box.right), Near(box.bottom)}; }

// Shared surfaces show windows where they lie; a program's own begins with its window.
bool IsShared(const ClientResource* resource) { return resource->memory->special != kNotSpecial; }

}  // namespace

BOOL CopyBetweenSurfaces(CPdev* pdev, CSurface* to, CSurface* from, const RECTL& destination, const RECTL& source) {
  XferRequest request;
  request.destination = to;
  request.source = from;
  BlitDescInit(&request, XferRequest::Copy);
  request.copy.source = source;
  request.copy.destination = destination;
  const bool isScaled = RectWidth(source) != RectWidth(destination) || RectHeight(source) != RectHeight(destination);
  const bool isConverted = to->format != from->format && (DdBltNeedsStretchPath(*to->format, *from->format) ||
                                                          DdBltNeedsConversion(*to->format, *from->format));
  if (isScaled || isConverted) {
    const SurfaceCopyRequest copy = request.copy;
    BlitDescInit(&request, XferRequest::Blit3d);
    BltDescFromArgs(&request.blit3d, &copy);
  }
  return DdBltDispatch(pdev, &request) != 0;
}

namespace {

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
    CopyBetweenSurfaces(pdev, to->surface, from->surface, part, seen);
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

// Keeps a program that shows frames from running far ahead. It asks again until the answer is 0.
uint32_t ClientServe(const ClientCall& call, const ClientSwap& request, ClientSwapReply* reply) {
  CPdev* pdev = call.pdev;
  const ClientResource* resource = ClientFind(call.client->resources, request.resource);
  if (!resource) return kClientNoSource;
  CSurface* surface = resource->surface;
  if (!surface) return kClientSwapNoSurface;
  if (!resource->IsTarget()) return kClientSourceIsNoTarget;
  if (!surface->block) return kClientSwapNoMemory;

  enum FlipMode : uint32_t { kNeverWaits = 2, kWaitsOnRequest = 3 };
  const AppProfileAccessor* profiles = pdev->adapter->profileAccessor;
  const uint32_t mode = AppProfileFlipOnVBlank(profiles, request.process);
  if (mode != kNeverWaits && (mode != kWaitsOnRequest || request.waits)) {
    if (AppProfileIndependentBackBuffers(profiles, request.process)) {
      if (GpuResourceBusy(surface)) return kClientSwapBusy;
    } else {
      const CClientContext* context = ClientFind(call.client->contexts, request.context);
      if (!context) return kClientUnknownContext;
      if (!FencePassed(pdev->shared, context->lastDraw)) return kClientSwapBusy;
    }
  }
  CWindowRecord* window = WindowRegistryOf(pdev)->Find(request.window);
  if (!window) return kClientSwapNoWindow;
  PresentationRing& ring = window->presentations;
  if (!ring.isBlankPassed) {
    if (DdVblankFlipBusy(pdev, &ring.blank, request.waits != 0, FALSE)) return kClientSwapPending;
    ring.isBlankPassed = 1;
  }
  const uint32_t next = (ring.newest + 1) % PresentationRing::kMost;
  if (!FencePassed(pdev->shared, ring.uses[next])) return kClientSwapTooEarly;
  uint32_t use = kLastUse;
  GpuResourceFencePending(surface, &use, 1);
  ring.uses[next] = use;
  ring.newest = next;
  ring.isBlankPassed = 0;
  reply->blanks = ring.blank;
  reply->hasPair = FALSE;  // nobody makes one
  return kClientDone;
}

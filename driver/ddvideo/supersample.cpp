/*
 * Gives render targets and depth surfaces a larger companion and leads transfers to it. The
 * creating functions read the mode from the application's profile and keep the companion with its
 * scales in the surface's `shadowPair`. Blits and fills then scale their rectangles by that pair,
 * and a blit from a companion to a plain surface filters, which smooths the edges. Other transfers
 * run on the surface itself, after SupersampleResolve. Without memory for a companion the surface
 * is used alone.
 */
#include "driver/ddvideo/supersample.h"

#include "driver/core/device_lock.h"
#include "driver/core/profiles.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/display/display_head.h"
#include "driver/memory/heap.h"
#include "driver/surface/dma_transfer.h"

SmoothingMode::SmoothingMode(const CPdev* pdev) {
  const uint32_t mode = AppProfileAAMode(pdev->adapter->profileAccessor, 0);
  // A field of 0 counts as 4. Mode 0x42000003, for example, is forced with method 1; its columns
  // become 4 + 2 = 6, which is 1.5 times the width, and its rows 4 + 4 = 8, twice the height.
  const auto inPlaceOfFour = [](uint32_t more) { return 4 + (more ? more : 4); };
  isForced = mode & 1;
  method = mode >> 1 & 7;
  isEverywhere = mode & 1u << 4;
  columns = inPlaceOfFour(mode >> 24 & 15);
  rows = inPlaceOfFour(mode >> 28);
}

// ---- Creation -------------------------------------------------------------------------------------------------------

namespace {

// The largest that there is memory for. Without one the surface stays as it is.
void DdCreateSupersampledCompanion(CPdev* pdev, CSurface* surface, const SmoothingMode& mode, uint32_t rows) {
  constexpr float kLargest = kTextureReach, kStep = 0.25f;
  const auto scale = [](uint32_t inPlaceOfFour, uint32_t side) {
    // The wanted scale is in quarters, so 6 means 1.5. The other one is where the enlarged side
    // would reach kTextureReach.
    const float wanted = static_cast<float>(inPlaceOfFour) / 4, largest = kLargest / static_cast<float>(side);
    return wanted < largest ? wanted : largest;
  };
  ScaleTransform pair;
  ScaleTransformInit(&pair, surface);
  pair.owner = surface;
  pair.scaleX = scale(mode.columns, surface->width);
  // `rows` only sets the limit here and may differ from the surface's height, from which the
  // companion's size is taken below.
  pair.scaleY = scale(mode.rows, rows);
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.format = surface->format;
  request.column = surface->format->formatClass == kFormatDepth ? kColumnDepth : kColumnTarget;
  // Each failure takes a quarter off the larger scale, or off the vertical one if they are equal:
  // after 2 x 1.5 come 1.75 x 1.5, 1.5 x 1.5, 1.5 x 1.25 and 1.25 x 1.25. Once either scale is
  // down to 1 there is no companion, and a side that is too long for any enlargement ends it
  // before the first try.
  while (pair.scaleX > 1 && pair.scaleY > 1) {
    const RECTL size = ScaleTransformRect(pair, RectAt(0, 0, surface->width, surface->height));
    request.width = static_cast<uint32_t>(size.right);
    request.height = static_cast<uint32_t>(size.bottom);
    pair.shadow = SurfaceCreate(pdev, &request);
    if (pair.shadow) {
      // Stored only together with a companion; otherwise `shadowPair` stays as it was.
      surface->shadowPair = pair;
      return;
    }
    (pair.scaleX > pair.scaleY ? pair.scaleX : pair.scaleY) -= kStep;
  }
}

}  // namespace

void DdSupersampleTarget(CPdev* pdev, const DD_SURFACE_LOCAL& local, CSurface* surface) {
  const DWORD caps = local.ddsCaps.dwCaps;
  surface->wantsSmoothEdges = HintsSmoothing(local);
  // Others draw on a desktop that doesn't take turns with back buffers, and know no companion.
  const bool isShared = (caps & (DDSCAPS_PRIMARYSURFACE | DDSCAPS_FLIP)) == DDSCAPS_PRIMARYSURFACE;
  if (!(caps & DDSCAPS_3DDEVICE) || isShared || surface->format->formatClass == kFormatDepth) return;
  const SmoothingMode mode(pdev);
  if (mode.method == SmoothingMode::Supersampling && (mode.isForced || HintsSmoothing(local)))
    DdCreateSupersampledCompanion(pdev, surface, mode, surface->height);
}

void SurfaceCreateSupersampled(CPdev* pdev, CSurface* surface, uint32_t rows) {
  const SmoothingMode mode(pdev);
  if (mode.isForced && mode.method == SmoothingMode::Supersampling)
    DdCreateSupersampledCompanion(pdev, surface, mode, rows);
}

bool DdIsSmoothDepth(const CPdev* pdev, const DD_SURFACE_LOCAL& local) {
  const SmoothingMode mode(pdev);
  if (!mode.isEverywhere && !pdev->displayHead->isFlipping) return false;
  const bool isAsked = (local.lpSurfMore && local.lpSurfMore->ddsCapsEx.dwCaps3) || pdev->aggregate->hintedSmoothing;
  // What the application asks for counts even with WithoutDepth, which only holds back forced
  // smoothing.
  return isAsked || (mode.isForced && mode.method != SmoothingMode::WithoutDepth);
}

BOOL DdCreateDepthSurface(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description) {
  const SmoothingMode mode(pdev);
  const CFormatRegistry* formats = pdev->adapter->formats;
  const CFormatDesc* format = FormatForSurface(formats, local->lpGbl->ddpfSurface);
  // Depths of 16 bits would mean others in the larger pixels.
  if (mode.method == SmoothingMode::OtherDepth && format && format->bitsPerPixel == 32)
    format = FindFormatById(formats, Format::D24X1S7);
  if (!DdCreatePlainSurface(pdev, local, description, format)) return FALSE;
  CSurface* surface = DdSurfaceOf(local);
  surface->wantsSmoothEdges = TRUE;
  SurfaceFillRequest fill;
  fill.rectangle = RectAt(0, 0, surface->width, surface->height);
  SurfaceFill(surface, &fill);
  if (mode.method == SmoothingMode::Supersampling)
    DdCreateSupersampledCompanion(pdev, surface, mode, surface->height);
  return TRUE;
}

// ---- Use ------------------------------------------------------------------------------------------------------------

namespace {

// The surface counts as in use as long as its companion is.
void TakeOverUse(const ScaleTransform& pair) {
  if (pair.current) pair.main->block->lastUse = pair.shadow->block->lastUse;
}

uint32_t BlitCompanions(CPdev* pdev, XferRequest* request) {
  // Bound before anything is scaled: ScaleTransformApply gets the addresses of the request's
  // surface pointers and may put companions there, whose own pairs would be the wrong ones.
  const ScaleTransform &to = request->destination->shadowPair, &from = request->source->shadowPair;
  Blt3dDesc& blit = request->blit3d;
  ScaleTransformApply(to, &request->destination, &blit.destination);
  ScaleTransformApply(to, &request->destination, &blit.drawn);
  ScaleTransformApply(from, &request->source, &blit.source);
  // Here the edges become smooth. There are no colours between a key and others, nor depths between two.
  const bool isReduced = from.current && !to.current;
  if (isReduced && !(blit.flags & Blt3dDesc::ColourKey) && request->source->format->formatClass != kFormatDepth)
    blit.filterMode = 1;
  const uint32_t isDone = DdXferRun(pdev, request);
  TakeOverUse(to);
  TakeOverUse(from);
  return isDone;
}

}  // namespace

uint32_t SupersampledTransfer(const XferRequest& original) {
  CPdev* pdev = original.destination->pdev;
  DevLockExpect(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  // The steps below change surfaces, rectangles and even the kind, while the caller's request has
  // to stay as it is.
  XferRequest request = original;
  CSurface *destination = original.destination, *source = original.source;
  const ScaleTransform& to = destination->shadowPair;
  switch (request.kind) {
    case XferRequest::Copy:
      // A copy within one surface isn't scaled: it runs on the surface itself, after the resolve
      // below.
      if (destination == source) break;
      // The two surfaces may have different scales, so the copy becomes a blit that can stretch.
      // Its arguments come from `original`, which BlitDescInit doesn't touch.
      BlitDescInit(&request, XferRequest::Blit3d);
      BltDescFromArgs(&request.blit3d, &original.copy);
      return BlitCompanions(pdev, &request);
    case XferRequest::Blit3d: return BlitCompanions(pdev, &request);
    case XferRequest::Fill: {
      ScaleTransformApply(to, &request.destination, &request.fill.rectangle);
      const uint32_t isDone = DdXferRun(pdev, &request);
      TakeOverUse(to);
      return isDone;
    }
  }
  SupersampleResolve(destination);
  // `to` refers to the surface's own pair and so shows the state after the resolve. If the
  // companion is still current, the surface's pixels are out of date, and 0 reports that nothing
  // was done.
  return to.current ? 0 : DdXferRun(pdev, &request);
}

void SupersampleResolve(CSurface* surface) {
  DevLockExpect(surface->pdev->adapter);
  CFpuGuard fpu(&surface->pdev->aggregate->fpuArea);
  SurfaceShadowRestore(&surface->shadowPair, nullptr);
}

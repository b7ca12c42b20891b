/*
 * Lends out a linear working surface under changing descriptions. The memory belongs to an inner
 * surface, and a wrapper attached to it takes on the format and size of whoever asks. A request
 * first compares sizes, replaces both surfaces when the present block is too small, and then
 * describes the wrapper anew, so a description holds only until the next request. The use count is
 * kept apart from requests: taking a reference creates nothing, and dropping the last one frees
 * both surfaces.
 */
#include "driver/surface/scratch_surface.h"

#include "driver/memory/heap.h"
#include "driver/memory/slots.h"
#include "driver/surface/surface.h"

namespace {

// The surface that holds all planes of an image.
const CSurface* MeasuredSurface(const CSurface* surface) {
  const bool isPlane = surface->format->id == Format::YV12 && surface->planar.attached && surface->planar.main;
  return isPlane ? surface->planar.main : surface;
}

BOOL ScratchSurfaceCreate(ScratchSurface* scratch, const CSurface* surface, uint32_t bytes) {
  // Users fold several rows into one, which leaves the last one short.
  constexpr uint32_t kMostFolds = 32;
  CSurfaceRequest request;
  request.flags = kSurfaceLocal | kSurfaceInRows;
  request.format = surface->format;
  request.column = IsLaterChip(surface->pdev->chipWord) ? kColumnPlain : kColumnMainFirst;
  request.width = AlignUp(surface->width, SurfaceAlignUnit());
  const uint32_t rowBytes = request.width * surface->bitsPerPixel / 8;
  // Rounded up to whole rows: 1,000,000 bytes in rows of 4096 need 245, and with the spare ones
  // 277.
  request.height = (bytes + rowBytes - 1) / rowBytes + kMostFolds;
  request.depth = surface->depth;
  scratch->surface = SurfaceCreate(surface->pdev, &request);
  if (!scratch->surface) return FALSE;

  scratch->wrapper = new CSurface;
  if (scratch->wrapper) {
    scratch->wrapper->ownPlacement = 1;
    // The destructor gives memory back only for a placed surface, so a wrapper that couldn't be
    // attached must not count as one.
    scratch->wrapper->placed = GpuResourceAttachParent(scratch->wrapper, scratch->surface) != FALSE;
  }
  if (scratch->wrapper && scratch->wrapper->placed) return TRUE;
  // Also clears both pointers, so the next request finds 0 bytes present and starts afresh.
  ScratchSurfaceFree(scratch);
  return FALSE;
}

void Describe(CSurface* wrapper, const ScratchSurface* scratch, const CSurface* surface, const CSurface* measured) {
  CPdev* pdev = scratch->surface->pdev;
  SurfaceTakeFormat(wrapper, pdev, surface->format);
  SurfaceRequestLayouts(wrapper->layouts, pdev, surface->format, AddressSpace::Local, surface->width, surface->height,
                        surface->depth, 0, 0, 0, 2);
  SurfaceLayoutsForPlacement(wrapper->layouts, pdev, surface->format, wrapper->placementWord);
  const bool isPlane = measured != surface;
  // A plane takes the size of the whole image, as its memory was measured by that too.
  wrapper->width = AlignUp(isPlane ? measured->planar.width : surface->width, SurfaceAlignUnit());
  wrapper->height = isPlane ? measured->planar.height : surface->height;
  wrapper->location = kLocationRows;
  wrapper->engineOffset = 0;
  if (ApertureView* view = wrapper->view) {
    // The CPU's window still shows the last user's image.
    if (view->region) ApertureUnbind(wrapper->slots, view);
    view->layout = wrapper->layouts[kUsageMemory];
  }
}

}  // namespace

CSurface* ScratchSurfaceEnsure(ScratchSurface* scratch, CSurface* surface) {
  const CSurface* measured = MeasuredSurface(surface);
  if (!measured->block) return nullptr;
  const uint32_t needed = measured->block->size;
  const uint32_t present = scratch->surface && scratch->surface->block ? scratch->surface->block->size : 0;
  if (present < needed) {
    ScratchSurfaceFree(scratch);
    if (!ScratchSurfaceCreate(scratch, surface, needed)) return nullptr;
  }
  Describe(scratch->wrapper, scratch, surface, measured);
  return scratch->wrapper;
}

void ScratchSurfaceAddRef(ScratchSurface* scratch) { ++scratch->useCount; }

void ScratchSurfaceRelease(ScratchSurface* scratch) {
  // A release without a user does nothing, so the count can't wrap below zero.
  if (scratch->useCount && --scratch->useCount == 0) ScratchSurfaceFree(scratch);
}

void ScratchSurfaceFree(ScratchSurface* scratch) {
  // The wrapper first: it lies in the other one's memory.
  delete scratch->wrapper;
  delete scratch->surface;
  scratch->wrapper = scratch->surface = nullptr;
}

// What has been written to a surface, and who has to learn of it before the next use.
#include <initializer_list>

#include "driver/state/engine_users.h"
#include "driver/surface/blit3d.h"
#include "driver/surface/converter.h"
#include "driver/surface/dma_transfer.h"
#include "driver/surface/surface_users.h"
#include "driver/surface/textures.h"
#include "driver/surface/transfer.h"

namespace {

uint32_t& StatusOf(CSurface* surface) {
  // Such a parent is the surface that holds a texture's memory.
  const bool isParents = (surface->surfaceFlags & kSurfaceStatusOfParent) && surface->parent;
  return isParents ? static_cast<CSurface*>(surface->parent)->status : surface->status;
}
uint32_t StatusOf(const CSurface* surface) { return StatusOf(const_cast<CSurface*>(surface)); }

void SetStatus(CSurface* surface, SurfaceStatus bit, uint32_t on) {
  uint32_t& status = StatusOf(surface);
  status = on ? status | bit : status & ~bit;
}

template <class Update>
void UpdateCompanion(const SurfacePair& pair, const CSurface* surface, Update update) {
  if (!pair.set || pair.main != surface) return;
  CSyncing syncing(pair.companion);
  update(pair);
  SurfaceSetDirty(pair.companion, 0);
}

void CopyWithin(CSurface* surface, const RECTL& source, int32_t dx, int32_t dy) {
  SurfaceCopyRequest copy;
  copy.source = copy.destination = source;
  copy.destination.left += dx;
  copy.destination.right += dx;
  copy.destination.top += dy;
  copy.destination.bottom += dy;
  SurfaceCopy(surface, surface, &copy);
}

void RepeatLastColumn(CSurface* surface, uint32_t width, uint32_t firstRow, uint32_t height) {
  const auto right = static_cast<LONG>(width), top = static_cast<LONG>(firstRow);
  CopyWithin(surface, {right - 1, top, right, top + static_cast<LONG>(height)}, 1, 0);
}

// Somebody keeps a copy of its pixels, or the engine reads more than them.
bool HasFollowers(const CSurface& surface) {
  return surface.bufferPair.set | surface.convertedPair.set | surface.borderedPair.set | surface.planar.attached |
         (surface.height % 2);
}

// The engine keeps depths of one surface or of two, and parts of pixels of one target, where nobody else finds them.
bool MayBeInEngine(const CSurface& surface) {
  if (!surface.view3d) return false;
  const BoardRendering& rendering = surface.pdev->adapter->rendering;
  return rendering.fastCleared || rendering.compressed || rendering.fragmentUser;
}

}  // namespace

BOOL SurfaceIsSyncing(const CSurface* surface) { return (StatusOf(surface) & kSurfaceSyncing) != 0; }
BOOL SurfaceSyncSuppressed(const CSurface* surface) { return (StatusOf(surface) & kSurfaceSyncSuppressed) != 0; }
void SurfaceSetSyncing(CSurface* surface, uint32_t syncing) { SetStatus(surface, kSurfaceSyncing, syncing); }
BOOL SurfaceIsDirty(const CSurface* surface) { return (StatusOf(surface) & kSurfaceDirty) != 0; }
void SurfaceSetDirty(CSurface* surface, uint32_t dirty) { SetStatus(surface, kSurfaceDirty, dirty); }

uint32_t SurfaceSync(CSurface* surface) {
  uint32_t& status = StatusOf(surface);
  if (status & (kSurfaceSyncing | kSurfaceSyncSuppressed)) return FALSE;
  if (!MayBeInEngine(*surface) && !HasFollowers(*surface)) {
    status &= ~kSurfaceDirty;
    return TRUE;
  }
  CSyncing syncing(surface);
  if (MayBeInEngine(*surface)) SurfaceViewSyncTarget(surface->view3d);
  if (!(StatusOf(surface) & kSurfaceDirty)) return TRUE;

  // A companion gets its pixels when its main surface passes them on.
  for (const SurfacePair& pair : {surface->bufferPair, surface->convertedPair})
    if (pair.set && pair.companion == surface) SurfaceSync(pair.main);

  SurfaceRepackPlanes(surface);
  SurfacePadOddHeight(surface);
  UpdateCompanion(surface->bufferPair, surface, SurfaceCopyCpuBacking);
  UpdateCompanion(surface->convertedPair, surface, SurfaceConvertToCompanion);
  // This one stays dirty: its borders come from the other faces.
  if (surface->borderedPair.set && surface->borderedPair.main == surface && SurfaceLinkedBlt(surface->borderedPair)) {
    // Draws know the texture by its first face, which may go before the others.
    if (const CSurface* first = GetChainSurface(surface->container, 0, 0)) D3dObjectNotify(first->view3d);
  }
  SurfaceSetDirty(surface, 0);
  return TRUE;
}

uint32_t SurfaceMarkWritten(CSurface* surface) {
  uint32_t& status = StatusOf(surface);
  if (status & (kSurfaceSyncing | kSurfaceSyncSuppressed)) return FALSE;
  status |= kSurfaceDirty;
  if (surface->bufferPair.set && surface->type != kSurfaceLinear) SurfaceSetDirty(surface->bufferPair.companion, 1);
  if (surface->convertedPair.set) SurfaceSetDirty(surface->convertedPair.companion, 1);
  surface->viewFlags = 0xFFFFFFFF;
  if (!surface->view3d || !HasFollowers(*surface)) return FALSE;
  return surface->surfaceFlags & kSurfaceStatusOfParent ? FALSE : SurfaceSync(surface);
}

void SurfaceSyncAndSuppress(CSurface* surface) {
  SurfaceSync(surface);
  SetStatus(surface, kSurfaceSyncSuppressed, 1);
}

uint32_t SurfaceUnsuppressMarkWritten(CSurface* surface) {
  SetStatus(surface, kSurfaceSyncSuppressed, 0);
  return SurfaceMarkWritten(surface);
}

void SurfaceResolveRendering(CSurface* surface) {
  if (SurfaceIsSyncing(surface)) return;
  if (MayBeInEngine(*surface)) SurfaceViewSyncTarget(surface->view3d);
}

void SurfaceFlushBoundContext(CSurface* surface) {
  if (surface->boundContext) HwStateResolveAccel(surface->boundContext);
}

// ---- Pixels that the engine reads beside the image -----------------------------------------------------------------

void SurfaceRepackPlanes(CSurface* surface) {
  const PlanarLayout& planar = surface->planar;
  if (!planar.attached || ((surface->layouts[kUsageMemory].Width() + 31) ^ (planar.width + 31)) <= 31) return;
  RepeatLastColumn(surface, planar.width, planar.firstRow, planar.height);
  if (!planar.chroma) return;
  CSyncing syncing(planar.chroma);
  // One colour below the other: an odd last column has none of its own then.
  const bool isStacked = surface->format->id == Format::YV12;
  const uint32_t width = isStacked ? planar.width / 2 : (planar.width + 1) / 2;
  RepeatLastColumn(planar.chroma, width, 0, isStacked ? planar.height : (planar.height + 1) / 2);
  SurfaceSetDirty(planar.chroma, 0);
}

void SurfacePadOddHeight(CSurface* surface) {
  // The 2D engine doesn't know where the next slice of a volume lies. The rows of films with planes lie at the end of
  // whole tiles, not at their start.
  if (surface->location != kLocationTiles || surface->height % 2 == 0 || surface->depth > 1 ||
      surface->planar.attached || IsLaterChip(surface->pdev->chipWord))
    return;
  // Below a part of the desktop lies its next row.
  if (surface->surfaceFlags & kSurfaceShowsDesktop && static_cast<LONG>(surface->height) < surface->pdev->height)
    return;
  const LONG border = surface->surfaceFlags & kSurfaceHasBorder ? 2 : 0;
  const LONG width = static_cast<LONG>(surface->width) + border, height = static_cast<LONG>(surface->height) + border;
  if (height > 1) CopyWithin(surface, {0, height - 1, width, height}, 0, 1);
}

BOOL SurfaceLinkedBlt(const SurfacePair& pair) {
  Blt3dDesc blit;
  blit.source = {0, 0, static_cast<LONG>(pair.main->width), static_cast<LONG>(pair.main->height)};
  blit.destination = {0, 0, static_cast<LONG>(pair.companion->width), static_cast<LONG>(pair.companion->height)};
  blit.drawn = blit.destination;
  blit.filterMode = 1;
  return SurfaceBlt3d(pair.companion, pair.main, &blit);
}

// ---- Locks and sizes -----------------------------------------------------------------------------------------------

/*
 * Ties each view to the surface, buffer or system memory that it stands for, and loosens it again.
 * Every build goes through SurfaceViewReset first, which warns unfinished drawing, unlinks the
 * view and empties it; then the new contents are filled in and its users are notified last. Views
 * of one surface form a list that starts in the surface, a buffer knows a single follower, and the
 * levels of a texture meet in a CMipGroup.
 */
#include "driver/d3dbackend/surface_view.h"

#include "driver/core/device_lock.h"
#include "driver/d3dbackend/render_targets.h"
#include "driver/d3dbackend/view_tables.h"
#include "driver/surface/textures.h"

// ---- The levels of a texture ----------------------------------------------------------------------------------------

BOOL MipGroupAdd(CMipGroup* group, CSurfaceView* view) {
  const uint32_t sizeClass = Log2MaxDim(view->width, view->height, view->depth);
  if (sizeClass >= CMipGroup::kSizeClasses || view->face >= CMipGroup::kFaces) return FALSE;
  CSurfaceView*& place = group->views[view->face][sizeClass];
  // Refused before anything is changed, so the group and the view stay as they were.
  if (place) return FALSE;
  place = view;
  // In an empty group `lowest` and `highest` say nothing, so the first view sets both.
  if (!group->count || sizeClass < group->lowest) group->lowest = sizeClass;
  if (!group->count || sizeClass > group->highest) group->highest = sizeClass;
  ++group->count;
  ++group->counts[sizeClass];
  view->levels = group;
  return TRUE;
}

void MipGroupRemove(CSurfaceView* view) {
  CMipGroup* group = view->levels;
  if (!group) return;
  view->levels = nullptr;
  // The place is worked out again from size and face, so these must not change while the view is
  // in a group.
  const uint32_t sizeClass = Log2MaxDim(view->width, view->height, view->depth);
  group->views[view->face][sizeClass] = nullptr;
  --group->counts[sizeClass];
  // The group may be gone after this call. With no views left the loops below would find no
  // occupied class to stop at, hence the return.
  if (!--group->count) {
    if (!group->isHeld) delete group;
    return;
  }
  while (!group->counts[group->lowest]) ++group->lowest;
  while (!group->counts[group->highest]) --group->highest;
}

// Level 0 is the highest occupied class. With classes 3 to 8 occupied, level 2 is class 6, level 5
// is class 3, and level 6 answers null. A gap between them, or a face without that level, gives
// null too.
CSurfaceView* MipGroupFind(const CMipGroup* group, uint32_t level, uint32_t face) {
  if (face >= CMipGroup::kFaces || level > group->highest - group->lowest) return nullptr;
  return group->views[face][group->highest - level];
}

// ---- Binding --------------------------------------------------------------------------------------------------------

namespace {

// The view must have left its former surface: its link is overwritten here.
void BindSurface(CSurfaceView* view, CSurface* surface) {
  view->surface = surface;
  view->nextOfSurface = surface->view3d;
  surface->view3d = view;
}

// Walks the links rather than the views, so the first in the list needs no case of its own. It
// relies on the view being in the list of its surface.
void LeaveSurface(CSurfaceView* view) {
  if (!view->surface) return;
  CSurfaceView** link = &view->surface->view3d;
  while (*link != view) link = &(*link)->nextOfSurface;
  *link = view->nextOfSurface;
  view->surface = nullptr;
  view->nextOfSurface = nullptr;
}

ViewLocation LocationOf(MemoryKind kind) {
  switch (kind) {
    case MemoryKind::Local:
    case MemoryKind::Commands: return kViewInLocal;
    case MemoryKind::NonLocal:
    case MemoryKind::DdNonLocal: return kViewInNonLocal;
    case MemoryKind::DriverUser:
    case MemoryKind::ClientUser: return kViewInSystem;
    default: return kViewOnBus;
  }
}

}  // namespace

void CSurfaceView::Follow(CRenamableBuffer* newBuffer) {
  if (buffer) buffer->follower = nullptr;
  buffer = newBuffer;
  if (buffer) buffer->follower = this;
}
void CSurfaceView::OnRenamed(CRenamableBuffer*) { D3dObjectNotify(this); }
// The buffer must still exist during this call, since the reset clears its `follower`.
void CSurfaceView::OnBufferGone() { SurfaceViewReset(this); }

void SurfaceViewReset(CSurfaceView* view) {
  D3dLocalRecord* record = view->record;
  // Users are told while the contents are still whole. The loop reads `next` after ViewGone, so a
  // user has to stay valid through that call.
  if (view->location != kViewNowhere) {
    // Drawing that isn't finished needs the surface as it was.
    for (ViewUser* user = record->first; user; user = user->next) user->ViewGone(view);
    DropFastClearSurface(record->adapter, view);
  }
  // Each of these steps needs fields that the last line wipes: size and face, the surface, the
  // buffer. Record, kind and handle lie outside ViewContents and survive.
  MipGroupRemove(view);
  LeaveSurface(view);
  view->Follow(nullptr);
  *static_cast<ViewContents*>(view) = {};
}

void BuildSurfaceView(CSurfaceView* view, CSurface* surface) {
  DevLockExpect(view->record->adapter);
  // Announced once more: what only the engine knows of its depths has to stay.
  if (view->surface == surface) SurfaceViewSyncTarget(view);
  // This also takes the view out of its group of levels; whoever rebuilds it has to add it again.
  SurfaceViewReset(view);
  BindSurface(view, surface);
  view->format = surface->format;
  view->location = LocationOf(surface->placedKind);
  constexpr ViewShape kShapes[] = {kViewPlain, kViewCubeFace, kViewVolume, kViewPlain};  // by SurfaceType
  view->shape = kShapes[surface->type];
  view->face = surface->face;
  // A texture with a single level doesn't count as mipmapped.
  view->isMipmapped = surface->container && surface->container->highest > surface->container->lowest;
  view->width = surface->width;
  view->height = surface->height;
  view->depth = surface->depth;
  view->hasColourKey = surface->hasSourceKey;
  view->colourKey = surface->sourceKey;
  D3dObjectNotify(view);
}

void BuildBufferView(CSurfaceView* view, CRenamableBuffer* buffer) {
  DevLockExpect(view->record->adapter);
  SurfaceViewReset(view);
  // The other view is emptied, as it would no longer hear of renames. The reset above has already
  // let go of this view's own buffer, so building from the same one again doesn't end up here.
  if (buffer->follower) buffer->follower->OnBufferGone();  // another view of it
  view->Follow(buffer);
  view->shape = kViewOfBuffer;
  view->size = buffer->size;
  view->location = LocationOf(buffer->kind);
  D3dObjectNotify(view);
}

void BuildSystemView(CSurfaceView* view, const SystemImage& image) {
  DevLockExpect(view->record->adapter);
  SurfaceViewReset(view);
  view->location = kViewInSystem;
  // The memory stays the caller's: the view only points to it and never frees it.
  view->memory = image.memory;
  view->format = image.format;
  view->shape = image.shape;
  view->face = image.face;
  view->isMipmapped = image.isMipmapped;
  view->width = image.width;
  view->height = image.height;
  view->depth = image.depth;
  view->pitch = image.pitch;
  view->slicePitch = image.slicePitch;
  view->size = image.size;
  D3dObjectNotify(view);
}

CSurfaceView* SurfaceViewOf(const CSurface* surface, const D3dLocalRecord* record) {
  CSurfaceView* view = surface->view3d;
  while (view && view->record != record) view = view->nextOfSurface;
  return view;
}

void SurfaceViewSetColorKey(const CSurface* surface) {
  for (CSurfaceView* view = surface->view3d; view; view = view->nextOfSurface) {
    view->hasColourKey = surface->hasSourceKey;
    view->colourKey = surface->sourceKey;
    D3dObjectNotify(view);
  }
}

// ---- The processor's way --------------------------------------------------------------------------------------------

uint8_t* SurfaceViewLock(CSurfaceView* view) {
  if (view->surface) return SurfaceLock(view->surface, kLockReadWrite, nullptr);
  if (view->buffer) return RenamableBufferLock(view->buffer, TRUE, FALSE);
  // Null for an unbound view. System memory needs no lock, and so the unlock has nothing to do for
  // it.
  return view->memory;
}

void SurfaceViewUnlock(CSurfaceView* view) {
  if (view->surface) SurfaceUnlock(view->surface);
  else if (view->buffer) RenamableBufferUnlock(view->buffer);
}

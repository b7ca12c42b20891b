#include "driver/memory/seen_memory.h"

#include "driver/memory/vidmem_layout.h"

CSeenMemory* CSeenMemory::Create(CGpuResource* image) {
  ApertureView* view = image->parent ? GpuResourceAperture(image) : image->view;
  CGpuResource* owner = image->parent ? image->parent : image;
  if (!view || view->slot < 0) return nullptr;
  auto* seen = new CSeenMemory;
  if (!seen || !GpuResourceAttachChild(owner, seen)) {
    delete seen;
    return nullptr;
  }
  if (view != owner->view) {  // a level's own, which goes with it
    seen->ownPlacement = 1;
    seen->view = view;
    image->view = nullptr;
  }
  ApertureViewLock(view, nullptr, nullptr, kViewAccessBoth);
  seen->windowLocks = 1;
  return seen;
}

// The first one takes the memory over.
void CSeenMemory::OnParentReleased() {
  CGpuResource* owner = parent;
  if (!owner->block) return CGpuResource::OnParentReleased();
  ResourceListUnlink(this);
  parent = nullptr;
  ResourceListInsert(&layoutManager->seenMemory, this);
  ResourceListUnlink(owner);
  if (view == owner->view) owner->view = nullptr;
  GpuResourceUnplace(owner);
}

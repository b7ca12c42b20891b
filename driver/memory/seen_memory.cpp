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

// The first one takes the memory over. Other programs that see it then do so through that one.
void CSeenMemory::OnParentReleased() {
  CGpuResource* owner = parent;
  ResourceListUnlink(this);
  parent = nullptr;
  if (view && view == owner->view) {
    ownPlacement = 1;
    owner->view = nullptr;
  }
  CGpuResource* const all = &layoutManager->seenMemory;
  if (owner->block) {
    ResourceListInsert(all, this);
    ResourceListUnlink(owner);
    return GpuResourceUnplace(owner);
  }
  CGpuResource* first = all->next;
  while (first != all && first->block != block) first = first->next;
  if (first == all || !GpuResourceAttachChild(first, this)) CGpuResource::OnParentReleased();
}

#include "driver/memory/resource.h"

#include "driver/chip/serials.h"
#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/memory/engine_work.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"

namespace {

// A child may leave the list while it is told.
template <typename Tell>
void ForChildren(CGpuResource* parent, Tell tell) {
  CGpuResource* head = parent->children;
  if (!head) return;
  for (CGpuResource *child = head->next, *next; child != head; child = next) {
    next = child->next;
    tell(child);
  }
}

// The parent's memory is gone, or no longer the child's.
void DropSharedPlacement(CGpuResource* child) {
  if (child->ownPlacement) return GpuResourceUnplace(child);
  child->block = nullptr;
  child->windowLocks = 0;
  child->placementWord = 0;
  child->cpuAddress = nullptr;
  child->view = nullptr;
}

// `offset` gets where a block begins that lies wholly inside the frame-buffer window.
bool GpuResourceInFrameBufferWindow(const ApertureView* window, const CVidMemBlock* block, uint32_t* offset) {
  if (!window || !window->region) return false;
  uint32_t start = window->layout.placement & ~3u;
  *offset = block->engineAddress - start;
  return block->engineAddress >= start && *offset <= window->footprint &&
         block->usableSize <= window->footprint - *offset;
}

AddressSpace PlacedSpace(const CGpuResource* resource) {
  bool isNonLocal = resource->placedKind == MemoryKind::NonLocal || resource->placedKind == MemoryKind::DdNonLocal;
  if (!isNonLocal || resource->placedColumn != 0) return MemoryKindClass(resource->placedKind);
  const CAdapter* adapter = resource->layoutManager->adapter;
  bool isBus = !NonLocalMemoryAllowed(adapter) || (adapter->shared->capabilities & kCapNonLocalAsBus);
  return isBus ? AddressSpace::Bus : AddressSpace::NonLocal;
}

}  // namespace

BOOL NonLocalMemoryAllowed(const CAdapter* adapter) {
  return adapter->shared->capabilities & kCapNonLocal || IsVirtualMemoryOn(adapter->settings, adapter);
}

// ---- Lists ----------------------------------------------------------------------------------------------------------

void ResourceListInit(CGpuResource* head) {
  head->listState = CGpuResource::ListHead;
  head->previous = head->next = head;
}

void ResourceListInsert(CGpuResource* before, CGpuResource* resource) {
  resource->next = before;
  resource->previous = before->previous;
  resource->previous->next = before->previous = resource;
  resource->listState = CGpuResource::Member;
}

void ResourceListUnlink(CGpuResource* resource) {
  if (resource->listState != CGpuResource::Member) return;
  resource->previous->next = resource->next;
  resource->next->previous = resource->previous;
  resource->previous = resource->next = nullptr;
  resource->listState = CGpuResource::Unlinked;
}

// ---- Notices --------------------------------------------------------------------------------------------------------

CGpuResource::~CGpuResource() {
  // Children outlive their parent without memory.
  ForChildren(this, [](CGpuResource* child) {
    ResourceListUnlink(child);
    child->parent = nullptr;
  });
  delete children;
}

uint32_t CGpuResource::OnEvict() {
  ForChildren(this, [](CGpuResource* child) { child->OnParentEvicted(); });
  return 1;
}

void CGpuResource::OnRelease() {
  ForChildren(this, [](CGpuResource* child) { child->OnParentReleased(); });
}

void CGpuResource::OnPlaced() {
  ForChildren(this, [](CGpuResource* child) { child->OnParentPlaced(); });
}

// Children stay linked without memory: a parent that is placed again serves them again. Each passes the notice on to
// its own children.
void CGpuResource::OnParentReleased() {
  OnRelease();
  DropSharedPlacement(this);
}

void CGpuResource::OnParentEvicted() {
  OnRelease();
  DropSharedPlacement(this);
}

void CGpuResource::OnParentPlaced() {
  GpuResourceReclone(this);
  OnPlaced();
}

uint32_t CGpuSurfaceResource::OnEvict() {
  allocated = 0;
  companion = nullptr;
  return CGpuResource::OnEvict();
}

uint32_t CGpuSurfaceResource::AllocateMemory(CVidMemLayout* layout) {
  constexpr uint32_t kTellBus = 1u << 3;  // of BmDebugFlags
  companion = nullptr;
  allocated = block != nullptr;
  if (layout) {
    if (!allocated) allocated = PolicyAllocate(layout, this) != FALSE;
    enginePlacement = placementWord;
    bool isNonLocal = placedKind == MemoryKind::NonLocal || placedKind == MemoryKind::DdNonLocal;
    if (isNonLocal && (SettingValue(layout->adapter->settings, Setting::BmDebugFlags) & kTellBus))
      enginePlacement |= static_cast<uint32_t>(AddressSpace::Bus);
  }
  return allocated;
}

void CGpuSurfaceResource::FreeMemory() {
  if (block) VidMemFreeResource(this);
  allocated = 0;
  companion = nullptr;
}

uint32_t CGpuSurfaceResource::SetResident(CPdev* pdev, uint32_t on) {
  if (on) return AllocateMemory(pdev->vidMem->layout);
  if (GpuResourceInLocalMemory(this)) FreeMemory();
  return 1;
}

// ---- Placement ------------------------------------------------------------------------------------------------------

BOOL GpuResourcePlace(CGpuResource* resource, CVidMemBlock* block) {
  resource->block = block;
  resource->placementWord = block->engineAddress | static_cast<uint32_t>(PlacedSpace(resource));
  VidMemRequest& request = resource->request;
  if (!(request.flags & kRequestKeepPlacementWord)) request.layout.placement = resource->placementWord;

  const ApertureView* window = resource->layoutManager->frameBufferWindow;
  switch (resource->placedKind) {
    case MemoryKind::Local:
      if (uint32_t offset; resource->placedColumn == 0 && GpuResourceInFrameBufferWindow(window, block, &offset)) {
        resource->cpuAddress = window->region->cpuAddress + window->regionOffset + offset;
        return TRUE;
      }
      break;
    case MemoryKind::LocalWindowed: break;
    case MemoryKind::NonLocal:
    case MemoryKind::Bus:
    case MemoryKind::Commands:
    case MemoryKind::DdNonLocal: resource->cpuAddress = block->cpuAddress; return TRUE;
    default: return TRUE;
  }

  if (resource->view) return TRUE;
  auto* view = new ApertureView;
  if (!view) return FALSE;
  view->slots = resource->slots;
  view->layout = request.layout;
  view->viewMode = request.viewMode;
  resource->view = view;
  return TRUE;
}

void GpuResourceUnplace(CGpuResource* resource) {
  resource->block = nullptr;
  resource->placementWord = 0;
  resource->cpuAddress = nullptr;
  resource->windowLocks = 0;
  if (!resource->view) return;
  ApertureUnbind(resource->slots, resource->view);
  ApertureLeaveGroup(resource->slots, resource->view);
  delete resource->view;
  resource->view = nullptr;
}

void GpuResourceGiveBack(CGpuResource* resource) {
  CVidMemBlock* block = resource->block;
  // Pages go back to the system, which has to know until when the engine uses them.
  bool isPages = resource->placedKind == MemoryKind::NonLocal || resource->placedKind == MemoryKind::Bus ||
                 resource->placedKind == MemoryKind::DdNonLocal;
  uint32_t lastUse = kLastUse;
  if (isPages) GpuResourceFencePending(resource, &lastUse);
  GpuResourceUnplace(resource);
  block->Release();
  ResourceListUnlink(resource);
}

void VidMemFreeResource(CGpuResource* resource) {
  resource->OnRelease();
  if (resource->block) GpuResourceGiveBack(resource);
}

BOOL GpuResourceInLocalMemory(const CGpuResource* resource) {
  return (resource->placementWord & 3) == static_cast<uint32_t>(AddressSpace::Local);
}

// ---- Shared memory --------------------------------------------------------------------------------------------------

BOOL GpuResourceAttachParent(CGpuResource* child, CGpuResource* parent) {
  return GpuResourceAttachChild(parent, child);
}

BOOL GpuResourceAttachChild(CGpuResource* parent, CGpuResource* child) {
  if (!parent->children) {
    parent->children = new CGpuResource;
    if (!parent->children) return FALSE;
    ResourceListInit(parent->children);
  }
  ResourceListInsert(parent->children, child);
  child->parent = parent;
  GpuResourceReclone(child);
  child->OnPlaced();
  return TRUE;
}

void GpuResourceReclone(CGpuResource* child) {
  const CGpuResource* parent = child->parent;
  if (!parent) return;
  child->request = parent->request;
  child->layoutManager = parent->layoutManager;
  child->placedKind = parent->placedKind;
  child->placedColumn = parent->placedColumn;
  child->slots = parent->slots;
  child->fenceSource = parent->fenceSource;
  if (!child->ownPlacement) {
    child->block = parent->block;
    child->placementWord = parent->placementWord;
    child->view = parent->view;
    child->cpuAddress = parent->cpuAddress;
  } else if (parent->block) {
    GpuResourcePlace(child, parent->block);
  }
}

uint32_t GpuResourceDetachFromParent(CGpuResource* child) {
  if (!child->parent) return 1;
  while (child->windowLocks) DevSurfaceUnmap(child);  // the parent's window stays
  DropSharedPlacement(child);
  ResourceListUnlink(child);
  child->parent = nullptr;
  child->OnRelease();
  return 1;
}

ApertureView* GpuResourceAperture(CGpuResource* resource) {
  ApertureView* own = resource->view;
  if (!own || own->viewMode != 0 || !resource->parent || !resource->parent->view) return own;
  // Two fixed windows onto one image would only take a second slot.
  ApertureView* shared = resource->parent->view;
  bool isSame = own->layout.placement == shared->layout.placement &&
                own->layout.widthFormat == shared->layout.widthFormat &&
                own->layout.heightDepth == shared->layout.heightDepth;
  return isSame ? shared : own;
}

BOOL GpuResourceApertureLock(CGpuResource* resource, uint32_t address) {
  return resource->slots && DescriptorSlotLock(resource->slots, address);
}

BOOL GpuResourceApertureUnlock(CGpuResource* resource, uint32_t address) {
  return resource->slots && DescriptorSlotUnlock(resource->slots, address);
}

BOOL GpuResourceAllocStaging(CGpuSurfaceResource* resource, CPdev* pdev, SIZEL* size, uint32_t format,
                             uint32_t column) {
  CVidMemLayout* manager = pdev->vidMem->layout;
  const uint32_t unit = SurfaceAlignUnit();
  constexpr MemoryKind kKinds[] = {MemoryKind::Local, MemoryKind::LocalWindowed};
  for (MemoryKind kind : kKinds) {
    if (kind == MemoryKind::LocalWindowed) *size = {512, 256};
    for (;;) {
      SurfaceLayout layout;
      SurfaceLayoutInit(&layout);
      LayoutSetWidthFormat(&layout, AlignUp(size->cx, unit), Tiling::Target, format, 0);
      LayoutSetHeightDepth(&layout, size->cy, 1);
      layout.SetSpace(MemoryKindClass(kind));
      layout.chipWord = pdev->chipWord;

      VidMemRequest& request = resource->request;
      request.column = column;
      request.kind = kind;
      request.evictable = 1;
      request.usageFlags = 2;
      request.flags = 0;
      request.head = pdev->headIndex;
      request.size = SurfaceLayoutSize(layout, 1);
      request.alignment = SurfaceBaseAlignment(layout, 1);
      request.layout = layout;
      request.viewMode = 1;
      if (resource->AllocateMemory(manager)) return TRUE;

      if (size->cx > 32) {
        size->cx /= 2;
      } else {
        size->cy /= 2;
        if (size->cy < 32) break;
      }
    }
  }
  return FALSE;
}

// ---- The engine's use -----------------------------------------------------------------------------------------------

BOOL GpuResourceFencePending(CGpuResource* resource, uint32_t* fence) {
  CVidMemBlock* block = resource->block;
  if (!block) return FALSE;
  if (*fence == kLastUse) *fence = block->lastUse;
  if (*fence == kUnfencedUse) {
    CPrimaryDmaBuffer* ring = resource->layoutManager->commandBuffer;
    if (!ring) return FALSE;
    DevLockExpect(resource->layoutManager->adapter);
    *fence = EmitUseFence(ring);
    block->lastUse = *fence;
  }
  return !FencePassed(resource->fenceSource, *fence);
}

BOOL GpuResourceRetirePending(CGpuResource* resource) {
  return resource->block && !RetirePassed(resource->fenceSource, resource->block->retireSerial);
}

BOOL GpuResourceBusy(CGpuResource* resource) {
  uint32_t lastUse = kLastUse;
  return GpuResourceFencePending(resource, &lastUse) || GpuResourceRetirePending(resource);
}

#include "driver/surface/user_memory.h"

#include "driver/core/board_memory.h"
#include "driver/core/device_lock.h"
#include "driver/memory/heap.h"
#include "driver/surface/blit3d.h"
#include "driver/surface/process_memory.h"
#include "driver/surface/surface_users.h"
#include "driver/surface/transfer.h"
#include "platform/sizes.h"

// ---- Images in user memory -----------------------------------------------------------------------------------------

namespace {

// Between the image and the surface, in the direction that the request names.
BOOL CopyImage(CSurface* surface, uint8_t* image, uint32_t pitch, uint32_t slicePitch, uint32_t download) {
  SurfaceUploadRequest request;
  request.flags = SurfaceUploadRequest::WholeSurface;
  request.clientAddress = image;
  request.clientPitch = pitch;
  request.download = download;
  if (surface->type == kSurfaceVolumeLevel) {
    request.flags |= SurfaceUploadRequest::Box;
    request.back = surface->depth;
    request.clientSlicePitch = slicePitch;
  }
  request.clientFormat = surface->format->id;
  return SurfaceUpload(surface, request);
}

// The caller gets the image only with the surface's pixels in it, because its unlock writes all of it back.
uint8_t* LendImage(CSurface* surface, uint8_t* image, uint32_t pitch, uint32_t slicePitch) {
  if (!image || !(surface->viewFlags & kImageStale || surface->memoryShared)) return image;
  if (!CopyImage(surface, image, pitch, slicePitch, 1)) return nullptr;
  surface->viewFlags &= ~kImageStale;
  return image;
}

void TakeImageBack(CSurface* surface, uint8_t* image, uint32_t pitch, uint32_t slicePitch) {
  // The copy marks the surface written, but both hold the same now.
  if (CopyImage(surface, image, pitch, slicePitch, 0)) surface->viewFlags &= ~kImageStale;
}

// Null: it has ended. Another process may have its id by now, but not its images.
ProcessRecord* OwnerOf(const CSurface* surface) {
  ProcessRecord* record = surface->pdev->adapter->processes[surface->pdev->headIndex].Find(surface->ownerProcess);
  const uint32_t number = surface->userBacking.allocated;
  return record && (!number || number == record->number) ? record : nullptr;
}

// Nobody else sees an image in the owner's process. Where there is none, or none any more, the caller becomes the
// owner.
bool IsOwnersCall(CSurface* surface, bool hasImage) {
  const uint32_t caller = CurrentProcess();
  const bool isOwners = !surface->userBacking.allocated || OwnerOf(surface);
  if (caller == surface->ownerProcess && isOwners) return true;
  if (hasImage && OwnerOf(surface)) return false;
  surface->ownerProcess = caller;
  surface->userBacking.allocated = 0;
  surface->viewFlags |= kImageStale;
  return true;
}

// The process's image of the non-local heap; null when it has none yet and can't get one.
uint8_t* ProcessImage(CSurface* surface) {
  const uint32_t bytes = surface->block->heap->size;
  ProcessRecord* owner = OwnerOf(surface);
  if (owner && owner->sharedImage && owner->sharedBytes >= bytes) return owner->sharedImage;

  uint8_t* image = UserMemAllocate(bytes);
  if (!image) return nullptr;
  if (!SurfaceRegisterProcess(surface, kProcessSharedImage)) {
    UserMemFree(image);
    return nullptr;
  }
  owner = OwnerOf(surface);
  if (owner->sharedImage) UserMemFree(owner->sharedImage);  // DirectDraw may announce another heap
  owner->sharedImage = image;
  owner->sharedBytes = bytes;
  return image;
}

uint8_t* PixelsInImage(const CSurface* surface, uint8_t* image) {
  if (!GuardCompare(image, kUserMemoryGuard)) return nullptr;
  const uint32_t inTail = surface->tail.inTail ? surface->tail.packedOffset : 0;
  return image + kGuardBytes + surface->block->start + surface->containerOffset + inTail;
}

}  // namespace

uint8_t* UserMemBackingAddress(UserMemBacking* backing) {
  if (!backing->allocated) {
    backing->base = UserMemAllocate(backing->size);
    if (!backing->base) return nullptr;
    backing->allocated = 1;
  } else if (!GuardCompare(backing->base, kUserMemoryGuard)) {
    return nullptr;
  }
  return backing->base + kGuardBytes;
}

uint8_t* UserMemLock(CSurface* surface) {
  DevLockExpect(surface->pdev->adapter);
  UserMemBacking& backing = surface->userBacking;
  uint8_t* image = nullptr;
  if (surface->block && IsOwnersCall(surface, backing.allocated) &&
      (backing.allocated || SurfaceRegisterProcess(surface, kProcessSurfaceImages))) {
    const uint32_t owner = OwnerOf(surface)->number;
    image = UserMemBackingAddress(&backing);
    if (image) backing.allocated = owner;
  }
  return LendImage(surface, image, backing.pitch, backing.slicePitch);
}

void UserMemUnlock(CSurface* surface) {
  DevLockExpect(surface->pdev->adapter);
  UserMemBacking& backing = surface->userBacking;
  // At the same address another process may have an image of its own, with the same guard.
  if (!backing.allocated || !surface->block || CurrentProcess() != surface->ownerProcess || !OwnerOf(surface)) return;
  if (uint8_t* image = UserMemBackingAddress(&backing))
    TakeImageBack(surface, image, backing.pitch, backing.slicePitch);
}

uint8_t* SharedImageLock(CSurface* surface) {
  DevLockExpect(surface->pdev->adapter);
  const SharedUserMemBacking& backing = surface->sharedBacking;
  const ProcessRecord* owner = OwnerOf(surface);
  const bool hasImage = owner && owner->sharedImage;
  uint8_t* image = surface->block && IsOwnersCall(surface, hasImage) ? ProcessImage(surface) : nullptr;
  if (image) surface->userBacking.allocated = OwnerOf(surface)->number;
  return LendImage(surface, image ? PixelsInImage(surface, image) : nullptr, backing.pitch, backing.slicePitch);
}

void SharedImageUnlock(CSurface* surface) {
  DevLockExpect(surface->pdev->adapter);
  if (!surface->block || CurrentProcess() != surface->ownerProcess) return;
  const ProcessRecord* owner = OwnerOf(surface);
  uint8_t* pixels = owner && owner->sharedImage ? PixelsInImage(surface, owner->sharedImage) : nullptr;
  if (pixels) TakeImageBack(surface, pixels, surface->sharedBacking.pitch, surface->sharedBacking.slicePitch);
}

// ---- Mapped pages --------------------------------------------------------------------------------------------------

uint32_t PageMappingAcquire(PageMapping* mapping, uint32_t address, uint32_t size) {
  PageMappingRelease(mapping);
  if (mapping->address) return 0;  // the record is all that is known of the old pages
  const uint64_t bytes = mapping->requestedSize ? mapping->requestedSize : size;
  MapPagesReply reply = {};
  const auto pages = static_cast<uint32_t>((bytes + kPageBytes - 1) / kPageBytes);
  if (!MapAperturePages(mapping->pdev, pages, address, 0, &reply)) return 0;
  mapping->address = reply.address;
  mapping->size = reply.token;
  return reply.address;
}

void PageMappingRelease(PageMapping* mapping) {
  if (mapping->address && UnmapAperturePages(mapping->pdev, mapping->address, mapping->size))
    mapping->address = mapping->size = 0;
}

uint8_t* PageMappedLock(CSurface* surface) {
  const uint64_t size = uint64_t{surface->bytesPerPixel} * surface->depth * surface->height * surface->width;
  if (!size || size > 0xFFFFFFFF || !surface->block || !surface->block->cpuAddress) return nullptr;
  const uint8_t* memory = surface->block->cpuAddress + surface->containerOffset;
  if (surface->tail.inTail) memory += surface->tail.byteOffset;
  surface->pageMapping.pdev = surface->pdev;
  const auto address = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(memory));
  return reinterpret_cast<uint8_t*>(PageMappingAcquire(&surface->pageMapping, address, static_cast<uint32_t>(size)));
}

// ---- Shadows -------------------------------------------------------------------------------------------------------

namespace {

BOOL CopyContents(CSurface* to, const RECTL& destination, CSurface* from, const RECTL& source, uint32_t filterMode) {
  Blt3dDesc blit;
  blit.source = source;
  blit.destination = blit.drawn = destination;
  blit.filterMode = filterMode;
  if (!SurfaceBlt3d(to, from, &blit)) return FALSE;
  while (GpuResourceBusy(to) || GpuResourceBusy(from)) KernelPause("copy between a surface and its shadow");
  D3dObjectNotify(to->view3d);
  return TRUE;
}

}  // namespace

void ScaleTransformInit(ScaleTransform* transform, CSurface* main) {
  *transform = {};
  transform->main = main;
}

RECTL ScaleTransformRect(const ScaleTransform& transform, const RECTL& r) {
  return {static_cast<LONG>(r.left * transform.scaleX), static_cast<LONG>(r.top * transform.scaleY),
          static_cast<LONG>(r.right * transform.scaleX), static_cast<LONG>(r.bottom * transform.scaleY)};
}

void ScaleTransformApply(const ScaleTransform& transform, CSurface** surface, RECTL* rectangle) {
  if (!transform.current) return;
  *surface = transform.shadow;
  *rectangle = ScaleTransformRect(transform, *rectangle);
}

void SurfaceShadowUpdate(ScaleTransform* transform, const RECTL* rectangle) {
  CSurface *main = transform->main, *shadow = transform->shadow;
  if (transform->current || !shadow) return;
  const RECTL source = rectangle ? *rectangle : WholeOf(main);
  const RECTL destination = rectangle ? ScaleTransformRect(*transform, *rectangle) : WholeOf(shadow);
  if (CopyContents(shadow, destination, main, source, 0)) transform->current = 1;
}

void SurfaceShadowRestore(ScaleTransform* transform, const RECTL* rectangle) {
  CSurface *main = transform->main, *shadow = transform->shadow;
  if (!transform->current) return;
  const RECTL source = rectangle ? ScaleTransformRect(*transform, *rectangle) : WholeOf(shadow);
  const RECTL destination = rectangle ? *rectangle : WholeOf(main);
  // The mean of two depths would be the depth of nothing that was drawn.
  const uint32_t filterMode = main->format->formatClass == kFormatDepth ? 0 : 1;
  if (CopyContents(main, destination, shadow, source, filterMode)) transform->current = 0;
}

// ---- Owned objects -------------------------------------------------------------------------------------------------

void OwnedObjectArrayRelease(OwnedObjectArray* array) {
  for (auto& pair : array->pairs) {
    if (pair.owned) delete pair.object;
    pair = {};
  }
}

// The CPU's access to a surface, whatever lies behind it.
#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/memory/slots.h"
#include "driver/surface/attach_list.h"
#include "driver/surface/converter.h"
#include "driver/surface/process_memory.h"
#include "driver/surface/transfer.h"

namespace {

constexpr uint32_t kNotInAperture = 0xFFFFFFFF;

// A staged image may stay unread only if the caller writes all of it, which no lock promises.
[[gnu::always_inline]] inline uint8_t* LockMemory(CSurface* surface, uint32_t mode, uint32_t* offset) {
  uint8_t* address = SurfaceGetAddress(surface, offset, 1, mode == kLockRead ? kViewAccessRead : kViewAccessBoth);
  if (!address) return nullptr;
  if (SurfaceIsSystemMemory(surface)) {
    *offset = kNotInAperture;
  } else if (surface->tail.inTail) {
    address += surface->tail.byteOffset;
    // Adding to the marker would wrap round: with a byteOffset of 64, 0xFFFFFFFF becomes 63, which
    // looks like a real aperture offset.
    if (*offset != kNotInAperture) *offset += surface->tail.byteOffset;
  }
  return address;
}

// The rectangle comes from a surface of its own argument because a companion may be wider than the
// surface it stands for. Both directions pass the locked surface, so the extra columns stay out of
// the copy.
BOOL CopyWhole(CSurface* to, CSurface* from, const CSurface* size) {
  SurfaceCopyRequest copy;
  copy.source = copy.destination = WholeOf(size);
  return SurfaceDmaCopyTiled(to, from, &copy) != 0;
}

// A plain image of the surface that the process sees as pages of its own. FALSE when it can't have one now.
BOOL MakeLinearCompanion(LinearLockRecord* record, CSurface* surface) {
  // A companion is kept from one lock to the next, so the rest of the work is done once for each
  // record.
  if (record->companion) return TRUE;
  SeenPagesCloseLeft(surface->pdev, kPagesOfDirectDraw);  // now the application knows that its old surfaces have gone
  const uint32_t options = SettingValue(surface->pdev, Setting::DdLockFlags);
  const uint32_t column = surface->request.column;
  CSurfaceRequest request;
  request.flags = kSurfaceLocal | kSurfaceInRows;
  // Picks the one bit of DdLockFlags that applies to this kind of surface. For any other column
  // the mask is 0, so the kind parameter isn't requested whatever the setting says.
  const uint32_t wanted = column == kColumnTarget           ? (surface->usageWord & kUseUnlocked ? 1u << 1 : 1u << 6)
                          : column == kColumnDynamicTexture ? 1u << 4
                                                            : 0;
  if (options & wanted) request.flags |= kSurfaceKindParameter;
  request.format = surface->format;
  request.column = kColumnPlain;
  request.width = NextPow2Min32(surface->width);
  request.height = surface->height;
  request.depth = surface->depth;
  CSurface* companion = SurfaceCreate(surface->pdev, &request);
  if (!companion) return FALSE;

  // The window stays open as long as the companion lives. What the engine copies doesn't reach a staged image.
  uint32_t offset;
  uint8_t* memory = SurfaceGetAddress(companion, &offset, 1, kViewAccessBoth);
  record->mapping.pdev = surface->pdev;
  // If any of these conditions fails, the address stays null and the companion is deleted below.
  // The process is registered before its pages are mapped.
  if (memory && offset != kNotInAperture && SurfaceRegisterProcess(surface, kProcessSurfaceImages))
    record->address = PageMappingAcquire(&record->mapping, static_cast<uint32_t>(reinterpret_cast<uintptr_t>(memory)),
                                         companion->bytesPerPixel * companion->height * companion->width);
  if (!record->address) {
    delete companion;
    return FALSE;
  }
  // Stored last, so that a failed attempt leaves the record without a companion and a later first
  // lock tries again.
  record->companion = companion;
  return TRUE;
}

// The first successful lock chooses between the companion and the surface's own memory and keeps
// the choice in record->linear. Locks nested in it, and the unlocks, follow that choice.
uint8_t* LinearCompanionLock(LinearLockRecord* record, CSurface* surface, uint32_t mode, uint32_t* offset) {
  const bool isOwner = CurrentProcess() == surface->ownerProcess;
  // Failed locks are counted in lockCount too, so only a surplus over failedLocks means that a
  // successful lock is still held. With 2 locks and 2 failures the choice is made anew.
  if (surface->lockCount > surface->failedLocks) {
    // Later locks lead where the first one did: the CPU may have written there since.
    if (record->linear && !isOwner) return nullptr;
  } else {
    const bool isDirect = surface->request.column == kColumnDynamicTexture && mode != kLockRead &&
                          (SettingValue(surface->pdev, Setting::DdLockFlags) & 1u << 3);
    record->linear = isOwner && !isDirect && MakeLinearCompanion(record, surface) &&
                     (mode == kLockWrite || CopyWhole(record->companion, surface, surface));
  }
  if (!record->linear) return LockMemory(surface, mode, offset);
  // The engine may still be copying into or out of the companion, so the CPU gets the address only
  // after that work has ended.
  GpuResourceWaitIdle(record->companion);
  *offset = kNotInAperture;
  return reinterpret_cast<uint8_t*>(record->address);
}

// The first backing that applies wins, and UnlockBacking tests them in the same order. A new kind
// of backing must go into both at the same place.
uint8_t* LockBacking(CSurface* surface, uint32_t mode, uint32_t* offset) {
  *offset = kNotInAperture;
  if (surface->converter) {
    // A converter that gives no address ends the lock, unless there is user memory to fall back
    // on.
    if (uint8_t* address = ConverterLock(surface->converter, surface, offset)) return address;
    if (!surface->hasUserBacking) return nullptr;
  }
  if (surface->hasUserBacking) return UserMemLock(surface);
  if (surface->hasPageMapping) return PageMappedLock(surface);
  if (surface->hasSharedBacking) return SharedImageLock(surface);
  if (surface->planar.attached) return PlanesLock(surface, offset);
  if (surface->needsLinearLock) return LinearCompanionLock(&surface->linearLock, surface, mode, offset);
  return LockMemory(surface, mode, offset);
}

void UnlockBacking(CSurface* surface, uint32_t mode) {
  // lockActive tells whether the converter served the lock. If the lock fell back to user memory,
  // the tests below find the right way to release it.
  if (surface->converter && surface->converter->lockActive) return ConverterUnlock(surface->converter, surface);
  if (surface->hasUserBacking) return UserMemUnlock(surface);
  if (surface->hasPageMapping) return PageMappingRelease(&surface->pageMapping);
  if (surface->hasSharedBacking) return SharedImageUnlock(surface);
  if (surface->planar.attached) return AttachListUnlock(surface->planar.backing);
  if (surface->needsLinearLock && surface->linearLock.linear) {
    if (mode != kLockRead) CopyWhole(surface, surface->linearLock.companion, surface);
    return;
  }
  DevSurfaceUnmap(surface);
}

}  // namespace

// Brings the surface up to date, finds an address for its backing and counts the lock. A lock that
// returns null is counted as well, so the caller has to unlock it like any other.
uint8_t* SurfaceLock(CSurface* surface, uint32_t mode, uint32_t* apertureOffset) {
  DevLockExpect(surface->pdev->adapter);
  // A write lock skips the sync, and SurfaceSync refuses while the surface is syncing or
  // suppressed. In both cases a lock that may write still has to end pending drawing, which could
  // otherwise land on top of the CPU's pixels.
  const BOOL isSynced = mode != kLockWrite && SurfaceSync(surface);
  if (mode != kLockRead && !isSynced) SurfaceResolveRendering(surface);
  uint32_t offset;
  uint8_t* address = surface->block ? LockBacking(surface, mode, &offset) : nullptr;
  if (apertureOffset) *apertureOffset = address ? offset : kNotInAperture;
  ++surface->lockCount;
  if (!address) ++surface->failedLocks;
  // Only the mode of the latest lock is kept, whatever the earlier ones asked for.
  surface->lockMode = mode;
  return address;
}

uint32_t SurfaceUnlock(CSurface* surface) {
  DevLockExpect(surface->pdev->adapter);
  if (!surface->lockCount) return FALSE;
  const uint32_t mode = surface->lockMode;
  uint32_t result = mode;
  if (surface->failedLocks) {
    // A failed lock has nothing to give back. Any of several unlocks may be taken for its own.
    --surface->failedLocks;
  } else {
    // The backing goes first: it may copy the companion's pixels into the surface, and
    // SurfaceMarkWritten may at once pass the surface's pixels on to its followers.
    UnlockBacking(surface, mode);
    if (mode != kLockRead) result = SurfaceMarkWritten(surface);
  }
  --surface->lockCount;
  // The modes of outer locks are lost, so their unlocks count as writes. After a write lock with a
  // read lock inside it, the first unlock copies nothing back and the second one does.
  surface->lockMode = kLockReadWrite;
  return result;
}

uint32_t SurfaceGetPitch(const CSurface* surface) {
  if (surface->hasUserBacking) return surface->userBacking.pitch;
  if (surface->hasSharedBacking) return surface->sharedBacking.pitch;
  if (surface->converter) return surface->width * surface->bytesPerPixel;
  if (!SurfaceIsSystemMemory(surface)) {
    // A linear image for the CPU has the same width in memory.
    return static_cast<uint32_t>(SurfacePitch(surface->layouts[kUsageMemory]));
  }
  const uint32_t border = surface->surfaceFlags & kSurfaceHasBorder ? 2 : 0;
  const uint32_t side = FormatBlockSide(*surface->format);
  // Multiplying before dividing keeps formats of less than a byte per pixel exact. A width of 5
  // with blocks of side 4 and 4 bits per pixel gives 8 * 4 / 8 = 4 bytes.
  return AlignUp(surface->width + border, side) * surface->bitsPerPixel / 8;
}

uint32_t SurfaceGetSlicePitch(const CSurface* surface) {
  if (surface->hasUserBacking) return surface->userBacking.slicePitch;
  if (surface->hasSharedBacking) return surface->sharedBacking.slicePitch;
  return SurfaceFootprint(surface->layouts[kUsageMemory]) / surface->depth;
}

void SurfaceCopyCpuBacking(const SurfacePair& pair) {
  CSurface *to = pair.companion, *from = pair.main;
  if (!to || !from) return;
  uint32_t offset;
  // The source is mapped only once the destination is, and each is unmapped only if its own
  // mapping succeeded.
  uint8_t* destination = SurfaceGetAddress(to, &offset, 1, kViewAccessBoth);
  uint8_t* source = destination ? SurfaceGetAddress(from, &offset, 1, kViewAccessRead) : nullptr;
  // The byte count comes from the companion alone and the bytes move in one run, so both surfaces
  // need the same arrangement of rows.
  if (source) MemCopyBytes(destination, source, to->bytesPerPixel * to->height * to->width);
  if (source) DevSurfaceUnmap(from);
  if (destination) DevSurfaceUnmap(to);
}

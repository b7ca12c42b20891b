#include "driver/ddvideo/locks.h"

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/blits.h"
#include "driver/ddvideo/commands/command_surfaces.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/deep_colour.h"
#include "driver/ddvideo/overlay/overlay.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/ddvideo/supersample.h"
#include "driver/display/flip_controller.h"
#include "driver/memory/heap.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/state/engine_state.h"
#include "driver/surface/process_memory.h"

// ---- Copies in user memory ------------------------------------------------------------------------------------------

static void FreeUserMemory(DD_SURFACE_LOCAL* local, uint8_t* memory) {
  if (local) EngFreePrivateUserMem(local, memory);
  else EngFreeUserMem(memory);
}

uint8_t* UserMemAllocGuarded(DD_SURFACE_LOCAL* local, const uint8_t* source, uint32_t size) {
  if (size > 0x7FFFFFFF) return nullptr;
  const uint32_t bytes = size + kGuardBytes;
  auto* copy = static_cast<uint8_t*>(local ? EngAllocPrivateUserMem(local, bytes, kUserMemoryTag)
                                           : EngAllocUserMem(bytes, kUserMemoryTag));
  if (!copy) return nullptr;
  if (KernelCopyToUser(copy, source, size) && KernelCopyToUser(copy + size, kUserMemoryGuard, kGuardBytes)) return copy;
  FreeUserMemory(local, copy);
  return nullptr;
}

BOOL UserMemFreeGuarded(DD_SURFACE_LOCAL* local, uint8_t* copy, uint8_t* destination, uint32_t size) {
  if (!GuardCompare(copy + size, kUserMemoryGuard) || !KernelCopyFromUser(destination, copy, size)) return FALSE;
  FreeUserMemory(local, copy);
  return TRUE;
}

// ---- The plain operations -------------------------------------------------------------------------------------------

BOOL DdLockRun(CPdev* pdev, DdLockRequest* request) {
  DevLockExpect(pdev->adapter);
  CSurface* surface = request->surface;
  request->address = nullptr;
  request->offset = DdLockRequest::kNoOffset;
  request->isBusy = surface->surfaceFlags & (kSurfaceFlips | kSurfaceShowsDesktop | kSurfaceOverlay) &&
                    DdScreenHolds(pdev, surface);
  if (surface->shadowPair.current && !request->isBusy) [[unlikely]] SupersampleResolve(surface);
  if (const CVidMemBlock* block = surface->block; block && !request->isBusy) {
    // What was drawn without a fence would stay busy for as long as nobody waits for it.
    if (block->lastUse == kUnfencedUse) GpuResourceWaitIdle(surface);
    else request->isBusy = GpuResourceBusy(surface);
  }
  if (request->isBusy) return FALSE;
  if (surface->eightBits) {
    if (!(surface = DdPutInEightBits(pdev, surface))) return FALSE;
    GpuResourceWaitIdle(surface);
  }
  request->address = SurfaceLock(surface, request->read ? kLockRead : request->write ? kLockWrite : kLockReadWrite,
                                 &request->offset);
  return request->address != nullptr;
}

uint32_t DdHandlerUnlock(CPdev*, DdUnlockRequest* request) {
  CSurface* surface = request->surface;
  if (!surface->eightBits) return SurfaceUnlock(surface);
  if (!surface->eightBits->lockCount) return FALSE;  // they had no memory
  const uint32_t result = SurfaceUnlock(surface->eightBits);
  DdTakeFromEightBits(surface);
  return result;
}

// ---- Where the application finds the pixels -------------------------------------------------------------------------

uint8_t* DdMappedApertureBase(CPdev* pdev, uint32_t processAddress) {
  DevLockExpect(pdev->adapter);
  return static_cast<uint8_t*>(ProcessMappingView(&pdev->aggregate->mappings, processAddress));
}

namespace {

// The window that a locked surface has in the driver's own memory, because there was no room in the aperture.
struct StagedWindow {
  explicit StagedWindow(CSurface* surface) {
    if (surface->eightBits) surface = surface->eightBits;
    if (!surface->windowLocks) return;
    const ApertureView* view = surface->parent ? GpuResourceAperture(surface) : surface->view;
    if (!view || view->slot != ApertureView::kStaged) return;
    address = view->region->cpuAddress + view->regionOffset;
    size = view->footprint;
  }

  uint8_t* address = nullptr;  // null: it has none
  uint32_t size = 0;
};

// The surface's description may be null.
uint8_t* AddressInProcess(CPdev* pdev, DD_SURFACE_LOCAL* local, uint8_t* base, CSurface* surface,
                          const DdLockRequest& request) {
  if (request.offset != DdLockRequest::kNoOffset) {
    return base ? base + (request.address - pdev->vidMem->base) : nullptr;
  }
  const StagedWindow window(surface);
  if (!window.address) return request.address;
  ApplicationLocks& locks = surface->applicationLocks;
  if (!locks.copy) {
    locks.copy = UserMemAllocGuarded(local, window.address, window.size);
    locks.process = CurrentProcess();
  }
  return locks.copy && locks.process == CurrentProcess() ? locks.copy + (request.address - window.address) : nullptr;
}

uint32_t OffsetOf(const CSurface* surface, const RECTL& area) {
  const uint32_t rows = static_cast<uint32_t>(area.top) * SurfaceGetPitch(surface);
  if (surface->format->formatClass != kFormatCompressed)
    return rows + static_cast<uint32_t>(area.left) * surface->bytesPerPixel;
  const uint32_t blockBytes = surface->bitsPerPixel * 2;
  return rows + static_cast<uint32_t>(area.left) / 4 * blockBytes;
}

// Null: the application may change any part.
void NoteChange(CSurface* surface, const RECTL* area) {
  ApplicationLocks& locks = surface->applicationLocks;
  RECTL changed = area ? *area : RECTL{0, 0, 0, 0};
  if (!area || !RectIntersectWith(&changed, WholeOf(surface))) locks.changed.right = 0;
  else if (!locks.count) locks.changed = changed;
  else if (locks.changed.right) RectUnion(&locks.changed, changed);
}

[[gnu::always_inline]] inline void EndLock(CPdev* pdev, DD_SURFACE_LOCAL* local, CSurface* surface) {
  ApplicationLocks& locks = surface->applicationLocks;
  if (--locks.count == 0 && locks.copy) {
    // At the same address another process has something else.
    const StagedWindow window(surface);
    if (window.address && locks.process == CurrentProcess())
      UserMemFreeGuarded(local, locks.copy, window.address, window.size);
    locks.copy = nullptr;
  }
  DdUnlockRequest request = {surface};
  pdev->aggregate->operations.OpUnlock->Execute(pdev, &request);
  if (!locks.count && surface->surfaceFlags & kSurfaceShowsDesktop) DdRestoreSwCursor(pdev);
}

}  // namespace

void DdEndLocks(CPdev* pdev, DD_SURFACE_LOCAL* local, CSurface* surface) {
  DevLockExpect(pdev->adapter);
  while (surface->applicationLocks.count) EndLock(pdev, local, surface);
}

uint8_t* DdLockInProcess(CPdev* pdev, CSurface* surface, uint8_t* base) {
  DevLockExpect(pdev->adapter);
  Reset3dEngineMode(pdev->engineState, kUseByCpu);
  DdLockRequest request = {};
  request.surface = surface;
  pdev->aggregate->operations.OpLock->Execute(pdev, &request);
  if (request.isBusy) return nullptr;
  uint8_t* address = request.address ? AddressInProcess(pdev, nullptr, base, surface, request) : nullptr;
  if (address) {
    NoteChange(surface, nullptr);
    ++surface->applicationLocks.count;
  } else {
    DdUnlockRequest unlock = {surface};
    pdev->aggregate->operations.OpUnlock->Execute(pdev, &unlock);
  }
  return address;
}

// ---- Callbacks ------------------------------------------------------------------------------------------------------

[[gnu::noinline]] static DWORD LockCommands(CPdev* pdev, DD_LOCKDATA* data) {
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  Reset3dEngineMode(pdev->engineState, kUseByCpu);
  DdCmdSurfaceLock(pdev, data);
  return DDHAL_DRIVER_HANDLED;
}

// Nothing else can be unlocked that nobody has locked.
[[gnu::noinline]] static DWORD UnlockCommands(CPdev* pdev, const DD_SURFACE_LOCAL& local, const CSurface* surface) {
  if (!IsCommandSurface(surface)) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  DdCmdSurfaceUnlock(pdev, local);
  return DDHAL_DRIVER_NOTHANDLED;
}

DWORD DDICALL DdLock(DD_LOCKDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  CSurface* surface = DdSurfaceOf(data->lpDDSurface);
  if (!pdev->enabled || !surface) return DDHAL_DRIVER_NOTHANDLED;
  if (IsCommandSurface(surface)) [[unlikely]] return LockCommands(pdev, data);
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  Reset3dEngineMode(pdev->engineState, kUseByCpu);
  CPointerAway pointer(pdev, surface, nullptr, nullptr, nullptr);

  const CHandlerTable2d& operations = pdev->aggregate->operations;
  DdLockRequest request = {};
  request.surface = surface;
  request.read = (data->dwFlags & DDLOCK_READONLY) != 0;
  request.write = !request.read && data->dwFlags & DDLOCK_DISCARDCONTENTS;
  operations.OpLock->Execute(pdev, &request);
  data->lpSurfData = nullptr;
  data->ddRVal = DDERR_WASSTILLDRAWING;
  if (request.isBusy) return DDHAL_DRIVER_HANDLED;

  uint8_t* address = nullptr;
  if (request.address)
    address = AddressInProcess(pdev, data->lpDDSurface, DdMappedApertureBase(pdev, data->fpProcess), surface, request);
  if (!address) {
    // The failed lock counts as well, and nobody else will end it.
    if (!request.address) data->ddRVal = E_FAIL;
    DdUnlockRequest unlock = {surface};
    operations.OpUnlock->Execute(pdev, &unlock);
    return DDHAL_DRIVER_HANDLED;
  }
  const RECTL* area = data->bHasRect ? &data->rArea : nullptr;
  // Who reads the desktop because it has changed must not be told that it has.
  constexpr RECTL kNothing = {1, 1, 1, 1};
  if (!request.read) NoteChange(surface, area);
  else if (!surface->applicationLocks.count) surface->applicationLocks.changed = kNothing;
  ++surface->applicationLocks.count;
  pointer.Stay();
  // Whether the rectangle lies in the surface, the runtime has checked.
  data->lpSurfData =
      reinterpret_cast<void*>(reinterpret_cast<uintptr_t>(address) + (area ? OffsetOf(surface, *area) : 0));
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

// Always leaves the rest to the runtime, which has its own part of an unlock to do.
DWORD DDICALL DdUnlock(DD_UNLOCKDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  data->ddRVal = DD_OK;
  CSurface* surface = DdSurfaceOf(data->lpDDSurface);
  if (!surface) return DDHAL_DRIVER_NOTHANDLED;
  if (!surface->applicationLocks.count) return UnlockCommands(pdev, *data->lpDDSurface, surface);
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  Reset3dEngineMode(pdev->engineState, kUseByCpu);
  EndLock(pdev, data->lpDDSurface, surface);
  const bool isPrimary = data->lpDDSurface->ddsCaps.dwCaps & DDSCAPS_PRIMARYSURFACE;
  if (isPrimary || surface->surfaceFlags & kSurfaceOverlay) [[unlikely]] {
    const RECTL& changed = surface->applicationLocks.changed;
    DdFollowBlt(pdev, surface, isPrimary, changed.right ? changed : WholeOf(surface));
  }
  return DDHAL_DRIVER_NOTHANDLED;
}

DWORD DDICALL DdMapMemory(DD_MAPMEMORYDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  CProcessMappingRegistry* mappings = &pdev->aggregate->mappings;
  const BOOL isDone =
      data->bMap ? ProcessMappingMap(mappings, pdev, reinterpret_cast<uint32_t*>(&data->fpProcess), data->hProcess)
                 : ProcessMappingUnmap(mappings, pdev, data->fpProcess, data->hProcess);
  data->ddRVal = isDone ? DD_OK : E_FAIL;
  return DDHAL_DRIVER_HANDLED;
}

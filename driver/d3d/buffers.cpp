// Vertices and indices that the engine reads by itself.
#include "driver/core/board_memory.h"
#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/d3d/head_record.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/locks.h"
#include "driver/memory/heap.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/surface/process_memory.h"
#include "platform/board.h"
#include "platform/sizes.h"

namespace {

// Small enough that the size fits in 32 bits, and that rounding it up to whole pages can't
// overflow.
constexpr uint64_t kLargestBuffer = 0x8000000;

struct BufferWish {
  uint64_t size;
  bool isSuitable, hasIndices;
};

// The size may come as a product or in one field alone: 64 x 32 gives 2048, and 4096 x 0 gives
// 4096. Two 32-bit factors can't overflow the 64-bit product.
BufferWish WishOf(const DDSURFACEDESC* older) {
  const auto& description = *reinterpret_cast<const DDSURFACEDESC2*>(older);
  const uint64_t width = older->dwWidth, height = older->dwHeight;
  BufferWish wish = {width && height ? width * height : width + height, false, false};
  // Only the newer, longer description has the extended capabilities. With any other size they
  // must not be read, and the wish stays unsuitable.
  if (description.dwSize != sizeof description) return wish;
  const DWORD caps2 = description.ddsCapsEx.dwCaps2;
  // Whatever isn't marked as a vertex buffer counts as indices; with both marks it counts as
  // vertices.
  wish.hasIndices = !(caps2 & DDSCAPS2_VERTEXBUFFER);
  wish.isSuitable = wish.size <= kLargestBuffer && caps2 & (DDSCAPS2_VERTEXBUFFER | DDSCAPS2_INDEXBUFFER) &&
                    !(caps2 & (DDSCAPS2_COMMANDBUFFER | DDSCAPS2_NPATCHES)) &&
                    description.ddsCaps.dwCaps & DDSCAPS_WRITEONLY;
  return wish;
}

// The setting "VertexBuffers": these bits for vertices, and once more from bit 8 on for indices.
enum BufferOptions : uint32_t {
  kBuffersOffered = 1, kNotInLocal = 2, kNotInNonLocal = 4, kNotOnBus = 8, kLocalFirst = 16
};

// Tries kinds of memory in turn until one has room. With only kBuffersOffered set the order is
// non-local, local, bus; where non-local memory is ruled out it is bus, then local. With
// kLocalFirst it is local, then non-local, and the bus is never tried. Null when all fail.
CRenamableBuffer* CreateBuffer(CPdev* pdev, uint32_t size, uint32_t options) {
  constexpr uint32_t kBusBuffers = kCapManyChunks | kCapBusPages;
  CAdapter* adapter = pdev->adapter;
  bool mayBeLocal = !(options & kNotInLocal);
  const auto create = [&](MemoryKind kind) {
    return RenamableBufferCreate(size, kind, adapter, pdev->headIndex, FALSE, nullptr);
  };
  const auto createLocal = [&]() -> CRenamableBuffer* {
    if (!mayBeLocal) return nullptr;
    // Several steps fall back on local memory. After one failure the later ones get null at once.
    mayBeLocal = false;  // once
    return create(MemoryKind::Local);
  };

  CRenamableBuffer* buffer = options & kLocalFirst ? createLocal() : nullptr;
  if (!buffer && NonLocalMemoryAllowed(adapter) && !(options & kNotInNonLocal) &&
      !(buffer = create(MemoryKind::NonLocal)))
    buffer = createLocal();
  // Both capabilities are needed, hence the comparison with the whole mask.
  const bool hasBus = (adapter->shared->capabilities & kBusBuffers) == kBusBuffers;
  if (!buffer && hasBus && !(options & (kNotOnBus | kLocalFirst))) buffer = create(MemoryKind::Bus);
  return buffer ? buffer : createLocal();
}

CRenamableBuffer* BufferOf(const DD_SURFACE_LOCAL* local) {
  return reinterpret_cast<CRenamableBuffer*>(local->lpGbl->dwReserved1);
}

HRESULT CreateOne(CPdev* pdev, DD_CREATESURFACEDATA* data) {
  const BufferWish wish = WishOf(data->lpDDSurfaceDesc);
  if (!wish.isSuitable || data->dwSCnt != 1) return E_NOTIMPL;
  // With a setting of 0x1101, vertices are offered without further options, while indices see
  // 0x11: offered, and local memory first.
  const uint32_t options = SettingValue(pdev, Setting::VertexBuffers) >> (wish.hasIndices ? 8 : 0);
  if (!(options & kBuffersOffered)) return E_NOTIMPL;
  CRenamableBuffer* buffer = CreateBuffer(pdev, static_cast<uint32_t>(wish.size), options);
  if (!buffer) return DDERR_OUTOFVIDEOMEMORY;
  // The process will see its pages, and has to lose them at its end.
  const bool isLocal = buffer->current->memoryKind == kMemoryVideo;
  // Done before the surface learns of the buffer, so that a failure can delete it and leave no
  // pointer behind.
  if (!isLocal && !RegisterProcess(pdev, CurrentProcess(), kProcessD3dBuffers)) {
    delete buffer;
    return DDERR_OUTOFVIDEOMEMORY;
  }
  constexpr ULONG kInVideoMemory = 0x10203040;  // anything but 0: the runtime learns of addresses from locks
  DD_SURFACE_LOCAL* local = data->lplpSList[0];
  // From here on the surface carries the buffer, and DdDestroyD3DBuffer deletes it.
  local->lpGbl->dwReserved1 = reinterpret_cast<ULONG>(buffer);
  local->lpGbl->fpVidMem = kInVideoMemory;
  local->ddsCaps.dwCaps |= isLocal ? DDSCAPS_LOCALVIDMEM : DDSCAPS_NONLOCALVIDMEM;
  return DD_OK;
}

// ---- What processes see ---------------------------------------------------------------------------------------------

void CloseView(CPdev* pdev, const ClientBufferView& view) { UnmapAperturePages(pdev, view.address, view.size); }

// A buffer is listed once at most, because AddressOfPages appends it only while it has no view. So
// the search may end at the first match.
void ForgetMapped(D3dHeadRecord* head, const CRenamableBuffer* buffer) {
  for (uint32_t i = 0; i < head->mappedBuffers.Size(); ++i)
    if (head->mappedBuffers[i] == buffer) return head->mappedBuffers.RemoveAt(i);
}

// Pages outside of the board's own memory.
uint8_t* AddressOfPages(CPdev* pdev, CRenamableBuffer* buffer, uint8_t* memory) {
  // The view is kept between locks and serves as long as the buffer's current copy is the one that
  // was mapped. If a lock has moved the buffer to another copy, the old view is closed and the new
  // pages are mapped.
  ClientBufferView& view = buffer->clientView;
  D3dHeadRecord* head = pdev->adapter->direct3d[pdev->headIndex];
  if (view.address && view.copy == buffer->current) return reinterpret_cast<uint8_t*>(view.address);
  if (view.address) CloseView(pdev, view);
  else if (!head->mappedBuffers.Append(buffer)) return nullptr;
  // Cleared first: if the mapping fails, no closed address is left to be taken for a valid one.
  view = {};
  MapPagesReply reply = {};
  const uint32_t pages = (buffer->size + kPageBytes - 1) / kPageBytes;
  const BOOL isPlain = !IsVirtualMemoryOn(pdev->adapter->settings, pdev->adapter);
  if (!MapAperturePages(pdev, pages, reinterpret_cast<uint32_t>(memory), isPlain, &reply) || !reply.address) {
    ForgetMapped(head, buffer);
    return nullptr;
  }
  view = {pdev->headIndex, reply.token, reply.address, buffer->current};
  return reinterpret_cast<uint8_t*>(view.address);
}

// Not every part of the board's memory has a window that processes see. There they work on a copy.
uint8_t* AddressOfLocal(CPdev* pdev, const DD_LOCKDATA& data, CRenamableBuffer* buffer, uint8_t* memory) {
  const ApertureView* view = buffer->current->resource->view;
  if (!view || view->slot != ApertureView::kStaged) {
    uint8_t* base = DdMappedApertureBase(pdev, data.fpProcess);
    // The offset in the board's memory is the same in both windows; only the base differs.
    return base ? base + (memory - pdev->vidMem->base) : nullptr;
  }
  // Further locks before the last unlock get the same copy.
  if (!buffer->clientMemory) buffer->clientMemory = UserMemAllocGuarded(data.lpDDSurface, memory, buffer->size);
  return buffer->clientMemory;
}

// The process's copy goes with the last lock, and before that lock ends, while the current memory
// is still held for it.
void EndLock(DD_SURFACE_LOCAL* local, CRenamableBuffer* buffer) {
  if (buffer->lockCount == 1 && buffer->clientMemory) {
    // The address means something only in the process that owns the buffer. In another one it is
    // merely forgotten.
    if (buffer->ownerProcess == EngGetCurrentProcessId())
      UserMemFreeGuarded(local, buffer->clientMemory, buffer->current->cpuBase, buffer->size);
    buffer->clientMemory = nullptr;
  }
  RenamableBufferUnlock(buffer);
}

}  // namespace

void D3dBufferProcessCleanup(CAdapter* adapter, uint32_t headIndex, uint32_t processId) {
  DevLockExpect(adapter);
  D3dHeadRecord* head = adapter->direct3d[headIndex];
  CPdev* pdev = FindPdevByHead(adapter, headIndex);
  // A head may have no device of its own at this time; the adapter's first one then serves to
  // close the views.
  if (!pdev) pdev = adapter->firstPdev;
  if (!head || !pdev) return;
  const auto process = reinterpret_cast<HANDLE>(processId);
  // Runs backwards, because removal moves the later entries down.
  for (uint32_t i = head->mappedBuffers.Size(); i-- > 0;) {
    CRenamableBuffer* buffer = head->mappedBuffers[i];
    if (buffer->ownerProcess != process) continue;
    CloseView(pdev, buffer->clientView);
    // The buffer itself stays. With an empty view and no entry in the list, a later lock would map
    // it anew.
    buffer->clientView = {};
    head->mappedBuffers.RemoveAt(i);
  }
}

// ---- Callbacks ------------------------------------------------------------------------------------------------------

DWORD DDICALL DdCanCreateD3DBuffer(DD_CANCREATESURFACEDATA* data) {
  // Looks at the description alone. The setting and the memory are asked only at creation, which
  // may still refuse.
  data->ddRVal = WishOf(data->lpDDSurfaceDesc).isSuitable ? DD_OK : E_NOTIMPL;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdCreateD3DBuffer(DD_CREATESURFACEDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  SeenPagesCloseLeft(pdev, kPagesOfDirectDraw);
  data->ddRVal = CreateOne(pdev, data);
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdDestroyD3DBuffer(DD_DESTROYSURFACEDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  data->ddRVal = DD_OK;
  CRenamableBuffer* buffer = BufferOf(data->lpDDSurface);
  if (!buffer) return DDHAL_DRIVER_HANDLED;
  // Cleared first, so that the surface no longer leads to a buffer that is about to go. Locks
  // still open are ended next, which may need the buffer's memory.
  data->lpDDSurface->lpGbl->dwReserved1 = 0;
  while (buffer->lockCount) EndLock(data->lpDDSurface, buffer);
  // The list holds plain pointers. An entry left behind would make D3dBufferProcessCleanup read a
  // deleted buffer.
  ForgetMapped(pdev->adapter->direct3d[pdev->headIndex], buffer);
  delete buffer;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdLockD3DBuffer(DD_LOCKDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  CRenamableBuffer* buffer = BufferOf(data->lpDDSurface);
  if (!pdev->enabled || !buffer) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  // Discarding asks for new contents, and waiting is allowed then even if DDLOCK_NOOVERWRITE is
  // set too. That flag alone forbids the wait; without either flag the lock waits and keeps the
  // contents.
  const BOOL isNew = (data->dwFlags & DDLOCK_DISCARDCONTENTS) != 0;
  const BOOL waits = isNew || !(data->dwFlags & DDLOCK_NOOVERWRITE);
  data->lpSurfData = nullptr;
  data->ddRVal = E_FAIL;
  uint8_t* memory = RenamableBufferLock(buffer, waits, isNew);
  if (!memory) return DDHAL_DRIVER_HANDLED;
  // Asked after the lock, which may have changed the current copy.
  const bool isLocal = buffer->current->memoryKind == kMemoryVideo;
  uint8_t* address = isLocal ? AddressOfLocal(pdev, *data, buffer, memory) : AddressOfPages(pdev, buffer, memory);
  if (!address) {
    // The lock already counts, so it is taken back when the process can't get an address. For
    // local memory the runtime then sees E_FAIL; otherwise the call is left to it as not handled.
    RenamableBufferUnlock(buffer);
    return isLocal ? DDHAL_DRIVER_HANDLED : DDHAL_DRIVER_NOTHANDLED;
  }
  data->lpSurfData = address;
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdUnlockD3DBuffer(DD_UNLOCKDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  // Read under the device lock, because destruction clears this pointer under the same lock.
  CRenamableBuffer* buffer = BufferOf(data->lpDDSurface);
  if (!pdev->enabled || !buffer) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  EndLock(data->lpDDSurface, buffer);
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

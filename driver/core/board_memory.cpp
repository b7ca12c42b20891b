/*
 * Gets memory from the miniport and gives it back. Requests for pages of the board ask for the
 * handle of any head, while aperture views and the module functions use the device's own handle.
 * System pages are also entered in the buffer registry, so that register mode can find them by
 * device address. The module functions act only for the board's sole device: they leave the mapped
 * bases in the adapter, where later devices find them, and clear them when the last device goes.
 */
#include "driver/core/board_memory.h"

#include "driver/core/buffer_registry.h"
#include "driver/core/chip_revision.h"
#include "driver/core/requests.h"
#include "driver/core/shared_blocks.h"
#include "platform/sizes.h"

namespace {

constexpr uint32_t kPoolAny = 1, kPool34 = 34;  // SysPageBlock::type

BOOL AllocPages(CAdapter* adapter, uint32_t pages, uint32_t type, void** memory, uint32_t* deviceAddress) {
  const HANDLE* miniport = HeadHandleForIndex(adapter, kAnyHead);
  SysPageBlock block = {nullptr, 0, 0, 0, pages * kPageBytes, type};
  // A refusal here leaves the caller's outputs as they were. Success without an address counts as
  // a refusal too.
  if (!miniport || !MiniportRequest(*miniport, kRequestAllocSysPages, &block, &block) || !block.address) return FALSE;

  *memory = block.address;
  *deviceAddress = block.deviceAddress;
  if (DeclareBuffer(adapter->bufferRegistry, block.address, block.deviceAddress, pages * kPageBytes, MemoryKind::Bus))
    return TRUE;

  // Undeclared pages would read as 0 in register mode, so they go back, under the type they came
  // with.
  SysPageBlock release = {block.address, 0, 0, 0, 0, type};
  MiniportRequest(*miniport, kRequestFreeSysPages, &release, &release);
  *memory = nullptr;
  *deviceAddress = 0;
  return FALSE;
}

BOOL FreePages(CAdapter* adapter, void* memory, uint32_t type) {
  const HANDLE* miniport = HeadHandleForIndex(adapter, kAnyHead);
  SysPageBlock block = {memory, 0, 0, 0, 0, type};
  if (!miniport || !MiniportRequest(*miniport, kRequestFreeSysPages, &block, &block)) return FALSE;
  // Only after the miniport took the pages back: on a refusal they stay declared.
  UndeclareBuffer(adapter->bufferRegistry, memory);
  return TRUE;
}

}  // namespace

BOOL AllocSysPages(CAdapter* adapter, uint32_t pages, void** memory, uint32_t* deviceAddress) {
  return AllocPages(adapter, pages, kPoolAny, memory, deviceAddress);
}

BOOL FreeSysPages(CAdapter* adapter, void* memory) { return FreePages(adapter, memory, kPoolAny); }

BOOL AllocSysPagesType34(CAdapter* adapter, uint32_t pages, void** memory, uint32_t* deviceAddress) {
  // Chips without this pool are refused before the miniport is asked.
  return !IsLatestChip(adapter->chipWord) && AllocPages(adapter, pages, kPool34, memory, deviceAddress);
}

BOOL FreeSysPagesType34(CAdapter* adapter, void* memory) { return FreePages(adapter, memory, kPool34); }

BOOL MapAperturePages(CPdev* pdev, uint32_t pages, uint32_t address, uint32_t flag, MapPagesReply* reply) {
  const MapPagesRequest request = {address, pages * kPageBytes, flag};
  return MiniportRequest(pdev->miniport, kRequestMapAperturePages, &request, reply);
}

BOOL UnmapAperturePages(CPdev* pdev, uint32_t address, uint32_t size) {
  const uint32_t request[] = {address, size};
  // Only room for the miniport's answer; whether the request succeeded is all that the caller
  // learns.
  uint8_t reply;
  return MiniportRequest(pdev->miniport, kRequestUnmapAperturePages, request, &reply);
}

uint32_t MiniportAllocHeapPages(CAdapter* adapter, uint32_t size, uint32_t kind, uint32_t* address,
                                uint32_t* allocated) {
  const HANDLE* miniport = HeadHandleForIndex(adapter, kAnyHead);
  const uint32_t request[] = {size, kind};
  // Zeroed, so that a handle which the miniport leaves out reads as 0, the value for a refusal.
  HeapPagesReply reply = {};
  if (!miniport || !MiniportRequest(*miniport, kRequestAllocHeapPages, request, &reply)) return 0;
  *address = reply.address;
  *allocated = reply.bytes;
  return reply.handle;
}

BOOL MiniportFreeHeapPages(CAdapter* adapter, uint32_t address, uint32_t handle) {
  const HANDLE* miniport = HeadHandleForIndex(adapter, kAnyHead);
  const uint32_t request[] = {address, handle};
  uint8_t reply;
  return miniport && MiniportRequest(*miniport, kRequestFreeHeapPages, request, &reply);
}

// ---- Module rows: all of this is the board's, made with its first device and given back with its last ---------------

BOOL MiniportAnnounceModuleInit(CPdev* pdev) {
  uint32_t reply;
  // Later devices succeed without asking.
  return !IsSolePdev(pdev) || MiniportRequest(pdev->miniport, kRequestAnnounce, nullptr, &reply);
}

BOOL FrameBufferModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  if (IsSolePdev(pdev) && !adapter->frameBuffer) {
    const VIDEO_MEMORY request = {};
    VIDEO_MEMORY_INFORMATION reply = {};
    if (!MiniportRequest(pdev->miniport, IOCTL_VIDEO_MAP_VIDEO_MEMORY, &request, &reply)) return FALSE;
    adapter->frameBuffer = static_cast<uint8_t*>(reply.FrameBufferBase);
    pdev->shared->frameBufferLength = reply.FrameBufferLength;
  }
  // Later devices come straight here and fail if the first one's mapping is gone. A null base is a
  // failure even when the request went well.
  return adapter->frameBuffer != nullptr;
}

void FrameBufferModuleCleanup(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  if (!IsSolePdev(pdev) || !adapter->frameBuffer) return;
  const VIDEO_MEMORY request = {adapter->frameBuffer};
  MiniportRequest(pdev->miniport, IOCTL_VIDEO_UNMAP_VIDEO_MEMORY, &request, nullptr);
  // The adapter outlives its devices, so the next first device has to find null here to map anew.
  adapter->frameBuffer = nullptr;
}

BOOL RegisterApertureModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  if (!IsSolePdev(pdev) || adapter->registers) return TRUE;
  // Room for one range; its address becomes the base that register offsets are added to.
  VIDEO_PUBLIC_ACCESS_RANGES reply = {};
  if (!MiniportRequest(pdev->miniport, IOCTL_VIDEO_QUERY_PUBLIC_ACCESS_RANGES, nullptr, &reply)) return FALSE;
  adapter->registers = static_cast<uint8_t*>(reply.VirtualAddress);
  return TRUE;
}

void RegisterApertureModuleCleanup(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  if (!IsSolePdev(pdev) || !adapter->registers) return;
  const VIDEO_MEMORY request = {adapter->registers};
  MiniportRequest(pdev->miniport, IOCTL_VIDEO_FREE_PUBLIC_ACCESS_RANGES, &request, nullptr);
  adapter->registers = nullptr;
}

BOOL MiniportNotifyModuleInit(CPdev* pdev) {
  // A refusal doesn't keep the device from coming up.
  if (IsSolePdev(pdev)) MiniportRequest(pdev->miniport, kRequestStartNotice, nullptr, nullptr);
  return TRUE;
}

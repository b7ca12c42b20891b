#include "driver/memory/process_mapping.h"

#include "driver/core/device_lock.h"
#include "driver/core/requests.h"
#include "driver/memory/vidmem_layout.h"
#include "platform/sizes.h"

namespace {

using Mappings = DevMap<uint32_t, ProcessMapping>;

Mappings::Entry* ProcessMappingFindByOwner(Mappings* mappings, HANDLE process) {
  for (auto& mapping : *mappings) {
    if (mapping.value.process == process) return &mapping;
  }
  return nullptr;
}

// The lowest address in the view's first page that nobody has; 0 when there is none.
uint32_t FreeAddress(Mappings* mappings, const void* view) {
  uint32_t page = reinterpret_cast<uintptr_t>(view) & ~(kPageBytes - 1);
  for (uint32_t offset = 0; offset < kPageBytes; ++offset) {
    if (!mappings->Find(page + offset)) return page + offset;
  }
  return 0;
}

}  // namespace

void* MiniportShareVideoMemory(CPdev* pdev, HANDLE process) {
  const VidMemContext* memory = pdev->vidMem;
  const VIDEO_SHARE_MEMORY request = {process, 0, memory->memorySize - memory->commandHeapSize, nullptr};
  VIDEO_SHARE_MEMORY_INFORMATION reply = {};
  return MiniportRequest(pdev->miniport, IOCTL_VIDEO_SHARE_VIDEO_MEMORY, &request, &reply) ? reply.VirtualAddress
                                                                                           : nullptr;
}

BOOL MiniportUnshareVideoMemory(CPdev* pdev, void* view, HANDLE process) {
  const VIDEO_SHARE_MEMORY request = {process, 0, 0, view};
  return MiniportRequest(pdev->miniport, IOCTL_VIDEO_UNSHARE_VIDEO_MEMORY, &request, nullptr);
}

BOOL ProcessMappingMap(CProcessMappingRegistry* registry, CPdev* pdev, uint32_t* address, HANDLE processHandle) {
  DevLockExpect(pdev->adapter);
  HANDLE process = EngGetCurrentProcessId();
  if (auto* known = ProcessMappingFindByOwner(&registry->mappings, process)) {
    ++known->value.count;
    *address = known->key;
    return TRUE;
  }
  void* view = MiniportShareVideoMemory(pdev, processHandle);
  if (!view) return FALSE;
  uint32_t free = FreeAddress(&registry->mappings, view);
  if (!free || !registry->mappings.Set(free, {process, view, 1})) {
    MiniportUnshareVideoMemory(pdev, view, processHandle);
    return FALSE;
  }
  *address = free;
  return TRUE;
}

BOOL ProcessMappingUnmap(CProcessMappingRegistry* registry, CPdev* pdev, uint32_t address, HANDLE processHandle) {
  DevLockExpect(pdev->adapter);
  ProcessMapping* mapping = registry->mappings.Find(address);
  if (!mapping) return FALSE;
  if (--mapping->count) return TRUE;
  MiniportUnshareVideoMemory(pdev, mapping->view, processHandle);
  registry->mappings.Erase(address);
  return TRUE;
}

void* ProcessMappingView(CProcessMappingRegistry* registry, uint32_t address) {
  const ProcessMapping* mapping = registry->mappings.Find(address);
  return mapping ? mapping->view : nullptr;
}

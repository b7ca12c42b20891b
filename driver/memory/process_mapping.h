// Views of the video memory in client processes. Two processes may see it at the same address; so each is given one
// that no other has, and is known by it from then on.
#pragma once

#include "driver/core/containers.h"
#include "driver/core/pdev.h"

struct ProcessMapping {
  HANDLE process;  // id
  void* view;
  uint32_t count;
};

// Used under the device lock.
class CProcessMappingRegistry : public DevObject {
 public:
  DevMap<uint32_t, ProcessMapping> mappings;  // by the address that the process was given
};

// Maps the memory into the calling process. One that has a mapping gets the same address again.
BOOL ProcessMappingMap(CProcessMappingRegistry* registry, CPdev* pdev, uint32_t* address, HANDLE processHandle);
// FALSE when nobody was given the address.
BOOL ProcessMappingUnmap(CProcessMappingRegistry* registry, CPdev* pdev, uint32_t address, HANDLE processHandle);

// Where the process that was given the address sees the memory; null when there is none.
void* ProcessMappingView(CProcessMappingRegistry* registry, uint32_t address);

// A view of the video memory in a process; null when refused.
void* MiniportShareVideoMemory(CPdev* pdev, HANDLE process);
BOOL MiniportUnshareVideoMemory(CPdev* pdev, void* view, HANDLE process);

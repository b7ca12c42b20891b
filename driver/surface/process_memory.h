// The processes in which surfaces of a head have memory. Only its own process can free it: what is given up elsewhere
// waits here until that process makes another surface, or ends.
#pragma once

#include "driver/core/containers.h"
#include "platform/ddi.h"

class CSurface;
struct CAdapter;
struct DRIVEROBJ;
struct HeadProcesses;
struct UserMemBacking;

inline uint32_t CurrentProcess() { return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(EngGetCurrentProcessId())); }

enum ProcessUse : uint32_t { kProcessSharedImage = 1, kProcessSurfaceImages = 2, kProcessD3dBuffers = 4 };

struct ProcessRecord : DevObject {
  uint32_t process;
  uint32_t uses;  // ProcessUse; never fewer
  HeadProcesses* head;  // null: the devices are gone
  CAdapter* adapter;
  DRIVEROBJ* lifetime;
};

struct HeadProcesses : DevObject {
  struct Image {
    uint8_t* memory;
    uint32_t bytes;  // behind the guard
  };
  struct Freed {
    uint32_t process;
    uint8_t* memory;
  };

  DevMap<uint32_t, ProcessRecord*> registrations;
  DevMap<uint32_t, Image> sharedImages;  // of the whole non-local heap
  DevVector<Freed> deferredFrees;
};

// Memory of the calling process with a guard in front of `bytes` bytes; null when refused.
uint8_t* UserMemAllocate(uint32_t bytes);
// Leaves memory alone whose guard is damaged.
void UserMemFree(uint8_t* memory);

// The surface's process will be cleaned up at its end. FALSE when that can't be.
BOOL SurfaceRegisterProcess(CSurface* surface, uint32_t uses);
BOOL DDICALL ProcessCleanup(DRIVEROBJ* lifetime);

void UserMemDeferFree(UserMemBacking* backing, CPdev* pdev, uint32_t process);
// In the process itself.
void UserMemPurgeProcess(CPdev* pdev, uint32_t process);

// The head's last device goes before the processes.
void HeadProcessesForget(CAdapter* adapter, uint32_t head);

BOOL HeadProcessesModuleInit(CPdev* pdev);
void HeadProcessesModuleCleanup(CPdev* pdev);

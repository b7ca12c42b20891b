// The processes in which surfaces and buffers of a head have memory. Only the process itself can free it, or close its
// view of it. What other processes give up waits here until that process makes its next surface, or ends: maybe longer
// than the head has devices.
#pragma once

#include "driver/core/containers.h"
#include "platform/ddi.h"

class CGpuResource;
class CPdev;
class CSurface;
struct CAdapter;
struct DRIVEROBJ;
struct HeadProcesses;
struct UserMemBacking;

inline uint32_t CurrentProcess() {
  return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(EngGetCurrentProcessId()));
}

enum ProcessUse : uint32_t { kProcessSharedImage = 1, kProcessSurfaceImages = 2, kProcessD3dBuffers = 4 };

// Which part of a program it is that learns when its pages have gone.
enum PagesUser : uint32_t { kPagesOfDirectDraw = 1, kPagesOfOpenGl = 2, kPagesOfAll = 3 };

// Pages that a process sees, at an address of its own.
struct SeenPages {
  uint32_t address, size;
  CGpuResource* memory;  // owned
  PagesUser user;
};

struct ProcessRecord : DevObject {
  uint32_t process;
  uint32_t number;      // never 0. Unlike the process's id it doesn't come again
  uint32_t uses;        // ProcessUse; once set, a bit stays
  HeadProcesses* head;  // null like the next one: the devices are gone
  CAdapter* adapter;
  const CAdapter* board;  // whatever becomes of its devices
  uint32_t headIndex;
  DRIVEROBJ* lifetime;    // null: the process has ended
  uint8_t* sharedImage;  // of the whole non-local heap, or null
  uint32_t sharedBytes;  // behind the guard
  DevVector<uint8_t*> waiting;  // to be freed
  DevVector<SeenPages> seenPages;  // of what has gone
  ProcessRecord* nextLeft;         // of those whose devices are gone
};

struct HeadProcesses : DevObject {
  DevMap<uint32_t, ProcessRecord*> registrations;

  ProcessRecord* Find(uint32_t process) const {
    ProcessRecord* const* record = registrations.Find(process);
    return record ? *record : nullptr;
  }
};

// Memory of the calling process with a guard in front of `bytes` bytes; null when refused.
uint8_t* UserMemAllocate(uint32_t bytes);
// Leaves memory alone whose guard is damaged.
void UserMemFree(uint8_t* memory);

// The process will be cleaned up at its end. FALSE when that can't be.
BOOL RegisterProcess(CPdev* pdev, uint32_t process, uint32_t uses);
BOOL SurfaceRegisterProcess(CSurface* surface, uint32_t uses);  // the surface's
BOOL DDICALL ProcessCleanup(DRIVEROBJ* lifetime);

void UserMemDeferFree(UserMemBacking* backing, CPdev* pdev, uint32_t process);
// In the process itself.
void UserMemPurgeProcess(CPdev* pdev, uint32_t process);

// Closes a process's view of pages and frees the memory. In another process, both are left to the one that sees them.
// `isLost`: it doesn't know yet that they go and may still write there, so it closes them later in any case.
void SeenPagesClose(CPdev* pdev, uint32_t head, uint32_t process, const SeenPages& pages, BOOL isLost);
// Closes the pages that were left to the calling process, when this part of it knows that they have gone.
void SeenPagesCloseLeft(CPdev* pdev, PagesUser user);

// In the process itself: frees what devices that are gone have left there.
void ProcessFreeLeft();
// The driver goes. What it has left in processes stays there until they end.
void ProcessesForgetLeft();

BOOL HeadProcessesModuleInit(CPdev* pdev);
void HeadProcessesModuleCleanup(CPdev* pdev);

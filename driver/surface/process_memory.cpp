#include "driver/surface/process_memory.h"

#include "driver/core/device_lock.h"
#include "driver/surface/surface.h"
#include "driver/surface/surface_users.h"

uint8_t* UserMemAllocate(uint32_t bytes) {
  if (bytes > 0x7FFFFFFF) return nullptr;
  auto* memory = static_cast<uint8_t*>(EngAllocUserMem(bytes + kGuardBytes, kUserMemoryTag));
  if (!memory || KernelCopyToUser(memory, kUserMemoryGuard, kGuardBytes)) return memory;
  EngFreeUserMem(memory);
  return nullptr;
}

void UserMemFree(uint8_t* memory) {
  if (GuardCompare(memory, kUserMemoryGuard)) EngFreeUserMem(memory);
}

// ---- Processes -----------------------------------------------------------------------------------------------------

BOOL SurfaceRegisterProcess(CSurface* surface, uint32_t uses) {
  CAdapter* adapter = surface->pdev->adapter;
  DevLockExpect(adapter);
  HeadProcesses* head = &adapter->processes[surface->pdev->headIndex];
  const uint32_t process = surface->ownerProcess;
  if (ProcessRecord** known = head->registrations.Find(process)) {
    (*known)->uses |= uses;
    return TRUE;
  }

  auto* record = new ProcessRecord{{}, process, uses, head, adapter, nullptr};
  if (!record) return FALSE;
  if (head->registrations.Set(process, record)) {
    record->lifetime = EngCreateDriverObj(record, ProcessCleanup, surface->pdev->hdev);
    if (record->lifetime) return TRUE;
    head->registrations.Erase(process);
  }
  delete record;
  return FALSE;
}

static void UserMemListDelete(HeadProcesses* head, uint32_t process) {
  auto& waiting = head->deferredFrees;
  for (uint32_t i = waiting.Size(); i-- > 0;) {
    if (waiting[i].process != process) continue;
    UserMemFree(waiting[i].memory);
    waiting.RemoveAt(i);
  }
  if (!waiting.Size()) waiting.Clear();
}

// In the process itself.
static void FreeMemoryOf(HeadProcesses* head, uint32_t process) {
  if (const HeadProcesses::Image* image = head->sharedImages.Find(process)) {
    UserMemFree(image->memory);
    head->sharedImages.Erase(process);
  }
  UserMemListDelete(head, process);
}

BOOL DDICALL ProcessCleanup(DRIVEROBJ* lifetime) {
  auto* record = static_cast<ProcessRecord*>(lifetime->pvObj);
  CDevLockGuard lock(record->adapter);
  if (HeadProcesses* head = record->head) {
    const uint32_t process = record->process;
    FreeMemoryOf(head, process);
    if (record->uses & kProcessD3dBuffers) D3dBuffersForget(record->adapter, head - record->adapter->processes, process);
    head->registrations.Erase(process);
  }
  delete record;
  return TRUE;
}

void HeadProcessesForget(CAdapter* adapter, uint32_t head) {
  DevLockExpect(adapter);
  if (!adapter->processes) return;
  HeadProcesses& processes = adapter->processes[head];
  FreeMemoryOf(&processes, CurrentProcess());
  for (auto& [process, record] : processes.registrations) {
    record->head = nullptr;
    // A process that is ending right now waits for the lock, and deletes its record itself.
    if (EngDeleteDriverObj(record->lifetime, FALSE, FALSE)) delete record;
  }
  processes.registrations.Clear();
  processes.sharedImages.Clear();
  processes.deferredFrees.Clear();
}

// ---- Memory that nobody uses any more ------------------------------------------------------------------------------

void UserMemDeferFree(UserMemBacking* backing, CPdev* pdev, uint32_t process) {
  if (!backing->allocated) return;
  DevLockExpect(pdev->adapter);
  HeadProcesses& head = pdev->adapter->processes[pdev->headIndex];
  // The memory of a process that has ended went with it, and its id may come again. What finds no room here stays until
  // the process ends.
  if (head.registrations.Find(process)) head.deferredFrees.Append({process, backing->base});
  *backing = {};
}

void UserMemPurgeProcess(CPdev* pdev, uint32_t process) {
  DevLockExpect(pdev->adapter);
  UserMemListDelete(&pdev->adapter->processes[pdev->headIndex], process);
}

// ---- Module row: the board's, made with its first device and given back with its last -------------------------------

BOOL HeadProcessesModuleInit(CPdev* pdev) {
  if (IsSolePdev(pdev)) pdev->adapter->processes = static_cast<HeadProcesses*>(DevAlloc(kBoardHeads * sizeof(HeadProcesses)));
  return pdev->adapter->processes != nullptr;
}

void HeadProcessesModuleCleanup(CPdev* pdev) {
  if (!IsSolePdev(pdev)) return;
  DevFree(pdev->adapter->processes);
  pdev->adapter->processes = nullptr;
}

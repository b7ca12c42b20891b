#include "driver/surface/process_memory.h"

#include "driver/core/board_memory.h"
#include "driver/core/device_lock.h"
#include "driver/memory/page_heaps.h"
#include "driver/ring/renamable_buffer.h"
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

namespace {

// Processes that still have memory of a head without devices. They aren't any board's: the list has a lock of its own.
constinit ProcessRecord* leftProcesses = nullptr;
constinit uint32_t leftLock = 0;

void FreeWaiting(ProcessRecord* record) {
  for (uint8_t* memory : record->waiting) UserMemFree(memory);
  record->waiting.Clear();
}

// In the process itself.
void FreeMemoryOf(ProcessRecord* record) {
  if (record->sharedImage) UserMemFree(record->sharedImage);
  record->sharedImage = nullptr;
  FreeWaiting(record);
}

void FreePages(CGpuResource* memory) {
  GpuResourceReleaseMemory(memory);
  delete memory;
}

// The process can write there until it learns that they go, or ends. Pages of the system wait for that, and until the
// board has a device again: no other can give them back.
void LeavePages(ProcessRecord* record) {
  for (uint32_t i = record->seenPages.Size(); i-- > 0;) {
    CGpuResource* memory = record->seenPages[i].memory;
    ResourceListUnlink(memory);
    if (!GpuResourceInLocalMemory(memory)) continue;
    FreePages(memory);
    record->seenPages.RemoveAt(i);
  }
}

// Without an adapter the pages are lost.
void FreeLeftPages(CGpuResource* memory, CAdapter* adapter) {
  CVidMemBlock* block = memory->block;
  if (adapter && memory->placedKind == MemoryKind::Bus) FreeSysPages(adapter, block->cpuAddress);
  else if (adapter) FreeSysPagesType34(adapter, static_cast<CSysPageBlock*>(block)->memory);
  delete block;
  delete memory;
}

void FreeLeftPages(ProcessRecord* record, CAdapter* adapter) {
  for (const SeenPages& pages : record->seenPages) FreeLeftPages(pages.memory, adapter);
  record->seenPages.Clear();
}

// In the process itself, by any device of the board.
void CloseSeenPages(CPdev* pdev, ProcessRecord* record, PagesUser users) {
  CHwAccessGuard access(pdev->adapter);
  for (uint32_t i = record->seenPages.Size(); i-- > 0;) {
    const SeenPages pages = record->seenPages[i];
    if (!(pages.user & users)) continue;
    record->seenPages.RemoveAt(i);
    UnmapAperturePages(pdev, pages.address, pages.size);
    if (record->head) FreePages(pages.memory);
    else FreeLeftPages(pages.memory, pdev->adapter);
  }
}

// FALSE: the process is ending right now. Its callback waits for a lock, and deletes the record itself.
BOOL DeleteRecord(ProcessRecord* record) {
  if (record->lifetime && !EngDeleteDriverObj(record->lifetime, FALSE, FALSE)) return FALSE;
  delete record;
  return TRUE;
}

void TakeFromLeft(const ProcessRecord* record) {
  for (ProcessRecord** at = &leftProcesses; *at; at = &(*at)->nextLeft) {
    if (*at != record) continue;
    *at = record->nextLeft;
    return;
  }
}

void FreePagesOfEnded(CAdapter* adapter) {
  const CSharedLockGuard guard(&leftLock);
  for (ProcessRecord *record = leftProcesses, *next; record; record = next) {
    next = record->nextLeft;
    if (record->lifetime || record->board != adapter) continue;
    FreeLeftPages(record, adapter);
    TakeFromLeft(record);
    delete record;
  }
}

// The head's last device goes before the processes. Those that see pages wait for other devices of the board.
void LeaveProcesses(CPdev* pdev, HeadProcesses* head) {
  const uint32_t current = CurrentProcess();
  const CSharedLockGuard guard(&leftLock);
  for (uint32_t i = head->registrations.Size(); i-- > 0;) {
    const auto [process, record] = head->registrations.begin()[i];
    if (process == current) {
      FreeMemoryOf(record);
      CloseSeenPages(pdev, record, kPagesOfAll);
    }
    if (record->seenPages.Size() && !IsSolePdev(pdev)) continue;
    LeavePages(record);
    head->registrations.Erase(process);
    record->head = nullptr;
    __atomic_store_n(&record->adapter, nullptr, __ATOMIC_RELEASE);
    const BOOL isEmpty = !record->sharedImage && !record->waiting.Size() && !record->seenPages.Size();
    if (isEmpty && DeleteRecord(record)) continue;
    record->nextLeft = leftProcesses;
    leftProcesses = record;
  }
}

}  // namespace

BOOL SurfaceRegisterProcess(CSurface* surface, uint32_t uses) {
  return RegisterProcess(surface->pdev, surface->ownerProcess, uses);
}

BOOL RegisterProcess(CPdev* pdev, uint32_t process, uint32_t uses) {
  CAdapter* adapter = pdev->adapter;
  DevLockExpect(adapter);
  HeadProcesses* head = &adapter->processes[pdev->headIndex];
  if (ProcessRecord* known = head->Find(process)) {
    known->uses |= uses;
    return TRUE;
  }

  auto* record = new ProcessRecord{};
  if (!record) return FALSE;
  static constinit uint32_t last = 0;
  do record->number = __atomic_add_fetch(&last, 1, __ATOMIC_RELAXED);
  while (!record->number);
  record->process = process;
  record->uses = uses;
  record->head = head;
  record->adapter = adapter;
  record->board = adapter;
  record->headIndex = pdev->headIndex;
  if (head->registrations.Set(process, record)) {
    record->lifetime = EngCreateDriverObj(record, ProcessCleanup, pdev->hdev);
    if (record->lifetime) return TRUE;
    head->registrations.Erase(process);
  }
  delete record;
  return FALSE;
}

BOOL DDICALL ProcessCleanup(DRIVEROBJ* lifetime) {
  auto* record = static_cast<ProcessRecord*>(lifetime->pvObj);
  // A board without devices may be gone altogether.
  if (CAdapter* adapter = __atomic_load_n(&record->adapter, __ATOMIC_ACQUIRE)) {
    CDevLockGuard lock(adapter);
    if (HeadProcesses* head = record->head) {
      FreeMemoryOf(record);
      CloseSeenPages(adapter->firstPdev, record, kPagesOfAll);
      if (record->uses & kProcessD3dBuffers)
        D3dBufferProcessCleanup(adapter, record->headIndex, record->process);
      head->registrations.Erase(record->process);
      delete record;
      return TRUE;
    }
  }
  const CSharedLockGuard guard(&leftLock);
  FreeMemoryOf(record);
  record->lifetime = nullptr;
  if (record->seenPages.Size()) return TRUE;
  TakeFromLeft(record);
  delete record;
  return TRUE;
}

void ProcessFreeLeft() {
  if (!__atomic_load_n(&leftProcesses, __ATOMIC_RELAXED)) return;
  const uint32_t current = CurrentProcess();
  const CSharedLockGuard guard(&leftLock);
  for (ProcessRecord *record = leftProcesses, *next; record; record = next) {
    next = record->nextLeft;
    if (record->process != current || !record->lifetime) continue;
    FreeMemoryOf(record);
    if (record->seenPages.Size()) continue;
    TakeFromLeft(record);
    DeleteRecord(record);
  }
}

void ProcessesForgetLeft() {
  for (;;) {
    {
      const CSharedLockGuard guard(&leftLock);
      for (ProcessRecord *record = leftProcesses, *next; record; record = next) {
        next = record->nextLeft;
        TakeFromLeft(record);
        FreeLeftPages(record, nullptr);
        if (DeleteRecord(record)) continue;
        record->nextLeft = leftProcesses;
        leftProcesses = record;
      }
      if (!leftProcesses) return;
    }
    SleepMicroseconds(100);  // the callback of a process that is ending needs the driver
  }
}

// ---- Memory that nobody uses any more ------------------------------------------------------------------------------

void UserMemDeferFree(UserMemBacking* backing, CPdev* pdev, uint32_t process) {
  if (!backing->allocated) return;
  DevLockExpect(pdev->adapter);
  // The memory of a process that has ended went with it, and its id may come again. What finds no room here stays until
  // the process ends.
  ProcessRecord* record = pdev->adapter->processes[pdev->headIndex].Find(process);
  if (record && record->number == backing->allocated) record->waiting.Append(backing->base);
  *backing = {};
}

void UserMemPurgeProcess(CPdev* pdev, uint32_t process) {
  DevLockExpect(pdev->adapter);
  if (ProcessRecord* record = pdev->adapter->processes[pdev->headIndex].Find(process)) FreeWaiting(record);
}

// ---- Pages that processes see ---------------------------------------------------------------------------------------

void SeenPagesClose(CPdev* pdev, uint32_t head, uint32_t process, const SeenPages& pages, BOOL isLost) {
  DevLockExpect(pdev->adapter);
  ProcessRecord* record = pdev->adapter->processes[head].Find(process);
  if (process == CurrentProcess() && !isLost) UnmapAperturePages(pdev, pages.address, pages.size);
  else if (record && record->seenPages.Append(pages)) return;
  FreePages(pages.memory);
}

void SeenPagesCloseLeft(CPdev* pdev, PagesUser user) {
  const uint32_t current = CurrentProcess();
  if (ProcessRecord* record = pdev->adapter->processes[pdev->headIndex].Find(current))
    CloseSeenPages(pdev, record, user);
  // The board may have been without devices since.
  if (!__atomic_load_n(&leftProcesses, __ATOMIC_RELAXED)) return;
  const CSharedLockGuard guard(&leftLock);
  for (ProcessRecord* record = leftProcesses; record; record = record->nextLeft) {
    const BOOL isOfHead = record->board == pdev->adapter && record->headIndex == pdev->headIndex;
    if (isOfHead && record->process == current && record->lifetime) CloseSeenPages(pdev, record, user);
  }
}

void BufferViewClose(CPdev* pdev, HANDLE process, const ClientBufferView& view, CCmdBufferChunk* chunk, BOOL isLost) {
  // OpenGL programs see a buffer itself, not one of its copies.
  const SeenPages pages = {view.address, view.size, chunk->resource, view.copy ? kPagesOfDirectDraw : kPagesOfOpenGl};
  chunk->placed = FALSE;
  CmdChunkDelete(chunk);
  SeenPagesClose(pdev, view.head, reinterpret_cast<uint32_t>(process), pages, isLost);
}

// ---- Module row: the board's, made with its first device and given back with its last -------------------------------

BOOL HeadProcessesModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  if (IsSolePdev(pdev)) {
    FreePagesOfEnded(adapter);
    adapter->processes = static_cast<HeadProcesses*>(DevAlloc(kBoardHeads * sizeof(HeadProcesses)));
  }
  return adapter->processes != nullptr;
}

void HeadProcessesModuleCleanup(CPdev* pdev) {
  HeadProcesses* heads = pdev->adapter->processes;
  FreePagesOfEnded(pdev->adapter);
  if (IsOnlyPdevOnHead(pdev)) LeaveProcesses(pdev, &heads[pdev->headIndex]);
  if (!IsSolePdev(pdev)) return;
  for (uint32_t head = 0; head < kBoardHeads; ++head) {
    LeaveProcesses(pdev, &heads[head]);
    heads[head].registrations.Clear();
  }
  DevFree(heads);
  pdev->adapter->processes = nullptr;
}

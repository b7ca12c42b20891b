/*
 * Hands out memory from the adapter's fixed arena as a stack, under the device lock; releasing a
 * block also releases all that was taken after it.
 */
#include "driver/core/device_lock.h"
#include "driver/core/memory.h"

void* ArenaAlloc(CPdev* pdev, uint32_t bytes) {
  CAdapter* adapter = pdev->adapter;
  DevLockExpect(adapter);
  if (bytes == 0 || bytes > CAdapter::kArenaBytes) return nullptr;
  // Rounds up to 8 bytes: with 16 in use, a request for 5 moves the end to 24.
  uint32_t end = adapter->arenaUsed + ((bytes + 7) & ~7u);
  if (end > CAdapter::kArenaBytes) return nullptr;
  void* memory = adapter->arena + adapter->arenaUsed;
  adapter->arenaUsed = end;
  return memory;
}

BOOL ArenaRelease(CPdev* pdev, void* memory) {
  CAdapter* adapter = pdev->adapter;
  DevLockExpect(adapter);
  if (!memory) return TRUE;
  // An address below the arena wraps to a large offset, which the next test refuses.
  uintptr_t at = reinterpret_cast<uintptr_t>(memory) - reinterpret_cast<uintptr_t>(adapter->arena);
  if (at >= adapter->arenaUsed) return FALSE;
  adapter->arenaUsed = at;
  return TRUE;
}

BOOL ArenaModuleInit(CPdev* pdev) {
  if (IsSolePdev(pdev)) pdev->adapter->arenaUsed = 0;
  return TRUE;
}

void ArenaModuleCleanup(CPdev* pdev) {
  if (IsSolePdev(pdev)) pdev->adapter->arenaUsed = 0;
}

#include "driver/core/memory.h"

#include "driver/core/block_pool.h"
#include "driver/core/device_lock.h"

namespace {

constinit CSmallBlockHeap* SmallBlocks = nullptr;

// Device locks are per board, the pools serve all boards. Nothing under this lock may call DevAlloc or DevFree.
class PoolLock {
 public:
  PoolLock() {
    if (__atomic_exchange_n(&flag_, 1, __ATOMIC_ACQUIRE)) Wait();
  }
  ~PoolLock() { __atomic_store_n(&flag_, 0, __ATOMIC_RELEASE); }

 private:
  // Its holder needs a few instructions, unless it lost its processor or waits for the engine's memory.
  __attribute__((noinline, cold)) static void Wait() {
    constexpr uint32_t kSpins = 100;
    for (uint32_t spins = 0; __atomic_exchange_n(&flag_, 1, __ATOMIC_ACQUIRE); ++spins) {
      if (spins < kSpins) __builtin_ia32_pause();
      else SleepMicroseconds(100);
    }
  }

  static constinit uint32_t flag_;
};
constinit uint32_t PoolLock::flag_ = 0;

// Blocks are 4 bytes or a multiple of 8, so whole words fit. The empty statement keeps the compiler from turning the
// loop into a string store, which takes longer to start than these few stores need.
void ClearSmall(void* block, uint32_t bytes) {
  auto* words = static_cast<uint32_t*>(block);
  words[0] = 0;
  if (bytes <= 4) return;
  words[1] = 0;
  for (uint32_t at = 2; at * 4 < bytes; at += 2) {
    words[at] = words[at + 1] = 0;
    asm volatile("");
  }
}

void* AllocateSmall(uint32_t bytes) {
  CBlockPool* pool = SmallBlocks ? SmallBlocks->PoolFor(bytes) : nullptr;
  if (!pool) return nullptr;
  void* block;
  {
    PoolLock lock;
    block = pool->Allocate();
  }
  if (!block) return nullptr;
  ClearSmall(block, bytes);
  pool->HideBehind(block, bytes);
  return block;
}

}  // namespace

void* DevAlloc(uint32_t bytes) {
  void* block = AllocateSmall(bytes);
  return block ? block : EngAllocMem(FL_ZERO_MEMORY, bytes, kPoolTag);
}

void DevFree(void* memory) {
  if (!memory) return;
  CBlockPool* pool = SmallBlocks ? SmallBlocks->OwnerOf(memory) : nullptr;
  if (!pool) return EngFreeMem(memory);
  PoolLock lock;
  pool->Free(memory);
}

BOOL SmallBlockHeapCreate() {
  if (SmallBlocks) return TRUE;
  BOOL ok = FALSE;
  auto* heap = new CSmallBlockHeap(&ok, 2, 7);
  if (!ok) {
    delete heap;
    return FALSE;
  }
  SmallBlocks = heap;
  return TRUE;
}

void SmallBlockHeapDestroy() {
  // Cleared first: the heap's own objects came from the engine and go back there.
  CSmallBlockHeap* heap = SmallBlocks;
  SmallBlocks = nullptr;
  delete heap;
}

void MemCopyBytes(void* to, const void* from, uint32_t bytes) { __builtin_memcpy(to, from, bytes); }

void MemFill(void* to, uint8_t value, uint32_t bytes) { __builtin_memset(to, value, bytes); }

BOOL ProbeUserBuffer(void* address, uint32_t bytes) {
  constexpr uint32_t kPage = 4096;
  if (!address || !bytes || !KernelIsUserRange(address, bytes)) return FALSE;
  auto* start = static_cast<uint8_t*>(address);
  for (uint32_t at = 0; at < bytes; at += kPage)
    if (!KernelProbeUserWrite(start + at)) return FALSE;
  return KernelProbeUserWrite(start + bytes - 1);
}

const uint8_t kUserMemoryGuard[kGuardBytes] = {0x9D, 0x41, 0xE6, 0x2B, 0x70, 0xC8, 0x15, 0xFA,
                                               0x3E, 0x87, 0xD2, 0x5C, 0xA9, 0x06, 0xB3, 0x64};

BOOL GuardCompare(const void* address, const uint8_t* pattern) {
  uint8_t found[kGuardBytes];
  return address && KernelCopyFromUser(found, address, kGuardBytes) &&
         __builtin_memcmp(found, pattern, kGuardBytes) == 0;
}

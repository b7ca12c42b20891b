#include "driver/core/memory.h"

#include "driver/core/block_pool.h"
#include "driver/core/device_lock.h"
#include "platform/sizes.h"

namespace {

constinit CSmallBlockHeap* SmallBlocks = nullptr;

// Device locks are per board, the pools serve all boards. Nothing under this lock may call DevAlloc or DevFree.
constinit uint32_t PoolLock = 0;

bool TryPoolLock() { return !__atomic_exchange_n(&PoolLock, 1, __ATOMIC_ACQUIRE); }

void TakePoolLock() {
  // Its holder needs a few instructions, unless it lost its processor or waits for the graphics engine's memory.
  constexpr uint32_t kSpins = 100;
  for (uint32_t spins = 0; !TryPoolLock(); ++spins) {
    if (spins < kSpins) __builtin_ia32_pause();
    else SleepMicroseconds(100);
  }
}

void DropPoolLock() { __atomic_store_n(&PoolLock, 0, __ATOMIC_RELEASE); }

// Blocks are 4 or 8 bytes or a multiple of 16, so whole steps fit. The empty statement keeps the compiler from turning
// the loop into a string store, which takes longer to start than these few stores need.
void* Cleared(const CBlockPool* pool, void* block, uint32_t bytes) {
  auto* words = static_cast<uint32_t*>(block);
  if (bytes <= 8) {
    words[0] = 0;
    if (bytes > 4) words[1] = 0;
  } else {
    const void* end = static_cast<uint8_t*>(block) + bytes;
    do {
      words[0] = words[1] = words[2] = words[3] = 0;
      words += 4;
      asm volatile("");
    } while (words < end);
  }
  pool->HideBehind(block, bytes);
  return block;
}

// The rare cases stand apart: without them, DevAlloc and DevFree need few registers and save none on the stack.
[[gnu::noinline]] void* AllocateSlowly(CBlockPool* pool, uint32_t bytes) {
  if (pool) {
    TakePoolLock();
    void* block = pool->Allocate();
    DropPoolLock();
    if (block) return Cleared(pool, block, bytes);
  }
  return EngAllocMem(FL_ZERO_MEMORY, bytes, kPoolTag);
}

[[gnu::noinline]] void FreeSlowly(CBlockPool* pool, void* memory) {
  if (!pool) return EngFreeMem(memory);
  TakePoolLock();
  pool->Free(memory);
  DropPoolLock();
}

}  // namespace

void* DevAlloc(uint32_t bytes) {
  CBlockPool* pool = SmallBlocks ? SmallBlocks->PoolFor(bytes) : nullptr;
  if (pool && TryPoolLock()) {
    void* block = pool->TakeFree();
    DropPoolLock();
    if (block) return Cleared(pool, block, bytes);
  }
  return AllocateSlowly(pool, bytes);
}

void DevFree(void* memory) {
  if (!memory) return;
  CBlockPool* pool = SmallBlocks ? SmallBlocks->OwnerOf(memory) : nullptr;
  if (!pool || !TryPoolLock()) return FreeSlowly(pool, memory);
  pool->Free(memory);
  DropPoolLock();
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
  // Cleared first: the heap's own objects came from the graphics engine and go back there.
  CSmallBlockHeap* heap = SmallBlocks;
  SmallBlocks = nullptr;
  delete heap;
}

void MemCopyBytes(void* to, const void* from, uint32_t bytes) { __builtin_memcpy(to, from, bytes); }

void MemFill(void* to, uint8_t value, uint32_t bytes) { __builtin_memset(to, value, bytes); }

BOOL ProbeUserBuffer(void* address, uint32_t bytes) {
  if (!address || !bytes || !KernelIsUserRange(address, bytes)) return FALSE;
  auto* start = static_cast<uint8_t*>(address);
  for (uint32_t at = 0; at < bytes; at += kPageBytes)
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

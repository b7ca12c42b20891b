/*
 * Grows pools of equal blocks and builds the heap of power-of-two pools over them; the pools share
 * one chunk list, by which the heap's destructor gives the memory back.
 */
#include "driver/core/block_pool.h"

BOOL CBlockPool::Grow(uint32_t blocks) {
  uint32_t bytes = blocks * blockBytes_;
  auto* memory = static_cast<uint8_t*>(EngAllocMem(0, bytes, kPoolTag));
  if (!memory) return FALSE;
  auto* chunk = static_cast<PoolChunk*>(EngAllocMem(0, sizeof(PoolChunk), kPoolTag));
  if (!chunk) {
    EngFreeMem(memory);
    return FALSE;
  }

  FreeBlock* next = free_;
  // Goes from the top down, so the lowest new block ends up first in the list.
  for (uint32_t at = bytes; at; at -= blockBytes_) {
    auto* block = reinterpret_cast<FreeBlock*>(memory + at - blockBytes_);
    block->next = next;
    next = block;
  }
  free_ = next;
  ASAN_POISON_MEMORY_REGION(memory, bytes);

  *chunk = {*chunks_, bytes, memory, this};
  // Published last, as OwnerOf walks the list without a lock.
  __atomic_store_n(chunks_, chunk, __ATOMIC_RELEASE);
  return TRUE;
}

CSmallBlockHeap::CSmallBlockHeap(BOOL* ok, uint32_t first, uint32_t last) {
  constexpr uint32_t kBlocksPerChunk = 4096;
  for (uint32_t sizeClass = first; sizeClass <= last; ++sizeClass) {
    *ok = FALSE;
    auto* pool = new CBlockPool(1u << sizeClass, kBlocksPerChunk, kBlocksPerChunk, &chunks_, ok);
    // Stored before the test, so that the destructor also deletes a pool whose first chunk failed.
    pools_[sizeClass - 1] = pool;
    if (!*ok) return;
  }
}

CSmallBlockHeap::~CSmallBlockHeap() {
  while (PoolChunk* chunk = chunks_) {
    chunks_ = chunk->next;
    ASAN_UNPOISON_MEMORY_REGION(chunk->memory, chunk->bytes);
    EngFreeMem(chunk->memory);
    EngFreeMem(chunk);
  }
  for (CBlockPool* pool : pools_) delete pool;
}

// Pools of equal blocks, for the many small objects of the driver. Their memory goes back when the heap does.
#pragma once

#include <sanitizer/asan_interface.h>

#include "driver/core/memory.h"

class CBlockPool;

struct PoolChunk {
  PoolChunk* next;
  uint32_t bytes;
  uint8_t* memory;
  CBlockPool* pool;
};

// In checked builds a block is out of bounds while it is free, and so is what its owner didn't ask for.
class CBlockPool : public DevObject {
 public:
  CBlockPool(uint32_t blockBytes, uint32_t blocks, uint32_t growth, PoolChunk** chunks, BOOL* ok)
      : chunks_(chunks), growth_(growth), blockBytes_(blockBytes) {
    *ok = Grow(blocks);
  }

  // Null when no block is free and the pool can't grow. The block still holds what its last owner left.
  void* Allocate() { return free_ || Grow(growth_) ? TakeFree() : nullptr; }

  // Null when no block is free.
  void* TakeFree() {
    FreeBlock* block = free_;
    if (!block) return nullptr;
    ASAN_UNPOISON_MEMORY_REGION(block, blockBytes_);
    free_ = block->next;
    return block;
  }

  void HideBehind([[maybe_unused]] void* block, [[maybe_unused]] uint32_t bytes) const {
    if (bytes > sizeof(FreeBlock)) ASAN_POISON_MEMORY_REGION(static_cast<uint8_t*>(block) + bytes, blockBytes_ - bytes);
  }

  void Free(void* memory) {
    auto* block = static_cast<FreeBlock*>(memory);  // a block that is free already stops checked builds here
    block->next = free_;
    free_ = block;
    ASAN_POISON_MEMORY_REGION(block, blockBytes_);
  }

 private:
  struct FreeBlock {
    FreeBlock* next;
  };

  BOOL Grow(uint32_t blocks);

  PoolChunk** chunks_;
  uint32_t growth_;  // blocks of every chunk but the first
  uint32_t blockBytes_;
  FreeBlock* free_ = nullptr;
};

// One pool for each power of two from 2^first to 2^last bytes.
class CSmallBlockHeap : public DevObject {
 public:
  CSmallBlockHeap(BOOL* ok, uint32_t first, uint32_t last);
  ~CSmallBlockHeap();

  // Null when blocks of that size don't come from here.
  CBlockPool* PoolFor(uint32_t bytes) const { return pools_[31 - __builtin_clz((bytes - 1) | 1)]; }

  // Null for memory from elsewhere. Needs no lock beside a growing pool: chunks are only ever added, and are complete
  // when they can be seen.
  CBlockPool* OwnerOf(const void* memory) const {
    auto address = reinterpret_cast<uintptr_t>(memory);
    for (const PoolChunk* chunk = __atomic_load_n(&chunks_, __ATOMIC_ACQUIRE); chunk; chunk = chunk->next)
      if (address - reinterpret_cast<uintptr_t>(chunk->memory) < chunk->bytes) return chunk->pool;
    return nullptr;
  }

 private:
  CBlockPool* pools_[32] = {};  // [n] for blocks of 2^(n + 1) bytes
  PoolChunk* chunks_ = nullptr;
};

// Pools of equal blocks, for the many small objects of the driver. Their memory goes back when the pool does.
#pragma once

#include <sanitizer/asan_interface.h>

#include "driver/core/memory.h"

// In checked builds a block is out of bounds while it is free, and so is what its owner didn't ask for.

enum class ChunkSource : uint32_t { DevAlloc, Engine };

class CBlockPool : public DevObject {
 public:
  CBlockPool(uint32_t blockBytes, uint32_t blocks, uint32_t growth, ChunkSource source, BOOL* ok);
  ~CBlockPool();

  // Null when the pool is empty and can't grow. The block still holds what its last owner left.
  void* Allocate() {
    if (!free_ && !Grow(growth_)) return nullptr;
    FreeBlock* block = free_;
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

  // Safe beside a growing pool: chunks are only ever added, and are complete when they can be seen.
  bool Owns(const void* memory) const {
    auto address = reinterpret_cast<uintptr_t>(memory);
    for (const Chunk* chunk = __atomic_load_n(&chunks_, __ATOMIC_ACQUIRE); chunk; chunk = chunk->next)
      if (address - reinterpret_cast<uintptr_t>(chunk->memory) < chunk->bytes) return true;
    return false;
  }

 private:
  struct Chunk {
    Chunk* next;
    uint32_t bytes;
    uint8_t* memory;
  };
  struct FreeBlock {
    FreeBlock* next;
  };

  BOOL Grow(uint32_t blocks);
  void* TakeMemory(uint32_t bytes);
  void ReturnMemory(void* memory);

  ChunkSource source_;
  uint32_t growth_;  // blocks of every chunk but the first
  uint32_t blockBytes_;
  Chunk* chunks_ = nullptr;
  FreeBlock* free_ = nullptr;
};

// One pool for each power of two from 2^first to 2^last bytes.
class CSmallBlockHeap : public DevObject {
 public:
  CSmallBlockHeap(BOOL* ok, uint32_t first, uint32_t last);
  ~CSmallBlockHeap();

  // Null when blocks of that size don't come from here.
  CBlockPool* PoolFor(uint32_t bytes) const {
    uint32_t sizeClass = bytes < 2 ? 0 : 32 - __builtin_clz(bytes - 1);
    uint32_t at = sizeClass - first_;
    return at < count_ ? pools_[at] : nullptr;
  }

  CBlockPool* OwnerOf(const void* memory) const {
    for (uint32_t i = 0; i < count_; ++i)
      if (pools_[i]->Owns(memory)) return pools_[i];
    return nullptr;
  }

 private:
  static constexpr uint32_t kMostPools = 32;

  CBlockPool* pools_[kMostPools];
  uint32_t count_ = 0;
  uint32_t first_;
};

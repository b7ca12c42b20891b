#include "driver/core/block_pool.h"

CBlockPool::CBlockPool(uint32_t blockBytes, uint32_t blocks, uint32_t growth, ChunkSource source, BOOL* ok)
    : source_(source), growth_(growth), blockBytes_(blockBytes) {
  *ok = Grow(blocks);
}

CBlockPool::~CBlockPool() {
  while (Chunk* chunk = chunks_) {
    chunks_ = chunk->next;
    ASAN_UNPOISON_MEMORY_REGION(chunk->memory, chunk->bytes);
    ReturnMemory(chunk->memory);
    ReturnMemory(chunk);
  }
}

BOOL CBlockPool::Grow(uint32_t blocks) {
  uint32_t bytes = blocks * blockBytes_;
  auto* memory = static_cast<uint8_t*>(TakeMemory(bytes));
  if (!memory) return FALSE;
  auto* chunk = static_cast<Chunk*>(TakeMemory(sizeof(Chunk)));
  if (!chunk) {
    ReturnMemory(memory);
    return FALSE;
  }

  FreeBlock* next = free_;
  for (uint32_t at = bytes; at; at -= blockBytes_) {
    auto* block = reinterpret_cast<FreeBlock*>(memory + at - blockBytes_);
    block->next = next;
    next = block;
  }
  free_ = next;
  ASAN_POISON_MEMORY_REGION(memory, bytes);

  *chunk = {chunks_, bytes, memory};
  __atomic_store_n(&chunks_, chunk, __ATOMIC_RELEASE);
  return TRUE;
}

void* CBlockPool::TakeMemory(uint32_t bytes) {
  return source_ == ChunkSource::Engine ? EngAllocMem(0, bytes, kPoolTag) : DevAlloc(bytes);
}

void CBlockPool::ReturnMemory(void* memory) {
  if (source_ == ChunkSource::Engine) EngFreeMem(memory);
  else DevFree(memory);
}

CSmallBlockHeap::CSmallBlockHeap(BOOL* ok, uint32_t first, uint32_t last) : first_(first) {
  constexpr uint32_t kBlocksPerChunk = 4096;
  *ok = TRUE;
  for (uint32_t sizeClass = first; *ok && sizeClass <= last; ++sizeClass) {
    *ok = FALSE;
    auto* pool = new CBlockPool(1u << sizeClass, kBlocksPerChunk, kBlocksPerChunk, ChunkSource::Engine, ok);
    if (!pool) return;
    pools_[count_++] = pool;
  }
}

CSmallBlockHeap::~CSmallBlockHeap() {
  while (count_) delete pools_[--count_];
}

// Heaps that get memory from elsewhere: pages of the machine, the engine's virtual memory, memory of processes.
#pragma once

#include "driver/memory/heap.h"
#include "driver/memory/page_table.h"

// Each block is an allocation of its own, so there is no figure for what is free.
struct CSeparateHeap : CVidMemHeap {
  CSeparateHeap(uint32_t capabilities, CAdapter* adapter)
      : CVidMemHeap(capabilities, 0, nullptr, kHeapUnlimited), adapter(adapter) {
    ready = 1;
  }
  uint32_t HeapFreeBytes() override { return kHeapUnlimited; }
  uint32_t HeapLargestFree() override { return kHeapUnlimited; }

  CAdapter* adapter;
};

// ---- Pages that the engine reaches, or the driver's own memory ------------------------------------------------------

enum class PageSource : uint32_t { System = 0, DriverMemory = 2 };

struct CSysPageBlock : CVidMemBlock {
  using CVidMemBlock::CVidMemBlock;
  void Release() override;

  void* memory = nullptr;
};

struct CSysPageHeap : CSeparateHeap {
  CSysPageHeap(CAdapter* adapter, PageSource source)
      : CSeparateHeap(kHeapHasEngineRange | kHeapIsMapped, adapter), source(source) {}
  CVidMemBlock* HeapAllocateSimple(uint32_t size, uint32_t alignment) override;

  PageSource source;
};

// ---- Pages addressed on the bus -------------------------------------------------------------------------------------

struct CBusPageBlock : CVidMemBlock {
  using CVidMemBlock::CVidMemBlock;
  void Release() override;

  CBusPageBlock *previous = nullptr, *next = nullptr;  // that wait for others
};

// Keeps the pages of released blocks for the next one of the same size, but not many.
struct CBusPageHeap : CSeparateHeap {
  explicit CBusPageHeap(CAdapter* adapter) : CSeparateHeap(kHeapHasEngineRange | kHeapIsMapped, adapter) {}
  ~CBusPageHeap() override;
  CBusPageHeap(const CBusPageHeap&) = delete;
  CBusPageHeap& operator=(const CBusPageHeap&) = delete;
  CVidMemBlock* HeapAllocateSimple(uint32_t size, uint32_t alignment) override;

  static constexpr uint32_t kMostCached = 16u << 20;  // bytes

  struct {
    CBusPageBlock *first = nullptr, *last = nullptr;  // the oldest first
  } cached;
  uint32_t cachedBytes = 0;
};

// A block that describes memory of the caller, who also frees it.
CVidMemBlock* BusPageHeapAllocateGiven(CBusPageHeap* heap, uint32_t size, uint32_t busAddress, uint8_t* cpuAddress);

// ---- Memory of processes --------------------------------------------------------------------------------------------

struct CUserMemBlock : CVidMemBlock {
  using CVidMemBlock::CVidMemBlock;
  void Release() override;

  uint32_t userWord = 0;
  uint32_t isOurs = 0;
};

struct CUserMemHeap : CSeparateHeap {
  CUserMemHeap() : CSeparateHeap(kHeapIsMapped, nullptr) {}
};

// `userWord`: the DirectDraw surface whose process the memory is for, or 0 for the current one. With `client` the
// surface has memory of its own.
CVidMemBlock* UserMemHeapAllocate(CUserMemHeap* heap, uint32_t size, uint32_t alignment, uint32_t userWord,
                                  uint32_t client);
// DirectDraw gives a surface its memory after the driver has created it, so this is asked at the first access.
uint8_t* ClientMemoryAddress(const CUserMemBlock* block);

// ---- Engine virtual memory ------------------------------------------------------------------------------------------

struct CVirtualBlock : CRegionBlock {
  using CRegionBlock::CRegionBlock;

  uint32_t frameList = 0;  // address of the pages' frame numbers
  uint32_t pageHandle = 0;
};

struct CVirtualHeap : CRegionHeap {
  explicit CVirtualHeap(CEnginePageTable* table);
  CRegionBlock* NewBlock() override;
  CVidMemBlock* HeapAllocateSimple(uint32_t size, uint32_t alignment) override;
  void HeapFree(CRegionBlock* block) override;

  CEnginePageTable* table;
};

// `kind` goes to the miniport.
CVidMemBlock* VirtualHeapAllocate(CVirtualHeap* heap, uint32_t size, uint32_t alignment, uint32_t kind);

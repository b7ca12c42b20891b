// Heaps, blocks and the managers through which allocation policies use them.
#pragma once

#include "driver/gpumem/resource.h"

struct CVidMemHeap;

enum HeapCapability : uint32_t { kHeapHasEngineRange = 1, kHeapIsMapped = 2 };
inline constexpr uint32_t kHeapUnlimited = 0xFFFFFFF;

struct CVidMemBlock : DevObject {
  enum State : uint32_t { Free, Allocated, ClientMemory, Made, GivenMemory };

  explicit CVidMemBlock(CVidMemHeap* heap);
  virtual void Release() {}  // gives the memory back to its heap
  virtual ~CVidMemBlock() = default;

  State state = Made;
  CVidMemHeap* heap;
  uint32_t size = 0;        // bytes covered
  uint32_t offset = 0;      // in the heap
  uint32_t usableSize = 0;  // bytes asked for
  uint32_t start = 0;       // offset + alignment padding
  uint8_t* cpuAddress = nullptr;
  uint32_t engineAddress = 0;
  uint32_t lastUse = 0;        // fence serial, or kUnfencedUse
  uint32_t retireSerial = 0;
  uint32_t id;
};

struct CVidMemHeap : DevObject {
  CVidMemHeap(uint32_t capabilities, uint32_t engineBase, uint8_t* cpuBase, uint32_t size);
  virtual ~CVidMemHeap() = default;
  virtual CVidMemBlock* HeapAllocateSimple(uint32_t size, uint32_t alignment);
  virtual uint32_t HeapFreeBytes();
  virtual uint32_t HeapLargestFree();

  uint32_t capabilities;
  uint32_t size;
  uint32_t engineBase;
  uint8_t* cpuBase;
  uint32_t ready = 0;
  uint32_t id;
};

struct HeapRequest {
  enum Flags : uint32_t { Fixed = 1, InRegion = 2, HighEnd = 4, HighestBlock = 8, LowestBlock = 16 };
  enum Spill : uint32_t { Above = 1, Below = 2 };

  uint32_t size = 0;
  uint32_t alignment = 1;
  uint32_t flags = 0;
  uint32_t fixedOffset = 0;
  uint32_t region = 0;
  uint32_t spill = 0;
  uint32_t usageBits = 0;
  uint32_t allowedMask = 0xFFFFFFFF;
};

struct CRegionHeap;
CVidMemBlock* HeapAllocate(CRegionHeap* heap, const HeapRequest& request);

// A heap with the resources placed in it.
struct CVidMemManager : DevObject {
  explicit CVidMemManager(CVidMemHeap* heap);
  virtual ~CVidMemManager();  // deletes what is still resident

  CVidMemHeap* heap;
  CGpuResource evictable;  // list heads
  CGpuResource pinned;
};

void HeapAddResident(CVidMemManager* manager, CGpuResource* resource);
// Evicts newest first until the heap has `size` bytes in a row. FALSE when that can't be reached.
BOOL HeapEvictFor(CVidMemManager* manager, uint32_t size);

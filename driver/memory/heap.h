// Heaps, blocks and the managers through which allocation policies use them. Free memory keeps the serials of its last
// use: who gets it next can ask whether the engine is done with it.
#pragma once

#include "driver/core/containers.h"
#include "driver/memory/resource.h"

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

// The data begin `padding` bytes behind the block's offset.
void BlockSetStart(CVidMemBlock* block, uint32_t padding);
BOOL BlockFits(const CVidMemBlock* block, uint32_t size, uint32_t alignment);
// The lowest and the highest place for `size` bytes in the part of the block that lies in [low, high).
BOOL BlockWindowFitLow(const CVidMemBlock* block, uint32_t low, uint32_t high, uint32_t size, uint32_t alignment,
                       uint32_t* place);
BOOL BlockWindowFitHigh(const CVidMemBlock* block, uint32_t low, uint32_t high, uint32_t size, uint32_t alignment,
                        uint32_t* place);
// Until the engine is done with the memory. Before pages go back to the system.
void BlockWaitIdle(const CVidMemBlock* block, const MiniportShared* shared);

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
  uint32_t ready = 0;  // 0 after construction: unusable
  uint32_t id;
};

// ---- Heaps that are cut up by offset --------------------------------------------------------------------------------

struct HeapRequest {
  enum Flags : uint32_t { Fixed = 1, InRegion = 2, HighEnd = 4, HighestBlock = 8, LowestBlock = 16 };
  enum Spill : uint32_t { Above = 1, Below = 2 };

  uint32_t size = 0;
  uint32_t alignment = 1;
  uint32_t flags = 0;
  uint32_t fixedOffset = 0;
  uint32_t region = 0;
  uint32_t spill = 0;  // the data may lie partly or wholly outside of the region
  uint32_t usageBits = 0;
  uint32_t allowedMask = 0xFFFFFFFF;  // usage bits that the regions may hold already
};

struct CRegionBlock : CVidMemBlock {
  using CVidMemBlock::CVidMemBlock;
  void Release() override;

  uint32_t usageBits = 0;
  CRegionBlock *previous = nullptr, *next = nullptr;   // by offset, all blocks
  CRegionBlock *larger = nullptr, *smaller = nullptr;  // by size, free blocks
};

struct HeapRegion {
  uint32_t start, end;  // offsets
  HeapRegion* usage;    // the region that counts for this one too: itself, or the one that it shares with
  uint32_t usageMask;
  uint32_t usageCounts[32];
};

struct CRegionHeap : CVidMemHeap {
  static constexpr uint32_t kMaxRegions = 32;

  CRegionHeap(uint32_t capabilities, uint32_t engineBase, uint8_t* cpuBase, uint32_t size, uint32_t granularity,
              CAdapter* adapter);
  ~CRegionHeap() override;
  CRegionHeap(const CRegionHeap&) = delete;
  CRegionHeap& operator=(const CRegionHeap&) = delete;

  CVidMemBlock* HeapAllocateSimple(uint32_t size, uint32_t alignment) override;
  uint32_t HeapFreeBytes() override { return freeBytes; }
  uint32_t HeapLargestFree() override { return largest ? largest->size : 0; }
  virtual CRegionBlock* NewBlock();
  virtual void HeapFree(CRegionBlock* block);

  uint32_t granularity;  // a power of two; all blocks begin and end there
  CAdapter* adapter;
  CRegionBlock* first = nullptr;
  CRegionBlock* largest = nullptr;
  uint32_t freeBytes = 0;
  uint32_t regionCount = 0;
  HeapRegion regions[kMaxRegions] = {};

 protected:
  enum class Later {};  // the derived constructor calls HeapInit
  CRegionHeap(Later, uint32_t capabilities, uint32_t engineBase, uint8_t* cpuBase, uint32_t size, uint32_t granularity,
              CAdapter* adapter);
};

BOOL HeapInit(CRegionHeap* heap);
CVidMemBlock* HeapAllocate(CRegionHeap* heap, const HeapRequest& request);

// Regions count what their blocks are used for. `sharedWith`: the region whose counts this one uses, or kHeapUnlimited,
// when it gets its own. The result is the region's number; kHeapUnlimited: there are too many.
uint32_t HeapAddRegion(CRegionHeap* heap, uint32_t start, uint32_t size, uint32_t sharedWith);
uint32_t HeapRegionFreeBytes(const CRegionHeap* heap, uint32_t region);

// ---- Managers -------------------------------------------------------------------------------------------------------

// A heap with the resources placed in it.
struct CVidMemManager : DevObject {
  explicit CVidMemManager(CVidMemHeap* heap);
  virtual ~CVidMemManager();  // deletes what is still resident

  CVidMemHeap* heap;
  CGpuResource evictable;  // list heads
  CGpuResource pinned;
};

// For heaps over memory of two banks, which take turns.
struct CBankedHeapManager : CVidMemManager {
  using CVidMemManager::CVidMemManager;

  DevVector<uint32_t> banks[2];  // regions of the CRegionHeap, by address
};
BOOL VidMemSplitBanks(CBankedHeapManager* manager);

void HeapAddResident(CVidMemManager* manager, CGpuResource* resource);
// Evicts newest first until the heap has `size` bytes in a row. FALSE when that can't be reached.
BOOL HeapEvictFor(CVidMemManager* manager, uint32_t size);

// Memory of the machine in a heap that the graphics engine manages for DirectDraw: the driver's resources take ranges
// from it next to DirectDraw's own.
#pragma once

#include "driver/memory/heap.h"
#include "platform/ddraw.h"

class CDdHeap final : public CVidMemHeap {
 public:
  // The two bases are where the heap starts for DirectDraw and for the board.
  CDdHeap(BOOL* ok, CPdev* pdev, const VIDEOMEMORY* entry, uint32_t linearBase, uint32_t deviceBase);

  CVidMemBlock* HeapAllocateSimple(uint32_t size, uint32_t alignment) override;
  uint32_t HeapFreeBytes() override { return kHeapUnlimited; }
  uint32_t HeapLargestFree() override { return kHeapUnlimited; }

  CPdev* pdev;
  const VIDEOMEMORY* entry;
  uint32_t linearBase, deviceBase;
};

// What DirectDraw says of a device's memory. CPdev::ddMemory leads here once DirectDraw is there.
struct DdDeviceMemory {
  // The heap that the graphics engine manages in memory of the machine.
  VIDEOMEMORY* nonLocalHeap;  // null: none was reported
  uint32_t nonLocalHeapIndex;

  uint32_t countedSurfaces;  // the memory layout is adapted when this becomes zero or non-zero
};

// The graphics engine has placed the non-local heap.
DWORD DdUpdateNonLocalHeap(DD_UPDATENONLOCALHEAPDATA* data);

// Takes the device's heap out of the memory layout; surfaces in it lose their memory. Before DirectDraw's heap itself
// goes.
void DdHeapRemove(CPdev* pdev);

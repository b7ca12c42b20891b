// The board's video memory: heaps, and for each head the table that says which policy serves which use.
#pragma once

#include "driver/gpumem/heap.h"

class CPrimaryDmaBuffer;
struct CMemoryPlan;

// What every device of a board keeps at hand of its memory.
struct VidMemContext : DevObject {
  uint32_t memorySize;       // local memory that the driver manages
  uint32_t commandHeapSize;
  CVidMemLayout* layout;
  CDescriptorSlots* slots;
  uint32_t reserved[2];
  uint8_t* base;             // where the CPU sees the aperture
  uint32_t apertureBase;
  uint32_t reserved32;
};
static_assert(sizeof(VidMemContext) == 36);

class CVidMemLayout : public DevObject {
 public:
  CAdapter* adapter = nullptr;
  CDescriptorSlots* slots = nullptr;
  ApertureView* frameBufferWindow = nullptr;   // null when not bound
  CPrimaryDmaBuffer* commandBuffer = nullptr;  // takes the fences; null until the rings are there
};

void VidMemRelayout(CVidMemLayout* layout);
BOOL VidMemEvictAllForHead(CVidMemLayout* layout, uint32_t head);
BOOL VidMemSetNonLocalHeap(CVidMemLayout* layout, uint32_t head, CVidMemHeap* heap);
uint32_t VidMemLayoutCmdHeapSize(const CVidMemLayout* layout);
uint32_t VidMemLocalTotal(CVidMemLayout* layout, uint32_t head);
uint32_t VidMemNonLocalTotal(CVidMemLayout* layout, uint32_t head);
uint32_t VidMemLocalFree(CVidMemLayout* layout, uint32_t head, uint32_t freeOnly);
uint32_t VidMemNonLocalFree(CVidMemLayout* layout, uint32_t head);
uint32_t VidMemLocalUsedMatching(CVidMemLayout* layout, CPdev* pdev, uint32_t mask, uint32_t usageClass, uint32_t invert,
                                 uint32_t pinned);

// The board's video memory: heaps, and for each head the table that says which policy serves which use.
#pragma once

#include "driver/core/containers.h"
#include "driver/memory/memory_plan.h"
#include "driver/memory/policies.h"
#include "driver/memory/slots.h"

class CPrimaryDmaBuffer;
struct CEnginePageTable;

// What every device of a board keeps at hand of its memory.
struct VidMemContext : DevObject {
  uint32_t memorySize;       // local memory that the driver manages
  uint32_t commandHeapSize;
  CVidMemLayout* layout;
  CDescriptorSlots* slots;
  uint8_t* base;             // where the CPU sees the aperture
};

// Built with the board's first device, from the plan that the board keeps.
class CVidMemLayout : public DevObject {
 public:
  CVidMemLayout(BOOL* ok, CDescriptorSlots* slots, CAdapter* adapter);
  ~CVidMemLayout();
  CVidMemLayout(const CVidMemLayout&) = delete;
  CVidMemLayout& operator=(const CVidMemLayout&) = delete;

  // Null for a head without memory of its own.
  HeadMemRecord* Head(uint32_t head) { return head < headCount ? &heads[head] : nullptr; }

  CAdapter* adapter;
  CDescriptorSlots* slots;
  ApertureView* frameBufferWindow = nullptr;  // the CPU's direct way to the start of second memory; null when not bound
  CPrimaryDmaBuffer* commandBuffer = nullptr;  // takes the fences; null until the rings are there

  CPolicySet policies;
  uint32_t headCount = 0;
  HeadMemRecord heads[4];
  CVidMemHeap* commandHeap = nullptr;
  ApertureView commandView;  // bound as long as the layout lives
  CGpuResource seenMemory;   // list head, of CSeenMemory

 private:
  BOOL Build();
  template <class Manager>
  Manager* VidMemOwnHeap(CVidMemHeap* heap);
  BOOL AddLocalHeap(const MemoryRange& range, CVidMemManager** manager);
  BOOL AddCommandHeap(const MemoryRange& range, CVidMemManager** manager);
  BOOL VidMemNonLocalHeaps(uint32_t head);
  void VidMemFrameBufferWindow();

  DevVector<CVidMemHeap*> heaps_;
  DevVector<CVidMemManager*> managers_;
  CEnginePageTable* pageTable_ = nullptr;  // with engine virtual memory only
};

// Takes the fences of the board's memory. Null until both rings are there, and while they go.
inline CPrimaryDmaBuffer* FenceRing(const CAdapter* adapter) {
  const VidMemContext* memory = adapter->vidMem;
  return memory && memory->layout ? memory->layout->commandBuffer : nullptr;
}

// After a change of mode, or when countedSurfaces of a device becomes zero or non-zero.
void VidMemRelayout(CVidMemLayout* layout);
inline BOOL VidMemShareAllocation(CGpuResource* resource, CGpuResource* parent) {
  return GpuResourceAttachChild(parent, resource);
}

// Both are FALSE for heads without memory of their own, and the numbers below 0.
BOOL VidMemEvictAllForHead(CVidMemLayout* layout, uint32_t head);
BOOL VidMemSetNonLocalHeap(CVidMemLayout* layout, uint32_t head, CVidMemHeap* heap);
uint32_t VidMemLayoutCmdHeapSize(const CVidMemLayout* layout);
uint32_t VidMemLocalTotal(CVidMemLayout* layout, uint32_t head);
uint32_t VidMemNonLocalTotal(CVidMemLayout* layout, uint32_t head);
uint32_t VidMemLocalFree(CVidMemLayout* layout, uint32_t head, uint32_t freeOnly);
uint32_t VidMemNonLocalFree(CVidMemLayout* layout, uint32_t head);
uint32_t VidMemLocalUsedMatching(CVidMemLayout* layout, CPdev* pdev, uint32_t mask, uint32_t usageClass,
                                 uint32_t invert, uint32_t pinned);

BOOL VidMemContextModuleInit(CPdev* pdev);
void VidMemContextModuleCleanup(CPdev* pdev);

// CPU windows onto tiled memory: twenty hardware slots, shared by every image that the CPU wants to see.
#pragma once

#include "driver/memory/heap.h"
#include "platform/board.h"

struct ApertureGroup;

enum ApertureViewFlags : uint32_t {
  kViewFixedOffset = 1u << 1,   // must lie there, so it is never staged
  kViewExplicitSize = 1u << 2,
  kViewHighestBlock = 1u << 3,
  kViewLowestBlock = 1u << 4,
  kViewWriteOnly = 1u << 5,
  kViewReadOnly = 1u << 6,
};

struct ApertureView : DevObject {
  static constexpr int32_t kUnbound = -1;
  static constexpr int32_t kStaged = -2;  // the CPU sees a copy in system memory

  CDescriptorSlots* slots = nullptr;
  CAdapter* adapter = nullptr;
  uint32_t flags = 0;
  uint32_t viewMode = 1;  // non-zero: bound on demand; may be evicted or staged
  SurfaceLayout layout = {1, 0, 0x10000, 0, 0};
  uint32_t fixedOffset = 0;
  uint32_t explicitSize = 0;
  uint32_t unlocked = 1;
  uint32_t lockCount = 0;
  CVidMemBlock* region = nullptr;
  int32_t slot = kUnbound;
  uint32_t footprint = 0, pitch = 0, bytesPerPixel = 0;
  uint32_t onDemand = 0;
  VidMemContext* memory = nullptr;
  ApertureGroup* group = nullptr;
  uint32_t regionOffset = 0;
};

// Views that share one region, each at its own offset.
struct ApertureGroup : DevObject {
  uint32_t size = 0;
  uint32_t onDemand = 0;
  CVidMemBlock* region = nullptr;  // null while unbound
  uint32_t count = 0;
  struct { ApertureView* view; uint32_t offset; } views[kSlotCount] = {};
};

class CDescriptorSlots : public DevObject {
 public:
  CDescriptorSlots(BOOL* ok, uint32_t apertureEngineBase, uint8_t* apertureCpuBase, uint32_t apertureSize,
                   CAdapter* adapter);
  ~CDescriptorSlots();
  CDescriptorSlots(const CDescriptorSlots&) = delete;
  CDescriptorSlots& operator=(const CDescriptorSlots&) = delete;

  ApertureView* bound[kSlotCount] = {};  // in the order of their places in the aperture
  CRegionHeap* apertureHeap = nullptr;
  CVidMemHeap* stagingHeap = nullptr;
  ApertureView* defaultView = nullptr;   // its slot is lent to copies that find no other
  CAdapter* adapter;
  uint32_t apertureBaseBits;
  uint32_t enableCount = 0;
};

void ApertureViewInit(ApertureView* view);
BOOL ApertureBind(CDescriptorSlots* slots, ApertureView* view);
void ApertureUnbind(CDescriptorSlots* slots, ApertureView* view);
BOOL ApertureBindGroup(CDescriptorSlots* slots, ApertureGroup* group);
// A view that goes leaves its group, whose window is closed.
void ApertureLeaveGroup(CDescriptorSlots* slots, ApertureView* view);

// What a lock is for: a staged image is only read, or only written back, when that is needed.
enum ViewAccess : uint32_t { kViewAccessBoth = 0, kViewAccessWrite = 1, kViewAccessRead = 2 };

// The offset is -1 while the view is staged: the address isn't in the aperture then.
BOOL ApertureViewLock(ApertureView* view, uint32_t* apertureOffset, uint8_t** cpuAddress, uint32_t access);
void ApertureViewUnlock(ApertureView* view);

uint32_t DescriptorHeapSize(const CDescriptorSlots* slots);
uint8_t* DescriptorHeapCpuBase(const CDescriptorSlots* slots);

// Counted: the slots are valid from the first enable to the last disable.
void DescriptorSlotsEnable(CDescriptorSlots* slots);
void DescriptorSlotsDisable(CDescriptorSlots* slots);
void DescriptorSlotsRewrite(CDescriptorSlots* slots);
// Gives the hardware what the slot's view says now.
void DescriptorSlotWrite(CDescriptorSlots* slots, uint32_t slot);

// The slot whose window begins at an engine address of the aperture; -1 when there is none.
int32_t DescriptorSlotForAddress(const CDescriptorSlots* slots, uint32_t address);
BOOL ApertureSlotUnlocked(const CDescriptorSlots* slots, uint32_t address);
BOOL DescriptorSlotLock(CDescriptorSlots* slots, uint32_t address);
BOOL DescriptorSlotUnlock(CDescriptorSlots* slots, uint32_t address);

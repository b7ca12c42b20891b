// CPU windows onto tiled memory: twenty hardware slots, shared by every image that the CPU wants to see.
#pragma once

#include "driver/gpumem/heap.h"

struct ApertureGroup;

enum ApertureViewFlags : uint32_t {
  kViewFixedOffset = 1u << 1,
  kViewExplicitSize = 1u << 2,
  kViewHighEnd = 1u << 3,
  kViewLowestBlock = 1u << 4,
  kViewWriteOnly = 1u << 5,
  kViewReadOnly = 1u << 6,
};

struct ApertureView : DevObject {
  static constexpr int32_t kUnbound = -1;
  static constexpr int32_t kStaged = -2;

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

void ApertureViewInit(ApertureView* view);
BOOL ApertureBind(CDescriptorSlots* slots, ApertureView* view);
void ApertureUnbind(CDescriptorSlots* slots, ApertureView* view);
BOOL ApertureBindGroup(CDescriptorSlots* slots, ApertureGroup* group);

// Mode 1: the caller only writes; mode 2: it only reads.
BOOL ApertureViewLock(ApertureView* view, uint32_t* apertureOffset, uint8_t** cpuAddress, uint32_t mode);
void ApertureViewUnlock(ApertureView* view);

uint32_t DescriptorHeapSize(const CDescriptorSlots* slots);
uint8_t* DescriptorHeapCpuBase(const CDescriptorSlots* slots);
void DescriptorSlotsEnable(CDescriptorSlots* slots);
void DescriptorSlotsDisable(CDescriptorSlots* slots);

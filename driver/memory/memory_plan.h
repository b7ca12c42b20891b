// How the board's memory is divided: small reserves, and for each partition a range of local and of second memory. The
// heaps are built over these ranges. Computed by the board's first device.
#pragma once

#include <cstdint>

#include "driver/core/memory.h"

struct MemoryRange {
  uint32_t base;  // engine address
  uint32_t size;  // 0: there is none
};

struct CMemoryPlan : DevObject {
  static constexpr uint32_t kMaxPartitions = 4;

  MemoryRange localStartReserve;
  MemoryRange secondStartReserve;  // its base is that of second memory
  MemoryRange localTopReserve;     // "top": where most boards have it
  MemoryRange secondTopReserve;
  uint32_t partitions;  // 1, 2 or 4
  uint32_t totalMemory;
  uint32_t hasLocal[kMaxPartitions];
  MemoryRange local[kMaxPartitions];
  uint32_t hasSecond[kMaxPartitions];
  MemoryRange second[kMaxPartitions];

  // Where the command heap lies; no bytes on boards without one.
  const MemoryRange& CommandReserve() const { return secondStartReserve.size ? secondStartReserve : localStartReserve; }
};

void MemoryPlanCtor(CMemoryPlan* plan, const CPdev* pdev, uint32_t partitions);

// Boards whose two heads get equal halves of the memory.
BOOL IsBoardKindListed(const CPdev* pdev);

BOOL MemoryPlanModuleInit(CPdev* pdev);
void MemoryPlanModuleCleanup(CPdev* pdev);

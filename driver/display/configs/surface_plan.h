// The surfaces that a display configuration needs in video memory: the miniport's, and those that the driver adds.
#pragma once

#include "driver/memory/memory_plan.h"
#include "driver/memory/surface_layout.h"
#include "platform/miniport.h"

struct CDisplaySurfaceSlot {
  uint32_t chipWord = 0;
  SurfaceLayout layout = {};
  uint32_t policyColumn = 0;  // for whoever allocates the surface; means nothing in an empty slot
  SurfaceDescriptor descriptor = {};

  BOOL IsUsed() const { return descriptor.kind != kSurfaceNone; }
};

BOOL IsPrimarySlotKind(uint32_t kind);
void DisplaySurfaceSlotReset(CDisplaySurfaceSlot* slot);
// FALSE for a surface that isn't one; the slot is then unchanged.
BOOL DisplaySurfaceSlotAssign(CDisplaySurfaceSlot* slot, uint32_t chipWord, const SurfaceDescriptor& descriptor);
BOOL DisplaySurfaceSlotSetParam(CDisplaySurfaceSlot* slot, uint32_t address);

class CDisplaySurfacePlan {
 public:
  static constexpr uint32_t kPools = 8;

  uint32_t chipWord = 0;
  CDisplaySurfaceSlot slots[kPlanSurfaces];
  uint32_t freeBytes[kPools] = {};  // of each pool: 1-4 are the first pools of heads 0-3, 5-8 their second
  const CMemoryPlan* memory = nullptr;
  uint32_t parameter = 0;  // word 417 of the configuration block: scaler surfaces go to the second pools first
};

void DisplayPlanInit(CDisplaySurfacePlan* plan, uint32_t chipWord, const CMemoryPlan* memory, uint32_t parameter);
void DisplayPlanFill(CDisplaySurfacePlan* plan, const SurfacePlanReply& reply);
// FALSE when there is no slot, no memory, or a primary surface already. `extra`: twelve words for the miniport, or
// null.
BOOL DisplayPlanAddSlot(CDisplaySurfacePlan* plan, uint32_t width, uint32_t height, uint32_t depth,
                        const uint32_t* extra, uint32_t head, uint32_t kind);
void DisplayPlanSerialize(const CDisplaySurfacePlan* plan, SurfaceDescriptor (&to)[kPlanSurfaces]);

// Null when there is none.
CDisplaySurfaceSlot* DisplayPlanSlotByKind(CDisplaySurfacePlan* plan, uint32_t kind);
CDisplaySurfaceSlot* DisplayPlanPrimarySlot(CDisplaySurfacePlan* plan);
CDisplaySurfaceSlot* DisplayPlanSlotAt(CDisplaySurfacePlan* plan, uint32_t n);  // the n-th that is used

uint32_t DisplayPoolBase(const CDisplaySurfacePlan* plan, uint32_t id);

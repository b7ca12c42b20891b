/*
 * Plans which surfaces a configuration has in video memory and tallies what they leave free in
 * eight pools, two for each of four heads. DisplayPlanInit comes first, as it supplies the chip
 * word and memory plan that the rest reads. DisplayPlanFill then takes over the miniport's list,
 * pools and addresses included, and DisplayPlanAddSlot adds the driver's own surfaces, for which
 * it picks the pool itself. The tally only goes down: emptying a slot returns no bytes, and only
 * Init and Fill count afresh.
 */
#include "driver/display/configs/surface_plan.h"

#include "driver/memory/resource.h"
#include "platform/sizes.h"

namespace {

struct KindRow {
  uint8_t policyColumn;
  bool isWhole;  // the display reads whole units of 32 pixels
};
// Indexed by the surface kind, so a new kind needs its row at the same position.
constexpr KindRow kKinds[kSurfaceKinds] = {
    /* 0 */ {kColumnCommands, false},
    /* 1 */ {kColumnPrimary, true},
    /* 2 */ {kColumnShownCopy, true},
    /* 3 */ {kColumnShownCopy, true},
    /* 4 */ {kColumnShownCopy, true},
    /* 5 */ {kColumnShownCopy, true},
    /* 6 */ {kColumnSecondPrimary, false},
    /* 7 */ {kColumnScaler, false},
    /* 8 */ {kColumnScaler, false},
    /* 9 */ {kColumnScaler, false},
    /* 10 */ {kColumnShownCopy, true},
    /* 11 */ {kColumnScaler, false},
    /* 12 */ {kColumnShownCopy, true},
    /* 13 */ {kColumnShownCopy, true},
};

// Depths without a case share 0x20, so no depth is refused here.
uint32_t FormatOfDepth(uint32_t depth) {
  switch (depth) {
    case 8: return 0x10;
    case 32:
    case kDepthDeepColour: return 0x30;
    case kDepthVideo: return 0x2E;
    case kDepthWide: return 0x3B;
    default: return 0x20;
  }
}

// Pool 6, for example, gives head (6 - 1) % 4 = 1 and, being above 4, that head's second range.
// Null stands for an id out of range, a missing plan and a pool the head doesn't have.
const MemoryRange* PoolRange(const CMemoryPlan* memory, uint32_t id) {
  if (!memory || id < 1 || id > CDisplaySurfacePlan::kPools) return nullptr;
  const uint32_t head = (id - 1) % 4;
  if (id <= 4) return memory->hasLocal[head] ? &memory->local[head] : nullptr;
  return memory->hasSecond[head] ? &memory->second[head] : nullptr;
}

void ListPools(CDisplaySurfacePlan* plan) {
  for (uint32_t id = 1; id <= CDisplaySurfacePlan::kPools; ++id) {
    const MemoryRange* range = PoolRange(plan->memory, id);
    // A missing pool counts as full, so TakeFromPool needs no test of its own for it.
    plan->freeBytes[id - 1] = range ? range->size : 0;
  }
}

uint64_t SlotBytes(const CDisplaySurfaceSlot& slot) {
  uint64_t bytes = SurfaceLayoutSize(slot.layout, 1);
  // Surfaces other than primaries may have to be shifted to reach an aligned base, so the worst
  // shift is counted too: 10000 bytes with an alignment of 4096 take 14095.
  if (!IsPrimarySlotKind(slot.descriptor.kind)) bytes += SurfaceBaseAlignment(slot.layout, 1) - 1;
  return bytes;
}

BOOL TakeFromPool(CDisplaySurfacePlan* plan, uint32_t id, uint64_t bytes) {
  if (id < 1 || id > CDisplaySurfacePlan::kPools || plan->freeBytes[id - 1] < bytes) return FALSE;
  // The cast loses nothing, since the test above has shown that bytes fits into a 32-bit count.
  plan->freeBytes[id - 1] -= static_cast<uint32_t>(bytes);
  return TRUE;
}

// The pool that the slot's bytes were taken from; 0 when there is none.
uint32_t PlaceSlot(CDisplaySurfacePlan* plan, const CDisplaySurfaceSlot& slot) {
  const CMemoryPlan* memory = plan->memory;
  if (!memory) return 0;
  const uint32_t total = memory->totalMemory;
  // Other memory sizes get no surfaces from the driver at all.
  if (total != 32 * kMB && total != 64 * kMB && total != 128 * kMB && total != 256 * kMB) return 0;
  const uint32_t head = slot.descriptor.head;
  // With a single partition only head 0 has memory to give.
  if (memory->partitions < 2 && head) return 0;

  const bool isSpare = slot.policyColumn == kColumnSecondPrimary || slot.policyColumn == kColumnScaler;
  const uint64_t bytes = SlotBytes(slot);
  // For head 1 this tries pool 6 and then falls back to pool 2. Surfaces that aren't spare never
  // touch the second pools.
  if (isSpare && plan->parameter && TakeFromPool(plan, 5 + head, bytes)) return 5 + head;
  return TakeFromPool(plan, 1 + head, bytes) ? 1 + head : 0;
}

}  // namespace

// ---- Slots ----------------------------------------------------------------------------------------------------------

BOOL IsPrimarySlotKind(uint32_t kind) { return kind == kSurfacePrimary || kind == kSurfacePrimary2; }

void DisplaySurfaceSlotReset(CDisplaySurfaceSlot* slot) { *slot = {}; }

// Everything is built in locals and written in one go at the end, which is what leaves the slot
// alone on failure.
BOOL DisplaySurfaceSlotAssign(CDisplaySurfaceSlot* slot, uint32_t chipWord, const SurfaceDescriptor& descriptor) {
  if (descriptor.kind == kSurfaceNone || descriptor.kind >= kSurfaceKinds || !descriptor.width || !descriptor.height ||
      !descriptor.depth || descriptor.head >= CMemoryPlan::kMaxPartitions) {
    return FALSE;
  }
  const KindRow& row = kKinds[descriptor.kind];
  SurfaceLayout layout;
  SurfaceLayoutInit(&layout);
  layout.placement = descriptor.address;
  layout.chipWord = chipWord;
  // Only the layout is widened: with a unit of 32, a width of 1366 is laid out as 1376, while the
  // descriptor keeps 1366.
  LayoutSetWidthFormat(&layout, row.isWhole ? AlignUp(descriptor.width, SurfaceAlignUnit()) : descriptor.width,
                       Tiling::Target, FormatOfDepth(descriptor.depth), 0);
  LayoutSetHeightDepth(&layout, descriptor.height, 1);
  *slot = {chipWord, layout, row.policyColumn, descriptor};
  return TRUE;
}

BOOL DisplaySurfaceSlotSetParam(CDisplaySurfaceSlot* slot, uint32_t address) {
  // Assigning anew keeps the layout's placement and the descriptor's address equal. The other
  // descriptor fields, the pool among them, carry over; an empty slot is refused.
  SurfaceDescriptor descriptor = slot->descriptor;
  descriptor.address = address;
  return DisplaySurfaceSlotAssign(slot, slot->chipWord, descriptor);
}

// ---- The plan -------------------------------------------------------------------------------------------------------

void DisplayPlanInit(CDisplaySurfacePlan* plan, uint32_t chipWord, const CMemoryPlan* memory, uint32_t parameter) {
  for (CDisplaySurfaceSlot& slot : plan->slots) DisplaySurfaceSlotReset(&slot);
  plan->chipWord = chipWord;
  plan->memory = memory;
  plan->parameter = parameter;
  // Has to follow the assignment of plan->memory, from which it reads the pools.
  ListPools(plan);
}

void DisplayPlanFill(CDisplaySurfacePlan* plan, const SurfacePlanReply& reply) {
  ListPools(plan);
  for (uint32_t i = 0; i < kPlanSurfaces; ++i) {
    CDisplaySurfaceSlot* slot = &plan->slots[i];
    DisplaySurfaceSlotReset(slot);
    // A refused entry leaves its slot empty, so slot i still corresponds to entry i of the reply.
    if (!DisplaySurfaceSlotAssign(slot, plan->chipWord, reply.surfaces[i])) continue;
    TakeFromPool(plan, slot->descriptor.pool, SlotBytes(*slot));
  }
}

BOOL DisplayPlanAddSlot(CDisplaySurfacePlan* plan, uint32_t width, uint32_t height, uint32_t depth,
                        const uint32_t* extra, uint32_t head, uint32_t kind) {
  if (IsPrimarySlotKind(kind) && DisplayPlanPrimarySlot(plan)) return FALSE;
  SurfaceDescriptor descriptor = {width, height, depth, 0, head, kind, 0, {}};
  if (extra) MemCopyBytes(descriptor.passedBack, extra, sizeof descriptor.passedBack);

  for (CDisplaySurfaceSlot& slot : plan->slots) {
    if (slot.IsUsed()) continue;
    // Only the first empty slot is tried, because a descriptor refused here would be refused in
    // any other.
    if (!DisplaySurfaceSlotAssign(&slot, plan->chipWord, descriptor)) return FALSE;
    // Comes after the assignment, since the size is worked out from the slot's layout.
    const uint32_t pool = PlaceSlot(plan, slot);
    if (!pool) {
      DisplaySurfaceSlotReset(&slot);
      return FALSE;
    }
    // Set before the call below, which copies the descriptor and would otherwise store it without
    // its pool.
    slot.descriptor.pool = pool;
    return DisplaySurfaceSlotSetParam(&slot, DisplayPoolBase(plan, pool));
  }
  return FALSE;
}

void DisplayPlanSerialize(const CDisplaySurfacePlan* plan, SurfaceDescriptor (&to)[kPlanSurfaces]) {
  for (uint32_t i = 0; i < kPlanSurfaces; ++i) to[i] = plan->slots[i].descriptor;
}

CDisplaySurfaceSlot* DisplayPlanSlotByKind(CDisplaySurfacePlan* plan, uint32_t kind) {
  // The test for use keeps a search for kSurfaceNone from returning an empty slot.
  for (CDisplaySurfaceSlot& slot : plan->slots)
    if (slot.IsUsed() && slot.descriptor.kind == kind) return &slot;
  return nullptr;
}

CDisplaySurfaceSlot* DisplayPlanPrimarySlot(CDisplaySurfacePlan* plan) {
  for (CDisplaySurfaceSlot& slot : plan->slots)
    if (IsPrimarySlotKind(slot.descriptor.kind)) return &slot;
  return nullptr;
}

CDisplaySurfaceSlot* DisplayPlanSlotAt(CDisplaySurfacePlan* plan, uint32_t n) {
  // n goes down only at used slots. With slots 0, 2 and 3 in use, n = 1 drops to 0 at slot 0,
  // skips slot 1 and returns slot 2.
  for (CDisplaySurfaceSlot& slot : plan->slots)
    if (slot.IsUsed() && n-- == 0) return &slot;
  return nullptr;
}

uint32_t DisplayPoolBase(const CDisplaySurfacePlan* plan, uint32_t id) {
  const MemoryRange* range = PoolRange(plan->memory, id);
  return range ? range->base : 0;
}

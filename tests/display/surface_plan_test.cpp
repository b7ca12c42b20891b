/*
 * Checks how a display's surfaces are planned over the board's memory. DisplayPlanInit ties a plan
 * to a CMemoryPlan, and then surfaces come either from a reply, through DisplayPlanFill, or one at
 * a time through DisplayPlanAddSlot. Both take bytes from the pools in freeBytes, which the tests
 * watch along with the slots. In freeBytes, 0 and 1 are the local memory of the two partitions,
 * and 4 and 5 their second memory.
 */
#include "driver/display/configs/surface_plan.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

constexpr uint32_t kMB = 1u << 20;

// Two partitions of local memory, the second also with second memory.
constexpr CMemoryPlan kMemory = [] {
  CMemoryPlan memory = {};
  memory.partitions = 2;
  memory.totalMemory = 64 * kMB;
  memory.hasLocal[0] = memory.hasLocal[1] = memory.hasSecond[1] = 1;
  memory.local[0] = {0, 16 * kMB};
  memory.local[1] = {16 * kMB, 16 * kMB};
  memory.second[1] = {0x08000000, 1 * kMB};
  return memory;
}();

SurfacePlanReply ReplyOf(std::initializer_list<SurfaceDescriptor> surfaces) {
  // Places that the list doesn't fill stay zero, which the plan takes for no surface. The list
  // must not be longer than the reply's array, as the copy doesn't check.
  SurfacePlanReply reply = {};
  std::copy(surfaces.begin(), surfaces.end(), reply.surfaces);
  return reply;
}

}  // namespace

TEST(DisplaySurfacePlan, TakesOverWhatIsASurface) {
  CDisplaySurfacePlan plan;
  DisplayPlanInit(&plan, 1, &kMemory, 0);
  // Of the five, the first two are kept. The others have a head of 4, a kind of 14 and a height of
  // 0, and leave no slot.
  const SurfacePlanReply reply = ReplyOf({{801, 600, 32, 0x2000, 0, 2, 1, {1, 2, 3}},
                                          {801, 600, 0xC0000, 0, 0, 6, 0, {}},
                                          {800, 600, 32, 0, 4, 1, 1, {}},   // no such head
                                          {800, 600, 32, 0, 0, 14, 1, {}},  // no such kind
                                          {800, 0, 32, 0, 0, 1, 1, {}}});
  DisplayPlanFill(&plan, reply);

  // The first surface's 801 columns are rounded up to a multiple of 32, which is 832. The second
  // one keeps its 801.
  EXPECT_EQ(DisplayPlanSlotByKind(&plan, 2)->layout.Width(), 832u);
  EXPECT_EQ(DisplayPlanSlotByKind(&plan, 2)->layout.placement, 0x2000u);
  EXPECT_EQ(DisplayPlanSlotByKind(&plan, 2)->layout.Height(), 600u);
  EXPECT_EQ(DisplayPlanPrimarySlot(&plan)->layout.Width(), 801u);
  EXPECT_EQ(DisplayPlanPrimarySlot(&plan)->layout.Format(), 0x30u);
  EXPECT_EQ(DisplayPlanSlotAt(&plan, 1), DisplayPlanPrimarySlot(&plan));
  EXPECT_EQ(DisplayPlanSlotAt(&plan, 2), nullptr);
  EXPECT_LT(plan.freeBytes[0], 16 * kMB - 832 * 600 * 4);

  SurfaceDescriptor back[kPlanSurfaces], expected[kPlanSurfaces] = {};
  // Serializing gives back the descriptors as they came, so the width is 801 again and not the 832
  // of the layout. The places behind them must be zero, since the whole array is compared.
  expected[0] = reply.surfaces[0];
  expected[1] = reply.surfaces[1];
  DisplayPlanSerialize(&plan, back);
  EXPECT_EQ(std::memcmp(back, expected, sizeof back), 0);

  // A new answer takes the old one's place, also in the pools.
  const std::vector<uint32_t> free(std::begin(plan.freeBytes), std::end(plan.freeBytes));
  DisplayPlanFill(&plan, reply);
  EXPECT_TRUE(std::equal(free.begin(), free.end(), plan.freeBytes));
  DisplayPlanFill(&plan, {});
  EXPECT_EQ(DisplayPlanSlotAt(&plan, 0), nullptr);
  EXPECT_EQ(plan.freeBytes[0], 16 * kMB);
  EXPECT_EQ(plan.freeBytes[1], 16 * kMB);
  EXPECT_EQ(plan.freeBytes[4], 0u);
  EXPECT_EQ(plan.freeBytes[5], 1 * kMB);
}

TEST(DisplaySurfacePlan, AddsSurfacesWhereThereIsRoom) {
  CDisplaySurfacePlan plan;
  DisplayPlanInit(&plan, 1, &kMemory, 1);
  EXPECT_TRUE(DisplayPlanAddSlot(&plan, 256, 256, 32, nullptr, 1, kSurfaceScalerSource));
  EXPECT_EQ(DisplayPlanSlotAt(&plan, 0)->descriptor.address, 0x08000000u);  // second memory comes first
  // 1024 * 768 * 4 bytes are 3 MB, more than the 1 MB of second memory, so this one goes to the
  // partition's local memory, which starts at 16 MB.
  EXPECT_TRUE(DisplayPlanAddSlot(&plan, 1024, 768, 32, nullptr, 1, kSurfaceScalerWork));
  EXPECT_EQ(DisplayPlanSlotAt(&plan, 1)->descriptor.pool, 2u);
  EXPECT_EQ(DisplayPlanSlotAt(&plan, 1)->descriptor.address, 16 * kMB);
  EXPECT_TRUE(DisplayPlanAddSlot(&plan, 1024, 768, 32, nullptr, 0, kSurfacePrimary));

  const uint32_t free = plan.freeBytes[0];
  // A refused surface must leave the pools and slots as they were. 4000 * 4000 * 4 bytes are 64
  // million, more than a partition has, and there is no partition 2.
  EXPECT_FALSE(DisplayPlanAddSlot(&plan, 64, 64, 32, nullptr, 0, kSurfacePrimary2));  // has one already
  EXPECT_FALSE(DisplayPlanAddSlot(&plan, 4000, 4000, 32, nullptr, 0, kSurfaceScalerWork));
  EXPECT_FALSE(DisplayPlanAddSlot(&plan, 64, 64, 32, nullptr, 2, kSurfaceScalerWork));
  EXPECT_EQ(plan.freeBytes[0], free);
  EXPECT_EQ(DisplayPlanSlotAt(&plan, 3), nullptr);
  // Fills slots 3 to 12 with small tables. The next one is then refused for want of a slot, not of
  // memory.
  while (DisplayPlanSlotAt(&plan, 12) == nullptr) {
    ASSERT_TRUE(DisplayPlanAddSlot(&plan, 32, 32, 8, nullptr, 0, kSurfaceScalerTable));
  }
  EXPECT_FALSE(DisplayPlanAddSlot(&plan, 32, 32, 8, nullptr, 0, kSurfaceScalerTable));

  CMemoryPlan odd = kMemory;
  // The total is all that differs from kMemory, and with 48 MB not even 32 x 32 bytes find a
  // place.
  odd.totalMemory = 48 * kMB;
  DisplayPlanInit(&plan, 1, &odd, 0);
  EXPECT_FALSE(DisplayPlanAddSlot(&plan, 32, 32, 8, nullptr, 0, kSurfaceScalerTable));
}

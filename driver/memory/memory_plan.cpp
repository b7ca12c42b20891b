/*
 * Splits the board's local and second memory into partition ranges and sets small reserves aside.
 * MemoryPlanModuleInit settles the number of partitions, MemoryPlanCtor picks reserve sizes and
 * partition ends from memory sizes, chip and board code, and Divide turns those into engine
 * addresses. The plan hangs on the adapter, so init and cleanup use the same IsSolePdev test.
 */
#include "driver/memory/memory_plan.h"

#include "driver/core/chip_revision.h"
#include "driver/core/settings.h"
#include "platform/sizes.h"

namespace {

enum class ReservePlace { Start, EndOfFirst, End };

// Cuts [begin, ends[n - 1]) of one memory into partitions, and takes the reserve out of one of them. Offsets count from
// the memory's base.
void Divide(MemoryRange* partitions, MemoryRange* reserve, uint32_t base, uint32_t begin, const uint32_t* ends,
            uint32_t n, ReservePlace place) {
  if (place == ReservePlace::Start) {
    reserve->base = base + begin;
    begin += reserve->size;
  }
  // The next partition begins at ends[i] even if the reserve shortened this one. With ends of 96
  // and 128 MB, begin 0 and 640 KB at EndOfFirst, partition 0 stops 640 KB below 96 MB, the
  // reserve fills that gap, and partition 1 gets 32 MB.
  for (uint32_t i = 0; i < n; ++i) {
    uint32_t end = ends[i];
    if (place == ReservePlace::End ? i == n - 1 : place == ReservePlace::EndOfFirst && i == 0) {
      end -= reserve->size;
      reserve->base = base + end;
    }
    partitions[i] = {base + begin, end - begin};
    begin = ends[i];
  }
}

}  // namespace

void MemoryPlanCtor(CMemoryPlan* plan, const CPdev* pdev, uint32_t partitions) {
  const uint32_t local = pdev->shared->localMemorySize, second = pdev->shared->secondMemorySize;
  const bool isLater = IsLaterChip(pdev->chipWord);

  *plan = {};
  plan->localStartReserve.size = isLater && local ? 1 * kMB : 0;
  plan->secondStartReserve = {kSecondMemory, !isLater && second ? 2 * kMB : 0};
  plan->localTopReserve.size = second ? 640 * kKB : 1 * kMB;
  plan->secondTopReserve.size = second ? 512 * kKB : 0;
  plan->partitions = partitions;
  plan->totalMemory = local + second;
  for (uint32_t i = 0; i < partitions; ++i) {
    plan->hasLocal[i] = 1;
    plan->hasSecond[i] = second != 0;
  }

  // Where each partition ends, as an offset in its memory.
  uint32_t ends[CMemoryPlan::kMaxPartitions] = {local};
  uint32_t secondEnds[CMemoryPlan::kMaxPartitions] = {second};
  ReservePlace localPlace = ReservePlace::End, secondPlace = ReservePlace::End;

  if (partitions > 1) {
    const bool equal = local == second && (local == 128 * kMB || local == 64 * kMB || local == 32 * kMB);
    // Other sizes get no split: the partition ranges stay empty and the top reserves go, but the
    // start reserves and the partition count remain.
    if (!equal && !(local == 64 * kMB && second == 0)) {
      plan->localTopReserve = {};
      plan->secondTopReserve = {};
      return;
    }
    for (uint32_t i = 0; i < partitions; ++i) ends[i] = local / partitions * (i + 1);
    if (local == 32 * kMB && !isLater) {
      localPlace = ReservePlace::Start;
      if (partitions == 2) ends[0] = 20 * kMB;
    } else if (partitions == 2 && second && local > 32 * kMB) {
      if (local == 128 * kMB && IsBoardKindListed(pdev)) {
        localPlace = ReservePlace::Start;
      } else {
        localPlace = secondPlace = ReservePlace::EndOfFirst;
        if (!SettingValue(pdev, Setting::EqualPartitions)) ends[0] = local / 4 * 3;
      }
    }
    // The local ends fit second memory too: here both are equally large, or there is no second
    // memory and its Divide is skipped.
    for (uint32_t i = 0; i < partitions; ++i) secondEnds[i] = ends[i];
  }

  // Sizes are unsigned, so a memory no larger than its reserves would wrap in Divide. One
  // partition of 64 MB on a later chip without second memory covers 1 to 63 MB, with the top
  // reserve behind it.
  if (local > plan->localStartReserve.size + plan->localTopReserve.size) {
    Divide(plan->local, &plan->localTopReserve, 0, plan->localStartReserve.size, ends, partitions, localPlace);
  } else {
    plan->localTopReserve = {};
  }
  if (second > plan->secondStartReserve.size + plan->secondTopReserve.size) {
    Divide(plan->second, &plan->secondTopReserve, kSecondMemory, plan->secondStartReserve.size, secondEnds, partitions,
           secondPlace);
  } else {
    plan->secondTopReserve = {};
  }
}

BOOL IsBoardKindListed(const CPdev* pdev) {
  static constexpr uint16_t kCodes[] = {2, 3, 7, 14, 15, 16, 19, 20, 23, 27};
  for (uint16_t code : kCodes)
    if (static_cast<uint16_t>(pdev->shared->boardCode) == code) return TRUE;
  return FALSE;
}

BOOL MemoryPlanModuleInit(CPdev* pdev) {
  if (!IsSolePdev(pdev)) return TRUE;
  auto* plan = new CMemoryPlan;
  if (!plan) return FALSE;
  uint32_t partitions = SettingValue(pdev, Setting::IsPartitioned) ? SettingValue(pdev, Setting::Partitions) : 1;
  // There are plans for 1, 2 and 4 parts only.
  if (partitions != 2 && partitions != 4) partitions = 1;
  MemoryPlanCtor(plan, pdev, partitions);
  pdev->adapter->memoryPlan = plan;
  return TRUE;
}

void MemoryPlanModuleCleanup(CPdev* pdev) {
  if (!IsSolePdev(pdev)) return;
  delete pdev->adapter->memoryPlan;
  pdev->adapter->memoryPlan = nullptr;
}

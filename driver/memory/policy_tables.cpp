/*
 * Fills each head's table of policies, with a cell for each memory kind and column, from which
 * PolicyAllocate picks. PolicyTableFill sets all kinds and needs the head's managers in place,
 * since the reserves depend on them. PolicyTableAdapt redoes only the local cells for a display
 * mode: FillLocal restores them, then changes are laid over them by chip, size of the mode and a
 * trial allocation of a depth image. Cells are plain pointers into the layout's policy set and the
 * last write wins, so the order of the Point and Apply calls decides the outcome.
 */
#include "driver/memory/policy_tables.h"

#include "driver/core/settings.h"
#include "driver/memory/dd_heap.h"
#include "driver/memory/vidmem_layout.h"
#include "platform/board.h"
#include "platform/sizes.h"

namespace {

// ---- The policies by the names that the tables use ------------------------------------------------------------------

constexpr PolicyName R = {};
constexpr PolicyName L0 = {PolicyName::List, kMainHeap}, L1 = {PolicyName::List, kSecondHeap};
constexpr PolicyName L2 = {PolicyName::List, kMainTopHeap}, L3 = {PolicyName::List, kSecondTopHeap};
constexpr PolicyName S0 = {PolicyName::Preferred, kMainHeap}, S1 = {PolicyName::Preferred, kSecondHeap};
constexpr PolicyName S2 = {PolicyName::Preferred, kMainTopHeap}, S3 = {PolicyName::Preferred, kSecondTopHeap};
constexpr PolicyName Alt = {PolicyName::Alternating}, RR = {PolicyName::RoundRobin};

// Main memory first, unless Second() says otherwise.
constexpr PolicyName U1Wide = {PolicyName::Bank, kTargetsWide}, U1Local = {PolicyName::Bank, kTargetsLocal};
// The digit is the usage bit of the sequence in kTrySequences: 1 for targets, 2 for depths, 4 for
// thirds.
constexpr PolicyName U1Other = {PolicyName::Bank, kTargetsOther}, U1Spill = {PolicyName::Bank, kTargetsSpill};
constexpr PolicyName U2Wide = {PolicyName::Bank, kDepthsWide}, U2Strict = {PolicyName::Bank, kDepthsStrict};
constexpr PolicyName U2Pair = {PolicyName::Bank, kDepthsPair}, U2Spill = {PolicyName::Bank, kDepthsSpill};
constexpr PolicyName U4Top = {PolicyName::Bank, kThirdsTop}, U4Second = {PolicyName::Bank, kThirdsSecond};
constexpr PolicyName U4Spill = {PolicyName::Bank, kThirdsSpill}, Pair = {PolicyName::Bank, kAnyPair};

// Takes its argument by value, so the named constant stays as it is. In TryBanks the 1 exchanges
// M1 and M2 in each try of the sequence.
constexpr PolicyName Second(PolicyName bankPolicy) {
  bankPolicy.memory = 1;
  return bankPolicy;
}

// ---- Tables ---------------------------------------------------------------------------------------------------------

enum LocalTable : uint32_t { PolicyTableBase, PolicyTableSecondMemory, PolicyTableHeads, PolicyTableRev4 };

// MemoryKind::Local.
constexpr PolicyName kLocal[kPolicyColumns][4] = {
    //                     Base      SecondMemory  Heads    Rev4
    /* commands */        {R,        L1,           L1,      L0},
    /* primary */         {U1Local,  U1Local,      U1Local, U1Wide},
    /* second primary */  {U1Local,  U1Wide,       U1Wide,  U1Wide},
    /* shown copy */      {L0,       L0,           L0,      S1},
    /* scaler */          {L0,       S1,           S1,      S1},
    /* depth */           {U2Strict, U2Wide,       U2Wide,  U2Wide},
    /* target */          {U1Local,  U1Wide,       U1Wide,  U1Wide},
    /* flip */            {U1Local,  U1Wide,       U1Wide,  U1Wide},
    /* third image */     {R,        U4Top,        U4Top,   U4Top},
    /* texture */         {L0,       RR,           RR,      RR},
    /* tiled texture */   {L0,       RR,           RR,      RR},
    /* dynamic texture */ {R,        S1,           S1,      S1},
    /* 12 */              {L0,       Alt,          Alt,     Alt},
    /* plain */           {L0,       Alt,          Alt,     Alt},
    /* live overlay */    {Pair,     Pair,         Pair,    Second(Pair)},
    /* overlay */         {L0,       S1,           S1,      S0},
    /* 16 */              {L0,       L0,           L0,      S1},
    /* video port */      {L0,       S1,           S1,      L1},
    /* 18 */              {L0,       S1,           S1,      S1},
    /* 19 */              {L0,       S1,           S1,      S1},
    /* 20 */              {L0,       S1,           S1,      S1},
    /* 21 */              {L0,       L0,           L0,      S0},
    /* main memory */     {L0,       L0,           L0,      L0},
    /* main first */      {L0,       S0,           S0,      S0},
    /* second memory */   {R,        L1,           L1,      L1},
    /* second first */    {L0,       S1,           S1,      S1},
};

// MemoryKind::LocalWindowed has the top reserves alone.
constexpr uint32_t kFirstReserveColumn = 18;
// A row is the column less 18, so column 23, main first, is row 5: with one reserve it takes L2,
// with two S2, which tries the main reserve before the second.
constexpr PolicyName kReserves[kPolicyColumns - kFirstReserveColumn][2] = {
    //                     one reserve, two
    /* 18 */              {L2,          S3},
    /* 19 */              {L2,          S3},
    /* 20 */              {L2,          S3},
    /* 21 */              {L2,          L2},
    /* main memory */     {L2,          L2},
    /* main first */      {L2,          S2},
    /* second memory */   {R,           L3},
    /* second first */    {L2,          S3},
};

// The other kinds, the same in every column.
constexpr PolicyName Kind(MemoryKind kind) { return {PolicyName::Kind, static_cast<uint8_t>(kind)}; }
// With virtual memory on, NonLocal and DdNonLocal move to the engine's virtual heap as well. With
// it off, requests for EngineVirtual itself are refused.
struct KindRow { MemoryKind kind; PolicyName plain, withVirtualMemory; };
constexpr KindRow kKinds[] = {
    {MemoryKind::NonLocal, Kind(MemoryKind::NonLocal), Kind(MemoryKind::EngineVirtual)},
    {MemoryKind::Bus, Kind(MemoryKind::Bus), Kind(MemoryKind::Bus)},
    {MemoryKind::DriverUser, Kind(MemoryKind::DriverUser), Kind(MemoryKind::DriverUser)},
    {MemoryKind::ClientUser, Kind(MemoryKind::ClientUser), Kind(MemoryKind::ClientUser)},
    {MemoryKind::Commands, Kind(MemoryKind::Commands), Kind(MemoryKind::Commands)},
    {MemoryKind::DdNonLocal, Kind(MemoryKind::DdNonLocal), Kind(MemoryKind::EngineVirtual)},
    {MemoryKind::EngineVirtual, R, Kind(MemoryKind::EngineVirtual)},
};

// One cell to overwrite; columns that a list of changes doesn't name keep their policy.
struct Change { uint8_t column; PolicyName policy; };

// Bit 0 of DebugPatches: second memory by lists, where the table has it.
constexpr Change kDebugChanges[] = {
    {kColumnDepth, U1Other}, {kColumnTarget, U1Local}, {kColumnFlip, U1Local}, {kColumnThirdImage, L1},
    {kColumnTexture, L1}, {kColumnTiledTexture, L1}, {kColumnPlain, L0}, {kColumnOverlay, L0},
    {kFirstReserveColumn, L0}};

// ---- Modes

// Large modes leave no room to keep usages apart, so they spill over. Doubled: the drawn desktop has half the size of
// the displayed one.
constexpr Change kLargeDoubledRev3[] = {
    {kColumnPrimary, U1Local}, {kColumnSecondPrimary, S1}, {kColumnTarget, U1Spill}, {kColumnDepth, U2Spill},
    {kColumnThirdImage, U4Spill}};
// Differs from the Rev3 list in the primary alone, which here goes by lists, main memory first,
// instead of by banks.
constexpr Change kLargeDoubledRev4[] = {
    {kColumnPrimary, S0}, {kColumnSecondPrimary, S1}, {kColumnTarget, U1Spill}, {kColumnDepth, U2Spill},
    {kColumnThirdImage, U4Spill}};
// The primary stays in main memory. The others begin with second memory and fall back to main:
// Second(U1Spill) tries both banks there before both banks here.
constexpr Change kLargeRev3[] = {
    {kColumnPrimary, L0}, {kColumnSecondPrimary, Second(U1Spill)}, {kColumnTarget, Second(U1Spill)},
    {kColumnDepth, Second(U2Spill)}, {kColumnThirdImage, Second(U4Spill)}};
// The same as kLargeRev3 but for the primary, which goes by banks and so counts as usage 1 when
// regions are chosen.
constexpr Change kLargeRev4[] = {
    {kColumnPrimary, U1Wide}, {kColumnSecondPrimary, Second(U1Spill)}, {kColumnTarget, Second(U1Spill)},
    {kColumnDepth, Second(U2Spill)}, {kColumnThirdImage, Second(U4Spill)}};

constexpr Change kSmallRev3[] = {{kColumnDepth, U2Wide}, {kColumnTarget, U1Wide}, {kColumnThirdImage, U4Top}};
constexpr Change kSmallRev4[] = {
    {kColumnPrimary, U1Wide}, {kColumnDepth, U2Wide}, {kColumnTarget, U1Wide}, {kColumnThirdImage, U4Top}};
// Depths and targets begin with second memory, away from the primary, which asks main memory
// first.
constexpr Change kSmallIntensityRev4[] = {
    {kColumnPrimary, S0}, {kColumnDepth, Second(U2Wide)}, {kColumnTarget, Second(U1Wide)}, {kColumnThirdImage, U4Top}};

// A depth image of the mode's size fits next to the others in both memories.
constexpr Change kDepthFits[] = {{kColumnDepth, U2Pair}, {kColumnTarget, U1Other}, {kColumnThirdImage, U4Second}};
// Splits the two by memory: U1Local has no try in M2, so Second(U1Local) holds targets in second
// memory, while depths go to main.
constexpr Change kIntensityRev3[] = {{kColumnTarget, Second(U1Local)}, {kColumnDepth, L0}};

// ---- Filling --------------------------------------------------------------------------------------------------------

void Point(CVidMemLayout* layout, uint32_t head, uint32_t column, PolicyName policy, uint32_t bankGroup) {
  // Later chips have these in second memory only.
  if (layout->adapter->shared->secondMemorySize == 0) {
    if (column == kColumnLiveOverlay) policy = Pair;
    if (column == kColumnVideoPort) policy = L0;
  }
  // Bank policies exist once for each group, so the same name can give two heads different
  // objects. In the other families all heads share one.
  layout->heads[head].policies[static_cast<uint32_t>(MemoryKind::Local)][column] =
      layout->policies.Find(policy, bankGroup);
}

template <size_t n>
void Apply(CVidMemLayout* layout, uint32_t head, const Change (&changes)[n], uint32_t bankGroup) {
  // Going through Point means that its replacements for boards without second memory hold for
  // these lists too.
  for (const Change& change : changes) Point(layout, head, change.column, change.policy, bankGroup);
}

// Even heads begin with one bank and odd heads with the other, so that neighbours don't fill the
// same one first.
uint32_t PolicyGroup(uint32_t head) { return head & 1; }

uint32_t VideoMemorySize(const CAdapter* adapter) {
  return adapter->shared->localMemorySize + adapter->shared->secondMemorySize;
}

void FillLocal(CVidMemLayout* layout, uint32_t head) {
  const CAdapter* adapter = layout->adapter;
  const CDeviceFeatureSet* settings = adapter->settings;
  const uint32_t group = PolicyGroup(head);
  // The chip is tested before the memory, so a later chip without second memory still gets
  // PolicyTableRev4, and Point replaces its cells for the live overlay and the video port.
  const LocalTable table = IsLaterChip(adapter->chipWord)           ? PolicyTableRev4
                           : adapter->shared->secondMemorySize == 0 ? PolicyTableBase
                           : layout->headCount > 1                  ? PolicyTableHeads
                                                                    : PolicyTableSecondMemory;
  for (uint32_t column = 0; column < kPolicyColumns; ++column)
    Point(layout, head, column, kLocal[column][table], group);

  // The sequence is the one from the table, but it now begins with second memory.
  if (table == PolicyTableSecondMemory && SettingValue(settings, Setting::ModeSubstituted) == 1)
    Point(layout, head, kColumnSecondPrimary, Second(U1Wide), group);
  // Heads after the first are refused third images when both memories together have less than 256
  // MB.
  if (table == PolicyTableHeads && head != 0 && VideoMemorySize(adapter) < 256 * kMB)
    Point(layout, head, kColumnThirdImage, R, group);

  // With several heads only head 0 takes the debug changes; later chips and boards without second
  // memory ignore the setting here.
  const bool hasDebugTable = table == PolicyTableSecondMemory || (table == PolicyTableHeads && head == 0);
  if (hasDebugTable && (SettingValue(settings, Setting::DebugPatches) & 1)) {
    Apply(layout, head, kDebugChanges, group);
    if (layout->headCount < 4) Point(layout, head, 12, L1, group);
    if (table == PolicyTableSecondMemory) Point(layout, head, kColumnLiveOverlay, L0, group);
  }
}

void PolicyTableKinds(CVidMemLayout* layout, uint32_t head) {
  const bool hasVirtualMemory = IsVirtualMemoryOn(layout->adapter->settings, layout->adapter);
  for (const KindRow& row : kKinds) {
    CAllocPolicy* policy = layout->policies.Find(hasVirtualMemory ? row.withVirtualMemory : row.plain, 0);
    // All columns of a kind share one policy. The bank group 0 above has no effect, since Find
    // looks at it for bank policies alone.
    for (CAllocPolicy*& cell : layout->heads[head].policies[static_cast<uint32_t>(row.kind)]) cell = policy;
  }
}

void PolicyTableReserves(CVidMemLayout* layout, uint32_t head) {
  HeadMemRecord& record = layout->heads[head];
  // Read from the managers, so these have to be set before. The result serves as the column of
  // kReserves: 0 for one reserve, 1 for two.
  const bool hasTwo = record.managers[kSecondTopHeap] != nullptr;
  for (uint32_t column = 0; column < kPolicyColumns; ++column) {
    PolicyName policy = column < kFirstReserveColumn ? R : kReserves[column - kFirstReserveColumn][hasTwo];
    record.policies[static_cast<uint32_t>(MemoryKind::LocalWindowed)][column] = layout->policies.Find(policy, 0);
  }
}

// ---- Modes ----------------------------------------------------------------------------------------------------------

// Looks for room for a depth image of the mode's size, the way that usage would be served.
bool DepthFits(CVidMemLayout* layout, const CPdev* pdev) {
  constexpr uint32_t kDepthFormat = 0x36;
  VidMemRequest request;
  request.kind = MemoryKind::Local;
  request.column = kColumnDepth;
  request.head = pdev->headIndex;
  request.layout.chipWord = pdev->chipWord;
  request.layout.SetSpace(AddressSpace::Local);
  LayoutSetWidthFormat(&request.layout, pdev->width, Tiling::Texture, kDepthFormat, 0);
  LayoutSetHeightDepth(&request.layout, pdev->height, 1);
  request.size = SurfaceLayoutSize(request.layout, 1);
  request.alignment = SurfaceBaseAlignment(request.layout, 1);

  CVidMemManager* manager;
  // Asks U2Pair itself and not the head's present cell, since kDepthFits puts this policy there on
  // success. Its tries are strict, so only a region that can hold the whole image counts.
  CAllocPolicy* policy = layout->policies.Find(U2Pair, PolicyGroup(pdev->headIndex));
  CVidMemBlock* block = policy->TryAllocate(request, &layout->heads[pdev->headIndex], &manager);
  if (!block) return false;
  // This is only a trial: the room isn't kept, and another allocation may take it before the real
  // depth image comes.
  block->Release();
  return true;
}

enum class Probe { Fits, DoesNotFit, NotTried };

// NotTried is kept apart from DoesNotFit because Rev3 lays kIntensityRev3 over the table only
// after a probe that ran and failed.
Probe ProbeDepth(CVidMemLayout* layout, const CPdev* pdev) {
  constexpr uint32_t kNoProbe = 1;  // of MmFlags
  if (layout->adapter->depthProbeOff[pdev->headIndex] || (SettingValue(pdev, Setting::MmFlags) & kNoProbe))
    return Probe::NotTried;
  return DepthFits(layout, pdev) ? Probe::Fits : Probe::DoesNotFit;
}

// The product is taken in 64 bits. A mode of 2048 x 1536 at 4 bytes needs 12 MB: above the limit
// of 8 MB that Rev4 passes, below the 16 MB of Rev3. Size alone isn't enough; an active transform
// or an OutputMask of 1 has to go with it.
bool IsLarge(const CPdev* pdev, uint32_t bytesPerPixel, uint32_t limit) {
  return uint64_t{bytesPerPixel} * pdev->width * pdev->height > limit &&
         (pdev->transform.active || SettingValue(pdev, Setting::OutputMask) == 1);
}

void VidMemRelayoutRev3(CVidMemLayout* layout, const CPdev* pdev) {
  const uint32_t head = pdev->headIndex, group = PolicyGroup(head);
  // Without second memory there is nothing to move to, so the cells from FillLocal stand.
  if (layout->adapter->shared->secondMemorySize == 0) return;

  // Large modes return early, so the probe and the changes for transforms below don't touch them.
  // They use bank group 0 on each head.
  if (IsLarge(pdev, pdev->bytesPerPixel, 16 * kMB)) {
    if (pdev->transform.active && (pdev->transform.flags & kTransformDoubled))
      Apply(layout, head, kLargeDoubledRev3, 0);
    else Apply(layout, head, kLargeRev3, 0);
    return;
  }
  // Heads after the first keep what FillLocal gave them, unless both memories add up to exactly
  // 256 MB.
  if (head != 0 && VideoMemorySize(layout->adapter) != 256 * kMB) return;

  Apply(layout, head, kSmallRev3, group);
  Probe probe = ProbeDepth(layout, pdev);
  // kDepthFits names the same three columns as kSmallRev3 and so replaces all of it.
  if (probe == Probe::Fits) Apply(layout, head, kDepthFits, group);
  else if (probe == Probe::DoesNotFit && SettingValue(pdev, Setting::ForceWindowIntensityInCD))
    Apply(layout, head, kIntensityRev3, group);
  // None of the lists for small modes names these columns, so this undoes no choice made above.
  if (pdev->transform.active) {
    Point(layout, head, kColumnSecondPrimary, Second(U1Wide), group);
    if (pdev->transform.flags & kTransformDeep) Point(layout, head, kColumnShownCopy, U1Local, group);
  }
}

void VidMemRelayoutRev4(CVidMemLayout* layout, const CPdev* pdev) {
  const uint32_t head = pdev->headIndex, group = PolicyGroup(head);
  const bool transforms = pdev->transform.active != 0;

  // Counts 4 bytes for each pixel whatever the mode's own format. Unlike Rev3, neither the head
  // nor the size of second memory is tested first.
  if (IsLarge(pdev, 4, 8 * kMB)) {
    if (transforms && (pdev->transform.flags & kTransformDoubled)) Apply(layout, head, kLargeDoubledRev4, 0);
    else Apply(layout, head, kLargeRev4, 0);
  } else {
    if (SettingValue(pdev, Setting::ForceIntensityInCDLumbra)) Apply(layout, head, kSmallIntensityRev4, group);
    else Apply(layout, head, kSmallRev4, group);
    // This overrides the depth, target and third image, so once the probe fits, only the primary
    // still tells the two lists above apart.
    if (ProbeDepth(layout, pdev) == Probe::Fits) Apply(layout, head, kDepthFits, group);
    Point(layout, head, kColumnSecondPrimary, transforms ? Second(U1Wide) : U1Wide, group);
    // Without second memory, Point turns the L1 into L0.
    Point(layout, head, kColumnVideoPort, transforms ? L0 : L1, group);
    if (transforms && (pdev->transform.flags & kTransformDeep)) Point(layout, head, kColumnShownCopy, U1Wide, group);
  }

  const bool hasCounted = pdev->ddMemory && pdev->ddMemory->countedSurfaces;
  // Holds for large and small modes alike, and comes last to win over both. The flipped group
  // makes the live overlay begin with bank 1 on even heads and bank 0 on odd ones, in main memory.
  if (hasCounted && !transforms && (layout->adapter->shared->boardFeatures & kFeatureSecondOverlayLayout)) {
    Point(layout, head, kColumnLiveOverlay, Pair, group ^ 1);
    Point(layout, head, kColumnOverlay, S1, group);
    Point(layout, head, 16, S0, group);
  }
}

}  // namespace

void PolicyTableFill(CVidMemLayout* layout, uint32_t head) {
  FillLocal(layout, head);
  PolicyTableReserves(layout, head);
  PolicyTableKinds(layout, head);
}

void PolicyTableAdapt(CVidMemLayout* layout, const CPdev* pdev) {
  // With the debug bit set, the cells from PolicyTableFill stay as they are through each change of
  // mode.
  if (SettingValue(pdev, Setting::DebugPatches) & 1) return;
  // A class that the last mode has moved goes back to its place when this one doesn't want it elsewhere.
  FillLocal(layout, pdev->headIndex);
  // Both write local cells alone; the reserves and the other kinds keep their policies from
  // PolicyTableFill.
  if (IsLaterChip(pdev->chipWord)) VidMemRelayoutRev4(layout, pdev);
  else VidMemRelayoutRev3(layout, pdev);
}

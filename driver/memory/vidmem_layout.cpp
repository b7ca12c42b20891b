/*
 * Divides the board's memory into heaps, puts a manager on each and gives every head a record of
 * those it may use. The first device creates the context, then the slots, then the layout that
 * opens windows through them; the last device takes them down in reverse. Heads share the command
 * and top reserves but have their own image heaps. The DirectDraw heap comes and goes separately
 * while the layout lives. Sizes and free space are answered from the same head records.
 */
#include "driver/memory/vidmem_layout.h"

#include "driver/chip/registers.h"
#include "driver/core/chip_revision.h"
#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/memory/dd_heap.h"
#include "driver/memory/page_heaps.h"
#include "driver/memory/policy_tables.h"
#include "platform/board.h"
#include "platform/sizes.h"

namespace {

constexpr uint32_t kGranularity = 32;
// The heaps that count as a head's local memory in the statistics and in VidMemEvictAllForHead;
// the reserves are left out.
constexpr HeapList kImageHeaps[] = {kMainHeap, kSecondHeap};

// Sizes that aren't known read as 0 to those who ask.
uint32_t KnownBytes(uint32_t bytes) { return bytes == kHeapUnlimited ? 0 : bytes; }

// The two memories have 128 MB of addresses each.
bool IsOnBoard(const CAdapter* adapter, const MemoryRange& range) {
  // The size is compared with what is left behind the start, so a huge size can't wrap. With 64 MB
  // of second memory, a range of 32 MB that begins 48 MB into it fails, as only 16 MB are left.
  const bool isSecond = range.base >= kSecondMemory;
  const uint32_t bytes = isSecond ? adapter->shared->secondMemorySize : adapter->shared->localMemorySize;
  const uint32_t begin = isSecond ? range.base - kSecondMemory : range.base;
  return bytes <= kSecondMemory && begin <= bytes && range.size <= bytes - begin;
}

// The CPU's view of plain bytes, which stays bound.
void DescribeBytes(ApertureView* view, uint32_t engineAddress, uint32_t bytes, uint32_t chipWord) {
  // Mode 0 keeps the view from being staged or evicted. The address becomes the placement word,
  // whose two low bits name the address space, so it must be a multiple of 4 to mean local memory.
  ApertureViewInit(view);
  view->viewMode = 0;
  LayoutSetWidthFormat(&view->layout, 1, Tiling::Buffer, 0, 0);
  LayoutSetHeightDepth(&view->layout, 1, 1);
  view->layout.placement = engineAddress;
  view->layout.linearBytes = bytes;
  view->layout.chipWord = chipWord;
}

// The resources stay with their owners, without memory.
void ReleaseResidents(CVidMemManager* manager) {
  while (manager->evictable.next != &manager->evictable) VidMemFreeResource(manager->evictable.next);
  while (manager->pinned.next != &manager->pinned) VidMemFreeResource(manager->pinned.next);
}

}  // namespace

// ---- Building -------------------------------------------------------------------------------------------------------

CVidMemLayout::CVidMemLayout(BOOL* ok, CDescriptorSlots* slots, CAdapter* adapter) : adapter(adapter), slots(slots) {
  // Comes before Build, so that the list is valid even if building fails.
  ResourceListInit(&seenMemory);
  *ok = Build();
  if (!*ok) return;
  // The tables of all heads are filled before VidMemRelayout adapts those of heads that have a
  // device.
  for (uint32_t head = 0; head < headCount; ++head) PolicyTableFill(this, head);
  VidMemRelayout(this);
  VidMemFrameBufferWindow();
}

// Managers go before the windows and heaps they work on, and the page table goes last because the
// virtual heap was built on it. The DirectDraw managers aren't in managers_, so they are deleted
// by head. This also clears up after a Build that stopped halfway.
CVidMemLayout::~CVidMemLayout() {
  // What is still resident goes first: it may have windows of its own.
  for (HeadMemRecord& head : heads) delete head.managers[kDdHeap];
  for (CVidMemManager* manager : managers_) delete manager;
  if (frameBufferWindow) {
    ApertureUnbind(slots, frameBufferWindow);
    delete frameBufferWindow;
  }
  if (commandView.region) ApertureUnbind(slots, &commandView);
  for (CVidMemHeap* heap : heaps_) delete heap;
  delete pageTable_;
}

// Takes the heap over and puts a manager on it; null when any of it couldn't be made.
template <class Manager>
Manager* CVidMemLayout::VidMemOwnHeap(CVidMemHeap* heap) {
  // A null heap is accepted, so callers can pass the result of new directly.
  if (!heap) return nullptr;
  if (!heaps_.Append(heap)) {
    delete heap;
    return nullptr;
  }
  // The heap is already on the list here, so one that isn't ready yields null but is still deleted
  // with the layout.
  auto* manager = heap->ready ? new Manager(heap) : nullptr;
  if (manager && !managers_.Append(manager)) {
    delete manager;
    return nullptr;
  }
  return manager;
}

// Both are FALSE on failure, also when the board hasn't the memory. A range without bytes gets no heap.
BOOL CVidMemLayout::AddLocalHeap(const MemoryRange& range, CVidMemManager** manager) {
  // The manager stays null, and users of the head records test for that.
  if (range.size == 0) return TRUE;
  if (!IsOnBoard(adapter, range)) return FALSE;
  auto* banked = VidMemOwnHeap<CBankedHeapManager>(
      new CRegionHeap(kHeapHasEngineRange, range.base, nullptr, range.size, kGranularity, adapter));
  *manager = banked;
  return banked && VidMemSplitBanks(banked);
}

// The command memory stays visible to the CPU through a window at the very end of the aperture.
// With an aperture of 128 MB and a reserve of 1 MB the window lies at 127 MB.
BOOL CVidMemLayout::AddCommandHeap(const MemoryRange& range, CVidMemManager** manager) {
  if (range.size == 0) return TRUE;
  const uint32_t apertureSize = DescriptorHeapSize(slots);
  if (range.size > apertureSize || !IsOnBoard(adapter, range)) return FALSE;

  DescribeBytes(&commandView, range.base, range.size, adapter->chipWord);
  commandView.flags = kViewFixedOffset;
  commandView.fixedOffset = apertureSize - range.size;
  // The window comes before the heap, which needs the CPU address that the bound region gives.
  if (!ApertureBind(slots, &commandView)) return FALSE;
  uint8_t* cpuBase = DescriptorHeapCpuBase(slots) + commandView.region->start + commandView.regionOffset;
  commandHeap =
      new CRegionHeap(kHeapHasEngineRange | kHeapIsMapped, range.base, cpuBase, range.size, kGranularity, adapter);
  return (*manager = VidMemOwnHeap<CVidMemManager>(commandHeap)) != nullptr;
}

BOOL CVidMemLayout::VidMemNonLocalHeaps(uint32_t head) {
  CVidMemManager** managers = heads[head].managers;
  // Without a page table each head gets a system page heap. With one there is a single virtual
  // heap, entered for head 0 only.
  if (!pageTable_) {
    managers[kSysPageHeap] = VidMemOwnHeap<CVidMemManager>(new CSysPageHeap(adapter, PageSource::System));
    if (!managers[kSysPageHeap]) return FALSE;
  } else if (head == 0) {
    managers[kVirtualHeap] = VidMemOwnHeap<CVidMemManager>(new CVirtualHeap(pageTable_));
    if (!managers[kVirtualHeap]) return FALSE;
  }
  managers[kBusPageHeap] = VidMemOwnHeap<CVidMemManager>(new CBusPageHeap(adapter));
  managers[kUserMemHeap] = VidMemOwnHeap<CVidMemManager>(new CUserMemHeap);
  // Both are tested only now; whichever was made already belongs to the layout and goes with it.
  return managers[kBusPageHeap] && managers[kUserMemHeap];
}

BOOL CVidMemLayout::Build() {
  const CMemoryPlan& plan = *adapter->memoryPlan;
  // Holds the managers that all heads share. The copies in the head records are plain pointers;
  // managers_ owns each manager once.
  HeadMemRecord common;
  if (!AddCommandHeap(plan.CommandReserve(), &common.managers[kCommandHeap]) ||
      !AddLocalHeap(plan.localTopReserve, &common.managers[kMainTopHeap]) ||
      !AddLocalHeap(plan.secondTopReserve, &common.managers[kSecondTopHeap]))
    return FALSE;

  // The page table must exist before the heads are built, since VidMemNonLocalHeaps chooses their
  // heaps by it.
  if (IsVirtualMemoryOn(adapter->settings, adapter)) {
    BOOL ok = FALSE;
    pageTable_ = new CEnginePageTable(&ok, adapter);
    if (!pageTable_ || !ok) return FALSE;
  }

  // headCount rises only after a head is complete, so it never counts one that failed.
  for (; headCount < plan.partitions; ++headCount) {
    HeadMemRecord& head = heads[headCount];
    head = common;
    if (!AddLocalHeap(plan.local[headCount], &head.managers[kMainHeap]) ||
        !AddLocalHeap(plan.second[headCount], &head.managers[kSecondHeap]) || !VidMemNonLocalHeaps(headCount))
      return FALSE;
  }
  return TRUE;
}

// Keeps a window open on second memory, behind an offset as large as the command heap. It is
// optional: on failure frameBufferWindow stays null and the layout is still good.
void CVidMemLayout::VidMemFrameBufferWindow() {
  constexpr uint32_t kOnlyWhenItPays = 2;  // of MmFlags
  const uint32_t aperture = DescriptorHeapSize(slots);
  const uint32_t memory = adapter->shared->localMemorySize + adapter->shared->secondMemorySize;
  if (adapter->shared->secondMemorySize == 0) return;
  // With the flag set, an aperture of 128 MB gets no window for 192 MB of memory, but does for
  // exactly 256 MB. Apertures below 128 MB, or as large as the memory, get one either way.
  if ((SettingValue(adapter->settings, Setting::MmFlags) & kOnlyWhenItPays) && aperture >= 128 * kMB &&
      aperture < memory && !(aperture == 128 * kMB && memory == 256 * kMB))
    return;

  auto* view = new ApertureView;
  if (!view) return;
  DescribeBytes(view, kSecondMemory + VidMemLayoutCmdHeapSize(this), aperture < 256 * kMB ? 12 * kMB : 64 * kMB,
                adapter->chipWord);
  // The highest free block, which leaves the low part of the aperture in one piece for windows
  // that come and go.
  view->flags = kViewHighestBlock;
  if (ApertureBind(slots, view)) frameBufferWindow = view;
  else delete view;
}

// ---- Use ------------------------------------------------------------------------------------------------------------

void VidMemRelayout(CVidMemLayout* layout) {
  for (uint32_t head = 0; head < layout->headCount; ++head)
    if (const CPdev* pdev = FindPdevByHead(layout->adapter, head)) PolicyTableAdapt(layout, pdev);
}

BOOL VidMemEvictAllForHead(CVidMemLayout* layout, uint32_t head) {
  DevLockExpect(layout->adapter);
  HeadMemRecord* record = layout->Head(head);
  if (!record) return FALSE;
  // More than a local heap can hold, as IsOnBoard keeps each within 128 MB, so no amount of free
  // space meets the request early.
  constexpr uint32_t kEverything = 0x7FFFFFFF;
  BOOL result = FALSE;
  for (HeapList list : kImageHeaps)
    if (CVidMemManager* manager = record->managers[list]) result = HeapEvictFor(manager, kEverything);
  return result;
}

// Replaces the head's DirectDraw manager. A null heap only removes the old one, and the result is
// then FALSE without anything having failed. The old heap itself isn't deleted here.
BOOL VidMemSetNonLocalHeap(CVidMemLayout* layout, uint32_t head, CVidMemHeap* heap) {
  DevLockExpect(layout->adapter);
  HeadMemRecord* record = layout->Head(head);
  if (!record) return FALSE;
  CVidMemManager*& manager = record->managers[kDdHeap];
  // The residents lose their memory before the manager that holds their lists is deleted.
  if (manager) {
    // DirectDraw still knows these surfaces.
    ReleaseResidents(manager);
    delete manager;
  }
  manager = heap ? new CVidMemManager(heap) : nullptr;
  return manager != nullptr;
}

// ---- Statistics -----------------------------------------------------------------------------------------------------

uint32_t VidMemLayoutCmdHeapSize(const CVidMemLayout* layout) {
  return layout->commandHeap ? layout->commandHeap->size : 0;
}

uint32_t VidMemLocalTotal(CVidMemLayout* layout, uint32_t head) {
  uint32_t bytes = 0;
  if (HeadMemRecord* record = layout->Head(head))
    for (HeapList list : kImageHeaps)
      if (const CVidMemManager* manager = record->managers[list]) bytes += manager->heap->size;
  return bytes;
}

uint32_t VidMemNonLocalTotal(CVidMemLayout* layout, uint32_t head) {
  HeadMemRecord* record = layout->Head(head);
  if (!record) return 0;
  // The DirectDraw heap is preferred; the virtual heap answers only while there is none.
  const CVidMemManager* manager =
      record->managers[kDdHeap] ? record->managers[kDdHeap] : record->managers[kVirtualHeap];
  return manager ? KnownBytes(manager->heap->size) : 0;
}

namespace {

// The class of most uses stands for what the head has left.
constexpr uint32_t kTypicalColumn = 13;

CAllocPolicy* TypicalPolicy(HeadMemRecord* record, MemoryKind kind) {
  return record->policies[static_cast<uint32_t>(kind)][kTypicalColumn];
}

}  // namespace

// Without freeOnly, the policy's used bytes are added to the free ones.
uint32_t VidMemLocalFree(CVidMemLayout* layout, uint32_t head, uint32_t freeOnly) {
  HeadMemRecord* record = layout->Head(head);
  if (!record) return 0;
  CAllocPolicy* policy = TypicalPolicy(record, MemoryKind::Local);
  return policy->FreeBytes(record) + (freeOnly ? 0 : policy->UsedBytes(record));
}

uint32_t VidMemNonLocalFree(CVidMemLayout* layout, uint32_t head) {
  HeadMemRecord* record = layout->Head(head);
  return record ? KnownBytes(TypicalPolicy(record, MemoryKind::DdNonLocal)->FreeBytes(record)) : 0;
}

// Sums the block sizes of a head's pinned or evictable images. The low half of the usage must
// share a bit with the mask, and the high half a bit with usageClass.
uint32_t VidMemLocalUsedMatching(CVidMemLayout* layout, CPdev* pdev, uint32_t mask, uint32_t usageClass,
                                 uint32_t invert, uint32_t pinned) {
  HeadMemRecord* record = layout->Head(pdev->headIndex);
  if (!record) return 0;
  uint32_t bytes = 0;
  for (HeapList heap : kImageHeaps) {
    const CVidMemManager* manager = record->managers[heap];
    if (!manager) continue;
    const CGpuResource& list = pinned ? manager->pinned : manager->evictable;
    for (const CGpuResource* resource = list.next; resource != &list; resource = resource->next) {
      const uint32_t usage = resource->request.usageFlags;
      // Two empty classes also agree. Usage 0x20001 matches mask 1 with class 0x20000, but not
      // with class 0x40000 or 0.
      const bool sameClass = (usage & usageClass) >> 16 || (usage | usageClass) >> 16 == 0;
      const bool matches = (usage & mask & 0xFFFF) && sameClass;
      // With invert set, the resources that don't match are counted instead.
      if (matches != (invert != 0)) bytes += resource->block->size;
    }
  }
  return bytes;
}

// ---- Module row: the board's memory, made with its first device and given back with its last ------------------------

namespace {

// Turns the page table off and sets how the chip reaches the bus.
void SetUpBus(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  for (uint32_t i = 0; i < 4; ++i) RegWrite(adapter, kMmioPageTable0 + 4 * i, 0);
  RegWrite(adapter, kMmioBusLanes, 0x03020100);
  // The setting's bits 0, 2, 1 and 3 go to bits 12, 8, 4 and 0 of the register: 5 becomes 0x1100.
  uint32_t control = SettingValue(pdev, Setting::PCIExCtrl);
  RegWrite(adapter, kMmioBusSetup,
           (control & 1) << 12 | (control >> 2 & 1) << 8 | (control >> 1 & 1) << 4 | (control >> 3 & 1));
}

// Local memory that the driver manages.
uint32_t ManagedMemorySize(const CPdev* pdev) {
  constexpr uint32_t kDefaultLimit = 128u << 20, kUnit = 256u << 10;
  uint32_t size = pdev->shared->frameBufferLength;
  uint32_t limit = SettingValue(pdev, Setting::MemoryLimit);
  // A limit of 0 means the default of 128 MB, not no memory.
  if (limit == 0) limit = kDefaultLimit;
  if (size > limit) size = limit;
  // Rounded down to whole units of 256 KB: 64 MB and 100 KB count as 64 MB.
  return size & ~(kUnit - 1);
}

// Also takes a context that CreateVidMem left half built, since the parts not made are null.
void DeleteVidMem(CAdapter* adapter) {
  VidMemContext* memory = adapter->vidMem;
  if (!memory) return;
  delete memory->layout;  // it has windows
  delete memory->slots;
  delete memory;
  adapter->vidMem = nullptr;
}

BOOL CreateVidMem(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  auto* memory = new VidMemContext();
  if (!memory) return FALSE;
  // Set before the slots are made: their default view copies this pointer when it is bound, and
  // DeleteVidMem finds an unfinished context through it.
  adapter->vidMem = memory;
  memory->base = adapter->frameBuffer;
  if (IsLatestChip(pdev->chipWord)) SetUpBus(pdev);
  memory->memorySize = ManagedMemorySize(pdev);

  BOOL ok = FALSE;
  memory->slots =
      new CDescriptorSlots(&ok, pdev->shared->apertureEngineBase, memory->base, memory->memorySize, adapter);
  if (!memory->slots || !ok) return FALSE;
  memory->layout = new CVidMemLayout(&ok, memory->slots, adapter);
  if (!memory->layout || !ok) return FALSE;
  // Known only now, because the layout makes the command heap.
  memory->commandHeapSize = VidMemLayoutCmdHeapSize(memory->layout);
  return TRUE;
}

}  // namespace

BOOL VidMemContextModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  // Only the first device builds the memory; later ones share the adapter's context.
  if (IsSolePdev(pdev) && !CreateVidMem(pdev)) {
    DeleteVidMem(adapter);
    return FALSE;
  }
  pdev->vidMem = adapter->vidMem;
  // DirectDraw announces its heap anew to every device.
  if (!IsLatestChip(pdev->chipWord)) VidMemSetNonLocalHeap(pdev->vidMem->layout, pdev->headIndex, nullptr);
  return TRUE;
}

void VidMemContextModuleCleanup(CPdev* pdev) {
  // The heap is removed while the device still has its vidMem and the layout still exists.
  DdHeapRemove(pdev);
  pdev->vidMem = nullptr;
  if (IsSolePdev(pdev)) DeleteVidMem(pdev->adapter);
}

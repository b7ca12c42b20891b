/*
 * Turns a request into a placed resource by trying heaps in the order that the head's policy for
 * its kind and column lays down. PolicyAllocate looks the policy up, calls TryAllocate, and binds
 * the block it gets to the resource. The policies differ in which managers they visit; those for
 * lists and banks end in AllocateOrEvict, which drives evictable resources out for pinned ones.
 * When a policy finds nothing, PolicyAllocate may give back seen memory and ask again. CPolicySet
 * holds the policy objects, so heads that use one set also share the turn counters in it.
 */
#include "driver/memory/policies.h"

#include "driver/core/device_lock.h"
#include "driver/memory/page_heaps.h"
#include "driver/memory/vidmem_layout.h"
#include "platform/sizes.h"

namespace {

CRegionHeap* RegionHeapOf(CVidMemManager* manager) { return static_cast<CRegionHeap*>(manager->heap); }

// The list is a ring that ends at the manager's own node, so an empty one gives 0.
uint32_t EvictableBytes(const CVidMemManager* manager) {
  uint32_t bytes = 0;
  for (const CGpuResource* resource = manager->evictable.next; resource != &manager->evictable;
       resource = resource->next)
    bytes += resource->block->size;
  return bytes;
}

// Only pinned resources drive others out, and not for what the heap can never hold.
bool MayEvict(const VidMemRequest& request, const CVidMemHeap* heap) {
  return !request.evictable && !(request.flags & kRequestNeverEvict) && request.size <= heap->size;
}

template <class Allocate>
CVidMemBlock* AllocateOrEvict(const VidMemRequest& request, CVidMemManager* manager, Allocate allocate) {
  // Each failed round must evict something before the next one, so the loop ends with a block or
  // as soon as HeapEvictFor reports that it could do nothing.
  for (;;) {
    if (CVidMemBlock* block = allocate()) return block;
    if (!MayEvict(request, manager->heap) || !HeapEvictFor(manager, request.size)) return nullptr;
  }
}

CVidMemBlock* ListPolicyAllocate(const VidMemRequest& request, CVidMemManager* candidate, CVidMemManager** manager) {
  // A head without this heap is a plain refusal, and `manager` keeps what it held, so callers can
  // go on to their next list.
  if (!candidate) return nullptr;
  HeapRequest heapRequest;
  heapRequest.size = request.size;
  heapRequest.alignment = request.alignment;
  // What can be evicted gathers at the top, so that it doesn't split the room of what can't.
  if (request.evictable) heapRequest.flags = HeapRequest::HighestBlock;
  *manager = candidate;
  return AllocateOrEvict(request, candidate, [&] { return HeapAllocate(RegionHeapOf(candidate), heapRequest); });
}

// ---- Banks ----------------------------------------------------------------------------------------------------------

struct BankAttempt {
  // Both members are relative: M1 is the memory that the policy begins with and B1 the bank, until
  // TryBanks turns them into real ones.
  enum Memory : uint8_t { M1, M2 } memory;
  enum Bank : uint8_t { B1, B2 } bank;
  uint8_t spill;  // HeapRequest::Spill
};

// Entries past `count` are zero, which would read as a strict try in M1 and B1, so `count` has to
// match the attempts listed.
struct TrySequence {
  uint8_t usage;  // 0: any region will do
  bool highestBlock;
  uint8_t count;
  BankAttempt attempts[5];
};

constexpr auto M1 = BankAttempt::M1, M2 = BankAttempt::M2;
constexpr auto B1 = BankAttempt::B1, B2 = BankAttempt::B2;
constexpr uint8_t kStrict = 0, kSpill = HeapRequest::Above | HeapRequest::Below, kUp = HeapRequest::Above;

// kTargetsWide, for one, first wants a region in M1's B1 that holds the whole image, then lets it
// spill over there, then spills in B2, and turns to M2 last, strictly again.
constexpr TrySequence kTrySequences[] = {
    [kTargetsWide] = {1, false, 4, {{M1, B1, kStrict}, {M1, B1, kSpill}, {M1, B2, kSpill}, {M2, B2, kStrict}}},
    [kTargetsLocal] = {1, false, 3, {{M1, B1, kStrict}, {M1, B1, kSpill}, {M1, B2, kSpill}}},
    [kDepthsWide] = {2, false, 4, {{M2, B1, kStrict}, {M2, B1, kSpill}, {M2, B2, kSpill}, {M1, B2, kStrict}}},
    [kDepthsStrict] = {2, false, 1, {{M1, B2, kStrict}}},
    [kThirdsTop] = {4, true, 2, {{M1, B2, kStrict}, {M2, B2, kStrict}}},
    [kTargetsOther] =
        {1, false, 5, {{M2, B1, kStrict}, {M1, B1, kStrict}, {M1, B1, kSpill}, {M1, B2, kSpill}, {M2, B2, kSpill}}},
    [kDepthsPair] = {2, false, 2, {{M1, B2, kStrict}, {M2, B2, kStrict}}},
    [kThirdsSecond] = {4, true, 1, {{M2, B2, kStrict}}},
    [kTargetsSpill] = {1, false, 4, {{M1, B1, kSpill}, {M1, B2, kSpill}, {M2, B1, kSpill}, {M2, B2, kSpill}}},
    [kDepthsSpill] = {2, false, 4, {{M2, B1, kSpill}, {M2, B2, kSpill}, {M1, B1, kSpill}, {M1, B2, kSpill}}},
    [kThirdsSpill] = {4, true, 2, {{M1, B2, kSpill}, {M2, B2, kSpill}}},
    [kAnyPair] = {0, false, 2, {{M1, B1, kSpill}, {M1, B2, kSpill}}},
    [kAnyFixed] = {0, false, 2, {{M1, B1, kUp}, {M1, B2, kUp}}},
};
static_assert(sizeof(kTrySequences) / sizeof(TrySequence) == kBankSequences);

// Usages keep apart by the regions that they refuse.
constexpr uint32_t AllowedRegions(uint32_t usage) { return usage ? ~7u | usage : ~0u; }

CBankedHeapManager* BankedManager(HeadMemRecord* head, uint32_t memory) {
  return static_cast<CBankedHeapManager*>(head->managers[memory ? kSecondHeap : kMainHeap]);
}

CVidMemBlock* PolicyAllocateWithEvict(const VidMemRequest& request, CBankedHeapManager* manager,
                                      const HeapRequest& heapRequest) {
  return AllocateOrEvict(request, manager, [&] { return HeapAllocate(RegionHeapOf(manager), heapRequest); });
}

CVidMemBlock* PolicyTryRegions(const VidMemRequest& request, CBankedHeapManager* manager, HeapRequest heapRequest,
                               uint32_t bank) {
  const HeapRegion* regions = RegionHeapOf(manager)->regions;
  // Each region gets its full round of evicting before the next is tried, so a pinned request may
  // drive resources out although a later region of the bank still has room.
  for (uint32_t region : manager->banks[bank]) {
    // Evicting others doesn't make a region larger.
    if (!heapRequest.spill && request.size > regions[region].end - regions[region].start) continue;
    heapRequest.region = region;
    if (CVidMemBlock* block = PolicyAllocateWithEvict(request, manager, heapRequest)) return block;
  }
  return nullptr;
}

CVidMemBlock* TryBanks(BankSequence name, uint32_t memory, uint32_t group, const VidMemRequest& request,
                       HeadMemRecord* head, CVidMemManager** manager) {
  const TrySequence& sequence = kTrySequences[name];
  HeapRequest heapRequest;
  heapRequest.size = request.size;
  heapRequest.alignment = request.alignment;
  heapRequest.flags = HeapRequest::InRegion;
  if (sequence.highestBlock) heapRequest.flags |= HeapRequest::HighestBlock;
  heapRequest.usageBits = sequence.usage;
  // For usage 2 the mask is 0xFFFFFFFA: bits 0 and 2, those of the other two usages, are out.
  // Usage 0 leaves all bits set.
  heapRequest.allowedMask = AllowedRegions(sequence.usage);
  for (uint32_t i = 0; i < sequence.count; ++i) {
    const BankAttempt& attempt = sequence.attempts[i];
    // XOR exchanges the relative names: with `memory` 0 and `group` 1, the last try of
    // kTargetsWide, {M2, B2}, becomes 1 ^ 0 = second memory and, below, 1 ^ 1 = bank 0.
    CBankedHeapManager* banked = BankedManager(head, attempt.memory ^ memory);
    // For a head that lacks this memory the try drops out, and the rest of the sequence still
    // runs.
    if (!banked) continue;
    heapRequest.spill = attempt.spill;
    *manager = banked;
    if (CVidMemBlock* block = PolicyTryRegions(request, banked, heapRequest, attempt.bank ^ group)) return block;
  }
  return nullptr;
}

// ---- Kinds ----------------------------------------------------------------------------------------------------------

constexpr HeapList kKindLists[] = {
    /* Local */ kHeapLists,
    /* LocalWindowed */ kHeapLists,
    /* NonLocal */ kSysPageHeap,
    /* Bus */ kBusPageHeap,
    /* DriverUser */ kUserMemHeap,
    /* ClientUser */ kUserMemHeap,
    /* Commands */ kCommandHeap,
    /* DdNonLocal */ kDdHeap,
    /* EngineVirtual */ kVirtualHeap,
};
// An entry is one byte, so sizeof counts them. A wrong order would go unnoticed here, though
// KindManager indexes by the value of the kind.
static_assert(sizeof(kKindLists) == static_cast<uint32_t>(MemoryKind::Count));

CVidMemManager* KindManager(HeadMemRecord* head, MemoryKind kind) {
  HeapList list = kKindLists[static_cast<uint32_t>(kind)];
  // kHeapLists marks the two local kinds, which have no single heap; they give null, and
  // CKindListPolicy then refuses.
  return list < kHeapLists ? head->managers[list] : nullptr;
}

// The heap is cast by kind, so `manager` has to be the one that KindManager gives for the same
// kind. Memory that the caller brings is for Bus alone and evicts nothing, nor do the user kinds;
// the others retry through AllocateOrEvict.
CVidMemBlock* KindPolicyAllocate(const VidMemRequest& request, MemoryKind kind, CVidMemManager* manager) {
  CVidMemHeap* heap = manager->heap;
  if (request.flags & kRequestGivenMemory) {
    if (kind != MemoryKind::Bus) return nullptr;
    return BusPageHeapAllocateGiven(static_cast<CBusPageHeap*>(heap), request.size, request.givenBusAddress,
                                    reinterpret_cast<uint8_t*>(request.givenCpuAddress));
  }
  switch (kind) {
    case MemoryKind::DriverUser:
    case MemoryKind::ClientUser:
      return UserMemHeapAllocate(static_cast<CUserMemHeap*>(heap), request.size, request.alignment, request.userWord,
                                 kind == MemoryKind::ClientUser);
    case MemoryKind::EngineVirtual:
      return AllocateOrEvict(request, manager, [&] {
        return VirtualHeapAllocate(static_cast<CVirtualHeap*>(heap), request.size, request.alignment,
                                   request.kindParameter);
      });
    default:
      return AllocateOrEvict(request, manager,
                             [&] { return heap->HeapAllocateSimple(request.size, request.alignment); });
  }
}

}  // namespace

// ---- Base -----------------------------------------------------------------------------------------------------------

CVidMemBlock* CAllocPolicy::TryAllocate(const VidMemRequest&, HeadMemRecord*, CVidMemManager**) { return nullptr; }
// Also the answer of policies that don't override it, such as the round robin, so 0 can mean that
// nobody counts.
uint32_t CAllocPolicy::FreeBytes(HeadMemRecord*) { return 0; }
uint32_t CAllocPolicy::UsedBytes(HeadMemRecord*) { return 0; }

// ---- Lists ----------------------------------------------------------------------------------------------------------

CVidMemBlock* CHeapListPolicy::TryAllocate(const VidMemRequest& request, HeadMemRecord* head,
                                           CVidMemManager** manager) {
  return ListPolicyAllocate(request, head->managers[list], manager);
}

uint32_t CHeapListPolicy::FreeBytes(HeadMemRecord* head) {
  CVidMemManager* manager = head->managers[list];
  return manager ? manager->heap->HeapFreeBytes() : 0;
}

// Counts what evicting could win back; what pinned resources hold isn't in it.
uint32_t CHeapListPolicy::UsedBytes(HeadMemRecord* head) {
  CVidMemManager* manager = head->managers[list];
  return manager ? EvictableBytes(manager) : 0;
}

CVidMemBlock* CPreferredListPolicy::TryAllocate(const VidMemRequest& request, HeadMemRecord* head,
                                                CVidMemManager** manager) {
  // The first list evicts as far as it may before the second is looked at, so for a pinned request
  // the order also decides whose resources go.
  for (HeapList list : lists)
    if (CVidMemBlock* block = ListPolicyAllocate(request, head->managers[list], manager)) return block;
  return nullptr;
}

uint32_t CPreferredListPolicy::FreeBytes(HeadMemRecord* head) {
  uint32_t bytes = 0;
  for (HeapList list : lists)
    if (CVidMemManager* manager = head->managers[list]) bytes += manager->heap->HeapFreeBytes();
  return bytes;
}

uint32_t CPreferredListPolicy::UsedBytes(HeadMemRecord* head) {
  uint32_t bytes = 0;
  for (HeapList list : lists)
    if (CVidMemManager* manager = head->managers[list]) bytes += EvictableBytes(manager);
  return bytes;
}

CVidMemBlock* CAlternatingListPolicy::TryAllocate(const VidMemRequest& request, HeadMemRecord* head,
                                                  CVidMemManager** manager) {
  for (uint32_t attempt = 0; attempt < 2; ++attempt) {
    HeapList list = lists[next_];
    // The turn moves on with each try, not with each success. From 0, a success in lists[0] sends
    // the next request to lists[1]; a failure there followed by a success in lists[1] brings the
    // turn back to 0.
    next_ ^= 1;
    if (CVidMemBlock* block = ListPolicyAllocate(request, head->managers[list], manager)) return block;
  }
  return nullptr;
}

// ---- Kinds ----------------------------------------------------------------------------------------------------------

CVidMemBlock* CKindListPolicy::TryAllocate(const VidMemRequest& request, HeadMemRecord* head,
                                           CVidMemManager** manager) {
  *manager = KindManager(head, kind);
  return *manager ? KindPolicyAllocate(request, kind, *manager) : nullptr;
}

uint32_t CKindListPolicy::FreeBytes(HeadMemRecord* head) {
  CVidMemManager* manager = KindManager(head, kind);
  return manager ? manager->heap->HeapFreeBytes() : 0;
}

// ---- Banks ----------------------------------------------------------------------------------------------------------

CVidMemBlock* CBankPolicy::TryAllocate(const VidMemRequest& request, HeadMemRecord* head, CVidMemManager** manager) {
  return TryBanks(sequence, memory, group, request, head, manager);
}

uint32_t CBankPolicy::FreeBytes(HeadMemRecord* head) {
  CBankedHeapManager* manager = BankedManager(head, memory);
  // Sequences other than kDepthsPair report 0, whatever room they have.
  if (sequence != kDepthsPair || !manager) return 0;
  uint32_t bytes = 0;
  for (uint32_t region : manager->banks[group]) bytes += HeapRegionFreeBytes(RegionHeapOf(manager), region);
  return bytes;
}

CVidMemBlock* CBankPolicyRoundRobin::TryAllocate(const VidMemRequest& request, HeadMemRecord* head,
                                                 CVidMemManager** manager) {
  for (uint32_t attempt = 0; attempt < 2; ++attempt) {
    uint32_t memory = next_;
    next_ ^= 1;
    // kAnyFixed stays within one memory, so it takes both turns to cover the two. Group 1 makes
    // bank 1 come before bank 0.
    if (CVidMemBlock* block = TryBanks(kAnyFixed, memory, 1, request, head, manager)) return block;
  }
  return nullptr;
}

// ---- All of them ----------------------------------------------------------------------------------------------------

CPolicySet::CPolicySet() {
  // The pairs depend on the order of HeapList: i ^ 1 joins 0 with 1, the main and second heaps,
  // and 2 with 3, the top reserves. The alternating policy isn't set here and keeps the default
  // pair, main and second.
  for (uint8_t i = 0; i < 4; ++i) {
    lists_[i].list = static_cast<HeapList>(i);
    preferred_[i].lists[0] = static_cast<HeapList>(i);
    preferred_[i].lists[1] = static_cast<HeapList>(i ^ 1);
  }
  for (uint32_t kind = 0; kind < static_cast<uint32_t>(MemoryKind::Count); ++kind)
    kinds_[kind].kind = static_cast<MemoryKind>(kind);
  for (uint8_t group = 0; group < 2; ++group)
    for (uint8_t memory = 0; memory < 2; ++memory)
      for (uint8_t sequence = 0; sequence < kBankSequences; ++sequence) {
        CBankPolicy& policy = banks_[group][memory][sequence];
        policy.sequence = static_cast<BankSequence>(sequence);
        policy.memory = memory;
        policy.group = group;
      }
}

// The pointers lead into this object, so it has to outlive the tables that hold them. `which` is
// used as an index unchecked, and `bankGroup` matters to bank policies alone.
CAllocPolicy* CPolicySet::Find(PolicyName name, uint32_t bankGroup) {
  switch (name.family) {
    case PolicyName::List: return &lists_[name.which];
    case PolicyName::Preferred: return &preferred_[name.which];
    case PolicyName::Alternating: return &alternating_;
    case PolicyName::Kind: return &kinds_[name.which];
    case PolicyName::RoundRobin: return &roundRobin_;
    case PolicyName::Bank: return &banks_[bankGroup][name.memory][name.which];
    // A default PolicyName lands here. The set inherits the TryAllocate that refuses, so the
    // tables need no null cells and callers no test for them.
    default: return this;
  }
}

// ---- Placing resources ----------------------------------------------------------------------------------------------

namespace {

// The memory of images that have gone, where programs still write, makes room when nothing else does.
BOOL GiveBackSeenMemory(CVidMemLayout* layout, uint32_t head) {
  // Takes the first entry that belongs to the head and gives back just that one; PolicyAllocate
  // comes again if it isn't enough.
  CGpuResource* seen = layout->seenMemory.next;
  while (seen != &layout->seenMemory && seen->request.head != head) seen = seen->next;
  if (seen == &layout->seenMemory) return FALSE;
  seen->OnEvict();  // several programs may see it
  GpuResourceGiveBack(seen);
  return TRUE;
}

}  // namespace

// Needs the device lock. A resource that already has a block stays where it is, even if its
// request has changed since.
BOOL PolicyAllocate(CVidMemLayout* layout, CGpuResource* resource) {
  DevLockExpect(layout->adapter);
  if (resource->block) return TRUE;
  const VidMemRequest& request = resource->request;
  HeadMemRecord* head = layout->Head(request.head);
  // Kind and column index the policy table below, so they have to be in range before it is read.
  if (!head || request.size == 0 || request.kind >= MemoryKind::Count || request.column >= kPolicyColumns) return FALSE;
  // Heaps add padding, and round up to whole pages.
  if (uint64_t{request.size} + request.alignment + kPageBytes - 1 > 0xFFFFFFFF) return FALSE;

  CVidMemManager* manager = nullptr;
  CAllocPolicy* policy = head->policies[static_cast<uint32_t>(request.kind)][request.column];
  CVidMemBlock* block;
  // Each round gives one piece of seen memory back and asks the policy afresh, until it succeeds
  // or the head has none left. Evictable requests, and those that must not evict, fail after the
  // first try.
  while (!(block = policy->TryAllocate(request, head, &manager)))
    if (request.evictable || request.flags & kRequestNeverEvict || !GiveBackSeenMemory(layout, request.head))
      return FALSE;

  // The resource keeps its own record of where it went, and PolicyAllocateVisible judges by that
  // rather than by the request.
  resource->placedKind = request.kind;
  resource->placedColumn = request.column;
  resource->slots = layout->slots;
  resource->fenceSource = layout->adapter->shared;
  resource->layoutManager = layout;
  // The resource isn't listed with the manager yet, so a failed placing only has to be undone on
  // the resource before the block goes back.
  if (!GpuResourcePlace(resource, block)) {
    GpuResourceUnplace(resource);
    block->Release();
    return FALSE;
  }
  // `manager` is the one whose heap gave the block, which may be the second of a pair, so the
  // resource is listed where its room really is.
  HeapAddResident(manager, resource);
  resource->OnPlaced();
  return TRUE;
}

BOOL PolicyAllocateVisible(CVidMemLayout* layout, CGpuResource* resource) {
  if (!PolicyAllocate(layout, resource)) return FALSE;
  // Local memory passes without an address for the processor, other kinds only with one. What
  // fails is freed, even when the resource had its block before this call.
  if (MemoryKindClass(resource->placedKind) == AddressSpace::Local || resource->cpuAddress) return TRUE;
  VidMemFreeResource(resource);
  return FALSE;
}

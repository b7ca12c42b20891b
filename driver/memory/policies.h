// How an allocation finds its memory: which heaps it tries, in which order, at which end and in which bank, and whether
// other resources are evicted for it.
#pragma once

#include "driver/memory/heap.h"

// The heaps that serve a head, by what they hold.
enum HeapList : uint8_t {
  kMainHeap,       // the head's part of local memory
  kSecondHeap,     // its part of second memory
  kMainTopHeap,    // reserves that all heads share
  kSecondTopHeap,
  kCommandHeap,    // shared as well
  kDdHeap,         // DirectDraw's non-local heap
  kSysPageHeap,
  kBusPageHeap,
  kUserMemHeap,
  kVirtualHeap,    // head 0 only
  kHeapLists
};

class CAllocPolicy;

struct HeadMemRecord {
  CVidMemManager* managers[kHeapLists] = {};  // null: the head has no such memory
  CAllocPolicy* policies[static_cast<uint32_t>(MemoryKind::Count)][kPolicyColumns] = {};
};

// The base refuses.
class CAllocPolicy {
 public:
  // `manager` gets the one whose heap gave the block. Null: refused.
  virtual CVidMemBlock* TryAllocate(const VidMemRequest& request, HeadMemRecord* head, CVidMemManager** manager);
  virtual uint32_t FreeBytes(HeadMemRecord* head);
  virtual uint32_t UsedBytes(HeadMemRecord* head);  // by resources that may be evicted

 protected:
  ~CAllocPolicy() = default;
};

// One heap anywhere.
class CHeapListPolicy final : public CAllocPolicy {
 public:
  CVidMemBlock* TryAllocate(const VidMemRequest& request, HeadMemRecord* head, CVidMemManager** manager) override;
  uint32_t FreeBytes(HeadMemRecord* head) override;
  uint32_t UsedBytes(HeadMemRecord* head) override;

  HeapList list = kMainHeap;
};

// Two heaps, one after the other.
class CPreferredListPolicy : public CAllocPolicy {
 public:
  CVidMemBlock* TryAllocate(const VidMemRequest& request, HeadMemRecord* head, CVidMemManager** manager) override;
  uint32_t FreeBytes(HeadMemRecord* head) override;
  uint32_t UsedBytes(HeadMemRecord* head) override;

  HeapList lists[2] = {kMainHeap, kSecondHeap};
};

// Two heaps in turns: each attempt goes to the other one.
class CAlternatingListPolicy final : public CPreferredListPolicy {
 public:
  CVidMemBlock* TryAllocate(const VidMemRequest& request, HeadMemRecord* head, CVidMemManager** manager) override;

 private:
  uint32_t next_ = 0;
};

// The heap of a memory kind from NonLocal on.
class CKindListPolicy final : public CAllocPolicy {
 public:
  CVidMemBlock* TryAllocate(const VidMemRequest& request, HeadMemRecord* head, CVidMemManager** manager) override;
  uint32_t FreeBytes(HeadMemRecord* head) override;

  MemoryKind kind = MemoryKind::None;
};

// ---- Banks ----------------------------------------------------------------------------------------------------------
// Local memory consists of two kinds of banks. Images that the engine reads and writes together are faster in different
// ones, so each usage keeps away from regions that hold the others: 1 is what is drawn on, 2 the depths that go with
// it, and 4 a third image that the engine uses together with both.

// What a bank policy tries, one after the other. Main and second memory change places in policies made for second
// memory, and the banks in those of odd heads.
enum BankSequence : uint8_t {
  kTargetsWide,
  kTargetsLocal,
  kDepthsWide,
  kDepthsStrict,
  kThirdsTop,
  kTargetsOther,
  kDepthsPair,
  kThirdsSecond,
  kTargetsSpill,
  kDepthsSpill,
  kThirdsSpill,
  kAnyPair,   // one memory, any usage
  kAnyFixed,  // the same, without falling below a region
  kBankSequences
};

class CBankPolicy final : public CAllocPolicy {
 public:
  CVidMemBlock* TryAllocate(const VidMemRequest& request, HeadMemRecord* head, CVidMemManager** manager) override;
  uint32_t FreeBytes(HeadMemRecord* head) override;

  BankSequence sequence = kTargetsWide;
  uint8_t memory = 0;  // 1: begins with second memory
  uint8_t group = 0;   // 1: begins with bank 1
};

// The fixed policies of both memories in turns.
class CBankPolicyRoundRobin final : public CAllocPolicy {
 public:
  CVidMemBlock* TryAllocate(const VidMemRequest& request, HeadMemRecord* head, CVidMemManager** manager) override;

 private:
  uint32_t next_ = 0;
};

// ---- All of them ----------------------------------------------------------------------------------------------------

// Names a policy in tables. The bank group comes from the head.
struct PolicyName {
  enum Family : uint8_t { Refuse, List, Preferred, Alternating, Kind, RoundRobin, Bank } family = Refuse;
  uint8_t which = 0;   // list (of a pair: the first), memory kind or bank sequence
  uint8_t memory = 0;  // of bank policies: 1 = second
  bool operator==(const PolicyName&) const = default;
};

// As a policy it refuses.
class CPolicySet final : public CAllocPolicy {
 public:
  CPolicySet();
  CPolicySet(const CPolicySet&) = delete;
  CPolicySet& operator=(const CPolicySet&) = delete;

  CAllocPolicy* Find(PolicyName name, uint32_t bankGroup);

 private:
  CHeapListPolicy lists_[4];
  CPreferredListPolicy preferred_[4];  // by the list that comes first
  CAlternatingListPolicy alternating_;
  CKindListPolicy kinds_[static_cast<uint32_t>(MemoryKind::Count)];
  CBankPolicyRoundRobin roundRobin_;
  CBankPolicy banks_[2][2][kBankSequences];  // group, memory
};

/*
 * Reads the timings an output runs with, changes them on request and keeps three further copies to
 * return to. A request enters through TimingAdjust, which checks it and calls Adjust; that reads
 * the output if it is a new one, then changes the refresh rate, makes one adjustment and carries
 * out one store operation, in that order. Whatever alters the output ends in Take, which sends the
 * timing to the miniport and then records it in current_. Each miniport request starts from the
 * block and mode that Read copied from the head, so Read has to succeed first.
 */
#include "driver/display/configs/output_timings.h"

#include <iterator>

#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/display/configs/config_types.h"
#include "driver/display/display_head.h"

namespace {

// The miniport's names of adjustments: one for each that a user can choose, some with three variants of it.
struct Adjustment {
  uint32_t code;
  bool hasVariants;  // 10 x code + 0 to 2
};
// A request names an adjustment by its position here, counted from 1, so the order of the rows is
// part of the interface.
constexpr Adjustment kAdjustments[] = {{14, true},  {13, true},  {15, true},  {16, true},  {19, false},
                                       {17, false}, {20, false}, {18, false}, {39, false}, {40, false}};
constexpr uint32_t kRateUp = 22, kRateDown = 31, kRateSet = 2;
constexpr uint32_t kModeWithoutCheck = 7u << 19;  // of ModeRecord::outputMask

// Values of TimingParameters::store. Any other value, 0 included, does nothing and counts as
// success.
enum TimingStore : uint32_t {
  kKeepCurrent = 1,
  kTakeKept = 2,
  kTakeFirst = 3,
  kReadAgain = 4,
  kTakeDefault = 5,
  kMakeDefault = 6,
  kKeptToDefault = 7,
  kDefaultToKept = 8,
};

// Compares bytes, so padding would count as well; a false difference only costs Take a request it
// could have spared.
bool AreEqual(const TimingRecord& a, const TimingRecord& b) { return __builtin_memcmp(&a, &b, sizeof a) == 0; }

// Of the four records, current_ follows each change, while kept_, first_ and default_ start as
// copies of the first reading. Only Read writes first_, so it remains the way back however often
// the other two are overwritten.
class CDisplayConfigType17 final : public CDisplayConfig {
 public:
  explicit CDisplayConfigType17(CDisplayHead* head) : CDisplayConfig(kConfigTimings, head) {
    kind = kListSwitch;
    flags |= kConfigAttachLater | kConfigPrincipal | kConfigMayReplace;
  }
  // Goes through TimingAdjust, not straight to Adjust, so that both entrances make the same
  // checks.
  BOOL ApplyRequest(const void* parameters) override {
    return TimingAdjust(this, head, *static_cast<const TimingParameters*>(parameters));
  }

  BOOL Adjust(CDisplayHead* onHead, CPdev* pdev, const TimingParameters& asked);

 private:
  BOOL Read(CDisplayHead* onHead, CPdev* pdev, uint32_t output);
  BOOL Search(CDisplayHead* onHead, CPdev* pdev, TimingRecord* timing);
  BOOL Change(CDisplayHead* onHead, CPdev* pdev, uint32_t adjustment, uint32_t argument);
  BOOL Take(CDisplayHead* onHead, CPdev* pdev, const TimingRecord& timing);
  BOOL Store(CDisplayHead* onHead, CPdev* pdev, uint32_t operation, uint32_t output);
  BOOL IsAccepted(CPdev* pdev);
  template <class Request>
  void Describe(Request* request) const;

  uint32_t isRead_ = 0;
  uint32_t timingWord_ = 0;
  TimingRecord current_ = {}, kept_ = {}, first_ = {}, default_ = {};
};

template <class Request>
void CDisplayConfigType17::Describe(Request* request) const {
  request->config = block;
  request->mode = mode;
  request->timingWord = timingWord_;
}

// The output's own timings, not those that an option gives it.
BOOL CDisplayConfigType17::Read(CDisplayHead* onHead, CPdev* pdev, uint32_t output) {
  block = onHead->currentBlock;
  mode = onHead->currentMode;
  refresh = onHead->refresh;
  CArenaBlock<QueryTimingRequest> request(pdev);
  if (!request) return FALSE;
  Describe(&*request);
  request->refresh = refresh;
  OutputTable* table;
  // The options are cleared in the request's copy of the block; the member keeps them. Where the
  // option is common to the outputs, it is cleared for each active one, otherwise only for the
  // output asked about.
  if (RotationTableLookup(&request->config, mode.kind, &table)) {
    for (uint32_t i = 0; i < kOutputs; ++i)
      if (table->optionIsCommon ? table->outputs[i].active : i == output) table->outputs[i].option = 0;
  }
  TimingReply reply = {};
  if ((!MiniportRequest232014(&pdev->miniport, &*request, &reply) || !reply.valid) &&
      !Search(onHead, pdev, &reply.timing)) {
    return FALSE;
  }
  // Only the first reading of an output fills the three copies. Reading it again replaces current_
  // alone, so that changes made since can't become the new starting point.
  if (!isRead_) first_ = default_ = kept_ = reply.timing;
  isRead_ = 1;
  current_ = reply.timing;
  return TRUE;
}

// The first listed timing that the head's outputs accept.
BOOL CDisplayConfigType17::Search(CDisplayHead* onHead, CPdev* pdev, TimingRecord* timing) {
  constexpr uint32_t kTimings = 7, kMostTimings = 256;
  // The list ends at the first invalid reply; the limit only bounds the loop should that never
  // come. A timing that is refused is passed over, not treated as a failure.
  for (uint32_t i = 0; i < kMostTimings; ++i) {
    const ListedTimingRequest question = {kTimings, i};
    ListedTimingReply listed = {};
    if (!MiniportRequest232028(&pdev->miniport, &question, &listed) || !listed.valid) return FALSE;
    OfferTimingRequest offer = {{listed.words[0], listed.words[1], listed.words[2]}, onHead->headIndex,
                                *DisplayHeadOutputTable(onHead)};
    OfferTimingReply reply = {};
    if (!MiniportRequest23211C(&pdev->miniport, &offer, &reply) || !reply.status) continue;
    *timing = reply.timing;
    return TRUE;
  }
  return FALSE;
}

BOOL CDisplayConfigType17::Take(CDisplayHead* onHead, CPdev* pdev, const TimingRecord& timing) {
  if (AreEqual(timing, current_)) return TRUE;
  // In a trial the miniport isn't asked, but current_ still advances, so later steps of the same
  // request build on the result.
  if (!onHead->trial) {
    CArenaBlock<ApplyTimingRequest> request(pdev);
    if (!request) return FALSE;
    Describe(&*request);
    request->timing = timing;
    uint32_t done = 0;
    if (!MiniportRequest232018(&pdev->miniport, &*request, &done) || !done) return FALSE;
  }
  current_ = timing;
  return TRUE;
}

BOOL CDisplayConfigType17::Change(CDisplayHead* onHead, CPdev* pdev, uint32_t adjustment, uint32_t argument) {
  TimingReply reply = {};
  {
    CArenaBlock<AdjustTimingRequest> request(pdev);
    if (!request) return FALSE;
    Describe(&*request);
    request->timing = current_;
    request->adjustment = adjustment;
    request->argument = argument;
    if (!MiniportRequest23201C(&pdev->miniport, &*request, &reply) || !reply.valid) return FALSE;
  }
  return Take(onHead, pdev, reply.timing);
}

BOOL CDisplayConfigType17::Store(CDisplayHead* onHead, CPdev* pdev, uint32_t operation, uint32_t output) {
  switch (operation) {
    case kKeepCurrent: kept_ = current_; return TRUE;
    case kTakeKept: return Take(onHead, pdev, kept_);
    case kTakeFirst: return Take(onHead, pdev, first_);
    case kReadAgain: return Read(onHead, pdev, output);
    case kTakeDefault: return Take(onHead, pdev, default_);
    case kMakeDefault: default_ = current_; return TRUE;
    case kKeptToDefault: default_ = kept_; return TRUE;
    case kDefaultToKept: kept_ = default_; return TRUE;
    default: return TRUE;
  }
}

// Modes with the flag are reported as not accepted without a question to the miniport. For the
// others only status 0 means yes.
BOOL CDisplayConfigType17::IsAccepted(CPdev* pdev) {
  if (mode.outputMask & kModeWithoutCheck) return FALSE;
  CArenaBlock<CheckTimingRequest> request(pdev);
  if (!request) return FALSE;
  Describe(&*request);
  request->timing = current_;
  CheckTimingReply reply = {0, 1};
  return MiniportRequest232020(&pdev->miniport, &*request, &reply) && reply.status == 0;
}

BOOL CDisplayConfigType17::Adjust(CDisplayHead* onHead, CPdev* pdev, const TimingParameters& asked) {
  TimingParameters& stored = onHead->parameters.timing;
  if (!isRead_ || asked.output != stored.output) {
    // Cleared before reading, so that Read refills the three copies for the new output. If it
    // fails, the flag stays 0 and the next request tries again.
    isRead_ = 0;
    if (!Read(onHead, pdev, asked.output)) return FALSE;
  }

  BOOL done = TRUE;
  const uint32_t rate = current_.words[0];
  // With a current rate of 60, a request for 61 is one step up, 59 one step down, and 75 is set
  // directly. A rate that equals the stored or the current one changes nothing.
  if (asked.refresh != stored.refresh && asked.refresh != rate) {
    if (asked.refresh == rate + 1) done = Change(onHead, pdev, kRateUp, 0);
    else if (asked.refresh == rate - 1) done = Change(onHead, pdev, kRateDown, 0);
    else done = Change(onHead, pdev, kRateSet, asked.refresh);
  }
  if (done && asked.adjustment >= 1 && asked.adjustment <= std::size(kAdjustments)) {
    const Adjustment& adjustment = kAdjustments[asked.adjustment - 1];
    const bool isVariant = adjustment.hasVariants && asked.selector >= 1 && asked.selector <= 3;
    // Adjustment 1 with selector 2 gives 10 * 14 + 1 = 141. Without a selector from 1 to 3 it is
    // plain 14, and adjustment 5 is 19 whatever the selector.
    done = Change(onHead, pdev, isVariant ? 10 * adjustment.code + asked.selector - 1 : adjustment.code, 0);
  }
  if (done) done = Store(onHead, pdev, asked.store, asked.output);

  stored = asked;
  // The rate that was reached, which may differ from the one asked for.
  stored.refresh = current_.words[0];
  stored.accepted = IsAccepted(pdev);
  stored.adjustment = stored.store = 0;  // orders: the next request begins with what is stored, and mustn't repeat them
  return done;
}

}  // namespace

BOOL TimingAdjust(CDisplayConfig* config, CDisplayHead* head, const TimingParameters& record) {
  CPdev* pdev = DisplayHeadPdev(head);
  // The type has to be checked before the cast below, which checks nothing itself.
  if (!config || config->type != kConfigTimings || !pdev || record.output >= kOutputs) return FALSE;
  return static_cast<CDisplayConfigType17*>(config)->Adjust(head, pdev, record);
}

CDisplayConfig* TimingConfigNew(CDisplayHead* head) { return new CDisplayConfigType17(head); }

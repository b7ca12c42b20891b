/*
 * Serves utilities' requests about display timings. A handler unpacks the request's fields,
 * describes the head to the miniport and copies the miniport's answer into the reply. The
 * description comes from the live head, from a trial copy that has taken the asked mode, or, for a
 * head that spans both, from the desktop found through its partner. Most failures still return
 * kServed and show only in the reply words, which start as zeros. Setting a preferred timing also
 * commits a display change, and puts the earlier values back when that fails.
 */
#include "driver/escape/timing_requests.h"

#include "driver/core/requests.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_change.h"
#include "driver/display/head_queries.h"
#include "driver/escape/display_features.h"
#include "driver/escape/working_head.h"

namespace {

struct ModeWords { uint32_t width, height, bitsPerPixel; };
// TimingOfMode replies with one of these to name its source. TryModeTiming takes the first two as
// the kind of its request, and treats other values as kind 0.
constexpr uint32_t kByMode = 512, kByOutput = 32, kByBlock = 16;

// The desktop that both heads show, when one spans them. FALSE: there is none.
BOOL FindSpanned(CPdev* pdev, CDisplayConfig** desktop) {
  // Without a partner `desktop` isn't written, so callers look at it only after TRUE.
  const CDisplayHead* partner = DisplayPartnerHead(pdev->displayConfigs, pdev->displayHead);
  return partner && DisplayFindConfig(pdev->displayConfigs, partner, kConfigDesktop, desktop);
}

// Changes the head it is given, so callers pass a trial copy. That is null when there was no
// memory for one, which counts as a mode that can't be shown.
BOOL TryMode(CPdev* pdev, CDisplayHead* copy, const ModeWords& mode) {
  ModeSetParameters wanted = {};
  wanted.width = mode.width;
  wanted.height = mode.height;
  wanted.bitsPerPixel = mode.bitsPerPixel;
  return copy && DisplayApplyConfig(pdev->displayConfigs, copy, kConfigModeSet, &wanted);
}

// How the head would show a mode. FALSE: it can't.
BOOL HeadTrialBlock(CPdev* pdev, const ModeWords& mode, QueryTimingRequest* question) {
  // The copy is deleted on return, so the question is filled in before that.
  const WorkingHead copy(pdev, TRUE, pdev->displayHead);
  if (!TryMode(pdev, copy.Get(), mode)) return FALSE;
  question->config = copy.Get()->currentBlock;
  question->mode = copy.Get()->layoutMode;
  return TRUE;
}

// Block, mode and spanning word of a request about timings. A head that spans both takes those of its partner's
// desktop. FALSE when there is none.
template <class Request>
BOOL DescribeHead(CPdev* pdev, Request* request) {
  // A template because the requests to apply and to adjust a timing share these field names.
  // Without spanning, `timingWord` and `timing` stay as the caller left them.
  const CDisplayHead* head = pdev->displayHead;
  request->config = head->currentBlock;
  request->mode = head->currentMode;
  if (!head->spanningOwner) return TRUE;

  CDisplayConfig* desktop;
  if (!FindSpanned(pdev, &desktop)) return FALSE;
  const COutputInformation information(pdev, 1);
  if (!information) return FALSE;
  request->config = desktop->block;
  request->mode = desktop->mode;
  request->timingWord = 1;
  // Adds above the low four bits: a spanning value of 1 adds 16, 2 adds 32. The caller's timing
  // must be in the request before this runs, or copying it in later would wipe the sum.
  request->timing.words[15] += information->spanning << 4;
  return TRUE;
}

}  // namespace

// ---- Timings of modes -----------------------------------------------------------------------------------------------

uint32_t ReadOutputOption(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  constexpr uint32_t kTimings = 7, kMostTimings = 256;
  const CDisplayHead* head = pdev->displayHead;
  reply->words[1] = MiniportGetHeadParam(pdev, kParameterOutputOption, head->headIndex) != 0;
  // The first entry that fails or isn't valid ends the list, and the limit ends the loop if none
  // does.
  for (uint32_t i = 0; i < kMostTimings; ++i) {
    const ListedTimingRequest question = {kTimings, i};
    ListedTimingReply listed = {};
    if (!MiniportRequest232028(&pdev->miniport, &question, &listed) || !listed.valid) break;
    const OfferTimingRequest offer = {{listed.words[0], listed.words[1], listed.words[2]}, head->headIndex,
                                      *DisplayHeadOutputTable(pdev->displayHead)};
    OfferTimingReply answer = {};
    // A refused timing only moves the search on. One accepted timing is enough to set the first
    // reply word.
    if (!MiniportRequest23211C(&pdev->miniport, &offer, &answer) || !answer.status) continue;
    reply->words[0] = 1;
    break;
  }
  return kServed;
}

// The index goes to the miniport as it came. Where no valid entry answers, the first reply word
// stays 0, which tells a caller who counts upwards to stop.
uint32_t MonitorMode(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  constexpr uint32_t kModes = 3;
  const ListedTimingRequest question = {kModes, request.fields[0]};
  ListedTimingReply listed = {};
  if (!MiniportRequest232028(&pdev->miniport, &question, &listed) || !listed.valid) return kServed;
  reply->words[0] = 1;
  reply->words[1] = listed.words[0];
  reply->words[2] = listed.words[1];
  return kServed;
}

uint32_t TryModeTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { ModeWords mode; uint32_t reserved24, kind; TimingRecord timing; };
  struct Question { ModeWords mode; uint32_t head; OutputTable outputs; TimingRecord timing; uint32_t kind; };
  // The struct is declared here but read by the miniport, so the order and size of its fields must
  // stay as they are.
  static_assert(sizeof(Question) == 208);
  const auto& asked = request.As<Fields>();
  CDisplayHead* head = pdev->displayHead;
  const BOOL spans = head->spanningOwner != 0;
  // A head that doesn't span must first take the mode on a copy. One that spans skips this, as its
  // size is replaced by the desktop's below.
  if (asked.kind == kByMode && !spans) {
    const WorkingHead copy(pdev, TRUE, head);
    if (!TryMode(pdev, copy.Get(), asked.mode)) return kServed;
  }
  Question question = {asked.mode, head->headIndex, *DisplayHeadOutputTable(head), asked.timing, 0};
  // Kind 512 becomes 1. Kind 32 becomes 14 on a spanning head and 6 on another. The rest become 0.
  question.kind = asked.kind == kByMode ? 1 : asked.kind != kByOutput ? 0 : spans ? 14 : 6;
  if (spans) {
    CDisplayConfig* desktop;
    if (!FindSpanned(pdev, &desktop)) return kServed;
    const COutputInformation information(pdev, 1);
    if (!information) return kServed;
    // Only width and height come from the desktop. The depth stays as asked, unlike in
    // DescribeHead, which takes the whole mode.
    question.mode.width = desktop->mode.width;
    question.mode.height = desktop->mode.height;
    question.head = 1;
    question.timing.words[15] += information->spanning << 4;
  }
  uint32_t answer = 0;
  reply->words[0] = MiniportRequest232120(&pdev->miniport, &question, &answer) && answer;
  return kServed;
}

// Asks for an offered timing first, and only if that lacks its first twelve words asks by
// configuration block. The reply is the source, then up to sixteen timing words.
uint32_t TimingOfMode(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { ModeWords mode; uint32_t flags; };
  constexpr uint32_t kModeWords = 12, kAllWords = 16;
  const auto& asked = request.As<Fields>();
  CDisplayHead* head = pdev->displayHead;
  reply->words[0] = kByMode;
  CDisplayConfig* desktop = nullptr;
  if (head->spanningOwner && !FindSpanned(pdev, &desktop)) return kServed;

  OfferTimingRequest offer = {};
  // With bit 0 set the offer goes out with zeros for mode, head and outputs, unless a spanned
  // desktop fills in the first four words below.
  if (!(asked.flags & 1)) {
    offer = {{asked.mode.width, asked.mode.height, asked.mode.bitsPerPixel}, head->headIndex,
             *DisplayHeadOutputTable(head)};
  }
  if (desktop) {
    const ModeRecord& mode = desktop->mode;
    // Overwrites the mode and the head at the start of the offer, sixteen bytes in all, and leaves
    // the output table behind them alone.
    const uint32_t words[] = {mode.width, mode.height, mode.bitsPerPixel, 1};
    MemCopyBytes(&offer, words, sizeof words);
  }
  OfferTimingReply answer = {};
  if (MiniportRequest23211C(&pdev->miniport, &offer, &answer) && answer.status) {
    // Bit 0 wins over bit 1: flags 3 and 0 both give 512, flags 2 gives 32.
    reply->words[0] = answer.flags & 1 ? kByMode : answer.flags & 2 ? kByOutput : kByMode;
    // Timing words 12 to 15 land in reply words 13 to 16. They are copied before the test of bit
    // 2, so they are kept even when the first twelve must come from the second question.
    if (answer.flags & 8) MemCopyBytes(&reply->words[1 + kModeWords], &answer.timing.words[kModeWords], 16);
    if (answer.flags & 4) {
      MemCopyBytes(&reply->words[1], answer.timing.words, 4 * kModeWords);
      return kServed;
    }
  }

  const CArenaBlock<QueryTimingRequest> question(pdev);
  if (!question) return kServed;
  if (desktop) {
    question->config = desktop->block;
    question->mode = desktop->mode;
    question->timingWord = 1;
  } else if (!HeadTrialBlock(pdev, asked.mode, &*question)) {
    return kServed;
  }
  question->refresh = 0xFFFFFFFF;  // the mode's own
  TimingReply timing = {};
  reply->words[0] = kByBlock;
  if (!MiniportRequest232014(&pdev->miniport, &*question, &timing)) return kServed;
  // Twelve words leave the last four from the offer in place. For a spanned desktop all sixteen
  // come from this answer and replace them.
  if (timing.valid) MemCopyBytes(&reply->words[1], timing.timing.words, 4 * (desktop ? kAllWords : kModeWords));
  else reply->words[0] = kByMode;
  return kServed;
}

// One of the rates that the mode offers.
uint32_t TimingOfRate(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { ModeWords mode; uint32_t reserved24, index; };
  struct Answer { uint32_t isThere; TimingRecord timing; };
  const auto& asked = request.As<Fields>();
  const CArenaBlock<QueryTimingRequest> question(pdev);
  if (!question) return kServed;
  CDisplayConfig* shown;
  // What is shown goes before what is asked: the request's mode counts only when the head has no
  // current configuration and, on head 0, no spanned desktop is found either.
  if ((DisplayCurrentConfig(pdev->displayConfigs, pdev->displayHead, &shown) && shown) ||
      (!pdev->displayHead->headIndex && FindSpanned(pdev, &shown))) {
    question->config = shown->block;
    question->mode = shown->mode;
  } else if (!HeadTrialBlock(pdev, asked.mode, &*question)) {
    return kServed;
  }
  const ModeRecord& mode = question->mode;
  // The count says how many rates are filled in, and the size keeps the index within the array. As
  // a number of entries, sizeof is right only while a rate takes one byte.
  if (asked.index >= mode.refreshCount || asked.index >= sizeof mode.refreshRates) return kServed;
  question->refresh = mode.refreshRates[asked.index];
  TimingReply timing = {};
  if (!MiniportRequest232014(&pdev->miniport, &*question, &timing) || !timing.valid) return kServed;
  // Keeps the low four bits only: 0x3C becomes 12.
  timing.timing.words[11] &= 15;
  reply->As<Answer>() = {1, timing.timing};
  return kServed;
}

uint32_t SetMonitorTimings(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Entry { uint32_t words[6]; };
  struct Table { uint32_t head; Entry entries[32]; };
  // 4 bytes for the head and 32 entries of 24 bytes each.
  static_assert(sizeof(Table) == 772);
  struct Fields { Entry entries[32]; };
  const auto& asked = request.As<Fields>();
  const CArenaBlock<Table> table(pdev);
  if (!table) return kServed;
  table->head = pdev->displayHead->headIndex;
  // The list ends at the first entry whose word 4 is zero, or after 32. That word becomes the
  // first of the table's entry.
  for (uint32_t i = 0; i < 32 && asked.entries[i].words[4]; ++i) {
    const uint32_t* e = asked.entries[i].words;
    // Swaps the first and last pairs and keeps the middle one: a b c d e f becomes e f c d a b.
    table->entries[i] = {{e[4], e[5], e[2], e[3], e[0], e[1]}};
  }
  uint32_t answer = 0;
  reply->words[0] = MiniportRequest232080(&pdev->miniport, &*table, &answer) && answer;
  return kServed;
}

// Checks a timing against the current mode with another width and height. Depth and the rest of
// the mode stay as shown.
uint32_t TrySizeTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t width, height, reserved20[2]; TimingRecord timing; };
  const auto& asked = request.As<Fields>();
  const CArenaBlock<CheckTimingRequest> question(pdev);
  if (!question) return kServed;
  question->config = pdev->displayHead->currentBlock;
  question->mode = pdev->displayHead->currentMode;
  question->mode.width = asked.width;
  question->mode.height = asked.height;
  question->timing = asked.timing;
  question->timingWord = pdev->displayHead->headIndex;
  CheckTimingReply answer = {};
  if (MiniportRequest232020(&pdev->miniport, &*question, &answer)) reply->words[0] = answer.status;
  return kServed;
}

// ---- Timings of the mode that is shown ------------------------------------------------------------------------------

uint32_t TryTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t reserved12[4]; TimingRecord timing; };
  const CArenaBlock<CheckTimingRequest> question(pdev);
  if (!question) return kServed;
  question->config = pdev->displayHead->currentBlock;
  question->mode = pdev->displayHead->currentMode;
  question->timing = request.As<Fields>().timing;
  question->timingWord = pdev->headIndex;
  CheckTimingReply answer = {};
  // Gives back `word` of the answer, where TrySizeTiming gives `status`.
  if (MiniportRequest232020(&pdev->miniport, &*question, &answer)) reply->words[0] = answer.word;
  return kServed;
}

uint32_t SetTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const CArenaBlock<ApplyTimingRequest> question(pdev);
  if (!question) return kServed;
  // Comes before DescribeHead, which may add to the timing's last word.
  question->timing = request.As<TimingRecord>();
  uint32_t done = 0;
  // Three steps must succeed in turn: describing the head, the call itself, and the miniport's
  // word that it is done. Only then is the view recentred and 1 replied.
  if (!DescribeHead(pdev, &*question) || !MiniportRequest232018(&pdev->miniport, &*question, &done) || !done)
    return kServed;
  HeadViewRecenter(pdev, 1);
  reply->words[0] = 1;
  return kServed;
}

uint32_t AdjustedTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields {
    uint32_t width, height, bitsPerPixel;
    uint32_t reserved24;
    uint32_t adjustment, argument;
    TimingRecord timing;
  };
  struct Answer { uint32_t valid; TimingRecord timing; };
  const auto& asked = request.As<Fields>();
  const CArenaBlock<AdjustTimingRequest> question(pdev);
  if (!question) return kServed;
  question->timing = asked.timing;
  if (!DescribeHead(pdev, &*question)) return kServed;
  // These must follow DescribeHead, which writes the whole mode and would undo them.
  question->mode.width = asked.width;
  question->mode.height = asked.height;
  question->mode.bitsPerPixel = asked.bitsPerPixel;
  question->adjustment = asked.adjustment;
  question->argument = asked.argument;
  TimingReply answer = {};
  if (MiniportRequest23201C(&pdev->miniport, &*question, &answer) && answer.valid)
    reply->As<Answer>() = {1, answer.timing};
  return kServed;
}

// ---- Preferred timings ----------------------------------------------------------------------------------------------

namespace {

uint32_t SetPreferredTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t width, height, refresh; };
  const auto& asked = request.As<Fields>();
  CDisplayHead* head = pdev->displayHead;
  if (head->spanningOwner) return kServed;
  // The head, then the present width, height and refresh: the same layout as `timing`, so that it
  // can be sent to undo the change.
  uint32_t before[4] = {pdev->headIndex};
  {
    const COutputInformation information(pdev, pdev->headIndex);
    if (!information) return kRequestFailed;
    // Copies three words in one go, so preferredWidth, preferredHeight and preferredRefresh must
    // stay next to each other in this order.
    MemCopyBytes(before + 1, &information->preferredWidth, 12);
    // The same values again count as success, without a new commit or broadcast.
    if (information->preferredWidth == asked.width && information->preferredHeight == asked.height &&
        information->preferredRefresh == asked.refresh) {
      reply->words[0] = 1;
      return kServed;
    }
  }
  const uint32_t timing[] = {pdev->headIndex, asked.width, asked.height, asked.refresh};
  uint32_t accepted = 0;
  // Nothing has changed in the driver yet, so there is nothing to undo here.
  if (!MiniportRequest2320A0(&pdev->miniport, timing, &accepted) || !accepted) return kRequestFailed;

  head->changeFlags = kChangeOutputs;
  uint32_t flags = 0;
  DisplayChangeFlags(pdev, head, &flags, &pdev->pendingChange.flags);
  TakePending(head);
  // Saved after TakePending, so a failed commit restores what that call left.
  const auto news = pdev->pendingChange;
  pdev->pendingChange = {flags, asked.width, asked.height, 0, 0};
  if (DisplayConfigCommit(pdev, head, flags)) {
    reply->words[0] = NotifyBroadcast(pdev->notifyList, kEventDisplayChanged);
  } else {
    // Else the next one who asks for it hears that it is set already.
    MiniportRequest2320A0(&pdev->miniport, before, &accepted);
    // Otherwise the refused size would stay pending.
    pdev->pendingChange = news;
  }
  return kServed;
}

// Takes the first source that has a width: the preferred timing, then timing2, then timing1. With
// none of them, or without output information, the answer is 2048 by 1536 at 60.
uint32_t PreferredTiming(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  struct Answer { uint32_t width, height, isType3, reserved12, refresh, outputType, words[4]; };
  static_assert(sizeof(Answer) == 40);
  auto& answer = reply->As<Answer>();
  answer = {2048, 1536, 0, 0, 60, 0, {}};
  const COutputInformation information(pdev, pdev->headIndex);
  if (!information) return kServed;
  const OutputInformation& output = *information;
  const uint32_t *first = output.timing1, *second = output.timing2;
  if (output.preferredWidth) {
    answer = {output.preferredWidth, output.preferredHeight, 0, 0, output.preferredRefresh, 0, {}};
  } else if (second[0]) {
    answer = {second[0], second[1], 0, 0, second[3], 0, {output.usesWideFormat, output.word108, second[2], 0}};
  } else if (first[0]) {
    answer = {first[0], first[1], 0, 0, first[3], 0, {first[4], first[5], first[2], first[6]}};
  }
  // Set last, because each assignment above replaces the whole answer and zeroes these two.
  answer.isType3 = output.isType3;
  answer.outputType = output.outputType;
  return kServed;
}

uint32_t ListedTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Answer { uint32_t isFound, width, height, refresh; };
  const CArenaBlock<ConfigModeRequest> question(pdev);
  if (!question) return kServed;
  question->block = pdev->displayHead->currentBlock;
  // Counts rates across the 32-bit modes. With 3 rates in the first and 2 in the second, index 4
  // passes the first, leaves 1, and finds the second rate of the second.
  uint32_t left = request.fields[0];
  // Each size comes once a depth, with all its rates.
  for (ConfigModeReply listed; ConfigBlockCache(pdev, *question, &listed) && listed.valid; ++question->index) {
    const ModeRecord& mode = listed.mode;
    if (mode.bitsPerPixel != 32) continue;
    if (left < mode.refreshCount && left < sizeof mode.refreshRates) {
      reply->As<Answer>() = {1, mode.width, mode.height, mode.refreshRates[left]};
      break;
    }
    left -= mode.refreshCount;
  }
  return kServed;
}

}  // namespace

// ServeUtilityRequest checks the device before it calls one of these, so they use the head and the
// configurations without null checks.
uint32_t UtilEscOutputTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kSetPreferredTiming, SetPreferredTiming},
      {kAskPreferredTiming, PreferredTiming},
      {kAskListedTiming, ListedTiming},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

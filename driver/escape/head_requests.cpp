// Utilities follow a head, steer its zoom, keep values with the miniport, and ask what its monitor can show.
#include "driver/core/requests.h"
#include "driver/display/config_manager.h"
#include "driver/display/display_change.h"
#include "driver/display/head_queries.h"
#include "driver/display/pan_viewport.h"
#include "driver/escape/utility_service.h"
#include "driver/escape/working_head.h"

namespace {

// ---- Events -----------------------------------------------------------------------------------------------------------

constexpr uint32_t kEventHead = 1, kEventView = 16, kEventCentred = 32;

BOOL Register(CPdev* pdev, BOOL on, uint32_t events, uint32_t key, uint32_t event) {
  const HANDLE handle = reinterpret_cast<HANDLE>(uintptr_t{event});
  return on ? NotifyRegisterEvent(pdev->notifyList, events, pdev, key, handle)
            : NotifyUnregisterExact(pdev->notifyList, events, key, handle);
}

struct EventFields { uint32_t key, reserved16[3], isOn, event; };

uint32_t FollowView(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const auto& asked = request.As<EventFields>();
  if (request.inputBytes == 36 && request.outputBytes == 4)
    reply->words[0] = Register(pdev, asked.isOn != 0, kEventView, asked.key, asked.event);
  return kServed;
}

uint32_t FollowHead(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const auto& asked = request.As<EventFields>();
  reply->words[0] = Register(pdev, asked.isOn != 0, kEventHead, asked.key, asked.event);
  return kServed;
}

// ---- Zoom -------------------------------------------------------------------------------------------------------------

BOOL ApplyZoom(CPdev* pdev, ZoomParameters zoom) {
  return DisplayApplyOrKeep(pdev->displayConfigs, pdev->displayHead, kConfigZoom, &zoom);
}

void RepeatPointer(CPdev* pdev) {
  const POINTL at = pdev->displayHead->pointer;
  DisplayHeadNotifyConfigs(pdev->displayConfigs, pdev->displayHead, at.x, at.y);
}

uint32_t CentreView(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t key, reserved16[2], isCentred, event; };
  if (request.inputBytes != 32 || request.outputBytes != 4) return kServed;
  const auto& asked = request.As<Fields>();
  ZoomParameters zoom = pdev->displayHead->parameters.zoom;
  zoom.centred = asked.isCentred;
  if (!ApplyZoom(pdev, zoom)) return kServed;
  Register(pdev, asked.isCentred != 0, kEventCentred, asked.key, asked.event);
  RepeatPointer(pdev);
  reply->words[0] = 1;
  return kServed;
}

uint32_t IsViewCentred(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  reply->words[0] = pdev->displayHead->parameters.zoom.centred;
  return kServed;
}

uint32_t SetPanMode(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  ZoomParameters zoom = pdev->displayHead->parameters.zoom;
  zoom.panMode = request.fields[0] ? kPanCentred : kPanAtEdge;
  if (!ApplyZoom(pdev, zoom)) return kServed;
  RepeatPointer(pdev);
  reply->words[0] = 1;
  return kServed;
}

uint32_t ReadPanMode(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  reply->words[0] = pdev->displayHead->parameters.zoom.panMode == kPanCentred;
  return kServed;
}

// ---- Values -----------------------------------------------------------------------------------------------------------

constexpr uint32_t kKeyBytes = 64, kNameBytes = 128;
struct ValueName { alignas(4) char text[kNameBytes]; };
struct ValueSection { alignas(4) char text[kKeyBytes]; };

template <class Request>
void NameValue(Request* request, const char* section, const char* name, uint32_t selector1, uint32_t selector2) {
  for (uint32_t i = 0; i < kKeyBytes && section[i]; ++i) request->key[i] = section[i];
  for (uint32_t i = 0; i < kNameBytes && name[i]; ++i) request->key[kKeyBytes + i] = name[i];
  request->selector1 = selector1;
  request->selector2 = selector2;
}
constexpr uint32_t kUtilitySelector1 = 2, kUtilitySelector2 = 4;

uint32_t WriteValue(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t reserved12; ValueName name; ValueSection section; uint8_t data[1024]; uint32_t bytes; };
  const auto& asked = request.As<Fields>();
  if (asked.bytes > sizeof asked.data) return kServed;
  const CArenaBlock<ValueWriteRequest> question(pdev);
  if (!question) return kServed;
  NameValue(&*question, asked.section.text, asked.name.text, kUtilitySelector1, kUtilitySelector2);
  MemCopyBytes(question->data, asked.data, asked.bytes);
  question->bytes = asked.bytes;
  uint32_t status = 0;
  reply->words[0] = MiniportWriteValue(&pdev->miniport, &*question, &status) && status == 0;
  return kServed;
}

uint32_t ReadValue(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { ValueName name; ValueSection section; };
  struct Answer { uint8_t data[1024]; uint32_t bytes, isRead; };
  const auto& asked = request.As<Fields>();
  ValueReadRequest question = {};
  NameValue(&question, asked.section.text, asked.name.text, kUtilitySelector1, kUtilitySelector2);
  question.maximumBytes = sizeof(Answer::data);
  const CArenaBlock<ValueReadReply> value(pdev);
  if (!value || !MiniportReadValue(&pdev->miniport, &question, &*value) || value->status) return kServed;
  auto& answer = reply->As<Answer>();
  answer.bytes = value->bytes < sizeof answer.data ? value->bytes : sizeof answer.data;
  MemCopyBytes(answer.data, value->data, answer.bytes);
  answer.isRead = 1;
  return kServed;
}

// ---- Monitor ----------------------------------------------------------------------------------------------------------

struct Identity { uint32_t texts[2][16]; };
constexpr const char* kIdentityNames[] = {"ZelmorManufacturer", "ZelmorModel"};

uint32_t IdentitySelector(const CPdev* pdev) { return pdev->displayHead->headIndex == 1 ? 7 : 6; }

BOOL StoreIdentity(CPdev* pdev, const Identity& identity) {
  for (uint32_t i = 0; i < 2; ++i) {
    const CArenaBlock<ValueWriteRequest> question(pdev);
    if (!question) return FALSE;
    NameValue(&*question, "", kIdentityNames[i], 1, IdentitySelector(pdev));
    MemCopyBytes(question->data, identity.texts[i], sizeof identity.texts[i]);
    question->bytes = sizeof identity.texts[i];
    uint32_t status = 0;
    if (!MiniportWriteValue(&pdev->miniport, &*question, &status) || status) return FALSE;
  }
  return TRUE;
}

uint32_t WriteIdentity(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  reply->words[0] = StoreIdentity(pdev, request.As<Identity>());
  return kServed;
}

uint32_t ReadIdentity(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  struct Answer { uint32_t isRead; Identity identity; };
  auto& answer = reply->As<Answer>();
  for (uint32_t i = 0; i < 2; ++i) {
    ValueReadRequest question = {};
    NameValue(&question, "", kIdentityNames[i], 1, IdentitySelector(pdev));
    question.maximumBytes = sizeof answer.identity.texts[i];
    const CArenaBlock<ValueReadReply> value(pdev);
    if (!value || !MiniportReadValue(&pdev->miniport, &question, &*value) || value->status) return kServed;
    MemCopyBytes(answer.identity.texts[i], value->data,
                 value->bytes < question.maximumBytes ? value->bytes : question.maximumBytes);
  }
  answer.isRead = 1;
  return kServed;
}

uint32_t ChooseOption(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  reply->words[0] = HeadOutputOptionSend(pdev, request.fields[0], pdev->displayHead->headIndex);
  return kServed;
}

// Another monitor may hang there than the one that the stored names belong to.
uint32_t CheckMonitor(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  struct Question { uint32_t head; OutputTable outputs; };
  static_assert(sizeof(Question) == 128);
  HeadOutputOptionSend(pdev, 0, pdev->displayHead->headIndex);
  const Question question = {pdev->displayHead->headIndex, *DisplayHeadOutputTable(pdev->displayHead)};
  uint32_t isOther = 0;
  if (!MiniportMonitorCheck(&pdev->miniport, &question, &isOther)) return kServed;
  reply->words[0] = !isOther || StoreIdentity(pdev, {});
  return kServed;
}

// ---- Timings ----------------------------------------------------------------------------------------------------------

uint32_t HasTimings(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  constexpr uint32_t kTimings = 7, kMostTimings = 256;
  const CDisplayHead* head = pdev->displayHead;
  reply->words[1] = MiniportGetHeadParam(pdev, kParameterOutputOption, head->headIndex) != 0;
  for (uint32_t i = 0; i < kMostTimings; ++i) {
    const ListedTimingRequest question = {kTimings, i};
    ListedTimingReply listed = {};
    if (!MiniportRequest232028(&pdev->miniport, &question, &listed) || !listed.valid) break;
    const OfferTimingRequest offer = {{listed.words[0], listed.words[1], listed.words[2]}, head->headIndex,
                                      *DisplayHeadOutputTable(pdev->displayHead)};
    OfferTimingReply answer = {};
    if (!MiniportRequest23211C(&pdev->miniport, &offer, &answer) || !answer.status) continue;
    reply->words[0] = 1;
    break;
  }
  return kServed;
}

uint32_t ListedTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  constexpr uint32_t kModes = 3;
  const ListedTimingRequest question = {kModes, request.fields[0]};
  ListedTimingReply listed = {};
  if (!MiniportRequest232028(&pdev->miniport, &question, &listed) || !listed.valid) return kServed;
  reply->words[0] = 1;
  reply->words[1] = listed.words[0];
  reply->words[2] = listed.words[1];
  return kServed;
}

struct ModeWords { uint32_t width, height, bitsPerPixel; };
constexpr uint32_t kByMode = 512, kByOutput = 32, kByBlock = 16;

// The desktop that both heads show, when one spans them. FALSE: there is none.
BOOL FindSpanned(CPdev* pdev, CDisplayConfig** desktop) {
  const CDisplayHead* partner = DisplayPartnerHead(pdev->displayConfigs, pdev->displayHead);
  return partner && DisplayFindConfig(pdev->displayConfigs, partner, kConfigDesktop, desktop);
}

BOOL TryMode(CPdev* pdev, CDisplayHead* copy, const ModeWords& mode) {
  ModeSetParameters wanted = {};
  wanted.width = mode.width;
  wanted.height = mode.height;
  wanted.bitsPerPixel = mode.bitsPerPixel;
  return copy && DisplayApplyConfig(pdev->displayConfigs, copy, kConfigModeSet, &wanted);
}

// How the head would show a mode. FALSE: it can't.
BOOL DescribeMode(CPdev* pdev, const ModeWords& mode, QueryTimingRequest* question) {
  const WorkingHead copy(pdev, TRUE, pdev->displayHead);
  if (!TryMode(pdev, copy.Get(), mode)) return FALSE;
  question->config = copy.Get()->currentBlock;
  question->mode = copy.Get()->layoutMode;
  return TRUE;
}

uint32_t TestMode(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { ModeWords mode; uint32_t reserved24, kind; TimingRecord timing; };
  struct Question { ModeWords mode; uint32_t head; OutputTable outputs; TimingRecord timing; uint32_t kind; };
  static_assert(sizeof(Question) == 208);
  const auto& asked = request.As<Fields>();
  CDisplayHead* head = pdev->displayHead;
  const BOOL spans = head->spanningOwner != 0;
  if (asked.kind == kByMode && !spans) {
    const WorkingHead copy(pdev, TRUE, head);
    if (!TryMode(pdev, copy.Get(), asked.mode)) return kServed;
  }
  Question question = {asked.mode, head->headIndex, *DisplayHeadOutputTable(head), asked.timing, 0};
  question.kind = asked.kind == kByMode ? 1 : asked.kind != kByOutput ? 0 : spans ? 14 : 6;
  if (spans) {
    CDisplayConfig* desktop;
    if (!FindSpanned(pdev, &desktop)) return kServed;
    const COutputInformation information(pdev, 1);
    if (!information) return kServed;
    question.mode.width = desktop->mode.width;
    question.mode.height = desktop->mode.height;
    question.head = 1;
    question.timing.words[15] += information->spanning << 4;
  }
  uint32_t answer = 0;
  reply->words[0] = MiniportRequest232120(&pdev->miniport, &question, &answer) && answer;
  return kServed;
}

uint32_t CurrentTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { ModeWords mode; uint32_t flags; };
  constexpr uint32_t kModeWords = 12, kAllWords = 16;
  const auto& asked = request.As<Fields>();
  CDisplayHead* head = pdev->displayHead;
  reply->words[0] = kByMode;
  CDisplayConfig* desktop = nullptr;
  if (head->spanningOwner && !FindSpanned(pdev, &desktop)) return kServed;

  OfferTimingRequest offer = {};
  if (!(asked.flags & 1))
    offer = {{asked.mode.width, asked.mode.height, asked.mode.bitsPerPixel}, head->headIndex, *DisplayHeadOutputTable(head)};
  if (desktop) {
    const ModeRecord& mode = desktop->mode;
    const uint32_t words[] = {mode.width, mode.height, mode.bitsPerPixel, 1};
    MemCopyBytes(&offer, words, sizeof words);
  }
  OfferTimingReply answer = {};
  if (MiniportRequest23211C(&pdev->miniport, &offer, &answer) && answer.status) {
    reply->words[0] = answer.flags & 1 ? kByMode : answer.flags & 2 ? kByOutput : kByMode;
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
  } else if (!DescribeMode(pdev, asked.mode, &*question)) {
    return kServed;
  }
  question->refresh = 0xFFFFFFFF;  // the mode's own
  TimingReply timing = {};
  reply->words[0] = kByBlock;
  if (!MiniportRequest232014(&pdev->miniport, &*question, &timing)) return kServed;
  if (timing.valid) MemCopyBytes(&reply->words[1], timing.timing.words, 4 * (desktop ? kAllWords : kModeWords));
  else reply->words[0] = kByMode;
  return kServed;
}

// One of the rates that the mode offers.
uint32_t TimingOfMode(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { ModeWords mode; uint32_t reserved24, index; };
  struct Answer { uint32_t isThere; TimingRecord timing; };
  const auto& asked = request.As<Fields>();
  const CArenaBlock<QueryTimingRequest> question(pdev);
  if (!question) return kServed;
  CDisplayConfig* shown;
  if ((DisplayCurrentConfig(pdev->displayConfigs, pdev->displayHead, &shown) && shown) ||
      (!pdev->displayHead->headIndex && FindSpanned(pdev, &shown))) {
    question->config = shown->block;
    question->mode = shown->mode;
  } else if (!DescribeMode(pdev, asked.mode, &*question)) {
    return kServed;
  }
  const ModeRecord& mode = question->mode;
  if (asked.index >= mode.refreshCount || asked.index >= sizeof mode.refreshRates) return kServed;
  question->refresh = mode.refreshRates[asked.index];
  TimingReply timing = {};
  if (!MiniportRequest232014(&pdev->miniport, &*question, &timing) || !timing.valid) return kServed;
  timing.timing.words[11] &= 15;
  reply->As<Answer>() = {1, timing.timing};
  return kServed;
}

uint32_t SendTimings(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Entry { uint32_t words[6]; };
  struct Table { uint32_t head; Entry entries[32]; };
  static_assert(sizeof(Table) == 772);
  struct Fields { Entry entries[32]; };
  const auto& asked = request.As<Fields>();
  const CArenaBlock<Table> table(pdev);
  if (!table) return kServed;
  table->head = pdev->displayHead->headIndex;
  for (uint32_t i = 0; i < 32 && asked.entries[i].words[4]; ++i) {
    const uint32_t* e = asked.entries[i].words;
    table->entries[i] = {{e[4], e[5], e[2], e[3], e[0], e[1]}};
  }
  uint32_t answer = 0;
  reply->words[0] = MiniportRequest232080(&pdev->miniport, &*table, &answer) && answer;
  return kServed;
}

uint32_t CheckTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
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

}  // namespace

uint32_t UtilEscHeadState(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kFollowView, FollowView},
      {kSetViewCentred, CentreView},
      {kAskViewCentred, IsViewCentred},
      {kSetValue, WriteValue},
      {kAskValue, ReadValue},
      {kAskOutputOption, HasTimings},
      {kSetOutputOption, ChooseOption},
      {kTryModeTiming, TestMode},
      {kAskModeTiming, CurrentTiming},
      {kCheckMonitor, CheckMonitor},
      {kAskMonitorMode, ListedTiming},
      {kAskRateTiming, TimingOfMode},
      {kSetPanMode, SetPanMode},
      {kAskPanMode, ReadPanMode},
      {kSetMonitorNames, WriteIdentity},
      {kAskMonitorNames, ReadIdentity},
      {kFollowHead, FollowHead},
      {kSetMonitorTimings, SendTimings},
      {kTrySizeTiming, CheckTiming},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

// Utilities follow a head, steer its zoom, keep values with the miniport, and ask what its monitor can show.
#include "driver/core/requests.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_change.h"
#include "driver/display/pan_viewport.h"
#include "driver/escape/timing_requests.h"

namespace {

// ---- Events ---------------------------------------------------------------------------------------------------------

BOOL Register(CPdev* pdev, BOOL on, uint32_t events, uint32_t key, uint32_t event) {
  const HANDLE handle = reinterpret_cast<HANDLE>(uintptr_t{event});
  return on ? NotifyRegisterEvent(pdev->notifyList, events, pdev, key, handle)
            : NotifyUnregisterExact(pdev->notifyList, events, key, handle);
}

struct EventFields { uint32_t key, reserved16[3], isOn, event; };

uint32_t FollowView(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const auto& asked = request.As<EventFields>();
  if (request.inputBytes == 36 && request.outputBytes == 4)
    reply->words[0] = Register(pdev, asked.isOn != 0, kEventZoomMoved, asked.key, asked.event);
  return kServed;
}

uint32_t FollowHead(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const auto& asked = request.As<EventFields>();
  reply->words[0] = Register(pdev, asked.isOn != 0, kEventHead, asked.key, asked.event);
  return kServed;
}

// ---- Zoom -----------------------------------------------------------------------------------------------------------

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

// ---- Values ---------------------------------------------------------------------------------------------------------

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

// ---- Monitor --------------------------------------------------------------------------------------------------------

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

}  // namespace

uint32_t UtilEscHeadState(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kFollowView, FollowView},
      {kSetViewCentred, CentreView},
      {kAskViewCentred, IsViewCentred},
      {kSetValue, WriteValue},
      {kAskValue, ReadValue},
      {kAskOutputOption, ReadOutputOption},
      {kSetOutputOption, ChooseOption},
      {kTryModeTiming, TryModeTiming},
      {kAskModeTiming, TimingOfMode},
      {kCheckMonitor, CheckMonitor},
      {kAskMonitorMode, MonitorMode},
      {kAskRateTiming, TimingOfRate},
      {kSetPanMode, SetPanMode},
      {kAskPanMode, ReadPanMode},
      {kSetMonitorNames, WriteIdentity},
      {kAskMonitorNames, ReadIdentity},
      {kFollowHead, FollowHead},
      {kSetMonitorTimings, SetMonitorTimings},
      {kTrySizeTiming, TrySizeTiming},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

// Utilities that talk to the miniport: the driver hands their words on, and follows what changes of the display.
#include "driver/core/requests.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_change.h"
#include "driver/escape/display_features.h"
#include "driver/escape/utility_service.h"

namespace {

struct Words3 { uint32_t words[3]; };

uint32_t PassOn(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  if (request.inputBytes <= sizeof(UtilityHeader) || !request.outputBytes) return kRequestFailed;
  uint32_t inputBytes = request.inputBytes - sizeof(UtilityHeader), outputBytes = request.outputBytes;
  if (inputBytes > sizeof request.fields) inputBytes = sizeof request.fields;
  if (outputBytes > sizeof(UtilityReply)) outputBytes = sizeof(UtilityReply);
  void *input = DevAlloc(inputBytes), *output = DevAlloc(outputBytes);
  const BOOL hasMemory = input && output;
  if (hasMemory) {
    MemCopyBytes(input, request.fields, inputBytes);
    DWORD returned;
    if (EngDeviceIoControl(pdev->miniport, kRequestUtilityPassThrough, input, inputBytes, output, outputBytes,
                           &returned) == 0)
      MemCopyBytes(reply, output, outputBytes);
    else
      reply->words[0] = 0xFFFFFFFF;
  }
  DevFree(output);
  DevFree(input);
  return hasMemory ? kServed : kRequestFailed;
}

uint32_t RawData(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Answer { uint8_t data[2048]; uint32_t bytes, words[2]; };
  static_assert(sizeof(Answer) == 2060);
  constexpr uint32_t kUsualSecond = 583, kUsualThird = 19560;
  Words3 question = request.As<Words3>();
  if (!question.words[1]) question.words[1] = kUsualSecond;
  if (!question.words[2]) question.words[2] = kUsualThird;
  const CArenaBlock<Answer> answer(pdev);
  if (!answer || !MiniportRequest2321A0(&pdev->miniport, &question, &*answer)) return kServed;
  auto& given = reply->As<Answer>();
  MemCopyBytes(given.data, answer->data, answer->bytes < sizeof given.data ? answer->bytes : sizeof given.data);
  given.bytes = answer->bytes;
  given.words[0] = answer->words[0];
  given.words[1] = answer->words[1];
  return kServed;
}

uint32_t Query232118(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  uint32_t answer[17] = {};
  if (!MiniportRequest232118(&pdev->miniport, request.fields, answer) || answer[16] || !answer[0]) return kServed;
  reply->words[0] = 1;
  MemCopyBytes(&reply->words[1], answer, 12 * sizeof answer[0]);
  return kServed;
}

// ---- Changes of the display -----------------------------------------------------------------------------------------

void FollowChange(CPdev* pdev, uint32_t width, uint32_t height, UtilityReply* reply) {
  CDisplayHead* head = pdev->displayHead;
  head->changeFlags = kChangeLayout;
  uint32_t flags;
  if (!DisplayChangeFlags(pdev, head, &flags, &pdev->pendingChange.flags)) return;
  TakePending(head);
  pdev->pendingChange = {flags, width, height, 0, 0};
  if (DisplayConfigCommit(pdev, head, flags)) reply->words[0] = NotifyBroadcast(pdev->notifyList, kEventDisplayChanged);
}

uint32_t ChangeDisplay(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  uint32_t question[19] = {};
  MemCopyBytes(question, request.fields, 15 * sizeof question[0]);
  if (MiniportRequest232134(&pdev->miniport, question, reply->words) && reply->words[0])
    FollowChange(pdev, question[0], question[1], reply);
  return kServed;
}

uint32_t ChangeSize(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  if (MiniportRequest232138(&pdev->miniport, request.fields, reply->words) && reply->words[0])
    FollowChange(pdev, request.fields[0], request.fields[1], reply);
  return kServed;
}

// The miniport forgets its changes, and the head's options are read anew. Views that are shown stay.
uint32_t Restore(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const uint32_t nothing[3] = {};
  uint32_t ignored[2];
  MiniportRequest(pdev->miniport, kRequest232128, nothing, ignored);
  MiniportRequest2320A4(&pdev->miniport, nothing, reply->words);
  CDisplayHead* head = pdev->displayHead;
  const ZoomParameters zoom = head->parameters.zoom;
  const PartnerViewParameters view = head->parameters.partnerView;
  const ColourBarsParameters bars = head->parameters.colourBars;
  DisplayHeadInit(head, pdev);
  if (DisplayHasConfig(pdev->displayConfigs, head, kConfigZoom)) head->parameters.zoom = zoom;
  if (DisplayHasConfig(pdev->displayConfigs, head, kConfigPartnerView)) head->parameters.partnerView = view;
  if (DisplayHasConfig(pdev->displayConfigs, head, kConfigColourBars)) head->parameters.colourBars = bars;
  return kServed;
}

uint32_t Refuse(CPdev*, const UtilityRequest&, UtilityReply*) { return kRequestFailed; }

}  // namespace

uint32_t UtilEscMiniport(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kAskMiniport, PassOn},
      {kAskRawData, RawData},
      {kAskMiniport232118, Query232118},
      {kSetDisplay, ChangeDisplay},
      {kSetDisplaySize, ChangeSize},
      {kRestoreDisplay, Restore},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

uint32_t UtilEscGroup3000(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {{kAskNothing, Refuse}};
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

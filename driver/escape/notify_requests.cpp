// What utilities tell the driver of applications, and hear of the display.
#include <iterator>

#include "driver/core/requests.h"
#include "driver/ddvideo/overlay/frame_table.h"
#include "driver/display/display_change.h"
#include "driver/escape/client_events.h"
#include "driver/escape/mirror_requests.h"

namespace {

HANDLE HandleOf(uint32_t word) { return reinterpret_cast<HANDLE>(uintptr_t{word}); }

uint32_t FollowDisplay(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t kind, isOn, key, reserved24[3], event; };
  constexpr uint32_t kPresenter = 4;
  constexpr uint32_t kEvents[] = {0, kEventDisplayChanged, kEventHeadChanged, kEventHeadChanged2, 0, 0, kEventReserved};
  if (request.inputBytes != sizeof(UtilityHeader) + sizeof(Fields) || request.outputBytes != 4) return kServed;
  const auto& asked = request.As<Fields>();
  const HANDLE event = HandleOf(asked.event);
  if (asked.kind == kPresenter)
    reply->words[0] = (event || !asked.isOn) && PresenterMapEvent(pdev, asked.isOn ? event : nullptr);
  else if (const uint32_t events = asked.kind < std::size(kEvents) ? kEvents[asked.kind] : 0)
    reply->words[0] = asked.isOn ? NotifyRegisterEvent(pdev->notifyList, events, pdev, asked.key, event)
                                 : NotifyUnregisterExact(pdev->notifyList, events, asked.key, event);
  return kServed;
}

struct ChangeAnswer { uint32_t isThere; PendingChange change; };

uint32_t FetchChange(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  PendingChange& change = pdev->pendingChange;
  const BOOL hasSize = change.width && change.height;
  reply->words[0] = 1;
  reply->words[1] = change.flags;
  if (hasSize) reply->As<ChangeAnswer>().change = change;
  change = {};
  return kServed;
}

uint32_t MiniportWord(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const uint32_t nothing[3] = {};
  if (request.fields[0] == 1) {
    MiniportRequest2320A4(&pdev->miniport, nothing, reply->words);
  } else if (request.fields[0] == 2) {
    uint32_t answer[2] = {};
    if (MiniportRequest2320AC(&pdev->miniport, nothing, answer) && answer[0]) reply->words[0] = answer[1];
  }
  return kServed;
}

uint32_t TellOfHead(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  reply->words[0] = HeadFlagsClear(pdev);
  return kServed;
}

uint32_t ShowNamedFrame(CPdev* pdev, const UtilityRequest&, UtilityReply*) {
  PresenterReplay(pdev);
  return kServed;
}

// ---- Events that utilities lend -------------------------------------------------------------------------------------

uint32_t MapEvent(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t maps, event, token; };
  const auto& asked = request.As<Fields>();
  if (!asked.maps) {
    reply->words[0] = ClientEventUnmap(pdev, asked.token);
  } else if (const CClientEvent* event = ClientEventMap(pdev, HandleOf(asked.event))) {
    reply->words[0] = 1;
    reply->words[1] = event->token;
  }
  return kServed;
}

}  // namespace

uint32_t UtilEscNotify(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kFollowDisplay, FollowDisplay},
      {kAskChange, FetchChange, sizeof(ChangeAnswer)},
      {kAskMiniportWord, MiniportWord},
      {kSetFilmWindows, FindFilmWindows},
      {kTellOfHead, TellOfHead},
      {kShowNamedFrame, ShowNamedFrame},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

uint32_t UtilEscClientEvent(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {{kLendEvent, MapEvent}};
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

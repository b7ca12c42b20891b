// What utilities tell the driver of applications, and hear of the display.
// NOT DONE: the registrations of events. Those requests are answered like unknown ones.
#include "driver/escape/mirror_requests.h"

namespace {

uint32_t FetchChange(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  struct Answer { uint32_t isThere; PendingChange change; };
  PendingChange& change = pdev->pendingChange;
  const BOOL hasSize = change.width && change.height;
  reply->words[0] = 1;
  reply->words[1] = change.flags;
  if (hasSize) reply->As<Answer>().change = change;
  change = {};
  return kServed;
}

}  // namespace

uint32_t UtilEscNotify(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {{0x10002, FetchChange}, {0x10008, FindFilmWindows}};
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

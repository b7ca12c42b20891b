// What utilities tell the driver of applications, and hear of the display.
// NOT DONE: everything but the windows of films. Those requests are answered like unknown ones.
#include "driver/escape/mirror_requests.h"

uint32_t UtilEscNotify(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {{0x10008, FindFilmWindows}};
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

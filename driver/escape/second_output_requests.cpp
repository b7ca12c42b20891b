// What the tools for the second output ask.
// NOT DONE: everything about that output itself. Those requests are answered like unknown ones.
#include "driver/draw2d/damage_notifier.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/pointer/pointer.h"
#include "driver/escape/utility_service.h"

namespace {

uint32_t PointerKind(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  reply->words[0] = pdev->draw2d->pointer->current->flags & kShowsHardware;
  return kServed;
}

uint32_t NextDamage(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Answer { BOOL found; RECTL rectangle; BOOL more; };
  static_assert(sizeof(Answer) == 24);
  auto& answer = reply->As<Answer>();
  if (CWindowDamageNotifier* notifier = DamageNotifierFind(pdev, request.As<void*>()))
    answer.found = DamageNotifierPopRect(notifier, &answer.rectangle, &answer.more);
  return kServed;
}

constexpr UtilityHandler kHandlers[] = {{0xB000000F, PointerKind}, {0xB0000010, NextDamage}};

}  // namespace

uint32_t UtilEscMirrorOutput(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

// What the tools for the second output ask.
// NOT DONE: switching it, and second surfaces of the desktop. Those requests are answered like unknown ones.
#include "driver/display/head_queries.h"
#include "driver/display/second_output.h"
#include "driver/draw2d/damage_notifier.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/pointer/pointer.h"
#include "driver/escape/display_features.h"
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

// What films are shown in, or one of the output's modes.
uint32_t DescribeOutput(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  constexpr uint32_t kMostModes = 43;
  struct Fields { uint32_t index, isMode; };
  struct Modes { UtilityMode modes[kMostModes]; };
  struct Answer {
    uint32_t isValid;
    UtilityMode mode;
    char standard[8];
    uint32_t isTelevision, television, pipe;
  };
  static_assert(sizeof(Answer) == 72);
  if (!FeatureIsAvailable(pdev, kFeatureDefaultModes)) return kRequestFailed;
  const auto& fields = request.As<Fields>();
  SecondOutput output;
  if (!SecondOutputDescribe(pdev, fields.isMode ? 0 : fields.index, &output)) return kServed;
  auto& answer = reply->As<Answer>();
  if (fields.isMode) {
    CArenaBlock<Modes> list(pdev);
    if (!list || fields.index >= HeadModeListQuery(pdev, output.number, kMostModes, list->modes)) return kServed;
    answer.mode = list->modes[fields.index];
  } else {
    ModeRecordInit(&answer.mode, FALSE);
    answer.mode.width = output.mode.width;
    answer.mode.height = output.mode.height;
    answer.mode.bitsPerPixel = output.mode.bitsPerPixel;
  }
  answer.isTelevision = output.isTelevision;
  answer.television = output.television;
  for (uint32_t pipe = 0; pipe < kMaximumHeads; ++pipe)
    if (output.mode.outputMask & kMaskFollowsHead[pipe]) answer.pipe = pipe;
  answer.isValid = 1;
  return kServed;
}

constexpr UtilityHandler kHandlers[] = {{0xB0000003, DescribeOutput}, {0xB000000F, PointerKind}, {0xB0000010, NextDamage}};

}  // namespace

uint32_t UtilEscMirrorOutput(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

// What the tools for the second output ask, and those for doubled desktops.
#include "driver/core/requests.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/mirror/mirror_device.h"
#include "driver/display/display_change.h"
#include "driver/display/head_queries.h"
#include "driver/display/second_output.h"
#include "driver/draw2d/damage_notifier.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/pointer/pointer.h"
#include "driver/escape/display_features.h"
#include "driver/escape/utility_service.h"
#include "driver/ring/fences.h"

namespace {

void Choose(SecondOutput* output, uint32_t width, uint32_t height, uint32_t bitsPerPixel, uint32_t refresh) {
  output->mode.width = width;
  output->mode.height = height;
  output->mode.bitsPerPixel = bitsPerPixel;
  output->mode.refreshInUse = static_cast<uint8_t>(refresh);
}

// The output shows the desktop in a mode of its own, until a film takes it over.
uint32_t SwitchOutput(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields {
    uint32_t isOn, isTest, width, height, bitsPerPixel, refresh;
    uint8_t standard, reserved37[31];
    uint32_t address;
  };
  static_assert(sizeof(UtilityHeader) + offsetof(Fields, address) == 68);
  constexpr uint32_t kNoStandard = 0xFF, kOutputSwitched = 16;
  const auto& asked = request.As<Fields>();
  SecondOutput output;
  // Only films know which memory may be shown.
  if (asked.isOn && (asked.address || !SecondOutputDescribe(pdev, 0, &output))) return kServed;
  Choose(&output, asked.width, asked.height, asked.bitsPerPixel, asked.refresh);
  if (asked.isTest) {
    if (asked.isOn && !SecondOutputTry(pdev, output)) return kServed;
  } else {
    CHwAccessGuard access(pdev->adapter);
    CFpuGuard fpu(&pdev->aggregate->fpuArea);
    VideoMirrorEnable(pdev, FALSE);
    if (asked.isOn && asked.standard && asked.standard != kNoStandard) {
      const uint32_t question[5] = {output.number, asked.width, asked.height, asked.refresh, asked.standard};
      uint32_t done = 0;
      MiniportRequest2320DC(&pdev->miniport, question, &done);
    }
    if (!(asked.isOn ? SecondOutputStart(pdev, output, 0) : SecondOutputStop(pdev))) return kServed;
    DisplayChangeTell(pdev, kOutputSwitched, 0, 0);
    pdev->headHasChanged = TRUE;
    HeadFlagsClear(pdev);
  }
  reply->words[0] = 1;
  return kServed;
}

BOOL IsDoubled(const CPdev* pdev) { return pdev->transform.active && pdev->transform.flags & kTransformDoubled; }

// Clients that draw on the doubled picture itself.
uint32_t ShareSecondSurface(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  reply->words[1] = pdev->width;
  reply->words[2] = pdev->height;
  if (!IsDoubled(pdev)) return kServed;
  reply->words[0] = 1;
  uint32_t& clients = pdev->draw2d->pictureClients;
  if (request.fields[0]) {
    ++clients;
    FenceEmitWait(pdev, kNoRestore, 0);  // they find all that was drawn
  } else if (clients) {
    --clients;
  }
  return kServed;
}

uint32_t ArmWholeCopy(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t isOn; POINTL at; };
  const auto& asked = request.As<Fields>();
  pdev->draw2d->wholeCopy = {asked.isOn && IsDoubled(pdev), asked.at};
  reply->words[0] = pdev->draw2d->wholeCopy.isArmed;
  return kServed;
}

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
  if (!EscDisplayConfig(pdev, kFeatureDefaultModes)) return kRequestFailed;
  const auto& fields = request.As<Fields>();
  SecondOutput output;
  if (!SecondOutputDescribe(pdev, fields.isMode ? 0 : fields.index, &output)) return kServed;
  auto& answer = reply->As<Answer>();
  if (fields.isMode) {
    CArenaBlock<Modes> list(pdev);
    if (!list || fields.index >= HeadModeListQuery(pdev, output.number, kMostModes, list->modes)) return kServed;
    const UtilityMode& mode = list->modes[fields.index];
    Choose(&output, mode.width, mode.height, mode.bitsPerPixel, mode.refresh);
    if (!SecondOutputTry(pdev, output)) return kServed;
    answer.mode = mode;
  } else {
    ModeRecordInit(&answer.mode, FALSE);
    answer.mode.width = output.mode.width;
    answer.mode.height = output.mode.height;
    answer.mode.bitsPerPixel = output.mode.bitsPerPixel;
    PreferredModeReply current = {};
    if (output.saysMode && MiniportRequest2320D8(&pdev->miniport, &output.number, &current) && current.valid)
      HeadModeFind(pdev, current.mode.id, &answer.mode);
  }
  answer.isTelevision = output.isTelevision;
  answer.television = output.television;
  for (uint32_t pipe = kMaximumHeads; pipe-- > 0;)
    if (output.mode.outputMask & kMaskFollowsHead[pipe]) answer.pipe = pipe;
  answer.isValid = 1;
  return kServed;
}

constexpr UtilityHandler kHandlers[] = {
    {kAskSecondOutput, DescribeOutput},
    {kSetSecondOutput, SwitchOutput},
    {kShareDoubledPicture, ShareSecondSurface},
    {kAskPointerKind, PointerKind},
    {kAskDamage, NextDamage},
    {kSetWholeCopy, ArmWholeCopy},
};

}  // namespace

uint32_t UtilEscMirrorOutput(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

// Display tools try modes, and move the visible part of an enlarged desktop.
#include "driver/display/configs/config_manager.h"
#include "driver/display/head_queries.h"
#include "driver/display/pan_viewport.h"
#include "driver/escape/timing_requests.h"
#include "driver/escape/working_head.h"

namespace {

struct ModeTestRequest {
  uint32_t reserved12[2];
  uint32_t width, height, bitsPerPixel;
  uint32_t flags;
  uint32_t kindBits;
};
constexpr uint32_t kUnknownFlags = 0xF1;

BOOL ApplyMode(CPdev* pdev, CDisplayHead* head, const ModeTestRequest& asked, uint32_t kind) {
  ModeSetParameters mode = {};
  mode.width = asked.width;
  mode.height = asked.height;
  mode.bitsPerPixel = asked.bitsPerPixel;
  mode.refresh = pdev->refresh;
  mode.readParameter = kind;
  return DisplayApplyOrKeep(pdev->displayConfigs, head, kConfigModeSet, &mode);
}

uint32_t TryMode(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const auto& asked = request.As<ModeTestRequest>();
  if (asked.flags & kUnknownFlags) return kRequestFailed;
  const WorkingHead copy(pdev, TRUE, pdev->displayHead);
  if (!copy.Get()) return kRequestFailed;
  const uint32_t kind = asked.kindBits & 1 ? 1 : asked.kindBits & 8 ? 4 : asked.kindBits & 16 ? 3 : 0;
  reply->words[0] = ApplyMode(pdev, copy.Get(), asked, kind);
  return kServed;
}

// The device keeps its surface, of which a smaller mode shows a part. A refused mode would leave the head dark, so it
// is tried first.
uint32_t SetMode(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const auto& asked = request.As<ModeTestRequest>();
  if (asked.flags & kUnknownFlags) return kRequestFailed;
  if (asked.width > static_cast<uint32_t>(pdev->width) || asked.height > static_cast<uint32_t>(pdev->height) ||
      asked.bitsPerPixel != pdev->bitsPerPixel)
    return kServed;
  const WorkingHead copy(pdev, TRUE, pdev->displayHead);
  if (!copy.Get()) return kRequestFailed;
  reply->words[0] = ApplyMode(pdev, copy.Get(), asked, 0) && ApplyMode(pdev, pdev->displayHead, asked, 0);
  return kServed;
}

// ---- View -----------------------------------------------------------------------------------------------------------

uint32_t ReadView(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const OutputRecord& output = *DisplayHeadShownOutput(pdev->displayHead);
  reply->words[0] = output.viewX;
  reply->words[1] = output.viewY;
  return kServed;
}

uint32_t MoveView(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  CDisplayHead* head = pdev->displayHead;
  const ZoomParameters zoom = head->parameters.zoom;
  if (zoom.centred || zoom.factor < 2) return kServed;
  const auto& origin = request.As<POINTL>();
  const OutputRecord& output = *DisplayHeadShownOutput(head);
  auto align = [](int32_t value, uint32_t step) {
    return static_cast<int32_t>(step ? (static_cast<uint32_t>(value) + step - 1) / step * step : value);
  };
  auto inside = [](int32_t value, int32_t size) { return value < 0 ? 0 : value > size ? size : value; };
  const POINTL asked = {inside(origin.x, pdev->width), inside(origin.y, pdev->height)};
  const POINTL aligned = {align(asked.x, output.viewStepX), align(asked.y, output.viewStepY)};
  const int32_t width = pdev->width / static_cast<int32_t>(zoom.factor),
                height = pdev->height / static_cast<int32_t>(zoom.factor);
  CDisplayConfigManager* manager = pdev->displayConfigs;
  if (zoom.panMode == kPanCentred) {
    DisplayHeadNotifyConfigs(manager, head, asked.x + width / 2, asked.y + height / 2);
  } else {
    // The view follows the pointer to its lower right corner, then to its upper left one.
    DisplayHeadNotifyConfigs(manager, head, aligned.x + width, aligned.y + height);
    DisplayHeadNotifyConfigs(manager, head, aligned.x, aligned.y);
  }
  reply->As<POINTL>() = aligned;
  return kServed;
}

uint32_t ReadZoom(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  reply->words[0] = pdev->displayHead->parameters.zoom.factor;
  for (uint32_t bit = 1; bit <= 4; bit *= 2)
    if (HeadOutputCapsTest(pdev, bit)) reply->words[1] |= bit;
  return kServed;
}

uint32_t Zoom(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  reply->words[0] = HeadViewRecenter(pdev, request.fields[0]);
  return kServed;
}

uint32_t KnownViews(CPdev*, const UtilityRequest&, UtilityReply* reply) {
  reply->words[0] = 7;
  return kServed;
}

}  // namespace

uint32_t UtilEscConfigBuild(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kTryMode, TryMode},
      {kSetMode, SetMode},
      {kTryTiming, TryTiming},
      {kSetTiming, SetTiming},
      {kAskView, ReadView},
      {kSetView, MoveView},
      {kAskZoom, ReadZoom},
      {kSetZoom, Zoom},
      {kAskAdjustedTiming, AdjustedTiming},
      {kAskKnownViews, KnownViews},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

// Utilities switch a desktop over several outputs on and off.
// NOT DONE: the other display features. They are answered like unknown ones.
#include "driver/core/requests.h"
#include "driver/display/config_manager.h"
#include "driver/display/display_change.h"
#include "driver/display/mode_set.h"
#include "driver/escape/utility_service.h"
#include "driver/escape/working_head.h"

namespace {

struct Feature {
  uint32_t number;
  uint32_t type;
  uint32_t first, second;  // columns and rows of a grid, or the kind of a wide desktop
};
constexpr Feature kFeatures[] = {{3, kConfigWide, 0, 0}, {17, kConfigWide, 1, 0}, {27, kConfigWide, 2, 0},
                                 {16, kConfigGrid, 3, 1}, {21, kConfigGrid, 4, 1}, {22, kConfigGrid, 2, 2}};

const Feature* FindFeature(uint32_t number) {
  for (const Feature& feature : kFeatures)
    if (feature.number == number) return &feature;
  return nullptr;
}

union Parameters {
  WideParameters wide;
  GridParameters grid;
};

bool IsChosen(const Feature& feature, const CDisplayHead* head) {
  if (feature.type == kConfigWide) return head->parameters.wide.option39 == feature.first;
  const GridParameters& grid = head->parameters.grid;
  return grid.columns == feature.first && grid.rows == feature.second;
}

void Choose(const Feature& feature, Parameters* parameters) {
  if (feature.type == kConfigWide) parameters->wide.option39 = feature.first;
  else parameters->grid = {feature.first, feature.second};
}

constexpr uint32_t kLayoutChange = 16;

// What the caller has to do for the change to show: a mode set of the answered size, unless the flags are clear of it.
void AnswerChange(CPdev* pdev, CDisplayHead* head, uint32_t change, UtilityReply* reply) {
  uint32_t flags = 0;
  DisplayChangeFlags(pdev, head, &flags, &change);
  const ModeRecord& mode = head->layoutMode;
  reply->words[1] = flags;
  reply->words[2] = DisplayWidthLessBorders(pdev, mode.width);
  reply->words[3] = DisplayHeightLessBorders(pdev, mode.height);
  reply->words[4] = mode.bitsPerPixel;
  reply->words[5] = mode.refreshInUse;
  if (!head->trial) DisplayConfigCommit(pdev, head, flags);
}

void Finish(CPdev* pdev, CDisplayHead* head) {
  pdev->pendingHeadFlags = 3;
  if (!head->trial) DisplayHeadSaveOptions(head, TRUE);
}

uint32_t QueryFeature(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const Feature* feature = FindFeature(request.fields[0]);
  if (!feature) return kNotServed;
  if (pdev->headIndex != 0 || !IsChosen(*feature, pdev->displayHead)) return kServed;
  reply->words[0] = DisplayHasConfig(pdev->displayConfigs, pdev->displayHead, feature->type);
  reply->words[1] = DisplayConfigIsActive(pdev->displayConfigs, pdev->displayHead, feature->type);
  return kServed;
}

uint32_t SwitchFeature(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const Feature* found = FindFeature(request.fields[0]);
  if (!found) return kNotServed;
  if (pdev->headIndex != 0) return kServed;  // these desktops belong to the first head
  const Feature& feature = *found;
  const BOOL enable = request.fields[1] != 0;
  const WorkingHead working(pdev, request.fields[2] != 0);
  CDisplayHead* head = working.Get();
  if (!head) return kRequestFailed;
  CDisplayConfigManager* manager = pdev->displayConfigs;
  Parameters before, parameters;
  DisplayHeadConfigParams(head, FALSE, feature.type, &before);
  parameters = before;
  Choose(feature, &parameters);
  uint32_t change = kLayoutChange;
  BOOL done = !enable || DisplayApplyConfig(manager, head, feature.type, &parameters);
  // A type that was on has changed the head already, and the switch finds nothing more to change.
  if (done && enable) DisplayChangeFlags(pdev, head, &change, &kLayoutChange);
  done = done && DisplaySetConfigType(manager, head, enable, feature.type);
  if (done) {
    reply->words[0] = 1;
    AnswerChange(pdev, head, change, reply);
  } else {
    DisplayHeadConfigParams(head, TRUE, feature.type, &before);
  }
  Finish(pdev, head);
  return kServed;
}

// A wide desktop has its outputs side by side, or one above the other.
uint32_t SetParameters(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  constexpr uint32_t kArrangement = 2, kSideBySide = 3, kAbove = 12;  // bits of the mask, and of the value
  if (request.fields[0] != 3) return kNotServed;
  if (pdev->headIndex != 0) return kServed;
  const WorkingHead working(pdev, request.fields[1] != 0);
  CDisplayHead* head = working.Get();
  if (!head) return kRequestFailed;
  const uint32_t value = request.fields[4];
  if (request.fields[2] & kArrangement && value & (kSideBySide | kAbove)) {
    const WideParameters before = head->parameters.wide;
    WideParameters wide = before;
    wide.option38 = (value & kSideBySide) != 0;
    if (DisplayApplyConfig(pdev->displayConfigs, head, kConfigWide, &wide)) {
      reply->words[0] = kArrangement;
      AnswerChange(pdev, head, kLayoutChange, reply);
    } else {
      head->parameters.wide = before;
    }
  }
  Finish(pdev, head);
  return kServed;
}

}  // namespace

uint32_t UtilEscDisplay(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {0x40002, QueryFeature}, {0x40003, SwitchFeature}, {0x40005, SetParameters}};
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

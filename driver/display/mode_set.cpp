/*
 * Carries a device's size, depth and refresh rate to its display head, and answers questions about
 * the resulting mode. A mode set goes through one path twice: first on a scratch copy of the head
 * that is marked as a trial, then on the real head, which is touched only if the trial succeeded.
 * Both passes share one mode record and one array of outputs, so the second starts from what the
 * first returned. The queries build their requests from the device and its current configuration
 * and leave the head alone.
 */
#include "driver/display/mode_set.h"

#include "driver/core/device_lock.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/core/border.h"
#include "driver/display/configs/config_manager.h"

namespace {

// Fills in size and depth and nothing else. The refresh rate travels beside the record as an
// argument.
void DescribeMode(const CPdev* pdev, ModeRecord* mode) {
  mode->width = DisplayBorderOffsetX(pdev, pdev->width);
  mode->height = DisplayBorderOffsetY(pdev, pdev->height);
  mode->bitsPerPixel = pdev->bitsPerPixel;
}

// Wrapping the array gives `&outputs->records` the type that the head functions take, a pointer to
// four records.
struct HeadOutputs { OutputRecord records[4]; };

}  // namespace

BOOL DisplayModeSet(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  CArenaBlock<ModeRecord> mode(pdev);
  CArenaBlock<HeadOutputs> outputs(pdev);
  if (!mode || !outputs) return FALSE;
  DescribeMode(pdev, &*mode);
  return HeadTrialMode(pdev, &*mode, &outputs->records, pdev->refresh) &&
         HeadApplyBaseMode(pdev, pdev->displayHead, &*mode, &outputs->records, pdev->refresh);
}

BOOL HeadTrialMode(CPdev* pdev, ModeRecord* mode, OutputRecord (*outputs)[4], uint32_t refresh) {
  CArenaBlock<CDisplayHead> room(pdev);
  if (!room) return FALSE;
  auto* head = new (&*room) CDisplayHead(pdev);
  DisplayHeadCopy(head, pdev->displayHead);
  // Set after the copy, so that nothing the copy brings can undo it. It keeps HeadApplyBaseMode
  // from sending the mode number.
  head->trial = 1;
  return HeadApplyBaseMode(pdev, head, mode, outputs, refresh);
}

BOOL HeadApplyBaseMode(CPdev* pdev, CDisplayHead* head, ModeRecord* mode, OutputRecord (*outputs)[4],
                       uint32_t refresh) {
  if (!pdev || !head || !mode || !outputs) return FALSE;
  CArenaBlock<ModeSetParameters> request(pdev);
  if (!request) return FALSE;
  request->width = mode->width;
  request->height = mode->height;
  request->bitsPerPixel = mode->bitsPerPixel;
  request->refresh = refresh;
  // The cast makes the test signed: a setting of 0xFFFFFFFF is -1 and gives 5, as 0 does.
  request->readParameter = static_cast<int32_t>(SettingValue(pdev, Setting::PlainLayouts)) > 0 ? 0 : 5;

  // Applying may change these parameters, so a refusal puts them back.
  const ModeSetParameters before = head->parameters.modeSet;
  CDisplayConfigManager* manager = pdev->displayConfigs;
  head->applying = 1;
  // A head that has a mode takes the new one with the request.
  const BOOL done = DisplayApplyConfig(manager, head, kConfigModeSet, &*request) &&
                    (DisplayHasConfig(manager, head, kConfigModeSet) ||
                     DisplaySetConfigType(manager, head, TRUE, kConfigModeSet));
  head->applying = 0;
  if (!done) {
    head->parameters.modeSet = before;
    return FALSE;
  }

  *mode = head->currentMode;
  MemCopyBytes(outputs, head->outputs, sizeof(head->outputs));
  // The answer isn't looked at: by now the head has its mode, and a refusal here wouldn't undo it.
  if (!head->trial) MiniportRequest(pdev->miniport, kRequestModeNumber, &pdev->modeIndex, nullptr);
  return TRUE;
}

BOOL PrimaryPlanQuery(CPdev* pdev, CDisplaySurfacePlan* plan) {
  DevLockExpect(pdev->adapter);
  CArenaBlock<SurfacePlanRequest> request(pdev);
  CArenaBlock<SurfacePlanReply> reply(pdev);
  if (!request || !reply) return FALSE;
  DescribeMode(pdev, &request->mode);
  const uint32_t selector = 0;
  // The configuration must come first because it is part of the request that is resolved. The plan
  // isn't touched until the reply has proved valid.
  if (!MiniportRequest(pdev->miniport, kRequestCurrentConfig, &selector, &request->config) ||
      !MiniportResolveConfigMode(&pdev->miniport, &*request, &*reply) || !reply->valid)
    return FALSE;
  DisplayPlanInit(plan, pdev->chipWord, pdev->adapter->memoryPlan, request->config.usesSecondPool);
  DisplayPlanFill(plan, *reply);
  return TRUE;
}

BOOL ShownModeQuery(CPdev* pdev, ModeRecord* mode) {
  CArenaBlock<ApplyConfigRequest> request(pdev);
  CArenaBlock<ApplyConfigReply> reply(pdev);
  if (!request || !reply) return FALSE;
  const uint32_t selector = 0;
  if (!MiniportRequest(pdev->miniport, kRequestCurrentConfig, &selector, &request->config)) return FALSE;
  DescribeMode(pdev, &request->mode);
  if (!MiniportApplyConfig(&pdev->miniport, &*request, &*reply) || !reply->valid) return FALSE;
  *mode = reply->mode;
  return TRUE;
}

// A row loses all three gaps, so places it doesn't use must hold 0. A 2x2 layout has one gap
// across: 3880 with a gap of 40 gives 3840. The width must not be smaller than its gaps, as the
// subtraction is unsigned.
uint32_t DisplayWidthLessBorders(CPdev* pdev, const CDisplayHead* head, uint32_t width) {
  const ModeRecord& layout = head->layoutMode;
  const uint32_t(&gaps)[3] = layout.columnGaps;
  const BOOL isRow = layout.columns >= 2 && layout.rows == 1;
  const BOOL isSquare = layout.columns == 2 && layout.rows == 2;
  if ((!isRow && !isSquare) || !MiniportGetParam(pdev, kParameterGapCompensation)) return width;
  return width - gaps[0] - (isRow ? gaps[1] + gaps[2] : 0);
}

// The parameter is asked for only in a 2x2 layout; other layouts get their height back unchanged.
uint32_t DisplayHeightLessBorders(CPdev* pdev, const CDisplayHead* head, uint32_t height) {
  const ModeRecord& layout = head->layoutMode;
  const BOOL isSquare = layout.columns == 2 && layout.rows == 2;
  return isSquare && MiniportGetParam(pdev, kParameterGapCompensation) ? height - layout.rowGap : height;
}

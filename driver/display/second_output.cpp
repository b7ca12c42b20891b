#include "driver/display/second_output.h"

#include "driver/core/device_lock.h"
#include "driver/core/requests.h"
#include "driver/display/config_manager.h"
#include "driver/display/head_table.h"

namespace {

// The desktop of a head that is on keeps its outputs.
BOOL IsTaken(const CPdev* pdev, uint32_t output) {
  for (uint32_t head = 0; head < kBoardHeads; ++head)
    if (FindPdevByHead(pdev->adapter, head) && IsOutputOnHead(pdev->adapter->headTable, output, head)) return TRUE;
  return FALSE;
}

BOOL FindOutput(const OutputTable& table, uint32_t* number) {
  for (*number = 0; *number < kOutputs; ++*number)
    if (table.outputs[*number].active) return TRUE;
  return FALSE;
}

}  // namespace

BOOL SecondOutputDescribe(CPdev* pdev, uint32_t index, SecondOutput* output) {
  DevLockExpect(pdev->adapter);
  *output = {};
  auto* trial = new CDisplayHead(pdev);
  if (!trial) return FALSE;
  DisplayHeadCopy(trial, pdev->displayHead);
  trial->trial = 1;
  trial->mirror = {};
  trial->mirror.index = index;
  BOOL isThere = DisplayRefreshDefaultModes(pdev->displayConfigs, trial, TRUE) &&
                 FindOutput(trial->defaultBlock.tables[0], &output->number) && !IsTaken(pdev, output->number);
  if (isThere) output->mode = trial->layoutMode;
  delete trial;
  if (!isThere) return FALSE;
  CArenaBlock<OutputInformation> information(pdev);
  if (!information || !MiniportHeadInfo(&pdev->miniport, &output->number, &*information)) return FALSE;
  output->isTelevision = output->mode.bitsPerPixel == kDepthWide;
  output->television = information->word880;
  return TRUE;
}

BOOL SecondOutputStart(CPdev* pdev, const SecondOutput& output, uint32_t address) {
  if (IsTaken(pdev, output.number)) return FALSE;
  CDisplayHead* head = pdev->displayHead;
  const ModeRecord& mode = output.mode;
  head->mirror = {mode.width, mode.height, mode.bitsPerPixel, mode.refreshInUse, address, 0};
  const BOOL isDone = DisplayRefreshDefaultModes(pdev->displayConfigs, head, TRUE);
  head->hasPending = 0;  // the head's own mode is none of it
  if (!isDone) head->mirror = {};
  return isDone;
}

BOOL SecondOutputStop(CPdev* pdev) {
  const BOOL isDone = DisplayRefreshDefaultModes(pdev->displayConfigs, pdev->displayHead, FALSE);
  pdev->displayHead->mirror = {};
  return isDone;
}

/*
 * Finds an output that can show films beside the desktop, and switches it on and off. A request
 * travels in the head's `mirror` field, and refreshing the default modes turns it into a
 * configuration. Describing and trying do this on a scratch copy of the head, so the real one
 * stays as it is; starting and stopping do it on the device's own head.
 */
#include "driver/display/second_output.h"

#include "driver/core/device_lock.h"
#include "driver/core/requests.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/head_table.h"

namespace {

// The desktop of a head that is on keeps its outputs.
BOOL IsTaken(const CPdev* pdev, uint32_t output) {
  // A head without a device is skipped, so its outputs count as free.
  for (uint32_t head = 0; head < kBoardHeads; ++head)
    if (FindPdevByHead(pdev->adapter, head) && IsOutputOnHead(pdev->adapter->headTable, output, head)) return TRUE;
  return FALSE;
}

BOOL FindOutput(const OutputTable& table, uint32_t* number) {
  // Without an active output the number is left at kOutputs.
  for (*number = 0; *number < kOutputs; ++*number)
    if (table.outputs[*number].active) return TRUE;
  return FALSE;
}

MirrorMode Asked(const ModeRecord& mode, uint32_t address) {
  return {mode.width, mode.height, mode.bitsPerPixel, mode.refreshInUse, address, 0};
}

// Where and how the head would show films. Without a size: in one of the default modes.
BOOL Try(CPdev* pdev, const MirrorMode& asked, SecondOutput* output) {
  DevLockExpect(pdev->adapter);
  *output = {};
  auto* trial = new CDisplayHead(pdev);
  if (!trial) return FALSE;
  DisplayHeadCopy(trial, pdev->displayHead);
  trial->trial = 1;
  trial->mirror = asked;
  // The order matters: the refresh fills the table that FindOutput reads, and IsTaken needs the
  // number found there.
  BOOL isThere = DisplayRefreshDefaultModes(pdev->displayConfigs, trial, TRUE) &&
                 FindOutput(trial->defaultBlock.tables[0], &output->number) && !IsTaken(pdev, output->number);
  // Copied before the trial head is deleted.
  if (isThere) output->mode = trial->layoutMode;
  delete trial;
  return isThere;
}

}  // namespace

BOOL SecondOutputDescribe(CPdev* pdev, uint32_t index, SecondOutput* output) {
  MirrorMode asked = {};
  // The size stays 0, so the index chooses among the default modes.
  asked.index = index;
  if (!Try(pdev, asked, output)) return FALSE;
  const COutputInformation information(pdev, output->number);
  if (!information) return FALSE;
  output->saysMode = information->hasCurrentMode != 0;
  output->isTelevision = output->mode.bitsPerPixel == kDepthWide;
  output->television = information->word880;
  return TRUE;
}

BOOL SecondOutputTry(CPdev* pdev, const SecondOutput& output) {
  SecondOutput found;
  // A size is required, since Try would otherwise settle for a default mode and say nothing about
  // this one.
  return output.mode.width && output.mode.height && Try(pdev, Asked(output.mode, 0), &found);
}

BOOL SecondOutputStart(CPdev* pdev, const SecondOutput& output, uint32_t address) {
  // Asked again, because a head may have taken the output since it was described.
  if (IsTaken(pdev, output.number)) return FALSE;
  CDisplayHead* head = pdev->displayHead;
  head->mirror = Asked(output.mode, address);
  const BOOL isDone = DisplayRefreshDefaultModes(pdev->displayConfigs, head, TRUE);
  head->hasPending = 0;  // the head's own mode is none of it
  if (!isDone) head->mirror = {};
  return isDone;
}

BOOL SecondOutputStop(CPdev* pdev) {
  const BOOL isDone = DisplayRefreshDefaultModes(pdev->displayConfigs, pdev->displayHead, FALSE);
  // Cleared even if the refresh failed, so a later one doesn't ask for films again.
  pdev->displayHead->mirror = {};
  return isDone;
}

/*
 * Checks whether a head is free of spanning and of the multi-head desktops, and sends
 * configuration blocks to the miniport, undoing an output option that can't be sent.
 */
#include "driver/display/display_change.h"

#include <initializer_list>

#include "driver/core/requests.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_head.h"
#include "driver/display/head_queries.h"

BOOL DisplayConfigCheck(CPdev* pdev, CDisplayConfigManager* manager, const CDisplayHead* head) {
  if (!pdev || !manager || !head || head->spanningMember || head->spanningOwner) return FALSE;
  for (uint32_t type : {kConfigArrangement, kConfigWide, kConfigGrid})
    if (DisplayHasConfig(manager, head, type)) return FALSE;
  return TRUE;
}

BOOL DisplayConfigCommit(CPdev* pdev, CDisplayHead* head, uint32_t flags) {
  const BOOL isPartitioned = (head->changeFlags & kChangePartition) != 0;
  // This is updated even if the layout hasn't changed and nothing is sent below.
  if (isPartitioned) head->spanningMember = !MiniportGetParam(pdev, kParameterIsPartitioned);
  if (!(flags & kDisplayLayoutChanged)) return isPartitioned;
  DisplayHeadSaveOptions(head, FALSE);
  return DisplayConfigSend(pdev, head->currentBlock);
}

BOOL DisplayConfigSend(CPdev* pdev, const ConfigBlock& block) {
  uint32_t reply = 0;
  return MiniportRequest(pdev->miniport, kRequestSendConfig, &block, &reply);
}

BOOL HeadOutputOptionSend(CPdev* pdev, uint32_t value, uint32_t output) {
  // Kept so that a failed send can put the old value back; the option has to be set before the
  // block is sent.
  const BOOL before = HeadOutputOptionGet(pdev, output);
  if (!HeadOutputOptionSet(pdev, value, output)) return FALSE;
  if (DisplayConfigSend(pdev, pdev->displayHead->currentBlock)) return TRUE;
  // The caller sees FALSE, and the option reads as it did before.
  HeadOutputOptionSet(pdev, before, output);
  return FALSE;
}

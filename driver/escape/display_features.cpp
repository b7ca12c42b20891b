/*
 * Answers what stands behind a feature number: its configuration type and variant, the head it
 * acts on, and whether the board and the head allow it now. The number is looked up in constant
 * tables first, and what a table can't decide is worked out from the adapter status, the head's
 * state and its configurations. The last function works out the visible size of a desktop from the
 * layouts in force.
 */
#include "driver/escape/display_features.h"

#include <initializer_list>

#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_change.h"
#include "driver/display/head_queries.h"
#include "driver/display/head_table.h"

namespace {

constexpr Feature kFeatures[] = {
    {kFeatureArrangement, kConfigArrangement, 0, 0},
    {kFeatureDefaultModes, kConfigDefaultModes, 0, 0},
    {kFeatureWide, kConfigWide, 0, 0},
    {kFeatureWide1, kConfigWide, 1, 0},
    {kFeatureWide2, kConfigWide, 2, 0},
    {kFeatureSpanning, kConfigNone, 0, 0},
    {kFeatureSpanning1, kConfigNone, 1, 0},
    {kFeatureSpanning2, kConfigNone, 2, 0},
    {kFeaturePartnerView, kConfigPartnerView, 0, 0},
    {kFeaturePartnerView2, kConfigPartnerView, 0, 0},
    {kFeaturePartnerView3, kConfigPartnerView, 0, 0},
    {kFeatureOutputState, kConfigColourBars, 0, 0},
    {kFeatureOutputState2, kConfigColourBars, 0, 0},
    {kFeatureOutputState3, kConfigColourBars, 0, 0},
    {kFeatureMonitorWords, kConfigNone, 0, 0},
    {kFeaturePartnerDesktop, kConfigDesktop, 0, 0},
    {kFeatureRotation, kConfigNone, 0, 0},
    {kFeatureBorders, kConfigColourBars, 0, 0},
    {kFeatureColourBars, kConfigColourBars, 0, 0},
    {kFeatureGrid3x1, kConfigGrid, 3, 1},
    {kFeatureGrid4x1, kConfigGrid, 4, 1},
    {kFeatureGrid2x2, kConfigGrid, 2, 2},
    {kFeatureDesktop, kConfigDesktop, 0, 0},
    {kFeatureDesktop2, kConfigDesktop, 0, 0},
    {kFeatureGaps, kConfigNone, 0, 0},
    {kFeatureTimings, kConfigTimings, 0, 0},
    {kFeaturePreferredMode, kConfigNone, 0, 0},
};

// Words of the adapter status by which the board says that it has a feature.
struct StatusWord { uint32_t feature, offset; };
// Offsets are in bytes, so 76 is word 19 of the status. A feature listed here is decided by its
// word alone, and EscDisplayConfig never reaches its switch for it.
constexpr StatusWord kStatusWords[] = {
    {kFeatureArrangement, 76}, {kFeatureWide, 56},          {kFeatureWide1, 60},
    {kFeatureSpanning, 48},    {kFeatureSpanning1, 52},     {kFeatureGrid3x1, 64},
    {kFeatureGrid4x1, 68},     {kFeaturePartnerView2, 108}, {kFeaturePartnerView3, 120}};

// Features that need a head with nothing special about it.
BOOL LeavesRoom(CPdev* pdev, BOOL gridMayStay) {
  const CDisplayHead* head = pdev->displayHead;
  return !DisplayConfigCheck(pdev, pdev->displayConfigs, head) && !head->currentMode.rotation &&
         (gridMayStay || !DisplayHasConfig(pdev->displayConfigs, head, kConfigGrid));
}

}  // namespace

const Feature* FindFeature(uint32_t number) {
  for (const Feature& feature : kFeatures)
    if (feature.number == number) return &feature;
  return nullptr;
}

CDisplayHead* FeatureHead(CPdev* pdev, uint32_t number) {
  CDisplayHead* head = pdev->displayHead;
  // This comes before the test of the head index, so the partner is looked up for whichever head
  // asks.
  if (number == kFeaturePartnerDesktop) return DisplayPartnerHead(pdev->displayConfigs, head);
  if (pdev->headIndex == 0) return head;
  switch (number) {
    case kFeatureSpanning:
    case kFeatureOutputState:
    case kFeatureRotation:
    case kFeatureBorders:
    case kFeatureTimings: return head;
    // For other features a head that isn't the first has to pass HeadStateCheck, which is handed
    // the address of the head and so can put another one in its place.
    default: return HeadStateCheck(pdev, number, &head) ? head : nullptr;
  }
}

BOOL EscDisplayConfig(CPdev* pdev, uint32_t number) {
  const CArenaBlock<AdapterStatus> status(pdev);
  const uint8_t selector = 0;
  // When the status can't be had, each word reads as 0, and the features that need a word set are
  // answered as absent.
  const BOOL isKnown = status && MiniportQueryInfo(&pdev->miniport, &selector, &*status);
  auto word = [&](uint32_t offset) {
    return isKnown ? reinterpret_cast<const uint32_t*>(&*status)[offset / sizeof(uint32_t)] : 0;
  };
  for (const StatusWord& entry : kStatusWords)
    if (entry.feature == number) return word(entry.offset) != 0;

  const BOOL showsPartner = word(108) || word(120) || word(80) || word(84);
  switch (number) {
    case kFeatureDefaultModes: {
      constexpr uint32_t kNoMirror = 4;  // of BmDebugFlags
      const CDisplayHead* partner = DisplayPartnerHead(pdev->displayConfigs, pdev->displayHead);
      return word(84) && LeavesRoom(pdev, word(72) != 0) && !(SettingValue(pdev, Setting::BmDebugFlags) & kNoMirror) &&
             !(partner && partner->currentMode.rotation);
    }
    case kFeaturePartnerView:
      return word(80) && LeavesRoom(pdev, word(72) != 0) && (pdev->headIndex != 1 || pdev->displayHead->spanningKind);
    case kFeatureOutputState:
    case kFeatureBorders:
    case kFeatureColourBars:
      return HeadTimingQuery(pdev) && !DisplayConfigCheck(pdev, pdev->displayConfigs, pdev->displayHead);
    case kFeaturePartnerDesktop:
    case kFeatureTimings: return TRUE;
    case kFeatureRotation: return DualHeadStatusQuery(pdev) != 0;
    case kFeatureBoardSwitch: return pdev->shared->capabilities >> 22 & 1;
    case kFeatureDesktop: return !word(108) && !word(120);
    case kFeatureGaps: return word(100) && HeadLayoutIs(pdev, pdev->headIndex, kLayoutTwoColumns);
    case kFeatureGrid2x2: {
      constexpr uint16_t kBoardWithoutSquare = 13;
      // Other boards have the square grid whenever word 68 is set. On this one the output
      // information has a say as well, and if there is none the grid is allowed.
      if (!word(68) || static_cast<uint16_t>(pdev->shared->boardCode) != kBoardWithoutSquare) return word(68) != 0;
      const COutputInformation information(pdev, 0);
      return !information || !information->word40;
    }
    case 24: return showsPartner;
    case kFeatureDesktop2: return showsPartner && word(128) & 1;
    // The two words must share a set bit. Being nonzero is not enough: 1 and 2 give FALSE.
    case kFeatureSpanning2: return (word(128) & word(52)) != 0;
    case kFeaturePreferredMode: return pdev->adapter->headTable->heads[0].config.hasSelectedOutput != 0;
    default: return FALSE;
  }
}

SIZEL SizeLessGaps(CPdev* pdev, const CDisplayHead* head) {
  const ModeRecord& mode = head->layoutMode;
  const SIZEL cell = ModeCellSize(mode);
  // The hidden part is in ten-thousandths of a cell's side: a value of 250 on a cell 1280 wide
  // takes away 1280 * 250 / 10000 = 32 pixels.
  auto hidden = [&](uint32_t layout, uint32_t side) { return HeadViewOutputValue(head, layout) * side / 10000; };
  uint32_t width = mode.width, height = mode.height;
  // The loop stops at the first layout that doesn't hold, so the gap of three columns is taken
  // away only when the one of two columns was, and the gaps add up.
  for (uint32_t layout : {kLayoutTwoColumns, kLayoutThreeColumns, kLayoutFourColumns}) {
    if (!HeadLayoutIs(pdev, head->headIndex, layout)) break;
    width -= hidden(layout, cell.cx);
  }
  if (HeadLayoutIs(pdev, head->headIndex, kLayoutSquare)) height -= hidden(kLayoutSquare, cell.cy);
  return {static_cast<LONG>(width), static_cast<LONG>(height)};
}

// The display features that a control panel knows by number, and the type of configuration behind each.
#pragma once

#include "driver/display/display_head.h"

enum FeatureNumber : uint32_t {
  kFeatureArrangement = 1,
  kFeatureDefaultModes = 2,
  kFeatureWide = 3, kFeatureWide1 = 17, kFeatureWide2 = 27,
  kFeatureSpanning = 4, kFeatureSpanning1 = 18, kFeatureSpanning2 = 28,
  kFeaturePartnerView = 5, kFeaturePartnerView2 = 23, kFeaturePartnerView3 = 25,
  kFeatureOutputState = 6, kFeatureOutputState2 = 13, kFeatureOutputState3 = 14,
  kFeatureMonitorWords = 7,
  kFeaturePartnerDesktop = 8,
  kFeatureRotation = 9,
  kFeatureBoardSwitch = 10,
  kFeatureBorders = 11,
  kFeatureColourBars = 12,
  kFeatureGrid3x1 = 16, kFeatureGrid4x1 = 21, kFeatureGrid2x2 = 22,
  kFeatureDesktop = 19, kFeatureDesktop2 = 26,
  kFeatureGaps = 20,
  kFeatureTimings = 100,
  kFeaturePreferredMode = 101,
};

struct Feature {
  uint32_t number;
  uint32_t type;           // ConfigType, or kConfigNone
  uint32_t first, second;  // which variant of the type: columns and rows of a grid, the kind of a wide desktop ...
};
const Feature* FindFeature(uint32_t number);

// The head that a request for the feature acts on. Most belong to the first head. Null: none, and the answer is empty.
CDisplayHead* FeatureHead(CPdev* pdev, uint32_t number);

BOOL FeatureIsAvailable(CPdev* pdev, uint32_t number);

// What a desktop over several outputs measures without the parts that the edges between them hide.
SIZEL SizeLessGaps(CPdev* pdev, const CDisplayHead* head);

// What a switch has prepared becomes what the head shows.
inline void TakePending(CDisplayHead* head) {
  if (!head->hasPending) return;
  head->currentBlock = head->defaultBlock;  // the mode waits until the head is programmed with it
  head->hasPending = 0;
}

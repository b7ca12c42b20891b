// What stands behind each feature that a control panel knows by number.
#pragma once

#include "driver/display/display_head.h"
#include "platform/utility.h"

struct Feature {
  uint32_t number;
  uint32_t type;           // ConfigType, or kConfigNone
  uint32_t first, second;  // which variant of the type: columns and rows of a grid, the kind of a wide desktop ...
};
const Feature* FindFeature(uint32_t number);

// The head that a request for the feature acts on. Most belong to the first head. Null: none, and the answer is empty.
CDisplayHead* FeatureHead(CPdev* pdev, uint32_t number);

// Whether the board has the feature, and the head is free for it.
BOOL EscDisplayConfig(CPdev* pdev, uint32_t number);

// What a desktop over several outputs measures without the parts that the edges between them hide.
SIZEL SizeLessGaps(CPdev* pdev, const CDisplayHead* head);

// What a switch has prepared becomes what the head shows.
inline void TakePending(CDisplayHead* head) {
  if (!head->hasPending) return;
  head->currentBlock = head->defaultBlock;  // the mode waits until the head is programmed with it
  head->hasPending = 0;
}

// Small questions about a head and its outputs, and small changes, for whoever serves the board's utilities. All of it
// runs under the device lock.
#pragma once

#include "driver/display/configs/config_manager.h"

// ---- Modes as utilities see them ------------------------------------------------------------------------------------

struct UtilityMode {
  uint32_t width, height, bitsPerPixel, refresh;
  uint8_t id;        // of a television standard; 255 for none
  uint8_t flags[4];  // 1, or 2 for what the miniport marks
  uint8_t reserved[27];
};
static_assert(sizeof(UtilityMode) == 48);

void ModeRecordInit(UtilityMode* mode, BOOL keep);
// The modes of an output, at most `capacity`. The result is their number.
uint32_t HeadModeListQuery(CPdev* pdev, uint32_t output, uint32_t capacity, UtilityMode* modes);
BOOL HeadModeFind(CPdev* pdev, uint32_t id, UtilityMode* mode);

// ---- The head's layout ----------------------------------------------------------------------------------------------

enum HeadLayout : uint32_t {
  kLayoutTwoColumns = 2,
  kLayoutThreeColumns = 4,
  kLayoutFourColumns = 8,
  kLayoutSquare = 0x100000,
};
BOOL HeadLayoutIs(CPdev* pdev, uint32_t head, uint32_t layout);

// How much of the picture the edges between outputs hide, in 1/10000.
inline constexpr uint32_t kLargestOverlap = 9500;
struct LayoutValueRange { uint32_t valid, value, maximum, step; };
uint32_t HeadViewOutputValue(const CDisplayHead* head, uint32_t layout);
BOOL HeadLayoutValueGet(CDisplayHead* head, uint32_t layout, LayoutValueRange* range);
BOOL HeadLayoutValueSet(CDisplayHead* head, uint32_t layout, uint32_t value);

// ---- State ----------------------------------------------------------------------------------------------------------

// Some features belong to the first head, whichever device is asked. FALSE: this one doesn't, or there is no such head.
BOOL HeadStateCheck(CPdev* pdev, uint32_t feature, CDisplayHead** head);
uint32_t HeadTimingQuery(CPdev* pdev);
uint32_t HeadQueryState(CPdev* pdev);  // 0-2
BOOL HeadSetState(CPdev* pdev, uint32_t state);
BOOL HeadAvailable(CPdev* pdev, uint32_t output);
uint32_t DualHeadStatusQuery(CPdev* pdev);

// Answers -1 for codes that don't exist.
int32_t OutputCodeMap(uint32_t kind, uint32_t index);
// Controls of an output: a word of the property block with that key, and a bit that says whether there is one.
uint32_t OutputStatusQuery(CPdev* pdev, uint32_t control, uint32_t key);
BOOL OutputFlagQuery(CPdev* pdev, uint32_t control);
BOOL HeadOutputOptionSet(CPdev* pdev, uint32_t value, uint32_t output);
BOOL HeadOutputOptionGet(CPdev* pdev, uint32_t output);

// The output's part of the desktop, and what a zoom shows of that, both in the coordinates of the picture that goes
// out: on a turned desktop these are turned, too. FALSE when the output shows nothing of the device's desktop.
BOOL HeadOutputAreas(CPdev* pdev, uint32_t output, RECTL* part, RECTL* shown);

// ---- Zoom and rotation ----------------------------------------------------------------------------------------------

// Bits 0-2 stand for the factors 1, 2 and 4. TRUE when one of those asked for is allowed.
BOOL HeadOutputCapsTest(CPdev* pdev, uint32_t factors);
BOOL HeadViewRecenter(CPdev* pdev, uint32_t factor);
BOOL HeadReapplyMode(CPdev* pdev, CDisplayHead* head, uint32_t rotation);

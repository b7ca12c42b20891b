// Choosing among mode records, and the desktop that a layout makes of a mode.
#pragma once

#include "platform/miniport.h"

enum MatchFlag : uint32_t {
  kMatchSize = 1,
  kMatchNotBelow = 2,  // the smallest size that isn't below the request
  kMatchNotAbove = 4,  // the largest that isn't above it
  kMatchDepth = 8,
  kMatchDeeper = 16,     // the next depth above
  kMatchShallower = 32,  // the next depth below
  kMatchHeightFirst = 64,
};
// FALSE when no record fits. Flags 0: exact size and depth.
BOOL ModeMatch(const ModeRecord* modes, uint32_t count, const ModeRecord& request, uint32_t flags, uint32_t* index);

BOOL ModeValueInList(const uint8_t* values, uint32_t count, uint32_t value);
// The value when it is 0, all ones or in the list, else the fallback.
void ModeValueChoose(uint32_t* chosen, uint32_t value, const uint8_t* values, uint32_t count, uint32_t fallback);

// How large a desktop is: one output's part of the mode, two of them, or as many as now. Shapes that can be turned are
// followed by those turned by one to three quarters.
enum DesktopShape : uint32_t {
  kShapePlain = 1,
  kShapeSideBySideTurned = 4,
  kShapeStackedTurned = 7,
  kShapeSideBySide = 11,
  kShapeStacked = 12,
  kShapeGrid = 13,
};
// TRUE when the result differs from the source in width, height or rotation.
BOOL LayoutTransform(uint32_t shape, const ModeRecord& source, ModeRecord* result);

// Brightness, contrast and the like, which the miniport keeps for each of four kinds of output.
#pragma once

#include "driver/surface/colour_programs.h"

// Taken where the miniport's block can't be read.
inline constexpr ColorAdjustBlock kNeutralColours = {0, 750, 1, 10000, 100, 0, 10000, 0};

// The kinds that the driver itself asks for, of 1 to 4.
enum ColourKind : uint32_t {
  kColoursOfTelevision = 2,       // a desktop on an output that takes luminance and colour differences
  kColoursOfFilms = 3,            // over the desktop, and on a second monitor
  kColoursOfTelevisionFilms = 4,  // where the second output is a television
};

// The last word of a block isn't for the caller to set.
BOOL ColorAdjustClamp(uint32_t kind, ColorAdjustBlock* block);
BOOL ColorAdjustGet(CPdev* pdev, uint32_t kind, ColorAdjustBlock* block);
// Tells those who registered for the kind's event.
BOOL ColorAdjustSet(CPdev* pdev, uint32_t kind, const ColorAdjustBlock& block);
constexpr uint32_t ColorAdjustEvent(uint32_t kind) { return 256u << kind; }

// As the 3D engine's programs take them. Computes with floats: under a CFpuGuard.
ProcAmp ColorControlToHw(const ColorAdjustBlock& block);

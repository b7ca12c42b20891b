// What the driver asks of the chip word in many places.
#pragma once

#include "platform/board.h"

// With revision 4 tiles became smaller and layouts got words of their own.
constexpr bool IsLaterChip(uint32_t chipWord) { return ChipRevision(chipWord) >= 4; }
// From revision 32 on the driver itself places what lies in memory of the machine, and not DirectDraw.
constexpr bool IsLatestChip(uint32_t chipWord) { return ChipRevision(chipWord) >= 32; }

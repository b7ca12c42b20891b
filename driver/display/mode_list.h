// The display modes that the miniport offers for a head.
#pragma once

#include "platform/ddi.h"

// The miniport's records back to back, `recordBytes` apart; Length is 0 in those that can't be used. The caller frees
// the list with DevFree. Null when it can't be read.
VIDEO_MODE_INFORMATION* MiniportModeList(HANDLE miniport, uint32_t* count, uint32_t* recordBytes);

// The mode of the requested size and depth with the highest refresh rate that doesn't exceed the requested one, or 60
// when that is 0 or 1. A request without any wish gets the first mode of 8 bits from 640 x 480 on. FALSE when there is
// none.
BOOL ModePick(HANDLE miniport, const DEVMODEW& request, VIDEO_MODE_INFORMATION* picked);

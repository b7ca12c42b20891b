// What DirectDraw tells those above it. Each answers in its own room.
#pragma once

#include "driver/core/pdev.h"

// From now on surfaces of the size of the screen take turns on it; or the last of them is gone.
void PdevEnterFlipMode(CPdev* pdev);
void PdevLeaveFlipMode(CPdev* pdev);

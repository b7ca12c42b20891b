// Timings that a user gives an output.
#pragma once

#include "driver/display/configs/display_config.h"

// Changes the timings as the record asks, and stores the record with the head. `config` is of type kConfigTimings.
// FALSE: the output can't be driven like that, and its timings are as before.
BOOL TimingAdjust(CDisplayConfig* config, CDisplayHead* head, const TimingParameters& record);

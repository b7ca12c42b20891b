// Timings that a user gives an output.
#pragma once

#include "driver/display/configs/display_config.h"

// Changes the timings as the record asks and stores it with the head. `config` is of type kConfigTimings. FALSE when
// the output can't be driven like that; its timings are then as before.
BOOL TimingAdjust(CDisplayConfig* config, CDisplayHead* head, const TimingParameters& record);

// Which policy serves which usage class of a head.
#pragma once

#include "driver/memory/policies.h"

// Fills every cell for the board and its memory.
void PolicyTableFill(CVidMemLayout* layout, uint32_t head);

// Moves usage classes of local memory to other policies, as the device's mode wants it.
void PolicyTableAdapt(CVidMemLayout* layout, const CPdev* pdev);

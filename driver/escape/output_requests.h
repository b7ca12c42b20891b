// What utilities are told about one output of a board.
#pragma once

#include "driver/core/pdev.h"
#include "platform/utility.h"

// The answer is valid where they are TRUE, and zero otherwise.
BOOL DescribeOutput(CPdev* pdev, uint32_t output, OutputDescription* answer);  // without its ranges
// Without kIsConfigured, which takes a look at the whole configuration.
BOOL QueryOutputState(CPdev* pdev, const AdapterStatus& status, uint32_t output, OutputState* answer);
// FALSE: the miniport doesn't say what is attached.
BOOL ReadAdapterStatus(CPdev* pdev, AdapterStatus* status);

// What memory asks of the command stream. The ring answers.
#pragma once

#include "driver/core/pdev.h"

// Puts a fence behind all work so far and hands it over. The result is its serial.
uint32_t EmitUseFence(CPrimaryDmaBuffer* ring);
// Returns when the engine has done everything that it was given. The control mode is as before.
void AwaitAllWork(CAdapter* adapter);

// What the board's rendering tells those who draw. Each answers in its own room.
#pragma once

#include "driver/core/pdev.h"

// The fragment buffer goes: contexts that have its address look for another one before they draw again.
void ContextsForgetFragments(CAdapter* adapter);

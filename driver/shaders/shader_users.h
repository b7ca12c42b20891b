// What the engine's programs ask of those who name them in the engine's state.
#pragma once

#include "driver/core/pdev.h"

// Programs have left their places: whoever has sent start addresses sends them again before the next draw.
void StartAddressesLost(CAdapter* adapter);

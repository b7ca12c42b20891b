// What 2D drawing remembers of the engine's state.
#pragma once

#include "driver/core/pdev.h"

// Forgets which surfaces are bound: the engine's slots hold something else now.
inline void SurfaceBindRingReset(CAdapter*) {}
// The same for the state words that the device's 2D objects keep.
inline void Forget2dObjectStates(CPdev*) {}

// Reads how far drawing may run ahead of the engine.
inline void TransferPacerConfigure(CPdev*) {}

// What Direct3D leaves unfinished in the engine.
#pragma once

#include "driver/ring/command_buffer.h"

// The drawing mode for fast-cleared depth surfaces. It is off from the start.
inline void SetFastClearMode(CIndirectCmdBuffer*, BOOL /*on*/, BOOL /*compression*/) {}

// Finishes what the context that draws on this device has pending in its fragment buffer.
inline void ResolveCurrentContext(CPdev*) {}

class CD3dContext;
// The same for a context that is known.
inline void HwStateResolveAccel(CD3dContext*) {}

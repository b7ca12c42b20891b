// Smooth edges: what covers only a part of a pixel goes into a buffer of the engine's, until it is told to put the
// pixels together. One buffer serves all contexts of a board: before another one draws, the first one's pixels are put
// together. Functions call it "Accel".
#pragma once

#include "driver/d3dbackend/render_targets.h"

// The last step of a translation: chooses how edges are drawn, and gives the shadow the words that depend on it.
void HwStateTranslateAccel(CHwStateTranslator* state, const ColourOutputState& colour);

// Frees the buffer, before the board's memory goes. The next draw that needs it makes it again.
void HwStateReleaseAccel(CAdapter* adapter);

// What a switch of configurations does to the flip controllers and to the video on a second output.
// NOT DONE: there are none yet.
#pragma once

#include "driver/core/pdev.h"

// Drops what is queued. `shared`: the board's controller for outputs that no head owns, else the head's.
inline void FlipControllerReset(CPdev*, BOOL /*shared*/) {}

// The default modes become the head's picture, or stop being it: the shared queue takes flips of the second output, and
// the presenter shows there. `busy`: the presenter stays as it is.
inline void DefaultModesFlipEnter(CPdev*, BOOL /*busy*/) {}
inline void DefaultModesFlipLeave(CPdev*, BOOL /*busy*/) {}

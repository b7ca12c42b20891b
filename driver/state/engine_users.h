// What the owner of the engines asks of those who draw with them. Each answers in its own room.
#pragma once

#include "driver/core/pdev.h"

class CHwStateTranslator;

// ---- 2D drawing: the engine's slots and state words hold something else now -----------------------------------------

void SurfaceBindRingReset(CAdapter* adapter);
// Reads how far drawing may run ahead of the engine.
void TransferPacerConfigure(CPdev* pdev);

// ---- Direct3D: what it leaves unfinished in the engine --------------------------------------------------------------

// Finishes what the context that draws on this device has pending in its fragment buffer.
void ResolveCurrentContext(CPdev* pdev);
// The same for a context that is known by its targets.
void HwStateResolveAccel(CHwStateTranslator* targets);

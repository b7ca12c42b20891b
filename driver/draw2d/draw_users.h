// What 2D drawing asks of those who show video beside the desktop. Each answers in its own room.
#pragma once

#include "driver/core/pdev.h"

// The board's scaler takes turns with 2D drawing at the engine.
BOOL PdevHasScaler(const CPdev* pdev);
// Renders the scaler's output anew, for one of the engine semaphore's owners.
BOOL ScalerRun(CPdev* pdev, ScalerObject* scaler, uint32_t owner);
// `onDisplay`: something shown was drawn on. The rectangle may be null.
void OverlayUpdateAll(CPdev* pdev, BOOL onDisplay, const RECTL* rect);
// After a call that may have moved the view of an enlarged desktop, without the device lock: films follow the view, and
// others draw until the next blank.
void OverlaysFollowViews(CPdev* pdev);

// Twenty times in a second, under the device lock.
void ScalerPacedRefresh(CPdev* pdev);
void OverlayVsyncUpdate(CPdev* pdev);

// What the display tells those who draw on it. Each answers in its own room.
#pragma once

#include "driver/core/pdev.h"

// The colours of the board's hardware pointers go through the palettes and ramps that have changed.
void PointerPaletteChanged(CAdapter* adapter);
// The desktop's colours have changed, and a scaler has to draw its picture anew.
void ScalerPaletteChanged(const CPdev* pdev);
// The second output is switched off, or on again: the film that was shown there waits, or goes on.
void MirrorLinkPresenter(CPdev* pdev, BOOL on);
// Draws the whole desktop again into the surface that is shown in its place.
void DisplayedSurfaceRefresh(CPdev* pdev);

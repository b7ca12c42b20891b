// What the display tells those who draw on it. Each answers in its own room.
#pragma once

#include "driver/core/pdev.h"

// The colours of the board's hardware pointers go through the palettes and ramps that have changed.
void PointerPaletteChanged(CAdapter* adapter);
// The desktop has other colours: so has the picture that a scaler makes of it.
void ScalerPaletteChanged(const CPdev* pdev);
// The second output begins, or ends, to show the default modes: the video that was shown there comes back, or waits.
void MirrorLinkPresenter(CPdev* pdev, BOOL on);
// A surface that is shown in place of the desktop gets the whole picture anew.
void DisplayedSurfaceRefresh(CPdev* pdev);

// When the picture of a device changes: lines, blanks and their counters. Under the device lock.
#pragma once

#include "driver/core/pdev.h"

// The first display pipe that shows the device; -1: none.
int32_t DdGetDisplayPipe(const CPdev* pdev);

// The miniport counts the blanks of the device's pipe. FALSE when it refuses; then nothing has changed.
BOOL DdEnableVblankCounter(CPdev* pdev, BOOL enable);
// TRUE until so many blanks have passed since the recorded one, when the present one is recorded. `wait`: TRUE also
// during every second frame.
BOOL DdVblankFlipBusy(CPdev* pdev, uint32_t* recorded, uint32_t blanks, BOOL wait);
// For a program whose AppProfileFlipOnVBlank is known.
BOOL DdVblankFlipBusy(CPdev* pdev, uint32_t* recorded, uint32_t blanks, BOOL wait, uint32_t flipOnVBlank);

// Some boards raise the interrupts of their blanks only on request. Both are FALSE for devices that are disabled.
BOOL VsyncIrqEnable(CPdev* pdev);
BOOL VsyncIrqDisable(CPdev* pdev);  // returns when the miniport has seen the last one

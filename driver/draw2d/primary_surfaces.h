// The surfaces of the desktop.
#pragma once

#include "driver/core/pdev.h"

// Lays out the desktop's surface. FALSE also when the mode shows the desktop by way of another surface.
BOOL PrimaryModuleInit(CPdev* pdev);
void PrimarySurfacesRelease(CPdev* pdev);
// Gives them memory.
BOOL PrimarySurfacesCreate(CPdev* pdev);
// Their memory goes with the mode, and comes back before the next one is set: FALSE when there is no room for them now.
BOOL PrimarySurfacesSetResident(CPdev* pdev, BOOL on);

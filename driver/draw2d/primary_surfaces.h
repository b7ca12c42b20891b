// The surfaces of the desktop.
#pragma once

#include "driver/core/pdev.h"

// Lays out the desktop's surface. FALSE also when the mode shows the desktop by way of another surface.
BOOL PrimaryModuleInit(CPdev* pdev);
void PrimarySurfacesRelease(CPdev* pdev);
// Gives them memory.
BOOL PrimarySurfacesCreate(CPdev* pdev);
// From now on the desktop is copied into this surface, too: in stereo, it is what one eye sees. FALSE: the desktop is
// shown by way of another surface already, or the engine can't draw on this one.
class CGpuResource;
struct SurfaceLayout;
BOOL DualSurfaceStart(CPdev* pdev, CGpuResource* memory, const SurfaceLayout& layout);
void DualSurfaceStop(CPdev* pdev);
// Their memory goes with the mode, and comes back before the next one is set: FALSE when there is no room for them now.
BOOL PrimarySurfacesSetResident(CPdev* pdev, BOOL on);

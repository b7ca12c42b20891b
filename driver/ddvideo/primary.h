// The desktop as applications see it. Under the device lock.
#pragma once

#include "driver/core/pdev.h"
#include "platform/ddraw.h"

class CDevSurface;
class CSurface;
struct CFormatDesc;

// In its own pixels: outputs may show each one as 2 x 2.
SIZEL DdDesktopSize(const CPdev* pdev);
// A surface in the memory of one of the graphics engine's. Null when that has none.
CSurface* DdSurfaceOver(CPdev* pdev, CDevSurface* memory, const CFormatDesc* format, SIZEL size);

// An object in the desktop's memory, flagged kSurfaceShowsDesktop. FALSE leaves nothing behind.
BOOL DdCreatePrimarySurface(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description);

// One user more, or less, of CPdevAggregate::primarySurface: the desktop. TRUE only for the first one, who makes it.
BOOL DdPrimaryAcquire(CPdev* pdev, const CFormatDesc* format);
void DdPrimaryRelease(CPdev* pdev);

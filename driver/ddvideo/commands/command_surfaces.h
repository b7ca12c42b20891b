// Surfaces by which the boards' video component gives its commands: platform/video.h tells how. Under the device lock,
// the hardware-access guard and a CFpuGuard.
#pragma once

#include "driver/surface/surface.h"
#include "platform/ddraw.h"

inline bool IsCommandSurface(const CSurface* surface) { return surface->format->id == Format::CommandChannel; }

// The runtime gives it the application's memory.
BOOL DdCmdSurfaceCreate(CPdev* pdev, DD_SURFACE_LOCAL* local);
void DdCmdSurfaceUnlock(CPdev* pdev, const DD_SURFACE_LOCAL& local);
// Answers a lock with the address of the application's memory, and carries out a command that needs no blit.
void DdCmdSurfaceLock(CPdev* pdev, DD_LOCKDATA* data);
// A blit from or to a command surface carries out the command in it.
HRESULT DdCmdSurfaceBlt(CPdev* pdev, const DD_BLTDATA& data);

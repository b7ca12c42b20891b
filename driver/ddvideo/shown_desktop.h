// Desktops that the head shows by way of another surface: turned, mirrored, doubled, deeper or grey. Applications draw
// on the desktop, and the picture follows.
#pragma once

#include "driver/ddvideo/surface_operations.h"

// Before somebody reads the desktop: what was drawn on the picture alone comes back.
void DdPrimaryPull(CPdev* pdev);
// After it has changed by other ways than the 2D engine's operations. Null: all of it.
void DdPrimaryPush(CPdev* pdev, const RECTL* rect);
// The surface that was flipped to last goes from the screen, and the desktop follows it.
void DdLeaveFrontSurface(CPdev* pdev);

// Steps of the operations.
uint32_t ShownDesktopTransfer(CPdev* pdev, XferRequest* request, CTransferHandler* next);
CSurface* ShownDesktopCreateView(CPdev* pdev, DdViewRequest* request, CCreateViewHandler* next);
CSurface* ShownDesktopCreateSurface(CPdev* pdev, DdSurfaceRequest* request, CCreateSurfaceHandler* next);
BOOL ShownDesktopLock(CPdev* pdev, DdLockRequest* request, CLockHandler* next);
uint32_t ShownDesktopUnlock(CPdev* pdev, DdUnlockRequest* request, CUnlockHandler* next);

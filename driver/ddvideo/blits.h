// Applications fill, copy and stretch their surfaces.
#pragma once

#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"

// Carries out a blit, and tells it to those who watch the device's surfaces. 0: it wasn't done.
inline uint32_t DdBltDispatch(CPdev* pdev, XferRequest* request) {
  DevLockExpect(pdev->adapter);
  EventHubNotify3(&pdev->aggregate->events, pdev, request);
  return pdev->aggregate->operations.OpTransfer->Execute(pdev, request);
}

// Somebody watches the desktop, or shows it elsewhere, and has to be told when it changes.
inline bool DdHasFollowers(const CPdev* pdev) {
  return pdev->context2d.operationFlags & (kWindowsWatched | kOverlaysFollow | kScalerShares);
}
// Tells them of a change that was made without an operation of the 2D engine.
void DdDesktopChanged(CPdev* pdev, const RECTL& part);

// After an application has drawn on a surface that may be on the screen: tells those who watch it or show it elsewhere.
void DdFollowBlt(CPdev* pdev, CSurface* destination, bool isPrimary, const RECTL& drawn);

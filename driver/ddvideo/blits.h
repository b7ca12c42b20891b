// Applications fill, copy and stretch their surfaces.
#pragma once

#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"

// 0: not done. The request is told to those who watch the device's surfaces.
inline uint32_t DdBltDispatch(CPdev* pdev, XferRequest* request) {
  DevLockExpect(pdev->adapter);
  EventHubNotify3(&pdev->aggregate->events, pdev, request);
  return pdev->aggregate->operations.OpTransfer->Execute(pdev, request);
}

// Somebody watches the desktop, or shows it elsewhere.
inline bool DdHasFollowers(const CPdev* pdev) {
  return pdev->context2d.operationFlags & (kWindowsWatched | kOverlaysFollow | kScalerShares);
}
// They follow what hasn't been an operation of the 2D engine.
void DdDesktopChanged(CPdev* pdev, const RECTL& part);

// Behind what an application has drawn on something that is seen: who watches or shows it follows.
void DdFollowBlt(CPdev* pdev, CSurface* destination, bool isPrimary, const RECTL& drawn);

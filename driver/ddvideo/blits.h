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

// Behind a blit onto something that is seen: who shows it follows.
void DdFollowBlt(CPdev* pdev, CSurface* destination, bool isPrimary, const RECTL& drawn);

#pragma once

#include "driver/core/device_lock.h"
#include "driver/display/configs/config_manager.h"
#include "tests/session/session.h"

// One output has shown the first head's desktop; from now on several do. `mode` is that of all together.
inline bool Widen(Session& session, uint32_t columns, const DEVMODEW& mode, uint32_t rows = 1) {
  {
    uint32_t grid[18] = {columns, rows};
    CPdev* pdev = session.Pdev();
    const CDevLockGuard lock(pdev);
    if (!DisplayApplyConfig(pdev->displayConfigs, pdev->displayHead, kConfigGrid, grid) ||
        !DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, TRUE, kConfigGrid))
      return false;
    DisplayHeadSaveOptions(pdev->displayHead, TRUE);
  }
  session.DisableHead(0);
  return session.EnableHead(0, mode) && session.heads[0]->EnableSurface();
}

// What a device is made of: one row for each subsystem's objects, built in this order and taken down in reverse.
#pragma once

#include "driver/core/pdev.h"

struct ModuleRow {
  BOOL (*init)(CPdev* pdev);  // a row that fails has undone what it did
  void (*cleanup)(CPdev* pdev);
};

inline constexpr uint32_t kModuleRows = 44;
extern const ModuleRow PdevModuleTable[kModuleRows];

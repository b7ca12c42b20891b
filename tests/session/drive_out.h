#pragma once

#include <memory>
#include <vector>

#include "driver/core/device_lock.h"
#include "driver/draw2d/device2d.h"
#include "driver/memory/vidmem_layout.h"

// Takes all of a head's memory, and gives it back.
inline void DriveOut(CPdev* pdev) {
  CDevLockGuard lock(pdev);
  std::vector<std::unique_ptr<CGpuSurfaceResource>> pieces;
  for (uint32_t bytes = 8u << 20; bytes >= 1u << 20;) {
    auto piece = std::make_unique<CGpuSurfaceResource>();
    piece->request = pdev->draw2d->primary.request;
    piece->request.column = kColumnSecondFirst;
    piece->request.size = bytes;
    if (piece->AllocateMemory(pdev->vidMem->layout)) pieces.push_back(std::move(piece));
    else bytes /= 2;
  }
  for (auto& piece : pieces) piece->FreeMemory(1);
}

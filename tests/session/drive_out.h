/*
 * Fills a head's video memory with pieces that copy the primary surface's request and differ from
 * it in column and size. Both ways repeat a size until it fails and then halve it, so large holes
 * are used up before small ones. One gives the pieces back at once, the other when the object is
 * destroyed.
 */
#pragma once

#include <list>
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
  // Freed only after the loop, or the next request could get the same bytes again.
  for (auto& piece : pieces) piece->FreeMemory();
}

// Takes a head's memory as long as it lives, but for about so many bytes.
class LittleMemory {
 public:
  LittleMemory(CPdev* pdev, uint32_t left) : pdev_(pdev) {
    constexpr uint32_t kSmallest = 4096;
    CDevLockGuard lock(pdev);
    for (const uint32_t column : {kColumnMainMemory, kColumnSecondMemory}) Take(column, left);
    for (const uint32_t column : {kColumnMainMemory, kColumnSecondMemory})
      for (uint32_t bytes = 8u << 20; bytes >= kSmallest;)
        if (!Take(column, bytes)) bytes /= 2;
    // Gives back the first piece, the one of left bytes from main memory; its counterpart in the
    // second column stays taken.
    taken_.front().FreeMemory();
  }
  ~LittleMemory() {
    CDevLockGuard lock(pdev_);
    for (CGpuSurfaceResource& each : taken_) each.FreeMemory();
  }
  LittleMemory(const LittleMemory&) = delete;
  LittleMemory& operator=(const LittleMemory&) = delete;

 private:
  // The piece joins the list before it is tried, so failed ones stay there too and get FreeMemory
  // at the end.
  uint32_t Take(uint32_t column, uint32_t bytes) {
    CGpuSurfaceResource& piece = taken_.emplace_back();
    piece.request = pdev_->draw2d->primary.request;
    piece.request.column = column;
    piece.request.size = bytes;
    return piece.AllocateMemory(pdev_->vidMem->layout);
  }

  CPdev* const pdev_;
  std::list<CGpuSurfaceResource> taken_;
};

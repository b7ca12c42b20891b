// A board whose devices have got as far as their configuration: the stand-ins for engine, miniport and board, and
// devices that no other module has touched.
#pragma once

#include <gtest/gtest.h>

#include "driver/core/device_lock.h"
#include "driver/core/features.h"
#include "driver/core/profiles.h"
#include "host/engine/books.h"
#include "host/miniport/miniport.h"

struct ConfigBoard {
  explicit ConfigBoard(uint32_t chipWord = 1) {
    adapter->shared = &miniport.Shared();
    adapter->chipWord = chipWord;
  }

  host::BoardProfile profile = host::PlainProfile(2);
  host::Board board{profile.board};
  host::Miniport miniport{board, profile.miniport};
  CAdapter* adapter = static_cast<CAdapter*>(miniport.Adapter());
  CDevLockGuard lock{adapter};
};

// In the board's ring for as long as it lives.
class ConfigDevice {
 public:
  explicit ConfigDevice(ConfigBoard& board, uint32_t head = 0) {
    CPdev* pdev = *this;
    pdev->adapter = board.adapter;
    pdev->shared = board.adapter->shared;
    pdev->chipWord = board.adapter->chipWord;
    pdev->miniport = board.miniport.Device(head);
    pdev->headIndex = head;
    pdev->width = 1024;
    pdev->height = 768;
    pdev->bitsPerPixel = 32;
    CPdev*& first = board.adapter->firstPdev;
    pdev->next = first ? first : pdev;
    pdev->previous = first ? first->previous : pdev;
    pdev->previous->next = pdev->next->previous = pdev;
    if (!first) first = pdev;
  }
  ~ConfigDevice() {
    CPdev* pdev = *this;
    pdev->previous->next = pdev->next;
    pdev->next->previous = pdev->previous;
    pdev->adapter->firstPdev = pdev->previous == pdev ? nullptr : pdev->previous;
    ProfileModuleCleanup(pdev);
    ConfigModuleCleanup(pdev);
  }

  operator CPdev*() { return reinterpret_cast<CPdev*>(memory_); }
  CPdev* operator->() { return *this; }

 private:
  alignas(CPdev) uint8_t memory_[sizeof(CPdev)] = {};  // its constructor would build the whole device
};

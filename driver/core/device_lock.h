// The two locks of a board. The device lock is always taken first, and the hardware-access guard inside it.
#pragma once

#include "driver/core/pdev.h"

// Holds the board's recursive device lock.
class CDevLockGuard {
 public:
  explicit CDevLockGuard(CPdev* pdev) : CDevLockGuard(pdev->adapter) {}
  explicit CDevLockGuard(CAdapter* adapter);
  ~CDevLockGuard();
  CDevLockGuard(const CDevLockGuard&) = delete;
  CDevLockGuard& operator=(const CDevLockGuard&) = delete;

 private:
  CAdapter* adapter_;
};

BOOL DevLockInit(CAdapter* adapter);

// TRUE when the calling thread holds the lock: for assertions of code that relies on it.
BOOL DevLockIsHeld(const CAdapter* adapter);

// Holds the flag that driver and miniport take in turns before they drive the hardware.
class CHwAccessGuard {
 public:
  explicit CHwAccessGuard(CAdapter* adapter);
  ~CHwAccessGuard();
  CHwAccessGuard(const CHwAccessGuard&) = delete;
  CHwAccessGuard& operator=(const CHwAccessGuard&) = delete;

 private:
  MiniportShared* shared_;
  uint32_t* count_;
};

BOOL HwAccessTry(MiniportShared* shared);
void HwAccessWait(MiniportShared* shared);
void HwAccessAcquire(MiniportShared* shared, uint32_t* count);
void HwAccessRelease(MiniportShared* shared, uint32_t* count);

// The driver's only sleep.
void SleepMicroseconds(uint32_t microseconds);

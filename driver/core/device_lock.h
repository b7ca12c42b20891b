// The two locks of a board. The device lock is always taken first, and the hardware-access guard inside it.
#pragma once

#include "driver/core/pdev.h"

// Called before the board's first device is reachable.
BOOL DevLockInit(CAdapter* adapter);

// Recursive: a thread may take the lock again while it holds it. No fairness and no time-out.
void DevLockAcquireAdapter(CAdapter* adapter);
void DevLockRelease(CAdapter* adapter);

// Holds the board's device lock.
class CDevLockGuard {
 public:
  explicit CDevLockGuard(CPdev* pdev) : CDevLockGuard(pdev->adapter) {}
  explicit CDevLockGuard(CAdapter* adapter) : adapter_(adapter) { DevLockAcquireAdapter(adapter); }
  ~CDevLockGuard() { DevLockRelease(adapter_); }
  CDevLockGuard(const CDevLockGuard&) = delete;
  CDevLockGuard& operator=(const CDevLockGuard&) = delete;

 private:
  CAdapter* adapter_;
};

// TRUE when the calling thread holds the lock.
BOOL DevLockIsHeld(const CAdapter* adapter);

// The first line of code that relies on the lock. Checked builds stop there when the calling thread doesn't hold it.
#if defined(__SANITIZE_ADDRESS__)
void DevLockExpect(const CAdapter* adapter);
#else
inline void DevLockExpect(const CAdapter*) {}
#endif

// One try at the flag that driver and miniport take in turns before they drive the hardware.
BOOL HwAccessTry(MiniportShared* shared);
void HwAccessWait(MiniportShared* shared);

// Nested holds only count, so the count is changed under the device lock alone.
void HwAccessAcquire(MiniportShared* shared, uint32_t* count);
void HwAccessRelease(MiniportShared* shared, uint32_t* count);

// Holds the hardware-access flag.
class CHwAccessGuard {
 public:
  explicit CHwAccessGuard(CAdapter* adapter) : shared_(adapter->shared), count_(&adapter->hardwareAccessCount) {
    DevLockExpect(adapter);
    HwAccessAcquire(shared_, count_);
  }
  ~CHwAccessGuard() { HwAccessRelease(shared_, count_); }
  CHwAccessGuard(const CHwAccessGuard&) = delete;
  CHwAccessGuard& operator=(const CHwAccessGuard&) = delete;

 private:
  MiniportShared* shared_;
  uint32_t* count_;
};

// The driver's only sleep.
void SleepMicroseconds(uint32_t microseconds);

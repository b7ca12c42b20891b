// The two locks of a board. The device lock is always taken first, and the hardware-access guard inside it.
#pragma once

#include "driver/core/pdev.h"

// Recursive: a thread may take the lock again while it holds it. No fairness and no time-out.
void DevLockWait(CAdapter* adapter);
inline void DevLockAcquireAdapter(CAdapter* adapter) {
  const uint32_t thread = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(EngGetCurrentThreadId()));
  // Only the holder stores its own id, so a match can't be torn away by another thread.
  if (__atomic_load_n(&adapter->lockOwner, __ATOMIC_RELAXED) != thread) {
    if (__atomic_exchange_n(&adapter->lockFlag, 1, __ATOMIC_ACQUIRE)) [[unlikely]] DevLockWait(adapter);
    __atomic_store_n(&adapter->lockOwner, thread, __ATOMIC_RELAXED);
  }
  ++adapter->lockDepth;
}
inline void DevLockRelease(CAdapter* adapter) {
  if (--adapter->lockDepth) return;
  // The owner goes first: once the flag is free, that word belongs to the next holder.
  __atomic_store_n(&adapter->lockOwner, 0, __ATOMIC_RELAXED);
  __atomic_store_n(&adapter->lockFlag, 0, __ATOMIC_RELEASE);
}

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
inline BOOL HwAccessTry(MiniportShared* shared) { return shared->exchange(&shared->hardwareAccess, 1) <= 0; }
void HwAccessWait(MiniportShared* shared);

// Nested holds only count, so the count is changed under the device lock alone.
inline void HwAccessAcquire(MiniportShared* shared, uint32_t* count) {
  if (*count == 0 && !HwAccessTry(shared)) [[unlikely]] HwAccessWait(shared);
  ++*count;
}
inline void HwAccessRelease(MiniportShared* shared, uint32_t* count) {
  if (--*count == 0) __atomic_store_n(&shared->hardwareAccess, 0, __ATOMIC_RELEASE);
}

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

// Holds a lock of what all boards share. It is taken inside device locks, and nobody waits for one of those under it.
class CSharedLockGuard {
 public:
  explicit CSharedLockGuard(uint32_t* flag) : flag_(flag) {
    while (__atomic_exchange_n(flag, 1, __ATOMIC_ACQUIRE)) SleepMicroseconds(100);
  }
  ~CSharedLockGuard() { __atomic_store_n(flag_, 0, __ATOMIC_RELEASE); }
  CSharedLockGuard(const CSharedLockGuard&) = delete;
  CSharedLockGuard& operator=(const CSharedLockGuard&) = delete;

 private:
  uint32_t* flag_;
};

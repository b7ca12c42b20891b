// Who waits for most of a frame under the device lock lends it to those who do no more than move a pointer.
#pragma once

#include "driver/core/device_lock.h"

inline constexpr uint32_t kLockIsLent = 1;  // CAdapter::lockOwner; no thread has this number

// Meanwhile the lender only reads registers.
class CLentLock {
 public:
  explicit CLentLock(CAdapter* adapter) : owner_(&adapter->lockOwner), thread_(*owner_) {
    __atomic_store_n(owner_, kLockIsLent, __ATOMIC_RELEASE);
  }
  ~CLentLock() {
    uint32_t lent = kLockIsLent;
    while (!__atomic_compare_exchange_n(owner_, &lent, thread_, FALSE, __ATOMIC_ACQUIRE, __ATOMIC_RELAXED)) {
      SleepMicroseconds(100);
      lent = kLockIsLent;
    }
  }
  CLentLock(const CLentLock&) = delete;
  CLentLock& operator=(const CLentLock&) = delete;

 private:
  uint32_t* const owner_;
  const uint32_t thread_;
};

// False when nobody lends the lock.
class CBorrowedLock {
 public:
  explicit CBorrowedLock(CAdapter* adapter) : owner_(&adapter->lockOwner) {
    uint32_t lent = kLockIsLent;
    const uint32_t thread = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(EngGetCurrentThreadId()));
    isBorrowed_ = __atomic_compare_exchange_n(owner_, &lent, thread, FALSE, __ATOMIC_ACQUIRE, __ATOMIC_RELAXED);
  }
  ~CBorrowedLock() {
    if (isBorrowed_) __atomic_store_n(owner_, kLockIsLent, __ATOMIC_RELEASE);
  }
  CBorrowedLock(const CBorrowedLock&) = delete;
  CBorrowedLock& operator=(const CBorrowedLock&) = delete;
  explicit operator bool() const { return isBorrowed_; }

 private:
  uint32_t* const owner_;
  bool isBorrowed_;
};

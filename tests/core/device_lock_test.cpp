/*
 * Threads compete for the adapter's lock and for the hardware flag shared with the miniport, while
 * the tests read the counters behind them. The fixture gives the adapter a shared block with a
 * truly atomic exchange. The device lock is taken before hardware access, and their holder may
 * nest both.
 */
#include "driver/core/device_lock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>

namespace {

// Returns the old value in one step with the write, so of several threads only one can see the
// word free.
int32_t REGCALL Exchange(volatile uint32_t* word, uint32_t value) {
  return __atomic_exchange_n(word, value, __ATOMIC_SEQ_CST);
}

struct DeviceLock : testing::Test {
  DeviceLock() {
    shared->exchange = Exchange;
    adapter->shared = shared.get();
  }

  std::unique_ptr<MiniportShared> shared = std::make_unique<MiniportShared>();
  std::unique_ptr<CAdapter> adapter = std::make_unique<CAdapter>();
};

}  // namespace

TEST_F(DeviceLock, NestedHoldsKeepOthersOut) {
  std::atomic<bool> inside = false;
  std::thread other;
  {
    CDevLockGuard first(adapter.get());
    other = std::thread([&] {
      CDevLockGuard guard(adapter.get());
      inside = true;
      EXPECT_EQ(adapter->lockDepth, 1u);
    });
    {
      CDevLockGuard second(adapter.get());
      CDevLockGuard third(adapter.get());
      EXPECT_EQ(adapter->lockDepth, 3u);
    }
    // Gives the other thread 20 ms to get in wrongly. A slow start could hide a fault but can't
    // fail the test.
    SleepMicroseconds(20000);
    EXPECT_FALSE(inside);
    EXPECT_EQ(adapter->lockDepth, 1u);
    EXPECT_TRUE(DevLockIsHeld(adapter.get()));
  }
  other.join();
  EXPECT_TRUE(inside);
  EXPECT_FALSE(DevLockIsHeld(adapter.get()));
  // The fields are joined by OR, so a single one left set would show.
  EXPECT_EQ(adapter->lockFlag | adapter->lockOwner | adapter->lockDepth, 0u);
}

TEST_F(DeviceLock, OnlyOneThreadIsInside) {
  uint32_t sum = 0;
  auto work = [&] {
    for (int i = 0; i < 2000; ++i) {
      CDevLockGuard guard(adapter.get());
      // Deliberately not atomic: two threads inside at once could lose an addition, and the sum
      // would fall short of 6000.
      sum = sum + 1;
    }
  };
  std::thread threads[] = {std::thread(work), std::thread(work), std::thread(work)};
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(sum, 6000u);
}

TEST_F(DeviceLock, HardwareAccessTakesTurnsWithTheMiniport) {
  shared->hardwareAccess = 1;  // the miniport's hold
  EXPECT_FALSE(HwAccessTry(shared.get()));
  std::thread miniport([&] {
    SleepMicroseconds(10000);
    // While the guard below waits for the flag, it must not have counted itself yet.
    EXPECT_EQ(adapter->hardwareAccessCount, 0u);
    __atomic_store_n(&shared->hardwareAccess, 0, __ATOMIC_SEQ_CST);
  });
  {
    CDevLockGuard lock(adapter.get());
    CHwAccessGuard outer(adapter.get());
    miniport.join();
    { CHwAccessGuard inner(adapter.get()); }
    // The inner guard has ended, but the outer still holds, so flag and count stay at 1.
    EXPECT_EQ(shared->hardwareAccess, 1u);
    EXPECT_EQ(adapter->hardwareAccessCount, 1u);
  }
  EXPECT_EQ(shared->hardwareAccess, 0u);
  EXPECT_EQ(adapter->hardwareAccessCount, 0u);
}

#if defined(__SANITIZE_ADDRESS__)
TEST_F(DeviceLock, CodeThatReliesOnItStopsWithout) {
  // Hardware access without the device lock ends the process; this is tested in address sanitizer
  // builds only.
  EXPECT_DEATH(CHwAccessGuard guard(adapter.get()), "DevLockExpect");
}
#endif

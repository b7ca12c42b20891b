/*
 * Blocks are taken from the adapter's arena and given back under the device lock, with sizes and
 * addresses at the limits.
 */
#include <gtest/gtest.h>

#include <memory>

#include "driver/core/device_lock.h"
#include "driver/core/memory.h"

TEST(Arena, BlocksComeAndGoLikeAStack) {
  auto adapter = std::make_unique<CAdapter>();
  alignas(CPdev) char storage[sizeof(CPdev)] = {};  // the arena asks a device for its board only
  auto* pdev = reinterpret_cast<CPdev*>(storage);
  pdev->adapter = adapter.get();
  CDevLockGuard guard(pdev);

  auto* first = static_cast<uint8_t*>(ArenaAlloc(pdev, 1));
  EXPECT_EQ(first, adapter->arena);
  EXPECT_EQ(ArenaAlloc(pdev, 1), first + 8);
  EXPECT_EQ(ArenaAlloc(pdev, 0), nullptr);
  // Two blocks hold 16 bytes, so this asks for one byte more than is left.
  EXPECT_EQ(ArenaAlloc(pdev, CAdapter::kArenaBytes - 15), nullptr);
  EXPECT_EQ(ArenaAlloc(pdev, 0xFFFFFFFF), nullptr);
  // Neither the top of the used part nor an address before the arena is accepted.
  EXPECT_FALSE(ArenaRelease(pdev, first + 16));
  EXPECT_FALSE(ArenaRelease(pdev, first - 1));
  EXPECT_TRUE(ArenaRelease(pdev, nullptr));
  EXPECT_EQ(adapter->arenaUsed, 16u);

  // Releasing the first block frees the later one with it.
  EXPECT_TRUE(ArenaRelease(pdev, first));
  EXPECT_EQ(ArenaAlloc(pdev, CAdapter::kArenaBytes), first);
  EXPECT_EQ(ArenaAlloc(pdev, 1), nullptr);
}

/*
 * A map filled out of order is walked, thinned and searched.
 */
#include "driver/core/containers.h"

#include <gtest/gtest.h>

TEST(Containers, MapKeepsOrderAndReplaces) {
  DevMap<uint32_t, uint32_t> map;
  // Key 5 comes twice and is replaced, which leaves four entries.
  for (uint32_t key : {5u, 1u, 9u, 3u, 5u}) ASSERT_TRUE(map.Set(key, key * 10));
  EXPECT_EQ(map.Size(), 4u);
  uint32_t last = 0;
  for (auto& entry : map) {
    EXPECT_GT(entry.key, last);
    last = entry.key;
  }
  EXPECT_TRUE(map.Erase(3));
  EXPECT_FALSE(map.Erase(3));
  EXPECT_EQ(map.Find(3), nullptr);
  EXPECT_EQ(*map.Find(9), 90u);
}

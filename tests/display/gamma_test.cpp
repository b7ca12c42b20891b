/*
 * Converts gamma ramps between 256 and 1024 entries and checks that identity ramps are still
 * recognised and that a falling ramp keeps its order, its ends and, within rounding, its values.
 */
#include <algorithm>

#include "driver/display/palette.h"
#include "gtest/gtest.h"

TEST(Gamma, RampsChangeTheirSize) {
  uint16_t small[256], large[1024];
  for (uint32_t i = 0; i < 1024; ++i) large[i] = static_cast<uint16_t>(64 * i + 63);
  EXPECT_TRUE(GammaRampIsIdentity1024(large));
  GammaRamp1024To256(large, small);
  // 25700 is 100 * 257, the byte 100 in both halves of the word.
  EXPECT_EQ(small[100], 25700);
  EXPECT_TRUE(GammaRampIsIdentity256(small));
  GammaRamp256To1024(small, large);
  EXPECT_EQ(large[1], 64);
  EXPECT_EQ(large[1023], 65472);

  // A falling ramp goes on falling, ends where it ended, and comes back the same.
  uint16_t falling[256];
  for (uint32_t i = 0; i < 256; ++i) falling[i] = static_cast<uint16_t>(65535 - i * i);
  GammaRamp256To1024(falling, large);
  EXPECT_TRUE(std::is_sorted(std::rbegin(large), std::rend(large)));
  EXPECT_EQ(large[0], falling[0]);
  // Entry 85 of 255 lies exactly at 85 * 1023 / 255 = 341.
  EXPECT_NEAR(large[341], falling[85], 1);
  EXPECT_EQ(large[1023], falling[255]);
  GammaRamp1024To256(large, small);
  for (uint32_t i = 0; i < 256; ++i) EXPECT_NEAR(small[i], falling[i], 2) << i;
}

/*
 * Tries the string helpers, with null as a source that changes nothing and as a string of length
 * 0.
 */
#include "driver/core/strings.h"

#include <gtest/gtest.h>

TEST(Strings, CopyAppendAndLength) {
  WCHAR wide[16] = u"head";
  WStrCat(wide, u" one");
  EXPECT_EQ(std::u16string(wide), u"head one");
  EXPECT_EQ(WStrLength(wide), 8u);
  EXPECT_EQ(WStrCopy(wide, nullptr), wide);
  EXPECT_EQ(WStrLength(wide), 8u);
  EXPECT_EQ(WStrLength(nullptr), 0u);

  char narrow[8] = "";
  EXPECT_STREQ(StrCopy(narrow, "aZ{`9"), "aZ{`9");
  StrUpper(narrow);
  EXPECT_STREQ(narrow, "AZ{`9");
}

TEST(Strings, CompareTakesBytesAsUnsigned) {
  EXPECT_EQ(StrCompare("ab", "abc"), -1);
  EXPECT_EQ(StrCompare("ab", "ab"), 0);
  // 0x80 counts as 128, above 97 for "a"; as a signed char it would be -128.
  EXPECT_EQ(StrCompare("\x80", "a"), 1);
}

#include "driver/core/geometry.h"

#include <gtest/gtest.h>

static bool operator==(const RECTL& a, const RECTL& b) { return RectEqual(a, b); }
static void PrintTo(const RECTL& r, std::ostream* out) {
  *out << "(" << r.left << ", " << r.top << ", " << r.right << ", " << r.bottom << ")";
}

TEST(Geometry, IntersectionKeepsTheRectangleWhenNothingIsShared) {
  RECTL r = {0, 0, 10, 10};
  EXPECT_FALSE(RectIntersectWith(&r, {10, 0, 20, 10}));
  EXPECT_FALSE(RectIntersectWith(&r, {0, -5, 10, 0}));
  EXPECT_EQ(r, (RECTL{0, 0, 10, 10}));
  EXPECT_TRUE(RectIntersectWith(&r, {-5, 3, 4, 20}));
  EXPECT_EQ(r, (RECTL{0, 3, 4, 10}));
}

TEST(Geometry, UnionMoveAndScale) {
  RECTL r = {5, 5, 5, 5};
  RectUnion(&r, {-3, 7, 2, 9});
  EXPECT_EQ(r, (RECTL{-3, 5, 5, 9}));
  RectMoveTo(&r, 100, -100);
  EXPECT_EQ(r, (RECTL{100, -100, 108, -96}));

  r = {-3, 3, 4, 10};
  RectScale(&r, 0.5f, 1.5f);
  EXPECT_EQ(r, (RECTL{-1, 4, 2, 14}));
}

TEST(Geometry, OutputTableOfAKind) {
  ConfigBlock block = {};
  block.kinds[0].kind = 7;
  block.kinds[1].kind = 9;
  block.kinds[3].kind = 11;  // behind the end
  OutputTable* table;
  EXPECT_TRUE(RotationTableLookup(&block, 9, &table));
  EXPECT_EQ(table, &block.tables[1]);
  for (uint32_t missing : {0u, 11u}) {
    EXPECT_FALSE(RotationTableLookup(&block, missing, &table));
    EXPECT_EQ(table, block.tables);
  }
}

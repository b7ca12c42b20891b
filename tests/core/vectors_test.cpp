#include "driver/core/vectors.h"

#include <gtest/gtest.h>

namespace {

// Neither symmetric nor singular, with a determinant that is a power of two: its inverse is exact.
constexpr Mat4 kMatrix = {{{2, 1, 0, 3}, {0, 1, 5, 0}, {0, 0, 4, 1}, {0, 0, 0, 0.5f}}};

void ExpectEqual(const Mat4& a, const Mat4& b) {
  for (int r = 0; r < 4; ++r)
    for (int c = 0; c < 4; ++c) EXPECT_EQ(a.at[r][c], b.at[r][c]) << r << ", " << c;
}

FLOATOBJ Number(float value) {
  FLOATOBJ number;
  FLOATOBJ_SetFloat(&number, value);
  return number;
}

}  // namespace

TEST(Vectors, ProductsMayReplaceAnOperand) {
  Mat4 scale = kIdentity4;
  scale.at[0][0] = 10;
  Mat4 m = kMatrix;
  Mat4Multiply(&m, m, scale);  // scale x m: the first row grows
  EXPECT_EQ(m.at[0][3], 30);
  EXPECT_EQ(m.at[1][2], 5);
  m = kMatrix;
  Mat4Multiply(&m, scale, m);  // m x scale: the first column grows
  EXPECT_EQ(m.at[0][0], 20);
  EXPECT_EQ(m.at[0][3], 3);

  Mat4 move = kIdentity4;
  move.at[0][3] = 7;
  m = kMatrix;
  Mat4MultiplyInPlace(&m, move);  // transposed, the move stands in the last row
  EXPECT_EQ(m.at[0][0], 2 + 3 * 7);
  EXPECT_EQ(m.at[0][3], 3);
}

TEST(Vectors, InverseOfRegularAndSingularMatrices) {
  // Every column takes part once in each row order, so that each cofactor's sign counts.
  for (int turn = 0; turn < 4; ++turn) {
    Mat4 m, inverse, product;
    for (int r = 0; r < 4; ++r)
      for (int c = 0; c < 4; ++c) m.at[r][c] = kMatrix.at[(r + turn) % 4][c] + (r == 3 ? kMatrix.at[turn][c] : 0);
    Mat4Invert(&inverse, m);
    Mat4Multiply(&product, inverse, m);
    ExpectEqual(product, kIdentity4);
  }
  Mat4 singular = {{{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}, {13, 14, 15, 16}}};
  Mat4Invert(&singular, singular);
  ExpectEqual(singular, kIdentity4);
}

TEST(Vectors, PointsAndDirections) {
  Vec4 p;
  Mat4TransformPoint(&p, {1, 2, 3}, kMatrix);
  EXPECT_EQ(p.x, 7);
  EXPECT_EQ(p.y, 17);
  EXPECT_EQ(p.w, 0.5f);
  Vec3 v;
  Vec4Project(p, &v);
  EXPECT_EQ(v.y, 34);
  Vec4Project({1, 2, 3, 0}, &v);
  EXPECT_EQ(v.x + v.y + v.z, 0);
  Vec3Normalize(&v, v);
  EXPECT_EQ(v.x, 0);
  Vec3Normalize(&v, {0, 3e-30f, -4e-30f});  // its square doesn't fit a float
  EXPECT_FLOAT_EQ(v.y, 0.6f);
  EXPECT_FLOAT_EQ(v.z, -0.8f);
}

TEST(Vectors, EngineNumbers) {
  Mat3 m, n;
  Mat3Identity(&m);
  m.at[0][2] = Number(4);
  Mat3Scale(&n, m, Number(3));
  Mat3Multiply(&m, m, n);
  EXPECT_EQ(FLOATOBJ_GetFloat(&m.at[0][2]), 24);
  EXPECT_EQ(FLOATOBJ_GetFloat(&m.at[1][1]), 3);
  Vec3f v;
  Vec3fSet(&v, 1, 2, 3);
  Vec3fScale(&v, v, Number(2));
  Vec3fAdd(&v, v, v);
  EXPECT_EQ(FLOATOBJ_GetFloat(&v.at[2]), 12);
}

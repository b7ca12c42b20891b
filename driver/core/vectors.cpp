#include "driver/core/vectors.h"

namespace {

float Single(double value) { return static_cast<float>(value); }

// The graphics engine's services write to their first operand and take no constant ones.
FLOATOBJ Sum(FLOATOBJ a, FLOATOBJ b) {
  FLOATOBJ_Add(&a, &b);
  return a;
}
FLOATOBJ Product(FLOATOBJ a, FLOATOBJ b) {
  FLOATOBJ_Mul(&a, &b);
  return a;
}

}  // namespace

// The processor's own instructions: kernel code has no library for them.
void SineAndCosine(double angle, float* sine, float* cosine) {
  double s, c;
  asm("fsincos" : "=t"(c), "=u"(s) : "0"(angle));
  *sine = Single(s);
  *cosine = Single(c);
}

double Power(double base, double exponent) {
  if (base <= 0) return exponent == 0 ? 1 : 0;
  long double power, whole, result;
  asm("fyl2x" : "=t"(power) : "0"(static_cast<long double>(base)), "u"(static_cast<long double>(exponent)) : "st(1)");
  asm("frndint" : "=t"(whole) : "0"(power));
  asm("f2xm1" : "=t"(result) : "0"(power - whole));
  asm("fscale" : "=t"(result) : "0"(result + 1), "u"(whole));
  return static_cast<double>(result);
}

void Vec3Scale(Vec3* to, const Vec3& v, double s) { *to = {Single(v.x * s), Single(v.y * s), Single(v.z * s)}; }

void Vec3Divide(Vec3* to, const Vec3& v, double s) { Vec3Scale(to, v, 1 / s); }

double Vec3LengthSquared(const Vec3& v) { return double{v.x} * v.x + double{v.y} * v.y + double{v.z} * v.z; }

double Vec3Length(const Vec3& v) { return __builtin_sqrt(Vec3LengthSquared(v)); }

void Vec3Normalize(Vec3* to, const Vec3& v) {
  if (v.x == 0 && v.y == 0 && v.z == 0) *to = v;
  else Vec3Divide(to, v, Vec3Length(v));
}

void Vec4Project(const Vec4& v, Vec3* to) {
  *to = {v.x, v.y, v.z};
  if (v.w == 0) *to = {};
  else if (v.w != 1) Vec3Divide(to, *to, v.w);
}

void Mat4Multiply(Mat4* to, const Mat4& a, const Mat4& b) {
  Mat4 product;
  for (int r = 0; r < 4; ++r) {
    for (int c = 0; c < 4; ++c) {
      double sum = 0;
      for (int i = 0; i < 4; ++i) sum += double{b.at[r][i]} * a.at[i][c];
      product.at[r][c] = Single(sum);
    }
  }
  *to = product;
}

void Mat4MultiplyInPlace(Mat4* m, const Mat4& b) {
  Mat4 transposed;
  Mat4TransposeFrom(&transposed, b);
  Mat4Multiply(m, transposed, *m);
}

void Mat4TransformPoint(Vec4* to, const Vec3& p, const Mat4& m) {
  auto row = [&](int r) {
    return Single(double{m.at[r][0]} * p.x + double{m.at[r][1]} * p.y + double{m.at[r][2]} * p.z + m.at[r][3]);
  };
  *to = {row(0), row(1), row(2), row(3)};
}

void Mat4TransposeFrom(Mat4* to, const Mat4& m) {
  Mat4 result;
  for (int r = 0; r < 4; ++r)
    for (int c = 0; c < 4; ++c) result.at[c][r] = m.at[r][c];
  *to = result;
}

void Mat4Invert(Mat4* to, const Mat4& m) {
  // Most transforms that get here are the identity.
  if (__builtin_memcmp(&m, &kIdentity4, sizeof(m)) == 0) {
    *to = kIdentity4;
    return;
  }

  auto& e = m.at;
  // Determinants of the 2 x 2 blocks in the upper and in the lower two rows, from which all cofactors are made.
  auto pair = [&](int r, int c, int d) { return double{e[r][c]} * e[r + 1][d] - double{e[r][d]} * e[r + 1][c]; };
  double u01 = pair(0, 0, 1), u02 = pair(0, 0, 2), u03 = pair(0, 0, 3);
  double u12 = pair(0, 1, 2), u13 = pair(0, 1, 3), u23 = pair(0, 2, 3);
  double l01 = pair(2, 0, 1), l02 = pair(2, 0, 2), l03 = pair(2, 0, 3);
  double l12 = pair(2, 1, 2), l13 = pair(2, 1, 3), l23 = pair(2, 2, 3);

  double determinant = u01 * l23 - u02 * l13 + u03 * l12 + u12 * l03 - u13 * l02 + u23 * l01;
  if (determinant == 0) {
    *to = kIdentity4;
    return;
  }
  double s = 1 / determinant;
  *to = {{{Single(s * (e[1][1] * l23 - e[1][2] * l13 + e[1][3] * l12)),
           Single(s * (-e[0][1] * l23 + e[0][2] * l13 - e[0][3] * l12)),
           Single(s * (e[3][1] * u23 - e[3][2] * u13 + e[3][3] * u12)),
           Single(s * (-e[2][1] * u23 + e[2][2] * u13 - e[2][3] * u12))},
          {Single(s * (-e[1][0] * l23 + e[1][2] * l03 - e[1][3] * l02)),
           Single(s * (e[0][0] * l23 - e[0][2] * l03 + e[0][3] * l02)),
           Single(s * (-e[3][0] * u23 + e[3][2] * u03 - e[3][3] * u02)),
           Single(s * (e[2][0] * u23 - e[2][2] * u03 + e[2][3] * u02))},
          {Single(s * (e[1][0] * l13 - e[1][1] * l03 + e[1][3] * l01)),
           Single(s * (-e[0][0] * l13 + e[0][1] * l03 - e[0][3] * l01)),
           Single(s * (e[3][0] * u13 - e[3][1] * u03 + e[3][3] * u01)),
           Single(s * (-e[2][0] * u13 + e[2][1] * u03 - e[2][3] * u01))},
          {Single(s * (-e[1][0] * l12 + e[1][1] * l02 - e[1][2] * l01)),
           Single(s * (e[0][0] * l12 - e[0][1] * l02 + e[0][2] * l01)),
           Single(s * (-e[3][0] * u12 + e[3][1] * u02 - e[3][2] * u01)),
           Single(s * (e[2][0] * u12 - e[2][1] * u02 + e[2][2] * u01))}}};
}

void Vec3fAdd(Vec3f* to, const Vec3f& a, const Vec3f& b) {
  for (int i = 0; i < 3; ++i) to->at[i] = Sum(a.at[i], b.at[i]);
}

void Vec3fScale(Vec3f* to, const Vec3f& v, FLOATOBJ s) {
  for (int i = 0; i < 3; ++i) to->at[i] = Product(v.at[i], s);
}

void Mat3Init(Mat3* to) {
  for (auto& row : to->at)
    for (FLOATOBJ& element : row) FLOATOBJ_SetFloat(&element, 0);
}

void Mat3Identity(Mat3* to) {
  Mat3Init(to);
  for (int i = 0; i < 3; ++i) FLOATOBJ_SetFloat(&to->at[i][i], 1);
}

void Mat3Multiply(Mat3* to, const Mat3& a, const Mat3& b) {
  Mat3 product;
  Mat3Init(&product);
  for (int r = 0; r < 3; ++r)
    for (int c = 0; c < 3; ++c)
      for (int i = 0; i < 3; ++i) product.at[r][c] = Sum(product.at[r][c], Product(a.at[r][i], b.at[i][c]));
  *to = product;
}

void Mat3Scale(Mat3* to, const Mat3& m, FLOATOBJ s) {
  for (int r = 0; r < 3; ++r)
    for (int c = 0; c < 3; ++c) to->at[r][c] = Product(m.at[r][c], s);
}

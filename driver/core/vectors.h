// Vectors and matrices of floats. Matrices are stored row by row. A result is computed before it is stored, so it may
// replace an operand.
#pragma once

#include "platform/ddi.h"

// ---- Plain floats: only while the floating-point state is saved -----------------------------------------------------

struct Vec3 { float x, y, z; };
struct Vec4 { float x, y, z, w; };
struct Mat4 { float at[4][4]; };

inline constexpr Mat4 kIdentity4 = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

void SineAndCosine(double angle, float* sine, float* cosine);
double Power(double base, double exponent);  // the base is at least 0

void Vec3Scale(Vec3* to, const Vec3& v, double s);
void Vec3Divide(Vec3* to, const Vec3& v, double s);
double Vec3LengthSquared(const Vec3& v);
double Vec3Length(const Vec3& v);
void Vec3Normalize(Vec3* to, const Vec3& v);  // a zero vector stays as it is
void Vec4Project(const Vec4& v, Vec3* to);    // zero for w = 0

void Mat4Multiply(Mat4* to, const Mat4& a, const Mat4& b);  // b x a: first a, then b on column vectors
void Mat4MultiplyInPlace(Mat4* m, const Mat4& b);           // m x transposed b
void Mat4TransformPoint(Vec4* to, const Vec3& p, const Mat4& m);

void Mat4TransposeFrom(Mat4* to, const Mat4& m);

// The identity for a matrix that has no inverse.
void Mat4Invert(Mat4* to, const Mat4& m);

// ---- Floats that the graphics engine computes with: need no saved floating-point state ------------------------------

struct Vec3f { FLOATOBJ at[3]; };
struct Mat3 { FLOATOBJ at[3][3]; };

// Inline in every case, so that constants travel as plain words and not through a floating-point register.
[[gnu::always_inline]] inline void Vec3fSet(Vec3f* to, FLOATL x, FLOATL y, FLOATL z) {
  FLOATOBJ_SetFloat(&to->at[0], x);
  FLOATOBJ_SetFloat(&to->at[1], y);
  FLOATOBJ_SetFloat(&to->at[2], z);
}
void Vec3fAdd(Vec3f* to, const Vec3f& a, const Vec3f& b);
void Vec3fScale(Vec3f* to, const Vec3f& v, FLOATOBJ s);

void Mat3Init(Mat3* to);
void Mat3Identity(Mat3* to);
void Mat3Multiply(Mat3* to, const Mat3& a, const Mat3& b);
void Mat3Scale(Mat3* to, const Mat3& m, FLOATOBJ s);

// Calls of the graphics engine that change a picture's size, shape or colours, on bitmaps of its own.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "host/engine/drawing.h"
#include "host/engine/pixels.h"
#include "tests/random.h"

namespace {

using host::Bitmap;
using host::Canvas;

// Checks the Canvas calls for stretching, blending, slanting and gradients against results worked
// out independently: pixel by pixel from a formula, from numbers known beforehand, or from a
// second call that has to give the same picture. The fixture supplies random numbers and noise for
// bitmaps. Sampled is the model for which source pixel a stretch shows. Most drawing runs on fresh
// bitmaps or is compared with a copy taken before the call, so that pixels which should stay
// untouched are checked as well.
class EngineStretches : public testing::Test {
 protected:
  // Both ends can come up: Pick(-80, 59) takes the remainder by 140 and adds it to -80. to must
  // not be less than from.
  LONG Pick(LONG from, LONG to) { return from + static_cast<LONG>(random() % static_cast<uint32_t>(to - from + 1)); }
  void Shuffle(Bitmap& bitmap) {
    // Goes through cjBits bytes, so that padding at the ends of rows gets noise too.
    for (ULONG i = 0; i < bitmap->cjBits; ++i) bitmap.Bytes()[i] = random();
  }
  // googletest makes a new fixture for each test, so a test's numbers don't depend on which tests
  // ran before it.
  std::mt19937 random{5 + Given("SEED")};
};

// The pixel of the source that one of the target shows: each is sampled a 64th inside its corner.
LONG Sampled(LONG x, LONG to, LONG toEnd, LONG from, LONG fromEnd) {
  // Exchanged sides are turned round together with the source's, which mirrors the picture. For a
  // target from 10 to 0 and a source from 0 to 5, x = 0 gives 5 - 5 / 640, rounded down to 4;
  // without the 64th it would be 5, outside the source.
  if (to > toEnd) std::swap(to, toEnd), std::swap(from, fromEnd);
  return std::floor(from + (x - to + 1 / 64.0) * (fromEnd - from) / (toEnd - to));
}

// Makes 200 random calls over pairs of formats and compares each target pixel with a model built
// from Sampled, the colour translation, the mask and the clip.
TEST_F(EngineStretches, TakeThePixelBehindEachCorner) {
  constexpr LONG kWidth = 60, kHeight = 40;
  // The two rectangles overlap from (20, 10) to (35, 30). A pixel there must be drawn once: the
  // exclusive or and the inversion of kind 1 would cancel themselves the second time.
  const std::vector<RECTL> clip = {{0, 0, 35, 30}, {20, 10, 60, 38}};
  auto isVisible = [&](LONG x, LONG y) {
    return std::any_of(clip.begin(), clip.end(),
                       [=](const RECTL& r) { return x >= r.left && x < r.right && y >= r.top && y < r.bottom; });
  };
  for (int i = 0; i < 200; ++i) {
    const ULONG formats[] = {BMF_1BPP, BMF_4BPP, BMF_8BPP, BMF_16BPP, BMF_24BPP, BMF_32BPP};
    const ULONG from = formats[Pick(0, 5)], to = formats[Pick(0, 5)];
    Bitmap target(kWidth, kHeight, to), source(50, 45, from), mask(50, 45, BMF_1BPP);
    for (Bitmap* bitmap : {&target, &source, &mask}) Shuffle(*bitmap);
    Bitmap before(kWidth, kHeight, to);
    std::copy_n(target.Bytes(), target->cjBits, before.Bytes());
    // Also far outside, and with sides exchanged.
    const RECTL at = {Pick(-80, 59), Pick(-60, 39), Pick(60, 200), Pick(40, 90)};
    // Picks the side that comes first; its right and bottom are not used. left is at most 59 and
    // right at least 60, so comparing drawn.left with at.left below tells clearly which was taken.
    const RECTL drawn = {Pick(0, 1) ? at.left : at.right, at.top, 0, 0};
    const bool isTurned = Pick(0, 1);
    // Covers the same pixels as at, but may be mirrored in either direction or both.
    const RECTL rectangle = {drawn.left, isTurned ? at.bottom : at.top, drawn.left == at.left ? at.right : at.left,
                             isTurned ? at.top : at.bottom};
    // Has at least one pixel and stays within the 50 by 45 of the source.
    const RECTL read = {Pick(0, 20), Pick(0, 20), Pick(21, 50), Pick(21, 45)};
    // 0: a stretch, 1: with a mask and an operation, 2: without a colour
    const int kind = Pick(0, 2);
    // Taken from the part that is read, so the key is a colour that occurs there.
    const uint32_t key = source.Pixel(read.left, read.top);
    const Canvas::Mask chooser = {mask.Object(), {2, 1}};
    Canvas canvas(target);
    canvas.SetClip(clip);
    // Kind 2 draws to the upright at, the others to the rectangle that may be mirrored. In 0x5566
    // the low byte is for set mask pixels, source exclusive or target, and the high byte for clear
    // ones, the inverted target.
    switch (kind) {
      case 0: ASSERT_TRUE(canvas.Stretch(rectangle, source, read)); break;
      case 1: ASSERT_TRUE(canvas.Stretch(rectangle, source, read, COLORONCOLOR, nullptr, 0x5566, &chooser)); break;
      case 2: ASSERT_TRUE(canvas.CopyWithout(key, at, source, read)); break;
    }
    host::Translation colours(host::PaletteOf(*source.Object()), host::PaletteOf(*target.Object()));
    // The shift starts from 2 in 64 bits so that 32 bits work as well: 2 << 31 less 1 is
    // 0xFFFFFFFF. For 1 bit it is 2 - 1 = 1.
    const uint32_t all = (2ull << (host::BitsPerPixel(to) - 1)) - 1;
    for (LONG y = 0; y < kHeight; ++y) {
      for (LONG x = 0; x < kWidth; ++x) {
        uint32_t expected = before.Pixel(x, y);
        const RECTL& r = kind == 2 ? at : rectangle;
        // Reckoned from the whole rectangle rather than its visible part: clipping must not shift
        // the picture. Outside the rectangle the result may miss the source, so it is used after
        // isInside alone.
        const LONG sx = Sampled(x, r.left, r.right, read.left, read.right);
        const LONG sy = Sampled(y, r.top, r.bottom, read.top, read.bottom);
        const bool isInside = x >= at.left && x < at.right && y >= at.top && y < at.bottom && isVisible(x, y);
        if (isInside) {
          // seen keeps the pixel in the source's format, since the key is compared before the
          // colours are translated.
          uint32_t pixel = source.Pixel(sx, sy), seen = pixel;
          if (!(colours.flXlate & XO_TRIVIAL))
            pixel =
                colours.flXlate & XO_TABLE ? colours.table[pixel] : colours.to->PixelOf(colours.from->DeepOf(pixel));
          if (kind == 0) expected = pixel;
          if (kind == 1) {
            // The mask starts at (2, 1) for the corner of read. It can run out before the source
            // does: with read.left = 0, sx = 49 asks for mask column 51 of 50. Such pixels stay as
            // they were.
            const LONG mx = sx - read.left + 2, my = sy - read.top + 1;
            if (mx < 50 && my < 45) expected = mask.Pixel(mx, my) ? expected ^ pixel : ~expected & all;
          }
          // At 32 bits the top byte has no say in whether a pixel matches the key; in the other
          // formats the whole pixel counts.
          if (kind == 2 && ((seen ^ key) & (from == BMF_32BPP ? 0xFFFFFF : ~0u))) expected = pixel;
        }
        ASSERT_EQ(target.Pixel(x, y), expected & all) << "call " << i << ", kind " << kind << " at " << x << ", " << y;
      }
    }
  }
}

// Draws the same three steps twice, once with a bitmap as its own source and once from a separate
// one. If a call read pixels that it had already written, the results would differ.
TEST_F(EngineStretches, ReadBeforeTheyDraw) {
  Bitmap bitmap(64, 48, BMF_32BPP), expected(64, 48, BMF_32BPP), source(64, 48, BMF_32BPP);
  Shuffle(bitmap);
  for (Bitmap* copy : {&expected, &source}) std::copy_n(bitmap.Bytes(), bitmap->cjBits, copy->Bytes());
  const BLENDFUNCTION half = {AC_SRC_OVER, 0, 128, 0};
  const POINTFIX corners[] = {{40 << 4, 4 << 4}, {44 << 4, 40 << 4}, {6 << 4, 8 << 4}};
  for (auto [target, from] : {std::pair(&bitmap, &bitmap), std::pair(&expected, &source)}) {
    Canvas canvas(*target);
    EXPECT_TRUE(canvas.Stretch({5, 4, 60, 44}, *from, {0, 0, 30, 30}));
    // The next call on the shared bitmap reads what this one left, so the separate source has to
    // catch up before each further step.
    if (from == &source) std::copy_n(expected.Bytes(), expected->cjBits, source.Bytes());
    EXPECT_TRUE(canvas.Blend({0, 4, 50, 44}, *from, {3, 3, 53, 43}, half));
    if (from == &source) std::copy_n(expected.Bytes(), expected->cjBits, source.Bytes());
    EXPECT_TRUE(canvas.Slant(corners, *from, {0, 0, 64, 48}));
  }
  EXPECT_EQ(host::Difference(bitmap, expected), "");
}

// What becomes of pixels without a place of their own.
TEST_F(EngineStretches, ShrinkByTheirMode) {
  Bitmap source(4, 2, BMF_32BPP), target(3, 1, BMF_32BPP);
  // Each row of four is one line of the source. The left 2 by 2 block is red, green, blue, green:
  // its bits joined by and give 0, by or 0xFFFFFF, and the average is 0x408040, with 63.75 and
  // 127.5 rounded up. The right block averages (0x80 + 0x80 + 0x40 + 0xC0) / 4 = 0x80.
  const uint32_t pixels[] = {0xFF0000, 0x00FF00, 0x808080, 0x808080, 0x0000FF, 0x00FF00, 0x404040, 0xC0C0C0};
  std::copy_n(pixels, 8, reinterpret_cast<uint32_t*>(source.Bytes()));
  struct Case { ULONG mode; uint32_t left, right; };
  for (const Case& c : {Case{COLORONCOLOR, 0xFF0000, 0x808080}, Case{BLACKONWHITE, 0x000000, 0x000000},
                        Case{WHITEONBLACK, 0xFFFFFF, 0xC0C0C0}, Case{HALFTONE, 0x408040, 0x808080}}) {
    ASSERT_TRUE(Canvas(target).Stretch({0, 0, 2, 1}, source, {0, 0, 4, 2}, c.mode));
    EXPECT_EQ(target.Pixel(0, 0), c.left) << c.mode;
    EXPECT_EQ(target.Pixel(1, 0), c.right) << c.mode;
    // Mirrored onto pixels 2 and 1. The modes that combine pixels just swap their results, but
    // COLORONCOLOR now meets columns 3 and 1 of the source instead of 0 and 2, hence the green.
    ASSERT_TRUE(Canvas(target).Stretch({3, 0, 1, 1}, source, {0, 0, 4, 2}, c.mode));
    EXPECT_EQ(target.Pixel(1, 0), c.mode == COLORONCOLOR ? 0x808080 : c.right) << c.mode;
    EXPECT_EQ(target.Pixel(2, 0), c.mode == COLORONCOLOR ? 0x00FF00 : c.left) << c.mode;
  }
}

TEST_F(EngineStretches, BlendByTheirAlpha) {
  auto channel = [](uint32_t pixel, uint32_t k) { return double(pixel >> 8 * k & 0xFF); };
  for (uint32_t alpha : {0, 1, 100, 254, 255}) {
    for (BYTE format : {BYTE{0}, AC_SRC_ALPHA}) {
      Bitmap source(40, 20, BMF_32BPP), target(40, 20, BMF_32BPP), before(40, 20, BMF_32BPP);
      Shuffle(source);
      Shuffle(before);
      std::copy_n(before.Bytes(), before->cjBits, target.Bytes());
      // Colours have their alpha in them already.
      for (uint32_t i = 0; format && i < 800; ++i) {
        uint8_t* pixel = source.Bytes() + 4 * i;
        // Random bytes seldom hit the ends of the range, so the first 20 pixels are wholly
        // transparent or wholly opaque.
        if (i < 20) pixel[3] = i < 10 ? 0 : 255;
        for (uint32_t k = 0; k < 3; ++k) pixel[k] = pixel[k] * pixel[3] / 255;
      }
      ASSERT_TRUE(Canvas(target).Blend({0, 0, 40, 20}, source, {0, 0, 40, 20},
                                       {AC_SRC_OVER, 0, static_cast<BYTE>(alpha), format}));
      for (LONG i = 0; i < 800; ++i) {
        const LONG x = i % 40, y = i / 40;
        const uint32_t s = source.Pixel(x, y), d = before.Pixel(x, y);
        // hides is the share of the target that is lost. The source is weighted by part alone,
        // since its own alpha has been multiplied in above; using hides there would apply it
        // twice.
        const double part = alpha / 255.0, hides = format ? part * (s >> 24) / 255 : part;
        // What is wholly there or not there at all is exact.
        const double error = hides == 0 || hides == 1 ? 0 : 1;
        // The fourth byte is blended by the same rule as the colours.
        for (uint32_t k = 0; k < 4; ++k) {
          ASSERT_NEAR(channel(target.Pixel(x, y), k), channel(s, k) * part + channel(d, k) * (1 - hides), error)
              << "alpha " << alpha << ", byte " << k << " of " << std::hex << s << " on " << d;
        }
      }
    }
  }
  // One pixel over an area, with other colours than the target's.
  Bitmap dot(1, 1, BMF_8BPP), target(30, 20, BMF_16BPP);
  dot.Bytes()[0] = 255;
  ASSERT_TRUE(Canvas(target).Blend({3, 3, 30, 20}, dot, {0, 0, 1, 1}, {AC_SRC_OVER, 0, 128, 0}));
  EXPECT_EQ(target.Pixel(2, 3), 0u);
  // White at 128 of 255 is 128 in each channel, which is 16 in five bits and 32 in six.
  EXPECT_EQ(target.Pixel(3, 3), 16u << 11 | 32 << 5 | 16);
  EXPECT_EQ(target.Pixel(29, 19), target.Pixel(3, 3));
  // Refused: an operation other than AC_SRC_OVER, and then a source rectangle wider than its
  // bitmap.
  EXPECT_FALSE(Canvas(target).Blend({0, 0, 1, 1}, dot, {0, 0, 1, 1}, {1, 0, 128, 0}));
  EXPECT_FALSE(Canvas(target).Blend({0, 0, 2, 1}, dot, {0, 0, 2, 1}, {AC_SRC_OVER, 0, 128, 0}));
}

// Channels have 16 bits with the visible byte on top, so 0xFF00 is full and 0x8000 becomes 0x80.
constexpr TRIVERTEX Corner(LONG x, LONG y, USHORT red, USHORT green, USHORT blue) {
  return {x, y, red, green, blue, 0};
}

TEST_F(EngineStretches, ColoursRunFromCornerToCorner) {
  Bitmap bitmap(100, 60, BMF_32BPP);
  Canvas canvas(bitmap);
  // The first corner lies on the right, and above what is seen.
  const auto corners = {Corner(90, -10, 0, 0xFF00, 0x8000), Corner(10, 50, 0xFF00, 0, 0x8000)};
  canvas.SetClip({{0, 0, 100, 30}, {0, 20, 60, 60}});
  for (ULONG mode : {GRADIENT_FILL_RECT_H, GRADIENT_FILL_RECT_V}) {
    ASSERT_TRUE(canvas.Gradient(corners, {0, 1}, mode));
    for (LONG y = 0; y < 60; ++y) {
      for (LONG x = 0; x < 100; ++x) {
        const uint32_t pixel = bitmap.Pixel(x, y);
        // Outside the rectangle, or in the corner that neither clip rectangle covers. Both modes
        // fill the same pixels, so the second needs no cleared bitmap.
        if (x < 10 || x >= 90 || y >= 50 || (x >= 60 && y >= 30)) {
          ASSERT_EQ(pixel, 0u) << x << ", " << y;
          continue;
        }
        // The run starts at the corner and not at the first visible row: at y = 0 ten of the 60
        // rows have passed, and red is already 1/6 of full.
        const double red = mode == GRADIENT_FILL_RECT_H ? (90 - x) / 80.0 : (y + 10) / 60.0;
        ASSERT_NEAR(pixel >> 16, red * 255, 1) << x << ", " << y;
        ASSERT_NEAR(pixel >> 8 & 0xFF, (1 - red) * 255, 1) << x << ", " << y;
        ASSERT_EQ(pixel & 0xFF, 0x80u) << x << ", " << y;
      }
    }
  }
  // The second index lies far beyond the two corners, so the call has to fail.
  EXPECT_FALSE(canvas.Gradient(corners, {0, 0x10000000}, GRADIENT_FILL_RECT_H));
}

// Triangles around a point share no pixel and leave none out.
TEST_F(EngineStretches, TrianglesFitTogether) {
  for (int i = 0; i < 40; ++i) {
    // Starts with the very centre, where the shared edges are exact diagonals. Values from 1 to 39
    // keep the point inside the square, so none of the four triangles is empty.
    const LONG x = i == 0 ? 20 : Pick(1, 39), y = i == 0 ? 20 : Pick(1, 39);
    std::vector<TRIVERTEX> corners = {Corner(x, y, 0xFF00, 0xFF00, 0xFF00)};
    for (auto [cx, cy] : {std::pair(0, 0), {40, 0}, {40, 40}, {0, 40}})
      corners.push_back(Corner(cx, cy, 0xFF00, 0xFF00, 0xFF00));
    // Counts how many triangles cover a pixel. It is larger than the square of 40, so that drawing
    // past the right or lower edge shows.
    std::vector<int> covered(45 * 45);
    for (ULONG k = 0; k < 4; ++k) {
      Bitmap bitmap(45, 45, BMF_32BPP);
      std::vector<ULONG> mesh = {0, 1 + k, 1 + (k + 1) % 4};
      // Turns every other triangle the other way round, as the order of corners must not change
      // what is covered.
      if (k & 1) std::swap(mesh[0], mesh[1]);
      ASSERT_TRUE(Canvas(bitmap).Gradient(corners, mesh, GRADIENT_FILL_TRIANGLE));
      for (LONG at = 0; at < 45 * 45; ++at) covered[at] += bitmap.Pixel(at % 45, at / 45) == 0xFFFFFF;
    }
    for (LONG at = 0; at < 45 * 45; ++at)
      ASSERT_EQ(covered[at], at % 45 < 40 && at / 45 < 40)
          << "around " << x << ", " << y << " at " << at % 45 << ", " << at / 45;
  }
  // Two of them with a rectangle's colours give the rectangle.
  Bitmap one(50, 30, BMF_32BPP), two(50, 30, BMF_32BPP);
  const auto corners = {Corner(0, 0, 0, 0x4000, 0xFF00), Corner(50, 30, 0xFF00, 0x8000, 0),
                        Corner(50, 0, 0xFF00, 0x8000, 0), Corner(0, 30, 0, 0x4000, 0xFF00)};
  ASSERT_TRUE(Canvas(one).Gradient(corners, {0, 1}, GRADIENT_FILL_RECT_H));
  // The triangles share the diagonal between corners 2 and 3. The colours depend on x alone, as in
  // the horizontal gradient; rounding may differ by 1.
  ASSERT_TRUE(Canvas(two).Gradient(corners, {0, 2, 3, 1, 2, 3}, GRADIENT_FILL_TRIANGLE));
  for (LONG at = 0; at < 50 * 30; ++at)
    for (uint32_t k = 0; k < 24; k += 8)
      ASSERT_NEAR(one.Pixel(at % 50, at / 50) >> k & 0xFF, two.Pixel(at % 50, at / 50) >> k & 0xFF, 1) << at;
}

TEST_F(EngineStretches, UprightParallelogramsAreStretches) {
  for (ULONG format : {BMF_1BPP, BMF_8BPP, BMF_32BPP}) {
    Bitmap source(30, 20, format), mask(30, 20, BMF_1BPP);
    Shuffle(source);
    Shuffle(mask);
    const Canvas::Mask chooser = {mask.Object(), {1, 2}};
    // Enlarged upright, mirrored from left to right, and turned both ways while made narrower.
    for (const RECTL& to : {RECTL{3, 2, 47, 38}, RECTL{47, 2, 3, 38}, RECTL{40, 30, 30, 10}}) {
      Bitmap slanted(50, 40, BMF_32BPP), stretched(50, 40, BMF_32BPP);
      // Fixed point with four bits of fraction, in the order of the picture's upper left, upper
      // right and lower left corners.
      const POINTFIX corners[] = {
          {to.left << 4, to.top << 4}, {to.right << 4, to.top << 4}, {to.left << 4, to.bottom << 4}};
      ASSERT_TRUE(Canvas(slanted).Slant(corners, source, {2, 1, 28, 17}, &chooser));
      ASSERT_TRUE(Canvas(stretched).Stretch(to, source, {2, 1, 28, 17}, COLORONCOLOR, &chooser));
      ASSERT_EQ(host::Difference(slanted, stretched), "");
    }
  }
  // A quarter turn.
  Bitmap source(30, 20, BMF_32BPP), turned(20, 30, BMF_32BPP);
  Shuffle(source);
  // The upper left corner goes to the upper right and the source's rows run downwards. So target
  // (19, 0) shows source (0, 0), and target (0, 0) shows source (0, 19).
  ASSERT_TRUE(Canvas(turned).Slant({{20 << 4, 0}, {20 << 4, 30 << 4}, {0, 0}}, source, {0, 0, 30, 20}));
  for (LONG y = 0; y < 30; ++y)
    for (LONG x = 0; x < 20; ++x) ASSERT_EQ(turned.Pixel(x, y), source.Pixel(y, 19 - x)) << x << ", " << y;
}

}  // namespace

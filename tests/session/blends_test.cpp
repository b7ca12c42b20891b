// Stretches, blends and gradients on a device's surfaces look like those on bitmaps of the graphics engine.
#include <random>

#include "host/engine/drawing.h"
#include "host/engine/pixels.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 200, kHeight = 120;

// Blends may differ by one step of a channel; indices of colours have to be the same.
void ExpectAlike(SURFOBJ& surface, host::Bitmap& expected) {
  const auto shown = host::Read(surface);
  const HPALETTE_& palette = host::PaletteOf(surface);
  for (LONG y = 0; y < kHeight; ++y) {
    for (LONG x = 0; x < kWidth; ++x) {
      const uint32_t one = shown->Pixel(x, y), other = expected.Pixel(x, y);
      if (one == other) continue;
      ASSERT_FALSE(palette.IsIndexed()) << x << ", " << y << ": " << one << " and " << other;
      for (const ULONG mask : palette.masks) {
        // mask & -mask is the lowest bit of a channel and so one step of it: 0x20 for 0x7E0, which
        // lets 0x7C0 and 0x7E0 pass as alike. The subtraction is done in 64 bits with a sign, so
        // it can't wrap when the second value is the greater one.
        const int64_t step = mask & -mask, difference = int64_t{one & mask} - (other & mask);
        ASSERT_LE(std::abs(difference), step) << x << ", " << y << std::hex << ": " << one << " and " << other;
      }
    }
  }
}

}  // namespace

// Runs one list of calls on a bitmap of the engine, on a bitmap made for the display and on the
// screen, at three depths. The first result is the measure for the other two.
TEST(Blends, LookLikeTheGraphicsEngines) {
  host::BoardProfile profile = host::PlainProfile(1);
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  Session session(profile);
  ASSERT_TRUE(session.Load());
  for (uint32_t bits : {8, 16, 32}) {
    SCOPED_TRACE(bits);
    ASSERT_TRUE(session.EnableHead(0, host::Mode(kWidth, kHeight, bits)) && session.heads[0]->EnableSurface());
    host::Display& display = *session.heads[0];
    {
      std::mt19937 random(bits + Given("SEED"));
      host::Bitmap source(display, 90, 70, host::Keeper::Engine), deep(90, 70, BMF_32BPP), given(display, 90, 70);
      host::Bitmap mask(90, 70, BMF_1BPP), bitmap(display, kWidth, kHeight);
      host::Bitmap expected(display, kWidth, kHeight, host::Keeper::Engine);
      for (host::Bitmap* each : {&source, &deep, &mask})
        for (ULONG i = 0; i < (*each)->cjBits; ++i) each->Bytes()[i] = random();
      // Gives the second source the same picture, so that the engine's target draws from the
      // engine's bitmap and the other two from the display's.
      ASSERT_TRUE(host::Canvas(given).Copy({0, 0, 90, 70}, source, {0, 0}));
      const host::Canvas::Mask chooser = {mask.Object(), {0, 0}};
      const RECTL all = {0, 0, kWidth, kHeight}, whole = {0, 0, 90, 70}, part = {10, 5, 41, 32};
      for (SURFOBJ* target : {expected.Object(), bitmap.Object(), display.Surface()}) {
        SURFOBJ& from = target == expected.Object() ? *source.Object() : *given.Object();
        host::Canvas canvas(*target);
        EXPECT_TRUE(canvas.Stretch(all, from, whole));
        // No blend lies on another: their steps would add up.
        canvas.SetClip({{0, 0, 100, 70}, {50, 30, 185, 118}, {100, 5, 198, 60}});
        EXPECT_TRUE(
            canvas.Gradient({{0, 0, 0xFF00, 0, 0, 0}, {60, 40, 0, 0x8000, 0xFF00, 0}}, {0, 1}, GRADIENT_FILL_RECT_V));
        EXPECT_TRUE(canvas.Gradient({{0, 45, 0xFF00, 0, 0, 0}, {60, 45, 0, 0xFF00, 0, 0}, {30, 110, 0, 0, 0xFF00, 0}},
                                    {0, 1, 2}, GRADIENT_FILL_TRIANGLE));
        EXPECT_TRUE(canvas.Blend({65, 0, 115, 50}, from, {20, 10, 70, 60}, {AC_SRC_OVER, 0, 90, 0}));
        EXPECT_TRUE(canvas.Blend({65, 55, 115, 115}, deep, whole, {AC_SRC_OVER, 0, 200, AC_SRC_ALPHA}));
        // A single source pixel is stretched over 30 x 40.
        EXPECT_TRUE(canvas.Blend({120, 0, 150, 40}, from, {3, 3, 4, 4}, {AC_SRC_OVER, 0, 128, 0}));
        // The key is the pixel at (12, 8), which lies in the part, so at least one source pixel is
        // left out. The part of 31 x 27 is drawn in its own size here and enlarged to 70 x 40 by
        // the next call.
        EXPECT_TRUE(canvas.CopyWithout(source.Pixel(12, 8), {120, 45, 151, 72}, from, part));
        EXPECT_TRUE(canvas.CopyWithout(source.Pixel(12, 8), {120, 75, 190, 115}, from, part));
        // Left is greater than right and top greater than bottom, so the picture is mirrored both
        // ways. The code 0x66 in both bytes combines it with the ground by exclusive or.
        EXPECT_TRUE(canvas.Stretch({198, 72, 155, 45}, from, part, COLORONCOLOR, nullptr, 0x6666));
        EXPECT_TRUE(canvas.Stretch({155, 0, 198, 40}, from, whole, HALFTONE, &chooser));
        // Corners count in sixteenths of a pixel: 1285 is 80 5/16 and 2245 is 140 5/16, so the
        // picture is slanted and two of its corners lie between pixels.
        EXPECT_TRUE(canvas.Slant({{130 << 4, 1285}, {180 << 4, 1360}, {2245, 110 << 4}}, from, whole));
      }
      ExpectAlike(*bitmap.Object(), expected);
      ExpectAlike(*display.Surface(), expected);
    }
    // The bitmaps were made on this head's display, so their block ends before the head goes.
    session.DisableHead(0);
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

// Text, lines and paths on desktops: what the driver makes of them, against the graphics engine's own pictures.
#include <random>

#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

host::BoardProfile Profile() {
  host::BoardProfile profile = host::PlainProfile(1);
  profile.miniport.modes = {{340, 200, 60}};
  return profile;
}

// Draws the same things at each call, since the generator starts anew from the same seed; without
// that two targets could not be compared. The kind of drawing follows from i, while random numbers
// choose places and colours.
void Draw(SURFOBJ& target, host::Font (&fonts)[4]) {
  std::minstd_rand random(5 + Given("SEED"));
  // Gives 0 to limit - 1, so limit must be above 0.
  auto below = [&](LONG limit) { return LONG(random() % uint32_t(limit)); };
  const SIZEL size = target.sizlBitmap;
  host::Canvas canvas(target);
  host::Brush ground(host::MakeRgb(90, 140, 200));
  ASSERT_TRUE(canvas.Fill({0, 0, size.cx, size.cy}, ground));
  for (uint32_t i = 0; i < 60; ++i) {
    const LONG x = below(size.cx), y = below(size.cy);
    // A clip stays until the next call, so rounds 3, 6 and so on still draw with the empty list
    // set one round before.
    if (i % 3 == 1) canvas.SetClip({{0, 0, x, 90}, {20, 95, size.cx, size.cy - 5}, {x / 2, 40, size.cx, 60}});
    if (i % 3 == 2) canvas.SetClip({});
    const host::Rgb colour = random() & 0xFFFFFF;
    host::Canvas::Lettering look = {.colour = colour, .longestRun = i % 5};
    // Falls together with fonts[0], as both go by i % 4; every second one of these rounds gets a
    // box as well.
    if (i % 4 == 0) look.ground = colour ^ 0xFFFFFF;
    if (i % 8 == 0) look.box = RECTL{x - 3, y - 3, x + 50, y + 10};
    ASSERT_TRUE(canvas.Text({x - 40, y - 10}, u"The quick (brown) fox, 12 345", fonts[i % 4], look));
    // On a target 340 wide the end lies between -100 and 579, so lines can run over the edges. i %
    // 16 + 1 goes through the mixes 1 to 16.
    ASSERT_TRUE(canvas.Line({x, y}, {below(2 * size.cx) - 100, below(2 * size.cy) - 100}, colour, i % 16 + 1));
    host::Path path;
    path.longestRun = i % 6 ? i % 6 : ~0u;
    // In sixteenths of a pixel; odd rounds start one sixteenth lower.
    path.MoveTo({16 * x, 16 * y + LONG(i % 2)});
    path.LineTo({host::Pixel(x + 20, y), host::Pixel(x + 20, y + 20)});
    path.CurveTo(host::Pixel(x + 20, y + 40), host::Pixel(x - 30, y + 40), host::Pixel(x, y + 20));
    if (i & 2) path.Close();
    path.MoveTo(host::Pixel(x + 3, y + 3));
    path.LineTo({host::Pixel(x + 10, y + 17)});
    host::Pen pen(colour);
    // Width and dashes go by different divisors, so they meet only in rounds 0 and 35.
    if (i % 5 == 0) pen.width = 5;
    if (i % 7 == 0) pen.dashes = {2, 1};
    ASSERT_TRUE(canvas.Stroke(path, pen, i % 16 + 1));
  }
}

TEST(Letters, DesktopsShowWhatTheEngineDraws) {
  Session session(Profile());
  ASSERT_TRUE(session.Load());
  for (uint32_t bits : {8, 16, 32}) {
    // In true colours a smoothed letter may be a step away from the engine's, and lines with a mix make more of that.
    const bool isSmooth = bits == 8;
    host::Font fonts[] = {host::Font({.height = 14}), host::Font({.face = host::Face::Fixed, .height = 13}),
                          host::Font({.face = host::Face::Bold, .height = 20, .isSmooth = isSmooth}),
                          host::Font({.face = host::Face::Serif, .height = 33, .isSmooth = isSmooth})};
    ASSERT_TRUE(session.EnableHead(0, host::Mode(340, 200, bits)));
    host::Display& display = *session.heads[0];
    ASSERT_TRUE(display.EnableSurface());
    host::Bitmap expected(display, 340, 200, host::Keeper::Engine);
    Draw(*display.Surface(), fonts);
    // Uses the same font objects as the call before, so a difference comes from the drawing and
    // not from the choice of letters.
    Draw(expected, fonts);
    EXPECT_EQ(host::Difference(*host::Read(*display.Surface()), expected), "") << bits;
    session.DisableHead(0);
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

}  // namespace

// Surfaces that belong to a driver: the engine asks it for bitmaps, brushes and colours, hands it the calls that it
// hooks, and draws the others on copies.
#include <gtest/gtest.h>

#include <chrono>
#include <random>
#include <thread>

#include "host/engine/drawing.h"
#include "tests/host/small_driver.h"
#include "tests/random.h"

namespace {

using small_driver::state;

// A driver with one display on it, started by Enable and not by the constructor, so that each test
// chooses depth and hooks. The destructor takes the display down before the driver on which it was
// built, and only then asks the books whether anything is still lent.
struct DriverSurfaces : testing::Test {
  ~DriverSurfaces() override {
    display.reset();
    driver.reset();
    EXPECT_EQ(books.Left(), "");
  }
  // Clears the counts of the small driver and sets its wishes before it starts. A display from an
  // earlier call has to be reset first: the assignment to driver destroys the old driver, and
  // emplace would destroy the old display only after that.
  void Enable(uint32_t bits, ULONG hooks) {
    state = {};
    state.bits = bits;
    state.hooks = hooks;
    driver = host::Driver::Start(small_driver::Enable);
    display.emplace(*driver, nullptr);
    ASSERT_TRUE(display->EnablePdev(host::Mode(100, 60, bits)) && display->EnableSurface());
  }

  // Declared first, so that it exists before the driver and the display borrow anything.
  host::Books books;
  std::unique_ptr<host::Driver> driver;
  std::optional<host::Display> display;
};

void Shuffle(host::Bitmap& bitmap, std::mt19937& random) {
  for (ULONG i = 0; i < bitmap->cjBits; ++i) bitmap.Bytes()[i] = random();
}

// The same calls on the desktop, on a driver's bitmap and on one of the engine's.
void DrawEverything(host::Display& display) {
  std::mt19937 random(3 + Given("SEED"));
  host::Bitmap taken(display, 100, 60), kept(display, 100, 60, host::Keeper::Engine);
  ASSERT_TRUE(taken.IsDrivers());
  EXPECT_EQ(taken->iType, STYPE_DEVBITMAP);
  EXPECT_EQ(taken->dhpdev, display.Pdev());
  host::Bitmap source(display, 40, 30, host::Keeper::Engine), takenSource(display, 40, 30), mask(40, 30, BMF_1BPP);
  Shuffle(source, random);
  Shuffle(mask, random);
  // Gives the driver's bitmap the same pixels as source, so that a target may read from either and
  // must end up the same.
  ASSERT_TRUE(host::Canvas(takenSource).Copy({0, 0, 40, 30}, source, {0, 0}));
  host::Brush solid(host::MakeRgb(36, 72, 255)), mixed(host::MakeRgb(200, 100, 7));
  host::Brush hatched(host::Hatch::Cross, host::MakeRgb(255, 0, 0), host::MakeRgb(0, 0, 0));
  host::Bitmap tile(display, 8, 8, host::Keeper::Engine);
  Shuffle(tile, random);
  host::Brush picture(*tile.Object());
  const host::Canvas::Mask chooser = {mask.Object(), {3, 2}};
  SURFOBJ* targets[] = {kept.Object(), taken.Object(), display.Surface()};
  for (SURFOBJ* target : targets) {
    // A surface with a dhsurf reads from the driver's bitmap, the others from the engine's. This
    // covers copies between two surfaces of the driver as well as those within the engine.
    SURFOBJ& from = target->dhsurf ? *takenSource.Object() : *source.Object();
    host::Canvas canvas(*target);
    // Sets each pixel first: later calls combine with what is there, so leftovers from before
    // would show up as differences.
    EXPECT_TRUE(canvas.Fill({0, 0, 100, 60}, mixed));
    canvas.SetOrigin({5, -3});
    for (host::Brush* brush : {&solid, &mixed, &hatched, &picture}) {
      // Four columns, 20 wide and 5 apart, so that no brush covers another's: 2, 27, 52 and 77.
      LONG x = brush == &solid ? 2 : brush == &mixed ? 27 : brush == &hatched ? 52 : 77;
      EXPECT_TRUE(canvas.Fill({x, 2, x + 20, 20}, *brush));
      // 0x5A is the exclusive or of pattern and target. It overlaps the first fill in rows 15 to
      // 19, where the same brush at the same origin cancels itself to zero; a pattern that is
      // shifted between two calls would leave marks there.
      EXPECT_TRUE(canvas.Fill({x, 15, x + 20, 25}, *brush, 0x5A));
    }
    // The two rectangles share the part from 30, 30 to 50, 40. An operation that reads its target
    // would give something else if it ran twice there.
    canvas.SetClip({{0, 20, 50, 40}, {30, 30, 90, 58}});
    EXPECT_TRUE(canvas.Copy({10, 22, 50, 52}, from, {0, 0}));
    // Source and target overlap on one surface, shifted right and down by 5, so the pixels have to
    // be read before they are overwritten.
    EXPECT_TRUE(canvas.Copy({40, 25, 80, 50}, *target, {35, 20}));
    EXPECT_TRUE(canvas.Blt({45, 25, 75, 50}, &from, {5, 3}, &picture, 0x66B8, &chooser));
    const RECTL read = {4, 3, 36, 28};
    // The left edge lies right of the right one, so the picture is mirrored while 32 columns are
    // stretched to 58.
    EXPECT_TRUE(canvas.Stretch({60, 30, 2, 54}, from, read, HALFTONE, &chooser));
    EXPECT_TRUE(canvas.Stretch({10, 10, 30, 26}, from, read, COLORONCOLOR, &picture, 0x5A5A));
    // The colour to leave out is that of a pixel inside the part that is read, so at least one
    // pixel is left out.
    EXPECT_TRUE(canvas.CopyWithout(source.Pixel(10, 10), {30, 20, 94, 45}, from, read));
    // Starts 10 pixels left of the surface: the cut must skip the same columns in the source.
    EXPECT_TRUE(canvas.Blend({-10, 30, 22, 55}, from, read, {AC_SRC_OVER, 0, 90, 0}));
    EXPECT_TRUE(canvas.Gradient({{40, 40, 0xFF00, 0, 0, 0}, {95, 58, 0, 0xFF00, 0, 0}}, {0, 1}, GRADIENT_FILL_RECT_H));
    EXPECT_TRUE(canvas.Slant({{200, 480}, {700, 400}, {320, 900}}, from, read, &chooser));
  }
  // kept, drawn by the engine, is the measure. It is also compared with a reading of itself, which
  // tells a fault of reading from one of drawing.
  for (SURFOBJ* target : targets) EXPECT_EQ(host::Difference(kept, *host::Read(*target)), "");
}

TEST_F(DriverSurfaces, ShowWhatTheSameCallsGiveOnPlainBitmaps) {
  for (uint32_t bits : {8, 32}) {
    constexpr ULONG kAll = HOOK_BITBLT | HOOK_COPYBITS | HOOK_STRETCHBLT | HOOK_STRETCHBLTROP | HOOK_TRANSPARENTBLT |
                           HOOK_ALPHABLEND | HOOK_GRADIENTFILL;
    for (ULONG hooks : {kAll, HOOK_COPYBITS, 0u}) {
      SCOPED_TRACE(testing::Message() << bits << " bits, hooks " << hooks);
      Enable(bits, hooks);
      DrawEverything(*display);
      EXPECT_EQ(state.drawings != 0, (hooks & HOOK_BITBLT) != 0);
      // Holds without hooks too, for then the engine draws on a copy and has to bring it back.
      EXPECT_NE(state.copies, 0u);
      // Once for each brush, and for the mixed colour where it has to be.
      EXPECT_EQ(state.brushes, !(hooks & HOOK_BITBLT) ? 0u : bits == 8 ? 3u : 2u);
      // The driver's bitmaps of DrawEverything ended with that function, so the count is back at
      // zero.
      EXPECT_EQ(state.bitmaps, 0u);
      display.reset();
      driver.reset();
    }
  }
}

TEST_F(DriverSurfaces, RefusalsLeaveTheWorkToTheEngine) {
  Enable(8, HOOK_BITBLT | HOOK_COPYBITS);
  state.takesBitmaps = false;
  host::Bitmap bitmap(*display, 20, 20);
  EXPECT_FALSE(bitmap.IsDrivers());
  // The answer has to be set before the brush is first asked for its form on this surface. The
  // colour then becomes the one pixel that the palette gives for it.
  state.ditherAnswer = DCR_SOLID;
  host::Brush mixed(host::MakeRgb(200, 100, 7));
  EXPECT_EQ(mixed.For(*display->Surface())->iSolidColor,
            host::PaletteOf(*bitmap.Object()).PixelOfRgb(host::MakeRgb(200, 100, 7)));

  // A brush that the driver can't make is drawn by the engine, and may be made later.
  host::Brush hatched(host::Hatch::Cross, host::MakeRgb(255, 0, 0), host::MakeRgb(0, 0, 0));
  host::Canvas canvas(*display->Surface()), expected(bitmap);
  expected.Fill({0, 0, 20, 20}, hatched);
  // Refuses the next allocation only. The first fill therefore meets a brush that can't be made,
  // and the second, with the same brush object, makes it: the counts are 0 and then 1, with equal
  // pictures.
  host::RefuseAllocation(1);
  for (uint32_t brushes : {0, 1}) {
    EXPECT_TRUE(canvas.Fill({0, 0, 20, 20}, hatched));
    EXPECT_EQ(state.brushes, brushes);
    host::Bitmap shown(*display, 20, 20, host::Keeper::Engine);
    host::Canvas(shown).Copy({0, 0, 20, 20}, *display->Surface(), {0, 0});
    EXPECT_EQ(host::Difference(bitmap, shown), "");
  }
  host::RefuseAllocation(0);
}

TEST_F(DriverSurfaces, TheClockTicksForDriversThatWantIt) {
  Enable(32, HOOK_SYNCHRONIZE);
  display->Tick();
  EXPECT_EQ(state.ticks, 1u);
  display->StartClock();
  // The ticks come while this thread merely waits. A plain read could be moved out of the loop,
  // which then would not end.
  const auto ticks = [] { return __atomic_load_n(&state.ticks, __ATOMIC_RELAXED); };
  while (ticks() < 4) std::this_thread::yield();
  display->StopClock();
  // Read after StopClock has returned, so a tick that comes later shows as a difference.
  const uint32_t last = ticks();
  std::this_thread::sleep_for(std::chrono::milliseconds(120));
  EXPECT_EQ(ticks(), last);
  display->StartClock();  // ends with the display
  // The clock must have ended before Enable clears the state, or a late tick could be counted for
  // the next display.
  display.reset();
  Enable(32, 0);
  display->Tick();
  EXPECT_EQ(state.ticks, 0u);
}

}  // namespace

// Blends and gradients of the 3D engine, drawn once more by the graphics engine on bitmaps of its own.
#include <random>

#include "driver/core/entries.h"
#include "driver/draw2d/dev_surface.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/drawing.h"
#include "host/engine/pixels.h"
#include "tests/random.h"
#include "tests/session/drive_out.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 400, kHeight = 60, kWide = 5000, kWideRows = 9;

// Draws the same thing twice, once on a surface of the driver's and once on a bitmap that the
// graphics engine keeps, and compares the two. A test calls Start for a board, draws on both
// sides, calls ExpectAlike and ends with End. The screen's partner is desktop, while small and
// wide hold both sides themselves. Noise and deep are sources that nobody draws to, so both sides
// can share them.
class BlendsAndGradients : public testing::Test {
 protected:
  // A surface of the driver's, and a bitmap that should look like it.
  struct Pair {
    Pair(host::Display& display, LONG width, LONG height)
        : own(display, width, height), plain(display, width, height, host::Keeper::Engine) {}
    host::Bitmap own, plain;
  };

  // Its assertions leave this method and not the test, so callers ask HasFatalFailure before they
  // go on.
  void Start(uint32_t chipWord, uint32_t bits, bool isDeep = false) {
    host::BoardProfile profile = host::PlainProfile(1, chipWord);
    profile.miniport.deepColour = isDeep;
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    // 2400 below the point where 32 bits start again at zero, so that a count upwards from here
    // can pass it during a test.
    profile.miniport.fenceSerial = 0u - 8 * 300;
    session.emplace(profile);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, bits)) &&
                session->heads[0]->EnableSurface());
    host::Display& display = *session->heads[0];
    desktop.emplace(display, kWidth, kHeight, host::Keeper::Engine);
    small.emplace(display, 130, 70);
    wide.emplace(display, 3000, kWideRows);
    noise.emplace(display, kWide, 70, host::Keeper::Engine);
    deep.emplace(kWide, 70, BMF_32BPP);
    // Without this, a bitmap that the driver didn't take would have the graphics engine compared
    // with itself.
    ASSERT_TRUE(small->own.IsDrivers() && wide->own.IsDrivers());
    for (host::Bitmap* each : {&*noise, &*deep})
      for (ULONG i = 0; i < (*each)->cjBits; ++i) each->Bytes()[i] = random();
    // Both partners of each pair get the same part of the noise, from its corner at 0, 0, so they
    // are equal before the first drawing. At 5000 x 70 pixels the noise covers all the targets.
    for (SURFOBJ* target : {display.Surface(), desktop->Object(), small->own.Object(), small->plain.Object(),
                            wide->own.Object(), wide->plain.Object()})
      ASSERT_TRUE(host::Canvas(*target).Copy({0, 0, target->sizlBitmap.cx, target->sizlBitmap.cy}, *noise, {0, 0}));
  }
  // The bitmaps belong to the session's display, so they go before the driver is unloaded. What
  // the session finds left behind after that is what the driver forgot to give back.
  void End() {
    small.reset(), wide.reset(), desktop.reset(), noise.reset(), deep.reset();
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }

  // Channels may differ by one step, which the next drawing mustn't make two.
  void ExpectAlike(SURFOBJ& surface, host::Bitmap& expected) {
    const auto shown = host::Read(surface);
    const HPALETTE_& palette = host::PaletteOf(surface);
    for (LONG y = 0; y < surface.sizlBitmap.cy; ++y) {
      for (LONG x = 0; x < surface.sizlBitmap.cx; ++x) {
        const uint32_t one = shown->Pixel(x, y), other = expected.Pixel(x, y);
        if (one == other) continue;
        for (const ULONG mask : palette.masks) {
          // The lowest bit of a mask is one step of its channel: 0xF800 gives 0x800, and 0xFF00
          // gives 0x100. The difference needs 64 bits with a sign, because either pixel may be the
          // greater.
          const int64_t step = mask & -mask, difference = int64_t{one & mask} - (other & mask);
          ASSERT_LE(std::abs(difference), step) << x << ", " << y << std::hex << ": " << one << " and " << other;
        }
      }
    }
    // The expected bitmap takes over the pixels that were shown, so the next drawing starts from
    // equal pictures and may again differ by one step.
    ASSERT_TRUE(
        host::Canvas(*expected.Object()).Copy({0, 0, surface.sizlBitmap.cx, surface.sizlBitmap.cy}, *shown, {0, 0}));
  }

  // From 0 to limit - 1. The limit must be above zero, since it divides.
  LONG Below(LONG limit) { return static_cast<LONG>(random() % limit); }
  // No rectangles in half of the cases, one in a quarter and 60 in the last. A single one may be
  // as large as the surface. The many are at most an eighth of its width and a quarter of its
  // height, plus one pixel: 51 x 16 on the screen. They start inside it, but may end beyond its
  // edges and overlap each other.
  std::vector<RECTL> AnyClip(const SIZEL& size) {
    constexpr int kCounts[] = {0, 0, 1, 60};
    std::vector<RECTL> clip(kCounts[Below(4)]);
    const SIZEL most = clip.size() == 1 ? size : SIZEL{size.cx / 8 + 1, size.cy / 4 + 1};
    for (RECTL& part : clip) {
      const LONG x = Below(size.cx), y = Below(size.cy);
      part = {x, y, x + 1 + Below(most.cx), y + 1 + Below(most.cy)};
    }
    return clip;
  }

  std::mt19937 random{1 + Given("SEED")};
  std::optional<Session> session;
  std::optional<host::Bitmap> desktop, noise, deep;
  std::optional<Pair> small, wide;
};

constexpr struct { uint32_t chipWord, bits; bool isDeep = false; } kBoards[] = {
    {0x0001, 32}, {0x0009, 32}, {0x0401, 32}, {0x0001, 16}, {0x0401, 16}, {0x0001, 32, true}};

}  // namespace

TEST_F(BlendsAndGradients, BlendsLookLikeTheGraphicsEngines) {
  for (const auto& [chipWord, bits, isDeep] : kBoards) {
    SCOPED_TRACE(testing::Message() << "chip " << std::hex << chipWord << std::dec << ", " << bits << " bits"
                                    << (isDeep ? ", deep" : ""));
    Start(chipWord, bits, isDeep);
    if (HasFatalFailure()) return;
    SURFOBJ& screen = *session->heads[0]->Surface();
    for (int i = 0; i < 60; ++i) {
      SCOPED_TRACE(i);
      const bool toWide = Below(5) == 0;
      SURFOBJ &own = toWide ? *wide->own.Object() : screen,
              &plain = toWide ? *wide->plain.Object() : *desktop->Object();
      enum { Small, Wide, Noise, Deep } kind = static_cast<decltype(kind)>(Below(4));
      // The wide bitmap is the target then and can't be the source too.
      if (toWide && kind == Wide) kind = Small;
      SURFOBJ* const read[][2] = {{small->own.Object(), small->plain.Object()},
                                  {wide->own.Object(), wide->plain.Object()},
                                  {noise->Object(), noise->Object()},
                                  {deep->Object(), deep->Object()}};
      const SIZEL size = read[kind][0]->sizlBitmap;
      // A quarter of the sources begin at the left edge. As x and y lie inside the source, at
      // least one column and one row are left for the rectangle's size.
      const LONG x = Below(4) ? Below(size.cx) : 0, y = Below(size.cy);
      RECTL from = {x, y, x + 1 + Below(size.cx - x), y + 1 + Below(size.cy - y)};
      // The target may begin up to 200 pixels left of the surface and 20 above it, or end beyond
      // the other edges, so the driver has to crop both rectangles alike.
      POINTL at = {Below(own.sizlBitmap.cx + 200) - 200, Below(own.sizlBitmap.cy + 20) - 20};
      RECTL to = {at.x, at.y, at.x + from.right - from.left, at.y + from.bottom - from.top};
      // A single pixel is stretched to 100 x 50, so the whole target gets one colour.
      if (Below(6) == 0) {  // a colour
        from = {x, y, x + 1, y + 1};
        to = {at.x, at.y, at.x + 100, at.y + 50};
      }
      // A quarter of the blends have a constant alpha of 255. The deep bitmap also has an alpha in
      // each pixel, the others don't.
      const BLENDFUNCTION how = {AC_SRC_OVER, 0, static_cast<BYTE>(Below(4) ? Below(256) : 255),
                                 static_cast<BYTE>(kind == Deep)};
      const std::vector<RECTL> clip = AnyClip(own.sizlBitmap);
      for (int side : {0, 1}) {
        // The counter runs on through the whole program, so what counts is how far it moves during
        // this one call.
        const uint32_t calls = host::Calls(host::Service::AlphaBlend);
        host::Canvas canvas(side ? plain : own);
        canvas.SetClip(clip);
        ASSERT_TRUE(canvas.Blend(to, *read[kind][side], from, how));
        const uint32_t now = host::Calls(host::Service::AlphaBlend) - calls;
        // Bitmaps in system memory are worth their way only to targets of 32 bits, and those with ten for a colour have
        // no alpha.
        if (side == 0 && (bits == 32 || kind == Small || kind == Wide) && !(isDeep && kind == Deep)) {
          EXPECT_EQ(now, 0u);
        }
      }
      // What was read may change as soon as the call is back.
      for (SURFOBJ* object : read[kind]) {
        if (kind != Small) break;
        // Overwrites the small source on both sides with the same noise, a column further on with
        // each round. If the board read the source late, the driver's side would show the new
        // pixels.
        ASSERT_TRUE(host::Canvas(*object).Copy({0, 0, size.cx, size.cy}, *noise, {i, 0}));
      }
      ExpectAlike(own, toWide ? wide->plain : *desktop);
      if (HasFatalFailure()) return;
    }
    End();
  }
}

TEST_F(BlendsAndGradients, GradientsLookLikeTheGraphicsEngines) {
  for (const auto& [chipWord, bits, isDeep] : kBoards) {
    SCOPED_TRACE(testing::Message() << "chip " << std::hex << chipWord << std::dec << ", " << bits << " bits"
                                    << (isDeep ? ", deep" : ""));
    Start(chipWord, bits, isDeep);
    if (HasFatalFailure()) return;
    SURFOBJ& screen = *session->heads[0]->Surface();
    for (int i = 0; i < 60; ++i) {
      SCOPED_TRACE(i);
      std::vector<TRIVERTEX> corners(2 + Below(4));
      std::vector<ULONG> mesh(2 * (1 + Below(3)));
      for (TRIVERTEX& corner : corners) {
        // Corners lie up to 150 columns and 30 rows outside the screen. Blue is either full or
        // none, while red and green may take values between.
        corner = {Below(kWidth + 300) - 150, Below(kHeight + 60) - 30, static_cast<USHORT>(Below(0xFF01)),
                  static_cast<USHORT>(Below(0xFF01)), static_cast<USHORT>(Below(3) ? 0xFF00 : 0), 0};
      }
      // Two indexes may name the same corner, and corners come in any order, so some rectangles
      // are empty or turned round.
      for (ULONG& index : mesh) index = Below(corners.size());
      const std::vector<RECTL> clip = AnyClip(screen.sizlBitmap);
      const ULONG mode = Below(2) ? GRADIENT_FILL_RECT_H : GRADIENT_FILL_RECT_V;
      const uint32_t calls = host::Calls(host::Service::GradientFill);
      for (SURFOBJ* target : {&screen, desktop->Object()}) {
        host::Canvas canvas(*target);
        canvas.SetClip(clip);
        ASSERT_TRUE(canvas.Gradient(corners, mesh, mode));
        // What follows holds for the driver's side, which must not hand the gradient on to the
        // graphics engine.
        if (target != &screen) break;
        EXPECT_EQ(host::Calls(host::Service::GradientFill), calls);
      }
      ExpectAlike(screen, *desktop);
      if (HasFatalFailure()) return;
    }
    End();
  }
}

TEST_F(BlendsAndGradients, TakeFewWords) {
  Start(0x0001, 32);
  if (HasFatalFailure()) return;
  SURFOBJ& screen = *session->heads[0]->Surface();
  // Draws twice and measures the second time, when nothing has to be bound any more. The result is
  // the distance between two write positions, so it stands for the words written as long as the
  // ring doesn't start over in between.
  const auto wordsOf = [&](const std::vector<RECTL>& clip, auto draw) {
    host::Canvas canvas(screen);
    canvas.SetClip(clip);
    uint32_t* start = nullptr;
    for (int round : {0, 1}) {  // the surfaces are bound then
      start = session->Pdev()->commandRing->write;
      EXPECT_TRUE(draw(canvas)) << round;
    }
    return session->Pdev()->commandRing->write - start;
  };
  const auto blend = [&](host::Canvas& canvas) {
    return canvas.Blend({10, 10, 60, 50}, small->own, {5, 5, 55, 45}, {AC_SRC_OVER, 0, 100, 0});
  };
  EXPECT_LE(wordsOf({}, blend), 67);
  // Three rectangles cut the target, and each one after the first may cost 30 words more: 67 + 60
  // = 127.
  EXPECT_LE(wordsOf({{0, 0, 20, 60}, {30, 0, 40, 60}, {50, 0, 55, 60}}, blend), 67 + 2 * 30);
  EXPECT_LE(wordsOf({}, [&](host::Canvas& canvas) {
    return canvas.Gradient({{10, 10, 0, 0, 0, 0}, {90, 40, 0xFF00, 0, 0, 0}}, {0, 1}, GRADIENT_FILL_RECT_V);
  }), 51);
  End();
}

TEST_F(BlendsAndGradients, BadCallsDrawNothingOutside) {
  Start(0x0001, 32);
  if (HasFatalFailure()) return;
  SURFOBJ& screen = *session->heads[0]->Surface();
  RECTL extents = {0, 0, kWidth, kHeight};
  POINTL origin = {0, 0};
  // Calls the driver's entry directly, with two indexes for a rectangle. In the first call below,
  // the last index is 0x10000000. Times the 16 bytes of a TRIVERTEX that is 2^32, which is 0 in 32
  // bits and would pass for corner 0.
  const auto fill = [&](SURFOBJ& target, std::vector<TRIVERTEX> corners, std::vector<ULONG> mesh) {
    return DrvGradientFill(&target, nullptr, nullptr, corners.data(), corners.size(), mesh.data(), mesh.size() / 2,
                           &extents, &origin, GRADIENT_FILL_RECT_H);
  };
  // No corner has such a number, and nothing of the mesh is drawn.
  EXPECT_FALSE(fill(screen, {{0, 0, 0, 0, 0, 0}, {50, 50, 0xFF00, 0, 0, 0}}, {0, 1, 0, 0x10000000}));
  // The operation is 1 and not AC_SRC_OVER, which is 0, so the call fails.
  BLENDOBJ blend = {{1, 0, 128, 0}};
  RECTL to = {10, 10, 30, 30}, from = {0, 0, 20, 20};
  EXPECT_FALSE(DrvAlphaBlend(&screen, small->own.Object(), nullptr, nullptr, &to, &from, &blend));
  // Nobody sees what lies around a source.
  blend = {{AC_SRC_OVER, 0, 128, 0}};
  // The source has 130 x 70 pixels, and the rectangles leave it on the left, at the top, on the
  // right (136) and at the bottom (77). The target moves on by 20 columns each time, so no result
  // covers another.
  for (RECTL beyond : {RECTL{-4, 9, 16, 29}, {9, -5, 29, 15}, {116, 9, 136, 29}, {9, 57, 29, 77}}) {
    EXPECT_TRUE(DrvAlphaBlend(&screen, small->plain.Object(), nullptr, nullptr, &to, &beyond, &blend));
    EXPECT_TRUE(EngAlphaBlend(desktop->Object(), small->plain.Object(), nullptr, nullptr, &to, &beyond, &blend));
    to.left += 20, to.right += 20;
  }
  to = {10, 10, 30, 30};
  ExpectAlike(screen, *desktop);
  // Nothing but the target's edges cuts this off.
  for (const LONG far : {1000, 9000, 1 << 20}) {
    SURFOBJ* const targets[] = {small->own.Object(), small->plain.Object()};
    for (SURFOBJ* target : targets) {
      const std::vector<TRIVERTEX> corners = {{-far, -far, 0xFF00, 0, 0, 0}, {far, far, 0, 0xFF00, 0, 0}};
      EXPECT_TRUE(DevSurfaceOf(target) ? fill(*target, corners, {0, 1})
                                       : host::Canvas(*target).Gradient(corners, {0, 1}, GRADIENT_FILL_RECT_H));
    }
    ExpectAlike(*small->own.Object(), small->plain);
  }
  // Nothing was meant for the screen or the wide bitmap here, so a difference would mean that a
  // gradient ran out of its own surface.
  ExpectAlike(screen, *desktop);
  ExpectAlike(*wide->own.Object(), wide->plain);
  End();
}

// Another program has the board.
TEST_F(BlendsAndGradients, DisabledDesktopsGetNothing) {
  Start(0x0001, 32);
  if (HasFatalFailure()) return;
  host::Display& display = *session->heads[0];
  ASSERT_TRUE(display.AssertMode(false));
  // Lets the board finish what Start gave it. Otherwise those pixels would be counted as drawn by
  // the calls below, which have to succeed without drawing.
  session->board.Run();
  const uint64_t pixels = session->board.Progress().pixels;
  host::Canvas canvas(*display.Surface());
  const RECTL to = {10, 10, 60, 50}, from = {5, 5, 55, 45};
  for (SURFOBJ* source : {small->own.Object(), noise->Object()})
    EXPECT_TRUE(canvas.Blend(to, *source, from, {AC_SRC_OVER, 0, 100, 0}));
  EXPECT_TRUE(canvas.Gradient({{10, 10, 0, 0, 0, 0}, {90, 40, 0xFF00, 0, 0, 0}}, {0, 1}, GRADIENT_FILL_RECT_V));
  session->board.Run();
  EXPECT_EQ(session->board.Progress().pixels, pixels);
  ASSERT_TRUE(display.AssertMode(true));
  End();
}

// Pictures come piece by piece then, each of them once. Without any, the graphics engine blends them.
TEST_F(BlendsAndGradients, BlendsTakeLittleMemory) {
  Start(0x0001, 32);
  if (HasFatalFailure()) return;
  SURFOBJ& screen = *session->heads[0]->Surface();
  // At 4 bytes a pixel the first picture has 300 * 50 * 4 = 60,000 bytes and needs several pieces
  // of the 16 KB. The second has 9,600 and fits in one.
  const RECTL pictures[] = {{7, 3, 307, 53}, {40, 2, 80, 62}};
  for (const uint32_t left : {16u << 10, 0u}) {
    SCOPED_TRACE(left);
    const LittleMemory memory(session->Pdev(), left);
    const uint32_t calls = host::Calls(host::Service::AlphaBlend);
    for (SURFOBJ* target : {&screen, desktop->Object()})
      for (const RECTL& from : pictures) {
        const RECTL to = {from.left + 20, from.top - 2, from.right + 20, from.bottom - 2};
        EXPECT_TRUE(host::Canvas(*target).Blend(to, *noise, from, {AC_SRC_OVER, 0, 100, 0}));
      }
    EXPECT_EQ(host::Calls(host::Service::AlphaBlend) - calls, left ? 0 : std::size(pictures));
    ExpectAlike(screen, *desktop);
  }
  End();
}

// Wherever memory is refused, the whole picture is there in the end, and each part was blended once.
TEST_F(BlendsAndGradients, BlendsOutliveRefusedMemory) {
  Start(0x0001, 32);
  if (HasFatalFailure()) return;
  const RECTL all = {0, 0, 3000, kWideRows};
  for (uint32_t step = 1; step < 8; ++step) {
    SCOPED_TRACE(step);
    // Set for the driver's side and lifted before the plain one is drawn. The pictures are not
    // renewed between the rounds. A part blended twice would show: with an alpha of 100, white on
    // black gives 100 once and about 161 twice.
    host::RefuseAllocation(step, 2);
    EXPECT_TRUE(host::Canvas(wide->own).Blend(all, *noise, all, {AC_SRC_OVER, 0, 100, 0}));
    host::RefuseAllocation(0);
    EXPECT_TRUE(host::Canvas(wide->plain).Blend(all, *noise, all, {AC_SRC_OVER, 0, 100, 0}));
    ExpectAlike(wide->own, wide->plain);
  }
  End();
}

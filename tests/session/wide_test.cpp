// Desktops that are too wide or too high for the engine's coordinates.
#include "driver/display/display_users.h"
#include "driver/draw2d/device2d.h"
#include "host/engine/pixels.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/session.h"
#include "tests/session/shown.h"

namespace {

// Draws on desktops of more than 4096 pixels in one direction, with tile edges at 2048 and 4096,
// and compares them with a plain bitmap or with what Artist expects. Start turns a Case into a
// running session with that mode and that shown surface. The tests then draw, read the desktop
// back or compare the shown picture, and unload the session, which must leave nothing behind. What
// uses the display lives in an inner block, so that it is gone before Unload.
struct Case {
  const char* name;
  LONG width, height;
  uint32_t bits, chipWord = 0x0001;
  host::ShownSurface shown = {};
  uint32_t calls = 150;
};

// The option is set before Load, and the mode offered by the miniport is the one enabled. The
// checks are EXPECTs, so the session comes back even when a step has failed.
std::unique_ptr<Session> Start(const Case& test) {
  host::BoardProfile profile = host::PlainProfile(1, test.chipWord);
  profile.miniport.modes = {{static_cast<uint32_t>(test.width), static_cast<uint32_t>(test.height), 60}};
  profile.miniport.shown = test.shown;
  auto session = std::make_unique<Session>(profile);
  session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  EXPECT_TRUE(session->Load() && session->EnableHead(0, host::Mode(test.width, test.height, test.bits)));
  EXPECT_TRUE(session->heads[0]->EnableSurface());
  return session;
}

// Where pixels differ by more than the engine's rounding.
std::string StepsApart(host::Bitmap& a, host::Bitmap& b, const RECTL& rect) {
  const bool isDeep = a->iBitmapFormat == BMF_32BPP;
  for (LONG y = rect.top; y < rect.bottom; ++y) {
    for (LONG x = rect.left; x < rect.right; ++x) {
      const uint32_t one = a.Pixel(x, y), other = b.Pixel(x, y);
      // mask & -mask is the lowest bit of the mask, thus one step of the channel: 0x20 for 0x7E0.
      // Then 0x140 and 0x160 pass, while 0x140 and 0x180 do not. The top byte of a deep pixel is
      // not compared.
      for (const uint32_t mask : {isDeep ? 0xFF0000u : 0xF800u, isDeep ? 0xFF00u : 0x7E0u, isDeep ? 0xFFu : 0x1Fu})
        if (std::abs(int64_t{one & mask} - int64_t{other & mask}) > int64_t{mask & -mask})
          return std::to_string(x) + ", " + std::to_string(y) + ": " + std::to_string(one) + " and " +
                 std::to_string(other);
    }
  }
  return "";
}

}  // namespace

TEST(WideDesktops, LookLikeOthers) {
  for (const Case& test : {Case{"wide", 4112, 24, 32}, {"high", 24, 4112, 16}, {"in strips", 4112, 24, 8, 0x0401},
                           {"wide, turned by half", 4112, 24, 32, 0x0001, {kSurfaceTurned, 2}},
                           {"high, turned by a quarter", 24, 4112, 16, 0x0001, {kSurfaceTurned, 1}, 20},
                           {"wide, grey by tables", 4112, 24, 32, 0x0001, {kSurfaceDeeperTurned, 2, 3}, 20},
                           {"wide when doubled", 4224, 24, 32, 0x0001, {kSurfaceDoubled}, 40}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      Artist artist(*session->heads[0], 1 + Given("SEED"));
      artist.Draw(test.calls);
      // Without a shown surface there is no second picture to compare, so the empty string stands
      // for agreement.
      EXPECT_EQ(test.shown.kind ? Difference(*session, artist.Desktop()) : "", "");
      EXPECT_EQ(artist.Difference(), "");
    }
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
}

// What is drawn in a small part goes into the picture's part, too, wherever that lies.
TEST(WideDesktops, AreShownPartByPart) {
  for (const Case& test : {Case{"wide, turned by half", 4112, 24, 32, 0x0001, {kSurfaceTurned, 2}},
                           {"high, turned by a quarter", 24, 4112, 16, 0x0001, {kSurfaceTurned, 1}},
                           {"wide when doubled", 4224, 24, 32, 0x0001, {kSurfaceDoubled}}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      SURFOBJ* desktop = session->heads[0]->Surface();
      const SIZEL size = desktop->sizlBitmap;
      host::Bitmap plain(*session->heads[0], size.cx, size.cy, host::Keeper::Engine);
      std::mt19937 random(5 + Given("SEED"));
      const auto below = [&](LONG limit) { return static_cast<LONG>(random() % limit); };
      host::Font font({.height = 9});
      for (int i = 0; i < 40; ++i) {
        const POINTL at = {below(size.cx), below(size.cy)};
        // At least one pixel in each direction, at most 90, and cut at the desktop's edge: at.x =
        // 4100 with 4112 columns leaves 12.
        const RECTL part = {at.x, at.y, std::min<LONG>(at.x + 1 + below(90), size.cx),
                            std::min<LONG>(at.y + 1 + below(90), size.cy)};
        const host::Rgb colour = random() & 0xFFFFFF;
        host::Brush brush(colour);
        for (SURFOBJ* target : {desktop, plain.Object()}) {
          host::Canvas canvas(*target);
          const bool isDone = i % 4 == 0   ? canvas.Fill(part, brush, 0x5A)
                              : i % 4 == 1 ? canvas.Line(at, {at.x, part.bottom - 1}, colour)
                              : i % 4 == 2 ? canvas.Text(at, u"Part", font, {.colour = colour, .ground = 0x808080})
                                           : canvas.Fill(part, brush);
          EXPECT_TRUE(isDone);
        }
        // The shown picture is compared after each eighth draw, five times in all, so a difference
        // comes from the last eight.
        if (i % 8 == 7) {
          ASSERT_EQ(Difference(*session, plain), "") << i;
        }
      }
      EXPECT_EQ(host::Difference(*host::Read(*desktop), plain), "");
    }
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
}

// New colours are shown everywhere, also when nobody draws.
TEST(WideDesktops, AreShownAnew) {
  const auto session = Start({"wide, ten bits", 4112, 72, 32, 0x0001, {kSurfaceDeeper, 0, 1}});
  {
    Artist artist(*session->heads[0], 3 + Given("SEED"));
    CPdev* pdev = session->Pdev();
    // The twenty draws are made with copies disabled, and nothing is drawn after they are enabled
    // again, so the refresh has to bring the picture up to date.
    pdev->transform.copiesEnabled = FALSE;
    artist.Draw(20);
    pdev->transform.copiesEnabled = TRUE;
    DisplayedSurfaceRefresh(pdev);
    EXPECT_EQ(Difference(*session, artist.Desktop()), "");
  }
  session->Unload();
  EXPECT_EQ(session->LeftBehind(), "");
}

// Everything crosses the edges of tiles.
TEST(WideDesktops, HaveNoSeams) {
  for (const Case& test : {Case{"wide", 4112, 72, 32}, {"high", 72, 4112, 32}, {"in strips", 4112, 72, 16, 0x0401}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      host::Display& display = *session->heads[0];
      host::Bitmap plain(display, test.width, test.height, host::Keeper::Engine);
      host::Bitmap noise(display, test.width, test.height, host::Keeper::Engine), small(display, 60, 60);
      // The same bytes serve both targets. i * i may wrap, which is well defined for unsigned
      // numbers; i = 16 gives 256 >> 7 = 2.
      for (ULONG i = 0; i < noise->cjBits; ++i) noise.Bytes()[i] = static_cast<uint8_t>(i * i >> 7);
      host::Font font({.height = 15});
      // Hands draw the target's surface as well, so that a copy within the desktop becomes a copy
      // within the bitmap in the other run.
      const auto both = [&](auto draw) {
        host::Canvas canvas(*display.Surface()), expected(*plain.Object());
        EXPECT_TRUE(draw(canvas, *display.Surface()));
        EXPECT_TRUE(draw(expected, *plain.Object()));
      };
      const auto check = [&](const char* what) {
        EXPECT_EQ(host::Difference(*host::Read(*display.Surface()), plain), "") << what;
      };
      const RECTL all = {0, 0, test.width, test.height};
      // Counts calls back into the engine's own drawing, which could give the right pixels without
      // the driver having drawn them.
      const auto fallbacks = [] {
        return host::Calls(host::Service::TextOut) + host::Calls(host::Service::LineTo) +
               host::Calls(host::Service::StrokePath) + host::Calls(host::Service::BitBlt) +
               host::Calls(host::Service::CopyBits);
      };
      // Taken once for both edges: at the second one the comparison also covers the steps, blends
      // and long scrolls of the first.
      const uint32_t before = fallbacks();
      both([&](host::Canvas& canvas, SURFOBJ&) { return canvas.Copy(all, noise, {0, 0}); });
      EXPECT_TRUE(host::Canvas(*small.Object()).Copy({0, 0, 60, 60}, noise, {5, 5}));
      check("upload");
      for (const LONG edge : {2048, 4096}) {
        const bool isWide = test.width > test.height;
        // The area begins 30 pixels before the edge and ends up to 30 behind it. In the wide case
        // that is 2018 to 2078, and 4066 to 4112 at the second edge, where just 16 remain.
        const POINTL at = isWide ? POINTL{edge - 30, 4} : POINTL{4, edge - 30};
        const LONG room = isWide ? test.width : test.height, beyond = std::min(30L, long(room - edge));
        const RECTL over = isWide ? RECTL{at.x, at.y, edge + beyond, 60} : RECTL{at.x, at.y, 60, edge + beyond};
        both([&](host::Canvas& canvas, SURFOBJ&) {
          return canvas.Text(at, u"Seams are not seen here", font, {.colour = 0xFF00});
        });
        both([&](host::Canvas& canvas, SURFOBJ&) {
          canvas.SetClip(
              {{over.left, over.top, over.right, over.top + 20}, {over.left, over.top + 25, over.right, over.bottom}});
          return canvas.Text({at.x, at.y + 10}, u"Clipped", font, {.colour = 0xFF, .ground = 0xFFFF00});
        });
        both([&](host::Canvas& canvas, SURFOBJ&) {
          // XOR shows a pixel that two tiles both draw: the second time takes the first one back.
          return canvas.Line({over.left, over.top}, {over.right, over.bottom}, 0xFF00FF, R2_XORPEN);
        });
        both([&](host::Canvas& canvas, SURFOBJ&) {
          host::Path path;
          path.MoveTo({16 * over.left + 3, 16 * over.top});
          path.LineTo({host::Pixel(over.right, over.bottom - 7), host::Pixel(over.left + 9, over.bottom)});
          path.Close();
          return canvas.Stroke(path, host::Pen(0xFFFFFF), R2_XORPEN);
        });
        both([&](host::Canvas& canvas, SURFOBJ&) {
          host::Brush brush(host::Hatch::Cross, 0x1234, 0x4321);
          canvas.SetOrigin({3, 5});
          return canvas.Fill({over.left, over.bottom - 15, over.right, over.bottom}, brush, 0x5A);
        });
        check("text, lines and patterns");
        both([&](host::Canvas& canvas, SURFOBJ&) {
          // Stays inside the 60 x 60 bitmap: in the wide case at the first edge, 57 x 44 pixels
          // from (2, 7) end at (59, 51).
          return canvas.Copy({over.left + 3, over.top + 3, over.right, over.bottom - 9}, *small.Object(), {2, 7});
        });
        both([&](host::Canvas& canvas, SURFOBJ& surface) {
          return canvas.CopyWithout(0, {at.x, at.y, at.x + 40, at.y + 40}, surface, {1, 1, 41, 41});
        });
        check("copies");
        for (const LONG dx : {-11, 0, 11}) {
          for (const LONG dy : {-7, 0, 7}) {
            // Keeps target and source on the desktop. For left = 2018, right = 2078 and dx = -11
            // the target is 2007 to 2067 and the source 2018 to 2078. A negative start is cut to
            // 0, and the source moves with it.
            const RECTL to = {std::max(over.left + dx, 0), std::max(over.top + dy, 0), over.right - 11,
                              over.bottom - 7};
            both([&](host::Canvas& canvas, SURFOBJ& surface) {
              return canvas.Copy(to, surface, {to.left - dx, to.top - dy});
            });
          }
        }
        check("scrolls");
        EXPECT_EQ(fallbacks(), before);
        // The board takes several steps for this, and the graphics engine draws over the last one.
        both([&](host::Canvas& canvas, SURFOBJ& surface) {
          host::Brush brush(host::Hatch::Cross, 0x1234, 0x4321);
          // The three corners have the same colour, so the gradient has nothing to round and can
          // be compared exactly.
          return canvas.Blt(over, &surface, {1, 1}, &brush, 0xC4C4) &&
                 canvas.Gradient({{over.left, over.top, 0, 0xFF00, 0, 0},
                                  {over.right, over.top, 0, 0xFF00, 0, 0},
                                  {over.left, over.bottom, 0, 0xFF00, 0, 0}},
                                 {0, 1, 2}, GRADIENT_FILL_TRIANGLE);
        });
        check("steps");
        both([&](host::Canvas& canvas, SURFOBJ&) {
          return canvas.Blend({over.left, over.top, over.left + 50, over.top + 50}, *small.Object(), {3, 4, 53, 54},
                              {AC_SRC_OVER, 0, 100, 0});
        });
        both([&](host::Canvas& canvas, SURFOBJ&) {
          return canvas.Gradient(
              {{over.left + 5, over.top + 30, 0x1000, 0xFF00, 0, 0}, {over.right, over.bottom, 0xFF00, 0, 0x8000, 0}},
              {0, 1}, GRADIENT_FILL_RECT_H);
        });
        EXPECT_EQ(StepsApart(*host::Read(*display.Surface()), plain, over), "");
        // The two may now be a step apart. Later checks are exact, so the same noise first makes
        // them equal again.
        both([&](host::Canvas& canvas, SURFOBJ&) { return canvas.Copy(over, noise, {0, 0}); });
        // Long ones, whose parts overlap over several tiles.
        for (const LONG by : {-300, 290}) {
          const POINTL step = isWide ? POINTL{by, 0} : POINTL{0, by};
          // In the wide case -300 copies columns 300 to 4111 to 0, and 290 copies 0 to 3821 to
          // 290. Target and source overlap, so tiles taken in the wrong order would read pixels
          // already overwritten.
          const RECTL to = {std::max(step.x, 0), std::max(step.y, 0), test.width + std::min(step.x, 0),
                            test.height + std::min(step.y, 0)};
          both([&](host::Canvas& canvas, SURFOBJ& surface) {
            return canvas.Copy(to, surface, {to.left - step.x, to.top - step.y});
          });
        }
        check("long scrolls");
      }
    }
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
}

// Four tiles meet there, and all that is drawn belongs to each of them.
TEST(WideDesktops, HaveNoCorners) {
  const Case test = {"turned by half", 4112, 2400, 16, 0x0001, {kSurfaceTurned, 2}};
  const auto session = Start(test);
  {
    host::Display& display = *session->heads[0];
    host::Bitmap plain(display, test.width, test.height, host::Keeper::Engine);
    host::Bitmap noise(display, 100, 100, host::Keeper::Engine);
    for (ULONG i = 0; i < noise->cjBits; ++i) noise.Bytes()[i] = static_cast<uint8_t>(i * i >> 7);
    host::Font font({.height = 15}), soft({.height = 15, .isSmooth = true});
    for (const LONG x : {2048, 4096}) {
      // At the second corner the desktop ends 16 pixels behind it: the area is 4046 to 4112, 66
      // pixels wide instead of 100.
      const RECTL around = {x - 50, 2048 - 50, std::min(x + 50, test.width), 2048 + 50};
      const auto part = [&](SURFOBJ& surface) {
        auto bitmap = std::make_unique<host::Bitmap>(display, 100, 100, host::Keeper::Engine);
        EXPECT_TRUE(
            host::Canvas(*bitmap).Copy({0, 0, around.right - around.left, 100}, surface, {around.left, around.top}));
        return bitmap;
      };
      const auto both = [&](const char* what, auto draw) {
        for (SURFOBJ* surface : {display.Surface(), plain.Object()}) {
          host::Canvas canvas(*surface);
          EXPECT_TRUE(draw(canvas, *surface));
        }
        EXPECT_EQ(host::Difference(*part(*display.Surface()), *part(*plain.Object())), "") << what;
      };
      both("upload", [&](host::Canvas& canvas, SURFOBJ&) { return canvas.Copy(around, noise, {0, 0}); });
      both("pattern", [&](host::Canvas& canvas, SURFOBJ&) {
        host::Brush brush(host::Hatch::Cross, 0x1234, 0x4321);
        return canvas.Fill({x - 20, 2030, around.right, 2070}, brush, 0x5A);
      });
      both("text", [&](host::Canvas& canvas, SURFOBJ&) {
        return canvas.Text({x - 30, 2040}, u"Corner", font, {.colour = 0xFF, .ground = 0xFFFF00});
      });
      // Smooth text may round differently, so it does not go through both, which compares exactly.
      // The upload after it makes the two equal again.
      for (SURFOBJ* surface : {display.Surface(), plain.Object()})
        EXPECT_TRUE(host::Canvas(*surface).Text({x - 30, 2040}, u"Softer", soft, {.colour = 0xFFFFFF}));
      EXPECT_EQ(StepsApart(*part(*display.Surface()), *part(*plain.Object()), {0, 0, around.right - around.left, 100}),
                "");
      both("upload", [&](host::Canvas& canvas, SURFOBJ&) { return canvas.Copy(around, noise, {0, 0}); });
      both("line", [&](host::Canvas& canvas, SURFOBJ&) {
        // Crosses row 2048 about 14 pixels left of the corner and column x at about row 2069, so
        // it runs through three of the tiles. At the second corner it ends at column 4110 of 4112.
        return canvas.Line({x - 40, 2010}, {x + 14, 2090}, 0xFF00FF, R2_XORPEN);
      });
      for (const LONG dx : {-11, 0, 11}) {
        for (const LONG dy : {-7, 0, 7}) {
          both("scroll", [&](host::Canvas& canvas, SURFOBJ& surface) {
            // Inset by the largest step, so the source stays within the area: with dx = 11 it
            // starts at around.left.
            const RECTL to = {around.left + 11, around.top + 7, around.right - 11, around.bottom - 7};
            return canvas.Copy(to, surface, {to.left - dx, to.top - dy});
          });
        }
      }
      EXPECT_EQ(Difference(*session, plain, &around), "");
    }
  }
  session->Unload();
  EXPECT_EQ(session->LeftBehind(), "");
}

// Without memory a call may fail, but the next ones find everything in its place.
TEST(WideDesktops, GetOverRefusals) {
  for (const Case& test :
       {Case{"wide", 4112, 24, 32}, {"wide, turned by half", 4112, 24, 32, 0x0001, {kSurfaceTurned, 2}}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      Artist artist(*session->heads[0], 2 + Given("SEED"));
      SURFOBJ& desktop = *session->heads[0]->Surface();
      host::Font font({.height = 15});
      host::Path path;
      path.MoveTo({host::Pixel(2000, 3)});
      path.LineTo({host::Pixel(2100, 18), host::Pixel(2040, 22)});
      for (uint32_t k = 1; k <= 10; ++k) {
        // The calls below cross a tile's edge at 2048 or 4096. Their results are ignored, as a
        // refused allocation may make them fail; what counts is the state after Repaint.
        host::RefuseAllocation(k);
        host::Canvas canvas(desktop);
        canvas.Copy({10, 0, test.width, test.height}, desktop, {0, 0});
        canvas.Text({2040, 5}, u"Refused", font, {.colour = 0xFF});
        canvas.Stroke(path, host::Pen(0xFFFFFF));
        canvas.Line({4000, 1}, {4110, 22}, 0xFF00);
        // Switched off before Repaint, which has to succeed for the comparisons to mean anything.
        host::RefuseAllocation(0);
        artist.Repaint();
        EXPECT_EQ(test.shown.kind ? Difference(*session, artist.Desktop()) : "", "") << k;
        EXPECT_EQ(artist.Difference(), "") << k;
      }
    }
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
}

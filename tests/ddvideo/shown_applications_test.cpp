// Applications draw on desktops that the outputs show by way of another surface.
#include <random>

#include "driver/core/device_lock.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_head.h"
#include "host/engine/direct_draw.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/shown.h"

namespace {

// The sides differ, so a picture turned by a quarter or three quarters can't keep the desktop's
// dimensions, and a mix-up of the two would show.
constexpr LONG kWidth = 160, kHeight = 100;

// One way to show the desktop. The second value in `surface` counts quarter turns, and `bits` is
// the depth of the mode that the application sees, 32 unless a case says otherwise.
struct Shown { const char* name; host::ShownSurface surface; uint32_t bits = 32; };

// Gives a loaded session whose head 0 has both its surface and DirectDraw. Parameters and options
// are set before Load. Failures here are only EXPECT, so a test goes on with the session it gets.
std::unique_ptr<Session> Start(const Shown& test, bool hasDrawnPointer = false) {
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  profile.miniport.shown = test.surface;
  if (hasDrawnPointer) profile.miniport.parameters[kParameterDrawnPointer] = 1;
  auto session = std::make_unique<Session>(profile);
  session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  EXPECT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, test.bits)));
  EXPECT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
  return session;
}

// Callers close the block that holds their DirectDraw objects first, so that these are gone while
// the driver is still loaded. Only then can the check for leftovers after Unload come out empty.
void End(Session& session) {
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

}  // namespace

// With all that they and the desktop itself draw in turns.
TEST(ShownApplications, DrawOnTheDesktop) {
  for (const Shown& test : {Shown{"turned by a quarter", {kSurfaceTurned, 1}},
                            {"turned by three quarters", {kSurfaceTurned, 3}, 16},
                            {"mirrored", {kSurfaceMirrored}, 8},
                            {"doubled", {kSurfaceDoubled}},
                            {"ten bits", {kSurfaceDeeper, 0, 1}},
                            {"grey by tables, turned", {kSurfaceDeeperTurned, 1, 3}}}) {
    // `bits` is part of the trace because the two seeds below depend on it as well.
    SCOPED_TRACE(testing::Message() << test.name << ", " << test.bits << " bits");
    const auto session = Start(test);
    {
      // The artist's seed is one more than that of `random` below, so that the two don't draw the
      // same numbers. The same SEED repeats both sequences.
      Artist artist(*session->heads[0], test.bits + 1 + Given("SEED"));
      host::DirectDraw directDraw(*session->heads[0]);
      // Taken before the first surface is made and compared at the very end: nothing that the test
      // does in between may raise this count.
      const uint32_t ownBlits = directDraw.OwnBlits();
      const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
      ASSERT_TRUE(screen);
      const auto image = directDraw.Create({.width = kWidth, .height = kHeight});
      ASSERT_TRUE(image);
      // The outputs would show its buffers as they are.
      EXPECT_EQ(directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 1}) != nullptr,
                (session->Pdev()->transform.flags & kTransformDeep) != 0);
      std::mt19937 random(test.bits + Given("SEED"));
      // Gives 0 to limit - 1. The limit must be at least 1, which the callers ensure by adding 1
      // or by taking the distance from a position inside the desktop to its edge.
      const auto below = [&](LONG limit) { return static_cast<LONG>(random() % limit); };
      // Bytes in a pixel: 4, 2 or 1 for 32, 16 or 8 bits.
      const LONG bytes = static_cast<LONG>(test.bits) / 8;
      // This bitmap is the expected picture. Whatever the test does through DirectDraw it repeats
      // here by hand, and Difference then compares it with what the session has.
      host::Bitmap& desktop = artist.Desktop();
      const SIZEL size = desktop->sizlBitmap;
      const auto row = [&](LONG y) { return desktop.Bytes() + y * desktop->lDelta; };
      // Fifteen rounds make three of each kind: 0 locks a part, 1 takes several locks, 2 fills, 3
      // copies within the screen and 4 copies by way of `image`.
      for (int i = 0; i < 15; ++i) {
        artist.Draw(1 + below(3));
        const RECTL whole = {0, 0, size.cx, size.cy};
        RECTL part = {below(size.cx), below(size.cy), 0, 0};
        // Right and bottom are exclusive. The part is never empty and never leaves the desktop:
        // with a width of 160 and left at 159, below(1) is 0 and right becomes 160.
        part.right = part.left + 1 + below(size.cx - part.left);
        part.bottom = part.top + 1 + below(size.cy - part.top);
        const LONG width = part.right - part.left, height = part.bottom - part.top;
        const char* what = "lock";
        if (const int kind = i % 5; kind < 2) {
          // Of several locks one may be for all of it, and neither the first nor the last.
          host::DrawSurface::Pixels pixels, others;
          // Kept before `part` becomes the whole desktop, because the first and the third lock
          // still need the small rectangle.
          const RECTL some = part;
          if (kind == 1) {
            part = whole;
            ASSERT_EQ(screen->Lock(others, &some), DD_OK);
          }
          // Null locks the entire surface. `pixels` comes from this lock alone; the other two
          // write to `others`, whose address isn't used.
          ASSERT_EQ(screen->Lock(pixels, kind ? nullptr : &part), DD_OK);
          if (kind == 1) {
            ASSERT_EQ(screen->Lock(others, &some), DD_OK);
          }
          // In about half of the rounds the desktop is drawn on while the locks are held. The
          // comparison comes afterwards, so the application's view has to include these drawings
          // too.
          if (below(2)) {
            artist.Draw(2);
            session->board.Run();
          }
          uint32_t wrong = 0;
          for (LONG y = part.top; y < part.bottom; ++y) {
            // The locked address belongs to the upper left corner of the locked rectangle, hence
            // rows count from part.top and no left offset is added. The expected bitmap starts at
            // the desktop's origin and needs both.
            uint8_t* at = pixels.data + (y - part.top) * pixels.pitch;
            uint8_t* expected = row(y) + part.left * bytes;
            for (LONG x = 0; x < (part.right - part.left) * bytes; ++x) {
              if (x % 4 != 3) wrong += at[x] != expected[x];  // the fourth byte of a pixel may be anything
              // Each byte is compared before it is overwritten. Only every third row gets new
              // bytes, so the rows between them show whether unlocking spoils what the application
              // left alone.
              if (y % 3 == 0) at[x] = expected[x] = static_cast<uint8_t>(random());
            }
          }
          // Every lock needs an unlock of its own: three for kind 1, one for kind 0.
          for (int locks = kind == 1 ? 3 : 1; locks; --locks) EXPECT_EQ(screen->Unlock(), DD_OK);
          EXPECT_EQ(wrong, 0u) << "bytes that lock " << i << " showed";
        } else if (kind == 2) {
          what = "fill";
          // All 32 bits are random, but a pixel takes only the lowest ones. At 16 bits a value of
          // 0x12345678 leaves 0x5678, which is what memcpy takes from the front of a little-endian
          // value.
          const DWORD value = random();
          EXPECT_EQ(screen->Fill(part, value), DD_OK);
          for (LONG y = part.top; y < part.bottom; ++y)
            for (LONG x = part.left; x < part.right; ++x) memcpy(row(y) + x * bytes, &value, bytes);
        } else {
          what = kind == 3 ? "copy" : "copy by way of another surface";
          // The source has the size of the destination and lies anywhere it fits. At full width
          // the limit is 1 and the position 0. The two may overlap, also within one surface.
          const RECTL from = {below(size.cx - width + 1), below(size.cy - height + 1), 0, 0};
          const RECTL source = {from.left, from.top, from.left + width, from.top + height};
          if (kind == 3) {
            EXPECT_EQ(screen->Blt(part, *screen, source), DD_OK);
          } else {
            // The pixels keep their place in `image`, which is as large as the desktop, and only
            // the second blit moves them to `part`.
            EXPECT_EQ(image->Blt(source, *screen, source), DD_OK);
            EXPECT_EQ(screen->Blt(part, *image, source), DD_OK);
          }
          // The expected copy reads from a snapshot, since source and destination may overlap and
          // a row already written must not serve as source. Taking it from row(0) to row(size.cy)
          // relies on rows that follow each other downwards in memory.
          const std::vector<uint8_t> before(row(0), row(size.cy));
          for (LONG y = 0; y < height; ++y)
            memcpy(row(part.top + y) + part.left * bytes,
                   before.data() + (source.top + y) * desktop->lDelta + source.left * bytes, width * bytes);
        }
        // After the first difference each later round would start from a wrong picture and report
        // it again, so the loop ends. The checks below still run.
        if (const std::string difference = Difference(*session, desktop); !difference.empty()) {
          ADD_FAILURE() << what << " " << i << ": " << difference;
          break;
        }
      }
      // Where the system may draw on the application's screen, it draws on the desktop.
      const auto derived = screen->Derive();
      EXPECT_EQ(derived != nullptr, (session->Pdev()->transform.flags & kTransformGrey) != 0);
      if (derived) {
        host::Brush plain(0x204060);
        // The same fill goes into the derived surface and into the expected bitmap, so the two
        // pictures must agree again afterwards.
        for (SURFOBJ* target : {derived->Object(), desktop.Object()})
          EXPECT_TRUE(host::Canvas(*target).Fill({20, 7, 60, 50}, plain));
        EXPECT_EQ(Difference(*session, desktop), "");
      }
      EXPECT_EQ(artist.Difference(), "");
      EXPECT_EQ(directDraw.OwnBlits(), ownBlits);
    }
    End(*session);
  }
}

namespace {

// What somebody sees: rows as the beam passes them. Outputs stand one above the other, and their beams keep step.
class Viewer {
 public:
  // `part` of the picture has one colour. Nobody looks at the rows that may be written while the blank ends.
  Viewer(Session& session, uint32_t outputs, const RECTL& part) : session_(session), part_(part), outputs_(outputs) {
    // The callback holds `this`, so a Viewer must stay where it was made and must go before its
    // session does. The destructor takes the callback away.
    session.board.OnLines([this](uint32_t lines) { See(Line(), static_cast<LONG>(lines)); });
  }
  ~Viewer() { session_.board.OnLines({}); }

  // The line that the beam of pipe 0 is on, without the other bits of the register. Lines of the
  // blank count on after the visible ones.
  LONG Line() { return static_cast<LONG>(session_.board.Load(PipeCurrentLine(0)) & kPipeLineMask); }

  // `frames` counts the frames whose last visible row has passed, `torn` those among them in which
  // some output showed more than one colour.
  uint32_t frames = 0, torn = 0;

 private:
  // Rows at the top of each output that aren't examined. Of an output with 400 rows only 100 to
  // 399 count.
  static constexpr LONG kFirstRows = 100;

  // Handles `lines` rows that the beam passes from `first` on. It reads them from the displayed
  // surface at that moment, so a change made later can only show in rows still to come.
  void See(LONG first, LONG lines) {
    const CDevSurface& shown = session_.Pdev()->draw2d->displayed;
    const LONG height = static_cast<LONG>(shown.height) / outputs_, all = height + LONG{host::Heads::kBlankLines};
    for (LONG output = 0; output < outputs_; ++output) {
      // For the second of two outputs with 400 rows each, the examined rows begin at 500 and end
      // at 800 or at the part's bottom, whichever comes first.
      const LONG start = std::max(part_.top, output * height + kFirstRows),
                 end = std::min(part_.bottom, (output + 1) * height);
      const LONG top = std::max(output * height + first, start),
                 bottom = std::min(output * height + first + lines, end);
      if (top >= bottom) continue;
      // One column is enough, because each change gives the entire part a single colour.
      const std::vector<uint32_t> column =
          session_.board.ReadPixels({shown.enginePlacement, shown.layout.widthFormat, shown.layout.heightDepth},
                                    part_.left, top, 1, bottom - top);
      // The first examined row sets the colour for this frame and this output, and all further
      // rows must match it. Outputs aren't compared with each other.
      if (top == start) colours_[output] = column[0];
      for (const uint32_t pixel : column) isTorn_ |= pixel != colours_[output];
    }
    // True once in a frame, when the beam passes the last visible row. Whatever has been found
    // until then is counted, and the next frame starts clean.
    if (first < height && first + lines >= height) {
      ++frames;
      torn += isTorn_;
      isTorn_ = false;
    }
    // Rows beyond the end of the blank belong to the next frame. If first + lines is 25 more than
    // `all`, those 25 are examined from row 0 on.
    if (first + lines > all) See(0, first + lines - all);
  }

  Session& session_;
  const RECTL part_;
  const LONG outputs_;
  // One colour for each output, so there can be two outputs at most.
  uint32_t colours_[2] = {};
  bool isTorn_ = false;
};

}  // namespace

// The beam shows a change whole, or not yet, when the driver is told to take care.
TEST(ShownApplications, AreNeverSeenHalfDone) {
  constexpr uint32_t kLong = 400, kShort = 64, kRegistersInRing = 4;
  // Shown is a base here, so its values have braces of their own within those of a Case.
  struct Case : Shown { uint32_t outputs = 1, debugFlags = 0; };
  for (const Case& test : {Case{{"turned by a quarter", {kSurfaceTurned, 1}}},
                           {{"turned by half", {kSurfaceTurned, 2}}, 2},
                           {{"turned by three quarters", {kSurfaceTurned, 3}, 16}, 1, kRegistersInRing}}) {
    // One or three quarter turns swap the sides. The mode is then 400 by 64, so that the beam
    // still passes 400 rows, as it does on each output of the other case.
    const bool isSideways = test.surface.quarterTurns & 1;
    // The run without care is the counter-check: if the viewer found no torn frame there, finding
    // none with care would mean nothing.
    for (const bool isCareful : {false, true}) {
      SCOPED_TRACE(testing::Message() << test.name << (isCareful ? ", with care" : ""));
      host::BoardProfile profile = host::PlainProfile();
      profile.board.atOnce = true;
      const uint32_t width = isSideways ? kLong : kShort, height = isSideways ? kShort : kLong * test.outputs;
      profile.miniport.modes = {{width, height, 60}};
      profile.miniport.shown = test.surface;
      Session session(profile);
      session.miniport.SetOption("3D.OGLTearingFree", isCareful);
      session.miniport.SetOption("System.BmDebugFlags", test.debugFlags);
      ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(width, height, test.bits)));
      ASSERT_TRUE(session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
      {
        host::DirectDraw directDraw(*session.heads[0]);
        const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
        ASSERT_TRUE(screen);
        const SIZEL size = screen->Size();
        // Margins of different widths on all four sides keep the part away from the edges and make
        // a wrongly turned rectangle differ from the right one.
        const RECTL changed = {3, 5, size.cx - 2, size.cy - 7};
        // Done before the viewer exists, so that the part has one colour when the first frame is
        // examined.
        ASSERT_EQ(screen->Fill(changed, 0), DD_OK);
        RECTL part = changed;
        // From here on `part` is in coordinates of the displayed surface, which the viewer reads,
        // while `changed` stays in those of the application.
        Transform2dRect(session.Pdev()->transform, &part, nullptr, FALSE);
        ModeRecord& mode = session.Pdev()->displayHead->currentMode;
        // The mode is a reference to the driver's own record, which the test alters in place. This
        // copy restores it before the session ends.
        const ModeRecord before = mode;
        if (test.outputs > 1) {
          // The driver now takes its picture of 800 rows for two outputs, one above the other,
          // while the board scans 400 rows for each.
          mode.columns = 1;
          mode.rows = test.outputs;
          session.board.Display().SetMode(0, {width, kLong});
        }
        Viewer viewer(session, test.outputs, part);
        std::mt19937 random(test.bits + Given("SEED"));
        for (int i = 0; i < 8; ++i) {
          // When the blank is about to end, nobody can tell.
          for (uint32_t waits = random() % 16; waits || viewer.Line() > LONG{kLong}; waits -= waits != 0)
            session.board.Wait();
          const uint32_t value = random();
          if (i % 2) {
            ASSERT_EQ(screen->Fill(changed, value), DD_OK);
          } else {
            // All bytes get the same value, so the part has one colour at 16 bits as well as at
            // 32. The viewer depends on that.
            host::DrawSurface::Pixels pixels;
            ASSERT_EQ(screen->Lock(pixels, &changed), DD_OK);
            for (LONG y = 0; y < changed.bottom - changed.top; ++y)
              std::fill_n(pixels.data + y * pixels.pitch, (changed.right - changed.left) * test.bits / 8,
                          uint8_t(value));
            ASSERT_EQ(screen->Unlock(), DD_OK);
          }
        }
        // Four frames at least must have been seen, or a result without torn ones would prove
        // little.
        if (isCareful) EXPECT_TRUE(viewer.frames >= 4 && !viewer.torn) << viewer.torn << " of " << viewer.frames;
        else EXPECT_GT(viewer.torn, 0u);
        // Nobody waits for a beam that stands.
        session.board.Store(PipeControl(0), 0);
        EXPECT_EQ(screen->Fill(changed, 0), DD_OK);
        mode = before;
      }
      End(session);
    }
  }
}

// Most of a frame passes until the beam has left what changes. On the other head the pointer moves meanwhile.
TEST(ShownApplications, HoldNoPointerBack) {
  constexpr LONG kLines = 400;
  host::BoardProfile profile = host::PlainProfile(2);
  profile.board.atOnce = true;
  profile.miniport.modes = {{kWidth, kLines, 60}};
  profile.miniport.shown = {kSurfaceTurned, 2};
  Session session(profile);
  session.miniport.SetOption("3D.OGLTearingFree", 1);
  ASSERT_TRUE(session.Load());
  // Both heads have surfaces, but DirectDraw is enabled on head 1 only. The pointer lives on head
  // 0.
  for (const uint32_t head : {0, 1})
    ASSERT_TRUE(session.EnableHead(head, host::Mode(kWidth, kLines, 32)) && session.heads[head]->EnableSurface());
  SURFOBJ* desktop = session.heads[0]->Surface();
  host::Bitmap shape(8, 16, BMF_1BPP);  // a white square
  // The upper 8 rows are the AND mask, where 0 removes the screen's pixel, and the lower 8 the XOR
  // mask, where 1 makes it white.
  for (LONG y = 0; y < 16; ++y) shape.Bytes()[y * shape->lDelta] = y < 8 ? 0 : 0xFF;
  ASSERT_EQ(DrvSetPointerShape(desktop, shape.Object(), nullptr, nullptr, 0, 0, 9, 9, nullptr, 0),
            SPS_ACCEPT_NOEXCLUDE);
  ASSERT_TRUE(session.heads[1]->EnableDirectDraw());
  {
    host::DirectDraw directDraw(*session.heads[1]);
    const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
    ASSERT_TRUE(screen);
    LONG moves = 0;
    // Runs while the fills below wait for the beam. The device lock must be free at that moment,
    // since otherwise a pointer move on the other head would have to wait as well.
    session.board.OnFrame([&](uint32_t) {
      EXPECT_FALSE(DevLockIsHeld(&session.Adapter()));
      DrvMovePointer(desktop, 10 * ++moves, 30, nullptr);
    });
    while (moves < 4) ASSERT_EQ(screen->Fill({0, 0, kWidth, kLines}, 0), DD_OK);
    // The callback refers to locals of this block and must be gone before they are.
    session.board.OnFrame({});
    const host::Picture shown = session.board.Look(0);
    // Half a turn mirrors both axes. After four moves the pointer's corner at (40, 30) appears at
    // (119, 369). The point at 121 is desktop column 38, just left of the pointer, and must be
    // black.
    EXPECT_NE(shown.At(kWidth - 1 - 10 * moves, kLines - 1 - 30), 0u);
    EXPECT_EQ(shown.At(kWidth + 1 - 10 * moves, kLines - 1 - 30), 0u);
  }
  End(session);
}

// A pointer that the engine draws isn't there while an application can write, however often the desktop is drawn on.
TEST(ShownApplications, DontMeetThePointer) {
  for (const Shown& test : {Shown{"as it is", {}}, Shown{"turned by a quarter", {kSurfaceTurned, 1}}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test, true);
    {
      SURFOBJ* desktop = session->heads[0]->Surface();
      // A mask holds two halves, so 32 rows make a pointer 16 high. With all bits 0 it is a solid
      // black block, which at (20, 20) covers columns 20 to 89 and rows 20 to 35.
      host::Bitmap black(70, 32, BMF_1BPP);  // too wide for the heads
      std::fill_n(black.Bytes(), black->cjBits, 0);
      host::Canvas canvas(*desktop);
      host::Brush grey(0xC0C0C0), white(0xFFFFFF);
      ASSERT_TRUE(canvas.Fill({0, 0, kWidth, kHeight}, grey));
      ASSERT_EQ(
          session->driver->DrvSetPointerShape(desktop, black.Object(), nullptr, nullptr, 0, 0, 20, 20, nullptr, 0),
          SPS_ACCEPT_NOEXCLUDE);
      const CPdev* pdev = session->Pdev();
      // Reads a desktop point from the surface that the output shows. With a transform that is the
      // displayed surface, and the point is mapped first. The fourth byte is dropped.
      const auto shown = [&](LONG x, LONG y) {
        const bool isOther = pdev->transform.active;
        const CDevSurface& surface = isOther ? pdev->draw2d->displayed : pdev->draw2d->primary;
        POINTL at = {x, y};
        if (isOther) DrawContextMapPoint(pdev->transform, &at, nullptr, FALSE);
        return PixelsOf(*session, surface)[at.y * surface.width + at.x] & 0xFFFFFF;
      };
      host::DirectDraw directDraw(*session->heads[0]);
      const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
      ASSERT_TRUE(screen);
      EXPECT_EQ(shown(25, 25), 0u);
      // Lies entirely under the pointer, so the lock can only show the grey if the pointer is
      // removed first.
      const RECTL part = {22, 22, 30, 30};
      host::DrawSurface::Pixels pixels;
      ASSERT_EQ(screen->Lock(pixels, &part), DD_OK);
      // Kept because `pixels` is used again for the second lock. This address must remain good
      // until its own lock ends.
      auto* corner = reinterpret_cast<uint32_t*>(pixels.data);
      EXPECT_EQ(*corner & 0xFFFFFF, 0xC0C0C0u);
      EXPECT_EQ(shown(25, 25), 0xC0C0C0u);
      // The engine draws beneath the place where the pointer was. This must not bring it back
      // while the lock is held.
      ASSERT_TRUE(canvas.Fill({24, 24, 40, 40}, white));
      EXPECT_EQ(shown(25, 25), 0xFFFFFFu);
      // Moving changes only where the pointer will reappear, as the next checks show.
      session->driver->DrvMovePointer(desktop, 21, 21, nullptr);
      const RECTL other = {40, 22, 50, 30};
      ASSERT_EQ(screen->Lock(pixels, &other), DD_OK);
      *reinterpret_cast<uint32_t*>(pixels.data) = 0x654321;
      // One of two locks is still open, so the pointer stays away and (25, 25) remains white.
      EXPECT_EQ(screen->Unlock(), DD_OK);
      EXPECT_EQ(shown(25, 25), 0xFFFFFFu);
      *corner = 0x123456;
      EXPECT_EQ(screen->Unlock(), DD_OK);
      // With the last lock gone the pointer is back at its new place, (21, 21), and covers both
      // points.
      EXPECT_EQ(shown(22, 22), 0u);
      EXPECT_EQ(shown(25, 25), 0u);
      // An x of -1 hides the pointer. What appears now is what lay beneath: both writes of the
      // application and the white fill, not pixels saved before the lock.
      session->driver->DrvMovePointer(desktop, -1, -1, nullptr);
      EXPECT_EQ(shown(22, 22), 0x123456u);
      EXPECT_EQ(shown(25, 25), 0xFFFFFFu);
      EXPECT_EQ(shown(40, 22), 0x654321u);

      // After a blit it comes back by itself.
      session->driver->DrvMovePointer(desktop, 21, 21, nullptr);
      EXPECT_EQ(screen->Fill(part, 0x112233), DD_OK);
      EXPECT_EQ(shown(25, 25), 0u);
    }
    End(*session);
  }
}

// Outputs that go off and come back show the desktop, although the application has flipped to another buffer.
TEST(ShownApplications, DrawOnDesktopsWhoseOutputsWereSetAnew) {
  const auto session = Start({"ten bits", {kSurfaceDeeper, 0, 1}});
  {
    host::DirectDraw directDraw(*session->heads[0]);
    const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 1});
    ASSERT_TRUE(screen);
    ASSERT_EQ(screen->Flip(), DD_OK);
    CPdev* pdev = session->Pdev();
    {
      // The lock is held for the two mode changes only and is released before the application
      // draws again.
      const CDevLockGuard lock(pdev);
      for (BOOL on : {FALSE, TRUE})
        ASSERT_TRUE(DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, on, kConfigModeSet));
    }
    // The application draws on the buffer that isn't in front. None of it may appear in what the
    // output shows.
    ASSERT_EQ(screen->Back().Fill({0, 0, kWidth, kHeight}, 0x123456), DD_OK);
    // The register must hold the place of the displayed surface with the two lowest bits cleared,
    // not that of the buffer last flipped to.
    EXPECT_EQ(session->board.Load(PipeStartAddress(0, 0)), pdev->displayedPlacement & ~3u);
    EXPECT_EQ(Difference(*session, *host::Read(*session->heads[0]->Surface())), "");
  }
  End(*session);
}

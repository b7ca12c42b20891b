// Desktops that the outputs show by way of another surface: turned, mirrored, doubled, grey or deeper.
#include "driver/core/geometry.h"
#include "driver/draw2d/damage_notifier.h"
#include "driver/draw2d/draw_context.h"
#include "host/engine/direct_draw.h"
#include "host/engine/windows.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/session.h"
#include "tests/session/shown.h"

namespace {

// Runs the driver on a simulated board, mostly with outputs that show another surface than the one
// drawn on, and checks that this picture follows the desktop through drawing, menus, pointers,
// mode switches and damage reports. Apart from the two pointer tests, which set up a Session
// themselves, a test begins with Start and finishes with End. What it makes on the session lives
// in an inner block, because End unloads the driver and then looks for what is left. Where the
// artist's bitmap is the model, a call made past the artist has to be made on that bitmap too, or
// the two drift apart.
constexpr LONG kWidth = 160, kHeight = 100;

// Size is the mode's, not the desktop's: a doubled desktop is 80 by 50 in a mode of 160 by 100, so
// limits for drawing have to come from the surface. Bits are the desktop's depth, which a deeper
// picture doesn't share.
struct Shown {
  const char* name;
  host::ShownSurface surface;
  uint32_t bits = 32, chipWord = 0x0001;
  bool isUpsideDown = false;
  SIZEL size = {kWidth, kHeight};
};
const Shown kKinds[] = {{"turned by a quarter", {kSurfaceTurned, 1}},
                        {"turned by half", {kSurfaceTurned, 2}, 16},
                        {"turned by three quarters", {kSurfaceTurned, 3}, 8, 0x0401},
                        {"mirrored", {kSurfaceMirrored}},
                        {"upside down", {kSurfaceMirrored}, 16, 0x0001, true},
                        {"doubled", {kSurfaceDoubled}},
                        {"ten bits", {kSurfaceDeeper, 0, 1}},
                        {"grey", {kSurfaceDeeper, 0, 2}},
                        {"grey by tables, turned", {kSurfaceDeeperTurned, 1, 3}}};

// A second output shows the same where the user wants it and the board has one.
enum class Second { None, Wanted, There, Shown };
// Puts options, parameters and altered replies in place before Load and EnableHead, so that the
// driver meets them when it starts. The board offers a single mode, the one that is asked for. The
// surface is enabled as well, and so callers can draw at once.
std::unique_ptr<Session> Start(const Shown& test, Second second = Second::None) {
  host::BoardProfile profile = host::PlainProfile(1, test.chipWord);
  profile.miniport.modes = {{uint32_t(test.size.cx), uint32_t(test.size.cy), 60}};
  profile.miniport.shown = test.surface;
  if (ChipRevision(test.chipWord) == 1) profile.board.secondBytes = 0;  // there it copies by other ways
  auto session = std::make_unique<Session>(profile);
  session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  if (test.isUpsideDown) session->miniport.SetParameter(kParameterReflection, 2);
  // A second output takes two conditions: the user's parameter and a board that reports two heads.
  // Wanted meets the first, There the second, and Shown both.
  if (second == Second::Wanted || second == Second::Shown) session->miniport.SetParameter(kParameterSecondOutput, 1);
  if (second == Second::There || second == Second::Shown) {
    session->miniport.AlterReply(kRequestQueryInfo, [](host::Reply& reply) {
      reinterpret_cast<AdapterStatus*>(reply.bytes.data())->dualHead = 1;
    });
  }
  EXPECT_TRUE(session->Load() && session->EnableHead(0, host::Mode(test.size.cx, test.size.cy, test.bits)));
  EXPECT_TRUE(session->heads[0]->EnableSurface());
  return session;
}

// A program that is told what is drawn on its window of the first desktop.
class Watcher {
 public:
  // The window is made in a corner and moved to its place after it is registered, so the notifier
  // has to follow a move. The rectangles it gives are relative to the client's upper left corner.
  Watcher(Session& session, const RECTL& client)
      : session_(session), window_(*session.heads[0]->Surface(), {0, 0, 9, 9}) {
    Watch(TRUE);
    EXPECT_NE(notifier, nullptr);
    window_.Move(client);
  }
  // Registering passes a window and no notifier, removing passes the notifier and no window. The
  // reply starts zeroed and replaces the member, and so the old pointer isn't kept after a
  // removal.
  void Watch(uint32_t on) {
    DamageReply reply = {};
    const DamageRequest request = {on, on ? window_.Handle() : nullptr, on ? nullptr : notifier, event_};
    DamageNotifierSetup(session_.Pdev(), session_.heads[0]->Surface(), request, &reply);
    notifier = reply.notifier;
  }
  // Doesn't wait: the timeout is zero. Asking also takes the signal, so a second yes needs another
  // one from the driver.
  bool IsTold() { return process_.WaitEvent(event_, 0); }
  void Cover(const std::vector<RECTL>& parts) { window_.Cover(parts); }

  CWindowDamageNotifier* notifier = nullptr;

 private:
  Session& session_;
  // The order of these members matters. The event and the window are made once inProcess_ stands,
  // and they go before it does, as members are destroyed in reverse.
  host::Process process_;
  const host::InProcess inProcess_{process_};
  const HANDLE event_ = process_.CreateEvent();
  host::Window window_;
};

// Needs the artists, bitmaps and watchers of the test to be gone. Unload takes down heads and
// driver first, since what they still held would count as left behind.
void End(Session& session) {
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

}  // namespace

TEST(ShownDesktops, AreInStepWithWhatIsDrawn) {
  for (const Shown& test : kKinds) {
    SCOPED_TRACE(testing::Message() << test.name << ", " << test.bits << " bits");
    // Neither condition alone may make the picture wait for a second output, which is why it is
    // compared right after a call, without any blank.
    const auto session = Start(test, test.bits == 32 ? Second::Wanted : Second::There);
    {
      Artist artist(*session->heads[0], test.bits + Given("SEED"));
      for (int i = 0; i < 60; ++i) {
        artist.Draw(1);
        // Looked at after a single call, as a later one could paint over a wrong pixel. The first
        // difference ends the loop, or the same pixel would be reported again and again.
        if (const std::string difference = Difference(*session, artist.Desktop()); !difference.empty()) {
          ADD_FAILURE() << "call " << i << ": " << difference;
          break;
        }
      }
      EXPECT_EQ(artist.Difference(), "");
    }
    End(*session);
  }
}

// Utilities get any part of them as the desktop lies, in the colours that are shown.
TEST(ShownDesktops, AreCopiedByUtilities) {
  constexpr SIZEL kSize = {330, 60};
  for (Shown test : {Shown{"turned by a quarter", {kSurfaceTurned, 1}},
                     {"turned by half", {kSurfaceTurned, 2}, 16},
                     {"turned by three quarters", {kSurfaceTurned, 3}, 8},
                     {"mirrored", {kSurfaceMirrored}},
                     {"upside down", {kSurfaceMirrored}, 16, 0x0001, true},
                     {"doubled", {kSurfaceDoubled}},
                     {"grey by tables, turned", {kSurfaceDeeperTurned, 1, 3}}}) {
    SCOPED_TRACE(test.name);
    test.size = kSize;
    const auto session = Start(test);
    {
      const C2dRenderContext& context = session->Pdev()->transform;
      const CDevSurface& shown = session->Pdev()->draw2d->displayed;
      // Utilities count in pixels of the mode. For the doubled case the desktop is 165 by 30 while
      // they ask for up to 330 by 60, and a desktop pixel answers for four of theirs.
      const LONG factor = context.flags & kTransformDoubled ? 2 : 1, bytes = test.bits / 8;
      const RECTL all = {0, 0, kSize.cx / factor, kSize.cy / factor};
      host::Bitmap noise(*session->heads[0], all.right, all.bottom, host::Keeper::Engine);
      std::mt19937 random(test.bits + Given("SEED"));
      for (ULONG i = 0; i < noise->cjBits; ++i) noise.Bytes()[i] = static_cast<uint8_t>(random());
      ASSERT_TRUE(host::Canvas(*session->heads[0]->Surface()).Copy(all, noise, {0, 0}));
      host::Process process;
      const host::InProcess inside(process);
      auto* const copy = static_cast<uint8_t*>(process.Allocate(kSize.cx * kSize.cy * bytes));
      // The whole, a part inside it, and a single pixel. Doubled, that pixel at 3, 40 has to be
      // the desktop's 1, 20.
      for (const RECTL& part : {RECTL{0, 0, kSize.cx, kSize.cy}, {13, 5, 300, 52}, {3, 40, 4, 41}}) {
        const auto to = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(copy));
        ASSERT_EQ(session->Ask(kCopyDesktop, {to, 1, uint32_t(part.left), uint32_t(part.top), uint32_t(part.right),
                                              uint32_t(part.bottom)})[0], 1u);
        // The pointer moves on by a pixel and skips nothing at the end of a row, so the copy has
        // to be packed: at 8 bits, the rows of the second part are 287 bytes apart.
        const uint8_t* at = copy;
        uint32_t wrong = 0;
        for (LONG y = part.top; y < part.bottom; ++y) {
          for (LONG x = part.left; x < part.right; ++x, at += bytes) {
            uint32_t pixel = 0, expected = noise.Pixel(x / factor, y / factor);
            memcpy(&pixel, at, bytes);
            if (context.flags & kTransformGrey) expected = Deep(expected, true);
            wrong += ((pixel ^ expected) & shown.colourMask) != 0;
          }
        }
        EXPECT_EQ(wrong, 0u) << part.left;
      }
    }
    End(*session);
  }
}

// Their colours go through tables in the board's memory, of which another program has left nothing.
TEST(ShownDesktops, HaveTheirGammaAfterAnotherProgram) {
  const auto session = Start({"grey by tables, turned", {kSurfaceDeeperTurned, 1, 3}});
  {
    host::Display& display = *session->heads[0];
    GammaRamp256 bent;
    // The largest entry is 255 * 255 = 65025, which still fits the ramp's 16 bits. A curve this
    // far from a straight line makes lost tables visible in the picture.
    for (uint32_t i = 0; i < 256; ++i) bent.red[i] = bent.green[i] = bent.blue[i] = i * i;
    ASSERT_TRUE(session->driver->DrvIcmSetDeviceGammaRamp(display.Pdev(), 1, &bent));
    Artist artist(display, 5 + Given("SEED"));
    artist.Draw(20);
    const auto picture = [&] {
      artist.Repaint();
      const CDevSurface& shown = session->Pdev()->draw2d->displayed;
      const std::vector<uint32_t> pixels = PixelsOf(*session, shown);
      std::vector<uint32_t> picture;  // beside it lies anything
      // Turned by a quarter, the picture has 160 rows of 100 pixels. Rows lie shown.width apart,
      // which may be more, and Overwrite may change what fills the gap.
      for (LONG y = 0; y < kWidth; ++y)
        picture.insert(picture.end(), &pixels[y * shown.width], &pixels[y * shown.width + kHeight]);
      return picture;
    };
    const std::vector<uint32_t> before = picture();
    ASSERT_TRUE(display.AssertMode(false));
    // Has to happen while the driver is away. Without it the old tables would still be in memory,
    // and the comparison would hold even if the driver didn't write them again. The pixels
    // themselves come back by the Repaint in picture.
    session->board.Overwrite();
    ASSERT_TRUE(display.AssertMode(true));
    EXPECT_TRUE(picture() == before);
  }
  End(*session);
}

// Both outputs change in the second one's blank: until then nothing is copied, and then everything.
TEST(ShownDesktops, WaitForTheSecondOutput) {
  const auto session = Start({"the same", {kSurfaceSecondOutput}}, Second::Shown);
  {
    Artist artist(*session->heads[0], 1 + Given("SEED"));
    // A word that test and driver share: the test sets it to tell of a blank, and the driver
    // clears it when it has copied.
    uint32_t& isBlank = session->miniport.Shared().mirrorCopyRequest;
    const CDevSurface& shown = session->Pdev()->draw2d->displayed;
    const std::vector<uint32_t> before = PixelsOf(*session, shown);
    for (const bool isTicking : {true, false}) {
      const std::vector<uint32_t> last = PixelsOf(*session, shown);
      artist.Draw(25);
      host::Brush plain(0x123456);
      for (SURFOBJ* target : {session->heads[0]->Surface(), artist.Desktop().Object()})
        ASSERT_TRUE(host::Canvas(*target).Fill({20, 10, 90, 70}, plain));
      EXPECT_EQ(PixelsOf(*session, shown), last);
      const auto beam = [&] { return static_cast<LONG>(session->board.Load(PipeCurrentLine(0)) & kPipeLineMask); };
      // The beam must stand above the waiting part when the copy is asked for. If it were already
      // past, the check below would hold without the driver having waited.
      while (beam() != 10) {}
      isBlank = 1;
      if (isTicking) {
        const LONG bottom = session->Pdev()->transform.waitingRect.bottom;
        EXPECT_GT(bottom, 64);
        DrvSynchronizeSurface(session->heads[0]->Surface(), nullptr, DSS_TIMER_EVENT);
        EXPECT_GE(beam(), bottom);  // nobody sees half of a change
      } else {
        artist.Repaint();
      }
      EXPECT_EQ(Difference(*session, artist.Desktop()), "");
      EXPECT_EQ(isBlank, 0u);
    }
    EXPECT_NE(PixelsOf(*session, shown), before);
    // When the second output is switched anew, nothing of before is left to be copied.
    artist.Draw(5);
    ASSERT_TRUE(session->Pdev()->transform.waitingValid);
    DrawContextSetMirror(session->Pdev(), TRUE);
    const std::vector<uint32_t> last = PixelsOf(*session, shown);
    isBlank = 1;
    DrvSynchronizeSurface(session->heads[0]->Surface(), nullptr, DSS_TIMER_EVENT);
    // Still set, since there was nothing to copy and so nobody answered it.
    EXPECT_EQ(isBlank, 1u);
    EXPECT_EQ(PixelsOf(*session, shown), last);
    EXPECT_EQ(artist.Difference(), "");
  }
  End(*session);
}

// The graphics engine draws them on the desktop. Their corners may lie far from their path.
TEST(ShownDesktops, ShowWideLinesWhole) {
  for (const Shown& test : {Shown{"turned by a quarter", {kSurfaceTurned, 1}}, {"doubled", {kSurfaceDoubled}}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      SURFOBJ* desktop = session->heads[0]->Surface();
      const LONG right = desktop->sizlBitmap.cx;
      for (const ULONG join : {JOIN_ROUND, JOIN_BEVEL, JOIN_MITER}) {
        for (const float width : {0.5f, 3.0f, 9.0f}) {
          for (const bool isLeftward : {false, true}) {
            SCOPED_TRACE(testing::Message() << join << ", " << width << ", " << isLeftward);
            // The tip of the path is at the middle and points away from far. On a desktop 160 wide
            // its sides rise 7 in 75, so a mitre on a pen 9 wide would reach about 48 pixels
            // beyond the tip where the pen's limit allows it. Bounds taken from the points alone
            // would miss that.
            const LONG far = isLeftward ? right - 5 : 5;
            host::Path path;
            path.MoveTo(host::Pixel(far, 18));
            path.LineTo({host::Pixel(right / 2, 25), host::Pixel(far, 32)});
            host::Pen pen(0xFF00);
            pen.width = width;
            pen.join = join;
            host::Brush ground(0x102030);
            host::Canvas canvas(*desktop);
            ASSERT_TRUE(canvas.Fill({0, 0, right, desktop->sizlBitmap.cy}, ground) && canvas.Stroke(path, pen));
            // The desktop itself is the model here: the shape of the line isn't judged, just that
            // the picture has the same.
            EXPECT_EQ(Difference(*session, *host::Read(*desktop)), "");
          }
        }
      }
      // So may those of a slanted picture, of which a call names three.
      constexpr POINTFIX kCorners[] = {{320, 160}, {960, 224}, {896, 704}, {256, 640}};
      host::Bitmap picture(*session->heads[0], 30, 20, host::Keeper::Engine);
      std::fill_n(picture.Bytes(), picture->cjBits, 0x5A);
      // The corners are 20, 10, then 60, 14, then 56, 44 and 16, 40, given in sixteenths of a
      // pixel. The first four rounds go about them one way and the others the other way, which
      // mirrors the picture.
      for (uint32_t i = 0; i < 8; ++i) {
        const uint32_t step = i < 4 ? 1 : 3;
        // Upper left, upper right and lower left; the fourth follows from them. For i = 0 these
        // are corners 0, 1 and 3, where 0 - 1 wraps to a number that leaves 3, and for i = 4 they
        // are 0, 3 and 1.
        const POINTFIX corners[] = {kCorners[i % 4], kCorners[(i + step) % 4], kCorners[(i - step) % 4]};
        host::Brush ground(0x102030);
        host::Canvas canvas(*desktop);
        ASSERT_TRUE(canvas.Fill({0, 0, right, desktop->sizlBitmap.cy}, ground) &&
                    canvas.Slant(corners, picture, {0, 0, 30, 20}));
        EXPECT_EQ(Difference(*session, *host::Read(*desktop)), "") << i;
      }
    }
    End(*session);
  }
}

// Frames and carets are drawn on the picture itself. Their last points aren't drawn, in whichever direction they go.
TEST(ShownDesktops, ShowStraightLines) {
  for (const Shown& test : kKinds) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      SURFOBJ* desktop = session->heads[0]->Surface();
      const SIZEL size = desktop->sizlBitmap;
      host::Bitmap plain(*session->heads[0], size.cx, size.cy, host::Keeper::Engine);
      std::mt19937 random(test.bits + Given("SEED"));
      const auto below = [&](LONG limit) { return static_cast<LONG>(random() % limit); };
      for (int i = 0; i < 60; ++i) {
        const POINTL from = {below(size.cx), below(size.cy)};
        // Odd calls give vertical lines and even ones horizontal lines. Both ends are random, so a
        // line may run backwards or be empty.
        const POINTL to = i % 2 ? POINTL{from.x, below(size.cy)} : POINTL{below(size.cx), from.y};
        const uint32_t colour = random() & 0xFFFFFF;
        const MIX mix = i % 3 ? R2_COPYPEN : i % 4 ? R2_XORPEN : R2_NOT;
        // Drawn at random in each call, even when there is no clip. At 0 the first part of the
        // clip is empty, and otherwise a gap of five columns splits a horizontal line that crosses
        // it.
        const LONG edge = below(40);
        for (SURFOBJ* target : {desktop, plain.Object()}) {
          host::Canvas canvas(*target);
          if (i % 5 == 0) canvas.SetClip({{0, 0, edge, size.cy}, {edge + 5, 7, size.cx, size.cy - 3}});
          ASSERT_TRUE(canvas.Line(from, to, colour, mix));
        }
        if (i % 6 == 5) {
          ASSERT_EQ(Difference(*session, plain), "") << i;
        }
      }
      EXPECT_EQ(host::Difference(*host::Read(*desktop), plain), "");
    }
    End(*session);
  }
}

// The engine has several drawings under way at once. What mixes with the picture or the desktop waits for those before.
TEST(ShownDesktops, WaitForWhatTheyMixWith) {
  for (const Shown& test : {Shown{"turned by a quarter", {kSurfaceTurned, 1}}, {"doubled", {kSurfaceDoubled}}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      host::Canvas canvas(*session->heads[0]->Surface()), clipped(*session->heads[0]->Surface());
      clipped.SetClip({{12, 6, 20, 20}});
      host::Brush plain(0x112233), red(0xFF);
      const RECTL to = {10, 5, 50, 25};
      for (int way = 0; way < 4; ++way) {
        SCOPED_TRACE(way);
        const auto draw = [&] {
          // Way 0 combines the brush with what is there by exclusive or, way 1 inverts it, way 2
          // does the first within a clip, and way 3 is a line. Each reads its destination, unlike
          // the plain fill before it.
          return way == 0   ? canvas.Fill(to, red, 0x5A)
                 : way == 1 ? canvas.Fill(to, red, 0x55)
                 : way == 2 ? clipped.Fill(to, red, 0x5A)
                            : canvas.Line({12, 6}, {40, 6}, 0xFF, R2_XORPEN);
        };
        ASSERT_TRUE(draw());
        session->board.Run();
        session->board.StartTrace();
        ASSERT_TRUE(canvas.Fill({0, 0, 80, 40}, plain) && draw());
        session->board.Run();
        // Zero isn't the plain mix, so a drawing that comes before any mode has been set in the
        // trace also needs a wait.
        uint32_t control = 0, drawn = 0;
        bool hasWaited = false;
        for (const host::RegisterWrite& write : session->board.TakeTrace()) {
          // The same register takes modes and waits; a value that isn't a mode is a wait.
          if (write.index == kPktControl && !IsControlMode(write.value)) hasWaited = true;
          else if (write.index == kPktControl) control = write.value;
          if (write.index != kPktDraw && write.index != kPktDrawDestination) continue;
          constexpr uint32_t kPlain = 0xC;
          // A drawing that replaces what is there may run beside others. One that reads it needs a
          // wait since the drawing before, and the next line lets a wait count for a single
          // drawing.
          EXPECT_TRUE(hasWaited || (control >> kControlMixShift & 0xF) == kPlain) << drawn;
          hasWaited = false;
          ++drawn;
        }
        EXPECT_GE(drawn, 3u);
      }
    }
    End(*session);
  }
}

// Meanwhile the engine's pointer lies over what is to change.
TEST(ShownDesktops, HaveAPointerOnTheSecondOutput) {
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  profile.miniport.shown = {kSurfaceSecondOutput};
  profile.miniport.parameters[kParameterDrawnPointer] = profile.miniport.parameters[kParameterSecondOutput] = 1;
  Session session(profile);
  session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  session.miniport.AlterReply(kRequestQueryInfo, [](host::Reply& reply) {
    reinterpret_cast<AdapterStatus*>(reply.bytes.data())->dualHead = 1;
  });
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, 32)));
  ASSERT_TRUE(session.heads[0]->EnableSurface());
  {
    SURFOBJ* desktop = session.heads[0]->Surface();
    const CDevSurface& shown = session.Pdev()->draw2d->displayed;
    constexpr LONG kLong = 70, kHigh = 12;
    host::Bitmap black(kLong, 2 * kHigh, BMF_1BPP);
    // The upper half is the AND mask and the lower the XOR mask. Zero in both gives solid black,
    // so the pixels under the pointer can be checked against 0 whatever is drawn there.
    std::fill_n(black.Bytes(), black->cjBits, 0);
    Artist artist(*session.heads[0], 7 + Given("SEED"));
    const POINTL at = {30, 41};
    ASSERT_EQ(
        session.driver->DrvSetPointerShape(desktop, black.Object(), nullptr, nullptr, 0, 0, at.x, at.y, nullptr, 0),
        SPS_ACCEPT_NOEXCLUDE);
    const auto blank = [&] {
      session.miniport.Shared().mirrorCopyRequest = 1;
      DrvSynchronizeSurface(desktop, nullptr, DSS_TIMER_EVENT);
    };
    for (int i = 0; i < 8; ++i) {
      artist.Draw(5);
      // Odd rounds have the copy made by the timer and then draw nothing. Even ones leave the
      // request standing for the drawing that follows. In both the copy must not wipe out the
      // pointer.
      if (i % 2) blank();
      else session.miniport.Shared().mirrorCopyRequest = 1;  // the next drawing brings it
      artist.Draw(i % 2 ? 0 : 5);
      const std::vector<uint32_t> picture = PixelsOf(session, shown);
      uint32_t wrong = 0;
      for (LONG y = 0; y < kHigh; ++y)
        for (LONG x = 0; x < kLong; ++x) wrong += picture[(at.y + y) * shown.width + at.x + x] != 0;
      EXPECT_EQ(wrong, 0u) << i;
    }
    // A position of -1 takes the pointer away. What it covered then has to come back with the next
    // blank.
    session.driver->DrvMovePointer(desktop, -1, -1, nullptr);
    blank();
    EXPECT_EQ(Difference(session, artist.Desktop()), "");
    EXPECT_EQ(artist.Difference(), "");
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

// What a menu covers comes back on both surfaces, and none of it is copied from one to the other.
TEST(ShownDesktops, ComeBackFromUnderMenus) {
  for (const Shown& test : {Shown{"turned by a quarter", {kSurfaceTurned, 1}},
                            {"ten bits", {kSurfaceDeeper, 0, 1}},
                            {"grey, turned", {kSurfaceDeeperTurned, 2, 2}, 32, 0x0101}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      Artist artist(*session->heads[0], 3 + Given("SEED"));
      artist.Draw(20);
      SURFOBJ* desktop = session->heads[0]->Surface();
      RECTL menu = {20, 5, 60, 95}, other = {0, 0, 30, 20};
      const ULONG first = DrvSaveScreenBits(desktop, SS_SAVE, 0, &other);
      EXPECT_NE(first, 0u);
      const ULONG saved = DrvSaveScreenBits(desktop, SS_SAVE, 0, &menu);
      ASSERT_NE(saved, 0u);
      host::Brush grey(0xC0C0C0);
      EXPECT_TRUE(host::Canvas(*desktop).Fill(menu, grey));
      // The menu is on the driver's desktop and not on the artist's. If they agreed here, the
      // restoring below would prove nothing.
      EXPECT_NE(Difference(*session, artist.Desktop()), "");
      // An unknown number is refused, and must not cost the real one that is restored next.
      EXPECT_EQ(DrvSaveScreenBits(desktop, SS_RESTORE, saved + 1, &menu), 0u);
      EXPECT_TRUE(DrvSaveScreenBits(desktop, SS_RESTORE, saved, &menu));
      EXPECT_EQ(Difference(*session, artist.Desktop()), "");
      EXPECT_EQ(artist.Difference(), "");
      menu = {5, 20, 155, 60};
      const ULONG wide = DrvSaveScreenBits(desktop, SS_SAVE, 0, &menu);
      EXPECT_TRUE(host::Canvas(*desktop).Fill(menu, grey) && DrvSaveScreenBits(desktop, SS_RESTORE, wide, &menu));
      EXPECT_EQ(Difference(*session, artist.Desktop()), "");
      EXPECT_EQ(artist.Difference(), "");
      // A menu may also stay.
      const ULONG given = DrvSaveScreenBits(desktop, SS_SAVE, 0, &menu);
      EXPECT_TRUE(DrvSaveScreenBits(desktop, SS_FREE, given, &menu));
      EXPECT_EQ(DrvSaveScreenBits(desktop, SS_RESTORE, given, &menu), 0u);
      EXPECT_NE(DrvSaveScreenBits(desktop, SS_SAVE, 0, &menu), 0u);  // goes with the device
    }
    End(*session);
  }
}

// The 3D engine's drawings are rounded, but alike on both.
TEST(ShownDesktops, ShowShadesAndTranslucentPictures) {
  for (const Shown& test : {Shown{"turned by a quarter", {kSurfaceTurned, 1}},
                            {"mirrored", {kSurfaceMirrored}, 16},
                            {"doubled", {kSurfaceDoubled}},
                            {"grey by tables, turned", {kSurfaceDeeperTurned, 3, 3}}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      SURFOBJ* desktop = session->heads[0]->Surface();
      const LONG right = desktop->sizlBitmap.cx, bottom = desktop->sizlBitmap.cy;
      host::Bitmap noise(*session->heads[0], 60, 40);
      host::Font font({.height = 15}), soft({.height = 15, .isSmooth = true});
      host::Canvas canvas(*desktop);
      const auto check = [&](const char* what, bool isDrawn) {
        EXPECT_TRUE(isDrawn) << what;
        // Taken before the desktop is read, since reading may make the driver bring it up to date.
        // In the message it tells whether something was still pending.
        const uint32_t pending = session->Pdev()->transform.pendingValid;
        EXPECT_EQ(Difference(*session, *host::Read(*desktop)), "") << what << pending;
      };
      check("gradient", canvas.Gradient({{3, 2, 0x1000, 0xFF00, 0, 0}, {right, bottom, 0xFF00, 0, 0x8000, 0}}, {0, 1},
                                        GRADIENT_FILL_RECT_V));
      check("copy", host::Canvas(*noise.Object()).Copy({0, 0, 60, 40}, *desktop, {5, 5}));
      check("scroll", canvas.Copy({0, 0, right - 9, bottom - 5}, *desktop, {9, 5}));
      check("blend", canvas.Blend({10, 3, 70, 43}, noise, {0, 0, 60, 40}, {AC_SRC_OVER, 0, 100, 0}));
      canvas.SetClip({{0, 0, 30, 30}, {30, 10, 60, 50}});
      // Source and target are both on the desktop and overlap, with the clip cutting the call in
      // two. The clip also stays for the texts.
      check("clipped blend", canvas.Blend({10, 3, 70, 43}, *desktop, {0, 5, 60, 45}, {AC_SRC_OVER, 0, 200, 0}));
      check("text", canvas.Text({2, 8}, u"Letters", font, {.colour = 0xFF, .ground = 0xFFFF00}));
      check("soft text", canvas.Text({5, 20}, u"Soft ones", soft, {.colour = 0xFF00}));
    }
    End(*session);
  }
}

// The picture may be behind, and then it isn't worth keeping.
TEST(ShownDesktops, KeepNothingUnderMenusForTheSecondOutput) {
  const auto session = Start({"turned by half", {kSurfaceTurned, 2}}, Second::Shown);
  {
    Artist artist(*session->heads[0], 4 + Given("SEED"));
    SURFOBJ* desktop = session->heads[0]->Surface();
    uint32_t& isBlank = session->miniport.Shared().mirrorCopyRequest;
    const auto tick = [&] {
      isBlank = 1;
      DrvSynchronizeSurface(desktop, nullptr, DSS_TIMER_EVENT);
    };
    artist.Draw(20);
    RECTL menu = {20, 5, 60, 95};
    // The driver may decline with 0, so both answers are accepted. No menu is drawn, and the
    // desktop has to be the same afterwards either way.
    const ULONG saved = DrvSaveScreenBits(desktop, SS_SAVE, 0, &menu);
    // Between saving and restoring the picture moves on. Had the older picture been kept, the
    // restore would bring it back, and the comparison would find it.
    tick();
    if (saved) DrvSaveScreenBits(desktop, SS_RESTORE, saved, &menu);
    tick();
    EXPECT_EQ(Difference(*session, artist.Desktop()), "");
    EXPECT_EQ(artist.Difference(), "");
  }
  End(*session);
}

// Stretched pictures are mirrored by corners that have changed places.
TEST(ShownDesktops, ShowMirroredPicturesAndScrolls) {
  for (const Shown& test : {Shown{"turned by a quarter", {kSurfaceTurned, 1}}, {"doubled", {kSurfaceDoubled}}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      Artist artist(*session->heads[0], 6 + Given("SEED"));
      artist.Draw(20);
      host::Bitmap noise(*session->heads[0], 30, 20, host::Keeper::Engine);
      for (ULONG i = 0; i < noise->cjBits; ++i) noise.Bytes()[i] = static_cast<uint8_t>(i * i >> 5);
      // Left and right have changed places in the first, top and bottom in the second, and both in
      // the last two. The last is also 30 by 20 like the source, so it is mirrored without
      // stretching.
      for (const RECTL& to : {RECTL{70, 3, 10, 43}, {5, 40, 50, 6}, {72, 45, 12, 5}, {40, 30, 10, 10}}) {
        for (SURFOBJ* target : {session->heads[0]->Surface(), artist.Desktop().Object()})
          EXPECT_TRUE(host::Canvas(*target).Stretch(to, noise, {0, 0, 30, 20}));
        EXPECT_EQ(Difference(*session, artist.Desktop()), "");
      }
      // Scrolls are made on the picture, and the desktop gets them when somebody looks.
      for (const POINTL& by : {POINTL{9, 5}, {-7, 3}, {0, -4}}) {
        const SIZEL size = artist.Desktop()->sizlBitmap;
        const RECTL to = {10, 10, size.cx - 10, size.cy - 10};
        for (SURFOBJ* target : {session->heads[0]->Surface(), artist.Desktop().Object()})
          EXPECT_TRUE(host::Canvas(*target).Copy(to, *target, {to.left + by.x, to.top + by.y}));
        EXPECT_EQ(Difference(*session, artist.Desktop()), "");
      }
      // Other windows hide parts of them. Each part reads what no other has written yet.
      for (const POINTL& by : {POINTL{9, 5}, {-7, 3}, {6, -4}, {-5, -8}, {0, 6}}) {
        const RECTL to = {12, 12, 68, 38};
        for (SURFOBJ* target : {session->heads[0]->Surface(), artist.Desktop().Object()}) {
          host::Canvas canvas(*target);
          // The order of the parts depends on the shift. With 9, 5 the pixel 29, 20 of the first
          // part reads 38, 25 in the second, so the first has to be copied before the second. With
          // -7, 3 the pixel 31, 20 of the second reads 24, 23 in the first, and it is the other
          // way round.
          canvas.SetClip({{14, 10, 30, 24}, {30, 14, 45, 40}, {20, 24, 30, 36}, {45, 12, 70, 20}, {50, 20, 66, 39}});
          EXPECT_TRUE(canvas.Copy(to, *target, {to.left + by.x, to.top + by.y}));
        }
        EXPECT_EQ(Difference(*session, artist.Desktop()), "") << by.x << ", " << by.y;
      }
      // What a scroll has left to copy is copied once.
      host::Brush red(0xFF);
      // The first fill may also pay for what the scrolls left. The second may cost no more than
      // itself: 4 by 4 = 16 pixels on the desktop and, doubled, 8 by 8 = 64 on the picture, which
      // makes 80.
      for (const uint64_t most : {100000, 80}) {
        session->board.Run();
        const uint64_t before = session->board.Progress().pixels;
        for (SURFOBJ* target : {session->heads[0]->Surface(), artist.Desktop().Object()})
          EXPECT_TRUE(host::Canvas(*target).Fill({20, 20, 24, 24}, red));
        session->board.Run();
        EXPECT_LE(session->board.Progress().pixels - before, most);
      }
      EXPECT_EQ(artist.Difference(), "");
    }
    End(*session);
  }
}

// Pictures of the doubled size are drawn on the picture itself, and who watches a window has to know where that was.
TEST(ShownDesktops, TellWhoWatchesTheirWindows) {
  const auto session = Start({"doubled", {kSurfaceDoubled}});
  {
    SURFOBJ* desktop = session->heads[0]->Surface();
    Watcher watcher(*session, {10, 5, 60, 45});
    host::Bitmap noise(*session->heads[0], 60, 40, host::Keeper::Engine), indexes(60, 40, BMF_16BPP);
    host::Canvas canvas(*desktop);
    const auto check = [&](const RECTL& expected) {
      EXPECT_TRUE(watcher.IsTold());
      RECTL damage = {};
      BOOL hasMore = TRUE;
      EXPECT_TRUE(DamageNotifierPopRect(watcher.notifier, &damage, &hasMore));
      EXPECT_FALSE(hasMore);
      EXPECT_TRUE(RectEqual(damage, expected))
          << damage.left << ", " << damage.top << ", " << damage.right << ", " << damage.bottom;
    };
    // Cut to the window this is 40, 5 to 60, 23, and less the window's corner at 10, 5 it is 30, 0
    // to 50, 18. Left in pixels of the picture it would be twice as far out.
    EXPECT_TRUE(canvas.Stretch({40, 3, 70, 23}, noise, {0, 0, 60, 40}));
    check({30, 0, 50, 18});
    EXPECT_TRUE(canvas.Stretch({20, 10, 50, 30}, indexes, {0, 0, 60, 40}));  // the graphics engine's
    check({10, 5, 40, 25});
    EXPECT_TRUE(canvas.Copy({10, 5, 30, 20}, *desktop, {12, 7}));
    // The clock reminds whoever hasn't looked yet.
    EXPECT_TRUE(watcher.IsTold());
    DrvSynchronizeSurface(desktop, nullptr, DSS_TIMER_EVENT);
    check({0, 0, 20, 15});
    DrvSynchronizeSurface(desktop, nullptr, DSS_TIMER_EVENT);
    EXPECT_FALSE(watcher.IsTold());
    canvas.SetClip({{13, 9, 33, 22}});
    host::Brush red(0xFF);
    EXPECT_TRUE(canvas.Fill({5, 6, 50, 30}, red));
    check({3, 4, 23, 17});
    // Begins at 33, where the clip ends. Right edges don't belong to a rectangle, so nothing is
    // drawn and nobody may be told.
    EXPECT_TRUE(canvas.Fill({33, 6, 50, 30}, red));
    EXPECT_FALSE(watcher.IsTold());
    // What other windows hide doesn't count.
    canvas.SetClip({});
    watcher.Cover({{10, 5, 60, 15}, {40, 5, 60, 45}});
    EXPECT_TRUE(canvas.Fill({5, 6, 50, 30}, red));
    // The two covers leave 10, 15 to 40, 45 of the window, of which the fill reaches down to 30.
    check({0, 10, 30, 25});
    watcher.Cover({{0, 0, 80, 50}});
    EXPECT_TRUE(canvas.Fill({5, 6, 50, 30}, red));
    EXPECT_FALSE(watcher.IsTold());
    // Each goes by itself.
    const CPdev* pdev = session->Pdev();
    Watcher other(*session, {10, 5, 60, 45});
    watcher.Watch(FALSE);
    ASSERT_EQ(pdev->damageNotifiers, other.notifier);
    EXPECT_EQ(other.notifier->next, nullptr);
    other.Watch(FALSE);
    // A window has one at a time, and drawing is as before when nobody watches any longer.
    watcher.Watch(TRUE);
    watcher.Cover({});
    // Registered again without having been removed: the list must still have one entry for this
    // window.
    watcher.Watch(TRUE);
    ASSERT_EQ(pdev->damageNotifiers, watcher.notifier);
    EXPECT_EQ(watcher.notifier->next, nullptr);
    watcher.Watch(FALSE);
    EXPECT_EQ(pdev->damageNotifiers, nullptr);
    // The flag may stand in either word, so both are tested. If it stayed set, drawing would go on
    // as if somebody watched.
    EXPECT_EQ((pdev->context2d.flags | pdev->context2d.operationFlags) & kWindowsWatched, 0u);
  }
  End(*session);
}

// Whatever changes a pixel of a window, its watcher gets a rectangle around it.
TEST(ShownDesktops, TellOfEveryPixelThatChanges) {
  for (const Shown& test : {Shown{"ordinary", {}},
                            {"ordinary", {}, 8},
                            {"turned by a quarter", {kSurfaceTurned, 1}},
                            {"doubled", {kSurfaceDoubled}}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      const RECTL client = {10, 5, 70, 45};
      Watcher watcher(*session, client);
      Artist artist(*session->heads[0], test.bits + Given("SEED"));
      // The artist's own bitmap serves as the record of what changed, since the same calls are
      // drawn there and its rows can be read directly.
      host::Bitmap& plain = artist.Desktop();
      const auto row = [&](LONG y) { return static_cast<const uint8_t*>(plain->pvScan0) + y * plain->lDelta; };
      const LONG bytes = test.bits / 8;
      uint32_t told = 0;
      for (int call = 0; call < 200; ++call) {
        std::vector<std::vector<uint8_t>> before;
        for (LONG y = client.top; y < client.bottom; ++y) before.emplace_back(row(y), row(y) + client.right * bytes);
        // Takes the signal, and the loop below the rectangles, of earlier calls, which would
        // otherwise pass for this one's.
        watcher.IsTold();
        RECTL damage;
        for (BOOL more = TRUE; more;) DamageNotifierPopRect(watcher.notifier, &damage, &more);
        artist.Draw(1);
        std::vector<RECTL> drawn;
        // The return value says whether a rectangle was given. With none waiting, the loop still
        // ends after one round with nothing added.
        for (BOOL more = TRUE; more;)
          if (DamageNotifierPopRect(watcher.notifier, &damage, &more)) drawn.push_back(damage);
        EXPECT_EQ(watcher.IsTold(), !drawn.empty());
        told += !drawn.empty();
        uint32_t missed = 0;
        for (LONG y = client.top; y < client.bottom; ++y) {
          for (LONG x = client.left; x < client.right; ++x) {
            const POINTL at = {x - client.left, y - client.top};
            missed += memcmp(row(y) + x * bytes, &before[at.y][x * bytes], bytes) != 0 &&
                      std::none_of(drawn.begin(), drawn.end(), [&](const RECTL& r) {
                        return at.x >= r.left && at.x < r.right && at.y >= r.top && at.y < r.bottom;
                      });
          }
        }
        ASSERT_EQ(missed, 0u) << "call " << call;
      }
      EXPECT_GT(told, 0u);
      // A driver that told of everything would never miss a pixel, and this bound is what catches
      // it.
      EXPECT_LT(told, 60u);  // most draw on bitmaps
    }
    End(*session);
  }
}

// Once each time, and only of what may have changed.
TEST(ShownDesktops, TellWhatApplicationsDraw) {
  for (const Shown& test :
       {Shown{"ordinary", {}}, {"turned by a quarter", {kSurfaceTurned, 1}}, {"doubled", {kSurfaceDoubled}}}) {
    SCOPED_TRACE(test.name);
    const auto session = Start(test);
    {
      ASSERT_TRUE(session->heads[0]->EnableDirectDraw());
      host::DirectDraw directDraw(*session->heads[0]);
      const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE}),
                 picture = directDraw.Create({.width = 20, .height = 20});
      ASSERT_TRUE(screen && picture);
      Watcher watcher(*session, {10, 5, 60, 45});
      const auto expectTold = [&](std::vector<RECTL> expected) {
        EXPECT_EQ(watcher.IsTold(), !expected.empty());
        RECTL damage;
        std::vector<RECTL> told;
        for (BOOL more = TRUE; more;)
          if (DamageNotifierPopRect(watcher.notifier, &damage, &more)) told.push_back(damage);
        EXPECT_TRUE(std::equal(told.begin(), told.end(), expected.begin(), expected.end(), RectEqual)) << told.size();
      };
      EXPECT_EQ(screen->Fill({15, 15, 20, 30}, 7), DD_OK);
      expectTold({{5, 10, 10, 25}});
      EXPECT_EQ(screen->Blt({0, 0, 20, 20}, *picture, {0, 0, 20, 20}), DD_OK);
      expectTold({{0, 0, 10, 15}});
      const auto lock = [&](const RECTL* part, DWORD flags) {
        host::DrawSurface::Pixels pixels;
        ASSERT_EQ(screen->Lock(pixels, part, flags), DD_OK);
        EXPECT_EQ(screen->Unlock(), DD_OK);
      };
      const RECTL part = {50, 40, 70, 50};
      // Nobody knows what was written through a lock, so the locked part counts as drawn. Here the
      // window cuts it to 50, 40 to 60, 45.
      lock(&part, 0);
      expectTold({{40, 35, 50, 40}});
      lock(nullptr, 0);
      expectTold({{0, 0, 50, 40}});
      lock(nullptr, DDLOCK_READONLY);
      expectTold({});
    }
    End(*session);
  }
}

// It is a part of the picture alone, and goes without a trace.
TEST(ShownDesktops, HaveAPointerThatTheEngineDraws) {
  for (const Shown& test : {Shown{"turned by a quarter", {kSurfaceTurned, 1}},
                            {"turned by three quarters", {kSurfaceTurned, 3}, 16},
                            {"doubled", {kSurfaceDoubled}},
                            {"ten bits", {kSurfaceDeeper, 0, 1}},
                            {"grey by tables, turned", {kSurfaceDeeperTurned, 1, 3}}}) {
    SCOPED_TRACE(test.name);
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    profile.miniport.shown = test.surface;
    profile.miniport.parameters[kParameterDrawnPointer] = 1;
    Session session(profile);
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, test.bits)));
    ASSERT_TRUE(session.heads[0]->EnableSurface());
    {
      SURFOBJ* desktop = session.heads[0]->Surface();
      // A doubled desktop is 80 wide, and the pointer's left edge goes as far as 21, so a width of
      // 40 keeps it on the desktop.
      const LONG width = test.surface.kind == kSurfaceDoubled ? 40 : 70, height = 12;
      host::Bitmap black(width, 2 * height, BMF_1BPP), opaque(width, height, BMF_32BPP);
      std::fill_n(black.Bytes(), black->cjBits, 0);
      for (ULONG i = 3; i < opaque->cjBits; i += 4) opaque.Bytes()[i] = 0xFF;
      Artist artist(*session.heads[0], test.bits + Given("SEED"));
      const auto set = [&](bool isTranslucent = false) {
        return session.driver->DrvSetPointerShape(desktop, black.Object(), isTranslucent ? opaque.Object() : nullptr,
                                                  nullptr, 0, 0, 5, 6, nullptr, isTranslucent ? SPS_ALPHA : 0);
      };
      // Refuses the first allocation, then the second, and so on. Where the driver asked for fewer
      // than k, nothing was refused and the shape must be taken; otherwise it has to be declined,
      // and a later attempt must still work.
      for (uint32_t k = 1; k <= 5; ++k) {
        host::RefuseAllocation(k);
        const ULONG answer = set();
        EXPECT_EQ(answer, host::AllocationsAsked() < k ? SPS_ACCEPT_NOEXCLUDE : SPS_DECLINE) << k;
        host::RefuseAllocation(0);
      }
      ASSERT_EQ(set(), SPS_ACCEPT_NOEXCLUDE);
      for (LONG i = 0; i < 20; ++i) {
        artist.Draw(1);
        if (i % 8 == 0) {
          ASSERT_EQ(set(i % 16 == 0), SPS_ACCEPT_NOEXCLUDE);
        }
        const POINTL at = {2 + i, 30 - i};
        session.driver->DrvMovePointer(desktop, at.x, at.y, nullptr);
        if (i >= 18) {  // what lies below it may get other colours
          GammaRamp256 ramp;
          // Black stays 0 in both ramps, so the check on the pointer holds. The straight one, up
          // to 257 * 255 = 65535, comes last, because Difference expects colours that aren't bent.
          for (uint32_t k = 0; k < 256; ++k) ramp.red[k] = ramp.green[k] = ramp.blue[k] = i == 18 ? k * k : 257 * k;
          EXPECT_TRUE(session.driver->DrvIcmSetDeviceGammaRamp(session.heads[0]->Pdev(), 1, &ramp));
        }
        const CDevSurface& shown = session.Pdev()->draw2d->displayed;
        const std::vector<uint32_t> picture = PixelsOf(session, shown);
        uint32_t wrong = 0;
        for (LONG y = 0; y < height; ++y) {
          for (LONG x = 0; x < width; ++x) {
            POINTL mapped = {at.x + x, at.y + y};
            DrawContextMapPoint(session.Pdev()->transform, &mapped, nullptr, FALSE);
            wrong += (picture[mapped.y * shown.width + mapped.x] & shown.colourMask) != 0;
          }
        }
        EXPECT_EQ(wrong, 0u) << i;
      }
      session.driver->DrvMovePointer(desktop, -1, -1, nullptr);
      EXPECT_EQ(Difference(session, artist.Desktop()), "");
      EXPECT_EQ(artist.Difference(), "");
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

// Somebody has turned the output while another program had the board.
TEST(ShownDesktops, MayBeTurnedWhileTheyAreAway) {
  const auto session = Start({"turned by a quarter", {kSurfaceTurned, 1}});
  {
    Artist artist(*session->heads[0], 5 + Given("SEED"));
    artist.Draw(20);
    ASSERT_TRUE(session->heads[0]->AssertMode(false));
    artist.DrawDisabled(10);
    // Put in place after the mode was given up, so that the driver first learns of the new turn
    // when it comes back, and has to set up its mapping anew.
    session->miniport.AlterReply(kRequestApplyConfig, [](host::Reply& reply) {
      reinterpret_cast<ApplyConfigReply*>(reply.bytes.data())->mode.rotation = 3;
    });
    ASSERT_TRUE(session->heads[0]->AssertMode(true));
    EXPECT_TRUE(session->Pdev()->transform.flags & kTransformThreeQuarters);
    artist.Repaint();
    EXPECT_EQ(Difference(*session, artist.Desktop()), "");
    artist.Draw(20);
    EXPECT_EQ(Difference(*session, artist.Desktop()), "");
    EXPECT_EQ(artist.Difference(), "");
  }
  End(*session);
}

// Clients of doubled desktops can draw on the picture itself, and copy the desktop by a copy of one pixel.
TEST(ShownDesktops, LendADoubledPicture) {
  const auto session = Start({"doubled", {kSurfaceDoubled}});
  {
    Artist artist(*session->heads[0], 1 + Given("SEED"));
    artist.Draw(10);
    SURFOBJ* desktop = session->heads[0]->Surface();
    const CDevSurface& shown = session->Pdev()->draw2d->displayed;
    EXPECT_EQ(session->Ask(kShareDoubledPicture, {1}).Part(0, 3), (std::vector<uint32_t>{1, kWidth, kHeight}));
    // Read right after the request. If running the board then adds no packet, the driver had
    // waited for its drawing before it answered.
    const uint64_t packets = session->board.Progress().packets;
    session->board.Run();
    EXPECT_EQ(session->board.Progress().packets, packets);  // the client finds all that was drawn
    {
      // With sharing on, a bitmap of exactly 160 by 100 gets the picture as its memory. One row or
      // one column less makes a bitmap of its own, and filling it must leave the picture alone.
      host::Bitmap picture(*session->heads[0], kWidth, kHeight), other(*session->heads[0], kWidth, kHeight - 1),
          narrow(*session->heads[0], kWidth - 1, kHeight);
      std::vector<uint32_t> expected = PixelsOf(*session, shown);
      host::Brush white(0xFFFFFF);
      EXPECT_TRUE(host::Canvas(picture).Fill({21, 10, 22, 11}, white));
      for (host::Bitmap* each : {&other, &narrow})
        EXPECT_TRUE(host::Canvas(*each).Fill({0, 0, kWidth, kHeight}, white));
      expected[10 * kWidth + 21] = 0xFFFFFF;
      EXPECT_EQ(PixelsOf(*session, shown), expected);
      // What it draws belongs to the desktop.
      const RECTL parts[] = {{11, 21, 31, 41}, {100, 60, 120, 70}, {60, 4, 70, 12}};
      // Some edges are odd, so that a fill covers desktop pixels by half. Just the whole ones are
      // checked: 11 to 31 becomes 6 to 15, which is 12 to 30 in the picture.
      for (const RECTL& part : parts) EXPECT_TRUE(host::Canvas(picture).Fill(part, white));
      const auto read = host::Read(*desktop);
      for (const RECTL& part : parts)
        for (LONG y = (part.top + 1) / 2; y < part.bottom / 2; ++y)
          for (LONG x = (part.left + 1) / 2; x < part.right / 2; ++x)
            ASSERT_EQ(read->Pixel(x, y), 0xFFFFFFu) << x << ", " << y;
    }
    session->Ask(kShareDoubledPicture, {0});
    session->Ask(kShareDoubledPicture, {0});
    host::Bitmap copy(*session->heads[0], kWidth, kHeight);
    EXPECT_NE(DevSurfaceOf(*copy.Object()), &shown);
    EXPECT_EQ(session->Ask(kSetWholeCopy, {1, 7, 9})[0], 1u);
    for (const POINTL& at : {POINTL{8, 9}, {7, 9}, {7, 9}}) {
      host::Canvas(copy).Copy({at.x, at.y, at.x + 1, at.y + 1}, *desktop, {0, 0});
      const bool isWhole = at.x == 7;
      const auto there = host::Read(*desktop), here = host::Read(*copy.Object());
      // A plain copy changes just the pixel at 8, 9, so the others are still 0. After the one to
      // 7, 9 they are the desktop's, up to its last at 79, 49.
      EXPECT_EQ(here->Pixel(kWidth / 2 - 1, kHeight / 2 - 1),
                isWhole ? there->Pixel(kWidth / 2 - 1, kHeight / 2 - 1) : 0u);
      EXPECT_EQ(here->Pixel(30, 20), isWhole ? there->Pixel(30, 20) : 0u);
    }
  }
  End(*session);
}

// What programs draw on the plane above the desktop, as the outputs show it.
#include <random>

#include "driver/core/device_lock.h"
#include "driver/d3d/client/client.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/pan_viewport.h"
#include "driver/memory/vidmem_layout.h"
#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "tests/client/desktop.h"
#include "tests/random.h"
#include "tests/session/wide_desktop.h"

using client::Program;

namespace {

// Colours with an empty top byte, the form in which Shown compares pixels after NarrowColour.
constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF;
constexpr uint32_t kPlane = 5;  // resource

// Programs draw on a plane as large as the desktop, and the tests compare the picture of an output
// with a list of parts. Draw fills an area of the plane, a Canvas fills the desktop below it, and
// Shown returns an empty string when nothing differs. In a list, later parts lie over earlier
// ones, and places outside the parts count as 0.
class ClientOverlays : public client::Desktop {
 protected:
  ClientOverlays() : Desktop(160, 100) {}

  // Returns the status unchecked, because some tests expect a refusal. Several programs can use
  // the same number, since it belongs to the one that asks.
  uint32_t MakePlane(Program& program) const {
    return program.Make(kPlane, {.flags = kResourceOverlay,
                                 .kind = kResourcePlain,
                                 .format = client::kA8R8G8B8,
                                 .width = width,
                                 .height = height});
  }
  // The area counts from the corner of the program's window: {0, 0, 10, 30} in a window at 20, 30
  // shows up at {20, 30, 30, 60}.
  static uint32_t Draw(Program& program, uint32_t colour, const RECTL& area) {
    return program.Send(host::GlCommands().Drawables(kPlane, client::kDepth).Clear(D3DCLEAR_TARGET, colour, area, 0));
  }
  // What an output shows, where it isn't what the list says.
  std::string Shown(const Parts& expected, uint32_t output = 0) {
    // One blank passes before the look, so two calls in a row see two successive pictures. The
    // tests for both eyes build on that.
    session.board.Blank(output);
    std::vector<uint32_t> pixels = session.board.Look(output).pixels;
    for (uint32_t& pixel : pixels) pixel = host::NarrowColour(pixel);
    return DifferenceIn(pixels, expected);
  }
  // Holds the device lock over both calls. The type is set only if the configuration could be
  // applied, and a factor of 1 takes the zoom off again.
  bool Zoom(uint32_t factor) {
    CPdev* pdev = session.Pdev();
    const CDevLockGuard lock(pdev);
    ZoomParameters parameters = {factor, kPanCentred, 0};
    return DisplayApplyConfig(pdev->displayConfigs, pdev->displayHead, kConfigZoom, &parameters) &&
           DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, factor != 1, kConfigZoom);
  }
};

}  // namespace

TEST_F(ClientOverlays, LieOverTheDesktop) {
  const Parts desktop = {{{0, 0, 100, 50}, kGreen}};
  host::Brush brush(kGreen);
  ASSERT_TRUE(host::Canvas(*session.heads[0]->Surface()).Fill(desktop[0].first, brush));
  Program program(session, {20, 30, 60, 60});
  program.Open(width, height);
  ASSERT_EQ(MakePlane(program), 0u);
  // The plane exists, but with nothing drawn on it the desktop shows through.
  EXPECT_EQ(Shown(desktop), "");
  ASSERT_EQ(Draw(program, kRed, {0, 0, 10, 30}), 0u);
  EXPECT_EQ(Shown({desktop[0], {{20, 30, 30, 60}, kRed}}), "");
  // Difference, unlike Shown, leaves the plane out: the desktop's own pixels haven't changed under
  // the red.
  EXPECT_EQ(Difference(desktop), "");

  // Places on a program's own surfaces don't count from there, also right after a draw on the plane.
  constexpr uint32_t kOwn[] = {6, 7};
  constexpr LONG kSide = 64;
  constexpr RECTL kAll = {0, 0, kSide, kSide}, kPart = {10, 20, 30, 50};
  host::GlCommands commands;
  // Both surfaces start black, so that red in them can come from nothing but the clear below.
  for (const uint32_t own : kOwn) {
    ASSERT_EQ(program.Make(own, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = kSide, .height = kSide}),
              0u);
    commands.Drawables(own, 0).Clear(D3DCLEAR_TARGET, 0, kAll);
  }
  // A draw on the plane, where places do count from the window, comes right before the clear of
  // the program's own surfaces in the same list.
  commands.Drawables(kPlane, client::kDepth).Clear(D3DCLEAR_TARGET, kBlue, {0, 0, 10, 30});
  // One packet clears two surfaces: the current drawable and the one named in its last field.
  commands.Drawables(kOwn[0], 0)
      .Packet(kPacketClears, 1, ClientClear{D3DCLEAR_TARGET | 1 << 4, kRed, 1, 0, kPart, kRed, {}, kOwn[1]});
  ASSERT_EQ(program.Send(commands), 0u);
  for (const uint32_t own : kOwn) {
    ClientLockResource lock;
    lock.resource = own;
    ClientLockReply reply = {};
    ASSERT_EQ(program.Ask(lock, &reply), 0u);
    for (LONG y = 0; y < kSide; ++y)
      for (LONG x = 0; x < kSide; ++x) {
        // If the window's corner were added, red would begin at 30, 50 instead of 10, 20.
        const bool isInside = x >= kPart.left && x < kPart.right && y >= kPart.top && y < kPart.bottom;
        // Rows are found through the pitch, which may be more than the 64 * 4 = 256 bytes of the
        // pixels.
        const uint32_t pixel = reinterpret_cast<const uint32_t*>(reply.address + y * reply.pitch)[x];
        ASSERT_EQ(pixel & 0xFFFFFF, isInside ? kRed : 0) << own << ": " << x << ", " << y;
      }
  }
}

// Nothing of a program's drawing stays where its window isn't seen any more.
TEST_F(ClientOverlays, EndWithTheirWindow) {
  Program below(session, {0, 0, 60, 60}), above(session, {70, 10, 100, 40});
  for (Program* each : {&below, &above}) {
    each->Open(width, height);
    // With true, the pixels go along when the window moves.
    ASSERT_TRUE(each->FollowWindow(true));
    ASSERT_EQ(MakePlane(*each), 0u);
  }
  ASSERT_EQ(Draw(below, kRed, {0, 0, 60, 60}) | Draw(above, kBlue, {0, 0, 30, 30}), 0u);
  EXPECT_EQ(Shown({{{0, 0, 60, 60}, kRed}, {{70, 10, 100, 40}, kBlue}}), "");
  // Whoever is told first.
  for (const bool isFirst : {true, false}) {
    const RECTL there = {40, 20, 70, 50};
    // Either the upper window is told before the lower one or after it. In the first case it hears
    // the same place twice, which mustn't change anything.
    if (isFirst) above.window.Move(there);
    // The new place takes {40, 20, 60, 50} away from the lower window.
    below.window.Cover({there});
    above.window.Move(there);
    EXPECT_EQ(Shown({{{0, 0, 60, 60}, kRed}, {there, kBlue}}), "") << isFirst;
    const RECTL back = {70, 10, 100, 40};
    if (isFirst) above.window.Move(back);
    below.window.Cover({});
    above.window.Move(back);
    // What was covered is lost: {40, 20, 60, 50} stays 0 until the lower program draws again.
    EXPECT_EQ(Shown({{{0, 0, 60, 60}, kRed}, {{40, 20, 60, 50}, 0}, {back, kBlue}}), "") << isFirst;
    // Fills the hole, so that the second round starts from a complete window.
    ASSERT_EQ(Draw(below, kRed, {0, 0, 60, 60}), 0u);
  }
  // A window that isn't followed lies over it. Its program draws anew what it hides.
  below.window.Cover({{10, 0, 20, 60}});
  EXPECT_EQ(Shown({{{0, 0, 60, 60}, kRed}, {{10, 0, 20, 60}, 0}, {{70, 10, 100, 40}, kBlue}}), "");
  ClientDestroyResource destroy;
  destroy.resource = kPlane;
  // This takes the lower program's pixels only. The other program's plane goes on.
  ASSERT_EQ(below.Ask(destroy), 0u);
  EXPECT_EQ(Shown({{{70, 10, 100, 40}, kBlue}}), "");
  // Closing the window is enough to clear its pixels, though the resource still exists.
  above.window.Close();
  EXPECT_EQ(Shown({}), "");
}

// The head shows one or the other: whoever comes first.
TEST_F(ClientOverlays, TakeTurnsWithFilms) {
  host::Process player;
  host::DirectDraw directDraw(*session.heads[0], player);
  // The result is null when the overlay is refused, so it can be tested like a flag.
  const auto film = [&] {
    return directDraw.Create(
        {.width = 64, .height = 48, .format = host::CodedFormat(FourCC("YUY2")), .caps = DDSCAPS_OVERLAY});
  };
  Program program(session, {20, 30, 60, 60});
  program.Open(width, height);
  auto first = film();
  ASSERT_TRUE(first);
  EXPECT_EQ(MakePlane(program), uint32_t{kClientResourceRefused});
  // The film has to go before the plane can be made. The reverse holds below, where a film is
  // refused until the plane is destroyed.
  first.reset();
  ASSERT_EQ(MakePlane(program), 0u);
  EXPECT_FALSE(film());
  ASSERT_EQ(Draw(program, kRed, {0, 0, 40, 30}), 0u);
  EXPECT_EQ(Shown({{{20, 30, 60, 60}, kRed}}), "");

  ClientDestroyResource destroy;
  destroy.resource = kPlane;
  ASSERT_EQ(program.Ask(destroy), 0u);
  EXPECT_EQ(Shown({}), "");
  EXPECT_TRUE(film());
}

TEST_F(ClientOverlays, GoWithTheLastProgram) {
  ASSERT_TRUE(EnableDevice(1, {LONG(width), 0}));
  SURFOBJ desktop = {};
  // One desktop of 320 by 100 spans both heads.
  desktop.sizlBitmap = {LONG(2 * width), LONG(height)};
  for (const uint32_t head : {0, 1}) {
    // Declared inside the loop, so that the programs of one head have gone before the next head
    // has its turn.
    std::optional<Program> programs[2];
    for (uint32_t i = 0; i < 2; ++i) {
      // On head 1 the windows start at 160 and 210. Its picture begins at column 160, so they
      // appear at 0 and 50 there, just as on head 0, and the same lists serve both.
      const LONG left = LONG(head * width + 50 * i);
      programs[i].emplace(session, desktop, RECTL{left, 10, left + 40, 40});
      programs[i]->head = head;
      programs[i]->Open(width, height);
      ASSERT_EQ(MakePlane(*programs[i]), 0u);
      ASSERT_EQ(Draw(*programs[i], i ? kBlue : kRed, {0, 0, 40, 30}), 0u);
    }
    const Parts first = {{{0, 10, 40, 40}, kRed}}, second = {{{50, 10, 90, 40}, kBlue}};
    EXPECT_EQ(Shown({first[0], second[0]}, head), "");
    EXPECT_EQ(Shown({}, !head), "");
    // The end of one process takes its own pixels, but not those of the other program.
    programs[0]->process.End();
    EXPECT_EQ(Shown(second, head), "");

    // It comes back black after another mode.
    ASSERT_TRUE(session.heads[head]->AssertMode(false) && session.heads[head]->AssertMode(true));
    EXPECT_EQ(Shown({}, head), "");
    // After the change of mode the program begins again: it attaches itself, makes buffers and a
    // context, and then a new plane, which is empty until something is drawn.
    ASSERT_EQ(programs[1]->Ask(ClientAttach()) | programs[1]->MakeBuffers(width, height) | programs[1]->MakeContext(),
              0u);
    ASSERT_EQ(MakePlane(*programs[1]), 0u);
    EXPECT_EQ(Shown({}, head), "");
    ASSERT_EQ(Draw(*programs[1], kBlue, {0, 0, 40, 30}), 0u);
    EXPECT_EQ(Shown(second, head), "");
    // Now the last program ends, and nothing of the plane may remain.
    programs[1]->process.End();
    EXPECT_EQ(Shown({}, head), "");
  }
}

TEST(ClientOverlaysOn, DesktopsOfEveryKind) {
  constexpr uint32_t kWidth = 160, kHeight = 100;
  // isPossible is false for turned and mirrored desktops and for pixel mode 2. There the plane has
  // to be refused and the picture has to stay as it was.
  struct Case { DWORD bits; host::ShownSurface shown; uint32_t features; bool isPossible; };
  for (const Case& c : {Case{32, {}, 0, true},
                        {16, {}, 0, true},
                        {8, {}, 0, true},
                        {32, {kSurfaceDeeper, 0, 1}, 0, true},
                        {32, {kSurfaceDeeper, 0, 2}, 0, false},
                        {32, {kSurfaceTurned, 1}, 0, false},
                        {32, {kSurfaceTurned, 2}, 0, false},
                        {32, {kSurfaceMirrored}, 0, false},
                        {32, {kSurfaceDoubled}, 0, true},
                        {32, {kSurfaceDoubled}, kFeatureDisplayedView, true}}) {
    const auto what = testing::Message() << c.bits << " bits, shown as " << c.shown.kind << ", " << c.shown.quarterTurns
                                         << ", " << c.shown.pixelMode;
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    profile.miniport.shown = c.shown;
    profile.miniport.features = c.features;
    Session session(profile);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, c.bits)) &&
                session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw())
        << what;
    {
      // On a doubled desktop, two output pixels in each direction show one desktop pixel. The
      // block around this ends the program before the session is unloaded.
      const LONG sides = c.shown.kind == kSurfaceDoubled ? 2 : 1;
      Program program(session, {10, 10, 30, 25});
      ASSERT_TRUE(program.FollowWindow());
      // Surfaces of 80 by 50 are enough, since the window ends at 30, 25.
      const auto make = [&](uint32_t resource, uint32_t flags, uint32_t format) {
        return program.Make(
            resource,
            {.flags = flags, .kind = kResourcePlain, .format = format, .width = kWidth / 2, .height = kHeight / 2});
      };
      ASSERT_EQ(program.Create() | make(client::kBack, kResourceBack, client::kA8R8G8B8) |
                    make(client::kDepth, kResourceDepth, client::kD24S8) | program.MakeContext(),
                0u)
          << what;
      // Taken before there is a plane, as the measure for pixels that it mustn't change.
      const std::vector<uint32_t> before = session.board.Look(0).pixels;
      const auto room = [&session] {
        const CDevLockGuard lock(session.Pdev());
        return VidMemLocalFree(session.Pdev()->vidMem->layout, 0, 1);
      };
      const uint32_t roomBefore = room();
      constexpr uint32_t kX4R4G4B4 = 30;  // no output shows it
      // A format that is refused must not keep video memory, so the free room has to be the same
      // afterwards.
      EXPECT_EQ(make(kPlane, kResourceOverlay, kX4R4G4B4), uint32_t{kClientResourceRefused}) << what;
      EXPECT_EQ(room(), roomBefore) << what;
      ASSERT_EQ(make(kPlane, kResourceOverlay, client::kA8R8G8B8), c.isPossible ? 0 : uint32_t{kClientResourceRefused})
          << what;
      if (c.isPossible) {
        ASSERT_EQ(
            program.Send(
                host::GlCommands().Drawables(kPlane, client::kDepth).Clear(D3DCLEAR_TARGET, kRed, {0, 0, 20, 15}, 0)),
            0u)
            << what;
      }
      session.board.Blank(0);
      const std::vector<uint32_t> pixels = session.board.Look(0).pixels;
      for (LONG i = 0; i < LONG(kWidth * kHeight); ++i) {
        // Turns output places back into desktop places. With two sides, output columns 20 to 59
        // give 10 to 29, which is the width of the window.
        const LONG x = i % kWidth / sides, y = i / kWidth / sides;
        const bool isInside = c.isPossible && x >= 10 && x < 30 && y >= 10 && y < 25;
        // Inside the plane colours are narrowed first, outside the pixels must equal the earlier
        // ones bit for bit. Where no plane is possible, that goes for the whole picture.
        ASSERT_EQ(isInside ? host::NarrowColour(pixels[i]) : pixels[i], isInside ? kRed : before[i])
            << what << ": " << x << ", " << y;
      }
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "") << what;
  }
}

// Each eye has a plane. They take turns, but for the time in which an application has the screen.
TEST_F(ClientOverlays, TakeTurnsForBothEyes) {
  constexpr uint32_t kSecond = 6;
  Program program(session, {20, 30, 60, 60});
  program.Open(width, height);
  ASSERT_EQ(MakePlane(program), 0u);
  ASSERT_EQ(program.Make(kSecond, {.flags = kResourceSecondFilm,
                                   .kind = kResourcePlain,
                                   .format = client::kA8R8G8B8,
                                   .width = width,
                                   .height = height}),
            0u);
  ASSERT_EQ(Draw(program, kRed, {0, 0, 20, 30}), 0u);
  // The second film has the right half of the window and the first one the left, so a single
  // picture tells which of them is on.
  ASSERT_EQ(
      program.Send(
          host::GlCommands().Drawables(kSecond, client::kDepth).Clear(D3DCLEAR_TARGET, kBlue, {20, 0, 40, 30}, 0)),
      0u);
  host::Brush brush(kGreen);
  ASSERT_TRUE(host::Canvas(*session.heads[0]->Surface()).Fill({100, 0, 110, 10}, brush));
  // The green belongs to the desktop and is seen with both films.
  const Parts first = {{{100, 0, 110, 10}, kGreen}, {{20, 30, 40, 60}, kRed}},
              second = {first[0], {{40, 30, 60, 60}, kBlue}};
  const auto both = [&] {
    // It isn't known whose turn it is. If the first film is on, the second comes next. If the
    // second is on, this blank lets the first one pass. Either way second and then first must
    // follow.
    if (Shown(first) != "") session.board.Blank(0);
    // The two looks are separate declarators because those run in order, while the operands of one
    // + may be evaluated in either order.
    const std::string one = Shown(second), other = Shown(first);
    return one + other;
  };
  ClientSetStereoPair pair;
  pair.leftFilm = kPlane;
  pair.rightFilm = kSecond;
  ASSERT_EQ(program.Ask(pair), 0u);
  EXPECT_EQ(both(), "");
  CPdev* pdev = session.Pdev();
  // The second round shows that the films can be suspended again after they have resumed.
  for (const char* application : {"first", "second"}) {
    SCOPED_TRACE(application);
    {
      CDevLockGuard lock(pdev);
      ClientFeaturesSuspend(pdev);
    }
    // Two pictures in a row with the first film: the turns have stopped.
    EXPECT_EQ(Shown(first) + Shown(first), "");
    {
      CDevLockGuard lock(pdev);
      ClientFeaturesResume(pdev);
    }
    EXPECT_EQ(both(), "");
  }
  ClientStopPair stop;
  // isSecond picks the pair of films. When it ends, the first film stays on its own.
  stop.isSecond = 1;
  ASSERT_EQ(program.Ask(stop), 0u);
  EXPECT_EQ(Shown(first) + Shown(first), "");
}

// Both pairs in one call: the desktops don't stay when the films are refused, by the board or because the second one
// lies otherwise than the first.
TEST_F(ClientOverlays, TakeTurnsWithTheDesktopOrNotAtAll) {
  constexpr uint32_t kSecond = 6, kEye = 7;
  Program program(session, {20, 30, 60, 60});
  program.Open(width, height);
  ASSERT_EQ(MakePlane(program), 0u);
  ClientResourceDescription description = {.flags = kResourceSecondFilm,
                                           .kind = kResourcePlain,
                                           .format = client::kA8R8G8B8,
                                           .width = width,
                                           .height = height};
  ASSERT_EQ(program.Make(kSecond, description), 0u);
  description.flags = kResourceSecondEye;
  ASSERT_EQ(program.Make(kEye, description), 0u);
  ClientSetStereoPair pair;
  pair.left = client::kFront;
  pair.right = kEye;
  pair.leftFilm = kPlane;
  pair.rightFilm = kSecond;
  ClientPairReply reply = {};
  // What the program is told and what the driver has in its state must agree, so both are checked.
  const auto expect = [&](bool isActive, const char* what) {
    ASSERT_EQ(program.Ask(ClientQueryPair(), &reply), 0u);
    EXPECT_EQ(reply.isActive, isActive) << what;
    EXPECT_EQ(session.Pdev()->transform.active != 0, isActive) << what;
  };
  session.miniport.RefuseRequest(2, kRequestEventSource);
  EXPECT_EQ(program.Ask(pair), uint32_t{kClientPair128Refused});
  // The next refusal has the same status, so this shows that the board's refusal was really met
  // here.
  EXPECT_TRUE(session.miniport.HasRefused());
  expect(false, "refused by the board");
  // client::kFront isn't a film. The desktops named in the same call would do, but they have to be
  // refused along with it.
  pair.rightFilm = client::kFront;
  EXPECT_EQ(program.Ask(pair), uint32_t{kClientPair128Refused});
  expect(false, "another kind of surface");
  pair.rightFilm = kSecond;
  EXPECT_EQ(program.Ask(pair), 0u);
  expect(true, "taken");
  // Each ends alone.
  ClientStopPair stop;
  // Ending the films leaves the pair of desktops active. It takes the second request, with
  // isSecond at 0, to end that as well.
  stop.isSecond = 1;
  EXPECT_EQ(program.Ask(stop), 0u);
  expect(true, "without films");
  stop.isSecond = 0;
  EXPECT_EQ(program.Ask(stop), 0u);
  expect(false, "none");
}

namespace {
class MarkedClientOverlays : public ClientOverlays {
 protected:
  // Base classes are constructed first, so the options are set on a session that exists already,
  // but before the body of the test runs.
  MarkedClientOverlays() {
    session.miniport.SetOption("OGL.Stereo", 1);
    session.miniport.SetOption("OGL.StereoDisplayMode", 1);
  }
};
}  // namespace

// While the last row tells glasses which eye a picture is for, the plane leaves it free, and begins a row lower like
// the screen.
TEST_F(MarkedClientOverlays, LeaveTheMarkFree) {
  constexpr uint32_t kEye = 6;
  Program program(session, {0, 0, 160, 100});
  program.Open(width, height);
  ASSERT_EQ(program.Make(kEye, {.flags = kResourceSecondEye,
                                .kind = kResourcePlain,
                                .format = client::kA8R8G8B8,
                                .width = width,
                                .height = height}),
            0u);
  ASSERT_EQ(MakePlane(program), 0u);
  ASSERT_EQ(Draw(program, kRed, {0, 0, 160, 100}) | Draw(program, kBlue, {0, 10, 160, 20}), 0u);
  const Parts plain = {{{0, 0, 160, 100}, kRed}, {{0, 10, 160, 20}, kBlue}};
  // The picture begins with the plane's second row: the blue band at rows 10 to 19 shows up at 9
  // to 18, and the last row, 99, stays 0.
  const Parts marked = {{{0, 0, 160, 99}, kRed}, {{0, 9, 160, 19}, kBlue}};
  EXPECT_EQ(Shown(plain), "");
  ClientSetStereoPair pair;
  pair.left = client::kFront;
  pair.right = kEye;
  ASSERT_EQ(program.Ask(pair), 0u);
  EXPECT_EQ(Shown(marked), "");
  CPdev* pdev = session.Pdev();
  {
    CDevLockGuard lock(pdev);
    // While suspended no row is marked, so the plane has its 100 rows back at their usual places.
    ClientFeaturesSuspend(pdev);
  }
  EXPECT_EQ(Shown(plain), "");
  {
    CDevLockGuard lock(pdev);
    ClientFeaturesResume(pdev);
  }
  EXPECT_EQ(Shown(marked), "");
  ASSERT_EQ(program.Ask(ClientStopPair()), 0u);
  EXPECT_EQ(Shown(plain), "");
}

// The outputs show parts of a desktop: each its own, or an enlarged one.
TEST_F(ClientOverlays, FollowTheOutputs) {
  host::Brush brush(kGreen);
  // The green square touches the lower right corner of the window at 60, 60, so the expected
  // pictures show whether plane and desktop are enlarged alike.
  ASSERT_TRUE(host::Canvas(*session.heads[0]->Surface()).Fill({60, 60, 65, 65}, brush));
  Program program(session, {20, 30, 60, 60});
  program.Open(width, height);
  ASSERT_EQ(MakePlane(program), 0u);
  ASSERT_EQ(Draw(program, kRed, {0, 0, 40, 30}), 0u);
  const Parts plain = {{{20, 30, 60, 60}, kRed}, {{60, 60, 65, 65}, kGreen}};
  ASSERT_TRUE(Zoom(2));
  // The view is 80 by 50 from the corner at 0, 0. Columns 20 to 60 double to 40 to 120, and rows
  // 30 to 60 to 60 to 120, cut off at 100. The green begins at row 60, below the view.
  EXPECT_EQ(Shown({{{40, 60, 120, 100}, kRed}}), "");
  // The view follows the pointer.
  session.driver->DrvMovePointer(session.heads[0]->Surface(), 60, 60, nullptr);
  // The view now starts at 24, 35. The window's corner lands at (60 - 24) * 2 = 72 and (60 - 35) *
  // 2 = 50, and the green begins right there.
  EXPECT_EQ(Shown({{{0, 0, 72, 50}, kRed}, {{72, 50, 82, 60}, kGreen}}), "");
  ASSERT_TRUE(Zoom(1));
  EXPECT_EQ(Shown(plain), "");
  ASSERT_TRUE(Zoom(4));
  // At four times the view starts at 40, 48, so the green begins at (60 - 40) * 4 = 80 and (60 -
  // 48) * 4 = 48. The red would fill {0, 0, 80, 48}, but at this factor the plane isn't shown. It
  // is back with its pixels at a factor of 1.
  EXPECT_EQ(Shown({{{80, 48, 100, 68}, kGreen}}), "");
  ASSERT_TRUE(Zoom(1));
  EXPECT_EQ(Shown(plain), "");
}

// Windows on top of each other, whose programs come and go between films, games and other modes.
TEST_F(ClientOverlays, KeepTheirPixelsInAnyOrder) {
  // The choices below come from this one generator, so the same SEED and CALLS repeat a run.
  std::minstd_rand random(1 + Given("SEED"));
  // Gives a number from 0 to count - 1, so count mustn't be 0.
  const auto any = [&](uint32_t count) { return uint32_t(random() / 7 % count); };
  // The test's own idea of a window. seen marks the desktop pixels where it was the topmost one
  // when its program was last told, and keepsPixels is what FollowWindow was given.
  struct One {
    std::unique_ptr<Program> program;
    RECTL area;
    bool keepsPixels, hasPlane;
    std::vector<bool> seen;
  };
  std::vector<One> windows;  // the last one lies above the others
  // What the plane should show at each place, or 0 where there is nothing. Each branch below
  // changes this alongside the driver.
  std::vector<uint32_t> plane(width * height);
  // Goes from the top window down and stops at the first that contains the pixel, so a pixel
  // belongs to one window at most.
  const auto look = [&] {
    std::vector<std::vector<bool>> seen(windows.size(), std::vector<bool>(plane.size()));
    for (size_t i = 0; i < plane.size(); ++i)
      for (size_t k = windows.size(); k-- > 0;) {
        const RECTL& r = windows[k].area;
        const LONG x = i % width, y = i / width;
        if (x < r.left || x >= r.right || y < r.top || y >= r.bottom) continue;
        seen[k][i] = true;
        break;
      }
    return seen;
  };
  // Windows have another order, or one of them another place.
  const auto arrange = [&](const One* moved, POINTL distance) {
    const auto seen = look();
    // Starts out as 0, so places that are uncovered just now stay black until their program draws.
    std::vector<uint32_t> now(plane.size());
    for (size_t k = 0; k < windows.size(); ++k) {
      const bool hasMoved = &windows[k] == moved && (distance.x || distance.y);
      for (size_t i = 0; i < plane.size(); ++i) {
        // Looks back to where the pixel came from: after a move by 10 to the right, column 50
        // takes what column 40 had.
        const LONG x = LONG(i % width) - (hasMoved ? distance.x : 0), y = LONG(i / width) - (hasMoved ? distance.y : 0);
        // Nothing is carried to a place that isn't seen now, from beyond the edges, or by a moved
        // window that doesn't keep its pixels.
        if (!seen[k][i] || (hasMoved && !windows[k].keepsPixels) || x < 0 || y < 0 || x >= LONG(width) ||
            y >= LONG(height))
          continue;
        // seen in the window is still the old view here, since a pixel that was covered before has
        // nothing to carry. It must not be updated until the whole picture is worked out.
        if (windows[k].seen[y * width + x]) now[i] = plane[y * width + x];
      }
    }
    plane = now;
    std::vector<size_t> order(windows.size());
    for (size_t k = 0; k < order.size(); ++k) order[k] = k;
    // The programs hear of the change in a random order, which mustn't make a difference to the
    // picture.
    std::shuffle(order.begin(), order.end(), random);
    for (const size_t k : order) {
      std::vector<RECTL> above;
      for (size_t i = k + 1; i < windows.size(); ++i) above.push_back(windows[i].area);
      // Windows whose view is the same aren't told, except for the one that was moved. The others
      // get the areas of the windows above them too.
      if (windows[k].seen != seen[k] || &windows[k] == moved) windows[k].program->window.Move(windows[k].area, above);
      windows[k].seen = seen[k];
    }
  };
  const auto anyArea = [&](LONG columns, LONG rows) {
    // Corners begin at -20, so windows can hang over an edge. One that is 20 wide at column -20
    // isn't seen at all.
    const LONG x = LONG(any(width)) - 20, y = LONG(any(height)) - 20;
    return RECTL{x, y, x + columns, y + rows};
  };
  // Relies on the current view, so it has to run before the window leaves the list or arrange
  // changes seen.
  const auto erase = [&](const One& one) {
    for (size_t i = 0; i < plane.size(); ++i)
      if (one.seen[i]) plane[i] = 0;
  };
  const auto planes = [&] {
    return std::count_if(windows.begin(), windows.end(), [](const One& one) { return one.hasPlane; });
  };
  const auto open = [&] {
    const LONG columns = 20 + any(60), rows = 20 + any(50);
    One one = {nullptr, anyArea(columns, rows), any(2) != 0, false, std::vector<bool>(plane.size())};
    one.program = std::make_unique<Program>(session, one.area);
    one.program->Open(width, height);
    ASSERT_TRUE(one.program->FollowWindow(one.keepsPixels));
    windows.push_back(std::move(one));
    // The address is taken after push_back, which may move the elements. The distance is 0, so the
    // window is told its place without any pixels being carried.
    arrange(&windows.back(), {});
  };
  host::Process player;
  host::DirectDraw directDraw(*session.heads[0], player);
  const auto makeFilm = [&] {
    return directDraw.Create(
        {.width = 64, .height = 48, .format = host::CodedFormat(FourCC("YUY2")), .caps = DDSCAPS_OVERLAY});
  };
  std::shared_ptr<host::DrawSurface> film;
  const uint32_t steps = Given("CALLS", 300);
  // Ends at the first failure, since picture and expectation would differ from there on.
  for (uint32_t step = 0; step < steps && !HasFailure(); ++step) {
    const uint32_t what = any(100);
    SCOPED_TRACE(testing::Message() << "step " << step << ": " << what);
    // Keeps at least three windows before anything else happens, and opens a fourth or fifth now
    // and then.
    if (windows.size() < 3 || (what < 4 && windows.size() < 5)) {
      open();
      continue;
    }
    const size_t at = any(windows.size());
    One& one = windows[at];
    if (what < 45) {
      if (!one.hasPlane) {
        // While there is a film the plane must be refused, and hasPlane stays false.
        ASSERT_EQ(MakePlane(*one.program), film ? uint32_t{kClientResourceRefused} : 0u);
        one.hasPlane = !film;
        continue;
      }
      // Greys from 0x010101 to 0xFFFFFF. 0 is left out because it couldn't be told from an empty
      // place.
      const uint32_t colour = 0x010101 * (1 + any(255));
      const LONG x = any(20), y = any(20);
      const RECTL area = {x, y, x + 5 + LONG(any(60)), y + 5 + LONG(any(60))};
      ASSERT_EQ(Draw(*one.program, colour, area), 0u);
      for (size_t i = 0; i < plane.size(); ++i) {
        const LONG column = LONG(i % width) - one.area.left, row = LONG(i / width) - one.area.top;
        // The area counts from the window's corner, and a draw reaches just those pixels in which
        // the window is seen.
        if (one.seen[i] && column >= area.left && column < area.right && row >= area.top && row < area.bottom)
          plane[i] = colour;
      }
    } else if (what < 82) {
      const RECTL before = one.area;
      // Two times out of three it gets a new place in the same size; otherwise at most the order
      // changes.
      one.area = any(3) ? anyArea(before.right - before.left, before.bottom - before.top) : before;
      One* moved = &one;
      if (any(2)) {  // it comes to the top
        // With A, B, C, D and at = 1 the order becomes A, C, D, B. The reference one now names C,
        // so moved has to point to the last element.
        std::rotate(windows.begin() + at, windows.begin() + at + 1, windows.end());
        moved = &windows.back();
      }
      arrange(moved, {moved->area.left - before.left, moved->area.top - before.top});
    } else if (what < 85) {
      if (!one.hasPlane) continue;
      ClientDestroyResource destroy;
      destroy.resource = kPlane;
      ASSERT_EQ(one.program->Ask(destroy), 0u);
      one.hasPlane = false;
      erase(one);
    } else if (what < 88) {
      // Half the time the process ends before its Program object does, and both ways have to clear
      // the pixels.
      if (any(2)) one.program->process.End();
      erase(one);
      one.program.reset();
      windows.erase(windows.begin() + at);
      // The windows below are told what they can see now. Those places are empty at first.
      arrange(nullptr, {});
    } else if (what < 89) {
      ASSERT_TRUE(session.heads[0]->AssertMode(false));
      film = nullptr;
      // Sometimes a program goes while the mode is off.
      if (any(2)) {
        windows.erase(windows.begin() + at);
        arrange(nullptr, {});
      }
      ASSERT_TRUE(session.heads[0]->AssertMode(true));
      // Another mode costs all planes their pixels. The programs attach themselves again here, and
      // later steps make new planes.
      std::fill(plane.begin(), plane.end(), 0);
      for (One& each : windows) {
        each.hasPlane = false;
        ASSERT_EQ(
            each.program->Ask(ClientAttach()) | each.program->MakeBuffers(width, height) | each.program->MakeContext(),
            0u);
      }
    } else if (what < 92) {
      film = film ? nullptr : makeFilm();
      // A film can't have come into being while some window has a plane.
      ASSERT_FALSE(film && planes());
    } else if (what < 95) {
      // The zoom comes and goes with or without a picture in between. The expected pixels stay
      // untouched.
      ASSERT_TRUE(Zoom(2));
      if (any(2)) session.board.Blank(0);
      ASSERT_TRUE(Zoom(1));
    } else if (what < 98) {
      // An application takes the screen, flips up to twice and gives it back at the end of this
      // block. The planes must show the same as before.
      auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 1});
      if (!screen) continue;
      for (uint32_t i = any(3); i > 0; --i) {
        screen->Back().Fill({0, 0, LONG(width), LONG(height)}, 0);
        EXPECT_EQ(screen->Flip(), DD_OK);
      }
    } else {
      // Whatever is refused, the next planes are as good as the first ones.
      if (any(2)) host::RefuseAllocation(1 + any(12), 1 + any(3));
      else session.miniport.RefuseRequest(1 + any(6));
      // The results aren't checked, because the refusal may hit any of these calls or none. The
      // cleanup below makes the state known again.
      switch (any(4)) {
        case 0: MakePlane(*one.program); break;
        case 1: film = film ? nullptr : makeFilm(); break;
        case 2: Zoom(2); break;
        case 3: one.program->window.Move(anyArea(40, 40)); break;
      }
      // The refusals have to be off before the cleanup, which relies on its requests getting
      // through.
      host::RefuseAllocation(0);
      session.miniport.RefuseRequest(0);
      ASSERT_TRUE(Zoom(1));
      film = nullptr;
      ClientDestroyResource destroy;
      destroy.resource = kPlane;
      for (One& each : windows) {
        // Asks programs without a plane as well, so the status doesn't count.
        each.program->Ask(destroy);
        each.hasPlane = false;
        arrange(&each, {});  // the driver may have missed where it is
      }
    }
    // When the last plane has gone, nothing is left to show, whatever the windows had before.
    if (!planes()) std::fill(plane.begin(), plane.end(), 0);
    // Three times out of four nothing is compared, so that several changes can pile up before the
    // next look.
    if (any(4)) continue;
    session.board.Blank(0);
    const std::vector<uint32_t> pixels = session.board.Look(0).pixels;
    for (size_t i = 0; i < plane.size(); ++i)
      ASSERT_EQ(host::NarrowColour(pixels[i]), plane[i]) << i % width << ", " << i / width;
  }
}

TEST(ClientOverlaysOn, SeveralOutputs) {
  constexpr LONG kWidth = 160, kHeight = 100;
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  profile.miniport.outputs = 2;
  Session session(profile);
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, 32)) &&
              session.heads[0]->EnableSurface());
  ASSERT_TRUE(Widen(session, 2, host::Mode(2 * kWidth, kHeight, 32)) && session.heads[0]->EnableDirectDraw());
  {
    // The window lies across the border between the outputs at column 160.
    Program program(session, {150, 10, 180, 40});
    program.Open(2 * kWidth, kHeight);
    ASSERT_EQ(program.Make(kPlane, {.flags = kResourceOverlay,
                                    .kind = kResourcePlain,
                                    .format = client::kA8R8G8B8,
                                    .width = 2 * kWidth,
                                    .height = kHeight}),
              0u);
    ASSERT_EQ(program.Send(
                  host::GlCommands().Drawables(kPlane, client::kDepth).Clear(D3DCLEAR_TARGET, kRed, {0, 0, 30, 30}, 0)),
              0u);
    for (const uint32_t output : {0, 1}) {
      session.board.Blank(output);
      const std::vector<uint32_t> pixels = session.board.Look(output).pixels;
      for (LONG i = 0; i < kWidth * kHeight; ++i) {
        // Desktop columns 150 to 159 are the last ten of output 0, and 160 to 179 the first twenty
        // of output 1.
        const LONG x = i % kWidth + LONG(output) * kWidth, y = i / kWidth;
        ASSERT_EQ(host::NarrowColour(pixels[i]), x >= 150 && x < 180 && y >= 10 && y < 40 ? kRed : 0u)
            << x << ", " << y;
      }
    }
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

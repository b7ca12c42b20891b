// Whatever the driver is asked, in whatever order: it answers as it may, draws where it was told, and holds nothing
// that went. On all kinds of desktops.
#include "driver/display/configs/config_manager.h"
#include "tests/ddvideo/any_caller.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/drive_out.h"

namespace {

using any::Caller;
using any::ShowsDesktop;

// The table of desktops fills this aggregate by position, so the order of the fields matters:
// {"seen on a second output", 16, {}, true, false, false, true} sets atOnce and hasView.
struct Desktop {
  const char* name;
  uint32_t bits = 32;
  host::ShownSurface shown = {};
  bool atOnce = false;
  bool hasSecondOutput = false;    // for films
  bool hasDeepSurfaces = false;  // and smooth edges: their pixels are others than the application's
  bool hasView = false;          // of the desktop, on the second head's output
};

// The second head's output shows the first one's desktop.
void ShowView(Session& session, LONG width, LONG height, uint32_t bits) {
  // A failed assertion leaves only this function, so the caller has to wrap it in
  // ASSERT_NO_FATAL_FAILURE to stop as well.
  ASSERT_TRUE(session.EnableHead(1, host::Mode(width, height, bits)) && session.heads[1]->EnableSurface());
  PartnerViewParameters view = {};
  view.view = view.bounds = {0, 0, width, height};
  CPdev* pdev = session.Pdev(1);
  const CDevLockGuard lock(pdev);
  // The view is configured before its type is switched on, both under the one lock.
  ASSERT_TRUE(DisplayApplyConfig(pdev->displayConfigs, pdev->displayHead, kConfigPartnerView, &view));
  ASSERT_TRUE(DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, TRUE, kConfigPartnerView));
}

void CallOn(const Desktop& desktop, uint32_t calls) {
  SCOPED_TRACE(testing::Message() << desktop.name << ", " << desktop.bits << " bits");
  constexpr uint32_t kWidth = 96, kHeight = 40;
  host::BoardProfile profile = host::PlainProfile(desktop.hasView ? 2 : 1);
  profile.board.atOnce = desktop.atOnce;
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  if (desktop.hasView) profile.miniport.modes.push_back({80, 60, 60});  // views take no other shape
  profile.miniport.shown = desktop.shown;
  profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
  // Unsigned arithmetic wraps: 0u - 2400 is 4294964896, so a serial that counts up from here
  // passes zero after 2400 steps, and the next one after only 30. Comparisons of serials have to
  // survive that.
  profile.miniport.fenceSerial = 0u - 8 * 300;
  profile.miniport.retireSerial = 0u - 30;
  if (desktop.hasSecondOutput) {
    profile.miniport.outputs = 2;
    profile.miniport.features = kFeatureMirror;
    profile.miniport.parameters = {{kParameterDefaultWidth, kWidth},
                                   {kParameterDefaultHeight, kHeight},
                                   {kParameterDefaultBits, 32},
                                   {kParameterMirrorMayAttach, 1}};
  }
  Session session(profile);
  session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  session.miniport.SetOption("DirectX.PVOutputAlwaysOn", 0);  // it would keep memory
  for (const char* option : {"3D.TintamaraFullScreen", "3D.TintamaraRender", "3D.OGLTearingFree"})
    session.miniport.SetOption(option, desktop.hasDeepSurfaces);
  session.miniport.SetOption("3D.AAMode", desktop.hasDeepSurfaces ? 0x51 : 0);
  host::RefuseAllocation(1);  // without its pools the driver asks for the smallest object, and has to give it back
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, desktop.bits)));
  host::Display& display = *session.heads[0];
  ASSERT_TRUE(display.EnableSurface() && display.EnableDirectDraw());
  if (desktop.hasView) {
    ASSERT_NO_FATAL_FAILURE(ShowView(session, kWidth, kHeight, desktop.bits));
  }
  {
    // These live in the inner block so that they are gone before Unload. The plain bitmap is kept
    // by the engine and gets the same fill, which makes it the expectation for the other one at
    // the end.
    host::Bitmap bitmap(display, 100, 100), plain(display, 100, 100, host::Keeper::Engine);
    host::Brush brush(host::MakeRgb(7, 8, 9));
    for (SURFOBJ* target : {bitmap.Object(), plain.Object()}) host::Canvas(*target).Fill({10, 20, 90, 100}, brush);
    host::DirectDraw observer(display);
    // Measured with both bitmaps already there, and compared after the caller's own block has
    // closed, so a difference is memory that the caller's requests did not give back.
    const uint32_t free = observer.Available(DDSCAPS_LOCALVIDMEM).free;
    {
      // The last argument is false just for deep surfaces, whose pixels are not the ones the
      // application wrote.
      Caller caller(session, *session.heads[0], 1 + Given("SEED"), !desktop.hasDeepSurfaces);
      // The loop ends with the first failure, so the trace names the call that caused it.
      for (uint32_t i = 1; i <= calls && !testing::Test::HasFailure(); ++i) {
        SCOPED_TRACE(i);
        caller.Call();
        if (desktop.hasView && i % 4 == 0) display.Tick();
        if (desktop.hasView) session.board.Blank(1);
        if (i % 100 == 0) caller.Compare();
      }
      // Covers the calls since the last full hundred: with 235 calls, those from 201 on.
      caller.Compare();
      // Desktops that are shown another way have no flipping surfaces, so that only every twentieth call draws there.
      EXPECT_TRUE(testing::Test::HasFailure() || caller.Drawn() > calls / 100) << caller.Drawn();
    }
    EXPECT_EQ(observer.Available(DDSCAPS_LOCALVIDMEM).free, free);
    // The caller was never given this bitmap, so whatever it asked for must have left the pixels
    // alone.
    EXPECT_EQ(host::Difference(*host::Read(bitmap), plain), "");
    if (desktop.hasView) {
      host::Brush white(0xFFFFFF);
      // After all those calls the view must still follow the desktop: white drawn on the first
      // head has to arrive at a point of the second output once the board has run and two blanks
      // have passed.
      host::Canvas(*display.Surface()).Fill({0, 0, kWidth, kHeight}, white);
      display.Tick();
      session.board.Run();
      for (int i = 0; i < 2; ++i) session.board.Blank(1);
      EXPECT_EQ(host::NarrowColour(session.board.Look(1).At(40, 30)), 0xFFFFFFu);
    }
  }
  // All objects of the test are destroyed by now, so anything that LeftBehind lists was kept by
  // the driver.
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

TEST(AnyRequests, ChangeOnlyTheirTargets) {
  static constexpr Desktop kDesktops[] = {
      {"plain"},
      {"plain", 16, {}, true},
      {"plain", 8},
      {"turned by a quarter", 32, {kSurfaceTurned, 1}},
      {"turned by half, at once", 16, {kSurfaceTurned, 2}, true},
      {"mirrored", 8, {kSurfaceMirrored}},
      {"doubled", 32, {kSurfaceDoubled}},
      {"ten bits", 32, {kSurfaceDeeper, 0, 1}},
      {"with films on a second output", 32, {}, false, true},
      {"with films on a second output", 16, {}, true, true},
      {"seen on a second output", 32, {}, false, false, false, true},
      {"seen on a second output", 16, {}, true, false, false, true},
      {"seen on a second output", 8, {}, false, false, false, true},
      {"ten bits for applications", 32, {}, false, false, true},
      {"ten bits for applications, too", 32, {kSurfaceDeeper, 0, 1}, false, false, true},
      {"grey", 32, {kSurfaceDeeper, 0, 2}},
      {"grey by tables, turned", 32, {kSurfaceDeeperTurned, 1, 3}}};
  // The calls are shared among the desktops: 4000 over 17 gives 235 for each.
  const uint32_t calls = Given("CALLS", 4000);
  for (const Desktop& desktop : kDesktops)
    if (!HasFailure()) CallOn(desktop, calls / std::size(kDesktops));
}

// A full-screen application: the desktop's memory is one of its buffers, and nobody else draws there. Each frame has
// one colour, and later ones have higher numbers.
struct Game {
  // Members are built in the order of their declaration, so the process exists before directDraw
  // uses it and outlives it. The screen may be null when the surface is refused; whoever creates a
  // game has to check.
  explicit Game(host::Display& display)
      : directDraw(display, process), screen(directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2})) {}

  void Play() {
    const SIZEL size = screen->Size();
    // Nothing waits here: if the back buffer is still busy the frame is skipped and its number is
    // used next time. The first colour is 1.
    if (screen->Back().Fill({0, 0, size.cx, size.cy}, frame + 1, {.waits = false}) != DD_OK) return;
    ++frame;
    // A refused flip is not counted, yet the frame number has moved on, so the next fill has a
    // higher colour and the order holds.
    flips += screen->Flip(0, nullptr, false) == DD_OK;
  }

  host::Process process;
  host::DirectDraw directDraw;
  std::shared_ptr<host::DrawSurface> screen;
  uint32_t frame = 0, flips = 0, last = 0;
};

// A desktop that is drawn on, its pointer, and an application that comes, asks for anything, and ends in the midst of
// it.
class BusyHead {
 public:
  BusyHead(Session& session, uint32_t head, uint32_t seed, bool isDeep)
      : session_(session), head_(head), isDeep_(isDeep), random_(seed) {}

  void Enable() {
    static constexpr SIZEL kSizes[] = {{96, 40}, {160, 100}};
    static constexpr uint32_t kBits[] = {32, 32, 16, 8};
    // Deep outputs get 32 bits only; the others get 32 in half of the cases, as it is listed
    // twice.
    const SIZEL size = kSizes[Any(2)];
    ASSERT_TRUE(session_.EnableHead(head_, host::Mode(size.cx, size.cy, isDeep_ ? 32 : kBits[Any(4)])));
    ASSERT_TRUE(Display().EnableSurface());
    ASSERT_TRUE(Display().EnableDirectDraw());
    artist_.emplace(Display(), random_());
    isOn_ = true;
  }
  void Disable() {
    // From the user to the used: applications and artist work on the display, so it goes last.
    EndApplications();
    artist_.reset();
    session_.heads[head_].reset();
  }

  void Step() {
    // One roll chooses the step, each bound being the end of a range: 0 to 44 asks, 45 to 74
    // draws, and 93 alone switches.
    const uint32_t what = Any(100);
    if (what < 45) Ask();
    else if (what < 75) Draw();
    else if (what < 90) {
      if (!Any(3)) host::RefuseAllocation(1 + Any(4), 1 + Any(3));
      MovePointer();
      // Ends the refusals even if the pointer needed no memory; otherwise they would hit a later
      // step.
      host::RefuseAllocation(0);
    }
    else if (what < 92) ChangeColours();
    else if (what < 93) EndApplications();
    else if (what < 94) Switch();
    else if (what < 95) Change();
    else if (what < 96) DriveOut(session_.Pdev(head_));
    else if (what < 97) OpenMenu();
    else if (what < 98) AskUtility();
    else if (what < 99) DrvSynchronizeSurface(Display().Surface(), nullptr, DSS_TIMER_EVENT);
    else session_.board.Blank(head_);
  }

  void Look() {
    // Called for each frame of the board, so also in the middle of a step.
    if (!game_ || game_->flips < 3) return;  // the first one may still wait for its blank
    const uint32_t colour = OnlyColour(session_.board.Look(head_));
    // With a palette or deeper pixels the colour shown is no longer the frame's number, so there
    // is no order to check.
    if (isDeep_ || Display().GdiInfo().cBitsPixel == 8) return;
    // Equal is fine, as a frame may be shown for several blanks; a lower number means that an
    // older buffer came back.
    EXPECT_GE(colour, game_->last);
    game_->last = colour;
  }

  void Compare() {
    if (!isOn_ || game_) return;
    // An x of -1 hides the pointer, so that it is not among the compared pixels.
    session_.driver->DrvMovePointer(Display().Surface(), -1, -1, nullptr);
    if (caller_) caller_->Compare();
    // While the application holds the desktop locked, the artist can neither repaint nor compare
    // it.
    if (caller_ && caller_->IsDesktopLocked()) return;
    Repaint();
    const CPdev* pdev = session_.Pdev(head_);
    // With a transform the output is made from the desktop by a further step, so what is shown is
    // compared as well as the desktop itself.
    if (pdev->transform.active && ShowsDesktop(pdev)) {
      session_.board.Run();
      ASSERT_EQ(Difference(session_, artist_->Desktop(), nullptr, head_), "");
    }
    ASSERT_EQ(artist_->Difference(), "");
  }

 private:
  // Gives 0 to below - 1; below must not be zero. Every call advances the generator, so an added
  // one changes all that follows for the same seed.
  uint32_t Any(uint32_t below) { return random_() % below; }
  host::Display& Display() { return *session_.heads[head_]; }

  void Ask() {
    if (!isOn_) return;
    // A game starts only where no application runs, in one of three cases. If its screen is
    // refused, the step goes on with a caller instead.
    if (!caller_ && !game_ && !Any(3)) {
      session_.driver->DrvMovePointer(Display().Surface(), -1, -1, nullptr);
      game_.emplace(Display());
      if (!game_->screen) game_.reset();
    }
    if (game_) {
      if (!Any(3)) host::RefuseAllocation(1 + Any(4), 1 + Any(3));
      for (uint32_t i = Any(6); i; --i) game_->Play();
      host::RefuseAllocation(0);
      // The game's frames went through the desktop's memory, so the artist must repaint before it
      // draws or compares again.
      isPainted_ = false;
      return;
    }
    if (!caller_) caller_.emplace(session_, *session_.heads[head_], random_(), true);
    for (uint32_t i = Any(12); i; --i) caller_->Call();
    isPainted_ = false;
  }
  void EndApplications() {
    caller_.reset();
    // Makes Look pass over frames that arrive during the teardown, when the screen need not show
    // the game any more.
    if (game_) game_->flips = 0;
    // In half of the cases the process ends while its surfaces still exist, and the objects are
    // released only afterwards.
    if (game_ && Any(2)) game_->process.End();
    game_.reset();
  }
  void OpenMenu() {
    if (!isOn_ || game_ || (caller_ && caller_->IsDesktopLocked())) return;
    Repaint();
    SURFOBJ* desktop = Display().Surface();
    // Left is at most 39 and top at most 19, so the menu is at least 21 by 19 and fits the
    // smallest mode, 96 by 40.
    RECTL menu = {LONG(Any(40)), LONG(Any(20)), 60, 38};
    const ULONG saved = DrvSaveScreenBits(desktop, SS_SAVE, 0, &menu);
    // Zero means that the driver did not save the bits, which it may; then there is nothing to
    // restore.
    if (!saved) return;
    host::Brush brush(random_() & 0xFFFFFF);
    EXPECT_TRUE(host::Canvas(*desktop).Fill(menu, brush));
    MovePointer();
    // The desktop still counts as painted, so pixels that were restored wrongly stay there for a
    // later comparison to find.
    EXPECT_TRUE(DrvSaveScreenBits(desktop, SS_RESTORE, saved, &menu));
  }
  // What it would change is only tried.
  void AskUtility() {
    constexpr uint32_t kKinds = 26;
    const uint32_t code = Any(2) ? Any(20) : kAskFeatureAvailable - 1 + Any(6);
    host::ControlPanel(*session_.driver, Display()).Ask(code, {Any(kKinds), Any(2), TRUE});
  }
  void Repaint() {
    // Paints only if something has spoilt the desktop since the last time, and marks it as painted
    // in the same step.
    if (!std::exchange(isPainted_, true)) artist_->Repaint();
    // What the caller remembers of the desktop is out of date once others have drawn there.
    if (caller_) caller_->ForgetDesktop();
  }
  void Draw() {
    if (game_) return;
    if (!isOn_ || (caller_ && caller_->IsDesktopLocked())) {
      // The screen is not available, so the artist draws without it and the desktop has to be
      // repainted later.
      artist_->DrawDisabled(Any(8));
      isPainted_ = false;
    } else {
      Repaint();
      artist_->Draw(Any(8));
    }
    if (caller_) caller_->ForgetDesktop();
  }
  void MovePointer() {
    if (game_) return;
    SURFOBJ* desktop = Display().Surface();
    const SIZEL size = desktop->sizlBitmap;
    // On a desktop 96 wide x runs from -1 to 95, and -1 hides the pointer.
    const POINTL at = {LONG(Any(size.cx + 1)) - 1, LONG(Any(size.cy))};
    if (Any(4)) return session_.driver->DrvMovePointer(desktop, at.x, at.y, nullptr);
    const LONG width = 1 + Any(70), height = 1 + Any(70);
    // The mask is twice as high as the pointer because it holds the AND mask above the XOR mask.
    host::Bitmap mask(width, 2 * height, BMF_1BPP), colours(width, height, BMF_32BPP);
    for (host::Bitmap* each : {&mask, &colours})
      for (ULONG i = 0; i < (*each)->cjBits; ++i) each->Bytes()[i] = random_();
    session_.driver->DrvSetPointerShape(desktop, mask.Object(), Any(2) ? colours.Object() : nullptr, nullptr,
                                        Any(width), Any(height), at.x, at.y, nullptr, Any(2) ? SPS_ALPHA : 0);
  }
  void ChangeColours() {
    GammaRamp256 ramp;
    // A straight ramp, 0 to 0 and 255 to 65535, so that the colours on the output stay comparable.
    for (uint32_t i = 0; i < 256; ++i) ramp.red[i] = ramp.green[i] = ramp.blue[i] = i * 257;
    session_.driver->DrvIcmSetDeviceGammaRamp(Display().Pdev(), 1, &ramp);
    HPALETTE_ colours(PAL_INDEXED, std::vector<host::Rgb>(256, host::MakeRgb(Any(256), 2, 3)), 0, 0, 0);
    // Start and count reach 249 at most, within the 256 entries.
    session_.driver->DrvSetPalette(Display().Pdev(), &colours, 0, Any(200), 1 + Any(50));
  }
  void Switch() {
    // Applications end before the mode is switched, in either direction.
    EndApplications();
    isOn_ = !isOn_;
    isPainted_ = false;
    ASSERT_TRUE(Display().AssertMode(isOn_));
    if (isOn_) Repaint();
  }
  void Change() {
    if (!isOn_) return;
    Disable();
    Enable();
  }

  Session& session_;
  const uint32_t head_;
  const bool isDeep_;  // what the outputs show has ten bits for each colour
  std::mt19937 random_;
  std::optional<Artist> artist_;
  // Never both at once: Ask starts a game only without a caller, and a caller only without a game.
  std::optional<Caller> caller_;
  std::optional<Game> game_;
  // isPainted_ is false whenever the desktop may differ from what the artist has recorded.
  bool isOn_ = false, isPainted_ = true;
};

// Two heads of any board, each with any kind of desktop.
TEST(AnyRequests, MixWithEverythingElse) {
  static constexpr host::ShownSurface kShown[] = {
      {}, {}, {kSurfaceTurned, 1}, {kSurfaceTurned, 2}, {kSurfaceTurned, 3}, {kSurfaceMirrored}, {kSurfaceDoubled},
      {kSurfaceDeeper, 0, 1}, {kSurfaceDeeper, 0, 2}, {kSurfaceDeeperTurned, 1, 3}};
  const uint32_t steps = Given("CALLS", 300), seed = 1 + Given("SEED");
  std::mt19937 random(seed);
  const auto any = [&](uint32_t below) { return random() % below; };
  // Three in four boards are plain; the rest is split evenly between the other two profiles.
  host::BoardProfile profile = any(4)   ? host::PlainProfile(2)
                               : any(2) ? host::LocalRingsProfile(2)
                                        : host::EnginePagesProfile(2);
  profile.board.atOnce = !any(5);
  if (any(2)) profile.board.localBytes = profile.board.secondBytes = 32u << 20;
  profile.miniport.modes = {{96, 40, 60}, {160, 100, 60}};
  profile.miniport.shown = kShown[any(std::size(kShown))];
  profile.miniport.secondShown = kShown[any(std::size(kShown))];
  if (!profile.miniport.hasEnginePages) profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
  profile.miniport.fenceSerial = 0u - 8 * any(3000);
  profile.miniport.retireSerial = 0u - any(300);
  profile.miniport.parameters[kParameterDrawnPointer] = any(2);
  Session session(profile);
  session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  ASSERT_TRUE(session.Load());
  {
    // A pixel mode other than zero makes the head deep, which fixes its desktop at 32 bits and
    // leaves out the check of frame numbers.
    BusyHead heads[] = {{session, 0, seed, profile.miniport.shown.pixelMode != 0},
                        {session, 1, seed + 1, profile.miniport.secondShown->pixelMode != 0}};
    for (BusyHead& head : heads) head.Enable();
    session.board.OnFrame([&](uint32_t pipe) {
      if (pipe < 2) heads[pipe].Look();
    });
    for (uint32_t i = 1; i <= steps && !HasFailure(); ++i) {
      SCOPED_TRACE(testing::Message() << "step " << i);
      BusyHead& head = heads[any(2)];
      head.Step();
      // About one step in 25 is followed by a comparison, some twelve in a run of 300.
      if (!any(25)) head.Compare();
    }
    for (BusyHead& head : heads) head.Disable();
    // The callback refers to the heads, so it is taken away before they are destroyed.
    session.board.OnFrame({});
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

}  // namespace

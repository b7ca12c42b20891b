// Whatever somebody waits for on the outputs, others can draw in each frame.
#include "host/engine/direct_draw.h"
#include "tests/client/program.h"
#include "tests/session/lock_watch.h"
#include "tests/session/wide_desktop.h"

namespace {

constexpr LONG kWidth = 160, kHeight = 200;

// The tests flip something and then change or end something while the flip may still wait. They
// check results only; the locks are left to the LockWatch, which is made at the end of Start and
// lives until TearDown unless a test replaces it.
class LockTimes : public testing::Test {
 protected:
  void Start(const host::ShownSurface& shown = {}, uint32_t outputs = 1, uint32_t heads = 1) {
    host::BoardProfile profile = host::PlainProfile(heads);
    profile.miniport.shown = shown;
    profile.miniport.outputs = outputs;
    profile.miniport.modes = {{kWidth, kHeight, 60}, {160, 120, 60}};  // views need one of 4:3
    profile.board.atOnce = true;
    session = std::make_unique<Session>(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, 32)) &&
                session->heads[0]->EnableSurface());
    // More outputs than heads means one desktop over all of them: 3 outputs on one head make it
    // 480 wide. With 2 and 2 nothing is widened, and the test enables the second head itself.
    ASSERT_TRUE(outputs <= heads || Widen(*session, outputs, host::Mode(kWidth * outputs, kHeight, 32)));
    ASSERT_TRUE(session->heads[0]->EnableDirectDraw());
    // Made last, so that the start itself is not watched.
    watch = std::make_unique<LockWatch>(*session, kHeight);
  }
  // A test may call this between two rounds; the next call then finds no session and returns. The
  // watch was made on the session, so it goes first, and LeftBehind is asked only after Unload.
  void TearDown() override {
    if (!session) return;
    watch.reset();
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }

  // Another program has the screen for a while.
  void SwitchMode() {
    for (const bool isOn : {false, true}) EXPECT_TRUE(session->heads[0]->AssertMode(isOn));
  }

  std::unique_ptr<Session> session;
  std::unique_ptr<LockWatch> watch;
};

const host::SurfaceWish kFilm = {.width = 64,
                                 .height = 48,
                                 .format = host::CodedFormat(FourCC("YUY2")),
                                 .caps = DDSCAPS_OVERLAY,
                                 .backBuffers = 1};

}  // namespace

TEST_F(LockTimes, OfFilmsOnDesktopsThatAreEnlarged) {
  Start();
  host::DirectDraw directDraw(*session->heads[0]);
  const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  const auto film = directDraw.Create(kFilm);
  ASSERT_TRUE(screen && film);
  ASSERT_EQ(film->UpdateOverlay(*screen, {10, 10, 74, 58}, {0, 0, 64, 48}), DD_OK);
  for (const LONG y : {kHeight - 20, kHeight - 21, kHeight - 22}) {  // it leaves the desktop
    ASSERT_EQ(film->Flip(), DD_OK);
    EXPECT_EQ(film->SetOverlayPosition(*screen, 10, y), DD_OK);
  }
  host::ControlPanel panel = session->Panel();
  for (const uint32_t zoom : {2, 4, 1}) {
    ASSERT_EQ(film->Flip(), DD_OK);
    ASSERT_TRUE(panel.Zoom(zoom));
    for (const POINTL at : {POINTL{80, 50}, {0, 0}, {16, 30}}) {
      // Flips stand on both sides of MoveView, so that the view and then the pointer each move
      // while a flip may be waiting.
      ASSERT_EQ(film->Flip(), DD_OK);
      panel.MoveView(at);
      ASSERT_EQ(film->Flip(), DD_OK);
      // The point stays on the desktop: the farthest one is 140, 140 of 160 by 200.
      session->driver->DrvMovePointer(session->heads[0]->Surface(), at.x + 60, at.y + 90, nullptr);
    }
  }
  // The film is still shown here, so the switch has to deal with the overlay too.
  SwitchMode();
}

// Players of fields don't try again.
TEST_F(LockTimes, OfFieldsOfFilms) {
  Start();
  host::DirectDraw directDraw(*session->heads[0]);
  const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  const auto film = directDraw.Create(kFilm);
  ASSERT_TRUE(screen && film);
  ASSERT_EQ(film->UpdateOverlay(*screen, {10, 10, 74, 58}, {0, 0, 64, 48}, DDOVER_SHOW | DDOVER_BOB), DD_OK);
  // The old watch goes first, since make_unique would otherwise build the new one beside it. The
  // new one gets 0 in place of the desktop's height.
  watch.reset();
  watch = std::make_unique<LockWatch>(*session, 0);
  // The last argument turns off trying again, so each flip has to succeed at its first attempt.
  for (const DWORD field : {DDFLIP_EVEN, DDFLIP_ODD, DDFLIP_EVEN}) EXPECT_EQ(film->Flip(field, nullptr, false), DD_OK);
  // Ends the watch before film and screen are destroyed at the end of the test, so their release
  // is not held to the 0.
  watch.reset();
}

TEST_F(LockTimes, OfGamesThatEnd) {
  for (const uint32_t outputs : {1, 3}) {
    for (const host::ShownSurface& shown : {host::ShownSurface(), {kSurfaceDeeper, 0, 1}}) {
      SCOPED_TRACE(testing::Message() << outputs << " outputs, " << shown.kind);
      Start(shown, outputs);
      // The screen and its DirectDraw object end with each round, right after the flips or after a
      // mode switch on top of them.
      for (const bool isSwitched : {false, true}) {
        host::DirectDraw directDraw(*session->heads[0]);
        const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
        ASSERT_TRUE(screen);
        // Each flip asks for four refreshes, so the second can still be waiting when the round
        // ends.
        for (uint32_t flips = 0; flips < 2; ++flips) ASSERT_EQ(screen->Flip(DDFLIP_INTERVAL4), DD_OK);
        if (isSwitched) SwitchMode();
      }
      // Called by hand because the next Start builds a new session.
      TearDown();
    }
  }
}

// Outputs that are set anew show the last flip first, which may have to wait for long.
TEST_F(LockTimes, OfGamesBesideChanges) {
  Start({}, 2, 2);
  ASSERT_TRUE(session->EnableHead(1, host::Mode(kWidth, kHeight, 32)) && session->heads[1]->EnableSurface() &&
              session->heads[1]->EnableDirectDraw());
  host::ControlPanel panel = session->Panel();
  panel.Ask(kSetFeatureParameters, {kFeaturePartnerView, 0, 1, 0, 0, 80, 100});
  for (const uint32_t head : {0, 1}) {
    host::DirectDraw directDraw(*session->heads[head]);
    const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
    ASSERT_TRUE(screen);
    // Puts a long flip before each change. A failed assert leaves only this lambda, so the changes
    // after it are still tried.
    const auto flipAnd = [&](const char* name, const std::function<void()>& change) {
      SCOPED_TRACE(testing::Message() << name << ", game on head " << head);
      ASSERT_EQ(screen->Flip(DDFLIP_INTERVAL4), DD_OK);
      change();
    };
    // First the head with the game, then its neighbour; zoom 2 is followed by 1, so each head ends
    // as it began.
    for (const uint32_t other : {head, 1 - head})
      for (const uint32_t zoom : {2, 1}) flipAnd("zoom", [&] { EXPECT_TRUE(session->Panel(other).Zoom(zoom)); });
    for (const bool isOn : {true, false})
      flipAnd("view", [&] { EXPECT_TRUE(panel.SwitchFeature(kFeaturePartnerView, isOn).isDone); });
    // Only the head without the game loses its mode, and it gets it back at once.
    for (const bool isOn : {false, true})
      flipAnd("mode", [&] { EXPECT_TRUE(session->heads[1 - head]->AssertMode(isOn)); });
  }
}

// Their last frame may have to be shown for long.
TEST_F(LockTimes, OfOpenGlProgramsThatEnd) {
  enum Way { kProcessEnds, kClientEnds, kSurfacesEnd, kModeEnds };
  Start();
  for (const Way way : {kProcessEnds, kClientEnds, kSurfacesEnd, kModeEnds}) {
    SCOPED_TRACE(way);
    constexpr uint32_t kFrames[] = {20, 21};
    client::Program program(*session, {0, 0, 120, 100});
    program.Open(kWidth, kHeight);
    for (const uint32_t frame : kFrames) {
      const ClientResourceDescription whole = {
          .kind = kResourcePlain, .format = client::kA8R8G8B8, .width = kWidth, .height = kHeight};
      ASSERT_EQ(program.Make(frame, whole), 0u);
      ClientFlipResource flip;
      flip.resource = frame;
      // With an interval of 8 the second frame can be refused while the first is still due. The
      // loop then makes blanks on pipe 0 by hand until the answer is another one, which must be 0.
      flip.interval = 8;
      uint32_t status;
      while ((status = program.Ask(flip)) == kClientFlipRefused) session->board.Blank(0);
      ASSERT_EQ(status, 0u);
    }
    // The ways part here, with the last frame possibly still waiting. The program object itself
    // goes at the end of the round in each of them.
    if (way == kProcessEnds) program.process.End();
    if (way == kClientEnds) program.Ask(ClientDestroy());
    if (way == kModeEnds) SwitchMode();
    // Only this way destroys the frames one by one, and each must go without an error although one
    // may be on the screen or still due.
    if (way != kSurfacesEnd) continue;
    for (const uint32_t frame : kFrames) {
      ClientDestroyResource destroy;
      destroy.resource = frame;
      EXPECT_EQ(program.Ask(destroy), 0u);
    }
  }
}

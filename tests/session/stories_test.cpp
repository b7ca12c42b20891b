// What people do in a day: monitors and users come and go, desktops are mirrored, extended and watched from afar.
// Programs stay open through all of it, and after each scene every output shows the right pixels.
#include "driver/display/configs/config_manager.h"
#include "tests/random.h"
#include "tests/session/mixed_programs.h"

namespace {

using namespace mixed;

constexpr LONG kWidth = 160, kHeight = 120;
constexpr RECTL kAll = {0, 0, kWidth, kHeight};

// Parameter 1 gives a plain board with 0x0401 and atOnce set, 2 gives one with engine pages, and
// any other value a plain board with the defaults.
host::BoardProfile ProfileOf(uint32_t board) {
  host::BoardProfile profile = board == 1   ? host::PlainProfile(2, 0x0401)
                               : board == 2 ? host::EnginePagesProfile(2)
                                            : host::PlainProfile(2);
  profile.board.atOnce = board == 1;
  // The second mode is the first one turned on its side. AGameIsLeftAndEnteredAgain sets it, while
  // the other scenes start from kMode.
  profile.miniport.modes = {{kWidth, kHeight, 60}, {kHeight, kWidth, 60}};
  return profile;
}

class Stories : public testing::TestWithParam<uint32_t> {
 protected:
  void SetUp() override {
    mixed::random.seed(GetParam() + Given("SEED"));
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session.Load());
    for (Desk& desk : desks) {
      desk.Open(kMode);
      StartPrograms(desk);
    }
    WorkAndLook("the morning");
  }
  // The desks close first because they live on the session. LeftBehind is asked only after Unload,
  // when nothing should remain.
  void TearDown() override {
    for (Desk& desk : desks) desk.Close();
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }

  // The keys matter: AFilmMovesAcross erases key 0 to be rid of the Overlay program.
  static void StartPrograms(Desk& desk) {
    desk.programs[0] = std::make_unique<Overlay>(desk);
    desk.programs[1] = std::make_unique<Knot>(desk);
    desk.programs[2] = std::make_unique<mixed::Game>(desk);
    desk.programs[3] = std::make_unique<Sprites>(desk);
  }
  // Each round mixes one drawing by the artist with one step of every program, so their work
  // interleaves instead of running in blocks.
  static void Work(Desk& desk) {
    for (int round = 0; round < 5; ++round) {
      desk.artist->Draw(1);
      for (auto& [kind, program] : desk.programs) program->Step();
    }
    AskAnything(desk);
  }
  // All programs go on with their work, and every output has to show it.
  void WorkAndLook(const char* scene) {
    SCOPED_TRACE(scene);
    // Three separate passes, and their order counts: every view is learned before any work starts,
    // and all work ends before the first comparison. Drawing on one desk that spoils the other's
    // output is thus caught, whichever desk did it. Desks without a display, such as one that has
    // left, are skipped.
    for (Desk& desk : desks)
      if (desk.display) desk.LearnView();
    for (Desk& desk : desks)
      if (desk.display) Work(desk);
    for (Desk& desk : desks) {
      if (desk.display) {
        EXPECT_EQ(desk.Difference(), "") << "head " << desk.head;
      }
    }
  }

  const DEVMODEW kMode = host::Mode(kWidth, kHeight, 32);
  Session session{ProfileOf(GetParam())};
  // Declared after session, which both desks refer to, so they are built after it and destroyed
  // before it.
  Desk desks[2] = {{session, 0}, {session, 1}};
};
INSTANTIATE_TEST_SUITE_P(Boards, Stories, testing::Range(0u, 3u));

}  // namespace

// A laptop's lid closes, and its other monitor goes on. Later that one is unplugged.
TEST_P(Stories, MonitorsGoAndComeBack) {
  for (Desk& gone : desks) {
    // This relies on desks[i] having head i: for head 0 it picks desks[1], and for head 1
    // desks[0].
    Desk& other = desks[1 - gone.head];
    gone.Leave();
    WorkAndLook("a monitor is gone");
    other.Open(kMode);
    WorkAndLook("the other one has the desktop");
    other.Rest();
    // By now one desk has left and the other rests, so no desk is active while the board's
    // contents are overwritten. The picture seen after ComeBack has to be restored.
    session.board.Overwrite();
    other.ComeBack();
    WorkAndLook("it has slept");
    gone.Open(kMode);
    WorkAndLook("both are there");
  }
  // Unlike in the loop above, both leave before either opens again, so there is a moment with no
  // desktop at all.
  for (Desk& desk : desks) desk.Leave();
  for (Desk& desk : desks) desk.Open(kMode);
  WorkAndLook("both were gone");
}

TEST_P(Stories, UsersTakeTurns) {
  // These use the same two heads as the fixture's desks, so one set has to rest before the other
  // opens or comes back.
  Desk others[2] = {{session, 0}, {session, 1}};
  for (Desk& desk : desks) desk.Rest();
  for (Desk& desk : others) {
    desk.Open(kMode);
    StartPrograms(desk);
  }
  // Each round starts and ends with the others active and the fixture's desks resting. The lines
  // after the loop depend on that.
  for (int round = 0; round < 2; ++round) {
    for (Desk& desk : others) {
      // WorkAndLook walks only the fixture's desks, so the other user's are worked and compared
      // here by hand.
      Work(desk);
      EXPECT_EQ(desk.Difference(), "") << "another user, head " << desk.head;
    }
    for (Desk& desk : others) desk.Rest();
    for (Desk& desk : desks) desk.ComeBack();
    WorkAndLook("the first user is back");
    for (Desk& desk : desks) desk.Rest();
    for (Desk& desk : others) desk.ComeBack();
  }
  for (Desk& desk : others) desk.Close();
  for (Desk& desk : desks) desk.ComeBack();
  WorkAndLook("the other one has logged off");
}

// With a mode of its own. Others draw on the desktop meanwhile.
TEST_P(Stories, AGameIsLeftAndEnteredAgain) {
  for (uint32_t round = 0; round < 5; ++round) {
    Desk& desk = desks[round % 2];
    // The five rounds use desks 0, 1, 0, 1, 0 with depths 16, 32, 32, 16, 32, so each desk meets
    // both depths.
    desk.Open(host::Mode(kHeight, kWidth, round % 3 ? 32 : 16));
    {
      FullScreen game(desk);
      for (int step = 0; step < 8; ++step) {
        game.Step();
        // The flag is down only while the artist draws, and is raised again before the game's next
        // step.
        desk.artist->isScreenTaken = false;
        desk.artist->DrawDisabled(1);
        desk.artist->isScreenTaken = true;
      }
    }
    desk.Open(kMode);
    WorkAndLook("the game is left");
  }
}

TEST_P(Stories, APresentation) {
  const auto mirror = [&](bool isOn) {  // the first desktop, on the second output
    CPdev* pdev = desks[1].Pdev();
    PartnerViewParameters view = {};
    view.view = view.bounds = kAll;
    // Held to the end of the lambda, so the view's parameters and the switch to it are made under
    // one lock.
    const CDevLockGuard lock(pdev);
    if (isOn) DisplayApplyConfig(pdev->displayConfigs, pdev->displayHead, kConfigPartnerView, &view);
    ASSERT_TRUE(DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, isOn, kConfigPartnerView));
    for (Desk& desk : desks) desk.viewOn = isOn ? std::optional<uint32_t>(1) : std::nullopt;
  };
  // Compares the two outputs with each other, not with a desk's expected picture. Both pipes go
  // through two blanks first, so that pending changes can reach them.
  const auto expectMirrored = [&] {
    for (Desk& desk : desks) desk.Display().Tick();
    session.board.Run();
    for (const uint32_t pipe : {0, 1, 0, 1}) session.board.Blank(pipe);
    EXPECT_TRUE(session.board.Look(1).pixels == session.board.Look(0).pixels);
  };
  const auto extend = [&](bool isOn) {
    const auto change = host::ControlPanel(*session.driver, desks[0].Display()).SwitchFeature(kFeatureWide, isOn);
    ASSERT_TRUE(change.isDone);
    // The size comes from the reply, both when widening and when going back, and only the first
    // desk is reopened.
    desks[0].Open(host::Mode(change.width, change.height, 32));
  };

  mirror(true);
  WorkAndLook("mirrored");
  expectMirrored();
  desks[0].Open(kMode);
  WorkAndLook("mirrored, in a new mode");
  expectMirrored();
  mirror(false);
  WorkAndLook("no longer mirrored");
  extend(true);
  WorkAndLook("over both outputs");
  for (Desk& desk : desks) desk.Rest();
  session.board.Overwrite();
  for (Desk& desk : desks) desk.ComeBack();
  WorkAndLook("still so after a pause");
  extend(false);
  WorkAndLook("each its own again");
  host::ControlPanel panel(*session.driver, desks[0].Display());
  ASSERT_TRUE(panel.Zoom(2));
  panel.MoveView({32, 20});
  WorkAndLook("enlarged");
  // The zoom is undone so that TearDown closes the desks in their ordinary state.
  ASSERT_TRUE(panel.Zoom(1));
}

// From one monitor to the next, on overlays of both.
TEST_P(Stories, AFilmMovesAcross) {
  constexpr LONG kFilm = 64;
  Image film(kFilm, kFilm);
  for (uint32_t& pixel : film.pixels) pixel = AnyColour();
  host::Process process;
  std::optional<host::DirectDraw> players[2];
  Surface screens[2], films[2];
  for (Desk& desk : desks) {
    desk.programs.erase(0);
    host::DirectDraw& player = players[desk.head].emplace(desk.Display(), process);
    screens[desk.head] = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
    films[desk.head] = player.Create({.width = kFilm,
                                      .height = kFilm,
                                      .format = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF),
                                      .caps = DDSCAPS_OVERLAY});
    ASSERT_TRUE(films[desk.head] && films[desk.head]->Write(film.pixels));
  }
  // With 64 columns, the film lies wholly on the first output at 20, shows 60 columns there and 4
  // on the second at 100, just one on the first at 159, and none there from 160 on. At 97 it is
  // back, with a single column on the second.
  for (const LONG x : {20, 100, 130, 159, 160, 200, 97}) {
    SCOPED_TRACE(x);
    for (Desk& desk : desks) {
      // The second desk begins at x = 160, so for x = 100 its film area runs from -60 to 4.
      desk.filmArea = {x - LONG(desk.head) * kWidth, 30, x - LONG(desk.head) * kWidth + kFilm, 30 + kFilm};
      const RECTL seen = host::Intersect(desk.filmArea, kAll);
      desk.film = host::IsEmpty(seen) ? nullptr : &film;
      // The visible part in the film's own coordinates: for -60 to 4, seen is 0 to 4 and the
      // source is columns 60 to 64. Rows 30 to 94 always fit the height of 120, so only the sides
      // are cut.
      const RECTL from = {seen.left - desk.filmArea.left, 0, seen.right - desk.filmArea.left, kFilm};
      host::DrawSurface& overlay = *films[desk.head];
      ASSERT_EQ(
          desk.film ? overlay.UpdateOverlay(*screens[desk.head], seen, from) : overlay.HideOverlay(*screens[desk.head]),
          DD_OK);
    }
    WorkAndLook("the film moves");
  }
  // The desks outlive the local film, so their pointers to it are cleared before it goes.
  for (Desk& desk : desks) desk.film = nullptr;
}

namespace {

// Somebody far away sees the desktop. What has changed there is told, and nothing else is sent.
class RemotePicture {
 public:
  // The picture starts as a full copy of the desktop. After that it changes only through the
  // damage that is reported.
  explicit RemotePicture(Desk& desk)
      : desk_(desk), window_(*desk.Display().Surface(), kAll), picture_(host::Read(*desk.Display().Surface())) {
    const host::InProcess here(process_);
    constexpr uint32_t kDamage = 3;
    // Handles travel as 32-bit words, so this needs a build with 32-bit pointers.
    uint32_t request[] = {kDamage, 1, reinterpret_cast<uint32_t>(window_.Handle()), 0,
                          reinterpret_cast<uint32_t>(process_.CreateEvent())},
             reply[2] = {};
    host::Escape(*desk.session.driver, *desk.Display().Surface(), kEscapeFollowWindow, sizeof request, request,
                 sizeof reply, reply);
    EXPECT_TRUE(reply[0]);
    notifier_ = reply[1];
  }
  // Copies just the reported rectangles from the desktop, then compares the whole. A change that
  // was not reported keeps its old pixels in the picture and shows up as a difference.
  std::string Difference() {
    const auto desktop = host::Read(*desk_.Display().Surface());
    host::ControlPanel panel(*desk_.session.driver, desk_.Display());
    // One reply carries at most one rectangle: word 0 tells whether there is one, words 1 to 4
    // hold its edges, and word 5 asks for another turn.
    for (bool isMore = true; isMore;) {
      const host::ControlPanel::Reply changed = panel.Ask(kAskDamage, {notifier_});
      const RECTL part = {LONG(changed[1]), LONG(changed[2]), LONG(changed[3]), LONG(changed[4])};
      if (changed[0]) host::Canvas(*picture_).Copy(part, *desktop, {part.left, part.top});
      isMore = changed[5];
    }
    return host::Difference(*desktop, *picture_);
  }

 private:
  Desk& desk_;
  host::Process process_;
  host::Window window_;
  std::unique_ptr<host::Bitmap> picture_;
  uint32_t notifier_ = 0;
};

}  // namespace

TEST_P(Stories, SomebodyWatchesFromAfar) {
  // Made before the first round and kept through all four, so each round's changes have to arrive
  // on top of the earlier ones.
  RemotePicture pictures[2] = {RemotePicture(desks[0]), RemotePicture(desks[1])};
  for (int round = 0; round < 4; ++round) {
    WorkAndLook("watched");
    for (Desk& desk : desks) EXPECT_EQ(pictures[desk.head].Difference(), "") << "head " << desk.head;
  }
}

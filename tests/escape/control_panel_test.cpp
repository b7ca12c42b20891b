// What a control panel sees and changes, compared with what the outputs show.
#include <algorithm>
#include <thread>

#include "driver/surface/surface.h"
#include "host/engine/direct3d.h"
#include "tests/escape/panels.h"
#include "tests/session/films.h"

namespace {

using host::ControlPanel;

// Checks a control panel's answers and changes against the pixels that the session's board puts
// out. The cases share one path: Start builds a session from a profile, Panel asks or switches
// something, Show sets the mode that the answer names, and Difference must then return an empty
// text for a head and a number of outputs. Switching a feature and setting its mode are separate
// steps, so several cases look at the outputs between the two. A case that goes through several
// profiles ends each session with TearDown before the next one starts.
class Panels : public PanelTest {};

}  // namespace

// ---- Outputs --------------------------------------------------------------------------------------------------------

TEST_F(Panels, CutTheDesktopWhereOutputsShowIt) {
  Start(Profile(2));
  for (uint32_t head : {0, 1}) EXPECT_EQ(Difference(head, 1), "") << head;

  // Each entry is a feature with its columns and rows. kFeatureGrid3x1 joins three outputs in one
  // row, so its desktop has to be 3 * kWidth wide and kHeight high.
  for (auto [feature, columns, rows] :
       {std::array<uint32_t, 3>{kFeatureWide, 2, 1}, {kFeatureGrid3x1, 3, 1}, {kFeatureGrid2x2, 2, 2}}) {
    SCOPED_TRACE(feature);
    TearDown();
    Start(Profile(1, 4));
    // One output shows the desktop before the switch, so a match on several outputs further down
    // is the work of the feature.
    EXPECT_EQ(Difference(0, 1), "");
    // The answer carries the size of the coming desktop. It has to be handed on to Show, after
    // which the outputs are compared.
    const ControlPanel::Change change = Panel().SwitchFeature(feature, true);
    ASSERT_TRUE(change.isDone);
    EXPECT_EQ(change.width, columns * kWidth);
    EXPECT_EQ(change.height, rows * kHeight);
    ASSERT_TRUE(Show(0, change.width, change.height));
    EXPECT_EQ(Difference(0, columns * rows), "");
    // Counting starts afresh, so the limit below covers the listing of screens alone and not the
    // mode set before it.
    session->miniport.ForgetRequests();
    // All four outputs are listed as screens, also those that the arrangement leaves unused: two
    // of them with kFeatureWide, one with kFeatureGrid3x1.
    EXPECT_EQ(Panel().Screens().size(), 4u);
    EXPECT_LE(session->miniport.Requests(), 30u);
    session->miniport.ForgetRequests();
    Panel().FetchNews();  // which utilities poll
    // Since utilities ask this over and over, the answer must not cost a single request to the
    // miniport.
    EXPECT_EQ(session->miniport.Requests(), 0u);
  }
}

TEST_F(Panels, CutTurnedAndEnlargedDesktops) {
  for (uint32_t quarterTurns = 0; quarterTurns < 4; ++quarterTurns) {
    SCOPED_TRACE(quarterTurns);
    host::BoardProfile profile = Profile(1);
    // The profile turns the surface, and Difference gets the same number of quarter turns, so that
    // both sides speak of the same picture. With 0 the profile keeps its own surface.
    if (quarterTurns) profile.miniport.shown = {kSurfaceTurned, quarterTurns};
    Start(profile);
    EXPECT_EQ(Difference(0, 1, quarterTurns), "");
    // A zoom of 1 comes last, so that the way back from an enlarged desktop is covered too.
    for (uint32_t zoom : {2, 4, 1}) {
      ASSERT_TRUE(Panel().Zoom(zoom));
      // A view that began at {kWidth, kHeight} would lie wholly outside the desktop, which makes
      // it the edge case of the three. {0, 0} follows it to show that the view finds its way back.
      for (const POINTL at : {POINTL{16, 30}, {kWidth, kHeight}, {0, 0}}) {
        Panel().MoveView(at);
        // A blank passes between the move and the comparison, so a change that is held back until
        // then has reached the output when Difference looks.
        session->board.Blank(0);
        EXPECT_EQ(Difference(0, 1, quarterTurns), "") << zoom << ": " << at.x << ", " << at.y;
      }
    }
    TearDown();
  }
}

// What the monitor says, what the driver lists, and what can be set.
TEST_F(Panels, KnowTheModesOfMonitors) {
  for (uint32_t heads : {1, 2}) {
    SCOPED_TRACE(heads);
    host::BoardProfile profile = host::PlainProfile(heads);
    session.emplace(profile);
    // Only the last head is enabled. With two heads the panel therefore asks through head 1 while
    // head 0 has no desktop.
    ASSERT_TRUE(session->Load() && session->EnableHead(heads - 1) && session->heads[heads - 1]->EnableSurface());
    ControlPanel panel = Panel(heads - 1);
    std::vector<host::PanelMode> offered, listed = panel.Timings();
    for (const host::DisplayMode& mode : profile.miniport.modes)
      offered.push_back({mode.width, mode.height, mode.refresh});
    const std::vector<ControlPanel::Output> outputs = panel.Outputs();
    // One output is expected for each head of the profile, including a head that isn't enabled.
    ASSERT_EQ(outputs.size(), heads);
    for (const ControlPanel::Output& output : outputs) {
      EXPECT_EQ(output.type, OutputDescription::kWithMonitorData);
      host::MonitorDescription monitor(output.monitor);
      ASSERT_FALSE(monitor.modes.empty());
      // The preferred mode is the first in the monitor's description, so it has to be compared
      // before the sort below destroys the order.
      EXPECT_EQ(monitor.modes.front(), panel.PreferredTiming());
      std::sort(monitor.modes.begin(), monitor.modes.end());
      // Besides the comparison, binary_search after the loop needs this order. The check on the
      // number of outputs makes sure that the loop runs at least once.
      std::sort(offered.begin(), offered.end());
      EXPECT_EQ(monitor.modes, offered);
    }
    std::sort(listed.begin(), listed.end());
    // std::unique drops equal neighbours only, hence the sort before it. The check that follows
    // goes one way: each listed timing must be offered by the monitor, but an offered one may be
    // absent from the list.
    listed.erase(std::unique(listed.begin(), listed.end()), listed.end());
    for (const host::PanelMode& mode : listed)
      EXPECT_TRUE(std::binary_search(offered.begin(), offered.end(), mode)) << mode.width;
    EXPECT_TRUE(panel.SetPreferredTiming({800, 600, 60}));
    EXPECT_EQ(panel.PreferredTiming(), (host::PanelMode{800, 600, 60}));
    TearDown();
  }
}

// Whatever has the screen for a while.
TEST_F(Panels, KeepTheRateOfTheMode) {
  Start(Profile(1, 2));
  // A function and not a value, because the shared memory has to be read anew after each change.
  const auto rate = [&] { return session->miniport.Shared().outputTimings[0].timing; };
  // The two rates follow each other on the same head, so a rate left over from the first pass
  // would fail the second.
  for (const uint32_t frequency : {75, 60}) {
    SCOPED_TRACE(frequency);
    session->DisableHead(0);
    ASSERT_TRUE(session->EnableHead(0, host::Mode(kWidth, kHeight, 32, frequency)));
    ASSERT_TRUE(session->heads[0]->EnableSurface());
    EXPECT_EQ(rate(), frequency);
    // The bars take the screen and give it back. A return that restored the size but not the rate
    // would show in the next check.
    for (const bool isOn : {true, false}) ASSERT_TRUE(Panel().SwitchFeature(kFeatureColourBars, isOn).isDone);
    EXPECT_EQ(rate(), frequency);
    // The other way to lose the screen: AssertMode(false) hands it over, as for a full-screen
    // program, and AssertMode(true) takes it back.
    ASSERT_TRUE(session->heads[0]->AssertMode(false) && session->heads[0]->AssertMode(true));
    EXPECT_EQ(rate(), frequency);
  }
}

// ---- Colours --------------------------------------------------------------------------------------------------------

// Through whichever desktop they are loaded, ramps change one output.
TEST_F(Panels, LoadRampsForOneOutput) {
  Start(Profile(2));
  // Red, green and blue, in the order of the ramps' entries. The three values differ, so an
  // exchange of channels changes the result.
  constexpr uint32_t kChannels[3] = {0x40, 0xA0, 0xF0};
  for (uint32_t head : {0, 1}) {
    host::Brush brush(kChannels[2] << 16 | kChannels[1] << 8 | kChannels[0]);  // blue first
    host::Canvas(*session->heads[head]->Surface()).Fill({0, 0, kWidth, kHeight}, brush);
  }
  const auto expectShown = [&]<uint32_t kSteps>(uint32_t output, const ControlPanel::Ramps<kSteps>& ramps) {
    const uint32_t pixel = session->board.Look(output).At(5, 5);
    for (uint32_t i = 0; i < 3; ++i) {
      // A ramp of 1024 steps needs a ten-bit index, made by repeating the two highest of the eight
      // bits at the bottom: 0xA0 becomes 0x280 | 2 = 642, and 0xFF would become 1023, the last
      // step.
      const uint32_t step = kSteps == 256 ? kChannels[i] : kChannels[i] << 2 | kChannels[i] >> 6;
      // The board's pixel has ten bits per channel, with channel 0 in bits 20 to 29. Ramp entries
      // have sixteen, so six are dropped. A difference of two allows for rounding.
      EXPECT_NEAR(pixel >> (20 - 10 * i) & 0x3FF, ramps.entries[i][step] >> 6, 2)
          << "output " << output << ", channel " << i;
    }
  };
  const std::vector<ControlPanel::Screen> screens = Panel().Screens();
  ASSERT_EQ(screens.size(), 2u);
  ControlPanel::FineRamps fine[2], readFine;
  ControlPanel::CoarseRamps coarse, readCoarse;
  for (uint32_t head : {0, 1}) {
    ControlPanel panel = Panel(head);
    for (uint32_t output : {0, 1}) {
      SCOPED_TRACE(testing::Message() << "output " << output << " through head " << head);
      // Taken before the load, so that the output which must not change can be compared pixel by
      // pixel afterwards.
      const std::vector<uint32_t> other = session->board.Look(1 - output).pixels;
      // The slope depends on channel and output, and the head shifts the ramp by one step, so each
      // of the four loads is different. Channel 2 of output 1, loaded through head 1, ends at
      // (60000 - 30000) * 1024 / 1024 = 30000.
      for (uint32_t i = 0; i < 3; ++i)
        for (uint32_t k = 0; k < 1024; ++k)
          fine[output].entries[i][k] = (60000 - 10000 * (i + output)) * (k + head) / 1024;
      ASSERT_TRUE(panel.LoadRamps(screens[output].key, fine[output]));
      expectShown(output, fine[output]);
      EXPECT_EQ(session->board.Look(1 - output).pixels, other);
    }
  }
  for (uint32_t head : {0, 1}) {
    // Either head gives up the screen and takes it back, and both outputs must still have the
    // ramps that were loaded last, those of the pass through head 1.
    EXPECT_TRUE(session->heads[head]->AssertMode(false) && session->heads[head]->AssertMode(true));
    for (uint32_t output : {0, 1}) {
      SCOPED_TRACE(testing::Message() << "output " << output << ", head " << head);
      expectShown(output, fine[output]);
      // The key names the output, so a panel on either head has to read the same ramps.
      ASSERT_TRUE(Panel(head).ReadRamps(screens[output].key, readFine));
      EXPECT_EQ(readFine, fine[output]);
    }
  }

  // These ramps fall where the fine ones rise, and stay above zero: channel 2 ends at 65535 - 100
  // * 255 * 3 / 2 = 27285.
  for (uint32_t i = 0; i < 3; ++i)
    for (uint32_t k = 0; k < 256; ++k) coarse.entries[i][k] = 65535 - 100 * k * (i + 1) / 2;
  // Loaded through head 0 and read through head 1. Output 0 must keep its fine ramps while output
  // 1 changes to the coarse kind.
  ASSERT_TRUE(Panel(0).LoadRamps(screens[1].key, coarse));
  expectShown(1, coarse);
  expectShown(0, fine[0]);
  ASSERT_TRUE(Panel(1).ReadRamps(screens[1].key, readCoarse));
  EXPECT_EQ(readCoarse, coarse);

  // A game takes the first head for itself.
  ControlPanel::CoarseRamps games;
  // The factors 257, 256 and 255 keep the channels apart. Channel 0 reaches 255 * 257 = 65535, the
  // largest value that an entry holds.
  for (uint32_t i = 0; i < 3; ++i)
    for (uint32_t k = 0; k < 256; ++k) games.entries[i][k] = k * (257 - i);
  // This is the way of the system and not of the panel. Format 1 means three times 256 words, so
  // CoarseRamps must have exactly that layout. The panel then has to report these ramps for output
  // 0 and its own for output 1.
  ASSERT_TRUE(session->driver->DrvIcmSetDeviceGammaRamp(session->heads[0]->Pdev(), 1, &games));
  expectShown(0, games);
  for (uint32_t head : {0, 1}) {
    ASSERT_TRUE(Panel(head).ReadRamps(screens[0].key, readCoarse));
    EXPECT_EQ(readCoarse, games);
    ASSERT_TRUE(Panel(head).ReadRamps(screens[0].key, readFine));
    // A coarse ramp that is read as a fine one has no exact value for steps in between. 128 is
    // about half the distance between two coarse steps.
    for (uint32_t i = 0; i < 3; ++i)
      EXPECT_NEAR(readFine.entries[i][kChannels[i] << 2 | kChannels[i] >> 6], games.entries[i][kChannels[i]], 128);
    ASSERT_TRUE(Panel(head).ReadRamps(screens[1].key, readCoarse));
    EXPECT_EQ(readCoarse, coarse);
  }
}

// Nobody shows another frame: the one that is on the screen changes.
TEST_F(Panels, TakeTheColourFromAPlayingFilm) {
  Start(Profile(1));
  ASSERT_TRUE(session->heads[0]->EnableDirectDraw());
  {
    // The enclosing block ends the surfaces, DirectDraw and the process, in this order, while the
    // session still exists.
    host::Process process;
    host::DirectDraw directDraw(*session->heads[0], process);
    const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
    const auto film = directDraw.Create({.width = 64, .height = 48, .format = host::CodedFormat(FourCC("YUY2")),
                                         .caps = DDSCAPS_OVERLAY, .backBuffers = 1});
    ASSERT_TRUE(screen && film);
    // The two colour parts lie 38 and 72 away from the neutral 128, so the film is clearly
    // coloured until its saturation is taken away.
    WriteFilm(*film, [](LONG, LONG) { return Yuv{120, 90, 200}; });
    ASSERT_EQ(film->UpdateOverlay(*screen, {0, 0, 64, 48}, {0, 0, 64, 48}), DD_OK);
    // The spread between the strongest and the weakest channel, which is 0 for a pure grey. The
    // blank comes first so that a new setting has reached the picture.
    const auto distance = [&] {  // from grey
      session->board.Blank(0);
      const uint32_t colour = host::NarrowColour(session->board.Look(0).At(20, 20));
      // With an initializer list std::minmax returns values and not references, so both stay valid
      // after the list is gone.
      const auto [least, most] = std::minmax({colour >> 16 & 0xFF, colour >> 8 & 0xFF, colour & 0xFF});
      return most - least;
    };
    constexpr uint32_t kFilms = 3, kKinds = 4, kNeutral = 10000;
    EXPECT_GT(distance(), 60u);
    // Each kind goes down to no saturation and back. Only kFilms may turn the film grey. Putting
    // each kind back to neutral keeps it from influencing the next round.
    for (uint32_t kind = 1; kind <= kKinds; ++kind) {
      EXPECT_TRUE(Panel().SetColour(kind, ControlPanel::kSaturation, 0));
      if (kind == kFilms) EXPECT_LE(distance(), 6u);
      else EXPECT_GT(distance(), 60u) << kind;
      EXPECT_TRUE(Panel().SetColour(kind, ControlPanel::kSaturation, kNeutral));
      EXPECT_GT(distance(), 60u) << kind;
    }
  }
}

// ---- Changes --------------------------------------------------------------------------------------------------------

TEST_F(Panels, SleepUntilAnotherOneSetsATiming) {
  Start(Profile(2));
  host::Process sleeper;
  // Handles belong to a process, so the panel has to follow the event from inside the one that
  // created it.
  host::InProcess inside(sleeper);
  const HANDLE event = sleeper.CreateEvent();
  ControlPanel panel = Panel(0);
  ASSERT_TRUE(panel.Follow(event, 1));
  EXPECT_FALSE(sleeper.WaitEvent(event, 0));
  // The change comes from another process in its own thread, so it can arrive while this thread
  // already waits. If an assertion returns early, the jthread joins before the objects declared
  // above it end.
  std::jthread other([&] {
    host::Process process;
    const host::InProcess context(process);
    EXPECT_TRUE(Panel(0).SetPreferredTiming({128, 96, 60}));
  });
  ASSERT_TRUE(sleeper.WaitEvent(event, 20000));
  other.join();
  // The two are initialised in order: news takes what has happened, and later must find nothing
  // left.
  const ControlPanel::News news = panel.FetchNews(), later = panel.FetchNews();
  EXPECT_EQ((std::array{news.width, news.height}), (std::array{128u, 96u}));
  EXPECT_NE(news.flags, 0u);
  EXPECT_EQ((std::array{later.flags, later.width, later.height}), (std::array{0u, 0u, 0u}));
  // One change sets the event once, and the wait above has used that up.
  EXPECT_FALSE(sleeper.WaitEvent(event, 0));
  EXPECT_TRUE(panel.Unfollow(event, 1));
  EXPECT_TRUE(panel.SetPreferredTiming({160, 96, 60}));
  EXPECT_FALSE(sleeper.WaitEvent(event, 0));
}

// ---- Profiles -------------------------------------------------------------------------------------------------------

// Two processes run the same program. One of them is bound to a profile: its edges are smooth, and its frames don't
// wait for the blank.
TEST_F(Panels, GiveOneOfTwoProgramsItsOwnSettings) {
  host::BoardProfile profile = Profile(1);
  profile.board.smoothsEdges = true;
  Start(profile);
  ASSERT_TRUE(session->heads[0]->EnableDirectDraw());
  constexpr uint32_t kSmooth = 2, kAtOnce = 3;
  host::Process processes[2];
  ASSERT_TRUE(Panel().StoreProfile("Game.exe", {0, kSmooth, 0, kAtOnce, 0, 0, 0, 0, 0, 0, 0}));
  // Stored as "Game.exe" and bound as "GAME.EXE": the name has to be found whatever its case.
  ASSERT_TRUE(Panel().BindProcess(processes[1].Id(), "GAME.EXE"));
  // Process 0 comes again after the bound one. Its last round must look like its first, which
  // shows that the profile's settings don't stay on the board.
  for (uint32_t i : {0, 1, 0}) {
    SCOPED_TRACE(i ? "with a profile" : "without one");
    host::DirectDraw directDraw(*session->heads[0], processes[i]);
    const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE, .backBuffers = 2});
    const auto depth = directDraw.Create(
        {.format = host::DepthFormat(32, 0xFFFFFF, 8, 0xFF000000), .caps = DDSCAPS_ZBUFFER | DDSCAPS_LOCALVIDMEM});
    ASSERT_TRUE(screen && depth);
    const auto* surface = reinterpret_cast<const CSurface*>(depth->Local()->lpGbl->dwReserved1);
    session->board.SetDepthHeight(surface->layouts[kUsageDepth].placement, kHeight);
    host::D3dContext context(directDraw, screen->Back(), depth.get());
    ASSERT_TRUE(context.IsOpen());
    struct Corner { float x, y, z, w; DWORD colour; };
    // White corners off the pixel grid, with three slanted edges. On the black background, pixels
    // between black and white can come from smoothing alone.
    constexpr Corner kCorners[] = {
        {10.3f, 8.2f, 0.5f, 1, 0xFFFFFFFF}, {70.7f, 20.4f, 0.5f, 1, 0xFFFFFFFF}, {24.1f, 80.6f, 0.5f, 1, 0xFFFFFFFF}};
    host::D3dCommands commands;
    // Culling is off, so the winding of the triangle doesn't matter. The 7 clears colour, depth
    // and stencil together.
    commands.Scene(true).Viewport(0, 0, kWidth, kHeight).Render(D3DRS_CULLMODE, D3DCULL_NONE).Clear(7, 0xFF000000);
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{0x44});
    commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{0});
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)});
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    ASSERT_EQ(context.Send(commands, {.data = kCorners, .bytes = sizeof kCorners, .count = 3}), DD_OK);
    // The drawing is finished before the flip, so DDERR_WASSTILLDRAWING below can only speak of
    // the flip itself.
    session->board.Run();
    ASSERT_EQ(screen->Flip(), DD_OK);
    session->board.Run();
    // Without the profile the flip waits for a blank, which comes only with the call to Blank
    // below. With it, running the board is enough to finish the flip.
    EXPECT_EQ(screen->FlipStatus(), i ? DD_OK : DDERR_WASSTILLDRAWING);
    session->board.Blank(0);
    const host::Picture picture = session->board.Look(0);
    // One channel is enough for white on black. Zero is background, and values from 0x3F0 up count
    // as white, which leaves some room for rounding.
    const auto isBetween = [](uint32_t pixel) { return (pixel & 0x3FF) != 0 && (pixel & 0x3FF) < 0x3F0; };
    const auto between = std::count_if(picture.pixels.begin(), picture.pixels.end(), isBetween);
    // The three edges are together about 210 pixels long, so more than 60 pixels in between is a
    // modest demand on smooth edges.
    EXPECT_EQ(between > 60, i == 1) << between;
  }
}

// Somebody changes his mind, with and without a mode set in between. The last word counts, also after a new start.
TEST_F(Panels, ChooseTheDesktopThatTheNextModeSetShows) {
  struct Case { uint32_t feature, outputs; };
  for (const auto& [feature, outputs] : {Case{3, 2}, {22, 4}}) {
    for (const bool comesBack : {false, true}) {
      SCOPED_TRACE(testing::Message() << "feature " << feature << (comesBack ? ", off and on" : ", on and off"));
      Start(Profile(1, 4));
      host::ControlPanel::Change change = Panel().SwitchFeature(feature, true);
      // With comesBack the feature is on, shown, switched off without a mode set, and then
      // switched on again. Otherwise it goes on and off before a mode is set at all.
      if (comesBack) {
        ASSERT_TRUE(Show(0, change.width, change.height));
        Panel().SwitchFeature(feature, false);
      }
      change = Panel().SwitchFeature(feature, comesBack);
      // The same size is set twice, in the running session and after Unload and Load, so the
      // choice has to outlive the driver's own memory.
      for (const bool startsAnew : {false, true}) {
        if (startsAnew) {
          session->Unload();
          ASSERT_TRUE(session->Load());
        }
        ASSERT_TRUE(Show(0, change.width, change.height));
        EXPECT_EQ(Difference(0, comesBack ? outputs : 1), "");
      }
      TearDown();
    }
  }
}

// Colour bars cover the wide desktop while it is switched off.
TEST_F(Panels, KnowTheSizeOfTheNextDesktop) {
  Start(Profile(1, 4));
  host::ControlPanel::Change change = Panel().SwitchFeature(kFeatureWide, true);
  ASSERT_TRUE(Show(0, change.width, change.height));
  ASSERT_TRUE(Panel().SwitchFeature(kFeatureColourBars, true).isDone);
  // The bars hold the screen at this moment, yet the answer must give the size of the single
  // desktop. The answer to the next switch is dropped, so Show depends on this one.
  change = Panel().SwitchFeature(kFeatureWide, false);
  Panel().SwitchFeature(kFeatureColourBars, false);
  ASSERT_TRUE(Show(0, change.width, change.height));
  EXPECT_EQ(Difference(0, 1), "");
}

// Full-screen programs come and go before the system sets the mode of another kind of desktop, which the second one
// has already.
TEST_F(Panels, ShowTheOldDesktopUntilTheChosenOneIsSet) {
  // A next of 0 means that the shown feature is switched off, which leaves a desktop on
  // nextOutputs = 1 output.
  struct Case { uint32_t shown, outputs, next, nextOutputs; };
  for (const auto& [shown, outputs, next, nextOutputs] :
       {Case{kFeatureGrid3x1, 3, 0, 1}, {kFeatureGrid2x2, 4, kFeatureGrid3x1, 3}, {kFeatureGrid2x2, 4, kFeatureWide, 2},
        {kFeatureWide, 2, kFeatureGrid2x2, 4}}) {
    SCOPED_TRACE(testing::Message() << "from feature " << shown << " to " << next);
    Start(Profile(1, 4));
    ControlPanel::Change change = Panel().SwitchFeature(shown, true);
    ASSERT_TRUE(change.isDone && Show(0, change.width, change.height));
    change = Panel().SwitchFeature(next ? next : shown, next != 0);
    ASSERT_TRUE(change.isDone);
    // Round 0 runs a program in a small mode, round 1 in exactly the size of the chosen desktop.
    // Even the second must not count as the mode set that the choice waits for, because it belongs
    // to another device.
    for (uint32_t round = 0; round < 2; ++round) {
      ASSERT_TRUE(session->heads[0]->AssertMode(false));
      {
        host::Display program(*session->driver, static_cast<DEVICE_OBJECT*>(session->miniport.Device(0)));
        const DEVMODEW mode = round ? host::Mode(change.width, change.height, 32) : host::Mode(128, 96, 32);
        ASSERT_TRUE(program.EnablePdev(mode) && program.EnableSurface());
      }
      ASSERT_TRUE(session->heads[0]->AssertMode(true));
      // The desktop is painted again after the program has had the screen, so that the comparison
      // has a known picture to go by.
      Paint(0);
      EXPECT_EQ(Difference(0, outputs), "");
    }
    ASSERT_TRUE(session->heads[0]->AssertMode(false));
    // Only here does the system's own desktop get the new size, and with it the outputs of the
    // chosen feature.
    ASSERT_TRUE(Show(0, change.width, change.height));
    EXPECT_EQ(Difference(0, nextOutputs), "");
    TearDown();
  }
}

// A desktop lies over both outputs, until it goes back to one, or the panel gives the other head's its place.
TEST_F(Panels, UncoverTheOtherDesktop) {
  enum Meanwhile { kNothing, kSetMode, kGiveBack };
  for (const Meanwhile meanwhile : {kNothing, kSetMode, kGiveBack}) {
    SCOPED_TRACE(meanwhile);
    Start(Profile(2, 2));
    ControlPanel::Change change = Panel().SwitchFeature(kFeatureWide, true);
    ASSERT_TRUE(change.isDone && Show(0, change.width, change.height));
    EXPECT_EQ(Difference(0, 2), "");
    if (meanwhile == kGiveBack) {
      constexpr uint32_t kOtherDesktop = 8;
      // This takes effect without a mode set: the desktop of head 1 is compared straight
      // afterwards.
      EXPECT_TRUE(Panel().SwitchFeature(kOtherDesktop, true).isDone);
      EXPECT_EQ(Difference(1, 1), "");
    }
    // Head 1 gets a mode in two of the three cases. Its desktop comes into view only if the panel
    // has given it its place. After kSetMode alone the wide desktop still covers both outputs.
    ASSERT_TRUE(meanwhile == kNothing || Show(1, kWidth, kHeight));
    if (meanwhile == kGiveBack) EXPECT_EQ(Difference(1, 1), "");
    else EXPECT_EQ(Difference(0, 2), "");
    change = Panel().SwitchFeature(kFeatureWide, false);
    ASSERT_TRUE(change.isDone && Show(0, change.width, change.height));
    for (uint32_t head : {0, 1}) EXPECT_EQ(Difference(head, 1), "") << head;
    TearDown();
  }
}

// Requests that set modes anew can't show a desktop of another size. The old one stays on all of its outputs.
TEST_F(Panels, LeaveTheOldDesktopWhereItIs) {
  for (const uint32_t chosen : {kFeatureGrid3x1, kFeatureDesktop2}) {
    SCOPED_TRACE(chosen);
    Start(Profile(2, 4));
    ControlPanel::Change change = Panel().SwitchFeature(kFeatureGrid3x1, true);
    ASSERT_TRUE(change.isDone && Show(0, change.width, change.height));
    // One expression for two cases: kFeatureGrid3x1, already on, is switched off, while
    // kFeatureDesktop2 is switched on. Either choice then waits for its mode set.
    change = Panel().SwitchFeature(chosen, chosen == kFeatureDesktop2);
    ASSERT_TRUE(change.isDone);
    EXPECT_TRUE(Panel(1).SwitchFeature(kFeatureTimings, true).isDone);
    EXPECT_EQ(Difference(0, 3), "");
    for (const uint32_t standard : {1, 2}) {
      // The reply is ignored on purpose. Whether the request is taken or refused, the three
      // outputs must go on showing the old desktop.
      Panel().Ask(kSetFeatureParameters, {kFeatureOutputState, 0, 2, 0, standard});
      EXPECT_EQ(Difference(0, 3), "") << standard;
    }
    if (chosen == kFeatureDesktop2) {  // somebody changes his mind
      EXPECT_TRUE(Panel().SwitchFeature(chosen, false).isDone);
      // The size is written out, because change still holds the answer for the desktop that has
      // just been given up.
      ASSERT_TRUE(Show(0, 3 * kWidth, kHeight));
      EXPECT_EQ(Difference(0, 3), "");
    } else {
      ASSERT_TRUE(Show(0, change.width, change.height));
      for (uint32_t head : {0, 1}) EXPECT_EQ(Difference(head, 1), "") << head;
    }
    TearDown();
  }
}

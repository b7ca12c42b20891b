// Applications flip their surfaces, and look where the screen is.
#include <random>

#include "driver/core/device_lock.h"
#include "driver/core/profiles.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/vertical_blank.h"
#include "driver/display/configs/config_manager.h"
#include "tests/ddvideo/application_surfaces.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

// For the mode as well as the surfaces, since only surfaces as large as the screen can be flipped
// to.
constexpr uint32_t kWidth = 96, kHeight = 32;

// Calls the driver's DirectDraw callbacks as the system would, on a chain of three surfaces. The
// board reports its frames to Look, which keeps the succession of colours in shown, so that tests
// can tell frames apart by the colour they filled them with. Time passes only where a test runs
// the board, raises a blank or pauses; UntilDone does this for callbacks that ask to be tried
// again.
class FlipSurfaces : public testing::Test {
 protected:
  // Tests call this themselves, first of all. Afterwards list[0] is the primary surface and
  // list[1] and list[2] are the back buffers, which the tests address as frame % 3.
  void Start() {
    host::BoardProfile profile = host::PlainProfile();
    // 2400 below the point where 32 bits wrap, so that a long test crosses it and comparisons of
    // serials are tried on both sides.
    profile.miniport.fenceSerial = 0u - 8 * 300;
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    session = std::make_unique<Session>(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, 32)) &&
                session->heads[0]->EnableSurface());
    pdev = session->Pdev();
    // The callbacks find their device through this handle.
    directDraw.dhpdev = HandleOf(pdev);
    session->board.OnFrame([this](uint32_t pipe) { Look(pipe); });

    constexpr DWORD kChain = DDSCAPS_FLIP | DDSCAPS_COMPLEX | DDSCAPS_VIDEOMEMORY;
    application.Add(kWidth, kHeight, kTrueColour, kChain | DDSCAPS_PRIMARYSURFACE | DDSCAPS_FRONTBUFFER);
    for (int i = 0; i < 2; ++i) application.Add(kWidth, kHeight, kTrueColour, kChain | DDSCAPS_BACKBUFFER);
    DDSURFACEDESC description = {};
    description.ddsCaps = application.list[0]->ddsCaps;
    // Results begin as E_FAIL here and in the helpers, so that a callback that forgets to answer
    // isn't taken for a success.
    DD_CREATESURFACEDATA data = {&directDraw, &description, application.list.data(), application.list.size(),
                                 E_FAIL,      nullptr};
    ASSERT_EQ(DdCreateSurface(&data), DDHAL_DRIVER_HANDLED);
    ASSERT_EQ(data.ddRVal, DD_OK);
  }
  void TearDown() override {
    // Includes surfaces that a test has added, and those it has already destroyed, which are
    // destroyed a second time here.
    for (DD_SURFACE_LOCAL* local : application.list) {
      DD_DESTROYSURFACEDATA data = {&directDraw, local, E_FAIL, nullptr};
      DdDestroySurface(&data);
    }
    EXPECT_EQ(pdev->aggregate->primarySurface, nullptr);
    // The observer uses the fixture and the session, so it goes before the driver is unloaded.
    session->board.OnFrame({});
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  void Look(uint32_t pipe) {
    const host::Picture picture = session->board.Look(pipe);
    if (!picture.width) return;
    const uint32_t colour = OnlyColour(picture);
    // Only changes are recorded: a frame that stays for four blanks appears once, while one that
    // returns after another appears again.
    if (shown.empty() || shown.back() != colour) shown.push_back(colour);
  }

  // Each answers DD_OK, or that the application has to try again.
  HRESULT Fill(DD_SURFACE_LOCAL* surface, DWORD colour) {
    DD_BLTDATA data = {};
    data.lpDD = &directDraw;
    data.lpDDDestSurface = surface;
    data.rDest = {0, 0, kWidth, kHeight};
    data.dwFlags = DDBLT_COLORFILL;
    data.bltFX.dwFillColor = colour;
    data.ddRVal = E_FAIL;
    EXPECT_EQ(DdBlt(&data), DDHAL_DRIVER_HANDLED);
    return data.ddRVal;
  }
  HRESULT Flip(DD_SURFACE_LOCAL* from, DD_SURFACE_LOCAL* to, DWORD flags = 0) {
    DD_FLIPDATA data = {&directDraw, from, to, flags, E_FAIL, nullptr, nullptr, nullptr};
    EXPECT_EQ(DdFlip(&data), DDHAL_DRIVER_HANDLED);
    return data.ddRVal;
  }
  // Maps the memory for the process first, because the lock needs the address from there. Unlocks
  // and unmaps even after a refusal, so that nothing stays mapped, and returns the answer of the
  // lock alone.
  HRESULT Lock(DD_SURFACE_LOCAL* surface) {
    DD_MAPMEMORYDATA view = {&directDraw, TRUE, reinterpret_cast<HANDLE>(1), 0, E_FAIL};
    DdMapMemory(&view);
    EXPECT_EQ(view.ddRVal, DD_OK);
    DD_LOCKDATA data = {&directDraw, surface, FALSE, {}, nullptr, E_FAIL, nullptr, 0, view.fpProcess};
    EXPECT_EQ(DdLock(&data), DDHAL_DRIVER_HANDLED);
    DD_UNLOCKDATA unlock = {&directDraw, surface, E_FAIL, nullptr};
    DdUnlock(&unlock);
    view.bMap = FALSE;
    DdMapMemory(&view);
    return data.ddRVal;
  }
  HRESULT Status(DD_SURFACE_LOCAL* surface, DWORD what) {
    DD_GETFLIPSTATUSDATA data = {&directDraw, surface, what, E_FAIL, nullptr};
    EXPECT_EQ(DdGetFlipStatus(&data), DDHAL_DRIVER_HANDLED);
    return data.ddRVal;
  }
  // Repeats the attempt while the surface is in use. The assertion ends only this helper, so a
  // test goes on after it with the failure recorded.
  template <class Try>
  void UntilDone(Try attempt) {
    HRESULT answer;
    while ((answer = attempt()) == DDERR_WASSTILLDRAWING) {
      // Roughly every third turn brings a blank and the others let the board work, so blanks fall
      // at varying points between the calls.
      if (random() % 3 == 0) session->board.Blank(0);
      else KernelPause("test: surface that is in use");
    }
    ASSERT_EQ(answer, DD_OK);
  }

  std::unique_ptr<Session> session;
  CPdev* pdev = nullptr;
  DD_DIRECTDRAW_GLOBAL directDraw = {};
  ApplicationSurfaces application;
  std::vector<uint32_t> shown;
  // The same seed gives the same succession of choices, with which a failure can be repeated.
  std::mt19937 random{5 + Given("SEED")};
};

// Flips of random intervals follow one another as fast as the driver permits. As each frame is
// filled with its own number, a lost, doubled or early one shows up in the list of colours.
TEST_F(FlipSurfaces, ShowEachFrameWholeAndInOrder) {
  constexpr uint32_t kFrames = 200;
  // Zero stands twice, so that two of five flips on average are ordinary ones.
  constexpr DWORD kKinds[] = {0, 0, DDFLIP_INTERVAL2, DDFLIP_INTERVAL3, DDFLIP_INTERVAL4};
  Start();
  shown.clear();
  for (uint32_t frame = 1; frame <= kFrames; ++frame) {
    DD_SURFACE_LOCAL *from = application.list[(frame - 1) % 3], *to = application.list[frame % 3];
    // Even frames ask first whether the surface is free; odd ones go straight to the fill, which
    // then has to refuse by itself.
    UntilDone([&] { return frame % 2 ? DD_OK : Status(to, DDGFS_CANFLIP); });
    UntilDone([&] { return Fill(to, frame); });
    UntilDone([&] { return Flip(from, to, kKinds[random() % std::size(kKinds)]); });
  }
  DD_SURFACE_LOCAL* last = application.list[kFrames % 3];
  // No blank has been given since the last flip, so it is still pending and the surface before it
  // is still on the screen.
  EXPECT_EQ(Status(last, DDGFS_ISFLIPDONE), DDERR_WASSTILLDRAWING);
  EXPECT_EQ(Fill(application.list[(kFrames - 1) % 3], 0), DDERR_WASSTILLDRAWING) << "the screen still shows it";
  EXPECT_EQ(Lock(application.list[(kFrames - 1) % 3]), DDERR_WASSTILLDRAWING);
  UntilDone([&] { return Status(last, DDGFS_ISFLIPDONE); });
  EXPECT_EQ(Status(last, DDGFS_CANFLIP), DD_OK);
  EXPECT_EQ(Lock(application.list[(kFrames - 1) % 3]), DD_OK);
  // They began just below the wrap, so a small number proves that they went past it.
  EXPECT_LT(session->miniport.Shared().fenceSerial, 0x80000000u) << "serials haven't wrapped";
  // Whether the old picture was seen before the first flip depends on when the first blank came,
  // so one additional colour is allowed at the front.
  if (shown.size() > kFrames) shown.erase(shown.begin());  // the desktop
  ASSERT_EQ(shown.size(), kFrames);
  for (uint32_t frame = 1; frame <= kFrames; ++frame) ASSERT_EQ(shown[frame - 1], frame);
}

// Of two processes only the one with a profile flips without waiting.
TEST_F(FlipSurfaces, FollowTheProfileOfTheirProcess) {
  Start();
  host::Process plain, hasty;
  const AppProfileRecord record = {.flipOnVBlank = 3};
  {
    // Held for the change of the profiles only; the flips below run outside this scope.
    CDevLockGuard lock(pdev);
    ASSERT_TRUE(AppProfileAddByName(pdev->adapter->profiles, "game", &record));
    AppProfileBindProcess(pdev->adapter->profiles, hasty.Id(), "game");
  }
  for (uint32_t frame = 1; frame <= 8; ++frame) {
    if (frame == 8) {  // nobody has a profile any more
      CDevLockGuard lock(pdev);
      AppProfileRemoveById(pdev->adapter->profiles, hasty.Id());
    }
    // Odd frames belong to the process with the profile, even ones to the other.
    const host::InProcess inside(frame % 2 ? hasty : plain);
    DD_SURFACE_LOCAL *from = application.list[(frame - 1) % 3], *to = application.list[frame % 3];
    ASSERT_EQ(Flip(from, to), DD_OK);
    // Lets the board finish its work without a blank, so a flip that is done now hasn't waited for
    // one.
    session->board.Run();
    EXPECT_EQ(Status(to, DDGFS_ISFLIPDONE), frame % 2 ? DD_OK : DDERR_WASSTILLDRAWING) << frame;
    // Completes the flips that do wait; the next one is expected to be accepted at the first
    // attempt.
    UntilDone([&] { return Status(to, DDGFS_ISFLIPDONE); });
  }
}

// Some blanks after the last one, at the next, or without any.
TEST_F(FlipSurfaces, ComeWhenTheyAreAskedFor) {
  Start();
  uint32_t blanks = 0, changed = 0;
  // Replaces the fixture's observer by one that also counts the blanks and notes at which of them
  // the picture changed.
  session->board.OnFrame([&](uint32_t pipe) {
    const size_t before = shown.size();
    Look(pipe);
    ++blanks;
    if (shown.size() != before) changed = blanks;
  });
  // The colour of a surface is its index, which is compared with frame % 3 below.
  for (DWORD i : {0, 1, 2}) ASSERT_EQ(Fill(application.list[i], i), DD_OK);
  // Finishes the fills now, so that they can't delay the first flip.
  session->board.Run();
  uint32_t frame = 0;
  const auto flip = [&](DWORD flags) {
    ASSERT_EQ(Flip(application.list[frame % 3], application.list[(frame + 1) % 3], flags), DD_OK);
    ++frame;
  };
  // Unlike UntilDone it raises no blanks of its own, which would disturb the counting.
  const auto await = [&] {
    while (Status(application.list[frame % 3], DDGFS_ISFLIPDONE) != DD_OK) KernelPause("test: flip");
  };
  // Gives the intervals below an earlier flip to count from.
  flip(0);
  await();
  struct Case { DWORD flags; uint32_t blanks; };
  // The first flip of a pair sets the starting point and the second is measured: if the picture
  // changed at blank 10, one with DDFLIP_INTERVAL4 has to change it at 14.
  for (const Case& test : {Case{DDFLIP_INTERVAL4, 4}, {DDFLIP_INTERVAL2, 2}, {0, 1}, {DDFLIP_INTERVAL3, 3}}) {
    flip(test.flags);
    await();
    const uint32_t before = changed;
    flip(test.flags);
    await();
    EXPECT_EQ(changed - before, test.blanks) << std::hex << test.flags;
  }
  for (const bool isImmediate : {false, true}) {
    const uint32_t before = blanks;
    // The product is the flag or zero, an ordinary flip.
    flip(DDFLIP_NOVSYNC * isImmediate);
    session->board.Run();
    // No blank has come, as the next check confirms, so the new picture may be visible only if the
    // flip was immediate.
    EXPECT_EQ(OnlyColour(session->board.Look(0)) == frame % 3, isImmediate);
    EXPECT_EQ(blanks, before);
    await();
  }
  // The observer refers to local variables and has to go before they do.
  session->board.OnFrame({});
}

// Also after the first flip of all, and when another head has changed since.
TEST_F(FlipSurfaces, AreSafeWhileTheScreenShowsThem) {
  Start();
  const auto colour = [&] { return host::NarrowColour(session->board.Look(0).At(0, 0)); };
  ASSERT_EQ(Fill(application.list[0], 0x101010), DD_OK);
  session->board.Run();
  for (uint32_t frame = 1; frame < 6; ++frame) {
    DD_SURFACE_LOCAL *from = application.list[(frame - 1) % 3], *to = application.list[frame % 3];
    UntilDone([&] { return Fill(to, frame); });
    // The fill is queued but not yet finished, and a flip now could show part of it. No flip to
    // this surface is pending, though, so the next question is answered with DD_OK.
    EXPECT_EQ(Status(to, DDGFS_CANFLIP), DDERR_WASSTILLDRAWING) << "half a picture";
    EXPECT_EQ(Status(to, DDGFS_ISFLIPDONE), DD_OK);
    UntilDone([&] { return Flip(from, to); });
    // Until the flip is done the outputs still read the old surface, so flipping to it, filling it
    // and locking it are all refused.
    EXPECT_EQ(Status(from, DDGFS_CANFLIP), DDERR_WASSTILLDRAWING) << frame;
    EXPECT_EQ(Fill(from, 0xFFFFFF), DDERR_WASSTILLDRAWING) << frame;
    DD_GETBLTSTATUSDATA status = {&directDraw, from, DDGBS_CANBLT, E_FAIL, nullptr};
    EXPECT_EQ(DdGetBltStatus(&status), DDHAL_DRIVER_HANDLED);
    EXPECT_EQ(status.ddRVal, DDERR_WASSTILLDRAWING) << frame;
    EXPECT_EQ(Lock(from), DDERR_WASSTILLDRAWING) << frame;
    const CDevLockGuard lock(pdev);
    // Tells the driver of a changed layout, as another head would; the checks of the next turn
    // must still hold.
    NotifyBroadcast(pdev->notifyList, kEventLayoutChanged);
  }
  // After frame 5 the screen shows list[2] and list[1] came before it, so list[0] is free to
  // receive the desktop's colour.
  UntilDone([&] { return Fill(application.list[0], 0x336699); });
  uint32_t frames = 0, framesOfOthers = 0;  // in which they can draw
  session->board.OnFrame([&](uint32_t) { ++frames, framesOfOthers += !pdev->adapter->lockFlag; });
  // Destroys the surface that is on the screen. The driver has to wait for a frame before it
  // releases the memory, and must not hold the adapter's lock meanwhile.
  DD_DESTROYSURFACEDATA data = {&directDraw, application.list[5 % 3], E_FAIL, nullptr};
  EXPECT_EQ(DdDestroySurface(&data), DDHAL_DRIVER_HANDLED);
  session->board.OnFrame({});
  // At least one frame must have passed, and the lock must have been free in all of them.
  EXPECT_TRUE(frames && frames == framesOfOthers) << framesOfOthers << " of " << frames;
  EXPECT_EQ(colour(), 0x336699u) << "the desktop is back before the memory goes";
}

// No blank comes then, for which flips could wait.
TEST_F(FlipSurfaces, GoOnWhileTheScreenSleeps) {
  Start();
  for (uint32_t frame = 1; frame < 7; ++frame) {
    DD_SURFACE_LOCAL *from = application.list[(frame - 1) % 3], *to = application.list[frame % 3];
    HRESULT answer = DDERR_WASSTILLDRAWING;
    // UntilDone would raise blanks itself and could go on without end; here the turns are limited
    // and a flip that hangs fails the test.
    for (int i = 0; i < 3000 && answer == DDERR_WASSTILLDRAWING; ++i) {
      answer = Flip(from, to, DDFLIP_INTERVAL3);
      if (answer != DD_OK) KernelPause("test: flip");
    }
    ASSERT_EQ(answer, DD_OK) << frame;
    const uint32_t control = session->board.Load(PipeControl(0));
    // The pipe stops with flip 2 just queued, so flips 3 to 5 have to get by without blanks; flip
    // 6 finds it running again.
    if (frame == 2) session->board.Store(PipeControl(0), control & ~kPipeEnable);
    if (frame == 5) session->board.Store(PipeControl(0), control | kPipeEnable);
  }
  // list[0] is the target of flip 6, so this colour must reach the screen once that flip is done.
  UntilDone([&] { return Fill(application.list[0], 0x123456); });
  UntilDone([&] { return Status(application.list[0], DDGFS_ISFLIPDONE); });
  EXPECT_EQ(host::NarrowColour(session->board.Look(0).At(0, 0)), 0x123456u);
}

// Some boards raise the interrupts of their blanks only then.
TEST_F(FlipSurfaces, AskForBlanks) {
  Start();
  // The same bit announces the option to the driver and is what the driver sets in the page to ask
  // for blanks.
  constexpr uint32_t kOnRequest = 1u << 31;
  uint32_t page[64] = {};
  MiniportShared& shared = session->miniport.Shared();
  shared.interruptPage = page;
  shared.interruptOptions = kOnRequest;
  ASSERT_EQ(Flip(application.list[0], application.list[1]), DD_OK);
  // Byte offset 0xE4 is word 57 of the 64. The flip alone must have set the request.
  EXPECT_EQ(page[0xE4 / 4], kOnRequest);
  for (DD_SURFACE_LOCAL* local : application.list) {
    DD_DESTROYSURFACEDATA data = {&directDraw, local, E_FAIL, nullptr};
    EXPECT_EQ(DdDestroySurface(&data), DDHAL_DRIVER_HANDLED);
  }
  // With the last surface gone nobody waits for blanks, so the request has to be withdrawn.
  EXPECT_EQ(page[0xE4 / 4], 0u);
  shared.interruptOptions = 0;
}

// The outputs learn of it, and of the end.
TEST_F(FlipSurfaces, MayHaveTenBitsForEachColour) {
  Start();
  DD_SURFACE_LOCAL* desktop = application.list[0];
  // Created by itself rather than as part of the chain. It joins the same list, so TearDown covers
  // it too.
  DD_SURFACE_LOCAL* deep = &application
                                .Add(kWidth, kHeight, Rgb(32, 0x3FF00000, 0xFFC00, 0x3FF),
                                     DDSCAPS_FLIP | DDSCAPS_VIDEOMEMORY, DDSCAPS2_EXTENDEDFORMAT)
                                .local;
  DDSURFACEDESC description = {};
  description.ddsCaps = deep->ddsCaps;
  DD_CREATESURFACEDATA creation = {&directDraw, &description, &deep, 1, E_FAIL, nullptr};
  DdCreateSurface(&creation);
  ASSERT_EQ(creation.ddRVal, DD_OK);
  const auto colour = [&] { return host::NarrowColour(session->board.Look(0).At(0, 0)); };
  ASSERT_EQ(Fill(desktop, 0x123456), DD_OK);
  ASSERT_EQ(Fill(deep, 0xFF0000), DD_OK);  // colours of fills have eight
  // The screen leaves the deep surface in two ways: first by a flip back, then by its destruction
  // while it is shown. Either must bring back the desktop in its own format.
  for (const bool isDestroyed : {false, true}) {
    UntilDone([&] { return Flip(desktop, deep); });
    // Checked as soon as the flip is accepted: a change of format has to be complete when the call
    // returns, whereas an ordinary flip may still be waiting for its blank.
    EXPECT_EQ(colour(), 0xFF0000u) << "not a frame of the old picture in the new format";
    UntilDone([&] { return Status(deep, DDGFS_ISFLIPDONE); });
    EXPECT_EQ(colour(), 0xFF0000u);
    if (isDestroyed) {
      DD_DESTROYSURFACEDATA data = {&directDraw, deep, E_FAIL, nullptr};
      EXPECT_EQ(DdDestroySurface(&data), DDHAL_DRIVER_HANDLED);
    } else {
      UntilDone([&] { return Flip(deep, desktop); });
      UntilDone([&] { return Status(desktop, DDGFS_ISFLIPDONE); });
    }
    EXPECT_EQ(colour(), 0x123456u) << isDestroyed;
  }
  UntilDone([&] { return Flip(desktop, application.list[1]); });  // from a surface that has gone
}

// The outputs would read other memory than the surface's.
TEST_F(FlipSurfaces, MustFitTheScreen) {
  Start();
  struct Case { uint32_t width, height; DDPIXELFORMAT format; };
  // Too narrow, too low, and with another number of bits; one difference is enough for a refusal.
  for (const Case& test : {Case{kWidth / 2, kHeight, kTrueColour}, Case{kWidth, kHeight / 2, kTrueColour},
                           Case{kWidth, kHeight, Rgb(16, 0xF800, 0x7E0, 0x1F)}}) {
    DD_SURFACE_LOCAL* surface =
        &application.Add(test.width, test.height, test.format, DDSCAPS_FLIP | DDSCAPS_VIDEOMEMORY).local;
    DDSURFACEDESC description = {};
    description.ddsCaps = surface->ddsCaps;
    DD_CREATESURFACEDATA creation = {&directDraw, &description, &surface, 1, E_FAIL, nullptr};
    DdCreateSurface(&creation);
    // Creating such a surface is allowed; only showing it is not.
    ASSERT_EQ(creation.ddRVal, DD_OK);
    DD_FLIPDATA data = {&directDraw, application.list[0], surface, 0, E_FAIL, nullptr, nullptr, nullptr};
    // The driver declines the call altogether instead of answering it with an error.
    EXPECT_EQ(DdFlip(&data), DDHAL_DRIVER_NOTHANDLED) << test.width << " x " << test.height;
  }
}

TEST_F(FlipSurfaces, TellWhereTheScreenIs) {
  Start();
  DD_WAITFORVERTICALBLANKDATA wait = {};
  wait.lpDD = &directDraw;
  // Expects DD_OK in every case, also at the end of the test where the output is off.
  const auto ask = [&](DWORD flags) {
    wait.dwFlags = flags;
    EXPECT_EQ(DdWaitForVerticalBlank(&wait), DDHAL_DRIVER_HANDLED);
    EXPECT_EQ(wait.ddRVal, DD_OK);
  };
  const auto isBlank = [&] {
    // Begins with a line beyond the screen, so that a callback that leaves it alone during a blank
    // still meets the check below: a line is valid exactly when the answer is DD_OK.
    DD_GETSCANLINEDATA line = {&directDraw, 0xFFFFFFFF, E_FAIL, nullptr};
    EXPECT_EQ(DdGetScanLine(&line), DDHAL_DRIVER_HANDLED);
    EXPECT_EQ(line.ddRVal == DD_OK, line.dwScanLine <= kHeight) << line.dwScanLine;
    return line.ddRVal == DDERR_VERTICALBLANKINPROGRESS;
  };
  uint32_t framesOfOthers = 0;  // in which they can draw
  session->board.OnFrame([&](uint32_t) { framesOfOthers += !pdev->adapter->lockFlag; });
  for (int i = 0; i < 5; ++i) {
    // Waits for a blank to begin and then for it to end, and asks for the line after either, so
    // that two callbacks have to agree about the raster.
    ask(DDWAITVB_BLOCKBEGIN);
    EXPECT_TRUE(isBlank());
    ask(DDWAITVB_BLOCKEND);
    EXPECT_FALSE(isBlank());
    ask(DDWAITVB_BLOCKBEGIN);
    // Only asks and doesn't wait, so it must still find the blank that the call before waited for.
    ask(DDWAITVB_I_TESTVB);
    EXPECT_TRUE(wait.bIsInVB);
  }
  session->board.OnFrame({});
  // At least one frame for each of the five rounds in which the adapter's lock was free, so
  // waiting doesn't keep others from drawing.
  EXPECT_GE(framesOfOthers, 5u);
  // Nothing comes while the output sleeps, and nobody waits for ever.
  session->board.Store(PipeControl(0), 0);
  ask(DDWAITVB_BLOCKBEGIN);
  ask(DDWAITVB_BLOCKEND);
}

TEST_F(FlipSurfaces, CountBlanks) {
  Start();
  const CDevLockGuard lock(pdev);
  uint32_t recorded = 0;
  // An interval of zero is never busy, and the call stores the present count in recorded, from
  // which the next ones measure.
  EXPECT_FALSE(DdVblankFlipBusy(pdev, &recorded, 0, FALSE));
  const uint32_t start = recorded;
  // No blank has come since, so two are still missing.
  EXPECT_TRUE(DdVblankFlipBusy(pdev, &recorded, 2, FALSE));
  for (int i = 0; i < 2; ++i) session->board.Blank(0);
  while (DdVblankFlipBusy(pdev, &recorded, 2, FALSE)) KernelPause("test: blank");
  // Once the interval is over the call moves recorded on to the new count. The unsigned difference
  // stays right across a wrap.
  EXPECT_GE(recorded - start, 2u);
  // From here on a blank must leave the shared counter as it is.
  EXPECT_TRUE(DdEnableVblankCounter(pdev, FALSE));
  const uint32_t count = session->miniport.Shared().vblankCounters[0];
  session->board.Blank(0);
  EXPECT_EQ(session->miniport.Shared().vblankCounters[0], count);
}

// Each head has a raster of its own, and its counter.
TEST(VerticalBlanks, AreThoseOfTheOwnHead) {
  Session session(host::PlainProfile(2));
  ASSERT_TRUE(session.Load());
  for (uint32_t head : {0, 1})
    ASSERT_TRUE(session.EnableHead(head, host::Mode(640, 480, 32)) && session.heads[head]->EnableSurface());
  // The test's own count for each pipe, against which the driver's counters are checked.
  uint32_t blanks[kDisplayPipes] = {};
  session.board.OnFrame([&](uint32_t pipe) { ++blanks[pipe]; });
  for (uint32_t head : {0, 1}) {
    CPdev* pdev = session.Pdev(head);
    const auto pipe = static_cast<uint32_t>(DdGetDisplayPipe(pdev));
    EXPECT_EQ(pipe, head);
    DD_DIRECTDRAW_GLOBAL directDraw = {};
    directDraw.dhpdev = HandleOf(pdev);
    const CDevLockGuard lock(pdev);
    // Only the counter of this head is enabled, and it is disabled again before the other one's
    // turn.
    ASSERT_TRUE(DdEnableVblankCounter(pdev, TRUE));
    const uint32_t before = blanks[pipe], counted = session.miniport.Shared().vblankCounters[head];
    for (int i = 0; i < 3; ++i) {
      DD_WAITFORVERTICALBLANKDATA wait = {&directDraw, DDWAITVB_BLOCKBEGIN, 0, 0, E_FAIL, nullptr};
      EXPECT_EQ(DdWaitForVerticalBlank(&wait), DDHAL_DRIVER_HANDLED);
    }
    // Three waits span at least two frames, wherever the raster stood at the first.
    EXPECT_GE(blanks[pipe] - before, 2u);
    // The counter must have advanced by exactly the frames of its own pipe; blanks of the other
    // head would make it differ.
    EXPECT_EQ(session.miniport.Shared().vblankCounters[head] - counted, blanks[pipe] - before);
    EXPECT_TRUE(DdEnableVblankCounter(pdev, FALSE));
  }
  // The observer refers to blanks, which is declared after the session and so would be gone before
  // it.
  session.board.OnFrame({});
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

}  // namespace

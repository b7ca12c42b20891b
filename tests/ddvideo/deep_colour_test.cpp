// Screens with ten bits for each colour: the desktop's own, and those of full-screen applications.
#include <random>

#include "driver/ddvideo/create_surface.h"
#include "host/engine/direct_draw.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/shown.h"

namespace {

constexpr LONG kWidth = 96, kHeight = 32;
constexpr RECTL kAll = {0, 0, kWidth, kHeight};

// The first flag goes into the board's profile, the second into a miniport option. The suite below
// runs three of the four pairs and leaves out the one with both false, so each test has ten bits
// on at least one side.
struct Depths { const char* name; bool hasDeepDesktop, hasDeepApplications; };

// One head with one small mode. SetUp leaves a painted desktop and remembers in `form` what the
// pipe's surface register held for it. From then on the frame hook writes down each new colour in
// `shown`, and the tests compare that history with what they drew.
class DeepColour : public testing::TestWithParam<Depths> {
 protected:
  // The order matters: options are set before Load, the desktop is painted and the board run
  // before `form` is read, and the hook comes last, so that no frame of the setup gets into
  // `shown`.
  void SetUp() override {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    if (GetParam().hasDeepDesktop) profile.miniport.shown = {kSurfaceDeeper, 0, 1};
    session = std::make_unique<Session>(profile);
    session->miniport.SetOption("3D.TintamaraFullScreen", GetParam().hasDeepApplications);
    session->miniport.SetOption("3D.OGLTearingFree", 1);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, 32)));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
    PaintDesktop();
    session->board.Run();
    form = session->board.Load(PipeSurface(0));
    session->board.OnFrame([this](uint32_t pipe) { Look(pipe); });
  }
  // The hook is taken away before Unload, so frames during unloading are not recorded. Without a
  // session there is nothing to undo.
  void TearDown() override {
    if (!session) return;
    session->board.OnFrame({});
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  // Frames without a picture are skipped, and a colour is added only if it differs from the last
  // one. A picture that stays for several blanks therefore counts once, while A, B, A gives three
  // entries.
  void Look(uint32_t pipe) {
    const host::Picture picture = session->board.Look(pipe);
    if (!picture.width) return;
    const uint32_t colour = OnlyColour(picture);
    if (shown.empty() || shown.back() != colour) shown.push_back(colour);
  }
  // Draws through the desktop's own surface as the engine does, not through DirectDraw, so tests
  // can also call it while an application has the screen.
  void PaintDesktop(uint32_t colour = kDesktop) {
    host::Canvas canvas(*session->heads[0]->Surface());
    host::Brush brush(colour);
    ASSERT_TRUE(canvas.Fill(kAll, brush));
  }
  // The desktop is there again, and in its own format.
  void ExpectDesktop() {
    // The pixel in the middle is narrowed before it is compared, since a deep desktop shows ten
    // bits for a colour that was given with eight. The register must hold exactly the value from
    // SetUp. Whoever calls this needs kDesktop on the desktop, painted anew if the test has drawn
    // over it.
    session->board.Run();
    EXPECT_EQ(host::NarrowColour(session->board.Look(0).At(kWidth / 2, kHeight / 2)), kDesktop);
    EXPECT_EQ(session->board.Load(PipeSurface(0)), form);
  }

  static constexpr uint32_t kDesktop = 0x336633;
  std::unique_ptr<Session> session;
  uint32_t form = 0;
  std::vector<uint32_t> shown;
  std::mt19937 random{3 + Given("SEED")};
};

// Thirty frames go through a chain of three buffers, and each has to appear once and in order,
// whatever the pace of the flips.
TEST_P(DeepColour, IsThereForFlips) {
  constexpr uint32_t kFrames = 30;
  // No channel overflows into the next: frame 0 is 0x102030, frame 1 is 0x152331 and frame 29 is
  // 0xA1774D. All of them differ from each other and from kDesktop, so Look can't merge two frames
  // into one.
  const auto colourOf = [](uint32_t frame) { return frame * 0x050301 + 0x102030; };
  {
    host::DirectDraw directDraw(*session->heads[0]);
    // Taken before the chain exists and compared after the last frame, so neither creating the
    // chain nor filling, writing, reading and flipping it may add to the count.
    const uint32_t ownBlits = directDraw.OwnBlits();
    const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
    ASSERT_TRUE(screen);
    for (uint32_t frame = 0; frame < kFrames; ++frame) {
      host::DrawSurface& back = screen->Back();
      // Frames 0, 4, 8 and so on are written pixel by pixel, the others filled, so that both ways
      // into a back buffer take turns within one chain.
      if (frame % 4) {
        ASSERT_EQ(back.Fill(kAll, colourOf(frame)), DD_OK);
      } else {
        ASSERT_TRUE(back.Write(std::vector<uint32_t>(kWidth * kHeight, colourOf(frame))));
      }
      // Reading back must give the application's eight bits again. Index kWidth + 1 is the second
      // pixel of the second row, and the mask drops the top byte, which holds no colour. Since 3
      // and 4 have no common divisor, filled and written frames are both read.
      if (frame % 3 == 0) {
        EXPECT_EQ(back.Read()[kWidth + 1] & 0xFFFFFF, colourOf(frame));
      }
      // About half of the flips ask for two refreshes, and none, one or two blanks follow, so a
      // flip may come while an earlier one still waits.
      ASSERT_EQ(screen->Flip(random() % 2 * DDFLIP_INTERVAL2), DD_OK);
      for (uint32_t i = random() % 3; i; --i) session->board.Blank(0);
    }
    while (screen->FlipStatus() == DDERR_WASSTILLDRAWING) KernelPause("test: last frame");
    // The desktop may have been seen before the first flip took effect, or not. Its entry is
    // removed so that both cases leave the same list.
    if (!shown.empty() && shown[0] == kDesktop) shown.erase(shown.begin());
    // A frame that was never shown makes the list shorter, and a wrong picture in between makes it
    // longer. The size is checked first because the next loop uses it as its bound.
    ASSERT_EQ(shown.size(), kFrames);
    for (uint32_t frame = 0; frame < kFrames; ++frame) ASSERT_EQ(shown[frame], colourOf(frame));
    EXPECT_EQ(directDraw.OwnBlits(), ownBlits);
    // Only the top byte of the register is compared with the desktop's. It must be the same if
    // desktop and applications have the same depth, as in DeepBoth, and must differ in the other
    // two cases.
    EXPECT_EQ((session->board.Load(PipeSurface(0)) ^ form) >> 24 == 0,
              GetParam().hasDeepDesktop == GetParam().hasDeepApplications)
        << "outputs know the format";
  }
  // The block has ended the application. Its fills may have gone over the desktop's pixels, so the
  // desktop is painted anew before it is checked.
  PaintDesktop();
  ExpectDesktop();
}

// Without flips, and whatever the screen shows: it never sees pixels of the wrong format.
TEST_P(DeepColour, LetsApplicationsDrawOnTheScreen) {
  host::DirectDraw directDraw(*session->heads[0]);
  const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
  ASSERT_TRUE(screen);
  const auto image = directDraw.Create({.width = kWidth, .height = kHeight});
  ASSERT_TRUE(image);
  ASSERT_EQ(image->Fill(kAll, 0x405060), DD_OK);
  // Each round after the first flips once. With two back buffers the chain has three, so the
  // fourth round draws on the first one again.
  for (uint32_t flips = 0; flips < 4; ++flips) {
    SCOPED_TRACE(testing::Message() << flips << " flips");
    if (flips) {
      ASSERT_EQ(screen->Back().Fill(kAll, 0x102030 + flips), DD_OK);
      shown.clear();
      ASSERT_EQ(screen->Flip(), DD_OK);
      // Blits with a key change its form for a while, and the screen may still show it.
      ASSERT_EQ(image->Blt(kAll, screen->Back(1), kAll, {.key = host::Blit::Key::Given}), DD_OK);
      // After the flip, Back(1) is the buffer that is leaving the screen and `screen` the one that
      // is coming. The two keyed blits read from both, while either may be on view.
      ASSERT_EQ(image->Blt(kAll, *screen, kAll, {.key = host::Blit::Key::Given}), DD_OK);
      for (int i = 0; i < 3; ++i) session->board.Blank(0);
      // 0xA0B0C0 is what the previous round wrote through its lock, the other colour what this
      // round has flipped to. Anything else would be pixels seen in the form that a blit needed.
      for (const uint32_t colour : shown)
        EXPECT_TRUE(colour == 0xA0B0C0 || colour == 0x102030 + flips) << std::hex << colour;
      // The second blit came last, so the image holds the new front's colour. It is then filled
      // again, because the steps below expect 0x405060 in it.
      EXPECT_EQ(image->Read()[7] & 0xFFFFFF, 0x102030 + flips);
      ASSERT_EQ(image->Fill(kAll, 0x405060), DD_OK);
    }
    // Waits until neither a blit nor a flip is pending, and only then looks. Otherwise the old
    // picture could be taken for a wrong result.
    const auto expectShown = [&](uint32_t colour) {
      while (screen->BltStatus() != DD_OK || screen->FlipStatus() != DD_OK) KernelPause("test: drawing on the screen");
      session->board.Run();
      EXPECT_EQ(host::NarrowColour(session->board.Look(0).At(5, 5)), colour);
    };
    ASSERT_EQ(screen->Blt(kAll, *image, kAll), DD_OK);
    expectShown(0x405060);
    host::DrawSurface::Pixels pixels;
    ASSERT_EQ(screen->Lock(pixels), DD_OK);
    EXPECT_EQ(reinterpret_cast<uint32_t*>(pixels.data)[3] & 0xFFFFFF, 0x405060u);
    // While the lock is held the picture has to stay: three blanks may add just the one colour
    // that was there before.
    shown.clear();
    for (int i = 0; i < 3; ++i) session->board.Blank(0);
    EXPECT_EQ(shown, std::vector<uint32_t>{0x405060});
    // Rows are `pitch` bytes apart, which need not be kWidth * 4 = 384, so each row's address is
    // computed in bytes before the cast.
    for (LONG y = 0; y < kHeight; ++y)
      for (LONG x = 0; x < kWidth; ++x) reinterpret_cast<uint32_t*>(pixels.data + y * pixels.pitch)[x] = 0xA0B0C0;
    EXPECT_EQ(screen->Unlock(), DD_OK);
    expectShown(0xA0B0C0);
    ASSERT_EQ(image->Blt(kAll, *screen, kAll), DD_OK);
    EXPECT_EQ(image->Read()[7] & 0xFFFFFF, 0xA0B0C0u);
    ASSERT_EQ(image->Fill(kAll, 0x405060), DD_OK);
  }
}

// Sixty fills of a back buffer must finish in fewer than sixty frames, which they could not if
// each of them waited for a blank.
TEST_P(DeepColour, BackBuffersTakeNoTimeOfTheScreens) {
  constexpr uint32_t kFills = 60;
  host::DirectDraw directDraw(*session->heads[0]);
  const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 1});
  ASSERT_TRUE(screen);
  uint32_t frames = 0;
  // Replaces the fixture's hook, so `shown` stays as it is in this test and frames are only
  // counted.
  session->board.OnFrame([&](uint32_t) { ++frames; });
  for (uint32_t i = 0; i < kFills; ++i) {
    // Flips come at fills 0, 20 and 40. They may wait for the screen, and three of them leave
    // plenty of room below the limit.
    if (i % 20 == 0) {
      ASSERT_EQ(screen->Flip(), DD_OK);
    }
    ASSERT_EQ(screen->Back().Fill({0, 0, kWidth, kHeight / 2}, i), DD_OK);
  }
  while (screen->BltStatus() != DD_OK || screen->FlipStatus() != DD_OK) KernelPause("test: the last fill");
  EXPECT_LT(frames, kFills);
}

// However the application ends, and in whichever buffer.
TEST_P(DeepColour, GivesTheDesktopBack) {
  host::Display& display = *session->heads[0];
  for (uint32_t flips = 0; flips < 4; ++flips) {
    for (const bool isSwitched : {false, true}) {
      SCOPED_TRACE(testing::Message() << flips << " flips, "
                                      << (isSwitched ? "another program takes the screen" : "the process ends"));
      {
        host::DirectDraw directDraw(display);
        const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
        ASSERT_TRUE(screen);
        for (uint32_t i = 0; i < flips; ++i) {
          ASSERT_EQ(screen->Back().Fill(kAll, 0xFFFFFF), DD_OK);
          ASSERT_EQ(screen->Flip(), DD_OK);
        }
        host::DrawSurface::Pixels pixels;
        // There is no Unlock: the application goes while one of its buffers is still locked, and
        // the desktop must come back all the same.
        ASSERT_EQ(screen->Back(1).Lock(pixels), DD_OK);
        if (isSwitched) {
          // The display is switched off and on while the application's objects still exist. They
          // are released only afterwards, at the end of the block.
          EXPECT_TRUE(display.AssertMode(false) && display.AssertMode(true));
        }
      }
      session->board.Run();
      // Has to come before PaintDesktop, which would cover any difference with new pixels.
      if (GetParam().hasDeepDesktop) {
        EXPECT_EQ(Difference(*session, *host::Read(*display.Surface())), "");
      }
      PaintDesktop();
      ExpectDesktop();
    }
  }
}

// The desktop's pixels have eight bits, and others draw on them meanwhile.
TEST_P(DeepColour, LeavesTheDesktopAlone) {
  if (!GetParam().hasDeepApplications) return;
  // Another colour than kDesktop, so that the picture taken over at the start can be told from
  // what is painted later.
  PaintDesktop(0x804080);
  {
    host::DirectDraw directDraw(*session->heads[0]);
    shown.clear();
    const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 1});
    ASSERT_TRUE(screen);
    EXPECT_EQ(screen->FlipStatus(), DD_OK);
    session->board.Blank(0);
    EXPECT_EQ(shown.back(), 0x804080u) << "it begins with the desktop's picture";
    // Two entries leave room for one colour from before the new desktop picture reached the
    // screen.
    EXPECT_LE(shown.size(), 2u) << "and nobody sees another one";
    host::DrawSurface::Pixels pixels;
    host::RefuseAllocation(1, 100);
    EXPECT_EQ(screen->Lock(pixels), E_FAIL) << "the pixels can't change where everybody sees them";
    // Allocations work again. The refused lock must have changed neither the picture nor the
    // pixels, which the next lines check on the screen and by reading.
    host::RefuseAllocation(0);
    session->board.Blank(0);
    EXPECT_EQ(shown.back(), 0x804080u);
    EXPECT_EQ(screen->Read()[5] & 0xFFFFFF, 0x804080u);
    ASSERT_EQ(screen->Fill(kAll, 0xFFFFFF), DD_OK);
    // White went only to the application's surface; the desktop keeps its pixels in other memory.
    // The reverse follows: painting the desktop doesn't show while the application has the screen.
    EXPECT_EQ(host::Read(*session->heads[0]->Surface())->Pixel(5, 5), 0x804080u);
    PaintDesktop();
    session->board.Run();
    EXPECT_EQ(host::NarrowColour(session->board.Look(0).At(5, 5)), 0xFFFFFFu);
    session->board.Store(PipeSurface(0), form);  // somebody has arranged the outputs anew
    ASSERT_EQ(screen->Back().Fill(kAll, 0x102030), DD_OK);
    // The register was just set back to the desktop's value, so this flip can't rely on what an
    // earlier one stored there.
    ASSERT_EQ(screen->Flip(), DD_OK);
    while (screen->FlipStatus() != DD_OK) KernelPause("test: flip");
    EXPECT_EQ(host::NarrowColour(session->board.Look(0).At(5, 5)), 0x102030u);
  }
  // Nothing is painted here. The desktop has to show what was drawn on it while the application
  // covered it.
  ExpectDesktop();
}

// With less memory, surfaces that take turns are still alike.
TEST_P(DeepColour, IsThereForAllOfAChainOrForNone) {
  host::DirectDraw directDraw(*session->heads[0]);
  const uint32_t before = directDraw.Available(DDSCAPS_LOCALVIDMEM).free;
  uint32_t deep = 0, plain = 0;
  bool isOver = false;
  for (uint32_t k = 1; !isOver; ++k) {
    SCOPED_TRACE(testing::Message() << "allocation " << k);
    host::RefuseAllocation(k);
    auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
    // Fewer than k requests means that nothing was refused in this round. It is read before the
    // next line resets the refusal.
    isOver = host::AllocationsAsked() < k;
    host::RefuseAllocation(0);
    if (screen) {
      // A surface is deep if it has `eightBits`. Front and back buffers must agree, since flips
      // make each of them the visible one in turn.
      const bool isDeep = DdSurfaceOf(screen->Local())->eightBits;
      ++(isDeep ? deep : plain);
      for (uint32_t i : {0, 1}) EXPECT_EQ(DdSurfaceOf(screen->Back(i).Local())->eightBits != nullptr, isDeep);
      ASSERT_EQ(screen->Back().Fill(kAll, 0x123456), DD_OK);
      ASSERT_EQ(screen->Flip(DDFLIP_NOVSYNC), DD_OK);
    }
    // The chain has to be gone before the desktop and the free memory are checked. This also runs
    // when creation failed, so a half-built chain may not keep memory either.
    screen = nullptr;
    ExpectDesktop();
    ASSERT_EQ(directDraw.Available(DDSCAPS_LOCALVIDMEM).free, before);
  }
  EXPECT_EQ(deep > 0, GetParam().hasDeepApplications);
  // Also with deep applications: some refusal must lead to a plain chain instead of none.
  EXPECT_GT(plain, 0u);
}

// The empty prefix keeps names short, as in DeepColour.IsThereForFlips/DeepBoth.
INSTANTIATE_TEST_SUITE_P(, DeepColour,
                         testing::Values(Depths{"DeepDesktop", true, false}, Depths{"DeepApplications", false, true},
                                         Depths{"DeepBoth", true, true}),
                         [](const auto& test) { return test.param.name; });

// A pointer that the engine draws lies on the desktop. Applications don't get it, and find nothing to break.
TEST(DeepScreens, LeaveThePointerOnTheDesktop) {
  for (const bool hasDeepDesktop : {false, true}) {
    SCOPED_TRACE(hasDeepDesktop);
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    profile.miniport.parameters[kParameterDrawnPointer] = 1;
    if (hasDeepDesktop) profile.miniport.shown = {kSurfaceDeeper, 0, 1};
    Session session(profile);
    session.miniport.SetOption("3D.TintamaraFullScreen", 1);
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, 32)));
    host::Display& display = *session.heads[0];
    ASSERT_TRUE(display.EnableSurface() && display.EnableDirectDraw());
    {
      constexpr LONG kPointerWidth = 70, kPointerHeight = 12;  // too wide for the heads
      host::Bitmap black(kPointerWidth, 2 * kPointerHeight, BMF_1BPP);
      // A pointer of one bit has its AND mask in the upper half and its XOR mask in the lower one.
      // Zeros in both make every pixel black, which is what `wrong` expects under the pointer.
      std::fill_n(black.Bytes(), black->cjBits, 0);
      Artist artist(display, 5 + Given("SEED"));
      artist.Draw(10);
      POINTL at = {3, 4};
      ASSERT_EQ(session.driver->DrvSetPointerShape(display.Surface(), black.Object(), nullptr, nullptr, 0, 0, at.x,
                                                   at.y, nullptr, 0),
                SPS_ACCEPT_NOEXCLUDE);
      // Counts the pixels that differ from the artist's desktop, or from black under the pointer.
      // `at` is captured by reference, so the expected place follows each move; the hot spot is 0,
      // 0, so `at` is the upper left corner.
      const auto wrong = [&](auto pixel, bool hasPointer) {
        uint32_t count = 0;
        for (LONG y = 0; y < kHeight; ++y)
          for (LONG x = 0; x < kWidth; ++x) {
            const bool isPointer =
                hasPointer && x >= at.x && x < at.x + kPointerWidth && y >= at.y && y < at.y + kPointerHeight;
            count += (pixel(x, y) & 0xFFFFFF) != (isPointer ? 0 : artist.Desktop().Pixel(x, y) & 0xFFFFFF);
          }
        return count;
      };
      for (LONG flips = 0; flips < 4; ++flips) {
        SCOPED_TRACE(testing::Message() << flips << " flips");
        {
          host::DirectDraw directDraw(display);
          const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
          ASSERT_TRUE(screen);
          // The application starts with a copy of the desktop, and the pointer must not be part of
          // it.
          const std::vector<uint32_t> first = screen->Read();
          EXPECT_EQ(wrong([&](LONG x, LONG y) { return first[y * kWidth + x]; }, false), 0u);
          for (LONG i = 0; i < flips; ++i) {
            ASSERT_EQ(screen->Back().Fill(kAll, 0x123456), DD_OK);
            ASSERT_EQ(screen->Flip(), DD_OK);
            // Drawing and pointer moves go on while the application has the screen. With three
            // flips the pointer ends at 13, 14, and the picture after the block must have it
            // there, over everything drawn meanwhile.
            artist.Draw(2);
            at = {5 * i + flips, 7 * i};
            session.driver->DrvMovePointer(display.Surface(), at.x, at.y, nullptr);
          }
        }
        session.board.Run();
        const host::Picture picture = session.board.Look(0);
        EXPECT_EQ(wrong([&](LONG x, LONG y) { return host::NarrowColour(picture.At(x, y)); }, true), 0u);
      }
      EXPECT_EQ(artist.Difference(), "");
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

// Applications give colours of eight bits, also for surfaces in which they ask for ten.
TEST(DeepSurfaces, AreFilledWithColoursOfEightBits) {
  // 0x804020 with each channel widened by repeating its upper bits: 0x80 becomes 0x202, 0x40
  // becomes 0x101 and 0x20 becomes 0x80. The weights add up to 1024, hence the shift: 326717 >> 10
  // = 319, which then stands in all three channels.
  const uint32_t grey = (306 * 0x202 + 601 * 0x101 + 117 * 0x80) >> 10;
  struct Case { const char* desktop; host::ShownSurface shown; uint32_t pixel; };
  // Here the channels are scaled and rounded down: 128 * 1023 / 255 = 513, then 256 and 128,
  // together 0x20140080.
  for (const Case& test : {Case{"plain", {}, 0x80 * 1023 / 255 << 20 | 0x40 * 1023 / 255 << 10 | 0x20 * 1023 / 255},
                           Case{"grey", {kSurfaceDeeper, 0, 2}, grey << 20 | grey << 10 | grey}}) {
    SCOPED_TRACE(test.desktop);
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.shown = test.shown;
    Session session(profile);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(640, 480, 32)));
    ASSERT_TRUE(session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
    {
      host::DirectDraw directDraw(*session.heads[0]);
      const auto deep =
          directDraw.Create({.width = 64, .height = 8, .format = host::RgbFormat(32, 0x3FF00000, 0xFFC00, 0x3FF)});
      ASSERT_TRUE(deep);
      ASSERT_EQ(deep->Fill({0, 0, 64, 8}, 0x804020), DD_OK);
      // Index 65 is the second pixel of the second row. The mask drops the two bits above the
      // colour.
      EXPECT_EQ(deep->Read()[65] & 0x3FFFFFFF, test.pixel);
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

// Whoever draws with Direct3D may get ten bits on any desktop, and finds the eight that it knows.
TEST(DeepSurfaces, KeepEveryColourOfEightBits) {
  Session session(host::PlainProfile());
  session.miniport.SetOption("3D.TintamaraRender", 1);
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(640, 480, 32)));
  ASSERT_TRUE(session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
  {
    constexpr RECTL kTarget = {0, 0, 256, 4};
    host::DirectDraw directDraw(*session.heads[0]);
    const auto target =
        directDraw.Create({.width = 256, .height = 4, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE});
    const auto image = directDraw.Create({.width = 256, .height = 4});
    ASSERT_TRUE(target && image);
    EXPECT_EQ(DdSurfaceOf(target->Local())->format->id, Format::A2R10G10B10);
    EXPECT_EQ(target->Derive(), nullptr);
    std::vector<uint32_t> pixels;
    // Four rows of 256 pixels, each with every value of every channel: red and blue rise while
    // green falls, so pixel 100 is 0x649B64. A value that doesn't survive the way to ten bits and
    // back shows up at its index.
    for (uint32_t i = 0; i < 1024; ++i) pixels.push_back((i & 0xFF) * 0x010001 | (255 - (i & 0xFF)) << 8);
    const auto expectPixels = [&](host::DrawSurface& surface) {
      const std::vector<uint32_t> read = surface.Read();
      ASSERT_EQ(read.size(), pixels.size());
      for (uint32_t i = 0; i < 1024; ++i) ASSERT_EQ(read[i] & 0xFFFFFF, pixels[i]) << i;
    };
    ASSERT_TRUE(target->Write(pixels));
    expectPixels(*target);
    ASSERT_EQ(image->Blt(kTarget, *target, kTarget), DD_OK);
    expectPixels(*image);
    const auto memory = directDraw.Create({.width = 256, .height = 4, .caps = DDSCAPS_SYSTEMMEMORY});
    ASSERT_TRUE(memory && memory->Write(pixels));
    const uint32_t ownBlits = directDraw.OwnBlits();
    for (const auto& source : {image, memory}) {
      // Cleared before each copy, so pixels left from the previous source can't pass for a result.
      ASSERT_EQ(target->Fill(kTarget, 0), DD_OK);
      ASSERT_EQ(target->Blt(kTarget, *source, kTarget), DD_OK);
      expectPixels(*target);
    }
    EXPECT_EQ(directDraw.OwnBlits(), ownBlits);
    // Keys are colours as the application sees them.
    ASSERT_EQ(image->Fill(kTarget, 0x123456), DD_OK);
    host::Blit keyed;
    keyed.key = host::Blit::Key::Sources;
    // The key is given with eight bits though the target stores ten. It must still match exactly
    // the pixels that the application reads as 0x649B64.
    EXPECT_EQ(target->SetSourceKey({pixels[100], pixels[100]}), DD_OK);
    const uint32_t before = directDraw.OwnBlits();
    ASSERT_EQ(image->Blt(kTarget, *target, kTarget, keyed), DD_OK);
    EXPECT_EQ(directDraw.OwnBlits(), before);
    expectPixels(*target);
    // The low byte of the index repeats every 256, so each row has one pixel with the key's
    // colour. There the image keeps its fill.
    pixels[100] = pixels[356] = pixels[612] = pixels[868] = 0x123456;
    expectPixels(*image);
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

}  // namespace

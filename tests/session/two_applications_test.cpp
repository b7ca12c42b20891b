// Applications on two heads of one board, from two threads.
#include <random>
#include <thread>

#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "host/engine/windows.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

// Runs one thread that blits and reads back on head 0, while the test's own thread starts and ends
// six games on head 1. A frame callback checks that head 1 shows frames of one colour, in rising
// order, while a game plays. After each end the desktop's pixels and the free local memory must be
// as they were before the first game. The flags isPlaying and isOver tie threads and callback
// together, and the film is joined before the session is unloaded.
constexpr LONG kWidth = 200, kHeight = 120;
constexpr RECTL kAll = {0, 0, kWidth, kHeight};

void PaintDesktop(host::Display& display) {
  host::Brush ground(host::MakeRgb(90, 80, 70)), window(host::MakeRgb(7, 8, 9));
  host::Canvas canvas(*display.Surface());
  canvas.Fill(kAll, ground);
  canvas.Fill({20, 10, 100, 110}, window);
}

// A game whose process is ended in the midst of a lock, a blit and a flip, over and over.
TEST(TwoApplications, OneNoticesNothingOfTheOthersEnd) {
  host::BoardProfile profile = host::PlainProfile(2);
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  Session session(profile);
  ASSERT_TRUE(session.Load());
  for (uint32_t head : {0, 1}) {
    ASSERT_TRUE(session.EnableHead(head, host::Mode(kWidth, kHeight, 32)));
    ASSERT_TRUE(session.heads[head]->EnableSurface() && session.heads[head]->EnableDirectDraw());
    PaintDesktop(*session.heads[head]);
  }
  host::Display &filmDisplay = *session.heads[0], &gameDisplay = *session.heads[1];
  const std::vector<uint32_t> desktop = session.board.Look(1).pixels;

  // Whole frames, and none after a later one. Colours count on from game to game.
  std::atomic<bool> isPlaying = false;
  uint32_t last = 0, frames = 0;
  session.board.OnFrame([&](uint32_t pipe) {
    // The desktop has two colours and would fail as a frame, so nothing is checked unless a game
    // plays.
    if (pipe != 1 || !isPlaying) return;
    const host::Picture picture = session.board.Look(1);
    const uint32_t colour = host::NarrowColour(picture.At(0, 0));
    for (const uint32_t pixel : picture.pixels) ASSERT_EQ(host::NarrowColour(pixel), colour) << "half a frame";
    ASSERT_GE(colour, last);
    frames += colour != last;
    last = colour;
  });

  std::atomic<bool> isOver = false;
  std::thread film([&, seed = 5 + Given("SEED")] {
    host::Process process;
    host::DirectDraw directDraw(filmDisplay, process);
    auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
    auto picture = directDraw.Create({.width = 60, .height = 50}),
         kept = directDraw.Create({.width = 64, .height = 64});
    ASSERT_TRUE(screen && picture && kept);
    std::mt19937 random(seed);
    std::vector<uint32_t> pixels(64 * 64);
    for (uint32_t& pixel : pixels) pixel = random();
    ASSERT_TRUE(kept->Write(pixels));
    host::Window window(*filmDisplay.Surface(), {30, 20, 90, 70});
    window.Cover({{60, 40, 200, 120}});
    for (uint32_t frame = 1; !isOver || frame < 50; ++frame) {
      ASSERT_EQ(picture->Fill({0, 0, 60, 50}, frame), DD_OK);
      ASSERT_EQ(screen->Blt({30, 20, 90, 70}, *picture, {0, 0, 60, 50}, {.window = &window, .presents = true}), DD_OK);
      if (frame % 16) continue;
      const std::vector<uint32_t> shown = screen->Read();
      // The window's top left pixel and the last one beside the cover show the new frame. The
      // cover starts at (60, 40), so there the desktop's 7, 8, 9 must remain.
      ASSERT_EQ(shown[20 * kWidth + 30] & 0xFFFFFF, frame);
      ASSERT_EQ(shown[69 * kWidth + 59] & 0xFFFFFF, frame);
      ASSERT_EQ(shown[40 * kWidth + 60] & 0xFFFFFF, 0x070809u);
      ASSERT_TRUE(kept->Read() == pixels);
    }
  });

  uint32_t colour = 0;
  host::DirectDraw observer(gameDisplay);
  const uint32_t free = observer.Available(DDSCAPS_LOCALVIDMEM).free;
  for (int game = 0; game < 6; ++game) {
    host::Process process;
    host::DirectDraw directDraw(gameDisplay, process);
    auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
    ASSERT_TRUE(screen);
    for (int frame = 0; frame < 10 + game; ++frame) {
      ASSERT_EQ(screen->Back().Fill(kAll, ++colour), DD_OK);
      ASSERT_EQ(screen->Flip(), DD_OK);
      // Until the first flip is done the screen may still show the desktop, so the callback has to
      // wait for it.
      if (frame == 0) {
        while (screen->FlipStatus() == DDERR_WASSTILLDRAWING) session.board.Blank(1);
        isPlaying = true;
      }
    }
    isPlaying = false;
    host::DrawSurface::Pixels pixels;
    // Back(1) is left locked, Back() has just been filled, and the last flip may still be waiting
    // when the process ends.
    ASSERT_EQ(screen->Back(1).Lock(pixels), DD_OK);
    ASSERT_EQ(screen->Back().Fill(kAll, 0x123456), DD_OK);
    process.End();
    PaintDesktop(gameDisplay);
    session.board.Blank(1);
    EXPECT_TRUE(session.board.Look(1).pixels == desktop);
    EXPECT_EQ(observer.Available(DDSCAPS_LOCALVIDMEM).free, free);
  }
  isOver = true;
  film.join();
  // The games fill 10 + 11 + 12 + 13 + 14 + 15 = 75 colours, and more than 20 must have been seen.
  EXPECT_GT(frames, 20u);
  // The callback refers to locals of this test, so it is taken away before they go.
  session.board.OnFrame({});
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

}  // namespace

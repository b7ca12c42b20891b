// Drawing waits for the board when it has queued too much.
#include "driver/draw2d/pacer.h"

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/draw2d/device2d.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/drawing.h"
#include "tests/session/session.h"

namespace {

class Pacer : public testing::Test {
 protected:
  void Start(const std::map<std::string, uint32_t>& options) {
    // Set before the test's own options, so that those can turn the measuring on again.
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    for (const auto& [name, value] : options) session.miniport.SetOption("DisplayDriver." + name, value);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(640, 480, 32)) && session.heads[0]->EnableSurface());
    pdev = session.Pdev();
    pacer = &pdev->draw2d->pacer;
  }
  // TRUE when the board has drawn something meanwhile.
  bool DoesBoardDraw() {
    // One fill of 400 by 400 lies between two readings of the board's pixel count. More pixels
    // afterwards are taken as the sign that the driver has waited. A solid fill counts a quarter
    // of its 160,000 pixels.
    const uint64_t before = session.board.Progress().pixels;
    host::Brush brush(0x123456);
    EXPECT_TRUE(host::Canvas(*session.heads[0]->Surface()).Fill({0, 0, 400, 400}, brush));  // 40,000 units
    return session.board.Progress().pixels != before;
  }
  void Tick(uint32_t times = 1) {
    while (times--) session.driver->DrvSynchronizeSurface(session.heads[0]->Surface(), nullptr, DSS_TIMER_EVENT);
  }
  bool WaitsEachTime() const { return pdev->context2d.operationFlags & kPacingWait; }

  Session session{host::PlainProfile(1, 0x0009)};
  CPdev* pdev = nullptr;
  CTransferPacer* pacer = nullptr;
};

}  // namespace

TEST_F(Pacer, LetsTheBoardLagOneFlushBehind) {
  Start({{"SyncDrawingRate", 1}, {"SyncDrawingRateMaxLagTime", 100}});
  ASSERT_EQ(pacer->limit, 100'000u);
  ASSERT_EQ(pacer->budget, 50'000u);
  EXPECT_FALSE(DoesBoardDraw() || DoesBoardDraw());
  Tick(2);
  EXPECT_EQ(pacer->work, 0u);
  EXPECT_FALSE(DoesBoardDraw() || DoesBoardDraw());
  // The two fills before left 80,000 units, more than the budget of 50,000, so this one flushes
  // and then counts its own 40,000. The fifth fill does the same, and has this flush to wait for.
  EXPECT_FALSE(DoesBoardDraw());  // the first flush has none before it
  EXPECT_EQ(pacer->work, 40'000u);
  EXPECT_FALSE(DoesBoardDraw());
  EXPECT_TRUE(DoesBoardDraw());
}

TEST_F(Pacer, CountsColourBrushesWhole) {
  Start({{"SyncDrawingRateMaxLagTime", 800}});
  host::Bitmap picture(8, 8, BMF_32BPP);
  host::Brush solid(0xFF), hatched(host::Hatch::Cross, 1, 2), coloured(picture);
  const std::pair<host::Brush*, uint32_t> kUnits[] = {
      {&solid, 40 * 30 / 4}, {&hatched, 40 * 30 / 4}, {&coloured, 40 * 30}};
  for (const auto& [brush, units] : kUnits) {
    const uint32_t before = pacer->work;
    ASSERT_TRUE(host::Canvas(*session.heads[0]->Surface()).Fill({5, 5, 45, 35}, *brush));
    EXPECT_EQ(pacer->work - before, units);
  }
}

// Some areas are scrolled on and on, and never held back.
TEST_F(Pacer, LeavesLongScrollsAlone) {
  Start({{"SyncDrawingRateMaxLagTime", 800}});
  host::Canvas canvas(*session.heads[0]->Surface());
  for (const LONG width : {84, 83}) {
    // The first copy counts one unit for a pixel, 84 * 84 = 7,056. The one with 83 columns must
    // bring that back to 0, not just add nothing to it.
    ASSERT_TRUE(canvas.Copy({10, 10, 10 + width, 94}, *session.heads[0]->Surface(), {10, 14}));
    EXPECT_EQ(pacer->work, width == 83 ? 0u : 84u * 84u);
  }
}

TEST_F(Pacer, WaitsUntilTheBoardHasBeenIdleForASecond) {
  Start({{"SyncDrawingRate", 1}, {"SyncDrawingRateMaxLagTime", 0xFFFFFFFF}});
  // A rate of 1 and a lag of 100 give 100,000 in the first test, so this is what a lag of 800
  // gives: a larger one is cut down. Twenty fills of 40,000 reach it exactly, and the next has to
  // wait.
  ASSERT_EQ(pacer->limit, 800'000u);
  for (int i = 0; i < 20; ++i) ASSERT_FALSE(DoesBoardDraw()) << i;
  EXPECT_TRUE(DoesBoardDraw());
  EXPECT_TRUE(DoesBoardDraw());
  // One of these ticks sees work and 20 see none, which is still too few. The fill after them is
  // new work, so of the next 22 ticks 21 are idle, and those end the waiting.
  Tick(21);
  EXPECT_TRUE(DoesBoardDraw());  // the first tick still saw work
  Tick(22);
  EXPECT_FALSE(WaitsEachTime());
  EXPECT_FALSE(DoesBoardDraw());
}

// These boards are synchronised with the clock, but not while others have them.
TEST_F(Pacer, TheClockLeavesDisabledDevicesAlone) {
  Start({});
  for (const bool isOn : {true, false, true}) {
    ASSERT_TRUE(session.heads[0]->AssertMode(isOn));
    const uint32_t* write = pdev->commandRing->write;
    Tick();
    EXPECT_EQ(pdev->commandRing->write != write, isOn);
  }
}

// The board may be doing anything else by then.
TEST_F(Pacer, WaitsForNothingOnDisabledDevices) {
  Start({{"SyncDrawingRateAuto", 1}});
  ASSERT_TRUE(WaitsEachTime());
  ASSERT_TRUE(session.heads[0]->AssertMode(false));
  const uint32_t* write = pdev->commandRing->write;
  EXPECT_FALSE(DoesBoardDraw());
  EXPECT_EQ(pdev->commandRing->write, write);
  ASSERT_TRUE(session.heads[0]->AssertMode(true));
  EXPECT_TRUE(DoesBoardDraw());
}

TEST_F(Pacer, MeasuresTheBoard) {
  Start({{"SyncDrawingRateAuto", 1}, {"SyncDrawingRateMaxLagTime", 30'000}});
  EXPECT_EQ(pacer->limit, 0xFFFFFFFFu);
  EXPECT_TRUE(DoesBoardDraw());
  CDevLockGuard lock(pdev);
  const auto measure = [&](uint32_t work, int32_t microseconds) {
    pacer->work = work;
    // The start is moved back after starting, as if the work had taken that long. A negative time
    // puts it into the future.
    StopwatchStart(&pacer->stopwatch);
    pacer->stopwatch.start -= microseconds * pacer->stopwatch.frequency / 1'000'000;
    TransferPacerMeasure(pdev, pacer);
  };
  measure(16384, 1'000'000);
  measure(1'000'000, -1'000'000);
  EXPECT_EQ(pacer->samplesLeft, 10u);
  for (const uint32_t seconds : {1, 100, 2, 50, 4, 5, 20, 10, 3, 200}) {
    EXPECT_TRUE(WaitsEachTime());
    measure(100'000'000, seconds * 1'000'000);
  }
  EXPECT_FALSE(WaitsEachTime());
  // 100,000,000 units in 5 and in 10 seconds are 20 and 10 units a microsecond, 15 in the middle.
  // A twentieth of a second of that is the budget, 750,000, and 30,000 milliseconds of it are the
  // limit, 450,000,000.
  EXPECT_NEAR(pacer->budget, 15'000'000 / 20, 10'000);  // between 5 and 10 seconds
  EXPECT_NEAR(pacer->limit, 450'000'000, 5'000'000);
}

// Bitmaps that the driver keeps for the graphics engine. Whatever becomes of their memory, they hold what the engine's own
// bitmaps hold after the same calls.
#include "driver/draw2d/dev_bitmap.h"

#include <atomic>
#include <random>
#include <thread>

#include "driver/core/device_lock.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/device2d.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/drawing.h"
#include "tests/session/drive_out.h"
#include "tests/session/session.h"

namespace {

class Twin {
 public:
  Twin(host::Display& display, LONG width, LONG height)
      : taken(display, width, height),
        plain_(display, width, height, host::Keeper::Engine),
        source_(display, 40, 40, host::Keeper::Engine) {}

  CDevSurface* Surface() { return DevSurfaceOf(taken.Object()); }
  bool IsEvicted() { return Surface()->flags & kDevEvicted; }
  void Draw(std::mt19937& random, int calls = 12) {
    const auto below = [&](LONG limit) { return static_cast<LONG>(random() % limit); };
    const SIZEL size = plain_->sizlBitmap;
    for (ULONG i = 0; i < source_->cjBits; i += 5) source_.Bytes()[i] = static_cast<uint8_t>(random());
    for (int i = 0; i < calls; ++i) {
      const LONG x = below(size.cx), y = below(size.cy);
      const RECTL to = {x, y, x + 1 + below(size.cx - x), y + 1 + below(size.cy - y)};
      const POINTL from = {below(20), below(20)};
      host::Brush brush(random() & 0xFFFFFF);
      constexpr uint32_t kRop3s[] = {0xF0, 0x00, 0x5A, 0x55};
      const uint32_t kind = random() % 6;
      for (SURFOBJ* target : {taken.Object(), plain_.Object()}) {
        host::Canvas canvas(*target);
        if (kind < 4) EXPECT_TRUE(canvas.Fill(to, brush, kRop3s[kind]));
        else if (kind == 4) EXPECT_TRUE(canvas.Copy(to, source_, from));
        else EXPECT_TRUE(canvas.Copy(to, *target, from));
      }
    }
  }
  std::string Difference() { return host::Difference(*host::Read(taken), plain_); }

  host::Bitmap taken;

 private:
  host::Bitmap plain_, source_;
};

class DeviceBitmaps : public testing::Test {
 protected:
  void Start(uint32_t bits, uint32_t heads = 1, uint32_t chipWord = 1, uint32_t debugFlags = 0) {
    host::BoardProfile profile = host::PlainProfile(heads, chipWord);
    profile.miniport.modes = {{340, 50, 60}};
    session.emplace(profile);
    session->miniport.SetOption("System.MmDebugFlags", debugFlags);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session->Load());
    for (uint32_t head = 0; head < heads; ++head)
      ASSERT_TRUE(session->EnableHead(head, host::Mode(340, 50, bits)) && session->heads[head]->EnableSurface());
  }
  void TearDown() override {
    if (!session) return;
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
  bool Assert(uint32_t head, BOOL enable) {
    return session->driver->DrvAssertMode(session->heads[head]->Pdev(), enable);
  }

  std::optional<Session> session;
  std::mt19937 random{3};
};

}  // namespace

TEST_F(DeviceBitmaps, AreTakenWhenTheyAreWorthIt) {
  ASSERT_NO_FATAL_FAILURE(Start(8));
  host::Display& display = *session->heads[0];
  // Sizes that are taken always, by drivers with a desktop of more than 4064 pixels, and never.
  constexpr struct { LONG width, height; bool isTaken, isTakenByLarge; } kSizes[] = {
      {8, 8, false, false},  {9, 8, true, true},     {256, 16, false, false}, {256, 17, true, true},
      {4064, 9, true, true}, {4065, 9, false, true}, {9, 4065, false, true},  {8161, 9, false, false},
  };
  const PFN_DrvBitBlt entry = DdiSlotTable.BitBlt;
  for (const bool isLarge : {false, true}) {
    DdiSlotTable.BitBlt = isLarge ? OversizeBitBlt : DrvBitBlt;
    for (const auto& size : kSizes) {
      EXPECT_EQ(host::Bitmap(display, size.width, size.height).IsDrivers(), isLarge ? size.isTakenByLarge : size.isTaken)
          << size.width << " x " << size.height;
    }
  }
  for (const SIZEL size : {SIZEL{4100, 30}, SIZEL{20, 4070}}) {
    for (int i = 0; i < 2; ++i) {  // the second one gets what the first one leaves
      Twin wide(display, size.cx, size.cy);
      EXPECT_EQ(wide.Difference(), "") << "new";
      wide.Draw(random);
      DriveOut(session->Pdev());
      EXPECT_EQ(wide.Difference(), "");
      CDevLockGuard lock(session->Pdev());
      EXPECT_TRUE(DevBitmapRestore(wide.Surface()));
    }
  }
  DdiSlotTable.BitBlt = entry;
  EXPECT_FALSE(session->driver->DrvCreateDeviceBitmap(display.Pdev(), {0, 100}, BMF_8BPP));
  EXPECT_FALSE(session->driver->DrvCreateDeviceBitmap(display.Pdev(), {64, 64}, BMF_16BPP));
  // Nothing is left of one that the engine refuses.
  for (uint32_t k = 1; k <= 3; ++k) {
    host::RefuseAllocation(k);
    host::Bitmap bitmap(display, 64, 64);
    host::RefuseAllocation(0);
  }
}

TEST_F(DeviceBitmaps, KeepTheirPictureWhereverItLies) {
  constexpr struct { uint32_t bits, chipWord, debugFlags; } kBoards[] = {{8, 0x0001, 0}, {32, 0x0401, 0}, {16, 0x0001, 1}};
  for (const auto& board : kBoards) {
    SCOPED_TRACE(board.bits);
    ASSERT_NO_FATAL_FAILURE(Start(board.bits, 1, board.chipWord, board.debugFlags));
    CPdev* pdev = session->Pdev();
    {
      Twin small(*session->heads[0], 9, 8), icon(*session->heads[0], 32, 32), large(*session->heads[0], 300, 70);
      Twin* const all[] = {&small, &icon, &large};
      const auto draw = [&] {
        for (Twin* twin : all) twin->Draw(random);
      };
      const auto expectSame = [&](const char* when) {
        for (Twin* twin : all) EXPECT_EQ(twin->Difference(), "") << when;
      };
      for (Twin* twin : all) EXPECT_EQ(twin->Difference(), "") << "new";
      draw();
      // A picture that can't be saved stays.
      for (uint32_t k = 1; k <= 3; ++k) {
        CDevLockGuard lock(pdev);
        host::RefuseAllocation(k);
        EXPECT_FALSE(DevBitmapEvictToDib(large.Surface())) << k;
        host::RefuseAllocation(0);
        EXPECT_FALSE(large.IsEvicted());
      }
      draw();
      DriveOut(pdev);
      for (Twin* twin : all) EXPECT_TRUE(twin->IsEvicted());
      expectSame("evicted");
      draw();
      {
        CDevLockGuard lock(pdev);
        if (board.debugFlags) {
          host::RefuseAllocation(2);  // the way to the new memory
          DevBitmapRestore(large.Surface());
          host::RefuseAllocation(0);
        }
        // The last one drawn on comes first, and gets another place than it had.
        for (Twin* twin : {&large, &icon, &small}) EXPECT_TRUE(DevBitmapRestore(twin->Surface()));
      }
      for (Twin* twin : all) EXPECT_FALSE(twin->IsEvicted());
      draw();
      expectSame("restored");

      // While another program has the board.
      host::RefuseAllocation(1);
      EXPECT_FALSE(Assert(0, FALSE));
      host::RefuseAllocation(0);
      draw();
      ASSERT_TRUE(Assert(0, FALSE));
      draw();
      expectSame("disabled");
      ASSERT_TRUE(Assert(0, TRUE));
      draw();
      expectSame("enabled again");
    }
    TearDown();
    session.reset();
  }
}

// Memory is refused at every point, once or from there on.
TEST_F(DeviceBitmaps, KeepTheirPictureThroughAnyRefusal) {
  for (const uint32_t debugFlags : {0u, 1u}) {  // 1: no window for the CPU
    ASSERT_NO_FATAL_FAILURE(Start(32, 1, 1, debugFlags));
    CPdev* pdev = session->Pdev();
    for (const uint32_t times : {1u, 1000u}) {
      Twin twin(*session->heads[0], 100, 60);
      bool wasRefused = true;
      for (uint32_t k = 1; wasRefused; ++k) {
        SCOPED_TRACE(testing::Message() << k << ", " << times << " times, " << debugFlags);
        wasRefused = false;
        const auto refusing = [&](auto act) {
          CDevLockGuard lock(pdev);
          host::RefuseAllocation(k, times);
          const bool done = act();
          wasRefused |= host::AllocationsAsked() >= k;
          host::RefuseAllocation(0);
          return done;
        };
        twin.Draw(random, 3);
        const bool isEvicted = refusing([&] { return DevBitmapEvictToDib(twin.Surface()) != nullptr; });
        EXPECT_EQ(twin.IsEvicted(), isEvicted);
        ASSERT_EQ(twin.Difference(), "") << "evicted";
        twin.Draw(random, 3);
        if (!twin.IsEvicted()) {
          CDevLockGuard lock(pdev);
          ASSERT_TRUE(DevBitmapEvictToDib(twin.Surface()));
        }
        const bool isRestored = refusing([&] { return DevBitmapRestore(twin.Surface()) != FALSE; });
        EXPECT_EQ(twin.IsEvicted(), !isRestored);
        ASSERT_EQ(twin.Difference(), "") << "restored";
        CDevLockGuard lock(pdev);
        ASSERT_TRUE(DevBitmapRestore(twin.Surface()));
      }
    }
    TearDown();
    session.reset();
  }
}

// Another program has the board, and its memory.
TEST_F(DeviceBitmaps, OfADisabledDeviceAreDrawnOnAndItsDesktopIsNot) {
  ASSERT_NO_FATAL_FAILURE(Start(32));
  Twin twin(*session->heads[0], 100, 40);
  twin.Draw(random);
  SURFOBJ& desktop = *session->heads[0]->Surface();
  const CDevSurface& primary = session->Pdev()->draw2d->primary;
  const host::ImageWords place = {primary.EngineAddress(), primary.layout.widthFormat, primary.layout.heightDepth};
  ASSERT_TRUE(Assert(0, FALSE));
  const std::vector<uint32_t> before = session->board.ReadPixels(place, 0, 0, 340, 50);

  const CPrimaryDmaBuffer* ring = session->Pdev()->commandRing;
  const uint32_t* write = ring->write;
  host::Canvas canvas(desktop);
  host::Bitmap plain(100, 40, BMF_32BPP), pattern(8, 8, BMF_32BPP), mask(100, 40, BMF_1BPP);
  host::Brush white(0xFFFFFF), colours(pattern), hatch(host::Hatch::Cross, 0xFF, 0);
  host::Font font({.height = 15});
  host::Path path;
  path.MoveTo({0, 0});
  path.LineTo({{90 * 16, 30 * 16}, {20 * 16, 40 * 16}});
  const RECTL to = {10, 5, 110, 45}, all = {0, 0, 100, 40};
  for (SURFOBJ* source : {twin.taken.Object(), plain.Object(), &desktop}) {
    EXPECT_TRUE(canvas.Copy(to, *source, {0, 0}));
    EXPECT_TRUE(canvas.Blt(to, source, {0, 0}, &white, 0x5A66));
    EXPECT_TRUE(canvas.Stretch(to, *source, {0, 0, 50, 20}));
    EXPECT_TRUE(canvas.CopyWithout(1, to, *source, all));
    EXPECT_TRUE(canvas.Blend(to, *source, all, {AC_SRC_OVER, 0, 100, 0}));
  }
  for (host::Brush* brush : {&white, &colours, &hatch}) EXPECT_TRUE(canvas.Fill(to, *brush) && canvas.Fill(to, *brush, 0x5A));
  EXPECT_TRUE(canvas.Fill(to, white, 0));
  EXPECT_TRUE(canvas.Line({1, 1}, {90, 30}, 0xFFFFFF));
  EXPECT_TRUE(canvas.Stroke(path, host::Pen(0xFFFFFF)));
  EXPECT_TRUE(canvas.Text({5, 5}, u"Nobody", font, {.colour = 0xFFFFFF}));
  EXPECT_EQ(ring->write, write);
  EXPECT_EQ(session->board.ReadPixels(place, 0, 0, 340, 50), before);

  twin.Draw(random);
  EXPECT_EQ(twin.Difference(), "");
  ASSERT_TRUE(Assert(0, TRUE));
}

// The board still draws on what is deleted.
TEST_F(DeviceBitmaps, LeaveTheirMemoryClean) {
  ASSERT_NO_FATAL_FAILURE(Start(32));
  host::Display& display = *session->heads[0];
  host::Brush white(0xFFFFFF);
  uint32_t address = 0;
  for (int i = 0; i < 5; ++i) {
    Twin next(display, 200, 100);
    EXPECT_TRUE(!i || next.Surface()->EngineAddress() == address);
    address = next.Surface()->EngineAddress();
    next.Draw(random, 5);
    EXPECT_EQ(next.Difference(), "");
    for (int fill = 0; fill < 20; ++fill) host::Canvas(next.taken).Fill({0, 0, 200, 100}, white, 0x5A);
  }
  // The next one comes back from system memory.
  Twin restored(display, 200, 100);
  restored.Draw(random, 5);
  CDevLockGuard lock(session->Pdev());
  ASSERT_TRUE(DevBitmapEvictToDib(restored.Surface()));
  {
    Twin last(display, 200, 100);
    EXPECT_EQ(last.Surface()->EngineAddress(), address);
    for (int fill = 0; fill < 21; ++fill) host::Canvas(last.taken).Fill({0, 0, 200, 100}, white, 0x5A);
  }
  ASSERT_TRUE(DevBitmapRestore(restored.Surface()));
  EXPECT_EQ(restored.Surface()->EngineAddress(), address);
  EXPECT_EQ(restored.Difference(), "");
}

// The CPU has a copy of a small bitmap until somebody draws on it.
TEST_F(DeviceBitmaps, AreReadAsTheyAreAfterTheFirstCall) {
  ASSERT_NO_FATAL_FAILURE(Start(32));
  host::Bitmap bitmap(*session->heads[0], 20, 20), read(20, 20, BMF_32BPP);
  ASSERT_TRUE(bitmap.IsDrivers());
  RECTL all = {0, 0, 20, 20};
  POINTL start = {0, 0};
  host::Brush white(0xFFFFFF);
  EXPECT_TRUE(DdiCallExecute(DdiBitBlt(bitmap.Object(), nullptr, nullptr, nullptr, nullptr, &all, nullptr, nullptr,
                                       white.For(bitmap), nullptr, 0xF0F0)));
  EXPECT_TRUE(DdiCallExecute(DdiCopyBits(read.Object(), bitmap.Object(), nullptr, nullptr, &all, &start)));
  EXPECT_EQ(read.Pixel(7, 9), 0xFFFFFFu);
}

// Two surfaces that don't fit into the aperture together. Only their layouts say that they are so large.
TEST_F(DeviceBitmaps, OneOfTwoVeryLargeOnesStepsAside) {
  ASSERT_NO_FATAL_FAILURE(Start(32));
  Twin source(*session->heads[0], 1024, 20), target(*session->heads[0], 1024, 20);
  source.Draw(random);
  for (Twin* twin : {&source, &target}) LayoutSetHeightDepth(&twin->Surface()->layout, 12000, 1);
  EXPECT_TRUE(host::Canvas(target.taken).Copy({0, 0, 1024, 20}, source.taken, {0, 0}));
  EXPECT_FALSE(source.IsEvicted() || target.IsEvicted());
  EXPECT_EQ(source.Difference(), "");
  EXPECT_EQ(host::Difference(*host::Read(target.taken), *host::Read(source.taken)), "");
}

// Somebody else takes the head's memory, and changes its mode, while a program draws.
TEST_F(DeviceBitmaps, SurviveWhatOtherThreadsDo) {
  ASSERT_NO_FATAL_FAILURE(Start(32, 2));
  Twin first(*session->heads[0], 100, 60), second(*session->heads[1], 100, 60);
  std::atomic<bool> isOver = false;
  std::thread other([&] {
    for (int i = 0; i < 4; ++i) {
      DriveOut(session->Pdev(1));
      EXPECT_TRUE(Assert(1, FALSE));
      EXPECT_TRUE(Assert(1, TRUE));
      CDevLockGuard lock(session->Pdev(1));
      EXPECT_TRUE(DevBitmapRestore(second.Surface()));
    }
    isOver = true;
  });
  do {
    first.Draw(random, 4);
    second.Draw(random, 4);
  } while (!isOver);
  other.join();
  EXPECT_EQ(first.Difference(), "");
  EXPECT_EQ(second.Difference(), "");
}

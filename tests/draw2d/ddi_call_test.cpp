// Calls that the graphics engine carries out on the device's own surfaces.
#include "driver/draw2d/ddi_call.h"

#include <random>

#include "driver/core/entries.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/surface_bind.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/surfaces.h"

namespace {

// A surface as the graphics engine sees it.
class DrawnSurface {
 public:
  // The driver's surface comes first, because the engine's handle is made from its address. A
  // constructor can't report failure, so one without memory aborts. Only blits and copies are
  // hooked; the engine does other drawing by itself.
  DrawnSurface(CPdev* pdev, LONG width, LONG height) {
    const SIZEL size = {width, height};
    if (!DevSurfaceAllocate(&surface, pdev, &size, TRUE)) std::abort();
    handle_ = EngCreateDeviceSurface(HandleOf(&surface), size, pdev->bitmapFormat);
    EngAssociateSurface(handle_, pdev->hdev, HOOK_BITBLT | HOOK_COPYBITS);
    object = EngLockSurface(handle_);
  }
  // The order matters: the engine's object refers to `surface` by its handle, so it is unlocked
  // and deleted before the memory behind it goes.
  ~DrawnSurface() {
    EngUnlockSurface(object);
    EngDeleteSurface(handle_);
    SurfReleaseResources(&surface);
  }

  // The engine holds a handle to this member, so a DrawnSurface has to stay where it was built. A
  // test that replaces one keeps it in a unique_ptr.
  CDevSurface surface;
  SURFOBJ* object;

 private:
  HSURF handle_;
};

class DdiCallTest : public testing::Test {
 protected:
  void SetUp() override { pdev->context2d.flags &= ~kDisabled2d; }
  // Reads the board's memory by address and layout, past the engine's mapping, so a test sees what
  // really arrived there.
  std::vector<uint32_t> Pixels(const DrawnSurface& drawn) {
    const SurfaceLayout& layout = drawn.surface.layout;
    const SIZEL& size = drawn.object->sizlBitmap;
    return session.session.board.ReadPixels({drawn.surface.EngineAddress(), layout.widthFormat, layout.heightDepth}, 0,
                                            0, size.cx, size.cy);
  }

  // Declared before `pdev`, which is initialised from it.
  SurfaceSession session{host::PlainProfile(), {{"DisplayDriver.SyncDrawingRateAuto", 0}}};
  CPdev* pdev = session.pdev;
};

// A blit that the 2D engine could do by itself.
BOOL Fill(const DrawnSurface& drawn, RECTL to, uint32_t colour, ROP4 rop4 = 0xF0F0) {
  // The brush and the by-value rectangle live until the return, so the pointers put into the call
  // stay good while it is executed. 0xF0F0 paints the brush; 0x5555 ignores it and inverts the
  // target.
  host::Brush brush(colour);
  return DdiCallExecute(DdiBitBlt(drawn.object, nullptr, nullptr, nullptr, nullptr, &to, nullptr, nullptr,
                                  brush.For(*drawn.object), nullptr, rop4));
}

}  // namespace

// Sixty random calls go both to a surface on the board and to a plain bitmap. The pixels are
// compared only at the end, so an early error has to survive later drawing to be seen.
TEST_F(DdiCallTest, SurfacesGetWhatPlainBitmapsGet) {
  constexpr LONG kWidth = 150, kHeight = 70;
  std::mt19937 random(7 + Given("SEED"));
  const auto below = [&](LONG limit) { return static_cast<LONG>(random() % limit); };
  DrawnSurface drawn(pdev, kWidth, kHeight);
  host::Bitmap plain(kWidth, kHeight, BMF_32BPP), picture(40, 40, BMF_32BPP);
  for (ULONG i = 0; i < picture->cjBits; ++i) picture.Bytes()[i] = static_cast<uint8_t>(random());
  host::Canvas onBoard(*drawn.object), onPlain(plain);
  host::Brush black(host::MakeRgb(0, 0, 0));
  const RECTL all = {0, 0, kWidth, kHeight};
  ASSERT_TRUE(onBoard.Fill(all, black) && onPlain.Fill(all, black));
  for (int i = 0; i < 60; ++i) {
    const LONG x = below(kWidth), y = below(kHeight);
    // Never empty and never outside: for x = 149, below(1) is 0 and the right edge is 150.
    const RECTL to = {x, y, x + 1 + below(kWidth - x), y + 1 + below(kHeight - y)};
    // Rows 30 to 34 lie in neither rectangle, so they have to stay black through all sixty calls.
    const std::vector<RECTL> clip = {{0, 0, 1 + below(kWidth), 30}, {10, 35, kWidth, kHeight}};
    onBoard.SetClip(clip);
    onPlain.SetClip(clip);
    host::Brush brush(host::MakeRgb(below(256), below(256), below(256)));
    const POINTL from = {below(20), below(20)};
    // May reach past the edge, up to column 169 for x = 149. The clip has to cut it off.
    const RECTL small = {x, y, x + 20, y + 20};
    switch (i % 3) {
      case 0:
        // Even rounds paint and odd ones XOR: i = 0 uses 0xF0, i = 3 uses 0x5A. XOR depends on the
        // pixels already there, so it carries earlier mistakes along.
        ASSERT_TRUE(onBoard.Fill(to, brush, i & 1 ? 0x5A : 0xF0) && onPlain.Fill(to, brush, i & 1 ? 0x5A : 0xF0));
        break;
      case 1: ASSERT_TRUE(onBoard.Copy(small, picture, from) && onPlain.Copy(small, picture, from)); break;
      // Source and target are the same surface and may overlap, so a copy in the wrong order would
      // read pixels it has already written.
      case 2: ASSERT_TRUE(onBoard.Copy(small, *drawn.object, from) && onPlain.Copy(small, plain, from)); break;
    }
  }
  const std::vector<uint32_t> pixels = Pixels(drawn);
  for (LONG y = 0; y < kHeight; ++y)
    for (LONG x = 0; x < kWidth; ++x) ASSERT_EQ(pixels[y * kWidth + x], plain.Pixel(x, y)) << x << ", " << y;
}

// The engine's drawing before a call, and after it.
TEST_F(DdiCallTest, TheBoardsWorkIsWaitedFor) {
  auto drawn = std::make_unique<DrawnSurface>(pdev, 64, 32);
  const auto fill = [&](uint32_t colour, uint32_t rows) {
    // The target is bound first, because the packet names the slot it gets. The size packs rows
    // above columns: 32 rows of 64 give 0x200040. The kick doesn't wait, so the fill may still be
    // pending on return.
    BindTarget(&drawn->surface);
    pdev->commandRing->Emit<kPktControl, kPktColour, kPktDestination, kPktDraw>(drawn->surface.targetSlot | 0xC0,
                                                                                colour, 0, rows << 16 | 64);
    pdev->commandRing->MarkedKick();
  };
  fill(0x123456, 32);
  // Inverting reads the target, so the result is right only if the first fill is done by then. The
  // next fill covers rows 0 to 7; row 8, at index 512, still shows the inverted colour.
  ASSERT_TRUE(Fill(*drawn, {0, 0, 64, 32}, 0, 0x5555));
  fill(0xABCDEF, 8);
  const std::vector<uint32_t> pixels = Pixels(*drawn);
  EXPECT_EQ(pixels[0], 0xABCDEFu);
  EXPECT_EQ(pixels[64 * 8], ~0x123456u);

  // Memory changes hands while the board still draws on it.
  const uint32_t address = drawn->surface.EngineAddress();
  fill(0x123456, 32);
  drawn.reset();
  drawn = std::make_unique<DrawnSurface>(pdev, 64, 32);
  ASSERT_EQ(drawn->surface.EngineAddress(), address);
  ASSERT_TRUE(Fill(*drawn, {0, 0, 64, 32}, 0xFFFFFF));
  session.session.board.Run();
  EXPECT_EQ(Pixels(*drawn)[0], 0xFFFFFFu);

  // What the engine has had in view for a while may have changed since.
  const auto first = [&] {
    // Each call takes one mapping and leaves it, so the second call finds the surface mapped
    // already and still has to wait for the fill in between. The two unmaps below balance them.
    return *static_cast<const uint32_t*>(DevSurfaceMapForEngine(&drawn->surface, FALSE)->pvScan0);
  };
  EXPECT_EQ(first(), 0xFFFFFFu);
  fill(0x777777, 32);
  EXPECT_EQ(first(), 0x777777u);
  for (int i = 0; i < 2; ++i) DevSurfaceUnmapForEngine(&drawn->surface);

  // An idle board gets no word.
  pdev->commandRing->Kick();
  ASSERT_TRUE(Fill(*drawn, {0, 0, 4, 4}, 0));
  // The fill before this may still have had something to wait for. After it the board is idle, so
  // the next one must leave the write pointer alone.
  const uint32_t* write = pdev->commandRing->write;
  ASSERT_TRUE(Fill(*drawn, {0, 0, 4, 4}, 0));
  EXPECT_EQ(pdev->commandRing->write, write);
}

// Whatever comes of a call, nothing stays mapped or locked behind it.
TEST_F(DdiCallTest, EveryWayOutGivesBackWhatTheCallTook) {
  DrawnSurface drawn(pdev, 64, 32), other(pdev, 64, 32);
  host::Canvas canvas(*drawn.object);
  const RECTL all = {0, 0, 64, 32};
  pdev->context2d.useAccessGuard = 1;
  pdev->accelerationLevel = 5;  // the graphics engine copies, too
  // Run after every outcome. The lock depth stays at 1 rather than 0, and a view may remain on a
  // surface as long as nobody has it locked.
  const auto expectNothingTaken = [&](const char* call) {
    EXPECT_EQ(pdev->adapter->lockDepth, 1u) << call;  // the session's
    EXPECT_EQ(pdev->adapter->hardwareAccessCount, 0u) << call;
    for (const DrawnSurface* each : {&drawn, &other}) {
      EXPECT_EQ(each->surface.shadow, nullptr) << call;
      const ApertureView* view = each->surface.view;
      EXPECT_TRUE(!view || view->lockCount == 0) << call;
    }
  };

  // Refuses just the next allocation; the fill after the checks succeeds without any reset.
  host::RefuseAllocation(1);
  EXPECT_FALSE(Fill(drawn, all, 0));
  expectNothingTaken("no bitmap to show the target with");
  drawn.surface.flags |= kDevZero;
  ASSERT_TRUE(Fill(drawn, all, 0));
  EXPECT_EQ(drawn.surface.flags & kDevZero, 0u);
  expectNothingTaken("a fill");
  host::RefuseAllocation(1);
  EXPECT_FALSE(canvas.Copy(all, *other.object, {0, 0}));
  expectNothingTaken("no bitmap to show the source with");
  // One surface is source and target at once, so whatever is taken for either role has to be given
  // back.
  EXPECT_TRUE(canvas.Copy({8, 0, 64, 32}, *drawn.object, {0, 0}));
  expectNothingTaken("a copy inside one surface");

  pdev->context2d.flags |= kCallsRefused;
  EXPECT_FALSE(Fill(drawn, all, 0xFFFFFF));
  expectNothingTaken("a refused call");
  pdev->context2d.flags &= ~kCallsRefused;

  // The picture of an evicted surface is drawn on where it lies, also while the device is disabled.
  host::Bitmap away(64, 32, BMF_32BPP);
  // Evicted by hand: drawing has to follow the flag to this bitmap, which still belongs to the
  // test.
  drawn.surface.evictedDib = away.Object();
  drawn.surface.flags |= kDevEvicted;
  pdev->enabled = 0;
  pdev->context2d.flags |= kDisabled2d;
  EXPECT_TRUE(Fill(drawn, all, 0xFFFFFF));
  expectNothingTaken("an evicted surface");
  EXPECT_EQ(away.Pixel(5, 0), 0xFFFFFFu);
  drawn.surface.flags &= ~kDevEvicted;

  // Without the evicted flag a disabled device reports success and draws nothing. Pixel 5 is still
  // 0, which also shows that neither the refused call nor the evicted one reached the board's
  // memory.
  EXPECT_TRUE(Fill(drawn, all, 0xFFFFFF));
  expectNothingTaken("a disabled device");
  EXPECT_EQ(Pixels(drawn)[5], 0u);
  pdev->enabled = 1;
  pdev->context2d.useAccessGuard = 0;
}

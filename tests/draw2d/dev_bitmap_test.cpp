// Bitmaps that the driver keeps for the graphics engine. Whatever becomes of their memory, they hold what the engine's
// own bitmaps hold after the same calls.
#include "driver/draw2d/dev_bitmap.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <random>
#include <thread>

#include "driver/core/device_lock.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/device2d.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/drive_out.h"
#include "tests/session/session.h"

namespace {

// Two bitmaps of one size, one offered to the driver and one kept by the engine. Every call made
// through the class goes to both, so the engine's bitmap tells what the driver's should hold,
// wherever its memory is at the moment.
class Twin {
 public:
  Twin(host::Display& display, LONG width, LONG height)
      : taken(display, width, height),
        plain_(display, width, height, host::Keeper::Engine),
        source_(display, 40, 40, host::Keeper::Engine) {}

  // Only for bitmaps that the driver has taken; a size that it leaves to the engine has no surface
  // of the driver's.
  CDevSurface* Surface() { return DevSurfaceOf(taken.Object()); }
  bool IsEvicted() { return Surface()->flags & kDevEvicted; }
  // All random values of a call are chosen before the loop over the targets. Choosing them inside
  // would give the two bitmaps different calls.
  void Draw(std::mt19937& random, int calls = 12) {
    const auto below = [&](LONG limit) { return static_cast<LONG>(random() % limit); };
    const SIZEL size = plain_->sizlBitmap;
    // A step of 5 doesn't divide by a pixel's 2 or 4 bytes, so the changes wander through all byte
    // positions of a pixel.
    for (ULONG i = 0; i < source_->cjBits; i += 5) source_.Bytes()[i] = static_cast<uint8_t>(random());
    for (int i = 0; i < calls; ++i) {
      const LONG x = below(size.cx), y = below(size.cy);
      const RECTL to = {x, y, x + 1 + below(size.cx - x), y + 1 + below(size.cy - y)};
      const POINTL from = {below(20), below(20)};
      host::Brush brush(random() & 0xFFFFFF);
      constexpr uint32_t kRop3s[] = {0xF0, 0x00, 0x5A, 0x55};
      // Kinds 0 to 3 are fills with the operation of that index, 4 copies from the source and 5
      // copies within the target. Two of three calls are fills on average.
      const uint32_t kind = random() % 6;
      for (SURFOBJ* target : {taken.Object(), plain_.Object()}) {
        host::Canvas canvas(*target);
        if (kind < 4) EXPECT_TRUE(canvas.Fill(to, brush, kRop3s[kind]));
        else if (kind == 4) EXPECT_TRUE(canvas.Copy(to, source_, from));
        else EXPECT_TRUE(canvas.Copy(to, *target, from));
      }
    }
  }
  // The call also gets the target itself, so one that copies from its own surface reads the right
  // twin.
  void Make(const std::function<bool(host::Canvas&, SURFOBJ&)>& call) {
    for (SURFOBJ* target : {taken.Object(), plain_.Object()}) {
      host::Canvas canvas(*target);
      EXPECT_TRUE(call(canvas, *target));
    }
  }
  std::string Difference() { return host::Difference(*host::Read(taken), plain_); }

  host::Bitmap taken;

 private:
  host::Bitmap plain_, source_;
};

class DeviceBitmaps : public testing::Test {
 protected:
  // Options are set before the driver is loaded, and heads are enabled after it. A failed ASSERT
  // leaves only this function, so callers wrap it in ASSERT_NO_FATAL_FAILURE.
  void Start(uint32_t bits, uint32_t heads = 1, uint32_t chipWord = 1, uint32_t debugFlags = 0, bool hasRings = true) {
    host::BoardProfile profile = host::PlainProfile(heads, chipWord);
    if (!hasRings) profile.miniport.capabilities &= ~kCapManyChunks;  // pictures are saved and brought back by the CPU
    profile.miniport.modes = {{340, 50, 60}};
    session.emplace(profile);
    session->miniport.SetOption("System.MmDebugFlags", debugFlags);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session->Load());
    for (uint32_t head = 0; head < heads; ++head)
      ASSERT_TRUE(session->EnableHead(head, host::Mode(340, 50, bits)) && session->heads[head]->EnableSurface());
  }
  // Tests that go through several boards call this themselves and then reset the session, which
  // makes the fixture's own call do nothing. Bitmaps have to be gone before, or they would outlive
  // the driver and count as left behind.
  void TearDown() override {
    if (!session) return;
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
  // FALSE hands the board to another program and TRUE takes it back. The result is the driver's
  // own, as giving the board away can fail.
  bool Assert(uint32_t head, BOOL enable) {
    return session->driver->DrvAssertMode(session->heads[head]->Pdev(), enable);
  }

  std::optional<Session> session;
  std::mt19937 random{3 + Given("SEED")};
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
  // The driver tells the two kinds of desktop apart by the entry in this table. The table outlives
  // the test, so the entry is put back below.
  const PFN_DrvBitBlt entry = DdiSlotTable.BitBlt;
  for (const bool isLarge : {false, true}) {
    // A bitmap of 4065 x 9 is refused with DrvBitBlt and taken with OversizeBitBlt, while one 8161
    // wide is refused with both.
    DdiSlotTable.BitBlt = isLarge ? OversizeBitBlt : DrvBitBlt;
    for (const auto& size : kSizes) {
      EXPECT_EQ(host::Bitmap(display, size.width, size.height).IsDrivers(),
                isLarge ? size.isTakenByLarge : size.isTaken)
          << size.width << " x " << size.height;
    }
  }
  // Each is over 4064 in one direction, so these rely on OversizeBitBlt, which the last round
  // above has left in the table.
  for (const SIZEL size : {SIZEL{4100, 30}, SIZEL{20, 4070}}) {
    for (int i = 0; i < 2; ++i) {  // the second one gets what the first one leaves
      Twin wide(display, size.cx, size.cy);
      EXPECT_EQ(wide.Difference(), "") << "new";
      wide.Draw(random);
      DriveOut(session->Pdev());
      EXPECT_EQ(wide.Difference(), "");
      // Declared after the twin, so the lock is released before the twin is destroyed.
      CDevLockGuard lock(session->Pdev());
      EXPECT_TRUE(DevBitmapRestore(wide.Surface()));
    }
  }
  DdiSlotTable.BitBlt = entry;
  // Neither an empty size nor a format other than the display's is accepted.
  EXPECT_FALSE(session->driver->DrvCreateDeviceBitmap(display.Pdev(), {0, 100}, BMF_8BPP));
  EXPECT_FALSE(session->driver->DrvCreateDeviceBitmap(display.Pdev(), {64, 64}, BMF_16BPP));
  // Nothing is left of one that the engine refuses.
  for (uint32_t k = 1; k <= 3; ++k) {
    // Each round refuses another allocation on the way to a bitmap. Nothing is expected of the
    // bitmap itself; TearDown finds whatever a half-made one has left.
    host::RefuseAllocation(k);
    host::Bitmap bitmap(display, 64, 64);
    host::RefuseAllocation(0);
  }
}

TEST_F(DeviceBitmaps, KeepTheirPictureWhereverItLies) {
  constexpr struct { uint32_t bits, chipWord, debugFlags; bool hasRings; } kBoards[] = {
      {8, 0x0001, 0, true}, {32, 0x0401, 0, true}, {32, 0x0401, 0, false}, {16, 0x0001, 1, false}};
  for (const auto& board : kBoards) {
    SCOPED_TRACE(board.bits);
    ASSERT_NO_FATAL_FAILURE(Start(board.bits, 1, board.chipWord, board.debugFlags, board.hasRings));
    CPdev* pdev = session->Pdev();
    {
      // These live in a block of their own, so that they are deleted before the driver is unloaded
      // at the end of the round. The first has the smallest size that is taken.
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
        // Evicting and restoring are done under the device lock throughout these tests, while
        // ordinary drawing calls are made without it.
        CDevLockGuard lock(pdev);
        host::RefuseAllocation(k);
        // Failure is reported as null and has to leave the bitmap as it was: not evicted, and fit
        // to be drawn on by the next calls.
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
          // The result is left unchecked, since the refusal may or may not stop it. Either way the
          // loop below must succeed: restoring a bitmap that is already back also returns TRUE.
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
      // When a picture can't be saved, the device refuses to give the board away and stays
      // enabled. Drawing goes on as before, and the second attempt succeeds.
      EXPECT_FALSE(Assert(0, FALSE));
      host::RefuseAllocation(0);
      draw();
      ASSERT_TRUE(Assert(0, FALSE));
      draw();
      expectSame("disabled");
      ASSERT_TRUE(Assert(0, TRUE));
      draw();
      expectSame("enabled again");
      {
        CDevLockGuard lock(pdev);
        for (Twin* twin : all) EXPECT_TRUE(DevBitmapRestore(twin->Surface()));
      }
      draw();
      // The bitmaps outlive the desktop they were made for. They have to be evicted by this call
      // and remain usable from system memory.
      session->driver->DrvDisableSurface(session->heads[0]->Pdev());
      for (Twin* twin : all) EXPECT_TRUE(twin->IsEvicted());
      draw();
      expectSame("without a desktop");
    }
    TearDown();
    session.reset();
  }
}

// Memory is refused at every point, once or from there on.
TEST_F(DeviceBitmaps, KeepTheirPictureThroughAnyRefusal) {
  // Debug flag 1: no window for the CPU, which has to do it. Without its pools the driver asks for the smallest object.
  constexpr struct { uint32_t debugFlags; bool hasPools; } kCases[] = {{0, true}, {1, true}, {0, false}, {1, false}};
  for (const auto& [debugFlags, hasPools] : kCases) {
    // Hits the first allocation that loading makes. The driver has to load all the same.
    if (!hasPools) host::RefuseAllocation(1);
    ASSERT_NO_FATAL_FAILURE(Start(32, 1, 1, debugFlags, !debugFlags));
    CPdev* pdev = session->Pdev();
    // Once tests whether a single failure is undone properly; a thousand times also defeats any
    // second attempt with other memory.
    for (const uint32_t times : {1u, 1000u}) {
      if (!hasPools && times > 1) break;  // the way back into the board's memory takes some small objects
      Twin twin(*session->heads[0], 100, 60);
      bool wasRefused = true;
      // Moves the refusal one allocation further each round, until neither eviction nor restoring
      // asks for that many. If they took 2 and 3 allocations, rounds 1 to 3 would be hit and round
      // 4, without any refusal, would be the last.
      for (uint32_t k = 1; wasRefused; ++k) {
        SCOPED_TRACE(testing::Message() << k << ", " << times << " times, " << debugFlags);
        wasRefused = false;
        // Holds the lock while acting, and reads the number of allocations before lifting the
        // refusal. The flag is or-ed, because eviction may have been hit in a round where
        // restoring isn't.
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
        // The return value and the flag have to agree: a refused eviction leaves the bitmap on the
        // board, a successful one moves it.
        EXPECT_EQ(twin.IsEvicted(), isEvicted);
        ASSERT_EQ(twin.Difference(), "") << "evicted";
        twin.Draw(random, 3);
        // If the refusal stopped the eviction, it is repeated without one, so that restoring
        // always starts from system memory.
        if (!twin.IsEvicted()) {
          CDevLockGuard lock(pdev);
          ASSERT_TRUE(DevBitmapEvictToDib(twin.Surface()));
        }
        const bool isRestored = refusing([&] { return DevBitmapRestore(twin.Surface()) != FALSE; });
        EXPECT_EQ(twin.IsEvicted(), !isRestored);
        ASSERT_EQ(twin.Difference(), "") << "restored";
        CDevLockGuard lock(pdev);
        // Brings the bitmap back if the refused attempt didn't, so the next round starts on the
        // board again.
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
  // Taken while the desktop is still enabled. The board's memory can then be read directly,
  // without asking the driver.
  const host::ImageWords place = {primary.EngineAddress(), primary.layout.widthFormat, primary.layout.heightDepth};
  ASSERT_TRUE(Assert(0, FALSE));
  const std::vector<uint32_t> before = session->board.ReadPixels(place, 0, 0, 340, 50);

  const CPrimaryDmaBuffer* ring = session->Pdev()->commandRing;
  // Noted after the device is disabled. From here to the check below no call may put a word into
  // the ring, which belongs to a board in other hands.
  const uint32_t* write = ring->write;
  host::Canvas canvas(desktop);
  host::Bitmap plain(100, 40, BMF_32BPP), pattern(8, 8, BMF_32BPP), mask(100, 40, BMF_1BPP);
  host::Brush white(0xFFFFFF), colours(pattern), hatch(host::Hatch::Cross, 0xFF, 0);
  host::Font font({.height = 15});
  host::Path path;
  path.MoveTo({0, 0});
  // Path coordinates count sixteenths of a pixel, so this goes to (90, 30) and then to (20, 40).
  path.LineTo({{90 * 16, 30 * 16}, {20 * 16, 40 * 16}});
  const RECTL to = {10, 5, 110, 45}, all = {0, 0, 100, 40};
  // The source may be the driver's bitmap, the engine's, or the disabled desktop itself. Calls
  // report success in each case, though nothing reaches the screen.
  for (SURFOBJ* source : {twin.taken.Object(), plain.Object(), &desktop}) {
    EXPECT_TRUE(canvas.Copy(to, *source, {0, 0}));
    EXPECT_TRUE(canvas.Blt(to, source, {0, 0}, &white, 0x5A66));
    EXPECT_TRUE(canvas.Stretch(to, *source, {0, 0, 50, 20}));
    EXPECT_TRUE(canvas.CopyWithout(1, to, *source, all));
    EXPECT_TRUE(canvas.Blend(to, *source, all, {AC_SRC_OVER, 0, 100, 0}));
  }
  for (host::Brush* brush : {&white, &colours, &hatch})
    EXPECT_TRUE(canvas.Fill(to, *brush) && canvas.Fill(to, *brush, 0x5A));
  EXPECT_TRUE(canvas.Fill(to, white, 0));
  EXPECT_TRUE(canvas.Line({1, 1}, {90, 30}, 0xFFFFFF));
  EXPECT_TRUE(canvas.Stroke(path, host::Pen(0xFFFFFF)));
  EXPECT_TRUE(canvas.Text({5, 5}, u"Nobody", font, {.colour = 0xFFFFFF}));
  // Nor is anything read of it, or of memory that should have held it on the way.
  for (const ULONG format : {BMF_24BPP, BMF_32BPP}) {
    // The desktop has 32 bits, so the first format needs a conversion on the way and the second
    // doesn't. Both have to give zeros.
    host::Bitmap read(100, 40, format);
    EXPECT_TRUE(host::Canvas(read).Copy(all, desktop, {0, 0}));
    EXPECT_TRUE(std::all_of(read.Bytes(), read.Bytes() + read->cjBits, [](uint8_t byte) { return byte == 0; }))
        << format;
  }
  EXPECT_EQ(ring->write, write);
  EXPECT_EQ(session->board.ReadPixels(place, 0, 0, 340, 50), before);

  // Unlike the desktop, the bitmap takes drawing while the device is disabled and has to keep it.
  twin.Draw(random);
  EXPECT_EQ(twin.Difference(), "");
  ASSERT_TRUE(Assert(0, TRUE));
}

// The board still draws on what is deleted.
TEST_F(DeviceBitmaps, LeaveTheirMemoryClean) {
  for (const bool isByCpu : {false, true}) {
    ASSERT_NO_FATAL_FAILURE(Start(32));
    host::Display& display = *session->heads[0];
    host::Brush white(0xFFFFFF);
    const auto fill = [&](Twin& twin) {
      // An odd number of XORs with white leaves the picture inverted rather than as it was. So
      // many also keep the board busy when the twin is deleted right after.
      for (int i = 0; i < 21; ++i) host::Canvas(twin.taken).Fill({0, 0, 200, 100}, white, 0x5A);
    };
    uint32_t address = 0;
    for (int i = 0; i < 5; ++i) {
      Twin next(display, 200, 100);
      // Each bitmap has to get the place of the one just deleted. Otherwise the comparison below
      // would say nothing about leftovers or late fills; the first has no predecessor to compare
      // with.
      EXPECT_TRUE(!i || next.Surface()->EngineAddress() == address);
      address = next.Surface()->EngineAddress();
      next.Draw(random, 5);
      EXPECT_EQ(next.Difference(), "");
      fill(next);
    }
    // The next one comes back from system memory.
    Twin restored(display, 200, 100);
    restored.Draw(random, 5);
    CDevLockGuard lock(session->Pdev());
    // Frees the place on the board, which `last` then takes, draws on and gives up again while its
    // fills may still be pending. The restored picture has to land there after them.
    ASSERT_TRUE(DevBitmapEvictToDib(restored.Surface()));
    {
      Twin last(display, 200, 100);
      EXPECT_EQ(last.Surface()->EngineAddress(), address);
      fill(last);
    }
    // Set just for the restoring, so the CPU has to carry the picture back. It is cleared again
    // before anything else uses the surface.
    if (isByCpu) restored.Surface()->flags |= kDevOversize;  // the engine can't reach those
    ASSERT_TRUE(DevBitmapRestore(restored.Surface()));
    restored.Surface()->flags &= ~kDevOversize;
    EXPECT_EQ(restored.Surface()->EngineAddress(), address);
    EXPECT_EQ(restored.Difference(), "");
  }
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
  // Reads straight after the fill. A copy held by the CPU from before the fill would still show
  // the old pixels here.
  EXPECT_TRUE(DdiCallExecute(DdiCopyBits(read.Object(), bitmap.Object(), nullptr, nullptr, &all, &start)));
  EXPECT_EQ(read.Pixel(7, 9), 0xFFFFFFu);
}

// There are copies for some of them only. Later ones take those of the first.
TEST_F(DeviceBitmaps, KeepTheirPixelsWhenOthersGetTheirCopies) {
  ASSERT_NO_FATAL_FAILURE(Start(32));
  host::Bitmap source(12, 12, BMF_32BPP);
  std::vector<std::unique_ptr<host::Bitmap>> bitmaps;
  // Three more than there are slots, so the last ones have to take over copies that earlier
  // bitmaps had.
  for (uint32_t i = 0; i < COffscreenRing::kSlots + 3; ++i) {
    bitmaps.push_back(std::make_unique<host::Bitmap>(*session->heads[0], 12, 12));
    // Each bitmap gets a number of its own, from 1 up, so neither untouched memory nor another's
    // pixels can pass for it. The source is filled anew each round, so the copy must be done with
    // it on return.
    std::fill_n(reinterpret_cast<uint32_t*>(source.Bytes()), 12 * 12, i + 1);
    ASSERT_TRUE(host::Canvas(*bitmaps[i]).Copy({0, 0, 12, 12}, source, {0, 0}));
  }
  for (uint32_t i = 0; i < bitmaps.size(); ++i) EXPECT_EQ(host::Read(*bitmaps[i])->Pixel(5, 7), i + 1);
}

// A surface may be drawn on by way of another one that shares its memory.
TEST_F(DeviceBitmaps, MayBorrowTheirMemory) {
  ASSERT_NO_FATAL_FAILURE(Start(16));
  CPdev* pdev = session->Pdev();
  host::Bitmap owner(*session->heads[0], 100, 40);
  CDevSurface& lender = *DevSurfaceOf(owner.Object());
  {
    CDevLockGuard lock(pdev);
    CDevBitmap guest;
    constexpr uint32_t kFormat = 0x3F000000, kKind = 0x70000;
    // A case changes one word of the lender's layout: the bits in `mask` are cleared, then `bits`
    // are set. With a mask of 0 bits are only added. `isForced` is passed on to the call, and
    // `isTaken` is the answer expected.
    struct {
      const char* what;
      uint32_t SurfaceLayout::* word;
      uint32_t mask, bits;
      bool isForced, isTaken;
    } const kCases[] = {
        {"rows without tiles", &SurfaceLayout::widthFormat, kKind, 0x10000, true, false},
        {"another level of detail", &SurfaceLayout::heightDepth, 0, 0x10000000, true, false},
        {"deeper pixels", &SurfaceLayout::widthFormat, kFormat, 0x32000000, false, false},
        {"system memory", &SurfaceLayout::placement, 3, 2, true, false},
        {"pixels under a texture's name", &SurfaceLayout::widthFormat, kFormat | kKind, 0x28020000, false, true},
    };
    // Only the last case is accepted, so the guest is attached when the loop ends. The refused
    // ones before it must leave it fit for another attempt.
    for (const auto& test : kCases) {
      SurfaceLayout layout = lender.layout;
      layout.*test.word = (layout.*test.word & ~test.mask) | test.bits;
      EXPECT_EQ(DevSurfaceAttachAllocation(&guest, pdev, &lender, layout, FALSE, test.isForced) != FALSE, test.isTaken)
          << test.what;
    }
    EXPECT_EQ(guest.EngineAddress(), lender.EngineAddress());
    // The memory belongs to the lender, so the guest can't be driven out of it.
    EXPECT_EQ(DevBitmapEvictToDib(&guest), nullptr);
    // Clears the lender's pixels too, as both have one memory. The zero read from the owner at the
    // end depends on this.
    DevSurfaceClear(&guest);
    const HSURF handle = EngCreateDeviceSurface(HandleOf(&guest), {100, 40}, pdev->bitmapFormat);
    ASSERT_TRUE(EngAssociateSurface(handle, pdev->hdev, pdev->hooks));
    SURFOBJ* object = EngLockSurface(handle);
    host::Brush white(0xFFFFFF);
    EXPECT_TRUE(host::Canvas(*object).Fill({5, 5, 10, 10}, white));
    EngUnlockSurface(object);
    // The engine's surface goes before the guest it refers to. Releasing the guest ends the loan
    // but leaves the memory to the owner, which is read afterwards.
    EngDeleteSurface(handle);
    SurfReleaseResources(&guest);
    EXPECT_FALSE(guest.block || guest.flags & kDevBorrowed);
  }
  // The right edge is exclusive: the fill of {5, 5, 10, 10} reaches column 9, so column 5 is white
  // in 16 bits and column 10 is still clear.
  EXPECT_EQ(host::Read(owner)->Pixel(5, 5), 0xFFFFu);
  EXPECT_EQ(host::Read(owner)->Pixel(10, 5), 0u);
}

// Two surfaces that don't fit into the aperture together. Only their layouts say that they are so large.
TEST_F(DeviceBitmaps, OneOfTwoVeryLargeOnesStepsAside) {
  ASSERT_NO_FATAL_FAILURE(Start(32));
  // One that would leave nothing to others isn't taken, and the device can leave the board as if nobody had asked.
  EXPECT_FALSE(session->driver->DrvCreateDeviceBitmap(session->heads[0]->Pdev(), {4000, 4000}, BMF_32BPP));
  EXPECT_TRUE(Assert(0, FALSE) && Assert(0, TRUE));
  Twin source(*session->heads[0], 1024, 20), target(*session->heads[0], 1024, 20);
  source.Draw(random);
  // Done after drawing, and only to the layouts: 1024 pixels of 4 bytes in 12000 rows come to
  // about 49 million bytes each, while just 20 rows are ever used.
  for (Twin* twin : {&source, &target}) LayoutSetHeightDepth(&twin->Surface()->layout, 12000, 1);
  EXPECT_TRUE(host::Canvas(target.taken).Copy({0, 0, 1024, 20}, source.taken, {0, 0}));
  // Making room in the aperture must not cost either bitmap its place on the board.
  EXPECT_FALSE(source.IsEvicted() || target.IsEvicted());
  EXPECT_EQ(source.Difference(), "");
  EXPECT_EQ(host::Difference(*host::Read(target.taken), *host::Read(source.taken)), "");
}

// A call has begun, and waits for the lock of somebody who drives its surface out.
TEST_F(DeviceBitmaps, MayBeDrivenOutWhileACallWaits) {
  ASSERT_NO_FATAL_FAILURE(Start(32));
  Twin twin(*session->heads[0], 100, 60);
  host::Bitmap pattern(8, 8, BMF_32BPP);
  for (ULONG i = 0; i < pattern->cjBits; ++i) pattern.Bytes()[i] = static_cast<uint8_t>(random());
  host::Brush red(0xFF), tiles(pattern), lines(host::Hatch::Cross, 0xFF00, 0xFF);
  host::Font font({.height = 15});
  const RECTL to = {10, 5, 90, 55};
  // Each call gets the surface it draws on as well, because several of them read from it, so both
  // their source and their target move during the wait.
  const std::function<bool(host::Canvas&, SURFOBJ&)> calls[] = {
      [&](host::Canvas& canvas, SURFOBJ&) { return canvas.Fill(to, red, 0x5A); },
      [&](host::Canvas& canvas, SURFOBJ&) { return canvas.Fill(to, tiles); },
      [&](host::Canvas& canvas, SURFOBJ&) { return canvas.Fill(to, lines); },
      [&](host::Canvas& canvas, SURFOBJ&) { return canvas.Fill(to, red, 0); },
      [&](host::Canvas& canvas, SURFOBJ&) { return canvas.Copy(to, pattern, {0, 0}); },
      [&](host::Canvas& canvas, SURFOBJ& self) { return canvas.Copy(to, self, {3, 4}); },
      [&](host::Canvas& canvas, SURFOBJ& self) { return canvas.Blt(to, &self, {12, 1}, &tiles, 0xE2E2); },
      [&](host::Canvas& canvas, SURFOBJ& self) { return canvas.CopyWithout(0xFF, to, self, {0, 0, 80, 50}); },
      [&](host::Canvas& canvas, SURFOBJ& self) { return canvas.Stretch(to, self, {0, 0, 20, 50}); },
      [&](host::Canvas& canvas, SURFOBJ&) { return canvas.Line({2, 3}, {95, 40}, 0xFFFFFF); },
      [&](host::Canvas& canvas, SURFOBJ&) { return canvas.Text({5, 5}, u"Wait", font, {.colour = 0xFFFFFF}); },
  };
  twin.Draw(random);
  for (const auto& call : calls) {
    SCOPED_TRACE(&call - calls);
    std::thread caller;
    {
      // Held while the other thread begins its call, which then has to wait. The block ends before
      // the join; joining with the lock still held would never return.
      CDevLockGuard lock(session->Pdev());
      caller = std::thread([&] { twin.Make(call); });
      // Gives the caller time to get as far as the lock. If it is slower, the call simply finds
      // the surface evicted from the start, and the result has to be the same.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      EXPECT_TRUE(DevBitmapEvictToDib(twin.Surface()));
    }
    caller.join();
    EXPECT_EQ(twin.Difference(), "");
    CDevLockGuard lock(session->Pdev());
    // The next call has to begin with the bitmap on the board again, or there would be nothing to
    // drive out.
    ASSERT_TRUE(DevBitmapRestore(twin.Surface()));
  }
}

// Somebody else takes the head's memory, and changes its mode, while a program draws.
TEST_F(DeviceBitmaps, SurviveWhatOtherThreadsDo) {
  ASSERT_NO_FATAL_FAILURE(Start(32, 2));
  Twin first(*session->heads[0], 100, 60), second(*session->heads[1], 100, 60);
  std::atomic<bool> isOver = false;
  // Works on the second head only, so `first` shows that its neighbour is undisturbed while
  // `second` is moved about during its own calls. The generator is left to the main thread.
  std::thread other([&] {
    for (int i = 0; i < 4; ++i) {
      DriveOut(session->Pdev(1));
      EXPECT_TRUE(Assert(1, FALSE));
      EXPECT_TRUE(Assert(1, TRUE));
      CDevLockGuard lock(session->Pdev(1));
      // The guard lives to the end of the round, so the next round drives the bitmap out after the
      // lock has been released.
      EXPECT_TRUE(DevBitmapRestore(second.Surface()));
    }
    isOver = true;
  });
  // Draws at least once, even if the other thread has finished already.
  do {
    first.Draw(random, 4);
    second.Draw(random, 4);
  } while (!isOver);
  // Comparing has to wait for this, so that no move is still under way and the thread no longer
  // refers to the twins.
  other.join();
  EXPECT_EQ(first.Difference(), "");
  EXPECT_EQ(second.Difference(), "");
}

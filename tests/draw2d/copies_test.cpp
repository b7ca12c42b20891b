// Copies by the board, drawn once more by the graphics engine on bitmaps of its own.
#include <functional>
#include <list>
#include <random>

#include "driver/core/device_lock.h"
#include "driver/draw2d/copy_engine.h"
#include "driver/draw2d/dev_bitmap.h"
#include "driver/ring/command_buffer.h"
#include "driver/state/engine_state.h"
#include "host/board/machine.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/drive_out.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 340, kHeight = 50;

// A surface of the driver's, and a bitmap that should have the same picture.
struct Pair {
  Pair(host::Display& display, LONG width, LONG height)
      : own(display, width, height), plain(display, width, height, host::Keeper::Engine) {}
  host::Bitmap own, plain;
};

// What the board has. With few pages for the engine, pixels come back by the CPU alone; without any, they also go by
// it. To uncached pages the engine writes past the processor's caches. Virtual ones are the engine's alone.
enum class Memory { Two, One, FewPages, UncachedPages, VirtualPages };

// Carries out each copy twice, on the driver's surfaces and on bitmaps of the graphics engine, and
// compares the pictures. Start sets up a board, a desktop and a bitmap, and gives both sides the
// same noise. Draw then runs one call for the two sides, and ExpectEqual reads back what the
// driver's side shows. Calls may follow each other without a comparison, because a mistake stays
// in the picture unless something covers it.
class Copies : public testing::Test {
 protected:
  class AnyBitmap;

  void Start(uint32_t chipWord, uint32_t bits, Memory memory = Memory::Two, uint32_t measures = 0) {
    // The bitmaps belong to the display of the session before, so they have to go first. Start may
    // be called many times in one test, and each time it begins with a new board.
    bitmap.reset();
    plain.reset();
    session.reset();
    host::BoardProfile profile =
        memory == Memory::VirtualPages ? host::EnginePagesProfile() : host::PlainProfile(1, chipWord);
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    if (memory != Memory::Two) profile.board.secondBytes = 0;
    // With 0x0401 no capabilities are left at all, which is the case without any pages for the
    // engine. The other chips keep bus pages in many chunks.
    if (memory == Memory::FewPages)
      profile.miniport.capabilities = chipWord == 0x0401 ? 0 : kCapBusPages | kCapManyChunks;
    if (memory == Memory::UncachedPages) profile.miniport.capabilities |= kCapNonLocal;
    // 4000 below the end of 32 bits, so that fences counted upwards can pass zero while the copies
    // run.
    profile.miniport.fenceSerial = 0u - 8 * 500;
    profile.miniport.parameters = parameters;
    const bool isVariant = ChipVariants(chipWord) == 9;  // takes other ways to the same end
    if (isVariant) profile.miniport.capabilities |= kCapLocalRings;
    session.emplace(profile);
    session->miniport.SetOption("System.ForceNonLocalTempBit", isVariant);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", measures);
    // After the two options above, so that a test can replace those as well. Options and
    // parameters stay for later calls of Start in the same test.
    for (const auto& [key, value] : options) session->miniport.SetOption(key, value);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, bits)));
    ASSERT_TRUE(session->heads[0]->EnableSurface());
    host::Display& display = *session->heads[0];
    plain.emplace(display, kWidth, kHeight, host::Keeper::Engine);
    bitmap.emplace(display, 100, 70);
    // If the driver hadn't taken this bitmap, the copies from and to it would prove nothing about
    // the driver.
    ASSERT_TRUE(bitmap->own.IsDrivers());
    host::Bitmap noise(display, kWidth, 70, host::Keeper::Engine);
    for (ULONG i = 0; i < noise->cjBits; ++i) noise.Bytes()[i] = random();
    // Each target starts with the same corner of the noise as its partner, so the first drawing
    // finds equal pictures on both sides.
    for (SURFOBJ* target : {display.Surface(), plain->Object(), bitmap->own.Object(), bitmap->plain.Object()})
      ASSERT_TRUE(host::Canvas(*target).Copy({0, 0, target->sizlBitmap.cx, target->sizlBitmap.cy}, noise, {0, 0}));
  }

  // call(canvas of the desktop, desktop, bitmap): with the driver's surfaces, and with the plain ones.
  template <class Call>
  void Draw(Call call) {
    // The call runs first for the driver and then for the plain bitmaps, so it has to do the same
    // both times. Whatever is random must be chosen before, or the generator must be seeded again
    // inside, or the two pictures would differ for no fault of the driver's.
    SURFOBJ& desktop = *session->heads[0]->Surface();
    host::Canvas canvas(desktop), expected(*plain);
    ASSERT_TRUE(call(canvas, desktop, bitmap->own));
    ASSERT_TRUE(call(expected, *plain, bitmap->plain));
  }
  // Reading goes through the driver, so it also waits for drawings that are still under way.
  // Unlike blends, copies must match in every pixel.
  void ExpectEqual() {
    EXPECT_EQ(host::Difference(*host::Read(*session->heads[0]->Surface()), *plain), "");
    EXPECT_EQ(host::Difference(*host::Read(bitmap->own), bitmap->plain), "");
  }

  LONG Below(LONG limit) { return static_cast<LONG>(random() % limit); }
  // The left upper corner lies on the desktop, and the size is from 1 to the given limits. The
  // rectangle may therefore end outside the desktop, or lie outside the smaller bitmap altogether.
  RECTL AnyRect(LONG width, LONG height) {
    const LONG x = Below(kWidth), y = Below(kHeight);
    return {x, y, x + 1 + Below(width), y + 1 + Below(height)};
  }
  // Two thirds of the lists are empty, and the others have up to 59 rectangles, which may overlap.
  std::vector<RECTL> AnyClip() {
    std::vector<RECTL> clip(Below(3) ? 0 : Below(60));
    const SIZEL largest = Below(2) ? SIZEL{kWidth, kHeight} : SIZEL{25, 12};  // many small ones cut a copy into parts
    for (RECTL& part : clip) part = AnyRect(largest.cx, largest.cy);
    return clip;
  }
  // Calls of the two services of the graphics engine that could do a copy in the driver's place.
  // Tests compare the sum before and after, and an equal sum means that the driver did the work
  // itself.
  uint32_t FallbackCalls() { return host::Calls(host::Service::BitBlt) + host::Calls(host::Service::CopyBits); }

  // The same seed gives the same drawings, so a failure can be repeated. The order in which random
  // numbers are taken is part of that.
  std::mt19937 random{1 + Given("SEED")};
  std::map<uint32_t, uint32_t> parameters;  // of the board
  std::map<std::string, uint32_t> options;
  std::optional<Session> session;
  std::optional<host::Bitmap> plain;
  std::optional<Pair> bitmap;
};

// An application's bitmap of any format, with any colours, from either end on, full of noise.
class Copies::AnyBitmap {
 public:
  // The format is drawn first, as the number of colours and the need for a palette follow from it.
  // A width of kWidth is kept as it is, while any other is an upper limit. All choices come from
  // the test's generator, so the same state of it gives the same bitmap.
  AnyBitmap(Copies& test, uint32_t bits, LONG width) {
    constexpr ULONG kFormats[] = {BMF_1BPP, BMF_4BPP, BMF_8BPP, BMF_16BPP, BMF_24BPP, BMF_32BPP};
    const ULONG format = kFormats[test.Below(std::size(kFormats))];
    // A bitmap of 8 bits may have just five colours, so many of its pixels are indexes beyond the
    // end of its palette.
    std::vector<host::Rgb> colours(format == BMF_1BPP ? 2 : format == BMF_4BPP ? 16 : test.Below(2) ? 256 : 5);
    for (host::Rgb& colour : colours) colour = test.random() & 0xFFFFFF;
    palette_ = std::make_unique<HPALETTE_>(PAL_INDEXED, colours, 0, 0, 0);
    const LONG height = 1 + test.Below(kHeight);
    // Deeper formats have no palette of their own. On a desktop of 8 bits a third of the bitmaps
    // with 8 bits go without one too.
    const bool hasPalette = format <= BMF_8BPP && (bits != 8 || test.Below(3));
    bitmap_ = std::make_unique<host::Bitmap>(width == kWidth ? width : 1 + test.Below(width), height, format,
                                             hasPalette ? palette_.get() : nullptr);
    SURFOBJ& object = *bitmap_;
    // A quarter are stored from the bottom up: the first row is then the last one in memory, and
    // the step between rows is negative. With 3 rows of 8 bytes the first row starts at byte 16
    // and the step is -8.
    if (test.Below(4) == 0) {
      object.pvScan0 = bitmap_->Bytes() + (height - 1) * object.lDelta;
      object.lDelta = -object.lDelta;
    }
    // Some have a plain border, or are all border.
    const ULONG end = test.Below(3) ? object.cjBits : test.random() % (object.cjBits + 1);
    // The step may be negative by now, and its size is what counts. A border of 10 bytes leaves 5
    // at either end of each row without noise.
    const LONG rowBytes = std::abs(object.lDelta), border = test.Below(3) ? 0 : test.Below(rowBytes + 1);
    // When the end is not that of the bitmap, noise covers the stretch from half of it up to it.
    // With an end of 100 those are bytes 50 to 99, and rows before and after stay plain.
    for (ULONG k = end < object.cjBits ? end / 2 : 0; k < end; ++k)
      if (LONG(k) % rowBytes >= border / 2 && LONG(k) % rowBytes < rowBytes - border / 2)
        bitmap_->Bytes()[k] = test.random();
  }
  const host::Bitmap* Bitmap() const { return bitmap_.get(); }
  SURFOBJ& operator*() const { return *bitmap_; }
  SURFOBJ* operator->() const { return bitmap_->Object(); }
  // Turns over every bit of the pixels. Tests call it as soon as a copy has returned, so a driver
  // that left the reading for later would bring the wrong picture.
  void Spoil() const {
    for (ULONG k = 0; k < (*bitmap_)->cjBits; ++k) bitmap_->Bytes()[k] ^= 0xFF;
  }

 private:
  std::unique_ptr<HPALETTE_> palette_;
  std::unique_ptr<host::Bitmap> bitmap_;
};

constexpr uint32_t kChips[] = {0x0001, 0x0009, 0x0101, 0x0401};

}  // namespace

// Small steps around 0 and larger ones around 32, in both directions. 32 pixels is how far the
// board may read ahead, so one step less, the same and one more lie on both sides of that border.
constexpr LONG kSteps[] = {-33, -32, -31, -3, -2, -1, 0, 1, 2, 3, 31, 32, 33};

// Device bitmaps lie in the second memory, where there is one.
TEST_F(Copies, MoveInsideTheDesktopAndToBitmaps) {
  // None of these ROPs needs a pattern. The plain copy, 0xCC, stands there three times, so it
  // comes up more often than the others.
  constexpr uint32_t kRop3s[] = {0xCC, 0xCC, 0xCC, 0x66, 0x88, 0x11, 0xEE, 0x33};
  for (const uint32_t chipWord : kChips) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      for (const Memory memory : {Memory::Two, Memory::One}) {
        SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits, memory "
                                        << static_cast<int>(memory));
        ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits, memory));
        const uint32_t calls = FallbackCalls();
        for (int i = 0; i < 250; ++i) {
          const LONG dx = kSteps[Below(std::size(kSteps))], dy = kSteps[Below(std::size(kSteps))];
          const RECTL to = AnyRect(i % 10 ? 70 : kWidth, kHeight);
          const std::vector<RECTL> clip = AnyClip();
          // The same ROP in both bytes, for foreground and background: 0xCC becomes 0xCCCC, the
          // plain copy.
          const ROP4 rop4 = kRop3s[Below(std::size(kRop3s))] * 0x101;
          // Of four drawings, 0 and 3 move within the desktop, 1 goes from the desktop to the
          // bitmap and 2 from the bitmap to the desktop.
          const int between = i % 4;
          Draw([&](host::Canvas& desktopCanvas, SURFOBJ& desktop, SURFOBJ& source) {
            host::Canvas sourceCanvas(source);
            host::Canvas& canvas = between == 1 ? sourceCanvas : desktopCanvas;
            SURFOBJ& read = between == 2 ? source : desktop;
            canvas.SetClip(clip);
            // The picture moves by dx and dy, so a positive dx means to the right. Most steps are
            // smaller than the rectangles, and source and target then overlap within the desktop.
            const POINTL from = {to.left - dx, to.top - dy};
            return rop4 == 0xCCCC ? canvas.Copy(to, read, from) : canvas.Blt(to, &read, from, nullptr, rop4);
          });
        }
        // The whole round has to be done without the graphics engine, on each chip and at each
        // depth.
        EXPECT_EQ(FallbackCalls(), calls);
        ExpectEqual();
      }
    }
  }
}

TEST_F(Copies, LeaveOutTheKey) {
  for (const uint32_t chipWord : kChips) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits");
      ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits));
      // Of 32 bits only those of the colour count.
      host::Bitmap black(*session->heads[0], 40, 20, host::Keeper::Engine);
      // Byte 3 of each pixel of 32 bits is not part of the colour. It gets noise while the colour
      // stays 0, so a comparison of all 32 bits with the key would miss these pixels.
      for (ULONG i = 3; bits == 32 && i < black->cjBits; i += 4) black.Bytes()[i] = random();
      SURFOBJ& desktop = *session->heads[0]->Surface();
      for (int i = 0; i < 60; ++i) {
        const RECTL hole = AnyRect(40, 20);
        Draw([&](host::Canvas& canvas, SURFOBJ&, SURFOBJ&) { return canvas.Copy(hole, black, {0, 0}); });
        // The numbers keep all that is read on the desktop. The left side is at least 40 and a
        // step at least -33, so reading starts at 7 or later. It ends before 299 + 33 = 332 of 340
        // columns, and before 14 + 34 = 48 of 50 rows.
        RECTL to = {40 + Below(100), Below(15), 150 + Below(150), 20 + Below(15)};
        POINTL from = {to.left + kSteps[Below(std::size(kSteps))], Below(15)};
        const RECTL read = {from.x, from.y, from.x + to.right - to.left, from.y + to.bottom - to.top};
        ASSERT_TRUE(
            CopyBitsEngine(&desktop, &desktop, nullptr, nullptr, &to, &from, {.isTransparent = TRUE, .key = 0}));
        // The plain side reads from a copy made beforehand, so the overlap of source and target
        // can't change its result. The driver has to reach the same picture on the spot.
        ASSERT_TRUE(host::Canvas(*plain).CopyWithout(0, to, *host::Read(*plain), read));
      }
      ExpectEqual();
    }
  }
}

// Any colour may be the key of a sprite.
TEST_F(Copies, LeaveOutTheKeysOfBitmaps) {
  for (const uint32_t chipWord : {0x0001u, 0x0101u}) {
    for (const uint32_t bits : {16u, 32u}) {
      for (const Memory memory : {Memory::Two, Memory::One}) {
        SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits, memory "
                                        << static_cast<int>(memory));
        ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits, memory));
        for (int i = 0; i < 30; ++i) {
          const host::Rgb colour = random() & 0xFFFFFF;
          // The hole lies inside the bitmap of 100 x 70, and so does what is read: at most 9 + 90
          // columns and 19 + 45 rows. The right side of the target is filled in later, from its
          // left side and the width.
          const RECTL hole = {Below(60), Below(40), 60 + Below(40), 40 + Below(30)};
          const LONG width = 1 + Below(90), height = 1 + Below(45), x = Below(10), y = Below(20);
          const RECTL to = {Below(kWidth - width), 2, 0, 2 + height};
          const std::vector<RECTL> clip = AnyClip();
          Draw([&](host::Canvas& canvas, SURFOBJ&, SURFOBJ& source) {
            host::Brush brush(colour);
            // The key is a pixel of the desktop's format, not a colour. With 16 bits several
            // colours share one pixel, and the filled hole has that same value.
            const ULONG key = host::PaletteOf(*session->heads[0]->Surface()).PixelOfRgb(colour);
            canvas.SetClip(clip);
            return host::Canvas(source).Fill(hole, brush) &&
                   canvas.CopyWithout(key, {to.left, to.top, to.left + width, to.bottom}, source,
                                      {x, y, x + width, y + height});
          });
        }
        ExpectEqual();
      }
    }
  }
}

// More than the engine's usual clock is for.
TEST(LargeCopies, Arrive) {
  Session session(host::PlainProfile(1, 0x0401));
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(1024, 768, 16)) && session.heads[0]->EnableSurface());
  host::Bitmap plain(*session.heads[0], 1024, 768, host::Keeper::Engine);
  host::Bitmap noise(*session.heads[0], 1024, 768, host::Keeper::Engine);
  std::mt19937 random(1 + Given("SEED"));
  uint32_t ratio = 0xFFFFFFFF;
  // Every seventh byte is enough for a picture in which misplaced pixels show, and takes less time
  // on a large screen.
  for (ULONG i = 0; i < noise->cjBits; i += 7) noise.Bytes()[i] = random();
  for (SURFOBJ* target : {session.heads[0]->Surface(), plain.Object()}) {
    host::Canvas canvas(*target);
    ASSERT_TRUE(canvas.Copy({0, 0, 1024, 768}, noise, {0, 0}));
    ASSERT_TRUE(canvas.Copy({0, 0, 9, 9}, *target, {20, 0}));
    ratio = session.Adapter().engine2dState->clockRatio;
    // Both large copies overlap themselves. This one moves the picture right and down, the next
    // one left and up, so the engine has to start from different ends.
    ASSERT_TRUE(canvas.Copy({11, 5, 1024, 768}, *target, {0, 0}));
    ASSERT_TRUE(canvas.Copy({0, 0, 900, 700}, *target, {33, 40}));
  }
  EXPECT_EQ(host::Difference(*host::Read(*session.heads[0]->Surface()), plain), "");
  EXPECT_NE(ratio, 0xFFFFFFFF);
  EXPECT_EQ(session.Adapter().engine2dState->clockRatio, ratio);
}

// Along its own rows the engine copies by way of other memory, and newer chips always do, as long as there is any. With
// a single memory those ask the 3D engine first, which only moves pictures leftwards and up.
TEST_F(Copies, GoByWayOfOtherMemory) {
  constexpr LONG kArea = 200 * 40;
  // The target is at 20, 5. So the first moves left by 20 and up by 1, the second right by 20 on
  // the same rows, the third right by 11 and down by 1, and the fourth left by 10 and down by 5.
  constexpr POINTL kFrom[] = {{40, 6}, {0, 5}, {9, 4}, {30, 0}};  // to 20, 5
  constexpr struct { uint32_t chipWord; Memory memory; uint32_t written[4]; } kCases[] = {
      {0x0001, Memory::Two, {2, 2, 2, 1}}, {0x0101, Memory::One, {1, 2, 2, 1}}, {0x0401, Memory::Two, {2, 2, 2, 2}}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(testing::Message() << std::hex << test.chipWord);
    ASSERT_NO_FATAL_FAILURE(Start(test.chipWord, 32, test.memory));
    std::list<CGpuSurfaceResource> others;
    for (const bool hasRoom : {true, false}) {
      for (uint32_t i = 0; i < std::size(kFrom); ++i) {
        // The board finishes earlier work before the count is taken, or its pixels would be added
        // to those of this copy.
        session->board.Run();
        const uint64_t before = session->board.Progress().pixels;
        Draw([&](host::Canvas& canvas, SURFOBJ& desktop, SURFOBJ&) {
          return canvas.Copy({20, 5, 220, 45}, desktop, kFrom[i]);
        });
        session->board.Run();
        // By way of other memory each pixel is written twice, so 200 * 40 = 8,000 pixels count as
        // 16,000. Once the memory is full, the copy has to be made directly and writes 8,000.
        EXPECT_EQ(session->board.Progress().pixels - before, kArea * (hasRoom ? test.written[i] : 1)) << i;
      }
      ExpectEqual();
      CDevLockGuard lock(session->Pdev());
      for (const uint32_t column : {kColumnMainMemory, kColumnSecondMemory}) {
        // Takes surfaces of 1024 x 1024 until none can be had in either kind of memory. Where the
        // second round has begun, hasRoom is false and nothing more is taken. The list keeps its
        // elements in place as it grows, and the last one in each kind is the one that failed.
        for (SIZEL size = {1024, 1024};
             hasRoom && GpuResourceAllocStaging(&others.emplace_back(), session->Pdev(), &size, 0x30, column);) {}
      }
    }
    // The memory has to go back to this session's board, since the next case starts a new one.
    CDevLockGuard lock(session->Pdev());
    for (CGpuSurfaceResource& other : others) other.FreeMemory();
  }
}

// Whoever gets that memory next may write to it at once.
TEST_F(Copies, KeepOtherMemoryUntilTheyAreDone) {
  ASSERT_NO_FATAL_FAILURE(Start(0x0001, 32, Memory::Two));
  Draw([&](host::Canvas& canvas, SURFOBJ& desktop, SURFOBJ&) {
    return canvas.Copy({20, 5, 220, 45}, desktop, {40, 6});
  });
  {
    CDevLockGuard lock(session->Pdev());
    CGpuSurfaceResource next;
    SIZEL size = {200, 40};
    // It has the size of the copy before and asks for second memory first, so it may well get the
    // place through which that copy went.
    ASSERT_TRUE(GpuResourceAllocStaging(&next, session->Pdev(), &size, 0x30, kColumnSecondFirst));
    const uint32_t bytes = SurfacePitch(next.request.layout) * size.cy;
    // Writes first, lets the board run and then reads. If the memory had been given away too
    // early, the board's late writes would spoil the 0x55 bytes, or these would appear on the
    // desktop, which is compared at the end.
    for (const uint32_t access : {kViewAccessWrite, kViewAccessRead}) {
      uint8_t* pixels = SurfaceGetAddress(&next, nullptr, TRUE, access);
      ASSERT_TRUE(pixels);
      if (access == kViewAccessWrite) std::fill_n(pixels, bytes, 0x55);
      else EXPECT_EQ(std::count(pixels, pixels + bytes, 0x55), bytes);
      DevSurfaceUnmap(&next);
      session->board.Run();
    }
    next.FreeMemory();
  }
  ExpectEqual();
}

// The board reads pixels ahead of those that it writes. So a copy begins at the end to which the picture moves, also
// when its sides only lie close to each other.
TEST_F(Copies, BeginWhereNothingIsReadLater) {
  constexpr LONG kCopied = 60, kRows = 20, kAhead = 32;
  constexpr uint32_t kDirections = kControlRightToLeft | kControlBottomToTop;
  for (const uint32_t chipWord : {0x0001, 0x0009}) {
    ASSERT_NO_FATAL_FAILURE(Start(chipWord, 32));
    for (const LONG dy : {-20, -4, 4, 18, 20})
      for (const LONG dx : {-92, -60, -8, 0, 8, 60, 88, 92, 100}) {
        SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ": " << dx << ", " << dy);
        session->board.Run();
        session->board.StartTrace();
        // The target is shifted so that neither side leaves the desktop. With dx = 100 it is at
        // 210 and the source at 110. With dx = -92 it is at 110 and the source at 202.
        const POINTL to = {110 + std::max(0L, long(dx)), dy > 0 ? 25 : 2};
        Draw([&](host::Canvas& canvas, SURFOBJ& desktop, SURFOBJ&) {
          return canvas.Copy({to.x, to.y, to.x + kCopied, to.y + kRows}, desktop, {to.x - dx, to.y - dy});
        });
        session->board.Run();
        // A copy runs from the right when the picture moves right by less than its width and what
        // is read ahead, 60 + 32 = 92: with 88 it does, with 92 not. Upwards it runs when the
        // picture moves down by less than its 20 rows, so with 18 but not with 20.
        const uint32_t expected =
            kControlRightToLeft * (dx > 0 && dx < kCopied + kAhead) | kControlBottomToTop * (dy > 0 && dy < kRows);
        uint32_t copies = 0;
        for (const host::RegisterWrite& write : session->board.TakeTrace()) {
          // A trace has many other writes, and other operations use the same register, so both the
          // register and the operation have to fit.
          if (write.index != kPktControl || (write.value & kControlOperation) != kOperationCopy) continue;
          EXPECT_EQ(write.value & kDirections, expected);
          ++copies;
        }
        // A copy that went some other way would leave the loop nothing to check.
        EXPECT_GE(copies, 1u);
      }
    ExpectEqual();
  }
}

// The engine has several drawings under way at once. One that reads the target has to wait for those before it.
TEST_F(Copies, WaitForWhatTheyMixWith) {
  ASSERT_NO_FATAL_FAILURE(Start(0x0001, 32));
  SURFOBJ& desktop = *session->heads[0]->Surface();
  host::Canvas canvas(desktop);
  host::Bitmap cell(8, 8, BMF_32BPP), deep(40, 20, BMF_32BPP), indexes(40, 20, BMF_8BPP), bits(40, 20, BMF_1BPP),
      border(40, 20, BMF_8BPP);
  // The bitmap named border gets no noise. Its pixels are all the same, which makes it the case of
  // plain indexes.
  for (host::Bitmap* each : {&deep, &indexes, &bits})
    for (ULONG i = 0; i < (*each)->cjBits; ++i) each->Bytes()[i] = random();
  host::Brush plainBrush(0x112233), solid(0xFF), hatched(host::Hatch::Cross, 1, 2), coloured(cell);
  constexpr RECTL kTo = {10, 5, 50, 25};
  // All of these read the target: 0x5A mixes it with the pattern, 0x66 with the source, and 0x55
  // inverts it. One that merely overwrote its target would have no reason to wait.
  const std::pair<const char*, std::function<bool()>> drawings[] = {
      {"a colour", [&] { return canvas.Fill(kTo, solid, 0x5A); }},
      {"inverted", [&] { return canvas.Fill(kTo, solid, 0x55); }},
      {"parts", [&] {
         host::Canvas clipped(desktop);
         clipped.SetClip({{12, 6, 20, 20}, {30, 9, 40, 22}});
         return clipped.Fill(kTo, solid, 0x5A);
       }},
      {"a hatch", [&] { return canvas.Fill(kTo, hatched, 0x5A); }},
      {"a pattern", [&] { return canvas.Fill(kTo, coloured, 0x5A); }},
      {"a line", [&] { return canvas.Line({12, 6}, {40, 20}, 0xFF, R2_XORPEN); }},
      {"a bitmap", [&] { return canvas.Blt(kTo, deep.Object(), {0, 0}, nullptr, 0x6666); }},
      {"indexes", [&] { return canvas.Blt(kTo, indexes.Object(), {0, 0}, nullptr, 0x6666); }},
      {"plain indexes", [&] { return canvas.Blt(kTo, border.Object(), {0, 0}, nullptr, 0x6666); }},
      {"bits", [&] { return canvas.Blt(kTo, bits.Object(), {0, 0}, nullptr, 0x6666); }},
      {"the desktop", [&] { return canvas.Blt(kTo, &desktop, {100, 8}, nullptr, 0x6666); }}};
  for (const auto& [name, draw] : drawings) {
    SCOPED_TRACE(name);
    // This first time brings patterns and bitmaps to where the board reads them. The trace then
    // shows the fill and the drawing without such work in between.
    ASSERT_TRUE(draw());  // everything is in its place then
    session->board.Run();
    session->board.StartTrace();
    // The fill covers the whole target of the drawing, so the drawing depends on its result.
    ASSERT_TRUE(canvas.Fill({0, 0, 80, 40}, plainBrush) && draw());
    session->board.Run();
    uint32_t drawn = 0;
    bool hasWaited = false;
    for (const host::RegisterWrite& write : session->board.TakeTrace()) {
      const uint32_t operation = write.value & kControlOperation;
      // A wait counts when exactly one drawing was started before it, so between the fill and the
      // drawing. The count goes up after this test, so a wait behind the second drawing comes too
      // late.
      if (write.index == kPktControl && drawn == 1)
        hasWaited |= operation == kOperationSynchronise6 || operation == kOperationSynchronise7;
      drawn += write.index == kPktDraw || write.index == kPktDrawDestination || write.index == kPktDrawSource;
    }
    EXPECT_GE(drawn, 2u);
    EXPECT_TRUE(hasWaited);
  }
}

// With little of it they go in pieces, and no piece is drawn over before it was read.
TEST(CopiesWithLittleMemory, MoveInsideTheDesktop) {
  // At 32 bits that makes 48 * 300 * 4 = 57,600 bytes, so 16 KB hold about a quarter and a copy by
  // way of other memory needs several pieces.
  constexpr LONG kColumns = 48, kRows = 300;
  for (const uint32_t chipWord : kChips) {
    SCOPED_TRACE(testing::Message() << std::hex << chipWord);
    host::BoardProfile profile = host::PlainProfile(1, chipWord);
    profile.miniport.modes = {{kColumns, kRows, 60}};
    Session session(profile);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kColumns, kRows, 32)) &&
                session.heads[0]->EnableSurface());
    host::Display& display = *session.heads[0];
    host::Bitmap noise(display, kColumns, kRows, host::Keeper::Engine),
        plain(display, kColumns, kRows, host::Keeper::Engine);
    // Multiplies the place by a large odd number and keeps the upper 8 bits. Neighbours differ,
    // and the picture is the same in each run.
    for (ULONG i = 0; i < noise->cjBits; ++i) noise.Bytes()[i] = i * 2654435761u >> 24;
    const LittleMemory memory(session.Pdev(), 16u << 10);
    for (const LONG dy : {-1, 0, 1})
      for (const LONG dx : {-20, -1, 0, 1, 20}) {
        // The noise is copied anew for each step, so a failure belongs to the step that is named
        // with it. The second copy moves the picture within itself by at most one row, so almost
        // all of it is both read and written.
        for (SURFOBJ* desktop : {display.Surface(), plain.Object()}) {
          host::Canvas canvas(*desktop);
          ASSERT_TRUE(
              canvas.Copy({0, 0, kColumns, kRows}, noise, {0, 0}) &&
              canvas.Copy({std::max(0L, long(dx)), 0, kColumns, kRows}, *desktop, {std::max(0L, long(-dx)), -dy}));
        }
        ASSERT_EQ(host::Difference(*host::Read(*display.Surface()), plain), "") << dx << ", " << dy;
      }
  }
}

// The board is still behind when the source changes, leaves video memory, or is deleted.
TEST_F(Copies, KeepWhatTheSourceHad) {
  for (const uint32_t chipWord : kChips) {
    for (const uint32_t measures : {0u, 1u}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << ", " << measures);
      ASSERT_NO_FATAL_FAILURE(Start(chipWord, 32, Memory::Two, measures));
      host::Brush red(0xFF);
      for (LONG i = 0; i < 3; ++i) {
        Draw([&](host::Canvas& canvas, SURFOBJ& desktop, SURFOBJ& source) {
          host::Canvas on(source);
          // Three drawings without a pause: the bitmap is read, then written from the desktop,
          // then partly filled. If the board mixed up their order, the desktop would show pixels
          // of the later ones.
          return canvas.Copy({100 * i, 1, 100 * i + 90, 50}, source, {3, 2}) &&
                 on.Copy({5, 5, 60, 45}, desktop, {100 * i + 7, 4}) && on.Fill({20, 20, 50, 40}, red);
        });
        if (i == 0) {
          // After the first round the bitmap moves to system memory while its drawings may still
          // be under way. The lock has to be held for that. The later rounds then work with it
          // from there.
          CDevLockGuard lock(session->Pdev());
          ASSERT_TRUE(DevBitmapEvictToDib(DevSurfaceOf(bitmap->own.Object())));
        }
      }
      ExpectEqual();
      Draw(
          [&](host::Canvas& canvas, SURFOBJ&, SURFOBJ& source) { return canvas.Copy({9, 0, 99, 50}, source, {1, 1}); });
      // Takes the place of the bitmap that the copy just before reads from. So that one is deleted
      // with the copy perhaps not done, and its memory may be used again at once. Only the desktop
      // is compared, because the plain partner is new as well.
      bitmap.emplace(*session->heads[0], 100, 70);  // in the old one's place, and cleared
      EXPECT_EQ(host::Difference(*host::Read(*session->heads[0]->Surface()), *plain), "");
    }
  }
}

// Bitmaps of every kind, from any pixel on, in both directions, and with the ROPs that need no pattern. What they show
// changes right after.
TEST_F(Copies, BringBitmaps) {
  for (const uint32_t chipWord : kChips) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      for (const Memory memory : {Memory::Two, Memory::One, Memory::FewPages, Memory::VirtualPages}) {
        // With virtual pages Start takes a profile of its own and ignores the chip, so one round
        // is enough.
        if (memory == Memory::VirtualPages && chipWord != kChips[0]) continue;  // they have a chip of their own
        SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits, memory "
                                        << static_cast<int>(memory));
        ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits, memory));
        for (int i = 0; i < 70; ++i) {
          const AnyBitmap image(*this, bits, i % 20 ? 90 : kWidth);
          const SIZEL size = image->sizlBitmap;
          // Reading starts at any pixel of the bitmap and goes on to its last one. The target may
          // start up to 5 pixels outside the desktop, so the driver also has to crop on the left
          // and at the top.
          const POINTL from = {Below(size.cx), Below(size.cy)}, at = {Below(kWidth) - 5, Below(kHeight) - 5};
          const RECTL to = {at.x, at.y, at.x + size.cx - from.x, at.y + size.cy - from.y};
          const std::vector<RECTL> clip = AnyClip();
          // Every fifth drawing takes one of the 16 ROPs that ignore the pattern. In those both
          // halves of the byte are equal, as in 6 * 0x11 = 0x66, and the factor 0x101 repeats the
          // byte for the background.
          const ROP4 rop4 = (i % 5 ? 0xCC : random() % 16 * 0x11) * 0x101;
          const uint32_t calls = FallbackCalls();
          Draw([&](host::Canvas& canvas, SURFOBJ&, SURFOBJ& bitmap) {
            host::Canvas other(bitmap);
            host::Canvas& on = i % 3 ? canvas : other;
            on.SetClip(clip);
            return rop4 == 0xCCCC ? on.Copy(to, *image, from) : on.Blt(to, image.operator->(), from, nullptr, rop4);
          });
          const ULONG format = image->iBitmapFormat, own = session->heads[0]->Surface()->iBitmapFormat;
          const bool hasRing = memory != Memory::VirtualPages && (memory != Memory::FewPages || chipWord != 0x0401);
          // The driver has to do these without the graphics engine: indexes of up to 8 bits, the
          // desktop's own format, and 24 bits unless the desktop has 8. For the rest the picture
          // has to be right, whoever draws it.
          if (hasRing && (format <= BMF_8BPP || format == own || (format == BMF_24BPP && bits != 8))) {
            EXPECT_EQ(FallbackCalls(), calls) << format;
          }
          image.Spoil();
        }
        ExpectEqual();
      }
    }
  }
}

TEST_F(Copies, BringBitmapsToPalettesOfGreys) {
  for (const uint32_t greys : {1u, 2u}) {
    SCOPED_TRACE(greys);
    parameters = {{kParameterGreyPalette, greys}, {kParameterHasGreyPalette, 1}, {kParameterGreyUploads, 1}};
    ASSERT_NO_FATAL_FAILURE(Start(1, 8));
    for (int i = 0; i < 100; ++i) {
      const AnyBitmap image(*this, 32, 90);
      const POINTL from = {Below(image->sizlBitmap.cx), 0};
      const RECTL to = AnyRect(70, 50);
      const uint32_t calls = FallbackCalls();
      session->miniport.ForgetRequests();
      Draw([&](host::Canvas& canvas, SURFOBJ&, SURFOBJ&) { return canvas.Copy(to, *image, from); });
      // Bitmaps of 16 bits may go to the graphics engine, while the other formats have to be
      // turned into greys by the driver. Nor may a copy send a request to the miniport.
      EXPECT_TRUE(FallbackCalls() == calls || image->iBitmapFormat == BMF_16BPP) << image->iBitmapFormat;
      EXPECT_EQ(session->miniport.Requests(), 0u);
      image.Spoil();
    }
    // Each colour as bright as it is, whatever the graphics engine finds nearest.
    std::vector<host::Rgb> colours(256);
    for (host::Rgb& colour : colours) colour = random() & 0xFFFFFF;
    const HPALETTE_ any(PAL_INDEXED, colours, 0, 0, 0), &greyPalette = host::PaletteOf(*session->heads[0]->Surface());
    host::Translation right(any, greyPalette), wrong(any, greyPalette);
    // Each entry now names the neighbour of the right grey. The driver gets this table and the
    // graphics engine the right one, and still the pictures must be equal. So the driver has to
    // work out the greys from the colours and not from the table.
    for (uint32_t i = 0; i < 256; ++i) wrong.pulXlate[i] ^= 1;
    host::Bitmap image(80, 20, BMF_8BPP);
    for (ULONG i = 0; i < image->cjBits; ++i) image.Bytes()[i] = random();
    RECTL to = {5, 7, 85, 27};
    POINTL start = {0, 0};
    ASSERT_TRUE(DrvCopyBits(session->heads[0]->Surface(), image.Object(), nullptr, &wrong, &to, &start));
    ASSERT_TRUE(EngCopyBits(plain->Object(), image.Object(), nullptr, &right, &to, &start));
    ExpectEqual();
  }
}

// The CPU has a copy of new small bitmaps. The engine reads the other one.
TEST_F(Copies, BringBitmapsToNewOnes) {
  for (const uint32_t bits : {8u, 32u}) {
    SCOPED_TRACE(bits);
    ASSERT_NO_FATAL_FAILURE(Start(1, bits));
    for (int i = 0; i < 80; ++i) {
      // A new bitmap in each round, because what happens to the first drawings on one is the point
      // here. The second drawing of a round meets a bitmap that has already been drawn to.
      bitmap.emplace(*session->heads[0], 30, 30);
      for (int k = 0; k < 2; ++k) {
        const AnyBitmap image(*this, bits, 50);
        const std::vector<RECTL> clip = AnyClip();
        const LONG top = Below(20);
        // In odd rounds the target reaches down to row 30, in even ones it is a single row.
        const RECTL to = {Below(20), top, 30, i % 2 ? 30 : top + 1};  // single rows may be the CPU's
        const ROP4 rop4 = Below(2) ? 0xCCCC : 0x6666;
        Draw([&](host::Canvas&, SURFOBJ&, SURFOBJ& small) {
          host::Canvas on(small);
          on.SetClip(clip);
          return on.Blt(to, image.operator->(), {0, 0}, nullptr, rop4);
        });
      }
      ASSERT_EQ(host::Difference(*host::Read(bitmap->own), bitmap->plain), "") << i;
      // After the comparison the bitmap is also read by a copy to the desktop, so the place from
      // which the engine reads has to be up to date as well.
      const RECTL to = AnyRect(30, 30);
      Draw([&](host::Canvas& canvas, SURFOBJ&, SURFOBJ& small) { return canvas.Copy(to, small, {0, 0}); });
    }
    ExpectEqual();
  }
}

// Whatever the colours of the others are, only pixels of one value are left out.
TEST_F(Copies, BringBitmapsWithoutOneOfTheirPixels) {
  for (const uint32_t chipWord : kChips) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits");
      ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits, chipWord == 1 ? Memory::One : Memory::Two));
      for (int i = 0; i < 120; ++i) {
        const AnyBitmap image(*this, bits, 90);
        const SIZEL size = image->sizlBitmap;
        const ULONG format = image->iBitmapFormat, own = session->heads[0]->Surface()->iBitmapFormat;
        const POINTL from = {Below(size.cx), Below(size.cy)}, at = {Below(kWidth), Below(kHeight)};
        const RECTL read = {from.x, from.y, size.cx, size.cy};
        // One in eight may be up to 8 columns wider than its source, which makes it a stretch. For
        // those the graphics engine may be asked.
        const LONG wider = i % 8 ? 0 : Below(9);
        const RECTL to = {at.x, at.y, at.x + size.cx - from.x + wider, at.y + size.cy - from.y};
        // The key is mostly the first pixel that is read, so at least one pixel is left out. Every
        // ninth time it is 0xFF, which may not occur in the bitmap at all.
        const ULONG key = i % 9 ? image.Bitmap()->Pixel(from.x, from.y) : 0xFF;
        const uint32_t calls = host::Calls(host::Service::TransparentBlt);
        Draw([&](host::Canvas& canvas, SURFOBJ&, SURFOBJ&) { return canvas.CopyWithout(key, to, *image, read); });
        if (!wider && (format <= BMF_8BPP || format == own)) {
          EXPECT_EQ(host::Calls(host::Service::TransparentBlt), calls);
        }
        image.Spoil();
      }
      ExpectEqual();
    }
  }
}

// Every pixel of 8 bits is some index's colour.
TEST_F(Copies, LeaveOutOneOfAllColours) {
  ASSERT_NO_FATAL_FAILURE(Start(1, 8));
  host::Bitmap image(32, 8, BMF_8BPP);
  std::vector<ULONG> colours(256);
  // Exclusive or with one number exchanges the indexes among themselves, so the 256 colours are
  // all different and no value of 8 bits is left over to mark the pixels that stay out.
  for (uint32_t i = 0; i < 256; ++i) {
    image.Bytes()[i] = static_cast<uint8_t>(i);
    colours[i] = i ^ 0x5A;
  }
  XLATEOBJ table = {};
  table.flXlate = XO_TABLE;
  table.cEntries = 256;
  table.pulXlate = colours.data();
  for (const bool isZeroTwice : {false, true}) {
    // Index 0x5A usually has colour 0. With 7 in its place, that colour is there twice, as 0x5D ^
    // 0x5A is also 7, and 0 belongs to no index. The keys include both of these indexes: leaving
    // out one must not take the other with it.
    colours[0x5A] = isZeroTwice ? 7 : 0;
    for (const ULONG key : {0u, 0x5Au, 0x5Du, 255u}) {
      // The key is also the column, so the targets start at 0, 90, 93 and 255. The last ends at
      // 287, inside the desktop, and those at 90 and 93 overlap.
      RECTL from = {0, 0, 32, 8}, to = {static_cast<LONG>(key), 3, static_cast<LONG>(key) + 32, 11};
      ASSERT_TRUE(DrvTransparentBlt(session->heads[0]->Surface(), image.Object(), nullptr, &table, &to, &from, key, 0));
      ASSERT_TRUE(EngTransparentBlt(plain->Object(), image.Object(), nullptr, &table, &to, &from, key, 0));
    }
  }
  ExpectEqual();
}

// All ROPs, with a pattern and a source that overlaps the target, lies elsewhere, or is a bitmap.
TEST_F(Copies, CombineThreeImages) {
  for (const uint32_t chipWord : kChips) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits");
      ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits, chipWord == 1 ? Memory::One : Memory::Two));
      host::Bitmap cell(*session->heads[0], 8, 8, host::Keeper::Engine);
      for (ULONG i = 0; i < cell->cjBits; ++i) cell.Bytes()[i] = random();
      host::Brush brush(cell), hatch(host::Hatch::Cross, 0x123456, 0xFEDCBA);
      // Nothing in the 256 drawings that follow may go to the graphics engine, whichever ROP it
      // is.
      const uint32_t calls = FallbackCalls();
      for (uint32_t rop3 = 0; rop3 < 256; ++rop3) {
        const RECTL to = AnyRect(70, 30);
        const LONG dx = kSteps[Below(std::size(kSteps))], dy = kSteps[Below(std::size(kSteps))];
        const AnyBitmap image(*this, 8, 90);
        const std::vector<RECTL> clip = AnyClip();
        const bool isMoved = Below(2);
        Draw([&](host::Canvas& canvas, SURFOBJ& desktop, SURFOBJ& source) {
          canvas.SetClip(clip);
          // The origin moves the pattern against the target, by negative steps too. A wrong start
          // within the 8 x 8 cell would show in all ROPs that use the pattern.
          canvas.SetOrigin({dy, dx});
          host::Brush& pattern = isMoved ? brush : hatch;
          // Odd ROPs, and rounds whose bitmap is deeper than 8 bits, read from a surface. With
          // isMoved that is the desktop, close enough to overlap the target, and the pattern is
          // coloured. Otherwise it is the bitmap, with a hatch. Even ROPs with a shallow bitmap
          // take that as the source.
          if (image->iBitmapFormat > BMF_8BPP || rop3 % 2)
            return canvas.Blt(to, isMoved ? &desktop : &source, {to.left + dx, to.top + dy}, &pattern, rop3 * 0x101);
          const SIZEL size = image->sizlBitmap;
          return canvas.Blt({to.left, to.top, to.left + size.cx, to.top + size.cy}, image.operator->(), {0, 0},
                            &pattern, rop3 * 0x101);
        });
      }
      EXPECT_EQ(FallbackCalls(), calls);
      ExpectEqual();
    }
  }
}

// Straight to the entries: the graphics engine itself crops what it asks for.
TEST_F(Copies, TouchOnlyWhatLiesInAllTheirImages) {
  constexpr RECTL kWindow = {70, 6, 96, 30};
  // Among them are rectangles without width or height, one that is turned round, and one that
  // starts at column 500 of an image of 37. The largest begins at -30000, and its source at
  // -30064, so column 70 of the desktop reads column 70 + 30000 - 30064 = 6 of the image.
  constexpr struct { RECTL to; POINTL from;
  } kCalls[] = {
      {{60, 0, 200, 60}, {-6, -4}}, {{80, 9, 80, 20}, {3, 3}},      {{80, 20, 90, 20}, {3, 3}},
      {{90, 20, 80, 10}, {3, 3}},   {{80, 10, 85, 11}, {500, 2}},   {{-30000, -30000, 30000, 30000}, {-30064, -30003}},
      {{60, 12, 400, 13}, {0, 5}},  {{75, -9, 90, 9000}, {1, -11}}, {{95, 29, 30000, 30}, {27, 19}}};
  for (const uint32_t bits : {8u, 32u}) {
    ASSERT_NO_FATAL_FAILURE(Start(1, bits));
    for (const ULONG format : {BMF_1BPP, BMF_4BPP, BMF_8BPP, BMF_24BPP, bits == 8 ? BMF_8BPP : BMF_32BPP}) {
      host::Bitmap image(37, 31, format);
      for (ULONG i = 0; i < image->cjBits; ++i) image.Bytes()[i] = random();
      ULONG colours[] = {0x11, 0x22, 0x33};
      XLATEOBJ table = {}, none = {};
      none.flXlate = XO_TRIVIAL;
      table.flXlate = XO_TABLE;
      table.cEntries = std::size(colours);
      table.pulXlate = colours;
      for (const auto& [to, from] : kCalls) {
        SURFOBJ& desktop = *session->heads[0]->Surface();
        for (XLATEOBJ* translation : {&table, &none}) {
          // The table is looked up with an index, which pixels of 24 and 32 bits are not.
          if (translation == &table && format > BMF_8BPP) continue;
          SCOPED_TRACE(testing::Message() << bits << " bits, format " << format << ", to " << to.left << ' ' << to.top);
          host::Clip clip({kWindow}, kWindow), other = clip;
          // The entries take pointers, so each side gets rectangles, points and a clip of its own.
          // Whatever one of them changes can't reach the other.
          RECTL area = to, sameArea = to;
          POINTL start = from, sameStart = from;
          const BOOL isDone = DrvCopyBits(&desktop, image.Object(), &clip, translation, &area, &start);
          // The returned values are compared too: where the graphics engine reports a success for
          // an empty rectangle, the driver has to do the same.
          EXPECT_EQ(isDone, EngCopyBits(plain->Object(), image.Object(), &other, translation, &sameArea, &sameStart));
        }
      }
    }
    ExpectEqual();
  }
}

// On surfaces that are bound. Nobody is asked for anything, and nobody waits.
TEST_F(Copies, TakeFewWords) {
  ASSERT_NO_FATAL_FAILURE(Start(1, 32, Memory::One));
  CPrimaryDmaBuffer* ring = session->Pdev()->commandRing;
  SURFOBJ& desktop = *session->heads[0]->Surface();
  host::Bitmap image(kWidth, kHeight, BMF_32BPP);
  const auto wordsOf = [&](SURFOBJ& source, RECTL to, POINTL from) {
    host::Canvas canvas(desktop);
    // The board has nothing left to do when the count begins. If its pixels have changed after the
    // copy, the driver must have let it work, which means that it waited.
    session->board.Run();
    const uint32_t* start = ring->write;
    const uint64_t drawn = session->board.Progress().pixels;
    session->miniport.ForgetRequests();
    host::RefuseAllocation(0);
    EXPECT_TRUE(canvas.Copy(to, source, from));
    EXPECT_EQ(host::AllocationsAsked() + session->miniport.Requests(), 0u);
    EXPECT_EQ(session->board.Progress().pixels, drawn) << "waits for the board";
    return ring->write - start;
  };
  // Binds the surfaces, so its words are not looked at. The two copies after it go left and down,
  // and right and up, and take 7 words each.
  wordsOf(desktop, {0, 0, 9, 9}, {0, 20});
  EXPECT_EQ(wordsOf(desktop, {10, 12, 40, 32}, {13, 10}), 7);
  EXPECT_EQ(wordsOf(desktop, {10, 12, 40, 32}, {3, 20}), 7);
  // 68,000 bytes are two pieces for a ring of 256 KB.
  int turns = 0;
  // Eight times 68,000 bytes are 544,000, a little more than twice the 262,144 of the ring, so it
  // starts over twice. That costs 3 words on top of 4 + 2 * 7 = 18.
  for (int i = 0; i < 8; ++i) {
    const auto words = wordsOf(image, {0, 0, kWidth, kHeight}, {0, 0});
    EXPECT_TRUE(words == 4 + 2 * 7 || words == 4 + 2 * 7 + 3) << words;
    turns += words > 4 + 2 * 7;
  }
  EXPECT_EQ(turns, 2);
}

// Some clients have red and blue the other way round, and the graphics engine can't help them.
TEST_F(Copies, ExchangeRedAndBlue) {
  for (const Memory memory : {Memory::Two, Memory::FewPages}) {
    SCOPED_TRACE(static_cast<int>(memory));
    ASSERT_NO_FATAL_FAILURE(Start(0x0401, 32, memory));
    constexpr LONG kSide = 40;
    constexpr CopyState kSwapped = {.swapsRedBlue = TRUE};
    host::Bitmap image(kSide + 1, kSide, BMF_32BPP), expected(kSide + 1, kSide, BMF_32BPP),
        shallow(kSide, kSide, BMF_16BPP);
    // Of 4 bytes the first and the third change places, as 0 ^ 2 is 2 and 2 ^ 2 is 0. Those with
    // odd numbers, green and the unused one, stay.
    for (ULONG i = 0; i < image->cjBits; ++i) expected.Bytes()[i % 2 ? i : i ^ 2] = image.Bytes()[i] = random();
    host::Bitmap fresh(*session->heads[0], kSide, kSide);  // the CPU has a copy of it
    POINTL start = {0, 0};
    for (SURFOBJ* surface : {session->heads[0]->Surface(), fresh.Object()}) {
      // 41 columns and 40, so that rows with an odd number of pixels are covered too.
      for (const LONG width : {kSide + 1, kSide}) {
        RECTL all = {0, 0, width, kSide};
        const uint32_t calls = FallbackCalls();
        const BOOL isReached = memory == Memory::Two;  // without a ring nobody could bring them
        ASSERT_EQ(CopyBitsEngine(surface, image.Object(), nullptr, nullptr, &all, &start, kSwapped), isReached);
        // A bitmap of 16 bits can't have its channels exchanged this way. The call has to say so,
        // and must not pass the copy on to the graphics engine, which would leave the colours as
        // they are.
        EXPECT_FALSE(CopyBitsEngine(surface, shallow.Object(), nullptr, nullptr, &all, &start, kSwapped));
        EXPECT_EQ(FallbackCalls(), calls);
        // Where the driver can't bring the pixels, the surface gets the exchanged picture by a
        // plain copy, so that the way back below can be tested with the same numbers.
        ASSERT_TRUE(isReached || host::Canvas(*surface).Copy(all, expected, start));
        host::Bitmap back(kSide, kSide, BMF_32BPP), swapped(kSide, kSide, BMF_32BPP);
        ASSERT_TRUE(host::Canvas(back).Copy(all, *surface, start));
        RECTL part = {2, 7, kSide, kSide - 3};
        POINTL corner = {2, 7};
        ASSERT_TRUE(CopyBitsEngine(swapped.Object(), surface, nullptr, nullptr, &part, &corner, kSwapped));
        for (LONG i = 0; i < kSide; ++i) {
          ASSERT_EQ(back.Pixel(i, i), expected.Pixel(i, i)) << i;
          // The way back exchanges the channels again, so the pixels are those of the first image.
          // Only rows 7 to 36 were asked for, and outside them the new bitmap is still 0.
          ASSERT_EQ(swapped.Pixel(i, i), i >= part.top && i < part.bottom ? image.Pixel(i, i) : 0) << i;
        }
      }
    }
  }
}

// A chunk of the command ring may end between any two packets, and bring back the engine's mode with a fence.
TEST_F(Copies, GoOnFromChunkToChunk) {
  for (const uint32_t chipWord : {0x0001u, 0x0401u}) {
    options = {{"System.BmDebugFlags", 2}};
    ASSERT_NO_FATAL_FAILURE(Start(chipWord, 16));
    host::Bitmap bits(90, 20, BMF_1BPP), pixels(90, 20, BMF_8BPP);
    for (host::Bitmap* image : {&bits, &pixels})
      for (ULONG i = 0; i < (*image)->cjBits; ++i) image->Bytes()[i] = random();
    CPrimaryDmaBuffer* ring = session->Pdev()->commandRing;
    // Two things in one number: room / 4 is how many words are left in the chunk, from 0 to 23,
    // and room % 4 picks the source. So each kind of drawing meets the end of a chunk after every
    // one of these counts.
    for (int room = 0; room < 4 * 24; ++room) {
      {
        // Pads are single words that draw nothing, so they use up the chunk to the wanted place.
        // The lock is needed to write to the ring, and it is given back before the drawing.
        CDevLockGuard lock(session->Pdev());
        while (ring->limit - ring->write > room / 4) *ring->write++ = PacketHeader(kPktPad);
      }
      const RECTL to = AnyRect(80, 20);
      Draw([&](host::Canvas& canvas, SURFOBJ& desktop, SURFOBJ&) {
        SURFOBJ& source = room % 4 == 0 ? bits : room % 4 == 1 ? pixels : desktop;
        return canvas.Blt(to, &source, {0, room % 4}, nullptr, 0x6666);
      });
    }
    ExpectEqual();
  }
}

// When memory for a step is refused, the graphics engine draws in its place.
TEST_F(Copies, ComeOutWithoutMemoryForTheirSteps) {
  ASSERT_NO_FATAL_FAILURE(Start(1, 8));
  host::Brush hatch(host::Hatch::Cross, 0x123456, 0xFEDCBA);
  const HPALETTE_& palette = host::PaletteOf(*session->heads[0]->Surface());
  const host::Translation translation(host::UsualPalette(BMF_8BPP), palette);
  const auto draw = [&](int step) {
    Draw([&](host::Canvas& canvas, SURFOBJ& desktop, SURFOBJ& source) {
      const bool isPlain = &desktop == plain->Object();
      RECTL to = {10 * step, 5, 10 * step + 70, 45};
      POINTL from = {3, 4};
      XLATEOBJ colours = translation;
      // Memory is refused on the driver's side alone, as the other one has to give the right
      // picture. It is set again before the second drawing, so that this one meets the refusal at
      // the same step, and lifted at the end with 0.
      if (!isPlain) host::RefuseAllocation(step);
      const BOOL isDone = (isPlain ? EngCopyBits : DrvCopyBits)(&desktop, &source, nullptr, &colours, &to, &from);
      if (!isPlain) host::RefuseAllocation(step);
      const bool isCombined = canvas.Blt({5, 5 * step, 90, 50}, &source, {1, 2}, &hatch, 0xB8B8);
      host::RefuseAllocation(0);
      return isDone && isCombined;
    });
  };
  // Step 0 refuses nothing. It shows that the drawings work as such, and leaves in place whatever
  // is needed once.
  draw(0);
  Draw([&](host::Canvas& canvas, SURFOBJ&, SURFOBJ& source) {
    return canvas.Stretch({0, 0, 9, 9}, source, {0, 0, 5, 5});
  });
  for (int step = 1; step <= 6; ++step) draw(step);
  ExpectEqual();
}

// Old lines of the processor's caches must not hide what the engine has written.
TEST_F(Copies, EmptyTheCachesBeforeTheyRead) {
  for (const Memory memory : {Memory::Two, Memory::UncachedPages}) {
    ASSERT_NO_FATAL_FAILURE(Start(1, 16, memory));
    const uint32_t before = host::CacheFlushes();
    ExpectEqual();
    // The flushes are compared with the kind of memory in both directions: uncached pages need at
    // least two for the desktop's two pieces, and the usual ones must come with fewer.
    EXPECT_EQ(host::CacheFlushes() - before >= 2, memory == Memory::UncachedPages);  // the desktop comes in two pieces
  }
}

// The same way back. Translated copies between surfaces go both ways.
class CopiesOnChip : public Copies, public testing::WithParamInterface<uint32_t> {};

// Draws to both surfaces and at once copies from them to a bitmap of an application, so the driver
// has to wait for the board before it hands the pixels over. A second part turns colours into
// single bits, and with 8 bits a third one copies between surfaces through a table.
TEST_P(CopiesOnChip, TakePixelsToBitmaps) {
  const uint32_t chipWord = GetParam();
  for (const uint32_t bits : {8u, 16u, 32u}) {
    for (const Memory memory : {Memory::Two, Memory::One, Memory::FewPages}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits, memory "
                                      << static_cast<int>(memory));
      ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits, memory));
      const HPALETTE_& palette = host::PaletteOf(*session->heads[0]->Surface());
      for (int i = 0; i < 60; ++i) {
        const uint32_t seed = random();
        const LONG dx = Below(40), dy = Below(20);
        const ROP4 rop4 = (i % 5 ? 0xCC : seed % 16 * 0x11) * 0x101;
        const std::vector<RECTL> clip = AnyClip();
        const RECTL moved = AnyRect(40, 20);
        // The first is drawn to by the driver, the second by the graphics engine. The comparison
        // with the plain desktop gives 0 or 1 as the index, since Draw passes that desktop the
        // second time.
        std::optional<AnyBitmap> taken[2];
        // What is read was drawn a moment ago.
        Draw([&](host::Canvas& canvas, SURFOBJ& desktop, SURFOBJ& source) {
          std::optional<AnyBitmap>& to = taken[&desktop == plain->Object()];
          // The bitmap is built inside the call, which runs twice. With the same seed both sides
          // get the same format, size, colours and noise.
          random.seed(seed);
          to.emplace(*this, bits, i % 20 ? 90 : kWidth);
          const SIZEL size = (*to)->sizlBitmap;
          host::Canvas on(**to);
          on.SetClip(clip);
          const RECTL all = {dx / 2, dy / 2, size.cx, size.cy};
          SURFOBJ& read = i % 3 ? desktop : source;
          return canvas.Copy(moved, source, {dx, dy}) && host::Canvas(source).Copy(moved, desktop, {dy, dx}) &&
                 (rop4 == 0xCCCC ? on.Copy(all, read, {dx, dy}) : on.Blt(all, &read, {dx, dy}, nullptr, rop4));
        });
        ASSERT_EQ(host::Difference(*taken[0]->Bitmap(), *taken[1]->Bitmap()), "") << i;

        // One bit tells who has the background's colour.
        const auto mono = host::Translation::ToMono(palette, palette.RgbOf(host::Read(*plain)->Pixel(dx, dy)));
        std::optional<host::Bitmap> bitmaps[2];
        Draw([&](host::Canvas&, SURFOBJ& desktop, SURFOBJ&) {
          std::optional<host::Bitmap>& to = bitmaps[&desktop == plain->Object()];
          to.emplace(130, 30, BMF_1BPP);
          // Old bits that depend on the seed and the place alone, so they are equal on both sides.
          // Those outside the rectangle must still be there afterwards, also within a byte that is
          // partly written. The widths run from 1 to 80.
          for (ULONG k = 0; k < (*to)->cjBits; ++k) to->Bytes()[k] = static_cast<uint8_t>(k * seed >> 5);
          RECTL all = {dx, 1, dx + 1 + LONG(seed % 80), 29};
          POINTL from = {dx, dy / 2};
          if (&desktop == plain->Object()) return EngCopyBits(to->Object(), &desktop, nullptr, mono.get(), &all, &from);
          const uint32_t calls = FallbackCalls();
          const BOOL isDone = DrvCopyBits(to->Object(), &desktop, nullptr, mono.get(), &all, &from);
          EXPECT_EQ(FallbackCalls(), calls);
          return isDone;
        });
        ASSERT_EQ(host::Difference(*bitmaps[0], *bitmaps[1]), "") << i;

        std::vector<host::Rgb> colours(256);
        for (host::Rgb& colour : colours) colour = random() & 0xFFFFFF;
        const HPALETTE_ other(PAL_INDEXED, colours, 0, 0, 0);
        // The table leads from one palette to another, which needs a desktop that has one.
        if (bits != 8) continue;
        host::Translation translation(other, palette);
        Draw([&](host::Canvas&, SURFOBJ& desktop, SURFOBJ& source) {
          RECTL to = moved;
          POINTL from = {dx, dy};
          // Even rounds copy within the desktop, where source and target may overlap while the
          // pixels are translated. Odd ones take the bitmap.
          return (&desktop == plain->Object() ? EngCopyBits : DrvCopyBits)(&desktop, i % 2 ? &source : &desktop,
                                                                           nullptr, &translation, &to, &from);
        });
      }
      ExpectEqual();
    }
  }
}

// Each chip becomes a test of its own, so they can be run and can fail separately.
INSTANTIATE_TEST_SUITE_P(Chips, CopiesOnChip, testing::ValuesIn(kChips));

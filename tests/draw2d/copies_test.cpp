// Copies by the board, drawn once more by the graphics engine on bitmaps of its own.
#include <random>

#include "driver/core/device_lock.h"
#include "driver/draw2d/copy_engine.h"
#include "driver/draw2d/dev_bitmap.h"
#include "driver/state/engine_state.h"
#include "host/engine/drawing.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 340, kHeight = 50;

// A surface of the driver's, and a bitmap that should have the same picture.
struct Pair {
  Pair(host::Display& display, LONG width, LONG height)
      : own(display, width, height), plain(display, width, height, host::Keeper::Engine) {}
  host::Bitmap own, plain;
};

class Copies : public testing::Test {
 protected:
  void Start(uint32_t chipWord, uint32_t bits, uint32_t measures = 0, bool hasSecondMemory = true) {
    bitmap.reset();
    plain.reset();
    session.reset();
    host::BoardProfile profile = host::PlainProfile(1, chipWord);
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    if (!hasSecondMemory) profile.board.secondBytes = 0;
    session.emplace(profile);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", measures);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, bits)));
    ASSERT_TRUE(session->heads[0]->EnableSurface());
    host::Display& display = *session->heads[0];
    plain.emplace(display, kWidth, kHeight, host::Keeper::Engine);
    bitmap.emplace(display, 100, 70);
    ASSERT_TRUE(bitmap->own.IsDrivers());
    host::Bitmap noise(display, kWidth, 70, host::Keeper::Engine);
    for (ULONG i = 0; i < noise->cjBits; ++i) noise.Bytes()[i] = random();
    for (SURFOBJ* target : {display.Surface(), plain->Object(), bitmap->own.Object(), bitmap->plain.Object()})
      ASSERT_TRUE(host::Canvas(*target).Copy({0, 0, target->sizlBitmap.cx, target->sizlBitmap.cy}, noise, {0, 0}));
  }

  // call(canvas of the desktop, desktop, bitmap): with the driver's surfaces, and with the plain ones.
  template <class Call>
  void Draw(Call call) {
    SURFOBJ& desktop = *session->heads[0]->Surface();
    host::Canvas canvas(desktop), expected(*plain);
    ASSERT_TRUE(call(canvas, desktop, bitmap->own));
    ASSERT_TRUE(call(expected, *plain, bitmap->plain));
  }
  void ExpectEqual() {
    EXPECT_EQ(host::Difference(*host::Read(*session->heads[0]->Surface()), *plain), "");
    EXPECT_EQ(host::Difference(*host::Read(bitmap->own), bitmap->plain), "");
  }

  LONG Below(LONG limit) { return static_cast<LONG>(random() % limit); }
  RECTL AnyRect(LONG width, LONG height) {
    const LONG x = Below(kWidth), y = Below(kHeight);
    return {x, y, x + 1 + Below(width), y + 1 + Below(height)};
  }
  std::vector<RECTL> AnyClip() {
    std::vector<RECTL> clip(Below(3) ? 0 : Below(60));
    for (RECTL& part : clip) part = AnyRect(kWidth, kHeight);
    return clip;
  }
  uint32_t FallbackCalls() { return host::Calls(host::Service::BitBlt) + host::Calls(host::Service::CopyBits); }

  std::mt19937 random{1};
  std::optional<Session> session;
  std::optional<host::Bitmap> plain;
  std::optional<Pair> bitmap;
};

constexpr uint32_t kChips[] = {0x0001, 0x0009, 0x0101, 0x0401};

}  // namespace

constexpr LONG kSteps[] = {-33, -32, -31, -3, -2, -1, 0, 1, 2, 3, 31, 32, 33};

// Device bitmaps lie in the second memory, where there is one.
TEST_F(Copies, MoveInsideTheDesktopAndToBitmaps) {
  constexpr uint32_t kRop3s[] = {0xCC, 0xCC, 0xCC, 0x66, 0x88, 0x11, 0xEE, 0x33};
  for (const uint32_t chipWord : kChips) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      for (const bool hasSecondMemory : {true, false}) {
        SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits, second memory "
                                        << hasSecondMemory);
        ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits, 0, hasSecondMemory));
        const uint32_t calls = FallbackCalls();
        for (int i = 0; i < 250; ++i) {
          const LONG dx = kSteps[Below(std::size(kSteps))], dy = kSteps[Below(std::size(kSteps))];
          const RECTL to = AnyRect(i % 10 ? 70 : kWidth, kHeight);
          const std::vector<RECTL> clip = AnyClip();
          const ROP4 rop4 = kRop3s[Below(std::size(kRop3s))] * 0x101;
          const int between = i % 4;
          Draw([&](host::Canvas& desktopCanvas, SURFOBJ& desktop, SURFOBJ& source) {
            host::Canvas sourceCanvas(source);
            host::Canvas& canvas = between == 1 ? sourceCanvas : desktopCanvas;
            SURFOBJ& read = between == 2 ? source : desktop;
            canvas.SetClip(clip);
            const POINTL from = {to.left - dx, to.top - dy};
            return rop4 == 0xCCCC ? canvas.Copy(to, read, from) : canvas.Blt(to, &read, from, nullptr, rop4);
          });
        }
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
      host::Brush black(0);
      SURFOBJ& desktop = *session->heads[0]->Surface();
      for (int i = 0; i < 60; ++i) {
        const RECTL hole = AnyRect(40, 20);
        Draw([&](host::Canvas& canvas, SURFOBJ&, SURFOBJ&) { return canvas.Fill(hole, black); });
        RECTL to = {40 + Below(100), Below(15), 150 + Below(150), 20 + Below(15)};
        POINTL from = {to.left + kSteps[Below(std::size(kSteps))], Below(15)};
        const RECTL read = {from.x, from.y, from.x + to.right - to.left, from.y + to.bottom - to.top};
        ASSERT_TRUE(CopyBitsEngine(&desktop, &desktop, nullptr, nullptr, &to, &from, {.isTransparent = TRUE, .key = 0}));
        ASSERT_TRUE(host::Canvas(*plain).CopyWithout(0, to, *host::Read(*plain), read));
      }
      ExpectEqual();
    }
  }
}

// More than the engine's usual clock is for.
TEST(LargeCopies, Arrive) {
  Session session(host::PlainProfile(1, 0x0401));
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(1024, 768, 16)) && session.heads[0]->EnableSurface());
  host::Bitmap plain(*session.heads[0], 1024, 768, host::Keeper::Engine);
  host::Bitmap noise(*session.heads[0], 1024, 768, host::Keeper::Engine);
  std::mt19937 random(1);
  uint32_t ratio = 0xFFFFFFFF;
  for (ULONG i = 0; i < noise->cjBits; i += 7) noise.Bytes()[i] = random();
  for (SURFOBJ* target : {session.heads[0]->Surface(), plain.Object()}) {
    host::Canvas canvas(*target);
    ASSERT_TRUE(canvas.Copy({0, 0, 1024, 768}, noise, {0, 0}));
    ASSERT_TRUE(canvas.Copy({0, 0, 9, 9}, *target, {20, 0}));
    ratio = session.Adapter().engine2dState->clockRatio;
    ASSERT_TRUE(canvas.Copy({11, 5, 1024, 768}, *target, {0, 0}));
    ASSERT_TRUE(canvas.Copy({0, 0, 900, 700}, *target, {33, 40}));
  }
  EXPECT_EQ(host::Difference(*host::Read(*session.heads[0]->Surface()), plain), "");
  EXPECT_NE(ratio, 0xFFFFFFFF);
  EXPECT_EQ(session.Adapter().engine2dState->clockRatio, ratio);
}

// The board is still behind when the source changes, leaves video memory, or is deleted.
TEST_F(Copies, KeepWhatTheSourceHad) {
  for (const uint32_t chipWord : kChips) {
    for (const uint32_t measures : {0u, 1u}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << ", " << measures);
      ASSERT_NO_FATAL_FAILURE(Start(chipWord, 32, measures));
      host::Brush red(0xFF);
      for (LONG i = 0; i < 3; ++i) {
        Draw([&](host::Canvas& canvas, SURFOBJ& desktop, SURFOBJ& source) {
          host::Canvas on(source);
          return canvas.Copy({100 * i, 1, 100 * i + 90, 50}, source, {3, 2}) &&
                 on.Copy({5, 5, 60, 45}, desktop, {100 * i + 7, 4}) && on.Fill({20, 20, 50, 40}, red);
        });
        if (i == 0) {
          CDevLockGuard lock(session->Pdev());
          ASSERT_TRUE(DevBitmapEvictToDib(DevSurfaceOf(bitmap->own.Object())));
        }
      }
      ExpectEqual();
      Draw([&](host::Canvas& canvas, SURFOBJ&, SURFOBJ& source) { return canvas.Copy({9, 0, 99, 50}, source, {1, 1}); });
      bitmap.emplace(*session->heads[0], 100, 70);  // in the old one's place, and cleared
      EXPECT_EQ(host::Difference(*host::Read(*session->heads[0]->Surface()), *plain), "");
    }
  }
}

// Bitmaps of every kind, from any pixel on, in both directions, and with the ROPs that need no pattern. What they show changes right after.
TEST_F(Copies, BringBitmaps) {
  constexpr ULONG kFormats[] = {BMF_1BPP, BMF_4BPP, BMF_8BPP, BMF_16BPP, BMF_24BPP, BMF_32BPP};
  for (const uint32_t chipWord : kChips) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      for (const bool hasSecondMemory : {true, false}) {
        SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits, second memory "
                                        << hasSecondMemory);
        ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits, 0, hasSecondMemory));
        for (int i = 0; i < 200; ++i) {
          const ULONG format = kFormats[Below(std::size(kFormats))];
          const LONG width = i % 20 ? 1 + Below(90) : kWidth, height = 1 + Below(kHeight);
          std::vector<host::Rgb> colours(format == BMF_1BPP ? 2 : format == BMF_4BPP ? 16 : i % 2 ? 256 : 5);
          for (host::Rgb& colour : colours) colour = random() & 0xFFFFFF;
          const HPALETTE_ palette(PAL_INDEXED, colours, 0, 0, 0);
          const bool hasPalette = format <= BMF_8BPP && (bits != 8 || i % 3);
          host::Bitmap image(width, height, format, hasPalette ? &palette : nullptr);
          if (i % 4 == 0) {
            image->pvScan0 = image.Bytes() + (height - 1) * image->lDelta;
            image->lDelta = -image->lDelta;
          }
          for (ULONG k = 0; k < image->cjBits; ++k) image.Bytes()[k] = random();

          const POINTL from = {Below(width), Below(height)};
          const POINTL at = {Below(kWidth) - 5, Below(kHeight) - 5};
          const RECTL to = {at.x, at.y, at.x + width - from.x, at.y + height - from.y};
          const std::vector<RECTL> clip = AnyClip();
          const ROP4 rop4 = (i % 5 ? 0xCC : random() % 16 * 0x11) * 0x101;
          const uint32_t calls = FallbackCalls();
          Draw([&](host::Canvas& canvas, SURFOBJ&, SURFOBJ& bitmap) {
            host::Canvas other(bitmap);
            host::Canvas& on = i % 3 ? canvas : other;
            on.SetClip(clip);
            return rop4 == 0xCCCC ? on.Copy(to, image, from) : on.Blt(to, &image.operator SURFOBJ&(), from, nullptr, rop4);
          });
          const ULONG own = session->heads[0]->Surface()->iBitmapFormat;
          if (format <= BMF_8BPP || format == own || (format == BMF_24BPP && bits != 8)) {
            EXPECT_EQ(FallbackCalls(), calls) << format;
          }
          for (ULONG k = 0; k < image->cjBits; ++k) image.Bytes()[k] = ~image.Bytes()[k];
        }
        ExpectEqual();
      }
    }
  }
}

// Blits that only need a brush, drawn by the board and once more by the graphics engine on a bitmap of its own.
#include <atomic>
#include <bit>
#include <chrono>
#include <cstring>
#include <random>
#include <thread>

#include "driver/core/device_lock.h"
#include "driver/draw2d/device2d.h"
#include "driver/ring/command_buffer.h"
#include "tests/draw2d/drawn_twice.h"

namespace {

constexpr LONG kWidth = 340, kHeight = 50;

// The Any helpers take all their numbers from the fixture's one generator, so the same seed and
// the same order of calls give the same drawing again.
class Fills : public DrawnTwice {
 protected:
  Fills() : DrawnTwice(kWidth, kHeight) {}

  // The parameters go into the profile before Prepare builds the session from it. The option needs
  // that session, but has to be set before Begin loads the driver.
  void Start(uint32_t chipWord, uint32_t bits, const std::map<uint32_t, uint32_t>& parameters = {},
             uint32_t debugFlags = 0) {
    host::BoardProfile profile = host::PlainProfile(1, chipWord);
    profile.miniport.parameters = parameters;
    Prepare(profile);
    session->miniport.SetOption("System.MmDebugFlags", debugFlags);
    Begin(bits, 0);
  }
  // Never empty and never beyond the surface: with x at 339, Below(1) gives 0 and the right edge
  // is 340.
  RECTL AnyRect() {
    const LONG x = Below(kWidth), y = Below(kHeight);
    return {x, y, x + 1 + Below(kWidth - x), y + 1 + Below(kHeight - y)};
  }

  host::Rgb AnyColour() { return random() & 0xFFFFFF; }
  // Half of the brushes are solid, a quarter hatched and a quarter patterns.
  std::unique_ptr<host::Brush> AnyBrush() {
    switch (random() % 4) {
      case 0: return std::make_unique<host::Brush>(static_cast<host::Hatch>(random() % 6), AnyColour(), AnyColour());
      case 1: return AnyPattern(*session->heads[0]);
      default: return std::make_unique<host::Brush>(AnyColour());
    }
  }
  // In the pixels of the display, or in others.
  std::unique_ptr<host::Brush> AnyPattern(host::Display& display, LONG side = 8) {
    host::Bitmap same(display, side, side, host::Keeper::Engine), deep(side, side, BMF_24BPP);
    host::Bitmap& pattern = random() % 2 ? same : deep;
    for (ULONG i = 0; i < pattern->cjBits; ++i) pattern.Bytes()[i] = static_cast<uint8_t>(random());
    return std::make_unique<host::Brush>(pattern);
  }
};

// The sixteen raster operations that need no source: in each half byte the upper two bits repeat
// the lower two. 0x5A, or 0101 1010, is brush xor destination; 0xF0 copies the brush and 0x55
// inverts the destination.
constexpr uint32_t kRop3s[] = {0x00, 0x05, 0x0A, 0x0F, 0x50, 0x55, 0x5A, 0x5F,
                               0xA0, 0xA5, 0xAA, 0xAF, 0xF0, 0xF5, 0xFA, 0xFF};

}  // namespace

TEST_F(Fills, ComeOutAsTheGraphicsEngineDrawsThem) {
  for (const uint32_t chipWord : {0x0001u, 0x0009u, 0x0401u}) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits");
      Start(chipWord, bits);
      const uint32_t services = host::Calls(host::Service::BitBlt);
      for (int i = 0; i < 200; ++i) {
        const RECTL to = AnyRect();
        const uint32_t rop3 = kRop3s[Below(16)];
        const std::unique_ptr<host::Brush> brush = AnyBrush();
        const POINTL origin = {Below(30) - 15, Below(30) - 15};
        // Two fills out of three go without a clip; the third gets up to 59 rectangles, which may
        // overlap.
        std::vector<RECTL> clip(i % 3 ? 0 : Below(60));
        for (RECTL& part : clip) part = AnyRect();
        // Everything random is picked before this call, because Draw runs the lambda once for each
        // surface and both have to get the same fill.
        Draw([&](host::Canvas& canvas) {
          canvas.SetClip(clip);
          canvas.SetOrigin(origin);
          return canvas.Fill(to, *brush, rop3);
        });
      }
      // The pictures would match just as well if the driver handed its fills to the engine; only
      // this count tells the two apart.
      EXPECT_EQ(host::Calls(host::Service::BitBlt), services);
      EXPECT_EQ(Difference(), "");
    }
  }
}

// What the driver has to refuse or cut off by itself.
TEST_F(Fills, ChangeNothingOutsideTheSurface) {
  Start(0x0001, 32);
  host::Brush red(host::MakeRgb(255, 0, 0)), hatched(host::Hatch::Cross, 0xFF, 0xFF00);
  const std::unique_ptr<host::Brush> wide = AnyPattern(*session->heads[0], 16);
  // Empty, reversed, partly or wholly outside, and with coordinates such as 70000 that don't fit
  // into 16 bits.
  const RECTL rects[] = {{5, 5, 5, 20},          {5, 5, 20, 5},        {20, 20, 5, 5},        {-30, -20, 12, 9},
                         {300, 40, 70000, 80000}, {-70000, 15, 4, 17}, {-70000, -70000, 0, 0}, {340, 0, 400, 50},
                         {-70000, -70000, 70000, 70000}};
  const RECTL all = {0, 0, kWidth, kHeight};
  host::Clip one({{7, 3, 310, 45}}, all), several({{2, 2, 9, 6}, {40, 2, 339, 9}, {0, 18, 20, 50}}, all);
  for (CLIPOBJ* clip : std::initializer_list<CLIPOBJ*>{nullptr, &one, &several}) {
    for (host::Brush* brush : {&red, &hatched, wide.get()}) {
      for (RECTL to : rects) {
        // Both bytes hold the same raster operation, for foreground and background alike, so no
        // mask is needed.
        for (const ROP4 rop4 : {0xF0F0u, 0x5A5Au, 0x5555u}) {
          // Straight to the entry: the engine itself would cut them off before.
          for (SURFOBJ* target : {&Desktop(), plain->Object()}) {
            // Only the desktop has a dhsurf here, so it goes to the driver's entry and the bitmap
            // to the engine's.
            const auto blt = target->dhsurf ? &DrvBitBlt : &EngBitBlt;
            ASSERT_TRUE(blt(target, nullptr, nullptr, clip, nullptr, &to, nullptr, nullptr, brush->For(*target),
                            nullptr, rop4));
          }
        }
      }
    }
  }
  RECTL to = {3, 3, 30, 30};
  for (SURFOBJ* target : {&Desktop(), plain->Object()}) {
    const auto blt = target->dhsurf ? &DrvBitBlt : &EngBitBlt;
    // A pattern copy with no brush at all: both entries have to return TRUE and leave the same
    // pixels.
    ASSERT_TRUE(blt(target, nullptr, nullptr, nullptr, nullptr, &to, nullptr, nullptr, nullptr, nullptr, 0xF0F0));
  }
  EXPECT_EQ(Difference(), "");
}

// The graphics engine draws with the brushes that the driver can't take. When it finds no way either, the call says so.
TEST_F(Fills, DoWithoutARealizedBrush) {
  host::Bitmap deep(8, 8, BMF_24BPP);  // has to be converted
  for (ULONG i = 0; i < deep->cjBits; ++i) deep.Bytes()[i] = static_cast<uint8_t>(random());
  uint32_t asked = 1;
  // Round k refuses the k-th allocation of each fill, and asked grows to the most that a fill has
  // wanted. If that is 3, the rounds are 1, 2 and 3.
  for (uint32_t k = 1; k <= asked; ++k) {
    Start(0x0001, 32, {}, 1);  // 1: the CPU has no window onto the pattern that the board reads
    host::Brush pattern(deep), hatched(host::Hatch::Cross, AnyColour(), AnyColour()), unknown(host::Hatch::Cross, 1, 2);
    // Only the realization for the desktop loses its translation, which is why this brush alone
    // may fail below.
    static_cast<host::RealBrush*>(unknown.For(Desktop()))->translation.reset();
    LONG x = 10;
    for (host::Brush* brush : {&pattern, &hatched, &unknown}) {
      const RECTL to = {x, 3, x + 30, 40};
      // The rectangles are 30 wide but only 10 apart, so the xor of one fill also works on pixels
      // of the one before.
      x += 10;
      host::RefuseAllocation(k);
      const bool isDrawn = host::Canvas(Desktop()).Fill(to, *brush, 0x5A);
      // Read before the next call, which starts the count anew.
      asked = std::max(asked, host::AllocationsAsked());
      host::RefuseAllocation(0);
      EXPECT_TRUE(isDrawn || brush == &unknown) << k;
      // A fill that failed isn't repeated on the bitmap, so Difference also finds pixels that it
      // left on the desktop.
      if (isDrawn) host::Canvas(*plain).Fill(to, *brush, 0x5A);
    }
    EXPECT_EQ(Difference(), "") << k;
  }
}

// Palettes of greys have each colour as bright as it is, whatever the graphics engine finds nearest.
TEST_F(Fills, AreAsBrightAsTheirColour) {
  for (const uint32_t greys : {1u, 2u}) {
    Start(0x0001, 8, {{177, greys}, {178, 1}});
    for (int i = 0; i < 60; ++i) {
      host::Brush brush(AnyColour());
      const RECTL to = AnyRect();
      const std::vector<RECTL> clip = {AnyRect(), AnyRect()};
      // Draw won't do here, since the brush has to be changed between the two surfaces.
      const auto fill = [&](SURFOBJ& target) {
        host::Canvas canvas(target);
        if (i % 2) canvas.SetClip(clip);
        return canvas.Fill(to, brush);
      };
      ASSERT_TRUE(fill(*plain));
      ULONG& nearest = brush.For(Desktop())->iSolidColor;
      // Makes the engine's choice wrong for the desktop, 6 instead of 7 for example. The pictures
      // then match only if the driver finds the index from the colour itself.
      nearest ^= 1;
      ASSERT_TRUE(fill(Desktop()));
    }
    EXPECT_EQ(Difference(), "") << greys;
  }
}

// Each fill is a few words for the board, and asks nobody for anything.
TEST_F(Fills, TakeFewWords) {
  const auto wordsOf = [&](host::Brush& brush, uint32_t rop3, const std::vector<RECTL>& clip = {}) {
    host::Canvas canvas(Desktop());
    canvas.SetClip(clip);
    const RECTL to = {10, 4, 10 + 320, 44};
    // The first fill realizes the brush and leaves the board's state as the second one needs it,
    // so only the repeated fill is counted.
    canvas.Fill(to, brush, rop3);
    const uint32_t* start = session->Pdev()->commandRing->write;
    const uint64_t drawn = session->board.Progress().pixels;
    session->miniport.ForgetRequests();
    host::RefuseAllocation(0);
    canvas.Fill(to, brush, rop3);
    EXPECT_EQ(host::AllocationsAsked() + session->miniport.Requests(), 0u);
    // Had the call waited, the board would have drawn pixels by now and its count would have
    // moved.
    EXPECT_EQ(session->board.Progress().pixels, drawn) << "waits for the board";
    return session->Pdev()->commandRing->write - start;
  };
  host::Brush solid(0xFF), mono(host::Hatch::Cross, 1, 2);
  Start(0x0001, 32);
  const std::unique_ptr<host::Brush> pattern = AnyPattern(*session->heads[0]);
  EXPECT_EQ(wordsOf(solid, 0xF0), 5);
  EXPECT_EQ(wordsOf(solid, 0x5A), 7);
  EXPECT_EQ(wordsOf(mono, 0xF0), 9);
  EXPECT_EQ(wordsOf(*pattern, 0xF0), 9);
  const auto clipped = wordsOf(solid, 0xF0, {{20, 5, 30, 10}, {40, 12, 50, 20}});
  EXPECT_EQ(wordsOf(solid, 0xF0, {{20, 5, 30, 10}, {40, 12, 50, 20}, {60, 22, 70, 30}}), clipped + 4);
  Start(0x0401, 32);
  // At most 24 words here: 14, and one for each 32 pixels of the width.
  EXPECT_LE(wordsOf(solid, 0xF0), 14 + 320 / 32);
}

// Another thread may evict a bitmap until the drawing holds the device lock.
TEST_F(Fills, FollowAnEvictedBitmap) {
  Start(0x0001, 32);
  CDevSurface& surface = session->Pdev()->draw2d->primary;
  host::Bitmap away(*session->heads[0], kWidth, kHeight, host::Keeper::Engine);
  host::Brush red(host::MakeRgb(255, 0, 0)), hatched(host::Hatch::Cross, 0xFF, 0xFF00);
  host::Canvas canvas(Desktop());
  std::atomic<bool> hasBegun = false;
  for (host::Brush* brush : {&red, &hatched}) {
    ASSERT_TRUE(canvas.Fill({0, 0, 4, 4}, *brush));  // realizes it
    hasBegun = false;
    // Declared outside the block, because the join has to come after the lock is released; the
    // thread can't finish its fill before that.
    std::thread thread;
    {
      CDevLockGuard lock(session->Pdev());
      thread = std::thread([&] {
        hasBegun = true;
        EXPECT_TRUE(canvas.Fill({8, 4, 40, 30}, *brush));
      });
      while (!hasBegun) std::this_thread::yield();
      // hasBegun is set ahead of the fill, so this gives the thread time to get as far as the
      // lock.
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      surface.evictedDib = away.Object();
      surface.flags |= kDevEvicted;
    }
    thread.join();
    surface.flags &= ~kDevEvicted;
    surface.evictedDib = nullptr;
    // Only the small fill is repeated: the thread's rectangle belongs on the bitmap that stood in
    // for the desktop and must not show on the desktop.
    ASSERT_TRUE(host::Canvas(*plain).Fill({0, 0, 4, 4}, *brush));
    EXPECT_EQ(Difference(), "");
    EXPECT_NE(away.Pixel(12, 4), 0u);
  }
}

// Colours that the palette lacks are mixed from its sixteen fixed ones.
TEST(Dither, KeepsTheMeanOfEveryColour) {
  constexpr host::Rgb kDark[] = {0x000000, 0x000080, 0x008000, 0x008080, 0x800000, 0x800080, 0x808000, 0xC0C0C0};
  // From 0xF9 on, the low three bits switch red, green and blue fully on: 0xFB is red with green,
  // 0x00FFFF.
  const auto colourOf = [&](uint8_t index) -> host::Rgb {
    if (index < 8) return kDark[index];
    return index == 0xF8 ? 0x808080 : (index & 1 ? 0xFF : 0) | (index & 2 ? 0xFF00 : 0) | (index & 4 ? 0xFF0000 : 0);
  };
  for (uint32_t red = 0; red < 256; red += 15) {
    for (uint32_t green = 0; green < 256; green += 15) {
      for (uint32_t blue = 0; blue < 256; blue += 15) {
        uint8_t pixels[72];
        // 0x99 is no fixed colour's index, so a pixel left unwritten fails the check below, and
        // the last eight bytes show a write past the 64 pixels.
        std::memset(pixels, 0x99, sizeof(pixels));
        ASSERT_EQ(
            DrvDitherColor(nullptr, DM_DEFAULT, host::MakeRgb(red, green, blue), reinterpret_cast<ULONG*>(pixels)),
            DCR_DRIVER);
        uint32_t sums[3] = {};
        for (uint32_t i = 0; i < 64; ++i) {
          ASSERT_TRUE(pixels[i] < 8 || pixels[i] >= 0xF8);
          // Red is the lowest byte. A pattern that is red all over sums to 64 * 255 = 16320, a
          // mean of 255.
          for (uint32_t k = 0; k < 3; ++k) sums[k] += colourOf(pixels[i]) >> 8 * k & 0xFF;
        }
        ASSERT_NEAR(sums[0] / 64.0, red, 5) << green << ' ' << blue;
        ASSERT_NEAR(sums[1] / 64.0, green, 5) << red << ' ' << blue;
        ASSERT_NEAR(sums[2] / 64.0, blue, 5) << red << ' ' << green;
        ASSERT_EQ(pixels[64], 0x99);
      }
    }
  }
}

TEST(Dither, SetsAsManyBitsAsAGreyIsBright) {
  for (const uint32_t level : {0u, 1u, 40u, 128u, 254u, 255u}) {
    // The rows start with a bit set, so one left unwritten is counted too; the ninth shows a write
    // past the end.
    ULONG rows[9] = {1, 1, 1, 1, 1, 1, 1, 1, 0x99};
    DrvDitherColor(nullptr, DM_MONOCHROME, level * 0x10101, rows);
    uint32_t bits = 0;
    for (uint32_t i = 0; i < 8; ++i) bits += std::popcount(rows[i]);
    // Level 40 gives 41 / 4 = 10 bits and level 255 all 64. Whole words are counted, so stray bits
    // beyond a row's eight pixels fail as well.
    EXPECT_EQ(bits, (level + 1) / 4) << level;
    EXPECT_EQ(rows[8], 0x99u);
  }
}

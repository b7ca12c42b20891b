// Smoothed text by the board, and by the graphics engine on a bitmap of its own.
#include <random>
#include <thread>

#include "driver/draw2d/device2d.h"
#include "driver/draw2d/text/glyph_cache.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/drawing.h"
#include "host/engine/fonts.h"
#include "host/engine/pixels.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

// What a test draws goes to the head's surface and to plain, a bitmap that starts with the same
// ground, and Difference compares the two. The calls to TextOut are counted besides, since a text
// that the driver hands back to the graphics engine would look right as well.
class SmoothText : public testing::Test {
 protected:
  void Start(uint32_t chipWord, uint32_t bits, uint32_t gamma, LONG width = 340, LONG height = 120) {
    Start(host::PlainProfile(1, chipWord), bits, gamma, width, height);
  }
  void Start(host::BoardProfile profile, uint32_t bits, uint32_t gamma, LONG width = 340, LONG height = 120) {
    // The bitmap was made on a head of the session, so it goes first.
    plain.reset();
    session.reset();
    profile.miniport.modes = {{static_cast<uint32_t>(width), static_cast<uint32_t>(height), 60}};
    session.emplace(profile);
    // The option holds ten times the gamma: 20 stands for 2.0. Both sides need the same one, or
    // the edges of the letters would differ.
    session->miniport.SetOption("DisplayDriver.AlphaTextGamma", gamma);
    host::textGamma = gamma / 10.0;
    ASSERT_TRUE(session->Load());
    ASSERT_TRUE(session->EnableHead(0, host::Mode(width, height, bits)) && session->heads[0]->EnableSurface());
    plain.emplace(*session->heads[0], width, height, host::Keeper::Engine);
    host::Brush ground(0x336699);
    Draw([&](host::Canvas& canvas) { return canvas.Fill({0, 0, width, height}, ground); });
    calls = host::Calls(host::Service::TextOut);
  }
  void TearDown() override { host::textGamma = 2; }

  template <class Call>
  void Draw(Call call) {
    host::Canvas canvas(*session->heads[0]->Surface()), expected(*plain);
    ASSERT_TRUE(call(canvas));
    ASSERT_TRUE(call(expected));
  }
  void Write(POINTL at, std::u16string_view text, host::Font& font,
             const host::Canvas::Lettering& look = {.colour = 0xFF}) {
    Draw([&](host::Canvas& canvas) { return canvas.Text(at, text, font, look); });
  }
  uint32_t FallbackCalls() const { return host::Calls(host::Service::TextOut) - calls; }

  // The first pixel with a channel that is more steps away.
  std::string Difference(int steps) {
    const auto shown = host::Read(*session->heads[0]->Surface());
    const SIZEL size = session->heads[0]->Surface()->sizlBitmap;
    const bool isNarrow = session->heads[0]->Surface()->iBitmapFormat == BMF_16BPP;
    // Shifts and masks of the channels, for 32 bits and for 16. A step is one in the channel's own
    // depth: in 16 bits 0x0821 and 0 are 2,081 apart as numbers, yet 1 apart in each channel. The
    // top byte of a 32-bit pixel isn't compared.
    constexpr uint32_t kShifts[2][3] = {{0, 8, 16}, {0, 5, 11}}, kMasks[2][3] = {{255, 255, 255}, {31, 63, 31}};
    for (LONG y = 0; y < size.cy; ++y) {
      for (LONG x = 0; x < size.cx; ++x) {
        const uint32_t a = shown->Pixel(x, y), b = plain->Pixel(x, y);
        if (a == b) continue;
        for (uint32_t i = 0; i < 3; ++i) {
          const uint32_t shift = kShifts[isNarrow][i], mask = kMasks[isNarrow][i];
          if (std::abs(int(a >> shift & mask) - int(b >> shift & mask)) > steps)
            return (testing::Message() << x << ", " << y << std::hex << ": " << a << " for " << b).GetString();
        }
      }
    }
    return "";
  }

  std::optional<Session> session;
  std::optional<host::Bitmap> plain;
  uint32_t calls = 0;
};

TEST_F(SmoothText, MixesAsTheGraphicsEngineDoes) {
  host::Font font({.height = 20, .isSmooth = true});
  for (const uint32_t gamma : {10u, 20u}) {
    for (const uint32_t bits : {16u, 32u}) {
      SCOPED_TRACE(testing::Message() << gamma << ", " << bits << " bits");
      ASSERT_NO_FATAL_FAILURE(Start(0x0001, bits, gamma));
      Write({5, 5}, u"Smooth text", font, {.colour = 0xFFFFFF});
      EXPECT_EQ(FallbackCalls(), 0u);
      EXPECT_EQ(Difference(gamma == 10 ? 1 : 3), "");
    }
  }
}

// Texts through many clip rectangles, beyond the edges, wider than the image of letters, with letters that are too
// large for the cache, and in runs. Each goes to a place of its own.
TEST_F(SmoothText, TakesEveryText) {
  host::Font small({.height = 12, .isSmooth = true}),
      large({.face = host::Face::Serif, .height = 200, .isSmooth = true});
  host::Font huge({.height = 240, .isSmooth = true}),
      even({.face = host::Face::Fixed, .height = 240, .isSmooth = true});
  for (const uint32_t chipWord : {0x0009u, 0x0401u}) {
    SCOPED_TRACE(testing::Message() << std::hex << chipWord);
    ASSERT_NO_FATAL_FAILURE(Start(chipWord, 32, 10, 2400, 300));
    const std::u16string line(600, u'e');
    Write({-20, 0}, line, small, {.colour = 0xFFFFFF, .ground = 0x102030});
    Write({5, 20}, u"in runs of three", small, {.colour = 0xFFFF, .longestRun = 3});
    Write({300, 60}, u"Large", large, {.colour = 0});
    Write({1400, 60}, u"AB", huge, {.colour = 0xFF00});
    Write({1850, 30}, u"CDE", even, {.colour = 0xFF00FF});
    Draw([&](host::Canvas& canvas) {
      std::vector<RECTL> clip;
      // Strips 3 pixels wide that start 5 apart, with tops at 50, 51, 52 and round again: the
      // fifth is {1020, 51, 1023, 64}. Neighbours differ in their tops, so they don't form one row
      // of equal parts.
      for (LONG i = 0; i < 60; ++i) clip.push_back({1000 + 5 * i, 50 + i % 3, 1003 + 5 * i, 64});
      canvas.SetClip(clip);
      return canvas.Text({1000, 50}, u"Through sixty rectangles, of which each shows a part", small, {.colour = 0xFF});
    });
    EXPECT_EQ(FallbackCalls(), 0u);
    EXPECT_EQ(Difference(1), "");
  }
}

TEST_F(SmoothText, TakesThreeWordsForALetter) {
  host::Font font({.height = 14, .isSmooth = true});
  ASSERT_NO_FATAL_FAILURE(Start(0x0001, 32, 20));
  const CPrimaryDmaBuffer* ring = session->Pdev()->commandRing;
  const uint32_t* before = nullptr;
  // The first round also loads the letters. Setting before anew leaves just the second to be
  // measured, which may take 160 words besides the 60 for its 20 letters.
  for (uint32_t round = 0; round < 2; ++round) {
    before = ring->write;
    Write({5, 5}, u"Twenty letters, so!!", font);
  }
  EXPECT_LE(ring->write - before, 160 + 3 * 20);
}

// The 3D engine doesn't read beyond the 2048th pixel of a texture.
TEST_F(SmoothText, MixesLightOnWideDesktops) {
  host::Font font({.height = 20, .isSmooth = true});
  ASSERT_NO_FATAL_FAILURE(Start(0x0001, 32, 20, 2400, 60));
  // This text begins 18 pixels before the border and runs over it; the next begins 52 pixels
  // behind it.
  Write({2030, 5}, u"across the border", font, {.colour = 0xFFFFFF});
  Write({2100, 30}, u"and behind it", font, {.colour = 0, .ground = 0xC0C0C0});
  EXPECT_EQ(FallbackCalls(), 0u);
  EXPECT_EQ(Difference(3), "");
}

TEST_F(SmoothText, DoesWithoutRoomForLargeLetters) {
  host::Font large({.height = 200, .isSmooth = true}), small({.height = 12, .isSmooth = true});
  host::BoardProfile profile = host::LocalRingsProfile(1);
  profile.board.secondBytes = 0;
  ASSERT_NO_FATAL_FAILURE(Start(profile, 32, 10));
  Write({5, 5}, u"Large", large, {.colour = 0xFF, .ground = 0xFF00});
  EXPECT_GE(FallbackCalls(), 1u);
  // The small text lies on the large one, so it must come out on top even when the graphics engine
  // wrote the other.
  Write({9, 9}, u"and small", small, {.colour = 0xFFFF});
  EXPECT_EQ(Difference(1), "");
}

// Nothing is written twice, and nothing left out, whatever is refused in the midst of it.
TEST_F(SmoothText, SurvivesEveryRefusal) {
  const std::u16string line(600, u'e');
  // Round k has its k-th allocation refused. asked starts at 1 so that a first round takes place,
  // and then holds how many allocations the two texts asked for: if that stays at 5, the loop ends
  // after k = 5.
  for (uint32_t k = 1, asked = k; k <= asked; ++k) {
    SCOPED_TRACE(k);
    host::Font small({.height = 12, .isSmooth = true}),
        large({.face = host::Face::Serif, .height = 80, .isSmooth = true});
    ASSERT_NO_FATAL_FAILURE(Start(0x0001, 32, 20, 2400, 110));
    host::Canvas canvas(*session->heads[0]->Surface()), expected(*plain);
    // The expected picture is written before the refusal is set, so that it can strike nothing but
    // the texts on the head's surface.
    ASSERT_TRUE(expected.Text({0, 0}, line, small, {.colour = 0xFFFFFF, .ground = 0x808080}));
    ASSERT_TRUE(expected.Text({10, 20}, u"Large letters, all of them different", large, {.colour = 0xFFFFFF}));
    host::RefuseAllocation(k);
    EXPECT_TRUE(canvas.Text({0, 0}, line, small, {.colour = 0xFFFFFF, .ground = 0x808080}));
    EXPECT_TRUE(canvas.Text({10, 20}, u"Large letters, all of them different", large, {.colour = 0xFFFFFF}));
    asked = host::AllocationsAsked();
    // Difference reads the surface back and must not meet the refusal.
    host::RefuseAllocation(0);
    ASSERT_EQ(Difference(3), "");
  }
}

// Two programs write on two heads, with more letters than the cache takes, and draw otherwise meanwhile.
TEST(SmoothTexts, OfTwoHeadsShareTheCache) {
  constexpr LONG kWidth = 700, kHeight = 240, kBand = 60;
  host::BoardProfile profile = host::PlainProfile(2);
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  Session session(profile);
  session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  session.miniport.SetOption("DisplayDriver.AlphaTextGamma", 10);
  // There is no fixture here, so the test sets the gamma itself, 1 to go with the option's 10, and
  // puts it back at the end.
  host::textGamma = 1;
  ASSERT_TRUE(session.Load());
  for (uint32_t head : {0, 1})
    ASSERT_TRUE(session.EnableHead(head, host::Mode(kWidth, kHeight, head ? 16 : 32)) &&
                session.heads[head]->EnableSurface());
  const uint32_t calls = host::Calls(host::Service::TextOut);
  // Runs on one thread for each head. The bitmaps, the generator, the fonts and the string for the
  // result belong to one call, so the two threads meet in the session and in what the driver
  // shares between heads.
  const auto program = [&, seed = Given("SEED")](uint32_t head, uint32_t rounds, std::string* difference) {
    host::Display& display = *session.heads[head];
    host::Bitmap plain(display, kWidth, kHeight, host::Keeper::Engine), picture(display, 200, kBand);
    std::mt19937 random(head + seed);
    for (uint32_t round = 0; round < rounds; ++round) {
      // Four bands of 60 make up the height of 240, and a round fills its band from edge to edge.
      // Four rounds therefore cover the whole desktop, so a new bitmap can be compared without a
      // copy of what was there before.
      const LONG top = round % 4 * kBand;
      const host::Rgb ground = random() & 0xFFFFFF, colour = random() & 0xFFFFFF;
      host::Font font({.height = 48 + random() % 10, .isSmooth = true});
      std::u16string text;
      for (uint32_t i = 0; i < 90; ++i) text += static_cast<char16_t>(u'!' + i);
      const POINTL at = {-static_cast<LONG>(random() % 1500), top};
      // With a constant alpha of 255 and no alpha in the pixels, the blend leaves the picture's
      // own colour, which is the ground. It covers the text in the last 200 columns, so it would
      // show if the two changed places.
      const BLENDFUNCTION half = {AC_SRC_OVER, 0, 255, 0};
      for (SURFOBJ* target : {display.Surface(), plain.Object()}) {
        host::Canvas canvas(*target);
        host::Brush brush(ground);
        EXPECT_TRUE(canvas.Fill({0, top, kWidth, top + kBand}, brush));
        EXPECT_TRUE(canvas.Text(at, text, font, {.colour = colour}));
        EXPECT_TRUE(host::Canvas(picture).Fill({0, 0, 200, kBand}, brush));
        EXPECT_TRUE(canvas.Blend({500, top, 700, top + kBand}, picture, {0, 0, 200, kBand}, half));
      }
    }
    const auto shown = host::Read(*display.Surface());
    for (LONG i = 0; i < kWidth * kHeight && difference->empty(); ++i) {
      const uint32_t a = shown->Pixel(i % kWidth, i / kWidth), b = plain.Pixel(i % kWidth, i / kWidth);
      // mask & -mask is the lowest bit of a channel and so one step of it: 0x20 for a green of
      // 0x07E0. The difference is taken in 64 bits because it may be negative.
      for (const ULONG mask : host::PaletteOf(*display.Surface()).masks)
        if (std::abs(int64_t{a & mask} - (b & mask)) > (mask & -mask))
          *difference =
              (testing::Message() << i % kWidth << ", " << i / kWidth << std::hex << ": " << a << " for " << b)
                  .GetString();
    }
  };
  std::string differences[2];
  std::thread other([&] { program(1, 12, &differences[1]); });
  // The calling thread draws on the first head. The results are read after the join, when the
  // other thread no longer writes to its string.
  program(0, 12, &differences[0]);
  other.join();
  EXPECT_EQ(differences[0], "");
  EXPECT_EQ(differences[1], "");
  // The cache was made for the first head, and stays when that goes.
  session.DisableHead(0);
  program(1, 4, &differences[1]);
  EXPECT_EQ(differences[1], "");
  EXPECT_EQ(host::Calls(host::Service::TextOut) - calls, 0u);
  host::textGamma = 2;
  // The programs' bitmaps and fonts went when their calls returned, so they can't be what is left
  // behind.
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

}  // namespace

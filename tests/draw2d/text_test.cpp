// Text by the board, written once more by the graphics engine on a bitmap of its own. Nobody looks before the end.
#include <random>
#include <thread>

#include "driver/core/device_lock.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/text/glyph_cache.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/ring/command_buffer.h"
#include "driver/surface/surface.h"
#include "driver/surface/transfer.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 340, kHeight = 120;
constexpr uint32_t kChips[] = {0x0001, 0x0009, 0x0401};

// Draw repeats a drawing on the head's surface and on plain, and ExpectEqual compares them once
// the test is done. Start makes a new session for that; Enable alone is enough when the driver
// stays loaded and just the head comes back.
class Text : public testing::Test {
 protected:
  void Start(uint32_t chipWord, uint32_t bits) { Start(host::PlainProfile(1, chipWord), bits); }
  void Start(host::BoardProfile profile, uint32_t bits) {
    plain.reset();
    session.reset();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    session.emplace(profile);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);  // nobody waits for the end of a string
    // debugFlags is read here, so a test has to set it before Start.
    session->miniport.SetOption("System.MmDebugFlags", debugFlags);
    ASSERT_TRUE(session->Load());
    ASSERT_NO_FATAL_FAILURE(Enable(bits));
  }
  void Enable(uint32_t bits) {
    ASSERT_TRUE(session->EnableHead(0, host::Mode(kWidth, kHeight, bits)) && session->heads[0]->EnableSurface());
    plain.emplace(*session->heads[0], kWidth, kHeight, host::Keeper::Engine);
    host::Brush ground(0x336699);
    Draw([&](host::Canvas& canvas) { return canvas.Fill({0, 0, kWidth, kHeight}, ground); });
    calls = host::Calls(host::Service::TextOut);
  }

  template <class Call>
  void Draw(Call call) {
    // The call runs once for each canvas. It must not take random numbers itself, or the two would
    // draw different things.
    host::Canvas canvas(*session->heads[0]->Surface()), expected(*plain);
    ASSERT_TRUE(call(canvas));
    ASSERT_TRUE(call(expected));
  }
  void ExpectEqual() {
    EXPECT_EQ(host::Difference(*host::Read(*session->heads[0]->Surface()), *plain), "");
  }
  void Write(POINTL at, std::u16string_view text, host::Font& font,
             const host::Canvas::Lettering& look = {.colour = 0xFF}) {
    Draw([&](host::Canvas& canvas) { return canvas.Text(at, text, font, look); });
  }
  CGlyphCache& Cache() { return *session->Adapter().glyphCache; }
  uint32_t FallbackCalls() const { return host::Calls(host::Service::TextOut) - calls; }

  LONG Below(LONG limit) { return static_cast<LONG>(random() % limit); }
  RECTL AnyRect() {
    const LONG x = Below(kWidth), y = Below(kHeight);
    // At least one pixel in both directions, and it may reach beyond the desktop: x = 300 allows a
    // right edge of up to 640.
    return {x, y, x + 1 + Below(kWidth), y + 1 + Below(60)};
  }
  std::u16string AnyText(uint32_t length) {
    std::u16string text;
    while (text.size() < length) text += static_cast<char16_t>(' ' + Below(95));
    return text;
  }

  std::mt19937 random{1 + Given("SEED")};
  std::optional<Session> session;
  std::optional<host::Bitmap> plain;
  uint32_t calls = 0, debugFlags = 0;
};

TEST_F(Text, ShowsWhatTheGraphicsEngineWrites) {
  host::Font fonts[] = {host::Font({.height = 14}), host::Font({.face = host::Face::Fixed, .height = 11}),
                        host::Font({.face = host::Face::Serif, .height = 37}), host::Font({.height = 200}),
                        host::Font({.face = host::Face::Fixed, .height = 170})};
  for (const uint32_t chipWord : kChips) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits");
      ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits));
      for (int i = 0; i < 150; ++i) {
        // About one round in three asks for a clip, of up to 59 rectangles, which may overlap and
        // come in no order.
        std::vector<RECTL> clip(Below(3) ? 0 : Below(60));
        for (RECTL& part : clip) part = AnyRect();
        // The runs go from 0 to 6 and the fonts from 0 to 4, so 35 rounds meet every pair of them,
        // and 150 do so more than four times.
        host::Canvas::Lettering look = {.colour = random() & 0xFFFFFF, .longestRun = i % 7u};
        if (Below(2)) look.ground = random() & 0xFFFFFF;
        if (!Below(4)) look.box = AnyRect();
        const POINTL at = {Below(kWidth + 40) - 40, Below(kHeight + 30) - 30};
        const std::u16string text = AnyText(Below(40));
        host::Font& font = fonts[i % 5];
        Draw([&](host::Canvas& canvas) {
          canvas.SetClip(clip);
          return canvas.Text(at, text, font, look);
        });
      }
      EXPECT_EQ(FallbackCalls(), 0u);
      ExpectEqual();
    }
  }
}

// New letters take the place of those that the board still has to write.
TEST_F(Text, GoesOnWhenTheCacheIsFull) {
  host::Font font({.height = 14}), other({.face = host::Face::Serif, .height = 14});
  for (const uint32_t chipWord : kChips) {
    SCOPED_TRACE(testing::Message() << std::hex << chipWord);
    ASSERT_NO_FATAL_FAILURE(Start(chipWord, 32));
    for (LONG line = 0; line < 6; ++line) {
      if (line & 1) Cache().next = Cache().limit - 700;
      Write({5, 16 * line}, line & 1 ? u"ABCDEFGHIJKLMNOPQRSTUVWXYZ" : u"abcdefghijklmnopqrstuvwxyz",
            line & 2 ? other : font);
    }
    EXPECT_LT(Cache().next, Cache().limit / 2);
    EXPECT_EQ(FallbackCalls(), 0u);
    ExpectEqual();
  }
}

// Accents take no room: all of these lie on one letter.
TEST_F(Text, MayBeLongerThanAPartOfTheRing) {
  host::Font font({.height = 14});
  // The two letters behind the 40,000 accents show whether the text is carried through to its end.
  const std::u16string text = u"ab" + std::u16string(40000, 0x301) + u"cd";
  for (const host::BoardProfile& profile : {host::PlainProfile(1), host::LocalRingsProfile(1)}) {
    ASSERT_NO_FATAL_FAILURE(Start(profile, 32));
    Write({5, 5}, text, font);
    Write({5, 25}, text, font, {.colour = 0xFF00, .ground = 0});
    EXPECT_EQ(FallbackCalls(), 0u);
    ExpectEqual();
  }
}

// What waits leaves little room at the end of each part. Accents take no room on the desktop.
TEST_F(Text, LiesInOnePartOfTheRing) {
  host::Font font({.height = 14});
  host::Brush dot(0xFF0000);
  const std::u16string text = AnyText(30) + std::u16string(1200, 0x301) + AnyText(30);
  ASSERT_NO_FATAL_FAILURE(Start(0x0001, 32));
  Write({5, 5}, text, font);
  const CPrimaryDmaBuffer* ring = session->Pdev()->commandRing;
  for (LONG line = 1; line < 10; ++line) {
    // Fills of one pixel use up this part of the ring until 60 words or fewer are left, far less
    // than a text of 1,260 characters takes. They fall on the rows of the first text, so a wrong
    // order would show as well.
    while (ring->limit - ring->write > 60) {
      const LONG x = Below(kWidth), y = Below(16);
      Draw([&](host::Canvas& canvas) { return canvas.Fill({x, y, x + 1, y + 1}, dot); });
    }
    Write({5, 16 * line}, text, font);
  }
  EXPECT_EQ(FallbackCalls(), 0u);
  ExpectEqual();
}

TEST_F(Text, FindsItsLettersAgain) {
  host::Font font({.height = 14}), large({.height = 200});
  ASSERT_NO_FATAL_FAILURE(Start(0x0001, 8));
  Write({5, 5}, u"  ", font);
  Write({5, 5}, u"before", font);
  {
    // Colour tables go where the engine reads letters from.
    C2dOperation operation(session->Pdev());
    // If the next text took its letters from where this table lies, it would find nothing but set
    // bits and look wrong.
    std::vector<ULONG> colours(256, 0xFFFFFFFF);
    XLATEOBJ table = {};
    table.flXlate = XO_TABLE;
    table.pulXlate = colours.data();
    table.cEntries = 256;
    ASSERT_TRUE(EngineChannelLoadBitmap(session->Pdev()->draw2d->colours, &table));
  }
  // The letters of "before" are in the cache already while a and t are new, so old and new ones
  // meet in one string.
  Write({5, 25}, u"before, after", font);
  Write({90, -50}, u"W", large);
  Write({5, 45}, u"before, after", font);
  ExpectEqual();

  // The cache's memory comes and goes with the mode.
  ASSERT_TRUE(session->heads[0]->AssertMode(false));
  EXPECT_FALSE(Cache().allocated);
  ASSERT_TRUE(session->heads[0]->AssertMode(true));
  // Nothing is assumed about what the desktop shows after the change of mode, so the ground is
  // laid again on both sides. The letters of the next text have to be loaded again, since the
  // cache's memory went.
  Draw([&](host::Canvas& canvas) {
    host::Brush ground(0x336699);
    return canvas.Fill({0, 0, kWidth, kHeight}, ground);
  });
  Write({5, 5}, u"before, after", font);
  EXPECT_EQ(FallbackCalls(), 0u);
  ExpectEqual();
}

// They are read from where the letters are.
TEST_F(Text, GoesOnAfterCopiesBetweenSurfaces) {
  host::Font font({.height = 14});
  ASSERT_NO_FATAL_FAILURE(Start(0x0001, 32));
  CPdev* pdev = session->Pdev();
  {
    // The lock is taken around the calls that go straight into the driver. The texts between them
    // come through its entries, as those of a program do.
    const auto create = [&] {
      CDevLockGuard lock(pdev);
      CSurfaceRequest request;
      request.format = FindFormatById(pdev->adapter->formats, Format::A8R8G8B8);
      request.column = 5;
      request.flags = kSurfaceLocal;
      request.width = request.height = 64;
      return std::unique_ptr<CSurface>(SurfaceCreate(pdev, &request));
    };
    std::unique_ptr<CSurface> source = create(), target = create();
    ASSERT_TRUE(source && target);
    SurfaceCopyRequest copy;
    copy.source = copy.destination = {0, 0, 64, 64};
    // Loads the letters. The same text after each copy finds them in the cache, so no loading can
    // set the engine right by the way.
    Write({5, 5}, u"before, after", font);
    // 0 is the plain copy, 1 the one with DirectRegisters and 2 is StripBlit. Each is followed by
    // a text on a line of its own, at 25, 45 and 65.
    for (uint32_t way : {0, 1, 2}) {
      {
        CDevLockGuard lock(pdev);
        copy.flags = way == 1 ? uint32_t{SurfaceCopyRequest::DirectRegisters} : 0;
        EXPECT_TRUE(way == 2 ? StripBlit(target.get(), source.get(), &copy)
                             : SurfaceCopy(target.get(), source.get(), &copy));
      }
      Write({5, 25 + 20 * LONG(way)}, u"before, after", font);
    }
    ExpectEqual();
    // This lock is declared after the surfaces and so would go before them. They are freed by hand
    // to have it held meanwhile.
    CDevLockGuard lock(pdev);
    source.reset();
    target.reset();
  }
}

TEST_F(Text, TakesThreeWordsForALetter) {
  host::Font font({.height = 14});
  ASSERT_NO_FATAL_FAILURE(Start(0x0001, 32));
  const CPrimaryDmaBuffer* ring = session->Pdev()->commandRing;
  const uint32_t* before = nullptr;
  // The first round loads the letters and the second is measured: 12 + 3 * 20 = 72 words exactly.
  // The clip saves none, since all 20 characters are counted.
  for (uint32_t round = 0; round < 2; ++round) {
    before = ring->write;
    Draw([&](host::Canvas& canvas) {
      canvas.SetClip({{7, 7, 60, 15}});
      return canvas.Text({5, 5}, u"Twenty letters, so!!", font, {.colour = 0xFF, .ground = 0});
    });
  }
  EXPECT_EQ(ring->write - before, 12 + 3 * 20) << "behind a clip rectangle, and on a background";
  ExpectEqual();
}

TEST_F(Text, DoesWithoutRoomForLargeLetters) {
  host::Font font({.height = 200});
  host::BoardProfile profile = host::LocalRingsProfile(1);
  profile.board.secondBytes = 0;
  ASSERT_NO_FATAL_FAILURE(Start(profile, 32));
  Write({5, 5}, u"Large", font, {.colour = 0xFF, .ground = 0xFF00});
  EXPECT_EQ(FallbackCalls(), 1u);
  ExpectEqual();
}

// Letters that are there already don't hurt: they only add pixels.
TEST_F(Text, SurvivesEveryRefusal) {
  for (const uint32_t flags : {0u, 1u}) {  // 1: the CPU has no window onto what the board reads
    debugFlags = flags;
    for (uint32_t k = 1, asked = k; k <= asked; ++k) {
      SCOPED_TRACE(testing::Message() << k << ", " << flags);
      host::Font small({.height = 14}), large({.height = 200});
      ASSERT_NO_FATAL_FAILURE(Start(0x0001, 32));
      host::Canvas canvas(*session->heads[0]->Surface()), expected(*plain);
      const auto write = [&](host::Canvas& on) {
        return on.Text({5, 5}, u"All of these letters", small, {.colour = 0xFF, .ground = 0xFFFF}) &&
               on.Text({90, -50}, u"WM", large, {.colour = 0xFF00});
      };
      host::RefuseAllocation(k);
      EXPECT_TRUE(write(canvas));
      asked = host::AllocationsAsked();
      host::RefuseAllocation(0);
      ASSERT_TRUE(write(expected));
      ExpectEqual();
    }
  }
}

// Both heads fill one cache, often with the same fonts, and give them back while the other writes. Then one head
// leaves.
TEST_F(Text, OfTwoHeadsSharesItsLetters) {
  for (const uint32_t chipWord : kChips) {
    SCOPED_TRACE(testing::Message() << std::hex << chipWord);
    ASSERT_NO_FATAL_FAILURE(Start(host::PlainProfile(2, chipWord), 32));
    ASSERT_TRUE(session->EnableHead(1, host::Mode(kWidth, kHeight, 16)) && session->heads[1]->EnableSurface());
    // A quarter of the cache is left, so the heads come round sooner and may replace letters that
    // the other still has waiting.
    Cache().next = Cache().limit * 3 / 4;
    const auto write = [&, seed = Given("SEED")](uint32_t head, uint32_t rounds) {
      host::Display& display = *session->heads[head];
      host::Bitmap expected(display, kWidth, kHeight, host::Keeper::Engine);
      host::Canvas canvas(*display.Surface()), plainCanvas(expected);
      host::Brush ground(0x336699);
      EXPECT_TRUE(canvas.Fill({0, 0, kWidth, kHeight}, ground) && plainCanvas.Fill({0, 0, kWidth, kHeight}, ground));
      // The fixture's generator isn't made for two threads. A seed of 0 works like 1 in this kind
      // of generator, so without the 1 added both heads would write the same texts when SEED is 0.
      std::minstd_rand any(head + 1 + seed);
      for (uint32_t round = 0; round < rounds; ++round) {
        // The font lives for one round, so what the driver has attached to it goes while the other
        // head may be writing. The height is 60, 80, 100 or 120.
        host::Font font({.height = 60 + 20 * uint32_t(any() % 4)});
        std::u16string text;
        while (text.size() < 60) text += static_cast<char16_t>('!' + any() % 94);
        const POINTL at = {-LONG(any() % 900), LONG(any() % 60) - 20};
        const host::Canvas::Lettering look = {.colour = uint32_t(any() & 0xFFFFFF)};
        EXPECT_TRUE(canvas.Text(at, text, font, look) && plainCanvas.Text(at, text, font, look));
      }
      EXPECT_EQ(host::Difference(*host::Read(*display.Surface()), expected), "") << "head " << head;
    };
    std::thread other([&] {
      write(1, 6);
      // The head goes on this thread, while the first one may still be in its 16 rounds.
      session->heads[1].reset();
    });
    write(0, 16);
    other.join();
    plain.reset();
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
}

TEST_F(Text, OutlivesDevices) {
  std::optional<host::Font> first(std::in_place, host::FontLook{.height = 14}),
      second(std::in_place, host::FontLook{.height = 14});
  ASSERT_NO_FATAL_FAILURE(Start(0x0001, 32));
  Write({5, 5}, u"first", *first);
  Write({5, 25}, u"second", *second);
  // The reference is used again after the device has gone, which works because first lives on.
  FONTOBJ& old = first->For(*session->heads[0]->Surface());
  EXPECT_EQ(old.pvConsumer, second->For(*session->heads[0]->Surface()).pvConsumer) << "they look the same";
  plain.reset();
  session->DisableHead(0);
  // This font goes after its device, and first goes even after the driver. Neither may leave
  // anything behind.
  second.reset();

  ASSERT_NO_FATAL_FAILURE(Enable(32));
  // The right side is evaluated first: the value leaves the old object and then goes to the one
  // for the new surface, as if the graphics engine had carried it over. The next text has to work
  // with what was attached under the earlier device.
  first->For(*session->heads[0]->Surface()).pvConsumer = std::exchange(old.pvConsumer, nullptr);
  Write({5, 5}, u"third", *first);
  ExpectEqual();
  plain.reset();
  session->Unload();
  first.reset();
  EXPECT_EQ(session->LeftBehind(), "");
}

}  // namespace

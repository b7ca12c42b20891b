// Text by the board, written once more by the graphics engine on a bitmap of its own. Nobody looks before the end.
#include <random>

#include "driver/draw2d/glyph_cache.h"
#include "host/engine/drawing.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 340, kHeight = 120;
constexpr uint32_t kChips[] = {0x0001, 0x0009, 0x0401};

class Text : public testing::Test {
 protected:
  void Start(uint32_t chipWord, uint32_t bits) {
    plain.reset();
    session.reset();
    host::BoardProfile profile = host::PlainProfile(1, chipWord);
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    session.emplace(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, bits)));
    ASSERT_TRUE(session->heads[0]->EnableSurface());
    plain.emplace(*session->heads[0], kWidth, kHeight, host::Keeper::Engine);
    host::Brush ground(0x336699);
    Draw([&](host::Canvas& canvas) { return canvas.Fill({0, 0, kWidth, kHeight}, ground); });
    calls = host::Calls(host::Service::TextOut);
  }

  template <class Call>
  void Draw(Call call) {
    host::Canvas canvas(*session->heads[0]->Surface()), expected(*plain);
    ASSERT_TRUE(call(canvas));
    ASSERT_TRUE(call(expected));
  }
  void ExpectEqual() {
    EXPECT_EQ(host::Difference(*host::Read(*session->heads[0]->Surface()), *plain), "");
  }
  uint32_t FallbackCalls() const { return host::Calls(host::Service::TextOut) - calls; }

  LONG Below(LONG limit) { return static_cast<LONG>(random() % limit); }
  RECTL AnyRect() {
    const LONG x = Below(kWidth), y = Below(kHeight);
    return {x, y, x + 1 + Below(kWidth), y + 1 + Below(60)};
  }
  std::u16string AnyText(uint32_t length) {
    std::u16string text;
    while (text.size() < length) text += static_cast<char16_t>(' ' + Below(95));
    return text;
  }

  std::mt19937 random{1};
  std::optional<Session> session;
  std::optional<host::Bitmap> plain;
  uint32_t calls = 0;
};

TEST_F(Text, ShowsWhatTheGraphicsEngineWrites) {
  host::Font fonts[] = {host::Font({.height = 14}), host::Font({.face = host::Face::Fixed, .height = 11}),
                        host::Font({.face = host::Face::Serif, .height = 37})};
  for (const uint32_t chipWord : kChips) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits");
      ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits));
      for (int i = 0; i < 150; ++i) {
        std::vector<RECTL> clip(Below(3) ? 0 : Below(60));
        for (RECTL& part : clip) part = AnyRect();
        host::Canvas::Lettering look = {.colour = random() & 0xFFFFFF};
        if (Below(2)) look.ground = random() & 0xFFFFFF;
        if (!Below(4)) look.box = AnyRect();
        const POINTL at = {Below(kWidth + 40) - 40, Below(kHeight + 30) - 30};
        const std::u16string text = AnyText(Below(40));
        host::Font& font = fonts[i % 3];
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

}  // namespace

// Lines by the board, drawn once more by the graphics engine on a bitmap of its own.
#include <random>

#include "driver/draw2d/device2d.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/drawing.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 340, kHeight = 90;

class Lines : public testing::Test {
 protected:
  void Start(const host::BoardProfile& board, uint32_t bits) {
    plain.reset();
    session.reset();
    host::BoardProfile profile = board;
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    session.emplace(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, bits)));
    ASSERT_TRUE(session->heads[0]->EnableSurface());
    plain.emplace(*session->heads[0], kWidth, kHeight, host::Keeper::Engine);
    host::Brush ground(0x405060);
    Draw([&](host::Canvas& canvas) { return canvas.Fill({0, 0, kWidth, kHeight}, ground); });
  }
  SURFOBJ& Desktop() { return *session->heads[0]->Surface(); }
  template <class Call>
  void Draw(Call call) {
    for (SURFOBJ* target : {&Desktop(), plain->Object()}) {
      host::Canvas canvas(*target);
      ASSERT_TRUE(call(canvas));
    }
  }
  std::string Difference() { return host::Difference(*host::Read(Desktop()), *plain); }
  static uint32_t FallbackCalls() { return host::Calls(host::Service::StrokePath) + host::Calls(host::Service::LineTo); }

  LONG Below(LONG limit) { return static_cast<LONG>(random() % limit); }
  // Now and then far outside.
  POINTL AnyPixel() {
    if (random() % 20 == 0) return {Below(16000) - 8000, Below(16000) - 8000};
    return {Below(kWidth + 40) - 20, Below(kHeight + 40) - 20};
  }
  std::vector<RECTL> AnyClip() {
    std::vector<RECTL> clip(std::array{0, 1, 60}[random() % 3]);
    for (RECTL& part : clip) {
      const LONG x = Below(kWidth), y = Below(kHeight);
      part = {x, y, x + 1 + Below(kWidth), y + 1 + Below(40)};
    }
    return clip;
  }
  host::Path AnyPath() {
    host::Path path;
    const bool isWhole = random() % 2;
    const auto anyPoint = [&] {
      const POINTL pixel = AnyPixel();
      return isWhole ? host::Pixel(pixel.x, pixel.y) : POINTFIX{16 * pixel.x + Below(16), 16 * pixel.y + Below(16)};
    };
    if (random() % 2) path.longestRun = 1 + Below(4);
    for (LONG figures = 1 + (random() % 3 ? 0 : Below(4)); figures; --figures) {
      path.MoveTo(anyPoint());
      std::vector<POINTFIX> points(Below(8));
      for (POINTFIX& point : points) point = anyPoint();
      path.LineTo(points);
      if (random() % 2) path.Close();
    }
    return path;
  }

  std::mt19937 random{1};
  std::optional<Session> session;
  std::optional<host::Bitmap> plain;
};

}  // namespace

TEST_F(Lines, ComeOutAsTheGraphicsEngineDrawsThem) {
  for (const uint32_t chipWord : {0x0001u, 0x0009u, 0x0401u}) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits");
      ASSERT_NO_FATAL_FAILURE(Start(host::PlainProfile(1, chipWord), bits));
      const uint32_t calls = FallbackCalls();
      for (int i = 0; i < 300; ++i) {
        const std::vector<RECTL> clip = AnyClip();
        const host::Rgb colour = random() & 0xFFFFFF;
        const MIX mix = random() % 16 + 1;
        const POINTL from = AnyPixel(), to = AnyPixel();
        host::Path path = AnyPath();
        Draw([&](host::Canvas& canvas) {
          canvas.SetClip(clip);
          return i % 2 ? canvas.Line(from, to, colour, mix) : canvas.Stroke(path, colour, mix);
        });
      }
      EXPECT_EQ(FallbackCalls(), calls);
      EXPECT_EQ(Difference(), "");
    }
  }
}

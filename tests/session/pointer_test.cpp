// The outputs show a pointer as if the graphics engine had drawn its shape on the desktop.
#include <random>
#include <vector>

#include "host/engine/drawing.h"
#include "tests/session/session.h"

namespace {

using host::Picture;

constexpr LONG kWidth = 200, kHeight = 120;

host::BoardProfile Profile(uint32_t heads = 1, uint32_t outputs = 2) {
  host::BoardProfile profile = host::PlainProfile(heads);
  profile.miniport.outputs = outputs;
  profile.miniport.modes = {{kWidth, kHeight, 60}, {160, 120, 60}};
  return profile;
}

enum class Kind { Mono, Colour, Alpha };

const std::vector<host::Rgb> kFewColours = {0, 0xFFFFFF, 0xFF0000, 0x00FF00, 0x0000FF, 0x808080};

// Random pixels of a few colours.
class Shape {
 public:
  Shape(host::Display& display, Kind kind, LONG width, LONG height, uint32_t seed,
        const std::vector<host::Rgb>& colours = kFewColours)
      : kind(kind), width(width), height(height), mask(width, 2 * height, BMF_1BPP) {
    std::mt19937 random(seed);
    for (ULONG i = 0; i < mask->cjBits; ++i) mask.Bytes()[i] = random();
    if (kind == Kind::Mono) return;
    colour = std::make_unique<host::Bitmap>(display, width, height, host::Keeper::Engine);
    const HPALETTE_& palette = host::PaletteOf(*display.Surface());
    const uint32_t bytes = (*colour)->iBitmapFormat == BMF_8BPP ? 1 : (*colour)->iBitmapFormat == BMF_16BPP ? 2 : 4;
    for (LONG y = 0; y < height; ++y) {
      for (LONG x = 0; x < width; ++x) {
        const uint32_t at = y * width + x;  // each colour comes once at least
        uint32_t pixel = palette.PixelOfRgb(colours[at < colours.size() ? at : random() % colours.size()]);
        if (kind == Kind::Alpha) {
          const uint32_t alpha = random() % 3 == 0 ? 0 : pixel ? 255 : random() & 0xFF;
          pixel = alpha ? alpha << 24 | pixel : 0;
        }
        __builtin_memcpy(colour->Bytes() + y * (*colour)->lDelta + x * bytes, &pixel, bytes);
      }
    }
  }

  void Draw(host::Display& display, POINTL at) {
    host::Canvas canvas(*display.Surface());
    const RECTL to = {at.x, at.y, at.x + width, at.y + height};
    constexpr ROP4 kAnd = 0x8888, kXor = 0x6666;
    if (kind == Kind::Alpha) {
      EXPECT_TRUE(canvas.Blend(to, *colour, {0, 0, width, height}, {AC_SRC_OVER, 0, 255, AC_SRC_ALPHA}));
      return;
    }
    EXPECT_TRUE(canvas.Blt(to, mask.Object(), {0, 0}, nullptr, kAnd));
    if (colour) EXPECT_TRUE(canvas.Blt(to, colour->Object(), {0, 0}, nullptr, kXor));
    else EXPECT_TRUE(canvas.Blt(to, mask.Object(), {0, height}, nullptr, kXor));
  }

  const Kind kind;
  const LONG width, height;
  host::Bitmap mask;
  std::unique_ptr<host::Bitmap> colour;
};

class Pointer : public testing::Test {
 protected:
  void Start(uint32_t bits, const host::BoardProfile& profile = Profile()) {
    session.emplace(profile);
    ASSERT_TRUE(session->Load());
    Enable(bits);
  }
  void Enable(uint32_t bits) {
    session->DisableHead(0);
    ASSERT_TRUE(session->EnableHead(0, host::Mode(kWidth, kHeight, bits)) && session->heads[0]->EnableSurface());
    Paint(bits);
  }
  void Paint(uint32_t seed) {
    std::mt19937 random(seed);
    host::Canvas canvas(*Display().Surface());
    for (LONG y = 0; y < kHeight; y += 10) {
      for (LONG x = 0; x < kWidth; x += 10) {
        host::Brush brush(random() & 0xFFFFFF);
        canvas.Fill({x, y, x + 10, y + 10}, brush);
      }
    }
  }
  void TearDown() override {
    if (!session) return;
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  host::Display& Display() { return *session->heads[0]; }
  ULONG Set(Shape& shape, POINTL hot, POINTL at) {
    RECTL all = {0, 0, shape.width, shape.height};
    return session->driver->DrvSetPointerShape(Display().Surface(), shape.mask.Object(),
                                               shape.colour ? shape.colour->Object() : nullptr, nullptr, hot.x, hot.y,
                                               at.x, at.y, &all, shape.kind == Kind::Alpha ? SPS_ALPHA : 0);
  }
  void Move(LONG x, LONG y) { session->driver->DrvMovePointer(Display().Surface(), x, y, nullptr); }

  // `corner`: where the shape's first pixel lies.
  void ExpectShown(Shape& shape, POINTL corner, uint32_t output = 0) {
    const Picture shown = session->board.Look(output);
    Move(-1, -1);
    const auto desktop = host::Read(*Display().Surface());
    shape.Draw(Display(), corner);
    const Picture expected = session->board.Look(output);
    host::Canvas(*Display().Surface()).Copy({0, 0, kWidth, kHeight}, *desktop, {0, 0});
    uint32_t wrong = 0;
    for (uint32_t i = 0; i < shown.pixels.size(); ++i) {
      for (uint32_t shift : {0, 10, 20}) {
        const int32_t difference = int32_t(shown.pixels[i] >> shift & 1023) - int32_t(expected.pixels[i] >> shift & 1023);
        // Pointers have colours of eight bits, the picture ten; translucent ones have 32 steps.
        wrong += std::abs(difference) > (shape.kind == Kind::Alpha ? 32 : 3);
      }
    }
    EXPECT_EQ(wrong, 0u);
  }

  std::optional<Session> session;
};

}  // namespace

TEST_F(Pointer, ShowsShapesOfEachKindEverywhere) {
  for (uint32_t bits : {32u, 16u, 8u}) {
    if (!session) Start(bits);
    else Enable(bits);
    uint32_t seed = 0;
    for (Kind kind : {Kind::Mono, Kind::Colour, Kind::Alpha}) {
      if (kind == Kind::Alpha && bits != 32) continue;
      for (SIZEL size : {SIZEL{64, 64}, {33, 5}, {1, 1}, {32, 40}, {64, 3}}) {
        Shape shape(Display(), kind, size.cx, size.cy, ++seed);
        const POINTL hot = {size.cx / 2, size.cy / 3};
        for (POINTL at : {POINTL{100, 60}, {0, 0}, {kWidth - 1, kHeight - 1}, {3, kHeight - 2}}) {
          SCOPED_TRACE(testing::Message() << bits << " bits, kind " << int(kind) << ", " << size.cx << " x " << size.cy << " at " << at.x << ", " << at.y);
          ASSERT_EQ(Set(shape, hot, at), SPS_ACCEPT_NOEXCLUDE);
          ExpectShown(shape, {at.x - hot.x, at.y - hot.y});
          Move(at.x, at.y);
          ExpectShown(shape, {at.x - hot.x, at.y - hot.y});
        }
      }
    }
  }
}

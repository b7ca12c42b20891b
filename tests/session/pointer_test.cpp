// The outputs show a pointer as if the graphics engine had drawn its shape on the desktop.
#include <cstring>
#include <random>
#include <vector>

#include "driver/core/device_lock.h"
#include "driver/display/head_views.h"
#include "driver/draw2d/dev_bitmap.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/session.h"
#include "tests/session/wide_desktop.h"

namespace {

using host::Picture;

// Both are multiples of ten, so the tiles of Paint end exactly at the desktop's edges. An output
// stays this large when its picture is turned, so a test with a quarter turn must pick places
// whose turned rows stay below 120.
constexpr LONG kWidth = 200, kHeight = 120;

// The smaller second mode is for the device that takes over the head in GoesWithItsDesktop.
host::BoardProfile Profile(uint32_t heads = 1, uint32_t outputs = 2) {
  host::BoardProfile profile = host::PlainProfile(heads);
  profile.miniport.outputs = outputs;
  profile.miniport.modes = {{kWidth, kHeight, 60}, {160, 120, 60}};
  return profile;
}

// Mono has a mask alone, Colour has a mask and pixels in the desktop's format, and Alpha has
// 32-bit pixels that carry their own alpha.
enum class Kind { Mono, Colour, Alpha };

// A host::Rgb has red in its lowest byte, so 0xFF0000 is blue here. Pictures that went through
// NarrowColour have red on top instead. Six colours stay below the fifteen that a pointer of the
// heads may have.
const std::vector<host::Rgb> kFewColours = {0, 0xFFFFFF, 0xFF0000, 0x00FF00, 0x0000FF, 0x808080};

// Random pixels of a few colours.
class Shape {
 public:
  // The mask is twice as high as the shape: the upper half is ANDed with the desktop, and the
  // lower half is XORed with it where there are no colours. The seed fixes each pixel, so tests
  // that need a solid shape overwrite the mask afterwards.
  Shape(host::Display& display, Kind kind, LONG width, LONG height, uint32_t seed,
        const std::vector<host::Rgb>& colours = kFewColours)
      : kind(kind), width(width), height(height), mask(width, 2 * height, BMF_1BPP) {
    std::mt19937 random(seed);
    for (ULONG i = 0; i < mask->cjBits; ++i) mask.Bytes()[i] = random();
    if (kind == Kind::Mono) return;
    // Translucent pixels have 32 bits whatever the desktop has. Coloured ones follow the display's
    // format, which is why the size of a pixel is worked out below from the bitmap and not from
    // the kind.
    colour = kind == Kind::Alpha ? std::make_unique<host::Bitmap>(width, height, BMF_32BPP)
                                 : std::make_unique<host::Bitmap>(display, width, height, host::Keeper::Engine);
    const HPALETTE_& palette = host::PaletteOf(*colour->Object());
    const uint32_t bytes = (*colour)->iBitmapFormat == BMF_8BPP ? 1 : (*colour)->iBitmapFormat == BMF_16BPP ? 2 : 4;
    for (LONG y = 0; y < height; ++y) {
      for (LONG x = 0; x < width; ++x) {
        // A shape with fewer pixels than colours gets only the first of them, so 1 x 1 is just the
        // first colour. In a single row as wide as the list, pixel i has colour i, and
        // MakesDoWithFewColours relies on that.
        const uint32_t at = y * width + x;  // each colour comes once at least
        uint32_t pixel = palette.PixelOfRgb(colours[at < colours.size() ? at : random() % colours.size()]);
        if (kind == Kind::Alpha) {
          // About a third of the pixels vanish, coloured ones are otherwise opaque, and only black
          // gets an alpha in between, because the driver declines half transparent colours. Black
          // with alpha 0x40 becomes 0x40000000. A pixel with alpha 0 is cleared wholly, so no
          // colour is left in it.
          const uint32_t alpha = random() % 3 == 0 ? 0 : pixel ? 255 : random() & 0xFF;
          pixel = alpha ? alpha << 24 | pixel : 0;
        }
        __builtin_memcpy(colour->Bytes() + y * (*colour)->lDelta + x * bytes, &pixel, bytes);
      }
    }
  }

  // Nothing is left of it but this part.
  void Narrow(const RECTL& left) {
    // Set hands this rectangle to the driver, so it must tell the truth about the pixels: what
    // lies outside is made to leave the desktop as it is.
    part = left;
    for (LONG y = 0; y < height; ++y) {
      for (LONG x = 0; x < width; ++x) {
        if (x >= part.left && x < part.right && y >= part.top && y < part.bottom) continue;
        uint8_t* bits = mask.Bytes() + y * mask->lDelta + x / 8;
        // The highest bit of a byte is its leftmost pixel: x = 10 is bit 0x20 of the second byte.
        const uint8_t bit = 0x80 >> x % 8;
        *bits |= bit;
        // The same pixel of the lower half lies `height` rows further down. With 1 above and 0
        // below, (desktop AND 1) XOR 0 is the desktop again. The colour must become 0 too, since
        // it is XORed in place of the lower half.
        bits[height * mask->lDelta] &= ~bit;
        if (!colour) continue;
        const uint32_t bytes = (*colour)->iBitmapFormat == BMF_8BPP ? 1 : (*colour)->iBitmapFormat == BMF_16BPP ? 2 : 4;
        std::fill_n(colour->Bytes() + y * (*colour)->lDelta + x * bytes, bytes, 0);
      }
    }
  }

  // Gives the picture that a pointer is compared with. The mask has to be ANDed before anything is
  // XORed: mask 0 gives the colour itself, mask 1 with colour 0 keeps the desktop, and mask 1 with
  // another colour inverts the bits which that colour has. The other way round, mask 0 would wipe
  // out the colour just drawn.
  void Draw(host::Display& display, POINTL at) {
    host::Canvas canvas(*display.Surface());
    const RECTL to = {at.x, at.y, at.x + width, at.y + height};
    constexpr ROP4 kAnd = 0x8888, kXor = 0x6666;
    if (kind == Kind::Alpha) {
      EXPECT_TRUE(canvas.Blend(to, *colour, {0, 0, width, height}, {AC_SRC_OVER, 0, 255, AC_SRC_ALPHA}));
      return;
    }
    EXPECT_TRUE(canvas.Blt(to, mask.Object(), {0, 0}, nullptr, kAnd));
    // Without colours the lower half of the mask takes their place, read from row `height` on.
    if (colour) EXPECT_TRUE(canvas.Blt(to, colour->Object(), {0, 0}, nullptr, kXor));
    else EXPECT_TRUE(canvas.Blt(to, mask.Object(), {0, height}, nullptr, kXor));
  }

  const Kind kind;
  const LONG width, height;
  // Needs width and height, and so must be declared after them: members are initialised in the
  // order of their declaration.
  RECTL part = {0, 0, width, height};
  host::Bitmap mask;
  // Null for Kind::Mono, which Set passes on to the driver as a missing colour surface.
  std::unique_ptr<host::Bitmap> colour;
};

// Where a turned picture of this size has the pixel. Up to three quarter turns, then the two mirror images.
POINTL Turned(uint32_t rotation, POINTL at, SIZEL size) {
  // Mirror images keep their size, so one coordinate is counted from the other end and no turn is
  // needed.
  if (rotation == 4) return {size.cx - 1 - at.x, at.y};
  if (rotation == 5) return {at.x, size.cy - 1 - at.y};
  // Each round is a quarter turn clockwise, after which width and height have changed places. In a
  // picture of 16 x 32, {0, 0} goes to {31, 0}. A second round works with 32 x 16 and brings it to
  // {15, 31}, the opposite corner.
  for (; rotation; --rotation) {
    at = {size.cy - 1 - at.y, at.x};
    std::swap(size.cx, size.cy);
  }
  return at;
}

// Runs one session at a time. A test calls Start, puts a pointer up with Set or Move and lets
// ExpectShown compare it with the same shape drawn on the desktop. ExpectShown leaves the pointer
// hidden, so a Move or Set must come before the next look. Tests that need another board call
// TearDown and then Start again.
class Pointer : public testing::Test {
 protected:
  void Start(uint32_t bits, const host::BoardProfile& profile = Profile()) {
    session.emplace(profile);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);  // no drawing waits for its own end
    ASSERT_TRUE(session->Load());
    Enable(bits);
  }
  // Changes the depth within a running session; the old desktop has to go before the new one can
  // be enabled. Surfaces and palettes taken from Display() before this belong to the old desktop.
  void Enable(uint32_t bits) {
    session->DisableHead(0);
    ASSERT_TRUE(session->EnableHead(0, host::Mode(kWidth, kHeight, bits)) && session->heads[0]->EnableSurface());
    Paint(bits);
  }
  // Tiles of ten pixels make a pointer in the wrong place visible, also where it only inverts or
  // lets the desktop through. The same seed gives the same desktop.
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
  // Tests also call this between two boards. The session object stays here after it is unloaded,
  // so Start or another emplace must follow, or the fixture's own call at the end would unload it
  // a second time.
  void TearDown() override {
    if (!session) return;
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  host::Display& Display() { return *session->heads[0]; }
  // The rectangle may be left out.
  ULONG Set(Shape& shape, POINTL hot, POINTL at) {
    // The hot spot comes to lie at `at`, so the first pixel is at `at` minus `hot`. Shapes of odd
    // width go without their rectangle, so those that were narrowed must have an even one for the
    // driver to hear of it. The answer is left to the caller, as some tests want a refusal.
    return session->driver->DrvSetPointerShape(Display().Surface(), shape.mask.Object(),
                                               shape.colour ? shape.colour->Object() : nullptr, nullptr, hot.x, hot.y,
                                               at.x, at.y, shape.width % 2 ? nullptr : &shape.part,
                                               shape.kind == Kind::Alpha ? SPS_ALPHA : 0);
  }
  // An x of -1 hides the pointer, whatever y is. Other negative places are ordinary ones beyond
  // the edge.
  void Move(LONG x, LONG y) { session->driver->DrvMovePointer(Display().Surface(), x, y, nullptr); }

  // `corner`: where the shape's first pixel lies.
  void ExpectShown(Shape& shape, POINTL corner, uint32_t head = 0) {
    // The order matters: the first look needs the pointer on the screen, and it must be gone
    // before the shape is drawn, or the second picture would have both. Move speaks to the first
    // device even when another head is looked at, so that device must own the pointer there.
    const Picture shown = session->board.Look(head);
    Move(-1, -1);
    host::Display& display = *session->heads[head];
    const auto desktop = host::Read(*display.Surface());
    shape.Draw(display, corner);
    const Picture expected = session->board.Look(head);
    const SIZEL size = display.Surface()->sizlBitmap;
    // The desktop gets its pixels back, so that shapes drawn for comparison don't pile up and a
    // test can compare again at once.
    host::Canvas(*display.Surface()).Copy({0, 0, size.cx, size.cy}, *desktop, {0, 0});
    // Pointers have colours of eight bits, the picture ten; translucent ones have 32 steps, as desktops of 16 bits do.
    const int32_t tolerance = shape.kind != Kind::Alpha ? 3 : display.GdiInfo().cBitsPixel == 16 ? 64 : 32;
    uint32_t wrong = 0;
    for (uint32_t i = 0; i < shown.pixels.size(); ++i) {
      // A pixel of the picture has three channels of ten bits. Each is compared by itself, so
      // `wrong` counts channels and not pixels.
      for (uint32_t shift : {0, 10, 20}) {
        const int32_t difference =
            int32_t(shown.pixels[i] >> shift & 1023) - int32_t(expected.pixels[i] >> shift & 1023);
        wrong += std::abs(difference) > tolerance;
      }
    }
    EXPECT_EQ(wrong, 0u);
  }

  std::optional<Session> session;
};

}  // namespace

TEST_F(Pointer, ShowsShapesOfEachKindEverywhere) {
  for (uint32_t bits : {32u, 16u, 8u}) {
    // Only the first depth starts a session. The others change the mode of the same one, so the
    // pointer must also work after its desktop was replaced.
    if (!session) Start(bits);
    else Enable(bits);
    uint32_t seed = 0;
    for (Kind kind : {Kind::Mono, Kind::Colour, Kind::Alpha}) {
      if (kind == Kind::Alpha && bits == 8) continue;
      // 64 is the most that the heads take in either direction. The widths 33 and 1 are odd and so
      // go without a rectangle, and their mask rows end within a byte.
      for (SIZEL size : {SIZEL{64, 64}, {33, 5}, {1, 1}, {32, 40}, {64, 3}}) {
        Shape shape(Display(), kind, size.cx, size.cy, ++seed);
        const POINTL hot = {size.cx / 2, size.cy / 3};
        // At {0, 0} the hot spot of the largest shape, {32, 21}, puts its corner at {-32, -21}, so
        // the upper left part is cut off. The last two places cut off the lower and right parts in
        // the same way.
        for (POINTL at : {POINTL{100, 60}, {0, 0}, {kWidth - 1, kHeight - 1}, {3, kHeight - 2}}) {
          SCOPED_TRACE(testing::Message() << bits << " bits, kind " << int(kind) << ", " << size.cx << " x " << size.cy
                                          << " at " << at.x << ", " << at.y);
          ASSERT_EQ(Set(shape, hot, at), SPS_ACCEPT_NOEXCLUDE);
          ExpectShown(shape, {at.x - hot.x, at.y - hot.y});
          // ExpectShown has hidden the pointer. A Move alone must bring back the same shape,
          // without another Set.
          Move(at.x, at.y);
          ExpectShown(shape, {at.x - hot.x, at.y - hot.y});
        }
      }
    }
  }
}

// What was there before must not shine through, and eight shapes are more than the driver keeps.
TEST_F(Pointer, ChangesItsShape) {
  Start(32);
  std::vector<std::unique_ptr<Shape>> shapes;
  for (uint32_t i = 0; i < 8; ++i) {
    shapes.push_back(std::make_unique<Shape>(Display(),
                                             i % 4 == 3   ? Kind::Mono
                                             : i % 4 == 2 ? Kind::Alpha
                                                          : Kind::Colour,
                                             64 - 7 * i, i % 2 ? 64 : 9, i));
  }
  for (uint32_t i = 0; i < 40; ++i) {
    SCOPED_TRACE(i);
    // The first sixteen rounds go through all eight shapes twice. After that i * i % 7 gives only
    // 0, 1, 2 and 4, beginning with 4, 2, 2, 4, 1, 0, 1, so shapes return after different gaps,
    // and sometimes at once.
    Shape& shape = *shapes[i < 16 ? i % 8 : i * i % 7];
    ASSERT_EQ(Set(shape, {3, 4}, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
    ExpectShown(shape, {47, 36});
    // In two rounds of three the next Set replaces a pointer that can be seen, in the third one
    // that is hidden.
    if (i % 3) Move(50, 40);
  }

  // If hiding the pointer changes nothing in the picture, it wasn't visible before. It is hidden
  // afterwards in either case.
  const auto expectNothing = [&] {
    const Picture shown = session->board.Look(0);
    Move(-1, -1);
    EXPECT_EQ(shown.pixels, session->board.Look(0).pixels);
  };
  // One pixel too wide, one too high, too wide with few colours, and small enough but with sixteen
  // colours, one more than fits. Mono may have an empty list, since the constructor returns before
  // it picks a colour.
  struct { Kind kind; LONG width, height; uint32_t colours; } refused[] = {
      {Kind::Mono, 65, 20, 0}, {Kind::Mono, 20, 65, 0}, {Kind::Colour, 65, 64, 6}, {Kind::Colour, 40, 40, 16}};
  for (const auto& test : refused) {
    SCOPED_TRACE(test.colours);
    // A shape that is accepted goes up first, so expectNothing proves that a refusal also takes
    // the old pointer off the screen.
    ASSERT_EQ(Set(*shapes[1], {0, 0}, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
    std::vector<host::Rgb> colours;
    for (uint32_t i = 0; i < test.colours; ++i) colours.push_back(i * 0x0A0B0C);
    Shape shape(Display(), test.kind, test.width, test.height, 1, colours);
    EXPECT_EQ(Set(shape, {0, 0}, {50, 40}), SPS_DECLINE);
    expectNothing();
  }
  std::vector<host::Rgb> fifteen;
  for (uint32_t i = 0; i < 15; ++i) fifteen.push_back(i * 0x0A0B0C);
  Shape most(Display(), Kind::Colour, 40, 40, 1, fifteen);
  // The shape is accepted at x = -1 but stays hidden until it is moved. Fifteen colours are the
  // most that fit.
  EXPECT_EQ(Set(most, {0, 0}, {-1, 40}), SPS_ACCEPT_NOEXCLUDE);
  expectNothing();
  Move(20, 20);
  ExpectShown(most, {20, 20});

  // Of a translucent shape only black may be half there.
  for (const uint32_t alpha : {0u, 0x80u, 0xFFu}) {
    // All other pixels keep to the rule for translucent shapes, so the answer depends on the first
    // one alone.
    Shape tinted(Display(), Kind::Alpha, 9, 9, 5);
    const uint32_t red = alpha << 24 | 0xFF0000;
    __builtin_memcpy(tinted.colour->Bytes(), &red, 4);
    EXPECT_EQ(Set(tinted, {0, 0}, {50, 40}), alpha == 0x80 ? SPS_DECLINE : SPS_ACCEPT_NOEXCLUDE) << alpha;
  }

  // Its colours may lie in the board's memory, and change there for the next shape.
  SURFOBJ* desktop = Display().Surface();
  Shape last(Display(), Kind::Colour, 40, 30, 7);
  host::Bitmap onBoard(Display(), 40, 30);
  ASSERT_TRUE(onBoard.IsDrivers());
  for (int round = 0; round < 2; ++round) {
    host::Brush green(0x00FF00);
    // Only the second round changes the pixels, so the first one shows the shape as it was made.
    EXPECT_TRUE(!round || host::Canvas(*last.colour).Fill({5, 6, 30, 20}, green));
    EXPECT_TRUE(host::Canvas(onBoard).Copy({0, 0, 40, 30}, *last.colour, {0, 0}));
    // The system counts iUniq up whenever a surface changes, and drivers may keep what they made
    // of a surface as long as it stands still. The second round must do the same here, or the
    // driver could take the changed surface for the one it knows.
    onBoard->iUniq += round;
    ASSERT_EQ(session->driver->DrvSetPointerShape(desktop, last.mask.Object(), onBoard.Object(), nullptr, 0, 0, 50, 40,
                                                  nullptr, 0),
              SPS_ACCEPT_NOEXCLUDE);
    ExpectShown(last, {50, 40});
  }
  {
    // The block ends the lock before the driver is called again below.
    const CDevLockGuard lock(session->Pdev());
    EXPECT_TRUE(DevBitmapEvictToDib(DevSurfaceOf(onBoard.Object())));  // nobody holds them there
  }

  // Without any surface, and without a rectangle.
  EXPECT_EQ(session->driver->DrvSetPointerShape(desktop, nullptr, nullptr, nullptr, 0, 0, 9, 9, nullptr, 0),
            SPS_DECLINE);
  // Colours alone are not enough: without SPS_ALPHA there must be a mask.
  EXPECT_EQ(
      session->driver->DrvSetPointerShape(desktop, nullptr, most.colour->Object(), nullptr, 0, 0, 9, 9, nullptr, 0),
      SPS_DECLINE);
  EXPECT_EQ(
      session->driver->DrvSetPointerShape(desktop, most.mask.Object(), nullptr, nullptr, 500, -900, 9, 9, nullptr, 0),
      SPS_ACCEPT_NOEXCLUDE);
  // With a hot spot of {500, -900}, y minus the hot spot is 2147483647 + 900, more than 32 bits
  // can hold. The next place, {5, -3}, puts the corner at {-495, 897}, where a shape of 40 x 40
  // doesn't reach the desktop. Neither may show anything.
  Move(0x7FFFFFFF, 0x7FFFFFFF);
  Move(5, -3);
  expectNothing();
}

TEST_F(Pointer, FollowsPaletteAndRamp) {
  Start(32);
  Shape shape(Display(), Kind::Colour, 40, 40, 2);
  for (ULONG i = 0; i < shape.mask->cjBits; ++i)
    shape.mask.Bytes()[i] = 0;  // inverted pixels are inverted behind the ramp
  ASSERT_EQ(Set(shape, {0, 0}, {30, 30}), SPS_ACCEPT_NOEXCLUDE);
  GammaRamp256 ramp;
  // Each channel gets a curve of its own, red even a falling one, so exchanged channels or a
  // missing ramp are noticed. All values fit into 16 bits: the highest are 65535, 65025 and 60000.
  for (uint32_t i = 0; i < 256; ++i) {
    ramp.red[i] = static_cast<uint16_t>(65535 - 257 * i);
    ramp.green[i] = static_cast<uint16_t>(i * i);
    ramp.blue[i] = static_cast<uint16_t>(9000 + 200 * i);
  }
  ASSERT_TRUE(session->driver->DrvIcmSetDeviceGammaRamp(Display().Pdev(), 1, &ramp));
  ExpectShown(shape, {30, 30});

  Enable(8);
  Shape indexed(Display(), Kind::Colour, 40, 40, 2);
  for (ULONG i = 0; i < indexed.mask->cjBits; ++i) indexed.mask.Bytes()[i] = 0;
  ASSERT_EQ(Set(indexed, {0, 0}, {30, 30}), SPS_ACCEPT_NOEXCLUDE);
  ExpectShown(indexed, {30, 30});

  // Its colours stay what they are when they get other places.
  const auto shown = [&] {
    // Takes exactly the 40 x 40 pixels under the pointer. As its mask is 0 everywhere, no pixel of
    // the desktop shows among them, and a new palette may change the desktop without disturbing
    // the comparison.
    const Picture picture = session->board.Look(0);
    std::vector<uint32_t> pixels;
    for (uint32_t y = 30; y < 70; ++y)
      for (uint32_t x = 30; x < 70; ++x) pixels.push_back(picture.At(x, y));
    return pixels;
  };
  Move(30, 30);
  const std::vector<uint32_t> before = shown();
  std::vector<host::Rgb> colours = host::PaletteOf(*Display().Surface()).colours;
  // The colour of index i moves to index 255 - i. The shape isn't set again, so the pointer has to
  // keep its look although the indexes in its surface now mean other colours.
  std::reverse(colours.begin(), colours.end());
  HPALETTE_ reversed(PAL_INDEXED, colours, 0, 0, 0);
  ASSERT_TRUE(session->driver->DrvSetPalette(Display().Pdev(), &reversed, 0, 0, 256));
  Move(30, 30);
  EXPECT_TRUE(shown() == before);
}

// Shapes of 8 bits come with a table. What it doesn't have is black.
TEST_F(Pointer, TranslatesItsColours) {
  for (const uint32_t bits : {32u, 16u, 8u}) {
    SCOPED_TRACE(bits);
    if (!session) Start(bits);
    else Enable(bits);
    const HPALETTE_& palette = host::PaletteOf(*Display().Surface());
    host::Bitmap indexes(4, 1, BMF_8BPP), mask(4, 2, BMF_1BPP);
    std::vector<ULONG> colours;
    for (const host::Rgb colour : {0x0000FF, 0x00FF00, 0xFF0000}) colours.push_back(palette.PixelOfRgb(colour));
    // The entries are pixels of the desktop's format, not RGB values. There are three of them for
    // the indexes 0 to 3, so the last pixel finds none.
    XLATEOBJ table = {0, XO_TABLE, 0, 0, ULONG(colours.size()), colours.data()};
    for (uint32_t i = 0; i < 4; ++i) indexes.Bytes()[i] = static_cast<uint8_t>(i);
    ASSERT_EQ(session->driver->DrvSetPointerShape(Display().Surface(), mask.Object(), indexes.Object(), &table, 0, 0,
                                                  20, 30, nullptr, 0),
              SPS_ACCEPT_NOEXCLUDE);
    const Picture shown = session->board.Look(0);
    // Red is on top here and at the bottom of the list above, so both name the same colours in the
    // same order.
    const uint32_t expected[] = {0xFF0000, 0x00FF00, 0x0000FF, 0};
    for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(host::NarrowColour(shown.At(20 + i, 30)) & 0xFFFFFF, expected[i]) << i;

    // Those of 24 bits say themselves what they are.
    host::Bitmap bytes(4, 1, BMF_24BPP);
    // The three lowest bytes are blue, green and red, as 24-bit pixels have them. The order is
    // reversed, so that pixels left over from the first shape would be wrong here.
    for (uint32_t i = 0; i < 4; ++i) std::memcpy(bytes.Bytes() + 3 * i, &expected[3 - i], 3);
    ASSERT_EQ(session->driver->DrvSetPointerShape(Display().Surface(), mask.Object(), bytes.Object(), nullptr, 0, 0, 20,
                                                  30, nullptr, 0),
              SPS_ACCEPT_NOEXCLUDE);
    const Picture other = session->board.Look(0);
    for (uint32_t i = 0; i < 4; ++i)
      EXPECT_EQ(host::NarrowColour(other.At(20 + i, 30)) & 0xFFFFFF, expected[3 - i]) << i;
  }
}

// Televisions want brightness and two differences, also of a pointer that was there before.
TEST_F(Pointer, HasTheColoursOfTelevisions) {
  Start(32);
  Shape white(Display(), Kind::Colour, 16, 16, 1, {0xFFFFFF});
  std::fill_n(white.mask.Bytes(), white.mask->cjBits, 0);
  ASSERT_EQ(Set(white, {0, 0}, {30, 30}), SPS_ACCEPT_NOEXCLUDE);
  // The first three factors are what red adds to the three results, then come green's and blue's.
  // White gives 255 * (0.257 + 0.504 + 0.098) + 16.5 = 235.5, cut to 0xEB. In the other two the
  // factors add up to 0, and 128.5 becomes 0x80.
  const PointerColours colours = {{0.257f, -0.148f, 0.439f, 0.504f, -0.291f, -0.368f, 0.098f, 0.439f, -0.071f},
                                  {16.5f, 128.5f, 128.5f}};
  const auto shown = [&] { return host::NarrowColour(session->board.Look(0).At(35, 35)) & 0xFFFFFF; };
  // The shape isn't set again, so each change must reach the pointer that is already there, and a
  // null matrix must give back its own colours.
  for (const bool isTelevision : {false, true, false}) {
    session->Pdev()->headPointers->PointerSetHeadColorMatrix(0, isTelevision ? &colours : nullptr);
    EXPECT_EQ(shown(), isTelevision ? 0xEB8080u : 0xFFFFFFu);
  }
  // Nothing is darker or brighter than their signal may be.
  const std::pair<float, uint32_t> limits[] = {{400, 0xEBF0F0}, {-400, 0x101010}};
  for (const auto& [offset, expected] : limits) {
    // With all factors 0 only the offsets count. They lie far outside and must end at the limits:
    // 235 and 240 at the top, 16 at the bottom.
    const PointerColours extreme = {{}, {offset, offset, offset}};
    session->Pdev()->headPointers->PointerSetHeadColorMatrix(0, &extreme);
    EXPECT_EQ(shown(), expected);
  }
}

TEST_F(Pointer, IsTurnedWithItsOutput) {
  Start(32);
  Shape shape(Display(), Kind::Mono, 16, 32, 2);
  const auto bit = [](host::Bitmap& mask, LONG x, LONG y) -> bool {
    return mask.Bytes()[y * mask->lDelta + x / 8] >> (7 - x % 8) & 1;
  };
  CHeadPointers* heads = session->Pdev()->headPointers;
  std::optional<Shape> turned;
  for (const uint32_t rotation : {0, 2, 3, 4, 5, 1}) {
    SCOPED_TRACE(rotation);
    const bool isSideways = rotation == 1 || rotation == 3;
    // Its random pixels don't matter, as the loops below overwrite each of them in both halves.
    turned.emplace(Display(), Kind::Mono, isSideways ? 32 : 16, isSideways ? 16 : 32, 3);
    for (LONG half : {0, 1}) {
      for (LONG y = 0; y < 32; ++y) {
        for (LONG x = 0; x < 16; ++x) {
          // Turns the two halves of the mask each by itself. With rotation 1 the first pixel of
          // the lower half goes to {31, 0} and so to row 0 + 16 of the turned mask, which is only
          // 16 high for each half.
          const POINTL at = Turned(rotation, {x, y}, {16, 32});
          const LONG row = at.y + turned->height * half;
          uint8_t& byte = turned->mask.Bytes()[row * turned->mask->lDelta + at.x / 8];
          byte = (byte & ~(0x80 >> at.x % 8)) | (bit(shape.mask, x, y + 32 * half) ? 0x80 >> at.x % 8 : 0);
        }
      }
    }
    heads->PointerSetHeadRotation(0, rotation);
    // Three quarter turns send {x, y} to {y, 199 - x}. An x of 20 would end in row 179, below the
    // picture, while 150 ends in row 49.
    const POINTL place = {rotation == 3 ? 150 : 20, 50};
    ASSERT_EQ(Set(shape, {0, 0}, place), SPS_ACCEPT_NOEXCLUDE);
    // Its pixels lie where the desktop's do on the output.
    const POINTL first = Turned(rotation, place, {kWidth, kHeight}),
                 last = Turned(rotation, {place.x + 15, place.y + 31}, {kWidth, kHeight});
    // Turning changes which corner is the upper left one, so it is found from both ends. With
    // rotation 1, {20, 50} goes to {69, 20} and {35, 81} to {38, 35}, which puts the corner at
    // {38, 20}.
    ExpectShown(*turned, {std::min(first.x, last.x), std::min(first.y, last.y)});
  }

  // The same when the whole desktop is turned on its way to the screen. Translucent shapes may come without a mask.
  heads->PointerSetHeadRotation(0, 0);
  constexpr uint32_t kTurns[] = {0, kTransformQuarter, kTransformHalf, kTransformThreeQuarters};
  const SIZEL size = {16, 32};
  const POINTL hot = {3, 7};
  for (const uint32_t rotation : {1, 2, 3}) {
    for (const Kind kind : {Kind::Mono, Kind::Colour, Kind::Alpha}) {
      SCOPED_TRACE(testing::Message() << "desktop " << rotation << ", " << int(kind));
      Shape upright(Display(), kind, size.cx, size.cy, 5);
      turned.emplace(Display(), kind, rotation == 2 ? size.cx : size.cy, rotation == 2 ? size.cy : size.cx, 5);
      for (LONG y = 0; y < 2 * size.cy; ++y) {
        for (LONG x = 0; x < size.cx; ++x) {
          const POINTL at = Turned(rotation, {x, y % size.cy}, size);
          const LONG row = at.y + y / size.cy * turned->height;
          uint8_t& byte = turned->mask.Bytes()[row * turned->mask->lDelta + at.x / 8];
          byte = (byte & ~(0x80 >> at.x % 8)) | (bit(upright.mask, x, y) ? 0x80 >> at.x % 8 : 0);
          // The mask has two halves but the colours only one, so the lower half of the loop is for
          // the mask alone.
          if (kind == Kind::Mono || y >= size.cy) continue;
          const uint32_t pixel = upright.colour->Pixel(x, y);
          __builtin_memcpy(turned->colour->Bytes() + at.y * (*turned->colour)->lDelta + 4 * at.x, &pixel, 4);
        }
      }
      // Set and Move must both see the transform. It is cleared before ExpectShown, which draws a
      // shape that has been turned already.
      C2dRenderContext& transform = session->Pdev()->transform;
      transform.active = TRUE;
      transform.flags = kTransformAskRotation | kTurns[rotation];
      transform.size = {kWidth, kHeight};
      const POINTL place = {rotation == 3 ? 150 : 20, 50};
      ULONG answer = SPS_DECLINE;
      // Refuses the first allocation, then the second and so on, until the driver needs fewer than
      // k and nothing was refused to it. Each refusal on the way must end in SPS_DECLINE, and the
      // next attempt must still work.
      for (uint32_t k = 1; answer == SPS_DECLINE && k < 20; ++k) {  // without memory it is nobody's
        host::RefuseAllocation(k);
        answer = session->driver->DrvSetPointerShape(
            Display().Surface(), kind == Kind::Alpha ? nullptr : upright.mask.Object(),
            upright.colour ? upright.colour->Object() : nullptr, nullptr, hot.x, hot.y, 1, 1, nullptr,
            kind == Kind::Alpha ? SPS_ALPHA : 0);
        EXPECT_EQ(answer, host::AllocationsAsked() < k ? SPS_ACCEPT_NOEXCLUDE : SPS_DECLINE) << k;
        host::RefuseAllocation(0);
      }
      Move(place.x, place.y);
      transform = {};
      // The hot spot is taken off before the turn, as it belongs to the upright shape. For
      // rotation 1 the ends {17, 43} and {32, 74} become {76, 17} and {45, 32}, so the corner is
      // {45, 17}.
      const POINTL first = Turned(rotation, {place.x - hot.x, place.y - hot.y}, {kWidth, kHeight}),
                   last = Turned(rotation, {place.x - hot.x + size.cx - 1, place.y - hot.y + size.cy - 1},
                               {kWidth, kHeight});
      ExpectShown(*turned, {std::min(first.x, last.x), std::min(first.y, last.y)});
    }
  }
}

// People who see badly get each pixel four times.
TEST_F(Pointer, IsTwiceAsLargeWhereThatIsWanted) {
  for (const uint32_t isDrawn : {0, 1}) {
    host::BoardProfile profile = Profile();
    profile.miniport.parameters[kParameterDoublePointer] = 1;
    profile.miniport.parameters[kParameterDrawnPointer] = isDrawn;
    if (session) TearDown();
    Start(32, profile);
    for (const Kind kind : {Kind::Mono, Kind::Colour, Kind::Alpha}) {
      SCOPED_TRACE(testing::Message() << int(kind) << (isDrawn ? ", drawn" : ""));
      // Doubled, 31 becomes 62 and still fits into the 64 of the heads, while 40 becomes 80, which
      // only a drawn pointer can have.
      const LONG width = isDrawn ? 40 : 31, height = 17;
      Shape shape(Display(), kind, width, height, 2), doubled(Display(), kind, 2 * width, 2 * height, 3);
      for (LONG y = 0; y < 4 * height; ++y) {
        for (LONG x = 0; x < 2 * width; ++x) {
          // Halving y is right for both halves of the mask: row 2 * height of the doubled one,
          // where its lower half begins, reads row height of the small one.
          const bool isSet = shape.mask.Pixel(x / 2, y / 2);
          uint8_t& byte = doubled.mask.Bytes()[y * doubled.mask->lDelta + x / 8];
          byte = (byte & ~(0x80 >> x % 8)) | (isSet ? 0x80 >> x % 8 : 0);
          if (kind == Kind::Mono || y >= 2 * height) continue;
          const uint32_t pixel = shape.colour->Pixel(x / 2, y / 2);
          __builtin_memcpy(doubled.colour->Bytes() + y * (*doubled.colour)->lDelta + 4 * x, &pixel, 4);
        }
      }
      for (int round = 0; round < 2; ++round) {  // the second time the driver knows it
        ASSERT_EQ(Set(shape, {5, 3}, {60, 50}), SPS_ACCEPT_NOEXCLUDE);
        // The hot spot {5, 3} grows with the shape to {10, 6}, or the pointer would point
        // elsewhere.
        ExpectShown(doubled, {60 - 10, 50 - 6});
      }
    }
    // The limits hold for the doubled size: 49 would become 98 where 96 is the most, and 33 would
    // become 66 where 64 is.
    Shape large(Display(), Kind::Mono, isDrawn ? 49 : 33, 9, 1);
    EXPECT_EQ(Set(large, {0, 0}, {50, 40}), SPS_DECLINE);
  }
}

// The heads have room for fifteen colours. Where that is allowed, others become like them, step by step.
TEST_F(Pointer, MakesDoWithFewColours) {
  host::BoardProfile profile = Profile();
  profile.miniport.parameters[kParameterReducePointerColours] = 1;
  Start(32, profile);
  // Sets a single row of pixels, one for each colour, and asks `reduced` what each should have
  // become. The mask is 0 throughout, so the desktop has no part in it. The list may have at most
  // 64 colours, the widest row that fits.
  const auto expect = [&](const std::vector<host::Rgb>& colours, auto reduced) {
    Shape shape(Display(), Kind::Colour, LONG(colours.size()), 1, 1, colours);
    std::fill_n(shape.mask.Bytes(), shape.mask->cjBits, 0);
    ASSERT_EQ(Set(shape, {0, 0}, {9, 9}), SPS_ACCEPT_NOEXCLUDE);
    const Picture shown = session->board.Look(0);
    for (uint32_t i = 0; i < colours.size(); ++i) {
      const uint32_t red = colours[i] & 0xFF, green = colours[i] >> 8 & 0xFF, blue = colours[i] >> 16;
      ASSERT_EQ(host::NarrowColour(shown.At(9 + i, 9)) & 0xFFFFFF, reduced(red, green, blue)) << i;
    }
  };
  // Five colours, each in eight shades that differ in the highest bit that goes.
  constexpr uint8_t kColours[][3] = {{3, 0, 1}, {2, 3, 0}, {1, 1, 2}, {0, 2, 3}, {3, 3, 3}};
  for (const uint32_t bits : {5, 4, 3, 2}) {
    SCOPED_TRACE(bits);
    std::vector<host::Rgb> colours;
    for (const auto& colour : kColours)
      for (uint32_t shade = 0; shade < 8; ++shade) {
        // The upper two bits tell the five colours apart, and the shade sits in the first bit
        // below those that are kept. For 5 bits that is 0x04: with six bits kept all forty colours
        // would still differ, with five only five are left.
        const auto channel = [&](uint32_t i) { return colour[i] << 6 | (shade >> i & 1) << (7 - bits); };
        colours.push_back(host::MakeRgb(channel(0), channel(1), channel(2)));
      }
    const auto repeated = [&](uint32_t channel) {
      // The kept bits are repeated downwards to fill the byte, so that the brightest value becomes
      // 0xFF. With 5 bits 0xC4 is cut to 0xC0 and becomes 0xC6; with 2 bits 0xE0 is cut to 0xC0
      // and becomes 0xFF.
      const uint32_t top = channel >> (8 - bits) << (8 - bits);
      return (top | top >> bits | top >> 2 * bits | top >> 3 * bits) & 0xFF;
    };
    expect(colours, [&](uint32_t red, uint32_t green, uint32_t blue) {
      return repeated(red) << 16 | repeated(green) << 8 | repeated(blue);
    });
  }
  // In the end they become the nearest of sixteen.
  std::vector<host::Rgb> sixteen = {0x000000, 0x800000, 0x008000, 0x808000, 0x000080, 0x800080,
                                          0x008080, 0xC0C0C0, 0x808080, 0xFF0000, 0x00FF00, 0xFFFF00,
                                          0x0000FF, 0xFF00FF, 0x00FFFF, 0xFFFFFF};
  // These 24 shades still differ when only two bits of each channel are kept: red gives 0, 1, 2
  // and 3, green 0, 1 and 2, blue 0 and 1. That is more than fifteen, so only the fixed colours
  // are left to try.
  std::vector<host::Rgb> shades;
  for (const uint32_t red : {10, 90, 140, 250})
    for (const uint32_t green : {20, 80, 180})
      for (const uint32_t blue : {0, 100}) shades.push_back(host::MakeRgb(red, green, blue));
  expect(shades, [&](int red, int green, int blue) {
    const auto distance = [&](host::Rgb pixel) {
      const int dr = int(pixel >> 16) - red, dg = int(pixel >> 8 & 0xFF) - green, db = int(pixel & 0xFF) - blue;
      return dr * dr + dg * dg + db * db;
    };
    return *std::min_element(sixteen.begin(), sixteen.end(),
                             [&](host::Rgb a, host::Rgb b) { return distance(a) < distance(b); });
  });
  // At two bits 0xC0 and 0xFF become the same, but this one stays apart, so sixteen of the
  // seventeen remain. The fixed colours don't help either, as the shape has all sixteen of them.
  // Both are one too many.
  sixteen.push_back(0x404040);  // nearly black
  Shape all(Display(), Kind::Colour, 17, 1, 1, sixteen);
  EXPECT_EQ(Set(all, {0, 0}, {9, 9}), SPS_DECLINE);
}

// The heads show it where the zoomed desktop has the hot spot's pixel, and it outlives the change.
TEST_F(Pointer, OutlivesAChangeOfItsHead) {
  Start(32);
  Shape shape(Display(), Kind::Colour, 20, 30, 2);
  ASSERT_EQ(Set(shape, {3, 4}, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
  // The heads are changed under the device's lock, which is released before the test moves or sets
  // the pointer again.
  const auto change = [&](auto act) {
    const CDevLockGuard lock(session->Pdev());
    act(session->Pdev()->headPointers);
  };
  // The head goes away and comes back without another Set, then gets a desktop twice as wide and
  // three times as high. Desktop pixel {50, 20} covers columns 100 and 101 and rows 60 to 62, and
  // the hot spot goes to its middle, {101, 61}. The shape itself isn't enlarged.
  change([](CHeadPointers* heads) {
    heads->PointerDetachHead(0);
    ASSERT_TRUE(heads->PointerAttachHead(0));
    heads->PointerSetHeadScale(0, kWidth, 2 * kWidth, kHeight, 3 * kHeight);
  });
  Move(50, 20);
  ExpectShown(shape, {101 - 3, 61 - 4});
  Move(50, 20);
  const Picture whole = session->board.Look(0);
  // The shape covers columns 98 to 117 and rows 57 to 86, so 2 columns go on the left, 7 on the
  // right, 3 rows above and 7 below.
  const RECTL clip = {100, 60, 111, 80};  // cuts something off each side
  change([&](CHeadPointers* heads) { heads->PointerSetHeadClip(0, &clip); });
  Move(50, 20);
  const Picture shown = session->board.Look(0);
  Move(-1, 0);
  const Picture desktop = session->board.Look(0);
  uint32_t wrong = 0;
  for (LONG y = 0; y < kHeight; ++y) {
    for (LONG x = 0; x < kWidth; ++x) {
      const bool isInside = x >= clip.left && x < clip.right && y >= clip.top && y < clip.bottom;
      wrong += shown.At(x, y) != (isInside ? whole : desktop).At(x, y);
    }
  }
  EXPECT_EQ(wrong, 0u);
  change([](CHeadPointers* heads) { heads->PointerSetHeadClip(0, nullptr); });
  Move(50, 20);
  ExpectShown(shape, {101 - 3, 61 - 4});
  // It follows a part of the desktop that moves, without being moved itself.
  Move(50, 20);
  // The origin is added after the zoom: {101, 61} becomes {131, 41}.
  change([](CHeadPointers* heads) { heads->PointerSetHeadOrigin(0, 30, -20); });
  ExpectShown(shape, {131 - 3, 41 - 4});

  // Sideways the output's columns are the desktop's rows.
  change([](CHeadPointers* heads) {
    heads->PointerSetHeadOrigin(0, 0, 0);
    heads->PointerSetHeadRotation(0, 1);
  });
  Shape plain(Display(), Kind::Colour, 20, 30, 2, {0x00FF00});
  std::fill_n(plain.mask.Bytes(), plain.mask->cjBits, 0);
  // The hot spot is the lower left pixel, which a quarter turn brings to the upper left corner of
  // the turned shape. Row 99 is column 119 - 99 = 20 of the output; the middle of that pixel,
  // three times enlarged, is 61, and column 15, twice enlarged, gives 31. One colour is enough
  // here, since only the place is tested.
  ASSERT_EQ(Set(plain, {0, 29}, {15, kHeight - 1 - 20}), SPS_ACCEPT_NOEXCLUDE);
  Shape turned(Display(), Kind::Colour, 30, 20, 2, {0x00FF00});
  std::fill_n(turned.mask.Bytes(), turned.mask->cjBits, 0);
  ExpectShown(turned, {61, 31});
}

// One device has the pointers of two heads, and both show their part.
TEST_F(Pointer, LiesAcrossTwoHeads) {
  Start(32, Profile(2));
  ASSERT_TRUE(session->EnableHead(1, host::Mode(kWidth, kHeight, 32)) && session->heads[1]->EnableSurface());
  CHeadPointers* heads = session->Pdev()->headPointers;
  Shape first(Display(), Kind::Colour, 30, 9, 2), shape(Display(), Kind::Mono, 30, 9, 3);
  ASSERT_EQ(Set(first, {0, 0}, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
  // The first device takes the second head's pointer and places that head to the right of its own
  // desktop. As long as it has it, the head's own device must be refused.
  ASSERT_TRUE(heads->PointerAttachHead(1));
  heads->PointerSetHeadRect(1, {kWidth, 0, 2 * kWidth, kHeight});
  EXPECT_FALSE(session->Pdev(1)->headPointers->PointerAttachHead(1));
  Move(kWidth + 20, 40);
  ExpectShown(first, {20, 40}, 1);  // before anybody sets it again
  for (Shape* each : {&first, &shape}) {
    // At 190 the shape lies on both heads, ten columns on the first and twenty on the second; at
    // 220 it is on the second alone, at 7 on the first alone. Where it doesn't reach, the
    // comparison expects the bare desktop.
    for (LONG x : {kWidth - 10, kWidth + 20, 7}) {
      SCOPED_TRACE(x);
      ASSERT_EQ(Set(*each, {0, 0}, {x, 40}), SPS_ACCEPT_NOEXCLUDE);
      ExpectShown(*each, {x, 40});
      Move(x, 40);
      ExpectShown(*each, {x - kWidth, 40}, 1);
    }
  }
  // The other device's changes leave it alone.
  Move(20, 40);
  // Disables the second head's own desktop, while the pointer still belongs to the first device.
  session->DisableHead(1);
  ExpectShown(shape, {20, 40});
}

// Two outputs have one pointer between them.
TEST_F(Pointer, IsWhereItsHotSpotLies) {
  Start(32);
  CHeadPointers* heads = session->Pdev()->headPointers;
  const Picture desktop = session->board.Look(0);
  Shape shape(Display(), Kind::Colour, 30, 24, 2);
  ASSERT_TRUE(heads->PointerAttachHead(2));
  // At {195, 115} the shape reaches over both the right and the lower edge, yet belongs to this
  // output, since its hot spot does.
  const POINTL hot = {15, 12}, inside = {kWidth - 5, kHeight - 5};
  for (const POINTL& next : {POINTL{1, 0}, {0, 1}}) {
    SCOPED_TRACE(next.x);
    heads->PointerSetHeadRect(2, {next.x * kWidth, next.y * kHeight, kWidth + next.x * kWidth,
                                  kHeight + next.y * kHeight});
    ASSERT_EQ(Set(shape, hot, inside), SPS_ACCEPT_NOEXCLUDE);
    for (int round = 0; round < 2; ++round) {
      Move(inside.x, inside.y);
      ExpectShown(shape, {inside.x - hot.x, inside.y - hot.y});
      // Nine pixels further the hot spot has crossed the edge. A part of the shape still lies over
      // this output, but the one pointer has gone to the other, so the bare desktop is expected.
      // The second round brings it back without a Set.
      Move(inside.x + 9 * next.x, inside.y + 9 * next.y);
      EXPECT_EQ(session->board.Look(0).pixels, desktop.pixels) << "the other output's";
    }
  }
}

// Four outputs have two pointers between them. Where it lies on two that have the same one, the hot spot's shows it.
// Beside a turned output a part may be missing.
TEST_F(Pointer, IsSeenAcrossFourOutputs) {
  struct Case { SIZEL grid; bool areTurned; };
  for (const auto& [grid, areTurned] : {Case{{4, 1}, false}, {{1, 4}, false}, {{2, 2}, false}, {{2, 2}, true}}) {
    SCOPED_TRACE(testing::Message() << grid.cx << " x " << grid.cy << (areTurned ? ", turned" : ""));
    if (session) TearDown();
    Start(32, Profile(1, 4));
    const SIZEL size = {grid.cx * kWidth, grid.cy * kHeight};
    ASSERT_TRUE(Widen(*session, grid.cx, host::Mode(size.cx, size.cy, 32), grid.cy));
    host::Brush grey(0x808080);
    ASSERT_TRUE(host::Canvas(*Display().Surface()).Fill({0, 0, size.cx, size.cy}, grey));
    Shape green(Display(), Kind::Colour, 50, 32, 1, {0x00FF00}), white(Display(), Kind::Mono, 34, 52, 1);
    // With both halves 0 the green shape is solid. The white one then gets its lower half filled
    // with ones: (desktop AND 0) XOR 1 is white everywhere. On a plain grey desktop each pixel
    // tells whether the pointer covers it.
    for (Shape* shape : {&green, &white}) std::fill_n(shape->mask.Bytes(), shape->mask->cjBits, 0);
    std::fill_n(white.mask.Bytes() + white.height * white.mask->lDelta, white.height * white.mask->lDelta, 0xFF);

    CHeadPointers* heads = session->Pdev()->headPointers;
    // Outputs are numbered row by row: in a grid of 2 x 2, output 3 begins at {200, 120}.
    const auto cornerOf = [&](uint32_t output) {
      return POINTL{LONG(output) % grid.cx * kWidth, LONG(output) / grid.cx * kHeight};
    };
    for (uint32_t output = 1; output < 4; ++output) {
      const POINTL first = cornerOf(output);
      ASSERT_TRUE(heads->PointerAttachHead(output));
      heads->PointerSetHeadRect(output, {first.x, first.y, first.x + kWidth, first.y + kHeight});
      if (areTurned) heads->PointerSetHeadRotation(output, output);
    }

    std::mt19937 random(3 + Given("SEED"));
    POINTL at = {0, 0};
    for (int i = 0; i < 60; ++i) {
      // In steps, and in jumps to where outputs meet.
      if (i % 3 == 0) at = cornerOf(random() % 4);
      at = {std::clamp<LONG>(at.x + LONG(random() % 60) - 30, 0, size.cx - 1),
            std::clamp<LONG>(at.y + LONG(random() % 60) - 30, 0, size.cy - 1)};
      SCOPED_TRACE(testing::Message() << i << ": " << at.x << ", " << at.y);
      // The shape changes after each seventh step, exactly when the Set below comes round, so the
      // steps between are plain moves of a shape the driver has.
      Shape& shape = i / 7 % 2 ? white : green;
      const POINTL hot = {shape.width / 3, shape.height / 2};
      if (i % 7 == 0) {
        ASSERT_EQ(Set(shape, hot, at), SPS_ACCEPT_NOEXCLUDE);
      }
      Move(at.x, at.y);

      const POINTL start = {at.x - hot.x, at.y - hot.y}, end = {start.x + shape.width - 1, start.y + shape.height - 1};
      // The first two have a bit for each output: whether the shape reaches it, and whether it
      // should show a part there but doesn't.
      uint32_t touched = 0, missing = 0, owner = 0;
      for (uint32_t output = 0; output < 4; ++output) {
        const POINTL first = cornerOf(output);
        const auto placeOf = [&](POINTL pixel) {
          return Turned(areTurned ? output : 0, {pixel.x - first.x, pixel.y - first.y}, {kWidth, kHeight});
        };
        // Opposite corners in the output's own pixels. A turn may exchange them, so the test below
        // takes the smaller and the greater of both.
        const POINTL one = placeOf(start), other = placeOf(end);
        const Picture picture = session->board.Look(output);
        ASSERT_TRUE(picture.width == kWidth && picture.height == kHeight);
        uint32_t right = 0, wrong = 0, inside = 0;
        for (LONG y = 0; y < kHeight; ++y) {
          for (LONG x = 0; x < kWidth; ++x) {
            const uint32_t pixel = host::NarrowColour(picture.At(x, y)) & 0xFFFFFF;
            const bool isInside = x >= std::min(one.x, other.x) && x <= std::max(one.x, other.x) &&
                                  y >= std::min(one.y, other.y) && y <= std::max(one.y, other.y);
            inside += isInside;
            right += isInside && pixel == (&shape == &white ? 0xFFFFFF : 0x00FF00);
            wrong += !isInside && pixel != 0x808080;
          }
        }
        EXPECT_EQ(wrong, 0u) << output;
        // An output shows either its whole part of the shape or nothing, but no piece of it.
        EXPECT_TRUE(right == 0 || right == inside) << output;
        missing |= (inside != right) << output;
        // One that ends where the output begins counts as there.
        touched |= (end.x + 1 >= first.x && start.x < first.x + kWidth && end.y + 1 >= first.y &&
                    start.y < first.y + kHeight)
                   << output;
        if (at.x / kWidth == first.x / kWidth && at.y / kHeight == first.y / kHeight) owner = output;
      }
      for (uint32_t output = 0; output < 4; ++output) {
        // Outputs 0 and 2 share a pointer, and so do 1 and 3, hence the 2. Only an output without
        // the hot spot may miss its part, and on upright outputs only if the shape reaches its
        // partner too. In a row of four the partners are 200 pixels apart, so there nothing may be
        // missing.
        const bool isLeftOut = output != owner && (areTurned || touched >> (output ^ 2) & 1);
        EXPECT_TRUE(isLeftOut || !(missing >> output & 1)) << output;
      }
    }
  }
}

// ---- Drawn by the engine --------------------------------------------------------------------------------------------

TEST_F(Pointer, IsDrawnWhereTheHeadsCannotShowIt) {
  struct {
    uint32_t bits;
    host::ShownSurface shown;
  } desktops[] = {{32, {}}, {16, {}}, {8, {}}, {32, {kSurfaceDeeper, 0, 1}}, {32, {kSurfaceDeeper, 0, 2}}};
  for (const auto& [bits, shown] : desktops) {
    const bool isGrey = shown.pixelMode == 2;
    SCOPED_TRACE(testing::Message() << bits << (isGrey ? ", grey" : shown.kind ? ", ten bits a channel" : ""));
    host::BoardProfile profile = Profile();
    profile.miniport.shown = shown;
    profile.miniport.parameters[kParameterDrawnPointer] = 1;
    if (session) TearDown();
    Start(bits, profile);
    const Picture desktop = session->board.Look(0);
    for (Kind kind : {Kind::Mono, Kind::Colour, Kind::Alpha}) {
      if (kind == Kind::Alpha && bits == 8) continue;
      // Each size exceeds 64 in one direction at least, so the heads can't show it. 96 is the most
      // that is drawn.
      for (SIZEL size : {SIZEL{96, 96}, {70, 9}, {9, 66}}) {
        Shape shape(Display(), kind, size.cx, size.cy, size.cx);
        // Single channels that a shape inverts come out as another grey.
        if (kind == Kind::Colour && isGrey) std::fill_n(shape.mask.Bytes(), shape.mask->cjBits, 0);
        ASSERT_EQ(Set(shape, {3, 4}, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
        // The shape now on the screen was set whole; the narrow one goes up with the Set after
        // this loop. Odd widths are left whole, as Set gives no rectangle for them.
        if (size.cx % 2 == 0) shape.Narrow({3, 2, size.cx - 5, size.cy - 1});
        // Others take its place while it is there.
        const std::pair<LONG, POINTL> others[] = {
            {size.cy, {3, 4}}, {size.cy, {3, 9}}, {size.cy - 5, {3, 9}}, {size.cy, {6, 4}}};
        for (const auto& [height, hot] : others) {
          Shape next(Display(), kind, size.cx, height, size.cx + 1);
          if (kind == Kind::Colour && isGrey) std::fill_n(next.mask.Bytes(), next.mask->cjBits, 0);
          if (size.cx % 2 == 0) next.Narrow({3, 2, size.cx - 5, height - 1});
          // The last comparison has hidden the pointer. It must be visible again, so that the next
          // shape really replaces one: where the new one is shorter, lies higher or lies further
          // left, the old one's pixels must give way to the desktop.
          Move(50, 40);
          ASSERT_EQ(Set(next, hot, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
          ExpectShown(next, {50 - hot.x, 40 - hot.y});
        }
        ASSERT_EQ(Set(shape, {3, 4}, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
        for (POINTL at : {POINTL{50, 40},
                          {55, 37},
                          {52, 90},
                          {2, 1},
                          {kWidth - 1, kHeight - 1},
                          {0, 60}}) {
          SCOPED_TRACE(testing::Message() << int(kind) << ", " << size.cx << " at " << at.x << ", " << at.y);
          Move(at.x, at.y);
          ExpectShown(shape, {at.x - 3, at.y - 4});
          // The pointer is hidden now and the drawn shape taken back, so nothing may differ from
          // the desktop of the beginning.
          EXPECT_EQ(session->board.Look(0).pixels, desktop.pixels);
          Move(at.x, at.y);
        }
      }
    }
    Shape large(Display(), Kind::Mono, 97, 20, 1);
    EXPECT_EQ(Set(large, {0, 0}, {50, 40}), SPS_DECLINE);
    // The pointer was visible before the refusal and must be gone with it.
    EXPECT_EQ(session->board.Look(0).pixels, desktop.pixels);
  }
}

// The picture is deeper than the pointer's images.
TEST_F(Pointer, IsNotDrawnOnOtherPixels) {
  for (const uint32_t bits : {16, 8}) {
    host::BoardProfile profile = Profile();
    profile.miniport.shown = {kSurfaceDeeper, 0, 1};
    profile.miniport.parameters[kParameterDrawnPointer] = 1;
    if (session) TearDown();
    Start(bits, profile);
    const Picture desktop = session->board.Look(0);
    Shape shape(Display(), Kind::Mono, 80, 50, 1);
    EXPECT_EQ(Set(shape, {0, 0}, {50, 40}), SPS_DECLINE);
    EXPECT_EQ(session->board.Look(0).pixels, desktop.pixels);
  }
}

TEST_F(Pointer, IsDrawnOnWideDesktops) {
  host::BoardProfile profile = Profile();
  profile.miniport.modes = {{2200, kHeight, 60}};
  profile.miniport.parameters[kParameterDrawnPointer] = 1;
  session.emplace(profile);
  // Done by hand, since Start would enable a desktop of the usual width.
  ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(2200, kHeight, 32)) && Display().EnableSurface());
  // Only the columns that the pointer can reach are painted.
  for (LONG x = 1900; x < 2200; x += 10) {
    host::Brush brush(x * 0x010305 & 0xFFFFFF);
    host::Canvas(*Display().Surface()).Fill({x, 0, x + 10, kHeight}, brush);
  }
  for (Kind kind : {Kind::Mono, Kind::Colour, Kind::Alpha}) {
    Shape shape(Display(), kind, 80, 50, 1);
    ASSERT_EQ(Set(shape, {0, 0}, {2010, 40}), SPS_ACCEPT_NOEXCLUDE);
    // The shape is 80 wide: it crosses column 2048 from 2015, 2040 and 2047, begins right on it at
    // 2048, and reaches over the right edge at 2150.
    for (LONG x : {2015, 2040, 2047, 2048, 2150}) {
      SCOPED_TRACE(x);
      Move(x, 41);
      ExpectShown(shape, {x, 41});
      Move(x, 41);
    }
  }
}

// The pointer moves more often than anything else.
TEST_F(Pointer, MovesWithoutEffort) {
  struct Cost { uint32_t words; uint64_t accesses; uint32_t others; };
  // Measures what `act` costs: words put into the command ring, accesses to the board, and
  // allocations and requests to the miniport together. The words are the distance the write
  // pointer has gone, which holds as long as the ring doesn't start anew meanwhile.
  const auto cost = [&](auto act) {
    const CPrimaryDmaBuffer* ring = session->Pdev()->commandRing;
    const uint32_t* start = ring->write;
    const uint64_t accesses = session->board.Progress().accesses;
    const uint32_t allocations = host::AllocationsAsked();
    session->miniport.ForgetRequests();
    act();
    return Cost{static_cast<uint32_t>(ring->write - start), session->board.Progress().accesses - accesses,
                host::AllocationsAsked() - allocations + session->miniport.Requests()};
  };
  Start(32);
  std::vector<host::Rgb> fifteen;
  for (uint32_t i = 0; i < 15; ++i) fifteen.push_back(i * 0x0A0B0C);
  Shape most(Display(), Kind::Colour, 40, 40, 1, fifteen), other(Display(), Kind::Colour, 64, 64, 2);
  // The second shape takes the place of the first, so setting `most` again below is a real change,
  // but to a shape the driver has had before.
  for (Shape* shape : {&most, &other}) ASSERT_EQ(Set(*shape, {0, 0}, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
  const Cost again = cost([&] { Set(most, {0, 0}, {50, 40}); });
  const Cost moved = cost([&] { Move(51, 42); });
  EXPECT_LE(again.accesses, 36u);
  EXPECT_EQ(again.words + again.others, 0u);
  EXPECT_EQ(moved.accesses, 1u);
  EXPECT_EQ(moved.words + moved.others, 0u);

  TearDown();
  host::BoardProfile profile = Profile();
  profile.miniport.parameters[kParameterDrawnPointer] = 1;
  Start(32, profile);
  for (Kind kind : {Kind::Mono, Kind::Colour}) {
    Shape drawn(Display(), kind, 80, 50, 1);
    ASSERT_EQ(Set(drawn, {0, 0}, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
    // The first move isn't measured, only the short one after it, from one visible place to
    // another that overlaps it.
    Move(51, 42);
    const Cost near = cost([&] { Move(53, 41); });
    EXPECT_LE(near.words, 56u);
    EXPECT_EQ(near.accesses, 1u);
    EXPECT_EQ(near.others, 0u);
  }
}

// Whatever is drawn or copied under the pointer, and however it moves meanwhile.
TEST_F(Pointer, LeavesNoTraceInADrawingSession) {
  host::BoardProfile deep = host::PlainProfile();
  deep.miniport.deepColour = true;
  host::BoardProfile small = host::LocalRingsProfile();
  small.board.secondBytes = 0;
  struct { const char* name; host::BoardProfile profile; uint32_t bits, debugFlags; } boards[] = {
      {"plain", host::PlainProfile(), 32, 0},
      {"revision 0, variant 9", host::PlainProfile(1, 0x0009), 16, 0},
      {"revision 4", host::PlainProfile(1, 0x0401), 8, 0},
      {"no window for the CPU", host::PlainProfile(), 32, 1},
      {"small local rings", small, 16, 0},
      {"ten bits a channel", deep, 32, 0}};
  for (auto& board : boards) {
    SCOPED_TRACE(board.name);
    board.profile.miniport.modes = {{kWidth, kHeight, 60}};
    board.profile.miniport.parameters[kParameterDrawnPointer] = 1;
    if (session) TearDown();
    // Start can't be used, as the second option differs from board to board and has to be set
    // before Load.
    session.emplace(board.profile);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    session->miniport.SetOption("System.MmDebugFlags", board.debugFlags);
    ASSERT_TRUE(session->Load());
    Enable(board.bits);
    Shape shape(Display(), board.bits == 8 ? Kind::Colour : Kind::Alpha, 70, 50, 1),
        mono(Display(), Kind::Mono, 80, 30, 2);
    {
      // Draws on the desktop and can tell at any time whether its pixels are still right. The
      // block ends it before the next board's session replaces the display it draws on.
      Artist artist(Display(), board.bits + Given("SEED"));
      ASSERT_EQ(Set(shape, {3, 4}, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
      std::mt19937 random(board.bits + Given("SEED"));
      for (LONG i = 0, x = 50, y = 40; i < 60; ++i) {
        artist.Draw(random() % 6);
        // Every fifth step is a jump, the others go at most ten pixels, so old and new places
        // often overlap. The walk stops at 0, because -1 would hide the pointer; that is done on
        // purpose below, in each eleventh step.
        x = i % 5 ? std::max<LONG>(0, x + LONG(random() % 21) - 10) : LONG(random() % kWidth);
        y = i % 5 ? std::max<LONG>(0, y + LONG(random() % 21) - 10) : LONG(random() % kHeight);
        Move(i % 11 == 10 ? -1 : x, y);
        if (i % 16 == 15) {
          // The shapes change while drawing goes on: step 15 brings the mono one, step 31 the
          // first one again, and step 47 the mono one.
          ASSERT_EQ(Set(i % 32 == 31 ? shape : mono, {3, 4}, {x, y}), SPS_ACCEPT_NOEXCLUDE);
        }
      }
      // The last step leaves the pointer visible, so this compares the desktop while it is up. The
      // second comparison, after ExpectShown, does it with the pointer hidden.
      EXPECT_EQ(artist.Difference(), "");
      Set(shape, {3, 4}, {60, 30});
      ExpectShown(shape, {57, 26});
      EXPECT_EQ(artist.Difference(), "");
    }
  }
}

// A device that can't come back leaves the head's pointer to the next one, and a drawn pointer goes with its desktop.
TEST_F(Pointer, GoesWithItsDesktop) {
  for (uint32_t isDrawn : {0, 1}) {
    host::BoardProfile profile = Profile();
    profile.miniport.parameters[kParameterDrawnPointer] = isDrawn;
    if (session) TearDown();
    Start(32, profile);
    Shape shape(Display(), Kind::Colour, isDrawn ? 80 : 30, 30, 2);
    bool isBack = false;
    // Each round refuses a later request while the device comes back, the first, the eighth, the
    // fifteenth and so on, until it needs fewer than k and succeeds.
    for (uint32_t k = 1; !isBack; k += 7) {
      SCOPED_TRACE(k);
      ASSERT_EQ(Set(shape, {0, 0}, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
      ASSERT_TRUE(Display().AssertMode(false));
      // Without its head the device must decline a shape, and a move must do no harm.
      EXPECT_EQ(Set(shape, {0, 0}, {50, 40}), SPS_DECLINE);
      Move(9, 9);
      session->miniport.RefuseRequest(k);
      isBack = Display().AssertMode(true);
      session->miniport.RefuseRequest(0);
      if (!isBack) {
        // The device failed to come back, so another one takes the head in a smaller mode and must
        // be able to show a pointer there. It has to be disabled before the first device asks for
        // the head again, this time with nothing refused.
        host::Display next(*session->driver, session->miniport.Device(0));
        ASSERT_TRUE(next.EnablePdev(host::Mode(160, 120, 32)) && next.EnableSurface());
        EXPECT_EQ(session->driver->DrvSetPointerShape(next.Surface(), shape.mask.Object(), shape.colour->Object(),
                                                      nullptr, 0, 0, 5, 5, nullptr, 0),
                  SPS_ACCEPT_NOEXCLUDE);
        next.Disable();
        ASSERT_TRUE(Display().AssertMode(true));
      }
      // The desktop gets known pixels again, and the pointer must be set anew, since it went with
      // the mode.
      Paint(k);
      ASSERT_EQ(Set(shape, {0, 0}, {50, 40}), SPS_ACCEPT_NOEXCLUDE);
      ExpectShown(shape, {50, 40});
    }
  }
}

// Films over the picture of an output, as the board lays them there.
#include <gtest/gtest.h>

#include "host/board/board.h"

namespace {

constexpr uint32_t kWidth = 96, kHeight = 40;
constexpr uint32_t kRows = 3u << 16;  // tiles, as outputs read them
constexpr uint32_t kDesktop = 0x10000, kFilm = 0x80000, kNextFilm = 0xA0000;

// Half-open: `end` is one past the last column or line, so a width is end - first. Place takes one
// off where a register wants the last one.
struct Span { uint32_t first, end; };

class BoardOverlays : public testing::TestWithParam<uint32_t> {
 protected:
  void SetUp() override {
    unit = GetParam();
    board.Display().SetMode(unit, {kWidth, kHeight});
    board.Display().Connect(0, unit);
    Show(32);
  }
  // Bits other than 32 and 16 give a palette desktop, whose pixels are the indices 7 and 9. They
  // look like the 32-bit colours once a test has loaded a palette that says so. Column 50 stands
  // out so that keys have something to find.
  void Show(uint32_t bits) {
    const uint32_t format = bits == 32 ? kScan32 : bits == 16 ? kScan565 : kScanPalette;
    const host::ImageWords desktop = {kDesktop, kWidth | kRows | format << 24};
    std::vector<uint32_t> pixels(kWidth * kHeight);
    for (uint32_t i = 0; i < pixels.size(); ++i) pixels[i] = bits == 32 ? 0x102030 : 7;
    for (uint32_t y = 0; y < kHeight; ++y) pixels[y * kWidth + 50] = bits == 32 ? 0xFF00FF : 9;
    board.WritePixels(desktop, 0, 0, kWidth, pixels);
    Set(PipeStartAddress(unit, 0), kDesktop);
    Set(PipeSurface(unit), desktop.layout);
    Set(PipeControl(unit), kPipeEnable | kPipeImmediate);
  }
  void Set(uint32_t offset, uint32_t value) { board.Store(offset, value); }

  // The source's columns on those of the output, as drivers compute it.
  void Place(Span columns, Span lines, uint32_t sourceWidth) {
    const uint32_t width = columns.end - columns.first, last = width - 1;
    const bool isPlain = sourceWidth == width;
    // Steps count in 1/16384 of a source column. Stretching 32 columns to 64 gives (31 << 14) / 63
    // = 8061. At the source's own size the step is 16383, a bit short, and a start of `last` makes
    // up for it: column n is at n * 16384 + (last - n), still within source column n. A stretched
    // film needs at least two output columns, or the division is by zero.
    const uint32_t step = isPlain ? 0x3FFF : ((sourceWidth - 1) << 14) / (width - 1), start = isPlain ? last : step;
    Set(OverlayStep(unit), step * 4);
    Set(OverlaySourceStart(unit), isPlain ? start * 4 : 0);
    Set(OverlayLastColumn(unit), (sourceWidth - 1) << 16);
    Set(OverlayFirstLine(unit), 0);
    Set(OverlayEndLine(unit), lines.end - lines.first);
    Set(OverlayColumns(unit), (columns.end - 1) << 16 | columns.first);
    Set(OverlayLines(unit), (lines.end - 1) << 16 | lines.first);
    // The range spans all 30 bits, so until a test narrows it the film is seen all over its
    // rectangle. A test that uses a key has to set it after Place.
    Set(OverlayKeyHigh(unit), 0x3FFFFFFF);
    Set(OverlayKeyLow(unit), 0);
    Set(OverlayClampLow(unit), 0);
    Set(OverlayClampHigh(unit), 255u << 22 | 255u << 12 | 255u << 2);
  }
  void Film(uint32_t layout, const std::vector<uint32_t>& pixels, uint32_t width, uint32_t address = kFilm) {
    board.WritePixels({address, width | kRows | layout}, 0, 0, width, pixels);
    Set(PipeSurface(OverlayPipe(unit)), width | kRows | layout);
    Set(PipeStartAddress(OverlayPipe(unit), 0), address);
    Set(OverlayMixer(unit), kOverlayVisible);
    Set(PipeControl(OverlayPipe(unit)), kPipeEnable | kOverlayGammaOff | kPipeImmediate << 2);
  }
  uint32_t At(uint32_t x, uint32_t y) { return host::NarrowColour(board.Look(0).At(x, y)); }

  host::Board board{{}};
  uint32_t unit = 0;
};

// Multiplying by a large odd number scatters neighbouring indices over the 24 colour bits, so a
// film that is off by a column or line doesn't match. Index 1 gives 0xFF9E3779.
std::vector<uint32_t> Pixels(uint32_t width, uint32_t height) {
  std::vector<uint32_t> pixels(width * height);
  for (uint32_t i = 0; i < pixels.size(); ++i) pixels[i] = 0xFF000000 | (i * 2654435761u >> 8);
  return pixels;
}

}  // namespace

TEST_P(BoardOverlays, ShowFilmsInTheirSizePixelByPixel) {
  const std::vector<uint32_t> film = Pixels(64, 20);
  Film(0x32u << 24, film, 64);
  Place({10, 74}, {5, 25}, 64);
  const host::Picture picture = board.Look(0);
  for (uint32_t y = 0; y < kHeight; ++y)
    for (uint32_t x = 0; x < kWidth; ++x) {
      const bool isFilm = x >= 10 && x < 74 && y >= 5 && y < 25;
      ASSERT_EQ(host::NarrowColour(picture.At(x, y)),
                isFilm ? film[(y - 5) * 64 + x - 10] & 0xFFFFFF : x == 50 ? 0xFF00FF : 0x102030)
          << x << ", " << y;
    }
  Set(OverlayMixer(unit), 0);
  EXPECT_EQ(At(20, 10), 0x102030u);
}

TEST_P(BoardOverlays, StretchAndConvertColours) {
  // Red on the left, grey on the right: Y, U, Y, V.
  std::vector<uint32_t> film(32 * 4);
  // Even columns carry U and odd ones V in the upper byte, with Y below. 81, 90 and 240 are red in
  // video's limited range, and grey is (126 - 16) * 255 / 219 = 128.
  for (uint32_t i = 0; i < film.size(); ++i)
    film[i] = i % 32 < 16 ? (i % 2 ? 240u << 8 | 81 : 90u << 8 | 81) : 128u << 8 | 126;
  Film(0x2Eu << 24 | kScanYuy2, film, 32);
  Place({0, 64}, {0, 4}, 32);
  Set(OverlayClampLow(unit), 16u << 22 | 16u << 12 | 16u << 2);
  Set(OverlayClampHigh(unit), 240u << 22 | 240u << 12 | 235u << 2);
  auto expect = [&](uint32_t x, uint32_t colour) {
    const uint32_t shown = At(x, 2);
    for (uint32_t shift : {0, 8, 16}) EXPECT_NEAR(shown >> shift & 0xFF, colour >> shift & 0xFF, 3) << x;
  };
  expect(10, 0xFF0000);
  // Output columns 28 and 36 read source columns 13.8 and 17.7, clear of the border between 15 and
  // 16, where filtering may mix red with grey.
  expect(28, 0xFF0000);
  expect(36, 0x808080);
  expect(63, 0x808080);
}

TEST_P(BoardOverlays, AreSeenWhereTheKeySaysSo) {
  for (uint32_t bits : {32, 8}) {
    Show(bits);
    std::vector<uint32_t> film(kWidth * kHeight, 0xFF00FF00);
    film[45] = 0xFF123456;
    Film(0x32u << 24, film, kWidth);
    Place({0, kWidth}, {0, kHeight}, kWidth);
    host::Heads::Palette palette = {};
    palette[7] = 0x102030;
    palette[9] = 0xFF00FF;
    board.Display().SetPalette(unit, palette);
    // The desktop's magenta column, with the two bits below each byte set at the upper end.
    const uint32_t key = bits == 32 ? 0xFFu << 22 | 0xFFu << 2 : 9u << 2;
    // This key looks at the desktop: the film is seen where the pixel below it lies within the
    // range, and hidden elsewhere.
    Set(OverlayKeyLow(unit), key);
    Set(OverlayKeyHigh(unit), key | 0x300C03);
    EXPECT_EQ(At(50, 3), 0x00FF00u);
    EXPECT_EQ(At(49, 3), 0x102030u);
    // The film's own colour.
    Set(OverlayMixer(unit), kOverlayVisible | kOverlaySourceKey);
    Set(OverlayKeyLow(unit), 0x12u << 22 | 0x34 << 12 | 0x56 << 2);
    Set(OverlayKeyHigh(unit), 0x12u << 22 | 0x34 << 12 | 0x56 << 2 | 0x300C03);
    EXPECT_EQ(At(45, 0), 0x102030u);
    EXPECT_EQ(At(46, 0), 0x00FF00u);
    // Half of each.
    Set(OverlayMixer(unit), kOverlayVisible | kOverlaySourceKey | kOverlayBlends | kOverlayConstantAlpha | 128 << 16);
    EXPECT_NEAR(At(46, 0) >> 8 & 0xFF, (0xFF + 0x20) / 2, 1);
    Set(OverlayMixer(unit), kOverlayVisible);
  }
}

// Frames change at the blank of the pipe below, also before the overlay is switched on.
TEST_P(BoardOverlays, HaveTheBlanksOfTheirPipe) {
  const uint32_t pipe = OverlayPipe(unit);
  Film(0x32u << 24, std::vector<uint32_t>(32 * 8, 0xFF0000AA), 32);
  Film(0x32u << 24, std::vector<uint32_t>(32 * 8, 0xFF0000BB), 32, kNextFilm);
  Place({0, 32}, {0, 8}, 32);
  // Film writes to the first of two slots, so its second call has replaced kFilm by kNextFilm
  // there. Here the slots get one film each.
  Set(PipeStartAddress(pipe, 0), kFilm);
  Set(PipeStartAddress(pipe, 1), kNextFilm);
  uint32_t frames = 0;
  board.OnFrame([&](uint32_t of) { frames += of == pipe ? 100 : 1; });
  for (uint32_t enable : {0u, uint32_t(kPipeEnable)}) {
    Set(PipeControl(pipe), kOverlayGammaOff | enable);
    // This blank takes the pipe back to the first buffer, as the round before has ended on the
    // second. It also flips the toggle, so `before` is read after it.
    board.Blank(unit);
    const uint32_t before = board.Load(PipeControl(pipe));
    Set(PipeControl(pipe), kOverlayGammaOff | enable | 1u << (kPipeBufferShift + 2));
    EXPECT_EQ(board.Load(PipeControl(pipe)) & kPipeShown, 0u);
    board.Blank(unit);
    EXPECT_EQ((board.Load(PipeControl(pipe)) ^ before) & (kPipeShown | kPipeBlankToggle),
              1u << kPipeShownShift | kPipeBlankToggle);
  }
  // Two blanks in each of two rounds are reported for the unit. A single report for the overlay's
  // pipe would have added 100.
  EXPECT_EQ(frames, 4u);
  EXPECT_EQ(At(3, 3), 0xBBu);
  // With an output of its own it is none.
  board.Display().SetMode(pipe, {32, 8});
  board.Display().Connect(1, pipe);
  EXPECT_EQ(At(3, 3), 0x102030u);
}

INSTANTIATE_TEST_SUITE_P(Units, BoardOverlays, testing::Values(0, 1));

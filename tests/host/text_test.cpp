// Text of the graphics engine, held against the rasteriser, and what drivers see of fonts and strings.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <optional>

#include "host/engine/drawing.h"
#include "tests/host/small_driver.h"

#define STB_TRUETYPE_IMPLEMENTATION
#define STBTT_STATIC
#include <stb/stb_truetype.h>

namespace {

using small_driver::state;

constexpr LONG kWidth = 160, kHeight = 40;

// How much of each pixel a line of text covers: 0 to 255.
std::vector<uint8_t> Rasterise(const char* text, float height, POINTL at) {
  // At most 1 MiB of the font file is read. The page starts as zeros, so a pixel that no glyph
  // touches counts as uncovered.
  std::vector<uint8_t> file(1 << 20), page(kWidth * kHeight);
  std::FILE* stream = std::fopen("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", "rb");
  EXPECT_GT(std::fread(file.data(), 1, file.size(), stream), 0u);
  std::fclose(stream);
  stbtt_fontinfo font;
  stbtt_InitFont(&font, file.data(), 0);
  const float scale = stbtt_ScaleForPixelHeight(&font, height);
  int ascent, advance, width = 0, rows = 0, left = 0, top = 0;
  stbtt_GetFontVMetrics(&font, &ascent, nullptr, nullptr);
  // The pen moves by whole pixels: each advance is rounded before it is added, and no kerning is
  // applied. The engine's letters have to be placed the same way for the comparison to hold.
  for (; *text; ++text) {
    uint8_t* glyph = stbtt_GetCodepointBitmap(&font, scale, scale, *text, &width, &rows, &left, &top);
    // The value of top is relative to the baseline and negative above it, so the rounded ascent is
    // added first. Glyph boxes may overlap, and the OR keeps what a neighbour has drawn. Nothing
    // is clipped here: the text must fit the page.
    for (int i = 0; i < width * rows; ++i)
      page[(at.y + std::lround(ascent * scale) + top + i / width) * kWidth + at.x + left + i % width] |= glyph[i];
    stbtt_FreeBitmap(glyph, nullptr);
    stbtt_GetCodepointHMetrics(&font, *text, &advance, nullptr);
    at.x += std::lround(advance * scale);
  }
  return page;
}

TEST(EngineText, CoversWhatTheRasteriserCovers) {
  const std::vector<uint8_t> page = Rasterise("Hagfish 73%", 23, {4, 6});
  // The gamma is shared by all drawing, so the value found here is put back at the end.
  const double usual = host::textGamma;
  for (bool isSmooth : {false, true}) {
    for (double gamma : {1.0, 2.0}) {
      host::textGamma = gamma;
      host::Bitmap bitmap(kWidth, kHeight, BMF_32BPP);
      host::Canvas canvas(bitmap);
      host::Font font({.height = 23, .isSmooth = isSmooth});
      // White on grey; the ground ends where the letters are cut off.
      host::Canvas::Lettering look = {.colour = 0xFFFFFF, .ground = 0x404040, .box = RECTL{0, 0, kWidth, kHeight}};
      // Columns 70 and 71 belong to neither rectangle, and right of them only rows 5 to 24 are
      // open. Everything else must keep the bitmap's zeros.
      canvas.SetClip({{0, 0, 70, kHeight}, {72, 5, kWidth, 25}});
      ASSERT_TRUE(canvas.Text({4, 6}, u"Hagfish 73%", font, look));
      for (LONG y = 0; y < kHeight; ++y) {
        for (LONG x = 0; x < kWidth; ++x) {
          const double covered = page[y * kWidth + x] / 255.0, ground = 0x40 / 255.0;
          const bool isIn = x < 70 || (x >= 72 && y >= 5 && y < 25);
          const uint32_t pixel = bitmap.Pixel(x, y), value = pixel & 0xFF;
          ASSERT_EQ(pixel, value * 0x010101);
          if (!isIn) {
            ASSERT_EQ(value, 0u);
          } else if (isSmooth) {
            // Sixteen steps: half of one may be lost.
            const double light = std::pow(ground, gamma) * (1 - covered) + covered;
            // Blending is linear in light, not in pixel values. With gamma 2 the ground of 0x40
            // gives 0.063, so a half covered pixel has 0.063 * 0.5 + 0.5 = 0.53 of full light and
            // a value near 186. The tolerance is a little over half a step of the range from
            // ground to white, plus some for rounding to 8 bits.
            ASSERT_NEAR(std::pow(value / 255.0, gamma), light, 0.035 * (1 - std::pow(ground, gamma)) + 0.005)
                << x << ", " << y;
          } else if (std::abs(covered - 0.45) > 0.1) {
            // Without smoothing a pixel is either letter or ground. Coverage between 0.35 and 0.55
            // is left unchecked, since there the two rasterisers may decide differently.
            ASSERT_EQ(value, covered > 0.45 ? 255u : 0x40u) << x << ", " << y;
          }
        }
      }
    }
  }
  host::textGamma = usual;
}

// A driver that asks the services for every glyph draws what the engine draws, and hears of the end of each font once.
TEST(EngineText, DriversGetFontsAndStrings) {
  const host::Books books;
  std::optional<host::Font> first(std::in_place, host::FontLook{}), same(std::in_place, host::FontLook{});
  host::Font fixed({.face = host::Face::Fixed}), left({.height = 12, .firstHandle = 0x10000000}),
      smooth({.isSmooth = true});
  // The fonts outlive the first driver and are used again with the second, which has to get them
  // anew.
  for (bool isAgain : {false, true}) {
    state = {};
    state.hooks = HOOK_TEXTOUT;
    state.abilities = GCAPS_GRAY16;
    auto driver = host::Driver::Start(small_driver::Enable);
    std::optional<host::Display> display(std::in_place, *driver, nullptr);
    ASSERT_TRUE(display->EnablePdev(host::Mode(100, 60, 32)) && display->EnableSurface());
    // The same strings go into this bitmap, which the engine keeps and draws by itself, as the
    // measure for the driver's surface.
    host::Bitmap expected(*display, 100, 60, host::Keeper::Engine);
    for (SURFOBJ* target : {display->Surface(), expected.Object()}) {
      host::Canvas canvas(*target);
      LONG y = 0;
      for (uint32_t run : {0, 1, 4}) {
        const host::Canvas::Lettering look = {.colour = 0x00FF80, .longestRun = run};
        ASSERT_TRUE(canvas.Text({3, y}, u"Run, run", *first, look) && canvas.Text({52, y}, u"fixed", fixed, look));
        y += 16;
      }
      ASSERT_TRUE(canvas.Text({2, y}, u"left", left, {}) && canvas.Text({30, y}, u"same", *same, {}) &&
                  canvas.Text({62, y - 4}, u"smth", smooth, {}));
    }
    EXPECT_EQ(host::Difference(*host::Read(*display->Surface()), expected), "");
    // Three runs of two strings and three single strings make nine. The nine that went into the
    // engine's own bitmap are not among them.
    EXPECT_EQ(state.drawings, 9u);
    EXPECT_EQ(state.fonts, 5u);

    SURFOBJ& desktop = *display->Surface();
    host::RealFont &one = first->For(desktop), &other = same->For(desktop), &far = left.For(desktop);
    // Two fonts of the same look are separate objects but share iUniq, so a driver's glyph cache
    // can serve both.
    EXPECT_NE(&one, &other);
    EXPECT_EQ(one.iUniq, other.iUniq);
    EXPECT_NE(one.iUniq, far.iUniq);
    FONTINFO plain, grey;
    FONTOBJ_vGetInfo(&one, sizeof(plain), &plain);
    FONTOBJ_vGetInfo(&smooth.For(desktop), sizeof(grey), &grey);
    EXPECT_TRUE(plain.cjMaxGlyph1 > 32 && plain.cjMaxGlyph1 < 4096 && plain.cjMaxGlyph4 == 0);
    EXPECT_TRUE(grey.cjMaxGlyph1 == 0 && grey.cjMaxGlyph4 > plain.cjMaxGlyph1);
    // Without a buffer the call only returns the number of handles, which sizes the vector for the
    // second call.
    std::vector<HGLYPH> handles(FONTOBJ_cGetAllGlyphHandles(&far, nullptr));
    EXPECT_EQ(FONTOBJ_cGetAllGlyphHandles(&far, handles.data()), handles.size());
    EXPECT_EQ(handles.back(), 0x10000000 + handles.size() - 1);

    // Some go while the device is there, some after it, and the rest with the driver.
    if (isAgain) same.reset();
    EXPECT_EQ(state.fonts, isAgain ? 4u : 5u);
    display.reset();
    if (isAgain) first.reset();
    // A font that goes after its display is still reported to the driver, which brings the second
    // pass from four to three.
    EXPECT_EQ(state.fonts, isAgain ? 3u : 5u);
    driver.reset();
    EXPECT_EQ(state.fonts, 0u);
  }
  EXPECT_EQ(books.Left(), "");
}

}  // namespace

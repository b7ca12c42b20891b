// What the graphics engine draws by itself, on bitmaps of its own: the measure for everything that a driver draws.
#include "host/engine/drawing.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "host/engine/pixels.h"
#include "tests/random.h"

namespace {

// Each byte takes the low eight bits of one draw. cjBits counts the padding at the row ends as
// well, so a drawing call that reads beyond a row's last pixel picks up noise instead of zeros.
void Shuffle(host::Bitmap& bitmap, std::mt19937& random) {
  for (ULONG i = 0; i < bitmap->cjBits; ++i) bitmap.Bytes()[i] = random();
}

// Every raster operation with pattern, source, mask and an odd rectangle, bit by bit.
TEST(EngineDrawing, RasterOperationsFollowTheirTruthTables) {
  std::mt19937 random(1 + Given("SEED"));
  for (ULONG format : {BMF_1BPP, BMF_4BPP, BMF_8BPP, BMF_16BPP, BMF_24BPP, BMF_32BPP}) {
    host::Bitmap target(21, 4, format), before(21, 4, format), source(24, 7, format), mask(30, 6, BMF_1BPP);
    host::Bitmap picture(5, 3, format);
    for (host::Bitmap* bitmap : {&before, &source, &mask, &picture}) Shuffle(*bitmap, random);
    host::Brush pattern(picture);
    host::Canvas canvas(target);
    canvas.SetOrigin({-4, 9});
    // Doubling before the subtraction keeps the shift below the type's width: 32 bits give
    // 0xFFFFFFFF and 1 bit gives 1.
    const uint32_t pixelMask = (2ull << (host::BitsPerPixel(format) - 1)) - 1;
    const RECTL to = {2, 1, 20, 4};
    const host::Canvas::Mask chooser = {mask.Object(), {5, 1}};
    for (uint32_t rop = 0; rop < 256; ++rop) {
      uint32_t back = random() & 0xFF;
      // Each operation starts from the same pixels, since d below is read from before and not from
      // the target.
      std::copy_n(before.Bytes(), before->cjBits, target.Bytes());
      // The low byte is the operation where the mask holds 1, the high byte the one where it holds
      // 0.
      ASSERT_TRUE(canvas.Blt(to, source.Object(), {3, 2}, &pattern, back << 8 | rop, &chooser));
      for (LONG y = 0; y < 4; ++y) {
        for (LONG x = 0; x < 21; ++x) {
          uint32_t d = before.Pixel(x, y), expected = d;
          if (x >= to.left && x < to.right && y >= to.top) {
            // The offsets follow from the arguments: left 2 and top 1 meet the source at 3, 2,
            // hence x + 1 and y + 1, and the mask at 5, 1, hence x + 3 and y. The pattern starts
            // at the origin -4, 9, which gives (x + 4) % 5 and, as 9 is a multiple of 3, y % 3.
            uint32_t s = source.Pixel(x + 1, y + 1), p = picture.Pixel((x + 4) % 5, y % 3);
            uint32_t table = mask.Pixel(x + 3, y) ? rop : back;
            expected = 0;
            // Pattern, source and target bits form an index from 0 to 7 into the operation's byte.
            // For 0xCC the bits 2, 3, 6 and 7 are set, just those whose index has the source bit,
            // so the source is copied. Bits above the pixel's depth may come out set and are
            // masked in the comparison.
            for (uint32_t bit = 0; bit < 32; ++bit)
              expected |= (table >> ((p >> bit & 1) << 2 | (s >> bit & 1) << 1 | (d >> bit & 1)) & 1) << bit;
          }
          ASSERT_EQ(target.Pixel(x, y), expected & pixelMask)
              << "format " << format << ", operation " << rop << " at " << x << ", " << y;
        }
      }
    }
  }
}

}  // namespace

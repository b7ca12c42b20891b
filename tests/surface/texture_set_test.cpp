/*
 * Exercises the blit texture set from its sources through to exported stage words and quad
 * coordinates. A fake surface supplies just the size and one layout, and wraps itself as a blit
 * source covering its whole area. The tests load sources into a set first, then either export the
 * set to a stage block or validate it and ask for the corner coordinates of a quad. The last test
 * recomputes by integer arithmetic which texel a pixel should show and compares that with the
 * interpolated corners.
 */
#include "driver/surface/texture_set.h"

#include <gtest/gtest.h>

namespace {

// Enough of a surface to read from.
struct Source : CSurface {
  Source(uint32_t width, uint32_t height) {
    // Width and height occupy the low 16 bits of their words, so a size of 65536 or more would
    // spill into the neighbouring fields.
    layouts[kUsageBlitSource] = {0x10000, 50u << 24 | 1u << 16 | width, 1u << 16 | height, 0, 1};
    this->width = width;
    this->height = height;
  }
  BlitSource All() {
    BlitSource source;
    source.surface = this;
    source.area = {0, 0, static_cast<LONG>(width), static_cast<LONG>(height)};
    return source;
  }
};

TEST(TextureSet, UnitsFollowTheLeadingSources) {
  Source a(64, 32), b(32, 16);
  const BlitSource first = a.All(), second = b.All();
  struct Case {
    const BlitSource *s1, *s2, *s3;
    uint32_t count, coordMask, lastSet;
  };
  // One set serves the four rows, which go from four sources down to one, so units left on by the
  // previous row would be caught below.
  CBlitTexSet set;
  // Counting stops at the first null: the last row has a second extra source behind a null one and
  // still yields one unit. The expected last set is the highest bit in the top digit of the mask,
  // so 0xB gives 8 and 0x5 gives 4.
  for (const Case& c : std::initializer_list<Case>{{&second, &second, &second, 4, 0xF000, 8},
                                                   {&second, &second, nullptr, 3, 0xB000, 8},
                                                   {&second, nullptr, nullptr, 2, 0x5000, 4},
                                                   {nullptr, &second, nullptr, 1, 0x1000, 1}}) {
    SCOPED_TRACE(c.count);
    ASSERT_TRUE(BlitTexSetSources(&set, &first, c.s1, c.s2, c.s3));
    TexStageBlock block;
    TexStageBlockInit(&block);
    ASSERT_TRUE(TexUnitSetExport(&set, &block, 0x401));
    EXPECT_EQ(block.stageCount, c.count);
    EXPECT_EQ(set.coordMask, c.coordMask);
    EXPECT_EQ(block.stages[c.count - 1].Pipes(), c.lastSet);
    EXPECT_EQ(block.sampleScale, c.count > 2 ? FloatWord(16) : FloatWord(32));
    for (uint32_t k = c.count; k < kStages; ++k) EXPECT_TRUE(set.units[k].IsOff());
  }
}

TEST(TextureSet, WithoutASourceThereIsNone) {
  CBlitTexSet set;
  EXPECT_FALSE(BlitTexSetSources(&set, nullptr));
  // A source without a surface is accepted, unlike a null source, but the export then fails and
  // the set stays dirty.
  BlitSource nothing;
  ASSERT_TRUE(BlitTexSetSources(&set, &nothing));
  TexStageBlock block;
  TexStageBlockInit(&block);
  EXPECT_FALSE(TexUnitSetExport(&set, &block, 1));
  EXPECT_TRUE(set.dirty);
}

// Where the middle of each pixel lies in a part of 64 x 32 texels, drawn 1:1.
TEST(TextureSet, PixelsFindTheirTexelsHoweverTheBlitIsTurned) {
  constexpr LONG kLeft = 7, kTop = 3;
  Source image(80, 40);
  BlitSource part = image.All();
  part.area = {kLeft, kTop, kLeft + 64, kTop + 32};
  CBlitTexSet set;
  ASSERT_TRUE(BlitTexSetSources(&set, &part));
  ASSERT_TRUE(TexUnitSetValidate(&set));
  for (uint32_t rotation = 0; rotation < 4; ++rotation) {
    for (uint32_t flips = 0; flips < 4; ++flips) {
      SCOPED_TRACE(testing::Message() << rotation << " quarter turns, flips " << flips);
      const int32_t width = rotation & 1 ? 32 : 64, height = 96 - width;
      // The drawn part lies inside the target by unequal margins, 4 left, 6 top, 5 right and 2
      // bottom, so mixing up two sides shifts the texels.
      QuadPlacement placement = {{0, 0, 64, 32}, {10, 20, 10 + width, 20 + height}, {14, 26, 5 + width, 18 + height},
                                 64, 32, rotation, flips};
      BlitQuadCoords coords = {};
      TexUnitSetQuadCoords(&set, &coords, placement);
      ASSERT_TRUE(coords.unitOn[0]);
      const auto &c0 = coords.corners[0].units[0], &c1 = coords.corners[1].units[0], &c2 = coords.corners[2].units[0];
      const RECTL& drawn = placement.drawn;
      for (int32_t y = drawn.top; y < drawn.bottom; ++y) {
        for (int32_t x = drawn.left; x < drawn.right; ++x) {
          // Measured from the pixel's left edge, so the corners must already carry the half texel.
          // Unturned, pixel (14, 26) is texel (4, 6) of the part, and c0.u must be (7 + 4.5) / 80
          // = 0.14375.
          const float across = static_cast<float>(x - drawn.left) / static_cast<float>(drawn.right - drawn.left);
          const float down = static_cast<float>(y - drawn.top) / static_cast<float>(drawn.bottom - drawn.top);
          const float u = 80 * (c0.u + across * (c1.u - c0.u) + down * (c2.u - c0.u)) - kLeft;
          const float v = 40 * (c0.v + across * (c1.v - c0.v) + down * (c2.v - c0.v)) - kTop;
          // The source turned clockwise, then back from the target.
          const int32_t tx = x - 10, ty = y - 20;
          // With one quarter turn, pixel (14, 26) has tx 4 and ty 6 and so reads texel (6, 27).
          // The flips are undone last because they act on the source before it is turned.
          int32_t sx = rotation == 0 ? tx : rotation == 1 ? ty : rotation == 2 ? 63 - tx : 63 - ty;
          int32_t sy = rotation == 0 ? ty : rotation == 1 ? 31 - tx : rotation == 2 ? 31 - ty : tx;
          if (flips & 1) sx = 63 - sx;
          if (flips & 2) sy = 31 - sy;
          ASSERT_NEAR(u, static_cast<float>(sx) + 0.5f, 0.01) << x << ", " << y;
          ASSERT_NEAR(v, static_cast<float>(sy) + 0.5f, 0.01) << x << ", " << y;
        }
      }
    }
  }
}

}  // namespace

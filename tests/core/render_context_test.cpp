// Where the desktop's pixels lie in the picture that is shown, and the way back.
#include "driver/core/render_context.h"

#include <gtest/gtest.h>

namespace {

// Taken apart into x and y, so that a failure shows which coordinate went wrong.
void ExpectPoint(POINTL point, POINTL expected) {
  EXPECT_EQ(point.x, expected.x);
  EXPECT_EQ(point.y, expected.y);
}
void ExpectRect(const RECTL& rect, const RECTL& expected) {
  ExpectPoint({rect.left, rect.top}, {expected.left, expected.top});
  ExpectPoint({rect.right, rect.bottom}, {expected.right, expected.bottom});
}

}  // namespace

// The table holds what comes out with a window origin of 0. Points count pixels, so a half turn of
// {3, 5} on 1280 x 1024 gives 1280 - 1 - 3 = 1276 and 1024 - 1 - 5 = 1018. Rectangles have
// exclusive right and bottom edges, so there no 1 is taken off: a quarter turn makes 1024 - 20 =
// 1004 of the bottom edge.
TEST(RenderContext, MapsThereAndBack) {
  constexpr struct { uint32_t flags; POINTL point; RECTL rect; } kCases[] = {
      {0, {3, 5}, {0, 0, 10, 20}},
      {kTransformQuarter, {1018, 3}, {1004, 0, 1024, 10}},
      {kTransformHalf, {1276, 1018}, {1270, 1004, 1280, 1024}},
      {kTransformThreeQuarters, {5, 1276}, {0, 1270, 20, 1280}},
      {kTransformFlipX, {1276, 5}, {1270, 0, 1280, 20}},
      {kTransformFlipY, {3, 1018}, {0, 1004, 10, 1024}},
      {kTransformDoubled, {6, 10}, {0, 0, 20, 40}},
      {kTransformDoubled | kTransformQuarter, {2036, 6}, {2008, 0, 2048, 20}},
  };
  for (const auto& test : kCases) {
    for (const POINTL window : {POINTL{0, 0}, POINTL{64, 32}}) {
      SCOPED_TRACE(testing::Message() << test.flags << ", window " << window.x);
      C2dRenderContext context;
      context.flags = test.flags;
      context.size = {1280, 1024};
      context.displayOrigin = window;
      POINTL point = {3, 5};
      DrawContextMapPoint(context, &point, nullptr, FALSE);
      // The window's origin comes off after turning and doubling, in pixels of the shown picture.
      ExpectPoint(point, {test.point.x - window.x, test.point.y - window.y});
      DrawContextMapPoint(context, &point, nullptr, TRUE);
      ExpectPoint(point, {3, 5});

      RECTL rect = {0, 0, 10, 20};
      Transform2dRect(context, &rect, nullptr, FALSE);
      ExpectRect(rect, {test.rect.left - window.x, test.rect.top - window.y, test.rect.right - window.x,
                        test.rect.bottom - window.y});
      Transform2dRect(context, &rect, nullptr, TRUE);
      ExpectRect(rect, {0, 0, 10, 20});

      // Left lies beyond right here. Sorting the edges after a turn would make it a real
      // rectangle.
      RECTL empty = {30, 10, 20, 40};
      Transform2dRect(context, &empty, nullptr, FALSE);
      EXPECT_TRUE(empty.left >= empty.right || empty.top >= empty.bottom);
    }
  }
}

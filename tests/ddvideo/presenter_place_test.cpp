// Where films lie on the second output.
#include <gtest/gtest.h>

#include <array>
#include <limits>

#include "driver/ddvideo/mirror/video_presenter.h"

namespace {

using Sides = std::array<LONG, 4>;
constexpr float k4To3 = 4.0f / 3, k16To9 = 16.0f / 9;

}  // namespace

TEST(PresenterPlace, FollowsTheShapeOfTheFilm) {
  constexpr MirrorPlacement kKeep = MirrorPlacement::KeepAspect, kFill = MirrorPlacement::Fill,
                            kNative = MirrorPlacement::Native;
  constexpr float kNone = std::numeric_limits<float>::quiet_NaN();
  // An outputAspect of 0 leaves the output's shape to its size, and an empty whole means that
  // source is the entire film.
  struct Case {
    SIZEL output;
    RECTL source;
    float aspect, outputAspect;
    MirrorPlacement placement;
    RECTL whole;
    Sides place;
  };
  constexpr RECTL kPart = {10, 30, 90, 70};  // 80 x 40
  for (const Case& c : {
           // With aspect 2 the 160 columns need 80 rows, so 20 stay free above and below. A shape
           // given for the output counts instead of its pixels: 4:3 on 16:9 takes 160 * 3 / 4 =
           // 120 columns. Aspects of 0, 0.005, 1000 and NaN give the film the full output, while
           // 0.02 and 99 still count and leave it 2 pixels. Native size is centred and cut to the
           // output. Against whole, a part of a film scales with it: 10 to 90 of 100 becomes 16 to
           // 144 of 160.
           Case{{160, 120}, kPart, 2, 0, kKeep, {}, {0, 20, 160, 100}},
           {{160, 120}, kPart, 1, 0, kKeep, {}, {20, 0, 140, 120}},
           {{160, 120}, kPart, k4To3, k16To9, kKeep, {}, {20, 0, 140, 120}},
           {{160, 120}, kPart, k16To9, k4To3, kKeep, {}, {0, 15, 160, 105}},
           {{160, 120}, kPart, 0, 0, kKeep, {}, {0, 0, 160, 120}},
           {{160, 120}, kPart, 0.005f, 0, kKeep, {}, {0, 0, 160, 120}},
           {{160, 120}, kPart, 1000, 0, kKeep, {}, {0, 0, 160, 120}},
           {{160, 120}, kPart, kNone, 100, kKeep, {}, {0, 0, 160, 120}},
           {{160, 120}, kPart, 99, 0, kKeep, {}, {0, 59, 160, 61}},
           {{160, 120}, kPart, 0.02f, 0, kKeep, {}, {79, 0, 81, 120}},
           {{160, 120}, kPart, 2, 0, kFill, {}, {0, 0, 160, 120}},
           {{160, 120}, kPart, 2, 0, kNative, {}, {40, 40, 120, 80}},
           {{80, 40}, kPart, 1, 0, kNative, {}, {0, 0, 80, 40}},
           {{79, 60}, kPart, 2, 0, kNative, {}, {0, 10, 79, 50}},
           {{100, 39}, kPart, 1, 0, kNative, {}, {30, 0, 69, 39}},
           // A television of 486 lines leaves films of 480 theirs.
           {{720, 486}, {0, 0, 720, 480}, k4To3, 0, kKeep, {}, {4, 0, 715, 480}},
           {{720, 486}, {0, 0, 720, 484}, k16To9, 0, kFill, {}, {0, 0, 720, 484}},
           {{720, 486}, {0, 0, 720, 576}, k4To3, 0, kKeep, {}, {0, 0, 720, 486}},
           {{720, 576}, {0, 0, 720, 480}, k4To3, 0, kKeep, {}, {0, 0, 720, 576}},
           // What there is of a film lies where it belongs.
           {{160, 120}, kPart, 1, 0, kFill, {0, 0, 100, 100}, {16, 36, 144, 84}},
           {{160, 120}, kPart, 1, 0, kKeep, {10, 10, 110, 90}, {20, 30, 116, 90}},
           {{160, 120}, {10, 10, 11, 11}, k4To3, 0, kFill, {0, 0, 2000, 3000}, {1, 0, 2, 1}},
           {{160, 120}, {1999, 2999, 2000, 3000}, k4To3, 0, kFill, {0, 0, 2000, 3000}, {159, 119, 160, 120}}}) {
    MirrorPicture picture;
    picture.source = c.source;
    picture.aspect = c.aspect;
    picture.outputAspect = c.outputAspect;
    picture.placement = c.placement;
    picture.whole = c.whole;
    // A film of 480 rows on 486 keeps its rows and takes 720 * 480 / 486 = 711 columns. A speck
    // that would round to nothing keeps one pixel, which at the far edge moves inside: 159 to 160.
    const RECTL place = PresenterPlace(c.output, picture);
    EXPECT_EQ((Sides{place.left, place.top, place.right, place.bottom}), c.place)
        << c.output.cx << " x " << c.output.cy << ", aspect " << c.aspect << " on " << c.outputAspect;
  }
}

TEST(PresenterPlace, KnowsTelevisionsByTheirLines) {
  for (const LONG width : {720, 704})
    for (const LONG height : {480, 486, 576}) EXPECT_EQ(AspectOf({width, height}), k4To3) << width << " x " << height;
  // One row more than 480, and the plain ratio of the sides holds again.
  EXPECT_EQ(AspectOf({720, 481}), 720.0f / 481);
  EXPECT_EQ(AspectOf({640, 360}), k16To9);
  // 1920 / 1088 is about 1.765, yet the answer has to be 16:9 exactly, as EXPECT_EQ allows no
  // tolerance.
  EXPECT_EQ(AspectOf({1920, 1088}), k16To9);
  // No shape follows from an empty or negative side, so 4:3 is the answer there.
  for (const SIZEL none : {SIZEL{0, 5}, {5, 0}, {-5, 5}}) EXPECT_EQ(AspectOf(none), k4To3);
}

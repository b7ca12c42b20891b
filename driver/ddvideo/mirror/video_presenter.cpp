/*
 * Finds where a film belongs on the second output and hands it over to be shown. PresenterShow
 * asks PresenterPlace only while isPlaced is unset and then keeps the rectangle, so whoever
 * changes the picture or the output's size has to unset it.
 */
#include "driver/ddvideo/mirror/video_presenter.h"

#include <utility>

#include "driver/core/geometry.h"
#include "driver/surface/dma_transfer.h"

namespace {

LONG Rounded(float value) { return static_cast<LONG>(value + 0.5f); }

// Whoever names an aspect may name anything.
float Sound(float aspect) { return aspect > 0.01f && aspect < 100 ? aspect : kAspect4To3; }

}  // namespace

// 720 x 480 would give 1.5, yet is seen as 4 to 3. Empty sizes get the same answer, which keeps
// zero out of the division.
float AspectOf(const SIZEL& size) {
  const bool isTelevision = (size.cx == 720 || size.cx == 704) && (size.cy == 480 || size.cy == 486 || size.cy == 576);
  if (size.cy <= 0 || size.cx <= 0 || isTelevision) return kAspect4To3;
  return static_cast<float>(size.cx) / static_cast<float>(size.cy == 1088 ? 1080 : size.cy);
}

RECTL PresenterPlace(const SIZEL& output, const MirrorPicture& picture) {
  const RECTL& source = picture.source;
  const RECTL& whole = picture.whole.right > picture.whole.left ? picture.whole : source;
  const LONG sourceWidth = RectWidth(whole), sourceHeight = RectHeight(whole);
  SIZEL area = output;
  const float aspect = Sound(picture.aspect);
  float screen = picture.outputAspect != 0 ? Sound(picture.outputAspect) : AspectOf(output);
  // Films made for televisions of 30 frames keep their lines, or their two fields would mix.
  constexpr LONG kTelevisionLines = 486;
  // On 720 x 486 a 4 to 3 film of 480 lines keeps them all: the screen counts as 1.3333 * 486 /
  // 480 = 1.35, the width becomes 711, and the six spare lines are left at the bottom.
  if (output.cy == kTelevisionLines && (sourceHeight == 480 || sourceHeight == 484)) {
    area.cy = sourceHeight;
    screen *= static_cast<float>(kTelevisionLines) / static_cast<float>(sourceHeight);
  }
  SIZEL size = area;
  // A film wider than the screen loses height: 16 to 9 on a 4 to 3 output of 720 x 576 gets 432
  // lines, with 72 free above and below.
  if (picture.placement == MirrorPlacement::Native && sourceWidth <= area.cx && sourceHeight <= area.cy)
    size = {sourceWidth, sourceHeight};
  else if (picture.placement == MirrorPlacement::Fill)
    ;
  else if (aspect < screen)
    size.cx = Rounded(static_cast<float>(area.cx) * aspect / screen);
  else
    size.cy = Rounded(static_cast<float>(area.cy) * screen / aspect);
  if (size.cx < 1) size.cx = 1;
  if (size.cy < 1) size.cy = 1;
  const RECTL place = RectAt((area.cx - size.cx) / 2, (area.cy - size.cy) / 2, size.cx, size.cy);
  if (&whole == &source) return place;
  // Scales both edges from the whole's start: with 1440 texels on a place from 0 to 720, 360 to
  // 1080 lands on 180 to 540. What rounds to nothing still gets one pixel inside the place.
  const auto part = [](LONG start, LONG end, LONG from, LONG to, LONG of) {
    const float scale = static_cast<float>(end - start) / static_cast<float>(of);
    const LONG first = start + Rounded(static_cast<float>(from) * scale),
               last = start + Rounded(static_cast<float>(to) * scale);
    return first < last ? std::pair{first, last} : first < end ? std::pair{first, first + 1} : std::pair{end - 1, end};
  };
  const auto [left, right] =
      part(place.left, place.right, source.left - whole.left, source.right - whole.left, sourceWidth);
  const auto [top, bottom] =
      part(place.top, place.bottom, source.top - whole.top, source.bottom - whole.top, sourceHeight);
  return {left, top, right, bottom};
}

BOOL PresenterShow(CVideoPresenter* presenter, CVideoMirrorOutput* output, BOOL waits) {
  if (!presenter->picture.film) return FALSE;
  if (!presenter->isPlaced) {
    presenter->destination = PresenterPlace(output->size, presenter->picture);
    presenter->isPlaced = TRUE;
  }
  const MirrorPicture& picture = presenter->picture;
  FilmPicture part = {picture.film};
  // A part left from another film doesn't count.
  if (presenter->part.film == picture.film) part = presenter->part;
  return MirrorOutputPresent(output,
                             {part, picture.source, presenter->destination, waits, picture.pace, picture.placement});
}

#include "driver/ddvideo/mirror/video_presenter.h"

#include "driver/core/geometry.h"
#include "driver/surface/dma_transfer.h"

namespace {

LONG Rounded(float value) { return static_cast<LONG>(value + 0.5f); }

// Whoever names an aspect may name anything.
float Sound(float aspect) { return aspect > 0.01f && aspect < 100 ? aspect : kAspect4To3; }

}  // namespace

RECTL PresenterPlace(const SIZEL& output, const MirrorPicture& picture) {
  const LONG sourceWidth = RectWidth(picture.source), sourceHeight = RectHeight(picture.source);
  SIZEL size = output;
  const float aspect = Sound(picture.aspect), screen = Sound(picture.outputAspect);
  if (picture.placement == MirrorPlacement::Native && sourceWidth <= output.cx && sourceHeight <= output.cy)
    size = {sourceWidth, sourceHeight};
  else if (picture.placement == MirrorPlacement::Fill)
    ;
  else if (aspect < screen)
    size.cx = Rounded(static_cast<float>(output.cx) * aspect / screen);
  else
    size.cy = Rounded(static_cast<float>(output.cy) * screen / aspect);
  if (size.cx < 1) size.cx = 1;
  if (size.cy < 1) size.cy = 1;
  return RectAt((output.cx - size.cx) / 2, (output.cy - size.cy) / 2, size.cx, size.cy);
}

BOOL PresenterShow(CVideoPresenter* presenter, CVideoMirrorOutput* output, BOOL waits) {
  if (!presenter->picture.film) return FALSE;
  if (!presenter->isPlaced) {
    presenter->destination = PresenterPlace(output->size, presenter->picture);
    presenter->isPlaced = TRUE;
  }
  return MirrorOutputPresent(output, {presenter->picture.film, presenter->picture.source, presenter->destination, waits});
}

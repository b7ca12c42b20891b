/*
 * Draws a picture scaled into one surface, then from there into a second as a weighted sum of
 * three copies shifted by a line. Prepare provides both surfaces and the weights, so it comes
 * before Soften, whose result the caller still has to copy.
 */
#include "driver/ddvideo/scaler/line_filter.h"

#include <iterator>

#include "driver/core/geometry.h"
#include "driver/ddvideo/scaler/true_colours.h"
#include "driver/surface/dma_transfer.h"
#include "driver/surface/transfer.h"

void CLineFilter::Prepare(CPdev* device, SIZEL output, uint32_t share) {
  if (!share) return Release();
  // The size counts only while there are no surfaces: for another output size Release has to come
  // first.
  if (!softened_) {
    const auto width = static_cast<uint32_t>(output.cx), height = static_cast<uint32_t>(output.cy);
    scaled_ = TrueColourSurface(device, width, height);
    if (scaled_) softened_ = TrueColourSurface(device, width, height);
    if (!softened_) return Release();
  }
  if (share == share_) return;
  share_ = share;
  sum_.dirty = TRUE;
  StageProgramValidate(&sum_);
  // In 1/1024: a share of 25 gives 512, 256 and 256. `share` must not exceed 50, or the unsigned
  // first weight wraps.
  const uint32_t weights[] = {100 - 2 * share, share, share};
  for (uint32_t k = 0; k < std::size(weights); ++k) {
    const uint32_t weight = weights[k] * 1024 / 100;
    sum_.stages[k].constants[0].SetColour(weight, weight, weight);
  }
}

CSurface* CLineFilter::Soften(CSurface* source, Blt3dDesc* blit) {
  const RECTL place = blit->destination;
  // The blit covers only `place`, so a picture that moves or shrinks would leave its old edges
  // around the new one.
  if (RectNotEqual(place, place_)) {
    SurfaceClearBlack(scaled_);
    place_ = place;
  }
  if (!SurfaceBlt3d(scaled_, source, blit)) return nullptr;

  const auto width = static_cast<LONG>(scaled_->width), height = static_cast<LONG>(scaled_->height);
  BlitSource sources[3];
  constexpr LONG kLines[] = {0, -1, 1};
  for (uint32_t k = 0; k < std::size(sources); ++k) {
    sources[k].surface = scaled_;
    sources[k].area = RectAt(0, kLines[k], width, height);
  }
  BlitTexSetSources(&lines_, &sources[0], &sources[1], &sources[2]);
  Blt3dDesc sum;
  sum.flags = Blt3dDesc::OwnProgram | Blt3dDesc::OwnTextures;
  sum.source = sum.destination = sum.drawn = place;
  sum.program = &sum_;
  sum.textures = &lines_;
  sum.textureWidth = scaled_->width;
  sum.textureHeight = scaled_->height;
  if (!SurfaceBlt3d(softened_, scaled_, &sum)) return nullptr;
  // Size, rotation and filter are already in the result; what remains is a copy of equal size.
  blit->source = place;
  blit->rotation = blit->filterMode = 0;
  return softened_;
}

void CLineFilter::Release() {
  for (CSurface** surface : {&scaled_, &softened_}) {
    delete *surface;
    *surface = nullptr;
  }
  place_ = {0, 0, 0, 0};
  share_ = 0;
}

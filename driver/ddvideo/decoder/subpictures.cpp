// Sub-pictures: a subtitle's texels and colours are blended into a decoded picture.
#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/ddvideo/decoder/decoder.h"
#include "driver/surface/dma_transfer.h"

namespace {

// The graphic's texels hold an alpha and a colour's number, four bits each.
BOOL DxvaBuildPalette(CDxvaDecoder* decoder) {
  CSurface* palette = decoder->work[CDxvaDecoder::kOtherPalette];
  decoder->work[CDxvaDecoder::kOtherPalette] = decoder->work[CDxvaDecoder::kPalette];
  decoder->work[CDxvaDecoder::kPalette] = palette;
  auto* entries = reinterpret_cast<uint32_t*>(SurfaceLock(palette, kLockWrite, nullptr));
  for (uint32_t i = 0; entries && i < 256; ++i) {
    const DXVA_AYUVsample2& colour = decoder->colours[i % 16];
    entries[i] =
        (i / 16 * 0x11) << 24 | uint32_t{colour.bY_Value} << 16 | uint32_t{colour.bCbValue} << 8 | colour.bCrValue;
  }
  SurfaceUnlock(palette);
  if (entries) decoder->isPaletteStale = FALSE;
  return entries != nullptr;
}

// One axis: what of the graphic belongs to the part of its place that lies in the picture.
void ClipSpan(LONG size, LONG* to, LONG* toEnd, LONG* from, LONG* fromEnd) {
  const int64_t place = *to, first = *from;
  const int64_t start = place < 0 ? 0 : place, end = *toEnd > size ? size : *toEnd;
  const int64_t length = *toEnd - place, source = *fromEnd - first;
  if (start >= end || source <= 0) {
    *toEnd = *to;
    return;
  }
  // Each length may take 32 bits, their product 64.
  const auto sourceOf = [=](int64_t at) {
    const uint64_t part =
        static_cast<uint64_t>(at - place) * static_cast<uint64_t>(source) / static_cast<uint64_t>(length);
    return static_cast<LONG>(first + static_cast<int64_t>(part));
  };
  *from = sourceOf(start);
  *fromEnd = sourceOf(end);
  *to = static_cast<LONG>(start);
  *toEnd = static_cast<LONG>(end);
}

}  // namespace

void DxvaBlendFrame(CDxvaDecoder* decoder) {
  DevLockExpect(decoder->pdev->adapter);
  const DXVA_BlendCombination& blend = decoder->blend;
  CSurface *source = decoder->Picture(blend.wPictureSourceIndex), *graphic = decoder->graphic;
  CSurface* picture = decoder->Picture(blend.wBlendedDestinationIndex);
  if (!source || !picture || !graphic || !graphic->block || !decoder->hasColours) return;
  if (decoder->isPaletteStale && !DxvaBuildPalette(decoder)) return;
  CSurface* palette = decoder->work[CDxvaDecoder::kPalette];
  if (!palette->block) return;

  if (source != picture) {
    const PlanarLayout &a = source->planar, &b = picture->planar;
    SurfaceCopyRequest copy;
    copy.source = RectAt(0, 0, static_cast<LONG>(a.width < b.width ? a.width : b.width),
                         static_cast<LONG>(a.height < b.height ? a.height : b.height));
    copy.destination = copy.source;
    SurfaceCopyPlanes(picture, source, &copy);
  }
  RECTL to = blend.GraphicDestinationRect, from = blend.GraphicSourceRect;
  ClipSpan(static_cast<LONG>(picture->planar.width), &to.left, &to.right, &from.left, &from.right);
  ClipSpan(static_cast<LONG>(picture->planar.height), &to.top, &to.bottom, &from.top, &from.bottom);
  if (to.left < to.right && to.top < to.bottom) DxvaSubpictureBlend(decoder, picture, graphic, palette, from, to);
}

/*
 * Fills and copies rectangles directly in the memory of surfaces. PixelShape reduces a pixel
 * format to the side and bytes of its blocks and whether it is planar, and OwnFill and OwnCopy
 * find their rows with it. Both answer false before they write anything if they can't handle the
 * format or the request. Neither clips, so the rectangles have to lie within the images.
 */
#include "host/engine/own_blits.h"

#include <cstring>
#include <vector>

#include "host/engine/pixels.h"

namespace host {

PixelShape::PixelShape(const DDPIXELFORMAT& format) {
  if (!(format.dwFlags & DDPF_FOURCC)) {
    // Fewer than 8 bits a pixel give 0 bytes, which OwnFill and OwnCopy refuse.
    bytes = format.dwRGBBitCount / 8;
    return;
  }
  switch (format.dwFourCC) {
    case FourCC("DXT1"):
      side = 4, bytes = 8;
      break;
    case FourCC("DXT2"):
    case FourCC("DXT3"):
    case FourCC("DXT4"):
    case FourCC("DXT5"):
      side = 4, bytes = 16;
      break;
    case FourCC("YV12"):
    case FourCC("NV12"):
      bytes = 1, isPlanar = true;
      break;
    case FourCC("YUY2"):
    case FourCC("UYVY"):
      bytes = 2;
      break;
    default:
      bytes = format.dwYUVBitCount / 8;
  }
}

bool IsSameFormat(const DDPIXELFORMAT& a, const DDPIXELFORMAT& b) {
  // Formats with the same colour masks match with or without alpha; a copy then takes the alpha
  // bits as they are.
  constexpr DWORD kKinds = ~DWORD{DDPF_ALPHAPIXELS};
  if ((a.dwFlags & kKinds) != (b.dwFlags & kKinds)) return false;
  if (a.dwFlags & DDPF_FOURCC) return a.dwFourCC == b.dwFourCC;
  return a.dwRGBBitCount == b.dwRGBBitCount && a.dwRBitMask == b.dwRBitMask && a.dwGBitMask == b.dwGBitMask &&
         a.dwBBitMask == b.dwBBitMask;
}

bool OwnFill(const OwnImage& target, const RECTL& to, uint32_t value) {
  const PixelShape shape(target.format);
  if (!shape.IsPlain() || !shape.bytes) return false;
  for (LONG y = to.top; y < to.bottom; ++y)
    FillPixels(target.data + shape.Offset(to.left, y, target.pitch), shape.bytes, to.right - to.left, value);
  return true;
}

bool OwnCopy(const OwnImage& target, const RECTL& to, const OwnImage& source, const RECTL& from,
             const std::optional<DDCOLORKEY>& key) {
  const PixelShape shape(target.format);
  if (!IsSameFormat(target.format, source.format) || shape.isPlanar || !shape.bytes) return false;
  const uint32_t side = shape.side, rowBytes = shape.RowBytes(from.right - from.left);
  const LONG width = to.right - to.left, height = to.bottom - to.top;
  const LONG fromWidth = from.right - from.left, fromHeight = from.bottom - from.top;
  const bool isScaled = width != fromWidth || height != fromHeight;
  // Compressed blocks move only whole, from and to multiples of side. As side is a power of two,
  // one OR tests all four coordinates: 4 and 6 give 6, which leaves 2.
  if (side > 1 && (isScaled || key || (from.left | from.top | to.left | to.top) % side)) return false;

  // A copy first, since both may be one surface.
  const uint32_t rows = shape.Rows(fromHeight);
  std::vector<uint8_t> picture(size_t{rows} * rowBytes);
  for (uint32_t i = 0; i < rows; ++i)
    std::memcpy(&picture[i * rowBytes], source.data + shape.Offset(from.left, from.top + i * side, source.pitch),
                rowBytes);

  // Bits outside the colour masks, such as alpha, don't count when a pixel is compared with the
  // key.
  const uint32_t meant = source.format.dwFlags & DDPF_RGB && !(source.format.dwFlags & DDPF_PALETTEINDEXED8)
                             ? source.format.dwRBitMask | source.format.dwGBitMask | source.format.dwBBitMask
                             : ~0u;
  for (LONG y = 0; y < LONG(shape.Rows(height)); ++y) {
    uint8_t* out = target.data + shape.Offset(to.left, to.top + y * side, target.pitch);
    // Takes the source row under the middle of the target row: 2 rows stretched to 4 are read as
    // 0, 0, 1, 1.
    const uint8_t* in = &picture[size_t(isScaled ? (2 * int64_t{y} + 1) * fromHeight / (2 * height) : y) * rowBytes];
    if (!isScaled && !key) {
      std::memcpy(out, in, rowBytes);
      continue;
    }
    for (LONG x = 0; x < width; ++x) {
      const uint32_t pixel = LoadPixel(in + (2 * int64_t{x} + 1) * fromWidth / (2 * width) * shape.bytes, shape.bytes);
      const uint32_t colour = pixel & meant;
      if (key && colour >= (key->dwColorSpaceLowValue & meant) && colour <= (key->dwColorSpaceHighValue & meant))
        continue;
      StorePixel(out + x * shape.bytes, shape.bytes, pixel);
    }
  }
  return true;
}

}  // namespace host

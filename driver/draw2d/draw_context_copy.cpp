// Copies between very large desktops and their pictures.
// NOT DONE: the 3D engine's way. Until then the CPU moves each pixel.
#include "driver/display/palette.h"
#include "driver/draw2d/draw_context.h"

namespace {

constexpr uint32_t kDeepCode = 52;

// Widens each channel from 8 to 10 bits by repeating its two highest bits at the bottom, which
// keeps both ends of the range: 0xFF becomes 0x3FC | 3 = 0x3FF, 0x80 becomes 0x202, and 0 stays 0.
uint32_t Deepen(uint32_t pixel, bool isGrey) {
  const auto channel = [&](uint32_t shift) { return (pixel >> shift & 0xFF) << 2 | (pixel >> shift & 0xFF) >> 6; };
  uint32_t red = channel(16), green = channel(8), blue = channel(0);
  if (isGrey) red = green = blue = Luminance10(red, green, blue);
  return red << 20 | green << 10 | blue;
}

void CopyMapped(const C2dRenderContext& context, const CDevSurface* target, const SURFOBJ& to, const CDevSurface* source,
                const SURFOBJ& from, const RECTL& rect) {
  const uint32_t bytes = source->bytesPerPixel;
  const bool isBack = context.targetIsDisplayed, isDeeper = target->formatCode == kDeepCode && source->formatCode != kDeepCode;
  const bool isFlatter = source->formatCode == kDeepCode && target->formatCode != kDeepCode;
  RECTL mapped = rect;
  Transform2dRect(context, &mapped, nullptr, isBack);
  // The loops run over the target's pixels and look each one up in the source, so an enlarged
  // picture has no holes. Both sides are stepped by the source's bytes per pixel, so the two must
  // have pixels of one size.
  for (LONG y = mapped.top; y < mapped.bottom; ++y) {
    for (LONG x = mapped.left; x < mapped.right; ++x) {
      POINTL at = {x, y};
      DrawContextMapPoint(context, &at, nullptr, !isBack);
      uint32_t pixel = 0;
      MemCopyBytes(&pixel, static_cast<uint8_t*>(from.pvScan0) + at.y * from.lDelta + at.x * LONG(bytes), bytes);
      if (isDeeper) pixel = Deepen(pixel, context.flags & kTransformGrey);
      // Keeps the upper 8 of every 10 bits: 0x202 >> 2 is 0x80 again.
      if (isFlatter) pixel = (pixel >> 22 & 0xFF) << 16 | (pixel >> 12 & 0xFF) << 8 | (pixel >> 2 & 0xFF);
      MemCopyBytes(static_cast<uint8_t*>(to.pvScan0) + y * to.lDelta + x * LONG(bytes), &pixel, bytes);
    }
  }
}

}  // namespace

void DrawContextCopyStaged(CPdev* pdev, CDevSurface* target, CDevSurface* source, const RECTL& rect) {
  const POINTL window = source->window;
  // Mapping adds the window's offset to the pixel address, so the window goes to the origin first.
  // It is put back on every path, also when a surface can't be mapped and nothing is copied.
  DevSurfaceMoveWindow(source, {0, 0});
  SURFOBJ* to = DevSurfaceMapForEngine(target, FALSE);
  SURFOBJ* from = to ? DevSurfaceMapForEngine(source, FALSE) : nullptr;
  if (from) {
    CopyMapped(pdev->transform, target, *to, source, *from, rect);
    DevSurfaceUnmapForEngine(source);
  }
  if (to) DevSurfaceUnmapForEngine(target);
  DevSurfaceMoveWindow(source, window);
}

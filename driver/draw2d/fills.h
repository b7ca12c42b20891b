// Rectangles in one colour: the cheapest thing that the 2D engine does, and the most frequent one.
//
// Rectangles lie within the surface and aren't empty. `mix`: of the colour and what is there, 0 to 15. Without a brush
// the colour is 0. FALSE: the 2D engine can't reach the picture, and nothing was drawn.
#pragma once

#include "driver/draw2d/dev_surface.h"
#include "platform/board.h"

struct RealizedBrush;

inline constexpr uint32_t kMixClear = 0, kMixInvert = 5, kMixCopy = 0xC;

BOOL FillRopTrivial(CDevSurface* surface, const RECTL& rect, uint32_t mix, BRUSHOBJ* brush);
// For mixes without a brush.
BOOL FillConstTrivial(CDevSurface* surface, const RECTL& rect, uint32_t mix);
// In every part that a complex clip leaves.
BOOL FillClipped(CDevSurface* surface, const RECTL& rect, uint32_t mix, BRUSHOBJ* brush, CLIPOBJ* clip);
// With a pattern, in every part that a complex clip leaves; without one in the whole rectangle. FALSE also when the
// pattern can't be loaded now.
BOOL FillWithBrush(CDevSurface* surface, const RECTL& rect, uint32_t mix, const RealizedBrush& brush,
                   const POINTL* origin, CLIPOBJ* clip);

// A brush's colour as the surface has it.
uint32_t BrushPixel8(const CDevSurface* surface, BRUSHOBJ* brush);
inline uint32_t BrushPixel(const CDevSurface* surface, BRUSHOBJ* brush) {
  if (!brush) return 0;
  return surface->format == BMF_8BPP ? BrushPixel8(surface, brush) : brush->iSolidColor;
}
// A pixel as the engine's colour registers take it: repeated until they are full.
inline uint32_t WidenPixel(uint32_t format, uint32_t pixel) {
  if (format == BMF_32BPP) return pixel;
  return format == BMF_16BPP ? (pixel & 0xFFFF) * 0x10001 : (pixel & 0xFF) * 0x1010101;
}

// Chips from revision 4 fill in strips of 32 columns. The control word and the colour are set before. Size and position
// have the height and the row in their upper halves; a fill that begins left of the surface loses what lies there.
inline bool FillsInStrips(const CPdev* pdev) { return ChipRevision(pdev->chipWord) >= 4; }
void FillLongSpans(CPdev* pdev, uint32_t size, uint32_t position);

// Packets that fill rectangles. These lie within the surface and aren't empty. `mix` says how the colour and what is
// there are combined: 0 to 15.
#pragma once

#include "driver/core/chip_revision.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/surface_bind.h"
#include "driver/ring/fences.h"

inline constexpr uint32_t kMixClear = 0, kMixInvert = 5, kMixCopy = 0xC;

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
inline bool FillsInStrips(const CPdev* pdev) { return IsLaterChip(pdev->chipWord); }
void FillLongSpans(CPdev* pdev, uint32_t size, uint32_t position);

inline uint32_t SizeOf(const RECTL& rect) {
  return static_cast<uint32_t>(rect.bottom - rect.top) << 16 | static_cast<uint32_t>(rect.right - rect.left);
}
inline uint32_t PositionOf(const RECTL& rect) {
  return static_cast<uint32_t>(rect.top) << 16 | static_cast<uint32_t>(rect.left);
}
inline bool IsStripFill(const CPdev* pdev, uint32_t size) { return FillsInStrips(pdev) && size >= 2u << 16; }

// Drawing that reads the target has to see all earlier drawing first.
inline void Synchronise(CPrimaryDmaBuffer* ring) { ring->Emit<kPktControl>(kControlFence); }

[[gnu::always_inline]] inline void EmitRectangle(CPdev* pdev, uint32_t control, uint32_t colour, const RECTL& rect) {
  const uint32_t size = SizeOf(rect), position = PositionOf(rect);
  if (!IsStripFill(pdev, size)) {
    pdev->commandRing->Emit<kPktControl, kPktColour, kPktDestination, kPktDraw>(control, colour, position, size);
  } else {
    pdev->commandRing->Emit<kPktControl, kPktColour>(control, colour);
    pdev->shared->controlMode = control;
    FillLongSpans(pdev, size, position);
  }
}

// A colour leaves faster than a pattern.
inline void ChargeColour(CPdev* pdev, const RECTL& rect) {
  const uint32_t pixels = (rect.right - rect.left) * (rect.bottom - rect.top);
  TransferPacerCharge(pdev, &pdev->draw2d->pacer, pixels / 4);
}

// A rectangle in one colour.
[[gnu::always_inline]] inline void FillSolid(CDevSurface* surface, const RECTL& rect, uint32_t mix, uint32_t colour,
                                             bool readsTarget) {
  CPdev* pdev = surface->pdev;
  ChargeColour(pdev, rect);
  BindTarget(surface);
  if (readsTarget) Synchronise(pdev->commandRing);
  EmitRectangle(pdev, surface->targetSlot | mix << kControlMixShift, colour, rect);
  pdev->commandRing->MarkedKick();
}

/*
 * Finds the 8-bit pixel for a brush, and fills wide rectangles by the strip. FillLongSpans sends
 * the ragged columns at either end by themselves and covers what lies between with one repeated
 * packet.
 */
#include "driver/draw2d/fills.h"

#include "driver/display/palette.h"
#include "driver/state/engine_state.h"

uint32_t BrushPixel8(const CDevSurface* surface, BRUSHOBJ* brush) {
  const CDevPalette* palette = surface->pdev->palette;
  // 0xFFFFFFFF means that there is no colour to turn into grey, and the brush's own index is used.
  const uint32_t colour = palette->isGrey ? BRUSHOBJ_ulGetBrushColor(brush) : 0xFFFFFFFF;
  if (colour == 0xFFFFFFFF) return brush->iSolidColor;
  return palette->greyMap[Luminance10(colour & 0xFF, colour >> 8 & 0xFF, colour >> 16 & 0xFF)];
}

void FillLongSpans(CPdev* pdev, uint32_t size, uint32_t position) {
  constexpr int32_t kStrip = 32;
  constexpr uint32_t kStripHeader = PacketHeader(kPktDrawDestination);
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  const uint32_t height = size & 0xFFFF0000, row = position & 0xFFFF0000;
  int32_t width = size & 0xFFFF, x = static_cast<int16_t>(position);
  // A negative x would run into the row's bits in `row | x`.
  if (x < 0) {
    width += x;
    x = 0;
  }
  const auto emitRagged = [&](int32_t columns) {
    ring->Emit<kPktSize, kPktDrawDestination>(height | columns, row | x);
    x += columns;
    width -= columns;
  };
  if (width <= 0) return;
  // With x = 10 and a width of 100, 22 columns lead up to 32, two strips reach 96, and 14 columns
  // are left.
  const int32_t rest = kStrip - x % kStrip, first = rest < width ? rest : width;
  if (first < kStrip) emitRagged(first);

  if (const int32_t strips = width / kStrip) {
    uint32_t& repeatHeader = pdev->adapter->engine2dState->repeatHeader;
    if (repeatHeader != kStripHeader) {
      ring->Emit<kPktRepeatHeader>(kStripHeader);
      repeatHeader = kStripHeader;
    }
    uint32_t* at = ring->Reserve(3 + strips);
    at = PutPacket<kPktSize, kPktRepeat>(at, height | kStrip, strips);
    for (int32_t i = 0; i < strips; ++i, x += kStrip) *at++ = row | x;
    width %= kStrip;
  }
  if (width > 0) emitRagged(width);
}

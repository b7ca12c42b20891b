#include "driver/draw2d/fills.h"

#include "driver/display/palette.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/engine_channels.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/realized_brush.h"
#include "driver/draw2d/surface_bind.h"
#include "driver/draw2d/sw_cursor.h"
#include "driver/ring/fences.h"
#include "driver/state/engine_state.h"

namespace {

uint32_t SizeOf(const RECTL& rect) {
  return static_cast<uint32_t>(rect.bottom - rect.top) << 16 | static_cast<uint32_t>(rect.right - rect.left);
}
uint32_t PositionOf(const RECTL& rect) { return static_cast<uint32_t>(rect.top) << 16 | static_cast<uint32_t>(rect.left); }
bool IsStripFill(const CPdev* pdev, uint32_t size) { return FillsInStrips(pdev) && size >= 2u << 16; }

// Drawing that reads the target has to see all earlier drawing first.
void Synchronise(CPrimaryDmaBuffer* ring) { ring->Emit<kPktControl>(kControlFence); }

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
void ChargeColour(CPdev* pdev, const RECTL& rect) {
  const uint32_t pixels = (rect.right - rect.left) * (rect.bottom - rect.top);
  TransferPacerCharge(pdev, &pdev->draw2d->pacer, pixels / 4);
}

[[gnu::always_inline]] inline void EmitFill(CDevSurface* surface, const RECTL& rect, uint32_t mix, uint32_t colour, bool readsTarget) {
  CPdev* pdev = surface->pdev;
  ChargeColour(pdev, rect);
  BindTarget(surface);
  if (readsTarget) Synchronise(pdev->commandRing);
  EmitRectangle(pdev, surface->targetSlot | mix << kControlMixShift, colour, rect);
  pdev->commandRing->MarkedKick();
}

// Runs `draw` as an operation of the 2D engine. `announce` tells those who show the surface elsewhere.
template <class Announce, class Draw>
[[gnu::always_inline]] inline BOOL Operate(CDevSurface* surface, const RECTL& rect, uint32_t mix, Announce announce,
                                           Draw draw) {
  CPdev* pdev = surface->pdev;
  C2dOperation operation(pdev);
  // Whoever allocates memory may evict the surface, but not while the operation holds the device lock.
  if (surface->flags & (kDevEvicted | kDevOversize)) [[unlikely]] return FALSE;
  if (mix == kMixClear && (surface->flags & kDevZero)) return TRUE;
  if (operation.HasDuties()) [[unlikely]] {
    if (operation.IsDisabled()) return TRUE;
    SwCursorExclude(pdev, surface, &rect);
    announce(pdev);
  }
  if (!draw(pdev)) return FALSE;
  operation.Drew(surface, &rect);
  return TRUE;
}

template <class Draw>
[[gnu::always_inline]] inline BOOL FillOneColour(CDevSurface* surface, const RECTL& rect, CLIPOBJ* clip, uint32_t colour,
                                                 uint32_t mix, Draw draw) {
  return Operate(
      surface, rect, mix, [&](CPdev* pdev) { DrawContextFill(pdev, surface, rect, clip, colour, mix); },
      [&](CPdev* pdev) {
        draw(pdev);
        return true;
      });
}

}  // namespace

BOOL FillRopTrivial(CDevSurface* surface, const RECTL& rect, uint32_t mix, BRUSHOBJ* brush) {
  const uint32_t colour = WidenPixel(surface->format, BrushPixel(surface, brush));
  return FillOneColour(surface, rect, nullptr, colour, mix,
                       [&](CPdev*) { EmitFill(surface, rect, mix, colour, mix != kMixCopy); });
}

BOOL FillConstTrivial(CDevSurface* surface, const RECTL& rect, uint32_t mix) {
  return FillOneColour(surface, rect, nullptr, 0, mix,
                       [&](CPdev*) { EmitFill(surface, rect, mix, 0, mix == kMixInvert); });
}

BOOL FillClipped(CDevSurface* surface, const RECTL& rect, uint32_t mix, BRUSHOBJ* brush, CLIPOBJ* clip) {
  const uint32_t colour = WidenPixel(surface->format, BrushPixel(surface, brush));
  return FillOneColour(surface, rect, clip, colour, mix, [&](CPdev* pdev) {
    CPrimaryDmaBuffer* ring = pdev->commandRing;
    BindTarget(surface);
    if (mix != kMixCopy) Synchronise(ring);
    const uint32_t control = surface->targetSlot | mix << kControlMixShift;
    ring->Emit<kPktControl>(control);
    pdev->shared->controlMode = control;
    ForClipRects(clip, rect, [&](const RECTL& part) {
      const uint32_t size = SizeOf(part), position = PositionOf(part);
      if (!IsStripFill(pdev, size)) {
        ring->Emit<kPktColour, kPktDestination, kPktDraw>(colour, position, size);
      } else {
        ring->Emit<kPktColour>(colour);
        FillLongSpans(pdev, size, position);
      }
      return true;
    });
    ring->MarkedKick();
  });
}

BOOL FillWithBrush(CDevSurface* surface, const RECTL& rect, uint32_t mix, const RealizedBrush& brush,
                   const POINTL* origin, CLIPOBJ* clip) {
  return Operate(
      surface, rect, mix, [&](CPdev* pdev) { DrawContextBindSurface(pdev, surface, &rect, clip, FALSE); },
      [&](CPdev*) {
        const auto fill = [&](const RECTL& part) { return brush.Fill(surface, part, origin, mix); };
        return clip ? ForClipRects(clip, rect, fill) : fill(rect) != FALSE;
      });
}

uint32_t BrushPixel8(const CDevSurface* surface, BRUSHOBJ* brush) {
  const CDevPalette* palette = surface->pdev->palette;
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

// ---- Brushes ----------------------------------------------------------------------------------------------------------

namespace {

uint32_t PatternOffset(const POINTL* origin) {
  if (!origin) return 0;
  return ((0u - origin->x) & 7) << kControlPatternXShift | ((0u - origin->y) & 7) << kControlPatternYShift;
}

}  // namespace

BOOL SolidBrush::Fill(CDevSurface* surface, const RECTL& rect, const POINTL*, uint32_t mix) const {
  EmitFill(surface, rect, mix, WidenPixel(surface->format, colour), mix != kMixCopy);
  return TRUE;
}

BOOL MonoBrush::Fill(CDevSurface* surface, const RECTL& rect, const POINTL* origin, uint32_t mix) const {
  CPdev* pdev = surface->pdev;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  ChargeColour(pdev, rect);
  BindTarget(surface);
  if (mix != kMixCopy) Synchronise(ring);
  ring->Emit<kPktBackColour, kPktPatternRows0, kPktPatternRows4>(backColour, rows[0], rows[1]);
  EmitRectangle(pdev, surface->targetSlot | mix << kControlMixShift | kControlMonoPattern | PatternOffset(origin), colour,
                rect);
  ring->MarkedKick();
  return TRUE;
}

BOOL ColourBrush::Fill(CDevSurface* surface, const RECTL& rect, const POINTL* origin, uint32_t mix) const {
  constexpr uint32_t kPattern = kControlColourPattern | 3 << kControlSourceShift;
  CPdev* pdev = surface->pdev;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  Device2d* device = pdev->draw2d;
  TransferPacerCharge(pdev, &device->pacer, (rect.right - rect.left) * (rect.bottom - rect.top));
  CEngineChannelB* channel = device->patterns;
  if (serial != channel->loadedSerial && !EngineChannelLoadPattern(channel, this)) return FALSE;
  BindTarget(surface);
  if (mix != kMixCopy) Synchronise(ring);
  // A single row would keep the colour of the last fill.
  if (rect.bottom - rect.top == 1) ring->Emit<kPktColour>(0);
  ring->Emit<kPktSurface3, kPktSurface3 + 1, kPktSource>(channel->EngineAddress(), channel->layout.widthFormat, 0);
  EmitRectangle(pdev, surface->targetSlot | mix << kControlMixShift | kPattern | PatternOffset(origin), 0, rect);
  ring->MarkedKick();
  return TRUE;
}

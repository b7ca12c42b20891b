/*
 * Turns 8 x 8 patterns into brushes that the 2D engine can fill with, and fills rectangles with
 * them. DrvRealizeBrush chooses between two kinds: a 1 bpp pattern becomes two colours and 64 bits
 * that travel with the fill, any other becomes device pixels that are loaded into the patterns
 * channel. That channel is shared. Realizing borrows it under the device lock to convert pixels,
 * and filling compares serials to see whether the brush's own pattern is still the loaded one.
 */
#include "driver/draw2d/realized_brush.h"

#include <new>

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/engine_channels.h"
#include "driver/draw2d/fills.h"

namespace {

constexpr LONG kSide = 8;

template <class Brush>
Brush* AllocateBrush(BRUSHOBJ* pbo) {
  // The memory belongs to the graphics engine, so nothing here frees it, not even when realizing
  // fails later on.
  void* memory = BRUSHOBJ_pvAllocRbrush(pbo, sizeof(Brush));
  return memory ? new (memory) Brush : nullptr;
}

BOOL RealizeMono(BRUSHOBJ* pbo, uint32_t format, const SURFOBJ* pattern, const XLATEOBJ* translation) {
  // Entry 1 of the table colours the set bits and entry 0 the clear ones, so there is no brush
  // without it.
  if (!translation || !translation->pulXlate) return FALSE;
  auto* brush = AllocateBrush<MonoBrush>(pbo);
  if (!brush) return FALSE;
  brush->colour = WidenPixel(format, translation->pulXlate[1]);
  brush->backColour = WidenPixel(format, translation->pulXlate[0]);
  brush->rows[0] = brush->rows[1] = 0;
  // Rows without a pitch lie one behind the other.
  const LONG pitch = pattern->lDelta ? pattern->lDelta : 1;
  const auto* row = static_cast<const uint8_t*>(pattern->pvScan0);
  // Row 5, for example, goes into bits 8 to 15 of rows[1]. The rows are gathered with OR, which is
  // why both words have to start at 0.
  for (LONG y = 0; y < kSide; ++y, row += pitch) brush->rows[y / 4] |= *row << y % 4 * 8;
  return TRUE;
}

// The graphics engine gets the brush's pixels to see in place of the channel's.
BOOL ConvertPixels(CEngineChannelB* channel, ColourBrush* brush, SURFOBJ* pattern, XLATEOBJ* translation) {
  channel->cpuCopy = reinterpret_cast<uint8_t*>(brush->pixels);
  channel->flags |= kDevCpuCopy;
  BOOL done = FALSE;
  if (SURFOBJ* pixels = DevSurfaceMapForEngine(channel, TRUE)) {
    pixels->sizlBitmap = {kSide, kSide};
    pixels->lDelta = static_cast<LONG>(channel->rowBytes);
    pixels->cjBits = kSide * channel->rowBytes;
    RECTL all = {0, 0, kSide, kSide};
    POINTL origin = {0, 0};
    done = EngCopyBits(pixels, pattern, nullptr, translation, &all, &origin);
    DevSurfaceUnmapForEngine(channel);
  }
  // Undone whether or not the copy worked: the channel must not go on pointing into a brush that
  // the graphics engine may free.
  channel->flags &= ~kDevCpuCopy;
  channel->cpuCopy = nullptr;
  return done;
}

BOOL RealizeColour(BRUSHOBJ* pbo, CPdev* pdev, SURFOBJ* pattern, XLATEOBJ* translation) {
  CDevLockGuard lock(pdev);
  CEngineChannelB* channel = pdev->draw2d->patterns;
  if (!channel->block) return FALSE;
  auto* brush = AllocateBrush<ColourBrush>(pbo);
  if (!brush) return FALSE;
  // Pixels that are already as the device has them are copied row by row; lDelta skips the padding
  // of the pattern's rows and may be negative.
  if (pattern->iBitmapFormat == channel->format && (!translation || translation->flXlate & XO_TRIVIAL)) {
    auto* to = reinterpret_cast<uint8_t*>(brush->pixels);
    const auto* from = static_cast<const uint8_t*>(pattern->pvScan0);
    for (LONG y = 0; y < kSide; ++y, to += channel->rowBytes, from += pattern->lDelta)
      __builtin_memcpy(to, from, channel->rowBytes);
  } else if (!ConvertPixels(channel, brush, pattern, translation)) {
    return FALSE;
  }
  // A new serial differs from the loaded one, so the first fill loads these pixels.
  brush->serial = channel->NextSerial();
  return TRUE;
}

}  // namespace

BOOL DDICALL DrvRealizeBrush(BRUSHOBJ* pbo, SURFOBJ* psoTarget, SURFOBJ* psoPattern, SURFOBJ*, XLATEOBJ* pxlo, ULONG) {
  const CDevSurface* target = DevSurfaceOf(psoTarget);
  if (!target || !psoPattern || psoPattern->sizlBitmap.cx != kSide || psoPattern->sizlBitmap.cy != kSide) return FALSE;
  return psoPattern->iBitmapFormat == BMF_1BPP ? RealizeMono(pbo, target->format, psoPattern, pxlo)
                                               : RealizeColour(pbo, target->pdev, psoPattern, pxlo);
}

// ---- Filling --------------------------------------------------------------------------------------------------------

namespace {

uint32_t PatternOffset(const POINTL* origin) {
  if (!origin) return 0;
  // The registers take the pattern's column and row at the surface's (0, 0). With an origin of x =
  // 3 that is column 5, as (0 - 3) & 7 = 5; negative origins wrap the same way.
  return ((0u - origin->x) & 7) << kControlPatternXShift | ((0u - origin->y) & 7) << kControlPatternYShift;
}

}  // namespace

BOOL MonoBrush::Fill(CDevSurface* surface, const RECTL& rect, const POINTL* origin, uint32_t mix) const {
  CPdev* pdev = surface->pdev;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  ChargeColour(pdev, rect);
  BindTarget(surface);
  if (mix != kMixCopy) Synchronise(ring);
  ring->Emit<kPktBackColour, kPktPatternRows0, kPktPatternRows4>(backColour, rows[0], rows[1]);
  // targetSlot is set by binding, so it can't be read before BindTarget.
  EmitRectangle(pdev, surface->targetSlot | mix << kControlMixShift | kControlMonoPattern | PatternOffset(origin),
                colour, rect);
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
  // Comes before anything is emitted for the fill, so that FALSE still means that nothing was
  // drawn.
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

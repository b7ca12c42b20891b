// Thin lines in one colour are drawn by the 2D engine, all others by the graphics engine.
#include <algorithm>
#include <bit>

#include "driver/core/entries.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/fills.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"

namespace {

constexpr LONG kReach = 8192;  // pixels from the corner, to which the engine's lines may lead
constexpr ULONG kNoSolidColour = 0xFFFFFFFF;
constexpr uint32_t kWholePixels = kControlWholePixels | 1u << 20;

// ---- Points as the engine takes them --------------------------------------------------------------------------------

struct WholePoints {
  static constexpr uint32_t kHeadWords = 5, kPointWords = 1, kRepeatHeader = PacketHeader(kPktDrawDestination);

  static uint32_t Pixel(POINTFIX point) {
    return static_cast<uint32_t>(point.y) << 12 | (static_cast<uint32_t>(point.x) >> 4 & 0xFFFF);
  }
  static uint32_t* PutHead(uint32_t* at, uint32_t control, uint32_t colour, POINTFIX start, uint32_t count) {
    return PutPacket<kPktControl, kPktSource, kPktColour, kPktRepeat>(at, control, Pixel(start), colour, count);
  }
  static uint32_t* Put(uint32_t* at, POINTFIX point) {
    *at = Pixel(point);
    return at + 1;
  }
  static void DrawTo(CPrimaryDmaBuffer* ring, POINTFIX point) { ring->Emit<kPktDrawDestination>(Pixel(point)); }
};

// The nearest pixel, and the way from its upper left corner to the point.
struct ExactPoints {
  static constexpr uint32_t kHeadWords = 7, kPointWords = 2;
  static constexpr uint32_t kRepeatHeader = PacketHeader(kPktDestination, kPktDrawLineEndFraction);

  static uint32_t Pixel(POINTFIX point) { return PackXY16((point.x + 8) >> 4, (point.y + 8) >> 4); }
  static uint32_t Fraction(POINTFIX point) {
    return static_cast<uint32_t>(point.y - 8) << 28 | (static_cast<uint32_t>(point.x - 8) & 0xF) << 12;
  }
  static uint32_t* PutHead(uint32_t* at, uint32_t control, uint32_t colour, POINTFIX start, uint32_t count) {
    at = PutPacket<kPktControl, kPktColour, kPktSource, kPktSize>(at, control, colour, Pixel(start), Fraction(start));
    if (count) return PutPacket<kPktRepeat>(at, count);
    at[0] = at[1] = PacketHeader(kPktPad);  // a single point only moves the pen
    return at + 2;
  }
  static uint32_t* Put(uint32_t* at, POINTFIX point) {
    at[0] = Pixel(point);
    at[1] = Fraction(point);
    return at + 2;
  }
  static void DrawTo(CPrimaryDmaBuffer* ring, POINTFIX point) {
    ring->Emit<kPktDestination, kPktDrawLineEndFraction>(Pixel(point), Fraction(point));
  }
};

// ---- Paths ----------------------------------------------------------------------------------------------------------

// Room for `head` words and, behind them, for as many of `*count` points as the chunk still takes.
uint32_t* ReservePoints(CPrimaryDmaBuffer* ring, uint32_t head, uint32_t pointWords, uint32_t* count) {
  constexpr uint32_t kFew = 64, kMostRepeats = 0x7FFA;
  if (ring->write + head + std::min(*count, kFew) * pointWords > ring->limit) ring->MakeRoom();
  const uint32_t room = (static_cast<uint32_t>(ring->limit - ring->write) - head) / pointWords;
  *count = std::min({*count, room, kMostRepeats});
  return ring->Reserve(head + *count * pointWords);
}

// From the run's first point through all others.
template <class Points>
void EmitRun(CPdev* pdev, uint32_t control, uint32_t colour, const PATHDATA& run) {
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  uint32_t& repeatHeader = pdev->adapter->engine2dState->repeatHeader;
  if (repeatHeader != Points::kRepeatHeader) {
    ring->Emit<kPktRepeatHeader>(Points::kRepeatHeader);
    repeatHeader = Points::kRepeatHeader;
  }
  const POINTFIX *point = run.pptfx + 1, *end = run.pptfx + run.count;
  uint32_t count = end - point;
  uint32_t* at = ReservePoints(ring, Points::kHeadWords, Points::kPointWords, &count);
  at = Points::PutHead(at, control, colour, run.pptfx[0], count);
  pdev->shared->controlMode = control;
  for (;;) {
    for (const POINTFIX* last = point + count; point != last; ++point) at = Points::Put(at, *point);
    if (point == end) return;
    count = end - point;
    at = ReservePoints(ring, 2, Points::kPointWords, &count);
    at = PutPacket<kPktRepeat>(at, count);
  }
}

bool IsWhole(const PATHOBJ* path, const PATHDATA& run) {
  if (path->fl & PO_ALL_INTEGERS) return true;
  LONG all = 0;
  for (uint32_t i = 0; i < run.count; ++i) all |= run.pptfx[i].x | run.pptfx[i].y;
  return (all & 0xF) == 0;
}

// Each line leaves out its last pixel, with which the next one begins.
void EmitPath(CPdev* pdev, uint32_t control, uint32_t colour, PATHOBJ* path) {
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  PATHOBJ_vEnumStart(path);
  PATHDATA run;
  BOOL hasMore = PATHOBJ_bEnum(path, &run);
  if (!hasMore && run.count >= 2 && IsWhole(path, run)) {
    EmitRun<WholePoints>(pdev, control | kWholePixels, colour, run);
    if (run.flags & PD_CLOSEFIGURE) WholePoints::DrawTo(ring, run.pptfx[0]);
    ring->MarkedKick();
    return;
  }
  POINTFIX start = {0, 0};
  for (;; hasMore = PATHOBJ_bEnum(path, &run)) {
    if (run.count) {
      if (run.flags & PD_BEGINSUBPATH) start = run.pptfx[0];
      else ExactPoints::DrawTo(ring, run.pptfx[0]);  // on from the last run's end
      EmitRun<ExactPoints>(pdev, control, colour, run);
    }
    if (run.flags & PD_CLOSEFIGURE) ExactPoints::DrawTo(ring, start);
    ring->MarkedKick();
    if (!hasMore) return;
  }
}

// ---- Both entries ---------------------------------------------------------------------------------------------------

struct Ink { uint32_t colour, mix; };

Ink InkFor(const CDevSurface* surface, BRUSHOBJ* brush, MIX mix) {
  return {WidenPixel(surface->format, BrushPixel(surface, brush)), (mix - 1) & 0xF};
}

// Which pixels a slanted line takes depends on how it lies: in a picture that is turned, it has to be a copy.
constexpr uint32_t kTransformLies = kTransformTurns | kTransformFlipX | kTransformFlipY | kTransformDoubled;

// The same lines on the picture that shows the desktop.
template <class Draw>
[[gnu::noinline]] void DrawOnPicture(CDevSurface* surface, const RECTL& bounds, CLIPOBJ* clip, const Ink& ink,
                                     bool isStraight, Draw draw) {
  CPdev* pdev = surface->pdev;
  const C2dRenderContext& context = pdev->transform;
  const bool isTurned = context.flags & kTransformLies;
  if (!context.active || (isTurned && !isStraight) || context.flags & kTransformDoubled) return;
  const CPictureDrawing picture(pdev, surface, ink.mix);
  if (!picture) return;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  BindTarget(picture.surface);
  if (ink.mix != kMixCopy) Synchronise(ring);
  const uint32_t control = picture.surface->targetSlot | ink.mix << kControlMixShift | kOperationLine | kControlClip;
  picture.ForParts(bounds, clip, [&](const RECTL& part, const GammaRamp1024* ramps) {
    ring->Emit<kPktClipTopLeft, kPktClipBottomRight>(PackXY16(part.left, part.top), PackXY16(part.right, part.bottom));
    draw(pdev, control, picture.ColourFor(ink.colour, ramps), isTurned ? &context : nullptr);
  });
}

// Calls draw(pdev, control, colour, turned) for each part of the target that the clip leaves, as an operation of the 2D
// engine. `isStraight`: the lines may be drawn on a picture that is turned. FALSE: the engine can't reach the surface,
// and nothing was drawn.
template <class Exclude, class Draw>
BOOL DrawClipped(SURFOBJ* target, const RECTL& bounds, CLIPOBJ* clip, const Ink& ink, bool isStraight, Exclude exclude,
                 Draw draw) {
  CDevSurface* surface = DevSurfaceOf(target);
  CPdev* pdev = surface->pdev;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  const bool isVisible = IsVisible(clip, target, bounds);
  RECTL visible = bounds;
  if (!isVisible && !ClipRectTrivial(clip, target, bounds, &visible)) return TRUE;

  C2dOperation operation(pdev);
  // Only now: until the operation has the device lock, somebody who needs memory may still evict a surface.
  if (surface->flags & (kDevEvicted | kDevOversize)) return FALSE;
  if (operation.HasDuties()) [[unlikely]] {
    if (operation.IsDisabled()) return TRUE;
    exclude(pdev, surface);
    DrawContextBindSurface(pdev, surface, &bounds, clip, FALSE);
    DrawOnPicture(surface, bounds, clip, ink, isStraight, draw);
  }
  BindTarget(surface);
  if (ink.mix != kMixCopy) Synchronise(ring);
  const uint32_t control = surface->targetSlot | ink.mix << kControlMixShift | kOperationLine;
  const auto drawPart = [&](const RECTL& part) {
    ring->Emit<kPktClipTopLeft, kPktClipBottomRight>(PackXY16(part.left, part.top), PackXY16(part.right, part.bottom));
    draw(pdev, control | kControlClip, ink.colour, nullptr);
    return true;
  };
  if (isVisible) draw(pdev, control, ink.colour, nullptr);
  else if (IsComplex(clip)) ForClipRects(clip, visible, drawPart);
  else drawPart(visible);
  operation.Drew(surface, &bounds);
  return TRUE;
}

// The graphics engine would draw a long path again and again.
bool TakesTooLong(const PATHOBJ* path, CLIPOBJ* clip) {
  constexpr ULONG kLongPath = 7000;
  if (path->cCurves <= kLongPath || !IsComplex(clip)) return false;
  ClipBatch batch;
  CLIPOBJ_cEnumStart(clip, FALSE, CT_RECTANGLES, CD_ANY, 0);
  return CLIPOBJ_bEnum(clip, sizeof(batch), reinterpret_cast<ULONG*>(&batch)) != FALSE;
}

bool IsInReach(const RECTFX& path) {
  return path.xLeft >= -16 * kReach && path.yTop >= -16 * kReach && path.xRight <= 16 * (kReach - 1) &&
         path.yBottom <= 16 * (kReach - 1);
}

// Rounded up, without the floating-point unit: the number comes as its bits. Very large ones become 32768.
LONG Ceiling(uint32_t number) {
  const int32_t exponent = static_cast<int32_t>(number >> 23 & 0xFF) - 127;
  if (exponent < 0) return 1;
  if (exponent > 14) return 0x8000;
  return static_cast<LONG>((0x800000 | (number & 0x7FFFFF)) >> (23 - exponent)) + 1;
}

// The pixels that a path can touch.
RECTL BoundsOf(const RECTFX& path, const LINEATTRS& line) {
  LONG beside = 0;
  if (line.fl & LA_GEOMETRIC) {
    // Caps are no farther away than the line is wide; joins can be.
    beside = Ceiling(std::bit_cast<uint32_t>(line.elWidth));
    if (line.iJoin == JOIN_MITER)
      beside = std::max(beside, beside * Ceiling(std::bit_cast<uint32_t>(line.eMiterLimit)) / 2);
  }
  return {(path.xLeft >> 4) - beside, (path.yTop >> 4) - beside, ((path.xRight + 30) >> 4) + beside,
          ((path.yBottom + 30) >> 4) + beside};
}

}  // namespace

BOOL DDICALL DrvStrokePath(SURFOBJ* pso, PATHOBJ* ppo, CLIPOBJ* pco, XFORMOBJ* pxo, BRUSHOBJ* pbo, POINTL* pptlBrushOrg,
                           LINEATTRS* plineattrs, MIX mix) {
  RECTFX path;
  PATHOBJ_vGetBounds(ppo, &path);
  const RECTL bounds = BoundsOf(path, *plineattrs);
  CDevSurface* surface = DevSurfaceOf(pso);
  if (surface && !plineattrs->fl && !plineattrs->pstyle && pbo->iSolidColor != kNoSolidColour && IsInReach(path) &&
      !TakesTooLong(ppo, pco)) {
    const Ink ink = InkFor(surface, pbo, mix);
    const auto exclude = [&](CPdev* pdev, CDevSurface* target) { SwCursorExcludePath(pdev, target, &path); };
    const auto draw = [&](CPdev* pdev, uint32_t control, uint32_t colour, const C2dRenderContext*) {
      EmitPath(pdev, control, colour, ppo);
    };
    if (DrawClipped(pso, bounds, pco, ink, false, exclude, draw)) return TRUE;
  }
  auto call = DdiStrokePath(pso, ppo, pco, pxo, pbo, pptlBrushOrg, plineattrs, mix);
  // A transformed pen may have any width.
  if (!pxo) call.prclTrg = &bounds;
  return DdiCallExecute(call);
}

BOOL DDICALL DrvLineTo(SURFOBJ* pso, CLIPOBJ* pco, BRUSHOBJ* pbo, LONG x1, LONG y1, LONG x2, LONG y2, RECTL* prclBounds,
                       MIX mix) {
  CDevSurface* surface = DevSurfaceOf(pso);
  const auto isInReach = [](LONG at) { return at >= -kReach && at < kReach - 1; };
  if (surface && isInReach(x1) && isInReach(y1) && isInReach(x2) && isInReach(y2) &&
      pbo->iSolidColor != kNoSolidColour) {
    const RECTL bounds = {std::min(x1, x2), std::min(y1, y2), std::max(x1, x2) + 1, std::max(y1, y2) + 1};
    const Ink ink = InkFor(surface, pbo, mix);
    const auto exclude = [&](CPdev* pdev, CDevSurface* target) { SwCursorExclude(pdev, target, &bounds); };
    const auto draw = [&](CPdev* pdev, uint32_t control, uint32_t colour, const C2dRenderContext* turned) {
      POINTL from = {x1, y1}, to = {x2, y2};
      if (turned) {
        DrawContextMapPoint(*turned, &from, nullptr, FALSE);
        DrawContextMapPoint(*turned, &to, nullptr, FALSE);
      }
      pdev->commandRing->Emit<kPktControl, kPktColour, kPktSource, kPktDrawDestination>(
          control | kWholePixels, colour, PackXY16(from.x, from.y), PackXY16(to.x, to.y));
      pdev->commandRing->MarkedKick();
    };
    if (DrawClipped(pso, bounds, pco, ink, x1 == x2 || y1 == y2, exclude, draw)) return TRUE;
  }
  return DdiCallExecute(DdiLineTo(pso, pco, pbo, x1, y1, x2, y2, prclBounds, mix));
}

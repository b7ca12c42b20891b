// Finds the cheapest way for a blit before anything is locked.
#include "driver/core/entries.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/copy_engine.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/fills.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/draw2d/realized_brush.h"
#include "driver/draw2d/rop_programs.h"

namespace {

// The value of iSolidColor for a brush that isn't one plain colour. Such a brush has to be
// realized before it can fill.
constexpr ULONG kNoSolidColour = 0xFFFFFFFF;

// Bit n of a ROP3 is the result for pattern, source and target read as the number n, so bits two
// apart differ in the source alone. 0xCC gives 0x33 here and uses the source, 0xF0 gives 0 and
// doesn't. A whole ROP4 may be passed, too: the mask keeps its upper byte out.
constexpr bool UsesSource(uint32_t rop3) { return ((rop3 ^ rop3 >> 2) & 0x33) != 0; }
// Bits four apart differ in the pattern alone: 0xF0 gives 0xF, 0xCC gives 0.
constexpr bool UsesPattern(uint32_t rop3) { return ((rop3 ^ rop3 >> 4) & 0xF) != 0; }
// Of pattern and target.
constexpr uint32_t MixOf(uint32_t rop3) { return (rop3 & 3) | (rop3 >> 2 & 0xC); }

// ---- Operations of the 2D engine. FALSE: it can't reach the picture, and nothing was drawn --------------------------

// Runs `draw` as an operation of the 2D engine. `announce` tells those who show the surface elsewhere.
template <class Announce, class Draw>
[[gnu::always_inline]] inline BOOL Operate(CDevSurface* surface, const RECTL& rect, uint32_t mix, Announce announce,
                                           Draw draw) {
  CPdev* pdev = surface->pdev;
  C2dOperation operation(pdev);
  // Only now: until the operation has the device lock, somebody who needs memory may still evict a surface.
  if (surface->flags & (kDevEvicted | kDevOversize)) [[unlikely]] return FALSE;
  // Clearing what is zero already changes no pixel, so neither the cursor nor those who show the
  // surface need to hear of it.
  if (mix == kMixClear && (surface->flags & kDevZero)) return TRUE;
  if (operation.HasDuties()) [[unlikely]] {
    // A disabled device draws nothing, but the call counts as done. FALSE would send the caller on
    // to the graphics engine.
    if (operation.IsDisabled()) return TRUE;
    // The cursor has to leave the rectangle before the drawing, or the fill would mix with its
    // pixels.
    SwCursorExclude(pdev, surface, &rect);
    announce(pdev);
  }
  if (!draw(pdev)) return FALSE;
  operation.Drew(surface, &rect);
  return TRUE;
}

template <class Draw>
[[gnu::always_inline]] inline BOOL FillOneColour(CDevSurface* surface, const RECTL& rect, CLIPOBJ* clip,
                                                 uint32_t colour, uint32_t mix, Draw draw) {
  // The draw callers pass here has no result of its own, so once Operate reaches it the fill
  // counts as drawn.
  return Operate(
      surface, rect, mix, [&](CPdev* pdev) { DrawContextFill(pdev, surface, rect, clip, colour, mix); },
      [&](CPdev* pdev) {
        draw(pdev);
        return true;
      });
}

BOOL FillRopTrivial(CDevSurface* surface, const RECTL& rect, uint32_t mix, BRUSHOBJ* brush) {
  const uint32_t colour = WidenPixel(surface->format, BrushPixel(surface, brush));
  return FillOneColour(surface, rect, nullptr, colour, mix,
                       [&](CPdev*) { FillSolid(surface, rect, mix, colour, mix != kMixCopy); });
}

BOOL FillConstTrivial(CDevSurface* surface, const RECTL& rect, uint32_t mix) {
  // Of the constant ROPs that come here, inversion alone depends on what the target holds, hence
  // the last argument. The colour 0 has no influence on any of them.
  return FillOneColour(surface, rect, nullptr, 0, mix,
                       [&](CPdev*) { FillSolid(surface, rect, mix, 0, mix == kMixInvert); });
}

// The brush may be null: RopConstBlt has none to give, so BrushPixel has to cope with that.
BOOL FillClipped(CDevSurface* surface, const RECTL& rect, uint32_t mix, BRUSHOBJ* brush, CLIPOBJ* clip) {
  const uint32_t colour = WidenPixel(surface->format, BrushPixel(surface, brush));
  return FillOneColour(surface, rect, clip, colour, mix, [&](CPdev* pdev) {
    CPrimaryDmaBuffer* ring = pdev->commandRing;
    BindTarget(surface);
    // Every mix but the plain copy may read the target, so earlier drawing has to be in order
    // first.
    if (mix != kMixCopy) Synchronise(ring);
    const uint32_t control = surface->targetSlot | mix << kControlMixShift;
    ring->Emit<kPktControl>(control);
    // Keeps the control word that was just sent, so that the shared state agrees with the engine.
    pdev->shared->controlMode = control;
    ForClipRects(clip, rect, [&](const RECTL& part) {
      const uint32_t size = SizeOf(part), position = PositionOf(part);
      if (!IsStripFill(pdev, size)) {
        ring->Emit<kPktColour, kPktDestination, kPktDraw>(colour, position, size);
      } else {
        // FillLongSpans gets size and position but no colour, so the colour has to be in the ring
        // before it.
        ring->Emit<kPktColour>(colour);
        FillLongSpans(pdev, size, position);
      }
      return true;
    });
    // One kick for all parts, after the clip has been walked to its end.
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

// ---- Ways for a ROP3 on a device surface. FALSE: nothing was drawn, and the graphics engine has to do it ------------

using RopHandler = BOOL(SURFOBJ* target, CLIPOBJ* clip, const RECTL& rect, BRUSHOBJ* brush, const POINTL* origin,
                        uint32_t mix);

BOOL FillWithPattern(SURFOBJ* target, CLIPOBJ* clip, const RECTL& rect, BRUSHOBJ* brush, const POINTL* origin,
                     uint32_t mix) {
  CDevSurface* surface = DevSurfaceOf(target);
  // An early look without the lock, which saves realizing a brush for nothing. Operate looks again
  // under the lock, and that answer counts.
  if (surface->flags & (kDevEvicted | kDevOversize)) return FALSE;
  RECTL visible;
  if (!ClipRectTrivial(clip, target, rect, &visible)) return TRUE;
  // pvRbrush holds the brush if it was realized before. Otherwise the graphics engine has the
  // driver realize it now, which may fail with null; the result is then FALSE and nothing was
  // drawn.
  const void* realized = brush->pvRbrush ? brush->pvRbrush : BRUSHOBJ_pvGetRbrush(brush);
  return realized && FillWithBrush(surface, visible, mix, *static_cast<const RealizedBrush*>(realized), origin,
                                   IsComplex(clip) ? clip : nullptr);
}

BOOL RopPatDstBlt(SURFOBJ* target, CLIPOBJ* clip, const RECTL& rect, BRUSHOBJ* brush, const POINTL* origin,
                  uint32_t mix) {
  if (brush && brush->iSolidColor == kNoSolidColour) return FillWithPattern(target, clip, rect, brush, origin, mix);
  // Points at the caller's rectangle as long as nothing is cut off, so the frequent case copies
  // and crops nothing.
  const RECTL* drawn = &rect;
  RECTL visible;
  if (!IsVisible(clip, target, rect)) {
    if (!ClipRectTrivial(clip, target, rect, &visible)) return TRUE;
    if (IsComplex(clip)) return FillClipped(DevSurfaceOf(target), visible, mix, brush, clip);
    drawn = &visible;
  }
  return FillRopTrivial(DevSurfaceOf(target), *drawn, mix, brush);
}

// Doesn't look at the brush, because the result is the same for every pattern.
BOOL RopConstBlt(SURFOBJ* target, CLIPOBJ* clip, const RECTL& rect, BRUSHOBJ*, const POINTL*, uint32_t mix) {
  RECTL visible;
  if (!ClipRectTrivial(clip, target, rect, &visible)) return TRUE;
  if (IsComplex(clip)) return FillClipped(DevSurfaceOf(target), visible, mix, nullptr, clip);
  return FillConstTrivial(DevSurfaceOf(target), visible, mix);
}

BOOL RopNopBlt(SURFOBJ*, CLIPOBJ*, const RECTL&, BRUSHOBJ*, const POINTL*, uint32_t) { return TRUE; }

// FALSE makes DrvBitBlt go on to its ways for a source, and then to the graphics engine.
BOOL LeaveToGraphicsEngine(SURFOBJ*, CLIPOBJ*, const RECTL&, BRUSHOBJ*, const POINTL*, uint32_t) { return FALSE; }

struct RopWays {
  struct { RopHandler* handler; uint32_t mix; } of[256];
};
// Built at compile time, with the foreground ROP3 as index. MixOf takes bits 0, 1, 4 and 5, those
// where the source is 0: 0x5A becomes 6, 0x55 becomes 5 and 0xF0 becomes 0xC. For a ROP3 with a
// source the mix means nothing, and its handler ignores it.
constexpr RopWays Rop3Table = [] {
  RopWays table;
  for (uint32_t rop3 = 0; rop3 < 256; ++rop3)
    table.of[rop3] = {UsesSource(rop3) ? LeaveToGraphicsEngine : RopPatDstBlt, MixOf(rop3)};
  // The loop gave these to RopPatDstBlt, which would realize a patterned brush that has no
  // influence on the result. They have to be replaced after the loop.
  table.of[0x00].handler = table.of[0x55].handler = table.of[0xFF].handler = RopConstBlt;
  table.of[0xAA].handler = RopNopBlt;
  return table;
}();

}  // namespace

BOOL DDICALL DrvBitBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclTrg,
                       POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush, ROP4 rop4) {
  const auto& way = Rop3Table.of[rop4 & 0xFF];
  // A ROP4 has one ROP3 for set mask bits and one for clear ones. If both bytes are equal, as in
  // 0xCCCC, the mask decides nothing; 0xAACC does need it.
  const bool isMasked = ((rop4 ^ rop4 >> 8) & 0xFF) != 0;
  if (!isMasked && DevSurfaceOf(psoTrg) && way.handler(psoTrg, pco, *prclTrg, pbo, pptlBrush, way.mix)) return TRUE;
  if (!isMasked && psoSrc && UsesSource(rop4)) {
    // Asked even if the target is a plain bitmap, since the source may be the device surface.
    // Decomposing a ROP with a pattern needs a device surface as target.
    if (!UsesPattern(rop4)) return CopyBitsEngine(psoTrg, psoSrc, pco, pxlo, prclTrg, pptlSrc, {.rop4 = rop4});
    if (DevSurfaceOf(psoTrg))
      return BitBltDecomposed(psoTrg, psoSrc, pco, pxlo, prclTrg, pptlSrc, pbo, pptlBrush, rop4);
  }
  return DdiCallExecute(
      DdiBitBlt(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush, rop4));
}

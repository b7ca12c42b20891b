// Translucent pictures.
#include <algorithm>

#include "driver/core/entries.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/draw2d/rectangle3d.h"
#include "driver/surface/dma_transfer.h"

namespace {

// Engine words for one blend: `factor` goes to both stage constants, `constant` to the blend
// colour in all its channels.
struct BlendWords {
  uint32_t mode, factor, constant;
};
// With ten bits each. Pictures with an alpha channel come with their colours multiplied by it.
BlendWords WordsOf(const BLENDFUNCTION& how) {
  constexpr uint32_t kByConstant = 0x65, kByAlpha = 0xE3, kWhole = 0x3FF03FF;
  // Stretches 0-255 to 0-1023 and puts the result in both halves of the word: 128 becomes 513, 255
  // becomes 1023. With an alpha channel the constant scales the source through `factor`; without
  // one it is the blend constant itself, and the source keeps its full strength.
  const uint32_t alpha = how.SourceConstantAlpha * 1023u / 255, pair = alpha << 16 | alpha;
  return how.AlphaFormat & AC_SRC_ALPHA ? BlendWords{kByAlpha, pair, 0} : BlendWords{kByConstant, kWhole, pair};
}

// The engine samples one texel more or less when the sizes differ, so it only blends 1:1, or a single colour.
bool IsSameSize(const RECTL& a, const RECTL& b) {
  return RectWidth(a) == RectWidth(b) && RectHeight(a) == RectHeight(b);
}
// A single source pixel acts as one colour that may fill a target of any size.
bool IsPixel(const RECTL& rect) { return RectWidth(rect) == 1 && RectHeight(rect) == 1; }
// Empty and reversed rectangles fail too.
bool IsInside(const RECTL& rect, const SIZEL& size) {
  return rect.left >= 0 && rect.top >= 0 && rect.left < rect.right && rect.top < rect.bottom && rect.right <= size.cx &&
         rect.bottom <= size.cy;
}

// What both ways of blending need. Alpha per pixel takes a 32-bit source and a target of the 888
// format, colours must not need translating, and the target has to lie within 8192 pixels of the
// origin. Whether the source can be read directly is decided by the caller.
bool CanBlend(const CDevSurface* target, const XLATEOBJ* pxlo, const RECTL& to, const RECTL& from,
              const SURFOBJ* psoSrc, const BLENDFUNCTION& how) {
  constexpr LONG kFarthest = 8192;
  const bool hasAlpha = how.AlphaFormat & AC_SRC_ALPHA;
  return target->format != BMF_8BPP && how.BlendOp == AC_SRC_OVER &&
         (!hasAlpha || (target->formatCode == k888Code && psoSrc->iBitmapFormat == BMF_32BPP)) &&
         (!pxlo || pxlo->flXlate & XO_TRIVIAL) && to.left >= -kFarthest && to.top >= -kFarthest &&
         to.right < kFarthest && to.bottom < kFarthest && to.left < to.right && to.top < to.bottom &&
         IsInside(from, psoSrc->sizlBitmap) && (IsSameSize(to, from) || IsPixel(from));
}

// FALSE: nothing was drawn.
BOOL BlendTexture(SURFOBJ* psoDest, CDevSurface* source, CLIPOBJ* pco, const RECTL& to, const RECTL& from,
                  const BlendWords& words) {
  CDevSurface* target = DevSurfaceOf(*psoDest);
  CPdev* pdev = target->pdev;
  RECTL visible;
  // Nothing visible counts as drawn, so the caller doesn't try another way.
  if (!ClipRectTrivial(pco, psoDest, to, &visible)) return TRUE;
  C2dOperation operation(pdev);
  // Only now: until the operation has the device lock, somebody who needs memory may still evict a surface.
  if ((target->flags | source->flags) & (kDevEvicted | kDevOversize)) return FALSE;
  if (operation.HasDuties()) [[unlikely]] {
    // TRUE without drawing: a disabled device takes no commands, and the caller must not fall
    // back.
    if (operation.IsDisabled()) return TRUE;
    SwCursorExcludeSrcDst(pdev, target, source, &visible, &from);
    DrawContextBindSurface(pdev, target, &visible, pco, FALSE);
  }

  BindTarget3d(target);
  source->block->lastUse = kUnfencedUse;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  // The 17 words are three packets of a header and four values, and one of a header and a single
  // value. Changing the packets below means changing this number.
  uint32_t* at = PutFence3d(ring->Reserve(kFence3dWords + 17), ring->shared);
  at = PutPacket<kPktUnitControl + 1, kPktUnitControl, kPktUnitAddress, kPktUnitLayout>(
      at, kUnit1Off, kUnit0Texture, source->EngineAddress(), TextureLayout(source));
  at = PutPacket<kPktUnitHeight, kPktControl, kPktStageInput, kPktStageOutput>(at, source->layout.heightDepth,
                                                                               kControlRectangle, 0x7000000, 0x400000);
  at = PutPacket<kPktStageConstants, kPktStageConstants + 1, kPktBlend, kPktBlendGreenRed>(
      at, words.factor, words.factor, words.mode, words.constant);
  PutPacket<kPktBlendAlphaBlue>(at, words.constant);
  // Keeps the shared record equal to the control word just sent, so that later code can tell what
  // the engine holds.
  pdev->shared->controlMode = kControlRectangle;

  const uint32_t width = source->layout.Width(), height = source->layout.Height();
  const bool isPixel = IsPixel(from);
  const auto draw = [&](const RECTL& part) {
    RECTL read = from;
    // Each part reads the source at the same offset: with `to` at 100 and `from` at 20, a part at
    // 130 reads from 50. A single pixel is read whole for each part.
    if (!isPixel) read = RectMoved(part, from.left - to.left, from.top - to.top);
    // Texture coordinates are fractions of the surface's full size, not of the rectangle.
    const uint32_t s0 = FractionBits(read.left, width), s1 = FractionBits(read.right, width);
    const uint32_t t0 = FractionBits(read.top, height), t1 = FractionBits(read.bottom, height);
    PutTexturedRectangle(ring->Reserve(kTexturedRectangleWords), part, {{s0, t0}, {s1, t0}, {s0, t1}});
    return true;
  };
  if (IsComplex(pco)) ForClipRects(pco, visible, draw);
  else draw(visible);
  // Turns the texture unit off again, and the fence follows the drawing so that its end can be
  // recognised.
  at = PutPacket<kPktSpacer, kPktUnitControl, kPktUnitControl + 1>(ring->Reserve(4 + kFence3dWords), 0, kUnit0Off, 0);
  PutFence3d(at, ring->shared);
  ring->MarkedKick();
  operation.Drew(target, &to);
  return TRUE;
}

// For sources that the engine can't read, or not as a whole: it gets them piece by piece. FALSE: nothing was drawn.
__attribute__((noinline)) BOOL AlphaBlendStaged(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo,
                                                const RECTL& to, const RECTL& from, BLENDOBJ* pBlendObj, BOOL* result) {
  CDevSurface* target = DevSurfaceOf(*psoDest);
  CPdev* pdev = target->pdev;
  // Nobody may take the memory between the steps, or the picture that they read.
  CDevLockGuard lock(pdev);
  // Returning FALSE here leaves `result` unset, so the caller may read it only after TRUE.
  if (!pdev->enabled || target->flags & (kDevEvicted | kDevOversize)) return FALSE;
  // The part of the source that is seen. A single pixel covers the whole target.
  RECTL seen = from;
  if (!IsPixel(from)) {
    // The clip applies to the target, so the visible part is found there and then moved back to
    // the source's coordinates.
    if (!ClipRectTrivial(pco, psoDest, to, &seen)) return *result = TRUE;
    seen = RectMoved(seen, from.left - to.left, from.top - to.top);
  }

  constexpr LONG kSmallest = 33;
  CTemporarySurface piece;
  SIZEL size = {std::min(RectWidth(seen), kTextureReach), std::min(RectHeight(seen), kTextureReach)};
  // Halves the larger side until the memory is found: a refused 400 by 300 becomes 200 by 300,
  // then 200 by 150. It gives up when a size with both sides below 33 is refused.
  while (!DevSurfaceAllocate(&piece, pdev, &size, FALSE)) {
    if (size.cx < kSmallest && size.cy < kSmallest) return FALSE;
    LONG& larger = size.cy < size.cx ? size.cx : size.cy;
    larger /= 2;
  }
  SURFOBJ held = ObjectOf(&piece);
  const BlendWords words = WordsOf(pBlendObj->BlendFunction);
  *result = TRUE;
  // Walks the visible source in pieces of that size. With 1000 pixels and pieces of 400, the last
  // one is cut to 200.
  for (LONG y = seen.top; y < seen.bottom; y += size.cy) {
    for (LONG x = seen.left; x < seen.right; x += size.cx) {
      RECTL part = {x, y, std::min(x + size.cx, seen.right), std::min(y + size.cy, seen.bottom)};
      // A single pixel makes one piece that is drawn over the whole target.
      RECTL drawn = IsPixel(from) ? to : RectMoved(part, to.left - from.left, to.top - from.top);
      RECTL all = {0, 0, RectWidth(part), RectHeight(part)};
      POINTL start = {x, y};
      // Greys that travel as single bytes would come without their alpha.
      const uint32_t greyUploads = pdev->sendsGreyBytes;
      pdev->sendsGreyBytes = 0;
      // The piece is used again for each part, so its upload and its blend must stay together in
      // this order.
      const BOOL isThere = CopyBitsEngine(&held, psoSrc, nullptr, pxlo, &all, &start);
      pdev->sendsGreyBytes = greyUploads;
      // If either step fails, this part alone goes to the graphics engine, read from the original
      // source. Parts already blended must not be drawn twice.
      if (isThere && BlendTexture(psoDest, &piece, pco, drawn, all, words)) continue;
      *result &= DdiCallExecute(DdiAlphaBlend(psoDest, psoSrc, pco, pxlo, &drawn, &part, pBlendObj));
    }
  }
  return TRUE;
}

}  // namespace

BOOL DDICALL DrvAlphaBlend(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                           RECTL* prclSrc, BLENDOBJ* pBlendObj) {
  CDevSurface *target = DevSurfaceOf(psoDest), *source = DevSurfaceOf(psoSrc);
  const RECTL &to = *prclDest, &from = *prclSrc;
  const BLENDFUNCTION& how = pBlendObj->BlendFunction;
  if (target && CanBlend(target, pxlo, to, from, psoSrc, how)) {
    // An evicted surface is treated like a bitmap, because the engine can't read it where it is.
    const bool isBitmap = !source || source->flags & kDevEvicted;
    // The engine can use the source only on the same adapter and in the target's own format.
    const bool isHere = !isBitmap && source->pdev->adapter == target->pdev->adapter && source->format == target->format;
    // Direct blending is for sources small enough to be one texture and separate from the target,
    // since the engine would otherwise read pixels that it is writing. If it draws nothing, the
    // staged way is still open.
    if (isHere && source->flags & kDevSmall && !IsSameImage(target, source) &&
        BlendTexture(psoDest, source, pco, to, from, WordsOf(how)))
      return TRUE;
    BOOL result;
    // Bitmaps are staged only for 32-bit targets. Surfaces of another adapter or format go to the
    // graphics engine below.
    if ((isHere || (isBitmap && target->format == BMF_32BPP)) &&
        AlphaBlendStaged(psoDest, psoSrc, pco, pxlo, to, from, pBlendObj, &result))
      return result;
  }
  return DdiCallExecute(DdiAlphaBlend(psoDest, psoSrc, pco, pxlo, prclDest, prclSrc, pBlendObj));
}

// Text, as far as the 2D engine writes it. Letters only add pixels of one colour, so the graphics engine can write a text
// once more that was begun here.
#include "driver/core/entries.h"
#include "driver/core/geometry.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/fills.h"
#include "driver/draw2d/glyph_cache.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/sw_cursor.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"

namespace {

// The engine turns mono source bits into pixels of one colour and leaves the target as it is where
// a bit is 0.
constexpr uint32_t kAddPixels = kOperationExpand | kMixCopy << kControlMixShift | kControlTransparent;
constexpr uint32_t kCullsLetters = 8;  // of the chip word
constexpr uint32_t kControlBetweenLetters = 0x106;
constexpr uint32_t kCacheSlot = 2, kRingSlot = 3;  // of surfaces

struct Ink {
  CDevSurface* surface;
  uint32_t control, colour;
  const RECTL* mustMeet;  // some chips don't bear letters outside of the clip rectangle. Null: others

  bool MayWrite(LONG x, LONG y, uint32_t width, uint32_t height) const {
    return !mustMeet || (x < mustMeet->right && y < mustMeet->bottom && x + LONG(width) > mustMeet->left &&
                         y + LONG(height) > mustMeet->top);
  }
};

// With advance 0 each glyph brings its own position. Otherwise glyph n stands n times advance to
// the right of the first: 10, 18, 26 for an advance of 8.
struct Letters {
  const GLYPHPOS *begin, *end;
  LONG advance;  // not 0: only the first one's position counts
};

// The engine keeps the repeat layout and the address of surface 2, and engine2dState remembers
// both, so packets go out just when a value differs. Code that points surface 2 elsewhere has to
// spoil glyphSource, as EngineChannelLoadBitmap does, or letters would be read from the wrong
// memory.
void LoadGlyphSource(CPdev* pdev, const CGlyphCache* cache) {
  constexpr uint32_t kLetterHeader = PacketHeader(kPktDestination, kPktSource, kPktDraw);
  CEngine2dState* state = pdev->adapter->engine2dState;
  if (state->repeatHeader != kLetterHeader) {
    pdev->commandRing->Emit<kPktRepeatHeader>(kLetterHeader);
    state->repeatHeader = kLetterHeader;
  }
  if (state->glyphSource != cache->EngineAddress()) {
    state->glyphSource = cache->EngineAddress();
    pdev->commandRing->Emit<kPktSurface2, kPktSurface2 + 1>(state->glyphSource, cache->layout.widthFormat);
  }
}

// Out of the cache. FALSE: a letter can't be brought there.
bool WriteCached(const Ink& ink, CFontGlyphSet* set, const Letters& letters) {
  constexpr uint32_t kHead = 4, kLetter = 3;
  CPrimaryDmaBuffer* ring = ink.surface->pdev->commandRing;
  const uint32_t control = ink.control | kCacheSlot << kControlSourceShift;
  const uint32_t* last = nullptr;
  const GLYPHPOS* glyph = letters.begin;
  // Each round writes one run of letters behind one header. A run ends when the letters are
  // through, when the ring has no more room in one piece or when a glyph is missing from the
  // cache; that glyph is tried again after GlyphAdd.
  for (POINTL at = glyph->ptl; glyph != letters.end;) {
    uint32_t* const run = ring->Reserve(kHead + kLetter);
    // By now the engine may have read what was written last into the cache.
    if (run != last) set->cache->next = AlignUp(set->cache->next, CGlyphCache::kUnit);
    const uint32_t* const limit = ring->limit - kLetter;
    const GlyphRecord* record = nullptr;
    uint32_t* to = run + kHead;
    for (; glyph != letters.end && to <= limit; ++glyph, at.x += letters.advance) {
      if (!letters.advance) at = glyph->ptl;
      // The break skips the loop's step, so glyph and at still stand at the missing letter for the
      // next run.
      if (!(record = set->Find(glyph->hg))) break;
      const LONG x = at.x + record->origin.x, y = at.y + record->origin.y;
      if (!ink.MayWrite(x, y, record->size & 0xFFFF, record->size >> 16)) continue;
      // x is cut to 16 bits first, or the sign of a negative x would overwrite y: x = -1, y = 2
      // gives 0x0002FFFF.
      to[0] = static_cast<uint32_t>(y) << 16 | static_cast<uint16_t>(x);
      to[1] = record->offset;
      to[2] = record->size;
      to += kLetter;
    }
    // If the first glyph was missing or the ones seen were culled, the reserved words are given
    // back and no empty run is sent.
    if (to == run + kHead) {
      ring->write = run;
    } else {
      // The header comes last because the count is known only now: after two letters to is run +
      // 10, and (10 - 4) / 3 = 2.
      PutPacket<kPktControl, kPktColour, kPktRepeat>(run, control, ink.colour, (to - run - kHead) / kLetter);
      ring->write = to;
    }
    last = ring->write;
    // Whatever has to be written for that goes behind this run.
    if (glyph != letters.end && !record && !GlyphAdd(set, *glyph)) return false;
  }
  return true;
}

// Letters that the cache doesn't take, one by one. FALSE: there is no way for one of them.
bool MonoTextDirect(const Ink& ink, const Letters& letters) {
  constexpr uint32_t kOneBit = 2;  // format code
  CPdev* pdev = ink.surface->pdev;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  CWorkBuffer2d* buffer = UploadRing(ink.surface);
  if (!buffer) return false;
  SurfaceLayout source = buffer->layout;
  LayoutSetWidthFormat(&source, source.Width(), Tiling::Buffer, kOneBit, 0);
  const uint32_t control = ink.control | kRingSlot << kControlSourceShift;
  ring->Emit<kPktControl, kPktColour, kPktSurface3, kPktSurface3 + 1>(control, ink.colour, buffer->EngineAddress(), source.widthFormat);
  // WorkRingOpen may change the control word when the ring begins anew and then restores it from
  // controlMode, so this has to be set before the first letter.
  pdev->shared->controlMode = control;

  POINTL at = letters.begin->ptl;
  for (const GLYPHPOS* glyph = letters.begin; glyph != letters.end; ++glyph, at.x += letters.advance) {
    if (!letters.advance) at = glyph->ptl;
    const GLYPHBITS& bits = *glyph->pgdf->pgb;
    const LONG x = at.x + bits.ptlOrigin.x, y = at.y + bits.ptlOrigin.y;
    // Rows are whole bytes: a glyph 9 pixels wide takes 2 bytes a row and is culled and drawn as
    // 16 pixels. An empty glyph has 0 bytes and is passed over, but the loop still advances the
    // position.
    const uint32_t rowBytes = (bits.sizlBitmap.cx + 7) / 8, height = bits.sizlBitmap.cy, bytes = rowBytes * height;
    if (!bytes || !ink.MayWrite(x, y, 8 * rowBytes, height)) continue;
    uint8_t* to = WorkRingOpen(buffer, ring, AlignUp(bytes, 4));
    if (!to) return false;
    MemCopyBytes(to, bits.aj, bytes);
    DevSurfaceUnmap(buffer);

    uint32_t* packets = ring->Reserve(11);
    // At one bit per pixel the source position counts bits: a piece at byte 64 starts at pixel
    // 512.
    const uint32_t serial = NextFenceSerial(ring->shared), start = 8 * buffer->last->start;
    if (ink.mustMeet) packets = PutPacket<kPktColour>(packets, ink.colour);
    packets = PutPacket<kPktSource, kPktDestination, kPktDraw>(packets, start, PackXY(x, y), PackXY(8 * rowBytes, height));
    if (ink.mustMeet)
      packets = PutPacket<kPktControl, kPktSpacer, kPktFenceTag, kPktControl>(packets, kControlBetweenLetters, 0, serial | kTagWriteBack, control);
    else
      packets = PutPacket<kPktColour, kPktFenceTag>(packets, ink.colour, serial | kTagWriteBack | kTagNotification);
    ring->write = packets;
    // WorkRingReserve doesn't wait for a record without a fence, so the serial has to be stored
    // before the next reservation, or these bits could be overwritten before the engine has read
    // them.
    buffer->last->fence = serial;
    // The next WorkRingOpen may wait for this fence, which can't pass while its packet has not
    // been sent.
    ring->MarkedKick();
  }
  return true;
}

// Calls write(letters) until it answers false.
template <class Write>
bool ForLetters(STROBJ* string, Write write) {
  const LONG advance = string->ulCharInc;
  if (string->pgp) return write(Letters{string->pgp, string->pgp + string->cGlyphs, advance});
  // Write may come here once per clip rectangle, so the enumeration has to begin anew.
  STROBJ_vEnumStart(string);
  BOOL hasMore;
  do {
    ULONG count = 0;
    GLYPHPOS* glyphs = nullptr;
    hasMore = STROBJ_bEnum(string, &count, &glyphs);
    if (count && !write(Letters{glyphs, glyphs + count, advance})) return false;
  } while (hasMore);
  return true;
}

// The engine takes positions of 16 bits.
bool IsInReach(const RECTL& rect) {
  constexpr uint32_t kReach = 0x4000;
  // Adding 0x4000 maps -0x4000..0x3FFF to 0..0x7FFF; other values set a higher bit, which survives
  // the OR. So 0x3FFF gives 0x7FFF and passes, while 0x4000 gives 0x8000 and fails.
  return ((rect.left + kReach) | (rect.top + kReach) | (rect.right + kReach) | (rect.bottom + kReach)) < 2 * kReach;
}

struct Text {
  SURFOBJ* target;
  STROBJ* string;
  FONTOBJ* font;
  CLIPOBJ* clip;
  const RECTL* ground;
  BRUSHOBJ *letterBrush, *groundBrush;
};

// True means that nothing is left to do, also when nothing was visible. False makes DrvTextOut
// hand the whole call on, even if some letters are already there.
bool Write(const Text& text) {
  CDevSurface* surface = DevSurfaceOf(text.target);
  if (!surface || text.font->flFontType & FO_GRAY16 || !IsInReach(text.string->rclBkGround)) return false;
  RECTL all = text.string->rclBkGround;
  if (const RECTL* ground = text.ground) {
    all = {all.left < ground->left ? all.left : ground->left, all.top < ground->top ? all.top : ground->top,
           all.right > ground->right ? all.right : ground->right, all.bottom > ground->bottom ? all.bottom : ground->bottom};
  }
  const RECTL pixels = {0, 0, text.target->sizlBitmap.cx, text.target->sizlBitmap.cy};
  RECTL visible;
  if (!RectlIntersect(all, pixels, &visible)) return true;
  const BYTE complexity = text.clip ? text.clip->iDComplexity : BYTE{DC_TRIVIAL};
  // A trivial clip still needs the engine's clip rectangle if the text hangs over the surface:
  // with a right edge of 820 on a width of 800, visible ends at 800 and differs from all.
  const bool isClipped = complexity != DC_TRIVIAL || !RectEqual(all, visible);
  if (complexity != DC_TRIVIAL && !RectlIntersect(visible, text.clip->rclBounds, &visible)) return true;

  CPdev* pdev = surface->pdev;
  C2dOperation operation(pdev);
  // Whoever allocates memory may evict the surface, but not while the operation holds the device lock.
  if (surface->flags & (kDevEvicted | kDevOversize)) [[unlikely]] return false;
  if (operation.HasDuties()) [[unlikely]] {
    // While disabled, the text is dropped and reported as written.
    if (operation.IsDisabled()) return true;
    SwCursorExclude(pdev, surface, &visible);
    DrawContextBindSurface(pdev, surface, &visible, text.clip, FALSE);
  }
  const bool hasLetters = text.string->cGlyphs != 0;
  CFontGlyphSet* set = hasLetters ? FontSetFind(pdev->adapter->glyphCache, text.font) : nullptr;

  BindTarget(surface);
  const uint32_t colour = WidenPixel(surface->format, BrushPixel(surface, text.letterBrush));
  const uint32_t ground = text.ground ? WidenPixel(surface->format, BrushPixel(surface, text.groundBrush)) : 0;
  const uint32_t control = surface->targetSlot | kAddPixels | (isClipped ? uint32_t{kControlClip} : 0);
  const auto write = [&](const RECTL& part) {
    CPrimaryDmaBuffer* ring = pdev->commandRing;
    RECTL filled;
    if (text.ground && RectlIntersect(*text.ground, part, &filled))
      EmitRectangle(pdev, surface->targetSlot | kMixCopy << kControlMixShift, ground, filled);
    if (!hasLetters) return true;
    if (isClipped) ring->Emit<kPktClipTopLeft, kPktClipBottomRight>(PackXY(part.left, part.top), PackXY(part.right, part.bottom));
    if (set) LoadGlyphSource(pdev, set->cache);
    const Ink ink = {surface, control, colour, pdev->chipWord & kCullsLetters ? &part : nullptr};
    return ForLetters(text.string, [&](const Letters& letters) {
      return set ? WriteCached(ink, set, letters) : MonoTextDirect(ink, letters);
    });
  };
  const bool isWritten = complexity == DC_COMPLEX ? ForClipRects(text.clip, visible, write) : write(visible);
  // Sent even if a letter failed, so that what was begun goes out before the caller falls back.
  pdev->commandRing->MarkedKick();
  operation.Drew(surface, &visible);
  return isWritten;
}

}  // namespace

BOOL DDICALL DrvTextOut(SURFOBJ* pso, STROBJ* pstro, FONTOBJ* pfo, CLIPOBJ* pco, RECTL* prclExtra, RECTL* prclOpaque,
                        BRUSHOBJ* pboFore, BRUSHOBJ* pboOpaque, POINTL* pptlOrg, MIX mix) {
  if (Write({pso, pstro, pfo, pco, prclOpaque, pboFore, pboOpaque})) return TRUE;
  return DdiCallExecute(DdiTextOut(pso, pstro, pfo, pco, prclExtra, prclOpaque, pboFore, pboOpaque, pptlOrg, mix));
}

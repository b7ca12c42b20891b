// Text, as far as the 2D engine writes it. Letters only add pixels of one colour, so the graphics engine can write a
// text once more that was begun here.
#include "driver/core/entries.h"
#include "driver/core/geometry.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/fills.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/draw2d/text/letters.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"

namespace {

constexpr uint32_t kAddPixels = kOperationExpand | kMixCopy << kControlMixShift | kControlTransparent;
// Where this bit is set, letters wholly outside a part are left out, and WriteKnown, which has no
// such test, isn't used by WritePart.
constexpr uint32_t kCullsLetters = 8;  // of the chip word
constexpr uint32_t kControlBetweenLetters = 0x106;

// Edges that only touch don't meet: with part.left 10, a letter at x 2 of width 8 ends at 10 and
// is outside.
inline bool Meets(const RECTL& part, LONG x, LONG y, uint32_t width, uint32_t height) {
  return x < part.right && y < part.bottom && x + LONG(width) > part.left && y + LONG(height) > part.top;
}

}  // namespace

// Has to come before a run of letters: the repeat header says which three registers the words of
// each letter go to, in the order in which PutLetter writes them. The state remembers what was
// emitted, so the next text from the same cache emits nothing. Only the address is compared; it
// stands for the layout too.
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

namespace {

constexpr uint32_t kLetterWords = 3;

inline uint32_t* PutLetter(uint32_t* to, const GlyphRecord* record, LONG x, LONG y) {
  // The cast keeps the sign of x out of y: x -3 and y 5 give 0x0005FFFD.
  to[0] = static_cast<uint32_t>(y) << 16 | static_cast<uint16_t>(x);
  to[1] = record->offset;
  to[2] = record->size;
  return to + kLetterWords;
}

constexpr uint32_t kHead = 4, kMost = 4096;  // in any part of the ring there is room for so many letters behind a head

// Writes the head of a run into the room that was left for it. A run without letters is taken back.
inline void EndRun(const Text& text, CPrimaryDmaBuffer* ring, uint32_t* run, uint32_t* end, uint32_t count) {
  // The head is written last because the count isn't known earlier. With end set back to run, the
  // room is free again.
  if (!count) end = run;
  else
    PutPacket<kPktControl, kPktColour, kPktRepeat>(run, text.control | kCacheSlot << kControlSourceShift, text.colour,
                                                   count);
  ring->write = end;
}

}  // namespace

// Alternates between writing letters that the cache holds and adding the first one that it lacks.
// The break leaves letters.next and letters.at on the missing letter, so the round after GlyphAdd
// starts with it. 5000 known letters make two runs, of 4096 and 904. When GlyphAdd fails, the
// letters written so far stay in the ring.
[[gnu::noinline]] bool WriteCached(Text text, Letters letters, const RECTL* mustMeet) {
  CPrimaryDmaBuffer* ring = text.surface->pdev->commandRing;
  // Where the previous run ended. If the next one starts right there, nothing came between them,
  // and added letters may go on in the same unit of the cache. Null makes the first round align.
  const uint32_t* last = nullptr;
  while (letters.next != letters.end) {
    const uint32_t left = letters.end - letters.next, count = left < kMost ? left : kMost;
    uint32_t* const run = ring->Reserve(kHead + kLetterWords * count);
    // By now the engine may have read what was written last into the cache.
    if (run != last) text.set->cache->next = AlignUp(text.set->cache->next, CGlyphCache::kUnit);
    uint32_t* to = run + kHead;
    const GlyphRecord* record = nullptr;
    for (const GLYPHPOS* end = letters.next + count; letters.next != end;
         ++letters.next, letters.at.x += letters.advance) {
      record = text.set->Find(letters.next->hg);
      if (!record) break;
      // A copy, since the mapping changes it. Only the pen position is mapped: the records of a
      // turned text come from a turned set, with their own origins.
      POINTL at = letters.advance ? letters.at : letters.next->ptl;
      if (text.turned) DrawContextMapPoint(*text.turned, &at, nullptr, FALSE);
      const LONG x = at.x + record->origin.x - text.origin.x, y = at.y + record->origin.y - text.origin.y;
      if (!mustMeet || Meets(*mustMeet, x, y, record->size & 0xFFFF, record->size >> 16))
        to = PutLetter(to, record, x, y);
    }
    // Counted by the words written, not by the loop, because letters that miss the part put
    // nothing.
    EndRun(text, ring, run, to, (to - run - kHead) / kLetterWords);
    last = ring->write;
    // Whatever has to be written for that goes behind this run.
    if (!record && !GlyphAdd(text.set, *letters.next)) return false;
  }
  return true;
}

namespace {

// The same for most strings: those that are there already, each letter with a place of its own. The result is the first
// one that is left.
template <bool isMoved = false>
inline const GLYPHPOS* WriteKnown(const Text& text, const GLYPHPOS* first, uint32_t count) {
  // The caller makes sure that the array exists, that ulCharInc is 0 and that count is at most
  // kMost. Each letter passed has been written, so glyph - first is the count, and the caller goes
  // on from the pointer returned. Without isMoved, text.origin isn't read, so that form suits only
  // an origin of 0.
  CPrimaryDmaBuffer* ring = text.surface->pdev->commandRing;
  uint32_t* const run = ring->Reserve(kHead + kLetterWords * count);
  uint32_t* to = run + kHead;
  const GLYPHPOS* glyph = first;
  for (const GLYPHPOS* end = first + count; glyph != end; ++glyph) {
    const GlyphRecord* record = text.set->Find(glyph->hg);
    if (!record) break;
    const POINTL origin = isMoved ? text.origin : POINTL{0, 0};
    to = PutLetter(to, record, glyph->ptl.x + record->origin.x - origin.x, glyph->ptl.y + record->origin.y - origin.y);
  }
  EndRun(text, ring, run, to, glyph - first);
  return glyph;
}

}  // namespace

// Emits letters alone: the glyph source, the clip and the target have to be set before. Positions
// are taken relative to text.origin.
bool WriteLetters(const Text& text) {
  const GLYPHPOS* next = text.string->pgp;
  const uint32_t count = text.string->cGlyphs;
  if (next && !text.string->ulCharInc && count <= kMost) {
    next = WriteKnown<true>(text, next, count);
    if (next == text.string->pgp + count) return true;
  }
  return ForLetters(text.string, next, [&](const Letters& letters) { return WriteCached(text, letters, nullptr); });
}

namespace {

// Letters that the cache doesn't take, one by one. FALSE: there is no way for one of them.
[[gnu::noinline]] bool MonoTextDirect(Text text, Letters letters, const RECTL* mustMeet) {
  constexpr uint32_t kOneBit = 2;  // format code
  CPdev* pdev = text.surface->pdev;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  CWorkBuffer2d* buffer = UploadRing(text.surface);
  if (!buffer) return false;
  SurfaceLayout source = buffer->layout;
  LayoutSetWidthFormat(&source, source.Width(), Tiling::Buffer, kOneBit, 0);
  const uint32_t control = text.control | kRingSlot << kControlSourceShift;
  // Set once, ahead of all letters, so whatever the loop changes here it must set back before the
  // next letter.
  ring->Emit<kPktControl, kPktColour, kPktSurface3, kPktSurface3 + 1>(control, text.colour, buffer->EngineAddress(),
                                                                      source.widthFormat);
  pdev->shared->controlMode = control;

  for (; letters.next != letters.end; ++letters.next, letters.at.x += letters.advance) {
    const POINTL& at = letters.advance ? letters.at : letters.next->ptl;
    const GLYPHBITS& bits = *letters.next->pgdf->pgb;
    const LONG x = at.x + bits.ptlOrigin.x, y = at.y + bits.ptlOrigin.y;
    // Rows are whole bytes: 11 x 13 pixels take 2 bytes a row and 26 in all, rounded up to 28 in
    // the buffer. The engine then draws rows of 16 pixels.
    const uint32_t rowBytes = (bits.sizlBitmap.cx + 7) / 8, height = bits.sizlBitmap.cy, bytes = rowBytes * height;
    if (!bytes || (mustMeet && !Meets(*mustMeet, x, y, 8 * rowBytes, height))) continue;
    uint8_t* to = WorkRingOpen(buffer, ring, AlignUp(bytes, 4));
    if (!to) return false;
    MemCopyBytes(to, bits.aj, bytes);
    DevSurfaceUnmap(buffer);

    // Enough for the longer way: 2 words for the colour, 4 for the draw, 5 for the last packet.
    // The other way takes 4 + 3.
    uint32_t* packets = ring->Reserve(11);
    // The start is in bytes but the source counts one-bit pixels, so byte 64 is pixel 512.
    const uint32_t serial = NextFenceSerial(ring->shared), start = 8 * buffer->last->start;
    if (mustMeet) packets = PutPacket<kPktColour>(packets, text.colour);
    packets = PutPacket<kPktSource, kPktDestination, kPktDraw>(packets, start, PackXY16(x, y),
                                                               PackXY16(8 * rowBytes, height));
    // The last value puts control back, because the next letter's draw relies on it.
    if (mustMeet)
      packets = PutPacket<kPktControl, kPktSpacer, kPktFenceTag, kPktControl>(packets, kControlBetweenLetters, 0,
                                                                              serial | kTagWriteBack, control);
    else
      packets = PutPacket<kPktColour, kPktFenceTag>(packets, text.colour, serial | kTagWriteBack | kTagNotification);
    ring->write = packets;
    // Ties this piece of the buffer to the draw that reads it. The kick follows at once, before
    // WorkRingOpen is asked for more.
    buffer->last->fence = serial;
    ring->MarkedKick();
  }
  return true;
}

[[gnu::noinline]] bool WriteRuns(Text text, const GLYPHPOS* next, const RECTL* mustMeet) {
  return ForLetters(text.string, next, [&](const Letters& letters) {
    return text.set ? WriteCached(text, letters, mustMeet) : MonoTextDirect(text, letters, mustMeet);
  });
}

// The background goes first, since it would cover the letters. It is cut in a copy, because the
// clip and the test of letters need the part whole. On false, the background and some letters may
// already be in the ring, so the caller has to have the text written again.
[[gnu::always_inline]] inline bool WritePart(const Text& text, const RECTL& part) {
  CPdev* pdev = text.surface->pdev;
  RECTL filled = part;
  if (text.ground && RectIntersectWith(&filled, *text.ground))
    EmitRectangle(pdev, text.surface->targetSlot | kMixCopy << kControlMixShift, text.groundColour, filled);
  const uint32_t count = text.string->cGlyphs;
  if (!count) return true;
  if (text.control & kControlClip)
    pdev->commandRing->Emit<kPktClipTopLeft, kPktClipBottomRight>(PackXY16(part.left, part.top),
                                                                  PackXY16(part.right, part.bottom));
  const GLYPHPOS* next = text.string->pgp;
  const bool mustMeet = pdev->chipWord & kCullsLetters;
  if (text.set) [[likely]] {
    LoadGlyphSource(pdev, pdev->adapter->glyphCache);
    // The short way needs a place for each letter, no turning and no test against the part. If it
    // stops early, WriteRuns takes over at next.
    if (next && !text.string->ulCharInc && !mustMeet && !text.turned && count <= kMost) [[likely]] {
      next = WriteKnown(text, next, count);
      if (next == text.string->pgp + count) return true;
    }
  }
  return WriteRuns(text, next, mustMeet ? &part : nullptr);
}

// The engine takes positions of 16 bits.
inline bool IsInReach(const RECTL& rect) {
  // Shifted and compared as unsigned, -16384 to 16383 become 0 to 32767, while -20000 wraps round
  // to a huge value. One comparison serves all four because the limit is a power of two: the OR
  // stays below it only if each of them does.
  constexpr uint32_t kReach = 0x4000;
  return ((rect.left + kReach) | (rect.top + kReach) | (rect.right + kReach) | (rect.bottom + kReach)) < 2 * kReach;
}

inline bool Contains(const SIZEL& size, const RECTL& rect) {
  return rect.left >= 0 && rect.top >= 0 && rect.right <= size.cx && rect.bottom <= size.cy;
}

// Where the text and its background may change pixels.
RECTL TouchedBy(const RECTL& letters, const RECTL* ground) {
  RECTL touched = letters;
  if (ground) RectUnion(&touched, *ground);
  return touched;
}

[[gnu::noinline]] bool WriteParts(Text text, CLIPOBJ* clip) {
  return ForClipRects(clip, TouchedBy(text.string->rclBkGround, text.ground),
                      [&](const RECTL& part) { return WritePart(text, part); });
}

// The same text on the picture that shows the desktop, with letters that are turned as it is.
[[gnu::noinline]] void DrawContextTextOut(Text text, CLIPOBJ* clip, const RECTL& touched) {
  CPdev* pdev = text.surface->pdev;
  const C2dRenderContext& context = pdev->transform;
  const uint32_t count = text.string->cGlyphs;
  // Letters need a cached set here, because MonoTextDirect takes no notice of text.turned.
  if (!context.active || context.flags & kTransformMirrored || (count && (!text.set || !text.string->pgp)) ||
      pdev->chipWord & kCullsLetters)
    return;
  if (const uint32_t turn = context.flags & (kTransformTurns | kTransformDoubled)) {
    text.turned = &context;
    if (count && !(text.set = FontSetTurned(text.set, turn))) return;
  }
  CPictureDrawing picture(pdev, text.surface, kMixCopy);
  if (!picture) return;
  BindTarget(picture.surface);
  text.surface = picture.surface;
  text.control = picture.surface->targetSlot | kAddPixels | kControlClip;
  const RECTL ground = text.ground ? picture.Mapped(*text.ground) : RECTL{0, 0, 0, 0};
  if (text.ground) text.ground = &ground;
  // Each part may come with other ramps, so the conversion has to start from these and not from
  // the colours of the part before.
  const uint32_t colour = text.colour, groundColour = text.groundColour;
  picture.ForParts(touched, clip, [&](const RECTL& part, const GammaRamp1024* ramps) {
    text.colour = picture.ColourFor(colour, ramps);
    text.groundColour = picture.ColourFor(groundColour, ramps);
    if (!WritePart(text, part)) picture.LeaveToCopy();
  });
}

inline uint32_t ColourOf(const CDevSurface* surface, BRUSHOBJ* brush) {
  if (surface->format == BMF_32BPP) [[likely]] return brush->iSolidColor;
  return WidenPixel(surface->format, BrushPixel(surface, brush));
}

// FALSE leaves the text to the graphics engine.
[[gnu::always_inline]] inline bool WriteText(SURFOBJ* target, STROBJ* string, FONTOBJ* font, CLIPOBJ* clip,
                                             const RECTL* ground, BRUSHOBJ* letterBrush, BRUSHOBJ* groundBrush) {
  CDevSurface* surface = DevSurfaceOf(target);
  if (!surface || !IsInReach(string->rclBkGround)) return false;
  CPdev* pdev = surface->pdev;
  // Locals are destroyed in reverse order, so this must be declared before operation.
  RECTL touched;  // the operation reads it when it ends
  C2dOperation operation(pdev);
  // Only now: until the operation has the device lock, somebody who needs memory may still evict a surface.
  if (surface->flags & (kDevEvicted | kDevOversize)) [[unlikely]] return false;
  if (operation.IsFollowed()) [[unlikely]] {
    touched = TouchedBy(string->rclBkGround, ground);
    if (operation.HasDuties()) {
      // True although nothing is drawn, so that the graphics engine isn't asked for the text
      // either.
      if (operation.IsDisabled()) return true;
      SwCursorExclude(pdev, surface, &touched);
      DrawContextBindSurface(pdev, surface, &touched, clip, FALSE);
    }
    operation.Drew(surface, &touched);
  }

  Text text;
  text.surface = surface;
  text.string = string;
  text.set = FontSetFind(pdev->adapter->glyphCache, font);
  text.ground = ground;
  text.groundColour = ground ? ColourOf(surface, groundBrush) : 0;
  text.colour = ColourOf(surface, letterBrush);
  if (operation.HasDuties()) [[unlikely]] DrawContextTextOut(text, clip, touched);

  // Has to follow DrawContextTextOut, which may have bound the picture as the target.
  BindTarget(surface);
  text.control = surface->targetSlot | kAddPixels;
  bool isWritten;
  if (!clip || clip->iDComplexity == DC_TRIVIAL) {
    // The part is the whole surface, so only letters that cross its edge need the clip. The
    // background doesn't: WritePart cuts it to the part.
    if (!Contains(target->sizlBitmap, string->rclBkGround)) text.control |= kControlClip;
    isWritten = WritePart(text, {0, 0, target->sizlBitmap.cx, target->sizlBitmap.cy});
  } else {
    text.control |= kControlClip;
    isWritten = clip->iDComplexity == DC_RECT ? WritePart(text, clip->rclBounds) : WriteParts(text, clip);
  }
  // Also needed after a failure, as packets may be in the ring by then; the graphics engine writes
  // the text over them.
  pdev->commandRing->MarkedKick();
  return isWritten;
}

}  // namespace

// The return value of WriteSmoothText says whether it has dealt with the text, and result what to
// report, even if that is FALSE. A text that neither way takes goes to DdiTextOut with all its
// arguments.
BOOL DDICALL DrvTextOut(SURFOBJ* pso, STROBJ* pstro, FONTOBJ* pfo, CLIPOBJ* pco, RECTL* prclExtra, RECTL* prclOpaque,
                        BRUSHOBJ* pboFore, BRUSHOBJ* pboOpaque, POINTL* pptlOrg, MIX mix) {
  if (!(pfo->flFontType & FO_GRAY16)) {
    if (WriteText(pso, pstro, pfo, pco, prclOpaque, pboFore, pboOpaque)) return TRUE;
  } else if (BOOL result; WriteSmoothText(pso, pstro, pfo, pco, prclOpaque, pboFore, pboOpaque, &result)) {
    return result;
  }
  return DdiCallExecute(DdiTextOut(pso, pstro, pfo, pco, prclExtra, prclOpaque, pboFore, pboOpaque, pptlOrg, mix));
}

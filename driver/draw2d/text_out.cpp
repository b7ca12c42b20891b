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
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"

namespace {

constexpr uint32_t kAddPixels = kOperationExpand | kMixCopy << kControlMixShift | kControlTransparent;

struct Ink {
  CPdev* pdev;
  uint32_t control, colour;
  const RECTL* mustMeet;  // some chips don't bear letters outside of the clip rectangle. Null: others
};

inline bool Meets(const RECTL& rect, LONG x, LONG y, uint32_t size) {
  return x < rect.right && y < rect.bottom && x + LONG(size & 0xFFFF) > rect.left && y + LONG(size >> 16) > rect.top;
}

// Writes letters out of the cache. With an advance, only the first one's position counts. FALSE: one of them can't be
// brought there.
bool WriteLetters(const Ink& ink, CFontGlyphSet* set, const GLYPHPOS* glyph, uint32_t count, LONG advance) {
  constexpr uint32_t kHead = 4, kLetter = 3;
  CPrimaryDmaBuffer* ring = ink.pdev->commandRing;
  const GLYPHPOS* const end = glyph + count;
  const uint32_t* last = nullptr;
  for (POINTL at = glyph->ptl; glyph != end;) {
    uint32_t* const run = ring->Reserve(kHead + kLetter);
    // By now the engine may have read what was written last into the cache.
    if (run != last) set->cache->next = AlignUp(set->cache->next, CGlyphCache::kUnit);
    const uint32_t* const limit = ring->limit - kLetter;
    const GlyphRecord* record = nullptr;
    uint32_t* to = run + kHead;
    for (; glyph != end && to <= limit; ++glyph, at.x += advance) {
      if (!advance) at = glyph->ptl;
      if (!(record = set->Find(glyph->hg))) break;
      const LONG x = at.x + record->origin.x, y = at.y + record->origin.y;
      if (ink.mustMeet && !Meets(*ink.mustMeet, x, y, record->size)) continue;
      to[0] = static_cast<uint32_t>(y) << 16 | static_cast<uint16_t>(x);
      to[1] = record->offset;
      to[2] = record->size;
      to += kLetter;
    }
    if (to == run + kHead) {
      ring->write = run;
    } else {
      PutPacket<kPktControl, kPktColour, kPktRepeat>(run, ink.control, ink.colour, (to - run - kHead) / kLetter);
      ring->write = to;
    }
    last = ring->write;
    // Whatever has to be written for that goes behind this run.
    if (glyph != end && !record && !GlyphAdd(set, *glyph)) return false;
  }
  return true;
}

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

// The engine takes positions of 16 bits.
bool IsInReach(const RECTL& rect) {
  constexpr uint32_t kReach = 0x4000;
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
  const bool isClipped = complexity != DC_TRIVIAL || !RectEqual(all, visible);
  if (complexity != DC_TRIVIAL && !RectlIntersect(visible, text.clip->rclBounds, &visible)) return true;

  CPdev* pdev = surface->pdev;
  C2dOperation operation(pdev);
  // Whoever allocates memory may evict the surface, but not while the operation holds the device lock.
  if (surface->flags & (kDevEvicted | kDevOversize)) [[unlikely]] return false;
  if (operation.HasDuties()) [[unlikely]] {
    if (operation.IsDisabled()) return true;
    SwCursorExclude(pdev, surface, &visible);
    DrawContextBindSurface(pdev, surface, &visible, text.clip, FALSE);
  }
  CGlyphCache* cache = pdev->adapter->glyphCache;
  CFontGlyphSet* set = nullptr;
  const GLYPHPOS* glyphs = text.string->pgp;
  const uint32_t count = text.string->cGlyphs;
  if (count && (!glyphs || !(set = FontSetFind(cache, text.font)))) return false;

  BindTarget(surface);
  const uint32_t colour = WidenPixel(surface->format, BrushPixel(surface, text.letterBrush));
  const uint32_t ground = text.ground ? WidenPixel(surface->format, BrushPixel(surface, text.groundBrush)) : 0;
  const auto write = [&](const RECTL& part) {
    CPrimaryDmaBuffer* ring = pdev->commandRing;
    RECTL filled;
    if (text.ground && RectlIntersect(*text.ground, part, &filled))
      EmitRectangle(pdev, surface->targetSlot | kMixCopy << kControlMixShift, ground, filled);
    if (!count) return true;
    if (isClipped) ring->Emit<kPktClipTopLeft, kPktClipBottomRight>(PackXY(part.left, part.top), PackXY(part.right, part.bottom));
    LoadGlyphSource(pdev, cache);
    const Ink ink = {pdev, surface->targetSlot | kAddPixels | 2 << kControlSourceShift | (isClipped ? kControlClip : 0u), colour,
                     pdev->chipWord & 8 ? &part : nullptr};
    return WriteLetters(ink, set, glyphs, count, text.string->ulCharInc);
  };
  const bool isWritten = complexity == DC_COMPLEX ? ForClipRects(text.clip, visible, write) : write(visible);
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

// The letters of one text, on their way to a surface.
#pragma once

#include "driver/draw2d/text/glyph_cache.h"

inline constexpr uint32_t kCacheSlot = 2, kRingSlot = 3;  // of surfaces: where letters come from

// What is the same for all parts that a clip leaves of a text.
struct Text {
  CDevSurface* surface;
  STROBJ* string;
  CFontGlyphSet* set;   // null: the letters are too large for the cache, or there is none
  const RECTL* ground;  // may be null
  uint32_t groundColour, colour;
  uint32_t control;     // for letters, without their source
  POINTL origin = {0, 0};  // what the letters' places are counted from
  const C2dRenderContext* turned = nullptr;  // the surface shows the desktop otherwise than it was drawn
};

struct Letters {
  const GLYPHPOS *next, *end;
  LONG advance;  // not 0: only the first one's position counts
  POINTL at;     // of the next one, then
};

// Hands the letters to write(letters), run by run, until it answers false. `next`: the first one, when all are there.
template <class Write>
bool ForLetters(STROBJ* string, const GLYPHPOS* next, Write write) {
  const auto run = [&](const GLYPHPOS* glyphs, const GLYPHPOS* end) {
    return write(Letters{glyphs, end, static_cast<LONG>(string->ulCharInc), glyphs->ptl});
  };
  if (next) return run(next, string->pgp + string->cGlyphs);
  STROBJ_vEnumStart(string);
  BOOL hasMore;
  do {
    ULONG count = 0;
    GLYPHPOS* glyphs = nullptr;
    hasMore = STROBJ_bEnum(string, &count, &glyphs);
    if (count && !run(glyphs, glyphs + count)) return false;
  } while (hasMore);
  return true;
}

// From now on the engine reads letters from this cache.
void LoadGlyphSource(CPdev* pdev, const CGlyphCache* cache);
// Writes letters from the cache. Those outside `mustMeet` are left out, unless that is null. False: a letter couldn't
// be brought into the cache.
bool WriteCached(Text text, Letters letters, const RECTL* mustMeet);
// The same for all letters of a text.
bool WriteLetters(const Text& text);

// Writes text with smoothed letters, and gives the answer of the call in `result`. False: nothing was drawn, and the
// graphics engine has to do it.
bool WriteSmoothText(SURFOBJ* target, STROBJ* string, FONTOBJ* font, CLIPOBJ* clip, const RECTL* ground,
                     BRUSHOBJ* letterBrush, BRUSHOBJ* groundBrush, BOOL* result);

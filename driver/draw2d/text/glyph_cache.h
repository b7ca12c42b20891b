// Letters in video memory, which the 2D engine writes text with.
#pragma once

#include "driver/core/render_context.h"
#include "driver/draw2d/engine_channels.h"

class CGlyphCache;
struct CSmoothText;

// One letter: the part of its picture that has pixels, one bit for each, and no gaps between the rows. Smoothed letters
// are whole, and have a byte for each pixel.
struct GlyphRecord : DevObject {
  POINTL origin;    // from the letter's position
  uint32_t size;    // as the engine takes it: the height in the upper half
  uint32_t offset;  // in the cache, in pixels
  HGLYPH key;
  GlyphRecord* next;
};

// The letters of a font. Fonts that look the same share them; FONTOBJ::pvConsumer has the set.
struct CFontGlyphSet : DevObject {
  static constexpr uint32_t kBuckets = 256;  // by the low bits of the handle

  CGlyphCache* cache;  // null: it went with the last device
  CFontGlyphSet* next;
  ULONG font;  // FONTOBJ::iUniq
  uint32_t turn;  // TransformFlags: how the letters lie, and whether they are doubled
  uint32_t references;
  GlyphRecord* buckets[kBuckets];

  const GlyphRecord* Find(HGLYPH glyph) const {
    const GlyphRecord* record = buckets[glyph % kBuckets];
    while (record && record->key != glyph) record = record->next;
    return record;
  }
};

// Two for each board: the second has smoothed letters. It is filled from the front, and emptied as a whole when it is
// full.
class CGlyphCache final : public CEngineMemory {
 public:
  CGlyphCache(CPdev* pdev, bool isSmooth);
  ~CGlyphCache() override;
  uint32_t AllocateMemory(CVidMemLayout* layout) override;
  void OnRelease() override;

  // The engine reads ahead in units of so many bits, and keeps what it has read until the next operation: letters that
  // are added to such a unit meanwhile wouldn't be seen.
  static constexpr uint32_t kUnit = 256;
  // The cache begins with a blank letter, which stands for all letters without pixels.
  static constexpr uint32_t kFirst = 32;

  CAdapter* const adapter;
  const bool isSmooth;
  const uint32_t limit;  // pixels
  uint32_t next = kFirst;
  CFontGlyphSet* sets = nullptr;
  CSmoothText* smooth = nullptr;  // of the one in CAdapter
};

// How much smoothed text covers each pixel: one for each board.
class CTextImage final : public CEngineMemory {
 public:
  explicit CTextImage(CPdev* pdev);

  static constexpr LONG kWidth = 2048, kHeight = 64;  // or another shape with as many pixels
};

// What smoothed text needs of its own.
struct CSmoothText : DevObject {
  explicit CSmoothText(CPdev* pdev) : glyphs(pdev, true), coverage(pdev) {}

  CGlyphCache glyphs;
  CTextImage coverage;
  CTemporarySurface ground;  // the pixels below a text, while it is mixed into a large surface
};

// Under the device lock. Null: the font's letters are too large, or the cache has no memory.
CFontGlyphSet* FontSetMake(CGlyphCache* cache, FONTOBJ* font);
inline CFontGlyphSet* FontSetFind(CGlyphCache* cache, FONTOBJ* font) {
  auto* set = static_cast<CFontGlyphSet*>(font->pvConsumer);
  return set && set->cache == cache && cache->block ? set : FontSetMake(cache, font);
}
// The font's letters as a picture of the desktop has them that is turned or doubled. Null: refused.
CFontGlyphSet* FontSetTurned(const CFontGlyphSet* set, uint32_t turn);
// May empty the cache, and then waits for the engine: what was found before is gone. Null: there is no way to the
// memory.
const GlyphRecord* GlyphAdd(CFontGlyphSet* set, const GLYPHPOS& glyph);
void GlyphCacheFlush(CGlyphCache* cache);
// Rows of a smoothed letter, which has four bits for each pixel, as bytes without gaps.
void GlyphWiden(const GLYPHBITS& glyph, uint32_t firstRow, uint32_t rows, uint8_t* to);

BOOL GlyphCacheModuleInit(CPdev* pdev);
void GlyphCacheModuleCleanup(CPdev* pdev);
// A device's mode is set, or given up.
void PdevNotifyMembersModeChange(CPdev* pdev, BOOL enable);

/*
 * Brings letters into video memory on demand and remembers where each one lies. FontSetMake gives
 * a font its set; GlyphAdd then trims, turns or widens a letter's bitmap, writes it at the cache's
 * next free place and links its record into the set. When the room runs out, GlyphCacheFlush drops
 * the records of all sets and starts from the front, so a record is good only until the next
 * GlyphAdd. Sets are counted by their fonts, and either side may go first: a cache that goes
 * clears set->cache, and the last font then deletes the set.
 */
#include "driver/draw2d/text/glyph_cache.h"

#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/draw2d/device2d.h"
#include "driver/memory/slots.h"

namespace {

// In pixels the first cache holds 8 * 0x30000 = 1572864 at one bit each, the smoothed one 0x5A000
// = 368640 at one byte each.
constexpr uint32_t kCacheBytes = 0x30000, kSmoothBytes = 0x5A000;
constexpr uint32_t kColumn = 20, kSmoothColumn = 23, kImageColumn = 19;
constexpr uint32_t kOneBit = 2, kOneByte = 16;  // format codes

// Of the board, not of a device.
void RequestMemory(CDevSurface* surface, const CPdev* pdev, uint32_t column) {
  SurfaceLayout& layout = surface->layout;
  layout.chipWord = pdev->chipWord;
  layout.SetSpace(AddressSpace::Local);
  VidMemRequest& request = surface->request;
  request.kind = MemoryKind::LocalWindowed;
  request.column = column;
  request.head = pdev->headIndex;
  request.size = SurfaceLayoutSize(layout, 1);
  request.alignment = SurfaceBaseAlignment(layout, 1);
  request.layout = layout;
}

// Works on the buckets themselves, so they are null afterwards and the set can be filled again.
void Forget(CFontGlyphSet* set) {
  for (GlyphRecord*& bucket : set->buckets) {
    while (GlyphRecord* record = bucket) {
      bucket = record->next;
      delete record;
    }
  }
}

// The part of a letter that has pixels.
RECTL GlyphTrim(const GLYPHBITS& glyph, uint32_t pitch) {
  const LONG width = glyph.sizlBitmap.cx;
  // Starts inside out, with left at the width and right at 0: a letter without pixels keeps left
  // >= right, which GlyphLoadMono tests for.
  RECTL part = {width, 0, 0, 0};
  const BYTE* row = glyph.aj;
  for (LONG y = 0; y < glyph.sizlBitmap.cy; ++y, row += pitch) {
    LONG left = width, right = 0;
    for (uint32_t i = 0; i < pitch; ++i) {
      // Zero bytes have to be skipped, as the bit counts below are undefined for 0.
      if (!row[i]) continue;
      const LONG x = 8 * i;
      // The count is of 32 bits, hence the 24. Byte 1 with the value 0x18 gives left = 8 + 27 - 24
      // = 11 and right = 8 + 8 - 3 = 13, which is exclusive: pixels 11 and 12.
      if (right == 0) left = x + __builtin_clz(row[i]) - 24;
      right = x + 8 - __builtin_ctz(row[i]);
    }
    if (right == 0) continue;
    if (part.bottom == 0) part.top = y;
    part.bottom = y + 1;
    if (left < part.left) part.left = left;
    if (right > part.right) part.right = right;
  }
  // Padding bits behind the last pixel of a row may be set, and mustn't widen the letter.
  if (part.right > width) part.right = width;
  return part;
}

// The leftmost pixels are the highest bits of each byte.
void Pack(const GLYPHBITS& glyph, uint32_t pitch, const RECTL& part, uint32_t* to) {
  // Up to 31 bits wait here while as many as 8 are added, which 32 bits wouldn't hold.
  uint64_t gathered = 0;
  uint32_t count = 0;
  const BYTE* row = glyph.aj + part.top * pitch;
  for (LONG y = part.top; y < part.bottom; ++y, row += pitch) {
    for (LONG x = part.left; x < part.right;) {
      // Takes what is left of the source byte, or of the row if that is less. With x = 11 and
      // right = 13, bits is 5 and taken is 2, so the byte is shifted by 3 and masked with 3.
      const uint32_t bits = 8 - x % 8, rest = part.right - x, taken = bits < rest ? bits : rest;
      gathered = gathered << taken | (row[x / 8] >> (bits - taken) & ((1u << taken) - 1));
      count += taken;
      x += taken;
      if (count < 32) continue;
      count -= 32;
      *to++ = __builtin_bswap32(static_cast<uint32_t>(gathered >> count));
    }
  }
  // The rest is moved up to the highest bits, since the first pixel of a word lies there.
  if (count) *to = __builtin_bswap32(static_cast<uint32_t>(gathered << (32 - count)));
}

// The same for a letter that lies otherwise. `extent`: of the part, as it comes out.
void GlyphRotate(const GLYPHBITS& glyph, uint32_t pitch, const RECTL& part, uint32_t turn, SIZEL extent, uint32_t* to) {
  const LONG right = part.right - 1, bottom = part.bottom - 1, shift = turn & kTransformDoubled ? 1 : 0;
  uint32_t gathered = 0, count = 0;
  for (LONG row = 0; row < extent.cy; ++row) {
    for (LONG column = 0; column < extent.cx; ++column) {
      // Walks the finished picture and looks up where each pixel comes from. The shift makes two
      // columns and two rows read the same source pixel when the letter is doubled. In a quarter
      // turn the upper left pixel comes from the letter's lower left one.
      const LONG x = column >> shift, y = row >> shift;
      POINTL from = {part.left + x, part.top + y};
      if (turn & kTransformQuarter) from = {part.left + y, bottom - x};
      else if (turn & kTransformHalf) from = {right - x, bottom - y};
      else if (turn & kTransformThreeQuarters) from = {right - y, part.top + x};
      gathered = gathered << 1 | (glyph.aj[from.y * pitch + from.x / 8] >> (7 - from.x % 8) & 1);
      if (++count % 32 == 0) *to++ = __builtin_bswap32(gathered);
    }
  }
  if (count % 32) *to = __builtin_bswap32(gathered << (32 - count % 32));
}

// Where the letter's upper left corner comes to lie, from the letter's place.
POINTL TurnedOrigin(POINTL origin, LONG width, LONG height, uint32_t turn) {
  // Width and height are those before the turn. A letter at {2, -10} that is 6 wide and 8 high
  // goes to {1 - 8 + 10, 2} = {3, 2} in a quarter turn.
  POINTL turned = origin;
  if (turn & kTransformQuarter) turned = {1 - height - origin.y, origin.x};
  else if (turn & kTransformHalf) turned = {1 - width - origin.x, 1 - height - origin.y};
  else if (turn & kTransformThreeQuarters) turned = {origin.y, 1 - width - origin.x};
  return turn & kTransformDoubled ? POINTL{2 * turned.x, 2 * turned.y} : turned;
}

// The engine may still read letters that lay there before the cache was emptied: waits for that.
uint8_t* GlyphCachePrepareWrite(CGlyphCache* cache) {
  // Once the wait is over the mark is cleared, so the letters that follow needn't wait until the
  // memory is marked again.
  if (cache->block->lastUse) {
    GpuResourceWaitFence(cache);
    cache->block->lastUse = 0;
  }
  return SurfaceGetAddress(cache, nullptr, FALSE, kViewAccessBoth);
}

// Takes room for a letter. Null: there is none, or no way to it.
uint8_t* GlyphOpen(GlyphRecord* record, CGlyphCache* cache, uint32_t width, uint32_t height) {
  // Both roundings come to whole 32-bit words, which Pack and GlyphRotate write. A letter of 5 by
  // 7 takes 64 of the one-bit pixels, or 8 bytes.
  const uint32_t pixels = AlignUp(width * height, cache->isSmooth ? 4 : 32);
  if (pixels >= cache->limit - cache->next) GlyphCacheFlush(cache);
  // Asked again after the flush: a letter may be larger than the whole cache. The >= keeps next
  // below limit, so the subtraction can't wrap.
  if (pixels >= cache->limit - cache->next) return nullptr;
  uint8_t* memory = GlyphCachePrepareWrite(cache);
  if (!memory) return nullptr;
  record->size = height << 16 | width;
  // Counted in pixels, so the address of a one-bit letter needs the division by 8 below.
  record->offset = cache->next;
  cache->next += pixels;
  return memory + (cache->isSmooth ? record->offset : record->offset / 8);
}

constexpr uint32_t kBlankSize = 1 << 16 | 1;

BOOL GlyphLoadMono(GlyphRecord* record, CGlyphCache* cache, const GLYPHBITS& glyph, uint32_t turn) {
  const uint32_t pitch = (glyph.sizlBitmap.cx + 7) / 8;
  const RECTL part = GlyphTrim(glyph, pitch);
  record->size = kBlankSize;
  if (part.left >= part.right) return TRUE;
  SIZEL extent = {part.right - part.left, part.bottom - part.top};
  const POINTL origin =
      TurnedOrigin({glyph.ptlOrigin.x + part.left, glyph.ptlOrigin.y + part.top}, extent.cx, extent.cy, turn);
  // Swapped only after TurnedOrigin has had the measures from before the turn. A part of 6 by 8
  // that is quarter turned and doubled takes 16 by 12.
  if (turn & (kTransformQuarter | kTransformThreeQuarters)) extent = {extent.cy, extent.cx};
  if (turn & kTransformDoubled) extent = {2 * extent.cx, 2 * extent.cy};
  auto* to = reinterpret_cast<uint32_t*>(GlyphOpen(record, cache, extent.cx, extent.cy));
  if (!to) return FALSE;
  if (turn) GlyphRotate(glyph, pitch, part, turn, extent, to);
  else Pack(glyph, pitch, part, to);
  DevSurfaceUnmap(cache);
  record->origin = origin;
  return TRUE;
}

// Smoothed letters are stored untrimmed and unturned, so their origin is taken over as it is.
BOOL GlyphLoadGray(GlyphRecord* record, CGlyphCache* cache, const GLYPHBITS& glyph) {
  record->size = kBlankSize;
  if (glyph.sizlBitmap.cx <= 0 || glyph.sizlBitmap.cy <= 0) return TRUE;
  uint8_t* to = GlyphOpen(record, cache, glyph.sizlBitmap.cx, glyph.sizlBitmap.cy);
  if (!to) return FALSE;
  GlyphWiden(glyph, 0, glyph.sizlBitmap.cy, to);
  DevSurfaceUnmap(cache);
  record->origin = glyph.ptlOrigin;
  return TRUE;
}

// Deletes the letters with their last user.
void Release(CFontGlyphSet* set) {
  // The count is atomic because a set whose cache is gone is released without the device lock.
  if (__atomic_sub_fetch(&set->references, 1, __ATOMIC_ACQ_REL)) return;
  if (!set->cache) {
    Forget(set);
    delete set;
    return;
  }
  // Those that are turned have no fonts of their own.
  const ULONG font = set->font;
  // Takes out the set together with its turned variants, which have the same font number. The
  // number was copied before, as the set itself is deleted somewhere on this walk.
  for (CFontGlyphSet** link = &set->cache->sets; CFontGlyphSet* each = *link;) {
    if (each->font != font) {
      link = &each->next;
      continue;
    }
    *link = each->next;
    Forget(each);
    delete each;
  }
}

// A new set isn't counted here. FontSetMake counts the one it gives to a font; turned ones live as
// long as that.
CFontGlyphSet* AddSet(CGlyphCache* cache, ULONG font, uint32_t turn) {
  auto* set = new CFontGlyphSet;
  if (!set) return nullptr;
  set->cache = cache;
  set->next = cache->sets;
  set->font = font;
  set->turn = turn;
  return cache->sets = set;
}

// One of the two sizes within its limit is enough. A size of 0 doesn't count, so a font that has 0
// for both is refused.
BOOL IsCacheable(FONTOBJ* font) {
  constexpr ULONG kLargest = 4096, kLargestSmooth = 8192;  // bytes
  FONTINFO info = {};
  FONTOBJ_vGetInfo(font, sizeof(info), &info);
  return (info.cjMaxGlyph1 && info.cjMaxGlyph1 <= kLargest) || (info.cjMaxGlyph4 && info.cjMaxGlyph4 <= kLargestSmooth);
}

}  // namespace

CGlyphCache::CGlyphCache(CPdev* pdev, bool isSmooth)
    : adapter(pdev->adapter), isSmooth(isSmooth), limit(isSmooth ? kSmoothBytes : 8 * kCacheBytes) {
  LayoutSetWidthFormat(&layout, SurfaceAlignUnit(), Tiling::Buffer, isSmooth ? kOneByte : kOneBit, 0);
  LayoutSetHeightDepth(&layout, 1, 1);
  // Has to be set before RequestMemory, which sizes the request by the layout and copies it.
  layout.linearBytes = isSmooth ? kSmoothBytes : kCacheBytes;
  RequestMemory(this, pdev, isSmooth ? kSmoothColumn : kColumn);
}

CTextImage::CTextImage(CPdev* pdev) {
  LayoutSetWidthFormat(&layout, kWidth, Tiling::Target, kOneByte, 0);
  LayoutSetHeightDepth(&layout, kHeight, 1);
  RequestMemory(this, pdev, kImageColumn);
}

void GlyphWiden(const GLYPHBITS& glyph, uint32_t firstRow, uint32_t rows, uint8_t* to) {
  // Two pixels share a byte, the left one in the upper half. The factor 0x11 spreads 0 to 15 over
  // 0 to 255: 8 becomes 136 and 15 becomes 255.
  const uint32_t width = glyph.sizlBitmap.cx, pitch = (width + 1) / 2;
  const BYTE* from = glyph.aj + firstRow * pitch;
  for (; rows; --rows, from += pitch)
    for (uint32_t x = 0; x < width; ++x) *to++ = (from[x / 2] >> (x & 1 ? 0 : 4) & 15) * 0x11;
}

CGlyphCache::~CGlyphCache() {
  while (CFontGlyphSet* set = sets) {
    sets = set->next;
    Forget(set);
    // Tells DrvDestroyFont that there is no board left to lock, and FontSetFind that the set is of
    // no use any more.
    set->cache = nullptr;
    if (set->turn) delete set;  // the others are their fonts'
  }
}

uint32_t CGlyphCache::AllocateMemory(CVidMemLayout* memory) {
  if (allocated) return TRUE;
  if (!CEngineMemory::AllocateMemory(memory)) return FALSE;
  // The first word is the blank letter. If it can't be written, the memory is given back, so the
  // cache never counts as allocated without it.
  uint8_t* bits = SurfaceGetAddress(this, nullptr, FALSE, kViewAccessBoth);
  if (!bits) {
    FreeMemory();
    return FALSE;
  }
  *reinterpret_cast<uint32_t*>(bits) = 0;
  DevSurfaceUnmap(this);
  return TRUE;
}

void CGlyphCache::OnRelease() {
  // Comes first because the flush does nothing without a block, and the records would then outlive
  // the memory they point into.
  GlyphCacheFlush(this);
  CEngineMemory::OnRelease();
}

void GlyphCacheFlush(CGlyphCache* cache) {
  if (!cache->block) return;
  // Makes the next GlyphCachePrepareWrite wait before old letters are overwritten.
  cache->block->lastUse = kUnfencedUse;
  cache->next = CGlyphCache::kFirst;
  for (CFontGlyphSet* set = cache->sets; set; set = set->next) Forget(set);
}

CFontGlyphSet* FontSetMake(CGlyphCache* cache, FONTOBJ* font) {
  DevLockExpect(cache->adapter);
  if (!cache->block) return nullptr;
  DrvDestroyFont(font);  // a set that was left behind by a former device
  if (!IsCacheable(font)) return nullptr;
  CFontGlyphSet* set = cache->sets;
  while (set && (set->font != font->iUniq || set->turn)) set = set->next;
  if (!set && !(set = AddSet(cache, font->iUniq, 0))) return nullptr;
  // One count for each FONTOBJ that has the set in pvConsumer; DrvDestroyFont takes it back.
  __atomic_add_fetch(&set->references, 1, __ATOMIC_RELAXED);
  font->pvConsumer = set;
  return set;
}

CFontGlyphSet* FontSetTurned(const CFontGlyphSet* set, uint32_t turn) {
  CFontGlyphSet* turned = set->cache->sets;
  while (turned && (turned->font != set->font || turned->turn != turn)) turned = turned->next;
  return turned ? turned : AddSet(set->cache, set->font, turn);
}

const GlyphRecord* GlyphAdd(CFontGlyphSet* set, const GLYPHPOS& glyph) {
  auto* record = new GlyphRecord;
  if (!record) return nullptr;
  const GLYPHBITS& bits = *glyph.pgdf->pgb;
  // Loading comes before linking. It may flush the cache and delete all linked records, which the
  // new one survives only because it is in no bucket yet.
  if (!(set->cache->isSmooth ? GlyphLoadGray(record, set->cache, bits)
                             : GlyphLoadMono(record, set->cache, bits, set->turn))) {
    delete record;
    return nullptr;
  }
  GlyphRecord*& bucket = set->buckets[glyph.hg % CFontGlyphSet::kBuckets];
  record->key = glyph.hg;
  record->next = bucket;
  return bucket = record;
}

void DDICALL DrvDestroyFont(FONTOBJ* pfo) {
  auto* set = static_cast<CFontGlyphSet*>(pfo->pvConsumer);
  if (!set) return;
  // Cleared first, so a second call for the same font finds nothing to release.
  pfo->pvConsumer = nullptr;
  if (CGlyphCache* cache = set->cache) {
    CDevLockGuard lock(cache->adapter);
    Release(set);
  } else {
    Release(set);  // by now there may be no board
  }
}

BOOL GlyphCacheModuleInit(CPdev* pdev) {
  CGlyphCache*& cache = pdev->adapter->glyphCache;
  if (cache) return TRUE;
  cache = new CGlyphCache(pdev, false);
  if (cache && (cache->smooth = new CSmoothText(pdev))) return TRUE;
  GlyphCacheModuleCleanup(pdev);
  return FALSE;
}

void GlyphCacheModuleCleanup(CPdev* pdev) {
  CGlyphCache*& cache = pdev->adapter->glyphCache;
  if (!cache || !IsSolePdev(pdev)) return;
  // May be null when GlyphCacheModuleInit got only halfway.
  if (CSmoothText* smooth = cache->smooth) {
    smooth->glyphs.FreeMemory();
    smooth->coverage.FreeMemory();
    delete smooth;
  }
  cache->FreeMemory();
  delete cache;
  cache = nullptr;
}

void PdevNotifyMembersModeChange(CPdev* pdev, BOOL enable) {
  // Other devices of the board go on writing.
  if (!enable)
    for (CPdev* other = pdev->next; other != pdev; other = other->next)
      if (other->draw2d->primary.allocated) return;
  CGlyphCache* cache = pdev->adapter->glyphCache;
  cache->SetResident(pdev, enable);
  cache->smooth->glyphs.SetResident(pdev, enable);
  cache->smooth->coverage.SetResident(pdev, enable);
}

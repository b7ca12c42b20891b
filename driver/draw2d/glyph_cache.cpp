/*
 * Keeps the one-bit pixels of letters in a piece of board memory that the adapter's devices share,
 * and a record of where each letter lies. FontSetMake finds or makes the set for a font and ties
 * it to the font object; GlyphAdd trims a letter, packs its bits and puts them behind the earlier
 * ones. When the room is used up, the letters of all sets are forgotten and writing begins anew.
 * Sets are counted by the font objects that hold them and may outlive the cache. FontSetMake
 * expects the device lock, while DrvDestroyFont takes it itself.
 */
#include "driver/draw2d/glyph_cache.h"

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/draw2d/device2d.h"
#include "driver/memory/slots.h"

namespace {

constexpr uint32_t kCacheBytes = 0x30000;
constexpr uint32_t kColumn = 20;
constexpr uint32_t kOneBit = 2;  // format code

void Forget(CFontGlyphSet* set) {
  // By reference, so that each list ends up null and the set can be filled again.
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
  RECTL part = {width, 0, 0, 0};
  const BYTE* row = glyph.aj;
  for (LONG y = 0; y < glyph.sizlBitmap.cy; ++y, row += pitch) {
    LONG left = width, right = 0;
    for (uint32_t i = 0; i < pitch; ++i) {
      if (!row[i]) continue;
      // For the bytes 0x00 0x18, i = 1 gives x = 8. Then 27 leading zeros less 24 make left 11,
      // and 3 trailing zeros make right 13: the pixels are 11 and 12.
      const LONG x = 8 * i;
      if (right == 0) left = x + __builtin_clz(row[i]) - 24;
      right = x + 8 - __builtin_ctz(row[i]);
    }
    if (right == 0) continue;
    if (part.bottom == 0) part.top = y;
    part.bottom = y + 1;
    if (left < part.left) part.left = left;
    if (right > part.right) part.right = right;
  }
  // Padding bits behind the last column may be set, and don't count as pixels.
  if (part.right > width) part.right = width;
  return part;
}

// The leftmost pixels are the highest bits of each byte.
void Pack(const GLYPHBITS& glyph, uint32_t pitch, const RECTL& part, uint32_t* to) {
  uint64_t gathered = 0;
  uint32_t count = 0;
  const BYTE* row = glyph.aj + part.top * pitch;
  for (LONG y = part.top; y < part.bottom; ++y, row += pitch) {
    for (LONG x = part.left; x < part.right;) {
      // Takes what is left of the byte or of the row, whichever is less. From x = 11 to 13 that is
      // 2 of 5 bits: the byte is shifted right by 3 and masked with 3. Rows follow each other
      // without padding.
      const uint32_t bits = 8 - x % 8, rest = part.right - x, taken = bits < rest ? bits : rest;
      gathered = gathered << taken | (row[x / 8] >> (bits - taken) & ((1u << taken) - 1));
      count += taken;
      x += taken;
      // Fewer than 32 bits wait before a step, which adds 8 at most, so none is lost from the 64.
      if (count < 32) continue;
      count -= 32;
      *to++ = __builtin_bswap32(static_cast<uint32_t>(gathered >> count));
    }
  }
  if (count) *to = __builtin_bswap32(static_cast<uint32_t>(gathered << (32 - count)));
}

// Only what was emptied may still be read by the engine.
uint8_t* GlyphCachePrepareWrite(CGlyphCache* cache) {
  if (cache->block->lastUse) {
    GpuResourceWaitFence(cache);
    cache->block->lastUse = 0;
  }
  return SurfaceGetAddress(cache, nullptr, FALSE, kViewAccessBoth);
}

BOOL GlyphLoadMono(GlyphRecord* record, CGlyphCache* cache, const GLYPHBITS& glyph) {
  const uint32_t pitch = (glyph.sizlBitmap.cx + 7) / 8;
  const RECTL part = GlyphTrim(glyph, pitch);
  // A letter without pixels, such as a space, counts as 1 by 1 and takes no room.
  if (part.left >= part.right) {
    record->size = 1 << 16 | 1;
    return TRUE;
  }
  // Rounded up so that the next letter begins with a whole word too: 11 by 13 are 143 bits, and
  // take 160. If a letter doesn't even fit after the flush, it is too large for the cache.
  const uint32_t width = part.right - part.left, height = part.bottom - part.top, bits = AlignUp(width * height, 32);
  if (bits >= cache->limit - cache->next) GlyphCacheFlush(cache);
  if (bits >= cache->limit - cache->next) return FALSE;
  uint8_t* memory = GlyphCachePrepareWrite(cache);
  if (!memory) return FALSE;
  Pack(glyph, pitch, part, reinterpret_cast<uint32_t*>(memory + cache->next / 8));
  DevSurfaceUnmap(cache);
  record->origin = {glyph.ptlOrigin.x + part.left, glyph.ptlOrigin.y + part.top};
  record->size = height << 16 | width;
  record->offset = cache->next;
  cache->next += bits;
  return TRUE;
}

// The one that lets go last takes the letters along.
void Release(CFontGlyphSet* set) {
  if (__atomic_sub_fetch(&set->references, 1, __ATOMIC_ACQ_REL)) return;
  if (set->cache) {
    CFontGlyphSet** link = &set->cache->sets;
    while (*link != set) link = &(*link)->next;
    *link = set->next;
  }
  Forget(set);
  delete set;
}

BOOL IsCacheable(FONTOBJ* font) {
  constexpr ULONG kLargest = 4096, kLargestSmooth = 8192;  // bytes
  FONTINFO info = {};
  FONTOBJ_vGetInfo(font, sizeof(info), &info);
  return (info.cjMaxGlyph1 && info.cjMaxGlyph1 <= kLargest) || (info.cjMaxGlyph4 && info.cjMaxGlyph4 <= kLargestSmooth);
}

}  // namespace

CGlyphCache::CGlyphCache(CPdev* pdev) : adapter(pdev->adapter), limit(8 * kCacheBytes) {
  LayoutSetWidthFormat(&layout, SurfaceAlignUnit(), Tiling::Buffer, kOneBit, 0);
  LayoutSetHeightDepth(&layout, 1, 1);
  layout.linearBytes = kCacheBytes;
  layout.chipWord = pdev->chipWord;
  layout.SetSpace(AddressSpace::Local);
  request.kind = MemoryKind::LocalWindowed;
  request.column = kColumn;
  request.head = pdev->headIndex;
  request.size = SurfaceLayoutSize(layout, 1);
  request.alignment = SurfaceBaseAlignment(layout, 1);
  request.layout = layout;
}

CGlyphCache::~CGlyphCache() {
  while (CFontGlyphSet* set = sets) {
    // Font objects may still hold the set. Without its cache, its last release looks for no list.
    sets = set->next;
    Forget(set);
    set->cache = nullptr;
  }
}

uint32_t CGlyphCache::AllocateMemory(CVidMemLayout* memory) {
  if (allocated) return TRUE;
  if (!CEngineMemory::AllocateMemory(memory)) return FALSE;
  uint8_t* bits = SurfaceGetAddress(this, nullptr, FALSE, kViewAccessBoth);
  if (!bits) {
    FreeMemory(1);
    return FALSE;
  }
  *reinterpret_cast<uint32_t*>(bits) = 0;
  DevSurfaceUnmap(this);
  return TRUE;
}

void CGlyphCache::OnRelease() {
  // Comes before the base class, since a flush does nothing without a block.
  GlyphCacheFlush(this);
  CEngineMemory::OnRelease();
}

void GlyphCacheFlush(CGlyphCache* cache) {
  if (!cache->block) return;
  // Makes the next write wait, as the engine may still read letters whose room is given out again.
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
  while (set && set->font != font->iUniq) set = set->next;
  if (!set) {
    if (!(set = new CFontGlyphSet)) return nullptr;
    set->cache = cache;
    set->next = cache->sets;
    set->font = font->iUniq;
    cache->sets = set;
  }
  __atomic_add_fetch(&set->references, 1, __ATOMIC_RELAXED);
  font->pvConsumer = set;
  return set;
}

const GlyphRecord* GlyphAdd(CFontGlyphSet* set, const GLYPHPOS& glyph) {
  auto* record = new GlyphRecord;
  if (!record) return nullptr;
  // Loading may flush the cache and delete all linked records. So the new one is linked only
  // afterwards, and a record that was got earlier must not be used after this call.
  if (!GlyphLoadMono(record, set->cache, *glyph.pgdf->pgb)) {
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
  if (!cache) cache = new CGlyphCache(pdev);
  return cache != nullptr;
}

void GlyphCacheModuleCleanup(CPdev* pdev) {
  CGlyphCache*& cache = pdev->adapter->glyphCache;
  // The devices of a board share the cache, so it stays until the last of them goes.
  if (!cache || !IsSolePdev(pdev)) return;
  cache->FreeMemory(1);
  delete cache;
  cache = nullptr;
}

// When a mode is given up, the ring of devices is walked, and the memory stays if another has its
// primary surface.
void PdevNotifyMembersModeChange(CPdev* pdev, BOOL enable) {
  // Other devices of the board go on writing.
  if (!enable)
    for (CPdev* other = pdev->next; other != pdev; other = other->next)
      if (other->draw2d->primary.allocated) return;
  pdev->adapter->glyphCache->SetResident(pdev, enable);
}

/*
 * Turns monochrome masks and colour bitmaps into the bit planes that the display heads read, and
 * caches them in video memory. ShapeCacheLookup finds an image by its keys or frees a slot;
 * PointerImageFromMask or PointerImageFromColours then fills the slot's rows, HwPointerDoubleImage
 * may enlarge them, and PointerImageWrite copies them out. The memory has one room more than there
 * are images. A new or newly cut image goes to this spare room, so that the one a head may still
 * be reading isn't overwritten.
 */
#include "driver/draw2d/pointer/pointer_images.h"

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/display/palette.h"
#include "driver/memory/slots.h"

namespace {

constexpr uint32_t kColumn = 20, kSide = kPointerSize;
constexpr uint32_t kMonoCode = 5, kColourCode = 4;  // format codes

// Rows of up to 64 pixels, to and fro: bitmaps begin each byte with its highest bit, here the leftmost pixel is the
// lowest.
uint64_t ReverseBytes(uint64_t bits) {
  // Swaps the halves of each byte, then the pairs of bits, then the neighbours: 0x80 becomes 0x08,
  // then 0x02 and at last 0x01.
  bits = (bits >> 4 & 0x0F0F0F0F0F0F0F0F) | (bits & 0x0F0F0F0F0F0F0F0F) << 4;
  bits = (bits >> 2 & 0x3333333333333333) | (bits & 0x3333333333333333) << 2;
  return (bits >> 1 & 0x5555555555555555) | (bits & 0x5555555555555555) << 1;
}
// A shift by 64 is undefined, so a full row is a case of its own; a count of 10 gives 0x3FF.
uint64_t FirstColumns(int32_t count) { return count >= 64 ? ~0ull : count <= 0 ? 0 : (1ull << count) - 1; }

uint64_t MaskRow(const SURFOBJ& mask, int32_t y) {
  uint64_t bits = 0;
  const auto* row = static_cast<const uint8_t*>(mask.pvScan0) + y * mask.lDelta;
  const LONG width = mask.sizlBitmap.cx;
  // Reads no more bytes than the width needs, and at most 8. A width of 10 takes 2 bytes, and the
  // 6 bits of padding are cleared below.
  MemCopyBytes(&bits, row, width < LONG(kSide) ? (width + 7) / 8 : sizeof(bits));
  return ReverseBytes(bits) & FirstColumns(width);
}

void PutRow(uint32_t* pair, uint64_t bits) {
  pair[0] = static_cast<uint32_t>(bits);
  pair[1] = static_cast<uint32_t>(bits >> 32);
}
uint64_t RowOf(const uint32_t* pair) { return pair[0] | uint64_t{pair[1]} << 32; }

// A bit for each plane.
void PutPixel(PointerImage* image, POINTL at, uint32_t bits, uint32_t planes) {
  for (uint32_t plane = 0; plane < planes; ++plane) {
    // A plane has two words in each row: x = 40 in plane 1 is bit 8 of word 3.
    uint32_t& word = image->rows[at.y][2 * plane + at.x / 32];
    const uint32_t mask = 1u << at.x % 32;
    word = bits >> plane & 1 ? word | mask : word & ~mask;
  }
}

// ---- Colours --------------------------------------------------------------------------------------------------------

constexpr uint32_t kLastLevel = 5;
constexpr uint32_t kFixedColours[16] = {0x000000, 0x800000, 0x008000, 0x808000, 0x000080, 0x800080, 0x008080, 0xC0C0C0,
                                        0x808080, 0xFF0000, 0x00FF00, 0xFFFF00, 0x0000FF, 0xFF00FF, 0x00FFFF, 0xFFFFFF};

uint32_t NearestFixed(uint32_t colour) {
  uint32_t best = ~0u, nearest = 0;
  for (uint32_t fixed : kFixedColours) {
    uint32_t distance = 0;
    for (uint32_t shift = 0; shift < 24; shift += 8) {
      const int32_t difference =
          static_cast<int32_t>(colour >> shift & 0xFF) - static_cast<int32_t>(fixed >> shift & 0xFF);
      distance += difference * difference;
    }
    // On a tie the earlier entry of the table stays.
    if (distance >= best) continue;
    best = distance;
    nearest = fixed;
  }
  return nearest;
}

// Each level leaves fewer bits of a channel, and repeats them below.
uint32_t Reduce(uint32_t colour, uint32_t level) {
  switch (level) {
    case 0: return colour;
    case 1: return (colour & 0xF8F8F8) | (colour >> 5 & 0x070707);
    case 2: return (colour & 0xF0F0F0) | (colour & 0xF0F0F0) >> 4;
    case 3: {
      const uint32_t top = colour & 0xE0E0E0;
      // Three bits fill eight: 0xA0 gets 0x10 and becomes 0xB0, whose shift by 3 gives 0x16,
      // together 0xB6.
      return top | (top | (top >> 3 & 0x181818)) >> 3;
    }
    case 4: {
      const uint32_t top = (colour & 0xC0C0C0) | (colour & 0xC0C0C0) >> 2;
      return top | top >> 4;
    }
    default: return NearestFixed(colour);
  }
}

uint32_t From565(uint32_t pixel) {
  const uint32_t red = pixel >> 11 & 31, green = pixel >> 5 & 63, blue = pixel & 31;
  return (red << 3 | red >> 2) << 16 | (green << 2 | green >> 4) << 8 | (blue << 3 | blue >> 2);
}

uint32_t FromIndex(const CPdev* pdev, uint32_t index) {
  const VIDEO_CLUTDATA& entry = pdev->palette->colours.LookupTable[index & 0xFF];
  return entry.Red << 16 | entry.Green << 8 | entry.Blue;
}

uint32_t FromTable(const CPdev* pdev, const XLATEOBJ* xlate, uint32_t index) {
  // Without a table the index goes straight to the device's palette. With one, the table gives a
  // pixel in the display's own format, which has still to be decoded; an index past its end counts
  // as pixel 0.
  if (!xlate || !(xlate->flXlate & XO_TABLE)) return FromIndex(pdev, index);
  const uint32_t pixel = index < xlate->cEntries ? xlate->pulXlate[index] : 0;
  return pdev->bitsPerPixel == 8    ? FromIndex(pdev, pixel)
         : pdev->bitsPerPixel == 16 ? From565(pixel)
                                    : pixel & 0xFFFFFF;
}

// With the alpha channel on top, where there is one.
uint32_t ColourAt(const CPdev* pdev, const SURFOBJ& surface, const XLATEOBJ* xlate, int32_t x, int32_t y) {
  const auto* row = static_cast<const uint8_t*>(surface.pvScan0) + y * surface.lDelta;
  switch (surface.iBitmapFormat) {
    case BMF_8BPP: return FromTable(pdev, xlate, row[x]);
    case BMF_16BPP: return From565(reinterpret_cast<const uint16_t*>(row)[x]);
    case BMF_24BPP: return row[3 * x] | row[3 * x + 1] << 8 | row[3 * x + 2] << 16;
    default: return reinterpret_cast<const uint32_t*>(row)[x];
  }
}

enum class Outcome { Done, Impossible, TooManyColours };

Outcome HwPointerBuildIndexImage(CPdev* pdev, PointerImage* image, const SURFOBJ* mask, const SURFOBJ& colour,
                                 SIZEL size, const XLATEOBJ* xlate, const PointerColourRules& rules, uint32_t level) {
  constexpr uint32_t kOpaque = 31;
  // The attempt at the level before may have left pixels here, so each one starts from nothing.
  // Black takes entry 0 in advance, which leaves room for 14 other colours.
  MemFill(image->rows, 0, sizeof(image->rows));
  image->colours[0] = 0;
  image->colourCount = 1;
  for (int32_t y = 0; y < size.cy; ++y) {
    const uint64_t kept = mask ? MaskRow(*mask, y) : 0;
    for (int32_t x = 0; x < size.cx; ++x) {
      const uint32_t pixel = ColourAt(pdev, colour, xlate, x, y);
      uint32_t rgb = pixel & 0xFFFFFF, alpha = kOpaque, inverts = 0;
      if (!mask) {
        const uint32_t opacity = pixel >> 24;
        // Only black may be partly transparent; another colour would need a blend that this form
        // doesn't have.
        if (rgb && opacity != 0 && opacity != 255) return Outcome::Impossible;
        // Eight bits become five: 255 gives 31, and an opacity below 8 gives 0, which is skipped
        // as transparent.
        alpha = opacity >> 3;
      } else if (kept >> x & 1) {
        // An AND bit of 1 keeps the screen: with black the pixel is transparent, with another
        // colour it inverts. This is decided before Reduce, which may turn a dark colour into
        // black.
        inverts = rgb != 0;
        if (!inverts) alpha = 0;
        else if (rules.cannotInvert) return Outcome::Impossible;
      }
      if (!alpha) continue;

      rgb = Reduce(rgb, level);
      uint32_t index = 0;
      while (index < image->colourCount && image->colours[index] != rgb) ++index;
      // The search gets this far only when the colour is new and all 15 entries are taken.
      if (index == PointerImage::kMostColours) return Outcome::TooManyColours;
      if (index == image->colourCount) image->colours[image->colourCount++] = rgb;
      POINTL at = {x, y};
      TurnPoint(&at, size, rules.rotation);
      PutPixel(image, at, index << kPlaneIndex | alpha << kPlaneAlpha | inverts << kPlaneInvert, kColourPlanes);
    }
  }
  return Outcome::Done;
}

}  // namespace

// ---- Images ---------------------------------------------------------------------------------------------------------

void TurnPoint(POINTL* point, SIZEL size, uint32_t rotation) {
  // `size` is that of the picture before the turn. In one of 32 x 16, the point (0, 0) goes to
  // (15, 0), (31, 15) and (0, 31) for rotations 1, 2 and 3. Values other than 1 to 5 leave the
  // point alone.
  const LONG x = point->x, y = point->y, right = size.cx - 1, bottom = size.cy - 1;
  switch (rotation) {
    case 1: *point = {bottom - y, x}; break;
    case 2: *point = {right - x, bottom - y}; break;
    case 3: *point = {y, right - x}; break;
    case 4: *point = {right - x, y}; break;
    case 5: *point = {x, bottom - y}; break;
  }
}

void PointerImageFromMask(PointerImage* image, const SURFOBJ& mask, SIZEL size, uint32_t rotation) {
  image->colours[0] = 0;
  image->colours[1] = 0xFFFFFF;
  image->colourCount = 2;
  image->height = IsSideways(rotation) ? size.cx : size.cy;
  // XOR 0 with AND 1 leaves the screen as it is, so whatever lies outside of the mask is
  // transparent.
  for (auto& row : image->rows) {
    PutRow(&row[2 * kPlaneXor], 0);
    PutRow(&row[2 * kPlaneAnd], ~0ull);
  }
  for (int32_t y = 0; y < size.cy; ++y) {
    const uint64_t xorBits = MaskRow(mask, size.cy + y), andBits = MaskRow(mask, y);
    for (int32_t x = 0; x < size.cx; ++x) {
      POINTL at = {x, y};
      TurnPoint(&at, size, rotation);
      PutPixel(image, at, (xorBits >> x & 1) << kPlaneXor | (andBits >> x & 1) << kPlaneAnd, kMonoPlanes);
    }
  }
}

BOOL PointerImageFromColours(CPdev* pdev, PointerImage* image, const SURFOBJ* mask, const SURFOBJ& colour, SIZEL size,
                             XLATEOBJ* xlate, const PointerColourRules& rules) {
  const uint32_t format = colour.iBitmapFormat;
  // Without a mask the opacity must come from the pixel's top byte, which only 32 bits have.
  if (format != BMF_32BPP && (!mask || (format != BMF_8BPP && format != BMF_16BPP && format != BMF_24BPP)))
    return FALSE;
  // FromTable reads pulXlate without a check, so the vector has to be fetched before the first
  // pixel.
  if (xlate && xlate->flXlate & XO_TABLE && !xlate->pulXlate && !XLATEOBJ_piVector(xlate)) return FALSE;
  image->height = IsSideways(rules.rotation) ? size.cx : size.cy;
  // Starts with the exact colours and builds the whole image again at each coarser level until 15
  // entries suffice. An impossible shape ends the loop at once, because fewer colours wouldn't
  // help it.
  for (uint32_t level = 0; level <= (rules.mayReduce ? kLastLevel : 0); ++level) {
    const Outcome outcome = HwPointerBuildIndexImage(pdev, image, mask, colour, size, xlate, rules, level);
    if (outcome != Outcome::TooManyColours) return outcome == Outcome::Done;
  }
  return FALSE;
}

void HwPointerDoubleImage(PointerImage* image, BOOL isMono) {
  const auto doubled = [](uint32_t bits) {
    uint64_t wide = 0;
    // Times 3 makes two neighbouring bits of one: 101 becomes 110011. Only the first word of each
    // plane is read, so the image may be at most 32 pixels wide and high.
    for (uint32_t x = 0; x < 32; ++x) wide |= uint64_t{bits >> x & 1} * 3 << 2 * x;
    return wide;
  };
  const uint32_t planes = isMono ? kMonoPlanes : kColourPlanes;
  // From the last row up, because row y is written to 2y and 2y + 1; from the top, row 1 would be
  // overwritten before it was read.
  for (uint32_t y = image->height; y--;) {
    for (uint32_t plane = 0; plane < planes; ++plane) {
      const uint64_t wide = doubled(image->rows[y][2 * plane]);
      PutRow(&image->rows[2 * y + 1][2 * plane], wide);
      PutRow(&image->rows[2 * y][2 * plane], wide);
    }
  }
  image->height *= 2;
}

BOOL PointerImageWrite(CPointerShapeCache* cache, PointerImage* image) {
  uint8_t* memory = SurfaceGetAddress(cache, nullptr, FALSE, kViewAccessBoth);
  if (!memory) return FALSE;
  const PointerCuts& cuts = image->cuts;
  // The columns that stay visible: with 4 cut on the left and 8 on the right, these are 4 to 55.
  const uint64_t columns = cuts.IsAll() ? 0 : FirstColumns(kSide - cuts.right) & ~FirstColumns(cuts.left);
  // A room that held 64 rows gets 64 again even for a shape of 32; the other 32 are written as
  // transparent, or the old shape would show below the new one.
  const uint32_t end = image->height > image->staleRows ? image->height : image->staleRows;
  auto* row = reinterpret_cast<uint32_t*>(memory + image->offset);
  for (uint32_t y = 0; y < end; ++y, row += cache->rowBytes / 4) {
    const bool isShown =
        y < image->height && static_cast<int32_t>(y) >= cuts.top && static_cast<int32_t>(y) < LONG(kSide) - cuts.bottom;
    const uint64_t shown = isShown ? columns : 0;
    const uint32_t* from = image->rows[y];
    if (cache->isMono) {
      // Transparent is XOR 0 with AND 1 here, but zero in all planes for colours, hence the
      // different masks.
      PutRow(&row[2 * kPlaneXor], RowOf(&from[2 * kPlaneXor]) & shown);
      PutRow(&row[2 * kPlaneAnd], RowOf(&from[2 * kPlaneAnd]) | ~shown);
      continue;
    }
    for (uint32_t plane = 0; plane < kColourPlanes; ++plane)
      PutRow(&row[2 * plane], RowOf(&from[2 * plane]) & shown);
  }
  image->staleRows = image->height;
  DevSurfaceUnmap(cache);
  return TRUE;
}

namespace {

// The count of stale rows belongs to the room and not to the shape, so it moves with the offset. A
// second call undoes the first.
void TakeSpareRoom(CPointerShapeCache* cache, PointerImage* image) {
  const uint32_t offset = image->offset, staleRows = image->staleRows;
  image->offset = cache->spareOffset;
  image->staleRows = cache->spareStaleRows;
  cache->spareOffset = offset;
  cache->spareStaleRows = staleRows;
}

}  // namespace

BOOL PointerImageCut(CPointerShapeCache* cache, PointerImage* image, const PointerCuts& cuts) {
  const PointerCuts before = image->cuts;
  image->cuts = cuts;
  TakeSpareRoom(cache, image);
  // The image has a new offset after this, and its former room is the spare one. The head has to
  // be given the new offset before another cut or a new image writes to the old room. On failure,
  // cuts and rooms go back to what they were.
  if (PointerImageWrite(cache, image)) return TRUE;
  image->cuts = before;
  TakeSpareRoom(cache, image);
  return FALSE;
}

// ---- Caches ---------------------------------------------------------------------------------------------------------

CPointerShapeCache::CPointerShapeCache(const CPdev* pdev, BOOL isMono)
    : isMono(isMono),
      rowBytes(isMono ? kMonoPointerRowBytes : kColourPointerRowBytes),
      images(static_cast<PointerImage*>(DevAlloc(kImages * sizeof(PointerImage)))) {
  LayoutSetWidthFormat(&layout, SurfaceAlignUnit(), Tiling::Buffer, isMono ? kMonoCode : kColourCode, 0);
  LayoutSetHeightDepth(&layout, 1, 1);
  // Seven rooms for six images: the images begin with rooms 0 to 5, and the last one is spare.
  layout.linearBytes = (kImages + 1) * ImageBytes();
  layout.chipWord = pdev->chipWord;
  layout.SetSpace(AddressSpace::Local);
  request.kind = MemoryKind::LocalWindowed;
  request.column = kColumn;
  request.head = pdev->headIndex;
  request.size = SurfaceLayoutSize(layout, 1);
  request.alignment = SurfaceBaseAlignment(layout, 1);
  request.layout = layout;
  if (!images) return;
  for (uint32_t i = 0; i < kImages; ++i) images[i].offset = i * ImageBytes();
  spareOffset = kImages * ImageBytes();
}

uint32_t CPointerShapeCache::AllocateMemory(CVidMemLayout* memory) {
  if (allocated) return TRUE;
  if (!CEngineMemory::AllocateMemory(memory)) return FALSE;
  // New memory holds none of the cached images, so their keys must go. Memory that was there
  // already keeps them.
  ShapeCacheReset(this);
  return TRUE;
}

PointerImage* ShapeCacheLookup(CPointerShapeCache* cache, uint32_t key1, uint32_t key2, BOOL* isHit) {
  *isHit = TRUE;
  // A key of 0 matches nothing, so that slots without keys aren't taken for a hit.
  if (key1 && key2)
    for (uint32_t i = 0; i < CPointerShapeCache::kImages; ++i)
      if (PointerImage& image = cache->images[i]; image.keys[0] == key1 && image.keys[1] == key2) return &image;
  *isHit = FALSE;
  // The slots are taken in turn; a hit doesn't make an image younger.
  PointerImage* image = &cache->images[cache->next];
  cache->next = (cache->next + 1) % CPointerShapeCache::kImages;
  // The keys stay 0 until the caller sets them, so an image whose making fails isn't found later.
  image->keys[0] = image->keys[1] = 0;
  image->cuts = {};
  TakeSpareRoom(cache, image);
  return image;
}

void ShapeCacheReset(CPointerShapeCache* cache) {
  for (uint32_t i = 0; i < CPointerShapeCache::kImages; ++i) {
    cache->images[i].keys[0] = cache->images[i].keys[1] = 0;
    // What the room holds is unknown now, so the next write has to cover it to the last row.
    cache->images[i].staleRows = kSide;
  }
  cache->spareStaleRows = kSide;
}

/*
 * Converts pixels to colours of ten bits a channel and back, and builds the translations between
 * two palettes. A palette prepares its channels and deep colours once, in its constructor; a
 * translation then asks both palettes to fill a table, or does without one where the source has
 * bit fields or the pixels are the same. Serial numbers from two global counters tell palettes and
 * translations apart, and the per-thread cache of nearest colours depends on those of the
 * palettes. The driver entry points at the end hand these objects out and copy their colours.
 */
#include "host/engine/colours.h"

#include <algorithm>
#include <atomic>
#include <bit>

#include "host/engine/inside.h"

namespace host {

// The bits of a mask must be adjacent, since their count serves as the width: 0x07E0 gives shift 5
// and 6 bits. An empty mask gives shift 32, which is why the methods below test for 0 bits before
// they shift.
Channel::Channel(uint32_t mask) : shift(std::countr_zero(mask)), bits(std::popcount(mask)) {}

uint32_t Channel::Widen(uint32_t pixel) const {
  if (bits == 0) return 0;
  uint32_t value = pixel >> shift & ((1u << bits) - 1);
  if (bits >= 10) return value >> (bits - 10);
  // The top bits are repeated below, so that full stays full: 31 in five bits becomes 992 | 31 =
  // 1023, and 16 becomes 528.
  if (bits >= 5) return value << (10 - bits) | value >> (2 * bits - 10);
  // Below five bits one repetition can't fill ten, so the value is scaled: 1 of 1 bit gives 1023,
  // 1 of 2 bits gives 341.
  return value * 1023 / ((1u << bits) - 1);
}

// Undoes Widen exactly for channels of up to ten bits: 528 comes back as 16 in five bits.
uint32_t Channel::Narrow(uint32_t value) const {
  if (bits == 0) return 0;
  return (bits >= 10 ? value << (bits - 10) : value >> (10 - bits)) << shift;
}

uint32_t Channel::Round(uint32_t value) const {
  if (bits == 0) return 0;
  // 511 is half of the divisor. In five bits 17 gives (17 * 31 + 511) / 1023 = 1, where Narrow
  // cuts it to 0.
  return (value * ((1u << bits) - 1) + 511) / 1023 << shift;
}

namespace {

// Both are incremented before use, so 0 is left over: for trivial translations and for unused
// entries of the cache in Nearest.
std::atomic<uint32_t> lastPalette = 0, lastTranslation = 0;

// The same result as Channel::Widen for eight bits, so a palette entry and a bit field of equal
// value give equal deep colours: 0x80 becomes 514 in both.
constexpr uint32_t WidenByte(uint32_t value) { return value << 2 | value >> 6; }

// Red is lowest here: entry 1 is dark red and entry 12 is blue.
constexpr Rgb kVga[16] = {0x000000, 0x000080, 0x008000, 0x008080, 0x800000, 0x800080, 0x808000, 0x808080,
                          0xC0C0C0, 0x0000FF, 0x00FF00, 0x00FFFF, 0xFF0000, 0xFF00FF, 0xFFFF00, 0xFFFFFF};

}  // namespace

// The palettes are built at the first call and last until the program ends, so callers may keep
// the references.
const HPALETTE_& UsualPalette(ULONG format) {
  static const HPALETTE_ mono(PAL_INDEXED, {0x000000, 0xFFFFFF}, 0, 0, 0);
  static const HPALETTE_ vga(PAL_INDEXED, {kVga, kVga + 16}, 0, 0, 0);
  static const HPALETTE_ grey = [] {
    std::vector<Rgb> levels(256);
    for (uint32_t i = 0; i < 256; ++i) levels[i] = MakeRgb(i, i, i);
    return HPALETTE_(PAL_INDEXED, levels, 0, 0, 0);
  }();
  static const HPALETTE_ high(PAL_BITFIELDS, {}, 0xF800, 0x07E0, 0x001F);
  static const HPALETTE_ full(PAL_BGR, {}, 0, 0, 0);
  switch (format) {
    case BMF_1BPP:
      return mono;
    case BMF_4BPP:
      return vga;
    case BMF_8BPP:
      return grey;
    case BMF_16BPP:
      return high;
    default:
      return full;
  }
}

const HPALETTE_& PaletteOf(const SURFOBJ& surface) {
  if (surface.hsurf && surface.hsurf->palette) return *surface.hsurf->palette;
  // A device's palette describes its own format only: a bitmap with 1 bit per pixel on a device
  // with 32 falls through to the usual black and white.
  if (surface.hdev && surface.hdev->palette && surface.iBitmapFormat == surface.hdev->format)
    return *surface.hdev->palette;
  return UsualPalette(surface.iBitmapFormat);
}

// ---- Translations ---------------------------------------------------------------------------------------------------

Translation::Translation(const HPALETTE_& from, const HPALETTE_& to, ULONG flags, std::vector<ULONG> entries)
    : XLATEOBJ{}, from(&from), to(&to), table(std::move(entries)) {
  // Each translation that changes pixels gets a number of its own; 0 marks those that change
  // nothing.
  iUniq = flags & XO_TRIVIAL ? 0 : ++lastTranslation;
  flXlate = flags;
  iSrcType = from.IsIndexed() ? PAL_INDEXED : PAL_BITFIELDS;
  iDstType = to.IsIndexed() ? PAL_INDEXED : PAL_BITFIELDS;
  cEntries = table.size();
  // Points into this object's own table, which must not be resized afterwards. The palettes are
  // held by address too and must outlive the translation.
  pulXlate = table.empty() ? nullptr : table.data();
}

Translation::Translation(const HPALETTE_& from, const HPALETTE_& to)
    : Translation(from, to,
                  from.HasSamePixels(to) ? XO_TRIVIAL
                  : from.IsIndexed()     ? XO_TABLE
                                         : 0,
                  [&] {
                    // Bit fields have no colours to list, so the table stays empty and pulXlate
                    // null; such pixels have to go through `from` and `to`.
                    std::vector<ULONG> entries;
                    if (!from.HasSamePixels(to))
                      for (Rgb colour : from.colours) entries.push_back(to.PixelOfRgb(colour));
                    return entries;
                  }()) {}

std::unique_ptr<Translation> Translation::ToMono(const HPALETTE_& from, Rgb background) {
  const HPALETTE_& to = UsualPalette(BMF_1BPP);
  uint32_t pixel = from.PixelOfRgb(background);
  // Without a table of colours the one entry is the source pixel that becomes 1. The constructor
  // is private, so make_unique can't be used.
  if (!from.IsIndexed()) return std::unique_ptr<Translation>(new Translation(from, to, XO_TO_MONO, {pixel}));
  std::vector<ULONG> entries;
  // Compares colours, not indices, so that duplicates match as well: for black, white, white and a
  // white background the entries are 0, 1, 1.
  for (Rgb colour : from.colours) entries.push_back(colour == from.colours[pixel]);
  return std::unique_ptr<Translation>(new Translation(from, to, XO_TO_MONO | XO_TABLE, std::move(entries)));
}

std::unique_ptr<Translation> Translation::FromMono(const HPALETTE_& to, Rgb zero, Rgb one) {
  return std::unique_ptr<Translation>(
      new Translation(UsualPalette(BMF_1BPP), to, XO_TABLE, {to.PixelOfRgb(zero), to.PixelOfRgb(one)}));
}

}  // namespace host

using namespace host;

// ---- Palettes -------------------------------------------------------------------------------------------------------

HPALETTE_::HPALETTE_(ULONG mode, std::vector<Rgb> entries, ULONG red, ULONG green, ULONG blue)
    : PALOBJ{}, colours(std::move(entries)), masks{red, green, blue}, serial_(++lastPalette) {
  // These two modes have fixed masks, whatever the caller passed.
  if (mode == PAL_RGB) masks = {0x0000FF, 0x00FF00, 0xFF0000};
  if (mode == PAL_BGR) masks = {0xFF0000, 0x00FF00, 0x0000FF};
  for (uint32_t i = 0; i < 3; ++i) channels[i] = Channel(masks[i]);
  isGrey_ = IsIndexed();
  for (Rgb& colour : colours) {
    // The shifts by 16 here and in Nearest rely on the top byte being clear, and so does the
    // comparison in HasSamePixels.
    colour &= 0xFFFFFF;  // flags lie above
    uint32_t red = colour & 0xFF, green = colour >> 8 & 0xFF, blue = colour >> 16;
    deep_.push_back(MakeDeep(WidenByte(red), WidenByte(green), WidenByte(blue)));
    isGrey_ &= red == green && green == blue;
  }
}

Deep HPALETTE_::DeepOf(uint32_t pixel) const {
  // An index beyond the palette reads as black.
  if (IsIndexed()) return pixel < deep_.size() ? deep_[pixel] : 0;
  return MakeDeep(channels[0].Widen(pixel), channels[1].Widen(pixel), channels[2].Widen(pixel));
}

uint32_t HPALETTE_::PixelOf(Deep colour) const {
  if (IsIndexed()) return Nearest(colour);
  return channels[0].Narrow(colour >> 20) | channels[1].Narrow(colour >> 10 & 1023) | channels[2].Narrow(colour & 1023);
}

uint32_t HPALETTE_::RoundedPixel(Deep colour) const {
  if (IsIndexed()) return Nearest(colour);
  return channels[0].Round(colour >> 20) | channels[1].Round(colour >> 10 & 1023) | channels[2].Round(colour & 1023);
}

Rgb HPALETTE_::RgbOf(uint32_t pixel) const {
  Deep colour = DeepOf(pixel);
  // Keeps the upper eight of ten bits, which gives back the very byte that WidenByte was given.
  return MakeRgb(colour >> 22, colour >> 12 & 0xFF, colour >> 2 & 0xFF);
}

uint32_t HPALETTE_::PixelOfRgb(Rgb colour) const {
  return PixelOf(MakeDeep(WidenByte(colour & 0xFF), WidenByte(colour >> 8 & 0xFF), WidenByte(colour >> 16 & 0xFF)));
}

uint32_t HPALETTE_::Nearest(Deep colour) const {
  // Pictures ask for the same colours again and again.
  struct Answer {
    uint32_t serial;
    Deep colour;
    uint32_t index;
  };
  thread_local std::array<Answer, 2048> answers;
  // Each colour has one place, and a newcomer simply replaces what was there. The serial rather
  // than the address identifies the palette, so a new one at an old address finds no stale
  // answers. Colours must therefore not change after construction.
  Answer& answer = answers[(colour * 0x9E3779B1u >> 16 ^ serial_) % answers.size()];
  if (answer.serial == serial_ && answer.colour == colour) return answer.index;

  int32_t red = colour >> 22, green = colour >> 12 & 0xFF, blue = colour >> 2 & 0xFF;
  // The weights add up to 1024, so white stays 255, while pure red becomes 306 * 255 >> 10 = 76.
  if (isGrey_) red = green = blue = (306 * red + 601 * green + 117 * blue) >> 10;
  uint32_t best = 0, distance = UINT32_MAX;
  // Stops at an exact match. Among equally near colours the lowest index wins.
  for (uint32_t i = 0; i < colours.size() && distance; ++i) {
    int32_t r = red - int32_t(colours[i] & 0xFF), g = green - int32_t(colours[i] >> 8 & 0xFF);
    int32_t b = blue - int32_t(colours[i] >> 16);
    uint32_t d = r * r + g * g + b * b;
    if (d < distance) best = i, distance = d;
  }
  answer = {serial_, colour, best};
  return best;
}

extern "C" {

HPALETTE DDICALL EngCreatePalette(ULONG iMode, ULONG cColors, ULONG* pulColors, ULONG flRed, ULONG flGreen,
                                  ULONG flBlue) {
  bool isIndexed = iMode == PAL_INDEXED;
  // An indexed palette needs at least one colour, since IsIndexed goes by the list not being
  // empty.
  if (isIndexed ? !pulColors || cColors == 0 || cColors > 256 : iMode > PAL_BGR) return nullptr;
  if (Refused()) return nullptr;
  std::vector<Rgb> colours;
  if (isIndexed) colours.assign(pulColors, pulColors + cColors);
  auto* palette = new HPALETTE_(iMode, std::move(colours), flRed, flGreen, flBlue);
  Lend(Lent::Palette, palette);
  return palette;
}

BOOL DDICALL EngDeletePalette(HPALETTE hpal) {
  Return(Lent::Palette, hpal, "EngDeletePalette");
  delete hpal;
  return TRUE;
}

ULONG DDICALL PALOBJ_cGetColors(PALOBJ* ppalo, ULONG iStart, ULONG cColors, ULONG* pulColors) {
  auto& colours = static_cast<HPALETTE_*>(ppalo)->colours;
  if (iStart >= colours.size()) return 0;
  // With 16 colours, a start of 10 and a wish for 10, six are copied. Palettes of bit fields have
  // none and have returned 0 above.
  cColors = std::min<ULONG>(cColors, colours.size() - iStart);
  std::copy_n(colours.begin() + iStart, cColors, pulColors);
  return cColors;
}

// Null for a translation without a table.
ULONG* DDICALL XLATEOBJ_piVector(XLATEOBJ* pxlo) { return pxlo->pulXlate; }

ULONG DDICALL XLATEOBJ_cGetPalette(XLATEOBJ* pxlo, ULONG iPal, ULONG cPal, ULONG* pPal) {
  if (iPal != XO_SRCPALETTE && iPal != XO_DESTPALETTE) return 0;
  auto* translation = static_cast<Translation*>(pxlo);
  auto& colours = (iPal == XO_SRCPALETTE ? translation->from : translation->to)->colours;
  // pPal must have room for the smaller of cPal and the palette's size; the return value tells how
  // many were written.
  cPal = std::min<ULONG>(cPal, colours.size());
  std::copy_n(colours.begin(), cPal, pPal);
  return cPal;
}

}  // extern "C"

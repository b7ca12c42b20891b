// How pixels stand for colours, and the way from one kind of pixel to another.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/ddi.h"

namespace host {

// Colours with ten bits for each channel, red in bits 20-29: no format of the engine has more.
using Deep = uint32_t;
constexpr Deep MakeDeep(uint32_t red, uint32_t green, uint32_t blue) { return red << 20 | green << 10 | blue; }

// Colours as applications name them: red lowest.
using Rgb = uint32_t;
constexpr Rgb MakeRgb(uint32_t red, uint32_t green, uint32_t blue) { return red | green << 8 | blue << 16; }

struct Channel {
  constexpr Channel() = default;
  explicit Channel(uint32_t mask);
  uint32_t Widen(uint32_t pixel) const;   // to ten bits: a narrow value is repeated
  uint32_t Narrow(uint32_t value) const;  // from ten bits, cut
  uint32_t Round(uint32_t value) const;   // from ten bits, to the nearest
  uint8_t shift = 0, bits = 0;
};

}  // namespace host

// What the pixels of a surface mean.
struct HPALETTE_ : PALOBJ {
  HPALETTE_(ULONG mode, std::vector<host::Rgb> colours, ULONG red, ULONG green, ULONG blue);

  bool IsIndexed() const { return !colours.empty(); }
  bool HasSamePixels(const HPALETTE_& other) const { return colours == other.colours && masks == other.masks; }

  host::Deep DeepOf(uint32_t pixel) const;
  uint32_t PixelOf(host::Deep colour) const;       // cut, or the nearest index
  uint32_t RoundedPixel(host::Deep colour) const;  // for results of arithmetic
  host::Rgb RgbOf(uint32_t pixel) const;
  uint32_t PixelOfRgb(host::Rgb colour) const;

  std::vector<host::Rgb> colours;
  std::array<ULONG, 3> masks;
  std::array<host::Channel, 3> channels;

 private:
  uint32_t Nearest(host::Deep colour) const;

  std::vector<host::Deep> deep_;
  bool isGrey_ = false;
  const uint32_t serial_;
};

namespace host {

// Without one of its own, a surface has its device's, or what its format usually means.
const HPALETTE_& PaletteOf(const SURFOBJ& surface);
const HPALETTE_& UsualPalette(ULONG format);

// The engine's own translations. Drivers may hand in copies of those that have a table, so that only the others may be
// taken for this.
struct Translation : XLATEOBJ {
  Translation(const HPALETTE_& from, const HPALETTE_& to);
  // From colours to one bit: what has this colour becomes 1.
  static std::unique_ptr<Translation> ToMono(const HPALETTE_& from, Rgb background);
  // From one bit to colours.
  static std::unique_ptr<Translation> FromMono(const HPALETTE_& to, Rgb zero, Rgb one);

  const HPALETTE_ *from, *to;
  std::vector<ULONG> table;

 private:
  Translation(const HPALETTE_& from, const HPALETTE_& to, ULONG flags, std::vector<ULONG> table);
};

}  // namespace host

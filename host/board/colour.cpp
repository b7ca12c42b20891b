/*
 * Converts between pixels as they lie in memory and colours of four channels from 0 to 1023. The
 * format code in bits 24 to 29 of the layout word picks the channel widths, and two flags above it
 * ask for signed channels or for red and blue exchanged. UnpackTexel builds on UnpackPixel for the
 * end colours of a block. Keys and borders use a common word instead: WordOfColour and PixelForKey
 * make it, and ColourOfWord reads it.
 */
#include "host/board/colour.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "host/board/memory.h"

namespace host::chip {

namespace {

constexpr uint32_t kExchangesRedAndBlue = 1u << 30;
constexpr uint32_t kIsSigned = 1u << 31;

// Bits of each channel, from the lowest bit of the pixel up; a channel without bits reads as 1.
struct Fields { uint8_t blue, green, red, alpha; };

// Only formats with separate channels belong here. UnpackPixel and PackPixel deal with the grey
// and single-channel ones before they ask, as an unknown code stops the board.
Fields FieldsOf(uint32_t format) {
  switch (format) {
    case 0x24: return {4, 4, 4, 4};
    case 0x25: return {4, 4, 4, 0};
    case 0x26: return {5, 5, 5, 1};
    case 0x27: return {5, 5, 5, 0};
    case 0x28: case 0x20: return {5, 6, 5, 0};
    case 0x30: case 0x32: return {8, 8, 8, 8};
    case 0x33: return {8, 8, 8, 0};
    case 0x34: return {10, 10, 10, 2};
    // Offsets into other textures, with a brightness.
    case 0x2C: return {8, 8, 0, 0};
    case 0x2D: return {5, 5, 0, 6};
    case 0x38: return {8, 8, 0, 8};
    case 0x3A: return {16, 16, 0, 0};
    default: Stop("the 3D engine has no colours of format 0x%02X", format);
  }
}

// Signed channels count from their middle.
uint32_t SignsOf(uint32_t format) {
  // Each mask holds the top bit of every signed channel, and flipping it moves zero to the middle:
  // the byte 0x80, which is -128, becomes 0, and 0 becomes 0x80. In 0x2D only the two five-bit
  // channels are signed, hence bits 4 and 9.
  switch (format) {
    case 0x2D: return 0x210;
    case 0x34: return 0xA0080200;
    case 0x38: return 0x8080;
    case 0x3A: return 0x80008000;
    default: return 0x80808080;
  }
}

bool HasTenBits(uint32_t format) { return format == 0x20 || (format >= 0x26 && format <= 0x28) || format == 0x34; }

// A narrow value is repeated until it fills ten bits.
uint32_t Widen(uint32_t value, uint32_t bits) {
  if (bits == 16) return value >> 6;
  if (bits == 8) return value << 2 | value >> 6;
  uint32_t wide = 0;
  // Copies go in from the top down, and the last one may lose its lower bits. Four bits use shifts
  // 6, 2 and -2, so 15 becomes 960 + 60 + 3 = 1023. The largest value of any width thus reaches
  // kOne.
  for (int32_t shift = 10 - static_cast<int32_t>(bits); shift > -static_cast<int32_t>(bits); shift -= bits) {
    wide |= shift >= 0 ? value << shift : value >> -shift;
  }
  return wide;
}

// Fractions count upwards, which matters before a cut: 991.3 becomes 992 and gives 31 in five
// bits, where 991 would give 30.
uint32_t Whole(double value) { return static_cast<uint32_t>(std::ceil(std::clamp(value, 0.0, kOne))); }

}  // namespace

Colour UnpackPixel(uint32_t pixel, uint32_t layout) {
  auto grey = [](uint32_t value, double alpha) {
    double level = value;
    return Colour{level, level, level, alpha};
  };
  uint32_t format = layout >> 24 & 0x3F;
  if (layout & kIsSigned) pixel ^= SignsOf(format);
  switch (format) {
    case 0x10: case 0x11: return grey(Widen(pixel & 0xFF, 8), kOne);
    case 0x12: return grey(0, Widen(pixel & 0xFF, 8));
    case 0x21: return grey(pixel >> 6 & 0x3FF, kOne);
    case 0x22: return grey(Widen(pixel & 0xFF, 8), Widen(pixel >> 8 & 0xFF, 8));
  }
  Fields fields = FieldsOf(format);
  // Each call takes its bits off the low end of pixel, so the calls below must keep the order
  // blue, green, red, alpha.
  auto take = [&](uint32_t bits) -> double {
    if (bits == 0) return kOne;
    uint32_t value = pixel & ((1u << bits) - 1);
    pixel >>= bits;
    // Narrow offsets are no brightness, whose largest value has to become 1.
    return bits == 5 && layout & kIsSigned ? value << 5 : Widen(value, bits);
  };
  Colour colour;
  colour[kBlue] = take(fields.blue);
  colour[kGreen] = take(fields.green);
  colour[kRed] = take(fields.red);
  colour[kAlpha] = take(fields.alpha);
  if (layout & kExchangesRedAndBlue) std::swap(colour[kRed], colour[kBlue]);
  return colour;
}

uint32_t PackPixel(const Colour& colour, uint32_t layout, Rounding rounding) {
  uint32_t pixel = 0, shift = 0;
  auto put = [&](Channel channel, uint32_t bits) {
    if (bits == 0) return;
    uint32_t value;
    if (rounding == Rounding::Cut) {
      value = Whole(colour[channel]) >> (10 - bits);
    } else {
      // The two roundings differ: 1000 in five bits is cut to 31, but its nearest value is 30.
      value = static_cast<uint32_t>(std::clamp(colour[channel], 0.0, kOne) * ((1u << bits) - 1) / kOne + 0.5);
    }
    pixel |= value << shift;
    shift += bits;
  };
  uint32_t format = layout >> 24 & 0x3F;
  switch (format) {
    case 0x10: case 0x11: case 0x12: put(kRed, 8); return pixel;
    // The upper bits are repeated below, so that 1023 fills all 16 bits as 0xFFFF. UnpackPixel
    // gets the same ten bits back with its shift by 6.
    case 0x21: put(kRed, 10); return pixel << 6 | pixel >> 4;
    case 0x22: put(kRed, 8); put(kAlpha, 8); return pixel;
  }
  Fields fields = FieldsOf(format);
  bool isExchanged = layout & kExchangesRedAndBlue;
  put(isExchanged ? kRed : kBlue, fields.blue);
  put(kGreen, fields.green);
  put(isExchanged ? kBlue : kRed, fields.red);
  put(kAlpha, fields.alpha);
  return pixel;
}

Colour UnpackTexel(const uint8_t* block, uint32_t layout, uint32_t x, uint32_t y) {
  enum Format : uint32_t { kDxt1 = 8, kDxt2, kDxt3, kDxt4, kDxt5 };
  const uint32_t format = layout >> 24 & 0x3F, texel = 4 * y + x;
  if (format < kDxt1 || format > kDxt5) Stop("the 3D engine has no blocks of format 0x%02X", format);
  // Two colours, and for each texel what it takes of them. Alpha stands in front.
  const uint8_t* colours = block + (format == kDxt1 ? 0 : 8);
  uint16_t ends[2];
  std::memcpy(ends, colours, sizeof(ends));
  const Colour first = UnpackPixel(ends[0], 0x28u << 24), second = UnpackPixel(ends[1], 0x28u << 24);
  const uint32_t part = colours[4 + y] >> 2 * x & 3;
  // In kDxt1 the order of the end colours selects the mode. If the first isn't greater, part 2 is
  // the middle of both and part 3 is transparent black.
  const bool hasThirds = format != kDxt1 || ends[0] > ends[1];
  if (part == 3 && !hasThirds) return {};
  const double shares[] = {0, 1, hasThirds ? 1.0 / 3 : 0.5, 2.0 / 3};
  Colour colour;
  for (uint32_t i = 0; i < 4; ++i) colour[i] = first[i] + (second[i] - first[i]) * shares[part];

  if (format == kDxt2 || format == kDxt3) {
    // Two texels share a byte, the even one in the lower half: texel 5 has the upper half of byte
    // 2.
    colour[kAlpha] = Widen(block[texel / 2] >> texel % 2 * 4 & 15, 4);
  } else if (format != kDxt1) {
    uint64_t parts;
    std::memcpy(&parts, block, sizeof(parts));
    const double from = Widen(block[0], 8), to = Widen(block[1], 8);
    // The codes of three bits follow the two end values, so texel 15 has bits 61 to 63. This
    // counts on a little-endian processor, as the block is copied straight into the integer.
    const uint32_t step = parts >> (16 + 3 * texel) & 7;
    const uint32_t steps = block[0] > block[1] ? 7 : 5;
    if (step < 2) {
      colour[kAlpha] = step ? to : from;
    } else if (step <= steps) {
      // With ends 0 and 255 there are five steps, and code 3 gives 1023 * 2 / 5 = 409.2. Codes 6
      // and 7 are left over then, and mean 0 and kOne.
      colour[kAlpha] = from + (to - from) * (step - 1) / steps;
    } else {
      colour[kAlpha] = step == 6 ? 0 : kOne;
    }
  }
  return colour;
}

uint32_t WordOfColour(const Colour& colour, uint32_t layout) {
  const bool hasTenBits = HasTenBits(layout >> 24 & 0x3F);
  uint32_t word = 0;
  for (Channel channel : {kAlpha, kRed, kGreen, kBlue}) {
    uint32_t value = Whole(colour[channel]);
    // Alpha goes in first and ends up on top. It keeps two bits beside three channels of ten,
    // which makes 32 in both forms.
    word = hasTenBits ? word << 10 | (channel == kAlpha ? value >> 8 : value) : word << 8 | value >> 2;
  }
  return word;
}

Colour ColourOfWord(uint32_t word, uint32_t layout) {
  const uint32_t format = layout >> 24 & 0x3F;
  if (format == 0x21) return UnpackPixel(word & 0xFFFF, 0x21u << 24);
  if (format == 0x3A) return UnpackPixel(word, 0x3Au << 24 | kExchangesRedAndBlue);
  return UnpackPixel(word, HasTenBits(format) ? 0x34u << 24 : 0x32u << 24);
}

uint32_t PixelForKey(uint32_t pixel, uint32_t layout) {
  // The 16 bits are kept whole here; UnpackPixel would cut them to ten, and different pixels could
  // match one key.
  if ((layout >> 24 & 0x3F) == 0x21) return pixel << 16 | 0xFFFF;
  return WordOfColour(UnpackPixel(pixel, layout), layout);
}

}  // namespace host::chip

/*
 * Converts pixels between packed bits and four floats, decodes DXT blocks, copies surfaces to and
 * from plain arrays, and compares two images. FormatOf reduces a DirectDraw format to a kind and
 * four masks, and the conversions work from these alone. Load fills in size and format before it
 * copies any rows, because ForRows and the row lengths depend on them; Store takes them from the
 * image, which must therefore fit the surface. Texel unpacks a pixel or decodes a block, as the
 * kind says.
 */
#include "tests/d3d/plain_image.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <sstream>

namespace plain {
namespace {

// The first letter lands in the lowest byte, as in a FOURCC. The last one is made unsigned before
// its shift, so that it can't run into a sign bit.
uint32_t Code(const char* name) { return name[0] | name[1] << 8 | name[2] << 16 | uint32_t(name[3]) << 24; }

// The channel as a share of its largest value: 0x400 under the mask 0x7E0 is 32 / 63. The mask
// must not be 0, which callers check.
float Part(uint32_t pixel, uint32_t mask) {
  return static_cast<float>((pixel & mask) >> std::countr_zero(mask)) /
         static_cast<float>(mask >> std::countr_zero(mask));
}
// Two's complement. With 8 bits 0xFF is -1 / 127, and 0x80 would be -128 / 127, which is cut to
// -1. The mask needs two bits or more, otherwise `most` is 0.
float SignedPart(uint32_t pixel, uint32_t mask) {
  const int bits = std::popcount(mask), most = (1 << (bits - 1)) - 1;
  int value = static_cast<int>((pixel & mask) >> std::countr_zero(mask));
  if (value > most) value -= 1 << bits;
  return std::max(-1.0f, static_cast<float>(value) / static_cast<float>(most));
}
// Rounds to the nearest step: 0.5 under 0xF800 is 0.5 * 31 + 0.5 = 16, so 0x8000. NaN becomes 0.
// It calculates in doubles because a float can't hold the largest value of a 32-bit mask.
uint32_t Bits(float value, uint32_t mask) {
  if (!mask) return 0;
  const double most = mask >> std::countr_zero(mask);
  const double part = std::isnan(value) ? 0 : std::clamp(double{value}, 0.0, 1.0);
  return static_cast<uint32_t>(part * most + 0.5) << std::countr_zero(mask);
}
uint32_t SignedBits(float value, uint32_t mask) {
  if (!mask) return 0;
  const int most = static_cast<int>(mask >> std::countr_zero(mask) >> 1);
  // The mask at the end cuts off the sign bits above the channel: -1 under 0xFF00 is -127, shifted
  // 0xFFFF8100, and leaves 0x8100.
  return static_cast<uint32_t>(std::lround(std::clamp(value, -1.0f, 1.0f) * most)) << std::countr_zero(mask) & mask;
}

// Two colours and what lies between them; in DXT1 the order of the two decides whether the last one is a hole. Alpha
// comes as it is (DXT2, 3) or in steps (DXT4, 5).
Colour FromBlock(const uint8_t* block, uint32_t code, uint32_t x, uint32_t y) {
  const bool isFirst = code == Code("DXT1");
  // Outside DXT1 the first 8 of the 16 bytes are alpha.
  const uint8_t* colours = isFirst ? block : block + 8;
  const uint32_t ends[] = {uint32_t(colours[0] | colours[1] << 8), uint32_t(colours[2] | colours[3] << 8)};
  const PixelFormat kEnd = {PixelFormat::kColour, 2, {0xF800, 0x7E0, 0x1F, 0}, 0};
  const Colour a = FromPixel(kEnd, ends[0]), b = FromPixel(kEnd, ends[1]);
  // One byte for each row, two bits for each texel, the leftmost in the lowest bits: 0xE4 gives 0,
  // 1, 2, 3 from left to right.
  const uint32_t step = colours[4 + y] >> 2 * x & 3;
  // The ends are compared as raw 16-bit numbers, and equal ones count as having a hole.
  const bool hasHole = isFirst && ends[0] <= ends[1];
  if (hasHole && step == 3) return {0, 0, 0, 0};
  // Steps 0 and 1 are the ends themselves. Step 2 lies a third of the way, or halfway where step 3
  // is the hole.
  const float way = step == 0 ? 0 : step == 1 ? 1 : hasHole ? 0.5f : step == 2 ? 1 / 3.0f : 2 / 3.0f;
  Colour colour;
  for (int i = 0; i < 3; ++i) colour[i] = a[i] + (b[i] - a[i]) * way;
  colour[3] = 1;
  if (isFirst) return colour;
  const uint32_t at = 4 * y + x;
  if (code == Code("DXT2") || code == Code("DXT3")) {
    // Four bits for each texel, the lower half of a byte first: texel 5 is in the upper half of
    // byte 2.
    colour[3] = static_cast<float>(block[at / 2] >> 4 * (at & 1) & 15) / 15;
    return colour;
  }
  uint64_t bits = 0;
  // Sixteen indices of 3 bits fill bytes 2 to 7. The upper two bytes of `bits` stay 0.
  std::memcpy(&bits, block + 2, 6);
  const uint32_t index = bits >> 3 * at & 7;
  const float from = block[0] / 255.0f, to = block[1] / 255.0f;
  // With 255 and 0 as ends there are seven steps, and index 2 gives 1 - 1 / 7. When the first end
  // isn't the larger there are five, and indices 6 and 7 stand for 0 and 1.
  const float steps = block[0] > block[1] ? 7 : 5;
  if (index < 2) colour[3] = index ? to : from;
  else if (steps == 5 && index > 5) colour[3] = index == 7;
  else colour[3] = from + (to - from) * (index - 1) / steps;
  return colour;
}

}  // namespace

Colour FromArgb(uint32_t argb) {
  return {static_cast<float>(argb >> 16 & 255) / 255, static_cast<float>(argb >> 8 & 255) / 255,
          static_cast<float>(argb & 255) / 255, static_cast<float>(argb >> 24) / 255};
}

PixelFormat FormatOf(const DDPIXELFORMAT& format) {
  PixelFormat result;
  const DWORD flags = format.dwFlags;
  // The bit count shares its place in DDPIXELFORMAT with those of depth, bump and luminance
  // formats, so this holds for them too.
  result.bytes = format.dwRGBBitCount / 8;
  if (flags & DDPF_FOURCC) {
    // A code that isn't known below keeps the kind kNone, but still differs from others by its
    // code.
    result.code = format.dwFourCC;
    result.bytes = 4;
    // Bits that no mask covers, here the uppermost, are ignored, and alpha reads as 1. Further
    // down only the first three letters are compared, so that all the DXT formats match.
    if (format.dwFourCC == D3DFMT_Q8W8V8U8) result = {PixelFormat::kBump, 4, {0xFF, 0xFF00, 0xFF0000, 0}, 0};
    else if (format.dwFourCC == D3DFMT_A2W10V10U10)
      result = {PixelFormat::kBump, 4, {0x3FF, 0xFFC00, 0x3FF00000, 0}, 0};
    else if ((format.dwFourCC & 0xFFFFFF) == (Code("DXT1") & 0xFFFFFF))
      result = {PixelFormat::kBlocks, format.dwFourCC == Code("DXT1") ? 8u : 16u, {}, format.dwFourCC};
  } else if (flags & DDPF_ZBUFFER) {
    result.kind = PixelFormat::kDepth;
    // Difference relies on the stencil being in second place.
    result.masks = {format.dwZBitMask, flags & DDPF_STENCILBUFFER ? format.dwStencilBitMask : 0, 0, 0};
  } else if (flags & (DDPF_BUMPDUDV | DDPF_BUMPLUMINANCE)) {
    result.kind = PixelFormat::kBump;
    result.masks = {format.dwBumpDuBitMask, format.dwBumpDvBitMask, 0,
                    flags & DDPF_BUMPLUMINANCE ? format.dwBumpLuminanceBitMask : 0};
  } else {
    result.kind = flags & DDPF_LUMINANCE ? PixelFormat::kLuminance : PixelFormat::kColour;
    // The field counts only when the flag says so.
    const DWORD alpha = flags & DDPF_ALPHAPIXELS ? format.dwRGBAlphaBitMask : 0;
    if (flags & DDPF_ALPHA) result.masks = {0, 0, 0, 0xFF};
    else if (flags & DDPF_LUMINANCE) result.masks = {format.dwLuminanceBitMask, 0, 0, alpha};
    else result.masks = {format.dwRBitMask, format.dwGBitMask, format.dwBBitMask, alpha};
  }
  return result;
}

std::string NameOf(const PixelFormat& format) {
  std::ostringstream name;
  name << format.bytes << " bytes of kind " << format.kind << std::hex;
  for (uint32_t mask : format.masks) name << ' ' << mask;
  return name.str();
}

Colour FromPixel(const PixelFormat& format, uint32_t pixel) {
  const auto& masks = format.masks;
  Colour colour = {0, 0, 0, 1};
  if (format.kind == PixelFormat::kBump) {
    // A bump map without a third channel gives 1 there, not 0.
    for (int i = 0; i < 3; ++i) colour[i] = masks[i] ? SignedPart(pixel, masks[i]) : 1;
  } else {
    for (int i = 0; i < 3; ++i)
      if (masks[i]) colour[i] = Part(pixel, masks[i]);
    if (format.kind == PixelFormat::kLuminance) colour[1] = colour[2] = colour[0];
  }
  if (masks[3]) colour[3] = Part(pixel, masks[3]);
  return colour;
}

uint32_t ToPixel(const PixelFormat& format, const Colour& colour) {
  uint32_t pixel = 0;
  const bool isSigned = format.kind == PixelFormat::kBump;
  for (int i = 0; i < 4; ++i)
    pixel |= isSigned && i < 3 ? SignedBits(colour[i], format.masks[i]) : Bits(colour[i], format.masks[i]);
  return pixel;
}

// For a 5-6-5 format, channels 5 (red and blue) give 0xF800 | 0x1F = 0xF81F.
uint32_t WriteMask(const PixelFormat& format, uint32_t channels) {
  if (format.kind == PixelFormat::kLuminance)
    return (channels & 1 ? format.masks[0] : 0) | (channels & 8 ? format.masks[3] : 0);
  uint32_t mask = 0;
  for (int i = 0; i < 4; ++i)
    if (channels >> i & 1) mask |= format.masks[i];
  return mask;
}

Colour Image::Texel(uint32_t x, uint32_t y, uint32_t z) const {
  if (format.kind != PixelFormat::kBlocks) return FromPixel(format, At(x, y, z));
  // Rounded up, since a block at the edge is stored whole: a width of 5 has two blocks in a row.
  const uint32_t row = (width + 3) / 4, rows = (height + 3) / 4;
  return FromBlock(&blocks[((z * rows + y / 4) * row + x / 4) * format.bytes], format.code, x % 4, y % 4);
}

namespace {

// Calls with each row of pixels or blocks of a locked surface.
template <typename Row>
bool ForRows(host::DrawSurface& surface, const Image& image, DWORD flags, Row row) {
  // `row` gets a number that runs on through the slices, and the address of that row. When the
  // lock fails it is never called; a failed unlock counts as failure too.
  host::DrawSurface::Pixels locked;
  if (surface.Lock(locked, nullptr, flags) != DD_OK) return false;
  const uint32_t rows = image.format.kind == PixelFormat::kBlocks ? (image.height + 3) / 4 : image.height;
  // The distance between slices in bytes. A flat surface has one slice and doesn't need it.
  const uint32_t slice = image.depth > 1 ? surface.Local()->lpGbl->dwBlockSizeY : 0;
  for (uint32_t z = 0; z < image.depth; ++z)
    for (uint32_t y = 0; y < rows; ++y) row(z * rows + y, locked.data + z * slice + y * locked.pitch);
  return surface.Unlock() == DD_OK;
}

}  // namespace

bool Load(host::DrawSurface& surface, Image& image) {
  const SIZEL size = surface.Size();
  image.width = size.cx;
  image.height = size.cy;
  // The lower 16 bits hold the depth, 0 for what isn't a volume, which counts as one slice.
  image.depth = std::max<uint32_t>(surface.Local()->lpSurfMore->ddsCapsEx.dwVolumeDepth & 0xFFFF, 1);
  image.format = FormatOf(surface.Format());
  const uint32_t bytes = image.format.bytes;
  if (image.format.kind == PixelFormat::kBlocks) {
    // Only the blocks themselves, without the padding that the pitch may add.
    const uint32_t row = (image.width + 3) / 4 * bytes;
    image.blocks.resize(image.depth * ((image.height + 3) / 4) * row);
    return ForRows(surface, image, DDLOCK_READONLY,
                   [&](uint32_t y, const uint8_t* from) { std::memcpy(&image.blocks[y * row], from, row); });
  }
  // Cleared first, because pixels of fewer than 4 bytes fill only the lower part of each number.
  image.pixels.assign(image.width * image.height * image.depth, 0);
  return ForRows(surface, image, DDLOCK_READONLY, [&](uint32_t y, const uint8_t* from) {
    for (uint32_t x = 0; x < image.width; ++x) std::memcpy(&image.pixels[y * image.width + x], from + x * bytes, bytes);
  });
}

bool Store(host::DrawSurface& surface, const Image& image) {
  const uint32_t bytes = image.format.bytes;
  const uint32_t row = (image.width + 3) / 4 * bytes;
  return ForRows(surface, image, 0, [&](uint32_t y, uint8_t* to) {
    if (image.format.kind == PixelFormat::kBlocks) std::memcpy(to, &image.blocks[y * row], row);
    else
      for (uint32_t x = 0; x < image.width; ++x) std::memcpy(to + x * bytes, &image.pixels[y * image.width + x], bytes);
  });
}

std::string Difference(const Image& found, const Image& expected, uint32_t steps, uint32_t spared) {
  std::ostringstream out;
  if (found.width != expected.width || found.height != expected.height || found.depth != expected.depth ||
      found.format != expected.format)
    return "another shape";
  // Blocks must be the same to the byte; `steps` and `spared` have no effect on them.
  if (found.format.kind == PixelFormat::kBlocks) return found.blocks == expected.blocks ? "" : "other blocks";
  uint32_t count = 0;
  for (size_t i = 0; i < found.pixels.size(); ++i) {
    const uint32_t a = found.pixels[i], b = expected.pixels[i];
    if (a == b || expected.IsOpen(i)) continue;
    const bool isLike = std::all_of(found.format.masks.begin(), found.format.masks.end(), [&](uint32_t mask) {
      const int shift = mask ? std::countr_zero(mask) : 0;
      // In 64 bits, so that channels of 32 bits can't wrap around.
      const int64_t difference = int64_t((a & mask) >> shift) - int64_t((b & mask) >> shift);
      const bool isStencil = found.format.kind == PixelFormat::kDepth && mask == found.format.masks[1];
      // Of one bit there is no next step.
      if (isStencil || (std::popcount(mask) == 1 && !expected.IsRounded(i))) return difference == 0;
      // Slack is a share of the whole range and concerns the first channel only: 0.001 of 24 bits
      // is about 16777 steps.
      const double slack = mask == found.format.masks[0] ? double{expected.Slack(i)} * (mask >> shift) : 0;
      // Steps of 8 bits become steps of a coarser channel, rounded up: 4 of them are (4 + 7) >> 3
      // = 1 with 5 bits. Zero stays zero.
      const int missing = std::max(8 - std::popcount(mask), 0);
      return std::abs(difference) <= ((steps + (1 << missing) - 1) >> missing) + slack;
    });
    // Counts each differing pixel, but only the first gets past here to be described.
    if (isLike || count++) continue;
    out << std::hex << a << " in place of " << b << std::dec << " at " << i % found.width << ", "
        << i / found.width % found.height;
    if (found.depth > 1) out << ", " << i / found.width / found.height;
  }
  if (count > 1) out << ", and " << count - 1 << " others";
  return count > spared ? out.str() : "";
}

}  // namespace plain

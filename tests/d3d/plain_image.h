// Pictures and textures as plain arrays, in the formats of Direct3D.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "host/engine/direct_draw.h"

namespace plain {

using Colour = std::array<float, 4>;  // red, green, blue, alpha

Colour FromArgb(uint32_t argb);

// Where the channels of a pixel are: red, green, blue and alpha; u, v, luminance and alpha; or depth and stencil.
struct PixelFormat {
  enum Kind { kNone, kColour, kLuminance, kBump, kDepth, kBlocks } kind = kNone;
  uint32_t bytes = 0;  // of a pixel, or of a block
  std::array<uint32_t, 4> masks = {};
  uint32_t code = 0;   // of compressed formats
  bool operator==(const PixelFormat&) const = default;

  bool HasAlpha() const { return kind == kBlocks || masks[3] != 0; }
};
PixelFormat FormatOf(const DDPIXELFORMAT& format);
std::string NameOf(const PixelFormat& format);

// One level of one face.
struct Image {
  uint32_t width = 0, height = 0, depth = 1;
  PixelFormat format;
  std::vector<uint32_t> pixels;  // slice by slice, row by row
  std::vector<uint8_t> blocks;   // of compressed ones, instead
  // Where rounding has decided what was drawn: these pixels may be any. Empty when there is none.
  std::vector<uint8_t> isOpen;
  // What was drawn since the pixels were loaded may lie a step beside them, and several when it is blended again.
  std::vector<uint8_t> isRounded;
  // By how much depths may differ, from 0 to 1. Empty: not at all.
  std::vector<float> slack;

  bool Contains(int64_t x, int64_t y, int64_t z = 0) const {
    return x >= 0 && y >= 0 && z >= 0 && x < width && y < height && z < depth;
  }
  uint32_t& At(uint32_t x, uint32_t y, uint32_t z = 0) { return pixels[(z * height + y) * width + x]; }
  uint32_t At(uint32_t x, uint32_t y, uint32_t z = 0) const { return pixels[(z * height + y) * width + x]; }
  size_t Index(uint32_t x, uint32_t y, uint32_t z = 0) const { return (z * height + y) * width + x; }
  bool IsOpen(size_t i) const { return !isOpen.empty() && isOpen[i]; }
  void SetOpen(size_t i, bool open) {
    if (isOpen.empty() && open) isOpen.resize(pixels.size());
    if (!isOpen.empty()) isOpen[i] = open;
  }
  bool IsRounded(size_t i) const { return !isRounded.empty() && isRounded[i]; }
  void SetRounded(size_t i) {
    if (isRounded.empty()) isRounded.resize(pixels.size());
    isRounded[i] = true;
  }
  float Slack(size_t i) const { return slack.empty() ? 0 : slack[i]; }
  void SetSlack(size_t i, float value) {
    if (slack.empty() && value > 0) slack.resize(pixels.size());
    if (!slack.empty()) slack[i] = value;
  }
  // As a texture gives it: what the format lacks is 0, alpha 1; luminance stands in all colours. Bump maps have u, v
  // and w from -1 to 1, or 1 where they have none, and luminance in the fourth place.
  Colour Texel(uint32_t x, uint32_t y, uint32_t z = 0) const;
};

// The pixel that comes nearest to a colour.
uint32_t ToPixel(const PixelFormat& format, const Colour& colour);
Colour FromPixel(const PixelFormat& format, uint32_t pixel);
// The bits of a pixel that D3DRS_COLORWRITEENABLE leaves to be written.
uint32_t WriteMask(const PixelFormat& format, uint32_t channels);

// A surface's own pixels. FALSE when it can't be locked.
bool Load(host::DrawSurface& surface, Image& image);
bool Store(host::DrawSurface& surface, const Image& image);

// The first pixel whose channels lie further apart than so many steps of 8 bits; empty when there is none. Stencils are
// the same or not. Bits that no channel has don't count, nor do open pixels, nor up to so many others.
std::string Difference(const Image& found, const Image& expected, uint32_t steps = 0, uint32_t spared = 0);

}  // namespace plain

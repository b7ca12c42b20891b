// What the engine draws by itself on applications' surfaces, in memory that it has locked.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/ddraw.h"

namespace host {

// How the pixels of a format lie in memory.
struct PixelShape {
  explicit PixelShape(const DDPIXELFORMAT& format);

  bool IsPlain() const { return side == 1 && !isPlanar; }
  uint32_t RowBytes(uint32_t width) const { return (width + side - 1) / side * bytes; }
  uint32_t Rows(uint32_t height) const { return (height + side - 1) / side; }
  uint32_t ImageBytes(uint32_t pitch, uint32_t height) const { return pitch * Rows(height) * (isPlanar ? 3 : 2) / 2; }
  uint32_t Offset(uint32_t x, uint32_t y, uint32_t pitch) const { return y / side * pitch + x / side * bytes; }

  uint32_t side = 1;      // 4: compressed in blocks of 4 x 4
  uint32_t bytes = 0;     // of a pixel or block; of planar formats in the first plane
  bool isPlanar = false;  // two planes of a quarter follow
};

// The same pixels mean the same; alpha doesn't count.
bool IsSameFormat(const DDPIXELFORMAT& a, const DDPIXELFORMAT& b);

struct OwnImage {
  uint8_t* data;
  LONG pitch;
  const DDPIXELFORMAT& format;
};

// FALSE for what the engine can't draw either. Rectangles lie inside.
bool OwnFill(const OwnImage& target, const RECTL& to, uint32_t value);
bool OwnCopy(const OwnImage& target, const RECTL& to, const OwnImage& source, const RECTL& from,
             const std::optional<DDCOLORKEY>& key);

}  // namespace host

// Depth and stencil of pixels, in the surface of slot 1.
#pragma once

#include <array>
#include <cstdint>

#include "host/board/drawn_pixels.h"
#include "host/board/image.h"

namespace host::chip {

class DepthTest {
 public:
  DepthTest(const VideoMemory& memory, const std::array<uint32_t, 256>& registers, uint32_t revision,
            DrawnPixels& drawn);

  bool IsOn() const { return word_ & (kTestsDepth | kTestsStencil); }
  // Whether the pixel is to be drawn. Keeps its depth, and what the test makes of the stencil.
  bool Passes(int32_t x, int32_t y, double depth) const;

 private:
  enum : uint32_t { kTestsDepth = 1u << 0, kTestsStencil = 1u << 4 };

  uint32_t word_, stencil_, writes_;
  uint32_t depthBits_ = 0;
  uint32_t stencilBits_;  // in the upper bits of a byte
  Image image_;
  DrawnPixels& drawn_;
  DrawnPixels::Surfaces targets_;
};

// Of alpha, stencil and depth alike.
template <typename Value>
bool Compares(uint32_t function, Value value, Value other) {
  switch (function & 7) {
    case 0:
      return false;
    case 1:
      return value == other;
    case 2:
      return value < other;
    case 3:
      return value <= other;
    case 4:
      return value > other;
    case 5:
      return value >= other;
    case 6:
      return value != other;
    default:
      return true;
  }
}

}  // namespace host::chip

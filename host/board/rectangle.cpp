// Textured rectangles of the 3D engine: three corners with texture coordinates, the fourth follows.
#include <algorithm>
#include <bit>
#include <cmath>

#include "host/board/engine.h"
#include "platform/board.h"

namespace host::chip {

namespace {

enum Coordinate { kX, kY, kZ, kW };

// Pixels are sampled just inside their corner, so that a copy 1:1 takes the same texels with and without half a texel
// in its coordinates.
constexpr double kSamplePoint = 1.0 / 64;

}  // namespace

void Engine::WriteCorner(uint32_t index, uint32_t value) {
  float number = std::bit_cast<float>(value);
  if (index < kPktVertexZ) {
    corner_ = index - kPktVertex0;
    attribute_[kW] = number;
  } else if (index == kPktVertexZ) {
    attribute_[kZ] = number;
  } else if (index == kPktVertexY || index == kPktVertexYLast) {
    attribute_[kY] = number;
    isLastCorner_ = index == kPktVertexYLast;
  } else if (corner_ < corners_.size()) {
    attribute_[kX] = number;
    corners_[corner_][index - kPktVertexX] = attribute_;
    if (index == kPktVertexX && isLastCorner_) DrawRectangle();
  }
}

void Engine::DrawRectangle() {
  if ((registers_[kPktControl] & kControlOperation) != kOperationRectangle3d) return;
  Image target = Surface(0);
  switch (target.elementBytes) {
    case 1: return DrawRectangle<uint8_t>(target);
    case 2: return DrawRectangle<uint16_t>(target);
    case 4: return DrawRectangle<uint32_t>(target);
    default: Stop("a rectangle on an image of %u bits", target.bits);
  }
}

template <typename Pixel>
void Engine::DrawRectangle(const Image& target) {
  const auto& unit = units_[0];
  Image texture(memory_, unit[kPktUnitAddress - kPktUnitFilter], unit[kPktUnitLayout - kPktUnitFilter],
                unit[kPktUnitHeight - kPktUnitFilter], revision_);
  if (texture.elementBytes != sizeof(Pixel)) Stop("a texture of %u bits for a target of %u", texture.bits, target.bits);
  if (texture.width == 0 || texture.height == 0) return;
  Pixel key = unit[kPktUnitKey - kPktUnitFilter], keyMask = unit[kPktUnitKeyMask - kPktUnitFilter];
  Mix mix(registers_[kPktControl] >> kControlMixShift, registers_[kPktWriteMask]);
  Area clip = Clip();

  auto position = [&](uint32_t corner, Coordinate c) { return int32_t(std::floor(corners_[corner][0][c])); };
  int32_t left = position(0, kX), right = position(1, kX), top = position(0, kY), bottom = position(2, kY);
  constexpr uint32_t kTexture0 = kPktVertexTexture - kPktVertexX;
  const Attribute &start = corners_[0][kTexture0], &across = corners_[1][kTexture0], &down = corners_[2][kTexture0];
  auto texel = [&](Coordinate c, int32_t column, int32_t row, uint32_t size) {
    double at = start[c] + (double{across[c]} - start[c]) * (column + kSamplePoint) / (right - left) +
                (double{down[c]} - start[c]) * (row + kSamplePoint) / (bottom - top);
    double wrapped = std::floor(at * size);
    wrapped -= std::floor(wrapped / size) * size;
    return static_cast<int32_t>(wrapped);
  };

  for (int32_t y = std::max(top, clip.top); y < std::min(bottom, clip.bottom); ++y) {
    for (int32_t x = std::max(left, clip.left); x < std::min(right, clip.right);) {
      uint32_t count = std::min(right, clip.right) - x;
      Pixel* to = Ahead<Pixel>(target, x, y, count);
      for (uint32_t i = 0; i < count; ++i) {
        int32_t column = x + i - left, row = y - top;
        uint32_t one = 1;
        Pixel pixel = *reinterpret_cast<const Pixel*>(texture.Ahead(
            texel(kX, column, row, texture.width), texel(kY, column, row, texture.height), 0, one));
        if (keyMask != 0 && (pixel & keyMask) == key) continue;
        to[i] = mix.Apply(pixel, to[i]);
      }
      x += count;
    }
  }
}

}  // namespace host::chip

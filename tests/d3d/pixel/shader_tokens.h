// Writes the tokens of pixel shaders.
#pragma once

#include <bit>
#include <cstdint>
#include <vector>

#include "driver/d3d/pixel/shader_parser.h"

namespace ps {

// As a target: write mask, then what is done with the result. As a source: swizzle and modifier.
inline constexpr uint32_t kRgb = 7u << 16, kAlpha = 8u << 16, kRgba = 15u << 16, kSaturated = 1u << 20;
constexpr uint32_t Shift(int power) { return (power & 15u) << 24; }

inline constexpr uint32_t r = 0x80000000, v = 0x90000000, c = 0xA0000000, t = 0xB0000000;  // + number
constexpr uint32_t To(uint32_t reg, uint32_t fields = kRgba) { return reg | fields; }
constexpr uint32_t From(uint32_t reg, uint32_t modifier = kPsPlain, uint32_t swizzle = kPsOwn) {
  return reg | modifier << 24 | swizzle << 16;
}

struct Shader {
  std::vector<uint32_t> tokens = {0xFFFF0101};

  template <class... Parameters>
  Shader& Add(uint32_t opcode, Parameters... parameters) {
    tokens.insert(tokens.end(), {opcode, uint32_t(parameters)...});
    return *this;
  }
  Shader& Define(uint32_t number, float x, float y, float z, float w) {
    return Add(D3DSIO_DEF, To(c + number), std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y),
               std::bit_cast<uint32_t>(z), std::bit_cast<uint32_t>(w));
  }
  const std::vector<uint32_t>& End() {
    tokens.push_back(0xFFFF);
    return tokens;
  }
};

}  // namespace ps

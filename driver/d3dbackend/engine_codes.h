// What Direct3D's values are called in the engine's registers.
#pragma once

#include <cstdint>

#include "driver/core/formats.h"

// Comparisons of depth, stencil and alpha (1-8).
constexpr uint32_t D3dCmpFuncToHw(uint32_t function) {
  constexpr uint8_t kCodes[] = {2, 0, 2, 1, 3, 4, 6, 5, 7};
  return function < sizeof(kCodes) ? kCodes[function] : 2;
}

constexpr uint32_t D3dStencilOpToHw(uint32_t operation) {
  constexpr uint8_t kCodes[] = {0, 0, 3, 1, 6, 7, 2, 4, 5};
  return operation < sizeof(kCodes) ? kCodes[operation] : 0;
}

constexpr uint32_t D3dBlendOpToHw(uint32_t operation) {
  constexpr uint8_t kCodes[] = {0, 0, 1, 2, 5, 6};
  return operation < sizeof(kCodes) ? kCodes[operation] : 0;
}

// Logic operations (1-16).
inline constexpr uint32_t kLogicCopy = 12;
constexpr uint32_t D3dBlendToHw(uint32_t operation) {
  return operation >= 1 && operation <= 16 ? operation - 1 : kLogicCopy;
}

// Factors of a blend. The same one has another code for colours than for alpha.
struct BlendFactor {
  uint8_t colour, alpha;
};
// Not in the function, which would copy it with each call.
inline constexpr BlendFactor kBlendFactors[] = {{1, 1}, {0, 0},   {1, 1},   {4, 6},  {5, 7},   {6, 6},
                                                {7, 7}, {10, 10}, {11, 11}, {8, 10}, {9, 11},  {12, 1},
                                                {1, 1}, {1, 1},   {2, 14},  {3, 15}, {14, 14}, {15, 15}};
enum class TargetAlpha { None, Stored, Emulated };
constexpr BlendFactor BlendFactorToHw(uint32_t factor, TargetAlpha alpha) {
  constexpr uint32_t kDestinationAlpha = 7, kOneMinusDestinationAlpha = 8, kSaturatedAlpha = 11;
  if (factor >= sizeof(kBlendFactors) / sizeof(kBlendFactors[0])) return {1, 1};
  BlendFactor codes = kBlendFactors[factor];
  // A target without alpha counts as opaque.
  const uint8_t opaque = factor == kDestinationAlpha;
  if ((factor == kDestinationAlpha || factor == kOneMinusDestinationAlpha) && alpha != TargetAlpha::Stored) {
    codes.alpha = opaque;
    if (alpha == TargetAlpha::None) codes.colour = opaque;
  }
  // There is no room left in it.
  if (factor == kSaturatedAlpha && alpha == TargetAlpha::None) codes.colour = 0;
  return codes;
}

// How many bits of a depth buffer's pixels belong to the stencil; 8 for all eight.
constexpr uint32_t RtFormatToHw(uint32_t depthFormat) {
  constexpr uint32_t kFirst = 18;
  constexpr uint8_t kCodes[] = {1, 8, 0, 7, 1, 2, 3, 4, 5, 6};
  return depthFormat >= kFirst && depthFormat - kFirst < sizeof(kCodes) ? kCodes[depthFormat - kFirst] : 0;
}

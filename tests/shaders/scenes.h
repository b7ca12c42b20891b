// Random triangles without a vertex shader, and what is wrong with a drawn one.
#pragma once

#include <functional>
#include <string>

#include "tests/shaders/composed.h"

namespace composed {

struct Scene {
  explicit Scene(uint32_t seed);

  State state;
  Triangle triangle;
};

// What the board makes of a triangle otherwise than the published formulas. Empty: nothing, or rounding decides.
std::string Differences(const State& state, const Triangle& triangle, const std::function<host::DrawnTriangle()>& draw);

}  // namespace composed

// What Direct3D's published formulas make of vertices without a shader, in double precision.
#pragma once

#include "tests/shaders/composed.h"

namespace composed {

using Wide = std::array<double, 4>;

struct ProcessedVertex {
  Wide clip;               // before the division; pre-transformed vertices have none
  Wide screen;             // x, y, depth without slope-scaled bias, 1 / w
  Wide diffuse, specular;  // 0 to 1
  std::array<Wide, 4> coordinates;
  std::array<uint32_t, 4> coordinateCounts;  // that a texture is looked up with
  double fog;                                // 0 to 1
  double pointSize;
  uint32_t outside;  // of clip planes; the last one is bit 0
  bool isOnEdge;     // of a range, a cone or a plane: rounding decides
};

ProcessedVertex Process(const State& state, const Vertex& vertex);

// Of a triangle with these three corners on the screen.
double SlopeOf(const std::array<Wide, 3>& corners);

}  // namespace composed

// Vertex shaders that are legal and mean nothing.
#pragma once

#include <random>

#include "tests/shaders/reference.h"

namespace shader {

struct Shader {
  Layout layout = Layout::kWithDeclarations;
  uint32_t version = kVersion11;
  // Each one on its own, so that a shader can be cut down.
  std::vector<std::vector<uint32_t>> statements;

  std::vector<uint32_t> Tokens() const;
  // Every component that is read has been written, and the whole position, too.
  bool IsLegal() const;
};

// A constant that holds the scale and the offset that indexed moves need.
inline constexpr uint32_t kIndexConstant = 95;

struct Wishes {
  Layout layout = Layout::kWithDeclarations;
  uint32_t slots = 128;
  bool keepsAllTemporaries = false;  // until the end
  bool hasPointSize = true;
  uint32_t coordinateSets = 6;  // sets 6 and 7 share their registers with point size, clip code and fog
};
Shader RandomShader(std::mt19937& random, const Wishes& wishes);

// Values among which some are good indexes.
Constants RandomConstants(std::mt19937& random);
Inputs RandomInputs(std::mt19937& random);

}  // namespace shader

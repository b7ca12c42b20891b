// Pixels on smooth edges: the 3D engine keeps what covers parts of them in a buffer, until it is told to put them
// together.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

namespace host::chip {

struct PixelPart {
  static constexpr uint32_t kSide = 4;         // samples in each direction
  static constexpr uint32_t kAll = 0xFFFF;

  uint32_t samples;
  uint32_t pixel, depth;  // as they would stand in the surfaces
};

// By row << 16 | column.
using Fragments = std::map<uint32_t, std::vector<PixelPart>>;

// Bit of a depth surface's pixel that has fragments. Who clears it, clears them; surfaces without room for it do
// without.
inline constexpr uint32_t kHasFragments = 1u << 24;

}  // namespace host::chip

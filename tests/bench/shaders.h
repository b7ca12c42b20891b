// Token streams to compile.
#pragma once

#include <cstdint>
#include <vector>

namespace bench {

using Tokens = std::vector<uint32_t>;

// Without declarations, so that they suit both layouts.
std::vector<Tokens> RandomShaders(uint32_t count, uint32_t slots);

// Of 128 slots. Everything that they compute goes into the position.
std::vector<Tokens> ShadersWithoutDeadWork(uint32_t count);

// Each statement becomes as many engine instructions as possible, and they get in each other's way.
Tokens SlowestShader();

}  // namespace bench

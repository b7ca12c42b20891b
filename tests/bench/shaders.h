// Token streams to compile.
#pragma once

#include <cstdint>
#include <vector>

namespace bench {

using Tokens = std::vector<uint32_t>;

// Without declarations, so that they suit both layouts.
std::vector<Tokens> RandomShaders(uint32_t count, uint32_t slots);

// Each statement becomes as many engine instructions as possible, and they get in each other's way.
Tokens SlowestShader();

}  // namespace bench

// Vertex shaders from text, the way listings print them:
//   Assemble("vs.1.1", "mul r0.xy, -v0.yzxw, c[a0.x + 5]", "mov oPos, r0")
// Constants and declarations of the DirectX 9 layout are "def c5, 1, 0.5, 0, -2", "defb b3, 1" and "dcl 5 1, v3"
// (usage, its index, register). The end token is added.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

using Tokens = std::vector<uint32_t>;

Tokens AssembleLines(std::vector<std::string_view> lines);

template <class... Lines>
Tokens Assemble(Lines... lines) {
  return AssembleLines({lines...});
}

// What a vertex shader computes: its tokens, carried out one by one on floats.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace shader {

// The two layouts of a token stream: with declarations and definitions inside, or without them but with macros.
enum class Layout { kWithDeclarations, kWithMacros };

enum Opcode : uint32_t {
  kNop = 0,
  kMov = 1,
  kAdd = 2,
  kSub = 3,
  kMad = 4,
  kMul = 5,
  kRcp = 6,
  kRsq = 7,
  kDp3 = 8,
  kDp4 = 9,
  kMin = 10,
  kMax = 11,
  kSlt = 12,
  kSge = 13,
  kExp = 14,
  kLog = 15,
  kLit = 16,
  kDst = 17,
  kFrc = 19,
  kM4x4 = 20,
  kM4x3 = 21,
  kM3x4 = 22,
  kM3x3 = 23,
  kM3x2 = 24,
  kDcl = 31,
  kDefB = 47,
  kExpp = 78,
  kLogp = 79,
  kDef = 81,
  kMpow = 85,
  kMclamp = 86,
  kMcross = 87,
  kMround = 88,
  kMfloor = 89,
  kMinsert = 90,
  kMextract = 91,
  kMswizzle = 92,
  kMwrmask = 93,
  kMlog = 94,
  kMexp = 95,
  kMmult = 96,
  kMfrac = 97,
  kMindex = 98,
  kMdp3 = 99,
  kComment = 0xFFFE,
  kEnd = 0xFFFF,
};

enum RegisterType : uint32_t { kTemp, kInput, kConst, kAddress, kRasterizer, kColour, kCoordinates };

constexpr uint32_t kRegister = 1u << 31, kRelative = 1u << 13, kNegated = 1u << 24;
constexpr uint32_t kVersion10 = 0xFFFE0100, kVersion11 = 0xFFFE0101;
constexpr uint32_t kPlain = 0xE4;  // swizzle
constexpr uint32_t To(RegisterType type, uint32_t number, uint32_t mask = 15) {
  return kRegister | type << 28 | mask << 16 | number;
}
constexpr uint32_t From(RegisterType type, uint32_t number, uint32_t swizzle = kPlain) {
  return kRegister | type << 28 | swizzle << 16 | number;
}

// A number and how far another way to the same result may end beside it. Without limits: anything is right.
struct Number {
  float value = 0;
  float error = 0;
  bool IsOpen() const { return !(error < 1e30f); }
  bool Allows(float other) const;
};
using Numbers = std::array<Number, 4>;
using Vector = std::array<float, 4>;

// A register that is written, component by component.
struct Result {
  Numbers numbers;
  uint32_t mask = 0;
};

struct Results {
  Result position, fog, pointSize;
  std::array<Result, 2> colours;
  std::array<Result, 8> coordinates;
  // A component was read that nothing had written: no legal shader does that.
  bool readsNothing = false;
};

using Constants = std::array<Vector, 256>;
using Inputs = std::array<Vector, 16>;

// For streams that are legal. The constants are those before the stream's own definitions.
Results Evaluate(const std::vector<uint32_t>& tokens, Layout layout, Constants constants, const Inputs& inputs);

}  // namespace shader

/*
 * Builds token streams of vertex shaders for version 1.1, which the first token, 0xFFFE0101,
 * states. The three generators share a frame: each temporary is loaded from the input of the same
 * number, statements follow, and temporary 0 goes to the position before the end token. The random
 * ones start from a fixed seed, so a build gets the same shaders in each run.
 */
#include "tests/bench/shaders.h"

#include <random>

#include "driver/shaders/vs/tokens.h"

namespace bench {

namespace {

// The mask has one bit for each component, x lowest: 15 writes all four, 2 only y, 12 z and w.
constexpr uint32_t To(VsRegisterType type, uint32_t number, uint32_t mask = 15) {
  return kParameterMark | type << 28 | mask << 16 | number;
}
// The swizzle has two bits for each component, x lowest: 0xF4 is 11 11 01 00 in binary and reads
// x, y, w, w.
constexpr uint32_t From(VsRegisterType type, uint32_t number, uint32_t swizzle = kPlainSwizzle) {
  return kParameterMark | type << 28 | swizzle << 16 | number;
}

}  // namespace

std::vector<Tokens> RandomShaders(uint32_t count, uint32_t slots) {
  constexpr VsOpcode kOpcodes[] = {kVsMov, kVsAdd, kVsMad, kVsMul, kVsRcp, kVsRsq,  kVsDp3,  kVsDp4,  kVsMin, kVsMax,
                                   kVsSlt, kVsSge, kVsLit, kVsDst, kVsFrc, kVsM4x4, kVsM3x3, kVsExpp, kVsLogp};
  std::mt19937 random(1);
  std::vector<Tokens> shaders;
  while (shaders.size() < count) {
    Tokens tokens = {0xFFFE0101};
    for (uint32_t i = 0; i < kVsTemporaries; ++i)
      tokens.insert(tokens.end(), {kVsMov, To(kVsTemporary, i), From(kVsInput, i)});
    // The loads and the last move take kVsTemporaries + 1 slots, so `slots` must not be less than
    // that.
    uint32_t left = slots - kVsTemporaries - 1;
    while (left) {
      const VsOpcode opcode = kOpcodes[random() % std::size(kOpcodes)];
      const VsOpcodeInfo* info = OpcodeInfo9(opcode);
      // Another opcode is drawn if this one doesn't fit: with 3 slots left, m4x4 with its 4 is
      // passed over. The loop ends since one-slot opcodes such as mov fit any rest.
      if (info->slots > left) continue;
      left -= info->slots;
      tokens.push_back(opcode);
      tokens.push_back(random() % 8 ? To(kVsTemporary, random() % kVsTemporaries, 1 + random() % 15)
                                    : To(random() % 2 ? kVsTexCoord : kVsAttribute, random() % 2));
      // One constant and one input, the rest temporaries.
      const uint32_t constant = random() % 4, input = random() % 4;
      // info->tokens counts the opcode and the destination, too, so mad with 5 has 3 sources. The
      // picks go up to 3: one past the last source leaves that kind out, and if both are equal,
      // the constant wins.
      for (uint32_t i = 0; i < info->tokens - 2u; ++i)
        tokens.push_back(i == constant ? From(kVsConstant, random() % 200)
                         : i == input
                             ? From(kVsInput, random() % 12)
                             : From(kVsTemporary, random() % 9, random() % 3 ? kPlainSwizzle : random() % 256));
    }
    tokens.insert(tokens.end(), {kVsMov, To(kVsRasterizer, kVsPosition), From(kVsTemporary, 0), kVsEnd});
    shaders.push_back(tokens);
  }
  return shaders;
}

std::vector<Tokens> ShadersWithoutDeadWork(uint32_t count) {
  constexpr VsOpcode kOpcodes[] = {kVsAdd, kVsMad, kVsMul, kVsDp3, kVsDp4, kVsMin, kVsMax, kVsSlt, kVsSge};
  // With n temporaries, n loads, 128 - 2n statements, n - 1 additions and the last move make 128.
  constexpr uint32_t kStatements = 128 - 2 * kVsTemporaries;  // first they are loaded, in the end added up
  std::mt19937 random(1);
  std::vector<Tokens> shaders(count, {0xFFFE0101});
  for (Tokens& tokens : shaders) {
    for (uint32_t i = 0; i < kVsTemporaries; ++i)
      tokens.insert(tokens.end(), {kVsMov, To(kVsTemporary, i), From(kVsInput, i)});
    for (uint32_t i = 0; i < kStatements; ++i) {
      // Each goes on with what its destination held.
      const VsOpcode opcode = kOpcodes[random() % std::size(kOpcodes)];
      // Source 0 is the old value of the destination, so the constant can only be source 1 or 2. A
      // pick of 3 means none, as does 2 for an opcode with two sources.
      const uint32_t reg = random() % kVsTemporaries, constant = 1 + random() % 3;
      tokens.insert(tokens.end(), {opcode, To(kVsTemporary, reg), From(kVsTemporary, reg)});
      for (uint32_t source = 1; source < OpcodeInfo9(opcode)->tokens - 2u; ++source)
        tokens.push_back(source == constant ? From(kVsConstant, random() % 90)
                                            : From(kVsTemporary, random() % kVsTemporaries,
                                                   source == 1 && random() % 3 == 0 ? random() % 256 : kPlainSwizzle));
    }
    for (uint32_t i = 1; i < kVsTemporaries; ++i)
      tokens.insert(tokens.end(), {kVsAdd, To(kVsTemporary, 0), From(kVsTemporary, 0), From(kVsTemporary, i)});
    tokens.insert(tokens.end(), {kVsMov, To(kVsRasterizer, kVsPosition), From(kVsTemporary, 0), kVsEnd});
  }
  return shaders;
}

Tokens SlowestShader() {
  constexpr uint32_t kNegated = 1 << 24;
  Tokens tokens = {0xFFFE0101};
  for (uint32_t i = 0; i < kVsTemporaries; ++i)
    tokens.insert(tokens.end(), {kVsMov, To(kVsTemporary, i), From(kVsInput, i)});
  // All statements write to the same output register, with masks xy, y, xy and zw in turn. Of the
  // 115, the 58 even ones are dst from input 11, 29 are dp3, and 28 are dst with a constant.
  for (uint32_t i = 0; i < 115; ++i) {
    if (i % 4 == 1)
      tokens.insert(tokens.end(), {kVsDp3, To(kVsTexCoord, 0, 2), From(kVsTemporary, 2), From(kVsTemporary, 1, 0xF4)});
    else if (i % 4 == 3)
      tokens.insert(tokens.end(),
                    {kVsDst, To(kVsTexCoord, 0, 12), From(kVsTemporary, 1), From(kVsConstant, 163, 0xE9) | kNegated});
    else
      tokens.insert(tokens.end(),
                    {kVsDst, To(kVsTexCoord, 0, 3), From(kVsInput, 11) | kNegated, From(kVsTemporary, 7)});
  }
  tokens.insert(tokens.end(), {kVsMov, To(kVsRasterizer, kVsPosition), From(kVsTemporary, 0), kVsEnd});
  return tokens;
}

}  // namespace bench

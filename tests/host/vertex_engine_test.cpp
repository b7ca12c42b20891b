/*
 * Builds small vertex programs out of three-word instructions, runs them for three vertices at
 * once and compares registers and constants with values worked out here. Engine fills constants
 * and inputs with numbers that tell them apart; its Run appends the end, has VertexProgram decode
 * the words and goes on only if no fault is found. Move makes the plain copies that bring inputs
 * into registers and results into outputs around the instruction under test. Constants and
 * vertices live on from one Run to the next within a test. The last test decodes single
 * instructions and looks for the fault that names what is wrong.
 */
#include "host/board/vertex_engine.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

using host::chip::Vector;
using host::chip::VertexEngine;
using host::chip::VertexProgram;

namespace {

using Instruction = std::array<uint32_t, 3>;

// The ground for other instructions: Move and the tests set or flip single fields in it and leave
// the rest as it is.
constexpr Instruction kNothing = {0x00080200, 0x00440000, 0xB01A21A2};
constexpr Instruction kEnd = {0x00000200, 0x00040000, 0x14C00000};

// Files as a source names them and as a target does.
enum Source { kFromInput, kFromTemporary, kFromScratch };
// The values go straight into the two file bits of an instruction's first word, so their order is
// part of the encoding.
enum Target { kToScratch, kToTemporary, kToOutput };

// Clears the ten low bits of the first word, then puts in the target file, its register and all
// four components, and the source file and register further up. Move(kToTemporary, 14, kFromInput,
// 1) thus turns 0x00080200 into 0x001801EF, and the second word becomes 0x00440200.
Instruction Move(Target target, uint32_t to, Source source, uint32_t from) {
  Instruction move = kNothing;
  move[0] = (move[0] & ~0x3FFu) | target << 8 | to << 4 | 15 | source << 25 | from << 20;
  move[1] |= 1 << 9;
  return move;
}

struct Engine : VertexEngine {
  Engine() {
    for (uint32_t i = 0; i < constants.size(); ++i) constants[i] = {i + 0.25f, i + 0.5f, -1.0f * i, 2};
    // The first component tells the input register, the others the vertex: input 3 of vertex 2 is
    // {4, 5, 1, 4}. The second is -15, -5 and 5 for the three vertices, a change of sign that the
    // clip code test relies on.
    for (uint32_t i = 0; i < 3; ++i)
      for (uint32_t k = 0; k < 16; ++k) vertices[i].inputs[k] = {k + 1.0f, 10.0f * i - 15, 0.5f * i, i + 2.0f};
  }
  void Run(const std::vector<Instruction>& program) {
    std::vector<uint32_t> words;
    for (const Instruction& instruction : program) words.insert(words.end(), instruction.begin(), instruction.end());
    words.insert(words.end(), kEnd.begin(), kEnd.end());
    VertexProgram taken(words.data(), words.size() / 3);
    // A fault leaves this method before anything runs, so the outputs stay as they were and the
    // caller's own checks fail too.
    ASSERT_EQ(taken.Fault(), "");
    VertexEngine::Run(taken, vertices);
  }
  Vertices vertices;
};

}  // namespace

// Each instruction is given in full, as the engine's description has it.
TEST(VertexEngineTest, RunsInstructionsForThreeVertices) {
  Engine engine;
  const auto& in = engine.vertices;
  auto dot = [](const Vector& a, const Vector& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3]; };
  auto& constants = engine.constants;

  // r0 <- c20, r14.x <- v0 . c0, and the two halves of an instruction that runs once
  engine.Run({Move(kToTemporary, 14, kFromInput, 1),
              {0x0648010F, 0x00444200, 0xB01A21A2},
              {0x00078600, 0x00440003, 0xBB9A21A2},
              Move(kToOutput, 0, kFromTemporary, 0),
              Move(kToOutput, 1, kFromTemporary, 14)});
  // For vertex 0 the product is 1 * 0.25 - 15 * 0.5 + 0 + 2 * 2 = -3.25. Only x of r14 is
  // overwritten, so y still has to hold what came from v1.
  for (const auto& vertex : in) {
    EXPECT_EQ(vertex.outputs[0], constants[20]);
    EXPECT_EQ(vertex.outputs[1][0], dot(vertex.inputs[0], constants[0]));
    EXPECT_EQ(vertex.outputs[1][1], vertex.inputs[1][1]);
  }

  // Driver constants: r7 <- r1 x k0 + r0, then o9 <- r15.xxxx x k19 + r7.xyxy
  engine.Run({Move(kToTemporary, 1, kFromInput, 1),
              Move(kToTemporary, 0, kFromInput, 0),
              Move(kToTemporary, 15, kFromInput, 3),
              {0x0205FE00, 0x2A440087, 0xBB1A21A2},
              {0x1A7A7E00, 0x2A8240BF, 0xBB400082}});
  for (const auto& vertex : in) {
    // Driver constants start at 352, so k0 is 352 and k19 is 371. The swizzle xyxy makes
    // components 2 and 3 take sums 0 and 1 again. For vertex 0, component 0 is 4 * 371.25 + (2 *
    // 352.25 + 1) = 2190.5.
    for (uint32_t i = 0; i < 4; ++i) {
      auto sum = [&](uint32_t k) { return vertex.inputs[1][k] * constants[352][k] + vertex.inputs[0][k]; };
      EXPECT_EQ(vertex.outputs[9][i], vertex.inputs[3][0] * constants[371][i] + sum(i & 1));
    }
  }

  // s1 <- max (r6.zzzz, r22.zzzz) once: the first vertex gets the greater z of two, the others keep what they had.
  engine.Run({Move(kToTemporary, 6, kFromInput, 0),
              Move(kToScratch, 1, kFromInput, 1),
              {0x30007E00, 0x80824099, 0x31124924},
              Move(kToOutput, 0, kFromScratch, 1)});
  // The z of v0 is 0 for the first vertex and 0.5 for the second, and the greater one fills all
  // four components.
  EXPECT_EQ(in[0].outputs[0], (Vector{0.5f, 0.5f, 0.5f, 0.5f}));
  EXPECT_EQ(in[1].outputs[0], in[1].inputs[1]);
  EXPECT_EQ(in[2].outputs[0], in[2].inputs[1]);

  // Coordinate slots: each vertex has its own.
  engine.Run({Move(kToScratch, 0, kFromInput, 2), {0x0408034F, 0x38440200, 0xB01A21A2}});
  for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(constants[260 + i], in[i].inputs[2]);

  // r0 <- c20 x c20: one instruction has one constant.
  engine.Run({{0x20043E00, 0x10824193, 0xBA9A21A2}, Move(kToOutput, 0, kFromTemporary, 0)});
  for (uint32_t k = 0; k < 4; ++k) EXPECT_EQ(in[2].outputs[0][k], constants[20][k] * constants[20][k]);
}

TEST(VertexEngineTest, ReachesConstantsByAddress) {
  Engine engine;
  // a1 <- v0, rounded down, and r0 <- c[a1.y + 2]; outside of all constants there is nothing.
  const Instruction load = {0x0008001F, 0x00441200, 0xB01A21A2};
  // Rounded down and with 2 added, the addresses are 130, 131 and -2. The last lies below the
  // first constant and has to read as zeros.
  for (uint32_t i = 0; i < 3; ++i) engine.vertices[i].inputs[0] = {0, i == 2 ? -3.5f : 128.9f + i, 0, 0};
  engine.Run({load, {0x0628010F, 0x32442200, 0xB01A21A2}, Move(kToOutput, 0, kFromTemporary, 0)});
  EXPECT_EQ(engine.vertices[0].outputs[0], engine.constants[130]);
  EXPECT_EQ(engine.vertices[1].outputs[0], engine.constants[131]);
  EXPECT_EQ(engine.vertices[2].outputs[0], Vector{});
}

// The planes' tests make a code, the last one lowest. Here r0 <- (r14 . k12 < 0), twice, and o10.x <- the code of r0.
TEST(VertexEngineTest, CollectsClipCodes) {
  Engine engine;
  // This is k12, at 352 + 12. With only y set, the dot product is the y of r14, which is negative
  // for the first two vertices alone.
  engine.constants[364] = {0, 1, 0, 0};
  constexpr Instruction next = {0x60043E00, 0x2A4400BB, 0xBC9A21A2};
  Instruction first = next;
  // Only the operation number differs: 122 in the first test, 121 in the next.
  first[2] += 1 << 23;
  const Instruction code = {0x00080200 | 1 << 10 | 10 << 14, 0x00440000 | 1 << 7, 0xB01A21A2 + (13u << 23)};
  engine.Run({Move(kToTemporary, 14, kFromInput, 0), first, Move(kToTemporary, 14, kFromInput, 0), next, code});
  // Both tests hold, and each gives one bit: binary 11.
  EXPECT_EQ(engine.vertices[0].outputs[10][0], 3);
  EXPECT_EQ(engine.vertices[1].outputs[10][0], 3);
  EXPECT_EQ(engine.vertices[2].outputs[10][0], 0);
}

TEST(VertexEngineTest, NamesWhatItCannotRun) {
  const Instruction move = Move(kToTemporary, 0, kFromInput, 3);
  // Bits are flipped, not set, so a field changes from one value to another by the XOR of both:
  // (96 ^ 114) << 23 makes operation 114 out of 96. Likewise 1 << 8 | 2 << 4 in the move's first
  // word takes away the temporary file's bit, which leaves scratch, and asks for register 2.
  auto with = [](Instruction instruction, uint32_t word, uint32_t bits) {
    instruction[word] ^= bits;
    return instruction;
  };
  // o0 <- v0 x v0
  const Instruction product = {0x00083E00, 0x00440000, 0xBA9A21A2};
  const struct {
    const char* fault;
    Instruction instruction;
  } cases[] = {
      {"operation 0:114 has no meaning", with(kNothing, 2, (96u ^ 114) << 23)},
      {"operation 1:2 has no meaning", with(kNothing, 1, 2 << 9)},
      {"operation 0:0 has no meaning", {}},
      {"the same part", with(with(product, 2, (117u ^ 139) << 23), 1, 12 << 9)},
      {"source C", with(with(product, 2, (117u ^ 118) << 23), 1, 1 << 9)},
      {"two inputs", with(product, 0, 1 << 27)},
      {"two constants", with(with(with(product, 0, 1 << 27), 1, 3 << 7), 1, 3)},
      {"two outputs", with(with(product, 1, 1 << 9), 0, 1)},
      {"the same component", with(with(with(product, 1, 1 << 9), 0, 1 | 3 << 8), 0, 3 << 18)},
      {"source register 48", with(with(with(move, 1, 3 << 14), 0, (3 << 20) | (1 << 25)), 2, 1u << 31)},
      {"source register 16", with(with(move, 1, 1 << 14), 0, (3 << 20) | (1 << 25))},
      {"target register 2", with(move, 0, 1 << 8 | 2 << 4)},
      {"without an address", with(move, 0, 2 << 8)},
      {"relative target", with(move, 1, 7 << 27)},
      {"relative operand", with(move, 1, 6 << 27)},
      {"no end", move},
  };
  for (const auto& [fault, instruction] : cases) {
    // None of these programs has an end either, so an instruction's own fault must show up in the
    // text all the same. The plain move is in order and fails for the missing end alone.
    VertexProgram program(instruction.data(), 1);
    EXPECT_NE(program.Fault().find(fault), std::string::npos) << fault << " expected, but: " << program.Fault();
  }
  VertexEngine engine;
  VertexEngine::Vertices vertices;
  // Running a program with a fault ends the process, which the death test does in a child.
  EXPECT_DEATH(engine.Run(VertexProgram(kNothing.data(), 1), vertices), "The board stops: vertex program: no end");
}

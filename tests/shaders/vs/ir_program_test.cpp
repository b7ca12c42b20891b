/*
 * Checks that optimised shader programs mean the same as plain ones and cost no more. Programs
 * come from two hand-written shaders and from a random generator that repeats itself for a given
 * seed, so the same program can be built twice. Evaluate compares two of them symbolically, with
 * hashes in place of floats, and Cost estimates their running time. Another test builds both into
 * images and runs them on the emulated vertex engine, and a last property checked is how results
 * are placed in scratch registers.
 */
#include "driver/shaders/vs/ir_program.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>

#include "driver/shaders/vs/program_image.h"
#include "host/board/vertex_engine.h"
#include "tests/random.h"
#include "tests/shaders/vs/ir_builder.h"

namespace {

using namespace vs_test;


// Symmetric in its two arguments by itself; the order of sources counts because Evaluate chains
// the calls, each result feeding the next.
uint64_t Mix(uint64_t a, uint64_t b) {
  a = (a ^ b) * 0x9E3779B97F4A7C15u;
  return a ^ a >> 29;
}

// What a program leaves behind, with a number for each different expression in place of floats.
using Registers = std::map<std::pair<uint32_t, uint32_t>, uint64_t>;  // by register and component

// Gives the number of one source component. Selectors from 4 up are literals and become 1004 and
// higher. Tracked registers yield what was last written, or 0 from the map if nothing was; other
// files get a number made from file, register and component.
uint64_t Read(const IrOperation& operation, const IrSource& source, uint32_t component, Registers& registers) {
  uint32_t selector = HwSelectorOf(source.swizzle, component);
  uint64_t value = 1000 + selector;
  if (selector < 4) {
    if (source.tracked != kIrNone) {
      value = registers[{source.tracked, selector}];
    } else {
      value = source.file * 1000 + source.reg * 4 + selector + 5000;
      // A relative read depends on the address too. With the shader's address register that is the
      // value it holds now, otherwise just the component that the operation names.
      if (source.relative)
        value = Mix(value, operation.ReadsShaderAddress()
                               ? registers[{kIrShaderAddress, operation.addressComponent}]
                               : operation.addressComponent);
    }
  }
  // The complement undoes itself, so a double negation equals none.
  return source.negate ? ~value : value;
}

// Two programs with equal results have computed the same expressions from the same inputs, in
// whatever order and registers. The hashes are strict about form: swapping the sources of an
// addition gives another number, though the sum would be equal.
Registers Evaluate(const CShaderIrProgram& program) {
  Registers registers;
  for (const IrNode& node : program.GetNodes()) {
    // Both units of a node read the registers as they were before it. Their results wait here, or
    // the second unit would see what the first has just written.
    Registers results;
    for (uint32_t number : node.units) {
      if (number == kIrNoOperation) continue;
      const IrOperation& operation = program.Operation(number);
      const HwOpcodeRow* row = HwOpcodeRowOf(operation.operation);
      for (uint32_t c = 0; c < 4; ++c) {
        // Components that aren't written keep their earlier number.
        if (!(operation.writeMask >> c & 1)) continue;
        // Bit 4 * s + from of Reads(c) says that result component c depends on component from of
        // source s; bit 6, for instance, is z of the second source. Components without influence
        // stay out of the hash, so that an optimiser may change them.
        uint64_t result = operation.operation;
        for (uint32_t s = 0; s < operation.sourceCount; ++s)
          for (uint32_t from = 0; from < 4; ++from)
            if (row->Reads(c) >> (4 * s + from) & 1)
              result = Mix(result, Read(operation, operation.sources[s], from, registers));
        results[{operation.destTracked, c}] = result;
      }
    }
    for (auto& [place, result] : results) registers[place] = result;
  }
  // Registers that aren't pinned are working storage, which the optimiser may rename or drop, so
  // they don't take part in the comparison.
  Registers kept;
  for (auto& [place, value] : registers)
    if (IrIsPinned(place.first)) kept[place] = value;
  return kept;
}

// One for each instruction, and one more where it waits for the instruction before.
uint32_t Cost(const CShaderIrProgram& program) {
  uint32_t cost = 0;
  const IrNode* last = nullptr;
  for (const IrNode& node : program.GetNodes()) {
    bool waits = false;
    if (last)
      for (uint32_t reader : node.units)
        for (uint32_t writer : last->units) {
          if (reader == kIrNoOperation || writer == kIrNoOperation) continue;
          const IrOperation &r = program.Operation(reader), &w = program.Operation(writer);
          // A scratch result of a lower latency class can be read by the next instruction without
          // a wait.
          if (w.destFile == kHwScratch && HwOpcodeRowOf(w.operation)->latencyClass < 3) continue;
          const HwOpcodeRow* row = HwOpcodeRowOf(r.operation);
          for (uint32_t c = 0; c < 4; ++c)
            for (uint32_t s = 0; s < r.sourceCount; ++s)
              for (uint32_t from = 0; from < 4; ++from) {
                uint32_t selector = HwSelectorOf(r.sources[s].swizzle, from);
                // A wait needs a true dependency: the component is written by the reader, the
                // operation looks at that source component, and the selector picks one that the
                // instruction before wrote. Reading y after a write of x costs nothing.
                waits |= (r.writeMask >> c & 1) && (row->Reads(c) >> (4 * s + from) & 1) &&
                         r.sources[s].tracked == w.destTracked && selector < 4 && (w.writeMask >> selector & 1);
              }
          // The address register is read through the address form, not through a source, so the
          // loops above miss it.
          waits |=
              r.ReadsShaderAddress() && w.destTracked == kIrShaderAddress && (w.writeMask >> r.addressComponent & 1);
        }
    // Several dependencies on the same instruction still cost one wait: a node counts 1 or 2.
    cost += 1 + waits;
    last = &node;
  }
  return cost;
}

// Lists a program for failure messages, one node a line with a column for each unit. Swizzles are
// printed in octal, so a digit is a component with w first: xyzw appears as 3210. Write masks are
// hexadecimal.
std::string Text(const CShaderIrProgram& program) {
  std::string text;
  for (const IrNode& node : program.GetNodes()) {
    for (uint32_t number : node.units) {
      if (number == kIrNoOperation) { text += "-                                   "; continue; }
      const IrOperation& o = program.Operation(number);
      char line[200];
      int n = sprintf(line, "%u %u:%u %c%u.%x", number, o.Unit(), o.operation & 255, "rvocsa"[o.destFile], o.destReg,
                      o.writeMask);
      for (uint32_t s = 0; s < o.sourceCount; ++s)
        n += sprintf(line + n, " %s%c%u.%o", o.sources[s].negate ? "-" : "", "rvocsa"[o.sources[s].file],
                     o.sources[s].reg, o.sources[s].swizzle);
      // Pads to column 45, with at least one space when an operation is longer.
      text += line; text.append(n < 45 ? 45 - n : 1, ' ');
    }
    text += '\n';
  }
  return text;
}

void Add(CShaderIrProgram* program, uint32_t operation, Operand to, Operand a, Operand b = {}, Operand c = {}) {
  HwInstrDesc desc = Describe(operation, to, a, b, c);
  EXPECT_TRUE(program->Append(&desc));
}

// Appends seven instructions, a number that OptimisedProgramsComputeTheSame counts on. It turns
// r14 into o0 and o11, which keeps the position alive, and overwrites r0, r1 and r7 on the way.
void Epilogue(CShaderIrProgram* p) {
  Add(p, kHwMove, O(11), R(14));
  Add(p, kHwDivide, R(1), R(14), R(14)("xyz1"));
  Add(p, kHwMove, R(0), K(1));
  Add(p, kHwAdd, R(0)("xy"), R(0), K(24)("ww00"));
  Add(p, kHwMultiplyAdd, R(7), R(1), K(0), R(0));
  Add(p, kHwSubtract, R(7)("xy"), R(7), K(24)("ww00"));
  Add(p, kHwMove, O(0), R(7));
}

// Row i is one dot product with constant reg + i, written to component i of the destination. The
// source must be another register than the destination, or later rows would read components
// already replaced. There are names for four rows at most.
void Matrix(CShaderIrProgram* p, uint32_t dot, Operand to, Operand from, uint32_t reg, uint32_t rows,
            bool relative = false) {
  const char* names[] = {"x", "y", "z", "w"};
  for (uint32_t i = 0; i < rows; ++i) Add(p, dot, to(names[i]), from, relative ? CA(reg + i) : C(reg + i));
}

// Much of this is chains where an instruction needs the result directly before it. The reciprocal
// root of r0.w and the multiplication after it count two each in this order, while the work on r2
// and r4 doesn't depend on them and could fill the gaps.
void Lit(CShaderIrProgram* p) {
  Matrix(p, kHwDot4, R(14), V(0), 0, 4);
  Matrix(p, kHwDot3, R(0), V(3), 4, 3);       // normal
  Matrix(p, kHwDot4, R(1), V(0), 8, 3);       // eye position
  Add(p, kHwDot3, R(0)("w"), R(0), R(0));
  Add(p, kHwReciprocalRoot, R(0)("w"), R(0)("w"));
  Add(p, kHwMultiply, R(0)("xyz"), R(0), R(0)("w"));
  Add(p, kHwSubtract, R(2)("xyz"), C(12), R(1));  // to the light
  Add(p, kHwDot3, R(2)("w"), R(2), R(2));
  Add(p, kHwReciprocalRoot, R(3)("x"), R(2)("w"));
  Add(p, kHwMultiply, R(2)("xyz"), R(2), R(3)("x"));
  Add(p, kHwDot3, R(4)("w"), R(1), R(1));
  Add(p, kHwReciprocalRoot, R(4)("w"), R(4)("w"));
  Add(p, kHwMultiplyAdd, R(5)("xyz"), -R(1), R(4)("w"), R(2));
  Add(p, kHwDot3, R(5)("w"), R(5), R(5));
  Add(p, kHwReciprocalRoot, R(5)("w"), R(5)("w"));
  Add(p, kHwMultiply, R(5)("xyz"), R(5), R(5)("w"));
  Add(p, kHwDot3, R(6)("x"), R(0), R(2));
  Add(p, kHwDot3, R(6)("y"), R(0), R(5));
  Add(p, kHwMove, R(6)("w"), C(13)("w"));
  Add(p, kHwLit, R(6), R(6));
  Add(p, kHwMultiply, R(8)("x"), R(2)("w"), C(14)("x"));  // attenuation
  Add(p, kHwAdd, R(8)("x"), R(8)("x"), C(14)("y"));
  Add(p, kHwReciprocal, R(8)("x"), R(8)("x"));
  Add(p, kHwMultiply, R(6)("yz"), R(6), R(8)("x"));
  Add(p, kHwMove, R(9), C(15));
  Add(p, kHwMultiplyAdd, O(1), R(6)("y"), C(16), R(9));
  Add(p, kHwMultiply, O(2), R(6)("z"), C(17));
  Add(p, kHwSubtract, R(10)("x"), C(18)("x"), R(1)("z"));
  Add(p, kHwMultiply, S(0)("x"), R(10)("x"), C(18)("y"));
  Add(p, kHwFogMove, O(10)("w"), S(0)("000x"));
  Add(p, kHwMove, O(3), V(7));
  Epilogue(p);
}

// Blends four matrices, with weights from v1 and indices from v2, and loads a0 anew in each round.
// The address reloads are what makes this hard to reorder: a relative read has to stay between its
// own load and the next.
void Skin(CShaderIrProgram* p) {
  for (int i = 0; i < 4; ++i) {
    const char* one[] = {"x", "y", "z", "w"};
    Add(p, kHwAdd, S(0)("x"), V(2)(one[i]), K(21)("x"));
    Add(p, kHwLoadAddress, A0()("x"), V(2)(one[i]));
    Add(p, kHwLoadAddress, A0()("y"), S(0)("x"));
    Matrix(p, kHwDot4, R(0), V(0), 20, 3, true);
    Matrix(p, kHwDot3, R(1), V(3), 20, 3, true);
    // The first round starts the sums in r2 and r3, which hold nothing yet; the later ones add to
    // them.
    if (!i) {
      Add(p, kHwMultiply, R(2)("xyz"), R(0), V(1)("x"));
      Add(p, kHwMultiply, R(3)("xyz"), R(1), V(1)("x"));
    } else {
      Add(p, kHwMultiplyAdd, R(2)("xyz"), R(0), V(1)(one[i]), R(2));
      Add(p, kHwMultiplyAdd, R(3)("xyz"), R(1), V(1)(one[i]), R(3));
    }
  }
  Add(p, kHwMove, R(2)("w"), C(10)("w"));
  Matrix(p, kHwDot4, R(14), R(2), 0, 4);
  Add(p, kHwDot3, R(3)("w"), R(3), R(3));
  Add(p, kHwReciprocalRoot, R(3)("w"), R(3)("w"));
  Add(p, kHwMultiply, R(3)("xyz"), R(3), R(3)("w"));
  Add(p, kHwDot3, R(4)("x"), R(3), C(4));
  Add(p, kHwMax, R(4)("x"), R(4)("x"), C(5)("x"));
  Add(p, kHwMultiply, O(1), R(4)("x"), C(6));
  Add(p, kHwMove, O(3), V(7));
  Epilogue(p);
}

// Writes what it likes, but reads only what is written.
struct RandomProgram {
  explicit RandomProgram(uint32_t seed) : random(seed) {}

  uint32_t Below(uint32_t n) { return random() % n; }

  // Picks a source whose selected components have been written. Unwritten registers fall back to
  // v0, because their contents would be undefined and the comparison meaningless.
  Operand Readable() {
    static const HwAddressForm* const forms[] = {&kByShaderAddress, &kByShaderAddressHigh, &kByDriverConstants};
    switch (Below(5)) {
      case 0: return V(Below(4));
      // Relative forms wait until a0 has been loaded.
      case 1: return {kHwConstant, Below(30), kHwIdentity, false, Below(2) && addressed ? forms[Below(3)] : nullptr};
    }
    Operand from = Below(6) ? R(Below(temporaries)) : S(Below(2));
    // Now and then a coordinate slot, one of 0, 4, 8 and 12, the same that AppendTo writes.
    if (!Below(20)) from = {kHwConstant, Below(4) * 4, kHwIdentity, false, &kByCoordinateSlots};
    uint32_t known = written[{from.file, from.reg}];
    if (!known) return V(0);
    from.components = 0;
    for (uint32_t c = 0; c < 4; ++c) {
      // Fully written registers mostly keep the identity swizzle; otherwise the draw includes the
      // literals 4 and 5. A component that isn't written is drawn again: with x and z known (5), y
      // fails and the loop goes on until it hits 0 or 2. It ends because known isn't zero here.
      uint32_t selector = known == kMaskAll && Below(4) ? c : Below(6);
      while (selector < 4 && !(known >> selector & 1)) selector = Below(4);
      from.components |= selector << 3 * c;
    }
    return from;
  }

  // Appends one random instruction and notes what it wrote. Repeated entries in the table make an
  // operation more frequent.
  void AppendTo(CShaderIrProgram* program) {
    static const uint32_t operations[] = {
        kHwMove, kHwMove, kHwMove, kHwReciprocal, kHwReciprocalRoot, kHwLit, kHwFraction, kHwAdd, kHwSubtract, kHwLess,
        kHwMultiply, kHwMultiply, kHwMultiplyAdd, kHwMultiplyAdd, kHwDot4, kHwDot3, kHwExp, kHwDivide, kHwGreaterEqual};
    uint32_t operation = operations[Below(std::size(operations))];
    Operand to = R(Below(temporaries));
    switch (Below(16)) {
      case 0: if (scratches) to = S(Below(2)); break;
      case 1: to = O(Below(12)); break;
      case 2: to = R(Below(2) ? 14 : 15); break;
      case 3: to = Slot(Below(4) * 4); operation = kHwMove; break;
      case 4: to = A0(); operation = kHwLoadAddress; break;
    }
    // The source is a placeholder; the loop below replaces the three of them.
    HwInstrDesc desc = Describe(operation, to, {kHwInput, 0});
    uint32_t mask = Below(3) ? 1 + Below(15) : kMaskAll;
    // Loading a0 as a whole lets the single flag addressed stand for its components.
    if (to.file == kHwAddress) mask = kMaskAll;
    desc.writeMask = mask;
    // An instruction reads one input, one constant, and one swizzle in its second and third source.
    bool address = to.address, constant = false, swizzled = false;
    // One input is chosen up front, and it replaces a drawn source that would break a limit. It
    // has identity swizzle and no address, so it can't break another one.
    const Operand input = V(Below(4));
    for (uint32_t s = 0; s < 3; ++s) {
      Operand from = Readable();
      if (from.file == kHwInput || (from.file == kHwConstant && constant) || (from.address && address) ||
          (s == 2 && from.components != kHwIdentity && swizzled))
        from = input;
      if (from.address) desc.SetAddress(*from.address);
      address |= from.address != nullptr;
      constant |= from.file == kHwConstant;
      swizzled |= s == 1 && from.components != kHwIdentity;
      desc.sources[s] = {false, from.file, from.reg, Below(4) == 0, from.components, from.address != nullptr};
    }
    ASSERT_TRUE(program->Append(&desc));
    // Recorded after the sources were drawn, so an instruction can't count on its own result.
    written[{to.file, to.reg}] |= mask;
    addressed |= to.file == kHwAddress;
  }

  std::mt19937 random;
  uint32_t temporaries = 12;
  bool scratches = true;
  bool addressed = false;
  std::map<std::pair<uint32_t, uint32_t>, uint32_t> written;
};

TEST(VsIr, OptimisedProgramsComputeTheSame) {
  // Starts one above the given seed: 16 with one call runs seed 17 alone.
  for (uint32_t seed = 1 + Given("SEED"), end = seed + Given("CALLS", 160); seed < end; ++seed) {
    CShaderIrProgram plain, fast;
    for (CShaderIrProgram* program : {&plain, &fast}) {
      RandomProgram random(seed);
      // Between 2 and 12 registers. Few of them mean much reuse, which is where renaming and
      // reordering can go wrong.
      random.temporaries = 2 + seed % 11;
      for (uint32_t i = seed % 150; i--;) random.AppendTo(program);
      Epilogue(program);
    }
    plain.Optimise({0, 4});
    // Without the flag the program keeps one node for each appended instruction: seed 151 gives 1
    // + 7.
    ASSERT_EQ(plain.GetNodes().Size(), seed % 150 + 7);
    fast.Optimise({kCompileOptimise, 4});
    ASSERT_EQ(Evaluate(plain), Evaluate(fast)) << "seed " << seed << "\n" << Text(plain) << "\n" << Text(fast);
    ASSERT_LE(Cost(fast), Cost(plain)) << seed;
  }
}

// The board finds instructions that no engine can issue.
TEST(VsIr, OptimisedProgramsRunTheSame) {
  for (uint32_t seed = 1 + Given("SEED"), end = seed + Given("CALLS", 200); seed < end; ++seed) {
    std::array<host::chip::VertexEngine::Vertices, 2> vertices;
    for (uint32_t optimise : {0u, 1u}) {
      CShaderIrProgram ir;
      RandomProgram random(seed);
      random.temporaries = 2 + seed % 11;
      // Gives the twelve outputs a value first, since the random part writes just some of them and
      // the comparison covers whole outputs.
      for (uint32_t i = 0; i < 12; ++i) Add(&ir, kHwMove, O(i), V(i));
      for (uint32_t i = 4 + seed % 30; i--;) random.AppendTo(&ir);
      ir.Optimise({optimise, 4});
      HwProgramState program;
      ASSERT_TRUE(BuildHwVertexProgram(&program, ir, {0, 4}, {}));
      const host::chip::VertexProgram run(program.image[program.first].words, program.end - program.first);
      ASSERT_EQ(run.Fault(), "") << "seed " << seed << "\n" << Text(ir);

      host::chip::VertexEngine engine;
      // Seeded alike in both rounds, so both programs get the same constants and vertices.
      std::mt19937 values(seed);
      auto fill = [&](host::chip::Vector& vector) {
        // Sixteenths from -2 to 2, which floats hold exactly: 0 gives -2 and 64 gives 2.
        for (float& value : vector) value = static_cast<int>(values() % 65) / 16.0f - 2;
      };
      for (auto& constant : engine.constants) fill(constant);
      for (auto& vertex : vertices[optimise])
        for (auto& input : vertex.inputs) fill(input);
      engine.Run(run, vertices[optimise]);
    }
    // Compares bytes, not floats: equal NaNs pass, and 0 differs from -0.
    for (uint32_t i = 0; i < 3; ++i)
      ASSERT_EQ(memcmp(&vertices[0][i].outputs, &vertices[1][i].outputs, sizeof(vertices[0][i].outputs)), 0) << seed;
  }
}

// An instruction whose result moved to a scratch register writes no other one, and reads one at most.
TEST(VsIr, ResultsMoveToScratchRegistersOneAtATime) {
  uint32_t moved = 0;
  for (uint32_t seed = 1 + Given("SEED"), end = seed + Given("CALLS", 200); seed < end; ++seed) {
    CShaderIrProgram program;
    RandomProgram random(seed);
    // The generator writes no scratch registers here, so those found below come from the
    // optimiser.
    random.scratches = false;
    random.temporaries = 2 + seed % 11;
    for (uint32_t i = 60; i--;) random.AppendTo(&program);
    program.Optimise({kCompileOptimise, 4});
    for (const IrNode& node : program.GetNodes()) {
      uint32_t writes = 0, reads = 0;
      for (uint32_t number : node.units) {
        if (number == kIrNoOperation) continue;
        const IrOperation& operation = program.Operation(number);
        if (operation.destFile == kHwScratch) writes |= 1u << operation.destReg;
        for (uint32_t i = 0; i < operation.sourceCount; ++i)
          if (operation.sources[i].file == kHwScratch) reads |= 1u << operation.sources[i].reg;
      }
      // One bit a register over both units, so 3 would mean that s0 and s1 are written together.
      ASSERT_NE(writes, 3u) << seed << "\n" << Text(program);
      ASSERT_TRUE(!writes || reads != 3) << seed << "\n" << Text(program);
      moved += writes != 0;
    }
  }
  // Without enough moved results the checks above would pass on nothing.
  EXPECT_GT(moved, 100u);
}

// The optimised cost may be three quarters of the plain one at most: 80 has to come down to 60.
TEST(VsIr, TheOptimiserPays) {
  for (auto make : {Lit, Skin}) {
    CShaderIrProgram plain, fast;
    make(&plain);
    make(&fast);
    fast.Optimise({kCompileOptimise, 4});
    EXPECT_EQ(Evaluate(plain), Evaluate(fast));
    EXPECT_LE(Cost(fast) * 4, Cost(plain) * 3) << Text(fast);
  }
}

}  // namespace

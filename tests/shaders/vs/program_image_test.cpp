/*
 * Checks the finished program image: its end, the instruction sequences that settings add behind
 * the shader, and what happens when memory runs out. Built makes a small program from moves and
 * builds its image. Tests then write the settings straight into the program and call
 * EmitFixedSequences, which has to run after a change for the image to follow. Words and Tail read
 * the result back, the first as raw words, the second as operation numbers.
 */
#include "driver/shaders/vs/program_image.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "host/engine/books.h"
#include "tests/random.h"
#include "tests/shaders/vs/ir_builder.h"

namespace {

using namespace vs_test;

struct Built {
  explicit Built(ShaderCompileArgs args, uint32_t body = 1, bool pointSize = false) {
    CShaderIrProgram ir;
    for (uint32_t i = 0; i < body; ++i) {
      // A move to r15.x is how the shader itself writes a point size. Inputs wrap at 16, so that
      // long bodies stay within the registers.
      HwInstrDesc desc = Describe(kHwMove, pointSize ? R(15)("x") : R(1), V(i % 16));
      EXPECT_TRUE(ir.Append(&desc));
    }
    ShaderCompileResult result;
    // Marks the four texture coordinate sets as redirected throughout. The tables below show an
    // effect just with kCompileRedirectTexcoords; without it the tail stays empty.
    for (uint32_t set = 0; set < 4; ++set) result.redirected[kHwOutTexcoord + set] = kMaskAll;
    EXPECT_TRUE(BuildHwVertexProgram(&program, ir, args, result));
  }

  std::vector<uint32_t> Words() const {
    // The range runs from the first instruction up to the end, which is exclusive, and takes the
    // image as one run of words.
    return {program.image[program.first].words, program.image[program.end].words};
  }
  // Unit x 256 + opcode of every instruction behind the shader, without padding and end.
  std::vector<uint32_t> Tail() const {
    std::vector<uint32_t> operations;
    for (uint32_t i = program.bodyEnd; i < program.end; ++i) {
      const uint32_t* words = program.image[i].words;
      // Unit 0 has its opcode in bits 23 to 30 of the third word, unit 1 in bits 9 to 12 of the
      // second. A second word of 0x00444200 gives 1 and is listed as 257. When both units are
      // busy, just unit 1 is listed.
      uint32_t unit0 = words[2] >> 23 & 0xFF, unit1 = words[1] >> 9 & 15;
      if (unit0 >= kHwFirstOpcode && (unit0 != kHwNothing0 || unit1)) operations.push_back(unit1 ? 256 + unit1 : unit0);
    }
    return operations;
  }

  HwProgramState program;
};

TEST(VsProgram, EndsAsTheEngineWants) {
  struct Case {
    uint32_t flags, body, count;  // instructions that are handed out
  };
  // Counts include padding and end. A body of 29 takes 31 instructions, but 34 with
  // kCompileEndInsideBlock, the same as bodies of 31 and 32; three ends add two to the shortest
  // program, 10 to 12.
  for (Case c : {Case{0, 1, 10}, {0, 8, 10}, {0, 9, 11}, {kCompileThreeEnds, 1, 12}, {0, 29, 31},
                 {kCompileEndInsideBlock, 28, 30}, {kCompileEndInsideBlock, 29, 34}, {kCompileEndInsideBlock, 31, 34},
                 {kCompileEndInsideBlock, 32, 34}, {kCompileEndInsideBlock | kCompileThreeEnds, 61, 68}}) {
    Built built({c.flags, 4}, c.body);
    std::vector<uint32_t> words = built.Words();
    EXPECT_EQ(words.size(), c.count * 3) << c.flags << " " << c.body;
    uint32_t ends = c.flags & kCompileThreeEnds ? 3 : 1;
    // The closing instruction and one end, or three; whatever comes before them isn't compared.
    std::vector<uint32_t> end = {0x00000200, 0x00040000, 0x14C00000};
    for (uint32_t i = 0; i < ends; ++i) end.insert(end.end(), {0x00000200, 0x00040000, 0});
    EXPECT_EQ(std::vector<uint32_t>(words.end() - end.size(), words.end()), end);
  }
}

TEST(VsProgram, SequencesFollowTheSettings) {
  // Settings that are applied, the operations expected in the tail in order, and the expected
  // output flags. The last two fields choose how the shader is built.
  struct Case {
    std::vector<std::pair<HwProgramProperty, uint32_t>> settings;
    std::vector<uint32_t> operations;
    uint32_t flags;
    bool pointSize = false;
    uint32_t compile = 0;
  };
  const uint32_t mov = kHwMove, mul = kHwMultiply;
  const Case cases[] = {
      {{}, {}, 0},
      {{{kPropClipPlanes, 1u << 31}}, {}, 0},
      {{{kPropClipPlanes, 3}}, {122, 121, 109}, 1u << 10},
      {{{kPropClipPlanes, 0x80000020}}, {122, 121, 109}, 1u << 10},
      {{{kPropClipPlanes, 1}, {kPropPositionTest, 1}},
       {100, mov, 122, 115, 115, 121, 121, 121, 121, 121, 121, 121, 109},
       1u << 10},
      {{{kPropTexcoordW, 5}, {kPropTexcoordDefaults, 1}}, {mov, mov, mov}, 0x58},
      {{{kPropPointSize, 1}}, {mov, 118}, 1u << 9},
      {{{kPropPointSize, 2}}, {}, 0},
      {{}, {118}, 1u << 9, true},
      {{}, {mov, mov, mov, mov}, 0x78, false, kCompileRedirectTexcoords},
      // x, y and z scaled, w copied
      {{{kPropTexcoordProcessing, 1}}, {mov, mul, mov, mov, mov, mov}, 0x78, false, kCompileRedirectTexcoords},
      {{{kPropTexcoordProcessing, 1 << 4}},
       {mov, mov, mov, 120, 138, mov, mov, mov, mov, mov, mov, mov},
       0x78,
       false,
       kCompileRedirectTexcoords},
      // divided sets aren't scaled as well
      {{{kPropTexcoordProcessing, 1 << 5 | 15}},
       {mov, mul, mov, mov, mov, 98, 98, 98, 137, 137, 137, mov, mov, mov, mov},
       0x78,
       false,
       kCompileRedirectTexcoords},
  };
  for (const Case& c : cases) {
    Built built({c.compile, 4}, 1, c.pointSize);
    for (auto [property, value] : c.settings) built.program.settings[property] = value;
    EmitFixedSequences(&built.program);
    // The difference of pointers is the number of the row, for the message.
    EXPECT_EQ(built.Tail(), c.operations) << &c - cases;
    EXPECT_EQ(built.program.outputFlagsFixed, c.flags) << &c - cases;
  }
}

// Between draws settings change in any order, and nothing of the earlier ones stays.
TEST(VsProgram, SettingsLeaveWhatAFreshProgramHas) {
  std::mt19937 random(1 + Given("SEED"));
  for (uint32_t flags : {0u, 4u, 16u, 24u}) {
    for (uint32_t param = 0; param <= 4; ++param) {
      // Lives through the fifty rounds and collects their changes, while its counterpart is built
      // anew each time.
      Built used({flags, param}, 20);
      for (int round = 0; round < 50; ++round) {
        Built fresh({flags, param}, 20);
        for (HwProgramProperty property :
             {kPropClipPlanes, kPropPointSize, kPropTexcoordW, kPropTexcoordDefaults, kPropDepthOffset,
              kPropTexcoordProcessing, kPropPositionTest, kPropDepthBytes})
          if (random() % 3 == 0) used.program.settings[property] = random() % 2 ? 1 : random();
        // Copies the settings as a whole, since those of earlier rounds still apply to the used
        // program.
        memcpy(fresh.program.settings, used.program.settings, sizeof(fresh.program.settings));
        EmitFixedSequences(&fresh.program);
        EmitFixedSequences(&used.program);
        ASSERT_EQ(used.Words(), fresh.Words());
        ASSERT_EQ(used.program.outputFlagsFixed, fresh.program.outputFlagsFixed);
        // Rewriting the sequences must not outgrow the room that the image got when it was built.
        ASSERT_LE(used.program.end, used.program.capacity);
      }
    }
  }
}

TEST(VsProgram, RefusedMemoryGivesNoProgram) {
  const host::Books books;
  // Refuses the k-th allocation, with k rising by one each round, until a round asks for fewer
  // than k and so runs undisturbed. If a build needs 12, the round with k = 13 is the last, and it
  // must succeed.
  for (uint32_t k = 1, asked = k; asked >= k; ++k) {
    CShaderIrProgram ir;
    HwProgramState program;
    ShaderCompileResult result;
    // Filled before refusal starts, so these allocations aren't part of the count.
    result.constants.Append({});
    result.declarations.Append({});
    host::RefuseAllocation(k);
    bool complete = true;
    // Goes on after a failed Append, as a caller that ignores the result would.
    for (uint32_t i = 0; i < 300; ++i) {
      HwInstrDesc desc = Describe(kHwAdd, O(i % 12), V(0), V(0));
      complete &= ir.Append(&desc) != FALSE;
    }
    ir.Optimise({kCompileOptimise, 4});
    BOOL built = BuildHwVertexProgram(&program, ir, {0, 4}, result);
    asked = host::AllocationsAsked();
    // Switched off before the checks, which may allocate themselves.
    host::RefuseAllocation(0);
    // A lost instruction has to fail the build later on, even if the build itself gets its memory.
    EXPECT_TRUE(complete || !built);
    EXPECT_TRUE(asked >= k || built);
    // A failed build leaves no trace: no image and a body end of 0. With the 300 instructions in
    // place the body ends at 301.
    EXPECT_EQ(program.bodyEnd, built ? 301u : 0u);
    EXPECT_EQ(program.image != nullptr, built != FALSE);
  }
  EXPECT_EQ(books.Left(), "");
}

}  // namespace

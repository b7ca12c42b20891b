/*
 * Checks combiner programs by what they compute. Each test sets a program up, RunProgram applies
 * it to up to four texels, and the colour is held against plain arithmetic with a small tolerance.
 * Further tests look at the encoded stages, for the scales that a constant can't hold alone and
 * for the stages that a shorter program has to reset.
 */
#include "driver/state/stage_program.h"

#include <algorithm>

#include "tests/state/combiner.h"

namespace {

using host::chip::Colour;

// Channels reach 1023, which stands for one.
constexpr Colour kFirst = {900, 300, 60, 512}, kSecond = {90, 600, 30, 1023}, kThird = {30, 0, 300, 0};

void ExpectNear(const Colour& colour, double red, double green, double blue, double by) {
  EXPECT_NEAR(colour[0], red, by);
  EXPECT_NEAR(colour[1], green, by);
  EXPECT_NEAR(colour[2], blue, by);
}

TEST(StageProgram, ANewProgramTakesTheTexelAsItIs) {
  CStageProgram program;
  EXPECT_EQ(RunProgram(&program, {kFirst, kSecond}), kFirst);
  EXPECT_EQ(StageTableWord(&program), 0u);
}

TEST(StageProgram, GreysWeighTheColours) {
  CHandlerStageProgram program;
  HandlerStageProgramEnableExtra(&program);
  EXPECT_EQ(StageTableWord(&program), 1u);
  Colour colour = RunProgram(&program, {kFirst, kSecond, kThird, kFirst});
  EXPECT_EQ(colour[0], colour[1]);
  EXPECT_EQ(colour[0], colour[2]);
}

TEST(StageProgram, TheMeanOfThreeTexels) {
  CMipStageProgram program;
  // Red is (900 + 90 + 30) / 3 = 340. The fourth texel doesn't count.
  ExpectNear(RunProgram(&program, {kFirst, kSecond, kThird, kThird}), 340, 300, 130, 2);
}

TEST(StageProgram, ScalesReachBeyondOne) {
  struct Case { float scale; uint32_t shift, constant; };
  // A constant holds at most one, in steps of 1/1024, so the output shift supplies powers of two:
  // 1.5 is 768/1024 shifted by 1. Full scale is cut to 1023, and negative values are stored in 11
  // bits, -3 as 2048 - 768 with shift 2.
  for (const Case& c : std::initializer_list<Case>{{1, 0, 1023},
                                                   {1.5f, 1, 768},
                                                   {4, 2, 1023},
                                                   {-3, 2, 2048 - 768},
                                                   {8, 3, 1023},
                                                   {-8, 3, 1024},
                                                   {0.25f, 0, 256}}) {
    SCOPED_TRACE(c.scale);
    CScaledStageProgram program;
    ScaledStageProgramSetup(&program, 258, c.scale);
    ASSERT_TRUE(StageProgramValidate(&program));
    EXPECT_EQ(program.stages[0].output >> 17 & 7, c.shift);
    EXPECT_EQ(program.stages[0].constants[0].greenBlue, c.constant << 16 | c.constant);
    EXPECT_EQ(program.stageCount, 1u);
  }
}

// Of the first texel, and of the second, which stands for numbers from -1 to 1.
TEST(StageProgram, SumsAndProductsOfTexels) {
  for (const float scale : {0.5f, -0.25f})
    for (uint32_t mode = 256; mode <= 260; ++mode) {
      SCOPED_TRACE(testing::Message() << mode << ", " << scale);
      CScaledStageProgram program;
      ScaledStageProgramSetup(&program, mode, scale);
      const Colour found = RunProgram(&program, {kFirst, kThird, kSecond, kThird});
      for (uint32_t i = 0; i < 3; ++i) {
        const double a = kFirst[i] / 1023, b = 2 * kSecond[i] / 1023 - 1;
        const double results[] = {(a * scale + b + 1) / 2, (a * scale + 1) / 2, b * scale, (b * scale + 1) / 2,
                                  (b + scale + 1) / 2};
        // Results outside 0 to 1 are clamped before the comparison, as the combiner can't return
        // them.
        EXPECT_NEAR(found[i], 1023 * std::clamp(results[mode - 256], 0.0, 1.0), 4) << i;
      }
    }
}

// The engine keeps the stages of the program before.
TEST(StageProgram, AShorterProgramEndsTheLongerOnesStages) {
  CStageProgram program;
  program.stageCount = 7;
  program.stages[6].output = 0x123456;
  // Seven stages are rounded up to ten, and the unused ones get the default output.
  EXPECT_EQ(StageTableCount(&program), 10u);
  EXPECT_EQ(program.stages[7].output, 0x400400u);
  program.stageCount = 1;
  // Spoils each output first, so that stages 1 to 4 show the default only if the call has reset
  // them.
  for (CombinerStage& stage : program.stages) stage.output |= 0x800;
  EXPECT_EQ(StageTableCount(&program), 5u);
  for (uint32_t k = 1; k < 5; ++k) EXPECT_EQ(program.stages[k].output, 0x400400u) << k;
}

}  // namespace

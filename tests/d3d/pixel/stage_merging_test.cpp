/*
 * Checks that MergeStages shortens a list of combiner stages without changing its result. Random
 * stages run one by one through the tests' Combiner, then the merged list runs from the same
 * starting registers, and the current colour has to come out equal to the last bit. Lists that
 * can't be merged are passed over.
 */
#include <gtest/gtest.h>

#include <random>

#include "driver/d3d/pixel/pixel_program.h"
#include "tests/random.h"
#include "tests/state/combiner.h"

namespace {

using host::chip::Combiner;

// One after the other, however many there are.
void RunStages(const PixelCombinerStage* stages, uint32_t count, Combiner::Registers* registers) {
  for (uint32_t k = 0; k < count; ++k) {
    Combiner combiner;
    for (uint32_t name : {0, 2, 4, 8, 10}) {
      // Slot 0 gets the stage and the others an empty one, so a Combiner does the work of one
      // stage and the registers carry the result on.
      const PixelCombinerStage stage = name ? PixelCombinerStage() : stages[k];
      combiner.Write(kPktStageInput, stage.colour.input | name);
      combiner.Write(kPktStageAlphaInput, stage.alpha.input);
      combiner.Write(kPktStageOutput, stage.colour.output);
      combiner.Write(kPktStageAlphaOutput, stage.alpha.output);
      for (uint32_t i = 0; i < 2; ++i) {
        // Spreads the small constants over ten bits. The factor is odd, so different bytes stay
        // different: 1 gives 37, 28 gives 1036 - 1024 = 12.
        auto number = [&](uint32_t component) { return stage.constants[i][component] * 37u % 1024; };
        combiner.Write(kPktStageConstants + 2 * i, number(3) << 16 | number(0));
        combiner.Write(kPktStageConstants + 2 * i + 1, number(1) << 16 | number(2));
      }
    }
    combiner.Prepare(false);
    combiner.Run(*registers);
  }
}

}  // namespace

TEST(StageMerging, KeepsTheResult) {
  std::mt19937 random(3 + Given("SEED"));
  auto below = [&](uint32_t count) { return uint32_t(random() % count); };
  int merged = 0;
  for (int round = 0; round < 3000; ++round) {
    auto half = [&](CombinerOperation operation) {
      constexpr uint8_t kRegisters[] = {0, 1, 4, 4, 5, kRegisterConstant0, kRegisterConstant0 + 1, kRegisterDiffuse};
      CombinerOperand operands[3];
      for (CombinerOperand& operand : operands)
        operand = {kRegisters[below(8)], uint8_t(below(2)), uint8_t(below(2) ? 0 : below(5))};
      constexpr uint8_t kTargets[] = {0, 1, 4, 4, 5};
      return MakeCombinerHalf(operation, operands, {kTargets[below(5)], 0, below(2) != 0});
    };
    PixelCombinerStage stages[kMostPixelStages];
    uint32_t count = 11 + below(12);
    for (uint32_t k = 0; k < count; ++k) {
      constexpr CombinerOperation kOperations[] = {kCombineTake, kCombineMultiplyAdd, kCombineMix,
                                                   kCombineAdd,  kCombineDot4,        kCombineChooseByHalf};
      PixelCombinerStage& stage = stages[k];
      // A dot product of three takes both halves at once. Otherwise a half stays empty every other
      // time, which leaves room for merging.
      const bool isSum = below(8) == 0;
      if (isSum || below(2)) stage.colour = half(isSum ? kCombineDot3 : kOperations[below(6)]);
      if (isSum || below(2)) stage.alpha = half(isSum ? kCombineDot3 : kOperations[below(6)]);
      stage.constantCount = 2;
      for (auto& constant : stage.constants)
        for (uint32_t i = 0, first = 4 * below(8); i < 4; ++i) constant[i] = uint8_t(first + i);
    }
    Combiner::Registers expected = {};
    for (auto& colour : expected)
      for (double& value : colour) value = below(1024);
    // Copied before the first run changes them. That run must also precede MergeStages, which
    // rewrites the stages in place.
    Combiner::Registers registers = expected;
    RunStages(stages, count, &expected);
    if (!MergeStages(stages, &count)) continue;
    ++merged;
    ASSERT_LE(count, kSamplers);
    RunStages(stages, count, &registers);
    ASSERT_EQ(registers[Combiner::kCurrent], expected[Combiner::kCurrent]) << round;
  }
  // Without enough merged rounds the comparison above would prove little.
  EXPECT_GT(merged, 1000);
}

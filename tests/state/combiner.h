// Runs combiner programs as the board does.
#pragma once

#include <gtest/gtest.h>

#include "driver/state/stage_program.h"
#include "host/board/combiner.h"

// By register: texels in 0-3, red, green, blue, alpha; 1 is 1023.
using Texels = std::array<host::chip::Colour, 4>;

// Registers beyond the texels start at zero, and the result is read from kCurrent after the run.
// Prepare has to come before Run and be told the same number of stages that the program was
// written for.
inline host::chip::Colour RunCombiner(host::chip::Combiner& combiner, bool hasAllStages, const Texels& texels) {
  host::chip::Combiner::Registers registers{};
  for (size_t k = 0; k < texels.size(); ++k) registers[k] = texels[k];
  combiner.Prepare(hasAllStages);
  combiner.Run(registers);
  return registers[host::chip::Combiner::kCurrent];
}

// Writes the program both ways that it can go, and expects the same colour from both.
inline host::chip::Colour RunProgram(CStageProgram* program, const Texels& texels) {
  const bool hasAllStages = StageTableCount(program) == 10;
  host::chip::Combiner listed, exported;

  // The list writes into this array without owning it, so it must stay alive until the pairs are
  // read below.
  RegisterValue pairs[RegWriteList::kRoom];
  RegWriteList list = {};
  list.buffer = pairs;
  list.kind = 1;
  EXPECT_TRUE(StageProgramEmit(program, &list));
  // Offsets count bytes from 0x1000 and Write takes words: 0x1008 becomes 2.
  for (uint32_t i = 0; i < list.count; ++i) listed.Write((pairs[i].offset - 0x1000) / 4, pairs[i].value);

  TexStageBlock block;
  TexStageBlockInit(&block);
  EXPECT_TRUE(StageProgramExport(program, &block));
  EXPECT_EQ(block.samplerCount, hasAllStages ? 10 : 5);
  // Stage numbers in the order of the exported records. A program of five stages uses the first
  // five, all even.
  constexpr uint32_t kNames[] = {0, 2, 4, 8, 10, 1, 3, 5, 9, 11};
  for (uint32_t k = 0; k < block.samplerCount; ++k) {
    const SamplerRecord& stage = block.samplers[k];
    // Of these writes the input word alone carries the stage number, so it goes first and the
    // others follow for that stage.
    exported.Write(kPktStageInput, stage.input | kNames[k]);
    exported.Write(kPktStageAlphaInput, stage.alphaInput);
    exported.Write(kPktStageOutput, stage.output);
    exported.Write(kPktStageAlphaOutput, stage.alphaOutput);
    const uint32_t constants[] = {stage.constant0A, stage.constant0B, stage.constant1A, stage.constant1B};
    for (uint32_t i = 0; i < 4; ++i) exported.Write(kPktStageConstants + i, constants[i]);
  }

  const host::chip::Colour colour = RunCombiner(exported, hasAllStages, texels);
  EXPECT_EQ(colour, RunCombiner(listed, hasAllStages, texels));
  return colour;
}

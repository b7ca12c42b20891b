// What composed programs are made from. A key has everything that the composer reads of a state, and the composer reads
// nothing else: states with equal keys share a program.
#pragma once

#include <bit>

#include "driver/shaders/pipe_inputs.h"

// Words of the state, without most of what makes no difference to the program.
struct VertexProgramKey {
  uint32_t sum;  // of the others: tells most keys apart at once
  PipelineFeatures features;
  PipelineModes modes;  // the class is kClassPoints or none
  VertexFlags flags;
  StageSummaryFlags stageFlags;
  uint8_t blendMatrices;
  uint8_t stageCount;
  uint8_t vertexFog;  // FogMode + 1; 0 when it is off
  uint8_t isTableFog : 1, isTableByDepth : 1, isFogByRange : 1, unused : 5;
  LightInputs lights;
  StageWord stages[kMostStages];  // the set is how many coordinates the vertex has, 0 for four
};

// Kinds of stage programs: 0 assembles, 2 to 5 are parts of a primitive's set-up, 6 is all of it.
inline constexpr uint32_t kStageSetup = 6;

struct StageProgramKey {
  uint32_t kind : 3;
  uint32_t isLine : 1, isQuad : 1;
  uint32_t fill : 2;  // FillMode
  uint32_t cull : 2;  // CullMode
  uint32_t clipPlanes : 3;
  uint32_t isBiased : 1;
  uint32_t hasCornerPoints : 1;
  uint32_t isWide : 1, isWideLate : 1;
  uint32_t isStippled : 1, stippleRestarts : 1, stippleRepeats : 1;
  uint32_t clipsLater : 1;
  uint32_t : 12;
  uint32_t wraps;  // four bits for each texture stage
};

// Of a program; the other half is zero.
struct ProgramKey {
  VertexProgramKey vertices;
  StageProgramKey stage;
};

// FALSE for states that no program can do. The composer refuses more of them.
BOOL ProgramKeyFill(VertexProgramKey* program, const PipeStateInputs& inputs, const FixedFunctionKey& key);
BOOL ProgramKeyInit(StageProgramKey* program, uint32_t kind, const PipeStateInputs& inputs, const FixedFunctionKey& key,
                    BOOL clipsLater);

void ProgramKeySum(VertexProgramKey* key);

inline BOOL ProgramKeyMatch(const VertexProgramKey& a, const VertexProgramKey& b) {
  using Words = uint32_t[sizeof(VertexProgramKey) / 4];
  const Words &x = reinterpret_cast<const Words&>(a), &y = reinterpret_cast<const Words&>(b);
#pragma GCC unroll 16
  for (uint32_t i = 1; i < sizeof(Words) / 4; ++i)
    if (x[i] != y[i]) return FALSE;
  return TRUE;
}
inline BOOL ProgramKeyMatchQuick(const StageProgramKey& a, const StageProgramKey& b) {
  return std::bit_cast<uint64_t>(a) == std::bit_cast<uint64_t>(b);
}

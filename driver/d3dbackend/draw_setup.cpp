// The programs of a draw, and what the streams and the engine's control word have to know of it.
#include "driver/core/settings.h"
#include "driver/d3dbackend/pipeline_state.h"

void CPipelineState::SetProgram(BltProgram place, CHwProgram* program, uint32_t group) {
  if (registers_->programs[place] == program && program->isResident) return;
  registers_->programs[place] = program;
  registers_->dirty->groups[0] |= group;
}

BOOL CPipelineState::PipeStateSelectVertexProgram() {
  CHwProgram* program = shaders_.Program();
  if (program) {
    PipeStateBuildShaderOptions(program);
  } else {
    program = GetVertexProgram(adapter_->programLibrary, &composed_, *inputs_, key_, {registers_->programs, kBltPrograms});
    if (!program) return FALSE;
  }
  SetProgram(kVertexProgram, program, kGroupVertexProgram);
  return TRUE;
}

BOOL CPipelineState::PipeStateSelectStagePrograms() {
  CHwProgram* program = GetProgramKinds2to6(adapter_->programLibrary, &composed_, kStageSetup, *inputs_, key_,
                                            {registers_->programs, kBltPrograms});
  if (!program) return FALSE;
  SetProgram(kStageProgram6, program, kGroupStagePrograms);
  return TRUE;
}

// The fixed sequences behind the shader's own instructions.
void CPipelineState::PipeStateBuildShaderOptions(CHwProgram* program) {
  const StageSummary& stages = *inputs_->stages;
  const StageSummaryFlags& flags = stages.flags;
  const bool isPoint = key_.modes.primitiveClass == kClassPoints || key_.features.cornerPoints;
  constexpr uint8_t kEyeVectors[] = {0, 0, 1, 3, 7};
  uint32_t coordinates = flags.eyeVectorInRows << 4 | flags.cubeByRows << 5;
  for (uint32_t i = 0; i < stages.count && i < kMostStages; ++i) {
    const StageWord& word = stages.stages[i].word;
    if (word.coordinateSet >= kMostStages) continue;
    if (word.isCube) coordinates |= 1u << word.coordinateSet;
    else if (word.isProjected && isPoint) coordinates |= 1u << (10 + word.coordinateSet);
  }
  BOOL hasChanged = HwProgramSetOption(program, kPropClipPlanes, (1u << key_.modes.clipPlanes) - 1);
  hasChanged |= HwProgramSetOption(program, kPropPointSize, isPoint);
  hasChanged |= HwProgramSetOption(program, kPropTexcoordW,
                                   flags.eyeVector && stages.count <= kMostStages ? kEyeVectors[stages.count] : 0);
  hasChanged |= HwProgramSetOption(program, kPropDepthOffset, key_.features.depthBias);
  hasChanged |= HwProgramSetOption(program, kPropTexcoordProcessing, coordinates);
  hasChanged |= HwProgramSetOption(program, kPropTableFog, inputs_->fog->table != kTableByPixel);
  if (hasChanged) adapter_->programLibrary->HwProgramRebuild(program);
}

void CPipelineState::PipeStateBuildSetupWord() {
  const VertexState& in = *inputs_;
  const CVertexDecl& declaration = *shaders_.Declaration();
  DrawSetup next = *setup_;
  next.operation = key_.features.cornerPoints ? kDrawSquares : kDrawTriangles;
  switch (key_.modes.primitiveClass) {
    case kClassPlainPoints: next.operation = kDrawPoints; break;
    case kClassPoints: next.operation = kDrawSquares; break;
    case kClassLines: next.operation = kDrawLines; break;
    default:
      if (key_.features.cornerPoints) break;
      if (in.modes.fill == kFillPoints) next.operation = kDrawPoints;
      if (in.modes.fill == kFillEdges) next.operation = kDrawLines;
  }
  next.isWireframe = IsByEdges();
  next.cull = in.modes.cull;
  next.shade = in.modes.shade;
  next.diffuseOffset = declaration.Has(kSlotDiffuse) ? declaration.Slot(kSlotDiffuse).offset : 0;
  next.specularOffset = declaration.Has(kSlotSpecular) ? declaration.Slot(kSlotSpecular).offset : 0;
  next.lastPixel = in.flags.lastPixel;
  next.hasDepthBias = key_.features.depthBias;
  if (next.isWireframe != setup_->isWireframe || next.cull != setup_->cull || next.shade != setup_->shade ||
      next.diffuseOffset != setup_->diffuseOffset || next.specularOffset != setup_->specularOffset ||
      next.hasDepthBias != setup_->hasDepthBias)
    next.dirty |= kSetupVertexMode;
  *setup_ = next;
  VertexAttrRoute();
}

// The programs of a draw, and what the streams and the engine's control word have to know of it.
#include "driver/d3dbackend/pipeline_state.h"

// The same program is set again if it has lost its place in memory, since only the dirty group
// gets it looked at once more.
void CPipelineState::SetProgram(BltProgram place, CHwProgram* program, uint32_t group) {
  if (registers_->programs[place] == program && program->isResident) return;
  registers_->programs[place] = program;
  registers_->dirty->groups[0] |= group;
}

// A shader of the application's brings its own program; otherwise one is found from the key for
// the fixed functions. On failure the register and the stale bit stay as they were, so the part
// still counts as unfinished.
BOOL CPipelineState::PipeStateSelectVertexProgram() {
  CHwProgram* program = shaders_.Program();
  if (program) {
    // Only the application's programs need this. The others get the key itself.
    PipeStateBuildShaderOptions(program);
  } else {
    program =
        GetVertexProgram(adapter_->programLibrary, &composed_, *inputs_, key_, {registers_->programs, kBltPrograms});
    if (!program) return FALSE;
  }
  SetProgram(kVertexProgram, program, kGroupVertexProgram);
  stale_ &= ~kPartVertexProgram;
  return TRUE;
}

BOOL CPipelineState::PipeStateSelectStagePrograms() {
  // A reference into key_, not a copy: the fields filled in here are part of the key that the
  // lookup below receives. They repeat modes and features, which therefore have to be up to date
  // before this call.
  StageKey& stage = key_.stageKey;
  stage.context = key_.modes.context;
  stage.primitiveClass = key_.modes.primitiveClass;
  stage.clipPlanes = key_.modes.clipPlanes;
  stage.wraps = key_.modes.wraps;
  stage.depthBias = key_.features.depthBias;
  stage.lastPixel = inputs_->flags.lastPixel;
  stage.fill = inputs_->modes.fill;
  stage.cull = inputs_->modes.cull;
  stage.stages = inputs_->stages->count;
  stage.cornerPoints = key_.features.cornerPoints;
  CHwProgram* program = GetProgramKinds2to6(adapter_->programLibrary, &composed_, kStageSetup, *inputs_, key_,
                                            {registers_->programs, kBltPrograms});
  if (!program) return FALSE;
  SetProgram(kStageProgram6, program, kGroupStagePrograms);
  // Reached only with a program in place.
  stale_ &= ~kPartStageProgram;
  return TRUE;
}

// The fixed sequences behind the shader's own instructions.
void CPipelineState::PipeStateBuildShaderOptions(CHwProgram* program) {
  // Options are set one by one, but the program is rebuilt at most once, and only if one of them
  // really changed.
  const StageSummary& stages = *inputs_->stages;
  const StageSummaryFlags& flags = stages.flags;
  const bool isPoint = key_.modes.primitiveClass == kClassPoints || key_.features.cornerPoints;
  // Indexed by the number of stages: 2 give 1, 3 give 3, 4 give 7. The check of the count below
  // protects it only while kMostStages is no more than 4.
  constexpr uint8_t kEyeVectors[] = {0, 0, 1, 3, 7};
  // Cubes take the bits from 0, by coordinate set, and projected coordinates of points those from
  // 10. Set 2 gives 1 << 2 for a cube and 1 << 12 for a projection. Stages that share a set share
  // its bit.
  uint32_t coordinates = flags.eyeVectorInRows << 4 | flags.cubeByRows << 5;
  for (uint32_t i = 0; i < stages.count && i < kMostStages; ++i) {
    const StageWord& word = stages.stages[i].word;
    // A larger number would shift into bits that mean something else.
    if (word.coordinateSet >= kMostStages) continue;
    if (word.isCube) coordinates |= 1u << word.coordinateSet;
    else if (word.isProjected && isPoint) coordinates |= 1u << (10 + word.coordinateSet);
  }
  // One bit per plane from the lowest: 3 planes give 7, none give 0.
  BOOL hasChanged = HwProgramSetOption(program, kPropClipPlanes, (1u << key_.modes.clipPlanes) - 1);
  // Joined with |= and not with ||, which would skip the remaining calls after the first change.
  hasChanged |= HwProgramSetOption(program, kPropPointSize, isPoint);
  hasChanged |= HwProgramSetOption(program, kPropTexcoordW,
                                   flags.eyeVector && stages.count <= kMostStages ? kEyeVectors[stages.count] : 0);
  hasChanged |= HwProgramSetOption(program, kPropDepthOffset, key_.features.depthBias);
  hasChanged |= HwProgramSetOption(program, kPropTexcoordProcessing, coordinates);
  hasChanged |= HwProgramSetOption(program, kPropTableFog, inputs_->fog->table != kTableByPixel);
  if (hasChanged) adapter_->programLibrary->HwProgramRebuild(program);
}

// Needs a vertex declaration, which is used without a check. Colours that it lacks get offset 0.
void CPipelineState::PipeStateBuildSetupWord() {
  const VertexState& in = *inputs_;
  const CVertexDecl& declaration = *shaders_.Declaration();
  // Marks the setup dirty only when a field really changes, so unchanged draws don't cause it to
  // be sent again.
  const auto set = [this](uint32_t* field, uint32_t value) {
    if (*field == value) return;
    *field = value;
    setup_->dirty |= kSetupVertexMode;
  };
  uint32_t operation = kDrawTriangles;
  // The order decides: what is a point or a line by its class stays one whatever the fill mode
  // says. Fill modes count only for what would be triangles.
  if (key_.modes.primitiveClass == kClassPlainPoints) operation = kDrawPoints;
  else if (key_.modes.primitiveClass == kClassPoints || key_.features.cornerPoints) operation = kDrawSquares;
  else if (key_.modes.primitiveClass == kClassLines || in.modes.fill == kFillEdges) operation = kDrawLines;
  else if (in.modes.fill == kFillPoints) operation = kDrawPoints;
  set(&setup_->operation, operation);
  set(&setup_->isWireframe, IsByEdges());
  set(&setup_->cull, in.modes.cull);
  set(&setup_->shade, in.modes.shade);
  set(&setup_->diffuseOffset, declaration.Has(kSlotDiffuse) ? declaration.Slot(kSlotDiffuse).offset : 0);
  set(&setup_->specularOffset, declaration.Has(kSlotSpecular) ? declaration.Slot(kSlotSpecular).offset : 0);
  set(&setup_->lastPixel, in.flags.lastPixel);
  set(&setup_->hasDepthBias, key_.features.depthBias);
}

/*
 * Builds programs for the combiner stages and passes them on, either as records in a TexStageBlock
 * or as register writes in a list. A change of settings only marks a program dirty;
 * StageProgramValidate then calls its Build and gives it a new revision. Export, emission and the
 * two queries all validate first, so they work on stages that fit the settings. Each Build calls
 * Start before it fills in its stages.
 */
#include "driver/state/stage_program.h"

#include "platform/board.h"

namespace {

constexpr uint32_t kFewStages = 5;
// Only two sizes are handed out: a program of 3 stages takes five slots, one of 6 takes kSamplers.
uint32_t StageSlots(const CStageProgram* program) { return program->stageCount > kFewStages ? kSamplers : kFewStages; }

void StageRecordEmit(const CombinerStage& stage, uint32_t name, RegWriteList* list) {
  auto write = [list](uint8_t packet, uint32_t value) { RegListAppend(list, PacketRegister(packet), value); };
  // The low five bits of the input word are replaced by the combiner's name.
  write(kPktStageInput, (stage.input & ~31u) | name);
  write(kPktStageOutput, stage.output);
  if (stage.flags & CombinerStage::OwnAlpha) {
    write(kPktStageAlphaInput, stage.alphaInput);
    write(kPktStageAlphaOutput, stage.alphaOutput);
  }
  // Either flag sends all four words, so both constants go out together.
  if (stage.flags & (CombinerStage::Constant0 | CombinerStage::Constant1)) {
    write(kPktStageConstants, stage.constants[0].alphaRed);
    write(kPktStageConstants + 1, stage.constants[0].greenBlue);
    write(kPktStageConstants + 2, stage.constants[1].alphaRed);
    write(kPktStageConstants + 3, stage.constants[1].greenBlue);
  }
}

}  // namespace

constinit uint32_t LastStageRevision = 0;

// Boards have locks of their own.
static uint32_t NextRevision() {
  // Relaxed order is enough, as only the number itself has to differ and no other data hangs on
  // it.
  const uint32_t revision = __atomic_add_fetch(&LastStageRevision, 1, __ATOMIC_RELAXED);
  // After 0xFFFFFFFF the counter wraps to 0, which is skipped, so no program gets revision 0.
  return revision ? revision : NextRevision();
}

CStageProgram::CStageProgram() : revision(NextRevision()) { stages[0].input = 0; }

// Resets only the first `count` stages; StageProgramValidate blanks the slots behind them.
void CStageProgram::Start(uint32_t count, uint32_t flag) {
  programFlag = flag;
  stageCount = count;
  for (uint32_t k = 0; k < count; ++k) stages[k] = {};
  stages[0].input = 0;
}

BOOL StageProgramValidate(CStageProgram* program, uint32_t* wasDirty) {
  if (wasDirty) *wasDirty = program->dirty;
  if (program->dirty) {
    program->revision = NextRevision();
    // On failure the program stays dirty, so the next call tries again, under yet another
    // revision.
    if (!program->Build()) return FALSE;
    program->dirty = FALSE;
    program->built = TRUE;
  }
  for (uint32_t k = program->stageCount; k < StageSlots(program); ++k) program->stages[k] = {};
  return TRUE;
}

// The block stays untouched if the build fails. No marks are set here, so the new records don't go
// out on this call's account.
BOOL StageProgramExport(CStageProgram* program, TexStageBlock* block) {
  if (!StageProgramValidate(program)) return FALSE;
  block->samplerCount = StageSlots(program);
  for (uint32_t k = 0; k < block->samplerCount; ++k) {
    const CombinerStage& stage = program->stages[k];
    SamplerRecord& record = block->samplers[k];
    record.input = stage.input & ~31u;
    record.output = stage.output;
    record.constant0A = stage.constants[0].alphaRed;
    record.constant0B = stage.constants[0].greenBlue;
    record.constant1A = stage.constants[1].alphaRed;
    record.constant1B = stage.constants[1].greenBlue;
    // Alpha takes its own part of each operand, also where the colours take that.
    constexpr uint32_t kTakesAlpha = 0x124;
    const bool isOwn = stage.flags & CombinerStage::OwnAlpha;
    // Without an alpha operation of its own, alpha repeats that of the colours, but with bits 2, 5
    // and 8 of the output cleared.
    record.alphaInput = isOwn ? stage.alphaInput : record.input;
    record.alphaOutput = isOwn ? stage.alphaOutput : stage.output & ~kTakesAlpha;
  }
  return TRUE;
}

BOOL StageProgramEmit(CStageProgram* program, RegWriteList* list) {
  if (!StageProgramValidate(program)) return FALSE;
  // Blank stages up to the slot count are written, too.
  for (uint32_t k = 0; k < StageSlots(program); ++k) StageRecordEmit(program->stages[k], kCombinerNames[k], list);
  return TRUE;
}

uint32_t StageTableCount(CStageProgram* program) {
  // Comes first because Build sets stageCount.
  StageProgramValidate(program);
  return StageSlots(program);
}

uint32_t StageTableWord(CStageProgram* program) {
  StageProgramValidate(program);
  return program->programFlag;
}

// ---- Programs with fixed contents -----------------------------------------------------------------------------------

BOOL CMipStageProgram::Build() {
  Start(3, 1);
  constexpr uint32_t kInputs[] = {0x7038000, 0x7010020, 0x7010060};
  // The three weights add up to 0x3FF.
  constexpr uint32_t kThird = 0x155;
  for (uint32_t k = 0; k < 3; ++k) {
    stages[k].flags = CombinerStage::Constant0;
    stages[k].input = kInputs[k];
    stages[k].output = k == 0 ? 0x400000 : 0x400800;
    stages[k].constants[0].SetColour(kThird, kThird, kThird);
  }
  return TRUE;
}

BOOL CHandlerStageProgram::Build() {
  // The choice is read only here, so a change of hasExtra takes effect once the program is dirty.
  Start(hasExtra ? 3 : 2, hasExtra);
  stages[0].input = 0x8020;
  stages[1].input = 0x10060;
  stages[0].output = stages[1].output = 0x400C00;
  if (hasExtra) {
    stages[2].flags = CombinerStage::Constant0;
    stages[2].input = 0x7000080;
    stages[2].output = 0x1401000;
    stages[2].constants[0].SetColour(kRedWeight, kGreenWeight, kBlueWeight);
  }
  return TRUE;
}

void ScaledStageProgramSetup(CScaledStageProgram* program, uint32_t mode, float scale) {
  // Equal settings keep the revision and spare a rebuild.
  if (program->mode == mode && program->scale == scale) return;
  program->mode = mode;
  program->scale = scale;
  program->dirty = TRUE;
}

BOOL CScaledStageProgram::Build() {
  struct Mode {
    uint32_t input, kept, added, count;
  };
  constexpr Mode kModes[] = {
      {0x7208000, 0xFEFFF9FF, 0x800, 2},     {0x7000000, 0xFEFFF1FF, 0, 2}, {0x7001040, 0xFFFFF1FF, 0x1000000, 1},
      {0x7001040, 0xFEFFF1FF, 0, 2},         {0x39040, 0xFEFFFDFF, 0xC00, 2},
  };

  // A constant reaches to 1; the result is multiplied by the rest.
  const float size = scale < 0 ? -scale : scale;
  // A scale of 3 gives shift 2 and the constant 0.75. A scale of exactly 2 gives shift 1 and the
  // constant 1. Up to a size of 8 the constant stays within 1.
  const uint32_t shift = size > 4 ? 3 : size > 2 ? 2 : size > 1 ? 1 : 0;
  Start(2, 1);
  stages[0].flags = stages[1].flags = CombinerStage::Constant0;
  stages[0].output = shift << 17 | 0x400000;
  stages[0].constants[0].SetAll(FloatToFixed11(scale / static_cast<float>(1 << shift)));
  stages[1].input = 0x7038080;
  stages[1].output = 0x1400800;
  stages[1].constants[0].SetAll(0x200);
  // Unsigned, so a mode below 256 wraps to a huge index and the one comparison turns away both
  // sides. Such modes keep the two stages as set above.
  const uint32_t index = mode - 256;
  if (index >= sizeof(kModes) / sizeof(kModes[0])) return TRUE;
  stages[0].input = kModes[index].input;
  // All the masks spare the shift in bits 17 and 18. Mode 256 with scale 3 turns 0x440000 into
  // 0x440800.
  stages[0].output = (stages[0].output & kModes[index].kept) | kModes[index].added;
  // Mode 258 needs one stage; StageProgramValidate then blanks the second.
  stageCount = kModes[index].count;
  return TRUE;
}

// What the combiner of the 3D engine makes of the texels, for blits and other drawing outside of Direct3D: up to ten
// stages, which run one after the other.
#pragma once

#include "driver/chip/write_list.h"
#include "driver/core/memory.h"
#include "driver/state/texture_stages.h"

// Constants have eleven bits, ten of them behind the point. What doesn't fit is cut off.
constexpr uint32_t FloatToFixed(float value) {
  return static_cast<uint32_t>(static_cast<int32_t>(value * 1024)) & 0x7FF;
}
// What doesn't fit becomes the nearest value that does.
constexpr uint32_t FloatToFixed11(float value) {
  return value >= 1.0f ? 0x3FF : value <= -1.0f ? 0x400 : FloatToFixed(value);
}

// Shares of red, green and blue in the brightness of a colour.
inline constexpr uint32_t kRedWeight = 0x132, kGreenWeight = 0x259, kBlueWeight = 0x075;

// A constant of a combiner stage, as two registers hold it.
struct StageConstant {
  uint32_t alphaRed, greenBlue;

  constexpr void SetColour(uint32_t red, uint32_t green, uint32_t blue) {
    alphaRed = (alphaRed & ~0x7FFu) | red;
    greenBlue = (greenBlue & 0xF800F800) | green << 16 | blue;
  }
  constexpr void SetAlpha(uint32_t alpha) { alphaRed = (alphaRed & ~0x7FF0000u) | alpha << 16; }
  constexpr void SetAll(uint32_t value) {
    SetColour(value, value, value);
    SetAlpha(value);
  }
};

// One stage. Bits 0-4 of the input word name it when it is written.
struct CombinerStage {
  enum Flags : uint32_t { OwnAlpha = 1, Constant0 = 2, Constant1 = 4 };

  uint32_t flags = 0;
  uint32_t input = 128, output = 0x400400;  // hands on what the stage before has made
  uint32_t alphaInput = 0, alphaOutput = 0;  // alpha is computed like the colours unless OwnAlpha is set
  StageConstant constants[2] = {};
};
static_assert(sizeof(CombinerStage) == 9 * 4);

// The base takes the first texel as it is. Whoever changes a parameter sets `dirty`, and the next use builds anew.
class CStageProgram : public DevObject {
 public:
  CStageProgram();
  virtual ~CStageProgram() = default;

  // FALSE when there is no program for the parameters.
  virtual BOOL Build() { return TRUE; }

  uint32_t programFlag = 0;  // see StageTableWord
  uint32_t stageCount = 1;
  CombinerStage stages[kSamplers];
  uint32_t dirty = FALSE, built = FALSE;
  uint32_t revision;  // another one with every Build, never 0. No two programs share one

 protected:
  // Sets the first `count` stages back to what a new program has, whatever an earlier Build left.
  void Start(uint32_t count, uint32_t flag);
};

extern uint32_t LastStageRevision;  // after 0xFFFFFFFF they start anew

// Each of these builds the program when its parameters have changed. FALSE when that fails; nothing is written then.
BOOL StageProgramValidate(CStageProgram* program, uint32_t* wasDirty = nullptr);
BOOL StageProgramExport(CStageProgram* program, TexStageBlock* block);
BOOL StageProgramEmit(CStageProgram* program, RegWriteList* list);

// The engine runs 5 stages or 10.
uint32_t StageTableCount(CStageProgram* program);
// Non-zero: drawing sets kControlCombines.
uint32_t StageTableWord(CStageProgram* program);

inline constexpr uint32_t kControlCombines = 0x40000;

// ---- Programs with fixed contents -----------------------------------------------------------------------------------

// The mean of three texels.
class CMipStageProgram final : public CStageProgram {
 public:
  CMipStageProgram() { dirty = TRUE; }
  BOOL Build() override;
};

// Colours through the tables of a display head; with the extra stage, greys.
class CHandlerStageProgram final : public CStageProgram {
 public:
  CHandlerStageProgram() { dirty = TRUE; }
  BOOL Build() override;

  uint32_t hasExtra = FALSE;
};
// Before the program's first use.
inline void HandlerStageProgramEnableExtra(CHandlerStageProgram* program) { program->hasExtra = TRUE; }

// Colours times a number between -8 and 8.
class CScaledStageProgram final : public CStageProgram {
 public:
  CScaledStageProgram() { dirty = TRUE; }
  BOOL Build() override;

  uint32_t mode = 256;  // 256-260: what the number is applied to
  float scale = 1;
};
void ScaledStageProgramSetup(CScaledStageProgram* program, uint32_t mode, float scale);

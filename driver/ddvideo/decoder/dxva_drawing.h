// What the 3D engine reads and computes while it decodes films: a few fixed arrangements of texture units, each with
// the programs that go with it.
#pragma once

#include "driver/state/stage_program.h"
#include "driver/surface/texture_set.h"
#include "platform/board.h"

enum class DxvaTexMode : uint32_t {
  Residuals = 2,
  Field = 3,
  Reference = 6,
  BothReferences = 7,
  Combine = 9,
  CombineOverflow = 10,
  MergeFields = 11,
  Subpicture = 12,
};

enum class DxvaProgram : uint32_t {
  Plain = 0,
  Residuals = 3,
  Mean = 6,
  MergeFields = 8,
  Combine = 10,
  CombineOverflow = 11,
  SubpictureLuma = 12,
  SubpictureCb = 13,
  SubpictureCr = 14,
};

// Four samples of 8 bits as one pixel of 32: the same image with a quarter of the columns.
constexpr uint32_t LayoutOfFourSamples(uint32_t widthFormat) {
  constexpr uint32_t kWidth = 0x3FFC, kKept = 0xF2FFC000, kFourBytes = 0x32000000;
  return (widthFormat & kWidth) >> 2 | kFourBytes | (widthFormat & kKept);
}

class CDxvaTexSet final : public CTexUnitSet {
 public:
  void SetSourceMode(uint32_t serial) override;
  void Release() override;
  BOOL Build() override;
  CSurface* SourceOf(uint32_t unit) const override { return sources[unit]; }

  DxvaTexMode mode = DxvaTexMode::Field;
  CSurface* sources[kStages] = {};
  double columnSize[kStages] = {}, rowSize[kStages] = {};  // of a texel, as a part of the whole

 private:
  BOOL BuildSubpicture();
  void MeasureUnits();
};

// Those that the mode doesn't ask for are null.
void DxvaTexSetSource(CDxvaTexSet* set, DxvaTexMode mode, CSurface* s0, CSurface* s1 = nullptr, CSurface* s2 = nullptr,
                      CSurface* s3 = nullptr);

// Where one attribute lies at the corners of a rectangle. The last packet of the positions draws.
[[gnu::always_inline]] inline uint32_t* DxvaPutCorners(uint32_t* at, uint32_t attribute, double left, double top,
                                                       double right, double bottom) {
  const bool isPosition = attribute == kPktVertexX;
  // Numbers go from the processor's registers into the ring: each detour costs as much as the computation.
  auto* numbers = reinterpret_cast<float*>(at);
  const auto header = [attribute](uint32_t corner, uint32_t y) {
    return PacketHeader(static_cast<uint8_t>(kPktVertex0 + corner), static_cast<uint8_t>(y),
                        static_cast<uint8_t>(attribute));
  };
  at[0] = header(0, kPktVertexY);
  at[4] = header(1, kPktVertexY);
  at[8] = header(2, isPosition ? kPktVertexYLast : kPktVertexY);
  at[1] = at[5] = at[9] = isPosition ? FloatWord(1) : 0;
  numbers[2] = numbers[6] = static_cast<float>(top);
  numbers[3] = numbers[11] = static_cast<float>(left);
  numbers[7] = static_cast<float>(right);
  numbers[10] = static_cast<float>(bottom);
  return at + 12;
}

// One rectangle, into room for so many words. Each unit has a source rectangle.
constexpr uint32_t DxvaRectangleWords(uint32_t units) { return 12 * (units + 1); }
uint32_t* DxvaTexSetDraw(const CDxvaTexSet* set, uint32_t* at, const RECTL& to, const RECTL* from);

class CDxvaStageProgram final : public CStageProgram {
 public:
  CDxvaStageProgram() { dirty = TRUE; }
  BOOL Build() override;

  DxvaProgram program = DxvaProgram::Plain;
};

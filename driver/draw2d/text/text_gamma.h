// Programs that mix the colour of smoothed letters into what lies below them. Light mixes, and pixels hold its root, or
// whatever the setting says: the first pass turns the pixels below a text into light, the second one mixes and turns
// them back.
#pragma once

#include "driver/ring/programs.h"

class CStageProgram;
struct CombinerStage;

// Of the mixing: bits of A and B, in that order in the first two constant words.
struct TextColour { uint32_t alphaRed, greenBlue; };

// Returns the engine to what 2D drawing expects.
class CVideoFilterProgram final : public CCmdProgram {
 public:
  explicit CVideoFilterProgram(CPdev* pdev) : CCmdProgram(pdev, 20) {}

 private:
  BOOL EmitProgram() override;
};

// The second pass. Its colour is the first constant of the stage that it names last.
class CVideoScaleProgramEx final : public CCmdProgram {
 public:
  CVideoScaleProgramEx(CPdev* pdev, uint32_t tenths) : CCmdProgram(pdev, 102), tenths_(tenths) {}

  void SetGamma(uint32_t tenths) { tenths_ = tenths; }

 private:
  BOOL EmitProgram() override;

  uint32_t tenths_;
};

// The first pass; and the only one where pixels are light already, with a colour in the same place. Both leave texture
// unit 0 to be written: the pixels below the text, or in the only pass nothing.
class CVideoFilterChain final : public CCmdProgram {
 public:
  CVideoFilterChain(CPdev* pdev, uint32_t tenths);
  ~CVideoFilterChain() override;
  CVideoFilterChain(const CVideoFilterChain&) = delete;
  CVideoFilterChain& operator=(const CVideoFilterChain&) = delete;

  BOOL CmdProgramBuild(uint32_t memoryKind, uint8_t* memory, uint32_t busAddress) override;
  void CmdProgramInvalidate() override;
  uint32_t CmdProgramSize() override;

  void SetGamma(uint32_t tenths);  // shows with the next build
  bool IsPlain() const { return tenths_ == 10; }
  TextColour ColourOf(uint32_t red, uint32_t green, uint32_t blue) const;  // of 8 bits each

  CVideoScaleProgramEx* scale;
  CVideoFilterProgram* filter;

 private:
  BOOL EmitProgram() override;

  uint32_t tenths_;
  uint16_t light_[256] = {};
};

// Another gamma for the device's later text, in tenths; 0 isn't one.
void AlphaTextGammaApply(CPdev* pdev, uint32_t tenths);

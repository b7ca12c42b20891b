/*
 * Builds the engine programs that mix smoothed letters into a surface under a gamma given in
 * tenths. CVideoFilterChain emits the first pass and keeps CVideoScaleProgramEx and
 * CVideoFilterProgram behind it in one stretch of memory, so the three are sized, built and
 * invalidated as one. A build also fills the table through which ColourOf turns a text colour into
 * light, so a new gamma reaches neither programs nor colours before the next build.
 * AlphaTextGammaApply keeps the order: wait for the engine, set or create, then build.
 */
#include "driver/draw2d/text/text_gamma.h"

#include "driver/chip/registers.h"
#include "driver/core/fpu_area.h"
#include "driver/draw2d/dev_surface.h"
#include "driver/draw2d/rectangle3d.h"
#include "driver/draw2d/text/glyph_cache.h"
#include "driver/surface/colour_programs.h"

namespace {

constexpr uint32_t kCoverageAlpha = 0x40;  // input of a stage: the second texture's alpha
constexpr uint32_t kSeesCoverage = 0x40104, kOtherUnitsOff = 0x1000A;
constexpr uint32_t kWhereCovered = 0xD;  // alpha test: not 0

// The bits of a pixel above its colours stay as they are.
uint32_t WriteMask(const CPdev* pdev) { return pdev->bitmapFormat == BMF_32BPP ? 0xFFFFFF : 0xFFFFFFFF; }

uint32_t CoverageLayout(const CEngineMemory* image) {
  // The lower 16 bits of the surface's word pass unchanged; of the upper ones 0x2D050000 are
  // dropped before the texture bits are set.
  constexpr uint32_t kKept = 0xD2FAFFFF, kAlphaTexture = 0x12020000;
  return (image->layout.widthFormat & kKept) | kAlphaTexture;
}

template <class Put>
void PutStages(const CStageProgram& program, uint32_t first, Put put) {
  // The first pass takes names from entry 0 on, the second from entry 1, as its mixing stage comes
  // ahead of the curve.
  for (uint32_t k = 0; k < program.stageCount; ++k) put(program.stages[k], kCombinerNames[first + k]);
}

}  // namespace

BOOL CVideoFilterProgram::EmitProgram() {
  // The low five bits of a stage input name the stage: 0x82 is 2, 0x8A is 10. Four packets of a
  // header and four values make the 20 words that the constructor asks for.
  Emit<kPktControl, kPktAlphaTest, kPktStageInput, kPktStageOutput>(0x2010CC, 0, 0x82, kStageTakesTexel);
  Emit<kPktStageInput, kPktStageOutput, kPktStageInput, kPktStageOutput>(0x84, kStageTakesTexel, 0x86,
                                                                         kStageTakesTexel);
  Emit<kPktStageInput, kPktStageOutput, kPktStageInput, kPktStageOutput>(0x88, kStageTakesTexel, 0x8A,
                                                                         kStageTakesTexel);
  Emit<kPktWriteMask, kPktUnitControl, kPktUnitControl + 1, kPktUnitControl + 2>(0xFFFFFFFF, kUnit0Off, 0, 0);
  return TRUE;
}

BOOL CVideoScaleProgramEx::EmitProgram() {
  CFpuGuard floats(&pdev->fpuArea);
  CGammaProgram gamma;
  gamma.gammaMode = CGammaProgram::TwoPieces;
  // The reverse of the first pass: 22 tenths give 10 / 22 = 0.4545. 28 tenths give 0.357 and still
  // fit; 29 give 0.345, and the chain's build fails as a whole.
  const double power = 10.0 / tenths_;
  constexpr double kLeast = 0.35;  // below it the coefficients don't fit
  if (power < kLeast) return FALSE;
  for (double& channel : gamma.gammas) channel = power;
  gamma.Build();
  PutStages(gamma, 1, [this](const CombinerStage& stage, uint32_t name) {
    const StageConstant &a = stage.constants[0], &b = stage.constants[1];
    Emit<kPktStageInput, kPktStageOutput, kPktStageConstants, kPktStageConstants + 1>(
        (stage.input & ~31u) | name, stage.output, a.alphaRed, a.greenBlue);
    if (stage.flags & CombinerStage::Constant1)
      Emit<kPktStageConstants + 2, kPktStageConstants + 3>(b.alphaRed, b.greenBlue);
  });
  // Goes to the stage named last in the loop, the end of the curve.
  Emit<kPktStageAlphaInput, kPktStageAlphaOutput>(kCoverageAlpha, kStageTakesTexel);

  // The first stage: (colour - pixel) x coverage + pixel, in the pixel's place.
  constexpr uint32_t kConstant = 14, kPixel = 0, kCoverage = 2, kMix = 0xA00, kByAlpha = 4 << 6;
  // Written after the curve though it runs before it: the stage named last is the one whose first
  // constant then receives the colour. Half coverage of colour 1000 over pixel 200 gives 600.
  Emit<kPktStageInput, kPktStageOutput, kPktUnitControl>(kConstant << 5 | kPixel << 14 | kCoverage << 23,
                                                         kMix | kByAlpha, kUnit0Texture);
  return TRUE;
}

CVideoFilterChain::CVideoFilterChain(CPdev* pdev, uint32_t tenths)
    : CCmdProgram(pdev, 44),
      scale(new CVideoScaleProgramEx(pdev, tenths)),
      filter(new CVideoFilterProgram(pdev)),
      tenths_(tenths) {}

CVideoFilterChain::~CVideoFilterChain() {
  // Both belong to this object alone, which is why it can't be copied.
  delete scale;
  delete filter;
}

uint32_t CVideoFilterChain::CmdProgramSize() {
  return bytes + (scale ? scale->CmdProgramSize() : 0) + (filter ? filter->CmdProgramSize() : 0);
}

void CVideoFilterChain::CmdProgramInvalidate() {
  built = FALSE;
  if (scale) scale->CmdProgramInvalidate();
  if (filter) filter->CmdProgramInvalidate();
}

BOOL CVideoFilterChain::CmdProgramBuild(uint32_t memoryKind, uint8_t* memory, uint32_t busAddress) {
  CmdProgramInvalidate();
  if (!scale || !filter) return FALSE;
  // The parts lie end to end in the order that CmdProgramSize adds them up, with memory and bus
  // address moved by the same offsets.
  const uint32_t second = bytes, third = second + scale->CmdProgramSize();
  if (CCmdProgram::CmdProgramBuild(memoryKind, memory, busAddress) &&
      scale->CmdProgramBuild(memoryKind, memory + second, busAddress + second) &&
      filter->CmdProgramBuild(memoryKind, memory + third, busAddress + third))
    return TRUE;
  // Earlier parts may be built when a later one fails, so all three are taken back together.
  CmdProgramInvalidate();
  return FALSE;
}

BOOL CVideoFilterChain::EmitProgram() {
  const CTextImage* coverage = &pdev->adapter->glyphCache->smooth->coverage;
  if (!coverage->block) return FALSE;
  if (pdev->bitmapFormat != BMF_16BPP && pdev->bitmapFormat != BMF_32BPP) return FALSE;
  CFpuGuard floats(&pdev->fpuArea);
  const double power = tenths_ / 10.0;
  // From 8 bits to 10, the fraction cut off: at 22 tenths 128 gives 224 and 255 gives 1023. The
  // plain case needs the table too, for ColourOf.
  for (uint32_t i = 0; i < 256; ++i) light_[i] = static_cast<uint16_t>(1023 * Power(i / 255.0, power));

  if (IsPlain()) {
    constexpr uint32_t kByCoverage = 0xED;
    Emit<kPktBlend, kPktBlendGreenRed, kPktBlendAlphaBlue, kPktWriteMask>(kByCoverage, 0, 0, WriteMask(pdev));
    Emit<kPktStageInput, kPktStageOutput, kPktUnitControl + 1>(0x38000, 0x400C00, kUnit1Off);
    Emit<kPktUnitControl, kPktUnitAddress, kPktUnitLayout, kPktUnitHeight>(
        kUnit0Texture, coverage->EngineAddress(), CoverageLayout(coverage), coverage->layout.heightDepth);
    return TRUE;
  }

  CGammaProgram gamma;
  gamma.gammaMode = CGammaProgram::OnePiece;
  for (double& channel : gamma.gammas) channel = power;
  gamma.Build();
  PutStages(gamma, 0, [this](const CombinerStage& stage, uint32_t name) {
    const StageConstant &a = stage.constants[0], &b = stage.constants[1];
    Emit<kPktStageInput, kPktStageOutput, kPktStageConstants, kPktStageConstants + 1>(
        (stage.input & ~31u) | name, stage.output, a.alphaRed, a.greenBlue);
    Emit<kPktStageConstants + 2, kPktStageConstants + 3, kPktStageAlphaInput, kPktStageAlphaOutput>(
        b.alphaRed, b.greenBlue, kCoverageAlpha, kStageTakesTexel);
  });
  // With blending off a pixel is replaced by its light, and the alpha test spares those without
  // coverage. That is why each stage above passes the coverage on as alpha.
  Emit<kPktAlphaTest, kPktBlend, kPktUnitControl + 2, kPktWriteMask>(kWhereCovered, 0, kOtherUnitsOff, WriteMask(pdev));
  Emit<kPktUnitControl + 1, kPktUnitAddress, kPktUnitLayout, kPktUnitHeight>(
      kSeesCoverage, coverage->EngineAddress(), CoverageLayout(coverage), coverage->layout.heightDepth);
  Emit<kPktUnitControl>(kUnit0Texture);
  return TRUE;
}

TextColour CVideoFilterChain::ColourOf(uint32_t red, uint32_t green, uint32_t blue) const {
  return {light_[red], uint32_t{light_[green]} << 16 | light_[blue]};
}

void CVideoFilterChain::SetGamma(uint32_t tenths) {
  tenths_ = tenths;
  if (scale) scale->SetGamma(tenths);
}

CCmdProgram* TextGammaProgramCreate(CPdev* pdev, uint32_t tenths) {
  return tenths ? new CVideoFilterChain(pdev, tenths) : nullptr;
}

void AlphaTextGammaApply(CPdev* pdev, uint32_t tenths) {
  DevicePrograms& programs = pdev->programs;
  EngineDrainWait(pdev->adapter);  // earlier text still runs the programs
  if (programs.textGamma) {
    // The gamma doesn't change the size of the programs, so the store keeps its memory.
    static_cast<CVideoFilterChain*>(programs.textGamma)->SetGamma(tenths);
  } else {
    CmdProgramStoreRelease(programs.store);  // its memory has no room for one more
    programs.textGamma = TextGammaProgramCreate(pdev, tenths);
    if (programs.textGamma) CmdProgramStoreAdd(programs.store, programs.textGamma);
  }
  if (pdev->enabled) CmdProgramStoreBuild(programs.store);
}

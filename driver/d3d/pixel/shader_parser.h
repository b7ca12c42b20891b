// Pixel shaders 1.0 to 1.3, taken apart: what the texture units read, then up to eight stages, each with an instruction
// for the colours and one for alpha.
#pragma once

#include "platform/d3d.h"

inline constexpr uint32_t kPsTextures = 4, kPsTemporaries = 2, kPsInputs = 2, kPsConstants = 8, kPsStages = 8;

enum PsRegisterType : uint8_t { kPsTemporary, kPsInput, kPsConstant, kPsTexture };
enum PsModifier : uint8_t {
  kPsPlain,
  kPsNegated,
  kPsBiased = 2,
  kPsBiasedNegated,
  kPsSigned,
  kPsSignedNegated,
  kPsComplement
};
// A component for all four, or every one its own.
enum PsSwizzle : uint8_t { kPsX = 0x00, kPsY = 0x55, kPsZ = 0xAA, kPsW = 0xFF, kPsOwn = 0xE4 };

struct PsSource {
  PsRegisterType type;
  uint8_t number;
  uint8_t modifier;
  uint8_t swizzle;

  bool IsSingle() const { return swizzle == kPsX || swizzle == kPsY || swizzle == kPsZ || swizzle == kPsW; }
};
inline bool PsReadsAlpha(const PsSource& source, bool isAlpha) {
  return source.swizzle == kPsW || (isAlpha && !source.IsSingle());
}

struct PsHalf {
  uint8_t opcode;  // D3DSIO_NOP: does nothing
  uint8_t sourceCount;
  PsSource sources[3];
  PsRegisterType type;  // of the target
  uint8_t number;
  uint8_t shift;  // of the result, as the token has it
  bool saturates;
};

struct PsStage {
  PsHalf colour, alpha;
};

struct PsTexNode {
  uint8_t opcode;
  uint8_t number;  // of the register, and of the stage
  uint8_t sourceCount;
  uint8_t sources[3];  // earlier reads, by place in PixelShader::textures; first the one whose texel is taken
  bool isSourceSigned;
  bool isReadByStages;
  uint8_t eye;  // constant with the eye's direction
};

struct PixelShader {
  uint32_t textureCount;
  PsTexNode textures[kPsTextures];
  uint32_t stageCount;
  PsStage stages[kPsStages];
  uint32_t defined;  // a bit for each constant that the shader brings along
  float constants[kPsConstants][4];
};

// What nobody reads is left out. FALSE for what isn't a legal shader of these versions.
BOOL PixelProgramParse(const uint32_t* tokens, uint32_t bytes, PixelShader* shader);

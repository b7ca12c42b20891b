// The pixel side of a context's state: what pixel programs are chosen and filled by. Readers look at what the dirty
// words mark, and leave the marks to the caller.
#pragma once

#include "driver/d3dbackend/context_state.h"

inline constexpr uint32_t kApplicationStages = 8;
inline constexpr uint32_t kTextureStages = 12;  // the others hold helper textures
inline constexpr uint32_t kPixelShaderConstants = 8;
inline constexpr uint32_t kPixelConstants = 20;  // descriptions of the OpenGL client have two for each stage

enum StageDirty : uint32_t {
  kStageTexture = 1u << 11,
  kStageOperation = 1u << 12,     // also: there is a texture now, or none any more
  kStageBump = 1u << 13,
  kStageCoordinateIndex = 1u << 14,
  kStageAddress = 1u << 15,
  kStageBorder = 1u << 16,
  kStageFilter = 1u << 17,
  kStageLevels = 1u << 18,
  kStageCoordinates = 1u << 19,   // where they come from and how they are transformed
  kStageFactor = 1u << 20,
  kStageAuxiliary = 1u << 21,
  kStageSampler = kStageTexture | kStageCoordinateIndex | kStageAddress | kStageBorder | kStageFilter | kStageLevels |
                  kStageCoordinates,
};

// Filters: 0 none, 1 point, 2 linear, 3 anisotropic and more. Addresses: 1 wrap, 2 mirror, 3 clamp, 4 border, 5 mirror
// once.
struct SamplerWord {
  uint32_t coordinateIndex : 3;
  uint32_t coordinateSource : 2;  // CoordinateSource
  uint32_t addressU : 3, addressV : 3, addressW : 3;
  uint32_t magnify : 3, minify : 3, mip : 3;
  uint32_t anisotropy : 2;
  uint32_t transformCount : 3;
  uint32_t isProjected : 1;
  uint32_t : 3;

  // Compares whole words, to be quick: programs often set what is set already.
  bool operator==(const SamplerWord& other) const { return !__builtin_memcmp(this, &other, sizeof other); }
};
static_assert(sizeof(SamplerWord) == 4);

struct StageOperation {
  uint32_t operation;
  uint32_t arguments[3];  // ARG0 (the third source of triadic operations), ARG1, ARG2

  bool operator==(const StageOperation&) const = default;
};

struct StageBump {
  float matrix[4];  // 00, 01, 10, 11
  float luminanceScale, luminanceOffset;
};

struct StageShadow {
  uint32_t dirty = 0;             // StageDirty
  ViewHandle texture;
  SamplerWord sampler = {0, 0, 1, 1, 1, 1, 1, 0, 0, 0, 0};
  uint32_t border = 0;
  float levelBias = 0;
  uint32_t firstLevel = 0;
  uint32_t lastLevel = 1000;
  float minLevel = -1000, maxLevel = 1000;
  uint32_t limitsLevels = 0;      // an OpenGL program has set one of these three
  StageOperation colour = {1, {}}, alpha = {1, {}};
  uint32_t result = 1;            // D3DTA_CURRENT
  Vec4 factor = {};               // red, green, blue, alpha
  StageBump bump = {{1, 0, 0, 1}, 1, 0};
  uint32_t coordinateSources = 0;  // of clients: four bits for each component, from bit 4; bits 0-3 say which count
  uint32_t auxiliary[3] = {};      // the first of stage 8, second of 9, third of 10: those helper textures are in use
  uint32_t depthCompare[4] = {0, 0, 0, 4};  // of clients: not 0 when depths are compared; ...; the function
  float levelBiasAdjustment = 0;
};

enum PixelStateDirty : uint32_t {
  kPixelShader = 1u << 0,
  kPixelAllConstants = 1u << 1,
  kPixelConstant = 1u << 2,     // see constantsDirty
  kPixelStages = 1u << 3,       // see stagesDirty
  kPixelSpecular = 1u << 4,
  kPixelWrap = 1u << 5,
  kPixelColourKey = 1u << 6,
  kPixelPattern = 1u << 7,      // of lines or areas: whether there is one, or which
};

struct PixelFlags {
  uint32_t specular : 1;
  uint32_t colourKey : 1, colourKeyBlend : 1;
  uint32_t wrap : 24;  // three bits for each set of coordinates
  uint32_t : 5;

  uint32_t Wrap(uint32_t set) const { return wrap >> (3 * set) & 7; }
  bool operator==(const PixelFlags&) const = default;
};

struct D3dStateShadow {
  uint32_t dirty = 0;                       // PixelStateDirty
  uint32_t constantsDirty = 0;              // a bit for each constant
  PixelFlags flags = {};
  uint32_t stagesDirty = 0;                 // what the stages' own words say together
  uint32_t markedStages = 0;                // a bit for each stage that says something
  StageShadow stages[kTextureStages];
  uint32_t shader = 0;                      // handle; 0 for the texture stages' operations, or a client's description
  uint32_t clientShader = 0, usesClientShader = 0;  // what a client has chosen, and whether it counts now
  Vec4 constants[kPixelConstants] = {};
  const DepthStencilFacts* depthFacts = nullptr;
  uint32_t filterOverride = 0xFFFFFF;       // a byte for each of minify, magnify, mip. 255: as the stage has it
};

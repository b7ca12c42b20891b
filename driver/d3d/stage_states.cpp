/*
 * Keeps the shadow of the texture stages, the pixel shader and its constants. A stage setter
 * compares the new value with the shadow, stores it if it differs and records the change as dirty
 * bits; no command is written here. Stage changes go through D3dMarkStage, so that a stage's own
 * bits and the sums over the stages agree. D3dTextureStageState reads the same shadow back, one
 * state at a time.
 */
#include <algorithm>
#include <bit>

#include "driver/d3d/contexts.h"
#include "driver/d3d/pixel/shader_manager.h"
#include "driver/d3d/render_state.h"
#include "driver/d3d/state_blocks.h"

namespace {

// The filters of the oldest interface had numbers of their own. Blocks hold what they have become.
BOOL HasOldFilters(const CD3dRenderState& state) {
  // Old numbers must be translated only once: magnification 3 becomes 4, and a second pass would
  // make it 5.
  return state.context->interfaceVersion < kInterface8 && !state.stateBlocks->isApplying;
}

uint32_t MagnificationOf(uint32_t old) {
  constexpr uint8_t kFilters[] = {0, 1, 2, 4, 5, 3};
  return kFilters[std::min(old, 5u)];
}
uint32_t MipFilterOf(uint32_t old) {
  // Numbers above 3 are taken as 3, so they give 2.
  constexpr uint8_t kFilters[] = {0, 0, 1, 2};
  return kFilters[std::min(old, 3u)];
}

// Callers multiply the answer by a dirty bit, so it has to be exactly 0 or 1.
BOOL SetWord(uint32_t* field, uint32_t value) {
  if (*field == value) return FALSE;
  *field = value;
  return TRUE;
}

// NaN differs from itself and is taken over each time.
BOOL SetFloat(float* field, uint32_t value) {
  const float number = std::bit_cast<float>(value);
  // Compares numbers, not bits, so a change from 0 to -0 isn't stored.
  if (*field == number) return FALSE;
  *field = number;
  return TRUE;
}

}  // namespace

// Four records move together: the stage's own bits, the bits of all stages joined, the mask of
// touched stages and the bit for the whole pixel state. Code that looks at an outer one first
// would miss a change marked only on the stage.
void D3dMarkStage(CD3dRenderState* state, uint32_t stage, uint32_t dirty) {
  state->pixel.stages[stage].dirty |= dirty;
  state->pixel.stagesDirty |= dirty;
  state->pixel.markedStages |= 1u << stage;
  state->pixel.dirty |= kPixelStages;
}

void D3dMarkCoordinates(CD3dRenderState* state) {
  for (uint32_t i = 0; i < kTextureStages; ++i) D3dMarkStage(state, i, kStageCoordinates);
}

void D3dSetTextureStageState(CD3dRenderState* state, uint32_t index, uint32_t which, uint32_t value) {
  if (index >= kTextureStages) return;
  // The texture handle has a dirty rule of its own, so it goes through D3dSetTexture.
  if (which == D3DTSS_TEXTUREMAP) return D3dSetTexture(state, index, value);
  StageShadow& stage = state->pixel.stages[index];
  uint32_t dirty = 0;
  // The sampler cases change this copy. It is compared as a whole at the end, so a state set to
  // its old value marks nothing.
  SamplerWord sampler = stage.sampler;
  uint32_t samplerDirty = 0;
  switch (which) {
    case D3DTSS_COLOROP: dirty = SetWord(&stage.colour.operation, value) * kStageOperation; break;
    case D3DTSS_COLORARG1: dirty = SetWord(&stage.colour.arguments[1], value) * kStageOperation; break;
    case D3DTSS_COLORARG2: dirty = SetWord(&stage.colour.arguments[2], value) * kStageOperation; break;
    case D3DTSS_COLORARG0: dirty = SetWord(&stage.colour.arguments[0], value) * kStageOperation; break;
    case D3DTSS_ALPHAOP: dirty = SetWord(&stage.alpha.operation, value) * kStageOperation; break;
    case D3DTSS_ALPHAARG1: dirty = SetWord(&stage.alpha.arguments[1], value) * kStageOperation; break;
    case D3DTSS_ALPHAARG2: dirty = SetWord(&stage.alpha.arguments[2], value) * kStageOperation; break;
    case D3DTSS_ALPHAARG0: dirty = SetWord(&stage.alpha.arguments[0], value) * kStageOperation; break;
    case D3DTSS_RESULTARG: dirty = SetWord(&stage.result, value) * kStageOperation; break;

    case D3DTSS_BUMPENVMAT00:
    case D3DTSS_BUMPENVMAT01:
    case D3DTSS_BUMPENVMAT10:
    case D3DTSS_BUMPENVMAT11:
      // The four matrix states have consecutive numbers, so the difference is the index 0 to 3.
      dirty = SetFloat(&stage.bump.matrix[which - D3DTSS_BUMPENVMAT00], value) * kStageBump;
      break;
    case D3DTSS_BUMPENVLSCALE: dirty = SetFloat(&stage.bump.luminanceScale, value) * kStageBump; break;
    case D3DTSS_BUMPENVLOFFSET: dirty = SetFloat(&stage.bump.luminanceOffset, value) * kStageBump; break;

    case D3DTSS_TEXCOORDINDEX:
      // The index lies in the low bits and the source from bit 16 on: 0x20001 gives index 1 and
      // source 2. Each has its own dirty bit, set only if that part changed.
      sampler.coordinateIndex = value & 7;
      sampler.coordinateSource = value >> 16 & 3;
      if (sampler.coordinateIndex != stage.sampler.coordinateIndex) samplerDirty |= kStageCoordinateIndex;
      if (sampler.coordinateSource != stage.sampler.coordinateSource) samplerDirty |= kStageCoordinates;
      break;
    case D3DTSS_TEXTURETRANSFORMFLAGS:
      // For example, 3 | D3DTTFF_PROJECTED gives count 3 with isProjected set.
      sampler.transformCount = value & 7;
      sampler.isProjected = (value & D3DTTFF_PROJECTED) != 0;
      samplerDirty = kStageCoordinates;
      break;
    // Sets U and V alone; W keeps its value.
    case D3DTSS_ADDRESS: sampler.addressU = sampler.addressV = value & 7; samplerDirty = kStageAddress; break;
    case D3DTSS_ADDRESSU: sampler.addressU = value & 7; samplerDirty = kStageAddress; break;
    case D3DTSS_ADDRESSV: sampler.addressV = value & 7; samplerDirty = kStageAddress; break;
    case D3DTSS_ADDRESSW: sampler.addressW = value & 7; samplerDirty = kStageAddress; break;
    case D3DTSS_MAGFILTER:
      sampler.magnify = HasOldFilters(*state) ? MagnificationOf(value) : value & 7;
      samplerDirty = kStageFilter;
      break;
    case D3DTSS_MINFILTER:
      sampler.minify = HasOldFilters(*state) ? std::min(value, 3u) : value & 7;
      samplerDirty = kStageFilter;
      break;
    case D3DTSS_MIPFILTER:
      sampler.mip = HasOldFilters(*state) ? MipFilterOf(value) : value & 7;
      samplerDirty = kStageFilter;
      break;
    case D3DTSS_MAXANISOTROPY: sampler.anisotropy = std::min(value, 3u); samplerDirty = kStageFilter; break;

    case D3DTSS_BORDERCOLOR: dirty = SetWord(&stage.border, value) * kStageBorder; break;
    case D3DTSS_MIPMAPLODBIAS: dirty = SetFloat(&stage.levelBias, value) * kStageLevels; break;
    case D3DTSS_MAXMIPLEVEL: dirty = SetWord(&stage.firstLevel, value) * kStageLevels; break;
    // States not listed leave the shadow and the dirty bits as they were.
    default: return;
  }
  if (samplerDirty && sampler != stage.sampler) {
    stage.sampler = sampler;
    // The sampler cases leave dirty at 0, so nothing is lost by assigning.
    dirty = samplerDirty;
  }
  if (dirty) D3dMarkStage(state, index, dirty);
}

// Float states come back as their bits, and filters in the numbers the sampler holds: an old
// magnification 3 reads as 4.
uint32_t D3dTextureStageState(const CD3dRenderState& state, uint32_t index, uint32_t which) {
  const StageShadow& stage = state.pixel.stages[index];
  switch (which) {
    case D3DTSS_TEXTUREMAP: return stage.texture.handle;
    case D3DTSS_COLOROP: return stage.colour.operation;
    case D3DTSS_COLORARG1: return stage.colour.arguments[1];
    case D3DTSS_COLORARG2: return stage.colour.arguments[2];
    case D3DTSS_COLORARG0: return stage.colour.arguments[0];
    case D3DTSS_ALPHAOP: return stage.alpha.operation;
    case D3DTSS_ALPHAARG1: return stage.alpha.arguments[1];
    case D3DTSS_ALPHAARG2: return stage.alpha.arguments[2];
    case D3DTSS_ALPHAARG0: return stage.alpha.arguments[0];
    case D3DTSS_RESULTARG: return stage.result;
    case D3DTSS_BUMPENVMAT00:
    case D3DTSS_BUMPENVMAT01:
    case D3DTSS_BUMPENVMAT10:
    case D3DTSS_BUMPENVMAT11: return std::bit_cast<uint32_t>(stage.bump.matrix[which - D3DTSS_BUMPENVMAT00]);
    case D3DTSS_BUMPENVLSCALE: return std::bit_cast<uint32_t>(stage.bump.luminanceScale);
    case D3DTSS_BUMPENVLOFFSET: return std::bit_cast<uint32_t>(stage.bump.luminanceOffset);
    case D3DTSS_TEXCOORDINDEX: return stage.sampler.coordinateIndex | stage.sampler.coordinateSource << 16;
    case D3DTSS_TEXTURETRANSFORMFLAGS:
      return stage.sampler.transformCount | stage.sampler.isProjected * D3DTTFF_PROJECTED;
    case D3DTSS_ADDRESS:  // those of the single axes come behind it
    case D3DTSS_ADDRESSU: return stage.sampler.addressU;
    case D3DTSS_ADDRESSV: return stage.sampler.addressV;
    case D3DTSS_ADDRESSW: return stage.sampler.addressW;
    case D3DTSS_MAGFILTER: return stage.sampler.magnify;
    case D3DTSS_MINFILTER: return stage.sampler.minify;
    case D3DTSS_MIPFILTER: return stage.sampler.mip;
    case D3DTSS_MAXANISOTROPY: return stage.sampler.anisotropy;
    case D3DTSS_BORDERCOLOR: return stage.border;
    case D3DTSS_MIPMAPLODBIAS: return std::bit_cast<uint32_t>(stage.levelBias);
    case D3DTSS_MAXMIPLEVEL: return stage.firstLevel;
    default: return 0;
  }
}

void D3dSetTexture(CD3dRenderState* state, uint32_t index, uint32_t handle) {
  ViewHandle& texture = state->pixel.stages[index].texture;
  if (texture.handle == handle) return;
  // Has to come before the handle is stored, since it compares old and new. Filling an empty stage
  // or emptying one also touches the operation: 0 to 5 marks both bits, 5 to 7 only the texture.
  D3dMarkStage(state, index, !texture.handle != !handle ? kStageTexture | kStageOperation : kStageTexture);
  texture.handle = handle;
}

// ---- Pixel shaders --------------------------------------------------------------------------------------------------

void D3dSetPixelShader(CD3dRenderState* state, uint32_t handle) {
  if (state->pixel.shader != handle) state->pixel.dirty |= kPixelShader;
  state->pixel.shader = handle;
  ShaderMgrGetConstants(state->pixelPrograms, handle, state->pixel.constants);
  // All constants are marked even if the shader stays the same, because the line above hands over
  // the whole array each time.
  state->pixel.constantsDirty |= (1u << kPixelShaderConstants) - 1;
  state->pixel.dirty |= kPixelAllConstants;
}

void D3dSetPixelShaderConstants(CD3dRenderState* state, uint32_t first, uint32_t count, const Vec4* values) {
  first = std::min(first, kPixelShaderConstants - 1);
  // By now first is below the number of constants, so the subtraction can't wrap and the loop
  // stays inside the array.
  count = std::min(count, kPixelShaderConstants - first);
  for (uint32_t i = 0; i < count; ++i) state->pixel.constants[first + i] = values[i];
  // One bit for each constant written: count 2 from first 4 gives 3 << 4 = 0x30.
  state->pixel.constantsDirty |= ((1u << count) - 1) << first;
  state->pixel.dirty |= kPixelAllConstants;
}

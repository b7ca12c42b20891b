/*
 * Reduces the state of a context to keys that composed programs are looked up by. Masks first drop
 * the fields that make no difference, then the fill functions add what depends on the case, such
 * as lighting, fog or points. What doesn't matter in a case is left at zero, so that states
 * differing in nothing else get equal keys. Vertex keys need ProgramKeySum once they are filled;
 * stage keys are compared whole and have no sum.
 */
#include "driver/shaders/program_key.h"

namespace {

// The fields of a word that are all ones in the other one.
template <class Word>
[[gnu::always_inline]] inline Word Only(const Word& fields, const Word& word) {
  return std::bit_cast<Word>(std::bit_cast<uint32_t>(fields) & std::bit_cast<uint32_t>(word));
}
// The point features are missing here: ProgramKeyFill folds cornerPoints into the primitive class,
// and takes vertexPointSize for points alone.
constexpr PipelineFeatures kTransformedFeatures = [] {
  PipelineFeatures used = {};
  used.indexedMatrices = used.depthBias = used.normals = used.eyePosition = used.tweenedNormal = used.tweenedPosition =
      used.reflection = used.twoSided = used.emission = used.globalAmbient = used.scaledLight = used.wireQuads = 1;
  return used;
}();
constexpr PipelineFeatures kPretransformedFeatures = [] {
  PipelineFeatures used = {};
  used.scaledScreen = used.depthBias = 1;
  return used;
}();
constexpr PipelineModes kModes = [] {
  PipelineModes used = {};
  used.context = 3;
  used.clipPlanes = 7;
  return used;
}();
constexpr VertexFlags kFlags = [] {
  VertexFlags used = {};
  used.lighting = used.localViewer = used.normalise = used.clientNormalise = 1;
  return used;
}();
constexpr StageSummaryFlags kStageFlags = [] {
  StageSummaryFlags used = {};
  used.eyeVector = used.eyeVectorInRows = used.cubeByRows = 1;
  return used;
}();
// coordinateSet stays out, which leaves its bits zero for the coordinate count that ProgramKeyFill
// puts there.
constexpr StageWord kStageFields = [] {
  StageWord used = {};
  used.transformCount = 7;
  used.isProjected = used.isCube = used.isRectangle = 1;
  used.sources = 0xFFFF;
  return used;
}();

}  // namespace

// After FALSE the key may be untouched or half filled and must not be used. After TRUE its sum is
// still the old one.
BOOL ProgramKeyFill(VertexProgramKey* program, const PipeStateInputs& inputs, const FixedFunctionKey& key) {
  const StageSummary& summary = *inputs.stages;
  const VertexFog& fog = *inputs.fog;
  const PipelineFeatures& features = key.features;
  const uint32_t primitives = key.modes.primitiveClass;
  if (summary.count > kMostStages || key.blendMatrices > kTweened) return FALSE;

  // One by one: to clear the whole key takes longer.
  program->flags = {};
  // Even `unused` has to be cleared, because ProgramKeyMatch compares whole words.
  program->vertexFog = program->isTableFog = program->isTableByDepth = program->isFogByRange = program->unused = 0;
  program->lights = {};
  for (StageWord& stage : program->stages) stage = {};
  program->modes = Only(kModes, key.modes);
  program->stageFlags = Only(kStageFlags, summary.flags);
  program->blendMatrices = key.blendMatrices;
  program->stageCount = summary.count;
  if (fog.table != kTableByPixel) program->isTableFog = 1;
  const bool isPoint = primitives == kClassPoints || features.cornerPoints;

  if (key.blendMatrices == kPretransformed) {
    program->features = Only(kPretransformedFeatures, features);
    // kModes has let the number of clip planes through; for these vertices it must not tell keys
    // apart.
    program->modes.clipPlanes = 0;
    for (uint32_t i = 0; i < summary.count; ++i) {
      const StageWord& word = summary.stages[i].word;
      program->stages[i].isCube = word.isCube;
      // A pattern has the same source in all four components, as 0x7777 for kFromScreen. Other
      // sources are dropped here.
      if (word.IsPattern()) program->stages[i].sources = word.sources;
      // There is no matrix, but the last coordinate may divide the others.
      if (!word.isProjected || word.transformCount > 4) continue;
      program->stages[i].isProjected = 1;
      program->stages[i].transformCount = word.transformCount;
    }
  } else {
    program->features = Only(kTransformedFeatures, features);
    program->flags = Only(kFlags, inputs.flags);
    if (isPoint) program->flags.pointScale = inputs.flags.pointScale;
    if (fog.table == kTableByDepth) program->isTableByDepth = 1;
    if (fog.isOn) {
      if (fog.mode > kFogLinear) return FALSE;
      // kFogNone becomes 1 and kFogLinear 4, which leaves 0 for fog that is off.
      program->vertexFog = fog.mode + 1;
      program->isFogByRange =
          fog.mode != kFogNone && (inputs.flags.isClient ? fog.clientTableMode != 0 : fog.isByRange != 0);
    }
    if (inputs.flags.lighting) {
      if (inputs.clientFlags.singleColour) program->flags.oneColour = 1;
      if (features.twoSided) program->flags.backSources = key.backSources & 255;
      program->lights = key.lights;
    } else {
      // These may still be set from the state. Cleared, they let unlit states share a program
      // whatever their light settings are; `lights` is zero already.
      program->features.twoSided = program->features.emission = program->features.globalAmbient =
          program->features.scaledLight = 0;
    }
    // Direct3D's matrices find a 1 behind the last coordinate that a vertex has, OpenGL's always in the fourth place.
    const uint32_t counted = key.modes.context != kContextClient ? 3 : 0;
    for (uint32_t i = 0; i < summary.count; ++i) {
      const uint32_t fields = std::bit_cast<uint32_t>(Only(kStageFields, summary.stages[i].word));
      // The count goes into the lowest bits, those of coordinateSet. Two coordinates give 2; four
      // give 4 & 3 = 0, the same as the 0 that stands for all four. For clients the mask is 0, so
      // their count never matters.
      program->stages[i] = std::bit_cast<StageWord>(fields | (key.stages[i].coordinates & counted));
    }
  }
  // Has to follow both branches, since the masks have removed the primitive class. Other classes
  // stay 0 and share programs.
  if (isPoint) {
    program->modes.primitiveClass = kClassPoints;
    program->features.vertexPointSize = features.vertexPointSize;
  }
  return TRUE;
}

// Call it after the last change to the key. The rotation makes the sum depend on the order of the
// words, not just on their values. Equal sums don't prove equal keys, and ProgramKeyMatch skips
// the sum, so a lookup compares sums first and then the words.
void ProgramKeySum(VertexProgramKey* key) {
  uint32_t sum = 0;
  for (const uint32_t* word = &key->sum + 1; word != reinterpret_cast<const uint32_t*>(key + 1); ++word)
    sum = std::rotl(sum, 5) + *word;
  key->sum = sum;
}

BOOL ProgramKeyInit(StageProgramKey* program, uint32_t kind, const PipeStateInputs& inputs, const FixedFunctionKey& key,
                    BOOL clipsLater) {
  if (kind == 1 || kind > kStageSetup) return FALSE;
  const StageKey& state = key.stageKey;
  // The count is taken only while at least one plane is enabled in the modes.
  const uint32_t planes = inputs.modes.clipPlanes ? state.clipPlanes : 0;
  *program = {};
  program->kind = kind;
  if (state.primitiveClass == kClassLines) {
    program->isLine = 1;
    if (kind == 0) {
      program->clipPlanes = planes;
      program->isStippled = state.lineStipple;
      if (state.lineStipple) {
        program->stippleRestarts = state.stippleRestarts;
        program->stippleRepeats = key.features.stippleRepeats;
      } else {
        program->isWideLate = state.wideLinesLate;
      }
    } else if (kind == kStageSetup) {
      program->clipPlanes = planes;
      program->isWide = state.wideLines;
    }
    return TRUE;
  }
  // Everything but lines is assembled by one program, so nothing more goes into the key.
  if (kind == 0) return TRUE;

  const bool hasFill = state.primitiveClass >= kClassPlainPoints && state.primitiveClass <= kClassQuads;
  program->fill = hasFill && state.fill && state.fill != kFillSolid ? state.fill : kFillSolid;
  program->isBiased = state.depthBias;
  // Solid fills leave this 0, so the cull mode doesn't split their keys. For the others an unset
  // mode counts as kCullNone.
  if (program->fill != kFillSolid) program->cull = state.cull > kCullNone ? state.cull : kCullNone;
  // Stage i has bits 4 * i to 4 * i + 3: a wrap of 5 in stage 2 gives 0x500.
  if (state.context != kContextClient && state.wraps)
    for (uint32_t i = 0; i < kMostStages; ++i) program->wraps |= (key.stages[i].wrap & 15) << 4 * i;
  // No part of a set-up fills corners, or edges with a bias.
  if (kind != kStageSetup) return program->fill == kFillSolid || (program->fill == kFillEdges && !state.depthBias);

  // Only the whole set-up gets here, which alone of the polygon programs depends on planes, quads
  // and corner points.
  program->clipPlanes = planes;
  program->clipsLater = clipsLater;
  program->isQuad = state.primitiveClass == kClassQuads;
  program->hasCornerPoints = program->fill == kFillPoints && state.cornerPoints;
  return TRUE;
}

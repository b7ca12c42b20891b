#include "driver/shaders/program_key.h"

namespace {

constexpr uint32_t kMostClipPlanes = 6;
constexpr uint32_t kSameForAll = 0x1111;

// The fields of a word that are all ones in the other one.
template <class Word>
[[gnu::always_inline]] inline Word Only(const Word& fields, const Word& word) {
  return std::bit_cast<Word>(std::bit_cast<uint32_t>(fields) & std::bit_cast<uint32_t>(word));
}
constexpr PipelineFeatures kTransformedFeatures = [] {
  PipelineFeatures used = {};
  used.indexedMatrices = used.depthBias = used.normals = used.eyePosition = used.tweenedNormal = used.tweenedPosition =
      used.reflection = used.emission = used.globalAmbient = used.scaledLight = 1;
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
constexpr StageWord kStageFields = [] {
  StageWord used = {};
  used.transformCount = 7;
  used.isProjected = used.isCube = 1;
  used.sources = 15;
  return used;
}();

// What a program has to know of its vertices: a bit for each CoordinateSource.
constexpr uint32_t kVertex = 1u << kFromVertex, kNormal = 1u << kFromNormal, kPosition = 1u << kFromPosition,
                   kReflection = 1u << kFromReflection;

bool Knows(const FixedFunctionKey& key, uint32_t needed) {
  const PipelineFeatures& features = key.features;
  const bool isBlended = key.blendMatrices > kOneMatrix && key.blendMatrices < kTweened;
  uint32_t known = kVertex;
  if (features.normals) known |= kNormal;
  if (features.eyePosition || features.indexedMatrices || isBlended) known |= kPosition;
  if (features.reflection) known |= kReflection;
  return !(needed & ~known);
}

BOOL FillLights(VertexProgramKey* program, const FixedFunctionKey& key, uint32_t* needed) {
  const uint32_t positioned = key.lights.spots + key.lights.points, count = positioned + key.lights.directional;
  const uint32_t sources = std::bit_cast<uint32_t>(key.sources) & 0xFF;
  // There is no third colour.
  if (count > kMostLights || (sources & sources >> 1 & 0x55)) return FALSE;
  program->lights = key.lights;
  program->sources = std::bit_cast<MaterialSources>(sources);
  if (count) *needed |= positioned || program->flags.localViewer ? kNormal | kPosition : kNormal;
  return TRUE;
}

BOOL FillTransformed(VertexProgramKey* program, const PipeStateInputs& inputs, const FixedFunctionKey& key) {
  const PipelineFeatures& features = key.features;
  const VertexFog& fog = *inputs.fog;
  const bool isClient = key.modes.context == kContextClient;
  if (key.modes.clipPlanes > kMostClipPlanes || features.wireQuads) return FALSE;

  program->features = Only(kTransformedFeatures, features);
  program->flags = Only(kFlags, inputs.flags);
  uint32_t needed = kVertex;
  if (features.reflection) needed |= program->flags.localViewer ? kNormal | kPosition : kNormal;

  if (program->modes.primitiveClass == kClassPoints) {
    program->features.vertexPointSize = features.vertexPointSize;
    program->flags.pointScale = inputs.flags.pointScale;
    if (inputs.flags.pointScale) needed |= kPosition;
    else if (isClient && !features.vertexPointSize) return FALSE;
  }
  if (fog.isOn) {
    program->fog.isOn = 1;
    if (fog.mode != kFogNone) {
      if (fog.mode > kFogLinear || isClient) return FALSE;
      program->fog.mode = fog.mode;
      program->fog.isByRange = fog.isByRange != 0;
      needed |= kPosition;
    }
  }
  if (!program->flags.lighting)
    program->features.emission = program->features.globalAmbient = program->features.scaledLight = 0;
  else if (features.twoSided || inputs.clientFlags.singleColour || !FillLights(program, key, &needed))
    return FALSE;

  for (uint32_t i = 0; i < program->stageCount; ++i) {
    const StageWord& word = inputs.stages->stages[i].word;
    const uint32_t source = word.sources & 15;
    if (word.sources != source * kSameForAll || word.transformCount > 4 || (isClient && word.isRectangle)) return FALSE;
    program->stages[i] = Only(kStageFields, word);
    program->stages[i].coordinateSet = key.stages[i].coordinates & 3;
    needed |= 1u << source;
  }
  return needed == kVertex || Knows(key, needed);
}

BOOL FillPretransformed(VertexProgramKey* program, const PipeStateInputs& inputs, const FixedFunctionKey& key) {
  program->features = Only(kPretransformedFeatures, key.features);
  program->modes.clipPlanes = 0;
  for (uint32_t i = 0; i < program->stageCount; ++i)
    program->stages[i].isCube = inputs.stages->stages[i].word.isCube;
  if (program->modes.primitiveClass != kClassPoints) return TRUE;
  program->features.vertexPointSize = key.features.vertexPointSize;
  return key.features.vertexPointSize || key.modes.context != kContextClient;
}

}  // namespace

BOOL ProgramKeyFill(VertexProgramKey* program, const PipeStateInputs& inputs, const FixedFunctionKey& key) {
  const StageSummary& summary = *inputs.stages;
  const uint32_t primitives = key.modes.primitiveClass;
  // Nothing makes coordinates for stipples, or compares depths.
  if (key.features.lineStipple && !key.features.stippleRestarts && primitives == kClassLines) return FALSE;
  if (key.features.polygonStipple && summary.flags.polygonStipple &&
      (primitives == kClassTriangles || primitives == kClassQuads))
    return FALSE;
  if (key.depthCompareStage || summary.count > kMostStages || key.blendMatrices > kTweened) return FALSE;

  *program = {};
  program->modes = Only(kModes, key.modes);
  if (primitives == kClassPoints || key.features.cornerPoints) program->modes.primitiveClass = kClassPoints;
  program->stageFlags = Only(kStageFlags, summary.flags);
  if ((program->stageFlags.eyeVectorInRows || program->stageFlags.cubeByRows) && summary.count < kMostStages) return FALSE;
  program->blendMatrices = key.blendMatrices;
  program->stageCount = summary.count;
  if (inputs.fog->isTableByW) program->fog.isTableByW = 1;
  return key.blendMatrices == kPretransformed ? FillPretransformed(program, inputs, key)
                                              : FillTransformed(program, inputs, key);
}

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
  if (kind == 0) return TRUE;

  const bool hasFill = state.primitiveClass >= kClassPlainPoints && state.primitiveClass <= kClassQuads;
  program->fill = hasFill && state.fill && state.fill != kFillSolid ? state.fill : kFillSolid;
  program->isBiased = state.depthBias;
  if (program->fill != kFillSolid) program->cull = state.cull > kCullNone ? state.cull : kCullNone;
  if (state.context != kContextClient && state.wraps)
    for (uint32_t i = 0; i < kMostStages; ++i) program->wraps |= (key.stages[i].wrap & 15) << 4 * i;
  // No part of a set-up fills corners, or edges with a bias.
  if (kind != kStageSetup) return program->fill == kFillSolid || (program->fill == kFillEdges && !state.depthBias);

  program->clipPlanes = planes;
  program->clipsLater = clipsLater;
  program->isQuad = state.primitiveClass == kClassQuads;
  program->hasCornerPoints = program->fill == kFillPoints && state.cornerPoints;
  return TRUE;
}

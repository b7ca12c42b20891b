#include "driver/shaders/program_key.h"

namespace {

constexpr uint32_t kLastMaterialSource = 2;
constexpr uint32_t kMostClipPlanes = 6;
constexpr uint32_t kMostCoordinates = 4;
constexpr uint32_t kSameForAll = 0x1111;

// What a program knows of its vertices, in eye space.
struct Known {
  bool position, normal, reflection;

  bool Has(uint32_t source) const {
    switch (source) {
      case kFromVertex: return true;
      case kFromNormal: return normal;
      case kFromPosition: return position;
      case kFromReflection: return reflection;
      default: return false;
    }
  }
};

BOOL FillFog(VertexProgramKey* program, const VertexFog& fog, BOOL isClient, const Known& known) {
  if (fog.mode > kFogLinear || (fog.mode != kFogNone && (isClient || !known.position))) return FALSE;
  program->state.isFogged = 1;
  program->state.fogMode = fog.mode;
  program->state.isFogByRange = fog.mode != kFogNone && fog.isByRange;
  return TRUE;
}

BOOL FillLights(VertexProgramKey* program, const FixedFunctionKey& key, const Known& known) {
  const uint32_t positioned = key.spotLights + key.pointLights, count = positioned + key.directionalLights;
  // Each by itself, too: the sum may have wrapped.
  if ((key.spotLights | key.pointLights | key.directionalLights) > 15 || count > kMostLights) return FALSE;
  if ((positioned && !known.position) || (count && !known.normal)) return FALSE;
  const uint32_t sources[] = {key.diffuseSource[0], key.specularSource[0], key.ambientSource[0], key.emissiveSource[0]};
  for (uint32_t source : sources)
    if (source > kLastMaterialSource) return FALSE;

  auto& lights = program->lights;
  lights.spots = key.spotLights;
  lights.points = key.pointLights;
  lights.directional = key.directionalLights;
  lights.constantAttenuation = key.constantAttenuation & ((1u << positioned) - 1);
  lights.diffuseSource = sources[0];
  lights.specularSource = sources[1];
  lights.ambientSource = sources[2];
  lights.emissiveSource = sources[3];
  return TRUE;
}

BOOL FillStage(StageWord* stage, const StageWord& word, uint32_t coordinates, BOOL isClient, const Known& known) {
  const uint32_t source = word.sources & 15;
  if (word.sources != source * kSameForAll || !known.Has(source) || (isClient && word.isRectangle)) return FALSE;
  *stage = word;
  stage->coordinateSet = stage->coordinateIndex = stage->wrap = stage->isRectangle = 0;
  stage->sources = source;
  if (!word.transformCount) {
    stage->isProjected = 0;
    return TRUE;
  }
  if (source == kFromVertex) stage->coordinateSet = coordinates % kMostCoordinates;
  return word.transformCount <= kMostCoordinates && coordinates <= kMostCoordinates;
}

BOOL FillTransformed(VertexProgramKey* program, const PipeStateInputs& inputs, const FixedFunctionKey& key) {
  const PipelineFeatures& from = key.features;
  const BOOL isClient = key.modes.context == kContextClient;
  if (key.blendMatrices > kTweened || key.modes.clipPlanes > kMostClipPlanes || from.wireQuads) return FALSE;

  const bool isBlended = key.blendMatrices > kOneMatrix && key.blendMatrices < kTweened;
  Known known = {from.eyePosition || from.indexedMatrices || isBlended, from.normals != 0, false};
  // The vector to a far viewer is always the same.
  const bool isLocal = inputs.flags.localViewer;
  if (from.reflection && (!known.normal || (isLocal && !known.position))) return FALSE;
  known.reflection = from.reflection;

  PipelineFeatures& features = program->features;
  features.indexedMatrices = from.indexedMatrices;
  features.normals = from.normals;
  features.eyePosition = from.eyePosition;
  features.reflection = from.reflection;
  if (key.blendMatrices == kTweened) {
    features.tweenedNormal = from.tweenedNormal;
    features.tweenedPosition = from.tweenedPosition;
  }
  program->modes.clipPlanes = key.modes.clipPlanes;
  program->flags.normalise = from.normals && (inputs.flags.normalise || inputs.flags.clientNormalise);

  if (program->modes.primitiveClass == kClassPoints) {
    program->flags.pointScale = inputs.flags.pointScale;
    if (inputs.flags.pointScale ? !known.position : isClient && !from.vertexPointSize) return FALSE;
  }
  if (inputs.fog->isOn && !FillFog(program, *inputs.fog, isClient, known)) return FALSE;

  if (inputs.flags.lighting) {
    if (from.twoSided || inputs.clientFlags.singleColour || !FillLights(program, key, known)) return FALSE;
    program->flags.lighting = 1;
    features.emission = from.emission;
    features.globalAmbient = from.globalAmbient;
    features.scaledLight = from.scaledLight;
  }
  const bool isLit = program->lights.spots || program->lights.points || program->lights.directional;
  if (isLocal && (isLit || from.reflection)) {
    if (!known.position) return FALSE;
    program->flags.localViewer = 1;
  }

  for (uint32_t i = 0; i < program->state.stages; ++i)
    if (!FillStage(&program->stages[i], inputs.stages->stages[i].word, key.stages[i].coordinates, isClient, known))
      return FALSE;
  return TRUE;
}

BOOL FillPretransformed(VertexProgramKey* program, const PipeStateInputs& inputs, const FixedFunctionKey& key) {
  program->features.scaledScreen = key.features.scaledScreen;
  for (uint32_t i = 0; i < program->state.stages; ++i)
    program->stages[i].isCube = inputs.stages->stages[i].word.isCube;
  return program->modes.primitiveClass != kClassPoints || key.modes.context != kContextClient ||
         key.features.vertexPointSize;
}

}  // namespace

BOOL ProgramKeyFill(VertexProgramKey* program, const PipeStateInputs& inputs, const FixedFunctionKey& key) {
  const StageSummary& summary = *inputs.stages;
  const uint32_t primitives = key.modes.primitiveClass;
  // Nothing makes coordinates for stipples, or compares depths.
  if (primitives == kClassLines && key.features.lineStipple && !key.features.stippleRestarts) return FALSE;
  if ((primitives == kClassTriangles || primitives == kClassQuads) && key.features.polygonStipple &&
      summary.flags.polygonStipple)
    return FALSE;
  if (key.depthCompareStage || summary.count > kMostStages) return FALSE;

  *program = {};
  program->modes.context = key.modes.context;
  program->features.depthBias = key.features.depthBias;
  if (primitives == kClassPoints || key.features.cornerPoints) {
    program->modes.primitiveClass = kClassPoints;
    program->features.vertexPointSize = key.features.vertexPointSize;
  }
  program->stageFlags.eyeVector = summary.flags.eyeVector;
  program->stageFlags.eyeVectorInRows = summary.flags.eyeVectorInRows;
  program->stageFlags.cubeByRows = summary.flags.cubeByRows;
  if ((summary.flags.eyeVectorInRows || summary.flags.cubeByRows) && summary.count < kMostStages) return FALSE;
  program->state.stages = summary.count;
  program->state.isTableFog = inputs.fog->isTableByW != 0;
  program->state.matrices = key.blendMatrices;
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

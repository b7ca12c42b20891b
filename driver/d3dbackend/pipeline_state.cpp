/*
 * Turns the state of a draw into programs, constants and register words, redoing only what has
 * changed. Marks from the inputs gather in stale_ and staleWorlds_. PipeStateValidate first binds
 * the declaration, builds the key and selects programs, then builds plain words and constants, and
 * last the matrices and lights. The order matters, because binding and the key raise marks for
 * later steps. A failed step ends validation with FALSE. Results go to the shared BltState, whose
 * dirty groups say what has to be sent.
 */
#include "driver/d3dbackend/pipeline_state.h"

CPipelineState::CPipelineState(CAdapter* adapter, const VertexState* inputs, DrawSetup* setup, BltState* registers)
    : adapter_(adapter),
      inputs_(inputs),
      setup_(setup),
      registers_(registers),
      constants_(inputs->constants),
      shaders_(adapter->programLibrary, registers, composed_.recent) {
  registers->constants = &constants_->fixedFunction;
  // SetRegister marks only differences from the recorded words, so everything is marked once at
  // the start for the first draw.
  registers->dirty->groups[0] |= kBltGroups;
  InitConstants();
}

CPipelineState::~CPipelineState() {
  // The registers belong to the caller and outlive this object. They have to let go of programs
  // and constants before the composed programs are deleted.
  for (CHwProgram*& program : registers_->programs) program = nullptr;
  registers_->constants = nullptr;
  DeleteComposedPrograms(adapter_->programLibrary, &composed_);
}

// ---- Validation -----------------------------------------------------------------------------------------------------

// A draw may fail, or have no use for what has changed: the next one still has to know.
inline void CPipelineState::NoteMarks() {
  const VertexState& in = *inputs_;
  // The inputs' dirty words use the same bits as stale_, so they can be merged directly.
  stale_ |= in.dirty | in.depthFacts->dirty;
  if (in.stages->changes | in.stages->stageChanges) stale_ |= kPartsOfStages;
  if (in.fog->changes) stale_ |= kPartsOfFog;
  staleWorlds_ |= in.worldDirty;
  if (!in.matricesDirty) return;
  if (in.matricesDirty & kMatrixView) {
    // Lights and clip planes are kept in eye space, so a new view moves them all. Every world
    // matrix is marked too, since its product contains the view.
    stale_ |= kPartCamera | kPartClipPlanes | kPartLights;
    staleWorlds_ = ~0u;
  }
  if (in.matricesDirty & kMatrixProjection) stale_ |= kPartCamera | kPartProjection | kPartClipPlanes;
  // Any matrix bit other than view and projection counts as a texture matrix; worlds have their
  // own mask.
  if (in.matricesDirty & ~(kMatrixView | kMatrixProjection)) stale_ |= kPartTextureMatrices;
}

BOOL CPipelineState::PipeStateValidate() {
  NoteMarks();
  // Returning early keeps the marks that were not worked off, so the next draw tries again.
  if ((stale_ & kProgramParts || !shaders_.Declaration()) && !BuildPrograms()) return FALSE;
  if (stale_ & kPlainParts) BuildPlainParts();
  // Comes after the programs, as the key holds the number of planes, and binding marks them when
  // the set of constants changes.
  if (key_.modes.clipPlanes && stale_ & kPartClipPlanes) PipeStateBuildClipConstants();
  if (IsFixed() && !IsPretransformed()) {
    PipeStateBuildTransforms();
    if (Takes(kPartTextureMatrices)) BuildTextureMatrices();
    // BuildKey may have built the lights already and cleared the mark. What is left is mostly a
    // change that needed no new key, such as a moved view.
    if (IsLit() && stale_ & kPartLights) PipeStateBuildLighting();
  }
  // Asked last, when all the steps above have written their constants.
  if (registers_->constants->summary) registers_->dirty->groups[0] |= kGroupConstants;
  return TRUE;
}

// Each step feeds the next: binding marks kPartsOfBinding, a changed key marks kPartsOfKey, and
// the two selections look at their marks only after that.
BOOL CPipelineState::BuildPrograms() {
  if ((stale_ & kPartBinding || !shaders_.Declaration()) && !PipeStateBindVertexDecl()) return FALSE;
  if (Takes(kPartKey)) BuildKey();
  if (stale_ & kPartVertexProgram && !PipeStateSelectVertexProgram()) return FALSE;
  return !(stale_ & kPartStageProgram) || PipeStateSelectStagePrograms();
}

// Points come before the guard band, which reads their constants. Stage control needs the current
// program's output flags, so BuildPrograms has to be through.
void CPipelineState::BuildPlainParts() {
  if (Takes(kPartViewport)) PipeStateBuildViewport();
  if (Takes(kPartDepthBias)) PipeStateBuildDepthBias();
  if (Takes(kPartPoints)) PipeStateBuildPointParams();
  if (Takes(kPartFog)) PipeStateBuildFog();
  if (Takes(kPartStages)) BuildStageConstants();
  if (Takes(kPartPatterns)) BuildPatternConstants();
  if (Takes(kPartRaster)) PipeStateBuildPrimSetup();
  if (Takes(kPartGuardBand)) PipeStateBuildGuardBand();
  if (Takes(kPartStageControl)) PipeStateBuildStageControl();
  if (Takes(kPartSetup)) PipeStateBuildSetupWord();
  if (Takes(kPartFetch)) VertexAttrRoute();
}

BOOL CPipelineState::PipeStateBindVertexDecl() {
  // Marked up front and cleared only on success, so a failed bind is tried again.
  stale_ |= kPartBinding;
  fetchedFrom_ = nullptr;
  const bool isDescribed = inputs_->flags.isClient && !inputs_->clientFlags.shaderByHandle;
  // Both binds report failure with a non-zero result. Clients without a shader handle are bound by
  // a description of their input instead of a declaration and function.
  if (isDescribed ? shaders_.VsBindFromKey(inputs_->input)
                  : shaders_.VsBindFromState(inputs_->declaration, inputs_->function))
    return FALSE;
  stale_ = (stale_ & ~kPartBinding) | kPartsOfBinding;

  // Both sets have the same place in the engine.
  CShaderConstCache* constants = IsFixed() ? &constants_->fixedFunction : &constants_->shaders;
  // The set that was active before has overwritten the engine's copy, so all constants of the new
  // one must be sent again. Clip planes are rebuilt because they have to be in whichever set is
  // active.
  if (registers_->constants != constants) {
    registers_->constants = constants;
    ShaderConstMarkAll(constants, adapter_);
    stale_ |= kPartClipPlanes;
  }
  return TRUE;
}

BOOL CPipelineState::TakesMatrices() {
  // Takes over the binding bit alone; the other marks stay in the inputs until NoteMarks collects
  // them.
  stale_ |= inputs_->dirty & kPartBinding;
  // A failed bind answers FALSE here as well, the same as a draw that uses no matrices.
  if ((stale_ & kPartBinding || !shaders_.Declaration()) && !PipeStateBindVertexDecl()) return FALSE;
  return IsFixed() && !shaders_.Declaration()->IsPretransformed();
}

// ---- The key of programs --------------------------------------------------------------------------------------------

void CPipelineState::BuildKey() {
  constexpr uint8_t kClasses[] = {kClassPlainPoints, kClassPoints,    kClassLines,     kClassLines, kClassLines,
                                  kClassTriangles,   kClassTriangles, kClassTriangles, kClassTriangles, kClassQuads,
                                  kClassQuads,       kClassLines,     kClassTriangles};
  const VertexState& in = *inputs_;
  // Keeps the old key for comparison and starts from zero, so bits that no longer apply can't
  // linger.
  const FixedFunctionKey old = key_;
  key_ = {};
  key_.modes.context = in.flags.isClient ? kContextClient : kContextDirect3d;
  constexpr uint8_t kOther = kClassTriangles;
  // The table has 13 entries; a primitive number of 13 or more is treated as triangles.
  key_.modes.primitiveClass = in.modes.primitive < sizeof(kClasses) ? kClasses[in.modes.primitive] : kOther;
  // The blend mode goes first, as it decides on kPretransformed, and the stages and material
  // sources go before PipeStateBuildSpecular.
  PipeStateBuildBlendMode();
  PipeStateBuildStages();
  PipeStateBuildMaterialSources();
  // Only the number of planes matters to the key: masks 0b101 and 0b011 both give 2.
  if (!IsPretransformed()) key_.modes.clipPlanes = __builtin_popcount(in.modes.clipPlanes);

  PipelineFeatures& features = key_.features;
  const DepthStencilFacts& depth = *in.depthFacts;
  features.vertexPointSize = shaders_.Declaration()->Has(kSlotPointSize);
  features.cornerPoints = IsArea() && in.modes.fill == kFillPoints &&
                          (in.pointSize != 1 || in.flags.pointSprites || in.flags.pointScale);
  features.depthBias = HasSlopeOffset();
  // An offset without slope is handled here for pretransformed vertices, while one with slope sets
  // depthBias instead.
  features.scaledScreen =
      IsPretransformed() && (depth.scaleX != 1 || depth.scaleY != 1 || depth.windowX || depth.windowY ||
                             (HasOffset() && !HasSlopeOffset()));
  // Last of the features, because it reads the lights, clip planes, corner points and coordinate
  // sources set above.
  PipeStateBuildSpecular();

  // The first matrix leads to the screen, or to the eye.
  if (features.eyePosition != old.features.eyePosition || features.normals != old.features.normals ||
      features.indexedMatrices != old.features.indexedMatrices || key_.blendMatrices != old.blendMatrices) {
    staleWorlds_ = ~0u;
    stale_ |= kPartProjection;
  }
  if (IsPretransformed() != (old.blendMatrices == kPretransformed)) stale_ |= kPartViewport;
  if (features.vertexPointSize != old.features.vertexPointSize) stale_ |= kPartPoints;
  // Copied so that the comparison below doesn't take the cleared field for a change.
  key_.stageKey = old.stageKey;  // made with its program
  if (__builtin_memcmp(&key_, &old, sizeof old)) stale_ |= kPartsOfKey;
}

void CPipelineState::PipeStateBuildBlendMode() {
  const VertexState& in = *inputs_;
  const CVertexDecl& declaration = *shaders_.Declaration();
  const uint32_t mode = in.modes.blend;
  if (declaration.IsPretransformed()) {
    key_.blendMatrices = kPretransformed;
    return;
  }
  key_.blendMatrices = kOneMatrix;
  if (!IsFixed()) return;
  if (mode == kBlendTweens) {
    key_.blendMatrices = kTweened;
    key_.features.tweenedPosition = declaration.Has(kSlotPosition2);
    key_.features.tweenedNormal = declaration.Has(kSlotNormal2);
  } else if (mode && mode < kBlendTweens) {
    // One matrix more than there are weights: mode 2 gives 3.
    key_.blendMatrices = mode + 1;
  }
  // Indices count only if the vertices bring enough weights: mode 3 with two weights still has a
  // key of 4 matrices, but no indexing.
  const bool hasWeights =
      mode == kBlendByNumberAlone || (mode && mode < kBlendTweens && declaration.BlendWeights() >= mode);
  key_.features.indexedMatrices = hasWeights && in.flags.indexedMatrices;
}

void CPipelineState::PipeStateBuildStages() {
  const StageSummary& stages = *inputs_->stages;
  PipelineFeatures& features = key_.features;
  for (uint32_t i = 0; i < stages.count && i < kMostStages; ++i) {
    const StageWord& word = stages.stages[i].word;
    key_.stages[i] = {shaders_.Declaration()->Coordinates(word.coordinateIndex), word.wrap, word.coordinateIndex};
    key_.wrappedStages += word.wrap != 0;
    // Takes one source from each four bits and stops when the rest is zero. Reflection and sphere
    // sources need both the normal and the position.
    for (uint32_t sources = word.sources; sources; sources >>= 4) {
      const uint32_t source = sources & 15;
      const bool isReflected = source == kFromReflection || source == kFromSphere;
      features.normalCoordinates |= source == kFromNormal || isReflected;
      features.positionCoordinates |= source == kFromPosition || source == kFromEye || isReflected;
      features.reflection |= isReflected;
    }
  }
  key_.modes.wraps = key_.wrappedStages != 0;
}

void CPipelineState::PipeStateBuildMaterialSources() {
  const VertexState& in = *inputs_;
  const CVertexDecl& declaration = *shaders_.Declaration();
  // A colour that the vertices don't have is the material's.
  auto source = [&](uint32_t wanted) -> uint32_t {
    if (!in.flags.colourVertex) return 0;
    // 1 asks for the diffuse colour, any other non-zero value for the specular one. The result is
    // 0 when the vertices lack it.
    return wanted && declaration.Has(wanted == 1 ? kSlotDiffuse : kSlotSpecular) ? wanted : 0;
  };
  LightInputs& lights = key_.lights;
  lights.diffuseSource = source(in.modes.diffuseSource);
  lights.specularSource = source(in.modes.specularSource);
  lights.ambientSource = source(in.modes.ambientSource);
  lights.emissiveSource = source(in.modes.emissiveSource);
  const uint32_t wasTwoSided = isTwoSided_;
  isTwoSided_ = IsLit() && IsArea() && in.clientFlags.faceMode && in.clientFlags.face >= kCullClockwise;
  // Two-sided products leave the material out, so a switch either way makes the light constants
  // wrong.
  if (wasTwoSided != isTwoSided_) stale_ |= kPartLights;
  if (!IsLit()) return;

  auto isBlack = [](const Vec4& colour) { return colour.x == 0 && colour.y == 0 && colour.z == 0; };
  // A colour from the vertices can't be known to be black, so a source alone is enough to keep the
  // term.
  key_.features.emission = lights.emissiveSource || !isBlack(in.material.emissive);
  key_.features.globalAmbient = !isBlack(in.ambient) && (lights.ambientSource || !isBlack(in.material.ambient));
  if (isTwoSided_) {
    const ClientVertexFlags& back = in.clientFlags;
    key_.features.twoSided = key_.features.emission = 1;
    // The material's ambient is not asked here, since front and back may differ.
    key_.features.globalAmbient = !isBlack(in.ambient);
    // Two bits for each source: back diffuse 1 and back specular 2 give 1 | 2 << 2 = 9.
    key_.backSources = source(back.backDiffuseSource) | source(back.backSpecularSource) << 2 |
                       source(back.backAmbientSource) << 4 | source(back.backEmissiveSource) << 6;
  }
  if (key_.features.globalAmbient) SetFixed(kConstGlobalAmbient, in.ambient);

  // Built while the key is still in the making, because counts, attenuation bits and scaling are
  // part of the key.
  if (stale_ & kPartLights || lights.diffuseSource != lights_.diffuseSource ||
      lights.specularSource != lights_.specularSource || lights.ambientSource != lights_.ambientSource ||
      lights.emissiveSource != lights_.emissiveSource)
    PipeStateBuildLighting();
  // Also when nothing was rebuilt: lights_ still holds the counts from the last time, and its
  // sources have just been found equal.
  key_.lights = lights_;
  key_.features.scaledLight = areLightsScaled_;
}

// Which vectors in eye space the program needs.
void CPipelineState::PipeStateBuildSpecular() {
  const VertexState& in = *inputs_;
  PipelineFeatures& features = key_.features;
  const LightInputs& lights = key_.lights;
  const bool hasPositions = lights.spots || lights.points;
  const bool isLit = IsLit() && (hasPositions || lights.directional);
  const bool isPoint = key_.modes.primitiveClass == kClassPoints || features.cornerPoints;
  // Directional lights alone need normals but no position, unless the viewer is local: their half
  // vector is a constant.
  features.normals = isLit || features.normalCoordinates;
  features.eyePosition = (isLit && (hasPositions || in.flags.localViewer)) || (isPoint && in.flags.pointScale) ||
                         (in.fog->isOn && in.fog->mode != kFogNone) || key_.modes.clipPlanes ||
                         features.positionCoordinates;
}

// By D3DRS_ZBIAS, D3DRS_DEPTHBIAS and D3DRS_SLOPESCALEDEPTHBIAS.
BOOL CPipelineState::HasOffset() const {
  const VertexFlags& flags = inputs_->flags;
  const uint32_t fill = inputs_->modes.fill;
  // The fill mode picks which of the three offset switches counts; lines and points as primitives
  // have no offset.
  if (fill == kFillPoints) return IsArea() && flags.pointOffset;
  return IsArea() && (fill == kFillEdges ? flags.edgeOffset : flags.solidOffset);
}
BOOL CPipelineState::HasSlopeOffset() const { return HasOffset() && inputs_->slopeBias != 0; }

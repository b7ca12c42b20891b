// From what a context has set to the vertex side of the engine: its programs with their constants, what they fetch of
// each vertex, and the words that say how primitives are cut, culled and filled.
#pragma once

#include "driver/d3dbackend/context_state.h"
#include "driver/d3dbackend/vertex_shaders.h"
#include "driver/shaders/composed_programs.h"
#include "driver/shaders/shader_constants.h"

// Where programs find their constants. Those of matrices begin at 0, seven for each; behind them come the lights.
enum PipelineConstant : uint32_t {
  kConstLights = 224,  // seven for each
  kConstGlobalAmbient = 312,
  kConstTextureMatrices = 313,
  kConstProjection = 329,
  kConstAreaPattern = 333,  // where it begins, less half a pixel; w: its side
  kConstTableFog = 334,  // z and w: what takes back the scale of lights
  kConstFog = 340,
  kConstTween = 341,
  kConstViewport = 352,
  kConstClipPlanes = 364,
  kConstPoints = 370,
  kConstGuardBand = 372,
  kConstEyeVector = 373,  // x is 128
  kConstShaderFog = 374,  // as kConstTableFog, for shaders: x and w
  kConstDepth = 376,
  kConstExp = 377,
  kConstDepthBytes = 379,
  kConstLinePattern = 382,  // z: half a pixel of it; w: its length
  kConstCubeScales = 383,
};

class CPipelineState : public DevObject {
 public:
  // Everything stays the context's, and where it is. The board has a program library.
  CPipelineState(CAdapter* adapter, const VertexState* inputs, DrawSetup* setup, BltState* registers);
  ~CPipelineState();  // needs the device lock
  CPipelineState(const CPipelineState&) = delete;
  CPipelineState& operator=(const CPipelineState&) = delete;

  // Before a draw, as long as the dirty words of what it reads still say what has changed: those of the vertex state,
  // the stage summary, the vertex fog and the depth facts. Without a change it costs a few instructions.
  // FALSE: there is no declaration, or no program. The next draw has to try again.
  BOOL PipeStateValidate();

  // Whether the next draw's vertices go through the matrices. Before its PipeStateValidate.
  BOOL TakesMatrices();

  CVertexShaders& Shaders() { return shaders_; }

 private:
  BOOL IsFixed() const { return !shaders_.Program(); }
  BOOL IsPretransformed() const { return key_.blendMatrices == kPretransformed; }
  BOOL IsLit() const { return IsFixed() && inputs_->flags.lighting && !IsPretransformed(); }
  BOOL IsArea() const {
    return key_.modes.primitiveClass == kClassTriangles || key_.modes.primitiveClass == kClassQuads;
  }

  // Fans and triangles that come with a flag for each edge: only those are drawn.
  BOOL IsByEdges() const {
    return inputs_->modes.fill == kFillEdges && (inputs_->modes.primitive == 8 || inputs_->modes.primitive == 12);
  }

  static constexpr uint32_t kProgramParts = kPartBinding | kPartKey | kPartVertexProgram | kPartStageProgram;
  BOOL BuildPrograms();
  // These read what programs are chosen by, and nothing of each other.
  static constexpr uint32_t kPlainParts = kPartViewport | kPartDepthBias | kPartPoints | kPartFog | kPartStages |
                                          kPartPatterns | kPartRaster | kPartGuardBand | kPartStageControl |
                                          kPartSetup | kPartFetch;
  void BuildPlainParts();
  void NoteMarks();
  // Whether the part is to be made anew: the caller does it.
  BOOL Takes(VertexPart part) {
    const BOOL isStale = (stale_ & part) != 0;
    stale_ &= ~part;
    return isStale;
  }
  BOOL PipeStateBindVertexDecl();

  // The key that programs are chosen by: made anew each time, so it knows no history.
  void BuildKey();
  void PipeStateBuildBlendMode();
  void PipeStateBuildStages();
  void PipeStateBuildMaterialSources();
  void PipeStateBuildSpecular();
  BOOL HasOffset() const;       // depths are moved at all
  BOOL HasSlopeOffset() const;  // by the slope, too

  // Registers.
  void SetRegister(uint32_t* word, uint32_t value, uint32_t group);
  uint32_t PipeStateBuildCull() const;
  uint32_t PipeStateBuildFillMode() const;
  void PipeStateBuildPrimSetup();
  void PipeStateBuildGuardBand();
  uint32_t PipeStateBuildColorOut(uint32_t outputs);
  uint32_t PipeStateBuildTexCoordFmt() const;
  uint32_t PipeStateBuildStageEnables(uint32_t outputs, uint32_t formats);
  void PipeStateBuildStageControl();

  // Constants.
  void SetFixed(uint32_t index, const Vec4& value) { ShaderConstSet(&constants_->fixedFunction, index, value); }
  void SetOfShader(uint32_t index, const Vec4& value) { ShaderConstSet(&constants_->shaders, index, value); }
  void SetBoth(uint32_t index, const Vec4& value) {
    SetFixed(index, value);
    SetOfShader(index, value);
  }
  // Four constants for the caller to fill.
  Mat4* MatrixAt(uint32_t first) {
    ShaderConstMarkDirty(&constants_->fixedFunction, first, first + 3);
    return reinterpret_cast<Mat4*>(&constants_->fixedFunction.values[first]);
  }
  void SetNormalMatrix(uint32_t first, const Mat4& matrix);
  void InitConstants();
  void UpdateCamera();
  void PipeStateBuildTransforms();
  void BuildTextureMatrices();
  void PipeStateBuildClipConstants();
  void PipeStateBuildViewport();
  void PipeStateBuildDepthBias();
  void PipeStateBuildPointParams();
  void PipeStateBuildFog();
  void BuildStageConstants();
  void BuildPatternConstants();
  uint32_t PipeStateCountLights(const Light* (&lights)[kMostLights]);
  void PipeStateBuildLighting();

  // Programs, and what they fetch.
  BOOL PipeStateSelectVertexProgram();
  BOOL PipeStateSelectStagePrograms();
  void PipeStateBuildShaderOptions(CHwProgram* program);
  void SetProgram(BltProgram place, CHwProgram* program, uint32_t group);
  uint32_t VertexAttrNeeded() const;  // a bit for each slot
  void VertexAttrRoute();
  void PipeStateBuildSetupWord();

  CAdapter* const adapter_;
  const VertexState* const inputs_;
  DrawSetup* const setup_;
  BltState* const registers_;
  ContextConstants* const constants_;
  ComposedPrograms composed_;
  CVertexShaders shaders_;

  FixedFunctionKey key_ = {};
  LightInputs lights_ = {};   // as their constants have them
  uint32_t areLightsScaled_ = 0;
  uint32_t isTwoSided_ = 0;  // light: backs have their own material
  Mat4 camera_;
  uint32_t stale_ = kAllParts;  // VertexPart: older than what it is made from, as long as no draw has a use for it
  uint32_t staleWorlds_ = 0xFFFFFFFF;  // a bit for each world matrix
  VertexFetchList fetch_;
  uint32_t fetched_ = 0;      // which slots `fetch_` was made of
  uint32_t fetchedSets_ = 0;  // and which coordinates the stages had
  const CVertexDecl* fetchedFrom_ = nullptr;  // null: the next draw makes the list anew
};

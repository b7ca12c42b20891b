// The pixel programs of a Direct3D context: what its texture units read, and what the combiner makes of it.
#pragma once

#include "driver/core/containers.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/pixel/patterns.h"
#include "driver/d3d/pixel/texture_units.h"

// One for each context. Under the device lock.
class CShaderManager : public DevObject {
 public:
  explicit CShaderManager(CD3dContext* context) : context(context) { TexStageBlockInit(&block); }
  ~CShaderManager();
  CShaderManager(const CShaderManager&) = delete;
  CShaderManager& operator=(const CShaderManager&) = delete;

  CD3dContext* context;  // its shadow gets the words of texture units and combiner stages

  DevMap<uint32_t, CPixelProgram*> shaders;  // by handle; owned
  // Programs for the operations of texture stages: the ones that were built last.
  struct Fixed {
    FixedProgramKey stages;
    CPixelProgram program;
  } fixed[8];
  uint32_t nextFixed = 0;  // the oldest, which gives way
  CPixelProgram* currentFixed = nullptr;  // null: to be found anew
  CPixelProgram described;  // in its place, once an OpenGL program has described one with stages
  bool isDescribed = false;

  // What the last draw had.
  const CPixelProgram* current = nullptr;
  bool isLost = true;  // none of this is valid
  UnitTexture textures[kStages] = {};
  uint32_t depths = 0;  // a bit for each texture whose depths are compared
  uint8_t depthPipes[kStages] = {};  // of the units that have the depths to compare with, if there are some left
  PatternKind pattern = kNoPattern;  // has a unit behind the program's, if there is one left
  TexStageBlock block;
  PixelCombinerStage stages[kMostPixelStages];  // of the combiner, while they are made
  CD3dHelperSurfaces patterns;
};

// `tokens` are the driver's own copy. A shader that the engine can't run is kept, too, but nothing is drawn with it.
HRESULT ShaderMgrCreatePixelShader(CShaderManager* manager, uint32_t handle, uint32_t bytes, const uint32_t* tokens);
void ShaderMgrDeleteShader(CShaderManager* manager, uint32_t handle);
// The same from an OpenGL program's description. Without a handle it is what draws without a shader have.
HRESULT ShaderMgrCreateFromDesc(CShaderManager* manager, uint32_t handle, const CombinerProgramDesc& description);
void ShaderMgrCacheFromDesc(CShaderManager* manager, const CombinerProgramDesc& description);
// Sets a constant of a described shader, which is used whenever the shader is set. Ignores handles that name nothing.
void ShaderMgrSetStageConstant(CShaderManager* manager, uint32_t handle, uint32_t constant, const float (&values)[4]);
void ShaderMgrSetBumpMatrix(CShaderManager* manager, uint32_t handle, uint32_t unit, const float (&matrix)[4]);
// The constants that a shader brings along. With older runtimes, setting the shader sets them, and they hold until
// others are set. The result has a bit for each.
uint32_t ShaderMgrGetConstants(CShaderManager* manager, uint32_t handle, Vec4* constants);

// Before a draw: takes over what the state's dirty words name, and leaves these as they are. What the vertex side has
// to know goes to `summary`. FALSE: nothing can be drawn with this state, and the next call looks at all of it. Under a
// CFpuGuard.
BOOL ShaderManagerSelect(CShaderManager* manager, const D3dStateShadow* state, StageSummary* summary);

// Whether the stages can be drawn at all: 0, D3DERR_WRONGTEXTUREFORMAT or D3DERR_UNSUPPORTEDCOLOROPERATION.
HRESULT ShaderMgrValidateStages(const CShaderManager* manager, const D3dStateShadow* state);

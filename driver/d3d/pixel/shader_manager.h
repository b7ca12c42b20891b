// The pixel programs of a Direct3D context: what its texture units read, and what the combiner makes of it.
#pragma once

#include "driver/core/containers.h"
#include "driver/core/pdev.h"
#include "platform/d3d.h"

struct CHw3dShadow;
struct CPixelProgram;
struct D3dLocalRecord;
struct D3dStateShadow;
struct StageSummary;

// What pixel programs need to know of their context.
struct PixelContext {
  CAdapter* adapter;
  CHw3dShadow* shadow;    // gets the words of texture units and combiner stages
  D3dLocalRecord* views;  // where the textures are found; null when the application's DirectDraw object has gone
  uint32_t runtime;       // what the context was created with: below 4 some operations don't exist
  uint32_t helperTexture; // handle of kind 0; read by stages that name no texture
};

class CShaderManager : public DevObject {
 public:
  explicit CShaderManager(const PixelContext& context);
  ~CShaderManager();
  CShaderManager(const CShaderManager&) = delete;
  CShaderManager& operator=(const CShaderManager&) = delete;

  PixelContext context;
};

// `tokens` are the driver's own copy. A shader that the engine can't run exists, too, but nothing is drawn with it.
HRESULT ShaderMgrCreatePixelShader(CShaderManager* manager, uint32_t handle, uint32_t bytes, const uint32_t* tokens);
void ShaderMgrDeleteShader(CShaderManager* manager, uint32_t handle);

// Before a draw, when the state has changed. Takes over the changes that the state names, but leaves their marks; FALSE:
// nothing can be drawn, and the next call starts from scratch. What the vertex side has to know goes to `summary`, whose
// change words are added to.
BOOL ShaderManagerSelect(CShaderManager* manager, const D3dStateShadow* state, StageSummary* summary);

// Whether the stages can be drawn at all: 0, D3DERR_WRONGTEXTUREFORMAT or D3DERR_UNSUPPORTEDCOLOROPERATION.
HRESULT ShaderMgrValidateStages(CShaderManager* manager, const D3dStateShadow* state);

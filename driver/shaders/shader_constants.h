// The constants of vertex programs, as one context wants them. Values are copied when they are set: whoever sets them
// may overwrite his own at once.
#pragma once

#include "driver/core/containers.h"
#include "driver/core/vectors.h"
#include "driver/ring/command_buffer.h"
#include "driver/shaders/vs/compile_args.h"

struct CShaderConstCache : DevObject {
  static constexpr uint32_t kConstants = 384;
  static constexpr uint32_t kOfPrograms = 256;  // those that applications set; the others are the driver's

  uint32_t summary = 0;  // bit k: one of constants 32k to 32k + 31 is marked. Zero: the engine has every constant
  uint32_t marked[kConstants / 32] = {};
  uint32_t everSet[kConstants / 32] = {};  // what the cache serves
  uint32_t isOfShaders = FALSE;            // they may read what their application has never set, and find zeros
  Vec4 values[kConstants] = {};
  DevVector<HwConstRecord> ownOfShader;  // the engine gets these in place of the application's
};

void ShaderConstMarkDirty(CShaderConstCache* cache, uint32_t first, uint32_t last);
// Everything that was ever set has to be sent again: somebody else had the engine, or another cache.
void ShaderConstMarkAll(CShaderConstCache* cache, const CAdapter* adapter);

// An application's constants. Those beyond 255 are cut off; the register itself becomes 255 at most.
void ShaderConstLoad(CShaderConstCache* cache, uint32_t first, uint32_t count, const void* values);
// The shader that is set from now on defines these; null: none.
void ShaderConstSetOwn(CShaderConstCache* cache, const DevVector<HwConstRecord>* records);
// For the driver's own: marks a constant only when its bits change. TRUE then.
BOOL ShaderConstSet(CShaderConstCache* cache, uint32_t index, const Vec4& value);

// After a reset the engine may hold anything where no application has set a constant, and shaders read zeros there.
void ShaderConstClearEngine(CIndirectCmdBuffer* buffer);
// Writes every marked constant, and clears the marks.
void ShaderConstUpload(CShaderConstCache* cache, CIndirectCmdBuffer* buffer);

// Where fixed-function programs find materials: diffuse, ambient, specular with the power in alpha, emissive.
inline constexpr uint32_t kConstMaterial = 308, kConstBackMaterial = 342, kConstsOfMaterial = 4;

// The two sets of a context. Both lie in the same places of the engine: whoever changes from one to the other marks all
// of it.
struct ContextConstants {
  ContextConstants() { shaders.isOfShaders = TRUE; }

  CShaderConstCache fixedFunction, shaders;
};

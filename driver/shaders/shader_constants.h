// The constants of vertex programs.
#pragma once

#include "driver/ring/command_buffer.h"

struct CShaderConstCache : DevObject {
  uint32_t summary = 0;  // zero: the engine has every constant
};

// Everything that the cache serves has to be sent again.
inline void ShaderConstMarkAll(CShaderConstCache*) {}
inline void ShaderConstUpload(CShaderConstCache*, CIndirectCmdBuffer*) {}

// What goes into a shader's compilation, and what comes out beside the program.
#pragma once

#include "driver/core/containers.h"
#include "driver/shaders/vs/hw_instruction.h"

enum ShaderCompileFlags : uint32_t {
  kCompileOptimise = 1 << 0,            // pair and reorder instructions
  kCompileThreeEnds = 1 << 2,           // close with three control-0 instructions
  kCompileEndInsideBlock = 1 << 3,      // keep the end out of the last three slots of a block of 32
  kCompileRedirectTexcoords = 1 << 4,   // texture coordinates go through constant slots and are processed there
  kCompileOffsetPosition = 1 << 5,      // the epilogue snaps x and y to the raster
  kCompileCopyPropagation = 1 << 6,     // in streams without declarations
};

struct ShaderCompileArgs {
  uint32_t flags;  // kCompile...
  uint32_t param;  // redirected texture-coordinate sets: the last `param` of sets 0 to 3

  // The first redirected set; set n has constant slot 4 x (n - first).
  uint32_t FirstRedirected() const { return kRedirectableSets - param; }

  static constexpr uint32_t kRedirectableSets = 4;
};
inline void ShaderCompileArgsInit(ShaderCompileArgs* args) { *args = {kCompileOptimise, 4}; }

// Exported to the program library, so their layout is fixed.
struct VsDeclRecord {
  uint32_t usage;
  uint32_t usageIndex;
  uint32_t inputRegister;
};
struct HwConstRecord {
  uint32_t value[4];
  uint32_t constantRegister;
};
static_assert(sizeof(VsDeclRecord) == 12 && sizeof(HwConstRecord) == 20);

struct ShaderCompileResult {
  // By output register: components that the shader wrote while they were redirected. Only texture coordinates 0 to 3.
  uint32_t redirected[kHwOutputs] = {};
  DevVector<VsDeclRecord> declarations;
  DevVector<HwConstRecord> constants;
  uint32_t boolsDefined = 0;  // bit n for b n
  uint32_t boolsTrue = 0;

  // FALSE when memory is refused.
  BOOL CopyFrom(const ShaderCompileResult& other);
};

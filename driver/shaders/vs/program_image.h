// A vertex program for the engine: the translated shader, then fixed sequences that follow from the program's settings.
#pragma once

#include "driver/shaders/vs/compile_args.h"

class CShaderIrProgram;

// Numbers of SetProperty and GetProperty.
enum HwProgramProperty : uint32_t {
  kPropClipPlanes,          // bits 0-5: planes to test against; bit 31: one further test against zero
  kPropPointSize,           // 1: point-size output
  kPropTexcoordW,           // bits 0-2: w of texture coordinates 1 to 3 from the eye vector
  kPropTexcoordDefaults,    // bits 0-3: texture coordinates 0 to 3 are (0, 0, 1, 1)
  kPropDepthOffset,         // 1: slope-scaled depth bias
  kPropTexcoordProcessing,  // of redirected sets: bits 0-3 scale whole, 4 w group, 5 xyz group, 6-9 scale x and y,
                            // 10-13 divide by w
  kPropInputMask,           // read only: bit n for v n
  kPropOutputFlags,         // read only: bit n for output n; of output 10 bit 10 for x, y and z, bit 31 for w
  kPropPositionTest,        // 1: the guard band is tested before the planes
  kPropDepthBytes,          // bit 4: depth split into bytes; bits 0-1 and 2-3 pick its input and output
  kPropImageBytes,          // read only
  kPropTableFog,            // 1: the fog's place in its table
  kPropSettings
};

// Instructions that the fixed sequences never exceed.
inline constexpr uint32_t kHwFixedRoom = 109;

struct HwProgramState {
  HwInstruction* image = nullptr;  // owned; null before the program is built
  uint32_t first = 0;              // the first instruction that is handed out
  uint32_t prologue = 1;           // slots before the translated instructions
  uint32_t bodyEnd = 0;            // behind the translated instructions
  uint32_t end = 0;                // behind the fixed ones
  uint32_t capacity = 0;
  uint32_t settings[kPropSettings] = {};  // by property; those that are read only stay 0
  uint32_t inputMask = 0;
  uint32_t outputFlagsBody = 0;
  uint32_t outputFlagsFixed = 0;
  uint32_t writeMask = 0;  // by the translated instructions: bits 0-15 temporaries, 16-17 scratch, 18-19 address
  // Of redirected texture coordinates, four bits for each set: what the program may move, and what it has written.
  uint32_t redirectable = 0, redirected = 0;
  ShaderCompileArgs args = {};
  ShaderCompileResult result;

  HwProgramState() = default;
  ~HwProgramState() { DevFree(image); }
  HwProgramState(const HwProgramState&) = delete;
  HwProgramState& operator=(const HwProgramState&) = delete;
};

// Once for each program. FALSE when memory is refused, or was refused to the intermediate program.
BOOL BuildHwVertexProgram(HwProgramState* program, const CShaderIrProgram& irProgram, const ShaderCompileArgs& args,
                          const ShaderCompileResult& result);

// Writes the fixed sequences anew after a setting has changed. Needs no memory. Only for programs that are built.
void EmitFixedSequences(HwProgramState* program);

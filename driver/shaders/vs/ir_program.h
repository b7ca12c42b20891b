// A translated shader: operations in nodes of one engine instruction each.
#pragma once

#include "driver/shaders/vs/compile_args.h"
#include "driver/shaders/vs/shader_object.h"

class CShaderIrProgram final : public CShaderObject {
 public:
  CShaderIrProgram() : CShaderObject(kInterfaceIrProgram) {}

  // Finalises the descriptor and adds its operation as a new node. The descriptor can be changed and appended again.
  // FALSE when memory is refused or the operation doesn't exist; no program is then built from this one.
  virtual BOOL Append(HwInstrDesc* desc);

  // Removes dead work, hides latency and pairs operations. Never changes what the program computes.
  virtual void Optimise(const ShaderCompileArgs& args);
};

// A compiled vertex shader: the engine's instructions, and the records that running it takes.
#pragma once

#include "driver/shaders/vs/ir_program.h"
#include "driver/shaders/vs/program_image.h"

enum ShaderExport : uint32_t {
  kExportDeclarationBytes = 1,
  kExportDeclarations = 2,  // VsDeclRecord each
  kExportConstantBytes = 3,
  kExportConstants = 4,     // HwConstRecord each
};

class CHwVertexProgram final : public CShaderObject {
 public:
  CHwVertexProgram() : CShaderObject(kInterfaceHwProgram) {}

  // Once. FALSE when memory is refused.
  virtual BOOL Build(const CShaderIrProgram& irProgram, const ShaderCompileArgs& args,
                     const ShaderCompileResult& result) {
    return BuildHwVertexProgram(&state_, irProgram, args, result);
  }
  virtual const HwInstruction* GetImage() const { return state_.image ? state_.image + state_.first : nullptr; }
  // FALSE when the buffer is too small, or for no command at all.
  virtual BOOL Export(uint32_t command, void* buffer, uint32_t byteSize) const;
  // Settings (HwProgramProperty) take effect with the next EmitFixed.
  virtual void SetProperty(uint32_t id, uint32_t value);
  virtual uint32_t GetProperty(uint32_t id) const;
  virtual void EmitFixed() {
    if (state_.image) EmitFixedSequences(&state_);
  }

 private:
  HwProgramState state_;
};

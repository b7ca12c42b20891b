// The vertex-shader toolkit as the rest of the driver sees it: token streams go in, engine programs come out.
//
//   CShaderTokenBuffer* buffer = ShaderTokenBufferCreate(tokens, byteSize);
//   CHwVertexProgram* program = ShaderObjCompile(buffer, &args);
//   ShaderObjRelease(buffer);
//
// Each entry takes null for an object that couldn't be made, and answers null or 0.
#pragma once

#include "driver/shaders/vs/compile_args.h"
#include "driver/shaders/vs/hw_vertex_program.h"

class CShaderTokenBuffer : public CShaderObject {
 public:
  CShaderTokenBuffer() : CShaderObject(kInterfaceTokenBuffer) {}

  // The tokens stay the caller's. They must not change or go while the buffer compiles them.
  virtual void SetData(const uint32_t* tokens, uint32_t byteSize) {
    tokens_ = tokens;
    count_ = byteSize / sizeof(uint32_t);
  }
  // Null for a faulty stream, or when memory is refused.
  virtual CHwVertexProgram* Compile(const ShaderCompileArgs& args);
  virtual const uint32_t* GetTokens() const { return tokens_; }
  virtual uint32_t GetByteSize() const { return count_ * sizeof(uint32_t); }
  // Lists the stream for the kernel debugger, on request with its tokens.
  virtual void Disassemble(bool dump) const;

 protected:
  const uint32_t* tokens_ = nullptr;
  uint32_t count_ = 0;
};

// For streams without declarations and constants, with the macros of the driver's own clients.
class CShaderTokenBuffer8 final : public CShaderTokenBuffer {
 public:
  void SetData(const uint32_t* tokens, uint32_t byteSize) override;
  CHwVertexProgram* Compile(const ShaderCompileArgs& args) override;
  void Disassemble(bool dump) const override;

 private:
  uint8_t skipOptimise_ = 0;  // the shader indexes temporaries
};

enum ShaderObjectKind : uint32_t {
  kShaderTokenBuffer = 1,
  kShaderTokenBuffer8 = 2,
  kShaderHwProgram = 3,
  kShaderIrProgram = 4,
};
// With one reference; null for another kind, or when memory is refused.
CShaderObject* CreateShaderObject(uint32_t kind);

CShaderTokenBuffer* ShaderTokenBufferCreate(const uint32_t* tokens, uint32_t byteSize);
CShaderTokenBuffer* ShaderTokenBufferCreate8(const uint32_t* tokens, uint32_t byteSize);
CHwVertexProgram* ShaderObjCompile(CShaderTokenBuffer* buffer, const ShaderCompileArgs* args);
uint32_t ShaderObjRelease(CShaderObject* object);
const HwInstruction* ShaderObjGetImage(const CHwVertexProgram* program);
void ShaderObjSetProperty(CHwVertexProgram* program, uint32_t id, uint32_t value);
uint32_t ShaderObjGetProperty(const CHwVertexProgram* program, uint32_t id);
uint32_t ShaderObjGetImageSize(const CHwVertexProgram* program);
uint32_t ShaderObjGetInputMask(const CHwVertexProgram* program);
uint32_t ShaderObjGetOutputFlags(const CHwVertexProgram* program);
BOOL ShaderObjExport(const CHwVertexProgram* program, uint32_t command, void* buffer, uint32_t byteSize);
void ShaderObjEmitFixed(CHwVertexProgram* program);

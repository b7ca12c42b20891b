/*
 * Turns shader token streams into hardware programs and offers this through flat entries that
 * accept a null object. Objects come from one factory by kind and live by reference count, so each
 * entry that makes one leaves its caller a reference to release. Compiling walks the tokens with a
 * visitor that fills an intermediate program, optimises that program if it may be, and builds the
 * hardware program from it. The two token buffer kinds differ in the walk and visitor they use,
 * and in a flag that the second keeps to hold the optimiser off.
 */
#include "driver/shaders/vs/toolkit.h"

#include "driver/shaders/vs/disassembler.h"
#include "driver/shaders/vs/translator.h"

CShaderObject* CreateShaderObject(uint32_t kind) {
  CShaderObject* object = nullptr;
  switch (kind) {
    case kShaderTokenBuffer: object = new CShaderTokenBuffer; break;
    case kShaderTokenBuffer8: object = new CShaderTokenBuffer8; break;
    case kShaderHwProgram: object = new CHwVertexProgram; break;
    case kShaderIrProgram: object = new CShaderIrProgram; break;
  }
  if (object) object->AddRef();
  return object;
}

namespace {

// The kind and the interface id must fit `Interface`, because the cast from the query's answer
// isn't checked.
template <class Interface>
Interface* Create(ShaderObjectKind kind, ShaderInterface id) {
  CShaderObject* object = CreateShaderObject(kind);
  if (!object) return nullptr;
  auto* found = static_cast<Interface*>(object->QueryInterface(id));
  // QueryInterface takes a reference of its own, so the count goes 1, 2, 1 and the caller ends up
  // with one. If the query finds nothing, this drops the last reference and the object goes.
  object->Release();
  return found;
}

CShaderTokenBuffer* CreateBuffer(ShaderObjectKind kind, const uint32_t* tokens, uint32_t byteSize) {
  auto* buffer = Create<CShaderTokenBuffer>(kind, kInterfaceTokenBuffer);
  // The call is virtual, so a buffer of the second kind clears its flag here too. Only the pointer
  // is stored, not the tokens.
  if (buffer) buffer->SetData(tokens, byteSize);
  return buffer;
}

// `translate` puts a shader into an intermediate program and says whether that may be optimised; it answers FALSE for a
// faulty stream.
template <class Translate>
CHwVertexProgram* CompileWith(const ShaderCompileArgs& args, Translate translate) {
  auto* irProgram = Create<CShaderIrProgram>(kShaderIrProgram, kInterfaceIrProgram);
  if (!irProgram) return nullptr;
  CHwVertexProgram* program = nullptr;
  // The translation for version 9 collects its records here for Build to read; the one for version
  // 8 leaves it as constructed.
  ShaderCompileResult result;
  bool optimise = true;
  if (translate(irProgram, &result, &optimise) == kVsFine) {
    if (optimise) irProgram->Optimise(args);
    program = Create<CHwVertexProgram>(kShaderHwProgram, kInterfaceHwProgram);
    // A program that couldn't be built is released here, so callers get either a finished one or
    // null. The intermediate program is released on every path after its creation.
    if (program && !program->Build(*irProgram, args, result)) {
      program->Release();
      program = nullptr;
    }
  }
  irProgram->Release();
  return program;
}

CHwVertexProgram* CompileVertexShader9(const uint32_t* tokens, uint32_t count, const ShaderCompileArgs& args) {
  // The unnamed last parameter leaves `optimise` at true, so these shaders are optimised whenever
  // their translation succeeds.
  return CompileWith(args, [&](CShaderIrProgram* irProgram, ShaderCompileResult* result, bool*) {
    CTranslatorVisitor9 translator(irProgram, args, result);
    return WalkTokens9(translator, tokens, count);
  });
}

CHwVertexProgram* CompileVertexShader8(const uint32_t* tokens, uint32_t count, const ShaderCompileArgs& args,
                                       uint8_t* skipOptimise) {
  // The flag can be read only after the walk, since the visitor sets it when it meets the
  // statement concerned.
  return CompileWith(args, [&](CShaderIrProgram* irProgram, ShaderCompileResult*, bool* optimise) {
    CTranslatorVisitor8 translator(irProgram, args);
    const VsFault fault = WalkTokens8(translator, tokens, count, skipOptimise);
    *optimise = !*skipOptimise;
    return fault;
  });
}

}  // namespace

CHwVertexProgram* CShaderTokenBuffer::Compile(const ShaderCompileArgs& args) {
  return CompileVertexShader9(tokens_, count_, args);
}

void CShaderTokenBuffer::Disassemble(bool dump) const {
  CShaderDisasm9 listing(dump);
  WalkTokens9(listing, tokens_, count_);
}

// The flag belongs to the tokens it was found in, so a new stream starts without it.
void CShaderTokenBuffer8::SetData(const uint32_t* tokens, uint32_t byteSize) {
  CShaderTokenBuffer::SetData(tokens, byteSize);
  skipOptimise_ = 0;
}

CHwVertexProgram* CShaderTokenBuffer8::Compile(const ShaderCompileArgs& args) {
  return CompileVertexShader8(tokens_, count_, args, &skipOptimise_);
}

void CShaderTokenBuffer8::Disassemble(bool dump) const {
  CShaderDisasm8 listing(dump);
  // The walk needs somewhere to put the flag. A local one keeps the listing const and leaves the
  // member that Compile uses alone.
  uint8_t skipOptimise = 0;
  WalkTokens8(listing, tokens_, count_, &skipOptimise);
}

// ---- Flat entries --------------------------------------------------------------------------------------------------

CShaderTokenBuffer* ShaderTokenBufferCreate(const uint32_t* tokens, uint32_t byteSize) {
  return CreateBuffer(kShaderTokenBuffer, tokens, byteSize);
}
CShaderTokenBuffer* ShaderTokenBufferCreate8(const uint32_t* tokens, uint32_t byteSize) {
  return CreateBuffer(kShaderTokenBuffer8, tokens, byteSize);
}
// Only the buffer may be null; `args` is dereferenced whenever there is a buffer.
CHwVertexProgram* ShaderObjCompile(CShaderTokenBuffer* buffer, const ShaderCompileArgs* args) {
  return buffer ? buffer->Compile(*args) : nullptr;
}
uint32_t ShaderObjRelease(CShaderObject* object) { return object ? object->Release() : 0; }
const HwInstruction* ShaderObjGetImage(const CHwVertexProgram* program) {
  return program ? program->GetImage() : nullptr;
}
void ShaderObjSetProperty(CHwVertexProgram* program, uint32_t id, uint32_t value) {
  if (program) program->SetProperty(id, value);
}
uint32_t ShaderObjGetProperty(const CHwVertexProgram* program, uint32_t id) {
  return program ? program->GetProperty(id) : 0;
}
uint32_t ShaderObjGetImageSize(const CHwVertexProgram* program) {
  return ShaderObjGetProperty(program, kPropImageBytes);
}
uint32_t ShaderObjGetInputMask(const CHwVertexProgram* program) {
  return ShaderObjGetProperty(program, kPropInputMask);
}
uint32_t ShaderObjGetOutputFlags(const CHwVertexProgram* program) {
  return ShaderObjGetProperty(program, kPropOutputFlags);
}
BOOL ShaderObjExport(const CHwVertexProgram* program, uint32_t command, void* buffer, uint32_t byteSize) {
  return program ? program->Export(command, buffer, byteSize) : FALSE;
}
void ShaderObjEmitFixed(CHwVertexProgram* program) {
  if (program) program->EmitFixed();
}

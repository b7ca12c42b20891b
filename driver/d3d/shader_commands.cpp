// Commands that make and delete shaders and vertex declarations. What is bound stays so by its handle.
#include "driver/d3d/commands.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/pixel/shader_manager.h"
#include "driver/d3dbackend/pipeline_state.h"

namespace {

CVertexShaders& VertexShaders(const Dp2ParseState& run) { return run.state->vertexPrograms->Shaders(); }

// The draws to come have to look again what the handle means.
void NoteVertexShader(const Dp2ParseState& run, uint32_t handle) {
  VertexState& vertex = run.state->vertex;
  // The combined create command makes both halves under one handle, so both fields are tested,
  // each with its own dirty bit.
  if (vertex.declaration == handle) vertex.dirty |= kVertexDeclaration;
  if (vertex.function == handle) vertex.dirty |= kVertexFunction;
}

// Memory for what lies in the stream: nobody else can change it any more.
class StreamCopy {
 public:
  // The four extra bytes keep the request above zero even for an empty payload, so a null pointer
  // means that memory ran out. The reader moves past the payload in either case, and callers test
  // Words() before use.
  StreamCopy(CommandReader* reader, uint32_t bytes) : words_(static_cast<uint32_t*>(DevAlloc(bytes + 4))) {
    if (words_) MemCopyBytes(words_, reader->Position(), bytes);
    reader->Skip(bytes);
  }
  ~StreamCopy() { DevFree(words_); }
  // The destructor frees the block, so a copied object would free it twice.
  StreamCopy(const StreamCopy&) = delete;
  StreamCopy& operator=(const StreamCopy&) = delete;

  const uint32_t* Words() const { return words_; }

 private:
  uint32_t* words_;
};

}  // namespace

HRESULT CmdCreateVertexShader(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    if (!run.reader.Has(sizeof(D3DHAL_DP2CREATEVERTEXSHADER))) return D3DERR_COMMAND_UNPARSED;
    const auto record = run.reader.Read<D3DHAL_DP2CREATEVERTEXSHADER>();
    // Added in 64 bits because two 32-bit sizes can wrap: 0xFFFFFFFC and 8 would give 4, far less
    // than the record claims to bring.
    const uint64_t bytes = uint64_t{record.dwDeclSize} + record.dwCodeSize;
    if (!run.reader.Has(bytes)) return D3DERR_COMMAND_UNPARSED;
    CShaderSource source;
    if (!source.Read(run.reader.Position(), record.dwDeclSize, record.dwCodeSize)) return E_OUTOFMEMORY;
    run.reader.Skip(static_cast<uint32_t>(bytes));
    // A nonzero answer ends the whole command. Shaders made by earlier records stay, and the
    // reader already stands behind this one.
    if (const HRESULT answer = VertexShaders(run).VsCreateCombined(record.dwHandle, source)) return answer;
    NoteVertexShader(run, record.dwHandle);
  }
  return 0;
}

HRESULT CmdDeleteVertexShader(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t handle = run.reader.Word();
    VertexState& vertex = run.state->vertex;
    // A handle stands for both halves here, so a match on either unbinds the two together. This
    // comes before the deletion, so the state doesn't keep a handle whose shader is gone.
    if (vertex.declaration == handle || vertex.function == handle) {
      vertex.declaration = vertex.function = 0;
      vertex.dirty |= kVertexDeclaration | kVertexFunction;
    }
    VertexShaders(run).VsDeleteBoth(handle);
  }
  return 0;
}

HRESULT D3dCreateVertexShaderDecl(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    if (!run.reader.Has(sizeof(D3DHAL_DP2CREATEVERTEXSHADERDECL))) return D3DERR_COMMAND_UNPARSED;
    const auto record = run.reader.Read<D3DHAL_DP2CREATEVERTEXSHADERDECL>();
    // An element has 8 bytes, so 0x20000000 of them would wrap to 0 in 32 bits.
    const uint64_t bytes = uint64_t{record.dwNumVertexElements} * sizeof(D3DVERTEXELEMENT9);
    if (!run.reader.Has(bytes)) return D3DERR_COMMAND_UNPARSED;
    // Moves the reader to the next record as well. The copy is freed at the end of each pass, so
    // the pointer given to VsDeclCreate is good for that pass only.
    const StreamCopy elements(&run.reader, static_cast<uint32_t>(bytes));
    if (!elements.Words()) return E_OUTOFMEMORY;
    const HRESULT answer = VertexShaders(run).VsDeclCreate(
        record.dwHandle, reinterpret_cast<const D3DVERTEXELEMENT9*>(elements.Words()), record.dwNumVertexElements);
    if (answer) return answer;
    NoteVertexShader(run, record.dwHandle);
  }
  return 0;
}

HRESULT D3dDeleteVertexShaderDecl(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t handle = run.reader.Word();
    // Only the declaration is tested and set to 0, since here the halves have handles of their
    // own.
    if (run.state->vertex.declaration == handle) D3dSetVertexShaderDecl(run.state, 0);
    VertexShaders(run).VsDeclDelete(handle);
  }
  return 0;
}

HRESULT D3dCreateVertexShaderFunc(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    if (!run.reader.Has(sizeof(D3DHAL_DP2CREATEVERTEXSHADERFUNC))) return D3DERR_COMMAND_UNPARSED;
    const auto record = run.reader.Read<D3DHAL_DP2CREATEVERTEXSHADERFUNC>();
    if (!run.reader.Has(record.dwSize)) return D3DERR_COMMAND_UNPARSED;
    CShaderSource source;
    // The declaration size is 0 because this record brings code alone.
    if (!source.Read(run.reader.Position(), 0, record.dwSize)) return E_OUTOFMEMORY;
    run.reader.Skip(record.dwSize);
    if (const HRESULT answer = VertexShaders(run).VsFunctionCreate(record.dwHandle, source)) return answer;
    NoteVertexShader(run, record.dwHandle);
  }
  return 0;
}

HRESULT D3dDeleteVertexShaderFunc(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t handle = run.reader.Word();
    if (run.state->vertex.function == handle) D3dSetVertexShaderFunc(run.state, 0);
    VertexShaders(run).VsFunctionDelete(handle);
  }
  return 0;
}

HRESULT CmdCreatePixelShader(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    if (!run.reader.Has(sizeof(D3DHAL_DP2CREATEPIXELSHADER))) return D3DERR_COMMAND_UNPARSED;
    const auto record = run.reader.Read<D3DHAL_DP2CREATEPIXELSHADER>();
    if (!run.reader.Has(record.dwCodeSize)) return D3DERR_COMMAND_UNPARSED;
    const StreamCopy tokens(&run.reader, record.dwCodeSize);
    if (!tokens.Words()) return E_OUTOFMEMORY;
    const HRESULT answer =
        ShaderMgrCreatePixelShader(run.state->pixelPrograms, record.dwHandle, record.dwCodeSize, tokens.Words());
    if (answer) return answer;
    // Making a shader anew under the bound handle leaves pixel.shader as it was, so the dirty bit
    // is the only trace of the change.
    if (run.state->pixel.shader == record.dwHandle) run.state->pixel.dirty |= kPixelShader;
  }
  return 0;
}

HRESULT CmdDeletePixelShader(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t handle = run.reader.Word();
    // Unlike the vertex commands, this keeps the handle in pixel.shader and only marks it dirty.
    if (run.state->pixel.shader == handle) run.state->pixel.dirty |= kPixelShader;
    ShaderMgrDeleteShader(run.state->pixelPrograms, handle);
  }
  return 0;
}

/*
 * Keeps declarations and programs in two maps by handle, and the pair that the next draws take.
 * Odd declaration handles have to be created first, while even ones are vertex formats whose
 * declarations are built when they are first bound. Declarations for the OpenGL client are in a
 * list of their own, searched by their description. Binding first clears the current pair and sets
 * it again only on success, and deleting an object clears pointers to it, so the pair doesn't
 * outlive what it names.
 */
#include "driver/d3dbackend/vertex_shaders.h"

#include "driver/core/settings.h"

// Delete still uses the library, the registers and the recent programs, so these have to outlive
// this object.
CVertexShaders::~CVertexShaders() {
  for (auto& [handle, program] : functions_) Delete(program);
  for (auto& [handle, declaration] : declarations_) delete declaration;
  ForgetInputs();
}

void CVertexShaders::Delete(CHwProgram* program) {
  if (!program) return;
  for (CHwProgram*& bound : registers_->programs)
    if (bound == program) bound = nullptr;
  if (program_ == program) program_ = nullptr;
  // The library has to let go of the program while it still exists.
  library_->InvalidateCachedProgram(program, recent_);
  DeleteProgram(program);
}

HRESULT CVertexShaders::VsDeclCreate(uint32_t handle, const D3DVERTEXELEMENT9* elements, uint32_t count) {
  auto* declaration = new CVertexDecl;
  if (declaration && !declaration->VertexDeclParseDx9(elements, count) && !declarations_.Find(handle) &&
      declarations_.Set(handle, declaration))
    return 0;
  delete declaration;
  return D3DERR_INVALIDCALL;
}

HRESULT CVertexShaders::VsFunctionCreate(uint32_t handle, const CShaderSource& source) {
  CHwProgram* program = nullptr;
  if (functions_.Find(handle)) return D3DERR_INVALIDCALL;
  if (source.Code()) {
    program = new CHwProgram;
    if (!program) return D3DERR_INVALIDCALL;
    program->compileArgs.flags = SettingValue(library_->adapter->settings, Setting::VertexShaderOptions);
  }
  // A null program is stored as well. HasFunction then answers TRUE for the handle, while
  // VsFunctionFind answers null.
  if ((!program || !HwProgramCompileVsFunc(program, source, TRUE)) && functions_.Set(handle, program)) return 0;
  DeleteProgram(program);
  return D3DERR_INVALIDCALL;
}

HRESULT CVertexShaders::VsCreateCombined(uint32_t handle, const CShaderSource& source) {
  if (declarations_.Find(handle)) return D3DERR_INVALIDCALL;
  auto* declaration = new CVertexDecl;
  if (declaration && !declaration->VertexDeclParseDx8(source.Declaration(), source.DeclarationBytes()) &&
      !VsFunctionCreate(handle, source)) {
    if (declarations_.Set(handle, declaration)) return 0;
    // Takes the function back, so that a failure leaves the handle free in both maps.
    VsFunctionDelete(handle);
  }
  delete declaration;
  return D3DERR_INVALIDCALL;
}

HRESULT CVertexShaders::VsBindFromHandle(uint32_t handle, const CShaderSource& source) {
  CVertexDecl** known = declarations_.Find(handle);
  if (!known) return D3DERR_NOTFOUND;
  if (!(handle & 1)) return 0;
  auto* declaration = new CVertexDecl;
  if (!declaration || declaration->VertexDeclParseDx8(source.Declaration(), source.DeclarationBytes())) {
    delete declaration;
    return D3DERR_INVALIDCALL;
  }
  // The old declaration goes only after the new one has been parsed, so bad tokens change nothing.
  // If it was bound, the caller has to bind again.
  if (declaration_ == *known) declaration_ = nullptr;
  delete *known;
  *known = declaration;
  return 0;
}

void CVertexShaders::VsDeclDelete(uint32_t handle) {
  CVertexDecl* declaration = VsDeclFind(handle);
  if (declaration_ == declaration) declaration_ = nullptr;
  delete declaration;
  declarations_.Erase(handle);
}

void CVertexShaders::VsFunctionDelete(uint32_t handle) {
  Delete(VsFunctionFind(handle));
  functions_.Erase(handle);
}

// They are made again when they are needed.
void CVertexShaders::ForgetFormats() {
  // Runs backwards because Erase changes the map that is being walked. declaration_ isn't looked
  // at here, so it must not point to a format's declaration any more; VsBindFromState clears it
  // first.
  for (uint32_t i = declarations_.Size(); i-- > 0;) {
    const auto [handle, declaration] = declarations_.begin()[i];
    if (handle & 1) continue;
    delete declaration;
    declarations_.Erase(handle);
  }
  formats_ = 0;
}

HRESULT CVertexShaders::VsBindFromState(uint32_t handle, uint32_t function) {
  declaration_ = nullptr;
  program_ = nullptr;
  CVertexDecl* declaration = VsDeclFind(handle);
  if (!declaration) {
    if (handle & 1) return D3DERR_INVALIDCALL;
    if (formats_ == kMostFormats) ForgetFormats();
    declaration = new CVertexDecl;
    if (!declaration || declaration->VertexDeclFromFvf(handle) || !declarations_.Set(handle, declaration)) {
      delete declaration;
      return D3DERR_INVALIDCALL;
    }
    ++formats_;
  }
  CHwProgram* program = VsFunctionFind(function);
  // Done at each binding, since the same declaration can be paired with another program each time.
  if (const HRESULT result = declaration->VertexDeclRelayout(program)) return result;
  declaration_ = declaration;
  // Transformed vertices get a fixed layout even when there is a program, which is then left out.
  if (declaration->IsForShader()) program_ = program;
  return 0;
}

void CVertexShaders::ForgetInputs() {
  for (const FvfDeclRecord& each : inputs_) delete each.declaration;
  inputs_.RemoveAll();
}

HRESULT CVertexShaders::VsBindFromKey(const ClientVertexInput& input) {
  declaration_ = nullptr;
  program_ = nullptr;
  for (const FvfDeclRecord& each : inputs_)
    if (each.input == input) declaration_ = each.declaration;
  if (declaration_) return 0;
  // The list is emptied as a whole, which is possible because declaration_ is null here.
  if (inputs_.Size() == kMostFormats) ForgetInputs();
  auto* declaration = new CVertexDecl;
  // One layout is enough for these, as they are bound without a program.
  if (!declaration || declaration->VertexDeclFromKey(input) || declaration->VertexDeclRelayout(nullptr) ||
      !inputs_.Append({input, declaration})) {
    delete declaration;
    return D3DERR_INVALIDCALL;
  }
  declaration_ = declaration;
  return 0;
}

// The vertex declarations and vertex shaders that an application has made, by its handles, and those that it draws
// with.
#pragma once

#include "driver/d3dbackend/vertex_declaration.h"
#include "driver/shaders/program_library.h"
#include "driver/state/register_shadow.h"

class CVertexShaders {
 public:
  // What is deleted leaves the registers and these recent programs, too.
  CVertexShaders(CProgramLibrary* library, BltState* registers, CHwProgram** recent)
      : library_(library), registers_(registers), recent_(recent) {}
  ~CVertexShaders();
  CVertexShaders(const CVertexShaders&) = delete;
  CVertexShaders& operator=(const CVertexShaders&) = delete;

  // All answer 0 or D3DERR_INVALIDCALL. A handle that is taken keeps its object.
  HRESULT VsDeclCreate(uint32_t handle, const D3DVERTEXELEMENT9* elements, uint32_t count);
  // Without code a shader is none, and stands for fixed processing.
  HRESULT VsFunctionCreate(uint32_t handle, const CShaderSource& source);
  // Declaration and shader under one handle, as runtimes before the ninth have them.
  HRESULT VsCreateCombined(uint32_t handle, const CShaderSource& source);

  // Another declaration for a shader that has one, from the source's tokens. Formats only need to be known.
  HRESULT VsBindFromHandle(uint32_t handle, const CShaderSource& source);

  // Handles that name nothing are fine.
  void VsDeclDelete(uint32_t handle);
  void VsFunctionDelete(uint32_t handle);
  void VsDeleteBoth(uint32_t handle) {
    VsFunctionDelete(handle);
    VsDeclDelete(handle);
  }

  CVertexDecl* VsDeclFind(uint32_t handle) { return Find(declarations_, handle); }
  CHwProgram* VsFunctionFind(uint32_t handle) { return Find(functions_, handle); }
  BOOL HasFunction(uint32_t handle) { return functions_.Find(handle) != nullptr; }

  // For the next draws. An even declaration handle is a vertex format, and needs no declaration. When the answer isn't
  // 0, nothing is bound.
  HRESULT VsBindFromState(uint32_t declaration, uint32_t function);
  // Fixed processing of what the OpenGL client describes.
  HRESULT VsBindFromKey(const ClientVertexInput& input);
  CVertexDecl* Declaration() const { return declaration_; }
  // Null: vertices take fixed processing.
  CHwProgram* Program() const { return program_; }

 private:
  template <class Object>
  static Object* Find(DevMap<uint32_t, Object*>& map, uint32_t handle) {
    Object** object = map.Find(handle);
    return object ? *object : nullptr;
  }
  void Delete(CHwProgram* program);
  void ForgetFormats();
  void ForgetInputs();

  CProgramLibrary* library_;
  BltState* registers_;
  CHwProgram** recent_;
  DevMap<uint32_t, CVertexDecl*> declarations_;
  DevMap<uint32_t, CHwProgram*> functions_;
  static constexpr uint32_t kMostFormats = 256;  // no program needs more
  uint32_t formats_ = 0;
  // A declaration that was made for what the OpenGL client describes.
  struct FvfDeclRecord {
    ClientVertexInput input;
    CVertexDecl* declaration;
  };
  DevVector<FvfDeclRecord> inputs_;
  CVertexDecl* declaration_ = nullptr;
  CHwProgram* program_ = nullptr;
};

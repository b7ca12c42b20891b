// Base of the toolkit's objects: counted references, and interfaces that are asked for by number.
#pragma once

#include "driver/core/memory.h"

enum ShaderInterface : uint32_t {
  kInterfaceBase,  // every object
  kInterfaceTokenBuffer,
  kInterfaceHwProgram,
  kInterfaceIrProgram,
};

class CShaderObject : public DevObject {
 public:
  explicit CShaderObject(ShaderInterface own) : own_(own) {}
  CShaderObject(const CShaderObject&) = delete;
  CShaderObject& operator=(const CShaderObject&) = delete;

  // One more reference to the object, or null when it doesn't have the interface.
  virtual CShaderObject* QueryInterface(uint32_t id) {
    if (id != kInterfaceBase && id != own_) return nullptr;
    AddRef();
    return this;
  }
  // Both return the new count.
  virtual uint32_t AddRef() { return ++references_; }
  virtual uint32_t Release() {
    uint32_t left = --references_;
    if (!left) delete this;
    return left;
  }

 protected:
  virtual ~CShaderObject() = default;

 private:
  uint32_t references_ = 0;  // the factory takes the first
  ShaderInterface own_;
};

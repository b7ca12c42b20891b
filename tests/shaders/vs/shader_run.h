// Compiles token streams and runs them on the board's vertex engine.
#pragma once

#include <gtest/gtest.h>

#include "driver/shaders/vs/toolkit.h"
#include "host/board/vertex_engine.h"
#include "tests/shaders/vs/assembler.h"

namespace vs_test {

using host::chip::Vector;

enum class Layout { kDirectX8, kDirectX9 };

// Null for a refused stream.
class Shader {
 public:
  Shader(Layout layout, const Tokens& tokens, ShaderCompileArgs args = {kCompileOptimise, 4}) {
    const uint32_t bytes = tokens.size() * sizeof(uint32_t);
    CShaderTokenBuffer* buffer = layout == Layout::kDirectX9 ? ShaderTokenBufferCreate(tokens.data(), bytes)
                                                             : ShaderTokenBufferCreate8(tokens.data(), bytes);
    program_ = ShaderObjCompile(buffer, &args);
    ShaderObjRelease(buffer);
  }
  ~Shader() { ShaderObjRelease(program_); }
  Shader(const Shader&) = delete;
  Shader& operator=(const Shader&) = delete;

  CHwVertexProgram* Get() const { return program_; }
  host::chip::VertexProgram Program() const {
    return {ShaderObjGetImage(program_)->words, ShaderObjGetImageSize(program_) / 12};
  }

 private:
  CHwVertexProgram* program_;
};

// With the constants that the driver keeps for every shader, and a viewport that changes nothing.
struct Engine : host::chip::VertexEngine {
  Engine() {
    constants[352] = {1, 1, 1, 1};
    constants[373] = {128, 0, 0, 0};
    constants[376] = {0, 0, 8, 786432};
    float term = 1;  // the series of 2 to the power -x
    for (uint32_t i = 1; i <= 7; ++i) {
      term *= -0.693147181f / i;
      (i <= 4 ? constants[377][i - 1] : constants[378][i - 4]) = term;
    }
    constants[378][0] = 1;
  }
  void Run(const Shader& shader) {
    ASSERT_TRUE(shader.Get());
    const host::chip::VertexProgram program = shader.Program();
    ASSERT_EQ(program.Fault(), "");
    VertexEngine::Run(program, vertices);
  }
  Vertices vertices;
};

}  // namespace vs_test

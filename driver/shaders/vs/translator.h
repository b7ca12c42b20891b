// Visitors that check statements and put what they compute into an intermediate program.
#pragma once

#include "driver/shaders/vs/ir_writer.h"
#include "driver/shaders/vs/validator.h"

// Works on a copy of each statement's tokens, so that operands can be replaced by those of the
// statement before it without touching the caller's stream.
class CTranslatorVisitor8 final : public CValidatorVisitor {
 public:
  CTranslatorVisitor8(CShaderIrProgram* program, const ShaderCompileArgs& args)
      : args_(args), writer_(program, args, kVsLayout8) {}

  VsFault Instruction(const VsInstruction& instruction, uint8_t* skipOptimise) override;
  VsFault End(uint32_t token) override;

 private:
  // A statement of at most one source, to be taken over by the next one.
  struct Previous {
    uint32_t opcode = kVsNop;
    // A zero token has an empty write mask, so the first statement of a shader finds nothing to
    // take over.
    uint32_t destination = 0;
    uint32_t source = 0;
  };

  void Propagate(uint32_t* tokens) const;
  void SpreadOperands(VsStatement* statement);
  VsFault Translate(VsStatement* statement, uint8_t* skipOptimise);
  void Swizzle(const VsStatement& statement);
  VsFault Index(const VsStatement& statement);

  // Held by reference, so the arguments must outlive the visitor.
  const ShaderCompileArgs& args_;
  VsIrWriter writer_;
  // Kept up to date only under kCompileCopyPropagation.
  Previous previous_;
};

// Each override lets the base class check first and acts only on what passed, so the numbers it
// stores or shifts by are in range.
class CTranslatorVisitor9 final : public CIrBuilderBase9 {
 public:
  CTranslatorVisitor9(CShaderIrProgram* program, const ShaderCompileArgs& args, ShaderCompileResult* result)
      : args_(args), result_(result), writer_(program, args, kVsLayout9) {}

  VsFault Instruction(const VsInstruction& instruction) override;
  VsFault End(uint32_t token) override;
  VsFault Declaration(const VsTokens& declaration) override;
  VsFault Definition(const VsTokens& definition) override;
  VsFault BoolDefinition(const VsTokens& definition) override;

 private:
  VsFault Translate(VsStatement* statement);
  void LoadAddress(const VsOperand& source);
  void Exp(const VsOperand& source, const VsTarget& target);

  const ShaderCompileArgs& args_;
  // Belongs to the caller and must outlive the walk; it gathers declarations, constants, booleans
  // and redirected coordinates beside the program.
  ShaderCompileResult* result_;
  VsIrWriter writer_;
};

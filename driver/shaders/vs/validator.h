// Checks token streams statement by statement. The translators look at a statement only after its check.
#pragma once

#include "driver/shaders/vs/tokens.h"

// The slot count and the masks of written components last as long as the object, and Version,
// Comment and End are const, so they can't reset them. Give a token stream its own validator and
// pass the statements in stream order.
class VsValidator {
 public:
  explicit VsValidator(const VsTokenLayout& layout) : layout_(layout) {}

  VsFault Version(uint32_t token) const;
  VsFault Comment(uint32_t token) const;
  VsFault Instruction(const VsInstruction& instruction);
  VsFault End(uint32_t token) const;

 private:
  VsFault CheckSource(uint32_t token);
  VsFault CheckDestination(uint32_t token, uint32_t opcode) const;
  bool ReadsOnlyWritten(const VsInstruction& instruction, uint32_t results) const;

  // Held by reference, so the layout has to outlive the validator.
  const VsTokenLayout& layout_;
  uint32_t slots_ = 0;
  // Components written so far.
  uint8_t address_ = 0;
  uint8_t temporaries_[kVsTemporaries] = {};
  uint8_t rasterizer_[3] = {};
};

class CValidatorVisitor : public CShaderVisitor {
 public:
  VsFault Version(uint32_t token) override { return validator_.Version(token); }
  VsFault Comment(const VsTokens& comment) override { return validator_.Comment(*comment.tokens); }
  // Answers kVsFine without looking at the instruction. The real check is CheckInstruction, which
  // the user of this visitor has to call itself.
  VsFault Instruction(const VsInstruction&, uint8_t*) override { return kVsFine; }
  VsFault End(uint32_t token) override { return validator_.End(token); }
  VsFault CheckInstruction(const VsInstruction& instruction) { return validator_.Instruction(instruction); }

 protected:
  VsValidator validator_{kVsLayout8};
};

// Here, unlike in CValidatorVisitor, Instruction does the check itself. The validator is private,
// so a derived class that overrides Instruction has to call this one to keep the check.
class CIrBuilderBase9 : public CShaderVisitor9 {
 public:
  VsFault Version(uint32_t token) override { return validator_.Version(token); }
  VsFault Comment(const VsTokens& comment) override { return validator_.Comment(*comment.tokens); }
  VsFault Instruction(const VsInstruction& instruction) override { return validator_.Instruction(instruction); }
  VsFault End(uint32_t token) override { return validator_.End(token); }
  VsFault Declaration(const VsTokens& declaration) override;
  VsFault Definition(const VsTokens& definition) override;
  VsFault BoolDefinition(const VsTokens& definition) override;

 private:
  VsValidator validator_{kVsLayout9};
};

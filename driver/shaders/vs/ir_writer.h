// Writes what statements compute into an intermediate program: the part that both token layouts share.
#pragma once

#include <initializer_list>

#include "driver/shaders/vs/ir_program.h"
#include "driver/shaders/vs/tokens.h"

struct VsOperand : HwSource {
  HwAddressForm address = kByShaderAddress;  // when it is relative

  // What `pattern` selects of the operand's components. Selected constants get the operand's sign.
  VsOperand Select(uint32_t pattern) const;
  VsOperand Negated() const;
};

VsOperand VsRegister(HwFile file, uint32_t reg, uint32_t pattern = kHwIdentity);
// A constant that is reached by an address of the driver's.
VsOperand VsConstantBy(HwAddressForm address, uint32_t which, uint32_t pattern = kHwIdentity);
VsOperand VsOperandOf(uint32_t token, const VsTokenLayout& layout);

struct VsTarget {
  uint32_t file;
  uint32_t reg;
  uint32_t mask;
};

struct VsStatement {
  // Only for instructions with a destination.
  VsStatement(const VsInstruction& instruction, const VsTokenLayout& layout);

  const uint32_t* tokens;
  uint32_t opcode;
  VsDestination destination;
  VsTarget target;  // only components that the opcode writes
  VsOperand sources[3];
};

class VsIrWriter {
 public:
  VsIrWriter(CShaderIrProgram* program, const ShaderCompileArgs& args, const VsTokenLayout& layout)
      : program_(program), args_(args), layout_(layout) {}

  // Without a component to write, an operation is left out.
  void Add(uint32_t operation, const VsTarget& target, std::initializer_list<VsOperand> sources);
  // An operation with its result in z, for every component of the target.
  void AddThroughZ(uint32_t operation, const VsTarget& target, std::initializer_list<VsOperand> sources);
  // The operand becomes a copy of itself in a scratch register, sign and swizzle applied.
  void CopyToScratch(uint32_t scratch, VsOperand* operand);
  void StoreInSlot(uint32_t slot, const VsOperand& value);

  // Opcodes that mean the same in both layouts.
  VsFault Translate(VsStatement* statement);
  VsFault Matrix(const VsStatement& statement, uint32_t dot);
  // Fog has no output of its own. After every statement.
  void DeliverFog(const VsStatement& statement);
  // The position on the screen.
  void Epilogue();

  // What a visitor answers: memory may have been refused.
  VsFault Outcome() const { return failed_ ? kVsNoMemory : kVsFine; }

 private:
  void Append(HwInstrDesc* desc) { failed_ |= !program_->Append(desc); }

  CShaderIrProgram* program_;
  const ShaderCompileArgs& args_;
  const VsTokenLayout& layout_;
  bool failed_ = false;
};

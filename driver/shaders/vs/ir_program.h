// A translated shader: operations in nodes of one engine instruction each.
#pragma once

#include "driver/shaders/vs/compile_args.h"
#include "driver/shaders/vs/shader_object.h"

// Registers whose contents are followed through the program. The first 20 are the bits of HwProgramState::writeMask.
inline constexpr uint32_t kIrTemporaries = 0;
inline constexpr uint32_t kIrScratches = kIrTemporaries + kHwTemporaries;
inline constexpr uint32_t kIrAddresses = kIrScratches + kHwScratches;
inline constexpr uint32_t kIrSlots = kIrAddresses + kHwAddresses;  // constants 0, 4, 8 and 12 by kByCoordinateSlots
inline constexpr uint32_t kIrOutputs = kIrSlots + ShaderCompileArgs::kRedirectableSets;
inline constexpr uint32_t kIrRegisters = kIrOutputs + kHwOutputs;
inline constexpr uint32_t kIrNone = 0xFF;  // inputs and all other constants
inline constexpr uint32_t kIrLastSlotConstant = 12;
inline constexpr uint32_t kIrShaderAddress = kIrAddresses + kByShaderAddress.select;

// Registers that keep every value that is written to them: fixed sequences and the board read them.
inline constexpr uint32_t kIrPinnedTemporaries = 1u << kHwScreenPosition | 1u << kHwPosition | 1u << kHwPointSize;
constexpr bool IrIsPinned(uint32_t reg) { return reg >= kIrSlots || kIrPinnedTemporaries >> reg & 1; }

struct IrSource {
  uint8_t file;  // HwFile
  uint8_t reg;
  uint8_t tracked;  // kIr... + number
  uint8_t reads;    // components, valid once the program is optimised
  uint16_t swizzle;
  bool negate;
  bool relative;
};

struct IrOperation {
  uint16_t operation;  // HwOperation
  uint8_t destFile;    // HwFile
  uint8_t destReg;
  uint8_t destTracked;  // kIr... + number
  uint8_t writeMask;
  bool destFlag;
  uint8_t sourceCount;
  uint8_t addressSelect;
  uint8_t addressComponent;
  bool usesAddress;
  IrSource sources[3];

  uint32_t Unit() const { return operation >> 8; }
  bool ReadsShaderAddress() const { return usesAddress && addressSelect == kByShaderAddress.select; }
};

inline constexpr uint32_t kIrNoOperation = ~0u;

struct IrNode {
  uint32_t units[2];  // numbers of operations, or kIrNoOperation
};

class CShaderIrProgram final : public CShaderObject {
 public:
  CShaderIrProgram() : CShaderObject(kInterfaceIrProgram) {}

  // Finalises the descriptor and adds its operation as a new node. The descriptor can be changed and appended again.
  // FALSE when memory is refused or the operation doesn't exist; no program is then built from this one.
  virtual BOOL Append(HwInstrDesc* desc);

  // Removes dead work, hides latency and pairs operations. Never changes what the program computes.
  virtual void Optimise(const ShaderCompileArgs& args);

  // In the order in which they run.
  virtual const DevVector<IrNode>& GetNodes() const { return nodes_; }

  const IrOperation& Operation(uint32_t number) const { return operations_[number]; }
  // FALSE when an operation is missing.
  BOOL IsComplete() const { return !incomplete_; }

 private:
  void DropBehind(uint32_t count) {
    operations_.Resize(count, {});
    nodes_.Resize(count, {});
  }
  BOOL Fail(uint32_t complete) {
    DropBehind(complete);
    incomplete_ = TRUE;
    return FALSE;
  }
  void RemoveDeadWork();

  DevVector<IrOperation> operations_;
  DevVector<IrNode> nodes_;
  BOOL incomplete_ = FALSE;
};

#include "driver/shaders/vs/ir_program.h"

#include "driver/shaders/vs/hw_encoder.h"
#include "driver/shaders/vs/ir_scheduler.h"

namespace {

// Operations that there is room for at first: most shaders need no more.
constexpr uint32_t kFirstRoom = 192;

// kIrRegisters for a register that doesn't exist.
uint32_t TrackedRegister(uint32_t file, uint32_t reg, bool isSlot) {
  switch (file) {
    case kHwTemporary: return reg < kHwTemporaries ? kIrTemporaries + reg : kIrRegisters;
    case kHwScratch: return reg < kHwScratches ? kIrScratches + reg : kIrRegisters;
    case kHwAddress: return reg < kHwAddresses ? kIrAddresses + reg : kIrRegisters;
    case kHwOutput: return reg < kHwOutputs ? kIrOutputs + reg : kIrRegisters;
    case kHwConstant: return isSlot ? kIrSlots + reg / 4 : kIrNone;
    default: return kIrNone;
  }
}

// A first source has a swizzle of its own, the others share one: of two, the one that needs it comes first.
void MoveSwizzleToFirstSource(IrOperation* operation) {
  IrSource* sources = operation->sources;
  if (operation->Unit() || operation->sourceCount < 2) return;
  if (sources[0].swizzle != kHwIdentity || sources[1].swizzle == kHwIdentity) return;
  switch (operation->operation) {
    case kHwLess: operation->operation = kHwLessSwap; break;
    case kHwLessSwap: operation->operation = kHwLess; break;
    case kHwGreaterEqual: operation->operation = kHwGreaterEqualSwap; break;
    case kHwGreaterEqualSwap: operation->operation = kHwGreaterEqual; break;
    case kHwSubtract:  // a - b = -b - -a
      sources[0].negate = !sources[0].negate;
      sources[1].negate = !sources[1].negate;
      break;
    case 97: case 98: case 103: case 104: case 113: case 114:
    case 117: case 118: case 119: case 120: case 121: case 122: break;
    default: return;
  }
  IrSource first = sources[0];
  sources[0] = sources[1];
  sources[1] = first;
}

// Components of a source behind its swizzle, for the components that the operation needs of it.
uint32_t ThroughSwizzle(uint32_t needed, uint32_t swizzle) {
  if (swizzle == kHwIdentity) return needed;
  uint32_t reads = 0;
  for (; needed; needed >>= 1, swizzle >>= 3)
    if (needed & 1) reads |= 1u << (swizzle & 7);
  return reads & kMaskAll;
}

}  // namespace

BOOL CShaderIrProgram::Append(HwInstrDesc* desc) {
  HwInstrDescFinalise(desc);
  BOOL ok = desc->valid;

  IrOperation operation = {};
  operation.operation = static_cast<uint16_t>(desc->unit << 8 | desc->opcode);
  operation.destFile = static_cast<uint8_t>(desc->destFile);
  operation.destReg = static_cast<uint8_t>(desc->destReg);
  operation.writeMask = static_cast<uint8_t>(desc->writeMask & kMaskAll);
  operation.destFlag = desc->destFlag;
  operation.sourceCount = static_cast<uint8_t>(desc->sourceCount);
  operation.usesAddress = desc->usesAddress;
  operation.addressSelect = static_cast<uint8_t>(desc->addressSelect);
  operation.addressComponent = static_cast<uint8_t>(desc->addressComponent);

  bool bySlots = desc->addressSelect == kByCoordinateSlots.select &&
                 desc->addressComponent == kByCoordinateSlots.component;
  uint32_t tracked = TrackedRegister(desc->destFile, desc->destReg, bySlots && desc->destReg <= kIrLastSlotConstant);
  ok = ok && tracked < kIrRegisters;
  operation.destTracked = static_cast<uint8_t>(tracked);
  for (uint32_t i = 0; i < desc->sourceCount; ++i) {
    const HwSource& from = desc->sources[i];
    tracked = TrackedRegister(from.file, from.reg, bySlots && from.relative && from.reg <= kIrLastSlotConstant);
    ok = ok && tracked != kIrRegisters;
    operation.sources[i] = {static_cast<uint8_t>(from.file), static_cast<uint8_t>(from.reg),
                            static_cast<uint8_t>(tracked), 0, static_cast<uint16_t>(from.swizzle),
                            from.negate, from.relative};
  }
  MoveSwizzleToFirstSource(&operation);

  if (!operations_.Size()) ok = ok && operations_.Reserve(kFirstRoom) && nodes_.Reserve(kFirstRoom);
  IrNode node = {{kIrNoOperation, kIrNoOperation}};
  node.units[operation.Unit()] = operations_.Size();
  ok = ok && nodes_.Reserve(nodes_.Size() + 1) && operations_.Append(operation);
  if (ok) nodes_.Append(node);
  else incomplete_ = TRUE;
  return ok;
}

void CShaderIrProgram::Optimise(const ShaderCompileArgs& args) {
  if (!(args.flags & kCompileOptimise)) return;
  RemoveDeadWork();
  if (nodes_.Size() <= kMaxScheduledOperations) ScheduleOperations(&operations_, &nodes_);
}

// Backwards, with the components that later operations read of each register.
void CShaderIrProgram::RemoveDeadWork() {
  uint8_t wanted[kIrRegisters] = {};
  uint32_t kept = operations_.Size();
  for (uint32_t i = operations_.Size(); i--;) {
    IrOperation operation = operations_[i];
    uint32_t dest = operation.destTracked;
    if (!IrIsPinned(dest)) operation.writeMask &= wanted[dest];
    if (!operation.writeMask) continue;
    wanted[dest] &= ~operation.writeMask;

    const HwOpcodeRow* row = HwOpcodeRowOf(operation.operation);
    uint32_t needed = 0;
    for (uint32_t c = 0; c < 4; ++c)
      if (operation.writeMask >> c & 1) needed |= row->Reads(c);
    for (uint32_t s = 0; s < operation.sourceCount; ++s) {
      IrSource* source = &operation.sources[s];
      source->reads = static_cast<uint8_t>(ThroughSwizzle(needed >> 4 * s & kMaskAll, source->swizzle));
      if (source->tracked != kIrNone) wanted[source->tracked] |= source->reads;
    }
    if (operation.ReadsShaderAddress()) wanted[kIrShaderAddress] |= 1u << operation.addressComponent;
    operations_[--kept] = operation;
  }

  // What is left stands at the end.
  uint32_t left = operations_.Size() - kept;
  for (uint32_t i = 0; i < left; ++i) {
    operations_[i] = operations_[kept + i];
    uint32_t unit = operations_[i].Unit();
    nodes_[i].units[unit] = i;
    nodes_[i].units[1 - unit] = kIrNoOperation;
  }
  operations_.Resize(left, {});
  nodes_.Resize(left, {});
}

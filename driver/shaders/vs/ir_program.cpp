/*
 * Collects a shader's operations and strips those whose results aren't needed. Append turns each
 * descriptor into an operation and a node with the same number, and a failure cuts both lists back
 * to that number. Optimise has to follow the last Append, because scheduling may leave fewer nodes
 * than operations. It walks backwards to find what is read, closes the gaps, and leaves the
 * component masks by which the scheduler links reads to writes.
 */
#include "driver/shaders/vs/ir_program.h"

#include "driver/shaders/vs/hw_encoder.h"
#include "driver/shaders/vs/ir_scheduler.h"

namespace {

// Operations that there is room for at first: most shaders need no more.
constexpr uint32_t kFirstRoom = 192;

struct TrackedFile {
  uint8_t first, count;
};
constexpr TrackedFile kTrackedFiles[kHwFiles] = {{kIrTemporaries, kHwTemporaries}, {kIrNone, 0},
                                                 {kIrOutputs, kHwOutputs},         {kIrNone, 0},
                                                 {kIrScratches, kHwScratches},     {kIrAddresses, kHwAddresses}};

// kIrRegisters for a register that doesn't exist.
uint32_t TrackedRegister(uint32_t file, uint32_t reg, bool isSlot) {
  TrackedFile tracked = kTrackedFiles[file];
  // Slot constants are followed in fours: constant 8 becomes kIrSlots + 2.
  if (tracked.first == kIrNone) return isSlot ? kIrSlots + reg / 4 : kIrNone;
  return reg < tracked.count ? tracked.first + reg : kIrRegisters;
}

// A first source has a swizzle of its own, the others share one: of two, the one that needs it comes first.
void MoveSwizzleToFirstSource(IrOperation* operation) {
  IrSource* sources = operation->sources;
  if (operation->Unit() || operation->sourceCount < 2) return;
  if (sources[0].swizzle != kHwIdentity || sources[1].swizzle == kHwIdentity) return;
  // A comparison changes to its mirrored opcode along with the exchange, so that its result stays
  // the same.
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
  // Each component has a three-bit selector: needed 0b0011 with selectors 2 and 0 reads 0b0101.
  for (; needed; needed >>= 1, swizzle >>= 3)
    if (needed & 1) reads |= 1u << (swizzle & 7);
  return reads & kMaskAll;
}

}  // namespace

BOOL CShaderIrProgram::Append(HwInstrDesc* desc) {
  HwInstrDescFinalise(desc);
  uint32_t number = operations_.Size();
  if (!number && !(operations_.Reserve(kFirstRoom) && nodes_.Reserve(kFirstRoom))) return Fail(number);
  // Both entries start unset, so the fields have to be written below. If only the second list
  // can't grow, Fail brings the first back to the same length.
  IrOperation* operation = operations_.AppendUnset();
  IrNode* node = operation ? nodes_.AppendUnset() : nullptr;
  if (!node || !desc->valid) return Fail(number);
  node->units[desc->unit] = number;
  node->units[1 - desc->unit] = kIrNoOperation;

  bool bySlots = desc->addressSelect == kByCoordinateSlots.select &&
                 desc->addressComponent == kByCoordinateSlots.component;
  uint32_t tracked = TrackedRegister(desc->destFile, desc->destReg, bySlots && desc->destReg <= kIrLastSlotConstant);
  // A destination has to be tracked, so this refuses kIrNone too, which a source may have.
  if (tracked >= kIrRegisters) return Fail(number);
  operation->operation = static_cast<uint16_t>(desc->unit << 8 | desc->opcode);
  operation->destFile = static_cast<uint8_t>(desc->destFile);
  operation->destReg = static_cast<uint8_t>(desc->destReg);
  operation->destTracked = static_cast<uint8_t>(tracked);
  operation->writeMask = static_cast<uint8_t>(desc->writeMask & kMaskAll);
  operation->destFlag = desc->destFlag;
  operation->sourceCount = static_cast<uint8_t>(desc->sourceCount);
  operation->usesAddress = desc->usesAddress;
  operation->addressSelect = static_cast<uint8_t>(desc->addressSelect);
  operation->addressComponent = static_cast<uint8_t>(desc->addressComponent);

  for (uint32_t i = 0; i < desc->sourceCount; ++i) {
    const HwSource& from = desc->sources[i];
    tracked = TrackedRegister(from.file, from.reg, bySlots && from.relative && from.reg <= kIrLastSlotConstant);
    if (tracked == kIrRegisters) return Fail(number);
    operation->sources[i] = {static_cast<uint8_t>(from.file), static_cast<uint8_t>(from.reg),
                             static_cast<uint8_t>(tracked), 0, static_cast<uint16_t>(from.swizzle),
                             from.negate, from.relative};
  }
  MoveSwizzleToFirstSource(operation);
  return TRUE;
}

void CShaderIrProgram::Optimise(const ShaderCompileArgs& args) {
  if (!(args.flags & kCompileOptimise)) return;
  // Has to come first: it fills IrSource::reads, without which the scheduler would link no source
  // to its writer.
  RemoveDeadWork();
  if (nodes_.Size() <= kMaxScheduledOperations) ScheduleOperations(&operations_, &nodes_);
}

// Backwards, with the components that later operations read of each register.
void CShaderIrProgram::RemoveDeadWork() {
  uint8_t wanted[kIrRegisters] = {};
  uint32_t dead = 0;
  for (uint32_t i = operations_.Size(); i--;) {
    IrOperation& operation = operations_[i];
    uint32_t dest = operation.destTracked, mask = operation.writeMask;
    // A write of 0b1111 of which only 0b0011 is read later shrinks to 0b0011.
    if (!IrIsPinned(dest)) operation.writeMask = static_cast<uint8_t>(mask &= wanted[dest]);
    // Its sources aren't marked as wanted, so operations that fed only this one die in the same
    // pass.
    if (!mask) {
      ++dead;
      continue;
    }
    // Cleared before the sources are added, because an operation may read the register that it
    // writes, and then still wants the older value.
    wanted[dest] &= ~mask;

    const HwOpcodeRow* row = HwOpcodeRowOf(operation.operation);
    uint32_t needed = 0;
    for (uint32_t c = 0; c < 4; ++c)
      if (mask >> c & 1) needed |= row->Reads(c);
    // needed holds four bits for each source, the first one lowest: 0x73 asks 0b0011 of source 0
    // and 0b0111 of source 1.
    for (uint32_t s = 0; s < operation.sourceCount; ++s, needed >>= 4) {
      IrSource& source = operation.sources[s];
      if (source.tracked == kIrNone) continue;
      uint32_t reads = ThroughSwizzle(needed & kMaskAll, source.swizzle);
      source.reads = static_cast<uint8_t>(reads);
      wanted[source.tracked] |= reads;
    }
    // This address isn't among the sources; without the mark, its load could be removed as dead.
    if (operation.ReadsShaderAddress()) wanted[kIrShaderAddress] |= 1u << operation.addressComponent;
  }
  if (!dead) return;

  // The search ends, because at least one operation has an empty mask by now.
  uint32_t left = 0;
  while (operations_[left].writeMask) ++left;
  // left never passes i, so nothing is overwritten before it has moved. With number 2 of 0 to 4
  // dead, 3 becomes 2 and 4 becomes 3; nodes are rebuilt because they hold these numbers.
  for (uint32_t i = left; i < operations_.Size(); ++i) {
    if (!operations_[i].writeMask) continue;
    uint32_t unit = operations_[i].Unit();
    nodes_[left].units[unit] = left;
    nodes_[left].units[1 - unit] = kIrNoOperation;
    operations_[left++] = operations_[i];
  }
  DropBehind(left);
}

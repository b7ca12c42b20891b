/*
 * Encodes a finished intermediate program into an image of engine instructions. Each node becomes
 * one instruction, into which the operations of its units are written one after the other, while
 * the registers they use are collected in masks. BuildHwVertexProgram then works out which texture
 * coordinates can be redirected and has EmitFixedSequences fill in what follows the body.
 */
#include "driver/shaders/vs/program_image.h"

#include "driver/shaders/vs/hw_encoder.h"
#include "driver/shaders/vs/ir_program.h"

namespace {

// One description serves all operations in turn, and sources from sourceCount on aren't cleared
// here, so they can be left over from an earlier one.
void Describe(const IrOperation& operation, HwInstrDesc* desc) {
  desc->row = HwOpcodeRowOf(operation.operation);
  desc->valid = desc->hasDest = true;
  desc->SetOperation(operation.operation);
  desc->destFile = operation.destFile;
  desc->destReg = operation.destReg;
  desc->writeMask = operation.writeMask;
  desc->destFlag = operation.destFlag;
  desc->sourceCount = operation.sourceCount;
  for (uint32_t i = 0; i < operation.sourceCount; ++i) {
    const IrSource& from = operation.sources[i];
    desc->sources[i] = {true, from.file, from.reg, from.negate, from.swizzle, from.relative};
  }
  desc->usesAddress = operation.usesAddress;
  desc->addressSelect = operation.addressSelect;
  desc->addressComponent = operation.addressComponent;
}

void CollectMasks(const IrOperation& operation, HwProgramState* program) {
  for (uint32_t i = 0; i < operation.sourceCount; ++i)
    if (operation.sources[i].file == kHwInput) program->inputMask |= 1u << operation.sources[i].reg;
  if (operation.destFile == kHwOutput)
    program->outputFlagsBody |= HwOutputFlags(operation.destReg, operation.writeMask);
  else if (operation.destTracked < kIrSlots)
    program->writeMask |= 1u << operation.destTracked;
}

}  // namespace

BOOL BuildHwVertexProgram(HwProgramState* program, const CShaderIrProgram& irProgram, const ShaderCompileArgs& args,
                          const ShaderCompileResult& result) {
  program->args = args;
  if (!irProgram.IsComplete() || !program->result.CopyFrom(result)) return FALSE;

  const DevVector<IrNode>& nodes = irProgram.GetNodes();
  // With 20 nodes and a prologue of 1 there are 130 slots; the first node goes to slot 1, and
  // bodyEnd is 21.
  program->capacity = nodes.Size() + program->prologue + kHwFixedRoom;
  program->image = static_cast<HwInstruction*>(DevAlloc(program->capacity * sizeof(HwInstruction)));
  if (!program->image) return FALSE;
  for (uint32_t i = 0; i < program->capacity; ++i) program->image[i] = kHwTemplate;

  HwInstruction* instruction = program->image + program->prologue;
  HwInstrDesc desc;
  for (const IrNode& node : nodes) {
    for (uint32_t number : node.units) {
      if (number == kIrNoOperation) continue;
      const IrOperation& operation = irProgram.Operation(number);
      CollectMasks(operation, program);
      Describe(operation, &desc);
      HwInstrEncode(desc, instruction);
    }
    ++instruction;
  }
  // Four bits for each set: when the first redirected set is 2, this is 0xFF00, and what sets 0
  // and 1 have written is masked out below.
  program->redirectable = 0xFFFF & ~0u << 4 * args.FirstRedirected();
  for (uint32_t set = 0; set < ShaderCompileArgs::kRedirectableSets; ++set)
    program->redirected |= program->result.redirected[kHwOutTexcoord + set] << 4 * set & program->redirectable;
  program->bodyEnd = program->end = nodes.Size() + program->prologue;
  EmitFixedSequences(program);
  return TRUE;
}

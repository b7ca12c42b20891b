/*
 * Translates the statements of layout 8, including the macros, into intermediate instructions.
 * Each statement is validated as it stands, then copied, perhaps rewritten to read the source of
 * the statement before it, relieved of surplus constant and input reads, and expanded. Expansions
 * use scratch registers 0 and 1 for values in between, so the order of their instructions matters.
 * Between statements only the previous one's tokens are kept here, next to the state of the
 * validator and the writer.
 */
#include "driver/shaders/vs/translator.h"

namespace {

VsTarget Scratch0(uint32_t mask) { return {kHwScratch, 0, mask}; }
constexpr VsTarget kA0 = {kHwAddress, 1, kMaskX};

}  // namespace

VsFault CTranslatorVisitor8::Instruction(const VsInstruction& instruction, uint8_t* skipOptimise) {
  // The check must see the caller's tokens, before propagation changes the copy.
  if (VsFault fault = CheckInstruction(instruction)) return fault;
  // Room for an opcode, a destination and three sources, the longest statement the loop may copy.
  uint32_t tokens[5] = {};
  for (uint32_t i = 0; i < instruction.length; ++i) tokens[i] = instruction.tokens[i];
  if (args_.flags & kCompileCopyPropagation) {
    if (instruction.length == 3) Propagate(tokens);
    // Recorded after propagation, so chains collapse: after mov r1, v0 and mov r2, r1, the second
    // is remembered as reading v0, and a following mov r3, r2 reads v0 as well. Longer statements
    // must be recorded too, or the next one would take over a source from before them.
    previous_ = {VsOpcodeOf(tokens[0]), tokens[1], tokens[2]};
  }
  if (!instruction.HasDestination() || VsOpcodeOf(tokens[0]) == kVsMwrmask) return kVsFine;

  VsStatement statement({{tokens, instruction.length}, instruction.info}, kVsLayout8);
  if (OpcodeInfo8(statement.opcode)->copyClass || statement.opcode == kVsMround) SpreadOperands(&statement);
  if (VsFault fault = Translate(&statement, skipOptimise)) return fault;
  writer_.DeliverFog(statement);
  return writer_.Outcome();
}

// What the previous statement left in a temporary, this one can often make from the same source.
void CTranslatorVisitor8::Propagate(uint32_t* tokens) const {
  const VsDestination written(previous_.destination);
  const VsSource read(tokens[2], kVsLayout8), before(previous_.source, kVsLayout8);
  // Only a read of the very temporary that the previous statement wrote can be replaced.
  if (written.type != kVsTemporary || read.type != kVsTemporary || read.number != written.number) return;
  if (before.type == kVsTemporary && before.number == written.number) return;  // it's gone
  // Every component read must come from the previous statement. After mov r0.xy, a read of r0.xyxy
  // qualifies, but r0.xyzw doesn't, because z and w are older.
  for (uint32_t place = 0; place < 4; ++place)
    if (!(written.writeMask >> read.Selector(place) & 1)) return;

  const uint32_t opcode = previous_.opcode;
  uint32_t swizzle = 0;
  // Chains the two swizzles: if the previous source was .yxzw and this read is .xxyy, the places
  // pick 1, 1, 0, 0, which is .yyxx on the original source.
  for (uint32_t place = 0; place < 4; ++place) swizzle |= before.Selector(read.Selector(place)) << 2 * place;
  if (opcode != kVsMov) {
    // Repeating the previous operation works only where this statement is a mere copy. The address
    // register is left out, as it can be loaded by a move only.
    if (VsOpcodeOf(tokens[0]) != kVsMov || VsTypeOf(tokens[1]) == kVsAddress) return;
    switch (opcode) {
      // A reciprocal is the same in all components, so the read's swizzle drops out and the
      // source's own stays. Its sign can move inside, since 1/(-x) is -(1/x).
      case kVsRcp: swizzle = before.swizzle; break;
      case kVsRsq: swizzle = before.swizzle; [[fallthrough]];
      // A sign can't move inside a fraction: for 0.25, the negated fraction is -0.25, but the
      // fraction of -0.25 is 0.75.
      case kVsFrc: if (read.modifier) return; break;
      // Each component of this result is computed differently, so a swizzled read can't be
      // expressed by swizzling the source.
      case kVsLit: if (read.modifier || read.swizzle != kPlainSwizzle) return; break;
      default: return;
    }
    tokens[0] = opcode;
  }
  constexpr uint32_t kSwizzleAndModifier = 0x0FFF0000;
  // Register and relative mark come from the previous source. The modifiers are 0 or 1 here, so
  // the exclusive or lets two negations cancel.
  tokens[2] = (previous_.source & ~kSwizzleAndModifier) | swizzle << 16 | (read.modifier ^ before.modifier) << 24;
}

// An instruction reads one constant and one input: the other operands come from copies.
void CTranslatorVisitor8::SpreadOperands(VsStatement* statement) {
  // Three sources need at most two copies, into scratch 1 and then scratch 0. With c0, c1 and c2
  // the first two are copied and c2 is still read directly. Two reads of the same register count
  // as two.
  uint32_t scratch = 1;
  for (uint32_t file : {kHwConstant, kHwInput}) {
    uint32_t operands = 0;
    for (const VsOperand& source : statement->sources) operands += source.file == file;
    for (VsOperand& source : statement->sources)
      if (source.file == file && operands > 1) {
        writer_.CopyToScratch(scratch--, &source);
        --operands;
      }
  }
}

VsFault CTranslatorVisitor8::Translate(VsStatement* statement, uint8_t* skipOptimise) {
  const VsTarget& target = statement->target;
  VsOperand& a = statement->sources[0];
  VsOperand& b = statement->sources[1];
  const VsOperand& c = statement->sources[2];
  const VsOperand scratch = VsRegister(kHwScratch, 0);

  switch (statement->opcode) {
    case kVsExp: writer_.Add(kHwExp, target, {a}); break;
    case kVsLog: writer_.Add(kHwLog, target, {a}); break;
    case kVsMpow: writer_.AddThroughZ(kHwPower, target, {a, b}); break;
    case kVsMlog: writer_.AddThroughZ(kHwLog, target, {a}); break;
    case kVsMexp: writer_.AddThroughZ(kHwExp, target, {a}); break;
    case kVsMfloor: writer_.Add(kHwFloor, target, {a}); break;
    case kVsMfrac: writer_.Add(kHwFraction, target, {a}); break;
    case kVsMinsert: case kVsMextract: writer_.Add(kHwMove, target, {a}); break;
    case kVsMdp3: writer_.Add(kHwDot3, target, {a, b}); break;
    case kVsMmult: return writer_.Matrix(*statement, kHwDot4);
    case kVsMswizzle: Swizzle(*statement); break;

    case kVsMclamp:
      // The lower bound goes to scratch, since writing the target first would lose `c` when both
      // are the same register. With a = 5, b = 0 and c = 1 this gives 5, then 1.
      writer_.Add(kHwMax, Scratch0(kMaskAll), {a, b});
      writer_.Add(kHwMin, target, {scratch, c});
      break;

    case kVsMround:
      // The second operand is what gets added before the floor: with 0.5 there, 2.7 becomes 3.2
      // and then 3.
      writer_.Add(kHwAdd, Scratch0(target.mask), {a, b});
      writer_.Add(kHwFloor, target, {scratch});
      break;

    case kVsMcross: {
      // w is one, but the engine gives ones the sign of their operand.
      const uint32_t one = a.negate != b.negate ? target.mask & kMaskW : 0;
      // The products to subtract, a.zxy * b.yzx. For a = (1, 0, 0) and b = (0, 1, 0) they are all
      // 0, and the next instruction adds a.x * b.y in z, giving (0, 0, 1).
      writer_.Add(
          kHwMultiply, Scratch0(kMaskAll),
          {a.Select(HwSwizzle(kSelZ, kSelX, kSelY, kSelZero)), b.Select(HwSwizzle(kSelY, kSelZ, kSelX, kSelZero))});
      writer_.Add(kHwMultiplyAdd, {target.file, target.reg, target.mask ^ one},
                  {a.Select(HwSwizzle(kSelY, kSelZ, kSelX, kSelOne)), b.Select(HwSwizzle(kSelZ, kSelX, kSelY, kSelOne)),
                   scratch.Negated()});
      // If just one operand is negated, the multiply-add would make w -1, so w is left out there
      // and set here from an unsigned one. Otherwise `one` is empty.
      writer_.Add(kHwMove, {target.file, target.reg, one}, {scratch.Select(HwSwizzle(kSelOne))});
      break;
    }

    case kVsMindex:
      // Which temporary is read is known only when the shader runs, so the whole program goes
      // without the optimiser.
      if (b.file == kHwTemporary) *skipOptimise = 1;
      return Index(*statement);

    default: return writer_.Translate(statement);
  }
  return kVsFine;
}

// The second operand holds a selector of six bits for each component: 0 to 3 x to w, 4 zero, 5 one; 16 to 19 x to w
// negated, 32 minus one.
void CTranslatorVisitor8::Swizzle(const VsStatement& statement) {
  // Index 0 collects the plain components and index 1 the negated ones, as a sign applies to a
  // whole operand. Selectors 0, 17, 4 and 32 put x and z in the first move and -y and -1, for y
  // and w, in the second.
  uint32_t masks[2] = {}, patterns[2] = {};
  for (uint32_t place = 0; place < 4; ++place) {
    const uint32_t selector = statement.tokens[3] >> 6 * place & 0x3F;
    const uint32_t picked = selector <= kSelOne ? selector : selector >> 4 == 1 ? selector & 3 : kSelOne;
    const bool negated = selector >= 16;
    masks[negated] |= statement.target.mask & 1 << place;
    patterns[negated] |= picked << 3 * place;
  }

  // The first move must leave the second one its source, and constants have no sign but their own.
  VsOperand source = statement.sources[0];
  const VsTarget& target = statement.target;
  // With r0 as both source and target, the first move could overwrite a component that the second
  // still has to read.
  const bool inPlace = source.file == target.file && source.reg == target.reg && masks[0] && masks[1];
  if (inPlace || source.negate) writer_.CopyToScratch(0, &source);
  writer_.Add(kHwMove, {target.file, target.reg, masks[0]}, {source.Select(patterns[0])});
  writer_.Add(kHwMove, {target.file, target.reg, masks[1]}, {source.Negated().Select(patterns[1])});
}

// Loads a0.x from the first operand, then moves what the second one names by it; four registers on request, with the
// index scaled by the third operand. That one's y is 128 for the constants from c128 on.
VsFault CTranslatorVisitor8::Index(const VsStatement& statement) {
  constexpr uint32_t kFourRows = 3 << 26;
  // Register counts by file of the target. A zero refuses the file, because reg + rows is at least
  // 1.
  static constexpr uint32_t kTargets[] = {kHwTemporaries, 0, kHwOutputs, 0, kHwScratches};
  const VsTarget& target = statement.target;
  const uint32_t from = statement.tokens[3];
  const uint32_t rows = (statement.tokens[1] & kFourRows) == kFourRows ? 4 : 1;
  // The register number sits in the token's low bits, so adding rows - 1 names the last row;
  // checking that one covers the whole block.
  if (target.reg + rows > kTargets[target.file] || !VsIsRegister(VsSource(from + rows - 1, kVsLayout8)))
    return kVsWrongRegister;

  VsOperand index = statement.sources[0];
  const VsOperand& step = statement.sources[2];
  const VsOperand scratch = VsRegister(kHwScratch, 0);
  const auto isHigh = [](const VsOperand& source) {
    return source.file == kHwConstant && source.reg >= kHwDirectConstants;
  };
  const bool startsHigh = isHigh(statement.sources[1]);
  if (rows == 4) {
    // The floor comes before the scaling so that the index lands on the start of a block: 2.7 with
    // a step of 4 gives 8, not 10.8.
    writer_.Add(kHwFloor, Scratch0(kMaskAll), {index});
    writer_.Add(kHwMultiply, Scratch0(kMaskAll), {scratch, step});
    index = scratch;
  }
  if (startsHigh) {
    // The index and the step can't both be read from constants, or both from inputs, in one
    // instruction.
    if (index.file != kHwTemporary && index.file == step.file) writer_.CopyToScratch(1, &index);
    writer_.Add(kHwAdd, Scratch0(rows == 4 ? kMaskAll : kMaskX), {index, step.Select(HwSwizzle(kSelY))});
    index = scratch;
  }
  writer_.Add(kHwLoadAddress, kA0, {index});

  for (uint32_t row = 0, high = startsHigh; row < rows; ++row) {
    VsOperand source = VsOperandOf(from + row, kVsLayout8);
    if (VsSource(from, kVsLayout8).relative) {
      source.address = kByShaderAddress;
      // A block can cross into the high constants: from c126, two rows use the first a0.x, and
      // c128 needs it raised once. Scratch 0 still holds the index then, because only a block of
      // four gets here, and that always computes its index in scratch.
      if (isHigh(source) && !high) {
        high = true;
        writer_.Add(kHwAdd, Scratch0(kMaskAll),
                    {scratch, VsConstantBy(kByDriverConstants, kDrvHighAddress, HwSwizzle(kSelX))});
        writer_.Add(kHwLoadAddress, kA0, {scratch});
      }
    }
    writer_.Add(kHwMove, {target.file, target.reg + row, target.mask}, {source});
  }
  return kVsFine;
}

// The epilogue is written only for a shader that passed the final check.
VsFault CTranslatorVisitor8::End(uint32_t token) {
  if (VsFault fault = CValidatorVisitor::End(token)) return fault;
  writer_.Epilogue();
  return writer_.Outcome();
}

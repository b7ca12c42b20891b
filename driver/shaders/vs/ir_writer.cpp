/*
 * Turns shader statements into operations of the intermediate program. A statement's tokens are
 * first resolved into a target and operands; Translate then picks the operations for its opcode,
 * and Add appends them in the order of the calls. Scratch 0 is shared by copied operands, results
 * that go through z and the fog value, so DeliverFog has to run before the next statement.
 * Epilogue belongs after the last statement, since it overwrites temporaries 0 and 1. Refused
 * memory shows only in Outcome.
 */
#include "driver/shaders/vs/ir_writer.h"

// Selectors below kSelZero name a place in the operand's own swizzle; the others pass through. An
// operand with swizzle yzwx and the pattern (w, x, 0, 1) becomes (x, y, 0, 1).
VsOperand VsOperand::Select(uint32_t pattern) const {
  VsOperand selected = *this;
  selected.swizzle = 0;
  for (uint32_t place = 0; place < 4; ++place) {
    const uint32_t selector = HwSelectorOf(pattern, place);
    selected.swizzle |= (selector < kSelZero ? HwSelectorOf(swizzle, selector) : selector) << 3 * place;
  }
  return selected;
}

VsOperand VsOperand::Negated() const {
  VsOperand negated = *this;
  negated.negate = !negate;
  return negated;
}

VsOperand VsRegister(HwFile file, uint32_t reg, uint32_t pattern) {
  VsOperand operand;
  operand.file = file;
  operand.reg = reg;
  operand.swizzle = pattern;
  return operand;
}

VsOperand VsConstantBy(HwAddressForm address, uint32_t which, uint32_t pattern) {
  VsOperand operand = VsRegister(kHwConstant, which, pattern);
  operand.relative = true;
  operand.address = address;
  return operand;
}

// The token's type must be temporary, input or constant, as it indexes a table of three. High
// constants become relative even without a0, because they need an address.
VsOperand VsOperandOf(uint32_t token, const VsTokenLayout& layout) {
  static constexpr HwFile kFiles[] = {kHwTemporary, kHwInput, kHwConstant};
  const VsSource source(token, layout);
  VsOperand operand =
      VsRegister(kFiles[source.type], source.number,
                 HwSwizzle(source.Selector(0), source.Selector(1), source.Selector(2), source.Selector(3)));
  operand.negate = source.modifier == 1;
  if (source.type == kVsConstant) {
    const bool high = source.number >= kHwDirectConstants;
    operand.relative = source.relative || high;
    // Only shaders with a0.y reach high constants by a0.
    if (high) operand.address = source.relative && layout.published ? kByShaderAddressHigh : kByHighConstants;
  }
  return operand;
}

VsStatement::VsStatement(const VsInstruction& instruction, const VsTokenLayout& layout)
    : tokens(instruction.tokens),
      opcode(VsOpcodeOf(*tokens)),
      destination(tokens[1]) {
  // Position and point size stay in temporaries because Epilogue reads them back; fog waits in
  // scratch 0 for DeliverFog.
  switch (destination.type) {
    case kVsAddress: target = {kHwAddress, 1, kMaskX}; break;
    case kVsAttribute: target = {kHwOutput, kHwOutColour + destination.number, destination.writeMask}; break;
    case kVsTexCoord: target = {kHwOutput, kHwOutTexcoord + destination.number, destination.writeMask}; break;
    case kVsRasterizer:
      target = destination.number == kVsPosition ? VsTarget{kHwTemporary, kHwPosition, destination.writeMask}
               : destination.number == kVsFog    ? VsTarget{kHwScratch, 0, kMaskX}
                                                 : VsTarget{kHwTemporary, kHwPointSize, kMaskX};
      break;
    default: target = {kHwTemporary, destination.number, destination.writeMask};
  }
  // The DirectX 9 rows allow all four components for these opcodes, so the mask is cut here: m3x2
  // with mask xyzw writes only x and y.
  if (opcode == kVsM4x3 || opcode == kVsM3x3) target.mask &= kMaskX | kMaskY | kMaskZ;
  if (opcode == kVsM3x2) target.mask &= kMaskX | kMaskY;
  const uint32_t operands = opcode == kVsMswizzle ? 1 : instruction.length - 2;  // the rest are selectors
  for (uint32_t i = 0; i < operands; ++i) sources[i] = VsOperandOf(tokens[2 + i], layout);
}

void VsIrWriter::Add(uint32_t operation, const VsTarget& target, std::initializer_list<VsOperand> sources) {
  if (!target.mask) return;
  HwInstrDesc desc;
  desc.SetOperation(operation);
  desc.destFile = target.file;
  desc.destReg = target.reg;
  desc.writeMask = target.mask;
  HwSource* to = desc.sources;
  for (const VsOperand& source : sources) {
    *to++ = source;
    // The copy above drops the operand's address form, so it is set apart. An operation holds one
    // form, and relative operands of one call have to agree on it.
    if (source.relative) desc.SetAddress(source.address);
  }
  Append(&desc);
}

void VsIrWriter::AddThroughZ(uint32_t operation, const VsTarget& target, std::initializer_list<VsOperand> sources) {
  // A target of z alone needs no detour. Otherwise scratch 0 loses its z, and a move spreads that
  // over the target's components.
  if (target.mask == kMaskZ) return Add(operation, target, sources);
  Add(operation, {kHwScratch, 0, kMaskZ}, sources);
  Add(kHwMove, target, {VsRegister(kHwScratch, 0, HwSwizzle(kSelZ))});
}

void VsIrWriter::CopyToScratch(uint32_t scratch, VsOperand* operand) {
  Add(kHwMove, {kHwScratch, scratch, kMaskAll}, {*operand});
  *operand = VsRegister(kHwScratch, scratch);
}

void VsIrWriter::StoreInSlot(uint32_t slot, const VsOperand& value) {
  HwInstrDesc desc;
  desc.SetOperation(kHwMove);
  desc.destFile = kHwConstant;
  desc.destReg = slot;
  desc.writeMask = kMaskAll;
  desc.destFlag = true;
  // The operation's one address goes to the destination, so the value must not be relative itself.
  desc.SetAddress(kByCoordinateSlots);
  desc.sources[0] = value;
  Append(&desc);
}

// Changes the statement's sources on the way, so a statement is good for one call. Opcodes without
// a case add nothing and still answer kVsFine.
VsFault VsIrWriter::Translate(VsStatement* statement) {
  const VsTarget& target = statement->target;
  VsOperand& a = statement->sources[0];
  VsOperand& b = statement->sources[1];
  VsOperand& c = statement->sources[2];
  const auto one = [&](uint32_t operation) { Add(operation, target, {a}); };
  const auto two = [&](uint32_t operation) { Add(operation, target, {a, b}); };

  switch (statement->opcode) {
    case kVsMov: one(target.file == kHwAddress ? kHwLoadAddress : kHwMove); break;
    case kVsRcp: one(kHwReciprocal); break;
    case kVsRsq: one(kHwReciprocalRoot); break;
    case kVsLit: one(kHwLit); break;
    case kVsFrc: one(kHwFraction); break;
    case kVsExpp: one(kHwExp); break;
    case kVsLogp: one(kHwLog); break;
    case kVsAdd: two(kHwAdd); break;
    case kVsSub:
      b.negate = !b.negate;
      two(kHwAdd);
      break;
    case kVsMul: two(kHwMultiply); break;
    case kVsDp3: two(kHwDot3); break;
    case kVsDp4: two(kHwDot4); break;
    case kVsMin: two(kHwMin); break;
    case kVsMax: two(kHwMax); break;
    case kVsSlt: two(kHwLess); break;
    case kVsSge: two(kHwGreaterEqual); break;

    case kVsMad:
      // The second and the third source share one swizzle.
      if (b.swizzle != kHwIdentity && c.swizzle != kHwIdentity) {
        // Factors can change places: c0 * r1.xxxx + r2.yyyy turns into r1.xxxx * c0 + r2.yyyy, and
        // only one of the last two sources keeps a swizzle. When the first has one as well, the
        // third is copied with its swizzle applied.
        if (a.swizzle == kHwIdentity) {
          const VsOperand plain = a;
          a = b;
          b = plain;
        } else {
          CopyToScratch(0, &c);
        }
      }
      Add(kHwMultiplyAdd, target, {a, b, c});
      break;

    case kVsDst:
      // (1, y x y, z, w). The engine would negate the ones, too.
      if (a.negate) CopyToScratch(1, &a);
      // Not the scratch register of the other copy, as the multiply may read both.
      if (b.negate) CopyToScratch(0, &b);
      Add(kHwMultiply, target,
          {a.Select(HwSwizzle(kSelOne, kSelY, kSelZ, kSelOne)), b.Select(HwSwizzle(kSelOne, kSelY, kSelOne, kSelW))});
      break;

    case kVsM4x4: case kVsM4x3: return Matrix(*statement, kHwDot4);
    case kVsM3x4: case kVsM3x3: case kVsM3x2: return Matrix(*statement, kHwDot3);
  }
  return kVsFine;
}

// Adding 1 to the token moves on to the next register and keeps type, swizzle and marks. Masked
// components still use up their row: m4x4 from c4 with mask xz reads c4 and c6. Rows are checked
// one by one, because m4x4 from c254 would reach c256, which doesn't exist.
VsFault VsIrWriter::Matrix(const VsStatement& statement, uint32_t dot) {
  uint32_t matrix = statement.tokens[3];
  for (uint32_t component = kMaskX; component <= kMaskW; component <<= 1, ++matrix) {
    if (!(statement.target.mask & component)) continue;
    if (!VsIsRegister(VsSource(matrix, layout_))) return kVsWrongRegister;
    Add(dot, {statement.target.file, statement.target.reg, component},
        {statement.sources[0], VsOperandOf(matrix, layout_)});
  }
  return kVsFine;
}

void VsIrWriter::DeliverFog(const VsStatement& statement) {
  if (statement.destination.type == kVsRasterizer && statement.destination.number == kVsFog)
    Add(kHwFogMove, {kHwOutput, kHwOutClipDepthFog, kMaskW},
        {VsRegister(kHwScratch, 0, HwSwizzle(kSelZero, kSelZero, kSelZero, kSelX))});
}

void VsIrWriter::Epilogue() {
  const bool offset = args_.flags & kCompileOffsetPosition;
  const uint32_t kOffset = HwSwizzle(kSelW, kSelW, kSelZero, kSelZero);
  const auto temporary = [](uint32_t reg) { return VsRegister(kHwTemporary, reg); };
  const auto all = [](uint32_t reg) { return VsTarget{kHwTemporary, reg, kMaskAll}; };
  const VsOperand position = temporary(kHwPosition), screen = temporary(kHwScreenPosition);

  Add(kHwMove, {kHwOutput, kHwOutShaderPosition, kMaskAll}, {position});
  // x, y, z and 1 over w
  Add(kHwDivide, all(1), {position, position.Select(HwSwizzle(kSelX, kSelY, kSelZ, kSelOne))});
  // The offset gets a temporary because the multiply-add below already reads the scale, and the
  // engine takes one constant at a time.
  Add(kHwMove, all(0), {VsConstantBy(kByDriverConstants, kDrvViewportOffset)});
  // Adding a great number and taking it away again rounds x and y to what the rasteriser knows.
  if (offset)
    Add(kHwAdd, {kHwTemporary, 0, kMaskX | kMaskY},
        {temporary(0), VsConstantBy(kByDriverConstants, kDrvDepth, kOffset)});
  Add(kHwMultiplyAdd, all(kHwScreenPosition),
      {temporary(1), VsConstantBy(kByDriverConstants, kDrvViewportScale), temporary(0)});
  // Has to stay a step of its own after the multiply-add: folding the two constants would lose the
  // rounding.
  if (offset)
    Add(kHwSubtract, {kHwTemporary, kHwScreenPosition, kMaskX | kMaskY},
        {screen, VsConstantBy(kByDriverConstants, kDrvDepth, kOffset)});
  Add(kHwMove, {kHwOutput, kHwOutPosition, kMaskAll}, {screen});
  // Each component is the size times its part of the constant, plus x, y, x and y of the screen
  // position.
  if (!layout_.published)
    Add(kHwMultiplyAdd, {kHwOutput, kHwOutPointSquare, kMaskAll},
        {VsRegister(kHwTemporary, kHwPointSize, HwSwizzle(kSelX)), VsConstantBy(kByDriverConstants, kDrvPointSquare),
         screen.Select(HwSwizzle(kSelX, kSelY, kSelX, kSelY))});
}

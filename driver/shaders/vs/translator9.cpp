/*
 * Translates the statements of layout 9 into intermediate instructions and records beside them
 * what the build needs to know of declarations, constants and redirected coordinates. The base
 * class checks each piece before anything is stored or written. Most statements go on to the
 * writer's general translation; address loads, exponentials, logarithms and matrix products with
 * conflicting operands are prepared or expanded here. Scratch register 0 serves several of these
 * steps, so a value in it lasts only until the next one needs it.
 */
#include "driver/shaders/vs/translator.h"

VsFault CTranslatorVisitor9::Instruction(const VsInstruction& instruction) {
  if (VsFault fault = CIrBuilderBase9::Instruction(instruction)) return fault;
  if (!instruction.HasDestination()) return kVsFine;
  VsStatement statement(instruction, kVsLayout9);
  const uint32_t set = statement.destination.number, first = args_.FirstRedirected();
  const bool redirects = args_.flags & kCompileRedirectTexcoords && statement.destination.type == kVsTexCoord;
  // Checked like the others, but no code is made for a coordinate set that has no place to be
  // redirected to.
  if (redirects && set >= ShaderCompileArgs::kRedirectableSets) return kVsFine;

  if (redirects && set >= first) {
    // The coordinates wait in a constant slot until the fixed sequences process them.
    const uint32_t slot = 4 * (set - first), mask = statement.target.mask;
    // The slot is four per set from the first redirected one: with `first` at 2, set 3 goes to
    // slot 4. The statement itself is translated as usual, only into scratch.
    statement.target = {kHwScratch, 0, mask};
    if (VsFault fault = Translate(&statement)) return fault;
    if (mask) {
      // A shader may write one set in several statements, so the masks add up.
      result_->redirected[kHwOutTexcoord + set] |= mask;
      // The store writes the whole register, so components this statement didn't write are fetched
      // from the slot first. If xy came earlier and this one writes z, the mask is 4 ^ 15 = 11 and
      // x, y and w are kept. It must follow the translation, which may use scratch 0 itself.
      writer_.Add(kHwMove, {kHwScratch, 0, mask ^ kMaskAll}, {VsConstantBy(kByCoordinateSlots, slot)});
      writer_.StoreInSlot(slot, VsRegister(kHwScratch, 0));
    }
  } else {
    if (VsFault fault = Translate(&statement)) return fault;
    writer_.DeliverFog(statement);
  }
  return writer_.Outcome();
}

VsFault CTranslatorVisitor9::Translate(VsStatement* statement) {
  const VsTarget& target = statement->target;
  VsOperand& source = statement->sources[0];
  switch (statement->opcode) {
    case kVsMov:
      if (target.file != kHwAddress) break;
      LoadAddress(source);
      return kVsFine;

    case kVsExp:
      Exp(source, target);
      return kVsFine;

    case kVsLog:
      writer_.AddThroughZ(kHwLog, target, {source});  // the full logarithm is in z
      return kVsFine;

    case kVsM4x4: case kVsM4x3: case kVsM3x4: case kVsM3x3: case kVsM3x2:
      // An instruction reads one constant and one input, and each row of the matrix is another.
      if (source.file != kHwTemporary && source.file == statement->sources[1].file) writer_.CopyToScratch(1, &source);
      break;
  }
  return writer_.Translate(statement);
}

// a0.x, and a0.y = a0.x + 128 for the constants from c128 on.
void CTranslatorVisitor9::LoadAddress(const VsOperand& source) {
  const VsTarget sum = {kHwScratch, 0, kMaskX};
  const VsOperand scratch = VsRegister(kHwScratch, 0, HwSwizzle(kSelX));
  const VsOperand distance = VsConstantBy(kByDriverConstants, kDrvHighAddress, HwSwizzle(kSelX));
  // The distance is a constant too, and an instruction reads just one, so a constant source is
  // moved to scratch before the sum.
  if (source.file == kHwConstant) {
    writer_.Add(kHwMove, sum, {source});
    writer_.Add(kHwAdd, sum, {scratch, distance});
  } else {
    writer_.Add(kHwAdd, sum, {source, distance});
  }
  // The source may be reached by a0.y.
  writer_.Add(kHwLoadAddress, {kHwAddress, 1, kMaskX}, {source});
  // Taken from scratch and not computed anew, since the source may name another register once a0.x
  // has changed.
  writer_.Add(kHwLoadAddress, {kHwAddress, 1, kMaskY}, {scratch});
}

// 2 to the power src.w, to full precision: the engine's own power of the whole part, over a series for the fraction.
void CTranslatorVisitor9::Exp(const VsOperand& source, const VsTarget& target) {
  const auto s = [](uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
    return VsRegister(kHwScratch, 0, HwSwizzle(x, y, z, w));
  };
  const auto to = [](uint32_t mask) { return VsTarget{kHwScratch, 0, mask}; };
  const VsOperand power = source.Select(HwSwizzle(kSelW)), plain = VsRegister(kHwScratch, 0);
  const VsOperand low = VsConstantBy(kByDriverConstants, kDrvExpFirst);
  const VsOperand high = VsConstantBy(kByDriverConstants, kDrvExpSecond);

  // With f as the fraction of src.w, scratch starts as (f, f, f, f). The next two products make it
  // (f, f^2, f, f^2) and then (f, f^2, f^3, f^4).
  writer_.Add(kHwFraction, to(kMaskAll), {power});
  writer_.Add(kHwMultiply, to(kMaskY | kMaskW), {plain, plain});
  writer_.Add(kHwMultiply, to(kMaskZ | kMaskW), {s(kSelY, kSelY, kSelY, kSelY), plain});
  // The terms from f to f^4 are summed in x, which frees the other components for higher powers.
  writer_.Add(kHwDot4, to(kMaskX), {plain, low});
  // y is f^2 * f^3 = f^5, z is f^3 * f^3 = f^6 and w is f^3 * f^4 = f^7, all read before any is
  // replaced.
  writer_.Add(kHwMultiply, to(kMaskY | kMaskZ | kMaskW),
              {s(kSelX, kSelY, kSelZ, kSelZ), s(kSelX, kSelZ, kSelZ, kSelW)});
  // Selecting one in x adds the constant term of the series along with those from f^5 to f^7. The
  // sum of both halves then goes to w, so that x is free for the engine's power.
  writer_.Add(kHwDot4, to(kMaskY), {s(kSelOne, kSelY, kSelZ, kSelW), high});
  writer_.Add(kHwAdd, to(kMaskW), {s(kSelX, kSelX, kSelX, kSelX), s(kSelY, kSelY, kSelY, kSelY)});
  writer_.Add(kHwExp, to(kMaskX), {power});
  writer_.Add(kHwDivide, target, {s(kSelW, kSelW, kSelW, kSelW), s(kSelX, kSelX, kSelX, kSelX)});
}

VsFault CTranslatorVisitor9::End(uint32_t token) {
  if (VsFault fault = CIrBuilderBase9::End(token)) return fault;
  writer_.Epilogue();
  return writer_.Outcome();
}

// The second token packs two numbers: 0x00020005 gives 5 from the low five bits and 2 from bits 16
// to 19. The register number is in the low 11 bits of the third.
VsFault CTranslatorVisitor9::Declaration(const VsTokens& declaration) {
  if (VsFault fault = CIrBuilderBase9::Declaration(declaration)) return fault;
  const uint32_t usage = declaration.tokens[1];
  return result_->declarations.Append({usage & 0x1F, usage >> 16 & 0xF, declaration.tokens[2] & 0x7FF}) ? kVsFine
                                                                                                       : kVsNoMemory;
}

VsFault CTranslatorVisitor9::Definition(const VsTokens& definition) {
  if (VsFault fault = CIrBuilderBase9::Definition(definition)) return fault;
  // The four values are kept as raw bits, without conversion.
  const uint32_t* values = definition.tokens + 2;
  return result_->constants.Append({{values[0], values[1], values[2], values[3]}, definition.tokens[1] & 0x7FF})
             ? kVsFine
             : kVsNoMemory;
}

VsFault CTranslatorVisitor9::BoolDefinition(const VsTokens& definition) {
  if (VsFault fault = CIrBuilderBase9::BoolDefinition(definition)) return fault;
  // The base class has refused numbers from 32 on, for which this shift would be undefined.
  const uint32_t bit = 1u << (definition.tokens[1] & 0xFF);
  result_->boolsDefined |= bit;
  // Any value but zero counts as true. A constant defined as false shows in boolsDefined alone,
  // which tells it from one that was never defined.
  if (definition.tokens[2]) result_->boolsTrue |= bit;
  return kVsFine;
}

/*
 * Judges a shader token by token and answers the first fault found. It remembers which components
 * of temporaries, the address register and the rasterizer outputs have been written, and how many
 * slots are used. A statement is checked for form, then for length and for reads of unwritten
 * components, and only then are its own results recorded. The final check draws on that record,
 * and some rules apply only to layouts marked as published. The last three methods check register
 * numbers of declarations and definitions.
 */
#include "driver/shaders/vs/validator.h"

VsFault VsValidator::Version(uint32_t token) const {
  // Vertex shader versions 1.0 and 1.1, with major and minor number in the low two bytes.
  return token == 0xFFFE0100 || token == 0xFFFE0101 ? kVsFine : kVsWrongVersion;
}

VsFault VsValidator::Comment(uint32_t token) const {
  if (token & kParameterMark) return kVsWrongMark;
  return VsOpcodeOf(token) == kVsComment ? kVsFine : kVsWrongToken;
}

VsFault VsValidator::End(uint32_t token) const {
  constexpr uint32_t kPlace = 3;  // x and y
  if (token & kParameterMark) return kVsWrongMark;
  if (VsOpcodeOf(token) != kVsEnd) return kVsWrongToken;
  // The record covers the whole shader, so x and y may have been written by different statements.
  return (rasterizer_[kVsPosition] & kPlace) == kPlace ? kVsFine : kVsNoPosition;
}

VsFault VsValidator::Instruction(const VsInstruction& instruction) {
  const uint32_t* tokens = instruction.tokens;
  const VsOpcodeInfo& info = *instruction.info;
  const uint32_t opcode = VsOpcodeOf(*tokens);
  if (*tokens & kParameterMark) return kVsWrongMark;
  // An opcode without slots is refused, and the exact length guarantees that the tokens read below
  // exist.
  if (!info.slots || instruction.length != info.tokens) return kVsWrongStatement;

  bool relative = false, mixed = false;
  uint32_t last[3] = {};  // of each type; a parameter mark says that there was one
  for (uint32_t at = 2; at < instruction.length; ++at) {
    if (opcode == kVsMswizzle && at == 3) continue;  // selectors
    // This must come before `last` is indexed, as it limits the type to the three that array has
    // room for.
    if (VsFault fault = CheckSource(tokens[at])) return fault;
    const VsSource source(tokens[at], layout_);
    relative |= source.relative;
    if (source.type == kVsTemporary) continue;
    // The parameter mark keeps this from being zero, which stands for none seen. Reading c4 twice
    // is fine; c4 with c5, or with a relative c4, counts as mixed.
    const uint32_t named = tokens[at] & (kParameterMark | kRelativeMark | layout_.sourceNumbers);
    mixed |= last[source.type] && named != last[source.type];
    last[source.type] = named;
  }
  if (mixed && layout_.published) return kVsTooManyRegisters;

  if (instruction.HasDestination())
    if (VsFault fault = CheckDestination(tokens[1], opcode)) return fault;
  slots_ += info.slots;
  if (slots_ > layout_.slots) return kVsTooLong;

  // This macro loads a0.x itself, so its own relative source passes the check below, as do those
  // of later statements.
  if (opcode == kVsMindex) address_ |= 1;
  // Without a destination the token is 0, whose empty mask records nothing.
  const VsDestination destination(instruction.HasDestination() ? tokens[1] : 0);
  const uint32_t results = destination.writeMask & info.writable;
  // Checked before the results are recorded, or a statement reading its own unwritten target would
  // pass.
  if (layout_.published && !ReadsOnlyWritten(instruction, results)) return kVsReadBeforeWrite;
  if (relative && !address_) return kVsReadBeforeWrite;

  if (destination.type == kVsTemporary) temporaries_[destination.number] |= results;
  if (destination.type == kVsAddress) address_ |= results;
  if (destination.type == kVsRasterizer) rasterizer_[destination.number] |= results;
  return kVsFine;
}

VsFault VsValidator::CheckSource(uint32_t token) {
  const VsSource source(token, layout_);
  if (!(token & kParameterMark)) return kVsWrongMark;
  // Only no modifier and negation, 0 and 1, are accepted; copy propagation combines them on that
  // basis.
  if (source.modifier > 1) return kVsWrongModifier;
  if (source.type > kVsConstant) return kVsWrongType;
  if (!VsIsRegister(source)) return kVsWrongRegister;
  return layout_.published && source.relative && source.type != kVsConstant ? kVsWrongRelative : kVsFine;
}

VsFault VsValidator::CheckDestination(uint32_t token, uint32_t opcode) const {
  const VsDestination destination(token);
  if (!(token & kParameterMark)) return kVsWrongMark;
  // Number of registers for each type. A zero marks a type that can't be written.
  constexpr uint32_t kRegisters[8] = {kVsTemporaries, 0, 0, 1, 3, 2, 8, 0};
  if (!kRegisters[destination.type]) return kVsWrongType;
  if (destination.number >= kRegisters[destination.type]) return kVsWrongRegister;
  return destination.type == kVsAddress && opcode != kVsMov ? kVsWrongAddressLoad : kVsFine;
}

// Whether the components of temporaries that go into these result components have been written.
bool VsValidator::ReadsOnlyWritten(const VsInstruction& instruction, uint32_t results) const {
  uint32_t reads = 0;
  for (uint32_t i = 0; i < 4; ++i)
    if (results >> i & 1) reads |= instruction.info->reads[i];
  // Each source has four bits in `reads`, lowest first, so 0x11 means place x of both the first
  // and the second. The swizzle then tells the component: for r1.yyyy, place x needs r1.y.
  for (uint32_t at = 2; at < instruction.length; ++at, reads >>= 4) {
    const VsSource source(instruction.tokens[at], layout_);
    if (source.type != kVsTemporary) continue;
    for (uint32_t place = 0; place < 4; ++place)
      if (reads >> place & 1 && !(temporaries_[source.number] >> source.Selector(place) & 1)) return false;
  }
  return true;
}

// Whoever takes these numbers from a shader's records finds them in range.

VsFault CIrBuilderBase9::Declaration(const VsTokens& declaration) {
  // The number is in the low 11 bits and could reach 2047, so it needs this limit.
  return (declaration.tokens[2] & 0x7FF) < kVsInputs ? kVsFine : kVsWrongRegister;
}

VsFault CIrBuilderBase9::Definition(const VsTokens& definition) {
  return (definition.tokens[1] & 0x7FF) < kVsConstants ? kVsFine : kVsWrongRegister;
}

VsFault CIrBuilderBase9::BoolDefinition(const VsTokens& definition) {
  // Booleans are kept as one bit each in 32-bit masks, so 31 is the highest number.
  return (definition.tokens[1] & 0xFF) < 32 ? kVsFine : kVsWrongRegister;
}

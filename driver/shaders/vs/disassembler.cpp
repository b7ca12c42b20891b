/*
 * Prints a shader's tokens as assembler text for the kernel debugger, one call for each version,
 * comment, instruction or end. The token layout is used to decode sources, and the dump flag adds
 * the raw tokens. Without it, comments and the end print nothing. The calls return kVsFine
 * throughout, so even unknown registers are printed as errors and don't stop the listing.
 */
#include "driver/shaders/vs/disassembler.h"

void DebugTextPrintf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  EngDebugPrint("", format, arguments);
  va_end(arguments);
}

namespace {

void PrintDestination(uint32_t token) {
  // Indexed by the write mask, x in bit 0 to w in bit 3: mask 5 prints ".xz". A full mask prints
  // nothing.
  static constexpr const char* kMasks[] = {".*", ".x",  ".y",  ".xy",  ".z",  ".xz",  ".yz",  ".xyz",
                                           ".w", ".xw", ".yw", ".xyw", ".zw", ".xzw", ".yzw", ""};
  static constexpr const char* kRasterizer[] = {"oPos", "oFog", "oPts"};
  const VsDestination destination(token);
  switch (destination.type) {
    case kVsTemporary: DebugTextPrintf("r%d", destination.number); break;
    case kVsAddress: DebugTextPrintf("a%d", destination.number); break;
    case kVsRasterizer:
      if (destination.number <= kVsPointSize) DebugTextPrintf("%s", kRasterizer[destination.number]);
      break;
    case kVsAttribute: DebugTextPrintf("oD%d", destination.number); break;
    case kVsTexCoord: DebugTextPrintf("oT%d", destination.number); break;
    default: DebugTextPrintf("Error[%d]", destination.number);
  }
  DebugTextPrintf("%s", kMasks[destination.writeMask]);
}

}  // namespace

VsFault VsListing::Version(uint32_t token) const {
  if (dump_) DebugTextPrintf("%.8X    ; ", token);
  // 0xFFFE0101 prints as vs.1.1.
  if (token >> 16 == 0xFFFE) DebugTextPrintf("vs.%d.%d", token >> 8 & 0xFF, token & 0xFF);
  else DebugTextPrintf("?");
  DebugTextPrintf("\n");
  return kVsFine;
}

VsFault VsListing::Comment(const VsTokens& comment) const {
  if (!dump_) return kVsFine;
  DebugTextPrintf("%.8X    ; COMMENT\n", comment.tokens[0]);
  for (uint32_t at = 1; at < comment.length; ++at) {
    uint32_t text = comment.tokens[at];
    DebugTextPrintf("%.8X    ; ", text);
    // The text's first character is in the lowest byte: 0x44434241 prints "ABCD".
    for (int i = 0; i < 4; ++i, text >>= 8) {
      if ((text & 0xFF) >= ' ') DebugTextPrintf("%c", text & 0xFF);
      else DebugTextPrintf(".");
    }
    DebugTextPrintf("\n");
  }
  return kVsFine;
}

VsFault VsListing::Instruction(const VsInstruction& instruction) {
  // The number advances only in a dump, where it is printed.
  if (dump_) DebugTextPrintf("%.8X    ; (%d) ", instruction.tokens[0], number_++);
  DebugTextPrintf("%-8s", instruction.info->name);
  if (instruction.HasDestination()) PrintDestination(instruction.tokens[1]);
  // Token 0 is the opcode and token 1 the destination, so at most three sources follow.
  for (uint32_t at = 2; at < instruction.length && at <= 4; ++at) {
    DebugTextPrintf(", ");
    PrintSource(instruction.tokens[at]);
  }
  DebugTextPrintf("\n");
  for (uint32_t at = 1; dump_ && at < instruction.length; ++at) DebugTextPrintf("%.8X\n", instruction.tokens[at]);
  return kVsFine;
}

VsFault VsListing::End(uint32_t token) const {
  if (dump_) DebugTextPrintf("%.8X    ; FOOTER\n", token);
  return kVsFine;
}

void VsListing::PrintSource(uint32_t token) const {
  const VsSource source(token, layout_);
  if (source.modifier == 1) DebugTextPrintf("-");
  switch (source.type) {
    case kVsTemporary: DebugTextPrintf("r%d", source.number); break;
    case kVsInput: DebugTextPrintf("v%d", source.number); break;
    case kVsConstant: DebugTextPrintf(source.relative ? "c[a0.x + %d]" : "c%d", source.number); break;
    default: DebugTextPrintf("Error[%d]", source.number);
  }

  if (source.swizzle == kPlainSwizzle) return;
  static constexpr const char* kComponents[] = {"x", "y", "z", "w"};
  DebugTextPrintf(".");
  // Two bits for each place, so multiplying by 0x55 repeats one selector four times. 0xAA is 2 x
  // 0x55 and prints ".z" instead of ".zzzz".
  const bool one = source.swizzle == source.Selector(0) * 0x55;
  for (uint32_t place = 0; place < (one ? 1 : 4); ++place) DebugTextPrintf("%s", kComponents[source.Selector(place)]);
}

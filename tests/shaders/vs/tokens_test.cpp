// Streams come from applications: the first fault has its code, and nothing outside the stream is read.
#include "driver/shaders/vs/tokens.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "driver/shaders/vs/disassembler.h"
#include "driver/shaders/vs/validator.h"
#include "host/engine/engine.h"
#include "tests/shaders/vs/assembler.h"

namespace {

// Passes the decoded statement to CheckInstruction and ignores the raw token pointer, so a walk
// with this visitor gives a verdict and builds nothing.
struct Validator8 final : CValidatorVisitor {
  VsFault Instruction(const VsInstruction& instruction, uint8_t*) override { return CheckInstruction(instruction); }
};

// In memory that ends where the stream does.
VsFault Check8(const Tokens& stream) {
  // A vector can own spare capacity behind its last element, where a stray read would go
  // unnoticed; an array of exactly this size lets a memory checker catch it. Size 0 is legal for
  // new[], but the pointer must then not be read.
  std::unique_ptr<uint32_t[]> tokens(new uint32_t[stream.size()]);
  std::copy(stream.begin(), stream.end(), tokens.get());
  Validator8 visitor;
  uint8_t skipOptimise = 0;
  return WalkTokens8(visitor, tokens.get(), stream.size(), &skipOptimise);
}

VsFault Check9(const Tokens& stream) {
  std::unique_ptr<uint32_t[]> tokens(new uint32_t[stream.size()]);
  std::copy(stream.begin(), stream.end(), tokens.get());
  // Adds no handlers, so the verdict is that of CIrBuilderBase9 itself.
  struct Validator9 final : CIrBuilderBase9 {
  } visitor;
  return WalkTokens9(visitor, tokens.get(), stream.size());
}

// Follows the tested statement, because a stream that never writes oPos ends in kVsNoPosition and
// would hide that the statement was fine.
constexpr const char* kPosition = "mov oPos, v0";

}  // namespace

// Several rows take the first number beyond a range, such as r12, oT8 or v16. The layouts part on
// operands: two different inputs in one add pass the first and are too many for the second, while
// c0 twice in a mad counts once. Rows with two faults fix the order of the checks: for "add r99,
// v0, v1" the second layout reports the count before the register number.
TEST(VertexTokens, EachFaultHasItsCode) {
  const struct {
    const char* line;  // before the position is written
    VsFault by8, by9;
  } kCases[] = {
      {"nop", kVsFine, kVsFine},
      {"mov a0.x, c0", kVsFine, kVsFine},
      {"add a0.x, c0, c0", kVsWrongAddressLoad, kVsWrongAddressLoad},
      {"add r0, v0, v1", kVsFine, kVsTooManyRegisters},
      {"mad r0, c0, v1, c1", kVsFine, kVsTooManyRegisters},
      {"mad r0, c0, v1, c0", kVsFine, kVsFine},
      {"add r0, c3, c[a0.x + 3]", kVsReadBeforeWrite, kVsTooManyRegisters},
      {"mov r1, r0", kVsFine, kVsReadBeforeWrite},
      {"mov r0, c[a0.x + 3]", kVsReadBeforeWrite, kVsReadBeforeWrite},
      {"mov r12, v0", kVsWrongRegister, kVsWrongRegister},
      {"mov oT7, v0", kVsFine, kVsFine},
      {"mov oT8, v0", kVsWrongRegister, kVsWrongRegister},
      {"mov oD2, v0", kVsWrongRegister, kVsWrongRegister},
      {"mov a1.x, v0", kVsWrongRegister, kVsWrongRegister},
      {"mov r0, v16", kVsWrongRegister, kVsWrongRegister},
      {"mov r0, c255", kVsFine, kVsFine},
      {"mov r0, c256", kVsWrongRegister, kVsWrongRegister},
      {"mov r0, c2048", kVsWrongRegister, kVsFine},  // number bits differ
      {"mov r0, #90E42000", kVsReadBeforeWrite, kVsWrongRelative},
      {"mov r0, #98E40000", kVsWrongModifier, kVsFine},
      {"mov r0, #92E40000", kVsWrongModifier, kVsWrongModifier},
      {"mov r0, #B0E40000", kVsWrongType, kVsWrongType},
      {"mov c0, v0", kVsWrongType, kVsWrongType},
      {"mov #F00F0000, v0", kVsWrongType, kVsWrongType},
      {"mov r0", kVsWrongStatement, kVsWrongStatement},
      {"nop r0", kVsWrongStatement, kVsWrongStatement},
      {"mround r0, v0, v0", kVsFine, kVsWrongStatement},
      {"mswizzle r0, v0, #FFFFFFFF", kVsFine, kVsWrongStatement},
      // The first fault counts.
      {"mov r99, #F2E4FFFF", kVsWrongModifier, kVsWrongModifier},
      {"mov r99, #F0E4FFFF", kVsWrongType, kVsWrongType},
      {"add r99, v0, v1", kVsWrongRegister, kVsTooManyRegisters},
      {"add a0.x, r5, r5", kVsWrongAddressLoad, kVsWrongAddressLoad},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.line);
    const Tokens tokens = Assemble("vs.1.1", row.line, kPosition);
    EXPECT_EQ(Check8(tokens), row.by8);
    EXPECT_EQ(Check9(tokens), row.by9);
  }
}

TEST(VertexTokens, FaultsOfAStream) {
  // Compares the two walkers and returns the fault they should share, so one expectation covers
  // both layouts.
  const auto both = [](const Tokens& tokens) {
    const VsFault fault = Check8(tokens);
    EXPECT_EQ(Check9(tokens), fault);
    return fault;
  };
  const Tokens legal = Assemble("vs.1.0", kPosition);
  EXPECT_EQ(both(legal), kVsFine);
  // Takes each proper prefix, from the empty stream to the one that lacks just its end token.
  for (size_t length = 0; length < legal.size(); ++length)
    EXPECT_EQ(both(Tokens(legal.begin(), legal.begin() + length)), kVsCutShort) << length;
  // Version 2.0, a pixel shader's mark and zero; the rest of the stream stays legal, so the first
  // token alone causes the fault.
  for (uint32_t version : {0xFFFE0200u, 0xFFFF0101u, 0u}) {
    Tokens tokens = legal;
    tokens[0] = version;
    EXPECT_EQ(both(tokens), kVsWrongVersion);
  }
  // A write of x alone doesn't count as a position; with a matrix statement for y behind it, both
  // walkers accept the stream.
  EXPECT_EQ(both(Assemble("vs.1.1", "mov oPos.x, v0")), kVsNoPosition);
  EXPECT_EQ(both(Assemble("vs.1.1", "mov oPos.x, v0", "m3x2 oPos.y, v0, c0")), kVsFine);

  // A comment of three tokens, one that takes the end token with it, and one that reaches behind the end.
  EXPECT_EQ(both({0xFFFE0101, 0x2FFFE, 1, 2, kVsEnd}), kVsNoPosition);
  // The upper 16 bits count the tokens behind the mark. Three cover 1, 2 and kVsEnd, so the walk
  // reaches the end of the memory without having seen an end token; four would already lie
  // outside.
  EXPECT_EQ(both({0xFFFE0101, 0x3FFFE, 1, 2, kVsEnd}), kVsCutShort);
  EXPECT_EQ(both({0xFFFE0101, 0x4FFFE, 1, 2, kVsEnd}), kVsCutShort);
  // Bit 31 marks operand tokens. Here it is set on a comment, on the end token and on the opcode
  // of mov, where a statement should begin.
  EXPECT_EQ(both({0xFFFE0101, 0x8000FFFE, kVsEnd}), kVsWrongMark);
  EXPECT_EQ(both({0xFFFE0101, 0x8000FFFF}), kVsWrongMark);
  EXPECT_EQ(both({0xFFFE0101, 0x80000001, kVsEnd}), kVsWrongMark);
}

TEST(VertexTokens, ShadersAreAsLongAsTheirLayoutAllows) {
  // Fills all places with nops, puts the version over the first, and appends the position and the
  // end token. The stream then holds nops + 1 statements.
  const auto shader = [](uint32_t nops) {
    Tokens tokens(nops + 1, kVsNop);
    tokens[0] = 0xFFFE0101;
    const Tokens rest = Assemble(kPosition);
    tokens.insert(tokens.end(), rest.begin(), rest.end());
    return tokens;
  };
  // 127 nops and the mov make 128 statements, the most that this layout takes.
  EXPECT_EQ(Check9(shader(127)), kVsFine);
  EXPECT_EQ(Check9(shader(128)), kVsTooLong);
  // The same edge for the other layout: 32766 nops and the mov make 32767 statements.
  EXPECT_EQ(Check8(shader(32766)), kVsFine);
  EXPECT_EQ(Check8(shader(32767)), kVsTooLong);
}

// Components count, through swizzle, write mask and what the operation reads.
TEST(VertexTokens, ReadsOfUnwrittenComponents) {
  // What an operation reads can differ from its mask: dp3 needs x, y and z even for r1.x, rcp
  // without a swizzle takes w, and dst fills w from its second operand alone. For frc, x and y are
  // enough even under a full mask.
  const struct {
    const char* line;
    VsFault fault;
  } kCases[] = {
      {"mov r1.xy, r0", kVsFine},
      {"mov r1.xyz, r0", kVsReadBeforeWrite},
      {"mov r1, r0.xyxy", kVsFine},
      {"mov r1.x, r0.w", kVsReadBeforeWrite},
      {"rcp r1.x, r0", kVsReadBeforeWrite},
      {"rcp r1.x, r0.y", kVsFine},
      {"dp3 r1.x, r0, r0", kVsReadBeforeWrite},
      {"dst r1.y, v0, r0", kVsFine},
      {"dst r1.w, v0, r0", kVsReadBeforeWrite},
      {"dst r1.w, r0, v0", kVsFine},
      {"mad r1.x, v0, v0, r0.z", kVsReadBeforeWrite},
      {"frc r1, r0", kVsFine},
  };
  for (const auto& row : kCases)
    EXPECT_EQ(Check9(Assemble("vs.1.1", "mov r0.xy, v0", row.line, kPosition)), row.fault) << row.line;
}

// Other parts of the driver index arrays with these numbers.
TEST(VertexTokens, NumbersOfDeclarationsAndConstants) {
  const struct {
    const char* line;
    VsFault fault;
  } kCases[] = {
      {"dcl 0 0, v15", kVsFine},         {"dcl 0 0, v16", kVsWrongRegister},
      {"def c255, 1, 2, 3, 4", kVsFine}, {"def c256, 1, 2, 3, 4", kVsWrongRegister},
      {"defb b31, 1", kVsFine},          {"defb b32, 1", kVsWrongRegister},
  };
  for (const auto& row : kCases) {
    const Tokens tokens = Assemble("vs.1.1", row.line, kPosition);
    EXPECT_EQ(Check9(tokens), row.fault) << row.line;
    // Cuts off the last token of the statement. With the version in front, def has seven tokens up
    // to there and the others four, so 6 and 3 remain. Rows with a wrong register must also report
    // the cut, which means that the length is checked before the number.
    const size_t statement = tokens[1] == kVsDef ? 6 : 3;
    EXPECT_EQ(Check9(Tokens(tokens.begin(), tokens.begin() + statement)), kVsCutShort) << row.line;
  }
}

TEST(VertexTokens, Listings) {
  std::string text;
  // The listings go into this local string, so the pointer has to be cleared before the string
  // dies.
  host::machine.debugger = &text;
  // Lists the stream with both disassemblers and expects the same text. The first listing is
  // copied because both write to the same string.
  const auto list = [&](const Tokens& tokens, bool dump) {
    text.clear();
    uint8_t skipOptimise;
    CShaderDisasm8 by8(dump);
    WalkTokens8(by8, tokens.data(), tokens.size(), &skipOptimise);
    const std::string first = text;
    text.clear();
    CShaderDisasm9 by9(dump);
    WalkTokens9(by9, tokens.data(), tokens.size());
    EXPECT_EQ(text, first);
    return text;
  };

  EXPECT_EQ(list(Assemble("vs.1.1", "nop", "mov a0.x, v0.w", "mad r10.xzw, -c[a0.x + 5], r1.xxyy, v2.z",
                          "mov oPts.x, c7", "mov #E0000004, v1", "mov #F00F0004, #F0E40009", "mov oPos, v0"),
                 false),
            "vs.1.1\n"
            "nop     \n"
            "mov     a0.x, v0.w\n"
            "mad     r10.xzw, -c[a0.x + 5], r1.xxyy, v2.z\n"
            "mov     oPts.x, c7\n"
            "mov     oT4.*, v1\n"
            "mov     Error[4], Error[9]\n"
            "mov     oPos, v0\n");
  // Comment bytes appear from the lowest up, with dots for unprintable ones: 0x64636261 reads
  // "abcd". An unknown opcode still takes a number, comments take none, and the walk goes on to
  // the end.
  EXPECT_EQ(list({0xFFFF0101, 0x2FFFE, 0x64636261, 0x0A650102, 77, 0x800F0001, kVsNop, kVsEnd}, true),
            "FFFF0101    ; ?\n"
            "0002FFFE    ; COMMENT\n"
            "64636261    ; abcd\n"
            "0A650102    ; ..e.\n"
            "0000004D    ; (1) ???     r1\n"
            "800F0001\n"
            "00000000    ; (2) nop     \n"
            "0000FFFF    ; FOOTER\n");
  host::machine.debugger = nullptr;
}

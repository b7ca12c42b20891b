/*
 * Holds what is known about each opcode and cuts token streams into statements. The rows are
 * spread into tables indexed by opcode at compile time, one table for each layout, so a lookup is
 * a bounds check and an access. Walk does what both layouts share: version, comments and end.
 * Other statements go to a function that the two entry points supply, which measures the statement
 * and calls the visitor. The first fault stops the walk and is returned.
 */
#include "driver/shaders/vs/tokens.h"

namespace {

struct Row {
  VsOpcode opcode;
  VsOpcodeInfo8 info;
};

// In the masks of read components, each hexadecimal digit stands for one source, the lowest for
// the first. For mad, 0x111 says that x of the result needs x of all three sources; for dst, 0x080
// says that w needs only w of the second.
constexpr Row kRows[] = {
    {kVsNop, {{"nop", 1, 1, 0x0, {0x000, 0x000, 0x000, 0x000}}, 0}},
    {kVsMov, {{"mov", 1, 3, 0xF, {0x011, 0x022, 0x044, 0x088}}, 0}},
    {kVsAdd, {{"add", 1, 4, 0xF, {0x011, 0x022, 0x044, 0x088}}, 2}},
    {kVsSub, {{"sub", 1, 4, 0xF, {0x011, 0x022, 0x044, 0x088}}, 2}},
    {kVsMad, {{"mad", 1, 5, 0xF, {0x111, 0x222, 0x444, 0x888}}, 3}},
    {kVsMul, {{"mul", 1, 4, 0xF, {0x011, 0x022, 0x044, 0x088}}, 2}},
    {kVsRcp, {{"rcp", 1, 3, 0xF, {0x008, 0x008, 0x008, 0x008}}, 0}},
    {kVsRsq, {{"rsq", 1, 3, 0xF, {0x008, 0x008, 0x008, 0x008}}, 0}},
    {kVsDp3, {{"dp3", 1, 4, 0xF, {0x077, 0x077, 0x077, 0x077}}, 2}},
    {kVsDp4, {{"dp4", 1, 4, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 2}},
    {kVsMin, {{"min", 1, 4, 0xF, {0x011, 0x022, 0x044, 0x088}}, 2}},
    {kVsMax, {{"max", 1, 4, 0xF, {0x011, 0x022, 0x044, 0x088}}, 2}},
    {kVsSlt, {{"slt", 1, 4, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 2}},
    {kVsSge, {{"sge", 1, 4, 0xF, {0x011, 0x022, 0x044, 0x088}}, 2}},
    {kVsExp, {{"exp", 12, 3, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 0}},
    {kVsLog, {{"log", 12, 3, 0xF, {0x008, 0x008, 0x008, 0x008}}, 0}},
    {kVsLit, {{"lit", 1, 3, 0xF, {0x000, 0x003, 0x083, 0x000}}, 0}},
    {kVsDst, {{"dst", 1, 4, 0xF, {0x000, 0x022, 0x004, 0x080}}, 2}},
    {kVsFrc, {{"frc", 3, 3, 0x3, {0x001, 0x002, 0x000, 0x000}}, 0}},
    {kVsM4x4, {{"m4x4", 4, 4, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 2}},
    {kVsM4x3, {{"m4x3", 3, 4, 0x7, {0x0FF, 0x0FF, 0x0FF, 0x000}}, 2}},
    {kVsM3x4, {{"m3x4", 4, 4, 0xF, {0x077, 0x077, 0x077, 0x077}}, 2}},
    {kVsM3x3, {{"m3x3", 3, 4, 0x7, {0x077, 0x077, 0x077, 0x000}}, 2}},
    {kVsM3x2, {{"m3x2", 2, 4, 0x3, {0x077, 0x077, 0x000, 0x000}}, 2}},
    {kVsExpp, {{"expp", 1, 3, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 0}},
    {kVsLogp, {{"logp", 1, 3, 0xF, {0x008, 0x008, 0x008, 0x008}}, 0}},
    {kVsMpow, {{"mpow", 1, 4, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 2}},
    {kVsMclamp, {{"mclamp", 1, 5, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 3}},
    {kVsMcross, {{"mcross", 1, 4, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 2}},
    {kVsMround, {{"mround", 1, 4, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 0}},
    {kVsMfloor, {{"mfloor", 1, 3, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 0}},
    {kVsMinsert, {{"minsert", 1, 3, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 0}},
    {kVsMextract, {{"mextract", 1, 3, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 0}},
    {kVsMswizzle, {{"mswizzle", 1, 4, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 2}},
    {kVsMwrmask, {{"mwrmask", 1, 3, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 0}},
    {kVsMlog, {{"mlog", 1, 3, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 0}},
    {kVsMexp, {{"mexp", 1, 3, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 0}},
    {kVsMmult, {{"mmult", 1, 4, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 2}},
    {kVsMfrac, {{"mfrac", 1, 3, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 0}},
    {kVsMindex, {{"mindex", 1, 5, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 0}},
    {kVsMdp3, {{"mdp3", 1, 4, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x0FF}}, 2}},
};

// The DirectX 9 layout has no macros, and these rows of its own.
constexpr uint32_t kOpcodes8 = 100, kOpcodes9 = 80;
struct Row9 {
  VsOpcode opcode;
  VsOpcodeInfo info;
};
// The matrix rows accept a full write mask although the missing components read nothing;
// VsStatement takes those out of the mask later.
constexpr Row9 kRows9[] = {
    {kVsSlt, {"slt", 1, 4, 0xF, {0x011, 0x022, 0x044, 0x088}}},
    {kVsExp, {"exp", 10, 3, 0xF, {0x008, 0x008, 0x008, 0x008}}},
    {kVsLog, {"log", 10, 3, 0xF, {0x008, 0x008, 0x008, 0x008}}},
    {kVsM4x3, {"m4x3", 3, 4, 0xF, {0x0FF, 0x0FF, 0x0FF, 0x000}}},
    {kVsM3x3, {"m3x3", 3, 4, 0xF, {0x077, 0x077, 0x077, 0x000}}},
    {kVsM3x2, {"m3x2", 2, 4, 0xF, {0x077, 0x077, 0x000, 0x000}}},
    {kVsExpp, {"expp", 1, 3, 0xF, {0x008, 0x008, 0x008, 0x008}}},
};

constexpr VsOpcodeInfo kUnknown = {"???", 0, 0, 0, {}};

struct Index8 {
  consteval Index8() {
    for (VsOpcodeInfo8& info : rows) info = {kUnknown, 0};
    for (const Row& row : kRows) rows[row.opcode] = row.info;
  }
  VsOpcodeInfo8 rows[kOpcodes8];
};

struct Index9 {
  consteval Index9() {
    for (VsOpcodeInfo& info : rows) info = kUnknown;
    // Rows from kOpcodes9 on, the macros, are passed over silently. The layout's own rows must
    // come last, since they replace common ones such as slt.
    for (const Row& row : kRows)
      if (row.opcode < kOpcodes9) rows[row.opcode] = row.info;
    for (const Row9& row : kRows9) rows[row.opcode] = row.info;
  }
  VsOpcodeInfo rows[kOpcodes9];
};

constexpr Index8 kIndex8;
constexpr Index9 kIndex9;
constexpr VsOpcodeInfo8 kUnknown8 = {kUnknown, 0};

// 0 when the parameters reach the end of the stream: nothing could follow then.
uint32_t InstructionLength(const uint32_t* statement, uint32_t room) {
  // Counts the first token and the marked ones behind it: a mov with two parameters gives 3 if
  // another token follows. The count isn't compared with the opcode's row; that is left to the
  // visitor.
  uint32_t length = 1;
  while (length < room && statement[length] & kParameterMark) ++length;
  return length < room ? length : 0;
}

// What the layouts have in common. `other` takes a statement that is none of these; it may reach `room` tokens far, and
// says how far it did.
template <class Visitor, class Other>
VsFault Walk(Visitor& visitor, const uint32_t* tokens, uint32_t count, Other other) {
  // The first token is taken as the version whatever it holds, and tokens behind the end token
  // aren't looked at. Running out of tokens is a fault even after whole statements, so an empty
  // stream is cut short, too.
  for (uint32_t at = 0; at < count;) {
    const uint32_t* statement = tokens + at;
    const uint32_t room = count - at;
    uint32_t length = 1;
    VsFault fault;
    if (at == 0) {
      fault = visitor.Version(*statement);
    } else if (VsOpcodeOf(*statement) == kVsEnd) {
      return visitor.End(*statement);
    } else if (VsOpcodeOf(*statement) == kVsComment) {
      // Bits 16 to 30 count the tokens behind the first: 0x0004FFFE is a comment of 5 tokens. Its
      // content is skipped without a look at marks.
      length = (*statement >> 16 & 0x7FFF) + 1;
      if (length > room) return kVsCutShort;
      fault = visitor.Comment({statement, length});
    } else {
      fault = other(statement, room, &length);
    }
    if (fault) return fault;
    at += length;
  }
  return kVsCutShort;
}

}  // namespace

// Never null: opcodes beyond the table get the unknown row. The rows are static, so the pointers
// stay valid.
const VsOpcodeInfo8* OpcodeInfo8(uint32_t opcode) { return opcode < kOpcodes8 ? &kIndex8.rows[opcode] : &kUnknown8; }
const VsOpcodeInfo* OpcodeInfo9(uint32_t opcode) { return opcode < kOpcodes9 ? &kIndex9.rows[opcode] : &kUnknown; }

VsFault WalkTokens8(CShaderVisitor& visitor, const uint32_t* tokens, uint32_t count, uint8_t* skipOptimise) {
  return Walk(visitor, tokens, count, [&](const uint32_t* statement, uint32_t room, uint32_t* length) {
    *length = InstructionLength(statement, room);
    if (!*length) return kVsCutShort;
    return visitor.Instruction({{statement, *length}, OpcodeInfo8(VsOpcodeOf(*statement))}, skipOptimise);
  });
}

VsFault WalkTokens9(CShaderVisitor9& visitor, const uint32_t* tokens, uint32_t count) {
  return Walk(visitor, tokens, count, [&](const uint32_t* statement, uint32_t room, uint32_t* length) {
    const uint32_t opcode = VsOpcodeOf(*statement);
    // Definitions have fixed lengths because their values are plain data, where the top bit is no
    // mark. In a def, 1.0 (0x3F800000) would end the count early, while -1.0 (0xBF800000) would
    // look like a parameter.
    if (opcode != kVsDcl && opcode != kVsDef && opcode != kVsDefb) {
      *length = InstructionLength(statement, room);
      if (!*length) return kVsCutShort;
      return visitor.Instruction({{statement, *length}, OpcodeInfo9(opcode)});
    }
    *length = opcode == kVsDef ? 6 : 3;
    // Checked before the record is made, so that a visitor can read all its tokens.
    if (*length > room) return kVsCutShort;
    const VsTokens record = {statement, *length};
    return opcode == kVsDcl   ? visitor.Declaration(record)
           : opcode == kVsDef ? visitor.Definition(record)
                              : visitor.BoolDefinition(record);
  });
}

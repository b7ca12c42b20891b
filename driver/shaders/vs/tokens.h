// Token streams of vertex shaders, versions 1.0 and 1.1, in two layouts: the one of DirectX 9 also carries declarations
// and constants. A walker cuts a stream into statements and hands each to a visitor.
#pragma once

#include "driver/core/memory.h"

// ---- Tokens --------------------------------------------------------------------------------------------------------

inline constexpr uint32_t kParameterMark = 0x80000000;  // on every token of a statement but the first
inline constexpr uint32_t kRelativeMark = 0x2000;       // on a source: a0.x is added to its number
inline constexpr uint32_t kPlainSwizzle = 0xE4;

enum VsOpcode : uint32_t {
  kVsNop = 0,
  kVsMov = 1,
  kVsAdd = 2,
  kVsSub = 3,
  kVsMad = 4,
  kVsMul = 5,
  kVsRcp = 6,
  kVsRsq = 7,
  kVsDp3 = 8,
  kVsDp4 = 9,
  kVsMin = 10,
  kVsMax = 11,
  kVsSlt = 12,
  kVsSge = 13,
  kVsExp = 14,
  kVsLog = 15,
  kVsLit = 16,
  kVsDst = 17,
  kVsFrc = 19,
  kVsM4x4 = 20,
  kVsM4x3 = 21,
  kVsM3x4 = 22,
  kVsM3x3 = 23,
  kVsM3x2 = 24,
  kVsDcl = 31,
  kVsDefb = 47,
  kVsExpp = 78,
  kVsLogp = 79,
  kVsDef = 81,
  // Macros of the shaders that the driver's own clients generate.
  kVsMpow = 85,
  kVsMclamp = 86,
  kVsMcross = 87,
  kVsMround = 88,
  kVsMfloor = 89,
  kVsMinsert = 90,
  kVsMextract = 91,
  kVsMswizzle = 92,
  kVsMwrmask = 93,
  kVsMlog = 94,
  kVsMexp = 95,
  kVsMmult = 96,
  kVsMfrac = 97,
  kVsMindex = 98,
  kVsMdp3 = 99,
  kVsComment = 0xFFFE,
  kVsEnd = 0xFFFF,
};

enum VsRegisterType : uint32_t {
  kVsTemporary, kVsInput, kVsConstant, kVsAddress, kVsRasterizer, kVsAttribute, kVsTexCoord,
};
enum VsRasterizerOutput : uint32_t { kVsPosition, kVsFog, kVsPointSize };

constexpr uint32_t VsOpcodeOf(uint32_t token) { return token & 0xFFFF; }
constexpr VsRegisterType VsTypeOf(uint32_t token) { return static_cast<VsRegisterType>(token >> 28 & 7); }

struct VsDestination {
  explicit constexpr VsDestination(uint32_t token)
      : type(VsTypeOf(token)), number(token & 0xFF), writeMask(token >> 16 & 0xF) {}

  VsRegisterType type;
  uint32_t number;
  uint32_t writeMask;  // x = bit 0
};

// What the layouts read differently.
struct VsTokenLayout {
  uint32_t sourceNumbers;  // bits of a source that hold its number
  uint32_t modifiers;
  uint32_t slots;          // engine instructions that a shader may cost
  bool published;          // shaders keep to the published limits of registers in a statement, and read what they wrote
};
inline constexpr VsTokenLayout kVsLayout8 = {0x1FFF, 0xF, 32767, false};
inline constexpr VsTokenLayout kVsLayout9 = {0x7FF, 0x7, 128, true};

struct VsSource {
  constexpr VsSource(uint32_t token, const VsTokenLayout& layout)
      : type(VsTypeOf(token)),
        number(token & layout.sourceNumbers),
        modifier(token >> 24 & layout.modifiers),
        swizzle(token >> 16 & 0xFF),
        relative(token & kRelativeMark) {}

  // The component that ends up in place 0 (x) to 3 (w).
  constexpr uint32_t Selector(uint32_t place) const { return swizzle >> 2 * place & 3; }

  VsRegisterType type;
  uint32_t number;
  uint32_t modifier;  // 0 none, 1 negate
  uint32_t swizzle;
  bool relative;
};

inline constexpr uint32_t kVsTemporaries = 12, kVsInputs = 16, kVsConstants = 256;

// Whether a source of type 0 to 2 exists.
constexpr bool VsIsRegister(const VsSource& source) {
  constexpr uint32_t kRegisters[] = {kVsTemporaries, kVsInputs, kVsConstants};
  return source.number < kRegisters[source.type];
}

// ---- Opcodes -------------------------------------------------------------------------------------------------------

struct VsOpcodeInfo {
  const char* name;
  uint8_t slots;     // engine instructions that a statement costs; 0: there is no such opcode
  uint8_t tokens;    // the instruction token included
  uint8_t writable;  // components that it can write
  uint16_t reads[4]; // for each result component: those of the first source in bits 0-3, of the second in 4-7, ...
};
struct VsOpcodeInfo8 : VsOpcodeInfo {
  uint32_t copyClass;  // how many sources compete for the engine's one constant and one input; 0: never more than one
};

// An opcode that the layout doesn't know gets a row named "???".
const VsOpcodeInfo8* OpcodeInfo8(uint32_t opcode);
const VsOpcodeInfo* OpcodeInfo9(uint32_t opcode);

// ---- Statements and who looks at them ------------------------------------------------------------------------------

struct VsTokens {
  const uint32_t* tokens;
  uint32_t length;
};
struct VsInstruction : VsTokens {
  bool HasDestination() const { return length >= 2; }
  const VsOpcodeInfo* info;
};

// What is wrong with a stream.
enum VsFault : uint32_t {
  kVsFine = 0,
  kVsCutShort = 1,        // a statement or the stream has no end
  kVsWrongToken = 2,
  kVsWrongVersion = 3,
  kVsWrongStatement = 4,  // unknown opcode, or not its number of tokens
  kVsWrongMark = 5,       // parameter mark where none belongs, or none where one does
  kVsWrongType = 6,
  kVsWrongRegister = 7,
  kVsWrongRelative = 8,
  kVsWrongModifier = 9,
  kVsWrongAddressLoad = 10,
  kVsTooLong = 11,
  kVsTooManyRegisters = 12,  // more than one constant or more than one input in one statement
  kVsNoPosition = 13,
  kVsReadBeforeWrite = 14,
  kVsNoMemory = 15,  // nothing is wrong with the stream
};

// The first answer other than kVsFine ends the walk. Visitors live on the stack of a walk's caller.
class CShaderVisitor {
 public:
  virtual VsFault Version(uint32_t token) = 0;
  virtual VsFault Comment(const VsTokens& comment) = 0;
  virtual VsFault Instruction(const VsInstruction& instruction, uint8_t* skipOptimise) = 0;
  virtual VsFault End(uint32_t token) = 0;

 protected:
  ~CShaderVisitor() = default;
};

class CShaderVisitor9 {
 public:
  virtual VsFault Version(uint32_t) { return kVsFine; }
  virtual VsFault Comment(const VsTokens&) { return kVsFine; }
  virtual VsFault Instruction(const VsInstruction&) { return kVsFine; }
  virtual VsFault End(uint32_t) { return kVsFine; }
  virtual VsFault Declaration(const VsTokens&) { return kVsFine; }
  virtual VsFault Definition(const VsTokens&) { return kVsFine; }
  virtual VsFault BoolDefinition(const VsTokens&) { return kVsFine; }

 protected:
  ~CShaderVisitor9() = default;
};

// kVsFine when the stream ended with its end token and no visit found a fault. `count` is in tokens. Instructions of
// the DirectX 8 layout can set *skipOptimise.
VsFault WalkTokens8(CShaderVisitor& visitor, const uint32_t* tokens, uint32_t count, uint8_t* skipOptimise);
VsFault WalkTokens9(CShaderVisitor9& visitor, const uint32_t* tokens, uint32_t count);

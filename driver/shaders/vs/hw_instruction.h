// The vertex engine's instructions, and the descriptors that they are encoded from.
#pragma once

#include "platform/ddi.h"

// Each instruction issues one operation of unit 0 (vectors) and one of unit 1 (scalars and moves).
struct HwInstruction {
  uint32_t words[3];
};
static_assert(sizeof(HwInstruction) == 12);

// Nothing on either unit: every slot of an image, and the start of every encoding.
inline constexpr HwInstruction kHwTemplate = {{0x00080200, 0x00440000, 0xB01A21A2}};
// The same for control operations, which are unit-0 opcodes below kHwFirstOpcode.
inline constexpr HwInstruction kHwSpecialTemplate = {{0x00000200, 0x00040000, 0x00000000}};
inline constexpr uint32_t kHwFirstOpcode = 96;
inline constexpr uint32_t kHwControlEnd = 41;

enum HwFile : uint32_t {
  kHwTemporary,  // 16 for each of the three vertices; a shader has r0 to r11
  kHwInput,
  kHwOutput,
  kHwConstant,
  kHwScratch,  // scratch 0 also holds the fog value
  kHwAddress,  // register 1 is the shader's a0, register 0 belongs to the driver and is never written
  kHwFiles = 10
};
inline constexpr uint32_t kHwTemporaries = 16;
inline constexpr uint32_t kHwOutputs = 12;
inline constexpr uint32_t kHwScratches = 2;
inline constexpr uint32_t kHwAddresses = 2;
inline constexpr uint32_t kHwDirectConstants = 128;  // the others are reached relatively

// Temporaries with a meaning of their own.
inline constexpr uint32_t kHwScreenPosition = 7;  // what the epilogue leaves; below 12, so shaders use it before
inline constexpr uint32_t kHwPosition = 14;       // the shader's oPos
inline constexpr uint32_t kHwPointSize = 15;      // the shader's oPts

enum HwOutputRegister : uint32_t {
  kHwOutPosition,
  kHwOutColour,             // two of them
  kHwOutTexcoord = 3,       // eight of them
  kHwOutBackColour = 7,     // two of them, while surfaces are lit on both sides; also texture coordinates 4 and 5
  kHwOutPointSquare = 9,    // also texture coordinates 6
  kHwOutClipDepthFog = 10,  // x clip code, z depth offset, w fog; also texture coordinates 7
  kHwOutShaderPosition = 11,
};

// Selectors of a swizzle. The last two work on the component of their own place; only the fixed sequences use them.
enum HwSelector : uint32_t { kSelX, kSelY, kSelZ, kSelW, kSelZero, kSelOne, kSelNegated, kSelMagnitude };

constexpr uint32_t HwSwizzle(uint32_t x, uint32_t y, uint32_t z, uint32_t w) { return x | y << 3 | z << 6 | w << 9; }
constexpr uint32_t HwSwizzle(uint32_t all) { return all * 0x249; }
constexpr uint32_t HwSelectorOf(uint32_t swizzle, uint32_t component) { return swizzle >> 3 * component & 7; }
inline constexpr uint32_t kHwIdentity = HwSwizzle(kSelX, kSelY, kSelZ, kSelW);
static_assert(kHwIdentity == 1672);

inline constexpr uint32_t kMaskX = 1, kMaskY = 2, kMaskZ = 4, kMaskW = 8, kMaskAll = 15;

// Operations by unit x 256 + opcode. a, b and c are the sources.
enum HwOperation : uint32_t {
  kHwNothing0 = 96,
  kHwMin = 97,
  kHwMax = 98,
  kHwLess = 99,               // a < b
  kHwGreaterEqualSwap = 100,  // b >= a
  kHwLessSwap = 101,          // b < a
  kHwGreaterEqual = 102,      // a >= b
  kHwClipCode = 109,          // the clip code of the source register
  kHwAdd = 113,
  kHwSubtract = 115,
  kHwMultiply = 117,
  kHwMultiplyAdd = 118,
  kHwDot4 = 119,
  kHwDot3 = 120,
  kHwClipNext = 121,   // one more bit of the clip code: a . b < 0
  kHwClipFirst = 122,
  kHwDivide = 137,     // b / a.w
  kHwDivideRoot = 138, // b / sqrt(a.w)
  kHwReciprocalW = 139,
  kHwExp = 145,
  kHwLog = 146,
  kHwPower = 147,      // z = a.y to the power b.w

  kHwNothing1 = 256,
  kHwMove = 256 + 1,
  kHwFraction = 256 + 4,
  kHwFloor = 256 + 5,
  kHwFogMove = 256 + 7,
  kHwLoadAddress = 256 + 9,
  kHwReciprocal = 256 + 12,
  kHwReciprocalRoot = 256 + 13,
  kHwLit = 256 + 14,
};
inline constexpr uint32_t kHwOperations = 512;

// What GetProperty calls written outputs: a bit for each, and bit 31 for w of output 10, where the fog value travels.
constexpr uint32_t HwOutputFlags(uint32_t output, uint32_t writeMask) {
  if (output != kHwOutClipDepthFog) return 1u << output;
  return (writeMask & ~kMaskW ? 1u << output : 0) | (writeMask & kMaskW ? 1u << 31 : 0);
}

struct HwOpcodeRow;

struct HwSource {
  bool used = false;
  uint32_t file = kHwTemporary;
  uint32_t reg = 0;
  bool negate = false;
  uint32_t swizzle = kHwIdentity;
  bool relative = false;  // only constants
};

// An address component that relative operands add to their number. An instruction has one.
struct HwAddressForm {
  uint32_t select, component;
};
inline constexpr HwAddressForm kByShaderAddress = {1, 0};      // c[a0.x + n] below c128
inline constexpr HwAddressForm kByShaderAddressHigh = {1, 1};  // from c128 on: a0.y is a0.x + 128
inline constexpr HwAddressForm kByCoordinateSlots = {0, 0};    // slots 0, 4, 8 and 12 hold texture coordinates
inline constexpr HwAddressForm kByDriverConstants = {0, 1};
inline constexpr HwAddressForm kByHighConstants = {0, 2};      // c128 to c255
inline constexpr HwAddressForm kByPipelineConstants = {0,
                                                       3};  // c224 on: lights, materials and matrices without a shader

enum HwDriverConstant : uint32_t {
  kDrvViewportScale = 0,
  kDrvViewportOffset = 1,
  kDrvClipPlanes = 12,  // six of them
  kDrvPointDefault = 18,
  kDrvPointSquare = 19,
  kDrvGuardBand = 20,
  kDrvHighAddress = 21,  // x is 128.0, the rest the eye vector
  kDrvTableFog = 22,     // x scales a distance, w is added
  kDrvDepth = 24,
  kDrvExpFirst = 25,  // coefficients of the series
  kDrvExpSecond = 26,
  kDrvTexcoordScale = 25,  // two of them, each for two sets
  kDrvDepthBytes = 27,     // two of them
  kDrvTexcoordSets = 31,
};

// One operation for one unit. The defaults are what HwInstrDescInit sets.
struct HwInstrDesc {
  uint32_t flags = 1;  // bit 0: runs for all three vertices
  const HwOpcodeRow* row = nullptr;  // by HwInstrDescFinalise, like the other fields marked *
  bool valid = false;                // *
  uint32_t opcode = kHwFirstOpcode;
  uint32_t unit = 0;
  bool hasDest = false;  // *
  uint32_t destFile = kHwTemporary;
  uint32_t destReg = 0;
  uint32_t writeMask = 0;
  bool destFlag = false;     // the destination is a constant reached relatively
  uint32_t sourceCount = 0;  // *
  HwSource sources[3];       // `used` *
  bool usesAddress = false;  // *
  uint32_t addressSelect = kByShaderAddress.select;
  uint32_t addressComponent = kByShaderAddress.component;

  constexpr void SetOperation(uint32_t operation) {
    unit = operation >> 8;
    opcode = operation & 0xFF;
  }
  constexpr void SetAddress(HwAddressForm form) {
    addressSelect = form.select;
    addressComponent = form.component;
  }
};

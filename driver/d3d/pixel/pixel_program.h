// A pixel program: up to four texture units and the stages of the combiner. It is made of the operations of texture
// stages, of a shader, or of an OpenGL program's description. What depends on the bound textures is added by each draw.
#pragma once

#include "driver/d3d/pixel/shader_parser.h"
#include "driver/d3d/pixel/stage_state.h"
#include "driver/state/texture_stages.h"

// The engine's numbers.
enum UnitKind : uint8_t {
  kUnitSamples = 0,
  kUnitSamplesLuminance = 1,  // and bump offsets with it
  kUnitCoordinates = 2,       // hands them on as a colour
  kUnitKills = 3,
  kUnitMoved = 4,  // by the offsets of another unit
  kUnitByProduct = 5,
  kUnitRow = 8,
  kUnitProduct = 9,
  kUnitThreeProducts = 10,
  kUnitByThreeProducts = 11,
  kUnitByTwoProducts = 12,
  kUnitReflected = 13,
  kUnitDepth = 14,
  kUnitByAlphaRed = 16,
  kUnitByGreenBlue = 17,
  kUnitByColour = 19,
};
constexpr bool UnitReadsTexture(UnitKind kind) {
  constexpr uint32_t kWithout = 1u << kUnitCoordinates | 1u << kUnitKills | 1u << kUnitRow | 1u << kUnitProduct |
                                1u << kUnitThreeProducts | 1u << kUnitDepth;
  return !(kWithout >> kind & 1);
}

struct PixelTexUnit {
  UnitKind kind;
  uint8_t stage;      // whose texture, sampler and coordinates it takes
  uint8_t bumpStage;  // whose matrix and luminance
  uint8_t pipe;       // the combiner's register that gets its texel
  uint8_t sourceCount;
  uint8_t sources[3];  // earlier units, the one that gives a texel first
  uint8_t users;       // a bit for each unit that reads this one
  bool isReadByStages;
  uint8_t mapped;       // CombinerChannels that a stage maps otherwise than by taking or negating them
  bool isSourceSigned;  // whatever the texture is
  bool hasLuminance;
  bool takesDiffuseAlpha;  // the vertex's alpha, when the texture has none
  bool hasEye;
  uint8_t eye;  // constant
  bool hasOffsets;  // of its own; else those of the bump stage
  int16_t offsets[4];

  // Its texel has to arrive in the combiner. Luminance is worked out there.
  bool ReachesCombiner() const { return isReadByStages || kind == kUnitSamplesLuminance; }
  bool operator==(const PixelTexUnit&) const = default;
};

// Registers of the combiner. Up to 3 they belong to texture units.
enum CombinerRegister : uint8_t {
  kRegisterCurrent = 4,
  kRegisterTemporary = 5,
  kRegisterZero = 13,
  kRegisterConstant0 = 14,
  kRegisterDiffuse = 16,
  kRegisterSpecular = 17,
};
// How an operand is read: 15 x - 1 and so on.
enum CombinerMapping : uint8_t {
  kMapPlain = 0,
  kMapNegated = 1,
  kMapBiased = 2,
  kMapBiasedNegated = 3,
  kMapSigned = 4,
  kMapSignedNegated = 5,
  kMapComplement = 15,
};
// (A - B) x C + B, of which bits leave parts out. The result is multiplied by the scale's code.
enum CombinerOperation : uint16_t {
  kCombineMultiply = 0,         // A C
  kCombineTake = 0x400,         // A
  kCombineSubtract = 0x600,     // A - B
  kCombineMultiplyAdd = 0x800,  // A C + B
  kCombineMix = 0xA00,          // (A - B) C + B
  kCombineAdd = 0xC00,          // A + B
  kCombineDot3 = 0x1000,        // A and C
  kCombineDot4 = 0x2000,
  kCombineChooseByHalf = 0x4C00,  // A > 0.5 ? B : C
  kCombineChooseBySign = 0x7C00,  // A >= 0 ? B : C
};

struct CombinerOperand {
  uint8_t reg;
  uint8_t mapping = kMapPlain;
  uint8_t component = 0;  // 0 every its own, 1 blue, 2 green, 3 red, 4 alpha
  bool isTexel = false;   // the texel itself: no stage has written to the register
};

enum CombinerChannels : uint8_t { kColourChannels = 1, kAlphaChannel = 2 };

// The words of a register pair, and which of the three operands are texels.
struct CombinerHalf {
  uint32_t input = 0x80, output = 0x400400;  // hands on what the stage before has made
  uint8_t texels = 0;

  uint32_t Register(uint32_t operand) const { return input >> (5 + 9 * operand) & 31; }
  uint32_t Mapping(uint32_t operand) const { return input >> (10 + 9 * operand) & 15; }
  uint32_t Component(uint32_t operand) const { return output >> 3 * operand & 7; }
  uint32_t Operation() const { return output & 0x7E00; }
  uint32_t Target() const { return output >> 20 & 15; }
  bool Reads(uint32_t operand) const {
    const uint32_t operation = Operation();
    if (operand == 0 || operation >= 0x4000) return true;
    return operand == 1 ? (operation & 0xA00) != 0 : !(operation & 0x400);
  }
  // Which CombinerChannels it takes from an operand.
  uint32_t Channels(uint32_t operand, bool isAlpha) const {
    const uint32_t component = Component(operand), operation = Operation();
    if (!component && operation == kCombineDot4) return kColourChannels | kAlphaChannel;
    return (component ? component == 4 : isAlpha && operation != kCombineDot3) ? kAlphaChannel : kColourChannels;
  }
  void SetRegister(uint32_t operand, uint32_t reg) {
    input = (input & ~(31u << (5 + 9 * operand))) | reg << (5 + 9 * operand);
  }
  void SetMapping(uint32_t operand, uint32_t mapping) {
    input = (input & ~(15u << (10 + 9 * operand))) | mapping << (10 + 9 * operand);
  }
  void SetComponent(uint32_t operand, uint32_t component) {
    output = (output & ~(7u << 3 * operand)) | component << 3 * operand;
  }
};
struct CombinerResult {
  uint8_t reg, scale;
  bool saturates;
};
CombinerHalf MakeCombinerHalf(CombinerOperation operation, const CombinerOperand (&operands)[3], CombinerResult result);

// A stage has two constants of its own, each of whose four numbers comes from one of these places.
enum ConstantPlace : uint8_t {
  kPlaceShader = 0,   // + 4 x constant + component
  kPlaceFactor = 4 * kPixelConstants,  // + 4 x texture stage + component
  kPlaceLuminance = kPlaceFactor + 4 * kTextureStages,  // + 2 x texture stage: scale; then offset
  kPlaceZero = kPlaceLuminance + 2 * kTextureStages,
  // What takes depths out of texels: a byte of a channel's ten bits; the next byte's part of one, a little more than
  // that, and its part of ten bits.
  kPlaceOne,
  kPlaceByte,
  kPlaceNextByte,
  kPlaceMoreOfNext,
  kPlaceWholeNext,
  kPlaceLeast,
};
struct PixelCombinerStage {
  CombinerHalf colour, alpha;
  uint8_t constantCount = 0;
  uint8_t constants[2][4] = {};  // ConstantPlace of x, y, z, w
};

// Makes one stage of the colours of one and the alpha of another. FALSE: one stage can't hold their constants.
BOOL JoinHalves(PixelCombinerStage* stage, const PixelCombinerStage& colour, const PixelCombinerStage& alpha);
// Each stage of a shader may need two of the combiner's, and a draw adds some for its textures.
inline constexpr uint32_t kProgramStages = 2 * kPsStages, kMostPixelStages = kProgramStages + 6 * kStages + 2;
// Computes colours and alpha of different stages together. FALSE: there are still more than the combiner has.
BOOL MergeStages(PixelCombinerStage* stages, uint32_t* count);

struct CPixelProgram : DevObject {
  bool isValid = false;
  bool isFixed = false;  // from texture stages
  bool isLinked = false;  // units read others
  uint8_t unitCount = 0, stageCount = 0;
  PixelTexUnit units[kStages] = {};
  PixelCombinerStage stages[kProgramStages] = {};
  // What the last draws made of the stages, for the kinds of textures that they had. 0: none yet.
  uint32_t madeFor = 0;
  bool hasRoom = false;  // the combiner has enough stages for them
  bool readsDiffuse = false, readsSpecular = false;
  uint8_t madeCount = 0;
  PixelCombinerStage made[kSamplers];
  uint32_t constantsRead = 0;  // of the application's, a bit for each
  uint32_t eyes = 0;           // of them: directions to the eye
  uint32_t defined = 0;        // constants that the shader brings along
  float definitions[kPixelConstants][4] = {};
};

// What texture stages say about their program, up to the first one that ends them.
struct FixedProgramKey {
  struct Stage {
    StageOperation colour, alpha;
    uint32_t result;

    bool operator==(const Stage&) const = default;
  };
  FixedProgramKey() = default;
  explicit FixedProgramKey(const D3dStateShadow& state);
  bool operator==(const FixedProgramKey& other) const;

  uint32_t count = ~0u;  // no state has so many
  Stage stages[kApplicationStages];
};

// All answer isValid. `runtime` is the context's: below 4 some operations don't exist.
BOOL PixelProgramBuildFixed(CPixelProgram* program, const FixedProgramKey& all, uint32_t runtime);
BOOL PixelProgramBuildFromShader(CPixelProgram* program, const PixelShader& shader);
BOOL PixelProgramBuildFromDesc(CPixelProgram* program, const CombinerProgramDesc& description);
// The last step for every program: gives each unit a pipe that it can use on this chip.
void PixelProgramAssign(CPixelProgram* program, uint32_t chipWord);

// ---- Parts of the building ------------------------------------------------------------------------------------------

// One half of a texture stage, after operations and arguments that don't exist were taken out.
struct StageArguments {
  uint32_t unitRegister;          // of its texture
  uint32_t result;                // D3DTA_CURRENT or D3DTA_TEMP
  bool hasCurrent, hasTemporary;  // an earlier stage has written them
};
inline constexpr uint32_t kOperationLegacyModulate = 27;  // for alpha: the texture's, or the vertex's where it has none
bool OperationPasses(uint32_t operation, bool isAlpha);   // leaves the colour as it is
bool OperationReads(const StageOperation& operation, bool isAlpha, uint32_t argument);
CombinerHalf CombinerHalfFromOp(const StageOperation& operation, bool isAlpha, const StageArguments& arguments);

// What a shader's texture registers are in the combiner. `colours` and `alphas`: a bit for each that still holds what
// its unit has read.
struct TextureRegisters {
  uint8_t registers[kPsTextures];
  uint32_t colours, alphas;
};
// A half that does nothing is null. FALSE: one stage can't hold the constants of both.
BOOL CombinerStageFromNodes(PixelCombinerStage* stage, const PsHalf* colour, const PsHalf* alpha,
                            const TextureRegisters& textures);

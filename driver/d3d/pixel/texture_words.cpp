// The registers of texture units.
#include <algorithm>
#include <array>

#include "driver/core/chip_revision.h"
#include "driver/d3d/pixel/texture_units.h"
#include "driver/surface/texture_set.h"

namespace {

// How a unit forms the place in its texture, by its kind and the texture's shape. An odd mode also divides by the
// fourth coordinate.
constexpr uint8_t kNoMode = 0xFF, kNeverDivides = 0x80;
struct Modes {
  uint8_t modes[4];
};  // flat, cube, volume, table
// The low three bits are the mode that goes into the control word. kNeverDivides is no part of it:
// TexUnitEmit strips it and then leaves out the projection bit, which otherwise turns the 4 of a
// flat sample into 5. kNoMode makes TexUnitEmit refuse the shape. kUnitRow ends there too, because
// a row takes its mode from its owner.
constexpr Modes ModesOf(UnitKind kind) {
  constexpr uint8_t kHandOn = 3 | kNeverDivides, kByTexel = kNeverDivides;
  switch (kind) {
    case kUnitSamples:
    case kUnitSamplesLuminance: return {{4, 6, 6, 4}};
    case kUnitCoordinates:
    case kUnitKills: return {{kHandOn, kHandOn, kHandOn, kHandOn}};
    case kUnitMoved: return {{4, kNoMode, kNoMode, 4}};
    case kUnitByProduct:
    case kUnitByTwoProducts: return {{6, kNoMode, kNoMode, 6}};
    case kUnitProduct:
    case kUnitThreeProducts:
    case kUnitDepth: return {{6, 6, 6, 6}};
    case kUnitByThreeProducts: return {{6, 6, 6, kNoMode}};
    case kUnitReflected: return {{kHandOn, kHandOn, kHandOn, kNoMode}};
    case kUnitByAlphaRed:
    case kUnitByGreenBlue: return {{kByTexel, kNoMode, kNoMode, kByTexel}};
    case kUnitByColour: return {{kByTexel, kByTexel, kByTexel, kNoMode}};
    default: return {{kNoMode, kNoMode, kNoMode, kNoMode}};
  }
}

constexpr uint32_t kMipNearest = 1u << 6, kMipMask = 3u << 6;  // of the filter word
// Numbers above 5 have no entry in either table, so FilterWord caps whatever it looks up.
constexpr uint8_t kFilterCodes[] = {0, 0, 2, 3, 2, 2}, kMipCodes[] = {0, 1, 2, 2, 2, 2};
// Indexed by Direct3D's address mode: wrap (1) gives 0, mirror (2) gives 4, clamp (3) gives 1 and
// border (4) gives 7. From kOwnBorder up, TexUnitSetSampling also fills in a border colour.
constexpr uint8_t kAddressCodes[] = {0, 0, 4, 1, 7, 5, 6, 6};
constexpr uint32_t kClamped = 1, kOwnBorder = 6;  // of these

uint32_t FilterWord(const StageShadow& stage, uint32_t override, UnitTexture::Class shape) {
  const uint32_t most = stage.sampler.anisotropy == 2 ? 5 : 2;
  const bool isSolid = shape == UnitTexture::kCube || shape == UnitTexture::kVolume;
  // A byte of the override up to 5 replaces the stage's filter and isn't held to `most`; a greater
  // one leaves the stage's in force. Cubes and volumes stop at linear even then: a minifying
  // filter forced to 3 is code 3 for a flat texture, but min(3, 2) and so code 2 for a cube.
  auto filter = [&](uint32_t set, uint32_t byte) {
    const uint32_t forced = override >> 8 * byte & 0xFF;
    const uint32_t value = forced <= 5 ? forced : std::min<uint32_t>(set, most);
    return isSolid ? std::min<uint32_t>(value, D3DTEXF_LINEAR) : value;
  };
  return uint32_t{kFilterCodes[filter(stage.sampler.minify, 0)]} |
         uint32_t{kFilterCodes[filter(stage.sampler.magnify, 1)]} << 3 |
         uint32_t{kMipCodes[filter(stage.sampler.mip, 2)]} << 6;
}

// In sixteenths. Only what makes textures coarser keeps its fraction.
uint32_t LevelBias(const StageShadow& stage) {
  // Below 0 the fraction is cut off towards 0, so -1.5 becomes -1. A NaN fails every comparison
  // here and ends as 0.
  float bias = stage.levelBias;
  if (bias > 4)
    bias = 4;
  else if (!(bias > 0))
    bias = bias >= -4 ? static_cast<float>(static_cast<int32_t>(bias)) : bias < -4 ? -4.0f : 0.0f;
  // The field has nine bits with a sign and counts from -4: a bias of 0.5 without adjustment gives
  // -3.5 * 16 = -56, which is 0x1C8.
  return static_cast<uint32_t>(static_cast<int32_t>((bias + stage.levelBiasAdjustment - 4) * 16)) & 0x1FF;
}

// An offset of 1 is the brightest texel, which lies a little below it.
uint32_t BumpWord(float entry, const UnitTexture& offsets) {
  // The result is signed, with eleven bits of fraction. An entry of 1 with unsigned offsets of
  // eight bits gives 256 / 255 * 2048, rounded to 0x808.
  constexpr float kFiveBits = 16.0f / 15, kSevenBits = 128.0f / 127, kEightBits = 256.0f / 255;
  constexpr uint32_t kFormatOfFiveBits = 45;
  entry *= offsets.layout.Format() == kFormatOfFiveBits ? kFiveBits : offsets.IsSigned() ? kSevenBits : kEightBits;
  if (entry >= 16) return 0x7FFF;
  if (entry <= -16) return 0x8000;
  // A NaN passes both limits above and has no value as an integer, so it has to be caught before
  // the conversion.
  if (!(entry == entry)) return 0;
  const auto value = static_cast<int32_t>(entry * 2048 + 0.5f);
  // Rounding can lift an entry just below 16 to 0x8000, which would read as -16.
  return (value > 0x7FFF ? 0x7FFF : static_cast<uint32_t>(value)) & 0xFFFF;
}

// Of OpenGL programs, in sixteenths.
uint32_t LevelLimits(const StageShadow& stage) {
  // The clamp to 15 keeps each limit within its byte: 15 * 16 is 240.
  const auto sixteenths = [](float level) { return static_cast<uint32_t>(std::clamp(level, 0.0f, 15.0f) * 16); };
  const float first = static_cast<float>(stage.firstLevel);
  const float least = first + std::max(0.0f, stage.minLevel);
  const float most = std::min(static_cast<float>(stage.lastLevel), first + stage.maxLevel);
  // Taking the greater one keeps the range from turning round when maxLevel lies below minLevel. A
  // first level of 1, a minLevel of 0.5 and a last level of 8 give 24 and 128, if maxLevel doesn't
  // cut in earlier.
  return sixteenths(least) << 16 | sixteenths(std::max(least, most)) << 24;
}

// What each of a client's coordinates is made from.
uint32_t SourcesOf(const StageShadow& stage) {
  constexpr auto kSources = [] {
    std::array<uint8_t, 16> sources = {};  // others are the vertex's
    sources[kObjectPlane] = kFromObject;
    sources[kEyePlane] = kFromEye;
    sources[kSphereMap] = kFromSphere;
    sources[kReflectionMap] = kFromReflection;
    sources[kNormalMap] = kFromNormal;
    return sources;
  }();
  uint32_t sources = 0;
  // Bits 0-3 tell which coordinates are generated, and the four bits from 4 + 4 * i tell how.
  for (uint32_t i = 0; i < 4; ++i)
    if (stage.coordinateSources >> i & 1)
      sources |= uint32_t{kSources[stage.coordinateSources >> (4 + 4 * i) & 15]} << 4 * i;
  return sources;
}

// Users without their texture are left out, since TexUnitEmit turns those into units that only
// make black.
uint32_t PipesOfUsers(const CPixelProgram& program, const PixelTexUnit& unit, const UnitTexture* textures) {
  uint32_t pipes = 0;
  for (uint32_t k = 0; k < program.unitCount; ++k)
    if (unit.users >> k & 1 && !textures[k].isMissing) pipes |= 1u << program.units[k].pipe;
  return pipes;
}

}  // namespace

void TexUnitSetSampling(const CPixelProgram& program, uint32_t number, const D3dStateShadow& state,
                        const UnitTexture& texture, StageRecord* words) {
  const PixelTexUnit& unit = program.units[number];
  const StageShadow& stage = state.stages[unit.stage];
  const SamplerWord sampler = stage.sampler;
  const UnitTexture::Class shape = texture.Shape();

  words->levels = 0x1000 | FilterWord(stage, state.filterOverride, shape) | LevelBias(stage) << 16;
  // Bytes of depths can't be mixed.
  constexpr uint32_t kMixes = 0x3F;
  if (texture.IsDepth()) words->levels &= ~kMixes;
  const uint32_t firstLevel = std::min<uint32_t>(stage.firstLevel, 15);
  uint32_t lastLevel = 15;
  if (firstLevel && !(words->levels & kMipMask)) {
    // Without a filter between levels the engine takes the first of all.
    words->levels |= kMipNearest;
    // The filter just added could otherwise move on to smaller levels. With a first level of 2,
    // both limits are now 2.
    lastLevel = firstLevel;
  }

  uint32_t modes[3] = {kAddressCodes[sampler.addressU], kAddressCodes[sampler.addressV],
                       kAddressCodes[sampler.addressW]};
  if (shape == UnitTexture::kCube) {
    constexpr uint32_t kHasBorder = 1u << 22;
    // The sampler's address modes don't count for cubes. Only the texture's own layout decides.
    modes[0] = modes[1] = modes[2] = texture.layout.widthFormat & kHasBorder ? kOwnBorder : kClamped;
  }
  // What shaders do with coordinates alone is no matter of the sampler's.
  if (!program.isFixed && !UnitReadsTexture(unit.kind) && unit.kind != kUnitRow)
    modes[0] = modes[1] = modes[2] = unit.kind == kUnitCoordinates || unit.kind == kUnitDepth ? kClamped : 0;
  words->wrap = modes[0] | modes[1] << 3 | modes[2] << 6 | state.flags.Wrap(sampler.coordinateIndex) << 11 |
                firstLevel << 20 | lastLevel << 28;
  // These limits take the whole upper half. Bits 20-23 and 28-31 still hold whole levels, now with
  // sixteenths below them.
  if (stage.limitsLevels) words->wrap = (words->wrap & 0xFFFF) | LevelLimits(stage);
  words->border = 0;
  const bool hasBorder = modes[0] >= kOwnBorder || modes[1] >= kOwnBorder || modes[2] >= kOwnBorder;
  // The colour is encoded in the texture's format, which comes from the view; without a view the
  // border stays 0.
  if (hasBorder && texture.view) FormatEncodeColor(texture.view->format, &words->border, stage.border);
}

// The shape is checked before anything is written, so after FALSE the words and inputs are as the
// caller left them.
BOOL TexUnitEmit(const CPixelProgram& program, uint32_t number, const D3dStateShadow& state,
                 const UnitTexture* textures, uint32_t chipWord, StageRecord* words, StageInputs* inputs) {
  const PixelTexUnit& unit = program.units[number];
  const UnitTexture& texture = textures[number];
  const StageShadow& stage = state.stages[unit.stage];
  const SamplerWord sampler = stage.sampler;
  const UnitTexture::Class shape = texture.Shape();
  const bool isLater = IsLaterChip(chipWord);

  // There may be no depth to write. And the sums of no products are black, with an alpha of 1.
  const bool isIdle = unit.kind == kUnitDepth && state.depthFacts && !state.depthFacts->view;
  // ModesOf takes every shape for both of these replacements, so neither a missing texture nor an
  // idle depth unit leads to FALSE.
  const UnitKind kind = texture.isMissing ? kUnitThreeProducts : isIdle ? kUnitProduct : unit.kind;
  // A row works for the unit that takes the whole matrix.
  const uint32_t owner = kind == kUnitRow ? 31 - static_cast<uint32_t>(__builtin_clz(unit.users | 1u)) : number;
  // The owner is the highest unit among the row's users: users of 0b1000 make it unit 3. Its kind
  // and the shape of its texture decide, not the row's own.
  const uint8_t mode = ModesOf(owner == number ? kind : program.units[owner].kind).modes[textures[owner].Shape()];
  if (mode == kNoMode) return FALSE;

  const uint32_t wrap = state.flags.Wrap(sampler.coordinateIndex);
  const bool isLuminanceRead = kind == kUnitSamplesLuminance && !isLater && texture.record->traits.texelKind == 8;
  bool isSourceSigned = false;
  if (unit.sourceCount) {
    const UnitTexture& source = textures[unit.sources[0]];
    isSourceSigned = unit.isSourceSigned || source.IsSigned();
  }

  constexpr uint32_t kReadsSigned = 1u << 24, kReadsWide = 1u << 25, kWideSigned = 58;
  *words = {};
  // A projected flat sample in pipe 2 that reaches the combiner and has no users gets 0x50104,
  // with its kind added from bit 19 on.
  words->control = 1u << unit.pipe | (PipesOfUsers(program, unit, textures) & 14) << 8 |
                   uint32_t{unit.ReachesCombiner()} << 8 |
                   ((mode & 7u) | (mode & kNeverDivides ? 0 : sampler.isProjected)) << 16 |
                   uint32_t{kind == kUnitSamplesLuminance && !isLuminanceRead ? kUnitSamples : kind} << 19;
  constexpr uint32_t kEarlyDepth = 1u << 28, kChipsWithEarlyDepth = 0x3C0;
  // An idle depth unit has become kUnitProduct by now and doesn't get this bit.
  if (kind == kUnitDepth && chipWord & kChipsWithEarlyDepth) words->control |= kEarlyDepth;
  if (isSourceSigned) {
    words->control |= kReadsSigned;
    if (textures[unit.sources[0]].layout.Format() == kWideSigned) words->control |= kReadsWide;
  }

  TexUnitSetSampling(program, number, state, texture, words);

  words->key = 0xFFFFFFFF;
  if (texture.view && texture.view->hasColourKey && texture.record->traits.colourKey &&
      (state.flags.colourKey || state.flags.colourKeyBlend)) {
    TexUnitSetKey(words, texture.view->format, texture.view->colourKey);
    // This has to follow TexUnitSetSampling, which assigns the whole of wrap and would wipe the
    // bit out.
    words->wrap |= uint32_t{state.flags.colourKeyBlend} << 10;
  }

  if (unit.kind == kUnitMoved) {
    const float(&matrix)[4] = state.stages[unit.bumpStage].bump.matrix;
    const UnitTexture& offsets = textures[unit.sources[0]];
    const auto entry = [&](uint32_t i) {
      // Offsets of the program are used as they are, without the scaling of BumpWord. The cast
      // keeps the sign of a negative one out of the entry in the upper half.
      return unit.hasOffsets ? uint16_t(unit.offsets[i]) : BumpWord(matrix[i], offsets);
    };
    words->coordinates = entry(0) | entry(1) << 16;
    words->auxiliary = entry(2) | entry(3) << 16;
  }

  words->address = texture.layout.placement;
  words->widthFormat = texture.layout.widthFormat;
  words->heightDepth = texture.layout.heightDepth;

  *inputs = {};
  inputs->texture = texture.view;
  inputs->word.coordinateSet = unit.stage;
  inputs->word.coordinateIndex = sampler.coordinateIndex;
  inputs->word.wrap = wrap;
  inputs->word.transformCount = std::min<uint32_t>(sampler.transformCount, 4);
  inputs->word.isProjected = sampler.isProjected;
  inputs->word.isCube = unit.kind <= kUnitSamplesLuminance && shape == UnitTexture::kCube;
  // One source for all coordinates is repeated in each group of four bits: 2 becomes 0x2222.
  inputs->word.sources = stage.coordinateSources & 15 ? SourcesOf(stage) : sampler.coordinateSource * 0x1111u;
  if (inputs->word.isCube) {
    // This is the number of bits in the width, and | 1 keeps the count defined for 0. A width of
    // 256 has nine bits and gives 32 / 512; from eleven bits on the scale stays at 32 / 2048.
    const uint32_t k = 32 - static_cast<uint32_t>(__builtin_clz(texture.layout.Width() | 1));
    inputs->levelScale = 32.0f / static_cast<float>(1u << std::min<uint32_t>(k, 11));
  }
  return TRUE;
}

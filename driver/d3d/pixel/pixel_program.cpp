/*
 * Turns Direct3D texture stages, a parsed shader or an OpenGL client's description into one
 * CPixelProgram of texture units and combiner stages. Each builder resets the program, adds units
 * in order, links them to the earlier units they read, and makes stages whose operands name the
 * units' registers. For shaders and descriptions, a pair of bit masks follows which registers
 * still hold texels that no stage has overwritten. PixelProgramFinalise comes last and sets
 * isValid, so a builder that gives up early leaves a program that can't be drawn. Until
 * PixelProgramAssign runs, a unit's register equals its index.
 */
#include "driver/d3d/pixel/pixel_program.h"

#include <iterator>

namespace {

// The arrays keep their old contents: the zeroed counts say what is in use, and AddUnit clears
// each unit it hands out. Setting madeFor to 0 drops the stages that draws made from the old
// program.
void PixelProgramReset(CPixelProgram* program, bool isFixed) {
  program->isValid = false;
  program->isFixed = isFixed;
  program->isLinked = false;
  program->unitCount = program->stageCount = 0;
  program->constantsRead = program->eyes = program->defined = 0;
  program->madeFor = 0;
}

// Units fill the array in order, and each starts with its own index as pipe. Null means that all
// kStages units are taken. The fixed builder overwrites bumpStage for a unit that another stage's
// texture moves.
PixelTexUnit* AddUnit(CPixelProgram* program, UnitKind kind, uint32_t stage) {
  if (program->unitCount == kStages) return nullptr;
  PixelTexUnit* unit = &program->units[program->unitCount];
  *unit = {};
  unit->kind = kind;
  unit->stage = unit->bumpStage = static_cast<uint8_t>(stage);
  unit->pipe = program->unitCount++;
  return unit;
}

// Writes the link on both sides. When unit 1 reads unit 0, units[1] gets source 0 and
// units[0].users gains 1 << 1 = 2. The source has to exist already, and a unit has room for three.
void Link(CPixelProgram* program, PixelTexUnit* unit, uint32_t source) {
  program->isLinked = true;
  unit->sources[unit->sourceCount++] = static_cast<uint8_t>(source);
  program->units[source].users |= static_cast<uint8_t>(1u << (unit - program->units));
}

// Notes who reads what.
void PixelProgramFinalise(CPixelProgram* program) {
  uint32_t readWhole = 0;  // units whose colours and alpha go through one mapping
  for (uint32_t k = 0; k < program->stageCount; ++k) {
    const PixelCombinerStage& stage = program->stages[k];
    for (const CombinerHalf* half : {&stage.colour, &stage.alpha}) {
      for (uint32_t i = 0; i < 3; ++i) {
        if (!(half->texels >> i & 1)) continue;
        // The register serves as the unit's index here, so this has to run before
        // PixelProgramAssign may hand out other pipes.
        PixelTexUnit& unit = program->units[half->Register(i)];
        const uint32_t channels = half->Channels(i, half == &stage.alpha);
        unit.isReadByStages = true;
        // A plain or negated read of a signed texel can be corrected at a draw by changing the
        // operand's mapping. Other mappings can't, so their channels are noted for a stage that
        // rewrites the register.
        if (half->Mapping(i) > kMapNegated) unit.mapped |= static_cast<uint8_t>(channels);
        if (channels == (kColourChannels | kAlphaChannel)) readWhole |= 1u << half->Register(i);
      }
    }
    // Four places make one constant: place 9 is component 1 of constant 2, as 9 / 4 = 2. Places
    // from kPlaceFactor on belong to other values and set no bit.
    for (uint32_t i = 0; i < stage.constantCount; ++i)
      for (uint8_t place : stage.constants[i])
        if (place < kPlaceFactor) program->constantsRead |= 1u << place / 4;
  }
  for (uint32_t k = 0; k < program->unitCount; ++k) {
    PixelTexUnit& unit = program->units[k];
    // One mapping can't take converted colours together with raw alpha. If either part gets
    // rewritten, by a mapping or for luminance, both have to be.
    if (readWhole >> k & 1 && (unit.mapped || unit.hasLuminance)) unit.mapped = kColourChannels | kAlphaChannel;
  }
  // The eye's constants are read for the vertex side and not by a stage. Without this line a
  // change to them would go unnoticed in CSelection::UpdateConstants.
  program->constantsRead |= program->eyes;
  program->isValid = true;
}

// ---- Texture stages -------------------------------------------------------------------------------------------------

// What doesn't exist counts as nothing.
StageOperation Known(const StageOperation& set, uint32_t runtime) {
  constexpr uint32_t kModifiers = D3DTA_COMPLEMENT | D3DTA_ALPHAREPLICATE;
  StageOperation known = set;
  // Below 4 the operations end before D3DTOP_MULTIPLYADD, with 27 as an extra. From 4 on they end
  // at D3DTOP_LERP, so 27 is unknown there and becomes 0.
  const bool isKnown = runtime < 4 ? known.operation < D3DTOP_MULTIPLYADD || known.operation == kOperationLegacyModulate
                                   : known.operation <= D3DTOP_LERP;
  if (!isKnown) known.operation = 0;
  // An argument with an unknown source or a stray bit becomes 0, which is D3DTA_DIFFUSE without
  // modifiers.
  for (uint32_t& argument : known.arguments)
    if ((argument & D3DTA_SELECTMASK) > D3DTA_TEMP || argument & ~(D3DTA_SELECTMASK | kModifiers)) argument = 0;
  return known;
}

}  // namespace

FixedProgramKey::FixedProgramKey(const D3dStateShadow& state) : count(0) {
  // Stops at the first stage that is disabled, or that has the texture as arguments[1] while none
  // is bound. The check of count keeps the copy within the key's array if the state has more
  // entries.
  for (const StageShadow& set : state.stages) {
    if (count == kApplicationStages || set.colour.operation == D3DTOP_DISABLE) return;
    if (!set.texture.handle && set.colour.arguments[1] == D3DTA_TEXTURE) return;
    stages[count++] = {set.colour, set.alpha, set.result};
  }
}

// The constructor leaves the stages from count on unset, so they mustn't be compared.
bool FixedProgramKey::operator==(const FixedProgramKey& other) const {
  if (count != other.count) return false;
  for (uint32_t s = 0; s < count; ++s)
    if (stages[s] != other.stages[s]) return false;
  return true;
}

// A bump stage makes no combiner stage; it is remembered until the next stage. With
// D3DTOP_BUMPENVMAP in stage 0 and a modulated texture in stage 1, unit 0 samples stage 0, unit 1
// is kUnitMoved with stage 1 and bumpStage 0, and a single combiner stage results.
BOOL PixelProgramBuildFixed(CPixelProgram* program, const FixedProgramKey& all, uint32_t runtime) {
  PixelProgramReset(program, true);
  bool hasCurrent = false, hasTemporary = false;
  int32_t bumpStage = -1;  // whose texture moves the next one
  uint32_t bumpOperation = 0;
  for (uint32_t s = 0; s < all.count; ++s) {
    const FixedProgramKey::Stage& set = all.stages[s];
    const StageOperation colour = Known(set.colour, runtime);
    if (colour.operation == D3DTOP_BUMPENVMAP || colour.operation == D3DTOP_BUMPENVMAPLUMINANCE) {
      bumpStage = static_cast<int32_t>(s);
      bumpOperation = colour.operation;
      continue;
    }
    StageOperation alpha = Known(set.alpha, runtime);
    // A dot product of the colours fills alpha too and replaces alpha's own operation. One that is
    // set for alpha alone becomes 0, like an unknown operation.
    if (colour.operation == D3DTOP_DOTPRODUCT3)
      alpha = colour;
    else if (alpha.operation == D3DTOP_DOTPRODUCT3)
      alpha.operation = 0;

    // Offsets serve the very next stage. They are dropped here even if it turns out to read no
    // texture.
    const int32_t offsets = bumpStage;
    bumpStage = -1;
    if (OperationPasses(colour.operation, false) && OperationPasses(alpha.operation, true)) continue;
    if (OperationReads(colour, false, D3DTA_TEXTURE) || OperationReads(alpha, true, D3DTA_TEXTURE)) {
      const bool hasLuminance = offsets >= 0 && bumpOperation == D3DTOP_BUMPENVMAPLUMINANCE;
      // The unit that fetches the offsets is added first, so its index is the count before that.
      const uint32_t source = program->unitCount;
      if (offsets >= 0 &&
          !AddUnit(program, hasLuminance ? kUnitSamplesLuminance : kUnitSamples, static_cast<uint32_t>(offsets)))
        return FALSE;
      PixelTexUnit* unit = AddUnit(program, offsets >= 0 ? kUnitMoved : kUnitSamples, s);
      if (!unit) return FALSE;
      unit->takesDiffuseAlpha = alpha.operation == kOperationLegacyModulate;
      if (offsets >= 0) {
        unit->bumpStage = static_cast<uint8_t>(offsets);
        unit->hasLuminance = hasLuminance;
        Link(program, unit, source);
      }
    }

    const uint32_t result = set.result == D3DTA_TEMP ? D3DTA_TEMP : D3DTA_CURRENT;
    // The last unit belongs to this stage if the stage reads a texture. Otherwise the number is a
    // leftover, or wraps around when there are no units, and no argument uses it.
    const StageArguments arguments = {program->unitCount - 1u, result, hasCurrent, hasTemporary};
    PixelCombinerStage& stage = program->stages[program->stageCount++];
    stage = {};
    stage.colour = CombinerHalfFromOp(colour, false, arguments);
    stage.alpha = CombinerHalfFromOp(alpha, true, arguments);
    if (OperationReads(colour, false, D3DTA_TFACTOR) || OperationReads(alpha, true, D3DTA_TFACTOR)) {
      stage.constantCount = 1;
      // The place goes by the application's stage s. Skipped stages make it differ from the
      // combiner's stageCount.
      for (uint32_t i = 0; i < 4; ++i) stage.constants[0][i] = static_cast<uint8_t>(kPlaceFactor + 4 * s + i);
    }
    (result == D3DTA_TEMP ? hasTemporary : hasCurrent) = true;
  }

  // No stage has written the current colour: there were none, they passed it on, or they wrote to
  // the temporary register. A single stage with an empty operation then replaces everything,
  // without units.
  if (!hasCurrent) {
    program->unitCount = 0;
    program->stageCount = 1;
    program->stages[0] = {};
    const StageArguments arguments = {0, D3DTA_CURRENT, false, false};
    program->stages[0].colour = program->stages[0].alpha = CombinerHalfFromOp({}, false, arguments);
  }
  PixelProgramFinalise(program);
  return TRUE;
}

// ---- Shaders --------------------------------------------------------------------------------------------------------

namespace {

UnitKind KindOf(uint32_t opcode) {
  switch (opcode) {
    case D3DSIO_TEXCOORD: return kUnitCoordinates;
    case D3DSIO_TEXKILL: return kUnitKills;
    case D3DSIO_TEXBEM:
    case D3DSIO_TEXBEML: return kUnitMoved;
    case D3DSIO_TEXREG2AR: return kUnitByAlphaRed;
    case D3DSIO_TEXREG2GB: return kUnitByGreenBlue;
    case D3DSIO_TEXREG2RGB: return kUnitByColour;
    case D3DSIO_TEXM3x2PAD:
    case D3DSIO_TEXM3x3PAD: return kUnitRow;
    case D3DSIO_TEXM3x2TEX: return kUnitByTwoProducts;
    case D3DSIO_TEXM3x2DEPTH: return kUnitDepth;
    case D3DSIO_TEXM3x3TEX: return kUnitByThreeProducts;
    case D3DSIO_TEXM3x3SPEC:
    case D3DSIO_TEXM3x3VSPEC: return kUnitReflected;
    case D3DSIO_TEXM3x3: return kUnitThreeProducts;
    case D3DSIO_TEXDP3: return kUnitProduct;
    case D3DSIO_TEXDP3TEX: return kUnitByProduct;
    default: return kUnitSamples;
  }
}

// Whether the colours are made from what the alpha half writes.
bool ColourReadsAlphaTarget(const PsStage& stage) {
  // D3DSIO_DP4 multiplies all four channels, so it reads alpha whatever the source says.
  for (uint32_t i = 0; i < stage.colour.sourceCount; ++i) {
    const PsSource& source = stage.colour.sources[i];
    const bool isAlpha = PsReadsAlpha(source, false) || stage.colour.opcode == D3DSIO_DP4;
    if (isAlpha && source.type == stage.alpha.type && source.number == stage.alpha.number) return true;
  }
  return false;
}

// A product of four numbers reads a register in one way, although only the colours or only alpha are a texel's yet.
void MapMixedTexels(CPixelProgram* program, const PsHalf& half, const TextureRegisters& textures) {
  // The XOR finds registers of which just one part was overwritten. After a stage wrote the
  // colours of texture 1, bit 1 is gone from colours but still in alphas, so the unit's whole
  // texel is marked for rewriting.
  if (half.opcode != D3DSIO_DP4) return;
  for (const PsSource& source : half.sources)
    if (source.type == kPsTexture && (textures.colours ^ textures.alphas) >> source.number & 1)
      program->units[textures.registers[source.number]].mapped = kColourChannels | kAlphaChannel;
}

}  // namespace

BOOL PixelProgramBuildFromShader(CPixelProgram* program, const PixelShader& shader) {
  PixelProgramReset(program, false);
  TextureRegisters textures = {{0xFF, 0xFF, 0xFF, 0xFF}, 0, 0};
  for (uint32_t k = 0; k < shader.textureCount; ++k) {
    const PsTexNode& read = shader.textures[k];
    PixelTexUnit* unit = AddUnit(program, KindOf(read.opcode), read.number);
    unit->isSourceSigned = read.isSourceSigned;
    unit->hasLuminance = read.opcode == D3DSIO_TEXBEML;
    unit->hasEye = read.opcode == D3DSIO_TEXM3x3SPEC;
    unit->eye = read.eye;
    if (unit->hasEye) program->eyes |= 1u << read.eye;
    // Sources are used as unit indices, which works because node k has become unit k.
    for (uint32_t i = 0; i < read.sourceCount; ++i) Link(program, unit, read.sources[i]);
    // Luminance is computed in the combiner, so the unit with the offsets has to deliver its texel
    // there as well.
    if (unit->hasLuminance && program->units[unit->sources[0]].kind == kUnitSamples)
      program->units[unit->sources[0]].kind = kUnitSamplesLuminance;
    textures.registers[read.number] = unit->pipe;
    textures.colours |= 1u << read.number;
  }
  textures.alphas = textures.colours;
  // Registers without a unit only hold results.
  uint8_t free = program->unitCount;
  // If a shader reads textures 0 and 2, they get pipes 0 and 1, and the free numbers go to the
  // rest in order: registers becomes {0, 2, 1, 3}.
  for (uint8_t& reg : textures.registers)
    if (reg == 0xFF) reg = free++;

  for (uint32_t k = 0; k < shader.stageCount; ++k) {
    const PsStage& source = shader.stages[k];
    const PsHalf* colour = source.colour.opcode ? &source.colour : nullptr;
    const PsHalf* alpha = source.alpha.opcode ? &source.alpha : nullptr;
    // This needs the masks as they were before the stage, so it has to come before the bits are
    // cleared below.
    MapMixedTexels(program, source.colour, textures);
    MapMixedTexels(program, source.alpha, textures);
    if (!CombinerStageFromNodes(&program->stages[program->stageCount], colour, alpha, textures)) {
      // In two stages the first mustn't write what the second reads.
      if (!colour || !alpha) return FALSE;
      PixelCombinerStage* stages = &program->stages[program->stageCount++];
      // If the colours read what alpha writes, they go first and still see the old value;
      // otherwise alpha does. The colours' index is !isColourFirst, so 0 when they are first.
      const bool isColourFirst = ColourReadsAlphaTarget(source);
      if (!CombinerStageFromNodes(&stages[!isColourFirst], colour, nullptr, textures) ||
          !CombinerStageFromNodes(&stages[isColourFirst], nullptr, alpha, textures))
        return FALSE;
    }
    ++program->stageCount;
    if (colour && colour->type == kPsTexture) textures.colours &= ~(1u << colour->number);
    if (alpha && alpha->type == kPsTexture) textures.alphas &= ~(1u << alpha->number);
  }
  program->defined = shader.defined;
  __builtin_memcpy(program->definitions, shader.constants, sizeof shader.constants);
  PixelProgramFinalise(program);
  return TRUE;
}

// ---- Descriptions of OpenGL programs --------------------------------------------------------------------------------

namespace {

constexpr uint8_t kNoKind = 255;
// Indexed by the client's operation number. Several numbers share a kind, and 11 has none, which
// AddRead refuses.
constexpr uint8_t kDescribedKinds[] = {
    kUnitSamples,        kUnitSamples,    kUnitCoordinates, kUnitKills,         kUnitKills,          kUnitMoved,
    kUnitByAlphaRed,     kUnitByGreenBlue, kUnitByColour,   kUnitProduct,       kUnitByProduct,      kNoKind,
    kUnitByTwoProducts,  kUnitDepth,      kUnitByThreeProducts, kUnitThreeProducts, kUnitReflected,  kUnitRow,
    kUnitSamples,        kUnitSamples,    kUnitCoordinates, kUnitKills,         kUnitCoordinates,    kUnitCoordinates};

// Earlier units that a kind reads: one for its texel, the others for rows of a matrix.
constexpr uint32_t SourcesOf(UnitKind kind) {
  // The unit that ends a matrix supplies the last row itself. Three products therefore need one
  // texel and two kUnitRow units, which makes 3 sources.
  switch (kind) {
    case kUnitSamples:
    case kUnitSamplesLuminance:
    case kUnitCoordinates:
    case kUnitKills: return 0;
    case kUnitByTwoProducts:
    case kUnitDepth: return 2;
    case kUnitThreeProducts:
    case kUnitByThreeProducts:
    case kUnitReflected: return 3;
    default: return 1;
  }
}

// FALSE: the engine can't do that.
BOOL AddRead(CPixelProgram* program, const ClientTextureRead& read, uint32_t stage, uint8_t (&places)[kStages]) {
  if (read.operation >= std::size(kDescribedKinds) || kDescribedKinds[read.operation] == kNoKind) return FALSE;
  const auto kind = static_cast<UnitKind>(kDescribedKinds[read.operation]);
  if (read.sourceCount != SourcesOf(kind)) return FALSE;
  PixelTexUnit* unit = AddUnit(program, kind, stage);
  for (uint32_t i = 0; i < read.sourceCount; ++i) {
    // A source must be a lower stage that is switched on. The comparison also keeps the index
    // within places and rules out cycles.
    const uint32_t source = read.sources[i] < stage ? places[read.sources[i]] : kNoKind;
    // The first source gives the texel and can't be a row; those after it have to be rows.
    if (source == kNoKind || (program->units[source].kind == kUnitRow) != (i > 0)) return FALSE;
    // All rows are multiplied with the same texel, and serve one matrix.
    if (i && (program->units[source].users || program->units[source].sources[0] != unit->sources[0])) return FALSE;
    Link(program, unit, source);
  }
  places[stage] = static_cast<uint8_t>(unit - program->units);
  return TRUE;
}

// Which input feeds each operand.
struct DescribedOperation {
  uint8_t a, b, c;
  CombinerOperation operation;
};
// Inputs are sorted into the combiner's (A - B) x C + B. For kCombineMultiplyAdd {1, 2, 0} gives
// input 1 x input 0 + input 2. Where an operation leaves an operand out, as B in {0, 0, 1,
// kCombineMultiply}, the entry is a filler.
constexpr DescribedOperation kDescribedOperations[] = {
    {0, 0, 0, kCombineTake}, {0, 1, 0, kCombineAdd},         {0, 1, 0, kCombineSubtract},
    {0, 0, 1, kCombineMultiply}, {0, 0, 1, kCombineDot3},    {0, 0, 1, kCombineDot4},
    {1, 2, 0, kCombineMultiplyAdd}, {0, 1, 2, kCombineMix},  {0, 1, 2, kCombineChooseByHalf}};

CombinerOperand OperandOf(const ClientCombinerInput& input, bool isAlpha, const TextureRegisters& textures) {
  constexpr uint32_t kKnown = 0xF | 1 << kRegisterCurrent | 1 << kRegisterTemporary | 3 << kRegisterConstant0 |
                              1 << kRegisterDiffuse | 1 << kRegisterSpecular;
  CombinerOperand operand = {kRegisterZero};
  // The test against 32 keeps the shift defined. Unknown registers read as zero.
  if (input.source < 32 && kKnown >> input.source & 1) operand.reg = static_cast<uint8_t>(input.source);
  if (input.mapping <= kMapSignedNegated || input.mapping == kMapComplement)
    operand.mapping = static_cast<uint8_t>(input.mapping);
  operand.component = input.component & 4 ? 4 : input.component & 3;
  if (operand.reg < kStages) {
    const bool readsAlpha = operand.component ? operand.component == 4 : isAlpha;
    // The masks go by the client's register number, so they are asked before it is translated.
    operand.isTexel = (readsAlpha ? textures.alphas : textures.colours) >> operand.reg & 1;
    operand.reg = textures.registers[operand.reg];
  }
  return operand;
}

// FALSE: there is no such operation, or nowhere for its result.
BOOL CombinerHalfFromDesc(const ClientCombinerHalf& described, bool isAlpha, const TextureRegisters& textures,
                          CombinerHalf* half) {
  if (described.operation >= std::size(kDescribedOperations) || described.target > kRegisterTemporary) return FALSE;
  const DescribedOperation& row = kDescribedOperations[described.operation];
  const auto operand = [&](uint32_t i) { return OperandOf(described.inputs[i], isAlpha, textures); };
  const uint32_t target = described.target < kStages ? textures.registers[described.target] : described.target;
  *half = MakeCombinerHalf(
      row.operation, {operand(row.a), operand(row.b), operand(row.c)},
      {static_cast<uint8_t>(target), static_cast<uint8_t>(described.scale & 7), (described.saturates & 1) != 0});
  return TRUE;
}

}  // namespace

BOOL PixelProgramBuildFromDesc(CPixelProgram* program, const CombinerProgramDesc& description) {
  PixelProgramReset(program, false);
  if (description.stageCount > std::size(description.stages) || description.readCount > kStages) return FALSE;
  uint8_t places[kStages] = {kNoKind, kNoKind, kNoKind, kNoKind};
  for (uint32_t i = 0; i < description.readCount; ++i)
    if (description.reads[i].isOn && !AddRead(program, description.reads[i], i, places)) return FALSE;
  TextureRegisters textures = {{}, 0, 0};
  uint8_t free = program->unitCount;
  for (uint32_t i = 0; i < kStages; ++i) {
    textures.registers[i] = places[i] == kNoKind ? free++ : places[i];
    if (places[i] == kNoKind) continue;
    // A row is just part of a matrix, so one that no unit reads makes the description invalid.
    if (const PixelTexUnit& unit = program->units[places[i]]; unit.kind == kUnitRow && !unit.users) return FALSE;
    textures.colours |= 1u << i;
  }
  textures.alphas = textures.colours;

  for (uint32_t k = 0; k < description.stageCount; ++k) {
    const ClientCombinerStage& described = description.stages[k];
    // Unless hasAlpha is exactly 1, alpha repeats the colours' half, target included.
    const ClientCombinerHalf& alpha = described.hasAlpha == 1 ? described.alpha : described.colour;
    PixelCombinerStage& stage = program->stages[program->stageCount++];
    stage = {};
    if (!CombinerHalfFromDesc(described.colour, false, textures, &stage.colour) ||
        !CombinerHalfFromDesc(alpha, true, textures, &stage.alpha))
      return FALSE;
    if (described.colour.target < kStages) textures.colours &= ~(1u << described.colour.target);
    if (alpha.target < kStages) textures.alphas &= ~(1u << alpha.target);
    stage.constantCount = 2;
    for (uint32_t i = 0; i < 2; ++i) {
      // Stage k owns the constants 2k and 2k + 1. For stage 3, i = 1 and c = 2 the place is 4 x 7
      // + 2 = 30, component 2 of constant 7.
      for (uint32_t c = 0; c < 4; ++c) stage.constants[i][c] = static_cast<uint8_t>(kPlaceShader + 4 * (2 * k + i) + c);
      // A constant that isn't set keeps its place without a defined bit, so draws take the
      // application's value for it.
      if (!described.constants[i].isSet) continue;
      program->defined |= 1u << (2 * k + i);
      __builtin_memcpy(program->definitions[2 * k + i], described.constants[i].values, sizeof program->definitions[0]);
    }
  }
  PixelProgramFinalise(program);
  return TRUE;
}

#include "driver/d3d/pixel/pixel_program.h"

#include <iterator>

namespace {

void Reset(CPixelProgram* program, bool isFixed) {
  program->isValid = false;
  program->isFixed = isFixed;
  program->isLinked = false;
  program->unitCount = program->stageCount = 0;
  program->constantsRead = program->eyes = program->defined = 0;
}

PixelUnit* AddUnit(CPixelProgram* program, UnitKind kind, uint32_t stage) {
  if (program->unitCount == kStages) return nullptr;
  PixelUnit* unit = &program->units[program->unitCount];
  *unit = {};
  unit->kind = kind;
  unit->stage = unit->bumpStage = static_cast<uint8_t>(stage);
  unit->pipe = program->unitCount++;
  return unit;
}

void Link(CPixelProgram* program, PixelUnit* unit, uint32_t source) {
  program->isLinked = true;
  unit->sources[unit->sourceCount++] = static_cast<uint8_t>(source);
  program->units[source].users |= static_cast<uint8_t>(1u << (unit - program->units));
}

// Notes who reads what.
void Finish(CPixelProgram* program) {
  uint32_t readWhole = 0;  // units whose colours and alpha go through one mapping
  for (uint32_t k = 0; k < program->stageCount; ++k) {
    const PixelStage& stage = program->stages[k];
    for (const CombinerHalf* half : {&stage.colour, &stage.alpha}) {
      for (uint32_t i = 0; i < 3; ++i) {
        if (!(half->texels >> i & 1)) continue;
        PixelUnit& unit = program->units[half->Register(i)];
        const uint32_t channels = half->Channels(i, half == &stage.alpha);
        unit.isReadByStages = true;
        if (half->Mapping(i) > kMapNegated) unit.mapped |= static_cast<uint8_t>(channels);
        if (channels == (kColourChannels | kAlphaChannel)) readWhole |= 1u << half->Register(i);
      }
    }
    for (uint32_t i = 0; i < stage.constantCount; ++i)
      for (uint8_t place : stage.constants[i])
        if (place < kPlaceFactor) program->constantsRead |= 1u << place / 4;
  }
  for (uint32_t k = 0; k < program->unitCount; ++k) {
    PixelUnit& unit = program->units[k];
    if (readWhole >> k & 1 && (unit.mapped || unit.hasLuminance)) unit.mapped = kColourChannels | kAlphaChannel;
  }
  program->constantsRead |= program->eyes;
  program->isValid = true;
}

// ---- Texture stages -------------------------------------------------------------------------------------------------

// What doesn't exist counts as nothing.
StageOperation Known(const StageOperation& set, uint32_t runtime) {
  constexpr uint32_t kModifiers = D3DTA_COMPLEMENT | D3DTA_ALPHAREPLICATE;
  StageOperation known = set;
  const bool isKnown = runtime < 4 ? known.operation < D3DTOP_MULTIPLYADD || known.operation == kOperationLegacyModulate
                                   : known.operation <= D3DTOP_LERP;
  if (!isKnown) known.operation = 0;
  for (uint32_t& argument : known.arguments)
    if ((argument & D3DTA_SELECTMASK) > D3DTA_TEMP || argument & ~(D3DTA_SELECTMASK | kModifiers)) argument = 0;
  return known;
}

}  // namespace

BOOL PixelProgramBuildFixed(CPixelProgram* program, const D3dStateShadow& state, uint32_t runtime) {
  Reset(program, true);
  bool hasCurrent = false, hasTemporary = false;
  int32_t bumpStage = -1;  // whose texture moves the next one
  uint32_t bumpOperation = 0;
  for (uint32_t s = 0; s < kApplicationStages; ++s) {
    const StageShadow& set = state.stages[s];
    if (set.colour.operation == D3DTOP_DISABLE) break;
    if (!set.texture.handle && set.colour.arguments[1] == D3DTA_TEXTURE) break;
    const StageOperation colour = Known(set.colour, runtime);
    if (colour.operation == D3DTOP_BUMPENVMAP || colour.operation == D3DTOP_BUMPENVMAPLUMINANCE) {
      bumpStage = static_cast<int32_t>(s);
      bumpOperation = colour.operation;
      continue;
    }
    StageOperation alpha = Known(set.alpha, runtime);
    if (colour.operation == D3DTOP_DOTPRODUCT3)
      alpha = colour;
    else if (alpha.operation == D3DTOP_DOTPRODUCT3)
      alpha.operation = 0;

    const int32_t offsets = bumpStage;
    bumpStage = -1;
    if (OperationPasses(colour.operation, false) && OperationPasses(alpha.operation, true)) continue;
    if (OperationReads(colour, false, D3DTA_TEXTURE) || OperationReads(alpha, true, D3DTA_TEXTURE)) {
      const bool hasLuminance = offsets >= 0 && bumpOperation == D3DTOP_BUMPENVMAPLUMINANCE;
      const uint32_t source = program->unitCount;
      if (offsets >= 0 &&
          !AddUnit(program, hasLuminance ? kUnitSamplesLuminance : kUnitSamples, static_cast<uint32_t>(offsets)))
        return FALSE;
      PixelUnit* unit = AddUnit(program, offsets >= 0 ? kUnitMoved : kUnitSamples, s);
      if (!unit) return FALSE;
      unit->takesDiffuseAlpha = alpha.operation == kOperationLegacyModulate;
      if (offsets >= 0) {
        unit->bumpStage = static_cast<uint8_t>(offsets);
        unit->hasLuminance = hasLuminance;
        Link(program, unit, source);
      }
    }

    const uint32_t result = set.result == D3DTA_TEMP ? D3DTA_TEMP : D3DTA_CURRENT;
    const StageArguments arguments = {program->unitCount - 1u, result, hasCurrent, hasTemporary};
    PixelStage& stage = program->stages[program->stageCount++];
    stage = {};
    stage.colour = CombinerHalfFromOp(colour, false, arguments);
    stage.alpha = CombinerHalfFromOp(alpha, true, arguments);
    if (OperationReads(colour, false, D3DTA_TFACTOR) || OperationReads(alpha, true, D3DTA_TFACTOR)) {
      stage.constantCount = 1;
      for (uint32_t i = 0; i < 4; ++i) stage.constants[0][i] = static_cast<uint8_t>(kPlaceFactor + 4 * s + i);
    }
    (result == D3DTA_TEMP ? hasTemporary : hasCurrent) = true;
  }

  if (!hasCurrent) {
    program->unitCount = 0;
    program->stageCount = 1;
    program->stages[0] = {};
    const StageArguments arguments = {0, D3DTA_CURRENT, false, false};
    program->stages[0].colour = program->stages[0].alpha = CombinerHalfFromOp({}, false, arguments);
  }
  Finish(program);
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
  for (uint32_t i = 0; i < stage.colour.sourceCount; ++i) {
    const PsSource& source = stage.colour.sources[i];
    const bool isAlpha = PsReadsAlpha(source, false) || stage.colour.opcode == D3DSIO_DP4;
    if (isAlpha && source.type == stage.alpha.type && source.number == stage.alpha.number) return true;
  }
  return false;
}

// A product of four numbers reads a register in one way, although only the colours or only alpha are a texel's yet.
void MapMixedTexels(CPixelProgram* program, const PsHalf& half, const TextureRegisters& textures) {
  if (half.opcode != D3DSIO_DP4) return;
  for (const PsSource& source : half.sources)
    if (source.type == kPsTexture && (textures.colours ^ textures.alphas) >> source.number & 1)
      program->units[textures.registers[source.number]].mapped = kColourChannels | kAlphaChannel;
}

}  // namespace

BOOL PixelProgramBuildFromShader(CPixelProgram* program, const PixelShader& shader) {
  Reset(program, false);
  TextureRegisters textures = {{0xFF, 0xFF, 0xFF, 0xFF}, 0, 0};
  for (uint32_t k = 0; k < shader.textureCount; ++k) {
    const PsTextureRead& read = shader.textures[k];
    PixelUnit* unit = AddUnit(program, KindOf(read.opcode), read.number);
    unit->isSourceSigned = read.isSourceSigned;
    unit->hasLuminance = read.opcode == D3DSIO_TEXBEML;
    unit->hasEye = read.opcode == D3DSIO_TEXM3x3SPEC;
    unit->eye = read.eye;
    if (unit->hasEye) program->eyes |= 1u << read.eye;
    for (uint32_t i = 0; i < read.sourceCount; ++i) Link(program, unit, read.sources[i]);
    if (unit->hasLuminance && program->units[unit->sources[0]].kind == kUnitSamples)
      program->units[unit->sources[0]].kind = kUnitSamplesLuminance;
    textures.registers[read.number] = unit->pipe;
    textures.colours |= 1u << read.number;
  }
  textures.alphas = textures.colours;
  // Registers without a unit only hold results.
  uint8_t free = program->unitCount;
  for (uint8_t& reg : textures.registers)
    if (reg == 0xFF) reg = free++;

  for (uint32_t k = 0; k < shader.stageCount; ++k) {
    const PsStage& source = shader.stages[k];
    const PsHalf* colour = source.colour.opcode ? &source.colour : nullptr;
    const PsHalf* alpha = source.alpha.opcode ? &source.alpha : nullptr;
    MapMixedTexels(program, source.colour, textures);
    MapMixedTexels(program, source.alpha, textures);
    if (!CombinerStageFromNodes(&program->stages[program->stageCount], colour, alpha, textures)) {
      // In two stages the first mustn't write what the second reads.
      if (!colour || !alpha) return FALSE;
      PixelStage* stages = &program->stages[program->stageCount++];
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
  __builtin_memcpy(program->definitions, shader.constants, sizeof program->definitions);
  Finish(program);
  return TRUE;
}

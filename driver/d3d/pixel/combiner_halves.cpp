// What a stage of the combiner does for the colours and for alpha.
#include <array>
#include <iterator>

#include "driver/d3d/pixel/pixel_program.h"

// Packs one half of a stage. The output word starts with the operation, the scale from bit 17, the
// target from bit 20 and saturation at bit 24. Each operand then adds nine bits of input from bit
// 5 on: operand 1 has its register at bit 14 and its mapping at bit 19. Operands that the
// operation doesn't read leave zeros, so callers may pass empty ones.
CombinerHalf MakeCombinerHalf(CombinerOperation operation, const CombinerOperand (&operands)[3],
                              CombinerResult result) {
  CombinerHalf half = {
      0, operation | uint32_t{result.scale} << 17 | uint32_t{result.reg} << 20 | uint32_t{result.saturates} << 24, 0};
  for (uint32_t i = 0; i < 3; ++i) {
    // `Reads` goes by the operation in `output`, so that word has to be filled before this loop.
    if (!half.Reads(i)) continue;
    half.input |= uint32_t{operands[i].reg} << (5 + 9 * i) | uint32_t{operands[i].mapping} << (10 + 9 * i);
    half.output |= uint32_t{operands[i].component} << 3 * i;
    half.texels |= static_cast<uint8_t>(operands[i].isTexel << i);
  }
  return half;
}

// ---- Texture stages -------------------------------------------------------------------------------------------------

namespace {

// Where an operand comes from: one of the stage's arguments, or always the same. And how.
enum Source : uint8_t {
  kArg0,
  kArg1,
  kArg2,    // as StageOperation::arguments
  kResult,  // what the stage would write
  kTexture,
  kDiffuse,
  kFactor,
  kCurrent,
  kSourceMask = 15,
  kInverse = 0x10,
  kLessHalf = 0x20,
  kFromSigned = 0x40,
  kAlpha = 0x80,
};

// The operands of one operation. Multiplying gives a * c, kCombineMultiplyAdd a * c + b and
// kCombineMix a * c + b * (1 - c), so the factor is in c. The scale is a power of two: 1 doubles,
// 2 gives four times as much.
struct OperationRow {
  uint8_t a, b, c;
  CombinerOperation operation;
  uint8_t scale = 0;
};
// Writes the target's own value back. Before a stage has filled the current register this still
// has an effect: OperandOf then reads the diffuse colour, which so gets into the current register.
constexpr OperationRow kPass = {kResult, 0, 0, kCombineTake};
// Indexed by the D3DTOP value, so no row may move. For example D3DTOP_ADDSMOOTH, row 11, with
// arguments of 0.5 and 0.4 gives (1 - 0.5) * 0.4 + 0.5 = 0.7.
constexpr OperationRow kOperations[] = {
    kPass,
    kPass,  // disabled
    {kArg1, 0, 0, kCombineTake},
    {kArg2, 0, 0, kCombineTake},
    {kArg1, 0, kArg2, kCombineMultiply},
    {kArg1, 0, kArg2, kCombineMultiply, 1},
    {kArg1, 0, kArg2, kCombineMultiply, 2},
    {kArg1, kArg2, 0, kCombineAdd},
    {kArg2 | kLessHalf, kArg1, 0, kCombineAdd},
    {kArg2 | kLessHalf, kArg1, 0, kCombineAdd, 1},
    {kArg1, kArg2, 0, kCombineSubtract},
    {kArg1 | kInverse, kArg1, kArg2, kCombineMultiplyAdd},  // the sum less the product
    {kArg1, kArg2, kDiffuse | kAlpha, kCombineMix},
    {kArg1, kArg2, kTexture | kAlpha, kCombineMix},
    {kArg1, kArg2, kFactor | kAlpha, kCombineMix},
    {kTexture | kAlpha | kInverse, kArg1, kArg2, kCombineMultiplyAdd},
    {kArg1, kArg2, kCurrent | kAlpha, kCombineMix},
    kPass,
    {kArg1 | kAlpha, kArg1, kArg2, kCombineMultiplyAdd},
    {kArg1, kArg1 | kAlpha, kArg2, kCombineMultiplyAdd},
    {kArg1 | kAlpha | kInverse, kArg1, kArg2, kCombineMultiplyAdd},
    {kArg1 | kInverse, kArg1 | kAlpha, kArg2, kCombineMultiplyAdd},
    kPass,  // the bump operations only concern the next texture
    kPass,
    {kArg1 | kFromSigned, 0, kArg2 | kFromSigned, kCombineDot3},
    {kArg1, kArg0, kArg2, kCombineMultiplyAdd},
    {kArg1, kArg2, kArg0, kCombineMix},
    kPass,
};
static_assert(std::size(kOperations) == kOperationLegacyModulate + 1);

// The operation is used as an index without a check, so it may be at most
// kOperationLegacyModulate. The operations that mix alpha into colours, and the bump operations,
// leave the alpha half as it was.
const OperationRow& RowOf(uint32_t operation, bool isAlpha) {
  if (!isAlpha) return kOperations[operation];
  if (operation == kOperationLegacyModulate) return kOperations[D3DTOP_SELECTARG1];
  return operation >= D3DTOP_MODULATEALPHA_ADDCOLOR && operation <= D3DTOP_BUMPENVMAPLUMINANCE ? kPass
                                                                                               : kOperations[operation];
}

// Turns a row's source into an operand. The low four bits choose one of the stage's arguments, its
// result or a fixed source, which gives a D3DTA value; the flags above them and those of the
// argument then decide mapping and component.
CombinerOperand OperandOf(uint8_t source, const StageOperation& operation, const StageArguments& stage) {
  // In the order from kTexture to kCurrent, since `from - kTexture` is the index.
  constexpr uint32_t kFixed[] = {D3DTA_TEXTURE, D3DTA_DIFFUSE, D3DTA_TFACTOR, D3DTA_CURRENT};
  const uint32_t from = source & kSourceMask;
  const uint32_t argument = from <= kArg2     ? operation.arguments[from]
                            : from == kResult ? stage.result
                                              : kFixed[from - kTexture];
  const bool isInverse = (argument & D3DTA_COMPLEMENT) != 0;
  CombinerOperand operand = {};
  switch (argument & D3DTA_SELECTMASK) {
    case D3DTA_DIFFUSE: operand.reg = kRegisterDiffuse; break;
    case D3DTA_CURRENT: operand.reg = stage.hasCurrent ? kRegisterCurrent : kRegisterDiffuse; break;
    case D3DTA_TEXTURE:
      operand.reg = static_cast<uint8_t>(stage.unitRegister);
      operand.isTexel = true;
      break;
    case D3DTA_TFACTOR: operand.reg = kRegisterConstant0; break;
    case D3DTA_SPECULAR: operand.reg = kRegisterSpecular; break;
    default: operand.reg = stage.hasTemporary ? kRegisterTemporary : kRegisterZero;
  }
  // A complement followed by less a half is a negation: for 0.75, (1 - 0.75) - 0.5 = -0.25 =
  // -(0.75 - 0.5). Likewise 2 * (1 - x) - 1 = -(2 * x - 1). Without these flags, a complement from
  // the row and one from the argument cancel out.
  if (source & kLessHalf)
    operand.mapping = isInverse ? kMapBiasedNegated : kMapBiased;
  else if (source & kFromSigned)
    operand.mapping = isInverse ? kMapSignedNegated : kMapSigned;
  else
    operand.mapping = isInverse != ((source & kInverse) != 0) ? kMapComplement : kMapPlain;
  // Component 4 is alpha, 3 to 1 are red, green and blue, and 0 leaves each half its own channels.
  if (source & kAlpha || argument & D3DTA_ALPHAREPLICATE) operand.component = 4;
  return operand;
}

}  // namespace

bool OperationPasses(uint32_t operation, bool isAlpha) { return RowOf(operation, isAlpha).a == kResult; }

// Also finds what an operation reads without naming it: D3DTOP_BLENDFACTORALPHA reads
// D3DTA_TFACTOR whatever its arguments are. Of the fixed sources only texture and factor are
// reported.
bool OperationReads(const StageOperation& operation, bool isAlpha, uint32_t argument) {
  const OperationRow& row = RowOf(operation.operation, isAlpha);
  const CombinerHalf half = {0, row.operation, 0};
  const uint8_t sources[] = {row.a, row.b, row.c};
  for (uint32_t i = 0; i < 3; ++i) {
    // Unused places of a row are 0, which is also kArg0, so without this test an argument that
    // isn't used would count as read.
    if (!half.Reads(i)) continue;
    const uint32_t from = sources[i] & kSourceMask;
    if (from <= kArg2
            ? (operation.arguments[from] & D3DTA_SELECTMASK) == argument
            : (from == kTexture && argument == D3DTA_TEXTURE) || (from == kFactor && argument == D3DTA_TFACTOR))
      return true;
  }
  return false;
}

// The result is clamped in every case, and goes to the temporary register only if the stage asks
// for D3DTA_TEMP.
CombinerHalf CombinerHalfFromOp(const StageOperation& operation, bool isAlpha, const StageArguments& arguments) {
  const OperationRow& row = RowOf(operation.operation, isAlpha);
  const CombinerHalf read = {0, row.operation, 0};
  const uint8_t sources[] = {row.a, row.b, row.c};
  CombinerOperand operands[3] = {};
  for (uint32_t i = 0; i < 3; ++i)
    if (read.Reads(i)) operands[i] = OperandOf(sources[i], operation, arguments);
  const uint8_t target = arguments.result == D3DTA_TEMP ? kRegisterTemporary : kRegisterCurrent;
  return MakeCombinerHalf(row.operation, operands, {target, row.scale, true});
}

// ---- Shaders --------------------------------------------------------------------------------------------------------

namespace {

// What the constants of a stage hold. A constant whose colours are read takes the whole of one, single numbers lie
// where there is room.
class CConstants {
 public:
  // The stage has to be cleared before this, since clearing it later would wipe the marks of free
  // places.
  explicit CConstants(PixelCombinerStage* stage) : stage_(*stage) {
    __builtin_memset(stage_.constants, kFree, sizeof stage_.constants);
  }

  // Its red, green and blue, and perhaps its alpha.
  bool AddWhole(const uint8_t* places, bool hasAlpha) {
    uint32_t k = 0;
    while (k < wholes_ && !IsAt(k, places, hasAlpha)) ++k;
    // A stage has two constants. One that is there already is shared, and a read with alpha may
    // join one without it as long as that alpha is free.
    if (k == 2) return false;
    if (k == wholes_) ++wholes_;
    for (uint32_t i = 0; i < (hasAlpha ? 4 : 3); ++i) stage_.constants[k][i] = places[i];
    return true;
  }
  // Only for what AddWhole has accepted: whatever isn't in constant 0 is taken to be in 1 without
  // a look.
  uint32_t RegisterOfWhole(const uint8_t* places, bool hasAlpha) const { return IsAt(0, places, hasAlpha) ? 0 : 1; }

  // After all that are read as a whole. Gives register and component.
  bool FindSingle(uint32_t place, uint32_t* reg, uint8_t* component) {
    // Alpha first, then red, green and blue.
    for (uint32_t i : {3, 0, 1, 2}) {
      // Alpha is open even beside the colours of a whole, the other places only behind the wholes.
      // After one whole without alpha five numbers still fit: two alphas, and the red, green and
      // blue of constant 1.
      for (uint32_t k = i == 3 ? 0 : wholes_; k < 2; ++k) {
        uint8_t& held = stage_.constants[k][i];
        // A place that already holds the same number is shared.
        if (held != kFree && held != place) continue;
        held = static_cast<uint8_t>(place);
        *reg = k;
        *component = i == 3 ? 4 : static_cast<uint8_t>(3 - i);
        return true;
      }
    }
    return false;
  }

  // Comes last, because afterwards no place is marked free. The count is one more than the index
  // of the last constant in use, so if only constant 1 held something it would still be 2; with
  // none in use it stays as the caller cleared it.
  void Finish() {
    for (uint8_t k = 0; k < 2; ++k) {
      for (uint8_t& place : stage_.constants[k]) {
        if (place == kFree) place = kPlaceZero;
        else stage_.constantCount = k + 1;
      }
    }
  }

 private:
  static constexpr uint8_t kFree = 0xFF;

  bool IsAt(uint32_t k, const uint8_t* places, bool hasAlpha) const {
    const uint8_t(&held)[4] = stage_.constants[k];
    return !__builtin_memcmp(held, places, 3) && (!hasAlpha || held[3] == kFree || held[3] == places[3]);
  }

  PixelCombinerStage& stage_;
  uint32_t wholes_ = 0;
};

uint32_t ComponentOf(const PsSource& source) { return source.swizzle & 3; }
std::array<uint8_t, 4> PlacesOf(const PsSource& source) {
  const auto first = static_cast<uint8_t>(kPlaceShader + 4 * source.number);
  return {first, uint8_t(first + 1), uint8_t(first + 2), uint8_t(first + 3)};
}

// Which source feeds which operand.
struct InstructionRow {
  uint8_t a, b, c;
  CombinerOperation operation;
};
// kNone points at a fourth, empty operand in the caller's array, which therefore needs four
// entries and at most three sources. D3DSIO_MAD is source 0 * source 1 + source 2, so its sources
// go to c, a and b.
constexpr InstructionRow RowOf(uint32_t opcode) {
  constexpr uint8_t kNone = 3;
  switch (opcode) {
    case D3DSIO_ADD: return {0, 1, kNone, kCombineAdd};
    case D3DSIO_SUB: return {0, 1, kNone, kCombineSubtract};
    case D3DSIO_MAD: return {1, 2, 0, kCombineMultiplyAdd};
    case D3DSIO_MUL: return {0, kNone, 1, kCombineMultiply};
    case D3DSIO_DP3: return {0, kNone, 1, kCombineDot3};
    case D3DSIO_DP4: return {0, kNone, 1, kCombineDot4};
    case D3DSIO_LRP: return {1, 2, 0, kCombineMix};
    case D3DSIO_CND: return {0, 1, 2, kCombineChooseByHalf};
    case D3DSIO_CMP: return {0, 1, 2, kCombineChooseBySign};
    default: return {0, kNone, kNone, kCombineTake};
  }
}

// The table follows the order of the modifier values. Modifiers beyond it count as plain.
uint8_t MappingOf(const PsSource& source) {
  constexpr uint8_t kMappings[] = {kMapPlain,  kMapNegated,       kMapBiased,    kMapBiasedNegated,
                                   kMapSigned, kMapSignedNegated, kMapComplement};
  return source.modifier < std::size(kMappings) ? kMappings[source.modifier] : uint8_t{kMapPlain};
}

}  // namespace

// Builds a stage from a colour half, an alpha half or both; a null half stays as cleared. FALSE
// means that the constants don't fit in two registers. The stage is then only partly written and
// still has marks of free places, so it can't be used.
BOOL CombinerStageFromNodes(PixelCombinerStage* stage, const PsHalf* colour, const PsHalf* alpha,
                            const TextureRegisters& textures) {
  *stage = {};
  CConstants constants(stage);
  const PsHalf* halves[] = {colour, alpha};
  for (uint32_t isAlpha : {0, 1}) {
    if (!halves[isAlpha]) continue;
    for (uint32_t i = 0; i < halves[isAlpha]->sourceCount; ++i) {
      const PsHalf& half = *halves[isAlpha];
      const PsSource& source = half.sources[i];
      const bool isSum = half.opcode == D3DSIO_DP3 || half.opcode == D3DSIO_DP4;
      // Wholes of both halves are reserved before any single number, which could otherwise take a
      // colour place that a whole needs. The alpha half needs a whole only for dot products, and
      // only D3DSIO_DP4 claims the alpha with it.
      if (source.type == kPsConstant && !source.IsSingle() && (!isAlpha || isSum) &&
          !constants.AddWhole(PlacesOf(source).data(), half.opcode == D3DSIO_DP4))
        return FALSE;
    }
  }

  for (uint32_t isAlpha : {0, 1}) {
    if (!halves[isAlpha]) continue;
    const PsHalf& half = *halves[isAlpha];
    const bool isSum = half.opcode == D3DSIO_DP3 || half.opcode == D3DSIO_DP4;
    CombinerOperand sources[4] = {};
    for (uint32_t i = 0; i < half.sourceCount; ++i) {
      const PsSource& source = half.sources[i];
      CombinerOperand& operand = sources[i];
      operand.mapping = MappingOf(source);
      // Red, green and blue become 3, 2 and 1. The fourth channel would come out as 0, which means
      // the half's own channels, so it is set to 4.
      if (source.IsSingle())
        operand.component = source.swizzle == kPsW ? 4 : static_cast<uint8_t>(3 - ComponentOf(source));
      switch (source.type) {
        case kPsTemporary: operand.reg = static_cast<uint8_t>(kRegisterCurrent + source.number); break;
        case kPsInput: operand.reg = static_cast<uint8_t>(kRegisterDiffuse + source.number); break;
        case kPsTexture:
          operand.reg = textures.registers[source.number];
          operand.isTexel = (PsReadsAlpha(source, isAlpha) ? textures.alphas : textures.colours) >> source.number & 1;
          break;
        case kPsConstant: {
          uint32_t k = 0;
          // Has to be the same test as in the first loop, as RegisterOfWhole can only find what
          // was reserved there.
          if (!source.IsSingle() && (!isAlpha || isSum)) {
            k = constants.RegisterOfWhole(PlacesOf(source).data(), half.opcode == D3DSIO_DP4);
          } else {
            const uint32_t component = source.IsSingle() ? ComponentOf(source) : 3;
            if (!constants.FindSingle(4 * source.number + component, &k, &operand.component)) return FALSE;
          }
          operand.reg = static_cast<uint8_t>(kRegisterConstant0 + k);
          break;
        }
      }
    }
    const InstructionRow row = RowOf(half.opcode);
    // The shift keeps three bits, which just fit between bit 17 and the target at bit 20: -1 would
    // become 7.
    uint8_t target = static_cast<uint8_t>(kRegisterCurrent + half.number);
    if (half.type == kPsTexture) target = textures.registers[half.number];
    (isAlpha ? stage->alpha : stage->colour) =
        MakeCombinerHalf(row.operation, {sources[row.a], sources[row.b], sources[row.c]},
                         {target, static_cast<uint8_t>(half.shift & 7), half.saturates});
  }
  constants.Finish();
  return TRUE;
}

// Takes the colour half of one stage and the alpha half of another, and packs the constants of
// both anew. `stage` must be neither of the two sources, since it is cleared before their
// constants are read. It isn't usable after FALSE.
BOOL JoinHalves(PixelCombinerStage* stage, const PixelCombinerStage& colour, const PixelCombinerStage& alpha) {
  *stage = {};
  stage->colour = colour.colour;
  stage->alpha = alpha.alpha;
  CConstants constants(stage);
  // Calls `visit` with each operand that is a constant, and where its numbers come from.
  auto forEach = [&](auto visit) {
    for (bool isAlpha : {false, true}) {
      CombinerHalf& half = isAlpha ? stage->alpha : stage->colour;
      const bool isSum = half.Operation() == kCombineDot3 || half.Operation() == kCombineDot4;
      for (uint32_t i = 0; i < 3; ++i) {
        // Registers below the first constant wrap round to large numbers, so the one test for more
        // than 1 leaves out those on both sides.
        const uint32_t k = half.Register(i) - kRegisterConstant0;
        if (!half.Reads(i) || k > 1) continue;
        // An operand without a component reads all its channels in a colour half or a dot product,
        // but just alpha in other alpha halves.
        const bool isWhole = !half.Component(i) && (!isAlpha || isSum);
        if (!visit(half, i, (isAlpha ? alpha : colour).constants[k], isWhole)) return false;
      }
    }
    return true;
  };
  // This round only reserves and leaves the operands alone, so the next one still finds the old
  // registers and components.
  const bool hasRoom = forEach([&](const CombinerHalf& half, uint32_t, const uint8_t(&places)[4], bool isWhole) {
    return !isWhole || constants.AddWhole(places, half.Operation() == kCombineDot4);
  });
  if (!hasRoom) return FALSE;
  const bool isGood = forEach([&](CombinerHalf& half, uint32_t i, const uint8_t(&places)[4], bool isWhole) {
    // For a single number the old component gives its place: 3 to 1 are places 0 to 2, while 4 and
    // 0 are the alpha in place 3. The operand then gets the component where the number lies now.
    uint32_t k = 0;
    uint8_t component = 0;
    if (isWhole)
      k = constants.RegisterOfWhole(places, half.Operation() == kCombineDot4);
    else if (!constants.FindSingle(places[half.Component(i) % 4 ? 3 - half.Component(i) : 3], &k, &component))
      return false;
    half.SetRegister(i, kRegisterConstant0 + k);
    half.SetComponent(i, component);
    return true;
  });
  constants.Finish();
  return isGood;
}

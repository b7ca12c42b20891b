/*
 * Checks a pixel shader's tokens one instruction at a time and turns them into a list of texture
 * reads and a list of stages, then leaves out what has no effect on the result. Run walks the
 * tokens and hands instructions to Define, Arithmetic or Texture, which see them through next_.
 * These share the record of which registers are written, so that reading one too early is refused.
 * At the end the stages are thinned out first, since that tells which textures are still read, and
 * the textures after them.
 */
#include "driver/d3d/pixel/shader_parser.h"

#include <iterator>

namespace {

constexpr uint32_t kRelative = 1u << 13;
constexpr uint32_t kColourMask = 7, kAlphaMask = 8, kFullMask = 15;

struct Opcode {
  uint8_t dwords;  // with the opcode's own; 0: there is no such instruction
  bool isArithmetic;
};
// Gaps between the codes stay zero, and Run refuses them by that length. Codes past D3DSIO_CMP
// have no row and must be tested before the table is used.
constexpr struct Opcodes {
  Opcode rows[D3DSIO_CMP + 1] = {};
  constexpr Opcodes() {
    rows[D3DSIO_MOV] = {3, true};
    for (int code : {D3DSIO_ADD, D3DSIO_SUB, D3DSIO_MUL, D3DSIO_DP3, D3DSIO_DP4}) rows[code] = {4, true};
    for (int code : {D3DSIO_MAD, D3DSIO_LRP, D3DSIO_CND, D3DSIO_CMP}) rows[code] = {5, true};
    for (int code : {D3DSIO_TEXCOORD, D3DSIO_TEXKILL, D3DSIO_TEX}) rows[code] = {2, false};
    for (int code : {D3DSIO_TEXBEM, D3DSIO_TEXBEML, D3DSIO_TEXREG2AR, D3DSIO_TEXREG2GB, D3DSIO_TEXM3x2PAD,
                     D3DSIO_TEXM3x2TEX, D3DSIO_TEXM3x3PAD, D3DSIO_TEXM3x3TEX, D3DSIO_TEXM3x3VSPEC, D3DSIO_TEXREG2RGB,
                     D3DSIO_TEXDP3TEX, D3DSIO_TEXM3x2DEPTH, D3DSIO_TEXDP3, D3DSIO_TEXM3x3})
      rows[code] = {3, false};
    rows[D3DSIO_TEXM3x3SPEC] = {4, false};
    rows[D3DSIO_DEF] = {6, false};
  }
} kOpcodes;

// Drops the type's third bit: type 5 would come out as 1. Callers ask HasOtherType as well.
PsRegisterType TypeOf(uint32_t token) { return static_cast<PsRegisterType>(token >> 28 & 3); }
bool HasOtherType(uint32_t token) { return token >> 30 & 1; }
// Goes up to 2047, so it has to be compared with the register count before it serves as a shift or
// an index.
uint32_t NumberOf(uint32_t token) { return token & 0x7FF; }

// Registers of each type, a bit for each number: those that something holds for.
struct RegisterSet {
  uint32_t colours[4] = {}, alphas[4] = {};

  void Add(const RegisterSet& other) {
    for (uint32_t type = 0; type < 4; ++type) {
      colours[type] |= other.colours[type];
      alphas[type] |= other.alphas[type];
    }
  }
  bool Holds(PsRegisterType type, uint32_t number, bool isAlpha) const {
    return (isAlpha ? alphas : colours)[type] >> number & 1;
  }
  void Set(PsRegisterType type, uint32_t number, bool isAlpha, bool value) {
    uint32_t& set = (isAlpha ? alphas : colours)[type];
    set = (set & ~(1u << number)) | uint32_t{value} << number;
  }
};

// Calls `visit` with each channel that a half reads: register type, number, and whether it's alpha.
template <class Visit>
void ForEachRead(const PsHalf& half, bool isAlpha, Visit visit) {
  for (uint32_t i = 0; i < half.sourceCount; ++i) {
    const PsSource& source = half.sources[i];
    // A dot product of four takes colours and alpha in either half, unless the swizzle spreads one
    // component.
    const bool takesAll = !source.IsSingle() && half.opcode == D3DSIO_DP4;
    // Alpha gets the colours' sum of three products.
    const bool takesAlpha = PsReadsAlpha(source, isAlpha && half.opcode != D3DSIO_DP3);
    if (takesAll || !takesAlpha) visit(source.type, source.number, false);
    if (takesAll || takesAlpha) visit(source.type, source.number, true);
  }
}

class PsParseState {
 public:
  PsParseState(const uint32_t* tokens, uint32_t count, PixelShader* shader)
      : next_(tokens), left_(count), shader_(*shader) {}

  bool Run();

 private:
  bool Define();
  bool Arithmetic(uint32_t opcode);
  bool IsWritten(const PsHalf& half, bool isAlpha) const;
  bool Texture(uint32_t opcode);
  bool TakeTexture(uint32_t token, PsTexNode* read) const;
  bool TakeRows(uint32_t opcode, PsTexNode* read);
  void DropUnreadStages();
  void DropUnreadTextures();

  const uint32_t* next_;
  uint32_t left_;
  PixelShader& shader_;
  RegisterSet written_, writtenByStage_;  // the second by the newest stage, which doesn't see it yet
  uint32_t rows_ = 0;                     // texture registers that are rows of a matrix, and can't be read
  uint32_t texels_ = 0;                   // those that other units may take a texel from
  // Highest texture register written so far, by either kind of instruction.
  int32_t lastTexture_ = -1;
  uint32_t place_[kPsTextures] = {};        // of each texture register in the list
  uint32_t matrixRows_ = 0, openRows_ = 0;  // of the matrix that is being built
  uint32_t openPlaces_[2] = {};
  uint32_t lastMask_ = 0;  // what the last instruction wrote, if another one may join it
};

bool PsParseState::Run() {
  if (left_ == 0) return false;
  ++next_, --left_;  // the version
  written_.colours[kPsInput] = written_.alphas[kPsInput] = (1u << kPsInputs) - 1;
  written_.colours[kPsConstant] = written_.alphas[kPsConstant] = (1u << kPsConstants) - 1;
  // Programs may send any number of instructions that do nothing, and others wait meanwhile.
  constexpr uint32_t kMostInstructions = 4096;
  for (uint32_t count = 0; left_ && count < kMostInstructions; ++count) {
    const uint32_t code = *next_ & 0xFFFF;
    if (code == D3DSIO_END) {
      // No further stage will publish what the newest one wrote. A matrix may not be left open,
      // and bit 0 asks for both colours and alpha of temporary 0, the shader's result.
      written_.Add(writtenByStage_);
      if (matrixRows_ || !(written_.colours[kPsTemporary] & written_.alphas[kPsTemporary] & 1)) return false;
      DropUnreadStages();
      DropUnreadTextures();
      return true;
    }
    uint32_t dwords = 1;
    if (code == D3DSIO_COMMENT) {
      dwords += *next_ >> 16 & 0x7FFF;
      if (dwords > left_) return false;
    } else if (code != D3DSIO_NOP) {
      if (code >= std::size(kOpcodes.rows)) return false;
      dwords = kOpcodes.rows[code].dwords;
      // With this check the handlers may read all their operands, and left_ can't wrap below zero.
      if (dwords == 0 || dwords > left_) return false;
      if (!(code == D3DSIO_DEF ? Define() : kOpcodes.rows[code].isArithmetic ? Arithmetic(code) : Texture(code)))
        return false;
    }
    next_ += dwords;
    left_ -= dwords;
  }
  return false;
}

// The mask test covers bits 16 to 27, so besides a full mask it wants no modifier and no shift.
bool PsParseState::Define() {
  const uint32_t target = next_[1], number = NumberOf(target);
  if (HasOtherType(target) || TypeOf(target) != kPsConstant || number >= kPsConstants ||
      (target >> 16 & 0xFFF) != kFullMask)
    return false;
  shader_.defined |= 1u << number;
  __builtin_memcpy(shader_.constants[number], next_ + 2, sizeof shader_.constants[number]);
  return true;
}

// ---- Arithmetic -----------------------------------------------------------------------------------------------------

bool PsParseState::IsWritten(const PsHalf& half, bool isAlpha) const {
  bool isWritten = true;
  ForEachRead(half, isAlpha, [&](PsRegisterType type, uint32_t number, bool ofAlpha) {
    isWritten &= written_.Holds(type, number, ofAlpha);
  });
  return isWritten;
}

bool PsParseState::Arithmetic(uint32_t opcode) {
  const uint32_t target = next_[1], mask = target >> 16 & 15, shift = target >> 24 & 15;
  PsHalf half = {};
  half.opcode = static_cast<uint8_t>(opcode);
  half.sourceCount = static_cast<uint8_t>(kOpcodes.rows[opcode].dwords - 2);
  half.type = TypeOf(target);
  half.number = static_cast<uint8_t>(NumberOf(target));
  half.shift = static_cast<uint8_t>(shift);
  half.saturates = target >> 20 & 1;
  // Inputs and constants have a limit of 0 and can't be targets.
  constexpr uint32_t kTargets[] = {kPsTemporaries, 0, 0, kPsTextures};
  // The shift is a signed number of four bits, so 14 and 15 are -2 and -1. The register number is
  // taken from the token again, because half.number has lost its upper bits: 256 would be 0 there.
  if (HasOtherType(target) || NumberOf(target) >= kTargets[half.type] || (shift > 3 && shift < 14)) return false;
  if (mask != kFullMask && mask != kColourMask && mask != kAlphaMask) return false;

  for (uint32_t i = 0; i < half.sourceCount; ++i) {
    constexpr uint32_t kSources[] = {kPsTemporaries, kPsInputs, kPsConstants, kPsTextures};
    const uint32_t token = next_[2 + i], number = NumberOf(token);
    half.sources[i] = {TypeOf(token), static_cast<uint8_t>(number), static_cast<uint8_t>(token >> 24 & 15),
                       static_cast<uint8_t>(token >> 16)};
    if (HasOtherType(token) || token & kRelative || number >= kSources[TypeOf(token)]) return false;
    // Texture has marked rows as written too, so they need a test of their own.
    if (TypeOf(token) == kPsTexture && rows_ >> number & 1) return false;
  }
  const PsSource& condition = half.sources[0];
  if (opcode == D3DSIO_CND &&
      (condition.type != kPsTemporary || condition.swizzle != kPsW || condition.modifier != kPsPlain))
    return false;

  // What runs together reads what was there before either of them.
  const bool isSecond = *next_ & D3DSI_COISSUE && mask != kFullMask && (lastMask_ ^ mask) == kFullMask;
  if (!isSecond) {
    // Only the start of a new stage makes the last one's writes visible. If colours write a
    // register, alpha that joins them is still checked against what was there before.
    written_.Add(writtenByStage_);
    writtenByStage_ = {};
  }
  const bool hasColour = mask & kColourMask, hasAlpha = mask & kAlphaMask;
  if ((hasColour && !IsWritten(half, false)) || (hasAlpha && !IsWritten(half, true))) return false;
  // Gives up an unfinished matrix. Its rows stay marked in rows_ and remain unreadable until they
  // are written anew.
  matrixRows_ = openRows_ = 0;
  lastMask_ = isSecond ? 0 : mask;  // a third one has a stage of its own
  // The sum of three products is made for the colours; alpha can only get it alongside.
  if (opcode == D3DSIO_DP3 && !hasColour) {
    // Nothing is marked as written, so later reads of this alpha pass only if another instruction
    // has written it.
    lastMask_ = 0;
    return true;
  }

  if (!isSecond && shader_.stageCount++ == kPsStages) return false;
  PsStage& stage = shader_.stages[shader_.stageCount - 1];
  if (hasColour) stage.colour = half;
  if (hasAlpha) stage.alpha = half;
  if (hasColour) writtenByStage_.Set(half.type, half.number, false, true);
  if (hasAlpha) writtenByStage_.Set(half.type, half.number, true, true);
  if (half.type == kPsTexture) {
    // The register no longer holds a texel that texture units could take, but is an ordinary value
    // again if it was a row. Raising lastTexture_ keeps texture instructions from targeting it
    // afterwards: after a write to 1 only 2 and 3 are left.
    texels_ &= ~(1u << half.number);
    rows_ &= ~(1u << half.number);
    if (lastTexture_ < half.number) lastTexture_ = half.number;
  }
  return true;
}

// ---- Textures -------------------------------------------------------------------------------------------------------

bool PsParseState::TakeTexture(uint32_t token, PsTexNode* read) const {
  const uint32_t number = NumberOf(token), modifier = token >> 24 & 15;
  if (HasOtherType(token) || TypeOf(token) != kPsTexture || number >= kPsTextures || token & kRelative ||
      (token >> 16 & 0xFF) != kPsOwn || !(texels_ >> number & 1))
    return false;
  if (modifier != kPsPlain && modifier != kPsSigned && modifier <= kPsComplement) return false;
  // Kept by place in the list, as registers may be skipped: with only 0 and 2 read, 2 has place 1.
  read->sources[read->sourceCount++] = static_cast<uint8_t>(place_[number]);
  read->isSourceSigned = modifier == kPsSigned;
  return true;
}

// Matrices have a row in each of two or three textures, the last of which does something with the product.
bool PsParseState::TakeRows(uint32_t opcode, PsTexNode* read) {
  const bool isPad = opcode == D3DSIO_TEXM3x2PAD || opcode == D3DSIO_TEXM3x3PAD;
  const uint32_t rows =
      opcode == D3DSIO_TEXM3x2PAD || opcode == D3DSIO_TEXM3x2TEX || opcode == D3DSIO_TEXM3x2DEPTH ? 2 : 3;
  if (isPad) {
    // A pad must belong to the same size of matrix and may not be its last row: for three rows the
    // third pad is refused, as 2 + 1 == 3. So openPlaces_ needs no more than two.
    if (matrixRows_ ? matrixRows_ != rows || openRows_ + 1 == rows : false) return false;
    matrixRows_ = rows;
    // Texture appends this read later, at just this place.
    openPlaces_[openRows_++] = shader_.textureCount;
    rows_ |= 1u << read->number;
    return true;
  }
  if (matrixRows_ != rows || openRows_ + 1 != rows) return false;
  for (uint32_t i = 0; i < openRows_; ++i) read->sources[read->sourceCount++] = static_cast<uint8_t>(openPlaces_[i]);
  matrixRows_ = openRows_ = 0;
  return true;
}

// Adds one read to the list. Registers have to come in rising order, so there are four reads at
// most and the list can't overflow.
bool PsParseState::Texture(uint32_t opcode) {
  const uint32_t target = next_[1], number = NumberOf(target);
  if (HasOtherType(target) || TypeOf(target) != kPsTexture || number >= kPsTextures ||
      (target >> 16 & 0xFFF) != kFullMask || static_cast<int32_t>(number) <= lastTexture_)
    return false;
  PsTexNode read = {};
  read.opcode = static_cast<uint8_t>(opcode);
  read.number = static_cast<uint8_t>(number);
  if (kOpcodes.rows[opcode].dwords > 2 && !TakeTexture(next_[2], &read)) return false;
  switch (opcode) {
    case D3DSIO_TEX:
    case D3DSIO_TEXCOORD: texels_ |= 1u << number; break;
    case D3DSIO_TEXM3x3SPEC: {
      const uint32_t eye = next_[3];
      if (HasOtherType(eye) || TypeOf(eye) != kPsConstant || NumberOf(eye) >= kPsConstants || eye & kRelative ||
          eye >> 24 & 15)
        return false;
      read.eye = static_cast<uint8_t>(NumberOf(eye));
      [[fallthrough]];
    }
    case D3DSIO_TEXM3x2PAD:
    case D3DSIO_TEXM3x2TEX:
    case D3DSIO_TEXM3x2DEPTH:
    case D3DSIO_TEXM3x3PAD:
    case D3DSIO_TEXM3x3TEX:
    case D3DSIO_TEXM3x3VSPEC:
    case D3DSIO_TEXM3x3:
      if (!TakeRows(opcode, &read)) return false;
      break;
  }
  lastTexture_ = static_cast<int32_t>(number);
  lastMask_ = 0;
  // Goes straight into written_, so the very next instruction can read it.
  written_.Set(kPsTexture, number, false, true);
  written_.Set(kPsTexture, number, true, true);
  place_[number] = shader_.textureCount;
  shader_.textures[shader_.textureCount++] = read;
  return true;
}

// ---- What nobody reads ----------------------------------------------------------------------------------------------

void PsParseState::DropUnreadStages() {
  RegisterSet needed;
  needed.colours[kPsTemporary] = needed.alphas[kPsTemporary] = 1;
  uint32_t first = kPsStages;
  for (uint32_t k = shader_.stageCount; k-- > 0;) {
    PsStage stage = shader_.stages[k];
    const bool hasAlpha = stage.alpha.opcode && needed.Holds(stage.alpha.type, stage.alpha.number, true);
    // Alpha takes its sum from the colours' half, which has to stay even if nobody wants its
    // colours.
    const bool isForAlpha = hasAlpha && stage.alpha.opcode == D3DSIO_DP3;
    const bool hasColour =
        stage.colour.opcode && (isForAlpha || needed.Holds(stage.colour.type, stage.colour.number, false));
    if (!hasAlpha) stage.alpha = {};
    if (!hasColour) stage.colour = {};
    if (!hasAlpha && !hasColour) continue;
    // Both targets go before any sources come in, as neither half sees the other's write. An
    // addition to temporary 0 that also reads it must leave it needed for the stages before.
    if (hasAlpha) needed.Set(stage.alpha.type, stage.alpha.number, true, false);
    if (hasColour) needed.Set(stage.colour.type, stage.colour.number, false, false);
    auto need = [&](PsRegisterType type, uint32_t number, bool isAlpha) { needed.Set(type, number, isAlpha, true); };
    ForEachRead(stage.alpha, true, need);
    ForEachRead(stage.colour, false, need);
    shader_.stages[--first] = stage;  // behind those that are still to be looked at
  }
  shader_.stageCount = kPsStages - first;
  for (uint32_t k = 0; k < shader_.stageCount; ++k) shader_.stages[k] = shader_.stages[first + k];
  for (uint32_t k = 0; k < shader_.textureCount; ++k) {
    PsTexNode& read = shader_.textures[k];
    // What is still needed here has to come from before the first stage, that is, from the texture
    // reads.
    read.isReadByStages = needed.Holds(kPsTexture, read.number, false) || needed.Holds(kPsTexture, read.number, true);
  }
}

void PsParseState::DropUnreadTextures() {
  uint32_t needed = 0;
  // Sources are earlier reads, so one pass backwards finds whole chains.
  for (uint32_t k = shader_.textureCount; k-- > 0;) {
    const PsTexNode& read = shader_.textures[k];
    // These two matter without being read: one discards pixels, the other sets depth.
    if (read.isReadByStages || read.opcode == D3DSIO_TEXKILL || read.opcode == D3DSIO_TEXM3x2DEPTH) needed |= 1u << k;
    if (!(needed >> k & 1)) continue;
    for (uint32_t i = 0; i < read.sourceCount; ++i) needed |= 1u << read.sources[i];
  }
  uint32_t places[kPsTextures] = {}, count = 0;
  for (uint32_t k = 0; k < shader_.textureCount; ++k) {
    if (!(needed >> k & 1)) continue;
    places[k] = count;
    PsTexNode read = shader_.textures[k];
    // Sources come earlier and were kept, so their new places are known. If place 0 is dropped, a
    // source at place 1 becomes 0.
    for (uint32_t i = 0; i < read.sourceCount; ++i) read.sources[i] = static_cast<uint8_t>(places[read.sources[i]]);
    shader_.textures[count++] = read;
  }
  shader_.textureCount = count;
}

}  // namespace

// Bytes past the last whole dword are ignored. After FALSE the shader may hold parts of what was
// read before the failure.
BOOL PixelProgramParse(const uint32_t* tokens, uint32_t bytes, PixelShader* shader) {
  *shader = {};
  return PsParseState(tokens, bytes / 4, shader).Run();
}

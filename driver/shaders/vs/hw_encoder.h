// Encoding of engine instructions. All of it can run when the driver is built, which is when fixed programs are
// encoded.
#pragma once

#include "driver/shaders/vs/hw_instruction.h"

// Turns descriptions of operations into the three words of an instruction. A table expanded from a
// short list of opcode ranges tells how many sources an operation has and whether it has a result.
// HwInstrDescFinalise copies this into a descriptor, and HwInstrEncode then writes the descriptor
// over an instruction that began as kHwTemplate, so finalising must come first. Both units write
// into the same words and share some fields, so operands can't be combined freely.
struct HwOpcodeRow {
  uint8_t latencyClass;
  uint8_t writable;         // components
  uint16_t sourceMasks[4];  // what the w, z, y and x results read: four bits for each source
  uint8_t hasResult;
  uint8_t sourceCount;
  uint8_t issueClass;  // two operations of one class never share an instruction
  uint8_t zero[3];

  // The masks are stored from w to x, so x, component 0, is at index 3.
  constexpr uint32_t Reads(uint32_t component) const { return sourceMasks[3 - component]; }
};
static_assert(sizeof(HwOpcodeRow) == 16);

namespace hw_rows {

// Components that the x, y, z and w results read of sources 0, 1 and 2.
struct Reads {
  // The lowest four bits are for source 0, the next four for source 1, then source 2. The x result
  // of kWWithOwn has 0x018, w of source 0 and x of source 1, which is what b / a.w needs.
  uint16_t x, y, z, w;
};
inline constexpr Reads kNone = {0, 0, 0, 0};
inline constexpr Reads kOwn1 = {0x001, 0x002, 0x004, 0x008};
inline constexpr Reads kOwn2 = {0x011, 0x022, 0x044, 0x088};
inline constexpr Reads kOwn3 = {0x111, 0x222, 0x444, 0x888};
inline constexpr Reads kDot4 = {0x0FF, 0x0FF, 0x0FF, 0x0FF};
inline constexpr Reads kDot3 = {0x077, 0x077, 0x077, 0x077};
inline constexpr Reads kW = {0x008, 0x008, 0x008, 0x008};
inline constexpr Reads kWWithOwn = {0x018, 0x028, 0x048, 0x088};
inline constexpr Reads kWButForW = {0x008, 0x008, 0x008, 0x000};
inline constexpr Reads kLit = {0x000, 0x001, 0x00B, 0x000};
inline constexpr Reads kPower = {0x000, 0x001, 0x083, 0x000};

struct Row {
  uint32_t first, last;  // unit x 256 + opcode
  uint8_t latencyClass, sourceCount, issueClass;
  Reads reads;
};
// Operations in a range share a row, and those that no range covers keep their zeros.
inline constexpr Row kRows[] = {
    {97, 104, 2, 2, 7, kOwn2},
    {105, 105, 2, 1, 7, kOwn1},
    {109, 109, 2, 1, 7, kOwn1},
    {113, 115, 2, 2, 4, kOwn2},
    {117, 117, 2, 2, 3, kOwn2},
    {118, 118, 4, 3, 3, kOwn3},
    {119, 119, 6, 2, 3, kDot4},
    {120, 120, 6, 2, 3, kDot3},
    {121, 122, 6, 2, 3, kDot4},
    {137, 138, 6, 2, 1, kWWithOwn},
    {139, 141, 6, 1, 1, kW},
    {145, 146, 6, 1, 2, kWButForW},
    {147, 148, 6, 2, 2, kPower},
    {256 + 1, 256 + 1, 1, 1, 6, kOwn1},
    {256 + 2, 256 + 3, 0, 1, 6, kOwn1},
    {256 + 4, 256 + 7, 2, 1, 6, kOwn1},
    {256 + 8, 256 + 8, 1, 0, 6, kNone},
    {256 + 9, 256 + 9, 1, 1, 6, kOwn1},
    {256 + 10, 256 + 11, 6, 1, 1, kOwn1},
    {256 + 12, 256 + 13, 6, 1, 1, kW},
    {256 + 14, 256 + 14, 6, 1, 2, kLit},
};

struct Table {
  HwOpcodeRow rows[kHwOperations] = {};

  constexpr Table() {
    // The empty operations get a latency class but no result, so finalising leaves them invalid
    // and the template's opcode stays in place.
    rows[kHwNothing0].latencyClass = rows[kHwNothing1].latencyClass = 1;
    for (const Row& row : kRows)
      for (uint32_t i = row.first; i <= row.last; ++i)
        rows[i] = {row.latencyClass, kMaskAll, {row.reads.w, row.reads.z, row.reads.y, row.reads.x},
                   1, row.sourceCount, row.issueClass, {}};
    // This operation counts as having a result, like the rest of the list, but has no component to
    // write.
    rows[256 + 8].writable = 0;
  }
};
inline constexpr Table kTable;

}  // namespace hw_rows

// All zeros for an operation that doesn't exist.
constexpr const HwOpcodeRow* HwOpcodeRowOf(uint32_t operation) {
  // The remainder keeps the index inside the table.
  return &hw_rows::kTable.rows[operation % kHwOperations];
}

constexpr void HwInstrDescInit(HwInstrDesc* desc) { *desc = {}; }

// Fills what follows from the operation and the operands.
constexpr void HwInstrDescFinalise(HwInstrDesc* desc) {
  desc->row = HwOpcodeRowOf(desc->unit << 8 | desc->opcode);
  // Replaces what the caller had set. Control operations have an empty row and come out invalid,
  // so they reach their branch in HwInstrEncode only if `valid` is set after this call.
  desc->valid = desc->hasDest = desc->row->hasResult;
  desc->sourceCount = desc->row->sourceCount;
  desc->usesAddress = desc->hasDest && desc->destFlag;
  for (uint32_t i = 0; i < 3; ++i) {
    // An operand beyond the source count is ignored, even if it is marked relative.
    desc->sources[i].used = i < desc->sourceCount;
    desc->usesAddress |= desc->sources[i].used && desc->sources[i].relative;
  }
}

namespace hw_encoding {

// A field never crosses words, but for the shared swizzle.
struct Field {
  uint32_t word, shift, width;

  constexpr uint32_t Mask() const { return ((1u << width) - 1) << shift; }
  constexpr uint32_t Get(const HwInstruction& in) const { return (in.words[word] & Mask()) >> shift; }
  // Cuts off bits that don't fit, which EncodeSource and SetShared rely on: register 39 leaves 7
  // in a four-bit field, and the 2 above it goes to kHighBits.
  constexpr void Set(HwInstruction* in, uint32_t value) const {
    in->words[word] = (in->words[word] & ~Mask()) | (value << shift & Mask());
  }
};

struct DestFields {
  Field mask, reg, file;
};
inline constexpr DestFields kDest[2] = {{{0, 10, 4}, {0, 14, 4}, {0, 18, 2}}, {{0, 0, 4}, {0, 4, 4}, {0, 8, 2}}};

struct SourceFields {
  Field reg, negate, file;
};
enum Slot : uint32_t { kSlotA, kSlotB, kSlotC };
// Source B is split: its register and sign are in word 0, its file in word 1.
inline constexpr SourceFields kSource[3] = {{{1, 2, 4}, {1, 6, 1}, {1, 7, 2}},
                                            {{0, 27, 4}, {0, 31, 1}, {1, 0, 2}},
                                            {{0, 20, 4}, {0, 24, 1}, {0, 25, 2}}};

inline constexpr Field kOpcode[2] = {{2, 23, 8}, {1, 9, 4}};
inline constexpr Field kAddressSelect = {1, 13, 1};
inline constexpr Field kHighBits = {1, 14, 3};  // bits 4 to 6 of one source's register
inline constexpr Field kHighOwner = {1, 17, 2};
inline constexpr Field kRouting = {1, 22, 3};   // 7: unit 0 writes a constant
inline constexpr Field kAddressComponent = {1, 25, 2};
inline constexpr Field kRelative = {1, 27, 3};  // 4, 5, 6: source A, B, C; 7: unit 1 writes a constant
inline constexpr Field kSharedLow = {1, 30, 2};
inline constexpr Field kSharedHigh = {2, 0, 10};
inline constexpr Field kSwizzleA = {2, 10, 12};
inline constexpr Field kSharedOwner = {2, 22, 1};  // 0: source B, 1: source C
inline constexpr Field kAllVertices = {2, 31, 1};
inline constexpr uint32_t kWritesConstant = 7;

// Both are indexed by HwFile, but a file can have two codes: scratch is 0 as a destination and 2
// as a source.
inline constexpr uint8_t kDestCodes[kHwFiles] = {1, 1, 2, 3, 0, 0, 1, 0, 0, 3};
inline constexpr uint8_t kSourceCodes[kHwFiles] = {1, 0, 2, 3, 2, 1, 0, 0, 1, 2};

// Two bits go to the top of word 1 and ten to word 2. The identity, 1672, splits into 0 and 418.
constexpr void SetShared(HwInstruction* in, uint32_t swizzle, uint32_t owner) {
  kSharedLow.Set(in, swizzle);
  kSharedHigh.Set(in, swizzle >> kSharedLow.width);
  kSharedOwner.Set(in, owner);
}

// A has a swizzle of its own, while B and C share one, so at most one of those two can differ from
// the identity.
[[gnu::always_inline]] constexpr void EncodeSource(const HwSource& source, Slot slot, uint32_t addressComponent,
                                                   HwInstruction* in) {
  kSource[slot].reg.Set(in, source.reg);
  kSource[slot].negate.Set(in, source.negate);
  kSource[slot].file.Set(in, kSourceCodes[source.file]);

  bool plain = source.swizzle == kHwIdentity;
  if (slot == kSlotA) {
    kSwizzleA.Set(in, source.swizzle);
  } else if (slot == kSlotB) {
    // A plain B leaves the field alone if C already owns it, and a plain C does the same for B. If
    // neither were plain, the later one would replace the other's swizzle.
    if (!plain || !kSharedOwner.Get(*in)) SetShared(in, source.swizzle, 0);
  } else if (!plain || kSharedOwner.Get(*in)) {
    SetShared(in, source.swizzle, 1);
  }

  // Has to precede the check for high registers: a relative source A sets kRelative to 4, which
  // then no longer equals slot 0 below.
  if (source.relative) {
    kAddressComponent.Set(in, addressComponent);
    kRelative.Set(in, 4 + slot);
  }
  // An instruction has room for the upper bits of one register, so a second high one would
  // overwrite them.
  if (source.reg >= 16) {
    kHighBits.Set(in, source.reg >> 4);
    kHighOwner.Set(in, slot);
    if (slot != kSlotC) {
      // The template has 1 in kRouting and 0 in kRelative, the numbers of slots B and A. When that
      // slot takes the high bits, the field changes to 2, the number of slot C.
      if (kRouting.Get(*in) == slot) kRouting.Set(in, 2);
      if (kRelative.Get(*in) == slot) kRelative.Set(in, 2);
    }
  }
}

}  // namespace hw_encoding

// Merges a finalised descriptor into an instruction that began as the template.
constexpr void HwInstrEncode(const HwInstrDesc& desc, HwInstruction* instruction) {
  using namespace hw_encoding;
  // A control operation takes the whole instruction and drops what was merged before.
  if (desc.unit == 0 && desc.valid && desc.opcode < kHwFirstOpcode) {
    *instruction = kHwSpecialTemplate;
    kOpcode[0].Set(instruction, desc.opcode);
    return;
  }

  HwInstruction merged = *instruction;  // which the compiler keeps in registers
  kAllVertices.Set(&merged, desc.flags);
  if (desc.usesAddress) kAddressSelect.Set(&merged, desc.addressSelect);
  if (desc.valid) kOpcode[desc.unit].Set(&merged, desc.opcode);
  if (desc.hasDest) {
    const DestFields& dest = kDest[desc.unit];
    dest.mask.Set(&merged, desc.writeMask);
    dest.reg.Set(&merged, desc.destReg);
    dest.file.Set(&merged, kDestCodes[desc.destFile]);
    if (desc.destFlag) (desc.unit ? kRelative : kRouting).Set(&merged, kWritesConstant);
  }
  // Unit 1 reads its source through slot C, which is also the third source of unit 0, so a move
  // from another register can't join a kHwMultiplyAdd.
  if (desc.unit) {
    if (desc.sourceCount) EncodeSource(desc.sources[0], kSlotC, desc.addressComponent, &merged);
  } else {
    if (desc.sourceCount > 0) EncodeSource(desc.sources[0], kSlotA, desc.addressComponent, &merged);
    if (desc.sourceCount > 1) EncodeSource(desc.sources[1], kSlotB, desc.addressComponent, &merged);
    if (desc.sourceCount > 2) EncodeSource(desc.sources[2], kSlotC, desc.addressComponent, &merged);
  }
  *instruction = merged;
}

struct HwInstrPair {
  // A fresh descriptor already holds unit 0's empty operation, so just the second one has to
  // change.
  constexpr HwInstrPair() { units[1].SetOperation(kHwNothing1); }

  HwInstrDesc units[2];
};
// Both descriptors must be finalised. Fields that neither unit sets keep the template's values.
constexpr void HwInstrEncodePair(const HwInstrPair& pair, HwInstruction* instruction) {
  HwInstrEncode(pair.units[0], instruction);
  HwInstrEncode(pair.units[1], instruction);
}

// Ends a program. The engine never gets to the second one.
inline constexpr HwInstruction kHwEnd = {
    {kHwSpecialTemplate.words[0], kHwSpecialTemplate.words[1],
     kHwControlEnd << hw_encoding::kOpcode[0].shift | hw_encoding::kSharedOwner.Mask()}};
inline constexpr HwInstruction kHwAfterEnd = kHwSpecialTemplate;

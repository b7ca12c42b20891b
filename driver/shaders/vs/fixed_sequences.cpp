// What follows every translated shader: clip codes, texture coordinates, point squares, depth. The sequences are
// encoded when the driver is built, and copied when a setting asks for them.
#include <iterator>

#include "driver/shaders/vs/hw_encoder.h"
#include "driver/shaders/vs/program_image.h"

namespace {

// Encodes instructions at compile time and appends a selection of them to a program when it is
// emitted. Operand and Encode turn a short notation for registers and swizzles into constant
// tables. EmitFixedSequences puts a Tail at the end of the translated body; Tail copies table
// entries there, patches registers or masks into some, and gathers a bit for each output written.
// The order of steps matters, because a later write to an output replaces an earlier one and the
// sequences reuse temporaries and scratch registers. Padding and the end come last.
struct Operand {
  HwFile file;
  uint32_t reg;
  uint32_t components = kHwIdentity;  // swizzle of a source, write mask of a destination
  bool negate = false;
  bool relative = false;
  HwAddressForm address = kByShaderAddress;

  // The selectors by name; n negates the component of its own place, m takes its magnitude.
  consteval Operand operator()(const char (&names)[5]) const {
    Operand result = *this;
    // Cleared because the selectors are ORed in, three bits each with x lowest. "xy00" becomes 0 |
    // 1 << 3 | 4 << 6 | 4 << 9 = 2312.
    result.components = 0;
    for (uint32_t c = 0; c < 4; ++c) result.components |= SelectorOf(names[c]) << 3 * c;
    return result;
  }
  consteval Operand operator-() const {
    Operand result = *this;
    result.negate = !negate;
    return result;
  }

  static consteval uint32_t SelectorOf(char name) {
    // The place in this string is the selector's value, so the order has to match HwSelector: '0'
    // is at 4 like kSelZero, 'm' at 7 like kSelMagnitude.
    constexpr char kNames[] = "xyzw01nm";
    uint32_t selector = 0;
    while (kNames[selector] != name) ++selector;  // an unknown name ends the compilation
    return selector;
  }
};

// Temporaries and scratch registers of vertices 1 and 2 continue those of vertex 0.
consteval Operand R(uint32_t n, uint32_t vertex = 0) { return {kHwTemporary, n + vertex * kHwTemporaries}; }
// S(1, 2) is scratch 1 + 2 * 2 = 5, as R(7, 2) is temporary 7 + 2 * 16 = 39. Instructions that run
// once reach the other vertices this way.
consteval Operand S(uint32_t n, uint32_t vertex = 0) { return {kHwScratch, n + vertex * kHwScratches}; }
consteval Operand V(uint32_t n) { return {kHwInput, n}; }
consteval Operand O(uint32_t n) { return {kHwOutput, n}; }
// The address form differs from that of Slot, and an instruction has just one, so it can't read a
// K and a Slot together.
consteval Operand K(uint32_t n) { return {kHwConstant, n, kHwIdentity, false, true, kByDriverConstants}; }
// A set of texture coordinates where it stands when all are redirected. The slots move down when the first ones aren't.
consteval Operand Slot(uint32_t set) { return {kHwConstant, 4 * set, kHwIdentity, false, true, kByCoordinateSlots}; }

enum Vertices { kOnce, kEach };  // an instruction runs once, with registers as they stand, or for each vertex

// The operation's upper bits pick the unit; the other unit keeps its empty operation. The write
// mask is an argument of its own, and the components of `to` aren't read.
consteval HwInstruction Encode(Vertices vertices, uint32_t operation, Operand to, uint32_t writeMask, Operand a,
                               Operand b = {}, Operand c = {}) {
  HwInstrPair pair;
  HwInstrDesc& desc = pair.units[operation >> 8];
  desc.SetOperation(operation);
  desc.destFile = to.file;
  desc.destReg = to.reg;
  desc.writeMask = writeMask;
  const Operand from[3] = {a, b, c};
  for (uint32_t i = 0; i < 3; ++i) {
    // `used` starts false and is set by HwInstrDescFinalise from the operation's source count, so
    // the defaults of b and c don't reach the encoding of a shorter operation.
    desc.sources[i] = {false, from[i].file, from[i].reg, from[i].negate, from[i].components, from[i].relative};
    if (from[i].relative) desc.SetAddress(from[i].address);
  }
  for (HwInstrDesc& unit : pair.units) {
    // An instruction has one such bit for both units, and the unit encoded last decides it, so
    // both need the same value.
    unit.flags = vertices;
    HwInstrDescFinalise(&unit);
  }
  HwInstruction instruction = kHwTemplate;
  HwInstrEncodePair(pair, &instruction);
  return instruction;
}
consteval HwInstruction Each(uint32_t operation, Operand to, uint32_t mask, Operand a, Operand b = {}, Operand c = {}) {
  return Encode(kEach, operation, to, mask, a, b, c);
}
consteval HwInstruction Once(uint32_t operation, Operand to, uint32_t mask, Operand a, Operand b = {}, Operand c = {}) {
  return Encode(kOnce, operation, to, mask, a, b, c);
}

constexpr uint32_t kXY = kMaskX | kMaskY, kXYZ = kXY | kMaskZ, kZW = kMaskZ | kMaskW, kYW = kMaskY | kMaskW;

// Seven bits, each the sign of one component, since a dot product with 1000 leaves just x. The
// first is set for w <= 0: the comparison gives 1, and the move makes it -1. r5 gets z and 1 - z,
// and scratch 1 the distances from r7 to the guard band, such as K.x - x and x - K.z. With K.x =
// 100, x = 120 gives -20 and sets its bit.
constexpr HwInstruction kPositionTest[] = {
    Each(kHwGreaterEqualSwap, S(1), kMaskAll, R(14)("wwww"), R(14)("0000")),
    Each(kHwMove, S(1), kMaskAll, -S(1)("myxx")),
    Each(kHwClipFirst, R(0), kMaskAll, S(1)("x000"), S(1)("1000")),
    Each(kHwSubtract, R(5), kMaskAll, R(7)("z100"), R(7)("0z00")),
    Each(kHwSubtract, S(1), kMaskAll, R(7)("nnxy"), K(kDrvGuardBand)("nnzw")),
    Each(kHwClipNext, R(0), kMaskAll, R(5)("y000"), R(5)("1000")),
    Each(kHwClipNext, R(0), kMaskAll, S(1)("w000"), S(1)("1000")),
    Each(kHwClipNext, R(0), kMaskAll, S(1)("x000"), S(1)("1000")),
    Each(kHwClipNext, R(0), kMaskAll, R(5)("x000"), R(5)("1000")),
    Each(kHwClipNext, R(0), kMaskAll, S(1)("y000"), S(1)("1000")),
    Each(kHwClipNext, R(0), kMaskAll, S(1)("z000"), S(1)("1000")),
};

// A position exactly on a plane gives 0, which isn't below zero, and so leaves the bit clear.
constexpr HwInstruction kPlaneTests[] = {
    Each(kHwClipNext, R(0), kMaskAll, R(14), K(kDrvClipPlanes + 0)),
    Each(kHwClipNext, R(0), kMaskAll, R(14), K(kDrvClipPlanes + 1)),
    Each(kHwClipNext, R(0), kMaskAll, R(14), K(kDrvClipPlanes + 2)),
    Each(kHwClipNext, R(0), kMaskAll, R(14), K(kDrvClipPlanes + 3)),
    Each(kHwClipNext, R(0), kMaskAll, R(14), K(kDrvClipPlanes + 4)),
    Each(kHwClipNext, R(0), kMaskAll, R(14), K(kDrvClipPlanes + 5)),
};
// 121 ^ 122 is 3, and 121 ^ 3 is 122, so an XOR changes the opcode where it stands.
constexpr uint32_t kFromNextToFirst = (kHwClipNext ^ kHwClipFirst) << hw_encoding::kOpcode[0].shift;
// Zero isn't below zero, so this appends a clear bit. The selectors are constants, and the content
// of v0 doesn't matter.
constexpr HwInstruction kZeroTest = Each(kHwClipNext, R(0), kMaskAll, V(0)("0000"), V(0)("0000"));
constexpr HwInstruction kClipResult = Each(kHwClipCode, O(10), kMaskX, R(0));

// Texture coordinates 0 to 3 are outputs 3 to 6; on their way they stand in r3 to r6.
constexpr uint32_t kSets = ShaderCompileArgs::kRedirectableSets;
// The stop in a temporary is needed because the scaling reads driver constants, which can't be
// addressed in the same instruction as a slot.
constexpr HwInstruction kLoadSet[kSets] = {
    Each(kHwMove, R(3), kXYZ, Slot(0)), Each(kHwMove, R(4), kXYZ, Slot(1)),
    Each(kHwMove, R(5), kXYZ, Slot(2)), Each(kHwMove, R(6), kXYZ, Slot(3))};
constexpr HwInstruction kScaleSet[kSets] = {
    Each(kHwMultiply, O(3), kXYZ, R(3), K(kDrvTexcoordSets)("xxxx")),
    Each(kHwMultiply, O(4), kXYZ, R(4), K(kDrvTexcoordSets)("yyyy")),
    Each(kHwMultiply, O(5), kXYZ, R(5), K(kDrvTexcoordSets)("zzzz")),
    Each(kHwMultiply, O(6), kXYZ, R(6), K(kDrvTexcoordSets)("wwww"))};
constexpr HwInstruction kScaleXY[kSets] = {
    Each(kHwMultiply, O(3), kXY, R(3), K(kDrvTexcoordScale)("xy00")),
    Each(kHwMultiply, O(4), kXY, R(4), K(kDrvTexcoordScale)("zw00")),
    Each(kHwMultiply, O(5), kXY, R(5), K(kDrvTexcoordScale + 1)("xy00")),
    Each(kHwMultiply, O(6), kXY, R(6), K(kDrvTexcoordScale + 1)("zw00"))};
// Squares of points aren't divided by their units.
constexpr HwInstruction kLoadWhole[kSets] = {
    Each(kHwMove, R(3), kMaskAll, Slot(0)), Each(kHwMove, R(4), kMaskAll, Slot(1)),
    Each(kHwMove, R(5), kMaskAll, Slot(2)), Each(kHwMove, R(6), kMaskAll, Slot(3))};
// The divide is b / a.w, so a set is divided by its own w: (2, 4, 6, 2) becomes (1, 2, 3, 1). This
// is why w has to be loaded too.
constexpr HwInstruction kProjectSet[kSets] = {
    Each(kHwDivide, O(3), kMaskAll, R(3), R(3)), Each(kHwDivide, O(4), kMaskAll, R(4), R(4)),
    Each(kHwDivide, O(5), kMaskAll, R(5), R(5)), Each(kHwDivide, O(6), kMaskAll, R(6), R(6))};
// The write mask is 0 here; RedirectedSets fills in the components that are still missing.
constexpr HwInstruction kCopySet[kSets] = {
    Each(kHwMove, O(3), 0, Slot(0)), Each(kHwMove, O(4), 0, Slot(1)),
    Each(kHwMove, O(5), 0, Slot(2)), Each(kHwMove, O(6), 0, Slot(3))};

// The w of sets 1 to 3 as one vector, made a unit vector.
constexpr HwInstruction kCollectW[] = {
    Each(kHwMove, S(0), kMaskX, Slot(1)("wwww")), Each(kHwMove, S(0), kMaskY, Slot(2)("wwww")),
    Each(kHwMove, S(0), kMaskZ, Slot(3)("wwww"))};
// The dot product puts the squared length into w, and the next step divides xyz by its root: (3,
// 0, 4) has 25 and becomes (0.6, 0, 0.8). The moves leave xyz of the outputs alone.
constexpr HwInstruction kNormaliseW[] = {
    Each(kHwDot3, S(0), kMaskW, S(0), S(0)),
    Each(kHwDivideRoot, S(0), kXYZ, S(0), S(0)),
    Each(kHwMove, O(4), kMaskW, S(0)("xxxx")),
    Each(kHwMove, O(5), kMaskW, S(0)("yyyy")),
    Each(kHwMove, O(6), kMaskW, S(0)("zzzz"))};

// Sets 1 to 3 divided by the greatest of |x| of set 1, |y| of set 2, |z| of set 3, and 1.
constexpr HwInstruction kMagnitudes[] = {
    Each(kHwMove, R(4), kXYZ, Slot(1)("mmmm")), Each(kHwMove, R(5), kXYZ, Slot(2)("mmmm")),
    Each(kHwMove, R(6), kXYZ, Slot(3)("mmmm"))};
// The maximum gathers in w, where the divide looks for its divisor. The last step compares with a
// constant 1: magnitudes 2, 5 and 0.5 give 5, but 0.2, 0.5 and 0.1 give 1, which leaves the sets
// unchanged.
constexpr HwInstruction kLongest[] = {
    Each(kHwMax, S(0), kMaskW, R(4)("xxxx"), R(5)("yyyy")),
    Each(kHwMax, S(0), kMaskW, S(0)("wwww"), R(6)("zzzz")),
    Each(kHwMax, S(0), kMaskW, S(0)("wwww"), R(6)("0001"))};
// The divisor has to be source A, so the slot is source B here, and the caller must name kSlotB
// when it moves the slots.
constexpr HwInstruction kDivideSet[] = {
    Each(kHwDivide, O(4), kXYZ, S(0)("wwww"), Slot(1)), Each(kHwDivide, O(5), kXYZ, S(0)("wwww"), Slot(2)),
    Each(kHwDivide, O(6), kXYZ, S(0)("wwww"), Slot(3))};

constexpr HwInstruction kEyeVector[] = {
    Each(kHwMove, O(4), kMaskW, K(kDrvHighAddress)("yyyy")),
    Each(kHwMove, O(5), kMaskW, K(kDrvHighAddress)("zzzz")),
    Each(kHwMove, O(6), kMaskW, K(kDrvHighAddress)("wwww"))};
constexpr HwInstruction kDefaultSet[kSets] = {
    Each(kHwMove, O(3), kMaskAll, V(0)("0011")), Each(kHwMove, O(4), kMaskAll, V(0)("0011")),
    Each(kHwMove, O(5), kMaskAll, V(0)("0011")), Each(kHwMove, O(6), kMaskAll, V(0)("0011"))};

// The depth of all three vertices beside a fourth value, split into bytes. Its input and outputs are patched.
constexpr HwInstruction kDepthBytes[] = {
    Each(kHwMove, R(6), kMaskAll, V(7)),
    Once(kHwMax, S(1), kMaskAll, R(6)("zzzz"), R(6, 1)("zzzz")),
    Once(kHwMax, S(1), kMaskAll, S(1), R(6, 2)("zzzz")),
    Each(kHwMultiply, S(1), kYW, K(kDrvDepthBytes)("www1"), R(6)("wwww")),
    Each(kHwSubtract, R(8), kZW, R(6), S(1)("yyy0")),
    Once(kHwDivide, S(1, 1), kMaskAll, S(1)("111x"), R(8, 1)),
    Once(kHwDivide, S(1, 2), kMaskAll, S(1)("111x"), R(8, 2)),
    Once(kHwDivide, S(1), kMaskAll, S(1)("111x"), R(8)),
    Each(kHwMove, O(3), kMaskAll, R(6)("xy1w")),
    Each(kHwMove, O(3), kMaskW, S(1)),
    Each(kHwMultiply, S(1), kMaskAll, S(1)("zzzz"), K(kDrvDepthBytes + 1)("xxxx")),
    Each(kHwFloor, S(1), kMaskAll, S(1)),
    Each(kHwMax, S(1), kMaskAll, S(1), S(1)("0000")),
    Each(kHwMin, S(1), kMaskAll, S(1), K(kDrvDepthBytes + 1)("yyyy")),
    Each(kHwDivide, S(1), kMaskX, K(kDrvDepthBytes)("xxxx"), S(1)("wwww")),
    Each(kHwFloor, S(1), kMaskX, S(1)),
    Each(kHwMultiply, S(1), kMaskY, S(1)("xxxx"), K(kDrvDepthBytes)("xxxx")),
    Each(kHwSubtract, S(1), kMaskW, S(1)("wwww"), S(1)("yyyy")),
    Each(kHwDivide, S(1), kMaskY, K(kDrvDepthBytes)("yyyy"), S(1)("wwww")),
    Each(kHwFloor, S(1), kMaskY, S(1)),
    Each(kHwMultiply, S(1), kMaskZ, S(1)("yyyy"), K(kDrvDepthBytes)("yyyy")),
    Each(kHwSubtract, S(1), kMaskZ, S(1)("wwww"), S(1)("zzzz")),
    Each(kHwFloor, S(1), kMaskZ, S(1)),
    Each(kHwMultiply, O(3), kXYZ, K(kDrvDepthBytes)("zzzz"), S(1)),
};
// DepthBytes patches entries 0, 8, 9 and 23 by number, so an entry added or removed shifts them.
// Of the three divisions by the greatest z, vertex 0 comes last, because its result overwrites the
// scratch register with the divisor. The scaled depth is floored, clamped and split by divide,
// floor and subtract: with divisors 100 and 10, 345 would give 3, 4 and 5.
static_assert(std::size(kDepthBytes) == 24);

constexpr HwInstruction kDefaultPointSize = Each(kHwMove, R(15), kMaskX, K(kDrvPointDefault)("wwww"));
// xy and zw both start from the screen position and add the size times their half of the constant.
// Size 4 and (-0.5, -0.5, 0.5, 0.5) at (10, 10) would give the corners (8, 8) and (12, 12).
constexpr HwInstruction kPointSquare =
    Each(kHwMultiplyAdd, O(9), kMaskAll, R(15)("xxxx"), K(kDrvPointSquare), R(7)("xyxy"));

// The slope of the triangle's depth, from the cross product of two of its edges.
constexpr HwInstruction kDepthOffset[] = {
    Once(kHwSubtract, R(8), kMaskAll, R(7), R(7, 1)),
    Once(kHwSubtract, S(0), kMaskAll, R(7), R(7, 2)),
    Once(kHwDot3, S(1), kMaskAll, R(8)("xn00"), S(0)("yx00")),
    Once(kHwDot3, R(10), kMaskX, R(8)("0yn0"), S(0)("0zy0")),
    Once(kHwDot3, R(10), kMaskY, R(8)("z0x0"), S(0)("x0n0")),
    Once(kHwReciprocalW, S(1), kMaskAll, S(1)("000m")),
    Once(kHwMultiply, S(0), kMaskAll, R(10)("mm00"), S(1)("ww00")),
    Once(kHwMultiply, S(0, 1), kMaskAll, R(10)("mm00"), S(1)("ww00")),
    Once(kHwMultiply, S(0, 2), kMaskAll, R(10)("mm00"), S(1)("ww00")),
    Each(kHwMax, S(0), kMaskAll, S(0)("xxxx"), S(0)("yyyy")),
    Each(kHwMultiply, S(0), kMaskAll, S(0), K(kDrvDepth)("xxxx")),
    Each(kHwAdd, S(0), kMaskAll, S(0), K(kDrvDepth)("yyyy")),
    Each(kHwAdd, R(7), kMaskAll, R(7), S(0)("00z0")),
    Each(kHwMove, O(10), kMaskZ, S(0)("zzzz")),
    Each(kHwMove, O(0), kMaskZ, R(7)("zzzz")),
};
// Edges (1, 0, 2) and (0, 1, 3) have the cross product (-2, -3, 1), so the slopes are 2 and 3, and
// 3 is used. The offset is that times the constant's x, plus its y. The slopes go to scratch 0 of
// all three vertices, since the steps that run for each vertex read their own copy.
static_assert(std::size(kDepthOffset) == 15);

// With w alone in the write mask, the sum is the position's w times the constant's x, plus the
// constant's w.
constexpr HwInstruction kTableFog =
    Each(kHwMultiplyAdd, O(10), kMaskW, R(14)("wwww"), K(kDrvTableFog)("xxxx"), K(kDrvTableFog));

// A write position in the program's image, with the outputs written so far. It doesn't own the
// image, which must have room for what is added.
class Tail {
 public:
  explicit Tail(HwInstruction* at) : at_(at) {}

  HwInstruction* At() const { return at_; }
  uint32_t Flags() const { return flags_; }

  void Add(const HwInstruction& instruction) { *at_++ = instruction; }
  template <uint32_t count>
  void Add(const HwInstruction (&instructions)[count]) {
    // Unlike a copy of bytes, this needs no look at how they are aligned.
#pragma GCC unroll 8
    for (const HwInstruction& instruction : instructions) Add(instruction);
  }
  // One that reads a coordinate slot as its only source, or as source B. `first` is the first redirected set.
  void AddFromSlot(HwInstruction instruction, uint32_t first, hw_encoding::Slot source = hw_encoding::kSlotC) {
    // With set 1 as the first, the slot of set 2 goes from register 8 to 4. A set below `first`
    // would borrow from other fields. Source A can't be given, because its register isn't in word
    // 0.
    instruction.words[0] -= 4 * first << hw_encoding::kSource[source].reg.shift;
    Add(instruction);
  }
  void AddFromSlots(const HwInstruction (&three)[3], uint32_t first, hw_encoding::Slot source = hw_encoding::kSlotC) {
    AddFromSlot(three[0], first, source);
    AddFromSlot(three[1], first, source);
    AddFromSlot(three[2], first, source);
  }
  void Writes(uint32_t outputs) { flags_ |= outputs; }

  void ClipCodes(uint32_t planes, bool positionTest);
  template <class Action>
  static void AddForSets(uint32_t sets, Action action) {
#pragma GCC unroll 4
    // Looks at the lowest of each set's four bits: 0x0101 runs the action for sets 0 and 2.
    for (uint32_t n = 0; n < kSets; ++n)
      if (sets >> 4 * n & 1) action(n);
  }
  void RedirectedSets(const HwProgramState& program);
  void DepthBytes(uint32_t choice);

 private:
  HwInstruction* at_;
  uint32_t flags_ = 0;
};

void Tail::ClipCodes(uint32_t planes, bool positionTest) {
  if (positionTest) Add(kPositionTest);
  // Where the first plane test will go if no position test precedes it. Null means that
  // kPositionTest has already begun the code with kHwClipFirst.
  HwInstruction* first = positionTest ? nullptr : at_;
  if (planes & 0x3F) {
#pragma GCC unroll 6
    for (uint32_t i = 0; i < 6; ++i)
      if (planes >> i & 1) Add(kPlaneTests[i]);
  }
  // Without any test there is no clip code, and output 10 isn't reported, even if bit 31 of planes
  // is set.
  if (first == at_) return;
  // The code has to begin with kHwClipFirst. For planes 0b101 without a position test, plane 0 is
  // changed to it and plane 2 stays kHwClipNext.
  if (first) first->words[hw_encoding::kOpcode[0].word] ^= kFromNextToFirst;
  if (planes >> 31) Add(kZeroTest);
  Add(kClipResult);
  Writes(1u << 10);
}

// Texture coordinates that the shader left in constant slots go to their outputs. Sets have four bits each here, for
// their components or with the lowest one for the set.
void Tail::RedirectedSets(const HwProgramState& program) {
  // Times a component mask, this repeats the mask for sets 1 to 3: 0x1110 * kMaskW is 0x8880.
  constexpr uint32_t kLastThree = 0x1110;
  // Spreads one bit for each set to four: 0b0101 becomes 0x0101.
  static constexpr uint16_t kSpread[] = {0x0000, 0x0001, 0x0010, 0x0011, 0x0100, 0x0101, 0x0110, 0x0111,
                                         0x1000, 0x1001, 0x1010, 0x1011, 0x1100, 0x1101, 0x1110, 0x1111};
  const uint32_t first = program.args.FirstRedirected();
  uint32_t left = program.redirected;  // components that nothing has produced yet

  if (const uint32_t choice = program.settings[kPropTexcoordProcessing]) {
    // The shift brings the w bit of each set to its lowest place, so a set is divided only if its
    // w came from a slot.
    const uint32_t projected = kSpread[choice >> 10 & 15] & left >> 3;
    AddForSets(projected, [&](uint32_t n) {
      AddFromSlot(kLoadWhole[n], first);
      Add(kProjectSet[n]);
      Writes(1u << (kHwOutTexcoord + n));
    });
    // Taken off, so that the copies at the end don't overwrite the results.
    left &= ~(projected * kMaskAll);

    // The set needs x, y and z all left over; with some of them missing it isn't scaled by this
    // factor.
    uint32_t whole = kSpread[choice & 15] & left & left >> 1 & left >> 2;
    const uint32_t onlyXY = kSpread[choice >> 6 & 15] & program.redirectable;
    // This case and the next need their components of all three sets, and are skipped as a whole
    // if one is absent.
    const bool unitW = choice >> 4 & 1 && (left & kLastThree * kMaskW) == kLastThree * kMaskW;
    const bool divided = choice >> 5 & 1 && (left & kLastThree * kXYZ) == kLastThree * kXYZ;
    // The division takes over xyz of sets 1 to 3; set 0 can still be scaled.
    if (divided) whole &= ~kLastThree;
    left &= ~(whole * kXYZ | onlyXY * kXY);

    if (const uint32_t loaded = whole | onlyXY) {
      AddForSets(loaded, [&](uint32_t n) {
        AddFromSlot(kLoadSet[n], first);
        Writes(1u << (kHwOutTexcoord + n));
      });
      // Both scalings read the temporary, not the output. A set in both groups keeps z from the
      // first and gets x and y from the second.
      if (whole) AddForSets(whole, [&](uint32_t n) { Add(kScaleSet[n]); });
      if (onlyXY) AddForSets(onlyXY, [&](uint32_t n) { Add(kScaleXY[n]); });
    }
    if (unitW) {
      AddFromSlots(kCollectW, first);
      Add(kNormaliseW);
      left &= ~(kLastThree * kMaskW);
    }
    // Follows the scaling because kMagnitudes reuses r4 to r6, and follows kNormaliseW because
    // both work in scratch 0.
    if (divided) {
      AddFromSlots(kMagnitudes, first);
      Add(kLongest);
      AddFromSlots(kDivideSet, first, hw_encoding::kSlotB);
      left &= ~(kLastThree * kXYZ);
    }
    if (unitW || divided) Writes(0b1110 << kHwOutTexcoord);
  }

  if (!left) return;
#pragma GCC unroll 4
  for (uint32_t n = 0; n < kSets; ++n) {
    const uint32_t components = left >> 4 * n & kMaskAll;
    if (!components) continue;
    HwInstruction copy = kCopySet[n];
    // The move belongs to unit 1, hence the second destination. With 3 in `components`, x and y
    // are written, and z and w of the output keep what an earlier step gave them.
    copy.words[0] |= components << hw_encoding::kDest[1].mask.shift;
    AddFromSlot(copy, first);
    Writes(1u << (kHwOutTexcoord + n));
  }
}

// Bits 0 and 1 of choice pick the set that is read and passed on, bits 2 and 3 the one that gets
// the bytes. For 0b0110, v9 is read and copied to o5, and the bytes go to o4. If both are the same
// set, the later entries replace the copy.
void Tail::DepthBytes(uint32_t choice) {
  using hw_encoding::kDest;
  HwInstruction* at = at_;
  Add(kDepthBytes);
  uint32_t from = choice & 3, to = choice >> 2 & 3;
  // The registers in the table are the first ones: v7 and o3.
  at[0].words[0] += from << hw_encoding::kSource[hw_encoding::kSlotC].reg.shift;
  // Entries 8 and 9 are moves of unit 1 and entry 23 is a multiplication of unit 0, so their
  // destinations lie in different fields. At most 3 is added, so no register number carries over.
  at[8].words[0] += from << kDest[1].reg.shift;
  at[9].words[0] += to << kDest[1].reg.shift;
  at[23].words[0] += to << kDest[0].reg.shift;
  Writes((1u << from | 1u << to) << kHwOutTexcoord);
}

}  // namespace

void EmitFixedSequences(HwProgramState* program) {
  const uint32_t* settings = program->settings;
  program->first = program->prologue;
  HwInstruction* start = program->image + program->first;
  Tail tail(program->image + program->bodyEnd);

  tail.ClipCodes(settings[kPropClipPlanes], settings[kPropPositionTest] == 1);
  if (program->args.flags & kCompileRedirectTexcoords) tail.RedirectedSets(*program);
  // After the redirected sets, so the eye vector replaces a w that they copied. The defaults below
  // come later still and replace whole sets.
  for (uint32_t i = 0, sets = settings[kPropTexcoordW] & 7; sets; sets >>= 1, ++i)
    if (sets & 1) {
      tail.Add(kEyeVector[i]);
      tail.Writes(1u << (kHwOutTexcoord + 1 + i));
    }
  for (uint32_t i = 0, sets = settings[kPropTexcoordDefaults] & 15; sets; sets >>= 1, ++i)
    if (sets & 1) {
      tail.Add(kDefaultSet[i]);
      tail.Writes(1u << (kHwOutTexcoord + i));
    }
  if (settings[kPropDepthBytes] >> 4 & 1) tail.DepthBytes(settings[kPropDepthBytes]);

  // A size that the shader wrote is used even when the setting is off.
  bool ownSize = program->writeMask >> kHwPointSize & 1;
  if (ownSize || settings[kPropPointSize] == 1) {
    if (!ownSize) tail.Add(kDefaultPointSize);
    tail.Add(kPointSquare);
    tail.Writes(1u << kHwOutPointSquare);
  }
  // Changes z of r7, so it has to follow the position test, which works on the depth without the
  // offset.
  if (settings[kPropDepthOffset] == 1) {
    tail.Add(kDepthOffset);
    tail.Writes(1u << kHwOutClipDepthFog | 1u << kHwOutPosition);
  }

  if (settings[kPropTableFog] == 1) {
    tail.Add(kTableFog);
    tail.Writes(1u << 31);
  }

  constexpr uint32_t kFewest = 8;  // instructions before the end
  // The end and up to three instructions after it take four places, so they fit in a block from
  // place 28 at the latest. After 60 instructions nothing is added, as 60 % 32 is 28; after 61,
  // three empty ones lead up to 64.
  constexpr uint32_t kBlock = 32, kBlockWithoutEnd = 29;
  while (tail.At() < start + kFewest) tail.Add(kHwTemplate);
  if (program->args.flags & kCompileEndInsideBlock)
    if ((tail.At() - start) % kBlock >= kBlockWithoutEnd)
      while ((tail.At() - start) % kBlock) tail.Add(kHwTemplate);

  tail.Add(kHwEnd);
  for (uint32_t ends = program->args.flags & kCompileThreeEnds ? 3 : 1; ends; --ends) tail.Add(kHwAfterEnd);
  // Counted from the start of the image, not from `first`, and one past the last instruction.
  program->end = static_cast<uint32_t>(tail.At() - program->image);
  program->outputFlagsFixed = tail.Flags();
}

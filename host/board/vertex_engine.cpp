/*
 * Turns three-word vertex instructions into checked steps, then interprets those steps for a batch
 * of vertices. The VertexProgram constructor takes one instruction at a time through TakeApart,
 * CheckPair and CheckRegisters, and keeps the first fault as text instead of going on.
 * VertexEngine::Run tests that fault, fills the registers with rubbish and hands the steps to
 * Execute, which reads through Read, computes for two units and stores through Write. Temporaries,
 * scratches, clip codes and addresses lie in banks by vertex, while the constants are shared by
 * the batch and can be changed by a program. Running leans on what the checks have refused, so a
 * rule loosened there needs a matching change in Execute, Read or Write.
 */
#include "host/board/vertex_engine.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <limits>

#include "host/board/memory.h"

namespace host::chip {

namespace {

std::string Say(const char* format, ...) __attribute__((format(printf, 1, 2)));
// Formats into a fixed buffer, so a text longer than 159 characters is cut off there and still
// ends properly.
std::string Say(const char* format, ...) {
  char text[160];
  va_list values;
  va_start(values, format);
  vsnprintf(text, sizeof(text), format, values);
  va_end(values);
  return text;
}

// Shifts first and masks afterwards, since >> binds tighter than &. The width has to stay below
// 32, or the shift of 1u is undefined. Field(0x688, 3, 3) gives 0xD1 & 7 = 1.
constexpr uint32_t Field(uint32_t word, uint32_t first, uint32_t bits) { return word >> first & ((1u << bits) - 1); }

// ---- Operations ----------------------------------------------------------------------------------------------------

enum Unit0 : uint8_t {
  // Has no row in kOperations, so TakeApart would refuse it: the constructor has to ask Ends
  // first.
  kEnd = 41,  // up to 95: control
  kNothing = 96,
  kMin = 97,
  kMax = 98,
  kLess = 99,
  kNotGreater = 100,
  kGreater = 101,
  kNotLess = 102,
  kClipCode = 109,
  kAdd = 113,
  kSubtract = 115,
  kMultiply = 117,
  kMultiplyAdd = 118,
  kDot4 = 119,
  kDot3 = 120,
  kNextClipTest = 121,
  kFirstClipTest = 122,
  kDivide = 137,
  kDivideByRoot = 138,
  kReciprocal = 139,
  kPowerOf2 = 145,
  kLogarithm = 146,
  kPower = 147,
};

enum Unit1 : uint8_t {
  kIdle = 0,
  kMove = 1,
  kFraction = 4,
  kFloor = 5,
  kMoveFog = 7,
  kLoadAddress = 9,
  kReciprocal1 = 12,
  kReciprocalRoot = 13,
  kLit = 14,
};

// One row of what the checks need to know about an operation. Part 0 marks the two operations that
// yield no result; they go with anything in the other unit but may not have a target.
struct Operation {
  uint8_t unit, code;
  // Unit 0 takes its sources from the first one on; the single source of a unit 1 operation is the
  // third, C.
  uint8_t sources;
  uint8_t part;  // of the machinery: an instruction can't use one twice
};

constexpr Operation kOperations[] = {
    {0, kNothing, 0, 0},
    {0, kMin, 2, 7},
    {0, kMax, 2, 7},
    {0, kLess, 2, 7},
    {0, kNotGreater, 2, 7},
    {0, kGreater, 2, 7},
    {0, kNotLess, 2, 7},
    {0, kClipCode, 1, 7},
    {0, kAdd, 2, 4},
    {0, kSubtract, 2, 4},
    {0, kMultiply, 2, 3},
    {0, kMultiplyAdd, 3, 3},
    {0, kDot4, 2, 3},
    {0, kDot3, 2, 3},
    {0, kNextClipTest, 2, 3},
    {0, kFirstClipTest, 2, 3},
    {0, kDivide, 2, 1},
    {0, kDivideByRoot, 2, 1},
    {0, kReciprocal, 1, 1},
    {0, kPowerOf2, 1, 2},
    {0, kLogarithm, 1, 2},
    {0, kPower, 2, 2},
    {1, kIdle, 0, 0},
    {1, kMove, 1, 6},
    {1, kFraction, 1, 6},
    {1, kFloor, 1, 6},
    {1, kMoveFog, 1, 6},
    {1, kLoadAddress, 1, 6},
    {1, kReciprocal1, 1, 1},
    {1, kReciprocalRoot, 1, 1},
    {1, kLit, 1, 2},
};

// Gives null for a code without a row, which TakeApart turns into a fault; later callers can
// therefore use the result unchecked. The table is built on the first call and points into
// kOperations. The unit has to be 0 or 1 and the code below 256.
const Operation* Find(uint32_t unit, uint32_t code) {
  static const auto table = [] {
    std::array<std::array<const Operation*, 256>, 2> rows{};
    for (const Operation& operation : kOperations) rows[operation.unit][operation.code] = &operation;
    return rows;
  }();
  return table[unit][code];
}

// ---- Components ----------------------------------------------------------------------------------------------------

enum Selector : uint8_t { kZero = 4, kOne = 5, kOwnNegated = 6, kOwnMagnitude = 7 };

// Shader constants that address register 0 reaches, by component. The first one moves on with the vertex, so that each
// has places of its own.
constexpr int32_t kFixedAddresses[] = {256, 352, 128, 224};

// The table of a light's highlight ends here.
constexpr float kGreatestPower = 127.9961f;

float LitPower(float base, float power) {
  // Written as a negated comparison so that a base that is no number gives 0 too, like zero and
  // negative ones.
  if (!(base > 0)) return 0;
  return static_cast<float>(std::pow(double{base}, double{std::clamp(power, -kGreatestPower, kGreatestPower)}));
}

// Products and sums are exact inside, results are rounded once.
double Dot(const Vector& a, const Vector& b, uint32_t components) {
  // The product of two floats fits a double without rounding, which is why each factor is widened
  // before multiplying and not after.
  double sum = 0;
  for (uint32_t i = 0; i < components; ++i) sum += double{a[i]} * b[i];
  return sum;
}

// Rounds down and keeps the result within 1048576 either way, so that the conversion can't
// overflow: -1.5 becomes -2. No number fails the comparison and ends at the lower limit.
int32_t ToInteger(float value) {
  constexpr float kLimit = 1 << 20;
  return value >= -kLimit ? static_cast<int32_t>(std::floor(std::min(value, kLimit))) : -static_cast<int32_t>(kLimit);
}

}  // namespace

// ---- Taking instructions apart -------------------------------------------------------------------------------------

bool VertexProgram::Ends(const uint32_t* instruction) { return Field(instruction[2], 23, 8) == kEnd; }

// Reads until the end instruction, which adds no step itself. Without one, the words have to be
// readable for the whole limit, and running out of it is a fault. Steps taken before a fault stay
// in the list, so Fault has to be asked before they are used.
VertexProgram::VertexProgram(const uint32_t* words, uint32_t instructionLimit) {
  for (uint32_t i = 0; i < instructionLimit; ++i, words += kInstructionWords) {
    if (Ends(words)) return;
    Step step;
    std::string fault = TakeApart(words, step);
    if (fault.empty()) fault = CheckPair(step);
    if (fault.empty()) fault = CheckRegisters(step);
    if (!fault.empty()) {
      fault_ = Say("instruction %u (%08X %08X %08X): %s", i, words[0], words[1], words[2], fault.c_str());
      return;
    }
    steps_.push_back(step);
    // Gathers which components of each output the program writes anywhere; several steps may each
    // contribute a part of one output.
    for (const Target& target : step.targets)
      if (target.file == kOutput) outputs_[target.number] |= target.mask;
  }
  fault_ = Say("no end within %u instructions", instructionLimit);
}

// Splits the three words into the fields of a step and settles which constant the instruction
// reads. An empty string means success; after a fault the step is only partly filled.
std::string VertexProgram::TakeApart(const uint32_t* words, Step& step) {
  const uint32_t w0 = words[0], w1 = words[1], w2 = words[2];
  step = {};
  step.operations[0] = Field(w2, 23, 8);
  step.operations[1] = Field(w1, 9, 4);
  step.isForEachVertex = w2 >> 31;
  for (uint32_t unit : {0, 1}) {
    const Operation* operation = Find(unit, step.operations[unit]);
    if (!operation) return Say("operation %u:%u has no meaning", unit, step.operations[unit]);
    step.sourceCounts[unit] = operation->sources;
  }
  if (Field(w1, 19, 3)) return "bits are set that have to be clear";

  // Registers have four bits here; one source gets three more.
  constexpr File kSourceFiles[] = {kInput, kTemporary, kScratch, kConstant};
  // The second field names the source that gets the three high bits, and 3 names none. Register 5
  // with high bits 2 becomes 5 + 16 * 2 = 37.
  const uint32_t highBits = Field(w1, 14, 3), hasHighBits = Field(w1, 17, 2);
  const uint32_t registers[] = {Field(w1, 2, 4), Field(w0, 27, 4), Field(w0, 20, 4)};
  const uint32_t files[] = {Field(w1, 7, 2), Field(w1, 0, 2), Field(w0, 25, 2)};
  const bool negations[] = {Field(w1, 6, 1) != 0, Field(w0, 31, 1) != 0, Field(w0, 24, 1) != 0};
  // Four selectors of three bits, the first component lowest: 0x688 is 011 010 001 000, which
  // picks components 0, 1, 2 and 3 in their own places. Read skips the selection for it.
  constexpr uint32_t kPlain = 0x688;
  // This swizzle straddles two words: its low two bits are the top of the second word, the other
  // ten the bottom of the third. B and C have just this one between them, and whichever doesn't
  // get it is read plain.
  const uint32_t shared = Field(w1, 30, 2) | Field(w2, 0, 10) << 2;
  const bool isSharedByC = Field(w2, 22, 1);
  const uint32_t swizzles[] = {Field(w2, 10, 12), isSharedByC ? kPlain : shared, isSharedByC ? shared : kPlain};
  for (uint32_t i = 0; i < 3; ++i) {
    Source& source = step.sources[i];
    source = {.file = kSourceFiles[files[i]],
              .number = static_cast<uint8_t>(registers[i] + (hasHighBits == i ? 16 * highBits : 0)),
              .selectors = {},
              .isPlain = swizzles[i] == kPlain,
              .isNegated = negations[i]};
    for (uint32_t k = 0; k < 4; ++k) source.selectors[k] = Field(swizzles[i], 3 * k, 3);
  }

  constexpr File kTargetFiles[] = {kScratch, kTemporary, kOutput, kConstant};
  constexpr uint32_t kRelativeTarget = 7;
  const uint32_t routes[] = {Field(w1, 22, 3), Field(w1, 27, 3)};
  for (uint32_t unit : {0, 1}) {
    // Both targets are laid out alike in the first word, mask, number and file, with that of unit
    // 0 ten bits higher.
    const uint32_t first = unit == 0 ? 10 : 0;
    step.targets[unit] = {.file = kTargetFiles[Field(w0, first + 8, 2)],
                          .number = static_cast<uint8_t>(Field(w0, first + 4, 4)),
                          .mask = static_cast<uint8_t>(Field(w0, first, 4)),
                          .isRelative = routes[unit] == kRelativeTarget};
  }
  // Addresses have no file code of their own. A load into a scratch register means an address
  // register instead, and CheckRegisters refuses loads that go elsewhere.
  if (step.operations[1] == kLoadAddress && step.targets[1].file == kScratch) step.targets[1].file = kAddress;
  step.addressRegister = Field(w1, 13, 1);
  step.addressComponent = Field(w1, 25, 2);

  // One address goes to the constants: whoever reads one gets the same.
  const uint32_t relativeSource = routes[1] - 4;
  step.isConstantRelative = relativeSource < 3;
  if (step.isConstantRelative && step.targets[0].isRelative) return "two operands are relative";
  // Picks the source whose number counts: the relative one, else the one with the high bits, else
  // the first constant that is read. A value of 3 is harmless, as isConstant checks the range
  // before it indexes.
  uint32_t constantSource = step.isConstantRelative ? relativeSource : hasHighBits;
  // Source C counts as read when either unit uses it. Fields of unread sources may hold leftovers
  // and must not cause a fault.
  auto isRead = [&](uint32_t i) { return i < step.sourceCounts[0] || (i == 2 && step.sourceCounts[1]); };
  auto isConstant = [&](uint32_t i) { return i < 3 && isRead(i) && step.sources[i].file == kConstant; };
  if (step.isConstantRelative && !isConstant(relativeSource)) return "a relative operand is no constant";
  for (uint32_t i = 0; i < 3 && !isConstant(constantSource); ++i) constantSource = i;
  if (isConstant(constantSource)) step.constant = step.sources[constantSource].number;
  for (uint32_t i = 0; i < 3; ++i) {
    // Compares four bits, because just one source can carry the high ones: 37 and 5 differ by 32
    // and pass as the same constant. Read then uses step.constant for both, not the source's own
    // number.
    if (isConstant(i) && (step.sources[i].number ^ step.constant) & 15) return "two constants are read";
  }
  return {};
}

// Refuses pairs that compete for something the engine has once. Needs operation codes that
// TakeApart has already found in the table.
std::string VertexProgram::CheckPair(const Step& step) {
  const uint32_t part = Find(0, step.operations[0])->part;
  // A divide and unit 1's reciprocal, for example, both have part 1 and can't go together. Part 0
  // never collides.
  if (part && part == Find(1, step.operations[1])->part) return "both units need the same part of the engine";
  // Execute relies on this: it reads C again for unit 1, into the same variable that a
  // multiply-add has used.
  if (step.sourceCounts[0] == 3 && step.sourceCounts[1]) return "both units need source C";

  const Source* input = nullptr;
  for (uint32_t unit : {0, 1}) {
    for (uint32_t i = 0; i < step.sourceCounts[unit]; ++i) {
      const Source& source = step.SourceOf(unit, i);
      if (source.file != kInput) continue;
      // Reading one input several times is fine, with different swizzles too; it is a second
      // register number that is refused.
      if (input && input->number != source.number) return "two inputs are read";
      input = &source;
    }
  }

  const Target &first = step.targets[0], &second = step.targets[1];
  // An empty mask writes nothing and so can't clash. Two temporaries or scratches may be written
  // together, and even one register if the masks are disjoint: 0011 and 1100 pass, 0011 and 0110
  // share a component and don't.
  if (!first.mask || !second.mask || first.file != second.file) return {};
  if (first.file == kOutput) return "two outputs are written";
  if (first.file == kConstant) return "two constants are written";
  if (first.number == second.number && first.mask & second.mask) return "both units write the same component";
  return {};
}

std::string VertexProgram::CheckRegisters(const Step& step) {
  // An instruction for each vertex knows the registers of one; the others reach all of them.
  const uint32_t vertices = step.isForEachVertex ? 1 : kVerticesAtOnce;
  // Indexed by File, so the order has to follow that enumeration.
  const uint32_t limits[] = {kVertexInputs, 16 * vertices, 2 * vertices, kVertexConstants, kVertexOutputs, 2};
  for (uint32_t unit : {0, 1}) {
    const uint8_t operation = step.operations[unit];
    for (uint32_t i = 0; i < step.sourceCounts[unit]; ++i) {
      const Source& source = step.SourceOf(unit, i);
      if (source.number >= limits[source.file]) return Say("source register %u doesn't exist", source.number);
    }
    const Target& target = step.targets[unit];
    // Stands before the test for an empty mask, so a relative target that writes nothing is
    // refused as well.
    if (target.isRelative && (target.file != kConstant || !target.mask)) return "a relative target is no constant";
    if (!target.mask) continue;
    // Execute leaves the result of such an operation unset, and this keeps Write from storing it.
    if (Find(unit, operation)->part == 0) return "an operation without a result has a target";
    if (target.number >= limits[target.file]) return Say("target register %u doesn't exist", target.number);
    if (target.file == kConstant && !target.isRelative) return "a constant is written without an address";
    // Register 0 holds the fixed addresses. With numbers from 2 on refused above, just register 1
    // is left, which is why Write doesn't look at the number.
    if (target.file == kAddress && target.number == 0) return "address register 0 is written";
    if (unit == 1 && operation == kLoadAddress && target.file != kAddress) return "an address goes to another register";
    if (unit == 1) continue;
    // Clip codes are kept beside the temporaries under the same numbers, not inside them, so these
    // operations make sense for temporaries alone.
    bool isClipTest = operation == kFirstClipTest || operation == kNextClipTest;
    if ((isClipTest && target.file != kTemporary) || (operation == kClipCode && step.sources[0].file != kTemporary)) {
      return "a clip code in a register that holds none";
    }
  }
  return {};
}

// ---- Running -------------------------------------------------------------------------------------------------------

void VertexEngine::Run(const VertexProgram& program, Vertices& vertices) {
  if (!program.Fault().empty()) Stop("vertex program: %s", program.Fault().c_str());
  FillWithRubbish(vertices);
  for (const Step& step : program.steps_) {
    if (!step.isForEachVertex) {
      // With vertex 0 the bank offset is zero, so the register numbers themselves reach across the
      // banks of all vertices.
      Execute(step, vertices, 0);
      continue;
    }
    // One step is finished for the whole batch before the next begins. Since constants are shared,
    // what a vertex writes there is already seen by the later vertices in the same step.
    for (uint32_t vertex = 0; vertex < kVerticesAtOnce; ++vertex) Execute(step, vertices, vertex);
  }
}

// A linear congruential generator that wraps at 32 bits. Its low bits repeat soon, so callers that
// need few bits take the upper ones.
uint32_t VertexEngine::Rubbish() {
  rubbish_ = rubbish_ * 1664525 + 1013904223;
  return rubbish_;
}

// Other rubbish each time, and a quarter of it no number: whoever multiplies it by zero finds out, too.
void VertexEngine::FillWithRubbish(Vertices& vertices) {
  auto fill = [this](Vector& value) {
    for (float& component : value) {
      uint32_t word = Rubbish();
      // Top bits 00 come up in a quarter of the words. Setting these bits fills the exponent and
      // the quiet bit, which makes the float a quiet NaN.
      if (word >> 30 == 0) word |= 0x7FC00000;
      memcpy(&component, &word, 4);
    }
  };
  std::for_each(temporaries_.begin(), temporaries_.end(), fill);
  std::for_each(scratches_.begin(), scratches_.end(), fill);
  for (Vertex& vertex : vertices) std::for_each(vertex.outputs.begin(), vertex.outputs.end(), fill);
  for (uint32_t& code : clipCodes_) code = Rubbish() >> 16;
  for (auto& address : addresses_)
    for (int32_t& component : address) component = Rubbish() >> 24;
}

// Register 1 gives what the program has loaded for this vertex, which may be negative. Register 0
// gives a fixed start, and its first component adds the vertex: 258 for vertex 2, while the second
// stays at 352 for all.
int32_t VertexEngine::Address(const Step& step, uint32_t vertex) const {
  if (step.addressRegister) return addresses_[vertex][step.addressComponent];
  return kFixedAddresses[step.addressComponent] + (step.addressComponent == 0 ? vertex : 0);
}

void VertexEngine::Read(const Step& step, const VertexProgram::Source& source, const Vertices& vertices,
                        uint32_t vertex, Vector& value) const {
  // Constants outside the range read as four zeros.
  static constexpr Vector kNowhere{};
  const Vector* from = &kNowhere;
  switch (source.file) {
    case VertexProgram::kInput:
      from = &vertices[vertex].inputs[source.number];
      break;
    case VertexProgram::kTemporary:
      from = &temporaries_[source.number + kTemporaries * vertex];
      break;
    case VertexProgram::kScratch:
      from = &scratches_[source.number + kScratches * vertex];
      break;
    default: {
      // Unsigned on purpose for the range check: constant 5 with address -10 wraps to a huge
      // number and reads zeros, while constant 20 with -10 still comes out as 10. The address
      // applies to all constants the instruction reads.
      uint32_t number = step.constant + (step.isConstantRelative ? Address(step, vertex) : 0);
      if (number < constants.size()) from = &constants[number];
      break;
    }
  }
  value = *from;
  if (!source.isPlain) {
    // Selects from the register and not from the value, whose earlier components have already been
    // replaced. The two own selectors take the component at the same place, whatever the others
    // pick.
    for (uint32_t i = 0; i < 4; ++i) {
      switch (source.selectors[i]) {
        case kZero:
          value[i] = 0;
          break;
        case kOne:
          value[i] = 1;
          break;
        case kOwnNegated:
          value[i] = -(*from)[i];
          break;
        case kOwnMagnitude:
          value[i] = std::fabs((*from)[i]);
          break;
        default:
          value[i] = (*from)[source.selectors[i]];
          break;
      }
    }
  }
  // Comes after the selection, so it also turns a selected one into -1 and undoes an own negation.
  if (source.isNegated)
    for (float& component : value) component = -component;
}

// Carries out both units of one instruction for one vertex. Results wait in locals until the end,
// so an instruction can overwrite a register that it reads.
void VertexEngine::Execute(const Step& step, Vertices& vertices, uint32_t vertex) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  // Both units read before either writes.
  Vector a, b, c;
  Vector* const sources[] = {&a, &b, &c};
  // Stays unset for the operations without a result; CheckRegisters has made sure that their masks
  // are empty.
  Vector results[2];
  for (uint32_t i = 0; i < step.sourceCounts[0]; ++i) Read(step, step.sources[i], vertices, vertex, *sources[i]);

  // The parameter types of the passed function decide the precision: doubles for arithmetic,
  // rounded once on storing. Comparisons return a bool, which is stored as 1 or 0.
  auto combine = [&](auto compute) {
    for (uint32_t i = 0; i < 4; ++i) results[0][i] = static_cast<float>(compute(a[i], b[i]));
  };
  const VertexProgram::Target& target = step.targets[0];
  switch (step.operations[0]) {
    case kNothing:
      break;
    case kMin:
      // If either operand is no number, std::min and std::max return their first argument: min(3,
      // NaN) is 3, but min(NaN, 3) is NaN. Swapping the arguments would change that.
      combine([](float x, float y) { return std::min(x, y); });
      break;
    case kMax:
      combine([](float x, float y) { return std::max(x, y); });
      break;
    case kLess:
      combine([](float x, float y) { return x < y; });
      break;
    case kNotGreater:
      // Not the negation of kGreater: with an operand that is no number, both give 0.
      combine([](float x, float y) { return y >= x; });
      break;
    case kGreater:
      combine([](float x, float y) { return y < x; });
      break;
    case kNotLess:
      combine([](float x, float y) { return x >= y; });
      break;
    case kAdd:
      combine([](double x, double y) { return x + y; });
      break;
    case kSubtract:
      combine([](double x, double y) { return x - y; });
      break;
    case kMultiply:
      combine([](double x, double y) { return x * y; });
      break;
    case kMultiplyAdd:
      for (uint32_t i = 0; i < 4; ++i) results[0][i] = static_cast<float>(double{a[i]} * b[i] + c[i]);
      break;
    case kDot4:
      results[0].fill(static_cast<float>(Dot(a, b, 4)));
      break;
    case kDot3:
      results[0].fill(static_cast<float>(Dot(a, b, 3)));
      break;
    case kFirstClipTest:
    case kNextClipTest: {
      // Clip tests bypass Write, so the mask has to be looked at here. Which of its bits are set
      // makes no difference.
      if (!target.mask) break;
      uint32_t& code = clipCodes_[target.number + kTemporaries * vertex];
      // Each further test shifts the code left and adds its own bit, 1 for a negative distance.
      // Negative, positive, negative gives 1, then 2, then 5. The first test drops what was there,
      // including the initial rubbish.
      const uint32_t earlier = step.operations[0] == kNextClipTest ? 2 * code : 0;
      code = earlier + (Dot(a, b, 4) < 0);
      break;
    }
    case kClipCode:
      // Takes the code by the source's register number; the vector read from that temporary isn't
      // used.
      results[0].fill(static_cast<float>(clipCodes_[step.sources[0].number + kTemporaries * vertex]));
      break;
    case kDivide:
      // The divisor is the last component of A and the numerators come from B, so the first
      // argument is ignored.
      combine([&](double, double y) { return y / a[3]; });
      break;
    case kDivideByRoot:
      combine([&](double, double y) { return y / std::sqrt(double{a[3]}); });
      break;
    case kReciprocal:
      results[0].fill(static_cast<float>(1 / double{a[3]}));
      break;
    case kPowerOf2: {
      // An exponent of 2.5 gives 4, 0.5, about 5.657 and 1: the power of the whole part, the
      // fraction, and the full power.
      const float whole = std::floor(a[3]);
      results[0] = {static_cast<float>(std::exp2(double{whole})), a[3] - whole,
                    static_cast<float>(std::exp2(double{a[3]})), 1};
      break;
    }
    case kLogarithm: {
      const float magnitude = std::fabs(a[3]);
      // Zero has no exponent to take apart: frexp would return 0 for both parts and the result
      // would look like an ordinary number.
      if (magnitude == 0) {
        results[0] = {-kInfinity, 1, -kInfinity, 1};
      } else {
        int exponent;
        // frexp gives a mantissa from 0.5 up to 1, so it is doubled here and the exponent lowered
        // by one. For 10 that is 0.625 and 4, which become 1.25 and 3.
        const float mantissa = 2 * std::frexp(magnitude, &exponent);
        results[0] = {static_cast<float>(exponent - 1), mantissa, static_cast<float>(std::log2(double{magnitude})), 1};
      }
      break;
    }
    case kPower:
      results[0] = {1, std::max(a[0], 0.0f), static_cast<float>(std::pow(double{a[1]}, double{b[3]})), 1};
      break;
  }

  if (step.operations[1] != kIdle) {
    // Has to come before the writes below, or unit 1 would see what unit 0 has just computed.
    Read(step, step.sources[2], vertices, vertex, c);
    Vector& result = results[1];
    switch (step.operations[1]) {
      case kMove:
      case kMoveFog:
        result = c;
        break;
      case kFraction:
        // Rounding down keeps the fraction of negative values positive: -0.25 gives 0.75.
        for (uint32_t i = 0; i < 4; ++i) result[i] = c[i] - std::floor(c[i]);
        break;
      case kFloor:
      case kLoadAddress:
        for (uint32_t i = 0; i < 4; ++i) result[i] = std::floor(c[i]);
        break;
      case kReciprocal1:
        result.fill(static_cast<float>(1 / double{c[3]}));
        break;
      case kReciprocalRoot:
        // Takes the magnitude first, so a negative value gives a number here, unlike in
        // kDivideByRoot.
        result.fill(static_cast<float>(1 / std::sqrt(std::fabs(double{c[3]}))));
        break;
      case kLit:
        // The highlight depends on the first component being positive, too. For 0.5, 0.5 and a
        // power of 2 the result is 1, 0.5, 0.25, 1.
        result = {1, std::max(c[0], 0.0f), c[0] > 0 ? LitPower(c[1], c[3]) : 0, 1};
        break;
    }
  }

  // A clip test has stored its code already and left results[0] unset; writing that would spoil
  // the temporary.
  const bool isClipTest = step.operations[0] == kFirstClipTest || step.operations[0] == kNextClipTest;
  // Unit 0 goes first, because its target may be a constant relative to an address register that
  // unit 1 loads in the same instruction. It has to use the old address.
  if (!isClipTest) Write(step, target, vertices, vertex, results[0]);
  Write(step, step.targets[1], vertices, vertex, results[1]);
}

void VertexEngine::Write(const Step& step, const VertexProgram::Target& target, Vertices& vertices, uint32_t vertex,
                         const Vector& value) {
  // Returning here also spares the unset results of idle units from being read.
  if (!target.mask) return;
  Vector* to = nullptr;
  switch (target.file) {
    case VertexProgram::kTemporary:
      to = &temporaries_[target.number + kTemporaries * vertex];
      break;
    case VertexProgram::kScratch:
      to = &scratches_[target.number + kScratches * vertex];
      break;
    case VertexProgram::kOutput:
      to = &vertices[vertex].outputs[target.number];
      break;
    case VertexProgram::kConstant: {
      uint32_t number = target.number + Address(step, vertex);
      // A negative sum has wrapped to a large number, so this one comparison drops writes beyond
      // either end.
      if (number >= constants.size()) return;
      to = &constants[number];
      break;
    }
    case VertexProgram::kAddress:
      for (uint32_t i = 0; i < 4; ++i)
        if (target.mask >> i & 1) addresses_[vertex][i] = ToInteger(value[i]);
      return;
    case VertexProgram::kInput:
      return;
  }
  // Components outside the mask keep their value, which lets both units write parts of one
  // register.
  for (uint32_t i = 0; i < 4; ++i)
    if (target.mask >> i & 1) (*to)[i] = value[i];
}

}  // namespace host::chip

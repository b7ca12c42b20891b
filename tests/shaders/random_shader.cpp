/*
 * Builds random vertex shaders as lists of token statements, together with random constants and
 * inputs to run them on. A Writer draws instructions from two tables and keeps a mask of written
 * components for each temporary, from which later sources choose what they may read. It adds
 * instructions until a budget of slots is nearly used, then appends moves that bring temporaries
 * and the position out. Shader::Tokens joins the statements into one stream, and Shader::IsLegal
 * has Evaluate check it.
 */
#include "tests/shaders/random_shader.h"

#include <algorithm>

namespace shader {

namespace {

// What a random instruction needs to know about its opcode. The mask limits the components that a
// target may get, and rows is nonzero just where the second source spans that many registers in a
// row, which sends the form to AddMatrix.
struct Form {
  uint32_t opcode;
  uint32_t slots;
  uint32_t sources;
  uint32_t mask = 15;
  uint32_t rows = 0;
};

constexpr Form kForms[] = {
    {kMov, 1, 1},         {kAdd, 1, 2}, {kSub, 1, 2},        {kMad, 1, 3},         {kMul, 1, 2},        {kRcp, 1, 1},
    {kRsq, 1, 1},         {kDp3, 1, 2},        {kDp4, 1, 2},         {kMin, 1, 2},        {kMax, 1, 2},
    {kSlt, 1, 2},         {kSge, 1, 2},        {kExp, 12, 1},        {kLog, 12, 1},       {kLit, 1, 1},
    {kDst, 1, 2},         {kFrc, 3, 1, 3},     {kExpp, 1, 1},        {kLogp, 1, 1},       {kNop, 1, 0},
    {kM4x4, 4, 2, 15, 4}, {kM4x3, 3, 2, 7, 3}, {kM3x4, 4, 2, 15, 4}, {kM3x3, 3, 2, 7, 3}, {kM3x2, 2, 2, 3, 2},
};
constexpr Form kMacros[] = {
    {kMpow, 1, 2},    {kMclamp, 1, 3},       {kMcross, 1, 2},   {kMround, 1, 2},  {kMfloor, 1, 1},
    {kMinsert, 1, 1}, {kMextract, 1, 1},     {kMswizzle, 1, 1}, {kMwrmask, 1, 1}, {kMlog, 1, 1},
    {kMexp, 1, 1},    {kMmult, 1, 2, 15, 4}, {kMfrac, 1, 1},    {kMindex, 1, 3},  {kMdp3, 1, 2},
};
constexpr uint32_t kTemporaries = 12;

class Writer {
 public:
  Writer(std::mt19937& random, const Wishes& wishes) : random_(random), wishes_(wishes) {}
  Shader Write();

 private:
  // The end must not be 0, so callers check lists for being empty, and coordinateSets has to be at
  // least 1.
  uint32_t Below(uint32_t end) { return random_() % end; }
  bool Chance(uint32_t percent) { return Below(100) < percent; }
  bool HasMacros() const { return wishes_.layout == Layout::kWithMacros; }

  void Add(std::vector<uint32_t> statement) { shader_.statements.push_back(std::move(statement)); }
  void Declare();
  void AddRandom();
  void AddMatrix(const Form& form);
  void AddIndexedMove();
  void LoadAddress();
  void Finish();

  uint32_t Source();
  uint32_t Constant(uint32_t rows = 1);
  uint32_t Swizzle(uint32_t written);
  uint32_t Target(uint32_t mask);
  void MarkWritten(uint32_t target);

  std::mt19937& random_;
  const Wishes wishes_;
  Shader shader_;
  uint32_t slots_ = 0;
  // One mask per temporary, with bit 0 for the first component. A temporary at 0 is not offered as
  // a source.
  std::array<uint32_t, kTemporaries> written_{};
  uint32_t last_ = 0;  // temporary that was written: what comes next often reads it, or writes it again
  // Constant() makes relative reads only once this is set.
  bool hasAddress_ = false;
  // An instruction has one constant and one input, except where the layout has macros.
  uint32_t constant_ = 0, input_ = 0;
};

// Packs four choices of two bits each, the first one lowest. A component is drawn again until its
// bit is set in written, so a mask of 0 would loop forever. A replicated swizzle draws once:
// component 2 gives 2 + 8 + 32 + 128 = 170.
uint32_t Writer::Swizzle(uint32_t written) {
  if (written == 15 && Chance(40)) return kPlain;
  const bool isReplicated = Chance(30);
  uint32_t swizzle = 0, component = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    if (i == 0 || !isReplicated) {
      do component = Below(4);
      while (!(written >> component & 1));
    }
    swizzle |= component << 2 * i;
  }
  return swizzle;
}

// Often where direct constants end.
uint32_t Writer::Constant(uint32_t rows) {
  // A matrix has to end within 256 constants: with 4 rows the highest first row is 252, and the
  // last row is 255. The other branch draws 124 to 131, on both sides of 128.
  uint32_t number = Chance(25) ? 124 + Below(8) : Below(257 - rows);
  bool isRelative = hasAddress_ && Chance(30);
  // With macros the rows of a relative constant start out below 128: 4 rows begin at 124 at most.
  if (isRelative && HasMacros()) number = std::min(number, 128 - rows);
  return From(kConst, number, 0) | (isRelative ? kRelative : 0);
}

// While no temporary has been written, kinds 0 to 4 fall through to an input, so the first sources
// have something to read.
uint32_t Writer::Source() {
  const uint32_t kind = Below(10);
  uint32_t token;
  std::vector<uint32_t> usable;
  for (uint32_t i = 0; i < kTemporaries; ++i)
    if (written_[i]) usable.push_back(i);
  if (kind < 5 && !usable.empty()) {
    // last_ starts as 0 before anything is written, hence the look at its mask.
    const uint32_t number = written_[last_] && Chance(40) ? last_ : usable[Below(usable.size())];
    token = From(kTemp, number, Swizzle(written_[number]));
  } else if (kind < 7) {
    // 0 means that this instruction has not chosen yet. Without macros a second input source
    // reuses the register and only draws a new swizzle.
    if (!input_ || HasMacros()) input_ = From(kInput, Below(16), 0);
    token = input_ | Swizzle(15) << 16;
  } else {
    if (!constant_ || HasMacros()) constant_ = Constant();
    token = constant_ | Swizzle(15) << 16;
  }
  return token | (Chance(25) ? kNegated : 0);
}

uint32_t Writer::Target(uint32_t mask) {
  mask &= Chance(40) ? 15 : 1 + Below(15);
  // The random mask may miss the form's mask, as 3 & 12 does. Bit 1 is in the mask of every form,
  // so 2 is a legal replacement.
  if (!mask) mask = 2;
  switch (Below(20)) {
    case 0:
    case 1:
      return To(kColour, Below(2), mask);
    case 2:
    case 3:
    case 4:
      return To(kCoordinates, Below(wishes_.coordinateSets), mask);
    case 5:
      // This register takes its value from the first component, so a mask without it goes to a
      // temporary instead.
      if (mask & 1) return To(kRasterizer, 1, Chance(50) ? 1 : mask);
      break;
    case 6:
      if (mask & 1 && wishes_.hasPointSize) return To(kRasterizer, 2, Chance(50) ? 1 : mask);
      break;
    case 7:
      return To(kRasterizer, 0, mask);
  }
  return To(kTemp, Chance(30) ? last_ : Below(kTemporaries), mask);
}

// Takes apart a target token: type in bits 28 to 30, mask from bit 16, number in the low byte.
// Masks add up, because a partial write leaves the other components as they were.
void Writer::MarkWritten(uint32_t target) {
  if ((target >> 28 & 7) != kTemp) return;
  last_ = target & 0xFF;
  written_[last_] |= target >> 16 & 15;
}

void Writer::Declare() {
  if (HasMacros()) return;
  for (uint32_t i = 0; i < 16; ++i) Add({kDcl, kRegister | Below(12) | Below(8) << 16, To(kInput, i)});
  for (uint32_t i = Below(4); i-- > 0;) {
    std::vector<uint32_t> definition = {kDef, To(kConst, Below(256))};
    for (uint32_t k = 0; k < 4; ++k) {
      // Sixteenths from -2 to 1.9375. The token carries the bits of the float, which Evaluate
      // copies back.
      float value = Below(64) / 16.0f - 2;
      definition.push_back(reinterpret_cast<uint32_t&>(value));
    }
    Add(definition);
  }
}

void Writer::LoadAddress() {
  const uint32_t from = Chance(60)   ? Constant() | Swizzle(15) << 16
                        : Chance(60) ? From(kInput, Below(16), Swizzle(15))
                                     : Source();
  Add({kMov, To(kAddress, 0, Chance(50) ? 1 : 15), from});
  // Set after the source was drawn, so that the first load cannot itself be relative to an address
  // that holds nothing.
  hasAddress_ = true;
  ++slots_;
}

// Adds nothing if target and sources overlap; no slot is counted then, and the loop in Write draws
// again.
void Writer::AddMatrix(const Form& form) {
  // The target of a matrix is none of its sources.
  const uint32_t target = Target(form.mask);
  uint32_t vector = Source();
  uint32_t matrix = 0;
  const uint32_t vectorType = vector >> 28 & 7;
  // With 4 rows this is 0 to 8, so that the last row is temporary 11 at most.
  const uint32_t firstRow = Below(kTemporaries - form.rows + 1);
  if (Chance(15) &&
      std::all_of(&written_[firstRow], &written_[firstRow] + form.rows, [](uint32_t w) { return w == 15; })) {
    matrix = From(kTemp, firstRow);
  } else if (vectorType != kInput && Chance(15)) {
    matrix = From(kInput, Below(17 - form.rows));
  } else {
    // A vector that is a constant is replaced as a whole, swizzle and sign included, since a
    // second constant would break the limit of one.
    matrix = Constant(form.rows) | kPlain << 16;
    // Vector and matrix may start with the same constant.
    if (vectorType == kConst && !HasMacros()) vector = matrix;
  }
  // The subtraction is unsigned: target 5 and rows from 3 give 2, which is below 4 and overlaps,
  // while target 2 wraps to a huge number and does not.
  auto overlaps = [&](uint32_t source, uint32_t rows) {
    return (target >> 28 & 7) == kTemp && (source >> 28 & 7) == kTemp && (target & 0xFF) - (source & 0xFF) < rows;
  };
  if (overlaps(vector, 1) || overlaps(matrix, form.rows)) return;
  Add({form.opcode, target, vector, matrix});
  MarkWritten(target);
  slots_ += form.slots;
}

void Writer::AddIndexedMove() {
  const bool hasFourRows = Chance(40);
  const uint32_t target =
      To(kTemp, Below(hasFourRows ? kTemporaries - 3 : kTemporaries), Chance(50) ? 15 : 1 + Below(15));
  const uint32_t number = Chance(30) ? 122 + Below(8) : 4 + Below(200);
  // Bits 26 and 27 of the target ask for four rows; Machine::Index tests for both.
  Add({kMindex, target | (hasFourRows ? 3u << 26 : 0), Chance(50) ? From(kInput, Below(16), Swizzle(15)) : Source(),
       From(kConst, number, Swizzle(15)) | kRelative, From(kConst, kIndexConstant)});
  for (uint32_t i = 0; i < (hasFourRows ? 4 : 1); ++i) MarkWritten(target + i);
  ++slots_;
  // The indexed move leaves the address in doubt, so a new load follows at once for later relative
  // reads.
  LoadAddress();
}

void Writer::AddRandom() {
  constant_ = input_ = 0;
  if (shader_.version == kVersion11 && Chance(6)) return LoadAddress();
  // The 2 in the upper half is the number of tokens that follow. Evaluate skips them by it, so
  // their bits may be anything.
  if (Chance(1)) return Add({kComment | 2u << 16, random_(), random_()});
  const Form& form = HasMacros() && Chance(30) ? kMacros[Below(std::size(kMacros))] : kForms[Below(std::size(kForms))];
  if (form.rows) return AddMatrix(form);
  if (form.opcode == kMindex) {
    if (shader_.version == kVersion11) AddIndexedMove();
    return;
  }
  std::vector<uint32_t> statement = {form.opcode};
  if (form.opcode != kNop) {
    statement.push_back(Target(form.mask));
    for (uint32_t i = 0; i < form.sources; ++i) statement.push_back(Source());
    if (form.opcode == kMswizzle) {
      // The choice of components stands in the statement itself.
      uint32_t& from = statement.back();
      // With the plain swizzle set below, a selector may ask for any component, so a temporary
      // must hold all four.
      if ((from >> 28 & 7) == kTemp && written_[from & 0xFF] != 15) return;
      from = (from & ~(0xFF << 16 | kNegated)) | kPlain << 16;
      uint32_t choice = kRegister;
      constexpr uint32_t kSelectors[] = {0, 1, 2, 3, 4, 5, 16, 17, 18, 19, 32};
      for (uint32_t i = 0; i < 4; ++i) choice |= kSelectors[Below(std::size(kSelectors))] << 6 * i;
      statement.push_back(choice);
    }
    // The reference does not run kMwrmask, so its target must not count as written.
    if (form.opcode != kMwrmask) MarkWritten(statement[1]);
  }
  slots_ += form.slots;
  Add(std::move(statement));
}

// What the temporaries hold comes out, and the position is whole.
void Writer::Finish() {
  uint32_t set = 0;
  for (uint32_t i = 0; i < kTemporaries; ++i) {
    if (!written_[i] || (!wishes_.keepsAllTemporaries && Chance(50))) continue;
    const uint32_t from = From(kTemp, i, Swizzle(written_[i]));
    if (i % 2) {
      Add({kMov, To(kCoordinates, set++ % wishes_.coordinateSets), from});
    } else {
      // Even temporaries get a colour component each: 0, 4 and 8 go to components 0, 1 and 2 of
      // the first colour, 2, 6 and 10 to those of the second.
      Add({kMul, To(kColour, i / 2 % 2, 1u << i / 4), from, from});
    }
  }
  if (Chance(70)) {
    Add({kM4x4, To(kRasterizer, 0), From(kInput, Below(16)), From(kConst, 124 + Below(5))});
  } else {
    Add({kMov, To(kRasterizer, 0), From(kInput, Below(16))});
  }
}

Shader Writer::Write() {
  // What Finish may need at most: 12 temporaries at one slot each, and 4 for the matrix.
  constexpr uint32_t kEndSlots = 16;
  shader_.layout = wishes_.layout;
  shader_.version = Chance(75) ? kVersion11 : kVersion10;
  Declare();
  if (wishes_.keepsAllTemporaries) {
    for (uint32_t i = 0; i < kTemporaries; ++i, ++slots_) {
      Add({kMov, To(kTemp, i), From(kInput, i)});
      written_[i] = 15;
    }
  }
  // With 128 slots and none used, wanted is 17 to 115. The last instruction may start at 98 and
  // cost 12, which makes 126 with the end. The maximum keeps the argument of Below at 1 or more,
  // so a small wish still gets a random instruction.
  const uint32_t wanted =
      kEndSlots + slots_ + 1 + Below(std::max(wishes_.slots, kEndSlots + slots_ + 14) - kEndSlots - slots_ - 13);
  while (slots_ + kEndSlots < wanted) AddRandom();
  Finish();
  // Moves the shader out, so a Writer serves for one call.
  return std::move(shader_);
}

float RandomValue(std::mt19937& random) {
  const uint32_t kind = random() % 10;
  if (kind < 6) return random() % 4096 / 1024.0f - 2;
  if (kind < 8) return random() % 7 - 3.0f;
  return random() % 480 / 16.0f;
}

}  // namespace

std::vector<uint32_t> Shader::Tokens() const {
  std::vector<uint32_t> tokens = {version};
  for (const auto& statement : statements) tokens.insert(tokens.end(), statement.begin(), statement.end());
  tokens.push_back(kEnd);
  return tokens;
}

bool Shader::IsLegal() const {
  // Both checks follow masks and not values, so default constants and inputs are enough.
  const Results results = Evaluate(Tokens(), layout, {}, {});
  return !results.readsNothing && results.position.mask == 15;
}

Shader RandomShader(std::mt19937& random, const Wishes& wishes) { return Writer(random, wishes).Write(); }

Constants RandomConstants(std::mt19937& random) {
  Constants constants;
  for (Vector& constant : constants)
    for (float& value : constant) value = RandomValue(random);
  // Set after the random values, which would otherwise replace the scale that Machine::Index
  // multiplies by.
  constants[kIndexConstant] = {2, 128, 2, 2};
  return constants;
}

Inputs RandomInputs(std::mt19937& random) {
  Inputs inputs;
  for (Vector& input : inputs)
    for (float& value : input) value = RandomValue(random);
  return inputs;
}

}  // namespace shader

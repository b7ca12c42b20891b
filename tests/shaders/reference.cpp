/*
 * Runs a shader's tokens in software and keeps with each value an error, the distance by which
 * another sound result may differ. Evaluate applies constant definitions first, then gives the
 * instructions in order to a Machine, which reads sources, computes through Apply and writes
 * temporaries, the address or the results. Apply finds errors by repeating a function with shifted
 * sources, so doubt travels from one instruction to the next. Where the doubt grows too large the
 * error becomes kOpen, and Number::Allows then accepts whatever it is compared with. Reading what
 * was never written does not stop the run but sets readsNothing.
 */
#include "tests/shaders/reference.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <limits>

namespace shader {

namespace {

constexpr float kOpen = std::numeric_limits<float>::infinity();

using Sources = std::array<Vector, 3>;
using Function = std::function<Vector(const Sources&)>;

// A product of two floats is exact in double, so arithmetic done there is rounded just once, here.
float Rounded(double value) { return static_cast<float>(value); }

// A result is as sure as its sources: each doubt is tried out, alone and together with the others.
Numbers Apply(const std::array<Numbers, 3>& sources, uint32_t count, const Function& function) {
  Sources values;
  for (uint32_t i = 0; i < 3; ++i)
    for (uint32_t k = 0; k < 4; ++k) values[i][k] = sources[i][k].value;
  // The result for the values as they stand. The trials that follow only add to its errors.
  const Vector exact = function(values);
  Numbers numbers;
  for (uint32_t k = 0; k < 4; ++k) numbers[k] = {exact[k], 0};

  Vector change;
  auto look = [&](const Sources& tried) {
    const Vector other = function(tried);
    for (uint32_t c = 0; c < 4; ++c) {
      // Equal results are caught first, because the difference of two equal infinities is not a
      // number.
      const float difference = other[c] == exact[c] ? 0 : std::fabs(other[c] - exact[c]);
      // The negated comparison also lets in a difference that is NaN, and once change holds NaN it
      // keeps it. The error then becomes NaN, and the last loop opens the number.
      if (!(difference <= change[c]) && !std::isnan(change[c])) change[c] = difference;
    }
  };
  auto add = [&] {
    // Twice the largest change, as the trials only sample the range, and a little for rounding: a
    // change of 0.001 at value 5 adds 0.002005. A component that did not react gets nothing, so it
    // stays exact.
    for (uint32_t c = 0; c < 4; ++c)
      if (change[c] != 0) numbers[c].error += 2 * change[c] + std::fabs(exact[c]) * 1e-6f;
  };
  // The ends alone can hide a change. For the fraction of 100 with an error of 1, both 99 and 101
  // give 0 like the value itself, but -0.6 tries 99.4 and finds 0.4.
  constexpr float kSides[] = {-1, -0.6f, 0.3f, 1};
  uint32_t doubts = 0;
  for (uint32_t i = 0; i < count; ++i) {
    for (uint32_t k = 0; k < 4; ++k) {
      if (sources[i][k].error == 0) continue;
      ++doubts;
      change = {};
      Sources tried = values;
      for (float side : kSides) {
        tried[i][k] = values[i][k] + side * sources[i][k].error;
        look(tried);
      }
      // For an open source the sides are infinities, and NaN is tried as well. Results that do not
      // use this component come out the same and stay sure.
      if (sources[i][k].IsOpen()) {
        tried[i][k] = std::numeric_limits<float>::quiet_NaN();
        look(tried);
      }
      add();
    }
  }
  if (doubts > 1) {
    change = {};
    // One bit for each source: its doubtful components all move up or down together, which makes
    // eight combinations for three sources.
    for (uint32_t signs = 0; signs < 8; ++signs) {
      Sources tried = values;
      for (uint32_t i = 0; i < count; ++i)
        for (uint32_t k = 0; k < 4; ++k)
          if (sources[i][k].error != 0) tried[i][k] += (signs >> i & 1 ? 1 : -1) * sources[i][k].error;
      look(tried);
    }
    add();
  }
  for (Number& number : numbers) {
    // With a great doubt the next operation may jump anywhere.
    const float most = 0.01f * std::max(1.0f, std::fabs(number.value));
    // The limit is 0.5 for a value of 50 and 0.01 for values up to 1. Beyond it, or for NaN, the
    // value is replaced by 0, so that no NaN is handed on.
    if (std::isnan(number.value) || !(number.error <= most)) number = {0, kOpen};
  }
  return numbers;
}

// Components of a source, before its swizzle, that the written components of a result need.
uint32_t Needs(uint32_t opcode, uint32_t source, uint32_t written) {
  // Has to agree with what FunctionOf reads. A bit too many would call a legal shader illegal, and
  // one too few would miss a read of nothing.
  switch (opcode) {
    case kRcp:
    case kRsq:
    case kExp:
    case kLog:
    case kExpp:
    case kLogp:
    case kMexp:
    case kMlog:
      return 8;
    case kMpow:
      // The base is the second component of the first source, the power the fourth of the second.
      return source == 0 ? 2 : 8;
    case kDp3:
    case kMdp3:
      return 7;
    case kDp4:
      return 15;
    case kLit:
      // The second component of the result depends on the first of the source. The third also
      // needs the second and fourth: 1 + 2 + 8 = 11. The other two are always 1.
      return (written & 2 ? 1 : 0) | (written & 4 ? 11 : 0);
    case kDst:
      return written & (source == 0 ? 6 : 10);
    case kMcross:
      // Each component of a cross product uses the two others of its sources: writing only the
      // first needs 2 + 4 = 6.
      return (written & 6 ? 1 : 0) | (written & 5 ? 2 : 0) | (written & 3 ? 4 : 0);
    default:
      return written;
  }
}

// What is no number stays so, whichever source it is: the compiler may exchange them.
float Least(float a, float b) { return std::isnan(a) ? a : b < a || std::isnan(b) ? b : a; }
// Negating twice keeps the rule for NaN in one place: for 2 and 5, the least of -2 and -5 is -5,
// which gives 5.
float Greatest(float a, float b) { return -Least(-a, -b); }

float Power(float base, float power) { return Rounded(std::pow(double{base}, double{power})); }

// The highlight counts only if diffuse is above 0: 0.5, 0.5 and power 2 give {1, 0.5, 0.25, 1},
// while a diffuse of 0 gives {1, 0, 0, 1}.
Vector LitOf(float diffuse, float highlight, float power) {
  constexpr float kMost = 127.9961f;
  Vector lit = {1, 0, 0, 1};
  if (diffuse > 0) {
    lit[1] = diffuse;
    if (highlight > 0) lit[2] = Power(highlight, std::clamp(power, -kMost, kMost));
  }
  return lit;
}

// Whole part, fraction and full result side by side: 2.5 gives 4, 0.5 and about 5.657.
Vector PartialExp(float w) {
  const float whole = std::floor(w);
  return {Power(2, whole), w - whole, Power(2, w), 1};
}

// Exponent, mantissa and full logarithm of the magnitude: -10 gives 3, 10 / 8 = 1.25 and about
// 3.322.
Vector PartialLog(float w) {
  const float magnitude = std::fabs(w);
  // Zero needs a case of its own, since the division below would be 0 / 0.
  if (magnitude == 0) return {-kOpen, 1, -kOpen, 1};
  const float exponent = std::floor(std::log2(magnitude));
  return {exponent, Rounded(magnitude / std::exp2(double{exponent})), Rounded(std::log2(double{magnitude})), 1};
}

Vector Each(const std::function<double(uint32_t)>& compute) {
  return {Rounded(compute(0)), Rounded(compute(1)), Rounded(compute(2)), Rounded(compute(3))};
}
Vector All(double value) {
  return Each([value](uint32_t) { return value; });
}

double Product(const Vector& a, const Vector& b, uint32_t components) {
  double sum = 0;
  for (uint32_t i = 0; i < components; ++i) sum += double{a[i]} * double{b[i]};
  return sum;
}

// Everything but matrices, moves of whole registers by index, and loads of a0.
Function FunctionOf(uint32_t opcode, Layout layout) {
  // Decides what kExp and kLog mean: with macros they give the separate parts, otherwise the full
  // result in all components. An opcode that is not listed gets an empty function, which throws
  // when called.
  const bool isPartial = layout == Layout::kWithMacros;
  switch (opcode) {
    case kMov:
    case kMinsert:
    case kMextract:
      return [](const Sources& s) { return s[0]; };
    case kAdd:
      return [](const Sources& s) { return Each([&](uint32_t i) { return double{s[0][i]} + s[1][i]; }); };
    case kSub:
      return [](const Sources& s) { return Each([&](uint32_t i) { return double{s[0][i]} - s[1][i]; }); };
    case kMul:
      return [](const Sources& s) { return Each([&](uint32_t i) { return double{s[0][i]} * s[1][i]; }); };
    case kMad:
      return [](const Sources& s) { return Each([&](uint32_t i) { return double{s[0][i]} * s[1][i] + s[2][i]; }); };
    case kRcp:
      return [](const Sources& s) { return All(1 / double{s[0][3]}); };
    case kRsq:
      return [](const Sources& s) { return All(1 / std::sqrt(std::fabs(double{s[0][3]}))); };
    case kDp3:
    case kMdp3:
      return [](const Sources& s) { return All(Product(s[0], s[1], 3)); };
    case kDp4:
      return [](const Sources& s) { return All(Product(s[0], s[1], 4)); };
    case kMin:
      return [](const Sources& s) { return Each([&](uint32_t i) { return Least(s[0][i], s[1][i]); }); };
    case kMax:
      return [](const Sources& s) { return Each([&](uint32_t i) { return Greatest(s[0][i], s[1][i]); }); };
    // The comparison yields a bool, which becomes 1 or 0 on its way through Each.
    case kSlt:
      return [](const Sources& s) { return Each([&](uint32_t i) { return s[0][i] < s[1][i]; }); };
    case kSge:
      return [](const Sources& s) { return Each([&](uint32_t i) { return s[0][i] >= s[1][i]; }); };
    case kExp:
      if (isPartial) return [](const Sources& s) { return PartialExp(s[0][3]); };
      return [](const Sources& s) { return All(Power(2, s[0][3])); };
    case kLog:
      if (isPartial) return [](const Sources& s) { return PartialLog(s[0][3]); };
      return [](const Sources& s) { return All(PartialLog(s[0][3])[2]); };
    case kExpp:
      return [](const Sources& s) { return PartialExp(s[0][3]); };
    case kLogp:
      return [](const Sources& s) { return PartialLog(s[0][3]); };
    case kMexp:
      return [](const Sources& s) { return All(Power(2, s[0][3])); };
    case kMlog:
      return [](const Sources& s) { return All(PartialLog(s[0][3])[2]); };
    case kLit:
      return [](const Sources& s) { return LitOf(s[0][0], s[0][1], s[0][3]); };
    case kDst:
      return [](const Sources& s) { return Vector{1, Rounded(double{s[0][1]} * s[1][1]), s[0][2], s[1][3]}; };
    case kFrc:
    case kMfrac:
      return [](const Sources& s) { return Each([&](uint32_t i) { return s[0][i] - std::floor(s[0][i]); }); };
    case kMfloor:
      return [](const Sources& s) { return Each([&](uint32_t i) { return std::floor(s[0][i]); }); };
    case kMround:
      return [](const Sources& s) {
        // The sum is rounded to float before floor. For 0.5 and the float just below 0.5 it
        // becomes 1 and the result is 1, where the sum in double would give 0.
        return Each([&](uint32_t i) { return std::floor(Rounded(double{s[0][i]} + s[1][i])); });
      };
    case kMpow:
      return [](const Sources& s) { return All(Power(s[0][1], s[1][3])); };
    // The upper bound is applied last and wins if the bounds are crossed: between 5 and 3 the
    // result is 3.
    case kMclamp:
      return
          [](const Sources& s) { return Each([&](uint32_t i) { return Least(Greatest(s[0][i], s[1][i]), s[2][i]); }); };
    case kMcross:
      return [](const Sources& s) {
        const Vector &a = s[0], &b = s[1];
        auto difference = [&](uint32_t i, uint32_t j) {
          // One product is rounded by itself and the other goes exactly into the subtraction, as
          // with a multiplication followed by a multiply-add.
          return Rounded(double{a[i]} * b[j] - Rounded(double{a[j]} * b[i]));
        };
        return Vector{difference(1, 2), difference(2, 0), difference(0, 1), 1};
      };
    default:
      return nullptr;
  }
}

// Holds the registers while a shader runs. Instructions must come in the order of the shader, as
// each one sees the values and masks that earlier ones left.
class Machine {
 public:
  Machine(Layout layout, const Constants& constants, const Inputs& inputs)
      : layout_(layout), constants_(constants), inputs_(inputs) {}

  // One instruction and its parameters.
  void Run(const uint32_t* tokens, uint32_t length);

  Results results;

 private:
  // Of a register that lies some numbers farther on.
  Numbers Read(uint32_t token, uint32_t needed, uint32_t further = 0);
  Result& Target(uint32_t token);
  void Write(uint32_t token, const Numbers& numbers, uint32_t mask);
  void Index(const uint32_t* tokens);

  Layout layout_;
  Constants constants_;
  // Only a reference, so the inputs must outlive the machine.
  const Inputs& inputs_;
  std::array<Result, 16> temporaries_;
  Result address_;
  // Takes writes to register types that Target does not know.
  Result nowhere_;
};

uint32_t TypeOf(uint32_t token) { return token >> 28 & 7; }
// Address, fog and point size have one component, whatever the mask says.
uint32_t MaskOf(uint32_t token) {
  const bool isScalar = TypeOf(token) == kAddress || (TypeOf(token) == kRasterizer && (token & 0xFF) != 0);
  return isScalar ? 1 : token >> 16 & 15;
}

Numbers Machine::Read(uint32_t token, uint32_t needed, uint32_t further) {
  const uint32_t number = (token & 0x7FF & ~kRelative) + further;
  Numbers from;
  uint32_t written = 15;
  switch (TypeOf(token)) {
    case kTemp:
      written = temporaries_[number].mask;
      // An unwritten component reads as open, so results that depend on it are not compared.
      for (uint32_t i = 0; i < 4; ++i) from[i] = written >> i & 1 ? temporaries_[number].numbers[i] : Number{0, kOpen};
      break;
    case kInput:
      for (uint32_t i = 0; i < 4; ++i) from[i] = {inputs_[number][i], 0};
      break;
    case kConst: {
      float index = number;
      bool isKnown = true;
      if (token & kRelative) {
        // A relative read before any load of the address is a read of nothing, too.
        results.readsNothing |= address_.mask == 0;
        index += address_.numbers[0].value;
        // An address in doubt may pick another register altogether, so even a small error makes
        // the constant open.
        isKnown = address_.numbers[0].error == 0;
      }
      // Tested before the index is converted to an unsigned number, which a negative float would
      // not survive.
      isKnown &= index >= 0 && index < constants_.size();
      for (uint32_t i = 0; i < 4; ++i)
        from[i] = isKnown ? Number{constants_[static_cast<uint32_t>(index)][i], 0} : Number{0, kOpen};
      break;
    }
  }
  Numbers numbers;
  for (uint32_t i = 0; i < 4; ++i) {
    const uint32_t component = token >> (16 + 2 * i) & 3;
    numbers[i] = from[component];
    // What infinity leads to is nobody's business.
    if (!std::isfinite(numbers[i].value)) numbers[i] = {0, kOpen};
    // needed counts positions after the swizzle, written counts components of the register. With
    // swizzle 85 all positions read component 1, so only bit 1 of written matters.
    results.readsNothing |= (needed >> i & 1) && !(written >> component & 1);
    if (token & kNegated) numbers[i].value = -numbers[i].value;
  }
  return numbers;
}

Result& Machine::Target(uint32_t token) {
  const uint32_t number = token & 0xFF;
  switch (TypeOf(token)) {
    case kTemp:
      return temporaries_[number];
    case kAddress:
      return address_;
    case kRasterizer:
      return number == 0 ? results.position : number == 1 ? results.fog : results.pointSize;
    case kColour:
      return results.colours[number];
    case kCoordinates:
      return results.coordinates[number];
    default:
      return nowhere_;
  }
}

// Components outside the mask keep what they had, and the target's mask only grows. The caller's
// mask narrows the token's further, for instance to one row of a matrix.
void Machine::Write(uint32_t token, const Numbers& numbers, uint32_t mask) {
  mask &= MaskOf(token);
  Result& target = Target(token);
  for (uint32_t i = 0; i < 4; ++i)
    if (mask >> i & 1) target.numbers[i] = numbers[i];
  target.mask |= mask;
}

void Machine::Run(const uint32_t* tokens, uint32_t length) {
  const uint32_t opcode = *tokens & 0xFFFF;
  if (opcode == kNop || opcode == kMwrmask) return;
  if (opcode == kMindex) return Index(tokens);
  const uint32_t target = tokens[1];

  if (opcode == kMswizzle) {
    // Six bits for each component: 0-3 one of the source, 4 and 5 the numbers 0 and 1, 16-19 and 32 negated.
    uint32_t needed = 0;
    // Selectors 4, 5 and 32 are plain numbers and read nothing. 18 without its 16 is 2, so it
    // needs the third component.
    for (uint32_t i = 0; i < 4; ++i) {
      const uint32_t selector = tokens[3] >> 6 * i & 63;
      if ((selector & ~16u) < 4 && MaskOf(target) >> i & 1) needed |= 1u << (selector & 3);
    }
    const Numbers from = Read(tokens[2], needed);
    Numbers to;
    for (uint32_t i = 0; i < 4; ++i) {
      const uint32_t selector = tokens[3] >> 6 * i & 63;
      switch (selector) {
        case 4:
          to[i] = {0, 0};
          break;
        case 5:
          to[i] = {1, 0};
          break;
        case 32:
          to[i] = {-1, 0};
          break;
        default:
          to[i] = from[selector & 3];
          if (selector & 16) to[i].value = -to[i].value;
      }
    }
    return Write(target, to, 15);
  }

  // In these names the components come before the rows: kM4x3 makes three products of four
  // components each.
  struct {
    uint32_t opcode, rows, components;
  } constexpr kMatrices[] = {{kM4x4, 4, 4}, {kM4x3, 3, 4}, {kM3x4, 4, 3}, {kM3x3, 3, 3}, {kM3x2, 2, 3}, {kMmult, 4, 4}};
  for (const auto& matrix : kMatrices) {
    if (matrix.opcode != opcode) continue;
    // The rows are instructions of their own: a later one reads what an earlier one has written.
    const uint32_t all = (1u << matrix.components) - 1;
    for (uint32_t row = 0; row < matrix.rows; ++row) {
      // A row whose component is masked out is not computed, and its register is not read, so that
      // one need not be written.
      if (!(MaskOf(target) >> row & 1)) continue;
      const Function dot = FunctionOf(matrix.components == 4 ? kDp4 : kDp3, layout_);
      Write(target, Apply({Read(tokens[2], all), Read(tokens[3], all, row)}, 2, dot), 1u << row);
    }
    return;
  }

  std::array<Numbers, 3> sources;
  // The length includes the opcode and the target: a kMad has 5 tokens and thus 3 sources, as many
  // as the array holds.
  for (uint32_t i = 0; i + 2 < length; ++i) sources[i] = Read(tokens[2 + i], Needs(opcode, i, MaskOf(target)));
  Numbers numbers = Apply(sources, length - 2, FunctionOf(opcode, layout_));
  if (TypeOf(target) == kAddress) {
    // Loads of the address round down. 2.5 with an error of 0.01 gives a sure 2, but 2.999 with
    // 0.002 may be 2 or 3 and becomes open.
    numbers = Apply({numbers}, 1, FunctionOf(kMfloor, layout_));
  } else if (opcode == kExp && layout_ == Layout::kWithDeclarations) {
    // A series.
    for (Number& number : numbers) number.error += std::fabs(number.value) * 1e-5f;
  }
  if (opcode == kMcross) {
    // Either product may be the one that is rounded first.
    for (uint32_t i = 0; i < 3; ++i) {
      const uint32_t j = (i + 1) % 3, k = (i + 2) % 3;
      const float sum =
          std::fabs(sources[0][j].value * sources[1][k].value) + std::fabs(sources[0][k].value * sources[1][j].value);
      // The allowance follows the products, not their difference: if both are 6, the result is 0
      // but may be off by 12 * 2e-7.
      if (sum != 0) numbers[i].error += sum * 2e-7f;
    }
  }
  // kFrc yields its first two components only, whatever the token's mask says.
  Write(target, numbers, opcode == kFrc ? 3 : 15);
}

// Computes an address, stores it, then copies one or four constants relative to it. With four
// rows, an index of 5.3 becomes 5, a scale of 2 makes it 10, and constant 20 leads to 30 through
// 33.
void Machine::Index(const uint32_t* tokens) {
  const uint32_t target = tokens[1];
  const bool hasFourRows = (target >> 26 & 3) == 3;
  const Function floor = FunctionOf(kMfloor, layout_);
  Numbers index = Apply({Read(tokens[2], 1)}, 1, floor);
  if (hasFourRows) index = Apply({index, Read(tokens[4], 1)}, 2, FunctionOf(kMul, layout_));
  Write(To(kAddress, 0), index, 1);
  for (uint32_t row = 0; row < (hasFourRows ? 4 : 1); ++row) {
    // The register number is in the low bits of the token, so adding the row moves on to the next
    // register with the same mask.
    Write(target + row, Read(tokens[3], MaskOf(target), row), 15);
  }
  // What the address register holds afterwards depends on how far the constants lay.
  address_.numbers[0].error = kOpen;
}

}  // namespace

bool Number::Allows(float other) const {
  // Two infinities match whatever their signs. A NaN passes only where the number is open.
  if (IsOpen() || (std::isinf(value) && std::isinf(other))) return true;
  return other == value || std::fabs(other - value) <= error;
}

Results Evaluate(const std::vector<uint32_t>& tokens, Layout layout, Constants constants, const Inputs& inputs) {
  const bool hasDeclarations = layout == Layout::kWithDeclarations;
  auto lengthOf = [&](uint32_t at) -> uint32_t {
    const uint32_t opcode = tokens[at] & 0xFFFF;
    // A comment states its own length, and its contents may look like instructions.
    if (opcode == kComment) return 1 + (tokens[at] >> 16 & 0x7FFF);
    // These have fixed lengths, as their data need not carry the register flag by which the loop
    // below finds the end of other instructions.
    if (hasDeclarations && (opcode == kDcl || opcode == kDefB)) return 3;
    if (hasDeclarations && opcode == kDef) return 6;
    uint32_t end = at + 1;
    while (end < tokens.size() && tokens[end] & kRegister) ++end;
    return end - at;
  };
  if (hasDeclarations) {
    // Definitions are gathered before anything runs, so they hold for the whole shader and replace
    // the caller's constants. Both walks start after the version and rely on kEnd, since they do
    // not check the size.
    for (uint32_t at = 1; (tokens[at] & 0xFFFF) != kEnd; at += lengthOf(at))
      if ((tokens[at] & 0xFFFF) == kDef) memcpy(&constants[tokens[at + 1] & 0xFF], &tokens[at + 2], 16);
  }
  Machine machine(layout, constants, inputs);
  for (uint32_t at = 1; (tokens[at] & 0xFFFF) != kEnd; at += lengthOf(at)) {
    const uint32_t opcode = tokens[at] & 0xFFFF;
    const bool isOther =
        opcode == kComment || (hasDeclarations && (opcode == kDcl || opcode == kDefB || opcode == kDef));
    if (!isOther) machine.Run(&tokens[at], lengthOf(at));
  }
  return machine.results;
}

}  // namespace shader

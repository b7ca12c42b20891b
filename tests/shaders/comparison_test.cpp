// Shaders run on the engine give what their tokens say.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <functional>
#include <limits>

#include "driver/shaders/vs/toolkit.h"
#include "host/board/vertex_engine.h"
#include "host/engine/engine.h"
#include "tests/random.h"
#include "tests/shaders/random_shader.h"

namespace shader {
namespace {

using host::chip::VertexEngine;
using host::chip::VertexProgram;

// The table in SetDriverConstants has 32 rows, so it fills registers 352 to 383. In the tests
// below, k(n) is register 352 + n.
constexpr uint32_t kFirstDriverConstant = 352;
// Marks constants and inputs that a program has no business reading. Arithmetic with a NaN gives
// NaN again, and a check written as !(difference <= slack) reports it, where difference > slack
// would let it pass.
constexpr float kNoNumber = std::numeric_limits<float>::quiet_NaN();

std::string Say(const char* format, ...) __attribute__((format(printf, 1, 2)));
// vsnprintf cuts a longer text after 199 characters, so a message may lose its end but can't run
// over the buffer.
std::string Say(const char* format, ...) {
  char text[200];
  va_list values;
  va_start(values, format);
  vsnprintf(text, sizeof(text), format, values);
  va_end(values);
  return text;
}

// Holds the two objects of one compile and releases both, the program first. Copying is deleted
// because a second destructor would release the same pointers again.
class Program {
 public:
  // The tokens outlive the buffer made from them: the destructor releases the buffer before the
  // members go. args comes by value, so the compiler gets the address of a copy and not of the
  // caller's settings.
  Program(const Shader& shader, ShaderCompileArgs args) : tokens_(shader.Tokens()) {
    const bool hasMacros = shader.layout == Layout::kWithMacros;
    auto* create = hasMacros ? ShaderTokenBufferCreate8 : ShaderTokenBufferCreate;
    buffer_ = create(tokens_.data(), tokens_.size() * 4);
    program_ = ShaderObjCompile(buffer_, &args);
  }
  ~Program() {
    ShaderObjRelease(program_);
    ShaderObjRelease(buffer_);
  }
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  CHwVertexProgram* Get() const { return program_; }
  // Needs a program that compiled, hence the null check in Difference before the first use. The
  // size comes in bytes and is turned into a number of instructions.
  VertexProgram Image() const {
    return VertexProgram(reinterpret_cast<const uint32_t*>(ShaderObjGetImage(program_)),
                         ShaderObjGetImageSize(program_) / sizeof(HwInstruction));
  }
  // The first export gives the size of the records in bytes and the second fills a vector of that
  // size, so their order is fixed.
  std::vector<HwConstRecord> Definitions() const {
    uint32_t bytes = 0;
    EXPECT_TRUE(ShaderObjExport(program_, 3, &bytes, sizeof(bytes)));
    std::vector<HwConstRecord> records(bytes / sizeof(HwConstRecord));
    EXPECT_TRUE(ShaderObjExport(program_, 4, records.data(), bytes));
    return records;
  }
  // Disassembles the tokens, not the compiled words. The text arrives through a global pointer,
  // which has to go back to null before this returns, or later output would go to a string of a
  // finished call.
  std::string Listing() const {
    std::string listing;
    host::machine.debugger = &listing;
    buffer_->Disassemble(false);
    host::machine.debugger = nullptr;
    return listing;
  }

 private:
  const std::vector<uint32_t> tokens_;
  CShaderTokenBuffer* buffer_;
  CHwVertexProgram* program_;
};

// A viewport of 640 x 480, and what else the driver keeps there while a shader is bound.
void SetDriverConstants(VertexEngine& engine) {
  // The powers of ln2 below are the series of 2^-x = e^(-x ln2): 1 - x ln2 + (x ln2)^2 / 2 and so
  // on up to the seventh power. Its leading 1 is the x of the second of the two rows.
  const float ln2 = std::log(2.0f);
  // Rows are found by their position: row 12 lands in register 364, where the clip planes begin.
  // Dropping one of the empty rows would move those after it.
  const Vector constants[] = {
      {320, -240, 1, 1},
      {320, 240, 0, 0},
      {},
      {},
      {},
      {},
      {},
      {},
      {},
      {},
      {},
      {},
      {1, 0, 0, 1},
      {0, 1, 0, 0.5f},
      {0, 0, 1, -0.5f},
      {-1, 0, 0, 1},
      {0, -1, 0, 0.25f},
      {0.5f, 0.5f, 0, 0},
      {1, 0, 0, 4},
      {-0.5f, -0.5f, 0.5f, 0.5f},
      {8160, 8160, -8160, -8160},
      {128, 0.25f, 0.5f, 0.75f},
      {0.25f, 0, 0, 0.5f},
      {},
      {0.5f, 0.125f, 8, 786432},
      {-ln2, std::pow(ln2, 2.0f) / 2, -std::pow(ln2, 3.0f) / 6, std::pow(ln2, 4.0f) / 24},
      {1, -std::pow(ln2, 5.0f) / 120, std::pow(ln2, 6.0f) / 720, -std::pow(ln2, 7.0f) / 5040},
      {65536, 256, 0.0039215088f, 1 / 1024.0f},
      {16777216, 16777215, 0.03125f, 0.96875f},
      {8388608, 0.05f, 31, 1 / 31.0f},
      {0, 0.0625f, 0, 0},
      {2, 3, 4, 5},
  };
  std::copy(std::begin(constants), std::end(constants), engine.constants.begin() + kFirstDriverConstant);
}

// Later writes win over earlier ones: NaN everywhere, then the caller's constants from register 0,
// the program's own definitions, and last the driver's rows. A register that none of them sets
// stays NaN.
VertexEngine::Vertices RunProgram(const Program& program, const Constants& constants,
                                  const std::array<Inputs, 3>& inputs) {
  VertexEngine engine;
  engine.constants.fill({kNoNumber, kNoNumber, kNoNumber, kNoNumber});
  std::copy(constants.begin(), constants.end(), engine.constants.begin());
  for (const HwConstRecord& record : program.Definitions())
    memcpy(&engine.constants[record.constantRegister], record.value, 16);
  SetDriverConstants(engine);
  // Inputs that the program doesn't ask for aren't there.
  const uint32_t inputMask = ShaderObjGetInputMask(program.Get());
  VertexEngine::Vertices vertices;
  for (uint32_t vertex = 0; vertex < 3; ++vertex) {
    for (uint32_t i = 0; i < 16; ++i) {
      // Bit i of the mask stands for input i. A program that reads an input its mask leaves out
      // computes with NaN, so a wrong mask shows up as a wrong result.
      if (inputMask >> i & 1)
        vertices[vertex].inputs[i] = inputs[vertex][i];
      else
        vertices[vertex].inputs[i].fill(kNoNumber);
    }
  }
  engine.Run(program.Image(), vertices);
  return vertices;
}

// Empty when the program does what the shader says, for three vertices made from the seed.
std::string Difference(const Shader& shader, ShaderCompileArgs args, uint32_t seed) {
  Program program(shader, args);
  // A text of whatever kind counts as a difference, so a refusal and a fault of the image are
  // reported like a wrong number. Both end the comparison before anything runs.
  if (!program.Get()) return "refused";
  if (std::string fault = program.Image().Fault(); !fault.empty()) return fault;

  // The numbers depend on the seed and not on the shader, so a shader that has been cut down meets
  // the same constants and inputs as the whole one.
  std::mt19937 random(seed);
  const Constants constants = RandomConstants(random);
  // Braces evaluate from left to right, which fixes the draws that a vertex gets. Arguments of a
  // function call would have no such order.
  const std::array<Inputs, 3> inputs = {RandomInputs(random), RandomInputs(random), RandomInputs(random)};
  const VertexEngine::Vertices vertices = RunProgram(program, constants, inputs);

  const uint32_t outputFlags = ShaderObjGetOutputFlags(program.Get());
  const bool isRedirected = args.flags & kCompileRedirectTexcoords;
  for (uint32_t vertex = 0; vertex < 3; ++vertex) {
    const Results expected = Evaluate(shader.Tokens(), shader.layout, constants, inputs[vertex]);
    const auto& outputs = vertices[vertex].outputs;
    std::string difference;
    // Compares the components that the shader wrote with one output register, beginning at
    // component place. Fog sits in w of output 10, so its x is read at 3 + 0; its mask may hold no
    // more than x, or place + i would pass the end of the register. A later difference replaces an
    // earlier one of the same vertex.
    auto compare = [&](const char* name, uint32_t number, const Result& result, uint32_t output, uint32_t place = 0) {
      // The flag has the number of the output, except for fog, which shares output 10 with other
      // values and has flag 31.
      const uint32_t flag = output == 10 && place == 3 ? 31 : output;
      if (result.mask && !(outputFlags >> flag & 1))
        difference = Say("%s%u: output flag %u is missing", name, number, flag);
      for (uint32_t i = 0; i < 4; ++i) {
        if (!(result.mask >> i & 1) || result.numbers[i].Allows(outputs[output][place + i])) continue;
        difference = Say("%s%u.%c of vertex %u is %.9g, not %.9g", name, number, "xyzw"[i], vertex,
                         outputs[output][place + i], result.numbers[i].value);
      }
    };
    compare("oPos", 0, expected.position, 11);
    compare("oFog", 0, expected.fog, 10, 3);
    for (uint32_t i = 0; i < 2; ++i) compare("oD", i, expected.colours[i], 1 + i);
    // Coordinates begin at output 3. When they are redirected, sets 4 and 5 aren't compared.
    for (uint32_t i = 0; i < (isRedirected ? 4 : 6); ++i) compare("oT", i, expected.coordinates[i], 3 + i);

    // The screen: what the viewport makes of the position, and a square around it.
    const Vector &position = outputs[11], &screen = outputs[0];
    // The comparisons are strict, so a w of 0 fails them and the divisions below have a divisor.
    // Positions far outside the screen are left out as well.
    const bool isOnScreen =
        std::fabs(position[0]) < 100 * std::fabs(position[3]) && std::fabs(position[1]) < 100 * std::fabs(position[3]);
    if (isOnScreen) {
      const double w = position[3];
      // The driver's first two rows written out: x / w = 0.5 gives 320 + 160 = 480, and y / w =
      // 0.5 gives 240 - 120 = 120.
      const double places[] = {320 + 320 * position[0] / w, 240 - 240 * position[1] / w, position[2] / w, 1 / w};
      for (uint32_t i = 0; i < 4; ++i) {
        // Rounding to the nearest sixteenth moves a coordinate by up to 1/32 = 0.03125, for which
        // 0.04 leaves room. Depth and 1 / w get 1e-6 instead.
        const double slack = std::fabs(places[i]) * 1e-5 + (i < 2 ? 0.04 : 1e-6);
        if (!(std::fabs(screen[i] - places[i]) <= slack))
          difference = Say("the screen's %c of vertex %u is %.9g, not %.9g", "xyzw"[i], vertex, screen[i], places[i]);
        // A sixteenth is a power of two, so the remainder is exact and is 0 just for its
        // multiples.
        if (i < 2 && args.flags & kCompileOffsetPosition && std::fmod(screen[i], 1 / 16.0f) != 0)
          difference = Say("the screen's %c of vertex %u is %.9g, between sixteenths", "xyzw"[i], vertex, screen[i]);
      }
      const bool hasSize = expected.pointSize.mask && !expected.pointSize.numbers[0].IsOpen();
      if (hasSize && std::fabs(expected.pointSize.numbers[0].value) < 1e6f) {
        const Number& size = expected.pointSize.numbers[0];
        for (uint32_t i = 0; i < 4; ++i) {
          // Output 9 holds left, top, right and bottom: i & 1 picks x or y, and the first two lie
          // half a size before the point. A point at x = 100 with size 8 has its edges at 96 and
          // 104.
          const double edge = screen[i & 1] + (i < 2 ? -0.5 : 0.5) * size.value;
          if (!(std::fabs(outputs[9][i] - edge) <= size.error + std::fabs(edge) * 1e-6))
            difference = Say("edge %u of point %u is %.9g, not %.9g", i, vertex, outputs[9][i], edge);
        }
      }
    }
    if (!difference.empty()) return difference;
  }
  return {};
}

// Leaves out and straightens what the difference doesn't need.
void CutDown(Shader& shader, const std::function<bool(const Shader&)>& isWrong) {
  // The shader has to be wrong when it comes in. It changes through this function alone, which
  // takes over a candidate that is legal and still wrong, so the same holds at the end. The
  // difference that is left may be another than the one at the start.
  auto attempt = [&](const Shader& smaller) {
    if (!smaller.IsLegal() || !isWrong(smaller)) return false;
    shader = smaller;
    return true;
  };
  // A statement may become removable once another that depended on it has gone, so the passes
  // repeat until one removes nothing.
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    // Going backwards, an erased statement shifts just those that have been tried already, and i
    // stays within the shorter list.
    for (uint32_t i = shader.statements.size(); i-- > 0;) {
      Shader smaller = shader;
      smaller.statements.erase(smaller.statements.begin() + i);
      hasChanged |= attempt(smaller);
    }
  }
  for (uint32_t i = 0; i < shader.statements.size(); ++i) {
    const uint32_t opcode = shader.statements[i][0] & 0xFFFF;
    // The words after the destination aren't sources here. In a def they are the numbers
    // themselves, and clearing bits would change the constant.
    if (opcode == kDcl || opcode == kDef || opcode == kComment || opcode == kMswizzle) continue;
    // Word 0 is the opcode and word 1 the destination, so sources begin at word 2.
    for (uint32_t k = 2; k < shader.statements[i].size(); ++k) {
      // Three changes, each on a fresh copy: no negation, the plain swizzle in bits 16 to 23, no
      // address register. Those that succeed stay, so a source can lose all three. A change that
      // leaves the word as it was isn't tried, as it would cost a compile and a run.
      for (uint32_t change : {0, 1, 2}) {
        Shader simpler = shader;
        uint32_t& source = simpler.statements[i][k];
        if (change == 0) source &= ~kNegated;
        if (change == 1) source = (source & ~(0xFFu << 16)) | kPlain << 16;
        if (change == 2) source &= ~kRelative;
        if (source != shader.statements[i][k]) attempt(simpler);
      }
    }
  }
}

// Takes the shader by value because CutDown changes it. Settings and seed stay the same
// throughout, since other numbers might not show the difference.
std::string Report(Shader shader, ShaderCompileArgs args, uint32_t seed) {
  CutDown(shader, [&](const Shader& smaller) { return !Difference(smaller, args, seed).empty(); });
  Program program(shader, args);
  std::string report = Difference(shader, args, seed) +
                       Say("\nflags %u, param %u, SEED=%u\n", args.flags, args.param, seed) + program.Listing();
  const auto* words = reinterpret_cast<const uint32_t*>(ShaderObjGetImage(program.Get()));
  // An instruction has 12 bytes, printed as three words.
  for (uint32_t i = 0; i < ShaderObjGetImageSize(program.Get()) / 12; ++i)
    report += Say("%08X %08X %08X\n", words[3 * i], words[3 * i + 1], words[3 * i + 2]);
  return report;
}

// A seed starts its own generator, so a failing one can be run without those before it. FAIL
// returns from this function, so the first failing seed ends the loop and the slow report is made
// once.
void CompareRandomShaders(Layout layout) {
  for (uint32_t seed = Given("SEED"), end = seed + Given("CALLS", 50); seed < end; ++seed) {
    std::mt19937 random(seed);
    // The slots run from 24 to 24 + 104 = 128, and about one shader in four gets
    // keepsAllTemporaries.
    const Shader shader = RandomShader(
        random, {.layout = layout, .slots = 24 + random() % 105, .keepsAllTemporaries = random() % 4 == 0});
    ASSERT_TRUE(shader.IsLegal());
    // The mask 0x7D leaves out bit 1 and the bits from 7 up. The second number runs from 1 to 4.
    ShaderCompileArgs args = {static_cast<uint32_t>(random() & 0x7D), 1 + static_cast<uint32_t>(random() % 4)};
    if (layout == Layout::kWithDeclarations) args.flags &= ~kCompileCopyPropagation;
    if (!Difference(shader, args, seed).empty()) FAIL() << Report(shader, args, seed);
  }
}

}  // namespace

TEST(ShaderComparison, StreamsWithDeclarations) { CompareRandomShaders(Layout::kWithDeclarations); }
TEST(ShaderComparison, StreamsWithMacros) { CompareRandomShaders(Layout::kWithMacros); }

// Nine small shaders run with both layouts and seven sets of flags, which makes 14 runs apiece
// except for the case that is skipped below.
TEST(ShaderComparison, NamedCases) {
  using Statements = std::vector<std::vector<uint32_t>>;
  // A swizzle has two bits for a component, with x in the lowest. 0x55 is 01 four times and
  // repeats y, while 0x39 is 00 11 10 01 and turns a register to yzwx.
  constexpr uint32_t kX = 0x00, kY = 0x55, kZ = 0xAA;
  auto r = [](uint32_t n, uint32_t mask = 15) { return To(kTemp, n, mask); };
  auto t = [](uint32_t n) { return To(kCoordinates, n); };
  auto input = [](uint32_t n) { return From(kInput, n); };
  auto constant = [](uint32_t n, uint32_t swizzle = kPlain) { return From(kConst, n, swizzle); };
  const uint32_t a0 = To(kAddress, 0, 1);
  // A statement is an opcode, a destination and its sources. A matrix takes its rows from
  // consecutive constants, so m4x4 with c126 reads c126 to c129. In the last case the two turns by
  // 0x39 add up, and t0 gets zwxy of the product.
  const struct {
    const char* name;
    Statements statements;
  } cases[] = {
      {"a matrix across the end of direct constants",
       {{kM4x4, t(0), input(0), constant(126)}, {kM3x3, To(kCoordinates, 1, 7), input(1), constant(127)}}},
      {"a matrix across it by address",
       {{kMov, a0, constant(kIndexConstant, kX)}, {kM4x4, t(0), input(0), constant(122) | kRelative}}},
      {"a matrix and a vector that start with the same constant",
       {{kM4x4, t(0), constant(20), constant(20)}, {kM3x2, To(kCoordinates, 1, 3), input(2), input(2)}}},
      {"a distance of negated sources", {{kDst, t(0), input(0) | kNegated, constant(3) | kNegated}}},
      {"three swizzles",
       {{kMov, r(0), input(0)},
        {kMov, r(1), input(1)},
        {kMov, r(2), input(2)},
        {kMad, t(0), From(kTemp, 0, kX), From(kTemp, 1, kY), From(kTemp, 2, kZ) | kNegated}}},
      {"an address that is loaded through the address",
       {{kMov, a0, constant(kIndexConstant, kX)},
        {kMov, a0, constant(kIndexConstant - 2, kX) | kRelative},
        {kMov, t(0), constant(10) | kRelative}}},
      {"exponents and logarithms",
       {{kExp, t(0), From(kInput, 0, kX)},
        {kLog, t(1), From(kInput, 0, kY)},
        {kExpp, t(2), input(1)},
        {kLogp, t(3), input(1)}}},
      {"a component that waits behind readers of its register",
       {{kMov, r(2), input(2)},
        {kMov, r(3), input(3)},
        {kMov, r(5), input(5)},
        {kMov, To(kColour, 0, 1), From(kTemp, 2)},
        {kM3x4, r(5, 9), From(kTemp, 3), constant(128)},
        {kLogp, r(3, 4), constant(199)},
        {kMax, r(3, 5), constant(124), From(kTemp, 3)},
        {kMov, t(1), From(kTemp, 3, 0x76)},
        {kMov, t(2), From(kTemp, 5)}}},
      {"a register that is turned in place",
       {{kMul, r(0), input(0), input(0)}, {kMov, r(0), From(kTemp, 0, 0x39)}, {kMov, t(0), From(kTemp, 0, 0x39)}}},
  };
  for (const auto& [name, statements] : cases) {
    for (Layout layout : {Layout::kWithDeclarations, Layout::kWithMacros}) {
      // Without declarations there are no constants behind c127 by address.
      if (layout == Layout::kWithMacros && statements.size() == 2 && statements[0][1] == a0) continue;
      Shader shader = {layout, kVersion11, statements};
      // The cases write no position themselves, so one is added. It comes from v15, which none of
      // them reads.
      shader.statements.push_back({kMov, To(kRasterizer, 0), input(15)});
      for (uint32_t flags : {0, 1, 16, 17, 48, 49, 64}) {
        const ShaderCompileArgs args = {flags, 4};
        // What is streamed into EXPECT_EQ is evaluated on failure alone, so passing cases aren't
        // cut down. After a failure the loop goes on to the other cases.
        EXPECT_EQ(Difference(shader, args, 1), "") << name << "\n" << Report(shader, args, 1);
      }
    }
  }
}

// What the settings add to a program follows from them alone, however often they have changed.
TEST(ShaderSettings, LeaveTheProgramOfAFreshCompile) {
  constexpr uint32_t kSettings[] = {kPropClipPlanes,  kPropPointSize,          kPropTexcoordW,    kPropTexcoordDefaults,
                                    kPropDepthOffset, kPropTexcoordProcessing, kPropPositionTest, kPropDepthBytes};
  for (uint32_t seed = Given("SEED"), end = seed + Given("CALLS", 12); seed < end; ++seed) {
    std::mt19937 random(seed);
    const Shader shader = RandomShader(random, {.slots = 24 + random() % 40});
    const ShaderCompileArgs args = {static_cast<uint32_t>(random() & 0x3D), 4};
    Program changed(shader, args);
    uint32_t settings[std::size(kSettings)] = {};
    for (uint32_t change = 0; change < 10; ++change) {
      const uint32_t which = random() % std::size(kSettings);
      // About two draws in three give a pattern of bits 0 to 9 and bit 31, the others 0 or 1,
      // which also switches settings off again.
      settings[which] = random() % 3 ? random() & 0x800003FF : random() % 2;
      ShaderObjSetProperty(changed.Get(), kSettings[which], settings[which]);
      ShaderObjEmitFixed(changed.Get());

      Program fresh(shader, args);
      // The fresh program is told of settings that are still 0, though the changed one may not
      // have heard of them. So an explicit 0 has to equal a setting that was never made.
      for (uint32_t i = 0; i < std::size(kSettings); ++i) ShaderObjSetProperty(fresh.Get(), kSettings[i], settings[i]);
      ShaderObjEmitFixed(fresh.Get());
      const uint32_t bytes = ShaderObjGetImageSize(fresh.Get());
      // The sizes are compared first, because memcmp reads this many bytes from both images.
      ASSERT_EQ(ShaderObjGetImageSize(changed.Get()), bytes) << seed;
      ASSERT_EQ(memcmp(ShaderObjGetImage(changed.Get()), ShaderObjGetImage(fresh.Get()), bytes), 0) << seed;
      ASSERT_EQ(ShaderObjGetOutputFlags(changed.Get()), ShaderObjGetOutputFlags(fresh.Get())) << seed;
      ASSERT_EQ(changed.Image().Fault(), "") << seed;
    }
  }
}

// The shader just copies, so its outputs can be foretold: input 0 becomes the position, and input
// 1 + i becomes set i in output 3 + i. What departs from that is due to the settings, whose
// formulas are worked out here from the driver's rows.
TEST(ShaderSettings, AddWhatTheirFormulasSay) {
  // Position, and four whole sets of coordinates.
  Shader shader;
  shader.statements.push_back({kMov, To(kRasterizer, 0), From(kInput, 0)});
  for (uint32_t i = 0; i < 4; ++i) shader.statements.push_back({kMov, To(kCoordinates, i), From(kInput, 1 + i)});

  for (uint32_t seed = Given("SEED"), end = seed + Given("CALLS", 12); seed < end; ++seed) {
    std::mt19937 random(seed);
    Constants constants{};
    std::array<Inputs, 3> inputs = {RandomInputs(random), RandomInputs(random), RandomInputs(random)};
    // w lies between 0.5 and 0.5 + 63 / 16 = 4.4375, so no vertex is behind the eye until one is
    // put there below.
    for (Inputs& input : inputs) input[0][3] = 0.5f + random() % 64 / 16.0f;
    auto run = [&](uint32_t flags, std::initializer_list<std::array<uint32_t, 2>> settings) {
      Program program(shader, {flags, 4});
      for (auto [id, value] : settings) ShaderObjSetProperty(program.Get(), id, value);
      ShaderObjEmitFixed(program.Get());
      return RunProgram(program, constants, inputs);
    };
    // This engine doesn't run anything. It holds the table so that k can look up the rows that the
    // programs get.
    VertexEngine driver;
    SetDriverConstants(driver);
    auto k = [&](uint32_t number) { return driver.constants[kFirstDriverConstant + number]; };
    const uint32_t flags = seed & 1 ? kCompileOptimise | kCompileOffsetPosition : 0;

    // Clip codes: behind the eye, the guard band, then the planes; the last test is the lowest bit.
    inputs[seed % 3][0][3] *= seed & 2 ? -1 : 1e-5f;
    const uint32_t planes = 1 + random() % 63;
    for (bool hasTest : {false, true}) {
      const auto vertices = run(flags, {{kPropClipPlanes, planes}, {kPropPositionTest, hasTest}});
      for (const auto& vertex : vertices) {
        const Vector &position = vertex.outputs[11], &screen = vertex.outputs[0];
        uint32_t code = 0;
        // A test moves the earlier ones up by a bit. With planes = 5 and no position test, plane 0
        // ends in bit 1 and plane 2 in bit 0, as planes that are off take no bit.
        auto test = [&code](bool isOutside) { code = 2 * code + isOutside; };
        if (hasTest) {
          test(position[3] <= 0);
          test(screen[2] > 1);
          test(screen[1] < -8160);
          test(screen[0] > 8160);
          test(screen[2] < 0);
          test(screen[1] > 8160);
          test(screen[0] < -8160);
        }
        for (uint32_t i = 0; i < 6; ++i) {
          double distance = 0;
          for (uint32_t c = 0; c < 4; ++c) distance += double{position[c]} * k(12 + i)[c];
          if (planes >> i & 1) test(distance < 0);
        }
        EXPECT_EQ(vertex.outputs[10][0], code) << seed;
      }
    }
    // Puts the vertex back in front of the eye, as the slopes and quotients below need ordinary
    // places on the screen.
    inputs[seed % 3][0][3] = 2;

    // Depth bias by the triangle's slope, and the default size of points.
    const auto plain = run(flags, {});
    const auto biased = run(flags, {{kPropDepthOffset, 1}, {kPropPointSize, 1}});
    const Vector &p = plain[0].outputs[0], &q = plain[1].outputs[0], &r = plain[2].outputs[0];
    // Two edges of the triangle on the screen give its depth per pixel along x and y, and the
    // steeper one counts. Edges (10, 0, 1) and (0, 10, 0) have area 100 and slopes 0.1 and 0, so
    // the offset is 0.1 * 0.5 + 0.125 = 0.175.
    const double ax = q[0] - p[0], ay = q[1] - p[1], az = q[2] - p[2], bx = r[0] - p[0], by = r[1] - p[1],
                 bz = r[2] - p[2];
    const double area = ax * by - ay * bx;
    const double slope = std::max(std::fabs((az * by - ay * bz) / area), std::fabs((ax * bz - az * bx) / area));
    const double offset = slope * k(24)[0] + k(24)[1];
    for (uint32_t vertex = 0; vertex < 3; ++vertex) {
      const auto& outputs = biased[vertex].outputs;
      // The slopes are divided by the area, and with a tiny one rounding errors would swamp them.
      if (std::fabs(area) > 1) {
        EXPECT_NEAR(outputs[10][2], offset, offset * 1e-3) << seed;
        EXPECT_NEAR(outputs[0][2], plain[vertex].outputs[0][2] + offset, offset * 1e-3 + 1e-5) << seed;
      }
      // The size of 4 is multiplied by -0.5 or 0.5, so the edges lie 2 pixels to either side of
      // the point.
      for (uint32_t i = 0; i < 4; ++i)
        EXPECT_EQ(outputs[9][i], k(18)[3] * k(19)[i] + plain[vertex].outputs[0][i & 1]) << seed;
    }

    // Coordinates: whole sets and pairs scaled, made unit vectors across the sets, or cut down to a cube.
    const uint32_t redirected = flags | kCompileRedirectTexcoords;
    const auto scaled = run(redirected, {{kPropTexcoordProcessing, 1 | 4 | 2 << 6 | 8 << 6}});
    const auto grouped = run(redirected, {{kPropTexcoordProcessing, 3 << 4}});
    const auto eye = run(flags, {{kPropTexcoordW, 7}, {kPropTexcoordDefaults, 1}});
    const auto divided = run(redirected, {{kPropTexcoordProcessing, 5 << 10}});
    const auto usual = run(flags, {{kPropTexcoordDefaults, 0b1010}, {kPropTableFog, 1}});
    for (uint32_t vertex = 0; vertex < 3; ++vertex) {
      auto set = [&](uint32_t n) { return inputs[vertex][1 + n]; };
      const auto& s = scaled[vertex].outputs;
      const auto& g = grouped[vertex].outputs;
      // Sets 1 to 3 are taken as three rows. Their w column becomes a unit vector: 2, 3, 6 has
      // length 7 and gives 2/7, 3/7, 6/7. The other columns are divided by the greatest number on
      // the diagonal, but by no less than 1: a diagonal of 4, 0.5, 2 divides them by 4.
      const double length = std::hypot(set(1)[3], set(2)[3], set(3)[3]);
      const double cube = std::max({1.0f, std::fabs(set(1)[0]), std::fabs(set(2)[1]), std::fabs(set(3)[2])});
      for (uint32_t i = 0; i < 4; ++i) {
        // Sets 0 and 2 are scaled in xyz by a single number, 2 and 4, and sets 1 and 3 in x and y
        // by a pair. The factor 1 stands for components that must come through unchanged.
        EXPECT_FLOAT_EQ(s[3][i], set(0)[i] * (i < 3 ? k(31)[0] : 1)) << seed;
        EXPECT_FLOAT_EQ(s[4][i], set(1)[i] * (i < 2 ? k(25)[2 + i] : 1)) << seed;
        EXPECT_FLOAT_EQ(s[5][i], set(2)[i] * (i < 3 ? k(31)[2] : 1)) << seed;
        EXPECT_FLOAT_EQ(s[6][i], set(3)[i] * (i < 2 ? k(26)[2 + i] : 1)) << seed;
        EXPECT_EQ(g[3][i], set(0)[i]) << seed;
        for (uint32_t n = 1; n < 4; ++n) {
          const double divisor = i < 3 ? cube : length;
          if (divisor > 0) {
            EXPECT_FLOAT_EQ(g[3 + n][i], set(n)[i] / divisor) << seed;
          }
        }
      }
      const auto& d = divided[vertex].outputs;
      for (uint32_t n = 0; n < 4; ++n)
        for (uint32_t i = 0; i < 4; ++i) {
          // Sets 1 and 3 get their defaults 0, 0, 1, 1, which is i / 2 in whole numbers.
          EXPECT_EQ(usual[vertex].outputs[3 + n][i], n % 2 ? i / 2 : set(n)[i]) << seed << ": " << n;
          // Sets 0 and 2 are divided by their own w, while sets 1 and 3 stay as they are. A w of 0
          // leaves no quotient to compare.
          const float divisor = n % 2 ? 1 : set(n)[3];
          if (divisor == 0) continue;
          EXPECT_FLOAT_EQ(d[3 + n][i], set(n)[i] / divisor) << seed << ": " << n;
        }
      // Fog is w * 0.25 + 0.5 here, so w = 2 gives 1.
      EXPECT_FLOAT_EQ(usual[vertex].outputs[10][3], usual[vertex].outputs[11][3] * k(22)[0] + k(22)[3]) << seed;
      EXPECT_EQ(eye[vertex].outputs[3], (Vector{0, 0, 1, 1}));
      for (uint32_t n = 1; n < 4; ++n) EXPECT_EQ(eye[vertex].outputs[3 + n][3], k(21)[n]);
    }
  }
}

// Textures of bytes hold depths of 24 bits, which are compared in three parts.
TEST(ShaderSettings, SplitDepths) {
  // The shader writes no coordinates itself. The two sets that come out are made by the setting,
  // from the input that also goes to colour 0 or 1.
  Shader shader;
  shader.statements = {{kMov, To(kRasterizer, 0), From(kInput, 0)},
                       {kMov, To(kColour, 0), From(kInput, 7)},
                       {kMov, To(kColour, 1), From(kInput, 8)}};
  const Constants constants{};
  for (uint32_t seed = Given("SEED"), end = seed + Given("CALLS", 12); seed < end; ++seed) {
    std::mt19937 random(seed);
    std::array<Inputs, 3> inputs = {RandomInputs(random), RandomInputs(random), RandomInputs(random)};
    // Steps on by 1 to 3 modulo 4, so to differs from from: 1 with a draw of 2 gives 0.
    const uint32_t from = random() % 2, to = (from + 1 + random() % 3) % 4;
    // Divided by w like the place on the screen. The greatest one of the triangle keeps numbers small.
    double most = 0;
    for (Inputs& input : inputs) {
      // z runs from 1/8 to 125, so the greatest one is above 0 and can be divided by.
      input[7 + from] = {float(random() % 100), float(random() % 100), float(1 + random() % 1000) / 8, 1};
      most = std::max<double>(most, input[7 + from][2]);
    }
    Program program(shader, {0, 4});
    ShaderObjSetProperty(program.Get(), kPropDepthBytes, 16 | to << 2 | from);
    ShaderObjEmitFixed(program.Get());
    // Set n has flag 3 + n, and no set besides these two may be announced.
    EXPECT_EQ(ShaderObjGetOutputFlags(program.Get()) >> 3 & 0xFF, 1u << from | 1u << to);
    const auto vertices = RunProgram(program, constants, inputs);
    for (uint32_t vertex = 0; vertex < 3; ++vertex) {
      const auto& outputs = vertices[vertex].outputs;
      const Vector &given = inputs[vertex][7 + from], &parts = outputs[3 + to];
      // The bias of 1/1024 comes off before the division. A depth of 100, with 100 as the
      // greatest, gives 16777216 - 163.84, about 16777052. The clamp keeps the number within three
      // bytes.
      const double depth = std::clamp((given[2] - 1 / 1024.0) / most * 16777216, 0.0, 16777215.0);
      const auto byte = [&](uint32_t i) { return std::lround(parts[i] / 0.0039215088); };
      // x holds the high byte and z the low one, so the tolerance of 4 is in steps of the lowest
      // byte.
      EXPECT_NEAR(byte(0) * 65536 + byte(1) * 256 + byte(2), depth, 4) << seed << ": " << from << " to " << to;
      for (uint32_t i = 0; i < 3; ++i) EXPECT_TRUE(byte(i) >= 0 && byte(i) <= 255) << seed;
      EXPECT_FLOAT_EQ(parts[3], 1 / most) << seed;
      EXPECT_EQ(outputs[3 + from], (Vector{given[0], given[1], 1, 1})) << seed;
    }
  }
}

}  // namespace shader

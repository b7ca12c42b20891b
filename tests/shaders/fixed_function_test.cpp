// The board places, lights and clips vertices without a shader as the published formulas say.
#include <gtest/gtest.h>

#include <map>

#include "host/board/vertex_engine.h"
#include "tests/random.h"
#include "tests/shaders/scenes.h"

namespace composed {
namespace {

// A missing program counts as a difference, so a state that can't be composed doesn't pass
// unnoticed.
std::string Differences(const State& state, const Triangle& triangle, const std::vector<HwInstruction>& program) {
  if (program.empty()) return "  no program\n";
  return composed::Differences(state, triangle, [&] { return Run(state, triangle, program); });
}

constexpr struct {
  const char* name;
  bool State::*flag;
} kFeatures[] = {
    {"lighting", &State::lighting},
    {"local viewer", &State::localViewer},
    {"normalisation", &State::normalise},
    {"pre-transformed vertices", &State::pretransformed},
    {"tweening", &State::tweened},
    {"a second normal", &State::tweenedNormal},
    {"fog by range", &State::rangeFog},
    {"table fog", &State::tableFogByW},
    {"an eye vector", &State::hasEyeVector},
    {"an eye vector in rows", &State::eyeVectorInRows},
    {"a cube by rows", &State::cubeByRows},
    {"points", &State::points},
    {"triangles as points", &State::trianglesAsPoints},
    {"point scale", &State::pointScale},
    {"point sizes in vertices", &State::pointSizeInVertex},
};

// Takes away what a difference doesn't need, and names what it does.
std::string Explain(State state, const Triangle& triangle, std::string differences) {
  // The text before the first colon names the kind of difference. A simpler state replaces the
  // current one only if the same kind remains, so the search doesn't wander off to another
  // difference.
  const std::string kind = differences.substr(0, differences.find(':'));
  auto remains = [&](const State& simpler) {
    const std::string others = Differences(simpler, triangle, Compose(simpler));
    if (others.find(kind) == std::string::npos) return false;
    state = simpler;
    differences = others;
    return true;
  };
  std::string needed;
  // A flag is needed if the difference goes away without it. One that isn't needed stays off for
  // the following tries, so the order of the table can affect the result.
  for (const auto& [name, flag] : kFeatures) {
    State simpler = state;
    simpler.*flag = false;
    if (!remains(simpler)) needed += std::string(name) + ", ";
  }
  auto shorten = [&](auto list, const char* name) {
    // Goes from the back, so erasing an element doesn't shift those still to be tried.
    for (size_t i = (state.*list).size(); i-- > 0;) {
      State simpler = state;
      (simpler.*list).erase((simpler.*list).begin() + i);
      remains(simpler);
    }
    needed += std::to_string((state.*list).size()) + name;
  };
  shorten(&State::lights, " lights, ");
  shorten(&State::clipPlanes, " clip planes, ");
  shorten(&State::stages, " stages");
  return "with " + needed + ":\n" + differences;
}

TEST(FixedFunction, TheBoardDoesWhatTheFormulasSay) {
  const uint32_t first = Given("SEED"), states = Given("CALLS", 1000);
  uint32_t different = 0;
  // Stops after ten differing states, as explaining one composes and runs many programs. The
  // printed seed alone makes the same scene again.
  for (uint32_t seed = first; seed < first + states && different < 10; ++seed) {
    const Scene scene(seed);
    const std::string differences = Differences(scene.state, scene.triangle, Compose(scene.state));
    if (differences.empty()) continue;
    ++different;
    ADD_FAILURE() << "SEED=" << seed << ": " << Explain(scene.state, scene.triangle, differences);
  }
}

// No instruction is there in vain, and the comparison misses none. Those that do the same with other operands count as
// one.
TEST(FixedFunction, EachInstructionMatters) {
  std::map<std::array<uint32_t, 3>, bool> isNoticed;
  for (uint32_t i = 0; i < 1000; ++i) {
    const Scene scene(i);
    const std::vector<HwInstruction> program = Compose(scene.state);
    // Leaves out one instruction at a time. The one that ends the program stays, as the loop stops
    // there.
    for (uint32_t k = 0; !host::chip::VertexProgram::Ends(program[k].words); ++k) {
      // Keeps the bits that tell instructions apart by result and operation. Operands are masked
      // out.
      constexpr HwInstruction kResultsAndOperations = {{0x000FFFFF, 0x1E00, 0x7F800000}};
      std::array<uint32_t, 3> kind;
      for (int w = 0; w < 3; ++w) kind[w] = program[k].words[w] & kResultsAndOperations.words[w];
      // Looking a kind up also enters it as unnoticed. It is tried again in later places until one
      // omission shows, since a single scene may not depend on it.
      if (isNoticed[kind]) continue;
      auto shorter = program;
      shorter.erase(shorter.begin() + k);
      isNoticed[kind] = !Differences(scene.state, scene.triangle, shorter).empty();
    }
  }
  // Without enough kinds the loop below would prove little.
  EXPECT_GT(isNoticed.size(), 100u);
  for (const auto& [kind, noticed] : isNoticed)
    EXPECT_TRUE(noticed) << std::hex << kind[0] << ' ' << kind[1] << ' ' << kind[2] << " can be left out";
}

}  // namespace
}  // namespace composed

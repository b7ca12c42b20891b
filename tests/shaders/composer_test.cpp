// Programs for vertices without a shader.
#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <random>

#include "driver/shaders/composer.h"
#include "host/board/vertex_engine.h"
#include "tests/random.h"
#include "tests/shaders/composed.h"

namespace composed {
namespace {

// Composes programs from states and runs them on a model of the vertex engine, or examines their
// instructions. One test compares the results for a small triangle with values worked out by hand,
// and another limits the length of common programs. The last two feed random bits to the composer:
// vertex programs may be refused, but those that come out must give the same results from any
// starting registers, and a stage program must come out whole once its key was accepted. SEED
// changes the random sequence, and a round number in a message leads back to the failing state.
TEST(Composer, PlacesAndLightsATriangle) {
  State state;
  state.world[0][3] = {1, 0, 0, 1};
  state.projection[2] = {0, 0, 1, 1};  // w is z + 1
  state.stages = {{}};
  Triangle triangle;
  triangle[1].position = {1, 0, 1, 1};
  triangle[2].position = {0, 1, 3, 1};
  triangle[2].coordinates[0] = {0.25f, 0.5f, 7, 7};

  const auto unlit = Draw(state, triangle);
  EXPECT_EQ(unlit[0][0], (Vector4{640, 240, 0, 1}));
  EXPECT_EQ(unlit[1][0], (Vector4{640, 240, 0.5f, 0.5f}));
  // The world matrix moves x by 1, so the clip position is (1, 1, 3, 4). Divided by w it is (0.25,
  // 0.25, 0.75), which gives x = 320 + 0.25 * 320 = 400 and y = 240 - 0.25 * 240 = 180. The last
  // component is 1 / w.
  EXPECT_EQ(unlit[2][0], (Vector4{400, 180, 0.75f, 0.25f}));
  EXPECT_EQ(unlit[2][11], (Vector4{1, 1, 3, 4}));
  // The stage takes two coordinates from the vertex, so the two sevens must not come through; 0
  // and 1 stand in their place.
  EXPECT_EQ(unlit[2][3], (Vector4{0.25f, 0.5f, 0, 1}));
  EXPECT_EQ(unlit[0][1], (Vector4{1, 1, 1, 1}));

  state.lighting = true;
  // The direction has length 2 and must not double the light: it counts as a unit vector.
  state.lights = {{.diffuse = {0.5f, 1, 0, 1}, .direction = {0, 0, 2}}};
  state.material.diffuse = {1, 0.5f, 1, 0.25f};
  triangle[0].normal = {0, 0, -1};
  triangle[1].normal = {0, 0, 1};
  triangle[2].normal = {0, 0.8f, -0.6f};
  const auto lit = Draw(state, triangle);
  EXPECT_EQ(lit[0][1], (Vector4{0.5f, 0.5f, 0, 0.25f}));
  EXPECT_EQ(lit[1][1], (Vector4{0, 0, 0, 0.25f}));
  // The normal meets the light at a cosine of 0.6, so red is 0.5 * 1 * 0.6 and green 1 * 0.5 *
  // 0.6, both 0.3. Alpha is the material's alone. The vertex before this one faces away, and its
  // negative cosine counts as 0.
  EXPECT_EQ(lit[2][1], (Vector4{0.3f, 0.3f, 0, 0.25f}));
  EXPECT_EQ(lit[0][0], unlit[0][0]);
}

// The engine runs them for each vertex.
TEST(Composer, ProgramsAreShort) {
  State plain;
  plain.stages = {{}};
  auto lit = [&](std::vector<Light> lights) {
    State state = plain;
    state.lighting = true;
    state.lights = std::move(lights);
    // Both ambient colours are set, so that the limits include the ambient term.
    state.ambient = state.material.ambient = {1, 1, 1, 1};
    return state;
  };
  const Light point = {.type = kPoint}, spot = {.type = kSpot};
  State fogged = plain, seenFromHere = lit({{}}), blended = lit({{}});
  fogged.vertexFog = kLinear;
  seenFromHere.localViewer = true;
  blended.matrices = 4;
  blended.indexed = true;
  const struct {
    const char* name;
    State state;
    uint32_t instructions;
  } kCases[] = {
      {"one texture", plain, 14},
      {"linear fog", fogged, 22},
      {"directional light", lit({{}}), 29},
      {"directional light, local viewer", seenFromHere, 37},
      {"point light", lit({point}), 46},
      {"spot light", lit({spot}), 54},
      {"eight point lights", lit(std::vector<Light>(8, point)), 172},
      {"four indexed matrices", blended, 67},
  };
  for (const auto& test : kCases) {
    const std::vector<HwInstruction> program = Compose(test.state);
    // A refused state gives an empty program, which would pass any limit.
    ASSERT_FALSE(program.empty()) << test.name;
    EXPECT_LE(program.size(), test.instructions) << test.name;
  }
}

// Bits from anywhere, in all fields that the composer reads; but often values that make sense.
struct AnyState {
  explicit AnyState(std::mt19937& random) {
    // Three words in four are the AND of four random numbers, which leaves about one bit in 16
    // set; the fourth keeps all its random bits.
    auto fill = [&](auto* block) {
      auto* words = reinterpret_cast<uint32_t*>(block);
      for (uint32_t i = 0; i < sizeof(*block) / 4; ++i)
        words[i] = random() & (random() % 4 ? random() & random() & random() : ~0u);
    };
    fill(&inputs);
    fill(&summary);
    fill(&fog);
    fill(&key);
    if (random() % 8) summary.count = random() % 5;
    if (random() % 8) key.blendMatrices = random() % 6;
    if (random() % 8) fog.mode = random() % 4;
    for (StageInputs& stage : summary.stages)
      if (random() % 8) stage.word.sources = random() % 4 * 0x1111;
    // The fill has put random bits in these pointers, so they are set after it. They point into
    // this object, so a copy would still refer to the original.
    inputs.stages = &summary;
    inputs.fog = &fog;
  }
  StageSummary summary;
  VertexFog fog;
  PipeStateInputs inputs;
  FixedFunctionKey key;
};

// Whatever an application sets gives a program that the engine can run, or none. Everything that it hands on comes from
// the vertices: registers start with other rubbish each time.
TEST(Composer, AnyInputGivesAWholeProgramOrNone) {
  std::mt19937 random(1 + Given("SEED"));
  auto number = [&] { return std::uniform_real_distribution<float>(0.5f, 2)(random); };
  auto composer = std::make_unique<CProgramComposer>();
  host::chip::VertexEngine engine;
  for (auto& constant : engine.constants)
    for (float& component : constant) component = number();

  uint32_t composed = 0;
  for (uint32_t round = 0; round < 20000; ++round) {
    const AnyState state(random);
    VertexProgramKey key;
    // Whatever lay where the key is.
    VertexProgramKey other;
    std::memset(static_cast<void*>(&key), 0, sizeof key);
    std::memset(static_cast<void*>(&other), 0xFF, sizeof other);
    if (!ProgramKeyFill(&key, state.inputs, state.key)) continue;
    // Both keys are filled from one state over different bytes. They match only if the fill sets
    // everything that the match looks at.
    ASSERT_TRUE(ProgramKeyFill(&other, state.inputs, state.key) && ProgramKeyMatch(key, other)) << "round " << round;
    composer->ComposeVertexProgram(key);
    HwInstruction* image = composer->ComposeProgramImage();
    if (!image) continue;
    ++composed;
    const host::chip::VertexProgram program(image->words, composer->ImageSize() / sizeof(HwInstruction));
    DevFree(image);
    ASSERT_EQ(program.Fault(), "") << "round " << round;

    host::chip::VertexEngine::Vertices first;
    for (auto& vertex : first)
      for (auto& input : vertex.inputs)
        for (float& component : input) component = number();
    // The copy is made after the inputs are filled, so the two runs differ only in what the
    // registers held before.
    auto second = first;
    engine.Run(program, first);
    engine.Run(program, second);
    const bool isPoint = key.modes.primitiveClass == kClassPoints;
    for (uint32_t i = 0; i < 3; ++i) {
      for (uint32_t output : {0, 1, 2, 3, 4, 5, 6, 9}) {
        // With two stages, for example, outputs 3 and 4 are compared and 5 and 6 are skipped.
        if (output >= 3u + key.stageCount && output < 9) continue;
        if (output == 9 && !isPoint) continue;
        // The comparison is by bits, so a NaN that comes out the same twice passes.
        ASSERT_EQ(memcmp(&first[i].outputs[output], &second[i].outputs[output], 16), 0)
            << "round " << round << ", output " << output;
      }
      if (key.vertexFog || key.isTableFog || !key.blendMatrices) {
        ASSERT_EQ(memcmp(&first[i].outputs[10][3], &second[i].outputs[10][3], 4), 0) << "round " << round;
      }
    }
  }
  // More than a tenth of the rounds must compose something, or refusals alone could pass the test.
  EXPECT_GT(composed, 2000u);
}

// What has a key for its stage programs gets them whole.
TEST(Composer, AnyInputHasItsStagePrograms) {
  std::mt19937 random(1 + Given("SEED"));
  auto composer = std::make_unique<CProgramComposer>();
  for (uint32_t round = 0; round < 5000; ++round) {
    AnyState state(random);
    // bit_cast needs equal sizes, and the generator's result type may be wider than 32 bits.
    state.key.stageKey = std::bit_cast<StageKey>(uint32_t(random()));
    for (uint32_t kind = 0; kind < 8; ++kind) {
      StageProgramKey key;
      if (!ProgramKeyInit(&key, kind, state.inputs, state.key, random() % 2)) continue;
      composer->ComposeStageProgram(key);
      HwInstruction* image = composer->ComposeProgramImage();
      ASSERT_TRUE(image) << "round " << round << ", kind " << kind;
      // Taken before the same composer makes another program below, since ImageSize then speaks of
      // that one.
      const uint32_t length = composer->ImageSize() / sizeof(HwInstruction);
      // Points in a polygon's corners have a size of their own.
      if (key.hasCornerPoints) {
        StageProgramKey small = key;
        small.hasCornerPoints = 0;
        composer->ComposeStageProgram(small);
        HwInstruction* other = composer->ComposeProgramImage();
        EXPECT_TRUE(other && memcmp(other, image, composer->ImageSize())) << "round " << round;
        DevFree(other);
      }
      uint32_t end = 0;
      while (end < length && !host::chip::VertexProgram::Ends(image[end].words)) ++end;
      DevFree(image);
      // The first end must be the last instruction but one: an earlier one would cut the program
      // short, and without any the search stops at length.
      ASSERT_EQ(end, length - 2) << "round " << round << ", kind " << kind;
    }
  }
}

}  // namespace
}  // namespace composed

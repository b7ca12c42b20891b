// Programs for vertices without a shader.
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "driver/shaders/composer.h"
#include "host/board/vertex_engine.h"
#include "tests/shaders/composed.h"

namespace composed {
namespace {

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
  EXPECT_EQ(unlit[2][0], (Vector4{400, 180, 0.75f, 0.25f}));
  EXPECT_EQ(unlit[2][11], (Vector4{1, 1, 3, 4}));
  EXPECT_EQ(unlit[2][3], (Vector4{0.25f, 0.5f, 0, 1}));
  EXPECT_EQ(unlit[0][1], (Vector4{1, 1, 1, 1}));

  state.lighting = true;
  state.lights = {{.diffuse = {0.5f, 1, 0, 1}, .direction = {0, 0, 2}}};
  state.material.diffuse = {1, 0.5f, 1, 0.25f};
  triangle[0].normal = {0, 0, -1};
  triangle[1].normal = {0, 0, 1};
  triangle[2].normal = {0, 0.8f, -0.6f};
  const auto lit = Draw(state, triangle);
  EXPECT_EQ(lit[0][1], (Vector4{0.5f, 0.5f, 0, 0.25f}));
  EXPECT_EQ(lit[1][1], (Vector4{0, 0, 0, 0.25f}));
  EXPECT_EQ(lit[2][1], (Vector4{0.3f, 0.3f, 0, 0.25f}));
  EXPECT_EQ(lit[0][0], unlit[0][0]);
}

// Bits from anywhere, in all fields that the composer reads.
struct AnyState {
  explicit AnyState(std::mt19937& random) {
    auto fill = [&](auto* block) {
      auto* words = reinterpret_cast<uint32_t*>(block);
      // Each third word is wild, the others have few bits.
      for (uint32_t i = 0; i < sizeof(*block) / 4; ++i)
        words[i] = random() & (random() % 3 ? random() & random() & random() : ~0u);
    };
    fill(&inputs);
    fill(&summary);
    fill(&fog);
    fill(&key);
    for (uint32_t* small : {&summary.count, &key.blendMatrices, &key.spotLights, &key.pointLights,
                            &key.directionalLights, &key.diffuseSource[0], &key.specularSource[0],
                            &key.ambientSource[0], &key.emissiveSource[0], &fog.mode, &key.depthCompareStage})
      if (random() % 16) *small = random() % 16 ? *small % 3 : *small % 16;
    for (StageInputs& stage : summary.stages)
      if (random() % 16) stage.word.sources = random() % 4 * 0x1111;
    inputs.stages = &summary;
    inputs.fog = &fog;
  }
  StageSummary summary;
  VertexFog fog;
  PipeStateInputs inputs;
  FixedFunctionKey key;
};

TEST(Composer, AnyInputGivesAProgramThatEndsOrNone) {
  std::mt19937 random(1);
  auto composer = std::make_unique<CProgramComposer>();
  uint32_t composed = 0;
  for (uint32_t round = 0; round < 20000; ++round) {
    const AnyState state(random);
    VertexProgramKey key;
    if (!ProgramKeyFill(&key, state.inputs, state.key)) continue;
    ++composed;
    composer->ComposeVertexProgram(key);
    HwInstruction* image = composer->ComposeProgramImage();
    ASSERT_TRUE(image) << "round " << round;
    const host::chip::VertexProgram program(image->words, composer->ImageSize() / sizeof(HwInstruction));
    ASSERT_EQ(program.Fault(), "") << "round " << round;
    DevFree(image);
  }
  EXPECT_GT(composed, 500u);
}

}  // namespace
}  // namespace composed

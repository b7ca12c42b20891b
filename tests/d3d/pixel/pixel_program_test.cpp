#include "driver/d3d/pixel/pixel_program.h"

#include <gtest/gtest.h>

#include "tests/d3d/pixel/pixel_board.h"
#include "tests/d3d/pixel/published.h"
#include "tests/d3d/pixel/shader_tokens.h"

namespace {

using namespace ps;
using published::Colour;
using published::Evaluation;
using published::Expected;
using published::Inputs;

// A board with four textures of one colour each, and everything else that programs read.
class PixelPrograms : public testing::Test {
 protected:
  void SetUp() override {
    for (uint32_t k = 0; k < 4; ++k) {
      const uint32_t texel = random();
      inputs.textures[k] = FromPixel(texel);
      board.AddTexture(k + 1, Format::A8R8G8B8, std::vector<uint32_t>(32, texel));
    }
    inputs.diffuse = RandomColour();
    inputs.specular = RandomColour();
    const Colour factor = RandomColour();
    for (StageShadow& stage : board.state.stages)
      stage.factor = {float(factor[0]), float(factor[1]), float(factor[2]), float(factor[3])};
    for (uint32_t k = 0; k < 8; ++k) {
      for (double& value : inputs.constants[k]) value = int(random() % 201) / 100.0 - 1;
      const Colour& c = inputs.constants[k];
      board.state.constants[k] = {float(c[0]), float(c[1]), float(c[2]), float(c[3])};
    }
    for (uint32_t i = 0; i < 4; ++i) vertex.diffuse[i] = inputs.diffuse[i], vertex.specular[i] = inputs.specular[i];
  }

  static Colour FromPixel(uint32_t pixel) {
    return {(pixel >> 16 & 0xFF) / 255.0, (pixel >> 8 & 0xFF) / 255.0, (pixel & 0xFF) / 255.0, (pixel >> 24) / 255.0};
  }
  Colour RandomColour() { return FromPixel(random()); }
  uint32_t Below(uint32_t count) { return random() % count; }

  void SetStage(uint32_t k, uint32_t texture, StageOperation colour, StageOperation alpha, uint32_t result = D3DTA_CURRENT) {
    StageShadow& stage = board.state.stages[k];
    stage.texture.handle = texture;
    stage.colour = colour;
    stage.alpha = alpha;
    stage.result = result;
  }
  uint32_t Drawn() { return board.Select() ? board.Draw(vertex) : 0; }

  std::mt19937 random{7};
  PixelBoard board;
  PixelBoard::Vertex vertex = {};
  Inputs inputs;
};

std::string Text(const D3dStateShadow& state) {
  std::string text;
  char line[100];
  for (uint32_t k = 0; k < 4; ++k) {
    const StageShadow& s = state.stages[k];
    snprintf(line, sizeof line, "stage %u: colour %u (%X %X %X) alpha %u (%X %X %X) into %u\n", k, s.colour.operation,
             s.colour.arguments[0], s.colour.arguments[1], s.colour.arguments[2], s.alpha.operation,
             s.alpha.arguments[0], s.alpha.arguments[1], s.alpha.arguments[2], s.result);
    text += line;
  }
  return text;
}

}  // namespace

TEST_F(PixelPrograms, HandOnTheVertexColourWithoutStages) {
  const Expected expected = Expect(inputs, [&](Evaluation& by) { return by.Stages(board.state); });
  EXPECT_TRUE(expected.Holds(Drawn()));
}

TEST_F(PixelPrograms, DoWhatTextureStagesSay) {
  int checked = 0;
  for (int round = 0; round < 3000; ++round) {
    D3dStateShadow& state = board.state;
    state.flags.specular = Below(4) == 0;
    const uint32_t count = 1 + Below(4);
    for (uint32_t k = 0; k < 4; ++k) {
      auto pick = [&](bool isAlpha) {
        StageOperation operation;
        do operation.operation = 2 + Below(25);
        while ((operation.operation >= (isAlpha ? 18 : 22) && operation.operation < (isAlpha ? 25 : 24)) ||
               operation.operation == D3DTOP_PREMODULATE);
        for (uint32_t& argument : operation.arguments) argument = Below(6) | Below(4) << 4;
        return operation;
      };
      SetStage(k, k + 1, pick(false), pick(true), Below(5) ? D3DTA_CURRENT : D3DTA_TEMP);
      if (k >= count) state.stages[k].colour.operation = D3DTOP_DISABLE;
    }
    const Expected expected = Expect(inputs, [&](Evaluation& by) { return by.Stages(state); });
    if (!expected.IsKnown()) continue;
    ++checked;
    const uint32_t pixel = Drawn();
    ASSERT_TRUE(expected.Holds(pixel)) << std::hex << pixel << "\n" << Text(state) << expected.least[0] << " " << expected.least[1] << " " << expected.least[2] << " " << expected.least[3];
  }
  EXPECT_GT(checked, 1500);
}

TEST_F(PixelPrograms, DoWhatShadersSay) {
  int checked = 0;
  for (int round = 0; round < 3000; ++round) {
    constexpr uint32_t kOpcodes[] = {D3DSIO_MOV, D3DSIO_ADD, D3DSIO_SUB, D3DSIO_MAD, D3DSIO_MUL,
                                     D3DSIO_DP3, D3DSIO_DP4, D3DSIO_LRP, D3DSIO_CND, D3DSIO_CMP};
    Shader shader;
    Inputs defined = inputs;
    if (Below(2)) {
      const uint32_t k = Below(8);
      defined.constants[k] = {0.25, -0.5, 0.75, 1};
      shader.Define(k, 0.25, -0.5, 0.75, 1);
    }
    const uint32_t textures = Below(5), instructions = 1 + Below(8);
    for (uint32_t k = 0; k < textures; ++k) shader.Add(D3DSIO_TEX, To(t + k));
    uint32_t written = 0;  // r0 and r1
    uint32_t lastMask = 0;
    for (uint32_t k = 0; k < instructions; ++k) {
      uint32_t opcode = kOpcodes[Below(std::size(kOpcodes))];
      if (opcode == D3DSIO_CND && !(written & 1)) opcode = D3DSIO_CMP;
      const uint32_t mask = written != 3 || k + 1 == instructions || opcode == D3DSIO_DP3 ? kRgba
                            : Below(2)                                                     ? kRgb
                                                                                           : Below(2) ? kAlpha : kRgba;
      const uint32_t number = k + 1 == instructions || !(written & 1) ? 0 : Below(2);
      constexpr int kShifts[] = {0, 0, 0, 0, 1, 2, -1, -2};
      const bool isPair = (lastMask | mask) == kRgba && lastMask != kRgba && mask != kRgba && lastMask && Below(2);
      uint32_t opcodeToken = opcode | (isPair ? D3DSI_COISSUE : 0);
      shader.tokens.push_back(opcodeToken);
      shader.tokens.push_back(To(r + number, mask | (Below(2) ? kSaturated : 0) | Shift(kShifts[Below(8)])));
      const uint32_t sources = opcode == D3DSIO_MOV ? 1 : opcode == D3DSIO_MAD || opcode == D3DSIO_LRP || opcode == D3DSIO_CND || opcode == D3DSIO_CMP ? 3 : 2;
      uint32_t constants = 0, constant[2] = {};
      for (uint32_t i = 0; i < sources; ++i) {
        uint32_t from;
        for (;;) {
          const uint32_t type = Below(4);
          if (type == 0 && written) from = r + (written == 1 ? 0 : written == 2 ? 1 : Below(2));
          else if (type == 1) from = v + Below(2);
          else if (type == 2) {
            if (constants == 2) from = c + constant[Below(2)];
            else from = c + (constant[constants++] = Below(8));
          } else if (type == 3 && textures) from = t + Below(textures);
          else continue;
          break;
        }
        constexpr uint32_t kSwizzles[] = {kPsOwn, kPsOwn, kPsOwn, kPsW, kPsW, kPsZ};
        const bool isDot = opcode == D3DSIO_DP3 || opcode == D3DSIO_DP4;
        uint32_t swizzle = kSwizzles[Below(6)];
        if (isDot || (swizzle == kPsZ && mask != kAlpha)) swizzle = kPsOwn;
        uint32_t modifier = from >> 28 == 0xA ? 0 : Below(7);
        if (opcode == D3DSIO_CND && i == 0) from = r, swizzle = kPsW, modifier = 0;
        shader.tokens.push_back(From(from, modifier, swizzle));
      }
      if (mask == kRgba) written |= 1 << number;
      lastMask = isPair ? 0 : mask;
    }
    const std::vector<uint32_t>& tokens = shader.End();
    ASSERT_EQ(ShaderMgrCreatePixelShader(&board.manager, 9, 4 * tokens.size(), tokens.data()), DD_OK);
    board.state.shader = 9;
    for (uint32_t k = 0; k < 4; ++k) board.state.stages[k].texture.handle = k + 1;
    const Expected expected = Expect(defined, [&](Evaluation& by) { return by.Shader(tokens); });
    if (!expected.IsKnown()) continue;
    ++checked;
    const uint32_t pixel = Drawn();
    std::string text;
    for (uint32_t token : tokens) text += (token >> 31 ? " " : "\n") + ::testing::PrintToString(token);
    char words[20];
    std::string hex;
    for (uint32_t token : tokens) snprintf(words, sizeof words, token >> 31 ? " %08X" : "\n%08X", token), hex += words;
    ASSERT_TRUE(expected.Holds(pixel)) << round << ": " << std::hex << pixel << hex << "\n" << expected.least[0] << " " << expected.least[1] << " " << expected.least[2] << " " << expected.least[3];
  }
  EXPECT_GT(checked, 1000);
}

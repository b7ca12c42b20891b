/*
 * Draws single pixels through pixel programs and compares them with values worked out in floating
 * point. Programs come from three sources: texture stages, shader tokens and combiner
 * descriptions. The fixture puts the same random colours and constants into the board's state and
 * into `inputs`; a test then lets Expect or Described compute the result from `inputs` while Drawn
 * selects a program and draws. Random rounds whose result can't be foretold closely enough are
 * skipped, and a count at the end makes sure that enough were compared. A last test feeds damaged
 * tokens and asks only that they are accepted and that some still draw.
 */
#include "driver/d3d/pixel/pixel_program.h"

#include <gtest/gtest.h>

#include "tests/d3d/pixel/pixel_board.h"
#include "tests/d3d/pixel/published.h"
#include "tests/d3d/pixel/shader_tokens.h"
#include "tests/random.h"

namespace {

using namespace ps;
using published::Colour;
using published::Evaluation;
using published::Expected;
using published::Inputs;

// A board with four textures of one colour each, and everything else that programs read.
class PixelPrograms : public testing::Test {
 protected:
  // Each value goes to two places, the board and `inputs`. A test that changes one of them must
  // change the other, or the expected pixel is that of another setup.
  void SetUp() override {
    for (uint32_t k = 0; k < 4; ++k) {
      const uint32_t texel = random();
      inputs.textures[k] = FromPixel(texel);
      // Texture k gets the handle k + 1, because 0 stands for no texture.
      board.AddTexture(k + 1, Format::A8R8G8B8, std::vector<uint32_t>(32, texel));
    }
    inputs.diffuse = RandomColour();
    inputs.specular = RandomColour();
    const Colour factor = RandomColour();
    // All stages share one factor. It isn't in `inputs`, as the evaluation of stages gets the
    // state itself.
    for (StageShadow& stage : board.state.stages)
      stage.factor = {float(factor[0]), float(factor[1]), float(factor[2]), float(factor[3])};
    for (uint32_t k = 0; k < 8; ++k) {
      // From -1 to 1 in steps of 0.01: 0 gives -1, 100 gives 0 and 200 gives 1.
      for (double& value : inputs.constants[k]) value = int(random() % 201) / 100.0 - 1;
      const Colour& c = inputs.constants[k];
      board.state.constants[k] = {float(c[0]), float(c[1]), float(c[2]), float(c[3])};
    }
    for (uint32_t i = 0; i < 4; ++i) vertex.diffuse[i] = inputs.diffuse[i], vertex.specular[i] = inputs.specular[i];
  }

  // Channels are red, green, blue, alpha from here on, while a pixel has alpha on top. 0x80FF0040
  // becomes about {1, 0, 0.25, 0.5}.
  static Colour FromPixel(uint32_t pixel) {
    return {(pixel >> 16 & 0xFF) / 255.0, (pixel >> 8 & 0xFF) / 255.0, (pixel & 0xFF) / 255.0, (pixel >> 24) / 255.0};
  }
  Colour RandomColour() { return FromPixel(random()); }
  uint32_t Below(uint32_t count) { return random() % count; }

  // No change has to be marked here, since Drawn selects with everything counted as changed.
  void SetStage(uint32_t k, uint32_t texture, StageOperation colour, StageOperation alpha,
                uint32_t result = D3DTA_CURRENT) {
    StageShadow& stage = board.state.stages[k];
    stage.texture.handle = texture;
    stage.colour = colour;
    stage.alpha = alpha;
    stage.result = result;
  }
  // A program that can't be selected gives 0, like a pixel that wasn't drawn.
  uint32_t Drawn() { return board.Select() ? board.Draw(vertex) : 0; }

  // The seed is fixed unless one is given, so a failing round can be repeated. One more or one
  // less call of random changes everything that follows it.
  std::mt19937 random{7 + Given("SEED")};
  PixelBoard board;
  PixelBoard::Vertex vertex = {};
  Inputs inputs;
};

// The stages in words, for the message of a failed round.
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
  // The state's stages keep their defaults apart from the factor, and both the evaluation and the
  // board read that same state.
  const Expected expected = Expect(inputs, [&](Evaluation& by) { return by.Stages(board.state); });
  EXPECT_TRUE(expected.Holds(Drawn()));
}

TEST_F(PixelPrograms, DoWhatTextureStagesSay) {
  int checked = 0;
  for (int round = 0; round < 1500; ++round) {
    D3dStateShadow& state = board.state;
    state.flags.specular = Below(4) == 0;
    const uint32_t count = 1 + Below(4);
    // A copy for this round, as a stage without a texture overwrites its colour below and the next
    // round needs the real one again.
    Inputs changed = inputs;
    auto& textures = changed.textures;
    for (uint32_t k = 0; k < 4; ++k) {
      auto pick = [&](bool isAlpha) {
        StageOperation operation;
        // Draws operations 2 to 26 until one fits. Premodulation is out for both halves. Colours
        // also leave out 22 and 23, the two bump operations; alpha leaves out 18 to 24, which have
        // no alpha form of their own.
        do operation.operation = 2 + Below(25);
        while ((operation.operation >= (isAlpha ? 18 : 22) && operation.operation < (isAlpha ? 25 : 24)) ||
               operation.operation == D3DTOP_PREMODULATE);
        // The low bits choose one of six sources, and the two bits above them invert it or repeat
        // its alpha. 0x32 is the inverted alpha of the texture.
        for (uint32_t& argument : operation.arguments) argument = Below(6) | Below(4) << 4;
        return operation;
      };
      const StageOperation colour = pick(false);
      // Without a texture there is black; as the first argument it would end the stages.
      const bool hasTexture = colour.arguments[1] == D3DTA_TEXTURE || Below(8);
      // Black with alpha 1 is what the evaluation must see where the board has no texture.
      textures[k] = hasTexture ? inputs.textures[k] : Colour{0, 0, 0, 1};
      SetStage(k, hasTexture ? k + 1 : 0, colour, pick(true), Below(5) ? D3DTA_CURRENT : D3DTA_TEMP);
      if (k >= count) state.stages[k].colour.operation = D3DTOP_DISABLE;
    }
    const Expected expected = Expect(changed, [&](Evaluation& by) { return by.Stages(state); });
    // Skipped before drawing: there is nothing to compare the pixel with.
    if (!expected.IsKnown()) continue;
    ++checked;
    const uint32_t pixel = Drawn();
    ASSERT_TRUE(expected.Holds(pixel)) << std::hex << pixel << "\n" << Text(state) << expected;
  }
  // Without this, an evaluation that knew no result at all would let the test pass.
  EXPECT_GT(checked, 700);
}

// The oldest way to modulate takes the vertex's alpha for textures that have none.
TEST_F(PixelPrograms, TakeAlphaWhereThereIsSome) {
  board.context->interfaceVersion = 3;
  // The top byte 0x12 isn't alpha in this format, so it mustn't turn up in the pixel.
  board.AddTexture(5, Format::X8R8G8B8, std::vector<uint32_t>(32, 0x12345678));
  const StageOperation colour = {D3DTOP_SELECTARG1, {0, D3DTA_TEXTURE, 0}};
  const StageOperation alpha = {kOperationLegacyModulate, {0, D3DTA_TEXTURE, D3DTA_DIFFUSE}};
  SetStage(0, 1, colour, alpha);
  // Texture 1 has alpha, so the pixel takes it and the vertex's alpha plays no part.
  EXPECT_NEAR(Drawn() >> 24, 255 * inputs.textures[0][3], 1);
  SetStage(0, 5, colour, alpha);
  // The same stage with a texture that has no alpha: now the vertex's alpha comes through.
  EXPECT_NEAR(Drawn() >> 24, 255 * inputs.diffuse[3], 1);
}

namespace {

// Legal shaders of all instructions but those that want cubes and depths.
class RandomShader {
 public:
  // The longest have four textures and eight instructions, most of which count. `signedTextures`: a bit for each stage
  // that has one.
  explicit RandomShader(std::mt19937& random, bool isLongest = false, uint32_t signedTextures = 0)
      : random_(random), isLongest_(isLongest), signedTextures_(signedTextures) {
    // Half of the shaders define a constant of their own, which replaces the one the state has
    // under that number.
    if (Below(2)) shader_.Define(Below(8), 0.25f, -0.5f, 0.75f, 1);
    AddTextures();
    // The loop counts what was really added. AddInstruction may give up without adding, and the
    // second of a pair isn't counted.
    const uint32_t instructions = isLongest ? 8 : 1 + Below(7);
    while (count_ < instructions) AddInstruction();
    // What is left to be written of r0.
    if (written_[0] != 15) shader_.Add(D3DSIO_MOV, To(r), From(v));
  }
  // The reference is to a member, so a caller that uses a temporary generator has to copy the
  // tokens, as the tests below do.
  const std::vector<uint32_t>& Tokens() { return shader_.End(); }

 private:
  uint32_t Below(uint32_t count) { return random_() % count; }

  void AddTextures() {
    // A bit for each register filled by plain sampling or by its coordinates. Only those serve as
    // sources of other texture instructions.
    uint32_t texels = 0;  // that others may take
    const uint32_t end = isLongest_ ? 4 : Below(5);
    for (uint32_t k = 0; k < end; ++k) {
      // Draws earlier registers until one has its bit in `texels`. With no bit set this wouldn't
      // end, so it is called only where `rows` isn't 0.
      auto from = [&] {
        uint32_t n;
        do n = Below(k);
        while (!(texels >> n & 1));
        // Texels that are signed already aren't expanded a second time.
        return From(t + n, signedTextures_ >> n & 1 ? 0 : Below(2) * kPsSigned);
      };
      // How many registers are left for a matrix, or 0 while there is nothing to read from. A
      // matrix of three rows needs three, one of two rows needs two.
      const uint32_t rows = texels ? end - k : 0;
      if (rows >= 3 && Below(3) == 0) {
        shader_.Add(D3DSIO_TEXM3x3PAD, To(t + k), from()).Add(D3DSIO_TEXM3x3PAD, To(t + k + 1), from());
        // The rows take a register each, and k moves on to the last. Only that one holds a result,
        // and so only that one is listed as readable at the end of the loop.
        k += 2;
        shader_.Add(D3DSIO_TEXM3x3, To(t + k), from());
      } else if (rows >= 2 && Below(3) == 0) {
        shader_.Add(D3DSIO_TEXM3x2PAD, To(t + k), from());
        shader_.Add(D3DSIO_TEXM3x2TEX, To(t + ++k), from());
      } else if (rows && Below(3)) {
        constexpr uint32_t kByOthers[] = {D3DSIO_TEXBEM,     D3DSIO_TEXBEML,   D3DSIO_TEXREG2AR, D3DSIO_TEXREG2GB,
                                          D3DSIO_TEXREG2RGB, D3DSIO_TEXDP3TEX, D3DSIO_TEXDP3};
        const uint32_t opcode = kByOthers[Below(std::size(kByOthers))];
        const bool isProduct = opcode == D3DSIO_TEXDP3TEX || opcode == D3DSIO_TEXDP3;
        const bool isPlace = opcode == D3DSIO_TEXREG2AR || opcode == D3DSIO_TEXREG2GB || opcode == D3DSIO_TEXREG2RGB;
        // The products may keep the source's modifier. For the others its four bits, from bit 24
        // on, are cleared.
        const uint32_t source = isProduct ? from() : from() & ~(15u << 24);
        // Signed colours name no place.
        shader_.Add(isPlace && signedTextures_ >> (source & 3) & 1 ? D3DSIO_TEXBEM : opcode, To(t + k), source);
        if (opcode == D3DSIO_TEXBEML) ++count_;  // takes the room of an instruction, too
      } else {
        shader_.Add(Below(4) ? D3DSIO_TEX : D3DSIO_TEXCOORD, To(t + k));
        // Results of the other texture instructions aren't marked, so they never become sources
        // for a texture instruction, though arithmetic may read them.
        texels |= 1u << k;
      }
      readable_.push_back(t + k);
      unread_.push_back(t + k);
    }
  }

  // Picks sources until one is allowed at this point. `mask` is what the instruction writes, and
  // `isSum` tells of a dot product, which reads its channels as they are.
  uint32_t Source(uint32_t mask, bool isSum) {
    for (;;) {
      uint32_t reg = 0;
      // The longest shaders have two more cases, so one draw in three goes for a result that
      // nobody has read yet. That keeps most of their instructions from being without effect.
      switch (Below(isLongest_ ? 6 : 4)) {
        case 4:
        case 5:
          if (unread_.empty()) continue;
          reg = unread_.back();
          unread_.pop_back();
          return From(reg);
        case 0:
          // A register that isn't wholly written yet is refused and another source is drawn.
          reg = r + Below(2);
          if (written_[reg - r] != 15) continue;
          break;
        case 1: reg = v + Below(2); break;
        case 2:
          // An instruction may read two different constants at most. The first two draws choose
          // freely and a third takes one of those again.
          if (constants_.size() < 2) constants_.push_back(c + Below(8));
          return From(constants_[Below(constants_.size())], kPsPlain, isSum || Below(2) ? kPsOwn : kPsW);
        case 3:
          if (readable_.empty()) continue;
          reg = readable_[Below(readable_.size())];
          break;
      }
      // Dot products and half of the rest read each channel as it is. Repeating blue is allowed
      // only where alpha alone is written; otherwise alpha is repeated.
      const uint32_t swizzle = isSum || Below(2) ? kPsOwn : mask == kAlpha && Below(2) ? kPsZ : kPsW;
      return From(reg, Below(7), swizzle);
    }
  }

  void AddInstruction() {
    constexpr struct {
      uint32_t opcode, sources;
    } kInstructions[] = {{D3DSIO_MOV, 1}, {D3DSIO_ADD, 2}, {D3DSIO_SUB, 2}, {D3DSIO_MAD, 3}, {D3DSIO_MUL, 2},
                         {D3DSIO_DP3, 2}, {D3DSIO_DP4, 2}, {D3DSIO_LRP, 3}, {D3DSIO_CND, 3}, {D3DSIO_CMP, 3}};
    const auto [opcode, sources] = kInstructions[Below(std::size(kInstructions))];
    // The condition is the alpha of r0, so r0 must be written first. Nothing is added or counted
    // here, and the caller tries again.
    if (opcode == D3DSIO_CND && written_[0] != 15) return;
    constexpr uint32_t kMasks[] = {kRgba, kRgba, kRgb, kAlpha};
    // Half of the draws scale nothing; the others double, quadruple, halve or quarter.
    constexpr int kShifts[] = {0, 0, 0, 0, 1, 2, -1, -2};
    // The eighth instruction of a longest shader writes all of r0, the shader's result, so none
    // has to be added after it.
    const bool isLast = isLongest_ && count_ == 7;
    // A three-channel product draws from the first three masks only, which leaves out alpha alone.
    const uint32_t mask = isLast ? kRgba : kMasks[Below(opcode == D3DSIO_DP3 ? 3 : 4)], target = isLast ? 0 : Below(2);
    const bool isTexture = !isLast && Below(6) == 0;
    const uint32_t reg = isTexture ? t + Below(4) : r + target;
    // Two instructions pair when one writes colour and the other alpha: the masks then have no bit
    // in common and together make kRgba. last_ is 0 at the start and after a pair, so no third can
    // join.
    const bool isPair = last_ != 0 && (last_ ^ mask) == kRgba && Below(2);
    // The limit on constants holds for each instruction, so the list starts empty.
    constants_.clear();
    shader_.Add(opcode | isPair * D3DSI_COISSUE,
                To(reg, mask | Below(2) * kSaturated | Shift(kShifts[Below(8)])));
    for (uint32_t i = 0; i < sources; ++i) {
      const bool isCondition = opcode == D3DSIO_CND && i == 0;
      shader_.tokens.push_back(isCondition ? From(r, kPsPlain, kPsW)
                                           : Source(mask, opcode == D3DSIO_DP3 || opcode == D3DSIO_DP4));
    }
    // Only a full write counts, since a later reader may take any channel.
    if (mask == kRgba) unread_.push_back(reg);
    if (mask == kRgba && isTexture) readable_.push_back(reg);
    // Both of a pair see what was there before.
    if (!isPair) ++count_, written_[0] |= pending_[0], written_[1] |= pending_[1], pending_[0] = pending_[1] = 0;
    // Remembered for the next instruction, which may become this one's partner.
    last_ = isPair ? 0 : mask;
    if (isTexture) return;
    // A partial write waits in pending_ until the next instruction that isn't the second of a pair
    // has chosen its sources. The partner therefore can't read what the first half wrote. Colour
    // and then alpha of r1 add up to 7 | 8 = 15.
    pending_[target] |= mask >> 16;
    // A full write can't be part of a pair, so it counts at once.
    if (mask == kRgba) written_[target] = 15;
  }

  std::mt19937& random_;
  const bool isLongest_;
  const uint32_t signedTextures_;
  Shader shader_;
  std::vector<uint32_t> readable_, constants_, unread_;
  // For r0 and r1: channels that later instructions may rely on, and channels still waiting. last_
  // is the mask of the previous instruction and count_ the room used, in instructions.
  uint32_t written_[2] = {}, pending_[2] = {}, last_ = 0, count_ = 0;
};

}  // namespace

TEST_F(PixelPrograms, DoWhatShadersSay) {
  std::vector<uint32_t> places(256 * 256);
  // A texel names its own place: red and blue are the column, alpha and green the row. Texel
  // 0x0203 is column 3 of row 2 and reads 0x02030203. A shader that samples at a wrong place gets
  // a wrong colour.
  for (uint32_t i = 0; i < places.size(); ++i) places[i] = (i & 0xFF) * 0x10001 | (i >> 8) * 0x1000100;
  board.AddTexture(9, Format::A8R8G8B8, places, 256);
  // Flipping the top bit of each byte turns 0 to 255 into -128 to 127 for the signed format, so
  // this texture also rises evenly.
  for (uint32_t& texel : places) texel ^= 0x80808080;
  board.AddTexture(10, Format::Q8W8V8U8, places, 256);
  for (uint32_t k = 0; k < 4; ++k) {
    StageShadow& stage = board.state.stages[k];
    stage.texture.handle = 9;
    // Shaders can compute places outside the texture, and these take the texel at the edge.
    stage.sampler.addressU = stage.sampler.addressV = D3DTADDRESS_CLAMP;
    stage.bump = {{0.25f, -0.125f, 0.5f, 0.375f}, 0.75f, 0.125f};
    inputs.bump[k] = stage.bump;
    // A product of one of these with a colour stays below 1.
    for (uint32_t i = 0; i < 3; ++i) inputs.coordinates[k][i] = vertex.coordinates[k][i] = (1 + Below(30)) / 100.0f;
    inputs.coordinates[k][3] = vertex.coordinates[k][3] = 1;
  }

  int checked = 0;
  // The shader has this handle in each round. Shaders and textures are counted apart, so texture 9
  // is no conflict.
  board.state.shader = 9;
  for (int round = 0; round < 2500; ++round) {
    const bool isLongest = round % 3 == 0;
    // At least half of the rounds have no signed texture at all.
    const uint32_t signedTextures = Below(2) ? Below(16) : 0;
    for (uint32_t k = 0; k < 4; ++k) {
      inputs.isSigned[k] = signedTextures >> k & 1;
      // Texture 10 is the signed one. The evaluation learns of it through isSigned and the
      // generator through the bits, and all three have to agree.
      board.state.stages[k].texture.handle = 9 + inputs.isSigned[k];
    }
    const std::vector<uint32_t> tokens = RandomShader(random, isLongest, signedTextures).Tokens();
    // Made again under the same handle, so this also shows that a new shader replaces the old one.
    ASSERT_EQ(ShaderMgrCreatePixelShader(&board.manager, 9, 4 * tokens.size(), tokens.data()), DD_OK);
    const Expected expected = Expect(inputs, [&](Evaluation& by) { return by.Shader(tokens); });
    if (!expected.IsKnown()) continue;
    ++checked;
    char word[20];
    std::string text;
    // Parameter tokens have the top bit set and follow on the line; an instruction starts a new
    // one.
    for (uint32_t token : tokens) snprintf(word, sizeof word, token >> 31 ? " %08X" : "\n%08X", token), text += word;
    const uint32_t pixel = Drawn();
    ASSERT_TRUE(expected.Holds(pixel)) << round << ": " << std::hex << pixel << ", not " << expected << text;
  }
  EXPECT_GT(checked, 500);
}

// Each instruction wants a signed texel to be scaled, and units may want luminance: that is more than the combiner has.
TEST_F(PixelPrograms, DrawWithMoreThanTheCombinerDoes) {
  board.AddTexture(9, Format::Q8W8V8U8, std::vector<uint32_t>(32, 0x7F7F7F7F));  // 1.0
  for (uint32_t k = 0; k < 4; ++k) {
    board.state.stages[k].texture.handle = 9;
    // A zero matrix leaves coordinates where they are, and luminance is taken times 1 plus 0. As
    // the texel is 1.0, it changes nothing.
    board.state.stages[k].bump = {{}, 1, 0};
  }
  board.state.shader = 9;
  for (const uint32_t opcode : {D3DSIO_TEX, D3DSIO_TEXBEML}) {
    Shader shader;
    shader.Add(D3DSIO_TEX, To(t));
    for (uint32_t k = 1; k < 4; ++k)
      opcode == D3DSIO_TEX ? shader.Add(opcode, To(t + k)) : shader.Add(opcode, To(t + k), From(t));
    // The first product starts from the diffuse colour and the others go on from r0. The factor is
    // 2 * 1 - 1 = 1 each time, so after eight products the diffuse colour should still be there.
    for (uint32_t k = 0; k < 8; ++k) shader.Add(D3DSIO_MUL, To(r), From(t + k % 4, kPsSigned), From(k ? r : v));
    shader.End();
    ASSERT_EQ(ShaderMgrCreatePixelShader(&board.manager, 9, 4 * shader.tokens.size(), shader.tokens.data()), DD_OK);
    const uint32_t pixel = Drawn();
    for (uint32_t i = 0; i < 3; ++i)  // each of the eight products is rounded
      EXPECT_NEAR(pixel >> (16 - 8 * i) & 0xFF, 255 * inputs.diffuse[i], 8) << opcode;
  }
}

// What OpenGL programs describe takes the place of what they described before, also where stages had to be merged.
TEST_F(PixelPrograms, DrawWithTheNewestDescription) {
  board.AddTexture(9, Format::V8U8, std::vector<uint32_t>(32, 0x20202020));
  board.state.stages[0].texture.handle = 9;
  // Two descriptions that differ only in stage 8. If the second round still drew with the program
  // of the first, it would show the diffuse colour.
  for (const uint32_t colour : {kRegisterDiffuse, kRegisterSpecular}) {
    CombinerProgramDesc program = {};
    program.stageCount = 10;
    program.readCount = 1;
    program.reads[0].isOn = 1;
    constexpr uint32_t kTake = 0, kAdd = 1;
    for (uint32_t i = 0; i < 10; ++i) {
      ClientCombinerStage& stage = program.stages[i];
      const uint32_t first = i ? uint32_t{kRegisterCurrent} : 0;
      stage.hasAlpha = 1;
      // By default both halves hand the current register on. Then one of them gets a real sum,
      // colour in even stages and alpha in odd ones, so neighbouring stages use different halves.
      stage.colour = stage.alpha = {kTake, kRegisterCurrent, 0, 0, {{kRegisterCurrent, 0, 0}}};
      (i % 2 ? stage.alpha : stage.colour) = {
          kAdd,
          kRegisterCurrent,
          0,
          1,
          {{first, i ? uint32_t{kMapPlain} : uint32_t{kMapBiased}, 0}, {kRegisterDiffuse, 0, 0}}};
    }
    // Replaces whatever colour the earlier stages added up. Stage 9 works on alpha only, so the
    // final red is that of the chosen register.
    program.stages[8].colour = {kTake, kRegisterCurrent, 0, 1, {{colour, 0, 0}}};
    ShaderMgrCacheFromDesc(&board.manager, program);
    const Colour& expected = colour == kRegisterDiffuse ? inputs.diffuse : inputs.specular;
    EXPECT_NEAR(Drawn() >> 16 & 0xFF, 255 * expected[0], 1);
  }
}

namespace {

// Two stages as OpenGL programs describe them: what they come to.
class Described {
 public:
  // Keeps references, so the program and the inputs have to outlive this object.
  Described(const CombinerProgramDesc& program, const Inputs& inputs) : program_(program), inputs_(inputs) {}

  // Runs the stages in order and gives the current register. The registers keep their values
  // afterwards, so a second call wouldn't start from 0.
  Colour Result() {
    for (uint32_t k = 0; k < program_.stageCount; ++k) {
      const ClientCombinerStage& stage = program_.stages[k];
      // All four channels are computed before any is stored, so both halves read the registers as
      // the stage before left them. Without an alpha half of its own, the colour half makes alpha
      // too.
      Colour result;
      for (uint32_t i = 0; i < 4; ++i)
        result[i] = Half(k, i == 3 && stage.hasAlpha == 1 ? stage.alpha : stage.colour, i);
      for (uint32_t i = 0; i < 4; ++i)
        registers_[(i == 3 && stage.hasAlpha == 1 ? stage.alpha : stage.colour).target][i] = result[i];
    }
    return registers_[kRegisterCurrent];
  }
  bool IsClear() const { return isClear_; }  // rounding changes little

 private:
  double Read(uint32_t k, const ClientCombinerInput& input, uint32_t channel) {
    // Component 0 leaves the channel as it is. The others repeat one channel for all: 1 is blue, 2
    // green, 3 red and 4 alpha.
    constexpr uint32_t kComponents[] = {0, 2, 1, 0, 3};
    if (input.component) channel = kComponents[input.component];
    Colour from = {};
    // The order of the tests matters, since the last branch takes any remaining source for a
    // constant. A stage's own constant counts if it is set, otherwise the shared one: constant 1
    // of stage 2 is constants[5].
    if (input.source < 4) from = inputs_.textures[input.source];
    else if (input.source == kRegisterDiffuse) from = inputs_.diffuse;
    else if (input.source == kRegisterSpecular) from = inputs_.specular;
    else if (input.source < kRegisterZero) from = registers_[input.source];
    else if (const uint32_t i = input.source - kRegisterConstant0; program_.stages[k].constants[i].isSet)
      std::copy_n(program_.stages[k].constants[i].values, 4, from.begin());
    else from = inputs_.constants[2 * k + i];
    const double x = from[channel];
    switch (input.mapping) {
      case kMapNegated: return -x;
      case kMapBiased: return x - 0.5;
      case kMapBiasedNegated: return 0.5 - x;
      case kMapSigned: return 2 * x - 1;
      case kMapSignedNegated: return 1 - 2 * x;
      case kMapComplement: return 1 - x;
      default: return x;
    }
  }
  double Half(uint32_t k, const ClientCombinerHalf& half, uint32_t channel) {
    const auto read = [&](uint32_t n, uint32_t of) { return Read(k, half.inputs[n], of); };
    const double a = read(0, channel), b = read(1, channel), c = read(2, channel);
    double value = 0;
    switch (half.operation) {
      case 0: value = a; break;
      case 1: value = a + b; break;
      case 2: value = a - b; break;
      case 3: value = a * b; break;
      case 4:
      case 5:
        // Operation 4 adds up three products and operation 5 four. Each channel asked for gets the
        // same sum.
        for (uint32_t i = 0; i < half.operation - 1; ++i) value += read(0, i) * read(1, i);
        break;
      case 6: value = a * b + c; break;
      case 7: value = a * c + b * (1 - c); break;
      case 8:
        // The choice flips at 0.5. If the input lies within 0.03 of it, rounding on the board may
        // choose the other side, so the result no longer counts as clear.
        value = a > 0.5 ? b : c;
        isClear_ = isClear_ && std::fabs(a - 0.5) > 0.03;
        break;
    }
    // The scale is a signed number of three bits. Shifting up and down by 29 extends its sign: 7
    // becomes -1 and halves, 1 doubles.
    value = std::ldexp(value, int32_t(half.scale << 29) >> 29);
    if (half.saturates) return std::clamp(value, 0.0, 1.0);
    // Large values that aren't clamped make the round unclear, so it isn't compared.
    isClear_ = isClear_ && std::fabs(value) < 3.9;
    return value;
  }

  const CombinerProgramDesc& program_;
  const Inputs& inputs_;
  // They start at 0 and are indexed by the register's own number.
  Colour registers_[6] = {};
  bool isClear_ = true;
};

}  // namespace

TEST_F(PixelPrograms, DoWhatDescriptionsSay) {
  uint32_t checked = 0;
  // Only the texture handles matter here. The operations stay empty, as the description takes
  // their place.
  for (uint32_t k = 0; k < 4; ++k) SetStage(k, k + 1, {}, {});
  for (uint32_t round = 0; round < 1500; ++round) {
    CombinerProgramDesc program = {};
    program.stageCount = 1 + Below(3);
    program.readCount = 4;
    for (ClientTextureRead& read : program.reads) read.isOn = 1;
    for (uint32_t k = 0; k < program.stageCount; ++k) {
      ClientCombinerStage& stage = program.stages[k];
      // The last stage always writes the current register, which is the result; earlier ones may
      // use the temporary one.
      const uint32_t target = k + 1 < program.stageCount && Below(2) ? kRegisterTemporary : kRegisterCurrent;
      const auto half = [&](bool isAlpha) {
        constexpr uint32_t kScales[] = {0, 0, 1, 7};  // doubled, halved
        // Alpha leaves out operations 4 and 5, the sums over several channels. Colour may have all
        // nine.
        ClientCombinerHalf made = {isAlpha ? std::array<uint32_t, 7>{0, 1, 2, 3, 6, 7, 8}[Below(7)] : Below(9), target,
                                   kScales[Below(4)], Below(2), {}};
        for (ClientCombinerInput& input : made.inputs) {
          constexpr uint32_t kSources[] = {0, 1, 2, 3, kRegisterConstant0, kRegisterConstant0 + 1, kRegisterDiffuse,
                                           kRegisterSpecular, kRegisterCurrent, kRegisterTemporary};
          constexpr uint32_t kMappings[] = {kMapPlain,         kMapPlain,  kMapNegated,       kMapBiased,
                                            kMapBiasedNegated, kMapSigned, kMapSignedNegated, kMapComplement};
          // The last two sources are registers that no stage has written before the first, so
          // stage 0 chooses among the other eight. One input in three repeats a single channel.
          input = {kSources[Below(k ? 10 : 8)], kMappings[Below(8)], Below(3) ? 0 : 1 + Below(4)};
        }
        return made;
      };
      stage.colour = half(false);
      // After a sum over channels the colour half can't serve for alpha as well, so such a stage
      // always gets an alpha half.
      stage.hasAlpha = Below(3) != 0 || stage.colour.operation == 4 || stage.colour.operation == 5;
      if (stage.hasAlpha) stage.alpha = half(true);
      for (ClientStageConstant& constant : stage.constants) {
        constant.isSet = Below(2);
        for (float& value : constant.values) value = Below(101) / 100.0f;
      }
    }
    Described described(program, inputs);
    const Colour expected = described.Result();
    ShaderMgrCacheFromDesc(&board.manager, program);
    // Drawn before the check for clearness, so unclear programs are at least selected and run.
    const uint32_t pixel = Drawn();
    if (!described.IsClear()) continue;
    ++checked;
    constexpr uint32_t kShifts[] = {16, 8, 0, 24};
    // The target holds 0 to 1 only, so the expected value is clamped as well. The tolerance leaves
    // room for the rounding of up to three stages that may scale it up.
    for (uint32_t i = 0; i < 4; ++i)
      ASSERT_NEAR(pixel >> kShifts[i] & 0xFF, std::clamp(expected[i], 0.0, 1.0) * 255, 12)
          << "round " << round << ", channel " << i << ", stages " << program.stageCount << ", operation "
          << program.stages[program.stageCount - 1].colour.operation;
  }
  EXPECT_GT(checked, 700u);
}

// Legal shaders with a few wrong bits, or an end too early. The board stops at whatever has no meaning.
TEST_F(PixelPrograms, TakeAnyTokens) {
  // Texture 2 becomes a signed one. `inputs` isn't told, which does no harm because no colours are
  // compared in this test.
  board.AddTexture(2, Format::Q8W8V8U8, std::vector<uint32_t>(32, random()));
  for (uint32_t k = 0; k < 4; ++k) board.state.stages[k].texture.handle = k + 1;
  board.state.shader = 9;
  uint32_t drawn = 0;
  for (int round = 0; round < 2000; ++round) {
    std::vector<uint32_t> tokens = RandomShader(random, round % 2).Tokens();
    // One to three bits flip anywhere, in opcodes, registers or the end token. The same bit may be
    // hit twice and flip back.
    for (uint32_t changes = 1 + Below(3); changes; --changes) tokens[Below(tokens.size())] ^= 1u << Below(32);
    // One shader in eight is cut, possibly to nothing.
    if (Below(8) == 0) tokens.resize(Below(tokens.size()));
    // The buffer then ends with the last token, so reading on past a missing end leaves the
    // allocation and doesn't find old tokens.
    tokens.shrink_to_fit();
    // Creation must succeed whatever the tokens are. Those that make no program show up as a 0
    // from Drawn.
    ASSERT_EQ(ShaderMgrCreatePixelShader(&board.manager, 9, 4 * tokens.size(), tokens.data()), DD_OK);
    drawn += Drawn() != 0;
  }
  // More than a tenth of the shaders must still draw, or the test would only exercise the ways to
  // refuse them.
  EXPECT_GT(drawn, 200u);
}

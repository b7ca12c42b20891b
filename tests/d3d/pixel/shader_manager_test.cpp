/*
 * Checks that a shader manager which has followed a long history of state changes programs the
 * hardware shadow exactly as a new one does. Random changes go into a board's state along with the
 * dirty marks a setter would leave, and the board's lasting manager selects from it. The same
 * state then goes to a manager made on the spot, which writes to a blank shadow. Both shadows and
 * summaries are boiled down to lists of words and compared. A second test deletes a shader in use
 * and creates it again.
 */
#include "driver/d3d/pixel/shader_manager.h"

#include <gtest/gtest.h>

#include <random>

#include "tests/d3d/pixel/pixel_board.h"
#include "tests/d3d/pixel/shader_tokens.h"
#include "tests/random.h"

namespace {

using namespace ps;

// What of a shadow the engine works with.
std::vector<uint32_t> WordsOf(const CHw3dShadow& shadow, const StageSummary& summary) {
  // Only entries within the counts are taken, and the counts come first, so leftovers beyond them
  // can't make two shadows differ.
  const TexStageBlock& block = shadow.textures;
  std::vector<uint32_t> words = {block.stageCount, block.samplerCount, block.flags, block.sampleScale};
  // Appends a record as raw words, leaving out the first few if asked. Padding would be compared
  // too, so records need to be made of whole words.
  auto add = [&](const auto& record, uint32_t without = 0) {
    const auto* first = reinterpret_cast<const uint32_t*>(&record);
    words.insert(words.end(), first + without, first + sizeof(record) / 4);
  };
  for (uint32_t k = 0; k < block.stageCount; ++k) {
    const StageRecord& unit = block.stages[k];
    // For a unit that only passes coordinates, just the control word and three bits of wrap
    // matter. Others count in full but for their first word.
    if (unit.Format() == kUnitCoordinates) words.insert(words.end(), {unit.control, unit.wrap >> 11 & 7});
    else add(unit, 1);
  }
  for (uint32_t k = 0; k < block.samplerCount; ++k) {
    const SamplerRecord& stage = block.samplers[k];
    words.insert(words.end(), {stage.input, stage.output, stage.alphaInput, stage.alphaOutput});
    // Constants count only where the colour or alpha half reads them; an unread one may be left
    // from an earlier state. One read twice is listed twice, equally on both sides.
    for (const CombinerHalf& half :
         {CombinerHalf{stage.input, stage.output}, CombinerHalf{stage.alphaInput, stage.alphaOutput}}) {
      for (uint32_t i = 0; i < 3; ++i) {
        if (!half.Reads(i)) continue;
        if (half.Register(i) == kRegisterConstant0) words.insert(words.end(), {stage.constant0A, stage.constant0B});
        if (half.Register(i) == kRegisterConstant0 + 1) words.insert(words.end(), {stage.constant1A, stage.constant1B});
      }
    }
  }
  words.push_back(summary.count);
  for (uint32_t k = 0; k < summary.count; ++k) add(summary.stages[k]);
  add(summary.flags);
  // The vector is compared only if the flags ask for it, as it may otherwise hold anything.
  if (summary.flags.eyeVector) add(summary.eyeVector);
  return words;
}

// A context's setters leave these marks.
void Mark(D3dStateShadow& state, StageShadow& stage, uint32_t marks) {
  // A change has to be marked at three levels: on the stage, in the union over all stages, and as
  // one bit for the whole state.
  stage.dirty |= marks;
  state.stagesDirty |= marks;
  state.dirty |= kPixelStages;
}

// Only OpenGL programs compare depths.
void ChangeSomething(D3dStateShadow& state, std::mt19937& random, bool isClient) {
  auto below = [&](uint32_t count) { return uint32_t(random() % count); };
  // From -2 to 2 in steps of 1/16, which floats hold exactly: a draw of 40 gives 0.5.
  auto number = [&] { return int32_t(random() % 65) / 16.0f - 2; };
  StageShadow& stage = state.stages[below(5)];
  StageOperation& operation = below(2) ? stage.colour : stage.alpha;
  switch (below(isClient ? 16 : 15)) {
    case 0: {
      const uint32_t before = stage.texture.handle;
      stage.texture.handle = below(9);
      // Going between no texture and some texture also marks the operation; swapping one for
      // another doesn't. 0 to 7 leaves both marks, 3 to 7 only kStageTexture. Handle 8 has no
      // texture behind it.
      Mark(state, stage, kStageTexture | (!before != !stage.texture.handle) * kStageOperation);
      break;
    }
    case 1:
      // From D3DTOP_DISABLE, which is 1, to one past D3DTOP_LERP, which is 26.
      operation.operation = 1 + below(27);
      Mark(state, stage, kStageOperation);
      break;
    case 2:
      // The low part picks one of six sources, bits 4 and 5 complement and alpha replication: 2 |
      // 3 << 4 is the texture's alpha, complemented.
      operation.arguments[below(3)] = below(6) | below(4) << 4;
      Mark(state, stage, kStageOperation);
      break;
    case 3:
      stage.result = below(2) ? D3DTA_CURRENT : D3DTA_TEMP;
      Mark(state, stage, kStageOperation);
      break;
    case 4:
      stage.sampler.addressU = 1 + below(5);
      Mark(state, stage, kStageAddress);
      break;
    case 5:
      stage.sampler.minify = 1 + below(3);
      stage.sampler.mip = below(3);
      Mark(state, stage, kStageFilter);
      break;
    case 6:
      stage.border = random();
      Mark(state, stage, kStageBorder);
      break;
    case 7:
      stage.levelBias = number();
      stage.firstLevel = below(3);
      Mark(state, stage, kStageLevels);
      break;
    case 8:
      stage.factor = {number(), number(), number(), number()};
      Mark(state, stage, kStageFactor);
      break;
    case 9:
      (below(2) ? stage.bump.matrix[below(4)] : stage.bump.luminanceScale) = number();
      Mark(state, stage, kStageBump);
      break;
    case 10:
      stage.sampler.coordinateIndex = below(8);
      stage.sampler.isProjected = below(2);
      Mark(state, stage, kStageCoordinateIndex | kStageCoordinates);
      break;
    case 11: {
      const uint32_t k = below(8);
      state.constants[k] = {number(), number(), number(), number()};
      state.constantsDirty |= 1u << k;
      state.dirty |= kPixelConstant;
      break;
    }
    case 12:
      // No shader more than half of the time, so that texture stages get their share. AddShaders
      // makes handles 1 to 6; 7 stands for a shader that doesn't exist.
      state.shader = below(2) ? below(8) : 0;
      state.dirty |= kPixelShader;
      break;
    case 13:
      state.flags.specular = below(2);
      state.flags.wrap = random();
      state.dirty |= kPixelSpecular | kPixelWrap;
      break;
    case 14:
      state.flags.colourKey = below(2);
      state.dirty |= kPixelColourKey;
      break;
    case 15:
      stage.depthCompare[0] = below(4);
      stage.depthCompare[3] = 1 + below(8);
      Mark(state, stage, kStageAuxiliary | kStageCoordinates);
      break;
  }
}

// Gives a manager the same six shaders under handles 1 to 6. The lasting and the new manager must
// both get them, or the comparison means nothing.
void AddShaders(CShaderManager* manager) {
  Shader shaders[6];
  shaders[0].Add(D3DSIO_TEX, To(t)).Add(D3DSIO_MUL, To(r), From(t), From(v));
  shaders[1]
      .Add(D3DSIO_TEX, To(t))
      .Add(D3DSIO_TEXBEML, To(t + 1), From(t))
      .Add(D3DSIO_MAD, To(r), From(t + 1), From(c), From(c + 1));
  shaders[2]
      .Add(D3DSIO_TEX, To(t))
      .Add(D3DSIO_TEXM3x3PAD, To(t + 1), From(t))
      .Add(D3DSIO_TEXM3x3PAD, To(t + 2), From(t));
  shaders[2].Add(D3DSIO_TEXM3x3SPEC, To(t + 3), From(t), From(c + 2)).Add(D3DSIO_MOV, To(r), From(t + 3));
  shaders[3].Define(3, 1, 0.5f, 0.25f, 0).Add(D3DSIO_ADD, To(r), From(c + 3), From(c + 4));
  shaders[4].Add(D3DSIO_MOV, To(r, kRgb), From(v));  // isn't whole
  // With luminance this has more stages than the combiner.
  shaders[5].Add(D3DSIO_TEX, To(t)).Add(D3DSIO_TEXBEML, To(t + 1), From(t)).Add(D3DSIO_TEXBEML, To(t + 2), From(t));
  shaders[5].Add(D3DSIO_MUL, To(r), From(t + 1), From(c)).Add(D3DSIO_ADD, To(r), From(r), From(t + 2));
  // Three rounds of two make eight arithmetic instructions with the two above.
  for (uint32_t k = 0; k < 3; ++k)
    shaders[5]
        .Add(D3DSIO_MAD, To(r, kRgb), From(r), From(t + 1, kPsSigned), From(c + k))
        .Add(D3DSIO_ADD, To(r, kAlpha), From(r), From(c + 7 - k));
  for (uint32_t k = 0; k < std::size(shaders); ++k) {
    const std::vector<uint32_t>& tokens = shaders[k].End();
    // The size is in bytes. Handles start at 1, since 0 in a state means no shader.
    ShaderMgrCreatePixelShader(manager, k + 1, 4 * tokens.size(), tokens.data());
  }
}

// All operations that another state had.
void TakeOperations(D3dStateShadow& state, const D3dStateShadow& past) {
  for (uint32_t k = 0; k < kApplicationStages; ++k) {
    StageShadow& to = state.stages[k];
    const StageShadow& from = past.stages[k];
    // Stages that already agree get no mark, as only real changes should announce themselves.
    if (to.colour == from.colour && to.alpha == from.alpha && to.result == from.result) continue;
    to.colour = from.colour;
    to.alpha = from.alpha;
    to.result = from.result;
    Mark(state, to, kStageOperation);
  }
}

}  // namespace

// However a state came about, draws get what a new context gets that has it from the start.
TEST(ShaderManager, ForgetsNothing) {
  constexpr struct {
    uint32_t chipWord, runtime;
    bool isClient;
  } kCases[] = {{1, 5, false}, {0x401, 5, false}, {1, 3, false}, {1, 5, true}};
  for (const auto& [chipWord, runtime, isClient] : kCases) {
    // The first and last case share a seed, but their runs part because the client draws from 16
    // kinds of change instead of 15.
    std::mt19937 random(chipWord + runtime + Given("SEED"));
    PixelBoard board(chipWord);
    board.context->interfaceVersion = runtime;
    constexpr uint32_t kFormats[] = {Format::A8R8G8B8, Format::V8U8, Format::X8L8V8U8, Format::L6V5U5,
                                     Format::R5G6B5,   Format::DXT3, Format::D24X8};
    for (uint32_t k = 0; k < std::size(kFormats); ++k)
      board.AddTexture(k + 1, kFormats[k], std::vector<uint32_t>(32 * 32))->hasColourKey = k % 2 == 0;
    AddShaders(&board.manager);
    int drawn = 0;
    // Entry 0 is never overwritten below, so a plain modulate can return at any time among the
    // random operations.
    D3dStateShadow past[12];  // more than are remembered
    StageShadow& usual = past[0].stages[0];
    usual.colour = {D3DTOP_MODULATE, {0, D3DTA_TEXTURE, D3DTA_DIFFUSE}};
    usual.alpha = {kOperationLegacyModulate, {0, D3DTA_TEXTURE, D3DTA_DIFFUSE}};
    for (int round = 0; round < 3000; ++round) {
      // Up to three changes; with none, the same state may be selected again.
      for (uint32_t changes = random() % 4; changes; --changes) ChangeSomething(board.state, random, isClient);
      // Brings back only the operations of an earlier state, while textures, constants and the
      // rest stay as they are now. This is what tempts a manager to reuse a remembered result that
      // no longer fits.
      if (random() % 3 == 0) TakeOperations(board.state, past[random() % std::size(past)]);
      if (random() % 8 == 0) past[1 + random() % (std::size(past) - 1)] = board.state;
      const bool isGood = board.Select(false);
      drawn += isGood;

      CEngineStateOwner owner(board.adapter, nullptr, nullptr);
      CHw3dShadow shadow(&owner);
      StageSummary summary = {};
      // The new manager works through the same context, so the blank shadow takes the place of the
      // lasting one for as long as that manager lives.
      CHw3dShadow* const own = board.context->shadow;
      board.context->shadow = &shadow;
      bool isGoodAnew;
      {
        CShaderManager manager(board.context);
        AddShaders(&manager);
        isGoodAnew = ShaderManagerSelect(&manager, &board.state, &summary);
      }
      // Has to come before the assertions: a failing ASSERT leaves the function at once, and the
      // context would be left pointing to a local shadow.
      board.context->shadow = own;
      ASSERT_EQ(isGood, isGoodAnew) << round;
      // A refused state is only compared by the refusal itself, not by what either shadow holds.
      if (isGood) {
        ASSERT_EQ(WordsOf(*own, board.summary), WordsOf(shadow, summary)) << round;
      }
    }
    // Without enough accepted states the comparison above would hardly ever run and the test would
    // pass for nothing.
    EXPECT_GT(drawn, 500);
  }
}

// The state keeps naming handle 4 throughout and the test never marks a change, so the manager
// itself must notice that the shader went and came back.
TEST(ShaderManager, ForgetsDeletedShaders) {
  PixelBoard board;
  AddShaders(&board.manager);
  board.state.shader = 4;
  EXPECT_TRUE(board.Select());
  ShaderMgrDeleteShader(&board.manager, 4);
  EXPECT_FALSE(board.Select(false));
  // Deleting a handle twice must not spoil what follows.
  ShaderMgrDeleteShader(&board.manager, 4);
  // Creates all six again, although only handle 4 was deleted; the other five are replaced while
  // they exist.
  AddShaders(&board.manager);
  EXPECT_TRUE(board.Select(false));
}

// Contexts keep their own states, also through blocks of them: a plain table foretells what each reads back and clears.
#include <random>

#include "tests/d3d/application.h"
#include "tests/random.h"

namespace {

using namespace drawn;

// Those that applications set, with as many values as each has.
struct SomeState { DWORD state, values; };
// Counts from 3 to 15 belong to enumerations that begin at 1, so D3DRS_ZFUNC goes up to 8. The
// others begin at 0: D3DRS_COLORWRITEENABLE takes masks from 0 to 15. ~0u stands for any 32 bits.
constexpr SomeState kStates[] = {
    {D3DRS_ZENABLE, 2},        {D3DRS_FILLMODE, 4},          {D3DRS_SHADEMODE, 3},      {D3DRS_ZWRITEENABLE, 2},
    {D3DRS_ALPHATESTENABLE, 2}, {D3DRS_SRCBLEND, 12},        {D3DRS_DESTBLEND, 12},     {D3DRS_CULLMODE, 4},
    {D3DRS_ZFUNC, 9},          {D3DRS_ALPHAREF, 256},        {D3DRS_ALPHAFUNC, 9},      {D3DRS_ALPHABLENDENABLE, 2},
    {D3DRS_FOGENABLE, 2},      {D3DRS_SPECULARENABLE, 2},    {D3DRS_FOGCOLOR, ~0u},     {D3DRS_STENCILENABLE, 2},
    {D3DRS_STENCILFAIL, 9},    {D3DRS_STENCILZFAIL, 9},      {D3DRS_STENCILPASS, 9},    {D3DRS_STENCILFUNC, 9},
    {D3DRS_STENCILREF, 256},   {D3DRS_STENCILMASK, 256},     {D3DRS_STENCILWRITEMASK, 256}, {D3DRS_TEXTUREFACTOR, ~0u},
    {D3DRS_COLORWRITEENABLE, 16}, {D3DRS_SCISSORTESTENABLE, 2}, {D3DRS_BLENDOP, 6},     {D3DRS_AMBIENT, ~0u},
};

class Direct3dStates : public Direct3d {
 protected:
  // The limit must not be 0, so callers first make sure that a list has entries.
  uint32_t Below(uint32_t limit) { return random() % limit; }
  // Only adds to the commands. The caller puts its block operation behind these changes and sends
  // all in one batch.
  void Change(host::D3dCommands& commands) {
    for (uint32_t i = Below(6); i; --i) {
      const SomeState& some = kStates[Below(std::size(kStates))];
      // The comparison gives 1 as the least value for enumerations: with 4 values, D3DRS_CULLMODE
      // gets 1, 2 or 3, and 1 twice as often. For 2, 16 or 256 values it gives 0 and changes
      // nothing.
      commands.Render(some.state, some.values == ~0u
                                      ? random()
                                      : std::max(Below(some.values), uint32_t{some.values > 2 && some.values < 16}));
    }
    // May reach past the target of 64 by 40, as far as 89 by 59, but is never empty.
    if (!Below(3)) commands.Viewport(Below(30), Below(20), 1 + Below(60), 1 + Below(40));
    if (!Below(3)) commands.Scissor({LONG(Below(30)), LONG(Below(20)), LONG(30 + Below(40)), LONG(20 + Below(30))});
    commands.Stage(Below(8), D3DTSS_COLOROP + Below(6), 1 + Below(5));
  }

  std::mt19937 random{11 + Given("SEED")};
};

// Each random batch goes to one of two scenes. Render states are compared with the table after
// each batch, pixels after every twentieth. Taking turns shows states that leak from one context
// into the other.
TEST_F(Direct3dStates, OfTwoContextsWithBlocksAreThoseOfATable) {
  for (const host::Runtime runtime : {host::Runtime::Nine, host::Runtime::Eight}) {
    SCOPED_TRACE(testing::Message() << "runtime " << DWORD(runtime));
    Start();
    // An open recording is the single id in recording, which is empty otherwise. The id moves to
    // blocks at the end, and only those in blocks are executed, captured or deleted.
    struct Scene {
      Surface target, depth;
      std::optional<Both> both;
      std::vector<DWORD> recording, blocks;
    } scenes[2];
    for (Scene& scene : scenes) {
      scene.target = Target(64, 40);
      scene.depth = Depth(64, 40);
      ASSERT_TRUE(scene.target && scene.depth);
      scene.both.emplace(*directDraw, *scene.target, scene.depth.get(), runtime);
      scene.both->Send(host::D3dCommands().Viewport(0, 0, 64, 40).Clear(7, 0xFF000000));
    }
    // Both contexts share this count, so no id comes twice within a runtime, not even after its
    // block is deleted.
    DWORD last = 0;
    for (uint32_t step = 0; step < 600 && !HasFailure(); ++step) {
      SCOPED_TRACE(step);
      Scene& scene = scenes[Below(2)];
      host::D3dCommands commands;
      // These come before the block operation: ahead of D3DHAL_STATESETBEGIN they are not yet
      // recorded, ahead of D3DHAL_STATESETEND they still are.
      Change(commands);
      const auto any = [&](const std::vector<DWORD>& blocks) { return blocks[Below(blocks.size())]; };
      const bool isRecording = !scene.recording.empty();
      // During a recording, only its end or a clear is added to the changes. Two cases of ten end
      // it, so it lasts five steps of its scene on average.
      switch (Below(10)) {
        case 0:
          if (isRecording) break;
          scene.recording.push_back(++last);
          commands.StateBlock(D3DHAL_STATESETBEGIN, last);
          break;
        case 1:
        case 2:
          if (!isRecording) break;
          commands.StateBlock(D3DHAL_STATESETEND, scene.recording.back());
          scene.blocks.push_back(scene.recording.back());
          scene.recording.pop_back();
          break;
        case 3:
          if (isRecording) break;
          scene.blocks.push_back(++last);
          commands.StateBlock(D3DHAL_STATESETCREATE, last, 1 + Below(3));
          break;
        case 4:
        case 5:
          if (!isRecording && !scene.blocks.empty()) commands.StateBlock(D3DHAL_STATESETEXECUTE, any(scene.blocks));
          break;
        case 6:
          if (!isRecording && !scene.blocks.empty()) commands.StateBlock(D3DHAL_STATESETCAPTURE, any(scene.blocks));
          break;
        case 7:
          if (isRecording || scene.blocks.empty()) break;
          // The oldest goes, and its id leaves the list, so that no later step executes or
          // captures a deleted block.
          commands.StateBlock(D3DHAL_STATESETDELETE, scene.blocks[0]);
          scene.blocks.erase(scene.blocks.begin());
          break;
        // Flags 1 to 7 are all mixes of target, depth and stencil except none. Depths run from 0
        // to 99 / 99.0f = 1. Case 9 sends the changes alone.
        case 8: commands.Clear(1 + Below(7), random(), Below(100) / 99.0f, Below(256)); break;
      }
      commands.Render(D3DRS_DITHERENABLE, 0);  // the driver hands all back with this one
      scene.both->Send(commands);
      // Four of the table lie above 96 and are not read back here: D3DRS_COLORWRITEENABLE,
      // D3DRS_SCISSORTESTENABLE, D3DRS_BLENDOP and D3DRS_AMBIENT.
      for (const SomeState& some : kStates)
        if (some.state < 96) {
          EXPECT_EQ(scene.both->context.RenderState(some.state), scene.both->plain.Render(some.state)) << some.state;
        }
      if (step % 20) continue;
      EXPECT_EQ(scene.both->plain.Difference(*scene.target), "");
      EXPECT_EQ(scene.both->plain.Difference(*scene.depth, 1), "");
    }
    // Contexts were made with references to these surfaces, so they go first, and all go before
    // End().
    for (Scene& scene : scenes) {
      scene.both.reset();
      scene.target.reset();
      scene.depth.reset();
    }
    End();
  }
}

// Twelve lights are on, and no more can be: one of them is lost, or a thirteenth stays, unless all goes back in order.
TEST_F(Direct3dStates, OfLightsAreThoseFromBeforeARecording) {
  Start();
  const Surface target = Target(8, 8);
  ASSERT_TRUE(target);
  // kRecorded records changes without executing them, so it must look like kUnchanged. kExecuted
  // also executes them and must look like kSent, which makes the same changes without a block.
  enum Way { kUnchanged, kRecorded, kExecuted, kSent };
  const auto look = [&](Way way) {
    host::D3dContext context(*directDraw, *target);
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Viewport(0, 0, 8, 8)
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Render(D3DRS_LIGHTING, 1)
        .Clear(D3DCLEAR_TARGET, 0);
    D3DMATERIAL7 material = {};
    material.diffuse = {1, 1, 1, 1};
    commands.Material(material);
    const auto light = [&](DWORD index, float red, float green) {
      commands.Light(index, {D3DLIGHT_DIRECTIONAL, {red, green, 0, 1}, {}, {}, {}, {0, 0, 1}, 10, 1, 1, 0, 0, 0, 0})
          .LightOn(index, true);
    };
    // Defined and turned off again before the twelve come on, so that it never counts as a
    // thirteenth.
    light(20, 0, 0.5f);
    commands.LightOn(20, false);
    // Red adds up to 0.32 + 10 * 0.02 = 0.52. One lost light costs at least 5 of 255, more than
    // the tolerance of 2 below.
    for (DWORD i = 0; i < 11; ++i) light(i, i ? 0.02f : 0.32f, 0);
    // The twelfth is a blue spot, 1.5 away from the corners at depth 0.5. Half its outer angle is
    // 0.5, which reaches 1.5 * tan(0.5), about 0.82, so the middle is lit and the rim is not.
    commands.Light(11, {D3DLIGHT_SPOT, {0, 0, 1, 1}, {}, {}, {0, 0, -1}, {0, 0, 1}, 10, 1, 1, 0, 0, 0.5f, 1})
        .LightOn(11, true);
    if (way == kRecorded || way == kExecuted) commands.StateBlock(D3DHAL_STATESETBEGIN, 1);
    if (way != kUnchanged) {
      // Two go off before two come on, so there are never more than twelve. The other order would
      // pass through fourteen.
      commands.LightOn(0, false).LightOn(1, false).LightOn(20, true);
      light(12, 0, 0.5f);
    }
    if (way == kRecorded || way == kExecuted) commands.StateBlock(D3DHAL_STATESETEND, 1);
    if (way == kExecuted) commands.StateBlock(D3DHAL_STATESETEXECUTE, 1);
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZ | D3DFVF_NORMAL});
    // Small triangles: lights reach their corners.
    std::vector<std::array<float, 6>> corners;
    // A pixel is 0.25 wide in these units. Each triangle starts at a corner of its pixel, and with
    // sides of 0.5 its long edge passes through the opposite corner, so the 64 triangles cover all
    // pixels.
    for (int y = 0; y < 8; ++y)
      for (int x = 0; x < 8; ++x) {
        const float left = x / 4.0f - 1, top = y / 4.0f - 1;
        for (const auto& [right, down] : {std::pair{0.0f, 0.0f}, {0.5f, 0.0f}, {0.0f, 0.5f}})
          corners.push_back({left + right, top + down, 0.5f, 0, 0, -1});
      }
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])});
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 64});
    EXPECT_EQ(context.Send(commands, {.data = corners.data(),
                                      .bytes = uint32_t(corners.size() * sizeof(corners[0])),
                                      .count = uint32_t(corners.size())}),
              DD_OK);
    return target->Read();
  };
  const std::vector<uint32_t> lit = look(kUnchanged);
  EXPECT_NEAR(lit[3 * 8 + 3] >> 16 & 0xFF, 0.52 * 255, 2);
  EXPECT_NE(lit[0] & 0xFF, lit[3 * 8 + 3] & 0xFF);  // outside of the spot
  EXPECT_TRUE(look(kRecorded) == lit);
  // Red now comes from nine lights, 0.18 in sum, and green from lights 12 and 20, 0.5 each.
  EXPECT_TRUE(look(kExecuted) == look(kSent));
}

// The body on the right needs another program, but the same twelve lights shine on it.
TEST_F(Direct3dStates, OfLightsServeAllPrograms) {
  constexpr uint32_t kSide = 8;
  constexpr float kBody[4][8] = {{-1, 1, 0.5f, 0, 0, -1, 0, 0}, {1, 1, 0.5f, 0, 0, -1, 1, 0},
                                 {-1, -1, 0.5f, 0, 0, -1, 0, 1}, {1, -1, 0.5f, 0, 0, -1, 1, 1}};
  Start();
  const Surface target = Target(2 * kSide, kSide),
                texture = Texture({.width = kSide, .height = kSide, .format = kA8R8G8B8});
  ASSERT_TRUE(target && texture && texture->Write(std::vector<uint32_t>(kSide * kSide, 0xFFFFFFFF)));
  host::D3dContext context(*directDraw, *target);
  for (const uint32_t type : {D3DLIGHT_POINT, D3DLIGHT_SPOT, D3DLIGHT_DIRECTIONAL}) {
    SCOPED_TRACE(type);
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Render(D3DRS_LIGHTING, 1)
        .Render(D3DRS_SPECULARENABLE, 1)
        .Render(D3DRS_LOCALVIEWER, 0);
    D3DMATERIAL7 material = {};
    material.diffuse = material.specular = {1, 1, 1, 1};
    material.power = 1;
    commands.Material(material);
    // Twelve times 0.05 is 0.6, so neither the diffuse red nor the specular green reaches 1, where
    // a missing light could hide.
    for (DWORD i = 0; i < 12; ++i)
      commands
          .Light(i, {type, {0.05f, 0, 0, 1}, {0, 0.05f, 0, 1}, {}, {0, 0, -2}, {0, 0, 1}, 20, 1, 1, 0.1f, 0, 1.5f, 2})
          .LightOn(i, true);
    // Lights are not set again between the two bodies, so the second program has to take over
    // those already there.
    for (const bool isTextured : {false, true}) {
      commands.Viewport(isTextured * kSide, 0, kSide, kSide);
      commands.Stage(0, D3DTSS_TEXTUREMAP, isTextured ? texture->Local()->lpSurfMore->dwSurfaceHandle : 0);
      // The left body declares no texture coordinates. The stride is 32 bytes for both, which
      // skips its last two floats.
      commands.Add(D3DDP2OP_SETVERTEXSHADERDECL,
                   D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZ | D3DFVF_NORMAL | isTextured * D3DFVF_TEX1});
      commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(kBody[0])});
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLESTRIP, 0, 2});
    }
    ASSERT_EQ(context.Send(commands, {.data = kBody, .bytes = sizeof(kBody), .count = 4}), DD_OK);
    const std::vector<uint32_t> pixels = target->Read();
    // Rows have 16 pixels, so 8 * 8 + 4 = 68 is column 4 of row 4, the middle of the left body.
    // The middle of the right one is 8 further on.
    const uint32_t* middle = &pixels[kSide * kSide + kSide / 2];
    const uint32_t left = middle[0], right = middle[kSide];
    // The white texture leaves red and green as they are. The check against 0 keeps two black
    // bodies from passing as equal.
    for (const uint32_t shift : {8, 16}) {
      EXPECT_GT(left >> shift & 0xFF, 0u);
      EXPECT_NEAR(int(right >> shift & 0xFF), int(left >> shift & 0xFF), 1);
    }
  }
}

// Old runtimes number filters otherwise than blocks hold them.
TEST_F(Direct3dStates, OfOldFiltersAreTheSameInBlocks) {
  Start();
  const Surface target = Target(8, 8), texture = Texture({.width = 16, .height = 16, .format = kA8R8G8B8, .levels = 5});
  ASSERT_TRUE(target && texture);
  host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Seven);
  host::D3dCommands states = plain::InitialStates(host::Runtime::Seven);
  states.Viewport(0, 0, 8, 8).Stage(0, D3DTSS_TEXTUREMAP, texture->Local()->lpSurfMore->dwSurfaceHandle);
  // Direct3D 8 and later number these 3, 2 and 2. Values held that way must not be read as old
  // ones when a block is executed: an old 2 for mips means the nearest level, not a blend.
  constexpr DWORD kAnisotropic = 5, kLinear = 2, kLinearMips = 3;
  states.Stage(0, D3DTSS_MAGFILTER, kAnisotropic)
      .Stage(0, D3DTSS_MINFILTER, kLinear)
      .Stage(0, D3DTSS_MIPFILTER, kLinearMips);
  ASSERT_EQ(context.Send(states), DD_OK);
  // Draws first, so that the units of the board hold the present states of the context.
  const auto units = [&] {
    const float corners[3][8] = {{0, 0, 0.5f, 1}, {20, 0, 0.5f, 1}, {0, 20, 0.5f, 1}};
    host::D3dCommands draw;
    draw.Command(D3DDP2OP_TRIANGLELIST, 1, std::vector<uint16_t>{0});
    EXPECT_EQ(context.Send(draw, {.data = corners, .bytes = sizeof(corners), .count = 3, .format = D3DFVF_TLVERTEX}),
              DD_OK);
    return session->board.State().units;
  };
  const auto before = units();
  host::D3dCommands block;
  // The block takes in the filters before the same batch changes two of them.
  block.StateBlock(D3DHAL_STATESETCREATE, 1, D3DSBT_ALL).Stage(0, D3DTSS_MAGFILTER, 1).Stage(0, D3DTSS_MIPFILTER, 1);
  ASSERT_EQ(context.Send(block), DD_OK);
  // Shows that the change reached the board. Otherwise the last check would pass without the block
  // doing anything.
  EXPECT_NE(units(), before);
  ASSERT_EQ(context.Send(host::D3dCommands().StateBlock(D3DHAL_STATESETEXECUTE, 1)), DD_OK);
  EXPECT_EQ(units(), before);
}

// The table of fog is finest at one end of the depths. Which one that is depends on those of the viewport.
TEST_F(Direct3dStates, OfFogFollowTheViewportsDepths) {
  Start();
  const Surface target = Target(8, 8);
  ASSERT_TRUE(target);
  host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Seven);
  host::D3dCommands states = plain::InitialStates(host::Runtime::Seven);
  // At depth 0.99, linear fog leaves (1 - 0.99) / (1 - 0.9) = 0.1 of the black triangle, and 0.9
  // is white fog.
  states.Render(D3DRS_FOGENABLE, 1)
      .Render(D3DRS_FOGCOLOR, 0xFFFFFF)
      .Render(D3DRS_FOGTABLEMODE, D3DFOG_LINEAR)
      .RenderFloat(D3DRS_FOGSTART, 0.9f)
      .RenderFloat(D3DRS_FOGEND, 1);
  ASSERT_EQ(context.Send(states), DD_OK);
  // Only the viewport changes between the draws, and only the second picture is read: fog must
  // adapt although no fog state is sent again.
  for (const float nearest : {0.9f, 0.0f}) {
    const float corners[3][8] = {{0, 0, 0.99f, 1}, {20, 0, 0.99f, 1}, {0, 20, 0.99f, 1}};  // black
    host::D3dCommands draw;
    draw.Viewport(0, 0, 8, 8, nearest, 1).Command(D3DDP2OP_TRIANGLELIST, 1, std::vector<uint16_t>{0});
    ASSERT_EQ(context.Send(draw, {.data = corners, .bytes = sizeof(corners), .count = 3, .format = D3DFVF_TLVERTEX}),
              DD_OK);
  }
  EXPECT_NEAR(target->Read()[0] & 0xFF, 0.9 * 255, 3);
}

// What a program holds, others can't set until it lets go.
TEST_F(Direct3dStates, MayBeHeld) {
  // Added to the number of a state: the value 1 then holds it, and 0 lets go.
  constexpr DWORD kHold = 256;
  Start();
  const Surface target = Target(8, 8);
  ASSERT_TRUE(target);
  host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Seven);
  // Reads back the state that gets held and another that stays free, to show that holding one
  // leaves the other alone.
  const auto set = [&](host::D3dCommands commands) {
    commands.Render(D3DRS_DITHERENABLE, 0);  // the driver hands all back with this one
    EXPECT_EQ(context.Send(commands), DD_OK);
    return std::pair(context.RenderState(D3DRS_ZFUNC), context.RenderState(D3DRS_ALPHAREF));
  };
  using Values = std::pair<DWORD, DWORD>;
  EXPECT_EQ(set(host::D3dCommands().Render(D3DRS_ZFUNC, 2).Render(D3DRS_ALPHAREF, 20)), Values(2, 20));
  EXPECT_EQ(set(host::D3dCommands().Render(kHold + D3DRS_ZFUNC, 1).Render(D3DRS_ZFUNC, 3).Render(D3DRS_ALPHAREF, 30)),
            Values(2, 30));
  // Letting go works at once within the batch, so the 4 behind it counts.
  EXPECT_EQ(set(host::D3dCommands().Render(kHold + D3DRS_ZFUNC, 0).Render(D3DRS_ZFUNC, 4)), Values(4, 30));
}

}  // namespace

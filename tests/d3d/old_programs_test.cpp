// What programs of the oldest interface set in their own words.
#include "tests/d3d/application.h"

namespace {

using namespace drawn;

// The tests share one layout of vertices and one large triangle. Each test makes its own target
// and context, so no state set in one is seen by another.
class Direct3dOldPrograms : public Direct3d {
 protected:
  // Read gives kSide pixels to a row, so index 9, which some tests look at, is column 1 of row 1.
  static constexpr uint32_t kSide = 8;
  // Order and sizes are those of D3DFVF_TLVERTEX: four floats, two colours and one pair of
  // coordinates, 32 bytes together. A field that is added or moved would shift what is read for
  // each corner, and sizeof(Corner) is also the stride that newer runtimes get below.
  struct Corner { float x, y, z, w; DWORD colour, second; float u, v; };

  // Over all of the target.
  static void Draw(host::D3dContext& context, const host::D3dCommands& states, float depth, DWORD colour = 0xFFFFFFFF) {
    // The legs are 20 long and the target's far corner has x + y = 16, so this one triangle covers
    // all 64 pixels.
    const Corner corners[] = {
        {0, 0, depth, 1, colour, 0, 0, 0}, {20, 0, depth, 1, colour, 0, 1, 0}, {0, 20, depth, 1, colour, 0, 0, 1}};
    // The triangle is added to a copy. The caller's states stay as they were and go out before the
    // triangle in the same call.
    host::D3dCommands commands = states;
    commands.Command(D3DDP2OP_TRIANGLELIST, 1, D3DHAL_DP2STARTVERTEX{0});
    EXPECT_EQ(
        context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 3, .format = D3DFVF_TLVERTEX}),
        DD_OK);
  }
  // Without culling the order of a triangle's corners doesn't matter.
  static host::D3dCommands Initial() {
    return plain::InitialStates(host::Runtime::Seven).Viewport(0, 0, kSide, kSide).Render(D3DRS_CULLMODE, D3DCULL_NONE);
  }
};

// One number says how the texture and the vertices' colours make a pixel.
TEST_F(Direct3dOldPrograms, BlendTexturesByOneNumber) {
  Start();
  {
    // Red, green, blue, alpha: the same numbers as in the texel 0x604080C0 and the vertex colour
    // 0xC0806020, whose top byte is alpha.
    constexpr double kTexel[] = {0x40, 0x80, 0xC0, 0x60}, kVertex[] = {0x80, 0x60, 0x20, 0xC0};
    const Surface target = Target(kSide, kSide);
    ASSERT_TRUE(target);
    host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Seven);
    ASSERT_EQ(context.Send(Initial()), DD_OK);
    // Both textures get the same texels. In the one without alpha the top byte 0x60 must have no
    // effect, and alpha counts as 1.
    for (const bool hasAlpha : {true, false}) {
      const Surface texture = Texture({.width = 8, .height = 8, .format = hasAlpha ? kA8R8G8B8 : kX8R8G8B8});
      ASSERT_TRUE(texture && texture->Write(std::vector<uint32_t>(64, 0x604080C0)));
      enum : DWORD { kDecal = 1, kModulate = 2, kDecalAlpha = 3, kModulateAlpha = 4, kCopy = 7, kAdd = 8 };
      for (const DWORD blend : {kDecal, kModulate, kDecalAlpha, kModulateAlpha, kCopy, kAdd}) {
        SCOPED_TRACE(testing::Message() << "blend " << blend << ", alpha " << hasAlpha);
        host::D3dCommands states;
        // The context lives through all rounds, so both the texture and the blend are set anew
        // before each triangle.
        states.Render(D3DRENDERSTATE_TEXTUREHANDLE, texture->Local()->lpSurfMore->dwSurfaceHandle)
            .Render(D3DRENDERSTATE_TEXTUREMAPBLEND, blend);
        Draw(context, states, 0.5f, 0xC0806020);
        const double texelAlpha = hasAlpha ? kTexel[3] / 255 : 1, vertexAlpha = kVertex[3] / 255;
        const uint32_t pixel = target->Read()[9];
        for (int i = 0; i < 4; ++i) {
          const double texel = i == 3 ? texelAlpha : kTexel[i] / 255, vertex = kVertex[i] / 255;
          double value = texel;  // as it is
          // Plain modulation multiplies only the colours: red is 64 * 128 / 255, about 32. Alpha
          // is the texture's where it has one, otherwise the vertex's.
          if (blend == kModulate) value = i < 3 ? texel * vertex : hasAlpha ? texelAlpha : vertexAlpha;
          if (blend == kModulateAlpha) value = texel * vertex;
          // The texture's alpha mixes the two colours, and the vertex's alpha is handed on. Red
          // with alpha 96 / 255: 64 * 0.376 + 128 * 0.624, about 104. Without alpha the weight is
          // 1 and the texel alone remains.
          if (blend == kDecalAlpha) value = i < 3 ? texel * texelAlpha + vertex * (1 - texelAlpha) : vertexAlpha;
          if (blend == kAdd) value = i < 3 ? std::min(texel + vertex, 1.0) : vertexAlpha;
          // The shifts are 16, 8 and 0 for red, green and blue, and 24 for alpha. Two steps of 255
          // are allowed for rounding.
          EXPECT_NEAR(pixel >> (i == 3 ? 24 : 16 - 8 * i) & 255, value * 255, 2) << "channel " << i;
        }
      }
    }
  }
}

// Sets of coordinates have one to four numbers each.
TEST_F(Direct3dOldPrograms, MayHaveManyCoordinates) {
  Start();
  const Surface target = Target(kSide, kSide);
  ASSERT_TRUE(target);
  host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Seven);
  // The target is cleared to 0, so a pixel that the triangle misses can't pass for the colour
  // expected below.
  ASSERT_EQ(context.Send(Initial().Clear(D3DCLEAR_TARGET, 0)), DD_OK);
  // Nine floats make a vertex: four for the place, one that carries the bits of the colour
  // unchanged, and four for the coordinates of both sets, one and three.
  const auto corner = [](float x, float y) {
    return std::array<float, 9>{x, y, 0.5f, 1, std::bit_cast<float>(0x00345678), 0, 0, 0, 0};
  };
  const std::array<float, 9> corners[] = {corner(0, 0), corner(20, 0), corner(0, 20)};
  // The vertex format has two bits for each set, from bit 16 on, and their codes aren't the counts
  // themselves: 1 means three numbers and 3 means one. Set 0 gets one number here and set 1, two
  // bits higher, gets three.
  constexpr DWORD kThree = 1, kOne = 3;  // numbers in a set
  host::D3dCommands draw;
  draw.Command(D3DDP2OP_TRIANGLELIST, 1, D3DHAL_DP2STARTVERTEX{0});
  EXPECT_EQ(context.Send(draw, {.data = corners,
                                .bytes = sizeof(corners),
                                .count = 3,
                                .format = D3DFVF_XYZRHW | D3DFVF_DIFFUSE | 2 << D3DFVF_TEXCOUNT_SHIFT | kOne << 16 |
                                          kThree << 18}),
            DD_OK);
  // The whole target is compared because a wrong vertex size would misplace the second and third
  // corner. The top byte isn't part of the comparison.
  for (const uint32_t pixel : target->Read()) EXPECT_EQ(pixel & 0xFFFFFF, 0x345678u);
}

// Texels of the key's colour aren't drawn, or are transparent. The key may change while the texture is set.
TEST_F(Direct3dOldPrograms, LeaveOutKeyedTexels) {
  Start();
  {
    // Neither colour is the blue 0x0000FF that shows where a texel was left out.
    constexpr DWORD kKey = 0x00FF00, kOther = 0x123456;
    const Surface target = Target(kSide, kSide);
    const Surface texture =
        Texture({.width = 8, .height = 8, .format = kX8R8G8B8, .sourceKey = DDCOLORKEY{kKey, kKey}});
    std::vector<uint32_t> texels(64, kKey);
    // Texels 0, 3, 6 and so on up to 63 get the other colour. That makes 22 of them against 42
    // with the key, so either key leaves out some texels and draws others.
    for (size_t i = 0; i < texels.size(); i += 3) texels[i] = kOther;
    ASSERT_TRUE(target && texture && texture->Write(texels));
    host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Seven);
    host::D3dCommands states = Initial();
    // The pixel is the texel alone. With these blend factors a texel of alpha 0 leaves what was
    // there and one of alpha 1 replaces it, which is how a keyed texel vanishes when the key works
    // by blending.
    states.Stage(0, D3DTSS_TEXTUREMAP, texture->Local()->lpSurfMore->dwSurfaceHandle)
        .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
        .Stage(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG1)
        .Render(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA)
        .Render(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA);
    ASSERT_EQ(context.Send(states), DD_OK);
    // The order matters, since each step starts from what the last one left. Keying goes off and
    // on again, then the key changes while keying stays on, first for leaving texels out and later
    // for blending. The last step returns to the values of the first.
    struct Step { bool isOn, isBlended; DWORD key;
    } const steps[] = {{true, false, kKey},  {false, false, kKey}, {true, false, kKey}, {true, false, kOther},
                       {false, true, kOther}, {false, true, kKey},  {true, false, kKey}};
    for (const auto& [isOn, isBlended, key] : steps) {
      SCOPED_TRACE(testing::Message() << isOn << isBlended << ", key " << std::hex << key);
      // Only the surface hears of the new key. The texture handle was set once before the loop and
      // isn't sent again, so the context has to notice the change by itself.
      ASSERT_EQ(texture->SetSourceKey({key, key}), DD_OK);
      // The blue of this fill is what must show wherever a texel is left out or transparent.
      EXPECT_EQ(target->Fill({0, 0, kSide, kSide}, 0xFF0000FF), DD_OK);
      // Texel by texel.
      const Corner corners[] = {{0, 0, 0.5f, 1, 0xFFFFFFFF, 0, 0, 0},
                                {16, 0, 0.5f, 1, 0xFFFFFFFF, 0, 2, 0},
                                {0, 16, 0.5f, 1, 0xFFFFFFFF, 0, 0, 2}};
      host::D3dCommands draw;
      // These states stay in the context, so each step sends all of them, also those that are off.
      draw.Render(D3DRENDERSTATE_COLORKEYENABLE, isOn)
          .Render(D3DRENDERSTATE_COLORKEYBLENDENABLE, isBlended)
          .Render(D3DRS_ALPHABLENDENABLE, isBlended)
          .Command(D3DDP2OP_TRIANGLELIST, 1, D3DHAL_DP2STARTVERTEX{0});
      EXPECT_EQ(context.Send(draw, {.data = corners, .bytes = sizeof(corners), .count = 3, .format = D3DFVF_TLVERTEX}),
                DD_OK);
      const std::vector<uint32_t> pixels = target->Read();
      uint32_t wrong = 0;
      // Coordinates run from 0 to 2 over 16 pixels and the texture has 8 texels a side, so pixel i
      // shows texel i. With the key kOther and one of the states on, 22 pixels must be blue and 42
      // green. Wrong ones are counted so that a failure gives one message and not 64.
      for (size_t i = 0; i < pixels.size(); ++i)
        wrong += (pixels[i] & 0xFFFFFF) != (texels[i] == key && (isOn || isBlended) ? 0x0000FF : texels[i]);
      EXPECT_EQ(wrong, 0u);
    }
  }
}

// Before there were stages, the only texture had states of its own.
TEST_F(Direct3dOldPrograms, ReadTheirTextureAsStagesDo) {
  constexpr DWORD kBias = 0x3FC00000;  // 1.5
  struct Stage { DWORD state, value; };
  // Drawing with the old states must come to the same as drawing with the stage states. One old
  // number may stand for two of the new ones: TEXTUREMIN 4 is a linear filter within a level and
  // the nearest level. `wrap` is apart because its newer counterpart is a render state, with 1 for
  // the first coordinate and 2 for the second.
  struct Case {
    std::vector<Stage> old, stages;
    DWORD wrap = 0;
  } const cases[] = {
      {{{D3DRENDERSTATE_TEXTUREMAG, 1}}, {{D3DTSS_MAGFILTER, D3DTFG_POINT}}},
      {{{D3DRENDERSTATE_TEXTUREMAG, 2}}, {{D3DTSS_MAGFILTER, D3DTFG_LINEAR}}},
      {{{D3DRENDERSTATE_TEXTUREMIN, 1}}, {{D3DTSS_MINFILTER, D3DTFN_POINT}, {D3DTSS_MIPFILTER, D3DTFP_NONE}}},
      {{{D3DRENDERSTATE_TEXTUREMIN, 2}}, {{D3DTSS_MINFILTER, D3DTFN_LINEAR}, {D3DTSS_MIPFILTER, D3DTFP_NONE}}},
      {{{D3DRENDERSTATE_TEXTUREMIN, 3}}, {{D3DTSS_MINFILTER, D3DTFN_POINT}, {D3DTSS_MIPFILTER, D3DTFP_POINT}}},
      {{{D3DRENDERSTATE_TEXTUREMIN, 4}}, {{D3DTSS_MINFILTER, D3DTFN_LINEAR}, {D3DTSS_MIPFILTER, D3DTFP_POINT}}},
      {{{D3DRENDERSTATE_TEXTUREMIN, 5}}, {{D3DTSS_MINFILTER, D3DTFN_POINT}, {D3DTSS_MIPFILTER, D3DTFP_LINEAR}}},
      {{{D3DRENDERSTATE_TEXTUREMIN, 6}}, {{D3DTSS_MINFILTER, D3DTFN_LINEAR}, {D3DTSS_MIPFILTER, D3DTFP_LINEAR}}},
      {{{D3DRENDERSTATE_ANISOTROPY, 2}, {D3DRENDERSTATE_TEXTUREMAG, 2}, {D3DRENDERSTATE_TEXTUREMIN, 4}},
       {{D3DTSS_MAXANISOTROPY, 2},
        {D3DTSS_MAGFILTER, D3DTFG_ANISOTROPIC},
        {D3DTSS_MINFILTER, D3DTFN_ANISOTROPIC},
        {D3DTSS_MIPFILTER, D3DTFP_POINT}}},
      {{{D3DRENDERSTATE_TEXTUREMAG, 1}, {D3DRENDERSTATE_ANISOTROPY, 1}, {D3DRENDERSTATE_TEXTUREMAG, 2}},
       {{D3DTSS_MAXANISOTROPY, 1}, {D3DTSS_MAGFILTER, D3DTFG_LINEAR}}},
      {{{D3DRENDERSTATE_TEXTUREADDRESS, 2}}, {{D3DTSS_ADDRESSU, 2}, {D3DTSS_ADDRESSV, 2}}},
      {{{D3DRENDERSTATE_TEXTUREADDRESSU, 3}}, {{D3DTSS_ADDRESSU, 3}}},
      {{{D3DRENDERSTATE_TEXTUREADDRESSV, 3}}, {{D3DTSS_ADDRESSV, 3}}},
      {{{D3DRENDERSTATE_TEXTUREADDRESS, 4}, {D3DRENDERSTATE_BORDERCOLOR, 0xFF123456}},
       {{D3DTSS_ADDRESS, 4}, {D3DTSS_BORDERCOLOR, 0xFF123456}}},
      {{{D3DRENDERSTATE_TEXTUREMIN, 3}, {D3DRENDERSTATE_MIPMAPLODBIAS, kBias}},
       {{D3DTSS_MIPFILTER, D3DTFP_POINT}, {D3DTSS_MIPMAPLODBIAS, kBias}}},
      {{{D3DRENDERSTATE_WRAPU, 1}}, {}, 1},
      {{{D3DRENDERSTATE_WRAPV, 1}}, {}, 2}};
  Start();
  const Surface target = Target(kSide, kSide);
  const Surface texture = Texture({.width = 32, .height = 32, .format = kA8R8G8B8, .levels = 6});
  ASSERT_TRUE(target && texture);
  // Each texel tells where it comes from: red is the level times 40, green the column and blue the
  // row, both scaled to 255. Texel 10 of level 2, which is 8 wide, has red 80, green 2 * 255 / 8 =
  // 63 and blue 1 * 255 / 8 = 31. So a wrong filter, level or address changes the picture.
  for (uint32_t level = 0; level < 6; ++level) {
    const uint32_t side = 32 >> level;
    std::vector<uint32_t> texels(side * side);
    for (uint32_t i = 0; i < texels.size(); ++i)
      texels[i] = 0xFF000000 | level * 40 << 16 | i % side * 255 / side << 8 | i / side * 255 / side;
    // Level 0 is the texture itself, and Back counts from the level after it.
    ASSERT_TRUE((level ? texture->Back(level - 1) : *texture).Write(texels));
  }
  // Of its three corners the first is magnified, and others lie around the texture's end.
  const Corner corners[] = {{0, 0, 0.5f, 1, 0xFFFFFFFF, 0, 0.9f, 0.8f},
                            {20, 0, 0.5f, 0.2f, 0xFFFFFFFF, 0, 0.2f, 1.1f},
                            {0, 20, 0.5f, 0.2f, 0xFFFFFFFF, 0, 1.3f, 0.1f}};
  const auto look = [&](const host::D3dCommands& states, host::Runtime runtime = host::Runtime::Seven) {
    // A new context for each look keeps the states of one case out of the next.
    host::D3dContext context(*directDraw, *target, nullptr, runtime);
    host::D3dCommands commands = plain::InitialStates(runtime);
    // The case's states are appended last, so they win over the ones set here.
    commands.Viewport(0, 0, kSide, kSide)
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Stage(0, D3DTSS_TEXTUREMAP, texture->Local()->lpSurfMore->dwSurfaceHandle)
        .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
        .Append(states);
    // The oldest runtime takes the vertices as they come with the call. The others first need a
    // vertex format as their shader and a stream with its stride.
    if (runtime == host::Runtime::Seven) commands.Command(D3DDP2OP_TRIANGLELIST, 1, D3DHAL_DP2STARTVERTEX{0});
    else
      commands.Add(D3DDP2OP_SETVERTEXSHADER, D3DHAL_DP2VERTEXSHADER{D3DFVF_TLVERTEX})
          .Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)})
          .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    EXPECT_EQ(
        context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 3, .format = D3DFVF_TLVERTEX}),
        DD_OK);
    // The texture units' state is compared as well as the pixels, so a difference that these 64
    // pixels happen not to show is still found.
    return std::pair(target->Read(), session->board.State().units);
  };
  // What is drawn without any state of a case, to tell below whether a case did anything.
  const auto first = look({});
  uint32_t changed = 0;
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << "state " << test.old[0].state << ", " << test.old[0].value);
    host::D3dCommands old, stages;
    for (const auto& [state, value] : test.old) old.Render(state, value);
    for (const auto& [state, value] : test.stages) stages.Stage(0, state, value);
    // Sent for each case, as 0 where nothing wraps.
    stages.Render(D3DRS_WRAP0, test.wrap);
    const auto seen = look(old);
    EXPECT_TRUE(seen == look(stages));
    changed += seen != first;
  }
  // If both ways ignored a state they would still agree, so agreement alone proves little. Of the
  // 17 cases at least 15 must differ from the first look.
  EXPECT_GE(changed, std::size(cases) - 2);  // two are what a program begins with
  // Newer programs have other numbers for some filters.
  for (const DWORD mip : {D3DTEXF_NONE, D3DTEXF_POINT, D3DTEXF_LINEAR}) {
    // Minifying has the same number for anisotropic in both sets, so only the magnifying and the
    // level filter are parameters.
    const auto filters = [](DWORD magnify, DWORD mip) {
      return host::D3dCommands()
          .Stage(0, D3DTSS_MAGFILTER, magnify)
          .Stage(0, D3DTSS_MINFILTER, D3DTEXF_ANISOTROPIC)
          .Stage(0, D3DTSS_MIPFILTER, mip);
    };
    // The old level filters start at 1 for none and the new ones at 0, in the same order, hence
    // the sum. Each runtime gets its own numbers and all must come to the same picture and units.
    const auto seen = look(filters(D3DTFG_ANISOTROPIC, mip + D3DTFP_NONE));
    for (const host::Runtime runtime : {host::Runtime::Eight, host::Runtime::Nine})
      EXPECT_TRUE(seen == look(filters(D3DTEXF_ANISOTROPIC, mip), runtime)) << mip << ", runtime " << DWORD(runtime);
  }
}

// Each point is a pixel, whatever its neighbours in the call are.
TEST_F(Direct3dOldPrograms, PlacePoints) {
  for (const uint32_t hasVertexEngine : {1, 0}) {
    Start({.options = {{"3D.TessaryEnable", hasVertexEngine}}});
    {
      const Surface target = Target(kSide, kSide);
      ASSERT_TRUE(target);
      host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Seven);
      Corner corners[6];
      // Point i lies at column 1 + i of row 7 - i, so no two share a row or a column. The product
      // wraps at 32 bits, and the colours still differ: point 1 has 0xFE000020.
      for (uint32_t i = 0; i < 6; ++i) corners[i] = {1.0f + i, 7.0f - i, 0.5f, 1, 0xFF000010 * (i + 1), 0, 0, 0};
      host::D3dCommands commands = Initial().Clear(D3DCLEAR_TARGET, 0);
      // Each record is a count and a first vertex: points 1, 2 and 3, then point 5. Points 0 and 4
      // are in the buffer but must not appear.
      commands.Command(D3DDP2OP_POINTS, 2, D3DHAL_DP2POINTS{3, 1}, D3DHAL_DP2POINTS{1, 5});
      EXPECT_EQ(
          context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 6, .format = D3DFVF_TLVERTEX}),
          DD_OK);
      std::vector<uint32_t> expected(kSide * kSide);
      // Point 1 is expected at 6 * 8 + 2 = 50. All other pixels keep the 0 of the clear, so a
      // point that is too large or misplaced fails too.
      for (const uint32_t i : {1, 2, 3, 5}) expected[(7 - i) * kSide + 1 + i] = corners[i].colour;
      EXPECT_EQ(target->Read(), expected) << "vertex engine " << hasVertexEngine;
    }
    // Called after the block, when the context and the target are gone, and needed before the next
    // round starts anew.
    End();
  }
}

// Of two pictures in one plane the one with more steps lies in front.
TEST_F(Direct3dOldPrograms, LiftPicturesByDepthSteps) {
  for (const DDPIXELFORMAT& format : {kD16, kD24S8})
    for (const host::Runtime runtime : {host::Runtime::Seven, host::Runtime::Eight}) {
      SCOPED_TRACE(testing::Message() << format.dwZBufferBitDepth << " bits, runtime " << DWORD(runtime));
      Start();
      {
        const Surface target = Target(kSide, kSide), depth = Depth(kSide, kSide, format);
        ASSERT_TRUE(target && depth);
        host::D3dContext context(*directDraw, *target, depth.get(), runtime);
        host::D3dCommands states = plain::InitialStates(runtime);
        // With LESS a picture of equal depth is hidden by the one before it. Only a picture that
        // was really lifted can replace it.
        states.Viewport(0, 0, kSide, kSide)
            .Render(D3DRS_CULLMODE, D3DCULL_NONE)
            .Render(D3DRS_ZENABLE, 1)
            .Render(D3DRS_ZFUNC, D3DCMP_LESS);
        // The pixel shows the vertex colour alone, whose low byte numbers the picture. The 7 names
        // target, depth and stencil.
        states.Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE).Clear(7, 0, 1, 0);
        ASSERT_EQ(context.Send(states), DD_OK);
        // What stands before them hides them all the same.
        struct Case { DWORD steps, colour, shown; float nearer = 0;
        } const cases[] = {{0, 0xFF000001, 1}, {0, 0xFF000002, 1},  {1, 0xFF000003, 3},      {1, 0xFF000004, 3},
                           {16, 0xFF000005, 5}, {8, 0xFF000006, 5}, {0, 0xFF000007, 7, 1000}};
        // Each case meets the depth left by those before it, so they can't be reordered. The
        // second has as many steps as the first and stays hidden; one step brings the third to the
        // front; 8 steps don't pass the 16 before them. The last has no steps but lies 1000 units
        // of depth nearer, which must outweigh 16 steps.
        for (const Case& test : cases) {
          // One unit is the smallest step the format can hold. For 16 bits the last picture lies
          // at 0.5 - 1000 / 65535, about 0.485.
          const float z = 0.5f - test.nearer / (format.dwZBufferBitDepth == 16 ? 0xFFFF : 0xFFFFFF);
          const Corner corners[] = {{0, 0, z, 1, test.colour, 0, 0, 0},
                                    {20, 0, z, 1, test.colour, 0, 1, 0},
                                    {0, 20, z, 1, test.colour, 0, 0, 1}};
          host::D3dCommands draw;
          // The steps go ahead of the triangle in the same call and stay set until the next case.
          draw.Render(D3DRS_ZBIAS, test.steps);
          if (runtime == host::Runtime::Seven) {
            draw.Command(D3DDP2OP_TRIANGLELIST, 1, D3DHAL_DP2STARTVERTEX{0});
          } else {
            draw.Add(D3DDP2OP_SETVERTEXSHADER, D3DHAL_DP2VERTEXSHADER{D3DFVF_TLVERTEX});
            draw.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)})
                .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
          }
          EXPECT_EQ(
              context.Send(draw, {.data = corners, .bytes = sizeof(corners), .count = 3, .format = D3DFVF_TLVERTEX}),
              DD_OK);
          EXPECT_EQ(target->Read()[9] & 255, test.shown) << test.steps << " steps";
        }
      }
      // The surfaces and the context have to be gone by now; the next round starts a session of
      // its own.
      End();
    }
}

}  // namespace

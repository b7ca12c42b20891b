// What textures look like on a target, by the settings of the board's user and by their formats.
#include <algorithm>

#include "tests/d3d/application.h"

namespace {

using namespace drawn;

// The side of the target and of most textures here. As the two are alike, a texel covers one pixel
// at size 1, and a full chain has six levels: 32, 16, 8, 4, 2 and 1.
constexpr uint32_t kSide = 32;

// Sets stage 0 up so that texels land on the target with no other colour mixed in. StatesFor only
// builds a list, Draw draws by whatever is set, and Look joins both on a target and a context of
// its own.
class Direct3dTextures : public Direct3d {
 protected:
  // Four floats of place and two coordinates, 24 bytes, which is the stride Draw hands on. Places
  // are in pixels already, so no matrix takes part.
  static constexpr DWORD kFormat = D3DFVF_XYZRHW | D3DFVF_TEX1;

  // The list carries the handle of the texture as a number. Another texture needs a list of its
  // own, which has to be sent before it shows.
  static host::D3dCommands StatesFor(host::DrawSurface& texture) {
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Render(D3DRS_CULLMODE, D3DCULL_NONE).Viewport(0, 0, kSide, kSide);
    commands.Stage(0, D3DTSS_TEXTUREMAP, texture.Local()->lpSurfMore->dwSurfaceHandle);
    // Colour and alpha both pass their first argument through, and that is the texture. So tests
    // may compare whole pixels with whole texels.
    for (const DWORD operation : {D3DTSS_COLOROP, D3DTSS_ALPHAOP}) commands.Stage(0, operation, D3DTOP_SELECTARG1);
    for (const DWORD argument : {D3DTSS_COLORARG1, D3DTSS_ALPHAARG1}) commands.Stage(0, argument, D3DTA_TEXTURE);
    // Each pixel takes one texel of one level. Blends between them would spoil the exact
    // comparisons below.
    commands.Stage(0, D3DTSS_MAGFILTER, D3DTEXF_POINT)
        .Stage(0, D3DTSS_MINFILTER, D3DTEXF_POINT)
        .Stage(0, D3DTSS_MIPFILTER, D3DTEXF_POINT);
    // The declaration is named by the format code itself. Function 0 stands for no program, so the
    // fixed pipeline does the work.
    return commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kFormat})
        .Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{0});
  }
  // Over all of the target; texels are so many pixels large.
  static void Draw(host::D3dContext& context, float size) {
    // The triangle spans 64 pixels, twice the target, so its far coordinate is 2 / size. Across
    // the target that leaves 1 / size: the whole texture at size 1, four repeats at 0.25, and 4 of
    // 32 texels at 8. This holds for textures whose side is kSide.
    const float end = 2 / size;
    // Legs of twice the side make one triangle cover the square, whose far corner (32, 32) lies on
    // the long edge. So no seam crosses the picture.
    const float corners[3][6] = {
        {0, 0, 0.5f, 1, 0, 0}, {2 * kSide, 0, 0.5f, 1, end, 0}, {0, 2 * kSide, 0.5f, 1, 0, end}};
    host::D3dCommands commands;
    // The vertices lie in the memory given to Send, so this command and the draw have to travel
    // with them in one call.
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])});
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    EXPECT_EQ(context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 3}), DD_OK);
  }
  // Nothing clears the target first, as the triangle covers all of it. The checks are EXPECT
  // because ASSERT can't be used in a function that returns a value.
  std::vector<uint32_t> Look(host::DrawSurface& texture, float size = 1) {
    const Surface target = Target(kSide, kSide);
    host::D3dContext context(*directDraw, *target);
    EXPECT_EQ(context.Send(StatesFor(texture)), DD_OK);
    Draw(context, size);
    return target->Read();
  }
};

// Whatever programs ask for.
TEST_F(Direct3dTextures, FollowTheSettingsOfTheBoard) {
  constexpr uint32_t kLinear = 0x020202, kOneLevel = 0x10, kBack = 0x80;
  // The blue of a pixel tells which level it came from. The last two are alike, but no case
  // reaches that far.
  constexpr uint8_t kBlues[] = {0x00, 0x40, 0x80, 0xC0, 0xFF, 0xFF};
  struct Case {
    std::map<std::string, uint32_t> options;
    float size;  // of a texel of the first level, in pixels
    uint32_t blue;
    bool isSmooth;
  };
  // At 0.25 a pixel spans four texels, and log2(4) = 2 picks level 2, blue 0x80. One level of bias
  // moves size 1 from level 0 to 1; with kBack it moves 0.25 from level 2 to 1. At 8 level 0
  // stays, and only the filter differs from the points that StatesFor asks for.
  const Case cases[] = {
      {{}, 1, kBlues[0], false},
      {{{"3D.TELodBias", kOneLevel}}, 1, kBlues[1], false},
      {{}, 0.25f, kBlues[2], false},
      {{{"3D.TELodBias", kBack | kOneLevel}}, 0.25f, kBlues[1], false},
      {{}, 8, kBlues[0], false},
      {{{"3D.TEFilteringOptions", kLinear}}, 8, kBlues[0], true},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    // Options are given at the start, so each case has a Start and an End of its own. The inner
    // block lets go of the texture before End.
    Start({.options = test.options});
    {
      const Surface texture =
          Texture({.width = kSide, .height = kSide, .format = kA8R8G8B8, .caps = DDSCAPS_LOCALVIDMEM, .levels = 6});
      ASSERT_TRUE(texture);
      for (uint32_t i = 0; i < 6; ++i) {
        std::vector<uint32_t> texels((kSide >> i) * (kSide >> i), 0xFF000000 | kBlues[i]);
        // Stripes of red, one texel wide.
        for (size_t k = 0; k < texels.size(); k += 2) texels[k] |= 0xFF0000;
        // Level 0 is the surface itself, and level i is reached as Back(i - 1).
        ASSERT_TRUE((i ? texture->Back(i - 1) : *texture).Write(texels));
      }
      const std::vector<uint32_t> pixels = Look(*texture, test.size);
      // Red changes with the stripes, so blue alone is compared. It is the same all over a level,
      // and no filter within the level can alter it.
      EXPECT_NEAR(pixels[9 * kSide + 9] & 0xFF, test.blue, 1);
      // The numbers are unsigned: red below 0x10 wraps round to a huge one and isn't counted
      // either. What counts is 0x10 to 0xEF, neither stripe nor gap.
      const auto mixed =
          std::ranges::count_if(pixels, [](uint32_t pixel) { return (pixel >> 16 & 0xFF) - 0x10 < 0xE0; });
      EXPECT_EQ(mixed > 100, test.isSmooth) << mixed;
    }
    End();
  }
}

// Its handle is still set when the texture goes. Nothing is drawn by it, and what takes its place shows.
TEST_F(Direct3dTextures, MayEndWhileTheyAreSet) {
  Start();
  {
    const Surface target = Target(kSide, kSide);
    Surface texture = Texture({.width = kSide, .height = kSide, .format = kA8R8G8B8, .caps = DDSCAPS_LOCALVIDMEM});
    ASSERT_TRUE(target && texture && texture->Write(std::vector<uint32_t>(kSide * kSide, 0xFF123456)));
    host::D3dContext context(*directDraw, *target);
    // Sent once. The draws after it rely on what the context remembers.
    ASSERT_EQ(context.Send(StatesFor(*texture)), DD_OK);
    // The target is painted black each time, so a draw that leaves no trace can't be mistaken for
    // the picture of an earlier one.
    const auto look = [&] {
      EXPECT_EQ(target->Fill({0, 0, kSide, kSide}, 0xFF000000), DD_OK);
      Draw(context, 1);
      return target->Read()[5 * kSide + 7];
    };
    EXPECT_EQ(look(), 0xFF123456);
    texture.reset();
    // Twice, as the second draw finds no state changed since the first and must still leave the
    // target black.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(look(), 0xFF000000);
    texture = Texture({.width = kSide, .height = kSide, .format = kA8R8G8B8, .caps = DDSCAPS_LOCALVIDMEM});
    ASSERT_TRUE(texture && texture->Write(std::vector<uint32_t>(kSide * kSide, 0xFF654321)));
    EXPECT_EQ(context.Send(StatesFor(*texture)), DD_OK);
    EXPECT_EQ(look(), 0xFF654321);
  }
}

// Draws go on with another one in its place, and then another unit changes.
TEST_F(Direct3dTextures, MayEndOnceTheyAreReplaced) {
  Start();
  {
    const Surface target = Target(kSide, kSide);
    const auto make = [&](uint32_t colour) {
      const Surface texture =
          Texture({.width = kSide, .height = kSide, .format = kA8R8G8B8, .caps = DDSCAPS_LOCALVIDMEM});
      EXPECT_TRUE(texture && texture->Write(std::vector<uint32_t>(kSide * kSide, colour)));
      return texture;
    };
    Surface first = make(0xFF123456);
    // Black adds nothing in stage 1, so the picture is that of stage 0 while two units are in use.
    const Surface second = make(0xFF654321), black = make(0xFF000000);
    const auto name = [](const Surface& texture) { return texture->Local()->lpSurfMore->dwSurfaceHandle; };
    host::D3dContext context(*directDraw, *target);
    host::D3dCommands states = StatesFor(*first);
    states.Stage(1, D3DTSS_TEXTUREMAP, name(black))
        .Stage(1, D3DTSS_COLOROP, D3DTOP_ADD)
        .Stage(1, D3DTSS_COLORARG2, D3DTA_CURRENT);
    ASSERT_EQ(context.Send(states), DD_OK);
    // Sends the change if there is one, draws, and gives column 7 of row 5. Alpha is cut off, as
    // the test sets no alpha operation for stage 1.
    const auto look = [&](const host::D3dCommands& change) {
      EXPECT_EQ(change.IsEmpty() ? DD_OK : context.Send(change), DD_OK);
      Draw(context, 1);
      return target->Read()[5 * kSide + 7] & 0xFFFFFF;
    };
    EXPECT_EQ(look({}), 0x123456u);
    EXPECT_EQ(look(host::D3dCommands().Stage(0, D3DTSS_TEXTUREMAP, name(second))), 0x654321u);
    // Stage 0 names the second texture by now, so neither stage refers to this one.
    first.reset();
    // Only stage 1 changes, and a filter can't alter plain black. Stage 0 must go on showing the
    // second texture although nothing is sent for it.
    EXPECT_EQ(look(host::D3dCommands().Stage(1, D3DTSS_MAGFILTER, D3DTEXF_LINEAR)), 0x654321u);
  }
}

// The engine takes the coordinates of squares as they are, and those of triangles right behind them divided.
TEST_F(Direct3dTextures, AreProjectedBehindPoints) {
  Start();
  {
    const Surface target = Target(kSide, kSide),
                  texture = Texture({.width = kSide, .height = kSide, .format = kA8R8G8B8});
    std::vector<uint32_t> texels(kSide * kSide);
    // Each texel holds its own number, so a pixel tells where it was read: column 7 of row 5 has 5
    // * 32 + 7 = 167, or 0xFF0000A7.
    for (uint32_t i = 0; i < texels.size(); ++i) texels[i] = 0xFF000000 | i;
    ASSERT_TRUE(target && texture && texture->Write(texels));
    host::D3dContext context(*directDraw, *target);
    // Three coordinates, of which the last divides the others.
    host::D3dCommands commands = StatesFor(*texture).Stage(0, D3DTSS_TEXTURETRANSFORMFLAGS, 3 | D3DTTFF_PROJECTED);
    commands.Render(D3DRS_POINTSIZE, std::bit_cast<DWORD>(4.0f));
    // Two bits of the format code, from bit 16 on, give the size of the first set of coordinates.
    // There 1 means three.
    constexpr DWORD kThreeCoordinates = 1 << 16;
    // Takes the place of the declaration that StatesFor put into the same list. The stride grows
    // to 28 bytes with it.
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kFormat | kThreeCoordinates});
    // 4 / 2 = 2 gives the coordinates that Draw has at size 1. Without the division, neighbouring
    // pixels would read texels two apart.
    const float corners[3][7] = {
        {0, 0, 0.5f, 1, 0, 0, 2}, {2 * kSide, 0, 0.5f, 1, 4, 0, 2}, {0, 2 * kSide, 0.5f, 1, 0, 4, 2}};
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])});
    // The point comes directly before the triangle, with no state in between. The triangle then
    // covers it, so the comparison sees the triangle alone.
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_POINTLIST, 0, 1});
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    ASSERT_EQ(context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 3}), DD_OK);
    EXPECT_EQ(target->Read(), texels);
  }
}

// Made for units that move coordinates, but programs may look at them, too.
TEST_F(Direct3dTextures, OfOffsetsHaveColours) {
  // Without a mask for luminance, the product drops its flag as well.
  const auto offsets = [](DWORD bits, DWORD u, DWORD v, DWORD luminance) {
    return DDPIXELFORMAT{sizeof(DDPIXELFORMAT),
                         DDPF_BUMPDUDV | DDPF_BUMPLUMINANCE * DWORD{luminance != 0},
                         0,
                         {bits},
                         {u},
                         {v},
                         {luminance},
                         {}};
  };
  // The second texel swaps the offsets of the first. 0x2040 has u = 0x40 and v = 0x20, about a
  // half and a quarter of 127; fields of five bits have 8 and 4 of 15, those of ten bits 256 and
  // 128 of 511.
  struct Case { DDPIXELFORMAT format; uint32_t texel, changed;
  } const cases[] = {
      {offsets(16, 0xFF, 0xFF00, 0), 0x2040, 0x4020},
      {offsets(16, 0x1F, 0x3E0, 0xFC00), 63 << 10 | 4 << 5 | 8, 63 << 10 | 8 << 5 | 4},
      {offsets(32, 0xFF, 0xFF00, 0xFF0000), 0xFF2040, 0xFF4020},
      {{sizeof(DDPIXELFORMAT), DDPF_FOURCC, D3DFMT_A2W10V10U10, {32}, {}, {}, {}, {}},
       3u << 30 | 511 << 20 | 128 << 10 | 256,
       3u << 30 | 511 << 20 | 256 << 10 | 128},
  };
  for (const uint32_t chip : {0x0001, 0x0401}) {
    Start({.profile = host::PlainProfile(1, chip)});
    for (const Case& test : cases) {
      SCOPED_TRACE(testing::Message() << std::hex << chip << ", format " << &test - cases);
      const Surface texture =
          Texture({.width = kSide, .height = kSide, .format = test.format, .caps = DDSCAPS_LOCALVIDMEM});
      ASSERT_TRUE(texture);
      for (const bool isChanged : {false, true}) {
        ASSERT_TRUE(texture->Write(std::vector<uint32_t>(kSide * kSide, isChanged ? test.changed : test.texel)));
        const uint32_t pixel = Look(*texture)[5 * kSide + 7];
        // The larger offset is looked for in red at first, and in green once they are swapped. 64
        // / 127 of 255 is about 128, but 8 / 15 is 136, hence the room of 10.
        EXPECT_NEAR(pixel >> (isChanged ? 8 : 16) & 0xFF, 0x80, 10) << std::hex << pixel;
        EXPECT_NEAR(pixel >> (isChanged ? 16 : 8) & 0xFF, 0x40, 10) << std::hex << pixel;
        // Blue is full in each case, also for the first format, which has only the two offsets.
        EXPECT_NEAR(pixel & 0xFF, 0xFF, 3) << std::hex << pixel;
      }
    }
    End();
  }
}

// Units read a counterpart of textures whose format they don't know. It follows whoever writes them meanwhile.
TEST_F(Direct3dTextures, OfOtherFormatsFollowTheirTexels) {
  constexpr auto offsets = [](DWORD bits, DWORD u, DWORD v, DWORD luminance) {
    return DDPIXELFORMAT{sizeof(DDPIXELFORMAT), DDPF_BUMPDUDV | DDPF_BUMPLUMINANCE, 0, {bits}, {u}, {v}, {luminance},
                         {}};
  };
  for (const DDPIXELFORMAT& format : {kA8, offsets(16, 0x1F, 0x3E0, 0xFC00), offsets(32, 0xFF, 0xFF00, 0xFF0000),
                                      host::CodedFormat(D3DFMT_A2W10V10U10), kR5G6B5}) {
    SCOPED_TRACE(testing::Message() << std::hex << format.dwFlags << ", " << format.dwFourCC);
    Start();
    {
      const host::SurfaceWish wish = {.width = kSide, .height = kSide, .format = format};
      const Surface target = Target(kSide, kSide), texture = Texture(wish);
      ASSERT_TRUE(target && texture);
      host::D3dContext context(*directDraw, *target);
      // Sent before the rounds. Later on texels change but no stage does, so the draw itself has
      // to notice new ones.
      ASSERT_EQ(context.Send(StatesFor(*texture)), DD_OK);
      std::vector<uint32_t> before;
      for (uint32_t round = 0; round < 4; ++round) {
        std::vector<uint32_t> texels(kSide * kSide);
        // The second term moves the pattern in its lowest byte, too, so that even A8 changes:
        // texel 1 is 0x07 in round 0 and 0x0B in round 1.
        for (size_t i = 0; i < texels.size(); ++i) texels[i] = (i * 0x01030507 + round * 0x11223344) & 0x3F3F3F3F;
        const uint32_t mask = format.dwFlags == kA8.dwFlags ? 0xFF : format.dwRGBBitCount == 16 ? 0xFFFF : ~0u;
        for (uint32_t& texel : texels) texel &= mask;
        // The measure for this round: the same texels in a texture that no draw has used yet, so
        // nothing outdated can show from it.
        const Surface fresh = Texture(wish);
        ASSERT_TRUE(fresh && fresh->Write(texels));
        // In odd rounds a command copies the texels from the new texture. In even ones the program
        // writes them.
        if (round % 2) {
          // Within the board.
          host::D3dCommands copy;
          copy.Add(D3DDP2OP_TEXBLT, D3DHAL_DP2TEXBLT{texture->Local()->lpSurfMore->dwSurfaceHandle,
                                                     fresh->Local()->lpSurfMore->dwSurfaceHandle,
                                                     {0, 0},
                                                     {0, 0, LONG(kSide), LONG(kSide)},
                                                     0});
          ASSERT_EQ(context.Send(copy), DD_OK);
        } else {
          ASSERT_TRUE(texture->Write(texels));
        }
        Draw(context, 1);
        const std::vector<uint32_t> seen = target->Read();
        EXPECT_TRUE(seen != before) << round;
        // Look draws on another target with another context, so the states of this one stay as
        // they were.
        EXPECT_TRUE(seen == Look(*fresh)) << round;
        before = seen;
      }
    }
    End();
  }
}

// So do all of their levels.
TEST_F(Direct3dTextures, OfOtherFormatsFollowInAllLevels) {
  constexpr DDPIXELFORMAT kOffsets = {
      sizeof(DDPIXELFORMAT), DDPF_BUMPDUDV | DDPF_BUMPLUMINANCE, 0, {16}, {0x1F}, {0x3E0}, {0xFC00}, {}};
  Start();
  const Surface target = Target(kSide, kSide);
  const Surface texture = Texture({.width = kSide, .height = kSide, .format = kOffsets, .levels = 6});
  ASSERT_TRUE(target && texture);
  host::D3dContext context(*directDraw, *target);
  ASSERT_EQ(context.Send(StatesFor(*texture)), DD_OK);
  for (uint32_t round = 0; round < 3; ++round) {
    // Luminance is full, v tells the level and u the round: level 2 in round 1 has v = 5 and u =
    // 6. The largest, 11 and 10, stay below 16, so no offset of five bits turns negative.
    const auto texelOf = [&](uint32_t level) { return 63 << 10 | (2 * level + 1) << 5 | (4 * round + 2); };
    for (uint32_t level = 0; level < 6; ++level) {
      const uint32_t side = kSide >> level;
      ASSERT_TRUE((level ? texture->Back(level - 1) : *texture)
                      .Write(std::vector<uint32_t>(side * side, texelOf(level))));
    }
    for (uint32_t level = 0; level < 4; ++level) {
      const Surface single = Texture({.width = kSide, .height = kSide, .format = kOffsets});
      ASSERT_TRUE(single && single->Write(std::vector<uint32_t>(kSide * kSide, texelOf(level))));
      // Texels of 1 / 2^level pixels lead to that level: at level 3 a pixel spans eight texels.
      // The single texture above shows what this has to look like.
      Draw(context, 1.0f / (1 << level));
      EXPECT_TRUE(target->Read() == Look(*single)) << "round " << round << ", level " << level;
    }
  }
}

// Around a white texture lies a red border, where the program wants one.
TEST_F(Direct3dTextures, HaveBordersOnEachSide) {
  constexpr DWORD kBorder = 0xFFFF0000, kWhite = 0xFFFFFFFF;
  Start();
  const Surface target = Target(kSide, kSide), texture = Texture({.width = 8, .height = 8, .format = kA8R8G8B8});
  // White throughout, so clamping and wrapping give white as well, and red can come from the
  // border alone.
  ASSERT_TRUE(target && texture && texture->Write(std::vector<uint32_t>(64, kWhite)));
  host::D3dContext context(*directDraw, *target);
  ASSERT_EQ(context.Send(StatesFor(*texture).Stage(0, D3DTSS_BORDERCOLOR, kBorder)), DD_OK);
  // Three times as wide as the texture, which is in the middle.
  const float corners[3][6] = {{0, 0, 0.5f, 1, -1, -1}, {2 * kSide, 0, 0.5f, 1, 5, -1}, {0, 2 * kSide, 0.5f, 1, -1, 5}};
  for (const DWORD u : {D3DTADDRESS_BORDER, D3DTADDRESS_CLAMP, D3DTADDRESS_WRAP})
    for (const DWORD v : {D3DTADDRESS_BORDER, D3DTADDRESS_CLAMP, D3DTADDRESS_WRAP}) {
      host::D3dCommands commands;
      commands.Stage(0, D3DTSS_ADDRESSU, u).Stage(0, D3DTSS_ADDRESSV, v);
      commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])});
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
      ASSERT_EQ(context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 3}), DD_OK);
      const std::vector<uint32_t> pixels = target->Read();
      // One place before, one within and one behind the texture each way, at coordinates of about
      // -0.5, 0.5 and 1.5.
      for (const uint32_t y : {5, 16, 27})
        for (const uint32_t x : {5, 16, 27}) {
          // One direction is enough. With a border for u and clamping for v, (5, 16) is red and
          // (16, 5) white.
          const bool isOutside = (x != 16 && u == D3DTADDRESS_BORDER) || (y != 16 && v == D3DTADDRESS_BORDER);
          EXPECT_EQ(pixels[y * kSide + x], isOutside ? kBorder : kWhite) << u << ", " << v << " at " << x << ' ' << y;
        }
    }
}

}  // namespace

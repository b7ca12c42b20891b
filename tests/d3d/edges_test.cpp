// Smooth edges, by fragments and by larger companions. The plain device knows none, so these look at areas.
#include <algorithm>
#include <array>

#include "host/engine/windows.h"
#include "platform/utility.h"
#include "tests/d3d/application.h"

namespace {

using namespace drawn;

// The setting "AAMode".
constexpr uint32_t kByFragments = 83, kByFragmentsWhenAsked = 82, kByCompanions = 17,
                   kByCompanionsWhenAsked = 16;
constexpr LONG kSide = 96;
constexpr DWORD kPlaced = 0x1C4, kInSpace = 0x1C6;  // vertex formats: what w is

// The order of the fields is that of a Direct3D vertex format: position, a fourth float, two
// colours, one pair of coordinates. Its size is sent as the stride, so a field can't be moved or
// added without changing the formats.
struct Corner {
  float x, y, z, w;
  DWORD colour, second;
  float u, v;
};

// Most tests start the driver with Begin, open contexts on target and depth, draw Triangle and
// measure the picture with Look. Smooth edges are told from sharp ones by the number of pixels
// that are only partly covered.
class Direct3dEdges : public Direct3d {
 protected:
  // The mode is handed over as the option when the driver starts, so a test that needs another one
  // has to tear down and begin again.
  void Begin(uint32_t mode, uint32_t chip = 0x0001, uint32_t hasVertexEngine = 1, SIZEL desktop = {640, 480}) {
    host::BoardProfile profile = host::PlainProfile(1, chip);
    profile.board.smoothsEdges = true;
    Start({.profile = profile,
           .options = {{"3D.AAMode", mode}, {"3D.TessaryEnable", hasVertexEngine}, {"3D.EnableZCompLumbra", 1}},
           .width = uint32_t(desktop.cx),
           .height = uint32_t(desktop.cy)});
    target = Target(kSide, kSide, kX8R8G8B8);
    depth = Depth(kSide, kSide);
    ASSERT_TRUE(target && depth);
  }
  // Replaces the surfaces that Begin has made by a target that carries the hint for smooth edges.
  // A failed ASSERT leaves only this function, so callers have to check for it themselves.
  void AskForSmoothEdges() {
    target = directDraw->Create({.width = kSide,
                                 .height = kSide,
                                 .format = kX8R8G8B8,
                                 .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE | DDSCAPS_LOCALVIDMEM,
                                 .caps2 = DDSCAPS2_HINTANTIALIASING});
    depth = Depth(kSide, kSide);
    ASSERT_TRUE(target && depth);
  }
  // Tests with several cases call this themselves before they begin again. Contexts must be gone
  // by then, which is why those tests keep them in an inner block.
  void TearDown() override {
    target.reset();
    depth.reset();
    End();
  }

  // Culling is off, so the winding of a triangle doesn't matter. The commands are returned by
  // value, and tests append their own states behind the clear.
  static host::D3dCommands Cleared(DWORD colour) {
    return host::D3dCommands()
        .Scene(true)
        .Viewport(0, 0, kSide, kSide)
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Clear(7, colour, 1, 0);
  }
  // Its edges are slanted.
  static void Triangle(host::D3dContext& context, DWORD colour, float x = 0, float z = 0.5f) {
    // No corner lies on a whole pixel and no edge is level or upright, so a smooth picture has
    // partly covered pixels along all three sides. x moves the triangle sideways, z sets one depth
    // for all of it.
    Draw(context, {Corner{10.3f + x, 8.2f, z, 1, colour, 0, 0, 0}, Corner{70.7f + x, 20.4f, z, 1, colour, 0, 0, 0},
                   Corner{24.1f + x, 80.6f, z, 1, colour, 0, 0, 0}});
  }
  static void Draw(host::D3dContext& context, const std::array<Corner, 3>& corners, DWORD format = kPlaced) {
    host::D3dCommands commands;
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{format});
    // Function 0 leaves the work to the fixed pipeline, whatever shader was set before.
    commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{0});
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)});
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    EXPECT_EQ(context.Send(commands, {.data = corners.data(), .bytes = sizeof(corners), .count = 3}), DD_OK);
  }
  // Half the cross product of the two sides that meet at the first corner, (60.4, 12.2) and (13.8,
  // 72.4). That makes about 2102 pixels.
  static constexpr double kArea = (60.4 * 72.4 - 13.8 * 12.2) / 2;

  // How much of the picture is blue, and how many pixels are so in part.
  struct Shown { double area = 0; uint32_t parts = 0; };
  // White and blue count, red, green and black don't, so tests pick colours by what they want
  // measured. A pixel with blue at 0x7F adds 127 / 255, about 0.5, to the area and one to the
  // parts.
  Shown Look() {
    Shown shown;
    for (const uint32_t pixel : target->Read()) {
      shown.area += (pixel & 0xFF) / 255.0;
      shown.parts += (pixel & 0xFF) != 0 && (pixel & 0xFF) != 0xFF;
    }
    return shown;
  }

  Surface target, depth;
};

TEST_F(Direct3dEdges, AreSmoothWhenThatIsForced) {
  constexpr uint32_t kWide = 8u << 24 | 4u << 28,
                     kHigh = 4u << 24 | 8u << 28;  // companions three times so large one way, twice the other
  struct Case { uint32_t mode, chip, hasVertexEngine = 1; SIZEL desktop = {640, 480};
  } const cases[] = {{kByFragments, 0x0001},  {kByFragments, 0x0401},          {kByCompanions, 0x0001},
                     {kByCompanions, 0x0401}, {kByCompanions | kWide, 0x0001}, {kByCompanions | kHigh, 0x0001, 0},
                     {kByFragments, 0x0401, 1, {1920, 1200}}};
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << "mode " << test.mode << ", chip " << std::hex << test.chip);
    Begin(test.mode, test.chip, test.hasVertexEngine, test.desktop);
    {
      // Both contexts live in this block, so they are closed before TearDown releases the surfaces
      // under them.
      host::D3dContext context(*directDraw, *target, depth.get()), other(*directDraw, *target, depth.get());
      ASSERT_TRUE(context.IsOpen() && other.IsOpen());
      context.Send(Cleared(0));
      Triangle(context, 0xFFFFFFFF);
      Shown shown = Look();
      EXPECT_NEAR(shown.area, kArea, 25);
      EXPECT_GT(shown.parts, 60u);
      // What was drawn goes with a clear.
      Triangle(context, 0xFFFFFFFF, 9);
      // The second triangle was moved by 9 pixels and nobody has looked at it yet. If the clear
      // missed any of it, the exact zero below would fail.
      context.Send(Cleared(0));
      shown = Look();
      EXPECT_EQ(shown.area, 0);
      // Two contexts on one target, the second triangle behind the first.
      Triangle(context, 0xFFFFFFFF);
      other.Send(host::D3dCommands().Scene(true).Viewport(0, 0, kSide, kSide).Render(D3DRS_CULLMODE, D3DCULL_NONE));
      // Red has no blue in it. Where it came through in front of the white triangle, the measured
      // area would shrink.
      Triangle(other, 0xFFFF0000, 0, 0.75f);
      Triangle(context, 0xFFFFFFFF, 0, 0.25f);
      // Depths that the one clears don't come back from the other's edges.
      other.Send(host::D3dCommands().Clear(D3DCLEAR_ZBUFFER, 0, 1));
      shown = Look();
      EXPECT_NEAR(shown.area, kArea, 60);
      // 0xFFFFFF is the farthest depth in 24 bits, with nothing in the byte above. A depth written
      // late by the first context would show up as a smaller value.
      EXPECT_EQ(depth->Read(), std::vector<uint32_t>(kSide * kSide, 0xFFFFFF));
    }
    TearDown();
    if (HasFailure()) return;
  }
}

// Only the second head is on. Its desktop is turned, and leaves no bank free.
TEST_F(Direct3dEdges, AreSmoothOnTheSecondHeadAlone) {
  // The session is put together by hand instead of by Begin, because head 0 must not be enabled.
  host::BoardProfile profile = host::PlainProfile(2, 0x0401);
  profile.board.smoothsEdges = true;
  profile.miniport.shown = {kSurfaceTurned, 1};
  session = std::make_unique<Session>(profile);
  // The option has to be in place before the driver is loaded.
  session->miniport.SetOption("3D.AAMode", kByFragments);
  ASSERT_TRUE(session->Load() && session->EnableHead(1, host::Mode(1920, 1200, 32)) && Display(1).EnableSurface() &&
              Display(1).EnableDirectDraw());
  process.emplace();
  directDraw.emplace(Display(1), *process);
  target = Target(kSide, kSide, kX8R8G8B8);
  depth = Depth(kSide, kSide);
  ASSERT_TRUE(target && depth);
  host::D3dContext context(*directDraw, *target, depth.get());
  context.Send(Cleared(0));
  Triangle(context, 0xFFFFFFFF);
  EXPECT_GT(Look().parts, 60u);
}

// Older programs name a pixel's bits, newer ones its channels.
TEST_F(Direct3dEdges, SpareWhatIsntWritten) {
  Begin(kByFragments);
  // Begin's target has no alpha. This one does, so that a write to alpha alone can be seen.
  target = Target(kSide, kSide, kA8R8G8B8);
  host::D3dContext context(*directDraw, *target, depth.get());
  // The two colours differ in all four bytes, so a channel that was wrongly written or wrongly
  // kept shows.
  constexpr DWORD kBefore = 0x65123456, kDrawn = 0x9AABCDEF;
  // The last field holds the bits that the triangle may change. The newer state has a bit for each
  // channel: 8 is alpha, 5 is red and blue.
  struct Case { DWORD state, value, written;
  } const cases[] = {{D3DRENDERSTATE_PLANEMASK, 0, 0},
                     {D3DRENDERSTATE_PLANEMASK, 0xFFFFFF, 0xFFFFFF},
                     {D3DRENDERSTATE_PLANEMASK, 0xF0F0F0, 0xF0F0F0},
                     {D3DRS_COLORWRITEENABLE, 0, 0},
                     {D3DRS_COLORWRITEENABLE, 8, 0xFF000000},
                     {D3DRS_COLORWRITEENABLE, 5, 0xFF00FF}};
  for (const auto& [state, value, written] : cases) {
    // Writing to all channels comes first, so that the case before leaves nothing behind. In the
    // other order it would undo the state under test.
    context.Send(Cleared(kBefore).Render(D3DRS_COLORWRITEENABLE, 15).Render(state, value));
    Triangle(context, kDrawn);
    // The pixel at (35, 36) lies well inside the triangle. With the mask 0xF0F0F0, 0x65123456
    // keeps 0x65020406 and takes 0x00A0C0E0 from the new colour, which gives 0x65A2C4E6.
    EXPECT_EQ(target->Read()[36 * kSide + 35], (kBefore & ~written) | (kDrawn & written))
        << state << ": " << std::hex << value;
  }
}

// A texture that was drawn: its pixels are where others look for them.
TEST_F(Direct3dEdges, OfTexturesAreSmooth) {
  for (const uint32_t mode : {kByFragments, kByCompanions}) {
    SCOPED_TRACE(mode);
    Begin(mode);
    {
      const Surface texture = Target(kSide, kSide, kX8R8G8B8, DDSCAPS_TEXTURE);
      ASSERT_TRUE(texture);
      host::D3dContext context(*directDraw, *target, depth.get());
      // The context draws into the texture and then goes back to the target. What it drew has to
      // be complete in the texture by the time it is read from there.
      context.SetTarget(*texture, depth.get());
      context.Send(Cleared(0));
      Triangle(context, 0xFFFFFFFF);
      context.SetTarget(*target, depth.get());
      context.Send(Cleared(0).Stage(0, D3DTSS_TEXTUREMAP, texture->Local()->lpSurfMore->dwSurfaceHandle)
                       .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE));
      // Coordinates are pixels divided by the side, so texels fall on pixels one to one. The long
      // side of the first triangle runs from (192, 0) to (0, 192) and just touches the corner (96,
      // 96), so one triangle covers the whole target.
      const auto corner = [](float x, float y) { return Corner{x, y, 0.5f, 1, 0xFFFFFFFF, 0, x / kSide, y / kSide}; };
      Draw(context, {corner(0, 0), corner(2 * kSide, 0), corner(0, 2 * kSide)});
      EXPECT_NEAR(Look().area, kArea, 60);
      // Another context draws it anew, while the first one leaves it bound.
      host::D3dContext other(*directDraw, *texture, depth.get());
      other.Send(Cleared(0xFFFFFFFF));
      Triangle(other, 0xFF000000);
      // From outside the target: its outermost pixels are to be covered wholly.
      Draw(context, {corner(-8, -8), corner(3 * kSide, -8), corner(-8, 3 * kSide)});
      // The texture is now black on white, so the area is what the triangle leaves over: 9216 -
      // 2102, about 7114.
      EXPECT_NEAR(Look().area, kSide * kSide - kArea, 60);
    }
    TearDown();
  }
}

// Whoever places the corners: the program, the driver's vertex program, or the driver itself.
TEST_F(Direct3dEdges, BetweenPixelsStaySharp) {
  struct Case { uint32_t hasVertexEngine; DWORD format; };
  for (const auto& [hasVertexEngine, format] : {Case{1, kPlaced}, {1, kInSpace}, {0, kPlaced}}) {
    SCOPED_TRACE(testing::Message() << "vertex engine " << hasVertexEngine << ", format " << std::hex << format);
    Begin(kByCompanions, 0x0001, hasVertexEngine);
    {
      host::D3dContext context(*directDraw, *target, depth.get());
      // Corners in space would be lit otherwise, and their own colour would not come through.
      EXPECT_EQ(context.Send(Cleared(0).Render(D3DRS_LIGHTING, 0)), DD_OK);
      // Takes places in pixels for both formats. In space they become -1 to 1 with y turned over:
      // (19.5, 9.5) becomes about (-0.594, 0.802).
      const auto corner = [&](float x, float y) {
        constexpr float kHalf = kSide / 2;
        return format == kPlaced ? Corner{x, y, 0.5f, 1, 0xFF, 0, 0, 0}
                                 : Corner{x / kHalf - 1, 1 - y / kHalf, 0.5f, 1, 0xFF, 0, 0, 0};
      };
      // In this Direct3D pixel centres have whole coordinates, so corners at .5 lie on the borders
      // between pixels. The two triangles share their slanted side, and a seam there would show as
      // partly covered pixels.
      Draw(context, {corner(19.5f, 9.5f), corner(59.5f, 9.5f), corner(19.5f, 39.5f)}, format);
      Draw(context, {corner(59.5f, 9.5f), corner(59.5f, 39.5f), corner(19.5f, 39.5f)}, format);
      const Shown shown = Look();
      EXPECT_EQ(shown.parts, 0u);
      // From 19.5 to 59.5 are 40 pixels, from 9.5 to 39.5 are 30, and all 1200 must be covered
      // wholly.
      EXPECT_EQ(shown.area, 40 * 30);
    }
    TearDown();
  }
}

// They say so when they make their surfaces, and once more for each draw.
TEST_F(Direct3dEdges, AreSmoothForThoseWhoAsk) {
  for (const uint32_t mode : {kByFragmentsWhenAsked, kByCompanionsWhenAsked})
    for (const bool isAsked : {true, false}) {
      Begin(mode);
      if (isAsked) AskForSmoothEdges();
      ASSERT_TRUE(target && depth);
      {
        host::D3dContext context(*directDraw, *target, depth.get());
        // The rows run on one context and build on each other, as neither state is reset.
        // Whichever of the two was set last decides: the third row is sharp although the newer
        // state still holds 1, and the last is smooth although the older one holds 0.
        struct Case { DWORD state, value; bool isSmooth;
        } const cases[] = {{D3DRS_MULTISAMPLEANTIALIAS, 0, false}, {D3DRS_MULTISAMPLEANTIALIAS, 1, true},
                           {D3DRENDERSTATE_ANTIALIAS, 3, false},   {D3DRENDERSTATE_ANTIALIAS, 2, true},
                           {D3DRENDERSTATE_ANTIALIAS, 0, false},   {D3DRS_MULTISAMPLEANTIALIAS, 2, true}};
        for (const auto& [state, value, isSmooth] : cases) {
          SCOPED_TRACE(testing::Message() << "mode " << mode << ", asked " << isAsked << ", state " << state << ", "
                                          << value);
          context.Send(Cleared(0).Render(state, value));
          Triangle(context, 0xFFFFFFFF);
          const Shown shown = Look();
          EXPECT_NEAR(shown.area, kArea, 60);
          // Both are needed, the hint on the surface and the state for the draw. Without the hint
          // all six rows must stay sharp.
          EXPECT_EQ(shown.parts > 60, isSmooth && isAsked) << shown.parts;
        }
      }
      TearDown();
    }
}

// A program that asks no more clears half of what it has drawn with smooth edges, or the other way round.
TEST_F(Direct3dEdges, StayWhereOthersAreCleared) {
  Begin(kByCompanionsWhenAsked);
  ASSERT_NO_FATAL_FAILURE(AskForSmoothEdges());
  host::D3dContext context(*directDraw, *target, depth.get());
  struct Case { DWORD isSmooth, isSmoothLater; };
  for (const auto& [isSmooth, isSmoothLater] : {Case{1, 0}, {0, 1}, {1, 1}}) {
    // Before C++20 a lambda can't capture a structured binding by its name, so it gets a copy of
    // its own.
    const auto draw = [&, isSmooth = isSmooth] {
      context.Send(Cleared(0).Render(D3DRS_MULTISAMPLEANTIALIAS, isSmooth));
      Triangle(context, 0xFFFFFFFF);
    };
    draw();
    std::vector<uint32_t> expected = target->Read();
    std::fill_n(expected.begin(), 40 * kSide, 0);
    // The first picture was read to learn what to expect. It is drawn again so that the clear
    // meets a picture nobody has read yet.
    draw();
    if (isSmooth == isSmoothLater) {
      // Written once more, pixels have no parts.
      for (uint32_t& pixel : expected) pixel = pixel & 0x80 ? 0xFFFFFF : 0;
      ASSERT_TRUE(target->Write(expected));
      std::fill_n(expected.begin(), 50 * kSide, 0);
    }
    // The height has to match the rows blackened in the expected picture: 50 if the setting stays
    // as it was, 40 if it changes.
    const RECTL part = {0, 0, kSide, isSmooth == isSmoothLater ? 50 : 40};
    context.Send(host::D3dCommands()
                     .Render(D3DRS_MULTISAMPLEANTIALIAS, isSmoothLater)
                     .Clear(D3DCLEAR_TARGET, 0, 1, 0, {&part, 1}));
    EXPECT_TRUE(std::ranges::equal(target->Read(), expected,
                                   [](uint32_t a, uint32_t b) { return (a & 0xFFFFFF) == (b & 0xFFFFFF); }))
        << isSmooth << isSmoothLater;
  }
}

// They know no parts of pixels.
TEST_F(Direct3dEdges, StaySharpForLogicOperations) {
  constexpr DWORD kXor = 7, kCopy = 13;
  Begin(kByFragments);
  host::D3dContext context(*directDraw, *target, depth.get());
  // Both operations come twice and in turn, so the change is tried in both directions. On black,
  // exclusive or gives the same blue as a copy, so the area is the same for both.
  for (const DWORD operation : {kCopy, kXor, kCopy, kXor}) {
    context.Send(Cleared(0).Render(D3DRENDERSTATE_ROP2, operation));
    Triangle(context, 0xFF0000FF);
    const Shown shown = Look();
    EXPECT_NEAR(shown.area, kArea, 60);
    EXPECT_EQ(shown.parts > 60, operation == kCopy) << shown.parts;
  }
}

// Lines are drawn without fragments.
TEST_F(Direct3dEdges, AreSmoothBehindLines) {
  Begin(kByFragments);
  host::D3dContext context(*directDraw, *target, depth.get());
  // The lines are green and lie at y = 90, below the triangle's lowest corner at 80.6. They add
  // nothing to the area or the parts that are measured.
  const Corner line[] = {{5, 90, 0.5f, 1, 0xFF00FF00, 0, 0, 0}, {90, 90, 0.5f, 1, 0xFF00FF00, 0, 0, 0}};
  host::D3dCommands commands = Cleared(0);
  commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kPlaced})
      .Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)});
  // The second line is drawn without the alpha channel, and that setting is still there when the
  // triangle comes.
  for (const DWORD channels : {15, 7})
    commands.Render(D3DRS_COLORWRITEENABLE, channels)
        .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_LINELIST, 0, 1});
  EXPECT_EQ(context.Send(commands, {.data = line, .bytes = sizeof(line), .count = 2}), DD_OK);
  Triangle(context, 0xFF0000FF);
  const Shown shown = Look();
  EXPECT_NEAR(shown.area, kArea, 25);
  EXPECT_GT(shown.parts, 60u);
}

// Two processes run the same program. A utility has given one of them smooth edges and flips that don't wait.
TEST_F(Direct3dEdges, FollowTheProfileOfTheirProcess) {
  Begin(kByFragmentsWhenAsked);
  host::Process chosen;
  ASSERT_TRUE(session->Panel().StoreProfile("game.exe", {0, 2, 0, 3, 0, 0, 0, 0, 0, 0, 0}));
  // The profile was stored in small letters and is asked for in capitals, and has to be found
  // nevertheless.
  ASSERT_TRUE(session->Panel().BindProcess(chosen.Id(), "GAME.EXE"));

  for (uint32_t round = 0; round < 4; ++round) {
    SCOPED_TRACE(round);
    // The two processes take turns, so a setting that stuck to the driver instead of the process
    // would fail from the second round on.
    const bool isChosen = round % 2;
    host::DirectDraw program(Display(), isChosen ? chosen : *process);
    const Surface screen = program.Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE, .backBuffers = 1});
    const Surface depths = program.Create({.format = kD24S8, .caps = DDSCAPS_ZBUFFER | DDSCAPS_LOCALVIDMEM});
    ASSERT_TRUE(screen && depths);
    session->board.SetDepthHeight(
        reinterpret_cast<const CSurface*>(depths->Local()->lpGbl->dwReserved1)->layouts[kUsageDepth].placement, 480);
    host::D3dContext context(program, screen->Back(), depths.get());
    context.Send(Cleared(0));
    Triangle(context, 0xFFFFFFFF);
    ASSERT_EQ(context.Send(host::D3dCommands().Scene(false)), DD_OK);
    ASSERT_EQ(screen->Flip(), DD_OK);
    // The board finishes its drawing first. What the flip may still wait for after that is the
    // blank, which comes only once the status has been checked.
    session->board.Run();
    EXPECT_EQ(screen->FlipStatus(), isChosen ? DD_OK : DDERR_WASSTILLDRAWING);
    session->board.Blank(0);
    const host::Picture shown = session->board.Look(0);
    uint32_t parts = 0;
    // The viewport covers only this corner of the screen.
    for (LONG y = 0; y < kSide; ++y)
      for (LONG x = 0; x < kSide; ++x) {
        const uint32_t blue = host::NarrowColour(shown.At(x, y)) & 0xFF;
        parts += blue && blue != 0xFF;
      }
    EXPECT_EQ(parts > 60, isChosen) << parts;
  }
}

// A depth surface that is smaller than the target has others behind it.
TEST_F(Direct3dEdges, EndWhereTheDepthSurfaceEnds) {
  Begin(kByFragmentsWhenAsked);
  // One depth surface was made before the small one and the other after it, so writing past either
  // end of it is likely to hit one of them.
  const Surface small = Depth(kSide, 16), after = Depth(kSide, kSide);
  ASSERT_TRUE(small && after);
  host::D3dContext context(*directDraw, *target, depth.get());
  context.Send(Cleared(0).Render(D3DRS_ZENABLE, 1).Render(D3DRS_ZWRITEENABLE, 1).Render(D3DRS_ZFUNC, D3DCMP_ALWAYS));
  Triangle(context, 0xFFFF0000);
  // Both get a pattern after the first triangle, so anything that the second one writes there can
  // be seen.
  const std::vector<uint32_t> before(kSide * kSide, 0x11223344);
  for (const Surface& near : {depth, after}) ASSERT_TRUE(near->Write(before));
  // Nothing else changes.
  const auto nameOf = [](const Surface& surface) { return surface->Local()->lpSurfMore->dwSurfaceHandle; };
  context.Send(
      host::D3dCommands().Add(D3DDP2OP_SETRENDERTARGET, D3DHAL_DP2SETRENDERTARGET{nameOf(target), nameOf(small)}));
  Triangle(context, 0xFFFFFFFF);
  session->board.Run();  // nobody waits for it before he looks at other surfaces
  for (const Surface& near : {depth, after}) EXPECT_TRUE(near->Read() == before);
  // The triangle has about 145 pixels above row 16, where the small surface ends, so something
  // must still be drawn. The first triangle was red and doesn't count.
  EXPECT_GT(Look().area, 50);
}

// The second head is the first to need the buffer for fragments, and has no memory for it. The first one isn't always
// there.
TEST_F(Direct3dEdges, AreSmoothOnAllHeads) {
  host::BoardProfile profile = host::PlainProfile(2);
  profile.board.smoothsEdges = true;
  Start({.profile = profile, .options = {{"3D.AAMode", kByFragments}}});
  ASSERT_TRUE(session->EnableHead(1) && Display(1).EnableSurface() && Display(1).EnableDirectDraw());
  ASSERT_TRUE(Display(0).AssertMode(false));
  // Head 1 goes first, while head 0 has no mode.
  for (const uint32_t head : {1, 0}) {
    SCOPED_TRACE(head);
    // The surfaces go before the DirectDraw object they came from is replaced.
    target.reset();
    depth.reset();
    directDraw.emplace(Display(head), *process);
    target = Target(kSide, kSide, kX8R8G8B8);
    depth = Depth(kSide, kSide);
    ASSERT_TRUE(target && depth);
    host::D3dContext context(*directDraw, *target, depth.get());
    const auto isSmooth = [&] {
      context.Send(Cleared(0));
      Triangle(context, 0xFFFFFFFF);
      return Look().parts > 60;
    };
    if (head) {
      // Edges are sharp as long as head 0 is off. Once its mode is back, the same context has to
      // draw smooth ones, without being opened again.
      EXPECT_FALSE(isSmooth());
      ASSERT_TRUE(Display(0).AssertMode(true));
    }
    EXPECT_TRUE(isSmooth());
  }
}

// A utility switches them off and on while the program draws. The next scene is as it says.
TEST_F(Direct3dEdges, GoWithASwitch) {
  Begin(kByFragments);
  host::D3dContext context(*directDraw, *target, depth.get());
  context.Send(Cleared(0));
  for (const bool isSmooth : {true, false, true}) {
    // A new scene starts after the switch, as that is when the setting is taken up.
    context.Send(host::D3dCommands().Clear(7, 0, 1, 0).Scene(false).Scene(true));
    Triangle(context, 0xFFFFFFFF);
    EXPECT_EQ(Look().parts > 60, isSmooth);
    host::Escape(*session->driver, *Display().Surface(), kEscapeSmoothing, 0, nullptr, 0, nullptr);
  }
  // The loop has switched three times and left smoothing off. A fourth time puts it back as it
  // was.
  host::Escape(*session->driver, *Display().Surface(), kEscapeSmoothing, 0, nullptr, 0, nullptr);
}

// Only the depth surface changes between two triangles, and each has its own depths afterwards.
TEST_F(Direct3dEdges, LeaveTheirDepthsWhereTheyBelong) {
  Begin(kByFragments);
  const Surface second = Depth(kSide, kSide);
  ASSERT_TRUE(second);
  host::D3dContext context(*directDraw, *target, depth.get());
  // Depths are written whatever was there before, so each triangle leaves its depth wherever it
  // covers a pixel.
  context.Send(Cleared(0).Render(D3DRS_ZENABLE, 1).Render(D3DRS_ZWRITEENABLE, 1).Render(D3DRS_ZFUNC, D3DCMP_ALWAYS));
  ASSERT_TRUE(second->Write(std::vector<uint32_t>(kSide * kSide, 0xFFFFFF)));
  Triangle(context, 0xFFFF0000, 0, 0.5f);
  const auto nameOf = [](const Surface& surface) { return surface->Local()->lpSurfMore->dwSurfaceHandle; };
  context.Send(
      host::D3dCommands().Add(D3DDP2OP_SETRENDERTARGET, D3DHAL_DP2SETRENDERTARGET{nameOf(target), nameOf(second)}));
  Triangle(context, 0xFFFFFFFF, 9, 0.25f);
  // Looks for a depth anywhere on the surface, within 0.01 of z. The upper byte is masked out, as
  // only the lower 24 bits hold the depth.
  const auto has = [](const Surface& surface, double z) {
    const std::vector<uint32_t> pixels = surface->Read();
    return std::any_of(pixels.begin(), pixels.end(),
                       [z](uint32_t pixel) { return std::abs((pixel & 0xFFFFFF) / double(0xFFFFFF) - z) < 0.01; });
  };
  EXPECT_TRUE(has(depth, 0.5) && has(second, 0.25));
  // Depths that were still under way when the surface changed would turn up on the wrong one of
  // the two.
  EXPECT_FALSE(has(depth, 0.25) || has(second, 0.5));
}

// The board has one buffer for fragments. It goes when another head does, and when somebody needs a larger one.
TEST_F(Direct3dEdges, StaySmoothWhenTheBufferChanges) {
  host::BoardProfile profile = host::PlainProfile(2);
  profile.board.smoothsEdges = true;
  Start({.profile = profile, .options = {{"3D.AAMode", kByFragments}}});
  ASSERT_TRUE(session->EnableHead(1) && Display(1).EnableSurface());
  target = Target(kSide, kSide, kX8R8G8B8);
  depth = Depth(kSide, kSide);
  const Surface large = Target(1600, 1200, kX8R8G8B8);
  ASSERT_TRUE(target && depth && large);
  host::D3dContext context(*directDraw, *target, depth.get());
  context.Send(Cleared(0));
  // The clear leaves out the viewport and the other states, so the context has to keep them
  // through the changes of the buffer.
  const auto draw = [&] {
    context.Send(host::D3dCommands().Clear(7, 0, 1, 0));
    Triangle(context, 0xFFFFFFFF);
    const Shown shown = Look();
    EXPECT_NEAR(shown.area, kArea, 25);
    EXPECT_GT(shown.parts, 60u);
  };
  draw();
  ASSERT_TRUE(Display(1).AssertMode(false));
  draw();
  // Opening a context on the larger target is enough here. It draws nothing itself, and the first
  // context has to stay smooth next to it.
  host::D3dContext other(*directDraw, *large);
  draw();
}

// Nothing but the smaller buffer's own memory is left when somebody needs a larger one. Who found none doesn't keep
// later programs from it.
TEST_F(Direct3dEdges, StaySmoothWhenMemoryIsShort) {
  Begin(kByFragments);
  const Surface large = Target(1600, 1200, kX8R8G8B8);
  ASSERT_TRUE(large);
  std::vector<Surface> others;
  // Makes targets, depth surfaces and textures of each size until none is to be had, from 1024
  // down to 128, so that the smaller ones fill the gaps left by the larger.
  const auto takeMemory = [&] {
    for (uint32_t side = 1024; side >= 128; side /= 2) {
      while (const Surface other = Target(side, side)) others.push_back(other);
      while (const Surface other = Depth(side, side)) others.push_back(other);
      while (const Surface other = Texture({.width = side, .height = side, .caps = DDSCAPS_LOCALVIDMEM}))
        others.push_back(other);
    }
  };
  // The context is opened while there is still memory, but draws only when there is none. It has
  // to do without smooth edges instead of failing.
  host::D3dContext first(*directDraw, *target, depth.get());
  takeMemory();
  first.Send(Cleared(0));
  Triangle(first, 0xFFFFFFFF);
  EXPECT_EQ(Look().parts, 0u);
  // The memory is free again. The first context is still open, and the new one must get smooth
  // edges all the same.
  others.clear();
  host::D3dContext context(*directDraw, *target, depth.get());
  context.Send(Cleared(0));
  Triangle(context, 0xFFFFFFFF);
  EXPECT_GT(Look().parts, 60u);
  takeMemory();
  host::D3dContext larger(*directDraw, *large);
  context.Send(Cleared(0));
  Triangle(context, 0xFFFFFFFF);
  session->board.Run();
  // The registers say where the engine keeps its fragments. The lowest two bits aren't part of the
  // address. The size stands from bit 14 on in units of 256 bytes, so 16 there means 4096 bytes.
  const uint32_t buffer = session->board.PacketRegister(kPktSurface2) & ~3u;
  const uint32_t end = buffer + (session->board.PacketRegister(kPktFragmentBuffer) >> 14 << 8);
  for (const Surface& other : others) {
    // A surface that begins between the start and the end of the buffer was given memory that the
    // engine still writes to.
    const uint32_t address = reinterpret_cast<const CSurface*>(other->Local()->lpGbl->dwReserved1)->placementWord & ~3u;
    EXPECT_FALSE(buffer <= address && address < end) << "the engine keeps fragments in somebody else's surface";
  }
  EXPECT_GT(Look().parts, 60u);
}

// With this method depth surfaces have a bit less for the stencil. Large values still differ from each other.
TEST_F(Direct3dEdges, LeaveSevenBitsToStencils) {
  constexpr uint32_t kWithOtherDepths = 0x54;
  // The function compares the reference with what is stored: 180 is less than 200 and draws, 200
  // is not less than 180 and doesn't. 200 and 180 are both beyond the 127 that seven bits can
  // hold. The last row passes the stencil but lies behind the cleared depth of 0.5.
  struct Case { DWORD cleared, reference, function; bool isDrawn; float depth = 0.25f;
  } const cases[] = {{200, 200, D3DCMP_EQUAL, true},       {200, 180, D3DCMP_EQUAL, false},
                     {200, 180, D3DCMP_LESS, true},        {180, 200, D3DCMP_LESS, false},
                     {5, 5, D3DCMP_EQUAL, true},           {5, 6, D3DCMP_EQUAL, false},
                     {64, 65, D3DCMP_GREATEREQUAL, true},  {64, 63, D3DCMP_GREATEREQUAL, false},
                     {200, 200, D3DCMP_EQUAL, false, 0.75f}};
  Begin(kWithOtherDepths);
  ASSERT_NO_FATAL_FAILURE(AskForSmoothEdges());
  host::D3dContext context(*directDraw, *target, depth.get());
  // Makes sure that the depth surface really has the format with seven bits, or the rows would
  // prove nothing about it.
  EXPECT_EQ(reinterpret_cast<const CSurface*>(depth->Local()->lpGbl->dwReserved1)->format->id, Format::D24X1S7);
  const auto colour = [&] { return target->Read()[36 * kSide + 35] & 0xFFFFFF; };
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << test.reference << " over " << test.cleared << ", function " << test.function);
    host::D3dCommands commands;
    commands.Scene(true)
        .Viewport(0, 0, kSide, kSide)
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Render(D3DRS_ZENABLE, 1)
        .Render(D3DRS_STENCILENABLE, 1)
        .Render(D3DRS_STENCILFUNC, test.function)
        .Render(D3DRS_STENCILREF, test.reference)
        .Render(D3DRS_STENCILPASS, D3DSTENCILOP_REPLACE);
    context.Send(commands.Clear(7, 0, 0.5f, test.cleared));
    Triangle(context, 0xFF123456, 0, test.depth);
    EXPECT_EQ(colour(), test.isDrawn ? 0x123456u : 0);
    // What has passed has left its own value.
    context.Send(host::D3dCommands()
                     .Render(D3DRS_ZENABLE, 0)
                     .Render(D3DRS_STENCILFUNC, D3DCMP_EQUAL)
                     .Render(D3DRS_STENCILREF, test.isDrawn ? test.reference : test.cleared));
    Triangle(context, 0xFF654321);
    EXPECT_EQ(colour(), 0x654321u);
  }
}

// There is no companion three times as wide as this depth surface, and pixels have to find their depths.
TEST_F(Direct3dEdges, NeedCompanionsOfOneSize) {
  constexpr uint32_t kThreeTimesAsWide = 8u << 24;
  Begin(kByCompanions | kThreeTimesAsWide);
  host::D3dContext context(*directDraw, *target, depth.get());
  const Surface wide = Depth(1600, kSide);
  ASSERT_TRUE(wide);
  // The wide surface comes between two turns of the usual one: edges must become sharp with it and
  // smooth again afterwards.
  for (const Surface& depths : {depth, wide, depth}) {
    context.SetTarget(*target, depths.get());
    context.Send(Cleared(0).Render(D3DRS_ZENABLE, 1).Render(D3DRS_ZFUNC, D3DCMP_LESS));
    Triangle(context, 0xFFFFFFFF, 0, 0.5f);
    // Black behind the white triangle must stay hidden, or the area would shrink.
    Triangle(context, 0xFF000000, 0, 0.75f);
    // This one starts at x = 210.3, outside the target but within the width of the wide depth
    // surface. It is nearer than the white one and still must not change a pixel.
    Triangle(context, 0xFF000000, 200, 0.25f);
    const Shown shown = Look();
    EXPECT_NEAR(shown.area, kArea, 25);
    EXPECT_EQ(shown.parts > 60, depths == depth);
  }
}

}  // namespace

// Scenes of several draws, surfaces and programs that depend on each other.
#include <random>

#include "host/engine/drawing.h"
#include "tests/d3d/application.h"
#include "tests/random.h"
#include "tests/session/films.h"

namespace {

using namespace drawn;

// Draws scenes where one step depends on what another left in memory or in the engine: textures
// that were targets a moment ago, films beside other surfaces, points before projected triangles,
// two heads that take turns. The tests share a vertex layout, a way to name surfaces in commands,
// squares of two triangles and a first batch of states. A later batch can carry just what changes,
// and the stream again. Results are read from the surfaces, from a flag of the driver's or from a
// trace of register writes.
class Direct3dScenes : public Direct3d {
 protected:
  // Laid out as D3DFVF_TLVERTEX wants it, 32 bytes: place and w, two colours, one pair of
  // coordinates. Initial gives its size as the stride but names the format by itself, so a field
  // can't be moved or added here alone.
  struct Corner { float x, y, z, w; DWORD colour, specular; float u, v; };
  static DWORD NameOf(host::DrawSurface& surface) { return surface.Local()->lpSurfMore->dwSurfaceHandle; }
  // The two triangles share the diagonal from top right to bottom left. Coordinates are 0 at the
  // left and top and 1 at the right and bottom, so a texture fits the square exactly once.
  static std::array<Corner, 6> Square(const RECTL& at, DWORD colour) {
    const auto corner = [&](LONG x, LONG y) {
      return Corner{float(x), float(y), 0.5f, 1, colour, 0, float(x == at.right), float(y == at.bottom)};
    };
    return {corner(at.left, at.top), corner(at.right, at.top), corner(at.left, at.bottom),
            corner(at.right, at.top), corner(at.right, at.bottom), corner(at.left, at.bottom)};
  }
  // Stage 0 selects its first argument alone, so a test chooses between texture and vertex colour
  // by D3DTSS_COLORARG1 and D3DTSS_ALPHAARG1, with nothing mixed in.
  static host::D3dCommands Initial(uint32_t side) {
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Viewport(0, 0, side, side).Render(D3DRS_CULLMODE, D3DCULL_NONE);
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_TLVERTEX});
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)});
    return commands.Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG1);
  }
  std::mt19937 random{1 + Given("SEED")};
};

// In one call: each draw takes its colour from the surface that the one before it has drawn.
TEST_F(Direct3dScenes, ReadWhatTheyHaveJustDrawn) {
  for (const uint32_t chip : {0x0001, 0x0401}) {
    SCOPED_TRACE(chip);
    Start({.profile = host::PlainProfile(1, chip)});
    constexpr uint32_t kSide = 32, kSurfaces = 3, kDraws = 12;
    std::vector<Surface> surfaces;
    for (uint32_t i = 0; i < kSurfaces; ++i) {
      surfaces.push_back(Target(kSide, kSide, kA8R8G8B8, DDSCAPS_TEXTURE));
      ASSERT_TRUE(surfaces.back() && surfaces.back()->Fill({0, 0, kSide, kSide}, 0xFF000000) == DD_OK);
    }
    {
      host::D3dContext context(*directDraw, *surfaces[0]);
      ASSERT_TRUE(context.IsOpen());
      for (uint32_t call = 0; call < 5; ++call) {
        host::D3dCommands commands = Initial(kSide);
        std::vector<Corner> corners;
        const DWORD colour = 0xFF000000 | (random() & 0xFFFFFF);
        for (uint32_t i = 0; i < kDraws; ++i) {
          // Only the first square has the colour; the others are white. The colour can thus reach
          // a later target only through the texture, and a read that comes too early shows
          // something older.
          for (const Corner& corner : Square({0, 0, kSide, kSide}, i ? 0xFFFFFFFF : colour)) corners.push_back(corner);
          // Draw 4, for example, goes to surface 1 and reads surface 0, which draw 3 has just
          // filled. After twelve draws each surface has been the target four times.
          const DWORD name = NameOf(*surfaces[i % kSurfaces]);
          // Odd calls use the command whose fields are an index and the name of the target; the
          // other one has the name first and then the depth buffer, which is none here.
          if (call % 2) commands.Add(D3DDP2OP_SETRENDERTARGET2, D3DHAL_DP2SETRENDERTARGET2{0, name});
          else commands.Add(D3DDP2OP_SETRENDERTARGET, D3DHAL_DP2SETRENDERTARGET{name, 0});
          commands.Viewport(0, 0, kSide, kSide);
          commands.Stage(0, D3DTSS_TEXTUREMAP, i ? NameOf(*surfaces[(i - 1) % kSurfaces]) : 0);
          for (const DWORD argument : {D3DTSS_COLORARG1, D3DTSS_ALPHAARG1})
            commands.Stage(0, argument, i ? D3DTA_TEXTURE : D3DTA_DIFFUSE);
          commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 6 * i, 2});
        }
        ASSERT_EQ(context.Send(commands, {.data = corners.data(),
                                          .bytes = uint32_t(corners.size() * sizeof(Corner)),
                                          .count = uint32_t(corners.size())}),
                  DD_OK);
        for (const Surface& surface : surfaces)
          EXPECT_EQ(surface->Read(), std::vector<uint32_t>(kSide * kSide, colour));
      }

      // The same texture again and again, with other pixels each time.
      host::D3dCommands commands = Initial(kSide);
      std::vector<Corner> corners;
      DWORD colour = 0;
      for (uint32_t i = 0; i < kDraws; ++i) {
        // Even draws put a new colour into surface 0, odd ones copy it to surface 1. The name of
        // the texture stays the same all the time, so nothing but the draws themselves tells that
        // its pixels are others now. Draw 11 has to bring the colour of draw 10.
        if (i % 2 == 0) colour = 0xFF000000 | (random() & 0xFFFFFF);
        for (const Corner& corner : Square({0, 0, kSide, kSide}, colour)) corners.push_back(corner);
        commands.Add(D3DDP2OP_SETRENDERTARGET, D3DHAL_DP2SETRENDERTARGET{NameOf(*surfaces[i % 2]), 0})
            .Viewport(0, 0, kSide, kSide);
        commands.Stage(0, D3DTSS_TEXTUREMAP, NameOf(*surfaces[0]));
        for (const DWORD argument : {D3DTSS_COLORARG1, D3DTSS_ALPHAARG1})
          commands.Stage(0, argument, i % 2 ? D3DTA_TEXTURE : D3DTA_DIFFUSE);
        commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 6 * i, 2});
      }
      ASSERT_EQ(context.Send(commands, {.data = corners.data(),
                                        .bytes = uint32_t(corners.size() * sizeof(Corner)),
                                        .count = uint32_t(corners.size())}),
                DD_OK);
      EXPECT_EQ(surfaces[1]->Read(), std::vector<uint32_t>(kSide * kSide, colour));

      // A texture joins in the middle of a call: units still have what was on it before the fill.
      commands = Initial(kSide);
      commands.Add(D3DDP2OP_SETRENDERTARGET, D3DHAL_DP2SETRENDERTARGET{NameOf(*surfaces[2]), 0})
          .Viewport(0, 0, kSide, kSide);
      for (DWORD i = 0; i < 2; ++i)
        commands.Stage(i, D3DTSS_TEXTUREMAP, NameOf(*surfaces[i])).Stage(i, D3DTSS_COLORARG1, D3DTA_TEXTURE);
      // Only the first and the third round send. The second call thus holds two draws, one with
      // stage 1 off and one with it on again, and surface 1 has been filled since the call before.
      for (const DWORD operation : {D3DTOP_SELECTARG1, D3DTOP_DISABLE, D3DTOP_SELECTARG1}) {
        commands.Stage(1, D3DTSS_COLOROP, operation)
            .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 2});
        if (operation == D3DTOP_DISABLE) continue;
        ASSERT_EQ(context.Send(commands, {.data = corners.data(),
                                          .bytes = uint32_t(corners.size() * sizeof(Corner)),
                                          .count = uint32_t(corners.size())}),
                  DD_OK);
        // Once a draw has used the texture, the driver's own record of the surface must no longer
        // say that the units hold old texels.
        EXPECT_FALSE(reinterpret_cast<const CSurface*>(surfaces[1]->Local()->lpGbl->dwReserved1)->viewFlags &
                     kUnitsStale);
        ASSERT_EQ(surfaces[1]->Fill({0, 0, kSide, kSide}, 0xFF00FF00), DD_OK);
        commands = {};
        commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)});
      }
    }
    // The surfaces belong to this round of the loop and have to go before End. The context that
    // draws to them has already ended with its block.
    surfaces.clear();
    End();
  }
}

// The 3D engine isn't told how high its targets are, and finds the first 32 columns of low textures only. Programs that
// name a wider one all the same change nobody's memory.
TEST_F(Direct3dScenes, KeepOffLowTextures) {
  Start();
  constexpr LONG kTextureHeight = 16;
  const Surface target = Target(32, 32);
  // The wide texture is passed over silently: the call still returns DD_OK, yet all of its 0x1234
  // pixels stay, even those in the first 32 columns. The narrow one turns white, which is 0xFFFF
  // in this format.
  for (const LONG width : {32, 128}) {
    Surface texture =
        Texture({.width = DWORD(width), .height = kTextureHeight, .format = kR5G6B5, .caps = DDSCAPS_LOCALVIDMEM});
    const std::vector<uint32_t> pixels(width * kTextureHeight, 0x1234), drawn(width * kTextureHeight, 0xFFFF);
    ASSERT_TRUE(target && texture && texture->Write(pixels));
    {
      // The context opens with an ordinary target; the texture becomes one only by a command
      // within the call.
      host::D3dContext context(*directDraw, *target);
      host::D3dCommands commands = Initial(32);
      commands.Add(D3DDP2OP_SETRENDERTARGET, D3DHAL_DP2SETRENDERTARGET{NameOf(*texture), 0})
          .Viewport(0, 0, width, kTextureHeight)
          .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 2});
      const auto corners = Square({0, 0, width, kTextureHeight}, 0xFFFFFFFF);
      ASSERT_EQ(context.Send(commands, {.data = corners.data(), .bytes = sizeof(corners), .count = corners.size()}),
                DD_OK);
    }
    EXPECT_EQ(texture->Read(), width == 32 ? drawn : pixels) << width;
    texture.reset();
  }
}

// Films have other rows before their first one, and get their last column a second time, for filters.
TEST_F(Direct3dScenes, KeepFilmsInTexturesToThemselves) {
  Start();
  constexpr LONG kSide = 64, kOtherSide = 128;
  const Surface film = Texture({.width = kSide, .height = kSide, .format = host::CodedFormat(FourCC("NV12"))});
  ASSERT_TRUE(film);
  std::vector<Surface> others;
  const std::vector<uint32_t> pixels(kOtherSide * kOtherSide, 0x12345678);
  for (uint32_t i = 0; i < 8; ++i) {
    others.push_back(Texture({.width = kOtherSide, .height = kOtherSide, .format = kA8R8G8B8}));
    ASSERT_TRUE(others.back() && others.back()->Write(pixels));
  }
  // The test itself writes nothing between lock and unlock. Whatever happens to the film then must
  // leave the pattern in the eight textures that were made after it.
  for (uint32_t i = 0; i < 2; ++i) {
    host::DrawSurface::Pixels data;
    ASSERT_EQ(film->Lock(data), DD_OK);
    ASSERT_EQ(film->Unlock(), DD_OK);
  }
  for (const Surface& other : others) EXPECT_TRUE(other->Read() == pixels);
}

// Levels have no room for the colours that follow a film's brightness: they would lie in somebody else's memory.
TEST_F(Direct3dScenes, HaveNoFilmsWithPlanesInLevels) {
  Start();
  constexpr LONG kSide = 256, kOtherSide = 64;
  const std::vector<uint32_t> pixels(kOtherSide * kOtherSide, 0x12345678);
  // A cube with one level and a plain texture with two both have further images behind the first
  // one.
  for (const DWORD code : {FourCC("YV12"), FourCC("NV12")})
    for (const bool isCube : {false, true}) {
      const Surface film = Texture({.width = kSide,
                                    .height = kSide,
                                    .format = host::CodedFormat(code),
                                    .caps2 = isCube * DWORD{DDSCAPS2_CUBEMAP},
                                    .levels = isCube ? 1u : 2u});
      std::vector<Surface> others;
      for (uint32_t i = 0; i < 16; ++i) {
        others.push_back(Texture({.width = kOtherSide, .height = kOtherSide, .format = kA8R8G8B8}));
        ASSERT_TRUE(others.back() && others.back()->Write(pixels));
      }
      // No film at all is a good result too. If there is a cube, the film goes to its last face:
      // Back(0) is the second of six, so Back(4) is the sixth.
      if (film) WriteFilm(isCube ? film->Back(4) : *film, [](LONG, LONG) { return Yuv{}; });
      for (const Surface& other : others) EXPECT_TRUE(other->Read() == pixels) << std::hex << code << ", " << isCube;
    }
}

// Some programs call textures mipmapped that have one level.
TEST_F(Direct3dScenes, ShowFilmsOfASingleLevel) {
  Start();
  constexpr LONG kSide = 64;
  const Surface target = Target(kSide, kSide);
  ASSERT_TRUE(target);
  for (const DWORD code : {FourCC("YV12"), FourCC("NV12")}) {
    std::vector<uint32_t> plain;
    // The round without the flag comes first, as its picture is what the other one is compared
    // with.
    for (const DWORD mipmapped : {DWORD{0}, DWORD{DDSCAPS_MIPMAP}}) {
      const Surface film =
          Texture({.width = kSide, .height = kSide, .format = host::CodedFormat(code), .caps = mipmapped});
      ASSERT_TRUE(film) << std::hex << code;
      // Brightness runs from 40 to 166 across, the colours from 60 to 123 and from 200 down to 137
      // by rows. All stay within a byte, and a plane read from a wrong place or with a wrong pitch
      // changes the picture.
      WriteFilm(*film, [](LONG x, LONG y) { return Yuv{40 + 2 * x, 60 + y, 200 - y}; });
      // Without this, the picture of the first round could pass for that of the second.
      ASSERT_EQ(target->Fill({0, 0, kSide, kSide}, 0), DD_OK);
      EXPECT_EQ(target->Blt({0, 0, kSide, kSide}, *film, {0, 0, kSide, kSide}), DD_OK);
      if (mipmapped) EXPECT_TRUE(target->Read() == plain) << std::hex << code;
      else plain = target->Read();
    }
  }
}

// The corners of triangles are drawn as large points, which know no projected coordinates. Behind them single pixels
// and whole triangles do.
TEST_F(Direct3dScenes, DivideCoordinatesAfterPoints) {
  Start();
  constexpr LONG kSide = 16;
  const Surface target = Target(kSide, kSide), texture = Target(kSide, kSide, kA8R8G8B8, DDSCAPS_TEXTURE);
  ASSERT_TRUE(target && texture);
  ASSERT_TRUE(texture->Fill({0, 0, 8, kSide}, 0xFF00FF00) == DD_OK &&
              texture->Fill({8, 0, kSide, kSide}, 0xFFFF0000) == DD_OK);
  // Divided by q, u is 0.4 and falls on texel 6 of 16, in the green half; undivided, 0.8 falls on
  // texel 12, in the red one.
  struct Placed {
    float x, y, z, w, u, v, r, q;
  } corners[] = {{0, 0, 0, 1, 0.8f, 0, 0, 2}, {32, 0, 0, 1, 0.8f, 0, 0, 2}, {0, 32, 0, 1, 0.8f, 0, 0, 2}};
  host::D3dContext context(*directDraw, *target);
  host::D3dCommands commands = Initial(kSide);
  // The 2 in the upper bits means four floats in the first set of coordinates, so that q comes
  // along.
  commands.Add(D3DDP2OP_SETVERTEXSHADERDECL,
               D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZRHW | 1 << D3DFVF_TEXCOUNT_SHIFT | 2 << 16});
  commands.Stage(0, D3DTSS_TEXTUREMAP, NameOf(*texture))
      .Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE)
      .Stage(0, D3DTSS_TEXTURETRANSFORMFLAGS, D3DTTFF_COUNT4 | D3DTTFF_PROJECTED);
  // A round with -1 only leaves the engine set for large points. The others look at one pixel on
  // the diagonal: 0 is where the first corner lies, 5 is inside the solid triangle, at index 17 *
  // 5 = 85.
  constexpr struct {
    DWORD fill;
    float size;
    LONG seen;
  } kDraws[] = {{D3DFILL_POINT, 4, -1}, {D3DFILL_POINT, 1, 0}, {D3DFILL_POINT, 4, -1}, {D3DFILL_SOLID, 4, 5}};
  for (const auto& draw : kDraws) {
    SCOPED_TRACE(draw.seen);
    commands.Render(D3DRS_FILLMODE, draw.fill).RenderFloat(D3DRS_POINTSIZE, draw.size);
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Placed)})
        .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    ASSERT_EQ(context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 3}), DD_OK);
    if (draw.seen >= 0) {
      EXPECT_EQ(target->Read()[(kSide + 1) * draw.seen], 0xFF00FF00);
    }
    // The next batch has just the fill mode, the size and the stream. All else stays in the
    // context, so that each draw starts from what the one before it left.
    commands = {};
  }
}

// The engine leaves out points by their middle, so its limits lie half of the largest one outside of the picture.
TEST_F(Direct3dScenes, KeepPointsOfWhichAPartIsSeen) {
  constexpr float kWidth = 32, kHeight = 24, kSize = 16, kHalf = kSize / 2;
  Start();
  const Surface target = Target(kWidth, kHeight);
  ASSERT_TRUE(target);
  host::D3dContext context(*directDraw, *target);
  constexpr struct { float x, y, z; DWORD colour; } kMiddle = {0, 0, 0.5f, 0xFF0000};
  host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
  commands.Viewport(0, 0, kWidth, kHeight).RenderFloat(D3DRS_POINTSIZE_MAX, kSize).Render(D3DRS_LIGHTING, 0);
  commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZ | D3DFVF_DIFFUSE});
  commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(kMiddle)});
  commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_POINTLIST, 0, 1});
  // The trace starts before the call and is taken after the board has run, so that it holds what
  // the draw writes.
  session->board.StartTrace();
  ASSERT_EQ(context.Send(commands, {.data = &kMiddle, .bytes = sizeof(kMiddle), .count = 1}), DD_OK);
  session->board.Run();
  uint32_t limits[2] = {};
  // The subtraction is unsigned: registers below the pair wrap to large numbers, and one
  // comparison picks the two. The last write of each counts.
  for (const host::RegisterWrite& write : session->board.TakeTrace())
    if (write.index - kPktGuardBand < 2u) limits[write.index - kPktGuardBand] = write.value;
  // Two limits share a register, each as the upper half of a float. For the width, -8 is
  // 0xC1000000 and 40 is 0x42200000, which makes 0x4220C100. The halves that are dropped are zero
  // here, so nothing is rounded.
  const auto halves = [](float low, float high) {
    return std::bit_cast<uint32_t>(low) >> 16 | (std::bit_cast<uint32_t>(high) & 0xFFFF0000);
  };
  EXPECT_EQ(limits[0], halves(-kHalf, kWidth + kHalf));
  // For the height the larger limit comes first: 32 and -8 make 0xC1004200.
  EXPECT_EQ(limits[1], halves(kHeight + kHalf, -kHalf));
}

// Programs on two heads draw in turn with the desktops. Meanwhile the second head gets other modes, or goes away for a
// while.
TEST_F(Direct3dScenes, GoOnWhileTheOtherHeadChanges) {
  constexpr uint32_t kCells = 8, kCell = 8, kSide = kCells * kCell;
  // One application with its own DirectDraw, target and context. It keeps the colour that each
  // cell should have, so Check covers all draws since its start. Members are destroyed from the
  // last to the first: the context before its target, and both before directDraw, so their order
  // matters.
  struct Program {
    Program(host::Display& display, host::Process& process) : directDraw(display, process) {
      target = directDraw.Create({.width = kSide,
                                  .height = kSide,
                                  .format = kA8R8G8B8,
                                  .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE | DDSCAPS_LOCALVIDMEM});
      if (!target || target->Fill({0, 0, kSide, kSide}, 0) != DD_OK) return;
      context.emplace(directDraw, *target);
      // The scene stays open from here on, over all steps. A constructor can't return an error, so
      // isFine stays false if anything up to here fails.
      if (context->IsOpen()) isFine = context->Send(Initial(kSide).Scene(true)) == DD_OK;
    }
    void Draw(uint32_t cell, DWORD colour) {
      const LONG x = cell % kCells * kCell, y = cell / kCells * kCell;
      const auto square = Square({x, y, x + LONG(kCell), y + LONG(kCell)}, colour);
      host::D3dCommands commands;
      commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)});
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 2});
      EXPECT_EQ(context->Send(commands, {.data = &square, .bytes = sizeof(square), .count = 6}), DD_OK);
      cells[cell] = colour;
    }
    void Check() {
      const std::vector<uint32_t> pixels = target->Read();
      uint32_t wrong = 0;
      // Pixel 593 is in row 9 and column 17; this gives 8 + 2, cell 10, which Draw has put at
      // column 16 and row 8.
      for (uint32_t i = 0; i < pixels.size(); ++i)
        wrong += pixels[i] != cells[i / kSide / kCell * kCells + i % kSide / kCell];
      EXPECT_TRUE(!pixels.empty() && !wrong) << wrong;
    }

    host::DirectDraw directDraw;
    std::shared_ptr<host::DrawSurface> target;
    std::optional<host::D3dContext> context;
    std::array<DWORD, kCells * kCells> cells = {};
    bool isFine = false;
  };
  Start({.profile = host::PlainProfile(2)});
  {
    std::optional<Program> programs[2];
    programs[0].emplace(Display(), *process);
    ASSERT_TRUE(programs[0]->isFine);
    for (uint32_t step = 0; step < 150 && !HasFailure(); ++step) {
      SCOPED_TRACE(step);
      // The second program comes back here after each change. Its head is set up anew only if it
      // was taken away, then with a mode picked at random.
      if (!programs[1]) {
        if (!session->heads[1]) {
          const bool isLarge = random() % 2;
          ASSERT_TRUE(
              session->EnableHead(1, host::Mode(isLarge ? 800 : 640, isLarge ? 600 : 480, random() % 2 ? 32 : 16)));
          ASSERT_TRUE(Display(1).EnableSurface() && Display(1).EnableDirectDraw());
        }
        programs[1].emplace(Display(1), *process);
        ASSERT_TRUE(programs[1]->isFine);
      }
      // Both programs draw in each step, and the desktop of one head behind them, so the engine
      // changes hands again and again.
      for (auto& program : programs) program->Draw(random() % (kCells * kCells), 0xFF000000 | (random() & 0xFFFFFF));
      const uint32_t head = random() % 2;
      host::Brush brush(random() & 0xFFFFFF);
      host::Canvas canvas(*Display(head).Surface());
      EXPECT_TRUE(canvas.Fill({10, 10, 90, 70}, brush));
      if (random() % 8) continue;
      // The pixels are compared before the change, as this program ends with it in any case.
      programs[1]->Check();
      const bool goesAway = random() % 2;
      // Half of the time the program ends before its head changes; otherwise it lives through the
      // change and ends below.
      if (random() % 2) programs[1].reset();
      if (goesAway) {
        session->DisableHead(1);
      } else {
        ASSERT_TRUE(Display(1).AssertMode(false));
        // The first program has to go on drawing while the other head has its mode switched off.
        programs[0]->Draw(random() % (kCells * kCells), 0xFF00FF00);
        ASSERT_TRUE(Display(1).AssertMode(true));
      }
      programs[1].reset();
    }
    // This closes the scene that the constructor opened. The target must then hold what all steps
    // have drawn, whatever happened to the other head.
    programs[0]->context->Send(host::D3dCommands().Scene(false));
    programs[0]->Check();
  }
}

}  // namespace

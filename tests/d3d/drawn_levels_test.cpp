// Levels and faces of textures as targets, and read by the next draw of the same call. Small levels share a block of
// memory.
#include <random>

#include "tests/d3d/application.h"
#include "tests/random.h"

namespace {

using namespace drawn;

// Levels and faces of textures are drawn and cleared as render targets, then checked by sampling
// them in the same call or by reading them back. The first test keeps the colour each part must
// have in an array and samples one part at random. The second sends random clears and draws with
// depth and stencil to one of two driver contexts and to a plain device, and compares both from
// time to time. Contents last from round to round, so an error may show later than it arose. Every
// case starts its own device, whose surfaces go before End.
class Direct3dDrawnLevels : public Direct3d {};

TEST_F(Direct3dDrawnLevels, AreReadByTheNextDraw) {
  // Both kinds of position used below have four floats, so one struct and one stride serve for
  // both.
  struct Corner { float x, y, z, w; DWORD colour; float at[3]; };
  constexpr DWORD kMore = D3DFVF_DIFFUSE | D3DFVF_TEX1 | D3DFVF_TEXCOORDSIZE(3, 0);
  constexpr float kSides[6][3] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}},
                  kMiddle[3] = {0.5f, 0.5f, 0};
  struct Case {
    uint32_t chip;
    bool isCube;
    uint32_t hasEngine;
  } const cases[] = {{0x0001, false, 1}, {0x0009, true, 1}, {0x0401, false, 1}, {0x0401, true, 1}, {0x0001, false, 0}};
  std::mt19937 random(5 + Given("SEED"));
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << test.chip << ", cube " << test.isCube << ", engine "
                                    << test.hasEngine);
    Start({.profile = host::PlainProfile(1, test.chip), .options = {{"3D.TessaryEnable", test.hasEngine}}});
    {
      constexpr uint32_t kSide = 32, kLevels = 6;
      // Six levels, from 32 down to 1, for six faces or one: 36 parts or 6. Part i is level i % 6
      // of face i / 6, so part 8 is the 8 by 8 level of face 1.
      const uint32_t all = (test.isCube ? 6 : 1) * kLevels;
      const Surface target = Target(8, 8), depth = Depth(kSide, kSide);
      const Surface texture = Texture({.width = kSide,
                                       .height = kSide,
                                       .format = kA8R8G8B8,
                                       .caps = DDSCAPS_3DDEVICE | DDSCAPS_LOCALVIDMEM,
                                       .caps2 = test.isCube ? DWORD{DDSCAPS2_CUBEMAP} : 0,
                                       .levels = kLevels});
      ASSERT_TRUE(target && depth && texture);
      const auto part = [&](uint32_t i) -> host::DrawSurface& { return i ? texture->Back(i - 1) : *texture; };
      const auto nameOf = [](host::DrawSurface& surface) { return surface.Local()->lpSurfMore->dwSurfaceHandle; };
      host::D3dContext context(*directDraw, *target);
      host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
      commands.Render(D3DRS_CULLMODE, D3DCULL_NONE).Render(D3DRS_LIGHTING, 0).Stage(0, D3DTSS_MIPFILTER, D3DTEXF_POINT);
      for (const DWORD state : {D3DTSS_COLOROP, D3DTSS_ALPHAOP}) commands.Stage(0, state, D3DTOP_SELECTARG1);
      ASSERT_EQ(context.Send(commands), DD_OK);
      // What each part must hold at the moment. It outlives the rounds, since a part that isn't
      // drawn in one has to keep its colour.
      std::vector<DWORD> colours(all);
      for (uint32_t round = 0; round < 60 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        commands.Clear();
        std::vector<Corner> corners;
        commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)});
        // A triangle over all of the target.
        const auto draw = [&](DWORD colour, const float* at, float z = 0.5f) {
          // Where the engine is on, corners come at random in clip coordinates or in pixels; where
          // it is off, in pixels.
          const bool isPlaced = test.hasEngine && random() % 2;
          // A draw without coordinates takes the texture off the stage, so the part that is being
          // drawn isn't bound for reading too.
          commands.Stage(0, D3DTSS_TEXTUREMAP, at ? nameOf(*texture) : 0);
          for (const DWORD argument : {D3DTSS_COLORARG1, D3DTSS_ALPHAARG1})
            commands.Stage(0, argument, at ? D3DTA_TEXTURE : D3DTA_DIFFUSE);
          commands.Add(D3DDP2OP_SETVERTEXSHADERDECL,
                       D3DHAL_DP2VERTEXSHADER{(isPlaced ? D3DFVF_XYZW : D3DFVF_XYZRHW) | kMore});
          // The index of the first corner is the length of the list so far, so the command must be
          // added before its corners are.
          commands.Add(D3DDP2OP_DRAWPRIMITIVE,
                       D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, uint32_t(corners.size()), 1});
          // Either triangle covers its whole target. In pixels it is (0, 0), (80, 0), (0, 80), and
          // the last centre of a 32 by 32 level adds up to 63. In clip coordinates it is (-1, 1),
          // (4, 1), (-1, -4): the far corner (1, -1) is 2 + 2 away along legs of 5.
          const float first = isPlaced ? -1 : 0, x = isPlaced ? 4 : 80, y = isPlaced ? -4 : 80;
          for (uint32_t i = 0; i < 3; ++i) {
            corners.push_back({i == 1 ? x : first, i == 2 ? y : -first, z, 1, colour, {}});
            if (at) std::copy_n(at, 3, corners.back().at);
          }
        };
        // Round 0 draws every part once, from the last to the first, so all colours are known
        // before one is compared. Later rounds draw 1 to 4 parts at random; if one comes up twice,
        // its last colour counts.
        for (uint32_t k = round ? 1 + random() % 4 : all; k--;) {
          const uint32_t i = round ? random() % all : k, side = kSide >> i % kLevels;
          const bool hasDepth = random() % 2;
          colours[i] = 0xFF000000 | random();
          // The one depth surface is 32 by 32, as large as the first level, and the smaller levels
          // use it as well.
          commands.Add(D3DDP2OP_SETRENDERTARGET,
                       D3DHAL_DP2SETRENDERTARGET{nameOf(part(i)), hasDepth ? nameOf(*depth) : 0});
          commands.Viewport(0, 0, side, side)
              .Render(D3DRS_ZENABLE, hasDepth)
              .Render(D3DRS_ZFUNC, D3DCMP_LESS)
              .Render(D3DRS_ZWRITEENABLE, 1);
          // One time in four the clear itself gives the colour, with depth 0, and the draw at 0.75
          // fails because it isn't less. Otherwise the clear has a random colour and depth 1: the
          // draw at 0.5 passes and is stored, and the one at 0.75 fails against it.
          const bool isCleared = random() % 4 == 0;
          commands.Clear(D3DCLEAR_TARGET | (hasDepth ? D3DCLEAR_ZBUFFER : DWORD{0}), isCleared ? colours[i] : random(),
                         isCleared ? 0 : 1);
          if (!isCleared) draw(colours[i], nullptr);
          if (hasDepth) draw(random(), nullptr, 0.75f);  // behind it
        }
        // The part to read may have been drawn just before in this call or in an earlier round.
        const uint32_t i = random() % all;
        commands.Add(D3DDP2OP_SETRENDERTARGET, D3DHAL_DP2SETRENDERTARGET{nameOf(*target), 0})
            .Viewport(0, 0, 8, 8)
            .Render(D3DRS_ZENABLE, 0);
        // Equal coordinates at all corners ask for the finest level allowed, and this state makes
        // that the level of part i. It works together with the mip filter set at the start.
        commands.Stage(0, D3DTSS_MAXMIPLEVEL, i % kLevels);
        draw(0, test.isCube ? kSides[i / kLevels] : kMiddle);
        ASSERT_EQ(context.Send(commands, {.data = corners.data(),
                                          .bytes = uint32_t(corners.size() * sizeof(Corner)),
                                          .count = uint32_t(corners.size())}),
                  DD_OK);
        EXPECT_EQ(target->Read(), std::vector<uint32_t>(64, colours[i])) << "part " << i;
        // Rounds 0, 10, 20, 30, 40 and 50 also read back every part, from 1024 pixels in the first
        // level to a single one in the last.
        if (round % 10) continue;
        for (uint32_t k = 0; k < all; ++k) {
          const uint32_t pixels = (kSide >> k % kLevels) * (kSide >> k % kLevels);
          EXPECT_EQ(part(k).Read(), std::vector<uint32_t>(pixels, colours[k])) << "part " << k;
        }
      }
    }
    End();
    if (HasFailure()) return;
  }
}

// Each level has a depth surface of exactly its size, and one is shared by all, and by a target whose edges may be
// smoothed.
TEST_F(Direct3dDrawnLevels, KeepTheirDepths) {
  struct Corner { float x, y, z, w; DWORD colour; };
  struct Case {
    uint32_t chip;
    // Held by reference because the code below tells formats apart by address. A copy in each case
    // would match neither kD24S8 nor kD16.
    const DDPIXELFORMAT& format;
    uint32_t isFast, smoothing, areCopiesSoft = 0;
  } const cases[] = {{0x0001, kD24S8, 0, 0},
                     {0x0001, kD24S8, 0, 0, 1},
                     {0x0001, kD16, 1, 0x51},
                     {0x0401, kD16, 0, 0},
                     {0x0401, kD24S8, 1, 0},
                     {0x0401, kD24S8, 0, 0x51}};
  std::mt19937 random(8 + Given("SEED"));
  // Gives 0 to limit - 1, so the limit must be at least 1. The smallest side handed to it is that
  // of the last level, 32 >> 5 = 1.
  const auto below = [&random](uint32_t limit) { return uint32_t(random() % limit); };
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << test.chip << ", " << plain::NameOf(plain::FormatOf(test.format))
                                    << ", fast " << test.isFast);
    Start({.profile = host::PlainProfile(1, test.chip),
           .options = {{"3D.EnableZinit", test.isFast},
                       {"3D.EnableZCompLumbra", test.isFast},
                       {"3D.AAMode", test.smoothing},
                       {"3D.DdBlitSoft", test.areCopiesSoft}}});
    {
      constexpr uint32_t kSide = 32, kLevels = 6;
      const Surface texture = Texture({.width = kSide,
                                       .height = kSide,
                                       .format = kA8R8G8B8,
                                       .caps = DDSCAPS_3DDEVICE | DDSCAPS_LOCALVIDMEM,
                                       .levels = kLevels});
      const Surface other = Target(kSide, kSide);
      ASSERT_TRUE(texture && other);
      // Seven targets: 0 to 5 are the levels and 6 is the separate one. depths has the same
      // indices, and its last surface, 32 by 32, is the one that all targets may share.
      const auto level = [&](uint32_t i) -> host::DrawSurface& {
        return i == kLevels ? *other : i ? texture->Back(i - 1) : *texture;
      };
      const auto nameOf = [](host::DrawSurface& surface) { return surface.Local()->lpSurfMore->dwSurfaceHandle; };
      // The variable doesn't hide the namespace of the same name: before :: C++ looks for
      // namespaces and types, so plain::Store still works below.
      plain::Device plain;
      ASSERT_TRUE(plain.Add(*texture, kLevels) && plain.Add(*other));
      std::vector<Surface> depths;
      for (uint32_t i = 0; i <= kLevels; ++i) {
        depths.push_back(i < kLevels ? Depth(kSide >> i, kSide >> i, test.format) : Depth(kSide, kSide, test.format));
        ASSERT_TRUE(depths.back() && plain.Add(*depths.back()));
      }
      // Two contexts share the surfaces while one plain device stands for both. This holds as long
      // as a round sets again all that it varies: target, depth surface and viewport in each turn,
      // depth and stencil states before each draw. A state set in some rounds and relied on in
      // others would differ between the contexts.
      host::D3dContext contexts[] = {{*directDraw, *texture, depths[0].get()},
                                     {*directDraw, *texture, depths[0].get()}};
      host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
      commands.Render(D3DRS_CULLMODE, D3DCULL_NONE)
          .Render(D3DRS_ZENABLE, 1)
          .Render(D3DRS_STENCILENABLE, &test.format == &kD24S8);
      commands.Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
          .Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE)
          .Stage(0, D3DTSS_ALPHAARG1, D3DTA_DIFFUSE);
      for (host::D3dContext& context : contexts) ASSERT_EQ(context.Send(commands), DD_OK);
      plain.Send(commands);
      for (uint32_t round = 0; round < 100 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        commands.Clear();
        std::vector<Corner> corners;
        commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)});
        commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZRHW | D3DFVF_DIFFUSE});
        for (uint32_t turns = 1 + below(4); turns; --turns) {
          const uint32_t i = below(kLevels + 1), side = i == kLevels ? kSide : kSide >> i;
          // Two times in three this is the depth surface of the target's own size, otherwise the
          // shared one.
          const auto depth = [&] { return nameOf(*depths[below(3) ? i : kLevels]); };
          commands.Add(D3DDP2OP_SETRENDERTARGET, D3DHAL_DP2SETRENDERTARGET{nameOf(level(i)), depth()})
              .Viewport(0, 0, side, side);
          for (uint32_t steps = below(6); steps; --steps) {
            // One step in four the depth surface is set anew under the same target, which may swap
            // the shared one for its own.
            if (!below(4)) commands.Add(D3DDP2OP_SETDEPTHSTENCIL, D3DHAL_DP2SETDEPTHSTENCIL{depth()});
            if (!below(5)) {
              // Flags 1 to 7 are all mixes of target, depth and stencil except the empty one. The
              // depth is a sixteenth from 0 to 1.
              commands.Clear(1 + below(7), random(), below(17) / 16.0f, below(256));
              continue;
            }
            // Direct3D numbers its compare functions and these stencil operations from 1 to 8, so
            // 1 + below(8) can pick each of them and nothing else.
            commands.Render(D3DRS_ZFUNC, 1 + below(8)).Render(D3DRS_ZWRITEENABLE, below(4) != 0);
            commands.Render(D3DRS_STENCILFUNC, 1 + below(8))
                .Render(D3DRS_STENCILREF, below(4))
                .Render(D3DRS_STENCILPASS, 1 + below(8))
                .Render(D3DRS_STENCILZFAIL, 1 + below(8));
            commands.Add(D3DDP2OP_DRAWPRIMITIVE,
                         D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLESTRIP, uint32_t(corners.size()), 2});
            // The rectangle begins within the target but may run over its edge: on a side of 32 it
            // can go from 31 to 63. z is an odd number of thirty-seconds, so it stays at least
            // 1/32 away from any cleared depth, and one step of rounding can't turn that
            // comparison.
            const float left = below(side), top = below(side), right = left + 1 + below(side),
                        bottom = top + 1 + below(side), z = below(16) / 16.0f + 1 / 32.0f;
            const DWORD colour = random();
            // Upper left, upper right, lower left, lower right: the order of a strip, whose four
            // corners make the two triangles of the command above.
            for (const float y : {top, bottom})
              for (const float x : {left, right}) corners.push_back({x, y, z, 1, colour});
          }
        }
        const host::D3dVertices vertices = {.data = corners.data(),
                                            .bytes = uint32_t(corners.size() * sizeof(Corner)),
                                            .count = uint32_t(corners.size())};
        host::D3dVertices sent = vertices;
        std::shared_ptr<host::D3dBuffer> buffer;
        // A round may have no draws at all, and then there are no corners to put into a buffer.
        // The pointer is declared outside because sent refers to the buffer until the call is
        // over.
        if (!corners.empty() && below(2)) {
          buffer = directDraw->CreateBuffer({.bytes = vertices.bytes});
          ASSERT_TRUE(buffer && buffer->Write(vertices.data, vertices.bytes));
          sent = {.buffer = buffer.get(), .count = vertices.count};
        }
        ASSERT_EQ(contexts[below(2)].Send(commands, sent), DD_OK);
        // The plain device gets the same commands with the corners from memory, also when the
        // driver had them from a buffer.
        plain.Send(commands, vertices);
        if (!below(8)) {
          // The program writes depths itself.
          host::DrawSurface& depth = *depths[below(kLevels + 1)];
          // The plain image is changed first and then stored into the surface, so both sides go on
          // from the same depths. For kD16 the value is cut to 16 bits.
          for (uint32_t& pixel : plain.Of(depth).pixels) pixel = &test.format == &kD16 ? random() & 0xFFFF : random();
          ASSERT_TRUE(plain::Store(depth, plain.Of(depth)));
        }
        // Three rounds in four go on without a comparison, so several calls may pile up before the
        // surfaces are read.
        if (below(4)) continue;
        for (uint32_t i = 0; i <= kLevels; ++i) EXPECT_EQ(plain.Difference(level(i)), "") << "level " << i;
        // Depths are compared with one step allowed, colours with none.
        for (uint32_t i = 0; i <= kLevels; ++i) EXPECT_EQ(plain.Difference(*depths[i], 1), "") << "depths " << i;
      }
    }
    End();
    // The first case that fails ends the test, after its device has been closed.
    if (HasFailure()) return;
  }
}

}  // namespace

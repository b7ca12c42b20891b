// Cube textures through filters.
#include "driver/ddvideo/dd_callbacks.h"
#include "tests/d3d/application.h"
#include "tests/d3d/pixel/shader_tokens.h"

namespace {

using namespace drawn;

// Each face of a cube gets its own shade of red, and a draw over a small target shows which face,
// or which mix of two, a direction finds. One test looks at a face and at its edges through a
// linear filter, repaints faces between draws and at last destroys surfaces while one is locked.
// The other lets pixel shaders work out the direction from matrix rows in texture coordinates.
// kReds and kDirections are indexed by the number of the face, which is also the order of the
// cube's surfaces. Every board starts a device of its own.
class Direct3dCubes : public Direct3d {};

// Neighbours are 0x20 apart, far more than the tolerances below, and none is 0, the colour a
// target is cleared to.
constexpr uint32_t kReds[6] = {0x10, 0x30, 0x50, 0x70, 0x90, 0xB0};
constexpr float kDirections[6][3] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};

}  // namespace

// Between two faces a filter mixes the texels of both, also after one of them has changed.
TEST_F(Direct3dCubes, HaveNoEdgesBetweenFilteredFaces) {
  for (const uint32_t chip : {0x0001, 0x0401})
    for (const uint32_t isSmooth : {0, 1}) {
      SCOPED_TRACE(testing::Message() << std::hex << chip << ", " << isSmooth);
      Start({.profile = host::PlainProfile(1, chip), .options = {{"3D.HqCubemaps", isSmooth}}});
      {
        const Surface target = Target(8, 8), cube = Texture({.width = 32,
                                                             .height = 32,
                                                             .format = kA8R8G8B8,
                                                             .caps = DDSCAPS_LOCALVIDMEM,
                                                             .caps2 = DDSCAPS2_CUBEMAP});
        ASSERT_TRUE(target && cube);
        // Fills a face with one opaque colour. red has to fit into a byte; the largest one asked
        // for is 0xB0 + 0xF0 / 4 = 236.
        const auto paint = [&](uint32_t face, uint32_t red) {
          ASSERT_TRUE(
              (face ? cube->Back(face - 1) : *cube).Write(std::vector<uint32_t>(32 * 32, 0xFF000000 | red << 16)));
        };
        for (uint32_t face = 0; face < 6; ++face) paint(face, kReds[face]);

        struct Vertex { float x, y, z, w, direction[3]; };
        constexpr DWORD kFormat = D3DFVF_XYZRHW | D3DFVF_TEX1 | D3DFVF_TEXCOORDSIZE(3, 0);
        host::D3dContext context(*directDraw, *target);
        host::D3dCommands states = plain::InitialStates(host::Runtime::Nine);
        states.Render(D3DRS_CULLMODE, D3DCULL_NONE).Viewport(0, 0, 8, 8);
        states.Stage(0, 0, cube->Local()->lpSurfMore->dwSurfaceHandle);
        states.Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE).Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
        states.Stage(0, D3DTSS_MAGFILTER, D3DTEXF_LINEAR).Stage(0, D3DTSS_MINFILTER, D3DTEXF_LINEAR);
        states.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kFormat})
            .Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{0});
        ASSERT_EQ(context.Send(states), DD_OK);
        // All three corners carry the same direction, so every pixel asks for the same point of
        // the cube and one of them, row 3 and column 3, is enough. The legs of 31 from (-1, -1)
        // cover the 8 by 8 target.
        const auto look = [&](float x, float y, float z) {
          const Vertex corners[] = {
              {-1, -1, 0.5f, 1, {x, y, z}}, {30, -1, 0.5f, 1, {x, y, z}}, {-1, 30, 0.5f, 1, {x, y, z}}};
          host::D3dCommands draw;
          draw.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Vertex)});
          draw.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
          EXPECT_EQ(context.Send(draw, {.data = corners, .bytes = sizeof(corners), .count = 3, .format = kFormat}),
                    DD_OK);
          return static_cast<int>(target->Read()[3 * 8 + 3] >> 16 & 0xFF);
        };
        // The second value repaints face 0 after it has been sampled, and the other four change
        // with it through own / 4. Texels kept from an earlier draw would give the old red.
        for (const int own : {int(kReds[0]), 0xF0}) {
          paint(0, own);
          EXPECT_NEAR(look(1, 0, 0), own, 1);
          // Face 1 is left out: it lies opposite face 0 and shares no edge with it.
          for (const uint32_t face : {2, 3, 4, 5}) {
            const int there = kReds[face] + own / 4;
            paint(face, there);
            // The direction points exactly at the shared edge, for face 2 at (1, 1, 0). With own
            // 16, there is 84, so a mix of both faces comes near 50; without smoothing the red of
            // either face will do.
            const int seen = look(1, kDirections[face][1], kDirections[face][2]);
            if (isSmooth) EXPECT_NEAR(seen, (own + there) / 2, 4) << face;
            else EXPECT_TRUE(std::abs(seen - own) <= 1 || std::abs(seen - there) <= 1) << face << ' ' << seen;
          }
        }

        // A process ends while it writes to a face. Its first one goes before that.
        host::DrawSurface& written = cube->Back(2);
        host::DrawSurface::Pixels pixels;
        // No unlock follows, so the destroy callback below meets a surface that is still locked.
        ASSERT_EQ(written.Lock(pixels), DD_OK);
        // The callback is called directly and not through the runtime, so its data are made by
        // hand. dhpdev comes from the CSurface behind the locked surface, and all other fields
        // stay 0.
        DD_DIRECTDRAW_GLOBAL global = {};
        global.dhpdev = reinterpret_cast<DHPDEV>(
            reinterpret_cast<const CSurface*>(written.Local()->lpGbl->dwReserved1)->pdev);
        for (DD_SURFACE_LOCAL* local : {cube->Local(), written.Local()}) {
          DD_DESTROYSURFACEDATA destroyed = {&global, local, E_FAIL, nullptr};
          EXPECT_EQ(DdDestroySurface(&destroyed), DDHAL_DRIVER_HANDLED);
        }
      }
      // The inner block has closed by now, so context and surfaces have gone before the device
      // ends.
      End();
    }
}

// The rows of a matrix lie in three sets of coordinates. They say where to look, or which normal throws back the eye's
// direction. Whoever hands on the vertices makes them fit.
TEST_F(Direct3dCubes, AreReadByRowsOfMatrices) {
  using ps::c, ps::From, ps::r, ps::t, ps::To;
  // Set 0 finds a texel of the white texture, and sets 1 to 3 are the rows of the matrix.
  struct Vertex { float x, y, z, w, sets[4][4]; };
  DWORD format = D3DFVF_XYZRHW | 4 << D3DFVF_TEXCOUNT_SHIFT;
  for (DWORD i = 0; i < 4; ++i) format |= D3DFVF_TEXCOORDSIZE(4, i);
  constexpr float kEye[3] = {-4, 4, 7};  // nine long
  struct Case { uint32_t chip, hasVertexEngine; };
  for (const auto& [chip, hasVertexEngine] : {Case{0x0001, 1}, {0x0401, 1}, {0x0001, 0}}) {
    SCOPED_TRACE(testing::Message() << std::hex << chip << ", vertex engine " << hasVertexEngine);
    Start({.profile = host::PlainProfile(1, chip), .options = {{"3D.TessaryEnable", hasVertexEngine}}});
    {
      const Surface target = Target(8, 8), white = Texture({.width = 8, .height = 8, .format = kA8R8G8B8});
      const Surface cube = Texture({.width = 32, .height = 32, .format = kA8R8G8B8, .caps2 = DDSCAPS2_CUBEMAP});
      ASSERT_TRUE(target && white && cube && white->Write(std::vector<uint32_t>(64, 0xFFFFFFFF)));
      for (uint32_t face = 0; face < 6; ++face)
        ASSERT_TRUE((face ? cube->Back(face - 1) : *cube)
                        .Write(std::vector<uint32_t>(32 * 32, 0xFF000000 | kReds[face] << 16)));
      host::D3dContext context(*directDraw, *target);
      host::D3dCommands states = plain::InitialStates(host::Runtime::Nine);
      states.Render(D3DRS_CULLMODE, D3DCULL_NONE)
          .Viewport(0, 0, 8, 8)
          .Stage(0, D3DTSS_TEXTUREMAP, white->Local()->lpSurfMore->dwSurfaceHandle)
          .Stage(3, D3DTSS_TEXTUREMAP, cube->Local()->lpSurfMore->dwSurfaceHandle)
          .PixelConstants(3, std::array{kEye[0], kEye[1], kEye[2], 0.0f})
          .Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{format});
      ASSERT_EQ(context.Send(states), DD_OK);
      DWORD name = 0;
      for (const uint32_t opcode : {D3DSIO_TEXM3x3TEX, D3DSIO_TEXM3x3SPEC, D3DSIO_TEXM3x3VSPEC}) {
        ps::Shader shader;
        shader.Add(D3DSIO_TEX, To(t));
        // Two pads take the first two rows and the instruction after them the third, so they must
        // stay together in this order. The result is in t3, which is why the cube is bound to
        // stage 3.
        for (const uint32_t row : {1, 2}) shader.Add(D3DSIO_TEXM3x3PAD, To(t + row), From(t));
        shader.Add(opcode, To(t + 3), From(t));
        // This opcode takes the eye from a constant, c3, as a second source that must follow
        // before the next Add. TEXM3x3VSPEC finds it in the fourth coordinates of the rows.
        if (opcode == D3DSIO_TEXM3x3SPEC) shader.tokens.push_back(From(c + 3));
        const std::vector<uint32_t> code = shader.Add(D3DSIO_MOV, To(r), From(t + 3)).End();
        host::D3dCommands set;
        // Each shader gets a new handle. The chained call runs before the arguments of the second
        // Add are evaluated, so that one sees the raised name.
        set.Add(D3DDP2OP_CREATEPIXELSHADER, D3DHAL_DP2CREATEPIXELSHADER{++name, DWORD(4 * code.size())}, code)
            .Add(D3DDP2OP_SETPIXELSHADER, D3DHAL_DP2PIXELSHADER{name});
        ASSERT_EQ(context.Send(set), DD_OK);
        for (uint32_t face = 0; face < 6; ++face) {
          // Between the face and the eye: there it's thrown back to the face.
          float normal[3];
          // TEXM3x3TEX looks along the normal, whose length doesn't matter. For the others the sum
          // of two unit vectors lies halfway between them: for face 0 it is (5, 4, 7) / 9, and the
          // eye (-4, 4, 7) thrown back by it becomes (5, 4, 7) - (-4, 4, 7) = (9, 0, 0), which
          // points at face 0.
          for (int i = 0; i < 3; ++i)
            normal[i] = opcode == D3DSIO_TEXM3x3TEX ? 4 * kDirections[face][i] : kDirections[face][i] + kEye[i] / 9;
          Vertex corners[3] = {{0, 0, 0.5f, 1, {}}, {20, 0, 0.5f, 1, {}}, {0, 20, 0.5f, 1, {}}};
          for (Vertex& corner : corners)
            for (int row = 0; row < 3; ++row) {
              // All of the white texel counts, so only the sum of a row does.
              const float parts[] = {normal[row] - 0.75f, 0.25f, 0.5f, opcode == D3DSIO_TEXM3x3VSPEC ? kEye[row] : 0};
              std::copy_n(parts, 4, corner.sets[row + 1]);
            }
          host::D3dCommands draw;
          // Without the clear, a draw that did nothing would leave the pixels of the draw before
          // it.
          draw.Clear(D3DCLEAR_TARGET, 0)
              .Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Vertex)})
              .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
          ASSERT_EQ(context.Send(draw, {.data = corners, .bytes = sizeof(corners), .count = 3}), DD_OK);
          EXPECT_EQ(target->Read()[9] >> 16 & 0xFF, kReds[face]) << "opcode " << opcode << ", face " << face;
        }
      }
    }
    End();
  }
}

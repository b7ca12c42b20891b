// Cube textures through filters.
#include "driver/ddvideo/dd_callbacks.h"
#include "tests/d3d/application.h"

namespace {

using namespace drawn;

class Direct3dCubes : public Direct3d {};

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
        for (const int own : {int(kReds[0]), 0xF0}) {
          paint(0, own);
          EXPECT_NEAR(look(1, 0, 0), own, 1);
          for (const uint32_t face : {2, 3, 4, 5}) {
            const int there = kReds[face] + own / 4;
            paint(face, there);
            const int seen = look(1, kDirections[face][1], kDirections[face][2]);
            if (isSmooth) EXPECT_NEAR(seen, (own + there) / 2, 4) << face;
            else EXPECT_TRUE(std::abs(seen - own) <= 1 || std::abs(seen - there) <= 1) << face << ' ' << seen;
          }
        }

        // A process ends while it writes to a face. Its first one goes before that.
        host::DrawSurface& written = cube->Back(2);
        host::DrawSurface::Pixels pixels;
        ASSERT_EQ(written.Lock(pixels), DD_OK);
        DD_DIRECTDRAW_GLOBAL global = {};
        global.dhpdev = reinterpret_cast<DHPDEV>(
            reinterpret_cast<const CSurface*>(written.Local()->lpGbl->dwReserved1)->pdev);
        for (DD_SURFACE_LOCAL* local : {cube->Local(), written.Local()}) {
          DD_DESTROYSURFACEDATA destroyed = {&global, local, E_FAIL, nullptr};
          EXPECT_EQ(DdDestroySurface(&destroyed), DDHAL_DRIVER_HANDLED);
        }
      }
      End();
    }
}

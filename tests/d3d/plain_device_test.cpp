// The plain device gives pictures that anybody can work out by hand.
#include "tests/d3d/application.h"

namespace {

using namespace drawn;

class PlainDevice : public Direct3d {
 protected:
  // Lighting is off and stage 0 passes on the diffuse colour, so pixels show the vertex colour
  // unchanged. ALPHAOP needs no command, as it starts as SELECTARG1 on stage 0.
  void SetUp() override {
    Start();
    target = Target(16, 16);
    depth = Depth(16, 16);
    ASSERT_TRUE(target && depth && device.Add(*target) && device.Add(*depth));
    device.SetTarget(target.get(), depth.get());
    host::D3dCommands commands;
    commands.Viewport(0, 0, 16, 16).Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0xFF000000);
    commands.Render(D3DRS_CULLMODE, D3DCULL_NONE).Render(D3DRS_LIGHTING, 0);
    commands.Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE)
        .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
        .Stage(0, D3DTSS_ALPHAARG1, D3DTA_DIFFUSE);
    device.Send(commands);
  }
  void TearDown() override {
    // Members outlive TearDown, so the surfaces are let go by hand before End.
    target.reset();
    depth.reset();
    End();
  }
  struct Vertex { float x, y, z, w; DWORD colour; float u, v; };
  // A strip of n vertices has n - 2 triangles, so at least three are needed. Both position formats
  // in use have four floats, which lets one Vertex serve for either.
  void Draw(std::vector<Vertex> vertices, DWORD format = D3DFVF_XYZRHW) {
    host::D3dCommands commands;
    commands.Add(D3DDP2OP_SETVERTEXSHADER, D3DHAL_DP2VERTEXSHADER{format | D3DFVF_DIFFUSE | D3DFVF_TEX1});
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Vertex)});
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLESTRIP, 0, DWORD(vertices.size() - 2)});
    device.Send(commands, {.data = vertices.data(),
                           .bytes = uint32_t(vertices.size() * sizeof(Vertex)),
                           .count = uint32_t(vertices.size())});
  }
  std::vector<Vertex> Square(DWORD colour, float z = 0.5f) {
    return {{0, 0, z, 1, colour, 0, 0},
            {16, 0, z, 1, colour, 1, 0},
            {0, 16, z, 1, colour, 0, 1},
            {16, 16, z, 1, colour, 1, 1}};
  }
  uint32_t Pixel(uint32_t x, uint32_t y) { return device.Of(*target).At(x, y); }

  plain::Device device;
  Surface target, depth;
};

TEST_F(PlainDevice, DrawsTrianglesTexturesAndDepth) {
  Draw(Square(0xFF336699));
  EXPECT_EQ(Pixel(3, 12), 0xFF336699);
  host::D3dCommands commands;
  commands.Render(D3DRS_ZENABLE, 1).Render(D3DRS_ALPHABLENDENABLE, 1);
  commands.Render(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA).Render(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA);
  device.Send(commands);
  Draw(Square(0x80FFFFFF, 0.25f));
  // Alpha is 128/255, about 0.502. Red is 255 * 0.502 + 51 * 0.498 = 153, or 0x99, and alpha is
  // 128 * 0.502 + 255 * 0.498 = 191, or 0xBF.
  EXPECT_EQ(Pixel(3, 12), 0xBF99B3CC);
  EXPECT_NEAR(device.Of(*depth).At(5, 5), 0x400000, 1);
  Draw(Square(0xFFFFFFFF, 0.75f));  // behind
  EXPECT_EQ(Pixel(3, 12), 0xBF99B3CC);

  auto texture = Texture({.width = 2, .height = 2, .format = kA8R8G8B8});
  ASSERT_TRUE(texture && texture->Write({0xFF0000FF, 0xFF00FF00, 0xFFFF0000, 0xFFFFFFFF}) && device.Add(*texture));
  commands.Clear();
  commands.Render(D3DRS_ZENABLE, 0).Render(D3DRS_ALPHABLENDENABLE, 0);
  commands.Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE)
      .Stage(0, D3DTSS_TEXTUREMAP, texture->Local()->lpSurfMore->dwSurfaceHandle);
  device.Send(commands);
  Draw(Square(0xFFFFFFFF));
  EXPECT_EQ(Pixel(2, 2), 0xFF0000FF);
  EXPECT_EQ(Pixel(12, 2), 0xFF00FF00);
  EXPECT_EQ(Pixel(2, 12), 0xFFFF0000);
  device.Send(host::D3dCommands().Stage(0, D3DTSS_MAGFILTER, D3DTEXF_LINEAR));
  Draw(Square(0xFFFFFFFF));
  // Here u is 8/16, halfway between the centres of the two texels, and v is 4/16, right on the
  // upper row. Half blue and half green give 0x80 each.
  EXPECT_EQ(Pixel(8, 4), 0xFF008080);
}

TEST_F(PlainDevice, PlacesVerticesByMatricesAndCutsThem) {
  D3DMATRIX turned = {{{0, 1, 0, 0}, {-1, 0, 0, 0}, {0, 0, 1, 0}, {0.5f, 0, 0, 1}}};
  // A point (x, y) goes to (0.5 - y, x), so the tip lands at x = 1 and the base at x = 0.5, which
  // are 16 and 12 in pixels. Depth runs from -1 at the tip to 1 at the base, so the cut at 0 is
  // halfway, at pixel 14. Pixel 15 would be covered without it.
  device.Send(host::D3dCommands().Transform(D3DTRANSFORMSTATE_WORLD, turned));
  // After a quarter turn its tip points to the right, and lies before the near plane.
  Draw({{0, -0.5f, -1, 1, 0xFF112233, 0, 0}, {0.9f, 0, 1, 1, 0xFF112233, 0, 0}, {-0.9f, 0, 1, 1, 0xFF112233, 0, 0}},
       D3DFVF_XYZW);
  const auto isDrawn = [&](uint32_t x, uint32_t y) { return Pixel(x, y) == 0xFF112233; };
  EXPECT_FALSE(isDrawn(11, 8));
  EXPECT_TRUE(isDrawn(13, 8));
  EXPECT_TRUE(isDrawn(12, 3));
  EXPECT_FALSE(isDrawn(15, 8));
}

}  // namespace

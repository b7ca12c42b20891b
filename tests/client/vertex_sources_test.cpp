// One scene comes out the same by whatever road its vertices, indices and commands reach the engine.
#include <cmath>

#include "host/engine/direct3d.h"
#include "tests/client/desktop.h"

using client::Program;
using host::GlCommands;
using host::GlPrimitive;

namespace {

// Eight floats, 32 bytes: place, normal and texture coordinates. The layout in input and the
// vertex format given to Direct3D describe the same order, so a change here has to reach both.
struct Vertex { float x, y, z, normalX, normalY, normalZ, u, v; };
constexpr uint32_t kStride = sizeof(Vertex);
// On the screen already: whose engine transforms nothing gets these.
struct ScreenVertex { float x, y, z, w; uint32_t colour, highlight; float u, v; };
// OnScreen turns one kind into the other by bit_cast, and buffers, streams and lists use kStride
// for both.
static_assert(sizeof(ScreenVertex) == kStride);
using States = std::vector<std::pair<uint32_t, uint32_t>>;

// States last beyond their draw: one that brings none takes over what the draws before it have
// set, so the order of the scene is part of the picture.
struct Draw {
  const char* name;
  GlPrimitive kind;
  std::vector<Vertex> vertices;
  States states;
  uint32_t first = 0;  // in the list of all vertices
};

// Hilly ground, turned towards the light in a different way at each place.
Vertex At(float x, float y, float lift = 0) {
  // The slopes serve the normal alone, which is (-slopeX, -slopeY, 1) brought to length one. With
  // lifts of 0 to 1.5, z stays between -6.3 and -4.2, well within kNear and kFar.
  const float slopeX = 0.4f * std::cos(3 * x), slopeY = 0.3f * std::sin(4 * y),
              z = -6 + lift + 0.3f * std::sin(3 * x + y);
  const float length = std::sqrt(slopeX * slopeX + slopeY * slopeY + 1);
  return {x, y, z, -slopeX / length, -slopeY / length, 1 / length, x, 0.7f * y};
}

// Builds ten draws that lean on one another: the polygon writes the stencil's reference, the strip
// after it shows just where that was written, the fan blends over both and the triangles go on
// blending. The strip of quads then returns to plain states, which the lines and points keep.
std::vector<Draw> Scene() {
  const States kPlain = {{D3DRS_ALPHABLENDENABLE, 0}, {D3DRS_STENCILENABLE, 0}};
  const States kMark = {
      {D3DRS_STENCILENABLE, 1}, {D3DRS_STENCILFUNC, D3DCMP_ALWAYS}, {D3DRS_STENCILPASS, D3DSTENCILOP_REPLACE}};
  const States kMarked = {{D3DRS_STENCILFUNC, D3DCMP_EQUAL}, {D3DRS_STENCILPASS, D3DSTENCILOP_KEEP}};
  const States kBlended = {{D3DRS_STENCILENABLE, 0}, {D3DRS_ALPHABLENDENABLE, 1}};
  std::vector<Draw> scene;
  // The reference leads into the scene's last element and dangles once the next emplace_back moves
  // the vector's memory, so each piece has to be filled before another is added.
  auto& ground = scene.emplace_back("quads", host::kGlQuads, std::vector<Vertex>(), kPlain).vertices;
  // Four columns and three rows: i = 5 is column 1, row 1, and starts at x = -1.2, y = -0.6. Sides
  // of 1.1 at steps of 1.2 leave gaps in which the background shows.
  for (int i = 0; i < 12; ++i) {
    const float x = -2.4f + 1.2f * float(i % 4), y = -1.8f + 1.2f * float(i / 4);
    for (const Vertex& corner : {At(x, y), At(x + 1.1f, y), At(x + 1.1f, y + 1.1f), At(x, y + 1.1f)})
      ground.push_back(corner);
  }
  auto& disk = scene.emplace_back("a polygon", host::kGlPolygon, std::vector<Vertex>(), kMark).vertices;
  // Nine corners at 0.7 radians each end at 5.6, short of a full turn, so the polygon doesn't
  // overlap itself.
  for (int i = 0; i < 9; ++i)
    disk.push_back(At(-0.8f + 1.1f * std::cos(0.7f * i), 0.3f + 1.1f * std::sin(0.7f * i), 0.5f));
  auto& ribbon = scene.emplace_back("a strip", host::kGlTriangleStrip, std::vector<Vertex>(), kMarked).vertices;
  for (int i = 0; i < 15; ++i)
    ribbon.push_back(At(-2.5f + 0.33f * i, (i % 2 ? 0.5f : 0) + 0.2f * std::sin(0.8f * i), 0.9f));
  auto& fan = scene.emplace_back("a fan", host::kGlFan, std::vector<Vertex>{At(1, -0.7f, 1.4f)}, kBlended).vertices;
  // The rim's last point is at 6.3 radians, just past the full turn of 6.28, which closes the fan
  // around its centre.
  for (int i = 0; i < 10; ++i)
    fan.push_back(At(1 + 0.9f * std::cos(0.7f * i), -0.7f + 0.9f * std::sin(0.7f * i), 0.8f));
  auto& pieces = scene.emplace_back("triangles", host::kGlTriangles, std::vector<Vertex>(), States()).vertices;
  // i / 3 is the triangle and i % 3 its corner: 15 vertices make five triangles, each 0.8 wide.
  for (int i = 0; i < 15; ++i)
    pieces.push_back(At(-2.2f + 0.9f * (i / 3) + (i % 3 == 1 ? 0.8f : 0), 1 + (i % 3 == 2 ? 0.7f : 0), 1));
  auto& band = scene.emplace_back("a strip of quads", host::kGlQuadStrip, std::vector<Vertex>(), kPlain).vertices;
  for (int i = 0; i < 10; ++i) band.push_back(At(-2 + 0.8f * (i / 2), -1.5f + (i % 2 ? 0.4f : 0), 1));
  const auto curve = [](int count, float y) {
    std::vector<Vertex> points;
    for (int i = 0; i < count; ++i) points.push_back(At(-2.1f + 0.52f * i, y + 0.3f * std::sin(2.1f * i), 1.5f));
    return points;
  };
  scene.emplace_back("lines", host::kGlLines, curve(8, 0.9f), States());
  scene.emplace_back("a strip of lines", host::kGlLineStrip, curve(9, 0.1f), States());
  scene.emplace_back("a loop", host::kGlLineLoop, curve(7, -0.6f), States());
  scene.emplace_back("points", host::kGlPoints, curve(9, -1.1f), States());
  // A running sum of the vertices: the quads start at 0, the polygon at 48, the strip at 57, and
  // the points, last of all, at 132 of 141. Store finds vertices by these numbers and makes its
  // fences from them.
  for (uint32_t first = 0; Draw & draw : scene) {
    draw.first = first;
    first += draw.vertices.size();
  }
  return scene;
}

// Direct3D has neither loops nor quads.
std::vector<Vertex> Plain(const Draw& draw, DWORD* kind) {
  // Works on a copy and stores the fitting Direct3D kind in *kind. A loop becomes a strip with its
  // first vertex once more at the end, so seven vertices become eight. Polygons and fans both end
  // up as triangle fans.
  std::vector<Vertex> vertices = draw.vertices;
  switch (draw.kind) {
    case host::kGlPoints: *kind = D3DPT_POINTLIST; break;
    case host::kGlLines: *kind = D3DPT_LINELIST; break;
    case host::kGlLineLoop: vertices.push_back(vertices[0]); [[fallthrough]];
    case host::kGlLineStrip: *kind = D3DPT_LINESTRIP; break;
    case host::kGlTriangles: *kind = D3DPT_TRIANGLELIST; break;
    case host::kGlTriangleStrip: *kind = D3DPT_TRIANGLESTRIP; break;
    case host::kGlQuads:
    case host::kGlQuadStrip: {
      const bool isStrip = draw.kind == host::kGlQuadStrip;
      *kind = D3DPT_TRIANGLELIST;
      vertices.clear();
      // Each quad becomes the triangles 0, 1, 2 and 0, 2, 3. Strips name the far pair of a quad
      // the other way round, so 5 - k swaps 2 and 3 there. Ten vertices of a strip give i = 0, 2,
      // 4, 6: four quads, 24 vertices.
      for (uint32_t i = 0; i + 3 < draw.vertices.size(); i += isStrip ? 2 : 4)
        for (const uint32_t k : {0, 1, 2, 0, 2, 3})
          vertices.push_back(draw.vertices[i + (isStrip && k > 1 ? 5 - k : k)]);
      break;
    }
    default: *kind = D3DPT_TRIANGLEFAN;
  }
  return vertices;
}
// Takes the count that Plain returns, not the draw's own: the loop of seven has eight vertices by
// then and gives seven lines. Strips and fans need at least one primitive's vertices, or the
// unsigned difference wraps around.
uint32_t Primitives(DWORD kind, uint32_t vertices) {
  switch (kind) {
    case D3DPT_POINTLIST: return vertices;
    case D3DPT_LINELIST: return vertices / 2;
    case D3DPT_LINESTRIP: return vertices - 1;
    case D3DPT_TRIANGLELIST: return vertices / 3;
    default: return vertices - 2;
  }
}

// States are 32-bit words, and those that mean a float, such as the ends of the fog, carry its
// bits.
uint32_t Bits(float value) { return std::bit_cast<uint32_t>(value); }

// ---- What both interfaces are told. They look in opposite directions, and a light's direction leads to it or from it.

constexpr float kNear = 3, kFar = 9, kDeep = kFar / (kNear - kFar);
// For row vectors, with the shift in the last row. 0.96 and 0.28 are a turn about z, as their
// squares add up to 1, so normals keep their length.
constexpr D3DMATRIX kTurned = {{{0.96f, 0.28f, 0, 0}, {-0.28f, 0.96f, 0, 0}, {0, 0, 1, 0}, {0.1f, 0, 0.2f, 1}}};
constexpr D3DMATERIAL7 kMaterial = {
    {0.9f, 0.8f, 1, 1}, {0.5f, 0.6f, 0.4f, 1}, {0.7f, 0.6f, 0.5f, 1}, {0.05f, 0, 0.1f, 1}, 10};
// Sent once at the start, so a state that a draw changes has to be set again by a later draw.
// Culling is off, which keeps the winding of the pieces out of the picture.
const States kAlways = {{D3DRS_LIGHTING, 1},
                        {D3DRS_SPECULARENABLE, 1},
                        {D3DRS_LOCALVIEWER, 0},
                        {D3DRS_COLORVERTEX, 0},
                        {D3DRS_CULLMODE, D3DCULL_NONE},
                        {D3DRS_ZENABLE, 1},
                        {D3DRS_ZWRITEENABLE, 1},
                        {D3DRS_ZFUNC, D3DCMP_LESSEQUAL},
                        {D3DRS_SHADEMODE, D3DSHADE_GOURAUD},
                        {D3DRS_FOGENABLE, 1},
                        {D3DRS_FOGCOLOR, 0x6080A0},
                        {D3DRS_FOGVERTEXMODE, D3DFOG_LINEAR},
                        {D3DRS_FOGTABLEMODE, D3DFOG_NONE},
                        {D3DRS_FOGSTART, Bits(4)},
                        {D3DRS_FOGEND, Bits(7.5f)},
                        {D3DRS_STENCILREF, 5},
                        {D3DRS_STENCILMASK, 0xFF},
                        {D3DRS_STENCILWRITEMASK, 0xFF},
                        {D3DRS_STENCILFAIL, D3DSTENCILOP_KEEP},
                        {D3DRS_STENCILZFAIL, D3DSTENCILOP_KEEP},
                        {D3DRS_SRCBLEND, D3DBLEND_SRCALPHA},
                        {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA},
                        {D3DRS_DITHERENABLE, 0}};
// Alpha comes from the texture alone, so it's the texels that decide how much the blended draws
// cover.
const States kTextured = {{D3DTSS_MAGFILTER, D3DTEXF_LINEAR}, {D3DTSS_MINFILTER, D3DTEXF_LINEAR},
                          {D3DTSS_COLOROP, D3DTOP_MODULATE},  {D3DTSS_COLORARG1, D3DTA_TEXTURE},
                          {D3DTSS_COLORARG2, D3DTA_DIFFUSE},  {D3DTSS_ALPHAOP, D3DTOP_SELECTARG1},
                          {D3DTSS_ALPHAARG1, D3DTA_TEXTURE}};
constexpr uint32_t kGround = 0x203050, kTextureSide = 16;

// The direction has length one: 0.2304 + 0.1296 + 0.64. The engine's packets get it with sign 1,
// Direct3D with -1.
D3DLIGHT7 Sun(float sign) {
  D3DLIGHT7 light = {};
  light.dltType = D3DLIGHT_DIRECTIONAL;
  light.dcvDiffuse = {0.5f, 0.5f, 0.4f, 1};
  light.dcvSpecular = {0.5f, 0.4f, 0.3f, 1};
  light.dcvAmbient = {0.2f, 0.2f, 0.3f, 1};
  light.dvDirection = {0.48f * sign, 0.36f * sign, 0.8f * sign};
  return light;
}
// Leaves dvPhi at zero: the two interfaces measure the cone in different units, and each caller
// has to fill in its own.
D3DLIGHT7 Lamp() {
  D3DLIGHT7 light = {};
  light.dltType = D3DLIGHT_SPOT;
  light.dcvDiffuse = {0.9f, 0.4f, 0.2f, 1};
  light.dcvSpecular = {0.3f, 0.3f, 0.3f, 1};
  light.dvPosition = {1, 0.5f, -2};
  light.dvDirection = {-0.28f, 0, -0.96f};
  light.dvRange = 1000;
  light.dvFalloff = 3;
  light.dvAttenuation0 = 0.9f;
  light.dvAttenuation1 = 0.1f;
  return light;
}
// A board of two by two fields, eight texels a side. i = 8 gives 1 + 0, odd and opaque; i = 136,
// eight rows further down, gives 17 + 1, even and half transparent.
std::vector<uint32_t> Texels() {
  std::vector<uint32_t> texels;
  for (uint32_t i = 0; i < kTextureSide * kTextureSide; ++i)
    texels.push_back((i / 8 + i / (8 * kTextureSide)) % 2 ? 0xFFFFE0C0 : 0x8080C0FF);
  return texels;
}

// Lit by the direction alone; the colour has to pass for a number. The bytes of a colour are red, green and blue for
// one interface, blue, green and red for the other.
Vertex OnScreen(const Vertex& vertex, uint32_t width, uint32_t height) {
  // Does by hand what the projection matrix does, without the turn of kTurned. z has to be
  // negative, which makes w positive. Depth runs from 0 to 1: at z = -3 the sum z + kNear is 0,
  // and at z = -9 it's -1.5 * -6 / 9 = 1.
  const float w = -1 / vertex.z;
  // Normals from -1 to 1 give 40 to 240, within a byte. The z part is at least 129 even after the
  // 1 is taken off, so with an alpha of 0x80 the float's exponent is 1. An alpha of 0xFF would
  // make the bits a NaN, which may not survive being handled as a float.
  const auto channel = [](float normal) { return uint32_t(140 + 100 * normal); };
  const ScreenVertex shown = {
      width * (0.5f + vertex.x * w),
      height * (0.5f - 1.3f * vertex.y * w),
      kDeep * (vertex.z + kNear) * w,
      w,
      0x80000000 | channel(vertex.normalX) | channel(vertex.normalY) << 8 | channel(vertex.normalZ - 1) << 16,
      0,
      vertex.u,
      vertex.v};
  return std::bit_cast<Vertex>(shown);
}

// The driver hands on what programs have transformed, and does so vertex by vertex where the engine's own way is
// switched off.
enum class Vertices { Whole, Transformed, WithoutEngine };

// Holds one scene, and a program whose window shows it. SetUp sends the states that all pictures
// share, Picture draws the scene by whatever road it's given, and ByDirect3d draws the same scene
// through the other interface for comparison.
class ClientVertexSources : public client::ProgramDesktop, public testing::WithParamInterface<Vertices> {
 protected:
  static constexpr uint32_t kWide = 120, kHigh = 90, kTexture = 9;
  static constexpr RECTL kArea = {30, 20, 30 + kWide, 20 + kHigh};

  ClientVertexSources() : ProgramDesktop(200, 140, kArea), isTransformed(GetParam() != Vertices::Whole) {
    // Set here, ahead of SetUp and so before the program has a context.
    session.miniport.SetOption("3D.TessaryEnable", GetParam() != Vertices::WithoutEngine);
    if (!isTransformed) return;
    for (Draw& draw : scene)
      for (Vertex& vertex : draw.vertices) vertex = OnScreen(vertex, kWide, kHigh);
    // Goes behind the draw's own states and so overrides kAlways. Being part of the first draw,
    // it's repeated with each picture, for Direct3D too, and lasts for the whole scene.
    scene[0].states.insert(scene[0].states.end(), {{D3DRS_FOGENABLE, 0}, {D3DRS_LIGHTING, 0}});
  }
  void SetUp() override {
    ProgramDesktop::SetUp();
    ClientCreateContextReply reply = {};
    ASSERT_EQ(program->MakeContext(1, &reply), 0u);
    // The slot has two addresses: this one for reading by the test, and the device address for
    // commands in a Store. It's volatile because the value changes without any write that the
    // compiler can see.
    slot = reinterpret_cast<const volatile uint32_t*>(reply.slot);
    slotDevice = reply.slotDeviceAddress;
    ASSERT_EQ(program->MakeTexture(kTexture, kTextureSide, Texels()), 0u);
    // Sent a single time. Picture adds just a clear and the draws, so it counts on these states
    // staying with the context from one Send to the next.
    ASSERT_EQ(program->Send(Begin()), 0u);
  }

  GlCommands Begin() const {
    GlCommands commands;
    commands.Drawables(client::kBack, client::kDepth).Viewport(0, 0, kWide, kHigh);
    for (const auto& [state, value] : kAlways) commands.Render(state, value);
    commands.Sampler(0, kSamplerTexture, kTexture);
    for (const auto& [state, value] : kTextured) commands.Stage(0, state, value);
    commands.Matrix(host::kGlModelView, kTurned);
    // With row vectors the third row puts -z into w, as this side looks along negative z. Depth
    // becomes kDeep * (z + kNear) / -z, the same as in OnScreen.
    commands.Matrix(host::kGlProjection,
                    {{{2, 0, 0, 0}, {0, 2.6f, 0, 0}, {0, 0, kDeep, -1}, {0, 0, kDeep * kNear, 0}}});
    D3DLIGHT7 lamp = Lamp();
    // Degrees from the axis to the edge of the cone, so the lamp lights the whole half-space
    // before it.
    lamp.dvPhi = 90;
    commands.Material(kFaceFront, kMaterial).Light(0, Sun(1)).LightOn(0, true).Light(1, lamp).LightOn(1, true);
    return commands.Packet(kPacketVertexInput, 1, input);
  }
  using Road = std::function<void(GlCommands&, const Draw&)>;
  // Clears colour, depth and stencil first, so no picture depends on the one before. The road adds
  // commands for one draw at a time, after that draw's states, and everything goes out in one
  // Send.
  std::vector<uint32_t> Picture(const Road& road) {
    GlCommands commands;
    commands.Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, kGround, {0, 0, kWide, kHigh});
    for (const Draw& draw : scene) {
      for (const auto& [state, value] : draw.states) commands.Render(state, value);
      road(commands, draw);
    }
    EXPECT_EQ(program->Send(commands), 0u);
    EXPECT_EQ(program->Present(kWide, kHigh), 0u);
    const std::vector<uint32_t> pixels = Pixels(session.Pdev());
    std::vector<uint32_t> shown;
    // Cuts the window out of the desktop and drops the top byte. The window's first pixel is
    // number 20 * 200 + 30 = 4030 of the desktop.
    for (uint32_t y = 0; y < kHigh; ++y)
      for (uint32_t x = 0; x < kWide; ++x) shown.push_back(pixels[(y + kArea.top) * width + x + kArea.left] & 0xFFFFFF);
    return shown;
  }
  std::vector<uint32_t> ByDirect3d();

  // Has to stay ahead of input, whose initializer reads it; members are initialized in the order
  // of their declaration.
  const bool isTransformed;
  const ClientVertexInput input = host::GlInputOf(
      isTransformed ? host::kGlPlace4 | host::kGlOnScreen | host::kGlColour | host::kGlHighlight | host::kGlCoordinates
                    : host::kGlPlace3 | host::kGlNormal | host::kGlCoordinates);
  std::vector<Draw> scene = Scene();
  const volatile uint32_t* slot = nullptr;
  uint32_t slotDevice = 0;
};

// Any failure gives an empty vector, which Compare reports as no picture. The result has the size
// of the window, as the target is a surface of its own with nothing around it.
std::vector<uint32_t> ClientVertexSources::ByDirect3d() {
  host::Process process;
  host::DirectDraw directDraw(*session.heads[0], process);
  const auto target = directDraw.Create(
      {.width = kWide, .height = kHigh, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE | DDSCAPS_LOCALVIDMEM});
  const auto depth = directDraw.Create({.width = kWide,
                                        .height = kHigh,
                                        .format = host::DepthFormat(32, 0xFFFFFF, 8, 0xFF000000),
                                        .caps = DDSCAPS_ZBUFFER | DDSCAPS_LOCALVIDMEM});
  const auto texture = directDraw.Create({.width = kTextureSide,
                                          .height = kTextureSide,
                                          .format = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000),
                                          .caps = DDSCAPS_TEXTURE});
  if (!target || !depth || !texture || !texture->Write(Texels())) return {};
  host::D3dContext context(directDraw, *target, depth.get());
  if (!context.IsOpen()) return {};
  host::D3dCommands commands;
  commands.Scene(true)
      .Viewport(0, 0, kWide, kHigh)
      .Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, kGround);
  for (const auto& [state, value] : kAlways) commands.Render(state, value);
  commands.Stage(0, D3DTSS_TEXTUREMAP, texture->Local()->lpSurfMore->dwSurfaceHandle);
  for (const auto& [state, value] : kTextured) commands.Stage(0, state, value);
  commands.Transform(D3DTRANSFORMSTATE_WORLD, kTurned);
  // Direct3D looks along positive z, so the view turns z round and the projection takes -kDeep and
  // 1 in place of kDeep and -1. The products, and with them places and depths, equal those in
  // Begin.
  commands.Transform(D3DTS_VIEW, {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -1, 0}, {0, 0, 0, 1}}});
  commands.Transform(D3DTS_PROJECTION, {{{2, 0, 0, 0}, {0, 2.6f, 0, 0}, {0, 0, -kDeep, 1}, {0, 0, kDeep * kNear, 0}}});
  D3DLIGHT7 lamp = Lamp();
  // The whole angle of the cone in radians, twice the 90 degrees given in Begin. With dvTheta at
  // zero the light falls off as the cosine to the power of dvFalloff, as it does there.
  lamp.dvPhi = 3.14159265f;
  commands.Material(kMaterial).Light(0, Sun(-1)).LightOn(0, true).Light(1, lamp).LightOn(1, true);
  // Both formats are 32 bytes long, which matches kStride: D3DFVF_TLVERTEX is laid out like
  // ScreenVertex, the other one like Vertex.
  commands.Add(D3DDP2OP_SETVERTEXSHADERDECL,
               D3DHAL_DP2VERTEXSHADER{isTransformed ? D3DFVF_TLVERTEX : D3DFVF_XYZ | D3DFVF_NORMAL | D3DFVF_TEX1});
  // The commands name buffers by handle alone and are sent after the loop, so the buffers have to
  // be kept until then.
  std::vector<std::shared_ptr<host::D3dBuffer>> buffers;
  for (const Draw& draw : scene) {
    if (draw.kind == host::kGlPoints) continue;  // their places and sizes are others
    DWORD kind;
    std::vector<Vertex> vertices = Plain(draw, &kind);
    if (isTransformed)
      for (Vertex& vertex : vertices) {
        auto shown = std::bit_cast<ScreenVertex>(vertex);
        // Swaps red and blue and leaves alpha and green: 0x808C50A0 becomes 0x80A0508C.
        shown.colour = (shown.colour & 0xFF00FF00) | (shown.colour & 255) << 16 | (shown.colour >> 16 & 255);
        vertex = std::bit_cast<Vertex>(shown);
      }
    const auto& buffer = buffers.emplace_back(directDraw.CreateBuffer({.bytes = uint32_t(vertices.size()) * kStride}));
    if (!buffer || !buffer->Write(vertices.data(), vertices.size() * kStride)) return {};
    for (const auto& [state, value] : draw.states) commands.Render(state, value);
    commands.Add(D3DDP2OP_SETSTREAMSOURCE2, D3DHAL_DP2SETSTREAMSOURCE2{0, buffer->Handle(), 0, kStride});
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{kind, 0, Primitives(kind, vertices.size())});
  }
  if (context.Send(commands.Scene(false)) != DD_OK) return {};
  std::vector<uint32_t> pixels = target->Read();
  for (uint32_t& pixel : pixels) pixel &= 0xFFFFFF;
  return pixels;
}

// ---- Memory that programs share with the engine, or have for themselves ---------------------------------------------

// Loops are closed by whoever knows their first vertex: with indices that's the program.
GlPrimitive IndexedKind(const Draw& draw) { return draw.kind == host::kGlLineLoop ? host::kGlLineStrip : draw.kind; }
// The loop's extra index is its first vertex again; Store gets there by i % count.
uint32_t IndexCount(const Draw& draw) { return draw.vertices.size() + (draw.kind == host::kGlLineLoop); }

// All vertices in their order and then the other way round, what indices name in place of them, and commands for the
// engine.
class Store {
 public:
  // Lays out two blank vertices, the 141 of the scene, the same 141 in reverse, and then for each
  // draw its indices, commands and descriptions. The blanks make sure that a road which loses its
  // offset draws something else. Vertices in reverse do the same for indices, which can't be
  // mistaken for plain counting.
  Store(const std::vector<Draw>& scene, uint32_t slotDevice) {
    for (const Draw& draw : scene) vertices_.insert(vertices_.end(), draw.vertices.begin(), draw.vertices.end());
    std::vector<Vertex> all(kGap);
    all.insert(all.end(), vertices_.begin(), vertices_.end());
    all.insert(all.end(), vertices_.rbegin(), vertices_.rend());
    words_.resize(all.size() * kStride / 4);
    std::memcpy(words_.data(), all.data(), all.size() * kStride);
    // In bytes, (2 + 141) * 32 = 4576. Divided by the stride it's vertex 143, from which the short
    // indices count on.
    reversed_ = (kGap + vertices_.size()) * kStride;
    for (const Draw& draw : scene) {
      Places& at = places_.emplace_back();
      const uint32_t first = draw.first, count = draw.vertices.size(), end = first + count;
      // Indices of 16 bits end at a whole word.
      const uint32_t indices = IndexCount(draw), empty = indices % 2;
      // With an odd count the blank index goes first: 15 indices start two bytes into a word, and
      // their 30 bytes end at a whole one. The ends need that, as their low two bits are used for
      // something else.
      at.short_ = Here() + 2 * empty;
      std::vector<uint16_t> small(empty);
      // Short indices count from the start of the store and need no offset. The long ones below
      // count from reversed_, which has to be given with the draw. Vertex 0 is 143 + 140 = 283 for
      // the former and 140 for the latter.
      for (uint32_t i = 0; i < indices; ++i) small.push_back(reversed_ / kStride + Reversed(first + i % count));
      Add(small.data(), small.size() * 2);
      at.long_ = Here();
      for (uint32_t i = 0; i < indices; ++i) words_.push_back(Reversed(first + i % count));
      // Draws, and a store that runs once.
      for (const uint32_t gap : {kGap, 0u}) {
        (gap ? at.commands : at.offsetCommands) = Here();
        // With the gap, ranges count from the start of the store. Without it they fit an offset of
        // kVertices, which comes with the draw.
        AddRange(draw, first + gap, end + gap);
        (gap ? at.commandsEnd : at.offsetCommandsEnd) = Here() + 16;
        // Sixteen bytes, which the end noted just above already includes. They put a number of the
        // draw's own into the slot, by which the test sees that the commands have run to their
        // end.
        for (const uint32_t word : {2u, 0x21212425u, kFence + first, slotDevice}) words_.push_back(word);
      }
      // What the driver reads itself: the last 16 bytes aren't for it.
      at.described = Here();
      AddRange(draw, first, end);
      // Sixteen bytes for the four words added next, and 1 for the lowest bit. The end of commands
      // with an offset gets that bit where it's used, while the end of inline indices goes
      // without.
      at.describedEnd = Here() + 17;
      words_.resize(words_.size() + 4);
      at.inline_ = Here();
      words_.push_back(0xC7000000 | (indices - 1));
      // Here the indices follow their header at once, so the blank in front has to go and Add
      // fills up at the end instead. They count from reversed_, like the long ones.
      small.erase(small.begin(), small.begin() + empty);
      for (uint16_t& index : small) index -= reversed_ / kStride;
      Add(small.data(), small.size() * 2);
      at.inlineEnd = Here();
    }
  }

  // Offsets in bytes from the start of the store, to which a road adds the address of its buffer.
  struct Places {
    uint32_t short_, long_, commands, commandsEnd, offsetCommands, offsetCommandsEnd, described, describedEnd, inline_,
        inlineEnd;
  };
  // Goes by the draw's position in memory, so it takes an element of that very scene; a copy of a
  // draw would give a wrong place.
  const Places& Of(const std::vector<Draw>& scene, const Draw& draw) const { return places_[&draw - scene.data()]; }
  static constexpr uint32_t kGap = 2, kVertices = kGap * kStride, kFence = 0x1000;
  uint32_t Reversed() const { return reversed_; }
  const std::vector<uint32_t>& Words() const { return words_; }
  uint32_t Bytes() const { return words_.size() * 4; }

 private:
  uint32_t Here() const { return words_.size() * 4; }
  uint32_t Reversed(uint32_t index) const { return vertices_.size() - 1 - index; }
  // Rounds up to whole words; the rest of the last one stays zero from resize.
  void Add(const void* data, uint32_t bytes) {
    words_.resize(words_.size() + (bytes + 3) / 4);
    std::memcpy(words_.data() + words_.size() - (bytes + 3) / 4, data, bytes);
  }
  // The end is one past the last vertex. A loop gets its closing line as a pair of its own: with
  // first = 125 and end = 132 that's from 131 back to 125.
  void AddRange(const Draw& draw, uint32_t first, uint32_t end) {
    for (const uint32_t word : {0xCF000001, first, end}) words_.push_back(word);
    if (draw.kind == host::kGlLineLoop)
      for (const uint32_t word : {0xCB000001, end - 1, first}) words_.push_back(word);
  }

  std::vector<Vertex> vertices_;
  std::vector<uint32_t> words_;
  uint32_t reversed_;
  std::vector<Places> places_;
};

// Of lists that don't go on from one vertex to the next, which may come in two pieces.
uint32_t Middle(const Draw& draw) {
  // Division comes first, so the cut falls between whole primitives: 15 triangle vertices are cut
  // at 6, 48 of quads at 24, 8 of lines at 4. Zero means that the draw has to stay in one piece.
  const uint32_t count = draw.vertices.size();
  switch (draw.kind) {
    case host::kGlPoints: return count / 2;
    case host::kGlLines: return count / 4 * 2;
    case host::kGlTriangles: return count / 6 * 3;
    case host::kGlQuads: return count / 8 * 4;
    default: return 0;
  }
}

// Gives an empty string if each colour channel differs by no more than steps, or else the number
// of differing pixels and the first of them. The 120 is the width of this window and also of the
// desktop in ClientLists.
std::string Compare(const std::vector<uint32_t>& picture, const std::vector<uint32_t>& expected, int steps = 0) {
  if (picture.size() != expected.size()) return "no picture";
  uint32_t count = 0, first = 0;
  for (uint32_t i = 0; i < picture.size(); ++i) {
    bool isSame = true;
    for (const int shift : {0, 8, 16})
      isSame &= std::abs(int(picture[i] >> shift & 255) - int(expected[i] >> shift & 255)) <= steps;
    if (!isSame && !count++) first = i;
  }
  if (!count) return "";
  return (std::ostringstream() << count << " pixels, the first at " << first % 120 << ", " << first / 120 << ": "
                               << std::hex << picture[first] << " in place of " << expected[first])
      .str();
}
}  // namespace

// Takes the picture from vertices sent in packets as the measure. Direct3D may differ from it by
// one step a channel, while the buffers, streams and lists that follow have to match it exactly.
TEST_P(ClientVertexSources, LeadToOnePicture) {
  const Road inPackets = [this](GlCommands& commands, const Draw& draw) {
    commands.Vertices(draw.kind, input, draw.vertices.data(), draw.vertices.size());
  };
  const std::vector<uint32_t> expected = Picture(inPackets);
  // ByDirect3d leaves out the points, so they have to be missing here as well.
  const auto withoutPoints = [&](GlCommands& commands, const Draw& draw) {
    if (draw.kind != host::kGlPoints) inPackets(commands, draw);
  };
  EXPECT_EQ(Compare(Picture(withoutPoints), ByDirect3d(), 1), "");

  const Store store(scene, slotDevice);
  struct Buffer { uint32_t handle, kind, user, device; };
  std::vector<Buffer> buffers;
  for (const uint32_t kind : {uint32_t{kBufferInVideoMemory}, uint32_t{kBufferInPages}, uint32_t{kBufferOfClient}}) {
    ClientCreateBuffer request;
    request.buffer = 10 * kind;
    request.kind = kind;
    request.size = store.Bytes();
    request.choice = kind == kBufferInPages ? 2 : 1;
    if (kind == kBufferOfClient) request.address = reinterpret_cast<uint32_t>(program->process.Allocate(store.Bytes()));
    ClientCreateBufferReply reply = {};
    // Without the engine's own way the driver is expected to refuse buffers in video memory and in
    // pages. The refusal is checked, and the roads below run over whichever buffers are left.
    const bool isOffered = kind == kBufferOfClient || GetParam() != Vertices::WithoutEngine;
    ASSERT_EQ(program->Ask(request, &reply), isOffered ? 0u : uint32_t{kClientNoBuffers});
    if (!isOffered) continue;
    // Filled after the driver has made the buffer, through the address from its reply.
    std::memcpy(reinterpret_cast<void*>(reply.address), store.Words().data(), store.Bytes());
    buffers.push_back({request.buffer, kind, reply.address, reply.deviceAddress});
  }
  const auto create = [&](uint32_t stream) {
    void* data = program->process.Allocate(store.Bytes());
    std::memcpy(data, store.Words().data(), store.Bytes());
    ClientCreateStream request;
    request.stream = stream;
    request.size = store.Bytes();
    request.address = reinterpret_cast<uint32_t>(data);
    ASSERT_EQ(program->Ask(request), 0u);
    // Freed right after the request, so the draws below come out right only if the stream holds
    // data of its own.
    program->process.Free(data);
  };
  constexpr uint32_t kData = 1, kIndices = 2;
  // Both streams get the whole store; which part of it serves as vertices or as indices is up to
  // the draw.
  create(kData);
  create(kIndices);

  const auto range = [](GlCommands& commands, const Draw& draw, uint32_t source, bool isOther, uint32_t offset,
                        const std::vector<std::pair<uint32_t, uint32_t>>& ranges) {
    std::vector<ClientRange> entries;
    // An entry has two pairs of start and end: the first for video memory and streams, the second
    // for the other buffers. The pair that isn't used stays zero.
    for (const auto& [start, end] : ranges)
      entries.push_back(isOther ? ClientRange{0, 0, start, end} : ClientRange{start, end, 0, 0});
    // Vertex ranges keep a loop a loop. With indices it's drawn as a strip whose last index names
    // the first vertex again.
    const GlPrimitive kind = source == kRangeOfVertices ? draw.kind : IndexedKind(draw);
    commands.Packet(kPacketRangeDraws, 1,
                    ClientRangeDraw{source, uint32_t(4 * entries.size()), kind, 1, Store::kFence + draw.first, offset},
                    entries);
  };
  // Two ranges where the kind allows a cut, or else one: the quads with first = 0 give 0 to 24 and
  // 24 to 48.
  const auto vertices = [](const Draw& draw, uint32_t first) {
    std::vector<std::pair<uint32_t, uint32_t>> ranges;
    const uint32_t middle = Middle(draw), end = draw.vertices.size();
    if (middle) ranges.push_back({first, first + middle});
    ranges.push_back({first + middle, first + end});
    return ranges;
  };
  // Draws the whole scene by one road and compares. If that differs, it draws each piece alone, by
  // this road and in packets, to name the one at fault.
  const auto check = [&](const std::string& name, bool hasFence, const Road& road) {
    *const_cast<volatile uint32_t*>(slot) = 0;
    const std::vector<uint32_t> picture = Picture(road);
    const std::string difference = Compare(picture, expected);
    EXPECT_EQ(difference, "") << name;
    if (!difference.empty()) {
      for (const Draw& only : scene) {
        const auto one = [&](const Road& way) {
          return Picture([&](GlCommands& commands, const Draw& draw) {
            // Compares addresses, as Picture walks the same scene. A draw passed over here still
            // sends its states, so the piece that is drawn finds those it inherits.
            if (&draw == &only) way(commands, draw);
          });
        };
        const std::string part = Compare(one(road), one(inPackets));
        if (!part.empty()) ADD_FAILURE() << name << ", " << only.name << ": " << part;
      }
        }
    if (hasFence) {
      // The draws run in order, so the slot ends up with the fence of the last one, the points:
      // 0x1000 + 132.
      EXPECT_EQ(*slot, Store::kFence + scene.back().first) << name;
    }
  };

  for (const Buffer& buffer : buffers) {
    const std::string where = buffer.kind == kBufferInVideoMemory ? " in video memory"
                              : buffer.kind == kBufferInPages     ? " in pages"
                                                                  : " in own memory";
    const bool isOwn = buffer.kind == kBufferOfClient, isOther = buffer.kind != kBufferInVideoMemory;
    // Own memory goes by the program's address, the rest by the device's without its low two bits.
    // Those bits of an end say where the memory is, which works because all ends made from space
    // lie at whole words.
    const uint32_t base = isOwn ? buffer.user : buffer.device & ~3u, space = isOwn                           ? 0
                                                                             : buffer.kind == kBufferInPages ? 3
                                                                                                             : 2;
    const auto bind = [&](GlCommands& commands) {
      commands.Packet(kPacketStreams, 1, 0u, buffer.handle, kStride, ~0u);
    };
    check("ranges" + where, !isOwn, [&](GlCommands& commands, const Draw& draw) {
      // Bound again for each draw, so a road depends on nothing that an earlier one has left
      // behind.
      bind(commands);
      range(commands, draw, kRangeOfVertices, isOther, Store::kVertices, vertices(draw, draw.first));
    });
    check("short indices" + where, !isOwn, [&](GlCommands& commands, const Draw& draw) {
      bind(commands);
      const uint32_t start = base + store.Of(scene, draw).short_;
      // No offset, since these indices already count the gap and the vertices in their first
      // order.
      range(commands, draw, kRangeOfIndices16, isOther, 0, {{start, (start + 2 * IndexCount(draw)) | space}});
    });
    check("indices" + where, !isOwn, [&](GlCommands& commands, const Draw& draw) {
      bind(commands);
      const uint32_t start = base + store.Of(scene, draw).long_;
      range(commands, draw, kRangeOfIndices32, isOther, store.Reversed(),
            {{start, (start + 4 * IndexCount(draw)) | space}});
    });
    check("vertices by a stream's indices" + where, false, [&](GlCommands& commands, const Draw& draw) {
      bind(commands);
      commands.Packet(
          kPacketIndexedDraws, 1,
          ClientIndexedDraw{0, IndexCount(draw), IndexedKind(draw), kIndices, 2, store.Of(scene, draw).short_});
    });
    const auto offsetRange = [&](GlCommands& commands, GlPrimitive kind, uint32_t start, uint32_t end,
                                 uint32_t offset) {
      bind(commands);
      // The same start, end and offset go into one half or the other, as in range.
      const ClientOffsetRange first = {kind, start, end, offset, 0, 0, 0, 0},
                              second = {kind, 0, 0, 0, start, end, offset, 0};
      commands.Packet(kPacketOffsetRanges, 1, isOther ? second : first);
    };
    if (isOwn) {
      check("descriptions" + where, false, [&](GlCommands& commands, const Draw& draw) {
        const Store::Places& at = store.Of(scene, draw);
        offsetRange(commands, draw.kind, base + at.described, base + at.describedEnd, Store::kVertices);
      });
      check("indices behind their description" + where, false, [&](GlCommands& commands, const Draw& draw) {
        const Store::Places& at = store.Of(scene, draw);
        offsetRange(commands, IndexedKind(draw), base + at.inline_, base + at.inlineEnd, store.Reversed());
      });
      // The roads below have the engine run commands from the buffer and expect a fence from it,
      // which isn't done with the program's own memory.
      continue;
    }
    check("commands" + where, true, [&](GlCommands& commands, const Draw& draw) {
      bind(commands);
      const Store::Places& at = store.Of(scene, draw);
      // These ranges were stored with the gap counted in, so no offset goes along.
      const uint32_t start = base + at.commands, end = base + at.commandsEnd;
      commands.Packet(kPacketBufferRanges, 1,
                      isOther ? ClientBufferRange{draw.kind, 0, 0, start, end, 0}
                              : ClientBufferRange{draw.kind, start, end, 0, 0, 0});
    });
    check("commands with an offset" + where, true, [&](GlCommands& commands, const Draw& draw) {
      const Store::Places& at = store.Of(scene, draw);
      offsetRange(commands, draw.kind, base + at.offsetCommands, base + at.offsetCommandsEnd + 1, Store::kVertices);
    });
  }
  check("ranges of a stream", false, [&](GlCommands& commands, const Draw& draw) {
    // Here the offset belongs to the stream and the draw has none, the other way round from the
    // ranges of buffers.
    commands.Packet(kPacketStreams, 1, 0u, kData, kStride, Store::kVertices);
    range(commands, draw, kRangeOfVertices, false, 0, vertices(draw, draw.first));
  });
  check("a stream by another one's indices", false, [&](GlCommands& commands, const Draw& draw) {
    commands.Packet(kPacketStreams, 1, 0u, kData, kStride, store.Reversed());
    commands.Packet(
        kPacketIndexedDraws, 1,
        ClientIndexedDraw{0, IndexCount(draw), IndexedKind(draw), kIndices, 4, store.Of(scene, draw).long_});
  });

  // Ten draws, so the numbers of the three kinds of list can't meet. kInPlace numbers the buffers
  // under those lists as well.
  enum : uint32_t { kPlain = 100, kIndexed = 200, kInPlace = 300 };
  for (uint32_t i = 0; i < scene.size(); ++i) {
    const Draw& draw = scene[i];
    std::vector<ClientListPart> parts;
    // From 1, as a blank vertex goes in front of the draw's own below. A list that ignored the
    // start of its parts would show it.
    for (const auto& [start, end] : vertices(draw, 1)) parts.push_back({0, draw.kind, start, end});
    std::vector<Vertex> all = draw.vertices;
    all.insert(all.begin(), Vertex());  // which nobody names
    std::vector<Vertex> reversed(all.rbegin(), all.rend());
    std::vector<uint32_t> order;
    // Counts down, so the index at place p names size - 1 - p, and that element of the reversed
    // vertices is number p of the original. The parts stay as they are.
    for (uint32_t k = all.size(); k--;) order.push_back(k);
    const auto user = [&](const auto& data) {
      const uint32_t bytes = data.size() * sizeof data[0];
      void* copy = program->process.Allocate(bytes);
      std::memcpy(copy, data.data(), bytes);
      return reinterpret_cast<uint32_t>(copy);
    };
    ClientCreateList request;
    request.records = parts.size();
    request.recordAddress = user(parts);
    request.vertices = all.size();
    request.stride = kStride;
    request.vertexAddress = user(all);
    request.list = kPlain + i;
    ASSERT_EQ(program->Ask(request), 0u);
    // The same request goes on, with its records and counts; just the number, the vertices and the
    // indices change.
    request.list = kIndexed + i;
    request.vertexAddress = user(reversed);
    request.indexAddress = user(order);
    ASSERT_EQ(program->Ask(request), 0u);
    if (GetParam() == Vertices::WithoutEngine) continue;
    // Over vertices that lie in a buffer already.
    ClientCreateBuffer place;
    place.buffer = kInPlace + i;
    place.kind = kBufferInVideoMemory;
    // Enough for the largest draw: 48 vertices and the blank one take 1568 bytes.
    place.size = 4096;
    ClientCreateBufferReply reply = {};
    ASSERT_EQ(program->Ask(place, &reply), 0u);
    std::memcpy(reinterpret_cast<void*>(reply.address), all.data(), all.size() * kStride);
    request.list = kInPlace + i;
    // The indices of the list before have to go too, as the buffer holds the vertices in their
    // plain order.
    request.vertexAddress = request.indexAddress = 0;
    request.buffer = place.buffer;
    ASSERT_EQ(program->Ask(request), 0u);
  }
  for (const auto& [name, first] :
       {std::pair{"lists", kPlain}, {"lists with indices", kIndexed}, {"lists in place", kInPlace}})
    if (first != kInPlace || GetParam() != Vertices::WithoutEngine)
      check(name, false, [&](GlCommands& commands, const Draw& draw) {
        // The draw's place in the scene is the place of its list, which holds that draw's vertices
        // and parts but none of its states.
        commands.Packet(kPacketLists, 1, first + uint32_t(&draw - scene.data()), 0u);
      });
}

// Each variant goes through the whole comparison, with its own scene and its own reference
// picture.
INSTANTIATE_TEST_SUITE_P(, ClientVertexSources,
                         testing::Values(Vertices::Whole, Vertices::Transformed, Vertices::WithoutEngine));

namespace {
// The window lies wholly on this desktop, and pictures are compared over all of it, so drawing
// outside the window would show as well.
class ClientLists : public client::Desktop {
 protected:
  ClientLists() : Desktop(120, 90) {}
};
}  // namespace

// The engine counts up to 65,536 in a command.
TEST_F(ClientLists, HoldLongStrips) {
  constexpr uint32_t kVertices = 150'000, kCommand = 65'536, kRow = 200, kRows = 16;
  struct Corner { float x, y, z, w; uint32_t colour; };
  constexpr ClientVertexInput kFlat = host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour);
  // To and fro over the window. The strip goes on where a command might end, and treads on the spot between.
  std::vector<Corner> strip, moving;
  // Moves within 400 vertices of each multiple of 65,536 and stands still elsewhere. That makes
  // 400 + 800 + 800 = 2000 different vertices among the 150,000, with real triangles on both sides
  // of each place where a command may end.
  while (strip.size() < kVertices) {
    const uint32_t i = moving.size(), row = i / kRow, at = i % kRow;
    if (i < kRow * kRows && (strip.size() + kRow * 2) % kCommand < kRow * 4)
      moving.push_back({100.0f * (row % 2 ? kRow - 1 - at : at) / kRow, 80.0f * (row + i % 2) / kRows, 0.5f, 1,
                        0xFF000000 | i * 0x10204});
    // Standing still repeats the last two vertices in turn, which gives triangles without area.
    // Pauses start and end at even numbers, so the next moving vertex finds the same two before it
    // as in the short strip.
    strip.push_back(moving[moving.size() == i ? i - 2 + strip.size() % 2 : i]);
  }
  Program program(session, {10, 5, 110, 85});
  program.Open(width, height);
  const auto show = [&](const GlCommands& draws) {
    EXPECT_EQ(program.Send(GlCommands()
                               .Drawables(client::kBack, client::kDepth)
                               .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                               .Clear(D3DCLEAR_TARGET, 0, {0, 0, 100, 80})
                               .Packet(kPacketVertexInput, 1, kFlat)
                               .Append(draws)),
              0u);
    EXPECT_EQ(program.Present(100, 80), 0u);
    return Pixels(session.Pdev());
  };
  // The short strip without its pauses has to look the same and, with 2000 vertices, is far from
  // the limit.
  const std::vector<uint32_t> expected =
      show(GlCommands().Vertices(host::kGlTriangleStrip, kFlat, moving.data(), moving.size()));
  // An empty picture would equal another empty one. This pixel is at 40, 25 in the window, which
  // the sixth row of the strip covers.
  EXPECT_NE(expected[30 * width + 50] & 0xFFFFFF, 0u);

  const auto user = [&](const void* data, uint32_t bytes) {
    void* copy = program.process.Allocate(bytes);
    std::memcpy(copy, data, bytes);
    return reinterpret_cast<uint32_t>(copy);
  };
  const ClientListPart part = {0, host::kGlTriangleStrip, 0, kVertices};
  std::vector<uint32_t> order;
  // Goes down from 149,999, more than 16 bits can hold, so these indices are 32 bits wide.
  for (uint32_t i = kVertices; i--;) order.push_back(i);
  ClientCreateList request;
  request.list = 1;
  request.records = 1;
  request.recordAddress = user(&part, sizeof part);
  request.vertices = kVertices;
  request.stride = sizeof(Corner);
  request.vertexAddress = user(strip.data(), kVertices * sizeof(Corner));
  ASSERT_EQ(program.Ask(request), 0u);
  request.list = 2;
  // The first list has been made by now, and from a copy, so turning the strip round doesn't touch
  // it. Indices that count down bring back the first order.
  std::reverse(strip.begin(), strip.end());
  request.vertexAddress = user(strip.data(), kVertices * sizeof(Corner));
  request.indexAddress = user(order.data(), kVertices * 4);
  ASSERT_EQ(program.Ask(request), 0u);
  for (const uint32_t list : {1u, 2u})
    EXPECT_EQ(Compare(show(GlCommands().Packet(kPacketLists, 1, list, 0u)), expected), "") << list;
}

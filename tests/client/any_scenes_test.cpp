// Whatever a program draws, by whatever road and wherever its window lies: Direct3D's commands make the same picture.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <random>

#include "host/engine/clip.h"
#include "host/engine/direct3d.h"
#include "tests/client/program.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/shown.h"

using client::Program;
using host::GlCommands;

namespace {

// The bytes of colours are red, green and blue for one interface, blue, green and red for the other.
struct Vertex { float x, y, z, normal[3]; uint32_t colour, highlight; float u, v; };
// Describes Vertex to the OpenGL side, as kFormat does to Direct3D. Both must follow the struct's
// order and its 40 bytes: three floats of place, three of normal, two colours and two coordinates.
// A change to one needs the same change in the other two.
constexpr ClientVertexInput kInput =
    host::GlInputOf(host::kGlPlace3 | host::kGlNormal | host::kGlColour | host::kGlHighlight | host::kGlCoordinates);
constexpr DWORD kFormat = D3DFVF_XYZ | D3DFVF_NORMAL | D3DFVF_DIFFUSE | D3DFVF_SPECULAR | D3DFVF_TEX1;

// A value that is listed twice is picked twice as often.
struct Setting { uint32_t state; std::vector<uint32_t> values; };
// Values are raw words as Direct3D takes them, so the fog distances are the bits of floats:
// 0x40800000 is 4, 0x40F00000 is 7.5, 0x40000000 is 2 and the density 0x3E000000 is 0.125. Start
// and end are picked independently, so a start of 4 may meet an end of 2. Depth testing, with 0,
// 1, 1, is on in two of three picks.
const Setting kRender[] = {{D3DRS_ZENABLE, {0, 1, 1}},
                           {D3DRS_ZWRITEENABLE, {0, 1}},
                           {D3DRS_ZFUNC, {2, 4, 4, 5, 6, 7, 8}},
                           {D3DRS_CULLMODE, {1, 1, 2, 3}},
                           {D3DRS_ALPHABLENDENABLE, {0, 1}},
                           {D3DRS_SRCBLEND, {2, 5, 6, 9}},
                           {D3DRS_DESTBLEND, {1, 2, 3, 4, 5, 6}},
                           {D3DRS_COLORWRITEENABLE, {15, 15, 3, 12}},
                           {D3DRS_ALPHATESTENABLE, {0, 0, 1}},
                           {D3DRS_ALPHAFUNC, {2, 5, 7}},
                           {D3DRS_ALPHAREF, {20, 128}},
                           {D3DRS_STENCILENABLE, {0, 1}},
                           {D3DRS_STENCILFUNC, {3, 5, 6, 8, 8}},
                           {D3DRS_STENCILPASS, {1, 3, 4, 7}},
                           {D3DRS_STENCILZFAIL, {1, 3, 6}},
                           {D3DRS_STENCILFAIL, {1, 8}},
                           {D3DRS_STENCILREF, {0, 1, 200}},
                           {D3DRS_STENCILMASK, {255, 15}},
                           {D3DRS_STENCILWRITEMASK, {255, 3}},
                           {D3DRS_LIGHTING, {0, 1}},
                           {D3DRS_SPECULARENABLE, {0, 1}},
                           {D3DRS_LOCALVIEWER, {0, 1}},
                           {D3DRS_NORMALIZENORMALS, {0, 1}},
                           {D3DRS_AMBIENT, {0, 0x402010}},
                           {D3DRS_COLORVERTEX, {0, 1}},
                           {D3DRS_DIFFUSEMATERIALSOURCE, {0, 1, 2}},
                           {D3DRS_SPECULARMATERIALSOURCE, {0, 1, 2}},
                           {D3DRS_AMBIENTMATERIALSOURCE, {0, 1, 2}},
                           {D3DRS_FOGENABLE, {0, 1}},
                           {D3DRS_FOGCOLOR, {0x6080A0}},
                           {D3DRS_FOGVERTEXMODE, {1, 2, 3}},
                           {D3DRS_FOGTABLEMODE, {0, 0, 1, 2, 3}},
                           {D3DRS_FOGSTART, {0x40800000, 0}},
                           {D3DRS_FOGEND, {0x40F00000, 0x40000000}},
                           {D3DRS_FOGDENSITY, {0x3E000000}},
                           {D3DRS_DITHERENABLE, {0}}};
// These go to stage 0, the only one that scenes use. An argument of 0 is the diffuse colour, 2 the
// texture, and 0x10 inverts the diffuse colour.
const Setting kStage[] = {{D3DTSS_COLOROP, {2, 4, 5, 7, 8, 12}},
                          {D3DTSS_COLORARG1, {0, 2, 2}},
                          {D3DTSS_COLORARG2, {0, 0x10}},
                          {D3DTSS_ALPHAOP, {2, 3}},
                          {D3DTSS_ALPHAARG1, {0, 2}},
                          {D3DTSS_ALPHAARG2, {0}},
                          {D3DTSS_ADDRESSU, {1, 2, 3}},
                          {D3DTSS_MAGFILTER, {1, 2}},
                          {D3DTSS_MINFILTER, {1, 2}}};

// The ways by which vertices can reach the OpenGL side. The order matters: AnyClientScene::Add
// takes everything up to kIndexedList as a list once kPacket is dealt with. kRoads is their number
// and must stay last.
enum Road { kPacket, kList, kIndexedList, kStream, kIndices, kCommands, kRoads };
// One draw in both languages. The states are written twice, once for each interface, while kind
// and vertices are shared and Direct3dProgram::Show translates them. Colours are kept in OpenGL's
// order of bytes.
struct Draw {
  GlCommands states;
  host::D3dCommands plain;
  host::GlPrimitive kind;
  std::vector<Vertex> vertices;
  uint32_t road;
};

// Direct3D has neither loops nor quads.
std::vector<uint32_t> PlainOrder(host::GlPrimitive kind, uint32_t n) {
  // Turns a primitive of n corners into the indices of a plain list of lines or triangles. Corners
  // that don't complete a primitive are dropped, so too few give an empty list. The loops compare
  // i + 1 < n and not i < n - 1, because n is unsigned and may be 0.
  std::vector<uint32_t> order;
  const auto add = [&](std::initializer_list<uint32_t> corners) { order.insert(order.end(), corners); };
  switch (kind) {
    case host::kGlLines: for (uint32_t i = 0; i + 1 < n; i += 2) add({i, i + 1}); break;
    case host::kGlLineStrip: for (uint32_t i = 0; i + 1 < n; ++i) add({i, i + 1}); break;
    // Four corners give 0 1, 1 2, 2 3 and 3 0. A single corner gives nothing, where the remainder
    // alone would make a line from 0 to 0.
    case host::kGlLineLoop: for (uint32_t i = 0; n > 1 && i < n; ++i) add({i, (i + 1) % n}); break;
    case host::kGlTriangles: for (uint32_t i = 0; i + 2 < n; i += 3) add({i, i + 1, i + 2}); break;
    // Every second triangle of a strip has its last two corners swapped, so that all face the same
    // way and culling treats them alike: 0 1 2, then 1 3 2, then 2 3 4.
    case host::kGlTriangleStrip: for (uint32_t i = 0; i + 2 < n; ++i) add({i, i + 1 + i % 2, i + 2 - i % 2}); break;
    case host::kGlQuads: for (uint32_t i = 0; i + 3 < n; i += 4) add({i, i + 1, i + 2, i, i + 2, i + 3}); break;
    // The corners of a quad in a strip lie crosswise, so going round the first one is 0 1 3 2,
    // which splits into 0 1 3 and 0 3 2.
    case host::kGlQuadStrip: for (uint32_t i = 0; i + 3 < n; i += 2) add({i, i + 1, i + 3, i, i + 3, i + 2}); break;
    // Fans and polygons: five corners give 0 1 2, 0 2 3 and 0 3 4.
    default: for (uint32_t i = 1; i + 1 < n; ++i) add({0, i, i + 1});
  }
  return order;
}

constexpr uint32_t kSide = 16, kTexture = 9, kGround = 0x203050,
                   kAll = D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL;
// The near plane lies at 2 and the far one at 9, which makes kDeep 9 / (2 - 9), about -1.286. Both
// projections are built from these two numbers, so that the same vertex gets the same depth on
// either side.
constexpr float kNear = 2, kDeep = 9 / (kNear - 9);
constexpr D3DMATERIAL7 kMaterial = {
    {0.9f, 0.8f, 1, 1}, {0.5f, 0.6f, 0.4f, 1}, {0.7f, 0.6f, 0.5f, 1}, {0.05f, 0, 0.1f, 1}, 10};

// Direct3D wants the way the light travels, OpenGL the way towards it, hence the sign. The
// direction has a length of 1: 0.2304 + 0.1296 + 0.64.
D3DLIGHT7 Sun(float sign) {
  D3DLIGHT7 sun = {};
  sun.dltType = D3DLIGHT_DIRECTIONAL;
  sun.dcvDiffuse = sun.dcvSpecular = {0.7f, 0.6f, 0.5f, 1};
  sun.dcvAmbient = {0.2f, 0.2f, 0.3f, 1};
  sun.dvDirection = {0.48f * sign, 0.36f * sign, 0.8f * sign};
  return sun;
}

std::vector<uint32_t> Texels() {
  std::vector<uint32_t> texels;
  // Runs of five texels alternate between an opaque colour, which gets brighter along the row, and
  // one with an alpha of 0x60. That is 96, between the two references of the alpha test, 20 and
  // 128, so the choice of reference shows.
  for (uint32_t i = 0; i < kSide * kSide; ++i)
    texels.push_back((i / 5 + i / 64) % 2 ? 0xFF20C040 + 0x10300 * (i % 16) : 0x60E08020);
  return texels;
}

// Has a window, and all that scenes begin with.
class OpenGlProgram : public Program {
 public:
  // The work is in Begin because the ASSERT macros return without a value, which a constructor
  // does not allow. A failure there ends Begin, not the test that makes the program.
  OpenGlProgram(Session& session, uint32_t head, const RECTL& window) : Program(session, window, head) {
    Begin(*session.heads[head]->Surface(), window);
  }

 private:
  void Begin(const SURFOBJ& desktop, const RECTL& area) {
    // The surfaces are as large as the desktop, not the window, which may therefore have any size
    // that fits on it.
    const auto make = [&](uint32_t resource, uint32_t flags, uint32_t format) {
      return Make(resource, {.flags = flags,
                             .kind = kResourcePlain,
                             .format = format,
                             .width = uint32_t(desktop.sizlBitmap.cx),
                             .height = uint32_t(desktop.sizlBitmap.cy)});
    };
    constexpr uint32_t kR5G6B5 = 23;
    // The pixels have to match the depth of the head, which may be 16 or 32 bits.
    const uint32_t pixels = desktop.iBitmapFormat == BMF_16BPP ? kR5G6B5 : client::kA8R8G8B8;
    ASSERT_TRUE(FollowWindow());
    ASSERT_EQ(Create() | make(client::kFront, kResourceFront, pixels) | make(client::kBack, kResourceBack, pixels) |
                  make(client::kDepth, kResourceDepth, client::kD24S8) | MakeContext() |
                  MakeTexture(kTexture, kSide, Texels()),
              0u);
    const LONG wide = area.right - area.left, high = area.bottom - area.top;
    GlCommands commands;
    // Coordinates count from the corner of the window here, whereas Direct3dProgram puts the
    // window's place on the surface into its viewport.
    commands.Drawables(client::kBack, client::kDepth)
        .Viewport(0, 0, wide, high)
        .Clear(kAll, kGround, {0, 0, wide, high});
    // Its depths go from -1 to 1.
    commands.Matrix(host::kGlProjection,
                    {{{2, 0, 0, 0}, {0, 2.6f, 0, 0}, {0, 0, 2 * kDeep + 1, -1}, {0, 0, 2 * kDeep * kNear, 0}}});
    // Brings depths from -1 to 1 into the range from 0 to 1 that Direct3D uses. At z = -2 the
    // projection gives -2 / 2 = -1, which becomes 0; at z = -9 it gives 9 / 9 = 1, which stays 1.
    commands.Packet(kPacketDepthScale, 1, 0.5f, 0.5f);
    commands.Material(kFaceFront, kMaterial).Light(0, Sun(1)).LightOn(0, true).Sampler(0, kSamplerTexture, kTexture);
    ASSERT_EQ(Send(commands), 0u);
  }
};

// Draws the same on a surface of its own.
class Direct3dProgram {
 public:
  Direct3dProgram(host::Display& display, DWORD width, DWORD height, const RECTL& window)
      : directDraw_(display, process_) {
    Begin(width, height, window);
  }

  // Sends the states of the draw and then its vertices, spread out by PlainOrder into a list. With
  // too few vertices only the states go, since later draws build upon them.
  void Show(const Draw& draw) {
    host::D3dCommands commands = draw.plain;
    std::vector<Vertex> vertices;
    for (const uint32_t i : PlainOrder(draw.kind, draw.vertices.size())) {
      Vertex vertex = draw.vertices[i];
      // Swaps red and blue and leaves alpha and green: 0x11223344 becomes 0x11443322.
      for (uint32_t* colour : {&vertex.colour, &vertex.highlight})
        *colour = (*colour & 0xFF00FF00) | (*colour & 255) << 16 | (*colour >> 16 & 255);
      vertices.push_back(vertex);
    }
    if (!vertices.empty()) {
      // Each draw gets a buffer of its own, which buffers_ keeps until the program ends, so no
      // later draw writes over vertices that were handed out.
      const auto& buffer =
          buffers_.emplace_back(directDraw_.CreateBuffer({.bytes = uint32_t(vertices.size() * sizeof(Vertex))}));
      ASSERT_TRUE(buffer && buffer->Write(vertices.data(), vertices.size() * sizeof(Vertex)));
      // Relies on the three kinds of lines coming first in GlPrimitive.
      const bool isLine = draw.kind <= host::kGlLineLoop;
      commands.Add(D3DDP2OP_SETSTREAMSOURCE2, D3DHAL_DP2SETSTREAMSOURCE2{0, buffer->Handle(), 0, sizeof(Vertex)});
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{DWORD{isLine ? D3DPT_LINELIST : D3DPT_TRIANGLELIST},
                                                                   0, DWORD(vertices.size() / (isLine ? 2 : 3))});
    }
    // A draw without states and with too few vertices leaves nothing to send, which counts as
    // success.
    EXPECT_TRUE(commands.IsEmpty() || context_->Send(commands) == DD_OK);
  }
  std::vector<uint32_t> Picture() { return target_->Read(); }

 private:
  void Begin(DWORD width, DWORD height, const RECTL& window) {
    target_ = directDraw_.Create(
        {.width = width, .height = height, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE | DDSCAPS_LOCALVIDMEM});
    depth_ = directDraw_.Create({.width = width,
                                 .height = height,
                                 .format = host::DepthFormat(32, 0xFFFFFF, 8, 0xFF000000),
                                 .caps = DDSCAPS_ZBUFFER | DDSCAPS_LOCALVIDMEM});
    texture_ = directDraw_.Create({.width = kSide,
                                   .height = kSide,
                                   .format = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000),
                                   .caps = DDSCAPS_TEXTURE});
    ASSERT_TRUE(target_ && depth_ && texture_ && texture_->Write(Texels()));
    context_.emplace(directDraw_, *target_, depth_.get());
    host::D3dCommands commands;
    commands.Scene(true)
        .Viewport(window.left, window.top, window.right - window.left, window.bottom - window.top)
        .Clear(kAll, kGround);
    // Vertices lie at negative z, as OpenGL looks that way. Direct3D looks along positive z, so
    // the view turns the sign. The projection then gives 0 at a distance of 2 and 9 / 9 = 1 at 9.
    commands.Transform(D3DTS_VIEW, {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -1, 0}, {0, 0, 0, 1}}});
    commands.Transform(D3DTS_PROJECTION,
                       {{{2, 0, 0, 0}, {0, 2.6f, 0, 0}, {0, 0, -kDeep, 1}, {0, 0, kDeep * kNear, 0}}});
    commands.Material(kMaterial)
        .Light(0, Sun(-1))
        .LightOn(0, true)
        .Stage(0, D3DTSS_TEXTUREMAP, texture_->Local()->lpSurfMore->dwSurfaceHandle);
    // The vertex format is set once and stays in force; Show does not repeat it.
    ASSERT_EQ(context_->Send(commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kFormat})), DD_OK);
  }

  // The order of the members counts: directDraw_ is built with process_, and at the end the
  // context goes first, then buffers and surfaces, then what they were made from.
  host::Process process_;
  host::DirectDraw directDraw_;
  std::shared_ptr<host::DrawSurface> target_, depth_, texture_;
  std::vector<std::shared_ptr<host::D3dBuffer>> buffers_;
  std::optional<host::D3dContext> context_;
};

// Makes random scenes and feeds them to an OpenGlProgram; Direct3dProgram shows the same Draws for
// comparison. Every choice comes from the one generator, so another call of Pick anywhere changes
// all that follows it.
class AnyClientScene : public testing::TestWithParam<uint32_t> {
 protected:
  // Gives 0 to n - 1; n must not be 0.
  uint32_t Pick(uint32_t n) { return random() / 7 % n; }
  // Reaches least but stops one step of 65536 short of most.
  float Real(float least, float most) { return least + (most - least) * float(Pick(65536)) / 65536; }
  std::vector<Draw> Scene();
  void Add(GlCommands& commands, Program& program, const Draw& draw);

  // The parameter and the given seed are added, so parameter 3 with a seed of 2 repeats the
  // choices of parameter 5 with 0.
  std::minstd_rand random{(GetParam() + Given("SEED")) * 7919 + 13};
  // Lists, streams and buffers share this count, so no handle comes twice within a test, not even
  // for different programs. The first is 101, well above kTexture.
  uint32_t lastHandle = 100;
};

std::vector<Draw> AnyClientScene::Scene() {
  constexpr host::GlPrimitive kKinds[] = {host::kGlLines,     host::kGlLineStrip,     host::kGlLineLoop,
                                          host::kGlTriangles, host::kGlTriangleStrip, host::kGlFan,
                                          host::kGlQuads,     host::kGlQuadStrip,     host::kGlPolygon};
  std::vector<Draw> scene(2 + Pick(8));
  for (Draw& draw : scene) {
    const bool isFirst = &draw == &scene[0];
    // The first draw sets every state, as nothing may hang on what the two interfaces start with.
    // A later draw changes about one in three and inherits the others.
    for (const auto& [state, values] : kRender) {
      const uint32_t value = values[Pick(values.size())];
      if (!isFirst && Pick(3)) continue;
      draw.states.Render(state, value);
      draw.plain.Render(state, value);
    }
    for (const auto& [state, values] : kStage) {
      const uint32_t value = values[Pick(values.size())];
      if (!isFirst && Pick(3)) continue;
      draw.states.Stage(0, state, value);
      draw.plain.Stage(0, state, value);
    }
    // Only the cosine is scaled, so x and y are turned and stretched while z is not. Normals thus
    // lose their length, and D3DRS_NORMALIZENORMALS makes a difference. The shift in z takes
    // vertices from between -9 and -2 to between -9.5 and -1.5, past both clipping planes.
    const float angle = Real(-0.5f, 0.5f), size = Real(0.5f, 1.5f), c = size * std::cos(angle), s = std::sin(angle);
    const D3DMATRIX turned = {
        {{c, s, 0, 0}, {-s, c, 0, 0}, {0, 0, 1, 0}, {Real(-0.5f, 0.5f), 0, Real(-0.5f, 0.5f), 1}}};
    draw.states.Matrix(host::kGlModelView, turned);
    draw.plain.Transform(D3DTRANSFORMSTATE_WORLD, turned);
    draw.kind = kKinds[Pick(std::size(kKinds))];
    draw.road = Pick(kRoads);
    draw.vertices.resize(Pick(16));  // maybe too few
    // The factor 151 spreads 24 random bits over the whole word without overflow. The top byte,
    // alpha, ends at 0x96 or 150, so vertices fall on both sides of both alpha references.
    for (Vertex& v : draw.vertices)
      v = {Real(-2.5f, 2.5f),    Real(-2, 2),          Real(-9, -2), {Real(-1, 1), Real(-1, 1), Real(0.1f, 1)},
           Pick(1 << 24) * 151u, Pick(1 << 24) * 151u, Real(-2, 2),  Real(-2, 2)};
  }
  return scene;
}

// Objects such as lists and buffers are created at once, while the drawing is only collected in
// commands for the caller to send. A failed ASSERT leaves this method alone, with the states
// already added.
void AnyClientScene::Add(GlCommands& commands, Program& program, const Draw& draw) {
  commands.Append(draw.states);
  const uint32_t n = draw.vertices.size(), bytes = n * sizeof(Vertex), handle = ++lastHandle;
  // Without vertices there is nothing to put into a list or buffer, so an empty draw takes this
  // road whatever was picked.
  if (draw.road == kPacket || !n) {
    commands.Vertices(draw.kind, kInput, draw.vertices.data(), n);
    return;
  }
  commands.Packet(kPacketVertexInput, 1, kInput);
  // On the roads with indices the vertices are stored backwards and the indices run backwards too,
  // which cancels out: three vertices lie as 2 1 0 and the order 2 1 0 fetches them as 0 1 2. If
  // the indices were ignored, the picture would differ.
  const bool isTurned = draw.road == kIndexedList || draw.road == kIndices;
  std::vector<Vertex> vertices = draw.vertices;
  std::vector<uint32_t> order;
  for (uint32_t i = n; i--;) order.push_back(i);
  if (isTurned) std::reverse(vertices.begin(), vertices.end());
  // Requests carry addresses in the memory of the program's process, so data is copied there
  // first.
  const auto user = [&](const auto& data) {
    void* copy = program.process.Allocate(data.size() * sizeof data[0]);
    std::memcpy(copy, data.data(), data.size() * sizeof data[0]);
    return reinterpret_cast<uint32_t>(copy);
  };
  if (draw.road <= kIndexedList) {
    ClientCreateList list;
    list.list = handle;
    list.records = 1;
    list.recordAddress = user(std::vector<ClientListPart>{{0, draw.kind, 0, n}});
    list.vertices = n;
    list.stride = sizeof(Vertex);
    list.vertexAddress = user(vertices);
    list.indexAddress = isTurned ? user(order) : 0;
    ASSERT_EQ(program.Ask(list), 0u);
    commands.Packet(kPacketLists, 1, handle, 0u);
  } else if (draw.road == kStream) {
    ClientCreateStream stream;
    stream.stream = handle;
    stream.size = bytes;
    stream.address = user(vertices);
    ASSERT_EQ(program.Ask(stream), 0u);
    commands.Packet(kPacketStreams, 1, 0u, handle, sizeof(Vertex), 0u);
    // The range counts vertices here; on the road of indices it holds device addresses.
    commands.Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, draw.kind, 0, 0, 0},
                    ClientRange{0, n, 0, n});
  } else {
    ClientCreateBuffer buffer;
    buffer.buffer = handle;
    buffer.kind = Pick(2) ? kBufferInPages : kBufferInVideoMemory;
    // Enough for the longest draw: 15 vertices of 40 bytes are 600, and at most 16 words after
    // them make 664.
    buffer.size = 4096;
    buffer.choice = 1;
    ClientCreateBufferReply reply = {};
    ASSERT_EQ(program.Ask(buffer, &reply), 0u);
    std::memcpy(reinterpret_cast<void*>(reply.address), vertices.data(), bytes);
    // Loops are closed by the program.
    const bool isLoop = draw.kind == host::kGlLineLoop && n > 1;
    // The words for kCommands name the first vertex and the count. A loop gets a second command
    // for the line from corner n - 1 back to 0.
    std::vector<uint32_t> words = {0xCF000001, 0, n};
    if (isLoop) words.insert(words.end(), {0xCB000001, n - 1, 0});
    // With indices a loop becomes a strip that ends where it began: four corners give 3 2 1 0 3.
    // The kind sent further down changes to match.
    if (isLoop) order.push_back(order[0]);
    if (draw.road == kIndices) words = order;
    std::memcpy(reinterpret_cast<void*>(reply.address + bytes), words.data(), words.size() * 4);
    // The words lie right behind the vertices. The processor writes them through reply.address,
    // but the commands need the device's address of the same place: for three vertices it starts
    // 120 bytes in.
    const uint32_t start = reply.deviceAddress + bytes, end = start + words.size() * 4;
    commands.Packet(kPacketStreams, 1, 0u, handle, sizeof(Vertex), ~0u);
    if (draw.road == kCommands)
      commands.Packet(kPacketOffsetRanges, 1, ClientOffsetRange{draw.kind, start, end, 0, start, end, 0, 0});
    const uint32_t kind = isLoop ? host::kGlLineStrip : draw.kind;
    if (draw.road == kIndices)
      commands.Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfIndices32, 4, kind, 0, 0, 0},
                      ClientRange{start, end, start, end});
  }
}

// A type of its own, so that these tests get their own, smaller number of parameters.
class MixedScenes : public AnyClientScene {};

}  // namespace

// Draws one scene through OpenGL into a window and through Direct3D on a separate surface, then
// compares the whole screen pixel by pixel.
TEST_P(AnyClientScene, LooksLikeDirect3ds) {
  const bool is16 = Pick(2), isOlder = Pick(3) == 0;
  const uint32_t width = 160 + 8 * Pick(20), height = 120 + 4 * Pick(20);
  host::BoardProfile profile = isOlder ? host::LocalRingsProfile(2) : host::PlainProfile(2);
  profile.miniport.modes = {{width, height, 60}};
  Session session(profile);
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(width, height, is16 ? 16 : 32)) &&
              session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
  // The window may hang over any edge, and others lie above it.
  const LONG wide = 20 + Pick(width - 20), high = 20 + Pick(height - 20), left = LONG(Pick(width)) - Pick(wide),
             top = LONG(Pick(height)) - Pick(high);
  const std::vector<Draw> scene = Scene();
  {
    OpenGlProgram program(session, 0, {left, top, left + wide, top + high});
    std::vector<RECTL> above(Pick(6));
    for (RECTL& part : above) part = {LONG(Pick(width)), LONG(Pick(height)), LONG(Pick(width)), LONG(Pick(height))};
    program.window.Cover(above);
    // A window that is covered entirely would leave nothing to compare, so it is uncovered.
    if (program.window.Visible().empty()) program.window.Cover({});
    GlCommands commands;
    for (const Draw& draw : scene) Add(commands, program, draw);
    ASSERT_EQ(program.Send(commands), 0u);
    ASSERT_EQ(program.Present(wide, high), 0u);

    // The same on a surface that has room for all of the window.
    constexpr LONG kMargin = 320;
    // The widest screen is 160 + 8 * 19 = 312, and a window reaches less than its own width beyond
    // the left edge. A margin of 320 therefore holds all of it on every side, and Direct3D never
    // has to clip at the surface's edge.
    const DWORD across = width + 2 * kMargin, down = height + 2 * kMargin;
    const LONG x0 = kMargin + left, y0 = kMargin + top;
    Direct3dProgram plain(*session.heads[0], across, down, {x0, y0, x0 + wide, y0 + high});
    for (const Draw& draw : scene) plain.Show(draw);
    const std::vector<uint32_t> expected = plain.Picture(), shown = PixelsOf(session, session.Pdev()->draw2d->primary);
    // Rows of the primary surface are as long as that surface is wide, which need not be the width
    // of the screen.
    const uint32_t pitch = session.Pdev()->draw2d->primary.width;
    const std::array<std::pair<int, int>, 3> deep = {{{0, 255}, {8, 255}, {16, 255}}},
                                             flat = {{{0, 31}, {5, 63}, {11, 31}}};
    std::vector<RECTL> visible = program.window.Visible();
    uint32_t wrong = 0;
    for (LONG y = 0; y < LONG(height); ++y)
      for (LONG x = 0; x < LONG(width); ++x) {
        const bool isSeen = std::any_of(visible.begin(), visible.end(), [=](const RECTL& r) {
          return x >= r.left && x < r.right && y >= r.top && y < r.bottom;
        });
        const uint32_t pixel = shown[y * pitch + x],
                       plainPixel = isSeen ? expected[(y + kMargin) * across + x + kMargin] : 0;
        // isSeen doubles as the tolerance: in the visible window a component may be off by 1,
        // anywhere else the pixel must be exactly 0. The break counts a pixel once, however many
        // components differ.
        for (const auto& [shift, mask] : is16 ? flat : deep)
          if (std::abs(int(pixel >> shift & mask) - int(plainPixel >> shift & mask)) > isSeen) {
            ++wrong;
            break;
          }
      }
    EXPECT_LT(wrong, 4u);  // edges that run through the middle of a pixel
  }
  // Comes after the block above, so that both programs have given up what they hold before the
  // driver is unloaded and leftovers are looked for.
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

// On two heads OpenGL, Direct3D and the desktop draw, in the middle of each other's scenes or one after another.
TEST_P(MixedScenes, LookLikeThoseAlone) {
  constexpr uint32_t kWidth = 200, kHeight = 150, kHeads = 2, kDraws = 10;
  // Static, because the local struct Head binds it to references, which a local class may not do
  // with an automatic variable.
  static constexpr RECTL kWindow = {30, 20, 170, 130};
  struct Head {
    Head(Session& session, uint32_t head, uint32_t seed)
        : artist(*session.heads[head], seed),
          openGl(session, head, kWindow),
          direct3d(*session.heads[head], kWidth, kHeight, kWindow) {}
    Artist artist;
    OpenGlProgram openGl;
    Direct3dProgram direct3d;
  };
  enum Drawer { kDesktop, kOpenGl, kDirect3d, kDrawers };
  std::vector<Draw> scenes[kHeads][kDrawers];
  std::vector<uint32_t> turns;
  for (auto& scenesOfHead : scenes)
    for (std::vector<Draw>& scene : scenesOfHead) {
      while (scene.size() < kDraws) std::ranges::copy(Scene(), std::back_inserter(scene));
      // Every other draw needs all that was set before somebody else drew.
      for (uint32_t i = 1; i < kDraws; i += 2) scene[i].states = {}, scene[i].plain = {};
      // Appends the next number ten times, as the size is taken before the insertion: with 20
      // entries it is 2. A turn is thus head * kDrawers + drawer, and turn 4 means OpenGL on head
      // 1.
      turns.insert(turns.end(), kDraws, turns.size() / kDraws);
    }
  const host::BoardProfile boards[] = {host::PlainProfile(kHeads), host::PlainProfile(kHeads, 0x0401),
                                       host::LocalRingsProfile(kHeads)};
  host::BoardProfile profile = boards[Pick(std::size(boards))];
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  profile.miniport.parameters[kParameterDrawnPointer] = 1;
  const uint32_t bits[] = {Pick(2) ? 16u : 32u, Pick(2) ? 16u : 32u};
  // First those of the run in order, then those of the mixed run. Each head adds the window and
  // then Direct3D's surface, on which the message at the end relies.
  std::vector<std::vector<uint32_t>> pictures[2];
  for (const bool isMixed : {false, true}) {
    Session session(profile);
    ASSERT_TRUE(session.Load());
    for (uint32_t head = 0; head < kHeads; ++head)
      ASSERT_TRUE(session.EnableHead(head, host::Mode(kWidth, kHeight, bits[head])) &&
                  session.heads[head]->EnableSurface() && session.heads[head]->EnableDirectDraw());
    {
      std::optional<Head> heads[kHeads];
      for (uint32_t head = 0; head < kHeads; ++head) heads[head].emplace(session, head, GetParam());
      // Only the turns of different drawers change places. Each drawer still gets its own draws in
      // sequence, because drawn counts them for each turn number.
      if (isMixed) std::shuffle(turns.begin(), turns.end(), random);
      uint32_t drawn[kHeads * kDrawers] = {};
      for (const uint32_t turn : turns) {
        const uint32_t number = turn / kDrawers;
        Head& head = *heads[number];
        const Draw& draw = scenes[number][turn % kDrawers][drawn[turn]++];
        GlCommands commands;
        switch (turn % kDrawers) {
          case kDesktop:
            session.driver->DrvMovePointer(session.heads[number]->Surface(), Pick(kWidth), Pick(kHeight), nullptr);
            head.artist.Draw(2);
            break;
          case kOpenGl:
            Add(commands, head.openGl, draw);
            // Sent draw by draw, so the states have to outlast whatever the others do before the
            // next turn.
            ASSERT_EQ(head.openGl.Send(commands), 0u);
            break;
          case kDirect3d: head.direct3d.Show(draw); break;
        }
      }
      for (uint32_t head = 0; head < kHeads; ++head) {
        // Asked before Present, which puts OpenGL's picture on the same desktop.
        EXPECT_EQ(heads[head]->artist.Difference(), "");
        ASSERT_EQ(heads[head]->openGl.Present(kWindow.right - kWindow.left, kWindow.bottom - kWindow.top), 0u);
        const auto shown = host::Read(*session.heads[head]->Surface());
        std::vector<uint32_t>& window = pictures[isMixed].emplace_back();
        for (LONG y = kWindow.top; y < kWindow.bottom; ++y)
          for (LONG x = kWindow.left; x < kWindow.right; ++x) window.push_back(shown->Pixel(x, y));
        pictures[isMixed].push_back(heads[head]->direct3d.Picture());
      }
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  // The runs must agree exactly, with no tolerance, since the same driver drew both. Comparing
  // inside EXPECT_TRUE keeps the pixels out of the message.
  for (uint32_t i = 0; i < pictures[0].size(); ++i)
    EXPECT_TRUE(pictures[0][i] == pictures[1][i]) << "head " << i / 2 << (i % 2 ? ", Direct3D" : ", OpenGL");
}

INSTANTIATE_TEST_SUITE_P(, AnyClientScene, testing::Range(0u, Given("CALLS", 40)));
INSTANTIATE_TEST_SUITE_P(, MixedScenes, testing::Range(0u, Given("CALLS", 4)));

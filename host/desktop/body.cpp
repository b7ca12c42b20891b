/*
 * Draws the same textured ring twice in each frame, once through the fixed functions and once
 * through shaders, so that the two halves can be compared pixel by pixel. Start makes the
 * surfaces, the mesh and the context and hands both shaders to the driver; it has to succeed
 * before Play is called. Play joins the state common to both halves with the state of each half in
 * one batch, sends it and flips the screen. Both ways take light, fog and turning from the same
 * constants, so Differences can expect nearly equal colours.
 */
#include "host/desktop/body.h"

#include <array>
#include <cmath>
#include <numbers>

#include "host/engine/pixels.h"

namespace {

constexpr uint32_t kAround = 48, kAcross = 24;  // of the ring
constexpr float kTurn = 2 * std::numbers::pi_v<float>;
// Tells the driver the layout of Vertex: place, normal, one pair of texture coordinates. The two
// must change together.
constexpr DWORD kFormat = D3DFVF_XYZ | D3DFVF_NORMAL | D3DFVF_TEX1;
constexpr DWORD kVertexShader = 3, kPixelShader = 5;
// Also the colour that the screen is cleared to, so the far side of the ring fades into the
// background.
constexpr DWORD kFogColour = 0xFF8098B0;
// Depths from the eye. The ring reaches 1.42 from its middle at 4.2, so it lies between 2.78 and
// 5.62: partly in fog, but short of where the fog is full.
constexpr float kFogStart = 3.2f, kFogEnd = 6.5f, kDistance = 4.2f;
// Its length is 1, as 0.2304 + 0.36 + 0.4096 = 1. The vertex shader takes it as it is, so a new
// direction must keep that length.
constexpr std::array<float, 3> kToLight = {-0.48f, 0.6f, -0.64f};
constexpr std::array<float, 4> kSun = {0.95f, 0.9f, 0.8f, 1}, kShade = {0.15f, 0.16f, 0.22f, 0};

struct Vertex {
  float x, y, z, normalX, normalY, normalZ, u, v;
};

// The body turns around two axes.
D3DMATRIX World(uint32_t frame) {
  const float a = 0.5f + 0.07f * frame, b = 0.9f + 0.045f * frame;
  const float c = std::cos(a), s = std::sin(a), d = std::cos(b), t = std::sin(b);
  // The rows are perpendicular and of length 1, so the matrix turns normals without stretching
  // them.
  return {{{c, s * t, -s * d, 0}, {0, d, t, 0}, {s, -c * t, c * d, 0}, {0, 0, 0, 1}}};
}
// Vectors are rows here, so a shift stands in the last row.
constexpr D3DMATRIX kView = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, kDistance, 1}}};
// Depths from 1 to 10, in half a screen.
constexpr D3DMATRIX kProjection = {{{2.4f, 0, 0, 0}, {0, 1.6f, 0, 0}, {0, 0, 10 / 9.0f, 1}, {0, 0, -10 / 9.0f, 0}}};

// With row vectors the result applies a first, then b.
D3DMATRIX Product(const D3DMATRIX& a, const D3DMATRIX& b) {
  D3DMATRIX result = {};
  for (int r = 0; r < 4; ++r)
    for (int c = 0; c < 4; ++c)
      for (int i = 0; i < 4; ++i) result.m[r][c] += a.m[r][i] * b.m[i][c];
  return result;
}

// ---- Shaders --------------------------------------------------------------------------------------------------------

constexpr DWORD Register(DWORD file, DWORD number) { return 1u << 31 | file << D3DSP_REGTYPE_SHIFT | number; }
// The mask has a bit for each component: 15 writes all four, 7 leaves w alone.
constexpr DWORD To(DWORD file, DWORD number, DWORD mask = 15) {
  return Register(file, number) | mask << D3DSP_WRITEMASK_SHIFT;
}
// The swizzle has two bits for each component. 0xE4 is 3, 2, 1, 0 from the top, so each component
// is read from its own place.
constexpr DWORD From(DWORD file, DWORD number, DWORD swizzle = 0xE4) {
  return Register(file, number) | swizzle << D3DSP_SWIZZLE_SHIFT;
}

// Constants of the vertex shader.
enum Constant : DWORD {
  // A matrix takes one register per column: four from here for M4x4, three from kTurned for M3x3.
  // Hence the steps to 4 and 7.
  kToScreen = 0,
  kTurned = 4,
  kLightDirection = 7,
  kLightColour,
  kAmbientColour,
  kFogPlane,
  kZeros
};

constexpr DWORD kDeclare = 31;
// The normal is turned into the world, where the light's direction is given too. MAX cuts negative
// products to 0, so sides turned away from the sun keep just the ambient colour. The fog factor
// comes from the untransformed place, since kFogPlane already contains the turning and the view.
constexpr DWORD kVertexCode[] = {
    D3DVS_VERSION(1, 1),
    kDeclare, 1u << 31 | D3DDECLUSAGE_POSITION, To(D3DSPR_INPUT, 0),
    kDeclare, 1u << 31 | D3DDECLUSAGE_NORMAL, To(D3DSPR_INPUT, 1),
    kDeclare, 1u << 31 | D3DDECLUSAGE_TEXCOORD, To(D3DSPR_INPUT, 2),
    D3DSIO_M4x4, To(D3DSPR_RASTOUT, 0), From(D3DSPR_INPUT, 0), From(D3DSPR_CONST, kToScreen),
    // Light by the angle between normal and sun, and some everywhere.
    D3DSIO_M3x3, To(D3DSPR_TEMP, 0, 7), From(D3DSPR_INPUT, 1), From(D3DSPR_CONST, kTurned),
    D3DSIO_DP3, To(D3DSPR_TEMP, 1), From(D3DSPR_TEMP, 0), From(D3DSPR_CONST, kLightDirection),
    D3DSIO_MAX, To(D3DSPR_TEMP, 1), From(D3DSPR_TEMP, 1), From(D3DSPR_CONST, kZeros),
    D3DSIO_MUL, To(D3DSPR_TEMP, 1), From(D3DSPR_TEMP, 1), From(D3DSPR_CONST, kLightColour),
    D3DSIO_ADD, To(D3DSPR_ATTROUT, 0), From(D3DSPR_TEMP, 1), From(D3DSPR_CONST, kAmbientColour),
    D3DSIO_DP4, To(D3DSPR_RASTOUT, 1), From(D3DSPR_INPUT, 0), From(D3DSPR_CONST, kFogPlane),
    D3DSIO_MOV, To(D3DSPR_TEXCRDOUT, 0), From(D3DSPR_INPUT, 2),
    D3DSIO_END};
// Texture times vertex colour, as D3DTOP_MODULATE does for the other half.
constexpr DWORD kPixelCode[] = {D3DPS_VERSION(1, 1), D3DSIO_TEX, To(D3DSPR_TEXTURE, 0),
                                D3DSIO_MUL, To(D3DSPR_TEMP, 0), From(D3DSPR_TEXTURE, 0), From(D3DSPR_INPUT, 0),
                                D3DSIO_END};

}  // namespace

// ---- What is drawn --------------------------------------------------------------------------------------------------

void Body::MakeMesh() {
  std::vector<Vertex> ring;
  std::vector<uint16_t> indices;
  // Both loops include their end, so the seam has vertices of its own: the place is the same as at
  // 0, but the texture coordinates are 6 and 2 instead of 0. That makes 49 * 25 = 1225 vertices,
  // which 16-bit indices can reach.
  for (uint32_t i = 0; i <= kAround; ++i) {
    const float a = kTurn * i / kAround, ca = std::cos(a), sa = std::sin(a);
    for (uint32_t k = 0; k <= kAcross; ++k) {
      const float b = kTurn * k / kAcross, cb = std::cos(b), sb = std::sin(b), far = 1 + 0.42f * cb;
      ring.push_back({far * ca, far * sa, 0.42f * sb, cb * ca, cb * sa, sb, 6.0f * i / kAround, 2.0f * k / kAcross});
      // The last row and column only close the ring; no tile starts there.
      if (i == kAround || k == kAcross) continue;
      // A step along i skips a whole row of 25 vertices. The first tile has here = 0 and next =
      // 25, which gives the triangles 0, 25, 1 and 1, 25, 26.
      const uint16_t here = ring.size() - 1, next = here + kAcross + 1;
      for (const uint16_t index : {here, next, uint16_t(here + 1), uint16_t(here + 1), next, uint16_t(next + 1)})
        indices.push_back(index);
    }
  }
  const uint32_t vertexBytes = ring.size() * sizeof(Vertex), indexBytes = indices.size() * sizeof(indices[0]);
  vertexCount_ = ring.size();
  triangles_ = indices.size() / 3;
  vertices_ = directDraw_.CreateBuffer({.bytes = vertexBytes});
  indices_ = directDraw_.CreateBuffer({.bytes = indexBytes, .hasIndices = true});
  // A missing buffer is passed over here; Start looks for it and gives up.
  if (vertices_) vertices_->Write(ring.data(), vertexBytes);
  if (indices_) indices_->Write(indices.data(), indexBytes);
}

// Tiles with joints.
bool Body::MakeTexture() {
  constexpr LONG kSide = 64, kTile = 32;
  texture_ = directDraw_.Create({.width = kSide,
                                 .height = kSide,
                                 .format = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000),
                                 .caps = DDSCAPS_TEXTURE});
  if (!texture_) return false;
  std::vector<uint32_t> pixels;
  for (LONG y = 0; y < kSide; ++y)
    for (LONG x = 0; x < kSide; ++x) {
      // Two by two tiles, so the pattern repeats without a break. At (40, 10) there is no joint,
      // and 1 + 0 is odd: dark. At (33, 10) x % 32 is 1: joint.
      const bool isJoint = x % kTile < 3 || y % kTile < 3, isDark = (x / kTile + y / kTile) % 2;
      pixels.push_back(isJoint ? 0xFFE8E0D0 : isDark ? 0xFF30609C : 0xFFC85028);
    }
  return texture_->Write(pixels);
}

bool Body::Start() {
  screen_ = directDraw_.Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE, .backBuffers = 2});
  if (!screen_) return false;
  const SIZEL size = screen_->Size();
  // The depth buffer must be as large as the screen, so it can only be made after it.
  depth_ = directDraw_.Create({.width = DWORD(size.cx),
                               .height = DWORD(size.cy),
                               .format = host::DepthFormat(32, 0xFFFFFF, 8, 0xFF000000),
                               .caps = DDSCAPS_ZBUFFER | DDSCAPS_LOCALVIDMEM});
  if (!depth_ || !MakeTexture()) return false;
  MakeMesh();
  context_ = std::make_unique<host::D3dContext>(directDraw_, screen_->Back(), depth_.get());
  if (!vertices_ || !indices_ || !context_->IsOpen()) return false;
  host::D3dCommands shaders;
  // Shaders are created by commands, so the context must be open by now. The sizes are in bytes.
  shaders.Add(D3DDP2OP_CREATEVERTEXSHADERFUNC, D3DHAL_DP2CREATEVERTEXSHADERFUNC{kVertexShader, sizeof(kVertexCode)},
              kVertexCode);
  shaders.Add(D3DDP2OP_CREATEPIXELSHADER, D3DHAL_DP2CREATEPIXELSHADER{kPixelShader, sizeof(kPixelCode)}, kPixelCode);
  return context_->Send(shaders) == DD_OK;
}

host::D3dCommands Body::Both() const {
  host::D3dCommands commands;
  commands.Render(D3DRS_ZENABLE, D3DZB_TRUE).Render(D3DRS_ZWRITEENABLE, 1).Render(D3DRS_CULLMODE, D3DCULL_NONE);
  // Without table fog the factor comes from the vertices: computed by the fixed functions on the
  // left, by the shader on the right.
  commands.Render(D3DRS_FOGENABLE, 1).Render(D3DRS_FOGCOLOR, kFogColour).Render(D3DRS_FOGTABLEMODE, 0);
  commands.Render(D3DRS_SPECULARENABLE, 0);
  commands.Stage(0, D3DTSS_TEXTUREMAP, texture_->Local()->lpSurfMore->dwSurfaceHandle);
  commands.Stage(0, D3DTSS_MAGFILTER, D3DTEXF_LINEAR).Stage(0, D3DTSS_MINFILTER, D3DTEXF_LINEAR);
  commands.Stage(0, D3DTSS_COLOROP, D3DTOP_MODULATE).Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE);
  commands.Stage(0, D3DTSS_COLORARG2, D3DTA_DIFFUSE).Stage(1, D3DTSS_COLOROP, D3DTOP_DISABLE);
  commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kFormat});
  commands.Add(D3DDP2OP_SETSTREAMSOURCE2, D3DHAL_DP2SETSTREAMSOURCE2{0, vertices_->Handle(), 0, sizeof(Vertex)});
  // Each index has two bytes, as MakeMesh writes uint16_t.
  commands.Add(D3DDP2OP_SETINDICES, D3DHAL_DP2SETINDICES{indices_->Handle(), 2});
  return commands;
}

host::D3dCommands Body::ByFunctions() const {
  const auto colour = [](const std::array<float, 4>& c) { return D3DCOLORVALUE{c[0], c[1], c[2], c[3]}; };
  host::D3dCommands commands;
  // Handle 0 turns the shaders off. The right half of the frame before left them on.
  commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{0});
  commands.Add(D3DDP2OP_SETPIXELSHADER, D3DHAL_DP2PIXELSHADER{0});
  commands.Transform(D3DTRANSFORMSTATE_WORLD, World(frame_))
      .Transform(D3DTS_VIEW, kView)
      .Transform(D3DTS_PROJECTION, kProjection);
  // Colours come from the white material, and the ambient light from the sun alone, so the sum is
  // the same as in the shader.
  commands.Render(D3DRS_LIGHTING, 1).Render(D3DRS_COLORVERTEX, 0).Render(D3DRS_AMBIENT, 0);
  commands.Material({{1, 1, 1, 1}, {1, 1, 1, 1}, {}, {}, 0});
  D3DLIGHT7 sun = {};
  sun.dltType = D3DLIGHT_DIRECTIONAL;
  sun.dcvDiffuse = colour(kSun);
  sun.dcvAmbient = colour(kShade);
  // Direct3D wants the way the light travels, which is opposite to the way towards it.
  sun.dvDirection = {-kToLight[0], -kToLight[1], -kToLight[2]};
  commands.Light(0, sun).LightOn(0, true);
  commands.Render(D3DRS_FOGVERTEXMODE, D3DFOG_LINEAR)
      .RenderFloat(D3DRS_FOGSTART, kFogStart)
      .RenderFloat(D3DRS_FOGEND, kFogEnd);
  return commands;
}

host::D3dCommands Body::ByShaders() const {
  const D3DMATRIX world = World(frame_), toEye = Product(world, kView), toScreen = Product(toEye, kProjection);
  std::array<std::array<float, 4>, kZeros + 1> constants = {};
  for (int i = 0; i < 4; ++i)
    for (int k = 0; k < 4; ++k) {
      // Transposed: the shader multiplies the place with one register at a time, so each must hold
      // a column.
      constants[kToScreen + i][k] = toScreen.m[k][i];
      if (i < 3 && k < 3) constants[kTurned + i][k] = world.m[k][i];
      // 1 where the fog begins, 0 where it ends.
      constants[kFogPlane][k] = (k == 3 ? kFogEnd : 0) / (kFogEnd - kFogStart) - toEye.m[k][2] / (kFogEnd - kFogStart);
    }
  for (int k = 0; k < 3; ++k) constants[kLightDirection][k] = kToLight[k];
  constants[kLightColour] = kSun;
  constants[kAmbientColour] = kShade;
  host::D3dCommands commands;
  commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{kVertexShader});
  commands.Add(D3DDP2OP_SETPIXELSHADER, D3DHAL_DP2PIXELSHADER{kPixelShader});
  // Sends all twelve registers at once, 48 floats, with kZeros still zero from the initialiser.
  return commands.VertexConstants(0, {constants[0].data(), 4 * constants.size()});
}

host::D3dCommands Body::Draw() const {
  return host::D3dCommands().Add(D3DDP2OP_DRAWINDEXEDPRIMITIVE,
                                 D3DHAL_DP2DRAWINDEXEDPRIMITIVE{D3DPT_TRIANGLELIST, 0, 0, vertexCount_, 0, triangles_});
}

bool Body::Play() {
  const SIZEL size = screen_->Size();
  // The projection's 2.4 and 1.6 fit a half that is two thirds as wide as it is high. On 1024 by
  // 768, 2.4 * 256 and 1.6 * 384 are both 614.4, so nothing is stretched.
  const DWORD half = size.cx / 2, height = size.cy;
  ++frame_;
  host::D3dCommands commands;
  // The clear comes while the viewport still spans the screen; after that each half gets its own.
  // What Both sets stays in force for the two draws.
  commands.Scene(true)
      .Viewport(0, 0, size.cx, height)
      .Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, kFogColour)
      .Append(Both());
  commands.Viewport(0, 0, half, height).Append(ByFunctions()).Append(Draw());
  commands.Viewport(half, 0, half, height).Append(ByShaders()).Append(Draw()).Scene(false);
  // A refused batch is not flipped to the screen, though frame_ has moved on.
  return context_->Send(commands) == DD_OK && screen_->Flip() == DD_OK;
}

uint32_t Body::Differences(const host::Picture& picture) {
  constexpr int kSteps = 16;  // of ten bits
  const uint32_t half = picture.width / 2;
  uint32_t count = 0;
  for (uint32_t y = 0; y < picture.height; ++y)
    for (uint32_t x = 0; x < half; ++x) {
      bool isLike = true;
      // A pixel counts once, however many of its three colours differ. 500 against 516 is still
      // alike, 517 is not. The casts to int keep the difference from wrapping below zero.
      for (uint32_t shift : {0, 10, 20})
        isLike &=
            std::abs(int(picture.At(x, y) >> shift & 0x3FF) - int(picture.At(half + x, y) >> shift & 0x3FF)) <= kSteps;
      count += !isLike;
    }
  return count;
}

// A program changes one thing between two draws, and back again. Each time it sees what a new context draws that has
// had all of it from the start. The engine keeps what it had from one draw to the next, or somebody else has it in
// between. The first change of each comes out of a block of states.
#include "tests/d3d/any_draws.h"
#include "tests/d3d/pixel/shader_tokens.h"

namespace {

using namespace drawn;
using plain::Key;
using plain::Kind;
using plain::Values;

// Finds states that a context keeps too long or loses. Each case sets the states of its groups to
// other values and back, one at a time, and has a new context draw every such setting from the
// start. Then one long-lived context gets the single changes only and must draw the same pictures,
// while a second context disturbs the engine between steps. Both passes move the same record,
// `states`, which tells what shaders to make and which stream is set. Begin makes the textures,
// buffers and corners that all cases share.
constexpr uint32_t kWide = 16, kHigh = 12, kTexels = 16;
constexpr DWORD kFormat = D3DFVF_XYZ | D3DFVF_NORMAL | D3DFVF_PSIZE | D3DFVF_DIFFUSE | D3DFVF_SPECULAR |
                          3 << D3DFVF_TEXCOUNT_SHIFT | D3DFVF_TEXCOORDSIZE(3, 0) | D3DFVF_TEXCOORDSIZE(3, 1) |
                          D3DFVF_TEXCOORDSIZE(3, 2);
// These are 72 bytes in the order that kFormat asks for: place, normal, point size, both colours,
// three sets of three coordinates. A field added here needs its flag there; the strides in
// StatesOf follow by themselves.
struct Corner {
  float place[3], normal[3], size;
  DWORD colour, highlight;
  float coordinates[3][3];
};

// Indexes into `textures`. Begin fills that from a list in the same order, so an entry added here
// needs one at the same place there.
enum Image : uint32_t { kFirst, kAlike, kOpaque, kKeyed, kOffsets, kWithLuminance, kCube, kVolume, kImages };
// The names under which shaders are made; 0 stands for none. The fifteen pixel shaders take 10 to
// 24.
enum Shader : DWORD { kVertexShader1 = 3, kVertexShader2 = 5, kFirstPixelShader = 10 };

constexpr Key Render(DWORD state) { return {Kind::Render, state, 0}; }
constexpr Key Stage(DWORD stage, DWORD state) { return {Kind::Stage, stage, state}; }
Values Floats(std::initializer_list<float> floats) {
  Values values;
  for (const float value : floats) values.push_back(plain::AsBits(value));
  return values;
}
// Floats as their bits: 1, 0.5, 4 and -0.125.
constexpr DWORD kOne = 0x3F800000, kHalf = 0x3F000000, kFour = 0x40800000, kLess = 0xBE000000;

// A case starts with the first value unless it sets its own; then the usual value is tried as one
// of the changes.
struct State {
  Key key;
  std::vector<Values> values;  // first the usual one
};

// Each differs little from the one before.
std::vector<std::vector<DWORD>> PixelShaders() {
  using ps::c, ps::r, ps::t, ps::v, ps::Shader;
  // Unit 1 is read by the given instruction. The result is t0 * v0 + t1 * c0, with the modifier
  // and the swizzle on t1 alone.
  const auto two = [](DWORD second, DWORD modifier, DWORD swizzle) {
    return Shader()
        .Add(D3DSIO_TEX, ps::To(t))
        .Add(second, ps::To(t + 1))
        .Add(D3DSIO_MUL, ps::To(r), ps::From(t), ps::From(v))
        .Add(D3DSIO_MAD, ps::To(r), ps::From(t + 1, modifier, swizzle), ps::From(c), ps::From(r));
  };
  // What unit 1 gives depends on unit 0: the instruction works out the place to read in texture 1
  // from t0.
  const auto by = [](DWORD operation, DWORD modifier = kPsPlain) {
    return Shader()
        .Add(D3DSIO_TEX, ps::To(t))
        .Add(operation, ps::To(t + 1), ps::From(t, modifier))
        .Add(D3DSIO_MUL, ps::To(r), ps::From(t + 1), ps::From(v));
  };
  // A matrix of two rows uses units 1 and 2, one of three rows 1 to 3. The last row also reads the
  // texture, so `unit` ends at 2 or 3. Tokens behind the first of `last` are further arguments,
  // such as the constant for D3DSIO_TEXM3x3SPEC.
  const auto rows = [](DWORD pad, std::initializer_list<DWORD> last) {
    Shader shader;
    shader.Add(D3DSIO_TEX, ps::To(t)).Add(pad, ps::To(t + 1), ps::From(t));
    DWORD unit = 2;
    if (pad == D3DSIO_TEXM3x3PAD) shader.Add(pad, ps::To(t + unit++), ps::From(t));
    shader.Add(*last.begin(), ps::To(t + unit), ps::From(t));
    shader.tokens.insert(shader.tokens.end(), last.begin() + 1, last.end());
    return shader.Add(D3DSIO_MOV, ps::To(r), ps::From(t + unit));
  };
  std::vector<std::vector<DWORD>> all;
  // Others count on this order. The cases take number 5, D3DSIO_TEXBEML, for a texture with
  // luminance, and number 13, D3DSIO_TEXM3x3SPEC with c2, for a cube. Disturb counts on there
  // being fifteen.
  for (Shader shader :
       {two(D3DSIO_TEX, kPsPlain, kPsOwn), two(D3DSIO_TEX, kPsBiased, kPsOwn), two(D3DSIO_TEX, kPsPlain, kPsW),
        two(D3DSIO_TEXCOORD, kPsPlain, kPsOwn), by(D3DSIO_TEXBEM), by(D3DSIO_TEXBEML), by(D3DSIO_TEXREG2AR),
        by(D3DSIO_TEXREG2GB), by(D3DSIO_TEXDP3TEX), by(D3DSIO_TEXDP3TEX, kPsSigned),
        rows(D3DSIO_TEXM3x2PAD, {D3DSIO_TEXM3x2TEX}), rows(D3DSIO_TEXM3x3PAD, {D3DSIO_TEXM3x3TEX}),
        rows(D3DSIO_TEXM3x3PAD, {D3DSIO_TEXM3x3VSPEC}), rows(D3DSIO_TEXM3x3PAD, {D3DSIO_TEXM3x3SPEC, ps::From(c + 2)}),
        rows(D3DSIO_TEXM3x3PAD, {D3DSIO_TEXM3x3SPEC, ps::From(c + 3)})})
    all.push_back({shader.End().begin(), shader.End().end()});
  return all;
}

// Of one vertex: its place by constants 0 to 3, the colour by constant 4. The second one makes more of it.
std::vector<DWORD> VertexShader(bool isSecond) {
  constexpr DWORD kDcl = 31;
  std::vector<DWORD> code = {D3DVS_VERSION(1, 1)};
  const auto add = [&](std::initializer_list<DWORD> tokens) { code.insert(code.end(), tokens); };
  // Bit 31 marks a token as a parameter rather than an instruction.
  const auto declare = [&](DWORD usage, DWORD reg) { add({kDcl, 1u << 31 | usage, To(D3DSPR_INPUT, reg)}); };
  declare(D3DDECLUSAGE_POSITION, 0);
  declare(D3DDECLUSAGE_COLOR, 5);
  declare(D3DDECLUSAGE_TEXCOORD, 7);
  // The instruction reads four constants from the one named on, one for each component of the
  // place.
  add({D3DSIO_M4x4, To(D3DSPR_RASTOUT, 0), From(D3DSPR_INPUT, 0), From(D3DSPR_CONST, 0)});
  add({D3DSIO_MUL, To(D3DSPR_ATTROUT, 0), From(D3DSPR_INPUT, 5), From(D3DSPR_CONST, 4)});
  // Constant 5 goes to the second colour, so only this shader can show a change of it.
  if (isSecond) add({D3DSIO_MOV, To(D3DSPR_ATTROUT, 1), From(D3DSPR_CONST, 5)});
  add({D3DSIO_MOV, To(D3DSPR_TEXCRDOUT, 0), From(D3DSPR_INPUT, 7), D3DSIO_END});
  return code;
}

class Direct3dSingleChanges : public Direct3d {
 protected:
  // A failed assertion leaves this function only, so the test has to call it within
  // ASSERT_NO_FATAL_FAILURE to stop as well.
  void Begin() {
    Start();
    target = Target(kWide, kHigh);
    depth = Depth(kWide, kHigh);
    other = Target(kWide, kHigh);
    ASSERT_TRUE(target && depth && other);
    const DDPIXELFORMAT offsets = {sizeof(DDPIXELFORMAT), DDPF_BUMPDUDV, 0, {16}, {0xFF}, {0xFF00}, {}, {}};
    const DDPIXELFORMAT luminance = {
        sizeof(DDPIXELFORMAT), DDPF_BUMPDUDV | DDPF_BUMPLUMINANCE, 0, {32}, {0xFF}, {0xFF00}, {0xFF0000}, {}};
    // In the order of Image. Five levels take a texture of 16 texels down to a single one: 16, 8,
    // 4, 2, 1.
    const host::SurfaceWish wishes[kImages] = {{.format = kA8R8G8B8, .levels = 5},
                                               {.format = kA8R8G8B8, .levels = 5},
                                               {.format = kX8R8G8B8},
                                               {.format = kA8R8G8B8, .sourceKey = DDCOLORKEY{0xFF00FF00, 0xFF00FF00}},
                                               {.format = offsets},
                                               {.format = luminance},
                                               {.format = kA8R8G8B8, .caps2 = DDSCAPS2_CUBEMAP},
                                               {.format = kA8R8G8B8, .caps2 = DDSCAPS2_VOLUME, .depth = 4}};
    for (host::SurfaceWish wish : wishes) {
      wish.width = wish.height = kTexels;
      const Surface first = Texture(wish);
      ASSERT_TRUE(first);
      // A cube has six faces, anything else as many images as levels. Back(0) is the second of
      // either, hence i - 1 below.
      const uint32_t parts = wish.caps2 & DDSCAPS2_CUBEMAP ? 6 : wish.levels;
      for (uint32_t i = 0; i < parts; ++i) {
        host::DrawSurface& surface = i ? first->Back(i - 1) : *first;
        plain::Image image;
        ASSERT_TRUE(plain::Load(surface, image));
        // Each area of 4 by 4 texels gets a number. Within a slice these add 0 to 3 + 5 * 3 = 18,
        // so the step of 25 keeps slices apart. The multiplication spreads neighbouring numbers
        // over all 32 bits. The keyed texture has its key colour in every other area, like a
        // chessboard.
        uint32_t texel = 17 * (textures.size() + 1) + i;
        // Areas of one colour are large enough to be seen from afar.
        for (uint32_t z = 0; z < image.depth; ++z)
          for (uint32_t y = 0; y < image.height; ++y)
            for (uint32_t x = 0; x < image.width; ++x)
              image.At(x, y, z) =
                  wish.sourceKey && (x ^ y) & 4 ? 0xFF00FF00 : (texel + x / 4 + 5 * (y / 4) + 25 * z) * 0x9E3779B9;
        ASSERT_TRUE(plain::Store(surface, image));
      }
      textures.push_back(first);
    }
    corners = Corners();
    // The first buffer has the corners in order, the second one backwards. Two reversals leave
    // `corners` as it was, which is what Picture sends.
    for (auto& buffer : buffers) {
      buffer = directDraw->CreateBuffer({.bytes = uint32_t(corners.size() * sizeof(Corner))});
      ASSERT_TRUE(buffer && buffer->Write(corners.data(), corners.size() * sizeof(Corner)));
      std::ranges::reverse(corners);
    }
  }
  // The disturbing context goes before the surfaces and buffers that it uses, and all of them
  // before End.
  void TearDown() override {
    disturber.reset();
    textures.clear();
    for (auto& buffer : buffers) buffer.reset();
    target.reset();
    depth.reset();
    other.reset();
    End();
  }

  // Triangles that go through each other, and one that shows its back.
  static std::vector<Corner> Corners() {
    // Four triangles, taken twice, with 0.2 added to z the second time: 24 corners.
    constexpr float kPlaces[][3] = {{-3, -2, 1}, {-2, 2.5f, 2}, {3, 2, 0.5f},  {-3, 2, 0},     {3, 1, 2}, {1, -3, 1},
                                    {0, -2, 0},  {2, 1, 0.5f},  {2.5f, -2, 1}, {-2, -2, 0.7f}, {1, 2, 1}, {-1, 0, 0}};
    std::vector<Corner> all;
    uint32_t number = 1;
    // The upper 12 bits of a running number, as a fraction from 0 up to but not including 1. No
    // seed goes in, so the corners are the same in each run.
    const auto part = [&] { return float((number = number * 0x9E3779B1 + 1) >> 20) / 4096; };
    for (uint32_t i = 0; i < 2; ++i)
      for (const auto& place : kPlaces) {
        // Initialisers in braces run from left to right, so the colour is the number that the call
        // for the size has left. A call of part() that is added or moved changes the corners
        // behind it.
        Corner corner = {{place[0], place[1], place[2] + 0.2f * i},
                         {part() - 0.5f, part() - 0.5f, -0.9f},
                         2 + 6 * part(),
                         number,
                         number * 5 & 0x7F7F7F,
                         {}};
        // From -0.3 to 1.3, so that triangles reach over the edges of their textures and the
        // address modes matter.
        for (auto& set : corner.coordinates)
          for (float& coordinate : set) coordinate = 1.6f * part() - 0.3f;
        all.push_back(corner);
      }
    return all;
  }
  Values NameOf(Image image) const { return {textures[image]->Local()->lpSurfMore->dwSurfaceHandle}; }
  // Those that are set, or all.
  host::D3dCommands MadeShaders(bool areAll = false) const {
    host::D3dCommands commands;
    // A context needs a shader before a state names it, so Anew puts these commands ahead of the
    // states. The record tells which ones are set; 0 matches none of them, as all names lie above
    // it.
    const DWORD pixel = states.Get({Kind::PixelShader, 0, 0})[0], vertex = states.Get({Kind::Function, 0, 0})[0];
    for (DWORD i = 0; i < shaders.size(); ++i)
      if (const DWORD name = kFirstPixelShader + i, bytes = 4 * shaders[i].size(); areAll || name == pixel)
        commands.Add(D3DDP2OP_CREATEPIXELSHADER, D3DHAL_DP2CREATEPIXELSHADER{name, bytes}, shaders[i]);
    for (const DWORD name : {kVertexShader1, kVertexShader2}) {
      const std::vector<DWORD> code = VertexShader(name == kVertexShader2);
      if (const DWORD bytes = 4 * code.size(); areAll || name == vertex)
        commands.Add(D3DDP2OP_CREATEVERTEXSHADERFUNC, D3DHAL_DP2CREATEVERTEXSHADERFUNC{name, bytes}, code);
    }
    return commands;
  }

  // What belongs together.
  enum Group { kTests, kVertices, kLights, kFogs, kShaders, kFirstStage, kSecondStage, kGroups };
  // The test sets the first values of all groups in turn, so a state that is in two groups, such
  // as D3DRS_SPECULARENABLE, needs the same first value in both. Buffers and textures are named in
  // here, so Begin has to come first.
  std::vector<State> StatesOf(Group group) const {
    switch (group) {
      case kTests:
        // Tests and blending are off at first. Their details, such as functions and reference
        // values, show only in a case that turns them on.
        return {{Render(D3DRS_ZENABLE), {{0}, {1}}},
                {Render(D3DRS_ZWRITEENABLE), {{1}, {0}}},
                {Render(D3DRS_ZFUNC), {{4}, {5}}},
                {Render(D3DRS_ALPHABLENDENABLE), {{0}, {1}}},
                {Render(D3DRS_SRCBLEND), {{5}, {2}, {9}}},
                {Render(D3DRS_DESTBLEND), {{6}, {2}}},
                {Render(D3DRS_BLENDOP), {{1}, {3}}},
                {Render(D3DRS_ALPHATESTENABLE), {{0}, {1}}},
                {Render(D3DRS_ALPHAFUNC), {{5}, {2}}},
                {Render(D3DRS_ALPHAREF), {{128}, {20}}},
                {Render(D3DRS_STENCILENABLE), {{0}, {1}}},
                {Render(D3DRS_STENCILFUNC), {{8}, {3}}},
                {Render(D3DRS_STENCILFAIL), {{1}, {3}}},
                {Render(D3DRS_STENCILZFAIL), {{1}, {7}}},
                {Render(D3DRS_STENCILPASS), {{1}, {7}}},
                {Render(D3DRS_STENCILREF), {{1}, {2}}},
                {Render(D3DRS_STENCILMASK), {{255}, {2}}},
                {Render(D3DRS_STENCILWRITEMASK), {{255}, {0}}},
                {Render(D3DRS_COLORWRITEENABLE), {{15}, {3}}},
                {Render(D3DRS_SCISSORTESTENABLE), {{0}, {1}}},
                {Render(D3DRS_SLOPESCALEDEPTHBIAS), {{0}, {kOne}}},
                {Render(D3DRS_DEPTHBIAS), {{0}, {0x3C000000}}},
                {{Kind::Scissor, 0, 0}, {{3, 2, kWide - 3, kHigh - 2}, {0, 0, 9, kHigh}}},
                {{Kind::DepthRange, 0, 0}, {Floats({0, 1}), Floats({0.25f, 0.75f})}}};
      case kVertices: {
        // A stream is a buffer, a stride and an offset, with buffer 0 for corners that come with
        // the call. At twice the stride, four triangles take every second corner. From the second
        // one on, the last of their twelve ends at 72 + 11 * 144 + 72 = 1728 bytes, exactly the
        // end of 24 corners. More primitives in Picture would need more corners.
        const DWORD vertex = sizeof(Corner), buffer = buffers[0]->Handle();
        // Two of the declarations read a corner otherwise than it is laid out. One has two sets of
        // coordinates instead of three; the other has no point size, which moves everything behind
        // the normal by four bytes. The stride comes from the stream, so places stay right in
        // both.
        std::vector<State> states = {
            {Render(D3DRS_FILLMODE), {{3}, {2}, {1}}},
            {Render(D3DRS_SHADEMODE), {{2}, {1}}},
            {Render(D3DRS_CULLMODE), {{1}, {2}, {3}}},
            {Render(D3DRS_CLIPPLANEENABLE), {{0}, {1}}},
            {Render(D3DRS_POINTSIZE), {{kFour}, {kOne}}},
            {Render(D3DRS_POINTSIZE_MIN), {{kOne}, {kFour}}},
            {Render(D3DRS_POINTSIZE_MAX), {{0x42000000}, {kFour}}},
            {Render(D3DRS_POINTSPRITEENABLE), {{0}, {1}}},
            {Render(D3DRS_POINTSCALEENABLE), {{0}, {1}}},
            {Render(D3DRS_POINTSCALE_A), {{kOne}, {kFour}}},
            {Render(D3DRS_POINTSCALE_B), {{0}, {kOne}}},
            {Render(D3DRS_POINTSCALE_C), {{0}, {kOne}}},
            {{Kind::Viewport, 0, 0}, {{0, 0, kWide, kHigh}, {2, 1, kWide - 5, kHigh - 4}}},
            {{Kind::ClipPlane, 0, 0}, {Floats({1, 0, 0, 0.5f}), Floats({0, 1, 0, 0.5f})}},
            {{Kind::Transform, D3DTS_WORLD, 0}, {Matrix(1, 1, 0, 0), Matrix(0.7f, 1.2f, 0, 0)}},
            {{Kind::Transform, D3DTS_VIEW, 0}, {Matrix(1, 1, 0, 3), Matrix(0.9f, 0.8f, 0.3f, 4)}},
            {{Kind::Transform, D3DTS_PROJECTION, 0},
             {Floats({1.2f, 0, 0, 0, 0, 1.2f, 0, 0, 0, 0, 1.2f, 1, 0, 0, -1.2f, 0}),
              Floats({0.4f, 0, 0, 0, 0, 0.4f, 0, 0, 0, 0, 0.2f, 0, 0, 0, -0.2f, 1})}},
            {{Kind::Declaration, 0, 0}, {{kFormat}, {kFormat - D3DFVF_TEX1}, {kFormat & ~DWORD{D3DFVF_PSIZE}}}},
            {{Kind::Function, 0, 0}, {{0}, {kVertexShader1}, {kVertexShader2}}},
            {{Kind::Stream, 0, 0},
             {{0, vertex, 0},
              {0, 2 * vertex, 0},
              {buffer, vertex, 0},
              {buffer, 2 * vertex, 0},
              {buffer, 2 * vertex, vertex},
              {buffers[1]->Handle(), 2 * vertex, vertex}}}};
        // With the first four rows the vertex shaders put a corner where the usual matrices do:
        // depth is 1.2 * (z + 3) - 1.2, or 1.2 * z + 2.4, and w is z + 3. A change of the matrices
        // needs one here to keep this. The last two rows are colours.
        const Values rows[] = {Floats({1.2f, 0, 0, 0}), Floats({0, 1.2f, 0, 0}), Floats({0, 0, 1.2f, 2.4f}),
                               Floats({0, 0, 1, 3}), Floats({0.9f, 0.8f, 0.7f, 1}), Floats({0.1f, 0, 0.2f, 1})};
        for (DWORD i = 0; i < std::size(rows); ++i)
          states.push_back({{Kind::VertexConstant, i, 0}, {rows[i], Floats({0.8f, 0.5f, 0.9f, 2.8f})}});
        return states;
      }
      case kLights:
        // Lighting is off at first and only light 0 is on, so a case has to turn on lighting, and
        // light 1 as well, for the rest to show.
        return {{Render(D3DRS_LIGHTING), {{0}, {1}}},
                {Render(D3DRS_SPECULARENABLE), {{0}, {1}}},
                {Render(D3DRS_LOCALVIEWER), {{1}, {0}}},
                {Render(D3DRS_NORMALIZENORMALS), {{0}, {1}}},
                {Render(D3DRS_AMBIENT), {{0x202020}, {0x804020}}},
                {Render(D3DRS_COLORVERTEX), {{1}, {0}}},
                {Render(D3DRS_DIFFUSEMATERIALSOURCE), {{1}, {0}}},
                {Render(D3DRS_SPECULARMATERIALSOURCE), {{2}, {0}}},
                {Render(D3DRS_AMBIENTMATERIALSOURCE), {{0}, {1}}},
                {Render(D3DRS_EMISSIVEMATERIALSOURCE), {{0}, {2}}},
                {{Kind::Material, 0, 0}, {Material(0.9f, 10), Material(0.2f, 10), Material(0.9f, 1)}},
                {{Kind::LightData, 0, 0},
                 {Light(D3DLIGHT_DIRECTIONAL, 1, 20), Light(D3DLIGHT_POINT, 1, 20), Light(D3DLIGHT_SPOT, 1, 20)}},
                {{Kind::LightData, 1, 0}, {Light(D3DLIGHT_POINT, 0.3f, 20), Light(D3DLIGHT_POINT, 0.3f, 2)}},
                {{Kind::LightOn, 0, 0}, {{1}, {0}}},
                {{Kind::LightOn, 1, 0}, {{0}, {1}}}};
      case kFogs:
        // The usual view puts the corners 3 to 5.2 deep, so linear fog that ends at 5 or 4 becomes
        // full within the scene. Start and end matter to mode 3, the density to mode 1.
        return {{Render(D3DRS_FOGENABLE), {{0}, {1}}},
                {Render(D3DRS_FOGCOLOR), {{0x6080A0}, {0xFF}}},
                {Render(D3DRS_FOGVERTEXMODE), {{0}, {3}, {1}}},
                {Render(D3DRS_FOGTABLEMODE), {{0}, {3}, {1}}},
                {Render(D3DRS_FOGSTART), {{kOne}, {0}}},
                {Render(D3DRS_FOGEND), {{0x40A00000}, {kFour}}},
                {Render(D3DRS_FOGDENSITY), {{0x3E800000}, {kHalf}}},
                {Render(D3DRS_RANGEFOGENABLE), {{0}, {1}}}};
      case kShaders: {
        // The list of shaders begins with 0, so that the stages work without one at first.
        // Constant 0 is for the shaders that `two` makes; 2 and 3 are the eye of the last two.
        std::vector<State> states = {{{Kind::PixelShader, 0, 0}, {{0}}}, {Render(D3DRS_SPECULARENABLE), {{0}, {1}}}};
        for (DWORD i = 0; i < shaders.size(); ++i) states[0].values.push_back({kFirstPixelShader + i});
        for (DWORD i = 0; i < 4; ++i)
          states.push_back({{Kind::PixelConstant, i, 0},
                            {Floats({0.2f, 0.4f, 0.6f + 0.1f * i, 0.5f}), Floats({-0.2f, 0.9f, 0.1f, 0.7f})}});
        return states;
      }
      case kFirstStage: return TexelStates(0);
      default: return TexelStates(1);
    }
  }
  std::vector<State> TexelStates(DWORD stage) const {
    State images = {Stage(stage, D3DTSS_TEXTUREMAP), {}};
    // The list is shifted by the stage: stage 0 starts with kFirst and stage 1 with kAlike, so a
    // mix-up of the two can be seen from the start.
    for (uint32_t i = 0; i < kImages; ++i) images.values.push_back(NameOf(Image((i + stage) % kImages)));
    images.values.push_back({0});
    constexpr DWORD kInverse = D3DTA_TEXTURE | D3DTA_COMPLEMENT, kAlphas = D3DTA_TEXTURE | D3DTA_ALPHAREPLICATE;
    // Stage 1 is off at first. Its states show only in cases that give it an operation or have a
    // shader that reads its texture.
    return {images,
            {Render(D3DRS_WRAP0 + stage), {{0}, {1}, {7}}},
            {Render(D3DRS_TEXTUREFACTOR), {{0x80402010}, {0x4080FF20}}},
            {Render(D3DRENDERSTATE_COLORKEYENABLE), {{0}, {1}}},
            {Stage(stage, D3DTSS_COLOROP),
             {{stage ? D3DTOP_DISABLE : D3DTOP_MODULATE},
              {D3DTOP_SELECTARG1},
              {D3DTOP_ADD},
              {D3DTOP_BLENDTEXTUREALPHA},
              {D3DTOP_DOTPRODUCT3},
              {D3DTOP_MULTIPLYADD},
              {D3DTOP_BUMPENVMAP},
              {D3DTOP_BUMPENVMAPLUMINANCE}}},
            {Stage(stage, D3DTSS_COLORARG1), {{D3DTA_TEXTURE}, {D3DTA_TFACTOR}, {kInverse}, {kAlphas}}},
            {Stage(stage, D3DTSS_COLORARG2), {{D3DTA_CURRENT}, {D3DTA_DIFFUSE}, {D3DTA_SPECULAR}}},
            {Stage(stage, D3DTSS_COLORARG0), {{D3DTA_CURRENT}, {D3DTA_TFACTOR}}},
            {Stage(stage, D3DTSS_ALPHAOP),
             {{stage ? D3DTOP_DISABLE : D3DTOP_SELECTARG1}, {D3DTOP_MODULATE}, {D3DTOP_LERP}}},
            {Stage(stage, D3DTSS_ALPHAARG1), {{D3DTA_TEXTURE}, {D3DTA_TFACTOR}}},
            {Stage(stage, D3DTSS_ALPHAARG2), {{D3DTA_CURRENT}, {D3DTA_TFACTOR}}},
            {Stage(stage, D3DTSS_ALPHAARG0), {{D3DTA_CURRENT}, {D3DTA_TFACTOR}}},
            {Stage(stage, D3DTSS_RESULTARG), {{D3DTA_CURRENT}, {D3DTA_TEMP}}},
            {Stage(stage, D3DTSS_ADDRESSU), {{1}, {2}, {3}}},
            {Stage(stage, D3DTSS_ADDRESSV), {{1}, {4}}},
            {Stage(stage, D3DTSS_ADDRESSW), {{1}, {3}}},
            {Stage(stage, D3DTSS_MAGFILTER), {{1}, {2}}},
            {Stage(stage, D3DTSS_MINFILTER), {{1}, {2}}},
            {Stage(stage, D3DTSS_MIPFILTER), {{0}, {1}, {2}}},
            {Stage(stage, D3DTSS_MIPMAPLODBIAS), {{0}, {kOne}}},
            {Stage(stage, D3DTSS_MAXMIPLEVEL), {{0}, {2}}},
            {Stage(stage, D3DTSS_BORDERCOLOR), {{0}, {0xFF00FF00}}},
            {Stage(stage, D3DTSS_BUMPENVMAT00), {{kHalf}, {kLess}}},
            {Stage(stage, D3DTSS_BUMPENVMAT01), {{0}, {kHalf}}},
            {Stage(stage, D3DTSS_BUMPENVMAT10), {{kLess}, {kHalf}}},
            {Stage(stage, D3DTSS_BUMPENVMAT11), {{0}, {kHalf}}},
            {Stage(stage, D3DTSS_BUMPENVLSCALE), {{kOne}, {kHalf}}},
            {Stage(stage, D3DTSS_BUMPENVLOFFSET), {{0}, {kLess}}},
            {Stage(stage, D3DTSS_TEXCOORDINDEX), {{stage}, {stage ^ 1}, {0x10000}, {0x20000}, {0x30000}}},
            {Stage(stage, D3DTSS_TEXTURETRANSFORMFLAGS), {{0}, {2}, {3}, {3 | D3DTTFF_PROJECTED}}},
            {{Kind::Transform, D3DTS_TEXTURE0 + stage, 0}, {Matrix(0.7f, 0.8f, 0.2f, 0), Matrix(1.5f, 0.4f, 0.1f, 0)}}};
  }
  // Scales by x and y and moves by z. If it isn't 0, `more` mixes the axes, moves y and lets x
  // into the fourth component, so that a projected division differs from corner to corner.
  static Values Matrix(float x, float y, float more, float z) {
    return Floats({x, more, 0, more, 0, y, more, 0, more, 0, 1, 0, 0, more, z, 1});
  }
  // The fields of D3DLIGHT9 in their order, 26 values: type, three colours, place, direction,
  // range, falloff, three attenuations and two angles. `red` goes into the diffuse and the
  // specular colour.
  static Values Light(DWORD type, float red, float range) {
    const Values more = Floats({red,  0.7f, 0.5f, 1,  red,  0.5f, 0.4f, 1,     0.1f, 0,    0,    1, 0,
                                0,    -2,   0.3f, 0.2f, 0.9f, range, 1,  0.5f, 0.1f, 0, 0.5f, 1.5f});
    Values values = {type};
    values.insert(values.end(), more.begin(), more.end());
    return values;
  }
  // The fields of D3DMATERIAL9 in their order, 17 values. `red` is at three places: the red of
  // diffuse and specular and the blue of ambient.
  static Values Material(float red, float power) {
    return Floats({red, 0.8f, 0.9f, 1, 0.3f, 0.4f, red, 1, red, 0.5f, 0.5f, 1, 0, 0.1f, 0, 0, power});
  }

  // The processor restores what lies below: the engine sees nothing but draws.
  std::vector<uint32_t> Picture(host::D3dContext& context, host::D3dCommands commands, DWORD type) {
    EXPECT_TRUE(target->Write(std::vector<uint32_t>(kWide * kHigh, 0xFF406080)));
    EXPECT_TRUE(depth->Write(std::vector<uint32_t>(kWide * kHigh, 0x1F80000)));
    // The record tells which stream is set, not the commands, so Set has to come before Picture.
    const Values& stream = states.Get({Kind::Stream, 0, 0});
    if (!stream[0]) states.SetAgain(commands, {Kind::Stream, 0, 0}, stream);  // each call has its own
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{type, 0, type == D3DPT_POINTLIST ? 6u : 4u});
    const uint32_t count = corners.size(), bytes = count * sizeof(Corner);
    EXPECT_EQ(context.Send(commands, {.data = corners.data(), .bytes = bytes, .count = count}), DD_OK);
    return target->Read();
  }
  // This context lives for one picture and gets each state from the record, so nothing of an
  // earlier draw can be left in it. The long-lived context is measured by what it draws.
  std::vector<uint32_t> Anew(DWORD type) {
    host::D3dContext context(*directDraw, *target, depth.get());
    return Picture(context, MadeShaders().Append(states.Everything()), type);
  }
  // Changes the record and returns the same change as commands for a context. While the expected
  // pictures are made, the record alone matters and the commands are dropped.
  host::D3dCommands Set(const Key& key, const Values& values) {
    host::D3dCommands one;
    states.SetAgain(one, key, values);
    states.Send(one);
    return one;
  }
  // Another context draws with other textures, shaders and streams, and at times something else uses the engine.
  void Disturb() {
    host::D3dCommands commands;
    // The first call gives the context all shaders and its basic states; later calls send only
    // what varies by turn. The test ends this context after each case, so the next one comes
    // through here again.
    if (!disturber) {
      disturber.emplace(*directDraw, *other);
      commands.Append(MadeShaders(true)).Append(plain::InitialStates(host::Runtime::Nine)).Viewport(1, 1, 9, 9);
      commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZ | D3DFVF_DIFFUSE});
      commands.Stage(0, D3DTSS_TEXTUREMAP, NameOf(kAlike)[0]).Stage(1, D3DTSS_TEXTUREMAP, NameOf(kCube)[0]);
      commands.Render(D3DRS_FOGENABLE, 1).Render(D3DRS_FOGTABLEMODE, 2).Render(D3DRS_STENCILENABLE, 1);
    }
    // The test calls this at odd counts, so the turn goes up by one each time: counts 1, 3 and 5
    // give 0, 1 and 2.
    const DWORD turn = turns / 2;
    // Every fourth turn has no pixel shader. Turn 17, for example, takes 10 + 17 % 15 = 12.
    commands.Add(D3DDP2OP_SETPIXELSHADER, D3DHAL_DP2PIXELSHADER{turn % 4 ? kFirstPixelShader + turn % 15 : 0});
    commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{turn % 3 ? DWORD{kVertexShader2} : 0});
    commands.VertexConstants(turn % 8, std::array{0.1f * (turn % 32), 0.2f, 0.3f, 0.4f});
    // Strides go from 16 bytes, which is a place and a colour, to 44, so they are never the 72 of
    // a Corner. The strip has five corners and ends at number 8 at the latest, well within the
    // buffer.
    commands.Add(D3DDP2OP_SETSTREAMSOURCE,
                 D3DHAL_DP2SETSTREAMSOURCE{0, buffers[turn % 2]->Handle(), 16 + turn % 8 * 4});
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLESTRIP, turn % 5, 3});
    EXPECT_EQ(disturber->Send(commands), DD_OK);
    // This use of the engine comes from outside of Direct3D, and its surface is one that the test
    // doesn't compare.
    if (turn % 4 == 0) {
      EXPECT_EQ(other->Fill({0, 0, kWide, kHigh}, turn), DD_OK);
    }
  }

  Surface target, depth, other;
  std::vector<Surface> textures;
  std::shared_ptr<host::D3dBuffer> buffers[2];
  std::vector<Corner> corners;
  const std::vector<std::vector<DWORD>> shaders = PixelShaders();
  // What the tested program has set so far. Anew, MadeShaders and Picture read it; the disturbing
  // context has no part in it.
  plain::Device states;
  std::optional<host::D3dContext> disturber;
  // Counts the steps of all cases together, so a case goes on with the disturbances where the one
  // before it ended.
  DWORD turns = 0;
};

TEST_F(Direct3dSingleChanges, AreSeenAndTakenBack) {
  ASSERT_NO_FATAL_FAILURE(Begin());
  const DWORD shader = kFirstPixelShader;
  // The states of a case replace the usual ones, and each change goes back to them. They turn on
  // what the changed groups need to be seen.
  const struct {
    const char* name;
    std::vector<Group> changes;
    std::map<Key, Values> states;
    DWORD type = D3DPT_TRIANGLELIST;
  } cases[] = {
      {"two textures",
       {kFirstStage, kSecondStage, kShaders, kVertices},
       {{Stage(1, D3DTSS_COLOROP), {D3DTOP_ADD}},
        {Stage(1, D3DTSS_ALPHAOP), {D3DTOP_MODULATE}},
        {Stage(0, D3DTSS_MIPFILTER), {1}}}},
      {"three arguments",
       {kFirstStage},
       {{Stage(0, D3DTSS_COLOROP), {D3DTOP_LERP}},
        {Stage(0, D3DTSS_ALPHAOP), {D3DTOP_MULTIPLYADD}},
        {Stage(0, D3DTSS_TEXTUREMAP), NameOf(kVolume)}}},
      {"moved texels with luminance",
       {kFirstStage},
       {{Stage(0, D3DTSS_COLOROP), {D3DTOP_BUMPENVMAPLUMINANCE}},
        {Stage(0, D3DTSS_TEXTUREMAP), NameOf(kWithLuminance)},
        {Stage(1, D3DTSS_COLOROP), {D3DTOP_ADD}}}},
      {"made coordinates",
       {kVertices},
       {{Stage(0, D3DTSS_TEXCOORDINDEX), {0x20000}},
        {Stage(0, D3DTSS_TEXTURETRANSFORMFLAGS), {3 | D3DTTFF_PROJECTED}}}},
      {"shader", {kShaders, kSecondStage}, {{{Kind::PixelShader, 0, 0}, {shader}}}},
      {"shader that moves texels",
       {kShaders},
       {{{Kind::PixelShader, 0, 0}, {shader + 5}}, {Stage(0, D3DTSS_TEXTUREMAP), NameOf(kWithLuminance)}}},
      {"shader that reflects",
       {kShaders},
       {{{Kind::PixelShader, 0, 0}, {shader + 13}}, {Stage(3, D3DTSS_TEXTUREMAP), NameOf(kCube)}}},
      {"vertex shader", {kVertices}, {{{Kind::Function, 0, 0}, {kVertexShader2}}}},
      {"light",
       {kLights},
       {{Render(D3DRS_LIGHTING), {1}}, {Render(D3DRS_SPECULARENABLE), {1}}, {{Kind::LightOn, 1, 0}, {1}}}},
      {"tests and fog by pixels",
       {kTests, kFogs},
       {{Render(D3DRS_FOGENABLE), {1}},
        {Render(D3DRS_FOGTABLEMODE), {3}},
        {Render(D3DRS_ZENABLE), {1}},
        {Render(D3DRS_ALPHABLENDENABLE), {1}},
        {Render(D3DRS_ALPHATESTENABLE), {1}},
        {Render(D3DRS_STENCILENABLE), {1}}}},
      {"fog by vertices", {kFogs}, {{Render(D3DRS_FOGENABLE), {1}}, {Render(D3DRS_FOGVERTEXMODE), {1}}}},
      {"points",
       {kVertices},
       {{Render(D3DRS_POINTSCALEENABLE), {1}}, {Render(D3DRS_POINTSPRITEENABLE), {1}}},
       D3DPT_POINTLIST}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    states.Send(plain::InitialStates(host::Runtime::Nine));
    // All groups are set again, not only those that the case changes, or values that the case
    // before it had set could stay.
    for (uint32_t group = 0; group < kGroups; ++group)
      for (const State& state : StatesOf(Group(group))) Set(state.key, state.values[0]);
    // No group has stage 3, though the shaders with three rows read its texture.
    Set(Stage(3, D3DTSS_TEXTUREMAP), {0});
    for (const auto& [key, values] : test.states) Set(key, values);
    const host::D3dCommands all = states.Everything();

    // What new contexts draw comes first: nobody else is to need the engine later on.
    const std::vector<uint32_t> before = Anew(test.type);
    struct Step {
      Key key;
      Values values;
      std::vector<uint32_t> picture;
      bool isByBlock;
    };
    std::vector<Step> steps;
    uint32_t seen = 0;
    for (const Group group : test.changes)
      for (const State& state : StatesOf(group)) {
        // This is the value of the case, which may not be the first of the list. If the case has
        // set a filter to 1 and the list has 0, 1 and 2, the steps are 0, 2 and back to 1.
        const Values usual = states.Get(state.key);
        for (const Values& values : state.values) {
          if (values == usual) continue;
          Set(state.key, values);
          // Only the step that first leaves the usual value comes out of a block; further values
          // and the way back are sent directly.
          const bool isFirst = steps.empty() || steps.back().key != state.key;
          steps.push_back({state.key, values, Anew(test.type), isFirst});
          seen += steps.back().picture != before;
        }
        Set(state.key, usual);
        steps.push_back({state.key, usual, before, false});
      }
    // If hardly any change could be seen, equal pictures would prove little. Steps back are part
    // of the number of steps but never count as seen.
    EXPECT_GT(seen, steps.size() / 5);

    host::D3dContext context(*directDraw, *target, depth.get());
    // All shaders are made here, since later steps only name them. The record is back at the
    // states of the case by now, as each round above ended with the usual value.
    EXPECT_TRUE(Picture(context, MadeShaders(true).Append(all), test.type) == before);
    for (const Step& step : steps) {
      // Every other step follows directly on the one before it, so both ways are tried: states
      // still in the engine, and states that somebody else has replaced.
      if (++turns % 2) Disturb();
      // This moves the record once more, now along with the context, so that Picture finds the
      // stream of this step.
      host::D3dCommands change = Set(step.key, step.values);
      if (step.isByBlock) {
        host::D3dCommands block;
        // Between begin and end the change is recorded and not carried out; it takes effect with
        // the execute. Deleting the block frees number 1 for the next step that needs one.
        block.StateBlock(D3DHAL_STATESETBEGIN, 1).Append(change).StateBlock(D3DHAL_STATESETEND, 1);
        change = block.StateBlock(D3DHAL_STATESETEXECUTE, 1).StateBlock(D3DHAL_STATESETDELETE, 1);
      }
      EXPECT_TRUE(Picture(context, change, test.type) == step.picture)
          << "kind " << int(std::get<0>(step.key)) << ", " << std::get<1>(step.key) << ", " << std::get<2>(step.key)
          << " is " << step.values[0];
    }
    disturber.reset();
  }
}

}  // namespace

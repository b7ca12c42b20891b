// An OpenGL program changes one state between two draws, and back again. Each time it sees what a new context draws
// that has had these states from the start.
#include <map>

#include "tests/client/program.h"

using client::Program;
using host::GlCommands;

namespace {

// One state at a time is changed in a long-lived context, and the picture is compared with that of
// a fresh context which gets all states at once. A map from state to value says what both contexts
// should have at any moment; the old one is sent just the change, the fresh one the whole map.
// Afterwards the state goes back and the first picture must return. This is done from several
// starting points, as many states show only in combination with others. Pictures are read back
// from the back buffer, so nothing needs to be presented.
constexpr uint32_t kWide = 32, kHigh = 24, kSide = 8, kD24X8 = 77, kGround = 0x203050;
enum Texture : uint32_t { kFirst = 9, kSecond, kDepths };
enum Context : uint32_t { kPlain = 1, kOld, kNew };
// Values travel as 32-bit words, so floats are written as their bits: 1, 4 and 0.5.
constexpr uint32_t kOne = 0x3F800000, kFour = 0x40800000, kHalf = 0x3F000000;

using Key = std::pair<uint32_t, uint32_t>;  // a packet, and what it sets
// The first value is what the test starts from, unless a base says otherwise; the others are tried
// one after another.
struct State { Key key; std::vector<uint32_t> values; };  // first the usual one
using States = std::map<Key, uint32_t>;

constexpr Key Render(uint32_t state) { return {kPacketRenderStates, state}; }
constexpr Key Own(uint32_t state) { return {kPacketStates, state}; }
// The stage goes into the low half and the state into the high half, so state 5 of stage 1 is
// 0x00050001.
constexpr Key Sampler(uint32_t stage, uint32_t state) { return {kPacketSamplerStates, stage | state << 16}; }
constexpr Key Stage(uint32_t stage, uint32_t state) { return {kPacketStageStates, stage | state << 16}; }

// A state is put to the test by being listed here, with at least one value besides the usual one.
// Fog distances, density, biases and point size are bits of floats, so 0x41200000 is a fog end of
// 10.
std::vector<State> AllStates() {
  std::vector<State> all = {{Render(D3DRS_ZENABLE), {0, 1}},
                            {Render(D3DRS_ZWRITEENABLE), {1, 0}},
                            {Render(D3DRS_ZFUNC), {4, 5}},
                            {Render(D3DRS_CULLMODE), {1, 2, 3}},
                            {Render(D3DRS_ALPHABLENDENABLE), {0, 1}},
                            {Render(D3DRS_SRCBLEND), {5, 2}},
                            {Render(D3DRS_DESTBLEND), {6, 2}},
                            {Render(D3DRS_COLORWRITEENABLE), {15, 3}},
                            {Render(D3DRS_ALPHATESTENABLE), {0, 1}},
                            {Render(D3DRS_ALPHAFUNC), {5, 2}},
                            {Render(D3DRS_ALPHAREF), {128, 20}},
                            {Render(D3DRS_STENCILENABLE), {0, 1}},
                            {Render(D3DRS_STENCILFUNC), {8, 3}},
                            {Render(D3DRS_STENCILPASS), {1, 7}},
                            {Render(D3DRS_LIGHTING), {0, 1}},
                            {Render(D3DRS_SPECULARENABLE), {0, 1}},
                            {Render(D3DRS_LOCALVIEWER), {1, 0}},
                            {Render(D3DRS_NORMALIZENORMALS), {0, 1}},
                            {Render(D3DRS_AMBIENT), {0x202020, 0x804020}},
                            {Render(D3DRS_COLORVERTEX), {1, 0}},
                            {Render(D3DRS_DIFFUSEMATERIALSOURCE), {1, 0}},
                            {Render(D3DRS_AMBIENTMATERIALSOURCE), {0, 1}},
                            {Render(D3DRS_SHADEMODE), {2, 1}},
                            {Render(D3DRS_FOGENABLE), {0, 1}},
                            {Render(D3DRS_FOGCOLOR), {0x6080A0, 0xFF}},
                            {Render(D3DRS_FOGVERTEXMODE), {0, 3, 1}},
                            {Render(D3DRS_FOGTABLEMODE), {0, 3, 1}},
                            {Render(D3DRS_FOGSTART), {kOne, 0}},
                            {Render(D3DRS_FOGEND), {0x41200000, kFour}},
                            {Render(D3DRS_FOGDENSITY), {0x3E800000, kHalf}},
                            {Render(D3DRS_FILLMODE), {3, 2, 1}},
                            {Render(D3DRS_LINEPATTERN), {0x33330001, 0x55550002}},
                            {Render(D3DRENDERSTATE_STIPPLEENABLE), {0, 1}},
                            {Render(D3DRENDERSTATE_STIPPLEPATTERN00 + 3), {0x0F0F0F0F, 0x33333333}},
                            {Render(D3DRENDERSTATE_ROP2), {0, 7, 13}},
                            {Render(D3DRS_WRAP0), {0, 1, 7}},
                            {Render(D3DRS_CLIPPLANEENABLE), {0, 1}},
                            {Render(D3DRS_TEXTUREFACTOR), {0x80402010, 0x4080FF20}},
                            {Own(kStateOneColour), {0, 1}},
                            {Own(kStateTwoSided), {0, 1}},
                            {Own(kStateNormalise), {0, 1}},
                            {Own(kStateBackFaces), {3, 2}},
                            {Own(kStateLinePattern), {0, 1}},
                            {Own(kStateSlopeBias), {0, kOne}},
                            {Own(kStateDepthBias), {0, 0x3C000000}},
                            {Own(kStatePointOffset), {0, 1}},
                            {Own(kStateEdgeOffset), {0, 1}},
                            {Own(kStateSolidOffset), {0, 1}},
                            {Own(kStateFogTable), {0, 1}},
                            {Own(kStatePointSize), {kOne, kFour}}};
  // Both stages get the same states, but stage 1 starts with its operations disabled. Its changes
  // are mostly unseen then, until a base such as "two textures" turns the stage on.
  for (const uint32_t stage : {0, 1}) {
    const std::vector<State> more = {
        {Sampler(stage, kSamplerTexture), {stage ? kSecond : kFirst, kDepths, 0, stage ? kFirst : kSecond}},
        {Sampler(stage, kSamplerGenerated), {0, 3, 15}},
        {Sampler(stage, kSamplerSource), {1, 2, 3, 5, 6}},
        {Sampler(stage, kSamplerSource + 1), {1, 2, 3, 5, 6}},
        {Sampler(stage, kSamplerDepthCompare), {0, 1}},
        {Sampler(stage, kSamplerDepthCompare + 3), {4, 7, 3}},
        {Stage(stage, D3DTSS_COLOROP), {stage ? D3DTOP_DISABLE : D3DTOP_MODULATE, D3DTOP_SELECTARG1, D3DTOP_ADD}},
        {Stage(stage, D3DTSS_COLORARG1), {D3DTA_TEXTURE, D3DTA_TFACTOR}},
        {Stage(stage, D3DTSS_COLORARG2), {D3DTA_CURRENT, D3DTA_DIFFUSE, D3DTA_SPECULAR}},
        {Stage(stage, D3DTSS_ALPHAOP), {stage ? D3DTOP_DISABLE : D3DTOP_SELECTARG1, D3DTOP_MODULATE}},
        {Stage(stage, D3DTSS_ADDRESSU), {1, 2, 3}},
        {Stage(stage, D3DTSS_ADDRESSV), {1, 4}},
        {Stage(stage, D3DTSS_MAGFILTER), {1, 2}},
        {Stage(stage, D3DTSS_MINFILTER), {1, 2}},
        {Stage(stage, D3DTSS_BORDERCOLOR), {0, 0xFF00FF00}},
        {Stage(stage, D3DTSS_TEXCOORDINDEX), {0, 0x10000, 0x20000, 0x30000}},
        {Stage(stage, D3DTSS_TEXTURETRANSFORMFLAGS), {0, 2, 4 | D3DTTFF_PROJECTED}}};
    all.insert(all.end(), more.begin(), more.end());
  }
  return all;
}

// What draws can be like before something changes.
const struct {
  const char* name;
  // Just what differs from the usual values; it is laid over a map that has them all.
  States states;
  // How the same nine corners are read, be it as triangles, a strip of lines or points.
  host::GlPrimitive kind = host::kGlTriangles;
} kBases[] = {
    {"plain", {}},
    {"corners",
     {{Render(D3DRS_FILLMODE), 1},
      {Own(kStatePointSize), kFour},
      {Stage(0, D3DTSS_TEXTURETRANSFORMFLAGS), 4 | D3DTTFF_PROJECTED}}},
    {"shadows",
     {{Sampler(0, kSamplerTexture), kDepths},
      {Sampler(0, kSamplerDepthCompare), 1},
      {Stage(0, D3DTSS_TEXTURETRANSFORMFLAGS), 3}}},
    {"two textures", {{Stage(1, D3DTSS_COLOROP), D3DTOP_ADD}, {Stage(1, D3DTSS_ALPHAOP), D3DTOP_SELECTARG1}}},
    {"made coordinates",
     {{Sampler(0, kSamplerGenerated), 3},
      {Sampler(0, kSamplerSource), 2},
      {Stage(0, D3DTSS_TEXTURETRANSFORMFLAGS), 4 | D3DTTFF_PROJECTED}}},
    {"light", {{Render(D3DRS_LIGHTING), 1}, {Own(kStateTwoSided), 1}, {Render(D3DRS_SPECULARENABLE), 1}}},
    {"fog by pixels", {{Render(D3DRS_FOGENABLE), 1}, {Render(D3DRS_FOGTABLEMODE), 3}, {Render(D3DRS_ZENABLE), 1}}},
    {"fog by vertices", {{Render(D3DRS_FOGENABLE), 1}, {Render(D3DRS_FOGVERTEXMODE), 1}}},
    {"edges", {{Render(D3DRS_FILLMODE), 2}, {Own(kStateLinePattern), 1}, {Own(kStateEdgeOffset), 1}}},
    {"lines", {{Own(kStateLinePattern), 1}, {Stage(1, D3DTSS_COLOROP), D3DTOP_ADD}}, host::kGlLineStrip},
    {"points",
     {{Own(kStatePointSize), kFour}, {Stage(0, D3DTSS_TEXTURETRANSFORMFLAGS), 4 | D3DTTFF_PROJECTED}},
     host::kGlPoints},
    {"patterns",
     {{Render(D3DRENDERSTATE_STIPPLEENABLE), 1}, {Render(D3DRS_ZENABLE), 1}, {Own(kStateSolidOffset), 1}}},
    {"blends",
     {{Render(D3DRS_ALPHABLENDENABLE), 1}, {Render(D3DRS_ALPHATESTENABLE), 1}, {Render(D3DRS_STENCILENABLE), 1}}}};

// The parameter is an index into kBases. The helpers share the program and its pixel memory, which
// the test body has to set up before it calls them.
class ClientSingleChanges : public testing::TestWithParam<uint32_t> {
 protected:
  // Goes to the client as raw bytes, so the fields must agree with kInput in Draws: place, normal,
  // two colours and coordinates, ten words or 40 bytes.
  struct Corner { float x, y, z, normal[3]; uint32_t colour, highlight; float u, v; };

  // One packet with a single entry. For samplers and stages the key's second part already holds
  // both stage and state.
  static GlCommands Setting(const Key& key, uint32_t value) {
    return GlCommands().Packet(key.first, 1, key.second, value);
  }
  void Fill(uint32_t texture, uint32_t format, uint32_t mask) {
    std::vector<uint32_t> texels(kSide * kSide);
    // The multiplication wraps and scatters the bits, so neighbouring texels differ widely. The
    // texture's number shifts the pattern: texel 0 of kSecond equals texel 1 of kFirst. The mask
    // keeps depths within 24 bits.
    for (uint32_t i = 0; i < texels.size(); ++i) texels[i] = (i + texture) * 0x9E3779B9 & mask;
    ASSERT_EQ(program->MakeTexture(texture, kSide, texels, format), 0u);
  }
  // What no state above says.
  static GlCommands First() {
    GlCommands commands;
    commands.Drawables(client::kBack, client::kDepth).Viewport(0, 0, kWide, kHigh);
    // A perspective with its near plane at 1 and its far plane at 9. A corner at z = -4 gets depth
    // 5 - 2.25 = 2.75 and w = 4, so 0.6875, which the depth scale below turns into 0.5 * 0.6875 +
    // 0.5 = 0.84375.
    commands.Matrix(host::kGlProjection, {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -1.25f, -1}, {0, 0, -2.25f, 0}}});
    // Coordinates (u, v, 0, 1) become (u, v, u, 2). The third one gives depth comparisons
    // something that varies, and the fourth halves the others where they are projected, so both
    // kinds of transform can be told from none.
    commands.Matrix(host::kGlTexture, {{{1, 0, 1, 0}, {0, 1, 0, 0}, {0, 0, 0, 0.5f}, {0, 0, 0, 2}}});
    commands.Packet(kPacketDepthScale, 1, 0.5f, 0.5f);
    // Keeps what has x + 0.5 w of at least zero, but counts only once D3DRS_CLIPPLANEENABLE has
    // bit 0 set.
    const float plane[4] = {1, 0, 0, 0.5f};
    commands.Packet(kPacketClipPlanes, 1, 0, plane);
    // The light is on from the start, so D3DRS_LIGHTING alone decides whether it shows. Its
    // direction has length 1.
    D3DLIGHT7 sun = {};
    sun.dltType = D3DLIGHT_DIRECTIONAL;
    sun.dcvDiffuse = sun.dcvSpecular = {0.7f, 0.6f, 0.5f, 1};
    sun.dvDirection = {0.48f, 0.36f, 0.8f};
    commands.Light(0, sun).LightOn(0, true);
    // The two faces have clearly different materials, or lighting both sides would look the same
    // as lighting one.
    commands.Material(kFaceFront, {{0.9f, 0.8f, 1, 1}, {0.5f, 0.6f, 0.4f, 1}, {0.7f, 0.6f, 0.5f, 1}, {}, 10});
    return commands.Material(kFaceBack, {{0.3f, 0.9f, 0.1f, 1}, {0.9f, 0.1f, 0.4f, 1}, {}, {}, 1});
  }
  // Two triangles, and one that shows its back. Other primitives would have much said anew.
  static GlCommands Draws(host::GlPrimitive kind) {
    constexpr ClientVertexInput kInput = host::GlInputOf(host::kGlPlace3 | host::kGlNormal | host::kGlColour |
                                                         host::kGlHighlight | host::kGlCoordinates);
    // The last three corners run the other way round and lie nearer, so culling, faces and depth
    // matter. Some normals are not of length 1, which makes normalising visible, and one
    // coordinate reaches 1.6, beyond the texture's edge, for the addressing modes.
    constexpr Corner kCorners[] = {{-3, -2, -4, {0, 0, 1}, 0xFF4080C0, 0x102030, 0.1f, 0.2f},
                                   {2, -2.5f, -3, {0.5f, 0, 1}, 0xA0C08040, 0x302010, 0.9f, 0.1f},
                                   {2, 2, -5, {0, 0.5f, 1}, 0x60F0F0F0, 0x202020, 0.8f, 0.95f},
                                   {-3, -2, -4, {0, 0, 1}, 0xFF4080C0, 0x102030, 0.1f, 0.2f},
                                   {2, 2, -5, {0, 0.5f, 1}, 0x60F0F0F0, 0x202020, 0.8f, 0.95f},
                                   {-2, 2, -4, {0, 0, 0.5f}, 0xFF208020, 0x401010, 0.2f, 0.7f},
                                   {-1, 1, -2, {0, 0, 1}, 0xFFFF8000, 0x200000, 0, 0},
                                   {1, 1, -2, {0, 0, 1}, 0x80FF8000, 0x2000, 0.7f, 0.1f},
                                   {0, -1, -3, {0, 0, 1}, 0x40FF80FF, 0x20, 0.3f, 1.6f}};
    return GlCommands().Vertices(kind, kInput, kCorners, std::size(kCorners));
  }
  std::vector<uint32_t> Picture(const GlCommands& commands, uint32_t context) {
    constexpr uint32_t kAll = D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL;
    const GlCommands clear = GlCommands()
                                 .Drawables(client::kBack, client::kDepth)
                                 .Clear(kAll, kGround, {0, 0, kWide, kHigh});
    // Cleared through another context, so the tested one gets no packets but those in commands.
    // Otherwise the clear itself could make the old context send states anew and hide a change
    // that was missed.
    EXPECT_EQ(program->Send(clear, kPlain), 0u);
    EXPECT_EQ(program->Send(commands, context), 0u);
    ClientReadPixels request;
    request.resource = client::kBack;
    request.right = kWide;
    request.bottom = kHigh;
    request.pitch = kWide * 4;
    request.rowStep = 1;
    request.address = reinterpret_cast<uint32_t>(pixels);
    EXPECT_EQ(program->Ask(request), 0u);
    // Returns a copy, as the next picture is read into the same memory.
    return {pixels, pixels + kWide * kHigh};
  }
  std::vector<uint32_t> Anew(const States& states, const GlCommands& draws) {
    GlCommands commands = First();
    for (const auto& [key, value] : states) commands.Append(Setting(key, value));
    // The context is made for one picture and destroyed after it, so nothing is carried over and
    // the number kNew is free for the next call.
    EXPECT_EQ(program->MakeContext(kNew), 0u);
    std::vector<uint32_t> picture = Picture(commands.Append(draws), kNew);
    ClientDestroyContext request;
    request.context = kNew;
    EXPECT_EQ(program->Ask(request), 0u);
    return picture;
  }

  // Optional because it needs the session, which is local to the test, and has to end before that
  // unloads.
  std::optional<Program> program;
  uint32_t* pixels = nullptr;
};

}  // namespace

TEST_P(ClientSingleChanges, AreSeenAndTakenBack) {
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.modes = {{kWide, kHigh, 60}};
  Session session(profile);
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWide, kHigh, 32)) &&
              session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
  program.emplace(session, RECTL{0, 0, kWide, kHigh});
  program->Open(kWide, kHigh);
  pixels = static_cast<uint32_t*>(program->process.Allocate(kWide * kHigh * 4));
  Fill(kFirst, client::kA8R8G8B8, ~0u);
  Fill(kSecond, client::kA8R8G8B8, ~0u);
  Fill(kDepths, kD24X8, 0xFFFFFF);

  const auto& base = kBases[GetParam()];
  SCOPED_TRACE(base.name);
  const GlCommands draws = Draws(base.kind);
  const std::vector<State> all = AllStates();
  States states;
  // First the usual values for all states, then the base's own over them. From here on the map
  // says what the old context should have.
  for (const State& state : all) states[state.key] = state.values[0];
  for (const auto& [key, value] : base.states) states[key] = value;
  GlCommands commands = First();
  for (const auto& [key, value] : states) commands.Append(Setting(key, value));
  ASSERT_EQ(program->MakeContext(kOld), 0u);
  ASSERT_EQ(program->Send(commands, kOld), 0u);
  // The states went out before, without a draw, so this sends the draws alone. Its picture is what
  // all later ones are measured against.
  const std::vector<uint32_t> before = Picture(draws, kOld);
  uint32_t seen = 0, changes = 0;
  for (const State& state : all) {
    SCOPED_TRACE(testing::Message() << "packet " << state.key.first << ", state " << std::hex << state.key.second);
    // Taken from the map and not from values[0], because the base may have set another. "fog by
    // pixels" starts with D3DRS_ZENABLE at 1, so there 0 is the value to try. A copy is needed,
    // since the map's entry changes below.
    const uint32_t usual = states[state.key];
    for (const uint32_t value : state.values) {
      if (value == usual) continue;
      states[state.key] = value;
      // Values follow each other without going back in between: D3DRS_CULLMODE goes from 1 to 2,
      // from 2 to 3, and then back to 1. The old context hears of this one state alone.
      const std::vector<uint32_t> now = Picture(Setting(state.key, value).Append(draws), kOld);
      EXPECT_TRUE(now == Anew(states, draws)) << "becomes " << value;
      ++changes;
      // Counts the changes that can be seen at all. Equal pictures are no failure, as a state may
      // have no effect with this base.
      seen += now != before;
    }
    states[state.key] = usual;
    // Also brings the old context back to the base, so the next state starts from there.
    EXPECT_TRUE(Picture(Setting(state.key, usual).Append(draws), kOld) == before) << "is " << usual << " again";
  }
  // Guards against draws that show too little to prove anything. The division rounds down: of 80
  // changes, at least 11 must alter the picture.
  EXPECT_GT(seen, changes / 8);
  // Ends the program, and with it the memory behind pixels, while the session is still loaded.
  program.reset();
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

// One test for each entry of kBases; a new entry is picked up by itself.
INSTANTIATE_TEST_SUITE_P(, ClientSingleChanges, testing::Range(0u, uint32_t(std::size(kBases))));

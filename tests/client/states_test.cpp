// What programs set for their draws.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <optional>
#include <random>

#include "platform/d3d.h"
#include "tests/client/desktop.h"
#include "tests/random.h"

using client::Program;

namespace {

using Words = std::vector<uint32_t>;

// The left operand is taken by value, so in a chain of sums the packet built so far is moved along
// and the next part is appended to it.
Words operator+(Words a, const Words& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}
// Packets consist of 32-bit words, so a float goes in by its bits: 1.0f becomes 0x3F800000, not 1.
uint32_t Word(float value) { return std::bit_cast<uint32_t>(value); }
Words Floats(std::initializer_list<float> values) {
  Words words;
  for (const float value : values) words.push_back(Word(value));
  return words;
}

// A window full of one surface, on a blue ground.
class ClientStates : public client::Desktop {
 protected:
  // A texture's pages have the handle kPages plus the texture's number, 17 for kTexture, so two
  // textures in one test have buffers of their own. kBlue is written the way Shown gives pixels,
  // as 0xRRGGBB.
  static constexpr uint32_t kTexture = 7, kPages = 10, kBlue = 0x0000FF;

  ClientStates() : Desktop(100, 80) {}
  // The base class goes first, as the program is made from its session. The window covers 40 by 40
  // pixels from (20, 20) to (60, 60) of the 100 by 80 screen; the sizes and pixel positions in
  // Shown and in the tests rest on these numbers.
  void SetUp() override {
    Desktop::SetUp();
    program.emplace(session, RECTL{20, 20, 60, 60});
    program->Open(width, height);
  }
  // The reverse of SetUp: the program goes while the session it was made from is still there.
  void TearDown() override {
    program.reset();
    Desktop::TearDown();
  }

  // The first word tells what a vertex holds. The bits from 16 on count its texture coordinates:
  // 0x822 alone has none, with 2 << 16 it has two, with 4 << 16 four. The vertices that follow
  // must have just as many words.
  static Words Input(uint32_t format) { return {format, 0, 0, ~0u, ~0u, ~0u, ~0u}; }
  // On the screen already; the colour's bytes are red, green, blue, alpha. The texture is seen once.
  static Words Flat(uint32_t colour) {
    // The 5 is a strip of triangles, which is why the corners go row by row and not around; the 4
    // counts them. As an example of the colour's order, 0xFF0000FF is opaque red and 0xFFFF0000
    // opaque blue.
    Words packet = Words{kPacketVertices, 1, 5} + Input(0x822 | 2 << 16) + Words{4, 0, 0, 0};
    for (const float y : {0.0f, 1.0f})
      for (const float x : {0.0f, 1.0f})
        packet = packet + Floats({40 * x, 40 * y, 0.5f, 1}) + Words{colour} + Floats({x, y});
    return packet;
  }
  // In space, with a normal and a colour. The corners of its front run clockwise.
  static Words Body(std::array<float, 3> normal, uint32_t colour, bool isTurned = false) {
    // Corners at -1 and 1 fill the viewport under the matrix of Space, which turns the z of -10
    // into a depth of 0.5. isTurned mirrors x: the same square is covered, but its corners run the
    // other way round and the viewer sees its back. The normal isn't turned with it, so callers
    // pass one that fits.
    Words packet = Words{kPacketVertices, 1, 5} + Input(1 | 1 << 2 | 2 << 4) + Words{4, 0, 0, 0};
    for (const float y : {1.0f, -1.0f})
      for (const float x : {-1.0f, 1.0f})
        packet = packet + Floats({isTurned ? -x : x, y, -10, normal[0], normal[1], normal[2]}) + Words{colour};
    return packet;
  }
  // The projection maps z from 0 to -20 onto depths from 0 to 1 and leaves x and y alone. Culling
  // is off, as 1 is D3DCULL_NONE, so backs are drawn too. Depth tests and lighting are switched
  // off here, so packets that switch them on have to come after this one.
  static Words Space() {
    return Words{kPacketTransforms, 1, 3} + Floats({1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -0.05f, 0, 0, 0, 0, 1}) +
           Words{kPacketRenderStates,
                 3,
                 D3DRS_CULLMODE,
                 1,
                 D3DRS_ZENABLE,
                 0,
                 D3DRS_LIGHTING,
                 0,
                 kPacketViewport,
                 1,
                 0,
                 0,
                 40,
                 40};
  }
  // The 17 floats have the order of D3DMATERIAL7: diffuse, ambient, specular, emissive and power.
  // Ambient and emissive are black, so what is seen comes from the two colours given.
  static Words Material(uint32_t faces, std::initializer_list<float> diffuse, std::initializer_list<float> specular) {
    return Words{kPacketMaterials, 1, faces} + Floats(diffuse) + Floats({0, 0, 0, 1}) + Floats(specular) +
           Floats({0, 0, 0, 1, 4});
  }
  // White, from the viewer.
  static Words Lit(uint32_t type = 3, std::initializer_list<float> direction = {0, 0, 1}) {
    // The words from type on have the order of D3DLIGHT7. Type 3 is a directional light; its
    // diffuse and specular colours are white and its ambient one is black. The direction points
    // towards the light, since the tests expect normals of (0, 0, 1) to be lit.
    return Words{kPacketRenderStates, 1, D3DRS_LIGHTING, 1, kPacketLights, 2, 0, 2, type} +
           Floats({1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 2}) + Floats(direction) + Floats({0, 0, 1, 0, 0, 0, 0}) +
           Words{0, 0};
  }
  // Its left half is red, the right one green.
  void MakeTexture(uint32_t format = client::kA8R8G8B8, uint32_t left = 0xFFFF0000, uint32_t right = 0xFF00FF00,
                   uint32_t texture = kTexture) {
    // A failed assertion leaves only this function, so the test itself goes on. The 64 texels take
    // 256 bytes of the buffer's 4096.
    constexpr uint32_t kSide = 8;
    ASSERT_EQ(program->Make(texture, {.kind = kResourceTexture, .format = format, .width = kSide, .height = kSide}),
              0u);
    // Texels reach the texture through a buffer that has two addresses: the program writes at
    // pages.address, and the upload names pages.deviceAddress.
    ClientCreateBuffer buffer;
    buffer.buffer = kPages + texture;
    buffer.kind = kBufferInPages;
    buffer.size = 4096;
    ClientCreateBufferReply pages = {};
    ASSERT_EQ(program->Ask(buffer, &pages), 0u);
    // Both members are overwritten by the next call, so they belong to the texture made last.
    texels = reinterpret_cast<uint32_t*>(pages.address);
    devicePages = pages.deviceAddress;
    // Columns 0 to 3 get the left value and 4 to 7 the right one. A texel is 5 pixels wide when
    // the texture fills the window, so the pixels that Shown reads lie well inside their halves.
    for (uint32_t i = 0; i < kSide * kSide; ++i) texels[i] = i % kSide < kSide / 2 ? left : right;
    ASSERT_EQ(program->Send(Upload(texture)), 0u);
  }
  // It uses the device's address from the last MakeTexture, so texture must be the one made last.
  // The box of 8, 8, 1 has to agree with kSide there. Sending this again brings changed texels
  // into the texture.
  Words Upload(uint32_t texture = kTexture) const {
    return {kPacketUploads, 1, kPages + texture, 0, 0, 0, devicePages, 0, 0, texture, 0, 0, 0, 8, 8, 1, 0, 0, 0, 0};
  }
  // A state's name stands in the upper half of a word and the stage, here 0, in the lower one. The
  // stage hands on the texel alone, so the vertices' colour has no influence.
  static Words Textured() {
    return {kPacketSamplerStates,   1,
            kSamplerTexture << 16,  kTexture,
            kPacketStageStates,     2,
            D3DTSS_COLOROP << 16,   D3DTOP_SELECTARG1,
            D3DTSS_COLORARG1 << 16, D3DTA_TEXTURE};
  }

  // A pixel in each half of the window.
  std::array<uint32_t, 2> Shown(const Words& packets) {
    // States hold from one call to the next, and many tests use this by sending just what differs.
    // The clear comes first, so a pixel that is still kBlue tells that nothing was drawn there.
    // ASSERT_EQ can't be used in a function that returns a value.
    EXPECT_EQ(program->Send(Program::Clear(kBlue, {0, 0, 40, 40}) + packets), 0u);
    EXPECT_EQ(program->Present(40, 40), 0u);
    const std::vector<uint32_t> pixels = Pixels(session.Pdev());
    // Columns 30 and 50 of the screen's row 40 are (10, 20) and (30, 20) in the window. The mask
    // drops the fourth byte, so alpha isn't compared.
    return {pixels[40 * width + 30] & 0xFFFFFF, pixels[40 * width + 50] & 0xFFFFFF};
  }
  static std::array<uint32_t, 2> All(uint32_t colour) { return {colour, colour}; }

  std::optional<Program> program;
  uint32_t* texels = nullptr;
  uint32_t devicePages = 0;
};

// The first colour times a constant, and a texel added to it.
CombinerProgramDesc Described(bool hasTexture) {
  constexpr uint32_t kNone = 255, kR0 = 4, kConstant = 14, kDiffuse = 16;
  CombinerProgramDesc program = {};
  program.stageCount = hasTexture ? 2 : 1;
  const ClientCombinerInput none = {kNone, 0, 0};
  // Operation 3 multiplies its inputs and leaves the result in kR0 for the next stage; 255 marks
  // an input that isn't used.
  program.stages[0].colour = {3, kR0, 0, 1, {{kDiffuse, 0, 0}, {kConstant, 0, 0}, none}};
  program.stages[0].constants[0] = {1, {0.5f, 0.5f, 1, 1}};
  // Operation 1 adds. Input 0 is the texel of the first read. Without a texture, stageCount leaves
  // this stage out.
  program.stages[1].colour = {1, kR0, 0, 1, {{kR0, 0, 0}, {0, 0, 0}, none}};
  program.readCount = hasTexture;
  program.reads[0].isOn = hasTexture;
  return program;
}
// The description goes into a packet just as it lies in memory. Its size has to be a multiple of
// 4, or the division would leave too few words for the copy.
Words WordsOf(const CombinerProgramDesc& program) {
  Words words(sizeof program / 4);
  std::memcpy(words.data(), &program, sizeof program);
  return words;
}

}  // namespace

TEST_F(ClientStates, DescribePixels) {
  MakeTexture();
  // Red times the constant's 0.5 is 127.5, which shows as 0x80.
  EXPECT_EQ(Shown(Words{kPacketPixelProgram, 1} + WordsOf(Described(false)) + Flat(0xFF0000FF)), All(0x800000));
  EXPECT_EQ(Shown(Words{kPacketStageConstants, 1, 0, 0} + Floats({1, 0, 0, 1}) + Flat(0xFF0000FF)), All(0xFF0000));
  // Blue times the description's own 1 stays full, and the texel adds red on the left and green on
  // the right. The constant set just before has no blue, so a new description must have brought
  // its own constants back.
  EXPECT_EQ(Shown(Textured() + Words{kPacketPixelProgram, 1} + WordsOf(Described(true)) + Flat(0xFFFF0000)),
            (std::array<uint32_t, 2>{0xFF00FF, 0x00FFFF}));
  // A shader with a handle, with its own constants; without it the description holds again.
  const Words on = {kPacketStates, 2, kStatePixelShader, 3, kStatePixelShaderOn, 1};
  EXPECT_EQ(Shown(Words{kPacketCreatePixelShader, 1, 3} + WordsOf(Described(false)) + on + Flat(0xFF00FF00)),
            All(0x008000));
  // While the shader is on, the packet for constants changes the shader's: green is now multiplied
  // by 1 instead of 0.5.
  EXPECT_EQ(Shown(Words{kPacketStageConstants, 1, 0, 0} + Floats({0, 1, 0, 1}) + Flat(0xFF00FF00)), All(0x00FF00));
  // A shader that is deleted but still switched on makes the draw vanish, while Send still returns
  // 0, as Shown expects.
  EXPECT_EQ(Shown(Words{kPacketDeletePixelShader, 1, 3} + Flat(0xFF00FF00)), All(kBlue));
  // Black times a constant stays black, so the texels alone show, and with them that the
  // description with a texture is in force.
  EXPECT_EQ(Shown(Words{kPacketStates, 1, kStatePixelShaderOn, 0} + Flat(0xFF000000)),
            (std::array<uint32_t, 2>{0xFF0000, 0x00FF00}));
  // Nobody can do that.
  CombinerProgramDesc wrong = Described(true);
  wrong.reads[0].operation = 17;
  EXPECT_EQ(Shown(Words{kPacketPixelProgram, 1} + WordsOf(wrong) + Flat(0xFF00FF00)), All(kBlue));
}

// Each stage has two constants.
TEST_F(ClientStates, GivePixelsConstants) {
  constexpr uint32_t kAdd = 1, kR0 = 4, kFirst = 14, kSecond = 15;
  // With this unit a constant shows as the byte it is written with, so sums can be read off: 0x10
  // * kUnit gives 0x10.
  constexpr float kUnit = 1 / 255.0f;
  CombinerProgramDesc program = {};
  program.stageCount = 3;
  const auto add = [&](uint32_t stage, uint32_t a, uint32_t b) {
    program.stages[stage].colour = {kAdd, kR0, 0, 1, {{a, 0, 0}, {b, 0, 0}, {255, 0, 0}}};
  };
  add(0, kFirst, kSecond);
  add(1, kR0, kFirst);
  add(2, kR0, kSecond);
  // The sizes and channels tell the four constants apart. Red 0x10 and 0x40 come from stage 0,
  // green 0x10 from stage 1 and green 0x40 from stage 2, which makes 0x505000.
  program.stages[0].constants[0] = {1, {0x10 * kUnit, 0, 0, 1}};
  program.stages[0].constants[1] = {1, {0x40 * kUnit, 0, 0, 1}};
  program.stages[1].constants[0] = {1, {0, 0x10 * kUnit, 0, 1}};
  program.stages[2].constants[1] = {1, {0, 0x40 * kUnit, 0, 1}};
  // The program doesn't read the vertices' white, so what is shown consists of constants alone.
  const auto set = [](uint32_t constant, uint32_t stage, std::initializer_list<float> value) {
    return Words{kPacketStageConstants, 1, constant, stage} + Floats(value) + Flat(~0u);
  };
  const Words handle = {kPacketStates, 2, kStatePixelShader, 3, kStatePixelShaderOn, 1};
  // The same steps run for a description and for a shader with a handle. The second round begins
  // with the constants in program again, untouched by what the first one set.
  for (const Words& start : {Words{kPacketPixelProgram, 1} + WordsOf(program),
                             Words{kPacketCreatePixelShader, 1, 3} + WordsOf(program) + handle}) {
    EXPECT_EQ(Shown(start + Flat(~0u)), All(0x505000));
    // Blue 0x20 takes the place of green 0x40 in the last stage, so green falls from 0x50 to 0x10.
    EXPECT_EQ(Shown(set(1, 2, {0, 0, 0x20 * kUnit, 1})), All(0x501020));
    EXPECT_EQ(Shown(set(0, 1, {0, 0, 0x04 * kUnit, 1})), All(0x500024));
    // Green 0x08 replaces red 0x40 in stage 0, and red 0x10 is left from that stage's other
    // constant.
    EXPECT_EQ(Shown(set(1, 0, {0, 0x08 * kUnit, 0, 1})), All(0x100824));
    EXPECT_EQ(Shown(set(2, 0, {1, 1, 1, 1})), All(0x100824));  // there is no such constant
  }
}

TEST_F(ClientStates, RunVertexShaders) {
  // A place and two colours. The shader takes one of them times c5.
  struct Corner { float x, y, z, w; uint32_t first, second; };
  // Colours in streams have Direct3D's order with blue in the lowest byte, unlike those in Flat.
  // Here 0xFFFFFF00 is yellow.
  constexpr uint32_t kWhite = 0xFFFFFFFF, kYellow = 0xFFFFFF00;
  constexpr Corner kQuad[] = {{-1, -1, 0.5f, 1, kWhite, kYellow},
                              {1, -1, 0.5f, 1, kWhite, kYellow},
                              {1, 1, 0.5f, 1, kWhite, kYellow},
                              {-1, 1, 0.5f, 1, kWhite, kYellow}};
  constexpr uint32_t kStream = 3, kShader = 0x31;
  // The addresses in requests are those of copies in the program's own process. The cast needs
  // pointers of 32 bits.
  const auto user = [&](const void* data, uint32_t bytes) {
    void* copy = program->process.Allocate(bytes);
    std::memcpy(copy, data, bytes);
    return reinterpret_cast<uint32_t>(copy);
  };
  ClientCreateStream stream;
  stream.stream = kStream;
  stream.size = sizeof kQuad;
  stream.address = user(kQuad, sizeof kQuad);
  ASSERT_EQ(program->Ask(stream), 0u);
  // After the handle come the lengths in bytes: 5 words of declaration make 20 and 9 words of
  // function make 36. The declaration puts the place into v0 and the two colours into the given
  // registers. The function reads v5, so shader(5, 6) shows the first colour and shader(6, 5) the
  // second.
  const auto shader = [](uint32_t ofFirst, uint32_t ofSecond) {
    return Words{kShader, 20, 36, 0x20000000, 0x40030000, 0x40040000 | ofFirst, 0x40040000 | ofSecond, 0xFFFFFFFF,
                 0xFFFE0101, 1, 0xC00F0000, 0x90E40000,               // mov oPos, v0
                 5, 0xD00F0000, 0x90E40005, 0xA0E40005, 0xFFFF};      // mul oD0, v5, c5
  };
  ClientCreateShader request;
  const Words tokens = shader(5, 6);
  request.address = user(tokens.data(), tokens.size() * 4);
  // Before its context is set the request is refused; with 1 the same request succeeds.
  EXPECT_EQ(program->Ask(request), uint32_t{kClientContextZero});
  request.context = 1;
  ASSERT_EQ(program->Ask(request), 0u);

  const auto factor = [](std::initializer_list<float> values) {
    return Words{kPacketConstants, 1, 5, 1} + Floats(values);
  };
  // sizeof(Corner), 24 bytes, is the step from one vertex to the next. The draw names no shader,
  // so it runs whichever is set at the time.
  const Words draw = {kPacketStreams, 1, 0, kStream, sizeof(Corner), 0,
                      kPacketRangeDraws, 1, kRangeOfVertices, 4, host::kGlQuads, 0, 0, 0, 0, 4, 0, 4};
  // This is sent with the first draw alone. The later ones rely on the viewport, the shader and
  // its switch staying as they are.
  const Words start = host::GlCommands()
                          .Viewport(0, 0, 40, 40)
                          .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                          .Packet(kPacketSetShader, 1, kShader)
                          .State(kStateShaderByHandle, 1)
                          .Words();
  EXPECT_EQ(Shown(start + factor({1, 0, 1, 1}) + draw), All(0xFF00FF));
  EXPECT_EQ(Shown(factor({0, 1, 1, 1}) + draw), All(0x00FFFF));
  // The same program with the other colour.
  EXPECT_EQ(Shown(Words{kPacketBindShader, 1} + shader(6, 5) + draw), All(0x00FF00));
  // And without it.
  EXPECT_EQ(Shown(Words{kPacketStates, 1, kStateShaderByHandle, 0} + Flat(0xFF0000FF)), All(0xFF0000));
  // The shader was off for one draw. Yellow times (0, 1, 1) is green, so both the program bound
  // last and c5 have been kept meanwhile.
  EXPECT_EQ(Shown(Words{kPacketStates, 1, kStateShaderByHandle, 1} + draw), All(0x00FF00));
  EXPECT_EQ(Shown(Words{kPacketDeleteShader, 1, kShader} + draw), All(kBlue));
}

// Direct3D's states for textures have the program's own numbers here.
TEST_F(ClientStates, NameTexturesInThreeWays) {
  MakeTexture();
  // The halves are swapped, so a single look tells which texture was drawn.
  MakeTexture(client::kA8R8G8B8, 0xFF00FF00, 0xFFFF0000, kTexture + 5);
  // Textured is of no use here, since it binds kTexture by a sampler state of its own.
  const auto draw = [](uint32_t texture, uint32_t way) {
    host::GlCommands commands;
    if (way == 0) commands.Sampler(0, kSamplerTexture, texture);
    else if (way == 1) commands.Render(D3DRENDERSTATE_TEXTUREHANDLE, texture);
    else commands.Stage(0, D3DTSS_TEXTUREMAP, texture);
    return commands.Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE).Words() +
           Flat(0xFFFFFFFF);
  };
  const std::array<uint32_t, 2> first = {0xFF0000, 0x00FF00}, second = {0x00FF00, 0xFF0000};
  // Each way draws both textures. The next way starts while the second one is still bound, so it
  // has to overrule what the way before it has set.
  for (const uint32_t way : {0, 1, 2}) {
    EXPECT_EQ(Shown(draw(kTexture, way)), first) << way;
    EXPECT_EQ(Shown(draw(kTexture + 5, way)), second) << way;
  }
}

TEST_F(ClientStates, HaveLightFromEverywhere) {
  // The material's other colours stay black and no light is switched on, so the ambient colour
  // times the material's is what remains. With 0.4 and 0.8, red and green both come to 102; blue
  // is 0 because the material has none.
  D3DMATERIAL7 material = {};
  material.ambient = {1, 0.5f, 0, 1};
  const Words start = Space() + host::GlCommands().Render(D3DRS_LIGHTING, 1).Material(kFaceFront, material).Words();
  for (const auto& [red, green] : {std::pair{0.4f, 0.8f}, {0.8f, 0.4f}, {0.0f, 0.0f}}) {
    const uint32_t shown = Shown(start + Words{kPacketAmbient, 1} + Floats({red, green, 1, 1}) + Body({0, 0, 1}, 0))[0];
    EXPECT_NEAR(shown >> 16, red * 255, 2);
    EXPECT_NEAR(shown >> 8 & 255, green * 127.5f, 2);
    EXPECT_EQ(shown & 255, 0u);
  }
}

// The ground is blue. Codes behind Direct3D's are the constant and what is missing to 1, of the colours or of alpha.
TEST_F(ClientStates, BlendWithAConstant) {
  constexpr uint32_t kConstant = 14, kRest = 15, kAlpha = 16, kRestOfAlpha = 17;
  const auto shown = [&](uint32_t source, uint32_t destination, std::initializer_list<float> constant) {
    const Words states = host::GlCommands()
                             .Render(D3DRS_ALPHABLENDENABLE, 1)
                             .State(kStateSourceBlend, source)
                             .State(kStateSourceBlendAlpha, source)
                             .State(kStateDestinationBlend, destination)
                             .State(kStateDestinationBlendAlpha, destination)
                             .Words();
    // The surface is yellow and the ground blue, so red and green show the source's factor and
    // blue the destination's.
    return Shown(states + Words{kPacketBlendColour, 1} + Floats(constant) + Flat(0xFF00FFFF))[0];
  };
  const auto expect = [](uint32_t colour, double red, double green, double blue) {
    EXPECT_NEAR(colour >> 16, red * 255, 2);
    EXPECT_NEAR(colour >> 8 & 255, green * 255, 2);
    EXPECT_NEAR(colour & 255, blue * 255, 2);
  };
  // Red is 0.2 and green 0.4 of the source, and blue is 1 - 0.7 of the ground.
  expect(shown(kConstant, kRest, {0.2f, 0.4f, 0.7f, 0.9f}), 0.2, 0.4, 0.3);
  expect(shown(kRest, kConstant, {0.2f, 0.4f, 0.7f, 0.9f}), 0.8, 0.6, 0.7);
  // The constant's alpha of 0.9 counts for red and green alike, and what it leaves, 0.1, for blue.
  expect(shown(kAlpha, kRestOfAlpha, {0.2f, 0.4f, 0.7f, 0.9f}), 0.9, 0.9, 0.1);
  expect(shown(kAlpha, kRestOfAlpha, {0.2f, 0.4f, 0.7f, 0.3f}), 0.3, 0.3, 0.7);
}

// Alpha has factors of its own. What it has become shows by a last draw that is as light as it.
TEST_F(ClientStates, BlendAlphaApart) {
  constexpr uint32_t kOfTarget = D3DBLEND_DESTALPHA, kZero = D3DBLEND_ZERO, kOne = D3DBLEND_ONE;
  const auto states = [](uint32_t source, uint32_t sourceAlpha, uint32_t destination, uint32_t destinationAlpha) {
    return host::GlCommands()
        .Render(D3DRS_ALPHABLENDENABLE, 1)
        .State(kStateSourceBlend, source)
        .State(kStateSourceBlendAlpha, sourceAlpha)
        .State(kStateDestinationBlend, destination)
        .State(kStateDestinationBlendAlpha, destinationAlpha)
        .Words();
  };
  const auto shown = [&](uint32_t source, uint32_t sourceAlpha, uint32_t destination, uint32_t destinationAlpha) {
    // The first draw replaces the ground and leaves an alpha of 0x66. The second brings 0x33 with
    // the factors under test. The third is white times the target's alpha and drops the colour
    // that was there, so its green is the alpha that the second one left.
    return Shown(states(kOne, kOne, kZero, kZero) + Flat(0x66FFFFFF) +
                 states(source, sourceAlpha, destination, destinationAlpha) + Flat(0x33FFFFFF) +
                 states(kOfTarget, kOne, kZero, kZero) + Flat(0xFFFFFFFF))[0] >> 8 & 255;
  };
  EXPECT_NEAR(shown(kOne, kOne, kOne, kOne), 0x99, 3);
  // The colours are still added, but alpha is the source's 0x33 alone, so the two pairs of factors
  // are kept apart.
  EXPECT_NEAR(shown(kOne, kOne, kOne, kZero), 0x33, 3);
  EXPECT_NEAR(shown(kOne, kZero, kOne, kOne), 0x66, 3);
  EXPECT_NEAR(shown(kZero, kOne, kZero, kZero), 0x33, 3);
}

// Each level has its own colour.
TEST_F(ClientStates, ChooseLevels) {
  constexpr uint32_t kLevels[] = {0xFFFF0000, 0xFF00FF00, 0xFFFFFF00, 0xFF00FFFF}, kSide = 8;
  ASSERT_EQ(program->Make(kTexture, {.flags = kResourceMipmapped,
                                     .kind = kResourceTexture,
                                     .format = client::kA8R8G8B8,
                                     .width = kSide,
                                     .height = kSide,
                                     .smallerLevels = 3}),
            0u);
  const ClientCreateBufferReply pages = program->MakePages(kPages, 4096);
  // One buffer serves the four levels in turn. Each is filled and its upload sent before the next
  // one overwrites the pages. The sides are 8, 4, 2 and 1.
  for (uint32_t level = 0; level < 4; ++level) {
    const LONG side = kSide >> level;
    std::fill_n(reinterpret_cast<uint32_t*>(pages.address), side * side, kLevels[level]);
    ClientTextureUpload upload = {};
    upload.buffer = kPages;
    upload.deviceAddress = pages.deviceAddress;
    upload.destination = kTexture;
    upload.box = {0, 0, 0, side, side, 1};
    upload.level = level;
    ASSERT_EQ(program->Send(host::GlCommands().Packet(kPacketUploads, 1, upload)), 0u);
  }
  struct Corner { float x, y, z, w, u, v; };
  // With one repeat 8 texels spread over 40 pixels, which asks for level 0. With 20 repeats there
  // are 160 texels for 40 pixels; four texels for a pixel are two halvings, so level 2 is due.
  const auto draw = [](float repeats) {  // 20 of them: four texels for a pixel
    const Corner corners[] = {{0, 0, 0.5f, 1, 0, 0},
                              {40, 0, 0.5f, 1, repeats, 0},
                              {0, 40, 0.5f, 1, 0, repeats},
                              {40, 40, 0.5f, 1, repeats, repeats}};
    return host::GlCommands()
        .Vertices(host::kGlTriangleStrip, host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlCoordinates),
                  corners, 4)
        .Words();
  };
  // Point filtering between levels picks one of them instead of mixing two, so the colours can be
  // compared exactly.
  const Words start = Textured() + Words{kPacketStageStates, 1, D3DTSS_MIPFILTER << 16, D3DTFP_POINT};
  const auto limits = [](float least, float most, uint32_t last) {
    return host::GlCommands()
        .Sampler(0, kSamplerLeastLevel, Word(least))
        .Sampler(0, kSamplerMostLevel, Word(most))
        .Sampler(0, kSamplerLastLevel, last)
        .Words();
  };
  // A least level of 3 forces the smallest one even onto an enlarged texture. A most level of 1
  // and a last level of 1 both stop the level of 2, due for 20 repeats, at 1.
  const struct { float repeats, least, most; uint32_t last, shown; } kCases[] = {
      {1, 0, 15, 15, 0},  {20, 0, 15, 15, 2}, {1, 1, 15, 15, 1},  {1, 3, 15, 15, 3},
      {20, 0, 1, 15, 1},  {20, 0, 15, 1, 1},  {20, 0, 15, 0, 0},  {20, 3, 15, 15, 3},
  };
  for (const auto& c : kCases)
    EXPECT_EQ(Shown(start + limits(c.least, c.most, c.last) + draw(c.repeats)), All(kLevels[c.shown] & 0xFFFFFF))
        << c.repeats << ": " << c.least << " - " << c.most << ", " << c.last;
}

// A body that lies where another one does comes out before it by its bias, as long as this counts for its filling.
TEST_F(ClientStates, BiasDepths) {
  struct Place { float x, y, z, w; uint32_t colour; };
  constexpr ClientVertexInput kInput = host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour);
  const auto triangle = [&](uint32_t colour) {
    const Place corners[] = {{8, 8, 0.5f, 1, colour}, {32, 8, 0.5f, 1, colour}, {8, 32, 0.5f, 1, colour}};
    return host::GlCommands().Vertices(host::kGlTriangles, kInput, corners, 3);
  };
  // Under D3DCMP_LESS a second triangle at the same depth of 0.5 fails, unless a bias brings it
  // nearer.
  const host::GlCommands start = host::GlCommands()
                                     .Drawables(client::kBack, client::kDepth)
                                     .Clear(D3DCLEAR_ZBUFFER, 0, {0, 0, 40, 40}, 1)
                                     .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                                     .Render(D3DRS_ZENABLE, 1)
                                     .Render(D3DRS_ZWRITEENABLE, 1)
                                     .Render(D3DRS_ZFUNC, D3DCMP_LESS);
  // Each switch stands beside the one fill mode that it counts for.
  const std::pair<ClientState, uint32_t> kinds[] = {{kStatePointOffset, D3DFILL_POINT},
                                                    {kStateEdgeOffset, D3DFILL_WIREFRAME},
                                                    {kStateSolidOffset, D3DFILL_SOLID}};
  for (const float bias : {-0.01f, 0.01f})
    for (const auto& [state, ofState] : kinds)
      for (const auto& [ignored, fill] : kinds) {
        host::GlCommands commands = start;
        commands.Append(triangle(0xFF0000FF));
        commands.State(state, 1).State(kStateDepthBias, Word(bias)).Render(D3DRS_FILLMODE, fill);
        // The switch and the fill mode are put back because states hold over the rounds, and the
        // next red triangle has to be solid and without bias.
        commands.Append(triangle(0xFF00FF00)).State(state, 0).Render(D3DRS_FILLMODE, D3DFILL_SOLID);
        Shown(commands.Words());
        // Green is expected in 3 of the 18 rounds: with the bias of -0.01, where the switch fits
        // the fill mode.
        const uint32_t expected = bias < 0 && fill == ofState ? 0x00FF00 : 0xFF0000;
        // Screen pixel (28, 28) is (8, 8) in the window, a corner of the triangles, which is
        // covered whether they are drawn as points, edges or solid.
        EXPECT_EQ(Pixels(session.Pdev())[28 * width + 28] & 0xFFFFFF, expected)
            << state << ", filling " << fill << ", " << bias;
      }
}

TEST_F(ClientStates, HavePointsOfTheirSize) {
  struct Place { float x, y, z, w; uint32_t colour; };
  constexpr Place kPoint = {20, 20, 0.5f, 1, 0xFF0000FF};
  constexpr auto kSized = static_cast<host::GlPrimitive>(9);  // the others are pixels
  constexpr ClientVertexInput kInput = host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour);
  for (const uint32_t size : {1, 3, 8}) {
    const host::GlCommands point = host::GlCommands()
                                       .State(kStatePointSize, Word(float(size)))
                                       .Vertices(kSized, kInput, &kPoint, 1);
    Shown(point.Words());
    const std::vector<uint32_t> pixels = Pixels(session.Pdev());
    const auto isRed = [](uint32_t pixel) { return (pixel & 0xFFFFFF) == 0xFF0000; };
    // The count goes over the whole screen, so the point has to be a full square and nothing more:
    // 9 pixels for a size of 3, 64 for 8.
    EXPECT_EQ(std::count_if(pixels.begin(), pixels.end(), isRed), size * size);
  }
}

// An enlarged body has shorter normals.
TEST_F(ClientStates, MakeNormalsWhole) {
  // Normals shrink by what places grow. At 1.5 a normal of length 1 is left with 2/3, and the
  // light on it falls from 255 to 170.
  const Words larger = Words{kPacketTransforms, 1, host::kGlModelView} +
                       Floats({1.5f, 0, 0, 0, 0, 1.5f, 0, 0, 0, 0, 1.5f, 0, 0, 0, 0, 1});
  const Words start = Space() + Lit() + Material(kFaceFront, {1, 0, 0, 1}, {0, 0, 0, 0}) + larger;
  // Off, on and off again, so the switch has to work in both directions.
  for (const uint32_t isOn : {0, 1, 0})
    EXPECT_NEAR(Shown(start + Words{kPacketStates, 1, kStateNormalise, isOn} + Body({0, 0, 1}, 0))[0] >> 16,
                isOn ? 255 : 170, 2);
}

// By depth, or by the distance to the viewer, to whom all corners are equally near.
TEST_F(ClientStates, MeasureFog) {
  const auto scale = [](uint32_t which, float x, float z) {
    return Words{kPacketTransforms, 1, which} + Floats({x, 0, 0, 0, 0, 1, 0, 0, 0, 0, z, 0, 0, 0, 0, 1});
  };
  // The model view stretches x to 10 and the projection brings it back to 1, so the window stays
  // filled while the corners lie at 10 to the side, 1 up or down and 10 deep. That is sqrt(201),
  // about 14.2, from the viewer. This projection replaces the one in Space and must follow it.
  const Words start = Space() + scale(host::kGlModelView, 10, 1) + scale(host::kGlProjection, 0.1f, -0.05f) +
                      host::GlCommands()
                          .Render(D3DRS_FOGENABLE, 1)
                          .Render(D3DRS_FOGCOLOR, 0xFF0000)
                          .RenderFloat(D3DRS_FOGSTART, 0)
                          .RenderFloat(D3DRS_FOGEND, 20)
                          .Render(D3DRS_FOGVERTEXMODE, D3DFOG_LINEAR)
                          .Words();
  // The red fog has no green, so green tells how much of the body is left: by depth 1 - 10 / 20,
  // about 127, and by distance 1 - 14.2 / 20, about 74.
  for (const uint32_t byDistance : {0, 1, 0})
    EXPECT_NEAR(
        Shown(start + Words{kPacketStates, 1, kStateFogTable, byDistance} + Body({0, 0, 1}, 0xFF00FF00))[0] >> 8 & 255,
        (1 - (byDistance ? std::sqrt(201.0) : 10) / 20) * 255, 3);
}

// One texture moves the coordinates of another one, by the program's matrix.
TEST_F(ClientStates, MoveCoordinates) {
  constexpr uint32_t kShader = 3, kMoved = 5;
  MakeTexture(client::kA8R8G8B8, 0x7F7F7F7F, 0x7F7F7F7F);
  MakeTexture(client::kA8R8G8B8, 0xFFFF0000, 0xFF00FF00, kTexture + 1);
  CombinerProgramDesc program = {};
  program.stageCount = 1;
  // Operation 0 hands on its first input, here the texel of the second read. The first texture has
  // an effect through the coordinates alone.
  program.stages[0].colour = {0, 4, 0, 0, {{1, 0, 0}}};
  program.readCount = 2;
  program.reads[0].isOn = 1;
  program.reads[1].operation = kMoved;  // by the first one's texel
  program.reads[1].isOn = program.reads[1].sourceCount = 1;
  // Flat has one pair of coordinates, so stage 1 is told to take pair 0 as well.
  const Words start = host::GlCommands()
                          .Sampler(0, kSamplerTexture, kTexture)
                          .Sampler(1, kSamplerTexture, kTexture + 1)
                          .Stage(1, D3DTSS_TEXCOORDINDEX, 0)
                          .Packet(kPacketCreatePixelShader, 1, kShader, program)
                          .State(kStatePixelShader, kShader)
                          .State(kStatePixelShaderOn, 1)
                          .Words();
  const auto matrix = [](std::array<float, 4> entries) {
    return Words{kPacketBumpMatrix, 1, 1} + Floats({entries[0], entries[1], entries[2], entries[3]}) + Flat(0);
  };
  const std::array<uint32_t, 2> plain = {0xFF0000, 0x00FF00}, moved = {0x00FF00, 0xFF0000};
  EXPECT_EQ(Shown(start + matrix({0, 0, 0, 0})), plain);
  // The pixels lie about a quarter and three quarters of the way across. The shift takes the first
  // into the right half and the second past the edge, where it wraps into the left one, so the
  // colours change places.
  EXPECT_EQ(Shown(matrix({0.6f, 0, 0, 0})), moved);
  EXPECT_EQ(Shown(matrix({0, 0.6f, 0, 0})), plain);  // only down
  EXPECT_EQ(Shown(matrix({0, 0, -0.6f, 0})), moved);
}

TEST_F(ClientStates, LightBothSides) {
  const Words start = Space() + Lit() + Material(kFaceFront, {1, 0, 0, 1}, {0, 0, 0, 0}) +
                      Material(kFaceBack, {0, 1, 0, 1}, {0, 0, 0, 0});
  const std::array<float, 3> here = {0, 0, 1}, away = {0, 0, -1};
  EXPECT_EQ(Shown(start + Body(here, 0)), All(0xFF0000));
  // Both sides still share the front's material and the normal points away from the light, so the
  // body is black. Blue would mean that it wasn't drawn.
  EXPECT_EQ(Shown(Body(away, 0, true)), All(0));
  const Words both = {kPacketStates, 2, kStateTwoSided, 1, kStateBackFaces, D3DCULL_CCW};
  EXPECT_EQ(Shown(both + Body(here, 0)), All(0xFF0000));
  // A back is lit with its normal reversed, so (0, 0, -1) now faces the light and the back's green
  // is full.
  EXPECT_EQ(Shown(Body(away, 0, true)), All(0x00FF00));
  // Each side is as dense as its own material.
  const auto blend = [](uint32_t isOn) {
    return host::GlCommands()
        .Render(D3DRS_ALPHABLENDENABLE, isOn)
        .Render(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA)
        .Render(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA)
        .Words();
  };
  const Words thin = blend(1) + Material(kFaceBack, {0, 1, 0, 0.2f}, {0, 0, 0, 0});
  // A fifth of green is 0x33, and four fifths of the blue ground are 0xCC.
  EXPECT_EQ(Shown(thin + Body(away, 0, true)), All(0x0033CC));
  EXPECT_EQ(Shown(Body(here, 0)), All(0xFF0000));
  // Blending goes off and the back gets its full alpha again, or the ground would shine through in
  // the draws below.
  ASSERT_EQ(program->Send(blend(0) + Material(kFaceBack, {0, 1, 0, 1}, {0, 0, 0, 0})), 0u);
  // The back's colour is the vertices'.
  EXPECT_EQ(Shown(Words{kPacketColourMaterial, 1, kFaceBack, kColourDiffuse} + Body(away, 0xFF00FFFF, true)),
            All(0xFFFF00));
  EXPECT_EQ(Shown(Body(away, 0xFF00FFFF, true)), All(0xFFFF00));
  EXPECT_EQ(Shown(Body(here, 0xFF00FFFF)), All(0xFF0000));
  EXPECT_EQ(Shown(Words{kPacketColourMaterial, 1, kFaceBoth, kColourAmbientAndDiffuse} + Body(here, 0xFF00FFFF)),
            All(0xFFFF00));
  // Only the back's highlights are.
  const Words highlights = {kPacketStates, 1, kStateOneColour, 1, kPacketColourMaterial, 1, kFaceBack, kColourSpecular};
  // Red is the highest byte. The back's own specular colour is black, so red gets this high when
  // its highlights take the vertices' colour.
  EXPECT_GT(Shown(highlights + Body(away, 0xFF0000FF, true))[0], 0xF0FF00u);
}

// Every part of the light adds another bit where it takes the vertices' colour.
TEST_F(ClientStates, LightWithChosenColours) {
  // The vertices' red is 0x40, or 64. Ambient light of 1/8 makes 8 of it, diffuse 16 and specular
  // 32, while emission needs no light and gives 64. Ambient and diffuse together are 24, so each
  // sum tells which parts are in it.
  D3DLIGHT7 sun = {};
  sun.dltType = D3DLIGHT_DIRECTIONAL;
  sun.dcvAmbient = {0.125f, 0.125f, 0.125f, 0};
  sun.dcvDiffuse = {0.25f, 0.25f, 0.25f, 0};
  sun.dcvSpecular = {0.5f, 0.5f, 0.5f, 0};
  sun.dvDirection = {0, 0, 1};
  // The material is black in all its parts, so what shows has come from the vertices' colour.
  D3DMATERIAL7 dark = {};
  dark.power = 4;
  const Words start = Space() + host::GlCommands()
                                    .Render(D3DRS_LIGHTING, 1)
                                    .Light(0, sun)
                                    .LightOn(0, true)
                                    .Material(kFaceBoth, dark)
                                    .State(kStateTwoSided, 1)
                                    .State(kStateBackFaces, D3DCULL_CCW)
                                    .State(kStateOneColour, 1)
                                    .Words();
  constexpr struct { ClientMaterialColour colour; int share;  // of the vertices' colour
  } kCases[] = {{kColourAmbient, 8}, {kColourDiffuse, 16}, {kColourSpecular, 32}, {kColourEmission, 64},
                {kColourAmbientAndDiffuse, 24}};
  for (const auto& [colour, share] : kCases)
    for (const uint32_t face : {kFaceFront, kFaceBack, kFaceBoth}) {
      SCOPED_TRACE(testing::Message() << "colour " << colour << ", face " << face);
      // A packet replaces the whole choice made before. After a round with both faces, one with
      // the front alone expects the back to be dark again.
      const Words chosen = start + Words{kPacketColourMaterial, 1, face, colour};
      EXPECT_NEAR(Shown(chosen + Body({0, 0, 1}, 0x400040))[0] >> 16, face & kFaceFront ? share : 0, 2);
      EXPECT_NEAR(Shown(chosen + Body({0, 0, -1}, 0x400040, true))[1] >> 16, face & kFaceBack ? share : 0, 2);
    }
}

// In one packet: vertices with coordinates behind their colour, and without.
TEST_F(ClientStates, DrawVerticesOfSeveralKinds) {
  Words packet = {kPacketVertices, 3};
  const auto add = [&](bool hasCoordinates, float left, float right, uint32_t colour) {
    // A vertex has 7 words with coordinates and 5 without, so the second shape and the third are
    // found only by following the format of the one before.
    packet = packet + Words{5} + Input(hasCoordinates ? 0x822 | 2 << 16 : 0x822) + Words{4, 0, 0, 0};
    for (const float y : {0.0f, 40.0f})
      for (const float x : {left, right})
        packet = packet + Floats({x, y, 0.5f, 1}) + Words{colour} + (hasCoordinates ? Floats({x, y}) : Words{});
  };
  // Blue covers the window, then red its left half and green its right one. A shape that is lost
  // or misplaced leaves blue to be seen.
  add(true, 0, 40, 0xFFFF0000);
  add(false, 0, 20, 0xFF0000FF);
  add(true, 20, 40, 0xFF00FF00);
  EXPECT_EQ(Shown(packet), (std::array<uint32_t, 2>{0xFF0000, 0x00FF00}));
}

// Highlights are as wide as each side's own material has them.
TEST_F(ClientStates, ShineOnBothSides) {
  D3DLIGHT7 sun = {};
  sun.dltType = D3DLIGHT_DIRECTIONAL;
  sun.dcvSpecular = {1, 1, 1, 0};
  sun.dvDirection = {0, 0, 1};
  struct Case { float back; uint32_t isOneColour; };  // else they lie on top of textures
  for (const auto& [back, isOneColour] : {Case{1, 1}, {16, 1}, {1, 0}, {16, 0}}) {
    D3DMATERIAL7 material = {};
    material.specular = {1, 1, 1, 1};
    // The powers are 1 and 16 in either order: a back of 1 goes with a front of 16.
    material.power = 17 - back;
    host::GlCommands commands;
    commands.Render(D3DRS_LIGHTING, 1).Light(0, sun).LightOn(0, true).Material(kFaceFront, material);
    material.power = back;
    commands.Material(kFaceBack, material).State(kStateTwoSided, 1).State(kStateBackFaces, D3DCULL_CCW);
    commands.State(kStateOneColour, isOneColour).Render(D3DRS_SPECULARENABLE, 1);
    const Words start = Space() + commands.Words();
    // The normal leans about 24 degrees away from the light, with a cosine of 0.917. With a power
    // of 1 that stays bright, with 16 it falls to about 0.25, well below 0x80.
    EXPECT_EQ(Shown(start + Body({0.4f, 0, 0.917f}, 0))[0] > 0x808080, back != 1);
    EXPECT_EQ(Shown(start + Body({0.4f, 0, -0.917f}, 0, true))[0] > 0x808080, back == 1);
  }
}

// A program that has said nothing of its backs doesn't get those of others.
TEST_F(ClientStates, HaveMaterialsOfTheirOwn) {
  const Words both = Space() + Lit() + Words{kPacketStates, 2, kStateTwoSided, 1, kStateBackFaces, D3DCULL_CCW};
  const Words back = Body({0, 0, -1}, 0, true);
  // This window lies beside the first one. Its program sets a green back and draws with it in the
  // same session.
  Program other(session, {70, 20, 90, 40});
  other.Open(width, height);
  ASSERT_EQ(
      other.Send(Program::Clear(0, {0, 0, 20, 20}) + both + Material(kFaceBack, {0, 1, 0, 1}, {0, 0, 0, 0}) + back),
      0u);
  // Black means that the body was drawn with a back that has no diffuse colour, and not with the
  // other program's green.
  EXPECT_EQ(Shown(both + back), All(0));
}

// By whichever packet they say so.
TEST_F(ClientStates, LightTheColoursOfVertices) {
  const Words start = Space() + Lit() + Material(kFaceFront, {1, 0, 0, 1}, {0, 0, 0, 0});
  // These render states and kPacketColourMaterial steer the same choice, and the packet that comes
  // later wins.
  const Words vertices = {kPacketRenderStates, 2, D3DRS_COLORVERTEX, 1, D3DRS_DIFFUSEMATERIALSOURCE, D3DMCS_COLOR1};
  const Words body = Body({0, 0, 1}, 0xFF00FF00);
  EXPECT_EQ(Shown(start + vertices + body), All(0x00FF00));
  // Face 0 names neither side, so the vertices' colour is given up and the material's red returns.
  EXPECT_EQ(Shown(Words{kPacketColourMaterial, 1, 0, 0} + body), All(0xFF0000));
  EXPECT_EQ(Shown(vertices + body), All(0x00FF00));
  EXPECT_EQ(Shown(Words{kPacketRenderStates, 1, D3DRS_COLORVERTEX, 0} + body), All(0xFF0000));
}

// A cone of 30 degrees lights the middle of a grid, seen from where the light is.
TEST_F(ClientStates, LightWithSpots) {
  const auto spot = [](float falloff, float attenuation) {
    // Type 2 is a spot. It sits at the origin, and here the direction is the way its light goes,
    // unlike in Lit. The light is divided by attenuation, the constant term, and the last two
    // numbers are the angles of the cone.
    return Words{kPacketLights, 1, 0, 2, 2} +
           Floats({1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, -1, 0, falloff, attenuation, 0, 0, 30, 30});
  };
  const Words start = Space() + Lit() + Material(kFaceFront, {1, 1, 1, 1}, {0, 0, 0, 0});
  const auto strip = [](float x) {
    Words packet = Words{kPacketVertices, 1, 5} + Input(1 | 1 << 2) + Words{4, 0, 0, 0};
    for (const float y : {0.1f, -0.1f})
      for (const float side : {-0.1f, 0.1f}) packet = packet + Floats({x + side, y, -1, 0, 0, 1});
    return packet;
  };
  // The pixels are the middle of the window and one 16 to its right. With 20 pixels for a unit
  // that is x = 0.8, where the second strip lies.
  const auto shown = [&](const Words& packets) {
    Shown(packets);
    const std::vector<uint32_t> pixels = Pixels(session.Pdev());
    return std::array<uint32_t, 2>{pixels[40 * width + 40] & 0xFFFFFF, pixels[40 * width + 56] & 0xFFFFFF};
  };
  // 0.8 to the side is 39 degrees off.
  EXPECT_EQ(shown(start + spot(0, 1) + strip(0) + strip(0.8f))[1], 0u);
  // The order matters, since dim leaves the light with an attenuation of 2. The strip's corners
  // are a little off the middle, which gives about 252 instead of 255, and half of it is near 127.
  const uint32_t bright = shown(strip(0) + strip(0.8f))[0] & 255, dim = shown(spot(0, 2) + strip(0))[0] & 255;
  EXPECT_GT(bright, 250u);
  EXPECT_NEAR(dim, 127, 3);
}

// Highlights are a colour of their own, unless one colour has all.
TEST_F(ClientStates, PutHighlightsWhereTheyBelong) {
  const Words start = Space() + Lit() + Material(kFaceFront, {1, 0, 0, 1}, {0, 2, 0, 0});
  // D3DRS_SPECULARENABLE isn't set, so the green highlights, being a colour of their own, aren't
  // added to the red.
  EXPECT_EQ(Shown(start + Body({0, 0, 1}, 0)), All(0xFF0000));
  EXPECT_EQ(Shown(Words{kPacketStates, 1, kStateOneColour, 1} + Body({0, 0, 1}, 0)), All(0xFFFF00));
}

TEST_F(ClientStates, MakeCoordinates) {
  MakeTexture();
  // The word for kSamplerGenerated has a bit for each coordinate that is made: 1 for the first, 3
  // for the first two.
  const auto from = [](ClientCoordinates source) {
    return Words{kPacketSamplerStates, 2, kSamplerGenerated << 16, 1, kSamplerSource << 16, source};
  };
  // The first coordinate becomes x times itself plus last. Transform 16 is the matrix of the first
  // texture stage.
  const auto matrix = [](float x, float last) {
    return Words{kPacketTransforms, 1, 16} + Floats({x, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, last, 0, 0, 1});
  };
  const Words start = Space() + Textured() + Words{kPacketStageStates, 1, D3DTSS_TEXTURETRANSFORMFLAGS << 16, 2};
  // From left to right, and the other way round.
  EXPECT_EQ(Shown(start + from(kObjectPlane) + matrix(0.5f, 0.5f) + Body({0, 0, 1}, 0)),
            (std::array<uint32_t, 2>{0xFF0000, 0x00FF00}));
  // Here the coordinate is -0.5 x + 0.5, which runs from 1 on the left to 0 on the right, so the
  // texture appears mirrored.
  EXPECT_EQ(Shown(from(kEyePlane) + matrix(-0.5f, 0.5f) + Body({0, 0, 1}, 0)),
            (std::array<uint32_t, 2>{0x00FF00, 0xFF0000}));
  // Coordinates that follow the normal, or what a mirror reflects.
  for (const float x : {0.8f, -0.8f}) {
    // The normal is the same at the four corners, so one spot of the texture fills the body: an x
    // of 0.8 leads to 0.9, in the green half, and -0.8 to 0.1, in the red one.
    const std::array<uint32_t, 2> right = All(x > 0 ? 0x00FF00 : 0xFF0000), left = All(x > 0 ? 0xFF0000 : 0x00FF00);
    EXPECT_EQ(Shown(from(kNormalMap) + matrix(0.5f, 0.5f) + Body({x, 0, 0.6f}, 0)), right) << x;
    EXPECT_EQ(Shown(from(kNormalMap) + matrix(-0.5f, 0.5f) + Body({x, 0, 0.6f}, 0)), left) << x;
    // Seen along -z, the normal (0.8, 0, 0.6) reflects to about (0.96, 0, -0.28), and 0.5 * 0.96 +
    // 0.5 is 0.98.
    EXPECT_EQ(Shown(from(kReflectionMap) + matrix(0.5f, 0.5f) + Body({x, 0, 0.6f}, 0)), right) << x;
  }
  // Where a mirror shows what lies around.
  const Words plain = from(kSphereMap) + matrix(1, 0);
  // The sphere map itself brings that reflection to 0.96 / 2.4 + 0.5 = 0.9, so the matrix changes
  // nothing.
  EXPECT_EQ(Shown(plain + Body({0.8f, 0, 0.6f}, 0)), All(0x00FF00));
  EXPECT_EQ(Shown(Body({-0.8f, 0, 0.6f}, 0)), All(0xFF0000));
  // Also where the second coordinate comes from elsewhere.
  const Words mixed = {kPacketSamplerStates, 2, kSamplerGenerated << 16, 3, (kSamplerSource + 1) << 16, kEyePlane};
  // The texture differs from left to right alone, so the second coordinate may take any value
  // without a change of colour.
  EXPECT_EQ(Shown(mixed + Body({0.8f, 0, 0.6f}, 0)), All(0x00FF00));
  EXPECT_EQ(Shown(Body({-0.8f, 0, 0.6f}, 0)), All(0xFF0000));
}

// Depths go from -1 to 1.
TEST_F(ClientStates, SeeAllDepths) {
  // The depth becomes 0.5 z + 0.5, which brings -1 and 1 to the ends of Direct3D's range from 0 to
  // 1.
  const Words depths = Words{kPacketDepthScale, 1} + Floats({0.5f, 0.5f});
  for (const float depth : {-1.01f, -0.99f, 0.99f, 1.01f}) {
    // The corners share one z, so the body is seen or clipped as a whole: 0.99 becomes 0.995,
    // while 1.01 becomes 1.005 and falls outside.
    const Words projection =
        Words{kPacketTransforms, 1, 3} + Floats({1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, depth, 1});
    EXPECT_EQ(Shown(Space() + depths + projection + Body({0, 0, 1}, 0xFF0000FF)),
              All(std::abs(depth) < 1 ? 0xFF0000 : kBlue))
        << depth;
  }
}

// Nothing but the factor of depths changes between two bodies. The third one has the first one's again, whatever range
// depths may have.
TEST_F(ClientStates, HaveAFactorForDepths) {
  const Words clear =
      host::GlCommands().Drawables(client::kBack, client::kDepth).Clear(D3DCLEAR_ZBUFFER, 0, {0, 0, 40, 40}, 1).Words();
  const auto factor = [](float value) { return Words{kPacketDepthScale, 1} + Floats({value, 0.5f}); };
  const Words tests = {kPacketRenderStates, 3, D3DRS_ZENABLE, 1, D3DRS_ZWRITEENABLE, 1, D3DRS_ZFUNC, D3DCMP_LESS};
  const Words range = Words{kPacketDepthRange, 1} + Floats({0, 0.9f});
  // Space gives the bodies a depth of 0.5. Red lands at 0.5 * 0.5 + 0.5 = 0.75 and green in front
  // of it, at 0.55. Blue is at 0.75 again, or 0.675 with the range up to 0.9, and stays behind
  // green. Had the factor remained 0.1, it would come to 0.495 and show.
  EXPECT_EQ(Shown(clear + Space() + tests + factor(0.5f) + Body({0, 0, 1}, 0xFF0000FF) + factor(0.1f) +
                  Body({0, 0, 1}, 0xFF00FF00) + factor(0.5f) + range + Body({0, 0, 1}, 0xFFFF0000)),
            All(0x00FF00));
}

// Flat shapes have the colour of their last corner.
TEST_F(ClientStates, ColourFlatShapes) {
  // Red is the lowest byte here and the highest of a shown pixel, so corner i appears as (i + 1)
  // << 16.
  constexpr uint32_t kColours[] = {0xFF000001, 0xFF000002, 0xFF000003, 0xFF000004};
  // kLarge reaches to 80 so that a single triangle covers both pixels, and kAlong runs through row
  // 20, where Shown looks.
  const std::array<std::array<float, 2>, 4> kAround = {{{0, 0}, {0, 40}, {40, 40}, {40, 0}}},
                                            kAcross = {{{0, 0}, {0, 40}, {40, 0}, {40, 40}}},
                                            kLarge = {{{0, 0}, {0, 80}, {80, 0}}},
                                            kAlong = {{{0, 20}, {20, 20}, {40, 20}}};
  // The last member names the corner whose colour is expected on the left and on the right. The
  // first triangle of a strip ends with corner 2 and the second with corner 3, while a quad has
  // corner 3's colour as a whole.
  const struct {
    uint32_t kind, count;
    std::array<std::array<float, 2>, 4> places;
    std::array<uint32_t, 2> corners;
  } kCases[] = {{host::kGlTriangles, 3, kLarge, {2, 2}},
                {host::kGlTriangleStrip, 4, kAcross, {2, 3}},
                {host::kGlFan, 4, kAround, {2, 3}},
                {host::kGlQuads, 4, kAround, {3, 3}},
                {host::kGlQuadStrip, 4, kAcross, {3, 3}},
                {host::kGlLineStrip, 3, kAlong, {1, 2}},
                {host::kGlLines, 2, {{{0, 20}, {40, 20}}}, {1, 1}}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.kind);
    Words packet = Words{kPacketRenderStates, 2, D3DRS_SHADEMODE, D3DSHADE_FLAT, D3DRS_CULLMODE, D3DCULL_NONE,
                         kPacketVertices,     1, test.kind} +
                   Input(0x822) + Words{test.count, 0, 0, 0};
    for (uint32_t i = 0; i < test.count; ++i)
      packet = packet + Floats({test.places[i][0], test.places[i][1], 0.5f, 1}) + Words{kColours[i]};
    const auto colour = [&](uint32_t corner) { return (corner + 1) << 16; };
    EXPECT_EQ(Shown(packet), (std::array{colour(test.corners[0]), colour(test.corners[1])}));
  }
}

// Half of the way into it, at each corner or at each pixel.
TEST_F(ClientStates, HaveFog) {
  // Fog goes from 0 to 20 and the body is at 10, so red and green each come out at half, 0x80.
  const Words fog = Words{kPacketRenderStates, 4,       D3DRS_FOGENABLE, 1,       D3DRS_FOGCOLOR, 0xFF0000,
                          D3DRS_FOGSTART,      Word(0), D3DRS_FOGEND,    Word(20)};
  // This perspective puts the distance, 10, into w. It multiplies x and y by 10 to make up for the
  // division, so the body still fills the viewport.
  const Words distant =
      Words{kPacketTransforms, 1, 3} + Floats({10, 0, 0, 0, 0, 10, 0, 0, 0, 0, -1.052632f, -1, 0, 0, -1.052632f, 0});
  const Words byCorners = {kPacketRenderStates, 1, D3DRS_FOGVERTEXMODE, D3DFOG_LINEAR};
  // The vertex mode is turned off by name, since the round before left it linear.
  const Words byPixels = {kPacketRenderStates, 2, D3DRS_FOGVERTEXMODE, D3DFOG_NONE, D3DRS_FOGTABLEMODE, D3DFOG_LINEAR};
  for (const Words& kind : {byCorners, distant + byPixels}) {
    const uint32_t pixel = Shown(Space() + fog + kind + Body({0, 0, 1}, 0xFF00FF00))[0];
    EXPECT_NEAR(pixel >> 16, 0x80, 3);
    EXPECT_NEAR(pixel >> 8 & 255, 0x80, 3);
  }
}

// The third coordinate against what lies in the texture.
TEST_F(ClientStates, CompareDepths) {
  constexpr uint32_t kD24X8 = 77, kWhite = 0xFFFFFF;
  MakeTexture(kD24X8, 0x199999, 0xFFFFFF);
  // The four coordinates are multiplied by last, so a division by the fourth gives back those of a
  // last of 1.
  const auto flat = [](float depth, float last) {
    Words packet = Words{kPacketVertices, 1, 5} + Input(0x822 | 4 << 16) + Words{4, 0, 0, 0};
    for (const float y : {0.0f, 1.0f})
      for (const float x : {0.0f, 1.0f})
        packet =
            packet + Floats({40 * x, 40 * y, 0.5f, 1}) + Words{0} + Floats({x * last, y * last, depth * last, last});
    return packet;
  };
  // Without a comparison the depth shows as grey, by its top byte: 0x199999 gives 0x19.
  EXPECT_EQ(Shown(Textured() + flat(0, 1)), (std::array<uint32_t, 2>{0x191919, kWhite}));
  // The coordinate stands on the left of the function: 0.5 <= 0.1 fails and 0.5 <= 1 holds, which
  // shows black and white. A depth of 7 counts as 1, as it still passes against 1.
  const struct { uint32_t function; float depth; std::array<uint32_t, 2> shown;
  } kCases[] = {{D3DCMP_LESSEQUAL, 0.5f, {0, kWhite}},
                {D3DCMP_GREATEREQUAL, 0.5f, {kWhite, 0}},
                {D3DCMP_LESS, 0.5f, {0, kWhite}},
                {D3DCMP_GREATER, 0.5f, {kWhite, 0}},
                {D3DCMP_LESSEQUAL, 0.1f, {kWhite, kWhite}},
                {D3DCMP_GREATER, 0.1f, {0, 0}},
                {D3DCMP_LESSEQUAL, 0.10001f, {0, kWhite}},
                {D3DCMP_LESSEQUAL, 1, {0, kWhite}},
                {D3DCMP_GREATEREQUAL, 0.1f, {kWhite, 0}},
                {D3DCMP_GREATEREQUAL, 0.09999f, {0, 0}},
                {D3DCMP_LESSEQUAL, 7, {0, kWhite}},
                {D3DCMP_NEVER, 0, {0, 0}},
                {D3DCMP_ALWAYS, 1, {kWhite, kWhite}},
                {D3DCMP_EQUAL, 0.1f, {kWhite, 0}},
                {D3DCMP_EQUAL, 1, {0, kWhite}},
                {D3DCMP_EQUAL, 0.10001f, {0, 0}},
                {D3DCMP_EQUAL, 0.09999f, {0, 0}},
                {D3DCMP_NOTEQUAL, 0.1f, {0, kWhite}},
                {D3DCMP_NOTEQUAL, 0.10001f, {kWhite, kWhite}},
                {D3DCMP_NOTEQUAL, 0.09999f, {kWhite, kWhite}}};
  const Words projected = {kPacketStageStates, 1, D3DTSS_TEXTURETRANSFORMFLAGS << 16, 4 | D3DTTFF_PROJECTED};
  // Multiplying by 4 and dividing again is exact for floats, so the same table has to hold with
  // projected coordinates, even where depths differ by 0.00001.
  for (const float last : {1.0f, 4.0f}) {
    for (const auto& test : kCases) {
      const Words compares = {kPacketSamplerStates, 2, kSamplerDepthCompare << 16, 1, (kSamplerDepthCompare + 3) << 16,
                              test.function};
      EXPECT_EQ(Shown((last == 1 ? Words() : projected) + compares + flat(test.depth, last)), test.shown)
          << test.function << ", " << test.depth << ", " << last;
    }
  }
  // Thirds are rounded.
  const Words equal = {kPacketSamplerStates, 1, (kSamplerDepthCompare + 3) << 16, D3DCMP_EQUAL};
  EXPECT_EQ(Shown(projected + equal + flat(0.1f, 3)), (std::array<uint32_t, 2>{kWhite, 0}));
  // The coordinates change alone.
  const Words whole = {kPacketStageStates, 1, D3DTSS_TEXTURETRANSFORMFLAGS << 16, 0};
  const Words lessEqual = {kPacketSamplerStates, 1, (kSamplerDepthCompare + 3) << 16, D3DCMP_LESSEQUAL};
  EXPECT_EQ(Shown(whole + lessEqual + flat(0.05f, 1)), (std::array<uint32_t, 2>{kWhite, kWhite}));
  // The function isn't sent again. Without the division the third coordinate would be 0.2, more
  // than the 0.1 on the left, which would then be black.
  EXPECT_EQ(Shown(projected + flat(0.05f, 4)), (std::array<uint32_t, 2>{kWhite, kWhite}));
}

// What has been drawn is compared with itself, and with what lies a little before or behind it.
TEST_F(ClientStates, FindEqualDepths) {
  // kStep is about 168 of a 24-bit depth's steps, far more than the rounding of a depth to its
  // texel.
  constexpr uint32_t kD24X8 = 77, kSide = 8, kSquare = 5;
  constexpr float kStep = 1e-5f;
  std::mt19937 random(4 + Given("SEED"));
  MakeTexture(kD24X8);
  for (uint32_t round = 0; round < 4; ++round) {
    float depths[kSide * kSide];
    for (uint32_t i = 0; i < kSide * kSide; ++i) {
      // The random part stays about 0.00003 below 1, so kStep added twice doesn't reach 1, and
      // taking one away again doesn't go below 0. In the first column it is less than 1/256, where
      // floats are much finer than the texture.
      depths[i] = kStep + std::ldexp(float(random() % 0xFFFE00), i % 8 ? -24 : -32);
      // The fraction is cut off, so a coordinate may differ slightly from its texel and must still
      // count as equal.
      texels[i] = uint32_t(std::ldexp(depths[i], 24));
    }
    // The depths were written straight into the pages, so the texture has to be loaded anew in
    // each round.
    ASSERT_EQ(program->Send(Upload()), 0u);
    // D3DCMP_LESSEQUAL, for example, is 4. Less one it is 3, the bits of less and equal, so the
    // sides -1 and 0 are white and 1 is black.
    for (uint32_t function = D3DCMP_NEVER; function <= D3DCMP_ALWAYS; ++function) {
      for (const int side : {-1, 0, 1}) {
        Words packets =
            Textured() +
            Words{kPacketSamplerStates, 2, kSamplerDepthCompare << 16, 1, (kSamplerDepthCompare + 3) << 16, function};
        for (uint32_t i = 0; i < kSide * kSide; ++i) {
          // The four corners have the coordinates of the texel's middle, so a whole square of 5 by
          // 5 pixels is compared with that one texel.
          const float u = (i % kSide + 0.5f) / kSide, v = (i / kSide + 0.5f) / kSide;
          packets = packets + Words{kPacketVertices, 1, 5} + Input(0x822 | 4 << 16) + Words{4, 0, 0, 0};
          for (const uint32_t y : {0, 1})
            for (const uint32_t x : {0, 1})
              packets = packets +
                        Floats({float(kSquare * (i % kSide + x)), float(kSquare * (i / kSide + y)), 0.5f, 1}) +
                        Words{0} + Floats({u, v, depths[i] + side * kStep, 1});
        }
        Shown(packets);
        const std::vector<uint32_t> pixels = Pixels(session.Pdev());
        // The function less one has a bit for each of less, equal and greater.
        const uint32_t expected = (function - 1) & (side < 0 ? 1 : side ? 4 : 2) ? 0xFFFFFF : 0;
        // The squares are counted, so a mismatch gives one message for a function and side instead
        // of up to 64.
        uint32_t wrong = 0;
        for (uint32_t i = 0; i < kSide * kSide; ++i)
          wrong += (pixels[(22 + kSquare * (i / kSide)) * width + 22 + kSquare * (i % kSide)] & 0xFFFFFF) != expected;
        EXPECT_EQ(wrong, 0u) << "function " << function << ", side " << side;
      }
    }
  }
}

// Programs with many stages leave no room for all comparisons. They are drawn nevertheless.
TEST_F(ClientStates, CompareDepthsOfSeveralTextures) {
  constexpr uint32_t kD24X8 = 77, kWhite = 0xFFFFFF;
  MakeTexture(kD24X8, 0x199999, 0xFFFFFF);
  MakeTexture(kD24X8, 0xFFFFFF, 0x199999, kTexture + 1);
  // The third coordinate is 0.5 throughout: under D3DCMP_LESSEQUAL a texel of 0.1 gives shadow and
  // one of 1 gives light.
  Words flat = Words{kPacketVertices, 1, 5} + Input(0x822 | 4 << 16) + Words{4, 0, 0, 0};
  for (const float y : {0.0f, 1.0f})
    for (const float x : {0.0f, 1.0f})
      flat = flat + Floats({40 * x, 40 * y, 0.5f, 1}) + Words{~0u} + Floats({x, y, 0.5f, 1});
  const auto compare = [](uint32_t stage, uint32_t function) {
    return Words{kPacketSamplerStates,
                 3,
                 kSamplerTexture << 16 | stage,
                 kTexture + stage,
                 kSamplerDepthCompare << 16 | stage,
                 1,
                 (kSamplerDepthCompare + 3) << 16 | stage,
                 function};
  };
  // One is in the shadow on the left, the other on the right.
  const struct { uint32_t stages, function; std::array<uint32_t, 2> shown;
  } kCases[] = {{2, D3DCMP_LESSEQUAL, {0, 0}},
                {2, D3DCMP_GREATEREQUAL, {0, kWhite}},
                {3, D3DCMP_LESSEQUAL, {0, 0}},
                {5, D3DCMP_LESSEQUAL, {0, kWhite}},
                {8, D3DCMP_LESSEQUAL, {kWhite, kWhite}}};
  // A comparison without room counts as passed. With 5 stages the second one is left out and the
  // right half becomes white; with 8 the first one goes as well, and so does the shadow on the
  // left.
  for (const auto& test : kCases) {
    Words states = compare(0, D3DCMP_LESSEQUAL) + compare(1, test.function);
    for (uint32_t i = 0; i < 8; ++i) {
      // The first two stages multiply the results of the comparisons. Further ones add the texture
      // factor, which changes nothing here and just makes the program longer.
      const uint32_t operation = i < 2             ? D3DTOP_MODULATE
                                 : i < test.stages ? D3DTOP_ADD
                                                   : D3DTOP_DISABLE,
                     argument = i < 2 ? D3DTA_TEXTURE : D3DTA_TFACTOR;
      // Seven states belong to a stage: its coordinates, then an operation and two arguments for
      // colour and for alpha, which have consecutive numbers.
      states = states + Words{kPacketStageStates, 7, D3DTSS_TEXCOORDINDEX << 16 | i, 0};
      for (const uint32_t first : {D3DTSS_COLOROP, D3DTSS_ALPHAOP})
        states = states + Words{first << 16 | i,       operation,    (first + 1) << 16 | i, argument,
                                (first + 2) << 16 | i, D3DTA_CURRENT};
    }
    EXPECT_EQ(Shown(states + flat), test.shown) << test.stages << " stages, " << test.function;
  }
  // The stages of described programs are kept when there are too many. Here they hand on the texel.
  CombinerProgramDesc described = {};
  described.stageCount = 8;
  for (uint32_t i = 0; i < 8; ++i) described.stages[i].colour = {0, 4, 0, 0, {{i ? 4u : 0, 0, 0}}};
  described.readCount = described.reads[0].isOn = 1;
  // Stage 0 still compares by D3DCMP_LESSEQUAL from the last case. There eight stages left no
  // shadow; here the left half has one.
  EXPECT_EQ(Shown(Words{kPacketPixelProgram, 1} + WordsOf(described) + flat), (std::array<uint32_t, 2>{0, kWhite}));
  // The function alone changes, and the described program has to follow without being sent again.
  EXPECT_EQ(Shown(compare(0, D3DCMP_GREATEREQUAL) + flat), (std::array<uint32_t, 2>{kWhite, 0}));
}

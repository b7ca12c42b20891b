// A late board still has every draw before it when the program goes on: it has long changed what the draws were made
// of.
#include <random>

#include "tests/d3d/application.h"
#include "tests/random.h"

namespace {

using namespace drawn;

// Sends draws, then at once overwrites, copies over or frees what they were made of, and reads the
// target to see which contents they used. The common path is to make the resources, set the
// states, send the draws, change the sources and only then read, because an earlier read would
// give the draws time to finish. The first test mixes shaders, constants, buffers and textures at
// random with the helpers of the fixture. The others each take one kind of source and build
// triangles that are already in screen coordinates.
class Direct3dLateDraws : public Direct3d {
 protected:
  // The target is 64 by 64 pixels, divided into 16 by 16 cells of 4 by 4 pixels.
  static constexpr uint32_t kCells = 16, kCell = 4, kSide = kCells * kCell;

  // Alpha stays at 255, so the random part is red, green and blue.
  DWORD Colour() { return 0xFF000000 | (random() & 0xFFFFFF); }
  // Turns a packed colour into constants in the order red, green, blue, alpha: the shifts are 16,
  // 8, 0 and 24. 0xFF336699 becomes 0.2, 0.4, 0.6 and 1.
  std::array<float, 4> Floats(DWORD colour) const {
    std::array<float, 4> floats;
    for (int i = 0; i < 4; ++i) floats[i] = (colour >> (i == 3 ? 24 : 16 - 8 * i) & 255) / 255.0f;
    return floats;
  }
  // Hands on the position, and constant 0 or 1 as the colour. What stands before only makes it longer.
  std::vector<DWORD> Shader(DWORD constant, uint32_t length) const {
    // The mask writes all four components. The swizzle 0xE4 is 11 10 01 00 in binary, so that
    // every component reads itself.
    constexpr DWORD kWhole = 15 << D3DSP_WRITEMASK_SHIFT, kPlain = 0xE4 << D3DSP_SWIZZLE_SHIFT;
    const auto reg = [](DWORD file, DWORD number) { return 1u << 31 | file << D3DSP_REGTYPE_SHIFT | number; };
    const DWORD temporary = reg(D3DSPR_TEMP, 0), input = reg(D3DSPR_INPUT, 0) | kPlain;
    constexpr DWORD kDeclare = 31, kOnes = 2;
    std::vector<DWORD> code = {D3DVS_VERSION(1, 1), kDeclare, 1u << 31 | D3DDECLUSAGE_POSITION,
                               reg(D3DSPR_INPUT, 0) | kWhole};
    const auto add = [&](std::initializer_list<DWORD> tokens) { code.insert(code.end(), tokens); };
    add({D3DSIO_MOV, temporary | kWhole, reg(D3DSPR_CONST, constant) | kPlain});
    // Multiplying by the ones in constant 2 changes nothing in the colour. Callers pass at most
    // 99, which with the three moves makes 102 instructions, within the 128 that this shader
    // version allows. The code takes 14 + 4 * length tokens, so programs of many sizes pass
    // through program memory.
    for (uint32_t i = 0; i < length; ++i)
      add({D3DSIO_MUL, temporary | kWhole, temporary | kPlain, reg(D3DSPR_CONST, kOnes) | kPlain});
    add({D3DSIO_MOV, reg(D3DSPR_ATTROUT, 0) | kWhole, temporary | kPlain, D3DSIO_MOV, reg(D3DSPR_RASTOUT, 0) | kWhole,
         input, D3DSIO_END});
    return code;
  }
  // A cell as two triangles, before the projection.
  static std::array<std::array<float, 3>, 6> Square(uint32_t cell) {
    // Maps a cell border from 0 to 16 onto -1 to 1. The shader passes positions on unchanged, so
    // these have to be clip coordinates, with y negated because rows count downwards. Cell 17 is
    // column 1, row 1: x from -0.875 to -0.75 and y from 0.875 to 0.75, which are pixels 4 to 7
    // both ways.
    const auto at = [](uint32_t i) { return 2.0f * i / kCells - 1; };
    const float left = at(cell % kCells), right = at(cell % kCells + 1), top = -at(cell / kCells),
                bottom = -at(cell / kCells + 1);
    return {{{left, top, 0.5f},
             {right, top, 0.5f},
             {left, bottom, 0.5f},
             {right, top, 0.5f},
             {right, bottom, 0.5f},
             {left, bottom, 0.5f}}};
  }

  // The same seed repeats the same run of choices, so a failure can be brought back.
  std::mt19937 random{1 + Given("SEED")};
};

// Programs, constants, vertices and textures change as soon as a call returns, until program memory has turned over.
// Two contexts take turns.
TEST_F(Direct3dLateDraws, AreThoseOfTheirCalls) {
  Start();
  const Surface target = Target(kSide, kSide);
  const Surface textures[] = {Texture({.width = 8, .height = 8, .format = kA8R8G8B8}),
                              Texture({.width = 8, .height = 8, .format = kA8R8G8B8})};
  // One buffer with room for a single cell, 6 corners of 12 bytes. Cells that use it overwrite
  // what an earlier draw may not have read yet.
  const auto buffer = directDraw->CreateBuffer({.bytes = sizeof(Square(0))});
  ASSERT_TRUE(target && textures[0] && textures[1] && buffer);
  std::optional<host::D3dContext> contexts[2];
  for (auto& context : contexts) {
    context.emplace(*directDraw, *target);
    ASSERT_TRUE(context->IsOpen());
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Viewport(0, 0, kSide, kSide).Render(D3DRS_CULLMODE, D3DCULL_NONE).Render(D3DRS_LIGHTING, 0);
    // With the first argument selected for colour and alpha, a pixel is either the texture or the
    // colour from the shader, never a mixture. The argument itself is chosen for each cell.
    commands.Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG1);
    ASSERT_EQ(context->Send(commands), DD_OK);
  }

  constexpr uint32_t kPictures = 4;
  std::vector<uint32_t> colours(kCells * kCells);
  for (uint32_t picture = 0; picture < kPictures; ++picture) {
    // The target is read after 256 calls, not after each one, so that work can pile up behind the
    // calls.
    for (uint32_t cell = 0; cell < colours.size(); ++cell) {
      const DWORD colour = colours[cell] = Colour();
      // Both contexts draw to the same target, so programs and constants of one must not show in
      // the draws of the other.
      host::D3dContext& context = *contexts[random() % 2];
      host::D3dCommands commands;
      const bool isTextured = random() % 4 == 0;
      const auto square = Square(cell);
      const Surface& texture = textures[random() % 2];
      // By the engine, or by the processor.
      const auto fill = [&](DWORD value) {
        if (random() % 2) EXPECT_EQ(texture->Fill({0, 0, 8, 8}, value), DD_OK);
        else EXPECT_TRUE(texture->Write(std::vector<uint32_t>(64, value)));
      };
      if (isTextured) fill(colour);
      for (const DWORD argument : {D3DTSS_COLORARG1, D3DTSS_ALPHAARG1})
        commands.Stage(0, argument, isTextured ? D3DTA_TEXTURE : D3DTA_DIFFUSE);
      // The vertices carry no texture coordinates. That does no harm, as all 64 texels have the
      // same colour.
      commands.Stage(0, D3DTSS_TEXTUREMAP, isTextured ? texture->Local()->lpSurfMore->dwSurfaceHandle : 0);
      // The number of the shader is the same in every call, while its code changes. A draw that
      // finds its program by number too late would run that of a later cell.
      const DWORD constant = random() % 2, shader = 3;
      const std::vector<DWORD> code = Shader(constant, random() % 100);
      commands.Add(D3DDP2OP_CREATEVERTEXSHADERFUNC, D3DHAL_DP2CREATEVERTEXSHADERFUNC{shader, DWORD(4 * code.size())},
                   code);
      commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZ});
      commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{shader});
      // The register that the shader doesn't read keeps an older colour, so a mix-up of 0 and 1
      // shows in the picture.
      commands.VertexConstants(constant, Floats(colour)).VertexConstants(2, std::array<float, 4>{1, 1, 1, 1});
      host::D3dVertices vertices;
      if (random() % 2) {
        // With or without the discard flag, earlier draws must keep their own corners: a cell
        // whose corners were replaced too soon would stay unpainted.
        ASSERT_TRUE(buffer->Write(&square, sizeof(square), 0, random() % 2 ? DWORD{DDLOCK_DISCARDCONTENTS} : 0));
        commands.Add(D3DDP2OP_SETSTREAMSOURCE2, D3DHAL_DP2SETSTREAMSOURCE2{0, buffer->Handle(), 0, sizeof(square[0])});
      } else {
        vertices = {.data = &square, .bytes = sizeof(square), .count = 6};
        commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(square[0])});
      }
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 2});
      // What comes later in the call belongs to no draw, either.
      commands.VertexConstants(constant, Floats(Colour()));
      // The function is taken off before it is deleted, so that the context isn't left with a
      // deleted shader selected.
      commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{0});
      commands.Add(D3DDP2OP_DELETEVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{shader});
      ASSERT_EQ(context.Send(commands, vertices), DD_OK) << "at " << context.ErrorOffset();
      // The draw has been sent but may not have run. If it samples the texture only now, its cell
      // shows this other colour.
      if (isTextured) fill(Colour());
    }
    const std::vector<uint32_t> pixels = target->Read();
    uint32_t wrong = 0;
    for (uint32_t i = 0; i < pixels.size(); ++i) {
      // Finds the cell of a pixel. Pixel 261 is row 4, column 5, and so row 1, column 1 of the
      // cells: 1 * 16 + 1 = 17.
      const uint32_t wanted = colours[i / kSide / kCell * kCells + i % kSide / kCell];
      // Compares the four channels one by one and lets each be off by 1, since colours pass
      // through floats. The count is of channels, not of pixels.
      for (int shift = 0; shift < 32; shift += 8)
        wrong += std::abs(int(pixels[i] >> shift & 255) - int(wanted >> shift & 255)) > 1;
    }
    ASSERT_EQ(wrong, 0u) << "picture " << picture;
  }
  contexts[0].reset();
  contexts[1].reset();
}

// Older programs write vertices into a buffer that they never unlock, or whose address they have kept.
TEST_F(Direct3dLateDraws, ReadLockedBuffersBeforeTheirCallReturns) {
  Start({.options = {{"DirectX.VertexBuffers", 0x101}}});
  // The first round sends while the buffer is still locked. The second unlocks it before, but goes
  // on using the address from the lock.
  for (const bool isReplaced : {false, true}) {
    SCOPED_TRACE(isReplaced);
    struct Vertex { float x, y, z, w; DWORD colour, second; float u, v; };
    const Surface target = Target(8, 8);
    const auto buffer = directDraw->CreateBuffer({.bytes = 3 * sizeof(Vertex)});
    ASSERT_TRUE(target && buffer && buffer->IsDrivers());
    host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Seven);
    ASSERT_EQ(context.Send(
                  plain::InitialStates(host::Runtime::Seven).Viewport(0, 0, 8, 8).Render(D3DRS_CULLMODE, D3DCULL_NONE)),
              DD_OK);
    auto* corners = reinterpret_cast<Vertex*>(buffer->Lock());
    ASSERT_TRUE(corners);
    // The corners (0, 0), (20, 0) and (0, 20) cover the whole 8 by 8 target: its farthest pixel
    // centre has x + y = 15, which is below 20.
    for (uint32_t i = 0; i < 3; ++i)
      corners[i] = {i == 1 ? 20.0f : 0, i == 2 ? 20.0f : 0, 0.5f, 1, 0xFF123456, 0, 0, 0};
    if (isReplaced) buffer->Unlock();
    host::D3dCommands draw;
    draw.Command(D3DDP2OP_TRIANGLELIST, 1, std::vector<uint16_t>{0});
    EXPECT_EQ(
        context.Send(draw,
                     {.buffer = buffer.get(), .count = 3, .format = D3DFVF_TLVERTEX, .isReplaced = isReplaced}),
        DD_OK);
    // Zeroed corners enclose no area, so a draw that reads them only after its call has returned
    // paints nothing and the comparison below fails.
    for (uint32_t i = 0; i < 3; ++i) corners[i] = {};
    if (!isReplaced) buffer->Unlock();
    EXPECT_EQ(target->Read(), std::vector<uint32_t>(64, 0xFF123456));
  }
}

// A copy into a buffer comes behind the draws that read it.
TEST_F(Direct3dLateDraws, ReadBuffersBeforeTheyAreCopiedTo) {
  Start({.options = {{"DirectX.VertexBuffers", 0x101}}});
  {
    struct Vertex { float x, y, z, w; DWORD colour, second; float u, v; };
    constexpr uint32_t kCopies = 6;
    const Surface target = Target(kCopies, 4);
    // The drawn buffer holds a single triangle, so every copy replaces the corners of the draw
    // before it. The source holds all six.
    const auto buffer = directDraw->CreateBuffer({.bytes = 3 * sizeof(Vertex)}),
               source = directDraw->CreateBuffer({.bytes = 3 * kCopies * sizeof(Vertex), .isSystem = true});
    ASSERT_TRUE(target && buffer && source && buffer->IsDrivers());
    // Each covers what those before it have left: the columns to its right.
    std::vector<Vertex> corners;
    std::vector<uint32_t> expected(4 * kCopies);
    for (uint32_t i = 0; i < kCopies; ++i) {
      // The product overflows 32 bits and loses part of its alpha, which the OR restores. For i =
      // 1 it is 0xFE000020 and then 0xFF000020.
      const DWORD colour = 0xFF000010 * (i + 1) | 0xFF000000;
      for (const auto& [right, down] : {std::pair{0.0f, -20.0f}, {40.0f, -20.0f}, {0.0f, 60.0f}})
        corners.push_back({i + right, down, 0.5f, 1, colour, 0, 0, 0});
      // Later triangles start further right, so column i keeps the colour of draw i. If all draws
      // read the last copy, only the last column would be painted.
      for (uint32_t y = 0; y < 4; ++y) expected[y * kCopies + i] = colour;
    }
    ASSERT_TRUE(source->Write(corners.data(), corners.size() * sizeof(Vertex)));
    host::D3dContext context(*directDraw, *target);
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Viewport(0, 0, kCopies, 4).Render(D3DRS_CULLMODE, D3DCULL_NONE);
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_TLVERTEX});
    commands.Add(D3DDP2OP_SETSTREAMSOURCE, D3DHAL_DP2SETSTREAMSOURCE{0, buffer->Handle(), sizeof(Vertex)});
    for (DWORD i = 0; i < kCopies; ++i) {
      // Copies and draws alternate within one call, so their order has to be kept inside it. A
      // vertex takes 32 bytes and a triangle 96: copy 2 starts at byte 192 of the source and goes
      // to the start of the buffer.
      commands.Add(D3DDP2OP_BUFFERBLT,
                   D3DHAL_DP2BUFFERBLT{
                       buffer->Handle(), source->Handle(), 0, {i * 3 * DWORD{sizeof(Vertex)}, 3 * sizeof(Vertex)}, 0});
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    }
    ASSERT_EQ(context.Send(commands), DD_OK);
    EXPECT_EQ(target->Read(), expected);
  }
}

// So many that they need several fences. Each draw has buffers of its own, which are written as soon as the call
// returns.
TEST_F(Direct3dLateDraws, ReadManyBuffers) {
  Start();
  {
    struct Place { float x, y, z, w; };
    constexpr uint32_t kDraws = 40;
    constexpr DWORD kColour = 0xFF123456;
    const Surface target = Target(kDraws, 8);
    ASSERT_TRUE(target);
    host::D3dContext context(*directDraw, *target);
    // Positions come from stream 0 and colours from stream 1, so each draw depends on two buffers
    // at once.
    const std::vector<D3DVERTEXELEMENT9> elements = {{0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITIONT, 0},
                                                     {1, 0, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0}};
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Viewport(0, 0, kDraws, 8).Render(D3DRS_CULLMODE, D3DCULL_NONE);
    commands.Add(D3DDP2OP_CREATEVERTEXSHADERDECL, D3DHAL_DP2CREATEVERTEXSHADERDECL{1, 2}, elements)
        .Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{1});
    std::vector<std::shared_ptr<host::D3dBuffer>> places, colours;
    for (uint32_t i = 0; i < kDraws; ++i) {
      // Each draw paints a column one pixel wide, so a draw that went wrong can be told by its
      // column.
      const float left = i, right = i + 1;
      const Place corners[] = {{left, 0, 0.5f, 1}, {right, 0, 0.5f, 1}, {left, 8, 0.5f, 1}, {right, 8, 0.5f, 1}};
      const DWORD colour[] = {kColour, kColour, kColour, kColour};
      places.push_back(directDraw->CreateBuffer({.bytes = sizeof(corners)}));
      // Two share one: an odd number comes before the others.
      if (i != 1) colours.push_back(directDraw->CreateBuffer({.bytes = sizeof(colour)}));
      ASSERT_TRUE(places[i]->IsDrivers() && places[i]->Write(corners, sizeof(corners)) &&
                  colours.back()->Write(colour, sizeof(colour)));
      commands.Add(D3DDP2OP_SETSTREAMSOURCE, D3DHAL_DP2SETSTREAMSOURCE{0, places[i]->Handle(), sizeof(Place)});
      commands.Add(D3DDP2OP_SETSTREAMSOURCE, D3DHAL_DP2SETSTREAMSOURCE{1, colours.back()->Handle(), 4});
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLESTRIP, 0, 2});
    }
    ASSERT_EQ(context.Send(commands), DD_OK);
    // Only the places are overwritten. With all corners at zero, a draw that comes too late has no
    // area and leaves its column without the colour.
    for (const auto& buffer : places) EXPECT_TRUE(buffer->Write(std::array<Place, 4>{}.data(), 4 * sizeof(Place)));
    EXPECT_EQ(target->Read(), std::vector<uint32_t>(8 * kDraws, kColour));
  }
}

// Units read a counterpart of a texture whose format they don't know. It goes with the texture, and others get its
// memory. So do pages of the machine.
TEST_F(Direct3dLateDraws, ReadTexturesThatAreGone) {
  // A 16-bit format with 5 bits for each of the two offsets and 6 for luminance, by its masks.
  constexpr DDPIXELFORMAT kOffsets = {
      sizeof(DDPIXELFORMAT), DDPF_BUMPDUDV | DDPF_BUMPLUMINANCE, 0, {16}, {0x1F}, {0x3E0}, {0xFC00}, {}};
  struct Case { DWORD place; DDPIXELFORMAT format; uint32_t texels; double red; };
  // Texel 8 sets the first offset to 8 of at most 15, about half, hence a red near 0x80. The
  // second case stores red 0x20 directly.
  for (const Case& test :
       {Case{DDSCAPS_LOCALVIDMEM, kOffsets, 8, 0x80}, {DDSCAPS_NONLOCALVIDMEM, kA8R8G8B8, 0x204060, 0x20}}) {
    SCOPED_TRACE(test.place);
    Conditions conditions;
    conditions.profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    // Closes the session of the case before, since the capabilities have to be in place when the
    // next one starts.
    End();
    Start(conditions);
    struct Vertex { float x, y, z, w; DWORD colour, second; float u, v; } corners[3];
    // All texture coordinates are zero, which suffices for a texture of one value. The corner
    // colour is 0, so the expected red can't come from it.
    for (uint32_t i = 0; i < 3; ++i) corners[i] = {i == 1 ? 40.0f : 0, i == 2 ? 40.0f : 0, 0.5f, 1, 0, 0, 0, 0};
    constexpr uint32_t kSide = 64;
    const auto make = [&](const DDPIXELFORMAT& format) {
      return Texture({.width = kSide, .height = kSide, .format = format, .caps = test.place});
    };
    const Surface target = Target(8, 8);
    Surface texture = make(test.format);
    // Free blocks that touch become one, and wait for the same draws: these keep the two apart.
    const Surface between[] = {make(test.format), make(test.format), make(test.format), make(test.format)};
    ASSERT_TRUE(target && texture && texture->Write(std::vector<uint32_t>(kSide * kSide, test.texels)));
    host::D3dContext context(*directDraw, *target);
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Viewport(0, 0, 8, 8)
        .Stage(0, D3DTSS_TEXTUREMAP, texture->Local()->lpSurfMore->dwSurfaceHandle);
    commands.Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE);
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_TLVERTEX});
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Vertex)});
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    ASSERT_EQ(context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 3}), DD_OK);
    // The texture goes right after the call, when the draw may still have to read it. The new
    // textures below compete for the freed memory.
    texture.reset();
    std::vector<Surface> next;
    for (int i = 0; i < 4; ++i) {
      // Made in the same place as the old texture and written at once. In the second case, a draw
      // that read them would give a red of 0x7F, far from 0x20.
      next.push_back(make(host::CodedFormat(D3DFMT_Q8W8V8U8)));
      ASSERT_TRUE(next[i] && next[i]->Write(std::vector<uint32_t>(kSide * kSide, 0x7F7F7F7F)));
    }
    // Pixel 9 is row 1, column 1 of the target, and bits 16 to 23 are its red. The margin of 10
    // takes in either way of scaling the offset: 8 / 15 gives 136 and 8 / 16 gives 128.
    EXPECT_NEAR(target->Read()[9] >> 16 & 0xFF, test.red, 10);
  }
}

// A bound buffer gets other memory with new contents, and may go.
TEST_F(Direct3dLateDraws, FollowTheirBuffers) {
  Start({.options = {{"DirectX.VertexBuffers", 0x101}}});
  {
    struct Vertex { float x, y, z, w; DWORD colour, second; float u, v; };
    const Surface target = Target(8, 8);
    auto buffer = directDraw->CreateBuffer({.bytes = 3 * sizeof(Vertex)});
    ASSERT_TRUE(target && buffer && buffer->IsDrivers());
    host::D3dContext context(*directDraw, *target);
    host::D3dCommands states = plain::InitialStates(host::Runtime::Nine);
    states.Viewport(0, 0, 8, 8).Render(D3DRS_CULLMODE, D3DCULL_NONE);
    states.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_TLVERTEX});
    // Bound once, before the buffer has any contents. The draws below don't bind it again, so the
    // binding itself has to follow the buffer to its new memory.
    states.Add(D3DDP2OP_SETSTREAMSOURCE, D3DHAL_DP2SETSTREAMSOURCE{0, buffer->Handle(), sizeof(Vertex)});
    ASSERT_EQ(context.Send(states), DD_OK);
    for (const DWORD colour : {0xFF123456, 0xFF654321, 0xFF00FF00}) {
      if (colour == 0xFF00FF00) {
        buffer.reset();
        // In the last round nothing is left to draw from. The call must still succeed, and the
        // target must keep this fill.
        EXPECT_EQ(target->Fill({0, 0, 8, 8}, colour), DD_OK);
      } else {
        Vertex corners[3];
        for (uint32_t i = 0; i < 3; ++i)
          corners[i] = {i == 1 ? 20.0f : 0, i == 2 ? 20.0f : 0, 0.5f, 1, colour, 0, 0, 0};
        ASSERT_TRUE(buffer->Write(corners, sizeof(corners), 0, DDLOCK_DISCARDCONTENTS));
      }
      host::D3dCommands draw;
      draw.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
      EXPECT_EQ(context.Send(draw), DD_OK);
      if (colour == 0xFF123456) continue;  // while the engine reads the first ones, the next ones need other memory
      EXPECT_EQ(target->Read(), std::vector<uint32_t>(64, colour));
    }
  }
}

}  // namespace

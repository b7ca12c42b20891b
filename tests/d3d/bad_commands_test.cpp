// Streams come from applications. Whatever stands in them, the call returns, and only surfaces that it names change.
#include <atomic>
#include <ctime>
#include <random>
#include <thread>

#include "tests/d3d/any_commands.h"
#include "tests/d3d/application.h"
#include "tests/random.h"

namespace {

using namespace drawn;

// Sends streams that are broken, useless, changed while they are read, or that reach for memory of
// other programs, and checks that the driver answers and that other surfaces keep their pixels.
// Two tests build on legal streams from AnyCommands and put the handles that may be named into
// names. In three tests a second process on the same display owns the memory that must stay
// untouched or unseen. Each test calls Start and then works in an inner block, so that its
// contexts, surfaces and buffers are gone before the session ends.
class Direct3dBadCommands : public Direct3d, protected drawn::AnyCommands {
};

// What came before the command that is wrong counts.
TEST_F(Direct3dBadCommands, AreNamedByTheirOffset) {
  // count is what the command claims, records is what really follows it. The default answer is for
  // streams that can't be read on; the two state blocks can be read but not carried out, hence
  // their E_FAIL.
  struct Case {
    const char* what;
    uint32_t operation, count;
    std::vector<DWORD> records;
    HRESULT answer = D3DERR_COMMAND_UNPARSED;
  };
  // Some sizes fit only by overflow: 0x10000000 constants of 16 bytes are 2 to the 32nd, which is
  // 0 in 32 bits. 0x0FFFFFFF of them are 0xFFFFFFF0, or 16 back, which lands 8 bytes before the
  // record whose two DWORDs were just read. The palette's 0x40000 means four colours from 0 on,
  // with one there; the two clears bring one rectangle.
  const Case cases[] = {
      {"fewer states than counted", D3DDP2OP_RENDERSTATE, 2, {D3DRS_ZFUNC, 1}},
      {"constants whose size passes 32 bits", D3DDP2OP_SETVERTEXSHADERCONST, 1, {0, 0x10000000}},
      {"skipped constants that lead back", D3DDP2OP_SETVERTEXSHADERCONSTI, 1, {0, 0x0FFFFFFF}},
      {"a shader as large as memory", D3DDP2OP_CREATEVERTEXSHADERFUNC, 1, {3, 0xFFFFFFF0, 0x10}},
      {"a palette without its colours", D3DDP2OP_UPDATEPALETTE, 1, {5, 0x40000, 1}},
      {"clears without their rectangles", D3DDP2OP_CLEAR, 2, {1, 0, 0, 0, 0, 0, 8, 8}},
      {"no kind of primitive", D3DDP2OP_DRAWPRIMITIVE, 1, {200, 0, 1}},
      {"a block that isn't there", D3DDP2OP_STATESET, 1, {D3DHAL_STATESETEXECUTE, 9, 0}, E_FAIL},
      {"a block of no kind", D3DDP2OP_STATESET, 1, {D3DHAL_STATESETCREATE, 9, 4}, E_FAIL},
      {"a command that nobody knows", 99, 0, {}},
  };
  Start();
  {
    const Surface target = Target(64, 64);
    ASSERT_TRUE(target);
    // One context takes all the cases, so each also shows that it goes on after the error before.
    host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Nine);
    ASSERT_TRUE(context.IsOpen());
    for (const Case& some : cases) {
      SCOPED_TRACE(some.what);
      host::D3dCommands commands;
      const DWORD function = 1 + Below(8);
      commands.Render(D3DRS_ZFUNC, function);
      const uint32_t wrong = commands.Bytes().size();
      commands.Command(D3DHAL_DP2OPERATION(some.operation), some.count, some.records);
      EXPECT_EQ(context.Send(commands), some.answer);
      EXPECT_EQ(context.ErrorOffset(), wrong);
      // Set by the command in front, which has to stand although the call failed.
      EXPECT_EQ(context.RenderState(D3DRS_ZFUNC), function);
    }
  }
}

// Those behind them count, wherever they begin.
TEST_F(Direct3dBadCommands, AreOtherThanThoseOfNoUse) {
  constexpr DWORD kNoise = 0xFFFFFFFF;  // what no command begins with
  struct Case { uint32_t operation, count; std::vector<DWORD> records; };
  // The counts fit the records exactly. A reader that takes a wrong length for one of them lands
  // on noise instead of the Clear behind it. For UPDATEPALETTE, 0x30000 is three colours from 0 on
  // and 0x10002 one colour at 2, so 2 + 3 + 2 + 1 = 8 DWORDs; the second record of
  // SETVERTEXSHADERCONSTI counts 0 constants and brings none.
  const Case cases[] = {{D3DDP2OP_SETPALETTE, 2, std::vector<DWORD>(6, kNoise)},
                        {D3DDP2OP_UPDATEPALETTE, 2, {5, 0x30000, kNoise, kNoise, kNoise, 6, 0x10002, kNoise}},
                        {D3DDP2OP_CREATELIGHT, 2, {kNoise, kNoise}},
                        {D3DDP2OP_DELETEQUERY, 3, {kNoise, kNoise, kNoise}},
                        {D3DDP2OP_CREATEQUERY, 1, {kNoise, kNoise}},
                        {D3DDP2OP_ISSUEQUERY, 2, {kNoise, kNoise, kNoise, kNoise}},
                        {D3DDP2OP_SETVERTEXSHADERCONSTI, 2, {0, 1, kNoise, kNoise, kNoise, kNoise, 5, 0}},
                        {D3DDP2OP_SETPIXELSHADERCONSTB, 1, {0, 1, kNoise, kNoise, kNoise, kNoise}},
                        {D3DDP2OP_SETTEXLOD, 1, {kNoise, kNoise}},  // that the runtime knows
                        {D3DDP2OP_ADDDIRTYRECT, 2, std::vector<DWORD>(10, kNoise)}};
  Start();
  {
    const Surface target = Target(8, 8);
    ASSERT_TRUE(target);
    host::D3dContext context(*directDraw, *target);
    for (const Case& some : cases) {
      SCOPED_TRACE(some.operation);
      // Another colour for each operation, so that the picture of the case before can't pass for
      // this one.
      const DWORD colour = 0xFF000000 | some.operation;
      host::D3dCommands commands;
      commands.Viewport(0, 0, 8, 8).Command(D3DHAL_DP2OPERATION(some.operation), some.count, some.records);
      EXPECT_EQ(context.Send(commands.Clear(D3DCLEAR_TARGET, colour)), DD_OK) << "at " << context.ErrorOffset();
      EXPECT_EQ(target->Read()[9], colour);
    }
  }
}

TEST_F(Direct3dBadCommands, ChangeOnlyWhatTheyName) {
  const uint32_t calls = Given("CALLS", 3000);
  random.seed(1 + Given("SEED"));
  Start();
  {
    // Streams name surfaces of their own program alone.
    host::Process second;
    host::DirectDraw secondDraw(Display(), second);
    std::vector<Surface> named, others;
    const auto add = [&](const host::SurfaceWish& wish) {
      const Surface surface = directDraw->Create(wish);
      ASSERT_TRUE(surface);
      // Level 0 is the surface itself, level i its Back(i - 1), each with a handle of its own.
      for (uint32_t i = 0; i < wish.levels; ++i)
        names.push_back((i ? surface->Back(i - 1) : *surface).Local()->lpSurfMore->dwSurfaceHandle);
      named.push_back(surface);
      // Behind each one lies a surface that no stream knows.
      const Surface other = secondDraw.Create(
          {.width = 33, .height = 17, .format = kA8R8G8B8, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_LOCALVIDMEM});
      ASSERT_TRUE(other && other->Write(std::vector<uint32_t>(33 * 17, 0xC0FFEE00 + names.size())));
      others.push_back(other);
    };
    // Not put into names: the contexts draw on these as their own target and depth.
    const Surface target = Target(64, 64), depth = Depth(64, 64);
    ASSERT_TRUE(target && depth);
    add({.width = 32, .height = 32, .format = kA8R8G8B8, .caps = DDSCAPS_TEXTURE | DDSCAPS_3DDEVICE, .levels = 6});
    add({.width = 40, .height = 40, .format = kR5G6B5, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE});
    add({.width = 32, .height = 32, .format = kA8R8G8B8, .caps = DDSCAPS_TEXTURE | DDSCAPS_SYSTEMMEMORY, .levels = 6});
    add({.width = 8, .height = 8, .format = kA8R8G8B8, .caps = DDSCAPS_TEXTURE, .caps2 = DDSCAPS2_VOLUME, .depth = 4});
    add({.width = 32, .height = 32, .format = host::CodedFormat(FourCC("DXT1")), .caps = DDSCAPS_TEXTURE});
    add({.width = 64, .height = 64, .format = kD24S8, .caps = DDSCAPS_ZBUFFER});
    const auto vertices = directDraw->CreateBuffer({.bytes = 2000}),
               indices = directDraw->CreateBuffer({.bytes = 200, .hasIndices = true});
    ASSERT_TRUE(vertices && indices);
    for (const DWORD name : {vertices->Handle(), indices->Handle(), DWORD{0}, DWORD{0xFFFFF}}) names.push_back(name);
    const auto check = [&](uint32_t call) {
      for (size_t i = 0; i < others.size(); ++i) {
        const std::vector<uint32_t> pixels = others[i]->Read();
        // Each of these was filled with one colour, so all 33 * 17 = 561 pixels still have to
        // equal the first.
        ASSERT_EQ(std::count(pixels.begin(), pixels.end(), pixels[0]), 33 * 17) << "call " << call;
      }
    };

    std::optional<host::D3dContext> contexts[3];
    const host::Runtime runtimes[] = {host::Runtime::Nine, host::Runtime::Eight, host::Runtime::Seven};
    const std::vector<float> program(400, 0.5f);
    for (uint32_t call = 1; call <= calls && !HasFailure(); ++call) {
      const uint32_t which = Below(3);
      // About once in 200 uses a context ends and is opened again in the same turn, so the streams
      // also meet fresh ones.
      if (contexts[which] && !Below(200)) contexts[which].reset();
      if (!contexts[which]) contexts[which].emplace(*directDraw, *target, depth.get(), runtimes[which]);
      ASSERT_TRUE(contexts[which]->IsOpen());
      host::D3dCommands commands = Legal();
      if (Below(4)) Spoil(commands.Bytes());
      // Fits by default: fewer than 50 vertices of 32 bytes are at most 49 * 32 = 1568 of the 1600
      // bytes. Each of the next three lines then spoils one field in a quarter of the calls.
      host::D3dVertices some = {
          .data = program.data(), .bytes = uint32_t(4 * program.size()), .count = Below(50), .format = D3DFVF_TLVERTEX};
      if (!Below(4)) some.count = Odd();
      if (!Below(4)) some.offset = Odd();
      if (!Below(4)) some.format = Odd();
      const std::clock_t before = std::clock();  // of this program alone: others may keep the machine busy
      // The answer is left open; what counts is that the call comes back, and what it leaves
      // behind.
      contexts[which]->Send(commands, some);
      EXPECT_LT((std::clock() - before) / CLOCKS_PER_SEC, 30) << "call " << call;
      if (call % 500 == 0) check(call);
    }
    check(calls);
    // And it still draws.
    for (auto& context : contexts) context.reset();
    host::D3dContext last(*directDraw, *target);
    EXPECT_EQ(last.Send(host::D3dCommands().Viewport(0, 0, 64, 64).Clear(D3DCLEAR_TARGET, 0xFF135790)), DD_OK);
    EXPECT_EQ(target->Read(), std::vector<uint32_t>(64 * 64, 0xFF135790));
  }
}

// A vertex may be longer than its stride, and its end may lie in somebody else's buffer.
TEST_F(Direct3dBadCommands, ShowNobodyElsesMemory) {
  Start();
  {
    host::Process second;
    host::DirectDraw secondDraw(Display(), second);
    const Surface target = Target(64, 64);
    const std::vector<uint32_t> secret(4096, 0xFFC0FFEE);
    // x, y, z and w of three corners. With legs of 200 the triangle covers all of the 64 by 64
    // picture, as 64 + 64 is less than 200.
    const std::array<float, 12> places = {0, 0, 0.5f, 1, 200, 0, 0.5f, 1, 0, 200, 0.5f, 1};
    const auto positions = directDraw->CreateBuffer({.bytes = sizeof(places)}),
               colours = directDraw->CreateBuffer({.bytes = 32});
    // Created right after the colours, so it may lie behind them, and filled with a colour that
    // would show.
    const auto other = secondDraw.CreateBuffer({.bytes = uint32_t(4 * secret.size())});
    ASSERT_TRUE(target && positions && colours && other && positions->IsDrivers() && colours->IsDrivers());
    const std::vector<uint32_t> own(8, 0xFF123456);
    ASSERT_TRUE(positions->Write(&places, sizeof(places)) && colours->Write(own.data(), 32) &&
                other->Write(secret.data(), 4 * secret.size()));
    host::D3dContext context(*directDraw, *target);
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    // The pixel takes the vertex colour and nothing else, so whatever the colour stream yields can
    // be read in the picture.
    commands.Viewport(0, 0, 64, 64)
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE)
        .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    ASSERT_EQ(context.Send(commands), DD_OK);
    // Handles are odd, 3, 5, 7 and so on: bit 0 tells a declaration from a vertex format code, and
    // each turn declares a new one.
    DWORD name = 1;
    for (const uint32_t stride : {0, 4, 8})
      for (uint32_t offset = 0; offset < 1024; offset += offset < 64 ? 4 : 192) {
        SCOPED_TRACE(testing::Message() << "stride " << stride << ", offset " << offset);
        const D3DVERTEXELEMENT9 elements[] = {{0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITIONT, 0},
                                              {1, uint16_t(offset), D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0}};
        name += 2;
        commands.Clear();
        commands.Clear(D3DCLEAR_TARGET, 0);
        commands.Add(D3DDP2OP_CREATEVERTEXSHADERDECL, D3DHAL_DP2CREATEVERTEXSHADERDECL{name, 2}, elements);
        commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{name});
        commands.Add(D3DDP2OP_SETSTREAMSOURCE, D3DHAL_DP2SETSTREAMSOURCE{0, positions->Handle(), 16});
        commands.Add(D3DDP2OP_SETSTREAMSOURCE, D3DHAL_DP2SETSTREAMSOURCE{1, colours->Handle(), stride});
        commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
        ASSERT_EQ(context.Send(commands), DD_OK);
        // The third corner reads 4 bytes at offset + 2 * stride. With stride 8, offset 12 ends at
        // 12 + 16 + 4 = 32 and draws; offset 16 would end at 36, so nothing is drawn and the
        // cleared 0 stays. The call answers DD_OK both times.
        const uint32_t expected = offset + 2 * stride + 4 <= 32 ? 0xFF123456 : 0;
        EXPECT_EQ(target->Read()[64 * 10 + 10], expected);
      }
  }
}

// Draws from start vertices, offsets, strides, indices and counts of any size, and from buffers that have gone.
// Whatever lies around what a stream names is green, also where buffers have been before.
TEST_F(Direct3dBadCommands, DrawNobodyElsesVertices) {
  const uint32_t calls = Given("CALLS", 300);
  struct Case {
    uint32_t chip, buffers, hasEngine;
  } const cases[] = {
      {0x0001, 0x101, 1}, {0x0401, 0x101, 1}, {0x0009, 0x001, 1}, {0x0001, 0x000, 1}, {0x0001, 0x101, 0}};
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << "chip " << test.chip << ", buffers " << test.buffers << ", engine "
                                    << test.hasEngine);
    // The same seed for each board, so that all of them start on the same random numbers.
    random.seed(1 + Given("SEED"));
    Start({.profile = host::PlainProfile(1, test.chip),
           .options = {{"DirectX.VertexBuffers", test.buffers}, {"3D.TessaryEnable", test.hasEngine}}});
    {
      constexpr uint32_t kSide = 32, kCorners = 24, kRed = 0xFFFF0000;
      struct Corner { float x, y, z, w; DWORD colour; };
      host::Process second;
      host::DirectDraw secondDraw(Display(), second);
      const Surface target = Target(kSide, kSide);
      ASSERT_TRUE(target);
      std::vector<std::shared_ptr<host::D3dBuffer>> others;
      const auto addOther = [&](uint32_t bytes) {
        others.push_back(secondDraw.CreateBuffer({.bytes = bytes, .hasIndices = Below(3) == 0}));
        ASSERT_TRUE(others.back() && others.back()->Write(std::vector<uint32_t>(bytes / 4, 0xFF00FF00).data(), bytes));
      };
      // Triangles over all of the picture, with each corner's colour at its end, or in a stream of its own.
      std::vector<Corner> corners;
      // Corners at (0, 0), (80, 0) and (0, 80): 32 + 32 is less than 80, so any one of the 8
      // triangles covers the picture, and pixel 0 tells whether something was drawn.
      for (uint32_t i = 0; i < kCorners; ++i)
        corners.push_back({i % 3 == 1 ? 80.0f : 0, i % 3 == 2 ? 80.0f : 0, 0, 1, kRed});
      std::shared_ptr<host::D3dBuffer> own[4];  // corners, colours, indices of 16 and of 32 bits
      // Makes one of the four buffers anew, between two green ones of 4 to 400 bytes. The old one
      // is let go once the new one exists, so the second green buffer may get its memory.
      const auto make = [&](uint32_t which) {
        constexpr uint32_t kBytes[] = {kCorners * sizeof(Corner), kCorners * 4, kCorners * 2, kCorners * 4};
        addOther(4 * (1 + Below(100)));
        own[which] =
            directDraw->CreateBuffer({.bytes = kBytes[which], .hasIndices = which > 1, .isSystem = Below(4) == 0});
        ASSERT_TRUE(own[which]);
        addOther(4 * (1 + Below(100)));
        std::vector<uint32_t> words(kCorners, kRed);
        std::vector<uint16_t> shorts(kCorners);
        for (uint32_t i = 0; i < kCorners; ++i) {
          if (which == 3) words[i] = Below(4) ? i : Odd();
          shorts[i] = Below(4) ? i : Odd();
        }
        const void* const data[] = {corners.data(), words.data(), shorts.data(), words.data()};
        ASSERT_TRUE(own[which]->Write(data[which], kBytes[which], 0, Below(2) ? DWORD{DDLOCK_DISCARDCONTENTS} : 0));
      };
      for (uint32_t i = 0; i < 4; ++i) make(i);

      host::D3dContext context(*directDraw, *target);
      host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
      commands.Viewport(0, 0, kSide, kSide).Render(D3DRS_CULLMODE, D3DCULL_NONE).Clear(D3DCLEAR_TARGET, 0);
      for (const DWORD state : {D3DTSS_COLOROP, D3DTSS_ALPHAOP}) commands.Stage(0, state, D3DTOP_SELECTARG1);
      for (const DWORD state : {D3DTSS_COLORARG1, D3DTSS_ALPHAARG1}) commands.Stage(0, state, D3DTA_DIFFUSE);
      const D3DVERTEXELEMENT9 elements[] = {{0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITIONT, 0},
                                            {1, 0, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0}};
      commands.Add(D3DDP2OP_CREATEVERTEXSHADERDECL, D3DHAL_DP2CREATEVERTEXSHADERDECL{3, 2}, elements);
      ASSERT_EQ(context.Send(commands), DD_OK);
      uint32_t drawn = 0;
      for (uint32_t call = 0; call < calls && !HasFailure(); ++call) {
        SCOPED_TRACE(testing::Message() << "call " << call);
        // One or two things are wrong.
        uint32_t wrong = Below(4) ? 1u << Below(10) | 1u << Below(10) : 0;
        // Each call takes the next bit of wrong, so the order of the calls decides what is hit:
        // offset and stride of stream 0, the same of stream 1, then first, count and base. With
        // bits 1 and 5 set, the stride of stream 0 and the count are wrong. A wrong value comes
        // from Odd, or is the usual one moved by -32 to 31, which from 0 may wrap to 0xFFFFFFE0.
        const auto value = [&](DWORD usual) {
          const bool isWrong = wrong & 1;
          wrong >>= 1;
          return !isWrong ? usual : Below(2) ? Odd() : usual + Below(64) - 32;
        };
        const bool isSplit = Below(2), isLong = Below(2);
        commands.Clear();
        commands.Add(D3DDP2OP_SETVERTEXSHADERDECL,
                     D3DHAL_DP2VERTEXSHADER{isSplit ? DWORD{3} : D3DFVF_XYZRHW | D3DFVF_DIFFUSE});
        // 0, 3, 6 or 9, with one to four triangles: at most 9 + 12 = 21 of the 24 corners, so an
        // unspoiled list stays inside.
        const DWORD corner = 3 * Below(4);
        commands.Add(D3DDP2OP_SETSTREAMSOURCE2,
                     D3DHAL_DP2SETSTREAMSOURCE2{0, own[0]->Handle(), value(0) & ~3u, value(sizeof(Corner)) & ~3u});
        commands.Add(D3DDP2OP_SETSTREAMSOURCE2,
                     D3DHAL_DP2SETSTREAMSOURCE2{1, own[1]->Handle(), value(0) & ~3u, value(4) & ~3u});
        commands.Add(D3DDP2OP_SETINDICES, D3DHAL_DP2SETINDICES{own[2 + isLong]->Handle(), isLong ? 4u : 2u});
        const DWORD type = D3DPT_TRIANGLELIST + Below(3), first = value(corner), count = value(1 + Below(4)),
                    base = value(0);
        if (const uint32_t gone = Below(60); gone < 4) {
          // While it is bound, and others get its memory.
          ASSERT_EQ(context.Send(commands), DD_OK);
          commands.Clear();
          make(gone);
        }
        switch (Below(4)) {
          case 0: commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{type, first, count}); break;
          case 1:
            // Takes bytes where DRAWPRIMITIVE counts corners: corner 3 begins at 3 * 20 = 60.
            commands.Add(D3DDP2OP_DRAWPRIMITIVE2, D3DHAL_DP2DRAWPRIMITIVE2{type, first * DWORD{sizeof(Corner)}, count});
            break;
          case 2:
            commands.Add(D3DDP2OP_DRAWINDEXEDPRIMITIVE,
                         D3DHAL_DP2DRAWINDEXEDPRIMITIVE{type, int32_t(base), 0, kCorners, first, count});
            break;
          default:
            // Base and first are byte offsets here, so first is multiplied by the size of an
            // index, and the base is kept a multiple of 4.
            commands.Add(D3DDP2OP_DRAWINDEXEDPRIMITIVE2,
                         D3DHAL_DP2DRAWINDEXEDPRIMITIVE2{type, int32_t(base & ~3u), 0, kCorners,
                                                         first * (isLong ? 4 : 2), count});
        }
        context.Send(commands);
        if (others.size() > 20) others.erase(others.begin(), others.begin() + 10);
        const std::vector<uint32_t> pixels = target->Read();
        // Own data is 0xFFFF0000 and the ground is 0, neither with any green, so a green bit was
        // read from around them.
        EXPECT_FALSE(std::ranges::any_of(pixels, [](uint32_t pixel) { return pixel & 0xFF00; }));
        drawn += pixels[0] != 0;
        // Back to 0, so that the next call is judged by its own picture.
        ASSERT_EQ(target->Fill({0, 0, kSide, kSide}, 0), DD_OK);
      }
      // More than a quarter must have painted, or the test would also pass with a driver that
      // draws nothing.
      EXPECT_GT(drawn, calls / 4);
    }
    // Start builds a new session for the next board, so this one ends here and not in TearDown.
    End();
    if (HasFailure()) return;
  }
}

// Whoever sends a stream may still write to it, from another thread.
TEST_F(Direct3dBadCommands, MayChangeWhileTheyAreRead) {
  Start();
  {
    const Surface target = Target(64, 64), behind = Target(33, 17),
                  texture = Texture({.width = 32, .height = 32, .format = kA8R8G8B8, .levels = 6});
    ASSERT_TRUE(target && behind && texture && behind->Write(std::vector<uint32_t>(33 * 17, 0xC0FFEE00)));
    for (const Surface& surface : {target, texture}) names.push_back(surface->Local()->lpSurfMore->dwSurfaceHandle);
    constexpr uint32_t kWords = 0x1000;
    auto* const words = static_cast<uint32_t*>(process->Allocate(4 * kWords));
    // The word at which the current stream begins; kWords means that there is none and the thread
    // holds off, as own() % (kWords - from) would then divide by 0.
    std::atomic<uint32_t> first = kWords;
    std::atomic<bool> isOver = false;
    // No ASSERT between here and join: leaving early would destroy a std::thread that can still be
    // joined, which ends the whole test program.
    std::thread other([&] {
      std::mt19937 own(2 + Given("SEED"));
      while (!isOver) {
        const uint32_t from = first;
        if (from == kWords) continue;
        std::atomic_ref<uint32_t> word(words[from + own() % (kWords - from)]);
        const uint32_t before = word;
        // Two in three are low bits set, from 0xFFFFFFFF down to 1, the rest any number. The old
        // value comes back at once, so the driver may read two different values from the same
        // word.
        word = own() % 3 ? 0xFFFFFFFF >> own() % 32 : own();
        word = before;
      }
    });
    {
      host::D3dContext context(*directDraw, *target);
      const std::vector<float> vertices(400, 0.5f);
      // A command buffer made by hand around words, so that the driver reads the memory that the
      // thread is writing to.
      DD_SURFACE_GLOBAL global = {};
      global.fpVidMem = reinterpret_cast<ULONG>(words);
      global.dwLinearSize = 4 * kWords;
      DD_SURFACE_MORE more = {};
      DD_SURFACE_LOCAL commands = {};
      commands.lpGbl = &global;
      commands.lpSurfMore = &more;
      commands.ddsCaps.dwCaps = DDSCAPS_EXECUTEBUFFER | DDSCAPS_SYSTEMMEMORY;
      for (uint32_t call = 0; call < 2000; ++call) {
        host::D3dCommands legal = Legal();
        for (int i = 0; i < 4; ++i) legal.Append(Legal());
        // The stream ends where the memory ends, so a read past it leaves the allocation: 100
        // bytes begin at 16384 - 100 = 16284, which is word 4071. A stream longer than the memory
        // is cut.
        const uint32_t bytes = std::min<uint32_t>(legal.Bytes().size(), 4 * kWords) & ~3u, offset = 4 * kWords - bytes;
        std::memcpy(reinterpret_cast<uint8_t*>(words) + offset, legal.Bytes().data(), bytes);
        first = offset / 4;
        D3DNTHAL_DRAWPRIMITIVES2DATA request = {};
        request.dwFlags = D3DHALDP2_USERMEMVERTICES;
        request.lpDDCommands = &commands;
        request.dwCommandOffset = offset;
        request.dwCommandLength = bytes;
        request.lpVertices = const_cast<float*>(vertices.data());
        request.dwVertexLength = 20;
        // Just the return is asked for; a stream changed on the way may well fail.
        EXPECT_EQ(context.Ask(request), DDHAL_DRIVER_HANDLED);
        first = kWords;
      }
    }
    isOver = true;
    // The thread writes to words, so it has to be done before they are freed.
    other.join();
    EXPECT_EQ(behind->Read(), std::vector<uint32_t>(33 * 17, 0xC0FFEE00));
    process->Free(words);
  }
}

}  // namespace

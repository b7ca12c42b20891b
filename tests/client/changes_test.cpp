// What programs draw with changes, or goes, between their draws.
#include "host/engine/drawing.h"
#include "tests/client/desktop.h"

using client::Program;
using host::GlCommands;

namespace {

// Goes to the engine as it lies in memory, so its members must stay in step with kFlat: four
// floats for the place and then the colour, 20 bytes in all.
struct Corner { float x, y, z, w; uint32_t colour; };
constexpr ClientVertexInput kFlat = host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour);
constexpr uint32_t kStride = sizeof(Corner), kCorners = 4;
constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF;

// As a strip; colours of vertices have red in their lowest byte.
std::vector<Corner> Square(float x, float y, uint32_t colour) {
  // Exchanges red and blue and makes the colour opaque: 0xFF0000 becomes 0xFF0000FF. The colour
  // given must have nothing in its top byte, as that would end up in the green one.
  const uint32_t turned = 0xFF000000 | (colour & 255) << 16 | (colour & 0xFF00) | colour >> 16;
  return {{x, y, 0.5f, 1, turned},
          {x + 20, y, 0.5f, 1, turned},
          {x, y + 20, 0.5f, 1, turned},
          {x + 20, y + 20, 0.5f, 1, turned}};
}

// The window lies at 10, 10 and is 100 x 80 in size. Most tests draw on the back buffer in the
// window's coordinates and let Shown present it. Those that draw on the front compare with the
// desktop's coordinates themselves.
class ClientChanges : public client::ProgramDesktop {
 protected:
  static constexpr RECTL kArea = {10, 10, 110, 90};

  ClientChanges() : ProgramDesktop(120, 100, kArea) { session.miniport.SetParameter(kParameterDrawnPointer, 1); }

  // The driver reads from the program's memory, so corners have to be copied there first. The
  // copies stay until the process goes.
  uint32_t InProgram(const std::vector<Corner>& corners) {
    void* copy = program->process.Allocate(corners.size() * kStride);
    std::memcpy(copy, corners.data(), corners.size() * kStride);
    return reinterpret_cast<uint32_t>(copy);
  }
  uint32_t MakeStream(uint32_t stream, const std::vector<Corner>& corners) {
    ClientCreateStream request;
    request.stream = stream;
    request.size = corners.size() * kStride;
    request.address = InProgram(corners);
    return program->Ask(request);
  }
  // States last from one Send to the next, so later calls can send just a Draw. That one relies on
  // the vertex input set here, and on culling and depth being off.
  static GlCommands Begin() {
    return GlCommands()
        .Drawables(client::kBack, client::kDepth)
        .Clear(D3DCLEAR_TARGET, 0, {0, 0, 100, 80})
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Render(D3DRS_ZENABLE, 0)
        .Packet(kPacketVertexInput, 1, kFlat);
  }
  static GlCommands DrawStream(uint32_t stream) {
    // Binds the stream and then draws from it. Draw alone takes whatever is bound at that time,
    // which is how the tests see whether a change has reached the binding.
    return GlCommands().Packet(kPacketStreams, 1, 0u, stream, kStride, 0u).Append(Draw());
  }
  static GlCommands Draw() {
    return GlCommands().Packet(kPacketRangeDraws, 1,
                               ClientRangeDraw{kRangeOfVertices, 4, host::kGlTriangleStrip, 0, 0, 0},
                               ClientRange{0, kCorners, 0, kCorners});
  }
  // With one of the two things that calls may forbid.
  uint32_t SendWithout(const GlCommands& commands, uint32_t ClientExecute::* what) {
    // Does by hand what the program's Send does, in context 1: both permissions are given first,
    // then the one that was named is taken back. The length is in bytes.
    ClientExecute request;
    request.context = 1;
    request.length = commands.Words().size() * 4;
    void* packets = program->process.Allocate(request.length);
    std::memcpy(packets, commands.Words().data(), request.length);
    request.address = reinterpret_cast<uint32_t>(packets);
    request.mayPresent = request.mayDraw = 1;
    request.*what = 0;
    return program->Ask(request);
  }
  // Of what the window shows.
  std::string Shown(std::vector<std::pair<RECTL, uint32_t>> expected) {
    EXPECT_EQ(program->Present(100, 80), 0u);
    // Moves what is expected from the window's coordinates to the desktop's.
    for (auto& [area, colour] : expected) area = {area.left + 10, area.top + 10, area.right + 10, area.bottom + 10};
    return Difference(expected);
  }

};

}  // namespace

TEST_F(ClientChanges, OfStreamsLeaveEarlierDrawsAlone) {
  ASSERT_EQ(MakeStream(1, Square(0, 0, kRed)), 0u);
  // All three squares go through the same stream in one Send. If an upload changed the memory that
  // an earlier draw has yet to read, squares would be missing on the left.
  const std::vector<Corner> second = Square(30, 0, kGreen), third = Square(60, 0, kBlue);
  const auto upload = [](const std::vector<Corner>& corners) {
    return GlCommands().Packet(kPacketUploadStream, 1, 1u, kCorners * kStride, corners);
  };
  ASSERT_EQ(
      program->Send(
          Begin().Append(DrawStream(1)).Append(upload(second)).Append(Draw()).Append(upload(third)).Append(Draw())),
      0u);
  EXPECT_EQ(Shown({{{0, 0, 20, 20}, kRed}, {{30, 0, 50, 20}, kGreen}, {{60, 0, 80, 20}, kBlue}}), "");

  // What an upload leaves out stays, too: here the lower corners.
  const std::vector<Corner> upper = Square(60, 10, kBlue);
  // The stream still has the blue square with rows 0 to 19. The upload brings only its upper two
  // corners, 40 bytes, down to row 10, so the second draw covers rows 10 to 19. If the first draw
  // saw them too, rows 0 to 9 would be black. If the lower corners got lost, the second would
  // reach elsewhere.
  ClientUploadStream part;
  part.stream = 1;
  part.size = 2 * kStride;
  part.address = InProgram({upper[0], upper[1]});
  ASSERT_EQ(program->Send(Begin().Append(Draw())), 0u);
  ASSERT_EQ(program->Ask(part), 0u);
  ASSERT_EQ(program->Send(Draw()), 0u);
  EXPECT_EQ(Shown({{{60, 0, 80, 20}, kBlue}}), "");
}

TEST_F(ClientChanges, OfTexturesLeaveEarlierDrawsAlone) {
  constexpr uint32_t kTexture = 9, kSide = 8;
  struct Textured { float x, y, z, w, u, v; };
  constexpr ClientVertexInput kInput = host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlCoordinates);
  ASSERT_EQ(program->MakeTexture(kTexture, kSide, std::vector<uint32_t>(kSide * kSide, 0xFF000000 | kRed)), 0u);
  ClientCreateBuffer buffer;
  buffer.buffer = 10;
  buffer.kind = kBufferInPages;
  buffer.size = 4096;
  buffer.choice = 3;  // named by the program's addresses
  ClientCreateBufferReply pages = {};
  ASSERT_EQ(program->Ask(buffer, &pages), 0u);
  // The program writes the texels itself, and the texture gets them only when an upload is carried
  // out.
  for (uint32_t i = 0; i < kSide * kSide; ++i) reinterpret_cast<uint32_t*>(pages.address)[i] = 0xFF000000 | kGreen;
  ClientTextureUpload upload = {};
  upload.buffer = buffer.buffer;
  upload.address = pages.address;
  upload.destination = kTexture;
  upload.box = {0, 0, 0, LONG(kSide), LONG(kSide), 1};
  const auto draw = [&](float x) {
    const Textured corners[] = {
        {x, 0, 0.5f, 1, 0, 0}, {x + 20, 0, 0.5f, 1, 1, 0}, {x, 20, 0.5f, 1, 0, 1}, {x + 20, 20, 0.5f, 1, 1, 1}};
    return GlCommands().Vertices(host::kGlTriangleStrip, kInput, corners, 4);
  };
  const GlCommands change = GlCommands().Packet(kPacketUploads, 1, upload);
  GlCommands commands = Begin()
                            .Sampler(0, kSamplerTexture, kTexture)
                            .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
                            .Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE);
  // Red is drawn, then the texture turns green, then it is drawn again, all before the engine need
  // have begun.
  ASSERT_EQ(program->Send(commands.Append(draw(0)).Append(change).Append(draw(30))), 0u);
  EXPECT_EQ(Shown({{{0, 0, 20, 20}, kRed}, {{30, 0, 50, 20}, kGreen}}), "");

  // Programs that wait for something may say that nothing is drawn now.
  for (uint32_t i = 0; i < kSide * kSide; ++i) reinterpret_cast<uint32_t*>(pages.address)[i] = 0xFF000000 | kBlue;
  // The call succeeds but the upload in it isn't carried out. So the third square is still green
  // although the pages already hold blue.
  ASSERT_EQ(SendWithout(change, &ClientExecute::mayDraw), 0u);
  ASSERT_EQ(program->Send(draw(60)), 0u);
  EXPECT_EQ(Shown({{{0, 0, 20, 20}, kRed}, {{30, 0, 50, 20}, kGreen}, {{60, 0, 80, 20}, kGreen}}), "");
}

// Each of a program's two contexts has bindings of its own.
TEST_F(ClientChanges, OfStreamsReachBothContexts) {
  // Two keys make two sets of bindings within context 1, and a packet with a key selects one of
  // them.
  enum : uint32_t { kFirst = 5, kSecond = 6 };
  ClientCreateContext request;
  request.window = program->Window();
  request.target = client::kBack;
  request.depth = client::kDepth;
  request.context = 1;
  request.keys[0] = kFirst;
  request.keys[1] = kSecond;
  ASSERT_EQ(program->Ask(request), 0u);
  ASSERT_EQ(MakeStream(1, Square(0, 0, kRed)), 0u);
  const auto select = [](uint32_t key) { return GlCommands().Packet(kPacketSelectContext, 1, key); };
  // The stream is bound in the second set only, and the first is selected again at the end. So the
  // upload that follows changes a stream whose binding isn't the current one.
  ASSERT_EQ(program->Send(Begin().Append(select(kSecond)).Append(Begin()).Append(DrawStream(1)).Append(select(kFirst))),
            0u);
  ClientUploadStream upload;
  upload.stream = 1;
  upload.size = kCorners * kStride;
  upload.address = InProgram(Square(30, 30, kGreen));
  ASSERT_EQ(program->Ask(upload), 0u);
  // No stream is bound again here: the draw must find the new corners through the old binding.
  ASSERT_EQ(program->Send(GlCommands(select(kSecond)).Append(Draw())), 0u);
  EXPECT_EQ(Shown({{{0, 0, 20, 20}, kRed}, {{30, 30, 50, 50}, kGreen}}), "");

  // They draw on one target.
  ASSERT_EQ(program->Send(GlCommands(select(kFirst)).Drawables(client::kFront, client::kDepth).Append(select(kSecond))
                              .Vertices(host::kGlTriangleStrip, kFlat, Square(60, 0, kBlue).data(), kCorners)), 0u);
  // The front was set as the target while the first set was selected, yet the blue square, drawn
  // in the second, went there. Nothing has to be presented, hence the desktop's coordinates.
  EXPECT_EQ(Difference({{{10, 10, 30, 30}, kRed}, {{40, 40, 60, 60}, kGreen}, {{70, 10, 90, 30}, kBlue}}), "");
}

TEST_F(ClientChanges, TakeBuffersFromAllStreams) {
  // Each buffer has one square at its start, so the colour on the screen tells which buffer was
  // read.
  const auto make = [&](uint32_t buffer, const std::vector<Corner>& corners) {
    ClientCreateBuffer request;
    request.buffer = buffer;
    request.kind = kBufferInPages;
    request.size = 4096;
    ClientCreateBufferReply reply = {};
    EXPECT_EQ(program->Ask(request, &reply), 0u);
    std::memcpy(reinterpret_cast<void*>(reply.address), corners.data(), corners.size() * kStride);
  };
  make(10, Square(0, 0, kRed));
  make(20, Square(30, 0, kGreen));
  // The later one is what the context draws with; the first stays bound to its stream.
  ASSERT_EQ(
      program->Send(Begin().Packet(kPacketStreams, 2, 0u, 10u, kStride, ~0u, 1u, 20u, kStride, ~0u).Append(Draw())),
      0u);
  EXPECT_EQ(Shown({{{0, 0, 20, 20}, kRed}}), "");
  ClientDestroyBuffer destroy;
  // Buffer 10 isn't the one bound last, but stream 0 still names it. If the binding stayed, the
  // next draw would read freed memory, and the blue square if buffer 30 has got it. Instead the
  // draw succeeds and leaves nothing on the screen.
  destroy.buffer = 10;
  ASSERT_EQ(program->Ask(destroy), 0u);
  make(30, Square(60, 0, kBlue));  // perhaps in the same place
  ASSERT_EQ(program->Send(Begin().Append(Draw())), 0u);
  EXPECT_EQ(Shown({}), "");
}

TEST_F(ClientChanges, AreToldOnceTheyMayBe) {
  ClientCreateContextReply reply = {};
  ASSERT_EQ(program->MakeContext(1, &reply), 0u);
  // The word in which the board stores how far the context's draws have come. It changes behind
  // the compiler's back, so it has to be volatile.
  const volatile uint32_t* slot = reinterpret_cast<const volatile uint32_t*>(reply.slot);
  const std::vector<Corner> none, square = Square(0, 0, kRed);
  const ClientCreateBufferReply pages = program->MakePages(10, 4096);
  std::memcpy(reinterpret_cast<void*>(pages.address), square.data(), kCorners * kStride);
  // Commands that the engine reads from the program's own buffer. The word before the last is the
  // number to be stored, 76, and the last is the slot's address as the device sees it.
  const uint32_t commands[] = {0xCF000001, 0, kCorners, 2, 0x21212425, 76, reply.slotDeviceAddress};
  // The corners take the first 80 bytes of the page, so the commands are well behind them.
  std::memcpy(reinterpret_cast<void*>(pages.address + 1024), commands, sizeof commands);
  const uint32_t start = pages.deviceAddress + 1024, end = start + sizeof commands;
  const GlCommands ranges =
      GlCommands()
          .Packet(kPacketStreams, 1, 0u, 10u, kStride, ~0u)
          .Packet(kPacketBufferRanges, 1, ClientBufferRange{host::kGlTriangleStrip, start, end, start, end, 0});
  ASSERT_EQ(
      SendWithout(Begin().Vertices(host::kGlTriangleStrip, kFlat, square.data(), 4, 75), &ClientExecute::mayPresent),
      0u);
  // Both calls without the permission draw all the same, but neither 75 nor 76 may reach the slot.
  // The same range, sent again with the permission, stores its 76.
  ASSERT_EQ(SendWithout(ranges, &ClientExecute::mayPresent), 0u);
  EXPECT_EQ(Shown({{{0, 0, 20, 20}, kRed}}), "");
  EXPECT_EQ(*slot, 0u);
  ASSERT_EQ(program->Send(ranges), 0u);
  session.board.Run();
  EXPECT_EQ(*slot, 76u);

  // A range may have nothing but its end.
  reinterpret_cast<uint32_t*>(pages.address + 1024)[5] = 80;
  // Leaves out the first three words, 12 bytes, so what remains only stores the number.
  const ClientBufferRange ending = {host::kGlTriangleStrip, start + 12, end, start + 12, end, 0};
  ASSERT_EQ(program->Send(GlCommands().Packet(kPacketBufferRanges, 1, ending)), 0u);
  session.board.Run();
  EXPECT_EQ(*slot, 80u);

  // Programs also wait for draws that have no vertices.
  ASSERT_EQ(program->Send(Begin().Vertices(host::kGlTriangles, kFlat, none.data(), 0, 77)), 0u);
  session.board.Run();
  EXPECT_EQ(*slot, 77u);

  // The next context doesn't hear of the last one's draws. Another one lives on: without any the board is idle.
  ClientCreateContextReply next = {};
  ASSERT_EQ(program->MakeContext(2, &next), 0u);
  // The number 78 is still on its way when its context is destroyed and made again.
  ASSERT_EQ(program->Send(Begin().Vertices(host::kGlTriangles, kFlat, none.data(), 0, 78)), 0u);
  ClientDestroyContext destroy;
  destroy.context = 1;
  ASSERT_EQ(program->Ask(destroy), 0u);
  ASSERT_EQ(program->MakeContext(1, &next), 0u);
  session.board.Run();
  // Only if the new context has the same slot does the last check mean something: a late 78 would
  // then appear where the new context begins with 0.
  ASSERT_EQ(next.slot, reply.slot);
  EXPECT_EQ(*slot, 0u);
}

// Texels around a texture count as its first and last ones.
TEST_F(ClientChanges, ReachTheBorderOfTextures) {
  constexpr uint32_t kTexture = 9, kSide = 6;
  ASSERT_EQ(program->Make(kTexture, {.flags = kResourceBordered,
                                     .kind = kResourceTexture,
                                     .format = client::kA8R8G8B8,
                                     .width = kSide,
                                     .height = kSide}),
            0u);
  auto* texels = static_cast<uint32_t*>(program->process.Allocate(kSide * kSide * 4));
  ClientCreateBuffer buffer;
  buffer.buffer = 10;
  buffer.kind = kBufferOfClient;
  buffer.size = 4096;
  buffer.address = reinterpret_cast<uint32_t>(texels);
  ASSERT_EQ(program->Ask(buffer), 0u);
  // The texels come from the program's own memory and lie packed for each box: in the one that is
  // three wide, the second row starts at the fourth texel.
  ClientTextureUpload upload = {};
  upload.buffer = buffer.buffer;
  upload.address = buffer.address;
  upload.destination = kTexture;
  upload.isClients = 1;
  uint32_t expected[kSide][kSide];
  uint32_t next = 100;
  // First the whole texture, then a box inside it, then one in the lower left corner that touches
  // two borders. The texels are overwritten for the next box right after Send, so an upload must
  // have read them when it returns.
  for (const RECTL& box : {RECTL{0, 0, kSide, kSide}, RECTL{1, 2, 4, 4}, RECTL{0, 5, 2, 6}}) {
    upload.box = {box.left, box.top, 0, box.right, box.bottom, 1};
    uint32_t* at = texels;
    for (LONG y = box.top; y < box.bottom; ++y)
      for (LONG x = box.left; x < box.right; ++x) expected[y][x] = *at++ = ++next;
    ASSERT_EQ(program->Send(GlCommands().Packet(kPacketUploads, 1, upload)), 0u);
  }
  ClientLockResource lock;
  lock.resource = kTexture;
  ClientLockReply reply = {};
  ASSERT_EQ(program->Ask(lock, &reply), 0u);
  for (uint32_t y = 0; y < kSide; ++y)
    for (uint32_t x = 0; x < kSide; ++x) {
      // The engine has the first of them behind the last.
      const uint32_t column = (x + kSide - 1) % kSide, row = (y + kSide - 1) % kSide;
      EXPECT_EQ(reinterpret_cast<const uint32_t*>(reply.address + row * reply.pitch)[column], expected[y][x])
          << x << ", " << y;
    }
}

namespace {
class ClientStores : public ClientChanges {
 protected:
  // The option is set before the test makes its context, whose reply then has the address to look
  // at.
  ClientStores() { session.miniport.SetOption("OGL.DMAWriteEvent", 1); }
};
}  // namespace

// The miniport signals stores to addresses with this bit.
TEST_F(ClientStores, AreSignalled) {
  // Words lie at multiples of four, so the two lowest bits of the address are free to say how to
  // store. The number must still arrive in the same word.
  constexpr uint32_t kSignals = 2;
  ClientCreateContextReply reply = {};
  ASSERT_EQ(program->MakeContext(1, &reply), 0u);
  EXPECT_EQ(reply.slotDeviceAddress & 3, kSignals);
  ASSERT_EQ(program->Send(Begin().Vertices(host::kGlTriangles, kFlat, Square(0, 0, kRed).data(), 3, 5)), 0u);
  session.board.Run();
  EXPECT_EQ(*reinterpret_cast<const volatile uint32_t*>(reply.slot), 5u);
}

TEST_F(ClientChanges, OfVerticesAreSeenInAllPartsOfAWindow) {
  // Covers columns 40 to 49 of the desktop, which cuts the window into a left and a right part.
  program->window.Cover({{40, 0, 50, 100}});
  std::vector<Corner> upper = Square(10, 0, kRed), lower = Square(10, 30, kGreen);
  // Corners 1 and 3 are the right ones. The squares become 50 wide and reach across the cover.
  for (std::vector<Corner>* each : {&upper, &lower}) (*each)[1].x = (*each)[3].x = 60;
  GlCommands commands = Begin().Drawables(client::kFront, client::kDepth);
  const auto record = [](const std::vector<Corner>& corners) {
    return std::pair(ClientVertices{host::kGlTriangleStrip, kFlat, kCorners, 0, 0, 0}, corners);
  };
  const auto first = record(upper), second = record(lower);
  // Both records are in one packet and have to be drawn once for each part, so their corners are
  // read more than once. That makes four rectangles.
  commands.Packet(kPacketVertices, 2, first.first, first.second, second.first, second.second);
  ASSERT_EQ(program->Send(commands), 0u);
  EXPECT_EQ(
      Difference(
          {{{20, 10, 40, 30}, kRed}, {{50, 10, 70, 30}, kRed}, {{20, 40, 40, 60}, kGreen}, {{50, 40, 70, 60}, kGreen}}),
      "");
}

// A pointer that the engine draws stays above what changes, and doesn't spoil it. Who watches the window hears of it.
TEST_F(ClientChanges, LieBelowThePointer) {
  constexpr RECTL kAll = {0, 0, 100, 80};
  const auto clearBack = [&](uint32_t colour) { return program->Send(Begin().Clear(D3DCLEAR_TARGET, colour, kAll)); };
  // Each way fills the window with the colour and returns 0 only if all its calls did, as their
  // statuses are combined.
  const struct { const char* name; std::function<uint32_t(uint32_t colour)> draw;
  } ways[] = {
      {"a frame", [&](uint32_t colour) { return clearBack(colour) | program->Present(100, 80); }},
      {"a clear that fills another buffer",
       [&](uint32_t colour) {
         return program->Send(Begin().Packet(
             kPacketClears, 1, ClientClear{D3DCLEAR_TARGET | 1 << 4, 0, 1, 0, kAll, colour, {}, client::kFront}));
       }},
      {"a copy",
       [&](uint32_t colour) {
         ClientTextureUpload copy = {};
         copy.buffer = ~0u;
         copy.source = client::kBack;
         copy.destination = client::kFront;
         return clearBack(colour) | program->Send(GlCommands().Packet(kPacketUploads, 1, copy));
       }},
      {"a lock",
       [&](uint32_t colour) {
         ClientLockResource lock;
         ClientUnlockResource unlock;
         lock.resource = unlock.resource = client::kFront;
         ClientLockReply reply = {};
         const uint32_t status = program->Ask(lock, &reply);
         // The front buffer is addressed in the desktop's coordinates. If the lock failed there is
         // no address to write to, so the loop is skipped.
         for (LONG y = kArea.top; !status && y < kArea.bottom; ++y)
           std::fill_n(reinterpret_cast<uint32_t*>(reply.address + y * reply.pitch) + kArea.left, 100, colour);
         return status | program->Ask(unlock);
       }},
  };
  constexpr uint32_t kDamage = 3;
  const HANDLE event = program->process.CreateEvent();
  uint32_t watch[] = {kDamage, 1, program->Window(), 0, reinterpret_cast<uint32_t>(event)}, notifier[2] = {};
  ASSERT_EQ(program->Escape(kEscapeFollowWindow, sizeof watch, watch, sizeof notifier, notifier), 1u);
  SURFOBJ* desktop = session.heads[0]->Surface();
  // A monochrome pointer has two masks one above the other, so 32 rows make a pointer of 16. With
  // all bits 0 it is a solid black block, here over columns 20 to 89 and rows 20 to 35.
  host::Bitmap black(70, 32, BMF_1BPP);  // too wide for the heads
  std::fill_n(black.Bytes(), black->cjBits, 0);
  ASSERT_EQ(session.driver->DrvSetPointerShape(desktop, black.Object(), nullptr, nullptr, 0, 0, 20, 20, nullptr, 0),
            SPS_ACCEPT_NOEXCLUDE);
  // A pixel below the pointer: black while that is shown, and the window's own once it is gone.
  const auto shown = [&] { return Pixels(session.Pdev())[25 * width + 25] & 0xFFFFFF; };
  for (const auto& way : ways)
    for (const uint32_t colour : {kRed, kBlue}) {
      SCOPED_TRACE(way.name);
      session.driver->DrvMovePointer(desktop, 20, 20, nullptr);
      // Takes away a signal that is left from before, so that the next wait can only succeed
      // because of this draw.
      program->process.WaitEvent(event, 0);
      ASSERT_EQ(way.draw(colour), 0u);
      EXPECT_TRUE(program->process.WaitEvent(event, 0));
      EXPECT_EQ(shown(), 0u);
      // At -1 the pointer is hidden and what it covered comes back. This must be the new colour,
      // not what was there when the pointer was put up.
      session.driver->DrvMovePointer(desktop, -1, -1, nullptr);
      EXPECT_EQ(shown(), colour);
    }
}

// A window that isn't a rectangle scrolls: no part is written over before it was read.
TEST_F(ClientChanges, ScrollInParts) {
  GlCommands bands = Begin();
  // Bands of 5 rows, each in a colour of its own, while the scroll goes 10 rows down. So a row
  // that is copied twice, or not at all, differs from what is expected.
  for (LONG y = 0; y < 80; y += 5) bands.Clear(D3DCLEAR_TARGET, 0x010203 * (y + 1), {0, y, 100, y + 5});
  ASSERT_EQ(program->Send(bands), 0u);
  auto* windows = static_cast<uint32_t*>(program->process.Allocate(4));
  *windows = program->Window();
  for (const uint32_t listed : {uint32_t{kPresentManyWindows}, 0u}) {
    program->window.Cover({});
    ASSERT_EQ(program->Present(100, 80), 0u);
    // Leaves an L: columns 10 to 59 in full height, and the rest only from row 50 on. Cut at row
    // 50, the lower part reads rows 40 to 49, which the upper one writes, so the lower has to go
    // first.
    program->window.Cover({{60, 0, 120, 50}});
    const std::vector<uint32_t> before = Pixels(session.Pdev());
    ClientPresent scroll;
    scroll.flags = kPresentPlain | kPresentUncutBoxes | listed;
    // With the flag the window's field is the number of windows in the list, here one. Without it
    // the field is the window itself.
    scroll.window = listed ? 1 : *windows;
    scroll.windows = reinterpret_cast<uint32_t>(windows);
    scroll.source = scroll.destination = client::kFront;
    scroll.from = {10, 10, 0, 110, 80, 1};
    scroll.to = {10, 20, 0, 110, 90, 1};
    ASSERT_EQ(program->Ask(scroll), 0u);
    const std::vector<uint32_t> after = Pixels(session.Pdev());
    // Pixels that are seen from row 20 on come from 10 rows higher, even from below the cover: at
    // column 70, row 50 gets row 40. All others stay.
    for (LONG y = 10; y < 90; ++y)
      for (LONG x = 10; x < 110; ++x)
        ASSERT_EQ(after[y * width + x], before[(y >= 20 && (x < 60 || y >= 50) ? y - 10 : y) * width + x])
            << x << ", " << y << ": " << listed;
  }
}

// Programs that flip the screen don't draw on what is still seen. While they wait, others can draw.
TEST_F(ClientChanges, WaitForFlips) {
  enum : uint32_t { kOne = 20, kOther };
  const auto flip = [&](uint32_t resource) {
    ClientFlipResource request;
    request.resource = resource;
    request.interval = 1;
    return program->Ask(request);
  };
  const auto clear = [&](uint32_t resource, uint32_t colour) {
    return program->Send(
        GlCommands().Drawables(resource, client::kDepth).Clear(D3DCLEAR_TARGET, colour, {0, 0, 120, 100}));
  };
  // The red surface is flipped to and the blank lets it appear. The flip to the green one is left
  // waiting, so red is still seen when the test goes on.
  for (const uint32_t resource : {kOne, kOther}) {
    ASSERT_EQ(program->Make(resource,
                            {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = width, .height = height}),
              0u);
    ASSERT_EQ(clear(resource, resource == kOne ? kRed : kGreen), 0u);
    ASSERT_EQ(flip(resource), 0u);
    if (resource == kOne) session.board.Blank(0);
  }
  const auto seen = [&] { return host::NarrowColour(session.board.Look(0).At(50, 50)) & 0xFFFFFF; };
  EXPECT_EQ(seen(), kRed);
  // Begins as 2, which the lock's flag isn't expected to be. The 0 checked below shows both that a
  // frame went by during the wait and that the lock was free then.
  uint32_t isLocked = 2;
  session.board.OnFrame([&](uint32_t) { isLocked = session.Pdev()->adapter->lockFlag; });
  ASSERT_EQ(program->Send(GlCommands().Drawables(kOne, client::kDepth)), 0u);
  // The test itself lets no blank pass here. The call must wait until green has taken the place of
  // red, and only then paint the hidden surface blue.
  ASSERT_EQ(program->Send(GlCommands().Clear(D3DCLEAR_TARGET, kBlue, {0, 0, 120, 100})), 0u);
  // The function refers to a local variable, so it mustn't stay with the board.
  session.board.OnFrame({});
  EXPECT_EQ(isLocked, 0u);
  EXPECT_EQ(seen(), kGreen);

  // Nor does a surface go that is.
  session.board.Blank(0);
  ASSERT_EQ(flip(kOne), 0u);
  ClientDestroyResource destroy;
  destroy.resource = kOther;
  // The green surface is still on the screen while the flip to the blue one waits. So destroying
  // it has to wait for that flip, after which blue is seen.
  ASSERT_EQ(program->Ask(destroy), 0u);
  EXPECT_EQ(seen(), kBlue);
}

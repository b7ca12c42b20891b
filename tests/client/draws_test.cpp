// Programs draw with the packets that they send.
#include <bit>
#include <random>

#include "platform/d3d.h"
#include "tests/client/desktop.h"
#include "tests/random.h"

using client::Program;

namespace {

// Tests built on this compose packets as 32-bit words, send them through a Program and compare the
// screen with the rectangles they expect. The screen measures 200 by 180 and the program's window
// has its upper left corner at 40, 30, so a corner at 10, 20 in a packet has to appear at 50, 50
// on the screen.
class ClientDraws : public client::Desktop {
 protected:
  ClientDraws() : Desktop(200, 180) {}

  // The values go into the packets as plain numbers, from 0 for kPoints to 8 for kQuadStrip, so
  // their order is part of the packet format and can't be changed for looks.
  enum Kind : uint32_t { kPoints, kLines, kLineStrip, kLineLoop, kTriangles, kStrip, kFan, kQuads, kQuadStrip };
  // In pixels from the upper left corner of the window, with y growing downwards.
  struct Corner { float x, y; };

  // On the screen already, with one colour.
  static constexpr ClientVertexInput kFlat = {{0x822, 0, 0, ~0u, ~0u, ~0u, ~0u}};
  // Builds a whole packet with one draw in it: opcode, number of draws, kind, the seven words of
  // kFlat, the number of corners and three zeros, 14 words in all. Five words for each corner
  // follow, so a vertex takes 20 bytes. Other tests rely on these positions: they patch words 1,
  // 11 and 12, or copy the vertices off the end.
  static std::vector<uint32_t> Vertices(uint32_t kind, uint32_t colour, const std::vector<Corner>& corners) {
    // The 1 is the number of draws. A caller can raise it and append another packet without its
    // first two words.
    std::vector<uint32_t> packet = {kPacketVertices, 1, kind};
    packet.insert(packet.end(), std::begin(kFlat.words), std::end(kFlat.words));
    packet.insert(packet.end(), {uint32_t(corners.size()), 0, 0, 0});
    for (const Corner& corner : corners)
      for (const uint32_t word : {std::bit_cast<uint32_t>(corner.x), std::bit_cast<uint32_t>(corner.y),
                                  std::bit_cast<uint32_t>(0.5f), std::bit_cast<uint32_t>(1.0f), colour})
        packet.push_back(word);
    return packet;
  }
};

}  // namespace

// Clears the back buffer to blue, draws a red strip over a part of it and presents. The strip from
// 10, 20 to 60, 50 must be found at 50, 50 to 100, 80. In the expected list a later rectangle lies
// over the earlier ones.
TEST_F(ClientDraws, LandInTheirWindows) {
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  std::vector<uint32_t> packets = Program::Clear(0x0000FF, {0, 0, 100, 100});
  // The colour's bytes are red, green, blue, alpha.
  for (const uint32_t word : Vertices(kStrip, 0xFF0000FF, {{10, 20}, {60, 20}, {10, 50}, {60, 50}}))
    packets.push_back(word);
  ASSERT_EQ(program.Send(packets), 0u);
  ASSERT_EQ(program.Present(100, 100), 0u);
  EXPECT_EQ(Difference({{{40, 30, 140, 130}, 0x0000FF}, {{50, 50, 100, 80}, 0xFF0000}}), "");
}

// A context draws in whichever window its program names.
TEST_F(ClientDraws, ChangeTheirWindow) {
  // These are colours as the screen holds them, with red in the upper byte. The strip's colour
  // 0xFFFF0000 has blue there instead, because vertices carry red in the lowest byte, so it has to
  // come out as kBlue.
  constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF;
  Program program(session, {40, 30, 140, 130}), other(session, {10, 140, 70, 170});
  program.Open(width, height);
  ASSERT_TRUE(other.FollowWindow());
  // Clears a part of the front buffer and draws a strip beside it in one call, so that both kinds
  // of output are seen to follow the window. Nothing is presented, since the front buffer is what
  // the screen shows.
  const auto draw = [&](uint32_t colour, float left) {
    host::GlCommands commands;
    commands.Drawables(client::kFront, client::kDepth).Clear(D3DCLEAR_TARGET, colour, {0, 5, 8, 20});
    std::vector<uint32_t> all = commands.Words(),
                          strip = Vertices(kStrip, 0xFFFF0000, {{left, 2}, {left + 9, 2}, {left, 9}, {left + 9, 9}});
    all.insert(all.end(), strip.begin(), strip.end());
    EXPECT_EQ(program.Send(all), 0u);
  };
  // The strips start at 20, 30 and 40, so each of the three draws leaves its own mark. The second
  // must land in the other window at 10, 140, which puts its strip at 40, 142. The third shows
  // that the context finds its way back to the first window.
  ClientSetContextWindow request;
  request.context = 1;
  draw(kRed, 20);
  request.window = other.Window();
  ASSERT_EQ(program.Ask(request), 0u);
  draw(kGreen, 30);
  request.window = program.Window();
  ASSERT_EQ(program.Ask(request), 0u);
  draw(kRed, 40);
  EXPECT_EQ(Difference({{{40, 35, 48, 50}, kRed},
                        {{60, 32, 69, 39}, kBlue},
                        {{80, 32, 89, 39}, kBlue},
                        {{10, 145, 18, 160}, kGreen},
                        {{40, 142, 49, 149}, kBlue}}),
            "");
  // Context 2 was never created here, and 0 gets an error code of its own.
  request.context = 2;
  EXPECT_EQ(program.Ask(request), uint32_t{kClientUnknownContext});
  request.context = 0;
  EXPECT_EQ(program.Ask(request), uint32_t{kClientContextZero});
}

// A clear may fill the same part of another buffer, in the pixels that are seen.
TEST_F(ClientDraws, FillBesideClears) {
  // On the screen, not in the window: the cover hides columns 30 to 40 of the window and so lies
  // across the cleared part, which runs from column 5 to 60.
  constexpr RECTL kCover = {70, 35, 80, 60};
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  program.window.Cover({kCover});
  // One clear with two targets: blue goes into the back buffer, which the packet before it
  // selects, and the extra flag with the second colour fills the same area of the front buffer
  // green. The area 5, 10 to 60, 25 becomes 45, 40 to 100, 55 on the screen.
  constexpr ClientClear kClear = {D3DCLEAR_TARGET | 1 << 4, 0x0000FF, 1, 0, {5, 10, 60, 25}, 0x00FF00, {},
                                  client::kFront};
  ASSERT_EQ(program.Send(host::GlCommands().Drawables(client::kBack, client::kDepth).Packet(kPacketClears, 1, kClear)),
            0u);
  // Green is seen at once without a Present, but not where the cover lies, as the front buffer
  // shares its pixels with the screen.
  EXPECT_EQ(Difference({{{45, 40, 100, 55}, 0x00FF00}, {kCover, 0}}), "");
  program.window.Cover({});
  ASSERT_EQ(program.Present(100, 100), 0u);
  // Behind what lay over the window its own buffer has kept its pixels.
  EXPECT_EQ(Difference({{{45, 40, 100, 55}, 0x0000FF}}), "");
}

// Two buffers have the same depths, and another window hides a part.
TEST_F(ClientDraws, LandInAllTheirBuffers) {
  // The cover lies over the right part of the first square and over the overlap with the second,
  // so clipping has to hold for both buffers and for both squares.
  constexpr RECTL kArea = {40, 30, 140, 130}, kCover = {80, 40, 90, 70};
  constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF;
  struct Place { float x, y, z, w; uint32_t colour; };
  Program program(session, kArea);
  program.Open(width, height);
  program.window.Cover({kCover});
  // Four rounds: both directions of the depth test, and either buffer as the first of the two. A
  // driver that repeats a draw for the second buffer must not let it meet the depths that the
  // first pass has just written, because equal depths fail with LESS as well as with GREATER.
  for (const bool isLess : {true, false})
    for (const uint32_t first : {client::kFront, client::kBack}) {
      SCOPED_TRACE(testing::Message() << "less " << isLess << ", first " << first);
      host::GlCommands commands;
      // Two pairs of colour and depth buffer. The sum less the first yields the other colour
      // buffer, and both pairs name the same depth buffer.
      commands.Packet(kPacketDrawables, 1, 2u, first, client::kDepth, client::kFront + client::kBack - first,
                      client::kDepth);
      // The last argument is the cleared depth. It has to be the far end for the test in use: 1
      // for LESS and 0 for GREATER, or nothing would be drawn at all.
      commands.Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, kBlue, {0, 0, 100, 100}, isLess)
          .Render(D3DRS_CULLMODE, D3DCULL_NONE);
      commands.Render(D3DRS_ZENABLE, 1)
          .Render(D3DRS_ZWRITEENABLE, 1)
          .Render(D3DRS_ZFUNC, isLess ? D3DCMP_LESS : D3DCMP_GREATER);
      // The first square hides a part of the second. The colour's bytes are red, green, blue, alpha.
      std::vector<Place> squares;
      // The square at 10 is drawn first and must win the overlap. With LESS it gets depth 0.25 and
      // the other 0.75, with GREATER the two change places, so in each round the later square
      // fails the test between 30 and 50, which is 70 to 90 on the screen.
      for (const float left : {10.0f, 30.0f})
        for (const auto& [x, y] : {Corner{0, 0}, {40, 0}, {40, 30}, {0, 30}})
          squares.push_back(
              {left + x, 20 + y, (left < 20) == isLess ? 0.25f : 0.75f, 1, left < 20 ? 0xFF0000FF : 0xFF00FF00});
      commands.Vertices(host::kGlQuads, kFlat, squares.data(), squares.size());
      ASSERT_EQ(program.Send(commands), 0u);
      // Red stands behind green in the list because it covers the overlap, and the cover comes
      // last because it hides them both. The same list holds after Present, which shows that the
      // back buffer received the same picture.
      const Parts expected = {{kArea, kBlue}, {{70, 50, 110, 80}, kGreen}, {{50, 50, 90, 80}, kRed}, {kCover, 0}};
      EXPECT_EQ(Difference(expected), "");
      ASSERT_EQ(program.Present(100, 100), 0u);
      EXPECT_EQ(Difference(expected), "");
    }
}

// A loop of two corners runs there and back.
TEST_F(ClientDraws, CloseTheirLoops) {
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  // The target starts at black and the blend adds source to target, so the red byte of a pixel
  // counts how often it was drawn: 0x40 for once, 0x80 for twice.
  std::vector<uint32_t> packets = Program::Clear(0, {0, 0, 100, 100});
  packets.insert(packets.end(), {kPacketRenderStates, 3, D3DRS_ALPHABLENDENABLE, 1, D3DRS_SRCBLEND, D3DBLEND_ONE,
                                 D3DRS_DESTBLEND, D3DBLEND_ONE});
  std::vector<uint32_t> loop = Vertices(kLineLoop, 0xFF000040, {{10, 20}, {60, 20}});
  // Takes packets and loop by reference, so the second call below sends whatever loop holds by
  // then. The packets in front clear the window each time, which keeps the sums of the two calls
  // apart.
  const auto expectLine = [&] {
    std::vector<uint32_t> all = packets;
    all.insert(all.end(), loop.begin(), loop.end());
    ASSERT_EQ(program.Send(all), 0u);
    ASSERT_EQ(program.Present(100, 100), 0u);
    // Screen pixel 70, 50 is 30, 20 in the window, on the line from 10 to 60 at height 20 and away
    // from its ends, where the two directions might differ by a pixel.
    EXPECT_EQ(Pixels(session.Pdev())[50 * width + 70] & 0xFFFFFF, 0x800000u);
  };
  expectLine();
  // The same two out of the middle of a stream.
  const std::vector<uint32_t> four = Vertices(kLineLoop, 0xFF000040, {{0, 0}, {10, 20}, {60, 20}, {90, 90}});
  constexpr uint32_t kStride = 20, kBytes = 4 * kStride;
  ClientCreateStream stream;
  stream.stream = 1;
  stream.size = kBytes;
  void* memory = program.process.Allocate(kBytes);
  // Only the vertices are copied, the last 80 bytes of the packet: four vertices of five words.
  // What comes before them is the packet's head.
  std::memcpy(memory, &*four.end() - kBytes / 4, kBytes);
  stream.address = reinterpret_cast<uint32_t>(memory);
  ASSERT_EQ(program.Ask(stream), 0u);
  loop = {kPacketVertexInput, 1};
  loop.insert(loop.end(), std::begin(kFlat.words), std::end(kFlat.words));
  // The range runs from 1 up to, but not including, 3 and so picks the corners 10, 20 and 60, 20.
  // The line back must go to vertex 1. If it went to vertex 0 of the stream, the pixel would be
  // drawn just once.
  loop.insert(loop.end(), {kPacketStreams, 1, 0, 1, kStride, 0,
                           kPacketRangeDraws, 1, kRangeOfVertices, 4, kLineLoop, 0, 0, kStride, 1, 3, 1, 3});
  expectLine();
}

// The same strip by every road that a program has.
TEST_F(ClientDraws, ComeFromBuffersStreamsAndLists) {
  // Prepares the same four vertices in buffers, streams and lists, then sends one short packet for
  // each way of drawing them and expects the same picture every time. A road that reads from a
  // wrong place shows up by its name in the failure.
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  constexpr uint32_t kStride = 20, kCount = 4, kBytes = kStride * kCount, kIndices = 256, kCommands = 512;
  const std::vector<uint32_t> all = Vertices(kStrip, 0xFF0000FF, {{10, 20}, {60, 20}, {10, 50}, {60, 50}});
  const std::vector<uint32_t> strip(all.end() - kBytes / 4, all.end());
  const uint32_t order[] = {0, 1, 2, 3};

  // Buffers that client and engine share, and one of the client's own.
  uint32_t device[5] = {};
  // Both arrays are indexed by the kind of buffer. The packets need the device's address for some
  // roads and the client's own address for others.
  uint8_t* memory[5] = {};
  // All three buffers get the same layout: an unused vertex at 0, the strip at 20, the indices at
  // 256 and commands at 512, 576, 640 and 672. Each is named ten times its kind, which is the name
  // that the packets use later.
  for (const uint32_t kind : {uint32_t{kBufferInVideoMemory}, uint32_t{kBufferInPages}, uint32_t{kBufferOfClient}}) {
    ClientCreateBuffer request;
    request.buffer = 10 * kind;
    request.kind = kind;
    request.size = 4096;
    request.choice = 1;
    if (kind == kBufferOfClient) request.address = reinterpret_cast<uint32_t>(program.process.Allocate(4096));
    ClientCreateBufferReply reply = {};
    ASSERT_EQ(program.Ask(request, &reply), 0u);
    device[kind] = reply.deviceAddress;
    memory[kind] = reinterpret_cast<uint8_t*>(reply.address);
    std::memcpy(memory[kind] + kStride, strip.data(), kBytes);  // behind a vertex that nobody wants
    std::memcpy(memory[kind] + kIndices, order, sizeof order);
    // What the client writes for the engine: a draw, and 16 bytes that run once.
    const uint32_t commands[] = {0xCF000001, 0, kCount, 0, 2, 0x21212121, 0, 0};
    std::memcpy(memory[kind] + kCommands, commands, sizeof commands);
    // This run brings its own vertex numbers, 1 up to 5, and so steps over the unused vertex by
    // itself. It is seven words long, hence the end at 64 + 28 = 92 further down.
    const uint32_t later[] = {0xCF000001, 1, 1 + kCount, 2, 0x21211000, 0, kStride};
    std::memcpy(memory[kind] + kCommands + 64, later, sizeof later);
    // Two runs with one triangle each: vertices 1 to 3 and 2 to 4 of the buffer. They lie 32 bytes
    // apart though each is 28 long, so the second can't be reached by simply running on from the
    // first. The low bits added to the address differ between pages and video memory.
    for (const uint32_t half : {0u, 1u}) {
      const uint32_t triangle[] = {
          0xCF000001, 1 + half, 4 + half, 2, 0x21211000, device[kind] | (kind == kBufferInPages ? 3 : 2), kStride};
      std::memcpy(memory[kind] + kCommands + 128 + 32 * half, triangle, sizeof triangle);
    }
  }
  // Copies data into memory of the program's process and returns its address as the 32-bit number
  // that requests carry.
  const auto user = [&](const void* data, uint32_t bytes) {
    void* copy = program.process.Allocate(bytes);
    std::memcpy(copy, data, bytes);
    return reinterpret_cast<uint32_t>(copy);
  };
  // Stream 1 holds the vertices and stream 2 the indices for the road with a stream and indices.
  for (const auto& [stream, data] :
       {std::pair{1u, user(strip.data(), kBytes)}, std::pair{2u, user(order, sizeof order)}}) {
    ClientCreateStream request;
    request.stream = stream;
    request.size = stream == 1 ? kBytes : sizeof order;
    request.address = data;
    ASSERT_EQ(program.Ask(request), 0u);
  }
  // The first part begins and ends at vertex 2. It is empty and must neither be refused nor leave
  // a line in the picture.
  const ClientListPart parts[] = {{0, kLines, 2, 2}, {0, kStrip, 0, 4}};
  // Two lists with the same vertices: list 1 draws them in order, list 2 by way of indices.
  for (const uint32_t list : {1u, 2u}) {
    ClientCreateList request;
    request.list = list;
    request.records = 2;
    request.recordAddress = user(parts, sizeof parts);
    request.vertices = kCount;
    request.stride = kStride;
    request.vertexAddress = user(strip.data(), kBytes);
    request.indexAddress = list == 2 ? user(order, sizeof order) : 0;
    ASSERT_EQ(program.Ask(request), 0u);
  }

  // This list takes vertices that already lie in a buffer, so no vertex address is given. The part
  // runs from 1 up to 5 to skip the unused vertex, which is why five vertices are declared and not
  // four.
  const ClientListPart behind = {0, kStrip, 1, 5};
  ClientCreateList inBuffer;
  inBuffer.list = 3;
  inBuffer.records = 1;
  inBuffer.recordAddress = user(&behind, sizeof behind);
  inBuffer.vertices = kCount + 1;
  inBuffer.stride = kStride;
  inBuffer.buffer = 10 * kBufferInPages;
  // A list can't lie over a buffer in pages. The refusal must leave the name 3 free, since the
  // same request is then repeated with the buffer in video memory. There the vertices take 100
  // bytes and the one part 12 more, which ends well before the indices at 256.
  ASSERT_EQ(program.Ask(inBuffer), uint32_t{kClientListRefused});
  inBuffer.buffer = 10 * kBufferInVideoMemory;
  ASSERT_EQ(program.Ask(inBuffer), 0u);

  // Goes in front of every road, because streams, ranges and lists don't say by themselves how a
  // vertex is laid out.
  std::vector<uint32_t> describe = {kPacketVertexInput, 1};
  describe.insert(describe.end(), std::begin(kFlat.words), std::end(kFlat.words));
  // Selects the buffer of the given kind as the source of the vertices and puts the draw behind
  // that.
  const auto buffer = [&](uint32_t kind, std::vector<uint32_t> draw) {
    std::vector<uint32_t> packets = {kPacketStreams, 1, 0, 10 * kind, kStride, ~0u};
    packets.insert(packets.end(), draw.begin(), draw.end());
    return packets;
  };
  // The vertices count from 0 up to 4, and kStride as the offset moves the start past the unused
  // vertex.
  const std::vector<uint32_t> ranges = {kPacketRangeDraws, 1, kRangeOfVertices, 4, kStrip, 0, 0, kStride, 0, 4, 0, 4};
  // The limits are addresses of the first index and of the end behind the last, 16 bytes for four
  // indices. The base is the device's address for pages and the process's own address for the
  // client's buffer.
  const auto indices = [&](uint32_t base) {
    return std::vector<uint32_t>{kPacketRangeDraws, 1, kRangeOfIndices32, 4, kStrip, 0, 0, kStride,
                                 base + kIndices, base + kIndices + 16, base + kIndices, base + kIndices + 16};
  };
  // Just the first 12 bytes of the run are named. They draw vertices 0 up to 4, so the offset
  // kStride is needed here to reach the strip at byte 20.
  const auto commands = [&](uint32_t base) {
    return std::vector<uint32_t>{
        kPacketOffsetRanges, 1, kStrip, base + kCommands, base + kCommands + 12, kStride, 0, 0, 0, 0};
  };
  // Several draws in a packet, of half the strip each.
  std::vector<uint32_t> halves = Vertices(kStrip, 0xFF0000FF, {{10, 20}, {60, 20}, {10, 50}});
  const std::vector<uint32_t> other = Vertices(kStrip, 0xFF0000FF, {{60, 20}, {10, 50}, {60, 50}});
  // Makes one packet of the two: the count becomes 2, and the second draw is appended without its
  // opcode and count.
  halves[1] = 2;
  halves.insert(halves.end(), other.begin() + 2, other.end());
  const uint32_t triangles = device[kBufferInPages] + kCommands + 128;
  const struct { const char* name; std::vector<uint32_t> packets;
  } roads[] = {
      {"two draws in the packet", halves},
      {"two draws of ranges",
       buffer(kBufferInPages, {kPacketRangeDraws, 2, kRangeOfVertices, 4, kStrip, 0,       0, kStride, 0, 3, 0, 3,
                               kRangeOfVertices,  4, kStrip,           0, 0,      kStride, 1, 4,       1, 4})},
      {"two runs of commands", buffer(kBufferInPages, {kPacketBufferRanges, 2, kStrip, triangles, triangles + 28, 0, 0,
                                                       0, kStrip, triangles + 32, triangles + 60, 0, 0, 0})},
      {"vertices in the packet", all},
      {"a stream with indices",
       {kPacketStreams, 1, 0, 1, kStride, 0, kPacketIndexedDraws, 1, 0, kCount, kStrip, 2, 4, 0}},
      {"ranges in video memory", buffer(kBufferInVideoMemory, ranges)},
      {"ranges in pages", buffer(kBufferInPages, ranges)},
      {"ranges in own memory", buffer(kBufferOfClient, ranges)},
      {"indices in pages", buffer(kBufferInPages, indices(device[kBufferInPages]))},
      {"indices in own memory", buffer(kBufferOfClient, indices(reinterpret_cast<uint32_t>(memory[kBufferOfClient])))},
      {"commands in own memory",
       buffer(kBufferOfClient,
              {kPacketOffsetRanges, 1, kStrip, 0, 0, 0, reinterpret_cast<uint32_t>(memory[kBufferOfClient]) + kCommands,
               reinterpret_cast<uint32_t>(memory[kBufferOfClient]) + kCommands + 12, kStride, 0})},
      {"commands in pages", buffer(kBufferInPages, commands(device[kBufferInPages]))},
      {"commands with an end",
       buffer(kBufferInPages, {kPacketBufferRanges, 1, kStrip, device[kBufferInPages] + kCommands + 64,
                               device[kBufferInPages] + kCommands + 92, 0, 0, 0})},
      {"a list", {kPacketLists, 1, 1, 0}},
      {"a list with indices", {kPacketLists, 1, 2, 0}},
      {"a list over a buffer", {kPacketLists, 1, 3, 0}},
  };
  // Every road begins with a blue clear and ends with a Present, so the strip of the road before
  // can't pass for its own.
  for (const auto& road : roads) {
    std::vector<uint32_t> packets = Program::Clear(0x0000FF, {0, 0, 100, 100});
    // No culling. A strip's second triangle, sent as a strip of its own, runs the other way round:
    // 10, 20 to 60, 20 to 10, 50 turns one way, and 60, 20 to 10, 50 to 60, 50 the other. Culling
    // would drop one of the halves.
    packets.insert(packets.end(), {kPacketRenderStates, 1, D3DRS_CULLMODE, 1});
    packets.insert(packets.end(), describe.begin(), describe.end());
    packets.insert(packets.end(), road.packets.begin(), road.packets.end());
    EXPECT_EQ(program.Send(packets), 0u) << road.name;
    ASSERT_EQ(program.Present(100, 100), 0u);
    EXPECT_EQ(Difference({{{40, 30, 140, 130}, 0x0000FF}, {{50, 50, 100, 80}, 0xFF0000}}), "") << road.name;
  }

  // List 3 lies over this buffer. Once the buffer is gone, a call that draws the list must still
  // succeed.
  ClientDestroyBuffer destroy;
  destroy.buffer = 10 * kBufferInVideoMemory;
  ASSERT_EQ(program.Ask(destroy), 0u);
  EXPECT_EQ(program.Send({kPacketLists, 1, 3, 0}), 0u);  // passed over

  // One vertex a thousand million times.
  std::vector<uint32_t> endless = describe;
  // A stride of 0 reads the same vertex every time, so the range stays inside the buffer in spite
  // of its 1 << 30 vertices. The call has to be accepted, and the board has to come to an end with
  // it.
  endless.insert(endless.end(), {kPacketStreams, 1, 0, 10 * kBufferInPages, 0, ~0u,
                                 kPacketRangeDraws, 1, kRangeOfVertices, 4, kStrip, 0, 0, 0, 0, 1u << 30, 0, 1u << 30});
  EXPECT_EQ(program.Send(endless), 0u);
  session.board.Run();
}

TEST_F(ClientDraws, TellWhenTheyAreDone) {
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  ClientCreateContext request;
  request.window = program.Window();
  request.target = client::kBack;
  request.depth = client::kDepth;
  request.context = 2;
  ClientCreateContextReply reply = {};
  ASSERT_EQ(program.Ask(request, &reply), 0u);
  // Volatile, because the board writes here while it runs and the second read below has to fetch
  // the value anew.
  const auto* slot = reinterpret_cast<const volatile uint32_t*>(reply.slot);
  std::vector<uint32_t> packets = Program::Clear(0, {0, 0, 100, 100});
  const size_t start = packets.size();
  for (const uint32_t word : Vertices(kStrip, 0xFF0000FF, {{10, 20}, {60, 20}, {10, 50}})) packets.push_back(word);
  // Words 11 and 12 follow the number of corners in what Vertices builds. They ask for 0x1234 to
  // be written to the context's slot when the draw is done.
  packets[start + 11] = 1;
  packets[start + 12] = 0x1234;
  // The second argument is the context, as the slot belongs to context 2.
  ASSERT_EQ(program.Send(packets, 2), 0u);
  EXPECT_EQ(*slot, 0u);  // the board hasn't begun
  session.board.Run();
  EXPECT_EQ(*slot, 0x1234u);
}

TEST_F(ClientDraws, HaveTextures) {
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  constexpr uint32_t kTexture = 7, kSide = 8;
  ASSERT_EQ(
      program.Make(kTexture, {.kind = kResourceTexture, .format = client::kA8R8G8B8, .width = kSide, .height = kSide}),
      0u);
  const ClientCreateBufferReply pages = program.MakePages(10, 4096);
  // Red, and a green half on the right that comes in a second upload.
  auto* texels = reinterpret_cast<uint32_t*>(pages.address);
  // Two pictures in one buffer: 64 red texels from byte 0, and 32 green ones from word 512, which
  // is byte 2048.
  for (uint32_t i = 0; i < kSide * kSide; ++i) texels[i] = 0xFFFF0000;
  for (uint32_t i = 0; i < kSide * kSide / 2; ++i) texels[512 + i] = 0xFF00FF00;
  // The first upload names its source by the device's address and fills the whole texture. The
  // second names it by the client's address and fills the box from 4, 0 to 8, 8, four texels wide
  // and eight high. They must run in this order, or red would cover the green half.
  std::vector<uint32_t> packets = {
      kPacketUploads, 2, 10, 0, 0, 0, pages.deviceAddress, 0, 0, kTexture, 0, 0, 0, kSide, kSide, 1, 0, 0, 0, 0,
      10, 0, pages.address + 2048, 0, 0, 0, 0, kTexture, kSide / 2, 0, 0, kSide, kSide, 1, 0, 0, 0, 1};
  for (const uint32_t word : Program::Clear(0x0000FF, {0, 0, 100, 100})) packets.push_back(word);
  packets.insert(packets.end(), {kPacketSamplerStates, 1, 14 << 16, kTexture});
  // Texel times vertex colour. The vertices below are white, so the texels reach the screen
  // unchanged.
  packets.insert(packets.end(), {kPacketStageStates, 3, D3DTSS_COLOROP << 16, D3DTOP_MODULATE, D3DTSS_COLORARG1 << 16,
                                 D3DTA_TEXTURE, D3DTSS_COLORARG2 << 16, D3DTA_DIFFUSE});
  constexpr uint32_t kWithCoordinates = 0x822 | 2 << 16;
  packets.insert(packets.end(), {kPacketVertices, 1, kStrip, kWithCoordinates, 0, 0, ~0u, ~0u, ~0u, ~0u, 4, 0, 0, 0});
  // Corners 10, 20 to 50, 60 with coordinates from 0 to 1, seven words each. The texture's middle
  // falls on 30 in the window, which is where red changes to green at 70 on the screen.
  for (const float y : {0.0f, 1.0f})
    for (const float x : {0.0f, 1.0f}) {
      for (const float value : {10 + 40 * x, 20 + 40 * y, 0.5f, 1.0f})
        packets.push_back(std::bit_cast<uint32_t>(value));
      packets.push_back(0xFFFFFFFF);
      for (const float value : {x, y}) packets.push_back(std::bit_cast<uint32_t>(value));
    }
  ASSERT_EQ(program.Send(packets), 0u);
  ASSERT_EQ(program.Present(100, 100), 0u);
  EXPECT_EQ(Difference({{{40, 30, 140, 130}, 0x0000FF}, {{50, 50, 70, 90}, 0xFF0000}, {{70, 50, 90, 90}, 0x00FF00}}),
            "");
}

// Behind the vertices the buffer needs room for what draws them: twelve bytes for each part.
TEST_F(ClientDraws, FillBuffersWithLists) {
  constexpr uint32_t kSize = 4096;
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  // In video memory, because lists over buffers in pages are refused whatever their size.
  program.MakePages(10, kSize, kBufferInVideoMemory);
  const ClientListPart parts[] = {{0, kPoints, 0, 1}, {0, kPoints, 1, 2}, {0, 14, 0, 1}, {0, kPoints, 2, 1}};
  const uint32_t memory = reinterpret_cast<uint32_t>(program.process.Allocate(sizeof parts));
  std::memcpy(reinterpret_cast<void*>(memory), parts, sizeof parts);
  // Each limit is tried exactly and then one vertex beyond. With one part, 1021 vertices of 4
  // bytes and 12 bytes more make 4096, and 1022 are too many. With two parts, 509 vertices of 8
  // bytes and 24 more make 4096 again. The first field chooses the part to start from.
  const struct { uint32_t first, records, vertices, stride; bool isRefused;
  } kCases[] = {{0, 1, (kSize - 12) / 4, 4, false}, {0, 1, (kSize - 12) / 4 + 1, 4, true},
                {0, 2, (kSize - 24) / 8, 8, false}, {0, 2, (kSize - 24) / 8 + 1, 8, true},
                {0, 1, 10, 6, true},   // not in whole words
                {2, 1, 10, 4, true},   // no such kind
                {3, 1, 10, 4, true}};  // ends before it begins
  uint32_t name = 0;
  for (const auto& test : kCases) {
    ClientCreateList request;
    // Every case has a new name, so an outcome can't depend on a list that an earlier case left
    // behind.
    request.list = ++name;
    request.records = test.records;
    request.recordAddress = memory + test.first * sizeof *parts;
    request.vertices = test.vertices;
    request.stride = test.stride;
    request.buffer = 10;
    EXPECT_EQ(program.Ask(request), test.isRefused ? uint32_t{kClientListRefused} : 0u) << name;
  }
}

// Draws go on into the others, once into each.
TEST_F(ClientDraws, LeaveBuffersThatGo) {
  constexpr RECTL kArea = {40, 30, 140, 130};
  constexpr uint32_t kOther = 20;
  struct Place { float x, y, z, w; uint32_t colour; };
  // The red of 0x40 is added with each draw, so the result tells how many draws arrived.
  constexpr Place kSquare[] = {{10, 20, 0.5f, 1, 0xFF000040},
                               {50, 20, 0.5f, 1, 0xFF000040},
                               {50, 50, 0.5f, 1, 0xFF000040},
                               {10, 50, 0.5f, 1, 0xFF000040}};
  Program program(session, kArea);
  program.Open(width, height);
  ASSERT_EQ(program.Make(kOther,
                         {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 100, .height = 100}), 0u);
  const host::GlCommands draw = host::GlCommands().Vertices(host::kGlQuads, kFlat, kSquare, 4);
  // Three colour buffers without depth. The one that will be destroyed stands in the middle, so
  // the front buffer behind it has to keep its place when it goes. The blending set here also
  // holds for the later calls, which send nothing but the square.
  ASSERT_EQ(program.Send(host::GlCommands()
                             .Packet(kPacketDrawables, 1, 3u, client::kBack, 0u, kOther, 0u, client::kFront, 0u)
                             .Clear(D3DCLEAR_TARGET, 0, {0, 0, 100, 100})
                             .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                             .Render(D3DRS_ZENABLE, 0)
                             .Render(D3DRS_ALPHABLENDENABLE, 1)
                             .Render(D3DRS_SRCBLEND, D3DBLEND_ONE)
                             .Render(D3DRS_DESTBLEND, D3DBLEND_ONE)),
            0u);
  ASSERT_EQ(program.Send(draw), 0u);
  ClientDestroyResource destroy;
  destroy.resource = kOther;
  ASSERT_EQ(program.Ask(destroy), 0u);
  ASSERT_EQ(program.Send(draw), 0u);
  // One draw before the resource went and one after make 0x80. A draw lost with the resource would
  // leave 0x40, and one that went twice into a remaining buffer would give more. The check before
  // Present looks at the front buffer, the one after it at the back buffer.
  const Parts twice = {{{50, 50, 90, 80}, 0x800000}};
  EXPECT_EQ(Difference(twice), "");
  ASSERT_EQ(program.Present(100, 100), 0u);
  EXPECT_EQ(Difference(twice), "");
}

// Lists are drawn on the first of several buffers, also behind a clear of them all.
TEST_F(ClientDraws, OfListsLandInTheFirstBuffer) {
  constexpr RECTL kArea = {40, 30, 140, 130};
  Program program(session, kArea);
  program.Open(width, height);
  const std::vector<uint32_t> strip = Vertices(kStrip, 0xFF0000FF, {{10, 20}, {60, 20}, {10, 50}, {60, 50}});
  auto* memory = static_cast<uint8_t*>(program.process.Allocate(4096));
  constexpr uint32_t kStride = 20, kCount = 4;
  // The last 80 bytes of the packet are its four vertices. The list's part goes to 2048 in the
  // same memory, clear of them.
  std::memcpy(memory, &strip[strip.size() - kStride * kCount / 4], kStride * kCount);
  const ClientListPart part = {0, kStrip, 0, kCount};
  std::memcpy(memory + 2048, &part, sizeof part);
  ClientCreateList list;
  list.list = 5;
  list.records = 1;
  list.recordAddress = reinterpret_cast<uint32_t>(memory + 2048);
  list.vertexAddress = reinterpret_cast<uint32_t>(memory);
  list.vertices = kCount;
  list.stride = kStride;
  ASSERT_EQ(program.Ask(list), 0u);
  host::GlCommands commands;
  commands.Packet(kPacketDrawables, 1, 2u, client::kBack, client::kDepth, client::kFront, client::kDepth);
  commands.Clear(D3DCLEAR_TARGET, 0x0000FF, {0, 0, 100, 100}).Render(D3DRS_CULLMODE, D3DCULL_NONE);
  commands.Packet(kPacketVertexInput, 1, kFlat).Packet(kPacketLists, 1, 5u, 0u);
  ASSERT_EQ(program.Send(commands), 0u);
  // The front buffer, second of the two, has been cleared but has no strip. After Present the
  // strip appears, so the list was drawn in the back buffer.
  EXPECT_EQ(Difference({{kArea, 0x0000FF}}), "");
  ASSERT_EQ(program.Present(100, 100), 0u);
  EXPECT_EQ(Difference({{kArea, 0x0000FF}, {{50, 50, 100, 80}, 0xFF0000}}), "");
}

// What a replay brings is the same for all vertices of a list.
TEST_F(ClientDraws, HaveTheirReplaysColour) {
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  // Places only, four floats for each vertex. The list has no colour of its own, so it must come
  // from the replay.
  const float places[] = {10, 20, 0, 1, 60, 20, 0, 1, 10, 50, 0, 1, 60, 50, 0, 1};
  auto* memory = static_cast<uint8_t*>(program.process.Allocate(4096));
  std::memcpy(memory, places, sizeof places);
  const ClientListPart part = {0, kStrip, 0, 4};
  std::memcpy(memory + 2048, &part, sizeof part);
  ClientCreateList list;
  list.list = 5;
  list.records = 1;
  list.recordAddress = reinterpret_cast<uint32_t>(memory + 2048);
  list.vertexAddress = reinterpret_cast<uint32_t>(memory);
  list.vertices = 4;
  list.stride = 16;
  ASSERT_EQ(program.Ask(list), 0u);
  std::vector<uint32_t> packets = Program::Clear(0x0000FF, {0, 0, 100, 100});
  constexpr uint32_t kColourInStream1 = 1 << 8;
  packets.insert(packets.end(), {kPacketVertexInput, 1, 0x822, kColourInStream1, 0, ~0u, ~0u, ~0u, ~0u});
  // Two replays of list 5, each with one word for stream 1: red, then green in the same place.
  // Only green may remain, which shows that the second replay takes its own value and not the one
  // from before.
  packets.insert(packets.end(), {kPacketLists, 2, 5, 1, 0xFF0000FF, 5, 1, 0xFF00FF00});
  ASSERT_EQ(program.Send(packets), 0u);
  ASSERT_EQ(program.Present(100, 100), 0u);
  EXPECT_EQ(Difference({{{40, 30, 140, 130}, 0x0000FF}, {{50, 50, 100, 80}, 0x00FF00}}), "");
}

// Vertices go through matrices, viewport and scissor, which count from the window, and are lit from where the viewer
// is.
TEST_F(ClientDraws, AreTransformedLitAndCut) {
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  const auto word = [](float value) { return std::bit_cast<uint32_t>(value); };
  std::vector<uint32_t> packets = Program::Clear(0x0000FF, {0, 0, 100, 100});
  const auto add = [&](std::initializer_list<uint32_t> words) { packets.insert(packets.end(), words); };
  const auto floats = [&](std::initializer_list<float> values) {
    for (const float value : values) packets.push_back(word(value));
  };
  add({kPacketRenderStates, 3, D3DRS_LIGHTING, 1, D3DRS_CULLMODE, 1, D3DRS_ZENABLE, 0});
  // The scissor starts at column 40 and reaches far beyond the window on the other sides, so it
  // cuts only on the left.
  add({kPacketViewport, 1, 0, 0, 100, 100, kPacketScissor, 1, 40, 0, 1000, 1000});
  add({kPacketTransforms, 1, 1});  // half as large, and a bit to the right
  // The offset stands in the last row, so x becomes 0.5x + 0.1 and runs from -0.4 to 0.6, while y
  // runs from -0.5 to 0.5. In a viewport of 100 that is 30 to 80 across and 25 to 75 down.
  floats({0.5f, 0, 0, 0, 0, 0.5f, 0, 0, 0, 0, 1, 0, 0.1f, 0, 0, 1});
  add({kPacketMaterials, 1, 1});
  // White where light falls, with no ambient or emissive colour. With the green light below, a lit
  // pixel is exactly 0x00FF00 and an unlit one would be black.
  floats({1, 1, 1, 1, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 1, 1});
  add({kPacketLights, 2, 0, 2, 3});
  floats({0, 1, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 1, 0, 0, 0, 0});
  add({0, 0});
  add({kPacketVertices, 1, kStrip, 1 | 1 << 2, 0, 0, ~0u, ~0u, ~0u, ~0u, 4, 0, 0, 0});
  for (const auto& [x, y] : {Corner{-1, 1}, Corner{1, 1}, Corner{-1, -1}, Corner{1, -1}}) floats({x, y, 0.5f, 0, 0, 1});
  ASSERT_EQ(program.Send(packets), 0u);
  ASSERT_EQ(program.Present(100, 100), 0u);
  // -0.4 to 0.6 of 50 pixels about the middle, without what the scissor cuts.
  EXPECT_EQ(Difference({{{40, 30, 140, 130}, 0x0000FF}, {{80, 55, 120, 105}, 0x00FF00}}), "");
}

namespace {
// Its engine holds few programs, which the driver exchanges while nothing runs.
class OlderClientDraws : public client::Desktop {
 protected:
  // Assigning the new profile overwrites all of it, so the screen modes are taken out first and
  // put back afterwards.
  OlderClientDraws()
      : Desktop(200, 180, [](host::BoardProfile& profile) {
          const auto modes = profile.miniport.modes;
          profile = host::LocalRingsProfile(2);
          profile.miniport.modes = modes;
        }) {}
};
}  // namespace

// One strip beside the other, each with one light less than the last.
TEST_F(OlderClientDraws, RunWithTheirOwnPrograms) {
  // Everything shares one buffer of 4096 bytes: 12 strips of four vertices with 24 bytes each end
  // at 1152, and the 12 runs of 28 bytes lie from 2048 to 2384. Whoever raises kLights has to keep
  // the vertices below kCommands.
  constexpr uint32_t kLights = 12, kWide = 8, kStride = 24, kBuffer = 10, kCommands = 2048, kCommandBytes = 28;
  Program program(session, {40, 30, 40 + kLights * kWide, 50});
  program.Open(width, height);
  const ClientCreateBufferReply pages = program.MakePages(kBuffer, 4096);
  host::GlCommands commands;
  commands.Drawables(client::kBack, client::kDepth)
      .Clear(D3DCLEAR_TARGET, 0, {0, 0, kLights * kWide, 20})
      .Viewport(0, 0, kLights * kWide, 20);
  commands.Render(D3DRS_LIGHTING, 1).Render(D3DRS_CULLMODE, D3DCULL_NONE).Render(D3DRS_ZENABLE, 0);
  commands.Material(kFaceFront, {{1, 1, 1, 1}, {}, {}, {}, 1})
      .Packet(kPacketVertexInput, 1, host::GlInputOf(host::kGlPlace3 | host::kGlNormal));
  commands.Packet(kPacketStreams, 1, 0u, kBuffer, kStride, ~0u);
  D3DLIGHT7 light = {};
  light.dltType = D3DLIGHT_DIRECTIONAL;
  // Each light adds 16 to red. All twelve make 192, which stays below 255, so no two strips come
  // out alike by being cut off at full brightness.
  light.dcvDiffuse = {16 / 255.0f, 0, 0, 1};
  light.dvDirection = {0, 0, 1};
  for (uint32_t i = 0; i < kLights; ++i) commands.Light(i, light).LightOn(i, true);
  std::vector<std::pair<RECTL, uint32_t>> expected;
  for (uint32_t i = 0; i < kLights; ++i) {
    auto* vertices = reinterpret_cast<float*>(pages.address + 4 * kStride * i);
    for (uint32_t k = 0; k < 4; ++k, vertices += 6) {
      // Strip i covers one twelfth of the range from -1 to 1. The first runs from -1 to -0.833,
      // which is 8 of the window's 96 pixels.
      const float corner[] = {2.0f * (i + k % 2) / kLights - 1, k / 2 ? 1.0f : -1.0f, 0.5f, 0, 0, 1};
      std::memcpy(vertices, corner, sizeof corner);
    }
    const uint32_t draw[] = {0xCF000001, 4 * i, 4 * i + 4, 2, 0x21211000, pages.deviceAddress | 3, kStride};
    static_assert(sizeof draw == kCommandBytes);
    std::memcpy(reinterpret_cast<void*>(pages.address + kCommands + kCommandBytes * i), draw, sizeof draw);
    const uint32_t start = pages.deviceAddress + kCommands + kCommandBytes * i, end = start + kCommandBytes;
    // The light goes off behind the draw, so strip i is lit by 12 - i lights. All twelve states
    // travel in a single call, and each draw must run with the state at its own place in the
    // packets, not with the last one.
    commands.Packet(kPacketBufferRanges, 1, ClientBufferRange{host::kGlTriangleStrip, start, end, start, end, 0})
        .LightOn(i, false);
    // Strip 0 has twelve lights and so 0xC00000, the last has one and 0x100000.
    expected.push_back({{LONG(40 + i * kWide), 30, LONG(40 + (i + 1) * kWide), 50}, (kLights - i) * 0x100000});
  }
  ASSERT_EQ(program.Send(commands), 0u);
  ASSERT_EQ(program.Present(kLights * kWide, 20), 0u);
  EXPECT_EQ(Difference(expected), "");
}

// The line that cuts a square in two isn't an edge where the driver places the corners.
TEST_F(ClientDraws, HaveNoLinesInside) {
  // The option is set while the driver is unloaded, so that it is there when the driver starts
  // again. The device has to be enabled anew before a program can open.
  session.Unload();
  session.miniport.SetOption("3D.TessaryEnable", 0);
  ASSERT_TRUE(session.Load() && EnableDevice());
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  std::vector<uint32_t> packets = Program::Clear(0, {0, 0, 100, 100});
  packets.insert(packets.end(),
                 {kPacketRenderStates, 2, D3DRS_FILLMODE, D3DFILL_WIREFRAME, D3DRS_CULLMODE, D3DCULL_NONE});
  for (const uint32_t word : Vertices(kQuads, 0xFF0000FF, {{10, 10}, {50, 10}, {50, 50}, {10, 50}}))
    packets.push_back(word);
  ASSERT_EQ(program.Send(packets), 0u);
  ASSERT_EQ(program.Present(100, 100), 0u);
  const std::vector<uint32_t> pixels = Pixels(session.Pdev());
  uint32_t drawn = 0;
  // The window was cleared to black, so what isn't black belongs to the lines.
  for (const uint32_t pixel : pixels) drawn += (pixel & 0xFFFFFF) != 0;
  // Four sides of 40 pixels make 160. A line across the square would add about 40, far more than
  // the 4 allowed for the corners.
  EXPECT_NEAR(drawn, 160, 4);
}

TEST_F(ClientDraws, MoveTheirPixels) {
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  auto* pixels = static_cast<uint32_t*>(program.process.Allocate(64 * 4));
  // Every pixel has its own value with three different bytes, so a wrong row, column or byte order
  // is noticed. The greatest, 63 times 3, still fits into its byte.
  for (uint32_t i = 0; i < 64; ++i) pixels[i] = i * 0x010203;
  ClientCopyPixels copy;
  copy.copy.resource = client::kBack;
  copy.copy.area = {50, 40, 58, 48};
  copy.copy.bitmap = {0, 0, 8, 8};
  copy.copy.address = reinterpret_cast<uint32_t>(pixels);
  copy.copy.order = kPixelsBgra;
  copy.copy.rowLength = 8;
  copy.copy.sizeCode = 2;
  copy.copy.isUpload = 1;
  // The first row of memory goes to the lowest row of the area.
  copy.copy.isBottomUp = 1;
  ASSERT_EQ(program.Ask(copy), 0u);
  // Read back from the top down and with red and blue exchanged, so both the turn of the rows and
  // the order of the bytes are tested.
  copy.copy.isUpload = copy.copy.isBottomUp = 0;
  copy.copy.order = kPixelsRgba;
  // Without this the pixels that were sent could be taken for pixels that were read.
  std::memset(pixels, 0, 256);
  ASSERT_EQ(program.Ask(copy), 0u);
  // The first pixel read is the first of the last row sent, number 56: it went out as 0x3870A8 and
  // comes back as 0xA87038.
  for (uint32_t i = 0; i < 64; ++i) ASSERT_EQ(pixels[i] & 0xFFFFFF, ((7 - i / 8) * 8 + i % 8) * 0x030201) << i;

  // The lowest row comes first, and what lies outside isn't written.
  ClientReadPixels read;
  read.resource = client::kBack;
  read.left = 50;
  read.right = 58;
  read.top = 40;
  read.bottom = 48;
  // Rows of eight pixels with four bytes each. As the lowest row comes first, the result equals
  // what was sent from the bottom up.
  read.pitch = 32;
  read.rowStep = 1;
  read.address = reinterpret_cast<uint32_t>(pixels);
  ASSERT_EQ(program.Ask(read), 0u);
  for (uint32_t i = 0; i < 64; ++i) ASSERT_EQ(pixels[i] & 0xFFFFFF, i * 0x010203) << i;
  // This is the test's own object and not memory that the program's process has allocated, so the
  // read must fail with an error.
  read.address = reinterpret_cast<uint32_t>(&program);
  EXPECT_EQ(program.Ask(read), uint32_t{kClientReadFailed});
  // Limits far outside any bitmap. In the second case the height times the row length is more than
  // 32 bits hold, and the answer must again be a refusal.
  copy.copy.area = copy.copy.bitmap = {-100000, -100000, 100000, 100000};
  EXPECT_EQ(program.Ask(copy), uint32_t{kClientCopyWrongBitmap});
  copy.copy.bitmap = {0, 0, 8, 0x7FFFFFFF};
  copy.copy.isBottomUp = 1;
  copy.copy.rowLength = ~0u;
  EXPECT_EQ(program.Ask(copy), uint32_t{kClientCopyWrongBitmap});
}

// Whatever they send, every call returns, and the driver touches nothing but what is theirs.
TEST_F(ClientDraws, MayBeAnything) {
  // A setting can ask for more calls than the default of 300.
  const uint32_t rounds = Given("CALLS", 300);
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  // Buffer 10, stream 1, texture 7 and list 1 are made first because the packets below refer to
  // them by these names. Without them most draws would fail on an unknown name and get no further.
  const ClientCreateBufferReply pages = program.MakePages(10, 4096);
  const uint32_t own = reinterpret_cast<uint32_t>(program.process.Allocate(4096));
  ClientCreateStream stream;
  stream.stream = 1;
  stream.size = 4096;
  stream.address = own;
  ASSERT_EQ(program.Ask(stream), 0u);
  ASSERT_EQ(program.Make(7, {.kind = kResourceTexture, .format = client::kA8R8G8B8, .width = 16, .height = 16}), 0u);
  const ClientListPart part = {0, kStrip, 0, 8};
  std::memcpy(reinterpret_cast<void*>(own), &part, sizeof part);
  ClientCreateList list;
  list.list = 1;
  list.records = 1;
  // The same memory serves as the list's part and as its vertices. What the vertices look like
  // doesn't matter here.
  list.recordAddress = list.vertexAddress = own;
  list.vertices = 8;
  list.stride = 20;
  ASSERT_EQ(program.Ask(list), 0u);

  const uint32_t one = std::bit_cast<uint32_t>(1.0f), no = ~0u;
  // Builds a packet around a program with two stages. The handle's words stand between the count
  // and the program; the packet that creates a shader needs one, the other none.
  const auto pixels = [=](uint32_t opcode, const std::vector<uint32_t>& handle) {
    CombinerProgramDesc program = {};
    program.stageCount = 2;
    program.stages[0].colour = {1, 4, 0, 1, {{16, 0, 0}, {14, 0, 0}, {255, 0, 0}}};
    program.stages[1].colour = {1, 4, 0, 1, {{4, 0, 0}, {0, 0, 0}, {255, 0, 0}}};
    program.readCount = program.reads[0].isOn = 1;
    std::vector<uint32_t> packet = {opcode, 1};
    packet.insert(packet.end(), handle.begin(), handle.end());
    const size_t start = packet.size();
    packet.resize(start + sizeof program / 4);
    std::memcpy(&packet[start], &program, sizeof program);
    return packet;
  };
  // Samples to start from, each with its opcode first and its count second. They are joined in
  // random order, so one packet's state meets draws that were never meant for it.
  const std::vector<uint32_t> packets[] = {
      {kPacketDrawables, 1, 1, client::kBack, client::kDepth},
      {kPacketDrawables, 1, 2, client::kBack, client::kDepth, client::kFront, 0},
      {kPacketClears, 1, 3, 0x123456, one, 0, 0, 0, 100, 100, 0, 0, 0, 0, 0, client::kBack},
      Vertices(kStrip, 0xFF0000FF, {{10, 20}, {60, 20}, {10, 50}, {60, 50}}),
      Vertices(kLineLoop, 0xFF0000FF, {{10, 20}, {60, 20}, {10, 50}, {60, 50}}),
      {kPacketVertexInput, 1, 0x822, 0, 0, no, no, no, no},
      {kPacketVertexInput, 1, 0x10025, 0, 0, no, no, no, no},
      {kPacketStreams, 1, 0, 10, 20, no},
      {kPacketStreams, 2, 0, 1, 20, 0, 1, 1, no, 64},
      {kPacketRangeDraws, 1, kRangeOfVertices, 8, kTriangles, 1, 5, 20, 0, 6, 0, 6, 3, 9, 3, 9},
      {kPacketRangeDraws, 1, kRangeOfIndices16, 4, kFan, 1, 6, 0, pages.deviceAddress, pages.deviceAddress + 12, 0, 0},
      {kPacketIndexedDraws, 1, 0, 6, kLines, 1, 2, 4},
      {kPacketLists, 1, 1, 4, one, one, one, one},
      {kPacketRenderStates, 3, D3DRS_LIGHTING, 1, D3DRS_CULLMODE, 1, D3DRS_ZENABLE, 0},
      {kPacketStates, 2, 9, 5, 11, 6},
      {kPacketStageStates, 2, D3DTSS_TEXTUREMAP << 16, 7, 1 | D3DTSS_COLOROP << 16, 4},
      {kPacketScissor, 1, 10, 10, 50, 50},
      {kPacketViewport, 1, 0, 0, 100, 100},
      {kPacketLights, 1, 0, 0},
      {kPacketClipPlanes, 1, 3, one, one, 0, 0},
      {kPacketDepthRange, 1, 0, one},
      {kPacketConstants, 1, 0, 1, one, one, one, one},
      {kPacketColourMaterial, 1, 3, 5},
      {kPacketDepthScale, 1, one, 0},
      {kPacketColourKeys, 1, 7, 0xFF0000},
      {kPacketStageConstants, 1, 0, 0, one, one, one, one},
      {kPacketBumpMatrix, 1, 0, one, one, one, one},
      {kPacketDeletePixelShader, 1, 1},
      {kPacketStates, 3, kStateTwoSided, 1, kStatePixelShader, 1, kStatePixelShaderOn, 1},
      {kPacketSamplerStates, 3, kSamplerTexture << 16, 7, kSamplerGenerated << 16, 1, kSamplerSource << 16, kSphereMap},
      pixels(kPacketPixelProgram, {}),
      pixels(kPacketCreatePixelShader, {1}),
      {kPacketSetShader, 1, 0x1C4},
      {kPacketUploadStream, 1, 1, 8, one, one},
      {kPacketSelectContext, 1, 0},
      {kPacketUploads, 1, 10, 0, own, 0, pages.deviceAddress, 0, 0, 7, 0, 0, 0, 8, 8, 1, 0, 0, 0, 0},
      {kPacketCopyPixels, 1, client::kBack, 0, 0, 8, 8, 0, own, 0, kPixelsBgra, 0, 0, 8, 8, 0, 0, 0, 0, 8, 1, 2, 0, 0},
  };
  // The same seed gives the same calls, so a failure can be repeated. One is added because this
  // generator treats a seed of 0 like 1, and the two would otherwise run the same calls.
  std::minstd_rand random(1 + Given("SEED"));
  // Values at the edges of signed and unsigned numbers, and small ones that may pass as names or
  // counts.
  constexpr uint32_t kNumbers[] = {0,    1,          2,          3,          4,          7,          255,
                                   4095, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0xFFFFFFFE, 0x40000000, 0x10000};
  uint32_t done = 0;
  for (uint32_t i = 0; i < rounds; ++i) {
    std::vector<uint32_t> call;
    for (uint32_t n = 1 + random() % 12; n; --n) {
      const std::vector<uint32_t>& packet = packets[random() % std::size(packets)];
      const size_t start = call.size();
      call.insert(call.end(), packet.begin(), packet.end());
      if (random() % 4 == 0) {
        // The opcode is left alone and any word behind it may change, also the count. The
        // reference is taken after the insert, which may have moved the words. A sample needs at
        // least two words, or the remainder would be taken by zero.
        uint32_t& word = call[start + 1 + random() % (packet.size() - 1)];
        // Half of the changes put in one of the numbers above, the other half turn over a single
        // bit, which stays close to a valid value.
        word = random() % 2 ? kNumbers[random() % std::size(kNumbers)] : word ^ 1u << random() % 32;
      }
    }
    done += program.Send(call) == 0;
    // Presents at every sixteenth call, so that showing the buffer mixes with whatever state the
    // calls have left. Its result doesn't count.
    if (i % 16 == 0) program.Present(100, 100);
  }
  // More than an eighth of the calls must be accepted, 38 of 300. Otherwise the samples would
  // mostly be turned away and the test would say little about drawing.
  EXPECT_GT(done, rounds / 8);
}

// Programs draw with the packets that they send.
#include <bit>

#include "tests/client/desktop.h"

using client::Program;

namespace {

class ClientDraws : public client::Desktop {
 protected:
  ClientDraws() : Desktop(200, 180) {}

  enum Kind : uint32_t { kPoints, kLines, kLineStrip, kLineLoop, kTriangles, kStrip, kFan, kQuads, kQuadStrip };
  struct Corner { float x, y; };

  // On the screen already, with one colour.
  static constexpr ClientVertexInput kFlat = {{0x822, 0, 0, ~0u, ~0u, ~0u, ~0u}};
  static std::vector<uint32_t> Vertices(uint32_t kind, uint32_t colour, const std::vector<Corner>& corners) {
    std::vector<uint32_t> packet = {kPacketVertices, 1, kind};
    packet.insert(packet.end(), std::begin(kFlat.words), std::end(kFlat.words));
    packet.insert(packet.end(), {uint32_t(corners.size()), 0, 0, 0});
    for (const Corner& corner : corners)
      for (const uint32_t word : {std::bit_cast<uint32_t>(corner.x), std::bit_cast<uint32_t>(corner.y), std::bit_cast<uint32_t>(0.5f),
                                  std::bit_cast<uint32_t>(1.0f), colour})
        packet.push_back(word);
    return packet;
  }
};

}  // namespace

TEST_F(ClientDraws, LandInTheirWindows) {
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  std::vector<uint32_t> packets = Program::Clear(0x0000FF, {0, 0, 100, 100});
  // The colour's bytes are red, green, blue, alpha.
  for (const uint32_t word : Vertices(kStrip, 0xFF0000FF, {{10, 20}, {60, 20}, {10, 50}, {60, 50}})) packets.push_back(word);
  ASSERT_EQ(program.Send(packets), 0u);
  ASSERT_EQ(program.Present(100, 100), 0u);
  EXPECT_EQ(Difference({{{40, 30, 140, 130}, 0x0000FF}, {{50, 50, 100, 80}, 0xFF0000}}), "");
}

// The same strip by every road that a program has.
TEST_F(ClientDraws, ComeFromBuffersStreamsAndLists) {
  Program program(session, {40, 30, 140, 130});
  program.Open(width, height);
  constexpr uint32_t kStride = 20, kCount = 4, kBytes = kStride * kCount, kIndices = 256, kCommands = 512;
  const std::vector<uint32_t> all = Vertices(kStrip, 0xFF0000FF, {{10, 20}, {60, 20}, {10, 50}, {60, 50}});
  const std::vector<uint32_t> strip(all.end() - kBytes / 4, all.end());
  const uint32_t order[] = {0, 1, 2, 3};

  // Buffers that client and engine share, and one of the client's own.
  uint32_t device[5] = {};
  uint8_t* memory[5] = {};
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
  }
  const auto user = [&](const void* data, uint32_t bytes) {
    void* copy = program.process.Allocate(bytes);
    std::memcpy(copy, data, bytes);
    return reinterpret_cast<uint32_t>(copy);
  };
  for (const auto& [stream, data] : {std::pair{1u, user(strip.data(), kBytes)}, std::pair{2u, user(order, sizeof order)}}) {
    ClientCreateStream request;
    request.stream = stream;
    request.size = stream == 1 ? kBytes : sizeof order;
    request.address = data;
    ASSERT_EQ(program.Ask(request), 0u);
  }
  const ClientListPart parts[] = {{0, kLines, 2, 2}, {0, kStrip, 0, 4}};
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

  std::vector<uint32_t> describe = {kPacketVertexInput, 1};
  describe.insert(describe.end(), std::begin(kFlat.words), std::end(kFlat.words));
  const auto buffer = [&](uint32_t kind, std::vector<uint32_t> draw) {
    std::vector<uint32_t> packets = {kPacketStreams, 1, 0, 10 * kind, kStride, ~0u};
    packets.insert(packets.end(), draw.begin(), draw.end());
    return packets;
  };
  const std::vector<uint32_t> ranges = {kPacketRangeDraws, 1, kRangeOfVertices, 4, kStrip, 0, 0, kStride, 0, 4, 0, 4};
  const auto indices = [&](uint32_t base) {
    return std::vector<uint32_t>{kPacketRangeDraws, 1, kRangeOfIndices32, 4, kStrip, 0, 0, kStride,
                                 base + kIndices, base + kIndices + 16, base + kIndices, base + kIndices + 16};
  };
  const auto commands = [&](uint32_t base) {
    return std::vector<uint32_t>{kPacketOffsetRanges, 1, kStrip, base + kCommands, base + kCommands + 12, kStride, 0, 0, 0, 0};
  };
  const struct { const char* name; std::vector<uint32_t> packets; } roads[] = {
      {"vertices in the packet", all},
      {"a stream with indices", {kPacketStreams, 1, 0, 1, kStride, 0, kPacketIndexedDraws, 1, 0, kCount, kStrip, 2, 4, 0}},
      {"ranges in video memory", buffer(kBufferInVideoMemory, ranges)},
      {"ranges in pages", buffer(kBufferInPages, ranges)},
      {"ranges in own memory", buffer(kBufferOfClient, ranges)},
      {"indices in pages", buffer(kBufferInPages, indices(device[kBufferInPages]))},
      {"indices in own memory", buffer(kBufferOfClient, indices(reinterpret_cast<uint32_t>(memory[kBufferOfClient])))},
      {"commands in pages", buffer(kBufferInPages, commands(device[kBufferInPages]))},
      {"a list", {kPacketLists, 1, 1, 0}},
      {"a list with indices", {kPacketLists, 1, 2, 0}},
  };
  for (const auto& road : roads) {
    std::vector<uint32_t> packets = Program::Clear(0x0000FF, {0, 0, 100, 100});
    packets.insert(packets.end(), describe.begin(), describe.end());
    packets.insert(packets.end(), road.packets.begin(), road.packets.end());
    EXPECT_EQ(program.Send(packets), 0u) << road.name;
    ASSERT_EQ(program.Present(100, 100), 0u);
    EXPECT_EQ(Difference({{{40, 30, 140, 130}, 0x0000FF}, {{50, 50, 100, 80}, 0xFF0000}}), "") << road.name;
  }
}

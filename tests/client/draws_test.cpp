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

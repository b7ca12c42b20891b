// Lines and areas with a pattern.
#include <functional>

#include "tests/client/desktop.h"

using client::Program;

namespace {

constexpr LONG kWidth = 64, kHeight = 48;
constexpr uint32_t kBlue = 0x0000FF, kRed = 0xFF0000;
// The window starts 20 pixels from the left of the screen and 10 from its top, neither of them a
// multiple of 8 or 32. A pattern counted from the screen's corner instead of the window's would
// therefore fall on other pixels and be noticed.
constexpr RECTL kWindow = {20, 10, 20 + kWidth, 10 + kHeight};

// Goes to the engine as raw memory, so order and size have to match the input that Draw describes:
// four floats for the place, then the colour, 20 bytes together.
struct Vertex { float x, y, z, w; uint32_t colour; };

// A test makes vertices with Corners, turns them into commands with Draw and hands these to Wrong,
// which compares the window with a rule for the red pixels. The same program serves a whole test,
// so states set in one call of Wrong still hold in the next unless Wrong sets them itself. Several
// tests rely on that.
class ClientPatterns : public client::ProgramDesktop {
 protected:
  ClientPatterns() : ProgramDesktop(100, 80, kWindow) {}

  // Corners of the window in pixels, each so far away. Those on the screen already have no distance.
  static std::vector<Vertex> Corners(std::initializer_list<std::array<float, 3>> places, bool isOnScreen) {
    std::vector<Vertex> vertices;
    for (const auto& [x, y, w] : places) {
      // The distance is dropped here. Red is the lowest byte of a vertex colour, but bits 16 to 23
      // of the pixels read back, as in kRed.
      if (isOnScreen) vertices.push_back({x, y, 0.5f, 1, 0xFF0000FF});
      else vertices.push_back({(2 * x / kWidth - 1) * w, (1 - 2 * y / kHeight) * w, 0.5f * w, w, 0xFF0000FF});
    }
    return vertices;
  }
  static host::GlCommands Draw(host::GlPrimitive kind, const std::vector<Vertex>& vertices, bool isOnScreen) {
    // The bool as a factor gives the flag or 0. It must be the one that Corners got, as the two
    // kinds of places can't be told apart by their data.
    const ClientVertexInput input = host::GlInputOf(host::kGlPlace4 | host::kGlColour | isOnScreen * host::kGlOnScreen);
    return host::GlCommands().Vertices(kind, input, vertices.data(), vertices.size());
  }

  // Where the window isn't red, or is.
  std::string Wrong(const host::GlCommands& commands, const std::function<bool(LONG x, LONG y)>& isRed) {
    // These states come before the given commands, which may thus override them, as the test of
    // lit lines does with lighting. Without culling the order of the corners doesn't matter.
    host::GlCommands all;
    all.Drawables(client::kBack, client::kDepth)
        .Clear(D3DCLEAR_TARGET, kBlue, {0, 0, kWidth, kHeight})
        .Viewport(0, 0, kWidth, kHeight);
    all.Render(D3DRS_CULLMODE, D3DCULL_NONE).Render(D3DRS_ZENABLE, 0).Render(D3DRS_LIGHTING, 0).Append(commands);
    EXPECT_EQ(program->Send(all), 0u);
    EXPECT_EQ(program->Present(kWidth, kHeight), 0u);
    const std::vector<uint32_t> pixels = Pixels(session.Pdev());
    // Names the first nine wrong places at most. An empty string means that the whole window is as
    // expected.
    std::ostringstream wrong;
    uint32_t count = 0;
    for (LONG y = 0; y < kHeight; ++y)
      for (LONG x = 0; x < kWidth; ++x)
        if ((pixels[(kWindow.top + y) * width + kWindow.left + x] & 0xFFFFFF) != (isRed(x, y) ? kRed : kBlue) &&
            ++count < 10)
          wrong << x << "," << y << " ";
    return wrong.str();
  }

};

}  // namespace

TEST_F(ClientPatterns, OfAreasBeginInTheWindowsCorner) {
  uint32_t rows[32];
  // Shifts bind tighter than ^, so row 0 is 0x80000003 ^ 0x11 = 0x80000012 and row 3 is
  // 0x830C0012. The rows differ from each other and aren't symmetric, so a shifted or mirrored
  // pattern doesn't pass.
  for (uint32_t y = 0; y < 32; ++y) rows[y] = 0x80000003 ^ 0x11 << y / 4 ^ y * 0x01040000;
  // Row 0 belongs to the lowest line of the window and bit 0 to its left edge. The line y = 47
  // shows x = 1, 4, 31, 33, 36 and 63, and y = 0 uses row 47 % 32 = 15. The rows are captured by
  // reference, so a later change to them changes what is expected, too.
  const auto shows = [&](LONG x, LONG y) { return (rows[(kHeight - 1 - y) % 32] >> x % 32 & 1) != 0; };
  host::GlCommands pattern;
  for (uint32_t y = 0; y < 32; ++y) pattern.Render(D3DRENDERSTATE_STIPPLEPATTERN00 + y, rows[y]);
  pattern.Render(D3DRENDERSTATE_STIPPLEENABLE, 1);
  for (const bool isOnScreen : {true, false}) {
    // The distances differ from corner to corner, since the pattern has to stay fixed to pixels
    // and not follow the perspective.
    const auto corners = Corners({{0, 0, 1}, {kWidth, 0, 5}, {0, kHeight, 2}, {kWidth, kHeight, 1}}, isOnScreen);
    const host::GlCommands area = Draw(host::kGlTriangleStrip, corners, isOnScreen);
    EXPECT_EQ(Wrong(host::GlCommands(pattern).Append(area), shows), "") << isOnScreen;
    // Another pattern in the same call, and none.
    rows[3] = ~rows[3];
    // Draws with the pattern left by the call before, wipes that, changes one row and draws again.
    // If the change came too late or not at all, the lines y = 12 and y = 44 would be wrong.
    host::GlCommands other = area;
    other.Clear(D3DCLEAR_TARGET, kBlue, {0, 0, kWidth, kHeight})
        .Render(D3DRENDERSTATE_STIPPLEPATTERN00 + 3, rows[3])
        .Append(area);
    EXPECT_EQ(Wrong(other, shows), "") << isOnScreen;
    // The next pass sends the original rows again, so the expectation has to return to them.
    rows[3] = ~rows[3];
    EXPECT_EQ(
        Wrong(host::GlCommands().Render(D3DRENDERSTATE_STIPPLEENABLE, 0).Append(area), [](LONG, LONG) { return true; }),
        "");
  }
}

// They have no pattern themselves.
TEST_F(ClientPatterns, ComeBackAfterVertexShaders) {
  host::GlCommands commands;
  // The low four bits of each byte are set, so four columns show and four don't, in all rows
  // alike.
  for (uint32_t y = 0; y < 32; ++y) commands.Render(D3DRENDERSTATE_STIPPLEPATTERN00 + y, 0x0F0F0F0F);
  const auto corners = Corners({{0, 0, 1}, {kWidth, 0, 1}, {0, kHeight, 1}, {kWidth, kHeight, 1}}, true);
  const host::GlCommands area = Draw(host::kGlTriangleStrip, corners, true);
  commands.Render(D3DRENDERSTATE_STIPPLEENABLE, 1)
      .Packet(kPacketSetShader, 1, 0x1C4u)
      .State(kStateShaderByHandle, 1)
      .Append(area);
  // The clear removes what was drawn with the shader, so the picture judged is that of the second
  // draw. The pattern isn't set again before it.
  commands.Clear(D3DCLEAR_TARGET, kBlue, {0, 0, kWidth, kHeight}).State(kStateShaderByHandle, 0).Append(area);
  EXPECT_EQ(Wrong(commands, [](LONG x, LONG) { return x % 8 < 4; }), "");
}

TEST_F(ClientPatterns, OfLinesCountPixels) {
  constexpr uint32_t kPattern = 0x2C75;
  // Bits are used from the lowest up, each for as many pixels as repeats says. 0x2C75 shows the
  // pixels 0, 2, 4, 5, 6, 10, 11 and 13 of 16. With 3 repeats, pixel 7 falls on bit 7 / 3 = 2 and
  // shows.
  const auto isOn = [](LONG length, LONG repeats) { return (kPattern >> length / repeats % 16 & 1) != 0; };
  // With as many lights as there may be. What they shine on is red without them, too.
  host::GlCommands lights;
  lights.Material(kFaceFront, {{1, 1, 1, 1}, {}, {}, {1, 0, 0, 1}, 1});
  for (uint32_t i = 0; i < 12; ++i)
    lights.Light(i, {D3DLIGHT_POINT, {1, 0, 0, 1}, {}, {}, {0, 0, 2}, {}, 20, 0, 1, 1, 1, 0, 0}).LightOn(i, true);
  ASSERT_EQ(program->Send(lights), 0u);
  for (const auto& [isOnScreen, isLit] : {std::pair{true, false}, {false, false}, {false, true}}) {
    for (const LONG repeats : {1, 3}) {
      host::GlCommands start;
      start.Render(D3DRS_LIGHTING, isLit);
      // The pattern is in the low 16 bits and the repeats are above them: 0x00032C75 for 3.
      start.State(kStateLinePattern, 1).Render(D3DRS_LINEPATTERN, kPattern | static_cast<uint32_t>(repeats) << 16);
      // Each line of its own begins anew, along its longer side.
      const auto lines =
          Corners({{4, 5, 1}, {60, 5, 6}, {10, 8, 3}, {10, 44, 1}, {20, 10, 1}, {50, 40, 1}}, isOnScreen);
      // A line's last pixel isn't drawn, hence x < 60. The ends lie at different distances, yet
      // the count goes by pixels on the screen.
      EXPECT_EQ(Wrong(host::GlCommands(start).Append(Draw(host::kGlLines, lines, isOnScreen)), [&](LONG x, LONG y) {
        if (y == 5 && x >= 4 && x < 60) return isOn(x - 4, repeats);
        if (x == 10 && y >= 8 && y < 44) return isOn(y - 8, repeats);
        return x - 20 == y - 10 && x >= 20 && x < 50 && isOn(x - 20, repeats);
      }), "") << isOnScreen << repeats;
      // Strips go on, the next one begins anew.
      const auto strip = Corners({{4, 4, 1}, {44, 4, 2}, {44, 24, 3}, {9, 24, 1}}, isOnScreen);
      const auto other = Corners({{4, 40, 1}, {40, 40, 1}}, isOnScreen);
      const host::GlCommands both =
          Draw(host::kGlLineStrip, strip, isOnScreen).Append(Draw(host::kGlLineStrip, other, isOnScreen));
      // The count runs on around the corners: 40 pixels to the right, 20 down, then to the left
      // from 60 on. A corner belongs to the line that starts there, so 44, 4 is pixel 40. The
      // second strip starts from 0 again.
      EXPECT_EQ(Wrong(both, [&](LONG x, LONG y) {
        if (y == 4 && x >= 4 && x < 44) return isOn(x - 4, repeats);
        if (x == 44 && y >= 4 && y < 24) return isOn(40 + y - 4, repeats);
        if (y == 24 && x > 9 && x <= 44) return isOn(60 + 44 - x, repeats);
        return y == 40 && x >= 4 && x < 40 && isOn(x - 4, repeats);
      }), "") << isOnScreen << repeats;
    }
    // Areas have none of it.
    const auto corners = Corners({{0, 0, 1}, {kWidth, 0, 1}, {0, kHeight, 1}, {kWidth, kHeight, 1}}, isOnScreen);
    // The line pattern is still on from the last call, and Wrong has turned lighting off again.
    EXPECT_EQ(Wrong(Draw(host::kGlTriangleStrip, corners, isOnScreen), [](LONG, LONG) { return true; }), "");
  }
}

// Two strips, whichever way they come to the engine.
TEST_F(ClientPatterns, BeginWithEveryStrip) {
  constexpr uint32_t kPattern = 0x2C75, kBuffer = 10, kStride = sizeof(Vertex);
  constexpr ClientVertexInput kInput = host::GlInputOf(host::kGlPlace4 | host::kGlColour | host::kGlOnScreen);
  const auto isOn = [](LONG length) { return (kPattern >> length % 16 & 1) != 0; };
  const auto first = Corners({{4, 4, 1}, {44, 4, 1}, {44, 24, 1}}, true);
  const auto second = Corners({{4, 40, 1}, {40, 40, 1}}, true);
  // The two strips lie one after the other, with nothing between them that marks the border. A
  // count that ran on would reach the second strip at 60, whose bit 12 is off, while bit 0 is on.
  std::vector<Vertex> both = first;
  both.insert(both.end(), second.begin(), second.end());
  const ClientCreateBufferReply pages = program->MakePages(kBuffer, 4096);
  std::memcpy(reinterpret_cast<void*>(pages.address), both.data(), both.size() * kStride);
  const ClientListPart parts[] = {{0, host::kGlLineStrip, 0, 3}, {0, host::kGlLineStrip, 3, 5}};
  // Copies data into the program's own memory. The cast to 32 bits compiles just where pointers
  // have that size.
  const auto user = [&](const void* data, uint32_t bytes) {
    void* copy = program->process.Allocate(bytes);
    std::memcpy(copy, data, bytes);
    return reinterpret_cast<uint32_t>(copy);
  };
  ClientCreateList list;
  list.list = 1;
  list.records = 2;
  list.recordAddress = user(parts, sizeof parts);
  list.vertices = both.size();
  list.stride = kStride;
  list.vertexAddress = user(both.data(), both.size() * kStride);
  ASSERT_EQ(program->Ask(list), 0u);

  const auto strip = [&](uint32_t count) { return ClientVertices{host::kGlLineStrip, kInput, count, 0, 0, 0}; };
  // The number of words tells how many ranges follow, at four words each: 8 for two ranges in one
  // record, 4 for one.
  const auto ranges = [](uint32_t words) {
    return ClientRangeDraw{kRangeOfVertices, words, host::kGlLineStrip, 0, 0, 0};
  };
  const host::GlCommands bound =
      host::GlCommands().Packet(kPacketVertexInput, 1, kInput).Packet(kPacketStreams, 1, 0u, kBuffer, kStride, ~0u);
  constexpr ClientRange kFirst = {0, 3, 0, 3}, kSecond = {3, 5, 3, 5};
  // What programs write themselves: a draw of these vertices, and where they lie.
  constexpr uint32_t kCommands = 2048, kBytes = 28;
  // The commands start at 2048, well past the 100 bytes of vertices in the same pages. Each number
  // has its own 28 bytes, so both calls in the table below can write before anything is sent, in
  // whichever order they run.
  const auto own = [&](uint32_t number, uint32_t from, uint32_t to) {
    const uint32_t words[] = {0xCF000001, from, to, 2, 0x21211000, pages.deviceAddress | 3, kStride},
                   place = kCommands + number * kBytes, start = pages.deviceAddress + place, end = start + kBytes;
    static_assert(sizeof words == kBytes);
    std::memcpy(reinterpret_cast<uint8_t*>(pages.address) + place, words, kBytes);
    return ClientBufferRange{host::kGlLineStrip, start, end, start, end, 0};
  };
  const struct { const char* name; host::GlCommands commands;
  } ways[] = {
      {"one packet", host::GlCommands().Packet(kPacketVertices, 2, strip(3), first, strip(2), second)},
      {"one record", host::GlCommands(bound).Packet(kPacketRangeDraws, 1, ranges(8), kFirst, kSecond)},
      {"two records", host::GlCommands(bound).Packet(kPacketRangeDraws, 2, ranges(4), kFirst, ranges(4), kSecond)},
      {"a list", host::GlCommands().Packet(kPacketVertexInput, 1, kInput).Packet(kPacketLists, 1, 1u, 0u)},
      {"its own commands", host::GlCommands(bound).Packet(kPacketBufferRanges, 2, own(0, 0, 3), own(1, 3, 5))},
  };
  // Each way has to give the same picture, without a line from 44, 24 to 4, 40.
  for (const auto& way : ways) {
    host::GlCommands commands;
    commands.State(kStateLinePattern, 1).Render(D3DRS_LINEPATTERN, kPattern | 1 << 16).Append(way.commands);
    EXPECT_EQ(Wrong(commands, [&](LONG x, LONG y) {
      if (y == 4 && x >= 4 && x < 44) return isOn(x - 4);
      if (x == 44 && y >= 4 && y < 24) return isOn(40 + y - 4);
      return y == 40 && x >= 4 && x < 40 && isOn(x - 4);
    }), "") << way.name;
  }
}

TEST_F(ClientPatterns, ComeBackAfterRefusalsAndOtherModes) {
  host::GlCommands pattern;
  for (uint32_t y = 0; y < 32; ++y) pattern.Render(D3DRENDERSTATE_STIPPLEPATTERN00 + y, 0x0F0F0F0F);
  pattern.Render(D3DRENDERSTATE_STIPPLEENABLE, 1);
  const auto corners = Corners({{0, 0, 1}, {kWidth, 0, 1}, {0, kHeight, 1}, {kWidth, kHeight, 1}}, true);
  pattern.Append(Draw(host::kGlTriangleStrip, corners, true));
  const auto shows = [](LONG x, LONG) { return x % 8 < 4; };
  const auto again = [&] {
    ASSERT_EQ(program->MakeBuffers(width, height), 0u);
    ASSERT_EQ(program->MakeContext(), 0u);
  };
  uint32_t k = 1;
  // Refuses the first allocation of a send, then the second and so on, until a send asks for fewer
  // than k. Its result isn't checked, as it may fail; what counts is that the pattern is right
  // afterwards.
  for (bool wasRefused = true; wasRefused && k < 100; ++k) {
    SCOPED_TRACE(k);
    host::RefuseAllocation(k);
    program->Send(host::GlCommands().Drawables(client::kBack, client::kDepth).Append(pattern));
    wasRefused = host::AllocationsAsked() >= k;
    host::RefuseAllocation(0);
    ASSERT_EQ(Wrong(pattern, shows), "");
    // A new context, so that the next round doesn't build on what this one has set up.
    ASSERT_EQ(program->MakeContext(), 0u);
  }
  // With three allocations the fourth round refuses nothing and k leaves the loop as 5, so this
  // asks for at least three refusals.
  EXPECT_GT(k, 4u);
  ASSERT_EQ(Wrong(pattern, shows), "");
  // The mode goes and comes back. The program then attaches again and makes new buffers and a new
  // context before it draws.
  ASSERT_TRUE(session.heads[0]->AssertMode(false));
  ASSERT_TRUE(session.heads[0]->AssertMode(true));
  ASSERT_EQ(program->Ask(ClientAttach()), 0u);
  again();
  EXPECT_EQ(Wrong(pattern, shows), "");
}

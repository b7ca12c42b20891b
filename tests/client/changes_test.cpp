// What programs draw with changes, or goes, between their draws.
#include "tests/client/desktop.h"

using client::Program;
using host::GlCommands;

namespace {

struct Corner { float x, y, z, w; uint32_t colour; };
constexpr ClientVertexInput kFlat = host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour);
constexpr uint32_t kStride = sizeof(Corner), kCorners = 4;
constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF;

// As a strip; colours of vertices have red in their lowest byte.
std::vector<Corner> Square(float x, float y, uint32_t colour) {
  const uint32_t turned = 0xFF000000 | (colour & 255) << 16 | (colour & 0xFF00) | colour >> 16;
  return {{x, y, 0.5f, 1, turned}, {x + 20, y, 0.5f, 1, turned}, {x, y + 20, 0.5f, 1, turned}, {x + 20, y + 20, 0.5f, 1, turned}};
}

class ClientChanges : public client::Desktop {
 protected:
  static constexpr RECTL kArea = {10, 10, 110, 90};

  ClientChanges() : Desktop(120, 100) {}
  void SetUp() override {
    Desktop::SetUp();
    program.emplace(session, kArea);
    program->Open(width, height);
  }
  void TearDown() override {
    program.reset();
    Desktop::TearDown();
  }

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
  static GlCommands Begin() {
    return GlCommands().Drawables(client::kBack, client::kDepth).Clear(D3DCLEAR_TARGET, 0, {0, 0, 100, 80}).Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Render(D3DRS_ZENABLE, 0).Packet(kPacketVertexInput, 1, kFlat);
  }
  static GlCommands DrawStream(uint32_t stream) {
    return GlCommands().Packet(kPacketStreams, 1, 0u, stream, kStride, 0u).Append(Draw());
  }
  static GlCommands Draw() {
    return GlCommands().Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, host::kGlTriangleStrip, 0, 0, 0}, ClientRange{0, kCorners, 0, kCorners});
  }
  // Of what the window shows.
  std::string Shown(std::vector<std::pair<RECTL, uint32_t>> expected) {
    EXPECT_EQ(program->Present(100, 80), 0u);
    for (auto& [area, colour] : expected) area = {area.left + 10, area.top + 10, area.right + 10, area.bottom + 10};
    return Difference(expected);
  }

  std::optional<Program> program;
};

}  // namespace

TEST_F(ClientChanges, OfStreamsLeaveEarlierDrawsAlone) {
  ASSERT_EQ(MakeStream(1, Square(0, 0, kRed)), 0u);
  const std::vector<Corner> second = Square(30, 0, kGreen), third = Square(60, 0, kBlue);
  const auto upload = [](const std::vector<Corner>& corners) { return GlCommands().Packet(kPacketUploadStream, 1, 1u, kCorners * kStride, corners); };
  ASSERT_EQ(program->Send(Begin().Append(DrawStream(1)).Append(upload(second)).Append(Draw()).Append(upload(third)).Append(Draw())), 0u);
  EXPECT_EQ(Shown({{{0, 0, 20, 20}, kRed}, {{30, 0, 50, 20}, kGreen}, {{60, 0, 80, 20}, kBlue}}), "");
}

// Each of a program's two contexts has bindings of its own.
TEST_F(ClientChanges, OfStreamsReachBothContexts) {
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
  ASSERT_EQ(program->Send(Begin().Append(select(kSecond)).Append(Begin()).Append(DrawStream(1)).Append(select(kFirst))), 0u);
  ClientUploadStream upload;
  upload.stream = 1;
  upload.size = kCorners * kStride;
  upload.address = InProgram(Square(30, 30, kGreen));
  ASSERT_EQ(program->Ask(upload), 0u);
  ASSERT_EQ(program->Send(GlCommands(select(kSecond)).Append(Draw())), 0u);
  EXPECT_EQ(Shown({{{0, 0, 20, 20}, kRed}, {{30, 30, 50, 50}, kGreen}}), "");
}

TEST_F(ClientChanges, TakeBuffersFromAllStreams) {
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
  ASSERT_EQ(program->Send(Begin().Packet(kPacketStreams, 2, 0u, 10u, kStride, ~0u, 1u, 20u, kStride, ~0u).Append(Draw())), 0u);
  EXPECT_EQ(Shown({{{0, 0, 20, 20}, kRed}}), "");
  ClientDestroyBuffer destroy;
  destroy.buffer = 10;
  ASSERT_EQ(program->Ask(destroy), 0u);
  make(30, Square(60, 0, kBlue));  // perhaps in the same place
  ASSERT_EQ(program->Send(Begin().Append(Draw())), 0u);
  EXPECT_EQ(Shown({}), "");
}

// Programs also wait for draws that have no vertices.
TEST_F(ClientChanges, TellOfEmptyDraws) {
  ClientCreateContextReply reply = {};
  ASSERT_EQ(program->MakeContext(1, &reply), 0u);
  const volatile uint32_t* slot = reinterpret_cast<const volatile uint32_t*>(reply.slot);
  const std::vector<Corner> none;
  ASSERT_EQ(program->Send(Begin().Vertices(host::kGlTriangles, kFlat, none.data(), 0, 77)), 0u);
  session.board.Run();
  EXPECT_EQ(*slot, 77u);
}

namespace {
class ClientStores : public ClientChanges {
 protected:
  ClientStores() { session.miniport.SetOption("OGL.DMAWriteEvent", 1); }
};
}  // namespace

// The miniport signals stores to addresses with this bit.
TEST_F(ClientStores, AreSignalled) {
  constexpr uint32_t kSignals = 2;
  ClientCreateContextReply reply = {};
  ASSERT_EQ(program->MakeContext(1, &reply), 0u);
  EXPECT_EQ(reply.slotDeviceAddress & 3, kSignals);
  ASSERT_EQ(program->Send(Begin().Vertices(host::kGlTriangles, kFlat, Square(0, 0, kRed).data(), 3, 5)), 0u);
  session.board.Run();
  EXPECT_EQ(*reinterpret_cast<const volatile uint32_t*>(reply.slot), 5u);
}

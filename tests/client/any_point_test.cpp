// A program uses all that its client offers. At any point it ends, or the mode does, or something is refused.
#include <cstring>

#include "tests/client/desktop.h"
#include "tests/client/everything.h"
#include "tests/random.h"

using client::Program;

namespace {

// A program's window is 50 x 40 pixels at 10, 10, which is where the 50 and 40 in the calls to
// Present() come from.
class ClientAnyPoint : public client::Desktop {
 protected:
  ClientAnyPoint() : Desktop(120, 90, [](host::BoardProfile& profile) {
      profile.miniport.outputs = 2;
      profile.miniport.features |= kFeatureMirror;
    }) {}

  static constexpr RECTL kArea = {10, 10, 60, 50};
};

}  // namespace

TEST_F(ClientAnyPoint, ProgramsEndOrLoseTheirMode) {
  // count is only a start until the first program has told its number of steps. i goes up to count
  // itself, so the last pass interrupts a program that has done everything.
  size_t count = 1;
  for (size_t i = 0; i <= count; ++i) {
    for (const bool isModes : {false, true}) {
      Program program(session, kArea);
      const client::Steps steps = client::EverythingOf(program, width, height);
      count = steps.size();
      for (size_t k = 0; k < i; ++k) ASSERT_EQ(steps[k].second(), 0u) << steps[k].first;
      if (!isModes) continue;  // its process ends, and the board has all its work still to do
      SCOPED_TRACE(testing::Message() << "before " << (i < count ? steps[i].first : "the end"));
      ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
      // The steps before `again` are not repeated below, so a program that hasn't got through them
      // has nothing to go on with and just ends.
      if (i < steps.again) continue;
      // After the change of mode the program is turned away until it attaches again, and it needs
      // a new context before it can draw.
      EXPECT_EQ(program.Present(50, 40), uint32_t{kClientLost});
      ASSERT_EQ(program.Ask(ClientAttach()), 0u);
      // Whatever is left of before is in the way, or is of use.
      for (size_t k = steps.again; k < count; ++k) EXPECT_LE(steps[k].second(), 90u) << steps[k].first;
      ASSERT_EQ(program.MakeContext(), 0u);
      ASSERT_EQ(program.Send(Program::Clear(0x123456, {0, 0, 50, 40})), 0u);
      ASSERT_EQ(program.Present(50, 40), 0u);
      // Pixel 30, 30 of the desktop is 20, 20 of the window, inside what was cleared; the mask
      // drops the byte above the colour.
      ASSERT_EQ(Pixels(session.Pdev())[30 * width + 30] & 0xFFFFFF, 0x123456u);
    }
  }
}

// Buffers lose their memory with the mode, and others get it: they draw nothing then. The rest draws what it always
// did.
TEST_F(ClientAnyPoint, VerticesAreWholeOrGone) {
  Program program(session, kArea), other(session, {60, 50, 100, 80});
  const client::Steps steps = client::EverythingOf(program, width, height),
                      others = client::EverythingOf(other, width, height);
  for (size_t i = 0; i < steps.givesBack; ++i) ASSERT_EQ(steps[i].second(), 0u) << steps[i].first;
  for (const auto& [name, kind] : {std::pair(client::kVideo, kBufferInVideoMemory), {client::kPages, kBufferInPages}}) {
    ClientDestroyBuffer empty;
    empty.buffer = name;
    ClientCreateBuffer full;
    full.buffer = name;
    full.kind = kind;
    full.size = sizeof client::kQuad;
    ClientCreateBufferReply reply = {};
    ASSERT_EQ(program.Ask(empty) | program.Ask(full, &reply), 0u);
    std::memcpy(reinterpret_cast<void*>(reply.address), client::kQuad, sizeof client::kQuad);
  }
  ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
  ASSERT_EQ(program.Ask(ClientAttach()), 0u);
  ASSERT_EQ(program.MakeBuffers(width, height) | program.MakeContext(), 0u);
  // The other program now takes memory of its own, perhaps what the first one's buffers had. A
  // draw from those buffers must not show what it put there.
  for (size_t i = 0; i < others.givesBack; ++i) ASSERT_EQ(others[i].second(), 0u) << others[i].first;

  using host::GlCommands;
  const auto range = [](uint32_t name, uint32_t offset) {
    return GlCommands()
        .Packet(kPacketStreams, 1, 0u, name, client::kStride, offset)
        .Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, host::kGlQuads, 0, 0, 0},
                ClientRange{0, 4, 0, 4});
  };
  // Each road gets the same states and a fresh clear, and the whole desktop is compared, so
  // pictures differ only by what the road draws.
  const auto picture = [&](const GlCommands& road) {
    EXPECT_EQ(program.Send(GlCommands()
                               .Drawables(client::kBack, client::kDepth)
                               .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                               .Render(D3DRS_ZENABLE, 0)
                               .Packet(kPacketVertexInput, 1, client::kInput)
                               .Clear(D3DCLEAR_TARGET, 0x404040, {0, 0, 50, 40})
                               .Append(road)),
              0u);
    EXPECT_EQ(program.Present(50, 40), 0u);
    return Pixels(session.Pdev());
  };
  // The yardsticks: the clear alone, and the quad with its vertices in the commands, where no
  // buffer can be lost. Were they equal, the comparisons below would prove nothing.
  const std::vector<uint32_t> nothing = picture({}),
                              whole = picture(GlCommands().Vertices(host::kGlQuads, client::kInput, client::kQuad, 4));
  ASSERT_FALSE(nothing == whole);
  // The stream, the program's own memory and the list have to keep their contents through the
  // change of mode; video memory and pages lose them and draw nothing.
  const struct { const char* name; GlCommands road; const std::vector<uint32_t>& expected; } roads[] = {
      {"a stream", range(client::kStream, 0), whole},
      {"video memory", range(client::kVideo, ~0u), nothing},
      {"own memory", range(client::kOwn, ~0u), whole},
      {"pages", range(client::kPages, ~0u), nothing},
      {"a list", GlCommands().Packet(kPacketLists, 1, client::kList, 0u), whole}};
  for (const auto& road : roads) EXPECT_TRUE(picture(road.road) == road.expected) << road.name;
}

// What a running program gives back isn't kept until it ends.
TEST_F(ClientAnyPoint, ProgramsRunForLong) {
  Program program(session, kArea);
  const client::Steps steps = client::EverythingOf(program, width, height);
  for (size_t i = 0; i < steps.givesBack; ++i) ASSERT_EQ(steps[i].second(), 0u) << steps[i].first;
  // The type of the request follows from the pointer to its member, so one lambda serves all five
  // kinds.
  const auto destroy = [&]<class Request>(uint32_t Request::*handle, uint32_t which) {
    Request request;
    request.*handle = which;
    EXPECT_EQ(program.Ask(request), 0u) << which;
  };
  std::string left;
  for (uint32_t round = 0; round < 6; ++round) {
    for (const uint32_t texture : {client::kTexture, client::kShared})
      destroy(&ClientDestroyResource::resource, texture);
    for (const uint32_t stream : {client::kStream, client::kIndices}) destroy(&ClientDestroyStream::stream, stream);
    for (const uint32_t buffer : {client::kVideo, client::kPages, client::kOwn})
      destroy(&ClientDestroyBuffer::buffer, buffer);
    destroy(&ClientDestroyList::list, client::kList);
    destroy(&ClientDestroyContext::context, 1);
    session.board.Run();
    // Round 0 has nothing to compare with, and round 1 may still differ; from round 2 on, each has
    // to leave what the last one left.
    EXPECT_TRUE(round < 2 || Held() == left) << round << ": " << session.LeftBehind();
    left = Held();
    // Makes again what was destroyed, in the order of the steps. A step runs only if its name
    // matches: strcmp() gives 0 then, and !step() is evaluated.
    for (const auto& [name, step] : steps)
      for (const char* again :
           {"context", "texture", "shared texture", "stream", "indices", "video buffer", "pages", "own buffer", "list",
            "states", "draw from a buffer", "draw by indices", "draw a list", "pixel program"})
        EXPECT_TRUE(std::strcmp(name, again) || !step()) << name;
  }
}

TEST_F(ClientAnyPoint, AnythingIsRefused) {
  const uint32_t pace = Given("STEP", 17);  // STEP=1 refuses every allocation in its turn
  std::string left;
  // Refuses the k-th call for growing k, each time with a new program, until a whole run makes
  // fewer than k of them. With a step of 1, each is refused in its turn.
  const auto each = [&](const char* what, uint32_t step, const std::function<void(uint32_t)>& refuse,
                        const std::function<bool(uint32_t)>& hasRefused) {
    uint32_t k = 1;
    for (bool wasRefused = true; wasRefused; k += step) {
      const auto once = [&] {
        Program program(session, kArea);
        const client::Steps steps = client::EverythingOf(program, width, height);
        refuse(k);
        for (size_t i = 0; i < steps.size(); ++i) {
          if (i == steps.givesBack) {  // what is taken back is never refused
            wasRefused = hasRefused(k);
            host::RefuseAllocation(0);
            session.miniport.RefuseRequest(0);
          }
          // After a refusal later steps may fail, too, for want of what wasn't made, but with a
          // result of at most 90.
          EXPECT_LE(steps[i].second(), 90u) << steps[i].first;
        }
        program.process.End();
        return Held();
      };
      // The driver may keep something for the next program, but not each time.
      if (once() == left) continue;
      // What is left differs from the last time, so two more runs have to agree with each other: a
      // leak would grow from one to the next.
      left = once();
      EXPECT_EQ(once(), left) << what << " " << k << "\n" << session.LeftBehind();
    }
    // k has moved on once more after the last run: if 1 to 4 were refused, the run with 5 refuses
    // nothing and 6 comes back, just above the 5 that requests have to exceed.
    return k;
  };
  EXPECT_GT(each(
                "allocation", pace, [](uint32_t k) { host::RefuseAllocation(k); },
                [](uint32_t k) { return host::AllocationsAsked() >= k; }),
            50u);
  EXPECT_GT(each(
                "request", 1, [&](uint32_t k) { session.miniport.RefuseRequest(k); },
                [&](uint32_t) { return session.miniport.HasRefused(); }),
            5u);
  // With nothing refused any more, a program has to get through all its steps, whatever the
  // refusals left behind.
  Program program(session, kArea);
  for (const auto& [name, step] : client::EverythingOf(program, width, height)) EXPECT_EQ(step(), 0u) << name;
}

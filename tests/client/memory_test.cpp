// Memory that programs fill with vertices, and share.
#include <algorithm>
#include <map>

#include "driver/d3dbackend/surface_view.h"
#include "driver/surface/surface.h"
#include "tests/client/desktop.h"
#include "tests/client/everything.h"

using client::Program;

namespace {

// Programs ask for buffers, streams, contexts and resources by numbers they choose, and the tests
// check the status, the addresses in the reply and what is drawn from that memory. Ask hands over
// one request and Send a list of commands; both answer 0 on success. The test writes through the
// address in a reply, while later requests name the same place by its device address.
class ClientMemories : public client::Desktop {
 protected:
  ClientMemories() : Desktop(200, 180) { session.miniport.SetOption("3D.EnableZinit", 1); }

  // Leaves isProvided and the addresses at their defaults. Tests that place a buffer inside
  // existing memory set them afterwards.
  static ClientCreateBuffer Buffer(uint32_t buffer, uint32_t kind, uint32_t size) {
    ClientCreateBuffer request;
    request.buffer = buffer;
    request.kind = kind;
    request.size = size;
    return request;
  }
  // The cast needs 32-bit pointers: the language rejects it for wider ones.
  static ClientCreateStream Stream(uint32_t stream, const void* data, uint32_t size) {
    ClientCreateStream request;
    request.stream = stream;
    request.address = reinterpret_cast<uint32_t>(data);
    request.size = size;
    return request;
  }
};

}  // namespace

TEST_F(ClientMemories, HaveWholePagesAndEndWithTheirOwner) {
  Program program(session, {0, 0, 100, 100}), other(session, {0, 0, 100, 100});
  // A bitwise or of two statuses is 0 exactly when both are 0.
  ASSERT_EQ(program.Create() | other.Create(), 0u);
  ClientCreateBufferReply pages = {}, part = {};
  // 5000 bytes take two pages of 4096, and the reply tells the rounded size, 8192.
  ASSERT_EQ(program.Ask(Buffer(1, kBufferInPages, 5000), &pages), 0u);
  EXPECT_EQ(pages.size, 8192u);
  // Fills the rounded size, so the 3192 bytes beyond the request have to be writable too.
  std::memset(reinterpret_cast<void*>(pages.address), 0x5A, pages.size);

  EXPECT_EQ(program.Ask(Buffer(1, kBufferInPages, 1)), uint32_t{kClientBufferInUse});
  EXPECT_EQ(program.Ask(Buffer(0, kBufferInPages, 1)), uint32_t{kClientBufferZero});
  // Rounding 0xFFFFFFFF up to whole pages in 32 bits would wrap to 0, so a huge size mustn't pass
  // as a tiny one. Number 2 has to stay free after these refusals, because the part below takes
  // it.
  for (const uint32_t size : {0u, 0x7FFFFFFFu, 0xFFFFFFFFu})
    EXPECT_EQ(program.Ask(Buffer(2, kBufferInPages, size)), uint32_t{kClientBufferRefused});
  EXPECT_EQ(program.Ask(Buffer(2, 3, 1)), uint32_t{kClientBufferRefused});

  // A second buffer may lie inside, but nowhere else.
  ClientCreateBuffer inside = Buffer(2, kBufferInPages, 4096);
  // The part is the second page of the whole: it starts at 4096 and ends exactly at 8192.
  inside.isProvided = 1;
  inside.deviceAddress = pages.deviceAddress + 4096;
  // Number 2 is free in the other program as well, so this refusal is about whose memory it is.
  EXPECT_EQ(other.Ask(inside), uint32_t{kClientBufferRefused});
  ASSERT_EQ(program.Ask(inside, &part), 0u);
  EXPECT_EQ(part.address, pages.address + 4096);
  inside.buffer = 3;
  // Now the part would start off a page boundary and end at 8196, past the whole's 8192.
  inside.deviceAddress += 4;
  EXPECT_EQ(program.Ask(inside), uint32_t{kClientBufferRefused});

  // Nor does the engine tell anybody else how far it has come.
  ASSERT_EQ(program.MakeBuffers(width, height), 0u);
  ClientCreateContext context;
  context.target = client::kBack;
  context.depth = client::kDepth;
  context.context = 1;
  // Offset 8192 is the first byte behind the buffer. The refusal mustn't use up context 1, which
  // is asked for again below.
  context.slotDeviceAddress = pages.deviceAddress + 8192;
  EXPECT_EQ(program.Ask(context), uint32_t{kClientContextRefused});
  // The last place with room for a word of 4 bytes: 8188 + 4 = 8192.
  context.slotDeviceAddress = pages.deviceAddress + 8188;
  EXPECT_EQ(program.Ask(context), 0u);

  ClientDestroyBuffer destroy;
  // Buffer 1 goes while a part and a context's slot still lie in it.
  destroy.buffer = 1;
  EXPECT_EQ(program.Ask(destroy), 0u);
  EXPECT_EQ(program.Ask(destroy), uint32_t{kClientUnknownBuffer});
  destroy.buffer = 2;  // it has lost its memory
  EXPECT_EQ(program.Ask(destroy), 0u);
}

// A part may lie where another one does. Only the whole takes its memory away.
TEST_F(ClientMemories, HavePartsThatOverlap) {
  constexpr uint32_t kWhole = 5, kSecond = 6, kPage = 4096;
  Program program(session, {0, 0, 100, 100});
  program.Open(width, height);
  // Draws a quad from the buffer and tells whether the pixel at 20, 20 has a colour. The clear to
  // 0 comes first, so without vertices that pixel stays black. The commands have to be accepted
  // either way.
  const auto draws = [&](uint32_t buffer) {
    EXPECT_EQ(
        program.Send(host::GlCommands()
                         .Drawables(client::kBack, client::kDepth)
                         .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                         .Packet(kPacketVertexInput, 1, client::kInput)
                         .Clear(D3DCLEAR_TARGET, 0, {0, 0, 100, 100})
                         .Packet(kPacketStreams, 1, 0u, buffer, client::kStride, ~0u)
                         .Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, host::kGlQuads, 0, 0, 0},
                                 ClientRange{0, 4, 0, 4})),
        0u);
    EXPECT_EQ(program.Present(100, 100), 0u);
    return (Pixels(session.Pdev())[20 * width + 20] & 0xFFFFFF) != 0;
  };
  // 2 lies below kSecond and 9 above it, so the outcome can't hang on which part has the lower
  // number.
  for (const uint32_t first : {2, 9}) {
    SCOPED_TRACE(first);
    ClientCreateBufferReply whole = {};
    ASSERT_EQ(program.Ask(Buffer(kWhole, kBufferInPages, 3 * kPage), &whole), 0u);
    // The quad lies at the start of the second page, where both parts begin.
    std::memcpy(reinterpret_cast<void*>(whole.address + kPage), client::kQuad, sizeof client::kQuad);
    for (const uint32_t part : {first, kSecond}) {
      // The first part has the second and third page, the other one just the second, so they
      // overlap where the quad is.
      ClientCreateBuffer request = Buffer(part, kBufferInPages, part == first ? 2 * kPage : kPage);
      request.isProvided = 1;
      request.deviceAddress = whole.deviceAddress + kPage;
      ASSERT_EQ(program.Ask(request), 0u);
      EXPECT_TRUE(draws(part));
    }
    ClientDestroyBuffer destroy;
    // Without the first part kSecond still finds its vertices. Without the whole it draws nothing.
    for (const auto& [each, stays] : {std::pair{first, true}, {kWhole, false}}) {
      destroy.buffer = each;
      ASSERT_EQ(program.Ask(destroy), 0u);
      EXPECT_EQ(draws(kSecond), stays) << each;
    }
    // The number outlives its memory and has to be given back, since the next round asks for 6
    // again.
    destroy.buffer = kSecond;
    ASSERT_EQ(program.Ask(destroy), 0u);
  }
}

// The engine stores values there until the buffer goes, and not once others may have its pages.
TEST_F(ClientMemories, TakeTheirSlotsWithThem) {
  Program program(session, {0, 0, 100, 100});
  program.Open(width, height);
  ClientCreateBufferReply pages = {};
  ASSERT_EQ(program.Ask(Buffer(1, kBufferInPages, 4096), &pages), 0u);
  ClientCreateContext context;
  context.context = 1;
  context.window = program.Window();
  context.target = client::kBack;
  context.depth = client::kDepth;
  // The slot is the first word of the buffer, which value() reads through the program's address.
  context.slotDeviceAddress = pages.deviceAddress;
  ASSERT_EQ(program.Ask(context), 0u);
  // The 7 handed to Vertices is the value expected in the slot. The board has to run before the
  // read, and volatile makes the compiler load the word anew at each call.
  const auto value = [&] {
    EXPECT_EQ(program.Send(host::GlCommands().Drawables(client::kBack, client::kDepth)
                               .Vertices(host::kGlQuads, client::kInput, client::kQuad, 4, 7)), 0u);
    session.board.Run();
    return *reinterpret_cast<const volatile uint32_t*>(pages.address);
  };
  EXPECT_EQ(value(), 7u);
  ClientDestroyBuffer destroy;
  // The context itself stays, although its slot goes with the buffer.
  destroy.buffer = 1;
  ASSERT_EQ(program.Ask(destroy), 0u);
  const uint32_t before = pages.deviceAddress;
  // The reply overwrites pages, so from here on value() reads through the new buffer's address.
  ASSERT_EQ(program.Ask(Buffer(2, kBufferInPages, 4096), &pages), 0u);
  // In other pages the final 0 would say nothing about the old slot, so the test stops here if
  // they differ.
  ASSERT_EQ(pages.deviceAddress, before) << "the test needs the same pages";
  *reinterpret_cast<uint32_t*>(pages.address) = 0;
  EXPECT_EQ(value(), 0u);
}

// Each context has a slot of its own in one page. Whoever finds none is refused, until another one has gone.
TEST_F(ClientMemories, HaveSlotsForManyContexts) {
  Program program(session, {0, 0, 100, 100});
  program.Open(width, height);
  std::map<uint32_t, uint32_t> slots;  // contexts by their slots
  ClientCreateContextReply reply = {};
  uint32_t context = 1;
  // The bound of 1000 ends the loop should no context be refused.
  while (context < 1000 && program.MakeContext(context, &reply) == 0) {
    // try_emplace enters nothing for a key that exists, so a slot handed out twice gives false
    // here.
    EXPECT_TRUE(slots.try_emplace(reply.slot, context).second) << context;
    EXPECT_EQ(reply.slot / 4096, slots.begin()->first / 4096);
    // % binds tighter than &: the device address is reduced to its offset in the page and then
    // loses its two lowest bits. An offset of 0x43 there would match a slot at 0x40.
    EXPECT_EQ(reply.slot % 4096, reply.slotDeviceAddress % 4096 & ~3u);
    ++context;
  }
  // context is now the number that was refused, so the contexts made are 1 to context - 1.
  EXPECT_EQ(slots.size(), context - 1);
  EXPECT_GE(slots.size(), 16u);
  // The highest slot so far. When its context has gone it is the one free place, so the number
  // refused before must get exactly this slot.
  const auto& [slot, last] = *slots.rbegin();
  ClientDestroyContext destroy;
  destroy.context = last;
  ASSERT_EQ(program.Ask(destroy), 0u);
  ASSERT_EQ(program.MakeContext(context, &reply), 0u);
  EXPECT_EQ(reply.slot, slot);
}

// A program that attaches itself gives its page of slots back, whether or not it has chosen a slot there itself.
TEST_F(ClientMemories, LoseAllSlotsOfAPage) {
  Program program(session, {0, 0, 100, 100});
  program.Open(width, height);
  ClientCreateContextReply first = {};
  ASSERT_EQ(program.MakeContext(1, &first), 0u);
  ClientCreateContext context;
  context.context = 2;
  context.window = program.Window();
  context.target = client::kBack;
  context.depth = client::kDepth;
  // The second context picks its slot itself, 64 bytes behind the one that the first was given.
  context.slotDeviceAddress = first.slotDeviceAddress + 64;
  ASSERT_EQ(program.Ask(context), 0u);
  const auto draw = [&] {
    for (const uint32_t each : {1, 2})
      EXPECT_EQ(program.Send(host::GlCommands().Drawables(client::kBack, client::kDepth)
                                 .Vertices(host::kGlQuads, client::kInput, client::kQuad, 4, 7), each), 0u);
  };
  draw();
  ASSERT_EQ(program.Ask(ClientAttach()), 0u);
  // By now the page is somebody else's.
  ClientCreateBufferReply pages = {};
  ASSERT_EQ(program.Ask(Buffer(1, kBufferInPages, 4096), &pages), 0u);
  ASSERT_EQ(pages.deviceAddress, first.slotDeviceAddress & ~0xFFFu) << "the test needs the same page";
  auto* const words = reinterpret_cast<uint32_t*>(pages.address);
  // 1024 words of 4 bytes are the whole page, so a late write of 7 to either slot would leave
  // fewer than 1024 zeros to count.
  std::fill_n(words, 1024, 0);
  draw();
  session.board.Run();
  EXPECT_EQ(std::count(words, words + 1024, 0u), 1024);
}

// Vertex buffers may lie in what streams and locked resources have lent, and end with it.
TEST_F(ClientMemories, AreLentByStreamsAndResources) {
  Program program(session, {0, 0, 100, 100});
  program.Open(width, height);
  constexpr uint32_t kSize = 4096;
  auto* data = static_cast<client::Corner*>(program.process.Allocate(kSize));
  std::memcpy(data, client::kQuad, sizeof client::kQuad);
  ClientCreateStreamReply stream = {};
  ASSERT_EQ(program.Ask(Stream(1, data, kSize), &stream), 0u);
  ASSERT_EQ(program.Make(9, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 64, .height = 64}), 0u);
  ClientLockResource lock;
  lock.resource = 9;
  ClientLockReply locked = {};
  // Not unlocked afterwards: buffer 21 is made in memory that is still lent out.
  ASSERT_EQ(program.Ask(lock, &locked), 0u);
  std::memcpy(reinterpret_cast<void*>(locked.address), client::kQuad, sizeof client::kQuad);

  // 4096 bytes are the whole stream, but a quarter of the resource's 64 * 64 * 4 = 16384.
  const auto make = [&](uint32_t buffer, uint32_t address, uint32_t deviceAddress) {
    ClientCreateBuffer request = Buffer(buffer, kBufferInPages, kSize);
    request.isProvided = 1;
    request.address = address;
    request.deviceAddress = deviceAddress;
    return program.Ask(request);
  };
  // Takes a stream's number with an offset, or a buffer's number with ~0u. Returns the whole
  // picture, so that drawings from different memory can be compared pixel by pixel.
  const auto drawn = [&](uint32_t buffer, uint32_t offset) {
    EXPECT_EQ(
        program.Send(host::GlCommands()
                         .Drawables(client::kBack, client::kDepth)
                         .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                         .Packet(kPacketVertexInput, 1, client::kInput)
                         .Clear(D3DCLEAR_TARGET, 0, {0, 0, 100, 100})
                         .Packet(kPacketStreams, 1, 0u, buffer, client::kStride, offset)
                         // Without a vertex buffer there are no commands to run, and the rest goes on.
                         .Packet(kPacketOffsetRanges, 1, ClientOffsetRange{host::kGlQuads, 0, 0, 0, 0, 0, 0, 0})
                         .Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, host::kGlQuads, 0, 0, 0},
                                 ClientRange{0, 4, 0, 4})),
        0u);
    EXPECT_EQ(program.Present(100, 100), 0u);
    return Pixels(session.Pdev());
  };
  // Stream 1 itself gives the reference. The next line makes sure that the quad is in it, or else
  // empty pictures would pass as equal.
  const std::vector<uint32_t> expected = drawn(1, 0);
  ASSERT_NE(expected[20 * width + 20] & 0xFFFFFF, 0u);
  ASSERT_EQ(make(20, reinterpret_cast<uint32_t>(data), stream.deviceAddress), 0u);
  ASSERT_EQ(make(21, locked.address, locked.deviceAddress), 0u);
  // 16384 bytes on is the first byte behind the resource.
  EXPECT_EQ(make(22, locked.address, locked.deviceAddress + 64 * 64 * 4), uint32_t{kClientBufferRefused});
  for (const uint32_t buffer : {20u, 21u}) EXPECT_TRUE(drawn(buffer, ~0u) == expected) << buffer;

  ClientDestroyStream noStream;
  noStream.stream = 1;
  ClientDestroyResource noResource;
  noResource.resource = 9;
  ASSERT_EQ(program.Ask(noStream) | program.Ask(noResource), 0u);
  // Commands that name the buffers are still accepted, but the clear leaves black where the quad
  // was.
  for (const uint32_t buffer : {20u, 21u}) EXPECT_EQ(drawn(buffer, ~0u)[20 * width + 20] & 0xFFFFFF, 0u) << buffer;
}

TEST_F(ClientMemories, OfStreamsAreReadUnderGuard) {
  Program program(session, {0, 0, 100, 100});
  ASSERT_EQ(program.Create(), 0u);
  void* data = program.process.Allocate(4096);
  ClientCreateStreamReply reply = {};
  ASSERT_EQ(program.Ask(Stream(1, data, 4096), &reply), 0u);
  EXPECT_NE(reply.deviceAddress, 0u);
  // The process got 4096 bytes, so 4097 reach past them. Below, the test's own stack isn't the
  // process's memory, and 0xFFFFFFFF bytes wrap round the address space.
  EXPECT_EQ(program.Ask(Stream(2, data, 4097)), uint32_t{kClientStreamRefused});
  EXPECT_EQ(program.Ask(Stream(2, &program, 4)), uint32_t{kClientStreamRefused});
  EXPECT_EQ(program.Ask(Stream(2, data, 0xFFFFFFFF)), uint32_t{kClientStreamRefused});
  struct Case { uint32_t stream, offset, size, status; };
  // Reaching past the stream is no error: at offset 4095 one byte of the 100 fits, at 5000 none.
  // An unknown stream is passed over too, while number 0 has a status of its own.
  for (const Case& c : {Case{1, 4095, 100, 0}, Case{1, 5000, 100, 0}, Case{1, 0, 4096, 0}, Case{1, 0, 0xFFFFFFFF, 0},
                        Case{9, 0, 1, 0}, Case{0, 0, 1, kClientStreamZero}}) {
    ClientUploadStream upload;
    upload.stream = c.stream;
    upload.offset = c.offset;
    upload.size = c.size;
    upload.address = reinterpret_cast<uint32_t>(data);
    EXPECT_EQ(program.Ask(upload), c.status) << c.offset;
    // An address that can't be read matters if there is something to copy: for stream 1 below
    // offset 4096. At 5000 or for stream 9 it goes unnoticed.
    upload.address = 0x10;
    EXPECT_EQ(program.Ask(upload), c.stream == 1 && c.offset < 4096 ? uint32_t{kClientUploadFailed} : c.status);
  }
}

TEST_F(ClientMemories, AreSharedByTheirNumber) {
  // An optional, so that the maker can end in the middle of the test while the second program goes
  // on.
  std::optional<Program> first(std::in_place, session, RECTL{0, 0, 100, 100});
  Program second(session, {0, 0, 100, 100});
  ASSERT_EQ(first->Create() | second.Create(), 0u);
  constexpr ClientResourceDescription kTexture = {.flags = kResourceMipmapped,
                                                  .kind = kResourceTexture,
                                                  .format = client::kA8R8G8B8,
                                                  .width = 32,
                                                  .height = 32,
                                                  .smallerLevels = 5};
  ClientCreateResourceReply made = {};
  ASSERT_EQ(first->Make(5, kTexture, &made), 0u);
  // Locks level 1 and not 0, so the programs have to agree on where the levels lie, not just on
  // where the texture starts.
  const auto lock = [](Program& program, uint32_t resource) {
    ClientLockResource request;
    request.resource = resource;
    request.level = 1;
    ClientLockReply reply = {};
    EXPECT_EQ(program.Ask(request, &reply), 0u);
    return reinterpret_cast<uint32_t*>(reply.address);
  };
  const auto unlock = [](Program& program, uint32_t resource) {
    ClientUnlockResource request;
    request.resource = resource;
    EXPECT_EQ(program.Ask(request), 0u);
  };
  // The loop's init part locks once; then four pixels get 0x1234 to 0x1237.
  for (uint32_t* pixels = lock(*first, 5); uint32_t i : {0, 1, 2, 3}) pixels[i] = 0x1234 + i;
  unlock(*first, 5);

  ClientCreateResource share;
  share.description = kTexture;
  // Numbers belong to one program, so 7 here can be what 5 is there. The identity from the first
  // reply links them, and a wrong one is refused.
  share.resource = 7;
  share.identity = made.identity + 1000;
  EXPECT_EQ(second.Ask(share), uint32_t{kClientResourceRefused});
  share.identity = made.identity;
  ClientCreateResourceReply shared = {};
  ASSERT_EQ(second.Ask(share, &shared), 0u);
  EXPECT_EQ(shared.identity, made.identity);
  first.reset();  // the memory stays
  EXPECT_EQ(lock(second, 7)[3], 0x1237u);
  unlock(second, 7);

  // Sizes and formats that the interface doesn't have.
  for (const ClientResourceDescription& wrong :
       {ClientResourceDescription{.kind = 1, .format = 9999, .width = 4, .height = 4},
        ClientResourceDescription{.kind = 1, .format = client::kA8R8G8B8, .width = 0, .height = 4},
        ClientResourceDescription{.kind = 1, .format = client::kA8R8G8B8, .width = 0x10000, .height = 0x10000},
        ClientResourceDescription{.flags = kResourceMipmapped,
                                  .kind = 2,
                                  .format = client::kA8R8G8B8,
                                  .width = 4,
                                  .height = 4,
                                  .smallerLevels = 0x7FFFFFFF},
        ClientResourceDescription{
            .flags = kResourceFront, .kind = 1, .format = client::kD24S8, .width = 200, .height = 180}})
    EXPECT_EQ(second.Make(8, wrong), uint32_t{kClientResourceRefused});
  // The description is a good one. This refusal is about number 7, which the shared texture has.
  EXPECT_EQ(second.Make(7, kTexture), uint32_t{kClientResourceRefused});
}

// The engine keeps books of cleared depths, which are about one program's surface.
TEST_F(ClientMemories, HaveTheirDepthsWhereOthersReadThem) {
  constexpr uint32_t kTarget = 5, kOwn = 6, kSize = 64;
  Program program(session, {0, 0, 100, 100}), other(session, {100, 0, 200, 100});
  program.Open(width, height);
  ASSERT_EQ(other.Create(), 0u);
  ClientCreateResource share;
  share.resource = kOwn;
  share.description = {
      .flags = kResourceTarget, .kind = kResourcePlain, .format = client::kD24S8, .width = kSize, .height = kSize};
  ClientCreateResourceReply made = {};
  ASSERT_EQ(program.Make(kOwn, share.description, &made), 0u);
  share.identity = made.identity;
  ClientResourceDescription target = share.description;
  target.format = client::kA8R8G8B8;
  ASSERT_EQ(program.Make(kTarget, target), 0u);

  // A reference to the driver's own pointer and not a copy, so the checks below see the entry as
  // it is at that moment.
  CSurfaceView* const& inBooks = session.Adapter().rendering.fastCleared;
  // 7 is D3DCLEAR_TARGET, D3DCLEAR_ZBUFFER and D3DCLEAR_STENCIL together: 1 | 2 | 4.
  const auto clear = host::GlCommands().Drawables(kTarget, kOwn).Clear(7, 0, {0, 0, kSize, kSize});
  EXPECT_EQ(program.Send(clear), 0u);
  ASSERT_TRUE(inBooks);
  session.board.SetDepthHeight(inBooks->surface->layouts[kUsageDepth].placement, kSize);
  // Sharing by itself takes the entry out, before anybody draws again. The next clear doesn't
  // bring it back.
  ASSERT_EQ(other.Ask(share), 0u);
  EXPECT_FALSE(inBooks);
  EXPECT_EQ(program.Send(clear), 0u);
  EXPECT_FALSE(inBooks);

  // Others may have the levels of a texture at any time.
  constexpr uint32_t kLevels = 7;
  // Nobody shares this one. Having levels is enough to keep it out of the books.
  ClientResourceDescription levels = share.description;
  levels.flags |= kResourceMipmapped;
  ASSERT_EQ(program.Make(kLevels, levels), 0u);
  EXPECT_EQ(program.Send(host::GlCommands().Drawables(kTarget, kLevels).Clear(7, 0, {0, 0, kSize, kSize})), 0u);
  EXPECT_FALSE(inBooks);
}

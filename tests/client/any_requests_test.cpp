// Requests of two programs with wrong words in them: each gets an answer, and everything that they had comes back.
#include <random>
#include <set>

#include "tests/client/desktop.h"
#include "tests/random.h"

using client::Program;

namespace {

// Puts a running display under randomly chosen requests and checks that each one is answered with
// a status in range. AddSession only records well-formed requests as plain words; nothing is sent
// until the test picks entries at random, fits a copy to one of two programs and overwrites up to
// two of its words. Between requests the mode is dropped and set again and windows move, so the
// state beneath the programs changes as well.
class ClientRequests : public client::Desktop {
 protected:
  ClientRequests() : Desktop(200, 180) {}

  using Words = std::vector<uint32_t>;
  // The size of the reply is kept beside the words, because the type of the request is lost once
  // it is recorded and the escape must be told how much it may write.
  struct Recorded { Words request; uint32_t outputBytes; };

  // Copies the request as raw 32-bit words, so its size has to be a multiple of four; the division
  // would drop a rest. The test relies on word 0 being the function's number and word 2 the
  // client.
  template <class Request>
  void Add(Request request) {
    const auto* words = reinterpret_cast<const uint32_t*>(&request);
    recorded.push_back({Words(words, words + sizeof request / 4), sizeof(typename Request::Reply)});
  }
  // What a program asks for that knows what it does.
  void AddSession(uint32_t address) {
    // The address given here is also a mark: the test searches the words for its value and puts in
    // the memory of the program that asks.
    ClientCreate create;
    Add(create);
    Add(ClientDestroy());
    Add(ClientAttach());
    ClientCreateResource resource;
    resource.description = {
        .flags = kResourceFront, .kind = 1, .format = client::kA8R8G8B8, .width = width, .height = height};
    resource.resource = client::kFront;
    Add(resource);
    resource.description.flags = kResourceBack;
    resource.resource = client::kBack;
    Add(resource);
    resource.description.flags = kResourceDepth;
    resource.description.format = client::kD24S8;
    resource.resource = client::kDepth;
    Add(resource);
    resource.description = {.flags = kResourceMipmapped,
                            .word = 1,
                            .kind = kResourceCube,
                            .format = client::kA8R8G8B8,
                            .width = 16,
                            .height = 16,
                            .smallerLevels = 4};
    resource.resource = 4;
    resource.identity = 0;
    Add(resource);
    resource.description = {
        .flags = kResourceSecondEye, .kind = 1, .format = client::kA8R8G8B8, .width = width, .height = height};
    resource.resource = 5;
    Add(resource);
    resource.description.flags = kResourceOverlay | kResourceSaved;
    resource.resource = 6;
    Add(resource);
    resource.description.flags = kResourceOverlay;
    resource.resource = 7;
    Add(resource);
    resource.description.flags = kResourceSecondFilm;
    resource.resource = 8;
    Add(resource);
    resource.description = {.flags = kResourceLinear,
                            .word = 1,
                            .kind = kResourcePlain,
                            .format = client::kA8R8G8B8,
                            .width = 3000,
                            .height = 7};
    resource.resource = 9;
    Add(resource);
    ClientSetStereoPair pair;
    pair.left = client::kFront;
    pair.right = 5;
    Add(pair);
    pair.leftFilm = 7;
    pair.rightFilm = 8;
    Add(pair);
    Add(ClientStopPair());
    // Seven requests for each of the handles 1 to 9 make 63 entries, more than half of all that
    // can be drawn.
    for (uint32_t i = 1; i < 10; ++i) {
      ClientLockResource lock;
      lock.resource = i;
      Add(lock);
      ClientUnlockResource unlock;
      unlock.resource = i;
      Add(unlock);
      ClientDestroyResource destroy;
      destroy.resource = i;
      Add(destroy);
      ClientFlipResource flip;
      flip.resource = i;
      Add(flip);
      ClientQueryBusy busy;
      busy.resource = i;
      Add(busy);
      ClientUpdateResource update;
      update.resource = i;
      update.flags = 1;
      Add(update);
      ClientResourceList list;
      list.identity = i;
      Add(list);
    }
    ClientCreateContext context;
    context.target = client::kBack;
    context.depth = client::kDepth;
    context.context = 1;
    Add(context);
    // Every entry is equally likely to be drawn, so adding one twice doubles its share. The four
    // equal executes further down work the same way.
    Add(context);
    ClientDestroyContext ends;
    ends.context = 1;
    Add(ends);
    ClientCreateBuffer buffer;
    buffer.size = 5000;
    buffer.kind = 2;
    buffer.buffer = 1;
    Add(buffer);
    buffer.buffer = 2;
    buffer.kind = 1;
    Add(buffer);
    ClientCreateList list;
    list.list = list.records = 1;
    list.recordAddress = list.vertexAddress = address;
    list.vertices = 4;
    list.stride = 4;
    Add(list);
    list.buffer = 2;
    Add(list);
    ClientDestroyList noList;
    noList.list = 1;
    Add(noList);
    ClientDestroyBuffer noBuffer;
    noBuffer.buffer = 1;
    Add(noBuffer);
    ClientCreateStream stream;
    stream.size = 64;
    stream.address = address;
    stream.stream = 1;
    Add(stream);
    ClientUploadStream upload;
    upload.stream = 1;
    upload.size = 64;
    upload.address = address;
    Add(upload);
    ClientDestroyStream noStream;
    noStream.stream = 1;
    Add(noStream);
    ClientExecute execute;
    execute.context = 1;
    execute.address = address;
    execute.length = 84;
    execute.mayPresent = execute.mayDraw = 1;
    for (int i = 0; i < 4; ++i) Add(execute);
    ClientPresent present;
    present.flags = kPresentPlain;
    present.source = client::kBack;
    present.destination = client::kFront;
    present.from = present.to = {0, 0, 0, 50, 50, 1};
    // Flags of 1 come three times and so are drawn more often. The second source set for flags of
    // 4 stays in the struct, so the presents recorded after it carry it too.
    for (const uint32_t flags : {1, 2, 4, 0x11, 0x21, 1, 1}) {
      present.flags = flags;
      if (flags == 4) present.second = client::kBack;
      present.windows = address;
      Add(present);
    }
    present.destination = 0;
    Add(present);
    ClientSwap swap;
    swap.context = 1;
    swap.resource = client::kBack;
    Add(swap);
    ClientSetContextWindow window;
    window.context = 1;
    Add(window);
    ClientCreateShader shader;
    shader.context = 1;
    shader.address = address;
    Add(shader);
    Add(ClientGetConfig());
    Add(ClientWaitIdle());
    ClientSetMirror mirror;
    mirror.create = 1;
    Add(mirror);
    ClientUpdateMirror frame;
    frame.resource = client::kBack;
    frame.area = {0, 0, 50, 50};
    Add(frame);
  }

  std::vector<Recorded> recorded;
};

}  // namespace

TEST_F(ClientRequests, AreAnsweredWhateverTheySay) {
  const uint32_t calls = Given("CALLS", 4000);
  std::mt19937 random(1 + Given("SEED"));
  // The windows share the square from 40 to 60 both ways, so one program's window can hide part of
  // the other's.
  Program programs[2] = {{session, {10, 10, 60, 60}}, {session, {40, 40, 300, 90}}};
  for (Program& program : programs) program.FollowWindow();
  const std::vector<uint32_t> packets = Program::Clear(0xFF00FF, {0, 0, 50, 50});
  uint32_t* memory[2];
  // Each buffer comes from the program's own process. Its address travels as a 32-bit word, so the
  // test relies on 32-bit pointers.
  for (uint32_t i : {0, 1}) memory[i] = static_cast<uint32_t*>(programs[i].process.Allocate(packets.size() * 4));
  AddSession(reinterpret_cast<uint32_t>(memory[0]));
  std::map<uint32_t, uint32_t> statuses;

  for (uint32_t i = 0; i < calls; ++i) {
    Program& program = programs[random() % 2];
    uint32_t* own = memory[&program - programs];
    // Written afresh each time, as a word spoilt for an earlier call would otherwise stay. In
    // about half of the calls one word then becomes a number below 0x10000.
    std::memcpy(own, packets.data(), packets.size() * 4);
    if (random() % 2) own[random() % packets.size()] = random() % 0x10000;
    Recorded call = recorded[random() % recorded.size()];
    const uint32_t function = call.request[0];
    if (function == ClientDestroy::kNumber && random() % 16) continue;  // else nobody comes far
    // In 63 of 64 calls the client is the program's own, otherwise some number below 64.
    call.request[2] = random() % 64 ? program.client : random() % 64;
    for (uint32_t& word : call.request)
      if (word == reinterpret_cast<uint32_t>(memory[0])) word = reinterpret_cast<uint32_t>(own);
    // These words hold the window, which is not known when the requests are recorded.
    if (function == ClientPresent::kNumber || function == ClientSetContextWindow::kNumber)
      call.request[8] = program.Window();
    if (function == ClientCreateContext::kNumber) call.request[6] = program.Window();
    // Built anew for each call, because a program's client changes when it creates another one and
    // two of the entries are random.
    const uint32_t kEdges[] = {0,
                               1,
                               2,
                               3,
                               4,
                               7,
                               0x7FFFFFFF,
                               0x80000000,
                               0xFFFFFFFF,
                               0xFFFFFFFE,
                               0x10000,
                               0xDEADBEEF,
                               programs[0].client,
                               reinterpret_cast<uint32_t>(own),
                               1u << random() % 32,
                               uint32_t(random())};
    // Spoils no word, one or two. A request of ten words can be hit at index 6 to 9; one of six
    // words only at 6 + 0 - 1 = 5, its last. Lower indices are left alone, so the function and the
    // client stay as chosen above. The index is valid only for requests of at least six words.
    for (uint32_t k = random() % 3; k; --k)
      call.request[6 + random() % (call.request.size() > 6 ? call.request.size() - 6 : 1) -
                   (call.request.size() == 6)] = kEdges[random() % std::size(kEdges)];
    uint32_t reply[64] = {};
    // The escape has to return 1 even for nonsense; whether the request succeeded stands in the
    // first word of the reply.
    EXPECT_EQ(program.Escape(kEscapeClient, call.request.size() * 4, call.request.data(), call.outputBytes, reply), 1u);
    if (function == ClientCreate::kNumber && !reply[0]) {
      // One of them stays, until its process ends.
      program.client = reply[2];
    }
    ++statuses[reply[0]];
    EXPECT_LE(reply[0], 90u);
    if (random() % 512 == 0) {
      // Happens about once in 512 calls, while whatever the programs have created is still there.
      ASSERT_TRUE(session.heads[0]->AssertMode(false));
      ASSERT_TRUE(session.heads[0]->AssertMode(true));
    }
    if (random() % 64 == 0) session.board.Look(0);  // which tells whether there is something to see
    if (random() % 32 == 0) {
      // The left edge runs from -20 to 229 and the width from 20 to 109, so a window may hang over
      // an edge or lie wholly outside.
      const LONG x = random() % 250, y = random() % 200;
      program.window.Move({x - 20, y - 20, x + LONG(random() % 90), y + LONG(random() % 90)});
    }
  }
  // Without this the test could pass with nearly everything refused. Of 4000 calls more than 500
  // must succeed; destroys that were skipped count as calls but leave no status.
  EXPECT_GT(statuses[0], calls / 8);
}

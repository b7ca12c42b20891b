/*
 * Issues client requests to a display driver from within one process, so that single calls can be
 * repeated and measured. Construction builds the whole scene: a window, a client, resources, a
 * context and a buffer, then packets kept ready in process memory. Execute and Present rewind the
 * command ring and the indirect buffer before each request, and Words reads how far both have
 * moved since. Services and ExecuteServices issue only engine and kernel calls, without a request
 * to the driver.
 */
#include "tests/bench/client_calls.h"

#include <array>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "driver/core/entries.h"
#include "host/engine/process.h"
#include "driver/ring/command_buffer.h"
#include "platform/d3d.h"

namespace bench {

namespace {

enum Resource : uint32_t { kFront = 1, kBack, kDepth };
constexpr uint32_t kContext = 1, kBuffer = 10, kStride = 20, kCommands = 1024, kStrip = 5;
constexpr uint32_t kA8R8G8B8 = 21, kD24S8 = 75;
constexpr ClientVertexInput kInput = {{0x822, 0, 0, ~0u, ~0u, ~0u, ~0u}};

}  // namespace

// Stamps the client into the request and aborts on a nonzero status, so callers can use a reply
// without checking it.
template <class Request>
void ClientCalls::Ask(Request& request, typename Request::Reply* reply) {
  request.client = client_;
  DrvEscape(desktop_, kEscapeClient, sizeof request, &request, sizeof *reply, reply);
  if (reply->status) {
    fprintf(stderr, "function %u: status %u\n", request.function, reply->status);
    abort();
  }
}

// start_ and framesStart_ are the positions that Execute and Present rewind to and that Words
// measures from.
ClientCalls::ClientCalls(const host::Driver& driver, const host::Display& display, CPdev* pdev, uint32_t* start)
    : desktop_(display.Surface()), pdev_(pdev), ring_(pdev->commandRing), start_(start), frames_(pdev->indirectBuffer),
      framesStart_(frames_->write), window_(*desktop_, {100, 100, 320, 200}) {
  ClientFollowWindow follow;
  follow.window = reinterpret_cast<uint32_t>(window_.Handle());
  uint32_t nothing = 0;
  host::Escape(driver, *desktop_, kEscapeFollowWindow, sizeof follow, &follow, sizeof nothing, &nothing);
  ClientCreate create;
  create.process = create.aperture = reinterpret_cast<uint32_t>(EngGetCurrentProcessId());
  // This must come before the other requests, because Ask copies client_ into each of them.
  client_ = Ask(create).client;
  for (const auto& [resource, flags, format] : {std::array{uint32_t{kFront}, uint32_t{kResourceFront}, kA8R8G8B8},
                                                std::array{uint32_t{kBack}, uint32_t{kResourceBack}, kA8R8G8B8},
                                                std::array{uint32_t{kDepth}, uint32_t{kResourceDepth}, kD24S8}}) {
    ClientCreateResource request;
    request.resource = resource;
    request.description = {.flags = flags, .kind = kResourcePlain, .format = format, .width = 1024, .height = 768};
    Ask(request);
  }
  ClientCreateContext context;
  context.context = kContext;
  context.window = follow.window;
  context.target = kBack;
  context.depth = kDepth;
  Ask(context);
  ClientCreateBuffer request;
  request.buffer = kBuffer;
  request.kind = kBufferInPages;
  request.size = 4096;
  request.choice = 1;
  const ClientCreateBufferReply buffer = Ask(request);
  const uint32_t draw[] = {0xCF000001, 0, 4, 2, 0x21211000, buffer.deviceAddress, kStride};
  // The seven draw words sit at byte 1024, clear of the buffer's start, whose address they carry.
  // Each buffer range below spans these 28 bytes, from first to first + 28.
  std::memcpy(reinterpret_cast<uint8_t*>(buffer.address) + kCommands, draw, sizeof draw);

  // Index 0 holds a packet of one record and index 1 one of kRecords, which is how Execute picks
  // between them.
  for (const uint32_t size : {0, 1}) {
    const uint32_t records = size ? kRecords : 1, first = buffer.deviceAddress + kCommands;
    std::vector<uint32_t> commands = {kPacketBufferRanges, records}, ranges = {kPacketRangeDraws, records},
                          vertices = {kPacketVertices, records};
    const auto add = [](std::vector<uint32_t>& to, std::initializer_list<uint32_t> words) {
      to.insert(to.end(), words);
    };
    for (uint32_t i = 0; i < records; ++i) {
      add(commands, {kStrip, first, first + sizeof draw, 0, 0, 0});
      // The 40 matches the words that follow: ten entries of four words, running from (0, 4) to
      // (9, 13).
      add(ranges, {kRangeOfVertices, 40, kStrip, 0, 0, 0});
      for (uint32_t k = 0; k < 10; ++k) add(ranges, {k, k + 4, 0, 0});
      add(vertices, {kStrip, kInput.words[0], 0, 0, ~0u, ~0u, ~0u, ~0u, 4, 0, 0, 0});
      // Four corners in strip order: (0,0), (9,0), (0,9), (9,9). Each vertex is five words, 20
      // bytes, which equals kStride.
      for (uint32_t k = 0; k < 4; ++k)
        add(vertices,
            {std::bit_cast<uint32_t>(k % 2 * 9.0f), std::bit_cast<uint32_t>(k / 2 * 9.0f), 0, 0x3F800000, 0xFFFFFFFF});
    }
    Keep(kBufferRanges, size, commands);
    Keep(kRanges, size, ranges);
    Keep(kVertices, size, vertices);
  }
  Keep(kNone, 0,
       {kPacketDrawables,
        1,
        1,
        kBack,
        kDepth,
        kPacketVertexInput,
        1,
        kInput.words[0],
        0,
        0,
        ~0u,
        ~0u,
        ~0u,
        ~0u,
        kPacketStreams,
        1,
        0,
        kBuffer,
        kStride,
        ~0u});
  Execute(kNone, 1);
  // The state packet is sent just once. With its length at zero, a later Execute of kNone sends a
  // request with no commands.
  packets_[kNone][0].bytes = 0;
}

void ClientCalls::Keep(Packets what, uint32_t size, const std::vector<uint32_t>& words) {
  Packet& packet = packets_[what][size];
  packet.bytes = words.size() * 4;
  packet.memory = host::Process::Current().Allocate(packet.bytes);
  std::memcpy(packet.memory, words.data(), packet.bytes);
}

void ClientCalls::Execute(Packets what, uint32_t records) {
  const Packet& packet = packets_[what][records > 1];
  ring_->write = start_;
  // The board never gets so far as to free a chunk.
  frames_->write = frames_->lastSubmitted = framesStart_;
  ClientExecute request;
  request.context = kContext;
  // The request carries addresses as 32-bit values, so this cast needs a build with 32-bit
  // pointers.
  request.address = reinterpret_cast<uint32_t>(packet.memory);
  request.length = packet.bytes;
  request.mayPresent = request.mayDraw = 1;
  Ask(request);
}

// Covers the window with rectangles - 1 strips, which leave that many pieces between and around
// them: 3 gives strips at 110 to 120 and 130 to 140. The window is touched only when the count
// changes, so repeated calls skip that work.
void ClientCalls::Present(uint32_t rectangles) {
  static uint32_t seen = 1;
  if (seen != rectangles) {
    std::vector<RECTL> covered;
    for (LONG i = 1; i < LONG(rectangles); ++i) covered.push_back({90 + 20 * i, 0, 100 + 20 * i, 768});
    window_.Cover(covered);
    seen = rectangles;
  }
  ring_->write = start_;
  frames_->write = frames_->lastSubmitted = framesStart_;
  ClientPresent request;
  request.flags = kPresentPlain;
  request.window = reinterpret_cast<uint32_t>(window_.Handle());
  request.source = kBack;
  request.destination = kFront;
  request.from = request.to = {0, 0, 0, 220, 100, 1};
  Ask(request);
}

// Goes to DrvEscape directly, so a nonzero status does not abort. Nothing is rewound here, so
// Words still counts from the last Execute or Present.
void ClientCalls::Swap() {
  ClientSwap request;
  request.context = kContext;
  request.resource = kBack;
  request.window = reinterpret_cast<uint32_t>(window_.Handle());
  ClientSwapReply reply = {};
  request.client = client_;
  DrvEscape(desktop_, kEscapeClient, sizeof request, &request, sizeof reply, &reply);
}

uint32_t ClientCalls::Words() const { return ring_->write - start_ + (frames_->write - framesStart_); }

// Stores the ring end once per kick; zero kicks store nothing.
void ClientCalls::Services(uint32_t kicks) const {
  EngGetCurrentThreadId();
  EngGetCurrentProcessId();
  CFpuSaveArea& area = pdev_->fpuArea;
  if (EngSaveFloatingPointState(area.buffer, area.size)) EngRestoreFloatingPointState(area.buffer);
  while (kicks--) KernelStoreRegister(ring_->endRegister, ring_->RingEnd());
}

// Adds the copy of the packet from user memory, always the one-record form, which must fit in the
// 65536 bytes of copy.
void ClientCalls::ExecuteServices(Packets what) const {
  static uint8_t copy[65536];
  Services(0);
  const Packet& packet = packets_[what][0];
  KernelCopyFromUser(copy, packet.memory, packet.bytes);
}

}  // namespace bench

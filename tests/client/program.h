// A program that draws by the board's OpenGL client: it knows escapes, replies and its own memory only.
#pragma once

#include <cstring>
#include <vector>

#include "host/engine/windows.h"
#include "platform/client.h"
#include "tests/session/session.h"

namespace client {

inline constexpr uint32_t kA8R8G8B8 = 21, kD24S8 = 75;
enum Resource : uint32_t { kFront = 1, kBack, kDepth };

class Program {
 public:
  Program(Session& session, const RECTL& area, uint32_t head = 0)
      : window(*session.heads[head]->Surface(), area), head(head), session_(&session) {}
  // On a desktop that several heads show.
  Program(Session& session, const SURFOBJ& desktop, const RECTL& area)
      : window(desktop, area), head(0), session_(&session) {}

  // Answers the status.
  template <class Request>
  uint32_t Ask(Request request, typename Request::Reply* reply = nullptr) {
    typename Request::Reply own = {};
    if (!reply) reply = &own;
    request.client = client;
    EXPECT_EQ(Escape(kEscapeClient, sizeof request, &request, sizeof *reply, reply), 1u);
    return reply->status;
  }
  ULONG Escape(ULONG code, ULONG inputBytes, void* input, ULONG outputBytes, void* output) {
    host::InProcess here(process);
    SURFOBJ* desktop = device ? device->Surface() : session_->heads[head]->Surface();
    return host::Escape(*session_->driver, *desktop, code, inputBytes, input, outputBytes, output);
  }

  void FollowWindow() {
    ClientFollowWindow request;
    request.window = Window();
    uint32_t nothing = 0;
    EXPECT_EQ(Escape(kEscapeFollowWindow, sizeof request, &request, sizeof nothing, &nothing), 1u);
  }
  uint32_t Create() {
    ClientCreate request;
    request.process = process.Id();
    request.aperture = process.Id();
    ClientCreateReply reply = {};
    const uint32_t status = Ask(request, &reply);
    client = reply.client;
    return status;
  }
  uint32_t Make(uint32_t resource, const ClientResourceDescription& description, ClientCreateResourceReply* reply = nullptr) {
    ClientCreateResource request;
    request.description = description;
    request.resource = resource;
    return Ask(request, reply);
  }
  // With the desktop's size and pixels, as programs ask for their buffers.
  uint32_t MakeBuffers(uint32_t width, uint32_t height) {
    for (const auto& [resource, flags, format] : {std::array{uint32_t{kFront}, uint32_t{kResourceFront}, kA8R8G8B8},
                                                  std::array{uint32_t{kBack}, uint32_t{kResourceBack}, kA8R8G8B8},
                                                  std::array{uint32_t{kDepth}, uint32_t{kResourceDepth}, kD24S8}}) {
      const uint32_t status =
          Make(resource, {.flags = flags, .kind = kResourcePlain, .format = format, .width = width, .height = height});
      if (status) return status;
    }
    return 0;
  }
  uint32_t MakeContext(uint32_t context = 1) {
    ClientCreateContext request;
    request.window = Window();
    request.target = kBack;
    request.depth = kDepth;
    request.context = context;
    return Ask(request);
  }
  // A program that can draw.
  void Open(uint32_t width = 640, uint32_t height = 480) {
    FollowWindow();
    ASSERT_EQ(Create(), 0u);
    ASSERT_EQ(MakeBuffers(width, height), 0u);
    ASSERT_EQ(MakeContext(), 0u);
  }

  uint32_t Send(const std::vector<uint32_t>& packets, uint32_t context = 1) {
    const auto bytes = static_cast<uint32_t>(packets.size() * 4);
    void* memory = process.Allocate(bytes ? bytes : 4);
    std::memcpy(memory, packets.data(), bytes);
    ClientExecute request;
    request.context = context;
    request.address = reinterpret_cast<uint32_t>(memory);
    request.length = bytes;
    request.mayPresent = request.mayDraw = 1;
    const uint32_t status = Ask(request);
    process.Free(memory);
    return status;
  }
  static std::vector<uint32_t> Clear(uint32_t colour, const RECTL& area) {
    return {kPacketDrawables, 1, 1, kBack, kDepth, kPacketClears, 1, 1, colour, 0, 0, uint32_t(area.left), uint32_t(area.top),
            uint32_t(area.right), uint32_t(area.bottom), 0, 0, 0, 0, 0, 0};
  }
  uint32_t Present(LONG width, LONG height) {
    ClientPresent request;
    request.flags = kPresentPlain;
    request.window = Window();
    request.source = kBack;
    request.destination = kFront;
    request.from = request.to = {0, 0, 0, width, height, 1};
    return Ask(request);
  }

  uint32_t Window() const { return reinterpret_cast<uint32_t>(window.Handle()); }

  host::Process process;
  host::Window window;
  // On one head a program has one client.
  uint32_t head;
  uint32_t client = 0;
  host::Display* device = nullptr;  // in the place of the session's

 private:
  Session* session_;
};

}  // namespace client

// A program that draws by the board's OpenGL client. Of the driver it knows escapes, replies and its own memory only.
//
//   host::GlProgram program(*driver, *display.Surface(), {100, 100, 300, 250});
//   if (program.Open(1024, 768)) return;  // a status
//   program.Send(commands);
//   program.Present(200, 150);
#pragma once

#include "host/client/gl_commands.h"
#include "host/engine/windows.h"

namespace host {

class GlProgram {
 public:
  // Formats and resources of MakeBuffers.
  static constexpr uint32_t kA8R8G8B8 = 21, kD24S8 = 75;
  enum Resource : uint32_t { kFront = 1, kBack, kDepth };

  GlProgram(const Driver& driver, SURFOBJ& desktop, const RECTL& area) : GlProgram(desktop, area) {
    driver_ = &driver;
    desktop_ = &desktop;
  }
  virtual ~GlProgram() = default;

  // Those that answer a number answer a ClientStatus.
  template <class Request>
  uint32_t Ask(Request request, typename Request::Reply* reply = nullptr) {
    typename Request::Reply own = {};
    if (!reply) reply = &own;
    request.client = client;
    return Escape(kEscapeClient, sizeof request, &request, sizeof *reply, reply) == 1 ? reply->status : ~0u;
  }
  virtual ULONG Escape(ULONG code, ULONG inputBytes, void* input, ULONG outputBytes, void* output);

  bool FollowWindow(bool keepsPixels = false);
  uint32_t Create();
  uint32_t Make(uint32_t resource, const ClientResourceDescription& description,
                ClientCreateResourceReply* reply = nullptr);
  // With the desktop's size and pixels, as programs ask for their buffers.
  uint32_t MakeBuffers(uint32_t width, uint32_t height);
  uint32_t MakeContext(uint32_t context = 1, ClientCreateContextReply* reply = nullptr);
  // All of that: it can draw.
  uint32_t Open(uint32_t width, uint32_t height);
  // A texture with these pixels, of 32 bits each.
  uint32_t MakeTexture(uint32_t resource, uint32_t side, const std::vector<uint32_t>& pixels,
                       uint32_t format = kA8R8G8B8);

  uint32_t Send(const std::vector<uint32_t>& packets, uint32_t context = 1);
  uint32_t Send(const GlCommands& commands, uint32_t context = 1) { return Send(commands.Words(), context); }
  uint32_t Present(LONG width, LONG height);

  uint32_t Window() const { return reinterpret_cast<uint32_t>(window.Handle()); }

  Process process;
  host::Window window;
  uint32_t client = 0;
  // Of the process; set at blanks, and when the engine has stored how far it is. Create tells the driver of them.
  HANDLE blankEvent = nullptr, writeEvent = nullptr;

 protected:
  GlProgram(const SURFOBJ& desktop, const RECTL& area) : window(desktop, area) {}

 private:
  const Driver* driver_ = nullptr;
  SURFOBJ* desktop_ = nullptr;
};

}  // namespace host

// A program that draws by the board's OpenGL client, on a session's heads.
#pragma once

#include "host/client/gl_program.h"
#include "tests/session/session.h"

namespace client {

inline constexpr uint32_t kA8R8G8B8 = host::GlProgram::kA8R8G8B8, kD24S8 = host::GlProgram::kD24S8;
inline constexpr uint32_t kFront = host::GlProgram::kFront, kBack = host::GlProgram::kBack,
                          kDepth = host::GlProgram::kDepth;

class Program : public host::GlProgram {
 public:
  Program(Session& session, const RECTL& area, uint32_t head = 0)
      : GlProgram(*session.heads[head]->Surface(), area), head(head), session_(&session) {}
  // On a desktop that several heads show.
  Program(Session& session, const SURFOBJ& desktop, const RECTL& area)
      : GlProgram(desktop, area), head(0), session_(&session) {}

  ULONG Escape(ULONG code, ULONG inputBytes, void* input, ULONG outputBytes, void* output) override {
    const host::InProcess here(process);
    SURFOBJ* desktop = device ? device->Surface() : session_->heads[head]->Surface();
    return host::Escape(*session_->driver, *desktop, code, inputBytes, input, outputBytes, output);
  }

  void Open(uint32_t width = 640, uint32_t height = 480) { ASSERT_EQ(GlProgram::Open(width, height), 0u); }
  // Vertices and commands that the engine reads out of the machine's memory.
  ClientCreateBufferReply MakePages(uint32_t buffer, uint32_t bytes, uint32_t kind = kBufferInPages) {
    ClientCreateBuffer request;
    request.buffer = buffer;
    request.kind = kind;
    request.size = bytes;
    ClientCreateBufferReply pages = {};
    EXPECT_EQ(Ask(request, &pages), 0u);
    return pages;
  }
  static std::vector<uint32_t> Clear(uint32_t colour, const RECTL& area) {
    return host::GlCommands().Drawables(kBack, kDepth).Clear(D3DCLEAR_TARGET, colour, area, 0).Words();
  }

  // On one head a program has one client.
  uint32_t head;
  host::Display* device = nullptr;  // in the place of the session's

 private:
  Session* session_;
};

}  // namespace client

// Calls of an OpenGL program that draws in a window, over and over.
#pragma once

#include <memory>
#include <vector>

#include "driver/core/pdev.h"
#include "host/engine/engine.h"
#include "host/engine/windows.h"
#include "platform/client.h"

namespace bench {

class ClientCalls {
 public:
  // Stays for good. Each call writes its packets here.
  ClientCalls(const host::Driver& driver, const host::Display& display, CPdev* pdev, uint32_t* start);

  enum Packets : uint32_t {
    kNone,
    kBufferRanges,  // commands in its buffer
    kRanges,        // of that buffer's vertices, in one record; each record but the first continues
    kVertices,      // 4 of them with each record, five dwords large
    kPackets
  };
  static constexpr uint32_t kRecords = 11;
  void Execute(Packets what, uint32_t records);
  void Present(uint32_t rectangles);  // 1 or 11
  void Swap();
  // That the last call has written for the board.
  uint32_t Words() const;

  // What the engine's services take of a call.
  void Services(uint32_t kicks) const;
  void ExecuteServices(Packets what) const;  // without kicks

 private:
  template <class Request>
  void Ask(Request& request, typename Request::Reply* reply);
  template <class Request>
  typename Request::Reply Ask(Request request) {
    typename Request::Reply reply = {};
    Ask(request, &reply);
    return reply;
  }

  SURFOBJ* desktop_;
  CPdev* pdev_;
  CPrimaryDmaBuffer* ring_;
  uint32_t* start_;
  CIndirectCmdBuffer* frames_;
  uint32_t* framesStart_;
  uint32_t client_ = 0;
  host::Window window_;
  struct Packet {
    void* memory = nullptr;  // of the program
    uint32_t bytes = 0;
  };
  void Keep(Packets what, uint32_t size, const std::vector<uint32_t>& words);
  Packet packets_[kPackets][2];  // one record, and kRecords
};

}  // namespace bench

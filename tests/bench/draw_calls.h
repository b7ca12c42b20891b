// Calls of a program that draws with Direct3D on a target of its own, over and over.
#pragma once

#include <cstdint>

#include "driver/core/pdev.h"
#include "platform/d3d.h"

namespace bench {

class DrawCalls {
 public:
  static constexpr uint32_t kStates = 20;

  // Stays for good. Each call writes its packets here.
  DrawCalls(CPdev* pdev, uint32_t* start);

  // The same render states as before, or other ones.
  void SetStates(bool changes);
  // A part of 32 x 32 pixels.
  void Clear(bool hasDepth);
  // What the engine's services take of a call.
  void Services();

 private:
  struct Surface {
    DD_SURFACE_GLOBAL global = {};
    DD_SURFACE_MORE more = {};
    DD_SURFACE_LOCAL local = {};
  };
  void Create(Surface* surface, DWORD caps, const DDPIXELFORMAT& format, DWORD handle);
  void Send(void* commands, uint32_t bytes);

  CPrimaryDmaBuffer* ring_;
  uint32_t* start_;
  DD_DIRECTDRAW_GLOBAL directDraw_ = {};
  DD_DIRECTDRAW_LOCAL program_ = {&directDraw_};
  Surface target_, depth_, commands_;
  ULONG context_ = 0;
  uint32_t calls_ = 0;
};

}  // namespace bench

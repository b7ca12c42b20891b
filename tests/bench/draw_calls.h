// Calls of a program that draws with Direct3D on a target of its own, over and over.
#pragma once

#include <cstdint>

#include "driver/core/pdev.h"
#include "host/engine/d3d_commands.h"

namespace bench {

// Direct3D knows a program's surface from then on.
void Announce(DD_DIRECTDRAW_LOCAL* program, DD_SURFACE_LOCAL* surface, DD_SURFACE_MORE* more);

class DrawCalls {
 public:
  static constexpr uint32_t kStates = 20;

  // Stays for good. Each call writes its packets here.
  DrawCalls(CPdev* pdev, uint32_t* start);

  // The same render states as before, or other ones.
  void SetStates(bool changes);
  // A part of 32 x 32 pixels.
  void Clear(bool hasDepth);
  // What comes between two draws of a call. Draws are triangles from a buffer, unless they say otherwise.
  enum Between : uint32_t {
    kNothing,
    kOtherStart,
    kIndices,    // 99 of 16 bits, in the machine's memory
    kOwnMemory,  // 30 vertices of eight dwords, which the program has
    kTexture,
    kWorld,
    kConstants,  // 20, of a vertex shader
    kObject,     // another texture, three blend states, a world matrix, other buffers, 99 indices
    kMaterial,   // the same with textures of two formats and five sampler states
    kStrip,      // a list, then a strip
    kCulling,
    kViewport,
    kOperation,      // of a texture stage
    kSecondTexture,  // switched on or off
    kStateBlock,     // of one state, and no draw
    kBetween
  };
  static constexpr uint32_t kDraws = 11;
  // The same call but for the last ten draws is what to compare with.
  void Draw(Between what, uint32_t draws = kDraws);

  // With a new pixel shader, as long as shaders can be.
  void Shade();
  // Fills a texture of 256 x 256 pixels from one in the machine's memory.
  void FillTexture();
  void FillServices();
  // That the last call has written for the board: packets, and the frames that they refer to.
  uint32_t Words() const;
  // What the engine's services take of a call.
  void Services(uint32_t kicks = 1);  // pieces of work that it hands over

 private:
  struct Surface {
    DD_SURFACE_GLOBAL global = {};
    DD_SURFACE_MORE more = {};
    DD_SURFACE_LOCAL local = {};
  };
  void Create(Surface* surface, DWORD caps, const DDPIXELFORMAT& format, DWORD handle);
  void CreateBuffer(Surface* buffer, bool hasIndices, DWORD handle, const void* data, uint32_t bytes);
  void MakeScene();
  void AddDraw(host::D3dCommands* commands, Between what, uint32_t i) const;
  void Send(const void* commands, uint32_t bytes, const void* vertices = nullptr, uint32_t count = 0);

  CPrimaryDmaBuffer* ring_;
  uint32_t* start_;
  CIndirectCmdBuffer* frames_;
  uint32_t* framesStart_;
  DD_DIRECTDRAW_GLOBAL directDraw_ = {};
  DD_DIRECTDRAW_LOCAL program_ = {&directDraw_};
  Surface target_, depth_, commands_;
  ULONG context_ = 0;
  uint32_t calls_ = 0;
  Surface vertices_[2], indices_[2], textures_[3];
  host::D3dCommands draws_[kBetween][2];  // one draw, and kDraws
};

}  // namespace bench

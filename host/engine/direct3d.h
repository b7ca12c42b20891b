// Direct3D as its runtimes use it, on the surfaces of DirectDraw.
//
//   host::D3dContext context(directDraw, *screen, depth.get());
//   context.Send(host::D3dCommands().Scene(true).Clear(D3DCLEAR_TARGET, 0xFF204060).Scene(false));
#pragma once

#include <memory>
#include <vector>

#include "host/engine/d3d_commands.h"
#include "host/engine/direct_draw.h"

namespace host {

enum class Runtime : DWORD { Seven = 3, Eight = 4, Nine = 5 };  // the interface that each names to drivers

struct BufferWish {
  uint32_t bytes = 0;
  bool hasIndices = false;
  // The machine's memory, whatever the driver offers.
  bool isSystem = false;
  DWORD caps = 0, caps2 = 0;  // beside those of its kind
};

// Vertices or indices. Where the driver refuses, or in system memory, the runtime keeps them itself.
class D3dBuffer {
 public:
  ~D3dBuffer();
  D3dBuffer(const D3dBuffer&) = delete;
  D3dBuffer& operator=(const D3dBuffer&) = delete;

  DWORD Handle() const { return more_.dwSurfaceHandle; }
  uint32_t Bytes() const { return bytes_; }
  bool IsDrivers() const { return !memory_; }
  bool IsLost() const { return !application_; }

  // Null when the driver has no address.
  uint8_t* Lock(DWORD flags = 0);
  void Unlock();
  bool Write(const void* data, uint32_t bytes, uint32_t offset = 0, DWORD flags = 0);
  std::vector<uint8_t> Read();

  DD_SURFACE_LOCAL* Local() { return &local_; }

 private:
  friend class DirectDraw;
  D3dBuffer() = default;
  void Release();

  DirectDraw* application_ = nullptr;
  DD_SURFACE_LOCAL local_ = {};
  DD_SURFACE_GLOBAL global_ = {};
  DD_SURFACE_MORE more_ = {};
  uint32_t bytes_ = 0, locks_ = 0;
  void* memory_ = nullptr;  // the runtime's
  bool isAnnounced_ = false;
};

// The vertices of a call's draws that no stream names.
struct D3dVertices {
  const void* data = nullptr;   // the program's memory, or
  D3dBuffer* buffer = nullptr;  // a buffer
  uint32_t bytes = 0;           // of data
  uint32_t count = 0, offset = 0;
  DWORD format = 0;             // a D3DFVF
  bool isReplaced = false;      // the program writes the next ones at once
};

// What drivers ask about commands that they don't know.
HRESULT DDICALL ParseUnknownCommand(PVOID command, PVOID* resume);

class D3dContext {
 public:
  D3dContext(DirectDraw& application, DrawSurface& target, DrawSurface* depth = nullptr,
             Runtime runtime = Runtime::Nine);
  // Its surfaces, its application and even the device may have gone before.
  ~D3dContext();
  D3dContext(const D3dContext&) = delete;
  D3dContext& operator=(const D3dContext&) = delete;

  HRESULT Created() const { return created_; }
  bool IsOpen() const { return handle_ != 0; }
  bool IsLost() const { return !application_; }
  ULONG Handle() const { return handle_; }
  const Process& Owner() const { return process_; }

  // Draws on another surface from the next call on. A flip does the same: the runtime tells the driver the target's new
  // name by itself.
  void SetTarget(DrawSurface& target, DrawSurface* depth);

  // Sends the commands as one call. What is still being shown can't be drawn on: the runtime tries again.
  HRESULT Send(const D3dCommands& commands, const D3dVertices& vertices = {}, bool waits = true);
  // Of the last call that failed, counted from its first command.
  uint32_t ErrorOffset() const { return errorOffset_; }
  // What the driver has handed back by the last RENDERSTATE command of a call.
  DWORD RenderState(DWORD state) const;

  HRESULT Validate(DWORD& passes);

  // A call that no runtime makes. The context's handle is filled in if there is none.
  DWORD Ask(D3DNTHAL_DRAWPRIMITIVES2DATA& request);

 private:
  friend class DirectDraw;
  friend class DirectDrawDevice;
  friend class DrawSurface;
  friend void EndContexts(const Process& process);
  static constexpr DWORD kStates = 96;
  void Destroy();
  void Fill(DD_SURFACE_GLOBAL& buffer, const void* data, uint32_t bytes, DWORD& offset);

  DirectDraw* application_;
  DirectDrawDevice* device_;
  Process& process_;
  const Runtime runtime_;
  const uint32_t driver_;  // that the context is of
  DWORD(DDICALL* destroy_)(D3DNTHAL_CONTEXTDESTROYDATA*) = nullptr;
  ULONG handle_ = 0;
  HRESULT created_ = DDERR_UNSUPPORTED;
  uint32_t errorOffset_ = 0;
  DrawSurface *target_, *depth_;
  DWORD toldTarget_ = 0, toldDepth_ = 0;
  // The runtime's own buffers.
  DD_SURFACE_GLOBAL commandMemory_ = {}, vertexMemory_ = {};
  DD_SURFACE_MORE more_ = {};
  DD_SURFACE_LOCAL commands_ = {}, vertices_ = {};
  DWORD* states_ = nullptr;
};

}  // namespace host

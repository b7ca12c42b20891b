#include "tests/bench/draw_calls.h"

#include <cstdlib>

#include "driver/core/entries.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ring/command_buffer.h"

namespace bench {

DrawCalls::DrawCalls(CPdev* pdev, uint32_t* start) : ring_(pdev->commandRing), start_(start) {
  DirectXVersion = 0x900;
  directDraw_.dhpdev = HandleOf(pdev);
  Create(&target_, DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE,
         {sizeof(DDPIXELFORMAT), DDPF_RGB, 0, {32}, {0xFF0000}, {0xFF00}, {0xFF}, {0}}, 1);
  Create(&depth_, DDSCAPS_ZBUFFER,
         {sizeof(DDPIXELFORMAT), DDPF_ZBUFFER | DDPF_STENCILBUFFER, 0, {32}, {8}, {0xFFFFFF}, {0xFF000000}, {0}}, 2);
  D3DNTHAL_CONTEXTCREATEDATA create = {&program_, &target_.local, &depth_.local, 1, 5, E_FAIL};
  D3dContextCreate(&create);
  if (create.ddrval != DD_OK) abort();
  context_ = create.dwhContext;
  commands_.local.lpGbl = &commands_.global;
  commands_.local.lpSurfMore = &commands_.more;
}

void DrawCalls::Create(Surface* surface, DWORD caps, const DDPIXELFORMAT& format, DWORD handle) {
  surface->local.lpGbl = &surface->global;
  surface->local.lpSurfMore = &surface->more;
  surface->local.ddsCaps.dwCaps = caps | DDSCAPS_LOCALVIDMEM;
  surface->global.wWidth = surface->global.wHeight = 256;
  surface->global.ddpfSurface = format;
  surface->more.dwSurfaceHandle = handle;
  DDSURFACEDESC description = {};
  description.ddsCaps = surface->local.ddsCaps;
  DD_SURFACE_LOCAL* list[] = {&surface->local};
  DD_CREATESURFACEDATA create = {&directDraw_, &description, list, 1, E_FAIL, nullptr};
  DdCreateSurface(&create);
  DD_CREATESURFACEEXDATA announce = {0, &program_, &surface->local, E_FAIL};
  DdCreateSurfaceEx(&announce);
  if (create.ddRVal != DD_OK || announce.ddRVal != DD_OK) abort();
}

void DrawCalls::Send(void* commands, uint32_t bytes) {
  ring_->write = start_;
  commands_.global.fpVidMem = reinterpret_cast<ULONG>(commands);
  commands_.global.dwLinearSize = bytes;
  D3DNTHAL_DRAWPRIMITIVES2DATA call = {};
  call.dwhContext = context_;
  call.lpDDCommands = &commands_.local;
  call.dwCommandLength = bytes;
  if (D3dDrawPrimitives2(&call) != DDHAL_DRIVER_HANDLED || call.ddrval != DD_OK) abort();
}

void DrawCalls::SetStates(bool changes) {
  // Numbers that the runtimes gave them, each with two values that both mean something.
  static constexpr struct { DWORD state, one, other; } kValues[kStates] = {
      {7, 0, 1}, {14, 0, 1}, {15, 0, 1}, {19, 2, 5}, {20, 1, 6}, {22, 1, 2}, {23, 4, 2}, {24, 0, 8}, {25, 8, 5}, {26, 0, 1},
      {27, 0, 1}, {28, 0, 1}, {29, 0, 1}, {34, 0, 0xFFFFFF}, {52, 0, 1}, {53, 1, 2}, {56, 8, 3}, {57, 0, 1}, {58, 0xFF, 0xF}, {171, 1, 2}};
  static struct Stream {
    D3DHAL_DP2COMMAND header = {D3DDP2OP_RENDERSTATE, 0, {kStates}};
    D3DHAL_DP2RENDERSTATE states[kStates];
  } streams[2];
  if (!calls_)
    for (uint32_t i = 0; i < kStates; ++i) {
      streams[0].states[i] = {kValues[i].state, {kValues[i].one}};
      streams[1].states[i] = {kValues[i].state, {kValues[i].other}};
    }
  if (changes || !calls_) ++calls_;
  Send(&streams[calls_ % 2], sizeof(Stream));
}

void DrawCalls::Clear(bool hasDepth) {
  struct Stream {
    D3DHAL_DP2COMMAND header = {D3DDP2OP_CLEAR, 0, {1}};
    D3DHAL_DP2CLEAR clear = {};
    RECTL part = {10, 20, 42, 52};
  } stream;
  stream.clear = {D3DCLEAR_TARGET | (hasDepth ? D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL : DWORD{0}), 0xFF123456, 0.5f, 0};
  Send(&stream, sizeof(stream));
}

void DrawCalls::Services() {
  EngGetCurrentThreadId();
  KernelStoreRegister(ring_->endRegister, ring_->RingEnd());
}

}  // namespace bench

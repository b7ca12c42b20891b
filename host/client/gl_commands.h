// Packets of an OpenGL program for the driver, written call by call.
//
//   host::GlCommands commands;
//   commands.Drawables(back, depth).Clear(D3DCLEAR_TARGET, 0xFF204060, {0, 0, 100, 80});
//   commands.Render(D3DRS_LIGHTING, 1).Matrix(kGlModelView, turned).Light(0, sun).LightOn(0, true);
//   commands.Vertices(kGlTriangles, kInput, vertices.data(), vertices.size());
//   program.Send(commands);
#pragma once

#include <bit>
#include <cstring>
#include <span>
#include <vector>

#include "platform/client.h"
#include "platform/d3d.h"

namespace host {

enum GlPrimitive : uint32_t {
  kGlPoints,
  kGlLines,
  kGlLineStrip,
  kGlLineLoop,
  kGlTriangles,
  kGlTriangleStrip,
  kGlFan,
  kGlQuads,
  kGlQuadStrip,
  kGlPolygon = 13
};
enum GlMatrix : uint32_t { kGlModelView = 1, kGlProjection = 3, kGlTexture = 16 };
// What a vertex can have. It lies in this order.
enum GlInput : uint32_t {
  kGlPlace3 = 1,
  kGlPlace4 = 2,
  kGlOnScreen = 0x800,
  kGlNormal = 1 << 2,
  kGlColour = 2 << 4,
  kGlHighlight = 2 << 8,
  kGlCoordinates = 2 << 16
};
constexpr ClientVertexInput GlInputOf(uint32_t parts) { return {{parts, 0, 0, ~0u, ~0u, ~0u, ~0u}}; }

class GlCommands {
 public:
  const std::vector<uint32_t>& Words() const { return words_; }

  // The records follow one another.
  template <typename... Parts>
  GlCommands& Packet(uint32_t opcode, uint32_t count, const Parts&... parts) {
    words_.push_back(opcode);
    words_.push_back(count);
    (Put(parts), ...);
    return *this;
  }
  GlCommands& Append(const GlCommands& more) {
    words_.insert(words_.end(), more.words_.begin(), more.words_.end());
    return *this;
  }

  // ---- States

  GlCommands& Render(uint32_t state, uint32_t value) { return Packet(kPacketRenderStates, 1, state, value); }
  GlCommands& RenderFloat(uint32_t state, float value) { return Packet(kPacketRenderStates, 1, state, value); }
  GlCommands& State(ClientState state, uint32_t value) { return Packet(kPacketStates, 1, uint32_t{state}, value); }
  GlCommands& Stage(uint32_t stage, uint32_t state, uint32_t value) {
    return Packet(kPacketStageStates, 1, stage | state << 16, value);
  }
  GlCommands& Sampler(uint32_t stage, ClientSamplerState state, uint32_t value) {
    return Packet(kPacketSamplerStates, 1, stage | state << 16, value);
  }
  GlCommands& Matrix(uint32_t which, const D3DMATRIX& matrix) { return Packet(kPacketTransforms, 1, which, matrix); }
  GlCommands& Material(ClientFace faces, const D3DMATERIAL7& material) {
    return Packet(kPacketMaterials, 1, uint32_t{faces}, material);
  }
  // Places and directions count from the viewer, who looks along -z; a distant light's direction leads to it. A cone's
  // angle is dvPhi, in degrees from its middle.
  GlCommands& Light(uint32_t index, const D3DLIGHT7& light) { return Packet(kPacketLights, 1, index, 2u, light); }
  GlCommands& LightOn(uint32_t index, bool isOn) { return Packet(kPacketLights, 1, index, isOn ? 0u : 1u); }
  // In the window. The scissor cuts until another one is named, whatever Direct3D's states say.
  GlCommands& Viewport(LONG x, LONG y, LONG width, LONG height) {
    return Packet(kPacketViewport, 1, x, y, width, height);
  }
  GlCommands& Scissor(LONG x, LONG y, LONG width, LONG height) {
    return Packet(kPacketScissor, 1, x, y, width, height);
  }

  // ---- What draws

  GlCommands& Drawables(uint32_t target, uint32_t depth) { return Packet(kPacketDrawables, 1, 1u, target, depth); }
  GlCommands& Clear(uint32_t what, uint32_t colour, const RECTL& area, float depth = 1, uint32_t stencil = 0) {
    return Packet(kPacketClears, 1, ClientClear{what, colour, depth, stencil, area, 0, {}, 0});
  }
  // With a fence the context's slot gets its value once they are drawn.
  template <typename Vertex>
  GlCommands& Vertices(GlPrimitive kind, const ClientVertexInput& input, const Vertex* vertices, uint32_t count,
                       uint32_t fence = 0) {
    return Packet(kPacketVertices, 1, ClientVertices{kind, input, count, fence != 0, fence, 0},
                  std::span(vertices, count));
  }

 private:
  template <typename Part>
  void Put(const Part& part) {
    if constexpr (requires { part.data(); part.size(); }) Write(part.data(), part.size() * sizeof(*part.data()));
    else Write(&part, sizeof part);
  }
  void Write(const void* data, size_t bytes) {
    const size_t start = words_.size();
    words_.resize(start + (bytes + 3) / 4);
    if (bytes) std::memcpy(&words_[start], data, bytes);
  }

  std::vector<uint32_t> words_;
};

}  // namespace host

// What a program can do with its client, in an order that works.
#pragma once

#include <functional>

#include "tests/client/program.h"

namespace client {

inline constexpr uint32_t kTexture = 10, kShared = 11, kFilm = 12, kEye = 13, kBytes = 14, kSum = 15, kStream = 1, kIndices = 2, kVideo = 1, kPages = 2, kOwn = 4, kList = 1;
struct Corner { float x, y, z, w; uint32_t colour; };
inline constexpr ClientVertexInput kInput = host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour);
inline constexpr Corner kQuad[] = {{5, 5, 0.5f, 1, 0xFF0000FF}, {45, 5, 0.5f, 1, 0xFF00FF00}, {45, 35, 0.5f, 1, 0xFFFF0000}, {5, 35, 0.5f, 1, ~0u}};
inline constexpr uint32_t kStride = sizeof(Corner);

using Step = std::function<uint32_t()>;
struct Steps : std::vector<std::pair<const char*, Step>> {
  size_t again = 0;  // the first that a program can do again once the mode has changed
  size_t givesBack = 0;  // from here on it only does that
};
// On a desktop of that size. The program outlives them.
inline Steps EverythingOf(Program& program, uint32_t width, uint32_t height) {
  const auto user = [&program](const void* data, uint32_t bytes) {
    void* copy = program.process.Allocate(bytes);
    std::memcpy(copy, data, bytes);
    return reinterpret_cast<uint32_t>(copy);
  };
  const uint32_t vertices = user(kQuad, sizeof kQuad);
  constexpr uint16_t kOrder[] = {0, 1, 2, 3};
  const uint32_t order = user(kOrder, sizeof kOrder);
  constexpr ClientListPart kPart = {0, host::kGlQuads, 0, 4};
  const uint32_t part = user(&kPart, sizeof kPart), pixels = user(std::vector<uint32_t>(400).data(), 1600);
  const auto stream = [&program](uint32_t name, uint32_t address, uint32_t size) {
    ClientCreateStream request;
    request.stream = name;
    request.address = address;
    request.size = size;
    return program.Ask(request);
  };
  const auto buffer = [&program](uint32_t name, uint32_t kind, uint32_t address = 0) {
    ClientCreateBuffer request;
    request.buffer = name;
    request.kind = kind;
    request.size = 80;
    request.address = address;
    return program.Ask(request);
  };
  const auto send = [&program](const host::GlCommands& commands) { return program.Send(commands); };
  const auto range = [send](uint32_t name) {
    return send(host::GlCommands().Packet(kPacketStreams, 1, 0u, name, kStride, ~0u)
                    .Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, host::kGlQuads, 1, name, 0}, ClientRange{0, 4, 0, 4}));
  };
  const auto present = [&program] { return program.Present(50, 40); };
  Steps steps;
  const auto add = [&steps](const char* name, const Step& step) { steps.push_back({name, step}); };
  add("window", [&program] { return program.FollowWindow(true) ? 0u : 1u; });
  add("client", [&program] { return program.Create(); });
  steps.again = steps.size();
  add("buffers", [=, &program] { return program.MakeBuffers(width, height); });
  add("context", [&program] { return program.MakeContext(); });
  add("texture", [&program] { return program.MakeTexture(kTexture, 16, std::vector<uint32_t>(256, 0xFF808080)); });
  add("shared texture", [&program] {
    return program.Make(kShared, {.flags = kResourceMipmapped, .word = 7, .kind = kResourceTexture, .format = client::kA8R8G8B8,
                                  .width = 32, .height = 32, .smallerLevels = 5});
  });
  add("lock", [&program] { ClientLockResource r; r.resource = kShared; r.level = 2; return program.Ask(r); });
  add("stream", [=] { return stream(kStream, vertices, sizeof kQuad); });
  add("indices", [=] { return stream(kIndices, order, sizeof kOrder); });
  add("video buffer", [=] { return buffer(kVideo, kBufferInVideoMemory); });
  add("pages", [=] { return buffer(kPages, kBufferInPages); });
  add("own buffer", [=] { return buffer(kOwn, kBufferOfClient, vertices); });
  add("list", [=, &program] {
    ClientCreateList request;
    request.list = kList;
    request.records = 1;
    request.recordAddress = part;
    request.vertices = 4;
    request.stride = kStride;
    request.vertexAddress = vertices;
    return program.Ask(request);
  });
  add("states", [=] {
    return send(host::GlCommands().Drawables(client::kBack, client::kDepth).Render(D3DRS_CULLMODE, D3DCULL_NONE).Packet(kPacketVertexInput, 1, kInput)
                    .Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0x404040, {0, 0, 50, 40}).Sampler(0, kSamplerTexture, kTexture)
                    .Stage(0, D3DTSS_COLOROP, D3DTOP_MODULATE));
  });
  add("vertices", [=] { return send(host::GlCommands().Vertices(host::kGlQuads, kInput, kQuad, 4, 1)); });
  for (const uint32_t name : {kVideo, kPages, kOwn}) add("draw from a buffer", [=] { return range(name); });
  add("draw by indices", [=] {
    return send(host::GlCommands().Packet(kPacketStreams, 1, 0u, kStream, kStride, 0u)
                    .Packet(kPacketIndexedDraws, 1, ClientIndexedDraw{0, 4, host::kGlQuads, kIndices, 2, 0}));
  });
  add("draw a list", [=] { return send(host::GlCommands().Packet(kPacketLists, 1, kList, 0u)); });
  add("pixel program", [=] {
    ClientPixelProgram description = {};
    description.stageCount = 1;
    description.stages[0].colour = {1, 4, 0, 1, {{16, 0, 0}, {16, 0, 0}, {255, 0, 0}}};
    return send(host::GlCommands().Packet(kPacketCreatePixelShader, 1, 3u, description).State(kStatePixelShader, 3).State(kStatePixelShaderOn, 1)
                    .Vertices(host::kGlQuads, kInput, kQuad, 4).State(kStatePixelShaderOn, 0));
  });
  add("linear buffers", [&program] {
    const ClientResourceDescription description = {.flags = kResourceLinear, .kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 3000, .height = 7};
    const uint32_t status = program.Make(kBytes, description);
    return status ? status : program.Make(kSum, description);
  });
  add("fill", [=] {
    return send(host::GlCommands().Drawables(kSum, 0).Sampler(0, kSamplerTexture, kBytes).Packet(kPacketFills, 1, ClientFill{kSum, 0, 0})
                    .Sampler(0, kSamplerTexture, kTexture).Drawables(client::kBack, client::kDepth));
  });
  add("present", present);
  add("copy", [=, &program] {
    ClientCopyPixels request;
    request.copy.resource = client::kBack;
    request.copy.area = request.copy.bitmap = {0, 0, 20, 20};
    request.copy.address = pixels;
    request.copy.order = kPixelsBgra;
    request.copy.rowLength = 20;
    request.copy.sizeCode = 2;
    return program.Ask(request);
  });
  add("film", [=, &program] {
    return program.Make(kFilm, {.flags = kResourceOverlay, .kind = kResourcePlain, .format = client::kA8R8G8B8, .width = width, .height = height + 2});
  });
  add("second eye", [=, &program] {
    return program.Make(kEye, {.flags = kResourceSecondEye, .kind = kResourcePlain, .format = client::kA8R8G8B8, .width = width, .height = height + 2});
  });
  add("pair", [&program] { ClientSetStereoPair r; r.left = client::kFront; r.right = kEye; return program.Ask(r); });
  add("mirror", [&program] { ClientSetMirror r; r.create = 1; r.window = program.Window(); return program.Ask(r); });
  add("mirrored frame", [&program] { ClientUpdateMirror r; r.resource = client::kBack; r.area = {0, 0, 50, 40}; return program.Ask(r); });
  add("present again", present);
  steps.givesBack = steps.size();
  add("no texture", [&program] { ClientDestroyResource r; r.resource = kTexture; return program.Ask(r); });
  add("no buffer", [&program] { ClientDestroyBuffer r; r.buffer = kVideo; return program.Ask(r); });
  add("no list", [&program] { ClientDestroyList r; r.list = kList; return program.Ask(r); });
  add("no context", [&program] { ClientDestroyContext r; r.context = 1; return program.Ask(r); });
  return steps;
}

}  // namespace client

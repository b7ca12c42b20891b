// What a program can do with its client, in an order that works.
#pragma once

#include <functional>
#include <memory>

#include "tests/client/program.h"

namespace client {

// Streams, buffers, lists and resources are numbered apart from each other: kStream, kVideo and
// kList are all 1 and don't collide, since each goes into requests of its own kind.
inline constexpr uint32_t kTexture = 10, kShared = 11, kFilm = 12, kEye = 13, kBytes = 14, kSum = 15, kScreen = 16,
                          kStream = 1, kIndices = 2, kVideo = 1, kPages = 2, kOwn = 4, kCommands = 77, kList = 1;
// The members must stay in the order that kInput declares, four floats of place and then the
// colour, because the raw bytes are what gets drawn. A corner takes 4 * 4 + 4 = 20 bytes, which is
// kStride, and the four of kQuad take 80.
struct Corner { float x, y, z, w; uint32_t colour; };
inline constexpr ClientVertexInput kInput = host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour);
inline constexpr Corner kQuad[] = {
    {5, 5, 0.5f, 1, 0xFF0000FF}, {45, 5, 0.5f, 1, 0xFF00FF00}, {45, 35, 0.5f, 1, 0xFFFF0000}, {5, 35, 0.5f, 1, ~0u}};
inline constexpr uint32_t kStride = sizeof(Corner);

using Step = std::function<uint32_t()>;
// The steps are meant to run from front to back, as later ones use what earlier ones have made.
// Each returns 0 when it succeeds. Names don't identify a step: "window" and "no buffer" occur
// twice, "draw from a buffer" three times.
struct Steps : std::vector<std::pair<const char*, Step>> {
  size_t again = 0;  // the first that a program can do again once the mode has changed
  size_t givesBack = 0;  // from here on it only does that
};
// On a desktop of that size. The program outlives them.
inline Steps EverythingOf(Program& program, uint32_t width, uint32_t height) {
  // Requests hold addresses as 32-bit numbers, so the data is copied into the program's memory and
  // named by its address there. This happens while the list is built, not when a step runs; a step
  // that is done again finds the same memory, and nothing here frees it.
  const auto user = [&program](const void* data, uint32_t bytes) {
    void* copy = program.process.Allocate(bytes);
    std::memcpy(copy, data, bytes);
    return reinterpret_cast<uint32_t>(copy);
  };
  const uint32_t vertices = user(kQuad, sizeof kQuad);
  constexpr uint16_t kOrder[] = {0, 1, 2, 3};
  const uint32_t order = user(kOrder, sizeof kOrder);
  constexpr ClientListPart kPart = {0, host::kGlQuads, 0, 4};
  // 400 pixels of 4 bytes make 1600 bytes, just enough for the squares of 20 by 20 that the steps
  // below upload, read and copy. A larger square needs a larger block.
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
  // Draws the four corners in the named buffer as one quad. The last word of the streams packet is
  // ~0u for a buffer, where the draws from kStream give 0, and the draw itself names the buffer
  // again.
  const auto range = [send](uint32_t name) {
    return send(host::GlCommands()
                    .Packet(kPacketStreams, 1, 0u, name, kStride, ~0u)
                    .Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, host::kGlQuads, 1, name, 0},
                            ClientRange{0, 4, 0, 4}));
  };
  const auto present = [&program] { return program.Present(50, 40); };
  Steps steps;
  const auto add = [&steps](const char* name, const Step& step) { steps.push_back({name, step}); };
  add("window", [&program] { return program.FollowWindow(true) ? 0u : 1u; });
  add("client", [&program] { return program.Create(); });
  steps.again = steps.size();
  // Steps run after this function has returned, so they hold width, height, addresses and helpers
  // by value. Only the program is held by reference, also inside the helpers.
  add("buffers", [=, &program] { return program.MakeBuffers(width, height); });
  add("context", [&program] { return program.MakeContext(); });
  add("texture", [&program] { return program.MakeTexture(kTexture, 16, std::vector<uint32_t>(256, 0xFF808080)); });
  // The number is known only once the step below has run, while the last step of the list needs
  // it. Both lambdas hold copies of this pointer and so see the same value, which is 0 until then.
  const auto shared = std::make_shared<uint32_t>();  // its number
  add("shared texture", [=, &program] {
    ClientCreateResourceReply reply = {};
    // The smaller levels of a texture of 32 by 32 are 16, 8, 4, 2 and 1 wide, which makes five.
    const uint32_t status = program.Make(kShared,
                                         {.flags = kResourceMipmapped,
                                          .word = 7,
                                          .kind = kResourceTexture,
                                          .format = client::kA8R8G8B8,
                                          .width = 32,
                                          .height = 32,
                                          .smallerLevels = 5},
                                         &reply);
    *shared = reply.identity;
    return status;
  });
  // This lock is held until the step "questions" unlocks kShared.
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
  // The range and index draws below give neither targets nor a vertex layout of their own, so they
  // need what is set here. Without culling it doesn't matter which way round the quad's corners
  // go.
  add("states", [=] {
    return send(host::GlCommands()
                    .Drawables(client::kBack, client::kDepth)
                    .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                    .Packet(kPacketVertexInput, 1, kInput)
                    .Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0x404040, {0, 0, 50, 40})
                    .Sampler(0, kSamplerTexture, kTexture)
                    .Stage(0, D3DTSS_COLOROP, D3DTOP_MODULATE));
  });
  add("vertices", [=] { return send(host::GlCommands().Vertices(host::kGlQuads, kInput, kQuad, 4, 1)); });
  for (const uint32_t name : {kVideo, kPages, kOwn}) add("draw from a buffer", [=] { return range(name); });
  add("draw by indices", [=] {
    return send(host::GlCommands().Packet(kPacketStreams, 1, 0u, kStream, kStride, 0u)
                    .Packet(kPacketIndexedDraws, 1, ClientIndexedDraw{0, 4, host::kGlQuads, kIndices, 2, 0}));
  });
  add("draw a list", [=] { return send(host::GlCommands().Packet(kPacketLists, 1, kList, 0u)); });
  // Program 3 is created, used for one quad and switched off again, so that later draws aren't
  // affected. It stays until "pixel constants" deletes it, which lets the list be run a second
  // time.
  add("pixel program", [=] {
    CombinerProgramDesc description = {};
    description.stageCount = 1;
    description.stages[0].colour = {1, 4, 0, 1, {{16, 0, 0}, {16, 0, 0}, {255, 0, 0}}};
    return send(host::GlCommands()
                    .Packet(kPacketCreatePixelShader, 1, 3u, description)
                    .State(kStatePixelShader, 3)
                    .State(kStatePixelShaderOn, 1)
                    .Vertices(host::kGlQuads, kInput, kQuad, 4)
                    .State(kStatePixelShaderOn, 0));
  });
  add("linear buffers", [&program] {
    const ClientResourceDescription description = {
        .flags = kResourceLinear, .kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 3000, .height = 7};
    const uint32_t status = program.Make(kBytes, description);
    return status ? status : program.Make(kSum, description);
  });
  // kSum is the target and kBytes the texture while the fill runs. Both are put back afterwards,
  // because later steps draw to the back buffer with kTexture.
  add("fill", [=] {
    return send(host::GlCommands()
                    .Drawables(kSum, 0)
                    .Sampler(0, kSamplerTexture, kBytes)
                    .Packet(kPacketFills, 1, ClientFill{kSum, 0, 0})
                    .Sampler(0, kSamplerTexture, kTexture)
                    .Drawables(client::kBack, client::kDepth));
  });
  // What a program writes for the engine is its own affair, but others may run it from elsewhere: any part of this does
  // nothing.
  add("commands", [=, &program] {
    constexpr uint32_t kNothing = 1u << 24, kSize = 256;
    ClientCreateBuffer request;
    request.client = program.client;
    request.buffer = kCommands;
    request.kind = kBufferInPages;
    request.size = kSize;
    request.choice = 1;
    ClientCreateBufferReply reply = {};
    // The qualified name picks Program's own Escape even where a derived class overrides it. Other
    // steps leave the client's number to Ask; here it is filled in by hand.
    program.Program::Escape(kEscapeClient, sizeof request, &request, sizeof reply, &reply);
    if (reply.status) return reply.status;
    // The reply's size decides how much is filled, not kSize, so that no word of the buffer stays
    // unset. This has to be done before the ranges below are sent, as the engine runs what it
    // finds there.
    for (uint32_t i = 0; i < reply.size / 4; ++i) reinterpret_cast<uint32_t*>(reply.address)[i] = kNothing;
    // One range is the whole of 256 bytes; the other begins 64 bytes later, at word 16, and runs
    // to the same end. It can begin in the middle since all words are the same.
    const uint32_t start = reply.deviceAddress, end = start + kSize;
    return send(host::GlCommands().Packet(kPacketStreams, 1, 0u, kCommands, kStride, ~0u)
                    .Packet(kPacketBufferRanges, 2, ClientBufferRange{host::kGlQuads, start, end, 0, 0, 0},
                            ClientBufferRange{host::kGlQuads, start + 64, end, 0, 0, 0})
                    .Packet(kPacketOffsetRanges, 1, ClientOffsetRange{host::kGlQuads, start, end | 1, 0, 0, 0, 0, 0}));
  });
  add("lights", [=] {
    struct Lit { float x, y, z, nx, ny, nz; };
    constexpr Lit kLit[] = {
        {-1, -1, 0.5f, 0, 0, 1}, {1, -1, 0.5f, 0, 0, 1}, {1, 1, 0.5f, 0, 0, 1}, {-1, 1, 0.5f, 0, 0, 1}};
    constexpr D3DMATRIX kSame = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    // The plane gives z + 1, which is 1.5 at the corners' depth of 0.5, so switching it on cuts
    // nothing off.
    constexpr float kHalf[4] = {0.5f, 0.5f, 0.5f, 1}, kPlane[4] = {0, 0, 1, 1}, kWhole[2] = {0, 1}, kFactor[2] = {1, 0};
    D3DLIGHT7 sun = {};
    sun.dltType = D3DLIGHT_DIRECTIONAL;
    sun.dcvDiffuse = {1, 1, 1, 1};
    sun.dvDirection = {0, 0, 1};
    D3DMATERIAL7 material = {};
    material.diffuse = {1, 0.5f, 0, 1};
    // With every matrix the identity, the corners from -1 to 1 span the whole viewport, and the
    // scissor leaves 5 to 45 across and 5 to 35 down. The light, lighting and the clip plane are
    // switched off at the end, so that later draws aren't changed.
    return send(host::GlCommands()
                    .Packet(kPacketNothing, 1, 0u, 0u)
                    .Matrix(host::kGlModelView, kSame)
                    .Matrix(2, kSame)
                    .Matrix(host::kGlProjection, kSame)
                    .Packet(kPacketDoubledTransforms, 1, uint32_t{host::kGlProjection}, kSame)
                    .Viewport(0, 0, 50, 40)
                    .Scissor(5, 5, 40, 30)
                    .Packet(kPacketDepthRange, 1, kWhole)
                    .Packet(kPacketDepthScale, 1, kFactor)
                    .Render(D3DRS_LIGHTING, 1)
                    .Light(0, sun)
                    .LightOn(0, true)
                    .Material(kFaceBoth, material)
                    .Packet(kPacketAmbient, 1, kHalf)
                    .Packet(kPacketColourMaterial, 1, ClientColourMaterial{0, 0})
                    .Packet(kPacketClipPlanes, 1, 0u, kPlane)
                    .Render(D3DRS_CLIPPLANEENABLE, 1)
                    .Packet(kPacketBlendColour, 1, kHalf)
                    .Packet(kPacketColourKeys, 1, kTexture, 0xFF00FFu)
                    .Vertices(host::kGlQuads, host::GlInputOf(host::kGlPlace3 | host::kGlNormal), kLit, 4)
                    .LightOn(0, false)
                    .Render(D3DRS_LIGHTING, 0)
                    .Render(D3DRS_CLIPPLANEENABLE, 0));
  });
  // Place and colour go on as they are.
  constexpr uint32_t kShader = 0x31;
  constexpr uint32_t kTokens[] = {kShader, 16, 32, 0x20000000, 0x40030000, 0x40040005, 0xFFFFFFFF,
                                  0xFFFE0101, 1, 0xC00F0000, 0x90E40000, 1, 0xD00F0000, 0x90E40005, 0xFFFF};
  // The tokens go to the client in two ways: the request takes them by this address, and the
  // packet that binds the shader carries them itself. Both begin with kShader, the handle that the
  // other packets use.
  const uint32_t shader = user(kTokens, sizeof kTokens);
  add("vertex shader", [=, &program] {
    ClientCreateShader request;
    request.context = 1;
    request.address = shader;
    if (const uint32_t status = program.Ask(request)) return status;
    constexpr float kConstants[4] = {1, 2, 3, 4};
    // The handle's state is switched off and the shader deleted in the same batch, so the next
    // draws go without it and the step can create kShader anew when it is repeated.
    return send(host::GlCommands()
                    .Packet(kPacketSetShader, 1, kShader)
                    .State(kStateShaderByHandle, 1)
                    .Packet(kPacketBindShader, 1, kTokens)
                    .Packet(kPacketConstants, 1, 5u, 1u, kConstants)
                    .Packet(kPacketStreams, 1, 0u, kStream, kStride, 0u)
                    .Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, host::kGlQuads, 0, 0, 0},
                            ClientRange{0, 4, 0, 4})
                    .State(kStateShaderByHandle, 0)
                    .Packet(kPacketDeleteShader, 1, kShader));
  });
  add("pixel constants", [=] {
    constexpr float kFour[4] = {0.5f, 0.5f, 0.5f, 0.5f};
    return send(host::GlCommands()
                    .Packet(kPacketPixelProgram, 1, CombinerProgramDesc{})
                    .Packet(kPacketStageConstants, 1, 0u, 0u, kFour)
                    .Packet(kPacketBumpMatrix, 1, 0u, kFour)
                    .Packet(kPacketDeletePixelShader, 1, 3u));
  });
  add("pixels in packets", [=] {
    ClientTextureUpload upload = {};
    upload.buffer = ~0u;
    upload.source = client::kBack;
    upload.destination = kTexture;
    ClientPixelCopy copy;
    copy.resource = client::kBack;
    copy.area = copy.bitmap = {0, 0, 20, 20};
    copy.address = pixels;
    copy.order = kPixelsRgba;
    copy.rowLength = 20;
    copy.isUpload = 1;
    copy.sizeCode = 2;
    return send(host::GlCommands()
                    .Packet(kPacketUploads, 1, upload)
                    .Packet(kPacketCopyPixels, 1, copy)
                    .Packet(kPacketUploadStream, 1, kStream, uint32_t{sizeof kQuad}, kQuad)
                    .Packet(kPacketSelectContext, 1, 0u));
  });
  add("stream's contents", [=, &program] {
    ClientUploadStream request;
    request.stream = kStream;
    request.size = sizeof kQuad;
    request.address = vertices;
    return program.Ask(request);
  });
  add("read", [=, &program] {
    ClientReadPixels request;
    request.resource = client::kBack;
    request.right = request.bottom = 20;
    request.pitch = 80;
    request.rowStep = 1;
    request.address = pixels;
    return program.Ask(request);
  });
  add("window", [&program] {
    ClientSetContextWindow r;
    r.context = 1;
    r.window = program.Window();
    return program.Ask(r);
  });
  add("questions", [&program] {
    ClientQueryBusy busy;
    ClientWaitResource wait;
    ClientUpdateResource update;
    ClientUnlockResource unlock;
    busy.resource = wait.resource = update.resource = kTexture;
    unlock.resource = kShared;
    // The plain | sends every request whatever the others return, and gives 0 only if all of them
    // do. Another result may mix the bits of several statuses. The language doesn't fix the order
    // of these calls, so none may depend on another.
    return program.Ask(ClientQueryState()) | program.Ask(ClientGetConfig()) | program.Ask(busy) | program.Ask(wait) |
           program.Ask(update) | program.Ask(unlock) | program.Ask(ClientQueryPair()) |
           program.Ask(ClientEventSource256()) | program.Ask(ClientWaitIdle()) |
           program.Ask(ClientQueryResolveFrags()) | program.Ask(ClientQueryHead());
  });
  add("flip", [=, &program] {
    const uint32_t status =
        program.Make(kScreen, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = width, .height = height});
    if (status) return status;
    ClientFlipResource request;
    request.resource = kScreen;
    return program.Ask(request);
  });
  add("desktop", [&program] { ClientDestroyResource r; r.resource = kScreen; return program.Ask(r); });
  add("present", present);
  add("frame", [&program] {
    ClientSwap r;
    r.context = 1;
    r.resource = client::kBack;
    r.window = program.Window();
    return program.Ask(r);
  });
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
    return program.Make(kFilm, {.flags = kResourceOverlay,
                                .kind = kResourcePlain,
                                .format = client::kA8R8G8B8,
                                .width = width,
                                .height = height + 2});
  });
  add("second eye", [=, &program] {
    return program.Make(kEye, {.flags = kResourceSecondEye,
                               .kind = kResourcePlain,
                               .format = client::kA8R8G8B8,
                               .width = width,
                               .height = height + 2});
  });
  add("pair", [&program] { ClientSetStereoPair r; r.left = client::kFront; r.right = kEye; return program.Ask(r); });
  add("mirror", [&program] { ClientSetMirror r; r.create = 1; r.window = program.Window(); return program.Ask(r); });
  add("mirrored frame", [&program] {
    ClientUpdateMirror r;
    r.resource = client::kBack;
    r.area = {0, 0, 50, 40};
    return program.Ask(r);
  });
  // The same frame once more, now with a film, a pair and a mirror in place.
  add("present again", present);
  steps.givesBack = steps.size();
  // Not everything is given back: kFilm, kEye, kShared, kIndices, kPages and kOwn, among others,
  // still exist when the list ends, so the end of the client has to cope with them.
  add("no pair", [&program] { return program.Ask(ClientStopPair()); });
  add("no stream", [&program] { ClientDestroyStream r; r.stream = kStream; return program.Ask(r); });
  add("no texture", [&program] { ClientDestroyResource r; r.resource = kTexture; return program.Ask(r); });
  for (const uint32_t name : {kVideo, kCommands})
    add("no buffer", [=, &program] {
      ClientDestroyBuffer r;
      r.buffer = name;
      return program.Ask(r);
    });
  add("no list", [&program] { ClientDestroyList r; r.list = kList; return program.Ask(r); });
  add("no context", [&program] { ClientDestroyContext r; r.context = 1; return program.Ask(r); });
  // The number is read when the step runs, not when the list is built; captured as a plain number
  // it would be 0.
  add("shared list", [=, &program] { ClientResourceList r; r.identity = *shared; return program.Ask(r); });
  return steps;
}

}  // namespace client

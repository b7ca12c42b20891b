// Packets that set something for the draws behind them. Numbers are Direct3D's unless a comment says otherwise.
#include <algorithm>

#include "driver/d3d/client/commands.h"
#include "driver/d3d/client/vertex_memory.h"
#include "driver/d3d/commands.h"

namespace {

// Of the client's own states.
enum ClientState : uint32_t {
  kSingleColour = 1,
  kFaceMode = 2,
  kNormalise = 4,
  kFaces = 5,
  kSourceBlend = 9,
  kSourceBlendAlpha,
  kDestinationBlend,
  kDestinationBlendAlpha,
  kLinePattern = 13,
  kShaderByHandle = 18,
  kPixelProgram = 19,
  kPixelShader = 20,
  kSlopeBias = 21,
  kDepthBias = 22,
  kPointOffset = 23,
  kEdgeOffset,
  kSolidOffset,
  kFogTable = 26,
  kPointSize = 27,
};

template <class T>
void Set(T* field, const T& value, uint32_t* dirty, uint32_t bits) {
  if (!__builtin_memcmp(field, &value, sizeof value)) return;
  *field = value;
  *dirty |= bits;
}

// FALSE: nobody draws like that yet.
BOOL SetClientState(CD3dRenderState* state, uint32_t which, uint32_t value) {
  VertexState& vertex = state->vertex;
  ColourOutputState& colour = state->colour;
  const bool isOn = value != 0;
  switch (which) {
    case kSingleColour:
    case kFaceMode:
    case kFaces:
    case kLinePattern:
    case kPixelProgram: return !isOn;
    case kPixelShader: return value == 0 || value == ~0u;
    case kNormalise:
      if (vertex.flags.clientNormalise != isOn) vertex.dirty |= kVertexNormalise;
      vertex.flags.clientNormalise = isOn;
      break;
    case kSourceBlend: Set(&colour.sourceBlend, value, &colour.dirty, kColourBlend); break;
    case kSourceBlendAlpha: Set(&colour.sourceBlendAlpha, value, &colour.dirty, kColourBlend); break;
    case kDestinationBlend: Set(&colour.destinationBlend, value, &colour.dirty, kColourBlend); break;
    case kDestinationBlendAlpha: Set(&colour.destinationBlendAlpha, value, &colour.dirty, kColourBlend); break;
    case kShaderByHandle:
      if (vertex.clientFlags.shaderByHandle != isOn) vertex.dirty |= kVertexFunction | kVertexDeclaration;
      vertex.clientFlags.shaderByHandle = isOn;
      break;
    case kSlopeBias: Set(&vertex.slopeBias, __builtin_bit_cast(float, value), &vertex.dirty, kVertexDepthBias); break;
    case kDepthBias: Set(&vertex.depthBias, __builtin_bit_cast(float, value), &vertex.dirty, kVertexDepthBias); break;
    case kPointOffset:
    case kEdgeOffset:
    case kSolidOffset:
      if (which == kPointOffset) vertex.flags.pointOffset = isOn;
      else if (which == kEdgeOffset) vertex.flags.edgeOffset = isOn;
      else vertex.flags.solidOffset = isOn;
      vertex.dirty |= kVertexDepthBias;
      break;
    case kFogTable: Set(&state->fog.clientTableMode, value, &state->fog.dirty, kFogParameters); break;
    case kPointSize: Set(&vertex.pointSize, __builtin_bit_cast(float, value), &vertex.dirty, kVertexPoints); break;
  }
  return TRUE;
}

void SetTexture(const ClientRun& run, uint32_t stage, uint32_t handle) {
  const ClientResource* resource = ClientFind(run.context->client->resources, handle);
  D3dSetTexture(run.State(), stage, resource && resource->view && !resource->IsTarget() ? resource->view->handle : 0);
}

}  // namespace

uint32_t PacketStates(ClientRun& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t which = run.reader.Word(), value = run.reader.Word();
    if (!SetClientState(run.State(), which, value)) return kClientUnknownPacket;
  }
  return kClientDone;
}

uint32_t PacketSamplerStates(ClientRun& run, uint32_t count) {
  constexpr uint32_t kTexture = 14;
  for (; count; --count) {
    const uint32_t word = run.reader.Word(), value = run.reader.Word();
    // NOT DONE: the others. Stage states say the same.
    if (word >> 16 != kTexture) return kClientUnknownPacket;
    if ((word & 0xFFFF) >= kTextureStages) continue;
    if (value && !ClientFind(run.context->client->resources, value)) return kClientDone;
    SetTexture(run, word & 0xFFFF, value);
  }
  return kClientDone;
}

uint32_t PacketRenderStates(ClientRun& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t which = run.reader.Word(), value = run.reader.Word();
    // Its textures have their own numbers.
    if (which == D3DRENDERSTATE_TEXTUREHANDLE) SetTexture(run, 0, value);
    else D3dSetRenderState(run.State(), which, value);
  }
  return kClientDone;
}

uint32_t PacketStageStates(ClientRun& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t word = run.reader.Word(), value = run.reader.Word();
    const uint32_t stage = word & 0xFFFF, which = word >> 16;
    if (stage >= kTextureStages) continue;
    if (which == D3DTSS_TEXTUREMAP) SetTexture(run, stage, value);
    else D3dSetTextureStageState(run.State(), stage, which, value);
  }
  return kClientDone;
}

uint32_t PacketVertexInput(ClientRun& run, uint32_t count) {
  if (count) D3dSetVertexInput(run.State(), run.reader.Read<ClientVertexInput>());
  return kClientDone;
}

// ---- Rectangles, in the window -----------------------------------------------------------------------------------------

uint32_t PacketRectangles(ClientRun& run, uint32_t count) {
  for (; count; --count) CtxSetRectList(run.State(), run.reader.Read<ContextRect>());
  return kClientDone;
}

uint32_t PacketScissors(ClientRun& run, uint32_t count) {
  for (; count; --count) CtxSetScissorRects(run.State(), run.reader.Read<ContextRect>());
  return kClientDone;
}

uint32_t PacketDepthRange(ClientRun& run, uint32_t count) {
  if (!count) return kClientDone;
  run.reader.Skip((count - 1) * 8);
  const float least = run.reader.Read<float>();
  D3dSetDepthRange(run.State(), least, run.reader.Read<float>());
  return kClientDone;
}

// ---- Vertices ----------------------------------------------------------------------------------------------------------

// For column vectors, as the context has them.
uint32_t PacketTransforms(ClientRun& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t which = run.reader.Word();
    D3dSetStoredTransform(run.State(), which, run.reader.Read<Mat4>());
  }
  return kClientDone;
}

uint32_t PacketLights(ClientRun& run, uint32_t count) {
  enum Operation : uint32_t { kEnable, kDisable, kSetData };
  for (; count; --count) {
    if (!run.reader.Has(8)) return kClientUnknownPacket;
    const uint32_t index = run.reader.Word(), operation = run.reader.Word();
    if (operation == kEnable || operation == kDisable) D3dLightEnable(run.State(), index, operation == kEnable);
    if (operation != kSetData) continue;
    if (!run.reader.Has(sizeof(Light))) return kClientUnknownPacket;
    D3dSetClientLight(run.State(), index, run.reader.Read<Light>());
  }
  return kClientDone;
}

uint32_t PacketMaterials(ClientRun& run, uint32_t count) {
  enum Faces : uint32_t { kFront = 1, kBoth = 3 };  // backs are lit like fronts
  for (; count; --count) {
    const uint32_t faces = run.reader.Word();
    Material material = run.reader.Read<Material>();
    run.reader.Copy(&material.specular.w, sizeof material.specular.w);
    if (faces == kFront || faces == kBoth) D3dSetMaterial(run.State(), material);
  }
  return kClientDone;
}

uint32_t PacketAmbient(ClientRun& run, uint32_t count) {
  VertexState& vertex = run.State()->vertex;
  for (; count; --count) Set(&vertex.ambient, run.reader.Read<Vec4>(), &vertex.dirty, kVertexAmbient);
  return kClientDone;
}

uint32_t PacketBlendColour(ClientRun& run, uint32_t count) {
  ColourOutputState& colour = run.State()->colour;
  for (; count; --count) Set(&colour.blendConstant, run.reader.Read<Vec4>(), &colour.dirty, kColourBlendConstant);
  return kClientDone;
}

// ---- As Direct3D's commands have them ----------------------------------------------------------------------------------

namespace {

uint32_t RunCommand(ClientRun& run, uint32_t count, CommandHandler command) {
  CommandRun same(run.context->current, nullptr);
  same.recording = nullptr;
  same.reader = run.reader;
  const HRESULT answer = command(same, count);
  run.reader = same.reader;
  return answer ? kClientUnknownPacket : kClientDone;
}

}  // namespace

uint32_t PacketClipPlanes(ClientRun& run, uint32_t count) { return RunCommand(run, count, CmdSetClipPlane); }
uint32_t PacketDeleteShader(ClientRun& run, uint32_t count) { return RunCommand(run, count, CmdDeleteVertexShader); }
uint32_t PacketSetShader(ClientRun& run, uint32_t count) { return RunCommand(run, std::min(count, 1u), CmdSetVertexShader); }
uint32_t PacketConstants(ClientRun& run, uint32_t count) { return RunCommand(run, count, CmdSetVertexShaderConst); }

// ---- The context, and its streams --------------------------------------------------------------------------------------

uint32_t PacketSelectContext(ClientRun& run, uint32_t count) {
  CClientContext* context = run.context;
  if (!count) return kClientDone;
  run.reader.Skip((count - 1) * 4);
  const uint32_t key = run.reader.Word();
  const uint32_t chosen = key == context->keys[0] ? 0 : 1;
  if (key != context->keys[chosen] || context->contexts[chosen] == context->current) return kClientDone;
  FinishClientDraws(&run);
  context->current = context->contexts[chosen];
  return kClientDone;
}

uint32_t PacketStreams(ClientRun& run, uint32_t count) {
  CClientContext* context = run.context;
  struct Record { uint32_t stream, handle, stride, offset; };
  constexpr uint32_t kOfBuffer = ~0u, kNoStride = ~0u;
  context->vertexBuffer = context->indexBuffer = nullptr;
  for (; count; --count) {
    const auto record = run.reader.Read<Record>();
    if (record.stream >= kVertexStreams) continue;
    VertexSource source;
    source.stride = record.stride == kNoStride ? 0 : record.stride;
    if (record.offset == kOfBuffer) {
      CClientBuffer* buffer = ClientFind(context->client->buffers, record.handle);
      if (!buffer || !buffer->userAddress) continue;
      context->vertexBuffer = buffer;
      context->indexBuffer = ClientFind(context->client->buffers, record.handle + 1);
      source.kind = kSourceClient;
      source.address = buffer->IsClients() ? buffer->userAddress : reinterpret_cast<uint32_t>(buffer->Memory());
      source.engineAddress = buffer->IsClients() ? 0 : buffer->deviceAddress;
      source.size = buffer->size;
    } else {
      const CClientStream* stream = ClientFind(context->client->streams, record.handle);
      if (!stream || !stream->view) continue;
      source.kind = kSourceBuffer;
      source.address = stream->view->handle;
      source.offset = record.offset;
    }
    context->stride = source.stride;
    CtxSetStreamSource(run.State(), record.stream, source);
  }
  return kClientDone;
}

// The first record alone, with its data.
uint32_t PacketUploadStream(ClientRun& run, uint32_t count) {
  if (!count) return kClientDone;
  if (!run.reader.Has(8)) return kClientUnknownPacket;
  CClientStream* stream = ClientFind(run.context->client->streams, run.reader.Word());
  const uint32_t size = run.reader.Word();
  const uint64_t others = uint64_t{count - 1} * 8;
  if (!run.reader.Has(size + others)) return kClientUnknownPacket;
  if (stream && stream->buffer && !ClientUpload(stream, run.reader.Position(), size)) return kClientUploadFailed;
  run.reader.Skip(static_cast<uint32_t>(size + others));
  return kClientDone;
}

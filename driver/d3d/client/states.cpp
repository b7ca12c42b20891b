// Packets that set something for the draws behind them. Numbers are Direct3D's unless a comment says otherwise.
#include <algorithm>
#include <iterator>

#include "driver/d3d/client/commands.h"
#include "driver/d3d/client/vertex_memory.h"
#include "driver/d3d/client/windows.h"
#include "driver/d3d/commands.h"
#include "driver/d3d/pixel/shader_manager.h"
#include "driver/d3d/vertex_pipeline.h"
#include "driver/d3dbackend/pipeline_state.h"
#include "driver/draw2d/rectangle3d.h"

namespace {

template <class T>
void Set(T* field, const T& value, uint32_t* dirty, uint32_t bits) {
  if (!__builtin_memcmp(field, &value, sizeof value)) return;
  *field = value;
  *dirty |= bits;
}

template <class Bit>
void SetFlags(CD3dRenderState* state, Bit set, uint32_t dirty) {
  const ClientVertexFlags old = state->vertex.clientFlags;
  set(&state->vertex.clientFlags);
  if (__builtin_memcmp(&old, &state->vertex.clientFlags, sizeof old)) state->vertex.dirty |= dirty;
}

void SetClientState(CClientContext* context, uint32_t which, uint32_t value) {
  CD3dRenderState* state = context->current->state;
  VertexState& vertex = state->vertex;
  ColourOutputState& colour = state->colour;
  const bool isOn = value != 0;
  switch (which) {
    case kStateOneColour:
      SetFlags(state, [=](ClientVertexFlags* flags) { flags->singleColour = isOn; }, kVertexLighting);
      break;
    case kStateTwoSided:
      SetFlags(state, [=](ClientVertexFlags* flags) { flags->faceMode = isOn; }, kVertexLighting);
      break;
    case kStateBackFaces:
      SetFlags(state, [=](ClientVertexFlags* flags) { flags->face = value & 3; }, kVertexLighting);
      break;
    case kStateLinePattern:
      SetFlags(state, [=](ClientVertexFlags* flags) { flags->lineStipple = isOn; }, kVertexPattern);
      state->pixel.dirty |= kPixelPattern;
      break;
    case kStatePixelShaderOn:
      state->pixel.usesClientShader = isOn;
      D3dSetPixelShader(state, isOn ? state->pixel.clientShader : 0);
      break;
    case kStatePixelShader:
      state->pixel.clientShader = value + 1;
      if (state->pixel.usesClientShader) D3dSetPixelShader(state, value + 1);
      break;
    case kStateNormalise:
      if (vertex.flags.clientNormalise != isOn) vertex.dirty |= kVertexNormalise;
      vertex.flags.clientNormalise = isOn;
      break;
    case kStateSourceBlend: Set(&colour.sourceBlend, value, &colour.dirty, kColourBlend); break;
    case kStateSourceBlendAlpha: Set(&colour.sourceBlendAlpha, value, &colour.dirty, kColourBlend); break;
    case kStateDestinationBlend: Set(&colour.destinationBlend, value, &colour.dirty, kColourBlend); break;
    case kStateDestinationBlendAlpha: Set(&colour.destinationBlendAlpha, value, &colour.dirty, kColourBlend); break;
    case kStateShaderByHandle:
      if (vertex.clientFlags.shaderByHandle != isOn) vertex.dirty |= kVertexFunction | kVertexDeclaration;
      state->pixel.dirty |= kPixelPattern;
      vertex.clientFlags.shaderByHandle = isOn;
      break;
    case kStateSlopeBias:
      Set(&vertex.slopeBias, __builtin_bit_cast(float, value), &vertex.dirty, kVertexDepthBias);
      break;
    case kStateDepthBias:
      Set(&vertex.depthBias, __builtin_bit_cast(float, value), &vertex.dirty, kVertexDepthBias);
      break;
    case kStatePointOffset:
    case kStateEdgeOffset:
    case kStateSolidOffset:
      if (which == kStatePointOffset) vertex.flags.pointOffset = isOn;
      else if (which == kStateEdgeOffset) vertex.flags.edgeOffset = isOn;
      else vertex.flags.solidOffset = isOn;
      vertex.dirty |= kVertexDepthBias;
      break;
    case kStateFogTable: Set(&state->fog.clientTableMode, value, &state->fog.dirty, kFogParameters); break;
    case kStatePointSize:
      if (const float size = __builtin_bit_cast(float, value); vertex.pointSize != size) {
        vertex.pointSize = size;
        D3dMarkPoints(state);
      }
      break;
  }
}

void SetSamplerState(CD3dRenderState* state, uint32_t number, uint32_t which, uint32_t value) {
  StageShadow& stage = state->pixel.stages[number];
  const float level = __builtin_bit_cast(float, value);
  uint32_t dirty = 0;
  switch (which) {
    case kSamplerLastLevel: Set(&stage.lastLevel, value, &dirty, kStageLevels); break;
    case kSamplerLeastLevel: Set(&stage.minLevel, level, &dirty, kStageLevels); break;
    case kSamplerMostLevel: Set(&stage.maxLevel, level, &dirty, kStageLevels); break;
    case kSamplerAnisotropy: {
      SamplerWord sampler = stage.sampler;
      sampler.anisotropy = level >= 2.5f ? 3 : level >= 0.5f ? static_cast<uint32_t>(level + 0.5f) : 0;
      Set(&stage.sampler, sampler, &dirty, kStageFilter);
      break;
    }
    default:
      if (which - kSamplerDepthCompare < 4)
        Set(&stage.depthCompare[which - kSamplerDepthCompare], value, &dirty, kStageAuxiliary | kStageCoordinates);
      if (which - kSamplerGenerated >= 5) break;
      const uint32_t shift = 4 * (which - kSamplerGenerated);
      Set(&stage.coordinateSources, (stage.coordinateSources & ~(15u << shift)) | (value & 15) << shift, &dirty,
          kStageCoordinates);
  }
  if (dirty & kStageLevels) stage.limitsLevels = TRUE;
  if (dirty) D3dMarkStage(state, number, dirty);
}

// Surfaces that all programs draw on may have their contents in a larger companion. With a texture of some depths
// nothing at all would be drawn.
bool IsReadable(const ClientResource& resource) {
  const CSurface* surface = resource.surface;
  return resource.view && resource.memory->special == kNotSpecial && surface->format->records[kUsageTexture] &&
         (resource.linearBits || (surface->width <= kTextureReach && surface->height <= kTextureReach));
}

void SetTexture(const ClientRun& run, uint32_t stage, uint32_t handle) {
  const ClientResource* resource = ClientFind(run.context->client->resources, handle);
  const bool isRead = resource && IsReadable(*resource);
  D3dSetTexture(run.State(), stage, isRead ? resource->view->handle : 0);
}

}  // namespace

uint32_t D3dSetClientStates(ClientRun& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t which = run.reader.Word(), value = run.reader.Word();
    SetClientState(run.context, which, value);
  }
  return kClientDone;
}

uint32_t D3dSetClientSamplerStates(ClientRun& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t word = run.reader.Word(), value = run.reader.Word();
    const uint32_t stage = word & 0xFFFF, which = word >> 16;
    if (stage >= kTextureStages) continue;
    if (which != kSamplerTexture) {
      SetSamplerState(run.State(), stage, which, value);
      continue;
    }
    if (value && !ClientFind(run.context->client->resources, value)) return kClientDone;
    SetTexture(run, stage, value);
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
  if (count) VertexInputDescCopy(run.State(), run.reader.Read<ClientVertexInput>());
  return kClientDone;
}

// ---- Rectangles, in the window --------------------------------------------------------------------------------------

static uint32_t SetRectangles(ClientRun& run, uint32_t count, void (*set)(CD3dRenderState*, const ContextRect&)) {
  for (BOOL isFirst = TRUE; count; --count, isFirst = FALSE) {
    auto area = run.reader.Read<ContextRect>();
    if (isFirst && ClientsDrawOnPicture(run.pdev))
      area = {Doubled(area.x), Doubled(area.y), Doubled(area.width), Doubled(area.height)};
    set(run.State(), area);
  }
  return kClientDone;
}
uint32_t PacketScissor(ClientRun& run, uint32_t count) { return SetRectangles(run, count, CtxSetRectList); }
uint32_t PacketViewport(ClientRun& run, uint32_t count) { return SetRectangles(run, count, CtxSetScissorRects); }

uint32_t PacketDepthRange(ClientRun& run, uint32_t count) {
  if (!count) return kClientDone;
  run.reader.Skip((count - 1) * 8);
  const float least = run.reader.Read<float>();
  D3dSetDepthRange(run.State(), least, run.reader.Read<float>());
  return kClientDone;
}

// How depths come out of the projection: a factor and what is added.
uint32_t PacketDepthScale(ClientRun& run, uint32_t count) {
  if (!count) return kClientDone;
  run.reader.Skip((count - 1) * 8);
  const float scale = run.reader.Read<float>(), offset = run.reader.Read<float>();
  VertexState& vertex = run.State()->vertex;
  Set(&vertex.minZ, offset, &vertex.dirty, kVertexDepthRange);
  Set(&vertex.maxZ, offset + scale, &vertex.dirty, kVertexDepthRange);
  return kClientDone;
}

// ---- Vertices -------------------------------------------------------------------------------------------------------

uint32_t PacketTransforms(ClientRun& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t which = run.reader.Word();
    D3dSetTransform(run.State(), which, run.reader.Take(sizeof(Mat4)));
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
  for (; count; --count) {
    const uint32_t faces = run.reader.Word();
    Material material = run.reader.Read<Material>();
    run.reader.Copy(&material.specular.w, sizeof material.specular.w);
    if (faces > kFaceBoth) continue;
    if (faces & kFaceFront) D3dSetMaterial(run.State(), material);
    if (faces & kFaceBack) D3dSetBackMaterial(run.State(), material);
  }
  return kClientDone;
}

// Which of the material's colours follow the vertices'.
uint32_t D3dSetClientColorMaterial(ClientRun& run, uint32_t count) {
  CD3dRenderState* state = run.State();
  VertexState& vertex = state->vertex;
  for (; count; --count) {
    const auto record = run.reader.Read<ClientColourMaterial>();
    const auto source = [&](uint32_t face, uint32_t colour) -> uint32_t {
      const bool isBoth =
          record.colour == kColourAmbientAndDiffuse && (colour == kColourAmbient || colour == kColourDiffuse);
      return record.face & face && (record.colour == colour || isBoth);
    };
    D3dSetRenderState(state, D3DRS_COLORVERTEX, record.face != 0);
    D3dSetRenderState(state, D3DRS_DIFFUSEMATERIALSOURCE, source(kFaceFront, kColourDiffuse));
    D3dSetRenderState(state, D3DRS_SPECULARMATERIALSOURCE, source(kFaceFront, kColourSpecular));
    D3dSetRenderState(state, D3DRS_AMBIENTMATERIALSOURCE, source(kFaceFront, kColourAmbient));
    D3dSetRenderState(state, D3DRS_EMISSIVEMATERIALSOURCE, source(kFaceFront, kColourEmission));
    vertex.clientFlags.backDiffuseSource = source(kFaceBack, kColourDiffuse);
    vertex.clientFlags.backSpecularSource = source(kFaceBack, kColourSpecular);
    vertex.clientFlags.backAmbientSource = source(kFaceBack, kColourAmbient);
    vertex.clientFlags.backEmissiveSource = source(kFaceBack, kColourEmission);
    vertex.dirty |= kVertexMaterial | kVertexColourSources;
  }
  return kClientDone;
}

uint32_t D3dSetClientAmbient(ClientRun& run, uint32_t count) {
  VertexState& vertex = run.State()->vertex;
  for (; count; --count) Set(&vertex.ambient, run.reader.Read<Vec4>(), &vertex.dirty, kVertexAmbient);
  return kClientDone;
}

uint32_t D3dSetClientBlendColor(ClientRun& run, uint32_t count) {
  ColourOutputState& colour = run.State()->colour;
  for (; count; --count) Set(&colour.blendConstant, run.reader.Read<Vec4>(), &colour.dirty, kColourBlendConstant);
  return kClientDone;
}

// ---- As Direct3D's commands have them -------------------------------------------------------------------------------

namespace {

uint32_t RunCommand(ClientRun& run, uint32_t count, CommandHandler command) {
  Dp2ParseState same(run.context->current, nullptr);
  same.recording = nullptr;
  same.reader = run.reader;
  const HRESULT answer = command(same, count);
  run.reader = same.reader;
  return answer ? kClientUnknownPacket : kClientDone;
}

}  // namespace

uint32_t PacketClipPlanes(ClientRun& run, uint32_t count) { return RunCommand(run, count, CtxSetClipPlanes); }
uint32_t PacketDeleteShader(ClientRun& run, uint32_t count) { return RunCommand(run, count, CmdDeleteVertexShader); }
uint32_t PacketSetShader(ClientRun& run, uint32_t count) {
  return RunCommand(run, std::min(count, 1u), CmdSetVertexShader);
}
uint32_t PacketConstants(ClientRun& run, uint32_t count) { return RunCommand(run, count, CmdSetVertexShaderConst); }

// The declaration comes anew; the program stays.
uint32_t PacketBindShader(ClientRun& run, uint32_t count) {
  CD3dRenderState* state = run.State();
  for (; count; --count) {
    if (!run.reader.Has(sizeof(D3DHAL_DP2CREATEVERTEXSHADER))) return kClientUnknownPacket;
    const auto record = run.reader.Read<D3DHAL_DP2CREATEVERTEXSHADER>();
    const uint64_t bytes = uint64_t{record.dwDeclSize} + record.dwCodeSize;
    if (!run.reader.Has(bytes)) return kClientUnknownPacket;
    CShaderSource source;
    if (!source.Read(run.reader.Position(), record.dwDeclSize, 0)) return kClientOutOfMemory;
    run.reader.Skip(static_cast<uint32_t>(bytes));
    state->vertexPrograms->Shaders().VsBindFromHandle(record.dwHandle, source);
    state->vertex.dirty |= kVertexDeclaration | kVertexFunction;
  }
  return kClientDone;
}

// ---- Pixel programs -------------------------------------------------------------------------------------------------

namespace {

// Handle 0 is none.
uint32_t ShaderHandle(uint32_t number) { return number + 1; }

void NotePixelShader(CD3dRenderState* state, uint32_t handle) {
  if (state->pixel.shader == handle) state->pixel.dirty |= kPixelShader;
}

}  // namespace

uint32_t D3dSetClientPixelConstants(ClientRun& run, uint32_t count) {
  if (!count) return kClientDone;
  const auto program = run.reader.Read<CombinerProgramDesc>();
  D3dStateShadow& pixel = run.State()->pixel;
  for (uint32_t k = 0; k < std::min<uint32_t>(program.stageCount, std::size(program.stages)); ++k)
    for (uint32_t i = 0; i < 2; ++i)
      if (const ClientStageConstant& constant = program.stages[k].constants[i]; constant.isSet)
        __builtin_memcpy(&pixel.constants[2 * k + i], constant.values, sizeof constant.values);
  ShaderMgrCacheFromDesc(run.State()->pixelPrograms, program);
  pixel.dirty |= kPixelShader | kPixelAllConstants;
  return kClientDone;
}

uint32_t PacketCreatePixelShader(ClientRun& run, uint32_t count) {
  if (!count) return kClientDone;
  const uint32_t handle = ShaderHandle(run.reader.Word());
  if (ShaderMgrCreateFromDesc(run.State()->pixelPrograms, handle, run.reader.Read<CombinerProgramDesc>()))
    return kClientOutOfMemory;
  NotePixelShader(run.State(), handle);
  return kClientDone;
}

uint32_t PacketDeletePixelShader(ClientRun& run, uint32_t count) {
  if (!count) return kClientDone;
  const uint32_t handle = ShaderHandle(run.reader.Word());
  NotePixelShader(run.State(), handle);
  ShaderMgrDeleteShader(run.State()->pixelPrograms, handle);
  return kClientDone;
}

uint32_t PacketStageConstants(ClientRun& run, uint32_t count) {
  CD3dRenderState* state = run.State();
  for (; count; --count) {
    const auto record = run.reader.Read<ClientPixelConstant>();
    const uint32_t constant = record.constant + 2 * record.stage;
    if (record.constant > 1 || record.stage >= kPixelConstants / 2) continue;
    __builtin_memcpy(&state->pixel.constants[constant], record.values, sizeof record.values);
    state->pixel.constantsDirty |= 1u << constant;
    state->pixel.dirty |= kPixelConstant;
    ShaderMgrSetStageConstant(state->pixelPrograms, state->pixel.shader, constant, record.values);
  }
  return kClientDone;
}

uint32_t PacketBumpMatrix(ClientRun& run, uint32_t count) {
  if (!count || !run.State()->pixel.shader) return kClientDone;
  const auto record = run.reader.Read<ClientBumpMatrix>();
  ShaderMgrSetBumpMatrix(run.State()->pixelPrograms, run.State()->pixel.shader, record.unit, record.matrix);
  run.State()->pixel.dirty |= kPixelShader;
  return kClientDone;
}

// Texels with this value are left out while colour keys are on.
uint32_t PacketColourKeys(ClientRun& run, uint32_t count) {
  for (; count; --count) {
    const ClientResource* resource = ClientFind(run.context->client->resources, run.reader.Word());
    const uint32_t key = run.reader.Word();
    if (!resource || !resource->surface) continue;
    SurfaceSetSrcBltKey(resource->surface, key);
    SurfaceViewSetColorKey(resource->surface);
  }
  return kClientDone;
}

// ---- The context, and its streams -----------------------------------------------------------------------------------

uint32_t PacketSelectContext(ClientRun& run, uint32_t count) {
  CClientContext* context = run.context;
  if (!count) return kClientDone;
  run.reader.Skip((count - 1) * 4);
  const uint32_t key = run.reader.Word();
  const uint32_t chosen = key == context->keys[0] ? 0 : 1;
  if (key != context->keys[chosen] || context->contexts[chosen] == context->current) return kClientDone;
  FinishClientDraws(&run);
  context->current = context->contexts[chosen];
  FindRenamedStreams(run.State());
  return kClientDone;
}

uint32_t PacketStreams(ClientRun& run, uint32_t count) {
  CClientContext* context = run.context;
  struct Record { uint32_t stream, handle, stride, offset; };
  constexpr uint32_t kOfBuffer = ~0u, kNoStride = ~0u;
  context->vertexBuffer = nullptr;
  for (; count; --count) {
    const auto record = run.reader.Read<Record>();
    if (record.stream >= kVertexStreams) continue;
    VertexSource source;
    source.stride = record.stride == kNoStride ? 0 : record.stride;
    if (record.offset == kOfBuffer) {
      CClientBuffer* buffer = ClientFind(context->client->buffers, record.handle);
      if (!buffer) continue;
      if (buffer->HasMemory()) {  // else it draws nothing
        context->vertexBuffer = buffer;
        source = buffer->Source(source.stride);
      }
    } else {
      const CClientStream* stream = ClientFind(context->client->streams, record.handle);
      if (!stream || !stream->view) continue;
      source.kind = kSourceBuffer;
      source.address = stream->view->handle;
      source.offset = record.offset;
    }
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
  if (stream && stream->buffer) {
    EmitFencePacket(run.State()->pipeline);  // this call's draws go on reading what is there
    if (!StreamUpload(stream, run.reader.Position(), size)) return kClientUploadFailed;
    FindRenamedStreams(run.State());
  }
  run.reader.Skip(static_cast<uint32_t>(size + others));
  return kClientDone;
}

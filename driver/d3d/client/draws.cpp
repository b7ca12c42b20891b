// Packets that draw.
#include "driver/d3d/client/commands.h"
#include "driver/d3d/client/windows.h"
#include "driver/d3d/validation.h"
#include "driver/d3d/vertex_pipeline.h"
#include "driver/d3dbackend/vertex_declaration.h"
#include "driver/ring/indirect_buffer.h"

namespace {

// Quads that are cut into triangles come with the numbers 10 to 12.
constexpr uint8_t kKinds[] = {kPixelPoints, kLineList,     kLineStrip,   kLineLoop,  kTriangleList, kTriangleStrip, kTriangleFan,
                              kQuadList,    kQuadStrip,    kPointList,   kTriangleList, kTriangleList, kTriangleList,  kTriangleFan};
constexpr uint32_t kClientKinds = sizeof kKinds;

enum Passes : uint32_t { kFirstDrawable, kAllDrawables };

// Calls `draw` wherever something of the window is seen.
template <class Draw>
void DrawInWindow(ClientRun* run, Passes passes, Draw draw) {
  CClientContext* context = run->context;
  const uint32_t count = passes == kAllDrawables && context->drawables.Size() ? context->drawables.Size() : 1;
  for (uint32_t pass = 0; pass < count; ++pass) {
    if (count > 1) BindClientDrawable(context, context->drawables[pass]);
    WindowClip clip;
    if (!WindowClipFor(run->pdev, context->window, context->target->surface, &clip)) continue;
    CD3dRenderState* state = run->State();
    CtxSetWindow(state, clip.bounds.left, clip.bounds.top);
    for (uint32_t i = 0; i < clip.count; ++i) {
      const RECTL& r = clip.rectangles[i];
      CtxSetViewportRect(state, {r.left, r.top, r.right - r.left, r.bottom - r.top});
      draw(state);
    }
  }
  if (count > 1) BindClientDrawable(context, context->drawables[0]);
}

// The engine tells the program that it has come so far.
void PutDrawFence(const ClientRun& run, uint32_t value) {
  const CClientContext* context = run.context;
  if (!context->mayPresent || !context->slot.deviceAddress) return;
  CIndirectCmdBuffer* buffer = run.pdev->adapter->indirectBuffer;
  uint32_t* at = buffer->Reserve(4);
  at[0] = 2;
  PutPacket<kPktRetireValue, kPktRetireAddress>(at + 1, value, context->slot.deviceAddress);
}

}  // namespace

uint32_t PacketVertices(ClientRun& run, uint32_t count) {
  if (!run.context->target) return kClientNoTarget;
  CD3dRenderState* state = run.State();
  const VertexSource before = state->streams.streams[0];
  uint32_t status = kClientDone;
  for (; count && !status; --count) {
    if (!run.reader.Has(sizeof(ClientVertices))) return kClientUnknownPacket;
    const auto record = run.reader.Read<ClientVertices>();
    const uint32_t stride = ClientVertexSize(record.input, 0);
    const uint64_t bytes = uint64_t{record.count} * stride;
    if (!run.reader.Has(bytes)) {
      status = kClientUnknownPacket;
      break;
    }
    const uint32_t address = reinterpret_cast<uint32_t>(run.reader.Position());
    run.reader.Skip(static_cast<uint32_t>(bytes));
    if (record.kind >= kClientKinds || !bytes) continue;
    D3dSetVertexInput(state, record.input);
    CtxSetStreamSource(state, 0, {.kind = kSourceCall, .address = address, .stride = stride, .size = static_cast<uint32_t>(bytes)});
    DrawInWindow(&run, kAllDrawables, [&](CD3dRenderState* target) {
      D3dDraw(target, kKinds[record.kind], {}, {.count = record.count}, &run.hasDrawn);
    });
    if (record.hasFence) PutDrawFence(run, record.fence);
  }
  CtxSetStreamSource(state, 0, before);
  return status;
}

void FinishClientDraws(ClientRun* run) {
  CD3dContext* context = run->context->current;
  EmitTargetFlush(context->targets, kFlushColour | kFlushDepth);
  run->hasDrawn = FALSE;
  D3dForgetCallSources(context->state);
  VertexPipelineFence(context->state->pipeline);
}

/*
 * Carries out the packets that an OpenGL program sends in one call. ClientEscExecute checks the
 * context, copies the packets into a buffer of the board and wraps them in a ClientRun, which the
 * handlers share. ClientCmdExecute then takes one packet after the other, finds its handler in a
 * table and stops at the first status that isn't 0. Drawables and clears are handled here as well:
 * a group of drawables makes its first one the target, and clears are repeated on each of the
 * group. Draws are finished at the end even when a packet was refused, since those before it have
 * taken effect.
 */
#include "driver/d3d/client/commands.h"

#include <iterator>

#include "driver/core/geometry.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/windows.h"
#include "driver/d3d/validation.h"
#include "driver/d3d/vertex_pipeline.h"
#include "driver/ddvideo/blits.h"
#include "driver/ddvideo/flips.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/display/flip_controller.h"
#include "driver/memory/heap.h"
#include "driver/state/engine_state.h"
#include "driver/surface/transfer.h"

namespace {

// With recordBytes above 0 the loop checks the size beforehand and moves the reader on by itself.
// With 0 the handler has to do both.
struct PacketRow {
  uint32_t opcode;
  uint32_t recordBytes;
  PacketHandler run;
};
// Searched from the top for the opcode, so the order of rows carries no meaning as long as opcodes
// are unique.
constexpr PacketRow kPackets[] = {
    {kPacketNothing, 8, [](ClientRun&, uint32_t) -> uint32_t { return kClientDone; }},
    {kPacketDrawables, 0, PacketDrawables},
    {kPacketClears, sizeof(ClientClear), PacketClears},
    {kPacketStates, 8, D3dSetClientStates},
    {kPacketSamplerStates, 8, D3dSetClientSamplerStates},
    {kPacketVertexInput, sizeof(ClientVertexInput), PacketVertexInput},
    {kPacketStreams, 16, PacketStreams},
    {kPacketUploads, sizeof(ClientTextureUpload), PacketUploads},
    {kPacketRenderStates, 8, PacketRenderStates},
    {kPacketStageStates, 8, PacketStageStates},
    {kPacketScissor, sizeof(ContextRect), PacketScissor},
    {kPacketRangeDraws, 0, PacketRangeDraws},
    {kPacketIndexedDraws, sizeof(ClientIndexedDraw), PacketIndexedDraws},
    {kPacketBufferRanges, sizeof(ClientBufferRange), PacketBufferRanges},
    {kPacketOffsetRanges, 0, PacketOffsetRanges},
    {kPacketVertices, 0, PacketVertices},
    {kPacketLists, 0, PacketLists},
    {kPacketTransforms, 4 + sizeof(Mat4), PacketTransforms},
    {kPacketLights, 0, PacketLights},
    {kPacketMaterials, 8 + sizeof(Material), PacketMaterials},
    {kPacketAmbient, sizeof(Vec4), D3dSetClientAmbient},
    {kPacketColourMaterial, sizeof(ClientColourMaterial), D3dSetClientColorMaterial},
    {kPacketClipPlanes, 4 + sizeof(Vec4), PacketClipPlanes},
    {kPacketViewport, sizeof(ContextRect), PacketViewport},
    {kPacketDepthScale, 8, PacketDepthScale},
    {kPacketBlendColour, sizeof(Vec4), D3dSetClientBlendColor},
    {kPacketDepthRange, 8, PacketDepthRange},
    {kPacketColourKeys, 8, PacketColourKeys},
    {kPacketBindShader, 0, PacketBindShader},
    {kPacketDeleteShader, 4, PacketDeleteShader},
    {kPacketSetShader, 4, PacketSetShader},
    {kPacketConstants, 0, PacketConstants},
    {kPacketPixelProgram, sizeof(CombinerProgramDesc), D3dSetClientPixelConstants},
    {kPacketCreatePixelShader, 4 + sizeof(CombinerProgramDesc), PacketCreatePixelShader},
    {kPacketDeletePixelShader, 4, PacketDeletePixelShader},
    {kPacketStageConstants, sizeof(ClientPixelConstant), PacketStageConstants},
    {kPacketBumpMatrix, sizeof(ClientBumpMatrix), PacketBumpMatrix},
    {kPacketUploadStream, 0, PacketUploadStream},
    {kPacketSelectContext, 4, PacketSelectContext},
    {kPacketCopyPixels, sizeof(ClientPixelCopy), PacketCopyPixels},
    {kPacketFills, sizeof(ClientFill), PacketFills},
    // In the place of those before, on desktops that are shown doubled.
    {kPacketDoubledTransforms, 4 + sizeof(Mat4), [](ClientRun& run, uint32_t count) -> uint32_t {
       // Where the desktop isn't doubled the records are ignored, and the loop still skips them
       // because the row has a record size.
       const C2dRenderContext& shown = run.pdev->transform;
       return shown.active && shown.flags & kTransformDoubled ? PacketTransforms(run, count) : kClientDone;
     }},
};

uint32_t ClientCmdExecute(ClientRun* run) {
  while (run->reader.Has(sizeof(ClientPacket))) {
    const auto packet = run->reader.Read<ClientPacket>();
    const PacketRow* row = kPackets;
    while (row != std::end(kPackets) && row->opcode != packet.opcode) ++row;
    if (row == std::end(kPackets)) return kClientUnknownPacket;
    // 3 records of 8 bytes make 24. The product is taken in 64 bits, as a count of 0x20000000
    // would otherwise give 0 and pass the check with no records behind it.
    const uint64_t bytes = uint64_t{row->recordBytes} * packet.count;
    if (!run->reader.Has(bytes)) return kClientUnknownPacket;
    // Kept from before the handler runs. Afterwards the reader is set from this, so a handler may
    // read its records several times, or not at all, without upsetting the next packet.
    const CommandReader all = run->reader;
    if (const uint32_t status = row->run(*run, packet.count)) return status;
    if (!bytes) continue;
    run->reader = all;
    run->reader.Skip(static_cast<uint32_t>(bytes));
  }
  return kClientDone;
}

// Needs an open context, as `current` is used without a check. Only surfaces that flip or show the
// desktop can be waiting for a flip.
BOOL IsStillSeen(const CPdev* pdev, const CClientContext* context) {
  const CSurfaceView* target = context->current->ColourTarget();
  const CSurface* surface = target ? target->surface : nullptr;
  return surface && surface->surfaceFlags & (kSurfaceFlips | kSurfaceShowsDesktop) &&
         FlipControllerIsPending(HeadFlips(pdev), surface, kFlipDesktop);
}

}  // namespace

void FindRenamedStreams(CD3dRenderState* state) {
  if (state->streams.inBuffers) VertexPipelineFindRenamed(state->pipeline, &state->streams);
}

BOOL BindClientDrawable(ClientRun* run, const ClientDrawable& drawable) {
  CClientContext* context = run->context;
  const auto& resources = context->client->resources;
  ClientResource* target = ClientFind(resources, drawable.target);
  const ClientResource* depth = ClientFind(resources, drawable.depth);
  // Tested before anything changes, so a refusal leaves the old target in use. A missing depth
  // surface is no refusal: the contexts then get 0 as their depth target.
  if (!target || !target->view) return FALSE;
  // What was drawn on the old target has to be flushed while the context still points at it.
  EmitTargetFlush(context->current->targets, kFlushColour | kFlushDepth);
  run->hasDrawn = FALSE;  // on the new one
  context->target = target;
  // Both contexts of the pair get the same targets, so that it makes no difference which one is
  // current later.
  for (CD3dContext* each : context->contexts) {
    D3dSetColourTarget(each->state, target->view->handle);
    D3dSetDepthTarget(each->state, depth && depth->view ? depth->view->handle : 0);
  }
  return TRUE;
}

// Each of the `count` groups is a word with the number of pairs, followed by the pairs. A group
// whose first target can't be used is passed over; later pairs with that flaw are merely left out
// of the list.
uint32_t PacketDrawables(ClientRun& run, uint32_t count) {
  CClientContext* context = run.context;
  for (; count; --count) {
    if (!run.reader.Has(4)) return kClientUnknownPacket;
    const uint32_t pairs = run.reader.Word();
    if (!run.reader.Has(uint64_t{pairs} * sizeof(ClientDrawable))) return kClientUnknownPacket;
    // Taken off the reader at once, so that it stands at the next group even when this one is
    // passed over. The product fits in 32 bits, because the check above found that many bytes.
    CommandReader records = run.reader.Take(pairs * sizeof(ClientDrawable));
    // Nothing changes when the first one can't be drawn on.
    const auto isTarget = [context](const ClientDrawable& each) {
      const ClientResource* target = ClientFind(context->client->resources, each.target);
      return target && target->view;
    };
    // Reads from a copy of the reader, so the loop below still starts at the first pair.
    if (!pairs || !isTarget(CommandReader(records).Read<ClientDrawable>())) continue;
    context->drawables.RemoveAll();
    while (records.Left()) {
      const auto drawable = records.Read<ClientDrawable>();
      if (isTarget(drawable) && !context->drawables.Append(drawable)) return kClientOutOfMemory;
    }
    BindClientDrawable(&run, context->drawables[0]);
  }
  return kClientDone;
}

namespace {

// Shares the flags of a clear with the bits for target, depth and stencil. PacketClears masks it
// off before it gives the order.
constexpr uint32_t kAlsoFills = 1u << 4;

BOOL FindClipOn(const ClientRun& run, const ClientResource* target, WindowClip* clip) {
  if (target->memory->special != kNotSpecial) return WindowClipFor(run.pdev, run.context->window, target, clip);
  // Its own surface has the window's corner at 0, and nobody else's pixels.
  *clip = {WholeOf(target->surface), &clip->bounds, 1};
  return TRUE;
}

// Fills a second resource along with a clear, within that resource's own clip. There is no status:
// if the resource, its surface or its clip can't be found, or nothing of the area is left, the
// clear stands alone.
void FillSeen(const ClientRun& run, const ClientClear& record) {
  const ClientResource* resource = ClientFind(run.context->client->resources, record.fillResource);
  WindowClip clip;
  if (!resource || !resource->surface || !FindClipOn(run, resource, &clip)) return;
  RECTL area = record.area;
  // The record counts from the corner of the window. An area that starts at 0, 0 in a window at
  // 100, 200 starts at 100, 200 on the surface, if firstRow is 0.
  RectOffsetWithin(&area, clip.bounds.left, clip.bounds.top + clip.firstRow);
  if (!RectIntersectWith(&area, WholeOf(resource->surface))) return;
  // The pointer is dealt with in places of the desktop, while the fills below use those of the
  // surface. On a doubled desktop the edges are halved and rounded outwards: 3, 3, 7, 7 becomes 1,
  // 1, 4, 4.
  const DesktopPart target = OnDesktop(run.pdev, resource, area);
  const CPointerAway pointer(run.pdev, target.surface, nullptr, &target.area, nullptr);
  for (uint32_t i = 0; i < clip.count; ++i) {
    RECTL part = clip.Part(i);
    if (!RectIntersectWith(&part, area)) continue;
    FillSurface(run.pdev, resource->surface, part, record.fillValue);
    if (resource->memory->special == kSpecialFront)
      DdDesktopChanged(run.pdev, OnDesktop(run.pdev, resource, part).area);
  }
}

}  // namespace

BOOL FindClip(ClientRun* run) {
  const ClientResource* target = run->context->target;
  // Cleared first, so that after a failure ClipToTarget doesn't take the clip of an earlier target
  // for a valid one.
  run->clipTarget = nullptr;
  if (!FindClipOn(*run, target, &run->clip)) return FALSE;
  run->clipTarget = target;
  return TRUE;
}

uint32_t PacketClears(ClientRun& run, uint32_t count) {
  CClientContext* context = run.context;
  if (!context->target) return kClientNoTarget;
  // Earlier draws must be finished before the clear, which would otherwise be able to overtake
  // them.
  if (run.hasDrawn) FinishClientDraws(&run);
  const CommandReader records = run.reader;
  // An empty list or a single drawable makes one pass on the target that is already bound. Only
  // with 2 or more is each one bound in turn.
  const uint32_t passes = context->drawables.Size() > 1 ? context->drawables.Size() : 1;
  for (uint32_t pass = 0; pass < passes; ++pass) {
    if (passes > 1) BindClientDrawable(&run, context->drawables[pass]);
    WindowClip clip;
    if (!ClipToTarget(run, &clip)) {
      // Later packets expect the first drawable as the target, so it is put back before the call
      // is refused. In pass 0 it is still bound.
      if (pass) BindClientDrawable(&run, context->drawables[0]);
      return kClientUnknownWindow;
    }
    CD3dContext* current = context->current;
    CtxSetWindow(current->state, clip.bounds.left, clip.bounds.top + clip.firstRow);
    D3dValidateTargets(current->state);
    current->DrawsOnTarget();
    // Every pass needs the same records, so the reader goes back to the first of them.
    run.reader = records;
    for (uint32_t i = 0; i < count; ++i) {
      auto record = run.reader.Read<ClientClear>();
      if (!i && ClientsDrawOnPicture(run.pdev)) record.area = Doubled(record.area);
      constexpr uint32_t kAll = kClearTarget | kClearDepth | kClearStencil;
      const ClearOrder order = {record.flags & kAll, record.colour, record.depth, record.stencil};
      RECTL area = record.area;
      RectOffsetWithin(&area, clip.bounds.left, clip.bounds.top + clip.firstRow);
      for (uint32_t k = 0; k < clip.count; ++k) {
        // Windows may be partly covered, so the area is cut down to one visible part at a time.
        // With no parts, nothing is cleared.
        RECTL part = clip.Part(k);
        if (RectIntersectWith(&part, area)) D3dClearTargets(current->targets, order, &part, 1);
      }
      // Once is enough, as the resource to fill is named by the record and doesn't change with the
      // drawable.
      if (!pass && record.flags & kAlsoFills) FillSeen(run, record);
    }
  }
  if (passes > 1) BindClientDrawable(&run, context->drawables[0]);
  return kClientDone;
}

uint32_t ClientEscExecute(const ClientCall& call, const ClientExecute& request, ClientReply*) {
  if (!request.context) return kClientContextZero;
  CClientContext* context = ClientFind(call.client->contexts, request.context);
  if (!context) return kClientUnknownContext;
  if (!context->current) return kClientContextIsClosed;
  if (IsStillSeen(call.pdev, context)) {
    // No packet has run yet, so the program can send the whole call again. Without leave to wait,
    // the flips are brought to an end here instead.
    if (call.mayWait) return kClientNotYet;
    DdFinishFlips(call.pdev, context->current->ColourTarget()->surface);
  }
  constexpr uint32_t kMost = 16 << 20;
  if (request.length > kMost) return kClientUnknownPacket;
  // The program's own copy may change while it is read.
  uint8_t* packets = call.pdev->adapter->clients->packets.Get(request.length);
  if (!packets) return kClientOutOfMemory;
  if (request.length && !KernelCopyFromUser(packets, reinterpret_cast<const void*>(request.address), request.length))
    return kClientUnknownPacket;
  // Both hold for this call alone and are set back to TRUE at the end, so there must be no return
  // in between.
  context->mayPresent = request.mayPresent != 0;
  context->mayDraw = request.mayDraw != 0;
  ClientRun run = {call.pdev, context, CommandReader(packets, request.length)};
  FindRenamedStreams(run.State());
  const uint32_t status = ClientCmdExecute(&run);
  // Comes before lastDraw is taken, so that the block's last use includes the draws that are
  // finished here.
  FinishClientDraws(&run);
  if (context->target && context->target->surface->block) context->lastDraw = context->target->surface->block->lastUse;
  // Looks at both contexts, not just the current one, since each keeps its own mark of having
  // changed the desktop. An unknown window gives null in place of an area.
  for (CD3dContext* each : context->contexts) {
    if (!each->changesDesktop) continue;
    const CWindowRecord* window = WindowRegistryOf(call.pdev)->WindowRecordLookup(context->window);
    each->EndDesktop(window ? &window->area : nullptr);
  }
  SetFastClearMode(call.pdev->indirectBuffer, FALSE, FALSE);
  context->mayPresent = context->mayDraw = TRUE;
  return status;
}

// Primitives that programs send once and draw again and again.
#include <algorithm>

#include "driver/d3d/client/commands.h"
#include "driver/d3d/client/draws.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/vertex_memory.h"
#include "driver/ring/command_buffer.h"

namespace {

BOOL Build(CPdev* pdev, const ClientCreateList& request, CPrimList* list) {
  constexpr uint32_t kMostParts = 1 << 20;
  if (request.buffer || request.stride % 4 || request.stride > kMostStride || request.records > kMostParts) return FALSE;
  const uint64_t vertexBytes = uint64_t{request.vertices} * request.stride;
  uint32_t indices = 0;
  for (uint32_t i = 0; i < request.records; ++i) {
    ClientListPart part;
    const void* from = reinterpret_cast<const void*>(request.recordAddress + i * sizeof part);
    if (!KernelCopyFromUser(&part, from, sizeof part)) return FALSE;
    if (part.kind >= kClientKinds || part.end < part.first) return FALSE;
    if (part.end == part.first) continue;
    if (!list->parts.Append({kKinds[part.kind], part.first, part.end - part.first})) return FALSE;
    indices = std::max(indices, part.end);
  }
  const uint64_t indexBytes = request.indexAddress ? uint64_t{indices} * 4 : 0;
  if (vertexBytes + indexBytes > 0x7FFFFFFF) return FALSE;
  const auto offset = static_cast<uint32_t>(vertexBytes);
  if (!ClientStreamAllocate(pdev, &list->stream, offset + static_cast<uint32_t>(indexBytes))) return FALSE;
  list->stride = request.stride;
  list->indexOffset = indexBytes ? offset : 0;
  return ClientUpload(&list->stream, request.vertexAddress, offset, 0) &&
         (!indexBytes || ClientUpload(&list->stream, request.indexAddress, static_cast<uint32_t>(indexBytes), offset));
}

// What all vertices have, between the commands.
VertexSource PutReplayData(const ClientRun& run, CommandReader data) {
  constexpr uint32_t kRoomForDraw = 1024;  // it has to be in the same chunk
  const uint32_t words = data.Left() / 4;
  CIndirectCmdBuffer* buffer = run.pdev->adapter->indirectBuffer;
  uint32_t* at = buffer->Reserve(words + kRoomForDraw);
  buffer->write = at;
  DmaFlushWithoutKick(buffer);
  data.Copy(at, words * 4);
  buffer->lastSubmitted = buffer->write = at + words;
  const CCmdBufferChunk* chunk = buffer->current;
  return {.kind = kSourceClient, .address = reinterpret_cast<uint32_t>(at), .size = words * 4,
          .engineAddress = CmdChunkBusAddress(chunk, at) | chunk->placementKind};
}

void Replay(ClientRun* run, const CPrimList& list, const CommandReader& data) {
  DrawInWindow(run, kFirstDrawable, [&](CD3dRenderState* state) {
    const uint32_t handle = list.stream.view->handle;
    CtxSetStreamSource(state, 0, {.kind = kSourceBuffer, .address = handle, .stride = list.stride});
    if (list.indexOffset)
      CtxSetIndexSource(state, {.kind = kSourceBuffer, .address = handle, .stride = 4, .offset = list.indexOffset});
    for (const CPrimList::Part& part : list.parts) {
      if (data.Left()) CtxSetStreamSource(state, 1, PutReplayData(*run, data));
      const VertexRun vertices = {.count = part.count, .first = part.first, .isIndexed = list.indexOffset != 0};
      D3dDraw(state, part.kind, {}, vertices, &run->hasDrawn);
    }
  });
  if (data.Left()) CtxSetStreamSource(run->State(), 1, {});
}

}  // namespace

uint32_t PacketLists(ClientRun& run, uint32_t count) {
  constexpr uint32_t kMostWords = 1024;  // no vertex has more
  if (!run.context->target) return kClientNoTarget;
  for (; count; --count) {
    if (!run.reader.Has(sizeof(ClientReplay))) return kClientUnknownPacket;
    const auto record = run.reader.Read<ClientReplay>();
    if (!run.reader.Has(uint64_t{record.words} * 4)) return kClientUnknownPacket;
    const CommandReader data = run.reader.Take(record.words * 4);
    const CPrimList* list = ClientFind(run.context->client->lists, record.list);
    if (list && list->stream.view && record.words <= kMostWords) Replay(&run, *list, data);
  }
  return kClientDone;
}

uint32_t ClientServe(const ClientCall& call, const ClientCreateList& request, ClientCreateListReply* reply) {
  if (!request.list) return kClientListZero;
  auto& lists = call.client->lists;
  if (lists.Find(request.list)) return kClientListInUse;
  auto* list = new CPrimList(call.client);
  if (!list) return kClientOutOfMemory;
  uint32_t status = kClientDone;
  if (!Build(call.pdev, request, list)) status = kClientListRefused;
  else if (!lists.Set(request.list, list)) status = kClientListNotEntered;
  if (status) {
    delete list;
    return status;
  }
  reply->identity = list->stream.view->handle;
  return kClientDone;
}

uint32_t ClientServe(const ClientCall& call, const ClientDestroyList& request, ClientReply*) {
  if (!request.list) return kClientListZero;
  CPrimList* list = ClientFind(call.client->lists, request.list);
  if (!list) return kClientUnknownList;
  call.client->lists.Erase(request.list);
  delete list;
  return kClientDone;
}

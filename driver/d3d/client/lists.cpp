// Primitives that programs send once and draw again and again.
#include <algorithm>

#include "driver/d3d/client/commands.h"
#include "driver/d3d/client/draws.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/vertex_memory.h"
#include "driver/ring/command_buffer.h"

namespace {

// The vertices lie in a buffer that also has room for what draws them. FALSE: there is none.
BOOL FindBuffer(const CClient* client, const ClientCreateList& request, uint64_t bytes, CPrimList* list) {
  constexpr uint32_t kDrawBytes = 12;  // at least, for each part
  const CClientBuffer* buffer = ClientFind(client->buffers, request.buffer);
  list->isInBuffer = TRUE;
  list->buffer = buffer;
  return buffer && buffer->kind == kBufferInVideoMemory && buffer->Memory() &&
         bytes + request.records * kDrawBytes <= buffer->size;
}

BOOL PrimListBuild(const ClientCall& call, const ClientCreateList& request, CPrimList* list) {
  constexpr uint32_t kMostParts = 1 << 20;
  if (request.stride % 4 || request.stride > kMostStride || request.records > kMostParts) return FALSE;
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
  // The engine doesn't close loops of indices. Those lie once more behind all others, and end with their first index.
  const auto isOpen = [&](const CPrimList::Part& part) { return request.indexAddress && part.kind == kLineLoop; };
  uint64_t allIndices = indices;
  for (const CPrimList::Part& part : list->parts)
    if (isOpen(part)) allIndices += uint64_t{part.count} + 1;
  const uint64_t indexBytes = request.indexAddress ? allIndices * 4 : 0;
  if (vertexBytes + indexBytes > 0x7FFFFFFF) return FALSE;
  if (request.buffer && !FindBuffer(call.client, request, vertexBytes + indexBytes, list)) return FALSE;
  const uint32_t offset = request.buffer ? 0 : static_cast<uint32_t>(vertexBytes),
                 size = offset + static_cast<uint32_t>(indexBytes);
  if (!StreamBufferCreate(call.pdev, &list->stream, size ? size : 4)) return FALSE;
  list->stride = request.stride;
  list->isIndexed = indexBytes != 0;
  list->indexOffset = offset;
  if (offset && !StreamUpload(&list->stream, request.vertexAddress, offset, 0)) return FALSE;
  if (!indexBytes) return TRUE;
  const auto copy = [&](uint32_t first, uint32_t count, uint32_t to) {
    return StreamUpload(&list->stream, request.indexAddress + first * 4, count * 4, offset + to * 4);
  };
  if (!copy(0, indices, 0)) return FALSE;
  for (CPrimList::Part& part : list->parts) {
    if (!isOpen(part)) continue;
    if (!copy(part.first, part.count, indices) || !copy(part.first, 1, indices + part.count)) return FALSE;
    part = {kLineStrip, indices, part.count + 1};
    indices += part.count;
  }
  return TRUE;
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

void PrimListReplay(ClientRun* run, const CPrimList& list, const CommandReader& data) {
  DrawInWindow(run, kFirstDrawable, [&](CD3dRenderState* state) {
    const uint32_t handle = list.stream.view->handle;
    const VertexSource vertices = {.kind = kSourceBuffer, .address = handle, .stride = list.stride};
    CtxSetStreamSource(state, 0, list.buffer ? list.buffer->Source(list.stride) : vertices);
    if (list.isIndexed)
      CtxSetIndexSource(state, {.kind = kSourceBuffer, .address = handle, .stride = 4, .offset = list.indexOffset});
    for (const CPrimList::Part& part : list.parts) {
      StartPattern(*run);
      if (data.Left()) {
        // New programs and constants might not fit behind it.
        D3dPrepareDraw(state, part.kind, {}, &run->hasDrawn);
        CtxSetStreamSource(state, 1, PutReplayData(*run, data));
      }
      const VertexRun drawn = {.count = part.count, .first = part.first, .isIndexed = list.isIndexed};
      D3dDraw(state, part.kind, {}, drawn, &run->hasDrawn);
    }
  });
  if (list.buffer) CtxSetStreamSource(run->State(), 0, {});  // its memory may go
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
    const bool hasVertices =
        list && list->stream.view && (!list->isInBuffer || (list->buffer && list->buffer->Memory()));
    if (hasVertices && record.words <= kMostWords) PrimListReplay(&run, *list, data);
  }
  return kClientDone;
}

uint32_t ClientEscCreatePrimList(const ClientCall& call, const ClientCreateList& request,
                                 ClientCreateListReply* reply) {
  if (!request.list) return kClientListZero;
  auto& lists = call.client->lists;
  if (lists.Find(request.list)) return kClientListInUse;
  auto* list = new CPrimList(call.client);
  if (!list) return kClientOutOfMemory;
  uint32_t status = kClientDone;
  if (!PrimListBuild(call, request, list)) status = kClientListRefused;
  else if (!lists.Set(request.list, list)) status = kClientListNotEntered;
  if (status) {
    delete list;
    return status;
  }
  reply->identity = list->stream.view->handle;
  return kClientDone;
}

uint32_t ClientEscDestroyPrimList(const ClientCall& call, const ClientDestroyList& request, ClientReply*) {
  if (!request.list) return kClientListZero;
  CPrimList* list = ClientFind(call.client->lists, request.list);
  if (!list) return kClientUnknownList;
  call.client->lists.Erase(request.list);
  delete list;
  return kClientDone;
}

// Commands that draw.
#include <algorithm>
#include <bit>
#include <iterator>

#include "driver/d3d/commands.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/validation.h"
#include "driver/d3d/vertex_pipeline.h"
#include "driver/d3dbackend/render_targets.h"
#include "driver/ring/renamable_buffer.h"

namespace {

// Vertices or indices of so many primitives.
uint64_t ElementCount(uint32_t kind, uint64_t n) {
  // Separate primitives share nothing, so 5 triangles of a list take 15 elements. In a strip or
  // fan each one after the first adds a single element, so 5 take 7. The sum has 64 bits, so that
  // three times a large 32-bit count can't wrap before the caller compares it.
  switch (kind) {
    case kPixelPoints:
    case kPointList: return n;
    case kLineList:
    case kIndexedLines: return 2 * n;
    case kLineStrip:
    case kLineLoop: return n + 1;
    case kTriangleList:
    case kEdgeTriangles: return 3 * n;
    case kTriangleStrip:
    case kTriangleFan:
    case kEdgeFan: return n + 2;
    default: return 0;
  }
}

// Apart from the draws that come by the thousand.
[[gnu::noinline]] void DrawOtherParts(Dp2ParseState& run, uint32_t kind, const DrawOffsets& offsets,
                                      const VertexRun& vertices) {
  while (D3dNextPart(run.state)) D3dDraw(run.state, kind, offsets, vertices, &run.hasDrawn);
}

// `vertices.count` is set here.
inline HRESULT Dp2Draw(Dp2ParseState& run, uint32_t kind, uint32_t primitives, const DrawOffsets& offsets,
                       VertexRun vertices) {
  // Has to come before the count: a strip of no triangles would still count as 2 vertices.
  if (!primitives) return 0;
  const uint64_t count = ElementCount(kind, primitives);
  // Too large a draw is skipped without an error, and the rest of the stream goes on. 715827882
  // triangles of a list still pass with 2147483646 vertices, one more doesn't.
  if (count > INT32_MAX) return 0;
  vertices.count = static_cast<uint32_t>(count);
  D3dDraw(run.state, kind, offsets, vertices, &run.hasDrawn);
  // The draw above serves the current part of the target. The others get the same vertices again,
  // one draw for each part that D3dNextPart moves on to.
  if (run.context->targets->parts > 1) [[unlikely]] DrawOtherParts(run, kind, offsets, vertices);
  return 0;
}

// Numbers of the newer commands. Anything else isn't Direct3D.
BOOL KindOf(uint32_t type, uint32_t* kind) {
  // The place in the table is the command's number: 4 gives kTriangleList, 6 kTriangleFan, and 7
  // is refused.
  constexpr uint8_t kKinds[] = {kPixelPoints,  kPointList,     kLineList,   kLineStrip,
                                kTriangleList, kTriangleStrip, kTriangleFan};
  // `*kind` stays unset here, so callers must not use it after FALSE.
  if (type >= std::size(kKinds)) return FALSE;
  *kind = kKinds[type];
  return TRUE;
}

// ---- Programs whose vertices come with the call ---------------------------------------------------------------------

// What a vertex of a D3DFVF takes. 0 for codes that mean none.
uint32_t VertexBytes(uint32_t format) {
  // Counted in whole words. Format 0x112 has a position (3), a normal (3) and one set of two
  // coordinates (2): 8 words, or 32 bytes. The index is the position code in bits 1 to 3.
  // D3DFVF_XYZW has the same bits there as D3DFVF_XYZ, which would give 3, so it is compared first
  // with the whole mask.
  constexpr uint8_t kPositions[] = {0, 3, 4, 4, 5, 6, 7, 8};
  uint32_t dwords = (format & D3DFVF_POSITION_MASK) == D3DFVF_XYZW ? 4 : kPositions[format >> 1 & 7];
  if (!dwords) return 0;
  if (format & D3DFVF_NORMAL) dwords += 3;
  for (const uint32_t one : {D3DFVF_PSIZE, D3DFVF_DIFFUSE, D3DFVF_SPECULAR, D3DFVF_FOG}) dwords += (format & one) != 0;
  const uint32_t sets = (format & D3DFVF_TEXCOUNT_MASK) >> D3DFVF_TEXCOUNT_SHIFT;
  // Two bits for each set, from bit 16 on. Their codes don't follow the size: 0 means two
  // coordinates, and 3 means one.
  constexpr uint8_t kCoordinates[] = {2, 3, 4, 1};
  // The field can hold more than 8 sets, but a ninth would shift by 32, which is undefined for a
  // 32-bit value.
  for (uint32_t i = 0; i < std::min(sets, 8u); ++i) dwords += kCoordinates[format >> (16 + 2 * i) & 3];
  return dwords * 4;
}

DrawOffsets CallOffset(const Dp2ParseState& run) { return {.bytes = run.data->dwVertexOffset}; }

// One start vertex, whatever the count says.
HRESULT DrawFromStart(Dp2ParseState& run, uint32_t kind, uint32_t count) {
  // `count` is of primitives, not of records, so the size of this one operand is checked by
  // itself.
  if (!run.reader.Has(sizeof(D3DHAL_DP2STARTVERTEX))) return D3DERR_COMMAND_UNPARSED;
  return Dp2Draw(run, kind, count, CallOffset(run), {.first = run.reader.HalfWord()});
}

// The indices are part of the stream.
HRESULT DrawIndexedHere(Dp2ParseState& run, uint32_t kind, uint32_t count, uint32_t firstVertex, uint32_t indexBytes) {
  // `indexBytes` is what the indices take in the stream, which may be more than the draw reads:
  // the callers know the layout.
  if (!run.reader.Has(indexBytes)) return D3DERR_COMMAND_UNPARSED;
  // The source keeps the address of the reader's position, so it is set before the reader skips
  // the indices.
  CtxSetIndexSource(run.state, {.kind = kSourceCall, .address = reinterpret_cast<uint32_t>(run.reader.Position()),
                                .stride = sizeof(uint16_t), .size = indexBytes});
  run.reader.Skip(indexBytes);
  return Dp2Draw(run, kind, count, {run.data->dwVertexOffset, static_cast<int32_t>(firstVertex)}, {.isIndexed = TRUE});
}

HRESULT DrawIndexedFromStart(Dp2ParseState& run, uint32_t kind, uint32_t count) {
  if (!run.reader.Has(sizeof(D3DHAL_DP2STARTVERTEX))) return D3DERR_COMMAND_UNPARSED;
  const uint32_t firstVertex = run.reader.HalfWord();
  // A strip of 4 triangles has 6 indices, so 12 bytes follow the start vertex.
  return DrawIndexedHere(run, kind, count, firstVertex,
                         static_cast<uint32_t>(ElementCount(kind, count) * sizeof(uint16_t)));
}

// The vertices are part of the stream, from the next whole word on.
HRESULT DrawVerticesHere(Dp2ParseState& run, uint32_t kind, uint32_t count, uint32_t edgeFlags) {
  const uint32_t offset = static_cast<uint32_t>(run.reader.Position() - run.start);
  // What is missing to the next multiple of 4, counted from the start of the commands: at offset 6
  // it is 2, at 8 nothing.
  const uint32_t padding = -offset & 3;
  const uint64_t bytes = ElementCount(kind, count) * run.stride;
  // The stride is 0 when the call's format has no position, and then vertices can't be measured.
  // The sum has 64 bits, so a large count fails the check instead of wrapping.
  if (!run.stride || !run.reader.Has(padding + bytes)) return D3DERR_COMMAND_UNPARSED;
  run.reader.Skip(padding);
  CtxSetStreamSource(run.state, 0, {.kind = kSourceCall, .address = reinterpret_cast<uint32_t>(run.reader.Position()),
                                    .stride = run.stride, .size = static_cast<uint32_t>(bytes)});
  run.reader.Skip(static_cast<uint32_t>(bytes));
  // The next command begins at a whole word, too.
  run.reader.Skip(std::min<uint32_t>(-static_cast<uint32_t>(bytes) & 3, run.reader.Left()));
  // No offset is given: the source already begins at the first vertex, and dwVertexOffset belongs
  // to the call's own vertices.
  const HRESULT answer = Dp2Draw(run, kind, count, {}, {.edgeFlags = edgeFlags});
  // Stream 0 still points into the commands. Later draws expect the call's vertices there, so they
  // are bound again.
  Dp2BindLegacyStream(&run);
  return answer;
}

}  // namespace

HRESULT CmdPoints(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    // The low half is the number of points, the high half the first vertex: 0x000A0003 draws 3
    // points from vertex 10 on.
    const uint32_t word = run.reader.Word();
    Dp2Draw(run, kPixelPoints, word & 0xFFFF, CallOffset(run), {.first = word >> 16});
  }
  return 0;
}

HRESULT CmdLineList(Dp2ParseState& run, uint32_t count) { return DrawFromStart(run, kLineList, count); }
HRESULT CmdLineStrip(Dp2ParseState& run, uint32_t count) { return DrawFromStart(run, kLineStrip, count); }
HRESULT CmdTriangleList(Dp2ParseState& run, uint32_t count) { return DrawFromStart(run, kTriangleList, count); }
HRESULT CmdTriangleStrip(Dp2ParseState& run, uint32_t count) { return DrawFromStart(run, kTriangleStrip, count); }
HRESULT CmdTriangleFan(Dp2ParseState& run, uint32_t count) { return DrawFromStart(run, kTriangleFan, count); }

HRESULT CmdIndexedLineList(Dp2ParseState& run, uint32_t count) {
  return DrawIndexedHere(run, kIndexedLines, count, 0, count * sizeof(D3DHAL_DP2INDEXEDLINELIST));
}
HRESULT CmdIndexedTriangleList(Dp2ParseState& run, uint32_t count) {
  // A record has three indices and a half word of edge flags. 10 triangles so take 80 bytes of the
  // stream, though the draw counts 30 indices.
  return DrawIndexedHere(run, kEdgeTriangles, count, 0, count * sizeof(D3DHAL_DP2INDEXEDTRIANGLELIST));
}
HRESULT CmdIndexedLineList2(Dp2ParseState& run, uint32_t count) { return DrawIndexedFromStart(run, kLineList, count); }
HRESULT CmdIndexedLineStrip(Dp2ParseState& run, uint32_t count) { return DrawIndexedFromStart(run, kLineStrip, count); }
HRESULT CmdIndexedTriangleList2(Dp2ParseState& run, uint32_t count) {
  return DrawIndexedFromStart(run, kTriangleList, count);
}
HRESULT CmdIndexedTriangleStrip(Dp2ParseState& run, uint32_t count) {
  return DrawIndexedFromStart(run, kTriangleStrip, count);
}
HRESULT CmdIndexedTriangleFan(Dp2ParseState& run, uint32_t count) {
  return DrawIndexedFromStart(run, kTriangleFan, count);
}

HRESULT CmdTriangleFanImmediate(Dp2ParseState& run, uint32_t count) {
  if (!run.reader.Has(sizeof(D3DHAL_DP2TRIANGLEFAN_IMM))) return D3DERR_COMMAND_UNPARSED;
  // The edge flags stand before the padding, so they must be read before DrawVerticesHere aligns
  // the reader.
  const uint32_t edgeFlags = run.reader.Word();
  return DrawVerticesHere(run, kEdgeFan, count, edgeFlags);
}
HRESULT CmdLineListImmediate(Dp2ParseState& run, uint32_t count) { return DrawVerticesHere(run, kLineList, count, 0); }

HRESULT CmdClippedTriangleFan(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2CLIPPEDTRIANGLEFAN>();
    // Each fan brings its own offset in bytes, which is used in place of the call's
    // dwVertexOffset.
    Dp2Draw(run, kEdgeFan, record.PrimitiveCount, {.bytes = record.FirstVertexOffset},
            {.edgeFlags = record.dwEdgeFlags});
  }
  return 0;
}

// ---- Programs that bind their vertices ------------------------------------------------------------------------------

HRESULT CmdDrawPrimitive(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2DRAWPRIMITIVE>();
    uint32_t kind;
    // An unknown type ends the command, but the records before it have been drawn already.
    if (!KindOf(record.primType, &kind)) return D3DERR_COMMAND_UNPARSED;
    // The streams are bound by the program, so the call's offset has no part in this: VStart
    // counts vertices within them.
    Dp2Draw(run, kind, record.PrimitiveCount, {}, {.first = record.VStart});
  }
  return 0;
}

HRESULT CmdDrawPrimitive2(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2DRAWPRIMITIVE2>();
    uint32_t kind;
    if (!KindOf(record.primType, &kind)) return D3DERR_COMMAND_UNPARSED;
    Dp2Draw(run, kind, record.PrimitiveCount, {.bytes = record.FirstVertexOffset}, {});
  }
  return 0;
}

HRESULT CmdDrawIndexedPrimitive(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2DRAWINDEXEDPRIMITIVE>();
    uint32_t kind;
    if (!KindOf(record.primType, &kind)) return D3DERR_COMMAND_UNPARSED;
    // The base is in vertices and the start in indices, while the second form of this command
    // gives both in bytes.
    Dp2Draw(run, kind, record.PrimitiveCount, {.vertices = record.BaseVertexIndex},
        {.first = record.StartIndex, .isIndexed = TRUE});
  }
  return 0;
}

HRESULT CmdDrawIndexedPrimitive2(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2DRAWINDEXEDPRIMITIVE2>();
    uint32_t kind;
    if (!KindOf(record.primType, &kind)) return D3DERR_COMMAND_UNPARSED;
    // The offset is signed in the record and keeps its bits here: -16 becomes 0xFFFFFFF0.
    Dp2Draw(run, kind, record.PrimitiveCount, {.bytes = static_cast<uint32_t>(record.BaseVertexOffset)},
        {.indexBytes = record.StartIndexOffset, .isIndexed = TRUE});
  }
  return 0;
}

// ---- The call's vertices --------------------------------------------------------------------------------------------

BOOL FindCallVertices(Dp2ParseState* run) {
  const D3DNTHAL_DRAWPRIMITIVES2DATA& data = *run->data;
  // The flag decides first: with it set, lpDDVertex isn't looked at.
  if (data.dwFlags & D3DHALDP2_USERMEMVERTICES) {
    run->vertices = reinterpret_cast<uint32_t>(data.lpVertices);
    run->vertexBytes = 0x7FFFFFFF;  // reads are guarded
  } else if (const DD_SURFACE_LOCAL* surface = data.lpDDVertex; surface && surface->lpGbl) {
    run->vertices = surface->lpGbl->fpVidMem;
    run->vertexBytes = surface->lpGbl->dwLinearSize;
    // The driver's own have no address that would mean anything here.
    if (!(surface->ddsCaps.dwCaps & DDSCAPS_SYSTEMMEMORY)) run->buffer = surface->lpSurfMore->dwSurfaceHandle;
  }
  // FALSE if the address and the call's offset add up to zero, which leaves nothing to read from.
  return run->vertices + data.dwVertexOffset != 0;
}

namespace {

VertexSource CallSource(const Dp2ParseState& run, uint32_t stride) {
  // A buffer of the driver is named by its handle, and no size is passed on for it.
  if (run.buffer) return {.kind = kSourceBuffer, .address = run.buffer, .stride = stride};
  const D3DNTHAL_DRAWPRIMITIVES2DATA& data = *run.data;
  // The size counts from the start of the memory, so the offset is part of it: offset 64 and 100
  // vertices of 32 bytes make 3264. It is cut to what the memory has, and without a length all of
  // that counts.
  const uint64_t bytes =
      data.dwVertexLength ? data.dwVertexOffset + uint64_t{stride} * data.dwVertexLength : run.vertexBytes;
  return {.kind = data.dwFlags & D3DHALDP2_USERMEMVERTICES ? kSourceUser : kSourceCall, .address = run.vertices,
          .stride = stride, .size = static_cast<uint32_t>(std::min<uint64_t>(bytes, run.vertexBytes))};
}

}  // namespace

void Dp2BindLegacyStream(Dp2ParseState* run) {
  // Needs the fields that FindCallVertices fills. The format serves twice: it gives the stride,
  // and it is set as the vertex shader.
  const uint32_t format = run->data->dwVertexType;
  run->stride = VertexBytes(format);
  D3dSetVertexShader(run->state, format);
  CtxSetStreamSource(run->state, 0, CallSource(*run, run->stride));
}

HRESULT CmdSetStreamSourceUm(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2SETSTREAMSOURCEUM>();
    // The stride comes from the program, so it is limited before it becomes part of a source.
    CtxSetStreamSource(run.state, record.dwStream, CallSource(run, std::min(record.dwStride, kMostStride)));
  }
  return 0;
}

void FinishDraws(Dp2ParseState* run) {
  // Flushes only what draws have left behind. The flag is cleared after it, so a second call
  // without a draw between them emits nothing.
  if (run->hasDrawn) EmitTargetFlush(run->context->targets, kFlushColour | kFlushDepth);
  run->hasDrawn = FALSE;
}

void Dp2End(Dp2ParseState* run) {
  CVertexPipeline* pipeline = run->state->pipeline;
  // When vertices were used, a fence packet follows below, and the flush can go out with its kick.
  const uint32_t kick = pipeline->usedCount ? uint32_t{kFlushWithNextKick} : 0;  // the vertices' fence has one
  if (run->hasDrawn) EmitTargetFlush(run->context->targets, kFlushColour | kFlushDepth | kick);
  // Sources may point into this call's commands or vertices, which the next call must not read
  // through them.
  D3dForgetCallSources(run->state);
  if (pipeline->usedCount) EmitFencePacket(pipeline);

  // The program writes the next vertices as soon as the call returns, without asking.
  const CSurfaceView* view = run->buffer ? run->context->FindView(kViewBuffer, run->buffer) : nullptr;
  // Goes on only for a buffer of the driver that the runtime wants swapped or that is still
  // locked. In the other cases the program has to lock it before it writes again.
  if (!view || !view->buffer || !(run->data->dwFlags & D3DHALDP2_SWAPVERTEXBUFFER || view->buffer->lockCount)) return;
  // The lock is taken only for what it does to the buffer, so it is given back at once. If it
  // fails, there is nothing to unlock.
  if (RenamableBufferLock(view->buffer, TRUE, FALSE)) RenamableBufferUnlock(view->buffer);
}

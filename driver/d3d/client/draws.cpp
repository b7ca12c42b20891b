// Packets that draw.
#include <algorithm>

#include "driver/d3d/client/draws.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/vertex_memory.h"
#include "driver/d3dbackend/vertex_declaration.h"
#include "driver/ring/indirect_buffer.h"

namespace {

// The engine tells the program that it has come so far.
void PutDrawFence(const ClientRun& run, uint32_t value) {
  const CClientContext* context = run.context;
  // Without a slot there is no address to write to, and the value is then left out silently.
  if (!context->mayPresent || !context->slot.deviceAddress) return;
  CIndirectCmdBuffer* buffer = run.pdev->adapter->indirectBuffer;
  // Four words: the leading 2, which goes with two values, then the packet's header, the value and
  // the address. RunOwnRange looks for this same form in a program's own commands.
  uint32_t* at = buffer->Reserve(4);
  at[0] = 2;
  PutPacket<kPktRetireValue, kPktRetireAddress>(at + 1, value, context->slot.deviceAddress);
}

}  // namespace

void PutPatternStart(const ClientRun& run) {
  constexpr uint32_t kOther = 4;  // the engine looks whether it has changed
  // Flipping one bit makes the value differ from the one sent before, 4 after 0 and 0 after 4. It
  // is kept in the context, so the alternation goes on from one packet to the next.
  run.context->patternStart ^= kOther;
  uint32_t* at = run.pdev->adapter->indirectBuffer->Reserve(3);
  at[0] = 1;
  PutPacket<kPktPatternStart>(at + 1, run.context->patternStart);
}

namespace {

// After a draw in a window that is seen in one piece, everything is set up for more of its kind, as long as nothing
// changes.
uint32_t PreparedKind(const ClientRun& run, uint32_t kind) {
  const CD3dRenderState* state = run.context->current->state;
  // With one clip rectangle, one drawable and one part of the target, DrawInWindow calls its
  // function once. The state it leaves is then right for the following draw; with more, it would
  // fit just the last piece.
  const bool isOnce =
      run.clip.count == 1 && run.context->drawables.Size() < 2 && state->context->targets->parts == 1;
  // Whoever keeps fragments counts draws.
  return isOnce && run.hasDrawn && !state->hasFailed && !state->context->targets->keepsFragments ? kind : kClientKinds;
}

}  // namespace

uint32_t PacketVertices(ClientRun& run, uint32_t count) {
  if (!run.context->target) return kClientNoTarget;
  CD3dRenderState* state = run.State();
  const VertexSource before = state->streams.streams[0];
  uint32_t status = kClientDone, prepared = kClientKinds;
  for (; count && !status; --count) {
    if (!run.reader.Has(sizeof(ClientVertices))) return kClientUnknownPacket;
    const auto record = run.reader.Read<ClientVertices>();
    // The size is worked out again only when the layout differs from the last one or none is known
    // yet. It stays in the context, so later packets profit as well.
    if (!run.context->vertexBytes || !(run.context->vertexInput == record.input)) {
      run.context->vertexInput = record.input;
      run.context->vertexBytes = ClientVertexSize(record.input, 0);
    }
    const uint32_t stride = run.context->vertexBytes;
    // Multiplied in 64 bits: 0x10000000 vertices of 16 bytes would wrap to 0 in 32 bits and pass
    // the check below. Once Has agrees, the number fits the narrower casts.
    const uint64_t bytes = uint64_t{record.count} * stride;
    if (!run.reader.Has(bytes)) {
      status = kClientUnknownPacket;
      break;
    }
    const uint32_t address = reinterpret_cast<uint32_t>(run.reader.Position());
    run.reader.Skip(static_cast<uint32_t>(bytes));
    // The vertices have been skipped by now, so a record of unknown kind is dropped and the reader
    // stands at the next one.
    if (record.kind >= kClientKinds) continue;
    // Nothing to draw, but the program may wait for the fence, so it is put all the same.
    if (!bytes) {
      if (record.hasFence) PutDrawFence(run, record.fence);
      continue;
    }
    VertexInputDescCopy(state, record.input);
    const VertexSource source = {
        .kind = kSourceCall, .address = address, .stride = stride, .size = static_cast<uint32_t>(bytes)};
    // The pipeline first tries to exchange just the vertices. If it can't, the stream is set the
    // long way and the preparation is void, which sends this record through DrawInWindow.
    if (!VertexPipelineReplaceVertices(state->pipeline, state, source)) {
      CtxSetStreamSource(state, 0, source);
      prepared = kClientKinds;
    }
    // The short path leaves out clipping and validation. It has to restart the line pattern
    // itself, which DrawInWindow otherwise does before calling its function.
    if (record.kind == prepared) {
      StartPattern(run);
      VertexPipelineDraw(state->pipeline, {.count = record.count});
    } else {
      DrawInWindow(&run, kAllDrawables, [&](CD3dRenderState* target) {
        D3dDraw(target, kKinds[record.kind], {}, {.count = record.count}, &run.hasDrawn);
      });
      prepared = PreparedKind(run, record.kind);
    }
    // Put after the draw, so the engine comes to the value behind the vertices that it stands for.
    if (record.hasFence) PutDrawFence(run, record.fence);
  }
  CtxSetStreamSource(state, 0, before);
  return status;
}

// ---- From buffers and streams ---------------------------------------------------------------------------------------

namespace {

void DrawIndices(ClientRun* run, uint32_t kind, const VertexSource& source, uint32_t count) {
  // DrawInWindow fetches the state anew for each drawable, so the indices are set on the state
  // handed in, not once beforehand.
  DrawInWindow(run, kAllDrawables, [&](CD3dRenderState* state) {
    CtxSetIndexSource(state, source);
    D3dDraw(state, kind, {}, {.count = count, .isIndexed = TRUE}, &run->hasDrawn);
  });
  // DrawIndexRange may free the copied indices right after this, so the current state must not go
  // on naming them.
  CtxSetIndexSource(run->State(), {});
}

// The indices lie in a buffer of the client, or in its own memory. What only the program sees is copied.
void DrawIndexRange(ClientRun* run, uint32_t kind, uint32_t stride, ClientRange range) {
  // Bit 0 of the start is a flag, not part of the address: with 16-bit indices it says that the
  // last one is padding. A range from 0x1001 to 0x1010 starts at 0x1000, has 16 bytes and counts 8
  // - 1 = 7 indices.
  const uint32_t start = range.start & ~(stride - 1), end = range.end & ~3u;
  if (end <= start) return;
  const uint32_t bytes = end - start, count = bytes / stride - (stride == 2 && range.start & 1);
  VertexSource source = {.kind = kSourceCall, .stride = stride, .size = bytes};
  uint8_t* copy = nullptr;
  const CClientBuffer* vertices = run->context->vertexBuffer;
  // With a vertex buffer in the client's own memory, the range already is an address of the
  // program. Otherwise `seen` stays 0 until one of the buffers below turns out to hold the range.
  uint32_t seen = vertices && vertices->IsClients() ? start : 0;
  for (const auto& [handle, buffer] : run->context->client->buffers) {
    if (!buffer->Holds(start, bytes)) continue;
    // The low two bits of a device address tell the memory space, as RunRange uses them, so they
    // are masked off before the subtraction. A buffer with memory for the driver supplies the
    // source directly; else the same offset is applied to its address in the program.
    const uint32_t offset = start - (buffer->deviceAddress & ~3u);
    if (buffer->Memory()) source = buffer->Source(stride, offset);
    else seen = buffer->userAddress + offset;
    break;
  }
  if (!source.address) {
    constexpr uint32_t kMostCopied = 64 << 20;  // the program may say anything
    if (!seen || bytes > kMostCopied) return;
    copy = static_cast<uint8_t*>(DevAlloc(bytes));
    // A failed allocation and a failed copy end alike: the draw is dropped without a status, and
    // the packet goes on with its next range.
    if (!copy || !KernelCopyFromUser(copy, reinterpret_cast<const void*>(seen), bytes)) {
      DevFree(copy);
      return;
    }
    source.address = reinterpret_cast<uint32_t>(copy);
  }
  DrawIndices(run, kind, source, count);
  DevFree(copy);
}

void SetFirstStreamOffset(CD3dRenderState* state, uint32_t offset) {
  if (state->streams.streams[0].offset == offset) return;
  // Only the offset changes; address, stride and size are carried over from the stream's present
  // source.
  VertexSource source = state->streams.streams[0];
  source.offset = offset;
  CtxSetStreamSource(state, 0, source);
}

}  // namespace

uint32_t PacketRangeDraws(ClientRun& run, uint32_t count) {
  CClientContext* context = run.context;
  if (!context->target) return kClientNoTarget;
  for (uint32_t prepared = kClientKinds; count; --count) {
    if (!run.reader.Has(sizeof(ClientRangeDraw))) return kClientUnknownPacket;
    const auto record = run.reader.Read<ClientRangeDraw>();
    if (!run.reader.Has(uint64_t{record.words} * 4)) return kClientUnknownPacket;
    // The ranges get a reader of their own. Whatever is read or left over there, the main reader
    // stands at the next record.
    CommandReader ranges = run.reader.Take(record.words * 4);
    if (record.kind >= kClientKinds) continue;
    const uint32_t kind = kKinds[record.kind];
    const CClientBuffer* buffer = context->vertexBuffer;
    // A range has two pairs of start and end. The second pair applies when the buffer's second
    // choice is current or its memory is the client's own.
    const bool isSecond = buffer && (buffer->choice == 2 || buffer->IsClients());
    if (buffer) SetFirstStreamOffset(run.State(), record.offset);
    const auto next = [&] {
      const auto range = ranges.Read<ClientRange>();
      return isSecond ? ClientRange{range.otherStart, range.otherEnd, 0, 0} : range;
    };
    if (record.source == kRangeOfVertices) {
      const CommandReader all = ranges;
      constexpr uint32_t kWords = sizeof(ClientRange) / 4;
      // Skips two words, so that each step of kWords lands on the second pair of a range. Thus the
      // pipeline can walk the records in place without a copy.
      const auto* records = reinterpret_cast<const uint32_t*>(all.Position()) + (isSecond ? 2 : 0);
      const uint32_t many = all.Left() / sizeof(ClientRange);
      CD3dRenderState* own = run.State();
      const BOOL isPatterned = own->vertex.clientFlags.lineStipple;
      // The last condition draws: if the pipeline takes the ranges, the work is done and the body
      // is left out. Patterned lines don't go this way, because the pattern has to start again for
      // each range.
      if (record.kind != prepared || isPatterned || own->streams.dirty ||
          !VertexPipelineDrawRanges(own->pipeline, records, kWords, many)) {
        DrawInWindow(&run, kAllDrawables, [&](CD3dRenderState* state) {
          if (!D3dPrepareDraw(state, kind, {}, &run.hasDrawn)) return;
          if (isPatterned || !VertexPipelineDrawRanges(state->pipeline, records, kWords, many)) {
            // DrawInWindow may call this for several parts or drawables, so the reader goes back
            // to the first range each time.
            ranges = all;
            while (ranges.Has(sizeof(ClientRange))) {
              const ClientRange range = next();
              if (range.end <= range.start) continue;
              StartPattern(run);
              VertexPipelineDraw(state->pipeline, {.count = range.end - range.start, .first = range.start});
            }
          }
          D3dNoteDraw(state);
        });
      }
      prepared = PreparedKind(run, record.kind);
    } else if (record.source == kRangeOfIndices16 || record.source == kRangeOfIndices32) {
      // Drawing with indices changes the index source and goes through the window, so what was
      // prepared for plain vertices no longer holds.
      prepared = kClientKinds;
      while (ranges.Has(sizeof(ClientRange)))
        DrawIndexRange(&run, kind, record.source == kRangeOfIndices16 ? 2 : 4, next());
    }
    if (record.hasFence && !(buffer && buffer->IsClients())) PutDrawFence(run, record.fence);
  }
  return kClientDone;
}

uint32_t PacketIndexedDraws(ClientRun& run, uint32_t count) {
  if (!run.context->target) return kClientDone;
  for (; count; --count) {
    const auto record = run.reader.Read<ClientIndexedDraw>();
    const CClientStream* stream = ClientFind(run.context->client->streams, record.stream);
    if (!stream || !stream->view || record.kind >= kClientKinds) continue;
    DrawInWindow(&run, kFirstDrawable, [&](CD3dRenderState* state) {
      // The indices are named by the view's handle rather than by an address. The record's offset
      // into them travels in `indexBytes` below.
      CtxSetIndexSource(state, {.kind = kSourceBuffer, .address = stream->view->handle, .stride = record.indexBytes});
      const VertexRun vertices = {.count = record.count, .indexBytes = record.offset, .isIndexed = TRUE};
      D3dDraw(state, kKinds[record.kind], {}, vertices, &run.hasDrawn);
    });
  }
  return kClientDone;
}

// ---- What clients have written for the engine -----------------------------------------------------------------------

namespace {

constexpr uint32_t kTailBytes = 16;

// `prepared` is the kind that needs no setting up, as the packet's last record had it.
void RunRange(ClientRun* run, Passes passes, uint32_t kind, uint32_t start, uint32_t end, BOOL hasTail,
              uint32_t* prepared) {
  const CClientBuffer* buffer = run->context->vertexBuffer;
  // Callers have made sure that there is a vertex buffer. Joining both ends with | tests their
  // alignment at once, and Holds keeps the engine from running commands outside the buffer.
  if (kind >= kClientKinds || end <= start || (start | end) & 3 || !buffer->Holds(start, end - start)) return;
  if (hasTail && end - start < kTailBytes) return;
  // The last 16 bytes are split off when there is a tail: an end of 0x2000 makes the draws stop at
  // 0x1FF0. The draws may run several times, for several parts of the window, but the tail must
  // run once.
  const uint32_t space = buffer->deviceAddress & 3, last = hasTail ? end - kTailBytes : end;
  CIndirectCmdBuffer* commands = run->pdev->adapter->indirectBuffer;
  if (kind == *prepared) {
    StartPattern(*run);
    // What the driver has written so far is closed first, so that the engine gets it ahead of the
    // program's commands.
    DmaFlushWithoutKick(commands);
    IndirectBufferPut(commands, start, last, commands->rangeStartFlags, space);
  } else {
    DrawInWindow(run, passes, [&](CD3dRenderState* state) {
      if (!D3dPrepareDraw(state, kKinds[kind], {}, &run->hasDrawn)) return;
      DmaFlushWithoutKick(commands);
      IndirectBufferPut(commands, start, last, commands->rangeStartFlags, space);
      D3dNoteDraw(state);
    });
    *prepared = PreparedKind(*run, kind);
  }
  // A context that may not present gets no tail, just as PutDrawFence writes nothing for it.
  if (!hasTail || !run->context->mayPresent) return;
  DmaFlushWithoutKick(commands);
  IndirectBufferPut(commands, last, end, commands->rangeStartFlags, space);
}

// The same in memory that the engine doesn't reach. The driver reads the draws and sends its own.
void RunOwnRange(ClientRun* run, uint32_t kind, uint32_t start, uint32_t end) {
  enum Form : uint32_t { kShortIndices = 1, kIndices = 2, kVertices = 3, kShortIndexRanges = 6, kIndexRanges = 7 };
  constexpr uint32_t kMost = 16 << 20, kStoreHeader = PacketHeader(kPktRetireValue, kPktRetireAddress);
  // Bit 0 of the end is a flag for a stored value behind the draws; the address itself is whole
  // words. If `last` lies before `start`, the difference wraps, but the next line refuses that
  // case by comparing the two directly.
  const uint32_t last = end & ~3u, bytes = last - start;
  if (kind >= kClientKinds || start & 3 || last <= start || bytes > kMost) return;
  const CKeptPackets kept(start, bytes);
  if (!kept.Words()) return;
  CommandReader commands(kept.Words(), bytes);
  while (commands.Has(8)) {
    const uint32_t frame = commands.Word();
    if (frame == 2 && commands.Has(12) && end & 1) {
      // A stored value at the end. It goes to the context's slot, wherever the program wants it.
      if (const uint32_t header = commands.Word(); header == kStoreHeader) PutDrawFence(*run, commands.Word());
      return;
    }
    // Bits 26 to 28 hold the form and the low 16 bits the count less one. The frame 0x0F00001F is
    // form 3 with 32 words, which makes 16 pairs of first and end vertex.
    const uint32_t form = frame >> 26 & 7, count = (frame & 0xFFFF) + 1;
    // Two short indices share a word, rounded up: 5 indices take 3 words.
    const uint32_t words = form == kShortIndices ? (count + 1) / 2 : count;
    // A frame without both bits 24 and 25, or with more data than is left, ends the whole range,
    // since the start of the next frame can't be told from it.
    if ((frame >> 24 & 3) != 3 || !commands.Has(uint64_t{words} * 4)) return;
    CommandReader data = commands.Take(words * 4);
    if (form == kShortIndices || form == kIndices) {
      // Loops are closed by the driver.
      if (kKinds[kind] == kLineLoop && form == kIndices) continue;
      const uint32_t stride = form == kShortIndices ? 2 : 4;
      DrawIndices(run, kKinds[kind],
                  {.kind = kSourceCall,
                   .address = reinterpret_cast<uint32_t>(data.Position()),
                   .stride = stride,
                   .size = words * 4},
                  count);
      continue;
    }
    for (; data.Has(8);) {
      const uint32_t from = data.Word(), to = data.Word();
      if (form == kShortIndexRanges || form == kIndexRanges) {
        // These are addresses, not indices. DrawIndexRange looks for a buffer that holds them and
        // otherwise reads them from the program's memory.
        DrawIndexRange(run, kKinds[kind], form == kShortIndexRanges ? 2 : 4, {from, to, 0, 0});
      } else if (form == kVertices && to > from) {
        DrawInWindow(run, kAllDrawables, [&](CD3dRenderState* state) {
          D3dDraw(state, kKinds[kind], {}, {.count = to - from, .first = from}, &run->hasDrawn);
        });
      }
    }
  }
}

// The program's commands may have set these themselves.
void ForgetStreams(const ClientRun& run) {
  // Marking the groups as dirty makes the driver send them again with a later draw, instead of
  // relying on its shadow.
  run.context->current->shadow->dirty[0].groups[0] |= kGroupStreams | kGroupStrides | kGroupPrimitive;
}

}  // namespace

uint32_t PacketBufferRanges(ClientRun& run, uint32_t count) {
  const CClientBuffer* buffer = run.context->vertexBuffer;
  if (!run.context->target || !buffer || buffer->IsClients()) return kClientDone;
  SetFirstStreamOffset(run.State(), 0);
  // Shared by the whole packet: records of one kind that follow each other can skip DrawInWindow
  // from the second on.
  uint32_t prepared = kClientKinds;
  for (; count; --count) {
    const auto record = run.reader.Read<ClientBufferRange>();
    const bool isFirst = buffer->choice == 1;
    const uint32_t start = isFirst ? record.start : record.otherStart, end = isFirst ? record.end : record.otherEnd;
    RunRange(&run, kFirstDrawable, record.kind, start, end, TRUE, &prepared);
  }
  ForgetStreams(run);
  return kClientDone;
}

uint32_t PacketOffsetRanges(ClientRun& run, uint32_t count) {
  CClientContext* context = run.context;
  if (!context->target) return kClientNoTarget;
  const CClientBuffer* buffer = context->vertexBuffer;
  WindowClip clip;
  // Asked before the records are read, so that the program learns that nothing is seen, and none
  // of its ranges run.
  if (!ClipToTarget(run, &clip) || !clip.count) return kClientWindowIsHidden;
  for (; count; --count) {
    if (!run.reader.Has(sizeof(ClientOffsetRange))) return kClientUnknownPacket;
    const auto record = run.reader.Read<ClientOffsetRange>();
    if (record.hasDescriptors) {
      if (!run.reader.Has(8)) return kClientUnknownPacket;
      run.reader.Skip(4);
      // Of the two words in front of the descriptors, the first is passed over and the second
      // counts them, at 12 bytes each. They are skipped, not used.
      const uint64_t bytes = uint64_t{run.reader.Word()} * 12;
      if (!run.reader.Has(bytes)) return kClientUnknownPacket;
      run.reader.Skip(static_cast<uint32_t>(bytes));
    }
    if (!buffer) continue;  // with streams alone there is nothing to run
    const bool isFirst = buffer->choice == 1 && !buffer->IsClients();
    SetFirstStreamOffset(run.State(), isFirst ? record.offset : record.otherOffset);
    if (buffer->IsClients()) {
      RunOwnRange(&run, record.kind, record.otherStart, record.otherEnd);
      continue;
    }
    // Here too bit 0 of the end tells of a tail: 0x2001 becomes an end of 0x2000 with `hasTail`
    // set.
    const uint32_t end = isFirst ? record.end : record.otherEnd;
    uint32_t prepared = kClientKinds;  // its vertices lie elsewhere than those of the record before
    RunRange(&run, kAllDrawables, record.kind, isFirst ? record.start : record.otherStart, end & ~1u, end & 1,
             &prepared);
  }
  ForgetStreams(run);
  return kClientDone;
}

void FinishClientDraws(ClientRun* run) {
  CD3dContext* context = run->context->current;
  // Who has drawn nothing yet has no targets to flush, but may wait for a fence.
  if (!EmitTargetFlush(context->targets, kFlushColour | kFlushDepth)) DmaFlush(run->pdev->adapter->indirectBuffer);
  run->hasDrawn = FALSE;
  // Sources of kind kSourceCall point into the commands or into copies that live no longer than
  // the call, so the state has to drop them before other draws come.
  D3dForgetCallSources(context->state);
  EmitFencePacket(context->state->pipeline);
}

/*
 * Draws runs of vertices, either by pointing the engine at their memory or by copying them into
 * the command stream. VertexPipelineUpdate resolves the marked streams, settles for all the used
 * ones together whether they are fetched, and works out which vertices exist; VertexPipelineDraw
 * picks its way by these results, so an update has to come between a change and a draw. Runs that
 * are too long for one command are cut into parts by kCuts. Chunks that the engine fetches from
 * are gathered in `used` until EmitFencePacket gives them a serial. Copying overwrites the stream
 * registers, which `hasOwnStreams` remembers.
 */
#include "driver/d3d/vertex_pipeline.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "driver/chip/serials.h"
#include "driver/core/settings.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/software_vertices.h"
#include "driver/ring/renamable_buffer.h"
#include "driver/state/register_shadow.h"

CVertexPipeline::CVertexPipeline(CD3dContext* context)
    : context(context), hasEngine(SettingValue(context->adapter->settings, Setting::TessaryEnable)) {}

namespace {

using VertexStream = CVertexPipeline::VertexStream;
using StreamMapping = CVertexPipeline::StreamMapping;

void Resolve(const CD3dContext& context, const VertexSource& source, VertexStream* to) {
  // Starts afresh, so nothing of the former source survives. A source that can't be resolved keeps
  // just its stride.
  VertexStream& stream = *to = {.stride = std::min(source.stride, kMostStride)};
  if ((source.kind == kSourceUser || source.kind == kSourceCall) && source.address) {
    stream.road = CVertexPipeline::kCopied;
    // Memory of the user is read under guard, because it can fault in the middle of a copy; that
    // of the call isn't.
    stream.isGuarded = source.kind == kSourceUser;
    stream.address = stream.memory = source.address;
    stream.size = source.size;
  } else if (source.kind == kSourceClient) {
    // The choice is made by whether the engine has an address for the memory. `memory` keeps the
    // processor's address in both cases, for those who have to read the source themselves.
    stream.road = source.engineAddress ? CVertexPipeline::kFetched : CVertexPipeline::kCopied;
    stream.isGuarded = !source.engineAddress;
    stream.address = source.engineAddress ? source.engineAddress : source.address;
    stream.memory = source.address;
    stream.offset = source.offset;
    stream.size = source.size;
  } else if (source.kind == kSourceBuffer) {
    // For buffers the address is a handle.
    CSurfaceView* view = context.FindView(kViewBuffer, source.address);
    if (!view || !view->IsBound()) return;
    stream.view = view;
    stream.size = view->size;
    stream.offset = source.offset;
    stream.road = CVertexPipeline::kCopied;
    if (view->location != kViewInSystem && view->buffer) {
      const CCmdBufferChunk* chunk = view->buffer->current;
      stream.road = CVertexPipeline::kFetched;
      // Remembered to find out later whether the buffer has moved on to another chunk, as
      // VertexPipelineFindRenamed does.
      stream.chunk = chunk;
      // The kind of placement travels in the low bits of the address, so whoever adds offsets has
      // to keep these bits intact.
      stream.address = chunk->busBase | chunk->placementKind;
    }
  }
}

// ---- What the engine fetches ----------------------------------------------------------------------------------------

template <class T>
void Store(T* field, T value, ShadowDirty* dirty, ShadowGroup group) {
  // An unchanged value leaves no mark, so its group isn't sent again for nothing.
  if (*field == value) return;
  *field = value;
  dirty->groups[0] |= group;
}

// The fields add up to 32 bits, as std::bit_cast demands of a type that is made from one word.
struct FetchWord {
  uint32_t offset : 8;  // dwords into the vertex
  uint32_t stream : 3;
  uint32_t conversion : 4;
  uint32_t input : 4;
  uint32_t mask : 4;
  uint32_t ones : 4;
  uint32_t : 5;
};

void PipelineMapElements(CVertexPipeline* pipeline, const DrawSetup& setup) {
  pipeline->mappingCount = 0;
  // One copied stream among those used is enough to have all of them copied, and without the
  // engine nothing is fetched.
  pipeline->isFetched = pipeline->hasEngine;
  pipeline->hasWholeVertices = TRUE;
  // How many dwords of a stream's vertex are read: an element at offset 3 with a mask of 0b111
  // reaches 6.
  uint32_t reach[kVertexStreams] = {}, seen = 0;
  for (uint32_t i = 0; i < setup.elements; ++i) {
    const FetchWord word = std::bit_cast<FetchWord>(setup.fetchWords[i]);
    if (word.mask)
      reach[word.stream] =
          std::max(reach[word.stream], word.offset + static_cast<uint32_t>(std::popcount(word.mask + 0u)));
    // Mappings stand in the order in which the elements first name their streams, once for each.
    // Copied vertices are put together in the same order.
    if (seen >> word.stream & 1) continue;
    seen |= 1u << word.stream;
    pipeline->mappings[pipeline->mappingCount++] = {
        .stream = word.stream, .offset = 0, .stride = 0, .dwords = 0, .reach = 0};
    if (pipeline->streams[word.stream].road == CVertexPipeline::kCopied) pipeline->isFetched = FALSE;
  }
  for (uint32_t i = 0; i < pipeline->mappingCount; ++i) {
    StreamMapping& mapping = pipeline->mappings[i];
    mapping.stride = pipeline->streams[mapping.stream].stride;
    mapping.reach = 4 * reach[mapping.stream];
    // From a single stream whole vertices are copied, many at once.
    const BOOL isWhole = pipeline->mappingCount == 1;
    // A lone stream with a stride of 24 has 6 dwords even when 4 are read. Among several streams
    // just the 4 are copied.
    mapping.dwords = isWhole ? mapping.stride / 4 : reach[mapping.stream];
    // Can happen with a lone stream: a stride of 12 copies 3 dwords, and an element that reaches 4
    // would read into the next vertex. Then nothing is drawn.
    if (!pipeline->isFetched && reach[mapping.stream] > mapping.dwords) pipeline->hasWholeVertices = FALSE;
  }
}

void SetElements(const CVertexPipeline& pipeline, const DrawSetup& setup, VertexFetchBlock* block) {
  constexpr uint32_t kLast = 1u << 31;
  uint32_t first[kVertexStreams] = {};  // a stream's part of copied vertices
  // With parts of 3 and 2 dwords the second stream begins at 3, so its element at offset 1 is
  // found at 4.
  for (uint32_t i = 0, dwords = 0; i < pipeline.mappingCount; dwords += pipeline.mappings[i++].dwords)
    first[pipeline.mappings[i].stream] = dwords;
  const uint32_t count = std::min<uint32_t>(setup.elements, std::size(block->elements));
  for (uint32_t i = 0; i < count; ++i) {
    const FetchWord word = std::bit_cast<FetchWord>(setup.fetchWords[i]);
    // Copied vertices come as one stream, number 0, whatever streams they were gathered from.
    const uint32_t stream = pipeline.isFetched ? word.stream : 0;
    const uint32_t offset = pipeline.isFetched ? word.offset : word.offset + first[word.stream];
    // The last element carries a bit of its own, so a change in the count also changes the word of
    // the element that ends the list.
    const uint32_t element = stream | (offset & 255) << 4 | word.conversion << 12 | word.input << 16 | word.mask << 22 |
                             word.ones << 26 | (i + 1 == count ? kLast : 0);
    Store(&block->elements[i], element, block->dirty, kGroupElements);
  }
  Store(&block->elementCount, count, block->dirty, kGroupElements);
}

constexpr int64_t kUnbounded = INT32_MAX;  // streams without strides have their vertex again and again
constexpr uint32_t kMostRepeated = 1 << 20;  // one vertex makes no picture that is worth minutes

// Which vertices every stream has. FALSE when one of them isn't there.
BOOL PipelineUpdateFetch(CVertexPipeline* pipeline, const DrawOffsets& offsets, VertexFetchBlock* block) {
  int64_t firstVertex = 0, vertexLimit = kUnbounded;
  for (uint32_t i = 0; i < pipeline->mappingCount; ++i) {
    StreamMapping& mapping = pipeline->mappings[i];
    const VertexStream& stream = pipeline->streams[mapping.stream];
    if (stream.road == CVertexPipeline::kMissing) return FALSE;
    const int64_t stride = mapping.stride;
    // May be negative, as the offsets can point before the start of the stream; hence 64 bits with
    // a sign.
    mapping.offset = stride * offsets.vertices + offsets.bytes;
    if (pipeline->isFetched) mapping.offset &= ~3;  // as addresses have it
    // The last vertex may end with what is read of it.
    const int64_t read = pipeline->isFetched ? mapping.reach : std::max(mapping.reach, 4 * mapping.dwords);
    // Makes the division below count a vertex whose tail is missing but not read. With 88 bytes, a
    // stride of 24 and 16 bytes read, this gives 96 and so 4 vertices; the last lies at 72 to 88.
    // Dividing 88 would give 3.
    const int64_t size = int64_t{stream.size} - stream.offset - (read - stride);
    // Without a stride it's one vertex for all indices: either it fits and there is no limit, or
    // there is none at all.
    int64_t first = 0, limit = mapping.offset <= size ? kUnbounded : 0;
    if (stride) {
      // The first vertex that doesn't begin before the stream, rounded up: an offset of -50 with a
      // stride of 24 gives (23 + 50) / 24 = 3, which begins at byte 22.
      first = mapping.offset < 0 ? (stride - 1 - mapping.offset) / stride : 0;
      // The processor takes long to divide 64 bits, which few need.
      const int64_t rest = size - mapping.offset;
      limit = rest <= 0 ? 0 : rest >> 32 ? rest / stride : static_cast<uint32_t>(rest) / mapping.stride;
    }
    // A vertex has to be there in all streams, so the range is what their ranges have in common.
    firstVertex = std::max(firstVertex, first);
    vertexLimit = std::min(vertexLimit, limit);
  }
  // The engine takes the two ends of a range in either order.
  pipeline->firstVertex = static_cast<uint32_t>(std::min(firstVertex, vertexLimit));
  // Fits, because the limit started at kUnbounded and has only become smaller, though not below 0.
  pipeline->vertexLimit = static_cast<uint32_t>(vertexLimit);
  // For copied vertices the range is all that's needed; VertexCopier sets the stream registers
  // itself.
  if (!pipeline->isFetched) return TRUE;

  // Copying has written these registers past the shadow, so Store would find the old values there
  // and mark nothing. The groups are marked by hand instead.
  if (pipeline->hasOwnStreams) block->dirty->groups[0] |= kGroupStreams | kGroupStrides;
  pipeline->hasOwnStreams = FALSE;
  Store(&block->firstVertex, pipeline->firstVertex, block->dirty, kGroupVertexRange);
  Store(&block->vertexLimit, pipeline->vertexLimit, block->dirty, kGroupVertexRange);
  for (uint32_t i = 0; i < pipeline->mappingCount; ++i) {
    const StreamMapping& mapping = pipeline->mappings[i];
    const VertexStream& stream = pipeline->streams[mapping.stream];
    // Both offsets are cut to whole dwords, which keeps the placement in the low bits of the
    // address. A negative offset wraps around and still lands on the right byte.
    const uint32_t address = stream.address + (static_cast<uint32_t>(mapping.offset) & ~3u) + (stream.offset & ~3u);
    // The first four streams have one group; the addresses of the others go with the strides.
    Store(&block->streams[mapping.stream], address, block->dirty, mapping.stream < 4 ? kGroupStreams : kGroupStrides);
    Store(&block->strides[mapping.stream], static_cast<uint16_t>(mapping.stride), block->dirty, kGroupStrides);
  }
  return TRUE;
}

// How the engine puts vertices together.
uint32_t PrimKindToHw(uint32_t kind, BOOL isOpenGls) {
  enum : uint32_t { kPoints = 0x20, kLines = 0x3D, kTriangles = 0x5C, kAlways = 0x20000 };
  const uint32_t openGls = isOpenGls ? 0x40000 : 0;  // flat shapes have the colour of their last corner
  // Indexed by the kind itself, so the entries have to follow the order of the kinds. Entry 5
  // gives 0x20000 | 3 << 12 | 0x5C = 0x2305C.
  static constexpr struct { uint8_t code, corners; } kCodes[kPrimitiveKinds] = {
      {0, kPoints},    {0, kPoints},    {1, kLines},     {2, kLines},     {2, kLines}, {3, kTriangles}, {4, kTriangles},
      {5, kTriangles}, {5, kTriangles}, {6, kTriangles}, {7, kTriangles}, {1, kLines}, {3, kTriangles}};
  return kAlways | openGls | kCodes[kind].code << 12 | kCodes[kind].corners;
}

// Adds a chunk to the list just once, without testing for room. NoteUses keeps enough free for all
// streams and the indices.
void NoteUse(CVertexPipeline* pipeline, const VertexStream& stream) {
  if (!stream.view || !stream.view->buffer) return;
  CCmdBufferChunk* chunk = stream.view->buffer->current;
  for (uint32_t i = 0; i < pipeline->usedCount; ++i)
    if (pipeline->used[i] == chunk) return;
  pipeline->used[pipeline->usedCount++] = chunk;
}

// Once for each call, and after each change.
void NoteUses(CVertexPipeline* pipeline) {
  if (pipeline->areUsesNoted) return;
  // One fence stands behind all that a draw reads, with its indices.
  constexpr uint32_t kMostOfDraw = kVertexStreams + 1;
  // Has to come before the first chunk is noted: the fence empties the list, and a draw that was
  // noted in part would lose what stood there.
  if (pipeline->usedCount + kMostOfDraw > CVertexPipeline::kMostUsed) EmitFencePacket(pipeline);
  for (uint32_t i = 0; i < pipeline->mappingCount; ++i)
    NoteUse(pipeline, pipeline->streams[pipeline->mappings[i].stream]);
  pipeline->areUsesNoted = TRUE;
}

}  // namespace

void VertexPipelineUpdate(CVertexPipeline* pipeline, CD3dRenderState* state) {
  const uint32_t dirty = state->streams.dirty;
  const DrawSetup& setup = state->setup;
  const CD3dContext& context = *pipeline->context;
  // The new streams or indices may lie in chunks that aren't in the list yet.
  pipeline->areUsesNoted = FALSE;
  BOOL hasOtherVertices = (setup.dirty & (kSetupDeclaration | kSetupFetch)) != 0;
  for (uint32_t marked = dirty & kStreamAll; marked; marked &= marked - 1) {
    const uint32_t i = std::countr_zero(marked);
    VertexStream& stream = pipeline->streams[i];
    // Kept from before, because Resolve overwrites the stream.
    const uint32_t road = stream.road, stride = stream.stride;
    Resolve(context, state->streams.streams[i], &stream);
    // A new address alone leaves the mapping as it is and needs no more than a new range. Road and
    // stride decide about copying and sizes, so they need the mapping done again.
    hasOtherVertices |= stream.road != road || stream.stride != stride;
  }
  if (dirty & kStreamIndices) Resolve(context, state->streams.indices, &pipeline->indices);

  VertexFetchBlock* block = &context.shadow->vertices;
  if (hasOtherVertices) {
    // Comes before SetElements, which takes the sizes of the mappings and `isFetched` from here.
    PipelineMapElements(pipeline, setup);
    SetElements(*pipeline, setup, block);
  }
  // Own streams count as a reason even without marks on them, since the registers may have to be
  // given back to fetched streams.
  if (hasOtherVertices || pipeline->hasOwnStreams || dirty & (kStreamAll | kStreamOffsets))
    pipeline->canDraw =
        setup.elements && pipeline->hasWholeVertices && PipelineUpdateFetch(pipeline, state->streams.offsets, block);
  pipeline->primitive = state->streams.primitive;
  pipeline->drawsEdges =
      setup.isWireframe && (pipeline->primitive == kEdgeFan || pipeline->primitive == kEdgeTriangles);
  constexpr uint32_t kAlways = 1u << 31, kHasDepthBias = 1u << 30;
  pipeline->drawFlags = kAlways | (setup.hasDepthBias ? kHasDepthBias : 0);
  // Edges are drawn as separate lines, so the engine is told of a line list, while `primitive`
  // keeps the real kind for cutting and reading.
  Store(&block->primitive,
        PrimKindToHw(pipeline->drawsEdges ? kLineList : pipeline->primitive, context.clientKind == kClientOpenGl),
        block->dirty, kGroupPrimitive);
  state->streams.dirty = state->setup.dirty = 0;
}

// A short way for a caller that comes with new vertices of the same shape: it swaps the memory of
// stream 0 without an update. FALSE means that nothing was changed and the ordinary way has to be
// taken. The conditions make sure that the mapping, the elements and `canDraw` stay valid as they
// are.
BOOL VertexPipelineReplaceVertices(CVertexPipeline* pipeline, CD3dRenderState* state, const VertexSource& source) {
  VertexStream& stream = pipeline->streams[0];
  if (state->streams.dirty || state->setup.dirty || state->vertex.dirty || pipeline->mappingCount != 1 ||
      pipeline->mappings[0].stream || stream.road != CVertexPipeline::kCopied || stream.view || stream.isGuarded ||
      stream.offset || stream.stride != source.stride || !source.stride ||
      pipeline->mappings[0].reach > source.stride || pipeline->mappings[0].offset)
    return FALSE;
  stream.address = stream.memory = source.address;
  stream.size = source.size;
  pipeline->firstVertex = 0;
  // Enough as a limit because no vertex reads beyond its stride and no offset applies: 100 bytes
  // with a stride of 20 are 5 vertices.
  pipeline->vertexLimit = source.size / source.stride;
  // Keeps the state in step, so a later Resolve of this stream finds the new source and not the
  // old one.
  state->streams.streams[0] = source;
  return TRUE;
}

void VertexPipelineFindRenamed(const CVertexPipeline* pipeline, StreamState* streams) {
  // Views that are marked may have gone.
  for (uint32_t buffers = streams->inBuffers & ~streams->dirty; buffers; buffers &= buffers - 1) {
    const uint32_t i = std::countr_zero(buffers);
    // The bit behind those of the streams stands for the indices.
    const VertexStream& stream = i < kVertexStreams ? pipeline->streams[i] : pipeline->indices;
    // A chunk is remembered just for buffers that are fetched, so the view is there when it's
    // looked at. The mark makes the next update take the new chunk's address.
    if (stream.chunk && stream.chunk != stream.view->buffer->current) streams->dirty |= 1u << i;
  }
}

void EmitFencePacket(CVertexPipeline* pipeline) {
  // Without noted chunks nobody would wait for the fence.
  if (!pipeline->usedCount) return;
  CIndirectCmdBuffer* buffer = pipeline->context->adapter->indirectBuffer;
  // What has been gathered has to reach the ring ahead of the fence, or the serial would be
  // written before the draws have read their chunks.
  DmaFlushWithoutKick(buffer);
  CPrimaryDmaBuffer* ring = buffer->primary;
  uint32_t* packet = ring->Reserve(3);
  const uint32_t serial = NextRetireSerial(ring->shared);
  PutPacket<kPktRetireValue, kPktRetireAddress>(packet, serial, ring->shared->retireWordAddress);
  for (uint32_t i = 0; i < pipeline->usedCount; ++i) CmdChunkSetRetireSerial(pipeline->used[i], serial);
  // The chunks carry the serial now. Draws that follow have to note theirs again, even if the
  // streams are the same.
  pipeline->usedCount = 0;
  pipeline->areUsesNoted = FALSE;
  ring->MarkedKick();
}

// ---- Draws ----------------------------------------------------------------------------------------------------------

namespace {

enum DrawSource : uint32_t {
  kInline16 = 1u << 26,
  kInline32 = 2u << 26,
  kRange = 3u << 26,
  kVertexData = 5u << 26,
  kIndices16 = 6u << 26,
  kIndices32 = 7u << 26,
};
constexpr uint32_t kDraw = 3u << 24;
// The low bits of a command hold the number of its values less one, here 1 for a start and an end.
constexpr uint32_t kTwoWords = 1;

void PutDraw(CIndirectCmdBuffer* buffer, uint32_t frame, uint32_t start, uint32_t end) {
  uint32_t* at = buffer->Reserve(3);
  at[0] = kDraw | kTwoWords | frame;
  at[1] = start;
  at[2] = end;
}

// How a run of vertices may be cut: each part begins with so many of the one before, and holds whole groups.
struct Cut {
  // With {1, 1} and parts of 100, a strip of lines goes as 0 to 99, then 99 to 198. With {2, 2}
  // the parts also advance by even numbers, so that alternating triangles keep their direction.
  uint32_t overlap, group;
};
constexpr Cut kCuts[kPrimitiveKinds] = {{0, 1}, {0, 1}, {0, 2}, {1, 1}, {1, 1}, {0, 3}, {2, 2},
                                        {2, 1}, {2, 1}, {0, 4}, {2, 2}, {0, 2}, {0, 3}};
// Later parts of a fan begin with the centre in place of the first repeated vertex: after 0 to 9
// comes 0, 9, 10 and so on.
constexpr BOOL IsFan(uint32_t kind) { return kind == kTriangleFan || kind == kEdgeFan; }

// The processor's way to a source, while this lives.
class SourceLock {
 public:
  explicit SourceLock(const VertexStream& stream) : view_(stream.view) {
    memory_ = view_ ? SurfaceViewLock(view_) : reinterpret_cast<uint8_t*>(stream.memory);
    // The offset is added to memory that is there, so that Get still answers null for a failed
    // lock.
    if (memory_) memory_ += stream.offset;
  }
  ~SourceLock() {
    if (view_) SurfaceViewUnlock(view_);
  }
  // A copy would unlock the view a second time.
  SourceLock(const SourceLock&) = delete;
  SourceLock& operator=(const SourceLock&) = delete;

  uint8_t* Get() const { return memory_; }

 private:
  CSurfaceView* view_;
  uint8_t* memory_;
};

// Where the draw's indices begin: always at a whole one. FALSE when the source doesn't hold so many.
BOOL FindIndices(const CVertexPipeline& pipeline, const VertexRun& run, uint32_t* offset) {
  const VertexStream& indices = pipeline.indices;
  uint32_t count = run.count;
  if (indices.road == CVertexPipeline::kMissing || (indices.stride != 2 && indices.stride != 4)) return FALSE;
  // Behind the three indices of each triangle stands one more entry with its flags, so 12 indices
  // take up 16 entries.
  if (pipeline.primitive == kEdgeTriangles) count += count / 3;
  // In 64 bits, as first times stride can exceed 32 and would then pass the test below.
  const uint64_t first = uint64_t{run.first} * indices.stride + run.indexBytes;
  if (first + uint64_t{count} * indices.stride + indices.offset > indices.size) return FALSE;
  *offset = static_cast<uint32_t>(first) & ~(indices.stride - 1);
  return TRUE;
}

// The engine reads both.
void EmitDrawIndexBuffer(const CVertexPipeline& pipeline, CIndirectCmdBuffer* buffer, uint32_t offset, uint32_t count) {
  const VertexStream& indices = pipeline.indices;
  // The placement is taken off for the arithmetic and goes back into the end address.
  const uint32_t space = indices.address & 3;
  uint32_t start = (indices.address & ~3u) + indices.offset + offset, end = start + count * indices.stride;
  // Bit 0 of the start: the last word has one index.
  if (end & 2) {
    // Three short indices from 0x1000 end at 0x1006. The end moves on to a whole word, 0x1008, and
    // the start becomes 0x1001.
    start |= 1;
    end += 2;
  }
  PutDraw(buffer, pipeline.drawFlags | (indices.stride == 2 ? kIndices16 : kIndices32), start, end | space);
}

// Indices go with the command, the engine fetches the vertices.
void EmitDrawInlineIndices(const CVertexPipeline& pipeline, CIndirectCmdBuffer* buffer, const IndexReader& indices,
                           uint32_t count) {
  constexpr uint32_t kMost = 0x3000;  // even, and a multiple of all groups
  const Cut cut = kCuts[pipeline.primitive];
  const BOOL isShort = pipeline.indices.stride == 2;
  // The first part is drawn in any case, a later one if it has more than the repeated vertices. A
  // strip of exactly 0x3000 leaves 0x2FFE + 2 < 0x3000, which is false, and ends.
  for (uint32_t done = 0; done + cut.overlap < count || !done;) {
    const uint32_t n = std::min(count - done, kMost);
    // Two short indices share a word, and an odd last one has a word to itself.
    const uint32_t words = isShort ? (n + 1) / 2 : n;
    uint32_t* at = buffer->Reserve(1 + words);
    *at++ = pipeline.drawFlags | kDraw | (isShort ? kInline16 : kInline32) | (n - 1);
    // Counts within the part; for fans the first place holds the centre.
    const auto index = [&](uint32_t i) { return indices[IsFan(pipeline.primitive) && !i ? 0 : done + i]; };
    // Just for the first part, since the copy begins at the start of the indices.
    if (!done && indices.IsPlain()) {
      // The engine looks itself whether there are such vertices.
      MemCopyBytes(at, indices.Start(), n * pipeline.indices.stride);
    } else if (isShort) {
      // The earlier index goes into the lower half.
      for (uint32_t i = 0; i + 1 < n; i += 2) *at++ = index(i) | index(i + 1) << 16;
      if (n & 1) *at = index(n - 1);
    } else {
      for (uint32_t i = 0; i < n; ++i) *at++ = index(i);
    }
    // A part that isn't full was the last.
    if (n < kMost) break;
    done += n - cut.overlap;
  }
}

// ---- Copied vertices ------------------------------------------------------------------------------------------------

// Whole vertices in the command stream.
class VertexCopier : public VertexReader {
 public:
  static constexpr uint32_t kMostInPart = 16384;  // dwords

  VertexCopier(const CVertexPipeline& pipeline, CIndirectCmdBuffer* buffer) : VertexReader(pipeline), buffer_(buffer) {}

  uint32_t MostVertices() const { return kMostInPart / dwords_; }

  // Room for a part and its command. What was written before is handed over.
  void Begin(uint32_t vertices) {
    constexpr uint32_t kBase = 4, kCommand = 3;
    // Room for the draw is asked for together with the vertices, so that End can put its command
    // right behind them.
    uint32_t* at = buffer_->Reserve(kBase + vertices * dwords_ + kCommand);
    const CCmdBufferChunk* chunk = buffer_->current;
    at[0] = 2;
    PutPacket<kPktStream, kPktStreamStride>(at + 1, chunk->busBase | chunk->placementKind, 4);
    // These registers were set past the shadow, and the next update that fetches has to mark them
    // for sending.
    pipeline_.hasOwnStreams = TRUE;
    // Hands over the commands up to here, so what the caller writes next stays out of the flush.
    buffer_->write = at + kBase;
    DmaFlushWithoutKick(buffer_);
    start_ = next_ = at + kBase;
  }
  // The vertices lie between commands, and nobody must take them for such.
  void End() {
    // Moving both pointers behind the vertices keeps the next flush from submitting them. The draw
    // then names them by their addresses.
    buffer_->lastSubmitted = buffer_->write = next_;
    // When the first read failed there is nothing to draw.
    if (next_ == start_) return;
    const CCmdBufferChunk* chunk = buffer_->current;
    PutDraw(buffer_, pipeline_.drawFlags | kVertexData | (dwords_ - 1) << 17, CmdChunkBusAddress(chunk, start_),
            CmdChunkBusAddress(chunk, next_));
  }

  BOOL PutRun(uint32_t first, uint32_t count) {
    const uint32_t stride = dwords_ * 4;
    // If the lone stream is laid out like the copy, the run goes as one block. Gaps between
    // vertices or several streams need the slower way, vertex by vertex.
    if (pipeline_.mappingCount == 1 && pipeline_.mappings[0].stride == stride) {
      if (!CopyVertices(next_, sources_[0].address + first * stride, count * stride, sources_[0].isGuarded))
        return FALSE;
      next_ += count * dwords_;
      return TRUE;
    }
    for (uint32_t i = 0; i < count; ++i)
      if (!Put(first + i)) return FALSE;
    return TRUE;
  }
  BOOL Put(uint32_t vertex) {
    // A failed read doesn't move `next_`, so the part always ends with a whole vertex.
    if (!Read(vertex, next_)) return FALSE;
    next_ += dwords_;
    return TRUE;
  }
  void PutWords(const uint32_t* words) {
    for (uint32_t i = 0; i < dwords_; ++i) *next_++ = words[i];
  }

 private:
  CIndirectCmdBuffer* buffer_;
  uint32_t* start_ = nullptr;
  uint32_t* next_ = nullptr;
};

void EmitDrawCopyVertices(const CVertexPipeline& pipeline, CIndirectCmdBuffer* buffer, const IndexReader* indices,
                          uint32_t start, uint32_t count) {
  VertexCopier copier(pipeline, buffer);
  if (!copier.CanRead()) return;
  const Cut cut = kCuts[pipeline.primitive];
  const BOOL isFan = IsFan(pipeline.primitive);
  // Rounded down to whole groups: 2048 vertices in threes become 2046, and no triangle is torn
  // between two parts.
  const uint32_t most = copier.MostVertices() / cut.group * cut.group;
  // Stands in for indices that lie outside the range, so that the vertices behind them keep their
  // places.
  const uint32_t first = static_cast<uint32_t>(pipeline.firstVertex);
  BOOL isFine = TRUE;
  for (uint32_t done = 0; isFine && (done + cut.overlap < count || !done);) {
    const uint32_t n = std::min(count - done, most);
    copier.Begin(n);
    if (!indices) {
      // Later parts of a fan take the centre first and leave out the first repeated vertex, which
      // its place replaces.
      isFine =
          isFan && done ? copier.Put(start) && copier.PutRun(start + done + 1, n - 1) : copier.PutRun(start + done, n);
    } else {
      for (uint32_t i = 0; i < n && isFine; ++i) {
        const uint32_t index = (*indices)[isFan && !i ? 0 : done + i];
        isFine = copier.Put(copier.Has(index) ? index : first);
      }
    }
    // Also after a failed read: the vertices that were copied before it are still drawn.
    copier.End();
    if (n < most) break;
    done += n - cut.overlap;
  }
  // The parts leave the loop open, so its closing line follows as a part of two vertices, from the
  // last to the first.
  if (pipeline.primitive != kLineLoop || count < 2 || !isFine) return;
  copier.Begin(2);
  for (const uint32_t i : {count - 1, 0u}) {
    const uint32_t vertex = indices ? (*indices)[i] : start + i;
    if (!copier.Put(copier.Has(vertex) ? vertex : first)) return;
  }
  copier.End();
}

// Triangles in wireframe whose edges have flags. Their vertices are on the screen already.
class EdgeDrawer {
 public:
  EdgeDrawer(const CVertexPipeline& pipeline, CIndirectCmdBuffer* buffer)
      : setup_(pipeline.context->state->setup), copier_(pipeline, buffer) {}

  // Bit k of the flags belongs to the edge from vertex k to the next, and the last bit to the edge
  // back to the centre. With four vertices the first triangle takes bits 0 and 1. After the shift
  // the second one finds bit 2 as `flags & 2` and bit 3 as `flags & 4`. Edges inside the fan
  // aren't drawn. Culling is decided by the first triangle for the whole fan.
  void EmitWireFanEdges(uint32_t first, uint32_t count, uint32_t flags) {
    if (!copier_.CanRead()) return;
    for (uint32_t i = 0; i + 2 < count; ++i, flags >>= 1) {
      const BOOL isLast = i + 3 == count;
      // The middle comes last: it isn't the corner that colours a flat triangle.
      if (!Load(first + i + 1, first + i + 2, first) || (!i && IsCulled())) return;
      Draw(flags & 2, isLast && flags & 4, !i && flags & 1);
    }
  }
  void EmitWireTriEdges(const IndexReader& indices, uint32_t count) {
    if (!copier_.CanRead()) return;
    for (uint32_t i = 0; i + 2 < count; i += 3) {
      constexpr uint32_t kFirstEdge = 0x100;
      // The flags of all three edges lie in the entry behind the third index.
      const uint32_t flags = indices.FlagsBehind(i + 2);
      // A triangle with a missing vertex is left out, and the ones behind it are still drawn.
      if (Load(indices[i], indices[i + 1], indices[i + 2]) && !IsCulled())
        Draw(flags & kFirstEdge, flags & kFirstEdge << 1, flags & kFirstEdge << 2);
    }
  }

 private:
  // Has is asked for all three corners before any of them is read.
  BOOL Load(uint32_t a, uint32_t b, uint32_t c) {
    return copier_.Has(a) && copier_.Has(b) && copier_.Has(c) && copier_.Read(a, corners_[0]) &&
           copier_.Read(b, corners_[1]) && copier_.Read(c, corners_[2]);
  }
  BOOL IsCulled() const {
    if (setup_.cull == kCullNone) return FALSE;
    const auto at = [this](uint32_t corner, uint32_t i) { return double{std::bit_cast<float>(corners_[corner][i])}; };
    // Twice the signed area. Corners at (0, 0), (1, 0) and (0, 1) give 1, which is clockwise with
    // y pointing down. A triangle without area is culled in neither direction.
    const double area = (at(2, 1) - at(0, 1)) * (at(1, 0) - at(0, 0)) - (at(1, 1) - at(0, 1)) * (at(2, 0) - at(0, 0));
    return setup_.cull == kCullClockwise ? area > 0 : area < 0;
  }
  void Draw(BOOL first, BOOL second, BOOL third) {
    // Saves a part that would have no vertices.
    if (!first && !second && !third) return;
    // A flat triangle has the colours of its first corner, and a flat line those of its first end.
    if (setup_.shade == kShadeFlat)
      for (const uint32_t colour : {setup_.diffuseOffset, setup_.specularOffset})
        if (colour && colour < copier_.Dwords()) corners_[1][colour] = corners_[2][colour] = corners_[0][colour];
    // Room for all three edges. With fewer, End draws up to where the words stopped.
    copier_.Begin(6);
    const auto edge = [this](uint32_t from, uint32_t to) {
      copier_.PutWords(corners_[from]);
      copier_.PutWords(corners_[to]);
    };
    if (first) edge(0, 1);
    if (second) edge(1, 2);
    if (third) edge(2, 0);
    copier_.End();
  }

  const DrawSetup& setup_;
  VertexCopier copier_;
  uint32_t corners_[3][VertexCopier::kMostDwords];
};

}  // namespace

void VertexPipelineDraw(CVertexPipeline* pipeline, const VertexRun& run) {
  if (!pipeline->canDraw || !run.count) return;
  CIndirectCmdBuffer* buffer = pipeline->context->adapter->indirectBuffer;
  const uint32_t count = run.count;
  // Copied vertices lie in the command stream, so their sources needn't wait for a fence.
  if (pipeline->isFetched) NoteUses(pipeline);

  if (!run.isIndexed) {
    // Vertices that aren't there make no picture.
    const uint32_t limit = pipeline->vertexLimit;
    // Subtracting from the limit can't wrap, as run.first is known not to exceed it; run.first +
    // count could.
    if (run.first < pipeline->firstVertex || run.first > limit || count > limit - run.first) return;
    if (count > kMostRepeated && limit == kUnbounded) return;
    // The order decides: without the engine the processor does everything, and edges need the
    // processor to read the vertices even if they could be fetched.
    if (!pipeline->hasEngine) SoftwareDraw(*pipeline, buffer, nullptr, run);
    else if (pipeline->drawsEdges) EdgeDrawer(*pipeline, buffer).EmitWireFanEdges(run.first, count, run.edgeFlags);
    else if (!pipeline->isFetched) EmitDrawCopyVertices(*pipeline, buffer, nullptr, run.first, count);
    else {
      PutDraw(buffer, pipeline->drawFlags | kRange, run.first, run.first + count);
      // The line that closes the loop: two indices, not a range.
      if (pipeline->primitive == kLineLoop && count > 1)
        PutDraw(buffer, pipeline->drawFlags | kInline32, run.first + count - 1, run.first);
    }
    return;
  }
  uint32_t offset;
  if (!FindIndices(*pipeline, run, &offset)) return;
  if (pipeline->isFetched && pipeline->indices.road == CVertexPipeline::kFetched) {
    // Has its place in the list already, as NoteUses keeps one free beyond the streams.
    NoteUse(pipeline, pipeline->indices);
    EmitDrawIndexBuffer(*pipeline, buffer, offset, count);
    return;
  }
  // Held until the end of the function, because the reader below looks into this memory while the
  // draw is written.
  const SourceLock lock(pipeline->indices);
  if (!lock.Get()) return;
  const IndexReader indices(lock.Get() + offset, pipeline->indices.stride, pipeline->primitive);
  if (!pipeline->hasEngine) SoftwareDraw(*pipeline, buffer, &indices, run);
  else if (pipeline->drawsEdges) EdgeDrawer(*pipeline, buffer).EmitWireTriEdges(indices, count);
  else if (pipeline->isFetched) EmitDrawInlineIndices(*pipeline, buffer, indices, count);
  else EmitDrawCopyVertices(*pipeline, buffer, &indices, 0, count);
}

// Draws many ranges with one command for up to 4096 of them. A record begins with the first vertex
// and the end of its range; `recordWords` is the step to the next. TRUE means that all is done,
// also when nothing can be drawn. FALSE means that nothing was drawn and the caller has to draw
// the ranges singly.
BOOL VertexPipelineDrawRanges(CVertexPipeline* pipeline, const uint32_t* records, uint32_t recordWords,
                              uint32_t count) {
  constexpr uint32_t kMost = 4096;
  if (!pipeline->canDraw) return TRUE;
  // Line loops are refused because each would need its closing line.
  if (!pipeline->hasEngine || !pipeline->isFetched || pipeline->drawsEdges || pipeline->primitive == kLineLoop)
    return FALSE;
  CIndirectCmdBuffer* buffer = pipeline->context->adapter->indirectBuffer;
  NoteUses(pipeline);
  const uint32_t firstVertex = pipeline->firstVertex, limit = pipeline->vertexLimit;
  // Has an effect on streams without strides, where the limit itself would allow endless
  // repetition.
  const uint32_t longest = limit == kUnbounded ? kMostRepeated : limit;
  while (count) {
    const uint32_t most = std::min(count, kMost);
    uint32_t* const start = buffer->Reserve(1 + 2 * most);
    uint32_t* at = start + 1;
    for (const uint32_t* const last = records + most * recordWords; records != last; records += recordWords) {
      const uint32_t first = records[0], end = records[1];
      // Ranges that are empty, reversed or partly outside are left out, and the others close up.
      if (first < firstVertex || end > limit || end <= first || end - first > longest) continue;
      *at++ = first;
      *at++ = end;
    }
    const uint32_t words = static_cast<uint32_t>(at - start) - 1;
    // If one of three ranges was left out, 4 words remain and the count is 3.
    if (words) start[0] = pipeline->drawFlags | kDraw | kRange | (words - 1);
    // Gives back the room of the ranges that were left out, and that of the command too if none
    // remained.
    buffer->write = words ? at : start;
    count -= most;
  }
  return TRUE;
}

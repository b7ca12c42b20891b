// Where the vertices of a context's next draw lie, and the draw itself.
//
// The engine fetches vertices from buffers that it reaches. As soon as one stream lies elsewhere, the processor puts
// whole vertices into the command stream.
#pragma once

#include "driver/d3d/render_state.h"

struct CCmdBufferChunk;

class CVertexPipeline : public DevObject {
 public:
  explicit CVertexPipeline(CD3dContext* context);

  // How the vertices of a source reach the engine.
  enum Road : uint32_t { kMissing, kFetched, kCopied };
  struct VertexStream {
    Road road = kMissing;
    uint32_t stride = 0;
    uint32_t size = 0;             // of the source, from its beginning
    uint32_t offset = 0;           // where the vertices begin in it
    uint32_t address = 0;          // the engine's, with the space in bits 0-1; or the processor's
    uint32_t memory = 0;           // the processor's, without a view
    CSurfaceView* view = nullptr;  // of a buffer
    const CCmdBufferChunk* chunk = nullptr;  // where the engine finds it
    uint32_t isGuarded = FALSE;    // reading it may fault
  };
  // A stream that the declaration reads.
  struct StreamMapping {
    uint32_t stream;
    int64_t offset;    // of the draw's first vertex
    uint32_t stride;
    uint32_t dwords;   // of its part, when vertices are copied
    uint32_t reach;    // bytes of a vertex that are read. Strides may be shorter
  };

  CD3dContext* context;
  uint32_t hasEngine;            // for vertices
  VertexStream streams[kVertexStreams];
  VertexStream indices;
  uint32_t mappingCount = 0;
  StreamMapping mappings[kVertexStreams] = {};
  uint32_t isFetched = FALSE;    // all of them are
  uint32_t hasWholeVertices = FALSE;  // as long as what is read of them
  uint32_t canDraw = FALSE;
  uint32_t firstVertex = 0;      // of those that every stream has
  uint32_t vertexLimit = 0;
  uint32_t primitive = 0;        // PrimitiveKind
  uint32_t drawFlags = 0;        // of every draw command
  uint32_t drawsEdges = FALSE;   // one by one, as the flags of triangles say

  // Buffers that the engine reads since the last fence.
  static constexpr uint32_t kMostUsed = 32;
  CCmdBufferChunk* used[kMostUsed] = {};
  uint32_t usedCount = 0;
  uint32_t areUsesNoted = FALSE;  // those of the present streams
  mutable uint32_t hasOwnStreams = FALSE;  // copied vertices have taken the registers of the streams
};

// After a successful validation: takes over what has changed in streams and draw set-up, and clears their marks.
void VertexPipelineUpdate(CVertexPipeline* pipeline, CD3dRenderState* state);

// Other vertices of the same kind, which come with the call, take the place of the first stream's. FALSE: more has
// changed, and the state has to be validated.
BOOL VertexPipelineReplaceVertices(CVertexPipeline* pipeline, CD3dRenderState* state, const VertexSource& source);

// Marks streams whose buffers lie elsewhere now: programs may have locked them since the last call.
void VertexPipelineFindRenamed(const CVertexPipeline* pipeline, StreamState* streams);

struct VertexRun {
  uint32_t count = 0;            // vertices, or the indices that name them
  uint32_t first = 0;            // vertex or index
  uint32_t indexBytes = 0;       // to the first index, beside those
  BOOL isIndexed = FALSE;
  uint32_t edgeFlags = 0;        // of a fan
};
// The context is current.
void VertexPipelineDraw(CVertexPipeline* pipeline, const VertexRun& run);

// Draws many runs with one command. Each record has so many words, which begin with the run's first vertex and its end.
// FALSE: they have to be drawn one by one.
BOOL VertexPipelineDrawRanges(CVertexPipeline* pipeline, const uint32_t* records, uint32_t recordWords, uint32_t count);

// Whoever wants to write a buffer waits for what was drawn from it.
void EmitFencePacket(CVertexPipeline* pipeline);

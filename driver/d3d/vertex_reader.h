// How the processor reads the vertices and indices of a draw.
#pragma once

#include "driver/d3d/vertex_pipeline.h"
#include "driver/d3dbackend/surface_view.h"
#include "platform/kernel.h"

// The indices of a draw, wherever they lie. Streams of commands can change under us: each is read once.
class IndexReader {
 public:
  IndexReader(const uint8_t* at, uint32_t stride, uint32_t kind)
      : at_(at), stride_(stride), hasFlags_(kind == kEdgeTriangles) {}
  uint32_t operator[](uint32_t i) const {
    if (hasFlags_) i += i / 3;  // triangles with their edge flags
    if (stride_ == 2) return reinterpret_cast<const volatile Half*>(at_)[i].value;
    return reinterpret_cast<const volatile Whole*>(at_)[i].value;
  }
  BOOL IsPlain() const { return !hasFlags_; }
  const uint8_t* Start() const { return at_; }
  // Of triangles with edge flags: the word behind the third index.
  uint32_t FlagsBehind(uint32_t i) const { return reinterpret_cast<const volatile Half*>(at_)[i + i / 3 + 1].value; }

 private:
  struct [[gnu::packed, gnu::may_alias]] Half { uint16_t value; };
  struct [[gnu::packed, gnu::may_alias]] Whole { uint32_t value; };
  const uint8_t* at_;
  uint32_t stride_;
  bool hasFlags_;
};

// FALSE: the memory can't be read. Programs may free theirs, or never had it.
inline BOOL CopyVertices(void* to, uint32_t address, uint32_t bytes, BOOL isGuarded) {
  const void* from = reinterpret_cast<const void*>(address);
  if (isGuarded) return KernelCopyFromUser(to, from, bytes);
  MemCopyBytes(to, from, bytes);
  return TRUE;
}

// The streams as one vertex, while this lives.
class VertexReader {
 public:
  static constexpr uint32_t kMostDwords = 64;  // of a vertex, as draw commands can say

  explicit VertexReader(const CVertexPipeline& pipeline) : pipeline_(pipeline) {
    canRead_ = pipeline.firstVertex < pipeline.vertexLimit;
    for (uint32_t i = 0; i < pipeline.mappingCount; ++i) {
      const CVertexPipeline::StreamMapping& mapping = pipeline.mappings[i];
      const CVertexPipeline::VertexStream& stream = pipeline.streams[mapping.stream];
      const uint32_t address = stream.view ? reinterpret_cast<uint32_t>(SurfaceViewLock(stream.view)) : stream.memory;
      if (!address) canRead_ = FALSE;
      sources_[i] = {address + stream.offset + static_cast<uint32_t>(mapping.offset), stream.isGuarded};
      dwords_ += mapping.dwords;
    }
    if (!dwords_ || dwords_ > kMostDwords) canRead_ = FALSE;
  }
  ~VertexReader() {
    for (uint32_t i = 0; i < pipeline_.mappingCount; ++i)
      if (CSurfaceView* view = pipeline_.streams[pipeline_.mappings[i].stream].view) SurfaceViewUnlock(view);
  }
  VertexReader(const VertexReader&) = delete;
  VertexReader& operator=(const VertexReader&) = delete;

  // FALSE: there are no vertices, or no way to them.
  BOOL CanRead() const { return canRead_; }
  BOOL Has(uint32_t vertex) const { return vertex >= pipeline_.firstVertex && vertex < pipeline_.vertexLimit; }
  uint32_t Dwords() const { return dwords_; }
  BOOL Read(uint32_t vertex, uint32_t* to) const {
    for (uint32_t i = 0; i < pipeline_.mappingCount; ++i) {
      const uint32_t dwords = pipeline_.mappings[i].dwords;
      const uint32_t place = vertex * pipeline_.mappings[i].stride;
      if (!CopyVertices(to, sources_[i].address + place, dwords * 4, sources_[i].isGuarded)) return FALSE;
      to += dwords;
    }
    return TRUE;
  }

 protected:
  const CVertexPipeline& pipeline_;
  uint32_t dwords_ = 0;
  BOOL canRead_;
  struct { uint32_t address, isGuarded; } sources_[kVertexStreams] = {};
};

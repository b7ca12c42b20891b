// Draws on boards whose vertex engine is off. Programs transform vertices themselves then: each primitive goes to the
// rasteriser corner by corner.
#pragma once

#include "driver/d3d/vertex_reader.h"

// Without `indices` the vertices follow each other.
void SoftwareDraw(const CVertexPipeline& pipeline, CIndirectCmdBuffer* buffer, const IndexReader* indices,
                  const VertexRun& run);

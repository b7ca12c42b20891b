// Fog as the engine wants it: the vertex program computes it, or the engine looks it up by depth or distance in a
// table.
#pragma once

#include "driver/d3dbackend/context_state.h"
#include "driver/state/register_shadow.h"

// Does only what the group's dirty word marks. What the vertex side has to do is in `vertex`.
void FogUpdate(const FogState& fog, const DepthStencilFacts& depth, VertexFog* vertex, FogBlock* block);

// Depth surfaces that the engine clears as a whole, or keeps compressed. Of each kind there is one on a board at a
// time.
#pragma once

#include "driver/d3dbackend/render_targets.h"

// Everybody finds the view's depths in memory from then on. Nothing happens for views that aren't meant.
void TargetViewFlush(CSurfaceView* view);  // fast-cleared
void DepthViewFlush(CSurfaceView* view);   // compressed

// The engine is about to stop, and memory to go: everything that only it knows of surfaces is written out.
void RenderTargetsFinish(CAdapter* adapter);

struct DepthPixel {
  uint32_t value, mask;
};
// A part of the context's depth surface, in its pixels. FALSE: the caller has to fill it.
BOOL DepthClearFast(CHwStateTranslator* state, const ClearOrder& order, const RECTL& r, const DepthPixel& pixel);

// Draws of OpenGL programs, cut to what is seen of their windows.
#pragma once

#include "driver/d3d/client/commands.h"
#include "driver/d3d/client/windows.h"
#include "driver/d3d/validation.h"
#include "driver/d3d/vertex_pipeline.h"

// The PrimitiveKind for each number that clients use. Numbers 10 to 12 are quads that they have cut into triangles.
inline constexpr uint8_t kKinds[] = {
    kPixelPoints, kLineList,  kLineStrip, kLineLoop,     kTriangleList, kTriangleStrip, kTriangleFan,
    kQuadList,    kQuadStrip, kPointList, kTriangleList, kTriangleList, kTriangleList,  kTriangleFan};
inline constexpr uint32_t kClientKinds = sizeof kKinds;

// Before each draw: the pattern of its lines starts again.
void PutPatternStart(const ClientRun& run);
inline void StartPattern(const ClientRun& run) {
  if (run.State()->vertex.clientFlags.lineStipple) [[unlikely]] PutPatternStart(run);
}

enum Passes : uint32_t { kFirstDrawable, kAllDrawables };

// The comparison of depths for a draw that goes to several buffers. Where one shares its depths with an earlier one,
// the draw has left its own there already, so equal depths have to pass.
inline uint32_t DepthTest(const CD3dRenderState* state, const DevVector<ClientDrawable>& drawables, uint32_t pass) {
  const uint32_t function = state->depth.function;
  uint32_t first = 0;
  while (first < pass && drawables[first].depth != drawables[pass].depth) ++first;
  if (first == pass || !state->depth.writes) return function;
  return function == D3DCMP_LESS ? +D3DCMP_LESSEQUAL : function == D3DCMP_GREATER ? +D3DCMP_GREATEREQUAL : function;
}

// Calls `draw` wherever something of the window is seen.
template <class Draw>
void DrawInWindow(ClientRun* run, Passes passes, Draw draw) {
  CClientContext* context = run->context;
  const uint32_t count = passes == kAllDrawables && context->drawables.Size() ? context->drawables.Size() : 1;
  for (uint32_t pass = 0; pass < count; ++pass) {
    if (count > 1) BindClientDrawable(run, context->drawables[pass]);
    WindowClip clip;
    if (!ClipToTarget(*run, &clip)) continue;
    CD3dRenderState* state = run->State();
    CtxSetWindow(state, clip.bounds.left, clip.bounds.top + clip.firstRow);
    D3dSetWindowBottom(state, clip.bounds.bottom + clip.firstRow);
    const uint32_t depthTest = state->depth.function;
    if (pass) D3dSetRenderState(state, D3DRS_ZFUNC, DepthTest(state, context->drawables, pass));
    for (uint32_t i = 0; i < clip.count; ++i) {
      const RECTL r = clip.Part(i);
      CtxSetViewportRect(state, {r.left, r.top, r.right - r.left, r.bottom - r.top});
      do {
        StartPattern(*run);
        draw(state);
      } while (D3dNextPart(state));
    }
    if (pass) D3dSetRenderState(state, D3DRS_ZFUNC, depthTest);
  }
  if (count > 1) BindClientDrawable(run, context->drawables[0]);
}

// Draws of OpenGL programs, cut to what is seen of their windows.
#pragma once

#include "driver/d3d/client/commands.h"
#include "driver/d3d/client/windows.h"
#include "driver/d3d/validation.h"
#include "driver/d3d/vertex_pipeline.h"

// Quads that are cut into triangles come with the numbers 10 to 12.
inline constexpr uint8_t kKinds[] = {
    kPixelPoints, kLineList,  kLineStrip, kLineLoop,     kTriangleList, kTriangleStrip, kTriangleFan,
    kQuadList,    kQuadStrip, kPointList, kTriangleList, kTriangleList, kTriangleList,  kTriangleFan};
inline constexpr uint32_t kClientKinds = sizeof kKinds;

// Each draw begins its lines' pattern anew.
void PutPatternStart(const ClientRun& run);
inline void StartPattern(const ClientRun& run) {
  if (run.State()->vertex.clientFlags.lineStipple) [[unlikely]] PutPatternStart(run);
}

enum Passes : uint32_t { kFirstDrawable, kAllDrawables };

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
    for (uint32_t i = 0; i < clip.count; ++i) {
      const RECTL r = clip.Part(i);
      CtxSetViewportRect(state, {r.left, r.top, r.right - r.left, r.bottom - r.top});
      StartPattern(*run);
      draw(state);
    }
  }
  if (count > 1) BindClientDrawable(run, context->drawables[0]);
}

// From a context's state to the engine.
#pragma once

#include "driver/d3d/render_state.h"

// Brings what is marked to the context's registers. FALSE: something couldn't be translated. Then nothing is drawn
// until a later call succeeds; the marks stay.
BOOL D3dValidateAndEmit(CD3dRenderState* state);

struct VertexRun;
// Draws, if the state can be translated. `hasDrawn` is FALSE before the first draw of a call, and TRUE behind it.
void D3dDraw(CD3dRenderState* state, uint32_t kind, const DrawOffsets& offsets, const VertexRun& vertices,
             uint32_t* hasDrawn);
// The engine reaches only a part of large targets. After each draw: TRUE when it has to be repeated for another one.
BOOL D3dNextPart(CD3dRenderState* state);
// All but the draw itself, behind which D3dNoteDraw follows. FALSE: nothing can be drawn.
BOOL D3dPrepareDraw(CD3dRenderState* state, uint32_t kind, const DrawOffsets& offsets, uint32_t* hasDrawn);

// The same for clears, which only need the surfaces and the parts that may be changed. FALSE: one can't be bound.
BOOL D3dValidateTargets(CD3dRenderState* state);

// After each draw: marks its surfaces, so that whoever reads or writes them waits for the engine.
void D3dNoteDraw(CD3dRenderState* state);

// The setting "AAMode", as the program has it.
uint32_t D3dAntialiasingMode(const CD3dContext* context);
// A scene begins or ends.
void D3dSceneCapture(CD3dContext* context, BOOL begins);

// One for the whole driver, switched by an escape: whether applications get smooth edges by the fragment buffer.
extern uint32_t Esc3dDebugFlag;

#include "driver/core/profiles.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/validation.h"
#include "driver/d3dbackend/render_targets.h"

uint32_t Esc3dDebugFlag = 1;

void D3dSceneCapture(CD3dContext* context, BOOL begins) {
  CD3dRenderState* state = context->state;
  context->sceneActive = context->targets->isInScene = begins;
  if (!begins) {
    ++context->frameCounter;
    return;
  }
  uint32_t mode = AppProfileAAMode(context->adapter->profileAccessor, context->process);
  if (!Esc3dDebugFlag) mode &= ~1u;
  if (state->colour.antialiasingMode == mode) return;
  state->colour.antialiasingMode = state->depth.antialiasingMode = mode;
  state->colour.dirty |= kColourAntialias | kColourAntialiasingMode;
  state->depth.dirty |= kDepthAntialiasingMode;
}

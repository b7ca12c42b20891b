/*
 * Counts frames at the end of a scene and, at its start, takes the antialiasing mode from the
 * application profile into the render state, marked dirty only when it changed.
 */
#include "driver/core/profiles.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/validation.h"
#include "driver/d3dbackend/render_targets.h"

uint32_t Esc3dDebugFlag = 1;

uint32_t D3dAntialiasingMode(const CD3dContext* context) {
  constexpr uint32_t kIsForced = 1;
  const uint32_t mode = AppProfileAAMode(context->adapter->profileAccessor, context->process);
  // With the flag at zero, bit 0 is cleared, so mode 5 becomes 4.
  return Esc3dDebugFlag ? mode : mode & ~kIsForced;
}

void D3dSceneCapture(CD3dContext* context, BOOL begins) {
  CD3dRenderState* state = context->state;
  if (!begins) {
    ++context->frameCounter;
    return;
  }
  const uint32_t mode = D3dAntialiasingMode(context);
  if (state->colour.antialiasingMode == mode) return;
  state->colour.antialiasingMode = mode;
  state->colour.dirty |= kColourAntialias | kColourAntialiasingMode;
}

// What the Direct3D runtime calls for contexts.
#include "driver/d3d/commands.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/head_record.h"
#include "driver/d3d/pixel/shader_manager.h"
#include "driver/d3dbackend/render_targets.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/display/flip_controller.h"
#include "driver/state/engine_state.h"

// Turns the runtime's context calls into work on a CD3dContext. Creation ties one to a colour
// surface and perhaps a depth surface, and its handle goes back through dwhContext for later calls
// to name it by. Drawing and validation look it up with CD3dContextGuard, which holds the board's
// device lock until they return, and refuse it once its record has gone. Results go into ddrval,
// while the returned value tells whether the driver handled the call.
DWORD DDICALL D3dContextCreate(D3DNTHAL_CONTEXTCREATEDATA* data) {
  CSurface* colour = DdSurfaceOf(data->lpDDSLcl);
  data->ddrval = E_OUTOFMEMORY;
  if (!colour) return DDHAL_DRIVER_HANDLED;
  CPdev* pdev = colour->pdev;
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);

  ContextRequest request = {};
  request.colour = colour;
  request.depth = DdSurfaceOf(data->lpDDSZLcl);
  request.process = data->dwPID;
  // The field comes in with the interface's version and goes out with the handle, so it has to be
  // read before the answer overwrites it.
  request.interfaceVersion = data->dwhContext;
  // A depth surface may be absent, but one that is named and can't be found fails the call.
  if (data->lpDDSZLcl && !request.depth) return DDHAL_DRIVER_HANDLED;
  request.record = D3dLocalRecordCreate(pdev, data->lpDDLcl);
  if (!request.record) return DDHAL_DRIVER_HANDLED;
  if (const CD3dContext* context = D3dContextCreate(pdev, request)) {
    data->dwhContext = context->handle;
    data->ddrval = DD_OK;
  }
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL D3dContextDestroy(D3DNTHAL_CONTEXTDESTROYDATA* data) {
  D3dContextTableDestroy(data->dwhContext);
  data->ddrval = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL D3dDrawPrimitives2(D3DNTHAL_DRAWPRIMITIVES2DATA* data) {
  CD3dContextGuard guard(data->dwhContext);
  CD3dContext* context = guard.Get();
  if (!context || !context->record) {
    data->ddrval = D3DHAL_CONTEXT_BAD;
    return DDHAL_DRIVER_HANDLED;
  }
  CPdev* pdev = context->Device();
  if (!pdev) return DDHAL_DRIVER_NOTHANDLED;

  const CSurfaceView* target = context->ColourTarget();
  const CSurface* surface = target ? target->surface : nullptr;
  // This is answered before the command loop starts, so nothing of the stream has been carried out
  // when the runtime repeats the call.
  if (surface && surface->surfaceFlags & (kSurfaceFlips | kSurfaceShowsDesktop) &&
      FlipControllerIsPending(HeadFlips(pdev), surface, kFlipDesktop)) {
    data->ddrval = DDERR_WASSTILLDRAWING;
    return DDHAL_DRIVER_HANDLED;
  }
  // Declared after the guard, so it ends first, while the device lock is still held.
  CHwAccessGuard access(context->adapter);
  Dp2ExecuteLoop(context, data);
  if (context->changesDesktop) context->EndDesktop(nullptr);
  SetFastClearMode(pdev->indirectBuffer, FALSE, FALSE);
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL D3dValidateTextureStageState(D3DNTHAL_VALIDATETEXTURESTAGESTATEDATA* data) {
  CD3dContextGuard guard(data->dwhContext);
  const CD3dContext* context = guard.Get();
  if (!context || !context->record) {
    data->ddrval = D3DHAL_CONTEXT_BAD;
    return DDHAL_DRIVER_HANDLED;
  }
  data->dwNumPasses = 1;
  data->ddrval = ShaderMgrValidateStages(context->state->pixelPrograms, &context->state->pixel);
  return DDHAL_DRIVER_HANDLED;
}

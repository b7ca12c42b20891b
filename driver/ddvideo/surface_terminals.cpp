// The last handlers of the operations on surfaces: they carry them out.
#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/surface_operations.h"
#include "driver/memory/vidmem_layout.h"

CSurface* DdCreateViewRun(CPdev* pdev, DdViewRequest* request) {
  DevLockExpect(pdev->adapter);
  CSurface* source = request->source;
  auto* view = source && source->block ? new CSurface : nullptr;
  if (!view) return nullptr;
  SurfaceTakeFormat(view, pdev, request->format);
  view->width = request->width;
  view->height = request->height;
  view->location = source->location;
  view->ownerProcess = source->ownerProcess;
  // Shares with the one that owns the memory, and so lives longest.
  if (!VidMemShareAllocation(view, source->parent ? source->parent : source)) {
    delete view;
    return nullptr;
  }
  view->placed = 1;
  const auto space = static_cast<AddressSpace>(view->placementWord & 3);
  // Laid out with the source's size: with another one, pixels would lie elsewhere.
  SurfaceRequestLayouts(view->layouts, pdev, request->format, space, source->width, source->height, 1, 0, 0, 0, 0);
  SurfaceLayoutsForPlacement(view->layouts, pdev, request->format, view->placementWord);
  return view;
}

CSurface* DdCreateSurfaceRun(CPdev* pdev, DdSurfaceRequest* request) {
  CSurfaceRequest memory;
  memory.flags = request->flags;
  // Games make do with one back buffer, and leave others their memory.
  if (!TakesTurnsOnScreen(pdev, *request->local) || pdev->aggregate->flipSurfaces < 2) memory.flags |= kSurfaceAnywhere;
  memory.format = request->format;
  memory.width = request->width;
  memory.height = request->height;
  memory.depth = request->depth;
  DdFillSurfaceRequest(pdev, *request->local, *request->description, &memory);
  return SurfaceCreate(pdev, &memory);
}

uint32_t DdDestroySurfaceRun(CPdev* pdev, DdDestroyRequest* request) {
  DevLockExpect(pdev->adapter);
  delete request->surface;
  request->surface = nullptr;
  return TRUE;
}

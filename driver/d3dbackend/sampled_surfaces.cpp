// Textures that the units can't read, or read well enough, as they are. Each has a counterpart for them.
#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/d3dbackend/surface_view.h"
#include "driver/surface/cube_borders.h"

namespace {

// All levels and faces reach their counterparts, whose borders may need the neighbours.
void BringToCounterparts(CSurface* surface, bool isNew) {
  const auto bring = [isNew](CSurface* level) {
    if (isNew) SurfaceSetDirty(level, 1);
    SurfaceSync(level);
  };
  if (!surface->container) return bring(surface);
  for (auto& face : surface->container->surfaces)
    for (CSurface* level : face)
      if (level) bring(level);
}

}  // namespace

// Filters see the edges of a cube's faces, unless each face ends with texels of its neighbours.
CSurface* SurfaceViewUseConvertedCube(CSurfaceView* view) {
  CSurface* surface = view->surface;
  if (view->shape != kViewCubeFace || view->location != kViewInLocal ||
      !SettingValue(surface->pdev, Setting::HqCubemaps))
    return surface;
  DevLockExpect(surface->pdev->adapter);
  const bool isNew = !surface->borderedPair.set;
  if (isNew && !CubeCompanionCreate(surface->container)) return surface;
  BringToCounterparts(surface, isNew);
  CSurface* companion = surface->borderedPair.companion;
  if (!companion) return surface;
  const BOOL isDone = !SurfaceIsDirty(companion) || CubeBordersUpdate(companion->container);
  return isDone ? companion : surface;
}

CSurface* SurfaceViewUseConverted(CSurfaceView* view) {
  CSurface* surface = view->surface;
  switch (view->format->id) {
    case Format::A8:
    case Format::L6V5U5:
    case Format::X8L8V8U8:
    case Format::V16U16:
    case Format::A2W10V10U10:
    case Format::UYVY:
    case Format::YUY2: break;
    default: return nullptr;
  }
  const bool isNew = !surface->convertedPair.set;
  if (isNew && !SurfaceCreateConverted(surface)) return nullptr;
  BringToCounterparts(surface, isNew);
  return surface->convertedPair.companion;
}

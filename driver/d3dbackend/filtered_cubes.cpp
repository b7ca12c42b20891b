// Filters see the edges of a cube's faces, unless each face ends with texels of its neighbours.
#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/d3dbackend/surface_view.h"
#include "driver/surface/cube_borders.h"

CSurface* SurfaceViewUseConvertedCube(CSurfaceView* view) {
  CSurface* surface = view->surface;
  if (view->shape != kViewCubeFace || view->location != kViewInLocal || !SettingValue(surface->pdev, Setting::HqCubemaps))
    return surface;
  DevLockExpect(surface->pdev->adapter);
  CMipCubeTexture* texture = surface->container;
  const bool isNew = !surface->thirdPair.set;
  if (isNew && !CubeCompanionCreate(texture)) return surface;
  for (auto& face : texture->surfaces)
    for (CSurface* level : face) {
      if (!level) continue;
      if (isNew) SurfaceSetDirty(level, 1);
      SurfaceSync(level, 1);  // copies it to its counterpart
    }
  CSurface* companion = surface->thirdPair.companion;
  if (!companion) return surface;
  const BOOL isDone = !SurfaceIsDirty(companion) || CubeBordersUpdate(companion->container);
  return isDone ? companion : surface;
}

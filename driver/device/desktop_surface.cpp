// The surface on which the graphics engine draws a device's desktop.
#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/core/entries.h"
#include "driver/device/mode_switch.h"
#include "driver/display/flip_controller.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/primary_surfaces.h"
#include "driver/memory/vidmem_layout.h"

namespace {

constexpr ULONG kHooks = HOOK_BITBLT | HOOK_TEXTOUT | HOOK_STROKEPATH | HOOK_LINETO | HOOK_COPYBITS |
                         HOOK_TRANSPARENTBLT | HOOK_ALPHABLEND | HOOK_GRADIENTFILL;
// Pins the hooks to their known bits, so that a changed list is noticed when the driver is built.
static_assert(kHooks == 0x38529);

HSURF CreateDesktop(CPdev* pdev) {
  SIZEL size = {pdev->width, pdev->height};
  const BOOL isDoubled = pdev->transform.active && pdev->transform.flags & kTransformDoubled;
  // When the transform doubles, the graphics engine gets a desktop of half the size each way: 1600
  // by 1200 becomes 800 by 600. Stretching is then hooked whatever the setting says.
  if (isDoubled) size = {size.cx / 2, size.cy / 2};
  HSURF surface = EngCreateDeviceSurface(HandleOf(&pdev->draw2d->primary), size, pdev->bitmapFormat);
  if (!surface) return nullptr;

  pdev->hooks = kHooks | HOOK_SYNCHRONIZE;
  if (isDoubled || SettingValue(pdev, HeadSetting::StretchBlt)) pdev->hooks |= HOOK_STRETCHBLT | HOOK_STRETCHBLTROP;
  if (EngAssociateSurface(surface, pdev->hdev, pdev->hooks)) return surface;
  // A surface that can't be associated is of no use and would leak.
  EngDeleteSurface(surface);
  return nullptr;
}

}  // namespace

HSURF DDICALL DrvEnableSurface(DHPDEV dhpdev) {
  CPdev* pdev = PdevOf(dhpdev);
  const CDevLockBetweenFlips lock(pdev->adapter);
  CHwAccessGuard access(pdev->adapter);
  pdev->deviceSurface = nullptr;
  PdevSetEnabled(pdev, TRUE);
  VidMemRelayout(pdev->vidMem->layout);
  // Both steps need the device enabled and the video memory laid out. If either fails, the
  // primaries lose their memory and the device is disabled again.
  if (!PrimarySurfacesCreate(pdev) || !PdevEnableHardware(pdev)) {
    PrimarySurfacesSetResident(pdev, FALSE);
    PdevSetEnabled(pdev, FALSE);
    return nullptr;
  }
  pdev->deviceSurface = CreateDesktop(pdev);
  if (pdev->deviceSurface) ++SurfaceEnableCount;
  else AssertModeWorker(pdev, FALSE);  // nobody will draw on what the head shows
  return pdev->deviceSurface;
}

void DDICALL DrvDisableSurface(DHPDEV dhpdev) {
  if (!dhpdev) return;
  CPdev* pdev = PdevOf(dhpdev);
  {
    // The block ends the lock before the graphics engine is called. The head is switched away
    // first, while the surface still exists.
    const CDevLockBetweenFlips lock(pdev->adapter);
    AssertModeWorker(pdev, FALSE);
  }
  if (pdev->deviceSurface) EngDeleteSurface(pdev->deviceSurface);
  pdev->deviceSurface = nullptr;
}

#include "driver/ddvideo/deep_colour.h"

#include "driver/core/device_lock.h"
#include "driver/draw2d/device2d.h"

// ---- What the outputs read -------------------------------------------------------------------------------------------

namespace {

// One format code means both: as many bits as the desktop's mode has.
uint32_t PixelsOf(const CPdev* pdev, uint32_t form) {
  const uint32_t code = form >> 24 & 0x3F;
  if (code != kScan32) return code;
  constexpr uint32_t kDeepModes = kTransformDeep | kTransformGrey;
  const bool isDeep = pdev->transform.active ? (pdev->transform.flags & kDeepModes) != 0 : pdev->redMask == 0x3FF00000;
  return isDeep ? kScan101010 : kScan888;
}

bool AreShown(const CPdev* pdev, uint32_t form) {
  return PixelsOf(pdev, HeadFlips(pdev)->queue.crtc->ReadSurfaceReg()) == PixelsOf(pdev, form);
}

BOOL ShowAs(CPdev* pdev, const ScreenFlip& flip, uint32_t form) {
  CFlipController* flips = HeadFlips(pdev);
  return AreShown(pdev, form) ? FlipControllerRequest(flips, flip)
                              : FlipControllerRequestAs(static_cast<CHeadFlipController*>(flips), flip, form);
}

uint32_t DesktopForm(const CPdev* pdev) {
  const Device2d& device = *pdev->draw2d;
  return (pdev->transform.active ? device.displayed : device.primary).layout.widthFormat;
}

}  // namespace

BOOL DdShowSurface(CPdev* pdev, const ScreenFlip& flip) {
  DevLockExpect(pdev->adapter);
  const CSurface* surface = flip.surface;
  return ShowAs(pdev, flip, surface->layouts[surface->bitsPerPixel == 32 ? kUsageScanOut : kUsageEngine2d].widthFormat);
}

void DdShowDesktop(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  ScreenFlip flip = {.surface = nullptr};
  flip.address = (pdev->transform.active ? pdev->displayedPlacement : pdev->primaryPlacement) & ~3u;
  ShowAs(pdev, flip, DesktopForm(pdev));
}

void DdEndDeepColorFlip(CPdev* pdev) {
  if (IsShownDeeper(pdev->transform) && !AreShown(pdev, DesktopForm(pdev))) DdShowDesktop(pdev);
}

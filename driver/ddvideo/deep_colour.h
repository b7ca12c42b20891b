// Surfaces and desktops with ten bits for each colour, among applications that know only eight. Under the device lock.
#pragma once

#include "driver/ddvideo/surface_operations.h"
#include "driver/display/flip_controller.h"

// The outputs show the desktop by way of a surface that only has more colours: they can just as well show others.
inline bool IsShownDeeper(const C2dRenderContext& context) {
  constexpr uint32_t kOthers = kTransformGrey | kTransformMoves | kTransformCopy;
  return context.active && (context.flags & (kTransformDeep | kOthers)) == kTransformDeep;
}
inline bool CanFlip(const CPdev* pdev) { return !pdev->transform.active || IsShownDeeper(pdev->transform); }

// Like FlipControllerRequest, when the last picture may have had other pixels.
BOOL DdShowSurface(CPdev* pdev, const ScreenFlip& flip);
// In place of a surface of an application's.
void DdShowDesktop(CPdev* pdev);
// The last surface has gone that took turns with the desktop. That one may still be shown as applications see it.
void DdEndDeepColorFlip(CPdev* pdev);

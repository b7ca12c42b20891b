// Surfaces and desktops with ten bits for each colour, among applications that know only eight. Under the device lock.
#pragma once

#include "driver/ddvideo/surface_operations.h"
#include "driver/display/flip_controller.h"

// The desktop is shown by way of a surface that differs only in having more colours: the outputs can show others, too.
inline bool IsShownDeeper(const C2dRenderContext& context) {
  constexpr uint32_t kOthers = kTransformGrey | kTransformMoves | kTransformCopy;
  return context.active && (context.flags & (kTransformDeep | kOthers)) == kTransformDeep;
}
inline bool CanFlip(const CPdev* pdev) { return !pdev->transform.ShowsOther() || IsShownDeeper(pdev->transform); }

// ---- The screen -----------------------------------------------------------------------------------------------------

// Like FlipControllerRequest, when the last picture may have had other pixels.
BOOL DdShowSurface(CPdev* pdev, const ScreenFlip& flip);
// Shows the desktop again, in place of an application's surface.
void DdShowDesktop(CPdev* pdev);
// After the last surface that took turns with the desktop has gone: shows the desktop's picture again, if the screen
// still has pixels of the applications' kind.
void DdEndDeepColorFlip(CPdev* pdev);

// ---- Surfaces -------------------------------------------------------------------------------------------------------

inline bool HasTenBits(const CFormatDesc& format) {
  return format.id == Format::A2R10G10B10 || format.id == Format::A2B10G10R10 || format.id == Format::A2R10G10B10Second;
}
// A fill whose colour has eight bits a channel, as applications give it.
uint32_t DdFillDeep(CSurface* surface, SurfaceFillRequest* request);

// Steps of a creation. With the settings "TintamaraFullScreen" and "TintamaraRender", surfaces get ten bits in place of
// eight. Applications don't learn of it: CSurface::eightBits.
CSurface* DeepColourCreateSurface(CPdev* pdev, DdSurfaceRequest* request, CCreateSurfaceHandler* next);
// On desktops that are shown grey.
CSurface* GreyCreateSurface(CPdev* pdev, DdSurfaceRequest* request, CCreateSurfaceHandler* next);

// The screen of a full-screen application has memory of its own when it has ten bits: the desktop's has eight. It
// begins with the desktop's picture, and is shown. After FALSE the surface has to be destroyed.
bool DdHasDeepScreen(const CPdev* pdev, const DD_SURFACE_LOCAL& local);
BOOL DdCreateDeepScreen(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description);

// For surfaces with eightBits, before the first lock or a blit with a key, and after the last one: converts the pixels.
// Null: there is no memory for them. The engine may still be at it when this returns.
CSurface* DdPutInEightBits(CPdev* pdev, CSurface* surface);
void DdTakeFromEightBits(CSurface* surface);

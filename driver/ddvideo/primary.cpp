/*
 * Gives applications the desktop as a surface without memory of its own: a counted CSurface shares
 * the allocation of the graphics engine's primary, and what the runtime gets is a view created
 * over it. DdCreatePrimarySurface checks the format, takes a use of the shared surface, creates
 * the view and gives the use back if that fails. The count and the shared surface live in the
 * aggregate and are changed under the device lock.
 */
#include "driver/ddvideo/primary.h"

#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/supersample.h"
#include "driver/draw2d/device2d.h"
#include "driver/memory/vidmem_layout.h"

SIZEL DdDesktopSize(const CPdev* pdev) {
  // A doubled 1280 x 960 mode is a desktop of 640 x 480.
  const bool isDoubled = pdev->transform.active && pdev->transform.flags & kTransformDoubled;
  return isDoubled ? SIZEL{pdev->width / 2, pdev->height / 2} : SIZEL{pdev->width, pdev->height};
}

CSurface* DdSurfaceOver(CPdev* pdev, CDevSurface* memory, const CFormatDesc* format, SIZEL size) {
  auto* surface = format && memory->allocated ? new CSurface : nullptr;
  if (!surface) return nullptr;
  SurfaceTakeFormat(surface, pdev, format);
  surface->width = size.cx;
  surface->height = size.cy;
  surface->location = kLocationTiles;
  surface->surfaceFlags = kSurfaceShowsDesktop;
  if (!VidMemShareAllocation(surface, memory)) {
    delete surface;
    return nullptr;
  }
  surface->placed = 1;
  // The layouts are requested from format and size first, then fitted to the placement that came
  // with the shared allocation, so the sharing has to succeed before.
  SurfaceRequestLayouts(surface->layouts, pdev, format, AddressSpace::Local, size.cx, size.cy, 1, 0, 0, 0, 0);
  SurfaceLayoutsForPlacement(surface->layouts, pdev, format, surface->placementWord);
  return surface;
}

BOOL DdPrimaryAcquire(CPdev* pdev, const CFormatDesc* format) {
  DevLockExpect(pdev->adapter);
  CPdevAggregate* aggregate = pdev->aggregate;
  // FALSE has two meanings here: the surface exists and has one more user, or it couldn't be made.
  // Callers tell them apart by primarySurface.
  if (aggregate->primarySurface) {
    ++aggregate->primaryUses;
    return FALSE;
  }
  CSurface* surface = DdSurfaceOver(pdev, &pdev->draw2d->primary, format, DdDesktopSize(pdev));
  if (!surface) return FALSE;
  aggregate->primarySurface = surface;
  aggregate->primaryUses = 1;
  if (!aggregate->frontSurface) aggregate->frontSurface = surface;
  return TRUE;
}

void DdPrimaryRelease(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  CPdevAggregate* aggregate = pdev->aggregate;
  if (!aggregate->primaryUses || --aggregate->primaryUses) return;
  // The front may be another surface that was flipped to; it is forgotten only when it is the one
  // about to be deleted.
  if (aggregate->frontSurface == aggregate->primarySurface) aggregate->frontSurface = nullptr;
  delete aggregate->primarySurface;
}

BOOL DdCreatePrimarySurface(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description) {
  DevLockExpect(pdev->adapter);
  CPdevAggregate* aggregate = pdev->aggregate;
  DD_SURFACE_GLOBAL* global = local->lpGbl;
  const DDSCAPSEX more = local->lpSurfMore ? local->lpSurfMore->ddsCapsEx : DDSCAPSEX{};
  DdViewRequest request = {.local = local,
                           .caps = local->ddsCaps.dwCaps,
                           .caps2 = more.dwCaps2,
                           .caps3 = more.dwCaps3,
                           .format = FormatForSurface(pdev->adapter->formats, global->ddpfSurface),
                           .width = global->wWidth,
                           .height = global->wHeight,
                           .source = nullptr,
                           .pitch = 0};
  // Blocks, depths and films lie elsewhere in the same memory, or mean something else.
  const CFormatDesc* desktops = FindFormatById(pdev->adapter->formats, aggregate->primaryFormat);
  if (!request.format || request.format->formatClass != desktops->formatClass ||
      request.format->bitsPerPixel != pdev->bitsPerPixel)
    return FALSE;
  DdPrimaryAcquire(pdev, request.format);
  const CSurface* desktop = request.source = aggregate->primarySurface;
  if (!desktop) return FALSE;
  request.pitch = SurfaceGetPitch(desktop);
  // The runtime says how large the desktop is. It has no more memory than that.
  const bool fits =
      request.width && request.width <= desktop->width && request.height && request.height <= desktop->height;
  // The view may be smaller than the desktop, but not empty or larger. On success the use that
  // DdPrimaryAcquire took is kept for it; only a failure gives it back here.
  CSurface* surface = fits ? aggregate->operations.OpCreateView->Execute(pdev, &request) : nullptr;
  EventHubNotify0(&aggregate->events, pdev, &request, surface);
  if (!surface) {
    DdPrimaryRelease(pdev);
    return FALSE;
  }
  surface->surfaceFlags |= kSurfaceShowsDesktop;
  DdSupersampleTarget(pdev, *local, surface);
  local->ddsCaps.dwCaps |= DDSCAPS_LOCALVIDMEM;
  global->fpVidMem = 0;
  global->lPitch = description->lPitch = static_cast<LONG>(SurfaceGetPitch(surface));
  description->dwFlags |= DDSD_PITCH;
  DdSurfaceAttachLocal(local, surface);
  return TRUE;
}

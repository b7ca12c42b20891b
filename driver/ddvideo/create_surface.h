// The driver's side of an application's surfaces: from the runtime's description to an object with memory, and back.
// Under the device lock.
#pragma once

#include "driver/surface/surface.h"
#include "platform/ddraw.h"

// The driver's object; null when the surface has none.
inline CSurface* DdSurfaceOf(const DD_SURFACE_LOCAL* local) {
  return local && local->lpGbl ? reinterpret_cast<CSurface*>(local->lpGbl->dwReserved1) : nullptr;
}
inline void DdSurfaceAttachLocal(DD_SURFACE_LOCAL* local, CSurface* surface) {
  local->lpGbl->dwReserved1 = reinterpret_cast<ULONG>(surface);
}

// It has the screen's size, and will be flipped to.
bool TakesTurnsOnScreen(const CPdev* pdev, const DD_SURFACE_LOCAL& local);

// Before there is memory for a surface that takes turns with the desktop, and after it has gone.
void AddFlipSurface(CPdev* pdev);
void DropFlipSurface(CPdev* pdev);

// Works out in which memory a surface may lie, and what it is for.
void DdFillSurfaceRequest(CPdev* pdev, const DD_SURFACE_LOCAL& local, const DDSURFACEDESC& description,
                          CSurfaceRequest* request);
// Ties a new object to its surface, and tells the runtime where it lies.
void DdSurfaceRegister(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description, CSurface* surface);

// FALSE: nothing was created.
BOOL DdCreatePlainSurface(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description, const CFormatDesc* format);
BOOL DdCreatePlanarSurface(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description);
// A surface for films without an application. The request names YV12 or NV12 and the size of the picture.
CSurface* PlanarSurfaceCreate(CPdev* pdev, CSurfaceRequest request);
// The surfaces are the levels, and faces, of one texture.
BOOL DdCreateMipChain(CPdev* pdev, DD_CREATESURFACEDATA* data);
BOOL DdCreateCubeTexture(CPdev* pdev, DD_CREATESURFACEDATA* data);
BOOL DdCreateVolumeTexture(CPdev* pdev, DD_CREATESURFACEDATA* data);
// A texture in the application's memory: the runtime allocates that, and is told here how much.
BOOL DdCreatePrivateTexture(CPdev* pdev, DD_CREATESURFACEDATA* data);

// Before a surface goes that the screen may show: shows the desktop again.
void DdLeaveScreen(CPdev* pdev, CSurface* surface);
// The same for callers that can come back later. TRUE: they have to, until a flip has been shown.
BOOL DdHasToBeFlipped(CPdev* pdev, const CSurface* surface);

// Surfaces without an object are left alone.
void DdDestroySurfaceObject(CPdev* pdev, DD_SURFACE_LOCAL* local);

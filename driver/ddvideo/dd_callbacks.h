// What DirectDraw calls for a device. A device that is disabled leaves everything to the runtime.
#pragma once

#include "platform/d3d.h"

DWORD DDICALL DdCanCreateSurface(DD_CANCREATESURFACEDATA* data);
DWORD DDICALL DdCreateSurface(DD_CREATESURFACEDATA* data);
DWORD DDICALL DdDestroySurface(DD_DESTROYSURFACEDATA* data);

DWORD DDICALL DdLock(DD_LOCKDATA* data);
DWORD DDICALL DdUnlock(DD_UNLOCKDATA* data);
DWORD DDICALL DdMapMemory(DD_MAPMEMORYDATA* data);

DWORD DDICALL DdBlt(DD_BLTDATA* data);
DWORD DDICALL DdGetBltStatus(DD_GETBLTSTATUSDATA* data);

DWORD DDICALL DdFlip(DD_FLIPDATA* data);
DWORD DDICALL DdGetFlipStatus(DD_GETFLIPSTATUSDATA* data);
DWORD DDICALL DdGetScanLine(DD_GETSCANLINEDATA* data);
DWORD DDICALL DdWaitForVerticalBlank(DD_WAITFORVERTICALBLANKDATA* data);

DWORD DDICALL DdSetColorKey(DD_SETCOLORKEYDATA* data);
// Direct3D.
DWORD DDICALL D3dContextCreate(D3DNTHAL_CONTEXTCREATEDATA* data);
DWORD DDICALL D3dContextDestroy(D3DNTHAL_CONTEXTDESTROYDATA* data);
DWORD DDICALL D3dDrawPrimitives2(D3DNTHAL_DRAWPRIMITIVES2DATA* data);
DWORD DDICALL D3dValidateTextureStageState(D3DNTHAL_VALIDATETEXTURESTAGESTATEDATA* data);
DWORD DDICALL DdCreateSurfaceEx(DD_CREATESURFACEEXDATA* data);
DWORD DDICALL DdDestroyDDLocal(DD_DESTROYDDLOCALDATA* data);
DWORD DDICALL DdGetDriverState(DD_GETDRIVERSTATEDATA* data);
DWORD DDICALL DdCanCreateD3DBuffer(DD_CANCREATESURFACEDATA* data);
DWORD DDICALL DdCreateD3DBuffer(DD_CREATESURFACEDATA* data);
DWORD DDICALL DdDestroyD3DBuffer(DD_DESTROYSURFACEDATA* data);
DWORD DDICALL DdLockD3DBuffer(DD_LOCKDATA* data);
DWORD DDICALL DdUnlockD3DBuffer(DD_UNLOCKDATA* data);

DWORD DDICALL DdUpdateOverlay(DD_UPDATEOVERLAYDATA* data);
DWORD DDICALL DdSetOverlayPosition(DD_SETOVERLAYPOSITIONDATA* data);

// ---- Not built yet --------------------------------------------------------------------------------------------------

// Stands in the tables for callbacks of films that don't exist yet: the runtime learns that there is nothing
// behind. Whoever builds one declares it above, and answers in its own room.
template <class Data>
DWORD DDICALL DdNotThere(Data*) {
  return DDHAL_DRIVER_NOTHANDLED;
}

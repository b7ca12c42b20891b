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
DWORD DDICALL DdUpdateOverlay(DD_UPDATEOVERLAYDATA* data);
DWORD DDICALL DdSetOverlayPosition(DD_SETOVERLAYPOSITIONDATA* data);

// ---- Not built yet --------------------------------------------------------------------------------------------------

// Stands in the tables for callbacks of Direct3D and of films that don't exist yet: the runtime learns that there is nothing
// behind. Whoever builds one declares it above, and answers in its own room.
template <class Data>
DWORD DDICALL DdNotThere(Data*) {
  return DDHAL_DRIVER_NOTHANDLED;
}
// The runtime tells of surfaces and processes that only Direct3D would keep.
template <class Data>
DWORD DDICALL DdNothingToKeep(Data* data) {
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

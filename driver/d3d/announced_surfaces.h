// The runtime names a program's surfaces and buffers by the handles that its commands will use.
#pragma once

#include "driver/d3dbackend/view_tables.h"

// Registers the surface and all that is attached to it; surfaces that the runtime has freed lose their views. 0 or
// E_OUTOFMEMORY.
HRESULT D3dRegisterSurface(D3dLocalRecord* record, DD_SURFACE_LOCAL* local);

// The runtime has freed the memory.
inline bool IsReleased(const DD_SURFACE_LOCAL& local) {
  return local.ddsCaps.dwCaps & DDSCAPS_SYSTEMMEMORY && !local.lpGbl->fpVidMem;
}

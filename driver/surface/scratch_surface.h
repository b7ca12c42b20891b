// A linear image that conversions work in. It grows with its users and goes with the last of them.
#pragma once

#include <cstdint>

class CSurface;
struct CBlitTools;

struct ScratchSurface {
  CSurface* surface;
  CSurface* wrapper;  // described anew for each user
  uint32_t useCount;
};

// The surfaces of a device that others ask for. CPdev::ddSurfaces leads here once DirectDraw is there.
struct DdDeviceSurfaces {
  CSurface* primarySurface;  // cleared when the surface goes

  ScratchSurface scratch;
  CBlitTools* blits;
};

CSurface* ScratchSurfaceEnsure(ScratchSurface* scratch, CSurface* surface);
void ScratchSurfaceAddRef(ScratchSurface* scratch);
void ScratchSurfaceRelease(ScratchSurface* scratch);
void ScratchSurfaceFree(ScratchSurface* scratch);

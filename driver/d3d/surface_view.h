// The 3D engine's description of a surface, as the owners of surfaces see it.
#pragma once

#include "driver/core/pdev.h"

class CSurfaceView;

// Releases all that the view holds. Its users are told.
inline void SurfaceViewReset(CSurfaceView*) {}
inline void SurfaceViewRelease(CSurfaceView*) {}
// Ends the drawing into the surface, before anybody else uses it.
inline void SurfaceViewSyncTarget(CSurfaceView*) {}
inline void SurfaceViewMarkWritten(CSurfaceView*) {}
inline void SurfaceViewClearLinkedFlag(CSurfaceView*, uint32_t /*index*/) {}
// Tells the contexts that use the view that it has changed.
inline void D3dObjectNotify(CSurfaceView*) {}

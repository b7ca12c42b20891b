// What surfaces tell and ask those who use them. Each answers in its own room.
#pragma once

#include "driver/core/pdev.h"

class CSurfaceView;
class CVideoMirror;

// ---- The 3D engine's description of a surface -----------------------------------------------------------------------

// The surface goes: the view describes nothing any more, and its users are told.
void SurfaceViewReset(CSurfaceView* view);
// Ends the drawing into the surface, before anybody else uses it.
void SurfaceViewSyncTarget(CSurfaceView* view);
// Tells the contexts that use the view that it has changed.
void D3dObjectNotify(CSurfaceView* view);

// ---- Others ---------------------------------------------------------------------------------------------------------

// A process ends: Direct3D forgets the buffers that it locked.
void D3dBufferProcessCleanup(CAdapter* adapter, uint32_t head, uint32_t process);
// Deletes the mirror window of a surface.
void VideoMirrorDelete(CVideoMirror* mirror);

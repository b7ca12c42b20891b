// Keeps the surface that is shown in step with the desktop's, when CPdev::transform is active.
#pragma once

#include "driver/draw2d/dev_surface.h"

// Before a drawing: what it is about to change. Null: everything. `keepPending`: changes that were made on the shown
// surface itself stay there for now.
void DrawContextBindSurface(CPdev* pdev, CDevSurface* surface, const RECTL* rect, CLIPOBJ* clip, BOOL keepPending);
// Before a fill: the surface that is shown gets the same, in the engine's colour.
void DrawContextFill(CPdev* pdev, CDevSurface* surface, const RECTL& rect, CLIPOBJ* clip, uint32_t colour, uint32_t mix);
// Copies what has changed.
void DrawContextFlushUpdate(CPdev* pdev, BOOL mayDefer);
// Copies what was put off.
void DrawContextFlushDeferred(CPdev* pdev);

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

// ---- Copies on the 3D engine, inside a C2dOperation: to the picture, or back from it with `targetIsDisplayed` ---------
// `rect` of the source, less `offset`, which is added before the rectangle is mapped. `isFirst`: in mirror mode this copy
// waits for the beam.
void DrawContextCopyRect(CPdev* pdev, CDevSurface* target, CDevSurface* source, const RECTL& rect, POINTL offset,
                         BOOL isFirst);
// From a source that is too large to be a texture.
void DrawContextCopyStaged(CPdev* pdev, CDevSurface* target, CDevSurface* source, const RECTL& rect);

// A pointer that the engine draws is a part of the picture. A drawing that would meet it takes it away first, and the
// end of the operation brings it back. Inside a C2dOperation, when it has duties.
#pragma once

#include "driver/draw2d/dev_surface.h"

struct RECTFX;

void SwCursorExclude(CPdev* pdev, const CDevSurface* surface, const RECTL* rect);
void SwCursorExcludePath(CPdev* pdev, const CDevSurface* surface, const RECTFX* bounds);
// Either surface may be null.
void SwCursorExcludeSrcDst(CPdev* pdev, const CDevSurface* target, const CDevSurface* source, const RECTL* targetRect,
                           const RECTL* sourceRect);
void SwCursorExcludeCopy(CPdev* pdev, const CDevSurface* target, const CDevSurface* source, const RECTL* targetRect,
                         const POINTL* sourcePoint);
void SwCursorRestore(CPdev* pdev);

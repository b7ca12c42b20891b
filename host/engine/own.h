// The engine's own drawing: what the services of the same names do, and what becomes of calls that no driver takes.
// Called like a driver's entries, so that either may stand for the other.
#pragma once

#include "platform/ddi.h"

namespace host::own {

BOOL DDICALL BitBlt(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation, RECTL* to,
                    POINTL* from, POINTL* maskFrom, BRUSHOBJ* brush, POINTL* origin, ROP4 rop4);
BOOL DDICALL CopyBits(SURFOBJ* target, SURFOBJ* source, CLIPOBJ* clip, XLATEOBJ* translation, RECTL* to, POINTL* from);
BOOL DDICALL TextOut(SURFOBJ* target, STROBJ* string, FONTOBJ* font, CLIPOBJ* clip, RECTL* extra, RECTL* opaque,
                     BRUSHOBJ* fore, BRUSHOBJ* back, POINTL* origin, MIX mix);
// The ends are whole pixels, and the last one is left out: from x 2 to 5 in one row it draws 2, 3
// and 4, and nothing where both ends are the same. The clip and the surface's size limit what is
// drawn; bounds isn't read.
BOOL DDICALL LineTo(SURFOBJ* target, CLIPOBJ* clip, BRUSHOBJ* brush, LONG x1, LONG y1, LONG x2, LONG y2, RECTL* bounds,
                    MIX mix);
// Geometric lines whose elWidth.e is above 1 are drawn as one area, each pixel once per clip
// rectangle, so crossing lines don't mix it twice. Others are one pixel wide, and there a mix such
// as XOR meets a crossing twice. Dashes count from 0 in each figure and run on through its lines,
// clipped pixels included, so the clip doesn't shift the pattern. The transform isn't read.
BOOL DDICALL StrokePath(SURFOBJ* target, PATHOBJ* path, CLIPOBJ* clip, XFORMOBJ* transform, BRUSHOBJ* brush,
                        POINTL* origin, LINEATTRS* attributes, MIX mix);
BOOL DDICALL StretchBlt(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation,
                        COLORADJUSTMENT* adjustment, POINTL* origin, RECTL* to, RECTL* from, POINTL* maskFrom,
                        ULONG mode);
BOOL DDICALL StretchBltROP(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation,
                           COLORADJUSTMENT* adjustment, POINTL* origin, RECTL* to, RECTL* from, POINTL* maskFrom,
                           ULONG mode, BRUSHOBJ* brush, ROP4 rop4);
BOOL DDICALL TransparentBlt(SURFOBJ* target, SURFOBJ* source, CLIPOBJ* clip, XLATEOBJ* translation, RECTL* to,
                            RECTL* from, ULONG colour, ULONG reserved);
BOOL DDICALL AlphaBlend(SURFOBJ* target, SURFOBJ* source, CLIPOBJ* clip, XLATEOBJ* translation, RECTL* to, RECTL* from,
                        BLENDOBJ* blend);
BOOL DDICALL GradientFill(SURFOBJ* target, CLIPOBJ* clip, XLATEOBJ* translation, TRIVERTEX* vertices, ULONG vertexCount,
                          PVOID mesh, ULONG meshCount, RECTL* extents, POINTL* origin, ULONG mode);
BOOL DDICALL PlgBlt(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation,
                    COLORADJUSTMENT* adjustment, POINTL* origin, POINTFIX* corners, RECTL* from, POINTL* maskFrom,
                    ULONG mode);

}  // namespace host::own

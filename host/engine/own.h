// The engine's own drawing: what the services of the same names do, and what becomes of calls that no driver takes.
#pragma once

#include "platform/ddi.h"

namespace host::own {

BOOL BitBlt(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation, RECTL* to,
            POINTL* from, POINTL* maskFrom, BRUSHOBJ* brush, POINTL* origin, ROP4 rop4);
BOOL CopyBits(SURFOBJ* target, SURFOBJ* source, CLIPOBJ* clip, XLATEOBJ* translation, RECTL* to, POINTL* from);
BOOL LineTo(SURFOBJ* target, CLIPOBJ* clip, BRUSHOBJ* brush, LONG x1, LONG y1, LONG x2, LONG y2, RECTL* bounds, MIX mix);
BOOL StrokePath(SURFOBJ* target, PATHOBJ* path, CLIPOBJ* clip, XFORMOBJ* transform, BRUSHOBJ* brush, POINTL* origin,
                LINEATTRS* attributes, MIX mix);

}  // namespace host::own

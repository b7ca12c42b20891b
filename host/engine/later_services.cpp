// Services that aren't there yet: a driver that calls one hears of it at once.
#include "host/engine/inside.h"

using host::Stop;

extern "C" {

HBITMAP DDICALL EngCreateDeviceBitmap(DHSURF, SIZEL, ULONG) { Stop("EngCreateDeviceBitmap", "isn't built yet"); }
HBITMAP DDICALL EngCreateBitmap(SIZEL, LONG, ULONG, ULONG, PVOID) { Stop("EngCreateBitmap", "isn't built yet"); }
SURFOBJ* DDICALL EngLockSurface(HSURF) { Stop("EngLockSurface", "isn't built yet"); }
void DDICALL EngUnlockSurface(SURFOBJ*) { Stop("EngUnlockSurface", "isn't built yet"); }
HPALETTE DDICALL EngCreatePalette(ULONG, ULONG, ULONG*, ULONG, ULONG, ULONG) {
  Stop("EngCreatePalette", "isn't built yet");
}
BOOL DDICALL EngDeletePalette(HPALETTE) { Stop("EngDeletePalette", "isn't built yet"); }
ULONG DDICALL PALOBJ_cGetColors(PALOBJ*, ULONG, ULONG, ULONG*) { Stop("PALOBJ_cGetColors", "isn't built yet"); }
CLIPOBJ* DDICALL EngCreateClip() { Stop("EngCreateClip", "isn't built yet"); }
void DDICALL EngDeleteClip(CLIPOBJ*) { Stop("EngDeleteClip", "isn't built yet"); }
ULONG DDICALL CLIPOBJ_cEnumStart(CLIPOBJ*, BOOL, ULONG, ULONG, ULONG) { Stop("CLIPOBJ_cEnumStart", "isn't built yet"); }
BOOL DDICALL CLIPOBJ_bEnum(CLIPOBJ*, ULONG, ULONG*) { Stop("CLIPOBJ_bEnum", "isn't built yet"); }
ULONG* DDICALL XLATEOBJ_piVector(XLATEOBJ*) { Stop("XLATEOBJ_piVector", "isn't built yet"); }
ULONG DDICALL XLATEOBJ_cGetPalette(XLATEOBJ*, ULONG, ULONG, ULONG*) { Stop("XLATEOBJ_cGetPalette", "isn't built yet"); }
ULONG DDICALL BRUSHOBJ_ulGetBrushColor(BRUSHOBJ*) { Stop("BRUSHOBJ_ulGetBrushColor", "isn't built yet"); }
PVOID DDICALL BRUSHOBJ_pvAllocRbrush(BRUSHOBJ*, ULONG) { Stop("BRUSHOBJ_pvAllocRbrush", "isn't built yet"); }
PVOID DDICALL BRUSHOBJ_pvGetRbrush(BRUSHOBJ*) { Stop("BRUSHOBJ_pvGetRbrush", "isn't built yet"); }
PATHOBJ* DDICALL EngCreatePath() { Stop("EngCreatePath", "isn't built yet"); }
void DDICALL EngDeletePath(PATHOBJ*) { Stop("EngDeletePath", "isn't built yet"); }
BOOL DDICALL PATHOBJ_bMoveTo(PATHOBJ*, POINTFIX) { Stop("PATHOBJ_bMoveTo", "isn't built yet"); }
BOOL DDICALL PATHOBJ_bPolyLineTo(PATHOBJ*, POINTFIX*, ULONG) { Stop("PATHOBJ_bPolyLineTo", "isn't built yet"); }
void DDICALL PATHOBJ_vGetBounds(PATHOBJ*, RECTFX*) { Stop("PATHOBJ_vGetBounds", "isn't built yet"); }
void DDICALL PATHOBJ_vEnumStart(PATHOBJ*) { Stop("PATHOBJ_vEnumStart", "isn't built yet"); }
BOOL DDICALL PATHOBJ_bEnum(PATHOBJ*, PATHDATA*) { Stop("PATHOBJ_bEnum", "isn't built yet"); }
void DDICALL FONTOBJ_vGetInfo(FONTOBJ*, ULONG, FONTINFO*) { Stop("FONTOBJ_vGetInfo", "isn't built yet"); }
ULONG DDICALL FONTOBJ_cGetAllGlyphHandles(FONTOBJ*, HGLYPH*) { Stop("FONTOBJ_cGetAllGlyphHandles", "isn't built yet"); }
void DDICALL STROBJ_vEnumStart(STROBJ*) { Stop("STROBJ_vEnumStart", "isn't built yet"); }
BOOL DDICALL STROBJ_bEnum(STROBJ*, ULONG*, GLYPHPOS**) { Stop("STROBJ_bEnum", "isn't built yet"); }
BOOL DDICALL EngBitBlt(SURFOBJ*, SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, POINTL*, POINTL*, BRUSHOBJ*, POINTL*,
                       ROP4) {
  Stop("EngBitBlt", "isn't built yet");
}
BOOL DDICALL EngCopyBits(SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, POINTL*) {
  Stop("EngCopyBits", "isn't built yet");
}
BOOL DDICALL EngTextOut(SURFOBJ*, STROBJ*, FONTOBJ*, CLIPOBJ*, RECTL*, RECTL*, BRUSHOBJ*, BRUSHOBJ*, POINTL*, MIX) {
  Stop("EngTextOut", "isn't built yet");
}
BOOL DDICALL EngStrokePath(SURFOBJ*, PATHOBJ*, CLIPOBJ*, XFORMOBJ*, BRUSHOBJ*, POINTL*, LINEATTRS*, MIX) {
  Stop("EngStrokePath", "isn't built yet");
}
BOOL DDICALL EngLineTo(SURFOBJ*, CLIPOBJ*, BRUSHOBJ*, LONG, LONG, LONG, LONG, RECTL*, MIX) {
  Stop("EngLineTo", "isn't built yet");
}
BOOL DDICALL EngStretchBlt(SURFOBJ*, SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, COLORADJUSTMENT*, POINTL*, RECTL*, RECTL*,
                           POINTL*, ULONG) {
  Stop("EngStretchBlt", "isn't built yet");
}
BOOL DDICALL EngStretchBltROP(SURFOBJ*, SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, COLORADJUSTMENT*, POINTL*, RECTL*,
                              RECTL*, POINTL*, ULONG, BRUSHOBJ*, ROP4) {
  Stop("EngStretchBltROP", "isn't built yet");
}
BOOL DDICALL EngTransparentBlt(SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, RECTL*, ULONG, ULONG) {
  Stop("EngTransparentBlt", "isn't built yet");
}
BOOL DDICALL EngAlphaBlend(SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, RECTL*, BLENDOBJ*) {
  Stop("EngAlphaBlend", "isn't built yet");
}
BOOL DDICALL EngGradientFill(SURFOBJ*, CLIPOBJ*, XLATEOBJ*, TRIVERTEX*, ULONG, PVOID, ULONG, RECTL*, POINTL*, ULONG) {
  Stop("EngGradientFill", "isn't built yet");
}
BOOL DDICALL EngPlgBlt(SURFOBJ*, SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, COLORADJUSTMENT*, POINTL*, POINTFIX*, RECTL*,
                       POINTL*, ULONG) {
  Stop("EngPlgBlt", "isn't built yet");
}

}  // extern "C"

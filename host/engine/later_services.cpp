// Services that aren't there yet: a driver that calls one hears of it at once.
#include "host/engine/inside.h"

using host::Stop;

extern "C" {

void DDICALL FONTOBJ_vGetInfo(FONTOBJ*, ULONG, FONTINFO*) { Stop("FONTOBJ_vGetInfo", "isn't built yet"); }
ULONG DDICALL FONTOBJ_cGetAllGlyphHandles(FONTOBJ*, HGLYPH*) { Stop("FONTOBJ_cGetAllGlyphHandles", "isn't built yet"); }
void DDICALL STROBJ_vEnumStart(STROBJ*) { Stop("STROBJ_vEnumStart", "isn't built yet"); }
BOOL DDICALL STROBJ_bEnum(STROBJ*, ULONG*, GLYPHPOS**) { Stop("STROBJ_bEnum", "isn't built yet"); }
BOOL DDICALL EngTextOut(SURFOBJ*, STROBJ*, FONTOBJ*, CLIPOBJ*, RECTL*, RECTL*, BRUSHOBJ*, BRUSHOBJ*, POINTL*, MIX) {
  Stop("EngTextOut", "isn't built yet");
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

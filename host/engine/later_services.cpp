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

}  // extern "C"

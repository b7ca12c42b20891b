// Rewrites a surface's memory for the CPU, so that its rows follow each other without gaps, and back.
#pragma once

#include "driver/surface/surface.h"

struct CSurfaceConverter : DevObject {
  uint32_t lockActive = 0;  // locks under way; the image stays converted until the last one ends
};

// Null when the surface can't be converted now; it is unchanged then.
uint8_t* ConverterLock(CSurfaceConverter* converter, CSurface* surface, uint32_t* apertureOffset);
void ConverterUnlock(CSurfaceConverter* converter, CSurface* surface);

// Brings a companion in another format up to date.
void SurfaceConvertToCompanion(const SurfacePair& pair);

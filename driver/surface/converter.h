// Rewrites a surface's memory so that the CPU finds plain rows in it, and back.
#pragma once

#include "driver/surface/surface.h"

class CSurfaceConverter : public DevObject {
 public:
  virtual ~CSurfaceConverter() = default;

  uint32_t lockActive = 0;
};

// By the way in which they lay out the rows: several in one, or strips of a fixed width. Null: the surface does without.
inline CSurfaceConverter* NewRowConverter() { return nullptr; }
inline CSurfaceConverter* NewStripConverter(uint32_t /*width*/) { return nullptr; }

inline uint8_t* ConverterLock(CSurfaceConverter*, CSurface*, uint32_t* /*apertureOffset*/) { return nullptr; }
inline void ConverterUnlock(CSurfaceConverter*, CSurface*) {}

// Brings a companion in another format up to date.
inline void SurfaceConvertToCompanion(const SurfacePair&) {}

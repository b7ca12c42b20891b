// Ways to bring client pixels into a surface that are called by themselves. The others are behind SurfaceUpload
// (transfer.h).
#pragma once

#include "driver/surface/transfer.h"

// Packed rows in memory that the engine reaches by itself.
struct SurfaceEngineCopyRequest {
  uint32_t address = 0;   // as the engine knows it
  uint32_t nonLocal = 0;  // else on the bus
  POINTL source = {};
  POINTL destination = {};
  SIZEL size = {};
};
// The engine fetches the pixels; the memory has to stay until it is done with the surface.
uint32_t SurfaceEngineCopy(CSurface* surface, const SurfaceEngineCopyRequest& request);

// The engine's two surface slots. Every drawing names its surfaces by slot, and a surface that stays in one needn't be
// loaded again. Under the device lock.
#pragma once

#include "driver/draw2d/dev_surface.h"
#include "driver/memory/heap.h"

struct BindSlot {
  CDevSurface* surface;
  BindSlot* next;   // the other one
  uint32_t offset;  // CDevSurface::targetSlot of what is in it
  uint32_t header;  // of the packet that loads it
};

// One for each board.
class CSurfaceBindRing : public DevObject {
 public:
  explicit CSurfaceBindRing(CAdapter* adapter);

  CAdapter* adapter;
  BindSlot* current;  // takes the next surface
  BindSlot slots[2];
};

// The slot that the next bind will take.
BindSlot* SurfaceBind(CSurfaceBindRing* ring, CDevSurface* surface, BOOL asSource);
// The surface's memory goes, or its window moves: the next use has to load it into a slot again.
void SurfaceUnbind(CSurfaceBindRing* ring, CDevSurface* surface);

// Before each drawing. A surface that is bound already only gets the mark again that keeps its memory from being given
// away: a fence may have replaced it.
inline void BindTarget(CDevSurface* surface) {
  surface->flags &= ~(kDevZero | kDevCpuCopy);
  if (surface->flags & kDevTarget) surface->block->lastUse = kUnfencedUse;
  else SurfaceBind(surface->bindRing, surface, FALSE);
}
// Sources lie in slot 0. Bind the source of an operation before its target, which then takes the other slot.
inline void BindSource(CDevSurface* surface) {
  if (surface->flags & kDevSource) {
    surface->block->lastUse = kUnfencedUse;
    return;
  }
  surface->bindRing->current = &surface->bindRing->slots[0];
  SurfaceBind(surface->bindRing, surface, TRUE);
}

// The source's slot, as the control word of a copy has it.
inline uint32_t SourceSlotOf(const CDevSurface* source) {
  return source->targetSlot >> (kControlTargetShift - kControlSourceShift);
}

BOOL SurfaceBindModuleInit(CPdev* pdev);
void SurfaceBindModuleCleanup(CPdev* pdev);

// Where the desktop is shown turned or doubled, so is its pointer.
#pragma once

#include "driver/draw2d/pointer/pointer_plane.h"

// Not of mirrored desktops: there the graphics engine draws the pointer.
inline bool TurnsPointer(const CPdev* pdev) {
  const C2dRenderContext& transform = pdev->transform;
  return transform.active && transform.flags & (kTransformAskRotation | kTransformDoubled) &&
         !(transform.flags & kTransformMirrored);
}

// Lends the shape turned copies of its surfaces for as long as it lives.
class CTurnedPointer {
 public:
  CTurnedPointer(CPdev* pdev, PointerShape* shape);
  ~CTurnedPointer();
  CTurnedPointer(const CTurnedPointer&) = delete;
  CTurnedPointer& operator=(const CTurnedPointer&) = delete;

  BOOL done = TRUE;

 private:
  SURFOBJ *mask_ = nullptr, *colour_ = nullptr;
};

// A pointer that the engine draws lies on the desktop, and applications see the desktop as a surface.
#pragma once

#include "driver/core/pdev.h"

class CSurface;

// Takes it off what is about to be drawn on, or read. Null: the whole surface, or none. FALSE: it wasn't there.
BOOL DdExcludeSwCursor(CPdev* pdev, const CSurface* destination, const CSurface* source, const RECTL* destinationRect,
                       const RECTL* sourceRect);
// Does nothing unless it was taken away.
void DdRestoreSwCursor(CPdev* pdev);

// The pointer comes back with the end of it, unless it has to stay away: until DdRestoreSwCursor.
class CPointerAway {
 public:
  CPointerAway(CPdev* pdev, const CSurface* destination, const CSurface* source, const RECTL* destinationRect,
               const RECTL* sourceRect)
      : pdev_(pdev->context2d.flags & kPointerDrawn &&
                      DdExcludeSwCursor(pdev, destination, source, destinationRect, sourceRect)
                  ? pdev
                  : nullptr) {}
  ~CPointerAway() {
    if (pdev_) DdRestoreSwCursor(pdev_);
  }
  CPointerAway(const CPointerAway&) = delete;
  CPointerAway& operator=(const CPointerAway&) = delete;

  void Stay() { pdev_ = nullptr; }

 private:
  CPdev* pdev_;
};

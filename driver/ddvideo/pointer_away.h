// A pointer that the engine draws lies on the desktop, and applications see the desktop as a surface.
#pragma once

#include "driver/core/pdev.h"

class CSurface;

// Takes the pointer away from surfaces that are about to be drawn on or read. Either may be null; a null rectangle is
// the whole surface. FALSE: the pointer wasn't there.
BOOL DdExcludeSwCursor(CPdev* pdev, const CSurface* destination, const CSurface* source, const RECTL* destinationRect,
                       const RECTL* sourceRect);
// Does nothing unless it was taken away.
void DdRestoreSwCursor(CPdev* pdev);

// Takes the pointer away as long as this lives; or, when it has to stay away longer, until DdRestoreSwCursor.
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

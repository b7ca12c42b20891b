// Every use of the 2D engine lies within a C2dOperation:
//
//   C2dOperation operation(surface->pdev);                  // locks, and the engine in its 2D state
//   if (operation.HasDuties()) {
//     if (operation.IsDisabled()) return TRUE;
//     SwCursorExclude(surface->pdev, surface, &target);
//   }
//   BindTarget(surface);
//   ... packets, MarkedKick ...
//   operation.Drew(surface, &target);                       // what the end of the operation is told
#pragma once

#include "driver/core/device_lock.h"
#include "driver/draw2d/dev_surface.h"

// Both do nothing on a disabled device.
void Hw2dPrepare(CPdev* pdev);
// Brings pointer, displayed surface and overlays up to date. Null: nothing was drawn.
void Hw2dFinish(CPdev* pdev, CDevSurface* target, const RECTL* rect);

class C2dOperation {
 public:
  // Does nothing when the caller is inside an operation already.
  explicit C2dOperation(CPdev* pdev, BOOL isNew = TRUE) : pdev_(isNew ? pdev : nullptr) {
    if (!isNew) return;
    DevLockAcquireAdapter(pdev->adapter);
    // Whoever starts or stops a stream changes the word under the lock.
    guarded_ = pdev->context2d.useAccessGuard;
    if (guarded_) HwAccessAcquire(pdev->shared, &pdev->adapter->hardwareAccessCount);
    if (pdev->context2d.flags & kNeedsPrepare) Hw2dPrepare(pdev);
  }
  ~C2dOperation() {
    if (!pdev_) return;
    if (pdev_->context2d.operationFlags & kNeedsFinish) Hw2dFinish(pdev_, target_, rect_);
    if (guarded_) HwAccessRelease(pdev_->shared, &pdev_->adapter->hardwareAccessCount);
    DevLockRelease(pdev_->adapter);
  }
  C2dOperation(const C2dOperation&) = delete;
  C2dOperation& operator=(const C2dOperation&) = delete;

  // What a drawing has to look after first. Rare: the device is disabled, the engine draws its pointer, another surface
  // follows the desktop, or somebody watches a window.
  static constexpr uint32_t kDuties =
      kPointerDrawn | kDisplayedToo | kDisabled2d | kWindowsWatched;  // of C2dHwContext::flags
  bool HasDuties() const { return (pdev_->context2d.flags & kDuties) != 0; }
  bool IsDisabled() const { return !pdev_->enabled; }
  // Somebody needs to know where the operation draws, now or at its end.
  bool IsFollowed() const { return (pdev_->context2d.flags & kDuties) | pdev_->context2d.operationFlags; }
  // The rectangle is read at the end of the operation.
  void Drew(CDevSurface* target, const RECTL* rect) {
    target_ = target;
    rect_ = rect;
  }

 private:
  static constexpr uint32_t kNeedsPrepare = k2dStateLost | kScalerShares | kAlwaysReturn | kReturnFromOthers;
  static constexpr uint32_t kNeedsFinish =
      kPointerHidden | kScalerShares | kPacingWait | kDisplayedToo | kAlwaysReturn | kOverlaysFollow | kWindowsWatched;

  CPdev* pdev_;
  CDevSurface* target_ = nullptr;
  const RECTL* rect_ = nullptr;
  uint32_t guarded_ = 0;
};

// While an operation gets memory, other pictures may have to make room, and that takes operations of their own within
// this one. They leave the pointer and the surface that shows the desktop to the outer operation.
class CInnerOperations {
 public:
  explicit CInnerOperations(CPdev* pdev)
      : pdev_(pdev),
        pointerHidden_(pdev->context2d.operationFlags & kPointerHidden),
        copiesEnabled_(pdev->transform.copiesEnabled) {
    pdev->context2d.operationFlags &= ~kPointerHidden;
    pdev->transform.copiesEnabled = FALSE;
  }
  ~CInnerOperations() {
    pdev_->context2d.operationFlags |= pointerHidden_;
    pdev_->transform.copiesEnabled = copiesEnabled_;
  }
  CInnerOperations(const CInnerOperations&) = delete;
  CInnerOperations& operator=(const CInnerOperations&) = delete;

 private:
  CPdev* const pdev_;
  const uint32_t pointerHidden_;
  const BOOL copiesEnabled_;
};

// The semaphore by which 2D drawing and a scaler take turns at the engine. Owners 2-5 try harder.
BOOL Hw2dSemAcquire(ScalerObject* scaler, uint32_t owner);
BOOL Hw2dSemRelease(ScalerObject* scaler);

BOOL Hw2dContextInit(CPdev* pdev);

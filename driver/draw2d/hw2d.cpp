/*
 * Gets the 2D engine ready before a drawing and settles what is due after it; C2dOperation calls
 * both halves under the device lock. The flag words of the device's context decide which steps are
 * taken. The start takes the scaler's semaphore if it can and restores the 2D state if that may be
 * lost, and the end runs the scaler and gives the semaphore back. The count semaphoreHolds links
 * the two across nested operations.
 */
#include "driver/draw2d/hw2d.h"

#include "driver/draw2d/damage_notifier.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/draw_users.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/ring/fences.h"
#include "driver/state/engine_state.h"

void Hw2dPrepare(CPdev* pdev) {
  C2dHwContext& context = pdev->context2d;
  DevLockExpect(pdev->adapter);
  if (context.flags & kDisabled2d) return;
  const uint32_t either = context.flags | context.operationFlags;
  const bool is2d = pdev->shared->engineMode == kEngineMode2d;
  if (either & kScalerShares) {
    // Without the semaphore the drawing goes on all the same. Operations nest.
    ScalerObject* scaler = pdev->shared->activeScaler;
    // With a hold already counted, a nested operation only counts up: a second exchange would find
    // the semaphore taken by this very device.
    if (context.semaphoreHolds || (scaler && Hw2dSemAcquire(scaler, pdev->engineOwner))) ++context.semaphoreHolds;
    if (!is2d) context.flags |= k2dStateLost;
  }
  if ((context.flags & kReturnFromOthers) && !is2d) context.flags |= k2dStateLost;
  if (either & kAlwaysReturn) context.flags |= k2dStateLost;
  if (context.flags & k2dStateLost) Switch2dState(pdev->adapter->engine2dState, pdev);
}

void Hw2dFinish(CPdev* pdev, CDevSurface* target, const RECTL* rect) {
  C2dHwContext& context = pdev->context2d;
  DevLockExpect(pdev->adapter);
  if (context.flags & kDisabled2d) return;
  const BOOL onDisplay = target && (target->flags & kDevDisplay);
  if (pdev->transform.updateValid) DrawContextFlushUpdate(pdev, TRUE);
  if (context.flags & kPointerDrawn) SwCursorRestore(pdev);
  if (context.operationFlags & kPacingWait) FenceEmitWait(pdev, kNoRestore, 0);
  // Zero means that the start got no semaphore, so there is none to give back.
  if (context.semaphoreHolds && --context.semaphoreHolds == 0) {
    if (ScalerObject* scaler = pdev->shared->activeScaler; scaler && scaler->semaphoreOwner == pdev->engineOwner) {
      if (onDisplay) ScalerRun(pdev, scaler, pdev->engineOwner);
      Hw2dSemRelease(scaler);
    }
  }
  if (context.operationFlags & kOverlaysFollow) OverlayUpdateAll(pdev, onDisplay, rect);
  if (context.operationFlags & kWindowsWatched) DamageOperationEnds(pdev, target != nullptr);
}

BOOL Hw2dSemAcquire(ScalerObject* scaler, uint32_t owner) {
  for (uint32_t tries = owner >= 2 && owner <= 5 ? 1000 : 1; tries; --tries) {
    if (__atomic_exchange_n(&scaler->semaphore, 1, __ATOMIC_ACQUIRE)) continue;
    scaler->semaphoreOwner = owner;
    return TRUE;
  }
  return FALSE;
}

BOOL Hw2dSemRelease(ScalerObject* scaler) {
  // The owner is cleared first. After the release, this store could wipe out the number of the
  // next holder.
  __atomic_store_n(&scaler->semaphoreOwner, 0, __ATOMIC_RELAXED);
  __atomic_exchange_n(&scaler->semaphore, 0, __ATOMIC_RELEASE);
  return TRUE;
}

BOOL Hw2dContextInit(CPdev* pdev) {
  uint32_t both = 0;
  // Set in both words, since one makes an operation prepare and the other makes it finish.
  if (PdevHasScaler(pdev)) both |= kScalerShares;
  if (pdev->transform.active) both |= kDisplayedToo;
  pdev->context2d.flags |= both;
  pdev->context2d.operationFlags |= both;
  return TRUE;
}

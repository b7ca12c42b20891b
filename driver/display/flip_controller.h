// Shows surfaces in place of the desktop, one after the other. Each head has a controller, and one more serves outputs
// that repeat something else. Everything here runs under the device lock.
#pragma once

#include "driver/core/device_lock.h"
#include "driver/display/flip_queue.h"

class CSurface;

// What is to be shown, and how.
struct ScreenFlip {
  enum Flags : uint32_t { HasParity = 1u << 0, Immediate = 1u << 1, HasInterval = 1u << 2 };

  CSurface* surface;  // null: `address` counts
  uint32_t address = kAnyAddress;
  uint32_t mask = kFlipDesktop;
  uint32_t flags = 0;
  uint32_t parity = 0;
  uint32_t interval = 0;  // vertical blanks after the last flip, at least
};

enum class FlipMode : uint32_t { AtBlank = 1, AtOnce = 2, AsAsked = 3 };

class CFlipController : public DevObject {
 public:
  CFlipController(CAdapter* adapter, FlipQueueState* state, FlipMode mode)
      : adapter(adapter), queue(state, adapter), mode(mode) {}
  virtual ~CFlipController();
  CFlipController(const CFlipController&) = delete;
  CFlipController& operator=(const CFlipController&) = delete;

  virtual void Reset(CSurface* surface, uint32_t mask) = 0;
  virtual uint32_t FlipRequestTarget() const = 0;                          // the miniport's number of the queue
  virtual uint32_t FlipSurfaceAddress(const CSurface* surface) const = 0;  // kAnyAddress: it can't be shown
  virtual BOOL FlipSubmitDeferred(BOOL immediate, uint32_t mask) = 0;
  // Has the miniport count blanks, for flips that wait for several. FALSE: nobody counts them.
  virtual BOOL FlipInterruptSwitch(BOOL on) = 0;

  CAdapter* adapter;
  CFlipQueue queue;
  FlipMode mode;
  BOOL followsProfiles = FALSE;  // the last flip went by its program's profile
  BOOL hasInterrupt = FALSE;
  uint32_t defaultParity = 0;
};

class CHeadFlipController final : public CFlipController {
 public:
  CHeadFlipController(CAdapter* adapter, uint32_t head, uint32_t queueIndex, BOOL* ok);
  ~CHeadFlipController() override;

  void Reset(CSurface* surface, uint32_t mask) override;
  uint32_t FlipRequestTarget() const override { return queueIndex; }
  uint32_t FlipSurfaceAddress(const CSurface* surface) const override;
  BOOL FlipSubmitDeferred(BOOL immediate, uint32_t mask) override;
  BOOL FlipInterruptSwitch(BOOL on) override;

  uint32_t head;
  uint32_t queueIndex;
  uint32_t pipes = 0;  // a bit for each that it drives
  BOOL pipesKnown = FALSE;  // to the miniport
};

// Of an overlay unit, which has to drive no output.
class COverlayFlipController final : public CFlipController {
 public:
  COverlayFlipController(CAdapter* adapter, uint32_t unit, BOOL* ok);
  ~COverlayFlipController() override;

  // Call it while the unit is off, if the surfaces are of another kind than before.
  void Reset(CSurface* surface, uint32_t mask) override;
  uint32_t FlipRequestTarget() const override { return kFlipTargetOverlays + unit; }
  uint32_t FlipSurfaceAddress(const CSurface* surface) const override;
  BOOL FlipSubmitDeferred(BOOL immediate, uint32_t mask) override;
  BOOL FlipInterruptSwitch(BOOL on) override;

  uint32_t unit;
  BOOL isOneOfSeveral = FALSE;  // overlays that flip together
};

// FALSE: the queue is full, or there is nothing to show. Ask first whether the last flip is pending.
BOOL FlipControllerRequest(CFlipController* controller, const ScreenFlip& flip);
// The same when the new surface's pixels have another format than those on the screen. The outputs are told, and show
// nothing until the flip has happened. `form` is the first word of the new layout.
BOOL FlipControllerRequestAs(CHeadFlipController* controller, const ScreenFlip& flip, uint32_t form);
// For a flip that isn't done. FALSE: the outputs are off, no blank will come, and the flip counts as done. They show it
// when they are on again.
BOOL FlipControllerGoesOn(CFlipController* controller);
// TRUE until the last flip is on the screen. With a surface: only if it is shown before or after that flip.
inline BOOL FlipControllerIsPending(CFlipController* controller, const CSurface* surface, uint32_t mask) {
  DevLockExpect(controller->adapter);
  if (surface) {
    const uint32_t address = controller->FlipSurfaceAddress(surface);
    if (address == kAnyAddress || !FlipQueueIsLastOrBefore(&controller->queue, address)) return FALSE;
  }
  return FlipQueueIsPending(&controller->queue, mask) && FlipControllerGoesOn(controller);
}
// A pause between two looks at a pending flip, without the device lock: others can draw meanwhile. Somebody may flip
// all the time: after so many looks, callers wait with the lock.
void FlipControllerPause();
inline constexpr uint32_t kLooksForFlips = 20'000;
// Holds the device lock for a change of what the outputs show. Whatever was flipped to is shown before that, and others
// draw until then.
class CDevLockBetweenFlips {
 public:
  explicit CDevLockBetweenFlips(CAdapter* adapter);
  ~CDevLockBetweenFlips() { DevLockRelease(adapter_); }
  CDevLockBetweenFlips(const CDevLockBetweenFlips&) = delete;
  CDevLockBetweenFlips& operator=(const CDevLockBetweenFlips&) = delete;

 private:
  CAdapter* adapter_;
};
// The surface is the one that was flipped to last.
BOOL FlipControllerShows(const CFlipController* controller, const CSurface* surface);
inline void FlipControllerWaitVblank(const CFlipController* controller) { controller->queue.crtc->WaitVblank(); }
// Lets what is queued be shown, then starts anew: for surfaces like this one, unless it is null.
inline void FlipControllerReset(CFlipController* controller, CSurface* surface, uint32_t mask) {
  controller->Reset(surface, mask);
}
BOOL FlipControllerSetUnits(CHeadFlipController* controller, uint32_t pipes);

inline CFlipController* HeadFlips(const CPdev* pdev) { return pdev->adapter->flipControllers[pdev->headIndex]; }
inline CFlipController* SharedFlips(const CPdev* pdev) { return pdev->adapter->flipControllers[kFlipQueueShared]; }

BOOL FlipControllersCreate(CPdev* pdev);
void FlipControllersDelete(CPdev* pdev);

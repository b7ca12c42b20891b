/*
 * Shows a surface by putting its address into a flip queue, and decides which controller drives
 * which pipe. FlipControllerRequest settles address, parity and timing, enqueues the flip, then
 * either sends a request down the command stream or processes the queue on the spot. The queues'
 * state lies in the adapter's shared block, where the miniport works on it too, so a reset drains
 * the queue before pixel format or pairing change. When the layout changes, the shared controller
 * takes its pipes first, the heads get the rest, and each controller is reset.
 */
#include "driver/display/flip_controller.h"

#include <iterator>

#include "driver/chip/registers.h"
#include "driver/core/notify.h"
#include "driver/core/profiles.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/core/shared_blocks.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/head_table.h"
#include "driver/display/scaler.h"
#include "driver/ring/fences.h"
#include "driver/surface/surface.h"

namespace {

// Pixels of 32 bits have eight for each of three colours, unless the outputs are told.
const SurfaceLayout& ShownLayout(const CSurface* surface) {
  // Green with ten bits from bit 10 up marks ten bits per colour; the usual format has eight from
  // bit 8.
  constexpr uint32_t kTenBits = 0x3FF;
  const bool isDeep = surface->format->formatClass == kFormatRgb && surface->format->masks.green == kTenBits << 10;
  const bool isForTelevision = surface->format->id == Format::YUY2Pairs;
  return surface->layouts[isDeep || isForTelevision ? kUsageScanOut : kUsageEngine2d];
}

// Without a debugging option, flips wait in the command stream for the drawing before them.
BOOL AreFlipsDeferred(const CAdapter* adapter) {
  constexpr uint32_t kNoNotifications = 1u << 2;
  return !(SettingValue(adapter->settings, Setting::BmDebugFlags) & kNoNotifications);
}

// Queues belong to the adapter and not to one head, so any head's miniport handle will do. Without
// a handle the answer is FALSE, the same as for a refused request.
BOOL RequestOfBoard(CAdapter* adapter, const SizedRequest& code, const void* request) {
  const HANDLE* miniport = HeadHandleForIndex(adapter, kAnyHead);
  return miniport && MiniportRequest(*miniport, code, request, nullptr);
}

}  // namespace

// ---- Flips ----------------------------------------------------------------------------------------------------------

CFlipController::~CFlipController() { delete queue.crtc; }

// FALSE means that nothing was queued: the surface has no address that can be shown, or the queue
// is full. A mask that the queue doesn't accept gives TRUE, although nothing was queued then
// either.
BOOL FlipControllerRequest(CFlipController* controller, const ScreenFlip& flip) {
  CAdapter* adapter = controller->adapter;
  CFlipQueue* queue = &controller->queue;
  DevLockExpect(adapter);
  uint32_t address = flip.surface ? controller->FlipSurfaceAddress(flip.surface) : flip.address;
  if (address == kAnyAddress) return FALSE;
  const uint32_t parity = flip.flags & ScreenFlip::HasParity ? flip.parity : controller->defaultParity;
  // Parity travels in a bit of the address. The bit is cleared first, so that one in the caller's
  // address doesn't count. Only the lowest bit of the parity matters: 2 means the same as 0.
  address = (address & ~kPipeFieldParity) | (parity & 1 ? kPipeFieldParity : 0);

  const BOOL isDeferred = AreFlipsDeferred(adapter);
  // No request in the command stream holds this flip back until the surface is drawn, so the
  // processor waits here. A bare address has no surface to wait for.
  if (!isDeferred && flip.surface) GpuResourceWaitIdle(flip.surface);
  // Only AsAsked listens to the caller's flag. AtBlank makes this FALSE and AtOnce makes it TRUE,
  // whatever was asked.
  const BOOL immediate = controller->mode == FlipMode::AsAsked ? (flip.flags & ScreenFlip::Immediate) != 0
                                                               : controller->mode == FlipMode::AtOnce;
  const uint32_t interval = flip.flags & ScreenFlip::HasInterval ? flip.interval : 0;
  const BOOL waits = interval || queue->state->paired;
  // Asked for before the flip is queued, so that blanks are counted by the time the queue is
  // armed. It fails while the pipes are off.
  const BOOL isCounted = waits && controller->FlipInterruptSwitch(TRUE);

  switch (FlipQueueEnqueue(queue, address, flip.mask, interval, immediate)) {
    case FlipQueued::Masked: return TRUE;
    case FlipQueued::Full: return FALSE;
    case FlipQueued::Yes: break;
  }
  if (waits && !isCounted) FlipQueueArm(queue, 0, 0);  // nobody would ever show it
  // The flip is in the queue already and can't be taken back, so a request that isn't accepted is
  // tried again until it is.
  if (isDeferred) {
    while (!controller->FlipSubmitDeferred(immediate, flip.mask)) KernelPause("record for a flip");
  } else {
    FlipQueueProcess(queue, flip.mask);
  }
  return TRUE;
}

// The order matters. Old flips are drained while the pipes still read the old format, and the new
// surface is finished before the picture goes. Then the pipes go dark, take the new format and get
// the new address. The pipes that were darkened are enabled again even if the flip wasn't queued;
// the result tells only about the queue.
BOOL FlipControllerRequestAs(CHeadFlipController* controller, const ScreenFlip& flip, uint32_t form) {
  CAdapter* adapter = controller->adapter;
  FlipControllerReset(controller, nullptr, flip.mask);
  if (flip.surface) GpuResourceWaitIdle(flip.surface);  // while there is still something to be seen
  const auto forEachPipe = [&](uint32_t pipes, auto act) {
    for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe)
      if (pipes >> pipe & 1) act(adapter->displayUnits[pipe]);
  };
  const uint32_t dark = DarkenPipes(adapter, controller->pipes);
  forEachPipe(controller->pipes, [form](CCrtcUnit* unit) { unit->WriteSurfaceReg(form); });
  const BOOL isQueued = FlipControllerRequest(controller, flip);
  // A deferred flip reaches the pipes through the miniport. Without this wait they could be
  // enabled before they have the new address.
  NotificationsWait(adapter);
  forEachPipe(dark, [](CCrtcUnit* unit) {
    uint32_t control = unit->ReadControl() | kPipeEnable;
    unit->SetImmediateField(&control, TRUE);  // or a frame of the old picture would come first
    unit->WriteControl(control);
  });
  return isQueued;
}

// Only a flip that was handed over to the miniport can be stuck like this. The reset drains the
// queue, and with the pipes off that writes the last address into them at once.
BOOL FlipControllerGoesOn(CFlipController* controller) {
  const CFlipQueue& queue = controller->queue;
  if (!FlipQueueAwaitsBlank(&queue) || queue.crtc->IsEnabled()) return TRUE;
  FlipControllerReset(controller, nullptr, kFlipDesktop);
  return FALSE;
}

void FlipControllerPause() {
  constexpr uint32_t kPauses = 100;  // longer than a look, and much shorter than a frame
  for (uint32_t i = 0; i < kPauses; ++i) KernelPause("flip of a program");
}

// More than a look: FlipControllerIsPending resets a controller whose flip waits for a blank while
// its pipes are off. The mask has all bits set, so it matches whichever users a queue accepts.
static BOOL HasFlips(CAdapter* adapter) {
  constexpr uint32_t kAnybodys = 0xFFFFFFFF;
  const CHwAccessGuard access(adapter);
  for (CFlipController* controller : adapter->flipControllers)
    if (controller && FlipControllerIsPending(controller, nullptr, kAnybodys)) return TRUE;
  return FALSE;
}

// The loop ends with the lock held, either because nothing is pending or because the looks are
// used up. The last look and the caller's change lie under the same hold of the lock, so no flip
// gets in between.
CDevLockBetweenFlips::CDevLockBetweenFlips(CAdapter* adapter) : adapter_(adapter) {
  DevLockAcquireAdapter(adapter);
  for (uint32_t looksLeft = kLooksForFlips; looksLeft && HasFlips(adapter); --looksLeft) {
    DevLockRelease(adapter);
    FlipControllerPause();
    DevLockAcquireAdapter(adapter);
  }
}

BOOL FlipControllerShows(const CFlipController* controller, const CSurface* surface) {
  const uint32_t address = controller->FlipSurfaceAddress(surface);
  // The first test is needed because the comparison masks the address: kAnyAddress would become
  // 0x0FFFFFE0 and look like any other.
  return address != kAnyAddress && FlipQueueIsLast(&controller->queue, address);
}

// ---- Those of heads, and the shared one -----------------------------------------------------------------------------

CHeadFlipController::CHeadFlipController(CAdapter* adapter, uint32_t head, uint32_t queueIndex, BOOL* ok)
    : CFlipController(adapter, &adapter->shared->flipQueues[queueIndex],
                      queueIndex == kFlipQueueShared ? FlipMode::AtBlank : FlipMode::AsAsked),
      head(head),
      queueIndex(queueIndex) {
  // The shared queue takes one flip at a time and reports Full until that one is through; a head's
  // queue takes four. Pipe 0 is only a start, so that the queue has a CRTC to work with until a
  // layout change names the real pipes.
  constexpr uint32_t kDepth = 4;
  FlipQueueSetDepth(&queue, mode == FlipMode::AtBlank ? 1 : kDepth);
  *ok = FlipControllerSetUnits(this, 1u << 0);
}

// Done here and not in the base class, whose destructor can no longer reach this override. The
// base deletes the CRTC afterwards. It is null if the constructor couldn't make one.
CHeadFlipController::~CHeadFlipController() {
  if (queue.crtc) FlipInterruptSwitch(FALSE);
}

uint32_t CHeadFlipController::FlipSurfaceAddress(const CSurface* surface) const {
  // With its two lowest bits cleared, a real address can't be mistaken for kAnyAddress.
  return GpuResourceIsDisplayable(surface) ? surface->placementWord & ~3u : kAnyAddress;
}

// The request carries no address. The miniport finds it in the queue's entry, so the flip has to
// be enqueued before this.
BOOL CHeadFlipController::FlipSubmitDeferred(BOOL immediate, uint32_t mask) {
  return QueueFlipRequest(adapter->fenceRequests, adapter->commandRing,
                          {FlipRequestTarget(), mask, static_cast<uint32_t>(immediate)});
}

BOOL CHeadFlipController::FlipInterruptSwitch(BOOL on) {
  if (on == hasInterrupt) return TRUE;
  if (on && !queue.crtc->IsEnabled()) return FALSE;
  // Flips that still wait for a count of blanks have to be shown first, because nobody counts for
  // them afterwards.
  if (!on) FlipQueueDrain(&queue);
  BOOL done = FALSE;
  for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe) {
    if (!(pipes >> pipe & 1)) continue;
    const FlipInterruptRequest request = {static_cast<uint32_t>(on), queueIndex, kPipeCodes[pipe]};
    // One pipe that accepts is enough. Without pipes the result stays FALSE, and the caller
    // doesn't wait for a count.
    done |= RequestOfBoard(adapter, kRequestQueueInterrupt, &request);
  }
  hasInterrupt = on && done;
  return done;
}

// ---- Those of overlays ----------------------------------------------------------------------------------------------

COverlayFlipController::COverlayFlipController(CAdapter* adapter, uint32_t unit, BOOL* ok)
    : CFlipController(adapter, &adapter->shared->flipQueues[kFlipQueueOverlays + unit], FlipMode::AsAsked), unit(unit) {
  FlipQueueSetDepth(&queue, 1);
  // An overlay unit never changes, so its CRTC is made once and stays until the controller goes.
  queue.crtc = new CCrtcOverlay(adapter, unit);
  *ok = queue.crtc != nullptr;
}

COverlayFlipController::~COverlayFlipController() {
  if (queue.crtc) FlipInterruptSwitch(FALSE);
}

// The mask plays no part here. The format is written last, when the queue is empty, so that no
// flip of the old surfaces is shown with the new layout. The second drain is for a queue whose
// interrupt was already off: the switch returns early then.
void COverlayFlipController::Reset(CSurface* surface, uint32_t) {
  DevLockExpect(adapter);
  FlipInterruptSwitch(FALSE);
  FlipQueueDrain(&queue);
  FlipQueueSetPaired(&queue, FALSE);
  if (surface) queue.crtc->WriteSurfaceReg(surface->layouts[kUsageOverlay].widthFormat);
}

uint32_t COverlayFlipController::FlipSurfaceAddress(const CSurface* surface) const {
  return GpuResourceIsDisplayable(surface) ? surface->placementWord & ~3u : kAnyAddress;
}

BOOL COverlayFlipController::FlipSubmitDeferred(BOOL immediate, uint32_t mask) {
  return QueueFlipRequestEx(
      adapter->fenceRequests, adapter->commandRing,
      {FlipRequestTarget(), mask, static_cast<uint32_t>(immediate), static_cast<uint32_t>(isOneOfSeveral)});
}

BOOL COverlayFlipController::FlipInterruptSwitch(BOOL on) {
  if (on == hasInterrupt) return TRUE;
  if (on && !queue.crtc->IsEnabled()) return FALSE;
  if (!on) FlipQueueDrain(&queue);
  // The unit's number also picks the pipe code, so one request does what a head's controller does
  // for each of its pipes.
  const FlipInterruptRequest request = {static_cast<uint32_t>(on), unit, kPipeCodes[unit]};
  const BOOL done = RequestOfBoard(adapter, kRequestUnitInterrupt, &request);
  hasInterrupt = on && done;
  return done;
}

// ---- Those of heads -------------------------------------------------------------------------------------------------

BOOL FlipControllerSetUnits(CHeadFlipController* controller, uint32_t pipes) {
  CAdapter* adapter = controller->adapter;
  // The same pipes are skipped only if the miniport has accepted them. After a refusal the next
  // call tries again.
  if (controller->pipesKnown && pipes == controller->pipes) return TRUE;
  // A single pipe is a power of two: 4 & 3 is 0, so 4 means pipe 2 and CCrtcB with index 0. 5 & 4
  // isn't 0, so 5 becomes a group of pipes 0 and 2. No pipes at all make an empty group, which
  // keeps the CRTC from being null.
  const bool isSingle = pipes && !(pipes & (pipes - 1));
  const uint32_t pipe = pipes ? __builtin_ctz(pipes) : 0;
  CCrtc* crtc;
  if (!isSingle) {
    auto* group = new CCrtcGroup(adapter, pipes);
    if (group) group->ResetBase();
    crtc = group;
  } else if (pipe < 2) {
    crtc = new CCrtcA(adapter, pipe);
  } else {
    crtc = new CCrtcB(adapter, pipe - 2);
  }
  // The old CRTC is still in place here, so the queue stays usable when memory runs out.
  if (!crtc) return controller->pipesKnown = FALSE;

  CFlipQueue* queue = &controller->queue;
  // Has to come before the exchange: the switch drains through the old CRTC and goes through the
  // old pipes.
  if (queue->crtc) controller->FlipInterruptSwitch(FALSE);
  delete queue->crtc;
  queue->crtc = crtc;
  controller->pipes = pipes;
  FlipUnitsRequest request = {{}, controller->queueIndex, 0};
  for (uint32_t i = 0; i < kDisplayPipes; ++i) request.drivesPipe[i] = pipes >> i & 1;
  controller->pipesKnown = RequestOfBoard(adapter, kRequestFlipUnits, &request);
  return controller->pipesKnown;
}

namespace {

// What the miniport says about a pipe that shows a head; null when it says nothing.
const OutputRecord* HeadPipeEntry(const CHeadTable* table, uint32_t pipe, uint32_t head) {
  const OutputRecord* entry = &table->heads[head].pipes[pipe];
  return entry->present ? entry : nullptr;
}

}  // namespace

void CHeadFlipController::Reset(CSurface* surface, uint32_t mask) {
  DevLockExpect(adapter);
  FlipInterruptSwitch(FALSE);
  FlipQueueDrain(&queue);
  // The shared queue keeps AtBlank, with which it was made. The others ask the program's profile
  // anew at each reset.
  if (queueIndex != kFlipQueueShared)
    mode = static_cast<FlipMode>(AppProfileFlipOnVBlank(adapter->profileAccessor, 0));
  if (surface && mask & queue.state->acceptMask)
    queue.crtc->SetSurfaceRegSafe(ShownLayout(surface).widthFormat);

  BOOL paired = FALSE;
  if (pipes) {
    // The lowest pipe speaks for all that the controller drives. Without pipes, pairing is
    // switched off, while the default parity and immediateMode stay as they were.
    const uint32_t pipe = __builtin_ctz(pipes);
    CHeadTable* table = adapter->headTable;
    const PipeTiming& timing = adapter->shared->pipeTimings[pipe];
    uint32_t output;
    queue.state->immediateMode =
        pipe == 3 && timing.flags & kTimingByte23Bit2 && FindOutputOfPipe(table, pipe, 0, &output);
    const OutputRecord* entry = HeadPipeEntry(table, pipe, head);
    // The first two heads stand in for each other: head 1 looks under head 0, and the other way
    // round.
    if (!entry && head < 2) entry = HeadPipeEntry(table, pipe, 1 - head);
    paired = entry && entry->flags & kOutputPaired;
    constexpr uint32_t kProgressiveAfterAll = kTimingByte20Bit0 | kTimingByte22Bit3 | kTimingByte23Bit2;
    // Parity 1 needs the scan bit, and all three timing bits together cancel it. With two of them
    // it stays 1.
    defaultParity = timing.scanFlags & 1 && (timing.flags & kProgressiveAfterAll) != kProgressiveAfterAll;
  }
  FlipQueueSetPaired(&queue, paired);
}

// ---- Who drives which pipe ------------------------------------------------------------------------------------------

namespace {

// The first that applies wins: a mirrored output, then pipe 1 for the second eye, then the
// scaler's output. At most one bit is set; 0 leaves the shared controller without pipes.
uint32_t SharedUnitFlags(const CPdev* pdev) {
  CHeadTable* table = pdev->adapter->headTable;
  const int32_t mirrored = MirrorRecordFirstOutput(table);
  if (mirrored >= 0) return 1u << OutputSlotPipe(table, mirrored);
  constexpr uint32_t kSecondEye = 2;
  CDisplayConfig* config = nullptr;
  DisplayCurrentConfig(pdev->displayConfigs, pdev->displayHead, &config);
  if (config && config->type == kConfigArrangement && SettingValue(pdev, Setting::Stereo) == kSecondEye) return 1u << 1;
  const int32_t scaled = ScalerOutputPipe(pdev->shared->activeScaler);
  return scaled >= 0 ? 1u << scaled : 0;
}

uint32_t HeadUnitFlags(const CPdev* pdev, uint32_t head) {
  uint32_t pipes = 0;
  for (uint32_t output = 0; output < kOutputs; ++output) {
    const int32_t pipe = HeadOutputPipe(pdev->adapter->headTable, output, head);
    if (pipe >= 0) pipes |= 1u << pipe;
  }
  return pipes;
}

// The cast holds because CreateControllers puts nothing but head controllers into this array.
CHeadFlipController* ControllerOf(const CPdev* pdev, uint32_t queue) {
  return static_cast<CHeadFlipController*>(pdev->adapter->flipControllers[queue]);
}

// A pipe must not have two controllers, or they would overwrite each other's addresses. If a head
// has pipes 0 and 2 (5) and the shared controller takes pipe 2 (4), the head keeps pipe 0 (1). The
// resets come after that, because they read timing and pairing of the new pipes.
void FlipControllersOnLayoutChange(uint32_t, void* context) {
  const CPdev* pdev = static_cast<CPdev*>(context);
  const uint32_t shared = SharedUnitFlags(pdev);
  FlipControllerSetUnits(ControllerOf(pdev, kFlipQueueShared), shared);
  for (uint32_t head = 0; head < kBoardHeads; ++head) {
    CHeadFlipController* controller = ControllerOf(pdev, head);
    FlipControllerSetUnits(controller, HeadUnitFlags(pdev, head) & ~shared);
    FlipControllerReset(controller, nullptr, kFlipDesktop);
  }
  FlipControllerReset(ControllerOf(pdev, kFlipQueueShared), nullptr, kFlipDesktop);
}

// On failure, what has been made so far stays in the array, and FlipControllersCreate cleans up. A
// controller without memory leaves `ok` FALSE as well.
BOOL CreateControllers(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  if (!DisplayUnitsCreate(adapter)) return FALSE;
  for (uint32_t i = 0; i < std::size(adapter->flipControllers); ++i) {
    BOOL ok = FALSE;
    adapter->flipControllers[i] =
        new CHeadFlipController(adapter, i == kFlipQueueShared ? pdev->headIndex : i, i, &ok);
    if (!ok) return FALSE;
  }
  return TRUE;
}

}  // namespace

// The controllers belong to the adapter, so only its sole PDEV makes them. Each PDEV registers its
// own callback.
BOOL FlipControllersCreate(CPdev* pdev) {
  if ((!IsSolePdev(pdev) || CreateControllers(pdev)) &&
      NotifyRegisterCallback(pdev->notifyList, kEventLayoutChanged, FlipControllersOnLayoutChange, pdev))
    return TRUE;
  FlipControllersDelete(pdev);
  return FALSE;
}

// The callback goes first, so that no layout change meets deleted controllers. The display units
// go last, after the controllers that work on the pipes.
void FlipControllersDelete(CPdev* pdev) {
  NotifyUnregister(pdev->notifyList, kEventLayoutChanged, FlipControllersOnLayoutChange, pdev);
  if (!IsSolePdev(pdev)) return;
  for (CFlipController*& controller : pdev->adapter->flipControllers) {
    delete controller;
    controller = nullptr;
  }
  DisplayUnitsDelete(pdev->adapter);
}

/*
 * Estimates how much work the engine still has queued and holds drawing back when that grows too
 * large. The settings become a share for each tick and a limit. Charges add to `work`, the tick
 * takes the share away, and passing the limit either waits for a fence or asks for waits through
 * kPacingWait. With automatic rates, ten timed transfers replace the configured figures.
 * DrvSynchronizeSurface drives the tick under the device lock, on which the shared state depends.
 */
#include "driver/draw2d/pacer.h"

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/core/settings.h"
#include "driver/display/display_head.h"
#include "driver/draw2d/damage_notifier.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/draw_users.h"
#include "driver/ring/fences.h"
#include "driver/state/engine_users.h"

namespace {

constexpr uint32_t kTicksPerSecond = 20;

// Saturates instead of wrapping: a limit of 5,000,000,000 becomes 0xFFFFFFFF, which a 32-bit
// `work` can't exceed.
uint32_t Clamp(uint64_t value) { return value > 0xFFFFFFFF ? 0xFFFFFFFF : static_cast<uint32_t>(value); }

}  // namespace

void TransferPacerConfigure(CPdev* pdev) {
  constexpr uint32_t kUsualRate = 200, kDeferred = 0xFFFFFFFF, kDeferredLag = 800;
  CTransferPacer& pacer = pdev->draw2d->pacer;
  uint32_t rate = SettingValue(pdev, HeadSetting::SyncDrawingRate);  // millions of units in a second
  if (rate == 0) rate = kUsualRate;
  pacer.largestLag = SettingValue(pdev, HeadSetting::SyncDrawingRateMaxLagTime);
  pacer.deferredWait = pacer.largestLag == kDeferred;
  if (pacer.deferredWait) pacer.largestLag = kDeferredLag;
  pacer.budget = Clamp(uint64_t{rate} * 1'000'000 / kTicksPerSecond);
  // Millions in a second times 1000 are units in a millisecond: a rate of 200 and a lag of 800
  // give 160,000,000. The budget for that rate is 10,000,000.
  pacer.limit = Clamp(uint64_t{pacer.largestLag} * rate * 1000);
  pacer.samplesLeft = 0;
  if (!SettingValue(pdev, HeadSetting::SyncDrawingRateAuto)) return;
  pdev->context2d.operationFlags |= kPacingWait;
  pacer.waitPending = pacer.deferredWait;
  pacer.samplesLeft = CTransferPacer::kSamples;
}

void TransferPacerOverLimit(CPdev* pdev, CTransferPacer* pacer, uint32_t units) {
  if (pacer->deferredWait) {
    pacer->waitPending = TRUE;
    pdev->context2d.operationFlags |= kPacingWait;
  } else if (!pacer->samplesLeft) {
    TransferPacerFlush(pdev, pacer);
    // Only the new operation counts now, as its packets aren't in the ring yet.
    pacer->work = units;
  }
}

void TransferPacerFlush(CPdev* pdev, CTransferPacer* pacer) {
  if (!pdev->enabled) return;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  uint32_t* at = ring->Reserve(3);
  const uint32_t serial = NextFenceSerial(pdev->shared);
  PutPacket<kPktSpacer, kPktFenceTag>(at, 0, serial | kTagWriteBack);
  // The wait below is for the fence of the flush before, not for this one, so the engine keeps a
  // batch to work on while the next is queued.
  ring->MarkedKick();
  while (!FencePassed(pdev->shared, pacer->lastFlush)) KernelPause("2D engine that lags behind");
  pacer->lastFlush = serial;
}

void TransferPacerTick(CPdev* pdev, CTransferPacer* pacer) {
  constexpr uint32_t kIdleSecond = 21;
  DevLockExpect(pdev->adapter);
  if (!pacer->deferredWait) {
    pacer->work -= pacer->work < pacer->budget ? pacer->work : pacer->budget;
  } else if (pacer->waitPending) {
    // `work` is cleared below, so it holds one tick's charges here. More than half a budget
    // restarts the count; 21 quiet ticks in a row, just over a second, end the waiting.
    if (pacer->work > pacer->budget / 2) {
      pacer->idleTicks = 0;
    } else if (++pacer->idleTicks >= kIdleSecond && !pacer->samplesLeft) {
      pdev->context2d.operationFlags &= ~kPacingWait;
      pacer->waitPending = FALSE;
      pacer->idleTicks = 0;
    }
    pacer->work = 0;
  }
}

void TransferPacerMeasure(CPdev* pdev, CTransferPacer* pacer) {
  constexpr uint32_t kLeastWork = 16385, kLeastTime = 51;  // microseconds
  if (!pacer->samplesLeft || pacer->work < kLeastWork) return;
  StopwatchStop(&pacer->stopwatch);
  const LONGLONG elapsed = StopwatchElapsedUs(&pacer->stopwatch);
  if (elapsed < kLeastTime) return;
  uint32_t rate = Clamp(uint64_t{pacer->work} * 1'000'000 / static_cast<uint64_t>(elapsed));
  uint32_t at = CTransferPacer::kSamples - pacer->samplesLeft--;
  // Insertion keeps the samples sorted, so the two in the middle give the median and a few odd
  // timings hardly matter.
  for (; at && pacer->rates[at - 1] > rate; --at) pacer->rates[at] = pacer->rates[at - 1];
  pacer->rates[at] = rate;
  if (pacer->samplesLeft) return;

  const uint32_t median = Clamp((uint64_t{pacer->rates[4]} + pacer->rates[5]) / 2);
  pacer->budget = median / kTicksPerSecond;
  pacer->limit = Clamp(uint64_t{median / 1000} * pacer->largestLag);
  if (pacer->deferredWait) return;
  pacer->work = 0;
  pdev->context2d.operationFlags &= ~kPacingWait;
}

// These chips want a synchronising command now and then.
static void SynchroniseVariant(CPdev* pdev) {
  constexpr uint32_t kVariant = 8, kControlTick = 0x106;
  if (!(pdev->chipWord & kVariant) || SettingValue(pdev, Setting::VSyncInt) || pdev->displayHead->isFlipping) return;
  // The second word puts the recorded control mode back.
  pdev->commandRing->Emit<kPktControl, kPktControl>(kControlTick, pdev->shared->controlMode);
  pdev->commandRing->MarkedKick();
}

void DDICALL DrvSynchronizeSurface(SURFOBJ* pso, RECTL*, ULONG fl) {
  const CDevSurface* surface = DevSurfaceOf(pso);
  if (!(fl & DSS_TIMER_EVENT) || !surface) return;
  CPdev* pdev = surface->pdev;
  CDevLockGuard lock(pdev);  // other threads draw meanwhile
  if (!pdev->enabled || !surface->block) return;
  TransferPacerTick(pdev, &pdev->draw2d->pacer);
  DamageNotifySignal(pdev);
  ScalerPacedRefresh(pdev);
  OverlayVsyncUpdate(pdev);
  SynchroniseVariant(pdev);
  DrawContextFlushDeferred(pdev);
}

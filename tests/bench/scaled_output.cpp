/*
 * Brings up two displays on one board, lets the second show the desktop in another size, and then
 * repeats the scaler's work for one frame or a small fill between frames. The constructor insists
 * on a calibrated scaler and ends with Mark(); Frame() and FillBetweenFrames() begin with
 * Rewind(), so that they write to the same place each time. The two methods for services make only
 * engine, miniport and register calls, without the drawing.
 */
#include "tests/bench/scaled_output.h"

#include <cstdio>
#include <cstdlib>

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/display/configs/config_manager.h"
#include "driver/draw2d/draw_users.h"

namespace bench {

ScaledOutput::ScaledOutput() {
  miniport_.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  driver_ = host::Driver::Start(DrvEnableDriver);
  for (uint32_t head : {0, 1}) {
    heads_[head].emplace(*driver_, static_cast<DEVICE_OBJECT*>(miniport_.Device(head)));
    if (!heads_[head]->EnablePdev(host::Mode(1024, 768, 32)) || !heads_[head]->EnableSurface()) abort();
  }
  Use(PdevOf(heads_[0]->Pdev()));
  brush_ = (new host::Brush(0x123456))->For(*heads_[0]->Surface());
  PartnerViewParameters view = {};
  // Both edges differ by the same factor, 1024 / 800 = 768 / 600 = 1.28, so the picture changes
  // its size but not its shape.
  view.view = {0, 0, 800, 600};
  view.bounds = {0, 0, 1024, 768};
  CDisplayHead* head = PdevOf(heads_[1]->Pdev())->displayHead;
  {
    const CDevLockGuard lock(pdev_);
    if (!DisplayApplyConfig(pdev_->displayConfigs, head, kConfigPartnerView, &view) ||
        !DisplaySetConfigType(pdev_->displayConfigs, head, TRUE, kConfigPartnerView))
      abort();
  }
  DrvSynchronizeSurface(heads_[0]->Surface(), nullptr, DSS_TIMER_EVENT);
  board_.Run();
  for (int i = 0; i < 2; ++i) board_.Blank(1);
  if (!shared_->activeScaler || !shared_->activeScaler->isCalibrated) abort();
  shared_->activeScaler->divider = 1;
  Mark();
}

void ScaledOutput::Frame() {
  constexpr uint32_t kMostWords = 260;
  Rewind();
  ScalerObject* scaler = shared_->activeScaler;
  // Set by hand, since no blank comes from the board here. The divider has been 1 since the
  // constructor, and ScalerRun() has to succeed.
  scaler->blanks = 1;
  {
    const CDevLockGuard lock(pdev_);
    if (!ScalerRun(pdev_, scaler, pdev_->engineOwner)) abort();
  }
  if (const uint32_t words = ring_->write - start_ + (buffer_->write - frames_); words > kMostWords) {
    fprintf(stderr, "a frame takes %u words\n", words);
    abort();
  }
  Finish();
}

void ScaledOutput::FrameServices() {
  EngGetCurrentThreadId();
  for (int i = 0; i < 3; ++i) shared_->increment(&unused_);
  shared_->exchange(&unused_, 1);
  KernelLoadRegister(board_.Registers() + PipeControl(1));
  for (int i = 0; i < 2; ++i) KernelStoreRegister(board_.Registers() + kMmioRingEnd, ring_->RingEnd());
  Finish();
}

void ScaledOutput::FillBetweenFrames() {
  Rewind();
  shared_->activeScaler->blanks = 0;
  // 0xF0F0 is PATCOPY for foreground and background alike, so the brush alone decides, and source
  // and mask stay null.
  DrvBitBlt(heads_[0]->Surface(), nullptr, nullptr, nullptr, nullptr, &area_, nullptr, nullptr, brush_, nullptr,
            0xF0F0);
}

void ScaledOutput::FillServices() {
  EngGetCurrentThreadId();
  KernelStoreRegister(board_.Registers() + kMmioRingEnd, ring_->RingEnd());
}

}  // namespace bench

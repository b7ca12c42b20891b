/*
 * Plays the mirror's part of a film's flip over and over: the film is in an overlay on the first
 * output, and the second shows it, too. The constructor brings up board, miniport, driver and
 * display once, lets the board run and marks where the ring and the indirect buffer stand. Frame()
 * goes back to that mark before it sends a flip, so that each call writes to the same place.
 * FrameServices() makes only calls to the engine, the miniport and the registers, to be set
 * against a whole frame.
 */
#include "tests/bench/mirrored_film.h"

#include <cstdio>
#include <cstdlib>

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/mirror/mirror_window.h"

namespace bench {

MirroredFilm::MirroredFilm() {
  constexpr uint32_t kOfFilm = 2;
  profile_.miniport.outputs = 2;
  profile_.miniport.features = kFeatureMirror;
  profile_.miniport.parameters = {{kParameterMirrorMayAttach, 1}, {kParameterMirrorAspectMode, kOfFilm}};
  // The board and the miniport are made from the profile, so it has to be complete first.
  board_.emplace(profile_.board);
  miniport_.emplace(*board_, profile_.miniport);
  miniport_->SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  driver_ = host::Driver::Start(DrvEnableDriver);
  head_.emplace(*driver_, static_cast<DEVICE_OBJECT*>(miniport_->Device(0)));
  if (!head_->EnablePdev(host::Mode(1024, 768, 32)) || !head_->EnableSurface() || !head_->EnableDirectDraw()) abort();
  directDraw_ = std::make_unique<host::DirectDraw>(*head_, process_);
  screen_ = directDraw_->Create({.caps = DDSCAPS_PRIMARYSURFACE});
  film_ = directDraw_->Create({.width = 720,
                               .height = 576,
                               .format = host::CodedFormat(FourCC("YUY2")),
                               .caps = DDSCAPS_OVERLAY,
                               .backBuffers = 2});
  if (!film_ || film_->UpdateOverlay(*screen_, {0, 0, 720, 576}, {0, 0, 720, 576}) != DD_OK) abort();
  pictures_[0] = DdSurfaceOf(film_->Local());
  pictures_[1] = DdSurfaceOf(film_->Back().Local());
  Use(PdevOf(head_->Pdev()));
  board_->Run();
  for (int i = 0; i < 2; ++i) board_->Blank(1);
  if (!board_->Look(1).width) abort();
  Mark();
}

void MirroredFilm::Frame() {
  constexpr uint32_t kMostWords = 150;
  Rewind();
  {
    const CDevLockGuard lock(pdev_);
    const CHwAccessGuard access(pdev_->adapter);
    const CFpuGuard fpu(&pdev_->aggregate->fpuArea);
    // The front buffer and the first back buffer take turns, 0, 1, 0, so that no call sends the
    // same picture as the last one.
    MirrorOverlayFlip(pdev_, pictures_[next_++ % 2]);
  }
  // Words in the ring plus words in the indirect buffer: 40 and 60 make 100. Zero means that
  // nothing was mirrored.
  const uint32_t words = ring_->write - start_ + (buffer_->write - frames_);
  if (!words || words > kMostWords) {
    fprintf(stderr, "a mirrored frame takes %u words\n", words);
    abort();
  }
  Finish();
}

void MirroredFilm::FrameServices() {
  EngGetCurrentThreadId();
  CFpuSaveArea& area = pdev_->aggregate->fpuArea;
  if (EngSaveFloatingPointState(area.buffer, area.size)) EngRestoreFloatingPointState(area.buffer);
  for (int i = 0; i < 3; ++i) shared_->increment(&unused_);
  shared_->exchange(&unused_, 1);
  KernelLoadRegister(board_->Registers() + PipeControl(1));
  for (int i = 0; i < 2; ++i) KernelStoreRegister(board_->Registers() + kMmioRingEnd, ring_->RingEnd());
  Finish();
}

}  // namespace bench

/*
 * Sends frames from a program's memory to the film of a video stream, and copies the same bytes by
 * hand for comparison. The constructor creates two streams, but only stream_ gets frames.
 * Services() writes to the film that VideoCmdLockDispatch() leaves in stream_, so Send() has to
 * come first.
 */
#include "tests/bench/stream_frames.h"

#include <cstdlib>
#include <cstring>

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/ddvideo/aggregate.h"
#include "host/engine/process.h"

namespace bench {

StreamFrames::StreamFrames() {
  profile_.miniport.outputs = 2;
  profile_.miniport.features = kFeatureMirror;
  board_.emplace(profile_.board);
  miniport_.emplace(*board_, profile_.miniport);
  driver_ = host::Driver::Start(DrvEnableDriver);
  head_.emplace(*driver_, static_cast<DEVICE_OBJECT*>(miniport_->Device(0)));
  if (!head_->EnablePdev(host::Mode(1024, 768, 32)) || !head_->EnableSurface() || !head_->EnableDirectDraw()) abort();
  pdev_ = PdevOf(head_->Pdev());
  const CDevLockGuard lock(pdev_);
  shown_ = VideoCmdCreateStream(pdev_);
  stream_ = VideoCmdCreateStream(pdev_);
  // Room for 8 bytes a pixel, 512,000 in all; Services() reads 4 a pixel, 256,000.
  pixels_ = host::Process::Current().Allocate(8 * kPixels);
  memset(pixels_, 0x55, 8 * kPixels);
  if (!shown_ || !stream_) abort();
}

void StreamFrames::Send(uint32_t format) {
  const CDevLockGuard lock(pdev_);
  const CHwAccessGuard access(pdev_->adapter);
  const CFpuGuard fpu(&pdev_->aggregate->fpuArea);
  VideoStreamBlock block = {};
  block.width = kWidth;
  block.height = kHeight;
  block.format = format;
  block.pixels = reinterpret_cast<uint32_t>(pixels_);
  VideoCmdLockDispatch(stream_, block);
  if (!stream_->film) abort();
}

void StreamFrames::Services() {
  const CDevLockGuard lock(pdev_);
  CSurface* film = stream_->film;
  uint8_t* row = SurfaceLock(film, kLockWrite, nullptr);
  // A row takes 4 * 320 = 1280 bytes in the source, without gaps, while the film's rows lie
  // `pitch` bytes apart.
  const uint32_t pitch = SurfaceGetPitch(film), bytes = 4 * kWidth;
  const auto* from = static_cast<const uint8_t*>(pixels_);
  for (uint32_t y = 0; y < kHeight; ++y, row += pitch, from += bytes) KernelCopyFromUser(row, from, bytes);
  SurfaceUnlock(film);
}

}  // namespace bench

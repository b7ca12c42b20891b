/*
 * Talks to one function of the driver through a small command surface. The constructor writes the
 * opening command into the header at the start of its memory and keeps that address for later
 * calls. Plain verbs go out with a lock and unlock, while blocks travel as a copy that the header
 * points to during a blit or lock. The answers are read from the header or the returned block.
 */
#include "host/engine/video_component.h"

namespace host {

VideoFunction::VideoFunction(DirectDraw& directDraw, const GUID& function)
    : process_(directDraw.Owner()),
      surface_(directDraw.Create({.width = 32, .height = 32, .format = CodedFormat(FourCC("QVL0"))})) {
  DrawSurface::Pixels memory;
  if (!surface_ || surface_->Lock(memory) != DD_OK) return;
  header_ = reinterpret_cast<VideoCmdHeader*>(memory.data);
  *header_ = {.function = function, .verb = kVideoCmdOpen, .payloadSize = 0, .command = 0, .status = 0, .code = 0};
  surface_->Unlock();
}

uint32_t VideoFunction::Do(uint32_t verb) {
  DrawSurface::Pixels memory;
  // With no block named, the lock is an ordinary one and doesn't carry a command out.
  header_->command = 0;
  if (surface_->Lock(memory) != DD_OK) return kVideoCmdUnknownVerb;
  header_->verb = verb;
  surface_->Unlock();
  return header_->status;
}

uint32_t VideoFunction::NameOf(DrawSurface& surface) {
  if (header_->code == kVideoCmdFunctionPresenting) {
    VideoPresentBlock block = {};
    block.flags = kPresentQuerySource;
    return Ask(block, surface) == DD_OK ? block.source.surface : 0;
  }
  VideoProcessBlock block = {};
  block.flags = kProcessQuerySource;
  return Ask(block, surface) == DD_OK ? block.source.surface : 0;
}

bool VideoFunction::Send(VideoStreamBlock& block) {
  const HRESULT result = Carry(block, [&] {
    DrawSurface::Pixels memory;
    const HRESULT answer = surface_->Lock(memory, nullptr, 0, false);
    if (answer == DD_OK) surface_->Unlock();
    return answer;
  });
  // A lock that has carried a command out gives no address.
  return result == DDERR_WASSTILLDRAWING && header_->status == kVideoCmdDone;
}

}  // namespace host

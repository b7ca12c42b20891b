// A film over the desktop that a second output shows, too, and what that takes.
#pragma once

#include <memory>
#include <optional>

#include "host/engine/direct_draw.h"
#include "host/engine/engine.h"
#include "host/miniport/miniport.h"
#include "tests/bench/replayed_frames.h"

namespace bench {

class MirroredFilm : ReplayedFrames {
 public:
  MirroredFilm();

  // The mirror's share of a flip. The board never comes to it: each call takes the place of the last one.
  void Frame();
  void FrameServices();

 private:
  host::BoardProfile profile_ = host::PlainProfile();
  std::optional<host::Board> board_;
  std::optional<host::Miniport> miniport_;
  std::unique_ptr<host::Driver> driver_;
  std::optional<host::Display> head_;
  host::Process process_;
  std::unique_ptr<host::DirectDraw> directDraw_;
  std::shared_ptr<host::DrawSurface> screen_, film_;
  CSurface* pictures_[2];
  uint32_t unused_ = 0, next_ = 0;
};

}  // namespace bench

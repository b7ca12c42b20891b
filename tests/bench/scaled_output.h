// A desktop that a second output shows in another size, and what that takes.
#pragma once

#include <memory>
#include <optional>

#include "host/engine/drawing.h"
#include "host/engine/engine.h"
#include "host/miniport/miniport.h"
#include "tests/bench/replayed_frames.h"

namespace bench {

class ScaledOutput : ReplayedFrames {
 public:
  ScaledOutput();

  // The board never comes to any of it: each call takes the place of the last one.
  void Frame();
  void FrameServices();
  void FillBetweenFrames();
  void FillServices();

 private:
  host::BoardProfile profile_ = host::PlainProfile(2);
  host::Board board_{profile_.board};
  host::Miniport miniport_{board_, profile_.miniport};
  std::unique_ptr<host::Driver> driver_;
  std::optional<host::Display> heads_[2];
  uint32_t unused_ = 0;
  BRUSHOBJ* brush_;
  RECTL area_ = {0, 0, 8, 8};
};

}  // namespace bench

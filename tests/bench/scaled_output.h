// A desktop that a second output shows in another size, and what that takes.
#pragma once

#include <memory>
#include <optional>

#include "driver/core/pdev.h"
#include "host/engine/drawing.h"
#include "host/engine/engine.h"
#include "host/miniport/miniport.h"

namespace bench {

class ScaledOutput {
 public:
  ScaledOutput();

  // The board never comes to any of it: each call takes the place of the last one.
  void Frame();
  void FrameServices();
  void FillBetweenFrames();
  void FillServices();

 private:
  void Rewind();
  void Finish();  // the miniport's part of a flip

  host::BoardProfile profile_ = host::PlainProfile(2);
  host::Board board_{profile_.board};
  host::Miniport miniport_{board_, profile_.miniport};
  std::unique_ptr<host::Driver> driver_;
  std::optional<host::Display> heads_[2];
  CPdev* pdev_;
  MiniportShared* shared_;
  CPrimaryDmaBuffer* ring_;
  CIndirectCmdBuffer* buffer_;
  uint32_t *start_, *frames_;
  uint32_t unused_ = 0;
  BRUSHOBJ* brush_;
  RECTL area_ = {0, 0, 8, 8};
};

}  // namespace bench

// What stands between two frames that a second output shows: the board never comes to them, so that each takes the
// place of the last one.
#pragma once

#include "driver/core/pdev.h"
#include "driver/ring/command_buffer.h"

namespace bench {

class ReplayedFrames {
 protected:
  void Use(CPdev* pdev) {
    pdev_ = pdev;
    shared_ = pdev->shared;
    ring_ = pdev->commandRing;
    buffer_ = pdev->indirectBuffer;
  }
  // Frames begin here.
  void Mark() {
    start_ = ring_->write;
    frames_ = buffer_->write;
  }
  void Rewind() {
    ring_->write = start_;
    buffer_->write = buffer_->lastSubmitted = frames_;
  }
  // The miniport's part of a flip.
  void Finish() {
    FlipQueueState& queue = shared_->flipQueues[kFlipQueueShared];
    shared_->flipRequests[0].flags = kFenceRequestFree;
    shared_->fenceRequests.count = shared_->pendingNotifications = 0;
    queue.count = 0;
    queue.readIndex = queue.writeIndex;
    for (FlipEntry& entry : queue.entries) entry.status = kFlipDone;
  }

  CPdev* pdev_;
  MiniportShared* shared_;
  CPrimaryDmaBuffer* ring_;
  CIndirectCmdBuffer* buffer_;
  uint32_t *start_, *frames_;
};

}  // namespace bench

// Flips that wait until they are shown. The queue lies in memory that the miniport shares: the driver fills it, and the
// miniport empties it when the engine has drawn a picture, and at the vertical blank.
#pragma once

#include "driver/display/display_units.h"

inline constexpr uint32_t kAnyAddress = 0xFFFFFFFF;
// Who may use a queue: FlipQueueState::acceptMask.
inline constexpr uint32_t kFlipDesktop = 1, kFlipSecondOutput = 2;

class CFlipQueue {
 public:
  CFlipQueue(FlipQueueState* state, CAdapter* adapter);

  CCrtc* crtc = nullptr;  // set by the owner, before anything else
  CAdapter* adapter;
  FlipQueueState* state;
};

BOOL FlipQueueSetDepth(CFlipQueue* queue, uint32_t depth);
// While nothing is queued.
void FlipQueueSetPaired(CFlipQueue* queue, BOOL paired);
// Interval 0: the next flip doesn't wait for the miniport's count of blanks.
void FlipQueueArm(CFlipQueue* queue, uint32_t interval, uint32_t kind);

enum class FlipQueued : uint32_t { Yes = 0, Masked = 2, Full = 3 };
FlipQueued FlipQueueEnqueue(CFlipQueue* queue, uint32_t address, uint32_t mask, uint32_t interval, BOOL immediate);
// Shows the next flip, or leaves it to the miniport when it has to wait for its blank.
void FlipQueueProcess(CFlipQueue* queue, uint32_t mask);

// The last flip is not on the screen yet.
BOOL FlipQueueIsPending(const CFlipQueue* queue, uint32_t mask);
// The last flip waits for nothing but its blank.
BOOL FlipQueueAwaitsBlank(const CFlipQueue* queue);
inline constexpr uint32_t kFlipAddressBits = 0x0FFFFFE0;  // that tell surfaces apart
// The address was flipped to last. Without a flip for long, it is compared with what the pipes show.
BOOL FlipQueueIsLast(const CFlipQueue* queue, uint32_t address);
// The one before the last is shown as long as the last one is pending.
inline BOOL FlipQueueIsLastOrBefore(const CFlipQueue* queue, uint32_t address) {
  address &= kFlipAddressBits;
  return address == queue->state->lastAddress || address == queue->state->previousAddress;
}
// Lets everything be shown that still can be, and leaves the queue empty.
void FlipQueueDrain(CFlipQueue* queue);
void FlipQueueSetMask(CFlipQueue* queue, uint32_t mask);

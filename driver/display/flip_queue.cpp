/*
 * Runs a ring of flips in memory shared with the miniport. FlipQueueEnqueue fills an entry, and
 * FlipQueueProcess either programs the pipes with it or marks it as handed over, to wait for its
 * blank. An entry that is done has only been programmed; whether it is on the screen shows when
 * the pipes' shown buffer equals the requested one. Draining waits for both and then clears the
 * ring, which has to happen before pairing or the accepted mask change.
 */
#include "driver/display/flip_queue.h"

#include <iterator>

#include "driver/chip/registers.h"

namespace {

constexpr uint32_t kEntries = std::size(FlipQueueState{}.entries);
constexpr uint32_t kAllMasks = 0xFFFFFFFF;

constexpr uint32_t NextEntry(uint32_t index) { return (index + 1) % kEntries; }

// The entry written last. Adding kEntries first keeps index 0 from going below zero: it gives the
// ring's last entry. In a cleared ring that entry is marked done, so callers need no test for an
// empty queue.
FlipEntry& Current(const CFlipQueue* queue) {
  FlipQueueState* state = queue->state;
  return state->entries[(state->writeIndex + kEntries - 1) % kEntries];
}
BOOL IsDone(const FlipEntry& entry) { return Fresh(entry.status) == kFlipDone; }

// Paired flips take two buffers at a time.
uint32_t NextBuffer(const FlipQueueState* state, uint32_t buffer) {
  // From buffer 0 a single flip goes on to 1. A paired one skips the odd buffer, because Program
  // uses that for the second address.
  buffer = (buffer + 1) % kPipeBuffers;
  return state->paired && buffer & 1 ? (buffer + 1) % kPipeBuffers : buffer;
}

// The addresses are written before the control word that makes the pipes change to their buffer.
// In a pair, the second buffer gets the same address with the other field parity. The count of
// blanks starts again from this flip.
void Program(CFlipQueue* queue, FlipEntry* entry) {
  FlipQueueState* state = queue->state;
  CCrtc* crtc = queue->crtc;
  const uint32_t buffer = entry->buffer % kPipeBuffers;
  uint32_t control = crtc->ReadControl();
  crtc->SetPairedField(&control, state->paired != 0);
  crtc->SetImmediateField(&control, entry->immediate || state->immediateMode);
  crtc->SetBufferField(&control, buffer);
  crtc->WriteStartAddress(buffer, entry->address);
  if (state->paired) crtc->WriteStartAddress((buffer + 1) % kPipeBuffers, entry->address ^ kPipeFieldParity);
  crtc->WriteControl(control);
  state->blanks = 0;
  entry->status = kFlipDone;
}

// The address that was flipped to last. Without a flip: the one that the pipes show.
uint32_t LastAddress(const CFlipQueue* queue) {
  const uint32_t flipped = queue->state->lastAddress;
  if (flipped != kAnyAddress) return flipped;
  const CCrtc* crtc = queue->crtc;
  return crtc->ReadStartAddress(crtc->GetBufferState().requested) & kFlipAddressBits;
}

// Doesn't wait for anything, so whatever is still queued is forgotten. The buffer counter stays,
// so that the next flip still asks for another buffer.
void Clear(CFlipQueue* queue) {
  FlipQueueState* state = queue->state;
  for (FlipEntry& entry : state->entries) {
    entry.immediate = 0;
    entry.status = kFlipDone;
  }
  state->readIndex = state->writeIndex;
  state->count = 0;
  state->lastAddress = state->previousAddress = kAnyAddress;
  FlipQueueArm(queue, 0, 0);
}

}  // namespace

CFlipQueue::CFlipQueue(FlipQueueState* state, CAdapter* adapter) : adapter(adapter), state(state) {
  *state = {};
  state->depth = kEntries;
  state->acceptMask = kFlipDesktop;
  // Has to work without a CRTC, which the owner sets later.
  Clear(this);
}

BOOL FlipQueueSetDepth(CFlipQueue* queue, uint32_t depth) {
  if (!depth || depth > kEntries) return FALSE;
  queue->state->depth = depth;
  return TRUE;
}

// Flips with the same interval and kind leave the running count alone, so that time that has
// already passed counts for the next one. Interval 0 only disarms and keeps the old values.
void FlipQueueArm(CFlipQueue* queue, uint32_t interval, uint32_t kind) {
  FlipQueueState* state = queue->state;
  state->armed = interval != 0;
  if (!interval || (interval == state->interval && kind == state->kind)) return;
  state->blanks = state->counterB = 0;
  state->interval = interval;
  state->kind = kind;
}

FlipQueued FlipQueueEnqueue(CFlipQueue* queue, uint32_t address, uint32_t mask, uint32_t interval, BOOL immediate) {
  constexpr uint32_t kKind = 2, kPairedInterval = 2;  // both fields are shown
  FlipQueueState* state = queue->state;
  if (!(mask & state->acceptMask)) return FlipQueued::Masked;
  // An immediate flip may still wait in the command stream. Arming the queue for the new flip now
  // could make that one wait for a blank too.
  if (Current(queue).immediate && !immediate) {
    while (!IsDone(Current(queue))) KernelPause("immediate flip");
  }
  if (Fresh(state->count) >= state->depth) return FlipQueued::Full;

  state->bufferCounter = NextBuffer(state, state->bufferCounter);
  state->entries[state->writeIndex] = {state->bufferCounter, address, static_cast<uint32_t>(immediate != 0),
                                       kFlipQueued};
  // Has to be read before lastAddress is overwritten. Without an earlier flip it is what the pipes
  // show.
  state->previousAddress = LastAddress(queue);
  state->lastAddress = address & kFlipAddressBits;
  // Intervals 0 and 1 become 2, and 3 stays. An immediate flip still arms nothing.
  if (state->paired && interval < kPairedInterval) interval = kPairedInterval;
  FlipQueueArm(queue, immediate ? 0 : interval, kKind);
  queue->adapter->shared->increment(&state->count);  // the miniport may be counting down
  state->writeIndex = NextEntry(state->writeIndex);
  return FlipQueued::Yes;
}

// Skips entries that are handed over or done and takes the first that is still queued. If entry 2
// waits for its blank and entry 3 is next, 3 is handed over even when the queue isn't armed;
// otherwise it would overtake 2.
void FlipQueueProcess(CFlipQueue* queue, uint32_t mask) {
  FlipQueueState* state = queue->state;
  if (!(mask & state->acceptMask)) return;
  uint32_t index = Fresh(state->readIndex);
  const uint32_t first = index;
  while (index != state->writeIndex && state->entries[index].status != kFlipQueued) index = NextEntry(index);
  if (index == state->writeIndex) return;

  FlipEntry* entry = &state->entries[index];
  if (state->armed || index != first) {  // behind others that wait for their blank, it has to wait as well
    entry->status = kFlipHandedOver;
    return;
  }
  Program(queue, entry);
  state->readIndex = NextEntry(index);
  __atomic_sub_fetch(&state->count, 1, __ATOMIC_ACQ_REL);
}

BOOL FlipQueueIsLast(const CFlipQueue* queue, uint32_t address) {
  return (address & kFlipAddressBits) == LastAddress(queue);
}

// A user whose mask isn't accepted has nothing pending, whatever others have queued.
BOOL FlipQueueIsPending(const CFlipQueue* queue, uint32_t mask) {
  const FlipQueueState* state = queue->state;
  if (!(mask & state->acceptMask)) return FALSE;
  if (!IsDone(Current(queue))) return TRUE;
  const PipeBuffers buffers = queue->crtc->GetBufferState();
  return buffers.shown != buffers.requested;
}

BOOL FlipQueueAwaitsBlank(const CFlipQueue* queue) { return Fresh(Current(queue).status) == kFlipHandedOver; }

void FlipQueueDrain(CFlipQueue* queue) {
  // What the miniport still has to pass must not meet the flips that come later.
  NotificationsWait(queue->adapter);
  if (queue->crtc->IsEnabled()) {
    while (FlipQueueIsPending(queue, kAllMasks)) KernelPause("flip");
  } else if (FlipQueueAwaitsBlank(queue)) {
    // No blank comes while the pipes are off, so the last flip is written directly. Earlier ones
    // are left out, as it would replace them anyway.
    Program(queue, &Current(queue));
  }
  Clear(queue);
}

void FlipQueueSetPaired(CFlipQueue* queue, BOOL paired) {
  FlipQueueState* state = queue->state;
  state->paired = paired;
  // A mode set goes back to the first buffer. The next flip has to ask for another one than the pipes show, or nobody
  // sees when it has happened.
  const uint32_t taken = queue->crtc->RequestedBuffers();
  // If the pipes have buffer 0 and the next flip would take 0 too, the counter moves to 0 and the
  // flip takes the one after it. The limit ends the loop even if all buffers are taken.
  for (uint32_t i = 0; i < kPipeBuffers && taken >> NextBuffer(state, state->bufferCounter) & 1; ++i)
    state->bufferCounter = NextBuffer(state, state->bufferCounter);
}

// Flips accepted under the old mask are shown first. Afterwards, requests that match only the old
// mask come back as Masked.
void FlipQueueSetMask(CFlipQueue* queue, uint32_t mask) {
  if (mask == queue->state->acceptMask) return;
  FlipQueueDrain(queue);
  queue->state->acceptMask = mask;
}

/*
 * Puts fences into the command ring and queues work that the miniport does once the engine has
 * passed one. Each emitter first flushes pending state frames, then reserves room and only then
 * takes its serial, so that serials stand in the ring in ascending order. Waiting callers kick and
 * poll. Requests travel in three parts instead: a record in shared memory, a queue entry that
 * points to it, and a notify packet in the ring. The waiting and the queueing paths expect the
 * device lock to be held.
 */
#include "driver/ring/fences.h"

#include <iterator>
#include <type_traits>

#include "driver/core/device_lock.h"
#include "driver/core/requests.h"

namespace {

// The engine has to pass serials in their order, and state frames took theirs when they were written.
void FlushFrames(const CAdapter* adapter) {
  CIndirectCmdBuffer* frames = adapter->indirectBuffer;
  // The flush puts the range of these frames into the ring ahead of the fence. Without a buffer, a
  // chunk or unsubmitted words there is nothing to put in order.
  if (frames && frames->current && frames->write != frames->lastSubmitted) DmaFlush(frames);
}

}  // namespace

void FenceEmitWait(CPdev* pdev, uint32_t restore, uint32_t variant) {
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  MiniportShared* shared = pdev->shared;
  DevLockExpect(pdev->adapter);
  FlushFrames(pdev->adapter);
  const bool restores = restore != kNoRestore;
  // A header with four values takes five words, one with three takes four.
  uint32_t* at = ring->Reserve(restores ? 5 : 4);
  const uint32_t serial = NextFenceSerial(shared);
  const uint32_t control = variant ? kControlFenceVariant : kControlFence;
  if (restores)
    PutPacket<kPktControl, kPktSpacer, kPktFenceTag, kPktControl>(at, control, 0, serial | kTagWriteBack, restore);
  else
    PutPacket<kPktControl, kPktSpacer, kPktFenceTag>(at, control, 0, serial | kTagWriteBack);
  // The engine fetches only up to the end that it was told, so without this kick the loop below
  // would not finish.
  ring->MarkedKick();
  while (!FencePassed(shared, serial)) KernelPause("fence");
}

// Returns the serial without waiting, so the caller can test it later. The packets take 4 + 5
// words, and the one serial goes in twice, with kTagWriteBack and without.
uint32_t EmitUseFence(CPrimaryDmaBuffer* ring) {
  FlushFrames(ring->adapter);
  // The mode that the synchronising commands replace comes back behind them.
  uint32_t* at = ring->Reserve(9);
  const uint32_t serial = NextFenceSerial(ring->shared);
  at = PutPacket<kPktControl, kPktControl, kPktControl>(at, kControlFence, 4, kControlFenceVariant);
  PutPacket<kPktSpacer, kPktFenceTag, kPktFenceTag, kPktControl>(at, 0, serial | kTagWriteBack, serial,
                                                                 ring->shared->controlMode);
  ring->MarkedKick();
  return serial;
}

void AwaitAllWork(CAdapter* adapter) {
  // A recorded mode of 0 counts as nothing to restore, which selects the shorter packet.
  const uint32_t mode = adapter->shared->controlMode;
  FenceEmitWait(adapter->firstPdev, mode ? mode : kNoRestore, 0);
}

// ---- Requests behind fences -----------------------------------------------------------------------------------------

namespace {

constexpr uint32_t kQueueEntries = std::size(CFenceRequestQueue{}.entries);

// There is room: the caller has asked, and meanwhile the miniport only takes entries out.
void FenceQueuePush(CFenceRequestQueue* queue, uint32_t serial, void* record) {
  // Serials have started anew: the miniport must not meet old and new ones together.
  const auto& previous = queue->entries[(queue->writeIndex + kQueueEntries - 1) % kQueueEntries];
  // The entry compared is the one written last, also at writeIndex 0, where the sum above picks
  // the last slot. If it holds serial 900 and the new one is 5, this waits until the queue is
  // empty; 901 would go in at once.
  if (previous.serial > serial) {
    while (Fresh(queue->count)) KernelPause("empty queue of fence requests");
  }
  // Has to be complete before the count goes up, because the miniport takes entries out at the
  // same time.
  queue->entries[queue->writeIndex] = {serial, record};
  queue->writeIndex = (queue->writeIndex + 1) % kQueueEntries;
  queue->block->increment(&queue->count);  // from here on the entry is the miniport's
}

}  // namespace

// `record` must begin with a 32-bit serial, which is overwritten here. The queue keeps only the
// pointer, so the record has to stay in place until the miniport is done with it.
BOOL EmitFenceNotify(CFenceRequestOwner* owner, void* record, CPrimaryDmaBuffer* ring) {
  constexpr uint32_t kEmptyHeaders = 64, kRow = 16;  // stores in a row have short offsets
  MiniportShared* shared = ring->shared;
  DevLockExpect(owner->adapter);
  // Tested before anything is written, so that FALSE leaves neither a packet nor a used serial
  // behind.
  if (Fresh(owner->queue->count) == kQueueEntries) return FALSE;
  FlushFrames(owner->adapter);

  // Two packets of five words and 64 empty headers, 74 words in one piece.
  uint32_t* at = ring->Reserve(10 + kEmptyHeaders);
  const uint32_t serial = NextFenceSerial(shared);
  at = PutPacket<kPktSpacer, kPktFenceTag, kPktControl, kPktSpacer>(  //
      at, 0, serial | kTagNotification, kControlNotify, 0);
  at = PutPacket<kPktFenceTag, kPktControl, kPktSpacer, kPktNotify>(  //
      at, serial | kTagWriteBack, shared->controlMode, 0, 2);
  // Four rows of 16 fill the 64 words. kEmptyHeaders has to stay a multiple of kRow, or `at` would
  // step over `end`.
  for (const uint32_t* end = at + kEmptyHeaders; at != end; at += kRow)
#pragma GCC unroll 16
    for (uint32_t i = 0; i < kRow; ++i) at[i] = PacketHeader(kPktPad);
  // The packet hasn't been kicked yet, so its entry is in the queue before the engine is told to
  // fetch that far.
  FenceQueuePush(owner->queue, serial, record);

  // A nonzero kickFlags sends the next kick through DmaKick, which adds pendingNotifications to
  // the count shared with the miniport. The plain register store would leave them out.
  ring->kickFlags |= CPrimaryDmaBuffer::kNotifying;
  ++ring->pendingNotifications;
  *static_cast<uint32_t*>(record) = serial;
  return TRUE;
}

namespace {

// Takes the first free record, fills it, and kicks once it is queued. FALSE means that none of the
// `count` records is free or that the queue is full.
template <class Record, uint32_t count>
[[gnu::always_inline]] inline BOOL Submit(CFenceRequestOwner* owner, CPrimaryDmaBuffer* ring, Record* records,
                                          const Record& built) {
  DevLockExpect(owner->adapter);
  Record* record = records;
  while (!(Fresh(record->flags) & kFenceRequestFree))
    if (++record == records + count) return FALSE;
  *record = built;
  // The copy above has claimed the record, because built ones carry flags of 0. When the queue
  // refuses it, the free flag has to come back, or the record would stay taken for good.
  if (!EmitFenceNotify(owner, record, ring)) {
    record->flags |= kFenceRequestFree;
    return FALSE;
  }
  ring->MarkedKick();
  return TRUE;
}

// One place for both, which programs that flip call all the time.
[[gnu::always_inline]] inline BOOL SubmitFlip(CFenceRequestOwner* owner, CPrimaryDmaBuffer* ring,
                                              const FlipOrder& order, uint32_t overlayGroup) {
  constexpr uint32_t kRecords = std::extent_v<decltype(MiniportShared::flipRequests)>;
  uint32_t options = 0;
  if (order.immediate) options |= kFlipRequestImmediate;
  if (overlayGroup) options |= kFlipRequestOverlayGroup;
  return Submit<FlipRequest, kRecords>(owner, ring, owner->flips,
                                       {0, 0, kFenceRequestFlip, order.target, order.mask, options});
}

}  // namespace

BOOL QueueFlipRequest(CFenceRequestOwner* owner, CPrimaryDmaBuffer* ring, const FlipOrder& order) {
  return SubmitFlip(owner, ring, order, 0);
}

BOOL QueueFlipRequestEx(CFenceRequestOwner* owner, CPrimaryDmaBuffer* ring, const FlipOrderEx& order) {
  return SubmitFlip(owner, ring, {order.target, order.mask, order.immediate}, order.overlayGroup);
}

BOOL QueueMirrorRequest(CFenceRequestOwner* owner, CPrimaryDmaBuffer* ring, const MirrorOrder& order) {
  constexpr uint32_t kRecords = std::extent_v<decltype(MiniportShared::mirrorRequests)>;
  return Submit<MirrorRequest, kRecords>(owner, ring, owner->mirrors, {0, 0, kFenceRequestMirror, order.address});
}

BOOL NotifyMiniportEnable(CPdev* pdev, uint32_t enable) {
  return MiniportRequest(pdev->miniport, kRequestFenceNotifications, &enable, nullptr);
}

// ---- Module row: the board's, made with its first device and given back with its last -------------------------------

BOOL FenceRequestModuleInit(CPdev* pdev) {
  // Later devices share what the first one set up. Clearing it again would wipe requests that are
  // still on their way.
  if (!IsSolePdev(pdev)) return TRUE;
  MiniportShared* shared = pdev->shared;
  shared->fenceRequests = {};
  shared->fenceRequests.block = shared;
  shared->fenceQueue = &shared->fenceRequests;
  shared->flipRequestList = shared->flipRequests;
  shared->mirrorRequestList = shared->mirrorRequests;
  for (FlipRequest& record : shared->flipRequests) record = {0, kFenceRequestFree, kFenceRequestFlip, 0, 0, 0};
  for (MirrorRequest& record : shared->mirrorRequests) record = {0, kFenceRequestFree, kFenceRequestMirror, 0};
  // The constructor copies the queue and list pointers out of the shared block, so they have to be
  // set before this.
  pdev->adapter->fenceRequests = new CFenceRequestOwner(pdev->adapter, pdev->headIndex);
  return pdev->adapter->fenceRequests != nullptr;
}

void FenceRequestModuleCleanup(CPdev* pdev) {
  if (!IsSolePdev(pdev)) return;
  // Queue and records are part of the shared block and stay; only the owner object goes.
  delete pdev->adapter->fenceRequests;
  pdev->adapter->fenceRequests = nullptr;
}

// Fences in the command stream, and what the miniport does behind them.
#pragma once

#include "driver/chip/serials.h"
#include "driver/memory/engine_work.h"
#include "driver/ring/command_buffer.h"

// Control words around fence tags. They are no modes: the recorded one is restored behind them.
inline constexpr uint32_t kControlFence = 0x307, kControlFenceVariant = 0x707, kControlNotify = 0x306;
inline constexpr uint32_t kControlDepthFlush = 0x207;  // what was drawn into the depth surface reaches memory

// Between operations of the 2D and the 3D engine: what comes next sees all that was drawn before.
inline constexpr uint32_t kFence3dWords = 8;
inline uint32_t* PutFence3d(uint32_t* at, MiniportShared* shared) {
  const uint32_t serial = NextFenceSerial(shared);
  at = PutPacket<kPktControl, kPktControl>(at, kControlFence, 0xC);
  return PutPacket<kPktControl, kPktSpacer, kPktFenceTag, kPktFenceTag>(at, kControlFenceVariant, 0,
                                                                        serial | kTagWriteBack, serial);
}

// Writes a fence and waits until the engine has passed it. `restore`: control mode to set behind it, or kNoRestore.
inline constexpr uint32_t kNoRestore = 0xFFFFFFFF;
void FenceEmitWait(CPdev* pdev, uint32_t restore, uint32_t variant);

// ---- Requests that the miniport carries out when the engine has passed all drawing before them ---------------------

class CFenceRequestOwner : public DevObject {
 public:
  CFenceRequestOwner(CAdapter* adapter, uint32_t head)
      : adapter(adapter),
        head(head),
        queue(adapter->shared->fenceQueue),
        flips(adapter->shared->flipRequestList),
        mirrors(adapter->shared->mirrorRequestList) {}

  CAdapter* adapter;
  uint32_t head;
  CFenceRequestQueue* queue;
  FlipRequest* flips;
  MirrorRequest* mirrors;
};

struct FlipOrder { uint32_t target, mask, immediate; };
struct FlipOrderEx { uint32_t target, mask, immediate, overlayGroup; };
struct MirrorOrder { uint32_t address; };

// FALSE when all records of that kind are in use.
BOOL QueueFlipRequest(CFenceRequestOwner* owner, CPrimaryDmaBuffer* ring, const FlipOrder& order);
BOOL QueueFlipRequestEx(CFenceRequestOwner* owner, CPrimaryDmaBuffer* ring, const FlipOrderEx& order);
BOOL QueueMirrorRequest(CFenceRequestOwner* owner, CPrimaryDmaBuffer* ring, const MirrorOrder& order);

// Puts a record behind everything that the ring holds; the next kick takes it along. FALSE when the queue is full.
BOOL EmitFenceNotify(CFenceRequestOwner* owner, void* record, CPrimaryDmaBuffer* ring);

BOOL NotifyMiniportEnable(CPdev* pdev, uint32_t enable);

BOOL FenceRequestModuleInit(CPdev* pdev);
void FenceRequestModuleCleanup(CPdev* pdev);

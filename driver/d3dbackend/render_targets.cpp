#include "driver/d3dbackend/render_targets.h"

#include "driver/d3dbackend/fast_clears.h"
#include "driver/d3dbackend/target_binding.h"
#include "driver/memory/heap.h"
#include "driver/ring/fences.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/engine_state.h"
#include "driver/surface/surface.h"

namespace {

void Stamp(const CHwStateTranslator* state, const CSurfaceView* view, uint32_t serial) {
  if (!view) return;
  view->surface->block->lastUse = serial;
  if (state->drawsIntoCompanions) DrawnSurface(state, view)->block->lastUse = serial;
}

}  // namespace

void HwStateAttach(CHwStateTranslator* state) {
  state->isAttached = 1;
  ++state->adapter->rendering.contexts;
  state->shadow->dirty[0].groups[0] |= kGroupTarget | kGroupDepthSurface | kGroupDepthTest | kGroupClip | kGroupBlend;
}

void HwStateShutdown(CHwStateTranslator* state) {
  if (!state->isAttached) return;
  state->isAttached = 0;
  BoardRendering& board = state->adapter->rendering;
  --board.contexts;
  if (board.current == state) board.current = nullptr;
  state->colour = state->depth = nullptr;
}

void HwStateForgetSurface(CHwStateTranslator* state, const CSurfaceView* view) {
  if (state->colour == view) state->colour = nullptr;
  if (state->depth == view) state->depth = nullptr;
}

void BoardForgetSurface(CAdapter* adapter, const CSurfaceView* view) {
  BoardRendering& board = adapter->rendering;
  if (board.fastCleared != view && board.compressed != view) return;
  if (board.fastCleared == view) board.fastCleared = nullptr;
  if (board.compressed == view) board.compressed = nullptr;
  SetFastClearMode(adapter->indirectBuffer, FALSE, FALSE);
}

void D3dMakeCurrent(CHwStateTranslator* state) {
  BoardRendering& board = state->adapter->rendering;
  CEngineStateOwner* owner = state->adapter->engineState;
  if (board.current == state && EngineStateHolds(owner, state->shadow)) return;
  board.current = state;
  // The engine may look into its books of cleared tiles only for the surface that they are about.
  SetFastClearMode(owner->buffer, state->depth && state->depth == board.fastCleared,
                   state->depth && state->depth == board.compressed);
  EngineStateEmit(owner, state->shadow, 0, 1);
}

void HwStateNoteDraw(CHwStateTranslator* state) {
  if (state->depth) state->depth->written3d = 1;
}

BOOL EmitTargetFlush(CHwStateTranslator* state, uint32_t flags) {
  if (!state->colour) flags &= ~kFlushColour;
  if (!state->depth) flags &= ~kFlushDepth;
  if (!(flags & (kFlushColour | kFlushDepth))) return FALSE;

  constexpr uint32_t kSynchronise = 7, kLeadingFence = 4, kLeadingFlush = 0x407;
  CIndirectCmdBuffer* buffer = state->adapter->indirectBuffer;
  MiniportShared* shared = state->adapter->shared;
  buffer->rangeStartFlags = kRangeFramed;
  uint32_t serial;
  {
    FrameWriter frame(buffer, 10);
    if (flags & kFlushFenceFirst) {
      serial = NextFenceSerial(shared);
      frame.Emit<kPktControl, kPktControl, kPktFenceTag, kPktFenceTag>(kLeadingFence, kLeadingFlush,
                                                                       serial | kTagWriteBack, serial);
    }
    serial = NextFenceSerial(shared);
    frame.Emit<kPktControl, kPktFenceTag, kPktFenceTag, kPktControl>(flags | kSynchronise, serial | kTagWriteBack,
                                                                     serial, shared->controlMode);
  }
  if (flags & kFlushColour) Stamp(state, state->colour, serial);
  if (flags & kFlushDepth) Stamp(state, state->depth, serial);
  DmaFlush(buffer);
  return TRUE;
}

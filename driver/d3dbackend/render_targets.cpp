/*
 * Keeps a context's targets in step with the engine that all contexts of a board share. Ahead of a
 * draw it brings pixels to the larger companions or back, copies depths into a shared block, and
 * makes the context current. Afterwards a flush sends a fence, stamps its serial on the surfaces
 * and returns moved depths. The adapter's `rendering` record holds which context and which
 * surfaces the engine was last busy with, so contexts and views have to be taken out of it before
 * they go.
 */
#include "driver/d3dbackend/render_targets.h"

#include "driver/d3dbackend/fragment_buffer.h"
#include "driver/d3dbackend/target_binding.h"
#include "driver/memory/heap.h"
#include "driver/ring/fences.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/engine_state.h"
#include "driver/state/engine_users.h"
#include "driver/surface/transfer.h"

namespace {

void SurfaceStampFence(const CSurfaceView* view, uint32_t serial) {
  CSurface* surface = view->surface;
  surface->viewFlags = 0xFFFFFFFF;  // it was written
  if (surface->block) surface->block->lastUse = serial;
  // While the companion holds the current pixels, it is what the draws have changed, so its block
  // is in use until the same fence.
  if (surface->shadowPair.current) surface->shadowPair.shadow->block->lastUse = serial;
}

}  // namespace

// Not to be called twice without a shutdown between: the context would be counted twice, and the
// last shutdown would not reach zero.
void HwStateAttach(CHwStateTranslator* state) {
  state->isAttached = 1;
  ++state->adapter->rendering.contexts;
  state->shadow->dirty[0].groups[0] |= kGroupTarget | kGroupDepthSurface | kGroupDepthTest | kGroupClip | kGroupBlend;
}

void HwStateShutdown(CHwStateTranslator* state) {
  if (!state->isAttached) return;
  state->isAttached = 0;
  // Comes first, while the surfaces are still bound: their waiting fragments have to be put
  // together.
  HwStateResolveAccel(state);
  BoardRendering& board = state->adapter->rendering;
  --board.contexts;
  // A later context may get the same address, and D3dMakeCurrent would take it for the current
  // one.
  if (board.current == state) board.current = nullptr;
  if (!board.contexts) {
    HwStateReleaseAccel(state->adapter);
    board.fragmentBytes = 0;
  }
  state->colour = state->depth = nullptr;
}

void HwStateForgetSurface(CHwStateTranslator* state, const CSurfaceView* view) {
  // Resolved before the pointers go, as the result has to be written into memory that still
  // exists.
  if (state->armed.colour == view || state->armed.depth == view) HwStateResolveAccel(state);
  if (state->colour == view) state->colour = nullptr;
  if (state->depth == view) state->depth = nullptr;
}

void DropFastClearSurface(CAdapter* adapter, const CSurfaceView* view) {
  BoardRendering& board = adapter->rendering;
  if (board.fastCleared != view && board.compressed != view) return;
  if (board.fastCleared == view) board.fastCleared = nullptr;
  if (board.compressed == view) board.compressed = nullptr;
  // This ends the mode for both uses, even if only one was about this view. The pointer that is
  // left makes the next D3dMakeCurrent set it again for the other surface.
  SetFastClearMode(adapter->indirectBuffer, FALSE, FALSE);
}

void MoveContents(const CHwStateTranslator* state) {
  for (const CSurfaceView* view : {state->colour, state->depth}) {
    if (!view) continue;
    ScaleTransform& pair = view->surface->shadowPair;
    if (pair.current == state->drawsIntoCompanions) [[likely]] continue;
    if (state->drawsIntoCompanions) SurfaceShadowUpdate(&pair, nullptr);
    else SurfaceShadowRestore(&pair, nullptr);
  }
}

static void CopyDepths(const CHwStateTranslator* state, BOOL toBlock) {
  CSurface* depth = state->depth->surface;
  // Only what depth and colour have in common is copied, and only the block's side is moved by the
  // origin. With depths of 64 by 64, a colour level of 16 by 16 and the origin (32, 0), the area
  // 0..16 by 0..16 goes to 32..48 by 0..16, or back from there.
  SurfaceCopyRequest copy;
  copy.source = WholeOf(depth);
  RectIntersectWith(&copy.source, WholeOf(state->colour->surface));
  copy.destination = copy.source;
  RectOffset(toBlock ? &copy.destination : &copy.source, state->originX, state->originY);
  if (toBlock) SurfaceCopy(depth->levelDepths, depth, &copy);
  else SurfaceCopy(depth, depth->levelDepths, &copy);
}

void MoveDepths(CHwStateTranslator* state) {
  if (!state->depth || state->hasMovedDepths) return;
  CopyDepths(state, TRUE);
  state->hasMovedDepths = TRUE;
}

void D3dMakeCurrent(CHwStateTranslator* state) {
  BoardRendering& board = state->adapter->rendering;
  CEngineStateOwner* owner = state->adapter->engineState;
  // The board has one user of fragments at a time, so another context's are resolved before this
  // one sends anything.
  if (board.fragmentUser && board.fragmentUser != state) HwStateResolveAccel(board.fragmentUser);
  // The engine may look into its books of cleared tiles only for the surface that they are about. The mode ends with
  // each call, also where the engine keeps everything else.
  if (board.fastCleared || board.compressed) [[unlikely]]
    SetFastClearMode(owner->buffer, state->depth && state->depth == board.fastCleared,
                     state->depth && state->depth == board.compressed);
  if (board.current == state && EngineStateHolds(owner, state->shadow)) return;
  board.current = state;
  EngineStateEmit(owner, state->shadow, 0, 1);
}

[[gnu::noinline]] static BOOL FlushMovedDepths(CHwStateTranslator* state, uint32_t flags) {
  // The processor may have to copy them, and waits for the draws.
  const BOOL isDone = SurfaceFlushFence(state->adapter, flags & ~kFlushWithNextKick, state->colour, state->depth);
  CopyDepths(state, FALSE);
  // The surface's own depths count again, and the next MoveDepths fills the block anew.
  state->hasMovedDepths = FALSE;
  return isDone;
}

// Moved depths go back with any flush, even one that asks for colours alone.
BOOL EmitTargetFlush(CHwStateTranslator* state, uint32_t flags) {
  if (state->hasMovedDepths) [[unlikely]] return FlushMovedDepths(state, flags);
  return SurfaceFlushFence(state->adapter, flags, state->colour, state->depth);
}

BOOL SurfaceFlushFence(CAdapter* adapter, uint32_t flags, const CSurfaceView* colour, const CSurfaceView* depth) {
  const BOOL waitsForKick = (flags & kFlushWithNextKick) != 0;
  // The driver's own bit must not get into the control word. With a colour surface alone,
  // 0x80000300 becomes 0x300 here and 0x100 below, and 0x107 is sent.
  flags &= ~kFlushWithNextKick;
  if (!colour) flags &= ~kFlushColour;
  if (!depth) flags &= ~kFlushDepth;
  if (!(flags & (kFlushColour | kFlushDepth))) return FALSE;

  constexpr uint32_t kSynchronise = 7, kLeadingFence = 4, kLeadingFlush = 0x407;
  CIndirectCmdBuffer* buffer = adapter->indirectBuffer;
  MiniportShared* shared = adapter->shared;
  buffer->rangeStartFlags = kRangeFramed;
  uint32_t serial;
  {
    PacketFrame frame(buffer, 10);
    if (flags & kFlushFenceFirst) {
      serial = NextFenceSerial(shared);
      frame.Emit<kPktControl, kPktControl, kPktFenceTag, kPktFenceTag>(kLeadingFence, kLeadingFlush,
                                                                       serial | kTagWriteBack, serial);
    }
    // Taken after the leading fence's, so the surfaces are stamped with the serial behind the
    // flush.
    serial = NextFenceSerial(shared);
    frame.Emit<kPktControl, kPktFenceTag, kPktFenceTag, kPktControl>(flags | kSynchronise, serial | kTagWriteBack,
                                                                     serial, shared->controlMode);
  }
  if (flags & kFlushColour) SurfaceStampFence(colour, serial);
  if (flags & kFlushDepth) SurfaceStampFence(depth, serial);
  if (waitsForKick) DmaFlushWithoutKick(buffer);
  else DmaFlush(buffer);
  return TRUE;
}

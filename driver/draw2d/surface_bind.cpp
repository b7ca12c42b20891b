/*
 * Keeps track of which surfaces the engine's two slots hold. SurfaceBind fills the slots in turn:
 * it empties the current one, writes a fence and the new surface's address and format, and moves
 * on. The fence tells when the engine is done with the surface that had to go. Flags and
 * targetSlot of a surface mirror the slots, and Empty keeps them in step.
 */
#include "driver/draw2d/surface_bind.h"

#include "driver/core/device_lock.h"
#include "driver/ring/fences.h"

namespace {

constexpr uint32_t kSecondSlot = 0x400;  // of control words: the target is in slot 1

// Nothing is written: what the engine still holds is replaced by the next bind.
void Empty(BindSlot* slot) {
  CDevSurface* surface = slot->surface;
  if (!surface) return;
  // A surface may lie in both slots, as target in one and as source in the other, so only the mark
  // of this slot's role goes.
  if (surface->targetSlot == slot->offset) {
    surface->flags &= ~kDevTarget;
    surface->targetSlot = CDevSurface::kNoSlot;
  } else if (slot->offset == 0) {
    surface->flags &= ~kDevSource;
  }
  slot->surface = nullptr;
}

}  // namespace

CSurfaceBindRing::CSurfaceBindRing(CAdapter* adapter)
    : adapter(adapter),
      current(&slots[0]),
      slots{{nullptr, &slots[1], 0, PacketHeader(kPktSurface0, kPktSurface0 + 1)},
            {nullptr, &slots[0], kSecondSlot, PacketHeader(kPktSurface1, kPktSurface1 + 1)}} {}

BindSlot* SurfaceBind(CSurfaceBindRing* ring, CDevSurface* surface, BOOL asSource) {
  DevLockExpect(ring->adapter);
  CPrimaryDmaBuffer* commands = ring->adapter->commandRing;
  // Four words for the fence packet and three for the surface.
  uint32_t* at = commands->Reserve(7);
  const uint32_t serial = NextFenceSerial(commands->shared);

  BindSlot* slot = ring->current;
  if (CDevSurface* old = slot->surface) {
    Empty(slot);
    // Still bound in the other slot, it stays unfenced. Otherwise its memory is in use until the
    // fence below has passed.
    if (!(old->flags & (kDevTarget | kDevSource)) && old->block) old->block->lastUse = serial;
  }
  // Has to follow the lines above: when a surface replaces itself, its block must end up as
  // unfenced.
  surface->block->lastUse = kUnfencedUse;
  slot->surface = surface;

  uint32_t widthFormat = surface->layout.widthFormat;
  if (asSource) {
    // As the 3D engine calls the format. It takes its targets from here, too.
    constexpr uint32_t kTilingLowBits = 0x50000, kFormat = 0x3F000000;
    widthFormat = (widthFormat & ~(kTilingLowBits | kFormat)) | (surface->formatCode & 0x3F) << 24 |
                  static_cast<uint32_t>(Tiling::Source) << 16;
    surface->flags |= kDevSource;
  } else {
    surface->flags |= kDevTarget;
    surface->targetSlot = slot->offset;
  }
  at = PutPacket<kPktControl, kPktSpacer, kPktFenceTag>(at, kControlFence, 0, serial | kTagWriteBack);
  at[0] = slot->header;
  at[1] = surface->EngineAddress();
  at[2] = widthFormat;
  surface->flags &= ~kDevZero;
  // Returns the slot that the next bind will take, not the one just filled.
  return ring->current = slot->next;
}

void SurfaceUnbind(CSurfaceBindRing* ring, CDevSurface* surface) {
  for (BindSlot& slot : ring->slots)
    if (slot.surface == surface) Empty(&slot);
}

void SurfaceBindRingReset(CAdapter* adapter) {
  if (!adapter->bindRing) return;
  for (BindSlot& slot : adapter->bindRing->slots) Empty(&slot);
}

BOOL SurfaceBindModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  // The ring belongs to the adapter: the first device makes it, and later ones find it there.
  if (IsSolePdev(pdev)) adapter->bindRing = new CSurfaceBindRing(adapter);
  return adapter->bindRing != nullptr;
}

void SurfaceBindModuleCleanup(CPdev* pdev) {
  if (!IsSolePdev(pdev)) return;
  delete pdev->adapter->bindRing;
  pdev->adapter->bindRing = nullptr;
}

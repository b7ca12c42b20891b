// Copies from one device surface to another, or inside of one.
#include <algorithm>

#include "driver/core/chip_revision.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/fills.h"
#include "driver/ring/fences.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"

namespace {

constexpr uint32_t kNewerChips = 0xFFC0;  // chips that copy best in columns
constexpr int32_t kColumns = 32;

bool IsSecondMemory(const CDevSurface* surface) { return (surface->EngineAddress() & kSecondMemory) != 0; }

// What the engine is told. A copy that runs against the rows or columns begins at the last one.
struct Blt {
  uint32_t control;
  POINTL to, from;
  int32_t width, height;
};

// Pairs of positions behind a kPktRepeat, each of which starts a copy.
void SetPairsHeader(CPdev* pdev) {
  constexpr uint32_t kPairsHeader = PacketHeader(kPktDestination, kPktDrawSource);
  uint32_t& repeatHeader = pdev->adapter->engine2dState->repeatHeader;
  if (repeatHeader == kPairsHeader) return;
  pdev->commandRing->Emit<kPktRepeatHeader>(kPairsHeader);
  repeatHeader = kPairsHeader;
}

// `count` copies of the same size, each one `step` further than the last.
void EmitPairs(CPdev* pdev, Blt* blt, int32_t count, POINTL step) {
  constexpr int32_t kMostAtOnce = 256;  // small chunks have room for them
  SetPairsHeader(pdev);
  while (count > 0) {
    const int32_t now = count < kMostAtOnce ? count : kMostAtOnce;
    uint32_t* at = pdev->commandRing->Reserve(4 + 2 * now);
    at = PutPacket<kPktControl, kPktSize, kPktRepeat>(at, blt->control, PackXY16(blt->width, blt->height), now);
    for (int32_t i = 0; i < now; ++i) {
      *at++ = PackXY16(blt->to.x, blt->to.y);
      *at++ = PackXY16(blt->from.x, blt->from.y);
      blt->to = {blt->to.x + step.x, blt->to.y + step.y};
      blt->from = {blt->from.x + step.x, blt->from.y + step.y};
    }
    count -= now;
  }
}

void EmitOne(CPdev* pdev, const Blt& blt) {
  pdev->commandRing->Emit<kPktControl, kPktSize, kPktDestination, kPktDrawSource>(
      blt.control, PackXY16(blt.width, blt.height), PackXY16(blt.to.x, blt.to.y), PackXY16(blt.from.x, blt.from.y));
}

// Older chips lose speed when rows move from even to odd ones: two rows at a time don't.
__attribute__((noinline)) void ScreenBltRowPairs(CPdev* pdev, Blt blt) {
  const int32_t height = blt.height;
  blt.height = 2;
  EmitPairs(pdev, &blt, height / 2, {0, blt.control & kControlBottomToTop ? -2 : 2});
  blt.height = 1;
  if (height % 2) EmitOne(pdev, blt);
}

// Between the board's two memories, in columns that are aligned on one side.
__attribute__((noinline)) void ScreenBltColumns(CPdev* pdev, Blt blt, bool isNarrow) {
  int32_t left = blt.width;
  const auto emitRagged = [&](int32_t width) {
    blt.width = width < left ? width : left;
    if (blt.width == 0) return;
    EmitOne(pdev, blt);
    blt.to.x += blt.width;
    blt.from.x += blt.width;
    left -= blt.width;
  };
  constexpr int32_t kNarrow = 8;
  emitRagged(-blt.to.x & ((isNarrow ? kNarrow : kColumns) - 1));
  if (isNarrow) emitRagged(-(blt.from.x & (kColumns - kNarrow)) & (kColumns - 1));
  blt.width = kColumns;
  EmitPairs(pdev, &blt, left / kColumns, {kColumns, 0});
  left %= kColumns;
  emitRagged(left);
}

// The engine has to be idle meanwhile.
void SetClockRatio(CPdev* pdev, uint32_t ratio) {
  uint32_t& current = pdev->adapter->engine2dState->clockRatio;
  if (ratio == current) return;
  uint32_t* at = pdev->commandRing->Reserve(kFence3dWords + 2);
  PutPacket<kPktClockRatio>(PutFence3d(at, pdev->shared), ratio);
  current = ratio;
}

// In columns that cross no boundary on either side.
__attribute__((noinline)) void ScreenBltAligned32(CPdev* pdev, Blt blt) {
  const uint32_t usualRatio = pdev->adapter->engine2dState->clockRatio;
  if (blt.width * blt.height > kLargeCopy) SetClockRatio(pdev, kClockForLargeCopies);
  const bool isLeftward = blt.control & kControlRightToLeft;
  const auto rest = [&](LONG x) { return isLeftward ? (x & (kColumns - 1)) + 1 : kColumns - (x & (kColumns - 1)); };
  for (int32_t left = blt.width; left; left -= blt.width) {
    blt.width = rest(blt.to.x) < rest(blt.from.x) ? rest(blt.to.x) : rest(blt.from.x);
    if (blt.width > left) blt.width = left;
    // A column may read what the one before has written.
    pdev->commandRing->Emit<kPktControl>(kControlFence);
    pdev->commandRing->Emit<kPktControl, kPktDestination, kPktSource, kPktDraw>(
        blt.control, PackXY16(blt.to.x, blt.to.y), PackXY16(blt.from.x, blt.from.y), PackXY16(blt.width, blt.height));
    blt.to.x += isLeftward ? -blt.width : blt.width;
    blt.from.x += isLeftward ? -blt.width : blt.width;
  }
  SetClockRatio(pdev, usualRatio);
}

// What older chips take at once, and newer ones in columns.
[[gnu::always_inline]] inline void EmitWhole(CPrimaryDmaBuffer* ring, const Blt& blt) {
  uint32_t* at = PutPacket<kPktControl>(ring->Reserve(7), kControlFence);
  PutPacket<kPktControl, kPktDestination, kPktSource, kPktDraw>(
      at, blt.control, PackXY16(blt.to.x, blt.to.y), PackXY16(blt.from.x, blt.from.y), PackXY16(blt.width, blt.height));
}
void EmitColumns(CPdev* pdev, const Blt& blt, bool fromSecond, bool toSecond) {
  Synchronise(pdev->commandRing);
  if (fromSecond != toSecond) ScreenBltColumns(pdev, blt, !fromSecond);
  else ScreenBltAligned32(pdev, blt);
}

// Piece by piece by way of other memory. FALSE: there is no room for a piece.
BOOL CopyStaged(const CDevSurface* target, const CDevSurface* source, const Blt& whole, bool isInside) {
  CPdev* pdev = source->pdev;
  CGpuSurfaceResource between;
  SIZEL most = {whole.width, whole.height};
  // The memory that the target doesn't lie in; inside of one image any will do.
  const uint32_t column = IsSecondMemory(target) ? (isInside ? kColumnMainFirst : kColumnMainMemory)
                                                 : (isInside ? kColumnSecondFirst : kColumnSecondMemory);
  if (!GpuResourceAllocStaging(&between, pdev, &most, source->layout.Format(), column)) return FALSE;
  const bool isBetweenSecond = (between.enginePlacement & kSecondMemory) != 0;
  pdev->commandRing->Emit<kPktSurface3, kPktSurface3 + 1>(between.enginePlacement, between.request.layout.widthFormat);

  constexpr uint32_t kSourceSlot = 3 << kControlSourceShift, kTargetSlot = 3 << kControlTargetShift;
  const uint32_t in = kOperationCopy | 0xC << kControlMixShift | (whole.control & kSourceSlot) | kTargetSlot;
  const uint32_t out = whole.control | kSourceSlot;
  const auto emit = [&](const Blt& blt, bool fromSecond, bool toSecond) {
    if (pdev->chipWord & kNewerChips) EmitColumns(pdev, blt, fromSecond, toSecond);
    else EmitWhole(pdev->commandRing, blt);
  };
  // No piece is drawn over before it was read.
  const bool isUpward = whole.to.y < whole.from.y, isLeftward = whole.to.x < whole.from.x;
  for (LONG rows = 0, height; rows < whole.height; rows += height) {
    height = std::min(most.cy, whole.height - rows);
    const LONG y = isUpward ? rows : whole.height - rows - height;
    for (LONG columns = 0, width; columns < whole.width; columns += width) {
      width = std::min(most.cx, whole.width - columns);
      const LONG x = isLeftward ? columns : whole.width - columns - width;
      const POINTL from = {whole.from.x + x, whole.from.y + y}, to = {whole.to.x + x, whole.to.y + y};
      emit({in, {0, 0}, from, width, height}, IsSecondMemory(source), isBetweenSecond);
      emit({out, to, {0, 0}, width, height}, isBetweenSecond, IsSecondMemory(target));
      pdev->commandRing->MarkedKick();
    }
  }
  between.block->lastUse = kUnfencedUse;
  between.FreeMemory();
  return TRUE;
}

// Newer chips are slow inside of one memory, and all of them stumble when they copy along their own rows. FALSE: it has
// to go the straight way.
__attribute__((noinline)) BOOL ScreenBltStaged(const CDevSurface* target, const CDevSurface* source, const Blt& blt,
                                               bool isAlongRows) {
  const CPdev* pdev = source->pdev;
  const bool isBetter = (pdev->chipWord & kNewerChips) && pdev->shared->secondMemorySize &&
                        IsSecondMemory(target) == IsSecondMemory(source);
  return (isBetter && CopyStaged(target, source, blt, false)) || (isAlongRows && CopyStaged(target, source, blt, true));
}

bool IsAlongRows(const RECTL& to, POINTL from) { return static_cast<ULONG>(to.top - from.y + 1) <= 2; }

// Inside of their only memory, newer chips move large pictures slowly when the columns shift.
[[gnu::noinline]] bool IsBetterAsTexture(const CDevSurface* target, const CDevSurface* source, const RECTL& to,
                                         POINTL from) {
  constexpr LONG kLargePicture = 2048;  // pixels
  if (source->pdev->shared->secondMemorySize) return false;
  return ((from.x - to.left) % 8 && RectWidth(to) * RectHeight(to) > kLargePicture) ||
         (IsSameImage(target, source) && IsAlongRows(to, from));
}

// Against the direction in which the picture moves, where it overlaps.
void TurnInside(Blt* blt) {
  constexpr int32_t kReadAhead = 32;
  const LONG dx = blt->to.x - blt->from.x, dy = blt->to.y - blt->from.y;
  if (dy > 0 && dy < blt->height) {
    blt->control |= kControlBottomToTop;
    blt->to.y += blt->height - 1;
    blt->from.y += blt->height - 1;
  }
  if (dx > 0 && dx < blt->width + kReadAhead) {
    blt->control |= kControlRightToLeft;
    blt->to.x += blt->width - 1;
    blt->from.x += blt->width - 1;
  }
}

// Some areas are scrolled on and on. Nobody waits for the pointer meanwhile, so they aren't held back.
constexpr int32_t kLeastScrolled = 83 * 84;  // pixels
__attribute__((noinline)) void ForgetLongScroll(CTransferPacer* pacer, int32_t width, int32_t height) {
  constexpr SIZEL kAreas[] = {{83, 84}, {971, 602}, {1005, 585}, {982, 442}, {979, 581}, {745, 602}};
  for (const SIZEL& area : kAreas)
    if (area.cx == width && area.cy == height && !pacer->waitPending) pacer->work = 0;
}

}  // namespace

void BindBoth(CDevSurface* target, CDevSurface* source) {
  CSurfaceBindRing* ring = target->bindRing;
  const auto leaveSlotOf = [&](const CDevSurface* other) {
    ring->current = &ring->slots[other->flags & kDevTarget && other->targetSlot == ring->slots[1].offset ? 0 : 1];
  };
  if (!(target->flags & kDevTarget)) leaveSlotOf(source);
  BindTarget(target);
  if (source->flags & kDevTarget) {
    source->block->lastUse = kUnfencedUse;
  } else {
    leaveSlotOf(target);
    SurfaceBind(ring, source, FALSE);
    // A window onto the same memory may have left that slot, and with it went the mark that the target is in use.
    target->block->lastUse = kUnfencedUse;
  }
}

BOOL ScreenBlt(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ*, const RECTL& to, POINTL from, const CopyState& state) {
  CDevSurface *target = DevSurfaceOf(*psoDst), *source = DevSurfaceOf(*psoSrc);
  CPdev* pdev = source->pdev;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  Blt blt = {0, {to.left, to.top}, from, to.right - to.left, to.bottom - to.top};
  const int32_t pixels = blt.width * blt.height;
  TransferPacerCharge(pdev, &pdev->draw2d->pacer, pixels);

  const bool isNewer = (pdev->chipWord & kNewerChips) != 0;
  if (isNewer) [[unlikely]] {
    if (IsBetterAsTexture(target, source, to, from) && ScreenBlt3d(target, source, to, from, state)) return TRUE;
  }
  if (target == source) BindTarget(target);
  else BindBoth(target, source);
  blt.control = kOperationCopy | (state.rop4 & 0xF) << kControlMixShift | SourceSlotOf(source) |
                target->targetSlot;
  if (state.isTransparent) [[unlikely]] {
    blt.control |= kControlColourKey;
    ring->Emit<kPktColour, kPktColourMask>(state.key, source->colourMask);
  }

  const bool isInside = IsSameImage(target, source);
  if (isInside && pixels >= kLeastScrolled) [[unlikely]] ForgetLongScroll(&pdev->draw2d->pacer, blt.width, blt.height);
  const bool isAlongRows = isInside && IsAlongRows(to, from);
  if ((isAlongRows || isNewer) && ScreenBltStaged(target, source, blt, isAlongRows)) return TRUE;

  if (isInside) TurnInside(&blt);
  const bool isOddStep = ((blt.to.y ^ blt.from.y) & 1) != 0;
  if (isInside && isOddStep && blt.height > 2 && !IsLaterChip(pdev->chipWord)) {
    Synchronise(ring);
    ScreenBltRowPairs(pdev, blt);
  } else if (isNewer) {
    EmitColumns(pdev, blt, IsSecondMemory(source), IsSecondMemory(target));
  } else {
    EmitWhole(ring, blt);
  }
  ring->MarkedKick();
  return TRUE;
}

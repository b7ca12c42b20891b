/*
 * Copies and fills rectangles with the board's 2D engine, mostly by packets in the command ring.
 * The tiled entry points check the bounds and pass near rectangles on to SurfaceDmaCopy or
 * SurfaceDmaFill, far ones to a walk over tiles. Both fill in the target block that the transfers'
 * shadow keeps, have the state emitted, add the remaining pieces, and put a fence behind them
 * whose serial becomes the last use of the surfaces. Pending work on the surfaces must be settled
 * before the block is filled in, for it may copy as well. Strip blits are a shorter way: state
 * once, then just coordinates.
 */
#include "driver/surface/dma_transfer.h"

#include "driver/chip/write_list.h"
#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/memory/heap.h"
#include "driver/ring/fences.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/engine_state.h"
#include "driver/surface/tile_walk.h"

namespace {

// Index into the addresses and layouts of the target block; the fill uses slot 1, so the slots of
// a copy stay as they are.
constexpr uint32_t kCopySource = 2;  // surface slot; copies within a surface read slot 0
constexpr uint32_t kFillTarget = 1;
// Copies and fills are cut at multiples of these, counted from the surface's origin and not from
// the rectangle's.
constexpr int32_t kBankColumns = 32;
constexpr int32_t kStripRows = 64;

enum DdFlag : uint32_t { kDdWholeCopies = 1, kDdWholeFills = 2 };  // the setting DdFlags

uint32_t SurfaceAddress(const CSurface* surface) {
  return surface->layouts[kUsageEngine2d].placement + surface->engineOffset;
}
uint32_t SurfaceWords(const CSurface* surface) { return surface->layouts[kUsageEngine2d].widthFormat; }

bool IsSecondMemory(const CSurface* surface) { return (surface->placementWord & kSecondMemory) != 0; }

uint32_t CopyControl(bool isWithin, const SurfaceCopyRequest& request) {
  const uint32_t operation = request.flags & SurfaceCopyRequest::OwnOperation ? request.operation : kCopyOperation;
  // Without a source field the engine reads slot 0, the destination itself.
  return operation | kOperationCopy | (isWithin ? 0 : kCopySource << kControlSourceShift);
}

// Pixels that are fetched ahead limit how near to each other the rectangles may lie.
bool CopiesInPlace(const CPdev* pdev, int32_t dx, int32_t dy, int32_t width) {
  constexpr uint32_t kFetchVariants = 0x3E;
  // Only the distance counts here, not its direction; SurfaceDmaCopy chooses the direction
  // afterwards.
  const uint32_t across = dx < 0 ? -dx : dx, down = dy < 0 ? -dy : dy;
  const bool isWhole = SettingValue(pdev, Setting::DdFlags) & kDdWholeCopies;
  const bool isRestricted = width < 32 || isWhole || pdev->chipWord & kFetchVariants;
  // A later chip copies in place only for small shifts of at most one row: 5 columns in the same
  // row will do, 40 columns or 2 rows won't.
  if (IsLaterChip(pdev->chipWord)) return !isRestricted && ((down == 0 && across < 24) || (down == 1 && across < 16));
  if (down < 2 && isRestricted) return false;
  // On the other chips an even number of rows will do at any width. An odd number, or none, needs
  // 16 columns or 12 rows: a shift by 5 columns and 1 row goes through a temporary surface, one by
  // 20 columns in the same row doesn't if it is 32 or more wide and unrestricted.
  return (down != 0 && down % 2 == 0) || (!isWhole && (across >= 16 || down >= 12));
}

uint32_t FenceOfCopy(const CSurface* destination) {
  const bool isLocal = destination->layouts[kUsageEngine2d].Space() == AddressSpace::Local;
  return isLocal ? kControlFence : kControlFenceVariant;
}

// Behind a transfer: whoever uses one of the surfaces next waits for it.
[[gnu::always_inline]] inline void FenceUse(CSurface* destination, CSurface* source, uint32_t control, bool isFenced) {
  CPrimaryDmaBuffer* ring = destination->pdev->commandRing;
  MiniportShared* shared = ring->shared;
  // Stands for a use without a serial. Whoever leaves out the fences of several copies must have
  // one behind the last, which replaces this value.
  uint32_t serial = kUnfencedUse;
  if (isFenced) {
    uint32_t* at = ring->Reserve(5);
    serial = NextFenceSerial(shared);
    PutPacket<kPktControl, kPktFenceTag, kPktFenceTag, kPktControl>(at, control, serial | kTagWriteBack, serial,
                                                                    shared->controlMode);
  }
  // One serial for both surfaces: the source may not be overwritten either before the engine has
  // read it.
  destination->block->lastUse = source->block->lastUse = serial;
  ring->MarkedKick();
}

// The engine has to be idle meanwhile. The fence's control word takes the place of the mode.
void SetClockRatio(CPrimaryDmaBuffer* ring, uint32_t ratio) {
  MiniportShared* shared = ring->shared;
  // Two packets with four values and one, and a word ahead of each.
  uint32_t* at = ring->Reserve(7);
  const uint32_t serial = NextFenceSerial(shared);
  at = PutPacket<kPktControl, kPktFenceTag, kPktFenceTag, kPktClockRatio>(at, kControlFence, serial | kTagWriteBack,
                                                                          serial, ratio);
  // Written last, so that the engine is back in its mode when the next command comes.
  PutPacket<kPktControl>(at, shared->controlMode);
}

// ---- Copies ---------------------------------------------------------------------------------------------------------

// Between the board's two memories the engine is quickest in columns that are aligned on both sides.
void CopyColumns(CPrimaryDmaBuffer* ring, POINTL to, POINTL from, SIZEL size, bool fromSecond) {
  int32_t done = 0;
  // Clipped to what is left, and without a packet when the width is zero, as for a side that is
  // aligned already.
  auto copy = [&](int32_t width) {
    if (width > size.cx - done) width = size.cx - done;
    if (width == 0) return;
    ring->Emit<kPktDestination, kPktSource, kPktDraw>(PackXY16(to.x + done, to.y), PackXY16(from.x + done, from.y),
                                                      PackXY16(width, size.cy));
    done += width;
  };
  // First the destination gets to a multiple of 8, then the source to one of 32. From column 13 to
  // column 5 with a width of 100, the pieces are 3, 16, 32, 32 and 17 wide. Out of the second
  // memory it is the destination that gets to a multiple of 32, and the source isn't aligned.
  copy(-to.x & (fromSecond ? kBankColumns - 1 : 7));
  if (!fromSecond) copy(-(from.x + done) & (kBankColumns - 1));
  while (done < size.cx) copy(kBankColumns);
}


bool IsCutInColumns(const CSurface* destination, const CSurface* source) {
  // The setting for whole copies switches the cutting off.
  return IsSecondMemory(destination) != IsSecondMemory(source) &&
         !(SettingValue(destination->pdev, Setting::DdFlags) & kDdWholeCopies);
}

// Pieces end at the multiples of a unit.
constexpr int32_t PieceEnd(int32_t start, int32_t end, int32_t unit) {
  // With a unit of 64, a start of 70 gives 128 and so does 64, unless the end comes first. The
  // result lies behind the start, so loops over pieces move on. The start must not be negative, as
  // the division rounds towards zero.
  const int32_t next = (start / unit + 1) * unit;
  return next < end ? next : end;
}

// Writes coordinates and draws only; surfaces, mask and control must have been emitted before.
void CopyBetween(const CSurface* destination, const CSurface* source, POINTL to, POINTL from, SIZEL size) {
  constexpr int32_t kWideCopy = 512;
  CPrimaryDmaBuffer* ring = destination->pdev->commandRing;
  const bool isCut = IsCutInColumns(destination, source);
  const int32_t bottom = to.y + size.cy, dy = from.y - to.y;
  for (int32_t y = to.y, end; y < bottom; y = end) {
    // The strips follow the destination's rows: rows 50 to 200 end at 64, 128, 192 and 200. The
    // source rows are found by adding dy, whatever their alignment.
    end = destination->usageWord & kUseInStrips ? PieceEnd(y, bottom, kStripRows) : bottom;
    if (isCut)
      CopyColumns(ring, {to.x, y}, {from.x, y + dy}, {size.cx, end - y}, IsSecondMemory(source));
    else
      ring->Emit<kPktDestination, kPktSource, kPktDraw>(PackXY16(to.x, y), PackXY16(from.x, y + dy),
                                                        PackXY16(size.cx, end - y));
    // Early, so that the engine works while the next strips are written.
    if (size.cx >= kWideCopy && end < bottom) ring->MarkedKick();
  }
}

void CopyWithin(const CSurface* surface, uint32_t control, POINTL to, POINTL from, SIZEL size) {
  CPrimaryDmaBuffer* ring = surface->pdev->commandRing;
  // The directions are read from the control word, so the order of the pieces agrees with the
  // order of the pixels inside them.
  const bool isLeftward = control & kControlRightToLeft, isUpward = control & kControlBottomToTop;
  const bool isCut = !(SettingValue(surface->pdev, Setting::DdFlags) & kDdWholeCopies);
  // When the engine goes backwards, it is given the last pixel of the rectangle instead of the
  // first.
  const int32_t lastRow = isUpward ? size.cy - 1 : 0;
  // Without cutting, the unit is as large as the engine's reach. The walk hands out the pieces
  // from right to left when the engine copies that way, so that a piece doesn't overwrite the
  // source of the next.
  CAxisWalk columns(from.x, to.x, size.cx, isCut ? kBankColumns : kEngineSide, isLeftward);
  for (AxisPiece column; columns.Next(&column);) {
    const int32_t lastColumn = isLeftward ? column.length - 1 : 0;
    // A piece may read what the one before has written.
    if (isCut) ring->Emit<kPktControl>(kControlFence);
    // The fence has replaced the control word, so it is written again for each piece.
    ring->Emit<kPktControl, kPktDestination, kPktSource, kPktDraw>(
        control, PackXY16(column.destination + lastColumn, to.y + lastRow),
        PackXY16(column.source + lastColumn, from.y + lastRow), PackXY16(column.length, size.cy));
  }
}

// The same copy, written to the engine's registers while the command ring stands still.
void CopyDirectly(CSurface* destination, const TargetBlock& target) {
  constexpr uint32_t kOperationIdle = 10, kWholeClip = 0x08000800;
  CPdev* pdev = destination->pdev;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  struct Word { uint8_t index; uint32_t value; };
  // Each group waits for room in the engine's queue before it is written. An entry left out has
  // index 0 and is skipped. The draw comes after the surfaces, the mask, the clip and the
  // coordinates that it uses.
  const Word groups[][4] = {
      {{kPktClockRatio, target.clockRatio}, {kPktControl, kOperationIdle}},
      {{kPktSurface0, target.addresses[0]}, {kPktSurface0 + 1, target.layouts[0]},
       {kPktSurface2, target.addresses[2]}, {kPktSurface2 + 1, target.layouts[2]}},
      {{kPktWriteMask, target.writeMask}, {kPktClipTopLeft, 0}, {kPktClipBottomRight, kWholeClip}},
      {{kPktColour, target.colour}, {kPktColourMask, target.colourMask}},
      {{kPktControl, target.control}, {kPktSource, target.source}, {kPktDestination, target.destination},
       {kPktDraw, target.size}},
      {{kPktControl, kControlFenceVariant}, {kPktSpacer, 0}},
  };
  ring->MarkedKick();  // what was written before comes first
  // From here to DirectAccessLeave the registers belong to this code, so nothing may be put into
  // the ring in between.
  DirectAccessEnter(ring);
  for (const auto& group : groups) {
    DirectFifoWait(ring);
    for (const Word& word : group)
      if (word.index) RegWrite(pdev->adapter, PacketRegister(word.index), word.value);
  }
  DirectAccessLeave(ring);
  // No shadow has seen these writes.
  EngineStateMarkDirty(pdev->engineState, 0, kAllGroups);
  Invalidate2dStateAll(pdev->adapter->engine2dState);
}

BOOL RecordCopy(CPdev* pdev, const SurfaceCopyRequest& request, const TargetBlock& target) {
  constexpr uint32_t kListOfCopy = 2;
  // The copy itself has been sent by now. FALSE says that it couldn't be recorded, either because
  // the request brings no lists or because none could be opened.
  RegWriteList* list = request.lists ? RegListNext(request.lists) : nullptr;
  if (!list || !RegListOpen(list, pdev, kListOfCopy, request.listParameter, PacketRegister(kPktSurface2),
                            PacketRegister(kPktSurface0)))
    return FALSE;
  // The whole rectangle as one draw, even if the ring received it in pieces. The draw stands last,
  // behind the state that it needs.
  const RegisterValue words[] = {
      {kPktControl, target.control},      {kPktWriteMask, target.writeMask},     {kPktSurface0, target.addresses[0]},
      {kPktSurface0 + 1, target.layouts[0]}, {kPktSurface2, target.addresses[2]}, {kPktSurface2 + 1, target.layouts[2]},
      {kPktColour, target.colour},        {kPktColourMask, target.colourMask},   {kPktDestination, target.destination},
      {kPktSource, target.source},        {kPktDraw, target.size}};
  for (const RegisterValue& word : words) RegListAppend(list, PacketRegister(word.offset), word.value);
  // Set once the entries are complete.
  list->state = 1;
  return TRUE;
}

BOOL RecordFill(CPdev* pdev, const SurfaceFillRequest& request, const TargetBlock& target, const RECTL& all) {
  constexpr uint32_t kListOfFill = 3;
  RegWriteList* list = request.lists ? RegListNext(request.lists) : nullptr;
  if (!list || !RegListOpen(list, pdev, kListOfFill, request.listParameter, RegWriteList::kNone,
                            PacketRegister(kPktSurface1)))
    return FALSE;
  // The target block holds just the first piece of a fill that was cut, so place and size come
  // from the whole rectangle.
  const RegisterValue words[] = {{kPktControl, target.control},
                                 {kPktWriteMask, target.writeMask},
                                 {kPktSurface1, target.addresses[1]},
                                 {kPktSurface1 + 1, target.layouts[1]},
                                 {kPktColour, target.colour},
                                 {kPktDestination, PackXY16(all.left, all.top)},
                                 {kPktDraw, PackXY16(RectWidth(all), RectHeight(all))}};
  for (const RegisterValue& word : words) RegListAppend(list, PacketRegister(word.offset), word.value);
  list->state = 1;
  return TRUE;
}

// From (0, 0) on, and not less than the whole.
bool IsWholeImage(const CSurface* surface, const RECTL& r) {
  const SurfaceLayout& layout = surface->layouts[kUsageEngine2d];
  // The padding has to be covered as well: with a unit of 64, an image 100 pixels wide is whole
  // only when the rectangle reaches column 128. An image in a tail doesn't count as whole.
  return !surface->tail.inTail && r.left == 0 && r.top == 0 &&
         r.right >= static_cast<LONG>(AlignUp(surface->width, SurfaceAlignUnit())) &&
         r.bottom >= static_cast<LONG>(AlignUp(surface->height, SurfaceHeightAlignment(layout)));
}

// ---- Copies within a surface that need another one ------------------------------------------------------------------

CSurface* CreateTemporary(const CSurface* surface, int32_t width, int32_t height) {
  constexpr uint32_t kSmallest = 32;
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.format = surface->format;
  // The other memory is quicker, but not every board has two.
  request.column = IsSecondMemory(surface) ? kColumnMainFirst : kColumnSecondFirst;
  // A smaller image will do, since CopyInBands works piece by piece. For 1000 x 300 pixels and a
  // unit of 64, the attempts are 1024 x 300, 512 x 300, 256 x 300, then 256 x 150.
  request.width = AlignUp(width, SurfaceAlignUnit());
  request.height = AlignUp(height, 2);
  for (;;) {
    if (CSurface* temporary = SurfaceCreate(surface->pdev, &request)) return temporary;
    const bool isWide = request.width >= request.height;
    // A reference into the request, so that halving it changes the next attempt.
    uint32_t& larger = isWide ? request.width : request.height;
    larger = AlignUp(larger / 2, isWide ? SurfaceAlignUnit() : 2);
    if (larger <= kSmallest) return nullptr;
  }
}

BOOL CopyThrough(CSurface* temporary, CSurface* surface, const SurfaceCopyRequest& request, const RECTL& to,
                 POINTL from) {
  // Key and mask are for the pixels of the surface itself.
  SurfaceCopyRequest first;
  // The first copy takes over just this flag. It gets no key, since left-out pixels would remain
  // undefined in the temporary image and the second copy couldn't recognise them.
  first.flags = request.flags & SurfaceCopyRequest::DirectRegisters;
  first.source = RectAt(from.x, from.y, RectWidth(to), RectHeight(to));
  first.destination = RectAt(0, 0, RectWidth(to), RectHeight(to));
  SurfaceCopyRequest second = request;
  second.source = first.destination;
  second.destination = to;
  // Neither copy stays within one surface, so SurfaceDmaCopy doesn't come back to the staged way.
  return SurfaceDmaCopy(temporary, surface, &first) && SurfaceDmaCopy(surface, temporary, &second);
}

BOOL CopyInBands(CSurface* temporary, CSurface* surface, const SurfaceCopyRequest& request) {
  const RECTL& to = request.destination;
  // From destination to source, the reverse of the signs in SurfaceDmaCopy: a negative dy means
  // that the image moves down.
  const int32_t dx = request.source.left - to.left, dy = request.source.top - to.top;
  const auto mostRows = static_cast<int32_t>(temporary->height), mostColumns = static_cast<int32_t>(temporary->width);
  constexpr int32_t kUnit = kBankColumns;
  RECTL rows = to;
  while (rows.top < rows.bottom) {
    RECTL band = rows;
    // Moving down, the bands are taken from the bottom, or a band would overwrite rows that a
    // later one reads. 100 rows through an image of 40 go as rows 60 to 100, 20 to 60, 0 to 20.
    if (dy < 0) rows.bottom = band.top = rows.bottom - rows.top > mostRows ? rows.bottom - mostRows : rows.top;
    else rows.top = band.bottom = rows.bottom - rows.top > mostRows ? rows.top + mostRows : rows.bottom;

    while (band.left < band.right) {
      RECTL piece = band;
      if (dx < 0) {
        // Moving right, the pieces come from the right, cut at multiples of 32. Columns 0 to 300
        // through 128 columns go as 192 to 300, 64 to 192, 0 to 64.
        const int32_t start = (band.right - mostColumns + kUnit - 1) / kUnit * kUnit;
        band.right = piece.left = start > band.left ? start : band.left;
      } else {
        // Rounded down, so the piece fits into the temporary image. That image needs at least 32
        // columns, or the end might not get beyond band.left and the loop wouldn't advance.
        const int32_t end = (band.left + mostColumns) / kUnit * kUnit;
        band.left = piece.right = end < band.right ? end : band.right;
      }
      if (!CopyThrough(temporary, surface, request, piece, {piece.left + dx, piece.top + dy})) return FALSE;
    }
  }
  return TRUE;
}

}  // namespace

uint32_t SurfaceStagedSelfCopy(CSurface* surface, SurfaceCopyRequest* request) {
  CSurface* temporary =
      CreateTemporary(surface, RectWidth(request->destination), RectHeight(request->destination));
  if (!temporary) return 0;
  BOOL isDone;
  {
    // Both guards refer to surfaces and must be gone before the temporary one is deleted, hence
    // the inner block.
    CWritingInPieces writing(surface), writingTemporary(temporary);
    isDone = CopyInBands(temporary, surface, *request);
  }
  delete temporary;
  // The copies worked on requests of their own, so the flag is still set in the caller's and is
  // cleared here, as SurfaceDmaCopy does after a direct copy.
  request->flags &= ~SurfaceCopyRequest::DirectRegisters;
  return isDone != FALSE;
}

// Returns 0 when the engine can't do the copy, and also when recording it fails after the copy was
// sent. The size comes from the destination; the right and bottom of the source aren't read.
// Bounds aren't checked here but in SurfaceDmaCopyTiled.
uint32_t SurfaceDmaCopy(CSurface* destination, CSurface* source, SurfaceCopyRequest* request) {
  CPdev* pdev = destination->pdev;
  DevLockExpect(pdev->adapter);
  if (!destination->block || !source->block) return 0;
  const SurfaceLayout& layout = destination->layouts[kUsageEngine2d];
  const uint32_t bits = SurfaceBitsPerPixel(layout);
  // The engine moves pixels without converting them, so both layouts need the same size of pixel,
  // and at least a byte.
  if (bits < 8 || bits != SurfaceBitsPerPixel(source->layouts[kUsageEngine2d])) return 0;
  // The 2D engine doesn't know the order of a texture's pixels, and keeps it only when it copies all of them.
  if ((destination->location == kLocationTexture || source->location == kLocationTexture) &&
      (destination->location != source->location || source->tail.inTail ||
       !IsWholeImage(destination, request->destination)))
    return 0;

  const int32_t width = RectWidth(request->destination), height = RectHeight(request->destination);
  // An empty rectangle counts as done.
  if (width <= 0 || height <= 0) return 1;
  const bool isWithin = SurfacesAreOne(destination, source);
  uint32_t control = CopyControl(isWithin, *request);
  int32_t lastColumn = 0, lastRow = 0;  // where the engine starts
  bool isLarge = false;
  if (isWithin) {
    const int32_t dx = request->destination.left - request->source.left;
    const int32_t dy = request->destination.top - request->source.top;
    if (!CopiesInPlace(pdev, dx, dy, width)) {
      SurfaceSync(source);
      return SurfaceStagedSelfCopy(destination, request);
    }
    // The destination lies lower and overlaps the source, so the last row must go first.
    if (dy > 0 && dy < height) {
      control |= kControlBottomToTop;
      lastRow = height - 1;
    }
    // Goes 32 columns beyond real overlap: with a width of 100, a shift of 120 to the right is
    // still copied from right to left.
    if (dx > 0 && dx < width + kBankColumns) {
      control |= kControlRightToLeft;
      lastColumn = width - 1;
    }
    isLarge = width * height > kLargeCopy && !(pdev->chipWord & 0x10);
  }
  // A surface in a tail lies at an offset inside a larger image, and the engine counts from that
  // image's origin.
  const POINTL to = {request->destination.left + static_cast<LONG>(destination->tail.x),
                     request->destination.top + static_cast<LONG>(destination->tail.y)};
  const POINTL from = {request->source.left + static_cast<LONG>(source->tail.x),
                       request->source.top + static_cast<LONG>(source->tail.y)};

  // These may copy, too.
  SurfaceSync(source);
  SurfaceResolveRendering(destination);

  // The block filled in from here on is shared by all transfers of the device, so nothing that
  // might copy may run between this point and the emission.
  CEngineStateOwner* owner = pdev->engineState;
  CHw3dShadow* shadow = owner->transfers;
  TargetBlock& target = shadow->target;
  // A direct or recorded copy writes both values even without a key, so none may be left from an
  // earlier one.
  target.colour = target.colourMask = 0;
  EmissionKind kind = kEmitCopy;
  uint32_t groups = kGroupControl | kGroupWriteMask | kGroupTarget | kGroupRectangle;
  if (request->flags & SurfaceCopyRequest::ColourKey) {
    kind = kEmitKeyedCopy;
    groups |= kGroupColours;
    control |= kControlColourKey;
    target.colourMask = ColourKeyMask(destination->format);
    // The key is repeated to fill 32 bits: 0x5A becomes 0x5A5A5A5A with 8 bits, and 0xF81F becomes
    // 0xF81FF81F with 16. With wider pixels, the bits outside the mask are cleared instead.
    target.colour = bits == 8    ? (request->colourKey & 0xFF) * 0x01010101
                    : bits == 16 ? (request->colourKey & 0xFFFF) * 0x00010001
                                 : request->colourKey & target.colourMask;
  }
  target.control = control;
  target.writeMask = request->mask;
  target.addresses[0] = SurfaceAddress(destination);
  target.layouts[0] = SurfaceWords(destination);
  target.addresses[kCopySource] = SurfaceAddress(source);
  target.layouts[kCopySource] = SurfaceWords(source);
  target.destination = PackXY16(to.x + lastColumn, to.y + lastRow);
  target.source = PackXY16(from.x + lastColumn, from.y + lastRow);
  target.size = PackXY16(width, height);
  // The block outlives this copy, so the ratio has to be put back afterwards.
  const uint32_t usualRatio = target.clockRatio;
  if (isLarge) {
    target.clockRatio = kClockForLargeCopies;
    groups |= kGroupClockRatio;
  }

  const bool isDirect = request->flags & SurfaceCopyRequest::DirectRegisters;
  Reset3dEngineMode(owner, isDirect ? kUseBy2d : kUseBy3d);
  if (isDirect) {
    CopyDirectly(destination, target);
    request->flags &= ~SurfaceCopyRequest::DirectRegisters;
  } else {
    ShadowDirty& dirty = shadow->dirty[0];
    dirty.kind = kind;
    // A copy in one piece starts with the state that it needs.
    const bool isWhole = !isWithin && !(destination->usageWord & kUseInStrips) && !IsCutInColumns(destination, source);
    // The emission draws the rectangle itself then, and no draw follows below. In the other cases
    // it brings the state, and CopyWithin or CopyBetween draw the pieces.
    dirty.alternateTarget = isWhole;
    dirty.groups[0] |= groups;
    EngineStateEmit(owner, shadow, 0, 0);
    // After the state and before the pieces; the direct way has written the ratio to its register
    // already.
    if (isLarge) SetClockRatio(pdev->commandRing, target.clockRatio);
    if (isWithin) CopyWithin(destination, control, to, from, {width, height});
    else if (!isWhole) CopyBetween(destination, source, to, from, {width, height});
  }
  // Holds for the direct way too, which leaves the large ratio in the engine.
  if (isLarge) {
    target.clockRatio = usualRatio;
    SetClockRatio(pdev->commandRing, usualRatio);
  }
  FenceUse(destination, source, FenceOfCopy(destination), !(request->flags & SurfaceCopyRequest::NoFence));
  // Recorded behind the fence, from the block as it was used. The destination is marked as written
  // even if this fails, because its pixels have changed.
  const BOOL isRecorded =
      !(request->flags & SurfaceCopyRequest::RecordList) || RecordCopy(pdev, *request, target);
  SurfaceMarkWritten(destination);
  return isRecorded != FALSE;
}

uint32_t SurfaceDmaFill(CSurface* surface, SurfaceFillRequest* request) {
  CPdev* pdev = surface->pdev;
  DevLockExpect(pdev->adapter);
  if (!surface->block) return 0;
  const RECTL& all = request->rectangle;
  const bool isTexture = surface->location == kLocationTexture || surface->location == kLocationNonLocal;
  // The engine can't find single pixels in these surfaces, so a fill of a part goes to the
  // processor.
  if (isTexture && !IsWholeImage(surface, all)) return SurfaceCpuFill(surface, request);
  const uint32_t bits = SurfaceBitsPerPixel(surface->layouts[kUsageEngine2d]);
  if (bits < 8) return 0;
  if (RectWidth(all) <= 0 || RectHeight(all) <= 0) return 1;

  CEngineStateOwner* owner = pdev->engineState;
  Reset3dEngineMode(owner, kUseBy3d);
  SurfaceResolveRendering(surface);

  const bool isCut = !(SettingValue(pdev, Setting::DdFlags) & kDdWholeFills);
  // Surfaces of the primary chain are also cut into strips of 64 rows, others just into columns.
  const int32_t rowUnit = isCut && SurfaceInPrimaryChain(surface) ? kStripRows : kEngineSide;
  const int32_t columnUnit = isCut ? kBankColumns : kEngineSide;
  const RECTL to = RectMoved(all, surface->tail.x, surface->tail.y);
  CHw3dShadow* shadow = owner->transfers;
  TargetBlock& target = shadow->target;
  target.control = (request->flags & SurfaceFillRequest::OwnOperation ? request->operation : kCopyOperation) |
                   kFillTarget << kControlSourceShift | kFillTarget << kControlTargetShift;
  target.writeMask = request->mask;
  // Repeated like the key of a copy: the value 0x12 becomes 0x12121212 with 8 bits per pixel.
  target.colour = bits == 8    ? (request->value & 0xFF) * 0x01010101
                  : bits == 16 ? (request->value & 0xFFFF) * 0x00010001
                               : request->value;
  target.addresses[kFillTarget] = SurfaceAddress(surface);
  target.layouts[kFillTarget] = SurfaceWords(surface);

  bool isFirst = true;
  for (int32_t y = to.top, nextY; y < to.bottom; y = nextY) {
    nextY = PieceEnd(y, to.bottom, rowUnit);
    for (int32_t x = to.left, nextX; x < to.right; x = nextX) {
      // Columns 20 to 100 become 20 to 32, 32 to 64, 64 to 96 and 96 to 100.
      nextX = PieceEnd(x, to.right, columnUnit);
      const uint32_t place = PackXY16(x, y), size = PackXY16(nextX - x, nextY - y);
      // The first piece has brought surface, mask and colour along, so the others need just a
      // place and a size.
      if (!isFirst) {
        pdev->commandRing->Emit<kPktDestination, kPktDraw>(place, size);
        continue;
      }
      isFirst = false;
      target.destination = place;
      target.size = size;
      ShadowDirty& dirty = shadow->dirty[0];
      dirty.kind = kEmitFill;
      dirty.groups[0] |= kGroupControl | kGroupWriteMask | kGroupDepthSurface | kGroupColours | kGroupRectangle;
      EngineStateEmit(owner, shadow, 0, 0);
    }
  }
  // Neither fence nor mark nor record here. The caller has to end the series with
  // SurfaceFinishFills, or the surfaces stay without a serial.
  if (request->flags & SurfaceFillRequest::OneOfSeveral) {
    surface->block->lastUse = kUnfencedUse;
    return TRUE;
  }
  FenceUse(surface, surface, kControlFence, !(request->flags & SurfaceFillRequest::NoFence));
  const BOOL isRecorded = !(request->flags & SurfaceFillRequest::RecordList) || RecordFill(pdev, *request, target, to);
  SurfaceMarkWritten(surface);
  return isRecorded != FALSE;
}

// One fence ends a series of fills on one or two surfaces; `second` may be null.
void SurfaceFinishFills(CSurface* first, CSurface* second) {
  FenceUse(first, second ? second : first, kControlFence, true);
  SurfaceMarkWritten(first);
  if (second) SurfaceMarkWritten(second);
}

namespace {

// Apart from the ordinary ways, on which the engine reaches everything.
[[gnu::noinline]] uint32_t CopyByTiles(CSurface* destination, CSurface* source, SurfaceCopyRequest* request) {
  const RECTL& to = request->destination;
  // The source gets the destination's size, whatever its own right and bottom say.
  const RECTL from = RectAt(request->source.left, request->source.top, RectWidth(to), RectHeight(to));
  CopyTileWalk walk = {request, destination, source, to, from, {}, {}};
  const BOOL isDone = DmaCopyTileWalk(&walk);
  // Cleared in the caller's request however the walk ended, as after a staged copy.
  request->flags &= ~SurfaceCopyRequest::DirectRegisters;
  return isDone != FALSE;
}
[[gnu::noinline]] uint32_t FillByTiles(CSurface* surface, SurfaceFillRequest* request) {
  FillTileWalk walk = {request, surface, request->rectangle, {}};
  return DmaFillTileWalk(&walk) != FALSE;
}

}  // namespace

uint32_t SurfaceDmaCopyTiled(CSurface* destination, CSurface* source, SurfaceCopyRequest* request) {
  const RECTL &to = request->destination, &from = request->source;
  const LONG width = RectWidth(to), height = RectHeight(to);
  if (!SurfaceHolds(destination, to.left, to.top, width, height, TransferBy::Engine) ||
      !SurfaceHolds(source, from.left, from.top, width, height, TransferBy::Engine))
    return 0;
  // The larger start of the two, since both rectangles must end within the engine's reach. If
  // either goes beyond it, the whole copy is done by tiles.
  const LONG furthestLeft = to.left < from.left ? from.left : to.left,
             lowestTop = to.top < from.top ? from.top : to.top;
  const bool isNear = furthestLeft + width < kEngineSide && lowestTop + height < kEngineSide;
  return isNear ? SurfaceDmaCopy(destination, source, request) : CopyByTiles(destination, source, request);
}

uint32_t SurfaceDmaFillTiled(CSurface* surface, SurfaceFillRequest* request) {
  const RECTL& all = request->rectangle;
  // A rectangle outside of the surface fails before anything is written.
  if (!SurfaceHolds(surface, all, TransferBy::Engine)) return 0;
  const bool isNear = all.right < kEngineSide && all.bottom < kEngineSide;
  return isNear ? SurfaceDmaFill(surface, request) : FillByTiles(surface, request);
}

// ---- Strips ---------------------------------------------------------------------------------------------------------

void StripBlitSetup(CSurface* destination, CSurface* source, const SurfaceCopyRequest* request) {
  CIndirectCmdBuffer* buffer = destination->pdev->engineState->buffer;
  DevLockExpect(destination->pdev->adapter);
  const RECTL &to = request->destination, &from = request->source;
  // Compares the pointers, unlike SurfacesAreOne: two objects for one surface count as two here.
  const uint32_t control = CopyControl(destination == source, *request);
  buffer->rangeStartFlags = kRangeFramed;
  {
    // Four packets with 4, 1, 4 and 1 values, and a word ahead of each: 14.
    PacketFrame frame(buffer, 14);
    frame.Emit<kPktSurface0, kPktSurface0 + 1, kPktSurface2, kPktSurface2 + 1>(
        SurfaceAddress(destination), SurfaceWords(destination), SurfaceAddress(source), SurfaceWords(source));
    frame.Emit<kPktWriteMask>(request->mask);
    // The rectangle is stored under kPktSize and not as a draw; the callers draw it themselves,
    // the first one included.
    frame.Emit<kPktControl, kPktDestination, kPktSource, kPktSize>(control, PackXY16(to.left, to.top),
                                                                   PackXY16(from.left, from.top),
                                                                   PackXY16(RectWidth(to), RectHeight(to)));
    frame.Emit<kPktSpacer>(0);
  }
  // A fence writes this mode back behind itself, so the control word of the strips outlasts the
  // fences between them.
  buffer->adapter->shared->controlMode = control;
  DmaFlushWithoutKick(buffer);  // the copies hand it over
  // No shadow has seen these writes, not even that of the program whose state the engine holds.
  constexpr uint32_t kWritten = kGroupControl | kGroupWriteMask | kGroupTarget;
  EngineStateMarkDirty(destination->pdev->engineState, kWritten, kAllGroups);
  Invalidate2dStateAll(buffer->adapter->engine2dState);
  // Stays set until the caller clears it after the last strip.
  destination->stripsSetUp = 1;
}

uint32_t StripBlit(CSurface* destination, CSurface* source, const SurfaceCopyRequest* request) {
  // Later strips use the surfaces, mask and control of the first; of their own requests only the
  // rectangles and the fence flag count. No other commands may change the engine's state in
  // between.
  if (!destination->stripsSetUp) StripBlitSetup(destination, source, request);
  const RECTL &to = request->destination, &from = request->source;
  destination->pdev->commandRing->Emit<kPktDestination, kPktSource, kPktDraw>(
      PackXY16(to.left, to.top), PackXY16(from.left, from.top), PackXY16(RectWidth(to), RectHeight(to)));
  const bool isFenced = !(request->flags & SurfaceCopyRequest::NoFence);
  FenceUse(destination, source, FenceOfCopy(destination), isFenced);
  // Tells whether a fence was written, not whether the copy succeeded.
  return isFenced;
}

// `offset` leads from a part in the destination to its source: a part at (10, 20) with the offset
// (5, -3) is read from (15, 17). There must be at least one part, as the first one is read for the
// setup.
uint32_t SurfaceCopyParts(CSurface* destination, CSurface* source, const RECTL* parts, uint32_t count, POINTL offset) {
  CPdev* pdev = destination->pdev;
  DevLockExpect(pdev->adapter);
  const auto isPlain = [](const CSurface* surface) {
    return surface->block && surface->location != kLocationTexture && surface->location != kLocationNonLocal &&
           surface->width < kEngineSide && surface->height < kEngineSide && !(surface->usageWord & kUseInStrips);
  };
  // What would need pieces, a direction or a temporary surface is turned down before anything is
  // sent, so the caller can still copy the parts in another way.
  if (!isPlain(destination) || !isPlain(source) || SurfacesAreOne(destination, source) ||
      IsCutInColumns(destination, source) ||
      SurfaceBitsPerPixel(destination->layouts[kUsageEngine2d]) != SurfaceBitsPerPixel(source->layouts[kUsageEngine2d]))
    return 0;
  SurfaceSync(source);
  SurfaceResolveRendering(destination);
  Reset3dEngineMode(pdev->engineState, kUseBy3d);
  SurfaceCopyRequest copy;
  copy.destination = copy.source = parts[0];
  RectOffset(&copy.source, offset.x, offset.y);
  StripBlitSetup(destination, source, &copy);
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  // Draws straight into the ring without a fence between the parts; the one after the loop covers
  // them all.
  for (const RECTL* part = parts; part != parts + count; ++part)
    ring->Emit<kPktDestination, kPktSource, kPktDraw>(PackXY16(part->left, part->top),
                                                      PackXY16(part->left + offset.x, part->top + offset.y),
                                                      PackXY16(RectWidth(*part), RectHeight(*part)));
  FenceUse(destination, source, FenceOfCopy(destination), true);
  // The next strip blit may have another source and needs a setup of its own.
  destination->stripsSetUp = 0;
  SurfaceMarkWritten(destination);
  return 1;
}

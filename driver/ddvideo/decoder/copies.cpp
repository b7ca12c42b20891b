// What the 2D engine does for a picture: blocks of residuals go to their places, and pictures in and out.
#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/ddvideo/decoder/decoder.h"
#include "driver/memory/heap.h"
#include "driver/ring/fences.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"

namespace {

// Sides in pixels. A macroblock has four 8 by 8 blocks of luma and one for each chroma plane,
// which makes the six blocks below.
constexpr LONG kBlock = 8, kMacroblock = 16;
// Block i has the bit kFirstBlock >> i, so the six blocks take bits 11 down to 6, which together
// are the mask 0xFC0.
constexpr uint32_t kBlocks = 6, kFirstBlock = 1u << 11;  // of a macroblock; its bit in a pattern
constexpr uint32_t kCopySource = 2, kFillTarget = 1;     // surface slots

// Blocks behind one another, of the pixels that a pattern names.
constexpr uint32_t CountBlocks(uint32_t pattern) {
  uint32_t count = 0;
  // Each round clears the lowest bit that is set, so the loop runs once per block: 0xA40 has bits
  // 11, 9 and 6 and gives 3.
  for (uint32_t bits = pattern & 0xFC0; bits; bits &= bits - 1) ++count;
  return count;
}

// Leaves the engine ready for packets that name no more than rectangles.
void StartTransfers(CPdev* pdev, EmissionKind kind, uint32_t control, CSurface* target, const CSurface* source) {
  CEngineStateOwner* owner = pdev->engineState;
  Reset3dEngineMode(owner, kUseBy3d);
  SurfaceResolveRendering(target);
  CHw3dShadow* shadow = owner->transfers;
  TargetBlock& words = shadow->target;
  // A fill writes through slot 1 and a copy through slot 0, with its source in slot 2. The dirty
  // groups below follow the same choice: a fill sends the depth surface and the colours, a copy
  // sends the target.
  const uint32_t slot = kind == kEmitFill ? kFillTarget : 0;
  const auto place = [&words](uint32_t at, const CSurface* surface) {
    const SurfaceLayout& layout = surface->layouts[kUsageEngine2d];
    words.addresses[at] = layout.placement + surface->engineOffset;
    words.layouts[at] = layout.widthFormat;
  };
  place(slot, target);
  if (source) place(kCopySource, source);
  words.control = control;
  words.writeMask = 0xFFFFFFFF;
  // The zero colour is what fills write, which DxvaClearFieldBlocks relies on. The rectangle is
  // left empty, since each later packet brings its own.
  words.colour = words.colourMask = 0;
  words.source = words.destination = words.size = 0;
  ShadowDirty& dirty = shadow->dirty[0];
  dirty.kind = kind;
  dirty.alternateTarget = 0;
  dirty.groups[0] |= kGroupControl | kGroupWriteMask | kGroupRectangle |
                     (kind == kEmitFill ? kGroupDepthSurface | kGroupColours : kGroupTarget);
  EngineStateEmit(owner, shadow, 0, 0);
}

// Closes what StartTransfers began. Both surfaces are stamped with the serial of a fence behind
// the last packet, so their memory counts as in use until the engine has passed it.
void EndTransfers(CSurface* target, CSurface* source) {
  CPrimaryDmaBuffer* ring = target->pdev->commandRing;
  // One word for the packet's header and four for its values.
  uint32_t* at = ring->Reserve(5);
  const uint32_t serial = NextFenceSerial(ring->shared);
  PutPacket<kPktControl, kPktFenceTag, kPktFenceTag, kPktControl>(at, kControlFence, serial | kTagWriteBack, serial,
                                                                  ring->shared->controlMode);
  target->block->lastUse = serial;
  if (source) source->block->lastUse = serial;
  ring->MarkedKick();
  SurfaceMarkWritten(target);
}

// Sends the residual blocks of one pass from the buffer to their places in the target. The buffer
// holds the blocks of a macroblock back to back, first those of wPatternCode, then those of
// wPC_Overflow, and the two passes pick one group each.
void UploadBlocks(CDxvaDecoder* decoder, CSurface* target, bool isOverflow) {
  const DxvaGeometry& areas = decoder->geometry;
  CSurface* buffer = decoder->residuals;
  CPrimaryDmaBuffer* ring = decoder->pdev->commandRing;
  const uint32_t end = buffer->width * buffer->height;
  const LONG chroma = areas.Chroma(), cb = static_cast<LONG>(areas.width / 2);
  StartTransfers(decoder->pdev, kEmitCopy, kCopyOperation | kOperationCopy | kCopySource << kControlSourceShift, target,
                 buffer);
  DxvaForEachMacroblock(decoder, [&](const auto& record, LONG column, LONG row, uint32_t repetition) {
    const uint32_t pattern = isOverflow ? record.wPC_Overflow : record.wPatternCode;
    if (!(pattern & 0xFC0)) return;
    const uint32_t blocks = CountBlocks(record.wPatternCode), all = blocks + CountBlocks(record.wPC_Overflow);
    // The location counts 32-bit units, hence the factor 4. A record that stands for several
    // macroblocks has their data in sequence, so each repetition skips one full set of both
    // groups.
    const uint32_t first = (record.dwMB_SNL & 0xFFFFFF) * 4 + repetition * all * kResidualBlockBytes;
    // Checks the whole set, overflow included, in either pass. A macroblock whose data would run
    // past the buffer is left out, and the rest go on.
    if (first + all * kResidualBlockBytes > end) return;
    // With all six blocks in wPatternCode and one in wPC_Overflow, the overflow pass starts six
    // blocks further on.
    uint32_t from = first + (isOverflow ? blocks * kResidualBlockBytes : 0);

    const bool isByField = record.wMBtype & kMacroblockFieldResidual;
    const LONG x = kMacroblock * column;
    const LONG top = isByField ? areas.Field(0) + kBlock * row : kMacroblock * row;
    const LONG bottom = isByField ? areas.Field(1) + kBlock * row : top + kBlock;
    const uint32_t places[kBlocks] = {PackXY16(x, top),
                                      PackXY16(x + kBlock, top),
                                      PackXY16(x, bottom),
                                      PackXY16(x + kBlock, bottom),
                                      PackXY16(cb + kBlock * column, chroma + kBlock * row),
                                      PackXY16(kBlock * column, chroma + kBlock * row)};
    uint32_t* at = ring->Reserve(4 * kBlocks);
    for (uint32_t i = 0; i < kBlocks; ++i) {
      if (!(pattern & kFirstBlock >> i)) continue;
      // The source moves on only for blocks that are present, as missing ones take no room in the
      // buffer.
      at = PutPacket<kPktDestination, kPktSource, kPktDraw>(at, places[i], from, PackXY16(kBlock, kBlock));
      from += kResidualBlockBytes;
    }
    // Space was reserved for six packets of four words; the write position goes back to the end of
    // those really written.
    ring->write = at;
    ring->MarkedKick();
  });
  EndTransfers(target, buffer);
}

// A picture's planes, and where the decoder has them.
struct Planes {
  // Works with the smaller of the decoder's and the picture's size, so neither side is exceeded.
  // The picture stacks its chroma planes, the second starting at half the picture's height, while
  // the decoder has them side by side: the first goes to the left, the second to column
  // areas.width / 2.
  Planes(const CDxvaDecoder* decoder, CSurface* picture) : chroma(picture->planar.chroma) {
    const PlanarLayout& planar = picture->planar;
    const auto width = static_cast<LONG>(decoder->width < planar.width ? decoder->width : planar.width);
    const auto height = static_cast<LONG>(decoder->height < planar.height ? decoder->height : planar.height);
    const DxvaGeometry& areas = decoder->geometry;
    const LONG cb = static_cast<LONG>(areas.width / 2), rows = areas.Chroma();
    const LONG firstCb = static_cast<LONG>(planar.height / 2);
    pairs[0] = {RectAt(0, firstCb, width / 2, height / 2), RectAt(cb, rows, width / 2, height / 2)};
    pairs[1] = {RectAt(0, 0, width / 2, height / 2), RectAt(0, rows, width / 2, height / 2)};
    pairs[2] = {RectAt(0, static_cast<LONG>(planar.firstRow), width, height), RectAt(0, 0, width, height)};
  }

  CSurface* chroma;
  struct { RECTL picture, work; } pairs[3];  // the luma comes last: others learn from it that the film has changed
};

void Copy(CSurface* to, const RECTL& toArea, CSurface* from, const RECTL& fromArea) {
  SurfaceCopyRequest copy;
  copy.source = fromArea;
  copy.destination = toArea;
  SurfaceCopy(to, from, &copy);
}

}  // namespace

void DxvaUploadResidual(CDxvaDecoder* decoder, CSurface* target) { UploadBlocks(decoder, target, false); }
void DxvaUploadOverflow(CDxvaDecoder* decoder, CSurface* target) { UploadBlocks(decoder, target, true); }

// Zeroes the frame places of macroblocks predicted by field, in luma and both chroma planes, ahead
// of DxvaMergeFields. Intra macroblocks and those predicted by frame keep what they have.
void DxvaClearFieldBlocks(CDxvaDecoder* decoder, CSurface* prediction) {
  const DxvaGeometry& areas = decoder->geometry;
  CPrimaryDmaBuffer* ring = decoder->pdev->commandRing;
  const LONG chroma = areas.Chroma(), cb = static_cast<LONG>(areas.width / 2);
  StartTransfers(decoder->pdev, kEmitFill,
                 kCopyOperation | kFillTarget << kControlSourceShift | kFillTarget << kControlTargetShift, prediction,
                 nullptr);
  DxvaForEachMacroblock(decoder, [&](const auto& record, LONG column, LONG row, uint32_t) {
    if (record.wMBtype & kMacroblockIntra || !(record.wMBtype & kMacroblockFieldMotion)) return;
    // Three packets, each with a header, a destination and a size.
    uint32_t* at = ring->Reserve(9);
    at = PutPacket<kPktDestination, kPktDraw>(at, PackXY16(kMacroblock * column, kMacroblock * row),
                                              PackXY16(kMacroblock, kMacroblock));
    for (LONG left : {cb, LONG{0}})
      at = PutPacket<kPktDestination, kPktDraw>(at, PackXY16(left + kBlock * column, chroma + kBlock * row),
                                                PackXY16(kBlock, kBlock));
  });
  EndTransfers(prediction, nullptr);
}

void DxvaSurfaceClear(CSurface* surface, const RECTL& area, uint32_t value) {
  SurfaceFillRequest fill;
  fill.rectangle = area;
  fill.value = value;
  SurfaceFill(surface, &fill);
}

void DxvaCopyReference(CDxvaDecoder* decoder, CSurface* copy, CSurface* picture) {
  const Planes planes(decoder, picture);
  // The bindings refer to the pairs themselves, so comparing addresses tells which one is the
  // luma. Binding copies instead would send every plane to the chroma surface.
  for (const auto& [of, at] : planes.pairs)
    Copy(copy, at, &of == &planes.pairs[2].picture ? picture : planes.chroma, of);
}

// A field picture is decoded into the top half of the frame's area. This moves it to the area of
// its field: with Chroma() at 480, 240 lines of luma and 120 of chroma.
void DxvaMoveToField(CDxvaDecoder* decoder, CSurface* surface, uint32_t bottom) {
  const DxvaGeometry& areas = decoder->geometry;
  const auto width = static_cast<LONG>(areas.width), rows = areas.Chroma() / 2;
  Copy(surface, RectAt(0, areas.Field(bottom), width, rows), surface, RectAt(0, 0, width, rows));
  Copy(surface, RectAt(0, areas.FieldChroma(bottom), width, rows / 2), surface,
       RectAt(0, areas.Chroma(), width, rows / 2));
}

// The reverse of DxvaCopyReference, with the same pairs and the same order.
void DxvaCopyToPicture(CDxvaDecoder* decoder, CSurface* picture, CSurface* work) {
  const Planes planes(decoder, picture);
  for (const auto& [of, at] : planes.pairs)
    Copy(&of == &planes.pairs[2].picture ? picture : planes.chroma, of, work, at);
}

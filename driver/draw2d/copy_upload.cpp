// Bitmaps of the graphics engine's, on their way to device surfaces. The CPU leaves their pixels in a ring of memory,
// as the surface has them; the 2D engine takes them from there, piece by piece, while the next one is written.
#include "driver/core/settings.h"
#include "driver/display/palette.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/fills.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/surface/dma_transfer.h"

namespace {

constexpr uint32_t kSourceSlot = 3;
constexpr uint32_t kMostColours = 256;

// Only the low four bits of rop4 reach the engine: 0xCCCC gives a mix of 0xC.
uint32_t Mix(const CopyState& state) { return (state.rop4 & 0xF) << kControlMixShift; }

// The ring as the engine reads it: elements of a format, without rows.
uint32_t RingFormat(const CWorkBuffer2d* buffer, uint32_t format) {
  // Works on a copy, so that the buffer's own layout stays as it is.
  SurfaceLayout layout = buffer->layout;
  LayoutSetWidthFormat(&layout, layout.Width(), Tiling::Buffer, format, 0);
  return layout.widthFormat;
}

// Binds the target and tells the engine where its source lies.
void BeginUpload(CDevSurface* target, const CWorkBuffer2d* buffer, const CopyState& state) {
  CPdev* pdev = target->pdev;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  BindTarget(target);
  // A mix other than a plain copy can depend on what the target already holds, so earlier work has
  // to be settled first.
  if (state.rop4 != kSourceCopy) Synchronise(ring);
  uint32_t control = kOperationCopy | Mix(state) | kSourceSlot << kControlSourceShift | target->targetSlot;
  if (state.isTransparent) {
    control |= kControlColourKey;
    // The key goes into the colour register. UploadPieces writes that register again with each
    // piece, so its callers have to pass the same value.
    ring->Emit<kPktColour, kPktColourMask>(state.key, target->colourMask);
  }
  ring->Emit<kPktControl, kPktSurface3, kPktSurface3 + 1>(control, buffer->EngineAddress(),
                                                          RingFormat(buffer, target->layout.Format()));
  pdev->shared->controlMode = control;
}

// What the engine is told of each piece.
struct Pieces {
  // Top left corner of the whole upload on the target. UploadPieces moves its own copy of y down
  // from here.
  POINTL to;
  uint32_t width, rows;
  uint32_t rowBytes;     // in the ring, where rows follow each other without gaps
  uint32_t elementBits;  // 1, 8, 16 or 32
  uint32_t colour;       // what its register holds
  bool isAligned = false;  // the word that starts the copy has to begin a bus transfer
};

// write(to, rows) puts so many of the next rows into the ring.
template <class Write>
BOOL UploadPieces(CPdev* pdev, CWorkBuffer2d* buffer, const Pieces& pieces, Write write) {
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  // A piece takes about a quarter of the ring, so that others can wait there while one is written.
  // The one added keeps the count above zero for rows longer than a quarter. With a ring of
  // 1048576 bytes and rows of 4096, that is 64 + 1 = 65 rows. rowBytes divides here and must not
  // be zero.
  const uint32_t mostRows = buffer->size / 4 / pieces.rowBytes + 1;
  const uint32_t elementShift = __builtin_ctz(pieces.elementBits);
  uint32_t top = pieces.to.y;
  for (uint32_t left = pieces.rows; left;) {
    const uint32_t rows = left < mostRows ? left : mostRows;
    // If the ring gives no room the upload ends with FALSE, but the pieces before this one are
    // already with the engine.
    uint8_t* to = WorkRingOpen(buffer, ring, rows * pieces.rowBytes);
    if (!to) return FALSE;
    write(to, rows);
    DevSurfaceUnmap(buffer);

    // The engine counts the source in elements, not bytes: a start of 4096 bytes is element 4096 *
    // 8 >> 4 = 2048 at 16 bits, and bit 32768 at 1 bit.
    const uint32_t source = buffer->last->start * 8 >> elementShift;
    const uint32_t position = PackXY16(pieces.to.x, static_cast<int32_t>(top)), size = PackXY16(pieces.width, rows);
    uint32_t serial;
    if (!pieces.isAligned) [[likely]] {
      // Seven words: a header with source, destination and size, then a header with colour and
      // fence tag. The tag follows the draw, so its serial stands for a piece that has been read.
      uint32_t* at = ring->Reserve(7);
      serial = NextFenceSerial(ring->shared);
      at = PutPacket<kPktSource, kPktDestination, kPktDraw>(at, source, position, size);
      PutPacket<kPktColour, kPktFenceTag>(at, pieces.colour, serial | kTagWriteBack | kTagNotification);
    } else {
      constexpr uint32_t kTransfer = 32, kTransferWords = kTransfer / 4;
      // Eight words of packets, since the draw now has a header of its own, and eight for padding.
      // At most seven pads are needed to bring that header to a multiple of 32 bytes. If the
      // reservation begins on such a multiple, source and position end at byte 12, five pads
      // follow, and three are left for the end. The whole reservation has to be filled in either
      // case.
      uint32_t* at = ring->Reserve(8 + kTransferWords);
      uint32_t* end = at + 8 + kTransferWords;
      serial = NextFenceSerial(ring->shared);
      at = PutPacket<kPktSource, kPktDestination>(at, source, position);
      while (CmdChunkBusAddress(ring->current, at) % kTransfer) *at++ = PacketHeader(kPktPad);
      at = PutPacket<kPktDraw>(at, size);
      at = PutPacket<kPktColour, kPktFenceTag>(at, pieces.colour, serial | kTagWriteBack | kTagNotification);
      while (at != end) *at++ = PacketHeader(kPktPad);
    }
    // Ties this stretch of the ring to its serial, which tells when the engine is done with it.
    buffer->last->fence = serial;
    // Each piece is sent off at once, so that the engine can work on it while the CPU writes the
    // next.
    ring->MarkedKick();
    top += rows;
    left -= rows;
  }
  return TRUE;
}

// ---- Colours --------------------------------------------------------------------------------------------------------

// The colour of every index that a pixel can have. Those behind the end of a short table are black.
class CColours {
 public:
  // Without grey mapping and with a full table, colours_ points straight into pxlo, which then has
  // to outlive this object. Otherwise it points at own_ inside the object itself, so a plain copy
  // of the object would still refer to the first one's array.
  CColours(const CDevSurface* target, XLATEOBJ* pxlo, bool isKeyed) : colours_(pxlo->pulXlate) {
    const CDevPalette* palette = target->pdev->palette;
    // Keyed copies keep the values of pulXlate, because the engine compares the pixels with the
    // key.
    const bool isGrey = target->format == BMF_8BPP && palette->isGrey && !isKeyed;
    // A count of zero, when no palette can be had, falls through to the ordinary table below.
    if (const ULONG count = isGrey ? XLATEOBJ_cGetPalette(pxlo, XO_SRCPALETTE, kMostColours, own_) : 0) {
      // The device has a place for each grey.
      for (uint32_t i = 0; i < kMostColours; ++i) {
        const ULONG colour = i < count ? own_[i] : 0;
        own_[i] = palette->greyMap[Luminance10(colour & 0xFF, colour >> 8 & 0xFF, colour >> 16 & 0xFF)];
      }
      colours_ = own_;
    } else if (pxlo->cEntries < kMostColours) {
      // The translators look up any index without a check, so the table must have all 256. With
      // two entries, 2 to 255 become 0.
      for (uint32_t i = 0; i < kMostColours; ++i) own_[i] = i < pxlo->cEntries ? pxlo->pulXlate[i] : 0;
      colours_ = own_;
    }
  }
  const uint32_t* Table() const { return colours_; }

 private:
  const uint32_t* colours_;
  uint32_t own_[kMostColours];
};

// One row, from the byte that holds its first pixel on.
using TranslateRow = void(uint8_t* to, const uint8_t* from, uint32_t width, const uint32_t* colours, bool isOdd);

// The high half of a byte is the left pixel. An odd start skips it: with a width of 3, x runs from
// 1 to 3 and takes the low half of byte 0, then both halves of byte 1.
template <class Pixel>
void TranslateNibbles(uint8_t* to, const uint8_t* from, uint32_t width, const uint32_t* colours, bool isOdd) {
  auto* pixels = reinterpret_cast<Pixel*>(to);
  for (uint32_t x = isOdd; x < width + isOdd; ++x)
    *pixels++ = static_cast<Pixel>(colours[x & 1 ? from[x / 2] & 0xF : from[x / 2] >> 4]);
}

// Four pixels at a time, then the up to three that remain.
template <class Pixel>
void TranslateBytes(uint8_t* to, const uint8_t* from, uint32_t width, const uint32_t* colours, bool) {
  auto* pixels = reinterpret_cast<Pixel*>(to);
  const auto translate = [&](uint32_t i) { pixels[i] = static_cast<Pixel>(colours[from[i]]); };
  for (; width >= 4; width -= 4, from += 4, pixels += 4) {
    translate(0);
    translate(1);
    translate(2);
    translate(3);
  }
  for (uint32_t i = 0; i < width; ++i) translate(i);
}

// By the bytes of a pixel: 1, 2 or 4.
constexpr TranslateRow* kNibbles[] = {TranslateNibbles<uint8_t>, TranslateNibbles<uint16_t>,
                                      TranslateNibbles<uint32_t>};
constexpr TranslateRow* kBytes[] = {TranslateBytes<uint8_t>, TranslateBytes<uint16_t>, TranslateBytes<uint32_t>};

// The bytes come as blue, green, red and are cut to 5, 6 and 5 bits. Blue 0x10, green 0x20 and red
// 0x30 become 0x3000 | 0x0100 | 0x0002 = 0x3102.
void Narrow24To16(uint8_t* to, const uint8_t* from, uint32_t width, const uint32_t*, bool) {
  auto* pixels = reinterpret_cast<uint16_t*>(to);
  for (uint32_t x = 0; x < width; ++x, from += 3)
    pixels[x] = static_cast<uint16_t>((from[2] & 0xF8) << 8 | (from[1] & 0xFC) << 3 | from[0] >> 3);
}

// Same byte order as above; the top byte of each pixel becomes zero.
void Widen24To32(uint8_t* to, const uint8_t* from, uint32_t width, const uint32_t*, bool) {
  auto* pixels = reinterpret_cast<uint32_t*>(to);
  for (uint32_t x = 0; x < width; ++x, from += 3) pixels[x] = from[2] << 16 | from[1] << 8 | from[0];
}

// Red, green and blue are weighed into one luminance, which picks the place in the device's
// palette. With four source bytes the last is skipped.
template <uint32_t sourceBytes>
void TurnGrey(uint8_t* to, const uint8_t* from, uint32_t width, const uint32_t* places, bool) {
  for (uint32_t x = 0; x < width; ++x, from += sourceBytes)
    to[x] = static_cast<uint8_t>(places[Luminance10(from[2], from[1], from[0])]);
}

// Shared path of the uploads that convert on the CPU. The translator writes straight into the
// ring, so each pixel is handled once. `row` lives outside of the callback and carries the
// position in the bitmap from one piece to the next; the signed lDelta also serves bitmaps stored
// bottom up. Only the nibble translators look at the lowest bit of from.x.
BOOL UploadRows(CDevSurface* target, const SURFOBJ* source, LONG sourceBits, const RECTL& to, POINTL from,
                const CopyState& state, TranslateRow* translate, const uint32_t* colours) {
  CWorkBuffer2d* buffer = UploadRing(target);
  BeginUpload(target, buffer, state);
  const uint32_t bytes = target->bytesPerPixel, width = to.right - to.left, rowBytes = width * bytes;
  const uint8_t* row = PixelAt(source, from, sourceBits);
  return UploadPieces(target->pdev, buffer,
                      {{to.left, to.top}, width, SizeOf(to) >> 16, rowBytes, 8 * bytes, state.key},
                      [&](uint8_t* ring, uint32_t rows) {
                        for (; rows; --rows, ring += rowBytes, row += source->lDelta)
                          translate(ring, row, width, colours, from.x & 1);
                      });
}

// ---- Borders --------------------------------------------------------------------------------------------------------

// How many indexes from `at` on are the same as in `four`; at most `count`. Backwards: those before `at`.
LONG RunForward(const uint8_t* at, LONG count, uint32_t four) {
  // Compares whole words first, then single bytes, and does not read beyond `count`. `at` has to
  // be a multiple of four. A run of 6 in 9 bytes is one word and two bytes.
  LONG run = 0;
  while (run + 4 <= count && *reinterpret_cast<const uint32_t*>(at + run) == four) run += 4;
  while (run < count && at[run] == (four & 0xFF)) ++run;
  return run;
}
// `at` is one past the last index of the row and may have any alignment, so this goes byte by
// byte.
LONG RunBackward(const uint8_t* at, LONG count, uint32_t four) {
  LONG run = 0;
  while (run < count && at[-1 - run] == (four & 0xFF)) ++run;
  return run;
}

// Icons and letters stand on a plain ground, which needs no way through the ring. FALSE: this bitmap has none. `inner`
// gets what is left of it, which may be nothing.
BOOL UniformBorderFill(CDevSurface* target, const SURFOBJ* source, const RECTL& to, POINTL from,
                       const uint32_t* colours, const CopyState& state, RECTL* inner) {
  const LONG width = to.right - to.left, height = to.bottom - to.top, pitch = source->lDelta;
  const uint8_t* first = PixelAt(source, from, 8);
  // The first pixel stands for the ground, repeated in each byte: 0x07 gives 0x07070707.
  const uint32_t four = *first * 0x01010101u;
  // With the first byte and the pitch both multiples of four, every row starts on one, as
  // RunForward needs.
  const bool isAligned = ((reinterpret_cast<uintptr_t>(first) | static_cast<uint32_t>(pitch)) & 3) == 0;
  // A cheap way out for pictures without a ground. The width is tested first, so that four pixels
  // are there to be read.
  if (!isAligned || width < 4 || RunForward(first, 4, four) < 4) return FALSE;
  const auto isPlain = [&](LONG row) { return RunForward(first + row * pitch, width, four) == width; };
  LONG top = 0, bottom = height, left = width, right = width;
  while (top < height && isPlain(top)) ++top;
  while (bottom > top && isPlain(bottom - 1)) --bottom;
  // The margins can only shrink, since each row is searched no further than the narrowest before
  // it: runs of 12, 9 and 15 leave 9. The first row here is not plain, so left and right together
  // stay below the width and the inner part keeps at least one column.
  for (LONG row = top; row < bottom && (left | right); ++row) {
    left = RunForward(first + row * pitch, left, four);
    right = RunBackward(first + row * pitch + width, right, four);
  }
  constexpr LONG kWorthwhile = 4;  // columns
  // Narrower margins go through the ring with the rest.
  if (left < kWorthwhile) left = 0;
  if (right < kWorthwhile) right = 0;
  // Nothing has been emitted up to here, so the caller can still upload the whole rectangle.
  if (top == 0 && bottom == height && !left && !right) return FALSE;
  *inner = top == bottom ? RECTL{to.left, to.bottom, to.left, to.bottom}
                         : RECTL{to.left + left, to.top + top, to.right - right, to.top + bottom};

  CPdev* pdev = target->pdev;
  BindTarget(target);
  if (state.rop4 != kSourceCopy) Synchronise(pdev->commandRing);
  const uint32_t colour = WidenPixel(target->format, colours[*first]);
  // The four bands do not overlap, which matters for mixes that would change a pixel again if
  // drawn twice. For a target of 0,0 to 100,50 and an inner part of 10,5 to 80,45 they are the
  // rows 0 to 5 and 45 to 50 in full width, and between them the columns 0 to 10 and 80 to 100. A
  // wholly plain bitmap leaves just the first.
  for (const RECTL& band : {RECTL{to.left, to.top, to.right, inner->top},
                            {to.left, inner->top, inner->left, inner->bottom},
                            {inner->right, inner->top, to.right, inner->bottom},
                            {to.left, inner->bottom, to.right, to.bottom}})
    if (band.left < band.right && band.top < band.bottom)
      EmitRectangle(pdev, Mix(state) | target->targetSlot, colour, band);
  return TRUE;
}

}  // namespace

// ---- Kernels --------------------------------------------------------------------------------------------------------

BOOL UploadCopy(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ*, const RECTL& to, POINTL from, const CopyState& state) {
  CDevSurface* target = DevSurfaceOf(psoDst);
  CPdev* pdev = target->pdev;
  CWorkBuffer2d* buffer = UploadRing(target);
  BeginUpload(target, buffer, state);
  const uint32_t bytes = target->bytesPerPixel, width = to.right - to.left, rowBytes = width * bytes;
  // This setting chooses the padded form of the commands in UploadPieces.
  const bool isAligned = SettingValue(pdev, Setting::ForceNonLocalTempBit) != 0;
  const uint8_t* row = PixelAt(psoSrc, from, 8 * bytes);
  const LONG pitch = psoSrc->lDelta;
  const bool isSwapped = state.swapsRedBlue && bytes == 4;
  return UploadPieces(pdev, buffer,
                      {{to.left, to.top}, width, SizeOf(to) >> 16, rowBytes, 8 * bytes, state.key, isAligned},
                      [&](uint8_t* ring, uint32_t rows) {
                        // Rows without gaps are copied in one go: 100 pixels of 4 bytes with a
                        // pitch of 400. A pitch of 104 for 101 bytes goes row by row, and so does
                        // a negative one, which the cast makes huge.
                        if (static_cast<uint32_t>(pitch) == rowBytes && !isSwapped) {
                          MemCopyBytes(ring, row, rows * rowBytes);
                          row += rows * rowBytes;
                          return;
                        }
                        for (; rows; --rows, ring += rowBytes, row += pitch)
                          (isSwapped ? CopySwapped(ring, row, rowBytes) : MemCopyBytes(ring, row, rowBytes));
                      });
}

// Picks the translator by the depth of the source; what is neither 24 nor 4 bits is read as 8. The
// colour table lives on this stack, which is enough because UploadRows has used it up when it
// returns.
BOOL UploadTranslate(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ* pxlo, const RECTL& to, POINTL from,
                     const CopyState& state) {
  CDevSurface* target = DevSurfaceOf(psoDst);
  const uint32_t size = target->bytesPerPixel / 2;  // 0, 1 or 2
  if (psoSrc->iBitmapFormat == BMF_24BPP)
    return UploadRows(target, psoSrc, 24, to, from, state, size == 1 ? Narrow24To16 : Widen24To32, nullptr);
  const CColours colours(target, pxlo, state.isTransparent);
  if (psoSrc->iBitmapFormat == BMF_4BPP)
    return UploadRows(target, psoSrc, 4, to, from, state, kNibbles[size], colours.Table());
  RECTL inner = to;
  // Keyed copies skip the fills, which would paint the ground even where it is the key.
  if (!state.isTransparent && UniformBorderFill(target, psoSrc, to, from, colours.Table(), state, &inner)) {
    if (inner.left == inner.right) {
      // The fills are only queued so far, and no piece follows that would send them off.
      target->pdev->commandRing->MarkedKick();
      return TRUE;
    }
    // The source moves as far as the corner of the target did: from.x 3 becomes 13 when the left
    // edge goes from 100 to 110.
    from = {from.x + inner.left - to.left, from.y + inner.top - to.top};
  }
  return UploadRows(target, psoSrc, 8, inner, from, state, kBytes[size], colours.Table());
}

// The CPU writes into the mapped target, without ring or engine. It handles a single row, to.top,
// of an 8 bit source, and ignores the state, so it fits plain copies of height one only.
BOOL CopyBitsScanline8(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ* pxlo, const RECTL& to, POINTL from,
                       const CopyState&) {
  CDevSurface* target = DevSurfaceOf(psoDst);
  const SURFOBJ* mapped = DevSurfaceMapForEngine(target, FALSE);
  if (!mapped) return FALSE;
  const CColours colours(target, pxlo, false);
  kBytes[target->bytesPerPixel / 2](PixelAt(mapped, {to.left, to.top}, 8 * target->bytesPerPixel),
                                    PixelAt(psoSrc, from, 8), to.right - to.left, colours.Table(), false);
  DevSurfaceUnmapForEngine(target);
  return TRUE;
}

// The grey map takes the place of the colour table in UploadRows. A source that is not 24 bits is
// read as 32.
BOOL UploadToGrey8(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ*, const RECTL& to, POINTL from, const CopyState& state) {
  CDevSurface* target = DevSurfaceOf(psoDst);
  const uint32_t* places = target->pdev->palette->greyMap;
  if (psoSrc->iBitmapFormat == BMF_24BPP) return UploadRows(target, psoSrc, 24, to, from, state, TurnGrey<3>, places);
  return UploadRows(target, psoSrc, 32, to, from, state, TurnGrey<4>, places);
}

// The engine itself turns bits into colours. It gets whole bytes, and a clip that cuts off what is too much.
BOOL UploadMono(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ* pxlo, const RECTL& to, POINTL from,
                const CopyState& state) {
  CDevSurface* target = DevSurfaceOf(psoDst);
  CPdev* pdev = target->pdev;
  CWorkBuffer2d* buffer = UploadRing(target);
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  const auto colourOf = [&](uint32_t bit) {
    return WidenPixel(target->format, bit < pxlo->cEntries ? pxlo->pulXlate[bit] : 0);
  };
  uint32_t colour = colourOf(1);
  const uint32_t backColour = colourOf(0);
  // Only clear bits can leave the target alone.
  const bool isInverted = state.isTransparent && colour == state.key;
  const bool hasHoles = isInverted || (state.isTransparent && backColour == state.key);
  if (isInverted) colour = backColour;

  constexpr uint32_t kOneBit = 2;  // format code
  BindTarget(target);
  if (state.rop4 != kSourceCopy) Synchronise(ring);
  const uint32_t control = uint32_t{kOperationExpand} | kControlClip | Mix(state) | kSourceSlot << kControlSourceShift |
                           target->targetSlot | (hasHoles ? uint32_t{kControlTransparent} : 0);
  ring->Emit<kPktControl, kPktColour, kPktBackColour, kPktClipTopLeft>(control, colour, backColour, PositionOf(to));
  pdev->shared->controlMode = control;  // another chunk may bring it back
  ring->Emit<kPktClipBottomRight, kPktSurface3, kPktSurface3 + 1>(PackXY16(to.right, to.bottom),
                                                                  buffer->EngineAddress(),
                                                                  RingFormat(buffer, kOneBit));

  // Bits ahead of the first pixel in its byte. With from.x 13 and a width of 10, 5 bits come
  // before, a row is (5 + 10 + 7) / 8 = 2 bytes, and 16 pixels are drawn from to.left - 5 on. The
  // clip removes 5 at the left and 1 at the right.
  const LONG before = from.x % 8;
  const uint32_t rowBytes = (before + to.right - to.left + 7) / 8;
  const uint8_t* row = PixelAt(psoSrc, from, 1);
  return UploadPieces(pdev, buffer, {{to.left - before, to.top}, 8 * rowBytes, SizeOf(to) >> 16, rowBytes, 1, colour},
                      [&](uint8_t* bits, uint32_t rows) {
                        for (; rows; --rows, bits += rowBytes, row += psoSrc->lDelta) {
                          // The turning over happens on the way into the ring; the bitmap itself
                          // is not changed.
                          if (!isInverted) MemCopyBytes(bits, row, rowBytes);
                          else for (uint32_t i = 0; i < rowBytes; ++i) bits[i] = static_cast<uint8_t>(~row[i]);
                        }
                      });
}

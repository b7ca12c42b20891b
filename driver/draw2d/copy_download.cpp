// Pixels of device surfaces, on their way to bitmaps of the graphics engine's. The CPU reads video memory slowly: the
// 2D engine copies them to memory of the machine, into one ring while the CPU empties the other.
#include <iterator>

#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/dev_bitmap.h"
#include "driver/draw2d/fills.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/memory/slots.h"
#include "driver/surface/dma_transfer.h"

namespace {

// Null: the device has no such ring, or the CPU doesn't see its pages.
CWorkBuffer2d* DownloadRing(const CPdev* pdev, uint32_t number) {
  // Even numbers give image 2, odd ones image 3, so consecutive pieces take turns.
  CWorkBuffer2d* ring = pdev->draw2d->workImages[2 + number % 2]->buffer;
  return ring->block && (ring->cpuAddress || ring->view) ? ring : nullptr;
}

// If the CPU's copy is valid, reading that is the better way. Both rings have to be there, because
// ReadPieces uses what DownloadRing returns without asking again.
bool IsReadByEngine(const CDevSurface* source) {
  return !(source->flags & (kDevCpuCopy | kDevOversize)) && DownloadRing(source->pdev, 0) &&
         DownloadRing(source->pdev, 1);
}

// take(pixels, pitch, rows) gets the rectangle piece by piece. FALSE: it didn't get the last ones.
template <class Take>
BOOL ReadPieces(CDevSurface* source, POINTL from, uint32_t width, uint32_t rows, Take take) {
  // The pitch is the width rounded up to a power of two, at least 64 pixels. A width of 100
  // becomes 128, which at 4 bytes per pixel is a pitch of 512 bytes.
  constexpr uint32_t kNarrowest = 64, kMostRows = 32;
  CPdev* pdev = source->pdev;
  CPrimaryDmaBuffer* commands = pdev->commandRing;
  uint32_t pixels = kNarrowest;
  while (pixels < width) pixels *= 2;
  const uint32_t pitch = pixels * source->bytesPerPixel;

  Synchronise(commands);
  if (source->flags & kDevTarget) source->block->lastUse = kUnfencedUse;
  else SurfaceBind(source->bindRing, source, FALSE);
  // One layout serves both rings; from piece to piece only the address changes.
  SurfaceLayout layout = DownloadRing(pdev, 0)->layout;
  LayoutSetWidthFormat(&layout, pixels, Tiling::Linear, source->layout.Format(), 0);
  // Destination 0 holds for all pieces: each one starts at the beginning of its ring.
  commands->Emit<kPktDestination, kPktSurface3 + 1>(0, layout.widthFormat);

  const bool isUncached = IsUncached(DownloadRing(pdev, 0), pdev->shared);
  // Puts the address space into the two lowest bits of the address.
  const auto addressOf = [&](const CWorkBuffer2d* ring) {
    const uint32_t address = ring->EngineAddress();
    return isUncached ? (address & ~3u) | static_cast<uint32_t>(AddressSpace::NonLocal) : address;
  };
  // The mix 0xC takes the source whatever the target holds. The 3 names the surface that
  // kPktSurface3 sets to the ring.
  const uint32_t control =
      kOperationCopy | 0xC << kControlMixShift | 3 << kControlTargetShift | SourceSlotOf(source);
  struct { CWorkBuffer2d* ring; uint32_t rows, serial; } last = {}, next;
  // Each pass queues one piece and then takes the one queued a pass earlier. With 100 rows and
  // rings that hold 32, the pieces are 32, 32, 32 and 4 rows, and a fifth pass takes the last one.
  // A ring is filled again only after its former piece was taken, because that happened in the
  // pass before.
  for (uint32_t i = 0; rows || last.rows; ++i, last = next) {
    next = {};
    if (rows) {
      next.ring = DownloadRing(pdev, i);
      next.rows = next.ring->size / pitch < kMostRows ? next.ring->size / pitch : kMostRows;
      if (next.rows > rows) next.rows = rows;
      uint32_t* at = commands->Reserve(9);
      next.serial = NextFenceSerial(commands->shared);
      // The control word goes out with each piece, since the fence packets below replace it.
      at = PutPacket<kPktSurface3, kPktControl, kPktSource, kPktDraw>(at, addressOf(next.ring), control,
                                                                      PackXY16(from.x, from.y),
                                                                      PackXY16(width, next.rows));
      PutPacket<kPktControl, kPktSpacer, kPktFenceTag>(at, kControlFenceVariant, 0, next.serial | kTagWriteBack);
      // Tells those who manage the memory that the engine writes to this block until the fence has
      // passed.
      next.ring->block->lastUse = next.serial;
      // Kicked now, so that the engine copies this piece while the CPU is busy with the former
      // one.
      commands->MarkedKick();
      from.y += next.rows;
      rows -= next.rows;
    }
    // The first pass has nothing to take yet. The loop's step still runs and makes this piece the
    // last one.
    if (!last.rows) continue;
    const uint8_t* arrived = SurfaceGetAddress(last.ring, nullptr, FALSE, kViewAccessRead);
    if (!arrived) return FALSE;
    while (!FencePassed(commands->shared, last.serial)) KernelPause("pixels that the 2D engine brings");
    // Has to come after the fence and before the reading, or the CPU might see old bytes from its
    // caches.
    if (isUncached) KernelFlushCaches();
    take(arrived, pitch, last.rows);
    DevSurfaceUnmap(last.ring);
  }
  return TRUE;
}

// ---- One bit for each pixel -----------------------------------------------------------------------------------------

// Which pixels become 1.
class CBackground {
 public:
  // Without a vector the count is 0 and no index matches, while the colour is 0. The translation
  // is looked into only if there is a vector, so the order of the members matters.
  explicit CBackground(XLATEOBJ* pxlo) : colours_(XLATEOBJ_piVector(pxlo)), count_(colours_ ? pxlo->cEntries : 0),
        colour_(colours_ ? colours_[0] : 0) {}

  // Indexed pixels are looked up, and each entry that is 1 sets the bit. Wider pixels are compared
  // with the first entry, cut to the size of the pixel.
  bool Has(uint8_t index) const { return index < count_ && colours_[index] == 1; }
  template <class Pixel>
  bool Has(Pixel pixel) const { return pixel == static_cast<Pixel>(colour_); }

 private:
  // Belongs to the translation object and is valid no longer than that.
  const ULONG* colours_;
  uint32_t count_;
  uint32_t colour_;
};

// Bits `x` to `x + width` of a row. The first one is the highest of its byte.
template <class Pixel>
void TurnMono(uint8_t* row, uint32_t x, uint32_t width, const uint8_t* from, const CBackground& background) {
  // Video memory is read once, and in whole words.
  constexpr uint32_t kAtOnce = 1024;
  // Room for 1024, 512 or 256 pixels, depending on their size.
  Pixel pixels[kAtOnce / sizeof(Pixel)];
  for (const uint32_t end = x + width; x < end;) {
    const uint32_t count = end - x < std::size(pixels) ? end - x : std::size(pixels);
    MemCopyBytes(pixels, from, count * sizeof(Pixel));
    from += count * sizeof(Pixel);
    for (uint32_t i = 0; i < count; ++i, ++x) {
      // For x = 10 this is 0x20 in byte 1. The other bits of the byte stay as they are, so a row
      // may begin and end inside a byte.
      const uint32_t bit = 0x80u >> x % 8;
      row[x / 8] = static_cast<uint8_t>(background.Has(pixels[i]) ? row[x / 8] | bit : row[x / 8] & ~bit);
    }
  }
}

}  // namespace

// ---- Kernels --------------------------------------------------------------------------------------------------------

BOOL DownloadCopy(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ*, const RECTL& to, POINTL from, const CopyState& state) {
  CDevSurface* source = DevSurfaceOf(psoSrc);
  const bool isSwapped = state.swapsRedBlue && source->bytesPerPixel == 4;
  const uint32_t width = to.right - to.left, rowBytes = width * source->bytesPerPixel;
  uint8_t* row = PixelAt(psoDst, {to.left, to.top}, 8 * source->bytesPerPixel);
  if (!IsReadByEngine(source)) {
    if (!DevSurfaceCopyCpu(source, psoDst, to, from, FALSE)) return FALSE;
    // Without a swap the loop starts at its end and does nothing. Otherwise the rows that just
    // arrived are swapped in place.
    for (LONG y = isSwapped ? to.top : to.bottom; y < to.bottom; ++y, row += psoDst->lDelta)
      CopySwapped(row, row, rowBytes);
    return TRUE;
  }
  // `row` is captured by reference and goes on from piece to piece, so the pieces have to come
  // from top to bottom.
  return ReadPieces(source, from, width, to.bottom - to.top, [&](const uint8_t* pixels, uint32_t pitch, uint32_t rows) {
    for (; rows; --rows, pixels += pitch, row += psoDst->lDelta)
      (isSwapped ? CopySwapped(row, pixels, rowBytes) : MemCopyBytes(row, pixels, rowBytes));
  });
}

BOOL DownloadToMono(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ* pxlo, const RECTL& to, POINTL from, const CopyState&) {
  CDevSurface* source = DevSurfaceOf(psoSrc);
  const CBackground background(pxlo);
  const uint32_t width = to.right - to.left;
  // Starts at the left edge of the bitmap, not at to.left: TurnMono finds the byte and the bit
  // from x itself.
  uint8_t* row = PixelAt(psoDst, {0, to.top}, 1);
  const auto turn = source->bytesPerPixel == 1   ? TurnMono<uint8_t>
                    : source->bytesPerPixel == 2 ? TurnMono<uint16_t>
                                                 : TurnMono<uint32_t>;
  const auto take = [&](const uint8_t* pixels, uint32_t pitch, uint32_t rows) {
    for (; rows; --rows, pixels += pitch, row += psoDst->lDelta) turn(row, to.left, width, pixels, background);
  };
  if (IsReadByEngine(source)) return ReadPieces(source, from, width, to.bottom - to.top, take);
  // The slower way maps the surface for the CPU and hands over the whole rectangle as one piece.
  const SURFOBJ* mapped = DevSurfaceMapForEngine(source, TRUE);
  if (!mapped) return FALSE;
  take(PixelAt(mapped, from, 8 * source->bytesPerPixel), mapped->lDelta, to.bottom - to.top);
  DevSurfaceUnmapForEngine(source);
  return TRUE;
}

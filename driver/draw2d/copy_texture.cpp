// Copies by the 3D engine: it reads pixels as a texture, and may put others in their places on the way.
#include <algorithm>

#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/rectangle3d.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/ring/programs.h"
#include "driver/surface/dma_transfer.h"

namespace {

// Puts the ROP into the mix field and keeps the other bits of kControlRectangle. Four bits are
// enough, as a ROP without a pattern repeats them: 0xCCCC becomes 0xC.
uint32_t ControlFor(const CopyState& state) {
  constexpr uint32_t kMixMask = 0xF << kControlMixShift;
  return (kControlRectangle & ~kMixMask) | (state.rop4 & 0xF) << kControlMixShift;
}

bool CanRun(const CCmdProgram* program) { return program && program->built; }
void Run(CPrimaryDmaBuffer* ring, const CCmdProgram* program) {
  ring->Emit<kPktRangeStart, kPktRangeEnd>(program->rangeStart, program->rangeEnd);
}

// Binds the target and sets the units up.
void Begin(CPdev* pdev, CDevSurface* target, const CCmdProgram* prelude) {
  BindTarget3d(target);
  PutFence3d(pdev->commandRing->Reserve(kFence3dWords), pdev->shared);
  // Without a prelude the caller has to set the units up itself, as Upload3dCopy does.
  if (prelude) Run(pdev->commandRing, prelude);
}
// Has to follow each Begin, even when an upload stopped halfway, so that the texture unit is off
// and the fence is out before other drawing goes on.
void End(CPdev* pdev) {
  uint32_t* at = pdev->commandRing->Reserve(5 + kFence3dWords);
  at = PutPacket<kPktSpacer, kPktUnitControl, kPktUnitControl + 1, kPktUnitControl + 2>(at, 0, kUnit0Off, 0, 0);
  PutFence3d(at, pdev->shared);
  pdev->commandRing->MarkedKick();
}

// As a texture unit compares it.
uint32_t TextureKey(const CDevSurface* source, uint32_t key) {
  // A 16-bit key is widened to ten bits a channel by repeating the upper bits of each, with the
  // top two bits set. Key 0x8010 has red 16, green 0 and blue 16; 16 << 5 | 16 is 528, and the
  // result is 0xE1000210.
  if (source->format != BMF_16BPP) return key & source->colourMask;
  const uint32_t red = key >> 11 & 0x1F, green = key >> 5 & 0x3F, blue = key & 0x1F;
  return 3u << 30 | (red << 5 | red) << 20 | (green << 4 | green >> 2) << 10 | (blue << 5 | blue);
}

}  // namespace

// ---- Between surfaces -----------------------------------------------------------------------------------------------

BOOL ScreenBlt3d(CDevSurface* target, CDevSurface* source, const RECTL& to, POINTL from, const CopyState& state) {
  // Inside of one image a move to the right counts as overlapping for this many columns beyond the
  // width: a copy 100 wide is refused for dx from 1 to 131, whatever dy is.
  constexpr LONG kReadAhead = 32;
  CPdev* pdev = source->pdev;
  const LONG width = RectWidth(to), height = RectHeight(to), dx = to.left - from.x, dy = to.top - from.y;
  // The tests that refuse a copy all come before Begin. After FALSE nothing has been emitted, and
  // ScreenBlt can go on with the 2D engine.
  if (!(source->flags & kDevSmall) || !CanRun(pdev->programs.prelude2d)) return FALSE;
  // Pixels of a picture with ten bits a channel would lose two of them on their way to other surfaces.
  if (source->formatCode != target->formatCode) return FALSE;
  // It only goes rightwards and down.
  if (IsSameImage(target, source) && ((dx > 0 && dx < width + kReadAhead) || (dy > 0 && dy < height))) return FALSE;

  CPrimaryDmaBuffer* ring = pdev->commandRing;
  Begin(pdev, target, pdev->programs.prelude2d);
  // Begin binds only the target, so the source has to be marked as in use separately.
  source->block->lastUse = kUnfencedUse;
  if (state.isTransparent) ring->Emit<kPktUnitKey, kPktUnitKeyMask>(TextureKey(source, state.key), source->colourMask);
  const uint32_t control = ControlFor(state);
  ring->Emit<kPktUnitAddress, kPktUnitLayout, kPktUnitHeight, kPktControl>(
      source->EngineAddress(), TextureLayout(source), source->layout.heightDepth, control);
  pdev->shared->controlMode = control;
  // Texture coordinates are fractions of the whole surface: 100 columns from x = 64 in a source
  // 256 wide run from 0.25 to 0.640625. Three corners are given: top left, top right and bottom
  // left.
  const uint32_t s0 = FractionBits(from.x, source->width), s1 = FractionBits(from.x + width, source->width);
  const uint32_t t0 = FractionBits(from.y, source->height), t1 = FractionBits(from.y + height, source->height);
  PutTexturedRectangle(ring->Reserve(kTexturedRectangleWords), to, {{s0, t0}, {s1, t0}, {s0, t1}});
  // The key outlives the draw. With a mask of 0 no texel can equal this one, so later users of the
  // unit don't lose pixels to the old key.
  if (state.isTransparent) ring->Emit<kPktUnitKey, kPktUnitKeyMask>(0xFFFFFFFF, 0);
  End(pdev);
  return TRUE;
}

bool HasColourUnits(const CPdev* pdev) { return CanRun(pdev->programs.prelude2dExt); }

BOOL ScreenBltPalette8(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ* pxlo, const RECTL& to, POINTL from,
                       const CopyState& state) {
  CDevSurface *target = DevSurfaceOf(*psoDst), *source = DevSurfaceOf(*psoSrc);
  CPdev* pdev = source->pdev;
  // Loaded before Begin, so that this way out needs no End.
  if (!EngineChannelLoadBitmap(pdev->draw2d->colours, pxlo)) return FALSE;
  Begin(pdev, target, pdev->programs.prelude2dExt);
  source->block->lastUse = pdev->draw2d->colours->block->lastUse = kUnfencedUse;

  // Each tile is a texture of its own.
  constexpr uint32_t kKept = 0xD2FAFFFF, kIndexes = 0x12020000;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  const uint32_t control = ControlFor(state), layout = (source->layout.widthFormat & kKept) | kIndexes;
  pdev->shared->controlMode = control;
  const LONG tileHeight = source->width > kTextureReach ? kTextureReach / 2 : kTextureReach;
  // Tiles are cut in the source's coordinates, since it is the texture whose reach is limited. The
  // target's rectangle is derived from each tile afterwards.
  ForTiles(from.y, from.y + RectHeight(to), tileHeight, false, [&](LONG top, LONG bottom, bool) {
    ForTiles(from.x, from.x + RectWidth(to), kTextureReach, false, [&](LONG left, LONG right, bool) {
      // Rounds down to the tile's corner, which works because both tile sizes are powers of two.
      // The texture's address moves there, and the coordinates count from it.
      const POINTL origin = {left & -kTextureReach, top & -tileHeight};
      uint32_t* at = ring->Reserve(10 + kTexturedRectangleWords);
      at = PutPacket<kPktUnitLayout, kPktUnitAddress, kPktUnitHeight, kPktControl>(
          at, layout, source->EngineAddress() + TileOffset(source, origin), source->layout.heightDepth, control);
      at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kPktVertexTexture + 1>(at, 0, 0, 0, 0);
      // Although the texture begins at the tile, its layout keeps the width of the whole source,
      // so that is what offsets are divided by: 1024 columns from the origin in a surface 4096
      // wide give 0.25.
      const uint32_t s0 = FractionBits(left - origin.x, source->width),
                     s1 = FractionBits(right - origin.x, source->width);
      const uint32_t t0 = FractionBits(top - origin.y, source->height),
                     t1 = FractionBits(bottom - origin.y, source->height);
      PutTexturedRectangle(at, RectMoved({left, top, right, bottom}, to.left - from.x, to.top - from.y),
                           {{s0, t0}, {s1, t0}, {s0, t1}});
      ring->MarkedKick();
    });
  });
  End(pdev);
  return TRUE;
}

// ---- From bitmaps: the CPU writes one byte for each pixel -----------------------------------------------------------

namespace {

constexpr uint32_t kTile = 32;  // texels in a row of a tile

// Bytes in the upload ring, in the order in which the engine looks for texels.
class CByteTexture {
 public:
  // Width 64 needs two columns of tiles, which `| 1` makes three, so a row takes 96 bytes; width
  // 200 needs seven and keeps them. Callers have to scale by Width(), not by the width they asked
  // for.
  CByteTexture(const CPdev* pdev, const CWorkBuffer2d* buffer, uint32_t width)
      : isLocal_((buffer->EngineAddress() & 3) == kMemoryVideo),
        // With an even number of columns, memory would have those of every other row of tiles exchanged.
        columns_((width + kTile - 1) / kTile | 1),
        tileRows_(isLocal_ && !IsLaterChip(pdev->chipWord) ? 32 : 16) {}

  uint32_t Width() const { return columns_ * kTile; }
  uint32_t Layout() const {
    constexpr uint32_t kIndexes = 0x12 << 24;
    return kIndexes | static_cast<uint32_t>(isLocal_ ? Tiling::Source : Tiling::Texture) << 16 | Width();
  }
  // The last row of tiles takes its full space even if it is partly used: 20 rows at a width of
  // 96, in tiles of 16 rows, take 32 * 96 = 3072 bytes.
  uint32_t Bytes(uint32_t rows) const { return AlignUp(rows, tileRows_) * Width(); }
  // The most rows that a quarter of the ring holds, in whole tiles.
  uint32_t MostRows(uint32_t ringBytes) const {
    // A ring of 1 MiB and a width of 96 give 2730 rows, rounded down to 2720. The lower bound
    // below keeps the result above 0 for a small ring; otherwise the loop in UploadTextures
    // wouldn't advance.
    const uint32_t rows = ringBytes / 4 / Width() & -tileRows_;
    return std::clamp(rows, tileRows_, static_cast<uint32_t>(kTextureReach));
  }

  // Calls put(to, x, count) for the texels of a row that lie together.
  template <class Put>
  void ForRuns(uint8_t* texture, uint32_t y, uint32_t width, Put put) const {
    // First the row of tiles, then the row inside of it. In video memory with 32 rows to a tile
    // and a width of 96, y = 35 starts at 3072 + 3 * 32 = 3168, and the next run follows 1024
    // bytes later, in the next tile.
    uint8_t* row = texture + y / tileRows_ * tileRows_ * Width();
    if (isLocal_) {
      row += y % tileRows_ * kTile;
      for (uint32_t x = 0; x < width; x += kTile, row += kTile * tileRows_) put(row, x, std::min(kTile, width - x));
      return;
    }
    // Outside of video memory tiles consist of squares of 4 x 4 texels, eight of them in a row.
    constexpr uint32_t kSide = 4, kSquare = kSide * kSide, kSquareRow = kTile * kSide, kTileBytes = kTile * 16;
    // A square holds 16 bytes, a row of squares 128 and a tile 512. For y = 6 that is the second
    // row of squares and the third line in it, 128 + 8 = 136; x = 36 adds 512 for the tile and 16
    // for the square, which makes 664.
    row += y % 16 / kSide * kSquareRow + y % kSide * kSide;
    for (uint32_t x = 0; x < width; x += kSide)
      put(row + x / kTile * kTileBytes + x % kTile / kSide * kSquare, x, std::min(kSide, width - x));
  }

 private:
  bool isLocal_;
  // The columns are always odd. A tile has 16 or 32 rows, a power of two, as the mask in MostRows
  // needs.
  uint32_t columns_, tileRows_;
};

// write(texture, memory, part) puts the part's pixels there; FALSE: they can't be put like that. The result is what
// isn't drawn yet: the rest of a strip from `rest` on, and everything right of it.
template <class Write>
BOOL UploadTextures(CPdev* pdev, CWorkBuffer2d* buffer, const RECTL& to, const CopyState& state, POINTL* rest,
                    Write write) {
  constexpr uint32_t kBaseUnit = 512;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  const uint32_t control = ControlFor(state);
  // Strips go from left to right, and parts from top to bottom within each. UploadRest relies on
  // this order when it works out from `rest` alone what is missing.
  for (LONG left = to.left; left < to.right; left += kTextureReach) {
    const LONG right = std::min(left + kTextureReach, to.right), width = right - left;
    const CByteTexture texture(pdev, buffer, width);
    const LONG mostRows = texture.MostRows(buffer->size);
    ring->Emit<kPktUnitLayout>(texture.Layout());
    for (LONG top = to.top; top < to.bottom; top += mostRows) {
      const RECTL part = {left, top, right, std::min(top + mostRows, to.bottom)};
      *rest = {left, top};
      pdev->shared->controlMode = control;  // a ring that begins anew brings it back
      // Textures start at multiples of kBaseUnit: 1000 becomes 1024. The cap keeps `next` from
      // passing the end of the ring.
      buffer->next = std::min(AlignUp(buffer->next, kBaseUnit), buffer->size);
      uint8_t* memory = WorkRingOpen(buffer, ring, texture.Bytes(RectHeight(part)));
      if (!memory) return FALSE;
      const bool isWritten = write(texture, memory, part);
      // Unmapped whether or not the part could be written. A refused part gets no draw, so
      // whatever was put into the ring for it is never seen.
      DevSurfaceUnmap(buffer);
      if (!isWritten) return FALSE;

      uint32_t* at = ring->Reserve(4 + 5 + kTexturedRectangleWords + 5);
      const uint32_t serial = NextFenceSerial(ring->shared), s1 = FractionBits(width, texture.Width());
      // Control is set anew for each part, because the fence behind the previous one has replaced
      // it.
      at = PutPacket<kPktControl, kPktUnitAddress, kPktUnitHeight>(
          at, control, buffer->EngineAddress() + buffer->last->start, 1u << 16 | RectHeight(part));
      // The table's own coordinates.
      at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kPktVertexTexture + 1>(at, 0, 0, 0, 0);
      // The texture is exactly as high as the part, so its rows run to 1, but it may be wider: of
      // 224 columns 200 are used, and s ends at about 0.893.
      at = PutTexturedRectangle(at, part, {{0, 0}, {s1, 0}, {0, kFloatOne}});
      PutPacket<kPktControl, kPktSpacer, kPktFenceTag, kPktFenceTag>(at, kControlFenceVariant, 0,
                                                                     serial | kTagWriteBack, serial);
      // Has to be the serial emitted right behind the draw: it tells when the engine is done
      // reading this piece of the ring.
      buffer->last->fence = serial;
      ring->MarkedKick();
    }
  }
  return TRUE;
}

// The 2D engine draws what is left.
BOOL UploadRest(CopyKernel* kernel, SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ* pxlo, const RECTL& to, POINTL from,
                const CopyState& state, POINTL rest) {
  // What is left has the shape of an L. With R for kTextureReach, `to` = {0, 0, R + 100, 600} and
  // `rest` = {0, 256}, the kernel draws {0, 256, R, 600} and then {R, 0, R + 100, 600}. In the
  // last strip the second piece would be empty and is left out.
  const LONG edge = std::min(rest.x + kTextureReach, to.right);
  const auto draw = [&](const RECTL& part) {
    return kernel(psoDst, psoSrc, pxlo, part, {from.x + part.left - to.left, from.y + part.top - to.top}, state);
  };
  return draw({rest.x, rest.y, edge, to.bottom}) && (edge == to.right || draw({edge, to.top, to.right, to.bottom}));
}

}  // namespace

BOOL Upload3dPalette8(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ* pxlo, const RECTL& to, POINTL from,
                      const CopyState& state) {
  constexpr LONG kWorthwhile = 4096;
  constexpr ULONG kAllColours = 256;  // others behind the end of a table are black
  CDevSurface* target = DevSurfaceOf(psoDst);
  CPdev* pdev = target->pdev;
  // The table is loaded last, so that copies which go to UploadTranslate for another reason don't
  // pay for it. 64 x 64 pixels are just enough to stay here.
  if (state.isTransparent || RectWidth(to) * RectHeight(to) < kWorthwhile || pxlo->cEntries != kAllColours ||
      !HasColourUnits(pdev) || !EngineChannelLoadBitmap(pdev->draw2d->colours, pxlo))
    return UploadTranslate(psoDst, psoSrc, pxlo, to, from, state);
  Begin(pdev, target, pdev->programs.prelude2dExt);
  pdev->draw2d->colours->block->lastUse = kUnfencedUse;
  const uint8_t* first = PixelAt(psoSrc, from, 8);
  // Set by UploadTextures before it can fail, as the rectangle isn't empty.
  POINTL rest;
  const BOOL isDone = UploadTextures(
      pdev, UploadRing(target), to, state, &rest, [&](const CByteTexture& texture, uint8_t* memory, const RECTL& part) {
        const uint8_t* row = first + (part.top - to.top) * psoSrc->lDelta + part.left - to.left;
        for (LONG y = 0; y < RectHeight(part); ++y, row += psoSrc->lDelta)
          texture.ForRuns(memory, y, RectWidth(part), [&](uint8_t* run, uint32_t x, uint32_t count) {
            // Outside of video memory nearly all runs have four texels, and a copy of fixed size
            // spares them a call.
            if (count == 4) __builtin_memcpy(run, row + x, 4);
            else MemCopyBytes(run, row + x, count);
          });
        return true;
      });
  // The units are switched off before UploadRest hands what is left to the 2D engine.
  End(pdev);
  return isDone || UploadRest(UploadTranslate, psoDst, psoSrc, pxlo, to, from, state, rest);
}

BOOL Upload3dCopy(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ* pxlo, const RECTL& to, POINTL from,
                  const CopyState& state) {
  CDevSurface* target = DevSurfaceOf(psoDst);
  CPdev* pdev = target->pdev;
  const LONG bytes = psoSrc->iBitmapFormat == BMF_24BPP ? 3 : 4;
  CopyKernel* const others = bytes == 3 ? UploadTranslate : UploadCopy;
  if (state.isTransparent || state.swapsRedBlue) return others(psoDst, psoSrc, pxlo, to, from, state);
  const uint8_t* first = PixelAt(psoSrc, from, 8 * bytes);
  // The fourth byte has to be 0: some clients keep something there, and greys would lose it.
  const auto isGrey = [&](const uint8_t* pixel) {
    return pixel[0] == pixel[1] && pixel[1] == pixel[2] && (bytes == 3 || pixel[3] == 0);
  };
  // One look at the first pixel sends most coloured pictures away before anything is set up. The
  // others are tested while they are copied.
  if (!isGrey(first)) return others(psoDst, psoSrc, pxlo, to, from, state);

  Begin(pdev, target, nullptr);
  constexpr uint32_t kTakesAlpha = 0x400404, kTakesNothing = 0x1C0;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  // No table is involved: the texel's single byte passes through as alpha, and the colour stage
  // takes it from there for red, green and blue alike.
  ring->Emit<kPktControl, kPktStageInput, kPktStageOutput, kPktBlend>(kControlRectangle, 0, kTakesAlpha, 0);
  ring->Emit<kPktStageConstants, kPktStageAlphaInput, kPktStageAlphaOutput>(0, kTakesNothing, kStageTakesTexel);
  ring->Emit<kPktUnitControl + 1, kPktUnitControl>(kUnit1Off, kUnit0Texture);
  POINTL rest;
  const BOOL isDone = UploadTextures(
      pdev, UploadRing(target), to, state, &rest, [&](const CByteTexture& texture, uint8_t* memory, const RECTL& part) {
        const uint8_t* row = first + (part.top - to.top) * psoSrc->lDelta + (part.left - to.left) * bytes;
        bool areGrey = true;
        // Stops after the first row with a coloured pixel, such as 80, 80, 81. The part is then
        // given up whole, while those before it are already on their way and stay valid, as they
        // were grey throughout.
        for (LONG y = 0; y < RectHeight(part) && areGrey; ++y, row += psoSrc->lDelta)
          texture.ForRuns(memory, y, RectWidth(part), [&](uint8_t* run, uint32_t x, uint32_t count) {
            const uint8_t* pixel = row + x * bytes;
            for (uint32_t i = 0; i < count; ++i, pixel += bytes) {
              areGrey &= isGrey(pixel);
              run[i] = *pixel;
            }
          });
        return areGrey;
      });
  End(pdev);
  // Starts at the part that was refused: if the third of a strip holds a colour, the first two
  // aren't drawn again.
  return isDone || UploadRest(others, psoDst, psoSrc, pxlo, to, from, state, rest);
}

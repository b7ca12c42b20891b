// Smoothed text. The 2D engine puts the letters together in an image of what they cover, which the 3D engine then takes
// for the mixing of their colour into the target.
#include <optional>

#include "driver/core/geometry.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/fills.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/draw2d/rectangle3d.h"
#include "driver/draw2d/text/letters.h"
#include "driver/draw2d/text/text_gamma.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"

namespace {

// The image has the same slot number as kRingSlot, so both can't be loaded at once: GrayTextDirect
// moves the image to slot 2 for that reason.
constexpr uint32_t kImageSlot = 3;
// Letters are added to what the image holds already, so where neighbours overlap, both count.
constexpr uint32_t kMixAdd = 0xE;
constexpr uint32_t kAddLetters =
    kOperationCopy | kMixAdd << kControlMixShift | kImageSlot << kControlTargetShift | kControlClip;
constexpr uint32_t kClearImage = kOperationFill | kImageSlot << kControlTargetShift | kControlClip;
// Blend takes the last one for a plain program, which is done in one pass, and the first two
// otherwise.
constexpr uint32_t kFirstPass = 0x2430CC, kSecondPass = 0x2C30CC, kOnlyPass = 0x2410CC;

// The low 14 bits, used for the width in one layout word as well as for the height in the other.
constexpr uint32_t kHeightMask = 0x3FFF;

// A text on its way through the image, which takes it tile by tile when it is larger.
struct CTextRenderer {
  CPdev* pdev;
  CDevSurface* target;
  CTextImage* image;
  CGlyphCache* cache;
  // Null when the target can be mixed into directly.
  CDevSurface* ground;             // takes part where the target is too large for a texture
  CVideoFilterChain* program;
  Text text;
  TextColour colour;
  // The string's background rectangle, cut to the target; empty when there is nothing to write.
  RECTL box;                       // what of the target may change
  LONG tileWidth, tileHeight;
  // The image's own layout words with the tile's measures in them, so the same memory can be used
  // in another shape.
  uint32_t imageLayout, imageHeight;  // for tiles of that size
  bool isTiled;                    // they have another shape than the image
  bool isSplit;                    // there are several
};

// To the next multiple of 32: 33 becomes 64, and 64 stays.
LONG RoundUp(LONG value) { return (value + 31) & ~31; }

// Fits the text into the image's pixels, in another shape if need be, and in several tiles only
// when that isn't enough. A box of 300 by 100 is too high for 2048 by 64, but goes into one tile
// of 320 by 128.
void ChooseTiles(CTextRenderer* renderer) {
  const LONG width = renderer->box.right - renderer->box.left, height = renderer->box.bottom - renderer->box.top;
  LONG tileWidth = CTextImage::kWidth, tileHeight = CTextImage::kHeight, columns = 1, rows = 1;
  renderer->isTiled = width > tileWidth || height > tileHeight;
  if (renderer->isTiled) {
    tileWidth = RoundUp(width);
    tileHeight = RoundUp(height);
    constexpr LONG kPixels = CTextImage::kWidth * CTextImage::kHeight, kSide = CTextImage::kWidth;
    // Cuts the longer side into one more piece until the tile fits. A box of 3000 by 40 starts as
    // 3008 by 64, which is too wide; two columns give (3000 + 1) / 2 = 1500, rounded to 1504. The
    // product is tested last, when neither side is above 2048, and so can't overflow.
    while (tileWidth > kSide || tileHeight > kSide || tileWidth * tileHeight > kPixels) {
      if (tileHeight < tileWidth) tileWidth = RoundUp((width + columns) / (columns + 1)), ++columns;
      else tileHeight = RoundUp((height + rows) / (rows + 1)), ++rows;
    }
  }
  renderer->isSplit = columns > 1 || rows > 1;
  renderer->tileWidth = tileWidth;
  renderer->tileHeight = tileHeight;
}

TextColour ColourOfText(const CTextRenderer& renderer, uint32_t pixel) {
  // Pixel 0 gets its constants without asking the program.
  if (!pixel) return {0, 0};
  if (renderer.target->format == BMF_32BPP)
    return renderer.program->ColourOf(pixel >> 16 & 0xFF, pixel >> 8 & 0xFF, pixel & 0xFF);
  // WriteSmoothText has refused 8-bit modes; what isn't 32 bits deep is read as 5, 6 and 5 bits.
  // The highest bits are repeated below, so that full stays full: red 31 becomes 248 | 7 = 255,
  // green 32 becomes 128 | 2 = 130.
  const uint32_t red = pixel >> 11 & 31, green = pixel >> 5 & 63, blue = pixel & 31;
  return renderer.program->ColourOf(red << 3 | red >> 2, green << 2 | green >> 4, blue << 3 | blue >> 2);
}

// Letters that the cache doesn't take, one by one.
bool GrayTextDirect(const CTextRenderer& renderer, const Letters& run) {
  constexpr uint32_t kOneByte = 0x10;  // format code
  // Source and target have changed places against kAddLetters: the ring is read through slot 3 and
  // the image is written through slot 2.
  constexpr uint32_t kAddFromRing = kOperationCopy | kMixAdd << kControlMixShift | kRingSlot << kControlSourceShift |
                                    kCacheSlot << kControlTargetShift | kControlClip;
  CPdev* pdev = renderer.pdev;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  CWorkBuffer2d* buffer = UploadRing(renderer.target);
  if (!buffer) return false;
  SurfaceLayout source = buffer->layout;
  // The upload ring, read as plain bytes, one for each pixel, as GlyphWiden writes them.
  LayoutSetWidthFormat(&source, source.Width(), Tiling::Buffer, kOneByte, 0);
  ring->Emit<kPktSurface2, kPktSurface2 + 1, kPktSurface3, kPktSurface3 + 1>(
      renderer.image->EngineAddress(), renderer.imageLayout, buffer->EngineAddress(), source.widthFormat);
  ring->Emit<kPktControl>(kAddFromRing);
  // Slot 2 had the letter cache and now has the image, so the note of what is loaded there is made
  // void.
  pdev->adapter->engine2dState->glyphSource = 0xFFFFFFFF;
  pdev->shared->controlMode = kAddFromRing;

  // A copy, because the walk moves both the pointer and the position on.
  Letters letters = run;
  for (; letters.next != letters.end; ++letters.next, letters.at.x += letters.advance) {
    const POINTL& at = letters.advance ? letters.at : letters.next->ptl;
    const GLYPHBITS& bits = *letters.next->pgdf->pgb;
    // Counted from the tile's corner, since text.origin is what DrawLetters has set for this tile.
    const LONG x = at.x + bits.ptlOrigin.x - renderer.text.origin.x, width = bits.sizlBitmap.cx,
               height = bits.sizlBitmap.cy;
    LONG y = at.y + bits.ptlOrigin.y - renderer.text.origin.y;
    // Leaves out letters that don't touch the tile. Those that cross its edge are sent, and the
    // clip cuts them.
    if (width <= 0 || height <= 0 || x >= renderer.tileWidth || y >= renderer.tileHeight || x + width <= 0 ||
        y + height <= 0)
      continue;
    // A large letter goes up in strips of about a quarter of the ring. With 0x10000 bytes and a
    // width of 100 that is 16384 / 100 + 1 = 164 rows. The 1 also keeps very wide letters moving:
    // 0 rows would never end the loop.
    const LONG mostRows = static_cast<LONG>(buffer->size / 4) / width + 1;
    for (LONG row = 0, rows; row < height; row += rows, y += rows) {
      rows = height - row < mostRows ? height - row : mostRows;
      uint8_t* to = WorkRingOpen(buffer, ring, AlignUp(rows * width, 4));
      if (!to) return false;
      GlyphWiden(bits, row, rows, to);
      DevSurfaceUnmap(buffer);
      // Two packets, each of a header and three values.
      uint32_t* packets = ring->Reserve(8);
      const uint32_t serial = NextFenceSerial(ring->shared);
      packets = PutPacket<kPktSource, kPktDestination, kPktDraw>(packets, buffer->last->start, PackXY16(x, y),
                                                                 PackXY16(width, rows));
      // The fence goes behind the draw, and its serial is noted with the piece of the ring just
      // used, which stays in use until then. The last value puts the control word back for the
      // next letter.
      packets = PutPacket<kPktControl, kPktFenceTag, kPktControl>(packets, kControlFence, serial | kTagWriteBack,
                                                                  kAddFromRing);
      ring->write = packets;
      buffer->last->fence = serial;
      ring->MarkedKick();
    }
  }
  return true;
}

// The letters, as they cover the tile. False: some are missing.
bool DrawLetters(CTextRenderer* renderer, const RECTL& tile) {
  CPdev* pdev = renderer->pdev;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  // The clip is the whole tile: the image's memory has just this shape for now, and letters
  // reaching over the edge mustn't run into other rows.
  ring->Emit<kPktSurface3, kPktSurface3 + 1, kPktClipTopLeft, kPktClipBottomRight>(
      renderer->image->EngineAddress(), renderer->imageLayout, 0, PackXY16(renderer->tileWidth, renderer->tileHeight));
  // Only the part that the text uses is cleared, which may be less than a full tile. It has to
  // come before the letters, as they are added to what is there.
  ring->Emit<kPktControl, kPktColour, kPktDestination, kPktDraw>(
      kClearImage, 0, 0, PackXY16(tile.right - tile.left, tile.bottom - tile.top));
  Synchronise(ring);
  // WriteLetters and GrayTextDirect subtract this from the letters' places, so the tile begins at
  // 0, 0 in the image.
  renderer->text.origin = {tile.left, tile.top};
  STROBJ* string = renderer->text.string;
  if (renderer->text.set) {
    LoadGlyphSource(pdev, renderer->cache);
    return WriteLetters(renderer->text);
  }
  // Without a set each letter is uploaded for this text alone. A null pgp makes ForLetters
  // enumerate the string.
  return ForLetters(string, string->pgp,
                    [renderer](const Letters& letters) { return GrayTextDirect(*renderer, letters); });
}

// False: nothing has been drawn on the target.
bool TextRendererInit(CTextRenderer* renderer, CDevSurface* target, FONTOBJ* font, STROBJ* string, uint32_t pixel) {
  CPdev* pdev = target->pdev;
  CSmoothText* smooth = pdev->adapter->glyphCache->smooth;
  *renderer = {};
  renderer->pdev = pdev;
  renderer->target = target;
  renderer->image = &smooth->coverage;
  renderer->cache = &smooth->glyphs;
  renderer->program = static_cast<CVideoFilterChain*>(pdev->programs.textGamma);
  // Without the image's memory or a built program there is no way to mix, and the caller gets the
  // text back untouched.
  if (!renderer->image->block || !renderer->program || !renderer->program->built) return false;
  renderer->colour = ColourOfText(*renderer, pixel);
  renderer->text.surface = target;
  renderer->text.string = string;
  // Null is no failure here: DrawLetters then takes the way through the upload ring.
  renderer->text.set = FontSetFind(renderer->cache, font);
  renderer->text.control = kAddLetters;

  const RECTL whole = {0, 0, static_cast<LONG>(target->width), static_cast<LONG>(target->height)};
  renderer->box = string->rclBkGround;
  if (!string->cGlyphs || !RectIntersectWith(&renderer->box, whole)) {
    // Nothing to write counts as success. The empty box keeps TextRendererDraw from entering its
    // loops, which is needed because no tile size has been chosen yet and the steps would be 0.
    renderer->box = {0, 0, 0, 0};
    return true;
  }
  ChooseTiles(renderer);
  const SurfaceLayout& layout = renderer->image->layout;
  renderer->imageLayout = (layout.widthFormat & ~kHeightMask) | renderer->tileWidth;
  renderer->imageHeight = (layout.heightDepth & ~kHeightMask) | renderer->tileHeight;

  // A program that isn't plain reads the target as a texture. Where the target isn't small enough
  // for that, the pixels below are copied to a surface of their own.
  if (!(target->flags & kDevSmall) && !renderer->program->IsPlain()) {
    const LONG width = renderer->box.right - renderer->box.left, height = renderer->box.bottom - renderer->box.top;
    // Room for one part at a time is enough: a box of 3000 by 40 in tiles of 1504 by 64 needs 1504
    // by 40.
    const SIZEL size = {width < renderer->tileWidth ? width : renderer->tileWidth,
                        height < renderer->tileHeight ? height : renderer->tileHeight};
    // The target itself may have to make room.
    if (!DevSurfaceAllocate(&smooth->ground, pdev, &size, FALSE)) return false;
    renderer->ground = &smooth->ground;
    if (target->flags & kDevEvicted) return false;
  }
  // A text in one tile puts its letters together now, while a failure still leaves the target
  // untouched. With several tiles that share the one image, TextRendererDraw has to do it tile by
  // tile.
  return renderer->isSplit || DrawLetters(renderer, renderer->box);
}

struct Corner { uint32_t left, top, right, bottom; };

Corner CornersIn(const RECTL& part, LONG width, LONG height) {
  return {FractionBits(part.left, width), FractionBits(part.top, height), FractionBits(part.right, width),
          FractionBits(part.bottom, height)};
}

// The pixels below the text lie in texture unit 0, what covers them in unit 1.
constexpr uint32_t kMixedRectangleWords = 45;
// Sends three corners, upper left, upper right and lower left, and the engine completes the
// rectangle. Each corner has its place in both textures first and its position last. The nine
// packets of five words are the 45 of kMixedRectangleWords, which must change with them.
uint32_t* PutMixedRectangle(uint32_t* at, const RECTL& to, const Corner& below, const Corner& cover) {
  const uint32_t left = FloatBits(to.left), top = FloatBits(to.top), right = FloatBits(to.right),
                 bottom = FloatBits(to.bottom);
  constexpr uint8_t kBelow = kPktVertexTexture, kCover = kPktVertexTexture + 1;
  at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kBelow>(at, 0, 0, below.top, below.left);
  at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kCover>(at, 0, 0, cover.top, cover.left);
  at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kPktVertexX>(at, kFloatOne, 0, top, left);
  at = PutPacket<kPktVertex0 + 1, kPktVertexZ, kPktVertexY, kBelow>(at, 0, 0, below.top, below.right);
  at = PutPacket<kPktVertex0 + 1, kPktVertexZ, kPktVertexY, kCover>(at, 0, 0, cover.top, cover.right);
  at = PutPacket<kPktVertex0 + 1, kPktVertexZ, kPktVertexY, kPktVertexX>(at, kFloatOne, 0, top, right);
  at = PutPacket<kPktVertex0 + 2, kPktVertexZ, kPktVertexY, kBelow>(at, 0, 0, below.bottom, below.left);
  at = PutPacket<kPktVertex0 + 2, kPktVertexZ, kPktVertexY, kCover>(at, 0, 0, cover.bottom, cover.left);
  return PutPacket<kPktVertex0 + 2, kPktVertexZ, kPktVertexYLast, kPktVertexX>(at, kFloatOne, 0, bottom, left);
}

uint32_t* PutRun(uint32_t* at, const CCmdProgram& program) {
  return PutPacket<kPktRangeStart, kPktRangeEnd>(at, program.rangeStart, program.rangeEnd);
}

uint32_t CoverLayout(const CTextRenderer& renderer) {
  // The kept bits leave the low 14 free, where the tile's width goes in place of the image's.
  constexpr uint32_t kKept = 0xD2FAC000, kAlphaTexture = 0x12020000;
  return (renderer.imageLayout & kKept) | renderer.tileWidth | kAlphaTexture;
}

// What the units read: the pixels below the text, and how much it covers of them.
uint32_t* TextBlendBindSurface(uint32_t* at, const CTextRenderer& renderer, const CDevSurface* surface) {
  // The surface is read here and is the target of the same drawing, which is why Blend puts a
  // fence between its passes.
  at = PutPacket<kPktUnitAddress, kPktUnitLayout, kPktUnitHeight>(at, surface->EngineAddress(), TextureLayout(surface),
                                                                  surface->layout.heightDepth);
  // While the image has its own shape, unit 1 needs no new layout.
  if (!renderer.isTiled) return at;
  return PutPacket<kPktUnitControl + 1, kPktUnitLayout, kPktUnitHeight>(at, 0x40104, CoverLayout(renderer),
                                                                        renderer.imageHeight);
}

// Mixes the colour into a part of the surface. `cover`: that part in the image.
void Blend(const CTextRenderer& renderer, CDevSurface* surface, const RECTL& part, const RECTL& cover) {
  // Fences before, between and after the passes. Each pass has at most 3 words for its program, 4
  // for each unit, 4 for constants and control, and the rectangle; the final 3 select a program
  // again. Packets added below have to be counted here.
  constexpr uint32_t kMostWords = 3 * kFence3dWords + 2 * (3 + 4 + 4 + 4 + kMixedRectangleWords) + 3;
  CPrimaryDmaBuffer* ring = renderer.pdev->commandRing;
  const CVideoFilterChain& program = *renderer.program;
  // Measured against the tile and not the image, since the unit reads the image in the tile's
  // shape.
  const Corner from = CornersIn(cover, renderer.tileWidth, renderer.tileHeight);
  BindTarget3d(surface);
  uint32_t* at = PutFence3d(ring->Reserve(kMostWords), ring->shared);
  at = PutRun(at, program);
  if (program.IsPlain()) {
    if (renderer.isTiled)
      at = PutPacket<kPktUnitLayout, kPktUnitHeight>(at, CoverLayout(renderer), renderer.imageHeight);
    at = PutPacket<kPktStageConstants, kPktStageConstants + 1, kPktControl>(at, renderer.colour.alphaRed,
                                                                            renderer.colour.greenBlue, kOnlyPass);
    at = PutTexturedRectangle(at, part, {{from.left, from.top}, {from.right, from.top}, {from.left, from.bottom}});
    // Puts blending, write mask and both units back, so the next drawing doesn't inherit them.
    at = PutPacket<kPktBlend, kPktWriteMask, kPktUnitControl, kPktUnitControl + 1>(at, 0, 0xFFFFFFFF, kUnit0Off, 0);
  } else {
    // These corners refer to the whole surface, while those of the cover refer to the tile.
    const Corner below = CornersIn(part, surface->width, surface->height);
    at = TextBlendBindSurface(at, renderer, surface);
    at = PutPacket<kPktControl>(at, kFirstPass);
    at = PutMixedRectangle(at, part, below, from);
    // The second pass reads pixels that the first has written to the same surface, so it must not
    // overtake it.
    at = PutFence3d(at, ring->shared);
    at = PutRun(at, *program.scale);
    at = TextBlendBindSurface(at, renderer, surface);
    at = PutPacket<kPktStageConstants, kPktStageConstants + 1, kPktControl>(at, renderer.colour.alphaRed,
                                                                            renderer.colour.greenBlue, kSecondPass);
    at = PutMixedRectangle(at, part, below, from);
    // The second pass ran with another program, so one is selected again for what comes next.
    at = PutRun(at, *program.filter);
  }
  // The packets count as written only from here on, when all of them are complete.
  ring->write = PutFence3d(at, ring->shared);
}

void CopyBetween(CDevSurface* from, CDevSurface* to, POINTL at, POINTL target, LONG width, LONG height) {
  // Has to come first: the control word below is put together from the slots that both surfaces
  // get here.
  BindBoth(to, from);
  from->pdev->commandRing->Emit<kPktControl, kPktSource, kPktDestination, kPktDraw>(
      kOperationCopy | kMixCopy << kControlMixShift | SourceSlotOf(from) | to->targetSlot, PackXY16(at.x, at.y),
      PackXY16(target.x, target.y), PackXY16(width, height));
}

void BlendTile(const CTextRenderer& renderer, const RECTL& tile, const RECTL& part) {
  // From the target's coordinates to the image's: with a tile that begins at 1504, a part from
  // 1600 to 1700 is covered by 96 to 196.
  const RECTL cover = {part.left - tile.left, part.top - tile.top, part.right - tile.left, part.bottom - tile.top};
  if (!renderer.ground) return Blend(renderer, renderer.target, part, cover);
  // The 3D engine doesn't read so far into a texture.
  CDevSurface* ground = renderer.ground;
  const LONG width = part.right - part.left, height = part.bottom - part.top;
  Synchronise(renderer.pdev->commandRing);
  // The part goes to the corner of the ground, is mixed there, and comes back to its old place.
  // The three steps depend on this order.
  CopyBetween(renderer.target, ground, {part.left, part.top}, {0, 0}, width, height);
  Blend(renderer, ground, {0, 0, width, height}, cover);
  CopyBetween(ground, renderer.target, {0, 0}, {part.left, part.top}, width, height);
}

// Calls draw(part) for what the clip leaves of the rectangle.
template <class Draw>
void ForParts(SURFOBJ* target, CLIPOBJ* clip, const RECTL& rect, Draw draw) {
  RECTL part;
  // The lambda answers true each time, so the enumeration goes on to the last rectangle.
  if (IsComplex(clip)) ForClipRects(clip, rect, [&draw](const RECTL& each) { return draw(each), true; });
  else if (ClipRectTrivial(clip, target, rect, &part)) draw(part);
}

// Each tile's letters are put together once. Where that fails, instead(part) has to write them.
template <class Instead>
void TextRendererDraw(CTextRenderer* renderer, SURFOBJ* target, CLIPOBJ* clip, Instead instead) {
  const RECTL& box = renderer->box;
  for (LONG y = box.top; y < box.bottom; y += renderer->tileHeight) {
    for (LONG x = box.left; x < box.right; x += renderer->tileWidth) {
      RECTL tile = {x, y, x + renderer->tileWidth, y + renderer->tileHeight};
      // The last tile of a row or column is cut to the box: 3000 pixels in tiles of 1504 end with
      // one of 1496.
      if (!RectIntersectWith(&tile, box)) continue;
      // A text in one tile has its letters in the image since TextRendererInit; putting them
      // together again would be wasted.
      enum { NotYet, Drawn, Missing } letters = renderer->isSplit ? NotYet : Drawn;
      ForParts(target, clip, tile, [&](const RECTL& part) {
        // Done with the first part that the clip leaves, so a tile that is clipped away costs
        // nothing. The outcome holds for the other parts of the tile too, and none of them mixes a
        // half finished image.
        if (letters == NotYet) letters = DrawLetters(renderer, tile) ? Drawn : Missing;
        if (letters == Drawn) BlendTile(*renderer, tile, part);
        else instead(part);
      });
    }
  }
}

}  // namespace

bool WriteSmoothText(SURFOBJ* target, STROBJ* string, FONTOBJ* font, CLIPOBJ* clip, const RECTL* ground,
                     BRUSHOBJ* letterBrush, BRUSHOBJ* groundBrush, BOOL* result) {
  // Letters' places are packed into 16 bits after a tile's corner is subtracted. With both inside
  // this reach the difference stays within 32767 either way.
  constexpr LONG kReach = 0x4000;
  CDevSurface* surface = DevSurfaceOf(target);
  const RECTL& letters = string->rclBkGround;
  if (!surface || letters.left < -kReach || letters.top < -kReach || letters.right >= kReach ||
      letters.bottom >= kReach)
    return false;
  CPdev* pdev = surface->pdev;
  if (pdev->bitmapFormat == BMF_8BPP) return false;
  // Declared before the operation, so that it is destroyed after it.
  RECTL touched = letters;  // the operation reads it when it ends
  if (ground) RectUnion(&touched, *ground);
  C2dOperation operation(pdev);
  if (surface->flags & (kDevEvicted | kDevOversize)) return false;
  *result = TRUE;
  if (operation.HasDuties()) {
    // Nothing is drawn then, but the call counts as done, and the graphics engine isn't asked to
    // do it.
    if (operation.IsDisabled()) return true;
    SwCursorExclude(pdev, surface, &touched);
    DrawContextBindSurface(pdev, surface, &touched, clip, FALSE);
  }

  CTextRenderer renderer;
  // Comes before the ground is painted, since a refusal has to leave the target as it was.
  bool isReady = TextRendererInit(&renderer, surface, font, string, letterBrush->iSolidColor);
  std::optional<CTileClip> oneRectangle;
  // Only a split text can still miss letters from here on, and then needs this clip for its parts.
  // It is made in advance, while the whole text can still be refused.
  if (isReady && renderer.isSplit) isReady = static_cast<bool>(oneRectangle.emplace());
  if (isReady) {
    operation.Drew(surface, &touched);
    // Painted before any letter, because the mixing reads the pixels that lie below.
    if (ground) {
      const uint32_t colour = WidenPixel(surface->format, groundBrush->iSolidColor);
      ForParts(target, clip, *ground, [&](const RECTL& part) {
        BindTarget(surface);
        EmitRectangle(pdev, surface->targetSlot | kMixCopy << kControlMixShift, colour, part);
      });
    }
    TextRendererDraw(&renderer, target, clip, [&](const RECTL& part) {
      constexpr MIX kCopyPen = R2_COPYPEN << 8 | R2_COPYPEN;
      POINTL origin = {0, 0};
      // The clip is this one part, as its neighbours may be drawn already. No rectangles are
      // passed along: the ground is there by now, and other tiles' letters may stand on it.
      auto call = DdiTextOut(target, string, font, oneRectangle->To(part), nullptr, nullptr, letterBrush, letterBrush,
                             &origin, kCopyPen);
      call.withBracket = false;
      *result &= DdiCallExecute(call);
    });
  }
  pdev->commandRing->MarkedKick();
  // The ground is needed for this text alone, and is given up only after the commands that use it
  // have been handed over.
  if (renderer.ground) SurfReleaseResources(renderer.ground);
  return isReady;
}

/*
 * Paints the pointer into the screen's own pixels with engine operations. One off-screen surface
 * keeps the pixels under the pointer, a place to compose in and the two images of a shape;
 * translucent shapes live in a texture instead. Show saves what it will cover and then draws, Hide
 * copies the saved pixels back, and Move does both in the composing room. Drawing code calls an
 * exclusion function before it touches the screen and SwCursorRestore afterwards, with `hidden`
 * and kPointerHidden carrying the state between them. The saved pixels are valid only for the
 * `visible` rectangle they were taken from.
 */
#include "driver/draw2d/pointer/drawn_pointer.h"

#include "driver/core/geometry.h"
#include "driver/display/display_head.h"
#include "driver/display/palette.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/draw_users.h"
#include "driver/draw2d/fills.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/pointer.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/draw2d/rectangle3d.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"

namespace {

// The largest extent of a pointer after doubling, and also of the area that Move can compose in
// one go.
constexpr LONG kSide = 96;
// Places in the pointer's surface: what the pointer covers, room to compose in, and two images. A pixel of the screen
// becomes (screen AND first) XOR second.
constexpr POINTL kCovered = {0, 0}, kRoom = {kSide, 0}, kKept = {2 * kSide, 0}, kAdded = {3 * kSide, 0};
// Four squares side by side, 384 by 96 pixels.
constexpr SIZEL kAll = {4 * kSide, kSide};

constexpr uint32_t kMixAnd = 0x8, kMixXor = 0x6;

// Translucent shapes are textures of 32 bits.
constexpr uint32_t kTextureFormat = 0x30, kTextureBits = 7;
constexpr LONG kTextureSide = 1 << kTextureBits;

// The picture has ten bits for each colour, or a grey of ten bits.
void MakeDeep(uint8_t* at, BOOL isGrey) {
  uint32_t pixel;
  // Copied through a local, since `at` is only a byte pointer. Four bytes are read and written, so
  // the caller must have pixels of 32 bits.
  MemCopyBytes(&pixel, at, sizeof pixel);
  pixel = DeepColour(pixel, isGrey);
  MemCopyBytes(at, &pixel, sizeof pixel);
}

// Colours with their alpha in front, which stays.
void MakeGrey(SURFOBJ* image) {
  for (LONG y = 0; y < image->sizlBitmap.cy; ++y) {
    // Rows are found through lDelta, which also works for bitmaps stored bottom-up, where it is
    // negative.
    auto* row = reinterpret_cast<uint32_t*>(static_cast<uint8_t*>(image->pvScan0) + y * image->lDelta);
    for (LONG x = 0; x < image->sizlBitmap.cx; ++x) {
      const uint32_t pixel = row[x];
      row[x] = (pixel & 0xFF000000) | 0x010101 * Luminance10(pixel >> 16 & 0xFF, pixel >> 8 & 0xFF, pixel & 0xFF);
    }
  }
}

POINTL Sum(POINTL a, POINTL b) { return {a.x + b.x, a.y + b.y}; }
POINTL Corner(const RECTL& rect) { return {rect.left, rect.top}; }
SIZEL Extent(const RECTL& rect) { return {rect.right - rect.left, rect.bottom - rect.top}; }

// When the transform shows another surface, the pointer must go there and not into the one that
// applications draw on.
CDevSurface* Screen(CPdev* pdev) {
  return pdev->transform.ShowsOther() ? &pdev->draw2d->displayed : &pdev->draw2d->primary;
}

// A scaled output shows the pointer, too. Whoever draws tells it at the end of his operation.
class CPointerInViews {
 public:
  explicit CPointerInViews(CPdev* pdev) : pdev_(pdev) {}
  ~CPointerInViews() {
    ScalerObject* scaler = pdev_ ? pdev_->shared->activeScaler : nullptr;
    // Without the semaphore the scaler isn't run, and there is nothing to release.
    if (!scaler || !Hw2dSemAcquire(scaler, pdev_->engineOwner)) return;
    ScalerRun(pdev_, scaler, pdev_->engineOwner);
    Hw2dSemRelease(scaler);
  }
  CPointerInViews(const CPointerInViews&) = delete;
  CPointerInViews& operator=(const CPointerInViews&) = delete;

 private:
  CPdev* pdev_;
};

// Inside of a drawing operation the engine is ready, but it may have left its 2D state since.
class CPointerOperation {
 public:
  // With `excluding`, a drawing operation is already under way around this one. The scaler is then
  // left to that outer operation, and views_ gets null so that it does nothing.
  CPointerOperation(CPdev* pdev, BOOL excluding) : views_(excluding ? nullptr : pdev), operation_(pdev, !excluding) {
    if (excluding && pdev->shared->engineMode != kEngineMode2d) Switch2dState(pdev->adapter->engine2dState, pdev);
  }

 private:
  CPointerInViews views_;  // the last to go
  C2dOperation operation_;
};

}  // namespace

// The layout is complete before memory is requested for it. `block` can still be null afterwards,
// so users of the surface test it first.
CPointerSurface::CPointerSurface(CPdev* pdev, SIZEL size, uint32_t format) {
  LayoutSetWidthFormat(&layout, size.cx, Tiling::Target, format, 0);
  LayoutSetHeightDepth(&layout, size.cy, 1);
  DevSurfaceRequestMemory(this, pdev, FALSE);
  DevSurfaceDescribe(this, pdev);
  bindRing = pdev->adapter->bindRing;
}

// The surface has the screen's own format, so saved pixels go there and back unconverted. The
// texture has 32 bits on any screen, and its side of 128 has room for the largest pointer of 96.
CPointerPlaneDrawn::CPointerPlaneDrawn(CPdev* pdev)
    : CPointerPlane(kShowsDrawn),
      pdev_(pdev),
      surface_(pdev, kAll, pdev->layoutCode),
      texture_(pdev, {kTextureSide, kTextureSide}, kTextureFormat) {}

void CPointerPlaneDrawn::SetResident(BOOL on) {
  // What lies under the pointer is copied as it is.
  if (on && pdev_->transform.active && pdev_->transform.flags & (kTransformDeep | kTransformGrey))
    DevSurfaceSetDeep(&surface_);
  // Both change together, because a translucent pointer also keeps its covered pixels in surface_.
  surface_.SetResident(pdev_, on);
  texture_.SetResident(pdev_, on);
}

// ---- Drawing --------------------------------------------------------------------------------------------------------

void CPointerPlaneDrawn::Copy(CDevSurface* target, POINTL to, CDevSurface* source, POINTL from, SIZEL extent,
                              uint32_t mix) {
  // Surfaces are bound before their slots go into the control word. A control fence precedes each
  // copy, and the copies in Move read pixels that the one before has written.
  BindBoth(target, source);
  CPrimaryDmaBuffer* ring = pdev_->commandRing;
  ring->Emit<kPktControl>(kControlFence);
  ring->Emit<kPktControl, kPktDestination, kPktSource, kPktDraw>(
      kOperationCopy | mix << kControlMixShift | SourceSlotOf(source) | target->targetSlot, PackXY16(to.x, to.y),
      PackXY16(from.x, from.y), PackXY16(extent.cx, extent.cy));
}

// The visible part.
void CPointerPlaneDrawn::Draw(CDevSurface* target, POINTL to) {
  // How much of the image lies beyond the screen's left and top edges. With place.x 5 and hot.x 8
  // the image starts at -3 and `visible` at 0, so cut.x is 3 and the first three columns are
  // skipped.
  const POINTL cut = {visible.left - (place.x - hot.x), visible.top - (place.y - hot.y)};
  if (isTranslucent_) return DrawTexture(target, to, cut);
  // AND has to come before XOR. Ones and then zeros leave the screen as it is, zeros and then a
  // colour give that colour, and ones twice invert the screen.
  Copy(target, to, &surface_, Sum(kKept, cut), Extent(visible), kMixAnd);
  Copy(target, to, &surface_, Sum(kAdded, cut), Extent(visible), kMixXor);
}

// The 3D engine blends it over the target.
void CPointerPlaneDrawn::DrawTexture(CDevSurface* target, POINTL to, POINTL cut) {
  constexpr uint32_t kBlendOver = 0xE3, kClippedRectangle = kControlRectangle | kControlClip;
  constexpr uint32_t kLayoutKept = 0xF2FAFFFF, kTextureLayout = 0x32020000;
  CPrimaryDmaBuffer* ring = pdev_->commandRing;
  BindTarget3d(target);
  texture_.block->lastUse = kUnfencedUse;
  // Fences stand before and after the 3D work, since 2D copies touch the same pixels on both
  // sides: Show saves them first, and Move copies the composed result to the screen.
  PutFence3d(ring->Reserve(kFence3dWords), ring->shared);
  ring->Emit<kPktBlend, kPktStageInput, kPktStageOutput, kPktUnitControl + 1>(kBlendOver, 0, kStageTakesTexel,
                                                                              kUnit1Off);
  ring->Emit<kPktUnitControl, kPktUnitAddress, kPktUnitLayout, kPktUnitHeight>(
      kUnit0Texture, texture_.EngineAddress(), (texture_.layout.widthFormat & kLayoutKept) | kTextureLayout,
      texture_.layout.heightDepth);
  const SIZEL extent = Extent(visible);
  // The rectangle below is the whole pointer, also where it leaves the screen, so the clip limits
  // it to the visible part and the texture needs no cutting.
  ring->Emit<kPktClipTopLeft, kPktClipBottomRight, kPktControl>(
      PackXY16(to.x, to.y), PackXY16(to.x + extent.cx, to.y + extent.cy), kClippedRectangle);
  // The recorded mode must match what the engine was last given, because others send it again from
  // here.
  pdev_->shared->controlMode = kClippedRectangle;

  // The extent in pixels can be twice that in texels: a doubled shape of 32 texels is stretched
  // over 64 pixels.
  const RECTL whole = {to.x - cut.x, to.y - cut.y, to.x - cut.x + size.cx, to.y - cut.y + size.cy};
  const uint32_t s1 = FloatBits(texels_.cx, kTextureBits), t1 = FloatBits(texels_.cy, kTextureBits);
  PutTexturedRectangle(ring->Reserve(kTexturedRectangleWords), whole, {{0, 0}, {s1, 0}, {0, t1}});
  ring->Emit<kPktSpacer, kPktUnitControl, kPktUnitControl + 1>(0, kUnit0Off, 0);
  PutFence3d(ring->Reserve(kFence3dWords), ring->shared);
}

// Only computes, without drawing. A pointer that is on the screen must be removed with its old
// `visible`, or the saved pixels would go back to the wrong place.
void CPointerPlaneDrawn::EnginePlanePlace(int32_t x, int32_t y) {
  place = {x, y};
  visible = {x - hot.x, y - hot.y, x - hot.x + size.cx, y - hot.y + size.cy};
  SIZEL screen = {pdev_->width, pdev_->height};
  if (pdev_->transform.active) {
    const CDevSurface& displayed = pdev_->draw2d->displayed;
    screen = {static_cast<LONG>(displayed.width), static_cast<LONG>(displayed.height)};
  }
  // At x 1910 on a screen 1920 wide, a pointer of 32 pixels with its hot spot at 0 keeps 10
  // columns. Wholly outside, it gets an empty rectangle, which Hide and Show take as nothing to
  // draw.
  if (!RectIntersectWith(&visible, {0, 0, screen.cx, screen.cy})) visible = {0, 0, 0, 0};
}

void CPointerPlaneDrawn::Hide(BOOL excluding) {
  if (hidden) return;
  hidden = TRUE;
  if (RectIsEmpty(visible)) return;
  CPointerOperation operation(pdev_, excluding);
  // Relies on `visible` being the same as when kCovered was filled.
  Copy(Screen(pdev_), Corner(visible), &surface_, kCovered, Extent(visible), kMixCopy);
  pdev_->commandRing->MarkedKick();
}

void CPointerPlaneDrawn::Show(BOOL excluding) {
  if (!hidden) return;
  hidden = FALSE;
  if (RectIsEmpty(visible)) return;
  CPointerOperation operation(pdev_, excluding);
  CDevSurface* screen = Screen(pdev_);
  // Saving comes before drawing; otherwise the pointer would be part of its own background and
  // stay behind after Hide.
  Copy(&surface_, kCovered, screen, Corner(visible), Extent(visible), kMixCopy);
  Draw(screen, Corner(visible));
  pdev_->commandRing->MarkedKick();
}

void CPointerPlaneDrawn::Move(int32_t x, int32_t y) {
  if (x == place.x && y == place.y) return;
  // Nothing is on the screen, so the new place is enough; Show saves the pixels there later.
  if (hidden) return EnginePlanePlace(x, y);
  const RECTL old = visible;
  EnginePlanePlace(x, y);
  const RECTL next = visible;
  RECTL both = old;
  RectUnion(&both, next);
  const SIZEL extent = Extent(both);
  // A pointer 32 wide that moves 64 to the right spans 96 and still fits the room. One pixel
  // further, it has to be hidden and shown instead, as it must when either rectangle is empty.
  if (RectIsEmpty(old) || RectIsEmpty(next) || extent.cx > kSide || extent.cy > kSide) {
    CPointerOperation operation(pdev_, FALSE);  // views see it go and come at once
    // Hide needs the rectangle the saved pixels came from, so the old one is put back for a
    // moment.
    visible = old;
    Hide(TRUE);
    visible = next;
    return Show(TRUE);
  }

  // The screen changes once, so that nothing flickers.
  const POINTL oldAt = {kRoom.x + old.left - both.left, old.top - both.top};
  const POINTL nextAt = {kRoom.x + next.left - both.left, next.top - both.top};
  CPointerOperation operation(pdev_, FALSE);
  CDevSurface* screen = Screen(pdev_);
  Copy(&surface_, kRoom, screen, Corner(both), extent, kMixCopy);
  // The old background wipes the old pointer out of the room's copy. Only then may kCovered be
  // overwritten with the new background, which thus holds no trace of the pointer even where the
  // two places overlap.
  Copy(&surface_, oldAt, &surface_, kCovered, Extent(old), kMixCopy);
  Copy(&surface_, kCovered, &surface_, nextAt, Extent(next), kMixCopy);
  Draw(&surface_, nextAt);
  Copy(screen, Corner(both), &surface_, kRoom, extent, kMixCopy);
  pdev_->commandRing->MarkedKick();
}

// ---- Shapes ---------------------------------------------------------------------------------------------------------

BOOL CPointerPlaneDrawn::EnginePlaneSetShape(CPointerState* state, const PointerShape& shape, POINTL at) {
  // On desktops beyond the engine's reach the graphics engine draws the pointer itself.
  if (!surface_.block || pdev_->displayHead->isFlipping || Screen(pdev_)->flags & kDevOversize) return FALSE;
  // Nor where what lies below it has other pixels than its images.
  const uint32_t flags = pdev_->transform.active ? pdev_->transform.flags : 0;
  // MakeDeep works on pixels of 32 bits, so deep and grey pictures need four bytes for each.
  if (flags & kTransformMirrored || (flags & (kTransformDeep | kTransformGrey) && pdev_->bytesPerPixel < 4))
    return FALSE;
  const SURFOBJ* mask = shape.mask;
  RECTL rect = shape.rect;
  // A monochrome mask holds two images, one above the other, so the pointer has half its height:
  // 32 by 64 bits make a pointer of 32 by 32.
  if (!shape.isTranslucent && (!mask || mask->iBitmapFormat != BMF_1BPP ||
                               !RectIntersectWith(&rect, {0, 0, mask->sizlBitmap.cx, mask->sizlBitmap.cy / 2})))
    return FALSE;
  if (shape.colour && !RectIntersectWith(&rect, {0, 0, shape.colour->sizlBitmap.cx, shape.colour->sizlBitmap.cy}))
    return FALSE;
  const LONG factor = state->isDouble ? 2 : 1;
  const SIZEL extent = {factor * (rect.right - rect.left), factor * (rect.bottom - rect.top)};
  // A doubled shape can thus have at most 48 pixels on a side before doubling.
  if (extent.cx > kSide || extent.cy > kSide) return FALSE;
  // The old pointer may still be on the screen during the upload. Hide needs only kCovered, which
  // the upload doesn't touch.
  if (!(shape.isTranslucent ? UploadTexture(shape, rect) : UploadShape(shape, rect, state->isDouble))) return FALSE;
  isTranslucent_ = shape.isTranslucent;

  // The hot spot counts from the cropped rectangle: 10 with a left edge of 2 becomes 8, or 16 when
  // doubled.
  const POINTL newHot = {factor * (shape.hot.x - rect.left), factor * (shape.hot.y - rect.top)};
  // With the same extent and hot spot, the saved pixels stay right. The new image is composed over
  // them in the room and reaches the screen in one copy, so a change of shape doesn't flicker.
  if (state->current == this && !hidden && extent.cx == size.cx && extent.cy == size.cy && newHot.x == hot.x &&
      newHot.y == hot.y) {
    if (RectIsEmpty(visible)) return TRUE;
    CPointerOperation operation(pdev_, FALSE);
    Copy(&surface_, kRoom, &surface_, kCovered, Extent(visible), kMixCopy);
    Draw(&surface_, kRoom);
    Copy(Screen(pdev_), Corner(visible), &surface_, kRoom, Extent(visible), kMixCopy);
    pdev_->commandRing->MarkedKick();
    return TRUE;
  }
  // The old pointer is deselected while `size`, `hot` and `visible` still describe it.
  state->PointerSelectNull();
  size = extent;
  hot = newHot;
  EnginePlanePlace(at.x, at.y);
  state->Select(this);
  return TRUE;
}

BOOL CPointerPlaneDrawn::UploadTexture(const PointerShape& shape, const RECTL& rect) {
  if (!texture_.block || pdev_->bitsPerPixel == 8 || shape.colour->iBitmapFormat != BMF_32BPP) return FALSE;
  texels_ = Extent(rect);
  SURFOBJ target = ObjectOf(&texture_);
  RECTL to = {0, 0, texels_.cx, texels_.cy};
  POINTL from = {rect.left, rect.top};
  SURFOBJ* grey = nullptr;
  if (pdev_->transform.active && pdev_->transform.flags & kTransformGrey) {
    // Grey is made in a copy, so the caller's bitmap stays unchanged. The copy is already cropped,
    // hence the source point of 0, 0 afterwards.
    grey = DibCreate(pdev_, texels_, BMF_32BPP);
    if (!grey || !DdiCallExecute(DdiCopyBits(grey, shape.colour, nullptr, nullptr, &to, &from))) {
      DibDelete(grey);
      return FALSE;
    }
    MakeGrey(grey);
    from = {0, 0};
  }
  SURFOBJ* source = grey ? grey : shape.colour;
  // The engine's copy is tried first, and the graphics engine's takes over when it declines.
  const BOOL done = CopyBitsEngine(&target, source, nullptr, nullptr, &to, &from) ||
                    DdiCallExecute(DdiCopyBits(&target, source, nullptr, nullptr, &to, &from));
  DibDelete(grey);
  return done;
}

BOOL CPointerPlaneDrawn::UploadShape(const PointerShape& shape, const RECTL& rect, BOOL isDouble) {
  // The left half takes the AND image and the right half the XOR image, both in the screen's
  // format.
  SURFOBJ* images = DibCreate(pdev_, {2 * kSide, kSide}, pdev_->bitmapFormat);
  if (!images) return FALSE;
  const int32_t width = rect.right - rect.left, height = rect.bottom - rect.top;
  RECTL colours = {kSide, 0, kSide + width, height};
  POINTL from = {rect.left, rect.top};
  BOOL done = !shape.colour || DdiCallExecute(DdiCopyBits(images, shape.colour, nullptr, shape.xlate, &colours, &from));

  const uint32_t bytes = pdev_->bytesPerPixel;
  const auto at = [&](int32_t x, int32_t y) {
    return static_cast<uint8_t*>(images->pvScan0) + y * images->lDelta + x * bytes;
  };
  const auto isSet = [&](int32_t x, int32_t y) {
    const auto* row = static_cast<const uint8_t*>(shape.mask->pvScan0) + y * shape.mask->lDelta;
    // The leftmost pixel is the highest bit: x of 10 is bit 5 of byte 1.
    return (row[x / 8] >> (7 - x % 8) & 1) != 0;
  };
  const int32_t half = shape.mask->sizlBitmap.cy / 2;
  // From the end, since a doubled image spreads over its own pixels.
  for (int32_t y = height; done && y--;) {
    for (int32_t x = width; x--;) {
      MemFill(at(x, y), isSet(rect.left + x, rect.top + y) ? 0xFF : 0, bytes);
      // Without colours, the lower half of the mask supplies the XOR image.
      if (!shape.colour) MemFill(at(kSide + x, y), isSet(rect.left + x, half + rect.top + y) ? 0xFF : 0, bytes);
    }
  }
  if (isDouble) {
    for (int32_t y = 2 * height; done && y--;) {
      for (int32_t x = 2 * width; x--;) {
        // Pixel 5 reads pixel 2, which is overwritten only later when x comes down to it. A source
        // is never beyond its target, so no second bitmap is needed.
        MemCopyBytes(at(x, y), at(x / 2, y / 2), bytes);
        MemCopyBytes(at(kSide + x, y), at(kSide + x / 2, y / 2), bytes);
      }
    }
  }

  if (done && shape.colour && bytes == sizeof(uint32_t) && pdev_->transform.active &&
      pdev_->transform.flags & (kTransformDeep | kTransformGrey)) {
    const BOOL isGrey = (pdev_->transform.flags & kTransformGrey) != 0;
    // Only the colours are converted. The AND image consists of all ones or all zeros, which must
    // stay so to keep or clear the screen's bits.
    for (int32_t y = 0; y < kSide; ++y)
      for (int32_t x = 0; x < kSide; ++x) MakeDeep(at(kSide + x, y), isGrey);
  }

  SURFOBJ target = ObjectOf(&surface_);
  // The halves lie as far apart as kKept and kAdded, so one copy puts both in place.
  RECTL to = {kKept.x, 0, kAll.cx, kAll.cy};
  POINTL origin = {0, 0};
  done = done && (CopyBitsEngine(&target, images, nullptr, nullptr, &to, &origin) ||
                  DdiCallExecute(DdiCopyBits(&target, images, nullptr, nullptr, &to, &origin)));
  DibDelete(images);
  return done;
}

// ---- Exclusion ------------------------------------------------------------------------------------------------------

namespace {

// A path's bounds with the end of a wide line.
RECTL WholePixels(const RECTFX& bounds) {
  constexpr int32_t kLineEnd = 30;
  // Bounds are in sixteenths of a pixel. A right edge of 160, which is pixel 10, gives (160 + 30)
  // >> 4 = 11, and 162 gives 12. The shift rounds down for negative values too: -8 becomes -1.
  return {bounds.xLeft >> 4, bounds.yTop >> 4, (bounds.xRight + kLineEnd) >> 4, (bounds.yBottom + kLineEnd) >> 4};
}

bool SwCursorOverlapsRect(const CPdev* pdev, const CDevSurface* surface, const RECTL* rect) {
  if (!surface || !rect || !(surface->flags & kDevDisplay)) return false;
  RECTL touched = *rect;
  // From the surface's own coordinates to those of the desktop, in which `visible` is kept.
  // Drawing on the primary surface may then have to follow the transform as well.
  RectOffset(&touched, surface->window.x, surface->window.y);
  if (pdev->transform.active && pdev->transform.flags & kTransformMoves && surface == &pdev->draw2d->primary)
    Transform2dRect(pdev->transform, &touched, nullptr, FALSE);
  const RECTL& pointer = pdev->draw2d->pointer->drawn.visible;
  // Right and bottom edges are exclusive, so a rectangle that ends at 100 doesn't touch a pointer
  // that starts there.
  return touched.left < pointer.right && touched.top < pointer.bottom && touched.right > pointer.left &&
         touched.bottom > pointer.top;
}

void Exclude(CPdev* pdev, bool overlaps) {
  CPointerState* state = pdev->draw2d->pointer;
  // The flag is set only when this call hides the pointer, so SwCursorRestore doesn't bring back
  // one that was hidden for another reason. A second exclusion in the same operation changes
  // nothing.
  if (!overlaps || state->hidden || state->current->hidden) return;
  state->current->Hide(TRUE);
  pdev->context2d.operationFlags |= kPointerHidden;
}

bool IsDrawn(const CPdev* pdev) { return (pdev->context2d.flags & kPointerDrawn) != 0; }

}  // namespace

void SwCursorExclude(CPdev* pdev, const CDevSurface* surface, const RECTL* rect) {
  if (IsDrawn(pdev)) Exclude(pdev, SwCursorOverlapsRect(pdev, surface, rect));
}

void SwCursorExcludePath(CPdev* pdev, const CDevSurface* surface, const RECTFX* bounds) {
  const RECTL rect = WholePixels(*bounds);
  SwCursorExclude(pdev, surface, &rect);
}

void SwCursorExcludeSrcDst(CPdev* pdev, const CDevSurface* target, const CDevSurface* source, const RECTL* targetRect,
                           const RECTL* sourceRect) {
  if (!IsDrawn(pdev)) return;
  // The source counts as well, since reading the screen under the pointer would copy the pointer's
  // image into the target. One call for both hides it once.
  Exclude(pdev, SwCursorOverlapsRect(pdev, target, targetRect) || SwCursorOverlapsRect(pdev, source, sourceRect));
}

void SwCursorExcludeCopy(CPdev* pdev, const CDevSurface* target, const CDevSurface* source, const RECTL* targetRect,
                         const POINTL* sourcePoint) {
  RECTL read = *targetRect;
  // The area read has the target's extent: a target from 100 to 150 with a source point of 20
  // reads 20 to 70.
  RectMoveTo(&read, sourcePoint->x, sourcePoint->y);
  SwCursorExcludeSrcDst(pdev, target, source, targetRect, &read);
}

void SwCursorRestore(CPdev* pdev) {
  if (!(pdev->context2d.operationFlags & kPointerHidden)) return;
  pdev->context2d.operationFlags &= ~kPointerHidden;
  // Show saves the screen anew, so what was just drawn becomes the pointer's background. This has
  // to come after the operation's own drawing.
  pdev->draw2d->pointer->current->Show(TRUE);
}

/*
 * Shows pointer shapes through the registers of the display heads. Calls on the first object of a
 * chain walk along next_, so one Move, Hide, Show or SetShape serves the heads that a device
 * spans. Two heads share a register unit, and unitOwner_, a reference into the adapter, tells
 * which half has it, with 0 for nobody. A move that brings the pointer onto a head without the
 * unit claims it and writes image, format and colours again from the fields. SetShape finds or
 * builds the image in the head's cache, and Show turns it on.
 */
#include "driver/draw2d/pointer/hw_pointer.h"

#include "driver/chip/registers.h"
#include "driver/core/geometry.h"
#include "driver/display/palette.h"
#include "driver/draw2d/pointer/pointer.h"

namespace {

constexpr int32_t kSide = kPointerSize;

// Maps the centre of a pixel, counted in half pixels. With at = 1, from = 2 and to = 4 it gets 3 *
// 4 / 2 = 6 halves, so 3. The product is taken in 64 bits, and `from` must not be 0, which
// PointerSetHeadScale ensures before it sets isScaled.
int32_t Scale(int32_t at, int32_t from, int32_t to) {
  return static_cast<int32_t>((2 * int64_t{at} + 1) * to / from >> 1);
}

}  // namespace

// The lowest bit of `head` picks the unit, so heads 0 and 2 refer to one entry of pointerUnits,
// and 1 and 3 to the other.
CHwPointer::CHwPointer(CAdapter* adapter, PointerKind kind, uint32_t head, CPointerShapeCache* cache)
    : CPointerPlane(kShowsHardware | kShowsMono << kind),
      kind(kind),
      head(head),
      cache(cache),
      adapter_(adapter),
      unitOwner_(adapter->pointerUnits[head & 1]),
      control_(kind == kMonoPointer ? kPointerMono : kPointerColours) {
  place = {-kSide, -kSide};
}

inline void CHwPointer::Write(uint32_t offset, uint32_t value) { RegWrite(adapter_, offset, value); }

// ---- On and off -----------------------------------------------------------------------------------------------------

void CHwPointer::Hide(BOOL) {
  for (CHwPointer* pointer = this; pointer; pointer = pointer->next_) {
    if (pointer->hidden) continue;
    // Set before the write, since Control() drops the mode bits while hidden is set. control_
    // itself keeps them for Show.
    pointer->hidden = TRUE;
    // Nobody has the unit after another device was enabled, and yet it goes on showing the pointer.
    if (!pointer->unitOwner_ || pointer->HasUnit()) Write(PointerControl(pointer->Unit()), pointer->Control());
  }
}

void CHwPointer::Show(BOOL) {
  for (CHwPointer* pointer = this; pointer; pointer = pointer->next_) {
    if (!pointer->hidden) continue;
    pointer->hidden = FALSE;
    // Colours that changed while the pointer was hidden were just marked as not loaded.
    if (!pointer->coloursLoaded_) pointer->HwPointerLoadPalette();
    if (pointer->HasUnit() && pointer->image_) Write(PointerControl(pointer->Unit()), pointer->Control());
  }
}

// Joins the end of the chain for this kind. A second call by the same owner changes nothing and
// succeeds. In an empty chain, *chain is this object by the time hidden is read, so it keeps its
// own value.
BOOL CHwPointer::Attach(CPointerState* state, CHwPointer** chain) {
  if (owner) return owner == state;
  owner = state;
  next_ = nullptr;
  CHwPointer** end = chain;
  while (*end) end = &(*end)->next_;
  *end = this;
  hidden = (*chain)->hidden;  // without an image, nothing shows
  // A head that only changes its configuration goes on with its shape.
  if (state->lost != this) {
    // The next move along the chain fills the gap through TakeShape.
    image_ = nullptr;
    return TRUE;
  }
  place = state->current->place;  // it may have moved meanwhile
  state->Select(this);
  return TRUE;
}

// A current plane is deselected while it is still linked, so that its Hide reaches the rest of the
// chain. The last Hide comes after next_ is cleared and so turns off this head alone.
void CHwPointer::Detach(CPointerState* state, CHwPointer** chain) {
  if (owner != state) return;
  if (state->current == this) {
    state->PointerSelectNull();
    // Select clears `lost`, so this has to follow it.
    state->lost = this;
  }
  CHwPointer** link = chain;
  while (*link != this) link = &(*link)->next_;
  *link = next_;
  next_ = nullptr;
  owner = nullptr;
  Hide(FALSE);
}

// ---- Place ----------------------------------------------------------------------------------------------------------

inline bool CHwPointer::Meets(int32_t x, int32_t y) const {
  // From here on x and y are the image's top left corner. Touching the left or top edge of the
  // rectangle counts: with hot spot 0, width 32 and rect.left 1024, x = 992 already meets it.
  x -= hot.x;
  y -= hot.y;
  return x + size.cx >= rect.left && x < rect.right && y + size.cy >= rect.top && y < rect.bottom;
}

// Where two heads show the pointer, that one keeps the unit on which the hot spot lies.
bool CHwPointer::LeavesUnit(int32_t x, int32_t y) const {
  const CHwPointer* other = partner;
  return other->owner && other->Meets(x, y) && x >= other->rect.left && x < other->rect.right && y >= other->rect.top &&
         y < other->rect.bottom && other->owner->pdev->headIndex == owner->pdev->headIndex;
}

[[gnu::always_inline]] inline void CHwPointer::HwPointerMove(int32_t x, int32_t y) {
  // Kept even when this head shows nothing, for Follow and for a later Attach.
  place = {x, y};
  bool hasUnit = HasUnit();
  if (!hasUnit && Meets(x, y) && !LeavesUnit(x, y)) [[unlikely]] {
    HwPointerClaimUnit();
    // Asked again, because a claim without an image does nothing.
    hasUnit = HasUnit();
  }

  POINTL at = {x - rect.left, y - rect.top};
  if (rotation) [[unlikely]] TurnPoint(&at, {rect.right - rect.left, rect.bottom - rect.top}, rotation);
  if (isScaled) [[unlikely]] {
    // After a quarter turn, x runs along the desktop's height, so the factors for width and height
    // change places.
    const bool isTurned = IsSideways(rotation);
    at = {Scale(at.x, isTurned ? from.cy : from.cx, isTurned ? to.cy : to.cx),
          Scale(at.y, isTurned ? from.cx : from.cy, isTurned ? to.cx : to.cy)};
  }
  // The far edges of the image square, in output pixels. They stay positive while a part of the
  // image hangs over the left or top edge. hot has already been turned and doubled by
  // HwPointerLoadShape.
  const int32_t right = origin.x - hot.x + at.x + kSide, bottom = origin.y - hot.y + at.y + kSide;
  if (!coloursLoaded_) [[unlikely]] {
    HwPointerLoadPalette();
    if (HasUnit() && image_) Write(PointerControl(Unit()), Control());
  }
  // The cuts depend on where the image lies, so a clip can be applied only once the edges are
  // known.
  if (clipPending) [[unlikely]] HwPointerApplyClip(right, bottom);

  constexpr uint32_t kFirst = 1, kPlaces = kPointerPositionMask;
  uint32_t position = 0;
  // The comparison is unsigned: right = 0 or less wraps to a huge number and fails, as does an
  // edge too large for the field. The coordinate then stays 0, where the image ends just before
  // the picture.
  if (right - kFirst < kPlaces) position = right << kPointerXShift;
  if (bottom - kFirst < kPlaces) position |= bottom << kPointerYShift;
  // Before anybody has the unit again, it goes on showing the pointer. See Hide.
  if (hasUnit || (!unitOwner_ && !hidden)) Write(PointerPosition(Unit()), position);
}

void CHwPointer::Move(int32_t x, int32_t y) {
  for (CHwPointer* pointer = this;;) {
    pointer->HwPointerMove(x, y);
    pointer = pointer->next_;
    if (!pointer) [[likely]] return;
    // Done before its own move, since without an image that move could not claim the unit.
    if (!pointer->image_ && image_) [[unlikely]] pointer->TakeShape(*this);
  }
}

void CHwPointer::HwPointerClaimUnit() {
  if (!image_) return;
  // Taken first, because HwPointerLoadPalette writes only for the head that has the unit.
  unitOwner_ = Half();
  const uint32_t unit = Unit();
  // The mode stays off while the image and colours are exchanged; the last write turns it on
  // again, unless the pointer is hidden.
  Write(PointerControl(unit), control_ & ~kPointerMode);
  const uint32_t select = RegRead(adapter_, PointerUnitSelect(unit)) & ~kPointerSecondHalf;
  Write(PointerUnitSelect(unit), Half() == 1 ? select : select | kPointerSecondHalf);
  Write(PointerImageAddress(unit), cache->EngineAddress() + image_->offset);
  Write(PointerImageFormat(unit), cache->isMono ? kMonoPointerFormat : kColourPointerFormat);
  HwPointerLoadPalette();
  Write(PointerControl(unit), Control());
}

void CHwPointer::HwPointerApplyClip(int32_t right, int32_t bottom) {
  if (!image_) return;
  // Stays set while there is a clip, so each move cuts anew. After the clip is removed, one more
  // pass with empty cuts restores the whole image.
  clipPending = isClipped;
  PointerCuts cuts = {};
  if (isClipped) {
    const auto above0 = [](int32_t value) { return value > 0 ? value : 0; };
    // With clip.right = 1000 and right = 1010, the last 10 columns go. Edges inside the clip give
    // negative differences, which become 0.
    cuts = {above0(clip.left - (right - kSide)), above0(clip.top - (bottom - kSide)), above0(right - clip.right),
            above0(bottom - clip.bottom)};
  }
  // An image that is cut away entirely needs no new write when just the amounts differ.
  if (cuts == image_->cuts || (cuts.IsAll() && image_->cuts.IsAll())) return;
  if (PointerImageCut(cache, image_, cuts) && HasUnit())
    Write(PointerImageAddress(Unit()), cache->EngineAddress() + image_->offset);
}

// Runs the last move again with the changed fields. A hidden pointer picks them up at its next
// move.
void CHwPointer::Follow() {
  if (!hidden) Move(place.x, place.y);
}

// ---- Colours --------------------------------------------------------------------------------------------------------

uint32_t CHwPointer::ColourValue(uint32_t colour) const {
  const int32_t red = colour >> 16 & 0xFF, green = colour >> 8 & 0xFF, blue = colour & 0xFF;
  if (hasMatrix_) {
    uint32_t value = 0;
    for (uint32_t channel = 0; channel < 3; ++channel) {
      constexpr int32_t kDarkest = 16, kLightest[] = {235, 240, 240};
      const int32_t(&part)[4] = matrix_[channel];
      // The parts are in 1 / 65536: halves of red 200 and green 100 are 32768 * 300 >> 16 = 150.
      // The limits keep each level within its byte, so that it can't spill into the next channel.
      int32_t level = (part[0] * red + part[1] * green + part[2] * blue + part[3]) >> 16;
      if (level < kDarkest) level = kDarkest;
      if (level > kLightest[channel]) level = kLightest[channel];
      value = value << 8 | level;
    }
    return value;
  }

  // Needs an owner. Detach clears it but leaves the pointer hidden, and HwPointerPaletteChanged
  // doesn't reload hidden ones.
  const CPdev* pdev = owner->pdev;
  // The output looks indexes up as it does the desktop's.
  if (pdev->bitsPerPixel == 8) return PaletteNearestIndex(pdev->palette, colour) * 0x010101;
  const GammaRamp256& ramp = adapter_->shared->pointerRecords[head].gamma;
  if (pdev->transform.active && pdev->transform.flags & kTransformGrey) {
    const uint32_t grey = Luminance10(red, green, blue);
    return (ramp.red[grey] >> 8) << 16 | (ramp.green[grey] >> 8) << 8 | ramp.blue[grey] >> 8;
  }
  return (ramp.red[red] >> 8) << 16 | (ramp.green[green] >> 8) << 8 | ramp.blue[blue] >> 8;
}

void CHwPointer::HwPointerLoadPalette() {
  if (!image_) return;
  // Set even without the unit, since HwPointerClaimUnit loads the colours again anyway.
  coloursLoaded_ = TRUE;
  if (!HasUnit()) return;
  for (uint32_t i = 0; i < image_->colourCount; ++i) {
    // The control register carries the index of the colour that the next write sets.
    Write(PointerControl(Unit()), Control() | i << kPointerIndexShift);
    Write(PointerColour(Unit()), ColourValue(image_->colours[i]));
  }
}

void CHwPointer::SetColorMatrix(CPdev* pdev, const PointerColours* colours) {
  hasMatrix_ = colours != nullptr;
  coloursLoaded_ = FALSE;
  if (colours) {
    constexpr float kUnit = 65536;
    // Kernel code has to save the floating point state before it uses the unit, so the conversions
    // stay in the guard's scope. The source runs by input, matrix_ by output channel; 0.5 becomes
    // 32768.
    CFpuGuard floats(&pdev->fpuArea);
    for (uint32_t channel = 0; channel < 3; ++channel) {
      for (uint32_t input = 0; input < 3; ++input)
        matrix_[channel][input] = static_cast<int32_t>(colours->matrix[3 * input + channel] * kUnit);
      matrix_[channel][3] = static_cast<int32_t>(colours->offset[channel] * kUnit);
    }
  }
  Follow();
}

void CHwPointer::SetControlBit(BOOL on) {
  control_ = on ? control_ | kPointerViewFlag : control_ & ~kPointerViewFlag;
  if (!hidden && HasUnit()) Write(PointerControl(Unit()), Control());
}

void CHwPointer::ReloadPalette() {
  HwPointerLoadPalette();
  // Takes the last colour's index out of the control register again.
  if (HasUnit() && image_) Write(PointerControl(Unit()), Control());
}

// ---- Shapes ---------------------------------------------------------------------------------------------------------

BOOL CHwPointer::SetShape(CPdev* pdev, const PointerShape& shape) {
  // The rest of the chain loads first, so a refusal there leaves this head's image as it is.
  if (next_ && !next_->SetShape(pdev, shape)) return FALSE;
  if (kind == kAlphaPointer && adapter_->shared->pointerRecords[head].flags & kPointerHasNoAlpha) return FALSE;
  if (!cache->block || !HwPointerLoadShape(pdev, shape)) return FALSE;
  ShowImage();
  return TRUE;
}

void CHwPointer::ShowImage() {
  HwPointerLoadPalette();
  if (!HasUnit()) return;
  Write(PointerImageAddress(Unit()), cache->EngineAddress() + image_->offset);
  Write(PointerImageFormat(Unit()), cache->isMono ? kMonoPointerFormat : kColourPointerFormat);
}

// A head that joins the others has the shape at once, unless it needs another form of it.
void CHwPointer::TakeShape(const CHwPointer& from) {
  // Stored pixels are already turned, and colour images depend on the matrix, so a copy would not
  // fit such a head.
  if (!cache->block || hasMatrix_ || rotation != from.rotation) return;
  BOOL isHit;
  PointerImage* image = ShapeCacheLookup(cache, 0, 0, &isHit);
  // These two belong to the slot in this head's own cache and must survive the copy.
  const uint32_t offset = image->offset, staleRows = image->staleRows;
  *image = *from.image_;
  image->offset = offset;
  image->staleRows = staleRows;
  image->keys[0] = image->keys[1] = 0;
  image->cuts = {};
  if (!PointerImageWrite(cache, image)) return;
  image_ = image;
  hot = from.hot;
  size = from.size;
  // The copy counts as uncut until the next move applies this head's own clip.
  clipPending = isClipped;
  ShowImage();
}

BOOL CHwPointer::HwPointerLoadShape(CPdev* pdev, const PointerShape& shape) {
  const SURFOBJ* mask = kind == kAlphaPointer ? nullptr : shape.mask;
  if (kind != kAlphaPointer && (!mask || mask->iBitmapFormat != BMF_1BPP)) return FALSE;
  const SURFOBJ* first = kind == kMonoPointer ? mask : shape.colour;
  const BOOL isDouble = owner->isDouble;
  SIZEL extent = first->sizlBitmap;
  // A monochrome mask holds its AND half above its XOR half, so a 32 x 64 bitmap is a 32 x 32
  // pointer.
  if (kind == kMonoPointer) extent.cy /= 2;
  const LONG limit = isDouble ? kSide / 2 : kSide;
  if (extent.cx <= 0 || extent.cy <= 0 || extent.cx > limit || extent.cy > limit) return FALSE;
  if (mask && (mask->sizlBitmap.cx < extent.cx || mask->sizlBitmap.cy < extent.cy)) return FALSE;

  BOOL isHit;
  const uint32_t key1 = first->iUniq, key2 = mask ? mask->iUniq : key1;
  PointerImage* image = ShapeCacheLookup(cache, key1, key2, &isHit);
  if (!isHit) {
    // The slot to be filled may be the one in use. If loading fails, image_ must not point at its
    // overwritten contents.
    if (image == image_) image_ = nullptr;
    BOOL isLoaded = TRUE;
    if (kind == kMonoPointer) {
      PointerImageFromMask(image, *mask, extent, rotation);
    } else {
      CDevSurface* surface = DevSurfaceOf(shape.colour);
      const SURFOBJ* colour = surface ? DevSurfaceMapForEngine(surface, TRUE) : shape.colour;
      isLoaded = colour && PointerImageFromColours(pdev, image, mask, *colour, extent, shape.xlate,
                                                   {rotation, owner->colourReduction != 0, hasMatrix_});
      if (surface && colour) DevSurfaceUnmapForEngine(surface);
    }
    if (isLoaded && isDouble) HwPointerDoubleImage(image, cache->isMono);
    if (!isLoaded || !PointerImageWrite(cache, image)) return FALSE;
    // Set after the write has succeeded, so that a failed image isn't found under these keys.
    image->keys[0] = key1;
    image->keys[1] = key2;
  }
  image_ = image;
  hot = shape.hot;
  // The turn needs the extent before its sides are swapped, and doubling comes last: a hot spot of
  // {3, 5} becomes {6, 10}.
  TurnPoint(&hot, extent, rotation);
  SwapExtentsForRotation(&extent, rotation);
  size = isDouble ? SIZEL{2 * extent.cx, 2 * extent.cy} : extent;
  if (isDouble) hot = {2 * hot.x, 2 * hot.y};
  return TRUE;
}

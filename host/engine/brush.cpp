/*
 * Turns an application's brush into pixels that the engine can lay over a target, and into the
 * object that drivers ask about. Brush::For looks for a RealBrush that fits the target and has
 * Realize make one if there is none: either a solid pixel value, or a pattern with its translation
 * and a copy in the target's pixels. BrushRow repeats those pixels along a row for the engine's
 * drawing. A driver instead calls BRUSHOBJ_pvGetRbrush, which lets it realize the pattern once and
 * keeps the result with the brush.
 */
#include "host/engine/brush.h"

#include <algorithm>
#include <cstring>

#include "host/engine/engine.h"
#include "host/engine/inside.h"
#include "host/engine/pixels.h"

namespace host {
namespace {

constexpr LONG kPatternSide = 8;

// In the order of Hatch, whose values are the indices.
constexpr uint8_t kHatches[][8] = {
    {0, 0, 0, 0, 0xFF, 0, 0, 0},                       // Horizontal
    {8, 8, 8, 8, 8, 8, 8, 8},                          // Vertical
    {0x80, 0x40, 0x20, 0x10, 0x08, 0x04, 0x02, 0x01},  // FallingDiagonal
    {0x01, 0x02, 0x04, 0x08, 0x10, 0x20, 0x40, 0x80},  // RisingDiagonal
    {8, 8, 8, 8, 0xFF, 8, 8, 8},                       // Cross
    {0x81, 0x42, 0x24, 0x18, 0x18, 0x24, 0x42, 0x81},  // DiagonalCross
};

// The palette is only pointed to and must outlive the picture.
HSURF CreatePicture(SIZEL size, ULONG format, const HPALETTE_* palette) {
  HSURF picture = MakeBitmap(size, format);
  picture->palette = palette;
  return picture;
}

// The missing palette tells Realize to colour this picture with fore_ and back_.
HSURF CreateMono(const uint8_t (&rows)[8]) {
  HSURF picture = CreatePicture({kPatternSide, kPatternSide}, BMF_1BPP, nullptr);
  for (LONG y = 0; y < kPatternSide; ++y) *RowOf(picture->object, y) = rows[y];
  return picture;
}

int32_t Within(int32_t at, int32_t size) {
  // The remainder has the sign of `at`: -3 % 8 is -3, which becomes 5. So patterns also continue
  // to the left of and above their origin.
  int32_t rest = at % size;
  return rest < 0 ? rest + size : rest;
}

}  // namespace

RealBrush::~RealBrush() {
  if (pattern) FreeBitmap(pattern);
}

// ---- Rows -----------------------------------------------------------------------------------------------------------

BrushRow::BrushRow(const BRUSHOBJ* brush, const POINTL* origin, const SURFOBJ& target, uint32_t widest)
    : bytes_(WorkBytes(target.iBitmapFormat)), row_(widest * bytes_) {
  // A brush without a solid colour must be a RealBrush, or the cast is wrong. In the other case
  // the row is filled once, and Read returns it for any position.
  if (brush && brush->iSolidColor == kNoSolidColour) {
    pattern_ = static_cast<const RealBrush*>(brush);
    if (origin) origin_ = *origin;
  } else {
    FillPixels(row_.data(), bytes_, widest, brush ? brush->iSolidColor : 0);
  }
}

// `count` must not exceed `widest`, which sized the row. The result holds until the next call.
const uint8_t* BrushRow::Read(int32_t x, int32_t y, uint32_t count) {
  if (!pattern_) return row_.data();
  uint32_t width = pattern_->width, first = Within(x - origin_.x, width);
  const uint8_t* pixels = pattern_->pixels.data() + Within(y - origin_.y, pattern_->height) * width * bytes_;
  uint8_t* row = row_.data();
  // Once around, and then copies of what is there already.
  uint32_t head = std::min(count, width - first), around = std::min(count, width);
  std::memcpy(row, pixels + first * bytes_, head * bytes_);
  if (around > head) std::memcpy(row + head * bytes_, pixels, (around - head) * bytes_);
  for (uint32_t done = around; done < count;) {
    uint32_t more = std::min(done, count - done);
    std::memcpy(row + done * bytes_, row, more * bytes_);
    done += more;
  }
  return row;
}

// ---- An application's brush -----------------------------------------------------------------------------------------

Brush::Brush(Rgb colour) : colour_(colour & 0xFFFFFF) {}

Brush::Brush(Hatch hatch, Rgb fore, Rgb back) : Brush(kHatches[static_cast<uint8_t>(hatch)], fore, back) {
  // Replaces the value that the delegated constructor has set.
  hatch_ = static_cast<ULONG>(hatch);
}

// The number of hatches is one past the last Hatch, so the driver sees that this pattern is none
// of them.
Brush::Brush(const uint8_t (&rows)[8], Rgb fore, Rgb back)
    : fore_(fore), back_(back), picture_(CreateMono(rows)), hatch_(std::size(kHatches)) {}

Brush::Brush(const SURFOBJ& picture) : hatch_(std::size(kHatches)) {
  picture_ = CreatePicture(picture.sizlBitmap, picture.iBitmapFormat, &PaletteOf(picture));
  // Rounded up to whole bytes: 10 pixels of 1 bit take 2. Rows are copied singly, as the two
  // bitmaps may lie differently in memory.
  uint32_t bytes = (picture.sizlBitmap.cx * BitsPerPixel(picture.iBitmapFormat) + 7) / 8;
  for (LONG y = 0; y < picture.sizlBitmap.cy; ++y) std::memcpy(RowOf(picture_->object, y), RowOf(picture, y), bytes);
}

Brush::~Brush() {
  if (picture_) FreeBitmap(picture_);
}

BRUSHOBJ* Brush::For(SURFOBJ& target) {
  const HPALETTE_* palette = &PaletteOf(target);
  // The serial is compared, not the address, which a later device might have again.
  uint32_t device = target.hdev ? target.hdev->serial : 0;
  auto found = std::find_if(real_.begin(), real_.end(), [&](const Ready& ready) {
    return ready.palette == palette && ready.format == target.iBitmapFormat && ready.device == device;
  });
  if (found == real_.end()) {
    real_.push_back({palette, target.iBitmapFormat, device, Realize(target)});
    found = real_.end() - 1;
  }
  // A brush that was made earlier may now serve another surface of the same kind, so the target is
  // set on each call. The vector may grow, but the RealBrush itself doesn't move, and it belongs
  // to this Brush.
  found->brush->target = &target;
  return found->brush.get();
}

std::unique_ptr<RealBrush> Brush::Realize(const SURFOBJ& target) const {
  auto brush = std::make_unique<RealBrush>();
  brush->device = target.hdev;
  const HPALETTE_& palette = PaletteOf(target);
  if (!picture_) {
    brush->colour = colour_;
    uint32_t pixel = palette.PixelOfRgb(colour_);
    bool isExact = !palette.IsIndexed() || palette.RgbOf(pixel) == colour_;
    bool mayDither = target.hdev && target.hdev->abilities & GCAPS_COLOR_DITHER && target.iBitmapFormat == BMF_8BPP;
    // Dither runs only for a colour the palette lacks, on an 8-bit target whose device can mix. If
    // it succeeds, its pattern goes through the steps below like any other.
    if (isExact || !mayDither || !Dither(*brush, target)) {
      brush->iSolidColor = pixel;
      return brush;
    }
  } else {
    const SURFOBJ& picture = picture_->object;
    brush->pattern = CreatePicture(picture.sizlBitmap, picture.iBitmapFormat, picture_->palette);
    // Size and format are the same, so the whole block can be copied at once.
    std::memcpy(brush->pattern->object.pvBits, picture.pvBits, picture.cjBits);
    brush->translation = picture.iBitmapFormat == BMF_1BPP && !picture_->palette
                             ? Translation::FromMono(palette, back_, fore_)
                             : std::make_unique<Translation>(PaletteOf(picture), palette);
  }
  brush->hatch = hatch_;
  const SURFOBJ& pattern = brush->pattern->object;
  brush->width = pattern.sizlBitmap.cx;
  brush->height = pattern.sizlBitmap.cy;
  // Rows are packed without padding, as BrushRow::Read expects.
  uint32_t rowBytes = brush->width * WorkBytes(target.iBitmapFormat);
  brush->pixels.resize(rowBytes * brush->height);
  SourceRow rows(pattern, target, brush->translation.get());
  for (uint32_t y = 0; y < brush->height; ++y)
    std::memcpy(brush->pixels.data() + y * rowBytes, rows.Read(0, y, brush->width), rowBytes);
  return brush;
}

// A colour that the device's palette lacks is mixed from those that it has, by the driver, which may also be content
// with the nearest one.
bool Brush::Dither(RealBrush& brush, const SURFOBJ& target) const {
  const HPALETTE_& palette = PaletteOf(target);
  HSURF pattern = CreatePicture({kPatternSide, kPatternSide}, BMF_8BPP, &palette);
  auto* pixels = static_cast<ULONG*>(pattern->object.pvBits);
  std::lock_guard guard(target.hdev->lock);
  ULONG answer = target.hdev->driver->DrvDitherColor(target.hdev->dhpdev, DM_DEFAULT, colour_, pixels);
  // DCR_SOLID returns false, and Realize takes the nearest colour. Any answer but these two stops
  // the program.
  if (answer != DCR_DRIVER) {
    FreeBitmap(pattern);
    if (answer != DCR_SOLID) Stop("DrvDitherColor", "has no pattern for a colour");
    return false;
  }
  brush.pattern = pattern;
  // The driver's pixels are already indices into the target's palette.
  brush.translation = std::make_unique<Translation>(palette, palette);
  return true;
}

}  // namespace host

using namespace host;

extern "C" {

// Patterns from pictures give kNoSolidColour; dithered brushes give the colour that was asked for.
ULONG DDICALL BRUSHOBJ_ulGetBrushColor(BRUSHOBJ* pbo) { return static_cast<RealBrush*>(pbo)->colour; }

PVOID DDICALL BRUSHOBJ_pvAllocRbrush(BRUSHOBJ* pbo, ULONG cj) {
  if (Refused()) return nullptr;
  auto* brush = static_cast<RealBrush*>(pbo);
  brush->memory.reset(new uint8_t[cj]);
  // Fresh memory isn't zero, so a driver must fill in what it reads later. The block lives as long
  // as the brush, unless it is replaced or realizing fails.
  std::memset(brush->memory.get(), 0xCD, cj);
  return brush->memory.get();
}

PVOID DDICALL BRUSHOBJ_pvGetRbrush(BRUSHOBJ* pbo) {
  auto* brush = static_cast<RealBrush*>(pbo);
  if (brush->pvRbrush) return brush->pvRbrush;
  // Bitmaps of the engine's own have no driver to ask.
  if (!brush->device || !brush->pattern || !brush->target || !brush->target->dhsurf) return nullptr;
  auto realize = brush->device->driver->DrvRealizeBrush;
  if (!realize) return nullptr;
  SURFOBJ& pattern = brush->pattern->object;
  // During this call the driver gets its block from BRUSHOBJ_pvAllocRbrush, which leaves it in
  // `memory`. On failure the block is freed and pvRbrush stays null, so the next request tries
  // again.
  if (realize(brush, brush->target, &pattern, nullptr, brush->translation.get(), brush->hatch))
    brush->pvRbrush = brush->memory.get();
  else
    brush->memory.reset();
  return brush->pvRbrush;
}

}  // extern "C"

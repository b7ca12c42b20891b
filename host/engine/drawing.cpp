/*
 * Draws on surfaces, giving a call to the driver that hooks it and to the engine's own routines
 * otherwise. The drawing methods of Canvas work out a clip, return true when it is empty, prepare
 * what the entry needs (translation, brushes, rectangles) and pass Draw a function that takes a
 * driver or null. Draw picks the device, locks it and chooses who draws. When the engine has to
 * work on a driver's surface, the driver copies the affected part into memory, and back again if
 * it was the target. Bitmap, Read and Difference make pictures, fetch them from any surface and
 * compare them.
 */
#include "host/engine/drawing.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstdio>
#include <mutex>
#include <optional>

#include "host/engine/inside.h"
#include "host/engine/own.h"
#include "host/engine/pixels.h"

namespace host {
namespace {

// Atomic because calls on different devices are counted under different locks, and CallsGiven
// reads without one.
std::atomic<uint32_t> given[32];  // by the hook's bit
// The hook must be a single bit: 0 would give index 32, past the end. Slant's 0 doesn't get here,
// since Draw finds it in no surface's hooks.
void NoteGiven(ULONG hook) { ++given[std::countr_zero(hook)]; }

using Held = std::unique_ptr<HSURF_, void (*)(HSURF)>;

// A bitmap that stands for a part of a driver's surface, under the same coordinates.
Held Window(const SURFOBJ& surface, const RECTL& part) {
  // The pixels still begin at (0, 0) here. The driver fills them that way, and Shift moves the
  // coordinates afterwards.
  Held bitmap(MakeBitmap({part.right - part.left, part.bottom - part.top}, surface.iBitmapFormat), FreeBitmap);
  SURFOBJ& object = bitmap->object;
  // The driver finds its device through these. dhsurf isn't set, so the window counts as plain
  // memory.
  object.hdev = surface.hdev;
  object.dhpdev = surface.dhpdev;
  return bitmap;
}

void Shift(SURFOBJ& window, const RECTL& part) {
  // For a part {10, 20, 50, 40} the scan start moves to where pixel (-10, -20) would be, so (10,
  // 20) is the first pixel that the bitmap holds. Coordinates left of or above the part then have
  // no memory behind them.
  window.pvScan0 = PixelAt(window, -part.left, -part.top);
  window.sizlBitmap = {part.right, part.bottom};
}

bool CopyByDriver(SURFOBJ& to, SURFOBJ& from, RECTL rectangle, POINTL start) {
  // One of the two must be a driver's surface; the target's device goes first. The caller holds
  // that device's lock.
  HDEV device = to.dhsurf ? to.hdev : from.hdev;
  auto copy = device->driver->DrvCopyBits;
  NoteGiven(HOOK_COPYBITS);
  return copy && copy(&to, &from, nullptr, nullptr, &rectangle, &start);
}

Held ReadPart(SURFOBJ& surface, const RECTL& part) {
  // The part must lie inside of the surface and not be empty. The copy comes back unshifted, and
  // there is no other way to the pixels when the driver refuses.
  Held window = Window(surface, part);
  RECTL all = {0, 0, part.right - part.left, part.bottom - part.top};
  if (!CopyByDriver(window->object, surface, all, {part.left, part.top}))
    Stop("DrvCopyBits", "doesn't copy from a surface");
  return window;
}

// Drivers get no clip and no translation where those would change nothing.
CLIPOBJ* Needed(Clip& clip) { return clip.iDComplexity == DC_TRIVIAL ? nullptr : &clip; }
XLATEOBJ* Needed(Translation& translation) { return translation.flXlate & XO_TRIVIAL ? nullptr : &translation; }

constexpr ROP4 kSourceCopy = 0xCCCC;
// The low byte applies where the mask is set, the high byte where it isn't: 0xCC copies the
// source, 0xAA leaves the target as it is.
constexpr ROP4 kCopyWhereSet = 0xAACC;

}  // namespace

// A total over all devices. For HOOK_COPYBITS it includes the copies that Draw makes for the
// engine.
uint32_t CallsGiven(ULONG hook) { return given[std::countr_zero(hook)]; }

// ---- Bitmaps --------------------------------------------------------------------------------------------------------

Bitmap::Bitmap(LONG width, LONG height, ULONG format, const HPALETTE_* palette)
    : object_(&MakeBitmap({width, height}, format)->object) {
  // Only the pointer is kept, so the palette has to outlive the bitmap.
  object_->hsurf->palette = palette;
}

Bitmap::Bitmap(Display& display, LONG width, LONG height, Keeper keeper) {
  HDEV device = display.Handle();
  HSURF handle = nullptr;
  // The driver may decline by returning null. Then, as with Keeper::Engine or without the entry,
  // the bitmap is made in the engine's memory below.
  if (keeper == Keeper::Driver && device->driver->DrvCreateDeviceBitmap) {
    std::lock_guard guard(device->lock);
    handle = device->driver->DrvCreateDeviceBitmap(device->dhpdev, {width, height}, device->format);
    if (handle) Expect(Lent::Surface, handle, "DrvCreateDeviceBitmap");
  }
  if (!handle) {
    handle = MakeBitmap({width, height}, device->format);
    handle->object.hdev = device;
    handle->object.dhpdev = device->dhpdev;
  }
  object_ = &handle->object;
}

Bitmap::~Bitmap() {
  // dhsurf tells which of the two made the bitmap, so a bitmap from the constructor that takes a
  // SURFOBJ goes back to the driver in the same way.
  if (!IsDrivers()) {
    FreeBitmap(object_->hsurf);
    return;
  }
  HDEV device = object_->hdev;
  std::lock_guard guard(device->lock);
  // The driver goes first: dhsurf is read from the object, which goes with its handle in the next
  // call.
  device->driver->DrvDeleteDeviceBitmap(object_->dhsurf);
  EngDeleteSurface(object_->hsurf);
}

uint32_t Bitmap::Pixel(LONG x, LONG y) const {
  uint8_t pixel[4];
  ReadPixels(*object_, x, y, 1, pixel);
  return LoadPixel(pixel, WorkBytes(object_->iBitmapFormat));
}

std::unique_ptr<Bitmap> Read(SURFOBJ& surface) {
  // The picture takes the surface's palette, so that the copy keeps pixel values instead of
  // matching colours.
  auto picture = std::make_unique<Bitmap>(surface.sizlBitmap.cx, surface.sizlBitmap.cy, surface.iBitmapFormat,
                                          &PaletteOf(surface));
  Canvas(*picture).Copy(Bounds(surface), surface, {0, 0});
  return picture;
}

std::string Difference(const Bitmap& a, const Bitmap& b) {
  // The conversion to SURFOBJ& isn't const; nothing is written through these.
  const SURFOBJ &first = const_cast<Bitmap&>(a), &second = const_cast<Bitmap&>(b);
  if (first.sizlBitmap.cx != second.sizlBitmap.cx || first.sizlBitmap.cy != second.sizlBitmap.cy ||
      first.iBitmapFormat != second.iBitmapFormat)
    return "size or format";
  const uint32_t width = first.sizlBitmap.cx, bytes = width * BitsPerPixel(first.iBitmapFormat) / 8;
  uint32_t count = 0;
  std::string text;
  for (LONG y = 0; y < first.sizlBitmap.cy; ++y) {
    // Whole rows are compared only when they end on a full byte. A row of 13 pixels at 1 bit
    // leaves 3 bits of padding, which may differ without meaning anything, so such rows go pixel
    // by pixel.
    if (width * BitsPerPixel(first.iBitmapFormat) % 8 == 0 &&
        std::memcmp(RowOf(first, y), RowOf(second, y), bytes) == 0)
      continue;
    for (uint32_t x = 0; x < width; ++x) {
      uint32_t one = a.Pixel(x, y), other = b.Pixel(x, y);
      // Equal pixels don't reach the counter. Only the first difference is written out, later ones
      // are just counted.
      if (one == other || ++count > 1) continue;
      char line[100];
      std::snprintf(line, sizeof(line), "(%u, %d): 0x%X and 0x%X", x, y, one, other);
      text = line;
    }
  }
  // Three differences give the first one's text and ", and 2 more"; none gives an empty string.
  return count > 1 ? text + ", and " + std::to_string(count - 1) + " more" : text;
}

// ---- Calls ----------------------------------------------------------------------------------------------------------

void Canvas::SetClip(const std::vector<RECTL>& rectangles) {
  clip_.clear();
  for (const RECTL& r : Region(rectangles)) {
    // The clip stays within the target, as the drawing relies on it to keep to the target's
    // memory.
    RECTL visible = Intersect(r, Bounds(target_));
    if (!IsEmpty(visible)) clip_.push_back(visible);
  }
  // Asks the argument and not clip_: rectangles that all miss the target must leave an empty clip,
  // which draws nothing, while an empty list means the whole target.
  if (rectangles.empty()) clip_ = {Bounds(target_)};
}

// What lies outside of the source isn't drawn either.
Clip Canvas::ClipFor(const RECTL& to, const SURFOBJ* source, POINTL from) const {
  if (!source) return Clip(clip_, to);
  // The source's bounds in the target's coordinates. With a source 100 wide, to.left 10 and from.x
  // 30 they run from -20 to 80, so target pixels from x = 80 on are cut off.
  RECTL filled = Move(Bounds(*source), to.left - from.x, to.top - from.y);
  std::vector<RECTL> region;
  for (const RECTL& r : clip_) region.push_back(Intersect(r, filled));
  return Clip(region, to);
}

// `drawn` must cover every target pixel that the call may touch and `read` every source pixel it
// needs: the copies made here have memory for nothing else. The call is made once at most.
bool Canvas::Draw(ULONG hook, const RECTL& drawn, SURFOBJ* source, const RECTL& read, const Call& call) {
  // Copies from a driver's surface are its own business too.
  bool takesSource = source && source->dhsurf && hook & (HOOK_BITBLT | HOOK_COPYBITS);
  // The surface whose hooks decide. A driver's target comes before a driver's source.
  SURFOBJ* keeper = target_.dhsurf ? &target_ : takesSource ? source : nullptr;
  // Without a keeper the source may still be a driver's, as when stretching to memory. Its device
  // is needed to lock it and to copy from it. With no driver's surface at all, no lock is taken.
  HDEV device = keeper ? keeper->hdev : source && source->dhsurf ? source->hdev : nullptr;
  if (!device) return call(nullptr, target_, source);

  HDEV other = source && source->dhsurf && source->hdev != device ? source->hdev : nullptr;
  std::unique_lock lock(device->lock, std::defer_lock);
  // With one device both locks name the same mutex, which must therefore be recursive. With two,
  // std::lock keeps threads that take them in opposite order from blocking each other.
  std::unique_lock otherLock(other ? other->lock : device->lock, std::defer_lock);
  std::lock(lock, otherLock);

  Held copyOfSource(nullptr, FreeBitmap);
  // Puts a copy in place of the source. It is shifted, so the caller's source coordinates still
  // hold, and it lives until Draw returns, after the call has used it.
  auto copySource = [&] {
    RECTL part = Intersect(read, Bounds(*source));
    copyOfSource = ReadPart(*source, part);
    Shift(copyOfSource->object, part);
    source = &copyOfSource->object;
  };
  if (other) copySource();  // a driver never sees the surfaces of two devices at once
  if (keeper && keeper->hsurf->hooks & hook) {
    NoteGiven(hook);
    return call(device->driver, target_, source);
  }

  // The engine draws on a copy.
  if (source && source->dhsurf) copySource();
  if (!target_.dhsurf) return call(nullptr, target_, source);
  RECTL part = Intersect(drawn, Bounds(target_));
  if (IsEmpty(part)) return true;
  // The target's pixels are needed even for plain drawing: the whole part is written back,
  // including what the clip or the shape leaves out. The lock is held throughout, so nobody
  // changes them in between.
  Held copy = ReadPart(target_, part);
  // Keeps the unshifted description of the same pixels, for the copy back that starts at (0, 0).
  SURFOBJ plain = copy->object;
  Shift(copy->object, part);
  // If the engine's call fails, nothing is written back and the surface stays as it was.
  return call(nullptr, copy->object, source) && CopyByDriver(target_, plain, part, {0, 0});
}

bool Canvas::Blt(const RECTL& to, SURFOBJ* source, POINTL from, Brush* brush, ROP4 rop4, const Mask* mask) {
  Clip clip = ClipFor(to, source, from);
  if (clip.rectangles.empty()) return true;
  std::optional<Translation> translation;
  if (source) translation.emplace(PaletteOf(*source), PaletteOf(target_));
  XLATEOBJ* pxlo = translation ? Needed(*translation) : nullptr;
  // `read` is the target rectangle moved to the source's coordinates; it may reach beyond the
  // source, and Draw cuts it. The copies are there because entries take pointers that aren't
  // const.
  RECTL rectangle = to, read = Move(to, from.x - to.left, from.y - to.top);
  POINTL maskFrom = mask ? mask->from : POINTL{};
  BRUSHOBJ* pbo = brush ? brush->For(target_) : nullptr;
  return Draw(HOOK_BITBLT, to, source, read, [&](Driver* driver, SURFOBJ& target, SURFOBJ* s) {
    auto draw = driver ? driver->DrvBitBlt : own::BitBlt;
    return draw(&target, s, mask ? mask->bits : nullptr, Needed(clip), pxlo, &rectangle, source ? &from : nullptr,
                mask ? &maskFrom : nullptr, pbo, &origin_, rop4) != FALSE;
  });
}

bool Canvas::Copy(const RECTL& to, SURFOBJ& source, POINTL from) {
  Clip clip = ClipFor(to, &source, from);
  if (clip.rectangles.empty()) return true;
  Translation translation(PaletteOf(source), PaletteOf(target_));
  RECTL rectangle = to;
  const RECTL read = Move(to, from.x - to.left, from.y - to.top);
  return Draw(HOOK_COPYBITS, to, &source, read, [&](Driver* driver, SURFOBJ& target, SURFOBJ* s) {
    auto draw = driver ? driver->DrvCopyBits : own::CopyBits;
    return draw(&target, s, Needed(clip), Needed(translation), &rectangle, &from) != FALSE;
  });
}

bool Canvas::Fill(const RECTL& to, Brush& brush, uint32_t rop3) {
  // The same operation goes in both bytes, as there is no mask to choose between them: 0xF0
  // becomes 0xF0F0.
  return Blt(to, nullptr, {0, 0}, &brush, rop3 << 8 | rop3);
}

bool Canvas::Line(POINTL from, POINTL to, Rgb colour, MIX mix) {
  // Right and bottom are exclusive, hence the 1: a line from (10, 5) to (2, 9) has the bounds {2,
  // 5, 11, 10}.
  RECTL bounds = {std::min(from.x, to.x), std::min(from.y, to.y), std::max(from.x, to.x) + 1,
                  std::max(from.y, to.y) + 1};
  Clip clip = ClipFor(bounds, nullptr, {});
  if (clip.rectangles.empty()) return true;
  Ink ink(colour, target_);
  return Draw(HOOK_LINETO, bounds, nullptr, {}, [&](Driver* driver, SURFOBJ& target, SURFOBJ*) {
    auto draw = driver ? driver->DrvLineTo : own::LineTo;
    return draw(&target, Needed(clip), &ink, from.x, from.y, to.x, to.y, &bounds, mix) != FALSE;
  });
}

bool Canvas::Stroke(Path& path, const Pen& pen, MIX mix) {
  constexpr float kMiterLimit = 10;
  // A brush makes a line wide even at width 0; its width is then raised to 1 below.
  const bool isWide = pen.width > 0 || pen.brush;
  LINEATTRS attributes = {};
  attributes.fl =
      (isWide ? LA_GEOMETRIC : 0) | (pen.isDotted ? LA_ALTERNATE : 0) | (pen.dashes.empty() ? 0 : LA_STYLED);
  attributes.iJoin = pen.join;
  attributes.iEndCap = pen.cap;
  attributes.eMiterLimit = kMiterLimit;
  // Width and dashes are unions: geometric lines read the float, cosmetic ones the integer.
  if (isWide) attributes.elWidth.e = std::max(pen.width, 1.0f);
  else attributes.elWidth.l = 1;
  std::vector<FLOAT_LONG> dashes;
  for (float length : pen.dashes) {
    FLOAT_LONG& dash = dashes.emplace_back();
    if (isWide) dash.e = length;
    else dash.l = std::lround(length);
  }
  attributes.cstyle = dashes.size();
  // Taken after the loop, since a growing vector moves its elements.
  attributes.pstyle = dashes.empty() ? nullptr : dashes.data();

  RECTFX exact;
  PATHOBJ_vGetBounds(&path, &exact);
  // How far ink may reach beyond the path. A miter sticks out by up to half the width times the
  // limit; for other joins a full width also covers square caps. At width 4 that is 21 pixels with
  // miters and 5 without.
  const LONG beside = isWide ? LONG(attributes.elWidth.e * (pen.join == JOIN_MITER ? kMiterLimit : 2) / 2) + 1 : 0;
  // The path's bounds are in sixteenths of a pixel. On the right 160 (10.0) gives 11, so pixel 10
  // is inside, and 168 (10.5) gives 12.
  const RECTL bounds = {(exact.xLeft >> 4) - beside, (exact.yTop >> 4) - beside, ((exact.xRight + 30) >> 4) + beside,
                        ((exact.yBottom + 30) >> 4) + beside};
  Clip clip = ClipFor(bounds, nullptr, {});
  if (clip.rectangles.empty()) return true;
  Ink ink(pen.colour, target_);
  BRUSHOBJ* pbo = pen.brush ? pen.brush->For(target_) : &ink;
  return Draw(HOOK_STROKEPATH, bounds, nullptr, {}, [&](Driver* driver, SURFOBJ& target, SURFOBJ*) {
    auto draw = driver ? driver->DrvStrokePath : own::StrokePath;
    return draw(&target, &path, Needed(clip), nullptr, pbo, &origin_, &attributes, mix) != FALSE;
  });
}

bool Canvas::Text(POINTL at, std::u16string_view text, Font& font, const Lettering& look) {
  RealFont& realFont = font.For(target_);
  TextLine line(realFont, text, at, look.longestRun);
  RECTL opaque = look.box.value_or(line.cells), drawn = line.rclBkGround;
  // An empty box is left out, as its corners would stretch the bounds for nothing.
  if (look.ground && !IsEmpty(opaque)) {
    drawn = {std::min(drawn.left, opaque.left), std::min(drawn.top, opaque.top), std::max(drawn.right, opaque.right),
             std::max(drawn.bottom, opaque.bottom)};
  }
  Clip clip = ClipFor(drawn, nullptr, {});
  if (clip.rectangles.empty()) return true;
  // A ground ink is made even when none is wanted; the null rectangle in the call is what says so.
  Ink fore(look.colour, target_), ground(look.ground.value_or(0), target_);
  return Draw(HOOK_TEXTOUT, drawn, nullptr, {}, [&](Driver* driver, SURFOBJ& target, SURFOBJ*) {
    auto draw = driver ? driver->DrvTextOut : own::TextOut;
    return draw(&target, &line, &realFont, Needed(clip), nullptr, look.ground ? &opaque : nullptr, &fore, &ground,
                &origin_, R2_COPYPEN << 8 | R2_COPYPEN) != FALSE;
  });
}

// ---- Calls that change a picture's size or colours ------------------------------------------------------------------

bool Canvas::Stretch(const RECTL& to, SURFOBJ& source, const RECTL& from, ULONG mode, const Mask* mask) {
  // These are the operations that the other overload takes for a plain copy, so this leads to
  // DrvStretchBlt.
  return Stretch(to, source, from, mode, nullptr, mask ? kCopyWhereSet : kSourceCopy, mask);
}

bool Canvas::Stretch(const RECTL& to, SURFOBJ& source, const RECTL& from, ULONG mode, Brush* brush, ROP4 rop4,
                     const Mask* mask) {
  // The source can't be clipped as in Blt: cutting `from` would change the scale.
  if (IsEmpty(from) || !Contains(Bounds(source), from)) return false;
  // Clip and bounds need ordered corners, but the entry gets `to` as it came, since swapped
  // corners mirror the picture.
  Clip clip = ClipFor(Ordered(to), nullptr, {});
  if (clip.rectangles.empty()) return true;
  Translation translation(PaletteOf(source), PaletteOf(target_));
  RECTL toRectangle = to, fromRectangle = from;
  POINTL maskFrom = mask ? mask->from : POINTL{};
  BRUSHOBJ* pbo = brush ? brush->For(target_) : nullptr;
  // What counts as plain depends on the mask: 0xCCCC with a mask goes to the ROP entry. A plain
  // copy ignores the brush.
  const bool isCopy = rop4 == (mask ? kCopyWhereSet : kSourceCopy);
  const ULONG hook = isCopy ? HOOK_STRETCHBLT : HOOK_STRETCHBLTROP;
  return Draw(hook, Ordered(to), &source, from, [&](Driver* driver, SURFOBJ& target, SURFOBJ* s) {
    SURFOBJ* bits = mask ? mask->bits : nullptr;
    POINTL* bitsFrom = mask ? &maskFrom : nullptr;
    if (isCopy) {
      auto draw = driver ? driver->DrvStretchBlt : own::StretchBlt;
      return draw(&target, s, bits, Needed(clip), Needed(translation), nullptr, &origin_, &toRectangle, &fromRectangle,
                  bitsFrom, mode) != FALSE;
    }
    auto draw = driver ? driver->DrvStretchBltROP : own::StretchBltROP;
    return draw(&target, s, bits, Needed(clip), Needed(translation), nullptr, &origin_, &toRectangle, &fromRectangle,
                bitsFrom, mode, pbo, rop4) != FALSE;
  });
}

bool Canvas::CopyWithout(ULONG sourcePixel, const RECTL& to, SURFOBJ& source, const RECTL& from) {
  if (IsEmpty(from) || !Contains(Bounds(source), from)) return false;
  Clip clip = ClipFor(to, nullptr, {});
  if (clip.rectangles.empty()) return true;
  Translation translation(PaletteOf(source), PaletteOf(target_));
  RECTL toRectangle = to, fromRectangle = from;
  // sourcePixel is a value in the source's format, compared before any translation.
  return Draw(HOOK_TRANSPARENTBLT, to, &source, from, [&](Driver* driver, SURFOBJ& target, SURFOBJ* s) {
    auto draw = driver ? driver->DrvTransparentBlt : own::TransparentBlt;
    return draw(&target, s, Needed(clip), Needed(translation), &toRectangle, &fromRectangle, sourcePixel, 0) != FALSE;
  });
}

bool Canvas::Blend(const RECTL& to, SURFOBJ& source, const RECTL& from, BLENDFUNCTION how) {
  if (IsEmpty(from) || !Contains(Bounds(source), from)) return false;
  Clip clip = ClipFor(to, nullptr, {});
  if (clip.rectangles.empty()) return true;
  Translation translation(PaletteOf(source), PaletteOf(target_));
  RECTL toRectangle = to, fromRectangle = from;
  BLENDOBJ blend = {how};
  // Blending needs the pixels already there; when the engine blends on a driver's surface, Draw's
  // copy of the target supplies them.
  return Draw(HOOK_ALPHABLEND, to, &source, from, [&](Driver* driver, SURFOBJ& target, SURFOBJ* s) {
    auto draw = driver ? driver->DrvAlphaBlend : own::AlphaBlend;
    return draw(&target, s, Needed(clip), Needed(translation), &toRectangle, &fromRectangle, &blend) != FALSE;
  });
}

// No entry takes these yet: the engine draws them.
bool Canvas::Slant(const POINTFIX (&corners)[3], SURFOBJ& source, const RECTL& from, const Mask* mask) {
  if (IsEmpty(from) || !Contains(Bounds(source), from)) return false;
  // The fourth corner completes the parallelogram: (0, 0), (160, 0) and (0, 80) give (160, 80), in
  // sixteenths of a pixel.
  const LONG x = corners[1].x + corners[2].x - corners[0].x, y = corners[1].y + corners[2].y - corners[0].y;
  const auto [left, right] = std::minmax({x, corners[0].x, corners[1].x, corners[2].x});
  const auto [top, bottom] = std::minmax({y, corners[0].y, corners[1].y, corners[2].y});
  // Shifting rounds down for negative corners too, and the 1 makes right and bottom exclusive: the
  // corners above give {0, 0, 11, 6}.
  const RECTL drawn = {left >> 4, top >> 4, (right >> 4) + 1, (bottom >> 4) + 1};
  Clip clip = ClipFor(drawn, nullptr, {});
  if (clip.rectangles.empty()) return true;
  Translation translation(PaletteOf(source), PaletteOf(target_));
  RECTL fromRectangle = from;
  POINTL maskFrom = mask ? mask->from : POINTL{};
  POINTFIX three[] = {corners[0], corners[1], corners[2]};
  // Hook 0 matches no surface's hooks, so Draw copies the drivers' surfaces and leaves the drawing
  // to the engine.
  return Draw(0, drawn, &source, from, [&](Driver*, SURFOBJ& target, SURFOBJ* s) {
    return own::PlgBlt(&target, s, mask ? mask->bits : nullptr, Needed(clip), Needed(translation), nullptr, &origin_,
                       three, &fromRectangle, mask ? &maskFrom : nullptr, COLORONCOLOR) != FALSE;
  });
}

bool Canvas::Gradient(std::vector<TRIVERTEX> corners, std::vector<ULONG> mesh, ULONG mode) {
  if (corners.empty()) return true;
  // No 1 is added as in Line, because gradients leave out their right and bottom edges.
  RECTL extents = {corners[0].x, corners[0].y, corners[0].x, corners[0].y};
  for (const TRIVERTEX& corner : corners) {
    extents = {std::min(extents.left, corner.x), std::min(extents.top, corner.y), std::max(extents.right, corner.x),
               std::max(extents.bottom, corner.y)};
  }
  Clip clip = ClipFor(extents, nullptr, {});
  if (clip.rectangles.empty()) return true;
  // Corners carry colours and no pixels, so the translation starts from the usual 32-bit format.
  Translation translation(UsualPalette(BMF_32BPP), PaletteOf(target_));
  // The mesh is a flat list of indices, and an incomplete group at its end is dropped: 7 numbers
  // make 2 triangles.
  const ULONG count = mesh.size() / (mode == GRADIENT_FILL_TRIANGLE ? 3 : 2);
  return Draw(HOOK_GRADIENTFILL, extents, nullptr, {}, [&](Driver* driver, SURFOBJ& target, SURFOBJ*) {
    auto draw = driver ? driver->DrvGradientFill : own::GradientFill;
    return draw(&target, Needed(clip), Needed(translation), corners.data(), corners.size(), mesh.data(), count,
                &extents, &origin_, mode) != FALSE;
  });
}

}  // namespace host

/*
 * Draws a random sequence of calls on the driver's surfaces and repeats each on bitmaps that the
 * engine keeps, so that both have to look alike at the end. The constructor makes the pairs, the
 * desktop first, and gives both sides of each the same ground. Draw replaces a bitmap now and then
 * and runs Call, which makes all its random choices before Both carries out the drawing on either
 * side. Difference then reads the surfaces back and names the first that deviates. The choices
 * share one generator, so one more draw from it changes all that follows.
 */
#include "tests/session/artist.h"

#include <gtest/gtest.h>

// Has a generator of its own, so the palettes depend on the seed alone and take nothing from the
// sequence of the drawings.
static std::vector<host::Rgb> Colours(size_t count, uint32_t seed) {
  std::mt19937 random(seed);
  std::vector<host::Rgb> colours(count);
  for (host::Rgb& colour : colours) colour = random() & 0xFFFFFF;
  return colours;
}

// The indexed bitmaps take the addresses of the palettes, so the palettes have to stay in front of
// them in the class, whose order decides what is made first.
Artist::Artist(host::Display& display, uint32_t seed)
    : display_(display),
      random_(seed),
      colours_(PAL_INDEXED, Colours(200, seed), 0, 0, 0),
      fewColours_(PAL_INDEXED, Colours(16, seed + 1), 0, 0, 0),
      noise_(display, 90, 70, host::Keeper::Engine),
      deepNoise_(90, 70, BMF_32BPP),
      indexes_(90, 70, BMF_8BPP, &colours_),
      nibbles_(90, 70, BMF_4BPP, &fewColours_),
      mask_(128, 100, BMF_1BPP),
      font_({.height = 15}) {
  for (host::Bitmap* each : {&noise_, &deepNoise_, &indexes_, &nibbles_, &mask_})
    for (ULONG i = 0; i < (*each)->cjBits; ++i) each->Bytes()[i] = static_cast<uint8_t>(random_());
  const SIZEL size = display.Surface()->sizlBitmap;
  // The desktop has to be pair 0, as the other methods rely on that index. It owns no bitmap, only
  // a pointer to the display's surface.
  pairs_.push_back(
      {nullptr, std::make_unique<host::Bitmap>(display, size.cx, size.cy, host::Keeper::Engine), display.Surface()});
  Add(9, 8);
  Add(256, 17);
  Add(100, 90);
  Add(33, 71);
  // The comparison also covers pixels that no call ever touches, so both sides need the same
  // ground. The colour is chosen outside the drawing, which runs twice.
  for (Pair& pair : pairs_) {
    host::Brush ground(AnyColour());
    Both(pair, [&](host::Canvas& canvas, bool) {
      return canvas.Fill({0, 0, pair.surface->sizlBitmap.cx, pair.surface->sizlBitmap.cy}, ground);
    });
  }
}

// The pointer to the surface stays good when the pair moves into the vector, because the
// unique_ptr hands over the same bitmap.
void Artist::Add(LONG width, LONG height) {
  Pair pair = {std::make_unique<host::Bitmap>(display_, width, height),
               std::make_unique<host::Bitmap>(display_, width, height, host::Keeper::Engine), nullptr};
  pair.surface = pair.bitmap->Object();
  pairs_.push_back(std::move(pair));
}

// Draws on the plain bitmap first and then on the driver's surface, each with a new canvas, so no
// clip or origin is carried over. The drawing must not ask for random numbers, or the two sides
// would differ.
template <class Drawing>
void Artist::Both(Pair& target, Drawing drawing) {
  for (const bool isPlain : {false, true}) {
    host::Canvas canvas(isPlain ? *target.plain->Object() : *target.surface);
    EXPECT_TRUE(drawing(canvas, isPlain));
  }
}

// Never empty and never beyond the surface. On a width of 9 the last x is 8, which leaves Below(1)
// = 0 and thus a right edge of 9; Below never gets a 0 to divide by.
RECTL Artist::AnyRect(const SURFOBJ& surface) {
  const LONG x = Below(surface.sizlBitmap.cx), y = Below(surface.sizlBitmap.cy);
  return {x, y, x + 1 + Below(surface.sizlBitmap.cx - x), y + 1 + Below(surface.sizlBitmap.cy - y)};
}

// One time in three a kept brush is given out, made on first use by a call of the method to
// itself. That call may return another kept brush, so two places can share one.
std::shared_ptr<host::Brush> Artist::AnyBrush() {
  if (std::shared_ptr<host::Brush>& kept = brushes_[random_() % std::size(brushes_)]; random_() % 3 == 0) {
    if (!kept) kept = AnyBrush();
    return kept;
  }
  const uint32_t kind = random_() % 5;
  if (kind == 0)
    return std::make_shared<host::Brush>(static_cast<host::Hatch>(random_() % 6), AnyColour(), AnyColour());
  if (kind > 1) return std::make_shared<host::Brush>(AnyColour());
  const LONG side = random_() % 4 ? 8 : 5;
  host::Bitmap pattern(display_, side, side, host::Keeper::Engine);
  for (ULONG i = 0; i < pattern->cjBits; ++i) pattern.Bytes()[i] = static_cast<uint8_t>(random_());
  return std::make_shared<host::Brush>(pattern);
}

void Artist::Call() {
  // An index of 1 leaves out the desktop. A disabled desktop is still a target, since its plain
  // bitmap has to follow the drawings, but never a source.
  const LONG firstTarget = isScreenTaken, firstSource = isScreenTaken || !hasDesktop_;
  Pair& target = pairs_[firstTarget + Below(static_cast<LONG>(pairs_.size()) - firstTarget)];
  Pair& source = pairs_[firstSource + Below(static_cast<LONG>(pairs_.size()) - firstSource)];
  const RECTL to = AnyRect(*target.surface), from = AnyRect(*source.surface);
  std::vector<RECTL> clip(random_() % 3 ? 0 : random_() % 60);
  for (RECTL& part : clip) part = AnyRect(*target.surface);
  const POINTL origin = {Below(40) - 20, Below(40) - 20};
  const std::shared_ptr<host::Brush> brush = AnyBrush();
  const host::Rgb colour = AnyColour();
  // Kinds 0 to 4 have no case below and become the fill of the default.
  const uint32_t kind = random_() % 27, rop = random_() % 256, rop2 = random_() % 256, mix = random_() % 16 + 1;
  const POINTL start = {from.left, from.top}, end = {Below(300) - 50, Below(200) - 50};
  const LONG width = std::min(to.right - to.left, from.right - from.left),
             height = std::min(to.bottom - to.top, from.bottom - from.top);
  const RECTL copy = {to.left, to.top, to.left + width, to.top + height};

  // Asked of the plain bitmap, because a look at the driver's surface would let the board catch
  // up.
  const ULONG key = source.plain->Pixel(start.x, start.y);

  host::Path path;
  path.MoveTo({16 * end.x + Below(2), 16 * end.y});
  path.LineTo({host::Pixel(to.left, to.top), host::Pixel(from.right, from.bottom), host::Pixel(to.right, from.top)});
  if (rop & 1) path.Close();
  host::Pen pen(colour);
  pen.width = rop2 % 12 / 2.0f;
  pen.isDotted = pen.width == 0;
  pen.join = rop % (JOIN_MITER + 1);
  pen.cap = rop2 % (ENDCAP_BUTT + 1);
  if (rop & 4) pen.brush = brush.get();
  const POINTFIX corners[] = {{16 * to.left, 16 * to.bottom - LONG(rop)},
                              {16 * to.right + LONG(rop2), 16 * to.top},
                              {16 * end.x, 16 * end.y}};

  Both(target, [&](host::Canvas& canvas, bool isPlain) {
    canvas.SetClip(clip);
    canvas.SetOrigin(origin);
    SURFOBJ& pixels = isPlain ? *source.plain->Object() : *source.surface;
    // The start is 0 to 15 even for a negative origin: -20 & 15 is 12. So the mask of 128 x 100
    // covers the 100 x 80 pixels of case 15, which reach 115 x 95 at most.
    const host::Canvas::Mask mask = {mask_.Object(), {origin.x & 15, origin.y & 15}};
    switch (kind) {
      // Bits of the code that differ only in the source lie two apart. Copying the upper of each
      // two down makes them equal: 0x48 becomes 0x48 | 0x12 = 0x5A.
      default: return canvas.Fill(to, *brush, (rop & 0xCC) | (rop & 0xCC) >> 2);  // without a source
      case 8: return canvas.Fill(to, *brush, 0);
      case 9:
      case 10:
      case 11:
      case 12: return canvas.Copy(copy, pixels, start);
      case 13: {
        host::Bitmap* const pictures[] = {&noise_, &deepNoise_, &indexes_, &nibbles_};
        return canvas.Copy({0, 0, std::min(80L, long(to.right)), std::min(60L, long(to.bottom))}, *pictures[rop % 4],
                           {LONG(rop2 % 10), LONG(rop2 / 16 % 10)});
      }
      case 14: return canvas.Blt(copy, &pixels, start, brush.get(), rop | rop << 8);
      case 15:
        return canvas.Blt(
            {copy.left, copy.top, std::min(copy.right, copy.left + 100), std::min(copy.bottom, copy.top + 80)}, &pixels,
            start, brush.get(), rop | rop2 << 8, &mask);
      case 16: return canvas.Line({to.left, to.top}, end, colour, mix);
      case 17: return canvas.Text({to.left, to.top}, u"Quick fox 12", font_, {.colour = colour});
      case 18: return canvas.Stretch(to, pixels, from);
      case 19:
        if (rop & 1) return canvas.CopyWithout(0, to, pixels, from);
        return canvas.CopyWithout(key, copy, pixels, {start.x, start.y, start.x + width, start.y + height});
      case 20:
      case 21: return canvas.Stroke(path, colour, mix);
      // The rest is the graphics engine's alone.
      case 24: return canvas.Stroke(path, pen, mix);
      case 25: return canvas.Slant(corners, pixels, from);
      case 26:
        return canvas.Gradient({{to.left, end.y, 0xFF00, 0, 0, 0},
                                {to.right, to.top, 0, 0xFF00, 0, 0},
                                {end.x, to.bottom, 0, 0, 0xFF00, 0}},
                               {0, 1, 2}, GRADIENT_FILL_TRIANGLE);
      // Opaque pictures and single colours come out alike to the last bit, whoever draws them.
      case 6:
      case 7:
      case 22: {
        // A blend never reads from its own target; it takes the noise instead.
        SURFOBJ& picture = rop & 1 || &source == &target ? *noise_.Object() : pixels;
        const RECTL whole = {0, 0, std::min(to.right, picture.sizlBitmap.cx),
                             std::min(to.bottom, picture.sizlBitmap.cy)};
        return canvas.Blend({to.left, to.top, to.left + whole.right, to.top + whole.bottom}, picture, whole,
                            {AC_SRC_OVER, 0, 255, 0});
      }
      case 5:
      case 23: {
        const auto channel = [&](uint32_t bit) { return static_cast<USHORT>(rop >> bit & 1 ? 0xFF00 : 0); };
        const USHORT red = channel(0), green = channel(1), blue = channel(2);
        return canvas.Gradient({{to.left, to.top, red, green, blue, 0}, {to.right, to.bottom, red, green, blue, 0}},
                               {0, 1}, rop & 8 ? GRADIENT_FILL_RECT_H : GRADIENT_FILL_RECT_V);
      }
    }
  });
}

void Artist::Draw(uint32_t calls) {
  for (uint32_t i = 0; i < calls; ++i) {
    // Bitmaps go while the board still draws on them, and others take their memory.
    if (i % 16 == 15) {
      // Begins at 1, so the desktop is never removed. One pair goes and one comes, so their number
      // stays.
      const size_t gone = 1 + Below(static_cast<LONG>(pairs_.size() - 1));
      pairs_.erase(pairs_.begin() + static_cast<std::ptrdiff_t>(gone));
      Add(9 + Below(200), 8 + Below(100));
      Pair& pair = pairs_.back();
      const host::Rgb colour = AnyColour();
      Both(pair, [&](host::Canvas& canvas, bool) {
        host::Brush ground(colour);
        return canvas.Fill({0, 0, pair.surface->sizlBitmap.cx, pair.surface->sizlBitmap.cy}, ground);
      });
    }
    Call();
  }
}

// The plain desktop goes on changing while the real one loses the drawings, so Repaint has to
// follow before the desktop is compared.
void Artist::DrawDisabled(uint32_t calls) {
  hasDesktop_ = false;
  Draw(calls);
  hasDesktop_ = true;
}

void Artist::Repaint() {
  const SIZEL size = pairs_[0].plain->Object()->sizlBitmap;
  EXPECT_TRUE(host::Canvas(*pairs_[0].surface).Copy({0, 0, size.cx, size.cy}, *pairs_[0].plain, {0, 0}));
}

std::string Artist::Difference() {
  for (size_t i = isScreenTaken; i < pairs_.size(); ++i) {
    const auto found = host::Read(*pairs_[i].surface);
    // Clears bytes 3, 7, 11 and so on in both pictures. In the plain one this is lasting, as it is
    // no copy.
    for (host::Bitmap* bitmap : {found.get(), pairs_[i].plain.get()})
      for (ULONG at = 3; !hasFourthBytes && (*bitmap)->iBitmapFormat == BMF_32BPP && at < (*bitmap)->cjBits; at += 4)
        bitmap->Bytes()[at] = 0;
    const std::string difference = host::Difference(*found, *pairs_[i].plain);
    if (!difference.empty()) return (i ? "bitmap " + std::to_string(i) : "desktop") + ": " + difference;
  }
  return "";
}

uint32_t Artist::BitmapsOfDriver() const {
  uint32_t count = 0;
  for (const Pair& pair : pairs_) count += pair.bitmap && pair.bitmap->IsDrivers();
  return count;
}

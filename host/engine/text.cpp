// Letters: the parts of all glyphs of a string together, and then the colour through them.
#include <cmath>
#include <optional>

#include "host/engine/clip.h"
#include "host/engine/colours.h"
#include "host/engine/fonts.h"
#include "host/engine/inside.h"
#include "host/engine/own.h"
#include "host/engine/pixels.h"

namespace host {
namespace {

// Both bytes hold 0xF0, the operation whose result is the brush alone, so the fill needs neither
// source nor mask.
constexpr ROP4 kPatternCopy = 0xF0F0;
constexpr uint32_t kCovered = 15;

// How much of each pixel a string's glyphs cover, up to kCovered. Where two of them meet, neither takes away from the
// other.
class Coverage {
 public:
  // The map starts with zeros, and width_ has to be declared before values_, whose size is
  // computed from it.
  explicit Coverage(const RECTL& area)
      : area_(area), width_(area.right - area.left), values_(width_ * (area.bottom - area.top)) {}

  // Clips the glyph to the area first, so that neither index below leaves its buffer; a glyph
  // wholly outside adds nothing.
  void Add(const GLYPHBITS& glyph, LONG x, LONG y, bool isSmooth) {
    x += glyph.ptlOrigin.x, y += glyph.ptlOrigin.y;
    const RECTL part = Intersect(area_, {x, y, x + glyph.sizlBitmap.cx, y + glyph.sizlBitmap.cy});
    if (IsEmpty(part)) return;
    // Rows fill whole bytes, with two pixels in each byte of a smooth glyph and eight otherwise: 5
    // pixels take 3 bytes or 1.
    const uint32_t pitch = isSmooth ? (glyph.sizlBitmap.cx + 1) / 2 : (glyph.sizlBitmap.cx + 7) / 8;
    for (LONG row = part.top; row < part.bottom; ++row) {
      const uint8_t* bits = glyph.aj + (row - y) * pitch;
      uint8_t* to = At(part.left, row);
      // i counts columns of the glyph, so it starts above 0 when the left edge is cut off. The
      // first pixel is in the high bits of a byte. Or-ing keeps the sum within four bits: 5 and 6
      // give 7.
      for (uint32_t i = part.left - x; i < uint32_t(part.right - x); ++i, ++to)
        *to |= isSmooth ? bits[i / 2] >> (i & 1 ? 0 : 4) & 15 : bits[i / 8] << i % 8 & 0x80 ? kCovered : 0;
    }
  }
  uint8_t* At(LONG x, LONG y) { return &values_[(y - area_.top) * width_ + x - area_.left]; }

 private:
  RECTL area_;
  uint32_t width_;
  std::vector<uint8_t> values_;
};

// Mixes a colour into pixels as light mixes.
class Blender {
 public:
  Blender(const HPALETTE_& palette, uint32_t colour) {
    for (uint32_t i = 0; i < 3; ++i) {
      const Channel& channel = palette.channels[i];
      channels_[i] = {channel.shift, (1u << channel.bits) - 1, 0};
      channels_[i].light = Light(channels_[i], colour);
    }
  }
  // Mixes in linear light and then goes back to pixel values. With a textGamma of 2, white over
  // black at 8 of 15 gives the root of 0.533, which is 0.73 or 186 of 255, where mixing the values
  // themselves would give 136.
  uint32_t operator()(uint32_t pixel, uint32_t covered) const {
    const double part = double(covered) / kCovered;
    uint32_t result = 0;
    for (const Part& channel : channels_) {
      const double old = Light(channel, pixel), light = old + (channel.light - old) * part;
      const double value = textGamma == 2 ? std::sqrt(light) : std::pow(light, 1 / textGamma);
      // The cast cuts off the fraction, so adding a half rounds to the nearest value.
      result |= uint32_t(value * channel.most + 0.5) << channel.shift;
    }
    return result;
  }

 private:
  struct Part {
    uint32_t shift, most;
    double light;  // of the colour
  };
  static double Light(const Part& channel, uint32_t pixel) {
    const double value = double(pixel >> channel.shift & channel.most) / channel.most;
    return textGamma == 2 ? value * value : std::pow(value, textGamma);
  }
  Part channels_[3];
};

}  // namespace

BOOL DDICALL own::TextOut(SURFOBJ* target, STROBJ* string, FONTOBJ* font, CLIPOBJ* clip, RECTL* extra, RECTL* opaque,
                          BRUSHOBJ* fore, BRUSHOBJ* back, POINTL* origin, MIX) {
  if (extra) Stop("EngTextOut", "is given rectangles that nobody asked for");
  // The background comes before the glyphs, which lie on it, and before the return below, so it is
  // filled even when the string covers nothing.
  if (opaque) BitBlt(target, nullptr, nullptr, clip, nullptr, opaque, nullptr, nullptr, back, origin, kPatternCopy);

  const RECTL area = Intersect(string->rclBkGround, Bounds(*target));
  if (IsEmpty(area)) return TRUE;
  const bool isSmooth = font->flFontType & FO_GRAY16;
  Coverage coverage(area);
  // Drivers may have moved the glyphs of a copy.
  const GLYPHPOS* glyphs = string->pgp ? string->pgp : static_cast<TextLine*>(string)->glyphs.data();
  for (ULONG i = 0; i < string->cGlyphs; ++i) {
    // With a fixed advance only the first position is read: from x = 10 and an advance of 8, the
    // third glyph is at 26.
    const POINTL at = string->ulCharInc ? POINTL{glyphs[0].ptl.x + LONG(i * string->ulCharInc), glyphs[0].ptl.y}
                                        : glyphs[i].ptl;
    coverage.Add(*glyphs[i].pgdf->pgb, at.x, at.y, isSmooth);
  }

  const uint32_t bytes = WorkBytes(target->iBitmapFormat), colour = fore->iSolidColor;
  // Glyphs that aren't smooth give only 0 or kCovered, so the loop below doesn't get to the empty
  // blender.
  std::optional<Blender> blend;
  if (isSmooth) blend.emplace(PaletteOf(*target), colour);
  TargetRow row(*target);
  ForClip(clip, area, [&](const RECTL& part) {
    const uint32_t width = part.right - part.left;
    for (LONG y = part.top; y < part.bottom; ++y) {
      const uint8_t* covered = coverage.At(part.left, y);
      uint8_t* pixels = row.Open(part.left, y, width);
      for (uint32_t x = 0; x < width; ++x) {
        uint8_t* pixel = pixels + x * bytes;
        // Full coverage needs no look at the old pixel, and pixels without coverage stay
        // untouched.
        if (covered[x] == kCovered) StorePixel(pixel, bytes, colour);
        else if (covered[x]) StorePixel(pixel, bytes, (*blend)(LoadPixel(pixel, bytes), covered[x]));
      }
      row.Close();
    }
  });
  return TRUE;
}

}  // namespace host

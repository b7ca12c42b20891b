// Pictures that shine through, and colours that run into each other.
#include <array>

#include "host/engine/colours.h"
#include "host/engine/own.h"
#include "host/engine/rows.h"
#include "host/engine/stretched.h"

namespace host {
namespace {

constexpr uint32_t kOne = 1023;

// Pixels whose channels are blended one by one. What a 32-bit pixel has beside its colours is blended like them.
class Blender {
 public:
  // The fourth channel takes the bits that no colour mask covers, and only in 32-bit pixels
  // without a colour table. Elsewhere its mask is 0.
  Blender(const SURFOBJ& target, uint32_t constant)
      : palette_(PaletteOf(target)),
        channels_{palette_.channels[0], palette_.channels[1], palette_.channels[2],
                  Channel(target.iBitmapFormat == BMF_32BPP && !palette_.IsIndexed() ? RestOf(palette_) : 0)},
        constant_(constant) {}

  using Colour = std::array<uint32_t, 4>;
  Colour ColourOf(uint32_t pixel) const { return Split(palette_.DeepOf(pixel), channels_[3].Widen(pixel)); }
  static Colour Split(Deep colour, uint32_t alpha) { return {colour >> 20, colour >> 10 & 1023, colour & 1023, alpha}; }

  // Colours that have their own alpha in them already hide so much more of what is there.
  uint32_t Blend(const Colour& source, uint32_t target, bool hasAlpha) const {
    // Source alpha 514 with a constant of 1023 hides 514 parts in 1023, so 509 parts of the old
    // pixel stay. A constant of 513 would make it (514 * 513 + 511) / 1023 = 258.
    const uint32_t hides = hasAlpha ? (source[3] * constant_ + kOne / 2) / kOne : constant_;
    const Colour old = ColourOf(target);
    Colour sums;
    for (uint32_t i = 0; i < 4; ++i) {
      // A source colour may be brighter than its alpha allows. 1023 at alpha 514 over a target of
      // 1023 sums to 1567236, which would spill into neighbouring channels without this limit.
      sums[i] = std::min(source[i] * constant_ + old[i] * (kOne - hides), kOne * kOne);
    }
    // RoundedPixel gets channels of 10 bits, so the sums, in units of 1 / (1023 * 1023), are first
    // divided by 1023, to the nearest.
    if (palette_.IsIndexed()) {
      for (uint32_t& sum : sums) sum = (sum + kOne / 2) / kOne;
      return palette_.RoundedPixel(MakeDeep(sums[0], sums[1], sums[2]));
    }
    uint32_t pixel = 0;
    // Scaling to the channel's width and rounding happen in one division, so no precision is lost
    // in between: a full sum of 1046529 becomes 255 in 8 bits.
    for (uint32_t i = 0; i < 4; ++i) {
      const Channel& channel = channels_[i];
      if (channel.bits)
        pixel |= (sums[i] * ((1u << channel.bits) - 1) + kOne * kOne / 2) / (kOne * kOne) << channel.shift;
    }
    return pixel;
  }

 private:
  static uint32_t RestOf(const HPALETTE_& palette) { return ~(palette.masks[0] | palette.masks[1] | palette.masks[2]); }

  const HPALETTE_& palette_;
  std::array<Channel, 4> channels_;
  uint32_t constant_;
};

}  // namespace

BOOL DDICALL own::AlphaBlend(SURFOBJ* target, SURFOBJ* source, CLIPOBJ* clip, XLATEOBJ* translation, RECTL* to,
                             RECTL* from, BLENDOBJ* blend) {
  const BLENDFUNCTION how = blend->BlendFunction;
  const bool hasAlpha = how.AlphaFormat & AC_SRC_ALPHA;
  // Alpha is read from the highest byte of a source pixel, so it needs 32-bit pixels. FALSE comes
  // before anything is drawn.
  if (how.BlendOp != AC_SRC_OVER || (hasAlpha && source->iBitmapFormat != BMF_32BPP)) return FALSE;
  if (!Stretched::CanTake(*to, *from)) return FALSE;
  // 255 gives exactly 1023, so a full constant without alpha leaves nothing of the target; 128
  // gives 513.
  const Blender blender(*target, how.SourceConstantAlpha * kOne / 255);
  const HPALETTE_& colours = PaletteOf(*source);
  const uint32_t bytes = WorkBytes(target->iBitmapFormat), readBytes = hasAlpha ? 4 : bytes;
  Stretched picture(*target, *to, *source, *from, Bounds(*source), translation);
  PaintRows(*target, clip, picture.Drawn(), false, [&](LONG x, LONG y, uint32_t count, uint8_t* pixels) {
    const uint8_t* raw = picture.Raw(x, y, count);
    // Translated pixels have the target's format, which may have no room for alpha, so pixels with
    // alpha are read as the source has them.
    const uint8_t* read = hasAlpha ? raw : picture.Translate(raw, count);
    // Flat areas give the same again and again.
    uint32_t lastFrom = 0, lastOn = 0, last = 0;
    for (uint32_t i = 0; i < count; ++i, pixels += bytes) {
      const uint32_t with = LoadPixel(read + i * readBytes, readBytes), on = LoadPixel(pixels, bytes);
      // The result depends on both pixels, so both must match. The first pixel is always blended,
      // since the zeros in lastFrom and lastOn could match real pixels while `last` holds no
      // result yet.
      if (i == 0 || with != lastFrom || on != lastOn) {
        // Alpha is in the highest byte, whatever kind of pixels the target has.
        const uint32_t alpha = with >> 24;
        // Alpha grows from 8 to 10 bits by repeating its top two: 255 gives 1023 and 128 gives
        // 514. These colours go through the source's palette, translated ones through the
        // target's.
        last = hasAlpha ? blender.Blend(Blender::Split(colours.DeepOf(with), alpha << 2 | alpha >> 6), on, true)
                        : blender.Blend(blender.ColourOf(with), on, false);
        lastFrom = with, lastOn = on;
      }
      StorePixel(pixels, bytes, last);
    }
  });
  return TRUE;
}

// ---- Gradients ------------------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t kBrightest = 0xFF00;  // of a vertex; what is above doesn't shine more
constexpr int64_t kParts = 64;           // pixels are sampled a 64th inside their corner
constexpr uint32_t kFraction = 32;       // bits behind the point

// Colours in 1/1023, with a fraction.
using Running = std::array<int64_t, 3>;

Running ColourOf(const TRIVERTEX& vertex) {
  Running colour;
  const USHORT channels[] = {vertex.Red, vertex.Green, vertex.Blue};
  // 0xFF00 becomes 1023 and 0x8000 about 513.5. Vertices above 0xFF00 end up slightly over 1023
  // until PixelOf cuts them off.
  for (uint32_t i = 0; i < 3; ++i) colour[i] = (int64_t{channels[i]} * kOne << kFraction) / kBrightest;
  return colour;
}

uint32_t PixelOf(const HPALETTE_& palette, const Running& colour) {
  auto channel = [&](uint32_t i) {
    // Rounds up: 513.5 becomes 514, while exactly 513 stays.
    const int64_t whole = (colour[i] + (int64_t{1} << kFraction) - 1) >> kFraction;
    return static_cast<uint32_t>(std::clamp<int64_t>(whole, 0, kOne));
  };
  return palette.PixelOf(MakeDeep(channel(0), channel(1), channel(2)));
}

void FillRectangle(const SURFOBJ& target, CLIPOBJ* clip, const TRIVERTEX& one, const TRIVERTEX& other, bool isUpright) {
  const RECTL whole = Ordered({one.x, one.y, other.x, other.y});
  const RECTL drawn = Intersect(whole, Bounds(target));
  // A rectangle without width or height ends here, so `size` is at least 1 where it divides.
  if (IsEmpty(drawn)) return;
  const bool isFirst = isUpright ? one.y < other.y : one.x < other.x;
  const Running start = ColourOf(isFirst ? one : other), end = ColourOf(isFirst ? other : one);
  const int64_t size = isUpright ? int64_t{whole.bottom} - whole.top : int64_t{whole.right} - whole.left;
  const LONG origin = isUpright ? whole.top : whole.left, first = isUpright ? drawn.top : drawn.left;
  const LONG limit = isUpright ? drawn.bottom : drawn.right;

  const HPALETTE_& palette = PaletteOf(target);
  const uint32_t bytes = WorkBytes(target.iBitmapFormat);
  std::vector<uint32_t> pixels;
  for (LONG at = first; at < limit; ++at) {
    // Measured from the whole rectangle, not from its drawn part, so the target's border doesn't
    // shift the colours. With a size of 4 the first pixel lies at 1/256 and the third at 129/256.
    const long double part = static_cast<long double>(kParts * (int64_t{at} - origin) + 1) / (kParts * size);
    Running colour;
    for (uint32_t i = 0; i < 3; ++i) colour[i] = start[i] + static_cast<int64_t>((end[i] - start[i]) * part);
    pixels.push_back(PixelOf(palette, colour));
  }
  PaintRows(target, clip, drawn, false, [&](LONG x, LONG y, uint32_t count, uint8_t* row) {
    if (isUpright) return FillPixels(row, bytes, count, pixels[y - first]);
    for (uint32_t i = 0; i < count; ++i) StorePixel(row + i * bytes, bytes, pixels[x - first + i]);
  });
}

// An edge of a triangle: positive inside. Neighbours share no pixel.
struct Edge {
  // The point is kept in 64ths of a pixel but dx and dy in whole pixels, so At is 64 times as fine
  // as the area in FillTriangle.
  Edge(const TRIVERTEX& from, const TRIVERTEX& to)
      : x(from.x * kParts), y(from.y * kParts), dx(int64_t{to.x} - from.x), dy(int64_t{to.y} - from.y) {}
  int64_t At(LONG column, LONG row) const {
    return dx * (row * kParts + 1 - y) - dy * (column * kParts + 1 - x);
  }
  // Two neighbours run along their common edge in opposite directions, so just one of them owns a
  // pixel exactly on it.
  bool OwnsItsPoints() const { return dy < 0 || (dy == 0 && dx > 0); }  // left ones and upper ones
  int64_t x, y, dx, dy;
};

void FillTriangle(const SURFOBJ& target, CLIPOBJ* clip, const TRIVERTEX& a, const TRIVERTEX& b, const TRIVERTEX& c) {
  const Edge ab(a, b);
  // Twice the area: (0,0), (4,0), (0,4) give 16. Points on one line give 0 and draw nothing. A
  // negative area means the other direction, and swapping two corners makes it positive, as Edge
  // needs.
  const int64_t area = ab.dx * (int64_t{c.y} - a.y) - ab.dy * (int64_t{c.x} - a.x);
  if (area == 0) return;
  if (area < 0) return FillTriangle(target, clip, a, c, b);
  const Edge edges[] = {Edge(b, c), Edge(c, a), ab};  // each across from its corner
  const Running colours[] = {ColourOf(a), ColourOf(b), ColourOf(c)};
  RECTL drawn = {std::min({a.x, b.x, c.x}), std::min({a.y, b.y, c.y}), std::max({a.x, b.x, c.x}),
                 std::max({a.y, b.y, c.y})};
  drawn = Intersect(drawn, Bounds(target));
  if (IsEmpty(drawn)) return;

  const HPALETTE_& palette = PaletteOf(target);
  const uint32_t bytes = WorkBytes(target.iBitmapFormat);
  // An edge's At is 0 along the edge and reaches this value at the corner across, so it serves as
  // the weight of that corner's colour. The three weights add up to `whole` at every point.
  const long double whole = static_cast<long double>(area) * kParts;
  PaintRows(target, clip, drawn, false, [&](LONG x, LONG y, uint32_t count, uint8_t* row) {
    int64_t inside[3], step[3];
    Running colour, slope;
    for (uint32_t k = 0; k < 3; ++k) {
      // At is a whole number, so taking off 1 turns the test `>= 0` into `> 0` for edges that
      // don't own their points.
      inside[k] = edges[k].At(x, y) - !edges[k].OwnsItsPoints();
      step[k] = -edges[k].dy * kParts;
    }
    for (uint32_t i = 0; i < 3; ++i) {
      long double start = 0, across = 0;
      for (uint32_t k = 0; k < 3; ++k) {
        // In large triangles a weight times a colour doesn't fit in 64 bits, hence long double.
        start += edges[k].At(x, y) * static_cast<long double>(colours[k][i]);
        across += step[k] * static_cast<long double>(colours[k][i]);
      }
      // Start values are computed afresh for each run, so what the truncated slope loses can't add
      // up from row to row.
      colour[i] = static_cast<int64_t>(start / whole);
      slope[i] = static_cast<int64_t>(across / whole);
    }
    for (uint32_t n = 0; n < count; ++n) {
      if (inside[0] >= 0 && inside[1] >= 0 && inside[2] >= 0)
        StorePixel(row + n * bytes, bytes, PixelOf(palette, colour));
      // Pixels outside are stepped over too, because edges and colours must stay in line with
      // column n.
      for (uint32_t k = 0; k < 3; ++k) inside[k] += step[k], colour[k] += slope[k];
    }
  });
}

}  // namespace

// Colours go straight into the target's own.
BOOL DDICALL own::GradientFill(SURFOBJ* target, CLIPOBJ* clip, XLATEOBJ*, TRIVERTEX* vertices, ULONG vertexCount,
                               PVOID mesh, ULONG meshCount, RECTL*, POINTL*, ULONG mode) {
  // Differences of such coordinates stay within 2^25, so the products in Edge::At, in 64ths, stay
  // within 2^57 and fit in 64 bits.
  constexpr LONG kMost = 1 << 24;
  const uint32_t corners = mode == GRADIENT_FILL_TRIANGLE ? 3 : 2;
  const auto* indices = static_cast<const ULONG*>(mesh);
  // Indices and coordinates are checked before the first shape is drawn, so FALSE leaves the
  // target as it was.
  for (uint32_t i = 0; i < meshCount * corners; ++i)
    if (indices[i] >= vertexCount) return FALSE;
  for (uint32_t i = 0; i < vertexCount; ++i)
    if (std::abs(vertices[i].x) > kMost || std::abs(vertices[i].y) > kMost) return FALSE;
  // The mesh is read as plain ULONGs, three to a triangle or two to a rectangle. Later shapes draw
  // over earlier ones.
  for (uint32_t i = 0; i < meshCount; ++i, indices += corners) {
    const TRIVERTEX &one = vertices[indices[0]], &other = vertices[indices[1]];
    if (corners == 3)
      FillTriangle(*target, clip, one, other, vertices[indices[2]]);
    else
      FillRectangle(*target, clip, one, other, mode != GRADIENT_FILL_RECT_H);
  }
  return TRUE;
}

}  // namespace host

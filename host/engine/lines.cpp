// Lines: thin ones follow the same rule as a board's, pixel by pixel, and wide ones are areas.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "host/engine/brush.h"
#include "host/engine/clip.h"
#include "host/engine/own.h"
#include "host/engine/paths.h"
#include "host/engine/pixels.h"
#include "host/engine/rop.h"
#include "host/engine/wide_lines.h"

namespace host {
namespace {

constexpr int64_t kPixel = 16;

struct Point {
  int64_t x, y;
};

// Mixes a brush into single pixels.
class Dots {
 public:
  Dots(const SURFOBJ& target, const BRUSHOBJ* brush, const POINTL* origin, MIX mix)
      : row_(target), bytes_(WorkBytes(target.iBitmapFormat)), mix_(mix), brush_(brush, origin, target, 1) {}

  void operator()(LONG x, LONG y) {
    uint8_t* pixel = row_.Open(x, y, 1);
    PixelMix mix(mix_, LoadPixel(brush_.Read(x, y, 1), bytes_));
    StorePixel(pixel, bytes_, mix(LoadPixel(pixel, bytes_)));
    row_.Close();
  }

 private:
  TargetRow row_;
  uint32_t bytes_;
  MIX mix_;
  BrushRow brush_;
};

// Which pixels of a line are drawn, counted from its first one.
class Dashes {
 public:
  explicit Dashes(const LINEATTRS& attributes) : startsWithGap_(attributes.fl & LA_STARTGAP) {
    double end = 0;
    for (double length : DashLengths(attributes)) ends_.push_back(std::lround(end += length));
    if (!ends_.empty() && ends_.back() == 0) ends_.clear();
  }
  bool IsDrawn(uint32_t pixel) const {
    if (ends_.empty()) return true;
    const auto dash = std::upper_bound(ends_.begin(), ends_.end(), pixel % ends_.back()) - ends_.begin();
    return (dash % 2 == 0) != startsWithGap_;
  }

 private:
  std::vector<uint32_t> ends_;
  bool startsWithGap_;
};

// One pixel for each step along the longer side: the nearest one, and of two equally near ones that with the lower
// coordinate. The line's last point belongs to the line that goes on from there. Calls draw(x, y, index) for what lies
// in the clip rectangle, and answers the index behind the line's last pixel.
template <typename Draw>
uint32_t ForPixels(Point from, Point to, const RECTL& clip, uint32_t index, const Draw& draw) {
  const int64_t dx = to.x - from.x, dy = to.y - from.y;
  const bool isSteep = std::llabs(dx) < std::llabs(dy);
  const int64_t length = isSteep ? dy : dx, rise = isSteep ? dx : dy;
  const int64_t start = isSteep ? from.y : from.x, side = isSteep ? from.x : from.y;
  if (length == 0) return index;
  const int64_t step = length > 0 ? 1 : -1, span = std::llabs(length);
  // Products have to fit.
  if (span > int64_t{1} << 30) {
    const Point middle = {from.x + dx / 2, from.y + dy / 2};
    return ForPixels(middle, to, clip, ForPixels(from, middle, clip, index, draw), draw);
  }

  auto firstCentre = [=](int64_t at) { return length > 0 ? (at + kPixel - 1) >> 4 : at >> 4; };
  const int64_t first = firstCentre(start), end = firstCentre(start + length);
  const int64_t low = isSteep ? clip.top : clip.left, high = isSteep ? clip.bottom : clip.right;
  const int64_t lowSide = isSteep ? clip.left : clip.top, highSide = isSteep ? clip.right : clip.bottom;
  int64_t at = length > 0 ? std::max(first, low) : std::min(first, high - 1);
  const int64_t last = length > 0 ? std::min(end, high) : std::max(end, low - 1);
  if ((last - at) * step > 0) {
    // In parts of a pixel, counted from the middle between two of them on.
    const int64_t parts = kPixel * span;
    const int64_t exact = ((side & 15) - kPixel / 2) * span + (kPixel * at - start) * step * rise + parts - 1;
    int64_t across = exact >= 0 ? exact / parts : -((parts - 1 - exact) / parts);
    int64_t rest = exact - across * parts;
    across += side >> 4;
    for (; at != last; at += step) {
      if (across >= lowSide && across < highSide)
        draw(isSteep ? across : at, isSteep ? at : across, index + uint32_t((at - first) * step));
      rest += kPixel * rise;
      if (rest >= parts) rest -= parts, ++across;
      else if (rest < 0) rest += parts, --across;
    }
  }
  return index + uint32_t((end - first) * step);
}

}  // namespace

BOOL DDICALL own::LineTo(SURFOBJ* target, CLIPOBJ* clip, BRUSHOBJ* brush, LONG x1, LONG y1, LONG x2, LONG y2, RECTL*,
                         MIX mix) {
  Dots dots(*target, brush, nullptr, mix);
  const Point from = {x1 * kPixel, y1 * kPixel}, to = {x2 * kPixel, y2 * kPixel};
  ForClip(clip, Bounds(*target), [&](const RECTL& part) {
    ForPixels(from, to, part, 0, [&](LONG x, LONG y, uint32_t) { dots(x, y); });
  });
  return TRUE;
}

BOOL DDICALL own::StrokePath(SURFOBJ* target, PATHOBJ* path, CLIPOBJ* clip, XFORMOBJ*, BRUSHOBJ* brush, POINTL* origin,
                     LINEATTRS* attributes, MIX mix) {
  Dots dots(*target, brush, origin, mix);
  const std::vector<Path::Figure>& figures = static_cast<Path*>(path)->figures;
  if (attributes->fl & LA_GEOMETRIC && attributes->elWidth.e > 1) {
    ForClip(clip, Bounds(*target), [&](const RECTL& part) {
      LineArea area(part, *attributes);
      for (const Path::Figure& figure : figures) area.Add(figure);
      for (LONG y = part.top; y < part.bottom; ++y)
        for (LONG x = part.left; x < part.right; ++x)
          if (area.Has(x, y)) dots(x, y);
    });
    return TRUE;
  }
  const Dashes dashes(*attributes);
  ForClip(clip, Bounds(*target), [&](const RECTL& part) {
    for (const Path::Figure& figure : figures) {
      uint32_t index = 0;
      auto draw = [&](const POINTFIX& from, const POINTFIX& to) {
        index = ForPixels({from.x, from.y}, {to.x, to.y}, part, index, [&](LONG x, LONG y, uint32_t i) {
          if (dashes.IsDrawn(i)) dots(x, y);
        });
      };
      for (size_t i = 1; i < figure.points.size(); ++i) draw(figure.points[i - 1], figure.points[i]);
      if (figure.isClosed) draw(figure.points.back(), figure.points[0]);
    }
  });
  return TRUE;
}

}  // namespace host

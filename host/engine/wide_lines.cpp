/*
 * Finds the pixels that a wide line covers within a rectangle. Add turns a figure into distinct
 * points, which go to AddLine whole or, with a style, in pieces cut by AddDashes. AddLine makes a
 * rectangle of each segment and adds joins and caps. All these shapes end in Fill, which only sets
 * marks, so their order and overlaps don't matter.
 */
#include "host/engine/wide_lines.h"

#include <algorithm>
#include <cmath>

namespace host {

// Gives dashes and gaps in turn, always an even number of them. A thin style of 2, 1, 1 becomes 6,
// 3, 3, 6, 3, 3.
std::vector<double> DashLengths(const LINEATTRS& attributes) {
  constexpr double kPixelsPerStyleUnit = 3;  // of thin lines
  if (attributes.fl & LA_ALTERNATE) return {1, 1};
  std::vector<double> lengths;
  double sum = 0;
  for (ULONG i = 0; attributes.pstyle && i < attributes.cstyle; ++i) {
    const FLOAT_LONG& length = attributes.pstyle[i];
    lengths.push_back(attributes.fl & LA_GEOMETRIC ? length.e : length.l * kPixelsPerStyleUnit);
    sum += lengths.back();
  }
  // Lengths that are all zero would keep AddDashes cutting at the same point forever.
  if (!(sum > 0)) return {};
  // An odd number of them changes places in each round.
  for (size_t i = 0, count = lengths.size(); count % 2 && i < count; ++i) lengths.push_back(lengths[i]);
  return lengths;
}

LineArea::LineArea(const RECTL& within, const LINEATTRS& attributes)
    : within_(within),
      attributes_(attributes),
      half_(attributes.elWidth.e / 2),
      dashes_(DashLengths(attributes)),
      covered_((within.right - within.left) * (within.bottom - within.top)) {}

void LineArea::Add(const Path::Figure& figure) {
  std::vector<Point> points;
  for (const POINTFIX& point : figure.points) {
    // Coordinates come in sixteenths of a pixel. Repeated points are dropped because Beside
    // divides by the distance between two of them.
    const Point next = {point.x / 16.0, point.y / 16.0};
    if (points.empty() || next.x != points.back().x || next.y != points.back().y) points.push_back(next);
  }
  bool isClosed = figure.isClosed;
  if (isClosed && points.size() > 1 && points[0].x == points.back().x && points[0].y == points.back().y)
    points.pop_back();
  // Two points enclose nothing, so they are drawn as an open line with caps.
  isClosed &= points.size() > 2;
  if (dashes_.empty()) AddLine(points, isClosed);
  else AddDashes(std::move(points), isClosed);
}

// Walks along the points and cuts where a dash or gap runs out. With lengths 6 and 3, a line of 10
// pixels is drawn from 0 to 6 and from 9 to 10. Corners within a dash stay in its piece, so they
// get joins. The points must not be empty.
void LineArea::AddDashes(std::vector<Point> points, bool isClosed) {
  if (isClosed) points.push_back(points[0]);
  size_t dash = 0;
  double left = dashes_[0];
  const bool startsWithGap = attributes_.fl & LA_STARTGAP;
  std::vector<Point> drawn = {points[0]};
  const auto change = [&](Point at) {
    if (at.x != drawn.back().x || at.y != drawn.back().y) drawn.push_back(at);
    // Even places are dashes unless the style starts with a gap, which swaps the two.
    if ((dash % 2 == 0) != startsWithGap) AddLine(drawn, false);
    drawn = {at};
    dash = (dash + 1) % dashes_.size();
    left = dashes_[dash];
  };
  for (size_t i = 1; i < points.size(); ++i) {
    const Point from = points[i - 1], to = points[i];
    const double length = std::hypot(to.x - from.x, to.y - from.y);
    double done = 0;
    // A dash that ends exactly at the last point is left to the final change, so no empty piece
    // follows it.
    while (length - done > left) {
      done += left;
      change({from.x + (to.x - from.x) * done / length, from.y + (to.y - from.y) * done / length});
    }
    left -= length - done;
    drawn.push_back(to);
  }
  change(points.back());
}

void LineArea::AddLine(const std::vector<Point>& points, bool isClosed) {
  const size_t count = points.size();
  if (count == 1 && attributes_.iEndCap == ENDCAP_ROUND) AddDisc(points[0]);
  if (count < 2) return;
  // An open line has one segment fewer than points; a closed one has another from the last point
  // back to the first.
  for (size_t i = 0; i + !isClosed < count; ++i) {
    const Point from = points[i], to = points[(i + 1) % count], side = Beside(from, to);
    Fill({{from.x + side.x, from.y + side.y}, {to.x + side.x, to.y + side.y}, {to.x - side.x, to.y - side.y},
          {from.x - side.x, from.y - side.y}});
    if (isClosed || i > 0) AddJoin(points[(i + count - 1) % count], from, to);
  }
  if (isClosed) return;
  AddCap(points[0], points[1]);
  AddCap(points[count - 1], points[count - 2]);
}

void LineArea::AddJoin(Point before, Point at, Point behind) {
  if (attributes_.iJoin == JOIN_ROUND) return AddDisc(at);
  Point one = Beside(before, at), other = Beside(at, behind);
  const double turn = one.x * other.y - one.y * other.x;
  // The gap is on the outer side.
  if (turn > 0) one = {-one.x, -one.y}, other = {-other.x, -other.y};
  const Point first = {at.x + one.x, at.y + one.y}, second = {at.x + other.x, at.y + other.y};
  // How far the tip is away, in halves of the width, is 1 / cos of half the turn.
  const double cosine = (one.x * other.x + one.y * other.y) / (half_ * half_);
  // At a right angle the cosine is 0 and the reach 1.41. The lower bound keeps the division finite
  // when the line turns straight back.
  const double reach = std::sqrt(2 / std::max(1 + cosine, 1e-9));
  if (attributes_.iJoin == JOIN_MITER && reach <= attributes_.eMiterLimit) {
    const double scale = reach * reach / 2;
    Fill({at, first, {at.x + (one.x + other.x) * scale, at.y + (one.y + other.y) * scale}, second});
  } else {
    Fill({at, first, second});
  }
}

void LineArea::AddCap(Point end, Point from) {
  if (attributes_.iEndCap == ENDCAP_ROUND) return AddDisc(end);
  if (attributes_.iEndCap == ENDCAP_BUTT) return;
  // A quarter turn of side points onward past the end, as long as half the width.
  const Point side = Beside(from, end), on = {side.y, -side.x};
  Fill({{end.x + side.x, end.y + side.y}, {end.x + side.x + on.x, end.y + side.y + on.y},
        {end.x - side.x + on.x, end.y - side.y + on.y}, {end.x - side.x, end.y - side.y}});
}

void LineArea::AddDisc(Point centre) {
  const int corners = std::clamp(int(6 * std::sqrt(half_)) * 2, 8, 200);
  std::vector<Point> disc;
  for (int i = 0; i < corners; ++i) {
    const double angle = 2 * M_PI * i / corners;
    disc.push_back({centre.x + half_ * std::cos(angle), centre.y + half_ * std::sin(angle)});
  }
  Fill(disc);
}

// Marks a pixel when its whole-numbered coordinates lie inside, counting the left and top edges
// but not the right and bottom: a span from 2.3 to 5 takes 3 and 4. Only the outermost crossings
// of a row are used, hence the need for convex shapes.
void LineArea::Fill(const std::vector<Point>& corners) {
  const auto [highest, lowest] =
      std::minmax_element(corners.begin(), corners.end(), [](const Point& a, const Point& b) { return a.y < b.y; });
  const LONG top = std::clamp<double>(std::ceil(highest->y), within_.top, within_.bottom);
  const LONG bottom = std::clamp<double>(std::ceil(lowest->y), within_.top, within_.bottom);
  for (LONG y = top; y < bottom; ++y) {
    double left = within_.right, right = within_.left;
    for (size_t i = 0; i < corners.size(); ++i) {
      const Point &a = corners[i], &b = corners[(i + 1) % corners.size()];
      // Skips sides that don't cross this row, among them level ones, for which the division below
      // would be by zero.
      if ((a.y <= y) == (b.y <= y)) continue;
      const double x = a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y);
      left = std::min(left, x);
      right = std::max(right, x);
    }
    const LONG first = std::clamp<double>(std::ceil(left), within_.left, within_.right);
    const LONG end = std::clamp<double>(std::ceil(right), within_.left, within_.right);
    // This may wrap below zero, but adding x, which is at least within_.left, brings it back into
    // range.
    const size_t row = (y - within_.top) * (within_.right - within_.left) - within_.left;
    for (LONG x = first; x < end; ++x) covered_[row + x] = true;
  }
}

LineArea::Point LineArea::Beside(Point from, Point to) const {
  const double scale = half_ / std::hypot(to.x - from.x, to.y - from.y);
  return {(from.y - to.y) * scale, (to.x - from.x) * scale};
}

}  // namespace host

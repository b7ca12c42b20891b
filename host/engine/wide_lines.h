// Wide lines are areas: whatever they cover, also twice, is drawn once.
#pragma once

#include <vector>

#include "host/engine/paths.h"
#include "platform/ddi.h"

namespace host {

// How long dashes and the gaps between them are, in pixels; none: the line has no gaps.
std::vector<double> DashLengths(const LINEATTRS& attributes);

class LineArea {
 public:
  LineArea(const RECTL& within, const LINEATTRS& attributes);
  void Add(const Path::Figure& figure);
  bool Has(LONG x, LONG y) const {
    return covered_[(y - within_.top) * (within_.right - within_.left) + x - within_.left];
  }

 private:
  struct Point {
    double x, y;
  };
  void AddDashes(std::vector<Point> points, bool isClosed);
  void AddLine(const std::vector<Point>& points, bool isClosed);
  void AddJoin(Point before, Point at, Point behind);
  void AddCap(Point end, Point from);
  void AddDisc(Point centre);
  void Fill(const std::vector<Point>& corners);  // whose sides bend one way only
  Point Beside(Point from, Point to) const;      // half the width, at a right angle

  const RECTL within_;
  const LINEATTRS& attributes_;
  const double half_;
  const std::vector<double> dashes_;
  std::vector<bool> covered_;
};

}  // namespace host

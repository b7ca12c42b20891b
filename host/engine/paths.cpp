/*
 * Collects the figures of a path as lists of points and hands them to drivers in runs. Moves,
 * lines and flattened curves all end in Add, which appends to the last figure, so LineTo and
 * CurveTo first make sure that an open one exists. PATHOBJ_vEnumStart resets the place in the path
 * that PATHOBJ_bEnum then moves forward; there is only one, shared by whoever enumerates the path.
 */
#include "host/engine/paths.h"

#include <algorithm>
#include <cmath>

#include "host/engine/inside.h"

namespace host {

void Path::Add(POINTFIX to) {
  // One coordinate with a fraction is enough, and the flag stays cleared: for x = 160 and y = 168
  // the low four bits hold 8, half a pixel.
  if ((to.x | to.y) & 15) fl &= ~PO_ALL_INTEGERS;
  figures.back().points.push_back(to);
}

void Path::MoveTo(POINTFIX to) {
  // A move that nothing was drawn from is forgotten.
  if (!figures.empty() && figures.back().points.size() == 1) figures.pop_back();
  figures.push_back({{}, false});
  Add(to);
}

void Path::LineTo(const std::vector<POINTFIX>& points) {
  // A path without a move starts at the origin. MoveTo takes its point by value, since it may drop
  // or relocate the figure that the point came from.
  if (figures.empty()) MoveTo({0, 0});
  // After a closed figure the pen stands where that one began.
  if (figures.back().isClosed) MoveTo(figures.back().points[0]);
  for (const POINTFIX& point : points) Add(point);
  cCurves += points.size();
}

void Path::CurveTo(POINTFIX firstControl, POINTFIX secondControl, POINTFIX to) {
  if (figures.empty()) MoveTo({0, 0});
  if (figures.back().isClosed) MoveTo(figures.back().points[0]);
  const POINTFIX from = figures.back().points.back();
  // As many lines as keep the curve within a quarter of a pixel.
  auto bend = [](FIX a, FIX b, FIX c) { return std::abs(double(a) - 2.0 * b + c); };
  double most = std::max({bend(from.x, firstControl.x, secondControl.x), bend(from.y, firstControl.y, secondControl.y),
                          bend(firstControl.x, secondControl.x, to.x), bend(firstControl.y, secondControl.y, to.y)});
  // With n lines a cubic strays along each axis by at most 0.75 * most / (n * n), and 4 sixteenths
  // are allowed: a bend of 192 gives the root of 36, so 6 lines.
  const int lines = std::clamp(int(std::ceil(std::sqrt(most * 0.75 / 4))), 1, 1000);
  std::vector<POINTFIX> points;
  for (int i = 1; i < lines; ++i) {
    double t = double(i) / lines, s = 1 - t;
    auto at = [=](FIX a, FIX b, FIX c, FIX d) {
      return FIX(std::lround(s * s * s * a + 3 * s * s * t * b + 3 * s * t * t * c + t * t * t * d));
    };
    points.push_back(
        {at(from.x, firstControl.x, secondControl.x, to.x), at(from.y, firstControl.y, secondControl.y, to.y)});
  }
  points.push_back(to);
  LineTo(points);
}

void Path::Close() {
  if (!figures.empty()) figures.back().isClosed = true;
}

}  // namespace host

using namespace host;

extern "C" {

PATHOBJ* DDICALL EngCreatePath() {
  if (Refused()) return nullptr;
  auto* path = new Path;
  Lend(Lent::Path, static_cast<PATHOBJ*>(path));
  return path;
}

void DDICALL EngDeletePath(PATHOBJ* ppo) {
  Return(Lent::Path, ppo, "EngDeletePath");
  delete static_cast<Path*>(ppo);
}

BOOL DDICALL PATHOBJ_bMoveTo(PATHOBJ* ppo, POINTFIX ptfx) {
  Expect(Lent::Path, ppo, "PATHOBJ_bMoveTo");
  if (Refused()) return FALSE;
  static_cast<Path*>(ppo)->MoveTo(ptfx);
  return TRUE;
}

BOOL DDICALL PATHOBJ_bPolyLineTo(PATHOBJ* ppo, POINTFIX* pptfx, ULONG cptfx) {
  Expect(Lent::Path, ppo, "PATHOBJ_bPolyLineTo");
  if (Refused()) return FALSE;
  static_cast<Path*>(ppo)->LineTo({pptfx, pptfx + cptfx});
  return TRUE;
}

void DDICALL PATHOBJ_vGetBounds(PATHOBJ* ppo, RECTFX* prectfx) {
  auto& figures = static_cast<Path*>(ppo)->figures;
  *prectfx = {};
  if (figures.empty()) return;
  // Each figure has a point from its MoveTo on. Starting at a real one keeps the origin out of the
  // bounds.
  const POINTFIX first = figures[0].points[0];
  *prectfx = {first.x, first.y, first.x, first.y};
  for (const Path::Figure& figure : figures) {
    for (const POINTFIX& point : figure.points) {
      *prectfx = {std::min(prectfx->xLeft, point.x), std::min(prectfx->yTop, point.y),
                  std::max(prectfx->xRight, point.x), std::max(prectfx->yBottom, point.y)};
    }
  }
}

void DDICALL PATHOBJ_vEnumStart(PATHOBJ* ppo) {
  auto* path = static_cast<Path*>(ppo);
  path->figure = path->point = 0;
}

// Returns whether more remains, so the last run comes together with FALSE and must still be used.
// With longestRun 4, a figure of 10 points comes as 4, 4 and 2; the first run has the begin flags,
// the last the end flags. The points stay in the path's own memory.
BOOL DDICALL PATHOBJ_bEnum(PATHOBJ* ppo, PATHDATA* ppd) {
  auto* path = static_cast<Path*>(ppo);
  *ppd = {};
  if (path->figure >= path->figures.size()) return FALSE;
  Path::Figure& figure = path->figures[path->figure];
  const uint32_t left = figure.points.size() - path->point;
  ppd->count = std::min(left, path->longestRun);
  ppd->pptfx = &figure.points[path->point];
  if (path->point == 0) ppd->flags |= PD_BEGINSUBPATH | PD_RESETSTYLE;
  path->point += ppd->count;
  if (ppd->count == left) {
    ppd->flags |= PD_ENDSUBPATH | (figure.isClosed ? PD_CLOSEFIGURE : 0);
    path->point = 0;
    ++path->figure;
  }
  return path->figure < path->figures.size();
}

}  // extern "C"

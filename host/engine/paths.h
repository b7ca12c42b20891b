// Paths: what applications draw along, and what drivers see of it. Points lie in sixteenths of a pixel, and whole ones
// on the centres of pixels.
//
//   host::Path path;
//   path.MoveTo(host::Pixel(10, 10));
//   path.LineTo({host::Pixel(50, 10), host::Pixel(50, 40)});
//   path.Close();
#pragma once

#include <vector>

#include "platform/ddi.h"

namespace host {

constexpr POINTFIX Pixel(LONG x, LONG y) { return {16 * x, 16 * y}; }

struct Path : PATHOBJ {
  Path() : PATHOBJ{PO_ALL_INTEGERS, 0} {}

  void MoveTo(POINTFIX to);
  void LineTo(const std::vector<POINTFIX>& points);
  void CurveTo(POINTFIX firstControl, POINTFIX secondControl, POINTFIX to);  // drawn as lines
  void Close();

  // Drivers get no more points at once. A figure may come in several runs.
  uint32_t longestRun = ~0u;

  struct Figure {
    std::vector<POINTFIX> points;
    bool isClosed;
  };
  std::vector<Figure> figures;

  // Where the enumeration stands.
  uint32_t figure = 0, point = 0;

 private:
  void Add(POINTFIX to);
};

}  // namespace host

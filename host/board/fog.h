// How much of a pixel's colour is left at its distance.
#pragma once

#include <array>
#include <cstdint>

#include "host/board/colour.h"

namespace host::chip {

class Fog {
 public:
  // Packet registers 0xB5-0xB8.
  void Write(uint32_t index, uint32_t value);

  bool IsOn() const { return control_ & 1; }
  // `vertex` is what the vertices say: how much is left, or with a table by distance where to look.
  Colour Apply(const Colour& colour, double depth, double vertex) const;

  const std::array<uint32_t, 64>& Table() const { return table_; }

 private:
  double Left(double depth, double vertex) const;
  double Entry(uint32_t number, double part) const;

  uint32_t control_ = 0, near_ = 0, far_ = 0xFFFFFF;
  std::array<uint32_t, 64> table_{};
};

}  // namespace host::chip

/*
 * Mixes a pixel's colour with a fog colour by the share that is left of it. Write fills the
 * control word, the limits and the table, from which Apply has Left work out the share. Left takes
 * that from the vertex as it is, or has Entry look it up by distance or by depth.
 */
#include "host/board/fog.h"

#include <algorithm>
#include <cmath>

#include "platform/board.h"

namespace host::chip {

namespace {

constexpr uint32_t kByDepth = 1u << 1, kByDistance = 1u << 2, kDenseAtEnd = 1u << 4;
constexpr uint32_t kEntries = 64;

// The entries of a table by depth are ever smaller towards one end: four for each halving, then the rest.
double Border(uint32_t number) {
  constexpr double kQuarters[] = {1, 7.0 / 8, 3.0 / 4, 5.0 / 8};
  constexpr double kRest[] = {0x1p-15, 0x3p-17, 0x1p-16, 0x1p-17, 0};
  return number < 60 ? std::ldexp(kQuarters[number % 4], -static_cast<int>(number / 4)) : kRest[number - 60];
}

}  // namespace

void Fog::Write(uint32_t index, uint32_t value) {
  switch (index) {
    case kPktFogControl:
      control_ = value;
      break;
    case kPktFogNear:
      near_ = value;
      break;
    case kPktFogFar:
      far_ = value;
      break;
    case kPktFogTable:
      // The low six bits of the value are the entry's own number, so entries may arrive in any
      // order.
      table_[value % kEntries] = value;
      break;
  }
}

// What is left at its lower end, and the signed difference to the upper one.
double Fog::Entry(uint32_t number, double part) const {
  const uint32_t entry = table_[number];
  return ((entry >> 8 & 0xFF) + (static_cast<int32_t>(entry) >> 23) * part) / 255;
}

double Fog::Left(double depth, double vertex) const {
  if (control_ & kByDistance) {
    const double at = std::clamp(vertex, 0.0, 1.0) * kEntries;
    const uint32_t number = std::min(static_cast<uint32_t>(at), kEntries - 1);
    return Entry(number, at - number);
  }
  if (!(control_ & kByDepth)) return vertex;
  const double units = depth * 0x1p24;
  if (units < near_) return 1;
  if (units > far_) return 0;
  const double place = std::clamp(control_ & kDenseAtEnd ? 1 - depth : depth, 0.0, 1.0);
  // Ends with Border(number) >= place > Border(number + 1). Place 0.9 stays at entry 0, between 1
  // and 0.875, with part 0.2.
  uint32_t number = 0;
  while (number < kEntries - 1 && place <= Border(number + 1)) ++number;
  const double upper = Border(number), lower = Border(number + 1);
  const double part = (place - lower) / (upper - lower);
  // Counted from the far end, place runs against the depth, so the part is turned to grow with
  // depth again.
  return Entry(number, control_ & kDenseAtEnd ? 1 - part : part);
}

Colour Fog::Apply(const Colour& colour, double depth, double vertex) const {
  if (!IsOn()) return colour;
  const double left = std::clamp(Left(depth, vertex), 0.0, 1.0);
  auto part = [this](uint32_t shift) {
    const uint32_t value = control_ >> shift & 0xFF;
    return double(value << 2 | value >> 6);
  };
  // Fog gets the pixel's own alpha, so the mix leaves alpha as it was.
  const Colour fog = {part(24), part(15), part(6), colour[kAlpha]};
  Colour result;
  for (uint32_t i = 0; i < 4; ++i) result[i] = fog[i] + (colour[i] - fog[i]) * left;
  return result;
}

}  // namespace host::chip

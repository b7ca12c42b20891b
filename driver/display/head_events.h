// What those who follow a head can hear of: bits for its notification list.
#pragma once

#include <cstdint>

enum HeadEvent : uint32_t {
  kEventHead = 1u << 0,            // utilities may ask for it, but nobody sends it
  kEventDisplayChanged = 1u << 1,  // there is news to fetch, of the display or of films
  // A part of the desktop fills the output: the part, and the output, as areas.
  kEventZoomed = 1u << 2,
  kEventZoomEnded = 1u << 3,
  kEventZoomMoved = 1u << 4,
  kEventCentred = 1u << 5,         // like the first
  // The same on another output.
  kEventViewShown = 1u << 6,
  kEventViewStopped = 1u << 7,
  kEventViewMoved = 1u << 8,
  // Bits 9 to 12 are the colours of kinds of outputs: see ColorAdjustEvent.
  kEventLayoutChanged = 1u << 13,
  // A mode set has brought what had changed about the head. Both always come together.
  kEventHeadChanged = 1u << 14,
  kEventHeadChanged2 = 1u << 15,
  kEventReserved = 1u << 16,       // like the first
};

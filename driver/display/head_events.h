// Events of a head that others can register for: bits for its notification list.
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
  // The same for another output.
  kEventViewShown = 1u << 6,
  kEventViewStopped = 1u << 7,
  kEventViewMoved = 1u << 8,
  // Bits 9 to 12 are the colours of kinds of outputs: see ColorAdjustEvent.
  kEventLayoutChanged = 1u << 13,
  // The head has changed, and a mode set has brought that to the screen. Both events always come together.
  kEventHeadChanged = 1u << 14,
  kEventHeadChanged2 = 1u << 15,
  kEventReserved = 1u << 16,       // like the first
};

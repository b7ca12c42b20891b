// Colours that a device doesn't have, mixed in 8 x 8 pixels from those that it has.
#include <utility>

#include "driver/core/entries.h"

namespace {

// Black and white: with each step of brightness one more bit is set.
constexpr uint8_t kMonoRows[32] = {0, 4, 0, 4, 2, 6, 2, 6, 0, 4, 0, 4, 2, 6, 2, 6,
                                   1, 5, 1, 5, 3, 7, 3, 7, 1, 5, 1, 5, 3, 7, 3, 7};
constexpr uint8_t kMonoBits[64] = {
    0x80, 0x08, 0x08, 0x80, 0x20, 0x02, 0x02, 0x20, 0x20, 0x02, 0x02, 0x20, 0x80, 0x08, 0x08, 0x80,
    0x40, 0x04, 0x04, 0x40, 0x10, 0x01, 0x01, 0x10, 0x10, 0x01, 0x01, 0x10, 0x40, 0x04, 0x04, 0x40,
    0x40, 0x04, 0x04, 0x40, 0x10, 0x01, 0x01, 0x10, 0x10, 0x01, 0x01, 0x10, 0x40, 0x04, 0x04, 0x40,
    0x80, 0x08, 0x08, 0x80, 0x20, 0x02, 0x02, 0x20, 0x20, 0x02, 0x02, 0x20, 0x80, 0x08, 0x08, 0x80,
};

void DitherMono(uint32_t red, uint32_t green, uint32_t blue, ULONG* rows) {
  for (uint32_t i = 0; i < 8; ++i) rows[i] = 0;
  const uint32_t steps = (((77 * red + 151 * green + 28 * blue) >> 8) + 1) >> 2;
  for (uint32_t i = 0; i < steps; ++i) rows[kMonoRows[i % 32]] |= kMonoBits[i];
}

// Pixels in the order in which one colour after the other takes them.
constexpr uint8_t kOrder[64] = {
    0,  36, 4,  32, 18, 54, 22, 50, 2,  38, 6,  34, 16, 52, 20, 48, 9, 45, 13, 41, 27, 63,
    31, 59, 11, 47, 15, 43, 25, 61, 29, 57, 1,  37, 5,  33, 19, 55, 23, 51, 3,  39, 7,  35,
    17, 53, 21, 49, 8,  44, 12, 40, 26, 62, 30, 58, 10, 46, 14, 42, 24, 60, 28, 56,
};

// The sixteen colours: bits 0-2 for red, green and blue at half their strength, and with bit 3 at full strength.
constexpr uint8_t kPaletteIndex[16] = {0, 1, 2, 3, 4, 5, 6, 0xF8, 7, 0xF9, 0xFA, 0xFB, 0xFC, 0xFD, 0xFE, 0xFF};

struct Channel { uint32_t value, bit; };

void DitherColour(uint32_t red, uint32_t green, uint32_t blue, uint8_t* pixels) {
  Channel high = {red, 1}, middle = {green, 2}, low = {blue, 4};
  if (low.value > high.value) std::swap(low, high);
  if (low.value > middle.value) std::swap(low, middle);
  if (middle.value > high.value) std::swap(middle, high);
  const uint32_t one = high.bit, two = one | middle.bit, kThree = 7, kFull = 8;

  // The colour lies between four of the sixteen: as many pixels of each as it is near to it.
  struct Run { uint32_t count, colour; };
  const uint32_t a = (high.value + 1) >> 2, b = (middle.value + 1) >> 2, c = (low.value + 1) >> 2;
  Run runs[4];
  const auto mix = [&](Run first, Run second, Run third, Run fourth) {
    runs[0] = first, runs[1] = second, runs[2] = third, runs[3] = fourth;
  };
  if (middle.value + high.value < 257) {
    if (high.value > 128)
      mix({128 - 2 * a - 2 * b, one}, {2 * b - 2 * c, two}, {2 * c, kThree}, {2 * a - 64, one | kFull});
    else mix({64 - 2 * a, 0}, {2 * a - 2 * b, one}, {2 * b - 2 * c, two}, {2 * c, kThree});
  } else if (low.value + high.value < 257) {
    mix({128 - 2 * a - 2 * c, two}, {2 * c, kThree}, {a - b, one | kFull}, {a + b - 64, two | kFull});
  } else {
    mix({128 - 2 * a, kThree}, {a - b, one | kFull}, {b - c, two | kFull}, {c + a - 64, kThree | kFull});
  }

  const uint8_t* next = kOrder;
  for (const Run& run : runs)
    for (uint32_t i = 0; i < run.count; ++i) pixels[*next++] = kPaletteIndex[run.colour];
}

}  // namespace

ULONG DDICALL DrvDitherColor(DHPDEV, ULONG iMode, ULONG rgb, ULONG* pul) {
  const uint32_t red = rgb & 0xFF, green = rgb >> 8 & 0xFF, blue = rgb >> 16 & 0xFF;
  if (iMode == DM_MONOCHROME) DitherMono(red, green, blue, pul);
  else DitherColour(red, green, blue, reinterpret_cast<uint8_t*>(pul));
  return DCR_DRIVER;
}

// Colours of the 3D engine, and the pixel formats that hold them.
#pragma once

#include <array>
#include <cstdint>

namespace host::chip {

// Red, green, blue, alpha. Counted in 1/1024, where the brightest that a pixel can hold is 1023; the engine rounds only
// when it writes a pixel.
enum Channel { kRed, kGreen, kBlue, kAlpha };
using Colour = std::array<double, 4>;
inline constexpr double kOne = 1023;

// The layout word of the image says how: format code, channels exchanged, signed.
Colour UnpackPixel(uint32_t pixel, uint32_t layout);
// What the combiner made is cut to the channel's upper bits; a blend gives the nearest value.
enum class Rounding { Cut, Nearest };
uint32_t PackPixel(const Colour& colour, uint32_t layout, Rounding rounding);

// A texel of a compressed block of 4 x 4.
Colour UnpackTexel(const uint8_t* block, uint32_t layout, uint32_t x, uint32_t y);

// The form in which texels are compared with a colour key, and borders have their colour: four bytes, or 2:10:10:10 for
// 15- and 16-bit colours.
uint32_t WordOfColour(const Colour& colour, uint32_t layout);
Colour ColourOfWord(uint32_t word, uint32_t layout);
uint32_t PixelForKey(uint32_t pixel, uint32_t layout);

}  // namespace host::chip

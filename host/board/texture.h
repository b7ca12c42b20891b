// What the texture units of the 3D engine sample: images with smaller levels, cubes, volumes and tables.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <vector>

#include "host/board/colour.h"
#include "host/board/drawn_pixels.h"
#include "host/board/image.h"
#include "platform/board.h"

namespace host::chip {

struct TextureUnit {
  std::array<uint32_t, 11> words;  // packet registers 0x70-0x7A
  uint32_t control;

  bool IsOn() const { return (control & 15) != 0 && (control >> 16 & 7) != 1; }
  // Of the combiner: gets the texel.
  uint32_t Register() const { return std::countr_zero(control & 15); }
  // The registers of the units that look into their textures by this one's texel.
  uint32_t Names() const { return control >> 8 & 14; }
};

class Texture {
 public:
  // Parts of the sides of a flat texture, a face or a volume.
  struct Place {
    double s, t, r;
    uint32_t face;
  };

  // What is drawn on `targets` may be read before it has arrived.
  Texture(const TextureUnit& unit, const VideoMemory& memory, uint32_t revision, const DrawnPixels& drawn,
          const DrawnPixels::Surfaces& targets);

  uint32_t Word(uint32_t index) const { return unit_->words[index - kPktUnitFilter]; }
  const TextureUnit& Unit() const { return *unit_; }
  bool Exists() const { return Width() != 0 && (Height() != 0 || shape_ == kTable); }
  bool IsCube() const { return shape_ == kCube; }
  bool IsVolume() const { return shape_ == kVolume; }
  uint32_t Width() const { return levels_[0].width; }
  uint32_t Height() const { return levels_[0].height; }
  uint32_t Depth() const { return levels_[0].depth; }
  // What it gives depends on how many texels a pixel covers.
  bool HasDetail() const;

  // Such a unit gives what it reads twice, when it has all registers.
  bool IsAnisotropic() const { return (Word(kPktUnitFilter) & 3) == 3 || (Word(kPktUnitFilter) >> 3 & 3) == 3; }
  // Looks where the texel of another unit says.
  bool IsLookedUp() const { return kind_ == kByAlphaRed || kind_ == kByGreenBlue; }

  // Pixels may be copied as they are, when nothing else is done with them.
  bool HasPixels() const;
  // The texel that a coordinate falls on.
  int32_t Column(double s) const { return Inside(Floor(s * Width()), Width(), kU); }
  int32_t Row(double t) const { return shape_ == kTable ? 0 : Inside(Floor(t * Height()), Height(), kV); }
  // Texels in a row, from one inside the texture on.
  const uint8_t* Ahead(int32_t x, int32_t y, uint32_t& count) const { return Ahead(levels_[0], x, y, 0, count); }
  uint32_t Pixel(int32_t x, int32_t y) const { return Pixel(levels_[0], x, y, 0); }
  // Whether the pixel there is left out.
  bool IsKey(const Place& place) const;
  // Texels with the key count as empty ones then, and the pixel is drawn.
  bool BlendsKey() const { return Word(kPktUnitKeyMask) && Word(kPktUnitWrap) >> 10 & 1; }

  // From the first level.
  Colour Sample(double s, double t) const;
  // From the level that fits pixels which cover so many texels of the first one, as a power of two.
  Colour Sample(const Place& place, double detail) const;
  // By the texel of another unit, in 1/1024 of the texture.
  Colour LookUp(const Colour& index) const;

  uint32_t layout;
  bool filters;  // in the first level

 private:
  enum Kind : uint32_t { kByAlphaRed = 16, kByGreenBlue = 17 };
  enum Shape : uint32_t { kFlat = 0, kCube = 1, kVolume = 2, kTable = 3 };
  enum Axis : uint32_t { kU, kV, kW };
  // Of a face. Small ones lie somewhere inside their image.
  struct Level {
    Image image;
    uint32_t x, y;
    uint32_t width, height, depth;
  };

  static int32_t Floor(double value);
  int32_t Inside(int32_t at, uint32_t size, Axis axis) const;
  const uint8_t* Ahead(const Level& level, int32_t x, int32_t y, int32_t z, uint32_t& count) const;
  uint32_t Pixel(const Level& level, int32_t x, int32_t y, int32_t z) const;
  // Texels are counted from the level's edge, and may lie beyond it.
  Colour Texel(const Level& level, int32_t x, int32_t y, int32_t z) const;
  bool HasKey(uint32_t word) const { return (word & Word(kPktUnitKeyMask)) == Word(kPktUnitKey); }
  Colour Mixed(const Level& level, double x, double y, double z) const;
  Colour FromLevel(uint32_t level, const Place& place, bool isMixed) const;

  const TextureUnit* unit_;
  const DrawnPixels* drawn_;
  DrawnPixels::Surfaces targets_;
  Shape shape_;
  uint32_t kind_, format_;
  uint32_t border_;  // texels on both sides
  bool isTiled_;
  std::vector<Level> levels_;  // face by face
};

// Where a direction comes out of a cube, on the face that it hits or on another one's plane.
uint32_t CubeFace(double x, double y, double z);
Texture::Place OnCube(uint32_t face, double x, double y, double z);

}  // namespace host::chip

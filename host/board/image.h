// Where the pixels of an image lie. Engine, textures and CPU windows all ask here.
#pragma once

#include <cstdint>

#include "host/board/memory.h"

namespace host::chip {

enum class Tiling : uint32_t { Stream = 0, Rows = 1, Source = 2, Target = 3, Texture = 4, Blocks = 5 };

// 0 for codes that name no pixel.
uint32_t FormatBits(uint32_t formatCode);

// An element is a pixel, or a block of 4 x 4 texels. Coordinates count elements.
class Image {
 public:
  // Surface slots have no third word: 0 stands for one slice of any height.
  Image(const VideoMemory& memory, uint32_t address, uint32_t layout, uint32_t heightDepth, uint32_t revision);

  // A stream has no width of its own; every operation reads it in rows as long as it needs.
  void SetPitch(uint32_t elements) { pitch_ = elements; }

  // Elements that lie one behind the other: at most `count` from (x, y) rightwards, or from there leftwards. The
  // pointer is that of the leftmost one.
  uint8_t* Ahead(int32_t x, int32_t y, uint32_t slice, uint32_t& count) const;
  uint8_t* Behind(int32_t x, int32_t y, uint32_t slice, uint32_t& count) const;

  // Where that is, for who has to look first whether there is memory.
  uint32_t Locate(int32_t x, int32_t y, uint32_t slice, uint32_t& count) const;

  // Bits of a one-bit image, first bit uppermost in its byte.
  const uint8_t* BitsFrom(int64_t firstBit, uint32_t count) const;

  // Rows as a CPU window shows them.
  uint32_t WindowPitch() const;
  uint32_t WindowSliceRows() const;

  Tiling kind;
  uint32_t bits;           // per pixel
  uint32_t elementBytes;   // 0 for one-bit images
  uint32_t address, space;
  uint32_t width;          // as the layout word has it
  uint32_t columns;        // elements in a stored row
  uint32_t height, depth;

 private:
  struct Place { uint32_t element, run; };  // offset from the start; length of the run that holds it, a power of two
  Place Find(uint32_t x, uint32_t y, uint32_t slice) const;
  uint32_t TileIndex(uint32_t column, uint32_t row, uint32_t slice) const;

  const VideoMemory* memory_;
  uint32_t pitch_;
  uint32_t tileColumns_;
  bool early_;  // revisions below 4 have higher tiles
};

}  // namespace host::chip

/*
 * Turns the coordinates of a pixel or block into its place in memory for each kind of tiling. The
 * constructor takes the layout words apart, and Find gives an element's offset and the length of
 * the run that holds it. Locate, Ahead and Behind cut the caller's count to that run, so a caller
 * has to go on in a loop until it has everything. The window methods work out the padded sizes for
 * CPU windows.
 */
#include "host/board/image.h"

#include <algorithm>
#include <bit>

#include "platform/board.h"

namespace host::chip {

namespace {

constexpr uint32_t kTileWidth = 32;
constexpr uint32_t kWidestWindow = 8192;

// Cubes and tables keep something else where others have their depth.
uint32_t DepthOf(uint32_t layout, uint32_t heightDepth) {
  bool hasDepth = !(layout >> 19 & 1);
  return hasDepth ? std::max(heightDepth >> 16 & 0xFFF, 1u) : 1;
}

uint32_t RoundUp(uint32_t value, uint32_t unit) { return (value + unit - 1) / unit * unit; }

}  // namespace

uint32_t FormatBits(uint32_t formatCode) {
  switch (formatCode) {
    case 0x00: case 0x02: case 0x04: case 0x05: return 1;
    case 0x08: return 4;
    case 0x09: case 0x0A: case 0x0B: case 0x0C: case 0x10: case 0x11: case 0x12: return 8;
    case 0x20: case 0x21: case 0x22: case 0x24: case 0x25: case 0x26: case 0x27: case 0x28:
    case 0x2A: case 0x2B: case 0x2C: case 0x2D: case 0x2E: return 16;
    case 0x30: case 0x32: case 0x33: case 0x34: case 0x36: case 0x38: case 0x3A: case 0x3B: return 32;
    default: return 0;
  }
}

Image::Image(const VideoMemory& memory, uint32_t addressWord, uint32_t layout, uint32_t heightDepth, uint32_t revision)
    : kind(static_cast<Tiling>(layout >> 16 & 7)),
      bits(FormatBits(layout >> 24 & 0x3F)),
      address(addressWord & ~3u),
      space(addressWord & 3),
      width(layout & 0x3FFF),
      height(heightDepth & 0x3FFF),
      depth(DepthOf(layout, heightDepth)),
      memory_(&memory),
      early_(revision < 4) {
  uint32_t rounded = RoundUp(width, kTileWidth);
  tileColumns_ = rounded / kTileWidth;
  columns = kind == Tiling::Blocks ? rounded / 4 : rounded;
  // A block has 16 texels, hence 16 * bits / 8 bytes: 8 at four bits a texel, 16 at eight.
  elementBytes = kind == Tiling::Blocks ? 2 * bits : bits / 8;
  pitch_ = columns;
}

// Neighbours in x, y and slice lie in different banks of the memory, hence the exchanges.
uint32_t Image::TileIndex(uint32_t column, uint32_t row, uint32_t slice) const {
  // The exchange needs an even number of columns, or the last one's partner would lie in the next
  // row. With four columns and depth 1, column 2 of row 1 becomes column 3, index 7.
  uint32_t swapColumn = tileColumns_ % 2 == 0 ? row & 1 : 0;
  uint32_t swapSlice = depth % 2 == 0 ? (column ^ row) & 1 : 0;
  return (swapSlice ^ slice) + ((column ^ swapColumn) + row * tileColumns_) * depth;
}

Image::Place Image::Find(uint32_t x, uint32_t y, uint32_t slice) const {
  switch (kind) {
    case Tiling::Stream:
    case Tiling::Rows: {
      uint32_t rows = slice ? slice * RoundUp(height, 2) : 0;
      return {(y + rows) * pitch_ + x, 1u << 31};
    }
    case Tiling::Source:
    case Tiling::Target: {
      uint32_t tileRows = early_ ? 32 : 16;
      uint32_t tile = TileIndex(x / kTileWidth, y / tileRows, slice);
      // With four tile columns, depth 1 and tiles of 16 rows, (40, 20) is in column 1 of row 1,
      // exchanged to tile 4: element (4 * 16 + 4) * 32 + 8 = 2184.
      return {(tile * tileRows + y % tileRows) * kTileWidth + x % kTileWidth, kTileWidth};
    }
    case Tiling::Texture:
    case Tiling::Blocks: break;
    default: Stop("there is no tiling kind %u", static_cast<uint32_t>(kind));
  }

  uint32_t side = kind == Tiling::Blocks ? 4 : 1;  // texels
  if (space != kMemoryVideo) {
    // Small tiles that the processor writes itself: squares of 4 x 4 texels, eight of them in a row.
    uint32_t row = y * side / 16;
    uint32_t tile = (row * tileColumns_ + x * side / kTileWidth) * depth + slice;
    if (kind == Tiling::Blocks) return {tile * 32 + y % 4 * 8 + x % 8, 8};
    uint32_t inTile;
    // Each 16 bytes hold four rows, 4 texels wide at 8 bits, 2 at 16 and 1 at 32, which is also
    // the run. At 8 bits, (5, 6) gives 1 + 8 + 16 + 128 = 153.
    switch (bits) {
      case 8: inTile = (x & 3) + ((y & 3) << 2) + ((x >> 2 & 7) << 4) + ((y >> 2 & 3) << 7); break;
      case 16: inTile = (x & 1) + ((y & 3) << 1) + ((x >> 1 & 15) << 3) + ((y >> 2 & 3) << 7); break;
      default: inTile = ((x & 31) << 2) + (y & 3) + ((y >> 2 & 3) << 7); break;
    }
    return {tile * 512 + inTile, bits == 8 ? 4u : bits == 16 ? 2u : 1u};
  }

  uint32_t texelRow = y * side;
  uint32_t run = kTileWidth / side;
  // Early chips lay two units side by side where an image is high enough. Those of wide texels have half the rows.
  uint32_t rows = early_ && bits == 32 ? run / 2 : run;
  uint32_t unit = TileIndex(x * side / kTileWidth, texelRow / (early_ ? 2 * rows * side : 32), slice);
  // Height 0 means that it isn't known, and counts as high.
  bool isLow = height != 0 && height <= rows * side;
  // The two units of a pair lie above each other in the image: at 16 bits, row 40 of the first
  // column is row 8 of unit 1. Slices 2 and 3 of every four have the halves exchanged.
  if (early_ && !isLow) unit = 2 * unit + ((texelRow / (rows * side) ^ slice >> 1) & 1);
  return {(unit * rows + y % rows) * run + x % run, run};
}

uint32_t Image::Locate(int32_t x, int32_t y, uint32_t slice, uint32_t& count) const {
  Place place = Find(x, y, slice);
  // From x = 30 in a run of 32, two elements are left, however many are asked for.
  count = std::min(count, place.run - (x & (place.run - 1)));
  return address + place.element * elementBytes;
}

uint8_t* Image::Ahead(int32_t x, int32_t y, uint32_t slice, uint32_t& count) const {
  uint32_t start = Locate(x, y, slice, count);
  return memory_->At(space, start, count * elementBytes);
}

uint8_t* Image::Behind(int32_t x, int32_t y, uint32_t slice, uint32_t& count) const {
  Place place = Find(x, y, slice);
  // From x = 33 leftwards only 33 and 32 share a run of 32, so the pointer goes back by one.
  count = std::min(count, (x & (place.run - 1)) + 1);
  return memory_->At(space, address + (place.element - (count - 1)) * elementBytes, count * elementBytes);
}

const uint8_t* Image::BitsFrom(int64_t firstBit, uint32_t count) const {
  // The shift rounds down for negative bits, too. Bits 6 to 9 touch two bytes, and the caller
  // still has to skip the first firstBit & 7 bits.
  int64_t first = firstBit >> 3;
  uint32_t bytes = static_cast<uint32_t>(((firstBit + count + 7) >> 3) - first);
  return memory_->At(space, address + static_cast<uint32_t>(first), bytes);
}

uint32_t Image::WindowPitch() const {
  // A width of 100 at 32 bits takes 128 pixels, or 512 bytes.
  uint32_t pixels = width >= kWidestWindow ? kWidestWindow : std::bit_ceil(std::max(width, kTileWidth));
  return bits * pixels / 8;
}

uint32_t Image::WindowSliceRows() const {
  // These are the tile heights that Find uses, so both have to change together. A height of 100 in
  // units of 32 gives 128 rows.
  uint32_t unit;
  if (kind == Tiling::Source || kind == Tiling::Target) {
    unit = early_ ? 32 : 16;
  } else if (!early_) {
    unit = 32;
  } else if (bits == 32) {
    unit = height > 16 ? 32 : 16;
  } else {
    unit = height > 32 ? 64 : 32;
  }
  return std::bit_ceil(RoundUp(height, unit));
}

}  // namespace host::chip

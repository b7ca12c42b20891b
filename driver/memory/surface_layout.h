// An image in video or non-local memory, as five words that the hardware and every other subsystem read alike. All
// alignment rules of the board live here.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "driver/core/chip_revision.h"

enum class Tiling : uint32_t { Buffer = 0, Linear = 1, Source = 2, Target = 3, Texture = 4, Blocks = 5 };

// Where the engine finds an address: bits 0-1 of a placement word.
enum class AddressSpace : uint32_t { Local = 0, Unplaced = 1, NonLocal = 2, Bus = 3 };

struct SurfaceLayout {
  uint32_t placement;     // offset in its address space, address space in bits 0-1
  uint32_t widthFormat;   // 0-13 width, 16-18 tiling, 19-20 mode, 24-29 format code
  uint32_t heightDepth;   // 0-13 height, 16-27 depth
  uint32_t linearBytes;   // size of a Tiling::Buffer
  uint32_t chipWord;

  uint32_t Width() const { return widthFormat & 0x3FFF; }
  Tiling Kind() const { return static_cast<Tiling>(widthFormat >> 16 & 7); }
  uint32_t Format() const { return widthFormat >> 24 & 0x3F; }
  uint32_t Height() const { return heightDepth & 0x3FFF; }
  uint32_t Depth() const { return heightDepth >> 16 & 0xFFF; }
  AddressSpace Space() const { return static_cast<AddressSpace>(placement & 3); }
  void SetSpace(AddressSpace space) { placement = (placement & ~3u) | static_cast<uint32_t>(space); }
  bool IsLaterChip() const { return ::IsLaterChip(chipWord); }
};
static_assert(sizeof(SurfaceLayout) == 20);

inline constexpr uint32_t kLargestSide = 0x3FFF;  // that a layout can hold

void SurfaceLayoutInit(SurfaceLayout* layout);
void LayoutSetWidthFormat(SurfaceLayout* layout, uint32_t width, Tiling kind, uint32_t format, uint32_t mode);
uint32_t* LayoutSetHeightDepth(SurfaceLayout* layout, uint32_t height, uint32_t depth);

// By format code.
inline constexpr struct PixelSizes {
  uint8_t bits[64] = {};

  constexpr PixelSizes() {
    for (int code : {0x00, 0x02, 0x04, 0x05}) bits[code] = 1;
    for (int code : {0x08}) bits[code] = 4;
    for (int code : {0x09, 0x0A, 0x0B, 0x0C, 0x10, 0x11, 0x12}) bits[code] = 8;
    for (int code : {0x20, 0x21, 0x22, 0x24, 0x25, 0x26, 0x27, 0x28, 0x2A, 0x2B, 0x2C, 0x2D, 0x2E}) bits[code] = 16;
    for (int code : {0x30, 0x32, 0x33, 0x34, 0x36, 0x38, 0x3A, 0x3B}) bits[code] = 32;
  }
} kPixelSizes;
inline uint32_t SurfaceBitsPerPixel(const SurfaceLayout& layout) { return kPixelSizes.bits[layout.Format()]; }
uint32_t SurfaceAlignUnit();
// `wholeAllocation`: the image is an allocation of its own, not packed inside another one.
uint32_t SurfaceBaseAlignment(const SurfaceLayout& layout, uint32_t wholeAllocation);
uint32_t SurfaceHeightAlignment(const SurfaceLayout& layout);
// On early boards low textures have tiles of half the height. Draws aren't told how high their target is: they would
// find the first column of tiles only, and change others' memory in place of the rest.
bool DrawsWouldMiss(const SurfaceLayout& layout);
// 0xFFFFFFFF when the image has no size that 32 bits can hold.
uint32_t SurfaceLayoutSize(const SurfaceLayout& layout, uint32_t wholeAllocation);
int32_t SurfacePitch(const SurfaceLayout& layout);
int32_t SurfaceFootprint(const SurfaceLayout& layout);
// A buffer as an image of 32-bit texels that the 3D engine can take. The result is the image's size in bytes; 0 for
// formats that aren't folded.
uint32_t LinearBufferLayout(uint32_t bytes, uint32_t format, uint32_t* rows, uint32_t* rowTexels);

uint32_t NextPow2(uint32_t value);
uint32_t NextPow2Min32(uint32_t value);
constexpr uint32_t AlignUp(uint32_t value, uint32_t alignment) { return (value + alignment - 1) & ~(alignment - 1); }
constexpr bool IsPowerOfTwo(uint32_t value) { return value && !(value & (value - 1)); }

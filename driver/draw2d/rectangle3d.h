// Rectangles of the 3D engine, where 2D drawing needs what only that one can: scaled, turned, blended and shaded
// pixels. Its targets lie in slot 0. Get memory before setting the engine's state: others may be evicted for it, and
// that draws, too.
#pragma once

#include <algorithm>

#include "driver/draw2d/surface_bind.h"
#include "driver/ring/fences.h"
#include "driver/surface/dma_transfer.h"

// The engine takes floats, and the caller's floating-point state stays as it is: `value` / 2^shift.
constexpr uint32_t FloatBits(int32_t value, uint32_t shift = 0) {
  if (value == 0) return 0;
  const uint32_t sign = static_cast<uint32_t>(value) & 1u << 31, size = sign ? -static_cast<uint32_t>(value) : value;
  const uint32_t zeros = __builtin_clz(size);
  // The first digit is always 1, and counts as one more of the exponent.
  return sign + ((157 - zeros - shift) << 23) + (size << zeros >> 8);
}
static_assert(FloatBits(1) == 0x3F800000 && FloatBits(-3) == 0xC0400000 && FloatBits(96, 7) == 0x3F400000);

// `part` / `whole`, neither of them beyond 16383, nor the part beyond the whole.
constexpr uint32_t FractionBits(uint32_t part, uint32_t whole) {
  if (part == 0) return 0;
  uint32_t shift = __builtin_clz(part) - __builtin_clz(whole);
  if (part << shift < whole) ++shift;
  // 23 digits behind the point, in two steps of 32 bits, and the last one rounded.
  const uint32_t first = ((part << shift) - whole) << 18, second = first % whole << 6;
  return ((127 - shift) << 23) + (((first / whole << 6 | second / whole) + 1) >> 1);
}
static_assert(FractionBits(1, 1) == 0x3F800000 && FractionBits(1, 3) == 0x3EAAAAAB &&
              FractionBits(16382, 16383) == 0x3F7FFC00);

inline constexpr uint32_t kFloatOne = 0x3F800000;

// Control words of texture units.
inline constexpr uint32_t kUnit0Texture = 0x40101, kUnit0Off = 0x1000F, kUnit1Off = 0x1000E;
inline constexpr uint32_t kStageTakesTexel = 0x400400;  // kPktStageOutput
inline constexpr uint32_t kControlRectangle = 0x2410CC;

inline void BindTarget3d(CDevSurface* target) {
  BindSource(target);
  target->flags &= ~(kDevZero | kDevCpuCopy);
}

// The layout word of a surface that is read as a texture.
inline uint32_t TextureLayout(const CDevSurface* surface) {
  constexpr uint32_t kKept = 0xC0FAFFFF, kTiling = static_cast<uint32_t>(Tiling::Source) << 16;
  return (surface->layout.widthFormat & kKept) | kTiling | (surface->formatCode & 0x3F) << 24;
}

// Calls visit(start, end, isFirst) for what each tile has of an axis.
template <class Visit>
void ForTiles(LONG start, LONG end, LONG side, bool isBackward, Visit visit) {
  const LONG first = start / side, last = (end - 1) / side;
  for (LONG i = 0; i <= last - first; ++i) {
    const LONG tile = isBackward ? last - i : first + i;
    visit(std::max(start, tile * side), std::min(end, (tile + 1) * side), i == 0);
  }
}

// Where a column and a row at which tiles begin lie in the surface's memory: it has its pixels in columns of tiles.
inline uint32_t TileOffset(const CDevSurface* surface, POINTL at) {
  const uint32_t rows = SurfaceHeightAlignment(surface->layout),
                 width = AlignUp(surface->layout.Width(), SurfaceAlignUnit());
  return (at.x * rows + at.y * width) * surface->bytesPerPixel;
}

// Texture coordinates of a corner, as floats.
struct TexturePoint { uint32_t s, t; };

// Three corners: top left, top right, bottom left. The last one draws.
inline constexpr uint32_t kTexturedRectangleWords = 30;
inline uint32_t* PutTexturedRectangle(uint32_t* at, const RECTL& to, const TexturePoint (&from)[3]) {
  const uint32_t left = FloatBits(to.left), top = FloatBits(to.top), right = FloatBits(to.right),
                 bottom = FloatBits(to.bottom);
  at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kPktVertexTexture>(at, 0, 0, from[0].t, from[0].s);
  at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kPktVertexX>(at, kFloatOne, 0, top, left);
  at = PutPacket<kPktVertex0 + 1, kPktVertexZ, kPktVertexY, kPktVertexTexture>(at, 0, 0, from[1].t, from[1].s);
  at = PutPacket<kPktVertex0 + 1, kPktVertexZ, kPktVertexY, kPktVertexX>(at, kFloatOne, 0, top, right);
  at = PutPacket<kPktVertex0 + 2, kPktVertexZ, kPktVertexY, kPktVertexTexture>(at, 0, 0, from[2].t, from[2].s);
  return PutPacket<kPktVertex0 + 2, kPktVertexZ, kPktVertexYLast, kPktVertexX>(at, kFloatOne, 0, bottom, left);
}

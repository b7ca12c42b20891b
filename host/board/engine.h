// The drawing engine: its registers, the 2D operations, and textured rectangles.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <memory>

#include "host/board/colour.h"
#include "host/board/combiner.h"
#include "host/board/drawn_pixels.h"
#include "host/board/fog.h"
#include "host/board/fragments.h"
#include "host/board/image.h"
#include "host/board/memory.h"
#include "host/board/texture.h"

namespace host::chip {

struct Primitive;

// Edges as everywhere: right and bottom lie outside.
struct Area {
  int32_t left, top, right, bottom;
};
inline Area Intersect(const Area& a, const Area& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

// How source and target pixels go together: a truth table for each bit, and the bits that are written at all.
struct Mix {
  uint32_t both, sourceOnly, targetOnly, none, mask;

  Mix(uint32_t table, uint32_t mask);
  template <typename Pixel>
  bool IsPlainCopy() const;
  template <typename Pixel>
  Pixel Apply(Pixel source, Pixel target) const {
    uint32_t s = source, t = target;
    uint32_t result = (s & t & both) | (s & ~t & sourceOnly) | (~s & t & targetOnly) | (~s & ~t & none);
    return static_cast<Pixel>((result & mask) | (t & ~mask));
  }
};

class Engine {
 public:
  Engine(VideoMemory& memory, uint32_t revision);

  // Corners that come in frames needn't make rectangles.
  void Write(uint32_t index, uint32_t value, bool isInFrame = false);
  void Draw(const Primitive& primitive);
  uint32_t Register(uint32_t index) const { return registers_[index]; }
  uint64_t Pixels() const { return pixels_; }
  const std::array<TextureUnit, 4>& Units() const { return units_; }
  const Combiner& Stages() const { return combiner_; }
  const Fog& FogState() const { return fog_; }

  bool smoothsEdges = false;
  std::map<uint32_t, uint32_t> depthHeights;  // by the address word; only tests know them

 private:
  // A corner of a rectangle: position, colour, texture coordinates and so on, each {x, y, z, w}.
  using Attribute = std::array<float, 4>;
  using Corner = std::array<Attribute, 16>;

  void ClearDepth();
  void ResolveFragments();
  bool MarksFragments() const;
  // By the pixel of the depth surface.
  bool IsForgotten(uint32_t depth) const { return MarksFragments() && !(depth & kHasFragments); }
  Image Surface(uint32_t slot) const;
  Area Clip(int32_t reach) const;
  DrawnPixels::Surfaces Targets() const { return {registers_[kPktSurface0], registers_[kPktSurface1]}; }

  void Execute();
  template <typename Pixel>
  void Execute(const Image& target);
  template <typename Pixel>
  void Fill(const Image& target);
  template <typename Pixel>
  void Copy(const Image& target);
  template <typename Pixel>
  void Expand(const Image& target);
  template <typename Pixel>
  void Line(const Image& target);
  // Pixels to be written, in a row from x on: at most `count`.
  template <typename Pixel>
  Pixel* Ahead(const Image& target, int32_t x, int32_t y, uint32_t& count) {
    uint8_t* data = target.Ahead(x, y, 0, count);
    pixels_ += count;
    return reinterpret_cast<Pixel*>(data);
  }

  // The 3D engine's rectangles, see rectangle.cpp.
  struct Span;
  struct Painter;
  struct RectanglePainter;
  struct PrimitivePainter;
  void WriteCorner(uint32_t index, uint32_t value, bool isInFrame);
  void DrawCorners();
  PrimitivePainter* Painting();
  void DrawRectangle();
  template <typename Pixel>
  void DrawRectangle(const Image& target);
  Colour Blend(const Colour& source, const Colour& target, bool isAlphaAlike) const;
  bool PassesAlphaTest(double alpha) const;

  VideoMemory& memory_;
  const uint32_t revision_;
  std::array<uint32_t, 256> registers_{};
  uint64_t pixels_ = 0;

  Combiner combiner_;
  Fog fog_;
  std::array<TextureUnit, 4> units_{};
  uint32_t unit_ = 0;  // whose control word was written last: the other words go there
  std::array<Corner, 4> corners_{};  // the last one is that of a square
  Attribute attribute_{};
  uint32_t corner_ = 0;
  bool isLastCorner_ = false;

  std::map<uint32_t, Fragments> fragments_;  // by the address of their buffer
  std::shared_ptr<PrimitivePainter> painter_;  // until a register changes
  DrawnPixels drawn_;
};

}  // namespace host::chip

// Rectangles of the 3D engine: three corners with texture coordinates and colours, the fourth follows. Texels go
// through the combiner, the alpha test and the blend into the target.
#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>
#include <vector>

#include "host/board/painter.h"
#include "platform/board.h"

namespace host::chip {

namespace {

enum Coordinate { kX, kY, kZ, kW };

// Attributes count from the position's X register, which makes the position attribute 0.
constexpr uint32_t kTextureCoordinates = kPktVertexTexture - kPktVertexX;
constexpr uint32_t kVertexColour = kPktVertexColour - kPktVertexX;
constexpr uint32_t kPrimitiveClass = 0x7F, kNoVertexFetch = 0x60;

}  // namespace

// Gathers the corners from single register writes. W also names the corner, Z and Y are only kept,
// and X stores the attribute, so X must be written last. Parts that aren't sent again keep their
// former value.
void Engine::WriteCorner(uint32_t index, uint32_t value, bool isInFrame) {
  float number = std::bit_cast<float>(value);
  if (index < kPktVertexZ) {
    corner_ = index - kPktVertex0;
    attribute_[kW] = number;
  } else if (index == kPktVertexZ) {
    attribute_[kZ] = number;
  } else if (index == kPktVertexY || index == kPktVertexYLast) {
    attribute_[kY] = number;
    isLastCorner_ = index == kPktVertexYLast;
  } else {
    attribute_[kX] = number;
    if (corner_ >= corners_.size()) return;
    const uint32_t attribute = index - kPktVertexX;
    // The mark set by kPktVertexYLast holds for one attribute and is taken back here.
    const bool isLast = std::exchange(isLastCorner_, false);
    // Whoever draws by primitives sends again only what changes from one corner to the next.
    if (isInFrame && (registers_[kPktPrimitive] & kPrimitiveClass) != kNoVertexFetch) {
      // An attribute counts for this corner and all behind it until one of them sends its own. A
      // colour sent at corner 0 and again at 2 leaves 0 and 1 with the first, 2 and 3 with the
      // second.
      for (uint32_t i = corner_; i < corners_.size(); ++i) corners_[i][attribute] = attribute_;
      if (isLast) DrawCorners();
      return;
    }
    corners_[corner_][attribute] = attribute_;
    // Only the position starts the drawing, so colours and texture coordinates must be sent before
    // it. Corners 0 to 2 are enough.
    if (isLast && attribute == 0 && corner_ < 3) DrawRectangle();
  }
}

// How an attribute runs over the rectangle.
struct Engine::Span {
  // Corner 1 ends the top edge and corner 2 the left one; the fourth isn't looked at. From 0 to 64
  // over 32 columns the step is 2, a `point` of 1/64 makes it start at 0.03125, and column 3 has
  // 6.03125. Width and height mustn't be zero.
  Span(const std::array<Corner, 4>& corners, uint32_t attribute, int32_t width, int32_t height, double point) {
    for (uint32_t part = 0; part < 4; ++part) {
      double start = corners[0][attribute][part];
      across[part] = (corners[1][attribute][part] - start) / width;
      down[part] = (corners[2][attribute][part] - start) / height;
      first[part] = start + (across[part] + down[part]) * point;
    }
  }
  double At(uint32_t part, int32_t column, int32_t row) const {
    return first[part] + across[part] * column + down[part] * row;
  }
  double first[4], across[4], down[4];
};

void Engine::DrawRectangle() {
  if ((registers_[kPktControl] & kControlOperation) != kOperationRectangle3d) return;
  Image target = Surface(0);
  switch (target.elementBytes) {
    case 1: return DrawRectangle<uint8_t>(target);
    case 2: return DrawRectangle<uint16_t>(target);
    case 4: return DrawRectangle<uint32_t>(target);
    default: Stop("a rectangle on an image of %u bits", target.bits);
  }
}

// Everything that stays the same over the rectangle.
struct Engine::RectanglePainter : Painter {
  RectanglePainter(Engine& engine, int32_t width, int32_t height);
  // Texels that go into the target as they are, from a column of the rectangle on: at most `count`.
  const uint8_t* Texels(int32_t column, int32_t row, uint32_t& count) const;
  // False when the pixel stays as it is.
  bool Shade(int32_t column, int32_t row, int32_t x, int32_t y, uint32_t old, uint32_t& pixel);

  Span position, vertexColour, secondColour;
  std::vector<Span> coordinates;  // of each texture
  bool isCopy, hasKey = false;
  std::vector<int32_t> columns;  // of the texture, when it is copied without being turned
};

Engine::RectanglePainter::RectanglePainter(Engine& engine, int32_t width, int32_t height)
    : Painter(engine, true),
      position(engine.corners_, 0, width, height, kSamplePoint),
      vertexColour(engine.corners_, kVertexColour, width, height, kSamplePoint),
      secondColour(engine.corners_, kVertexColour + 1, width, height, kSamplePoint) {
  for (size_t k = 0; k < textures.size(); ++k) {
    // Shade samples by two coordinates alone, so kinds above 1 are refused unless they are looked
    // up through another unit's texel.
    if ((textures[k].Unit().control >> 19 & 31) > 1 && !textures[k].IsLookedUp())
      Stop("texture unit %u of a rectangle has control word 0x%08X", units[k], textures[k].Unit().control);
    // A filter counts from the texels' centres itself.
    coordinates.emplace_back(engine.corners_, kTextureCoordinates + units[k], width, height,
                             textures[k].filters ? 0 : kSamplePoint);
    hasKey |= textures[k].Word(kPktUnitKeyMask) != 0;
  }
  // The bits of both layouts that must agree before a texel can go into the target unconverted.
  constexpr uint32_t kPixelFormat = 0x3Fu << 24 | 3u << 30;
  // A copy needs a single unfiltered texture and nothing behind it that could change the pixel or
  // drop it. A key is allowed, as Shade tests it before copying.
  isCopy = engine.combiner_.IsPlainTexel() && !blends && !(engine.registers_[kPktAlphaTest] & 1) && !depthTest.IsOn() &&
           !engine.fog_.IsOn() && textures.size() == 1 && !textures[0].filters && textures[0].HasPixels() &&
           !textures[0].BlendsKey() &&
           ((textures[0].layout ^ targetLayout) & kPixelFormat) == 0;
  // Copying in runs needs more: no key, since that is tested pixel by pixel, and a texture that is
  // neither turned nor slanted, so that its column follows from x alone and its row from y alone.
  // Otherwise `columns` stays empty, which sends DrawRectangle to Shade.
  if (!isCopy || hasKey || coordinates[0].across[kY] != 0 || coordinates[0].down[kX] != 0) return;
  columns.resize(width);
  for (int32_t column = 0; column < width; ++column)
    columns[column] = textures[0].Column(coordinates[0].At(kX, column, 0));
}

const uint8_t* Engine::RectanglePainter::Texels(int32_t column, int32_t row, uint32_t& count) const {
  // Counts while the texture's columns follow each other: 4, 5, 6, 6 makes a run of 3, but a
  // texture stretched to 4, 4, 5 gives runs of 1 at first. Ahead may shorten the run again.
  uint32_t together = 1;
  while (together < count && columns[column + together] == columns[column] + static_cast<int32_t>(together)) ++together;
  count = together;
  return textures[0].Ahead(columns[column], textures[0].Row(coordinates[0].At(kY, 0, row)), count);
}

bool Engine::RectanglePainter::Shade(int32_t column, int32_t row, int32_t x, int32_t y, uint32_t old, uint32_t& pixel) {
  auto s = [&](size_t k) { return coordinates[k].At(kX, column, row); };
  auto t = [&](size_t k) { return coordinates[k].At(kY, column, row); };
  // Keys are tested before any other work, and a match in one texture drops the pixel.
  for (size_t k = 0; hasKey && k < textures.size(); ++k)
    if (textures[k].IsKey({s(k), t(k), 0, 0})) return false;
  if (isCopy) {
    pixel = textures[0].Pixel(textures[0].Column(s(0)), textures[0].Row(t(0)));
    return true;
  }
  ReadTexels([&](size_t k, const Sources&) { return textures[k].Sample(s(k), t(k)); });
  auto take = [&](uint32_t reg, const Span& colour) {
    if (!Reads(reg)) return;
    // Colours of the corners run from 0 to 1. Whatever lies outside is cut off before kOne brings
    // them to the combiner's scale.
    for (uint32_t part = 0; part < 4; ++part)
      registers[reg][part] = std::clamp(colour.At(part, column, row), 0.0, 1.0) * kOne;
  };
  take(Combiner::kVertexColour, vertexColour);
  take(Combiner::kSecondColour, secondColour);
  return Finish(position.At(kZ, column, row), 1, x, y, old, pixel);
}

template <typename Pixel>
void Engine::DrawRectangle(const Image& target) {
  Mix mix(registers_[kPktControl] >> kControlMixShift, registers_[kPktWriteMask]);
  auto position = [&](uint32_t corner, Coordinate c) {
    return static_cast<int32_t>(std::floor(corners_[corner][0][c]));
  };
  // Right and bottom lie outside: corners at 10.6 and 20.2 cover columns 10 to 19. Empty and
  // mirrored rectangles return before the painter is built, whose spans divide by width and
  // height.
  Area area = {position(0, kX), position(0, kY), position(1, kX), position(2, kY)};
  if (area.left >= area.right || area.top >= area.bottom) return;
  RectanglePainter painter(*this, area.right - area.left, area.bottom - area.top);
  if (!painter.hasTextures) return;

  // Clipped only after the spans are fixed, and columns still count from the unclipped edge. A
  // rectangle that begins at -5 has its column 5 at x = 0, so clipping doesn't shift the texture.
  Area drawn = Intersect(area, Clip(kEngine3dReach));
  for (int32_t y = drawn.top; y < drawn.bottom; ++y) {
    for (int32_t x = drawn.left; x < drawn.right;) {
      // Starts as the rest of the row. Texels and then Ahead may shorten it to what lies together
      // in the texture and in the target, and the loop goes on behind that.
      uint32_t count = drawn.right - x;
      const Pixel* texels = nullptr;
      if (!painter.columns.empty())
        texels = reinterpret_cast<const Pixel*>(painter.Texels(x - area.left, y - area.top, count));
      Pixel* to = Ahead<Pixel>(target, x, y, count);
      for (uint32_t i = 0; i < count; ++i) {
        if (texels) {
          to[i] = mix.Apply(texels[i], to[i]);
          continue;
        }
        uint32_t pixel;
        // Shade gets the old pixel for blending, and the mix combines the result with it once
        // more.
        if (!painter.Shade(x + i - area.left, y - area.top, x + i, y, to[i], pixel)) continue;
        to[i] = mix.Apply(static_cast<Pixel>(pixel), to[i]);
      }
      // The whole run is noted as drawn, even where Shade left pixels as they were.
      drawn_.Add(DrawnPixels::kColours, painter.targets, to, count * sizeof(Pixel));
      x += count;
    }
  }
}

}  // namespace host::chip

// Rectangles of the 3D engine: three corners with texture coordinates and colours, the fourth follows. Texels go
// through the combiner, the alpha test and the blend into the target.
#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>
#include <vector>

#include "host/board/engine.h"
#include "platform/board.h"

namespace host::chip {

namespace {

enum Coordinate { kX, kY, kZ, kW };

// Pixels are sampled just inside their corner, so that a copy 1:1 takes the same texels with and without half a texel
// in its coordinates. A filter counts from the texels' centres itself.
constexpr double kSamplePoint = 1.0 / 64;

constexpr uint32_t kTextureCoordinates = kPktVertexTexture - kPktVertexX;
constexpr uint32_t kVertexColour = kPktVertexColour - kPktVertexX;

}  // namespace

void Engine::WriteCorner(uint32_t index, uint32_t value) {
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
    if (corner_ < corners_.size()) corners_[corner_][index - kPktVertexX] = attribute_;
    bool isComplete = std::exchange(isLastCorner_, false) && index == kPktVertexX && corner_ < corners_.size();
    if (isComplete) DrawRectangle();
  }
}

// How an attribute runs over the rectangle.
struct Engine::Span {
  Span(const std::array<Corner, 3>& corners, uint32_t attribute, int32_t width, int32_t height, double point) {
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
struct Engine::Painter {
  Painter(Engine& engine, int32_t width, int32_t height);
  // Texels that go into the target as they are, from a column of the rectangle on: at most `count`.
  const uint8_t* Texels(int32_t column, int32_t row, uint32_t& count) const;
  // False when the pixel stays as it is.
  bool Shade(int32_t column, int32_t row, uint32_t old, uint32_t& pixel);

  Engine& engine;
  uint32_t targetLayout;
  Span vertexColour;
  std::vector<Texture> textures;
  std::vector<Span> coordinates;  // of each texture
  Combiner::Registers registers{};
  bool hasTextures = true, blends, isCopy;
  std::vector<int32_t> columns;  // of the texture, when it is copied without being turned
  // What the combiner took last, and made of it: neighbours are often alike.
  std::array<Colour, 4> lastTexels{};
  Colour lastColour{};
  bool hasLast = false;
};

Engine::Painter::Painter(Engine& engine, int32_t width, int32_t height)
    : engine(engine),
      targetLayout(engine.registers_[kPktSurface0 + 1]),
      vertexColour(engine.corners_, kVertexColour, width, height, kSamplePoint),
      blends(engine.registers_[kPktBlend] & 1) {
  // Units are often left on that no stage asks for, and needn't name a texture then. A table comes behind the unit that
  // looks into it.
  engine.combiner_.Prepare(engine.registers_[kPktControl] & kControlAllStages);
  uint32_t tables = 0;  // by register
  for (uint32_t k = engine.units_.size(); k-- > 0;) {
    const TextureUnit& unit = engine.units_[k];
    if (!unit.IsOn() || !(engine.combiner_.Reads(unit.Register()) || unit.Names() & tables)) continue;
    Texture texture(unit, engine.memory_, engine.revision_);
    hasTextures &= texture.Exists();
    if (texture.IsLookedUp()) tables |= 1u << unit.Register();
    textures.push_back(texture);
    coordinates.emplace_back(engine.corners_, kTextureCoordinates + k, width, height,
                             texture.filters ? 0 : kSamplePoint);
  }
  std::reverse(textures.begin(), textures.end());
  std::reverse(coordinates.begin(), coordinates.end());

  constexpr uint32_t kPixelFormat = 0x3Fu << 24 | 3u << 30;
  isCopy = engine.combiner_.IsPlainTexel() && !blends && !(engine.registers_[kPktAlphaTest] & 1) &&
           textures.size() == 1 && !textures[0].filters && textures[0].HasPixels() &&
           ((textures[0].layout ^ targetLayout) & kPixelFormat) == 0;
  if (!isCopy || textures[0].Word(kPktUnitKeyMask) != 0 || coordinates[0].across[kY] != 0 ||
      coordinates[0].down[kX] != 0)
    return;
  columns.resize(width);
  for (int32_t column = 0; column < width; ++column)
    columns[column] = textures[0].Column(coordinates[0].At(kX, column, 0));
}

const uint8_t* Engine::Painter::Texels(int32_t column, int32_t row, uint32_t& count) const {
  uint32_t together = 1;
  while (together < count && columns[column + together] == columns[column] + static_cast<int32_t>(together)) ++together;
  count = together;
  return textures[0].Ahead(columns[column], textures[0].Row(coordinates[0].At(kY, 0, row)), count);
}

bool Engine::Painter::Shade(int32_t column, int32_t row, uint32_t old, uint32_t& pixel) {
  if (!isCopy) std::fill_n(registers.begin(), Combiner::kWritable, Colour{});
  for (size_t k = 0; k < textures.size(); ++k) {
    const Texture& texture = textures[k];
    double s = coordinates[k].At(kX, column, row), t = coordinates[k].At(kY, column, row);
    if (texture.IsKey(s, t)) return false;
    if (isCopy) {
      pixel = texture.Pixel(texture.Column(s), texture.Row(t));
      return true;
    }
    Colour& texel = registers[texture.Unit().Register()];
    if (!texture.IsLookedUp()) {
      texel = texture.Sample(s, t);
      continue;
    }
    for (size_t from = 0; from < k; ++from) {
      if (textures[from].Unit().Names() >> texture.Unit().Register() & 1) texel = texture.LookUp(registers[textures[from].Unit().Register()]);
    }
  }

  if (engine.combiner_.Reads(Combiner::kVertexColour)) {
    for (uint32_t part = 0; part < 4; ++part) {
      registers[Combiner::kVertexColour][part] = std::clamp(vertexColour.At(part, column, row), 0.0, 1.0) * kOne;
    }
  }
  std::array<Colour, 4> texels;
  std::copy_n(registers.begin(), texels.size(), texels.begin());
  const bool isLast = hasLast && texels == lastTexels && !engine.combiner_.Reads(Combiner::kVertexColour);
  if (!isLast) {
    engine.combiner_.Run(registers);
    lastTexels = texels;
    lastColour = registers[Combiner::kCurrent];
    hasLast = true;
  }
  Colour colour = lastColour;
  if (!engine.PassesAlphaTest(colour[kAlpha])) return false;
  if (blends) colour = engine.Blend(colour, UnpackPixel(old, targetLayout));
  pixel = PackPixel(colour, targetLayout, blends ? Rounding::Nearest : Rounding::Cut);
  return true;
}

template <typename Pixel>
void Engine::DrawRectangle(const Image& target) {
  Mix mix(registers_[kPktControl] >> kControlMixShift, registers_[kPktWriteMask]);
  auto position = [&](uint32_t corner, Coordinate c) {
    return static_cast<int32_t>(std::floor(corners_[corner][0][c]));
  };
  Area area = {position(0, kX), position(0, kY), position(1, kX), position(2, kY)};
  if (area.left >= area.right || area.top >= area.bottom) return;
  Painter painter(*this, area.right - area.left, area.bottom - area.top);
  if (!painter.hasTextures) return;

  Area drawn = Intersect(area, Clip(kEngine3dReach));
  for (int32_t y = drawn.top; y < drawn.bottom; ++y) {
    for (int32_t x = drawn.left; x < drawn.right;) {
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
        if (!painter.Shade(x + i - area.left, y - area.top, to[i], pixel)) continue;
        to[i] = mix.Apply(static_cast<Pixel>(pixel), to[i]);
      }
      x += count;
    }
  }
}

bool Engine::PassesAlphaTest(double alpha) const {
  uint32_t test = registers_[kPktAlphaTest];
  if (!(test & 1)) return true;
  double reference = (test >> 8 & 0xFF) << 2 | (test >> 14 & 3);
  switch (test >> 1 & 7) {
    case 0: return false;
    case 1: return alpha == reference;
    case 2: return alpha < reference;
    case 3: return alpha <= reference;
    case 4: return alpha > reference;
    case 5: return alpha >= reference;
    case 6: return alpha != reference;
    default: return true;
  }
}

Colour Engine::Blend(const Colour& source, const Colour& target) const {
  uint32_t word = registers_[kPktBlend], greenRed = registers_[kPktBlendGreenRed],
           alphaBlue = registers_[kPktBlendAlphaBlue];
  const Colour constant = {double(greenRed >> 16 & 0x3FF), double(greenRed & 0x3FF), double(alphaBlue >> 16 & 0x3FF),
                           double(alphaBlue & 0x3FF)};
  auto factor = [&](uint32_t code, uint32_t channel) {
    double value;
    switch (code >> 1) {
      case 0: return code ? kOne : 0;
      case 1: value = constant[channel]; break;
      case 2: value = source[channel]; break;
      case 3: value = source[kAlpha]; break;
      case 4: value = target[channel]; break;
      case 5: value = target[kAlpha]; break;
      case 6: value = channel == kAlpha ? kOne : std::min(source[kAlpha], kOne - target[kAlpha]); break;
      default: value = constant[kAlpha]; break;
    }
    value = std::clamp(value, 0.0, kOne);
    bool isInverted = code & 1;
    return isInverted ? kOne - value : value;
  };
  Colour result;
  for (uint32_t channel = 0; channel < 4; ++channel) {
    // Without factors of its own, alpha is blended like the colours.
    bool isOwn = channel == kAlpha && (word >> 9 & 0xFF) != 0;
    uint32_t codes = isOwn ? word >> 9 : word >> 1;
    uint32_t operation = isOwn ? word >> 20 & 7 : word >> 17 & 7;
    double from = std::ceil(std::clamp(source[channel], 0.0, kOne)), to = target[channel];
    double weighted = from * factor(codes & 15, channel), kept = to * factor(codes >> 4 & 15, channel);
    switch (operation) {
      case 0: weighted += kept; break;
      case 1: weighted -= kept; break;
      case 2: weighted = kept - weighted; break;
      case 5: weighted = std::min(from, to) * kOne; break;
      case 6: weighted = std::max(from, to) * kOne; break;
    }
    result[channel] = weighted / kOne;
  }
  return result;
}

}  // namespace host::chip

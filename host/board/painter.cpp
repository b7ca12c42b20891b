/*
 * Takes a pixel from its texels to the value for the target and decides whether it is drawn at
 * all. The constructor settles for one shape which texture units matter. For each pixel,
 * ReadTexels then fills the combiner's registers, and Finish runs combiner, fog, alpha test, depth
 * test and blend. Some of the engine's state is copied at construction and some read again for
 * each pixel, so it must not change while a shape is drawn.
 */
#include "host/board/painter.h"

#include <algorithm>
#include <cmath>

#include "platform/board.h"

namespace host::chip {

namespace {

// Units that do something to a pixel, whether or not somebody takes their texel: end it, by a coordinate or by the
// texture's key, or change its depth.
bool ActsByItself(const TextureUnit& unit) {
  const uint32_t kind = unit.control >> 19 & 31;
  const auto word = [&](uint32_t index) { return unit.words[index - kPktUnitFilter]; };
  return kind == 3 || kind == 14 || (kind <= 1 && word(kPktUnitKeyMask) && !(word(kPktUnitWrap) >> 10 & 1));
}
// Those that look at no texture of their own.
constexpr bool HasNoTexture(uint32_t kind) { return kind == 2 || kind == 3 || (kind >= 8 && kind <= 10) || kind == 14; }

}  // namespace

Engine::Painter::Painter(Engine& engine, bool isRectangle)
    : engine(engine),
      targets(engine.Targets()),
      targetLayout(engine.registers_[kPktSurface0 + 1]),
      blends(engine.registers_[kPktBlend] & 1),
      blendsAlphaAlike(isRectangle && (engine.registers_[kPktBlend] >> 9 & 0xFF) == 0),
      depthTest(engine.memory_, engine.registers_, engine.revision_, engine.drawn_) {
  // Units are often left on that no stage asks for, and needn't name a texture then. A unit that looks where another
  // one says comes behind it.
  engine.combiner_.Prepare(engine.registers_[kPktControl] & kControlAllStages);
  uint32_t readers = 0;  // by register
  // Goes from the last unit to the first, as a unit is also needed when a kept one behind it takes
  // its texel; Names has a bit for the register of each such reader. Prepare has to come before,
  // because Reads asks the combiner.
  for (uint32_t k = engine.units_.size(); k-- > 0;) {
    const TextureUnit& unit = engine.units_[k];
    const uint32_t kind = unit.control >> 19 & 31;
    if (!unit.IsOn() || !(Reads(unit.Register()) || unit.Names() & readers || ActsByItself(unit))) continue;
    // Programs may draw on what they read, and get what they deserve. Rectangles are the driver's own.
    textures.emplace_back(unit, engine.memory_, engine.revision_, engine.drawn_,
                          isRectangle ? DrawnPixels::kNoSurfaces : targets);
    units.push_back(k);
    // One needed texture that doesn't exist clears this for the whole shape, and a rectangle is
    // then not drawn.
    hasTextures &= HasNoTexture(kind) || textures.back().Exists();
    readers |= 1u << unit.Register();
  }
  // Back into rising order: ReadTexels looks for sources only among the textures before its own.
  std::reverse(textures.begin(), textures.end());
  std::reverse(units.begin(), units.end());
}

bool Engine::Painter::Finish(double depth, double fog, int32_t x, int32_t y, uint32_t old, uint32_t& pixel) {
  // Copied before Run, which works in the same registers. Equal texels promise an equal colour
  // only while no vertex colour is read; otherwise the combiner runs for every pixel.
  std::array<Colour, 4> texels;
  std::copy_n(registers.begin(), texels.size(), texels.begin());
  const bool readsVertices = Reads(Combiner::kVertexColour) || Reads(Combiner::kSecondColour);
  if (!hasLast_ || readsVertices || texels != lastTexels_) {
    engine.combiner_.Run(registers);
    lastTexels_ = texels;
    lastColour_ = registers[Combiner::kCurrent];
    hasLast_ = true;
  }
  Colour colour = lastColour_;
  if (engine.fog_.IsOn()) {
    for (double& channel : colour) channel = std::clamp(channel, 0.0, kOne);
    colour = engine.fog_.Apply(colour, depth, fog);
  }
  // A pixel dropped here never reaches the depth test. `pixel` is set only when true is returned.
  if (!engine.PassesAlphaTest(colour[kAlpha])) return false;
  if (depthTest.IsOn() && !depthTest.Passes(x, y, depth)) return false;
  if (blends) colour = engine.Blend(colour, UnpackPixel(old, targetLayout), blendsAlphaAlike);
  pixel = PackPixel(colour, targetLayout, blends ? Rounding::Nearest : Rounding::Cut);
  return true;
}

bool Engine::PassesAlphaTest(double alpha) const {
  uint32_t test = registers_[kPktAlphaTest];
  if (!(test & 1)) return true;
  // As the byte that would be drawn.
  const uint32_t byte = static_cast<uint32_t>(std::ceil(std::clamp(alpha, 0.0, kOne))) >> 2;
  return Compares(test >> 1, byte, test >> 8 & 0xFF);
}

Colour Engine::Blend(const Colour& source, const Colour& target, bool isAlphaAlike) const {
  uint32_t word = registers_[kPktBlend], greenRed = registers_[kPktBlendGreenRed],
           alphaBlue = registers_[kPktBlendAlphaBlue];
  const Colour constant = {double(greenRed >> 16 & 0x3FF), double(greenRed & 0x3FF), double(alphaBlue >> 16 & 0x3FF),
                           double(alphaBlue & 0x3FF)};
  auto factor = [&](uint32_t code, uint32_t channel) {
    double value;
    // The upper three bits choose the value and bit 0 inverts it: code 6 is the source's alpha, 7
    // is kOne less that alpha. Code 0 is zero and code 1 is kOne.
    switch (code >> 1) {
      case 0:
        return code ? kOne : 0;
      case 1:
        value = constant[channel];
        break;
      case 2:
        value = source[channel];
        break;
      case 3:
        value = source[kAlpha];
        break;
      case 4:
        value = target[channel];
        break;
      case 5:
        value = target[kAlpha];
        break;
      case 6:
        value = channel == kAlpha ? kOne : std::min(source[kAlpha], kOne - target[kAlpha]);
        break;
      default:
        value = constant[kAlpha];
        break;
    }
    value = std::clamp(value, 0.0, kOne);
    bool isInverted = code & 1;
    return isInverted ? kOne - value : value;
  };
  Colour result;
  for (uint32_t channel = 0; channel < 4; ++channel) {
    // Alpha has factors from bit 9 and an operation from bit 20 of its own. When blended alike it
    // takes those of the colours, from bits 1 and 17.
    const bool isOwn = channel == kAlpha && !isAlphaAlike;
    uint32_t codes = isOwn ? word >> 9 : word >> 1;
    uint32_t operation = isOwn ? word >> 20 & 7 : word >> 17 & 7;
    double from = std::ceil(std::clamp(source[channel], 0.0, kOne)), to = target[channel];
    double weighted = from * factor(codes & 15, channel), kept = to * factor(codes >> 4 & 15, channel);
    switch (operation) {
      case 0:
        weighted += kept;
        break;
      case 1:
        weighted -= kept;
        break;
      case 2:
        weighted = kept - weighted;
        break;
      case 5:
        // Minimum and maximum ignore the factors; kOne only cancels the division below. Operations
        // without a case leave the weighted source alone.
        weighted = std::min(from, to) * kOne;
        break;
      case 6:
        weighted = std::max(from, to) * kOne;
        break;
    }
    // Nothing is clamped here: a difference may fall below zero and a sum exceed kOne.
    result[channel] = weighted / kOne;
  }
  return result;
}

}  // namespace host::chip

// What every pixel of the 3D engine goes through: texels, combiner, fog, tests and blend.
#pragma once

#include <vector>

#include "host/board/depth.h"
#include "host/board/engine.h"

namespace host::chip {

// Pixels are sampled just inside their corner, so that a copy 1:1 takes the same texels with and without half a texel
// in its coordinates.
inline constexpr double kSamplePoint = 1.0 / 64;

// For one shape.
struct Engine::Painter {
  // Rectangles needn't name factors for alpha: it is then blended like the colours.
  explicit Painter(Engine& engine, bool isRectangle = false);

  // What other units have read for one, in their order.
  using Sources = std::array<Colour, 3>;
  // `read` samples a texture by its own coordinates, and these.
  template <typename Read>
  void ReadTexels(Read read) {
    std::fill_n(registers.begin(), Combiner::kWritable, Colour{});
    for (size_t k = 0; k < textures.size(); ++k) {
      const TextureUnit& unit = textures[k].Unit();
      Sources sources{};
      uint32_t count = 0;
      for (size_t from = 0; from < k; ++from) {
        const TextureUnit& other = textures[from].Unit();
        if (other.Names() >> unit.Register() & 1) sources[count++] = registers[other.Register()];
      }
      const Colour texel = textures[k].IsLookedUp() ? textures[k].LookUp(sources[0]) : read(k, sources);
      registers[unit.Register()] = texel;
      if ((unit.control & 15) == 15 && textures[k].IsAnisotropic()) registers[2] = texel;
    }
  }
  bool Reads(uint32_t reg) const { return engine.combiner_.Reads(reg); }

  // From texels and vertex colours. False when the pixel stays as it is.
  bool Finish(double depth, double fog, int32_t x, int32_t y, uint32_t old, uint32_t& pixel);

  Engine& engine;
  const DrawnPixels::Surfaces targets;
  const uint32_t targetLayout;
  std::vector<Texture> textures;
  std::vector<uint32_t> units;  // whose they are
  bool hasTextures = true;
  const bool blends, blendsAlphaAlike;
  const DepthTest depthTest;
  Combiner::Registers registers{};

 private:
  // What the combiner took last, and made of it: neighbours are often alike.
  std::array<Colour, 4> lastTexels_{};
  Colour lastColour_{};
  bool hasLast_ = false;
};

}  // namespace host::chip

// Shared by the plain device's drawing code.
#pragma once

#include <array>
#include <cstring>
#include <utility>
#include <vector>

#include "tests/d3d/plain_device.h"

namespace plain {

using Wide = std::array<double, 4>;
inline Wide operator+(const Wide& a, const Wide& b) { return {a[0] + b[0], a[1] + b[1], a[2] + b[2], a[3] + b[3]}; }
inline Wide operator*(const Wide& a, double factor) {
  return {a[0] * factor, a[1] * factor, a[2] * factor, a[3] * factor};
}

inline constexpr uint32_t kStages = 8, kTextures = 4;

// Of a stream of commands.
class Device::Reader {
 public:
  Reader(const std::vector<uint8_t>& bytes, const host::D3dVertices& vertices)
      : vertices(vertices), start_(bytes.data()), at_(start_), end_(start_ + bytes.size()) {}
  bool IsAtEnd() const { return at_ >= end_; }
  template <typename Record>
  Record Take() {
    Record record;
    std::memcpy(&record, at_, sizeof(record));
    at_ += sizeof(record);
    return record;
  }
  const uint8_t* Skip(size_t bytes) { return std::exchange(at_, at_ + bytes); }

  // To the next whole dword.
  void Align() { at_ += -(at_ - start_) & 3; }

  const host::D3dVertices& vertices;

 private:
  const uint8_t *const start_, *at_, *const end_;
};

struct Corner {
  Wide clip = {};      // before the division; pre-transformed ones have none
  Wide screen = {};    // x, y, depth, 1 / w
  Wide diffuse = {1, 1, 1, 1}, specular = {0, 0, 0, 0};
  std::array<Wide, kTextures> coordinates = {};
  double fog = 1, pointSize = 1;
  std::array<double, 6> planes = {};  // heights over the clip planes
  bool isDoubtful = false;            // rounding decides
};

// All that pixels are made of, taken out of the tables once for each draw.
struct DrawState {
  std::array<DWORD, 256> render;
  std::array<std::array<DWORD, 33>, kStages> stages;
  std::array<Texture*, kStages> textures = {};
  std::array<uint32_t, kStages> faces = {};
  std::array<Colour, 8> pixelConstants = {};
  const std::vector<DWORD>* pixelShader = nullptr;
  bool hasVertexShader = false, isPretransformed = false, isTableFogByW = false;
  RECTL clip;  // in pixels
  Wide port;   // x, y, width, height
  double near, far;
  Image *target = nullptr, *depth = nullptr;

  float Float(DWORD state) const { return AsFloat(render[state]); }
  bool IsPointSprite() const { return render[D3DRS_POINTSPRITEENABLE]; }
};

inline Wide ToScreen(const DrawState& state, const Wide& clip) {
  const double w = clip[3];
  return {state.port[0] + (1 + clip[0] / w) * state.port[2] / 2, state.port[1] + (1 - clip[1] / w) * state.port[3] / 2,
          state.near + clip[2] / w * (state.far - state.near), 1 / w};
}

struct Fragment {
  Wide diffuse, specular;
  std::array<Wide, kTextures> coordinates;
  std::array<Wide, kTextures> right, below;  // one pixel further
  double depth, w, fog;
  double noise = 0;      // of all colours that are read
  double sideNoise = 0;  // independent of it
  double levelNoise = 0;
};

// Colour before fog; alpha too.
struct Shaded {
  Wide colour = {};
  double depth = 0;       // the fragment's, or what the shader gives
  bool isKilled = false;
  bool isUnsure = false;  // the shader went beyond the numbers that every board has
};
Shaded Shade(const DrawState& state, const Fragment& fragment);

Shaded RunPixelShader(const DrawState& state, const Fragment& fragment);
// A stage's texture at a place, and how far the places of the next pixels are. `noise` is the fragment's: boards don't
// agree on where the next level begins, or the filter for smaller pictures.
Wide Sample(const DrawState& state, uint32_t stage, Wide at, Wide right, Wide below, double noise);

struct Primitive {
  uint32_t count = 3;       // of corners
  const Corner* flat;       // whose colours count without shading
  std::array<const Corner*, 3> corners;
};
void Draw(const DrawState& state, const Primitive& primitive);

}  // namespace plain

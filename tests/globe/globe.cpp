// Saves a picture of a globe: a grid of points that the board places, lights and sizes, by programs of the driver.
//   globe FILE
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

#include "host/board/picture.h"
#include "tests/shaders/composed.h"

namespace {

using namespace composed;

// Renders a lit globe out of square points and writes it to a file. The scene's state is composed
// into one program, which runs over the grid three vertices at a time; the rectangles and colours
// that come out are painted straight into the picture. An empty program yields a picture without
// width, which ends as "not saved" and exit code 1.
constexpr uint32_t kSize = 720;
constexpr float kPi = 3.14159265f, kDistance = 4;  // of the viewer, in radii of the globe

State Scene() {
  State state;
  const float tilt = 0.4f;
  state.world = {
      {{{std::cos(tilt), std::sin(tilt), 0, 0}, {-std::sin(tilt), std::cos(tilt), 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}}};
  state.view[3][2] = kDistance;
  // Depth runs from 0 at distance 2 to 1 at distance 10; the globe lies between 3 and 5.
  state.projection = {{{3.5f, 0, 0, 0}, {0, 3.5f, 0, 0}, {0, 0, 1.25f, 1}, {0, 0, -2.5f, 0}}};
  state.viewport = {0, 0, kSize, kSize};
  // In front of the horizon.
  state.clipPlanes = {{0, 0, -1, -1 / kDistance}};

  state.lighting = state.localViewer = true;
  state.material = {
      .diffuse = {0.9f, 0.9f, 0.9f, 1}, .ambient = {1, 1, 1, 1}, .specular = {0.6f, 0.6f, 0.6f, 1}, .power = 40};
  state.ambient = {0.06f, 0.06f, 0.12f, 1};
  const Light sun = {
      .type = kDirectional, .diffuse = {0.9f, 0.8f, 0.6f, 1}, .specular = {1, 1, 1, 1}, .direction = {1, -0.7f, 0.8f}};
  const Light lamp = {.type = kPoint,
                      .diffuse = {0.1f, 1, 0.2f, 1},
                      .position = {1.3f, -0.6f, -0.9f},
                      .range = 2,
                      .attenuation = {0.3f, 0, 3}};
  const Light spot = {.type = kSpot,
                      .diffuse = {1, 0.1f, 0.1f, 1},
                      .position = {0.9f, 1.2f, -3},
                      .direction = {-0.55f, -0.7f, 2.2f},
                      .range = 10,
                      .theta = 0.16f,
                      .phi = 0.2f};
  state.lights = {sun, lamp, spot};

  state.points = state.pointScale = true;
  state.pointSize = 0.055f;
  // Only the square of the distance counts, so size falls as 1 / distance: 720 * 0.055 / 3 is
  // about 13 pixels at the nearest point.
  state.pointScales = {0, 0, 1};
  return state;
}

// From pole to pole, everywhere about equally far apart.
std::vector<Vertex> Grid() {
  constexpr int kRows = 72;
  std::vector<Vertex> grid;
  for (int row = 0; row <= kRows; ++row) {
    const float latitude = kPi * row / kRows, ring = std::sin(latitude);
    // The equator gets 144 points, pi / 72 apart like the rows. At the poles the ring rounds to 0,
    // and one point remains.
    const int points = std::max(1L, std::lround(2 * kRows * ring));
    for (int i = 0; i < points; ++i) {
      const float longitude = 2 * kPi * i / points;
      Vertex vertex;
      vertex.normal = {ring * std::cos(longitude), std::cos(latitude), ring * std::sin(longitude)};
      std::copy(vertex.normal.begin(), vertex.normal.end(), vertex.position.begin());
      grid.push_back(vertex);
    }
  }
  // Draw reads whole triples, so the last point is repeated until the count divides by 3: 100
  // would become 102.
  grid.resize((grid.size() + 2) / 3 * 3, grid.back());
  return grid;
}

uint32_t ColourOf(const std::array<float, 4>& diffuse, const std::array<float, 4>& specular) {
  uint32_t colour = 0;
  for (int i = 0; i < 3; ++i)
    colour = colour << 8 | std::lround(255 * std::clamp(diffuse[i] + specular[i], 0.0f, 1.0f));
  return host::WidenColour(colour);
}

host::Picture Draw() {
  const State state = Scene();
  const std::vector<HwInstruction> program = Compose(state);
  host::Picture picture = {kSize, kSize, std::vector<uint32_t>(kSize * kSize)};
  if (program.empty()) return {};
  const std::vector<Vertex> grid = Grid();
  for (size_t i = 0; i < grid.size(); i += 3) {
    for (const auto& outputs : Run(state, {grid[i], grid[i + 1], grid[i + 2]}, program)) {
      if (outputs[10][0]) continue;
      // Edges are rounded and kept on the picture, and the right and bottom ones are left out:
      // 10.4 to 23.6 fills 10 to 23.
      auto pixel = [](float edge) { return std::clamp<long>(std::lround(edge), 0, kSize); };
      const auto& [left, top, right, bottom] = outputs[9];
      for (long y = pixel(top); y < pixel(bottom); ++y)
        for (long x = pixel(left); x < pixel(right); ++x)
          picture.pixels[y * kSize + x] = ColourOf(outputs[1], outputs[2]);
    }
  }
  return picture;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: %s FILE\n", argv[0]);
    return 2;
  }
  const host::Picture globe = Draw();
  const bool isSaved = globe.width && host::SavePng(globe, argv[1]);
  std::printf("a globe of the 3D engine's points: %s\n", isSaved ? argv[1] : "not saved");
  return isSaved ? 0 : 1;
}

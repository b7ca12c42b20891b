/*
 * Builds a random fixed-function state and triangle from one seed, and checks a drawn triangle
 * against the values that Process computes for it. The state and then the three vertices take
 * their numbers from a single random sequence, so each value depends on the draws before it. The
 * check computes the expected vertices first, gives up if one of them lies on an edge, and only
 * then calls the drawing callback. Mismatches gather as lines of text in one Comparison, and an
 * empty text means that nothing differed or that no verdict was possible.
 */
#include "tests/shaders/scenes.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <sstream>

#include "tests/shaders/fixed_function.h"

namespace composed {
namespace {

// The standard fixes the sequence of mt19937 but not the results of the library's distributions,
// so plain arithmetic on the engine keeps the integers of a seed the same everywhere. A draw added
// or removed in the middle changes the rest of the scene.
class Chance {
 public:
  explicit Chance(uint32_t seed) : engine_(seed) {}

  bool OneIn(uint32_t count) { return engine_() % count == 0; }
  uint32_t Below(uint32_t count) { return engine_() % count; }
  // The engine's largest values round up to 4294967296 as floats, so `high` itself can come out.
  float Between(float low, float high) { return low + (high - low) * (engine_() / 4294967296.0f); }

  Vector3 Place(float size) { return {Between(-size, size), Between(-size, size), Between(-size, size)}; }
  // Tries points in a cube until one lies in the unit ball, about every second one, so that no
  // direction is favoured towards the cube's corners. Very short vectors are dropped because
  // dividing by their length would magnify rounding.
  Vector3 Direction() {
    Vector3 v = Place(1);
    const float length = std::sqrt(v[0] * v[0] + v[1] * v[1] + v[2] * v[2]);
    if (length < 0.1f || length > 1) return Direction();
    return {v[0] / length, v[1] / length, v[2] / length};
  }
  Vector4 Colour(float most = 1) { return {Between(0, most), Between(0, most), Between(0, most), Between(0, 1)}; }

  // Turns, perhaps mirrors.
  Matrix Turn() {
    // The cross product of two unit vectors is as long as the sine of their angle, so pairs within
    // about 6 degrees of parallel are drawn again. The second axis is then z cross x, which needs
    // no scaling, and a sign of -1 makes the matrix a mirror.
    const Vector3 x = Direction(), other = Direction();
    Vector3 z = {x[1] * other[2] - x[2] * other[1], x[2] * other[0] - x[0] * other[2],
                 x[0] * other[1] - x[1] * other[0]};
    const float length = std::sqrt(z[0] * z[0] + z[1] * z[1] + z[2] * z[2]);
    if (length < 0.1f) return Turn();
    for (float& component : z) component /= length;
    const float sign = OneIn(4) ? -1 : 1;
    const Vector3 y = {sign * (z[1] * x[2] - z[2] * x[1]), sign * (z[2] * x[0] - z[0] * x[2]),
                       sign * (z[0] * x[1] - z[1] * x[0])};
    return {{{x[0], x[1], x[2], 0}, {y[0], y[1], y[2], 0}, {z[0], z[1], z[2], 0}, {0, 0, 0, 1}}};
  }
  // Stretching scales each axis row by its own factor, so transformed normals change in length.
  // The place goes into the first three numbers of the last row, and the 1 that Turn left in the
  // fourth stays.
  Matrix World(bool isStretched) {
    Matrix matrix = Turn();
    if (isStretched) {
      for (int i = 0; i < 3; ++i) {
        const float factor = Between(0.5f, 2);
        for (float& component : matrix[i]) component *= factor;
      }
    }
    const Vector3 place = Place(1);
    std::copy(place.begin(), place.end(), matrix[3].begin());
    return matrix;
  }

 private:
  std::mt19937 engine_;
};

// One in four projections has a constant w of 5 to 10, thus no perspective. In the others w is the
// depth z: with near 1 and far 21, `depth` is 1.05, so z = 1 gives 0 and z = 21 gives 21 / 21 = 1.
Matrix Projection(Chance& chance) {
  const float near = chance.Between(0.1f, 1), far = chance.Between(15, 100), depth = far / (far - near);
  Matrix matrix = {};
  matrix[0][0] = chance.Between(0.5f, 2);
  matrix[1][1] = chance.Between(0.5f, 2);
  if (chance.OneIn(4)) {
    matrix[2][2] = 1 / far;
    matrix[3] = {0, 0, 0, chance.Between(5, 10)};
  } else {
    matrix[2] = {chance.Between(-0.2f, 0.2f), chance.Between(-0.2f, 0.2f), depth, 1};
    matrix[3][2] = -near * depth;
  }
  return matrix;
}

void AddLights(Chance& chance, State& state) {
  state.lighting = true;
  state.localViewer = chance.OneIn(2);
  const uint32_t count = chance.OneIn(4) ? chance.Below(13) : chance.Below(4);
  for (uint32_t i = 0; i < count; ++i) {
    Light light;
    light.type = LightType(1 + chance.Below(3));
    // Usually the limit shrinks with the number of lights: three lights get at most 0.5 each,
    // together 1.5. The limits 5 and 0.1 add glaring and faint ones.
    const float most = chance.OneIn(4) ? 5 : chance.OneIn(4) ? 0.1f : 1.5f / count;
    light.diffuse = chance.Colour(most);
    if (chance.OneIn(2)) light.specular = chance.Colour(most);
    if (chance.OneIn(2)) light.ambient = chance.Colour(most);
    // There is light that darkens.
    if (chance.OneIn(6))
      for (float& component : light.diffuse) component = -component;
    light.position = chance.Place(6);
    light.direction = chance.Direction();
    if (light.type == kSpot) {
      // Points the spot roughly at the origin, around which the triangles lie; a free direction
      // would mostly miss them. The result is not of unit length.
      for (int c = 0; c < 3; ++c) light.direction[c] = -light.position[c] + chance.Between(-2, 2);
      light.phi = chance.Between(0.5f, 3);
      light.theta = light.phi * chance.Between(0, 1);
      light.falloff = chance.OneIn(2) ? 1 : chance.OneIn(4) ? 0 : chance.Between(0.2f, 4);
    }
    light.range = chance.Between(4, 20);
    // Either the constant part is at least 0.5 or the linear part at least 0.01, so the
    // attenuation's divisor is not zero at a distance above zero.
    if (chance.OneIn(2))
      light.attenuation = {chance.Between(0.5f, 2), 0, 0};
    else
      light.attenuation = {chance.Between(0, 1), chance.Between(0.01f, 0.5f), chance.Between(0, 0.1f)};
    state.lights.push_back(light);
  }
  Material& material = state.material;
  material.diffuse = chance.Colour();
  if (chance.OneIn(2)) material.ambient = chance.Colour();
  if (chance.OneIn(2)) material.specular = chance.Colour();
  if (chance.OneIn(2)) material.emissive = chance.Colour(0.3f);
  material.power = chance.OneIn(2) ? chance.Between(0.5f, 4) : chance.Between(1, 100);
  if (chance.OneIn(2)) state.ambient = chance.Colour(0.4f);
  for (MaterialSource* source :
       {&state.diffuseSource, &state.specularSource, &state.ambientSource, &state.emissiveSource})
    if (chance.OneIn(3)) *source = MaterialSource(chance.Below(3));
}

// Draws up to four stages, then overrides some of them for the eye vector and the cube rows. Those
// overrides must follow the loop, which would otherwise set `projected` and `cubeSize` again.
void AddStages(Chance& chance, State& state) {
  state.stages.resize(chance.Below(5));
  for (Stage& stage : state.stages) {
    stage.coordinates = 1 + chance.Below(4);
    if (!state.pretransformed && chance.OneIn(2)) stage.generation = Generation(chance.Below(4));
    if (chance.OneIn(2)) stage.transformCount = state.pretransformed ? stage.coordinates : 1 + chance.Below(4);
    // What a single coordinate is divided by, nobody says.
    stage.projected = (stage.transformCount ? stage.transformCount : stage.coordinates) > 1 && chance.OneIn(3);
    for (Vector4& row : stage.matrix) row = {chance.Between(-1, 1), chance.Between(-1, 1), chance.Between(-1, 1), 1};
    // Sizes are powers of two from 1 to 1024. A stage is never both projected and a cube, and
    // CompareCoordinates relies on that: it undoes only one of the two scales.
    if (!stage.projected && chance.OneIn(4)) stage.cubeSize = 1 << chance.Below(11);
  }
  if (state.stages.size() > 1 && chance.OneIn(4)) {
    state.hasEyeVector = true;
    for (Stage& stage : state.stages) stage.projected = false;
    state.eyeVector = chance.Direction();
  }
  if (state.stages.size() == 4 && chance.OneIn(3)) {
    state.stages[0].cubeSize = 0;
    state.stages[0].projected = false;
    // Fresh stages drop the generation, transform, projection and cube size drawn above. The eye
    // vector comes from the rows only if the block before did not already supply one.
    for (int i = 1; i < 4; ++i) state.stages[i] = {.coordinates = 4};
    state.cubeByRows = chance.OneIn(2);
    state.eyeVectorInRows = !state.hasEyeVector;
  }
}

// Order matters here: AddStages reads `pretransformed`, and the world matrices depend on
// `matrices`, `indexed` and `normalise`.
State AnyState(Chance& chance) {
  State state;
  state.pretransformed = chance.OneIn(8);
  state.view = chance.Turn();
  // The last row puts the world's origin 6 to 9 units in front of the eye.
  state.view[3] = {chance.Between(-1, 1), chance.Between(-1, 1), chance.Between(6, 9), 1};
  state.projection = Projection(chance);
  state.normalise = chance.OneIn(2);
  if (chance.OneIn(5)) {
    state.tweened = true;
    state.tweenedNormal = chance.OneIn(2);
    state.tweenFactor = chance.Between(0, 1);
  } else if (chance.OneIn(2)) {
    state.matrices = 1 + chance.Below(4);
    state.indexed = chance.OneIn(2);
  }
  // An indexed state gets a palette of 1 to 32 matrices, which may be smaller than the number
  // blended, as indices can repeat.
  state.world.resize(state.indexed ? 1 + chance.Below(32) : state.matrices);
  // With normalisation on, each matrix is stretched, since unstretched ones would leave unit
  // normals with nothing to normalise. The short circuit then also skips a draw.
  for (Matrix& matrix : state.world) matrix = chance.World(state.normalise || chance.OneIn(2));
  state.viewport = {float(chance.Below(200)), float(chance.Below(200)), float(100 + chance.Below(900)),
                    float(100 + chance.Below(900))};
  if (chance.OneIn(4)) state.viewport.minZ = 0.25f, state.viewport.maxZ = 0.75f;
  if (chance.OneIn(4)) state.pixelScale = 2;
  if (chance.OneIn(3)) {
    state.clipPlanes.resize(1 + chance.Below(6));
    for (Vector4& plane : state.clipPlanes) {
      const Vector3 normal = chance.Direction();
      plane = {normal[0], normal[1], normal[2], chance.Between(-1, 1)};
    }
  }
  if (chance.OneIn(2)) AddLights(chance, state);
  AddStages(chance, state);

  state.vertexFog = chance.OneIn(2) ? kNoFog : FogMode(chance.Below(4));
  state.rangeFog = chance.OneIn(2);
  // The start is at most 5 and the end at least 10, so the fog's range is never empty.
  state.fogStart = chance.Between(0, 5);
  state.fogEnd = chance.Between(10, 15);
  state.fogDensity = chance.Between(0.02f, 0.3f);
  state.tableFogByW = chance.OneIn(6);
  state.fogFarW = chance.Between(8, 20);

  state.points = chance.OneIn(4);
  state.trianglesAsPoints = !state.points && chance.OneIn(6);
  state.pointSizeInVertex = chance.OneIn(2);
  state.pointScale = chance.OneIn(2);
  // A scaled size is a fraction of the viewport's height, an unscaled one is in pixels, hence the
  // two ranges. AnyVertex draws its sizes the same way.
  state.pointSize = state.pointScale ? chance.Between(0.01f, 0.3f) : chance.Between(0.5f, 80);
  state.pointScales = {chance.Between(0, 1), chance.Between(0, 1), chance.Between(0.01f, 0.1f)};
  if (chance.OneIn(3)) state.depthBias = chance.Between(-0.01f, 0.01f);
  if (chance.OneIn(3)) state.slopeBias = chance.Between(-2, 2);
  return state;
}

Vertex AnyVertex(Chance& chance, const State& state) {
  Vertex vertex;
  auto place = [&] {
    const Vector3 p = chance.Place(2);
    return Vector4{p[0], p[1], p[2], 1};
  };
  vertex.position = place();
  vertex.secondPosition = place();
  // Replaces the place drawn above by screen coordinates. The fourth number stays at 0.05 or more,
  // so it is never zero.
  if (state.pretransformed) {
    vertex.position = {chance.Between(0, 1000), chance.Between(0, 1000), chance.Between(0, 1),
                       chance.Between(0.05f, 1)};
  }
  float rest = 1;
  // Each weight is taken from what the earlier ones left, and the last matrix gets the remainder:
  // with three matrices, 0.5 and 0.2 leave 0.3. Writing `i + 1 <` avoids wrapping below zero.
  for (uint32_t i = 0; i + 1 < state.matrices; ++i) rest -= vertex.weights[i] = chance.Between(0, rest);
  // Needs the state's world matrices to be in place, because their number bounds the index.
  for (uint8_t& index : vertex.indices) index = chance.Below(state.world.size());
  if (!chance.OneIn(10)) vertex.normal = chance.Direction();
  vertex.secondNormal = chance.Direction();
  vertex.pointSize = state.pointScale ? chance.Between(0.01f, 0.3f) : chance.Between(0.5f, 80);
  vertex.diffuse = chance.Colour();
  vertex.specular = chance.Colour();
  for (Vector4& coordinates : vertex.coordinates)
    coordinates = {chance.Between(-2, 2), chance.Between(-2, 2), chance.Between(-2, 2), chance.Between(0.5f, 2)};
  return vertex;
}

// The engine places corners on sixteenths of a pixel, and rounds each result to single precision.
constexpr double kPixel = 1 / 16.0, kClose = 2e-4;

class Comparison {
 public:
  void Value(const char* name, uint32_t index, double actual, double expected, double tolerance) {
    // The larger of the absolute and the relative margin counts: a position near 1000 may be off
    // by 0.2, although kPixel is 0.0625. If `actual` is not a number, the comparison is false and
    // the value is reported.
    if (std::fabs(actual - expected) <= std::max(tolerance, kClose * std::fabs(expected))) return;
    differences_ << "  " << name << ' ' << index << ": " << actual << " instead of " << expected << '\n';
  }
  // The index reported here is the component, whereas direct calls of Value in Differences pass
  // the corner.
  template <class T>
  void Vector(const char* name, const T& actual, const Wide& expected, uint32_t count, double tolerance) {
    for (uint32_t i = 0; i < count; ++i) Value(name, i, actual[i], expected[i], tolerance);
  }
  std::string Differences() const { return differences_.str(); }

 private:
  std::ostringstream differences_;
};

void CompareCoordinates(const State& state, const ProcessedVertex& expected, const std::array<Vector4, 12>& outputs,
                        Comparison& comparison) {
  for (uint32_t i = 0; i < state.stages.size(); ++i) {
    const std::string name = "coordinates " + std::to_string(i);
    const Stage& stage = state.stages[i];
    Vector4 actual = outputs[3 + i];
    // Drawn coordinates still carry the cube's scale or the divisor in their fourth place, while
    // the expected ones do not. Only the first three are divided, so the fourth is compared as
    // drawn.
    const float scale = stage.cubeSize ? CubeScale(stage.cubeSize) : stage.projected ? actual[3] : 1;
    for (int c = 0; c < 3; ++c) actual[c] /= scale;
    const uint32_t count = std::min(expected.coordinateCounts[i], stage.cubeSize ? 3u : 4u);
    comparison.Vector(name.c_str(), actual, expected.coordinates[i], count, kClose);
    const bool isPoint = state.points || state.trianglesAsPoints;
    if (i && state.hasEyeVector) {
      // Behind the first stage the fourth place carries the eye vector, so it is checked even when
      // fewer coordinates count. With four, the call above has covered it.
      if (count < 4) comparison.Value(name.c_str(), 3, outputs[3 + i][3], expected.coordinates[i][3], kClose);
    } else if (stage.cubeSize) {
      continue;
    } else if (!stage.projected || isPoint) {
      // Nobody divides the coordinates of a point later.
      const uint32_t first = stage.projected && state.pretransformed ? 3 : count;
      // Places beyond the count must hold 0, and the last one 1: after two coordinates come 0 and
      // 1. The raw outputs are used here, not the divided ones.
      for (uint32_t c = first; c < 4; ++c) comparison.Value(name.c_str(), c, outputs[3 + i][c], c == 3, kClose);
    }
  }
}

}  // namespace

Scene::Scene(uint32_t seed) {
  Chance chance(seed);
  state = AnyState(chance);
  // The state must be complete by now, since AnyVertex reads its matrices, its point scale and
  // whether it is pretransformed.
  for (Vertex& vertex : triangle) vertex = AnyVertex(chance, state);
}

std::string Differences(const State& state, const Triangle& triangle,
                        const std::function<host::DrawnTriangle()>& draw) {
  std::array<ProcessedVertex, 3> vertices;
  for (int i = 0; i < 3; ++i) {
    vertices[i] = Process(state, triangle[i]);
    if (vertices[i].isOnEdge) return "";
  }
  const host::DrawnTriangle drawn = draw();

  Comparison comparison;
  const bool isBiased = !state.points && state.slopeBias;
  std::array<Wide, 3> corners;
  // The slope is taken from the drawn x and y, already moved to the engine's grid, but from the
  // expected depth. In a thin triangle, even a sixteenth of a pixel changes the slope noticeably.
  for (int i = 0; i < 3; ++i) corners[i] = {drawn[i][0][0], drawn[i][0][1], vertices[i].screen[2], 0};
  const double offset = isBiased ? SlopeOf(corners) * state.slopeBias + state.depthBias : 0;
  if (!std::isfinite(offset)) return "";  // no triangle

  for (int i = 0; i < 3; ++i) {
    const ProcessedVertex& expected = vertices[i];
    // Slots: 0 position, 1 diffuse, 2 specular, from 3 on the stages' coordinates, 9 the point's
    // square, 11 the clip position. Slot 10 is shared by clip code, depth offset and fog, in
    // components 0, 2 and 3.
    const auto& outputs = drawn[i];
    comparison.Vector("position", outputs[0], expected.screen, 2, kPixel);
    comparison.Value("depth", i, outputs[0][2], expected.screen[2] + offset, kClose);
    comparison.Value("1 / w", i, outputs[0][3], expected.screen[3], kClose);
    if (isBiased) comparison.Value("offset", i, outputs[10][2], offset, kClose);
    if (!state.pretransformed) comparison.Vector("clip", outputs[11], expected.clip, 4, kClose);
    comparison.Vector("diffuse", outputs[1], expected.diffuse, 4, kClose);
    comparison.Vector("specular", outputs[2], expected.specular, 3, kClose);
    CompareCoordinates(state, expected, outputs, comparison);
    // The board clamps the place in the table.
    if (state.tableFogByW)
      comparison.Value("fog", i, std::clamp(outputs[10][3], 0.0f, 1.0f), expected.fog, kClose);
    else if (state.vertexFog != kNoFog)
      comparison.Value("fog", i, outputs[10][3], expected.fog, kClose);
    // A tolerance of 0 still leaves Value's relative margin, far too small to hide a wrong whole
    // number in a small code.
    if (!state.pretransformed && !state.clipPlanes.empty())
      comparison.Value("clip code", i, outputs[10][0], expected.outside, 0);
    if (state.points || state.trianglesAsPoints) {
      // The square is left, top, right, bottom: size 8 at (100, 50) gives 96, 46, 104, 54.
      const double x = expected.screen[0], y = expected.screen[1], half = expected.pointSize / 2;
      comparison.Vector("square", outputs[9], {x - half, y - half, x + half, y + half}, 4, kPixel);
    }
  }
  return comparison.Differences();
}

}  // namespace composed

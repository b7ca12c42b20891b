/*
 * Works out in double precision what one vertex becomes without a shader, as a reference for
 * comparisons. Process leads: it blends the vertex into eye space, or takes a pre-transformed one
 * as it stands, projects it, and then lets lighting, coordinates, fog, point size and clip planes
 * fill one ProcessedVertex. The screen position must stand before fog, which may read w from it,
 * and the stages' coordinates before Rows, which rewrites them. Some steps with a threshold raise
 * isOnEdge when a value lies very close to it.
 */
#include "tests/shaders/fixed_function.h"

#include <algorithm>
#include <cmath>

namespace composed {
namespace {

using WideMatrix = std::array<Wide, 4>;

constexpr double kEdge = 1e-3;

// The caller picks the fourth component: 0 for directions, which a matrix then doesn't translate,
// 1 for points, or the vector's own.
template <class T>
Wide Widen(const T& v, double w) {
  return {v[0], v[1], v[2], w};
}

WideMatrix Widen(const Matrix& m) {
  WideMatrix result;
  for (int i = 0; i < 4; ++i) result[i] = Widen(m[i], m[i][3]);
  return result;
}

Wide operator*(const Wide& v, double factor) { return {v[0] * factor, v[1] * factor, v[2] * factor, v[3] * factor}; }
// Multiplies component by component, as colours need it. Dot is the scalar product.
Wide operator*(const Wide& a, const Wide& b) { return {a[0] * b[0], a[1] * b[1], a[2] * b[2], a[3] * b[3]}; }
Wide operator+(const Wide& a, const Wide& b) { return {a[0] + b[0], a[1] + b[1], a[2] + b[2], a[3] + b[3]}; }
Wide operator-(const Wide& a, const Wide& b) { return a + b * -1; }

// Vectors are rows, so translations stand in m[3], and a * b applies a first.
Wide operator*(const Wide& v, const WideMatrix& m) { return m[0] * v[0] + m[1] * v[1] + m[2] * v[2] + m[3] * v[3]; }
WideMatrix operator*(const WideMatrix& a, const WideMatrix& b) { return {a[0] * b, a[1] * b, a[2] * b, a[3] * b}; }

// The fourth component stays out of it, and so out of Length and Unit, too.
double Dot(const Wide& a, const Wide& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
Wide Cross(const Wide& a, const Wide& b) {
  return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0], 0};
}
double Length(const Wide& v) { return std::sqrt(Dot(v, v)); }
Wide Unit(const Wide& v) { return Length(v) > 0 ? v * (1 / Length(v)) : Wide{}; }
double Fraction(double value) { return std::clamp(value, 0.0, 1.0); }

// Normals go through the transposed inverse of the upper 3 x 3.
Wide TurnNormal(const Wide& n, const WideMatrix& m) {
  // The cross products of the rows, divided by the determinant, are that matrix. With a scale of 2
  // along x, normal (1, 0, 0) becomes (0.5, 0, 0) and (0, 1, 0) stays. The matrix must be
  // invertible: the determinant is a divisor.
  const Wide x = Cross(m[1], m[2]), y = Cross(m[2], m[0]), z = Cross(m[0], m[1]);
  return (x * n[0] + y * n[1] + z * n[2]) * (1 / Dot(m[0], x));
}

struct Eye {
  Wide position = {}, normal = {};
};

// Tweens first, in the vertex's own space, and then sums up what each matrix makes of the result.
// A tweened vertex goes through one matrix only.
Eye ToEyeSpace(const State& state, const Vertex& vertex) {
  const WideMatrix view = Widen(state.view);
  Wide position = Widen(vertex.position, vertex.position[3]), normal = Widen(vertex.normal, 0);
  if (state.tweened) {
    const double t = state.tweenFactor;
    position = position * (1 - t) + Widen(vertex.secondPosition, vertex.secondPosition[3]) * t;
    if (state.tweenedNormal) normal = normal * (1 - t) + Widen(vertex.secondNormal, 0) * t;
  }
  Eye eye;
  double rest = 1;
  const uint32_t count = state.tweened ? 1 : state.matrices;
  for (uint32_t i = 0; i < count; ++i) {
    // The last matrix gets what the others leave, so the weights add up to 1: after 0.5 and 0.3 it
    // has 0.2, whatever the vertex holds in that place.
    const double weight = i == count - 1 ? rest : vertex.weights[i];
    rest -= weight;
    const WideMatrix matrix = Widen(state.world[state.indexed ? vertex.indices[i] : i]) * view;
    eye.position = eye.position + position * matrix * weight;
    eye.normal = eye.normal + TurnNormal(normal, matrix) * weight;
  }
  // Comes after blending, which can shorten normals. Without it a scaling matrix changes the
  // brightness.
  if (state.normalise) eye.normal = Unit(eye.normal);
  return eye;
}

// Sums up light by kind and multiplies by the material's colours at the end. It replaces the
// vertex colours that Process has put into the result, and leaves clamping to Process.
void Illuminate(const State& state, const Vertex& vertex, const Eye& eye, ProcessedVertex& result) {
  auto source = [&](MaterialSource from, const Vector4& own) {
    const Vector4& colour = from == kColour1 ? vertex.diffuse : from == kColour2 ? vertex.specular : own;
    return Widen(colour, colour[3]);
  };
  const Material& material = state.material;
  const Wide diffuse = source(state.diffuseSource, material.diffuse);
  const WideMatrix view = Widen(state.view);

  Wide ambientLight = Widen(state.ambient, 0), diffuseLight = {}, specularLight = {};
  for (const Light& light : state.lights) {
    const Wide direction = Unit(Widen(light.direction, 0) * view);
    Wide toLight = direction * -1;
    double strength = 1;
    if (light.type != kDirectional) {
      const Wide way = Widen(light.position, 1) * view - eye.position;
      const double distance = Length(way);
      toLight = Unit(way);
      const Vector3& a = light.attenuation;
      // With factors 1, 0 and 0.25 a light at distance 2 has the strength 1 / (1 + 0 + 1) = 0.5.
      strength = distance > light.range ? 0 : 1 / (a[0] + a[1] * distance + a[2] * distance * distance);
      result.isOnEdge |= std::fabs(distance / light.range - 1) < kEdge;
    }
    if (light.type == kSpot) {
      // These are cosines, so larger means nearer to the axis. With inner 0.866 and outer 0.5, a
      // rho of 0.683 is halfway and gives 0.5 to the power of falloff. Inside the inner cone the
      // strength stays as it is.
      const double rho = -Dot(direction, toLight), inner = std::cos(light.theta / 2), outer = std::cos(light.phi / 2);
      if (rho <= outer)
        strength = 0;
      else if (rho <= inner)
        strength *= std::pow((rho - outer) / (inner - outer), light.falloff);
      result.isOnEdge |= std::fabs(rho - outer) < kEdge || std::fabs(rho - inner) < kEdge;
    }
    // Ambient light also reaches surfaces that face away, so it is added before they are skipped.
    ambientLight = ambientLight + Widen(light.ambient, 0) * strength;
    const double facing = Dot(eye.normal, toLight);
    // Exactly 0 is no edge: a vertex without a normal gets there without rounding.
    result.isOnEdge |= facing && std::fabs(facing) < kEdge;
    if (facing <= 0) continue;
    diffuseLight = diffuseLight + Widen(light.diffuse, 0) * (strength * facing);
    // The camera is the origin of eye space. A viewer that isn't local stands infinitely far away
    // on the negative z axis.
    const Wide toViewer = state.localViewer ? Unit(eye.position) * -1 : Wide{0, 0, -1, 0};
    const double shine = Dot(eye.normal, Unit(toLight + toViewer));
    if (shine > 0)
      specularLight = specularLight + Widen(light.specular, 0) * (strength * std::pow(shine, material.power));
  }
  result.diffuse = source(state.ambientSource, material.ambient) * ambientLight + diffuse * diffuseLight +
                   source(state.emissiveSource, material.emissive);
  // Alpha comes from the diffuse source alone. The light sums have 0 there, but the emissive
  // colour has added its own.
  result.diffuse[3] = diffuse[3];
  result.specular = source(state.specularSource, material.specular) * specularLight;
}

// Returns 1 for no fog, not yet clamped. The alpha is the vertex's own, as lighting sets the one
// in the result to 0. Linear fog from 20 to 100 gives (100 - 40) / 80 = 0.75 at distance 40.
double FogOf(const State& state, const Vertex& vertex, const Eye& eye) {
  // The application has computed it.
  if (state.vertexFog == kFogFromVertex || state.pretransformed) return vertex.specular[3];
  const double distance = state.rangeFog ? Length(eye.position) : eye.position[2];
  const double thickness = distance * state.fogDensity;
  if (state.vertexFog == kExp) return std::exp(-thickness);
  if (state.vertexFog == kExp2) return std::exp(-thickness * thickness);
  return (state.fogEnd - distance) / (double{state.fogEnd} - state.fogStart);
}

// Fills one stage's coordinates and counts those that remain for the lookup. Pre-transformed
// vertices use their own coordinates and no matrix, but a transform count still holds for them.
void Coordinates(const State& state, const Vertex& vertex, const Eye& eye, uint32_t index, ProcessedVertex& result) {
  const Stage& stage = state.stages[index];
  Wide& coordinates = result.coordinates[index];
  uint32_t count = stage.coordinates;
  coordinates = {};
  if (stage.generation == kCoordinates || state.pretransformed) {
    for (uint32_t i = 0; i < count; ++i) coordinates[i] = vertex.coordinates[index][i];
    // Translations stand in the row after the last coordinate.
    if (count < 4) coordinates[count] = 1;
  } else {
    count = 3;
    const Wide incident = state.localViewer ? Unit(eye.position) : Wide{0, 0, 1, 0};
    coordinates = stage.generation == kNormal     ? eye.normal
                  : stage.generation == kPosition ? eye.position
                                                  : incident - eye.normal * (2 * Dot(incident, eye.normal));
    coordinates[3] = 1;
  }
  if (stage.transformCount) {
    if (!state.pretransformed) coordinates = coordinates * Widen(stage.matrix);
    count = stage.transformCount;
  }
  // Without a count only a fourth coordinate can be the last one.
  if (stage.projected && (stage.transformCount || count == 4)) {
    // The last coordinate divides the others and no longer counts: (2, 4, 2) with a count of 3
    // becomes (1, 2) with 2. A divisor near 0 would magnify rounding.
    const double divisor = coordinates[--count];
    result.isOnEdge |= std::fabs(divisor) < 0.05;
    coordinates = coordinates * (1 / divisor);
  }
  result.coordinateCounts[index] = count;
}

// Coordinates of the last three stages that are a matrix for the pixel program.
void Rows(const State& state, ProcessedVertex& result) {
  auto& rows = result.coordinates;
  for (int i = 1; i < 4; ++i)
    if (state.hasEyeVector) rows[i][3] = state.eyeVector[i - 1];
  // Reads the vector back from the fourth column, so it also works for one that came with the
  // coordinates.
  if (state.eyeVectorInRows) {
    const Wide vector = Unit({rows[1][3], rows[2][3], rows[3][3], 0});
    for (int i = 1; i < 4; ++i) rows[i][3] = vector[i - 1];
  }
  if (state.cubeByRows) {
    // The board takes no longer ones.
    const double most = std::max({1.0, std::fabs(rows[1][0]), std::fabs(rows[2][1]), std::fabs(rows[3][2])});
    // One factor for all rows keeps the directions. It only shrinks: diagonal values 4, 2 and 1
    // divide the rows by 4, while smaller ones than 1 change nothing. The eye vector in the fourth
    // column isn't scaled.
    for (int i = 1; i < 4; ++i) rows[i] = Widen(rows[i] * (1 / most), rows[i][3]);
  }
}

double PointSizeOf(const State& state, const Vertex& vertex, const Eye& eye) {
  double size = state.pointSizeInVertex ? vertex.pointSize : state.pointSize;
  if (state.pointScale && !state.pretransformed) {
    const double distance = Length(eye.position);
    const Vector3& scales = state.pointScales;
    size *= state.viewport.height * std::sqrt(1 / (scales[0] + scales[1] * distance + scales[2] * distance * distance));
  }
  // The limits hold in the application's pixels, so they come before pixelScale.
  return std::clamp<double>(size, state.pointMin, state.pointMax) * state.pixelScale;
}

}  // namespace

ProcessedVertex Process(const State& state, const Vertex& vertex) {
  ProcessedVertex result = {};
  // With a scale of 2, middle is 0.5: pixel 3 goes to 6.5, between the pixels 6 and 7 that it
  // covers.
  const double scale = state.pixelScale, middle = (scale - 1) / 2;  // whole coordinates are the middles of pixels
  Eye eye;
  if (state.pretransformed) {
    const Vector4& p = vertex.position;
    result.screen = {p[0] * scale + middle, p[1] * scale + middle, p[2], p[3]};
  } else {
    eye = ToEyeSpace(state, vertex);
    const Wide clip = result.clip = eye.position * Widen(state.projection);
    const auto& port = state.viewport;
    result.screen = {(port.x + (1 + clip[0] / clip[3]) * port.width / 2) * scale + middle,
                     (port.y + (1 - clip[1] / clip[3]) * port.height / 2) * scale + middle,
                     port.minZ + clip[2] / clip[3] * (port.maxZ - port.minZ), 1 / clip[3]};
  }
  if (!state.points && !state.slopeBias) result.screen[2] += state.depthBias;

  result.diffuse = Widen(vertex.diffuse, vertex.diffuse[3]);
  result.specular = Widen(vertex.specular, vertex.specular[3]);
  if (state.lighting && !state.pretransformed) Illuminate(state, vertex, eye, result);
  for (Wide* colour : {&result.diffuse, &result.specular})
    for (double& component : *colour) component = Fraction(component);

  for (uint32_t i = 0; i < state.stages.size(); ++i) Coordinates(state, vertex, eye, i, result);
  Rows(state, result);
  // Fog by w grows with distance, from 0 at fogNearW to 1 at fogFarW, while FogOf falls. Field 3
  // of screen is 1 / w, hence the reciprocal.
  result.fog = Fraction(state.tableFogByW ? (1 / result.screen[3] - state.fogNearW) / (state.fogFarW - state.fogNearW)
                                          : FogOf(state, vertex, eye));
  result.pointSize = PointSizeOf(state, vertex, eye);

  if (!state.pretransformed && !state.clipPlanes.empty()) {
    // Planes stand in the world. Eye space differs from it by the view only.
    const WideMatrix view = Widen(state.view);
    for (const Vector4& plane : state.clipPlanes) {
      const Wide normal = TurnNormal(Widen(plane, 0), view);
      // Taking the view's translation out again gives the height over the plane in the world.
      // Heights of -1, 2 and -3 make outside 0b101.
      const double height = Dot(normal, eye.position) + plane[3] - Dot(normal, view[3]);
      result.outside = 2 * result.outside + (height < 0);
      result.isOnEdge |= std::fabs(height) < kEdge;
    }
  }
  return result;
}

double SlopeOf(const std::array<Wide, 3>& corners) {
  // The normal's x and y over its z are the changes of depth per pixel. Corners (0, 0, 0), (10, 0,
  // 1) and (0, 10, 0.5) give (-10, -5, 100), so the slope is 0.1. A triangle without area has no z
  // to divide by.
  const Wide normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
  return std::max(std::fabs(normal[0]), std::fabs(normal[1])) / std::fabs(normal[2]);
}

}  // namespace composed

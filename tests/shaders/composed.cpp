/*
 * Makes a vertex program from the description of a drawing state and runs it on a simulated board.
 * Pipeline derives two things from the state: the key that decides what the program does, and the
 * constants that it reads from fixed registers. Compose turns the key into instructions, or into
 * none if the driver refuses it. Run builds the Pipeline anew for its constants, hands program,
 * constants and three vertices to the board and returns the first triangle that comes out. Both
 * have to get the same state, or the constants won't fit the program.
 */
#include "tests/shaders/composed.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>

#include "driver/shaders/composer.h"

namespace composed {

namespace {

// Vectors are rows and stand to the left of the matrix, so Product(a, b) applies a first and then
// b.
Vector4 Row(const Vector4& v, const Matrix& m) {
  Vector4 result = {};
  for (int i = 0; i < 4; ++i)
    for (int k = 0; k < 4; ++k) result[i] += v[k] * m[k][i];
  return result;
}

Matrix Product(const Matrix& a, const Matrix& b) {
  Matrix result;
  for (int i = 0; i < 4; ++i) result[i] = Row(a[i], b);
  return result;
}

Matrix Transpose(const Matrix& m) {
  Matrix result;
  for (int i = 0; i < 4; ++i)
    for (int k = 0; k < 4; ++k) result[i][k] = m[k][i];
  return result;
}

// Gauss-Jordan elimination on the matrix with the unit matrix beside it, in double to keep
// rounding small. When the left half has become the unit matrix, the right half is the inverse.
// The matrix has to be invertible, because the pivot is divided by.
Matrix Inverse(const Matrix& m) {
  double a[4][8] = {};
  for (int i = 0; i < 4; ++i) {
    for (int k = 0; k < 4; ++k) a[i][k] = m[i][k];
    a[i][4 + i] = 1;
  }
  for (int i = 0; i < 4; ++i) {
    int pivot = i;
    // Takes the row with the greatest number in this column, which avoids dividing by 0 or by
    // something tiny when another row has better.
    for (int k = i + 1; k < 4; ++k)
      if (std::fabs(a[k][i]) > std::fabs(a[pivot][i])) pivot = k;
    std::swap(a[i], a[pivot]);
    // Copied first, because the loop also divides a[i][i] itself. The factor below is copied for
    // the same reason.
    const double scale = a[i][i];
    for (double& value : a[i]) value /= scale;
    for (int k = 0; k < 4; ++k) {
      if (k == i) continue;
      const double factor = a[k][i];
      for (int c = 0; c < 8; ++c) a[k][c] -= factor * a[i][c];
    }
  }
  Matrix result;
  for (int i = 0; i < 4; ++i)
    for (int k = 0; k < 4; ++k) result[i][k] = static_cast<float>(a[i][4 + k]);
  return result;
}

// Measures x, y and z and sets w to 0: (3, 0, 4, 9) becomes (0.6, 0, 0.8, 0). A vector without
// length stays 0 instead of turning into NaN.
Vector4 Unit(const Vector4& v) {
  const float length = std::sqrt(v[0] * v[0] + v[1] * v[1] + v[2] * v[2]);
  return length ? Vector4{v[0] / length, v[1] / length, v[2] / length, 0} : Vector4{};
}

Vector4 Direction(const Vector3& v) { return {v[0], v[1], v[2], 0}; }
// An empty range gives a large finite number, so that products with 0 stay 0 and don't become NaN.
float Reciprocal(float range) { return range ? 1 / range : 10000000.0f; }
bool IsBlack(const Vector4& colour) { return !colour[0] && !colour[1] && !colour[2]; }

// ---- What the driver makes of a state -------------------------------------------------------------------------------

class Pipeline {
 public:
  explicit Pipeline(const State& state);

  PipeStateInputs inputs = {};
  FixedFunctionKey key = {};
  std::array<Vector4, 384> constants = {};

 private:
  bool IsPoint() const { return state_.points || key.features.cornerPoints; }
  // The registers hold columns, so component i of a transformed vector is its dot product with
  // register first + i. Three rows leave out the column that makes w.
  void SetMatrix(uint32_t first, const Matrix& matrix, uint32_t rows = 4) {
    const Matrix columns = Transpose(matrix);
    for (uint32_t i = 0; i < rows; ++i) constants[first + i] = columns[i];
  }
  void Transform();
  void Viewport();
  void Lights();
  void LightConstants(const Light& light, uint32_t k);
  void Fog();
  void Stages();
  void Points();

  const State& state_;
  StageSummary summary_ = {};
  VertexFog fog_ = {};
};

Pipeline::Pipeline(const State& state) : state_(state) {
  inputs.stages = &summary_;
  inputs.fog = &fog_;
  key.modes.context = kContextDirect3d;
  key.modes.primitiveClass = state.points ? kClassPoints : kClassTriangles;
  key.blendMatrices = state.pretransformed ? kPretransformed : state.tweened ? kTweened : state.matrices;
  inputs.flags.normalise = state.normalise;
  inputs.flags.localViewer = state.localViewer;
  inputs.flags.lighting = state.lighting;
  inputs.flags.pointScale = state.pointScale;
  // These calls come before the features below, which depend on the corner points, fog, generated
  // coordinates and kinds of light found here. The eye position has to be settled before
  // Transform, which chooses its matrices by it.
  Points();
  Fog();
  Stages();
  if (state.lighting) Lights();

  auto& features = key.features;
  const bool isLit = state.lighting && !state.lights.empty();
  features.normals = isLit || features.normalCoordinates;
  features.eyePosition = (isLit && (key.lights.spots || key.lights.points || state.localViewer)) ||
                         (IsPoint() && state.pointScale) || (fog_.isOn && fog_.mode) || !state.clipPlanes.empty() ||
                         features.positionCoordinates;
  features.indexedMatrices = state.indexed;
  features.tweenedPosition = state.tweened;
  features.tweenedNormal = state.tweenedNormal;
  if (!state.pretransformed) Transform();
  Viewport();
  // With a slope the bias goes to the program as constants. Without one Viewport adds it to the
  // depth, so it isn't applied twice, and points get neither.
  if (!state.points && state.slopeBias) {
    features.depthBias = 1;
    constants[376][0] = state.slopeBias;
    constants[376][1] = state.depthBias;
  }
  constants[376][2] = 8;
  constants[376][3] = 786432;
  constants[341][3] = state.tweenFactor;
  constants[373] = {128, state.eyeVector[0], state.eyeVector[1], state.eyeVector[2]};
}

void Pipeline::Transform() {
  const bool isSingle = !state_.indexed && (state_.tweened || state_.matrices == 1);
  const uint32_t count = state_.indexed ? state_.world.size() : isSingle ? 1 : state_.matrices;
  const Matrix all = Product(state_.view, state_.projection);
  // A matrix takes seven registers, four for positions and three for normals. 32 of them fill 0 to
  // 223, and the lights begin at 224.
  for (uint32_t i = 0; i < count && i < 32; ++i) {
    const Matrix eye = Product(state_.world[i], state_.view);
    // A single matrix goes straight to clip space unless something needs the position before the
    // eye. Then the slot holds the way to the eye, and the whole product is found at 329.
    SetMatrix(7 * i, isSingle && !key.features.eyePosition ? Product(eye, state_.projection) : eye);
    // Normals need the inverse transpose to stay at right angles to their surface when the matrix
    // scales unevenly.
    SetMatrix(7 * i + 4, Transpose(Inverse(eye)), 3);
  }
  SetMatrix(329, isSingle ? Product(state_.world[0], all) : state_.projection);

  // Planes are brought to clip space with the inverse transpose, which keeps their dot product
  // with a transformed position the same.
  const Matrix planes = Transpose(Inverse(all));
  key.modes.clipPlanes = state_.clipPlanes.size();
  for (uint32_t i = 0; i < state_.clipPlanes.size(); ++i) constants[364 + i] = Row(state_.clipPlanes[i], planes);
}

void Pipeline::Viewport() {
  const auto& port = state_.viewport;
  // One pixel becomes scale samples, and middle moves its centre to the centre of those: with a
  // scale of 4, pixel 10 covers 40 to 43 and goes to 10 * 4 + 1.5 = 41.5.
  const float scale = state_.pixelScale, middle = (scale - 1) / 2;
  float minZ = 0, depth = 1;
  if (state_.pretransformed) {
    constants[352] = {scale, scale, 0, 1};
    constants[353] = {middle, middle, 0, 0};
  } else {
    constants[352] = {0.5f * port.width * scale, -0.5f * port.height * scale, 0, 1};
    constants[353] = {(port.x + 0.5f * port.width) * scale + middle, (port.y + 0.5f * port.height) * scale + middle, 0,
                      port.height};
    minZ = port.minZ;
    depth = port.maxZ - port.minZ;
  }
  // A bias without a slope moves everything.
  if (!state_.points && !state_.slopeBias) minZ += state_.depthBias;
  // Depth and its start go in after both branches, which have filled whole registers and would
  // overwrite them.
  constants[352][2] = depth;
  constants[353][2] = minZ;
  key.features.scaledScreen = scale != 1 || minZ != 0;
}

void Pipeline::Lights() {
  const Material& material = state_.material;
  constants[308] = material.diffuse;
  constants[309] = material.ambient;
  constants[310] = {material.specular[0], material.specular[1], material.specular[2], material.power};
  constants[311] = material.emissive;
  key.lights.diffuseSource = state_.diffuseSource;
  key.lights.specularSource = state_.specularSource;
  key.lights.ambientSource = state_.ambientSource;
  key.lights.emissiveSource = state_.emissiveSource;
  key.features.emission = state_.emissiveSource || !IsBlack(material.emissive);
  if (!IsBlack(state_.ambient) && (state_.ambientSource || !IsBlack(material.ambient))) {
    key.features.globalAmbient = 1;
    constants[312] = state_.ambient;
  }

  uint32_t k = 0;
  float greatest = 0, greatestSpecular = 0;
  // Slots are given out by type, spots first, whatever the order in the state. Lights beyond the
  // last slot are counted but get no constants.
  for (const LightType type : {kSpot, kPoint, kDirectional}) {
    uint32_t count = 0;
    for (const Light& light : state_.lights) {
      if (light.type != type) continue;
      ++count;
      if (k >= kMostLights) continue;
      LightConstants(light, k);
      const Vector4* constant = &constants[224 + 7 * k++];
      for (int i = 0; i < 3; ++i) {
        // Diffuse and ambient share one factor and so one maximum, while specular has its own.
        greatest = std::max({greatest, constant[2][i], constant[4][i]});
        greatestSpecular = std::max(greatestSpecular, constant[3][i]);
      }
    }
    // One too many is more than the driver takes, too.
    const uint32_t counted = std::min(count, kMostLights + 1);
    if (type == kSpot) key.lights.spots = counted;
    else if (type == kPoint) key.lights.points = counted;
    else key.lights.directional = counted;
  }

  // Products far from 1 are scaled, and the program takes it back.
  auto factor = [](float value) {
    // A power of two that brings the greatest product to between 1 and 2: 5 is multiplied by 1/4
    // and gives 1.25, 0.1 by 16 and gives 1.6. Zero has no logarithm and keeps the factor 1.
    return value >= 2 || (value > 0 && value <= 0.125f) ? std::exp2(-std::floor(std::log2(value))) : 1.0f;
  };
  const float diffuse = factor(greatest), specular = factor(greatestSpecular);
  constants[334][2] = 1 / diffuse;
  constants[334][3] = 1 / specular;
  key.features.scaledLight = diffuse != 1 || specular != 1;
  // This takes a second pass, as the factors are known once the last light is in. w is left out
  // because it holds the specular power and the falloff of spots.
  for (uint32_t i = 0; i < k; ++i) {
    Vector4* constant = &constants[224 + 7 * i];
    for (int c = 0; c < 3; ++c) {
      constant[2][c] *= diffuse;
      constant[4][c] *= diffuse;
      constant[3][c] *= specular;
    }
  }
}

void Pipeline::LightConstants(const Light& light, uint32_t k) {
  Vector4* constant = &constants[224 + 7 * k];
  const Matrix directions = Transpose(Inverse(state_.view));
  // Attenuation that doesn't depend on distance is multiplied into the colours here: a constant of
  // 4 gives 0.25. A constant of 0 gives a large number instead of infinity.
  const bool isConstant = light.type != kDirectional && !light.attenuation[1] && !light.attenuation[2];
  const float attenuation = isConstant ? light.attenuation[0] ? 1 / light.attenuation[0] : 1.0e8f : 1;
  auto product = [&](const Vector4& own, const Vector4& colour, MaterialSource source) {
    Vector4 result;
    // A colour that comes from the vertex isn't known yet, so 1 stands in for the material's.
    for (int i = 0; i < 4; ++i) result[i] = colour[i] * (source == kMaterial ? own[i] : 1) * attenuation;
    return result;
  };
  constant[2] = product(state_.material.diffuse, light.diffuse, state_.diffuseSource);
  constant[3] = product(state_.material.specular, light.specular, state_.specularSource);
  constant[3][3] = state_.material.power;
  constant[4] = product(state_.material.ambient, light.ambient, state_.ambientSource);

  const Vector3& d = light.direction;
  if (light.type != kPoint) constant[1] = Unit(Row({-d[0], -d[1], -d[2], 0}, directions));
  if (light.type == kDirectional) {
    // The half vector between the light and a viewer infinitely far away along -z, which is the
    // same for the whole drawing.
    constant[5] = Unit({constant[1][0], constant[1][1], constant[1][2] - 1, 0});
    return;
  }
  const Vector3& p = light.position;
  constant[0] = Row({p[0], p[1], p[2], 1}, state_.view);
  constant[0][3] = 1;
  const Vector3& a = light.attenuation;
  const float range = light.range;
  if (isConstant) {
    // The bit is that of the slot, not of the light's place in the state.
    key.lights.constantAttenuation |= 1u << k;
    // The polynomial in the distance d becomes d itself, and its limit becomes the range. In the
    // other case the limit is the polynomial at the range: 1, 0.5, 0 and a range of 10 give 6.
    constant[5] = {0, 1, 0, 0};
    constant[6] = {0, range, 0, 0};
  } else {
    constant[5] = {a[0], a[1], a[2], 0};
    constant[6] = {a[0], a[0] + a[1] * range + a[2] * range * range, 0, 0};
  }
  if (light.type != kSpot) return;
  constant[4][3] = light.falloff;
  const float inner = std::cos(light.theta / 2), outer = std::cos(light.phi / 2);
  // Equal cones would make the width between them a divisor of 0.
  if (inner == outer) {
    constant[6][2] = outer - (1 - 1.0f / 2048);
    constant[5][3] = constant[6][3] = 1;
  } else {
    // (cosine - z) * w is 0 at the outer cone and 1 at the inner one: cosines of 0.8 and 0.9 give
    // z = 0.8 and w = 10. Without falloff z is 0.7, so that the result reaches 1 at the outer cone
    // already.
    constant[6][3] = 1 / (inner - outer);
    constant[6][2] = light.falloff ? outer : 2 * outer - inner;
    constant[5][3] = light.falloff ? 0 : 1;
  }
}

void Pipeline::Fog() {
  const float reciprocal = Reciprocal(state_.fogEnd - state_.fogStart);
  if (state_.tableFogByW) {
    fog_.table = kTableByW;
    // w * x + y runs from 0 at the near end to 1 at the far end: 10 and 110 give 0.01 and -0.1, so
    // w = 60 makes 0.5.
    constants[334][0] = Reciprocal(state_.fogFarW - state_.fogNearW);
    constants[334][1] = -state_.fogNearW * constants[334][0];
  } else if (state_.vertexFog != kNoFog) {
    // Turns a power of e into a power of 2. Squared fog has its density squared beforehand,
    // because (density * d)^2 is density^2 * d^2.
    constexpr float kLog2OfE = 1.442695f;
    const float density = state_.fogDensity;
    fog_.isOn = 1;
    fog_.mode = state_.vertexFog;
    fog_.isByRange = state_.rangeFog;
    constants[340] = {state_.fogStart, state_.fogEnd * reciprocal, reciprocal,
                      (state_.vertexFog == kExp2 ? density * density : density) * kLog2OfE};
  }
}

void Pipeline::Stages() {
  summary_.count = state_.stages.size();
  summary_.flags.eyeVector = state_.hasEyeVector;
  summary_.flags.eyeVectorInRows = state_.eyeVectorInRows;
  summary_.flags.cubeByRows = state_.cubeByRows;
  for (uint32_t i = 0; i < std::min(summary_.count, kMostStages); ++i) {
    const Stage& stage = state_.stages[i];
    StageWord& word = summary_.stages[i].word;
    word.transformCount = stage.transformCount;
    word.isProjected = stage.projected;
    word.isCube = stage.cubeSize != 0;
    // Repeats the number in four digits of four bits, so 3 becomes 0x3333. It has to be below 16
    // or the digits would run into each other.
    word.sources = stage.generation * 0x1111;
    key.stages[i].coordinates = stage.coordinates;
    key.features.normalCoordinates |= stage.generation == kNormal || stage.generation == kReflection;
    key.features.positionCoordinates |= stage.generation == kPosition || stage.generation == kReflection;
    key.features.reflection |= stage.generation == kReflection;
    // The matrix of stage 3 ends at register 328, right before the projection at 329.
    SetMatrix(313 + 4 * i, stage.matrix);
    constants[383][i] = CubeScale(stage.cubeSize);
  }
}

void Pipeline::Points() {
  const float scale = state_.pixelScale;
  key.features.cornerPoints = state_.trianglesAsPoints;
  key.features.vertexPointSize = state_.pointSizeInVertex;
  const float least = state_.pointMin * scale, most = std::min(state_.pointMax * scale, 2048.0f);
  float size = state_.pointSizeInVertex ? scale : state_.pointSize * scale;
  // A size that is the same for the whole drawing is limited here. Otherwise it isn't final yet,
  // and the limits go along in register 371. The minimum must not exceed the maximum, as
  // std::clamp demands.
  if (!state_.pointSizeInVertex && !state_.pointScale) size = std::clamp(size, least, most);
  constants[370] = {state_.pointScales[0], state_.pointScales[1], state_.pointScales[2], size};
  constants[371] = {least, most, 0.5f, -0.5f};
}

// ---- The board ------------------------------------------------------------------------------------------------------

constexpr uint32_t kInputs = 12;
using Inputs = std::array<Vector4, kInputs>;

// Tweening puts the second position and normal into the slots of the weights and indices, so a
// state uses one pair or the other.
Inputs Fetch(const State& state, const Vertex& vertex) {
  auto& index = vertex.indices;
  Inputs inputs = {vertex.position,
                   state.tweened ? vertex.secondPosition : vertex.weights,
                   state.tweened ? Direction(vertex.secondNormal)
                                 : Vector4{float(index[0]), float(index[1]), float(index[2]), float(index[3])},
                   Direction(vertex.normal),
                   Vector4{0, 0, 0, vertex.pointSize},
                   vertex.diffuse,
                   vertex.specular};
  for (uint32_t i = 0; i < 4; ++i) {
    Vector4& coordinates = inputs[7 + i] = vertex.coordinates[i];
    const uint32_t count = i < state.stages.size() ? state.stages[i].coordinates : 0;
    // Components that the stage doesn't supply become 0, 0, 0, 1 by their place: two coordinates u
    // and v give (u, v, 0, 1).
    for (uint32_t c = count; c < 4; ++c) coordinates[c] = c == 3;
  }
  inputs[11] = vertex.specular;
  return inputs;
}

class Range {
 public:
  // The words go into one vector that may move as it grows, so Start and End hold once the last
  // words are in.
  void Constants(uint32_t first, uint32_t count, const Vector4* values) {
    Add({0x41000000 | count << 17 | (4 * count + 3), count, first, 1, 0});
    const size_t at = words_.size();
    words_.resize(at + 4 * count);
    memcpy(&words_[at], values, 16 * count);
  }
  void Add(std::initializer_list<uint32_t> words) { words_.insert(words_.end(), words); }
  // The board gets addresses of 32 bits, so the words have to lie where an address fits into that.
  // The same goes for the vertices and the ring in Run.
  uint32_t Start() const { return reinterpret_cast<uintptr_t>(words_.data()); }
  uint32_t End() const { return Start() + 4 * words_.size(); }

 private:
  std::vector<uint32_t> words_;
};

}  // namespace

float CubeScale(uint32_t width) {
  // Counts the bits of the width, up to 11: 256 has 9 and gives 32 / 512 = 0.0625. A width of 0
  // gives 32.
  uint32_t power = 0;
  while (power < 11 && width >> power) ++power;
  return 32.0f / (1u << power);
}

std::vector<HwInstruction> Compose(const State& state) {
  const Pipeline pipeline(state);
  VertexProgramKey key;
  if (!ProgramKeyFill(&key, pipeline.inputs, pipeline.key)) return {};
  auto composer = std::make_unique<CProgramComposer>();
  composer->ComposeVertexProgram(key);
  HwInstruction* image = composer->ComposeProgramImage();
  if (!image) return {};
  // Copied before DevFree, since the image belongs to the caller of ComposeProgramImage.
  std::vector<HwInstruction> program(image, image + composer->ImageSize() / sizeof(HwInstruction));
  DevFree(image);
  return program;
}

host::DrawnTriangle Run(const State& state, const Triangle& vertices, const std::vector<HwInstruction>& program) {
  static host::Board board({});
  // The board lives on between calls, so triangles of an earlier one are taken out before this one
  // draws.
  board.TakeTriangles();
  const Pipeline pipeline(state);
  std::array<Inputs, 3> inputs;
  for (uint32_t i = 0; i < 3; ++i) inputs[i] = Fetch(state, vertices[i]);

  board.Store(kMmioProgramSource, 0);
  board.Store(kMmioProgramIndex, 0);
  for (const HwInstruction& instruction : program)
    for (uint32_t word : instruction.words) board.Store(kMmioProgramWord, word);

  Range range;
  constexpr uint32_t kMostAtOnce = 63;
  // 384 constants make six ranges of 63 and a last one of 6.
  for (uint32_t first = 0; first < pipeline.constants.size(); first += kMostAtOnce)
    range.Constants(first, std::min<uint32_t>(kMostAtOnce, pipeline.constants.size() - first),
                    &pipeline.constants[first]);
  // Primitive and program, then four floats for each input.
  range.Add({3 + 2 * kInputs, 0x212D402C, 0x305C, 0, 0});
  // The last input is marked by the top bit. Offsets count in floats, four to an input.
  for (uint32_t i = 0; i < kInputs; ++i)
    range.Add({0x2121212E, (i == kInputs - 1 ? 1u << 31 : 0) | 15u << 22 | i << 16 | 4 * i << 4});
  // The three vertices lie one after the other, 12 inputs of 16 bytes and so 192 bytes apart.
  const uint32_t first = reinterpret_cast<uintptr_t>(inputs.data());
  range.Add({0x17000001 | (4 * kInputs - 1) << 17, first, first + static_cast<uint32_t>(sizeof(inputs))});

  // Built after the last Add, and kept with range and inputs until the triangle has been taken, as
  // the board reads them from where they lie.
  const uint32_t ring[] = {0x21212928, range.Start() | kRangeFramed, range.End() | kMemoryBus};
  board.Store(kMmioRingPosition, reinterpret_cast<uintptr_t>(ring));
  board.Store(kMmioRingEnd, reinterpret_cast<uintptr_t>(ring + 3) | kMemoryBus);
  return board.TakeTriangles().at(0);
}

}  // namespace composed

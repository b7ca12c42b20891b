// One triangle through the program that the driver composes for a state without a vertex shader. The state is given as
// an application gives it to Direct3D.
#pragma once

#include <array>
#include <vector>

#include "driver/shaders/vs/hw_instruction.h"
#include "host/board/board.h"

namespace composed {

using Vector3 = std::array<float, 3>;
using Vector4 = std::array<float, 4>;            // colours are red, green, blue, alpha
using Matrix = std::array<Vector4, 4>;           // four rows: a vertex is a row in front of it, as in Direct3D
inline constexpr Matrix kIdentity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

struct Vertex {
  Vector4 position = {0, 0, 0, 1};  // pre-transformed: on the screen, with 1 / w
  Vector4 weights = {};             // as many as there are matrices, less one
  std::array<uint8_t, 4> indices = {};
  Vector3 normal = {};              // all zeros: the vertex has none
  Vector4 secondPosition = {0, 0, 0, 1};
  Vector3 secondNormal = {};
  float pointSize = 1;
  Vector4 diffuse = {1, 1, 1, 1};
  Vector4 specular = {0, 0, 0, 0};  // alpha: fog, when no mode is set
  std::array<Vector4, 4> coordinates = {};  // of texture stages 0 to 3
};
using Triangle = std::array<Vertex, 3>;

enum LightType { kPoint = 1, kSpot = 2, kDirectional = 3 };
struct Light {
  LightType type = kDirectional;
  Vector4 diffuse = {1, 1, 1, 1}, specular = {}, ambient = {};
  Vector3 position = {}, direction = {0, 0, 1};
  float range = 1000, falloff = 1;
  Vector3 attenuation = {1, 0, 0};
  float theta = 0.5f, phi = 1;  // radians, whole angles of the inner and the outer cone
};

struct Material {
  Vector4 diffuse = {1, 1, 1, 1}, ambient = {}, specular = {}, emissive = {};
  float power = 0;
};
enum MaterialSource { kMaterial, kColour1, kColour2 };

enum FogMode { kNoFog = -1, kFogFromVertex, kExp, kExp2, kLinear };

enum Generation { kCoordinates, kNormal, kPosition, kReflection };  // in the space of the camera
struct Stage {
  uint32_t coordinates = 2;     // that the vertex has
  Generation generation = kCoordinates;
  uint32_t transformCount = 0;  // D3DTTFF_COUNT1 to 4; 0 switches the matrix off
  bool projected = false;
  Matrix matrix = kIdentity;
  uint32_t cubeSize = 0;        // width of a cube texture: its coordinates are scaled for the board, see CubeScale
};
// 32 / 2^k, where 2^k is the first power of two above the width.
float CubeScale(uint32_t width);

struct State {
  bool pretransformed = false;
  std::vector<Matrix> world = {kIdentity};
  Matrix view = kIdentity, projection = kIdentity;
  uint32_t matrices = 1;  // that are blended: 1 to 4
  bool indexed = false;   // vertices name theirs
  bool tweened = false, tweenedNormal = false;
  float tweenFactor = 0;

  struct {
    float x = 0, y = 0, width = 640, height = 480, minZ = 0, maxZ = 1;
  } viewport;
  float pixelScale = 1;  // of a supersampled target
  std::vector<Vector4> clipPlanes;  // in world space

  bool lighting = false, localViewer = false, normalise = false;
  std::vector<Light> lights;
  Material material;
  Vector4 ambient = {};
  MaterialSource diffuseSource = kMaterial, specularSource = kMaterial, ambientSource = kMaterial,
                 emissiveSource = kMaterial;

  FogMode vertexFog = kNoFog;
  bool rangeFog = false;
  float fogStart = 0, fogEnd = 1, fogDensity = 1;
  bool tableFogByW = false;  // fog is the place of w between these two
  float fogNearW = 0, fogFarW = 1;

  std::vector<Stage> stages;
  // For pixel programs that read three sets as the rows of a matrix; with four stages.
  bool eyeVectorInRows = false, cubeByRows = false;
  bool hasEyeVector = false;  // constant; goes to w of the sets after the first
  Vector3 eyeVector = {};

  bool points = false;          // or triangles
  bool trianglesAsPoints = false;
  bool pointSizeInVertex = false;
  bool pointScale = false;
  float pointSize = 1, pointMin = 1, pointMax = 64;
  Vector3 pointScales = {1, 0, 0};  // A, B, C

  float slopeBias = 0, depthBias = 0;  // of triangles
};

// The instructions. None when the driver refuses the state.
std::vector<HwInstruction> Compose(const State& state);

// Runs instructions with the constants of a state. What the board gives back is indexed by vertex, output, component:
// outputs 0 position on the screen; 1, 2 colours; 3 to 6 texture coordinates; 9 square of a point; 10 x clip code, z
// depth offset, w fog; 11 position in clip space.
host::DrawnTriangle Run(const State& state, const Triangle& vertices, const std::vector<HwInstruction>& program);

inline host::DrawnTriangle Draw(const State& state, const Triangle& vertices) {
  return Run(state, vertices, Compose(state));
}

}  // namespace composed

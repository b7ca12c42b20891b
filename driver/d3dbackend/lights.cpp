// The constants of lights: colours already multiplied by the material's, positions and directions in eye space.
#include <algorithm>
#include <bit>

#include "driver/d3dbackend/pipeline_state.h"

namespace {

constexpr uint32_t kConstsOfLight = 7;
// One light's constants: 0 holds the position, 1 the direction, 2 to 4 the diffuse, specular and
// ambient products, 5 and 6 the terms for distance and cone. A directional light keeps its half
// vector in 5. Spare components carry single numbers, so assigning a whole constant wipes them.
struct LightConstants {
  Vec4 at[kConstsOfLight];
};

// Leaves w alone: at[3].w and at[4].w may carry the material's specular.w and a spot's falloff,
// which must not scale with the colour.
void Multiply(Vec4* colour, float factor) {
  colour->x *= factor;
  colour->y *= factor;
  colour->z *= factor;
}
// Takes the maximum so far as least, so calls chain over several colours. Here too w doesn't
// count.
float Greatest(const Vec4& colour, float least) { return std::max({colour.x, colour.y, colour.z, least}); }

// Products of light and material as the source has it: the vertex's colour comes later.
Vec4 Product(const Vec4& light, const Vec4& own, uint32_t source, float attenuation) {
  Vec4 result = light;
  if (!source) result = {light.x * own.x, light.y * own.y, light.z * own.z, light.w * own.w};
  Multiply(&result, attenuation);
  return result;
}

// By the inverse of the view: normals and directions turn alike.
Vec4 DirectionInEye(const Vec3& v, const Mat4& fromEye) {
  auto component = [&](uint32_t k) {
    const auto& m = fromEye.at;
    // The minus turns the way the light travels into the way towards it. Sums run in double and
    // are rounded to float once.
    return static_cast<float>(-(double{v.x} * m[0][k] + double{v.y} * m[1][k] + double{v.z} * m[2][k]));
  };
  Vec3 unit;
  Vec3Normalize(&unit, {component(0), component(1), component(2)});
  return {unit.x, unit.y, unit.z, 0};
}

void MakeCone(const Light& light, LightConstants* c) {
  constexpr float kStep = 1.0f / 2048;
  const float inner = light.innerCosine, outer = light.outerCosine;
  c->at[4].w = light.falloff;
  // Equal cosines would divide by zero below.
  if (inner == outer) {
    c->at[5].w = c->at[6].w = 1;
    c->at[6].z = outer - (1 - kStep);
    return;
  }
  c->at[6].w = 1 / (inner - outer);
  c->at[6].z = light.falloff != 0 ? outer : 2 * outer - inner;
  c->at[5].w = light.falloff != 0 ? 0 : 1;
}

// Takes the bias of 127 off the exponent bits and ignores the sign: 10 gives 3, 0.1 gives -4.
int32_t ExponentOf(float value) { return static_cast<int32_t>(std::bit_cast<uint32_t>(value) >> 23 & 0xFF) - 127; }
float PowerOfTwo(int32_t exponent) { return std::bit_cast<float>(static_cast<uint32_t>(exponent + 127) << 23); }

// Brings products into the engine's reach. Those that are near 1 stay as they are.
float FactorOf(float greatest) {
  constexpr float kLeast = 0.25f, kMost = 2;
  constexpr int32_t kFarthest = 100;
  // The negated test lets NaN leave with 1, as zero does.
  if (!(greatest > 0) || (greatest >= kLeast && greatest < kMost)) return 1;
  // A greatest of 10 gives 1/8 and ends at 1.25; 0.1 gives 16 and ends at 1.6. Powers of two only
  // move exponents, so the factor's reciprocal is exact. The clamp keeps PowerOfTwo within the
  // exponents a normal float can have.
  return PowerOfTwo(-std::clamp(ExponentOf(greatest), -kFarthest, kFarthest));
}

// Clients say where the light comes from, and look along the other side of their axis. Their lights reach everywhere,
// and their spots end at one angle.
void LightSetupOfClient(const Light& light, LightConstants* c) {
  if (light.type != kLightDirectional) {
    constexpr float kEverywhere = 1.7014118e38f;
    const float* a = light.attenuation;
    // No matrix is applied: a client's positions and directions are taken as already in eye space.
    c->at[0] = {light.position.x, light.position.y, light.position.z, 1};
    c->at[5] = {a[0], a[1], a[2], 0};
    c->at[6] = {0, kEverywhere, 0, 0};
    if (light.type != kLightSpot) return;
    Vec3 away;
    Vec3Normalize(&away, {-light.direction.x, -light.direction.y, -light.direction.z});
    c->at[1] = {away.x, away.y, away.z, 0};
    const float edge = light.outerCosine;
    c->at[4].w = light.falloff;
    c->at[5].w = light.falloff != 0 ? edge : 1;
    c->at[6].w = light.falloff != 0 ? 1 : edge != 0 ? 1 / edge : kEverywhere;
    return;
  }
  Vec3 unit, half;
  Vec3Normalize(&unit, light.direction);
  c->at[1] = {unit.x, unit.y, unit.z, 0};
  // The viewer lies towards +z here, but towards -z in LightSetupDirectional, hence the opposite
  // signs.
  Vec3Normalize(&half, {unit.x, unit.y, unit.z + 1});
  c->at[5] = {half.x, half.y, half.z, 0};
}

void LightSetupDirectional(const Light& light, const Mat4& fromEye, LightConstants* c) {
  c->at[1] = DirectionInEye(light.direction, fromEye);
  // Half way to a viewer who is far off.
  Vec3 half;
  Vec3Normalize(&half, {c->at[1].x, c->at[1].y, c->at[1].z - 1});
  c->at[5] = {half.x, half.y, half.z, 0};
}

// PipeStateBuildLighting divides the colours by attenuation[0] under this same test, so both users
// have to agree, or the attenuation would count twice or not at all.
BOOL HasConstantAttenuation(const Light& light) {
  return light.type != kLightDirectional && light.attenuation[1] == 0 && light.attenuation[2] == 0;
}

// Also of spots.
void LightSetupPoint(const Light& light, const Mat4& view, const Mat4& fromEye, LightConstants* c) {
  Mat4TransformPoint(&c->at[0], light.position, view);
  c->at[0].w = 1;
  const float* a = light.attenuation;
  const float range = light.range;
  if (HasConstantAttenuation(light)) {
    // With the factors 0, 1, 0 the attenuation sum is the distance itself, and its limit is the
    // plain range.
    c->at[5] = {0, 1, 0, 0};
    c->at[6] = {0, range, 0, 0};
  } else {
    c->at[5] = {a[0], a[1], a[2], 0};
    // The limit is the same sum taken at the range: attenuation 1, 0.1, 0 and range 50 give 6.
    c->at[6] = {a[0], a[0] + a[1] * range + a[2] * range * range, 0, 0};
  }
  if (light.type != kLightSpot) return;
  c->at[1] = DirectionInEye(light.direction, fromEye);
  MakeCone(light, c);
}

}  // namespace

// Their constants follow each other by kind.
uint32_t CPipelineState::PipeStateCountLights(const Light* (&lights)[kMostLights]) {
  const VertexState& in = *inputs_;
  const Light* enabled[kMostLights];
  const Light** end = enabled;
  // Index 0 is an empty place, and an index that finds no light is skipped.
  for (const uint32_t index : in.enabledLights)
    if (const Light* light = index ? in.lights.Find(index) : nullptr) *end++ = light;
  uint32_t count = 0;
  // Enabled lights directional, point, spot, point come out as spot, point, point, directional,
  // with counts 1, 2 and 1. Within a kind the order stays.
  for (const LightType type : {kLightSpot, kLightPoint, kLightDirectional}) {
    const uint32_t before = count;
    for (const Light** light = enabled; light != end; ++light)
      if ((*light)->type == type) lights[count++] = *light;
    if (type == kLightSpot) lights_.spots = count;
    else if (type == kLightPoint) lights_.points = count - before;
    else lights_.directional = count - before;
  }
  return count;
}

void CPipelineState::PipeStateBuildLighting() {
  const VertexState& in = *inputs_;
  const Material& material = in.material;
  // Clears the counts and the attenuation bits too, so it has to come before PipeStateCountLights.
  // The sources are read from key_.lights, which must be filled by then.
  lights_ = {};
  const LightInputs& sources = key_.lights;
  lights_.diffuseSource = sources.diffuseSource;
  lights_.specularSource = sources.specularSource;
  lights_.ambientSource = sources.ambientSource;
  lights_.emissiveSource = sources.emissiveSource;
  const Light* lights[kMostLights];
  const uint32_t count = PipeStateCountLights(lights);

  const Mat4& view = in.view;
  Mat4 fromEye;
  Mat4Invert(&fromEye, view);
  LightConstants constants[kMostLights];
  float greatest = 0, greatestSpecular = 0;
  for (uint32_t i = 0; i < count; ++i) {
    const Light& light = *lights[i];
    LightConstants& c = constants[i] = {};
    float attenuation = 1;
    if (!in.flags.isClient && HasConstantAttenuation(light)) {
      // A constant attenuation of 2 halves the colours here once; zero gets a large finite factor
      // instead of a division.
      attenuation = light.attenuation[0] != 0 ? 1 / light.attenuation[0] : 1.0e8f;
      lights_.constantAttenuation |= 1u << i;
    }
    // Each side multiplies with its own material.
    c.at[2] = Product(light.diffuse, material.diffuse, sources.diffuseSource | isTwoSided_, attenuation);
    c.at[2].w = 0;  // the seventh light's lies where programs count along patterns
    c.at[3] = Product(light.specular, material.specular, sources.specularSource | isTwoSided_, attenuation);
    c.at[3].w = material.specular.w;
    c.at[4] = Product(light.ambient, material.ambient, sources.ambientSource | isTwoSided_, attenuation);
    greatest = Greatest(c.at[2], Greatest(c.at[4], greatest));
    greatestSpecular = Greatest(c.at[3], greatestSpecular);
    if (in.flags.isClient) LightSetupOfClient(light, &c);
    else if (light.type != kLightDirectional) LightSetupPoint(light, view, fromEye, &c);
    else LightSetupDirectional(light, fromEye, &c);
  }

  // Known only after all lights were seen, hence the second loop. Diffuse and ambient share one
  // factor, specular has its own.
  const float diffuse = FactorOf(greatest), specular = FactorOf(greatestSpecular);
  for (uint32_t i = 0; i < count; ++i) {
    LightConstants& c = constants[i];
    Multiply(&c.at[2], diffuse);
    Multiply(&c.at[4], diffuse);
    Multiply(&c.at[3], specular);
    for (uint32_t k = 0; k < kConstsOfLight; ++k) SetFixed(kConstLights + kConstsOfLight * i + k, c.at[k]);
  }
  // Only z and w are replaced, by the reciprocals that undo the scaling; x and y belong to others
  // and are kept.
  Vec4 back = constants_->fixedFunction.values[kConstTableFog];
  back.z = 1 / diffuse;
  back.w = 1 / specular;
  SetFixed(kConstTableFog, back);
  areLightsScaled_ = diffuse != 1 || specular != 1;
  // BuildKey may already have come through here, and PipeStateValidate then must not do the work
  // again.
  stale_ &= ~kPartLights;
}

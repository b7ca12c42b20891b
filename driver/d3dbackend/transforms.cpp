// The constants that place vertices, and their texture coordinates.
#include <algorithm>

#include "driver/core/settings.h"
#include "driver/d3dbackend/pipeline_state.h"

namespace {

constexpr uint32_t kConstsOfMatrix = 7;  // four rows, and three for normals
constexpr float kIndexScale = 8;         // matrix numbers times this, less one, are the first constants
// This is 1.5 times 2 to the 19th, where neighbouring floats lie 1/16 apart, so the addition
// rounds: 10.03 comes back as 10. The extra half keeps sums with negative numbers in the same
// range of exponents.
constexpr float kToSixteenths = 786432;  // added and taken away again, it leaves sixteenths of pixels

// First a, then b. Written out: every new world matrix comes by.
void Multiply(Mat4* to, const Mat4& a, const Mat4& b) {
#pragma GCC unroll 4
  for (uint32_t r = 0; r < 4; ++r) {
    // A row of b is read whole before that row of the result is written, so the result may be b
    // itself. It can't be a, whose four rows go into each row of the result.
    const float x = b.at[r][0], y = b.at[r][1], z = b.at[r][2], w = b.at[r][3];
#pragma GCC unroll 4
    for (uint32_t c = 0; c < 4; ++c) to->at[r][c] = x * a.at[0][c] + y * a.at[1][c] + z * a.at[2][c] + w * a.at[3][c];
  }
}

}  // namespace

// What keeps normals at right angles to surfaces: the inverse of the matrix, transposed.
void CPipelineState::SetNormalMatrix(uint32_t first, const Mat4& matrix) {
  // The cofactors are the inverse, transposed, but for the division by the determinant. A stretch
  // by 2 along x has cofactors 1, 2, 2 on its diagonal and determinant 2, which gives 0.5, 1, 1.
  const auto& m = matrix.at;
  float cofactors[3][3];
  for (uint32_t r = 0; r < 3; ++r) {
    const auto &a = m[(r + 1) % 3], &b = m[(r + 2) % 3];
    for (uint32_t c = 0; c < 3; ++c) {
      const uint32_t d = (c + 1) % 3, e = (c + 2) % 3;
      cofactors[r][c] = static_cast<float>(double{a[d]} * b[e] - double{a[e]} * b[d]);
    }
  }
  const double determinant =
      double{m[0][0]} * cofactors[0][0] + double{m[0][1]} * cofactors[0][1] + double{m[0][2]} * cofactors[0][2];
  // A matrix that flattens space has no inverse. The factor 1 then leaves the cofactors as they
  // are, where a division would give infinities.
  const double scale = determinant != 0 ? 1 / determinant : 1;
  for (uint32_t r = 0; r < 3; ++r) {
    const auto& row = cofactors[r];
    SetFixed(first + r, {static_cast<float>(row[0] * scale), static_cast<float>(row[1] * scale),
                         static_cast<float>(row[2] * scale), 0});
  }
}

void CPipelineState::UpdateCamera() {
  if (Takes(kPartCamera)) Multiply(&camera_, inputs_->view, inputs_->projection);
}

void CPipelineState::PipeStateBuildTransforms() {
  const VertexState& in = *inputs_;
  const PipelineFeatures& features = key_.features;
  const bool isIndexed = features.indexedMatrices;
  // Three layouts follow. A direct one has the whole way from world to clip space at constant 0. A
  // single one with an eye position has that at kConstProjection, and the way to eye space at 0.
  // Blended and indexed ones have a matrix to eye space for each world, and the bare projection.
  const bool isSingle = !isIndexed && (key_.blendMatrices == kOneMatrix || key_.blendMatrices == kTweened);
  const bool isDirect = isSingle && !features.eyePosition;
  UpdateCamera();
  // The single matrix has the projection multiplied into it, so a new projection makes world 0
  // stale too.
  if (isSingle && stale_ & kPartProjection) staleWorlds_ |= 1;

  // A blendMatrices of 3 gives 7, for worlds 0 to 2. Worlds outside the mask keep their stale bits
  // until a state uses them.
  const uint32_t used = isIndexed ? ~0u : isSingle ? 1 : (1u << key_.blendMatrices) - 1;
  for (uint32_t stale = staleWorlds_ & used; stale; stale &= stale - 1) {
    const uint32_t i = __builtin_ctz(stale), first = kConstsOfMatrix * i;
    if (isSingle) Multiply(MatrixAt(isDirect ? first : kConstProjection), in.world[i], camera_);
    if (isDirect && !features.normals) continue;
    Mat4 toEye;
    Multiply(&toEye, in.world[i], in.view);
    if (!isDirect) *MatrixAt(first) = toEye;
    if (features.normals) SetNormalMatrix(first + 4, toEye);
  }
  staleWorlds_ &= ~used;
  if (!isSingle && stale_ & kPartProjection) *MatrixAt(kConstProjection) = in.projection;
  stale_ &= ~kPartProjection;
}

void CPipelineState::BuildTextureMatrices() {
  const VertexState& in = *inputs_;
  for (uint32_t i = 0; i < in.stages->count && i < kMostStages; ++i) {
    const StageWord& word = in.stages->stages[i].word;
    // Constants go by stage, matrices by coordinate set: stage 2 with set 0 puts texture[0] at
    // kConstTextureMatrices + 8.
    if (word.transformCount && word.coordinateSet < kTextureMatrices)
      *MatrixAt(kConstTextureMatrices + 4 * i) = in.texture[word.coordinateSet];
  }
}

// Applications give planes in world space, OpenGL's client in eye space. With a shader they are in the space of the
// positions that it hands on.
void CPipelineState::PipeStateBuildClipConstants() {
  const VertexState& in = *inputs_;
  Mat4 toWorld;
  if (IsFixed()) {
    UpdateCamera();
    // Planes are rows, so they get into clip space by the inverse of the matrix that takes points
    // there.
    Mat4Invert(&toWorld, in.flags.isClient ? in.projection : camera_);
  }
  // Planes that are on are packed: with 0 and 2 on, they take the first and the second constant.
  uint32_t to = kConstClipPlanes;
  for (uint32_t i = 0; i < kClipPlanes; ++i) {
    if (!(in.modes.clipPlanes >> i & 1)) continue;
    const Vec4& plane = in.clipPlanes[i];
    if (!IsFixed()) {
      SetOfShader(to++, plane);
      continue;
    }
    auto component = [&](uint32_t k) {
      const auto& m = toWorld.at;
      return static_cast<float>(double{plane.x} * m[0][k] + double{plane.y} * m[1][k] + double{plane.z} * m[2][k] +
                                double{plane.w} * m[3][k]);
    };
    SetFixed(to++, {component(0), component(1), component(2), component(3)});
  }
  stale_ &= ~kPartClipPlanes;
}

void CPipelineState::PipeStateBuildViewport() {
  const VertexState& in = *inputs_;
  const DepthStencilFacts& depth = *in.depthFacts;
  // A bias without a slope moves everything.
  const float bias = HasOffset() && !HasSlopeOffset() ? in.depthBias : 0;
  if (IsPretransformed()) {
    SetFixed(kConstViewport, {depth.scaleX, depth.scaleY, 1, 1});
    SetFixed(kConstViewport + 1, {depth.OnTargetX(depth.windowX), depth.OnTargetY(depth.windowY), bias, 0});
    return;
  }
  const ContextRect& port = depth.viewport;
  // Clip x from -1 to 1 has to span the port: a width of 640 at scale 1 makes x 320, added to the
  // place of the left edge. Below, y is negated because clip space counts upwards and the target
  // downwards.
  const float x = depth.scaleX * 0.5f * port.width, y = depth.scaleY * 0.5f * port.height;
  const float left = float(depth.windowX) + port.x, top = float(depth.windowY) + port.y;
  Vec4 offset = {depth.OnTargetX(left) + x, depth.OnTargetY(top) + y, in.minZ + bias, 0};
  SetBoth(kConstViewport, {x, -y, in.maxZ - in.minZ, 1});
  SetOfShader(kConstViewport + 1, offset);
  // Only fixed programs get the height in w. Shaders have had their copy, with 0 there, so this
  // can't move up.
  offset.w = port.height;
  SetFixed(kConstViewport + 1, offset);
}

void CPipelineState::PipeStateBuildDepthBias() {
  if (!HasSlopeOffset()) return;
  // Towards the side where the depth test passes, by its function's number.
  constexpr float kSides[] = {0, 0, -1, 1, -1, 1, 1, 1, 0};
  const VertexState& in = *inputs_;
  float slope = in.slopeBias, bias = in.depthBias;
  if (in.flags.scaledOffset) {
    const DepthStencilFacts& depth = *in.depthFacts;
    const float side = kSides[std::min(depth.function, 8u)];
    slope *= side;
    bias *= side * SettingValue(adapter_->settings, Setting::TnLZFactor) * depth.resolution;
  }
  // The bias goes along with the slope here, and PipeStateBuildViewport leaves it out then, lest
  // it count twice. The last two numbers repeat those of InitConstants, since the whole constant
  // is written.
  SetBoth(kConstDepth, {slope, bias, kIndexScale, kToSixteenths});
}

void CPipelineState::PipeStateBuildPointParams() {
  constexpr float kLargest = 2048;
  const VertexState& in = *inputs_;
  const float scale = in.depthFacts->scaleX;
  const float least = in.pointMin * scale, most = std::min(in.pointMax * scale, kLargest);
  // The upper limit is applied last and wins when the two cross: a pointMin of 5000 at scale 1
  // still gives no more than 2048.
  auto clamp = [](float value, float low, float high) { return std::min(std::max(value, low), high); };
  const bool isOwn = key_.features.vertexPointSize;
  float size = isOwn ? scale : in.pointSize * scale;
  if (!isOwn && !in.flags.pointScale) size = clamp(size, least, most);
  SetFixed(kConstPoints, {in.pointScales[0], in.pointScales[1], in.pointScales[2], size});
  SetFixed(kConstPoints + 1, {least, most, 0.5f, -0.5f});
  // Shaders give sizes as the application knows them.
  SetOfShader(kConstPoints, {0, 0, 0, clamp(in.pointSize, in.pointMin, in.pointMax)});
  const float half = 0.5f * scale;
  SetOfShader(kConstPoints + 1, {-half, -half, half, half});
}

void CPipelineState::PipeStateBuildFog() {
  constexpr float kLog2OfE = 1.442695f, kAtOnce = 10000000.0f;
  const VertexFog& fog = *inputs_->fog;
  // An empty range gives a large but finite number, since infinity times a near of 0 would be no
  // number at all.
  auto reciprocal = [](float range) { return range != 0 ? 1 / range : kAtOnce; };
  if (fog.table != kTableByPixel) {
    Vec4 place = constants_->fixedFunction.values[kConstTableFog];
    // Depths become 0 at near and 1 at far: with 1 and 5, x is 0.25 and y is -0.25, so 3 gives
    // 0.75 - 0.25 = 0.5.
    place.x = reciprocal(fog.far - fog.near);
    place.y = -fog.near * place.x;
    SetFixed(kConstTableFog, place);
    SetOfShader(kConstShaderFog, {place.x, 0, 0, place.y});
  } else if (fog.isOn) {
    const float range = reciprocal(fog.end - fog.start);
    const float density = fog.mode == kFogExp2 ? fog.density * fog.density : fog.density;
    // Linear fog is y less z times the distance: start 10 and end 50 give 1.25 and 0.025, hence
    // 0.5 at 30. The logarithm in the density lets powers of two stand for powers of e.
    SetFixed(kConstFog, {fog.start, fog.end * range, range, density * kLog2OfE});
  }
  SetFixed(kConstTween, {0, 0, 0, inputs_->tweenFactor});
}

// What pixel programs want of texture coordinates, besides their transforms.
void CPipelineState::BuildStageConstants() {
  const StageSummary& stages = *inputs_->stages;
  float scales[kMostStages] = {}, scalesBySet[kMostStages] = {};
  for (uint32_t i = 0; i < stages.count && i < kMostStages; ++i) {
    const StageInputs& stage = stages.stages[i];
    // Fixed programs find scales by stage, shaders by set: stage 0 with set 3 fills the first
    // component for the former and the fourth for the latter. Where stages share a set, the last
    // one counts.
    scales[i] = stage.levelScale;
    // A shader's outputs are numbered like the sets.
    if (stage.word.coordinateSet < kMostStages) scalesBySet[stage.word.coordinateSet] = stage.levelScale;
  }
  SetFixed(kConstCubeScales, {scales[0], scales[1], scales[2], scales[3]});
  SetOfShader(kConstCubeScales, {scalesBySet[0], scalesBySet[1], scalesBySet[2], scalesBySet[3]});
  SetBoth(kConstEyeVector, {128, stages.eyeVector[0], stages.eyeVector[1], stages.eyeVector[2]});
}

// Where patterns begin, and how long they are, in pixels of the target.
void CPipelineState::BuildPatternConstants() {
  const VertexState& in = *inputs_;
  const StageSummary& stages = *in.stages;
  if (!stages.count || !stages.stages[stages.count - 1].word.IsPattern()) return;
  constexpr float kBits = 16, kSide = 32;
  constexpr uint32_t kMostRepeats = 256;
  const DepthStencilFacts& depth = *in.depthFacts;
  if ((stages.stages[stages.count - 1].word.sources & 15) == kFromScreen) {
    SetFixed(kConstAreaPattern, {float(depth.windowX) * depth.scaleX - 0.5f,
                                 float(in.windowBottom) * depth.scaleY - 0.5f, 0, kSide * depth.scaleX});
  } else {
    // A repeat of 0 counts as 1, so that it can't make the length zero. Two repeats at scale 1
    // make 32 pixels, and the third component 0.5 / 32 = 0.015625.
    const float length = kBits * depth.scaleX * static_cast<float>(std::clamp(in.linePattern >> 16, 1u, kMostRepeats));
    SetFixed(kConstLinePattern, {0, 0, 0.5f / length, length});
  }
}

// What programs read that never changes, and what they add to it.
void CPipelineState::InitConstants() {
  // kConstDepth has to be complete from the start, since PipeStateBuildDepthBias writes it only
  // when there is a slope offset.
  constexpr struct {
    uint32_t index;
    Vec4 value;
  } kValues[] = {
      {kConstViewport, {1, 1, 1, 1}},
      {kConstGuardBand, {8160, 8160, -8160, -8160}},
      {kConstEyeVector, {128, 0, 0, 0}},
      {kConstDepth, {0, 0, kIndexScale, kToSixteenths}},
      // The series of powers of two.
      {kConstExp, {-0.693147180f, 0.240226507f, -0.055504109f, 0.009618129f}},
      {kConstExp + 1, {1, -0.001333356f, 0.000154035f, -0.000015253f}},
      {kConstDepthBytes, {65536, 256, 0.0039215088f, 1.0f / 1024}},
      {kConstDepthBytes + 1, {16777216, 16777215, 0.03125f, 0.96875f}},
      {kConstDepthBytes + 2, {8388608, 0.05f, 31, 1.0f / 31}},
  };
  for (const auto& [index, value] : kValues) SetBoth(index, value);
  // Until a program says otherwise materials are black, whatever other programs have left in the engine.
  for (const uint32_t first : {kConstMaterial, kConstBackMaterial})
    ShaderConstMarkDirty(&constants_->fixedFunction, first, first + kConstsOfMaterial - 1);
}

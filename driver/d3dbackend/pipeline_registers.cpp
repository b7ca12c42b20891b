// The words that say how the engine cuts, culls and fills primitives, and what it takes from their vertices.
#include <algorithm>
#include <bit>

#include "driver/core/settings.h"
#include "driver/d3dbackend/pipeline_state.h"

namespace {

// Fields of the raster word.
enum RasterField : uint32_t {
  kRasterBlendShift = 3,
  kRasterClipShift = 5,
  kRasterFillShift = 10,
  kRasterFlat = 1u << 12,
  kRasterAssemblyShift = 24,
  kRasterWideLines = 1u << 27,
  kRasterCorners = 1u << 28,
};
enum RasterFill : uint32_t { kFillWhole, kFillTriangleEdges, kFillCorners, kFillQuadEdges };
enum RasterCull : uint32_t { kCullCounter = 1, kCullClock = 2, kCullNothing = 3 };

constexpr uint32_t kBiasedArea = 6, kBiasOn = 1u << 7;  // of the depth-bias word

// By class of primitives, and once more for triangles that are drawn as some of their edges.
constexpr uint8_t kAssembly[][2] = {{2, 2}, {0, 0}, {1, 1}, {2, 1}, {3, 3}, {2, 1}};
constexpr uint8_t kAssemblyWithDepth[][2] = {{2, 2}, {0, 0}, {1, 1}, {2, 1}, {0, 0}, {2, 1}};

constexpr uint32_t kClipReject = 2, kClipPlanesShift = 16;

constexpr uint32_t kFogByVertices = 0xA00000;  // of the fog source
enum StageControl : uint32_t { kDiffuseOn = 2, kSpecularOn = 4, kFogOn = 32, kUnitsShift = 8 };
constexpr uint32_t kFirstCoordinateOutput = 3, kFogOutput = 1u << 31;

}  // namespace

void CPipelineState::SetRegister(uint32_t* word, uint32_t value, uint32_t group) {
  if (*word == value) return;
  *word = value;
  registers_->dirty->groups[0] |= group;
}

void CPipelineState::PipeStateBuildRaster() {
  const VertexState& in = *inputs_;
  const uint32_t primitives = key_.modes.primitiveClass, planes = key_.modes.clipPlanes, fill = in.modes.fill;
  const bool isByEdges = fill == kFillEdges && HasEdgeFlags();

  uint32_t raster = uint32_t{kAssembly[primitives][isByEdges]} << kRasterAssemblyShift;
  if (IsArea()) {
    constexpr uint8_t kCulls[] = {0, kCullNothing, kCullClock, kCullCounter};
    const uint32_t cull = kCulls[in.modes.cull];
    const bool passesAll = SettingValue(adapter_->settings, Setting::CullNoneMode) || key_.features.cornerPoints;
    if (cull != kCullNothing || passesAll) raster |= cull;
    if (fill == kFillPoints) raster |= kFillCorners << kRasterFillShift;
    if (fill == kFillEdges && !isByEdges)
      raster |= (primitives == kClassQuads ? kFillQuadEdges : kFillTriangleEdges) << kRasterFillShift;
  }
  if (!IsPretransformed() || key_.features.cornerPoints) raster |= 2 << kRasterBlendShift;
  if (planes) raster |= 2 << kRasterClipShift;
  if (in.modes.shade == kShadeFlat) raster |= kRasterFlat;
  if (primitives == kClassLines && in.stages->flags.wideLines) raster |= kRasterWideLines;
  if (key_.features.cornerPoints) raster |= kRasterCorners;
  SetRegister(&registers_->raster, raster, kGroupRaster);

  SetRegister(&registers_->depthBias,
              key_.features.depthBias ? kBiasOn | kBiasedArea : kAssemblyWithDepth[primitives][isByEdges], kGroupRaster);
}

void CPipelineState::PipeStateBuildGuardBand() {
  constexpr float kReach = 8160;
  constexpr uint32_t kWideBand = 0xFDB, kNotForPoints = 0x6C0, kForPoints = 27;
  // The upper halves of two limits.
  auto pair = [](float low, float high) {
    return std::bit_cast<uint32_t>(low) >> 16 | (std::bit_cast<uint32_t>(high) & 0xFFFF0000);
  };
  uint32_t clip = registers_->clipControl & kClipReject;
  if (SettingValue(adapter_->settings, Setting::GuardBandClipping) > 1) clip |= kWideBand;
  float left = -kReach, right = kReach, top = -kReach, bottom = kReach;
  if (key_.modes.primitiveClass == kClassPoints) {
    // They may reach in from outside.
    const DepthStencilFacts& depth = *inputs_->depthFacts;
    const float half = constants_->fixedFunction.values[kConstPoints + 1].y / 2;
    clip = (clip & ~kNotForPoints) | kForPoints;
    left = top = -half;
    right = depth.viewport.width * depth.scaleX + half;
    bottom = depth.viewport.height * depth.scaleY + half;
  }
  clip |= ((1u << key_.modes.clipPlanes) - 1) << kClipPlanesShift;
  SetRegister(&registers_->clipControl, clip, kGroupClipControl);
  SetRegister(&registers_->guardBand[0], pair(left, right), kGroupGuardBand);
  SetRegister(&registers_->guardBand[1], pair(bottom, top), kGroupGuardBand);
  SetRegister(&registers_->guardBand[2], 0, kGroupGuardBand);
  SetRegister(&registers_->guardBand[3], FloatWord(1), kGroupGuardBand);
}

void CPipelineState::PipeStateBuildStageControl() {
  const StageSummary& stages = *inputs_->stages;
  const VertexFog& fog = *inputs_->fog;
  const CHwProgram* program = shaders_.Program();
  const uint32_t outputs = program ? ShaderObjGetOutputFlags(program->current) : ~0u;
  ShadowDirty& dirty = *registers_->dirty;

  // What pixels ask for and no vertex program writes gets a default.
  uint32_t control = 0;
  auto take = [&](uint32_t missing, bool isWanted, uint32_t output, uint32_t switchedOn) {
    if (isWanted && outputs & output) control |= switchedOn;
    dirty.attributes[missing] = isWanted && !(outputs & output);
  };
  take(0, stages.flags.diffuse, 2, kDiffuseOn);
  take(1, stages.flags.specular, 4, kSpecularOn);
  take(2, fog.isOn || fog.isTableByW, kFogOutput, kFogOn);

  const bool isPoint = key_.modes.primitiveClass == kClassPoints || key_.features.cornerPoints;
  const uint32_t count = std::min(stages.count, kMostStages);
  dirty.pointCoordinates = isPoint && inputs_->flags.pointSprites;
  registers_->pointUnits = count;
  uint32_t units = dirty.pointCoordinates ? 0 : (1u << count) - 1, unwritten = 0, formats = 0x6543;
  if (program) {
    formats = 0;
    for (uint32_t i = 0; i < kMostStages; ++i) {
      const uint32_t output = kFirstCoordinateOutput + (i < count ? stages.stages[i].word.coordinateSet & 7 : i);
      formats |= output << 4 * i;
      if (!(units >> i & 1) || outputs >> output & 1 || isPoint) continue;
      units &= ~(1u << i);
      unwritten = i + 1;
    }
  }
  if (unwritten) {
    registers_->coordinateUnit = unwritten;
    dirty.groups[0] |= kGroupCoordinates;
  }
  SetRegister(&registers_->stageControl, control | units << kUnitsShift, kGroupStageControl);
  SetRegister(&registers_->fogSource, fog.isOn ? kFogByVertices : 0, kGroupStageControl);
  SetRegister(&registers_->coordinateFormats, formats, kGroupStageControl);
}

// The words that say how the engine cuts, culls and fills primitives, and what it takes from their vertices.
#include <algorithm>
#include <bit>

#include "driver/core/settings.h"
#include "driver/d3dbackend/pipeline_state.h"

namespace {

// Fields of the raster word.
enum RasterField : uint32_t {
  // The cull mode sits unshifted in the lowest two bits. The fill field has just two bits before
  // kRasterFlat, enough for the four RasterFill values.
  kRasterDepthShift = 3,
  kRasterClipShift = 5,
  kRasterBackShift = 7,  // which triangles show their backs, as RasterCull has it
  kRasterFillShift = 10,
  kRasterFlat = 1u << 12,
  kRasterAssemblyShift = 24,
  kRasterWideLines = 1u << 27,
  kRasterCorners = 1u << 28,
};
enum RasterDepth : uint32_t { kDepthsOfOpenGl = 1, kDepthsOfDirect3d = 2 };  // -w to w, 0 to w
enum RasterFill : uint32_t { kFillWhole, kFillTriangleEdges, kFillCorners, kFillQuadEdges };
// Used twice in the raster word: as the cull mode, and at kRasterBackShift for the side that shows
// its back.
enum RasterCull : uint32_t { kCullCounter = 1, kCullClock = 2, kCullNothing = 3 };

constexpr uint32_t kBiasedArea = 6, kBiasOn = 1u << 7;  // of the depth-bias word

// By class of primitives, and once more for triangles that are drawn as some of their edges.
constexpr uint8_t kAssembly[][2] = {{2, 2}, {0, 0}, {1, 1}, {2, 1}, {3, 3}, {2, 1}};
// Goes into the depth-bias word when there is no bias. It differs from kAssembly only in the fifth
// row.
constexpr uint8_t kAssemblyWithDepth[][2] = {{2, 2}, {0, 0}, {1, 1}, {2, 1}, {0, 0}, {2, 1}};

constexpr uint32_t kClipReject = 2, kClipPlanesShift = 16;

constexpr uint32_t kFogByVertices = 0xA00000;  // of the fog source
enum StageControl : uint32_t { kDiffuseOn = 2, kSpecularOn = 4, kFogOn = 32, kUnitsShift = 8 };
constexpr uint32_t kFogOutput = 1u << 31;

}  // namespace

// Unchanged words cost nothing, as only a difference marks the group for sending. Code that writes
// a word directly has to mark its group itself, as PipeStateBuildStageEnables does.
void CPipelineState::SetRegister(uint32_t* word, uint32_t value, uint32_t group) {
  if (*word == value) return;
  *word = value;
  registers_->dirty->groups[0] |= group;
}

// ---- Raster word ----------------------------------------------------------------------------------------------------

uint32_t CPipelineState::PipeStateBuildCull() const {
  // Indexed by modes.cull, which therefore has to be below 4.
  constexpr uint8_t kCulls[] = {0, kCullNothing, kCullClock, kCullCounter};
  if (!IsArea()) return 0;
  const uint32_t cull = kCulls[inputs_->modes.cull];
  const bool passesAll =
      SettingValue(adapter_->settings, Setting::CullNoneMode) || key_.features.cornerPoints || isTwoSided_;
  // Culling nothing is normally written as 0. The value 3 appears only when the setting, corner
  // points or two-sided lighting ask for it.
  return cull != kCullNothing || passesAll ? cull : 0;
}

uint32_t CPipelineState::PipeStateBuildFillMode() const {
  const uint32_t fill = inputs_->modes.fill;
  // Triangles drawn by their edges count as whole here, because the second column of kAssembly
  // already turns them into edges.
  if (!IsArea() || IsByEdges()) return kFillWhole;
  if (fill == kFillPoints) return kFillCorners;
  if (fill != kFillEdges) return kFillWhole;
  return key_.modes.primitiveClass == kClassQuads ? kFillQuadEdges : kFillTriangleEdges;
}

// Reads the class, clip planes and features from key_, so the key has to be up to date before this
// runs.
void CPipelineState::PipeStateBuildPrimSetup() {
  const uint32_t primitives = key_.modes.primitiveClass;
  uint32_t raster = PipeStateBuildCull() | PipeStateBuildFillMode() << kRasterFillShift |
                    kAssembly[primitives][IsByEdges()] << kRasterAssemblyShift;
  // Pretransformed vertices leave the depth field at 0, unless they are drawn as corner points.
  if (!IsPretransformed() || key_.features.cornerPoints)
    raster |= (inputs_->flags.isClient ? kDepthsOfOpenGl : kDepthsOfDirect3d) << kRasterDepthShift;
  if (key_.modes.clipPlanes) raster |= 2 << kRasterClipShift;
  if (key_.features.twoSided)
    raster |= (inputs_->clientFlags.face == kCullClockwise ? kCullClock : kCullCounter) << kRasterBackShift;
  if (inputs_->modes.shade == kShadeFlat) raster |= kRasterFlat;
  if (primitives == kClassLines && inputs_->stages->flags.wideLines) raster |= kRasterWideLines;
  if (key_.features.cornerPoints) raster |= kRasterCorners;
  SetRegister(&registers_->raster, raster, kGroupRaster);
  SetRegister(&registers_->depthBias,
              key_.features.depthBias ? kBiasOn | kBiasedArea : kAssemblyWithDepth[primitives][IsByEdges()],
              kGroupRaster);
}

void CPipelineState::PipeStateBuildGuardBand() {
  constexpr float kReach = 8160;
  constexpr uint32_t kWideBand = 0xFDB, kNotForPoints = 0x6C0, kForPoints = 27;
  // The upper halves of two limits.
  auto pair = [](float low, float high) {
    // Low goes into the lower 16 bits and high into the upper: -8160 and 8160 make 0x45FFC5FF.
    // 8160 loses nothing, as its lower half is zero; other limits are cut towards zero.
    return std::bit_cast<uint32_t>(low) >> 16 | (std::bit_cast<uint32_t>(high) & 0xFFFF0000);
  };
  // The reject bit is carried over from the present word; all the others are built anew.
  uint32_t clip = registers_->clipControl & kClipReject;
  if (SettingValue(adapter_->settings, Setting::GuardBandClipping) > 1) clip |= kWideBand;
  float left = -kReach, right = kReach, top = -kReach, bottom = kReach;
  if (key_.modes.primitiveClass == kClassPoints) {
    // They may reach in from outside.
    const DepthStencilFacts& depth = *inputs_->depthFacts;
    // Read back from the point constants, so BuildPlainParts has to build the points before the
    // guard band.
    const float half = constants_->fixedFunction.values[kConstPoints + 1].y / 2;
    clip = (clip & ~kNotForPoints) | kForPoints;
    // The band is the viewport widened by half on every side: windowX 0, width 640, scale 1 and
    // half 8 give -8 to 648.
    left = depth.windowX * depth.scaleX - half;
    top = depth.windowY * depth.scaleY - half;
    right = (float(depth.windowX) + depth.viewport.width) * depth.scaleX + half;
    bottom = (float(depth.windowY) + depth.viewport.height) * depth.scaleY + half;
  }
  // Planes are packed from the first bit, whatever their numbers were: three give 7, so 0x70000.
  clip |= ((1u << key_.modes.clipPlanes) - 1) << kClipPlanesShift;
  SetRegister(&registers_->clipControl, clip, kGroupClipControl);
  SetRegister(&registers_->guardBand[0], pair(left, right), kGroupGuardBand);
  // Bottom comes first here, so top lands in the upper half, unlike right in the word before.
  SetRegister(&registers_->guardBand[1], pair(bottom, top), kGroupGuardBand);
  SetRegister(&registers_->guardBand[2], 0, kGroupGuardBand);
  SetRegister(&registers_->guardBand[3], FloatWord(1), kGroupGuardBand);
}

// ---- What pixels take from vertices ---------------------------------------------------------------------------------

// What they ask for and no program writes gets a default.
uint32_t CPipelineState::PipeStateBuildColorOut(uint32_t outputs) {
  const StageSummaryFlags flags = inputs_->stages->flags;
  const VertexFog& fog = *inputs_->fog;
  const struct {
    uint32_t isWanted, output, switchedOn;
  } parts[] = {{flags.diffuse, 1u << kHwOutColour, kDiffuseOn},
               {flags.specular, 2u << kHwOutColour, kSpecularOn},
               {fog.isOn | fog.table, kFogOutput, kFogOn}};
  uint32_t control = 0;
  for (uint32_t i = 0; i < 3; ++i) {
    const BOOL isWritten = (outputs & parts[i].output) != 0;
    if (parts[i].isWanted && isWritten) control |= parts[i].switchedOn;
    // Assigned on each pass, so a default asked for earlier is withdrawn once a program writes the
    // output or nobody wants it.
    registers_->dirty->attributes[i] = parts[i].isWanted && !isWritten;
  }
  return control;
}

// Which output feeds each unit. Fixed processing writes them in the order of the units.
uint32_t CPipelineState::PipeStateBuildTexCoordFmt() const {
  // Four bits a unit, lowest first: unit 0 reads output 3, unit 3 reads output 6.
  constexpr uint32_t kInOrder = 0x6543;
  if (IsFixed()) return kInOrder;
  const StageSummary& stages = *inputs_->stages;
  uint32_t formats = 0;
  for (uint32_t i = 0; i < kMostStages; ++i) {
    // Units past the last stage take the set of their own number, so each field is filled.
    const uint32_t set = i < stages.count ? stages.stages[i].word.coordinateSet & 7 : i;
    formats |= (kHwOutTexcoord + set) << 4 * i;
  }
  return formats;
}

uint32_t CPipelineState::PipeStateBuildStageEnables(uint32_t outputs, uint32_t formats) {
  // Keeps the mask and the loop within the units that have a field in formats.
  const uint32_t count = std::min(inputs_->stages->count, kMostStages);
  const BOOL isPoint = key_.modes.primitiveClass == kClassPoints || key_.features.cornerPoints;
  registers_->dirty->pointCoordinates = isPoint && inputs_->flags.pointSprites;
  registers_->pointUnits = count;
  uint32_t units = (1u << count) - 1;
  // Points leave before the check of outputs: sprites switch off every unit here, other points
  // keep them all.
  if (isPoint) return inputs_->flags.pointSprites ? 0 : units;
  for (uint32_t i = 0; i < count; ++i) {
    // With formats 0x6543, unit 1 looks at bit 4 of outputs. If that is clear, the unit goes off
    // and coordinateUnit becomes 2, counted from one. When several units lack an output, the last
    // one stays in coordinateUnit.
    if (outputs >> (formats >> 4 * i & 15) & 1) continue;
    units &= ~(1u << i);
    registers_->coordinateUnit = i + 1;
    registers_->dirty->groups[0] |= kGroupCoordinates;
  }
  return units;
}

void CPipelineState::PipeStateBuildStageControl() {
  const CHwProgram* program = shaders_.Program();
  // Without a program every output counts as written, so no unit is dropped and no default is
  // asked for.
  const uint32_t outputs = program ? ShaderObjGetOutputFlags(program->current) : ~0u;
  const uint32_t formats = PipeStateBuildTexCoordFmt();
  const uint32_t units = PipeStateBuildStageEnables(outputs, formats);
  SetRegister(&registers_->stageControl, PipeStateBuildColorOut(outputs) | units << kUnitsShift, kGroupStageControl);
  // Looks at isOn alone, while PipeStateBuildColorOut switches fog on for table fog as well.
  SetRegister(&registers_->fogSource, inputs_->fog->isOn ? kFogByVertices : 0, kGroupStageControl);
  SetRegister(&registers_->coordinateFormats, formats, kGroupStageControl);
}

/*
 * Turns a mode and a program into the texture units and combiner stages of one pass, and writes
 * its textured rectangles. DxvaTexSetSource() names the sources, Build() makes units of them and
 * measures their texels, and DxvaTexSetDraw() needs these measures to express rectangles as parts
 * of a texture. The stages are copied from a fixed table. Mode and program must be chosen as a
 * pair, because the stages expect each texel in the register that the mode gave it. The set also
 * keeps its sources, to synchronize them before a pass and to stamp them with its fence after.
 */
#include "driver/ddvideo/decoder/dxva_drawing.h"

#include "driver/memory/heap.h"
#include "platform/board.h"

// ---- Texture units --------------------------------------------------------------------------------------------------

namespace {

// Width and height lie in the low 14 bits of their layout words, so 16383 is the largest size that
// can be measured.
constexpr uint32_t kSizeMask = 0x3FFF;
constexpr uint32_t kUnitOff = 0x10000, kUnitTexture = 0x40100;
constexpr uint32_t kClamped = 0x49, kClampedPicture = 0x40;
constexpr uint32_t kUnfiltered = 0x1000, kFiltered = 0x1012;
constexpr uint32_t kSignedSamples = 1u << 31;  // of a layout word

void SetOff(TexUnit* unit, uint32_t k) {
  *unit = {};
  unit->words.control = kUnitOff | 1u << k;
  unit->words.key = 0xFFFFFFFF;
}

// Starts out unfiltered and clamped, with the unit's words taken from the layout. Modes that
// differ adjust the words afterwards, so this call has to come first.
void TakeTexture(TexUnit* unit, const SurfaceLayout& layout, uint32_t control) {
  StageRecord& words = unit->words;
  words.control = control;
  words.levels = kUnfiltered;
  words.wrap = kClamped;
  words.SetTexture(layout.placement, layout.widthFormat, layout.heightDepth);
}

// The register into which the unit's texel goes.
void SetRegister(TexUnit* unit, uint32_t place) { unit->words.control = (unit->words.control & ~0xFu) | 1u << place; }

// Divides the width in the layout word by four, so it must run before MeasureUnits(): 768 columns
// become 192, which fits the rectangles of those passes.
void ReadFourSamples(TexUnit* unit, bool isSigned) {
  unit->words.widthFormat = LayoutOfFourSamples(unit->words.widthFormat) | (isSigned ? kSignedSamples : 0);
}

}  // namespace

// Records the fence serial of a pass as the last use of each source. Sources without memory are
// passed over.
void CDxvaTexSet::SetSourceMode(uint32_t serial) {
  for (CSurface* source : sources)
    if (source && source->block) source->block->lastUse = serial;
}

void CDxvaTexSet::Release() {
  for (CSurface* source : sources)
    if (source) SurfaceSync(source);
}

// Switches all units off first, so that none stays on from the last mode. Returns FALSE when there
// is nothing to read.
BOOL CDxvaTexSet::Build() {
  coordMask = 0x1000;
  unitCount = 0;
  for (uint32_t k = 0; k < kStages; ++k) SetOff(&units[k], k);
  if (mode == DxvaTexMode::Subpicture) return BuildSubpicture();
  for (uint32_t k = 0; k < kStages; ++k) {
    if (!sources[k]) continue;
    // Units are filled without gaps while the register follows the source's number. The two agree
    // as long as null sources come last.
    TakeTexture(&units[unitCount++], sources[k]->layouts[kUsageBlitSource], kUnitTexture | 1u << k);
  }
  switch (mode) {
    case DxvaTexMode::Residuals:
      ReadFourSamples(&units[0], false);
      break;
    case DxvaTexMode::BothReferences:
      // Both may lie between two samples.
      units[1].words.levels = kFiltered;
      // Then goes on to the next case, as the first reference needs the filter too.
      SetRegister(&units[1], 2);
      [[fallthrough]];
    case DxvaTexMode::Reference:
      units[0].words.levels = kFiltered;
      break;
    case DxvaTexMode::Combine:
      // Residuals are signed differences, while the prediction holds plain samples.
      ReadFourSamples(&units[0], true);
      ReadFourSamples(&units[1], false);
      SetRegister(&units[1], 2);
      break;
    case DxvaTexMode::CombineOverflow:
      // Units 0 and 2, residuals and overflow, are signed; unit 1, the prediction, is not.
      for (uint32_t k = 0; k < 3; ++k) ReadFourSamples(&units[k], k != 1);
      SetRegister(&units[2], 3);
      break;
    default:
      break;
  }
  MeasureUnits();
  return unitCount != 0;
}

// The graphic's texels say where to look in the palette.
BOOL CDxvaTexSet::BuildSubpicture() {
  constexpr uint32_t kAlphaAndIndex = 0x12000000, kFormat = 0xFF000000;
  // All three are needed: graphic, palette and the plane below. When one is null, no unit has been
  // switched on yet.
  if (!sources[0] || !sources[1] || !sources[2]) return FALSE;
  TakeTexture(&units[0], sources[0]->layouts[kUsageBlitSource], 0x40801);
  // Only the format byte is replaced; the size stays as the surface has it.
  units[0].words.widthFormat = (units[0].words.widthFormat & ~kFormat) | kAlphaAndIndex;
  TakeTexture(&units[1], sources[1]->layouts[kUsageTexture], 0x840102);
  SetRegister(&units[1], 3);
  TakeTexture(&units[2], sources[2]->layouts[kUsageBlitSource], 0x40104);
  units[2].words.wrap = kClampedPicture;
  // Unit 3 stays off, but trades registers with the palette's unit, which took 3.
  SetRegister(&units[3], 1);
  unitCount = 3;
  MeasureUnits();
  return TRUE;
}

// Runs last in both ways of building, when unitCount and the widths are final. Sizes must not be
// 0, since they are divisors here.
void CDxvaTexSet::MeasureUnits() {
  for (uint32_t k = 0; k < unitCount; ++k) {
    units[k].width = units[k].words.widthFormat & kSizeMask;
    units[k].height = units[k].words.heightDepth & kSizeMask;
    columnSize[k] = 1.0 / units[k].width;
    rowSize[k] = 1.0 / units[k].height;
  }
}

// Only notes the choice. The units and texel sizes are still those of the last mode until the set
// is built again.
void DxvaTexSetSource(CDxvaTexSet* set, DxvaTexMode mode, CSurface* s0, CSurface* s1, CSurface* s2, CSurface* s3) {
  set->mode = mode;
  CSurface* given[kStages] = {s0, s1, s2, s3};
  for (uint32_t k = 0; k < kStages; ++k) set->sources[k] = given[k];
  set->dirty = TRUE;
}

uint32_t* DxvaTexSetDraw(const CDxvaTexSet* set, uint32_t* at, const RECTL& to, const RECTL* from) {
  // Filters count from the middle of a sample.
  const bool isCentred = set->mode != DxvaTexMode::Residuals && set->mode != DxvaTexMode::MergeFields &&
                         set->mode != DxvaTexMode::Subpicture;
  // Added to source and target alike, so it shifts where samples are taken but not the scale
  // between them.
  const double centre = isCentred ? 0.5 : 0;
  for (uint32_t k = 0; k < set->unitCount; ++k) {
    const RECTL& area = from[k];
    const double column = set->columnSize[k], row = set->rowSize[k];
    at = DxvaPutCorners(at, kPktVertexTexture + k, (area.left + centre) * column, (area.top + centre) * row,
                        (area.right + centre) * column, (area.bottom + centre) * row);
  }
  // Has to be last, as it starts the drawing with the texture corners written above.
  return DxvaPutCorners(at, kPktVertexX, to.left + centre, to.top + centre, to.right + centre, to.bottom + centre);
}

// ---- Programs -------------------------------------------------------------------------------------------------------

namespace {

struct FixedProgram {
  DxvaProgram name;
  uint32_t count;
  CombinerStage stages[5];
};

constexpr StageConstant kHalf = {0x02000200, 0x02000200}, kMinusOne = {0x04000400, 0x04000400},
                        kAlmostOne = {0x03FC03FC, 0x03FC03FC}, kHalfAndMore = {0x02020202, 0x02020202};
// Colours and alpha alike: all four bytes are samples.
constexpr CombinerStage Alike(uint32_t input, uint32_t output) { return {1, input, output, input, output, {}}; }
// The leading number of a stage is a mask: 1 goes with alpha words, 2 with the first constant, 4
// with the second. Both constants and alpha give 7.
constexpr CombinerStage WithFirst(uint32_t input, uint32_t output, StageConstant first) {
  return {3, input, output, input, output, {first, {}}};
}
constexpr CombinerStage WithSecond(uint32_t input, uint32_t output, StageConstant second) {
  return {5, input, output, input, output, {{}, second}};
}
constexpr CombinerStage WithBoth(uint32_t input, uint32_t output, StageConstant first, StageConstant second) {
  return {7, input, output, input, output, {first, second}};
}
constexpr CombinerStage Colour(uint32_t input, uint32_t output) { return {0, input, output, 0, 0, {}}; }

// The three programs differ only in the channel that the second stage picks for its plane.
constexpr FixedProgram Subpicture(DxvaProgram name, uint32_t channel) {
  return {name,
          5,
          {{1, 0x60, 0x400404, 0x60, 0x400400, {}},
           Colour(0x2000060, 0x300000 | channel),
           {2, 0x101C0, 0x500600, 0, 0, {kAlmostOne, {}}},
           {1, 0x2800040, 0x200004, 0x2800040, 0x200000, {}},
           Colour(0x8060, 0x400C00)}};
}

constexpr FixedProgram kPrograms[] = {
    {DxvaProgram::Plain, 1, {Colour(0, 0x400400)}},
    {DxvaProgram::Residuals,
     4,
     {Alike(0, 0x400400), WithSecond(0x3C000, 0x500C00, kMinusOne), WithFirst(0x2838000, 0x405C00, kHalf),
      WithSecond(0x3C080, 0x400C00, kHalf)}},
    {DxvaProgram::Mean, 1, {Colour(0x8000, 0x4E0C00)}},
    {DxvaProgram::MergeFields,
     5,
     {Alike(0, 0x400), Alike(0x20, 0x400400), Alike(0x40, 0x500400), WithFirst(0x2838060, 0x405C00, kHalf),
      Alike(0x10000, 0x400C00)}},
    {DxvaProgram::Combine,
     3,
     {WithBoth(0x7838000, 0x200, kHalf, kAlmostOne), WithSecond(0x7800040, 0x100000, kAlmostOne),
      Alike(0x4000, 0x400C00)}},
    {DxvaProgram::CombineOverflow,
     5,
     {WithBoth(0x7838000, 0x200, kHalf, kAlmostOne), WithSecond(0x7800020, 0x100000, kAlmostOne),
      Alike(0x4000, 0x400C00), WithBoth(0x7838060, 0x200200, kHalfAndMore, kAlmostOne), Alike(0x10040, 0x400C00)}},
    Subpicture(DxvaProgram::SubpictureLuma, 3),
    Subpicture(DxvaProgram::SubpictureCb, 2),
    Subpicture(DxvaProgram::SubpictureCr, 1),
};

}  // namespace

// Looks the program up by name and copies its stages after Start() has been given their count. A
// program that isn't in the table gives FALSE and leaves the stages alone.
BOOL CDxvaStageProgram::Build() {
  for (const FixedProgram& fixed : kPrograms) {
    if (fixed.name != program) continue;
    Start(fixed.count, 1);
    for (uint32_t k = 0; k < fixed.count; ++k) stages[k] = fixed.stages[k];
    return TRUE;
  }
  return FALSE;
}

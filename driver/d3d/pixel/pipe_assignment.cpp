// Which of the engine's four pipes each texture unit takes. Not every unit can follow every other one.
#include "driver/core/chip_revision.h"
#include "driver/d3d/pixel/pixel_program.h"

namespace {

// By what the units behind the first one need: nothing, a texel, one and a row of a matrix, or one and two rows. Pipes
// are bits, one digit for each unit.
struct Assignment {
  uint16_t needs;
  uint16_t pipes[3];  // in the order in which they are tried
};
constexpr uint32_t kAsCounted = 0x1248;

constexpr uint32_t kTwo = 0x14;
constexpr Assignment kThree[] = {
    {0x00, {0x128}}, {0x01, {0x124, 0x214}}, {0x10, {0x124}}, {0x11, {0x124}}, {0x12, {0x128}}};
constexpr Assignment kFour[] = {
    {0x001, {0x1248, 0x2148, 0x4218}}, {0x010, {0x1248, 0x2148}}, {0x011, {0x1248, 0x2148}},
    {0x101, {0x1248, 0x2418}},         {0x120, {0x1284}},         {0x121, {0x1248, 0x1284}}};

constexpr Assignment kThreeLater[] = {
    {0x00, {0x128}}, {0x01, {0x148, 0x418}}, {0x10, {0x184}}, {0x11, {0x148}}, {0x12, {0x148}}};
constexpr Assignment kFourLater[] = {{0x001, {0x1248, 0x2148, 0x4218}},
                                     {0x010, {0x1284, 0x2184}},
                                     {0x011, {0x1248, 0x2148}},
                                     {0x012, {0x2148, 0x1248}},
                                     {0x100, {0x1842}},
                                     {0x101, {0x1428, 0x2814}},
                                     {0x110, {0x1482}},
                                     {0x120, {0x1284}},
                                     {0x121, {0x1284}}};

template <size_t n>
const Assignment* PixelProgramCandidates(const Assignment (&rows)[n], uint32_t needs) {
  for (const Assignment& row : rows)
    if (row.needs == needs) return &row;
  return nullptr;
}

// A texel that both stages and other units take lies in the first pipe. From revision 4 on a unit can't serve its
// neighbour in the same pair alone. Depths are written behind the last pipe.
bool PixelProgramUnitsFit(const CPixelProgram& program, uint32_t pipes, bool isLater) {
  auto pipesOf = [&](uint32_t unit) { return pipes >> 4 * (program.unitCount - 1 - unit) & 15; };
  uint32_t links = 0;
  for (uint32_t k = 0; k < program.unitCount; ++k) links += program.units[k].sourceCount;
  for (uint32_t k = 0; k < program.unitCount; ++k) {
    const PixelTexUnit& unit = program.units[k];
    if (unit.kind == kUnitDepth && pipesOf(k) != 8) return false;
    if (!unit.users) continue;
    uint32_t users = 0;
    bool hasMatrix = false;
    for (uint32_t other = k + 1; other < program.unitCount; ++other) {
      if (!(unit.users >> other & 1)) continue;
      users |= pipesOf(other);
      hasMatrix |= program.units[other].sourceCount > 1;
    }
    if (unit.ReachesCombiner() && pipesOf(k) != 1 && !hasMatrix) return false;
    const bool isForNeighbour = (pipesOf(k) == 1 && users == 2) || (pipesOf(k) == 4 && users == 8);
    if (isLater && links <= 2 && !unit.sourceCount && !unit.ReachesCombiner() && isForNeighbour) return false;
  }
  return true;
}

}  // namespace

void PixelProgramAssign(CPixelProgram* program, uint32_t chipWord) {
  const uint32_t count = program->unitCount;
  const bool isLater = IsLaterChip(chipWord);
  if (count < 2) return;
  uint32_t needs = 0;
  for (uint32_t k = 1; k < count; ++k) needs = needs << 4 | program->units[k].sourceCount;
  const Assignment* row = nullptr;
  if (count == 3) row = isLater ? PixelProgramCandidates(kThreeLater, needs) : PixelProgramCandidates(kThree, needs);
  if (count == 4) row = isLater ? PixelProgramCandidates(kFourLater, needs) : PixelProgramCandidates(kFour, needs);
  uint32_t pipes = count == 2 ? kTwo : kAsCounted >> 4 * (4 - count);
  if (row) {
    pipes = row->pipes[0];
    for (uint32_t other : row->pipes) {
      if (!other || !PixelProgramUnitsFit(*program, other, isLater)) continue;
      pipes = other;
      break;
    }
  }

  // What shaders keep in registers without a unit goes to the pipes that are left.
  uint8_t places[kStages];
  uint32_t taken = 0;
  for (uint32_t k = 0; k < kStages; ++k) {
    const uint32_t pipe = k < count ? pipes >> 4 * (count - 1 - k) & 15 : ~taken & (taken + 1);
    taken |= pipe;
    places[k] = static_cast<uint8_t>(__builtin_ctz(pipe));
    if (k < count) program->units[k].pipe = places[k];
  }
  for (uint32_t k = 0; k < program->stageCount; ++k) {
    for (CombinerHalf* half : {&program->stages[k].colour, &program->stages[k].alpha}) {
      for (uint32_t i = 0; i < 3; ++i)
        if (half->Reads(i) && half->Register(i) < kStages) half->SetRegister(i, places[half->Register(i)]);
      constexpr uint32_t kTargetShift = 20;
      const uint32_t target = half->output >> kTargetShift & 15;
      if (target < kStages)
        half->output = (half->output & ~(15u << kTargetShift)) | uint32_t{places[target]} << kTargetShift;
    }
  }
}

/*
 * Turns the marked groups of the vertex side into packets: programs with their control words,
 * constants, and default values for vertex attributes. BltStateEmit is the full path: it loads and
 * binds the programs, sends their start addresses with the related registers, uploads constants
 * and then clears its own group bits. BltStateEmitConstants is the short path for constants. The
 * setter for the clip bit sends nothing; it marks a group that the next BltStateEmit picks up.
 */
#include "driver/state/blit_state.h"

#include "driver/core/settings.h"
#include "driver/ring/frame_writer.h"
#include "driver/shaders/program_library.h"
#include "driver/shaders/shader_constants.h"
#include "driver/state/register_shadow.h"

namespace {

constexpr uint32_t kClipReject = 2;

struct ProgramEntry {
  BltProgram program;
  uint8_t entry;
};
// Rows are used through their program field, so their order matters just for the order of loading.
constexpr ProgramEntry kEntries[] = {
    {kVertexProgram, kProgramEntry},
    {kVertexProgram2, kProgramEntry},
    {kVertexProgram3, kProgramEntry},
    {kClipProgram, kProgramEntry},
    {kStageProgram0, kProgramEntry},
    {kStageProgram2, 2},
    {kStageProgram3, 3},
    {kStageProgram4, 4},
    {kStageProgram5, 5},
    {kStageProgram6, 6},
    {kModeProgram, kProgramEntry},
    {kLightProgram, kProgramEntry},
    {kParameterProgram, kProgramEntry},
};
// Catches a program added to BltProgram without a row here. The second half holds because the
// program number is also the place passed to BindProgram.
static_assert(sizeof(kEntries) / sizeof(kEntries[0]) == kBltPrograms && kBltPrograms <= CProgramLibrary::kPlaces);

// The registers that take start addresses. Those of programs that aren't there keep what they have.
class Bindings {
 public:
  Bindings(BltState* block, CProgramLibrary* library) : block_(block) {
    library->BeginProgramGroup();
    for (const ProgramEntry& row : kEntries) {
      CHwProgram* program = block->programs[row.program];
      if (!program) continue;
      const uint32_t address = library->LoadEngineProgram(program, row.entry);
      // After a failed load the old start address stays and the bit in loaded_ remains 0, so the
      // program counts as absent below.
      if (address == kProgramNotLoaded) continue;
      library->BindProgram(row.program, program);
      block->startAddresses[row.program] = address;
      loaded_ |= 1u << row.program;
    }
  }

  bool Has(BltProgram program) const { return loaded_ >> program & 1; }
  uint32_t Address(BltProgram program) const { return block_->startAddresses[program]; }
  // For an absent program the slot in the header becomes kPktIgnore. The packet keeps its length
  // and its data word, but the word reaches no start address register.
  uint8_t Index(BltProgram program, uint8_t index) const { return Has(program) ? index : uint8_t{kPktIgnore}; }

 private:
  BltState* block_;
  uint32_t loaded_ = 0;
};

void EmitPrograms(BltState* block, CIndirectCmdBuffer* buffer) {
  CProgramLibrary* library = buffer->adapter->programLibrary;
  Bindings programs(block, library);
  uint32_t groups = block->dirty->groups[0];
  // Asked after Bindings has done its loads, so that a change of program memory made by them is
  // included.
  uint32_t changed = library->TakeMemoryChange() ? kProgramsChanged : 0;

  {
    // With everything marked the packets take 2 + 5 + 4 + 2 + 4 * 5 + 3 = 36 words, headers
    // included, which fits in 40.
    PacketFrame frame(buffer, 40);
    // A vertex program of one part is entered at its start everywhere.
    if (programs.Has(kVertexProgram))
      frame.Emit<kPktPatternStart>(
          programs.Address(programs.Has(kVertexProgram2) ? kVertexProgram2 : kVertexProgram));
    if (groups & kGroupGuardBand)
      frame.Emit<kPktGuardBand, kPktGuardBand + 1, kPktGuardBand + 2, kPktGuardBand + 3>(
          block->guardBand[0], block->guardBand[1], block->guardBand[2], block->guardBand[3]);
    if (groups & kGroupStageControl)
      frame.Emit<kPktStageControl, kPktFogSource, kPktCoordinateFormats>(block->stageControl, block->fogSource,
                                                                         block->coordinateFormats);

    frame.Emit<kPktSpacer>(0);
    // The stop words come first in the packet, ahead of the new start addresses.
    frame.Packet(PacketHeader(kPktProgramControl, kPktProgramControl, programs.Index(kVertexProgram, kPktVertexProgram),
                              programs.Index(kClipProgram, kPktClipProgram)),
                 kProgramsStopped, kProgramsStopped, programs.Address(kVertexProgram), programs.Address(kClipProgram));
    frame.Packet(PacketHeader(kPktProgramControl, kPktProgramControl, programs.Index(kStageProgram2, kPktStageProgram2),
                              programs.Index(kStageProgram3, kPktStageProgram2 + 1)),
                 kProgramsStopped, kProgramsStopped, programs.Address(kStageProgram2),
                 programs.Address(kStageProgram3));
    frame.Packet(PacketHeader(programs.Index(kStageProgram4, kPktStageProgram2 + 2),
                              programs.Index(kStageProgram5, kPktStageProgram2 + 3),
                              programs.Index(kStageProgram6, kPktStageProgram2 + 4),
                              programs.Index(kStageProgram0, kPktStageProgram0)),
                 programs.Address(kStageProgram4), programs.Address(kStageProgram5), programs.Address(kStageProgram6),
                 programs.Address(kStageProgram0));
    // The third control word is the last one written here, so it decides whether the register ends
    // up with kProgramsChanged or 0.
    frame.Emit<kPktProgramControl, kPktProgramControl, kPktProgramControl, kPktClipControl>(
        kProgramsStopped, kProgramsStopped, changed, block->clipControl);
    frame.Emit<kPktRaster, kPktDepthBias>(block->raster, block->depthBias);
  }
}

// Without the vertex engine nobody waits for programs. The library is gone before the last drawing of the last device.
bool RunsPrograms(const CAdapter* adapter) {
  return adapter->programLibrary && SettingValue(adapter->settings, Setting::TessaryEnable);
}

}  // namespace

void BltStateEmit(BltState* block, CIndirectCmdBuffer* buffer) {
  constexpr uint32_t kOwnGroups = kBltGroups | kGroupClipControl;
  uint32_t& groups = block->dirty->groups[0];
  if (!(groups & kOwnGroups)) return;
  if (!RunsPrograms(buffer->adapter)) {
    // The marks are dropped although nothing was sent; otherwise they would bring each later call
    // back here.
    groups &= ~kOwnGroups;
    return;
  }

  // kBltGroups covers bits 12 to 21, so kGroupClipControl, bit 22, doesn't lead here by itself.
  // When programs do go out, EmitPrograms sends the clip word along with them.
  if (groups & kBltGroups & ~kConstantGroups) {
    // Loading one program must not evict another of this block whose start address has already
    // been taken.
    BltStateSuspendUnits(block, 1);
    EmitPrograms(block, buffer);
    BltStateSuspendUnits(block, 0);
  } else if (groups & kGroupClipControl) {
    PacketFrame(buffer, 2).Emit<kPktClipControl>(block->clipControl);
  }
  // Any marked group of kBltGroups leads here, not just the constant ones; a summary of 0 then
  // skips the upload.
  if (CShaderConstCache* constants = block->constants; constants && groups & kBltGroups) {
    if (groups & kGroupAllConstants) ShaderConstMarkAll(constants, buffer->adapter);
    if (constants->summary != 0) ShaderConstUpload(constants, buffer);
  }
  groups &= ~kOwnGroups;
}

void BltStateEmitConstants(BltState* block, CIndirectCmdBuffer* buffer) {
  CShaderConstCache* constants = block->constants;
  if (constants && constants->summary && RunsPrograms(buffer->adapter)) ShaderConstUpload(constants, buffer);
  // The mark goes even if nothing was uploaded.
  block->dirty->groups[0] &= ~kGroupConstants;
}

void BltStateEmitAttributes(BltState* block, CIndirectCmdBuffer* buffer) {
  ShadowDirty* dirty = block->dirty;
  const uint32_t* missing = dirty->attributes;
  uint32_t pointUnits = dirty->pointCoordinates ? block->pointUnits : 0;
  uint32_t unit = dirty->groups[0] & kGroupCoordinates ? block->coordinateUnit : 0;
  dirty->groups[0] &= ~kGroupCoordinates;
  // Leaves before a frame is opened when no attribute is missing. The marks in attributes are read
  // here but not cleared.
  if (!(pointUnits | missing[0] | missing[1] | missing[2] | unit)) return;

  // The fourth corner stands for all vertices.
  constexpr uint32_t kOne = FloatWord(1);
  // Room for the worst case: four point units, two colours and one coordinate unit, at five words
  // a packet, make 35.
  PacketFrame frame(buffer, 5 * (4 + 2 + 1));
  // The first word is 1 and the other three share rest, so a missing first colour gets 1, 1, 1, 1
  // and coordinates get 1, 0, 0, 0 in register order.
  auto attribute = [&](uint32_t index, uint32_t rest) {
    frame.Packet(PacketHeader(kPktVertex0 + 3, kPktVertexZ, kPktVertexY, static_cast<uint8_t>(index)), kOne, rest, rest,
                 rest);
  };
  for (uint32_t k = 0; k < pointUnits; ++k) attribute(kPktVertexTexture + k, 0);
  if (missing[0]) attribute(kPktVertexColour, kOne);
  if (missing[1] | missing[2]) attribute(kPktVertexColour + 1, 0);  // its alpha is the fog: none
  // unit counts from 1, with 0 for none: unit 2 addresses kPktVertexTexture + 1.
  if (unit) attribute(kPktVertexTexture + unit - 1, 0);
}

// A plain flag, not a count: with nested pairs the inner release would already make the programs
// evictable. Empty places are skipped.
void BltStateSuspendUnits(BltState* block, uint32_t on) {
  for (CHwProgram* program : block->programs) {
    if (program) program->evictable = on == 0;
  }
}

void BltStateSetClipReject(BltState* block, const CAdapter* adapter) {
  uint32_t reject = SettingValue(adapter->settings, Setting::ClipReject) ? kClipReject : 0;
  if ((block->clipControl & kClipReject) == reject) return;
  // The bit is known to differ here, so flipping it gives the wanted value and leaves the other
  // bits alone.
  block->clipControl ^= kClipReject;
  block->dirty->groups[0] |= kGroupClipControl;
}

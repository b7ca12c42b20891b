/*
 * Decides which 3D shadow the engine holds, and moves the engine between 3D and 2D use.
 * EngineStateEmit is the main path: it makes the shadow current, enters 3D mode if needed, carries
 * out the pending setup, runs the fixes and then lets the shadow send its marked groups. Three
 * sets of marks in a shadow drive this: dirty[0] is what to send, dirty[1] what the shadow has
 * used, and dirty[2] what was written to the registers. Code that writes registers directly has to
 * report it through MarkGroups and keep the shared controlMode in step. Switch2dState is the way
 * back to 2D, and the module functions share one owner among the devices of an adapter.
 */
#include "driver/state/engine_state.h"

#include <initializer_list>

#include "driver/core/fpu_area.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/ring/fences.h"
#include "driver/ring/frame_writer.h"
#include "driver/shaders/program_library.h"
#include "driver/shaders/shader_constants.h"
#include "driver/shaders/shader_users.h"
#include "driver/state/engine_users.h"

namespace {

// Both values contain bits of kSetupBits and so make EngineModeSetup due, but only 0x701 contains
// kSetupDrains, 0x400.
constexpr uint32_t kShadowSwitched = 0x701, kDepthSurfaceChanged = 0x201;  // CEngineStateOwner::pendingSetup
constexpr uint32_t kSetupBits = 0x700, kSetupDrains = 0x400;
constexpr uint32_t kMode2d = 0x2010CC;
constexpr uint32_t kAllPipes = 0x1000F;
constexpr uint32_t kWholeTarget = 0x0FFF0FFF;
constexpr uint32_t kVariantsWithPrograms = 0x3E;  // of the chip word

bool IsLater(const CEngineStateOwner* owner) { return IsLaterChip(owner->adapter->chipWord); }
bool NeedsStageFix(const CEngineStateOwner* owner) { return ChipRevision(owner->adapter->chipWord) & 4; }

void Lose2dStates(CAdapter* adapter) {
  ForEachDevice(adapter, [](CPdev* pdev) { pdev->context2d.flags |= k2dStateLost; });
}

// Registers that were written past the shadows: the current one has to send them again, and all others have lost them.
void MarkGroups(CEngineStateOwner* owner, uint32_t groups, uint32_t stages = 0, uint32_t samplers = 0) {
  // Without a current shadow there is nobody to mark; MakeCurrent works out later what a new one
  // lacks.
  if (!owner->current) return;
  // dirty[1] is left out, as these writes don't belong to the shadow's own use. The marks in
  // dirty[2] reach the other shadows through EngineStateLoseCurrent.
  for (const uint32_t i : {0, 2}) {
    uint32_t(&marked)[3] = owner->current->dirty[i].groups;
    marked[0] |= groups;
    marked[1] |= stages;
    marked[2] |= samplers;
  }
}

void MakeCurrent(CEngineStateOwner* owner, CHw3dShadow* shadow) {
  // Has to come first: it adds what the old shadow wrote to the lost groups of the new one, which
  // are read below.
  if (owner->current) EngineStateLoseCurrent(owner);
  owner->current = shadow;
  uint32_t* marked = shadow->dirty[0].groups;
  uint32_t* lost = shadow->dirty[2].groups;
  if (shadow->dirty[0].kind == kEmitGroups) {  // the others set all that they need
    for (uint32_t i = 0; i < 3; ++i) {
      // Losses matter just for groups this shadow has used. If fog and clip were overwritten and
      // dirty[1] holds fog alone, fog is marked and clip is dropped.
      lost[i] &= shadow->dirty[1].groups[i];
      marked[i] |= lost[i];
    }
    // One lost stage or sampler bit is enough to send them all again.
    if (lost[1] | lost[2]) {
      marked[1] |= kAllStages;
      marked[2] |= kAllSamplers;
    }
    // Changed entries alone don't do after a switch, as the engine may hold constants of another
    // shadow.
    if (marked[0] & kGroupConstants) marked[0] |= kGroupAllConstants;
  }
  owner->pendingSetup = kShadowSwitched;
  // From here on dirty[2] changes its meaning: for the current shadow it collects what this one
  // writes, so it starts empty.
  lost[0] = lost[1] = lost[2] = 0;
}

// Needs a current shadow, or MarkGroups does nothing, which is why EngineStateEmit calls
// MakeCurrent before it. The 2D side is told that its registers are gone.
void Enter3d(CEngineStateOwner* owner) {
  Lose2dStates(owner->adapter);
  owner->pendingSetup = kShadowSwitched;
  owner->fixes = kFixAll;
  MarkGroups(owner, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF);
  owner->shared->engineMode = kEngineMode3d;
}

// ---- What the chip can't do in one pass, or not at once

constexpr bool NeedsFilterFix(uint32_t filter) { return filter == 5 || filter >= 7; }

// Collects the fixes that the coming drawing needs from formats, filters, fragment mode and chip
// revision. It isn't a pure query: the formatChange mark is used up, so a second call would no
// longer report it.
uint32_t FindFixes(const CEngineStateOwner* owner, CHw3dShadow* shadow) {
  constexpr uint32_t kTwoPassFormats = 1u << 2 | 1u << 3 | 1u << 9 | 1u << 10 | 1u << 14;
  const uint32_t mode = shadow->target.control & kControlOperation;
  ShadowDirty& dirty = shadow->dirty[0];
  uint32_t fixes = 0;
  if (dirty.formatChange) fixes |= kFixFormats;
  dirty.formatChange = 0;
  for (uint32_t k = 0; k < shadow->textures.stageCount; ++k) {
    const StageRecord& stage = shadow->textures.stages[k];
    // The mask is indexed by the format number: format 9 finds bit 9 set and asks for the first
    // pass, format 8 finds 0.
    if (kTwoPassFormats >> stage.Format() & 1) fixes |= kFixFormats | kFixFirstPass;
    if (!NeedsFilterFix(stage.Filter())) continue;
    if (mode == 5) fixes |= kFixFormats | kFixSecondPass;
    if (mode == kOperationRectangle3d) fixes |= kFixFilters;
  }
  if (IsLater(owner) && dirty.groups[0] & kGroupDepthSurface) fixes |= kFixDepthSurface;
  if (IsLater(owner) && shadow->pixels.fragmentMode & 3) fixes |= kFixFragments;
  if (NeedsStageFix(owner) && TexStageBlockMarks(shadow->textures)) fixes |= kFixStages;
  return fixes;
}

// The fourth corner, with coordinates for each texture unit. The last of them starts the drawing.
void EmitLastCorner(PacketWriter& out) {
  out.Emit<kPktVertex0 + 3, kPktVertexZ, kPktVertexY, kPktVertexTexture>(0, 0, 0, 0);
  out.Emit<kPktVertex0 + 3, kPktVertexZ, kPktVertexY, kPktVertexTexture + 1>(0, 0, 0, 0);
  out.Emit<kPktVertex0 + 3, kPktVertexZ, kPktVertexY, kPktVertexTexture + 2>(0, 0, 0, 0);
  out.Emit<kPktVertex0 + 3, kPktVertexZ, kPktVertexYLast, kPktVertexTexture + 3>(0, 0, 0, 0);
}

struct WorkaroundPass {
  uint32_t control;
  uint32_t firstY, firstX, secondY, secondX;  // a triangle without an area
};
constexpr WorkaroundPass kPassA = {0x1000F4, FloatWord(0.9f), FloatWord(0.9f), FloatWord(0.9f), FloatWord(0.9f)};
constexpr WorkaroundPass kPassB = {0x5000F5, FloatWord(10), FloatWord(10), FloatWord(10), FloatWord(11)};

// Sends the units as they are in the control mode of the pass. Back in their own mode they have to be sent again.
void StageWorkaroundBody(CEngineStateOwner* owner, uint32_t control) {
  const TexStageBlock& textures = owner->current->textures;
  {
    // Three words for scale and control, five for each unit, and ten for the two layout packets of
    // later chips; other chips need five of these ten.
    PacketFrame frame(owner->buffer, 3 + 5 * kStages + 10);
    if (IsLater(owner)) frame.Emit<kPktSampleScale, kPktControl>(FloatWord(16), control);
    for (uint32_t k = 0; k < textures.stageCount; ++k) {
      const StageRecord& stage = textures.stages[k];
      frame.Packet(UnitHeader(k, kPktUnitAddress, kPktUnitLayout, kPktUnitHeight), stage.control, stage.address,
                   stage.widthFormat, stage.heightDepth);
    }
    // The control words of all four units go out, whatever stageCount says.
    const StageRecord* stages = textures.stages;
    if (IsLater(owner)) {
      frame.Emit<kPktUnitControl, kPktUnitLayoutFormat, kPktUnitControl + 1, kPktUnitLayoutFormat>(
          stages[0].control, stages[0].layoutFormat, stages[1].control, stages[1].layoutFormat);
      frame.Emit<kPktUnitControl + 2, kPktUnitLayoutFormat, kPktUnitControl + 3, kPktUnitLayoutFormat>(
          stages[2].control, stages[2].layoutFormat, stages[3].control, stages[3].layoutFormat);
    } else {
      frame.Emit<kPktUnitControl, kPktUnitControl + 1, kPktUnitControl + 2, kPktUnitControl + 3>(
          stages[0].control, stages[1].control, stages[2].control, stages[3].control);
    }
  }
  DmaFlush(owner->buffer);
  // The sample scale was written on later chips alone, so it is marked only there.
  MarkGroups(owner, IsLater(owner) ? kGroupSampleScale : kNoGroups, kAllStages);
}

void StageWorkaround(CEngineStateOwner* owner, const WorkaroundPass& pass) {
  CIndirectCmdBuffer* buffer = owner->buffer;
  const TargetBlock& target = owner->current->target;
  // Compares addresses, not contents: a copy of kPassA would be taken for the second pass.
  const bool isFirst = &pass == &kPassA;
  buffer->rangeStartFlags = kRangeFramed;
  uint32_t layout = target.layouts[0];
  // Replaces bits 24 to 29 and keeps the rest: 0x01030000 becomes 0x32030000.
  if (isFirst) layout = (layout & ~0x3F000000u) | 0x32000000;

  {
    PacketFrame frame(buffer, 3 + 5 + 5);
    if (isFirst) {
      frame.Emit<kPktWriteMask, kPktFogControl>(0, 0);
      MarkGroups(owner, kGroupFog);
    }
    frame.Emit<kPktControl, kPktClipTopLeft, kPktClipBottomRight, kPktDepthTest>(pass.control, 0, 0x10001, 0);
    frame.Emit<kPktAlphaTest, kPktFragmentMode, kPktSurface0, kPktSurface0 + 1>(1, 0, target.addresses[0], layout);
  }
  // EngineModeSetup writes this word back after its commands, so it has to match what the register
  // holds now.
  owner->shared->controlMode = pass.control;
  DmaFlush(buffer);
  StageWorkaroundBody(owner, pass.control);

  {
    // Two packets for the first corners and four for the last one, at five words each, use exactly
    // 30.
    PacketFrame frame(buffer, 30);
    frame.Emit<kPktVertex0 + 3, kPktVertexY, kPktVertexX, kPktVertex0 + 1>(0, pass.firstY, pass.firstX, 0);
    if (isFirst)
      frame.Emit<kPktVertexX, kPktVertex0 + 2, kPktVertexY, kPktVertexX>(pass.secondX, 0, pass.secondY, pass.secondX);
    else
      frame.Emit<kPktVertexY, kPktVertexX, kPktIgnore, kPktIgnore>(pass.secondY, pass.secondX, 0, 0);
    EmitLastCorner(frame);
  }
  DmaFlush(buffer);
  // The shadow is sent after the fixes, so these marks make that emission restore what the pass
  // has overwritten.
  MarkGroups(owner, kGroupControl | kGroupWriteMask | kGroupTarget | kGroupDepthTest | kGroupClip | kGroupBlend);
}
void StageWorkaroundA(CEngineStateOwner* owner) { StageWorkaround(owner, kPassA); }
void StageWorkaroundB(CEngineStateOwner* owner) { StageWorkaround(owner, kPassB); }

// Runs the passes in a fixed order, after the engine has entered its 3D mode. The marks they leave
// are served by the emission that follows in EngineStateEmit.
void ApplyFixes(CEngineStateOwner* owner, CHw3dShadow* shadow) {
  const uint32_t fixes = owner->fixes;
  Engine3dModeEnter(owner, 0);
  if (fixes & kFixFirstPass) StageWorkaroundA(owner);
  if (fixes & kFixSecondPass) StageWorkaroundB(owner);
  if (fixes & kFixDepthSurface) {
    // Gives EngineModeSetup the command 0x207, followed by a pair of fence tags and without the
    // draining part.
    owner->pendingSetup = kDepthSurfaceChanged;
    owner->setupFencePair = 1;
    EngineModeSetup(owner);
  }
  // Looks at the fragment mode itself, not at kFixFragments, so other fixes bring this about too.
  // The lowered scale is stored in the shadow and stays: 32 becomes 31 and 16 becomes 15.
  if (IsLater(owner) && shadow->pixels.fragmentMode & 3) {
    uint32_t& scale = shadow->textures.sampleScale;
    uint32_t before = scale;
    if (scale == FloatWord(32)) scale = FloatWord(31);
    if (scale == FloatWord(16)) scale = FloatWord(15);
    if (scale != before) MarkGroups(owner, kGroupSampleScale);
  }
  if (fixes & kFixStages && NeedsStageFix(owner)) StageWorkaroundA(owner);
  if (fixes & kFixFilters && (shadow->target.control & kControlOperation) == kOperationRectangle3d) {
    for (uint32_t k = 0; k < shadow->textures.stageCount; ++k) {
      StageRecord& stage = shadow->textures.stages[k];
      uint32_t filter = stage.Filter();
      if (!NeedsFilterFix(filter)) continue;
      // Filter 5 becomes 4 and 7 becomes 6, neither of which needs a fix. The shadow's own record
      // changes, so later drawings use the lower filter until it is set again.
      stage.SetFilter(filter - 1);
      // A stage has three bits in the mask: for stage 2 the mark is shifted by 6.
      MarkGroups(owner, 0, kStageControl << 3 * k);
    }
  }
}

// ---- 2D

uint32_t ClockRatio(const CPdev* pdev) {
  if (!(pdev->chipWord & 0x10)) return 0x3FFF8000;
  constexpr uint32_t kEven = 0x3FF00000;
  struct Step {
    uint32_t from, value;
  };  // memory clock in thousandths of the engine's
  // Searched from the top, so the rows have to stay in falling order. With clocks of 400 and 300
  // the ratio is 300 * 1000 / 400 = 750, which takes the second row.
  constexpr Step kSteps[] = {{770, kEven},      {750, 0x3FF68000}, {700, 0x3FFA0000},
                             {667, 0x3FFC8000}, {600, 0x3FFD0000}, {500, 0x3FFE0000}};
  uint32_t a = pdev->shared->clockA & 0xFFFF, b = pdev->shared->clockB & 0xFFFF;
  // Also keeps the division below from dividing by zero.
  if (a == 0) return kEven;
  // Both clocks are cut to 16 bits, so the product stays below 65,536,000 and can't overflow.
  uint32_t ratio = b * 1000 / a;
  for (const Step& step : kSteps) {
    if (ratio >= step.from) return step.value;
  }
  // Ratios under 500 get the same value as those from 770 up.
  return kEven;
}

void Emit2dFence(PacketWriter& out, MiniportShared* shared) {
  uint32_t serial = NextFenceSerial(shared);
  out.Emit<kPktControl, kPktControl>(kControlFence, 12);
  out.Emit<kPktControl, kPktSpacer, kPktFenceTag, kPktFenceTag>(kControlFenceVariant, 0, serial | kTagWriteBack,
                                                                serial);
}

}  // namespace

CEngineStateOwner::CEngineStateOwner(CAdapter* adapter, CPrimaryDmaBuffer* ring, CIndirectCmdBuffer* buffer)
    : adapter(adapter), ring(ring), buffer(buffer), shared(adapter->shared) {}

CEngineStateOwner::~CEngineStateOwner() {
  Hw3dShadowDelete(transfers);
  for (uint32_t i : {3, 0, 1, 2}) Hw3dShadowDelete(defaults[i]);
}

// On failure the shadows made so far stay in the owner, and EngineStateModuleInit deletes it.
BOOL CEngineStateOwner::CreateDefaults() {
  for (CHw3dShadow*& shadow : defaults) {
    shadow = new CHw3dShadow(this);
    if (!shadow) return FALSE;
    shadow->dirty[0] = {};  // their users mark what they need
  }
  // The fourth shadow isn't set up here; Switch2dState emits that one before it writes the 2D
  // state.
  for (uint32_t i = 0; i < 3; ++i) {
    const bool isColour = i == 0;  // the others close depth surfaces
    CHw3dShadow& shadow = *defaults[i];
    shadow.depth.range[0] = 0;
    shadow.depth.test = isColour ? 3 : 6;
    if (!isColour) shadow.depth.stencil = 255;
    shadow.depth.writes = isColour ? 256 : 511;
    shadow.pixels.fragmentMode = 0;
    for (StageRecord& stage : shadow.textures.stages) stage.control = stage.layoutFormat = 0;
    shadow.textures.stages[0].control = kAllPipes;
    shadow.target.layouts[0] = 0x32030000;
    shadow.target.control = isColour ? 0x3000CC : 0x30000C;
    shadow.target.sampleScale = FloatWord(31);
    shadow.target.writeMask = 0;
    // Declares in advance which groups these shadows use. MakeCurrent filters losses by dirty[1],
    // so a group left out here would not be restored until a user has marked it.
    uint32_t* owned = shadow.dirty[1].groups;
    owned[0] = kGroupControl | kGroupWriteMask | kGroupTarget | kGroupDepthSurface | kGroupDepthTest |
               kGroupSampleScale | kGroupClip | (isColour ? kGroupBlend : kNoGroups);
    owned[1] = kCountChanged;
  }
  transfers = new CHw3dShadow(this);
  if (!transfers) return FALSE;
  transfers->dirty[0] = {};
  return TRUE;
}

// Hands the groups written by the current shadow to the shadows in the list, for which they are
// now lost. The current one may be in that list too, so its own set is cleared after the loop.
// owner->current itself stays as it is.
void EngineStateLoseCurrent(CEngineStateOwner* owner) {
  uint32_t written[3];
  __builtin_memcpy(written, owner->current->dirty[2].groups, sizeof(written));
  for (CHw3dShadow* shadow = owner->shadows; shadow; shadow = shadow->next) {
    for (uint32_t i = 0; i < 3; ++i) shadow->dirty[2].groups[i] |= written[i];
  }
  for (uint32_t& groups : owner->current->dirty[2].groups) groups = 0;
}

// The most frequent change: things have moved.
[[gnu::noinline]] static BOOL EmitConstantsAlone(CEngineStateOwner* owner, CHw3dShadow* shadow) {
  const ShadowDirty& marked = shadow->dirty[0];
  // Refuses before anything has been changed, so EngineStateEmit can go on with the full path.
  if (!EngineStateHoldsRest(owner, shadow) ||
      marked.pointCoordinates | marked.attributes[0] | marked.attributes[1] | marked.attributes[2])
    return FALSE;
  // The full path would have done this bookkeeping; without it other shadows wouldn't learn that
  // the constants were overwritten.
  shadow->dirty[1].groups[0] |= kGroupConstants;
  shadow->dirty[2].groups[0] |= kGroupConstants;
  owner->buffer->rangeStartFlags = kRangeFramed;
  BltStateEmitConstants(&shadow->programs, owner->buffer);
  return TRUE;
}

void EngineStateEmit(CEngineStateOwner* owner, CHw3dShadow* shadow, uint32_t fixes, uint32_t validate) {
  DevLockExpect(owner->adapter);
  if (shadow->dirty[0].groups[0] == kGroupConstants && !fixes && EmitConstantsAlone(owner, shadow)) return;
  owner->fixes = fixes;
  owner->buffer->rangeStartFlags = kRangeFramed;
  ShadowDirty* dirty = shadow->dirty;
  // Comes before MakeCurrent, which filters by dirty[1], and before Enter3d, whose marks for
  // everything would otherwise count as the shadow's own use.
  for (uint32_t i = 0; i < 3; ++i) dirty[1].groups[i] |= dirty[0].groups[i];
  if (owner->current != shadow) MakeCurrent(owner, shadow);
  if (owner->shared->engineMode != kEngineMode3d) Enter3d(owner);
  if (owner->pendingSetup & kSetupBits) EngineModeSetup(owner);
  // Adds to the fixes asked for by the caller or set by Enter3d.
  if (validate) owner->fixes |= FindFixes(owner, shadow);
  if (owner->fixes && owner->fixesEnabled) {
    ApplyFixes(owner, shadow);
    owner->fixes = 0;
  }
  // Stages left pending in the owner join this emission and are then forgotten.
  dirty[0].groups[1] |= owner->pendingStages;
  owner->pendingStages = 0;
  // Waits until the fixes are done, as they add marks to dirty[0] for registers that are about to
  // be written.
  for (uint32_t i = 0; i < 3; ++i) dirty[2].groups[i] |= dirty[0].groups[i];
  // Programs go out together, whichever of their groups is marked.
  if (dirty[0].groups[0] & kBltGroups & ~kConstantGroups) {
    // One group stands in for the rest: if it is lost later, marking it alone makes BltStateEmit
    // send the programs together again.
    dirty[1].groups[0] |= kGroupVertexProgram;
    dirty[2].groups[0] |= kGroupVertexProgram;
  }

  if (dirty[0].kind == kEmitGroups) {
    Hw3dShadowEmit(shadow, owner->buffer);
  } else {
    Hw3dShadowEmitShort(shadow, owner->buffer);
    DmaFlushWithoutKick(owner->buffer);
  }
}

void StartAddressesLost(CAdapter* adapter) {
  CEngineStateOwner* owner = adapter->engineState;
  if (!owner) return;
  for (CHw3dShadow* shadow = owner->shadows; shadow; shadow = shadow->next) {
    const uint32_t lost = shadow->dirty[1].groups[0] & kBltGroups;
    // The current shadow sends its programs again at its next emission. For the others the loss is
    // noted in dirty[2], where MakeCurrent finds it.
    shadow->dirty[shadow == owner->current ? 0 : 2].groups[0] |= lost;
  }
}

// Sends a temporary shadow with its stages and samplers counted in, to bring the engine to a first
// state. It is deleted only after the flush and the kick.
BOOL EngineStateReset(CEngineStateOwner* owner) {
  DevLockExpect(owner->adapter);
  auto* shadow = new CHw3dShadow(owner);
  if (!shadow) return FALSE;
  RegWrite(owner->adapter, kMmioBC0, SettingValue(owner->adapter->settings, Setting::TEDLFCounters));
  shadow->textures.stageCount = kStages;
  shadow->textures.samplerCount = 5;
  EngineStateEmit(owner, shadow, 0, 0);
  if (SettingValue(owner->adapter->settings, Setting::TessaryEnable)) ShaderConstClearEngine(owner->buffer);
  // Turned on after the first emission, which therefore runs without fixes.
  owner->fixesEnabled = 1;
  DmaFlush(owner->buffer);
  owner->ring->MarkedKick();
  Hw3dShadowDelete(shadow);
  return TRUE;
}

void Reset3dEngineMode(CEngineStateOwner* owner, EngineUse use) {
  if (CHw3dShadow* current = owner->current; current && use != kUseBy3d)
    for (uint32_t& groups : current->dirty[0].groups) groups = 0xFFFFFFFF;
  CIndirectCmdBuffer* buffer = owner->buffer;
  if (owner->drawingMode != CEngineStateOwner::kPlainDrawing) [[unlikely]] SetFastClearMode(buffer, FALSE, FALSE);
  // Nothing is flushed when the write position hasn't moved since the last submission.
  if (buffer->write != buffer->lastSubmitted) DmaFlush(buffer);
}

// Brings the engine to a plain state before the workaround passes. Chips without programs need no
// more than a format change packet and a flush; the others get a small vertex program, stopped
// stages and fresh unit controls. The flag is used just on the first path.
void Engine3dModeEnter(CEngineStateOwner* owner, uint32_t flag) {
  CAdapter* adapter = owner->adapter;
  CIndirectCmdBuffer* buffer = owner->buffer;
  if (!(adapter->chipWord & kVariantsWithPrograms)) {
    if (owner->fixes & kFixFormats) PacketFrame(buffer, 2).Emit<kPktFormatsChanged>(flag);
    DmaFlush(buffer);
    return;
  }

  CHw3dShadow* current = owner->current;
  uint32_t start = kProgramNotLoaded, changed = 0;
  if (CProgramLibrary* library = adapter->programLibrary) {
    CHwProgram* program = library->ProgramForKind(kProgram3dMode, 0);
    library->BeginProgramGroup();
    // If the load fails, the packet with the start addresses is left out and the rest still goes
    // out.
    start = library->LoadEngineProgram(program, kProgramEntry);
    if (start != kProgramNotLoaded) library->BindProgram(kVertexProgram, program);
    if (library->TakeMemoryChange()) changed = kProgramsChanged;
  }
  const bool isLate = IsLater(owner);
  // Without a current shadow the register's present mode is kept.
  const uint32_t control = current ? current->target.control : owner->shared->controlMode;
  {
    // The terms follow the packets below in order; 25 is five stages at five words, and the last 5
    // is the later chip's longer packet.
    PacketFrame frame(buffer, 2 + 5 + 4 + 3 + 8 + 2 + 25 + 5);
    frame.Emit<kPktSpacer>(0);
    frame.Emit<kPktProgramControl, kPktProgramControl, kPktProgramControl, kPktClipControl>(
        kProgramsStopped, kProgramsStopped, changed, 8192);
    if (start != kProgramNotLoaded)
      frame.Emit<kPktVertexProgram, kPktPatternStart, kPktStageControl>(start, start, 3);
    frame.Emit<kPktElementStart, kPktElement>(0, 0xA0000000);
    frame.Emit<kPktUnitSync, kPktSpacer>(0, 0);
    frame.Emit<kPktUnitControl, kPktUnitControl + 1, kPktUnitControl + 2, kPktUnitControl + 3>(kAllPipes, 0, 0, 0);
    frame.Emit<kPktControl>(control);
    for (uint32_t code : {0u, 2u, 4u, 8u, 0xAu})
      frame.Emit<kPktStageInput, kPktStageOutput, kPktStageAlphaInput, kPktStageAlphaOutput>(0x80 | code, 0x400400, 512,
                                                                                             0x400400);
    if (isLate)
      frame.Emit<kPktControl, kPktClipTopLeft, kPktClipBottomRight, kPktSampleScale>(control, kWholeTarget, 0,
                                                                                     FloatWord(31));
    else
      frame.Emit<kPktControl, kPktClipTopLeft, kPktClipBottomRight>(control, kWholeTarget, 0);
  }
  owner->shared->controlMode = control;
  DmaFlush(buffer);
  // The state that follows has to bring back what this has overwritten.
  MarkGroups(owner,
             kGroupStageControl | kGroupVertexProgram | kGroupRaster | kGroupElements | kGroupClip |
                 (isLate ? kGroupSampleScale : kNoGroups),
             kAllStages, kAllSamplers);
}

// Sends the setup command that pendingSetup describes, with fence tags if asked for, and then
// restores the control mode. The requests are cleared at the end, so a second call without a new
// one is not due.
void EngineModeSetup(CEngineStateOwner* owner) {
  MiniportShared* shared = owner->shared;
  // Clears bit 3 and the drain bit and sets bits 1 and 2: 0x701 becomes 0x307 and 0x201 becomes
  // 0x207.
  const uint32_t command = (owner->pendingSetup & ~(8u | kSetupDrains)) | 6;
  const uint32_t mode = shared->controlMode;
  PacketFrame frame(owner->buffer, 5 + 4 + 3);
  // A pair wins over a single fence if both are requested.
  if (owner->setupFencePair) {
    uint32_t serial = NextFenceSerial(shared);
    frame.Emit<kPktControl, kPktFenceTag, kPktFenceTag, kPktControl>(command, serial | kTagWriteBack, serial, mode);
  } else if (owner->setupFence) {
    frame.Emit<kPktControl, kPktFenceTag, kPktControl>(command, NextFenceSerial(shared) | kTagWriteBack, mode);
  } else {
    frame.Emit<kPktControl, kPktControl>(command, mode);
  }
  if (owner->pendingSetup & kSetupDrains) {
    // This serial is taken but not sent; the tags below carry the next one.
    NextFenceSerial(shared);
    uint32_t serial = NextFenceSerial(shared);
    // Keeps the low byte of the command: 0x307 gives 0x407 here.
    frame.Emit<kPktControl, kPktControl, kPktFenceTag>(4, (command & 0xFF) | 0x400, serial | kTagWriteBack);
    frame.Emit<kPktFenceTag, kPktControl>(serial, mode);
  }
  owner->pendingSetup = owner->setupFence = owner->setupFencePair = 0;
}

// Puts the engine into its 2D state in two steps: a default 3D shadow goes through the indirect
// buffer, then the 2D register values are written to the ring directly. The 2D marks and the
// engine mode are updated last.
void Switch2dState(CEngine2dState* state, CPdev* pdev) {
  CAdapter* adapter = state->adapter;
  CEngineStateOwner* owner = adapter->engineState;
  MiniportShared* shared = adapter->shared;
  DevLockExpect(adapter);
  ResolveCurrentContext(pdev);
  {
    CFpuGuard floats(&pdev->fpuArea);
    // Set by hand because the shadow may already be current, and then MakeCurrent wouldn't request
    // the setup.
    owner->pendingSetup = kShadowSwitched;
    EngineStateEmit(owner, owner->defaults[3], kFixAll, 0);
    SetFastClearMode(owner->buffer, FALSE, FALSE);
    // EngineStateEmit has used up the first request; this one is for the next 3D emission.
    owner->pendingSetup = kShadowSwitched;
  }
  // What is still in the indirect buffer has to go ahead of the words written straight to the ring
  // below.
  DmaFlush(owner->buffer);
  // ClockRatio doesn't return this value, so the comparison further down is sure to send the ratio
  // again.
  state->repeatHeader = state->clockRatio = state->glyphSource = 0xFFFFFFFF;
  SurfaceBindRingReset(adapter);

  {
    // With four units on a later chip the packets add up to 124 words, both fences and the clock
    // ratio included.
    PacketWriter out(owner->ring, 128);
    for (uint32_t k = 0; k < kStages; ++k) {
      // Each unit gets its own low bit: unit 2 is sent 0x40104.
      out.Packet(UnitHeader(k, kPktUnitFilter, kPktUnitWrap, kPktUnitBorder), 0x40100 | 1u << k, 0, 0x249, 0);
      out.Emit<kPktUnitKey, kPktUnitKeyMask, kPktUnitCoordinates, kPktUnitAuxiliary>(0xFFFFFFFF, 0, 0, 0);
      if (IsLaterChip(adapter->chipWord)) out.Emit<kPktUnitLayoutFormat>(0x100000);
    }
    out.Emit<kPktSpacer>(0);
    out.Emit<kPktUnitControl, kPktUnitControl + 1, kPktUnitControl + 2, kPktUnitControl + 3>(kAllPipes, 0, 0, 0);
    out.Emit<kPktControl>(kMode2d);
    shared->controlMode = kMode2d;
    for (uint32_t stage : {0x80, 0x82, 0x84, 0x88, 0x8A})
      out.Emit<kPktStageInput, kPktStageOutput, kPktStageAlphaInput, kPktStageAlphaOutput>(stage, 0x400400, 128,
                                                                                           0x400400);
    out.Emit<kPktAlphaTest, kPktDepthRange, kPktDepthRange + 1, kPktBlend>(0, 0xFFFFFFFF, 0x7FFFFFFF, 0);
    out.Emit<kPktFogControl, kPktDepthTest, kPktStencil, kPktDepthWrites>(0, 0, 0xFFFF, 511);
    out.Emit<kPktWriteMask, kPktColourMask, kPktColour, kPktFragmentMode>(0xFFFFFFFF, 0, 0, 0);
    out.Emit<kPktClipTopLeft, kPktClipBottomRight, kPktSource, kPktDestination>(0, kWholeTarget, 0, 0);
    out.Emit<kPktSampleScale>(FloatWord(31));
    Emit2dFence(out, shared);
    bool isLater = adapter->chipWord & 0x38 || adapter->chipWord >= 64;
    out.Emit<kPktVariantSetup>(isLater ? 0x70601 : 1);
    uint32_t ratio = ClockRatio(pdev);
    if (ratio != state->clockRatio) {
      state->clockRatio = ratio;
      Emit2dFence(out, shared);
      out.Emit<kPktClockRatio>(ratio);
    }
  }

  // Comes after EngineStateEmit, which may pass through Enter3d and mark the 2D states as lost.
  // The registers are shared, so the mark goes from each device of the adapter.
  ForEachDevice(adapter, [](CPdev* other) { other->context2d.flags &= ~k2dStateLost; });
  shared->engineMode = kEngineMode2d;
}

void Invalidate2dStateAll(CEngine2dState* state) { Lose2dStates(state->adapter); }

// The first device creates the owner and later ones share it. It is stored in the adapter only
// when complete, so a failed attempt leaves nothing behind and can be repeated.
BOOL EngineStateModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  if (!adapter->engineState) {
    auto* owner = new CEngineStateOwner(adapter, adapter->commandRing, adapter->indirectBuffer);
    if (!owner || !owner->CreateDefaults()) {
      delete owner;
      return FALSE;
    }
    adapter->engineState = owner;
  }
  pdev->engineState = adapter->engineState;
  return TRUE;
}

void EngineStateModuleCleanup(CPdev* pdev) {
  pdev->engineState = nullptr;
  // Other devices still use the owner, so just the last one deletes it.
  if (!IsSolePdev(pdev)) return;
  delete pdev->adapter->engineState;
  pdev->adapter->engineState = nullptr;
}

BOOL Engine2dStateModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  if (!adapter->engine2dState) adapter->engine2dState = new CEngine2dState(adapter);
  if (!adapter->engine2dState) return FALSE;
  TransferPacerConfigure(pdev);
  // The miniport is asked only at 32 bits per pixel; at other depths the answer is 0.
  pdev->sendsGreyBytes = pdev->bitsPerPixel == 32 ? MiniportGetParam(pdev, kParameterGreyBytes) : 0;
  return TRUE;
}

void Engine2dStateModuleCleanup(CPdev* pdev) {
  if (!IsSolePdev(pdev)) return;
  delete pdev->adapter->engine2dState;
  pdev->adapter->engine2dState = nullptr;
}

/*
 * Keeps pixel programs and, before a draw, combines the chosen one with the bound textures into
 * the words of texture units and combiner stages. A shader handle comes first, then a client's
 * description, then a small cache of programs made from texture stages. ShaderManagerSelect tries
 * ReplaceTextures when just textures or their sampling changed. Otherwise a CSelection, which
 * lives for one call, compares with the last draw, binds units, makes stages or refreshes
 * constants, and passes the differences to the context's shadow and the StageSummary. The
 * manager's isLost flag says that nothing of the last draw may be reused.
 */
#include "driver/d3d/pixel/shader_manager.h"

#include <algorithm>

#include "driver/core/chip_revision.h"
#include "driver/d3d/pixel/depth_comparisons.h"
#include "driver/d3d/render_state.h"
#include "driver/state/register_shadow.h"
#include "driver/state/stage_program.h"

// The map owns the programs that were made for handles. The fixed and described ones are members
// of the manager and go with it.
CShaderManager::~CShaderManager() {
  for (auto& entry : shaders) delete entry.value;
}

// ---- Shaders --------------------------------------------------------------------------------------------------------

HRESULT ShaderMgrCreatePixelShader(CShaderManager* manager, uint32_t handle, uint32_t bytes, const uint32_t* tokens) {
  // A handle that is in use gets a new program, and the old one is freed first.
  ShaderMgrDeleteShader(manager, handle);
  auto* program = new CPixelProgram;
  if (!program || !manager->shaders.Set(handle, program)) {
    delete program;
    return D3DERR_INVALIDCALL;
  }
  PixelShader shader;
  // A shader that can't be parsed or built still gets its handle and DD_OK. Its program stays
  // invalid, so PixelProgramUpdate answers FALSE for draws with it.
  if (PixelProgramParse(tokens, bytes, &shader) && PixelProgramBuildFromShader(program, shader))
    PixelProgramAssign(program, manager->context->adapter->chipWord);
  return DD_OK;
}

constexpr uint32_t kFirstWithOwnConstants = 5;  // version of the runtime

// Runtimes below 5 get the shader's own constants from here, and the result has a bit for each
// entry that was written. For later ones it is 0, as CSelection::Value takes the definitions from
// the program itself. The array needs room for kPixelConstants entries.
uint32_t ShaderMgrGetConstants(CShaderManager* manager, uint32_t handle, Vec4* constants) {
  CPixelProgram** program = manager->shaders.Find(handle);
  if (!program || manager->context->interfaceVersion >= kFirstWithOwnConstants) return 0;
  for (uint32_t k = 0; k < kPixelConstants; ++k)
    if ((*program)->defined >> k & 1) __builtin_memcpy(&constants[k], (*program)->definitions[k], sizeof *constants);
  return (*program)->defined;
}

void ShaderMgrDeleteShader(CShaderManager* manager, uint32_t handle) {
  CPixelProgram** program = manager->shaders.Find(handle);
  if (!program) return;
  // The current pointer is about to dangle. With isLost set, the next selection treats everything
  // as new and doesn't look through it.
  if (manager->current == *program) manager->isLost = true;
  delete *program;
  manager->shaders.Erase(handle);
}

HRESULT ShaderMgrCreateFromDesc(CShaderManager* manager, uint32_t handle, const CombinerProgramDesc& description) {
  ShaderMgrDeleteShader(manager, handle);
  auto* program = new CPixelProgram;
  if (!program || !manager->shaders.Set(handle, program)) {
    delete program;
    return D3DERR_INVALIDCALL;
  }
  // As with shaders, a description that can't be built leaves an invalid program under the handle
  // and no error here.
  if (PixelProgramBuildFromDesc(program, description)) PixelProgramAssign(program, manager->context->adapter->chipWord);
  return DD_OK;
}

void ShaderMgrCacheFromDesc(CShaderManager* manager, const CombinerProgramDesc& description) {
  if (PixelProgramBuildFromDesc(&manager->described, description))
    PixelProgramAssign(&manager->described, manager->context->adapter->chipWord);
  // A description without stages switches back to the application's texture stages. The program is
  // rebuilt in place, so its address alone couldn't tell the next draw that it is another one.
  manager->isDescribed = description.stageCount != 0;
  manager->isLost = true;
}

void ShaderMgrSetStageConstant(CShaderManager* manager, uint32_t handle, uint32_t constant, const float (&values)[4]) {
  CPixelProgram** program = manager->shaders.Find(handle);
  if (!program || constant >= kPixelConstants) return;
  (*program)->defined |= 1u << constant;
  __builtin_memcpy((*program)->definitions[constant], values, sizeof values);
}

void ShaderMgrSetBumpMatrix(CShaderManager* manager, uint32_t handle, uint32_t unit, const float (&matrix)[4]) {
  constexpr float kOne = 2177.6597f, kMost = 16;
  CPixelProgram** program = manager->shaders.Find(handle);
  if (!program || unit >= kStages) return;
  PixelTexUnit& to = (*program)->units[unit];
  for (uint32_t i = 0; i < 4; ++i) {
    // NaN fails the comparison with itself and becomes 0. A value of 1 ends as 2177 after
    // truncation, while 16 gives about 34842 and is cut to 32767 by the second clamp.
    const float value = matrix[i] == matrix[i] ? std::clamp(matrix[i], -kMost, kMost) * kOne : 0;
    to.offsets[i] = static_cast<int16_t>(std::clamp(value, -32768.0f, 32767.0f));
  }
  to.hasOffsets = true;
  // The units of the current program may have changed in place, where CompareUnits would compare
  // them with themselves and find no difference.
  manager->isLost = true;
}

HRESULT ShaderMgrValidateStages(const CShaderManager* manager, const D3dStateShadow* state) {
  uint32_t textures = 0;
  // Ends where FixedProgramKey ends too, or once a fifth texture was counted, which makes the
  // answer D3DERR_UNSUPPORTEDCOLOROPERATION. Stages without a texture that don't name it in
  // arguments[1] are passed over and cost no unit.
  for (const StageShadow& stage : state->stages) {
    const ViewHandle& texture = stage.texture;
    const bool isEnd = &stage == state->stages + kApplicationStages || textures > kStages;
    if (isEnd || stage.colour.operation == D3DTOP_DISABLE) break;
    if (!texture.handle) {
      if (stage.colour.arguments[1] == D3DTA_TEXTURE) break;
      continue;
    }
    const CSurfaceView* view = manager->context->FindView(texture.kind, texture.handle);
    if (!view || view->location <= kViewInSystem) return D3DERR_WRONGTEXTUREFORMAT;
    ++textures;
  }
  return textures > kStages ? D3DERR_UNSUPPORTEDCOLOROPERATION : DD_OK;
}

// ---- Before a draw --------------------------------------------------------------------------------------------------

namespace {

// Whether stages and vertices stay as they are when one takes the place of the other. They differ with the texture's
// values and its shape, but not with every format.
bool AreAlike(const PixelTexUnit& unit, const UnitTexture& a, const UnitTexture& b) {
  // The cheap tests come first, and the same record settles it. A missing record on one side alone
  // means that they differ.
  if (a.Shape() != b.Shape()) return false;
  if (a.record == b.record) return true;
  if (!a.record || !b.record) return false;
  const FormatTraits &x = a.record->traits, &y = b.record->traits;
  // The alpha of the format matters just for units that may take the vertex's alpha instead.
  return x.isSigned == y.isSigned && x.texelKind == y.texelKind && a.IsDepth() == b.IsDepth() &&
         a.HasLuminance() == b.HasLuminance() && (!unit.takesDiffuseAlpha || x.alpha == y.alpha);
}

constexpr uint8_t kNoPipe = 0xFF;

// The work of one draw. The fields from isNew_ on narrow down what has to be redone: isNew_ makes
// all units new, new units are bound again, and hasStages_ decides between making stages and
// refreshing constants.
class CSelection {
 public:
  CSelection(CShaderManager* manager, const D3dStateShadow* state, StageSummary* summary)
      : manager_(*manager), state_(*state), summary_(*summary), chipWord_(manager->context->adapter->chipWord) {}

  BOOL PixelProgramUpdate();

 private:
  CPixelProgram* FindProgram();
  CPixelProgram* ShaderMgrCacheFixed();
  void CompareUnits();
  BOOL PixelProgramBindUnits();
  bool UnitChanged(const PixelTexUnit& unit) const;
  void UpdateInputs(uint32_t k, const StageInputs& inputs);
  void PairUnits();
  uint32_t ComparedDepths() const;
  // The lowest clear bit: with pipes 0, 1 and 3 taken, taken_ is 11 and the result is 2. It has to
  // be asked while a unit is still free, or the number lies beyond the last pipe.
  uint32_t FreePipe() const { return static_cast<uint32_t>(__builtin_ctz(~taken_)); }
  void AddDepths(uint32_t* count);
  BOOL AddPattern(uint32_t* count);
  uint32_t Comparison(uint32_t k) const;
  void InsertDepths();

  void TakeBlock();
  BOOL PixelProgramEmitStages();
  uint32_t KindsOfTextures() const;
  void MakeStages();
  BOOL Merge();
  BOOL MergeOrLeaveDepths();
  void PixelProgramBuildExtraList();
  uint32_t Converted(uint32_t k) const;
  bool TakesDiffuseAlpha(uint32_t k) const;
  PixelCombinerStage& Insert(const CombinerHalf& colour, const CombinerHalf& alpha);
  void InsertConversion(uint32_t k);
  void InsertLuminance();
  void InsertForUnits();
  void SetConstants(const PixelCombinerStage& stage, SamplerRecord* record) const;
  void UpdateConstants();
  void UpdateFlags();
  float Value(uint8_t place) const;

  CShaderManager& manager_;
  const D3dStateShadow& state_;
  StageSummary& summary_;
  const uint32_t chipWord_;
  CPixelProgram* program_ = nullptr;
  bool isNew_ = false;          // nothing of the last draw's counts
  uint32_t newUnits_ = 0;       // a bit for each that the last draw's program didn't have
  bool hasOtherUnits_ = false;  // there are such, or the last draw's program had more units
  bool hasStages_ = false;      // the combiner's stages are to be made anew
  uint32_t stageCount_ = 0;     // with those that are inserted
  uint32_t taken_ = 0;          // pipes
  uint32_t untouched_ = 0;      // a bit for each unit that gets no stages of its own, for want of room
  uint32_t uncompared_ = 0;     // a bit for each unit whose depths aren't compared, for want of room
};

// Programs switch operations and textures to and fro.
CPixelProgram* CSelection::ShaderMgrCacheFixed() {
  const FixedProgramKey stages(state_);
  for (CShaderManager::Fixed& fixed : manager_.fixed)
    if (fixed.stages == stages) return &fixed.program;
  // Entries are replaced in turn, however recently they were used.
  CShaderManager::Fixed& fixed = manager_.fixed[manager_.nextFixed++ % std::size(manager_.fixed)];
  if (&fixed.program == manager_.current) isNew_ = true;  // there will be nothing to compare with
  fixed.stages = stages;
  // The key is stored even if the build fails, so the same stages find the invalid program next
  // time and aren't built again.
  if (PixelProgramBuildFixed(&fixed.program, stages, manager_.context->interfaceVersion))
    PixelProgramAssign(&fixed.program, chipWord_);
  return &fixed.program;
}

CPixelProgram* CSelection::FindProgram() {
  // This comes before the choice, so that a change of operations isn't missed when it arrives
  // while a shader is in use.
  if (state_.stagesDirty & kStageOperation) manager_.currentFixed = nullptr;
  if (state_.shader) {
    CPixelProgram** program = manager_.shaders.Find(state_.shader);
    return program ? *program : nullptr;
  }
  if (manager_.isDescribed) return &manager_.described;
  if (!manager_.currentFixed) manager_.currentFixed = ShaderMgrCacheFixed();
  return manager_.currentFixed;
}

void CSelection::CompareUnits() {
  // With isNew_ the current program may be gone or overwritten, so it isn't touched and every unit
  // counts as new.
  const uint32_t last = isNew_ ? 0 : manager_.current->unitCount;
  for (uint32_t k = 0; k < program_->unitCount; ++k)
    if (k >= last || program_->units[k] != manager_.current->units[k]) newUnits_ |= 1u << k;
  hasOtherUnits_ = isNew_ || newUnits_ || program_->unitCount != last;
}

BOOL CSelection::PixelProgramUpdate() {
  isNew_ = manager_.isLost;
  program_ = FindProgram();
  const PatternKind pattern = PatternOf(*manager_.context);
  isNew_ |= pattern != manager_.pattern || (pattern && state_.dirty & kPixelPattern);
  isNew_ |= (state_.stagesDirty & kStageAuxiliary) != 0;
  // The units that hand on depths have their textures' coordinates.
  isNew_ |= manager_.depths &&
            (state_.dirty & kPixelWrap || state_.stagesDirty & (kStageCoordinates | kStageCoordinateIndex));
  manager_.pattern = pattern;
  // Set before the first way out and cleared at the very end. A selection that fails halfway
  // leaves half-made records behind, and the next draw then begins from nothing.
  manager_.isLost = true;
  if (!program_ || !program_->isValid) return FALSE;
  const bool isOther = isNew_ || program_ != manager_.current;
  if (isOther) CompareUnits();
  // The specular flag counts because fixed programs get one more stage for it.
  hasStages_ = isOther || state_.dirty & kPixelSpecular;
  // Luminance scale and offset are stage constants that UpdateConstants doesn't watch, so a change
  // makes the stages' records anew.
  if (state_.stagesDirty & kStageBump)
    for (uint32_t k = 0; k < program_->unitCount; ++k) hasStages_ |= program_->units[k].hasLuminance;
  if (!PixelProgramBindUnits()) return FALSE;
  // If the stages stay, PixelProgramBindUnits has already passed the changed units to the shadow,
  // and just constants can be left to do.
  if (hasStages_) {
    if (!PixelProgramEmitStages()) return FALSE;
    TakeBlock();
    UpdateFlags();
  } else {
    UpdateConstants();
  }
  manager_.current = program_;
  manager_.isLost = false;
  return TRUE;
}

void CSelection::TakeBlock() {
  // If the counts differ or nothing was assigned yet, the whole block is handed over. Otherwise
  // units and stages go one by one.
  TexStageBlock &to = manager_.context->shadow->textures, &from = manager_.block;
  if (to.stageCount != from.stageCount || to.samplerCount != from.samplerCount || !to.assigned)
    return TexRecordAssign(&to, &from);
  for (uint32_t k = 0; k < from.stageCount; ++k) TexUnitAssign(&to, k, from.stages[k]);
  for (uint32_t k = 0; k < from.samplerCount; ++k) TexSamplerAssign(&to, k, from.samplers[k]);
}

// ---- Texture units --------------------------------------------------------------------------------------------------

bool CSelection::UnitChanged(const PixelTexUnit& unit) const {
  constexpr uint32_t kRead = kStageSampler;
  // A moved unit also depends on the matrix of its bump stage, which may be another stage than its
  // own. Depth units count as changed at each draw.
  return state_.dirty & (kPixelWrap | kPixelColourKey) || state_.stages[unit.stage].dirty & kRead ||
         (unit.kind == kUnitMoved && state_.stages[unit.bumpStage].dirty & kStageBump) || unit.kind == kUnitDepth;
}

BOOL CSelection::PixelProgramBindUnits() {
  const uint32_t count = program_->unitCount;
  uint32_t changed = 0;
  for (uint32_t k = 0; k < count; ++k) {
    const PixelTexUnit& unit = program_->units[k];
    // A change to a unit with sources or users spreads to all: with three units the mask becomes
    // (1 << 3) - 1 = 7.
    if (!(newUnits_ >> k & 1) && !UnitChanged(unit)) continue;
    // Units that work together know each other's textures.
    changed |= unit.sourceCount | unit.users ? (1u << count) - 1 : 1u << k;
  }
  // A program with fewer units than the last has no changed ones, yet the count still needs an
  // update below.
  if (!changed && !hasOtherUnits_) return TRUE;

  for (uint32_t k = 0; k < count; ++k) {
    if (!(changed >> k & 1)) continue;
    const ViewHandle& handle = state_.stages[program_->units[k].stage].texture;
    CSurfaceView* view = handle.handle ? manager_.context->FindView(handle.kind, handle.handle) : nullptr;
    // It was drawn with smooth edges.
    if (view && view->surface) SurfaceShadowRestore(&view->surface->shadowPair, nullptr);
    const SamplerWord& sampler = state_.stages[program_->units[k].stage].sampler;
    const bool isFiltered = sampler.magnify > D3DTEXF_POINT && sampler.minify > D3DTEXF_POINT;
    UnitTexture texture;
    if (!PixelTexUnitBind(*program_, k, view, isFiltered, &texture)) return FALSE;
    // This loop has to finish before words are emitted, as TexUnitEmit gets the textures of all
    // units and hasStages_ must be settled by then.
    if (!AreAlike(program_->units[k], manager_.textures[k], texture)) hasStages_ = true;
    manager_.textures[k] = texture;
  }
  // Compared depths need extra units, so a different set renews everything. The second pass finds
  // the same set in manager_.depths and goes on, so the call nests once.
  if (const uint32_t depths = ComparedDepths(); depths != manager_.depths) {
    manager_.depths = depths;
    newUnits_ = (1u << count) - 1;
    hasOtherUnits_ = hasStages_ = true;
    return PixelProgramBindUnits();
  }
  TexStageBlock& block = manager_.block;
  for (uint32_t k = 0; k < count; ++k) {
    if (!(changed >> k & 1)) continue;
    StageInputs inputs;
    const uint32_t layoutFormat = block.stages[k].layoutFormat;
    if (!TexUnitEmit(*program_, k, state_, manager_.textures, chipWord_, &block.stages[k], &inputs)) return FALSE;
    // PairUnits owns this word and runs just when the set of units changes, so the value is kept
    // across TexUnitEmit.
    block.stages[k].layoutFormat = layoutFormat;
    // TakeBlock will run if stages are made. Otherwise this is the place where the unit reaches
    // the shadow.
    if (!hasStages_) TexUnitAssign(&manager_.context->shadow->textures, k, block.stages[k]);
    UpdateInputs(k, inputs);
  }
  if (!hasOtherUnits_) return TRUE;
  // This has to precede AddDepths, which copies a unit's whole record, layoutFormat included.
  if (IsLaterChip(chipWord_)) PairUnits();
  uint32_t all = count;
  taken_ = 0;
  for (uint32_t k = 0; k < count; ++k) taken_ |= 1u << program_->units[k].pipe;
  AddDepths(&all);
  if (manager_.pattern && !AddPattern(&all)) return FALSE;
  block.stageCount = all;
  // Units that the last draw had beyond this one's are emptied, so that their differences are
  // reported. summary_.count is still the old number here.
  for (uint32_t k = all; k < summary_.count; ++k) UpdateInputs(k, {});
  if (summary_.count != all) summary_.stageChanges |= kSummaryCount;
  summary_.count = all;
  return TRUE;
}

uint32_t CSelection::ComparedDepths() const {
  uint32_t depths = 0;
  for (uint32_t k = 0; k < program_->unitCount; ++k) {
    const PixelTexUnit& unit = program_->units[k];
    if (unit.kind == kUnitSamples && manager_.textures[k].IsDepth() && state_.stages[unit.stage].depthCompare[0])
      depths |= 1u << k;
  }
  return depths;
}

// The third coordinate is what such a texture is compared with. Another unit hands it on.
void CSelection::AddDepths(uint32_t* count) {
  constexpr uint32_t kHandsOn = 3, kDividesAll = 7, kIsRead = 1u << 8;
  // What finds no free unit below keeps kNoPipe, and Comparison then answers with a constant
  // result.
  for (uint8_t& pipe : manager_.depthPipes) pipe = kNoPipe;
  for (uint32_t left = manager_.depths; left && *count < kStages; left &= left - 1) {
    const auto k = static_cast<uint32_t>(__builtin_ctz(left));
    const uint32_t pipe = FreePipe();
    taken_ |= 1u << pipe;
    manager_.depthPipes[k] = static_cast<uint8_t>(pipe);
    StageRecord& words = manager_.block.stages[*count];
    // The copy brings along how unit k gets its coordinates. The control word is then replaced, as
    // this unit samples nothing and passes the coordinates to its own pipe.
    words = manager_.block.stages[k];
    words.control = 1u << pipe | kIsRead | (summary_.stages[k].word.isProjected ? kDividesAll : kHandsOn) << 16 |
                    kUnitCoordinates << 19;
    StageInputs inputs = summary_.stages[k];
    inputs.texture = nullptr;
    UpdateInputs((*count)++, inputs);
  }
}

// Programs that need all units do without.
BOOL CSelection::AddPattern(uint32_t* count) {
  if (*count == kStages) return TRUE;
  CSurfaceView* texture = manager_.patterns.Get(manager_.context, manager_.pattern);
  if (!texture) return FALSE;
  StageInputs inputs;
  // The pipe isn't marked in taken_, so the pattern has to be the last unit that is added.
  PatternUnit(manager_.pattern, texture, FreePipe(), &manager_.block.stages[*count], &inputs);
  UpdateInputs((*count)++, inputs);
  return TRUE;
}

void CSelection::UpdateInputs(uint32_t k, const StageInputs& inputs) {
  // Compares before it overwrites, and adds the differences to those already collected from other
  // units. Another texture alone sets no bit.
  StageInputs& old = summary_.stages[k];
  const StageWord &a = old.word, &b = inputs.word;
  uint32_t changes = 0;
  if (a.coordinateSet != b.coordinateSet || a.coordinateIndex != b.coordinateIndex || a.wrap != b.wrap)
    changes |= kSummaryCoordinates;
  if (a.transformCount != b.transformCount || a.isProjected != b.isProjected) changes |= kSummaryTransform;
  if (a.sources != b.sources) changes |= kSummarySources;
  if (a.isCube != b.isCube || old.levelScale != inputs.levelScale) changes |= kSummaryScale;
  old = inputs;
  summary_.stageChanges |= changes;
}

// From revision 4 on the pipes work in pairs.
void CSelection::PairUnits() {
  constexpr uint32_t kBothRead = 1u << 21, kFirstAlone = 1u << 22, kBothSample = 1u << 24, kWritesDepth = 1u << 8;
  const PixelTexUnit* inPipe[kStages] = {};
  uint32_t pipesOfFirst = 0;  // of those that read the first pipe's unit
  for (uint32_t k = 0; k < program_->unitCount; ++k) inPipe[program_->units[k].pipe] = &program_->units[k];
  // A unit's bit in users is its index, while pipes may be numbered otherwise, so the bits are
  // translated here.
  for (uint32_t pipe = 0; pipe < kStages; ++pipe)
    if (inPipe[0] && inPipe[pipe] && inPipe[0]->users >> (inPipe[pipe] - program_->units) & 1)
      pipesOfFirst |= 1u << pipe;
  for (uint32_t k = 0; k < program_->unitCount; ++k) {
    const PixelTexUnit& unit = program_->units[k];
    // Pipes 0 and 1 form a pair, as do 2 and 3. For pipe 3, 3 & 2 gives 2 and 3 | 1 gives 3; for
    // pipe 1 the results are 0 and 1.
    const PixelTexUnit *first = inPipe[unit.pipe & 2], *second = inPipe[unit.pipe | 1];
    // The mask 12 stands for pipes 2 and 3: the bit is set when pipe 0 has a unit that neither of
    // them reads.
    uint32_t word = inPipe[0] && !(pipesOfFirst & 12) ? kFirstAlone : 0;
    if (first && second) {
      if (first->ReachesCombiner() && second->ReachesCombiner()) word |= kBothRead;
      if (UnitReadsTexture(first->kind) && UnitReadsTexture(second->kind)) word |= kBothSample;
    }
    if (unit.kind == kUnitDepth) word |= kWritesDepth;
    manager_.block.stages[k].layoutFormat = word;
  }
  manager_.block.flags |= 1;
  manager_.block.sampleScale = FloatWord(16);
}

// ---- Combiner stages ------------------------------------------------------------------------------------------------

constexpr CombinerHalf kIdle;

// What a signed texture gives lies between 0 and 1. Stages that take it as it is, or negated, read it otherwise; for
// all others its register is rewritten. Gives those CombinerChannels.
uint32_t CSelection::Converted(uint32_t k) const {
  const PixelTexUnit& unit = program_->units[k];
  // A texture that isn't signed has nothing left to convert, so all its channels count as done. A
  // signed one without stages of its own has none done.
  if (!manager_.textures[k].IsSigned()) return kColourChannels | kAlphaChannel;
  if (untouched_ >> k & 1) return 0;
  // The luminance stage reads the unit's own texel as signed and writes the product back, so the
  // colours are converted whether or not they are mapped.
  return unit.mapped | (unit.hasLuminance ? kColourChannels : 0);
}

PixelCombinerStage& CSelection::Insert(const CombinerHalf& colour, const CombinerHalf& alpha) {
  PixelCombinerStage& stage = manager_.stages[stageCount_++];
  stage = {colour, alpha};
  return stage;
}

void CSelection::InsertConversion(uint32_t k) {
  const PixelTexUnit& unit = program_->units[k];
  // Has to agree with Converted. If the two differed, stages would convert a channel twice or not
  // at all.
  uint32_t channels = manager_.textures[k].IsSigned() && !(untouched_ >> k & 1) ? unit.mapped : 0u;
  if (unit.hasLuminance) channels &= ~kColourChannels;  // it has done that
  if (!channels) return;
  // The register is read as signed and written back to itself. The half whose channels need
  // nothing stays idle.
  const CombinerHalf half = MakeCombinerHalf(kCombineTake, {{unit.pipe, kMapSigned}, {}, {}}, {unit.pipe, 0, false});
  Insert(channels & kColourChannels ? half : kIdle, channels & kAlphaChannel ? half : kIdle);
}

// Before others may change the texels. Alpha computes a unit's luminance while the one before gets its own.
void CSelection::InsertLuminance() {
  CombinerHalf colour = kIdle;
  bool isOpen = false;
  // With luminance for units 1 and 3, the first stage computes the luminance of unit 3 in alpha.
  // The second multiplies the colours of unit 3 and computes that of unit 1, and the third
  // multiplies unit 1. So n units take n + 1 stages, not 2n.
  for (uint32_t k = program_->unitCount; k-- > 0;) {
    const PixelTexUnit& unit = program_->units[k];
    if (!unit.hasLuminance || untouched_ >> k & 1) continue;
    const UnitTexture& source = manager_.textures[unit.sources[0]];
    // Luminance comes from the alpha of the texture with the offsets if that has any, else from
    // blue, which is signed when the texture is.
    const uint8_t component = source.HasLuminance() ? 4 : 1;
    const uint8_t mapping = source.IsSigned() && !source.HasLuminance() ? kMapSigned : kMapPlain;
    PixelCombinerStage& stage =
        Insert(colour, MakeCombinerHalf(kCombineMultiplyAdd,
                                        {{program_->units[unit.sources[0]].pipe, mapping, component},
                                         {kRegisterConstant0 + 1},
                                         {kRegisterConstant0}},
                                        {kRegisterTemporary, 1, false}));
    // Constant 0 is half the scale and constant 1 half the offset, and the result's scale code
    // doubles the sum. For a texel of 0.4, scale 1.5 and offset 0.25 the stage gives (0.4 x 0.75 +
    // 0.125) x 2 = 0.85, the same as 0.4 x 1.5 + 0.25.
    stage.constantCount = 2;
    for (uint32_t i = 0; i < 2; ++i)
      for (uint8_t& place : stage.constants[i]) place = static_cast<uint8_t>(kPlaceLuminance + 2 * unit.bumpStage + i);
    const uint8_t own = manager_.textures[k].IsSigned() ? kMapSigned : kMapPlain;
    colour = MakeCombinerHalf(kCombineMultiply, {{kRegisterTemporary, kMapPlain, 4}, {}, {unit.pipe, own}},
                              {unit.pipe, 0, program_->isFixed});
    isOpen = true;
  }
  // The unit handled last still waits for its multiplication.
  if (isOpen) Insert(colour, kIdle);
}

// The function, or 0 for depths that nobody compares. Where room is missing they pass, but for a test that wants equal
// ones.
uint32_t CSelection::Comparison(uint32_t k) const {
  if (!(manager_.depths >> k & 1)) return 0;
  const uint32_t function = state_.stages[program_->units[k].stage].depthCompare[3];
  const bool isOpen = function > D3DCMP_NEVER && function < D3DCMP_ALWAYS;
  // Functions between D3DCMP_NEVER and D3DCMP_ALWAYS need the third coordinate, so a pipe must
  // have been found for it. Without one, D3DCMP_LESSEQUAL turns into D3DCMP_ALWAYS, and
  // D3DCMP_EQUAL into D3DCMP_NEVER.
  if (isOpen && manager_.depthPipes[k] != kNoPipe && !(uncompared_ >> k & 1)) return function;
  return function == D3DCMP_NEVER || function == D3DCMP_EQUAL ? D3DCMP_NEVER : D3DCMP_ALWAYS;
}

void CSelection::InsertDepths() {
  DepthTexture textures[kStages];
  uint32_t count = 0;
  for (uint32_t k = 0; k < program_->unitCount; ++k)
    if (const PixelTexUnit& unit = program_->units[k]; unit.kind == kUnitSamples && manager_.textures[k].IsDepth())
      textures[count++] = {Comparison(k), unit.pipe, manager_.depthPipes[k]};
  // Depth textures that aren't compared are in the list too, with 0 as their function.
  AppendDepthStages({textures, count}, manager_.stages, &stageCount_);
}

bool CSelection::TakesDiffuseAlpha(uint32_t k) const {
  const CFormatRecord* record = manager_.textures[k].record;
  return program_->units[k].takesDiffuseAlpha && record && !record->traits.alpha;
}

void CSelection::InsertForUnits() {
  // Luminance has to read the texels as they arrived. After InsertConversion they would be taken
  // as signed a second time.
  InsertLuminance();
  InsertDepths();
  for (uint32_t k = 0; k < program_->unitCount; ++k) {
    const PixelTexUnit& unit = program_->units[k];
    InsertConversion(k);
    // After the conversion, which would otherwise treat the vertex's alpha like a signed texel.
    if (TakesDiffuseAlpha(k))
      Insert(kIdle, MakeCombinerHalf(kCombineTake, {{kRegisterDiffuse}, {}, {}}, {unit.pipe, 0, false}));
  }
}

void CSelection::PixelProgramBuildExtraList() {
  InsertForUnits();
  uint32_t raw[kStages] = {};  // CombinerChannels of each register that aren't what the texture says
  // Indexed by pipe, since operands name registers. For a signed texture with just alpha mapped,
  // the colour bit stays set here, so plain colour reads turn from 0 into kMapSigned and negated
  // ones from 1 into 5.
  for (uint32_t k = 0; k < program_->unitCount; ++k) raw[program_->units[k].pipe] = ~Converted(k);
  for (uint32_t k = 0; k < program_->stageCount; ++k) {
    // The mappings are changed in a copy. The program's own stages stay as built, because other
    // textures may need them otherwise. Callers that build the list again must set stageCount_ to
    // 0 first.
    PixelCombinerStage& stage = manager_.stages[stageCount_++] = program_->stages[k];
    for (CombinerHalf* half : {&stage.colour, &stage.alpha})
      for (uint32_t i = 0; i < 3; ++i)
        if (half->texels >> i & 1 && raw[half->Register(i)] & half->Channels(i, half == &stage.alpha) &&
            half->Mapping(i) <= kMapNegated)
          half->SetMapping(i, half->Mapping(i) | kMapSigned);
  }
  // Texture stages don't mention the specular colour, so it is added to the finished colour, and
  // the sum saturates.
  if (program_->isFixed && state_.flags.specular)
    Insert(MakeCombinerHalf(kCombineAdd, {{kRegisterCurrent}, {kRegisterSpecular}, {}}, {kRegisterCurrent, 0, true}),
           kIdle);
}

// Eight instructions that all count leave room for two units' stages. When more of them want some, signed texels that
// are biased, scaled or inverted are taken as they lie in their register: from 0 to 1, as those modifiers expect
// numbers to be. If that isn't enough, texels go without luminance.
BOOL CSelection::Merge() {
  if (MergeStages(manager_.stages, &stageCount_)) return TRUE;
  // Costs make the order of the attempts. If unit 0 has a mapped signed texel (1) and unit 2 has
  // luminance (5), the loops try unit 0 alone at 1, unit 2 alone at 5 and both at 6.
  constexpr uint32_t kWorst = kStages + 1;  // one without luminance is worse than all others
  uint32_t costs[kStages] = {};
  for (uint32_t k = 0; k < program_->unitCount; ++k) {
    const PixelTexUnit& unit = program_->units[k];
    if (unit.hasLuminance) costs[k] = kWorst;
    else if (manager_.textures[k].IsSigned() && unit.mapped) costs[k] = 1;
  }
  for (uint32_t least = 1; least <= kStages * kWorst; ++least) {
    for (uint32_t units = 1; units < 1u << kStages; ++units) {
      uint32_t cost = 0;
      // A unit that has nothing to give up costs 21, more than the largest sum tried, 4 x 5 = 20,
      // so no set with such a unit is tried.
      for (uint32_t k = 0; k < kStages; ++k)
        if (units >> k & 1) cost += costs[k] ? costs[k] : kStages * kWorst + 1;
      if (cost != least) continue;
      untouched_ = units;
      // A failed attempt may have joined some stages already, so each one starts from an empty
      // list.
      stageCount_ = 0;
      PixelProgramBuildExtraList();
      if (stageCount_ <= kSamplers || MergeStages(manager_.stages, &stageCount_)) return TRUE;
    }
  }
  return FALSE;
}

// Rather without a shadow than not at all.
BOOL CSelection::MergeOrLeaveDepths() {
  // Ends because each round gives up the comparison of one more unit, the one with the highest
  // index first: of units 0 and 2, left is 5 and bit_floor takes 4.
  while (!Merge()) {
    const uint32_t left = manager_.depths & ~uncompared_;
    if (!left) return FALSE;
    uncompared_ |= std::bit_floor(left);
    // With a comparison less there may be room for the conversions again, so all units get their
    // stages back before the next try.
    untouched_ = stageCount_ = 0;
    PixelProgramBuildExtraList();
    if (stageCount_ <= kSamplers) return TRUE;
  }
  return TRUE;
}

// What the stages go by, apart from the program.
uint32_t CSelection::KindsOfTextures() const {
  // The leading 2 keeps the number from being 0, which means in madeFor that nothing was made yet.
  uint32_t kinds = 2 | (program_->isFixed & state_.flags.specular);
  for (uint32_t k = 0; k < program_->unitCount; ++k) {
    const UnitTexture& texture = manager_.textures[k];
    const uint32_t depths = texture.IsDepth() ? 1 + Comparison(k) : 0;
    const bool takesAlpha = TakesDiffuseAlpha(k);
    // Seven bits for each unit, so four units and the leading two bits fit in 30. Depths take four
    // of them, with values up to 1 + D3DCMP_ALWAYS = 9. A single signed texture without other
    // traits gives 2 << 7 | 4 = 260.
    kinds = kinds << 7 | depths << 3 | uint32_t{texture.IsSigned()} << 2 | uint32_t{texture.HasLuminance()} << 1 |
            uint32_t{takesAlpha};
  }
  return kinds;
}

void CSelection::MakeStages() {
  PixelProgramBuildExtraList();
  // A lack of room is remembered as well, so later draws with the same kinds fail without another
  // search.
  program_->hasRoom = stageCount_ <= kSamplers || MergeOrLeaveDepths();
  if (!program_->hasRoom) return;
  program_->madeCount = static_cast<uint8_t>(stageCount_);
  program_->readsDiffuse = program_->readsSpecular = false;
  for (uint32_t k = 0; k < stageCount_; ++k) {
    const PixelCombinerStage& stage = program_->made[k] = manager_.stages[k];
    for (const CombinerHalf* half : {&stage.colour, &stage.alpha}) {
      for (uint32_t i = 0; i < 3; ++i) {
        // Operands that the operation leaves out still carry a register number, which mustn't make
        // the vertex supply a colour.
        if (!half->Reads(i)) continue;
        program_->readsDiffuse |= half->Register(i) == kRegisterDiffuse;
        program_->readsSpecular |= half->Register(i) == kRegisterSpecular;
      }
    }
  }
}

BOOL CSelection::PixelProgramEmitStages() {
  // To make a shader's stages takes as long as many draws.
  if (const uint32_t kinds = KindsOfTextures(); program_->madeFor != kinds) {
    MakeStages();
    // The number was computed before MakeStages could fill uncompared_. The next draw starts with
    // none given up, so it arrives at the same number.
    program_->madeFor = kinds;
  }
  if (!program_->hasRoom) return FALSE;
  TexStageBlock& block = manager_.block;
  const uint32_t before = block.samplerCount;
  block.samplerCount = program_->madeCount;
  // Stages that the last draw used beyond this one's are set to idle: after five, a program with
  // three also rewrites records 3 and 4.
  for (uint32_t k = 0; k < std::max(block.samplerCount, before); ++k) {
    SamplerRecord& record = block.samplers[k];
    const PixelCombinerStage* stage = k < block.samplerCount ? &program_->made[k] : nullptr;
    const CombinerHalf &colour = stage ? stage->colour : kIdle, &alpha = stage ? stage->alpha : kIdle;
    record.input = colour.input;
    record.output = colour.output;
    record.alphaInput = alpha.input;
    record.alphaOutput = alpha.output;
    if (stage) SetConstants(*stage, &record);
  }
  return TRUE;
}

float CSelection::Value(uint8_t place) const {
  constexpr float kFixed[] = {0,          1, 1.0f / 4, 4.0f / 1024, 5.0f / 1024, 16.0f / 1024,
                              1.0f / 1024};  // from kPlaceZero on
  if (place >= kPlaceZero) return kFixed[place - kPlaceZero];
  if (place >= kPlaceLuminance) {
    // Half of it, which the stage doubles again: scales may be larger than 1.
    const uint32_t k = place - kPlaceLuminance;
    // Scale and offset lie side by side, so k % 2 steps from one to the other: k = 5 is the offset
    // of stage 2.
    return (&state_.stages[k / 2].bump.luminanceScale)[k % 2] / 2;
  }
  if (place >= kPlaceFactor) {
    // Works like the constants: with k = 11 it is the factor of stage 2, component 3.
    const uint32_t k = place - kPlaceFactor;
    return (&state_.stages[k / 4].factor.x)[k % 4];
  }
  const uint32_t constant = place / 4;
  // Older runtimes fetch the definitions with ShaderMgrGetConstants, so here their constants come
  // from the state.
  const bool isOwn = program_->defined >> constant & 1 && manager_.context->interfaceVersion >= kFirstWithOwnConstants;
  return isOwn ? program_->definitions[constant][place % 4] : (&state_.constants[constant].x)[place % 4];
}

StageConstant PackFixed11x4(float x, float y, float z, float w) {
  // NaN becomes 0. Each word holds two numbers: w above x in the first, y above z in the second.
  auto fixed = [](float value) { return value == value ? FloatToFixed11(value) : 0; };
  return {fixed(w) << 16 | fixed(x), fixed(y) << 16 | fixed(z)};
}

void CSelection::SetConstants(const PixelCombinerStage& stage, SamplerRecord* record) const {
  // A stage with one constant leaves the words of the second as they were.
  for (uint32_t k = 0; k < stage.constantCount; ++k) {
    const uint8_t(&places)[4] = stage.constants[k];
    const StageConstant constant =
        PackFixed11x4(Value(places[0]), Value(places[1]), Value(places[2]), Value(places[3]));
    (k ? record->constant1A : record->constant0A) = constant.alphaRed;
    (k ? record->constant1B : record->constant0B) = constant.greenBlue;
  }
}

void CSelection::UpdateConstants() {
  TexStageBlock& shadow = manager_.context->shadow->textures;
  auto assign = [&](uint32_t k) { TexSamplerAssign(&shadow, k, manager_.block.samplers[k]); };
  // Changes to constants that the program doesn't read cost nothing. The texture factor is tested
  // separately, as it isn't part of constantsRead.
  const bool hasConstants = state_.dirty & kPixelAllConstants || (state_.constantsDirty & program_->constantsRead);
  if (hasConstants || state_.stagesDirty & kStageFactor) {
    for (uint32_t k = 0; k < manager_.block.samplerCount; ++k) {
      const PixelCombinerStage& stage = program_->made[k];
      if (!stage.constantCount) continue;
      SetConstants(stage, &manager_.block.samplers[k]);
      assign(k);
    }
  }
  // The direction to the eye is made from a constant and lives in the summary, not in a stage's
  // record.
  if (hasConstants && program_->eyes) UpdateFlags();
}

void CSelection::UpdateFlags() {
  StageSummaryFlags flags = {};
  const PixelTexUnit* eye = nullptr;
  flags.diffuse = program_->readsDiffuse;
  flags.specular = program_->readsSpecular;
  for (uint32_t k = 0; k < program_->unitCount; ++k) {
    const PixelTexUnit& unit = program_->units[k];
    const bool isCube = manager_.textures[k].Shape() == UnitTexture::kCube;
    if (unit.kind == kUnitReflected || unit.kind == kUnitByThreeProducts) flags.cubeByRows |= isCube;
    // Without a constant for the eye, the direction comes with the rows' coordinates.
    if (unit.kind == kUnitReflected && !unit.hasEye) flags.eyeVectorInRows |= isCube;
    if (unit.hasEye) eye = &unit;
  }
  flags.eyeVector = eye != nullptr;
  flags.allCombinerStages = manager_.block.samplerCount > 5;
  flags.controlBit21 = !IsLaterChip(chipWord_);

  const StageSummaryFlags& old = summary_.flags;
  uint32_t changes = 0;
  if (old.diffuse != flags.diffuse || old.specular != flags.specular) changes |= kSummaryColours;
  if (old.eyeVector != flags.eyeVector) changes |= kSummaryEyeVector;
  if (old.eyeVectorInRows != flags.eyeVectorInRows) changes |= kSummaryEyeVectorInRows;
  if (old.cubeByRows != flags.cubeByRows) changes |= kSummaryCubeByRows;
  if (old.allCombinerStages != flags.allCombinerStages) changes |= kSummaryAllStages;
  if (old.controlBit21 != flags.controlBit21) changes |= kSummaryControl;
  if (eye) {
    // Constant n begins at place 4n, so its x, y and z can be fetched with Value, which also
    // chooses between the shader's definition and the application's constant.
    const uint8_t first = 4 * eye->eye;
    Vec3 direction = {Value(first), Value(first + 1), Value(first + 2)};
    Vec3Normalize(&direction, direction);
    if (__builtin_memcmp(summary_.eyeVector, &direction, sizeof direction) != 0) changes |= kSummaryEyeVector;
    __builtin_memcpy(summary_.eyeVector, &direction, sizeof direction);
  }
  summary_.flags = flags;
  // Added to what is there, so that changes which were noted earlier aren't lost.
  summary_.changes |= changes;
}

// What the most frequent changes leave alone: the program, and what vertices depend on.
constexpr uint32_t kReplaced = kStageTexture | kStageAddress | kStageBorder | kStageFilter | kStageLevels;

// Other textures that are alike, or other ways to read them. FALSE: there is more to do.
BOOL ReplaceTextures(CShaderManager* manager, const D3dStateShadow& state, StageSummary* summary) {
  const CPixelProgram& program = *manager->current;
  // In linked units one texture affects how others are set up, and colour keys need more than new
  // texture words. Both go the long way through CSelection.
  if (program.isLinked || state.flags.colourKey | state.flags.colourKeyBlend) return FALSE;
  for (uint32_t k = 0; k < program.unitCount; ++k) {
    const PixelTexUnit& unit = program.units[k];
    const StageShadow& stage = state.stages[unit.stage];
    if (!stage.dirty) continue;
    UnitTexture& texture = manager->textures[k];
    CSurfaceView* view = manager->context->FindView(stage.texture.kind, stage.texture.handle);
    if (!texture.record || !view || view->location <= kViewInSystem || !view->format) return FALSE;
    if (!view->surface || view->surface->shadowPair.current || texture.Shape() == UnitTexture::kCube) return FALSE;
    const uint32_t usage = texture.record->usage;
    const SurfaceLayout& layout = view->surface->layouts[usage];
    constexpr uint32_t kWidth = 0x3FFF;
    // Set when addressing, filtering or the like changed too, so that the sampling words have to
    // be made again.
    bool isReadOtherwise = stage.dirty != kStageTexture;
    // The same record, with a layout word that differs at most in the 14 bits of the width, needs
    // no new binding: the new view and layout can simply be put in.
    if (view->format->records[usage] == texture.record &&
        !((layout.widthFormat ^ texture.layout.widthFormat) & ~kWidth)) {
      texture.view = view;
      texture.layout = layout;
    } else {
      UnitTexture other;
      // Binding is tried on a copy, so the stored texture stays for the comparison and survives a
      // refusal.
      if (!PixelTexUnitBind(program, k, view, FALSE, &other) || !AreAlike(unit, texture, other)) return FALSE;
      texture = other;
      isReadOtherwise = true;  // borders are colours of the format
    }
    TexStageBlock& shadow = manager->context->shadow->textures;
    StageRecord& words = manager->block.stages[k];
    words.SetTexture(texture.layout.placement, texture.layout.widthFormat, texture.layout.heightDepth);
    if (isReadOtherwise) {
      TexUnitSetSampling(program, k, state, texture, &words);
      TexUnitAssign(&shadow, k, words);
    } else {
      // With unchanged sampling, just the three words for address and size go to the shadow.
      shadow.stages[k].SetTexture(words.address, words.widthFormat, words.heightDepth);
    }
    // Each unit has three bits in this group, so for unit 2 the bit moves up by 6.
    shadow.dirty->groups[1] |= kStageControl << 3 * k;
    // The other inputs depend on things that AreAlike or the dirty bits have shown to be
    // unchanged.
    summary->stages[k].texture = view;
  }
  return TRUE;
}

}  // namespace

// The short way needs a last draw that may be reused, and no changes but those in kReplaced. If it
// gives up partway, the full selection runs. FALSE from that means that the draw can't be done
// with this program.
BOOL ShaderManagerSelect(CShaderManager* manager, const D3dStateShadow* state, StageSummary* summary) {
  if (state->dirty == kPixelStages && !(state->stagesDirty & ~kReplaced) && !manager->isLost &&
      ReplaceTextures(manager, *state, summary))
    return TRUE;
  return CSelection(manager, state, summary).PixelProgramUpdate();
}

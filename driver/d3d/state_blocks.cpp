/*
 * Keeps groups of render state as compact snapshots and writes them back on request. A block has a
 * key bit per state and packs the values in key order; lights lie apart in a map. Keys come from a
 * predefined set or from commands noted during a recording. A capture then sizes the memory from
 * the bits and reads the current state, and execution passes the values to the setters. The first
 * open recording also saves a snapshot, which is written back when the last one ends, so a
 * recorded block has to be captured before its recording ends.
 */
#include "driver/d3d/state_blocks.h"

#include <algorithm>
#include <bit>
#include <span>

#include "driver/d3d/contexts.h"

namespace {

// ---- Keys: a bit for each, kind by kind -----------------------------------------------------------------------------

constexpr uint32_t kMatrixSlots = 2 + kWorldMatrices + kTextureMatrices;

struct KindRow {
  uint16_t count, words;
};
// Indexed by StateKind, so the rows have to stand in the order of that enum.
constexpr KindRow kKinds[kKeyKinds] = {
    {256, 1},                                     // kKeyRenderState
    {32 * kApplicationStages, 1},                 // kKeyStageState
    {kMatrixSlots, sizeof(Mat4) / 4},             // kKeyTransform
    {kClipPlanes, sizeof(Vec4) / 4},              // kKeyClipPlane
    {1, sizeof(Material) / 4},                    // kKeyMaterial
    {1, sizeof(ContextRect) / 4},                 // kKeyViewport
    {1, 2},                                       // kKeyDepthRange
    {1, sizeof(ContextRect) / 4},                 // kKeyScissor
    {CShaderConstCache::kOfPrograms, sizeof(Vec4) / 4},  // kKeyVertexConstant
    {kPixelShaderConstants, sizeof(Vec4) / 4},    // kKeyPixelConstant
    {1, 1},                                       // kKeyDeclaration
    {1, 1},                                       // kKeyFunction
    {1, 1},                                       // kKeyPixelShader
    {1, sizeof(VertexSource) / 4},                // kKeyIndices
    {kVertexStreams, sizeof(VertexSource) / 4},   // kKeyStream
};

// Number of the kind's first key. Each kind is rounded up to whole 32-bit words: the 256 render
// states end at key 256, and a kind with a single key still takes 32. So no word is shared by two
// kinds, which ForEachKey and D3dStateCaptureInto need, as they go through the bits word by word.
constexpr uint32_t FirstKey(uint32_t kind) {
  uint32_t first = 0;
  for (uint32_t i = 0; i < kind; ++i) first += (kKinds[i].count + 31) / 32 * 32;
  return first;
}
static_assert(FirstKey(kKeyKinds) == CStateBlock::kKeys);

// Commands have two numbers for some matrices.
uint32_t MatrixSlot(uint32_t which) {
  // Both numbers of a matrix lead to one slot, and so to one key: 4 (WORLD1) gives 4 - 4 + 3 = 3,
  // and 257 gives 257 - 256 + 2 = 3. The subtractions are unsigned, so a number below the base
  // wraps to a huge one and fails the range test. An unknown number gives kMatrixSlots, which
  // AddKey turns away.
  if (which == D3DTS_VIEW || which == D3DTS_PROJECTION) return which - D3DTS_VIEW;
  if (which == D3DTRANSFORMSTATE_WORLD) return 2;
  if (which - D3DTRANSFORMSTATE_WORLD1 < 3) return which - D3DTRANSFORMSTATE_WORLD1 + 3;
  if (which - D3DTS_TEXTURE0 < kTextureMatrices) return which - D3DTS_TEXTURE0 + 2 + kWorldMatrices;
  if (which - D3DTS_WORLD < kWorldMatrices) return which - D3DTS_WORLD + 2;
  return kMatrixSlots;
}
// Goes back from slot to number. World matrices get their D3DTS_WORLD number, so slot 3 is 257
// even if the command said 4.
uint32_t TransformOfSlot(uint32_t slot) {
  if (slot < 2) return slot + D3DTS_VIEW;
  return slot < 2 + kWorldMatrices ? slot - 2 + D3DTS_WORLD : slot - 2 - kWorldMatrices + D3DTS_TEXTURE0;
}

// An index past the end of its kind is ignored; without the test it could set a bit of the next
// kind. Key 37 is bit 5 of word 1. Adding a key twice changes nothing.
void AddKey(CStateBlock* block, uint32_t kind, uint32_t index) {
  if (index >= kKinds[kind].count) return;
  const uint32_t key = FirstKey(kind) + index;
  block->keys[key / 32] |= 1u << key % 32;
}
void AddKeys(CStateBlock* block, uint32_t kind) {
  for (uint32_t i = 0; i < kKinds[kind].count; ++i) AddKey(block, kind, i);
}

// `light` is the index plus 1. Flags are only added, so a light whose data and switch are recorded
// separately ends with both. If the map can't grow, the light is left out silently;
// StateBlockBegin notices by comparing sizes.
void AddLight(CStateBlock* block, uint32_t light, BOOL data, BOOL enable) {
  CStateBlock::LightKey* key = block->lights.Find(light);
  if (!key) key = block->lights.Set(light, {});
  if (!key) return;
  key->hasData |= data;
  key->hasEnable |= enable;
}

// Calls `call` (index, words) for each key of the kind.
void ForEachKey(const CStateBlock& block, uint32_t kind, auto call) {
  // The n-th set bit of the kind owns the n-th value, so the bits have to be the ones that
  // `starts` was counted from. Before the first capture the starts are all 0, and the loop ends at
  // once.
  uint32_t* value = block.values + block.starts[kind];
  uint32_t* const end = block.values + block.starts[kind + 1];
  for (uint32_t i = 0; value != end; i += 32)
    for (uint32_t bits = block.keys[(FirstKey(kind) + i) / 32]; bits; bits &= bits - 1) {
      call(i + std::countr_zero(bits), value);
      value += kKinds[kind].words;
    }
}

// ---- Predefined sets ------------------------------------------------------------------------------------------------

enum StateSet : uint32_t { kSetAll = D3DSBT_ALL, kSetPixel = D3DSBT_PIXELSTATE, kSetVertex = D3DSBT_VERTEXSTATE };

struct StateRange { uint8_t first, last; };
constexpr StateRange kVertexStates[] = {{9, 9}, {22, 22}, {28, 29}, {34, 38}, {48, 48}, {136, 137}, {139, 143},
                                        {145, 148}, {151, 164}, {166, 167}, {170, 170}};
// Some states are in both tables, such as 9 and 36 to 38. For kSetAll their bit is just set twice.
constexpr StateRange kPixelStates[] = {{7, 10}, {14, 16}, {19, 20}, {23, 27}, {33, 33}, {36, 38}, {40, 40}, {47, 47},
                                       {52, 60}, {128, 135}, {168, 168}, {171, 171}, {174, 175}, {195, 195}};

void AddStates(CStateBlock* block, std::span<const StateRange> ranges) {
  for (const StateRange& range : ranges)
    for (uint32_t i = range.first; i <= range.last; ++i) AddKey(block, kKeyRenderState, i);
}

void AddStageStates(CStateBlock* block, auto isIn) {
  for (uint32_t stage = 0; stage < kApplicationStages; ++stage)
    for (uint32_t i = D3DTSS_COLOROP; i <= D3DTSS_RESULTARG; ++i)
      if (isIn(i)) AddKey(block, kKeyStageState, StageKey(stage, i));
}

// Chooses keys, not values; a capture has to follow. kSetAll runs through the vertex and the pixel
// part and adds transforms, viewport and the like at the end. No set has index or stream sources.
// Lights are those that exist now: one made later isn't in the block.
void StateBlockSelectSet(CStateBlock* block, CD3dRenderState* state, StateSet which) {
  const uint32_t interface = state->context->interfaceVersion;
  if (which != kSetPixel) {
    AddStates(block, kVertexStates);
    AddKeys(block, kKeyVertexConstant);
    for (const auto& light : state->vertex.lights) AddLight(block, light.key, TRUE, TRUE);
    if (interface < kInterface9) {
      AddKey(block, kKeyDeclaration, 0);
      AddKey(block, kKeyFunction, 0);
    }
  }
  if (which == kSetVertex) {
    AddStageStates(block, [](uint32_t i) { return i == D3DTSS_TEXCOORDINDEX || i == D3DTSS_TEXTURETRANSFORMFLAGS; });
    return;
  }
  AddStates(block, kPixelStates);
  // D3DTSS_ADDRESS stands for the U and V modes together, and those have keys of their own in this
  // range.
  AddStageStates(block, [](uint32_t i) { return i != D3DTSS_ADDRESS; });
  AddKeys(block, kKeyPixelConstant);
  if (which == kSetPixel || interface < kInterface9) AddKey(block, kKeyPixelShader, 0);
  if (which == kSetPixel) return;
  for (const uint32_t kind : {kKeyTransform, kKeyClipPlane, kKeyMaterial, kKeyViewport, kKeyDepthRange, kKeyScissor})
    AddKeys(block, kind);
}

// What a recording may change.
void SelectEverything(CStateBlock* block, CD3dRenderState* state) {
  for (uint32_t kind = 0; kind < kKeyKinds; ++kind) AddKeys(block, kind);
  for (const auto& light : state->vertex.lights) AddLight(block, light.key, TRUE, TRUE);
}

// Programs of the oldest interface send format and vertices with each call. And no block begins a scene.
void DropForeignKeys(CStateBlock* block, const CD3dRenderState& state) {
  // This clears bits, so it has to run before the values are counted.
  const auto drop = [block](uint32_t kind, uint32_t index) {
    const uint32_t key = FirstKey(kind) + index;
    block->keys[key / 32] &= ~(1u << key % 32);
  };
  drop(kKeyRenderState, D3DRENDERSTATE_SCENECAPTURE);
  if (state.context->interfaceVersion >= kInterface8) return;
  for (const uint32_t kind : {kKeyDeclaration, kKeyFunction, kKeyIndices, kKeyStream})
    for (uint32_t i = 0; i < kKinds[kind].count; ++i) drop(kind, i);
}

// ---- Values ---------------------------------------------------------------------------------------------------------

BOOL IsLightOn(const VertexState& vertex, uint32_t light) {
  return std::find(vertex.enabledLights, vertex.enabledLights + kMostLights, light) !=
         vertex.enabledLights + kMostLights;
}

template <class T>
void Store(uint32_t* to, const T& value) {
  static_assert(sizeof(T) % 4 == 0);
  __builtin_memcpy(to, &value, sizeof value);
}
template <class T>
T Load(const uint32_t* from) {
  T value;
  __builtin_memcpy(static_cast<void*>(&value), from, sizeof value);
  return value;
}

// Reads the current state into the block. Apart from foreign keys the choice of states stays, so
// it can be called again to refresh the values. FALSE means that memory was refused; `values` and
// `starts` are then still the old pair.
BOOL D3dStateCaptureInto(CD3dRenderState* state, CStateBlock* block) {
  DropForeignKeys(block, *state);
  uint32_t starts[kKeyKinds + 1] = {};
  for (uint32_t kind = 0; kind < kKeyKinds; ++kind) {
    // Two render states and one clip plane need 2 * 1 + 4 = 6 words: render states start at 0,
    // clip planes at 2 and the material at 6.
    starts[kind + 1] = starts[kind];
    for (uint32_t k = FirstKey(kind) / 32; k < FirstKey(kind + 1) / 32; ++k)
      starts[kind + 1] += std::popcount(block->keys[k]) * kKinds[kind].words;
  }
  // With the same total the old memory is used again, so repeating a capture needs no allocation.
  if (const uint32_t words = starts[kKeyKinds]; words != block->starts[kKeyKinds]) {
    uint32_t* values = static_cast<uint32_t*>(DevAlloc(words * 4));
    if (words && !values) return FALSE;
    DevFree(block->values);
    block->values = values;
  }
  __builtin_memcpy(block->starts, starts, sizeof starts);

  VertexState& vertex = state->vertex;
  const auto each = [block](uint32_t kind, auto call) { ForEachKey(*block, kind, call); };
  each(kKeyRenderState, [&](uint32_t i, uint32_t* to) { *to = state->values[i]; });
  // Undoes StageKey: index 75 is stage 75 / 32 = 2 and state 75 % 32 = 11.
  each(kKeyStageState, [&](uint32_t i, uint32_t* to) { *to = D3dTextureStageState(*state, i / 32, i % 32); });
  each(kKeyTransform, [&](uint32_t i, uint32_t* to) { Store(to, *D3dStoredTransform(state, TransformOfSlot(i))); });
  each(kKeyClipPlane, [&](uint32_t i, uint32_t* to) { Store(to, vertex.clipPlanes[i]); });
  each(kKeyMaterial, [&](uint32_t, uint32_t* to) { Store(to, vertex.material); });
  each(kKeyViewport, [&](uint32_t, uint32_t* to) { Store(to, state->depth.viewport); });
  each(kKeyDepthRange, [&](uint32_t, uint32_t* to) {
    Store(to, vertex.minZ);
    Store(to + 1, vertex.maxZ);
  });
  each(kKeyScissor, [&](uint32_t, uint32_t* to) { Store(to, state->depth.scissor); });
  each(kKeyVertexConstant, [&](uint32_t i, uint32_t* to) { Store(to, state->constants.shaders.values[i]); });
  each(kKeyPixelConstant, [&](uint32_t i, uint32_t* to) { Store(to, state->pixel.constants[i]); });
  each(kKeyDeclaration, [&](uint32_t, uint32_t* to) { *to = vertex.declaration; });
  each(kKeyFunction, [&](uint32_t, uint32_t* to) { *to = vertex.function; });
  each(kKeyPixelShader, [&](uint32_t, uint32_t* to) { *to = state->pixel.shader; });
  each(kKeyIndices, [&](uint32_t, uint32_t* to) { Store(to, state->streams.indices); });
  each(kKeyStream, [&](uint32_t i, uint32_t* to) { Store(to, state->streams.streams[i]); });

  for (auto& [light, key] : block->lights) {
    // Memory for the light may have been refused.
    if (const Light* data = vertex.lights.Find(light)) key.data = *data;
    else key.hasData = FALSE;
    // Taken even without hasEnable; StateBlockExecute looks at it only together with that flag.
    key.isOn = IsLightOn(vertex, light);
  }
  return TRUE;
}

void ApplyShaders(CD3dRenderState* state, const CStateBlock& block) {
  if (state->context->interfaceVersion < kInterface9) {
    // One handle is both.
    ForEachKey(block, kKeyDeclaration, [&](uint32_t, uint32_t* from) { D3dSetVertexShader(state, *from); });
  } else {
    ForEachKey(block, kKeyDeclaration, [&](uint32_t, uint32_t* from) { D3dSetVertexShaderDecl(state, *from); });
    ForEachKey(block, kKeyFunction, [&](uint32_t, uint32_t* from) { D3dSetVertexShaderFunc(state, *from); });
  }
  ForEachKey(block, kKeyPixelShader, [&](uint32_t, uint32_t* from) { D3dSetPixelShader(state, *from); });
}

void ApplyConstants(CD3dRenderState* state, const CStateBlock& block) {
  ForEachKey(block, kKeyVertexConstant, [&](uint32_t i, uint32_t* from) {
    if (ShaderConstSet(&state->constants.shaders, i, Load<Vec4>(from))) state->vertex.dirty |= kVertexConstants;
  });
  ForEachKey(block, kKeyPixelConstant, [&](uint32_t i, uint32_t* from) {
    const Vec4 value = Load<Vec4>(from);
    D3dSetPixelShaderConstants(state, i, 1, &value);
  });
}

// A source of a kind above kSourceBuffer is passed over, and the one now in force stays.
void ApplySource(const VertexSource& source, auto set) {
  // The program's memory may hold something else by now, or nothing at all.
  if (source.kind <= kSourceBuffer) set(source);
}

void StateBlockExecute(CD3dRenderState* state, CStateBlock& block) {
  CStateBlockSet* set = state->stateBlocks;
  // The old flag is put back at the end instead of FALSE, so a nested call wouldn't clear it for
  // the outer one.
  const uint32_t wasApplying = set->isApplying;
  set->isApplying = TRUE;
  const auto each = [&block](uint32_t kind, auto call) { ForEachKey(block, kind, call); };
  each(kKeyRenderState, [&](uint32_t i, uint32_t* from) { D3dSetRenderState(state, i, *from); });
  each(kKeyStageState, [&](uint32_t i, uint32_t* from) { D3dSetTextureStageState(state, i / 32, i % 32, *from); });
  each(kKeyDepthRange,
       [&](uint32_t, uint32_t* from) { D3dSetDepthRange(state, Load<float>(from), Load<float>(from + 1)); });
  each(kKeyViewport, [&](uint32_t, uint32_t* from) { D3dSetViewport(state, Load<ContextRect>(from)); });
  each(kKeyScissor, [&](uint32_t, uint32_t* from) { CtxSetRectList(state, Load<ContextRect>(from)); });
  each(kKeyMaterial, [&](uint32_t, uint32_t* from) { D3dSetMaterial(state, Load<Material>(from)); });
  // There may be no place for one light before another is switched off.
  for (const auto& [light, key] : block.lights) {
    // Data goes in before the second loop switches lights on. The map's keys are index plus 1,
    // while the setters take the index.
    if (key.hasData) D3dSetLightData(state, light - 1, key.data);
    if (key.hasEnable && !key.isOn) D3dLightEnable(state, light - 1, FALSE);
  }
  for (const auto& [light, key] : block.lights)
    if (key.hasEnable && key.isOn) D3dLightEnable(state, light - 1, TRUE);
  each(kKeyTransform,
       [&](uint32_t i, uint32_t* from) { D3dSetStoredTransform(state, TransformOfSlot(i), Load<Mat4>(from)); });
  each(kKeyClipPlane, [&](uint32_t i, uint32_t* from) { CtxSetClipPlane(state, i, Load<Vec4>(from)); });
  // A shader defines constants of its own. In interface 9 they hold, before that what was set last.
  const BOOL shadersWin = state->context->interfaceVersion >= kInterface9;
  // If a shader defines constant 0 and the block holds it too, the block's value stays before
  // interface 9, and the shader's from 9 on.
  if (!shadersWin) ApplyShaders(state, block);
  ApplyConstants(state, block);
  if (shadersWin) ApplyShaders(state, block);
  each(kKeyIndices, [&](uint32_t, uint32_t* from) {
    ApplySource(Load<VertexSource>(from), [&](const VertexSource& source) { CtxSetIndexSource(state, source); });
  });
  each(kKeyStream, [&](uint32_t i, uint32_t* from) {
    ApplySource(Load<VertexSource>(from), [&](const VertexSource& source) { CtxSetStreamSource(state, i, source); });
  });
  set->isApplying = wasApplying;
}

// ---- Recording ------------------------------------------------------------------------------------------------------

void RestoreSaved(CStateBlockSet* set) {
  CD3dRenderState* state = set->state;
  // Lights that were made meanwhile have no key, and go.
  auto& lights = state->vertex.lights;
  // Counts down because Erase shrinks the map under the loop. `light` is a copy, since the entry
  // goes away.
  for (uint32_t i = lights.Size(); i-- > 0;) {
    const uint32_t light = lights.begin()[i].key;
    if (set->saved->lights.Find(light)) continue;
    // Off first, or `enabledLights` could keep the number of a light that no longer exists.
    D3dLightEnable(state, light - 1, FALSE);
    lights.Erase(light);
  }
  StateBlockExecute(state, *set->saved);
  delete set->saved;
  set->saved = nullptr;
}

BOOL StateBlockBegin(CStateBlockSet* set, CStateBlock* block) {
  if (!set->depth) {
    CStateBlock* saved = new CStateBlock(0);
    if (!saved) return FALSE;
    SelectEverything(saved, set->state);
    // AddLight reports no failure, so fewer lights here than in the state means that memory ran
    // out. Going on would make RestoreSaved erase the missing light as if it were new.
    if (saved->lights.Size() < set->state->vertex.lights.Size() || !D3dStateCaptureInto(set->state, saved)) {
      delete saved;
      return FALSE;
    }
    set->saved = saved;
  }
  block->isRecording = TRUE;
  block->nextRecording = set->recording;
  set->recording = block;
  ++set->depth;
  return TRUE;
}

// Recordings may end in any order, so the block is looked for in the list; isRecording means that
// it is there. With A and B open, ending A leaves depth 1 and B recording, and the saved states
// come back when B ends.
void StateBlockEnd(CStateBlockSet* set, CStateBlock* block) {
  if (!block->isRecording) return;
  CStateBlock** link = &set->recording;
  while (*link != block) link = &(*link)->nextRecording;
  *link = block->nextRecording;
  block->isRecording = FALSE;
  if (!--set->depth) RestoreSaved(set);
}

// ---- Blocks ---------------------------------------------------------------------------------------------------------

CStateBlock* StateBlockFind(CStateBlockSet* set, uint32_t handle) {
  CStateBlock** found = set->blocks.Find(handle);
  return found ? *found : nullptr;
}

// A block that is still recording is ended first. That takes it out of the list, which would
// otherwise keep a dead pointer, and may restore the saved states. An unknown handle does nothing.
void StateBlockDelete(CStateBlockSet* set, uint32_t handle) {
  CStateBlock* block = StateBlockFind(set, handle);
  if (!block) return;
  StateBlockEnd(set, block);
  set->blocks.Erase(handle);
  delete block;
}

// A handle in use gets a new, empty block, and pointers to the old one are dead afterwards. On
// null the handle has no block at all.
CStateBlock* StateBlockCreate(CStateBlockSet* set, uint32_t handle) {
  StateBlockDelete(set, handle);
  CStateBlock* block = new CStateBlock(handle);
  if (block && set->blocks.Set(handle, block)) return block;
  delete block;
  return nullptr;
}

}  // namespace

// Blocks in `recording` are also in `blocks`, so deleting those is enough. Open recordings aren't
// ended, and no state is restored.
CStateBlockSet::~CStateBlockSet() {
  for (const auto& entry : blocks) delete entry.value;
  delete saved;
}

// Adds keys without values. Those are read when the recording ends, so of several changes to one
// state the last counts. Lights go by index plus 1, and 0xFFFFFFFF is passed over because it would
// wrap to 0.
void StateBlockRecordKey(CStateBlockSet* set, StateKind kind, uint32_t index) {
  for (CStateBlock* block = set->recording; block; block = block->nextRecording) {
    if (kind < kKeyKinds) AddKey(block, kind, kind == kKeyTransform ? MatrixSlot(index) : index);
    else if (index != 0xFFFFFFFF) AddLight(block, index + 1, kind == kKeyLightData, kind == kKeyLightEnable);
  }
}

BOOL D3dStateSet(CStateBlockSet* set, uint32_t operation, uint32_t handle, uint32_t type) {
  CStateBlock* block = StateBlockFind(set, handle);
  switch (operation) {
    case D3DHAL_STATESETBEGIN:
      // This may delete the block found above, so the pointer has to be replaced.
      block = StateBlockCreate(set, handle);
      if (block && StateBlockBegin(set, block)) return TRUE;
      StateBlockDelete(set, handle);
      return FALSE;
    case D3DHAL_STATESETEND: {
      if (!block || !block->isRecording) return TRUE;
      // The capture comes first: ending the last open recording restores the old states, and the
      // block would then get those instead.
      const BOOL isComplete = D3dStateCaptureInto(set->state, block);
      StateBlockEnd(set, block);
      if (!isComplete) StateBlockDelete(set, handle);
      return isComplete;
    }
    case D3DHAL_STATESETDELETE: StateBlockDelete(set, handle); return TRUE;
    case D3DHAL_STATESETEXECUTE:
      // One that is being recorded has no values yet.
      if (!block) return FALSE;
      if (!block->isRecording) StateBlockExecute(set->state, *block);
      return TRUE;
    // A block that is recording gets its values at the end, so this succeeds without a capture.
    case D3DHAL_STATESETCAPTURE: return block && (block->isRecording || D3dStateCaptureInto(set->state, block));
    case D3DHAL_STATESETCREATE:
      // Tested before StateBlockCreate, so a bad type leaves a block that already has this handle
      // alone.
      if (type < D3DSBT_ALL || type > D3DSBT_VERTEXSTATE) return FALSE;
      block = StateBlockCreate(set, handle);
      if (!block) return FALSE;
      StateBlockSelectSet(block, set->state, static_cast<StateSet>(type));
      if (D3dStateCaptureInto(set->state, block)) return TRUE;
      StateBlockDelete(set, handle);
      return FALSE;
    default: return FALSE;
  }
}

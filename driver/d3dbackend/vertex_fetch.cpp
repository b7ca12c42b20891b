// What the engine reads of each vertex: only what the state at hand needs.
#include "driver/d3dbackend/pipeline_state.h"

// Whether one of them comes with the vertex.
static bool HasOwnCoordinates(const StageWord& word) {
  // Each of the four nibbles gathers its lower three bits in its lowest one, and the top bit is
  // ignored. With sources 0x1118 the lowest nibble has none of the three, so the answer is true.
  const uint32_t others = word.sources | word.sources >> 1 | word.sources >> 2;
  return (~others & 0x1111) != 0;
}

uint32_t CPipelineState::VertexAttrNeeded() const {
  constexpr uint32_t kAlways = 1u << kSlotPosition | 1u << kSlotPointSize | 1u << kSlotFog | 0xFFu << kSlotCoordinates;
  const VertexState& in = *inputs_;
  const PipelineFeatures& features = key_.features;
  const LightInputs& sources = key_.lights;
  const uint32_t matrices = key_.blendMatrices;
  auto isSource = [&](uint32_t colour) {
    if (sources.diffuseSource == colour || sources.specularSource == colour || sources.ambientSource == colour ||
        sources.emissiveSource == colour)
      return true;
    // Of four pairs of bits.
    const uint32_t others = key_.backSources ^ colour * 0x55;
    // The XOR turns each pair that equals the colour into 0. For colour 2 and backSources 0x08,
    // 0x08 ^ 0xAA is 0xA2, whose second pair is 0, so a two-sided key needs this colour.
    return key_.features.twoSided && (~(others | others >> 1) & 0x55) != 0;
  };
  uint32_t needed = kAlways;
  if (matrices == kTweened) {
    if (features.tweenedPosition) needed |= 1u << kSlotPosition2;
    if (features.tweenedNormal) needed |= 1u << kSlotNormal2;
  } else if (matrices > kOneMatrix) {
    needed |= 1u << kSlotWeights;
  }
  if (features.indexedMatrices) needed |= 1u << kSlotIndices;
  if (features.normals) needed |= 1u << kSlotNormal;
  if (!IsLit() || isSource(1)) needed |= 1u << kSlotDiffuse;
  // Without a fog mode Direct3D takes the fog factor from the alpha of the specular colour, so fog
  // alone can make this input necessary.
  if (!IsLit() || isSource(2) || (in.fog->isOn && in.fog->mode == kFogNone)) needed |= 1u << kSlotSpecular;
  return needed;
}

void CPipelineState::VertexAttrRoute() {
  const CVertexDecl& declaration = *shaders_.Declaration();
  const StageSummary& stages = *inputs_->stages;
  uint32_t needed = 0, sets = 0;
  // The last weight may hold the numbers of the matrices.
  const bool isSplit = key_.features.indexedMatrices && !declaration.Has(kSlotIndices) &&
                       declaration.BlendWeights() >= key_.blendMatrices;
  if (!declaration.IsForShader()) {
    // Bit 24 lies above all slots and selects none. It makes a change of the splitting show in the
    // comparison below.
    needed = VertexAttrNeeded() | isSplit << kVertexSlots;
    for (uint32_t i = 0; i < stages.count && i < kMostStages; ++i) {
      const StageWord& word = stages.stages[i].word;
      // A nibble for each stage, in which 8 tells set 0 from no set at all. Stages 0 and 1 with
      // sets 0 and 2 give 0xA8.
      if (HasOwnCoordinates(word) || IsPretransformed()) sets |= (8u | word.coordinateIndex) << 4 * i;
    }
  }
  if (fetchedFrom_ == &declaration && needed == fetched_ && sets == fetchedSets_) return;
  fetchedFrom_ = &declaration;
  fetched_ = needed;
  fetchedSets_ = sets;
  setup_->dirty |= kSetupDeclaration | kSetupFetch;

  if (declaration.IsForShader()) {
    declaration.VertexDeclBuildFetch(&fetch_);
  } else {
    fetch_.Clear();
    VertexFetch weights = declaration.Slot(kSlotWeights), indices = declaration.Slot(kSlotIndices);
    // Three matrices need two weights, which leaves a third one free for the indices. Only the
    // local copies change, so the declaration keeps its slots.
    if (isSplit) declaration.SplitIndices(&weights, &indices);
    for (uint32_t i = 0; i < kSlotCoordinates; ++i) {
      const VertexFetch& slot = i == kSlotWeights ? weights : i == kSlotIndices ? indices : declaration.Slot(i);
      if (slot.isUsed && needed >> i & 1) fetch_.VertexDeclSortElement(slot);
    }
    for (uint32_t i = 0; sets >> 4 * i; ++i) {
      const uint32_t set = sets >> 4 * i & 15;
      if (!set) continue;
      VertexFetch slot = declaration.Slot(kSlotCoordinates + (set & 7));
      // The input goes by stage and not by set: a set that stages 0 and 2 share is fetched twice,
      // as inputs 7 and 9.
      slot.input = kFirstCoordinateInput + i;
      fetch_.VertexDeclSortElement(slot);
    }
  }
  // A VertexFetch has exactly 32 bits, so the count of elements is that of dwords, too. The setup
  // points into fetch_ and has no copy.
  setup_->fetchWords = reinterpret_cast<const uint32_t*>(fetch_.Words());
  setup_->elements = fetch_.Count();
}

/*
 * Carries the state of texture units and combiner stages from a caller's block into the block of a
 * shadow, and from there as packets to the 3D engine. The assigning functions compare, or follow
 * the source's own marks, copy whole groups of words and set bits in the shadow's ShadowDirty:
 * three bits per unit in groups[1], two per combiner stage in groups[2]. TexStageBlockEmit later
 * turns these marks into packets and clears them, so a word changed in a shadow without its mark
 * doesn't reach the engine by itself. The destination of an assignment needs its `dirty` pointer
 * set.
 */
#include "driver/state/texture_stages.h"

#include <iterator>
#include <utility>

#include "driver/core/settings.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/register_shadow.h"

namespace {

constexpr uint32_t kSamplerInput = 128, kSamplerOutput = 0x400400;
constexpr uint32_t kFilterPoint = 1u << 16;

// Words of a record that go to the engine together; those that are only copied along stand in `others`.
struct RecordGroup {
  uint32_t bit;
  uint16_t words, others;
};
// Each number is the place of a 32-bit word in the record, word 0 being `dirty`. Words(1, 11, 12,
// 13) gives 0x3802 and stands for control, address, widthFormat and heightDepth, so moving a field
// in StageRecord or SamplerRecord means changing these tables.
constexpr uint16_t Words(auto... words) { return static_cast<uint16_t>((0u | ... | (1u << words))); }
constexpr RecordGroup kStageGroups[] = {
    {kStageControl, Words(1, 11, 12, 13), 0},
    {kStageAddressing, Words(3, 5, 9, 10), Words(4)},
    {kStageFormat, Words(2, 6, 7, 8), 0},
};
constexpr RecordGroup kSamplerGroups[] = {
    {kSamplerInputs, Words(2, 3, 8, 9), 0},
    {kSamplerConstants, Words(4, 5, 6, 7), 0},
};

// The tables become code: textures change before many drawings.
template <uint32_t words, class Record>
[[gnu::always_inline]] inline bool Differs(const Record& a, const Record& b) {
  const auto *left = reinterpret_cast<const uint32_t*>(&a), *right = reinterpret_cast<const uint32_t*>(&b);
  return [&]<size_t... i>(std::index_sequence<i...>) {
    return ((words >> i & 1 && left[i] != right[i]) || ...);
  }(std::make_index_sequence<sizeof(Record) / 4>());
}

template <uint32_t words, class Record>
[[gnu::always_inline]] inline void Copy(Record* to, const Record& from) {
  auto* target = reinterpret_cast<uint32_t*>(to);
  const auto* source = reinterpret_cast<const uint32_t*>(&from);
  [&]<size_t... i>(std::index_sequence<i...>) {
    ((words >> i & 1 ? void(target[i] = source[i]) : void()), ...);
  }(std::make_index_sequence<sizeof(Record) / 4>());
}

// Takes over what differs, or what `named` names; gives the groups concerned.
template <const auto& groups, class Record>
uint32_t Assign(Record* to, const Record& from, uint32_t named) {
  uint32_t changed = 0;
  const auto assign = [&]<size_t i>() {
    constexpr RecordGroup group = groups[i];
    // The words in `others` aren't compared: a new levelBias alone neither marks the addressing
    // group nor gets copied.
    if (!(named & group.bit) && !Differs<group.words>(*to, from)) return;
    changed |= group.bit;
    Copy<group.words | group.others>(to, from);
  };
  [&]<size_t... i>(std::index_sequence<i...>) {
    (assign.template operator()<i>(), ...);
  }(std::make_index_sequence<std::size(groups)>());
  return changed;
}

// Takes over the groups that the source's record names.
template <const auto& groups, class Record>
uint32_t Take(Record* to, Record* from) {
  // The result keeps bits of `dirty` that belong to no group, which is why the callers mask it
  // before they shift it into the shadow's marks.
  const uint32_t named = from->dirty;
  from->dirty = 0;
  [&]<size_t... i>(std::index_sequence<i...>) {
    ((named & groups[i].bit ? Copy<groups[i].words | groups[i].others>(to, *from) : void()), ...);
  }(std::make_index_sequence<std::size(groups)>());
  return named;
}

void SamplerDefaults(SamplerRecord* sampler) {
  sampler->dirty = sampler->readsLate = 0;
  sampler->input = sampler->alphaInput = kSamplerInput;
  sampler->output = sampler->alphaOutput = kSamplerOutput;
}

// Writes at most three packets of a header and four words, the 15 words per unit that
// TexStageBlockEmit reserves.
void EmitStage(const TexStageBlock& block, uint32_t k, uint32_t groups, bool isLate, PacketWriter& out) {
  const StageRecord& stage = block.stages[k];
  // The other registers belong to the unit whose control word was written last.
  if (groups & kStageControl)
    out.Packet(UnitHeader(k, kPktUnitAddress, kPktUnitLayout, kPktUnitHeight), stage.control, stage.address,
               stage.widthFormat, stage.heightDepth);
  else
    out.Packet(UnitHeader(k), stage.control);
  if (groups & kStageAddressing)
    out.Emit<kPktUnitFilter, kPktUnitWrap, kPktUnitCoordinates, kPktUnitAuxiliary>(stage.levels, stage.wrap,
                                                                                   stage.coordinates, stage.auxiliary);
  // On chips without layoutFormat its index becomes kPktIgnore, but the value still takes its
  // place, so the packet keeps its length.
  if (groups & kStageFormat)
    out.Packet(PacketHeader(kPktUnitKey, kPktUnitKeyMask, kPktUnitBorder, isLate ? kPktUnitLayoutFormat : kPktIgnore),
               stage.key, stage.keyMask, stage.border, stage.layoutFormat);
}

// Every pipe has to belong to a unit: the first unused one takes those that are left.
void EnableStages(TexStageBlock* block, bool isLate, PacketWriter& out) {
  uint32_t count = block->stageCount;
  if (count >= kStages) return;
  uint32_t left = 15;
  // With two units in use on pipes 1 and 2 (control bits 3), 12 is left: unit 2 gets control
  // 0x1000C and unit 3 gets 0. The point filter in the filler's word is what TexRecordAssign
  // recognises it by.
  for (uint32_t k = 0; k < count; ++k) left &= ~block->stages[k].control;
  for (uint32_t k = count; k < kStages; ++k, left = 0) {
    if (left) block->stages[k].control = left | kFilterPoint;
    else block->stages[k].control = block->stages[k].layoutFormat = 0;
  }

  // Units in use have been written already.
  auto control = [count](uint32_t k) { return k < count ? uint8_t{kPktIgnore} : uint8_t(kPktUnitControl + k); };
  auto format = [count](uint32_t k) { return k < count ? kPktIgnore : kPktUnitLayoutFormat; };
  const StageRecord* stages = block->stages;
  // Earlier chips take the control words in one packet; later ones get layoutFormat beside them
  // and so need two.
  if (!isLate) {
    out.Packet(PacketHeader(control(0), control(1), control(2), control(3)), stages[0].control, stages[1].control,
               stages[2].control, stages[3].control);
    return;
  }
  for (uint32_t k = 0; k < kStages; k += 2) {
    out.Packet(PacketHeader(control(k), format(k), control(k + 1), format(k + 1)), stages[k].control,
               stages[k].layoutFormat, stages[k + 1].control, stages[k + 1].layoutFormat);
  }
}

void EmitSampler(const TexStageBlock& block, uint32_t k, uint32_t groups, CIndirectCmdBuffer* buffer) {
  const SamplerRecord& sampler = block.samplers[k];
  PacketFrame frame(buffer, 10);
  // The input word carries the hardware's name of the stage and has to come before the constants,
  // which name no stage themselves.
  frame.Emit<kPktStageInput, kPktStageAlphaInput, kPktStageOutput, kPktStageAlphaOutput>(
      sampler.input | kCombinerNames[k], sampler.alphaInput, sampler.output, sampler.alphaOutput);
  if (groups & kSamplerConstants)
    frame.Emit<kPktStageConstants, kPktStageConstants + 1, kPktStageConstants + 2, kPktStageConstants + 3>(
        sampler.constant0A, sampler.constant0B, sampler.constant1A, sampler.constant1B);
}

void EmitSamplers(TexStageBlock* block, CIndirectCmdBuffer* buffer) {
  uint32_t& dirty = block->dirty->groups[2];
  uint32_t groups = dirty & ~kCountChanged;
  for (uint32_t k = 0; k < kSamplers; ++k) {
    if (uint32_t named = groups >> 2 * k & kSamplerAll) EmitSampler(*block, k, named, buffer);
  }
  if (dirty & kCountChanged && block->assigned) {
    // Stages without work still run and have to hand on the result. A program of 3 stages has
    // stages 3 and 4 filled up, one of 7 has stages 7 to 9.
    uint32_t end = block->samplerCount > 5 ? kSamplers : 5;
    PacketFrame frame(buffer, 3 * kSamplers);
    for (uint32_t k = block->samplerCount; k < end; ++k) {
      SamplerDefaults(&block->samplers[k]);  // but for the constants, which the engine keeps
      frame.Emit<kPktStageInput, kPktStageOutput>(kSamplerInput | kCombinerNames[k], kSamplerOutput);
    }
  }
  dirty = 0;
  if (!groups || !block->repeatLate) return;
  for (uint32_t k = 0; k < kSamplers; ++k) {
    if (!block->samplers[k].readsLate) continue;
    // The constants are repeated as well if they were marked. EmitSampler looks at that one bit,
    // so the marks of later stages in the shifted word do no harm.
    EmitSampler(*block, k, groups >> 2 * k, buffer);
    break;
  }
}

}  // namespace

// Clears the block before the defaults go in, since TexStageBlockDefaults keeps the `dirty`
// pointer that it finds.
void TexStageBlockInit(TexStageBlock* block) {
  *block = {};
  TexStageBlockDefaults(block);
}

void TexStageBlockDefaults(TexStageBlock* block) {
  ShadowDirty* dirty = block->dirty;
  *block = {};
  block->dirty = dirty;
  block->sampleScale = block->scales[0] = block->scales[1] = FloatWord(32);
  for (uint32_t k = 0; k < kStages; ++k) {
    StageRecord& stage = block->stages[k];
    // One pipe per unit with the point filter, so unit 2 gets 0x10004. Filter() is 1 then, and the
    // first TexRecordAssign takes over all groups of a unit in use.
    stage.control = 1u << k | kFilterPoint;
    stage.wrap = 0xFF000000;
    stage.key = 0xFFFFFFFF;
    stage.widthFormat = 0x32020001;
    stage.heightDepth = 0x10001;
  }
  for (SamplerRecord& sampler : block->samplers) SamplerDefaults(&sampler);
}

void TexRecordAssign(TexStageBlock* destination, TexStageBlock* source) {
  uint32_t* dirty = destination->dirty->groups;
  // Has to stay ahead of the lines that copy the counts, since it needs the old ones. Going from 4
  // stages to 7 marks everything, from 7 to 9 just the count and what differs below.
  if (destination->samplerCount != source->samplerCount) {
    dirty[2] |= kCountChanged;
    // The engine runs five combiner stages or ten, in different orders.
    if ((destination->samplerCount < 6) != (source->samplerCount < 6)) dirty[2] = 0xFFFFFFFF;
  }
  // More units need no mark here: those that come into use differ in their pipes or have the
  // filter of a filler, and the loop below marks them.
  if (source->stageCount < destination->stageCount) dirty[1] |= kCountChanged;
  if (source->sampleScale != destination->sampleScale) dirty[0] |= kGroupSampleScale;
  destination->flags = source->flags;
  destination->stageCount = source->stageCount;
  destination->samplerCount = source->samplerCount;
  destination->assigned = 1;
  destination->repeatLate = source->repeatLate;
  destination->sampleScale = source->sampleScale;

  for (uint32_t k = 0; k < kStages; ++k) {
    StageRecord& to = destination->stages[k];
    StageRecord& from = source->stages[k];
    from.dirty = 0;
    // A unit that only filled up the pipes has nothing else in the engine.
    bool isNew = to.Pipes() != from.Pipes() || to.Filter() == 1;
    // Units beyond the source's count keep their old words until EnableStages turns them off or
    // makes one the filler.
    if (k < source->stageCount) dirty[1] |= Assign<kStageGroups>(&to, from, isNew ? uint32_t{kStageAll} : 0) << 3 * k;
  }
  for (uint32_t k = 0; k < kSamplers; ++k) {
    SamplerRecord& to = destination->samplers[k];
    SamplerRecord& from = source->samplers[k];
    from.dirty = 0;
    to.readsLate = from.readsLate;
    dirty[2] |= Assign<kSamplerGroups>(&to, from, 0) << 2 * k;
  }
}

// Nothing is compared, and neither the counts nor the sample scale nor readsLate go along, so the
// destination must already have them.
void TexRecordAssignMasked(TexStageBlock* destination, TexStageBlock* source) {
  uint32_t* dirty = destination->dirty->groups;
  for (uint32_t k = 0; k < kStages; ++k)
    dirty[1] |= (Take<kStageGroups>(&destination->stages[k], &source->stages[k]) & kStageAll) << 3 * k;
  for (uint32_t k = 0; k < kSamplers; ++k)
    dirty[2] |= (Take<kSamplerGroups>(&destination->samplers[k], &source->samplers[k]) & kSamplerAll) << 2 * k;
}

void TexUnitAssign(TexStageBlock* destination, uint32_t k, const StageRecord& source) {
  destination->dirty->groups[1] |= Assign<kStageGroups>(&destination->stages[k], source, 0) << 3 * k;
}

void TexSamplerAssign(TexStageBlock* destination, uint32_t k, const SamplerRecord& source) {
  destination->dirty->groups[2] |= Assign<kSamplerGroups>(&destination->samplers[k], source, 0) << 2 * k;
}

void TexStageBlockEmit(TexStageBlock* block, CIndirectCmdBuffer* buffer) {
  const CAdapter* adapter = buffer->adapter;
  uint32_t* dirty = block->dirty->groups;
  // With no unit in use, EnableStages gives all four pipes to unit 0 as filler.
  if (!SettingValue(adapter->settings, Setting::TEEnable)) block->stageCount = 0;

  if (dirty[0] & kGroupSampleScale) {
    PacketFrame(buffer, 2).Emit<kPktSampleScale>(block->sampleScale);
    dirty[0] &= ~kGroupSampleScale;
  }

  if (uint32_t marks = TexStageBlockMarks(*block)) {
    bool isLate = IsLaterChip(adapter->chipWord);
    // Three words for the sync packet, 15 for a unit at the most, and ten for the two packets that
    // EnableStages writes on later chips.
    PacketFrame frame(buffer, 3 + kStages * 15 + 10);
    frame.Emit<kPktUnitSync, kPktSpacer>(0, 0);
    for (uint32_t k = 0; k < block->stageCount; ++k) {
      if (uint32_t groups = marks >> 3 * k & kStageAll) EmitStage(*block, k, groups, isLate, frame);
    }
    EnableStages(block, isLate, frame);
    dirty[1] &= ~marks;
  }
  if (dirty[2]) EmitSamplers(block, buffer);
}

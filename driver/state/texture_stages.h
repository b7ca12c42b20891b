// Texture units and combiner stages as the 3D engine's registers hold them.
#pragma once

#include <bit>

#include "driver/ring/command_buffer.h"

struct ShadowDirty;

constexpr uint32_t FloatWord(float value) { return std::bit_cast<uint32_t>(value); }

enum StageGroup : uint32_t { kStageControl = 1, kStageAddressing = 2, kStageFormat = 4, kStageAll = 7 };

// A texture unit.
struct StageRecord {
  uint32_t dirty;         // StageGroup; counts in blocks that are assigned to a shadow
  uint32_t control;       // bits 0-3 pipes, 16-18 filter, 19-23 format
  uint32_t layoutFormat;  // packet index 0x7A, from revision 4
  uint32_t levels;        // 0x70
  uint32_t levelBias;     // goes with the addressing
  uint32_t wrap;          // 0x71
  uint32_t border;        // 0x72
  uint32_t key, keyMask;
  uint32_t coordinates;  // 0x75
  uint32_t auxiliary;    // 0x76
  uint32_t address;
  uint32_t widthFormat;
  uint32_t heightDepth;

  uint32_t Pipes() const { return control & 15; }
  uint32_t Filter() const { return control >> 16 & 7; }
  uint32_t Format() const { return control >> 19 & 31; }
  void SetTexture(uint32_t at, uint32_t columns, uint32_t rows) {
    address = at;
    widthFormat = columns;
    heightDepth = rows;
  }
  void SetFilter(uint32_t value) { control = (control & ~(7u << 16)) | value << 16; }
};
static_assert(sizeof(StageRecord) == 14 * 4);

enum SamplerGroup : uint32_t { kSamplerInputs = 1, kSamplerConstants = 2, kSamplerAll = 3 };

// A combiner stage.
struct SamplerRecord {
  uint32_t dirty;  // SamplerGroup
  uint32_t readsLate;
  uint32_t input, output;
  uint32_t constant0A, constant1A, constant0B, constant1B;
  uint32_t alphaInput, alphaOutput;
};
static_assert(sizeof(SamplerRecord) == 10 * 4);

inline constexpr uint32_t kStages = 4, kSamplers = 10;
// What the hardware calls the combiner stages, in the order in which they run.
inline constexpr uint8_t kCombinerNames[kSamplers] = {0, 2, 4, 8, 10, 1, 3, 5, 9, 11};

// A packet for texture unit k: its control word, and up to three registers that belong to the unit named last.
constexpr uint32_t UnitHeader(uint32_t k, uint8_t b = kPktPad, uint8_t c = kPktPad, uint8_t d = kPktPad) {
  return PacketHeader(static_cast<uint8_t>(kPktUnitControl + k), b, c, d);
}

struct TexStageBlock {
  ShadowDirty* dirty;  // null outside of shadows
  uint32_t flags;
  uint32_t stageCount;
  uint32_t samplerCount;
  uint32_t assigned;
  uint32_t repeatLate;  // the first combiner stage that reads late is written again behind the others
  uint32_t sampleScale;
  StageRecord stages[kStages];
  SamplerRecord samplers[kSamplers];
  uint32_t scales[2];
};

void TexStageBlockInit(TexStageBlock* block);
void TexStageBlockDefaults(TexStageBlock* block);

// Both take the source's state over into a shadow's block, and mark there what the engine has to get: what differs, or
// what the source's own records name.
void TexRecordAssign(TexStageBlock* destination, TexStageBlock* source);
void TexRecordAssignMasked(TexStageBlock* destination, TexStageBlock* source);
// The same for one unit or combiner stage, when as many of them are in use as before.
void TexUnitAssign(TexStageBlock* destination, uint32_t k, const StageRecord& source);
void TexSamplerAssign(TexStageBlock* destination, uint32_t k, const SamplerRecord& source);

void TexStageBlockEmit(TexStageBlock* block, CIndirectCmdBuffer* buffer);

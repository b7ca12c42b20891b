// The vertex side of the 3D engine's state: programs, their control words and constants.
#pragma once

#include "driver/ring/command_buffer.h"

struct CHwProgram;
struct CShaderConstCache;
struct ShadowDirty;

// Bits of ShadowDirty::groups[0].
enum BltGroup : uint32_t {
  kGroupGuardBand = 1u << 12,
  kGroupStageControl = 1u << 13,
  kGroupVertexProgram = 1u << 14,
  kGroupStagePrograms = 1u << 15,
  kGroupRaster = 1u << 16,
  kGroupModeProgram = 1u << 17,
  kGroupLightProgram = 1u << 18,
  kGroupConstants = 1u << 19,
  kGroupParameterProgram = 1u << 20,
  kGroupAllConstants = 1u << 21,
  kGroupClipControl = 1u << 22,  // that word alone
  kGroupCoordinates = 1u << 23,  // a unit gets default coordinates
};
inline constexpr uint32_t kBltGroups = 0x3FF000;
inline constexpr uint32_t kConstantGroups = kGroupConstants | kGroupAllConstants;  // these leave the programs alone

enum BltProgram : uint32_t {
  kVertexProgram,  // and two more parts
  kVertexProgram2,
  kVertexProgram3,
  kClipProgram,
  kStageProgram0,
  kStageProgram2,
  kStageProgram3,
  kStageProgram4,
  kStageProgram5,
  kStageProgram6,
  kModeProgram,
  kLightProgram,
  kParameterProgram,
  kBltPrograms
};

struct BltState {
  ShadowDirty* dirty;
  CHwProgram* programs[kBltPrograms];
  uint32_t startAddresses[kBltPrograms];  // when last loaded
  CShaderConstCache* constants;
  uint32_t pointUnits;      // 1-4: units that get default coordinates for points
  uint32_t coordinateUnit;  // 1-4: the unit whose coordinates no program writes
  uint32_t clipControl;     // bit 1: reject
  uint32_t raster;
  uint32_t depthBias;
  uint32_t guardBand[4];
  uint32_t stageControl, fogSource, coordinateFormats;
};

void BltStateEmit(BltState* block, CIndirectCmdBuffer* buffer);
// When nothing else is marked.
void BltStateEmitConstants(BltState* block, CIndirectCmdBuffer* buffer);
// The attributes that vertices get where no program writes them.
void BltStateEmitAttributes(BltState* block, CIndirectCmdBuffer* buffer);

// Programs can't be evicted while they are suspended.
void BltStateSuspendUnits(BltState* block, uint32_t on);
void BltStateSetClipReject(BltState* block, const CAdapter* adapter);

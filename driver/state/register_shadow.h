// The 3D engine's register state as one user wants it: a Direct3D context, a video pass, a blit. Users change fields
// and mark their groups; EngineStateEmit (engine_state.h) sends what the engine doesn't hold yet.
#pragma once

#include "driver/state/blit_state.h"
#include "driver/state/texture_stages.h"

class CEngineStateOwner;

// Bits of ShadowDirty::groups[0]. Groups 12 to 23 belong to BltState.
enum ShadowGroup : uint32_t {
  kNoGroups = 0,
  kGroupControl = 1u << 0,
  kGroupWriteMask = 1u << 1,
  kGroupTarget = 1u << 2,          // surface slots 0 and 2
  kGroupDepthSurface = 1u << 3,    // slot 1
  kGroupPatternSurface = 1u << 4,  // slot 3
  kGroupColours = 1u << 5,
  kGroupRectangle = 1u << 6,  // of a 2D operation; written last
  kGroupClockRatio = 1u << 7,
  kGroupStreams = 1u << 8,      // the first four
  kGroupVertexRange = 1u << 9,
  kGroupElements = 1u << 10,
  kGroupPrimitive = 1u << 11,
  kGroupFog = 1u << 24,
  kGroupFogTable = 1u << 25,
  kGroupDepthTest = 1u << 26,
  kGroupDepthRange = 1u << 27,
  kGroupSampleScale = 1u << 28,
  kGroupClip = 1u << 29,  // and the fragment words
  kGroupBlend = 1u << 30,
  kGroupStrides = 1u << 31,  // of all streams, and where the last four are
  kAllGroups = 0xFFFFFFFF,
};
// groups[1] has three bits for each texture unit, groups[2] two for each combiner stage. Bit 31: fewer units, or
// another number of combiner stages, than before.
inline constexpr uint32_t kCountChanged = 1u << 31;
inline constexpr uint32_t kAllStages = kCountChanged | 0xFFF;
inline constexpr uint32_t kAllSamplers = kCountChanged | 0xFFFFF;

// How EngineStateEmit writes a shadow.
enum EmissionKind : uint32_t { kEmitGroups, kEmitCopy, kEmitKeyedCopy, kEmitFill };

struct ShadowDirty {
  uint32_t groups[3];
  uint32_t alternateTarget;   // the rectangle's size starts the operation
  uint32_t pointCoordinates;  // default attributes for what the vertex program doesn't write
  uint32_t attributes[3];     // diffuse colour, specular colour, fog
  uint32_t formatChange;
  uint32_t kind;  // EmissionKind
};

// What of `groups[1]` the next emission writes. Units that aren't in use keep their marks until they are.
inline uint32_t TexStageBlockMarks(const TexStageBlock& block) {
  return block.dirty->groups[1] & (kCountChanged | ((1u << 3 * block.stageCount) - 1));
}

struct PixelBlock {
  ShadowDirty* dirty;
  uint32_t clipTopLeft, clipBottomRight;
  uint32_t fragmentMode;    // bits 0-1: acceleration
  uint32_t fragmentBuffer;  // bits 14-31: size
  uint32_t blend, alphaTest, blendAlphaBlue, blendGreenRed;
};

struct DepthBlock {
  ShadowDirty* dirty;
  uint32_t range[2];
  uint32_t test, stencil, writes;
};

struct FogBlock {
  ShadowDirty* dirty;
  uint32_t control;  // bit 0 on, 1 and 2 by table
  uint32_t nearCut, farCut;
  uint32_t table[64];
};

struct VertexFetchBlock {
  ShadowDirty* dirty;
  uint32_t streams[8];
  uint16_t strides[8];
  uint32_t vertexLimit, firstVertex;
  uint32_t elementCount;
  uint32_t elements[16];
  uint32_t primitive;
};

struct TargetBlock {
  ShadowDirty* dirty;
  uint32_t control;
  uint32_t writeMask;
  uint32_t sampleScale;
  uint32_t colourMask, colour;
  uint32_t destination, source, size;
  uint32_t addresses[4];  // of surface slots 0-3
  uint32_t layouts[4];
  uint32_t reserved[4];
  uint32_t clockRatio;
};

struct CHw3dShadow : DevObject {
  explicit CHw3dShadow(CEngineStateOwner* owner);  // becomes the head of the owner's list

  CEngineStateOwner* owner;
  CHw3dShadow* previous;
  CHw3dShadow* next;
  // 0: what the next emission writes. 1: everything that the shadow ever wrote. 2: what it has written since it became
  // current; of other shadows what they have lost to the current one.
  ShadowDirty dirty[3];
  PixelBlock pixels;
  DepthBlock depth;
  FogBlock fog;
  BltState programs;
  VertexFetchBlock vertices;
  TargetBlock target;
  TexStageBlock textures;
};

// Bit 0 of the flags: frees it, too.
void Hw3dShadowDelete(CHw3dShadow* shadow);

// Writes every marked group.
void Hw3dShadowEmit(CHw3dShadow* shadow, CIndirectCmdBuffer* buffer);
// Writes the short frame of a 2D operation.
void Hw3dShadowEmitShort(CHw3dShadow* shadow, CIndirectCmdBuffer* buffer);

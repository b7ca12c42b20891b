// Who has the engine: 2D drawing, or one of the users of its 3D side.
#pragma once

#include "driver/core/device_lock.h"
#include "driver/state/register_shadow.h"

// What a state needs beside its registers.
enum StateFix : uint32_t {
  kFixFirstPass = 1,
  kFixSecondPass = 2,
  kFixFormats = 4,
  kFixDepthSurface = 8,
  kFixFragments = 16,
  kFixStages = 32,
  kFixFilters = 64,
  kFixAll = 127,
};

// One for each board. Everything here runs under the device lock, and inside the hardware-access guard where the engine
// is driven.
class CEngineStateOwner : public DevObject {
 public:
  static constexpr uint32_t kPlainDrawing = 0xA;  // what SetFastClearMode sets for all but a fast-cleared surface

  CEngineStateOwner(CAdapter* adapter, CPrimaryDmaBuffer* ring, CIndirectCmdBuffer* buffer);
  ~CEngineStateOwner();
  CEngineStateOwner(const CEngineStateOwner&) = delete;
  CEngineStateOwner& operator=(const CEngineStateOwner&) = delete;

  BOOL CreateDefaults();

  CAdapter* adapter;
  CPrimaryDmaBuffer* ring;
  CIndirectCmdBuffer* buffer;
  MiniportShared* shared;
  CHw3dShadow* defaults[4] = {};  // the last one is for the way back to 2D
  CHw3dShadow* transfers = nullptr;  // for copies and fills, which set what they need each time
  uint32_t pendingSetup = 0;      // control command to send before the next state
  uint32_t setupFence = 0, setupFencePair = 0;
  CHw3dShadow* current = nullptr;  // whose state the engine holds
  CHw3dShadow* shadows = nullptr;  // list of all
  uint32_t fixes = 0;              // StateFix
  uint32_t pendingStages = 0;      // for ShadowDirty::groups[1]
  uint32_t fixesEnabled = 0;
  // Sent last, see below.
  uint32_t drawingMode = kPlainDrawing;
  uint32_t depthClearMode = 0;  // 0: none yet
  uint32_t packsDepth = 0;      // the depth surface of the current drawing is compressed
};

// Makes the shadow current and writes what the engine doesn't hold of it. `fixes`: applied in any case; `validate`
// finds those that the state needs. Of 2D operations the ring has everything then, but for the kick.
void EngineStateEmit(CEngineStateOwner* owner, CHw3dShadow* shadow, uint32_t fixes, uint32_t validate);
// TRUE: the engine holds all of the shadow except what groups[0] marks.
inline BOOL EngineStateHoldsRest(const CEngineStateOwner* owner, const CHw3dShadow* shadow) {
  const uint32_t(&groups)[3] = shadow->dirty[0].groups;
  return owner->current == shadow && owner->shared->engineMode == kEngineMode3d &&
         !(groups[2] | owner->pendingSetup | owner->pendingStages) &&
         (!groups[1] || !TexStageBlockMarks(shadow->textures));
}
// TRUE: the engine has all of it already, and EngineStateEmit would send nothing.
inline BOOL EngineStateHolds(const CEngineStateOwner* owner, const CHw3dShadow* shadow) {
  return !shadow->dirty[0].groups[0] && EngineStateHoldsRest(owner, shadow);
}
// For the current shadow: groups that go out again, and those that others have lost.
inline void EngineStateMarkDirty(CEngineStateOwner* owner, uint32_t groups, uint32_t lost) {
  if (!owner->current) return;
  owner->current->dirty[0].groups[0] |= groups;
  owner->current->dirty[2].groups[0] |= lost;
}
// Every other shadow has lost what the current one wrote.
void EngineStateLoseCurrent(CEngineStateOwner* owner);
// After the engine was started or a mode was set.
BOOL EngineStateReset(CEngineStateOwner* owner);

// Before anybody but the 3D engine touches surfaces that it may have drawn into, or uses its registers.
enum EngineUse : uint32_t { kUseBy2d = 1, kUseBy3d = 2, kUseByCpu = 3 };
void Reset3dEngineMode(CEngineStateOwner* owner, EngineUse use);

void Engine3dModeEnter(CEngineStateOwner* owner, uint32_t flag);
void EngineModeSetup(CEngineStateOwner* owner);

// ---- Depth surfaces that were cleared as a whole --------------------------------------------------------------------

// The engine remembers which of their tiles nobody has drawn on since. Only one surface at a time can be that, and
// drawing has to say whether it is the one. The mode is off from the start, and for all others who use the engine.
void SetFastClearMode(CIndirectCmdBuffer* buffer, BOOL on, BOOL compression);
// How clears treat the surface. It is sent when it changes.
void SetDepthClearMode(CIndirectCmdBuffer* buffer, BOOL force);
// All pixels of the surface in slot 1, or as many as the engine keeps books of.
void ClearDepthSurface(CIndirectCmdBuffer* buffer, uint32_t value);

// Header of a data frame that carries vertices.
constexpr uint32_t DrawCmdWord(uint32_t count, uint32_t flagsA, uint32_t vertexSize, uint32_t flagsB) {
  return ((count - 1) & 0xFFFF) | (((vertexSize - 1) & 63) + 384) << 17 | flagsA | flagsB;
}

// What 2D drawing knows of the engine; one for each board.
struct CEngine2dState : DevObject {
  explicit CEngine2dState(CAdapter* adapter) : adapter(adapter) {}

  CAdapter* adapter;
  uint32_t repeatHeader = 0xFFFFFFFF;  // the last one written
  uint32_t clockRatio = 0xFFFFFFFF;
  uint32_t glyphSource = 0xFFFFFFFF;   // what the third surface slot holds for text; others who load it forget that
};

void Switch2dState(CEngine2dState* state, CPdev* pdev);
void Invalidate2dStateAll(CEngine2dState* state);

BOOL EngineStateModuleInit(CPdev* pdev);
void EngineStateModuleCleanup(CPdev* pdev);
BOOL Engine2dStateModuleInit(CPdev* pdev);
void Engine2dStateModuleCleanup(CPdev* pdev);

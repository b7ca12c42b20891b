// Groups of states that a program keeps under a handle and sets all at once: a predefined set, or what it has set
// during a recording. After a recording all states are as they were before it.
#pragma once

#include "driver/core/containers.h"
#include "driver/d3d/render_state.h"

// What a state is, for its key.
enum StateKind : uint32_t {
  kKeyRenderState,
  kKeyStageState,  // index: StageKey
  kKeyTransform,   // as commands number them
  kKeyClipPlane,
  kKeyMaterial,
  kKeyViewport,
  kKeyDepthRange,
  kKeyScissor,
  kKeyVertexConstant,
  kKeyPixelConstant,
  kKeyDeclaration,
  kKeyFunction,
  kKeyPixelShader,
  kKeyIndices,
  kKeyStream,
  kKeyKinds,
  kKeyLightData = kKeyKinds,  // these two by the light's index
  kKeyLightEnable,
};
constexpr uint32_t StageKey(uint32_t stage, uint32_t which) { return 32 * stage + which; }

class CStateBlock : public DevObject {
 public:
  static constexpr uint32_t kKeys = 1184;  // of all kinds but lights, which programs number as they like

  struct LightKey {
    uint32_t hasData, hasEnable;
    uint32_t isOn;
    Light data;
  };

  explicit CStateBlock(uint32_t handle) : handle(handle) {}
  ~CStateBlock() { DevFree(values); }
  CStateBlock(const CStateBlock&) = delete;
  CStateBlock& operator=(const CStateBlock&) = delete;

  uint32_t handle;
  uint32_t isRecording = FALSE;
  CStateBlock* nextRecording = nullptr;
  uint32_t keys[kKeys / 32] = {};
  DevMap<uint32_t, LightKey> lights;  // by index + 1
  uint32_t* values = nullptr;  // of the keys, in their order
  uint32_t starts[kKeyKinds + 1] = {};  // of each kind's values, and their end
};

class CStateBlockSet : public DevObject {
 public:
  explicit CStateBlockSet(CD3dRenderState* state) : state(state) {}
  ~CStateBlockSet();
  CStateBlockSet(const CStateBlockSet&) = delete;
  CStateBlockSet& operator=(const CStateBlockSet&) = delete;

  CD3dRenderState* state;
  DevMap<uint32_t, CStateBlock*> blocks;  // owned
  uint32_t depth = 0;                     // recordings that haven't ended
  CStateBlock* recording = nullptr;       // list of their blocks
  CStateBlock* saved = nullptr;           // owned; everything as it was before the first of them
  uint32_t isApplying = FALSE;            // values that come from a block are in their stored form
};

// For every block that is being recorded.
void StateBlockRecordKey(CStateBlockSet* set, StateKind kind, uint32_t index);

// The operations of D3DHAL_DP2STATESET. FALSE: the program gets an error.
BOOL D3dStateSet(CStateBlockSet* set, uint32_t operation, uint32_t handle, uint32_t type);

// One way of driving a head. A configuration holds the block in which the miniport describes it, the mode that it has
// agreed on with the miniport, and the surfaces that this takes; config_types.h has the types. Everything here runs
// under the device lock.
#pragma once

#include "driver/core/notify.h"
#include "driver/display/configs/config_parameters.h"
#include "driver/display/configs/surface_plan.h"

class CBackEndScaler;
class CDisplayHead;

enum ConfigFlag : uint32_t {
  kConfigStateStored = 1u << 0,     // the miniport stores whether the type is on
  kConfigStartsItself = 1u << 1,    // through StartStop; others are programmed by the manager
  kConfigAttachLater = 1u << 2,     // a switch that waits for the next mode set leaves it attached
  kConfigFollowsOutputs = 1u << 3,  // is switched again when the head's outputs change
  kConfigPrincipal = 1u << 4,       // besides it only types that may replace it can be on
  kConfigMayReplace = 1u << 5,
  kConfigEvery = 1u << 28,
};

enum ConfigListKind : uint32_t {
  kListExclusive = 1,  // one is current
  kListAdditive = 2,
  kListSwitch = 3,
};

enum class ConfigState : uint32_t { Inactive, Active };

class CDisplayConfig : public DevObject {
 public:
  CDisplayConfig(uint32_t type, CDisplayHead* head) : head(head), type(type) {}
  virtual ~CDisplayConfig() = default;
  CDisplayConfig(const CDisplayConfig&) = delete;
  CDisplayConfig& operator=(const CDisplayConfig&) = delete;

  virtual uint32_t ConfigRotation([[maybe_unused]] uint32_t onHead) { return rotation; }
  // Takes new parameters (the record of the type) without a switch. FALSE: they have to be stored and switched on.
  virtual BOOL ApplyRequest([[maybe_unused]] const void* parameters) { return FALSE; }
  virtual BOOL SetNotifyList(CNotifyList* list) { notifyList = list; return TRUE; }
  virtual void PointerMoved([[maybe_unused]] int32_t x, [[maybe_unused]] int32_t y) {}
  virtual BOOL StartStop([[maybe_unused]] CDisplayHead* onHead, [[maybe_unused]] BOOL start) { return FALSE; }
  // Agrees on a mode with the miniport. Nothing is programmed yet.
  virtual BOOL ModeSetup([[maybe_unused]] CDisplayHead* onHead) { return TRUE; }
  // FALSE: this configuration shows its picture without the scaler.
  virtual BOOL ProgramScaler(CBackEndScaler* scaler);
  // Has the scaler show a head's desktop on the pipe; -1: a picture that fills the output.
  BOOL SetScaler(CBackEndScaler* scaler, uint32_t pipe, int32_t sourceHead);
  virtual void BeforeProgram() {}
  virtual void AfterProgram() {}
  virtual void AfterStop() {}
  // Called after the pointers were placed for the whole desktop.
  virtual void AfterViews() {}

  ConfigBlock block = {};
  OutputRecord outputs[4] = {};
  ModeRecord mode = {};
  uint32_t refresh = 0;  // kAnyRefresh after a mode request, then the rate that was chosen
  uint32_t readKey = 0;  // of `block`
  CDisplaySurfacePlan plan;
  CDisplayHead* head;
  CNotifyList* notifyList = nullptr;
  uint32_t flags = kConfigEvery;
  uint32_t kind = 0;  // ConfigListKind
  ConfigState state = ConfigState::Inactive;
  BOOL waits = FALSE;   // for the next mode set, and until then the head shows what it showed before
  BOOL leaves = FALSE;  // with the next mode set, and until then the head shows it, but nobody finds it
  uint32_t rotation = 0;
  uint32_t type;
  CDisplayConfig* previous = nullptr;  // in its list
  CDisplayConfig* next = nullptr;
};

inline constexpr uint32_t kAnyRefresh = 0xFFFFFFFF;

// ---- Exchange with the miniport. All of it happens or nothing: after a failure the configuration is as before. ------

BOOL DisplayConfigReadBlock(CDisplayConfig* config, CDisplayHead* head, uint32_t key, uint32_t layoutParameter);
// The mode set of a configuration. `pdev` may be null: then it is the head's.
BOOL DisplayConfigModeRequest(CDisplayConfig* config, CDisplayHead* head, const ModeRecord& mode, CPdev* pdev);
// The modes of the configuration's block. The caller frees them with DisplayConfigFree.
BOOL DisplayConfigQueryModes(const CDisplayConfig* config, CDisplayHead* head, ModeRecord** modes, uint32_t* count);
inline void DisplayConfigFree(void* modes) { DevFree(modes); }

enum ModeFilter : uint32_t {
  kFilterValid = 1,  // the miniport can show it, and there is memory for it
  kFilter4To3 = 2,
};
// Keeps the modes that pass at the front.
BOOL DisplayConfigFilterModes(CDisplayConfig* config, CDisplayHead* head, ModeRecord* modes, uint32_t count,
                              uint32_t* kept, uint32_t filter);

// The size of one output's part, in a mode whose picture lies over columns and rows of outputs. `isTurned`: for outputs
// that stand on their side.
inline SIZEL ModeCellSize(const ModeRecord& mode, bool isTurned = false) {
  const uint32_t width = isTurned ? mode.height : mode.width, height = isTurned ? mode.width : mode.height;
  return {static_cast<LONG>(width / (mode.columns ? mode.columns : 1)),
          static_cast<LONG>(height / (mode.rows ? mode.rows : 1))};
}

// Where a part of the desktop lies in the picture that shows it turned.
RECTL RotateRect(const RECTL& part, SIZEL desktop, uint32_t quarterTurns);

// ---- Questions ------------------------------------------------------------------------------------------------------

// FALSE when the mode selects no output.
BOOL DisplayConfigOutputRect(const CDisplayConfig* config, RECTL* rect);
void DisplayConfigOutputScale(const CDisplayConfig* config, uint32_t output, uint32_t (&factors)[2]);
// TRUE when what the head is about to change takes a new mode set.
BOOL DisplayConfigNeedsModeSet(CDisplayHead* head);
void DisplayConfigNotify(CDisplayConfig* config, uint32_t event, const RECTL* a, const RECTL* b);

uint32_t DispCfgOutputKind(const CDisplayConfig* config);
inline constexpr uint32_t kNoOutputRecord = 65535;
uint32_t DispCfgHeadIndex(const CDisplayConfig* config);  // the output record that the mode selects, or kNoOutputRecord
int32_t DispCfgHeadNumber(const CDisplayConfig* config);  // -1: neither head 0 nor head 1

// ---- The list of modes of the block that a device has asked for last ------------------------------------------------

struct ConfigModeRequest { uint32_t index; ConfigBlock block; };
struct ConfigModeReply { ModeRecord mode; uint32_t valid; };
BOOL ConfigBlockCache(CPdev* pdev, const ConfigModeRequest& request, ConfigModeReply* reply);
void ConfigBlockCacheRelease(CPdev* pdev);

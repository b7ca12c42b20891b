// Switches the configurations of a board's heads on and off. Everything here runs under the device lock.
#pragma once

#include "driver/display/configs/config_lists.h"
#include "driver/display/display_head.h"
#include "driver/display/head_events.h"

class CHeadViewSet;

class CDisplayConfigManager : public DevObject {
 public:
  ~CDisplayConfigManager();

  CDisplayHead* heads[4] = {};
  CNotifyList* notifyLists[4] = {};
  CConfigListSet* lists[4] = {};
  CHeadViewSet* views = nullptr;
  uint32_t busy = 0;  // the default modes are being switched
};

// Heads, notification lists and manager: they live as long as the board has a device.
BOOL DisplayHeadsCreate(CPdev* pdev);
void DisplayHeadsDestroy(CPdev* pdev);

// ---- Questions ------------------------------------------------------------------------------------------------------

// The configuration is null when the answer is FALSE.
BOOL DisplayCurrentConfig(CDisplayConfigManager* manager, const CDisplayHead* head, CDisplayConfig** config);
BOOL DisplayFindConfig(CDisplayConfigManager* manager, const CDisplayHead* head, uint32_t type,
                       CDisplayConfig** config);
BOOL DisplayHasConfig(CDisplayConfigManager* manager, const CDisplayHead* head, uint32_t type);
// A view that waits for its mode leaves scaler and pointers to the head's own desktop.
BOOL DisplayHasView(CDisplayConfigManager* manager, const CDisplayHead* head);
BOOL DisplayConfigIsActive(CDisplayConfigManager* manager, const CDisplayHead* head, uint32_t type);

// The other head of a pair; null when it isn't there.
CDisplayHead* DisplayPartnerHead(CDisplayConfigManager* manager, const CDisplayHead* head);

// ---- Switches -------------------------------------------------------------------------------------------------------

// Switches a type of configuration on or off for the head. TRUE also when that waits for the next mode set: the head's
// change flags then say what has to be done.
BOOL DisplaySetConfigType(CDisplayConfigManager* manager, CDisplayHead* head, BOOL enable, uint32_t type);
// New parameters for a type: they take effect at once when it is active.
BOOL DisplayApplyConfig(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type, void* parameters);
// The same, but refused parameters aren't stored: the next mode set would fail with them.
BOOL DisplayApplyOrKeep(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type, void* parameters);
BOOL DisplaySwitchConfig(CDisplayConfigManager* manager, CDisplayHead* head, BOOL enable, uint32_t type);
// Chooses the desktop for the next mode set of the device's head. The result is the choice before.
DesktopChoice DisplayChooseDesktop(CPdev* pdev, const DesktopChoice& desktop);
BOOL DisplayRefreshDefaultModes(CDisplayConfigManager* manager, CDisplayHead* head, BOOL enable);
void NotifyFollowers(CDisplayConfigManager* manager, CDisplayHead* head, int32_t x, int32_t y);
inline bool IsPointerFollowed(const CDisplayConfigManager* manager, const CDisplayHead* head) {
  const uint32_t index = head->headIndex;
  return manager->lists[index]->followsPointer || (index < 2 && manager->lists[1 - index]->followsPointer);
}
// The pointer has moved: it does so all the time, and hardly anybody follows it. Under the device lock.
// FALSE: nobody follows it.
inline BOOL DisplayHeadNotifyConfigs(CDisplayConfigManager* manager, CDisplayHead* head, int32_t x, int32_t y) {
  head->pointer = {x, y};
  if (!IsPointerFollowed(manager, head)) [[likely]] return FALSE;
  NotifyFollowers(manager, head, x, y);
  return TRUE;
}

// What follows a switch, by head.
enum SwitchAction : uint32_t {
  kActionScaler = 1,
  kActionOutputProperties = 8,
  kActionHeadViews = 32,
};
constexpr uint32_t ActionOfHead(SwitchAction action, uint32_t head) { return action << (head ? 1 : 0); }
BOOL DisplaySwitchPostActions(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t actions);
// An output's borders have changed: scaled pictures are placed anew between them.
void ScalerReconfigure(CDisplayConfigManager* manager);

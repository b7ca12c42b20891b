// Application profiles: settings that the board's utilities override for one application. Everything here runs under
// the device lock.
#pragma once

#include "driver/core/containers.h"
#include "driver/core/pdev.h"

// Each field holds a code of its own; 0 means that the setting of the board applies. Where nothing else is said, 1 is
// off and 2 is on.
struct AppProfileRecord {
  uint32_t tintamaraFullScreen = 0;
  uint32_t aaMode = 0;              // 1-5
  uint32_t teFilteringOptions = 0;  // 1-3
  uint32_t flipOnVBlank = 0;        // 1-3
  uint32_t wideSpan = 0;
  uint32_t overlay = 0;
  uint32_t alternateVendor = 0;
  uint32_t oglVersion = 0;  // 1-3
  uint32_t independentBackBuffers = 0;
  uint32_t stereo = 0;
  uint32_t stereoZ = 0;
};
static_assert(sizeof(AppProfileRecord) == 44);

// An application's name in upper case.
struct AppProfileName {
  char text[1024];
  bool operator<(const AppProfileName& other) const { return __builtin_memcmp(text, other.text, sizeof(text)) < 0; }
};

class CAppProfileStore : public DevObject {
 public:
  uint32_t currentDefault = 0;
  AppProfileRecord defaults[2] = {};  // 0 follows the settings of the board, 1 is written by the utilities
  DevMap<AppProfileName, AppProfileRecord> names;
  DevMap<uint32_t, AppProfileRecord> processes;
};

void AppProfileSetDefault(CAppProfileStore* store, uint32_t index, const AppProfileRecord* record);
void AppProfileSelectDefault(CAppProfileStore* store, uint32_t index);
const AppProfileRecord* AppProfileDefaultRecord(const CAppProfileStore* store);

// Names are compared without regard to case. An empty name and one of more than 1023 characters are never registered.
// Records that are handed out hold until the store changes; what isn't registered has the current default record.
BOOL AppProfileAddByName(CAppProfileStore* store, const char* name, const AppProfileRecord* record);
BOOL AppProfileExists(CAppProfileStore* store, const char* name);
const AppProfileRecord* AppProfileByName(CAppProfileStore* store, const char* name);
void AppProfileRemoveByName(CAppProfileStore* store, const char* name);

// Gives the process a copy of what the name has now.
void AppProfileBindProcess(CAppProfileStore* store, uint32_t processId, const char* name);
void AppProfileRemoveById(CAppProfileStore* store, uint32_t processId);
const AppProfileRecord* AppProfileById(CAppProfileStore* store, uint32_t processId);

// Which settings the utilities may offer in a profile.
inline constexpr uint32_t kAppProfileCaps = 19;
const uint32_t* AppProfileCapsTable();

struct AppProfileAccessor : DevObject {
  CAppProfileStore* store;
  const CDeviceFeatureSet* settings;
};

// The value of a setting for a process; process 0 is the calling one.
const AppProfileRecord* ProfileOf(const AppProfileAccessor* accessor, uint32_t processId);
uint32_t AppProfileTintamaraFullScreen(const AppProfileAccessor* accessor, uint32_t processId);
uint32_t AppProfileAAMode(const AppProfileAccessor* accessor, uint32_t processId);
uint32_t AppProfileTEFilteringOptions(const AppProfileAccessor* accessor, uint32_t processId);
uint32_t AppProfileFlipOnVBlank(const AppProfileAccessor* accessor, uint32_t processId);
uint32_t AppProfileWideSpan(const AppProfileAccessor* accessor, uint32_t processId);
uint32_t AppProfileOverlay(const AppProfileAccessor* accessor, uint32_t processId);
uint32_t AppProfileAlternateVendor(const AppProfileAccessor* accessor, uint32_t processId);
uint32_t AppProfileOglVersion(const AppProfileAccessor* accessor, uint32_t processId);  // the profile's code
uint32_t AppProfileIndependentBackBuffers(const AppProfileAccessor* accessor, uint32_t processId);
uint32_t AppProfileStereo(const AppProfileAccessor* accessor, uint32_t processId);
uint32_t AppProfileStereoZ(const AppProfileAccessor* accessor, uint32_t processId);

// Rewrites default record 0 from the settings of the board, after these were evaluated.
void AppProfileBuildDefault(const AppProfileAccessor* accessor);

BOOL ProfileModuleInit(CPdev* pdev);
void ProfileModuleCleanup(CPdev* pdev);

/*
 * Decides which value a setting has for an application. Records are registered under upper-case
 * names, AppProfileBindProcess copies one to a process, and the getters look it up by process id,
 * with the selected default record as fallback. Except for the version, whose code is returned as
 * it is, a getter turns the record's code into a value and reads the board's setting when the code
 * is 0. AppProfileBuildDefault goes the other way, from settings to codes. Store and accessor
 * belong to the adapter and are shared by its devices.
 */
#include "driver/core/profiles.h"

#include "driver/core/device_lock.h"
#include "driver/core/settings.h"

namespace {

// In capitals. FALSE for a name that can't be registered.
BOOL MakeName(const char* name, AppProfileName* made) {
  if (!name || !name[0]) return FALSE;
  *made = {};
  // The key was zeroed first because operator< compares all 1024 bytes. The ending zero must turn
  // up within the array: 1023 characters pass, with 1024 the loop runs out and the name is
  // refused.
  for (char& c : made->text) {
    if (!*name) return TRUE;
    c = *name >= 'a' && *name <= 'z' ? static_cast<char>(*name - 'a' + 'A') : *name;
    ++name;
  }
  return FALSE;
}

AppProfileRecord* FindByName(CAppProfileStore* store, const char* name) {
  AppProfileName key;
  return MakeName(name, &key) ? store->names.Find(key) : nullptr;
}

using ProfileField = uint32_t AppProfileRecord::*;

// Codes other than 1 and 2 read the setting at the time of the call, so a later change of it is
// seen.
uint32_t OnOrOff(const AppProfileAccessor* accessor, uint32_t processId, ProfileField field, Setting setting) {
  switch (ProfileOf(accessor, processId)->*field) {
    case 1:
      return 0;
    case 2:
      return 1;
    default:
      return SettingValue(accessor->settings, setting);
  }
}

// The code that OnOrOff turns back into the value.
uint32_t OnOrOffCode(uint32_t value) { return value <= 1 ? value + 1 : 0; }

// Looks at the low four bits only. Mode 3 gives code 2, which AppProfileAAMode turns back into 3.
// Low bits from 4 to 15 share code 5, which comes back as 4.
uint32_t AAModeCode(uint32_t mode) {
  switch (mode >> 1 & 7) {
    case 0:
      return mode & 1 ? 4 : 3;
    case 1:
      return mode & 1 ? 2 : 1;
    default:
      return 5;
  }
}

// The top byte is ignored. A combination without a code gives 0, so that the getter passes on the
// setting itself.
uint32_t FilteringCode(uint32_t options) {
  switch (options & 0xFFFFFF) {
    case 0xFFFFFF:
      return 1;
    case 0x020202:
      return 2;
    case 0x020303:
      return 3;
    default:
      return 0;
  }
}

// The inverse of AppProfileFlipOnVBlank: setting 3 has code 1, and code 1 gives 3 again.
uint32_t FlipCode(uint32_t flip) {
  switch (flip) {
    case 1:
      return 2;
    case 2:
      return 3;
    case 3:
      return 1;
    default:
      return 0;
  }
}

// Never gives 0: what is neither 0x101 nor 0x102 has code 3.
uint32_t VersionCode(uint32_t version) {
  switch (version) {
    case 0x101:
      return 1;
    case 0x102:
      return 2;
    default:
      return 3;
  }
}

}  // namespace

// A null record leaves the default as it was. The index must be 0 or 1.
void AppProfileSetDefault(CAppProfileStore* store, uint32_t index, const AppProfileRecord* record) {
  if (record) store->defaults[index] = *record;
}

void AppProfileSelectDefault(CAppProfileStore* store, uint32_t index) { store->currentDefault = index; }

const AppProfileRecord* AppProfileDefaultRecord(const CAppProfileStore* store) {
  return &store->defaults[store->currentDefault];
}

BOOL AppProfileAddByName(CAppProfileStore* store, const char* name, const AppProfileRecord* record) {
  AppProfileName key;
  return record && MakeName(name, &key) && store->names.Set(key, *record);
}

BOOL AppProfileExists(CAppProfileStore* store, const char* name) { return FindByName(store, name) != nullptr; }

const AppProfileRecord* AppProfileByName(CAppProfileStore* store, const char* name) {
  const AppProfileRecord* record = FindByName(store, name);
  return record ? record : AppProfileDefaultRecord(store);
}

void AppProfileRemoveByName(CAppProfileStore* store, const char* name) {
  AppProfileName key;
  if (MakeName(name, &key)) store->names.Erase(key);
}

// Process 0 is refused because ProfileOf takes 0 for the calling process. With an unregistered
// name the process keeps what it had.
void AppProfileBindProcess(CAppProfileStore* store, uint32_t processId, const char* name) {
  const AppProfileRecord* record = FindByName(store, name);
  if (processId && record) store->processes.Set(processId, *record);
}

void AppProfileRemoveById(CAppProfileStore* store, uint32_t processId) { store->processes.Erase(processId); }

const AppProfileRecord* AppProfileById(CAppProfileStore* store, uint32_t processId) {
  const AppProfileRecord* record = store->processes.Find(processId);
  return record ? record : AppProfileDefaultRecord(store);
}

const uint32_t* AppProfileCapsTable() {
  static constexpr uint32_t kCaps[kAppProfileCaps] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
  return kCaps;
}

// The fallback replaces whole records, not fields: where a bound record holds 0, the board's
// setting applies and not the default record's code.
const AppProfileRecord* ProfileOf(const AppProfileAccessor* accessor, uint32_t processId) {
  if (!processId) processId = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(EngGetCurrentProcessId()));
  return AppProfileById(accessor->store, processId);
}

uint32_t AppProfileTintamaraFullScreen(const AppProfileAccessor* accessor, uint32_t processId) {
  return OnOrOff(accessor, processId, &AppProfileRecord::tintamaraFullScreen, Setting::TintamaraFullScreen);
}

// Only the low four bits are replaced: code 5 turns 0x1B into 0x14.
uint32_t AppProfileAAMode(const AppProfileAccessor* accessor, uint32_t processId) {
  uint32_t mode = SettingValue(accessor->settings, Setting::AAMode);
  switch (ProfileOf(accessor, processId)->aaMode) {
    case 1:
      return (mode & ~0xDu) | 2;
    case 2:
      return (mode & ~0xCu) | 3;
    case 3:
      return mode & ~0xFu;
    case 4:
      return (mode & ~0xEu) | 1;
    case 5:
      return (mode & ~0xBu) | 4;
    default:
      return mode;
  }
}

// The top byte stays as the board has it: code 3 turns 0x01FFFFFF into 0x01020303.
uint32_t AppProfileTEFilteringOptions(const AppProfileAccessor* accessor, uint32_t processId) {
  uint32_t options = SettingValue(accessor->settings, Setting::TEFilteringOptions);
  switch (ProfileOf(accessor, processId)->teFilteringOptions) {
    case 1:
      return options | 0xFFFFFF;
    case 2:
      return (options & ~0xFDFDFDu) | 0x020202;
    case 3:
      return (options & ~0xFDFCFCu) | 0x020303;
    default:
      return options;
  }
}

uint32_t AppProfileFlipOnVBlank(const AppProfileAccessor* accessor, uint32_t processId) {
  switch (ProfileOf(accessor, processId)->flipOnVBlank) {
    case 1:
      return 3;
    case 2:
      return 1;
    case 3:
      return 2;
    default:
      return SettingValue(accessor->settings, Setting::FlipOnVBlank);
  }
}

uint32_t AppProfileWideSpan(const AppProfileAccessor* accessor, uint32_t processId) {
  return OnOrOff(accessor, processId, &AppProfileRecord::wideSpan, Setting::WideSpan);
}

uint32_t AppProfileOverlay(const AppProfileAccessor* accessor, uint32_t processId) {
  return OnOrOff(accessor, processId, &AppProfileRecord::overlay, Setting::Overlay);
}

uint32_t AppProfileAlternateVendor(const AppProfileAccessor* accessor, uint32_t processId) {
  return OnOrOff(accessor, processId, &AppProfileRecord::alternateVendor, Setting::AlternateVendor);
}

// The setting isn't consulted, so a record with 0 here yields 0.
uint32_t AppProfileOglVersion(const AppProfileAccessor* accessor, uint32_t processId) {
  return ProfileOf(accessor, processId)->oglVersion;
}

uint32_t AppProfileIndependentBackBuffers(const AppProfileAccessor* accessor, uint32_t processId) {
  return OnOrOff(accessor, processId, &AppProfileRecord::independentBackBuffers, Setting::IndependentBackBuffers);
}

uint32_t AppProfileStereo(const AppProfileAccessor* accessor, uint32_t processId) {
  return OnOrOff(accessor, processId, &AppProfileRecord::stereo, Setting::Stereo);
}

uint32_t AppProfileStereoZ(const AppProfileAccessor* accessor, uint32_t processId) {
  return OnOrOff(accessor, processId, &AppProfileRecord::stereoZ, Setting::StereoZ);
}

// independentBackBuffers, stereo and stereoZ stay 0, so under this record their getters read the
// settings directly.
void AppProfileBuildDefault(const AppProfileAccessor* accessor) {
  auto value = [accessor](Setting setting) { return SettingValue(accessor->settings, setting); };
  AppProfileRecord record = {};
  record.tintamaraFullScreen = OnOrOffCode(value(Setting::TintamaraFullScreen));
  record.aaMode = AAModeCode(value(Setting::AAMode));
  record.teFilteringOptions = FilteringCode(value(Setting::TEFilteringOptions));
  record.flipOnVBlank = FlipCode(value(Setting::FlipOnVBlank));
  record.wideSpan = OnOrOffCode(value(Setting::WideSpan));
  record.overlay = OnOrOffCode(value(Setting::Overlay));
  // Every value but 1 is recorded as off, where OnOrOffCode would give 0 for 2 and above.
  record.alternateVendor = value(Setting::AlternateVendor) == 1 ? 2 : 1;
  record.oglVersion = VersionCode(value(Setting::Version));
  AppProfileSetDefault(accessor->store, 0, &record);
}

BOOL ProfileModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  DevLockExpect(adapter);
  // TRUE for the board's first device, as the ring is still empty; later ones find both objects
  // there.
  if (IsSolePdev(pdev)) {
    adapter->profiles = new CAppProfileStore;
    // The accessor keeps the settings pointer, so adapter->settings must be in place before this
    // runs.
    adapter->profileAccessor = new AppProfileAccessor{{}, adapter->profiles, adapter->settings};
    if (!adapter->profiles || !adapter->profileAccessor) {
      // The device still counts as sole here, so the cleanup doesn't return early and frees
      // whichever of the two was allocated.
      ProfileModuleCleanup(pdev);
      return FALSE;
    }
  }
  // Runs for later devices too, so record 0 is brought up to date with each one.
  AppProfileBuildDefault(adapter->profileAccessor);
  return TRUE;
}

void ProfileModuleCleanup(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  // While the ring holds other devices, they still use both objects.
  if (!IsSolePdev(pdev)) return;
  delete adapter->profileAccessor;
  adapter->profileAccessor = nullptr;
  delete adapter->profiles;
  adapter->profiles = nullptr;
}

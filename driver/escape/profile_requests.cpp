// Control panels give applications settings of their own, and see which ones a process has.
#include "driver/core/options.h"
#include "driver/core/profiles.h"
#include "driver/escape/utility_service.h"
#include "platform/board.h"

namespace {

// Without an end it counts as a name that isn't registered.
struct Name { alignas(4) char text[sizeof(AppProfileName)]; };

uint32_t BindProcess(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t binds, processId; Name name; };
  const auto& asked = request.As<Fields>();
  CAppProfileStore* store = pdev->adapter->profiles;
  if (asked.binds) AppProfileBindProcess(store, asked.processId, asked.name.text);
  else AppProfileRemoveById(store, asked.processId);
  reply->words[0] = 1;
  return kServed;
}

uint32_t Capabilities(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  struct Answer { uint32_t bytes, flags[kAppProfileCaps]; };
  auto& answer = reply->As<Answer>();
  answer.bytes = sizeof answer.flags;
  MemCopyBytes(answer.flags, AppProfileCapsTable(), sizeof answer.flags);
  if (!pdev->shared->secondMemorySize) answer.flags[1] = answer.flags[2] = 0;
  if (!(pdev->shared->boardFeatures & kFeatureStereo)) answer.flags[17] = answer.flags[18] = 0;
  return kServed;
}

uint32_t ReadProfile(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Answer { uint32_t isThere; AppProfileRecord record; };
  const char* name = request.As<Name>().text;
  CAppProfileStore* store = pdev->adapter->profiles;
  if (!name[0]) reply->As<Answer>() = {1, *AppProfileDefaultRecord(store)};
  else if (AppProfileExists(store, name)) reply->As<Answer>() = {1, *AppProfileByName(store, name)};
  return kServed;
}

uint32_t WriteProfile(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { Name name; AppProfileRecord record; };
  const auto& asked = request.As<Fields>();
  CAppProfileStore* store = pdev->adapter->profiles;
  if (asked.name.text[0]) {
    reply->words[0] = AppProfileAddByName(store, asked.name.text, &asked.record);
    return kServed;
  }
  AppProfileSetDefault(store, 1, &asked.record);
  AppProfileSelectDefault(store, 1);
  reply->words[0] = 1;
  return kServed;
}

uint32_t RemoveProfile(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const char* name = request.As<Name>().text;
  if (name[0]) AppProfileRemoveByName(pdev->adapter->profiles, name);
  else AppProfileSelectDefault(pdev->adapter->profiles, 0);
  reply->words[0] = 1;
  return kServed;
}

uint32_t SettingsOfProcess(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  constexpr uint32_t kSmoothMask = 15, kSmooth = 3, kTooSmallForOverlays = 0x4000000;
  const AppProfileAccessor* accessor = pdev->adapter->profileAccessor;
  const uint32_t process = request.fields[0];
  const uint64_t memory = uint64_t{pdev->shared->localMemorySize} + pdev->shared->secondMemorySize;
  const uint32_t answer[] = {
      1,
      (AppProfileAAMode(accessor, process) & kSmoothMask) == kSmooth,
      memory > kTooSmallForOverlays ? AppProfileOverlay(accessor, 0) : 0,
      AppProfileAlternateVendor(accessor, process),
      AppProfileOglVersion(accessor, process),
      AppProfileIndependentBackBuffers(accessor, process),
      AppProfileFlipOnVBlank(accessor, process),
      AppProfileStereo(accessor, process),
  };
  MemCopyBytes(reply->words, answer, sizeof answer);
  return kServed;
}

}  // namespace

uint32_t UtilEscProfiles(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kSetProcessProfile, BindProcess},
      {kAskProfileCapabilities, Capabilities},
      {kAskProfile, ReadProfile},
      {kSetProfile, WriteProfile},
      {kRemoveProfile, RemoveProfile},
      {kAskProcessSettings, SettingsOfProcess},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

// Of the store, so a disabled device can tell, too.
uint32_t UtilEscOptionQuery(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  if (request.code != kAskDebugOption) return kNotServed;
  reply->words[0] = (*pdev->adapter->configTable)[Option::Debug]->ConfigOptionRead(pdev);
  return kServed;
}

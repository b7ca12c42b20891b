// Requests of the board's utilities: a function code whose upper half names the group that serves it, and its fields.
#pragma once

#include "driver/core/pdev.h"
#include "platform/utility.h"

struct UtilityRequest : UtilityHeader {
  uint32_t fields[kServiceBytes / 4 - 3];

  // The fields as one code has them.
  template <class T>
  const T& As() const {
    static_assert(sizeof(T) <= sizeof fields && alignof(T) == 4);
    return reinterpret_cast<const T&>(fields);
  }
};
// Zeros, until somebody fills it in.
struct UtilityReply {
  uint32_t words[kServiceBytes / 4];

  template <class T>
  T& As() {
    static_assert(sizeof(T) <= sizeof words && alignof(T) <= 4);
    return reinterpret_cast<T&>(words);
  }
};
static_assert(sizeof(UtilityRequest) == kServiceBytes && sizeof(UtilityReply) == kServiceBytes);

// What a device keeps for utilities.
class CClientEvent;
struct ServiceBlocks : DevObject {
  UtilityRequest request = {};  // zeros again after each use
  UtilityReply reply;
};
struct UtilityState : DevObject {
  ~UtilityState();

  CClientEvent* events = nullptr;  // that they have lent
  ServiceBlocks* idle = nullptr;   // for the next request. One inside another finds none, and makes its own
};
// The device ends.
void UtilitiesLeave(CPdev* pdev);

// Serves a request that came by an escape, or from the driver itself. Under the device lock.
uint32_t EscapePacketDispatch(CPdev* pdev, uint32_t inputBytes, const void* input, uint32_t outputBytes, void* output);

// The same by the escape for ramps of 1024 entries, which serves nothing but requests about screens.
uint32_t EscapePacketDispatchLarge(CPdev* pdev, uint32_t inputBytes, const void* input, uint32_t outputBytes,
                                   void* output);

// ---- Groups ---------------------------------------------------------------------------------------------------------

struct UtilityHandler {
  uint32_t code;
  uint32_t (*serve)(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
  uint32_t replyBytes = kServiceBytes;  // that it looks at or writes, at most
};
// Requests are refused while it isn't.
BOOL IsReadyForUtilities(const CPdev* pdev);
// Finds the handler of the request. On a disabled device it isn't called, and the reply stays empty.
uint32_t ServeUtilityRequest(const UtilityHandler* handlers, uint32_t count, CPdev* pdev, const UtilityRequest& request,
                             UtilityReply* reply);
template <uint32_t count>
uint32_t ServeUtilityRequest(const UtilityHandler (&handlers)[count], CPdev* pdev, const UtilityRequest& request,
                             UtilityReply* reply) {
  return ServeUtilityRequest(handlers, count, pdev, request, reply);
}

uint32_t UtilEscIdentity(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscNotify(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscDisplay(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscConfigBuild(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscBoardSettings(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscProfiles(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscClientEvent(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscOptionQuery(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscHeadState(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscMiniport(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscGroup3000(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscMirrorOutput(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscColorAdjust(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscScreenState(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscOutputInfo(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscOutputProps(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t UtilEscOutputTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);

uint32_t BoardMemoryKind(const MiniportShared& shared);

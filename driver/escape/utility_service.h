// Requests of the board's utilities: a function code whose upper half names the group that serves it, and its fields.
#pragma once

#include "driver/core/pdev.h"

inline constexpr uint32_t kServiceBytes = 2148;

struct UtilityRequest {
  uint32_t code;
  uint32_t inputBytes;   // that the caller supplies, this header included
  uint32_t outputBytes;  // that it accepts
  uint32_t fields[kServiceBytes / 4 - 3];
};
struct UtilityReply { uint32_t words[kServiceBytes / 4]; };
static_assert(sizeof(UtilityRequest) == kServiceBytes && sizeof(UtilityReply) == kServiceBytes);

enum UtilityResult : uint32_t {
  kNotServed = 0,
  kServed = 1,             // the reply goes to the caller
  kRequestFailed = 0xFFFFFFFF,
};

// Serves a request that came by an escape, or from the driver itself. Under the device lock.
uint32_t EscapePacketDispatch(CPdev* pdev, uint32_t inputBytes, const void* input, uint32_t outputBytes, void* output);

uint32_t UtilEscDisplay(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);

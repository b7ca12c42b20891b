/*
 * Carries a utility's packet to its handler and the reply back. The packet is copied into the
 * device's own blocks, the upper half of its code picks the group, and the group's table picks the
 * handler by the whole code. The device lock must be held throughout, as the blocks are kept on
 * the device between requests.
 */
#include "driver/escape/utility_service.h"

#include <algorithm>

#include "driver/core/device_lock.h"

namespace {

uint32_t Dispatch(uint32_t group, CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  if (request.code >> 16 != group) return kNotServed;  // the caller's sizes left the code out of the copy
  // Code 0x70000001, for one, goes to group 0x7000.
  switch (group) {
    case 0: return UtilEscIdentity(pdev, request, reply);
    case 1: return UtilEscNotify(pdev, request, reply);
    case 4: return UtilEscDisplay(pdev, request, reply);
    case 5: return UtilEscColorAdjust(pdev, request, reply);
    case 6: return UtilEscOutputInfo(pdev, request, reply);
    case 7: return UtilEscProfiles(pdev, request, reply);
    case 8: return UtilEscScreenState(pdev, request, reply);
    case 0x1000: return UtilEscConfigBuild(pdev, request, reply);
    case 0x2000: return UtilEscBoardSettings(pdev, request, reply);
    case 0x3000: return UtilEscGroup3000(pdev, request, reply);
    case 0x4000: return UtilEscHeadState(pdev, request, reply);
    case 0x6000: return UtilEscOutputProps(pdev, request, reply);
    case 0x7000: return UtilEscOutputTiming(pdev, request, reply);
    case 0x8000: return UtilEscMiniport(pdev, request, reply);
    case 0x9000: return UtilEscClientEvent(pdev, request, reply);
    case 0xA000: return UtilEscOptionQuery(pdev, request, reply);
    case 0xB000: return UtilEscMirrorOutput(pdev, request, reply);
    default: return kNotServed;
  }
}

uint32_t UtilReplyZero(CPdev*, const UtilityRequest&, UtilityReply*) { return kServed; }

}  // namespace

uint32_t EscapePacketDispatch(CPdev* pdev, uint32_t inputBytes, const void* input, uint32_t outputBytes, void* output) {
  if (!pdev || !input || !output || inputBytes < sizeof(UtilityHeader)) return kNotServed;
  DevLockExpect(pdev->adapter);
  if (!pdev->utilities) pdev->utilities = new UtilityState;
  UtilityState* state = pdev->utilities;
  if (!state) return kNotServed;
  ServiceBlocks* blocks = state->idle ? state->idle : new ServiceBlocks;
  if (!blocks) return kNotServed;
  // Taken off the state while in use, so that a nested request can't overwrite these blocks.
  state->idle = nullptr;

  UtilityHeader header;
  MemCopyBytes(&header, input, sizeof header);
  // The smallest of three sizes wins: a header that claims 100 bytes in a buffer of 60 gets 60
  // copied. Fields beyond that read as zeros.
  const uint32_t asked = std::min({header.inputBytes, kServiceBytes, inputBytes});
  const uint32_t accepted = std::min({header.outputBytes, kServiceBytes, outputBytes});
  MemCopyBytes(&blocks->request, input, asked);
  MemFill(&blocks->reply, 0, accepted);
  const uint32_t result = Dispatch(header.code >> 16, pdev, blocks->request, &blocks->reply);
  if (result == kServed) MemCopyBytes(output, &blocks->reply, accepted);
  // Restores the zeros that the next, perhaps shorter, request relies on.
  MemFill(&blocks->request, 0, asked);
  // A nested request ends first and may have left its blocks here. One set is kept, so this one
  // goes.
  if (state->idle) delete blocks;
  else state->idle = blocks;
  return result;
}

void UtilitiesLeave(CPdev* pdev) {
  delete pdev->utilities;
  pdev->utilities = nullptr;
}

BOOL IsReadyForUtilities(const CPdev* pdev) {
  return pdev->shared && pdev->displayHead && pdev->notifyList && pdev->displayConfigs;
}

uint32_t ServeUtilityRequest(const UtilityHandler* handlers, uint32_t count, CPdev* pdev, const UtilityRequest& request,
                             UtilityReply* reply) {
  for (uint32_t i = 0; i < count; ++i) {
    if (handlers[i].code != request.code) continue;
    // Tested after the code matches, so unknown codes get kNotServed whatever the device's state.
    if (!IsReadyForUtilities(pdev)) return kRequestFailed;
    if (!pdev->enabled) return kServed;
    MemFill(reply, 0, handlers[i].replyBytes);
    return handlers[i].serve(pdev, request, reply);
  }
  // These codes pass through the same checks by way of a table of one, and are answered with
  // zeros.
  for (uint32_t code : kOtherBoardsCodes) {
    const UtilityHandler none[] = {{code, UtilReplyZero}};
    if (code == request.code) return ServeUtilityRequest(none, pdev, request, reply);
  }
  return kNotServed;
}

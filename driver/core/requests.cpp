#include "driver/core/requests.h"

namespace {

// What comes back first from a request of a few words; 0 when it fails.
template <uint32_t replyWords, uint32_t words>
uint32_t AskWord(CPdev* pdev, const SizedRequest& request, const uint32_t (&input)[words]) {
  uint32_t reply[replyWords] = {};
  return MiniportRequest(pdev->miniport, request, input, reply) ? reply[0] : 0;
}

}  // namespace

uint32_t MiniportGetParam(CPdev* pdev, uint32_t id) { return AskWord<2>(pdev, kRequestGetParam, {id, 0}); }

uint32_t MiniportGetHeadParam(CPdev* pdev, uint32_t id, uint32_t headIndex) {
  return AskWord<2>(pdev, kRequestGetParam, {id, headIndex});
}

BOOL MiniportReadParam(CPdev* pdev, uint32_t id, uint32_t headIndex, uint32_t* value) {
  const ReadParameterRequest request = {id, headIndex};
  ParameterReply reply = {};
  if (!MiniportRequest(pdev->miniport, kRequestGetParam, &request, &reply)) return FALSE;
  *value = reply.value;
  return TRUE;
}

uint32_t MiniportSetParam(CPdev* pdev, uint32_t id, uint32_t value) {
  return AskWord<1>(pdev, kRequestSetParam, {id, value});
}

uint32_t MiniportSetHeadParam(CPdev* pdev, uint32_t id, uint32_t headIndex, uint32_t value) {
  return AskWord<1>(pdev, kRequestSetHeadParam, {id, headIndex, value});
}

uint32_t MiniportGetParamEx(CPdev* pdev, uint32_t id) { return AskWord<2>(pdev, kRequestGetParamEx, {id}); }

void* MiniportAllocMemory(CPdev* pdev, uint32_t bytes) {
  return reinterpret_cast<void*>(AskWord<1>(pdev, kRequestAllocMemory, {bytes}));
}

BOOL MiniportFreeMemory(CPdev* pdev, void* memory) {
  return MiniportRequest(pdev->miniport, kRequestFreeMemory, &memory, nullptr);
}

BOOL MiniportModeOverride(HANDLE miniport, ModeOverrideBlock* block) {
  ModeOverrideBlock reply = {};
  if (!MiniportRequest(miniport, kRequestModeOverride, block, &reply)) return FALSE;
  block->width = reply.width;
  block->height = reply.height;
  block->refresh = reply.refresh;
  return TRUE;
}

// Typed requests to the miniport.
#pragma once

#include "driver/core/pdev.h"

// A standard request or a BoardRequest. The compiler looks up its sizes, and refuses one without.
struct SizedRequest {
  uint32_t code, inputBytes = kAnySize, outputBytes = kAnySize;

  consteval SizedRequest(uint32_t request) : code(request) {
    for (const RequestShape& shape : kRequestShapes)
      if (shape.code == request) inputBytes = shape.inputBytes, outputBytes = shape.outputBytes;
    if (inputBytes == kAnySize || outputBytes == kAnySize) __builtin_unreachable();
  }
};

// TRUE when the request succeeds. The buffers have the sizes of kRequestShapes.
inline BOOL MiniportRequest(HANDLE miniport, const SizedRequest& request, const void* input, void* output) {
  DWORD returned;
  return EngDeviceIoControl(miniport, request.code, const_cast<void*>(input), request.inputBytes, output,
                            request.outputBytes, &returned) == 0;
}

// Requests that go out on the device's own handle or on a head's (HeadHandleForIndex).
#define MINIPORT_REQUEST(name, request)                                          \
  inline BOOL name(const HANDLE* miniport, const void* input, void* output) {    \
    return miniport && MiniportRequest(*miniport, request, input, output);       \
  }
MINIPORT_REQUEST(MiniportApplyConfig, kRequestApplyConfig)
MINIPORT_REQUEST(MiniportApplyConfigEx, kRequestApplyConfigEx)
MINIPORT_REQUEST(MiniportRequest232008, kRequestConfigModeInForce)
MINIPORT_REQUEST(MiniportWriteConfigA, kRequestWriteConfigA)
MINIPORT_REQUEST(MiniportWriteConfigB, kRequestWriteConfigB)
MINIPORT_REQUEST(MiniportRequest232014, kRequestCustomTimingQuery)
MINIPORT_REQUEST(MiniportRequest232018, kRequestCustomTimingApply)
MINIPORT_REQUEST(MiniportRequest23201C, kRequestCustomTimingBuild)
MINIPORT_REQUEST(MiniportRequest232020, kRequestCustomTimingCheck)
MINIPORT_REQUEST(MiniportValidateConfig, kRequestValidateConfig)
MINIPORT_REQUEST(MiniportRequest232028, kRequestConfigKeyQuery)
MINIPORT_REQUEST(MiniportQueryConfig, kRequestQueryConfig)
MINIPORT_REQUEST(MiniportRequest232030, kRequestStoredTypeRead)
MINIPORT_REQUEST(MiniportRequest232034, kRequestStoredTypeWrite)
MINIPORT_REQUEST(MiniportResolveConfigMode, kRequestResolveConfigMode)
MINIPORT_REQUEST(MiniportRequest232080, kRequestUtilityTable)
MINIPORT_REQUEST(MiniportHeadInfo, kRequestHeadInfo)
MINIPORT_REQUEST(MiniportGetOutputFlags, kRequestOutputFlags)
MINIPORT_REQUEST(MiniportGetOutputBlock, kRequestGetOutputBlock)
MINIPORT_REQUEST(MiniportSetOutputBlock, kRequestSetOutputBlock)
MINIPORT_REQUEST(MiniportGetOutputDword, kRequestGetOutputDword)
MINIPORT_REQUEST(MiniportGetHeadDword, kRequestGetHeadDword)
MINIPORT_REQUEST(MiniportRequest2320A0, kRequestPreferredTiming)
MINIPORT_REQUEST(MiniportRequest2320A4, kRequest2320A4)
MINIPORT_REQUEST(MiniportQueryInfo, kRequestQueryInfo)
MINIPORT_REQUEST(MiniportRequest2320AC, kRequest2320AC)
MINIPORT_REQUEST(MiniportRequest2320B0, kRequest2320B0)
MINIPORT_REQUEST(MiniportSetColorAdjust, kRequestSetColorAdjust)
MINIPORT_REQUEST(MiniportGetColorAdjust, kRequestGetColorAdjust)
MINIPORT_REQUEST(MiniportRequest2320BC, kRequestMonitorData)
MINIPORT_REQUEST(MiniportRequest2320D0, kRequestTimingRanges)
MINIPORT_REQUEST(MiniportRequest2320D8, kRequestPreferredMode)
MINIPORT_REQUEST(MiniportRequest2320DC, kRequestSetPreferredMode)
MINIPORT_REQUEST(MiniportReadModeList, kRequestReadModeList)
MINIPORT_REQUEST(MiniportWriteValue, kRequestWriteValue)
MINIPORT_REQUEST(MiniportReadValue, kRequestReadValue)
MINIPORT_REQUEST(MiniportRequest232118, kRequest232118)
MINIPORT_REQUEST(MiniportRequest23211C, kRequestOutputTiming)
MINIPORT_REQUEST(MiniportRequest232120, kRequestOutputTimingApply)
MINIPORT_REQUEST(MiniportMonitorCheck, kRequestMonitorCheck)
MINIPORT_REQUEST(MiniportRequest232134, kRequestDisplayChange)
MINIPORT_REQUEST(MiniportRequest232138, kRequestDisplaySize)
MINIPORT_REQUEST(MiniportRequest232180, kRequestZoomQuery)
MINIPORT_REQUEST(MiniportRequest232184, kRequestViewSizeCheck)
MINIPORT_REQUEST(MiniportRequest2321A0, kRequestRawData)
MINIPORT_REQUEST(MiniportRequest232200, kRequest232200)
MINIPORT_REQUEST(MiniportRequest232204, kRequest232204)
MINIPORT_REQUEST(MiniportRequest232208, kRequest232208)
MINIPORT_REQUEST(MiniportRequest23220C, kRequest23220C)
#undef MINIPORT_REQUEST

// What the miniport tells of an output; false when it tells nothing. It lies in the arena.
class COutputInformation {
 public:
  COutputInformation(CPdev* pdev, uint32_t output)
      : answer_(pdev), isThere_(answer_ && MiniportHeadInfo(&pdev->miniport, &output, &*answer_)) {}

  explicit operator bool() const { return isThere_; }
  const OutputInformation* operator->() const { return &*answer_; }
  const OutputInformation& operator*() const { return *answer_; }

 private:
  CArenaBlock<OutputInformation> answer_;
  BOOL isThere_;
};

// Board parameters. A request that fails reads as 0.
uint32_t MiniportGetParam(CPdev* pdev, uint32_t id);
uint32_t MiniportGetHeadParam(CPdev* pdev, uint32_t id, uint32_t headIndex);
uint32_t MiniportSetParam(CPdev* pdev, uint32_t id, uint32_t value);
uint32_t MiniportSetHeadParam(CPdev* pdev, uint32_t id, uint32_t headIndex, uint32_t value);
// FALSE: the miniport refuses to say, and the value stays as it is.
BOOL MiniportReadParam(CPdev* pdev, uint32_t id, uint32_t headIndex, uint32_t* value);
uint32_t MiniportGetParamEx(CPdev* pdev, uint32_t id);

// Kernel memory from the miniport; null when refused.
void* MiniportAllocMemory(CPdev* pdev, uint32_t bytes);
BOOL MiniportFreeMemory(CPdev* pdev, void* memory);

// Asks whether another mode runs in place of {width, height, bits per pixel, 0}; the answer comes back in the block.
BOOL MiniportModeOverride(HANDLE miniport, ModeOverrideBlock* block);

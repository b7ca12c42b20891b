// What the driver tells DirectDraw and Direct3D about a device. The graphics engine gets copies of these blocks.
#pragma once

#include "driver/core/pdev.h"
#include "driver/memory/dd_heap.h"
#include "driver/surface/scratch_surface.h"
#include "platform/ddraw.h"

class CDdDriver : public DevObject {
 public:
  DD_HALINFO halInfo;
  DD_CALLBACKS callbacks;
  DD_SURFACECALLBACKS surfaceCallbacks;

  DdBlock<140> d3dCallbacks;
  DdBlock<28> d3dCallbacks2;
  DdBlock<24> d3dCallbacks3;
  DdBlock<192> d3dDriverData;
  DdBlock<116> d3dExtendedCaps;
  DdBlock<212> d3dCaps8;
  DdBlock<304> d3dCaps9;

  DdBlock<24> miscellaneous2Callbacks;
  DdBlock<132> depthFormats;  // count and four DDPIXELFORMAT
  DdBlock<52> nonLocalVidMemCaps;
  DdBlock<40> moreSurfaceCaps;
  DdBlock<48> motionCompCallbacks;
  DdBlock<72> videoPortCallbacks;
  DdBlock<72> videoPortCaps;
  DdBlock<16> kernelCallbacks;
  DdBlock<12> kernelCaps;

  uint32_t formatCount;  // texture and surface formats
  DDPIXELFORMAT* formats;

  PVOID parseUnknownCommand;  // the runtime's own parser, for commands that ours doesn't know
  uint32_t directXVersion;
};

class CPdevAggregate : public DevObject, public DdDeviceMemory, public DdDeviceSurfaces {
 public:
  uint32_t extendedModeCount;
  D3DDISPLAYMODE* extendedModes;
};

// Gives a device its DirectDraw state, or takes it away.
inline void PdevSetAggregate(CPdev* pdev, CPdevAggregate* aggregate) {
  pdev->aggregate = aggregate;
  pdev->ddMemory = aggregate;
  pdev->ddSurfaces = aggregate;
}

// Before the HAL information is copied out. Without a list the callers only learn the count.
void DdFillFourCCs(CDdDriver* driver, DWORD* count, DWORD* codes);
void DdFillAgpHeap(CDdDriver* driver, DWORD* count, VIDEOMEMORY* heaps);
void DdFillPrimaryMemoryInfo(CDdDriver* driver);

DWORD DDICALL DdGetAvailDriverMemory(DD_GETAVAILDRIVERMEMORYDATA* data);
DWORD DDICALL DdColorControl(DD_COLORCONTROLDATA* data);

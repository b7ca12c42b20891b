// What the driver tells DirectDraw and Direct3D about a device. The graphics engine gets copies of these blocks.
#pragma once

#include "driver/core/pdev.h"
#include "platform/d3d.h"
#include "platform/video.h"

class CDdDriver : public DevObject {
 public:
  explicit CDdDriver(CPdev* pdev);
  ~CDdDriver();
  CDdDriver(const CDdDriver&) = delete;
  CDdDriver& operator=(const CDdDriver&) = delete;

  CPdev* pdev;
  DD_HALINFO halInfo = {};
  DD_CALLBACKS callbacks = {};
  DD_SURFACECALLBACKS surfaceCallbacks = {};
  DD_PALETTECALLBACKS paletteCallbacks = {};  // never handed out

  D3DNTHAL_CALLBACKS d3dCallbacks = {};
  D3DNTHAL_CALLBACKS2 d3dCallbacks2 = {};
  D3DNTHAL_CALLBACKS3 d3dCallbacks3 = {};
  DD_D3DBUFCALLBACKS d3dBufferCallbacks = {};
  D3DNTHAL_GLOBALDRIVERDATA d3dDriverData = {};
  D3DHAL_D3DEXTENDEDCAPS d3dExtendedCaps = {};
  uint32_t caps3 = 0;  // of the two below
  D3DCAPS8 d3dCaps8 = {};
  D3DCAPS9 d3dCaps9 = {};

  DD_MISCELLANEOUS2CALLBACKS miscellaneous2Callbacks = {};
  struct { uint32_t count; DDPIXELFORMAT formats[4]; } depthFormats = {};
  DD_NONLOCALVIDMEMCAPS nonLocalVidMemCaps = {};
  DD_MORESURFACECAPS moreSurfaceCaps = {};
  DD_MOTIONCOMPCALLBACKS motionCompCallbacks = {};
  DD_VIDEOPORTCALLBACKS videoPortCallbacks = {};
  DDVIDEOPORTCAPS videoPortCaps = {};
  DD_KERNELCALLBACKS kernelCallbacks = {};
  DDKERNELCAPS kernelCaps = {};

  uint32_t textureFormatCount = 0;  // what Direct3D's older versions can sample
  DDSURFACEDESC* textureFormats = nullptr;
  uint32_t formatCount = 0;  // every format, and what can be done with it
  DDPIXELFORMAT* formats = nullptr;

  // Decoders and video processors, and how the decoders want their data: by configuration index.
  uint32_t guidCount = 0, decodeGuidCount = 0;
  const GUID* guids[16] = {};
  DXVA_ConfigPictureDecode pictureDecode[16] = {};
  DXVA_ConfigAlphaLoad alphaLoad[16] = {};
  DXVA_ConfigAlphaCombine alphaCombine[16] = {};

  PVOID parseUnknownCommand = nullptr;  // the runtime's own parser, for commands that ours doesn't know
};

// Everything that is announced, with the settings of this moment. Returns the setting of the video ports.
uint32_t DdDriverBuild(CDdDriver* driver);
BOOL DdDriverModuleInit(CPdev* pdev);
void DdDriverModuleCleanup(CPdev* pdev);

// Before the HAL information is copied out. Without a list the callers only learn the count.
void DdFillFourCCs(CDdDriver* driver, DWORD* count, DWORD* codes);
void DdFillAgpHeap(CDdDriver* driver, DWORD* count, VIDEOMEMORY* heaps);
void DdFillPrimaryMemoryInfo(CDdDriver* driver);

DWORD DDICALL DdGetAvailDriverMemory(DD_GETAVAILDRIVERMEMORYDATA* data);
DWORD DDICALL DdColorControl(DD_COLORCONTROLDATA* data);

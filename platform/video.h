// Video as the driver's kernel interface has it: motion compensation, video ports, and the kernel's own callbacks.
#pragma once

#include "platform/ddraw.h"

// ---- Motion compensation --------------------------------------------------------------------------------------------

inline constexpr GUID DXVA_ModeMPEG2_A = MakeGuid(0x1B81BE0AA0C711D3, 0xB98400C04F2E73C5);
inline constexpr GUID DXVA_ModeMPEG2_B = MakeGuid(0x1B81BE0BA0C711D3, 0xB98400C04F2E73C5);
inline constexpr GUID DXVA_ModeMPEG2_C = MakeGuid(0x1B81BE0CA0C711D3, 0xB98400C04F2E73C5);
inline constexpr GUID DXVA_ModeMPEG2_D = MakeGuid(0x1B81BE0DA0C711D3, 0xB98400C04F2E73C5);
inline constexpr GUID DXVA_NoEncrypt = MakeGuid(0x1B81BED0A0C711D3, 0xB98400C04F2E73C5);
inline constexpr GUID DXVA_DeinterlaceBobDevice = MakeGuid(0x335AA36E788443A4, 0x9C917F87FAF3E37E);
inline constexpr GUID DXVA_DeinterlaceContainerDevice = MakeGuid(0x0E85CB9330464FF0, 0xAECCD58CB5F035FD);
inline constexpr GUID DXVA_ProcAmpControlDevice = MakeGuid(0x9F2009132FFD4056, 0x9F1EE1B508F22DCF);

struct DD_GETMOCOMPGUIDSDATA;
struct DD_GETMOCOMPFORMATSDATA;
struct DD_CREATEMOCOMPDATA;
struct DD_GETMOCOMPCOMPBUFFDATA;
struct DD_GETINTERNALMOCOMPDATA;
struct DD_BEGINMOCOMPFRAMEDATA;
struct DD_ENDMOCOMPFRAMEDATA;
struct DD_RENDERMOCOMPDATA;
struct DD_QUERYMOCOMPSTATUSDATA;
struct DD_DESTROYMOCOMPDATA;
struct DD_MOTIONCOMPCALLBACKS {
  DWORD dwSize, dwFlags;
  DWORD(DDICALL* GetMoCompGuids)(DD_GETMOCOMPGUIDSDATA*);
  DWORD(DDICALL* GetMoCompFormats)(DD_GETMOCOMPFORMATSDATA*);
  DWORD(DDICALL* CreateMoComp)(DD_CREATEMOCOMPDATA*);
  DWORD(DDICALL* GetMoCompBuffInfo)(DD_GETMOCOMPCOMPBUFFDATA*);
  DWORD(DDICALL* GetInternalMoCompInfo)(DD_GETINTERNALMOCOMPDATA*);
  DWORD(DDICALL* BeginMoCompFrame)(DD_BEGINMOCOMPFRAMEDATA*);
  DWORD(DDICALL* EndMoCompFrame)(DD_ENDMOCOMPFRAMEDATA*);
  DWORD(DDICALL* RenderMoComp)(DD_RENDERMOCOMPDATA*);
  DWORD(DDICALL* QueryMoCompStatus)(DD_QUERYMOCOMPSTATUSDATA*);
  DWORD(DDICALL* DestroyMoComp)(DD_DESTROYMOCOMPDATA*);
};

// How a decoder wants its data.
struct DXVA_ConfigPictureDecode {
  DWORD dwFunction, dwReservedBits[3];
  GUID guidConfigBitstreamEncryption, guidConfigMBcontrolEncryption, guidConfigResidDiffEncryption;
  uint8_t bConfigBitstreamRaw, bConfigMBcontrolRasterOrder, bConfigResidDiffHost, bConfigSpatialResid8;
  uint8_t others[8];
};
#pragma pack(push, 1)
struct DXVA_ConfigAlphaLoad { DWORD dwFunction, dwReservedBits[3]; uint8_t bConfigDataType; };
struct DXVA_ConfigAlphaCombine {
  DWORD dwFunction, dwReservedBits[3];
  uint8_t bConfigBlendType, bConfigPictureResizing, bConfigOnlyUsePicDestRectArea, bConfigGraphicResizing,
      bConfigWholePlaneAlpha;
};
#pragma pack(pop)
static_assert(sizeof(DD_MOTIONCOMPCALLBACKS) == 48 && sizeof(DXVA_ConfigPictureDecode) == 76 &&
              sizeof(DXVA_ConfigAlphaLoad) == 17 && sizeof(DXVA_ConfigAlphaCombine) == 21);

// ---- Video ports ----------------------------------------------------------------------------------------------------

struct DD_CANCREATEVPORTDATA;
struct DD_CREATEVPORTDATA;
struct DD_FLIPVPORTDATA;
struct DD_GETVPORTBANDWIDTHDATA;
struct DD_GETVPORTINPUTFORMATDATA;
struct DD_GETVPORTOUTPUTFORMATDATA;
struct DD_GETVPORTFIELDDATA;
struct DD_GETVPORTCONNECTDATA;
struct DD_DESTROYVPORTDATA;
struct DD_GETVPORTFLIPSTATUSDATA;
struct DD_UPDATEVPORTDATA;
struct DD_WAITFORVPORTSYNCDATA;
struct DD_GETVPORTSIGNALDATA;
struct DD_VIDEOPORTCALLBACKS {
  DWORD dwSize, dwFlags;
  DWORD(DDICALL* CanCreateVideoPort)(DD_CANCREATEVPORTDATA*);
  DWORD(DDICALL* CreateVideoPort)(DD_CREATEVPORTDATA*);
  DWORD(DDICALL* FlipVideoPort)(DD_FLIPVPORTDATA*);
  DWORD(DDICALL* GetVideoPortBandwidth)(DD_GETVPORTBANDWIDTHDATA*);
  DWORD(DDICALL* GetVideoPortInputFormats)(DD_GETVPORTINPUTFORMATDATA*);
  DWORD(DDICALL* GetVideoPortOutputFormats)(DD_GETVPORTOUTPUTFORMATDATA*);
  PVOID lpReserved1;
  DWORD(DDICALL* GetVideoPortField)(DD_GETVPORTFIELDDATA*);
  PVOID GetVideoPortLine;
  DWORD(DDICALL* GetVideoPortConnectInfo)(DD_GETVPORTCONNECTDATA*);
  DWORD(DDICALL* DestroyVideoPort)(DD_DESTROYVPORTDATA*);
  DWORD(DDICALL* GetVideoPortFlipStatus)(DD_GETVPORTFLIPSTATUSDATA*);
  DWORD(DDICALL* UpdateVideoPort)(DD_UPDATEVPORTDATA*);
  DWORD(DDICALL* WaitForVideoPortSync)(DD_WAITFORVPORTSYNCDATA*);
  DWORD(DDICALL* GetVideoSignalStatus)(DD_GETVPORTSIGNALDATA*);
  PVOID ColorControl;
};
struct DDVIDEOPORTCAPS {
  DWORD dwSize, dwFlags, dwMaxWidth, dwMaxVBIWidth, dwMaxHeight, dwVideoPortID, dwCaps, dwFX, dwNumAutoFlipSurfaces;
  DWORD dwAlignVideoPortBoundary, dwAlignVideoPortPrescaleWidth, dwAlignVideoPortCropBoundary, dwAlignVideoPortCropWidth;
  DWORD dwPreshrinkXStep, dwPreshrinkYStep, dwNumVBIAutoFlipSurfaces, dwNumPreferredAutoflip;
  uint16_t wNumFilterTapsX, wNumFilterTapsY;
};
static_assert(sizeof(DD_VIDEOPORTCALLBACKS) == 72 && sizeof(DDVIDEOPORTCAPS) == 72);

struct DD_SYNCSURFACEDATA;
struct DD_SYNCVIDEOPORTDATA;
struct DD_KERNELCALLBACKS {
  DWORD dwSize, dwFlags;
  DWORD(DDICALL* SyncSurfaceData)(DD_SYNCSURFACEDATA*);
  DWORD(DDICALL* SyncVideoPortData)(DD_SYNCVIDEOPORTDATA*);
};
struct DDKERNELCAPS { DWORD dwSize, dwCaps, dwIRQCaps; };
static_assert(sizeof(DD_KERNELCALLBACKS) == 16 && sizeof(DDKERNELCAPS) == 12);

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

// What an application opens: a decoder or a video processor.
struct DD_MOTIONCOMP_LOCAL {
  DD_DIRECTDRAW_LOCAL* lpDD;
  GUID guid;
  DWORD dwUncompWidth, dwUncompHeight;
  DDPIXELFORMAT ddUncompPixelFormat;
  DWORD dwDriverReserved1, dwDriverReserved2, dwDriverReserved3;
  PVOID lpDriverReserved1;  // the driver's object
  PVOID lpDriverReserved2, lpDriverReserved3;
};

// Compressed buffers, by type: how many there are, and what surfaces to make for them.
struct DDCOMPBUFFERINFO {
  DWORD dwSize, dwNumCompBuffers, dwWidthToCreate, dwHeightToCreate, dwBytesToAllocate;
  struct { DWORD dwCaps, dwCaps2, dwCaps3, dwCaps4; } ddCompCaps;
  DDPIXELFORMAT ddPixelFormat;
};
struct DDMOCOMPBUFFERINFO {
  DWORD dwSize;
  DD_SURFACE_LOCAL* lpCompSurface;
  DWORD dwDataOffset, dwDataSize;
  PVOID lpPrivate;
};
static_assert(sizeof(DD_MOTIONCOMP_LOCAL) == 84 && sizeof(DDCOMPBUFFERINFO) == 68 && sizeof(DDMOCOMPBUFFERINFO) == 20);

// Requests. Unlike those for surfaces they name the application's object, not the device's.
struct DD_GETMOCOMPGUIDSDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DWORD dwNumGuids;
  GUID* lpGuids;
  HRESULT ddRVal;
  PVOID GetMoCompGuids;
};
struct DD_GETMOCOMPFORMATSDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  GUID* lpGuid;
  DWORD dwNumFormats;
  DDPIXELFORMAT* lpFormats;
  HRESULT ddRVal;
  PVOID GetMoCompFormats;
};
struct DD_CREATEMOCOMPDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_MOTIONCOMP_LOCAL* lpMoComp;
  GUID* lpGuid;
  DWORD dwUncompWidth, dwUncompHeight;
  DDPIXELFORMAT ddUncompPixelFormat;
  PVOID lpData;
  DWORD dwDataSize;
  HRESULT ddRVal;
  PVOID CreateMoComp;
};
struct DD_GETMOCOMPCOMPBUFFDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  GUID* lpGuid;
  DWORD dwWidth, dwHeight;
  DDPIXELFORMAT ddPixelFormat;
  DWORD dwNumTypesCompBuffs;
  DDCOMPBUFFERINFO* lpCompBuffInfo;
  HRESULT ddRVal;
  PVOID GetMoCompBuffInfo;
};
struct DD_GETINTERNALMOCOMPDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  GUID* lpGuid;
  DWORD dwWidth, dwHeight;
  DDPIXELFORMAT ddPixelFormat;
  DWORD dwScratchMemAlloc;
  HRESULT ddRVal;
  PVOID GetInternalMoCompInfo;
};
struct DD_BEGINMOCOMPFRAMEDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_MOTIONCOMP_LOCAL* lpMoComp;
  DD_SURFACE_LOCAL* lpDestSurface;
  DWORD dwInputDataSize;
  PVOID lpInputData;
  DWORD dwOutputDataSize;
  PVOID lpOutputData;
  HRESULT ddRVal;
  PVOID BeginMoCompFrame;
};
struct DD_ENDMOCOMPFRAMEDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_MOTIONCOMP_LOCAL* lpMoComp;
  DWORD dwInputDataSize;
  PVOID lpInputData;
  HRESULT ddRVal;
  PVOID EndMoCompFrame;
};
struct DD_RENDERMOCOMPDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_MOTIONCOMP_LOCAL* lpMoComp;
  DWORD dwNumBuffers;
  DDMOCOMPBUFFERINFO* lpBufferInfo;
  DWORD dwFunction;
  PVOID lpInputData;
  DWORD dwInputDataSize;
  PVOID lpOutputData;
  DWORD dwOutputDataSize;
  HRESULT ddRVal;
  PVOID RenderMoComp;
};
struct DD_QUERYMOCOMPSTATUSDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_MOTIONCOMP_LOCAL* lpMoComp;
  DD_SURFACE_LOCAL* lpSurface;
  DWORD dwFlags;
  HRESULT ddRVal;
  PVOID QueryMoCompStatus;
};
struct DD_DESTROYMOCOMPDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_MOTIONCOMP_LOCAL* lpMoComp;
  HRESULT ddRVal;
  PVOID DestroyMoComp;
};
static_assert(sizeof(DD_CREATEMOCOMPDATA) == 68 && sizeof(DD_RENDERMOCOMPDATA) == 44 &&
              sizeof(DD_BEGINMOCOMPFRAMEDATA) == 36 && sizeof(DD_GETMOCOMPCOMPBUFFDATA) == 64);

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

// ---- What decoders are sent -----------------------------------------------------------------------------------------

enum DxvaBufferType : DWORD {
  DXVA_PICTURE_DECODE_BUFFER = 1,
  DXVA_MACROBLOCK_CONTROL_BUFFER = 2,
  DXVA_RESIDUAL_DIFFERENCE_BUFFER = 3,
  DXVA_AYUV_BUFFER = 8,
  DXVA_IA44_SURFACE_BUFFER = 9,
  DXVA_DPXD_SURFACE_BUFFER = 10,
  DXVA_HIGHLIGHT_BUFFER = 11,
  DXVA_DCCMD_SURFACE_BUFFER = 12,
  DXVA_ALPHA_BLEND_COMBINATION_BUFFER = 13,
  DXVA_READ_BACK_BUFFER = 15,
  DXVA_NUM_TYPES_COMP_BUFFERS = 16,
};

// The modes that the GUIDs name, as numbers.
enum DxvaRestrictedMode : uint16_t {
  DXVA_RESTRICTED_MODE_UNRESTRICTED = 0xFFFF,
  DXVA_RESTRICTED_MODE_MPEG2_A = 0xA,
  DXVA_RESTRICTED_MODE_MPEG2_D = 0xD,
};

#pragma pack(push, 1)
struct DXVA_ConnectMode { GUID guidMode; uint16_t wRestrictedMode; };
#pragma pack(pop)

struct DXVA_BufferDescription {
  DWORD dwTypeIndex, dwBufferIndex, dwDataOffset, dwDataSize, dwFirstMBaddress, dwNumMBsInBuffer, dwWidth, dwHeight,
      dwStride, dwReservedBits;
};

struct DXVA_PictureParameters {
  uint16_t wDecodedPictureIndex, wDeblockedPictureIndex, wForwardRefPictureIndex, wBackwardRefPictureIndex;
  uint16_t wPicWidthInMBminus1, wPicHeightInMBminus1;
  uint8_t bMacroblockWidthMinus1, bMacroblockHeightMinus1, bBlockWidthMinus1, bBlockHeightMinus1, bBPPminus1;
  uint8_t bPicStructure, bSecondField, bPicIntra, bPicBackwardPrediction, bBidirectionalAveragingMode;
  uint8_t bMVprecisionAndChromaRelation, bChromaFormat, bPicScanFixed, bPicScanMethod, bPicReadbackRequests, bRcontrol;
  uint8_t bPicSpatialResid8, bPicOverflowBlocks, bPicExtrapolation, bPicDeblocked, bPicDeblockConfined, bPic4MVallowed;
  uint8_t bPicOBMC, bPicBinPB, bMV_RPS, bReservedBits;
  uint16_t wBitstreamFcodes, wBitstreamPCEelements;
  uint8_t bBitstreamConcealmentNeed, bBitstreamConcealmentMethod;
};

// Macroblocks whose residuals the host has computed. Those of pictures that predict nothing end before the vectors.
enum DxvaMacroblockType : uint16_t {
  kMacroblockIntra = 1u << 0,
  kMacroblockForward = 1u << 1,
  kMacroblockBackward = 1u << 2,
  kMacroblockFieldResidual = 1u << 5,
  kMacroblockFieldMotion = 1u << 8,  // the motion type, two bits: by fields, by frames
  kMacroblockFrameMotion = 1u << 9,
  kMacroblockHostResidual = 1u << 10,
  kMacroblockFieldSelect = 1u << 12,  // four bits, one for each vector: it points into a bottom field
};
struct DXVA_MVvalue { int16_t horz, vert; };  // in half samples
struct DXVA_MBctrl_I_HostResidDiff_1 {
  uint16_t wMBaddress, wMBtype;
  DWORD dwMB_SNL;  // bits 0-23: where its blocks begin, in dwords; 24-31: macroblocks that follow and are like this one
  uint16_t wPatternCode, wPC_Overflow;  // blocks that it has: bit 11 is the first of six
  DWORD dwReservedBits2;
};
struct DXVA_MBctrl_P_HostResidDiff_1 : DXVA_MBctrl_I_HostResidDiff_1 {
  DXVA_MVvalue MVector[4];  // forward, backward, and the same again for the bottom field
};
inline constexpr uint32_t kResidualBlockBytes = 64;  // eight rows of eight signed samples
static_assert(sizeof(DXVA_ConnectMode) == 18 && sizeof(DXVA_BufferDescription) == 40 &&
              sizeof(DXVA_PictureParameters) == 44 && sizeof(DXVA_MBctrl_I_HostResidDiff_1) == 16 &&
              sizeof(DXVA_MBctrl_P_HostResidDiff_1) == 32);

// Pictures that are laid over a film, and their colours.
struct DXVA_AYUVsample2 { uint8_t bCrValue, bCbValue, bY_Value, bSampleAlpha8; };
struct DXVA_BlendCombination {
  uint16_t wPictureSourceIndex, wBlendedDestinationIndex;
  RECTL PictureSourceRect16thPel, PictureDestinationRect, GraphicSourceRect, GraphicDestinationRect;
  uint16_t wBlendDelay;
  uint8_t bBlendOn, bWholePlaneAlpha;
  DXVA_AYUVsample2 OutsideYUVcolor;
};
static_assert(sizeof(DXVA_AYUVsample2) == 4 && sizeof(DXVA_BlendCombination) == 76);

// Parts of DD_RENDERMOCOMPDATA::dwFunction for decoders.
enum DxvaFunction : DWORD {
  kDxvaExecute = 0,  // the low byte
  kDxvaPictureDecode = 1,
  kDxvaAlphaLoad = 2,
  kDxvaAlphaCombine = 3,
  DXVA_QUERYORREPLYFUNCFLAG_DECODER_PROBE_QUERY = 0xFFFFF100,
  DXVA_QUERYORREPLYFUNCFLAG_DECODER_LOCK_QUERY = 0xFFFFF500,
  kDxvaFromAccelerator = 0x800,  // into the function of an answer
  kDxvaRejected = 0x200,         // the answer says what would be taken
  kDxvaEncryptionOfHost = 0xFFFF0000,
  kDxvaEncryptionOfAccelerator = 0xFFFF0800,
  kDxvaFunctionMask = 0xFFFFFF00,
};

// ---- Video processors -----------------------------------------------------------------------------------------------

struct DXVA_Frequency { DWORD Numerator, Denominator; };
struct DXVA_VideoDesc {
  DWORD Size, SampleWidth, SampleHeight, SampleFormat, d3dFormat;
  DXVA_Frequency InputSampleFreq, OutputFrameFreq;
};
enum DxvaSampleFormat : DWORD {
  DXVA_SampleProgressiveFrame = 2,
  DXVA_SampleFieldInterleavedEvenFirst = 3,
  DXVA_SampleFieldInterleavedOddFirst = 4,
};

// DD_RENDERMOCOMPDATA::dwFunction for the container; blits are function 1 of their own devices.
enum DxvaContainerFunction : DWORD {
  kDxvaQueryAvailableModes = 1,
  kDxvaQueryModeCaps = 2,
  kDxvaProcAmpQueryCaps = 3,
  kDxvaProcAmpQueryRange = 4,
};
inline constexpr DWORD kDxvaVideoBlt = 1;

struct DXVA_DeinterlaceQueryAvailableModes { DWORD Size, NumGuids; GUID Guids[32]; };
struct DXVA_DeinterlaceQueryModeCaps { DWORD Size; GUID Guid; DXVA_VideoDesc VideoDesc; };
struct DXVA_DeinterlaceCaps {
  DWORD Size, NumPreviousOutputFrames, InputPool, NumForwardRefSamples, NumBackwardRefSamples, d3dOutputFormat,
      VideoProcessingCaps, DeinterlaceTechnology;
};
struct DXVA_VideoSample { int64_t rtStart, rtEnd; DWORD SampleFormat; PVOID lpDDSSrcSurface; };
struct DXVA_DeinterlaceBlt {
  DWORD Size, Reserved;
  int64_t rtTarget;
  RECTL DstRect, SrcRect;
  DWORD NumSourceSurfaces;
  float Alpha;
  DXVA_VideoSample Source[32];
};
struct DXVA_ProcAmpControlCaps { DWORD Size, InputPool, d3dOutputFormat, ProcAmpControlProps, VideoProcessingCaps; };
struct DXVA_ProcAmpControlQueryRange { DWORD Size, ProcAmpControlProp; DXVA_VideoDesc VideoDesc; };
struct DXVA_VideoPropertyRange { float MinValue, MaxValue, DefaultValue, StepSize; };
struct DXVA_ProcAmpControlBlt {
  DWORD Size;
  RECTL DstRect, SrcRect;
  float Alpha, Brightness, Contrast, Hue, Saturation;
};
enum DxvaProcAmpProperty : DWORD {
  DXVA_ProcAmp_Brightness = 1,
  DXVA_ProcAmp_Contrast = 2,
  DXVA_ProcAmp_Hue = 4,
  DXVA_ProcAmp_Saturation = 8,
};
enum DxvaVideoProcessCaps : DWORD {
  DXVA_VideoProcess_YUV2RGB = 1,
  DXVA_VideoProcess_StretchX = 2,
  DXVA_VideoProcess_StretchY = 4,
};
inline constexpr DWORD DXVA_DeinterlaceTech_BOBVerticalStretch = 2;
static_assert(sizeof(DXVA_VideoDesc) == 36 && sizeof(DXVA_DeinterlaceQueryAvailableModes) == 520 &&
              sizeof(DXVA_DeinterlaceQueryModeCaps) == 56 && sizeof(DXVA_DeinterlaceCaps) == 32 &&
              sizeof(DXVA_DeinterlaceBlt) == 824 && sizeof(DXVA_ProcAmpControlCaps) == 20 &&
              sizeof(DXVA_ProcAmpControlQueryRange) == 44 && sizeof(DXVA_ProcAmpControlBlt) == 56);

// ---- Video ports ----------------------------------------------------------------------------------------------------

// How an external source is connected: what a port offers, and what an application asks for.
enum DdVideoPortConnectFlag : DWORD {
  DDVPCONNECT_DOUBLECLOCK = 0x1,
  DDVPCONNECT_VACT = 0x2,
  DDVPCONNECT_INVERTPOLARITY = 0x4,
  DDVPCONNECT_DISCARDSVREFDATA = 0x8,
  DDVPCONNECT_HALFLINE = 0x10,
  DDVPCONNECT_INTERLACED = 0x20,
  DDVPCONNECT_SHAREEVEN = 0x40,
  DDVPCONNECT_SHAREODD = 0x80,
};
struct DDVIDEOPORTCONNECT {
  DWORD dwSize, dwPortWidth;
  GUID guidTypeID;
  DWORD dwFlags;
  ULONG dwReserved1;
};
struct DDVIDEOPORTDESC {
  DWORD dwSize, dwFieldWidth, dwVBIWidth, dwFieldHeight, dwMicrosecondsPerField, dwMaxPixelsPerSecond, dwVideoPortID,
      dwReserved1;
  DDVIDEOPORTCONNECT VideoPortType;
  ULONG dwReserved2, dwReserved3;
};

// What an application wants done with the fields.
enum DdVideoPortFlag : DWORD {
  DDVP_AUTOFLIP = 0x1,
  DDVP_CONVERT = 0x2,
  DDVP_CROP = 0x4,
  DDVP_INTERLEAVE = 0x8,         // both fields go into one surface, their lines in turn
  DDVP_MIRRORLEFTRIGHT = 0x10,
  DDVP_MIRRORUPDOWN = 0x20,
  DDVP_PRESCALE = 0x40,
  DDVP_SKIPEVENFIELDS = 0x80,
  DDVP_SKIPODDFIELDS = 0x100,
  DDVP_SYNCMASTER = 0x200,
  DDVP_VBICONVERT = 0x400,
  DDVP_VBINOSCALE = 0x800,
  DDVP_OVERRIDEBOBWEAVE = 0x1000,
  DDVP_IGNOREVBIXCROP = 0x2000,
  DDVP_VBINOINTERLEAVE = 0x4000,
};
struct DDVIDEOPORTINFO {
  DWORD dwSize, dwOriginX, dwOriginY, dwVPFlags;
  RECTL rCrop;
  DWORD dwPrescaleWidth, dwPrescaleHeight;
  DDPIXELFORMAT *lpddpfInputFormat, *lpddpfVBIInputFormat, *lpddpfVBIOutputFormat;
  DWORD dwVBIHeight;  // lines at the field's top that aren't picture
  ULONG dwReserved1, dwReserved2;
};
enum : DWORD { DDVPBCAPS_SOURCE = 1, DDVPBCAPS_DESTINATION = 2 };  // dwCaps: what the numbers are about
struct DDVIDEOPORTBANDWIDTH {
  DWORD dwSize, dwCaps, dwOverlay, dwColorkey, dwYInterpolate, dwYInterpAndColorkey;
  ULONG dwReserved1, dwReserved2;
};
static_assert(sizeof(DDVIDEOPORTCONNECT) == 32 && sizeof(DDVIDEOPORTDESC) == 72 && sizeof(DDVIDEOPORTINFO) == 64 &&
              sizeof(DDVIDEOPORTBANDWIDTH) == 32);

// What an application holds of a surface.
struct DD_SURFACE_INT { DD_SURFACE_LOCAL* lpLcl; };

// A port that an application has opened.
struct DD_VIDEOPORT_LOCAL {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DDVIDEOPORTDESC ddvpDesc;
  DDVIDEOPORTINFO ddvpInfo;
  DD_SURFACE_INT *lpSurface, *lpVBISurface;
  DWORD dwNumAutoflip, dwNumVBIAutoflip;
  ULONG dwReserved1;  // the driver's object
  ULONG dwReserved2, dwReserved3;
};
static_assert(sizeof(DD_VIDEOPORT_LOCAL) == 168);

inline constexpr HRESULT DDERR_VIDEONOTACTIVE = static_cast<HRESULT>(0x887602B7);

// Requests name the application's object, like those of motion compensation.
struct DD_CANCREATEVPORTDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DDVIDEOPORTDESC* lpDDVideoPortDesc;
  HRESULT ddRVal;
  PVOID CanCreateVideoPort;
};
struct DD_CREATEVPORTDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DDVIDEOPORTDESC* lpDDVideoPortDesc;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  HRESULT ddRVal;
  PVOID CreateVideoPort;
};
struct DD_FLIPVPORTDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  DD_SURFACE_LOCAL *lpSurfCurr, *lpSurfTarg;
  HRESULT ddRVal;
  PVOID FlipVideoPort;
};
enum : DWORD { DDVPB_VIDEOPORT = 1, DDVPB_OVERLAY = 2, DDVPB_TYPE = 4 };  // DD_GETVPORTBANDWIDTHDATA::dwFlags
struct DD_GETVPORTBANDWIDTHDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  DDPIXELFORMAT* lpddpfFormat;
  DWORD dwWidth, dwHeight, dwFlags;
  DDVIDEOPORTBANDWIDTH* lpBandwidth;
  HRESULT ddRVal;
  PVOID GetVideoPortBandwidth;
};
enum : DWORD { DDVPFORMAT_VIDEO = 1, DDVPFORMAT_VBI = 2 };
struct DD_GETVPORTINPUTFORMATDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  DWORD dwFlags;
  DDPIXELFORMAT* lpddpfFormat;  // nothing: only the number is asked for
  DWORD dwNumFormats;
  HRESULT ddRVal;
  PVOID GetVideoPortInputFormats;
};
struct DD_GETVPORTOUTPUTFORMATDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  DWORD dwFlags;
  DDPIXELFORMAT *lpddpfInputFormat, *lpddpfOutputFormats;
  DWORD dwNumFormats;
  HRESULT ddRVal;
  PVOID GetVideoPortOutputFormats;
};
struct DD_GETVPORTFIELDDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  BOOL bField;
  HRESULT ddRVal;
  PVOID GetVideoPortField;
};
struct DD_GETVPORTCONNECTDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DWORD dwPortId;
  DDVIDEOPORTCONNECT* lpConnect;  // nothing: only the number is asked for
  DWORD dwNumEntries;
  HRESULT ddRVal;
  PVOID GetVideoPortConnectInfo;
};
struct DD_DESTROYVPORTDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  HRESULT ddRVal;
  PVOID DestroyVideoPort;
};
struct DD_GETVPORTFLIPSTATUSDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  ULONG fpSurface;
  HRESULT ddRVal;
  PVOID GetVideoPortFlipStatus;
};
enum : DWORD { DDRAWI_VPORTSTART = 1, DDRAWI_VPORTSTOP = 2, DDRAWI_VPORTUPDATE = 3 };  // not bits
struct DD_UPDATEVPORTDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  DD_SURFACE_INT **lplpDDSurface, **lplpDDVBISurface;  // one surface, or those that are flipped automatically
  DDVIDEOPORTINFO* lpVideoInfo;
  DWORD dwFlags, dwNumAutoflip, dwNumVBIAutoflip;
  HRESULT ddRVal;
  PVOID UpdateVideoPort;
};
struct DD_WAITFORVPORTSYNCDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  DWORD dwFlags, dwLine, dwTimeOut;
  HRESULT ddRVal;
  PVOID WaitForVideoPortSync;
};
enum : DWORD { DDVPSQ_NOSIGNAL = 1, DDVPSQ_SIGNALOK = 2 };
struct DD_GETVPORTSIGNALDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  DWORD dwStatus;
  HRESULT ddRVal;
  PVOID GetVideoSignalStatus;
};
static_assert(sizeof(DD_FLIPVPORTDATA) == 24 && sizeof(DD_GETVPORTBANDWIDTHDATA) == 36 &&
              sizeof(DD_GETVPORTOUTPUTFORMATDATA) == 32 && sizeof(DD_UPDATEVPORTDATA) == 40);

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
  DWORD dwAlignVideoPortBoundary, dwAlignVideoPortPrescaleWidth, dwAlignVideoPortCropBoundary,
      dwAlignVideoPortCropWidth;
  DWORD dwPreshrinkXStep, dwPreshrinkYStep, dwNumVBIAutoFlipSurfaces, dwNumPreferredAutoflip;
  uint16_t wNumFilterTapsX, wNumFilterTapsY;
};
static_assert(sizeof(DD_VIDEOPORTCALLBACKS) == 72 && sizeof(DDVIDEOPORTCAPS) == 72);

// What the kernel's own video components ask about surfaces and ports.
struct DD_SYNCSURFACEDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_SURFACE_LOCAL* lpDDSurface;
  DWORD dwSurfaceOffset;  // in video memory
  ULONG fpLockPtr;
  LONG lPitch;
  DWORD dwOverlayOffset;
  ULONG dwDriverReserved1, dwDriverReserved2, dwDriverReserved3, dwDriverReserved4;
  HRESULT ddRVal;
};
struct DD_SYNCVIDEOPORTDATA {
  DD_DIRECTDRAW_LOCAL* lpDD;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  DWORD dwOriginOffset, dwHeight, dwVBIHeight;
  ULONG dwDriverReserved1, dwDriverReserved2, dwDriverReserved3;
  HRESULT ddRVal;
};
static_assert(sizeof(DD_SYNCSURFACEDATA) == 44 && sizeof(DD_SYNCVIDEOPORTDATA) == 36);
struct DD_KERNELCALLBACKS {
  DWORD dwSize, dwFlags;
  DWORD(DDICALL* SyncSurfaceData)(DD_SYNCSURFACEDATA*);
  DWORD(DDICALL* SyncVideoPortData)(DD_SYNCVIDEOPORTDATA*);
};
struct DDKERNELCAPS { DWORD dwSize, dwCaps, dwIRQCaps; };
static_assert(sizeof(DD_KERNELCALLBACKS) == 16 && sizeof(DDKERNELCAPS) == 12);

// ---- Command surfaces -----------------------------------------------------------------------------------------------

// The boards' video component talks to the driver through surfaces of format "QVL0" or PrivateFormat(3). Their memory
// begins with this header. Unlock carries out the verb, and clears it. Then a lock (function 8) or a blit (functions 4
// and 9) carries out the command block that `command` points to. All pointers are those of the calling process.

inline constexpr GUID kVideoCmdProcessing = MakeGuid(0x968B2400608E11D3, 0x88AE0060082864D1);  // function 4
inline constexpr GUID kVideoCmdStream = MakeGuid(0x1AE5403B85FE4600, 0x9B3A0E339A7D2738);      // function 8
inline constexpr GUID kVideoCmdPresenting = MakeGuid(0xFBAEB9BF74844701, 0x9FA48AA9D6CC1E14);  // function 9

enum VideoCmdFunction : uint32_t {
  kVideoCmdNone = 0,
  kVideoCmdFunctionProcessing = 4,  // makes pictures out of others
  kVideoCmdFunctionStream = 8,      // shows films on the second output
  kVideoCmdFunctionPresenting = 9,  // draws pictures of greys on the desktop
};
enum VideoCmdVerb : uint32_t {
  kVideoCmdReport = 0,  // clears the status, but for functions 4 and 9
  kVideoCmdOpen = 1,
  kVideoCmdNothing = 2,
  kVideoCmdLookUp = 3,  // says whether the function is there, and opens nothing
};
enum VideoCmdStatus : uint32_t {
  kVideoCmdDone = 0,
  kVideoCmdUnknownFunction = 2,
  kVideoCmdUnknownVerb = 3,
  kVideoCmdNoStream = 0x80000001,
};
struct VideoCmdHeader {
  GUID function;         // from the component
  uint32_t verb;         // VideoCmdVerb, from the component; the driver clears it
  uint32_t payloadSize;  // the command block's, set by opening
  uint32_t command;      // address of the command block, 0: none waits
  uint32_t status;       // VideoCmdStatus
  uint32_t code;         // VideoCmdFunction
};
static_assert(sizeof(VideoCmdHeader) == 36);

// ---- Function 4: pictures out of others -----------------------------------------------------------------------------

// VideoProcessBlock::flags. The first of these that is set, from top to bottom, is carried out by a blit that has a
// command surface as its source or target.
enum VideoProcessFlags : uint32_t {
  // Fills in `source` for the blit's source, `destination` for its target.
  kProcessQuerySource = 0x10000,
  kProcessQueryDestination = 0x20000,
  // The target gets new even lines, or odd ones, and keeps the others.
  kProcessEvenLines = 0x40000,
  kProcessOddLines = 0x80000,
  // A copy, stretched and converted, and turned over; the filters may be added.
  kProcessMirrorX = 0x2,
  kProcessMirrorY = 0x4,
  kProcessStretch = 0x10,
  // Here come copies that `qualifiers` of either side ask for. Both have pixels of one size, and rectangles, too.
  // The source's blue, or its only channel, in all channels of the target.
  kProcessGrey = 0x100000,
  // The blit's source stays where the processor sees it, at VideoProcessSide::offset; ten surfaces at most.
  kProcessPin = 0x200000,
  kProcessUnpin = 0x400000,
  // The blit's source is shown as overlay, and has a new picture.
  kProcessShow = 0x800000,
  kProcessNothing = 0x1000000,
  // The blit's source becomes a plane.
  kProcessSetPlane0 = 0x2000000,
  kProcessSetPlane1 = 0x4000000,
  kProcessSetPlane2 = 0x8000000,
  // Red, green and blue come from the three planes, of 8 or 16 bits.
  kProcessJoinPlanes = 0x200,
  // The same from planes whose 16 bits hold a sample of ten bits, the lowest ones.
  kProcessJoinDeepPlanes = 0x400,
  // Such samples of a single source become greys.
  kProcessDeepGrey = 0x800,
  // The source has 8 bits a pixel and three times the target's width: red, green, blue, red ...
  kProcessUnpack = 0x1000,

  // Of stretches. Without any, each pixel is that of the source on which its middle falls.
  kProcessFilterNone = 0x20,  // ... on which its corner falls
  kProcessFilterLinear = 0x40,
  kProcessFilterBest = 0x80,
};

enum VideoProcessQualifiers : uint16_t {
  kSideNonLocalMemory = 0x2,  // `address` and `pitch` describe it, in memory that the board reaches through its bus
  kSideBusMemory = 0x4,       // added: by bus addresses
  kSideSurface = 0x10,        // a copy from or to a surface, without stretching
  kSideRefused = 0x20,
};

// What a blit reads or draws on. What is 0 here is the blit's own.
struct VideoProcessSide {
  uint32_t surface;       // as a query has answered it
  uint32_t address;       // where the engine finds the pixels: an answer of queries; for copies of memory
  uint32_t offset;  // where the processor finds them behind the start of video memory; answered for pinned surfaces
  uint32_t pitch;         // bytes from one line to the next, for a multiple of 32 pixels; like the address
  uint16_t bitsPerPixel;  // 8, 16 or 32; like the address
  uint16_t qualifiers;    // VideoProcessQualifiers
};
struct VideoProcessBlock {
  uint32_t flags;           // VideoProcessFlags
  VideoProcessSide source, destination;
  RECTL sourceRectangle;    // without pixels: the blit's, or all of a surface that is named in the block
  RECTL targetRectangle;    // the same; of it the blit draws what its own target rectangle has
  uint32_t planes[3];       // surfaces
};
static_assert(sizeof(VideoProcessSide) == 20 && sizeof(VideoProcessBlock) == 88);

// ---- Function 8: films on the second output -------------------------------------------------------------------------

// Pixels of frames. Bytes are named in their order in memory, words from their highest bit on. Channels of 16 bits hold
// numbers up to 0x7FFF, of which the upper ten bits (5-14) are shown.
enum VideoStreamFormat : uint32_t {
  kStreamR5G6B5 = 1,
  kStreamA8R8G8B8 = 2,
  kStreamX8R8G8B8 = 3,
  kStreamA8B8G8R8 = 4,
  kStreamX8B8G8R8 = 5,
  kStreamA2B10G10R10 = 6,
  kStreamA2R10G10B10 = 7,
  kStreamRgba64 = 8,  // red, green, blue, alpha, 16 bits each; the last one isn't looked at
  kStreamYv12 = 9,  // planes: luma, then V, then U, with half the pitch and half the lines
  kStreamNv12 = 10,  // luma, then pairs of U and V with the same pitch and half the lines, rounded up
  kStreamUyvy = 11,
  kStreamYuy2 = 12,
  kStreamYuy2Pairs = 13,  // words of 32 bits 0xFFYYUUVV
  kStreamRgb24 = 14,  // red, green, blue
  kStreamRgb48 = 15,  // the same with 16 bits each
  kStreamBgra64 = 16,  // likewise blue, green, red, alpha
  kStreamBgr24 = 17,  // blue, green, red
  kStreamGrey8 = 18,
  kStreamGrey16 = 19,
  kStreamRgbOrGrey =
      20,  // red, green, blue, kind. Kind 0: the first byte is the grey of the pixel, which has no colour
  kStreamBgrOrGrey = 21,  // the same with blue, green, red
};

enum VideoStreamFlags : uint32_t {
  kStreamNativeSize = 1u << 0,       // pixel by pixel, when the frame fits
  kStreamFill = 1u << 1,             // all of the output, whatever the shape
  kStreamHasAspect = 1u << 2,        // VideoStreamParameters::aspect counts
  kStreamSecondField = 1u << 3,      // has come; frames are shown whole all the same
  kStreamHasOutputAspect = 1u << 6,  // VideoStreamParameters::outputAspect counts
  kStreamOwnPace = 1u << 7,          // the output doesn't look how fast the frames come
  kStreamChecksOutput = 1u << 8,     // when the stream ends: makes no difference here
  kStreamControl = 1u << 31,         // `control` counts, not `rectangle`
};
enum VideoStreamControl : uint32_t {
  kStreamPresent = 1,       // the frame, in the place of the last one
  kStreamReconfigure = 2,   // the same, but everything else may have changed, too
  kStreamCapabilities = 4,  // `parameters` points to VideoStreamCapabilities
  kStreamSelectOutput = 8,  // ... to VideoStreamOutputs
  kStreamListOutputs = 16,  // likewise
};

// A lock that has carried out a command answers DDERR_WASSTILLDRAWING, and the status is kVideoCmdDone; it must not be
// repeated. One whose command failed gives the address of the header, like one without command. Frames fail, too, when
// they come before the last one is seen, or while another film has the output.
struct VideoStreamBlock {
  uint32_t width, height;
  uint32_t format;      // VideoStreamFormat
  uint32_t pixels;      // address of the first one
  union {
    uint32_t parameters;  // of controls: an address. For 1 and 2 that of VideoStreamParameters, or 0
    float aspect;         // of frames
  };
  uint32_t flags;       // VideoStreamFlags
  union {
    uint32_t control;   // VideoStreamControl
    RECTL rectangle;    // of the frame that is shown; without pixels: all
  };
};
struct VideoStreamParameters {
  float aspect;        // width by height of what is shown
  float outputAspect;  // of the output's screen
  RECTL rectangle;     // see above
  uint32_t pitch;      // bytes; frames have no gap between their lines
};
struct VideoStreamCapabilities {
  uint32_t version;  // 2; with others the command fails
  uint32_t flags;    // answers: 0x800001CF: the VideoStreamFlags that there are
  uint32_t controls; // 31: VideoStreamControl
  uint32_t formats;  // 0x1FFFFF: from bit 0 on those of VideoStreamFormat, from 1 on
};

// An output's mode: entry of a list.
struct VideoStreamMode {
  uint32_t width, height, bitsPerPixel;
  uint32_t standard;  // code of a television's or projector's mode, 0: none
  uint32_t refresh;
  uint32_t isProgressive;  // with a standard whose lines don't come in fields
  uint32_t reserved;
  uint32_t filled;    // entries of this answer
};
enum VideoStreamOutputStatus : uint32_t {
  kOutputSelected = 0,
  kOutputAsBefore = 1,
  kOutputLost = 2,
  kOutputNoSuchMode = 3,
  kOutputUnreadable = 4,
  kOutputRefused = 5,
};
struct VideoStreamOutputs {
  uint32_t width, height, bitsPerPixel, standard;  // to select: by its standard if it has one, else by the others
  uint32_t status;  // answer of a selection: VideoStreamOutputStatus
  uint32_t count;   // to list: entries of type VideoStreamMode that follow. 0: is answered with the number of modes
};
static_assert(sizeof(VideoStreamBlock) == 40 && sizeof(VideoStreamParameters) == 28 &&
              sizeof(VideoStreamCapabilities) == 16 && sizeof(VideoStreamMode) == 32 &&
              sizeof(VideoStreamOutputs) == 24);

// ---- Function 9: greys on the desktop -------------------------------------------------------------------------------

enum VideoPresentFlags : uint32_t {
  kPresentDraw = 0x1,          // the picture, on the blit's target
  kPresentHighBytes = 0x8,     // a source of 16 bits without palette holds greys, not colours
  kPresentTurned = 0x10,       // by `angle`, and by those of the next three that are set
  kPresentTurn90 = 0x20,
  kPresentTurn180 = 0x40,
  kPresentTurn270 = 0x80,
  // Before anything is drawn: fills in `source` for the blit's source, `palette` for its target.
  kPresentQuerySource = 0x10000,
  kPresentQueryPalette = 0x20000,
  kPresentSetKey = 0x100000,   // `key` becomes the colour key of the blit's source, as if the application had set it
};
struct VideoPresentSide {
  uint32_t surface;  // as a query has answered it; 0: the blit's source, or none
  uint32_t address;  // where the engine finds the pixels: an answer of queries
  uint32_t offset;   // as in VideoProcessSide
};
struct VideoPresentBlock {
  uint32_t flags;    // VideoPresentFlags
  uint32_t key;      // a pixel
  int32_t angle;     // clockwise, a multiple of 90 degrees
  VideoPresentSide source;   // 8 or 16 bits a pixel; colours are drawn as they are
  VideoPresentSide palette;  // 256 x 1 greys of 8 or 16 bits, by the source's pixel or its upper byte; or none
  RECTL sourceRectangle;     // as in VideoProcessBlock
  RECTL targetRectangle;
};
static_assert(sizeof(VideoPresentSide) == 12 && sizeof(VideoPresentBlock) == 68);

#include <initializer_list>

#include "driver/ddvideo/dd_capabilities.h"
#include "driver/ddvideo/decoder/motion_comp.h"
#include "driver/ddvideo/video_port.h"

// Blocks of the interface leave most of their members empty.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

namespace {

constexpr DWORD kDecoderCaps2 =
    DDCAPS2_CANBOBINTERLEAVED | DDCAPS2_CANBOBNONINTERLEAVED | DDCAPS2_CANFLIPODDEVEN | DDCAPS2_CANBOBHARDWARE;
static_assert(kDecoderCaps2 == 0x6030);

void DdFillMoCompCallbacks(CDdDriver* driver) {
  driver->motionCompCallbacks = {.dwSize = sizeof(DD_MOTIONCOMPCALLBACKS),
                                 .dwFlags = 0x3FF,
                                 .GetMoCompGuids = DdGetMoCompGuids,
                                 .GetMoCompFormats = DdGetMoCompFormats,
                                 .CreateMoComp = DdCreateMoComp,
                                 .GetMoCompBuffInfo = DdGetMoCompBuffInfo,
                                 .GetInternalMoCompInfo = DdGetInternalMoCompInfo,
                                 .BeginMoCompFrame = DdBeginMoCompFrame,
                                 .EndMoCompFrame = DdEndMoCompFrame,
                                 .RenderMoComp = DdRenderMoComp,
                                 .QueryMoCompStatus = DdQueryMoCompStatus,
                                 .DestroyMoComp = DdDestroyMoComp};
  driver->halInfo.ddCaps.dwCaps2 |= kDecoderCaps2;
}

void DdFillMoCompGuids(CDdDriver* driver) {
  for (const GUID* guid : {&DXVA_ModeMPEG2_A, &DXVA_ModeMPEG2_B, &DXVA_ModeMPEG2_C, &DXVA_ModeMPEG2_D}) {
    driver->guids[driver->guidCount++] = guid;
  }
  driver->decodeGuidCount = driver->guidCount;
}

void DdAddVideoProcessGuids(CDdDriver* driver) {
  for (const GUID* guid : {&DXVA_DeinterlaceBobDevice, &DXVA_DeinterlaceContainerDevice, &DXVA_ProcAmpControlDevice}) {
    driver->guids[driver->guidCount++] = guid;
  }
}

void DdFillDecodeConfigs(CDdDriver* driver) {
  for (uint32_t index : {10, 11, 12, 13}) {
    DXVA_ConfigPictureDecode& config = driver->pictureDecode[index];
    config = {};
    config.guidConfigBitstreamEncryption = config.guidConfigMBcontrolEncryption = config.guidConfigResidDiffEncryption =
        DXVA_NoEncrypt;
    config.bConfigMBcontrolRasterOrder = config.bConfigResidDiffHost = config.bConfigSpatialResid8 = 1;
  }
}

void DdFillAlphaLoadConfigs(CDdDriver* driver) {
  for (uint32_t index : {11, 13}) driver->alphaLoad[index].bConfigDataType = 1;
}

void DdFillAlphaCombineConfigs(CDdDriver* driver) {
  for (uint32_t index : {11, 13}) driver->alphaCombine[index].bConfigOnlyUsePicDestRectArea = 1;
}

void FillVideoPortCallbacks(CDdDriver* driver) {
  if (!IsOn(driver->pdev, Setting::VPEEnable)) return;
  driver->videoPortCallbacks = {.dwSize = sizeof(DD_VIDEOPORTCALLBACKS),
                                .dwFlags = 0x7EBF,
                                .CanCreateVideoPort = DdCanCreateVideoPort,
                                .CreateVideoPort = DdCreateVideoPort,
                                .FlipVideoPort = DdFlipVideoPort,
                                .GetVideoPortBandwidth = DdGetVideoPortBandwidth,
                                .GetVideoPortInputFormats = DdGetVideoPortInputFormats,
                                .GetVideoPortOutputFormats = DdGetVideoPortOutputFormats,
                                .GetVideoPortField = DdGetVideoPortField,
                                .GetVideoPortConnectInfo = DdGetVideoPortConnectInfo,
                                .DestroyVideoPort = DdDestroyVideoPort,
                                .GetVideoPortFlipStatus = DdGetVideoPortFlipStatus,
                                .UpdateVideoPort = DdUpdateVideoPort,
                                .WaitForVideoPortSync = DdWaitForVideoPortSync,
                                .GetVideoSignalStatus = DdGetVideoSignalStatus};
  driver->videoPortCaps = {.dwSize = sizeof(DDVIDEOPORTCAPS),
                           .dwFlags = 0x7F,
                           .dwMaxWidth = 2048,
                           .dwMaxVBIWidth = 2048,
                           .dwMaxHeight = 1023,
                           .dwVideoPortID = 0,
                           .dwCaps = 0x2ACF,
                           .dwFX = 0xF0009,
                           .dwNumAutoFlipSurfaces = 4,
                           .dwAlignVideoPortBoundary = 2,
                           .dwAlignVideoPortPrescaleWidth = 720,
                           .dwAlignVideoPortCropBoundary = 2,
                           .dwAlignVideoPortCropWidth = 2,
                           .dwPreshrinkXStep = 0,
                           .dwPreshrinkYStep = 0,
                           .dwNumVBIAutoFlipSurfaces = 2,
                           .dwNumPreferredAutoflip = 2,
                           .wNumFilterTapsX = 2,
                           .wNumFilterTapsY = 0};
}

void FillKernelCallbacks(CDdDriver* driver) {
  if (!IsOn(driver->pdev, Setting::VPEEnable)) return;
  driver->kernelCallbacks = {.dwSize = sizeof(DD_KERNELCALLBACKS),
                             .dwFlags = 3,
                             .SyncSurfaceData = DdSyncSurfaceData,
                             .SyncVideoPortData = DdSyncVideoPortData};
  driver->kernelCaps = {.dwSize = sizeof(DDKERNELCAPS), .dwCaps = 0x166, .dwIRQCaps = 5};
}

}  // namespace

void DdFillVideo(CDdDriver* driver) {
  if (SettingValue(driver->pdev, Setting::DxVaSupport) == 1) {
    DdFillMoCompCallbacks(driver);
    DdFillMoCompGuids(driver);
    DdFillDecodeConfigs(driver);
    DdFillAlphaLoadConfigs(driver);
    DdFillAlphaCombineConfigs(driver);
    if (SettingValue(driver->pdev, Setting::DxVaNineSupport) == 1) DdAddVideoProcessGuids(driver);
  }
  FillVideoPortCallbacks(driver);
  FillKernelCallbacks(driver);
}

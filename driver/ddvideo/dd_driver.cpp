#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/dd_driver.h"

#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/driver_info.h"
#include "driver/draw2d/device2d.h"
#include "driver/memory/vidmem_layout.h"
#include "platform/board.h"

// Blocks of the interface leave most of their members empty.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

namespace {

// For callbacks whose subsystems don't exist yet: the runtime finds them, and learns that there is nothing behind.
template <class Data>
DWORD DDICALL DdNotThere(Data*) {
  return DDHAL_DRIVER_NOTHANDLED;
}
// The runtime tells of surfaces and processes that only Direct3D would keep.
template <class Data>
DWORD DDICALL DdNothingToKeep(Data* data) {
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

constexpr DWORD WordWhen(bool condition, DWORD word) { return condition ? word : 0; }

bool IsOn(const CPdev* pdev, Setting setting) { return SettingValue(pdev, setting) != 0; }

// Memory of the machine that the second head doesn't use.
bool HasNonLocalTextures(const CPdev* pdev) { return NonLocalMemoryAllowed(pdev->adapter) && pdev->headIndex == 0; }

// Vertex buffers (bit 0) and index buffers (bit 8) that the engine reads by itself.
constexpr uint32_t kVertexBuffers = 1u << 0, kIndexBuffers = 1u << 8;
uint32_t EngineBuffers(const CPdev* pdev) {
  constexpr uint32_t kReadableBus = kCapManyChunks | kCapBusPages;
  if (SettingValue(pdev, Setting::BmDebugFlags) & 1u << 2) return 0;
  if (!NonLocalMemoryAllowed(pdev->adapter) && (pdev->shared->capabilities & kReadableBus) != kReadableBus) return 0;
  return SettingValue(pdev, Setting::VertexBuffers) & (kVertexBuffers | kIndexBuffers);
}

// ---- DirectDraw -----------------------------------------------------------------------------------------------------

constexpr DWORD kCaps = DDCAPS_BLT | DDCAPS_BLTFOURCC | DDCAPS_BLTSTRETCH | DDCAPS_READSCANLINE | DDCAPS_COLORKEY |
                        DDCAPS_COLORKEYHWASSIST | DDCAPS_BLTCOLORFILL | DDCAPS_BLTDEPTHFILL | DDCAPS_CANBLTSYSMEM;
constexpr DWORD kOverlayCaps = DDCAPS_OVERLAY | DDCAPS_OVERLAYCANTCLIP | DDCAPS_OVERLAYFOURCC | DDCAPS_OVERLAYSTRETCH;
constexpr DWORD kCaps2 = DDCAPS2_NOPAGELOCKREQUIRED | DDCAPS2_WIDESURFACES | DDCAPS2_COPYFOURCC | DDCAPS2_PRIMARYGAMMA |
                         DDCAPS2_FLIPINTERVAL | DDCAPS2_FLIPNOVSYNC;
constexpr DWORD kOverlayCaps2 = DDCAPS2_CANBOBINTERLEAVED | DDCAPS2_CANBOBNONINTERLEAVED | DDCAPS2_COLORCONTROLOVERLAY |
                                DDCAPS2_CANFLIPODDEVEN | DDCAPS2_CANBOBHARDWARE;
constexpr DWORD kNonLocalCaps2 = DDCAPS2_NONLOCALVIDMEM | DDCAPS2_NONLOCALVIDMEMCAPS;
constexpr DWORD kDecoderCaps2 =
    DDCAPS2_CANBOBINTERLEAVED | DDCAPS2_CANBOBNONINTERLEAVED | DDCAPS2_CANFLIPODDEVEN | DDCAPS2_CANBOBHARDWARE;
constexpr DWORD kOverlayKeyCaps = DDCKEYCAPS_DESTOVERLAY | DDCKEYCAPS_DESTOVERLAYONEACTIVE | DDCKEYCAPS_DESTOVERLAYYUV |
                                  DDCKEYCAPS_SRCOVERLAY | DDCKEYCAPS_SRCOVERLAYONEACTIVE | DDCKEYCAPS_SRCOVERLAYYUV |
                                  DDCKEYCAPS_NOCOSTOVERLAY;
constexpr DWORD kEffectCaps = DDFXCAPS_BLTSHRINKX | DDFXCAPS_BLTSHRINKY | DDFXCAPS_BLTSTRETCHX | DDFXCAPS_BLTSTRETCHY;
constexpr DWORD kOverlayEffectCaps =
    DDFXCAPS_OVERLAYALPHA | DDFXCAPS_OVERLAYARITHSTRETCHY | DDFXCAPS_OVERLAYARITHSTRETCHYN | DDFXCAPS_OVERLAYSHRINKX |
    DDFXCAPS_OVERLAYSHRINKXN | DDFXCAPS_OVERLAYSHRINKY | DDFXCAPS_OVERLAYSHRINKYN | DDFXCAPS_OVERLAYSTRETCHX |
    DDFXCAPS_OVERLAYSTRETCHXN | DDFXCAPS_OVERLAYSTRETCHY | DDFXCAPS_OVERLAYSTRETCHYN | DDFXCAPS_OVERLAYMIRRORLEFTRIGHT |
    DDFXCAPS_OVERLAYMIRRORUPDOWN;
constexpr DWORD kSurfaceCaps = DDSCAPS_COMPLEX | DDSCAPS_FLIP | DDSCAPS_OFFSCREENPLAIN | DDSCAPS_PRIMARYSURFACE;
constexpr DWORD k3dSurfaceCaps = DDSCAPS_TEXTURE | DDSCAPS_3DDEVICE | DDSCAPS_ZBUFFER | DDSCAPS_MIPMAP;
constexpr DWORD kNonLocalSurfaceCaps = DDSCAPS_LOCALVIDMEM | DDSCAPS_NONLOCALVIDMEM;
constexpr DWORD kSystemBlitCaps = DDCAPS_BLT | DDCAPS_CANBLTSYSMEM;
constexpr DWORD kCallbackFlags = DDHAL_CB32_CREATESURFACE | DDHAL_CB32_WAITFORVERTICALBLANK | DDHAL_CB32_CANCREATESURFACE |
                                 DDHAL_CB32_GETSCANLINE | DDHAL_CB32_MAPMEMORY;
constexpr DWORD kSurfaceCallbackFlags =
    DDHAL_SURFCB32_DESTROYSURFACE | DDHAL_SURFCB32_FLIP | DDHAL_SURFCB32_LOCK | DDHAL_SURFCB32_UNLOCK | DDHAL_SURFCB32_BLT |
    DDHAL_SURFCB32_SETCOLORKEY | DDHAL_SURFCB32_GETBLTSTATUS | DDHAL_SURFCB32_GETFLIPSTATUS | DDHAL_SURFCB32_UPDATEOVERLAY |
    DDHAL_SURFCB32_SETOVERLAYPOSITION;
static_assert(kCaps == 0x95420340 && kOverlayCaps == 0x7800 && kCaps2 == 0x629800 && kOverlayCaps2 == 0x6070);
static_assert(kNonLocalCaps2 == 0x600 && kDecoderCaps2 == 0x6030 && kOverlayKeyCaps == 0x72190);
static_assert(kEffectCaps == 0x15400 && kOverlayEffectCaps == 0x1FFC000C && kSurfaceCaps == 0x258);
static_assert(k3dSurfaceCaps == 0x423000 && kNonLocalSurfaceCaps == 0x30000000 && kSystemBlitCaps == 0x80000040);
static_assert(kCallbackFlags == 0x800000B2 && kSurfaceCallbackFlags == 0xF7B);

constexpr DWORD kSurfaceAlignment = 1024;

// Bit n of word n / 32 stands for ROP3 n: only plain copies.
void AllowOnlyCopies(DWORD (&rops)[8]) { rops[0xCC / 32] = 1u << 0xCC % 32; }

void DdFillCallbacks(CDdDriver* driver) {
  driver->callbacks = {.dwSize = sizeof(DD_CALLBACKS),
                       .dwFlags = kCallbackFlags,
                       .CreateSurface = DdCreateSurface,
                       .WaitForVerticalBlank = DdWaitForVerticalBlank,
                       .CanCreateSurface = DdCanCreateSurface,
                       .GetScanLine = DdGetScanLine,
                       .MapMemory = DdMapMemory};
  driver->surfaceCallbacks = {.dwSize = sizeof(DD_SURFACECALLBACKS),
                              .dwFlags = kSurfaceCallbackFlags,
                              .DestroySurface = DdDestroySurface,
                              .Flip = DdFlip,
                              .Lock = DdLock,
                              .Unlock = DdUnlock,
                              .Blt = DdBlt,
                              .SetColorKey = DdSetColorKey,
                              .GetBltStatus = DdGetBltStatus,
                              .GetFlipStatus = DdGetFlipStatus,
                              .UpdateOverlay = DdUpdateOverlay,
                              .SetOverlayPosition = DdSetOverlayPosition};
  driver->paletteCallbacks.dwSize = sizeof(DD_PALETTECALLBACKS);

  CPdev* pdev = driver->pdev;
  const bool hasOverlay = IsOn(pdev, Setting::OverlayEnable);
  const bool has3d = SettingValue(pdev, Setting::D3DEnable) == 1;
  const bool hasNonLocal = HasNonLocalTextures(pdev);
  const uint32_t buffers = EngineBuffers(pdev);

  DD_HALINFO& info = driver->halInfo;
  info.dwSize = sizeof info;
  info.dwFlags = DDHALINFO_GETDRIVERINFOSET | WordWhen(has3d, DDHALINFO_GETDRIVERINFO2);
  info.GetDriverInfo = DdGetDriverInfo;

  VIDEOMEMORYINFO& memory = info.vmiData;
  memory.ddpfDisplay = {.dwSize = sizeof(DDPIXELFORMAT),
                        .dwFlags = DDPF_RGB | WordWhen(pdev->bitsPerPixel == 8, DDPF_PALETTEINDEXED8),
                        .dwFourCC = 0,
                        .dwRGBBitCount = pdev->bitsPerPixel,
                        .dwRBitMask = pdev->redMask,
                        .dwGBitMask = pdev->greenMask,
                        .dwBBitMask = pdev->blueMask,
                        .dwRGBAlphaBitMask = 0};
  memory.dwOffscreenAlign = memory.dwOverlayAlign = memory.dwTextureAlign = memory.dwZBufferAlign = memory.dwAlphaAlign =
      kSurfaceAlignment;

  DDNTCORECAPS& caps = info.ddCaps;
  caps.dwSize = sizeof caps;
  caps.dwCaps = kCaps | WordWhen(hasOverlay, kOverlayCaps) | WordWhen(has3d, DDCAPS_3D);
  caps.dwCaps2 = kCaps2 | WordWhen(hasOverlay, kOverlayCaps2) | WordWhen(hasNonLocal, kNonLocalCaps2) |
                 WordWhen(has3d, DDCAPS2_DYNAMICTEXTURES);
  caps.dwCKeyCaps = DDCKEYCAPS_SRCBLT | WordWhen(hasOverlay, kOverlayKeyCaps);
  caps.dwFXCaps = kEffectCaps | WordWhen(hasOverlay, kOverlayEffectCaps);
  caps.dwFXAlphaCaps = WordWhen(hasOverlay, DDFXALPHACAPS_OVERLAYALPHAPIXELS);
  caps.dwAlphaOverlayConstBitDepths = caps.dwAlphaOverlayPixelBitDepths = WordWhen(hasOverlay, DDBD_1 | DDBD_8);
  caps.dwZBufferBitDepths = WordWhen(has3d, DDBD_16 | DDBD_32);
  caps.dwVidMemTotal = VidMemLocalTotal(pdev->vidMem->layout, pdev->headIndex);
  if (ChipRevision(pdev->chipWord) >= 32) {
    caps.dwVidMemTotal += VidMemNonLocalTotal(pdev->vidMem->layout, pdev->headIndex);
  }
  caps.dwMaxVisibleOverlays = hasOverlay;
  caps.dwMinOverlayStretch = WordWhen(hasOverlay, 31);
  caps.dwMaxOverlayStretch = WordWhen(hasOverlay, 2048000);
  AllowOnlyCopies(caps.dwRops);
  caps.ddsCaps.dwCaps = kSurfaceCaps | WordWhen(hasOverlay, DDSCAPS_OVERLAY) | WordWhen(has3d, k3dSurfaceCaps) |
                        WordWhen(hasNonLocal, kNonLocalSurfaceCaps) | WordWhen(buffers, DDSCAPS_EXECUTEBUFFER);
  caps.dwSVBCaps = kSystemBlitCaps;
  caps.dwSVBCaps2 = DDCAPS2_NOPAGELOCKREQUIRED;
  AllowOnlyCopies(caps.dwSVBRops);
  if (IsOn(pdev, Setting::VPEEnable)) {
    caps.dwCaps2 |= DDCAPS2_VIDEOPORT;
    caps.ddsCaps.dwCaps |= DDSCAPS_VIDEOPORT;
    caps.dwMaxVideoPorts = 1;
  }

  if (has3d) {
    info.lpD3DGlobalDriverData = &driver->d3dDriverData;
    info.lpD3DHALCallbacks = &driver->d3dCallbacks;
  }
  if (buffers) info.lpD3DBufCallbacks = &driver->d3dBufferCallbacks;

  if (hasNonLocal) {
    driver->nonLocalVidMemCaps.dwNLVBCaps =
        WordWhen(SettingValue(pdev, Setting::NonLocalToVideoBlit) == 1, kSystemBlitCaps);
    driver->nonLocalVidMemCaps.dwNLVBCaps2 = kNonLocalCaps2;
  }
  driver->moreSurfaceCaps.ddsCapsMore.dwCaps2 = DDSCAPS2_CUBEMAP;
}

// ---- Direct3D -------------------------------------------------------------------------------------------------------

constexpr DWORD kDescribed = D3DDD_COLORMODEL | D3DDD_DEVCAPS | D3DDD_LINECAPS | D3DDD_TRICAPS | D3DDD_DEVICERENDERBITDEPTH |
                             D3DDD_DEVICEZBUFFERBITDEPTH;
constexpr DWORD kDeviceCaps =
    D3DDEVCAPS_FLOATTLVERTEX | D3DDEVCAPS_EXECUTESYSTEMMEMORY | D3DDEVCAPS_EXECUTEVIDEOMEMORY |
    D3DDEVCAPS_TLVERTEXSYSTEMMEMORY | D3DDEVCAPS_TLVERTEXVIDEOMEMORY | D3DDEVCAPS_TEXTUREVIDEOMEMORY |
    D3DDEVCAPS_DRAWPRIMTLVERTEX | D3DDEVCAPS_CANRENDERAFTERFLIP | D3DDEVCAPS_DRAWPRIMITIVES2 | D3DDEVCAPS_DRAWPRIMITIVES2EX |
    D3DDEVCAPS_HWRASTERIZATION;
constexpr D3DPRIMCAPS kPrimitiveCaps = {
    .dwSize = sizeof(D3DPRIMCAPS),
    .dwMiscCaps = D3DPMISCCAPS_MASKPLANES | D3DPMISCCAPS_MASKZ | D3DPMISCCAPS_CULLNONE | D3DPMISCCAPS_CULLCW |
                  D3DPMISCCAPS_CULLCCW | D3DPMISCCAPS_COLORWRITEENABLE | D3DPMISCCAPS_TSSARGTEMP | D3DPMISCCAPS_BLENDOP |
                  D3DPMISCCAPS_FOGINFVF | D3DPMISCCAPS_FOGVERTEXCLAMPED,
    .dwRasterCaps = D3DPRASTERCAPS_DITHER | D3DPRASTERCAPS_ROP2 | D3DPRASTERCAPS_XOR | D3DPRASTERCAPS_SUBPIXEL |
                    D3DPRASTERCAPS_FOGVERTEX | D3DPRASTERCAPS_FOGTABLE | D3DPRASTERCAPS_ANTIALIASSORTINDEPENDENT |
                    D3DPRASTERCAPS_ZBIAS | D3DPRASTERCAPS_FOGRANGE | D3DPRASTERCAPS_ANISOTROPY | D3DPRASTERCAPS_WFOG |
                    D3DPRASTERCAPS_ZFOG | D3DPRASTERCAPS_COLORPERSPECTIVE | D3DPRASTERCAPS_STRETCHBLTMULTISAMPLE |
                    D3DPRASTERCAPS_SCISSORTEST | D3DPRASTERCAPS_SLOPESCALEDEPTHBIAS | D3DPRASTERCAPS_DEPTHBIAS,
    .dwZCmpCaps = kAllCompareFunctions,
    .dwSrcBlendCaps = kAllBlendFactors,
    .dwDestBlendCaps = kAllBlendFactors,
    .dwAlphaCmpCaps = kAllCompareFunctions,
    .dwShadeCaps = D3DPSHADECAPS_COLORFLATRGB | D3DPSHADECAPS_COLORGOURAUDRGB | D3DPSHADECAPS_SPECULARFLATRGB |
                   D3DPSHADECAPS_SPECULARGOURAUDRGB | D3DPSHADECAPS_ALPHAFLATBLEND | D3DPSHADECAPS_ALPHAGOURAUDBLEND |
                   D3DPSHADECAPS_FOGFLAT | D3DPSHADECAPS_FOGGOURAUD,
    .dwTextureCaps = D3DPTEXTURECAPS_PERSPECTIVE | D3DPTEXTURECAPS_ALPHA | D3DPTEXTURECAPS_TRANSPARENCY |
                     D3DPTEXTURECAPS_TEXREPEATNOTSCALEDBYSIZE | D3DPTEXTURECAPS_PROJECTED | D3DPTEXTURECAPS_CUBEMAP |
                     D3DPTEXTURECAPS_VOLUMEMAP | D3DPTEXTURECAPS_MIPMAP | D3DPTEXTURECAPS_MIPVOLUMEMAP |
                     D3DPTEXTURECAPS_MIPCUBEMAP,
    .dwTextureFilterCaps = D3DPTFILTERCAPS_NEAREST | D3DPTFILTERCAPS_LINEAR | D3DPTFILTERCAPS_MIPNEAREST |
                           D3DPTFILTERCAPS_MIPLINEAR | D3DPTFILTERCAPS_LINEARMIPNEAREST | D3DPTFILTERCAPS_LINEARMIPLINEAR |
                           D3DPTFILTERCAPS_MINFPOINT | D3DPTFILTERCAPS_MINFLINEAR | D3DPTFILTERCAPS_MINFANISOTROPIC |
                           D3DPTFILTERCAPS_MIPFPOINT | D3DPTFILTERCAPS_MIPFLINEAR | D3DPTFILTERCAPS_MAGFPOINT |
                           D3DPTFILTERCAPS_MAGFLINEAR | D3DPTFILTERCAPS_MAGFANISOTROPIC,
    .dwTextureBlendCaps = D3DPTBLENDCAPS_DECAL | D3DPTBLENDCAPS_MODULATE | D3DPTBLENDCAPS_DECALALPHA |
                          D3DPTBLENDCAPS_MODULATEALPHA | D3DPTBLENDCAPS_COPY | D3DPTBLENDCAPS_ADD,
    .dwTextureAddressCaps = D3DPTADDRESSCAPS_WRAP | D3DPTADDRESSCAPS_MIRROR | D3DPTADDRESSCAPS_CLAMP |
                            D3DPTADDRESSCAPS_BORDER | D3DPTADDRESSCAPS_INDEPENDENTUV | D3DPTADDRESSCAPS_MIRRORONCE,
    .dwStippleWidth = 0,
    .dwStippleHeight = 0,
};
static_assert(kDescribed == 0x1E3 && kDeviceCaps == 0x8AEF1);
static_assert(kPrimitiveCaps.dwMiscCaps == 0x102CF3 && kPrimitiveCaps.dwRasterCaps == 0x7F349A7);
static_assert(kPrimitiveCaps.dwShadeCaps == 0xC528A && kPrimitiveCaps.dwTextureCaps == 0x1EC4D);
static_assert(kPrimitiveCaps.dwTextureFilterCaps == 0x703073F && kPrimitiveCaps.dwTextureBlendCaps == 0xCF &&
              kPrimitiveCaps.dwTextureAddressCaps == 0x3F);

constexpr uint32_t kLargestTexture = 2048;
constexpr float kGuardBand = 8160;
constexpr uint32_t kTextureUnits = 4;

void FillD3dCallbacks(CDdDriver* driver) {
  driver->d3dCallbacks = {
      .dwSize = sizeof(D3DNTHAL_CALLBACKS), .ContextCreate = DdNotThere, .ContextDestroy = DdNotThere, .others = {}};
  driver->d3dCallbacks2.dwSize = sizeof(D3DNTHAL_CALLBACKS2);
  driver->d3dCallbacks3 = {.dwSize = sizeof(D3DNTHAL_CALLBACKS3),
                           .dwFlags = 0xC,
                           .ValidateTextureStageState = DdNotThere,
                           .DrawPrimitives2 = DdNotThere};
  driver->miscellaneous2Callbacks = {.dwSize = sizeof(DD_MISCELLANEOUS2CALLBACKS),
                                     .dwFlags = DDHAL_MISC2CB32_CREATESURFACEEX | DDHAL_MISC2CB32_GETDRIVERSTATE |
                                                DDHAL_MISC2CB32_DESTROYDDLOCAL,
                                     .CreateSurfaceEx = DdNothingToKeep,
                                     .GetDriverState = DdNotThere,
                                     .DestroyDDLocal = DdNothingToKeep};
}

void FillBufferCallbacks(CDdDriver* driver) {
  driver->d3dBufferCallbacks = {.dwSize = sizeof(DD_D3DBUFCALLBACKS),
                                .dwFlags = 0x1F,
                                .CanCreateD3DBuffer = DdNotThere,
                                .CreateD3DBuffer = DdNotThere,
                                .DestroyD3DBuffer = DdNotThere,
                                .LockD3DBuffer = DdNotThere,
                                .UnlockD3DBuffer = DdNotThere};
}

void FillDeviceDescription(CDdDriver* driver) {
  const CPdev* pdev = driver->pdev;
  const uint32_t buffers = EngineBuffers(pdev);
  D3DPRIMCAPS primitives = kPrimitiveCaps;
  primitives.dwRasterCaps |= WordWhen(IsOn(pdev, Setting::MipmapLodBias), D3DPRASTERCAPS_MIPMAPLODBIAS);
  primitives.dwTextureCaps |= WordWhen(IsOn(pdev, Setting::np2Conditional), D3DPTEXTURECAPS_NONPOW2CONDITIONAL);

  D3DNTHALDEVICEDESC_V1& device = driver->d3dDriverData.hwCaps;
  device.dwSize = sizeof device;
  device.dwFlags = kDescribed;
  device.dcmColorModel = D3DCOLOR_RGB;
  device.dwDevCaps = kDeviceCaps | WordWhen(IsOn(pdev, Setting::HwTransformLight), D3DDEVCAPS_HWTRANSFORMANDLIGHT) |
                     WordWhen(IsOn(pdev, Setting::HwPureDevice), D3DDEVCAPS_PUREDEVICE) |
                     WordWhen(HasNonLocalTextures(pdev), D3DDEVCAPS_TEXTURENONLOCALVIDMEM) |
                     WordWhen(buffers & kVertexBuffers, D3DDEVCAPS_HWVERTEXBUFFER) |
                     WordWhen(buffers & kIndexBuffers, D3DDEVCAPS_HWINDEXBUFFER);
  device.dtcTransformCaps.dwSize = sizeof device.dtcTransformCaps;
  device.dlcLightingCaps.dwSize = sizeof device.dlcLightingCaps;
  device.dpcLineCaps = device.dpcTriCaps = primitives;
  device.dwDeviceRenderBitDepth = DDBD_16 | DDBD_32;
  device.dwDeviceZBufferBitDepth = DDBD_16;
  device.dwMaxVertexCount = 0x8000;
  driver->d3dDriverData.dwSize = sizeof driver->d3dDriverData;
}

void FillExtendedCaps(CDdDriver* driver) {
  const float guardBand = IsOn(driver->pdev, Setting::GuardBandClipping) ? kGuardBand : 0;
  driver->d3dExtendedCaps = {.dwSize = sizeof(D3DHAL_D3DEXTENDEDCAPS),
                             .dwMinTextureWidth = 1,
                             .dwMaxTextureWidth = kLargestTexture,
                             .dwMinTextureHeight = 1,
                             .dwMaxTextureHeight = kLargestTexture,
                             .dwMaxTextureRepeat = 255,
                             .dwMaxTextureAspectRatio = kLargestTexture,
                             .dwMaxAnisotropy = 2,
                             .dvGuardBandLeft = guardBand ? -guardBand : 0,
                             .dvGuardBandTop = guardBand ? -guardBand : 0,
                             .dvGuardBandRight = guardBand,
                             .dvGuardBandBottom = guardBand,
                             .dwStencilCaps = kAllStencilOperations,
                             .dwFVFCaps = 8,  // sets of texture coordinates
                             .dwTextureOpCaps = kAllTextureOperations,
                             .wMaxTextureBlendStages = kTextureUnits,
                             .wMaxSimultaneousTextures = kTextureUnits,
                             .dwMaxActiveLights = 12,
                             .wMaxUserClipPlanes = 6,
                             .wMaxVertexBlendMatrices = 4,
                             .dwVertexProcessingCaps = kAllVertexProcessing};
}

// The newer runtimes' view of the same.
void DdFillCaps8(CDdDriver* driver) {
  const CPdev* pdev = driver->pdev;
  const DDNTCORECAPS& general = driver->halInfo.ddCaps;
  const D3DNTHALDEVICEDESC_V1& device = driver->d3dDriverData.hwCaps;
  const D3DPRIMCAPS& triangles = device.dpcTriCaps;
  const D3DHAL_D3DEXTENDEDCAPS& extended = driver->d3dExtendedCaps;
  const bool hasStreams = SettingValue(pdev, Setting::VertexBuffers) & (kVertexBuffers | kIndexBuffers);
  driver->d3dCaps8 = {
      .Caps = general.dwCaps,
      .Caps2 = general.dwCaps2,
      .Caps3 = driver->caps3,
      .CursorCaps = D3DCURSORCAPS_COLOR | D3DCURSORCAPS_LOWRES,
      .DevCaps = device.dwDevCaps,
      .PrimitiveMiscCaps = triangles.dwMiscCaps,
      .RasterCaps = triangles.dwRasterCaps,
      .ZCmpCaps = triangles.dwZCmpCaps,
      .SrcBlendCaps = triangles.dwSrcBlendCaps,
      .DestBlendCaps = triangles.dwDestBlendCaps,
      .AlphaCmpCaps = triangles.dwAlphaCmpCaps,
      .ShadeCaps = triangles.dwShadeCaps,
      .TextureCaps = triangles.dwTextureCaps,
      .TextureFilterCaps = triangles.dwTextureFilterCaps,
      .CubeTextureFilterCaps = triangles.dwTextureFilterCaps,
      .VolumeTextureFilterCaps = triangles.dwTextureFilterCaps,
      .TextureAddressCaps = triangles.dwTextureAddressCaps,
      .VolumeTextureAddressCaps = kPrimitiveCaps.dwTextureAddressCaps,
      .LineCaps = kAllLineCaps,
      .MaxTextureWidth = extended.dwMaxTextureWidth,
      .MaxTextureHeight = extended.dwMaxTextureHeight,
      .MaxVolumeExtent = kLargestTexture,
      .MaxTextureRepeat = extended.dwMaxTextureRepeat,
      .MaxTextureAspectRatio = extended.dwMaxTextureAspectRatio,
      .MaxAnisotropy = extended.dwMaxAnisotropy,
      .MaxVertexW = extended.dvMaxVertexW,
      .GuardBandLeft = extended.dvGuardBandLeft,
      .GuardBandTop = extended.dvGuardBandTop,
      .GuardBandRight = extended.dvGuardBandRight,
      .GuardBandBottom = extended.dvGuardBandBottom,
      .ExtentsAdjust = extended.dvExtentsAdjust,
      .StencilCaps = extended.dwStencilCaps,
      .FVFCaps = extended.dwFVFCaps | D3DFVFCAPS_PSIZE,
      .TextureOpCaps = extended.dwTextureOpCaps,
      .MaxTextureBlendStages = extended.wMaxTextureBlendStages,
      .MaxSimultaneousTextures = extended.wMaxSimultaneousTextures,
      .VertexProcessingCaps = extended.dwVertexProcessingCaps,
      .MaxActiveLights = extended.dwMaxActiveLights,
      .MaxUserClipPlanes = extended.wMaxUserClipPlanes,
      .MaxVertexBlendMatrices = extended.wMaxVertexBlendMatrices,
      .MaxVertexBlendMatrixIndex = 0x1F,
      .MaxPointSize = 2048,
      .MaxPrimitiveCount = 0x7FFFFFFF,
      .MaxVertexIndex = 0x7FFFFFFF,
      .MaxStreams = hasStreams ? 8u : 1u,
      .MaxStreamStride = 65535,
      .VertexShaderVersion = IsOn(pdev, Setting::VertexShader) ? 0xFFFE0101 : 0xFFFE0000,
      .MaxVertexShaderConst = 256,
      .PixelShaderVersion = 0xFFFF0103,
      .MaxPixelShaderValue = 1,
  };
}

void DdFillCaps9(CDdDriver* driver) {
  driver->d3dCaps9 = {};
  static_cast<D3DCAPS8&>(driver->d3dCaps9) = driver->d3dCaps8;
  driver->d3dCaps9.DevCaps2 = D3DDEVCAPS2_STREAMOFFSET;
  driver->d3dCaps9.DeclTypes = D3DDTCAPS_UBYTE4;
  driver->d3dCaps9.NumSimultaneousRTs = 1;
}

void DdFillD3dCaps(CDdDriver* driver) {
  FillDeviceDescription(driver);
  FillExtendedCaps(driver);
  DdFillCaps8(driver);
  DdFillCaps9(driver);
  // Only what the older runtimes see.
  driver->d3dExtendedCaps.wMaxSimultaneousTextures = static_cast<uint16_t>(SettingValue(driver->pdev, Setting::TEPipeSelect));
}

// ---- Formats --------------------------------------------------------------------------------------------------------

constexpr DDPIXELFORMAT Colour(DWORD bits, DWORD red, DWORD green, DWORD blue, DWORD alpha = 0) {
  return {sizeof(DDPIXELFORMAT), DDPF_RGB | WordWhen(alpha, DDPF_ALPHAPIXELS), 0, {bits}, {red}, {green}, {blue}, {alpha}};
}
constexpr DDPIXELFORMAT Bump(DWORD du, DWORD dv, DWORD luminance = 0) {
  return {sizeof(DDPIXELFORMAT), DDPF_BUMPDUDV | WordWhen(luminance, DDPF_BUMPLUMINANCE), 0, {16}, {du}, {dv}, {luminance}, {}};
}
constexpr DDPIXELFORMAT Coded(DWORD code) { return {sizeof(DDPIXELFORMAT), DDPF_FOURCC, code, {}, {}, {}, {}, {}}; }
constexpr DDPIXELFORMAT Luminance(DWORD bits, DWORD mask) {
  return {sizeof(DDPIXELFORMAT), DDPF_LUMINANCE, 0, {bits}, {mask}, {}, {}, {}};
}
constexpr DDPIXELFORMAT Depth(DWORD bits, DWORD depth, DWORD stencilBits = 0, DWORD stencil = 0) {
  return {sizeof(DDPIXELFORMAT), DDPF_ZBUFFER | WordWhen(stencilBits, DDPF_STENCILBUFFER), 0, {bits}, {stencilBits}, {depth},
          {stencil}, {}};
}

constexpr DDPIXELFORMAT kTextureFormats[] = {
    Colour(16, 0x7C00, 0x3E0, 0x1F),
    Colour(16, 0x7C00, 0x3E0, 0x1F, 0x8000),
    Colour(16, 0xF00, 0xF0, 0xF, 0xF000),
    Colour(16, 0xF800, 0x7E0, 0x1F),
    Colour(32, 0xFF0000, 0xFF00, 0xFF),
    Colour(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000),
    Bump(0xFF, 0xFF00),
    Bump(0x1F, 0x3E0, 0xFC00),
    Coded(FourCC("DXT1")),
    Coded(FourCC("DXT2")),
    Coded(FourCC("DXT3")),
    Coded(FourCC("DXT4")),
    Coded(FourCC("DXT5")),
    Luminance(8, 0xFF),
    Luminance(16, 0xFFFF),
};
constexpr uint32_t kTextureFormatCount = sizeof kTextureFormats / sizeof *kTextureFormats;
static_assert(kTextureFormatCount == 15);

constexpr DDPIXELFORMAT kDepthFormats[] = {
    Depth(16, 0xFFFF),
    Depth(16, 0xFFFE, 1, 0x1),
    Depth(32, 0xFFFFFF, 4, 0xF0000000),
    Depth(32, 0xFFFFFF, 8, 0xFF000000),
};

constexpr DWORD kSampled = D3DFORMAT_OP_TEXTURE;
constexpr DWORD kFlatOrVolume = kSampled | D3DFORMAT_OP_VOLUMETEXTURE;
constexpr DWORD kEveryTexture = kFlatOrVolume | D3DFORMAT_OP_CUBETEXTURE;
constexpr DWORD kDrawnTexture = kEveryTexture | D3DFORMAT_OP_OFFSCREEN_RENDERTARGET;
constexpr DWORD kDeepColour = kEveryTexture | D3DFORMAT_OP_CONVERT_TO_ARGB | D3DFORMAT_MEMBEROFGROUP_ARGB;
constexpr DWORD kColour = kDeepColour | D3DFORMAT_OP_OFFSCREEN_RENDERTARGET | D3DFORMAT_OP_OFFSCREENPLAIN;
constexpr DWORD kShown = D3DFORMAT_OP_DISPLAYMODE | D3DFORMAT_OP_3DACCELERATION;
constexpr DWORD kShownDeepColour = kDeepColour | D3DFORMAT_OP_OFFSCREEN_RENDERTARGET | kShown;
constexpr DWORD kFilm = D3DFORMAT_OP_OFFSCREEN_RENDERTARGET | D3DFORMAT_OP_CONVERT_TO_ARGB | D3DFORMAT_OP_OFFSCREENPLAIN;
constexpr DWORD kDepth = D3DFORMAT_OP_ZSTENCIL | D3DFORMAT_OP_ZSTENCIL_WITH_ARBITRARY_COLOR_DEPTH;
static_assert(kColour == 0x8600F && kDeepColour == 0x82007 && kShownDeepColour == 0x82C0F && kFilm == 0x6008 && kDepth == 0xC0);

// Of all chips. Films stand before the compressed formats on the first chips, and at the end on later ones.
struct FormatUse { DWORD format, operations; };
constexpr FormatUse kColourUses[] = {
    {D3DFMT_A8R8G8B8, kColour},       {D3DFMT_X8R8G8B8, kColour | kShown}, {D3DFMT_R5G6B5, kColour | kShown},
    {D3DFMT_A1R5G5B5, kColour},       {D3DFMT_X1R5G5B5, kColour},          {D3DFMT_A4R4G4B4, kDrawnTexture},
    {D3DFMT_A8, kEveryTexture},       {D3DFMT_X4R4G4B4, kDrawnTexture},    {D3DFMT_A2B10G10R10, kDeepColour},
    {D3DFMT_L8, kDrawnTexture},       {D3DFMT_A8L8, kDrawnTexture},        {D3DFMT_V8U8, kFlatOrVolume},
    {D3DFMT_L6V5U5, kSampled},        {D3DFMT_X8L8V8U8, kFlatOrVolume},    {D3DFMT_Q8W8V8U8, kFlatOrVolume},
    {D3DFMT_A2W10V10U10, kFlatOrVolume},
};
constexpr FormatUse kFilmUses[] = {{FourCC("UYVY"), kFilm}, {FourCC("YUY2"), kFilm}};
constexpr FormatUse kOtherUses[] = {
    {FourCC("DXT1"), kEveryTexture}, {FourCC("DXT2"), kEveryTexture}, {FourCC("DXT3"), kEveryTexture},
    {FourCC("DXT4"), kEveryTexture}, {FourCC("DXT5"), kEveryTexture}, {D3DFMT_D24S8, kDepth},
    {D3DFMT_D24X8, kDepth},          {D3DFMT_D16, kDepth},            {D3DFMT_D24X4S4, kDepth},
    {D3DFMT_VERTEXDATA, 0},          {D3DFMT_INDEX16, 0},             {D3DFMT_INDEX32, 0},
    {PrivateFormat(1), kSampled},    {PrivateFormat(2), kDrawnTexture},
};
constexpr FormatUse kCommandUses[] = {{PrivateFormat(3), kDrawnTexture}};  // later chips only
constexpr FormatUse kDeepDisplayUses[] = {{D3DFMT_A2R10G10B10, kShownDeepColour}};
constexpr uint32_t kMostFormats = 34;

uint32_t FormatCount(const CPdev* pdev) { return ChipRevision(pdev->chipWord) < 4 ? kMostFormats - 1 : kMostFormats; }

template <size_t count>
DDPIXELFORMAT* Append(DDPIXELFORMAT* formats, const FormatUse (&uses)[count]) {
  for (const FormatUse& use : uses) {
    *formats++ = {sizeof(DDPIXELFORMAT), DDPF_D3DFORMAT, use.format, {}, {use.operations}, {}, {}, {}};
  }
  return formats;
}

void FillFormats(DDPIXELFORMAT* next, bool isFirstChip) {
  next = Append(next, kColourUses);
  if (isFirstChip) next = Append(next, kFilmUses);
  next = Append(next, kOtherUses);
  if (!isFirstChip) next = Append(next, kCommandUses);
  next = Append(next, kDeepDisplayUses);
  if (!isFirstChip) Append(next, kFilmUses);
}

bool HasDeepDesktop(const CPdev* pdev) {
  return pdev->transform.active && pdev->transform.flags & (kTransformAskDepth | kTransformTables);
}

// The two halves of dwGBitMask are the sample counts of flipped and of copied surfaces. Only the first head has any.
void DdAdjustFormatOps(const CPdev* pdev, DDPIXELFORMAT* formats, uint32_t count) {
  for (uint32_t i = 0; i < count; ++i) {
    DDPIXELFORMAT& format = formats[i];
    if (format.dwGBitMask) format.dwGBitMask = pdev->headIndex == 0 ? 1u << 16 | 1 : 0;
    if (format.dwFourCC == D3DFMT_A2R10G10B10 && !HasDeepDesktop(pdev)) {
      format.dwOperations &= ~D3DFORMAT_OP_OFFSCREEN_RENDERTARGET;
    }
  }
}

void FillFormatLists(CDdDriver* driver) {
  constexpr DWORD kMipmapped = DDSCAPS_TEXTURE | DDSCAPS_MIPMAP | DDSCAPS_COMPLEX;
  driver->d3dDriverData.dwNumTextureFormats = driver->textureFormatCount;
  driver->d3dDriverData.lpTextureFormats = driver->textureFormats;
  for (uint32_t i = 0; i < driver->textureFormatCount; ++i) {
    DDSURFACEDESC& description = driver->textureFormats[i];
    description = {};
    description.dwSize = sizeof description;
    description.dwFlags = DDSD_CAPS | DDSD_PIXELFORMAT;
    description.ddpfPixelFormat = kTextureFormats[i];
    description.ddsCaps.dwCaps = kTextureFormats[i].dwFlags & DDPF_BUMPDUDV ? DWORD{DDSCAPS_TEXTURE} : kMipmapped;
  }
  driver->depthFormats.count = sizeof kDepthFormats / sizeof *kDepthFormats;
  __builtin_memcpy(driver->depthFormats.formats, kDepthFormats, sizeof kDepthFormats);
  if (driver->formatCount) {
    FillFormats(driver->formats, ChipRevision(driver->pdev->chipWord) < 4);
    DdAdjustFormatOps(driver->pdev, driver->formats, driver->formatCount);
  }
}

// ---- Video ----------------------------------------------------------------------------------------------------------

void DdFillMoCompCallbacks(CDdDriver* driver) {
  driver->motionCompCallbacks = {.dwSize = sizeof(DD_MOTIONCOMPCALLBACKS),
                                 .dwFlags = 0x3FF,
                                 .GetMoCompGuids = DdNotThere,
                                 .GetMoCompFormats = DdNotThere,
                                 .CreateMoComp = DdNotThere,
                                 .GetMoCompBuffInfo = DdNotThere,
                                 .GetInternalMoCompInfo = DdNotThere,
                                 .BeginMoCompFrame = DdNotThere,
                                 .EndMoCompFrame = DdNotThere,
                                 .RenderMoComp = DdNotThere,
                                 .QueryMoCompStatus = DdNotThere,
                                 .DestroyMoComp = DdNotThere};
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
                                .CanCreateVideoPort = DdNotThere,
                                .CreateVideoPort = DdNotThere,
                                .FlipVideoPort = DdNotThere,
                                .GetVideoPortBandwidth = DdNotThere,
                                .GetVideoPortInputFormats = DdNotThere,
                                .GetVideoPortOutputFormats = DdNotThere,
                                .GetVideoPortField = DdNotThere,
                                .GetVideoPortConnectInfo = DdNotThere,
                                .DestroyVideoPort = DdNotThere,
                                .GetVideoPortFlipStatus = DdNotThere,
                                .UpdateVideoPort = DdNotThere,
                                .WaitForVideoPortSync = DdNotThere,
                                .GetVideoSignalStatus = DdNotThere};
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
  driver->kernelCallbacks = {
      .dwSize = sizeof(DD_KERNELCALLBACKS), .dwFlags = 3, .SyncSurfaceData = DdNotThere, .SyncVideoPortData = DdNotThere};
  driver->kernelCaps = {.dwSize = sizeof(DDKERNELCAPS), .dwCaps = 0x166, .dwIRQCaps = 5};
}

}  // namespace

// ---- The object -----------------------------------------------------------------------------------------------------

CDdDriver::CDdDriver(CPdev* device) : pdev(device) {
  textureFormats = static_cast<DDSURFACEDESC*>(DevAlloc(kTextureFormatCount * sizeof(DDSURFACEDESC)));
  if (textureFormats) textureFormatCount = kTextureFormatCount;
  formats = static_cast<DDPIXELFORMAT*>(DevAlloc(FormatCount(device) * sizeof(DDPIXELFORMAT)));
  if (formats) formatCount = FormatCount(device);
}

CDdDriver::~CDdDriver() {
  DevFree(textureFormats);
  DevFree(formats);
}

uint32_t DdDriverBuild(CDdDriver* driver) {
  FillD3dCallbacks(driver);
  DdFillCallbacks(driver);
  FillBufferCallbacks(driver);
  DdFillD3dCaps(driver);
  FillFormatLists(driver);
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
  return SettingValue(driver->pdev, Setting::VPEEnable);
}

BOOL DdDriverModuleInit(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  pdev->ddDriver = new CDdDriver(pdev);
  if (!pdev->ddDriver) return FALSE;
  DdDriverBuild(pdev->ddDriver);
  return TRUE;
}

void DdDriverModuleCleanup(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  delete pdev->ddDriver;
  pdev->ddDriver = nullptr;
}

// ---- What the runtime asks anew each time ---------------------------------------------------------------------------

namespace {

void FourCCListAppend(DWORD* count, DWORD* codes, DWORD code) {
  if (codes) codes[*count] = code;
  ++*count;
}

// In MB. DirectDraw's heap lies in memory of the machine, and takes half of what there is beyond 64 MB.
int32_t AgpHeapSize(const CPdev* pdev) {
  constexpr uint32_t kFirstLargeBoard = 0x501;
  const MiniportShared* shared = pdev->shared;
  const auto option = static_cast<int32_t>(SettingValue(pdev, Setting::AGPSize));
  if (option != -1) return option;
  const auto localSize = static_cast<int32_t>(shared->heapLocalBytes >> 20);
  int32_t size = shared->boardLevel < kFirstLargeBoard ? 16 : 128;
  if (shared->boardLevel == 0x500) size = localSize < 128 ? 16 : 32;
  const uint64_t machine = (uint64_t{shared->systemMemorySize[1]} << 32 | shared->systemMemorySize[0]) >> 20;
  if (machine <= 64) {
    size = 16;
  } else if (const uint64_t half = (machine - 64) / 2; half < static_cast<uint64_t>(size)) {
    size = static_cast<int32_t>(half);
  }
  return size < localSize - 12 ? size : localSize - 12;
}

}  // namespace

void DdFillFourCCs(CDdDriver*, DWORD* count, DWORD* codes) {
  *count = 0;
  for (DWORD code : {FourCC("YUY2"), FourCC("UYVY"), FourCC("YV12"), FourCC("NV12")}) FourCCListAppend(count, codes, code);
}

void DdFillAgpHeap(CDdDriver* driver, DWORD* count, VIDEOMEMORY* heaps) {
  constexpr DWORD kNotInHeap = DDSCAPS_BACKBUFFER | DDSCAPS_FRONTBUFFER | DDSCAPS_OVERLAY;
  static_assert(kNotInHeap == 0xA4);
  CPdev* pdev = driver->pdev;
  *count = 0;
  if (!(pdev->shared->capabilities & kCapNonLocalHeap) || pdev->headIndex != 0 || ChipRevision(pdev->chipWord) >= 32) return;
  const int32_t size = AgpHeapSize(pdev);
  if (size <= 0) return;
  pdev->aggregate->nonLocalHeapIndex = 0;
  *count = 1;
  if (!heaps) return;
  *heaps = {.dwFlags = VIDMEM_ISLINEAR | VIDMEM_ISNONLOCAL | VIDMEM_ISWC,
            .fpStart = 0,
            .fpEnd = (static_cast<uint32_t>(size) << 20) - 1,
            .ddsCaps = kNotInHeap,
            .ddsCapsAlt = kNotInHeap,
            .lpHeap = nullptr};
  pdev->aggregate->nonLocalHeap = heaps;
}

void DdFillPrimaryMemoryInfo(CDdDriver* driver) {
  CPdev* pdev = driver->pdev;
  CDevSurface& primary = pdev->draw2d->primary;
  const uint32_t shift = pdev->transform.active && pdev->transform.flags & kTransformDoubled ? 1 : 0;  // the mode is the picture's
  VIDEOMEMORYINFO& memory = driver->halInfo.vmiData;
  memory.fpPrimary = 0;
  memory.dwDisplayWidth = pdev->width >> shift;
  memory.dwDisplayHeight = pdev->height >> shift;
  memory.lDisplayPitch = SurfacePitch(primary.layout);
  memory.pvPrimary = SurfaceGetAddress(&primary, nullptr, 1, 0);
  if (memory.pvPrimary) DevSurfaceUnmap(&primary);
}

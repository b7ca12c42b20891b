/*
 * Fills the driver object with what a device announces for Direct3D: callback tables, capabilities
 * for three generations of runtimes, and lists of texture, depth and extended formats. DdFillD3d
 * runs the steps. The capabilities build on one another: constants and settings make the device
 * description and the extended capabilities, DdFillCaps8 gathers these together with DirectDraw's
 * general ones, and DdFillCaps9 copies that result. DirectDraw's ddCaps and caps3 therefore have
 * to be final before DdFillD3d runs, and so do the counts of formats, which decide how much of the
 * lists is written.
 */
#include "driver/core/chip_revision.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/dd_capabilities.h"
#include "driver/surface/dma_transfer.h"

// Blocks of the interface leave most of their members empty.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

namespace {

// Tells the runtime which members of the device description count. The transform and lighting
// blocks have no bit here, although FillDeviceDescription sets their sizes.
constexpr DWORD kDescribed = D3DDD_COLORMODEL | D3DDD_DEVCAPS | D3DDD_LINECAPS | D3DDD_TRICAPS |
                             D3DDD_DEVICERENDERBITDEPTH | D3DDD_DEVICEZBUFFERBITDEPTH;
// The part that holds for each device. Bits that hang on a setting, the head or the engine's
// buffers are added in FillDeviceDescription, so they don't belong in this word.
constexpr DWORD kDeviceCaps = D3DDEVCAPS_FLOATTLVERTEX | D3DDEVCAPS_EXECUTESYSTEMMEMORY |
                              D3DDEVCAPS_EXECUTEVIDEOMEMORY | D3DDEVCAPS_TLVERTEXSYSTEMMEMORY |
                              D3DDEVCAPS_TLVERTEXVIDEOMEMORY | D3DDEVCAPS_TEXTUREVIDEOMEMORY |
                              D3DDEVCAPS_DRAWPRIMTLVERTEX | D3DDEVCAPS_CANRENDERAFTERFLIP | D3DDEVCAPS_DRAWPRIMITIVES2 |
                              D3DDEVCAPS_DRAWPRIMITIVES2EX | D3DDEVCAPS_HWRASTERIZATION;
// The starting point for lines and triangles alike. FillDeviceDescription adds two bits by setting
// to a copy of it, one for the mipmap bias and one for texture sizes; the constant itself stays as
// it is.
constexpr D3DPRIMCAPS kPrimitiveCaps = {
    .dwSize = sizeof(D3DPRIMCAPS),
    .dwMiscCaps = D3DPMISCCAPS_MASKPLANES | D3DPMISCCAPS_MASKZ | D3DPMISCCAPS_CULLNONE | D3DPMISCCAPS_CULLCW |
                  D3DPMISCCAPS_CULLCCW | D3DPMISCCAPS_COLORWRITEENABLE | D3DPMISCCAPS_TSSARGTEMP |
                  D3DPMISCCAPS_BLENDOP | D3DPMISCCAPS_FOGINFVF | D3DPMISCCAPS_FOGVERTEXCLAMPED,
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
                           D3DPTFILTERCAPS_MIPLINEAR | D3DPTFILTERCAPS_LINEARMIPNEAREST |
                           D3DPTFILTERCAPS_LINEARMIPLINEAR | D3DPTFILTERCAPS_MINFPOINT | D3DPTFILTERCAPS_MINFLINEAR |
                           D3DPTFILTERCAPS_MINFANISOTROPIC | D3DPTFILTERCAPS_MIPFPOINT | D3DPTFILTERCAPS_MIPFLINEAR |
                           D3DPTFILTERCAPS_MAGFPOINT | D3DPTFILTERCAPS_MAGFLINEAR | D3DPTFILTERCAPS_MAGFANISOTROPIC,
    .dwTextureBlendCaps = D3DPTBLENDCAPS_DECAL | D3DPTBLENDCAPS_MODULATE | D3DPTBLENDCAPS_DECALALPHA |
                          D3DPTBLENDCAPS_MODULATEALPHA | D3DPTBLENDCAPS_COPY | D3DPTBLENDCAPS_ADD,
    .dwTextureAddressCaps = D3DPTADDRESSCAPS_WRAP | D3DPTADDRESSCAPS_MIRROR | D3DPTADDRESSCAPS_CLAMP |
                            D3DPTADDRESSCAPS_BORDER | D3DPTADDRESSCAPS_INDEPENDENTUV | D3DPTADDRESSCAPS_MIRRORONCE,
    .dwStippleWidth = 0,
    .dwStippleHeight = 0,
};
// The sums pin the words bit by bit, so that a flag added or lost by accident stops the build.
// 0x1E3, for example, is 1 + 2 + 0x20 + 0x40 + 0x80 + 0x100, the six flags of kDescribed. Whoever
// changes a list on purpose changes its sum as well.
static_assert(kDescribed == 0x1E3 && kDeviceCaps == 0x8AEF1);
static_assert(kPrimitiveCaps.dwMiscCaps == 0x102CF3 && kPrimitiveCaps.dwRasterCaps == 0x7F349A7);
static_assert(kPrimitiveCaps.dwShadeCaps == 0xC528A && kPrimitiveCaps.dwTextureCaps == 0x1EC4D);
static_assert(kPrimitiveCaps.dwTextureFilterCaps == 0x703073F && kPrimitiveCaps.dwTextureBlendCaps == 0xCF &&
              kPrimitiveCaps.dwTextureAddressCaps == 0x3F);

// How far triangles may reach beyond the origin on each side before they have to be clipped. It is
// announced with a minus sign for left and top.
constexpr float kGuardBand = 8160;
// Used both for the blend stages and for the textures used at once. The second number is replaced
// for the older runtimes at the end of DdFillD3dCaps.
constexpr uint32_t kTextureUnits = 4;

// Assigning a whole table clears the entries that aren't named. Of d3dCallbacks2 only the size is
// set, so the rest of it stays as it was in the driver object.
void FillD3dCallbacks(CDdDriver* driver) {
  driver->d3dCallbacks = {.dwSize = sizeof(D3DNTHAL_CALLBACKS),
                          .ContextCreate = D3dContextCreate,
                          .ContextDestroy = D3dContextDestroy,
                          .others = {}};
  driver->d3dCallbacks2.dwSize = sizeof(D3DNTHAL_CALLBACKS2);
  driver->d3dCallbacks3 = {.dwSize = sizeof(D3DNTHAL_CALLBACKS3),
                           .dwFlags = 0xC,
                           .ValidateTextureStageState = D3dValidateTextureStageState,
                           .DrawPrimitives2 = D3dDrawPrimitives2};
  // Flags and entries go together: the runtime looks at an entry when its bit is set, so a
  // callback added here needs its flag too.
  driver->miscellaneous2Callbacks = {.dwSize = sizeof(DD_MISCELLANEOUS2CALLBACKS),
                                     .dwFlags = DDHAL_MISC2CB32_CREATESURFACEEX | DDHAL_MISC2CB32_GETDRIVERSTATE |
                                                DDHAL_MISC2CB32_DESTROYDDLOCAL,
                                     .CreateSurfaceEx = DdCreateSurfaceEx,
                                     .GetDriverState = DdGetDriverState,
                                     .DestroyDDLocal = DdDestroyDDLocal};
}

// The five low bits of the flags stand against the five entries below. An entry without its bit
// would not be used.
void FillBufferCallbacks(CDdDriver* driver) {
  driver->d3dBufferCallbacks = {.dwSize = sizeof(DD_D3DBUFCALLBACKS),
                                .dwFlags = 0x1F,
                                .CanCreateD3DBuffer = DdCanCreateD3DBuffer,
                                .CreateD3DBuffer = DdCreateD3DBuffer,
                                .DestroyD3DBuffer = DdDestroyD3DBuffer,
                                .LockD3DBuffer = DdLockD3DBuffer,
                                .UnlockD3DBuffer = DdUnlockD3DBuffer};
}

void FillDeviceDescription(CDdDriver* driver) {
  const CPdev* pdev = driver->pdev;
  const uint32_t buffers = EngineBuffers(pdev);
  D3DPRIMCAPS primitives = kPrimitiveCaps;
  // These two go into the local copy before it is assigned to lines and triangles. DdFillCaps8
  // reads the triangles' words, and so takes over both bits without asking the settings again.
  primitives.dwRasterCaps |= WordWhen(IsOn(pdev, Setting::MipmapLodBias), D3DPRASTERCAPS_MIPMAPLODBIAS);
  primitives.dwTextureCaps |= WordWhen(IsOn(pdev, Setting::np2Conditional), D3DPTEXTURECAPS_NONPOW2CONDITIONAL);

  D3DNTHALDEVICEDESC_V1& device = driver->d3dDriverData.hwCaps;
  device.dwSize = sizeof device;
  device.dwFlags = kDescribed;
  device.dcmColorModel = D3DCOLOR_RGB;
  // WordWhen takes a bool, so a mask that leaves bit 8 counts as true just as bit 0 does: buffers
  // of 0x100 announces index buffers and no vertex buffers. Textures in the machine's memory are
  // announced on the first head alone, so two heads of one adapter can differ here.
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
  // With the setting on, the band runs from -8160 to 8160 both ways; with it off, the four sides
  // are 0. The test before each minus sign below keeps a zero band from becoming a negative zero,
  // which has its sign bit set.
  const float guardBand = IsOn(driver->pdev, Setting::GuardBandClipping) ? kGuardBand : 0;
  // The whole block is replaced, so members that aren't named become zero. That also undoes what
  // DdFillD3dCaps wrote over wMaxSimultaneousTextures in an earlier run.
  driver->d3dExtendedCaps = {.dwSize = sizeof(D3DHAL_D3DEXTENDEDCAPS),
                             .dwMinTextureWidth = 1,
                             .dwMaxTextureWidth = kTextureReach,
                             .dwMinTextureHeight = 1,
                             .dwMaxTextureHeight = kTextureReach,
                             .dwMaxTextureRepeat = 255,
                             .dwMaxTextureAspectRatio = kTextureReach,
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
  // The references read what the earlier steps left in the driver object. Most words are copied
  // and not worked out again, so a capability is best changed at its source, where the older
  // runtimes get it too.
  const CPdev* pdev = driver->pdev;
  const DDNTCORECAPS& general = driver->halInfo.ddCaps;
  const D3DNTHALDEVICEDESC_V1& device = driver->d3dDriverData.hwCaps;
  const D3DPRIMCAPS& triangles = device.dpcTriCaps;
  const D3DHAL_D3DEXTENDEDCAPS& extended = driver->d3dExtendedCaps;
  // Either kind of buffer is enough: a setting of 0x1, 0x100 or 0x101 gives 8 streams below, and 0
  // gives 1.
  const bool hasStreams = SettingValue(pdev, Setting::VertexBuffers) & (kVertexBuffers | kIndexBuffers);
  // VolumeTextureAddressCaps may come straight from the constant, because no setting touches the
  // address bits. FVFCaps keeps the count of coordinate sets in its low half and adds a flag above
  // it. The shader versions carry major and minor number in their two low bytes: 0xFFFE0101 is
  // vertex shader 1.1, 0xFFFE0000 is none, and 0xFFFF0103 is pixel shader 1.3.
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
      .MaxVolumeExtent = kTextureReach,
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

// D3DCAPS9 begins with the members of D3DCAPS8, so the cast copies just that part. Clearing comes
// first: what the newer structure adds and isn't set below is then zero, whatever an earlier run
// left there.
void DdFillCaps9(CDdDriver* driver) {
  driver->d3dCaps9 = {};
  static_cast<D3DCAPS8&>(driver->d3dCaps9) = driver->d3dCaps8;
  driver->d3dCaps9.DevCaps2 = D3DDEVCAPS2_STREAMOFFSET;
  driver->d3dCaps9.DeclTypes = D3DDTCAPS_UBYTE4;
  driver->d3dCaps9.NumSimultaneousRTs = 1;
}

// The order matters. DdFillCaps8 has to copy the extended capabilities while they still say four
// textures at once, and the last statement then puts the setting in its place. With a setting of
// 2, the older structure says 2 and the newer ones say 4. Calling DdFillCaps8 again by itself
// after this would carry the 2 over, so the whole sequence has to be repeated.
void DdFillD3dCaps(CDdDriver* driver) {
  FillDeviceDescription(driver);
  FillExtendedCaps(driver);
  DdFillCaps8(driver);
  DdFillCaps9(driver);
  // Only what the older runtimes see.
  driver->d3dExtendedCaps.wMaxSimultaneousTextures =
      static_cast<uint16_t>(SettingValue(driver->pdev, Setting::TEPipeSelect));
}

// ---- Formats --------------------------------------------------------------------------------------------------------

constexpr DDPIXELFORMAT Colour(DWORD bits, DWORD red, DWORD green, DWORD blue, DWORD alpha = 0) {
  // The members are given by position, and the masks are unions whose meaning follows from the
  // flags. A mask for alpha also sets the flag for it: 0x7C00, 0x3E0, 0x1F alone is a format with
  // one bit unused, and with 0x8000 added that bit is announced as alpha.
  return {
      sizeof(DDPIXELFORMAT), DDPF_RGB | WordWhen(alpha, DDPF_ALPHAPIXELS), 0, {bits}, {red}, {green}, {blue}, {alpha}};
}
// The width is fixed at 16 bits, so the masks have to fit into that. Luminance takes the place of
// blue: 0x1F, 0x3E0 and 0xFC00 are 5 + 5 + 6 bits.
constexpr DDPIXELFORMAT Bump(DWORD du, DWORD dv, DWORD luminance = 0) {
  return {sizeof(DDPIXELFORMAT),
          DDPF_BUMPDUDV | WordWhen(luminance, DDPF_BUMPLUMINANCE),
          0,
          {16},
          {du},
          {dv},
          {luminance},
          {}};
}
// The code alone says what the format is, so bit count and masks stay zero.
constexpr DDPIXELFORMAT Coded(DWORD code) { return {sizeof(DDPIXELFORMAT), DDPF_FOURCC, code, {}, {}, {}, {}, {}}; }
// The one mask lies where red would be.
constexpr DDPIXELFORMAT Luminance(DWORD bits, DWORD mask) {
  return {sizeof(DDPIXELFORMAT), DDPF_LUMINANCE, 0, {bits}, {mask}, {}, {}, {}};
}
// The width is that of the whole pixel, stencil included. The places differ from those of colours:
// the number of stencil bits comes where red would be, then the depth mask, then the stencil mask.
constexpr DDPIXELFORMAT Depth(DWORD bits, DWORD depth, DWORD stencilBits = 0, DWORD stencil = 0) {
  return {sizeof(DDPIXELFORMAT),
          DDPF_ZBUFFER | WordWhen(stencilBits, DDPF_STENCILBUFFER),
          0,
          {bits},
          {stencilBits},
          {depth},
          {stencil},
          {}};
}

// FillFormatLists copies these by index, so the order here is the order the runtime sees.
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
// The header's constant has to grow with the table, since other code can only know the length from
// there.
static_assert(sizeof kTextureFormats / sizeof *kTextureFormats == kTextureFormatCount);

// The width counts unused bits too: the third entry has 24 bits of depth and 4 of stencil, which
// leaves bits 24 to 27 free. The table is copied whole, so an entry added here needs room in the
// driver's depthFormats.
constexpr DDPIXELFORMAT kDepthFormats[] = {
    Depth(16, 0xFFFF),
    Depth(16, 0xFFFE, 1, 0x1),
    Depth(32, 0xFFFFFF, 4, 0xF0000000),
    Depth(32, 0xFFFFFF, 8, 0xFF000000),
};

// These words are stacked, each one adding uses to an earlier one. A change to kSampled or
// kEveryTexture therefore reaches most of the formats below.
constexpr DWORD kSampled = D3DFORMAT_OP_TEXTURE;
constexpr DWORD kFlatOrVolume = kSampled | D3DFORMAT_OP_VOLUMETEXTURE;
constexpr DWORD kEveryTexture = kFlatOrVolume | D3DFORMAT_OP_CUBETEXTURE;
constexpr DWORD kDrawnTexture = kEveryTexture | D3DFORMAT_OP_OFFSCREEN_RENDERTARGET;
constexpr DWORD kDeepColour = kEveryTexture | D3DFORMAT_OP_CONVERT_TO_ARGB | D3DFORMAT_MEMBEROFGROUP_ARGB;
constexpr DWORD kColour = kDeepColour | D3DFORMAT_OP_OFFSCREEN_RENDERTARGET | D3DFORMAT_OP_OFFSCREENPLAIN;
constexpr DWORD kShown = D3DFORMAT_OP_DISPLAYMODE | D3DFORMAT_OP_3DACCELERATION;
constexpr DWORD kShownDeepColour = kDeepColour | D3DFORMAT_OP_OFFSCREEN_RENDERTARGET | kShown;
// No texture bit: films can be drawn to, converted to RGB and kept in plain surfaces, but aren't
// offered for sampling.
constexpr DWORD kFilm =
    D3DFORMAT_OP_OFFSCREEN_RENDERTARGET | D3DFORMAT_OP_CONVERT_TO_ARGB | D3DFORMAT_OP_OFFSCREENPLAIN;
constexpr DWORD kDepth = D3DFORMAT_OP_ZSTENCIL | D3DFORMAT_OP_ZSTENCIL_WITH_ARBITRARY_COLOR_DEPTH;
// Pins the stacked words like the sums further up. kColour, for example, is kDeepColour's 0x82007
// with 0x8 for drawing and 0x4000 for plain surfaces added, which makes 0x8600F.
static_assert(kColour == 0x8600F && kDeepColour == 0x82007 && kShownDeepColour == 0x82C0F && kFilm == 0x6008 &&
              kDepth == 0xC0);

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
// The vertex and index formats have no operations: they are listed as known, but neither sampled
// nor drawn to.
constexpr FormatUse kOtherUses[] = {
    {FourCC("DXT1"), kEveryTexture}, {FourCC("DXT2"), kEveryTexture}, {FourCC("DXT3"), kEveryTexture},
    {FourCC("DXT4"), kEveryTexture}, {FourCC("DXT5"), kEveryTexture}, {D3DFMT_D24S8, kDepth},
    {D3DFMT_D24X8, kDepth},          {D3DFMT_D16, kDepth},            {D3DFMT_D24X4S4, kDepth},
    {D3DFMT_VERTEXDATA, 0},          {D3DFMT_INDEX16, 0},             {D3DFMT_INDEX32, 0},
    {PrivateFormat(1), kSampled},    {PrivateFormat(2), kDrawnTexture},
};
constexpr FormatUse kCommandUses[] = {{PrivateFormat(3), kDrawnTexture}};  // later chips only
constexpr FormatUse kDeepDisplayUses[] = {{D3DFMT_A2R10G10B10, kShownDeepColour}};
// Later chips: 16 colours, 14 others, 1 for commands, 1 deep display format and 2 films make 34.
// The first chips lack the one for commands and have 33. No assertion guards this number, so it
// has to be changed by hand along with the tables.
constexpr uint32_t kMostFormats = 34;

// Writes a table at the given place and returns the place behind it, so that calls can be chained.
// The length comes from the array's type. Nothing checks the room; the caller has to provide it.
// The operations go into the union where red's mask would be, and the sample counts behind them
// start at zero.
template <size_t count>
DDPIXELFORMAT* Append(DDPIXELFORMAT* formats, const FormatUse (&uses)[count]) {
  for (const FormatUse& use : uses) {
    *formats++ = {sizeof(DDPIXELFORMAT), DDPF_D3DFORMAT, use.format, {}, {use.operations}, {}, {}, {}};
  }
  return formats;
}

// Writes 33 entries for the first chips and 34 for later ones, whatever count the driver object
// holds. The place of the films moves what follows: counted from 0, DXT1 is entry 18 on the first
// chips and entry 16 on later ones.
void FillFormats(DDPIXELFORMAT* next, bool isFirstChip) {
  next = Append(next, kColourUses);
  if (isFirstChip) next = Append(next, kFilmUses);
  next = Append(next, kOtherUses);
  if (!isFirstChip) next = Append(next, kCommandUses);
  next = Append(next, kDeepDisplayUses);
  if (!isFirstChip) Append(next, kFilmUses);
}

// An active transform isn't enough; at least one of the two flags has to be set as well.
bool HasDeepDesktop(const CPdev* pdev) {
  return pdev->transform.active && pdev->transform.flags & (kTransformAskDepth | kTransformTables);
}

// The two halves of dwGBitMask are the sample counts of flipped and of copied surfaces. Only the first head has any.
void DdAdjustFormatOps(const CPdev* pdev, DDPIXELFORMAT* formats, uint32_t count) {
  for (uint32_t i = 0; i < count; ++i) {
    DDPIXELFORMAT& format = formats[i];
    if (format.dwGBitMask) format.dwGBitMask = pdev->headIndex == 0 ? 1u << 16 | 1 : 0;
    // Without a deep desktop this format loses just its use as a drawing target: 0x82C0F becomes
    // 0x82C07, and it can still be sampled and shown. The bit is only taken away here and never
    // given back, so when the desktop changes, the list has to be filled anew before this runs
    // again.
    if (format.dwFourCC == D3DFMT_A2R10G10B10 && !HasDeepDesktop(pdev)) {
      format.dwOperations &= ~D3DFORMAT_OP_OFFSCREEN_RENDERTARGET;
    }
  }
}

void FillFormatLists(CDdDriver* driver) {
  constexpr DWORD kMipmapped = DDSCAPS_TEXTURE | DDSCAPS_MIPMAP | DDSCAPS_COMPLEX;
  driver->d3dDriverData.dwNumTextureFormats = driver->textureFormatCount;
  // The runtime gets a pointer into the driver object and no copy of its own, so the object has to
  // stay where it is as long as the list is in use.
  driver->d3dDriverData.lpTextureFormats = driver->textureFormats;
  for (uint32_t i = 0; i < driver->textureFormatCount; ++i) {
    DDSURFACEDESC& description = driver->textureFormats[i];
    description = {};
    description.dwSize = sizeof description;
    description.dwFlags = DDSD_CAPS | DDSD_PIXELFORMAT;
    description.ddpfPixelFormat = kTextureFormats[i];
    // Bump formats are announced as textures without mipmaps, the others with them.
    description.ddsCaps.dwCaps = kTextureFormats[i].dwFlags & DDPF_BUMPDUDV ? DWORD{DDSCAPS_TEXTURE} : kMipmapped;
  }
  driver->depthFormats.count = sizeof kDepthFormats / sizeof *kDepthFormats;
  __builtin_memcpy(driver->depthFormats.formats, kDepthFormats, sizeof kDepthFormats);
  // A count of 0 means there is no list to fill. Any other count has to come with room for as many
  // entries as D3dFormatCount gives, because FillFormats doesn't look at the count.
  if (driver->formatCount) {
    FillFormats(driver->formats, !IsLaterChip(driver->pdev->chipWord));
    // Works on the entries just written, so it has to come second.
    DdAdjustFormatOps(driver->pdev, driver->formats, driver->formatCount);
  }
}

}  // namespace

// Has to ask the same question about the chip as FillFormatLists does: the list would otherwise be
// one entry longer or shorter than announced.
uint32_t D3dFormatCount(const CPdev* pdev) { return IsLaterChip(pdev->chipWord) ? kMostFormats : kMostFormats - 1; }

// FillDeviceDescription and FillFormatLists both write to d3dDriverData, but member by member, so
// neither wipes out what the other has set. Assigning that structure as a whole in one of them
// would break this.
void DdFillD3d(CDdDriver* driver) {
  FillD3dCallbacks(driver);
  FillBufferCallbacks(driver);
  DdFillD3dCaps(driver);
  FillFormatLists(driver);
}

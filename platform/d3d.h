// Direct3D as the driver's kernel interface has it.
#pragma once

#include "platform/ddraw.h"

// Lays out the tables that a display driver and Direct3D's kernel side pass to each other, and
// names the bits in them; nothing here runs. A driver hands over callback tables, whose entries
// each take one pointer to a data structure. It describes its abilities in two generations of
// capability structures: the older device description with its extension, and the flat D3DCAPS8
// and D3DCAPS9. The constants further down are the values for those members. Both sides read the
// same bytes, so member order and sizes are fixed for 32-bit pointers, and static assertions guard
// the sizes.
inline constexpr HRESULT D3DERR_INVALIDCALL = static_cast<HRESULT>(0x8876086C);

// ---- Callbacks ------------------------------------------------------------------------------------------------------

struct D3DNTHAL_CONTEXTCREATEDATA;
// Incomplete on purpose: the table below needs only pointers to these structures, so their layout
// doesn't matter here.
struct D3DNTHAL_CONTEXTDESTROYDATA;
struct D3DNTHAL_CALLBACKS {
  DWORD dwSize;
  DWORD(DDICALL* ContextCreate)(D3DNTHAL_CONTEXTCREATEDATA*);
  DWORD(DDICALL* ContextDestroy)(D3DNTHAL_CONTEXTDESTROYDATA*);
  // These slots hold the table at its full size, 4 + 2 * 4 + 32 * 4 = 140 bytes. Removing them
  // would shrink it below what the assertion demands.
  PVOID others[32];  // older runtimes'
};
struct D3DNTHAL_CALLBACKS2 { DWORD dwSize, dwFlags; PVOID others[5]; };

struct D3DNTHAL_VALIDATETEXTURESTAGESTATEDATA;
struct D3DNTHAL_DRAWPRIMITIVES2DATA;
// Typed members are the entries that can be assigned without a cast; the PVOID ones only keep the
// later entries at their offsets. DrawPrimitives2 sits at byte 20.
struct D3DNTHAL_CALLBACKS3 {
  DWORD dwSize, dwFlags;
  PVOID Clear2, lpvReserved;
  DWORD(DDICALL* ValidateTextureStageState)(D3DNTHAL_VALIDATETEXTURESTAGESTATEDATA*);
  DWORD(DDICALL* DrawPrimitives2)(D3DNTHAL_DRAWPRIMITIVES2DATA*);
};

// A callback answers twice: its return value says whether the driver handled the call, and ddRVal
// carries the result of the operation.
struct DD_CREATESURFACEEXDATA {
  DWORD dwFlags;
  DD_DIRECTDRAW_LOCAL* lpDDLcl;
  DD_SURFACE_LOCAL* lpDDSLcl;
  HRESULT ddRVal;
};
struct DD_GETDRIVERSTATEDATA;
// Names the DirectDraw object that is going away, so that whatever a driver keeps for that object
// can be dropped.
struct DD_DESTROYDDLOCALDATA {
  DWORD dwFlags;
  DD_DIRECTDRAW_LOCAL* pDDLcl;
  HRESULT ddRVal;
};
// Bits for dwFlags of the table below, one for each typed entry. An entry counts only if its bit
// is set, so pointer and bit have to be set together. The bits follow the order of the slots, with
// 0x1 belonging to AlphaBlt.
enum : DWORD {
  DDHAL_MISC2CB32_CREATESURFACEEX = 0x2,
  DDHAL_MISC2CB32_GETDRIVERSTATE = 0x4,
  DDHAL_MISC2CB32_DESTROYDDLOCAL = 0x8,
};
struct DD_MISCELLANEOUS2CALLBACKS {
  DWORD dwSize, dwFlags;
  PVOID AlphaBlt;
  DWORD(DDICALL* CreateSurfaceEx)(DD_CREATESURFACEEXDATA*);
  DWORD(DDICALL* GetDriverState)(DD_GETDRIVERSTATEDATA*);
  DWORD(DDICALL* DestroyDDLocal)(DD_DESTROYDDLOCALDATA*);
};

// Vertex and index buffers come and go like surfaces.
struct DD_D3DBUFCALLBACKS {
  // The entries take the same data structures as their surface counterparts, so a handler for
  // surfaces has the right signature for buffers too.
  DWORD dwSize, dwFlags;
  DWORD(DDICALL* CanCreateD3DBuffer)(DD_CANCREATESURFACEDATA*);
  DWORD(DDICALL* CreateD3DBuffer)(DD_CREATESURFACEDATA*);
  DWORD(DDICALL* DestroyD3DBuffer)(DD_DESTROYSURFACEDATA*);
  DWORD(DDICALL* LockD3DBuffer)(DD_LOCKDATA*);
  DWORD(DDICALL* UnlockD3DBuffer)(DD_UNLOCKDATA*);
};
// A size that differs shows that a member was added, lost or padded, or that pointers aren't 4
// bytes wide. Swapped members of equal size go unnoticed.
static_assert(sizeof(D3DNTHAL_CALLBACKS) == 140 && sizeof(D3DNTHAL_CALLBACKS2) == 28 && sizeof(D3DNTHAL_CALLBACKS3) == 24 &&
              sizeof(DD_MISCELLANEOUS2CALLBACKS) == 24 && sizeof(DD_D3DBUFCALLBACKS) == 28);

// ---- Capabilities ---------------------------------------------------------------------------------------------------

struct D3DPRIMCAPS {
  DWORD dwSize, dwMiscCaps, dwRasterCaps, dwZCmpCaps, dwSrcBlendCaps, dwDestBlendCaps, dwAlphaCmpCaps, dwShadeCaps;
  DWORD dwTextureCaps, dwTextureFilterCaps, dwTextureBlendCaps, dwTextureAddressCaps, dwStippleWidth, dwStippleHeight;
};
// Each nested structure with a dwSize carries its own size: 8 for the transform part, 16 for
// lighting, 56 for lines and for triangles. Lines start at byte 44, triangles at 100 and the bit
// depths at 156, which makes 172 in all.
struct D3DNTHALDEVICEDESC_V1 {
  DWORD dwSize, dwFlags, dcmColorModel, dwDevCaps;
  struct { DWORD dwSize, dwCaps; } dtcTransformCaps;
  BOOL bClipping;
  struct { DWORD dwSize, dwCaps, dwLightingModel, dwNumLights; } dlcLightingCaps;
  D3DPRIMCAPS dpcLineCaps, dpcTriCaps;
  DWORD dwDeviceRenderBitDepth, dwDeviceZBufferBitDepth, dwMaxBufferSize, dwMaxVertexCount;
};
struct D3DNTHAL_GLOBALDRIVERDATA {
  DWORD dwSize;
  D3DNTHALDEVICEDESC_V1 hwCaps;
  DWORD dwNumVertices, dwNumClipVertices, dwNumTextureFormats;
  // Points at an array of dwNumTextureFormats entries. Only the pointer is stored, so the array
  // has to outlive this structure's use.
  DDSURFACEDESC* lpTextureFormats;
};
struct D3DHAL_D3DEXTENDEDCAPS {
  DWORD dwSize, dwMinTextureWidth, dwMaxTextureWidth, dwMinTextureHeight, dwMaxTextureHeight;
  DWORD dwMinStippleWidth, dwMaxStippleWidth, dwMinStippleHeight, dwMaxStippleHeight;
  DWORD dwMaxTextureRepeat, dwMaxTextureAspectRatio, dwMaxAnisotropy;
  float dvGuardBandLeft, dvGuardBandTop, dvGuardBandRight, dvGuardBandBottom, dvExtentsAdjust;
  DWORD dwStencilCaps, dwFVFCaps, dwTextureOpCaps;
  // Two 16-bit members share one 32-bit word, here and at the clip planes: 27 full words and 2
  // shared ones make 116 bytes.
  uint16_t wMaxTextureBlendStages, wMaxSimultaneousTextures;
  DWORD dwMaxActiveLights;
  float dvMaxVertexW;
  uint16_t wMaxUserClipPlanes, wMaxVertexBlendMatrices;
  DWORD dwVertexProcessingCaps, dwReserved1, dwReserved2, dwReserved3, dwReserved4;
};
// Repeats many of the older capabilities in another order, and widens some: the texture stage
// counts are 16 bits in D3DHAL_D3DEXTENDEDCAPS and 32 here. Values must therefore be carried over
// member by member, not as a block.
struct D3DCAPS8 {
  DWORD DeviceType, AdapterOrdinal;
  DWORD Caps, Caps2, Caps3, PresentationIntervals, CursorCaps, DevCaps;
  DWORD PrimitiveMiscCaps, RasterCaps, ZCmpCaps, SrcBlendCaps, DestBlendCaps, AlphaCmpCaps, ShadeCaps, TextureCaps;
  DWORD TextureFilterCaps, CubeTextureFilterCaps, VolumeTextureFilterCaps, TextureAddressCaps, VolumeTextureAddressCaps;
  DWORD LineCaps, MaxTextureWidth, MaxTextureHeight, MaxVolumeExtent, MaxTextureRepeat, MaxTextureAspectRatio,
      MaxAnisotropy;
  float MaxVertexW, GuardBandLeft, GuardBandTop, GuardBandRight, GuardBandBottom, ExtentsAdjust;
  DWORD StencilCaps, FVFCaps, TextureOpCaps, MaxTextureBlendStages, MaxSimultaneousTextures;
  DWORD VertexProcessingCaps, MaxActiveLights, MaxUserClipPlanes, MaxVertexBlendMatrices, MaxVertexBlendMatrixIndex;
  float MaxPointSize;
  DWORD MaxPrimitiveCount, MaxVertexIndex, MaxStreams, MaxStreamStride;
  DWORD VertexShaderVersion, MaxVertexShaderConst, PixelShaderVersion;
  float MaxPixelShaderValue;  // 1.x shaders
};
// Inheritance puts the D3DCAPS8 part first, so code that fills the older structure can fill the
// start of this one. The members added here take 92 bytes: 212 + 92 = 304.
struct D3DCAPS9 : D3DCAPS8 {
  DWORD DevCaps2;
  float MaxNpatchTessellationLevel;
  DWORD Reserved5;
  DWORD MasterAdapterOrdinal, AdapterOrdinalInGroup, NumberOfAdaptersInGroup;
  DWORD DeclTypes, NumSimultaneousRTs, StretchRectFilterCaps;
  struct { DWORD Caps; int32_t DynamicFlowControlDepth, NumTemps, StaticFlowControlDepth; } VS20Caps;
  struct { DWORD Caps; int32_t DynamicFlowControlDepth, NumTemps, StaticFlowControlDepth, NumInstructionSlots; } PS20Caps;
  DWORD VertexTextureFilterCaps;
  DWORD MaxVShaderInstructionsExecuted, MaxPShaderInstructionsExecuted, MaxVertexShader30InstructionSlots,
      MaxPixelShader30InstructionSlots;
};
static_assert(sizeof(D3DPRIMCAPS) == 56 && sizeof(D3DNTHALDEVICEDESC_V1) == 172 && sizeof(D3DNTHAL_GLOBALDRIVERDATA) == 192 &&
              sizeof(D3DHAL_D3DEXTENDEDCAPS) == 116 && sizeof(D3DCAPS8) == 212 && sizeof(D3DCAPS9) == 304);

// A member whose bit is clear is ignored, whatever it holds.
enum : DWORD {  // D3DNTHALDEVICEDESC_V1::dwFlags: which members count
  D3DDD_COLORMODEL = 0x1,
  D3DDD_DEVCAPS = 0x2,
  D3DDD_LINECAPS = 0x20,
  D3DDD_TRICAPS = 0x40,
  D3DDD_DEVICERENDERBITDEPTH = 0x80,
  D3DDD_DEVICEZBUFFERBITDEPTH = 0x100,
};
inline constexpr DWORD D3DCOLOR_RGB = 2;
// Memory bits come in pairs, one for system and one for video memory. The HWVERTEXBUFFER and
// HWINDEXBUFFER bits announce buffers that the driver allocates itself, which is the work of
// DD_D3DBUFCALLBACKS.
enum : DWORD {  // dwDevCaps
  D3DDEVCAPS_FLOATTLVERTEX = 0x1,
  D3DDEVCAPS_EXECUTESYSTEMMEMORY = 0x10,
  D3DDEVCAPS_EXECUTEVIDEOMEMORY = 0x20,
  D3DDEVCAPS_TLVERTEXSYSTEMMEMORY = 0x40,
  D3DDEVCAPS_TLVERTEXVIDEOMEMORY = 0x80,
  D3DDEVCAPS_TEXTUREVIDEOMEMORY = 0x200,
  D3DDEVCAPS_DRAWPRIMTLVERTEX = 0x400,
  D3DDEVCAPS_CANRENDERAFTERFLIP = 0x800,
  D3DDEVCAPS_TEXTURENONLOCALVIDMEM = 0x1000,
  D3DDEVCAPS_DRAWPRIMITIVES2 = 0x2000,
  D3DDEVCAPS_DRAWPRIMITIVES2EX = 0x8000,
  D3DDEVCAPS_HWTRANSFORMANDLIGHT = 0x10000,
  D3DDEVCAPS_HWRASTERIZATION = 0x80000,
  D3DDEVCAPS_PUREDEVICE = 0x100000,
  D3DDEVCAPS_HWVERTEXBUFFER = 0x2000000,
  D3DDEVCAPS_HWINDEXBUFFER = 0x4000000,
};
enum : DWORD {  // dwMiscCaps
  D3DPMISCCAPS_MASKPLANES = 0x1,
  D3DPMISCCAPS_MASKZ = 0x2,
  D3DPMISCCAPS_CULLNONE = 0x10,
  D3DPMISCCAPS_CULLCW = 0x20,
  D3DPMISCCAPS_CULLCCW = 0x40,
  D3DPMISCCAPS_COLORWRITEENABLE = 0x80,
  D3DPMISCCAPS_TSSARGTEMP = 0x400,
  D3DPMISCCAPS_BLENDOP = 0x800,
  D3DPMISCCAPS_FOGINFVF = 0x2000,
  D3DPMISCCAPS_FOGVERTEXCLAMPED = 0x100000,
};
enum : DWORD {  // dwRasterCaps
  D3DPRASTERCAPS_DITHER = 0x1,
  D3DPRASTERCAPS_ROP2 = 0x2,
  D3DPRASTERCAPS_XOR = 0x4,
  D3DPRASTERCAPS_SUBPIXEL = 0x20,
  D3DPRASTERCAPS_FOGVERTEX = 0x80,
  D3DPRASTERCAPS_FOGTABLE = 0x100,
  D3DPRASTERCAPS_ANTIALIASSORTINDEPENDENT = 0x800,
  D3DPRASTERCAPS_MIPMAPLODBIAS = 0x2000,
  D3DPRASTERCAPS_ZBIAS = 0x4000,
  D3DPRASTERCAPS_FOGRANGE = 0x10000,
  D3DPRASTERCAPS_ANISOTROPY = 0x20000,
  D3DPRASTERCAPS_WFOG = 0x100000,
  D3DPRASTERCAPS_ZFOG = 0x200000,
  D3DPRASTERCAPS_COLORPERSPECTIVE = 0x400000,
  D3DPRASTERCAPS_STRETCHBLTMULTISAMPLE = 0x800000,
  D3DPRASTERCAPS_SCISSORTEST = 0x1000000,
  D3DPRASTERCAPS_SLOPESCALEDEPTHBIAS = 0x2000000,
  D3DPRASTERCAPS_DEPTHBIAS = 0x4000000,
};
// One bit for each function, eight in all, from never to always.
inline constexpr DWORD kAllCompareFunctions = 0xFF;  // of depth, alpha and stencil tests
inline constexpr DWORD kAllBlendFactors = 0x1FFF;
inline constexpr DWORD kAllStencilOperations = 0xFF;
// Flat and Gouraud shading have separate bits for each quantity. The Gouraud bit is four times the
// flat one, as in 0x2 and 0x8, except for fog, where it is twice.
enum : DWORD {  // dwShadeCaps
  D3DPSHADECAPS_COLORFLATRGB = 0x2,
  D3DPSHADECAPS_COLORGOURAUDRGB = 0x8,
  D3DPSHADECAPS_SPECULARFLATRGB = 0x80,
  D3DPSHADECAPS_SPECULARGOURAUDRGB = 0x200,
  D3DPSHADECAPS_ALPHAFLATBLEND = 0x1000,
  D3DPSHADECAPS_ALPHAGOURAUDBLEND = 0x4000,
  D3DPSHADECAPS_FOGFLAT = 0x40000,
  D3DPSHADECAPS_FOGGOURAUD = 0x80000,
};
enum : DWORD {  // dwTextureCaps
  D3DPTEXTURECAPS_PERSPECTIVE = 0x1,
  D3DPTEXTURECAPS_ALPHA = 0x4,
  D3DPTEXTURECAPS_TRANSPARENCY = 0x8,
  D3DPTEXTURECAPS_TEXREPEATNOTSCALEDBYSIZE = 0x40,
  // The condition limits such textures to uses like clamped addressing without mipmaps.
  D3DPTEXTURECAPS_NONPOW2CONDITIONAL = 0x100,
  D3DPTEXTURECAPS_PROJECTED = 0x400,
  D3DPTEXTURECAPS_CUBEMAP = 0x800,
  D3DPTEXTURECAPS_VOLUMEMAP = 0x2000,
  D3DPTEXTURECAPS_MIPMAP = 0x4000,
  D3DPTEXTURECAPS_MIPVOLUMEMAP = 0x8000,
  D3DPTEXTURECAPS_MIPCUBEMAP = 0x10000,
};
// Two schemes share the word. The low byte has the older combined filters; above it come a byte
// for minifying, one for mipmaps and one for magnifying. In each of these 1 is point, 2 linear and
// 4 anisotropic, so linear magnifying is 2 << 24 = 0x2000000.
enum : DWORD {  // dwTextureFilterCaps
  D3DPTFILTERCAPS_NEAREST = 0x1,
  D3DPTFILTERCAPS_LINEAR = 0x2,
  D3DPTFILTERCAPS_MIPNEAREST = 0x4,
  D3DPTFILTERCAPS_MIPLINEAR = 0x8,
  D3DPTFILTERCAPS_LINEARMIPNEAREST = 0x10,
  D3DPTFILTERCAPS_LINEARMIPLINEAR = 0x20,
  D3DPTFILTERCAPS_MINFPOINT = 0x100,
  D3DPTFILTERCAPS_MINFLINEAR = 0x200,
  D3DPTFILTERCAPS_MINFANISOTROPIC = 0x400,
  D3DPTFILTERCAPS_MIPFPOINT = 0x10000,
  D3DPTFILTERCAPS_MIPFLINEAR = 0x20000,
  D3DPTFILTERCAPS_MAGFPOINT = 0x1000000,
  D3DPTFILTERCAPS_MAGFLINEAR = 0x2000000,
  D3DPTFILTERCAPS_MAGFANISOTROPIC = 0x4000000,
};
enum : DWORD {  // dwTextureBlendCaps
  D3DPTBLENDCAPS_DECAL = 0x1,
  D3DPTBLENDCAPS_MODULATE = 0x2,
  D3DPTBLENDCAPS_DECALALPHA = 0x4,
  D3DPTBLENDCAPS_MODULATEALPHA = 0x8,
  D3DPTBLENDCAPS_COPY = 0x40,
  D3DPTBLENDCAPS_ADD = 0x80,
};
enum : DWORD {  // dwTextureAddressCaps
  D3DPTADDRESSCAPS_WRAP = 0x1,
  D3DPTADDRESSCAPS_MIRROR = 0x2,
  D3DPTADDRESSCAPS_CLAMP = 0x4,
  D3DPTADDRESSCAPS_BORDER = 0x8,
  D3DPTADDRESSCAPS_INDEPENDENTUV = 0x10,
  D3DPTADDRESSCAPS_MIRRORONCE = 0x20,
};
// Operation n has bit n - 1. Bits 0 to 25 are set except bit 16, operation 17: 0x3FFFFFF - 0x10000
// = 0x3FEFFFF.
inline constexpr DWORD kAllTextureOperations = 0x3FEFFFF;  // but for modulation by premultiplied alpha
inline constexpr DWORD kAllVertexProcessing = 0x7F;
inline constexpr DWORD kAllLineCaps = 0x1F;
inline constexpr DWORD D3DCURSORCAPS_COLOR = 1, D3DCURSORCAPS_LOWRES = 2;
// Goes into the FVF capabilities, whose low 16 bits are a count of texture coordinate sets, so it
// has to be combined with that count by OR.
inline constexpr DWORD D3DFVFCAPS_PSIZE = 0x100000;
// Both are 1 but belong to different members of D3DCAPS9: DevCaps2 and DeclTypes.
inline constexpr DWORD D3DDEVCAPS2_STREAMOFFSET = 1, D3DDTCAPS_UBYTE4 = 1;

// ---- Formats, by the names of the newer runtimes --------------------------------------------------------------------

enum D3DFORMAT : DWORD {
  D3DFMT_A8R8G8B8 = 21, D3DFMT_X8R8G8B8 = 22, D3DFMT_R5G6B5 = 23, D3DFMT_X1R5G5B5 = 24, D3DFMT_A1R5G5B5 = 25,
  D3DFMT_A4R4G4B4 = 26, D3DFMT_A8 = 28, D3DFMT_X4R4G4B4 = 30, D3DFMT_A2B10G10R10 = 31, D3DFMT_A2R10G10B10 = 35,
  D3DFMT_L8 = 50, D3DFMT_A8L8 = 51, D3DFMT_V8U8 = 60, D3DFMT_L6V5U5 = 61, D3DFMT_X8L8V8U8 = 62, D3DFMT_Q8W8V8U8 = 63,
  D3DFMT_A2W10V10U10 = 67, D3DFMT_D24S8 = 75, D3DFMT_D24X8 = 77, D3DFMT_D24X4S4 = 79, D3DFMT_D16 = 80,
  D3DFMT_VERTEXDATA = 100, D3DFMT_INDEX16 = 101, D3DFMT_INDEX32 = 102,
};
// Bits are combined for each format. 3DACCELERATION qualifies DISPLAYMODE: the mode can be shown
// and also rendered in. ZSTENCIL alone ties a depth format to render targets of matching depth,
// which the ARBITRARY_COLOR_DEPTH bit lifts.
enum : DWORD {  // what a format can be used for
  D3DFORMAT_OP_TEXTURE = 0x1,
  D3DFORMAT_OP_VOLUMETEXTURE = 0x2,
  D3DFORMAT_OP_CUBETEXTURE = 0x4,
  D3DFORMAT_OP_OFFSCREEN_RENDERTARGET = 0x8,
  D3DFORMAT_OP_ZSTENCIL = 0x40,
  D3DFORMAT_OP_ZSTENCIL_WITH_ARBITRARY_COLOR_DEPTH = 0x80,
  D3DFORMAT_OP_DISPLAYMODE = 0x400,
  D3DFORMAT_OP_3DACCELERATION = 0x800,
  D3DFORMAT_OP_CONVERT_TO_ARGB = 0x2000,
  D3DFORMAT_OP_OFFSCREENPLAIN = 0x4000,
  D3DFORMAT_MEMBEROFGROUP_ARGB = 0x80000,
};

// The graphics engine's interface to a driver's DirectDraw half.
#pragma once

#include "platform/ddi.h"

using HRESULT = int32_t;

struct GUID {
  uint32_t Data1;
  uint16_t Data2, Data3;
  uint8_t Data4[8];

  friend constexpr bool operator==(const GUID&, const GUID&) = default;
};
static_assert(sizeof(GUID) == 16);

// From the two halves of its written form.
constexpr GUID MakeGuid(uint64_t high, uint64_t low) {
  GUID guid = {static_cast<uint32_t>(high >> 32), static_cast<uint16_t>(high >> 16), static_cast<uint16_t>(high), {}};
  for (int i = 0; i < 8; ++i) guid.Data4[i] = static_cast<uint8_t>(low >> (56 - 8 * i));
  return guid;
}

// What a callback returns; its result proper is in the request's ddRVal.
inline constexpr DWORD DDHAL_DRIVER_NOTHANDLED = 0;
inline constexpr DWORD DDHAL_DRIVER_HANDLED = 1;

inline constexpr HRESULT DD_OK = 0;
inline constexpr HRESULT DDERR_CURRENTLYNOTAVAIL = static_cast<HRESULT>(0x88760028);

// ---- Pixel formats and heaps ----------------------------------------------------------------------------------------

enum : DWORD {
  DDPF_ALPHAPIXELS = 0x1,
  DDPF_ALPHA = 0x2,
  DDPF_FOURCC = 0x4,
  DDPF_RGB = 0x40,
  DDPF_ZBUFFER = 0x400,
  DDPF_STENCILBUFFER = 0x4000,
  DDPF_LUMINANCE = 0x20000,
  DDPF_BUMPLUMINANCE = 0x40000,
  DDPF_BUMPDUDV = 0x80000,
  DDPF_D3DFORMAT = 0x200000,  // dwFourCC is a D3DFORMAT, dwOperations what it can be used for
};

struct DDPIXELFORMAT {
  DWORD dwSize, dwFlags, dwFourCC;
  union {
    DWORD dwRGBBitCount, dwYUVBitCount, dwZBufferBitDepth, dwAlphaBitDepth, dwLuminanceBitCount, dwBumpBitCount;
  };
  union { DWORD dwRBitMask, dwYBitMask, dwStencilBitDepth, dwLuminanceBitMask, dwBumpDuBitMask, dwOperations; };
  union { DWORD dwGBitMask, dwUBitMask, dwZBitMask, dwBumpDvBitMask; };
  union { DWORD dwBBitMask, dwVBitMask, dwStencilBitMask, dwBumpLuminanceBitMask; };
  union { DWORD dwRGBAlphaBitMask, dwYUVAlphaBitMask, dwLuminanceAlphaBitMask; };
};
static_assert(sizeof(DDPIXELFORMAT) == 32);

constexpr DWORD FourCC(const char (&code)[5]) {
  return static_cast<DWORD>(code[0]) | static_cast<DWORD>(code[1]) << 8 | static_cast<DWORD>(code[2]) << 16 |
         static_cast<DWORD>(code[3]) << 24;
}

// Formats 1-3 of the boards' maker, who is known by his number on the PCI bus.
inline constexpr DWORD kMakerPciId = 0x5156;
constexpr DWORD PrivateFormat(DWORD number) { return kMakerPciId << 16 | number; }

struct VIDEOMEMORY {
  DWORD dwFlags;
  ULONG fpStart, fpEnd;
  DWORD ddsCaps, ddsCapsAlt;
  PVOID lpHeap;
};
static_assert(sizeof(VIDEOMEMORY) == 24);

struct DD_DIRECTDRAW_GLOBAL {
  DHPDEV dhpdev;
  ULONG dwReserved1, dwReserved2;
  PVOID lpDDVideoPortCaps;
};

// ---- Blocks that the driver hands out whole -------------------------------------------------------------------------

// Their insides belong to the subsystem that fills them.
template <uint32_t bytes>
struct DdBlock { DWORD words[bytes / 4]; };

struct DD_HALINFO : DdBlock<416> {};
struct DD_CALLBACKS : DdBlock<44> {};
struct DD_SURFACECALLBACKS : DdBlock<64> {};
struct DD_PALETTECALLBACKS : DdBlock<16> {};

// ---- GetDriverInfo --------------------------------------------------------------------------------------------------

inline constexpr GUID GUID_MiscellaneousCallbacks = MakeGuid(0x5F1F0D50496446BD, 0xBE89B4E9D9071B0A);
inline constexpr GUID GUID_NonLocalVidMemCaps = MakeGuid(0xC32A1825ACDD40FE, 0x8D3CE24241911DA0);
inline constexpr GUID GUID_NTPrivateDriverCaps = MakeGuid(0x0A23D1A7C77443F9, 0xA0464A21B795B4CF);
inline constexpr GUID GUID_UpdateNonLocalHeap = MakeGuid(0xAAD2A313A6B94311, 0xBE14FF7F068B5F03);
inline constexpr GUID GUID_DDMoreSurfaceCaps = MakeGuid(0x89C9B0743C1A45D7, 0xB3E983C6E5C0941B);
inline constexpr GUID GUID_D3DCallbacks = MakeGuid(0xA997B68CAFEF4C8A, 0xBB801FEAF04C6A39);
inline constexpr GUID GUID_D3DCaps = MakeGuid(0x894FDB6534754AAE, 0x90B227DF8DE92D2B);
inline constexpr GUID GUID_D3DCallbacks2 = MakeGuid(0x352E589955684233, 0xB1C22EB2F2F05D15);
inline constexpr GUID GUID_D3DCallbacks3 = MakeGuid(0x2E0AF03F29324E64, 0x880488D64DA77FEC);
inline constexpr GUID GUID_D3DExtendedCaps = MakeGuid(0x63771584345C4CF6, 0xB81B37F3EC3DCF67);
inline constexpr GUID GUID_D3DParseUnknownCommandCallback = MakeGuid(0xF00529A281264846, 0xB13F1089EC610F3C);
inline constexpr GUID GUID_Miscellaneous2Callbacks = MakeGuid(0xBD67CC9C029B4262, 0xA04933D662F0C6F6);
inline constexpr GUID GUID_ZPixelFormats = MakeGuid(0x4B366E88F6F240B1, 0xA995B11DF4D19A93);
inline constexpr GUID GUID_DDStereoMode = MakeGuid(0x1D09E336D654404C, 0xBEE89833A024814F);
inline constexpr GUID GUID_ColorControlCallbacks = MakeGuid(0x522C65AD29D74FDD, 0x9BDEE33C73C447C5);
inline constexpr GUID GUID_NTCallbacks = MakeGuid(0x41544510070A4649, 0x8569EF453919584A);
inline constexpr GUID GUID_MotionCompCallbacks = MakeGuid(0x6AC60E32B4964BBE, 0x943B9FC34CF91136);
inline constexpr GUID GUID_VideoPortCallbacks = MakeGuid(0xDDB07E4DE57B459E, 0xAF89DF52C94699EA);
inline constexpr GUID GUID_VideoPortCaps = MakeGuid(0x7BE0F35998F14879, 0x81C4B5E9FE209555);
inline constexpr GUID GUID_KernelCallbacks = MakeGuid(0xE04DFCDA36A74D18, 0x8D10097A973B4BAA);
inline constexpr GUID GUID_KernelCaps = MakeGuid(0xB08B637E225C41C1, 0x9EB043971BEAB5B2);
inline constexpr GUID GUID_GetDriverInfo2 = GUID_DDStereoMode;  // told apart by the magic word in the data

struct DD_GETDRIVERINFODATA {
  DHPDEV dhpdev;
  DWORD dwSize, dwFlags;
  GUID guidInfo;
  DWORD dwExpectedSize;  // of lpvData
  PVOID lpvData;
  DWORD dwActualSize;
  HRESULT ddRVal;
};

inline constexpr DWORD DDHAL_MISCCB32_GETAVAILDRIVERMEMORY = 1;
struct DD_GETAVAILDRIVERMEMORYDATA;
struct DD_MISCELLANEOUSCALLBACKS {
  DWORD dwSize, dwFlags;
  DWORD(DDICALL* GetAvailDriverMemory)(DD_GETAVAILDRIVERMEMORYDATA*);
};

inline constexpr DWORD DDHAL_COLOR_COLORCONTROL = 1;
struct DD_COLORCONTROLDATA;
struct DD_COLORCONTROLCALLBACKS {
  DWORD dwSize, dwFlags;
  DWORD(DDICALL* ColorControl)(DD_COLORCONTROLDATA*);
};
static_assert(sizeof(DD_MISCELLANEOUSCALLBACKS) == 12 && sizeof(DD_COLORCONTROLCALLBACKS) == 12);

inline constexpr DWORD DDHAL_NTCB32_SETEXCLUSIVEMODE = 2;
struct DD_SETEXCLUSIVEMODEDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DWORD dwEnterExcl, dwReserved;
  HRESULT ddRVal;
  PVOID SetExclusiveMode;
};
struct DD_NTCALLBACKS {
  DWORD dwSize, dwFlags;
  PVOID FreeDriverMemory;
  DWORD(DDICALL* SetExclusiveMode)(DD_SETEXCLUSIVEMODEDATA*);
  PVOID FlipToGDISurface;
};
static_assert(sizeof(DD_NTCALLBACKS) == 20);

inline constexpr DWORD DDHAL_PRIVATECAP_ATOMICSURFACECREATION = 1;
inline constexpr DWORD DDHAL_PRIVATECAP_NOTIFYPRIMARYCREATION = 2;
struct DD_NTPRIVATEDRIVERCAPS { DWORD dwSize, dwPrivateCaps; };

struct DD_UPDATENONLOCALHEAPDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DWORD dwHeap;
  ULONG fpGARTLin, fpGARTDev, ulPolicyMaxBytes;
  HRESULT ddRVal;
};
static_assert(sizeof(DD_UPDATENONLOCALHEAPDATA) == 24);

// ---- GetDriverInfo2: its requests arrive in lpvData and are answered there ------------------------------------------

inline constexpr DWORD D3DGDI2_MAGIC = 0xFFFFFFFF;

enum : DWORD {
  D3DGDI2_TYPE_GETD3DCAPS8 = 1,
  D3DGDI2_TYPE_GETFORMATCOUNT = 2,
  D3DGDI2_TYPE_GETFORMAT = 3,
  D3DGDI2_TYPE_DXVERSION = 4,
  D3DGDI2_TYPE_GETD3DCAPS9 = 16,
  D3DGDI2_TYPE_GETEXTENDEDMODECOUNT = 17,
  D3DGDI2_TYPE_GETEXTENDEDMODE = 18,
  D3DGDI2_TYPE_GETADAPTERGROUP = 19,
  D3DGDI2_TYPE_GETDDIVERSION = 35,
};

struct DD_GETDRIVERINFO2DATA { DWORD dwReserved, dwMagic, dwType, dwExpectedSize; };
struct D3DDISPLAYMODE { DWORD Width, Height, RefreshRate, Format; };

struct DD_GETFORMATCOUNTDATA { DD_GETDRIVERINFO2DATA gdi2; DWORD dwFormatCount, dwReserved; };
struct DD_GETFORMATDATA { DD_GETDRIVERINFO2DATA gdi2; DWORD dwFormatIndex; DDPIXELFORMAT format; };
struct DD_DXVERSION { DD_GETDRIVERINFO2DATA gdi2; DWORD dwDXVersion, dwReserved; };
struct DD_GETEXTENDEDMODECOUNTDATA { DD_GETDRIVERINFO2DATA gdi2; DWORD dwModeCount, dwReserved; };
struct DD_GETEXTENDEDMODEDATA { DD_GETDRIVERINFO2DATA gdi2; DWORD dwModeIndex; D3DDISPLAYMODE mode; };
struct DD_GETADAPTERGROUPDATA { DD_GETDRIVERINFO2DATA gdi2; DWORD ulUniqueAdapterGroupId, dwReserved1, dwReserved2; };
struct DD_GETDDIVERSIONDATA { DD_GETDRIVERINFO2DATA gdi2; DWORD dwDDIVersion, dwReserved; };
static_assert(sizeof(DD_GETDRIVERINFO2DATA) == 16 && sizeof(DD_GETFORMATCOUNTDATA) == 24 &&
              sizeof(DD_GETFORMATDATA) == 52 && sizeof(DD_DXVERSION) == 24 &&
              sizeof(DD_GETEXTENDEDMODECOUNTDATA) == 24 && sizeof(DD_GETEXTENDEDMODEDATA) == 36 &&
              sizeof(DD_GETADAPTERGROUPDATA) == 28 && sizeof(DD_GETDDIVERSIONDATA) == 24);

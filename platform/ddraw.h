// The graphics engine's interface to a driver's DirectDraw half.
#pragma once

#include "platform/ddi.h"

using HRESULT = int32_t;

// Laid out as four fields without padding, so it can be matched byte for byte with the GUID that a
// request carries. The assertion below holds it to 16 bytes.
struct GUID {
  uint32_t Data1;
  uint16_t Data2, Data3;
  uint8_t Data4[8];

  // Compares all four fields, the eight bytes of Data4 included, and is constexpr so that the
  // identifiers below can also be compared at compile time.
  friend constexpr bool operator==(const GUID&, const GUID&) = default;
};
static_assert(sizeof(GUID) == 16);

// From the two halves of its written form.
constexpr GUID MakeGuid(uint64_t high, uint64_t low) {
  // The casts keep the low bits of each shift. For GUID_MiscellaneousCallbacks, high is
  // 0x5F1F0D50496446BD, which gives Data1 0x5F1F0D50, Data2 0x4964 and Data3 0x46BD.
  GUID guid = {static_cast<uint32_t>(high >> 32), static_cast<uint16_t>(high >> 16), static_cast<uint16_t>(high), {}};
  // Takes the bytes from the top down, so Data4 keeps the written order whatever the processor's
  // byte order. A low half of 0xBE89B4E9D9071B0A gives Data4[0] = 0xBE (shift 56) and Data4[7] =
  // 0x0A (shift 0).
  for (int i = 0; i < 8; ++i) guid.Data4[i] = static_cast<uint8_t>(low >> (56 - 8 * i));
  return guid;
}

// What a callback returns; its result proper is in the request's ddRVal.
inline constexpr DWORD DDHAL_DRIVER_NOTHANDLED = 0;
inline constexpr DWORD DDHAL_DRIVER_HANDLED = 1;

inline constexpr HRESULT DD_OK = 0;
// The literal does not fit a signed 32-bit integer, hence the cast. The top bit makes the result
// negative, which is how failure is told from success.
inline constexpr HRESULT DDERR_CURRENTLYNOTAVAIL = static_cast<HRESULT>(0x88760028);

// ---- Pixel formats and heaps ----------------------------------------------------------------------------------------

enum : DWORD {
  DDPF_ALPHAPIXELS = 0x1,
  DDPF_ALPHA = 0x2,
  DDPF_FOURCC = 0x4,
  DDPF_PALETTEINDEXED8 = 0x20,
  DDPF_RGB = 0x40,
  DDPF_ZBUFFER = 0x400,
  DDPF_STENCILBUFFER = 0x4000,
  DDPF_LUMINANCE = 0x20000,
  DDPF_BUMPLUMINANCE = 0x40000,
  DDPF_BUMPDUDV = 0x80000,
  DDPF_D3DFORMAT = 0x200000,  // dwFourCC is a D3DFORMAT, dwOperations what it can be used for
};

// Eight DWORDs, five of them unions whose meaning depends on dwFlags. Read dwFlags first: the same
// DWORD is a red mask for DDPF_RGB, a stencil depth for a depth buffer and a set of operations for
// DDPF_D3DFORMAT.
struct DDPIXELFORMAT {
  DWORD dwSize, dwFlags, dwFourCC;
  union {
    DWORD dwRGBBitCount, dwYUVBitCount, dwZBufferBitDepth, dwAlphaBitDepth, dwLuminanceBitCount, dwBumpBitCount;
  };
  // One storage cell under six names, so writing dwOperations also replaces dwRBitMask. A depth
  // format uses this cell for its stencil depth, the next for the depth mask and the one after for
  // the stencil mask.
  union { DWORD dwRBitMask, dwYBitMask, dwStencilBitDepth, dwLuminanceBitMask, dwBumpDuBitMask, dwOperations; };
  union { DWORD dwGBitMask, dwUBitMask, dwZBitMask, dwBumpDvBitMask; };
  union { DWORD dwBBitMask, dwVBitMask, dwStencilBitMask, dwBumpLuminanceBitMask; };
  union { DWORD dwRGBAlphaBitMask, dwYUVAlphaBitMask, dwLuminanceAlphaBitMask; };
};
static_assert(sizeof(DDPIXELFORMAT) == 32);

// The parameter type admits only an array of five characters, that is four and the terminator, so
// a literal of the wrong length does not compile. The first character lands in the lowest byte:
// "YUY2" gives 0x32595559. Characters should be plain ASCII, as each is widened before it is
// shifted.
constexpr DWORD FourCC(const char (&code)[5]) {
  return static_cast<DWORD>(code[0]) | static_cast<DWORD>(code[1]) << 8 | static_cast<DWORD>(code[2]) << 16 |
         static_cast<DWORD>(code[3]) << 24;
}

// Formats 1-3 of the boards' maker, who is known by his number on the PCI bus.
inline constexpr DWORD kMakerPciId = 0x5156;
// The number must fit in the low 16 bits, or it would be mixed into the maker's id.
// PrivateFormat(1) is 0x51560001.
constexpr DWORD PrivateFormat(DWORD number) { return kMakerPciId << 16 | number; }

// Separate bits of VIDEOMEMORY::dwFlags, so one heap can be linear, nonlocal and write-combined at
// once: 0x1 | 0x8 | 0x10 = 0x19.
enum : DWORD { VIDMEM_ISLINEAR = 0x1, VIDMEM_ISNONLOCAL = 0x8, VIDMEM_ISWC = 0x10 };
struct VIDEOMEMORY {
  DWORD dwFlags;
  ULONG fpStart, fpEnd;
  DWORD ddsCaps, ddsCapsAlt;
  PVOID lpHeap;
};
// Six members in 24 bytes hold only if pointers take four bytes. This and the other size
// assertions stop a build with wider pointers, where the offsets would no longer match the
// graphics engine's.
static_assert(sizeof(VIDEOMEMORY) == 24);

// Most requests point here through lpDD, and dhpdev leads from here to the driver's own device.
// DD_GETDRIVERINFODATA is different in that it carries dhpdev itself.
struct DD_DIRECTDRAW_GLOBAL {
  DHPDEV dhpdev;
  ULONG dwReserved1, dwReserved2;
  PVOID lpDDVideoPortCaps;
};
struct DD_DIRECTDRAW_LOCAL { DD_DIRECTDRAW_GLOBAL* lpGbl; };

// ---- Surfaces -------------------------------------------------------------------------------------------------------

enum : DWORD {  // dwCaps
  DDSCAPS_BACKBUFFER = 0x4,
  DDSCAPS_COMPLEX = 0x8,
  DDSCAPS_FLIP = 0x10,
  DDSCAPS_FRONTBUFFER = 0x20,
  DDSCAPS_OFFSCREENPLAIN = 0x40,
  DDSCAPS_OVERLAY = 0x80,
  DDSCAPS_PRIMARYSURFACE = 0x200,
  DDSCAPS_SYSTEMMEMORY = 0x800,
  DDSCAPS_TEXTURE = 0x1000,
  DDSCAPS_3DDEVICE = 0x2000,
  DDSCAPS_VIDEOMEMORY = 0x4000,
  DDSCAPS_WRITEONLY = 0x10000,
  DDSCAPS_ZBUFFER = 0x20000,
  DDSCAPS_LIVEVIDEO = 0x80000,
  DDSCAPS_HWCODEC = 0x100000,
  DDSCAPS_MIPMAP = 0x400000,
  DDSCAPS_EXECUTEBUFFER = 0x800000,
  DDSCAPS_VIDEOPORT = 0x8000000,
  DDSCAPS_LOCALVIDMEM = 0x10000000,
  DDSCAPS_NONLOCALVIDMEM = 0x20000000,
};
// These bits reuse the values of dwCaps, so the two words must not be mixed: 0x4 is
// DDSCAPS_BACKBUFFER in dwCaps but DDSCAPS2_HINTDYNAMIC here.
enum : DWORD {  // dwCaps2
  DDSCAPS2_HINTDYNAMIC = 0x4,
  DDSCAPS2_VERTEXBUFFER = 0x20,
  DDSCAPS2_COMMANDBUFFER = 0x40,
  DDSCAPS2_HINTANTIALIASING = 0x100,
  DDSCAPS2_CUBEMAP = 0x200,
  // The six faces take consecutive bits in the order +X, -X, +Y, -Y, +Z, -Z, so face n is 0x400 <<
  // n. Face 3 gives 0x2000, which is DDSCAPS2_CUBEMAP_NEGATIVEY. Code that counts faces depends on
  // this order.
  DDSCAPS2_CUBEMAP_POSITIVEX = 0x400,
  DDSCAPS2_CUBEMAP_NEGATIVEX = 0x800,
  DDSCAPS2_CUBEMAP_POSITIVEY = 0x1000,
  DDSCAPS2_CUBEMAP_NEGATIVEY = 0x2000,
  DDSCAPS2_CUBEMAP_POSITIVEZ = 0x4000,
  DDSCAPS2_CUBEMAP_NEGATIVEZ = 0x8000,
  DDSCAPS2_MIPMAPSUBLEVEL = 0x10000,
  DDSCAPS2_VOLUME = 0x200000,
  DDSCAPS2_NOTUSERLOCKABLE = 0x400000,
  DDSCAPS2_NPATCHES = 0x2000000,
  DDSCAPS2_INDEXBUFFER = 0x4000000,
  DDSCAPS2_EXTENDEDFORMAT = 0x40000000,
};
enum : DWORD {  // dwCaps3
  DDSCAPS3_LIGHTWEIGHTMIPMAP = 0x400,
  DDSCAPS3_DMAP = 0x1000,
};

struct DDSCAPS { DWORD dwCaps; };
// Continues DDSCAPS, and is kept apart because the older DDSURFACEDESC ends with the first word. A
// surface likewise has the first word in DD_SURFACE_LOCAL and these in DD_SURFACE_MORE.
struct DDSCAPSEX { DWORD dwCaps2, dwCaps3, dwVolumeDepth; };
// A range with both ends included; a key of a single color has the same value in both.
struct DDCOLORKEY { DWORD dwColorSpaceLowValue, dwColorSpaceHighValue; };

// Each bit says that the matching field holds a value; without it the field is not to be relied
// on. DDSD_PITCH and DDSD_LINEARSIZE also tell which member of the shared lPitch and dwLinearSize
// cell is meant.
enum : DWORD {  // of DDSURFACEDESC and DD_SURFACE_LOCAL
  DDSD_CAPS = 0x1,
  DDSD_HEIGHT = 0x2,
  DDSD_WIDTH = 0x4,
  DDSD_PITCH = 0x8,
  DDSD_BACKBUFFERCOUNT = 0x20,
  DDSD_PIXELFORMAT = 0x1000,
  DDSD_CKSRCBLT = 0x10000,
  DDSD_MIPMAPCOUNT = 0x20000,
  DDSD_LINEARSIZE = 0x80000,
};
// Its 108 bytes have the same offsets as the start of DDSURFACEDESC2, up to and including ddsCaps
// at offset 104. The fields that both have can therefore be read through either type.
struct DDSURFACEDESC {
  DWORD dwSize, dwFlags, dwHeight, dwWidth;
  union { LONG lPitch; DWORD dwLinearSize; };
  DWORD dwBackBufferCount;
  union { DWORD dwMipMapCount, dwZBufferBitDepth, dwRefreshRate; };
  DWORD dwAlphaBitDepth, dwReserved;
  PVOID lpSurface;
  DDCOLORKEY ddckCKDestOverlay, ddckCKDestBlt, ddckCKSrcOverlay, ddckCKSrcBlt;
  DDPIXELFORMAT ddpfPixelFormat;
  DDSCAPS ddsCaps;
};
static_assert(sizeof(DDSURFACEDESC) == 108);

// The newer runtimes', known by its size.
struct DDSURFACEDESC2 {
  // dwSize is 124 here and 108 in the older form. The 16 bytes after ddsCaps, which are ddsCapsEx
  // and dwTextureStage, may be read only once dwSize shows that they are there.
  DWORD dwSize, dwFlags, dwHeight, dwWidth;
  union { LONG lPitch; DWORD dwLinearSize; };
  // A volume's depth and a flipping chain's count of back buffers share this cell, so what the
  // surface is must be known before it is read.
  union { DWORD dwBackBufferCount, dwDepth; };
  union { DWORD dwMipMapCount, dwRefreshRate; };
  DWORD dwAlphaBitDepth, dwReserved;
  PVOID lpSurface;
  union { DDCOLORKEY ddckCKDestOverlay; DWORD dwEmptyFaceColor; };
  DDCOLORKEY ddckCKDestBlt, ddckCKSrcOverlay, ddckCKSrcBlt;
  // A vertex buffer has a vertex format in place of a pixel format. Only the first DWORD of the 32
  // bytes is then meaningful.
  union { DDPIXELFORMAT ddpfPixelFormat; DWORD dwFVF; };
  DDSCAPS ddsCaps;
  DDSCAPSEX ddsCapsEx;
  DWORD dwTextureStage;
};
static_assert(sizeof(DDSURFACEDESC2) == 124);

// What all who share a surface's memory see.
struct DD_SURFACE_GLOBAL {
  DWORD dwBlockSizeY;
  // The heap pointer, the block width and the user memory size overlie each other. Storing a size
  // here loses the heap pointer, so nothing may follow lpVidMemHeap afterwards.
  union { VIDEOMEMORY* lpVidMemHeap; DWORD dwBlockSizeX, dwUserMemSize; };
  ULONG fpVidMem;  // what the driver says of the place; DDHAL_PLEASEALLOC_USERMEM asks the runtime for dwUserMemSize
                   // bytes
  union { LONG lPitch; DWORD dwLinearSize; };
  LONG yHint, xHint;
  DWORD wHeight, wWidth;
  // Lies in the shared part, so all DD_SURFACE_LOCALs that point to this global find the same
  // object. DD_SURFACE_LOCAL has a dwReserved1 of its own.
  ULONG dwReserved1;  // the driver's object
  DDPIXELFORMAT ddpfSurface;
  ULONG fpHeapOffset;
  HANDLE hCreatorProcess;
};
// A marker stored in fpVidMem where an address or offset would otherwise stand. It takes effect
// together with dwUserMemSize, which must be set as well.
inline constexpr ULONG DDHAL_PLEASEALLOC_USERMEM = 4;

struct DD_VIDEOPORT_LOCAL;
struct DD_SURFACE_MORE {
  DWORD dwMipMapCount;
  DD_VIDEOPORT_LOCAL* lpVideoPort;
  DWORD dwOverlayFlags;
  DDSCAPSEX ddsCapsEx;
  DWORD dwSurfaceHandle;
};

struct DD_SURFACE_LOCAL;
// A node of a singly linked list: lpLink leads to the next node and lpAttached to the surface that
// this node stands for. A walk must go by lpLink, not by the surfaces' own lists.
struct DD_ATTACHLIST {
  DD_ATTACHLIST* lpLink;
  DD_SURFACE_LOCAL* lpAttached;
};

// One user's view of a surface. The memory, size and pitch are in lpGbl, the further capabilities
// in lpSurfMore, so a callback usually has to follow both pointers.
struct DD_SURFACE_LOCAL {
  DD_SURFACE_GLOBAL* lpGbl;
  DWORD dwFlags;  // DDSD: which keys are set
  DDSCAPS ddsCaps;
  ULONG dwReserved1;
  // The source keys for overlays and for blits share storage, so setting one replaces the other.
  // The destination keys below do the same.
  union { DDCOLORKEY ddckCKSrcOverlay, ddckCKSrcBlt; };
  union { DDCOLORKEY ddckCKDestOverlay, ddckCKDestBlt; };
  DD_SURFACE_MORE* lpSurfMore;
  DD_ATTACHLIST *lpAttachList, *lpAttachListFrom;  // the next surfaces of a chain or texture, and those before
  RECTL rcOverlaySrc;
};

// ---- Callbacks: requests and answers --------------------------------------------------------------------------------

inline constexpr HRESULT S_FALSE = 1;
// Failure codes have the top bit set and so are negative as HRESULTs. S_FALSE is positive: a test
// for a negative value counts it as success, while a comparison with DD_OK does not.
inline constexpr HRESULT E_NOTIMPL = static_cast<HRESULT>(0x80004001);
inline constexpr HRESULT E_POINTER = static_cast<HRESULT>(0x80004003);
inline constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x80004005);
inline constexpr HRESULT E_OUTOFMEMORY = static_cast<HRESULT>(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = static_cast<HRESULT>(0x80070057);
inline constexpr HRESULT DDERR_INVALIDPIXELFORMAT = static_cast<HRESULT>(0x88760091);
inline constexpr HRESULT DDERR_NOOVERLAYHW = static_cast<HRESULT>(0x88760104);
inline constexpr HRESULT DDERR_OUTOFVIDEOMEMORY = static_cast<HRESULT>(0x8876017C);
inline constexpr HRESULT DDERR_TOOBIGHEIGHT = static_cast<HRESULT>(0x887601D6);
inline constexpr HRESULT DDERR_TOOBIGWIDTH = static_cast<HRESULT>(0x887601EA);
inline constexpr HRESULT DDERR_VERTICALBLANKINPROGRESS = static_cast<HRESULT>(0x88760219);
// Says that the hardware is still busy, not that the request was wrong, so the same request can
// succeed later. It is negative like the real errors and must be told apart by value.
inline constexpr HRESULT DDERR_WASSTILLDRAWING = static_cast<HRESULT>(0x8876021C);

// The pattern of the requests: the inputs come first, then ddRVal for the driver's result, then a
// pointer slot named after the callback. The slot has to stay for the layout even where a driver
// has no use for it.
struct DD_CANCREATESURFACEDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DDSURFACEDESC* lpDDSurfaceDesc;
  DWORD bIsDifferentPixelFormat;  // from the display's
  HRESULT ddRVal;
  PVOID CanCreateSurface;
};
struct DD_CREATESURFACEDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DDSURFACEDESC* lpDDSurfaceDesc;
  // An array of dwSCnt surface pointers, since a flipping chain or a mipmapped texture can be
  // created in one request. Handling only the first entry would leave the others without a driver
  // object.
  DD_SURFACE_LOCAL** lplpSList;
  DWORD dwSCnt;
  HRESULT ddRVal;
  PVOID CreateSurface;
};
struct DD_DESTROYSURFACEDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DD_SURFACE_LOCAL* lpDDSurface;
  HRESULT ddRVal;
  PVOID DestroySurface;
};

enum : DWORD {
  DDFLIP_EVEN = 0x2,
  DDFLIP_ODD = 0x4,
  DDFLIP_NOVSYNC = 0x8,
  // The intervals are a number in the top byte, not separate bits. DDFLIP_INTERVAL3 (0x3000000)
  // contains the bit of DDFLIP_INTERVAL2 (0x2000000), so shift dwFlags right by 24 and compare: 2,
  // 3 or 4, with 0 when none is given.
  DDFLIP_INTERVAL2 = 0x2000000,
  DDFLIP_INTERVAL3 = 0x3000000,
  DDFLIP_INTERVAL4 = 0x4000000,
};
struct DD_FLIPDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DD_SURFACE_LOCAL *lpSurfCurr, *lpSurfTarg;
  DWORD dwFlags;
  HRESULT ddRVal;
  PVOID Flip;
  DD_SURFACE_LOCAL *lpSurfCurrLeft, *lpSurfTargLeft;
};

enum : DWORD {
  DDLOCK_READONLY = 0x10,
  DDLOCK_WRITEONLY = 0x20,
  DDLOCK_NOOVERWRITE = 0x1000,
  DDLOCK_DISCARDCONTENTS = 0x2000
};
struct DD_LOCKDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DD_SURFACE_LOCAL* lpDDSurface;
  // rArea means something only when this is nonzero; otherwise the lock is for the whole surface.
  DWORD bHasRect;
  RECTL rArea;
  // Filled in by the driver with the address at which the caller may access the surface.
  PVOID lpSurfData;
  HRESULT ddRVal;
  PVOID Lock;
  DWORD dwFlags;
  ULONG fpProcess;  // where the process sees video memory
};
struct DD_UNLOCKDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DD_SURFACE_LOCAL* lpDDSurface;
  HRESULT ddRVal;
  PVOID Unlock;
};

enum : DWORD {
  DDBLT_COLORFILL = 0x400,
  DDBLT_DDFX = 0x800,
  DDBLT_KEYSRC = 0x8000,
  DDBLT_KEYSRCOVERRIDE = 0x10000,
  DDBLT_ROP = 0x20000,
  DDBLT_WAIT = 0x1000000,
  DDBLT_DEPTHFILL = 0x2000000,
  DDBLT_PRESENTATION = 0x10000000,
  DDBLT_LAST_PRESENTATION = 0x20000000,
};
// Embedded by value in DD_BLTDATA, so its 100 bytes fix the offsets of ddRVal and all that follows
// there.
struct DDBLTFX {
  DWORD dwSize, dwDDFX, dwROP, dwDDROP, dwRotationAngle;
  DWORD dwZBufferOpCode, dwZBufferLow, dwZBufferHigh, dwZBufferBaseDest, dwZDestConstBitDepth, dwZDestConst;
  DWORD dwZSrcConstBitDepth, dwZSrcConst;
  DWORD dwAlphaEdgeBlendBitDepth, dwAlphaEdgeBlend, dwReserved;
  DWORD dwAlphaDestConstBitDepth, dwAlphaDestConst, dwAlphaSrcConstBitDepth, dwAlphaSrcConst;
  // One cell for both fills: DDBLT_COLORFILL in the request's dwFlags makes it a color,
  // DDBLT_DEPTHFILL a depth value.
  union { DWORD dwFillColor, dwFillDepth; };
  DDCOLORKEY ddckDestColorkey, ddckSrcColorkey;
};
static_assert(sizeof(DDBLTFX) == 100);
struct DD_BLTDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DD_SURFACE_LOCAL* lpDDDestSurface;
  RECTL rDest;
  DD_SURFACE_LOCAL* lpDDSrcSurface;
  RECTL rSrc;
  DWORD dwFlags, dwROPFlags;
  DDBLTFX bltFX;
  HRESULT ddRVal;
  PVOID Blt;
  BOOL IsClipped;  // then rDest and rSrc are one piece of a blit that was cut
  RECTL rOrigDest, rOrigSrc;
  // The count of the rectangles at prDestRects.
  DWORD dwRectCnt;
  RECTL* prDestRects;
};

// Values of dwFlags that choose the question: whether a new operation can be started now, or
// whether the earlier one on this surface has finished. The flip pair below uses the same numbers.
inline constexpr DWORD DDGBS_CANBLT = 1, DDGBS_ISBLTDONE = 2;
inline constexpr DWORD DDGFS_CANFLIP = 1, DDGFS_ISFLIPDONE = 2;
struct DD_GETBLTSTATUSDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DD_SURFACE_LOCAL* lpDDSurface;
  DWORD dwFlags;
  HRESULT ddRVal;
  PVOID GetBltStatus;
};
struct DD_GETFLIPSTATUSDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DD_SURFACE_LOCAL* lpDDSurface;
  DWORD dwFlags;
  HRESULT ddRVal;
  PVOID GetFlipStatus;
};

struct DD_GETSCANLINEDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DWORD dwScanLine;
  HRESULT ddRVal;
  PVOID GetScanLine;
};
// DDWAITVB_I_TESTVB is 0x80000006 and thus contains the bit of DDWAITVB_BLOCKEND (4). Compare
// dwFlags with these as whole values: a bit test for BLOCKEND would also catch a mere query.
inline constexpr DWORD DDWAITVB_BLOCKBEGIN = 1, DDWAITVB_BLOCKEND = 4, DDWAITVB_I_TESTVB = 0x80000006;
struct DD_WAITFORVERTICALBLANKDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  // bIsInVB is the answer to DDWAITVB_I_TESTVB; the blocking requests are answered by returning
  // once the moment has come.
  DWORD dwFlags, bIsInVB;
  ULONG hEvent;
  HRESULT ddRVal;
  PVOID WaitForVerticalBlank;
};

// Serves both directions. With bMap set the driver maps video memory into hProcess and returns the
// address in fpProcess; otherwise fpProcess names the mapping to be removed.
struct DD_MAPMEMORYDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  BOOL bMap;  // or unmap
  HANDLE hProcess;
  ULONG fpProcess;
  HRESULT ddRVal;
};

inline constexpr DWORD DDCKEY_DESTOVERLAY = 4, DDCKEY_SRCBLT = 8, DDCKEY_SRCOVERLAY = 0x10;
struct DD_SETCOLORKEYDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DD_SURFACE_LOCAL* lpDDSurface;
  DWORD dwFlags;
  DDCOLORKEY ckNew;
  HRESULT ddRVal;
  PVOID SetColorKey;
};

enum : DWORD {  // DD_UPDATEOVERLAYDATA::dwFlags
  DDOVER_ALPHADEST = 0x1,
  DDOVER_ALPHADESTCONSTOVERRIDE = 0x2,
  DDOVER_ALPHADESTSURFACEOVERRIDE = 0x8,
  DDOVER_ALPHASRC = 0x20,
  DDOVER_ALPHASRCCONSTOVERRIDE = 0x40,
  DDOVER_ALPHASRCSURFACEOVERRIDE = 0x100,
  DDOVER_HIDE = 0x200,
  DDOVER_KEYDEST = 0x400,
  DDOVER_KEYDESTOVERRIDE = 0x800,
  DDOVER_KEYSRC = 0x1000,
  DDOVER_KEYSRCOVERRIDE = 0x2000,
  DDOVER_SHOW = 0x4000,
  DDOVER_DDFX = 0x80000,
  DDOVER_AUTOFLIP = 0x100000,
  DDOVER_BOB = 0x200000,
  DDOVER_INTERLEAVED = 0x800000,
};
// These count only when DDOVER_DDFX is set in the request. They go into overlayFX.dwDDFX, which is
// distinct from both dwFlags of the request and the structure's own dwFlags.
inline constexpr DWORD DDOVERFX_MIRRORLEFTRIGHT = 2, DDOVERFX_MIRRORUPDOWN = 4;  // of dwDDFX
struct DDOVERLAYFX {
  DWORD dwSize, dwAlphaEdgeBlendBitDepth, dwAlphaEdgeBlend, dwReserved;
  DWORD dwAlphaDestConstBitDepth, dwAlphaDestConst, dwAlphaSrcConstBitDepth, dwAlphaSrcConst;
  DDCOLORKEY dckDestColorkey, dckSrcColorkey;
  DWORD dwDDFX, dwFlags;
};
static_assert(sizeof(DDOVERLAYFX) == 56);
struct DD_UPDATEOVERLAYDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DD_SURFACE_LOCAL* lpDDDestSurface;
  RECTL rDest;
  DD_SURFACE_LOCAL* lpDDSrcSurface;
  RECTL rSrc;
  DWORD dwFlags;
  DDOVERLAYFX overlayFX;
  HRESULT ddRVal;
  PVOID UpdateOverlay;
};
// The source surface comes first here, whereas DD_UPDATEOVERLAYDATA has the destination first.
// Only the position changes, so there are no rectangles or effects.
struct DD_SETOVERLAYPOSITIONDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DD_SURFACE_LOCAL *lpDDSrcSurface, *lpDDDestSurface;
  LONG lXPos, lYPos;
  HRESULT ddRVal;
  PVOID SetOverlayPosition;
};

// The kind of memory asked about is split between DDSCaps and ddsCapsEx, with the answers and the
// callback slot between them.
struct DD_GETAVAILDRIVERMEMORYDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DDSCAPS DDSCaps;
  DWORD dwTotal, dwFree;
  HRESULT ddRVal;
  PVOID GetAvailDriverMemory;
  DDSCAPSEX ddsCapsEx;
};

inline constexpr DWORD DDRAWI_GETCOLOR = 1, DDRAWI_SETCOLOR = 2;  // DD_COLORCONTROLDATA::dwFlags
enum : DWORD {  // DDCOLORCONTROL::dwFlags
  DDCOLOR_BRIGHTNESS = 0x1,
  DDCOLOR_CONTRAST = 0x2,
  DDCOLOR_HUE = 0x4,
  DDCOLOR_SATURATION = 0x8,
  DDCOLOR_SHARPNESS = 0x10,
  DDCOLOR_GAMMA = 0x20,
  DDCOLOR_COLORENABLE = 0x40,
};
// Bit n of dwFlags stands for the nth LONG: 0x1 is lBrightness, 0x8 is lSaturation, 0x40 is
// lColorEnable. Controls whose bit is clear carry no value. The get or set choice is in
// DD_COLORCONTROLDATA::dwFlags instead.
struct DDCOLORCONTROL {
  DWORD dwSize, dwFlags;
  LONG lBrightness, lContrast, lHue, lSaturation, lSharpness, lGamma, lColorEnable;
  DWORD dwReserved1;
};
struct DD_COLORCONTROLDATA {
  DD_DIRECTDRAW_GLOBAL* lpDD;
  DD_SURFACE_LOCAL* lpDDSurface;
  DDCOLORCONTROL* lpColorData;
  DWORD dwFlags;
  HRESULT ddRVal;
  PVOID ColorControl;
};

// ---- Callbacks: tables ----------------------------------------------------------------------------------------------

// The bits of dwFlags name the members that are set, in their order.
struct DD_CALLBACKS {
  DWORD dwSize, dwFlags;
  // Entries of type PVOID keep their place in the table without a typed signature. They must not
  // be removed, since the callbacks after them are found by offset.
  PVOID DestroyDriver;
  DWORD(DDICALL* CreateSurface)(DD_CREATESURFACEDATA*);
  PVOID SetColorKey, SetMode;
  DWORD(DDICALL* WaitForVerticalBlank)(DD_WAITFORVERTICALBLANKDATA*);
  DWORD(DDICALL* CanCreateSurface)(DD_CANCREATESURFACEDATA*);
  PVOID CreatePalette;
  DWORD(DDICALL* GetScanLine)(DD_GETSCANLINEDATA*);
  DWORD(DDICALL* MapMemory)(DD_MAPMEMORYDATA*);
};
// Twelve callbacks up to SetOverlayPosition have consecutive bits, unset ones included:
// SetClipList is third and takes 0x4, which is why DDHAL_SURFCB32_LOCK is 0x8.
struct DD_SURFACECALLBACKS {
  DWORD dwSize, dwFlags;
  DWORD(DDICALL* DestroySurface)(DD_DESTROYSURFACEDATA*);
  DWORD(DDICALL* Flip)(DD_FLIPDATA*);
  PVOID SetClipList;
  DWORD(DDICALL* Lock)(DD_LOCKDATA*);
  DWORD(DDICALL* Unlock)(DD_UNLOCKDATA*);
  DWORD(DDICALL* Blt)(DD_BLTDATA*);
  DWORD(DDICALL* SetColorKey)(DD_SETCOLORKEYDATA*);
  PVOID AddAttachedSurface;
  DWORD(DDICALL* GetBltStatus)(DD_GETBLTSTATUSDATA*);
  DWORD(DDICALL* GetFlipStatus)(DD_GETFLIPSTATUSDATA*);
  DWORD(DDICALL* UpdateOverlay)(DD_UPDATEOVERLAYDATA*);
  DWORD(DDICALL* SetOverlayPosition)(DD_SETOVERLAYPOSITIONDATA*);
  PVOID reserved4, SetPalette;
};
struct DD_PALETTECALLBACKS {
  DWORD dwSize, dwFlags;
  PVOID DestroyPalette, SetEntries;
};
static_assert(sizeof(DD_CALLBACKS) == 44 && sizeof(DD_SURFACECALLBACKS) == 64 && sizeof(DD_PALETTECALLBACKS) == 16);

// ---- What the driver says of itself ---------------------------------------------------------------------------------

struct VIDEOMEMORYINFO {
  ULONG fpPrimary;
  DWORD dwFlags, dwDisplayWidth, dwDisplayHeight;
  LONG lDisplayPitch;
  DDPIXELFORMAT ddpfDisplay;
  DWORD dwOffscreenAlign, dwOverlayAlign, dwTextureAlign, dwZBufferAlign, dwAlphaAlign;
  PVOID pvPrimary;
};
struct DDNTCORECAPS {
  DWORD dwSize, dwCaps, dwCaps2, dwCKeyCaps, dwFXCaps, dwFXAlphaCaps, dwPalCaps, dwSVCaps;
  DWORD dwAlphaBltConstBitDepths, dwAlphaBltPixelBitDepths, dwAlphaBltSurfaceBitDepths;
  DWORD dwAlphaOverlayConstBitDepths, dwAlphaOverlayPixelBitDepths, dwAlphaOverlaySurfaceBitDepths;
  DWORD dwZBufferBitDepths, dwVidMemTotal, dwVidMemFree, dwMaxVisibleOverlays, dwCurrVisibleOverlays, dwNumFourCCCodes;
  DWORD dwAlignBoundarySrc, dwAlignSizeSrc, dwAlignBoundaryDest, dwAlignSizeDest, dwAlignStrideAlign;
  // One bit for each of the 256 raster operations. Operation 0xCC, a plain copy, is 204 = 6 * 32 +
  // 12, hence bit 12 of dwRops[6]. The other arrays of eight are built the same way.
  DWORD dwRops[8];
  DDSCAPS ddsCaps;
  // Scale factors in thousandths, so 1000 stands for no scaling.
  DWORD dwMinOverlayStretch, dwMaxOverlayStretch, dwMinLiveVideoStretch, dwMaxLiveVideoStretch, dwMinHwCodecStretch,
      dwMaxHwCodecStretch;
  DWORD dwReserved1, dwReserved2, dwReserved3;
  DWORD dwSVBCaps, dwSVBCKeyCaps, dwSVBFXCaps, dwSVBRops[8];  // from system to video memory
  DWORD dwVSBCaps, dwVSBCKeyCaps, dwVSBFXCaps, dwVSBRops[8];  // and back
  // From system memory to system memory.
  DWORD dwSSBCaps, dwSSBCKeyCaps, dwSSBFXCaps, dwSSBRops[8];
  DWORD dwMaxVideoPorts, dwCurrVideoPorts, dwSVBCaps2;
};
static_assert(sizeof(DDNTCORECAPS) == 316);

enum : DWORD {  // dwCaps, and dwSVBCaps and its like
  DDCAPS_3D = 0x1,
  DDCAPS_BLT = 0x40,
  DDCAPS_BLTFOURCC = 0x100,
  DDCAPS_BLTSTRETCH = 0x200,
  DDCAPS_OVERLAY = 0x800,
  DDCAPS_OVERLAYCANTCLIP = 0x1000,
  DDCAPS_OVERLAYFOURCC = 0x2000,
  DDCAPS_OVERLAYSTRETCH = 0x4000,
  DDCAPS_READSCANLINE = 0x20000,
  DDCAPS_COLORKEY = 0x400000,
  DDCAPS_COLORKEYHWASSIST = 0x1000000,
  DDCAPS_BLTCOLORFILL = 0x4000000,
  DDCAPS_BLTDEPTHFILL = 0x10000000,
  // The enumeration's fixed DWORD type keeps this top bit unsigned when it is combined with the
  // others.
  DDCAPS_CANBLTSYSMEM = 0x80000000,
};
enum : DWORD {  // dwCaps2
  DDCAPS2_VIDEOPORT = 0x4,
  DDCAPS2_CANBOBINTERLEAVED = 0x10,
  DDCAPS2_CANBOBNONINTERLEAVED = 0x20,
  DDCAPS2_COLORCONTROLOVERLAY = 0x40,
  DDCAPS2_NONLOCALVIDMEM = 0x200,
  // Says that blits from nonlocal memory have capabilities of their own, which are then given in
  // DD_NONLOCALVIDMEMCAPS.
  DDCAPS2_NONLOCALVIDMEMCAPS = 0x400,
  DDCAPS2_NOPAGELOCKREQUIRED = 0x800,
  DDCAPS2_WIDESURFACES = 0x1000,
  DDCAPS2_CANFLIPODDEVEN = 0x2000,
  DDCAPS2_CANBOBHARDWARE = 0x4000,
  DDCAPS2_COPYFOURCC = 0x8000,
  DDCAPS2_PRIMARYGAMMA = 0x20000,
  DDCAPS2_FLIPINTERVAL = 0x200000,
  DDCAPS2_FLIPNOVSYNC = 0x400000,
  DDCAPS2_DYNAMICTEXTURES = 0x20000000,
};
enum : DWORD {  // dwCKeyCaps
  DDCKEYCAPS_DESTOVERLAY = 0x10,
  DDCKEYCAPS_DESTOVERLAYONEACTIVE = 0x80,
  DDCKEYCAPS_DESTOVERLAYYUV = 0x100,
  DDCKEYCAPS_SRCBLT = 0x200,
  DDCKEYCAPS_SRCOVERLAY = 0x2000,
  DDCKEYCAPS_SRCOVERLAYONEACTIVE = 0x10000,
  DDCKEYCAPS_SRCOVERLAYYUV = 0x20000,
  DDCKEYCAPS_NOCOSTOVERLAY = 0x40000,
};
enum : DWORD {  // dwFXCaps
  DDFXCAPS_OVERLAYALPHA = 0x4,
  DDFXCAPS_OVERLAYARITHSTRETCHYN = 0x8,
  DDFXCAPS_BLTSHRINKX = 0x400,
  DDFXCAPS_BLTSHRINKY = 0x1000,
  DDFXCAPS_BLTSTRETCHX = 0x4000,
  DDFXCAPS_BLTSTRETCHY = 0x10000,
  DDFXCAPS_OVERLAYARITHSTRETCHY = 0x40000,
  DDFXCAPS_OVERLAYSHRINKX = 0x80000,
  DDFXCAPS_OVERLAYSHRINKXN = 0x100000,
  DDFXCAPS_OVERLAYSHRINKY = 0x200000,
  DDFXCAPS_OVERLAYSHRINKYN = 0x400000,
  DDFXCAPS_OVERLAYSTRETCHX = 0x800000,
  DDFXCAPS_OVERLAYSTRETCHXN = 0x1000000,
  DDFXCAPS_OVERLAYSTRETCHY = 0x2000000,
  DDFXCAPS_OVERLAYSTRETCHYN = 0x4000000,
  DDFXCAPS_OVERLAYMIRRORLEFTRIGHT = 0x8000000,
  DDFXCAPS_OVERLAYMIRRORUPDOWN = 0x10000000,
};
inline constexpr DWORD DDFXALPHACAPS_OVERLAYALPHAPIXELS = 0x40;
// The bits fall as the depth rises, so they can be combined but not compared for size. Depths 16
// and 32 together are 0x400 | 0x100 = 0x500.
enum : DWORD { DDBD_32 = 0x100, DDBD_16 = 0x400, DDBD_8 = 0x800, DDBD_1 = 0x4000 };

enum : DWORD {  // DD_CALLBACKS::dwFlags
  DDHAL_CB32_CREATESURFACE = 0x2,
  DDHAL_CB32_WAITFORVERTICALBLANK = 0x10,
  DDHAL_CB32_CANCREATESURFACE = 0x20,
  DDHAL_CB32_GETSCANLINE = 0x80,
  // Does not follow the position in the table: MapMemory is the ninth callback, whose bit by order
  // would be 0x100, yet its flag is the top bit. Use the constant instead of counting members.
  DDHAL_CB32_MAPMEMORY = 0x80000000,
};
enum : DWORD {  // DD_SURFACECALLBACKS::dwFlags
  DDHAL_SURFCB32_DESTROYSURFACE = 0x1,
  DDHAL_SURFCB32_FLIP = 0x2,
  DDHAL_SURFCB32_LOCK = 0x8,
  DDHAL_SURFCB32_UNLOCK = 0x10,
  DDHAL_SURFCB32_BLT = 0x20,
  DDHAL_SURFCB32_SETCOLORKEY = 0x40,
  DDHAL_SURFCB32_GETBLTSTATUS = 0x100,
  DDHAL_SURFCB32_GETFLIPSTATUS = 0x200,
  DDHAL_SURFCB32_UPDATEOVERLAY = 0x400,
  DDHAL_SURFCB32_SETOVERLAYPOSITION = 0x800,
};

// Declared only, because DD_HALINFO and the callbacks need no more than pointers to them.
struct DD_GETDRIVERINFODATA;
struct D3DNTHAL_GLOBALDRIVERDATA;
struct D3DNTHAL_CALLBACKS;
struct DD_D3DBUFCALLBACKS;
// Each nested structure has a fixed size, 76 bytes for vmiData and 316 for ddCaps, so growth in
// either would move GetDriverInfo and the Direct3D pointers. The assertion on 416 catches that.
struct DD_HALINFO {
  DWORD dwSize;
  VIDEOMEMORYINFO vmiData;
  DDNTCORECAPS ddCaps;
  DWORD(DDICALL* GetDriverInfo)(DD_GETDRIVERINFODATA*);
  DWORD dwFlags;
  D3DNTHAL_GLOBALDRIVERDATA* lpD3DGlobalDriverData;
  D3DNTHAL_CALLBACKS* lpD3DHALCallbacks;
  DD_D3DBUFCALLBACKS* lpD3DBufCallbacks;
};
static_assert(sizeof(DD_HALINFO) == 416);
// Bits of DD_HALINFO::dwFlags. The first declares that GetDriverInfo is set, the second that it
// also understands the GetDriverInfo2 requests further down.
inline constexpr DWORD DDHALINFO_GETDRIVERINFOSET = 0x4, DDHALINFO_GETDRIVERINFO2 = 0x8;

struct DD_NONLOCALVIDMEMCAPS { DWORD dwSize, dwNLVBCaps, dwNLVBCaps2, dwNLVBCKeyCaps, dwNLVBFXCaps, dwNLVBRops[8]; };
struct DD_MORESURFACECAPS {
  DWORD dwSize;
  DDSCAPSEX ddsCapsMore;
  // Declared with one element but meant as one per heap, so a driver with more heaps needs a
  // larger buffer. Each further element adds 24 bytes: three heaps take 40 + 2 * 24 = 88.
  struct { DDSCAPSEX ddsCapsEx, ddsCapsExAlt; } ddsExtendedHeapRestrictions[1];
};
static_assert(sizeof(DD_NONLOCALVIDMEMCAPS) == 52 && sizeof(DD_MORESURFACECAPS) == 40);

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
// Being equal to GUID_DDStereoMode, it cannot have a branch of its own after that one. The shared
// branch has to look at dwMagic before it treats the data as either kind.
inline constexpr GUID GUID_GetDriverInfo2 = GUID_DDStereoMode;  // told apart by the magic word in the data

struct DD_GETDRIVERINFODATA {
  DHPDEV dhpdev;
  DWORD dwSize, dwFlags;
  GUID guidInfo;
  // The limit on what may be written to lpvData. A larger structure must be cut to this size,
  // while dwActualSize reports how large the driver's own is.
  DWORD dwExpectedSize;  // of lpvData
  PVOID lpvData;
  DWORD dwActualSize;
  HRESULT ddRVal;
};

inline constexpr DWORD DDHAL_MISCCB32_GETAVAILDRIVERMEMORY = 1;
struct DD_MISCELLANEOUSCALLBACKS {
  DWORD dwSize, dwFlags;
  DWORD(DDICALL* GetAvailDriverMemory)(DD_GETAVAILDRIVERMEMORYDATA*);
};

inline constexpr DWORD DDHAL_COLOR_COLORCONTROL = 1;
struct DD_COLORCONTROLCALLBACKS {
  DWORD dwSize, dwFlags;
  DWORD(DDICALL* ColorControl)(DD_COLORCONTROLDATA*);
};
static_assert(sizeof(DD_MISCELLANEOUSCALLBACKS) == 12 && sizeof(DD_COLORCONTROLCALLBACKS) == 12);

// The value is 2 because FreeDriverMemory holds the first place in DD_NTCALLBACKS and thereby the
// bit 1.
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

// Travels through lpvData under GUID_UpdateNonLocalHeap, but brings data to the driver: the heap's
// index and its base addresses as seen by the processor and by the device. The driver answers in
// this structure's ddRVal.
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

// Begins each GetDriverInfo2 request. dwMagic must equal D3DGDI2_MAGIC before dwType means
// anything. As the answer goes into the same buffer, read what is needed from here before writing
// over it.
struct DD_GETDRIVERINFO2DATA { DWORD dwReserved, dwMagic, dwType, dwExpectedSize; };
struct D3DDISPLAYMODE { DWORD Width, Height, RefreshRate, Format; };

// The count given here bounds the requests that follow: with dwFormatCount 5, DD_GETFORMATDATA
// asks for indices 0 to 4. The display modes below use the same pairing of count and index.
struct DD_GETFORMATCOUNTDATA { DD_GETDRIVERINFO2DATA gdi2; DWORD dwFormatCount, dwReserved; };
// dwFormatIndex is the input and format the answer, 16 + 4 + 32 = 52 bytes in all.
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
